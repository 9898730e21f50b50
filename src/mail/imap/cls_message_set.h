// The public class MessageSet: the ids of messages in an IMAP mailbox, UIDs or sequence numbers, in the order in which
// they came. Any thread may call it.
//
// UIDs are unsigned numbers of 32 bits; scripts see the upper half of them as negative ones.
#pragma once
#include <atomic>
#include <cstdint>
#include <deque>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "core/call/cls_base.h"
#include "core/string/xstring.h"

namespace tolvane {

class ExtIntArray;

struct ImapIds {
  std::vector<uint32_t> list;
  bool uids = true;  // else sequence numbers
};

/// A list of messages on an IMAP server: UIDs, or numbers that count for one session.
class ClsMessageSet : public ClsBase {
 public:
  static constexpr uint32_t kClassCode = 12;
  static ClsMessageSet* createNew();  // null when memory runs out

  /// The number of ids.
  int32_t get_Count();
  /// Whether the ids are UIDs.
  bool get_HasUids();
  void put_HasUids(bool on);

  /// Whether the list has this id.
  bool ContainsId(int32_t id);
  /// An id by its index; -1 when there is none.
  int32_t GetId(int32_t index);
  /// Adds an id, unless it is there.
  void InsertId(int32_t id);
  /// Removes an id.
  void RemoveId(int32_t id);
  /// The ids with commas between them.
  bool ToCommaSeparatedStr(XString& out);
  // "1:3,7", as IMAP writes sets. Reading replaces the ids, up to the first thing that is no number.
  /// The ids in a short form, such as `1:3,7`.
  bool ToCompactString(XString& out);
  /// Reads ids from a text such as `1:3,7`, in place of those that are there.
  bool FromCompactString(const XString& text);

  // For other classes: copies, taken and put under the lock.
  ImapIds getIds();
  void setIds(const ExtIntArray& ids, bool uids);
  void setIds(const ImapIds& ids);
  static std::string compact(const uint32_t* ids, size_t count);
  // Appends the ids of a text. False at the first thing that is no number.
  static bool parse(std::string_view text, std::vector<uint32_t>& ids);
  static std::string compact(const std::vector<uint32_t>& ids) { return compact(ids.data(), ids.size()); }

  bool toXString(XString& out) override { return ToCompactString(out); }
  int64_t heapBytes() const override { return m_heapBytes; }

 private:
  ClsMessageSet() { m_classCode = kClassCode; }
  bool contains(uint32_t id);  // these two need the lock
  void noteSize();

  std::deque<uint32_t> m_list;  // quick to take from at both ends
  bool m_uids = true;
  std::unordered_set<uint32_t> m_seen;  // all of them, once the list is long and somebody asks; else empty
  std::atomic<int64_t> m_heapBytes{0};
};

}  // namespace tolvane

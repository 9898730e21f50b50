// The public class Mailboxes: what an IMAP server has listed, in its order. Any thread may call it.
#pragma once
#include <string>
#include <vector>

#include "core/call/cls_base.h"
#include "core/string/xstring.h"
#include "mail/imap/imap_result_set.h"

namespace tolvane {

struct ImapMailbox {
  std::string name;  // UTF-8
  ImapFlags flags;
};

/// The mailboxes of an IMAP server.
class ClsMailboxes : public ClsBase {
 public:
  static constexpr uint32_t kClassCode = 27;
  static ClsMailboxes* createNew();  // null when memory runs out

  /// The number of mailboxes.
  int32_t get_Count();
  // An index that doesn't exist gives false and 0.
  /// The name of a mailbox by its index.
  bool GetName(int32_t index, XString& out);
  /// The flags of a mailbox, with commas between them.
  bool GetFlags(int32_t index, XString& out);
  /// The number of flags of a mailbox.
  int32_t GetNumFlags(int32_t index);
  /// A flag of a mailbox.
  bool GetNthFlag(int32_t index, int32_t flagIndex, XString& out);
  /// Whether a mailbox has a flag, such as `\Sent`.
  bool HasFlag(int32_t index, const XString& flag);
  /// Whether a mailbox may have others below it.
  bool HasInferiors(int32_t index);
  /// Whether the server has marked a mailbox as interesting.
  bool IsMarked(int32_t index);
  /// Whether a mailbox can be selected.
  bool IsSelectable(int32_t index);
  /// The index of a mailbox by its exact name (`inbox` finds INBOX); -1 when there is none.
  int32_t GetMailboxIndex(const XString& name);

  void appendMailbox(std::unique_ptr<ImapMailbox> mailbox);  // takes the lock

 private:
  ClsMailboxes() { m_classCode = kClassCode; }
  const ImapMailbox* at(int32_t index) const;  // null when there is none

  std::vector<std::unique_ptr<ImapMailbox>> m_mailboxes;
};

}  // namespace tolvane

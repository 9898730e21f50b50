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

class ClsMailboxes : public ClsBase {
 public:
  static constexpr uint32_t kClassCode = 27;
  static ClsMailboxes* createNew();  // null when memory runs out

  int32_t get_Count();
  // An index that doesn't exist gives false and 0.
  bool GetName(int32_t index, XString& out);
  bool GetFlags(int32_t index, XString& out);  // with commas between them
  int32_t GetNumFlags(int32_t index);
  bool GetNthFlag(int32_t index, int32_t flagIndex, XString& out);
  bool HasFlag(int32_t index, const XString& flag);
  bool HasInferiors(int32_t index);  // it may have mailboxes below it
  bool IsMarked(int32_t index);
  bool IsSelectable(int32_t index);
  int32_t GetMailboxIndex(const XString& name);  // in any letter case; -1 when absent

  void appendMailbox(std::unique_ptr<ImapMailbox> mailbox);  // takes the lock

 private:
  ClsMailboxes() { m_classCode = kClassCode; }
  const ImapMailbox* at(int32_t index) const;  // null when there is none

  std::vector<std::unique_ptr<ImapMailbox>> m_mailboxes;
};

}  // namespace tolvane

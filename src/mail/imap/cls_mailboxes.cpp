#include "mail/imap/cls_mailboxes.h"

#include <algorithm>
#include <new>
#include <utility>

#include "core/call/light_frame.h"
#include "core/string/text_view.h"

namespace tolvane {

ClsMailboxes* ClsMailboxes::createNew() { return new (std::nothrow) ClsMailboxes; }

const ImapMailbox* ClsMailboxes::at(int32_t index) const {
  return index >= 0 && size_t(index) < m_mailboxes.size() ? m_mailboxes[size_t(index)].get() : nullptr;
}

void ClsMailboxes::appendMailbox(std::unique_ptr<ImapMailbox> mailbox) {
  const CritSecExitor lock(this);
  m_mailboxes.push_back(std::move(mailbox));
}

int32_t ClsMailboxes::get_Count() {
  const CritSecExitor lock(this);
  return int32_t(m_mailboxes.size());
}

bool ClsMailboxes::GetName(int32_t index, XString& out) {
  const LightFrame frame(*this, "GetName");
  const ImapMailbox* const mailbox = at(index);
  return mailbox && out.setFromUtf8N(mailbox->name.data(), mailbox->name.size());
}

bool ClsMailboxes::GetFlags(int32_t index, XString& out) {
  const LightFrame frame(*this, "GetFlags");
  const ImapMailbox* const mailbox = at(index);
  if (mailbox) mailbox->flags.names().joinToXString(",", out);
  return mailbox;
}

int32_t ClsMailboxes::GetNumFlags(int32_t index) {
  const LightFrame frame(*this, "GetNumFlags");
  const ImapMailbox* const mailbox = at(index);
  return mailbox ? mailbox->flags.names().getSize() : 0;
}

bool ClsMailboxes::GetNthFlag(int32_t index, int32_t flagIndex, XString& out) {
  const LightFrame frame(*this, "GetNthFlag");
  const ImapMailbox* const mailbox = at(index);
  const StringBuffer* const flag = mailbox ? mailbox->flags.names().sbAt(flagIndex) : nullptr;
  return flag && out.setFromSbUtf8(*flag);
}

bool ClsMailboxes::HasFlag(int32_t index, const XString& flag) {
  const LightFrame frame(*this, "HasFlag");
  const ImapMailbox* const mailbox = at(index);
  return mailbox && mailbox->flags.hasFlag(flag.getUtf8());
}

bool ClsMailboxes::HasInferiors(int32_t index) {
  const LightFrame frame(*this, "HasInferiors");
  const ImapMailbox* const mailbox = at(index);
  return mailbox && !mailbox->flags.hasFlag("\\Noinferiors");
}

bool ClsMailboxes::IsMarked(int32_t index) {
  const LightFrame frame(*this, "IsMarked");
  const ImapMailbox* const mailbox = at(index);
  return mailbox && mailbox->flags.hasFlag("\\Marked");
}

bool ClsMailboxes::IsSelectable(int32_t index) {
  const LightFrame frame(*this, "IsSelectable");
  const ImapMailbox* const mailbox = at(index);
  return mailbox && !mailbox->flags.hasFlag("\\Noselect");
}

int32_t ClsMailboxes::GetMailboxIndex(const XString& name) {
  const LightFrame frame(*this, "GetMailboxIndex");
  // Only INBOX is the same in any letter case.
  const bool isInbox = sameNoCase(name.view(), "INBOX");
  const auto found = std::ranges::find_if(m_mailboxes, [&](const auto& mailbox) {
    return name.view() == mailbox->name || (isInbox && sameNoCase(mailbox->name, "INBOX"));
  });
  return found == m_mailboxes.end() ? -1 : int32_t(found - m_mailboxes.begin());
}

}  // namespace tolvane

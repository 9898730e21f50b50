// What a fetched e-mail knows of its place on the server, in header fields of the module's own: id, flags, size, and
// the attachments that were left there. Methods read them back when the e-mail returns. Any thread; the functions take
// the lock of the e-mail.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "mail/imap/imap_summary.h"
#include "mail/message/email_container.h"

namespace tolvane {

// Where a message lies. The mailbox is that of ClsImap::selectedUrl, so that an e-mail acts on no other one.
struct ImapPlace {
  uint32_t id = 0;
  bool uid = true;
  std::string mailbox{};  // empty: unknown, as in what older versions have stored
};
ClientFields placeFields(const ImapPlace& place);
void addFlagFields(const ImapFlags& flags, ClientFields& fields);
// These mark an e-mail of which only a part is here (Email2::isPart).
void addContentFields(const ImapMsgSummary& summary, ClientFields& fields);
// All of them, for a header.
ClientFields summaryFields(const ImapMsgSummary& summary, const std::string& mailbox);

void setClientFields(ClsEmail& email, const ClientFields& fields);  // an empty value stays as a field

bool getPlaceFromEmail(ClsEmail& email, ImapPlace& place, LogBase& log);  // false for an e-mail from elsewhere

struct ImapAttachmentInfo {
  std::string partNumber, filename, encoding;
  std::string charset;  // if the sender named one
  uint32_t size = 0;
};
bool getAttachmentInfo(ClsEmail& email, int32_t index, ImapAttachmentInfo& info, LogBase& log);

std::string cleanFlagName(std::string_view flag);  // "Seen" of "\Seen"
// The field of an attachment, which are counted from 0: what is "nm", "sz", "pt", "enc" or "cs".
std::string attachmentField(const char* what, int32_t index);

}  // namespace tolvane

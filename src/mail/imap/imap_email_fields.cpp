#include "mail/imap/imap_email_fields.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "mail/mime/line_ends.h"

namespace tolvane {

std::string attachmentField(const char* what, int32_t index) {
  return "qxx-imap-attach-" + std::string(what) + "-" + std::to_string(int64_t(index) + 1);
}

std::string cleanFlagName(std::string_view flag) {
  std::string name(flag);
  std::erase_if(name, [](char c) { return c == '\\' || c == '/' || c == '"'; });
  return std::string(trimmedView(name));
}

// ---- writing ----

ClientFields placeFields(const ImapPlace& place) {
  ClientFields fields;
  fields.add("qxx-imap-uid", std::to_string(int32_t(place.id)));
  fields.add("qxx-imap-isUid", place.uid ? "YES" : "NO");
  fields.add("qxx-imap-mailbox", place.mailbox);
  return fields;
}

void addFlagFields(const ImapFlags& flags, ClientFields& fields) {
  static constexpr std::pair<const char*, const char*> kFlags[] = {{"qxx-imap-seen", "\\Seen"},
                                                                   {"qxx-imap-answered", "\\Answered"},
                                                                   {"qxx-imap-deleted", "\\Deleted"},
                                                                   {"qxx-imap-flagged", "\\Flagged"},
                                                                   {"qxx-imap-draft", "\\Draft"}};
  for (const auto& [field, flag] : kFlags) fields.add(field, flags.hasFlag(flag) ? "YES" : "NO");
  StringBuffer all;
  flags.toString(all);
  fields.add("qxx-imap-flags", all.view());
}

void addContentFields(const ImapMsgSummary& summary, ClientFields& fields) {
  if (summary.m_size != 0) fields.add("qxx-imap-totalSize", std::to_string(summary.m_size));
  const int32_t count = summary.m_attachments.getSize();
  for (int32_t i = 0; i < count; ++i) {
    const ImapAttachment& attachment = *summary.attachmentAt(i);
    // Servers pass on what the sender wrote, which may decode to line ends.
    fields.add(attachmentField("nm", i), withoutLineEnds(attachment.m_filename.view()));
    fields.add(attachmentField("sz", i), std::to_string(uint32_t(attachment.m_size)));
    fields.add(attachmentField("pt", i), withoutLineEnds(attachment.m_partNumber.view()));
    fields.add(attachmentField("enc", i), withoutLineEnds(attachment.m_encoding.view()));
    if (!attachment.m_charset.isEmpty())
      fields.add(attachmentField("cs", i), withoutLineEnds(attachment.m_charset.view()));
  }
  fields.add("qxx-imap-numAttach", std::to_string(count));
}

ClientFields summaryFields(const ImapMsgSummary& summary, const std::string& mailbox) {
  ClientFields fields = placeFields({.id = summary.m_uid, .mailbox = mailbox});
  addFlagFields(summary.m_flags, fields);
  addContentFields(summary, fields);
  return fields;
}

void setClientFields(ClsEmail& email, const ClientFields& fields) {
  const CritSecExitor lock(&email);
  LogNull quiet;
  Email2* const content = email.getEmail2();
  if (!content) return;
  fields.forEach([&](const char* name, const char* value) { content->setHeaderField(name, value, false, quiet); });
}

// ---- reading ----

bool getPlaceFromEmail(ClsEmail& email, ImapPlace& place, LogBase& log) {
  StringBuffer id, isUid, mailbox;
  if (!email.getHeaderFieldNoLog("qxx-imap-uid", id)) return refuse("qxx-imap-uid header field not found.", log);
  place.id = uint32_t(id.int64Value());
  place.uid = !email.getHeaderFieldNoLog("qxx-imap-isUid", isUid) || isUid.equalsIgnoreCase("YES");
  email.getHeaderFieldNoLog("qxx-imap-mailbox", mailbox);
  place.mailbox = mailbox.view();
  return true;
}

bool getAttachmentInfo(ClsEmail& email, int32_t index, ImapAttachmentInfo& info, LogBase& log) {
  const auto get = [&](const char* what, std::string& out) {
    const std::string field = attachmentField(what, index);
    StringBuffer value;
    if (!email.getHeaderFieldNoLog(field.c_str(), value)) {
      log.LogError("Header field not found.");
      log.LogData("headerFieldName", field.c_str());
      return false;
    }
    out = value.view();
    return true;
  };
  std::string size;
  const bool hasAll =
      get("pt", info.partNumber) & get("nm", info.filename) & get("sz", size) & get("enc", info.encoding);
  if (!hasAll) return refuse("The e-mail has no attachment with this index.", log);
  info.size = StringBuffer(size).uintValue();
  StringBuffer charset;
  email.getHeaderFieldNoLog(attachmentField("cs", index).c_str(), charset);
  info.charset = charset.view();
  // It becomes a part of a command.
  return (!info.partNumber.empty() && info.partNumber.find_first_not_of("0123456789.") == std::string::npos) ||
         refuse("The part number of the attachment is invalid.", log);
}

}  // namespace tolvane

// The tree of a message's parts, from BODYSTRUCTURE, and which of them are attachments.
#include <string>
#include <utility>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "mail/imap/imap_summary.h"
#include "mail/message/email2.h"
#include "mail/mime/line_ends.h"
#include "mail/mime/mime_limits.h"
#include "pki/certstore/system_certs.h"

namespace tolvane {
namespace {

constexpr int kMaxDepth = 40;
constexpr int kMaxChildren = 500;

class BodyStructureParser {
 public:
  BodyStructureParser(ImapMsgSummary& summary, LogBase& log) : m_summary(summary), m_log(log) {}

  // Reads one body. The cursor is behind it afterwards, whatever was in it, so that one that makes no sense hides no
  // other.
  bool parse(ImapCursor& text, const std::string& number, int depth) {
    if (text.peek() != '(') return refuse("Parse bodystructure: expected open left paren.", m_log);
    ImapCursor body = text;
    if (!text.skipValue()) return fail(6);
    if (depth > kMaxDepth) return fail(5);
    if (m_summary.m_parts.getSize() >= kMostMimeParts) return fail(4);
    body.skip('(');
    if (body.peek() == '(') return parseMultipart(body, number, depth);
    return parseSingle(body, number);
  }

 private:
  bool fail(int code) {
    m_log.LogDataLong("parseBodyStructureError", code);
    return false;
  }

  bool field(ImapCursor& body, const char* tag, StringBuffer& out) {
    if (!body.captureToken(out)) return false;
    if (m_log.m_verboseLogging) m_log.LogDataSb(tag, out);
    return true;
  }

  ImapMsgPart* addPart(const std::string& number, int index) {
    auto* const part = new ImapMsgPart;
    part->m_partNumber.setString(number);
    m_summary.m_parts.insertAt(index, part);
    return part;
  }

  bool parseMultipart(ImapCursor& body, const std::string& number, int depth) {
    const int place = m_summary.m_parts.getSize();
    bool ok = true;
    for (int child = 1; body.peek() == '('; ++child) {
      if (child > kMaxChildren) {
        body.skipValue();
        continue;
      }
      if (!parse(body, (number.empty() ? "" : number + ".") + std::to_string(child), depth + 1)) ok = fail(3);
    }
    StringBuffer subType;
    if (!field(body, "multipartSubType", subType)) return fail(2);
    ImapMsgPart* const part = addPart(number, place);
    part->m_type.setString("multipart");
    part->m_subType.setStringSb(subType);
    return ok;
  }

  bool parseSingle(ImapCursor& body, const std::string& number) {
    StringBuffer type, subType, id, description, encoding, size, disposition, unused;
    if (!field(body, "type", type)) return fail(6);
    // Some servers name only the kind of a multipart without parts: ("ALTERNATIVE"), ("RELATED" NIL ...)
    const char next = body.peek();
    if (next == '(' || next == ')' || (next != '"' && next != '{' && beginsNoCase(body.rest(), "NIL"))) {
      ImapMsgPart* const part = addPart(number, m_summary.m_parts.getSize());
      part->m_type.setString("multipart");
      part->m_subType.setStringSb(type);
      return true;
    }
    ImapParams params, dispositionParams;
    if (!field(body, "subType", subType) || !body.captureParenList(params, m_log) || !field(body, "contentId", id) ||
        !field(body, "descrip", description) || !field(body, "encoding", encoding) || !field(body, "size", size) ||
        size.isEmpty())
      return fail(6);
    if (encoding.equals("NIL")) m_log.LogError("Error: NIL encoding?");
    if (type.equalsIgnoreCase("text") && !field(body, "numTextLines", unused)) return fail(10);
    // The envelope, the structure and the number of lines of a message in the message.
    if (type.equalsIgnoreCase("message") && subType.equalsIgnoreCase("rfc822") && body.peek() == '(') {
      if (!body.skipValue()) return fail(13);
      if (!body.skipValue()) return fail(14);
      if (!field(body, "numRfc822Lines", unused)) return fail(15);
    }
    if (body.peek() != ')' && !field(body, "MD5", unused)) return fail(7);
    bool ok = true;
    if (body.peek() != ')' && !body.atEnd())
      ok = body.captureDisposition(disposition, dispositionParams, m_log) || fail(8);

    ImapMsgPart* const part = addPart(number, m_summary.m_parts.getSize());
    part->m_type.takeSb(type);
    part->m_subType.takeSb(subType);
    part->m_encoding.takeSb(encoding);
    part->m_size.takeSb(size);
    part->m_disposition.takeSb(disposition);
    part->m_contentId.takeSb(id);
    takeParameter(dispositionParams, "filename", part->m_filename);
    takeParameter(params, "name", part->m_name);
    takeParameter(params, "charset", part->m_charset);
    return ok;
  }

  // It may come in pieces.
  static void takeParameter(const ImapParams& params, const std::string& wanted, StringBuffer& out) {
    for (const auto& [name, value] : params) {
      if (sameNoCase(name, wanted) || beginsNoCase(name, wanted + "*")) out.append(value);
    }
  }

  ImapMsgSummary& m_summary;
  LogBase& m_log;
};

// The message with all its parts and nothing in them. As an e-mail it tells what is an attachment, and by which name, just
// as the whole message would.
class Skeleton {
 public:
  explicit Skeleton(const ImapMsgSummary& summary) : m_summary(summary) {
    for (int i = 0; i < summary.m_parts.getSize();) write(i);
  }
  const std::string& mime() const { return m_mime; }
  static constexpr char kIndex[] = "Part-Index";

 private:
  void write(int& i) {
    const int own = i++;
    const ImapMsgPart& part = *m_summary.partAt(own);
    const std::string boundary = "part-" + std::to_string(own);
    const bool isMultipart = part.isType("multipart");
    m_mime += std::string(kIndex) + ": " + std::to_string(own) + "\r\nContent-Type: ";
    append(part.m_type.view());
    m_mime += '/';
    append(part.m_subType.view());
    if (isMultipart) m_mime += "; boundary=" + boundary;
    appendParameter("name", part.m_name);
    if (!part.m_disposition.isEmpty()) {
      m_mime += "\r\nContent-Disposition: ";
      append(part.m_disposition.view());
      appendParameter("filename", part.m_filename);
    }
    for (const auto& [name, value] :
         {std::pair("Content-Transfer-Encoding", &part.m_encoding), std::pair("Content-ID", &part.m_contentId)}) {
      if (value->isEmpty() || value->equals("NIL")) continue;
      m_mime.append("\r\n").append(name).append(": ");
      append(value->view());
    }
    m_mime += "\r\n\r\n";
    if (!isMultipart) return;
    const std::string below = part.m_partNumber.isEmpty() ? "" : std::string(part.m_partNumber.view()) + ".";
    while (i < m_summary.m_parts.getSize() && m_summary.partAt(i)->m_partNumber.beginsWith(below.c_str())) {
      m_mime += "--" + boundary + "\r\n";
      write(i);
      m_mime += "\r\n";
    }
    m_mime += "--" + boundary + "--\r\n";
  }

  // What the sender wrote adds no field.
  void append(std::string_view text) { m_mime += withoutLineEnds(text); }
  void appendParameter(const char* name, const StringBuffer& value) {
    if (value.isEmpty()) return;
    m_mime.append("; ").append(name).append("=\"");
    for (const char c : withoutLineEnds(value.view())) {
      if (c == '"' || c == '\\') m_mime += '\\';
      m_mime += c;
    }
    m_mime += '"';
  }

  const ImapMsgSummary& m_summary;
  std::string m_mime;
};

}  // namespace

// One that is encrypted holds something else than it shows, and the signature of a signed one is no file.
void ImapMsgSummary::findAttachments(LogBase& log) {
  if (m_parts.getSize() == 0) return;
  const ImapMsgPart& top = *partAt(0);
  if (top.m_subType.containsSubstringNoCase("pkcs7")) return;
  if (top.isType("text") && top.m_disposition.isEmpty() && top.m_name.isEmpty()) return;  // as most are
  const Ref<_qxEmailCommon> common(new _qxEmailCommon);
  const Ref<SystemCerts> certs(new SystemCerts);
  const Email2::Part email = Email2::createFromMimeDb(*common, Skeleton(*this).mime(), false, true, *certs, log);
  if (!email) return;
  for (const Email2* file : email->getAttachments(log)) {
    // A message that is nothing but a file becomes one with a file, which lacks the field: it is the first part.
    ImapMsgPart* const part = partAt(StringBuffer(file->header().valueOf(Skeleton::kIndex)).intValue());
    const bool isSignature =
        top.isType("multipart", "signed") && part && part->m_subType.containsSubstringNoCase("pkcs7-signature");
    if (!part || part->isType("multipart") || isSignature) continue;
    part->m_isAttachment = true;
    auto* const attachment = new ImapAttachment;
    attachment->m_encoding.setStringSb(part->m_encoding);
    attachment->m_charset.setStringSb(part->m_charset);
    attachment->m_partNumber.setString(part->m_partNumber.isEmpty() ? "1" : part->m_partNumber.getString());
    file->getPartFilename(attachment->m_filename, log);
    attachment->m_size = part->m_size.intValue();
    m_attachments.appendObject(attachment);
  }
}

bool ImapMsgSummary::parseBodyStructure(ImapCursor& text, LogBase& log) {
  const LogContextExitor context(log, "parseBodyStructure", log.m_verboseLogging);
  m_parts.deleteAll();
  m_attachments.deleteAll();
  const bool ok = BodyStructureParser(*this, log).parse(text, "", 0);
  findAttachments(log);
  return ok;
}

}  // namespace tolvane

// The tree of a message's parts, from BODYSTRUCTURE, and which of them are attachments.
#include <algorithm>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "mail/imap/imap_summary.h"
#include "mail/mime/mime_limits.h"

namespace tolvane {
namespace {

constexpr int kMaxDepth = 40;
constexpr int kMaxChildren = 500;

class BodyStructureParser {
 public:
  BodyStructureParser(ImapMsgSummary& summary, LogBase& log) : m_summary(summary), m_log(log) {}

  // Reads one body and puts its part, which the summary owns, into siblings. The cursor is behind the body afterwards,
  // whatever was in it, so that one that makes no sense hides no other.
  bool parse(ImapCursor& text, const std::string& number, int depth, std::vector<ImapMsgPart*>& siblings) {
    if (text.peek() != '(') return refuse("Parse bodystructure: expected open left paren.", m_log);
    ImapCursor body = text;
    if (!text.skipValue()) return fail(6);
    if (depth > kMaxDepth) return fail(5);
    if (m_summary.m_parts.getSize() >= kMostMimeParts) return fail(4);
    body.skip('(');
    if (body.peek() == '(') return parseMultipart(body, number, depth, siblings);
    return parseSingle(body, number, siblings);
  }

  // A message may be nothing but a file, as scanners send them. One that is encrypted holds something else.
  void classifyMessage(const std::vector<ImapMsgPart*>& top) {
    if (!top.empty() && !top[0]->m_subType.containsSubstringNoCase("pkcs7")) classify(top, StringBuffer());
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

  ImapMsgPart* addPart(const std::string& number, int index, std::vector<ImapMsgPart*>& siblings) {
    auto* const part = new ImapMsgPart;
    part->m_partNumber.setString(number);
    m_summary.m_parts.insertAt(index, part);
    siblings.push_back(part);
    return part;
  }

  bool parseMultipart(ImapCursor& body, const std::string& number, int depth, std::vector<ImapMsgPart*>& siblings) {
    const int place = m_summary.m_parts.getSize();
    std::vector<ImapMsgPart*> children;
    bool ok = true;
    for (int child = 1; body.peek() == '('; ++child) {
      if (child > kMaxChildren) {
        body.skipValue();
        continue;
      }
      if (!parse(body, (number.empty() ? "" : number + ".") + std::to_string(child), depth + 1, children)) {
        ok = fail(3);
      }
    }
    StringBuffer subType;
    if (!field(body, "multipartSubType", subType)) return fail(2);
    classify(children, subType);
    ImapMsgPart* const part = addPart(number, place, siblings);
    part->m_type.setString("multipart");
    part->m_subType.setStringSb(subType);
    return ok;
  }

  bool parseSingle(ImapCursor& body, const std::string& number, std::vector<ImapMsgPart*>& siblings) {
    StringBuffer type, subType, id, description, encoding, size, disposition, unused;
    if (!field(body, "type", type)) return fail(6);
    // Some servers name only the kind of a multipart without parts: ("ALTERNATIVE"), ("RELATED" NIL ...)
    const char next = body.peek();
    if (next == '(' || next == ')' || (next != '"' && next != '{' && beginsNoCase(body.rest(), "NIL"))) {
      ImapMsgPart* const part = addPart(number, m_summary.m_parts.getSize(), siblings);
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

    ImapMsgPart* const part = addPart(number, m_summary.m_parts.getSize(), siblings);
    part->m_type.takeSb(type);
    part->m_subType.takeSb(subType);
    part->m_encoding.takeSb(encoding);
    part->m_size.takeSb(size);
    part->m_disposition.takeSb(disposition);
    extractFilename(dispositionParams, params, *part);
    return ok;
  }

  void extractFilename(const ImapParams& disposition, const ImapParams& contentType, ImapMsgPart& part) {
    for (const auto& [name, value] : disposition) {
      if (sameNoCase(name, "filename") || name.starts_with("filename*")) part.m_filenameExact.append(value);
    }
    part.m_filename.setStringSb(part.m_filenameExact);
    if (part.m_filename.isEmpty()) {
      for (const auto& [name, value] : contentType) {
        if (!sameNoCase(name, "name")) continue;
        StringBuffer& filename = part.m_filename;
        filename.append(value);
        if (!filename.containsSubstringNoCase("?Q?") && !filename.containsSubstringNoCase("?B?")) continue;
        filename.replaceAllOccurrences("?=  =?", "?==?");  // words that belong together
        filename.replaceAllOccurrences("?= =?", "?==?");
      }
    }
    if (!m_log.m_verboseLogging) return;
    m_log.LogDataSb("part", part.m_partNumber);
    m_log.LogDataSb("filename", part.m_filename);
    m_log.LogDataSb("filenameExact", part.m_filenameExact);
  }

  void classify(const std::vector<ImapMsgPart*>& children, const StringBuffer& parent) {
    bool passedAlternative = false, passedRelated = false;
    int index = -1;
    for (ImapMsgPart* child : children) {
      ++index;
      if (child->m_subType.equalsIgnoreCase("alternative")) {
        passedAlternative = true;
      } else if (child->m_subType.equalsIgnoreCase("related")) {
        passedRelated = true;
      } else {
        const char* why = nullptr;
        child->m_isAttachment = checkSetAttachment(*child, passedAlternative || passedRelated, index, parent, why);
        if (why && m_log.m_verboseLogging) m_log.LogInfo(why);
        if (!child->m_isAttachment) continue;
        auto* const attachment = new ImapAttachment;
        attachment->m_encoding.setStringSb(child->m_encoding);
        attachment->m_partNumber.setString(child->m_partNumber.isEmpty() ? "1" : child->m_partNumber.getString());
        attachment->m_filename.setStringSb(child->m_filename);
        attachment->m_size = child->m_size.intValue();
        m_summary.m_attachments.appendObject(attachment);
      }
    }
  }

  static bool checkSetAttachment(const ImapMsgPart& part, bool passedBody, int index, const StringBuffer& parent,
                                 const char*& why) {
    if (part.isType("multipart") || part.isType("message")) return false;
    if (parent.equalsIgnoreCase("mixed")) {
      if (index > 0 && passedBody) {
        why =
            "Considered attachment because child of multipart/mixed following multipart/alternative or "
            "multipart/related.";
        return true;
      }
      if (!part.isType("text")) {
        why = "Considered attachment because it is non-text under multipart/mixed.";
        return true;
      }
    }
    if (part.m_disposition.equalsIgnoreCase("attachment")) {
      why = "Considered attachment because the disposition is explicitly indicated as such.";
      return true;
    }
    if (parent.equalsIgnoreCase("related")) {
      for (const char* extension : {".jpg", ".js", ".png", ".gif"}) {
        if (!part.m_filename.endsWithIgnoreCase(extension)) continue;
        why = "Not considered an attachment because it is an image/js file within multipart/related.";
        return false;
      }
    } else if (part.isType("application") || part.isType("audio") || part.isType("video") || part.isType("fax")) {
      why = "Considered attachment because the type can only be that of an attachment.";
      return true;
    }
    const bool inlineFile = part.m_disposition.equalsIgnoreCase("inline") && !part.m_filenameExact.isEmpty();
    why = inlineFile ? "Considered attachment because it is inline with a specified filename."
                     : "Not considered an attachment.";
    return inlineFile;
  }

  ImapMsgSummary& m_summary;
  LogBase& m_log;
};

}  // namespace

bool ImapMsgSummary::parseBodyStructure(ImapCursor& text, LogBase& log) {
  const LogContextExitor context(log, "parseBodyStructure", log.m_verboseLogging);
  m_parts.deleteAll();
  m_attachments.deleteAll();
  std::vector<ImapMsgPart*> top;
  BodyStructureParser parser(*this, log);
  const bool ok = parser.parse(text, "", 0, top);
  parser.classifyMessage(top);
  return ok;
}

}  // namespace tolvane

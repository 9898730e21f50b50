// The XML form of a tree: an element "mime_message" for each part, with a "header" of one element for each field, and a
// "body" that holds either text or "subpart" elements.
#include "mail/mime/mime_xml.h"

#include <algorithm>
#include <iterator>

#include "core/lists/arrays.h"
#include "core/log/log_base.h"
#include "core/log/refuse.h"
#include "core/string/finder.h"
#include "core/string/text_view.h"
#include "mail/mime/content_type.h"
#include "mail/mime/email_address.h"
#include "mail/mime/mime_limits.h"
#include "mail/mime/mime_message.h"
#include "text/content_coding.h"
#include "text/encoding_convert.h"
#include "text/unicode.h"
#include "xml/tree/tree_info.h"
#include "xml/tree/tree_node.h"

namespace tolvane {

// A field takes one of three forms: addresses become child elements, parameters become attributes,
// and any other value becomes the content. readXml turns them back, so a change to one of these
// forms needs its counterpart there. False only when the element cannot be made.
bool MimeField::mimeFieldToXml(TreeNode& parent, uint32_t codePage, const MimeControl& control, LogBase& log) const {
  StringBuffer tag(m_mfName.view());
  // The names below are compared exactly, so the tag must be in lower case first.
  tag.toLowerCase();
  tag.removeChar('!');  // which the tree takes, but no other reader
  if (xml::cannotBeginName(tag.charAt(0))) tag.prepend("_");
  TreeNode* const element = parent.appendNewChild(tag.view());
  if (!element) return false;
  const auto is = [&tag](std::initializer_list<std::string_view> names) {
    return std::find(names.begin(), names.end(), tag.view()) != names.end();
  };
  const bool isMailbox = is({"return-path", "qxx-bounce-address", "from", "sender", "reply-to"});
  if (isMailbox || is({"to", "cc", "bcc", "x-rcpt-to"})) {
    ExtPtrArray list;
    list.ownsObjects = true;
    // What names somebody without an address, as bounces do, stays a text.
    const bool isText = m_value.containsSubstring("<>");
    // The first fields name a sender and are read as one address or several; the others are read
    // as a list.
    if (isMailbox && !isText) {
      _qxEmailAddress::parseOneOrSeveral(m_value.getString(), list, log);
    } else if (!isText) {
      _qxEmailAddress::parseEmailAddressList(m_value.getString(), list, log);
    }
    for (int i = 0; i < list.getSize(); ++i) static_cast<_qxEmailAddress*>(list.elementAt(i))->toXml(*element);
    // When no address was found, the whole value is kept as a "description", which readMailboxes
    // takes back as plain text.
    if (list.getSize() == 0) element->appendNewChild("description", m_value.view());
  } else if (is({"content-type", "content-disposition"})) {
    HeaderParams params(m_value.view());
    element->setContent(params.leading());
    while (params.next()) {
      StringBuffer name(params.name), value;
      // XML allows no "*" in a name, but parameters such as "filename*0" have one. It is written
      // as "filename__ASTERISK__0", and readParameters reverses that.
      name.replaceAllOccurrences("*", "__ASTERISK__");
      params.appendValue(value);
      element->attributes().addAttribute(name.view(), value.view());
    }
  } else {
    StringBuffer value;
    emitMfEncodedValue(value, codePage, control, log);
    element->setContent(value.view());
  }
  return true;
}

// ---- Writing ----

namespace {

// The control characters that XML 1.0 does not allow. The cast keeps bytes above 7F, which belong
// to UTF-8 letters, from counting as negative and so as forbidden.
constexpr bool isForbidden(char c) { return uint8_t(c) < 32 && c != '\t' && c != '\r' && c != '\n'; }
// Shared by appendXmlReceived and readXml, which must agree on it.
constexpr const char* kReceived = "received";
constexpr const char* kForbidden[] = {"\uFFFE", "\uFFFF"};

// Whether a CDATA section gives the text back as it is.
bool isXmlText(std::string_view text) {
  // Text that itself opens a CDATA section is refused too; appendXmlBody then uses base64.
  const auto holds = [text](const char* part) { return findText(text, part) != text.npos; };
  return std::none_of(text.begin(), text.end(), isForbidden) &&
         isValidUtf8(text.data(), text.size(), uint32_t(text.size())) && !holds("<![CDATA[") &&
         std::none_of(std::begin(kForbidden), std::end(kForbidden), holds);
}

}  // namespace

// The body is written in the encoding of the part, or as CDATA when that is neither base64 nor
// quoted-printable and the text allows it. Returns null when the element could not be made; an
// empty body gives an empty element.
TreeNode* appendXmlBody(TreeNode& message, const DataBuffer& bytes, const StringBuffer& encoding) {
  TreeNode* const body = message.appendNewChild("body");
  if (!body || bytes.isEmpty()) return body;
  const ContentCoding coding;
  StringBuffer text;
  if (encoding.equalsIgnoreCase("quoted-printable")) {
    coding.encodeQuotedPrintable(bytes.getData(), bytes.getSize(), text);
  } else if (const bool isBase64 = encoding.equalsIgnoreCase("base64"); isBase64 || !isXmlText(bytes.view())) {
    coding.encodeBase64(bytes.getData(), bytes.getSize(), text);
    // When base64 was chosen only for the sake of XML, the header must say so, or readXml would
    // take the encoded text for the body. The field is made if the part had none.
    TreeNode* const header = isBase64 ? nullptr : message.findChildWithTag("header");
    TreeNode* field = header ? header->findChildWithTag("content-transfer-encoding") : nullptr;
    if (header && !field) field = header->appendNewChild("content-transfer-encoding");
    if (field) field->setContent("base64");
  } else {
    body->setCdata(true);
    body->setContent(bytes.view());
    return body;
  }
  body->setContent(text.view());
  return body;
}

void appendXmlReceived(TreeNode& message, const ReceivedText& received) {
  if (!received.isKnown()) return;
  StringBuffer text;
  // Header and content go in together as base64, since a signature depends on every byte, line
  // ends included.
  ContentCoding().encodeBase64(received.text.data(), received.text.size(), text);
  message.appendNewChild(kReceived, text.view());
}

bool emitMailXml(TreeNode& root, bool withDeclaration, StringBuffer& out) {
  StringBuffer xml;
  root.document().ensureEncoding();
  if (!root.emitXml({.declaration = withDeclaration}, xml)) return false;
  char *const begin = xml.pointerAt(0), *const end = begin + xml.getSize();
  // Works in place: what stays moves forward and the text is cut behind it. Only single bytes
  // below 32 go, so no UTF-8 letter is torn apart.
  xml.truncateTo(uint32_t(std::remove_if(begin, end, isForbidden) - begin));
  for (const char* character : kForbidden) xml.replaceAllOccurrences(character, "");
  return out.appendSb(xml);
}

bool MimeMessage2::getMimeXml(TreeNode& element, LogBase& log) const {
  if (!m_header.mimeHeaderToXml(element, getCharsetCodePage(), nullptr, log)) return false;
  // The bytes of the file are preferred to the stored text, because they are what the charset in
  // the header describes.
  TreeNode* const body = appendXmlBody(element, m_fileBytes.isEmpty() ? m_body : m_fileBytes, m_transferEncoding);
  if (!body) return false;
  for (const Part& part : m_parts) {
    TreeNode* const subpart = body->appendNewChild("subpart");
    TreeNode* const message = subpart ? subpart->appendNewChild("mime_message") : nullptr;
    if (!message || !part->getMimeXml(*message, log)) return false;
    // Only the signed part carries its received bytes, and only while they still match it.
    // Elsewhere the tree itself is enough.
    if (part.get() == findSignedPart() && !part->isModified()) appendXmlReceived(*message, part->m_received);
  }
  return true;
}

bool MimeMessage2::getMimeXmlString(StringBuffer& out, LogBase& log) const {
  // The tree is only needed until it has been written out and is released on return.
  const NodeRef root = TreeNode::createRoot("mime_message");
  return getMimeXml(*root, log) && emitMailXml(*root, true, out);
}

// ---- Reading ----

namespace {

// These are the names that mimeFieldToXml writes as addresses. A field in one list but not in the
// other would lose its form on the way back.
bool isMailboxField(std::string_view name) {
  constexpr std::string_view kNames[] = {"from", "return-path", "qxx-bounce-address", "sender", "reply-to", "to",
                                         "cc",   "bcc",         "x-rcpt-to"};
  return std::any_of(std::begin(kNames), std::end(kNames),
                     [name](std::string_view each) { return sameNoCase(name, each); });
}

// A text for a header field, on one line. Older documents mark raw bytes as words of the charset "8bit".
void appendLine(const TreeNode& element, StringBuffer& out, LogBase& log) {
  StringBuffer text;
  element.copyDecodedContent(text);
  if (text.containsSubstringNoCase("?8bit?")) {
    DataBuffer bytes, utf8;
    ContentCoding::decodeEncodedWordsRaw(text, bytes);
    EncodingConvert().EncConvertFromAnsi(CodePage::utf8, bytes.getData(), bytes.getSize(), utf8, log).anyway();
    text.setString(utf8.view());
  }
  text.trimWhitespace();
  text.toLF();
  // The order matters: after toLF, "a\r\n b" is "a\n b", and the line feed with its space becomes
  // one space. Replacing single line feeds first would leave two.
  text.replaceAllOccurrences("\n ", " ");
  text.replaceChar('\n', ' ');
  out.appendSb(text);
}

void readMailboxes(const TreeNode& field, StringBuffer& value, LogBase& log) {
  ExtPtrArray list;
  list.ownsObjects = true;
  for (const TreeNode* child = field.getFirstChild(); child; child = child->getNextSibling()) {
    const TreeNode *address = child->findChildWithTag("addr"), *name = child->findChildWithTag("name");
    // A child needs both elements to be an address. Of the others only a "description" is read,
    // straight into the value.
    if (!address || !name) {
      if (child->tagEquals("description")) appendLine(*child, value, log);
      continue;
    }
    StringBuffer addressText, nameText;
    appendLine(*address, addressText, log);
    appendLine(*name, nameText, log);
    auto* mailbox = _qxEmailAddress::createNewObject();
    if (!mailbox || !list.appendObject(mailbox)) return;
    mailbox->set(nameText.view(), addressText.view());
  }
  // Addresses are gathered first and written together, so that the separators come out right.
  _qxEmailAddress::emitAsMimeField(list, 0, true, true, false, value, log);
}

void readParameters(const TreeNode& field, StringBuffer& value) {
  for (const XmlAttribute& attribute : field.attributes()) {
    StringBuffer name(attribute.name), text;
    attribute.getValue(text);
    // A parameter without a value is left out.
    if (text.isEmpty()) continue;
    name.replaceAllOccurrences("__ASTERISK__", "*");
    value.append3("; ", name.getString(), "=");
    appendQuotedValue(value, text.view());
  }
}

}  // namespace

MimeMessage2::Part MimeMessage2::createFromXmlNode(const TreeNode& element, bool addPreamble, LogBase& log) {
  return readXml(element, addPreamble, 0, log);
}

// Null means that the element is no message, for want of a header or body, or that the parts are
// nested too deeply. Fields come first, because the way the body is decoded depends on them.
MimeMessage2::Part MimeMessage2::readXml(const TreeNode& element, bool addPreamble, int level, LogBase& log) {
  const TreeNode *header = element.findChildWithTag("header"), *body = element.findChildWithTag("body");
  if (!header || !body) return nullptr;
  auto part = std::make_unique<MimeMessage2>();
  part->m_level = level;
  for (const TreeNode* field = header->getFirstChild(); field; field = field->getNextSibling()) {
    StringBuffer value;
    if (isMailboxField(field->getTag())) {
      readMailboxes(*field, value, log);
    } else {
      appendLine(*field, value, log);
      readParameters(*field, value);
    }
    part->m_header.addField(field->getTag(), value.getString(), false, log);
  }
  // Encoding, type and charset are read from the cached fields from here on, so this must follow
  // the last addField.
  part->refreshCachedFields(log);
  // These types hold bytes and not letters, so a charset on them would only invite a conversion.
  if (part->getCharsetCodePage() && (part->typeBeginsWith("image/") || part->typeBeginsWith("audio/") ||
                                     part->typeBeginsWith("video/") || part->typeBeginsWith("application/"))) {
    part->clearCharset(log);
  }

  StringBuffer text;
  // A body without child elements belongs to a leaf; its text is decoded by the transfer encoding.
  if (!body->getFirstChild()) {
    body->copyDecodedContent(text);
    const bool wasEncoded = part->decodeBody(part->getTransferEncoding(), text.view(), log);
    if (wasEncoded && part->hasType("message/rfc822")) part->labelMessage(log);  // which only XML encodes
    if (part->isAttachment() && !part->holdsUtf8()) part->keepFileCharset();  // as with one that was loaded
    // Text shown in the message is stored as UTF-8, whereas an attachment keeps its bytes and only
    // has its charset noted.
    if (part->typeBeginsWith("text/") && !part->isAttachment() && !part->holdsUtf8()) {
      part->storeAsUtf8(part->getCharsetCodePage(), log, &part->m_fileBytes);
    }
    // "=00" is a zero byte in quoted-printable. UTF-16 has one in each ASCII letter: "A" is 41 00.
    if (part->getCharsetCodePage() == CodePage::utf16le && text.containsSubstring("=00")) {
      part->storeAsUtf8(CodePage::utf16le, log);
    }
    return part;
  }
  for (const TreeNode* child = body->getFirstChild(); child; child = child->getNextSibling()) {
    const TreeNode* const message = child->tagEquals("subpart") ? child->getFirstChild() : nullptr;
    if (!message) continue;
    // Checked before going down, so the recursion cannot go beyond the limit whatever the document
    // holds.
    if (level >= kMostMimeLevels) {
      log.LogError("The parts of this message are nested too deeply.");
      return nullptr;
    }
    const bool isPart = message->findChildWithTag("header") && message->findChildWithTag("body");
    Part below = isPart ? readXml(*message, addPreamble, level + 1, log) : nullptr;
    // Header and body are known to be there, so null can only come from nesting that is too deep.
    // The whole tree is then given up instead of losing a branch.
    if (isPart && !below) return nullptr;
    part->addPart(std::move(below));
  }
  // Runs after all children are in place, since findSignedPart searches among them.
  if (const MimeMessage2* const signedPart = part->findSignedPart()) {
    // It stands for the part that it belongs to.
    int index = 0;
    for (const TreeNode* child = body->getFirstChild(); child && part->getPart(index);
         child = child->getNextSibling()) {
      const TreeNode* const message = child->tagEquals("subpart") ? child->getFirstChild() : nullptr;
      // The index moves on with each subpart that has a message, to keep in step with the parts.
      // It has already moved when the part is found, hence the index - 1 below.
      if (!message || part->getPart(index++) != signedPart) continue;
      const TreeNode* const received = message->findChildWithTag(kReceived);
      StringBuffer encoded;
      DataBuffer bytes;
      if (received && received->copyDecodedContent(encoded)) {
        ContentCoding::decodeBase64(encoded.getString(), encoded.getSize(), bytes);
      }
      // With these bytes the writer can give the signed part out unchanged, and the signature
      // still fits.
      if (!bytes.isEmpty()) part->getPart(index - 1)->becomeReceived(ReceivedText::copyOf(bytes.view()));
    }
  }
  if (addPreamble && part->getNumParts() > 0) part->m_body.append(kMimePreamble.substr(0, kMimePreamble.size() - 4));
  return part;
}

namespace {

// The next element behind this one in the order of the document, but none below it.
TreeNode* nextBehind(TreeNode* node, const TreeNode* top) {
  while (node != top && !node->getNextSibling()) node = node->getParent();
  // Climbs until some ancestor has a sibling. Null at the top ends the walk in
  // collectPartsFromXml.
  return node == top ? nullptr : node->getNextSibling();
}

}  // namespace

bool MimeMessage2::collectPartsFromXml(std::string_view xml, const char* tag, bool addPreamble, std::vector<Part>& out,
                                       LogBase& log) {
  const NodeRef root = TreeNode::parseXml(xml, false);
  if (!root) return refuse("Failed to parse XML.", log);
  // Without a tag, the element that getMimeXmlString writes is looked for.
  const std::string_view wanted = tag ? tag : "mime_message";
  for (TreeNode* node = root.get(); node;) {
    if (node->tagEquals(wanted)) {
      // An element that gives no part is passed over without an error. Nothing below a match is
      // searched, so the messages inside its subparts are not collected a second time.
      if (Part part = createFromXmlNode(*node, addPreamble, log)) out.push_back(std::move(part));
    } else if (node->getFirstChild()) {
      node = node->getFirstChild();
      continue;
    }
    node = nextBehind(node, root.get());
  }
  return true;
}

MimeMessage2::Part MimeMessage2::createFromXml(std::string_view xml, const char* tag, bool addPreamble, LogBase& log) {
  std::vector<Part> parts;
  // The whole document is read, though only the first part is returned. Null stands both for XML
  // that cannot be parsed and for a document without a message.
  if (!collectPartsFromXml(xml, tag, addPreamble, parts, log) || parts.empty()) return nullptr;
  return std::move(parts.front());
}

void MimeMessage2::takeContentsFrom(MimeMessage2& other) {
  // Clears this part first, so `other` must be a different object. Afterwards it still has its
  // fields, but its bodies and parts have moved here.
  clear();
  m_charset.copyFrom(other.m_charset);
  m_fileCharset.copyFrom(other.m_fileCharset);
  m_contentType.copyFrom(other.m_contentType);
  m_contentId.setStringSb(other.m_contentId);
  m_disposition.setStringSb(other.m_disposition);
  m_transferEncoding.setStringSb(other.m_transferEncoding);
  m_filename.setStringSb(other.m_filename);
  m_header.copyFieldsFrom(other.m_header);
  m_body.takeData(other.m_body);
  m_fileBytes.takeData(other.m_fileBytes);
  m_parts = std::move(other.m_parts);
  // A vector that was moved from is valid but may hold anything, so it is emptied explicitly.
  other.m_parts.clear();
}

}  // namespace tolvane

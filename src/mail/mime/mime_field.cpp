#include "mail/mime/mime_field.h"

#include <algorithm>
#include <new>
#include <span>

#include "core/lists/arrays.h"
#include "core/log/log_base.h"
#include "core/string/text_view.h"
#include "mail/mime/content_type.h"
#include "mail/mime/email_address.h"
#include "mail/mime/header_text.h"
#include "mail/mime/line_ends.h"

namespace tolvane {

namespace {

bool isOneOf(std::string_view name, std::initializer_list<std::string_view> names) {
  return std::any_of(names.begin(), names.end(), [name](std::string_view each) { return sameNoCase(name, each); });
}

bool isAddressField(std::string_view name) {
  return isOneOf(name, {"to", "cc", "bcc", "from", "sender", "reply-to", "return-path", "qxx-bounce-address",
                        "resent-to", "resent-cc", "resent-bcc", "resent-from", "resent-sender", "errors-to",
                        "disposition-notification-to", "return-receipt-to", "mail-followup-to", "mail-reply-to"});
}

// URLs. A page that is being archived has its own under a name of ours until the archive is written.
bool isLocationField(std::string_view name) { return isOneOf(name, {"content-location", "html--url--location"}); }

// What would end a name, or a line.
constexpr bool breaksName(char c) {
  return uint8_t(c) <= ' ' || uint8_t(c) >= 127 || c == '<' || c == '>' || c == '"' || c == '\'' || c == ':';
}

}  // namespace

struct MimeField::Output {
  StringBuffer& out;
  size_t lineStart;  // where the field begins in it
  uint32_t codePage;
  const MimeControl& control;
  LogBase& log;
};

MimeField* MimeField::createNewObject() { return new (std::nothrow) MimeField; }

MimeField* MimeField::clone() const {
  MimeField* copy = createNewObject();
  if (!copy) return nullptr;
  copy->m_allowFolding = m_allowFolding;
  copy->m_allowEncoding = m_allowEncoding;
  copy->m_kind = m_kind;
  copy->m_mfName.setStringSb(m_mfName);
  copy->m_value.setStringSb(m_value);
  copy->m_received = m_received;
  return copy;
}

// Also by the name that it was given: "X B" is kept as "X-B".
bool MimeField::nameEquals(std::string_view name) const {
  return std::ranges::equal(m_mfName.view(), name, [](char own, char given) {
    return asciiLower(own) == (breaksName(given) ? '-' : asciiLower(given));
  });
}

void MimeField::appendReadable(StringBuffer& out) const {
  LogNull quiet;
  StringBuffer value(m_value.view());
  decodeEncodedWords(value, quiet);
  out.appendSb(value);
}

// ---- Setting ----

StringBuffer& MimeField::changeValue() {
  m_received.clear();
  return m_value;
}

void MimeField::mfSetContents(std::string_view name, std::string_view value, const MimeControl& control, LogBase& log) {
  m_mfName.setString(trimmedView(name));
  changeValue().setString(value);
  setMfPostProcess(control, log);
}

void MimeField::setMfPostProcess(const MimeControl& control, LogBase& log) {
  for (char& c : std::span(m_mfName.pointerAt(0), m_mfName.getSize())) {
    if (breaksName(c)) c = '-';
  }
  const std::string_view name = m_mfName.view();
  m_kind = text;
  m_allowFolding = m_allowEncoding = !control.m_plainValues;
  if (!control.m_plainValues) {
    if (isAddressField(name)) {
      m_kind = addresses;
    } else if (isOneOf(name, {"content-type", "content-disposition"})) {
      m_kind = attributes;
      m_value.replaceChar('\t', ' ');
    } else if (isOneOf(name, {"content-transfer-encoding", "received"})) {
      m_allowFolding = m_allowEncoding = false;
      m_value.replaceChar('\t', ' ');
    } else if (isOneOf(name, {"user-agent"})) {
      m_allowFolding = false;
    }
    if (m_kind == text) decodeEncodedWords(m_value, log);
    if (m_kind == attributes && hasEncodedWords(m_value.view())) decodeParameters(log);
  }
  removeLineEnds();
  if (control.m_emailHeader && isOneOf(name, {"received", "dkim-signature", "domainkey-signature"})) {
    m_value.collapseWhitespace();
  }
  m_value.trimWhitespace();
}

bool MimeField::replaceInValue(const char* find, const char* replacement, LogBase& log) {
  if (!replaceInNames(find, replacement, log)) {
    if (m_value.view().find(find) == std::string_view::npos) return false;
    changeValue().replaceAllOccurrences(find, replacement);
  }
  removeLineEnds();
  return true;
}

bool MimeField::replaceInNames(const char* find, const char* replacement, LogBase& log) {
  const std::string_view value = m_value.view();
  if (m_kind != addresses || (value.find(find) == value.npos && !hasEncodedWords(value))) return false;
  ExtPtrArray list;
  list.ownsObjects = true;
  _qxEmailAddress::parseEmailAddressList(m_value.getString(), list, log);
  bool isInName = false;
  for (int i = 0; i < list.getSize(); ++i) {
    auto& mailbox = *static_cast<_qxEmailAddress*>(list.elementAt(i));
    mailbox.decodeName(log);
    isInName = isInName || (!mailbox.m_address.isEmpty() && mailbox.m_friendlyName.containsSubstring(find));
    mailbox.replaceStrings(find, replacement);
  }
  if (!isInName) return false;
  changeValue().clearKeepCapacity();
  _qxEmailAddress::emitAsMimeField(list, 0, true, false, false, m_value, log);
  return true;
}

void MimeField::removeLineEnds() {
  char* const start = m_value.pointerAt(0);
  char* const end = start + m_value.getSize();
  m_value.truncateTo(uint32_t(std::remove_if(start, end, breaksLine) - start));
}

// Decodes the encoded words of a parameter list. What they hold must not end a quoted value, nor add a parameter to one
// without quotes.
void MimeField::decodeParameters(LogBase& log) {
  for (const std::string_view parameter : {"filename", "name"}) combineStarQB(parameter);
  const std::string_view value = m_value.view();
  const EncodedWords encoded(value);
  StringBuffer result;
  bool isQuoted = false, isParameter = false;
  for (size_t at = 0; at < value.size();) {
    StringBuffer words(encoded.at(at));
    if (words.isEmpty()) {
      const char c = value[at++];
      result.appendChar(c);
      if (c == '"') isQuoted = !isQuoted;
      if (!isQuoted) isParameter = c == '=' || (isParameter && c != ';');
      if (isQuoted && c == '\\' && at < value.size()) result.appendChar(value[at++]);
      continue;
    }
    at += words.getSize();
    if (isQuoted) words.replaceAllOccurrences("\\\"", "\"");
    decodeEncodedWords(words, log);
    if (isQuoted) {
      appendEscaped(result, words.view());
    } else if (isParameter) {
      appendQuotedValue(result, words.view());
    } else {
      result.appendSb(words);
    }
  }
  m_value.takeSb(result);
}

// Some writers spread the encoded words of a long name over filename*0="...", filename*1="..." and so on: they become
// one parameter.
void MimeField::combineStarQB(std::string_view parameter) {
  const auto isPiece = [parameter](std::string_view name) {
    return name.size() > parameter.size() + 1 && beginsNoCase(name, parameter) && name[parameter.size()] == '*' &&
           std::all_of(name.begin() + ptrdiff_t(parameter.size()) + 1, name.end(), isAsciiDigit);
  };
  StringBuffer joined, others;
  HeaderParams params(m_value.view());
  while (params.next()) {
    if (isPiece(params.name)) {
      params.appendValue(joined);
    } else {
      others.append("; ");
      others.append(params.name);
      others.appendChar('=');
      others.append(params.raw);
    }
  }
  if (!hasEncodedWords(joined.view())) return;
  StringBuffer value(params.leading());
  value.append("; ");
  value.append(parameter);
  value.appendChar('=');
  appendQuotedValue(value, joined.view());
  value.appendSb(others);
  m_value.takeSb(value);
}

// ---- Writing ----

void MimeField::appendMfEncoded(StringBuffer& out, uint32_t codePage, const MimeControl& control, LogBase& log) const {
  if (!m_received.empty()) return void(out.append(m_received));
  const size_t lineStart = out.getSize();
  out.append(m_mfName.view());
  out.append(": ");
  emit({out, lineStart, codePage, control, log});
}

void MimeField::emitMfEncodedValue(StringBuffer& out, uint32_t codePage, const MimeControl& control,
                                   LogBase& log) const {
  emit({out, 0, codePage, control, log});
}

void MimeField::emit(const Output& to) const {
  const std::string_view value = m_value.view();
  if (to.control.m_plainValues) {
    to.out.append(value);
  } else if (isLocationField(m_mfName.view())) {
    emitLocation(to);
  } else if (m_kind == attributes) {
    emitMfAttributes(to);
  } else if (m_kind == addresses && value.find('@') != value.npos &&
             findNoCase(value, "undisclosed-recipients") == value.npos &&
             ((to.control.m_emailHeader && !isOneOf(m_mfName.view(), {"From", "Disposition-Notification-To"})) ||
              !m_value.is7bit())) {
    emitMfAddressList(to);
  } else {
    emitMfText(to, value);
  }
}

// As encoded words where the text needs them and they are allowed.
void MimeField::emitMfText(const Output& to, std::string_view text) const {
  if (is7bit(text.data(), text.size())) return appendFolded(to, text);
  if (!m_allowEncoding) {
    to.out.append(text);
    return;
  }
  StringBuffer decoded(text);
  if (m_kind == addresses) decodeEncodedWords(decoded, to.log);
  HeaderText(decoded.view(), to.codePage, to.log)
      .appendWords(m_allowFolding && m_kind == MimeField::text, to.out, to.log);
}

void MimeField::emitMfAttributes(const Output& to) const {
  std::string_view rest = m_value.view();
  while (!rest.empty()) {
    const size_t stop = findUnquoted(rest, "=;");
    const std::string_view token = rest.substr(0, stop);
    emitMfText(to, token);
    if (stop == rest.size()) return;
    const char sign = rest[stop];
    to.out.appendChar(sign);
    rest.remove_prefix(stop + 1);
    if (sign == '=') {
      const size_t end = findUnquoted(rest, ";");
      StringBuffer value, written;
      HeaderParams::appendUnquoted(trimmedView(rest.substr(0, end)), value);
      if (!value.is7bit()) {
        HeaderText(value.view(), to.codePage, to.log).appendWords(false, written, to.log);
        written.replaceAllOccurrences("\"", "=22");  // many readers decode a word with its backslashes
        written.replaceAllOccurrences("\\", "=5C");
        value.takeSb(written);
      }
      const bool isCharset = sameNoCase(trimmedView(token), "charset");
      if (end > 0) appendParamValue(to.out, value.view(), isCharset ? "-.:" : "");
      rest.remove_prefix(end);
      if (rest.empty()) return;
      to.out.appendChar(';');
      rest.remove_prefix(1);
    }
    while (rest.size() > 1 && isTextSpace(rest[0]) && isTextSpace(rest[1])) rest.remove_prefix(1);
  }
}

void MimeField::emitMfAddressList(const Output& to) const {
  ExtPtrArray list;
  list.ownsObjects = true;
  _qxEmailAddress::parseEmailAddressList(m_value.getString(), list, to.log);
  for (int i = 0; i < list.getSize(); ++i) static_cast<_qxEmailAddress*>(list.elementAt(i))->encodeHost();
  _qxEmailAddress::emitAsMimeField(list, to.codePage, true, true, !HeaderText::prefersBase64(to.codePage), to.out,
                                   to.log);
}

// Readers of URLs know no encoded words.
void MimeField::emitLocation(const Output& to) const {
  for (const char c : m_value.view()) {
    if (uint8_t(c) < 0x80) {
      to.out.appendChar(c);
    } else {
      to.out.appendChar3('%', kHexUpper[uint8_t(c) >> 4], kHexUpper[uint8_t(c) & 15]);
    }
  }
}

// Breaks a line that would be longer than 78 bytes: at a blank near its end, and in lists also behind each comma and
// semicolon.
void MimeField::appendFolded(const Output& to, std::string_view text) const {
  constexpr size_t kLongestLine = 78, kFirstFold = 33, kFirstBlank = 69;
  StringBuffer& out = to.out;
  size_t column = out.getSize() - to.lineStart;
  if (!m_allowFolding || column + text.size() <= kLongestLine) {
    out.append(text);
    return;
  }
  bool isQuoted = false;
  size_t copied = 0;
  for (size_t i = 0; i + 1 < text.size(); ++i, ++column) {
    const char c = text[i], next = text[i + 1];
    if (c == '"') isQuoted = !isQuoted;
    // Nothing but blanks on a line could be taken for the end of the header.
    const bool folds = c == ' ' && column >= kFirstBlank && !isTextSpace(next);
    const bool listFolds = m_kind != MimeField::text && (c == ';' || c == ',') && next == ' ';
    if (isQuoted || column < kFirstFold || next == '>' || !(folds || listFolds)) continue;
    out.append(text.substr(copied, i - copied + (listFolds ? 1 : 0)));
    out.append("\r\n ");
    if (listFolds) ++i;
    copied = i + 1;
    column = size_t(-1);
  }
  out.append(text.substr(copied));
}

}  // namespace tolvane

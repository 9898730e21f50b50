/*
 * Takes header values such as that of Content-Type apart into a leading word and parameters, and
 * writes a Content-Type value back. HeaderParams walks the text by views; ExtendedValue gathers
 * the pieces of a starred parameter from it. loadFromHeaderValue offers each parameter to the
 * ExtendedValue objects first, then to the plain fields, and lets the gathered values replace the
 * plain ones at the end. buildHeaderValue goes the other way and leaves quotes and escapes to the
 * append functions. The charset travels beside the object in a _qxCharset.
 */
#include "mail/mime/content_type.h"

#include <algorithm>
#include <string>

#include "core/log/log_base.h"
#include "core/string/text_view.h"
#include "mail/mime/charset_labels.h"
#include "mail/mime/mime_limits.h"
#include "text/charset.h"
#include "text/content_coding.h"

namespace tolvane {

namespace {

// A line end closes a quote too, so a forgotten closing quote spoils no more than the rest of its
// line.
constexpr bool isQuotedEnd(char c) { return c == '"' || c == '\r' || c == '\n'; }

// The place behind the quoted text that begins at `at`.
size_t behindQuoted(std::string_view text, size_t at) {
  for (++at; at < text.size(); ++at) {
    if (text[at] == '\\') {
      ++at;
    } else if (isQuotedEnd(text[at])) {
      return at + 1;
    }
  }
  return text.size();
}

void setLower(StringBuffer& out, std::string_view value) {
  out.setString(trimmedView(value));
  out.toLowerCase();
}

}  // namespace

size_t findUnquoted(std::string_view text, std::string_view wanted, size_t from) {
  while (from < text.size() && wanted.find(text[from]) == std::string_view::npos) {
    // Quoted text is skipped in one step: in a="x;y";b=1 a search for ";" from the start gives 7,
    // not 4.
    from = text[from] == '"' ? behindQuoted(text, from) : from + 1;
  }
  return std::min(from, text.size());
}

HeaderParams::HeaderParams(std::string_view value) {
  // Some writers put a line end or a blank in place of the first ";".
  value = trimmedView(value);
  const size_t end = findUnquoted(value, "; \t\r\n");
  m_rest = value;
  if (value.substr(0, end).find('=') != value.npos) return;  // there is nothing in front of the parameters
  m_leading = value.substr(0, end);
  m_rest.remove_prefix(end);
}

bool HeaderParams::next() {
  // A piece without "=" is passed over: in "a; b=1" the first pass drops a and the second returns
  // b. Each pass takes at least one character from m_rest, so the loop ends.
  for (;;) {
    while (!m_rest.empty() && (m_rest.front() == ';' || isTextSpace(m_rest.front()))) m_rest.remove_prefix(1);
    if (m_rest.empty()) return false;
    const size_t equals = findUnquoted(m_rest, "=;");
    const bool hasValue = equals < m_rest.size() && m_rest[equals] == '=';
    // The search for the ";" starts behind the "=", so a further "=" stays in the value.
    const size_t end = hasValue ? findUnquoted(m_rest, ";", equals + 1) : equals;
    name = trimmedView(m_rest.substr(0, equals));
    if (hasValue) raw = trimmedView(m_rest.substr(equals + 1, end - equals - 1));
    m_rest.remove_prefix(end);
    if (hasValue) return true;
  }
}

void HeaderParams::appendUnquoted(std::string_view raw, StringBuffer& out, bool dropBlanks) {
  if (!raw.starts_with('"')) {
    for (const char c : raw) {
      if (!dropBlanks || !isTextSpace(c)) out.appendChar(c);
    }
    return;
  }
  for (size_t i = 1; i < raw.size() && !isQuotedEnd(raw[i]); ++i) {
    // A backslash before another character belongs to a path.
    if (raw[i] == '\\' && i + 1 < raw.size() && (raw[i + 1] == '"' || raw[i + 1] == '\\')) ++i;
    out.appendChar(raw[i]);
  }
}

bool ExtendedValue::take(const HeaderParams& params) {
  const std::string_view name = params.name;
  if (!beginsNoCase(name, m_name) || name.substr(m_name.size(), 1) != "*") return false;
  // A piece whose name ends in *0* starts the text anew. Others are added in the order in which
  // they stand in the header, without a look at their numbers.
  if (name.ends_with("*0*")) m_text.clearKeepCapacity();
  m_isEncoded = m_isEncoded || name.ends_with('*');
  return params.appendValue(m_text), true;
}

void ExtendedValue::replace(StringBuffer& out, LogBase& log) const {
  // With nothing gathered, out stays as it is and the caller's plain value survives.
  if (m_text.isEmpty()) return;
  // Some writers forget the star behind the number.
  const std::string_view text = m_text.view();
  const size_t quote = text.find('\'');
  // utf-8''a%20b is decoded even without a star, because a known charset stands in front of the
  // quote. A plain name such as it's.txt holds a quote too, hence the look at the word before it.
  const bool namesCharset = quote != text.npos && codePageFromName(std::string(text.substr(0, quote)).c_str()) > 0;
  if (!m_isEncoded && !namesCharset) return void(out.setStringSb(m_text));
  StringBuffer charset;
  out.clearKeepCapacity();
  ContentCoding::decodeStarEncoded(m_text, nullptr, out, charset, log);
}

void appendParamValue(StringBuffer& out, std::string_view value, std::string_view bareSigns) {
  const auto isBare = [bareSigns](char c) {
    constexpr std::string_view kSigns = "!#$%&*+^_`{|}~";
    return isAsciiAlnum(c) || kSigns.find(c) != kSigns.npos || bareSigns.find(c) != bareSigns.npos;
  };
  // An empty value gets quotes, since nothing would stand behind the "=" otherwise. With "-./" as
  // bareSigns sha-256 stays bare; without them its "-" brings quotes.
  if (!value.empty() && std::all_of(value.begin(), value.end(), isBare)) {
    out.append(value);
  } else {
    appendQuotedValue(out, value);
  }
}

void appendQuotedValue(StringBuffer& out, std::string_view value) {
  out.appendChar('"');
  appendEscaped(out, value);
  out.appendChar('"');
}

void appendEscaped(StringBuffer& out, std::string_view value) {
  for (const char c : value) {
    // Line ends go too, so a value can't begin a new header line. The cast keeps bytes from 128
    // up, which a signed char would show as negative and thus below 32.
    if (uint8_t(c) < 32 || c == 127) continue;
    if (c == '"' || c == '\\') out.appendChar('\\');
    out.appendChar(c);
  }
}

void _qxContentType::clear() {
  for (StringBuffer* text :
       {&m_contentType, &m_name, &m_protocol, &m_micalg, &m_boundary, &m_smimeType, &m_typeParam, &m_reportType}) {
    text->clearKeepCapacity();
  }
  m_formatFlowed = true;
  m_otherParams.clearAllParams();
}

void _qxContentType::copyFrom(const _qxContentType& other) {
  if (this == &other) return;
  m_contentType.setStringSb(other.m_contentType);
  m_name.setStringSb(other.m_name);
  m_protocol.setStringSb(other.m_protocol);
  m_micalg.setStringSb(other.m_micalg);
  m_boundary.setStringSb(other.m_boundary);
  m_smimeType.setStringSb(other.m_smimeType);
  m_typeParam.setStringSb(other.m_typeParam);
  m_reportType.setStringSb(other.m_reportType);
  m_formatFlowed = other.m_formatFlowed;
  m_otherParams.copyFrom(other.m_otherParams);
}

void _qxContentType::loadFromHeaderValue(std::string_view text, _qxCharset& charset, LogBase& log) {
  // The text must not be a view of a field of this object, as the fields are emptied before it is
  // read.
  clear();
  charset.clear();
  HeaderParams params(text);
  setLower(m_contentType, params.leading());
  if (m_contentType.equals("text")) m_contentType.setString("text/plain");  // as old mailers and scripts write it
  StringBuffer value;
  ExtendedValue longName("name"), longBoundary("boundary"), longCharset("charset");
  while (params.next()) {
    // These come first because name*0 matches none of the plain names below and would end up in
    // m_otherParams.
    if (longName.take(params) || longBoundary.take(params) || longCharset.take(params)) continue;
    const auto is = [&params](std::string_view wanted) { return sameNoCase(params.name, wanted); };
    value.clearKeepCapacity();
    params.appendValue(value, true);
    value.trimWhitespace();
    if (is("charset")) {
      if (!value.isEmpty()) charset.setByName(value.getString());
    } else if (is("boundary")) {
      m_boundary.setStringSb(value);
    } else if (is("name")) {
      m_name.setStringSb(value);
    } else if (is("protocol")) {
      setLower(m_protocol, value.view());
    } else if (is("micalg")) {
      setLower(m_micalg, value.view());
    } else if (is("smime-type")) {
      setLower(m_smimeType, value.view());
    } else if (is("report-type")) {
      setLower(m_reportType, value.view());
    } else if (is("type")) {
      setLower(m_typeParam, value.view());
    } else if (beginsNoCase(params.name, "format") && beginsNoCase(value.view(), "flowed")) {
      m_formatFlowed = true;
    } else if (m_otherParams.getNumParams() < kMostParameters) {
      // Another format, such as fixed, switches the flag off and is kept among the others, so
      // buildHeaderValue writes it back from there and adds no format=flowed of its own.
      if (is("format")) m_formatFlowed = false;
      m_otherParams.addParam(std::string(params.name).c_str(), value.getString(), true);
    }
  }
  // The extended form wins over the plain one, wherever the two stand in the header.
  longName.replace(m_name, log);
  m_name.trimWhitespace();
  longBoundary.replace(m_boundary, log);
  // replace() leaves its target alone when nothing was gathered, so without this the value of the
  // last plain parameter would be taken for a charset.
  value.clearKeepCapacity();
  longCharset.replace(value, log);
  if (!value.isEmpty()) charset.setByName(value.getString());
}

void _qxContentType::buildHeaderValue(StringBuffer& out, const _qxCharset& charset, bool addUsAscii,
                                      bool onlyWhereMeaningful) const {
  const std::string_view type = m_contentType.view();
  const auto contains = [type](std::string_view part) { return findNoCase(type, part) != type.npos; };
  const auto add = [&out](const char* name, const StringBuffer& value) {
    if (value.isEmpty()) return;
    out.append3(" ", name, "=");
    appendParamValue(out, value.view(), "-./");
    out.appendChar(';');
  };
  const auto addQuoted = [&out](const char* name, const StringBuffer& value) {
    if (value.isEmpty()) return;
    out.append3(" ", name, "=");
    appendQuotedValue(out, value.view());
    out.appendChar(';');
  };

  out.append(type);
  const bool isText = beginsNoCase(type, "text");
  const char* name = charset.getCodePage() > 0 ? labelOf(uint32_t(charset.getCodePage()), charset.getName()) : "";
  if (!*name && isText && addUsAscii && !contains("rfc822-headers")) name = "us-ascii";
  // starts_with heeds letter case, so this counts on a type in small letters, as
  // loadFromHeaderValue leaves it.
  if (*name && (!onlyWhereMeaningful || type.starts_with("text") || m_typeParam.beginsWith("text") ||
                m_contentType.containsSubstring("multipart/signed") || type.starts_with("message"))) {
    out.append2("; charset=", name);
  }
  out.appendChar(';');
  if (!contains("multipart")) addQuoted("type", m_typeParam);
  if (sameNoCase(type, "multipart/report")) addQuoted("report-type", m_reportType);
  addQuoted("boundary", m_boundary);
  addQuoted("name", m_name);
  addQuoted("protocol", m_protocol);
  if (!onlyWhereMeaningful || contains("signed") || contains("pkcs7")) add("micalg", m_micalg);
  add("smime-type", m_smimeType);
  if (m_formatFlowed && sameNoCase(type, "text/plain")) out.append(" format=flowed;");
  StringBuffer otherName, otherValue;
  for (int i = 0; i < m_otherParams.getNumParams(); ++i) {
    otherName.clearKeepCapacity();
    otherValue.clearKeepCapacity();
    m_otherParams.getParamByIndex(i, otherName, otherValue);
    addQuoted(otherName.getString(), otherValue);
  }
  out.shorten(1);                                      // the last ";"
  // Works for an out that was empty on entry: without a type, a name alone gives ; name="a" and
  // then text/plain; name="a". With neither type nor parameters the only ";" has just been
  // removed, and out stays empty.
  if (out.beginsWith(";")) out.prepend("text/plain");  // which is what it is without a type
}

}  // namespace tolvane

// The links of a message whose sender disguises them.
#include <string>

#include "core/lists/arrays.h"
#include "core/string/text_view.h"
#include "docs/html/html_help.h"

namespace tolvane {

namespace {

// Decodes percent-escapes of ASCII, and decimal references to single bytes.
void appendUnescaped(std::string_view text, std::string& out) {
  for (size_t i = 0; i < text.size();) {
    const std::string_view rest = text.substr(i);
    if (rest.size() > 2 && rest[0] == '%' && rest[1] >= '0' && rest[1] < '8' && hexDigitValue(rest[2]) >= 0) {
      out += char(hexDigitValue(rest[1]) << 4 | hexDigitValue(rest[2]));
      i += 3;
    } else if (rest.size() > 2 && rest.starts_with("&#") && isAsciiDigit(rest[2])) {
      uint8_t byte = 0;
      for (i += 2; i < text.size() && isAsciiDigit(text[i]); ++i) byte = uint8_t(byte * 10 + text[i] - '0');
      i += text.substr(i).starts_with(';');
      out += char(byte);
    } else {
      out += text[i++];
    }
  }
}

std::string withoutDeclarations(std::string_view html) {
  std::string kept;
  for (size_t at = 0; at < html.size();) {
    const size_t start = html.find("<!", at);
    kept += html.substr(at, start - at);
    at = std::min(html.find('>', start), html.size()) + 1;
  }
  return kept;
}

// The text begins behind "://".
std::string_view hostOf(std::string_view link, bool isQuoted) {
  link = link.substr(0, link.find_first_of(isQuoted ? "\">/\\?#" : "\"><) \t\n\r,;/'+]?#"));
  link.remove_prefix(link.find('@') + 1);
  return link.substr(0, link.find_first_of("+&%)"));
}

}  // namespace

void _qxHtml::unSpamify() {
  constexpr std::string_view kAnchor = "<a ";
  const std::string stripped = withoutDeclarations(m_html.view());
  std::string_view rest = stripped;
  std::string result;
  for (size_t anchor; (anchor = findNoCase(rest, kAnchor)) != rest.npos;) {
    const size_t end = std::min(rest.find('>', anchor), rest.size());
    result += rest.substr(0, anchor);
    appendUnescaped(rest.substr(anchor, end - anchor), result);
    rest.remove_prefix(end);
  }
  m_html.setString(result.append(rest));
}

void _qxHtml::getLinkedDomains(ExtPtrArraySb& out) const {
  std::string html(m_html.view());
  std::transform(html.begin(), html.end(), html.begin(), asciiLower);
  for (const std::string_view scheme : {"http://", "https://"}) {
    for (size_t at = 0; (at = html.find(scheme, at)) != html.npos;) {
      const bool isQuoted = at > 0 && html[at - 1] == '"';
      at += scheme.size();
      std::string link(scheme);
      appendUnescaped(hostOf(std::string_view(html).substr(at), isQuoted), link);
      if (link.find('.') != link.npos) out.appendString(link.c_str());
    }
  }
}

}  // namespace tolvane

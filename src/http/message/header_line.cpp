#include "http/message/header_line.h"

#include <algorithm>

#include "core/string/cstring.h"
#include "core/string/text_view.h"
#include "http/message/url_object.h"

namespace tolvane {

static bool isTokenByte(char c) {
  return isAsciiAlnum(c) || std::string_view("!#$%&'*+-.^_`|~").find(c) != std::string_view::npos;
}

bool isHttpToken(std::string_view text) { return !text.empty() && std::all_of(text.begin(), text.end(), isTokenByte); }

std::string sentVerb(std::string_view verb) {
  for (const std::string_view usual : {"GET", "HEAD", "POST", "PUT", "PATCH", "DELETE", "OPTIONS"})
    if (sameNoCase(verb, usual)) return std::string(usual);
  return std::string(verb);
}

bool appendHeaderLine(std::string_view name, std::string_view value, StringBuffer& out) {
  if (!isHttpToken(name)) return false;
  out.append(name);
  out.append(": ");
  for (const char c : value) out.appendChar(c == '\r' || c == '\n' || c == 0 ? ' ' : c);
  return out.appendCRLF();
}

void getBasicLogin(std::string_view login, std::string_view password, StringBuffer& out) {
  StringBuffer pair(login);
  pair.setSecureFlag(true);
  out.setSecureFlag(true);
  pair.appendChar(':');
  pair.append(password);
  out.setString("Basic ");
  out.appendBase64(pair.getString(), pair.getSize());
}

void appendEscaped(char c, std::string& out) {
  out.append({'%', kHexUpper[uint8_t(c) >> 4], kHexUpper[uint8_t(c) & 15]});
}

bool isEscape(std::string_view text, size_t at) {
  return at + 2 < text.size() && text[at] == '%' && hexDigitValue(text[at + 1]) >= 0 &&
         hexDigitValue(text[at + 2]) >= 0;
}

void appendFormName(std::string_view name, StringBuffer& out) {
  std::string quoted = "\"";
  for (const char c : name) {
    if (c == '"' || c == '\r' || c == '\n') {
      appendEscaped(c, quoted);
    } else if (c) {
      quoted += c;
    }
  }
  out.append(quoted += '"');
}

std::string requestLineText(std::string_view text) {
  std::string out;
  out.reserve(text.size());
  for (const char c : text) {
    if (c > ' ' && c < 0x7F && std::string_view("\"<>\\{|}").find(c) == std::string_view::npos) {
      out += c;
    } else {
      appendEscaped(c, out);
    }
  }
  return out;
}

void appendRequestLine(std::string_view verb, std::string_view server, std::string_view target,
                       std::string_view version, StringBuffer& out) {
  out.append(verb);
  out.appendChar(' ');
  out.append(server);
  if (!target.starts_with('/') && target != "*" && !beginsNoCase(target, "http://") &&
      !beginsNoCase(target, "https://"))
    out.appendChar('/');
  out.append(requestLineText(target));
  out.append(" HTTP/");
  out.append(requestLineText(version));
  out.appendCRLF();
}

std::string hostFieldValue(std::string_view host, uint32_t port, bool tls) {
  StringBuffer value;
  UrlObject::appendHost(host, int32_t(port), tls ? 443 : 80, value);
  value.toLowerCase();
  return std::string(value.view());
}

}  // namespace tolvane

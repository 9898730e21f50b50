#include "core/log/mask.h"

#include <algorithm>

#include "core/string/text_view.h"

namespace tolvane {
namespace {

using std::string_view;

constexpr string_view kMask = "***";
constexpr string_view kSecretNames[] = {"password", "passwd", "pass", "pwd", "client_secret", "secret", "access_token",
                                        "refresh_token", "auth_token", "id_token", "token", "api_key", "api-key",
                                        "apikey", "key", "auth", "authorization", "assertion", "code", "code_verifier",
                                        "jwt", "session", "pin",
                                        // These sign URLs, which anybody can use who has them.
                                        "sig", "signature", "X-Amz-Signature", "X-Amz-Security-Token"};

// Whatever stands around it: newPassword, login_password, user[password], ctl00$Password.
bool hasSecretWord(string_view name) {
  for (const string_view word : {"password", "passwd", "passphrase"})
    if (findNoCase(name, word) != name.npos) return true;
  for (const string_view end : {"pwd", "secret", "token", "apikey", "api_key"})
    if (name.size() > end.size() && sameNoCase(name.substr(name.size() - end.size()), end)) return true;
  return false;
}

bool isSecretName(string_view name) {
  while (!name.empty() && !isAsciiAlnum(name.back())) name.remove_suffix(1);  // "{token}", "user[token]"
  while (!name.empty() && !isAsciiAlnum(name.front())) name.remove_prefix(1);
  return hasSecretWord(name) || std::any_of(std::begin(kSecretNames), std::end(kSecretNames),
                                            [&](string_view secret) { return sameNoCase(name, secret); });
}

bool isNameByte(char c) { return isAsciiAlnum(c) || c == '_' || c == '-'; }

// Where the secret of a header field begins; npos when the field has none.
size_t secretInField(string_view name, string_view value) {
  for (string_view secret : {"Cookie", "Set-Cookie", "Set-Cookie2"}) {
    if (sameNoCase(name, secret)) return 0;
  }
  // Services have many names for what they want to see: X-Api-Key, ApiKey, PRIVATE-TOKEN.
  for (string_view end : {"-key", "apikey", "-token"}) {
    if (name.size() >= end.size() && sameNoCase(name.substr(name.size() - end.size()), end)) return 0;
  }
  if (!sameNoCase(name, "Authorization") && !sameNoCase(name, "Proxy-Authorization")) return value.npos;
  const size_t blank = value.find_first_of(" \t");
  return blank == value.npos ? 0 : blank + 1;
}

string_view nextLine(string_view& text) {
  const size_t end = text.find('\n');
  const string_view line = text.substr(0, end == text.npos ? end : end + 1);
  text.remove_prefix(line.size());
  return line;
}

// The value that starts at p, behind "=" or a JSON name with its colon; empty when there is none to hide.
string_view valueAt(string_view text, size_t p, bool json) {
  const char quote = p < text.size() ? text[p] : '\0';
  if (!json && (quote == '"' || quote == '\'')) return text.substr(p + 1, text.substr(p + 1).find(quote));
  if (!json) return text.substr(p, text.substr(p).find_first_of("& \t\r\n\"'<>;#"));
  if (text.substr(p, 1) != "\"") return {};
  size_t end = ++p;
  while (end < text.size() && text[end] != '"') end += text[end] == '\\' ? 2 : 1;
  return text.substr(p, std::min(end, text.size()) - p);
}

// Whether a name is that of an element in XML, with or without a prefix: "<a:Password>".
bool isElement(string_view text, size_t name) {
  if (name > 0 && text[name - 1] == ':') {
    for (--name; name > 0 && isNameByte(text[name - 1]);) --name;
  }
  return name > 0 && text[name - 1] == '<';
}

// Copies a line that is no header field and hides the values of parameters.
void appendWithoutParams(string_view line, std::string& out) {
  size_t copied = 0;
  const auto hide = [&](string_view secret) {
    if (secret.empty()) return;
    const auto at = size_t(secret.data() - line.data());
    out.append(line, copied, at - copied).append(kMask);
    copied = at + secret.size();
  };
  for (size_t p = 0; p < line.size();) {
    if (line.compare(p, 3, "://") == 0) {
      string_view host = line.substr(p + 3);
      host = host.substr(0, host.find_first_of("/?# \t\r\n\"'<>"));
      const size_t at = host.rfind('@');
      if (at != host.npos) {
        const size_t colon = host.find(':');
        hide(host.substr(colon < at ? colon + 1 : 0, colon < at ? at - colon - 1 : at));
      }
      p += 3 + (at == host.npos ? 0 : at);
      continue;
    }
    if (!isNameByte(line[p])) {
      ++p;
      continue;
    }
    size_t end = p;
    while (end < line.size() && isNameByte(line[end])) ++end;
    const string_view name = line.substr(p, end - p);
    const size_t start = p;
    p = end;
    if (p == line.size() || !isSecretName(name)) continue;
    if (isElement(line, start) && hasSecretWord(name)) {
      const size_t close = line.find('>', p);
      if (close != line.npos && line[close - 1] != '/') hide(line.substr(close + 1, line.find('<', close) - close - 1));
      p = std::max(p, copied);
      continue;
    }
    // Of a name such as "user[password]", which may be encoded.
    if (line[p] == ']') ++p;
    if (sameNoCase(line.substr(p, 3), "%5D")) p += 3;
    if (p == line.size()) continue;
    if (line[p] == '=') {
      hide(valueAt(line, p + 1, false));
    } else if (line[p] == '"') {
      const size_t colon = line.find_first_not_of(" \t", p + 1);
      if (colon == line.npos || line[colon] != ':') continue;
      hide(valueAt(line, std::min(line.find_first_not_of(" \t", colon + 1), line.size()), true));
    }
    p = std::max(p, copied);
  }
  out.append(line, copied);
}

}  // namespace

std::string maskSecrets(string_view text) {
  std::string out;
  out.reserve(text.size() + 16);
  bool isSecretPart = false;  // of a form with parts
  while (!text.empty()) {
    const string_view line = nextLine(text);
    if (beginsNoCase(line, "Content-Disposition:")) {
      const size_t name = findNoCase(line, "name=\"");
      isSecretPart = name != line.npos && isSecretName(line.substr(name + 6, line.find('"', name + 6) - name - 6));
    }
    if (isSecretPart && trimmedView(line).empty()) {
      out.append(line).append(kMask).append("\r\n");
      while (!text.empty() && !text.starts_with("--")) nextLine(text);
      isSecretPart = false;
      continue;
    }
    const size_t colon = std::min(line.find(':'), line.size());
    const string_view value = trimmedView(line.substr(std::min(colon + 1, line.size())));
    const size_t secret = secretInField(trimmedView(line.substr(0, colon)), value);
    if (secret >= value.size()) {
      appendWithoutParams(line, out);
      continue;
    }
    const string_view shown = line.substr(0, size_t(value.data() - line.data()) + secret);
    out.append(shown).append(kMask).append(line.substr(size_t(value.data() - line.data()) + value.size()));
    while (text.starts_with(' ') || text.starts_with('\t')) nextLine(text);  // the rest of a folded value
  }
  return out;
}

bool isSecretField(string_view name) { return secretInField(name, "x") == 0; }

std::string maskSecretValue(string_view name, string_view value) {
  name = trimmedView(name);
  const bool isParam = isSecretName(name);
  value = trimmedView(value);
  size_t secret = secretInField(name, value);
  if (secret == value.npos && isParam) secret = 0;
  return secret >= value.size() ? maskSecrets(value) : std::string(value.substr(0, secret)).append(kMask);
}

std::string maskCommand(string_view line, string_view mask) {
  const auto wordAt = [&](size_t p) { return line.substr(p, line.substr(p).find_first_of(" \r\n")); };
  const size_t start = std::min(line.find_first_not_of(" \t"), line.size());
  const string_view first = wordAt(start);
  size_t shown = line.npos;
  if (sameNoCase(first, "PASS") || sameNoCase(first, "ACCT")) {
    shown = start + first.size();
  } else if (sameNoCase(first, "SITE")) {
    const size_t verb = std::min(line.find_first_not_of(' ', start + first.size()), line.size());
    if (sameNoCase(wordAt(verb), "PSWD")) shown = verb + wordAt(verb).size();
  } else if (sameNoCase(first, "AUTH")) {
    const size_t mechanism = std::min(line.find_first_not_of(' ', start + first.size()), line.size());
    shown = mechanism + wordAt(mechanism).size();
  } else {
    for (size_t p = 0, word = 0; word < 2 && p < line.size() && shown == line.npos; ++word) {
      const string_view name = wordAt(p);
      p += name.size();
      if (sameNoCase(name, "LOGIN") || sameNoCase(name, "AUTHENTICATE")) shown = p;
      p = std::min(line.find_first_not_of(' ', p), line.size());
    }
  }
  const size_t end = std::min(line.find_last_not_of("\r\n") + 1, line.size());
  if (shown == line.npos || trimmedView(line.substr(std::min(shown, line.size()))).empty()) return std::string(line);
  return std::string(line.substr(0, shown)).append(" ").append(mask).append(line.substr(end));
}

}  // namespace tolvane

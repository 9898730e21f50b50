#include "mail/smtp/envelope.h"

#include <algorithm>

#include "core/string/text_view.h"
#include "mail/mime/email_address.h"
#include "text/host_name.h"

namespace tolvane {

using std::string_view;

// Whether the address holds what could end it. Quotes at its begin may hold blanks and brackets.
static bool hasSpecials(string_view address) {
  size_t plain = 0;
  if (address.starts_with('"')) {
    for (plain = 1; plain < address.size() && address[plain] != '"'; ++plain) plain += address[plain] == '\\';
    if (address.substr(std::min(plain, address.size())).substr(0, 2) != "\"@") return true;
  }
  return std::ranges::any_of(address, [](char c) { return uint8_t(c) < ' ' || c == 127; }) ||
         address.substr(plain).find_first_of(" <>") != address.npos;
}

bool envelopeAddress(string_view text, std::string& out, LogBase& log) {
  string_view address = trimmedView(text);
  while (address.ends_with(';')) address = trimmedView(address.substr(0, address.size() - 1));
  _qxEmailAddress mailbox;
  if (hasSpecials(
          address)) {  // only "Joe <joe@example.com>": of "ann lee@example.com" the end is another one's address
    if (!address.ends_with('>') || address.find('<') == address.npos) return false;
    if (!mailbox.loadSingleEmailAddr(std::string(address).c_str(), log)) return false;
    address = trimmedView(mailbox.m_address.view());
    if (address.empty() || address.front() == '@' || hasSpecials(address)) return false;
  }
  // Without "@" it is a mailbox of the server itself.
  const size_t at = address.rfind('@'), domain = at == address.npos ? address.size() : at + 1;
  std::string host(address.substr(domain));
  if (std::ranges::any_of(host, [](char c) { return uint8_t(c) >= 0x80; })) {
    host = sentHostName(host);
    if (!is7bit(host.data(), host.size())) return false;
  }
  out = std::string(address.substr(0, domain)) + host;
  return true;
}

std::string envelopeParameter(const char* name, string_view value) {
  std::string text(value);
  std::erase_if(text, [](char c) { return uint8_t(c) <= ' '; });
  return text.empty() ? text : name + text;
}

std::string envelopeText(const char* name, string_view value) {
  constexpr string_view kHex = "0123456789ABCDEF";
  value = trimmedView(value);
  if (value.empty()) return {};
  std::string text = name;
  for (size_t i = 0; i < value.size(); ++i) {
    const uint8_t c = uint8_t(value[i]);
    const string_view digits = value.substr(i + 1, 2);
    const bool isEncoded = c == '+' && digits.size() == 2 && digits.find_first_not_of(kHex) == digits.npos;
    if (isEncoded || (c > ' ' && c < 127 && c != '+' && c != '=')) {
      text += char(c);
    } else {
      text.append({'+', kHex[c >> 4], kHex[c & 15]});
    }
  }
  return text;
}

}  // namespace tolvane

/*
 * Turns address text into bytes in network order and back, with the byte count, 4 or 16, as the
 * mark of the family; failure is an empty string both ways.
 */
#include "platform/ip_address.h"

#include <arpa/inet.h>

namespace tolvane {

// The system takes no numbers with leading zeros here, and octal ones elsewhere.
static std::string ipv4Bytes(const char* text) {
  std::string bytes;
  for (bool inNumber = false; *text; ++text) {
    if (*text >= '0' && *text <= '9') {
      if (!inNumber) bytes.push_back(0);
      // Without the cast, a stored byte of 128 or more could be negative. Leading zeros stay
      // decimal: "010" gives 10.
      const int value = uint8_t(bytes.back()) * 10 + *text - '0';
      if (value > 255 || bytes.size() > sizeof(in_addr)) return {};
      bytes.back() = char(value);
      inNumber = true;
    } else if (*text == '.' && inNumber && text[1] != 0) {
      inNumber = false;
    } else {
      return {};
    }
  }
  return bytes.size() == sizeof(in_addr) ? bytes : std::string();
}

std::string ipAddressBytes(const char* text) {
  char bytes[sizeof(in6_addr)];
  return inet_pton(AF_INET6, text, bytes) == 1 ? std::string(bytes, sizeof bytes) : ipv4Bytes(text);
}

std::string ipAddressText(std::string_view bytes) {
  if (bytes.size() != sizeof(in_addr) && bytes.size() != sizeof(in6_addr)) return {};
  char buffer[INET6_ADDRSTRLEN];
  const bool ipv6 = bytes.size() == sizeof(in6_addr);
  if (!inet_ntop(ipv6 ? AF_INET6 : AF_INET, bytes.data(), buffer, sizeof buffer)) return {};
  std::string text = buffer;
  if (!ipv6 || text.find("::") != text.npos) return text;
  // inet_ntop may leave a lone zero group; outer colons let one search find it at either end too:
  // "1:0:3:4:5:6:7:8" becomes "1::3:4:5:6:7:8".
  text = ':' + text + ':';
  if (const size_t zero = text.find(":0:"); zero != text.npos) text.replace(zero, 3, "::");  // a single one, too
  if (!text.starts_with("::")) text.erase(0, 1);
  if (!text.ends_with("::")) text.pop_back();
  return text;
}

}  // namespace tolvane

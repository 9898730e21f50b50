#include "platform/ip_address.h"

#include <arpa/inet.h>

namespace tolvane {

std::string ipAddressBytes(const char* text) {
  char bytes[sizeof(in6_addr)];
  if (inet_pton(AF_INET, text, bytes) == 1) return {bytes, sizeof(in_addr)};
  if (inet_pton(AF_INET6, text, bytes) == 1) return {bytes, sizeof(in6_addr)};
  return {};
}

std::string ipAddressText(std::string_view bytes) {
  if (bytes.size() != sizeof(in_addr) && bytes.size() != sizeof(in6_addr)) return {};
  char text[INET6_ADDRSTRLEN];
  return inet_ntop(bytes.size() == sizeof(in_addr) ? AF_INET : AF_INET6, bytes.data(), text, sizeof text) ? text : "";
}

}  // namespace tolvane

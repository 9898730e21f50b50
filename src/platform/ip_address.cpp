#include "platform/ip_address.h"

#include <arpa/inet.h>

namespace tolvane {

std::string ipAddressBytes(const char* text) {
  char bytes[sizeof(in6_addr)];
  if (inet_pton(AF_INET, text, bytes) == 1) return {bytes, sizeof(in_addr)};
  if (inet_pton(AF_INET6, text, bytes) == 1) return {bytes, sizeof(in6_addr)};
  return {};
}

}  // namespace tolvane

// The names and numbers of the encodings that turn bytes into text, such as "base64" and "hex". Any thread.
#pragma once
#include <cstdint>

namespace tolvane {

namespace EncodingMode {
enum : int32_t {
  base64 = 1,
  qp = 2,
  hex = 3,
  url = 4,
  ansi = 6,
  base32 = 7,
  uu = 8,
  modBase64 = 10,
  urlRfc1738 = 11,
  urlRfc2396 = 12,
  urlRfc3986 = 13,
  urlOauth = 14,
  q = 15,
  b = 16,
  base58 = 17,
  fingerprint = 18,
  decimal = 19,
  base64url = 20,
  eda = 21,
  json = 22,
  declist = 23,
  base64Mime = 24,
  hexLower = 25,
};
}

// Generous with names: "Base-64", "quoted-printable" and "us-ascii" are understood. 0 for none, 1 for null.
int32_t encodingModeFromName(const char* name);
const char* encodingModeName(int32_t mode);  // "base64" for a number that is no encoding

}  // namespace tolvane

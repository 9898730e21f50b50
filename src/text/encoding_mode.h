// The encodings that turn bytes into text, such as "base64" and "hex": their names and numbers, and encoding and
// decoding by number. Any thread.
#pragma once
#include <cstddef>
#include <cstdint>

#include "core/bytes/kept.h"

namespace tolvane {

class DataBuffer;
class LogBase;
class StringBuffer;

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

// Appends. Encoded words name UTF-8, and a uuencoded file has the usual name and mode.
bool encodeByEncodingMode(int32_t mode, const void* bytes, size_t n, StringBuffer& out, LogBase& log);
// All modes but "uu". May change the text. Without append it replaces what out holds. The decoders of data forgive, but a
// text that isn't blank and gives no byte at all is a failure.
Kept decodeByEncodingMode(int32_t mode, StringBuffer& text, DataBuffer& out, bool append, LogBase& log);

}  // namespace tolvane

// The content of an encrypted JSON object: AES-GCM, or AES-CBC with an HMAC (RFC 7518, section 5). Any thread.
#pragma once
#include <string_view>

#include "core/bytes/data_buffer.h"
#include "core/string/string_buffer.h"

namespace tolvane {

class LogBase;

// What a header's "enc" asks for.
struct JweEnc {
  explicit JweEnc(std::string_view enc);

  StringBuffer name;
  bool isGcm;
  int32_t hashId = 0;      // of the HMAC; 0 for GCM and for unknown names
  uint32_t keyBytes = 16;  // half of them for the HMAC, if there is one
  uint32_t ivBytes() const { return isGcm ? 12 : 16; }
};

// The outputs are replaced. A wrong tag, key or IV leaves no plain text.
bool encryptContent(const JweEnc& enc, const DataBuffer& key, const DataBuffer& iv, const DataBuffer& aad,
                    const DataBuffer& content, DataBuffer& cipherText, DataBuffer& tag, LogBase& log);
bool decryptContent(const JweEnc& enc, const DataBuffer& key, const DataBuffer& iv, const DataBuffer& aad,
                    const DataBuffer& cipherText, const DataBuffer& tag, DataBuffer& content, LogBase& log);

}  // namespace tolvane

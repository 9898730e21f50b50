/*
 * Turns a message that may come as bytes or as text into bytes. Input that is empty or has a byte
 * above 127 near its start is lent on as it is; other input loses its PEM lines and is decoded
 * from base64 straight into the output.
 */
#include "pki/crypt2/message_text.h"

#include <algorithm>

#include "pki/crypt2/crypt2_arguments.h"
#include "text/base64.h"

namespace tolvane {

std::string_view withoutPemLines(std::string_view text) {
  constexpr std::string_view kBegin = "-----BEGIN ", kDashes = "-----";
  const size_t begin = text.find(kBegin);
  const size_t labelEnd = begin == text.npos ? begin : text.find(kDashes, begin + kBegin.size());
  if (labelEnd == text.npos) return text;
  text.remove_prefix(labelEnd + kDashes.size());
  return text.substr(0, text.find("-----END "));
}

bool messageToBinary(const DataBuffer& bytes, const char* notice, DataBuffer& out, LogBase& log) {
  constexpr uint32_t kTellingBytes = 20000;
  if (bytes.isEmpty() || !bytes.is7bit(std::min(kTellingBytes, bytes.getSize()))) {
    // Nothing is copied here, so `bytes` has to outlive each use of `out`. The decoded text below
    // belongs to `out` itself.
    lend(bytes.view(), out);
    return true;
  }
  log.LogInfo(notice);
  const std::string_view text = withoutPemLines(bytes.view());
  uint8_t* const start = out.getAppendPtr(base64::decodedRoom(text.size()));
  if (!start) return false;
  out.addToSize(uint32_t(base64::decode(reinterpret_cast<const uint8_t*>(text.data()), text.size(), start) - start));
  log.LogDataUint32("NumBytesAfterBase64Decoding", out.getSize());
  return true;
}

}  // namespace tolvane

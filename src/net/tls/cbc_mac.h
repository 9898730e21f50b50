// What is left of a record after CBC decryption: text, MAC and padding. Whoever sees by the time of the answer which of
// them is wrong, or where the text ends, can decrypt records by sending altered ones. So padding and MAC are judged
// together, and the time depends on the length of the whole alone. Any thread.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane {

class HmacKey;

constexpr size_t kTlsMacHeaderSize = 13;  // sequence number, type, version and length stand before the text

// The length in the header is filled in here. False when anything is wrong with the record.
bool openCbcRecord(const HmacKey& key, const uint8_t header[kTlsMacHeaderSize], const uint8_t* data, size_t length,
                   size_t& textLength);

}  // namespace tolvane

// Unpacks the archive that a self-extracting program carries behind its code. It is no Zip archive, but this:
//
//   marker     two words
//   header     4 bytes of the program's own, whether it is encrypted (1), the length of the key (1)
//   arguments  pairs of texts, each with a length of 16 bits, up to an empty name
//   check      only when encrypted: a length (1), and the check text
//   records    signature (4), type (1), name with a length (2), local file time (8), attributes (4); of a file then
//              chunks, each with a word for its length, up to the word 0
//
// The check text, each name and each chunk are encrypted on their own, with AES in CBC mode. Any thread may call this.
#pragma once
#include <cstdint>
#include <string_view>

namespace tolvane {

class LogBase;
class ProgressMonitor;
class XString;

namespace sfx {

// The words are kept inverted, so that a search through a program with this code in it does not end here.
constexpr uint32_t kInvertedMarker[2] = {0x3A94C1E7, 0x85D20B6C};
constexpr uint32_t kRecordSignature = 0x6D27E59B;
enum RecordType : uint8_t { kEnd = 0, kDirectory = 1, kFile = 2 };
constexpr uint32_t kChunkIsStored = 1u << 31;  // else it is deflated
constexpr uint32_t kChunkLimit = 2048576;
constexpr std::string_view kCheckText = "open";
constexpr char kKeySuffix = '+';  // behind the password, for the second half of the key

}  // namespace sfx

// Stops at the first record that fails. Names with a ".." are passed over.
bool extractExe(const XString& exePath, std::string_view directory, std::string_view password, ProgressMonitor* monitor,
                LogBase& log);

}  // namespace tolvane

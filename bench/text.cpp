// Conversions from UTF-8 and back to it on 100 MB, beside iconv and memcpy. Base64 is measured as scripts use it, in
// binding.js.
#include <iconv.h>

#include <cstring>
#include <string>

#include "bench.h"
#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "text/encoding_convert.h"
#include "text/unicode.h"

using namespace tolvane;

// Times conversions between UTF-8 and other encodings on texts of about this many bytes. main
// repeats a sentence in each language up to that size and passes it to conversion, which measures
// the way out and the way back. The input for the way back is made by our own converter
// beforehand. Buffers are set up before the clock runs, and our results go to the shared out.
static constexpr size_t kSize = 100'000'000;

// Stops at the first size of at least kSize, so the result stays below kSize + text.size() and the
// reserved room is enough. Whole texts are added, so no UTF-8 character is cut.
static std::string repeated(const std::string& text) {
  std::string all;
  all.reserve(kSize + text.size());
  while (all.size() < kSize) all += text;
  return all;
}

static DataBuffer out;

// codePage and name must stand for the same encoding, such as 1200 and UTF-16LE, since each side
// knows it in its own way.
static void conversion(const char* what, const std::string& utf8, uint32_t codePage, const char* name) {
  LogNull log;
  DataBuffer bytes;
  EncodingConvert().EncConvert(65001, codePage, utf8.data(), utf8.size(), bytes, log).anyway();
  // Room for both directions: ASCII doubles in UTF-16LE, and the way back gives the UTF-8 text
  // again.
  std::string room(utf8.size() * 2 + 100, '\0');
  const auto system = [&room](const char* to, const char* from, const void* data, size_t size) {
    const iconv_t converter = iconv_open(to, from);
    // iconv moves the pointers and counts down the sizes, so each call needs fresh ones.
    char *in = const_cast<char*>(static_cast<const char*>(data)), *at = room.data();
    size_t inLeft = size, outLeft = room.size();
    if (iconv(converter, &in, &inLeft, &at, &outLeft) == size_t(-1)) perror(from);
    iconv_close(converter);
  };
  const auto ours = [&log](uint32_t from, uint32_t to, const void* data, size_t size) {
    out.clear();
    EncodingConvert().EncConvert(from, to, data, size, out, log).anyway();
  };
  bench::compare((what + std::string(" to ") + name + " / iconv").c_str(), double(utf8.size()),
                 [&] { ours(65001, codePage, utf8.data(), utf8.size()); },
                 [&] { system(name, "UTF-8", utf8.data(), utf8.size()); }, 3);
  // The size here is that of the encoded text, for ASCII as UTF-16LE about 200 MB and not 100.
  bench::compare((what + std::string(" from ") + name + " / iconv").c_str(), bytes.getSize(),
                 [&] { ours(codePage, 65001, bytes.getData(), bytes.getSize()); },
                 [&] { system("UTF-8", name, bytes.getData(), bytes.getSize()); }, 3);
}

int main() {
  const std::string ascii = repeated("The quick brown fox jumps over the lazy dog.\r\n");
  const std::string german =
      repeated("Die heiße Zypernsonne quälte Max und Victoria ja böse auf dem Weg bis zur Küste.\r\n");
  const std::string russian = repeated("Съешь же ещё этих мягких французских булок, да выпей чаю.\r\n");
  const std::string japanese = repeated("いろはにほへと ちりぬるを 我が世誰ぞ 常ならむ。\r\n");
  // Filling it now means that memcpy does not pay for the first touch of the memory.
  std::string copy(kSize * 2 + 100, '\0');
  // Both sides take exactly kSize bytes, although the text is a little longer; ASCII may be cut
  // anywhere.
  bench::compare(
      "isValidUtf8, ASCII / memcpy", kSize, [&] { bench::keep(isValidUtf8(ascii.data(), kSize, UINT32_MAX)); },
      [&] { std::memcpy(copy.data(), ascii.data(), kSize); }, 3);
  conversion("ASCII", ascii, 1200, "UTF-16LE");
  conversion("ASCII", ascii, 1252, "CP1252");
  conversion("German", german, 1200, "UTF-16LE");
  conversion("German", german, 1252, "CP1252");
  conversion("Russian", russian, 1200, "UTF-16LE");
  conversion("Russian", russian, 1251, "CP1251");
  conversion("Russian", russian, 20866, "KOI8-R");
  conversion("Japanese", japanese, 932, "CP932");
  conversion("Japanese", japanese, 51932, "EUC-JP");
}

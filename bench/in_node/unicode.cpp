// Checking and converting Unicode and base64, beside the library that Node.js carries for the same and lets modules
// see. So this runs within Node.js: bench/unicode.js loads it, once for each kind of processor.
#include "text/unicode.h"

#include <dlfcn.h>

#include <cstdlib>
#include <string>

#include "../bench.h"
#include "core/bytes/cpu.h"
#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/string_buffer.h"
#include "text/content_coding.h"
#include "text/encoding_convert.h"

using namespace tolvane;

namespace {

// Times Unicode checks, conversions and base64 against simdutf functions that the running process
// already exports. peer() asks dlsym for a symbol in the whole process and gives null if there is
// none, and then the callers leave out that comparison. All the work happens while the module
// loads: the entry point sets the processor mask, passes sentences in several scripts to texts(),
// which hands them to conversion(), and ends with base64(). Inputs are made outside the timing.
template <class Function>
Function* peer(const char* name) {
  return reinterpret_cast<Function*>(dlsym(RTLD_DEFAULT, name));
}

// Windows code page numbers, the form in which EncConvert takes its encodings.
constexpr uint32_t kUtf8 = 65001, kUtf16 = 1200, kLatin1 = 28591;

// Returned by value through a bare function pointer, so the order and types of the fields must
// match what the decoder returns.
struct Decoded {
  int error;
  size_t count;
};

// Adds whole copies only, so no character is cut in two and the result may be longer than size by
// less than one copy. The text must not be empty, or the loop would not end.
std::string repeated(const std::string& text, size_t size) {
  std::string all;
  while (all.size() < size) all += text;
  return all;
}

std::string converted(const std::string& text, uint32_t from, uint32_t to) {
  LogNull log;
  DataBuffer out;
  EncodingConvert().EncConvert(from, to, text.data(), text.size(), out, log).anyway();
  return std::string(out.view());
}

// Where the output lies matters to a short text: a store across the edge of a page takes as long as twenty others. So
// both sides write to all the places that malloc might have given them, in turn: behind what is in a buffer already.
class Places {
 public:
  static constexpr size_t kPage = 4096;
  // Moves only the end of the data, so that the next append starts at the new place. The buffer
  // must have at least a page of room already.
  size_t next(DataBuffer& buffer) {
    buffer.setDataSize(uint32_t(m_place = after(m_place)));
    return m_place;
  }
  size_t next(StringBuffer& buffer) {
    buffer.clearKeepCapacity();
    buffer.addToSize(uint32_t(m_place = after(m_place)));
    return m_place;
  }

 private:
  // Steps by 592 bytes within a page: 0, 592, 1184, and after 3552 comes 4144 - 4096 = 48. As 37
  // is odd, all 256 multiples of 16 come up before one repeats.
  static size_t after(size_t place) { return (place + 37 * 16) % kPage; }
  size_t m_place = 0;
};

void conversion(const std::string& name, const char* function, uint32_t from, uint32_t to, const std::string& utf8) {
  auto* const theirs = peer<size_t(const void*, size_t, void*)>(function);
  if (!theirs) return;
  const std::string text = converted(utf8, kUtf8, from);
  DataBuffer out;
  // Three times the input covers the worst growth, a 2-byte UTF-16 unit that becomes 3 bytes of
  // UTF-8. The two pages make room for the shifting start.
  out.appendCharN(0, text.size() * 3 + 2 * Places::kPage);
  // One for each side, so that both go through the same places, in whatever order the calls come.
  Places ourPlaces, theirPlaces;
  LogNull log;
  bench::compare(
      name.c_str(), double(text.size()),
      [&] {
        ourPlaces.next(out);
        EncodingConvert().EncConvert(from, to, text.data(), text.size(), out, log).anyway();
      },
      [&] {
        // The peer counts UTF-16 in units and not in bytes: 2000 bytes are passed as 1000.
        bench::keep(theirs(text.data(), text.size() / (from == kUtf16 ? 2 : 1), out.getData() + theirPlaces.next(out)));
      });
}

void texts(const char* language, const std::string& sentence, bool latin1) {
  for (const size_t size : {1'000, 100'000}) {
    const std::string text = repeated(sentence, size),
                      name = std::string(language) + (size < 10'000 ? ", 1 KB, " : ", ");
    if (auto* const valid = peer<bool(const char*, size_t)>("_ZN7simdutf13validate_utf8EPKcm")) {
      bench::compare((name + "check").c_str(), double(text.size()),
                     [&] { bench::keep(isValidUtf8(text.data(), text.size())); },
                     [&] { bench::keep(valid(text.data(), text.size())); });
    }
    conversion(name + "UTF-8 to 16", "_ZN7simdutf23convert_utf8_to_utf16leEPKcmPDs", kUtf8, kUtf16, text);
    conversion(name + "UTF-16 to 8", "_ZN7simdutf23convert_utf16le_to_utf8EPKDsmPc", kUtf16, kUtf8, text);
    // Only sentences whose characters all exist in Latin-1 go on to the four conversions below.
    if (!latin1) continue;
    conversion(name + "UTF-8 to Latin-1", "_ZN7simdutf22convert_utf8_to_latin1EPKcmPc", kUtf8, kLatin1, text);
    conversion(name + "Latin-1 to UTF-8", "_ZN7simdutf22convert_latin1_to_utf8EPKcmPc", kLatin1, kUtf8, text);
    conversion(name + "UTF-16 to Latin-1", "_ZN7simdutf25convert_utf16le_to_latin1EPKDsmPc", kUtf16, kLatin1, text);
    conversion(name + "Latin-1 to UTF-16", "_ZN7simdutf25convert_latin1_to_utf16leEPKcmPDs", kLatin1, kUtf16, text);
  }
}

void base64() {
  auto* const encode =
      peer<size_t(const char*, size_t, char*, uint64_t)>("_ZN7simdutf16binary_to_base64EPKcmPcNS_14base64_optionsE");
  auto* const decode = peer<Decoded(const char*, size_t, char*, uint64_t, uint64_t)>(
      "_ZN7simdutf16base64_to_binaryEPKcmPcNS_14base64_optionsENS_27last_chunk_handling_optionsE");
  if (!encode || !decode) return;
  for (const size_t size : {1'000, 100'000}) {
    std::string bytes(size, '\0');
    // A fixed formula gives mixed bytes that are the same in every run: for i = 10, 16700 >> 7 =
    // 130.
    for (size_t i = 0; i < size; i++) bytes[i] = char(i * i * 167 >> 7);
    const std::string name = size < 10'000 ? "base64, 1 KB, " : "base64, ";
    StringBuffer line, lines;
    // The two encoded forms are kept as input for the decoding further down.
    ContentCoding::encodeBase64NoCrlf(bytes.data(), size, line);
    ContentCoding().encodeBase64(bytes.data(), size, lines);
    StringBuffer out;
    out.appendCharN('=', uint32_t(size * 2 + 2 * Places::kPage));
    // Stays valid only while out doesn't grow. 100,000 bytes give 133,336 characters and 3,510 for
    // line ends, which with the offset is well below the room made above.
    char* const room = out.pointerAt(0);
    Places ourPlaces, theirPlaces;
    bench::compare((name + "encode").c_str(), double(size),
                   [&] {
                     ourPlaces.next(out);
                     ContentCoding::encodeBase64NoCrlf(bytes.data(), size, out);
                   },
                   [&] { bench::keep(encode(bytes.data(), size, room + theirPlaces.next(out), 0)); });
    bench::compare((name + "encode lines").c_str(), double(size),
                   [&] {
                     ourPlaces.next(out);
                     ContentCoding().encodeBase64(bytes.data(), size, out);
                   },
                   [&] {
                     char* to = room + theirPlaces.next(out);
                     // 57 bytes give one line of 76 characters. As 57 divides by 3, only the last
                     // line can need padding: 1000 bytes make 17 full lines and one of 31 bytes.
                     for (size_t i = 0; i < size; i += 57) {
                       to += encode(bytes.data() + i, std::min<size_t>(size - i, 57), to, 0);
                       *to++ = '\r';
                       *to++ = '\n';
                     }
                     bench::keep(to);
                   });
    DataBuffer back;
    // Called for the room it makes, as the peer writes straight to the start of the buffer.
    back.getAppendPtr(size * 2);
    for (const StringBuffer* text : {&line, &lines}) {
      bench::compare(
          (name + (text == &line ? "decode" : "decode lines")).c_str(), double(text->getSize()),
          [&] { ContentCoding::decodeBase64(text->getString(), text->getSize(), back); },
          [&] {
            bench::keep(decode(text->getString(), text->getSize(), reinterpret_cast<char*>(back.getData()), 0, 0));
          });
    }
  }
}

}  // namespace

// What Node.js calls in a module that it loads.
extern "C" __attribute__((visibility("default"))) void* napi_register_module_v1(void*, void* exports) {
  // It only matters that the variable is set; its value isn't looked at here.
  const bool avx2Only = getenv("SIMDUTF_FORCE_IMPLEMENTATION") != nullptr;
  // One less than a single-bit flag keeps the bits below it and drops that bit with all above, as
  // 8 - 1 = 7 does.
  const CpuMask mask(avx2Only ? kCpuAvx512 - 1 : ~0u);
  // Only a notice: the run goes on, and each comparison looks up its own function.
  if (!peer<void>("_ZN7simdutf13validate_utf8EPKcm"))
    printf("This Node.js shows no simdutf to compare with: install the one of nodejs.org, version 20 or later.\n");
  texts("ASCII", "The quick brown fox jumps over the lazy dog.\r\n", true);
  texts("German", "Die heiße Zypernsonne quälte Max und Victoria ja böse auf dem Weg bis zur Küste.\r\n", true);
  texts("Russian", "Съешь же ещё этих мягких французских булок, да выпей чаю.\r\n", false);
  texts("Chinese", "天地玄黃，宇宙洪荒。日月盈昃，辰宿列張。寒來暑往，秋收冬藏。\r\n", false);
  texts("Emoji", "Hi 😀😃 or 🎉🎊🥳, 👍👍 and 🚀!\r\n", false);
  base64();
  return exports;
}

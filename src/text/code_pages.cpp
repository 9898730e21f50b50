#include "text/code_pages.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <memory>
#include <string_view>
#include <vector>

#include "text/utf.h"

namespace tolvane {

namespace {

struct Source {
  uint32_t codePage;
  uint32_t base;  // the page that this one is a variant of, or 0
  bool ascii;
  std::string_view text;
};

constexpr Source kSources[] = {
#include "text/codepages.inc"
};
constexpr size_t kCount = std::size(kSources);

const Source* findSource(uint32_t codePage) {
  if (codePage == 52936 || codePage == 51936) codePage = 936;
  const auto at = std::lower_bound(std::begin(kSources), std::end(kSources), codePage,
                                   [](const Source& source, uint32_t number) { return source.codePage < number; });
  return at != std::end(kSources) && at->codePage == codePage ? at : nullptr;
}

struct EncodeOnly {
  uint16_t unit, code;
};

// Reads the text of a table into the codes that it sets; tools/codepages.py explains the form.
void readTable(std::string_view text, uint16_t* decode, std::vector<EncodeOnly>& encodeOnly) {
  const char* p = text.data();
  const char* const end = p + text.size();
  const auto number = [&] {
    uint32_t value = 0;
    for (; p < end && (*p >= 'A' || (*p >= '0' && *p <= '9')); p++)
      value = value * 16 + uint32_t(*p <= '9' ? *p - '0' : *p - 'A' + 10);
    return value;
  };
  const auto lastOfRun = [&](uint32_t first) { return p < end && *p == '-' ? (++p, number()) : first; };
  uint32_t code = 0;
  while (p < end) {
    switch (*p) {
      case ' ':
        p++;
        break;
      case '.':
        p++;
        code++;
        break;
      case ':':
        p++;
        code = number();
        break;
      case '!': {
        p++;
        const uint32_t first = number();
        std::fill(decode + first, decode + lastOfRun(first) + 1, uint16_t(0));
        break;
      }
      default: {
        const uint32_t first = number();
        if (p < end && *p == '>') {
          p++;
          encodeOnly.push_back({uint16_t(first), uint16_t(number())});
          break;
        }
        const uint32_t last = lastOfRun(first);
        for (uint32_t unit = first; unit <= last; unit++) decode[code++] = uint16_t(unit);
      }
    }
  }
}

struct Free {
  void operator()(void* p) const { free(p); }
};
template <class T>
using Entries = std::unique_ptr<T[], Free>;

// Large blocks of zeros cost memory only where they are written.
template <class T>
Entries<T> newEntries(size_t count) {
  return Entries<T>(static_cast<T*>(calloc(count, sizeof(T))));
}

constexpr uint32_t kCodes = 65536;

// A code in the order of its bytes.
constexpr uint16_t bytesOf(uint32_t code) { return uint16_t(code < 256 ? code : code >> 8 | code << 8); }

uint32_t utf8Of(uint16_t unit) {
  uint8_t bytes[4] = {};
  bytes[3] = uint8_t(utf::storeUtf8(bytes, unit) - bytes);
  uint32_t entry;
  std::memcpy(&entry, bytes, 4);
  return entry;
}

const CodePageTable* makeTable(const Source& source) {
  const Source* const base = source.base ? findSource(source.base) : nullptr;
  auto decode = newEntries<uint16_t>(kCodes), encode = newEntries<uint16_t>(kCodes);
  auto utf8 = newEntries<uint32_t>(kCodes);
  if (!decode || !encode || !utf8) return nullptr;
  std::vector<EncodeOnly> encodeOnly;
  if (base) readTable(base->text, decode.get(), encodeOnly);
  readTable(source.text, decode.get(), encodeOnly);
  if (source.ascii) {
    for (uint16_t c = 1; c < 0x80; c++) decode[c] = c;
  }
  const bool multiByte = std::any_of(&decode[256], &decode[kCodes - 1] + 1, [](uint16_t unit) { return unit != 0; });
  for (uint32_t code = multiByte ? kCodes - 1 : 255; code > 0; code--) {
    if (decode[code] == 0) continue;
    encode[decode[code]] = bytesOf(code);
    utf8[code] = utf8Of(decode[code]);
  }
  utf8[0] = 1 << 24;  // a NUL, which is one byte
  for (const EncodeOnly& one : encodeOnly) encode[one.unit] = bytesOf(one.code);
  auto* const table =
      new (std::nothrow) CodePageTable{source.ascii, multiByte, decode.release(), utf8.release(), encode.release()};
  if (table) {
    table->latin1 = !multiByte;
    for (uint32_t code = 1; code < 256; code = code == 0x7F ? 0xA0 : code + 1)
      table->latin1 &= table->decode[code] == code && table->encode[code] == code;
  }
  for (uint32_t code = 256; table && multiByte && code < kCodes; code++)
    table->isLead[code >> 8] |= table->decode[code] != 0;
  return table;
}

const CodePageTable* makeSevenBitTable(uint32_t codePage) {
  const bool japanese = codePage != 50225;
  const CodePageTable* const full = codePageTable(japanese ? 932 : 949);
  auto encode = newEntries<uint16_t>(kCodes);
  if (!full || !encode) return nullptr;
  for (uint32_t unit = 0; unit < kCodes; unit++) {
    const uint32_t first = full->encode[unit] & 0xFF, second = full->encode[unit] >> 8;
    const bool kana = first >= 0xA1 && first <= 0xDF;
    const bool carried =
        first < 0x80 || (japanese ? second ? first < 0xF0 || first >= 0xFA : kana : first >= 0xA1 && second >= 0xA1);
    if (carried) encode[unit] = full->encode[unit];
  }
  return new (std::nothrow) CodePageTable{true, true, nullptr, nullptr, encode.release()};
}

// The first to finish publishes its table. Another thread's copy is dropped.
template <class Make>
const CodePageTable* published(std::atomic<const CodePageTable*>& slot, Make make) {
  const CodePageTable* table = slot.load(std::memory_order_acquire);
  if (table) return table;
  const CodePageTable* const mine = make();
  if (!mine || slot.compare_exchange_strong(table, mine, std::memory_order_acq_rel)) return mine;
  free(const_cast<uint16_t*>(mine->decode));
  free(const_cast<uint32_t*>(mine->utf8));
  free(const_cast<uint16_t*>(mine->encode));
  delete mine;
  return table;
}

}  // namespace

const CodePageTable* codePageTable(uint32_t codePage) {
  static std::atomic<const CodePageTable*> tables[kCount];
  const Source* const source = findSource(codePage);
  return source ? published(tables[source - kSources], [&] { return makeTable(*source); }) : nullptr;
}

const CodePageTable* sevenBitTable(uint32_t codePage) {
  static std::atomic<const CodePageTable*> tables[2];
  return published(tables[codePage == 50225], [&] { return makeSevenBitTable(codePage); });
}

}  // namespace tolvane

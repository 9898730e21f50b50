#include "text/code_pages.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <iterator>
#include <memory>
#include <string_view>
#include <vector>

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
using Units = std::unique_ptr<uint16_t, Free>;

// Large blocks of zeros cost memory only where they are written.
Units newUnits(size_t count) { return Units(static_cast<uint16_t*>(calloc(count, sizeof(uint16_t)))); }

const CodePageTable* makeTable(const Source& source) {
  const Source* const base = source.base ? findSource(source.base) : nullptr;
  Units decode = newUnits(65536), encode = newUnits(65536);
  if (!decode || !encode) return nullptr;
  std::vector<EncodeOnly> encodeOnly;
  if (base) readTable(base->text, decode.get(), encodeOnly);
  readTable(source.text, decode.get(), encodeOnly);
  if (source.ascii) {
    for (uint16_t c = 1; c < 0x80; c++) decode.get()[c] = c;
  }
  const bool multiByte = std::any_of(decode.get() + 256, decode.get() + 65536, [](uint16_t unit) { return unit != 0; });
  for (uint32_t code = multiByte ? 65535 : 255; code > 0; code--) encode.get()[decode.get()[code]] = uint16_t(code);
  for (const EncodeOnly& one : encodeOnly) encode.get()[one.unit] = one.code;
  encode.get()[0] = 0;
  return new (std::nothrow) CodePageTable{source.ascii, multiByte, decode.release(), encode.release()};
}

const CodePageTable* makeSevenBitTable(uint32_t codePage) {
  const bool japanese = codePage != 50225;
  const CodePageTable* const full = codePageTable(japanese ? 932 : 949);
  Units encode = newUnits(65536);
  if (!full || !encode) return nullptr;
  for (uint32_t unit = 0; unit < 65536; unit++) {
    const uint32_t code = full->encode[unit], lead = code >> 8;
    const bool carried = japanese ? lead ? lead < 0xF0 || lead >= 0xFA : code < 0x80 || (code >= 0xA1 && code <= 0xDF)
                         : lead ? lead >= 0xA1 && (code & 0xFF) >= 0xA1
                                  : code < 0x80;
    if (carried) encode.get()[unit] = uint16_t(code);
  }
  return new (std::nothrow) CodePageTable{true, true, nullptr, encode.release()};
}

// The first to finish publishes its table. Another thread's copy is dropped.
template <class Make>
const CodePageTable* published(std::atomic<const CodePageTable*>& slot, Make make) {
  const CodePageTable* table = slot.load(std::memory_order_acquire);
  if (table) return table;
  const CodePageTable* const mine = make();
  if (!mine || slot.compare_exchange_strong(table, mine, std::memory_order_acq_rel)) return mine;
  free(const_cast<uint16_t*>(mine->decode));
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

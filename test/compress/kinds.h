// The kinds of data that people compress, made up from a fixed seed: the same bytes on every machine.
#pragma once
#include <array>
#include <cstdint>
#include <random>
#include <string>
#include <string_view>
#include <vector>

namespace tolvane::samples {

// An object makes one text: the methods build it in m_data, and take moves it out. Random numbers
// are drawn in statements or comma expressions, whose order is fixed. As arguments of one call
// they could be drawn in another order by another compiler, and the bytes would differ.
class Maker {
 public:
  // The last row usually goes beyond the size, and the extra room spares a reallocation for it.
  explicit Maker(size_t size) : m_size(size) { m_data.reserve(size + 1000); }

  std::string table() {  // CSV with numbers, dates and names
    fill("id,date,customer,city,amount,quantity,status\r\n", [&](uint32_t row) {
      // The numbers rise by 7 with each row plus a random part below 7, so they never fall or
      // repeat. The month changes after 900 rows.
      add(10000000 + row * 7 + below(7)), add(",2023-"), two(1 + row / 900 % 12), add("-"), two(1 + below(28));
      add(","), name(), add(" "), name(), add(","), add(word(skewed(40))), add(","), add(below(90000)), add(".");
      two(below(100)), add(","), add(1 + skewed(50)), add(below(8) ? ",paid\r\n" : ",open\r\n");
    });
    return take();
  }
  std::string json() {
    fill("[", [&](uint32_t row) {
      add("{\"id\":"), add(row * 13 + 4000), add(",\"user\":{\"name\":\""), name(), add("\",\"active\":");
      add(below(3) ? "true" : "false"), add("},\"position\":["), add(below(180)), add("."), add(below(1000000));
      add(",-"), add(below(90)), add("."), add(below(1000000)), add("],\"tags\":[\""), add(word(skewed(300)));
      add("\",\""), add(word(skewed(300))), add("\"],\"text\":\""), sentence(3 + below(12)), add("\"},\n");
    });
    return take();
  }
  std::string xml() {
    fill("<?xml version=\"1.0\" encoding=\"utf-8\"?>\n<orders>\n", [&](uint32_t row) {
      add("  <order number=\""), add(700000 + row), add("\" currency=\"EUR\">\n    <buyer>"), name(), add("</buyer>\n");
      // Starting at a random number below 5 gives one to five lines.
      for (uint32_t i = below(5); i < 5; i++) {
        add("    <line><article>"), add(word(skewed(900))), add("</article><price>"), add(below(5000)), add(".");
        two(below(100)), add("</price></line>\n");
      }
      add("  </order>\n");
    });
    return take();
  }
  std::string source() {
    fill("#include <vector>\n\n", [&](uint32_t) {
      add("static int "), identifier(), add("(const Item& item, int "), identifier(), add(") {\n");
      for (uint32_t i = skewed(12) + 1; i; i--) {
        constexpr std::string_view kForms[] = {"  if (@ != 0) return @(item, @);\n",
                                               "  int @ = item.@ + %;\n",
                                               "  for (int i = 0; i < @; i++) @[i] = %;\n",
                                               "  // @ @ the @ of @\n",
                                               "  @->@(@, %);\n",
                                               "  @.push_back(@);\n"};
        // In the forms, @ becomes an identifier and % a number; other characters are copied.
        for (const char c : kForms[below(6)]) c == '@' ? identifier() : c == '%' ? add(skewed(1000)) : add({&c, 1});
      }
      add("  return "), identifier(), add(";\n}\n\n");
    });
    return take();
  }
  std::string log() {
    uint32_t time = 0;
    fill("", [&](uint32_t) {
      // The time is in milliseconds and grows by less than four seconds for each row; its hours
      // start again after 24.
      time += skewed(4000);
      add("10."), add(skewed(30)), add("."), add(skewed(255)), add("."), add(below(255)), add(" - - [14/Mar/2024:");
      two(time / 3600000 % 24), add(":"), two(time / 60000 % 60), add(":"), two(time / 1000 % 60);
      add(" +0000] \"GET /"), add(word(skewed(60))), add("/"), add(word(skewed(500))), add(".html HTTP/1.1\" ");
      add(below(20) ? "200 " : "404 "), add(skewed(90000)), add(" \"-\" \"Mozilla/5.0 (X11; Linux x86_64; rv:");
      add(100 + skewed(20)), add(".0) Gecko/20100101\"\n");
    });
    return take();
  }
  std::string prose() {
    fill("", [&](uint32_t) { sentence(4 + below(20)), add(below(6) ? ". " : ".\n\n"); });
    return take();
  }
  std::string records() {  // little-endian structures, as programs and databases store them
    uint32_t offset = 0x1000;
    fill("", [&](uint32_t row) {
      offset += 16 * (1 + skewed(20));
      // A row has 24 bytes, with three zeros behind the single byte as a compiler would pad it.
      // The fixed length makes similar fields repeat at the same distances.
      number(row, 4), number(offset, 4), number(skewed(9), 1), number(0, 3), number(below(8) ? 0 : below(65536), 2);
      number(0x3F80 + skewed(64), 2), number(skewed(1 << 20), 4), number(below(4) ? 0xFFFFFFFF : offset / 2, 4);
    });
    return take();
  }
  std::string code() {  // like instructions: some frequent operations, registers, near and far addresses
    fill("", [&](uint32_t) {
      constexpr std::string_view kOperations[] = {"\x48\x89", "\x48\x8B", "\xE8", "\x0F\x84",
                                                  "\x48\x83", "\x31",     "\x74", "\xC3\x0F\x1F\x40"};
      const uint32_t which = skewed(8);
      add(kOperations[which]);
      // The operations 2 and 3 take an address of four bytes. The sum wraps around at 32 bits, so
      // it covers the distances from -65536 to 65535.
      if (which == 2 || which == 3)
        number(0xFFFF0000 + skewed(1 << 17), 4);
      else
        number(0x45 + 8 * skewed(24), 1), number(8 * skewed(20), 1);
    });
    return take();
  }
  std::string picture() {  // 24 bits for each point: surfaces with some noise
    constexpr uint32_t kWidth = 640;
    for (uint32_t i = 0; m_data.size() < m_size; i++) {
      const uint32_t x = i % kWidth, y = i / kWidth, shape = (x / 90 + y / 60) % 5;
      // Only two of the five shapes get noise, from 0 to 3 for each colour; the others stay
      // smooth.
      for (const uint32_t color : {x / 4 + shape * 20, y / 3 + shape * 33, (x + y) / 7})
        m_data += char(color + (shape < 2 ? below(4) : 0));
    }
    return take();
  }
  std::string base64() {
    constexpr std::string_view kDigits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    fill("", [&](uint32_t) {
      for (int i = 0; i < 76; i++) m_data += kDigits[below(64)];
      add("\r\n");
    });
    return take();
  }
  std::string dna() {  // with a few repeated genes
    std::vector<std::string> genes(20);
    for (std::string& gene : genes)
      for (uint32_t n = 200 + below(2000); n; n--) gene += "ACGT"[below(4)];
    fill("", [&](uint32_t) {
      // Random letters of changing length separate the genes, so these come again at irregular
      // distances.
      for (uint32_t n = below(3000); n; n--) m_data += "ACGT"[below(4)];
      add(genes[below(20)]);
    });
    return take();
  }
  std::string zeros() { return std::string(m_size, '\0'); }
  std::string noise() {
    while (m_data.size() < m_size) m_data += char(m_random() >> 24);
    return take();
  }
  std::string mixture() {  // a bit of everything, in turns
    // Rounding up makes the 16 parts reach the size: for 150000 bytes each has 9376, together
    // 150016, and take cuts the rest.
    const size_t part = m_size / 16 + 1;
    using Make = std::string (Maker::*)();
    // Each part has a new Maker with the same seed, so the kinds that are listed twice give the
    // same bytes again, far behind their first copy.
    for (const Make make : {&Maker::json, &Maker::noise, &Maker::records, &Maker::prose, &Maker::zeros, &Maker::picture,
                            &Maker::table, &Maker::base64, &Maker::code, &Maker::log, &Maker::dna, &Maker::source,
                            &Maker::json, &Maker::xml, &Maker::noise, &Maker::prose})
      m_data += (Maker(part).*make)();
    return take();
  }

 private:
  // Scales 32 random bits to 0 to n - 1 by taking the upper half of the product. The distributions
  // of the standard library may differ between implementations, and so would the data.
  uint32_t below(uint32_t n) { return uint32_t(uint64_t(m_random()) * n >> 32); }
  // Each step picks a new limit below the last one; adding 1 keeps the limit above zero, and the
  // result stays below n.
  uint32_t skewed(uint32_t n) { return below(below(below(n) + 1) + 1); }  // small numbers are frequent

  template <class Add>
  void fill(std::string_view start, Add addRow) {
    add(start);
    for (uint32_t row = 0; m_data.size() < m_size; row++) addRow(row);
  }
  // Cuts off what the last row has too much, so that a text has exactly the size asked for.
  std::string take() {
    m_data.resize(m_size);
    return std::move(m_data);
  }

  void add(std::string_view text) { m_data += text; }
  void add(uint32_t number) { m_data += std::to_string(number); }
  // Writes the last two decimal digits, with a leading zero where needed: 7 becomes "07".
  void two(uint32_t number) { m_data += char('0' + number / 10 % 10), m_data += char('0' + number % 10); }
  // The lowest byte comes first, whatever the order of the machine; higher bytes that do not fit
  // are dropped.
  void number(uint32_t value, int bytes) {
    for (; bytes; bytes--, value >>= 8) m_data += char(value);
  }
  // The same word for the same index.
  static std::string word(uint32_t index) {
    constexpr std::string_view kParts[] = {"an", "ber", "con", "de", "er", "fo", "gra", "hi",   "in", "ka", "lo",
                                           "me", "nt",  "or",  "pa", "qu", "re", "st",  "tion", "ur", "ve", "wi"};
    std::string text;
    // The product wraps at 32 bits and mixes the index; its digits to the base 22 choose the
    // parts. Index 1 gives 10368889, whose remainder is 3, and so "de". Indices below 12 have a
    // single part, so the words that skewed prefers are short.
    for (uint32_t rest = index * 2654435761u >> 8, n = 1 + index / 12 % 4; n; n--, rest /= 22)
      text += kParts[rest % 22];
    return text;
  }
  void name() {
    std::string text = word(20 + skewed(600));
    // The parts consist of lower-case letters only, so this makes a capital.
    text[0] = char(text[0] - 'a' + 'A');
    add(text);
  }
  void identifier() {
    add(word(skewed(400)));
    // One identifier in three gets a capitalized second half.
    if (below(3) == 0) name();
  }
  void sentence(uint32_t words) {
    // The name at the start comes on top of the count, so a sentence has one word more than asked
    // for.
    for (name(); words; words--) add(" "), add(word(skewed(3000)));
  }

  const size_t m_size;
  std::string m_data;
  // The fixed seed makes each new object start with the same sequence.
  std::mt19937 m_random{12345};
};

struct Kind {
  const char* name;
  std::string (Maker::*make)();
};
// Tests walk through this table and show the name when one fails; a kind that is not entered here
// is not tried by them.
inline constexpr Kind kKinds[] = {
    {"csv", &Maker::table},       {"json", &Maker::json},       {"xml", &Maker::xml},
    {"source", &Maker::source},   {"log", &Maker::log},         {"prose", &Maker::prose},
    {"records", &Maker::records}, {"code", &Maker::code},       {"picture", &Maker::picture},
    {"base64", &Maker::base64},   {"dna", &Maker::dna},         {"zeros", &Maker::zeros},
    {"noise", &Maker::noise},     {"mixture", &Maker::mixture},
};

}  // namespace tolvane::samples

// The parser has a path for each kind of processor. All must read every text alike, damaged ones too.
#include "docs/json/json_parser.h"

#include <gtest/gtest.h>

#include <random>

#include "core/bytes/cpu.h"
#include "core/damage.h"
#include "docs/json/json_doc.h"

using namespace tolvane;

namespace {

// Makes random JSON texts from a seed, so a text that fails comes again on the next run. next()
// has addValue() build a sound text and then gives it to damage(), with kStray as the pieces and
// below() as the source of chance.
class RandomJson {
 public:
  explicit RandomJson(unsigned seed) : m_random(seed) {}

  // Most texts are sound; in the others some pieces stand where they should not.
  std::string next() {
    // The last piece needs its length, since a view made from the literal alone would end at the
    // zero byte and be empty.
    static constexpr std::string_view kStray[] = {"{",    "}",      "[",    "]",    ",",  ":",
                                                  "\"",   "\\",     "\\\"", " ",    "x",  "\n\t",
                                                  "\x01", "\"a\":", "1 2",  "a\"b", ",,", std::string_view("\0", 1)};
    // Drawn once for the whole text: 0 means no blanks, 1 at most one at each place, 2 runs of up
    // to 39.
    m_blanks = below(3);
    std::string text = below(4) ? "" : "text before ";
    addValue(text, 0, 1 + below(400));
    damage(text, kStray, [this](int limit) { return below(limit); });
    return text;
  }

 private:
  int below(int limit) { return int(m_random() % unsigned(limit)); }

  void addBlank(std::string& text) {
    if (m_blanks > 0) text.append(m_blanks == 1 ? size_t(below(2)) : size_t(below(40)), below(3) ? ' ' : '\n');
  }

  void addString(std::string& text) {
    static constexpr std::string_view kPieces[] = {"\\\"", "\\\\", "\\n", "{", "]", ",", ":", "é", "word", " "};
    text += '"';
    for (int i = below(below(20) ? 8 : 200); i > 0; --i) text += kPieces[below(std::size(kPieces))];
    text += '"';
  }

  void addValue(std::string& text, int depth, int members) {
    // The root is an object in every text. At depths 1 to 8 the kinds 2 to 7 are drawn, of which 6
    // is an object and 7 a list; from depth 9 on only 2 to 5, which have no members, so the
    // recursion ends.
    const int kind = depth == 0 ? 0 : below(depth < 9 ? 6 : 4) + 2;
    if (kind == 2) return void(text += std::to_string(int(m_random())));
    if (kind == 3) return void(text += below(2) ? "null" : "-1.5e+3");
    if (kind < 6 && kind > 0) return addString(text);
    const bool isObject = kind % 2 == 0;
    text += isObject ? '{' : '[';
    for (int i = 0; i < members; ++i) {
      if (i > 0) text += ',';
      addBlank(text);
      if (isObject) {
        addString(text);
        addBlank(text);
        text += ':';
        addBlank(text);
      }
      addValue(text, depth + 1, below(4));
      addBlank(text);
    }
    text += isObject ? '}' : ']';
  }

  std::mt19937 m_random;
  int m_blanks = 0;
};

// Writes a tree as one string for comparison. The pristine mark and the digit for the form of each
// value are in it, so two readings that agree in their texts but not in these still count as
// different.
void describe(const JsonNode& node, std::string& out) {
  out += node.isObject() ? node.isPristine() ? "{pristine" : "{" : "[";
  for (uint32_t i = 0; i < node.size(); ++i) {
    const JsonValue& value = node.value(i);
    if (node.isObject()) out.append(node.name(i).stored()) += '=';
    out += char('0' + int(value.form()));
    value.node() ? describe(*value.node(), out) : void(out.append(value.stored()));
    out += ';';
  }
  out += '/';
}

std::string treeOf(const std::string& text) {
  JsonDoc doc;
  doc.root().adopt(parseJsonDoc(text));
  std::string out;
  describe(doc.root(), out);
  return out;
}

TEST(JsonParser, EveryProcessorReadsTheSame) {
  RandomJson random(1);
  for (int i = 0; i < 1000; ++i) {
    const std::string text = random.next(), tree = treeOf(text);
    // Each text is read three times: above without a mask, then with all features but AVX-512,
    // then with none. The mask has to exist before treeOf() runs, because the parsing happens in
    // there.
    for (const uint32_t allowed : {~uint32_t{kCpuAvx512}, 0u}) {
      const CpuMask mask(allowed);
      ASSERT_EQ(treeOf(text), tree) << "features " << allowed << ": " << text;
    }
  }
}

// The values of long lists stay where they were read, and what follows is read elsewhere. The last list breaks off.
TEST(JsonParser, LongListsAmongOthers) {
  constexpr int kLength = 100'000;
  std::string list;
  for (int i = 0; i < kLength; ++i) list += (i ? "," : "[") + std::to_string(i);
  JsonDoc doc;
  // Each list text lacks its closing bracket. That gives b two closed lists and a string, while
  // the list in c.d ends right behind its last digit.
  doc.root().adopt(parseJsonDoc("{\"a\":1,\"b\":[" + list + "]," + list + "],\"text\"],\"c\":{\"d\":" + list));
  ASSERT_EQ(doc.root().size(), 3u);
  const JsonNode& outer = *doc.root().value(1).node();
  ASSERT_EQ(outer.size(), 3u);
  EXPECT_EQ(outer.value(2).stored(), "text");
  JsonNode* const last = doc.root().value(2).node()->value(0).node();
  // More digits might have followed at the cut, so the parser leaves that number out and the list
  // has 99,999 elements. Index -1 appends, which also shows that a long list can still grow, and
  // the loop below then fits all three.
  last->insertElement(-1, JsonItem::integer(kLength - 1));  // the number that the text cut off
  for (const JsonNode* node : {outer.value(0).node(), outer.value(1).node(), last}) {
    ASSERT_EQ(node->size(), uint32_t(kLength));
    for (int i = 0; i < kLength; ++i) ASSERT_EQ(node->value(uint32_t(i)).stored(), std::to_string(i));
  }
}

// What a tree came to own after it was parsed has to go with it, and handles must learn of its end.
TEST(JsonParser, ALoadedTreeGoesWithWhatItGained) {
  JsonDoc doc;
  // Round 0 clears a plain tree, round 1 one with a handle to a node, round 2 one with a string
  // added later. The expectation tests only the handle; a lost string would show in a leak
  // checker.
  for (int round = 0; round < 3; ++round) {
    doc.root().adopt(parseJsonDoc(R"({"a":{"b":[1,2]},"c":"text"})"));
    JsonNode* const a = doc.root().value(0).node();
    const auto anchor = round == 1 ? a->anchor() : nullptr;
    if (round == 2) a->value(0).node()->insertElement(1, JsonItem::string("a text that needs memory of its own"));
    doc.root().clear();
    EXPECT_TRUE(!anchor || !anchor->node);
  }
}

}  // namespace

#include "docs/json/json_parser.h"

#include <emmintrin.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstring>
#include <iterator>
#include <utility>

#include "core/string/cstring.h"
#include "core/string/text_view.h"
#include "docs/json/json_doc.h"
#include "docs/json/json_ends.h"
#include "platform/large_pages.h"

namespace tolvane {

namespace {

// What is put behind the text. Every scan stops at one of the quotes or at the comma, so that none has to ask for the
// end at each byte, and the rest is there for whole vectors to be read.
constexpr std::string_view kStoppers = "\"\",                ";

template <char... Wanted>
unsigned findInVector(const char* p) {
  const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
  return unsigned(_mm_movemask_epi8((_mm_cmpeq_epi8(bytes, _mm_set1_epi8(Wanted)) | ...)));
}

template <char... Wanted>
const char* findFirstOf(const char* p) {
  for (;; p += sizeof(__m128i)) {
    if (const unsigned found = findInVector<Wanted...>(p)) return p + std::countr_zero(found);
  }
}

const char* endOfString(const char* p) {
  while (*(p = findFirstOf<'"', '\\'>(p)) == '\\') p += 2;
  return p;
}

const char* endOfLiteral(const char* p) { return findFirstOf<',', '}', ']', ' ', '\n', '\r', '\t'>(p); }

// What a value may begin with. "Odd" is for what only a damaged text has there.
enum class Start : uint8_t { Literal, String, Object, Array, Odd };

constexpr auto kStarts = [] {
  std::array<Start, 256> starts{};
  for (const char c : {',', ':', '}', ']', ' ', '\n', '\r', '\t'}) starts[uint8_t(c)] = Start::Odd;
  starts['"'] = Start::String;
  starts['{'] = Start::Object;
  starts['['] = Start::Array;
  return starts;
}();
Start startAt(const char* p) { return kStarts[uint8_t(*p)]; }

[[gnu::noinline]] const char* skipLongBlanks(const char* p) {
  for (;; p += sizeof(__m128i)) {
    const unsigned others = 0xFFFF ^ findInVector<' ', '\n', '\r', '\t'>(p);
    if (others) return p + std::countr_zero(others);
  }
}

// Behind a colon mostly comes nothing, or one space.
[[gnu::always_inline]] inline const char* skipBlanks(const char* p) {
  if (*p == ' ') ++p;
  return isTextSpace(*p) ? skipLongBlanks(p) : p;
}

// Behind a value mostly comes nothing, or an indented line.
[[gnu::always_inline]] inline const char* skipLineBreak(const char* p) {
  if (*p == '\n') {
    ++p;
    p += std::countr_zero(~findInVector<' '>(p));  // 16 at most, since a vector gives no more bits
  }
  return isTextSpace(*p) ? skipLongBlanks(p) : p;
}

}  // namespace

// ---- The memory of a tree ----

JsonBlocks::~JsonBlocks() {
  while (m_block) free(std::exchange(m_block, m_block->earlier));
}

JsonBlocks::Block* JsonBlocks::newBlock(size_t bytes) {
  auto* const block = static_cast<Block*>(malloc(sizeof(Block) + bytes));
  if (!block) throw std::bad_alloc();
  preferLargePagesForBlock(block, sizeof(Block) + bytes);
  return block;
}

void* JsonBlocks::addBlock(size_t bytes) {
  const size_t size = std::max(bytes, m_nextSize);
  Block* const block = newBlock(size);
  keep(block);
  m_nextSize *= 2;
  m_free = reinterpret_cast<char*>(block + 1) + bytes;
  m_end = reinterpret_cast<char*>(block + 1) + size;
  return block + 1;
}

// The values of all open objects and arrays lie on one stack. When one closes, its values move to a block of the exact
// size, and the node takes the place of the mark that stood before them. Where they are most of what the stack holds,
// they stay, and the stack moves.
class JsonParser {
 public:
  JsonParser(JsonSource& source, std::string_view text)
      : m_source(source),
        m_end(text.data() + text.size()),
        m_start(text.data() + std::min(text.find('{'), text.size())) {}
  ~JsonParser() { free(m_block); }
  JsonParser(const JsonParser&) = delete;

  JsonNode* parse() {
    constexpr ptrdiff_t kWorthLookingAhead = 128;
    open(m_stack, JsonForm::Object);
    const char* p = m_start + 1;
    if (m_end - p >= kWorthLookingAhead) p = readRegular(p);
    while (p < m_end && m_stack.first > 0) p = m_stack.inObject ? readMember(p) : readElement(p);
    m_source.isWhole = m_stack.first == 0;
    while (m_stack.first > 0) close(m_stack);
    return m_stack.values[0].m_node;
  }

 private:
  // The parser works on a copy, which the compiler can keep in registers.
  struct Stack {
    JsonValue *values, *top, *limit;
    uint32_t first = 0;  // where the values of the innermost open node begin; 0 when none is open
    bool inObject = false;
  };

  // Takes the same steps as readMember and readElement as long as the text is regular and its ends are known. They go
  // on from there.
  const char* readRegular(const char* p) {
    constexpr uint32_t kMostInOneStep = 2;
    JsonEnds ends(p, size_t(m_end - p));
    JsonEnds::Known known{};
    Stack stack = m_stack;
    const char* const text = p;
    for (;;) {
      if (!known.has(kMostInOneStep)) {
        known = ends.findMore(known, kMostInOneStep);
        if (!known.has(kMostInOneStep)) break;
      }
      if (*p == ',') ++p;
      p = skipLineBreak(p);
      if ((*p | ' ') == '}') {
        if (stack.inObject && *p == ']') break;
        close(stack);
        ++p;
        if (stack.first == 0) break;
        continue;
      }
      if (stack.limit - stack.top < ptrdiff_t(kMostInOneStep)) stack = grown(stack);
      const char* value = p;
      Start start = startAt(value);
      if (stack.inObject && start == Start::String) {
        const char* const end = text + *known.next;
        value = *end == ':' ? end : skipBlanks(end);
        if (*value != ':') break;
        value = skipBlanks(value + 1);
        start = startAt(value);
        if (start == Start::Odd) break;
        push(stack, JsonForm::String, p + 1, end - 1);
        ++known.next;
      } else if (start == Start::Odd || stack.inObject) {
        if (*p == ',') continue;
        break;
      }
      if (start >= Start::Object) {
        open(stack, start == Start::Object ? JsonForm::Object : JsonForm::Array);
        p = value + 1;
      } else {
        const bool quoted = start == Start::String;
        p = text + *known.next++;
        push(stack, quoted ? JsonForm::String : JsonForm::Bare, value + quoted, p - quoted);
      }
    }
    m_stack = stack;
    return p;
  }

  const char* readMember(const char* p) {
    if (*p == ',') ++p;
    if (*p != '"' && *p != '}') p = findFirstOf<'"', '}'>(p);
    if (*p == '}') return close(m_stack), p + 1;
    const char* name = p + 1;
    if (p >= m_end || (p = endOfString(name)) >= m_end) return m_end;
    reserve(2);
    push(m_stack, JsonForm::String, name, p);
    if (*++p != ':') p = std::find(p, m_end, ':');
    if (p == m_end) return m_end;
    return readValue(skipBlanks(p + 1));
  }

  const char* readElement(const char* p) {
    while (*p == ',' || isTextSpace(*p)) ++p;
    if (*p == ']' || *p == '}') return close(m_stack), p + 1;
    reserve(1);
    return readValue(p);
  }

  const char* readValue(const char* p) {
    if (*p == '{' || *p == '[') return open(m_stack, *p == '{' ? JsonForm::Object : JsonForm::Array), p + 1;
    const bool quoted = *p == '"';
    const char* end = quoted ? endOfString(++p) : endOfLiteral(p);
    if (end >= m_end) return m_end;
    push(m_stack, quoted ? JsonForm::String : JsonForm::Bare, p, end);
    return end + quoted;
  }

  void reserve(ptrdiff_t count) {
    if (m_stack.limit - m_stack.top < count) m_stack = grown(m_stack);
  }

  [[gnu::noinline]] Stack grown(Stack stack) {
    // A large stack is moved once, to as much as nearly every text needs.
    constexpr size_t kLeap = 16;
    const size_t size = size_t(stack.top - stack.values),
                 before = size_t(stack.limit - stack.values) * sizeof(JsonValue),
                 bytes = std::max(2 * before, std::min(kLeap * before, 2 * size_t(m_end - m_start)));
    JsonBlocks::Block* const block = JsonBlocks::newBlock(bytes);
    auto* const larger = reinterpret_cast<JsonValue*>(block + 1);
    std::memcpy(static_cast<void*>(larger), stack.values, size * sizeof(JsonValue));
    free(std::exchange(m_block, block));
    return {larger, larger + size, larger + bytes / sizeof(JsonValue), stack.first, stack.inObject};
  }

  // Leaves the values of the innermost node behind, for the tree.
  [[gnu::noinline]] Stack movedAway(Stack stack) {
    m_source.blocks.keep(std::exchange(m_block, nullptr));
    std::copy_n(stack.values, stack.first, m_fewValues);
    return {m_fewValues, m_fewValues + stack.first, std::end(m_fewValues), stack.first, stack.inObject};
  }

  // There is room. Written as a whole, a value can be read as a whole right afterwards.
  [[gnu::always_inline]] static void push(Stack& stack, JsonForm form, const char* text, const char* end) {
    push(stack, form, text, uint32_t(end - text));
  }
  [[gnu::always_inline]] static void push(Stack& stack, JsonForm form, const char* text, uint32_t length) {
    static_assert(sizeof(JsonValue) == 16 && offsetof(JsonValue, m_length) == 8 && offsetof(JsonValue, m_form) == 12);
    const uint64_t rest = length | uint64_t(form) << 32;
    _mm_storeu_si128(reinterpret_cast<__m128i*>(stack.top++), _mm_set_epi64x(int64_t(rest), int64_t(text)));
  }

  [[gnu::always_inline]] static void open(Stack& stack, JsonForm form) {
    push(stack, form, nullptr, stack.first);
    stack.first = uint32_t(stack.top - stack.values);
    stack.inObject = form == JsonForm::Object;
  }

  [[gnu::always_inline]] void close(Stack& stack) {
    JsonValue* from = stack.values + stack.first;
    if (stack.inObject && (stack.top - from) % 2) --stack.top;  // the text ended behind a name, or in its value
    const size_t count = size_t(stack.top - from), bytes = sizeof(JsonNode) + count * sizeof(JsonValue);
    m_source.bytes += bytes;
    JsonNode* node;
    if (count >= kMany && stack.first < std::size(m_fewValues) / 2) {
      node = new (m_source.blocks.allocate(sizeof(JsonNode))) JsonNode(stack.inObject, from, uint32_t(count));
      stack = movedAway(stack);
    } else {
      void* const place = m_source.blocks.allocate(bytes);
      auto* to = reinterpret_cast<JsonValue*>(static_cast<JsonNode*>(place) + 1);
      node = new (place) JsonNode(stack.inObject, to, uint32_t(count));
      for (; from < stack.top; ++from, ++to) {
        _mm_storeu_si128(reinterpret_cast<__m128i*>(to), _mm_loadu_si128(reinterpret_cast<const __m128i*>(from)));
      }
    }
    stack.top = stack.values + stack.first;
    JsonValue& mark = stack.top[-1];
    mark.m_node = node;
    stack.first = std::exchange(mark.m_length, 0);
    stack.inObject = stack.first > 0 && stack.values[stack.first - 1].m_form == JsonForm::Object;
  }

  static constexpr size_t kMany = 1 << 16;

  JsonSource& m_source;
  const char* const m_end;
  const char* const m_start;
  JsonValue m_fewValues[64];  // enough for small texts
  Stack m_stack{m_fewValues, m_fewValues, std::end(m_fewValues)};
  JsonBlocks::Block* m_block = nullptr;  // for the stack, once it is larger
};

// The parser begins at the first object, so that it sees the end of an array only from around it.
static bool isWholeArray(std::string_view text) {
  DataBuffer member;
  if (!member.ensureBuffer(text.size() + 16)) throw std::bad_alloc();
  member.append(R"({"":)");
  member.append(text);
  member.append("}");
  return parseJsonDoc(member)->isWhole;
}

// Servers that are down answer with a page, which may have braces in its styles and scripts.
static bool isHtmlPage(std::string_view text) {
  text = trimmedView(withoutUtf8Mark(text));
  return beginsNoCase(text, "<!doctype html") || beginsNoCase(text, "<html");
}

std::unique_ptr<JsonSource> parseJsonDoc(DataBuffer& text) {
  constexpr size_t kLargestSecret = 64 << 10;  // keys and tokens are small, and small texts are wiped in no time
  const size_t size = text.getSize();
  auto source = std::make_unique<JsonSource>(2 * size + sizeof(JsonNode));
  const bool secure = text.isSecure() || size <= kLargestSecret;
  DataBuffer& own = source->text;
  if (!own.takeData(text)) throw std::bad_alloc();
  own.setSecureFlag(secure);
  if (!own.append(kStoppers)) throw std::bad_alloc();
  source->bytes = size;
  const std::string_view all = own.view().substr(0, size);
  source->top = JsonParser(*source, all).parse();
  const size_t start = all.find_first_of("[{");
  if (isHtmlPage(all)) {
    source->isWhole = false;
  } else if (start == all.npos) {
    source->isWhole = trimmedView(withoutUtf8Mark(all)).empty();
  } else if (all[start] == '[') {
    source->isWhole = isWholeArray(all.substr(start));
  }
  return source;
}

std::unique_ptr<JsonSource> parseJsonDoc(std::string_view text) {
  DataBuffer copy;
  if (!copy.ensureBuffer(text.size() + kStoppers.size()) || !copy.append(text)) throw std::bad_alloc();
  return parseJsonDoc(copy);
}

}  // namespace tolvane

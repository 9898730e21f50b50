#include "docs/json/json_parser.h"

#include <emmintrin.h>

#include <algorithm>
#include <bit>
#include <utility>
#include <vector>

#include "core/string/cstring.h"
#include "docs/json/json_doc.h"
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

class LargePageMemory : public std::pmr::memory_resource {
 public:
  static LargePageMemory* get() {
    static auto* const memory = new LargePageMemory;
    return memory;
  }

 private:
  // malloc aligns enough for nodes and values.
  void* do_allocate(size_t size, size_t /*alignment*/) override {
    void* block = malloc(size);
    if (!block) throw std::bad_alloc();
    preferLargePagesForBlock(block, size);
    return block;
  }
  void do_deallocate(void* block, size_t /*size*/, size_t /*alignment*/) override { free(block); }
  bool do_is_equal(const memory_resource& other) const noexcept override { return this == &other; }
};

}  // namespace

JsonSource::JsonSource(size_t firstBlock) : blocks(firstBlock, LargePageMemory::get()) {}

// The values of all open objects and arrays lie on one stack. When one closes, its values move to a block of the exact
// size, and the node takes the place of the mark that stood before them.
class JsonParser {
 public:
  JsonParser(JsonSource& source, std::string_view text)
      : m_source(source),
        m_end(text.data() + text.size()),
        m_start(text.data() + std::min(text.find('{'), text.size())) {
    constexpr size_t kEnoughForSmallTexts = 64;
    m_stack.reserve(kEnoughForSmallTexts);
  }

  JsonNode* parse() {
    open(JsonForm::Object);
    for (const char* p = m_start + 1; p < m_end && m_first > 0;) p = m_inObject ? readMember(p) : readElement(p);
    while (m_first > 0) close();
    return m_stack.front().m_node;
  }

 private:
  const char* readMember(const char* p) {
    if (*p == ',') ++p;
    if (*p != '"' && *p != '}') p = findFirstOf<'"', '}'>(p);
    if (*p == '}') return close(), p + 1;
    const char* name = p + 1;
    if (p >= m_end || (p = endOfString(name)) >= m_end) return m_end;
    push(JsonForm::String, name, p);
    if (*++p != ':') p = std::find(p, m_end, ':');
    if (p == m_end) return m_end;
    do ++p;
    while (isTextSpace(*p));
    return readValue(p);
  }

  const char* readElement(const char* p) {
    while (*p == ',' || isTextSpace(*p)) ++p;
    if (*p == ']' || *p == '}') return close(), p + 1;
    return readValue(p);
  }

  [[gnu::always_inline]] const char* readValue(const char* p) {
    if (*p == '{' || *p == '[') return open(*p == '{' ? JsonForm::Object : JsonForm::Array), p + 1;
    const bool quoted = *p == '"';
    const char* end = quoted ? endOfString(++p) : endOfLiteral(p);
    if (end >= m_end) return m_end;
    push(quoted ? JsonForm::String : JsonForm::Bare, p, end);
    return end + quoted;
  }

  [[gnu::always_inline]] void push(JsonForm form, const char* text, const char* end) {
    JsonValue& slot = m_stack.emplace_back();
    slot.m_text = text;
    slot.m_length = uint32_t(end - text);
    slot.m_form = form;
  }

  void open(JsonForm form) {
    JsonValue& mark = m_stack.emplace_back();
    mark.m_form = form;
    mark.m_length = m_first;
    m_first = uint32_t(m_stack.size());
    m_inObject = form == JsonForm::Object;
  }

  void close() {
    if (m_inObject && (m_stack.size() - m_first) % 2) m_stack.emplace_back();  // the text ended behind a name
    const size_t count = m_stack.size() - m_first, bytes = sizeof(JsonNode) + count * sizeof(JsonValue);
    auto* node = new (m_source.blocks.allocate(bytes, alignof(JsonNode))) JsonNode(m_inObject);
    m_source.bytes += bytes;
    node->m_parsed = true;
    node->m_pristine = m_inObject && count == 0;
    node->m_count = uint32_t(count);
    node->m_slots = reinterpret_cast<JsonValue*>(node + 1);
    std::uninitialized_copy_n(m_stack.data() + m_first, count, node->m_slots);
    m_stack.erase(m_stack.begin() + m_first, m_stack.end());
    JsonValue& mark = m_stack.back();
    mark.m_node = node;
    m_first = std::exchange(mark.m_length, 0);
    m_inObject = m_first > 0 && m_stack[m_first - 1].m_form == JsonForm::Object;
  }

  JsonSource& m_source;
  const char* const m_end;
  const char* const m_start;
  std::pmr::vector<JsonValue> m_stack{LargePageMemory::get()};
  uint32_t m_first = 0;  // where the values of the innermost open node begin; 0 when none is open
  bool m_inObject = false;
};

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
  source->top = JsonParser(*source, own.view().substr(0, size)).parse();
  return source;
}

std::unique_ptr<JsonSource> parseJsonDoc(std::string_view text) {
  DataBuffer copy;
  if (!copy.ensureBuffer(text.size() + kStoppers.size()) || !copy.append(text)) throw std::bad_alloc();
  return parseJsonDoc(copy);
}

}  // namespace tolvane

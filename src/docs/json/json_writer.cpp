#include "docs/json/json_writer.h"

#include <emmintrin.h>

#include <algorithm>
#include <vector>

#include "docs/json/json_doc.h"
#include "text/encoding_mode.h"

namespace tolvane {

namespace {

constexpr size_t kIndentStep = 2;
constexpr size_t kMaxIndent = 200;  // or a deep document would grow with the square of its depth
// What one value can add besides its name and text: comma, line break, indentation, quotes, colon and space; and one
// block, since texts and blanks are written in whole ones.
constexpr size_t kBlock = sizeof(__m128i), kMaxPunctuation = kMaxIndent + 16 + kBlock;

class JsonWriter {
 public:
  JsonWriter(const JsonEmitOptions& options, StringBuffer& out) : m_options(options), m_out(out) {}

  void write(const JsonNode& top) {
    char* p = open(reserve(nullptr, 0), top);
    while (!m_levels.empty()) {
      Level& level = m_levels.back();
      if (level.next == level.node->size()) {
        p = close(p);
      } else {
        p = writeNext(p, level);
        if (!m_options.omitEmpty && !m_options.subs) p = writeScalars(p, m_levels.back());
      }
    }
    commit(top.isPristine() ? p : breakLine(reserve(p, 0)));
  }

 private:
  struct Level {
    const JsonNode* node;
    uint32_t next = 0;
    bool needsComma = false;
  };
  struct Scalar {
    std::string_view text;
    bool quoted = false;
  };

  char* writeNext(char* p, Level& level) {
    const JsonNode& parent = *level.node;
    const uint32_t index = level.next++;
    const JsonValue& value = parent.value(index);
    const JsonNode* child = value.node();
    const Scalar scalar = child ? Scalar() : scalarOf(value);
    if (m_options.omitEmpty && parent.isObject() &&
        (child ? child->size() == 0 : value.form() == JsonForm::String && scalar.text.empty())) {
      return p;
    }
    const std::string_view name = parent.isObject() ? parent.name(index).stored() : std::string_view();
    p = reserve(p, name.size() + scalar.text.size());
    if (level.needsComma) *p++ = ',';
    level.needsComma = true;
    p = breakLine(p);
    if (parent.isObject()) {
      p = copyQuoted(p, name);
      *p++ = ':';
      if (!m_options.compact) *p++ = ' ';
    }
    if (child) return open(p, *child);
    if (scalar.quoted) *p++ = '"';
    p = std::copy(scalar.text.begin(), scalar.text.end(), p);  // nothing is known of what lies behind a substitute
    if (scalar.quoted) *p++ = '"';
    return p;
  }

  // As many as there are up to the next object or array. With neither of these options, their text is all that counts.
  char* writeScalars(char* p, Level& level) {
    const JsonNode& parent = *level.node;
    const uint32_t size = parent.size();
    const bool isObject = parent.isObject();
    uint32_t next = level.next;
    for (; next < size; ++next) {
      const JsonValue& value = parent.value(next);
      if (value.node()) break;
      const std::string_view text = value.stored(), name = isObject ? parent.name(next).stored() : std::string_view();
      p = reserve(p, name.size() + text.size());
      *p = ',';
      p += level.needsComma;
      level.needsComma = true;
      p = breakLine(p);
      if (isObject) {
        p = copyQuoted(p, name);
        *p++ = ':';
        *p = ' ';
        p += !m_options.compact;
      }
      const bool quoted = value.form() == JsonForm::String;
      *p = '"';
      p = copy(p + quoted, text);
      *p = '"';
      p += quoted;
    }
    level.next = next;
    return p;
  }

  Scalar scalarOf(const JsonValue& value) {
    const std::string_view text = value.stored();
    const bool quoted = value.form() == JsonForm::String;
    return quoted && m_options.subs ? substitute(text) : Scalar{text, quoted};
  }

  [[gnu::noinline]] Scalar substitute(std::string_view text) {
    const bool typed = (text.starts_with("{$i.") || text.starts_with("{$b.")) && text.ends_with('}');
    if (!m_substituted.setString(text)) throw std::bad_alloc();
    m_substituted.substituteVariables(*m_options.subs, EncodingMode::json);
    return {m_substituted.view(), !typed};
  }

  char* open(char* p, const JsonNode& node) {
    *p++ = node.isObject() ? '{' : '[';
    m_levels.push_back({&node});
    return p;
  }

  char* close(char* p) {
    const JsonNode& node = *m_levels.back().node;
    m_levels.pop_back();
    p = reserve(p, 0);
    if (!node.isPristine()) p = breakLine(p);
    *p++ = node.isObject() ? '}' : ']';
    return p;
  }

  char* breakLine(char* p) const {
    if (m_options.compact) return p;
    if (m_options.crlf) *p++ = '\r';
    *p++ = '\n';
    const size_t indent = std::min(kIndentStep * m_levels.size(), kMaxIndent);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(p), _mm_set1_epi8(' '));
    return indent <= kBlock ? p + indent : std::fill_n(p, indent, ' ');
  }

  // Most texts are too short to pay for the call. What lies behind them can be read: see JsonValue.
  static char* copy(char* p, std::string_view text) {
    constexpr size_t kLong = 4 * kBlock;
    if (text.size() > kLong) return std::copy(text.begin(), text.end(), p);
    for (size_t i = 0; i < text.size(); i += kBlock) {
      const __m128i block = _mm_loadu_si128(reinterpret_cast<const __m128i*>(text.data() + i));
      _mm_storeu_si128(reinterpret_cast<__m128i*>(p + i), block);
    }
    return p + text.size();
  }

  static char* copyQuoted(char* p, std::string_view text) {
    *p++ = '"';
    p = copy(p, text);
    *p++ = '"';
    return p;
  }

  // The writer works in the spare room of the output, and tells it only now and then how far it has come.
  char* reserve(char* p, size_t textSize) {
    const size_t needed = textSize + kMaxPunctuation;
    return size_t(m_limit - p) >= needed ? p : grow(p, needed);
  }

  [[gnu::noinline]] char* grow(char* p, size_t needed) {
    // A long output grows in leaps: memory that stays untouched costs nothing, moving the rest again and again does.
    constexpr size_t kLongOutput = 256 << 10, kLeap = 16, kMaxLeap = 256 << 20;
    commit(p);
    const size_t size = m_out.getSize();
    size_t room = needed + (size < kLongOutput ? size + kMaxPunctuation : std::min(size * kLeap, kMaxLeap));
    m_start = m_out.getAppendPtr(room);
    if (!m_start) m_start = m_out.getAppendPtr(room = needed);
    if (!m_start) throw std::bad_alloc();
    m_limit = m_start + room;
    return m_start;
  }

  void commit(const char* p) { m_out.addToSize(uint32_t(p - m_start)); }

  const JsonEmitOptions m_options;
  StringBuffer& m_out;
  char* m_start = nullptr;
  char* m_limit = nullptr;
  std::vector<Level> m_levels;
  StringBuffer m_substituted;
};

}  // namespace

void emitJson(const JsonNode& top, const JsonEmitOptions& options, StringBuffer& out) {
  JsonWriter(options, out).write(top);
}

}  // namespace tolvane

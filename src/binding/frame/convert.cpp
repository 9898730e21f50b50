#include "binding/frame/convert.h"

#include <emmintrin.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "platform/large_pages.h"
#include "text/utf.h"
#include "text/utf_vector.h"

namespace tolvane::binding {

using v8::NewStringType;
using v8::String;

constexpr size_t kWorthVectors = 256;  // from this length on, our conversions are quicker than the plain ones

// Any argument may be a password or a key, so our copies are wiped. A longer one is a document.
constexpr size_t kLongestSecret = 16 * 1024;

template <class T>
using MallocPtr = std::unique_ptr<T, decltype(&free)>;

template <class T>
static T* allocate(size_t count) {
  void* block = malloc(count * sizeof(T));
  preferLargePagesForBlock(block, count * sizeof(T));
  return static_cast<T*>(block);
}

static bool isAscii(const void* text, size_t n) {
  const char* p = static_cast<const char*>(text);
  __m128i seen = _mm_setzero_si128();
  for (; n >= 16; p += 16, n -= 16) seen = _mm_or_si128(seen, _mm_loadu_si128(reinterpret_cast<const __m128i*>(p)));
  if (n >= 8) {
    seen = _mm_or_si128(seen, _mm_loadl_epi64(reinterpret_cast<const __m128i*>(p)));
    p += 8, n -= 8;
  }
  char rest = 0;
  while (n > 0) rest |= p[--n];
  return rest >= 0 && _mm_movemask_epi8(seen) == 0;
}

ScriptText::~ScriptText() {
  if (!m_text.empty() && m_text.size() <= kLongestSecret)
    explicit_bzero(const_cast<char*>(m_text.data()), m_text.size());
  if (m_bytes != m_small) free(m_bytes);
}

bool ScriptText::reserve(Isolate* isolate, size_t n) {
  if (n <= sizeof m_small) return true;
  char* bytes = allocate<char>(n);
  if (!bytes) return typeError(isolate, "Argument is too long");
  m_bytes = bytes;
  m_capacity = n;
  return true;
}

// Makes two bytes of each Latin-1 letter, from the end on. There is room for as many bytes again.
static size_t widenLatin1(char* text, size_t n) {
  const size_t size = n + static_cast<size_t>(std::count_if(text, text + n, [](char c) { return c < 0; }));
  for (char* out = text + size; n > 0;) {
    const auto c = static_cast<uint8_t>(text[--n]);
    *--out = static_cast<char>(c < 0x80 ? c : 0x80 | (c & 0x3F));
    if (c >= 0x80) *--out = static_cast<char>(0xC0 | c >> 6);
  }
  return size;
}

// Writes units as UTF-8, a surrogate without its partner as U+FFFD. Needs 16 bytes of room behind the result.
static uint8_t* encodeUtf8(const uint16_t* units, size_t count, uint8_t* out) {
  constexpr uint8_t kSurrogateLead = 0xED, kFirstSurrogateTrail = 0xA0;
  constexpr uint32_t kReplacement = 0xFFFD;
  uint8_t* const start = out;
  const auto *p = reinterpret_cast<const uint8_t*>(units), *const end = p + count * sizeof *units;
  while (p < end) {
    out = utf::unitsToUtf8(p, end, out);
    if (p == end) break;
    uint32_t c = utf::load16(p);
    p += sizeof *units;
    if (utf::isHighSurrogate(c) && p < end && utf::isLowSurrogate(utf::load16(p))) {
      c = utf::joinSurrogates(c, utf::load16(p));
      p += sizeof *units;
    }
    out = utf::storeUtf8(out, c);
  }
  for (uint8_t* at = start; (at = static_cast<uint8_t*>(memchr(at, kSurrogateLead, size_t(out - at)))); ++at) {
    if (at[1] >= kFirstSurrogateTrail) utf::storeUtf8(at, kReplacement);
  }
  return out;
}

// Piece by piece, so that the units stay in the cache.
static size_t encodeUtf8(const Letters& letters, size_t length, char* bytes) {
  constexpr size_t kPiece = 4096;
  uint16_t units[kPiece];
  auto* const start = reinterpret_cast<uint8_t*>(bytes);
  uint8_t* out = start;
  for (size_t done = 0; done < length;) {
    size_t count = std::min(kPiece, length - done);
    letters.copy(done, count, units);
    if (count == kPiece && utf::isHighSurrogate(units[count - 1])) --count;
    out = encodeUtf8(units, count, out);
    done += count;
  }
  explicit_bzero(units, sizeof *units * std::min(kPiece, length));
  return size_t(out - start);
}

bool ScriptText::read(Isolate* isolate, Local<Value> value) {
  Local<String> text;
  if (value->IsString()) {
    text = value.As<String>();
  } else if (!value->ToString(isolate->GetCurrentContext()).ToLocal(&text)) {
    return false;
  }
  const auto n = static_cast<size_t>(text->Length());
  const bool oneByte = text->IsOneByte();
  if (!reserve(isolate, n * (oneByte ? 2 : 3) + sizeof(__m128i))) return false;
  const Letters letters(isolate, text);
  size_t size = n;
  if (oneByte) letters.copy(0, n, reinterpret_cast<uint8_t*>(m_bytes));
  if (!oneByte || !isAscii(m_bytes, n)) {
    size = oneByte && n < kWorthVectors ? widenLatin1(m_bytes, n) : encodeUtf8(letters, n, m_bytes);
  }
  m_text = {m_bytes, size};
  if (m_text.starts_with("\xEF\xBB\xBF")) m_text.remove_prefix(3);
  return true;
}

static bool appendWhole(XString& out, std::string_view bytes) {
  StringBuffer& text = out.getUtf8Sb_rw();
  char* const room = text.getAppendPtr(bytes.size());
  if (!room) return false;
  memcpy(room, bytes.data(), bytes.size());
  text.addToSize(uint32_t(bytes.size()));
  return true;
}

bool ScriptText::moveTo(XString& out) {
  // XString's own ways to take a text drop the NULs at its end.
  const size_t n = m_text.size();
  out.setSecureX(n <= kLongestSecret);
  if (m_bytes == m_small) return appendWhole(out, m_text);
  const std::string nuls(n - (m_text.find_last_not_of('\0') + 1), '\0');
  const auto end = static_cast<uint32_t>(m_text.end() - m_bytes);
  m_bytes[end] = 0;
  DataBuffer bytes;
  bytes.replaceData(m_bytes, end + 1, static_cast<uint32_t>(m_capacity));
  m_bytes = m_small;
  m_text = {};
  return out.takeUtf8Db(bytes) && (nuls.empty() || appendWhole(out, nuls));
}

// Surrogates in their three-byte form, which our conversions let pass, make a text ill-formed for JavaScript.
static bool holdsSurrogates(const char* p, size_t n) {
  constexpr char kLead = '\xED', kBeforeFirstTrail = '\x9F';
  for (; n > sizeof(__m128i); p += sizeof(__m128i), n -= sizeof(__m128i)) {
    const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
    const __m128i next = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p + 1));
    const __m128i trails = _mm_cmpgt_epi8(next, _mm_set1_epi8(kBeforeFirstTrail));
    if (_mm_movemask_epi8(_mm_and_si128(_mm_cmpeq_epi8(bytes, _mm_set1_epi8(kLead)), trails))) return true;
  }
  for (; n > 1; ++p, --n) {
    if (p[0] == kLead && p[1] > kBeforeFirstTrail) return true;
  }
  return false;
}

// Writes the UTF-16 units of a UTF-8 text and returns their number, or -1 for an ill-formed text.
static int decodeUtf8(const char* text, size_t n, uint16_t* out) {
  const auto* p = reinterpret_cast<const uint8_t*>(text);
  const uint8_t* end = p + n;
  uint16_t* start = out;
  const auto follows = [](uint8_t b) { return (b & 0xC0) == 0x80; };
  if (n >= kWorthVectors) {
    if (holdsSurrogates(text, n)) return -1;
    const auto* limit = reinterpret_cast<uint8_t*>(out + n);
    out = reinterpret_cast<uint16_t*>(utf::utf8ToUnits(p, end, reinterpret_cast<uint8_t*>(out), limit));
  }
  while (p < end) {
    const uint32_t c = *p;
    const ptrdiff_t left = end - p;
    if (c < 0x80) {
      *out++ = static_cast<uint16_t>(c);
      ++p;
    } else if (c < 0xE0) {
      if (c < 0xC2 || left < 2 || !follows(p[1])) return -1;
      *out++ = static_cast<uint16_t>((c & 0x1F) << 6 | (p[1] & 0x3F));
      p += 2;
    } else if (c < 0xF0) {
      if (left < 3 || !follows(p[1]) || !follows(p[2])) return -1;
      const uint32_t unit = (c & 0x0F) << 12 | (p[1] & 0x3F) << 6 | (p[2] & 0x3F);
      if (unit < 0x800 || (unit & 0xF800) == 0xD800) return -1;
      *out++ = static_cast<uint16_t>(unit);
      p += 3;
    } else {
      if (left < 4 || !follows(p[1]) || !follows(p[2]) || !follows(p[3])) return -1;
      const uint32_t point = (c & 0x07) << 18 | (p[1] & 0x3F) << 12 | (p[2] & 0x3F) << 6 | (p[3] & 0x3F);
      if (c > 0xF4 || point < 0x10000 || point > 0x10FFFF) return -1;
      *out++ = static_cast<uint16_t>(0xD7C0 + (point >> 10));
      *out++ = static_cast<uint16_t>(0xDC00 | (point & 0x3FF));
      p += 4;
    }
  }
  return static_cast<int>(out - start);
}

// The characters of a string that V8 reads where they are, and lets go with the string.
template <class Resource, class Char>
class LentChars final : public Resource {
 public:
  LentChars(Isolate* isolate, Char* chars, size_t count) : m_isolate(isolate), m_chars(chars, free), m_count(count) {
    m_isolate->AdjustAmountOfExternalAllocatedMemory(bytes());
  }
  ~LentChars() override { m_isolate->AdjustAmountOfExternalAllocatedMemory(-bytes()); }
  const Char* data() const override { return m_chars.get(); }
  size_t length() const override { return m_count; }

 private:
  int64_t bytes() const { return int64_t(m_count * sizeof(Char)); }

  Isolate* m_isolate;
  MallocPtr<Char> m_chars;
  size_t m_count;
};

template <class Char>
static v8::MaybeLocal<String> lend(Isolate* isolate, MallocPtr<Char> chars, size_t count) {
  constexpr bool kOneByte = sizeof(Char) == 1;
  using Resource = std::conditional_t<kOneByte, String::ExternalOneByteStringResource, String::ExternalStringResource>;
  if (!chars || count > String::kMaxLength) return {};
  auto* lent = new (std::nothrow) LentChars<Resource, Char>(isolate, chars.release(), count);
  if (!lent) return {};
  if constexpr (kOneByte) {
    return String::NewExternalOneByte(isolate, lent);
  } else {
    return String::NewExternalTwoByte(isolate, lent);
  }
}

// V8's own decoder is quick for ASCII only. It gets the ill-formed texts, too.
static v8::MaybeLocal<String> makeString(Isolate* isolate, const char* text, size_t n) {
  if (n > static_cast<size_t>(String::kMaxLength) * 3) return {};
  if (isAscii(text, n)) {
    if (n > String::kMaxLength) return {};
    if (n >= kWorthLending) {
      MallocPtr<char> chars(allocate<char>(n), free);
      if (chars) memcpy(chars.get(), text, n);
      return lend(isolate, std::move(chars), n);
    }
    return String::NewFromOneByte(isolate, reinterpret_cast<const uint8_t*>(text), NewStringType::kNormal,
                                  static_cast<int>(n));
  }
  uint16_t small[1024];
  MallocPtr<uint16_t> large(nullptr, free);
  uint16_t* units = small;
  if (n > std::size(small)) {
    large.reset(units = allocate<uint16_t>(n));
    if (!units) return {};
  }
  const int count = decodeUtf8(text, n, units);
  if (count < 0) return String::NewFromUtf8(isolate, text, NewStringType::kNormal, static_cast<int>(n));
  if (count * sizeof *units >= kWorthLending) return lend(isolate, std::move(large), size_t(count));
  return String::NewFromTwoByte(isolate, units, NewStringType::kNormal, count);
}

// Most results are a few words. Their two ends, which may overlap, show every letter.
static bool isShortAscii(std::string_view text) {
  const auto arePlain = [&](auto word) {
    constexpr auto kTops = decltype(word)(~0ull / 0xFF * 0x80);
    decltype(word) last;
    memcpy(&word, text.data(), sizeof word);
    memcpy(&last, text.end() - sizeof last, sizeof last);
    return ((word | last) & kTops) == 0;
  };
  if (text.size() < sizeof(uint32_t) || text.size() > 2 * sizeof(uint64_t)) return false;
  return text.size() < sizeof(uint64_t) ? arePlain(uint32_t{}) : arePlain(uint64_t{});
}

Local<String> makeText(Isolate* isolate, std::string_view utf8) {
  if (isShortAscii(utf8)) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(utf8.data());
    return String::NewFromOneByte(isolate, bytes, NewStringType::kNormal, int(utf8.size())).FromMaybe(Local<String>());
  }
  if (utf8.empty()) return String::Empty(isolate);
  return makeString(isolate, utf8.data(), utf8.size()).FromMaybe(Local<String>());
}

Local<String> takeText(Isolate* isolate, XString& text) {
  const size_t n = text.getSizeUtf8();
  if (n < kWorthLending || !isAscii(text.getUtf8(), n)) return makeText(isolate, text.view());
  StringBuffer& chars = text.getUtf8Sb_rw();
  chars.shrinkToFit();
  return lend(isolate, MallocPtr<char>(chars.detachBuffer(), free), n).FromMaybe(Local<String>());
}

void giveBytes(Isolate* isolate, Result result, DataBuffer& bytes) {
  const size_t n = bytes.getSize();
  bytes.minimizeMemoryUsage();
  Local<Object> buffer;
  const auto made = n == 0 ? node::Buffer::New(isolate, size_t{0})
                           : node::Buffer::New(isolate, reinterpret_cast<char*>(bytes.releaseData()), n);
  if (made.ToLocal(&buffer)) result.Set(buffer);
}

bool Arg<const DataBuffer&>::get(Isolate* isolate, Local<Value> value) {
  if (!value->IsArrayBufferView() || value.As<v8::ArrayBufferView>()->ByteLength() > UINT32_MAX) {
    return typeError(isolate, "Argument is not a Buffer");
  }
  view = value.As<v8::ArrayBufferView>();
  return true;
}

const DataBuffer& Arg<const DataBuffer&>::ref() {
  memory = view->Buffer()->GetBackingStore();
  const size_t n = view->ByteLength();  // 0 when the Buffer was detached meanwhile
  if (n == 0) return v;
  uint8_t* bytes = static_cast<uint8_t*>(memory->Data()) + view->ByteOffset();
  if (memory->IsShared() || memory->IsResizableByUserJavaScript()) {
    v.append(bytes, n);  // other threads may change it, or it may shrink
  } else {
    v.borrowData(bytes, static_cast<uint32_t>(n));
  }
  return v;
}

bool ObjectArg::take(Isolate* isolate, Local<Value> value, bool rightClass) {
  if (rightClass) wrap = unwrap(value.As<Object>());
  return (wrap && wrap->pub) || typeError(isolate, "Null object argument");
}

}  // namespace tolvane::binding

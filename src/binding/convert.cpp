/*
 * Converts between V8 values and the library's texts, byte buffers and wrapped objects. Text comes
 * in through ScriptText: read() writes UTF-8 into a small member array or a heap block, and
 * moveTo() passes it to an XString. Text goes out through makeText(), which picks a one-byte, a
 * two-byte or V8's own route by looking at the bytes. For a Buffer, get() only checks the value
 * and ref() later takes the pointer, while giveBytes() hands memory over to a new Buffer.
 */
#include "binding/convert.h"

#include <emmintrin.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace tolvane::binding {

using v8::NewStringType;
using v8::String;

// Collects the bits of all bytes and looks at the top bits once at the end, without an early exit.
// 27 bytes are read as 16, 8 and 3. A NUL counts as ASCII.
static bool isAscii(const void* text, size_t n) {
  const char* p = static_cast<const char*>(text);
  __m128i seen = _mm_setzero_si128();
  for (; n >= 16; p += 16, n -= 16) seen = _mm_or_si128(seen, _mm_loadu_si128(reinterpret_cast<const __m128i*>(p)));
  if (n >= 8) {
    // Loads 8 bytes and clears the upper half, so nothing behind the text is read.
    seen = _mm_or_si128(seen, _mm_loadl_epi64(reinterpret_cast<const __m128i*>(p)));
    p += 8, n -= 8;
  }
  char rest = 0;
  while (n > 0) rest |= p[--n];
  return rest >= 0 && _mm_movemask_epi8(seen) == 0;
}

ScriptText::~ScriptText() {
  if (m_bytes != m_small) free(m_bytes);
}

// Expects m_bytes to be m_small still, since it neither frees nor copies an earlier block.
bool ScriptText::reserve(Isolate* isolate, size_t n) {
  if (n <= sizeof m_small) return true;
  char* bytes = static_cast<char*>(malloc(n));
  if (!bytes) return typeError(isolate, "Argument is too long");
  m_bytes = bytes;
  m_capacity = n;
  return true;
}

// Makes two bytes of each Latin-1 letter, from the end on. There is room for as many bytes again.
static size_t widenLatin1(char* text, size_t n) {
  // A char is signed here, so the negative ones are the letters from 0x80 on, and each adds one
  // byte.
  const size_t size = n + static_cast<size_t>(std::count_if(text, text + n, [](char c) { return c < 0; }));
  for (char* out = text + size; n > 0;) {
    const auto c = static_cast<uint8_t>(text[--n]);
    *--out = static_cast<char>(c < 0x80 ? c : 0x80 | (c & 0x3F));
    // The letter 0xE9 becomes 0xC3 0xA9: its low six bits go into the last byte, its top two into
    // the first.
    if (c >= 0x80) *--out = static_cast<char>(0xC0 | c >> 6);
  }
  return size;
}

bool ScriptText::read(Isolate* isolate, Local<Value> value) {
  Local<String> text;
  if (value->IsString()) {
    text = value.As<String>();
  } else if (!value->ToString(isolate->GetCurrentContext()).ToLocal(&text)) {
    return false;
  }
  const auto n = static_cast<size_t>(text->Length());
  size_t size;
  if (text->IsOneByte()) {
    // A Latin-1 letter takes at most two bytes, which also gives widenLatin1() its room.
    if (!reserve(isolate, n * 2)) return false;
    text->WriteOneByte(isolate, reinterpret_cast<uint8_t*>(m_bytes), 0, static_cast<int>(n),
                       String::NO_NULL_TERMINATION);
    size = isAscii(m_bytes, n) ? n : widenLatin1(m_bytes, n);
  } else {
    if (!reserve(isolate, n * 3)) return false;  // measuring first would cost a second pass
    size = static_cast<size_t>(text->WriteUtf8(isolate, m_bytes, static_cast<int>(n * 3), nullptr,
                                               String::NO_NULL_TERMINATION | String::REPLACE_INVALID_UTF8));
  }
  // The text ends at its first NUL, even if the script's string goes on.
  size = strnlen(m_bytes, size);
  m_text = {m_bytes, size};
  if (m_text.starts_with("\xEF\xBB\xBF")) m_text.remove_prefix(3);
  return true;
}

bool ScriptText::moveTo(XString& out) {
  if (m_bytes == m_small) return out.appendUtf8N(m_text.data(), m_text.size());
  DataBuffer bytes;
  // The block is passed by its start, so the length is counted from there and includes a mark that
  // read() left out of m_text.
  bytes.replaceData(m_bytes, static_cast<uint32_t>(m_text.data() + m_text.size() - m_bytes),
                    static_cast<uint32_t>(m_capacity));
  // The block now belongs to the buffer, and the destructor must not free it.
  m_bytes = m_small;
  return out.takeUtf8Db(bytes);
}

// Writes the UTF-16 units of a UTF-8 text and returns their number, or -1 for an ill-formed text.
static int decodeUtf8(const char* text, size_t n, uint16_t* out) {
  const auto* p = reinterpret_cast<const uint8_t*>(text);
  const uint8_t* end = p + n;
  uint16_t* start = out;
  const auto follows = [](uint8_t b) { return (b & 0xC0) == 0x80; };
  while (p < end) {
    const uint32_t c = *p;
    const ptrdiff_t left = end - p;
    if (c < 0x80) {
      *out++ = static_cast<uint16_t>(c);
      ++p;
    } else if (c < 0xE0) {
      // Below 0xC2 are stray continuation bytes and the leads of overlong forms.
      if (c < 0xC2 || left < 2 || !follows(p[1])) return -1;
      *out++ = static_cast<uint16_t>((c & 0x1F) << 6 | (p[1] & 0x3F));
      p += 2;
    } else if (c < 0xF0) {
      if (left < 3 || !follows(p[1]) || !follows(p[2])) return -1;
      const uint32_t unit = (c & 0x0F) << 12 | (p[1] & 0x3F) << 6 | (p[2] & 0x3F);
      // Refuses overlong forms and the surrogates 0xD800 to 0xDFFF.
      if (unit < 0x800 || (unit & 0xF800) == 0xD800) return -1;
      *out++ = static_cast<uint16_t>(unit);
      p += 3;
    } else {
      if (left < 4 || !follows(p[1]) || !follows(p[2]) || !follows(p[3])) return -1;
      // U+1F600 gives 0xD7C0 + 0x7D = 0xD83D and 0xDC00 | 0x200 = 0xDE00; the first constant
      // already has the 0x10000 subtracted.
      const uint32_t point = (c & 0x07) << 18 | (p[1] & 0x3F) << 12 | (p[2] & 0x3F) << 6 | (p[3] & 0x3F);
      if (c > 0xF4 || point < 0x10000 || point > 0x10FFFF) return -1;
      *out++ = static_cast<uint16_t>(0xD7C0 + (point >> 10));
      *out++ = static_cast<uint16_t>(0xDC00 | (point & 0x3FF));
      p += 4;
    }
  }
  return static_cast<int>(out - start);
}

// V8's own decoder is quick for ASCII only. It gets the ill-formed texts, too.
static v8::MaybeLocal<String> makeString(Isolate* isolate, const char* text, size_t n) {
  // One UTF-16 unit takes at most three bytes of UTF-8, so a longer text cannot fit.
  if (n > static_cast<size_t>(String::kMaxLength) * 3) return {};
  if (isAscii(text, n)) {
    if (n > String::kMaxLength) return {};
    return String::NewFromOneByte(isolate, reinterpret_cast<const uint8_t*>(text), NewStringType::kNormal,
                                  static_cast<int>(n));
  }
  uint16_t small[1024];
  std::unique_ptr<uint16_t, decltype(&free)> large(nullptr, free);
  uint16_t* units = small;
  // A text never has more units than bytes, so n units are enough.
  if (n > std::size(small)) {
    large.reset(units = static_cast<uint16_t*>(malloc(n * sizeof *units)));
    if (!units) return {};
  }
  const int count = decodeUtf8(text, n, units);
  if (count < 0) return String::NewFromUtf8(isolate, text, NewStringType::kNormal, static_cast<int>(n));
  return String::NewFromTwoByte(isolate, units, NewStringType::kNormal, count);
}

// Returns an empty handle when V8 cannot make the string.
Local<String> makeText(Isolate* isolate, const XString& text) {
  const char* utf8 = text.getUtf8();
  const size_t n = strlen(utf8);
  return n == 0 ? String::Empty(isolate) : makeString(isolate, utf8, n).FromMaybe(Local<String>());
}

void giveBytes(Isolate* isolate, Result result, DataBuffer& bytes) {
  // The size has to be read before releaseData() gives the block away; Node frees it with the
  // Buffer.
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

// Runs after get(), and keeps the backing store so that the memory outlives a detached Buffer.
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

// An object of the wrong class leaves wrap null, so it gets the same error as a wrapper whose pub
// is null.
bool ObjectArg::take(Isolate* isolate, Local<Value> value, bool rightClass) {
  if (rightClass) wrap = unwrap(value.As<Object>());
  return (wrap && wrap->pub) || typeError(isolate, "Null object argument");
}

}  // namespace tolvane::binding

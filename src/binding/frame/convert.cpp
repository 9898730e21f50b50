/*
 * Carries texts, bytes and objects between V8 and the library with as few copies as it can.
 * ScriptText::read() lends or copies V8's letters, keeps plain ASCII as it is and sends the rest
 * through Utf8Writer; moveTo() or letGo() then ends its hold on them. The other way, makeText()
 * and takeText() sort a text by content and length, and long results become external strings whose
 * memory V8 frees later. Inputs are checked in get() or take(), and a Buffer's address is taken
 * only in ref(), after later arguments were converted.
 */
#include "binding/frame/convert.h"

#include <emmintrin.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "platform/large_pages.h"
#include "text/utf.h"
#include "text/utf_vector.h"

namespace tolvane::binding {

using v8::NewStringType;
using v8::String;

// Any argument may be a password or a key, so our copies are wiped. A longer one is a document.
constexpr size_t kLongestSecret = 16 * 1024;

template <class T>
using MallocPtr = std::unique_ptr<T, decltype(&free)>;

// Returns null when there is no memory, which the callers test. The block comes from malloc, so it
// may go to any owner that uses free.
template <class T>
static T* allocate(size_t count) {
  void* block = malloc(count * sizeof(T));
  preferLargePagesForBlock(block, count * sizeof(T));
  return static_cast<T*>(block);
}

// Whether the text is ASCII without NUL, as most are. The last vector, or word, overlaps the ones before.
static bool isPlain(std::string_view text) {
  const char *p = text.data(), *const end = p + text.size();
  const auto words = [&](auto word) {
    // For four bytes these are 0x01010101 and 0x80808080.
    constexpr auto kOnes = decltype(word)(~0ull / 0xFF), kTops = decltype(word)(kOnes << 7);
    decltype(word) last;
    memcpy(&word, p, sizeof word);
    memcpy(&last, end - sizeof last, sizeof last);
    // A top bit shows a letter beyond ASCII, and taking one from each byte makes a zero byte
    // borrow: 0x41004141 becomes 0x3FFF4040, whose FF has its top bit set. Bytes from 1 to 0x7F
    // never borrow.
    return ((word | last | (word - kOnes) | (last - kOnes)) & kTops) == 0;
  };
  // An empty text is plain.
  if (text.size() < sizeof(uint32_t)) return std::all_of(p, end, [](char c) { return c > 0; });
  if (text.size() < sizeof(uint64_t)) return words(uint32_t{});
  if (text.size() < sizeof(__m128i)) return words(uint64_t{});

  constexpr int kVector = sizeof(__m128i), kAll = 0xFFFF;
  const auto plain = [](const char* at) {
    // The comparison is signed, so it fails for NUL and for bytes from 0x80 on.
    return _mm_cmpgt_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(at)), _mm_setzero_si128());
  };
  const char* const last = end - kVector;
  // For 100 bytes, last is at 84: one round covers 0 to 63, then come the vector at 84 and those
  // at 64 and 80.
  for (; last - p >= 4 * kVector; p += 4 * kVector) {
    const __m128i first = _mm_and_si128(plain(p), plain(p + kVector));
    const __m128i second = _mm_and_si128(plain(p + 2 * kVector), plain(p + 3 * kVector));
    if (_mm_movemask_epi8(_mm_and_si128(first, second)) != kAll) return false;
  }
  __m128i all = plain(last);
  for (; p < last; p += kVector) all = _mm_and_si128(all, plain(p));
  return _mm_movemask_epi8(all) == kAll;
}

// Must run only when nothing is lent, because it writes zeros through m_text, which would
// otherwise point into V8's memory.
void ScriptText::wipe() {
  if (!m_text.empty() && m_text.size() <= kLongestSecret)
    explicit_bzero(const_cast<char*>(m_text.data()), m_text.size());
  // Setting m_bytes back lets a second call pass without freeing twice.
  if (m_bytes != m_small) free(std::exchange(m_bytes, m_small));
}

bool ScriptText::reserve(size_t n) {
  if (n <= m_capacity) return true;
  char* bytes = allocate<char>(n);
  if (!bytes) return false;
  m_bytes = bytes;
  m_capacity = n;
  return true;
}

// The first surrogate in its three-byte form, which our conversions let pass, or null. It makes a text ill-formed for
// JavaScript. Few languages have other letters that begin with the same byte.
template <class Byte>
static Byte* findSurrogate(Byte* p, Byte* end) {
  // U+D7FF is ED 9F BF and U+D800 is ED A0 80, so the second byte tells them apart. As the
  // comparison is signed, an ASCII byte after ED is reported too, which is ill-formed as well.
  constexpr char kLead = '\xED', kBeforeFirstTrail = '\x9F';
  p = static_cast<Byte*>(memchr(p, uint8_t(kLead), size_t(end - p)));
  if (!p) return nullptr;
  // The second load ends one byte later, so 17 bytes have to be left.
  for (; end - p > ptrdiff_t(sizeof(__m128i)); p += sizeof(__m128i)) {
    const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
    const __m128i next = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p + 1));
    const __m128i trails = _mm_cmpgt_epi8(next, _mm_set1_epi8(kBeforeFirstTrail));
    const int found = _mm_movemask_epi8(_mm_and_si128(_mm_cmpeq_epi8(bytes, _mm_set1_epi8(kLead)), trails));
    if (found) return p + __builtin_ctz(unsigned(found));
  }
  // A lead that is the very last byte is not reported.
  for (; end - p > 1; ++p) {
    if (char(p[0]) == kLead && char(p[1]) > kBeforeFirstTrail) return p;
  }
  return nullptr;
}

// So many letters are converted one by one: the last of a text, and where the vectors meet something unusual.
constexpr ptrdiff_t kFewLetters = 16;

// Writes letters as UTF-8, and needs 16 bytes of room behind them.
struct Utf8Writer {
  uint8_t* out;
  bool holdsNul = false;

  void write(const uint8_t* latin1, size_t count) {
    for (const uint8_t *p = latin1, *const end = p + count; p < end;) {
      const uint8_t* const nul = findNul(p, end);  // which the vectors would leave out
      for (const uint8_t* const stop = nul ? nul : end; p < stop;) {
        // The vectors may stop early. Up to 16 letters then go singly, and the loop tries the
        // vectors again.
        if (stop - p > kFewLetters) out = utf::latin1ToUtf8(p, stop, out);
        for (ptrdiff_t few = std::min(kFewLetters, stop - p); few > 0; --few) out = utf::storeUtf8(out, *p++);
      }
      if (nul) *out++ = *p++;
    }
  }

  // A surrogate without its partner becomes U+FFFD.
  void write(const uint16_t* units, size_t count) {
    constexpr uint32_t kReplacement = 0xFFFD;
    // The pointers below count bytes, so this is 32, not 16.
    constexpr ptrdiff_t kFew = kFewLetters * sizeof *units;
    uint8_t* const start = out;
    const auto *p = reinterpret_cast<const uint8_t*>(units), *const end = p + count * sizeof *units;
    while (p < end) {
      if (end - p > kFew) out = utf::unitsToUtf8(p, end, out);
      uint8_t* const few = out;
      out = utf::storeUnits(p, p + std::min(kFew, end - p), end, out);
      // Called only to set holdsNul. Looking at the letters stored singly is enough.
      findNul(few, out);  // the vectors stop at one
    }
    // U+FFFD also takes three bytes, so it replaces the surrogate in place and the length stays.
    for (uint8_t* at = start; (at = findSurrogate(at, out)); at += 3) utf::storeUtf8(at, kReplacement);
  }

  // Piece by piece, so that all stays in the cache.
  template <class Letter>
  void write(const Letters& letters) {
    constexpr size_t kPiece = 4096;
    Letter room[kPiece];
    for (size_t done = 0; done < letters.size();) {
      size_t count = std::min(kPiece, letters.size() - done);
      const Letter* const piece = letters.read(done, count, room);
      // Keeps a pair together: if unit 4096 of a piece is a high surrogate, 4095 are written and
      // it opens the next piece. A shorter piece is the last one and has nothing to wait for.
      if (count == kPiece && utf::isHighSurrogate(piece[count - 1])) --count;
      write(piece, count);
      done += count;
    }
    // The piece buffer held a copy of the script's text, which may be secret; letters read in
    // place never went through it.
    if (!Letters::kInPlace) explicit_bzero(room, sizeof *room * std::min(kPiece, letters.size()));
  }

 private:
  const uint8_t* findNul(const uint8_t* p, const uint8_t* end) {
    const void* const nul = memchr(p, 0, size_t(end - p));
    holdsNul |= nul != nullptr;
    return static_cast<const uint8_t*>(nul);
  }
};

// Returns false when toString throws or memory runs out. Plain Latin-1 is used without conversion;
// all else is written as UTF-8 into our own bytes.
bool ScriptText::read(Isolate* isolate, Local<Value> value) {
  Local<String> text;
  if (value->IsString()) {
    text = value.As<String>();
  } else if (!value->ToString(isolate->GetCurrentContext()).ToLocal(&text)) {
    return false;
  }
  const Letters& letters = m_lent.emplace(isolate, text);
  // Two bytes for a Latin-1 letter, three for a UTF-16 unit, and 16 that the writer needs behind
  // its end. 1000 Latin-1 letters ask for 2016 and fit into m_small.
  const size_t n = letters.size(), room = n * (letters.areBytes() ? 2 : 3) + sizeof(__m128i);
  if (letters.areBytes() && (Letters::kInPlace || reserve(room))) {
    const uint8_t* const bytes = letters.read(0, n, reinterpret_cast<uint8_t*>(m_bytes));
    const std::string_view latin1(reinterpret_cast<const char*>(bytes), n);
    if (isPlain(latin1)) {
      m_text = latin1;
      // When read in place, the letters stay lent, since m_text points at them; letGo() sees this
      // from m_lent and does not wipe.
      if (!Letters::kInPlace) m_lent.reset();
      return true;
    }
  }
  // Returns at once if the same room was reserved above. The writer reads the letters from V8
  // again, so it may overwrite the copy made there.
  const bool fits = reserve(room);
  if (fits) {
    Utf8Writer writer{reinterpret_cast<uint8_t*>(m_bytes)};
    letters.areBytes() ? writer.write<uint8_t>(letters) : writer.write<uint16_t>(letters);
    m_text = {m_bytes, reinterpret_cast<char*>(writer.out)};
    m_holdsNul = writer.holdsNul;
  }
  // The loan ends before the complaint, as V8 may do nothing else during it.
  m_lent.reset();
  if (!fits) return complain("Argument is too long: %");
  return true;
}

bool ScriptText::moveTo(XString& out) {
  const size_t n = m_text.size();
  out.setSecureX(n <= kLongestSecret);
  // Lent letters and those in m_small cannot change owner, so they are copied; only a heap block
  // is handed over.
  if (m_lent || m_bytes == m_small) return out.getUtf8Sb_rw().append(m_text);
  DataBuffer bytes;
  bytes.replaceData(m_bytes, static_cast<uint32_t>(m_text.end() - m_bytes), static_cast<uint32_t>(m_capacity));
  m_bytes = m_small;
  // Without this, wipe() would write zeros into memory that now belongs to the XString.
  m_text = {};
  return out.getUtf8Sb_rw().takeDataBuffer(bytes);
}

// Writes the UTF-16 units of a UTF-8 text and returns their number, or -1 for an ill-formed text.
static int decodeUtf8(std::string_view text, uint16_t* const units) {
  constexpr ptrdiff_t kPiece = 16 * 1024;  // stays in the cache
  const auto* p = reinterpret_cast<const uint8_t*>(text.data());
  const uint8_t *const end = p + text.size(), *checked = p;
  auto* const start = reinterpret_cast<uint8_t*>(units);
  // Each unit comes from at least one byte, so as many units as bytes are enough.
  const uint8_t* const limit = start + sizeof *units * text.size();
  uint8_t* out = start;
  while (p < end) {
    if (end - p > 2 * kFewLetters) {
      const uint8_t* const stop = p + std::min(kPiece, end - p);
      if (checked < stop && findSurrogate(checked, stop)) return -1;
      // Remembers how far surrogates were sought, so that a round which stopped early does not
      // search the same bytes again.
      checked = std::max(checked, stop);
      out = utf::utf8ToUnits(p, stop, out, limit);
    }
    for (int i = 0; i < 2 * kFewLetters && p < end; ++i) {
      uint32_t c;
      const int length = utf::readUtf8(p, end, c);
      // Clearing the low 11 bits maps all of 0xD800 to 0xDFFF to 0xD800, so one test catches both
      // kinds of surrogate.
      if (length == 0 || (c & ~0x7FFu) == 0xD800) return -1;
      p += length;
      out = utf::storeUtf16(out, c);
    }
  }
  return int((out - start) / ptrdiff_t(sizeof *units));
}

// The characters of a string that V8 reads where they are, and lets go with the string.
template <class Resource, class Char>
class LentChars final : public Resource {
 public:
  // Takes over a malloc block and tells V8 its size, which the garbage collector could not see
  // otherwise. The destructor takes back the same amount.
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

// Takes the block in every case and gives an empty handle for a null one or a text too long for
// V8. Callers may therefore pass a failed allocation on.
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

static v8::MaybeLocal<String> makeString(Isolate* isolate, const void* latin1, size_t n) {
  if (n > String::kMaxLength) return {};
  return String::NewFromOneByte(isolate, static_cast<const uint8_t*>(latin1), NewStringType::kNormal, int(n));
}

// Whether the text may be one of Latin-1, as far as its first letters show: all others begin with higher bytes.
static bool beginsAsLatin1(std::string_view text) {
  // U+00FF is C3 BF and U+0100 is C4 80, so any byte above C3 rules Latin-1 out. Under 16 bytes
  // nothing is tested and the answer is true.
  const __m128i highestLead = _mm_set1_epi8('\xC3');
  __m128i highest = highestLead;
  for (size_t i = 0; i + sizeof highest <= std::min<size_t>(text.size(), 64); i += sizeof highest) {
    highest = _mm_max_epu8(highest, _mm_loadu_si128(reinterpret_cast<const __m128i*>(text.data() + i)));
  }
  return _mm_movemask_epi8(_mm_cmpeq_epi8(highest, highestLead)) == 0xFFFF;
}

// V8's own decoder is slow. It gets the ill-formed texts only.
static v8::MaybeLocal<String> decodeText(Isolate* isolate, std::string_view text) {
  const size_t n = text.size();
  if (n > static_cast<size_t>(String::kMaxLength) * 3) return {};
  uint16_t small[4096];
  MallocPtr<uint16_t> large(nullptr, free);
  uint16_t* units = small;
  if (n > std::size(small)) {
    large.reset(units = allocate<uint16_t>(n));
    if (!units) return {};
  }
  // Only a guess from the beginning; the conversion itself finds out whether the rest is Latin-1.
  if (n > 2 * kFewLetters && beginsAsLatin1(text)) {
    const auto *p = reinterpret_cast<const uint8_t*>(text.data()), *const end = p + n;
    auto* const letters = reinterpret_cast<uint8_t*>(units);
    const auto count = size_t(utf::utf8ToLatin1(p, end, letters) - letters);
    if (p == end && count < kWorthLending) return makeString(isolate, letters, count);
    // Lending needs the heap block, so kWorthLending has to be larger than the 8192 bytes of
    // small. That holds for the two-byte case below too.
    if (p == end) return lend(isolate, MallocPtr<char>(reinterpret_cast<char*>(large.release()), free), count);
  }
  // Starts again from the first byte and overwrites what the Latin-1 attempt left in units.
  const int count = decodeUtf8(text, units);
  if (count < 0) return String::NewFromUtf8(isolate, text.data(), NewStringType::kNormal, static_cast<int>(n));
  if (count * sizeof *units >= kWorthLending) return lend(isolate, std::move(large), size_t(count));
  return String::NewFromTwoByte(isolate, units, NewStringType::kNormal, count);
}

Local<String> makeText(Isolate* isolate, std::string_view utf8) {
  if (utf8.empty()) return String::Empty(isolate);
  const size_t n = utf8.size();
  v8::MaybeLocal<String> made;
  if (!isPlain(utf8)) {
    made = decodeText(isolate, utf8);
  } else if (n < kWorthLending) {
    made = makeString(isolate, utf8.data(), n);
  } else {
    // V8 will keep these letters, so they need a block of their own; the caller's view may end
    // sooner.
    MallocPtr<char> chars(allocate<char>(n), free);
    if (chars) memcpy(chars.get(), utf8.data(), n);
    made = lend(isolate, std::move(chars), n);
  }
  return made.FromMaybe(Local<String>());
}

Local<String> takeText(Isolate* isolate, XString& text) {
  const size_t n = text.getSizeUtf8();
  // Only long plain text can be handed over as it is, since its UTF-8 bytes are also its Latin-1
  // letters.
  if (n < kWorthLending || !isPlain(text.view())) return makeText(isolate, text.view());
  StringBuffer& chars = text.getUtf8Sb_rw();
  chars.shrinkToFit();
  return lend(isolate, MallocPtr<char>(chars.detachBuffer(), free), n).FromMaybe(Local<String>());
}

void giveBytes(Isolate* isolate, Result result, DataBuffer& bytes) {
  // Read before releaseData(), after which Node owns the block. An empty result gets a new Buffer
  // and releases nothing.
  const size_t n = bytes.getSize();
  bytes.minimizeMemoryUsage();
  Local<Object> buffer;
  const auto made = n == 0 ? node::Buffer::New(isolate, size_t{0})
                           : node::Buffer::New(isolate, reinterpret_cast<char*>(bytes.releaseData()), n);
  if (made.ToLocal(&buffer)) result.Set(buffer);
}

bool Arg<const DataBuffer&>::get(Isolate*, Local<Value> value) {
  // borrowData() is given a 32-bit length, so longer views are refused here.
  if (!value->IsArrayBufferView() || value.As<v8::ArrayBufferView>()->ByteLength() > UINT32_MAX) {
    return complain("Argument is not a Buffer: %");
  }
  view = value.As<v8::ArrayBufferView>();
  return true;
}

// Takes the address only now, as a later argument's toString may have detached the Buffer. Holding
// the backing store keeps the memory for the call.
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

// Leaves wrap null for a wrong class, so that case and a wrapper with a null pub share one
// complaint. It names the class unless id is 0, which stands for any.
bool ObjectArg::take(Local<Value> value, bool rightClass, int id) {
  if (rightClass) wrap = unwrap(value.As<Object>());
  return (wrap && wrap->pub) ||
         complain(id == 0 ? "Null object argument: %"
                          : std::string("Null object argument: % has to be of the class ") + className(id));
}

}  // namespace tolvane::binding

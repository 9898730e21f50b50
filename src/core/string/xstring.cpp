// The three forms of a string: making them current, setting, appending and clearing.
#include "core/string/xstring.h"

#include <string.h>

#include "core/string/cstring.h"
#include "core/string/text_view.h"
#include "platform/system.h"
#include "text/conversion.h"
#include "text/unicode.h"
#include "text/utf.h"

namespace tolvane {

namespace {

// A string_view must not be built from a null pointer, so null becomes an empty text.
std::string_view viewOf(const char* text) { return text ? std::string_view(text) : std::string_view(); }

// Straight through the engine: what a caller would have to keep unconverted, such as a PDF file, is a text here. So is a
// byte-order mark, which the engine passes over: it is the first letter.
bool convert(uint32_t from, uint32_t to, const void* data, size_t size, DataBuffer& out) {
  const std::string_view mark = byteOrderMarkOf(from), text(static_cast<const char*>(data), size);
  // Written first so that it stands ahead of the converted text: FF FE in UTF-16 becomes EF BB BF
  // in UTF-8.
  if (!mark.empty() && text.starts_with(mark)) out.append(byteOrderMarkOf(to));
  EncodingConvert settings;
  return Conversion::convert(settings, from, to, static_cast<const uint8_t*>(data), size, out);
}

}  // namespace

XString::XString(const char* utf8) { appendUtf8(utf8); }

XString::~XString() { m_tag = 0; }  // in wipe mode each form wipes itself

// Copies a single form and leaves the others to be derived on demand. UTF-8 is preferred, then the
// wide form, and ANSI is taken when neither is current.
bool XString::copyFromX(const XString& other) {
  // Without this, weakClear would empty the source before it is read.
  if (this == &other) return true;
  weakClear();
  if (other.m_utf8Valid || !other.m_wideValid) {
    const bool utf8 = other.m_utf8Valid;
    m_utf8Valid = utf8;
    m_ansiValid = !utf8;
    return utf8 ? m_utf8.setStringSb(other.m_utf8) : m_ansi.setStringSb(other.m_ansi);
  }
  m_utf8Valid = m_ansiValid = false;
  m_wideValid = true;
  m_wideIsUtf16 = other.m_wideIsUtf16;
  if (m_wide.copyFrom(other.m_wide)) return true;
  // A failed copy leaves an empty string, not a wide form marked current with incomplete content.
  weakClear();
  return false;
}

// The flag is kept here as well as in the three buffers, because conversions hand it to their
// temporary buffers and clear() chooses by it.
void XString::setSecureX(bool secure) {
  m_wipe = secure;
  m_wide.setSecureFlag(secure);
  m_ansi.setSecureFlag(secure);
  m_utf8.setSecureFlag(secure);
}

// ---- Making a form current ----

void XString::makeUtf8() const {
  // For use while UTF-8 is stale: if it were the one current form, this reset would empty the
  // string.
  if (!m_ansiValid && !m_wideValid) return resetForms();
  m_utf8.clearKeepCapacity();
  // Set before the conversion, so the early returns below also leave UTF-8 current, as an empty
  // text where there is nothing to convert.
  m_utf8Valid = true;
  // 7-bit bytes are the same in both forms and can be copied without the engine.
  if (m_ansiValid && m_ansi.is7bit()) {
    m_utf8.setStringSb(m_ansi);
    return;
  }
  DataBuffer out;
  out.setSecureFlag(m_wipe);
  if (m_ansiValid) {
    // In a process whose ANSI text is UTF-8, other bytes are most often Western ones.
    uint32_t codePage = uint32_t(getAnsiCodePage());
    // Room for some growth, since letters beyond ASCII take more bytes in UTF-8: 100 bytes reserve
    // 110.
    out.ensureBuffer(size_t(m_ansi.getSize()) + 4 + m_ansi.getSize() / 16);
    if (codePage == CodePage::utf8 && isValidUtf8(m_ansi.getString(), m_ansi.getSize(), UINT32_MAX)) {
      out.appendSb(m_ansi);
    } else {
      convert(codePage == CodePage::utf8 ? 1252 : codePage, CodePage::utf8, m_ansi.getString(), m_ansi.getSize(), out);
    }
  } else {
    // The wide form counts its zero terminator in its size, and that must not be converted. "Hi"
    // in UTF-16 has 6 bytes, of which 4 are text.
    const uint32_t terminator = m_wideIsUtf16 ? 2 : 4;
    if (m_wide.getSize() <= terminator) return;
    convert(m_wideIsUtf16 ? CodePage::utf16le : CodePage::utf32le, CodePage::utf8, m_wide.getData(),
            m_wide.getSize() - terminator, out);
  }
  m_utf8.takeDataBuffer(out);
}

void XString::makeAnsi() const {
  // ANSI is made from UTF-8 in every case, so a string that is current only in its wide form is
  // converted twice.
  const StringBuffer& utf8 = getUtf8Sb();
  const uint32_t codePage = uint32_t(getAnsiCodePage());
  if (codePage == CodePage::utf8 || utf8.is7bit()) {
    m_ansiValid = m_ansi.setStringSb(utf8);
    return;
  }
  DataBuffer out;
  out.setSecureFlag(m_wipe);
  // What the code page lacks is left out. The form then stays stale, so that callers can tell.
  m_ansiValid = convert(CodePage::utf8, codePage, utf8.getString(), utf8.getSize(), out);
  // Taken even if the conversion failed, so m_ansi can hold bytes while m_ansiValid is false.
  m_ansi.takeDataBuffer(out);
}

void XString::makeWide(bool utf16) const {
  // Both widths share one buffer. Asking for the other width replaces the content and ends the use
  // of pointers into it.
  if (m_wideValid && m_wideIsUtf16 == utf16) return;
  // Has to precede the clearing of m_wide, which may be the only source UTF-8 can be made from.
  const StringBuffer& utf8 = getUtf8Sb();
  m_wide.clear();
  // A UTF-8 byte yields at most one unit, and one more is for the terminator: "abc" needs at most
  // 8 bytes in UTF-16.
  m_wide.ensureBuffer((size_t(utf8.getSize()) + 1) * (utf16 ? 2 : 4));
  convert(CodePage::utf8, utf16 ? CodePage::utf16le : CodePage::utf32le, utf8.getString(), utf8.getSize(), m_wide);
  m_wide.appendCharN(0, utf16 ? 2 : 4);
  m_wideValid = true;
  m_wideIsUtf16 = utf16;
}

// ---- After a change: one form is left ----

void XString::keepUtf8() const {
  // Called once m_utf8 has been changed, as the other forms then no longer match it.
  m_utf8Valid = true;
  // The size is tested too, because an incomplete conversion leaves bytes in m_ansi without
  // marking it current.
  if (m_ansiValid || m_ansi.getSize()) m_ansi.clear();
  if (m_wide.getCapacity()) m_wide.clearWithDeallocate();
  m_ansiValid = m_wideValid = false;
}

void XString::keepAnsi() const {
  m_ansiValid = true;
  if (m_utf8.getSize()) m_utf8.clear();
  if (m_wide.getCapacity()) m_wide.clearWithDeallocate();
  m_utf8Valid = m_wideValid = false;
}

// The width is not touched: m_wideIsUtf16 must already describe what m_wide holds.
void XString::keepWide() const {
  m_wideValid = true;
  m_utf8.clear();
  m_ansi.clear();
  m_utf8Valid = m_ansiValid = false;
}

void XString::resetForms() const {
  m_wide.clear();
  m_ansi.clearKeepCapacity();
  m_utf8.clearKeepCapacity();
  m_wideValid = false;
  // The empty string is current in both 8-bit forms, while the wide form, which needs a
  // terminator, is made when asked for.
  m_ansiValid = m_utf8Valid = m_wideIsUtf16 = true;
}

// ---- Reading ----

StringBuffer& XString::getUtf8Sb_rw() {
  // Brings UTF-8 up to date before the other forms are dropped. A caller must not go on changing
  // the buffer after another form has been derived, since that form would not follow.
  getUtf8Sb();
  keepUtf8();
  return m_utf8;
}

// The size of this buffer includes the 2 bytes of the terminator.
const DataBuffer& XString::getUtf16Db() const {
  makeWide(true);
  return m_wide;
}

const uint16_t* XString::getUtf16() const {
  static constexpr uint16_t kEmpty = 0;
  const uint8_t* units = getUtf16Db().getData();
  // Callers get a terminated text even when the buffer has no memory. The pointer holds only until
  // the string changes or its wide form is remade.
  return units ? reinterpret_cast<const uint16_t*>(units) : &kEmpty;
}

bool XString::getUtf16Native(bool withTerminator, DataBuffer& out) const {
  const DataBuffer& units = getUtf16Db();
  out.clear();
  // The test for an empty buffer keeps the subtraction from wrapping below 0.
  return out.append(units.getData(), units.getSize() - (withTerminator || units.isEmpty() ? 0 : 2));
}

bool XString::getUtf16Be(bool withTerminator, DataBuffer& out) const {
  bool ok = getUtf16Native(withTerminator, out);
  // Swaps the caller's copy, so m_wide keeps its byte order.
  out.byteSwap16();
  return ok;
}

// Counts bytes without the terminator, not letters: 4 for "Hi".
uint32_t XString::getSizeUtf16() const {
  const uint32_t size = getUtf16Db().getSize();
  return size ? size - 2 : 0;
}

// Looks at a form that is current and converts nothing. A wide form with just its terminator is
// empty.
bool XString::isEmpty() const {
  if (m_utf8Valid) return m_utf8.isEmpty();
  if (m_ansiValid) return m_ansi.isEmpty();
  return !m_wideValid || m_wide.getSize() <= (m_wideIsUtf16 ? 2u : 4u);
}

bool XString::is7bit() const { return getAnsiOrUtf8Sb().is7bit(); }

// ---- Setting ----

bool XString::setFromUtf8(const char* text) { return setUtf8(viewOf(text)); }

bool XString::setFromUtf8N(const char* p, size_t n) { return setUtf8(p ? std::string_view(p, n) : std::string_view()); }

bool XString::setFromSbUtf8(const StringBuffer& sb) { return setUtf8(sb.view()); }

bool XString::setUtf8(std::string_view text) {
  if (text.empty()) {
    weakClear();
    return true;
  }
  const bool ok = m_utf8.setString(text);  // before the other forms go, since the text may lie there
  keepUtf8();
  return ok;
}

bool XString::setFromAnsi(const char* text) {
  if (!text || !*text) {
    weakClear();
    return true;
  }
  // Set before keepAnsi clears the other forms, since the text may lie in one of them.
  const bool ok = m_ansi.setString(text);
  keepAnsi();
  return ok;
}

bool XString::setFromUtf16N(const uint16_t* p, size_t n) {
  // Clears before reading, so p must not point into this string.
  weakClear();
  return appendUtf16N(p, n);
}

bool XString::takeUtf8Db(DataBuffer& bytes) {
  // The difference is 3 with a mark and 0 without. Unlike setUtf8, which keeps a mark as text,
  // taking a buffer removes it.
  if (const size_t mark = bytes.getSize() - withoutUtf8Mark(bytes.view()).size()) bytes.removeHead(uint32_t(mark));
  const bool ok = m_utf8.takeDataBuffer(bytes);
  keepUtf8();
  return ok;
}

bool XString::takeAnsiDb(DataBuffer& bytes) {
  const bool ok = m_ansi.takeDataBuffer(bytes);
  keepAnsi();
  return ok;
}

bool XString::takeUtf8Sb(StringBuffer& sb) {
  if (const size_t mark = sb.getSize() - withoutUtf8Mark(sb.view()).size()) sb.removeRange(0, uint32_t(mark));
  m_utf8.takeSb(sb);
  keepUtf8();
  return true;
}

// ---- Appending ----

bool XString::appendUtf8(const char* text) { return text && *text ? appendUtf8N(text, strlen(text)) : true; }

bool XString::appendUtf8N(const char* p, size_t n) {
  if (!p || n == 0) return true;
  // Called for its effect: the text must be added to a current UTF-8 form, not to a stale one.
  getUtf8Sb();
  const bool ok = m_utf8.append({p, n});
  keepUtf8();
  return ok;
}

bool XString::appendSbUtf8(const StringBuffer& sb) { return appendUtf8N(sb.getString(), sb.getSize()); }

bool XString::prependUtf8(const char* text) {
  getUtf8Sb();
  // Before the other forms go: the text may lie there.
  const bool ok = m_utf8.prepend(text);
  keepUtf8();
  return ok;
}

bool XString::appendInt64(int64_t value) { return getUtf8Sb_rw().appendInt64(value); }

StringBuffer& XString::asciiTarget() {
  // ASCII looks the same in both 8-bit forms, so a string held in ANSI alone can grow without
  // being converted.
  if (m_utf8Valid || !m_ansiValid) return getUtf8Sb_rw();
  keepAnsi();
  return m_ansi;
}

bool XString::appendUsAscii(const char* text) { return asciiTarget().append(text); }

bool XString::appendHex(const uint8_t* p, size_t n) {
  StringBuffer& target = asciiTarget();
  const uint32_t size = target.getSize();
  DataBuffer::hexEncodeToSb(p, n, false, target);
  // Success is read from the growth, two digits a byte: 3 bytes must add 6. A null p counts as
  // success.
  return !p || target.getSize() == size + 2 * n;
}

bool XString::appendAnsi(const char* text) { return appendAnsiN(text, safeStrlen(text)); }

bool XString::appendAnsiN(const char* p, size_t n) {
  if (!p || n == 0) return true;
  if (tolvane::is7bit(p, n)) return appendUtf8N(p, n);
  // Appending in ANSI avoids a conversion while that form is current.
  if (m_ansiValid) {
    const bool ok = m_ansi.appendN(p, n);
    keepAnsi();
    return ok;
  }
  XString piece;
  // keepAnsi makes ANSI the one current form of the piece, so appendX has to convert it to UTF-8.
  return piece.m_ansi.appendN(p, n) && (piece.keepAnsi(), appendX(piece));
}

bool XString::appendUtf16N(const uint16_t* p, size_t n) {
  // A leading byte-order mark is not appended. A text that is empty after it, or begins with 0,
  // adds nothing and succeeds.
  if (p && n && (*p == 0xFEFF || *p == 0xFFFE)) ++p, --n;
  return !p || n == 0 || *p == 0 || appendUnits(true, p, n * 2);
}

bool XString::appendUnits(bool utf16, const void* units, size_t bytes) {
  makeWide(utf16);
  const uint32_t terminator = utf16 ? 2 : 4;
  // The new units must follow the text directly, so the terminator is taken off and put back, even
  // if the append fails. "ab" and "c" go from 6 bytes to 4, 6 and then 8.
  m_wide.shorten(terminator);
  const bool ok = m_wide.append(units, bytes);
  m_wide.appendCharN(0, terminator);
  keepWide();
  return ok;
}

bool XString::appendX(const XString& other) { return appendSbUtf8(other.getUtf8Sb()); }

// ---- Clearing ----

void XString::weakClear() { resetForms(); }

void XString::clear() {
  if (m_wipe) return secureClear();
  m_utf8.clear();
  m_ansi.clear();
  // Gives back the memory of the wide form, which clearOrWipe() does not ask for.
  m_wide.clearWithDeallocate();
  resetForms();
}

void XString::secureClear() {
  m_utf8.secureClear();
  m_ansi.secureClear();
  m_wide.secureClear();
  // The buffers are wiped first, and then the flags are set to describe an empty string.
  resetForms();
}

void XString::clearOrWipe() {
  if (m_wipe) return secureClear();
  m_utf8.clear();
  m_ansi.clear();
  resetForms();
}

}  // namespace tolvane

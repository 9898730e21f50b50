/*
 * Guards a byte buffer with the object's lock. Changes run through change, which also notes the
 * allocated size for heapBytes. Texts are converted and files read into local buffers first, so
 * the lock is held only for the short step that follows. Where another object takes part, its
 * bytes are copied out before this one is locked.
 */
#include "core/classes/cls_bin_data.h"

#include <new>

#include "core/classes/cls_string_builder.h"
#include "core/classes/give_bytes.h"
#include "text/charset.h"
#include "text/encoding_convert.h"

namespace tolvane {

ClsBinData* ClsBinData::createNew() { return new (std::nothrow) ClsBinData; }

template <class Change>
bool ClsBinData::change(Change change) {
  const CritSecExitor lock(this);
  const bool ok = change(m_bytes);
  // heapBytes reads this without the lock. It is noted after a failed change too, since that may
  // have altered the memory as well.
  m_heapBytes.store(m_bytes.getAllocatedSize(), std::memory_order_relaxed);
  return ok;
}

int32_t ClsBinData::get_NumBytes() {
  const CritSecExitor lock(this);
  return static_cast<int32_t>(m_bytes.getSize());
}

bool ClsBinData::AppendBd(ClsBinData* other) {
  DataBuffer bytes;
  // The copy also lets an object be appended to itself, as the source does not move when the
  // buffer grows.
  return other->GetBinary(bytes) && giveBytes(bytes, *this);
}

bool ClsBinData::AppendBinary(const DataBuffer& bytes) {
  return change([&](DataBuffer& mine) { return mine.appendDb(bytes); });
}

bool ClsBinData::AppendBom(const XString& charset) {
  _qxCharset named;
  if (!named.setByName(charset.getUtf8())) return false;
  // Little-endian this gives the bytes FF FE 00 00, big-endian 00 00 FE FF.
  constexpr int32_t kMark = 0xFEFF;  // conversions write none for UTF-32
  switch (named.getCodePage()) {
    case CodePage::utf32le:
    case CodePage::utf32leAlias:
      return AppendInt4(kMark, true);
    case CodePage::utf32be:
    case CodePage::utf32beAlias:
      return AppendInt4(kMark, false);
    default:
      DataBuffer mark;
      // An empty text is converted, so the preamble is all that comes out.
      return XString().getConvertedWithPreambleCs(named, mark) && AppendBinary(mark);
  }
}

bool ClsBinData::AppendByte(int32_t value) {
  // Values outside the range become 255 on both sides: -1 as well as 300.
  const auto byte = static_cast<uint8_t>(value < 0 || value > 255 ? 255 : value);
  return change([&](DataBuffer& mine) { return mine.appendChar(byte); });
}

bool ClsBinData::AppendInt2(int32_t value, bool littleEndian) {
  // Only the low 16 bits count: 65537 is appended as 1.
  const auto low = static_cast<uint16_t>(value);
  return change([&](DataBuffer& mine) { return littleEndian ? mine.appendUint16_le(low) : mine.appendUint16_be(low); });
}

bool ClsBinData::AppendInt4(int32_t value, bool littleEndian) {
  const auto bits = static_cast<uint32_t>(value);
  return change(
      [&](DataBuffer& mine) { return littleEndian ? mine.appendUint32_le(bits) : mine.appendUint32_be(bits); });
}

bool ClsBinData::AppendSb(ClsStringBuilder* text, const XString& charset) {
  XString copy;
  return text->GetAsString(copy) && AppendString(copy, charset);
}

bool ClsBinData::AppendString(const XString& text, const XString& charset) {
  _qxCharset named;
  DataBuffer bytes;
  return named.setByName(charset.getUtf8()) && text.getConvertedCs(named, bytes) && AppendBinary(bytes);
}

bool ClsBinData::LoadBinary(const DataBuffer& bytes) {
  return change([&](DataBuffer& mine) {
    // The old content is gone even if the append then fails.
    mine.clear();
    return mine.appendDb(bytes);
  });
}

bool ClsBinData::LoadFile(const XString& path) {
  LogNull log;
  DataBuffer bytes;
  const bool ok = bytes.loadFileUtf8(path.getUtf8(), &log);
  if (!ok) bytes.clear();
  // takeBytes stands first so that it runs after a failed read too, and then empties the content.
  return takeBytes(bytes) && ok;
}

bool ClsBinData::takeBytes(DataBuffer& bytes) {
  return change([&](DataBuffer& mine) {
    mine.clearWithDeallocate();
    // An empty buffer is a success: the content is simply gone.
    return bytes.isEmpty() || mine.takeData(bytes);
  });
}

bool ClsBinData::Clear() {
  return change([](DataBuffer& mine) {
    mine.clear();
    return true;
  });
}

bool ClsBinData::SecureClear() {
  return change([](DataBuffer& mine) {
    mine.secureClear();
    return true;
  });
}

bool ClsBinData::RemoveChunk(int32_t offset, int32_t numBytes) {
  return change([&](DataBuffer& mine) { return mine.removeChunk(offset, numBytes); });
}

bool ClsBinData::ContentsEqual(ClsBinData* other) {
  DataBuffer bytes;
  // Copied before the own lock is taken. Two threads that compare the same two objects in opposite
  // order would otherwise block each other.
  if (!other->GetBinary(bytes)) return false;
  const CritSecExitor lock(this);
  return m_bytes.equals(bytes);
}

bool ClsBinData::GetBinary(DataBuffer& out) {
  const CritSecExitor lock(this);
  out.clear();
  return out.appendDb(m_bytes);
}

bool ClsBinData::GetBinaryChunk(int32_t offset, int32_t numBytes, DataBuffer& out) {
  const CritSecExitor lock(this);
  out.clear();
  // The casts turn a negative number into a huge one, -1 into 4294967295.
  return out.appendRangeClamped(m_bytes, static_cast<uint32_t>(offset), static_cast<uint32_t>(numBytes));
}

bool ClsBinData::GetString(const XString& charset, XString& out) {
  const CritSecExitor lock(this);
  return out.appendFromCharsetDb(m_bytes, charset.getUtf8());
}

bool ClsBinData::WriteFile(const XString& path) {
  LogNull log;
  // Held during the whole write, so the file gets one state of the bytes, while other calls that
  // need the lock wait.
  const CritSecExitor lock(this);
  return m_bytes.saveToFileUtf8(path.getUtf8(), &log);
}

}  // namespace tolvane

// The byte buffer of the whole module: every argument and result in bytes, every network read, every file image. It
// owns its memory or borrows that of a script's Buffer. One thread at a time may use an object.
//
// A null pointer or a length of 0 adds nothing and succeeds. A growing operation returns false when memory runs out or
// the size would not fit in 32 bits, and leaves the bytes as they were.
#pragma once
#include <cstdint>
#include <cstring>
#include <string_view>

#include "core/bytes/kept.h"
#include "core/object/object.h"

namespace tolvane {

class DataBufferView;
class LogBase;
class StringBuffer;
class XString;

class DataBuffer : public TolvaneObject {
 public:
  DataBuffer() = default;
  DataBuffer(const DataBuffer&) = delete;
  DataBuffer& operator=(const DataBuffer&) = delete;
  ~DataBuffer() override;

  // Access.
  uint8_t* getData() { return m_data; }  // null when nothing is allocated
  const uint8_t* getData() const { return m_data; }
  uint32_t getSize() const { return m_size; }
  bool isEmpty() const { return m_size == 0; }
  uint32_t getCapacity() const { return m_capacity; }
  std::string_view view() const { return {reinterpret_cast<const char*>(m_data), m_size}; }
  uint32_t getAllocatedSize() override { return m_borrowed ? 0 : m_skipped + m_capacity; }
  bool checkValidity() const { return m_alive == kAlive; }
  // What a secure buffer held is wiped whenever it is emptied, shrinks or lets memory go.
  void setSecureFlag(bool secure) { m_secure = secure; }
  bool isSecure() const { return m_secure; }

  // Appending. What is appended may lie in this buffer.
  bool append(const void* p, size_t n) {
    if (!p || n == 0) return true;
    if (n > m_capacity - m_size) return appendGrowing(p, n);
    std::memcpy(m_data + m_size, p, n);
    m_size += uint32_t(n);
    return true;
  }
  bool append(std::string_view bytes) { return append(bytes.data(), bytes.size()); }
  bool appendDb(const DataBuffer& other) { return append(other.m_data, other.m_size); }
  bool appendSb(const StringBuffer& text);
  bool appendStr(const char* text) { return append(text, text ? std::strlen(text) : 0); }
  bool appendChar(uint8_t b) {
    if (m_size == m_capacity && !growForChar()) return false;
    m_data[m_size++] = b;
    return true;
  }
  bool appendCharN(uint8_t b, size_t n);
  bool appendUint16_le(uint16_t value) { return append(&value, sizeof value); }
  bool appendUint32_le(uint32_t value) { return append(&value, sizeof value); }
  bool appendInt64_le(int64_t value) { return append(&value, sizeof value); }
  bool appendDouble(double value) { return append(&value, sizeof value); }
  bool appendUint16_be(uint16_t value) { return appendUint16_le(__builtin_bswap16(value)); }
  bool appendUint32_be(uint32_t value) { return appendUint32_le(__builtin_bswap32(value)); }
  bool appendInt64_be(int64_t value) { return appendInt64_le(int64_t(__builtin_bswap64(uint64_t(value)))); }
  bool appendRange(const DataBuffer& src, uint32_t offset, uint32_t n);         // false when src has less
  bool appendRangeClamped(const DataBuffer& src, uint32_t offset, uint32_t n);  // as much as src has
  bool appendReverse(const void* p, size_t n, bool reversed);
  bool appendSkipNulls(const void* p, size_t n);
  bool appendDecList(const char* text);  // "1, 2, 255"; false at the first thing that is no byte
  bool appendView(DataBufferView& view);
  // Fills up to a block of 8 or 16 bytes and returns the number of bytes added. Scheme 0: each byte holds the count,
  // 1: random and the count, 2: random, 3: zero, 4: space.
  uint32_t appendPadding(int scheme, int blockSize);
  bool unpad(int scheme, uint32_t maxPad);

  // Inserting and removing.
  bool prepend(const void* p, size_t n);
  void removeHead(uint32_t n);  // what is taken piece by piece from the front of a large buffer costs no moving
  bool removeChunk(int32_t offset, int32_t n);
  void shorten(uint32_t n);
  void setDataSize(uint32_t n);
  bool addToSize(uint32_t n) {  // bytes that were written through getAppendPtr
    if (n > m_capacity - m_size) return false;
    m_size += n;
    return true;
  }

  // Capacity.
  bool ensureBuffer(size_t n);
  uint8_t* getAppendPtr(size_t n) {  // room for n + 1 further bytes, or null
    return n < m_capacity - m_size || expandBuffer(n + 1) ? m_data + m_size : nullptr;
  }
  uint8_t* getDataAt(uint32_t i) { return i < m_size ? m_data + i : nullptr; }
  const uint8_t* getDataAt(uint32_t i) const { return i < m_size ? m_data + i : nullptr; }
  bool minimizeMemoryUsage();
  bool reallocate(size_t n);

  // Emptying.
  void clear();  // keeps the memory
  void clearWithDeallocate();
  void secureClear();
  void secureClearWithDeallocate();

  // Whose memory it is. Blocks come from malloc and go to free().
  void borrowData(void* p, uint32_t n);  // edits write through; growing moves the bytes to memory of its own
  // The caller frees the block; borrowed bytes are copied first. Null when there is no memory.
  uint8_t* releaseData(uint32_t* outCapacity = nullptr);
  void replaceData(void* p, uint32_t size, uint32_t capacity);
  // Takes the bytes of other, which is empty afterwards; borrowed ones are copied.
  bool takeData(DataBuffer& other);
  bool swapData(DataBuffer& other);  // the same, and other gets the memory of this one for reuse
  bool copyFrom(const DataBuffer& other);
  bool takeSb(StringBuffer& sb);

  // Reading and searching.
  uint8_t byteAt(uint32_t i) const { return i < m_size ? m_data[i] : 0; }
  uint8_t firstByte() const { return byteAt(0); }
  uint8_t lastByte() const { return m_size ? m_data[m_size - 1] : 0; }
  bool equals(const DataBuffer& other) const { return view() == other.view(); }
  bool equalsBytes(const void* p, size_t n) const;
  bool beginsWith(const void* p, size_t n) const;
  bool endsWithStr(const char* text) const;
  bool containsChar(uint8_t b) const;
  bool containsSubstring(const char* text, uint32_t maxBytes = 0) const;  // within the first maxBytes; 0: all
  bool findSubstringFrom(const char* text, uint32_t start, uint32_t maxBytes, uint32_t* index) const;
  const uint8_t* findBytes(const void* p, size_t n) const { return findBytesIn(m_data, m_size, p, n); }
  static const uint8_t* findBytesIn(const void* hay, size_t hayLen, const void* needle, size_t n);
  bool is7bit(uint32_t n = 0) const;  // the first n bytes; 0: all
  bool containsBareCrOrLf() const;

  // Parsing at a cursor, which moves on success only.
  bool parseUint16(uint32_t& i, bool littleEndian, uint16_t& out) const;
  bool parseUint32(uint32_t& i, bool littleEndian, uint32_t& out) const;
  bool parseBytes(uint32_t& i, uint32_t n, DataBuffer& out) const;
  bool getLeBytesAt(bool hostIsLittleEndian, uint32_t offset, uint32_t n, void* out) const;

  // Changes in place.
  void byteSwap16();
  void byteSwap32();
  void reverseBytes();
  void replaceChar(uint8_t from, uint8_t to);
  uint32_t replaceAllOccurances(const void* find, uint32_t n, const void* repl, uint32_t m);
  void keepEvenBytes();

  // Bytes as text and back.
  static void hexEncodeToSb(const uint8_t* p, size_t n, bool colons, StringBuffer& out);
  void toHexString(StringBuffer& out) const { hexEncodeToSb(m_data, m_size, false, out); }
  static bool encodeBytes(const char* encoding, const void* p, size_t n, StringBuffer& out);
  bool encodeDB(const char* encoding, StringBuffer& out) const;
  Kept appendEncoded(std::string_view text, const char* encoding);
  Kept appendEncodedByCode(std::string_view text, int code);

  // Code pages.
  int detectObviousCodePage() const;  // 1200, 1201, 65001, 12000, 12001 or -1
  bool convertXmlToUtf8(LogBase& log);
  static bool getXmlEncoding(const char* text, StringBuffer& out);
  bool getXmlEncoding(StringBuffer& out) const;
  void utf16LeToUtf8Sb(StringBuffer& out) const;
  void utf16LeToUtf8Db(DataBuffer& out) const;

  // Files; paths are UTF-8.
  bool loadFileX(const XString& path, LogBase& log);
  bool loadFileUtf8(const char* path, LogBase* log);
  bool loadFileWithHeader(const char* path, DataBuffer& header, uint32_t maxHeader, LogBase* log);
  bool loadFileHeader(const char* path, uint32_t maxHeader, LogBase* log);
  bool saveToFileUtf8(const char* path, LogBase* log) const;

 private:
  static constexpr uint8_t kAlive = 0xDB;

  bool appendGrowing(const void* p, size_t n);
  bool growForChar();
  bool expandBuffer(size_t n);  // room for n further bytes and a step that depends on the size
  void moveToFront();
  void freeBlock();  // wipes and frees what it owns; leaves the members as they are
  void forget();     // no memory, not borrowed
  void wipeTail(uint32_t from, uint32_t n);
  bool toUtf8From(uint32_t codePage, LogBase& log);  // unchanged when it fails

  uint32_t m_size = 0;
  uint32_t m_capacity = 0;
  uint8_t m_alive = kAlive;
  bool m_borrowed = false;
  bool m_secure = false;
  uint32_t m_skipped = 0;  // bytes of its own block that lie before m_data, since they were removed
  uint8_t* m_data = nullptr;
};

}  // namespace tolvane

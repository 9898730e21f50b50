// The public class BinData: bytes that scripts collect and pass between other classes. Any thread may call it.
//
// A method of another class that is given a BinData touches the bytes in short steps only: it copies them out
// (GetBinary), works on its copy, and puts the result in (AppendBinary, takeBytes). So a script can use the object
// meanwhile, and no two objects are locked at once.
#pragma once
#include <atomic>

#include "core/bytes/data_buffer.h"
#include "core/call/cls_base.h"
#include "core/string/xstring.h"

namespace tolvane {

class ClsStringBuilder;

/// Bytes that grow and change in place. Many classes take and fill such objects.
class ClsBinData : public ClsBase {
 public:
  static ClsBinData* createNew();  // null when memory runs out

  /// The number of bytes.
  int32_t get_NumBytes();

  /// Appends the bytes of another one.
  bool AppendBd(ClsBinData* other);
  /// Appends bytes.
  bool AppendBinary(const DataBuffer& bytes);
  /// Appends the byte-order mark of a charset.
  bool AppendBom(const XString& charset);
  /// Appends one byte, 0 to 255.
  bool AppendByte(int32_t value);
  /// Decodes a text, such as `base64`, and appends the bytes.
  bool AppendEncoded(const XString& encoded, const XString& encoding);
  /// Decodes the text of a `StringBuilder` and appends the bytes.
  bool AppendEncodedSb(ClsStringBuilder* encoded, const XString& encoding);
  /// Appends a number in 2 bytes.
  bool AppendInt2(int32_t value, bool littleEndian);
  /// Appends a number in 4 bytes.
  bool AppendInt4(int32_t value, bool littleEndian);
  /// Appends the text of a `StringBuilder` in the given charset.
  bool AppendSb(ClsStringBuilder* text, const XString& charset);
  /// Appends a text in the given charset.
  bool AppendString(const XString& text, const XString& charset);

  /// Replaces the bytes.
  bool LoadBinary(const DataBuffer& bytes);
  /// Decodes a text, such as `base64`, and replaces the bytes. After a failure there are none.
  bool LoadEncoded(const XString& encoded, const XString& encoding);
  /// Reads a file in place of the bytes. After a failure there are none.
  bool LoadFile(const XString& path);
  bool takeBytes(DataBuffer& bytes);  // replaces the content by the buffer's memory; the buffer is empty afterwards

  /// Removes all bytes.
  bool Clear();
  /// Wipes and removes all bytes.
  bool SecureClear();
  /// Removes bytes from an offset on.
  bool RemoveChunk(int32_t offset, int32_t numBytes);

  /// Whether another one has the same bytes.
  bool ContentsEqual(ClsBinData* other);
  /// A copy of the bytes.
  bool GetBinary(DataBuffer& out);
  /// At most so many bytes from an offset on.
  bool GetBinaryChunk(int32_t offset, int32_t numBytes, DataBuffer& out);
  /// The bytes as encoded text, such as `base64` or `hex`.
  bool GetEncoded(const XString& encoding, XString& out);
  /// Some of the bytes as encoded text.
  bool GetEncodedChunk(int32_t offset, int32_t numBytes, const XString& encoding, XString& out);
  /// Appends the bytes to a `StringBuilder`, as encoded text.
  bool GetEncodedSb(const XString& encoding, ClsStringBuilder* out);
  /// The text that the bytes mean in the given charset.
  bool GetString(const XString& charset, XString& out);
  /// Writes the bytes to a file, in place of what it holds.
  bool WriteFile(const XString& path);

  bool toXString(XString& out) override;  // in base64
  int64_t heapBytes() const override { return m_heapBytes; }

 private:
  template <class Change>
  bool change(Change change);  // under the lock

  DataBuffer m_bytes;
  std::atomic<int64_t> m_heapBytes{0};
};

}  // namespace tolvane

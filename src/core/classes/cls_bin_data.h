// The public class BinData: bytes that scripts collect and pass between other classes. Any thread may call it.
//
// A method of another class that is given a BinData touches the bytes in short steps only: it copies them out
// (GetBinary), works on its copy, and puts the result in (AppendBinary, takeBytes). So a script can use the object
// meanwhile, and no two objects are locked at once.
#pragma once
#include <atomic>

#include "core/call/cls_base.h"
#include "core/bytes/data_buffer.h"
#include "core/string/xstring.h"

namespace tolvane {

class ClsStringBuilder;

class ClsBinData : public ClsBase {
 public:
  static ClsBinData* createNew();  // null when memory runs out

  int32_t get_NumBytes();

  bool AppendBd(ClsBinData* other);  // of itself: doubles the bytes
  bool AppendBinary(const DataBuffer& bytes);
  bool AppendBom(const XString& charset);
  bool AppendByte(int32_t value);  // 0xFF for what is no byte
  bool AppendEncoded(const XString& encoded, const XString& encoding);
  bool AppendEncodedSb(ClsStringBuilder* encoded, const XString& encoding);
  bool AppendInt2(int32_t value, bool littleEndian);
  bool AppendInt4(int32_t value, bool littleEndian);
  bool AppendSb(ClsStringBuilder* text, const XString& charset);
  bool AppendString(const XString& text, const XString& charset);

  // After a load that failed the object is empty.
  bool LoadBinary(const DataBuffer& bytes);
  bool LoadEncoded(const XString& encoded, const XString& encoding);
  bool LoadFile(const XString& path);
  bool takeBytes(DataBuffer& bytes);  // replaces the content by the buffer's memory; the buffer is empty afterwards

  bool Clear();
  bool SecureClear();
  bool RemoveChunk(int32_t offset, int32_t numBytes);

  bool ContentsEqual(ClsBinData* other);
  bool GetBinary(DataBuffer& out);
  bool GetBinaryChunk(int32_t offset, int32_t numBytes, DataBuffer& out);
  bool GetEncoded(const XString& encoding, XString& out);
  bool GetEncodedChunk(int32_t offset, int32_t numBytes, const XString& encoding, XString& out);
  bool GetEncodedSb(const XString& encoding, ClsStringBuilder* out);  // appends
  bool GetString(const XString& charset, XString& out);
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

// The public class SecureString: a text such as a password, encrypted while it lies in memory. Any thread may call it.
// Other classes take one where they need a password, and read it with getSecureString.
#pragma once
#include "core/bytes/secure_data.h"
#include "core/call/cls_base.h"
#include "core/string/xstring.h"

namespace tolvane {

class ClsStringBuilder;

/// A text, such as a password, that is kept encrypted in memory.
class ClsSecureString : public ClsBase {
 public:
  ClsSecureString();
  static ClsSecureString* createNew();  // null when memory runs out

  /// The text can't be appended to any more.
  bool get_ReadOnly() const { return m_readOnly; }
  void put_ReadOnly(bool readOnly) { m_readOnly = readOnly; }  // stops appending
  /// Keeps a hash of the text, such as `sha256`, for `VerifyHash`; empty: none.
  void get_MaintainHash(XString& out);
  void put_MaintainHash(const XString& name);  // a digest of the text is kept for HashVal and VerifyHash; empty: none

  /// The text in the clear.
  bool Access(XString& out);
  /// Appends a text.
  bool Append(const XString& text);
  /// Appends the text of a `StringBuilder`.
  bool AppendSb(ClsStringBuilder* text);
  /// Appends the text of another one.
  bool AppendSecure(ClsSecureString* text);
  /// Reads a file in the given charset, in place of the text.
  bool LoadFile(const XString& path, const XString& charset);
  /// Whether another one has the same text.
  bool SecStrEquals(ClsSecureString* other);
  /// The hash of the text as encoded text: see `MaintainHash`.
  bool HashVal(const XString& encoding, XString& out);
  /// Whether the text has this hash: see `MaintainHash`.
  bool VerifyHash(const XString& hash, const XString& encoding);

  // The clear text, in an output that will be wiped.
  bool getSecureString(XString& out, LogBase& log);
  bool getSecureBytes(DataBuffer& out, LogBase& log);
  bool appendSecure(XString& text, LogBase& log);  // wipes the argument

  int64_t heapBytes() const override { return m_heapBytes; }

 private:
  bool store(const XString& text, LogBase& log);
  void updateHash();

  DataBuffer m_key;
  qxSecureString m_value;
  XString m_hashName;
  int m_hashId = 0;  // 0: no digest
  DataBuffer m_hash;
  std::atomic<bool> m_readOnly{false};
  std::atomic<int64_t> m_heapBytes{0};
};

}  // namespace tolvane

// The public class SecureString: a text such as a password, encrypted while it lies in memory. Any thread may call it.
// Other classes take one where they need a password, and read it with getSecureString.
#pragma once
#include "core/call/cls_base.h"
#include "core/bytes/secure_data.h"
#include "core/string/xstring.h"

namespace tolvane {

class ClsStringBuilder;

class ClsSecureString : public ClsBase {
 public:
  ClsSecureString();
  static ClsSecureString* createNew();  // null when memory runs out

  bool get_ReadOnly() const { return m_readOnly; }
  void put_ReadOnly(bool readOnly) { m_readOnly = readOnly; }  // stops appending
  void get_MaintainHash(XString& out);
  void put_MaintainHash(const XString& name);  // a digest of the text is kept for HashVal and VerifyHash; empty: none

  bool Access(XString& out);
  bool Append(const XString& text);  // wipes what it is given
  bool AppendSb(ClsStringBuilder* text);
  bool AppendSecure(ClsSecureString* text);
  bool LoadFile(const XString& path, const XString& charset);  // replaces the text
  bool SecStrEquals(ClsSecureString* other);
  bool HashVal(const XString& encoding, XString& out);
  bool VerifyHash(const XString& hash, const XString& encoding);

  // The clear text, in an output that will be wiped.
  bool getSecureString(XString& out, LogBase& log);
  bool getSecureBytes(DataBuffer& out, LogBase& log);
  bool appendSecure(XString& text, LogBase& log);  // wipes the argument

 private:
  bool store(const XString& text, LogBase& log);
  void updateHash();

  DataBuffer m_key;
  qxSecureString m_value;
  XString m_hashName;
  int m_hashId = 0;  // 0: no digest
  DataBuffer m_hash;
  std::atomic<bool> m_readOnly{false};
};

}  // namespace tolvane

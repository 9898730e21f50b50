// The public class Jws: one payload and its signatures (RFC 7515), each with headers and a key of its own. Any thread
// may call it.
//
// Only what was loaded can be validated, as it was loaded: create, load, then validate. A load keeps the keys.
#pragma once
#include <string>

#include "core/call/cls_base.h"
#include "net/jose/jose.h"
#include "net/jose/slots.h"

namespace tolvane {

class ClsBinData;
class ClsPrivateKey;
class ClsPublicKey;
class ClsStringBuilder;
class JoseMembers;

class ClsJws : public ClsBase {
 public:
  static ClsJws* createNew();  // null when memory runs out

  int32_t get_NumSignatures();
  // With one signature, the forms that are tried first.
  bool get_PreferCompact() const { return m_preferCompact; }
  void put_PreferCompact(bool on) { m_preferCompact = on; }
  bool get_PreferFlattened() const { return m_preferFlattened; }
  void put_PreferFlattened(bool on) { m_preferFlattened = on; }

  bool SetProtectedHeader(int32_t index, ClsJsonObject* header);
  bool SetUnprotectedHeader(int32_t index, ClsJsonObject* header);
  ClsJsonObject* GetProtectedHeader(int32_t index);
  ClsJsonObject* GetUnprotectedHeader(int32_t index);

  bool SetMacKey(int32_t index, const XString& key, const XString& encoding);
  bool SetMacKeyBd(int32_t index, ClsBinData* key);
  bool SetPrivateKey(int32_t index, ClsPrivateKey* key);
  bool SetPublicKey(int32_t index, ClsPublicKey* key);

  bool SetPayload(const XString& text, const XString& charset, bool includeBom);
  bool SetPayloadBd(ClsBinData* bytes);
  bool SetPayloadSb(ClsStringBuilder* text, const XString& charset, bool includeBom);
  bool GetPayload(const XString& charset, XString& out);
  bool GetPayloadBd(ClsBinData* out);  // these two append
  bool GetPayloadSb(const XString& charset, ClsStringBuilder* out);

  bool CreateJws(XString& out);
  bool CreateJwsSb(ClsStringBuilder* out);  // appends the general form, whatever is preferred
  bool LoadJws(const XString& text);
  bool LoadJwsSb(ClsStringBuilder* text);
  int32_t Validate(int32_t index);  // 1: valid, 0: not, -1: it can't be checked

 private:
  using Headers = JoseSlots<Ref<ClsJsonObject>>;
  struct LoadedTexts {  // as base64url
    std::string header, signature;
  };

  int32_t numSignatures() const { return std::max(m_protected.count(), m_unprotected.count()); }
  bool setHeader(const char* method, Headers& headers, int32_t index, ClsJsonObject* header);
  ClsJsonObject* getHeader(const char* method, const Headers& headers, int32_t index);
  bool getAlg(int32_t index, StringBuffer& out, LogBase& log) const;
  bool setPayload(const XString& text, const XString& charset, bool includeBom, LogBase& log);

  // These append to the output and leave it as it was when they fail.
  bool create(StringBuffer& out, LogBase& log);
  bool createCompact(StringBuffer& out, LogBase& log);
  bool createFlattened(StringBuffer& out, LogBase& log);
  bool createGeneral(StringBuffer& out, LogBase& log);
  bool addSignature(JoseMembers& to, int32_t index, std::string_view payload, LogBase& log);
  bool makeSignature(int32_t index, const JoseSigned& text, DataBuffer& signature, LogBase& log);

  bool load(std::string_view text, LogBase& log);
  bool loadCompact(std::string_view text, LogBase& log);
  bool loadJson(std::string_view text, LogBase& log);
  bool loadSignatureMembers(int32_t index, ClsJsonObject& members, LogBase& log);
  JoseVerdict validate(int32_t index, LogBase& log);

  std::atomic<bool> m_preferCompact{true}, m_preferFlattened{true};
  DataBuffer m_payload;
  Headers m_protected, m_unprotected;
  JoseSecrets m_macKeys;
  JoseKeys m_privateKeys, m_publicKeys;

  StringBuffer m_loadedPayload;
  std::vector<LoadedTexts> m_loaded;
};

}  // namespace tolvane

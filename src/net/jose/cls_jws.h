// The public class Jws: one payload and its signatures (RFC 7515), each with headers and a key of its own. Any thread
// may call it.
//
// Only what was loaded can be validated, as it was loaded: create, load, then validate. A load keeps the keys.
#pragma once
#include <atomic>
#include <string>

#include "core/call/cls_base.h"
#include "crypto/keys/expected_keys.h"
#include "net/jose/jose.h"
#include "net/jose/slots.h"

namespace tolvane {

class ClsBinData;
class ClsPrivateKey;
class ClsPublicKey;
class ClsStringBuilder;
class JoseMembers;

/// Signed JSON tokens, with one signature or several. To check what you have made, load it first.
/// - Headers and keys stay for the next token. If others sign it, take a new object.
/// - The first key that you set for a signature after a check replaces all that checked it before, also a secret.
class ClsJws : public ClsBase {
 public:
  static ClsJws* createNew();  // null when memory runs out

  /// The number of signatures.
  int32_t get_NumSignatures();
  /// Writes the short form with dots, if there is one signature, as at first.
  bool get_PreferCompact() const { return m_preferCompact; }
  void put_PreferCompact(bool on) { m_preferCompact = on; }
  /// Writes the shorter JSON form, if there is one signature, as at first.
  bool get_PreferFlattened() const { return m_preferFlattened; }
  void put_PreferFlattened(bool on) { m_preferFlattened = on; }

  /// The signed header of a signature, with its `alg`.
  bool SetProtectedHeader(int32_t index, ClsJsonObject* header);
  /// The header of a signature that anybody can change.
  bool SetUnprotectedHeader(int32_t index, ClsJsonObject* header);
  /// The signed header of a signature.
  ClsJsonObject* GetProtectedHeader(int32_t index);
  /// The header of a signature that anybody can change.
  ClsJsonObject* GetUnprotectedHeader(int32_t index);

  /// The secret of a signature such as `HS256`, from encoded text.
  bool SetMacKey(int32_t index, const XString& key, const XString& encoding);
  /// The secret of a signature such as `HS256`, from a `BinData`.
  bool SetMacKeyBd(int32_t index, ClsBinData* key);
  /// The key that makes a signature.
  bool SetPrivateKey(int32_t index, ClsPrivateKey* key);
  /// The key that checks a signature.
  bool SetPublicKey(int32_t index, ClsPublicKey* key);

  /// The text to sign, in the given charset.
  bool SetPayload(const XString& text, const XString& charset, bool includeBom);
  /// The bytes to sign.
  bool SetPayloadBd(ClsBinData* bytes);
  /// The text of a `StringBuilder` to sign.
  bool SetPayloadSb(ClsStringBuilder* text, const XString& charset, bool includeBom);
  /// What was signed, as text in the given charset. Call `Validate` first.
  bool GetPayload(const XString& charset, XString& out);
  /// Appends what was signed to a `BinData`.
  bool GetPayloadBd(ClsBinData* out);
  /// Appends what was signed to a `StringBuilder`.
  bool GetPayloadSb(const XString& charset, ClsStringBuilder* out);

  /// Signs the payload and gives the token.
  bool CreateJws(XString& out);
  /// Signs the payload and appends the token to a `StringBuilder`, always in the full JSON form.
  bool CreateJwsSb(ClsStringBuilder* out);
  /// Reads a token, to check it.
  bool LoadJws(const XString& text);
  /// Reads a token in a `StringBuilder`.
  bool LoadJwsSb(ClsStringBuilder* text);
  /// 1 when the signature is valid, 0 when not, -1 when it can't be checked.
  int32_t Validate(int32_t index);

  int64_t heapBytes() const override { return m_heapBytes; }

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
  bool hasOpenAlg() const;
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
  std::atomic<int64_t> m_heapBytes{0};  // of the payload
  bool m_lacksPayload = false;          // the one that the script has set could not be taken
  Headers m_protected, m_unprotected;
  struct {
    bool protectedHeaders = false, unprotectedHeaders = false;
  } m_isOfToken;  // the last one that was read: a new first header drops them
  JoseSecrets m_macKeys;
  JoseKeys m_privateKeys, m_publicKeys;
  ExpectedKeys m_expectedKeys;  // a secret stays for signing

  StringBuffer m_loadedPayload;
  std::vector<LoadedTexts> m_loaded;  // empty once the script makes a token of its own, which it has not read
};

}  // namespace tolvane

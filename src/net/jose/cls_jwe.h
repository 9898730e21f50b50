// The public class Jwe: content that is encrypted for one recipient or several (RFC 7516). Any thread may call it.
//
// The headers say how: "enc" for the content, "alg" for its key, which each recipient gets in a form of his own. What
// an algorithm needs beside that ("p2s" and "p2c" for a password, "iv" for GCM key wrap) the caller puts into a header:
// a new one for each object. A load brings headers of its own and keeps the keys.
#pragma once
#include <optional>
#include <string>

#include "core/call/cls_base.h"
#include "net/jose/jose.h"
#include "net/jose/jwe_content.h"
#include "net/jose/slots.h"

namespace tolvane {

class ClsBinData;
class ClsPrivateKey;
class ClsPublicKey;
class ClsStringBuilder;

class ClsJwe : public ClsBase {
 public:
  static ClsJwe* createNew();  // null when memory runs out

  int32_t get_NumRecipients();  // of the loaded object, else those that have a key to encrypt for
  bool get_PreferCompact() const { return m_preferCompact; }
  void put_PreferCompact(bool on) { m_preferCompact = on; }
  bool get_PreferFlattened() const { return m_preferFlattened; }
  void put_PreferFlattened(bool on) { m_preferFlattened = on; }

  bool SetProtectedHeader(ClsJsonObject* header);
  bool SetUnprotectedHeader(ClsJsonObject* header);
  bool SetRecipientHeader(int32_t index, ClsJsonObject* header);
  bool SetAad(const XString& text, const XString& charset);  // the compact form has none
  bool SetAadBd(ClsBinData* bytes);

  bool SetPassword(int32_t index, const XString& password);
  bool SetWrappingKey(int32_t index, const XString& key, const XString& encoding);  // the first one serves "dir" too
  bool SetPrivateKey(int32_t index, ClsPrivateKey* key);
  bool SetPublicKey(int32_t index, ClsPublicKey* key);

  bool Encrypt(const XString& content, const XString& charset, XString& out);
  bool EncryptBd(ClsBinData* content, ClsStringBuilder* out);  // these two append
  bool EncryptSb(ClsStringBuilder* content, const XString& charset, ClsStringBuilder* out);

  bool LoadJwe(const XString& text);
  bool LoadJweSb(ClsStringBuilder* text);
  int32_t FindRecipient(const XString& name, const XString& value, bool caseSensitive);  // -1: none
  bool Decrypt(int32_t index, const XString& charset, XString& out);
  bool DecryptBd(int32_t index, ClsBinData* out);  // these two append
  bool DecryptSb(int32_t index, const XString& charset, ClsStringBuilder* out);

 private:
  enum class Form { Compact, Flattened, General };
  struct Encrypted;
  struct Loaded {  // its texts are base64url
    std::string header;
    std::optional<std::string> iv, cipherText, tag;
    std::vector<std::string> keys;  // of the recipients
  };

  // Headers
  bool setHeader(const char* method, Ref<ClsJsonObject>& to, ClsJsonObject* header);
  static bool find(std::initializer_list<ClsJsonObject*> headers, const char* name, StringBuffer& out, LogBase& log);
  bool findShared(const char* name, StringBuffer& out, LogBase& log);
  bool findFor(int32_t index, const char* name, StringBuffer& out, LogBase& log);
  bool algFor(int32_t index, StringBuffer& out, LogBase& log);
  int32_t numToEncryptFor() const;

  // The content key, and its encrypted forms: cls_jwe_keys.cpp
  bool makeContentKey(const JweEnc& enc, DataBuffer& key, LogBase& log);
  bool encryptKeyFor(int32_t index, const DataBuffer& key, DataBuffer& encrypted, LogBase& log);
  bool decryptKeyFor(int32_t index, const JweEnc& enc, const DataBuffer& encrypted, DataBuffer& key, LogBase& log);
  bool storeGcmTag(int32_t index, const DataBuffer& tag, LogBase& log);
  bool getGcmIv(int32_t index, DataBuffer& iv, LogBase& log);
  const SecretBytes* wrappingKeyFor(int32_t index, const StringBuffer& alg, bool encrypting, LogBase& log);
  struct PasswordParams;
  bool getPasswordParams(int32_t index, const StringBuffer& alg, PasswordParams& out, LogBase& log);

  bool encrypt(const DataBuffer& content, StringBuffer& out, LogBase& log);
  bool encryptText(const XString& content, const XString& charset, StringBuffer& out, LogBase& log);
  Form chooseForm(LogBase& log);
  bool assemble(Form form, const Encrypted& parts, StringBuffer& out, LogBase& log);

  bool load(std::string_view text, LogBase& log);
  bool loadJson(std::string_view text, LogBase& log);
  bool decrypt(int32_t index, DataBuffer& content, LogBase& log);

  std::atomic<bool> m_preferCompact{true}, m_preferFlattened{true};
  Ref<ClsJsonObject> m_protected, m_unprotected;
  JoseSlots<Ref<ClsJsonObject>> m_recipients;
  DataBuffer m_aad;
  JoseSecrets m_wrappingKeys, m_passwords;
  JoseKeys m_privateKeys, m_publicKeys;
  std::unique_ptr<Loaded> m_loaded;
};

}  // namespace tolvane

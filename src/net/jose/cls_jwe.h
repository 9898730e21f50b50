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

/// Encrypted JSON tokens, for one recipient or several. The headers say how: `enc` for the content, `alg` for its key.
/// - Recipients have an RSA key, a secret key or a password. There is no `ECDH-ES`.
/// - The header parameters `iv` and `p2s` are yours to make, new ones for each object.
/// - Headers and keys stay for the next token, which the same recipients can read. For others take a new object.
/// - That a token opens doesn't tell who has made it: anybody can encrypt for a public key.
/// - Of several recipients only the first can read what you encrypt, unless each has a header: see
///   `SetRecipientHeader`.
class ClsJwe : public ClsBase {
 public:
  static ClsJwe* createNew();  // null when memory runs out

  /// The number of recipients.
  int32_t get_NumRecipients();
  /// Writes the short form with dots, if there is one recipient, as at first.
  bool get_PreferCompact() const { return m_preferCompact; }
  void put_PreferCompact(bool on) { m_preferCompact = on; }
  /// Writes the shorter JSON form, if there is one recipient, as at first.
  bool get_PreferFlattened() const { return m_preferFlattened; }
  void put_PreferFlattened(bool on) { m_preferFlattened = on; }

  /// The header that is protected along with the content.
  bool SetProtectedHeader(ClsJsonObject* header);
  /// The header that anybody can change.
  bool SetUnprotectedHeader(ClsJsonObject* header);
  /// The header for one recipient.
  bool SetRecipientHeader(int32_t index, ClsJsonObject* header);
  /// A text that is protected along with the content, but not encrypted. The short form has none.
  bool SetAad(const XString& text, const XString& charset);
  /// Bytes that are protected along with the content, but not encrypted.
  bool SetAadBd(ClsBinData* bytes);

  /// The password of a recipient, for `PBES2` algorithms.
  bool SetPassword(int32_t index, const XString& password);
  /// The key of a recipient, from encoded text, for `A128KW` and its like; for `dir` it encrypts the content itself.
  bool SetWrappingKey(int32_t index, const XString& key, const XString& encoding);
  /// The private key of a recipient, for decrypting.
  bool SetPrivateKey(int32_t index, ClsPrivateKey* key);
  /// The public key of a recipient, for encrypting.
  bool SetPublicKey(int32_t index, ClsPublicKey* key);

  /// Encrypts a text in the given charset and gives the token.
  bool Encrypt(const XString& content, const XString& charset, XString& out);
  /// Encrypts a `BinData` and appends the token to a `StringBuilder`.
  bool EncryptBd(ClsBinData* content, ClsStringBuilder* out);
  /// Encrypts a `StringBuilder` and appends the token to another one.
  bool EncryptSb(ClsStringBuilder* content, const XString& charset, ClsStringBuilder* out);

  /// Reads a token, to decrypt it.
  bool LoadJwe(const XString& text);
  /// Reads a token in a `StringBuilder`.
  bool LoadJweSb(ClsStringBuilder* text);
  /// The index of the recipient whose header has this value; -1: none.
  int32_t FindRecipient(const XString& name, const XString& value, bool caseSensitive);
  /// Decrypts the content for a recipient, as text in the given charset.
  bool Decrypt(int32_t index, const XString& charset, XString& out);
  /// Decrypts the content for a recipient and appends it to a `BinData`.
  bool DecryptBd(int32_t index, ClsBinData* out);
  /// Decrypts the content for a recipient and appends it to a `StringBuilder`.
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
  bool storeGcmParams(int32_t index, const DataBuffer& iv, const DataBuffer& tag, LogBase& log);
  bool getGcmIv(int32_t index, DataBuffer& iv, LogBase& log);
  const SecretBytes* wrappingKeyFor(int32_t index, const StringBuffer& alg, bool encrypting, LogBase& log);
  struct PasswordParams;
  bool getPasswordParams(int32_t index, const StringBuffer& alg, PasswordParams& out, LogBase& log);

  bool encrypt(const DataBuffer& content, StringBuffer& out, LogBase& log);
  bool encryptText(const XString& content, const XString& charset, StringBuffer& out, LogBase& log);
  Form chooseForm();
  bool assemble(Form form, const Encrypted& parts, StringBuffer& out, LogBase& log);

  bool load(std::string_view text, LogBase& log);
  bool loadJson(std::string_view text, LogBase& log);
  bool decrypt(int32_t index, DataBuffer& content, LogBase& log);

  std::atomic<bool> m_preferCompact{true}, m_preferFlattened{true};
  Ref<ClsJsonObject> m_protected, m_unprotected;
  JoseSlots<Ref<ClsJsonObject>> m_recipients;
  DataBuffer m_aad;
  bool m_lacksAad = false;  // the last one was refused
  JoseSecrets m_wrappingKeys, m_passwords;
  JoseKeys m_privateKeys, m_publicKeys;
  std::unique_ptr<Loaded> m_loaded;
  struct {
    bool unprotected = false, recipients = false, aad = false;
  } m_isOfToken;  // the last one that was read or made: a new protected header drops it
};

}  // namespace tolvane

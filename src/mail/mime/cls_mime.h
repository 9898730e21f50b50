// The public class Mime: one part of a MIME tree, which several objects can share. What GetPart returns stands for a
// part of the same tree, so a change made through one object is seen through all. Any thread may call it.
//
//   mime.LoadMimeFile(path);
//   if (mime.UnwrapSecurity()) use(mime.GetSignerCert(0));
//
// Loading, AddDetachedSignature, and AppendPart where there was no multipart, give the object a tree of its own, and
// empty its lists of certificates.
#pragma once
#include <atomic>
#include <vector>

#include "core/call/cls_base.h"
#include "crypto/cipher/cipher.h"
#include "crypto/hash/hash_registry.h"
#include "mail/mime/mime_message.h"
#include "mail/mime/unwrap_info.h"
#include "pki/certstore/system_certs.h"
#include "pki/cms/last_signer.h"

namespace tolvane {

class ClsBinData;
class ClsCert;
class ClsPrivateKey;
class ClsStringArray;
class ClsStringBuilder;
class ClsXmlCertVault;

// The tree, which lives as long as an object on it. Its lock is taken after that of the object.
struct SharedMime : RefCountedObject {
  MimeMessage2 m_root;
};

class ClsMime : public ClsBase, public _clsLastSignerCerts, public SystemCertsHolder {
 public:
  static ClsMime* createNew();  // null when memory runs out

  // ---- what the part is: cls_mime.cpp ----

  void get_Boundary(XString& out);
  void put_Boundary(const XString& boundary);
  void get_Charset(XString& out);
  void put_Charset(const XString& charset);
  void get_ContentType(XString& out);
  void put_ContentType(const XString& type);
  void get_CurrentDateTime(XString& out);  // as a Date field has it
  void get_Disposition(XString& out);
  void put_Disposition(const XString& disposition);
  void get_Encoding(XString& out);
  void put_Encoding(const XString& encoding);
  void get_Filename(XString& out);
  void put_Filename(const XString& filename);
  void get_Micalg(XString& out);
  void put_Micalg(const XString& hashName);  // SigningHashAlg follows
  void get_Name(XString& out);
  void put_Name(const XString& name);
  void get_Protocol(XString& out);
  void put_Protocol(const XString& protocol);
  bool get_UseMmDescription();  // a line for readers that know no multipart messages
  void put_UseMmDescription(bool use);
  int32_t get_NumHeaderFields();
  int32_t get_NumParts();

  bool IsApplicationData() { return typeBeginsWith("application/"); }
  bool IsAudio() { return typeBeginsWith("audio/"); }
  bool IsImage() { return typeBeginsWith("image/"); }
  bool IsVideo() { return typeBeginsWith("video/"); }
  bool IsText() { return typeBeginsWith("text/"); }
  bool IsHtml() { return hasType("text/html"); }
  bool IsPlainText() { return hasType("text/plain"); }
  bool IsXml() { return hasType("text/xml") || hasType("application/xml"); }
  bool IsMultipartAlternative() { return hasType("multipart/alternative"); }
  bool IsMultipartMixed() { return hasType("multipart/mixed"); }
  bool IsMultipartRelated() { return hasType("multipart/related"); }
  bool IsMultipart() { return is(&MimeMessage2::isMultipart); }
  bool IsAttachment() { return is(&MimeMessage2::isAttachment); }
  bool IsEncrypted() { return is(&MimeMessage2::isEncryptedData); }
  bool IsSigned();
  bool ContainsEncryptedParts() { return is(&MimeMessage2::containsEncryptedData); }
  bool ContainsSignedParts() { return is(&MimeMessage2::containsSignature); }

  // ---- header fields: cls_mime.cpp ----

  bool AddHeaderField(const XString& name, const XString& value);
  bool SetHeaderField(const XString& name, const XString& value);  // an empty value removes it
  bool RemoveHeaderField(const XString& name, bool allOccurrences);
  bool GetHeaderField(const XString& name, XString& out);
  bool GetHeaderFieldAttribute(const XString& name, const XString& attribute, XString& out);
  bool GetHeaderFieldName(int32_t index, XString& out);
  bool GetHeaderFieldValue(int32_t index, XString& out);
  void AddContentLength();

  // ---- parts: cls_mime_parts.cpp ----

  ClsMime* GetPart(int32_t index);
  bool AppendPart(ClsMime* other);  // a copy
  bool AppendPartFromFile(const XString& path);
  bool RemovePart(int32_t index);
  bool NewMultipartAlternative() { return become(&MimeMessage2::newMultipartAlternative, "NewMultipartAlternative"); }
  bool NewMultipartMixed() { return become(&MimeMessage2::newMultipartMixed, "NewMultipartMixed"); }
  bool NewMultipartRelated() { return become(&MimeMessage2::newMultipartRelated, "NewMultipartRelated"); }
  bool NewMessageRfc822(ClsMime* message);
  // What the part was becomes its only child; the fields that don't speak of its content stay.
  bool ConvertToMultipartMixed() { return convert(&MimeMessage2::newMultipartMixed, "ConvertToMultipartMixed"); }
  bool ConvertToMultipartAlt() { return convert(&MimeMessage2::newMultipartAlternative, "ConvertToMultipartAlt"); }

  // ---- bodies: cls_mime_body.cpp ----

  bool SetBody(const XString& text);
  bool SetBodyFromPlainText(const XString& text);
  bool SetBodyFromHtml(const XString& text);
  bool SetBodyFromXml(const XString& text);
  bool SetBodyFromBinary(const DataBuffer& bytes);
  bool SetBodyFromEncoded(const XString& encoding, const XString& encoded);
  bool SetBodyFromFile(const XString& path);  // its type follows from the name
  bool GetBodyDecoded(XString& out);
  bool GetBodyEncoded(XString& out);
  bool GetBodyBinary(DataBuffer& out);
  bool GetBodyBd(ClsBinData* out);  // appends
  bool SaveBody(const XString& path);
  void Convert8Bit();
  bool UrlEncodeBody(const XString& charset);
  bool AsnBodyToXml(XString& out);

  // ---- the whole: cls_mime_io.cpp. Text without a header may begin with the boundary ----

  bool LoadMime(const XString& text);
  bool LoadMimeSb(ClsStringBuilder* text);
  bool LoadMimeBytes(const DataBuffer& bytes);
  bool LoadMimeBd(ClsBinData* bytes);
  bool LoadMimeFile(const XString& path);
  bool LoadXml(const XString& xml);  // in place: other objects on the part see it
  bool LoadXmlFile(const XString& path);
  bool GetMime(XString& out);
  bool GetMimeSb(ClsStringBuilder* out);  // this and the next but one append
  bool GetMimeBytes(DataBuffer& out);
  bool GetMimeBd(ClsBinData* out);
  bool SaveMime(const XString& path);
  bool GetEntireHead(XString& out);
  bool GetEntireBody(XString& out);
  bool GetXml(XString& out);
  bool SaveXml(const XString& path);
  bool GetStructure(const XString& format, XString& out);  // "xml" or "text"
  ClsStringArray* ExtractPartsToFiles(const XString& directory);

  bool toXString(XString& out) override;  // as GetMime
  int64_t heapBytes() const override { return m_heapBytes; }

  // ---- S/MIME: cls_mime_security.cpp ----

  bool get_OaepPadding() const { return m_oaepPadding; }
  void put_OaepPadding(bool use) { m_oaepPadding = use; }
  void get_OaepHash(XString& out) const;
  void put_OaepHash(const XString& name) { m_oaepHash = hashIdFromExactName(name.getUtf8()); }
  void get_OaepMgfHash(XString& out) const;
  void put_OaepMgfHash(const XString& name) { m_oaepMgfHash = hashIdFromExactName(name.getUtf8()); }
  void get_Pkcs7CryptAlg(XString& out) const;
  void put_Pkcs7CryptAlg(const XString& name);
  int32_t get_Pkcs7KeyLength() const { return m_pkcs7KeyLength; }
  void put_Pkcs7KeyLength(int32_t bits) { m_pkcs7KeyLength = bits; }
  void get_SigningAlg(XString& out) const { out.setFromUtf8(m_signingPss ? "RSASSA-PSS" : "PKCS1-V1_5"); }
  void put_SigningAlg(const XString& name) { m_signingPss = name.containsSubstringNoCaseUtf8("pss"); }
  void get_SigningHashAlg(XString& out) const;
  void put_SigningHashAlg(const XString& name) { m_signingHashAlg = hashIdFromExactName(name.getUtf8()); }
  bool get_UnwrapExtras() const { return m_unwrapExtras; }
  void put_UnwrapExtras(bool on) { m_unwrapExtras = on; }
  bool get_UseXPkcs7() const { return m_useXPkcs7; }  // "application/x-pkcs7-mime"
  void put_UseXPkcs7(bool on) { m_useXPkcs7 = on; }
  int32_t get_NumEncryptCerts();

  bool AddDetachedSignature(ClsCert* cert);
  bool AddDetachedSignature2(ClsCert* cert, bool transferHeaderFields);
  bool AddDetachedSignaturePk(ClsCert* cert, ClsPrivateKey* key);
  bool AddDetachedSignaturePk2(ClsCert* cert, ClsPrivateKey* key, bool transferHeaderFields);
  bool ConvertToSigned(ClsCert* cert);
  bool ConvertToSignedPk(ClsCert* cert, ClsPrivateKey* key);

  bool Encrypt(ClsCert* cert);
  bool EncryptN();  // for all that AddEncryptCert named
  bool AddEncryptCert(ClsCert* cert);
  void ClearEncryptCerts();

  // The keys are sought among all that the object was given.
  bool Decrypt();
  bool DecryptUsingCert(ClsCert* cert);
  bool Decrypt2(ClsCert* cert, ClsPrivateKey* key);
  bool DecryptUsingPfxData(const DataBuffer& pfx, const XString& password);
  bool DecryptUsingPfxFile(const XString& path, const XString& password);
  bool AddDecryptCert(ClsCert* cert);
  bool AddPfxSourceData(const DataBuffer& pfx, const XString& password);
  bool AddPfxSourceFile(const XString& path, const XString& password);
  bool UseCertVault(ClsXmlCertVault* vault);

  // Success proves a signer's key, not that the signer deserves trust.
  bool Verify();                      // and takes the signature off
  bool UnwrapSecurity();              // all layers, also those of the parts
  bool SetVerifyCert(ClsCert* cert);  // from now on only certificates that came through here count as signers

  ClsCert* FindIssuer(ClsCert* cert);
  ClsCert* GetEncryptCert(int32_t index);  // who could open what was encrypted or decrypted last
  ClsCert* GetSignerCert(int32_t index);
  ClsCertChain* GetSignerCertChain(int32_t index);
  bool HasSignatureSigningTime(int32_t index);
  bool GetSignatureSigningTimeStr(int32_t index, XString& out);

 private:
  // The part, under the locks of the object and of the tree.
  struct PartLock {
    PartLock(ClsMime& mime, LogBase& log);
    explicit PartLock(ClsMime& mime) : PartLock(mime, mime.m_log) {}

   private:
    const CritSecExitor m_lock;
    const Ref<SharedMime> m_tree;
    const CritSecExitor m_treeLock;

   public:
    MimeMessage2& part;
  };
  struct PartFrame : MethodFrame, PartLock {
    PartFrame(ClsMime& mime, const char* method) : MethodFrame(mime, method), PartLock(mime, log) {}
  };
  using Operation = void (MimeMessage2::*)(LogBase&);

  explicit ClsMime(Ref<SharedMime> tree);
  MimeMessage2& findMyPart(LogBase& log);
  MimeMessage2& replaceTree();  // gives the new root
  void clearResults();

  bool hasType(std::string_view type) { return PartLock(*this).part.hasType(type); }
  bool typeBeginsWith(std::string_view start) { return PartLock(*this).part.typeBeginsWith(start); }
  bool is(bool (MimeMessage2::*test)() const) { return (PartLock(*this).part.*test)(); }

  bool setText(const char* method, const char* type, const XString& text);
  bool become(Operation newMultipart, const char* method);
  bool convert(Operation newMultipart, const char* method);
  MimeMessage2& wrapInMultipartMixed(MimeMessage2& part, LogBase& log);
  static void addFields(MimeMessage2& part, const MimeHeader& fields, LogBase& log);
  static bool setBodyFromFileTyped(const XString& path, MimeMessage2& part, bool asAttachment, LogBase& log);

  bool loadMimeX(const XString& text, LogBase& log);
  bool loadMimeBinary(const DataBuffer& bytes, LogBase& log);
  bool loadXmlText(std::string_view xml, LogBase& log);

  Ref<Certificate> takeCert(ClsCert* cert, LogBase& log);
  Ref<Certificate> takeSigningCert(ClsCert* cert, ClsPrivateKey* key, LogBase& log);
  bool sign(const DataBuffer& content, bool detached, const Ref<Certificate>& cert, DataBuffer& out, LogBase& log);
  bool addDetachedSignature(ClsCert* cert, ClsPrivateKey* key, bool transferHeaderFields, LogBase& log);
  bool convertToSigned(ClsCert* cert, ClsPrivateKey* key, LogBase& log);
  bool encrypt(const std::vector<Ref<Certificate>>& recipients, LogBase& log);
  void becomeCms(MimeMessage2& part, const char* smimeType, DataBuffer& message, LogBase& log) const;
  bool decryptMime(LogBase& log);
  void beginResults();
  void showSigners() { setLastSigners(m_unwrapInfo.m_signers); }

  Ref<SharedMime> m_sharedMime;
  uint64_t m_partId;
  std::atomic<int64_t> m_heapBytes{0};

  std::atomic<bool> m_unwrapExtras{true}, m_useXPkcs7{true}, m_signingPss{false}, m_oaepPadding{false};
  std::atomic<int32_t> m_signingHashAlg{kHashSha1}, m_oaepHash{kHashSha256}, m_oaepMgfHash{kHashSha1};
  std::atomic<int32_t> m_pkcs7CryptAlg{kCipherAes}, m_pkcs7KeyLength{128};
  UnwrapInfo m_unwrapInfo;           // of the last operation
  bool m_haveUnwrapResults = false;  // the next signing or encryption empties the lists first
  std::vector<Ref<Certificate>> m_encryptCerts;
};

}  // namespace tolvane

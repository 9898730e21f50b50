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
#include <set>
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
  void addObject(uint64_t partId);
  void dropObject(uint64_t partId);
  void keepRemoved(MimeMessage2::Part part);  // as long as an object stands for it, or for a part below it

  MimeMessage2 m_root;
  std::vector<MimeMessage2::Part> m_removed;

 private:
  bool hasObject(const MimeMessage2& part) const;

  std::multiset<uint64_t> m_objects;  // by their parts
};

/// A MIME message or one of its parts: headers, bodies, parts within parts, signatures and encryption.
/// - An e-mail needs the fields `MIME-Version: 1.0` and `Date`, too: set them, or make it with `Email`.
/// - `X-SignaturesValid` speaks of the signed parts that were found. What lies beside them in the message may be
///   anybody's.
/// - Loading and `AddDetachedSignature` begin a new tree: part objects from before stay with the old one, and the
///   recipients of `AddEncryptCert` are forgotten. Name them right before `EncryptN`.
/// - The same `AppendPart` leaves From, To and Subject with the first part. Set them afterwards, or call
///   `ConvertToMultipartMixed` first, which keeps them.
/// - Changes below a signed part are not written: its signed bytes are.
class ClsMime : public ClsBase, public _clsLastSignerCerts, public SystemCertsHolder {
 public:
  static ClsMime* createNew();  // null when memory runs out
  ~ClsMime() override;

  // ---- what the part is: cls_mime.cpp ----

  /// The line between the parts.
  void get_Boundary(XString& out);
  void put_Boundary(const XString& boundary);
  /// The charset of the text.
  void get_Charset(XString& out);
  void put_Charset(const XString& charset);
  /// The content type, such as `text/plain`.
  void get_ContentType(XString& out);
  void put_ContentType(const XString& type);
  /// The date and time now, as a header field has it.
  void get_CurrentDateTime(XString& out);
  /// `attachment` or `inline`.
  void get_Disposition(XString& out);
  void put_Disposition(const XString& disposition);
  /// How the body is encoded: `base64`, `quoted-printable`, `7bit`, `8bit` or `binary`.
  void get_Encoding(XString& out);
  void put_Encoding(const XString& encoding);
  /// The file name of the part.
  void get_Filename(XString& out);
  void put_Filename(const XString& filename);
  /// The hash that a signed message names.
  void get_Micalg(XString& out);
  void put_Micalg(const XString& hashName);  // SigningHashAlg follows
  /// The name that stands beside the content type.
  void get_Name(XString& out);
  void put_Name(const XString& name);
  /// The kind of signature that a signed message names.
  void get_Protocol(XString& out);
  void put_Protocol(const XString& protocol);
  /// Writes a line for readers that know no multipart messages.
  bool get_UseMmDescription();
  void put_UseMmDescription(bool use);
  /// The number of header fields.
  int32_t get_NumHeaderFields();
  /// The number of parts directly below this one.
  int32_t get_NumParts();

  /// Whether the content type begins with `application/`.
  bool IsApplicationData() { return typeBeginsWith("application/"); }
  /// Whether the content type begins with `audio/`.
  bool IsAudio() { return typeBeginsWith("audio/"); }
  /// Whether the content type begins with `image/`.
  bool IsImage() { return typeBeginsWith("image/"); }
  /// Whether the content type begins with `video/`.
  bool IsVideo() { return typeBeginsWith("video/"); }
  /// Whether the content type begins with `text/`. A part that names no type is a text, too, but gives false.
  bool IsText() { return typeBeginsWith("text/"); }
  /// Whether the part is HTML.
  bool IsHtml() { return hasType("text/html"); }
  /// Whether the part is plain text.
  bool IsPlainText() { return hasType("text/plain"); }
  /// Whether the part is XML.
  bool IsXml() { return hasType("text/xml") || hasType("application/xml"); }
  /// Whether the parts below say the same.
  bool IsMultipartAlternative() { return hasType("multipart/alternative"); }
  /// Whether the parts below are of different kinds, such as text and attachments.
  bool IsMultipartMixed() { return hasType("multipart/mixed"); }
  /// Whether the parts below belong together, such as HTML and pictures.
  bool IsMultipartRelated() { return hasType("multipart/related"); }
  /// Whether there are parts below.
  bool IsMultipart() { return is(&MimeMessage2::isMultipart); }
  /// Whether the part is an attachment.
  bool IsAttachment() { return is(&MimeMessage2::isAttachment); }
  /// Whether the part is encrypted.
  bool IsEncrypted() { return is(&MimeMessage2::isEncryptedData); }
  /// Whether the part is signed.
  bool IsSigned();
  /// Whether any part is encrypted.
  bool ContainsEncryptedParts() { return is(&MimeMessage2::containsEncryptedData); }
  /// Whether any part is signed.
  bool ContainsSignedParts() { return is(&MimeMessage2::containsSignature); }

  // ---- header fields: cls_mime.cpp ----

  /// Adds a header field beside those with the same name.
  bool AddHeaderField(const XString& name, const XString& value);
  /// Sets a header field, in place of those with the same name; an empty value removes it.
  bool SetHeaderField(const XString& name, const XString& value);
  /// Removes a header field, or all with that name.
  bool RemoveHeaderField(const XString& name, bool allOccurrences);
  /// The value of a header field.
  bool GetHeaderField(const XString& name, XString& out);
  /// An attribute in a header field, such as `charset` in `Content-Type`.
  bool GetHeaderFieldAttribute(const XString& name, const XString& attribute, XString& out);
  /// The name of a header field by its index.
  bool GetHeaderFieldName(int32_t index, XString& out);
  /// The value of a header field by its index.
  bool GetHeaderFieldValue(int32_t index, XString& out);
  /// Adds a field with the length of the body.
  void AddContentLength();

  // ---- parts: cls_mime_parts.cpp ----

  /// A part directly below this one. Changes to it change this message.
  ClsMime* GetPart(int32_t index);
  /// Appends a copy of another message as a part. What is no multipart becomes one.
  bool AppendPart(ClsMime* other);
  /// Appends a file as a part.
  bool AppendPartFromFile(const XString& path);
  /// Removes a part with all that is below it.
  bool RemovePart(int32_t index);
  /// Begins an empty message for parts that say the same.
  bool NewMultipartAlternative() { return become(&MimeMessage2::newMultipartAlternative, "NewMultipartAlternative"); }
  /// Begins an empty message for parts of different kinds.
  bool NewMultipartMixed() { return become(&MimeMessage2::newMultipartMixed, "NewMultipartMixed"); }
  /// Begins an empty message for parts that belong together.
  bool NewMultipartRelated() { return become(&MimeMessage2::newMultipartRelated, "NewMultipartRelated"); }
  /// Begins a part that holds another message.
  bool NewMessageRfc822(ClsMime* message);
  /// The part becomes the first of several. Fields that don't speak of its content stay in front.
  bool ConvertToMultipartMixed() { return convert(&MimeMessage2::newMultipartMixed, "ConvertToMultipartMixed"); }
  /// The part becomes the first of several that say the same.
  bool ConvertToMultipartAlt() { return convert(&MimeMessage2::newMultipartAlternative, "ConvertToMultipartAlt"); }

  // ---- bodies: cls_mime_body.cpp ----

  /// A text becomes the body. The header stays as it is, but for what doesn't fit the text, such as its charset.
  bool SetBody(const XString& text);
  /// Plain text becomes the body.
  bool SetBodyFromPlainText(const XString& text);
  /// HTML becomes the body.
  bool SetBodyFromHtml(const XString& text);
  /// XML becomes the body.
  bool SetBodyFromXml(const XString& text);
  /// Bytes become the body, in base64.
  bool SetBodyFromBinary(const DataBuffer& bytes);
  /// Decodes a text, whose bytes become the body.
  bool SetBodyFromEncoded(const XString& encoding, const XString& encoded);
  /// A file becomes the body. Its name tells the content type.
  bool SetBodyFromFile(const XString& path);
  /// The decoded body as text.
  bool GetBodyDecoded(XString& out);
  /// The body as it stands in the message.
  bool GetBodyEncoded(XString& out);
  /// The decoded body as bytes.
  bool GetBodyBinary(DataBuffer& out);
  /// Appends the decoded body to a `BinData`.
  bool GetBodyBd(ClsBinData* out);
  /// Writes the decoded body to a file.
  bool SaveBody(const XString& path);
  /// Encodes bodies with 8 bits so that old servers can pass them on.
  void Convert8Bit();
  /// Percent-encodes the body, in the given charset.
  bool UrlEncodeBody(const XString& charset);
  /// A body in ASN.1, such as a signature, as XML.
  bool AsnBodyToXml(XString& out);

  // ---- the whole: cls_mime_io.cpp. Text without a header may begin with the boundary ----

  /// Loads a message from text.
  bool LoadMime(const XString& text);
  /// Loads a message from a `StringBuilder`.
  bool LoadMimeSb(ClsStringBuilder* text);
  /// Loads a message from bytes.
  bool LoadMimeBytes(const DataBuffer& bytes);
  /// Loads a message from a `BinData`.
  bool LoadMimeBd(ClsBinData* bytes);
  /// Loads a message from a file.
  bool LoadMimeFile(const XString& path);
  /// Loads a message from XML text.
  bool LoadXml(const XString& xml);
  /// Loads a message from an XML file.
  bool LoadXmlFile(const XString& path);
  /// The whole message as text, which may be written to a file in UTF-8.
  bool GetMime(XString& out);
  /// Appends the whole message to a `StringBuilder`.
  bool GetMimeSb(ClsStringBuilder* out);
  /// The whole message as bytes.
  bool GetMimeBytes(DataBuffer& out);
  /// Appends the whole message to a `BinData`.
  bool GetMimeBd(ClsBinData* out);
  /// Writes the whole message to a file.
  bool SaveMime(const XString& path);
  /// The header as text.
  bool GetEntireHead(XString& out);
  /// All that follows the header, with the parts.
  bool GetEntireBody(XString& out);
  /// The whole message as XML.
  bool GetXml(XString& out);
  /// Writes the whole message to a file, as XML.
  bool SaveXml(const XString& path);
  /// The tree of parts, as `xml` or `text`.
  bool GetStructure(const XString& format, XString& out);
  /// Writes the bodies of all parts that have a `Filename` into a folder and gives the paths.
  ClsStringArray* ExtractPartsToFiles(const XString& directory);

  bool toXString(XString& out) override;  // as GetMime
  int64_t heapBytes() const override { return m_heapBytes; }

  // ---- S/MIME: cls_mime_security.cpp ----

  /// Encrypts for RSA keys with OAEP padding in place of the older one.
  bool get_OaepPadding() const { return m_oaepPadding; }
  void put_OaepPadding(bool use) { m_oaepPadding = use; }
  /// The hash of OAEP padding, `sha256` at first.
  void get_OaepHash(XString& out) const;
  void put_OaepHash(const XString& name) { m_oaepHash = hashIdFromExactName(name.getUtf8()); }
  /// The mask hash of OAEP padding, `sha1` at first.
  void get_OaepMgfHash(XString& out) const;
  void put_OaepMgfHash(const XString& name) { m_oaepMgfHash = hashIdFromExactName(name.getUtf8()); }
  /// The cipher for encrypting, `aes` at first.
  void get_Pkcs7CryptAlg(XString& out) const;
  void put_Pkcs7CryptAlg(const XString& name);
  /// The bits of its key, 128 at first.
  int32_t get_Pkcs7KeyLength() const { return m_pkcs7KeyLength; }
  void put_Pkcs7KeyLength(int32_t bits) { m_pkcs7KeyLength = bits; }
  /// `PKCS1-V1_5`, as at first, or `RSASSA-PSS`.
  void get_SigningAlg(XString& out) const { out.setFromUtf8(m_signingPss ? "RSASSA-PSS" : "PKCS1-V1_5"); }
  void put_SigningAlg(const XString& name) { m_signingPss = name.containsSubstringNoCaseUtf8("pss"); }
  /// The hash of signatures. It is `sha1` at first: set `sha256`.
  void get_SigningHashAlg(XString& out) const;
  void put_SigningHashAlg(const XString& name) { m_signingHashAlg = hashIdFromExactName(name.getUtf8()); }
  /// Tells in header fields what `UnwrapSecurity` has found, such as `X-SignaturesValid`, as at first.
  bool get_UnwrapExtras() const { return m_unwrapExtras; }
  void put_UnwrapExtras(bool on) { m_unwrapExtras = on; }
  /// Names signatures `application/x-pkcs7-...`, for old programs, as at first.
  bool get_UseXPkcs7() const { return m_useXPkcs7; }
  void put_UseXPkcs7(bool on) { m_useXPkcs7 = on; }
  /// For how many certificates the message was encrypted.
  int32_t get_NumEncryptCerts();

  /// Signs the message, which stays readable for everybody.
  bool AddDetachedSignature(ClsCert* cert);
  /// The same as `AddDetachedSignature`; `transferHeaderFields` keeps fields such as the subject in front.
  bool AddDetachedSignature2(ClsCert* cert, bool transferHeaderFields);
  /// Signs with a certificate and its key.
  bool AddDetachedSignaturePk(ClsCert* cert, ClsPrivateKey* key);
  /// Signs with a certificate and its key; `transferHeaderFields` keeps fields such as the subject in front.
  bool AddDetachedSignaturePk2(ClsCert* cert, ClsPrivateKey* key, bool transferHeaderFields);
  /// Signs the message. Only programs that know signatures can read it then.
  bool ConvertToSigned(ClsCert* cert);
  /// The same as `ConvertToSigned`, with a certificate and its key.
  bool ConvertToSignedPk(ClsCert* cert, ClsPrivateKey* key);

  /// Encrypts for one certificate.
  bool Encrypt(ClsCert* cert);
  /// Encrypts for all that `AddEncryptCert` has named.
  bool EncryptN();
  /// A recipient for `EncryptN`.
  bool AddEncryptCert(ClsCert* cert);
  /// Forgets the recipients of `AddEncryptCert`.
  void ClearEncryptCerts();

  /// Decrypts with the keys that the object was given.
  bool Decrypt();
  /// Decrypts with a certificate that has its key.
  bool DecryptUsingCert(ClsCert* cert);
  /// Decrypts with a certificate and its key.
  bool Decrypt2(ClsCert* cert, ClsPrivateKey* key);
  /// Decrypts with a key from the bytes of a PFX file.
  bool DecryptUsingPfxData(const DataBuffer& pfx, const XString& password);
  /// Decrypts with a key from a PFX file.
  bool DecryptUsingPfxFile(const XString& path, const XString& password);
  /// A certificate with its key for decrypting.
  bool AddDecryptCert(ClsCert* cert);
  /// Certificates and keys for decrypting, from the bytes of a PFX file.
  bool AddPfxSourceData(const DataBuffer& pfx, const XString& password);
  /// Certificates and keys for decrypting, from a PFX file.
  bool AddPfxSourceFile(const XString& path, const XString& password);
  /// Uses the certificates and keys of a vault.
  bool UseCertVault(ClsXmlCertVault* vault);

  /// Checks the signature and takes it off. Success proves that a key has signed, not whose: look at `GetSignerCert`.
  bool Verify();
  /// Decrypts the message and takes off its signatures, in all layers. Success proves that a key has signed, not whose.
  bool UnwrapSecurity();
  /// Names a signer whom you expect: from then on only those that were named count.
  bool SetVerifyCert(ClsCert* cert);

  /// The certificate that has issued another one, among those that the object knows.
  ClsCert* FindIssuer(ClsCert* cert);
  /// A certificate that can open what was encrypted or decrypted last.
  ClsCert* GetEncryptCert(int32_t index);
  /// The certificate of a signer by its index. Anybody can make one: compare it with those that you trust.
  ClsCert* GetSignerCert(int32_t index);
  /// The certificate of a signer with its issuers.
  ClsCertChain* GetSignerCertChain(int32_t index);
  /// Whether a signature tells its time.
  bool HasSignatureSigningTime(int32_t index);
  /// When a signer has signed, as text.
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

  ClsMime(Ref<SharedMime> tree, uint64_t partId);
  MimeMessage2& findMyPart(LogBase& log);
  MimeMessage2& replaceTree();  // gives the new root
  void clearResults();

  bool hasType(std::string_view type) { return PartLock(*this).part.hasType(type); }
  bool typeBeginsWith(std::string_view start) { return PartLock(*this).part.typeBeginsWith(start); }
  bool is(bool (MimeMessage2::*test)() const) { return (PartLock(*this).part.*test)(); }

  bool setText(const char* method, const char* type, const XString& text);
  bool become(Operation newMultipart, const char* method);
  bool convert(Operation newMultipart, const char* method);
  void makeRoomForParts(MimeMessage2& part, LogBase& log);
  static void enclose(MimeMessage2& part, Operation newMultipart, LogBase& log);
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
  std::atomic<NamedAlgorithm> m_signingHashAlg{kHashSha1}, m_oaepHash{kHashSha256}, m_oaepMgfHash{kHashSha1},
      m_pkcs7CryptAlg{kCipherAes};
  std::atomic<int32_t> m_pkcs7KeyLength{128};
  UnwrapInfo m_unwrapInfo;           // of the last operation
  bool m_haveUnwrapResults = false;  // the next signing or encryption empties the lists first
  std::vector<Ref<Certificate>> m_encryptCerts;
};

}  // namespace tolvane

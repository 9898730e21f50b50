// The public class Email: one e-mail (email2.h) with the certificates and algorithms for signing and encrypting it, and
// the patterns that are replaced in it when it is sent. Any thread may call it.
//
// Methods in capitals are the scripts' and begin a new log; the mail clients call those in small letters, which take
// the lock where they say so. Objects that are returned are the caller's.
#pragma once
#include <atomic>
#include <string>

#include "core/call/cls_base.h"
#include "core/lists/arrays.h"
#include "core/string/xstring.h"
#include "crypto/cipher/cipher_registry.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/keys/crypto_settings.h"
#include "mail/message/email2.h"
#include "pki/certstore/system_certs.h"

namespace tolvane {

class ClsBinData;
class ClsCert;
class ClsCertChain;
class ClsDateTime;
class ClsPrivateKey;
class ClsStringArray;
class ClsStringBuilder;
class ClsXmlCertVault;
class StringPair;

class ClsEmail : public ClsBase, public SystemCertsHolder {
 public:
  static constexpr uint32_t kClassCode = 8;
  ClsEmail();
  explicit ClsEmail(Email2::Part email);  // with the common object of that e-mail
  static ClsEmail* createNew();           // these two: null when memory runs out
  static ClsEmail* createNewFromEmail2(Email2::Part email);
  ~ClsEmail() override;
  int64_t heapBytes() const override { return m_heapBytes; }
  bool toXString(XString& out) override;  // the whole message

  // ---- Properties: cls_email_props.cpp ----

  void get_Body(XString& out);  // the HTML body, else the text
  void put_Body(const XString& text);
  void get_BounceAddress(XString& out);
  void put_BounceAddress(const XString& address);
  void get_Charset(XString& out);
  void put_Charset(const XString& name);
  bool get_Decrypted();
  void get_EmailDateStr(XString& out);  // UTC
  void put_EmailDateStr(const XString& rfc822);
  void get_EncryptedBy(XString& out);
  void get_FileDistList(XString& out);
  void put_FileDistList(const XString& path);
  void get_From(XString& out);
  void put_From(const XString& mailbox);
  void get_FromAddress(XString& out);
  void put_FromAddress(const XString& address);
  void get_FromName(XString& out);
  void put_FromName(const XString& name);
  void get_Header(XString& out);
  void get_Language(XString& out);
  void get_LocalDateStr(XString& out);
  void put_LocalDateStr(const XString& rfc822);
  void get_Mailer(XString& out);
  void put_Mailer(const XString& text);
  int32_t get_NumAlternatives();
  int32_t get_NumAttachedMessages();
  int32_t get_NumAttachments();
  int32_t get_NumBcc();
  int32_t get_NumCC();
  int32_t get_NumDaysOld();  // -9999 without a date
  int32_t get_NumDigests();
  int32_t get_NumHeaderFields();
  int32_t get_NumRelatedItems();
  int32_t get_NumReplacePatterns();
  int32_t get_NumReports();
  int32_t get_NumTo();
  void get_OaepHash(XString& out);
  void put_OaepHash(const XString& name);
  void get_OaepMgfHash(XString& out);
  void put_OaepMgfHash(const XString& name);
  bool get_OaepPadding();
  void put_OaepPadding(bool on);
  bool get_OverwriteExisting();
  void put_OverwriteExisting(bool on);
  void get_Pkcs7CryptAlg(XString& out);
  void put_Pkcs7CryptAlg(const XString& name);
  int32_t get_Pkcs7KeyLength();
  void put_Pkcs7KeyLength(int32_t bits);
  void get_PreferredCharset(XString& out);
  void put_PreferredCharset(const XString& name);
  bool get_PrependHeaders();
  void put_PrependHeaders(bool on);
  bool get_ReceivedEncrypted();
  bool get_ReceivedSigned();
  void get_ReplyTo(XString& out);
  void put_ReplyTo(const XString& mailbox);
  bool get_ReturnReceipt();
  void put_ReturnReceipt(bool on);
  bool get_SendEncrypted();
  void put_SendEncrypted(bool on);
  void get_Sender(XString& out);
  void put_Sender(const XString& address);
  bool get_SendSigned();
  void put_SendSigned(bool on);
  bool get_SignaturesValid();
  void get_SignedBy(XString& out);
  void get_SigningAlg(XString& out);
  void put_SigningAlg(const XString& name);
  void get_SigningHashAlg(XString& out);
  void put_SigningHashAlg(const XString& name);
  int32_t get_Size();
  void get_Subject(XString& out);
  void put_Subject(const XString& text);
  void get_Uidl(XString& out);
  bool get_UnpackUseRelPaths();
  void put_UnpackUseRelPaths(bool on);

  void Clear();

  // ---- Recipients and header fields: cls_email_headers.cpp ----

  bool AddTo(const XString& name, const XString& address);
  bool AddCC(const XString& name, const XString& address);
  bool AddBcc(const XString& name, const XString& address);
  bool AddMultipleTo(const XString& list);
  bool AddMultipleCC(const XString& list);
  bool AddMultipleBcc(const XString& list);
  void ClearTo();
  void ClearCC();
  void ClearBcc();
  bool GetTo(int32_t index, XString& out);
  bool GetToAddr(int32_t index, XString& out);
  bool GetToName(int32_t index, XString& out);
  bool GetCC(int32_t index, XString& out);
  bool GetCcAddr(int32_t index, XString& out);
  bool GetCcName(int32_t index, XString& out);
  bool GetBcc(int32_t index, XString& out);
  bool GetBccAddr(int32_t index, XString& out);
  bool GetBccName(int32_t index, XString& out);
  void AddHeaderField(const XString& name, const XString& value);   // replaces one of that name
  void AddHeaderField2(const XString& name, const XString& value);  // adds a further one
  void RemoveHeaderField(const XString& name);
  bool GetHeaderField(const XString& name, XString& out);
  bool GetHeaderFieldName(int32_t index, XString& out);
  bool GetHeaderFieldValue(int32_t index, XString& out);
  bool GetMbHeaderField(const XString& name, const XString& charset, DataBuffer& out);
  bool HasHeaderMatching(const XString& name, const XString& pattern, bool caseSensitive);
  void AddAttachmentHeader(int32_t index, const XString& name, const XString& value);
  bool GetAttachmentHeader(int32_t index, const XString& name, XString& out);
  void AddRelatedHeader(int32_t index, const XString& name, const XString& value);
  bool GetAltHeaderField(int32_t index, const XString& name, XString& out);
  bool BEncodeBytes(const DataBuffer& bytes, const XString& charset, XString& out);
  bool BEncodeString(const XString& text, const XString& charset, XString& out);
  bool QEncodeBytes(const DataBuffer& bytes, const XString& charset, XString& out);
  bool QEncodeString(const XString& text, const XString& charset, XString& out);

  // ---- Bodies: cls_email_bodies.cpp ----

  void SetTextBody(const XString& text, const XString& contentType);
  void SetHtmlBody(const XString& html);
  bool SetMbHtmlBody(const XString& charset, const DataBuffer& html);
  bool SetMbPlainTextBody(const XString& charset, const DataBuffer& text);
  bool SetBinaryBody(const DataBuffer& bytes, const XString& contentType, const XString& disposition,
                     const XString& filename);
  void SetEdifactBody(const XString& message, const XString& name, const XString& filename, const XString& charset);
  void AppendToBody(const XString& text);
  bool GetHtmlBody(XString& out);
  bool GetPlainTextBody(XString& out);
  bool GetMbHtmlBody(const XString& charset, DataBuffer& out);
  bool GetMbPlainTextBody(const XString& charset, DataBuffer& out);
  bool HasHtmlBody();
  bool HasPlainTextBody();
  bool AddPlainTextAlternativeBody(const XString& text);
  bool AddHtmlAlternativeBody(const XString& html);
  bool AddiCalendarAlternativeBody(const XString& calendar, const XString& method);
  bool GetAlternativeBody(int32_t index, XString& out);
  bool GetAlternativeBodyBd(int32_t index, ClsBinData* out);  // appends
  bool GetAlternativeBodyByContentType(const XString& contentType, XString& out);
  bool GetAlternativeContentType(int32_t index, XString& out);
  void RemoveHtmlAlternative();
  void RemovePlainTextAlternative();
  bool GetNthBinaryPartOfType(int32_t index, const XString& contentType, bool inlineOnly, bool excludeAttachments,
                              DataBuffer& out);
  bool GetNthTextPartOfType(int32_t index, const XString& contentType, bool inlineOnly, bool excludeAttachments,
                            XString& out);
  int32_t GetNumPartsOfType(const XString& contentType, bool inlineOnly, bool excludeAttachments);

  // ---- Attachments, related items, attached messages: cls_email_attach.cpp, cls_email_save.cpp ----

  bool AddFileAttachment(const XString& path, XString& contentType);
  bool AddFileAttachment2(const XString& path, const XString& contentType);
  bool AddDataAttachment(const XString& filename, const DataBuffer& bytes);
  bool AddDataAttachment2(const XString& filename, const DataBuffer& bytes, const XString& contentType);
  bool AddAttachmentBd(const XString& filename, ClsBinData* bytes, const XString& contentType);
  bool AddStringAttachment(const XString& filename, const XString& text);
  bool AddStringAttachment2(const XString& filename, const XString& text, const XString& charset);
  // Those with one name give the Content-ID; the others take the name that stands in the HTML.
  bool AddRelatedFile(const XString& path, XString& contentId);
  bool AddRelatedFile2(const XString& path, const XString& nameInHtml);
  bool AddRelatedData(const XString& filename, const DataBuffer& bytes, XString& contentId);
  bool AddRelatedData2(const DataBuffer& bytes, const XString& nameInHtml);
  bool AddRelatedBd(const XString& filename, ClsBinData* bytes, XString& contentId);
  bool AddRelatedBd2(ClsBinData* bytes, const XString& nameInHtml);
  bool AddRelatedString(const XString& filename, const XString& text, const XString& charset, XString& contentId);
  bool AddRelatedString2(const XString& nameInHtml, const XString& text, const XString& charset);
  void DropAttachments();
  bool DropSingleAttachment(int32_t index);
  void DropRelatedItem(int32_t index);
  void DropRelatedItems();
  void RemoveAttachmentPaths();
  void RemoveAttachedMessage(int32_t index);
  void RemoveAttachedMessages();
  bool GetAttachmentData(int32_t index, DataBuffer& out);
  bool GetAttachmentBd(int32_t index, ClsBinData* out);  // replaces
  bool GetAttachmentString(int32_t index, const XString& charset, XString& out);
  bool GetAttachmentStringCrLf(int32_t index, const XString& charset, XString& out);
  bool GetAttachmentFilename(int32_t index, XString& out);
  bool GetAttachmentContentType(int32_t index, XString& out);
  bool GetAttachmentContentID(int32_t index, XString& out);
  int32_t GetAttachmentSize(int32_t index);  // -1 when there is none
  bool GetAttachmentAttr(int32_t index, const XString& field, const XString& attribute, XString& out);
  bool SetAttachmentCharset(int32_t index, const XString& charset);
  bool SetAttachmentDisposition(int32_t index, const XString& disposition);
  bool SetAttachmentFilename(int32_t index, const XString& filename);
  bool GetRelatedData(int32_t index, DataBuffer& out);
  bool GetRelatedString(int32_t index, const XString& charset, XString& out);
  bool GetRelatedStringCrLf(int32_t index, const XString& charset, XString& out);
  bool GetRelatedFilename(int32_t index, XString& out);
  bool GetRelatedContentType(int32_t index, XString& out);
  bool GetRelatedContentID(int32_t index, XString& out);
  bool GetRelatedContentLocation(int32_t index, XString& out);
  bool GetRelatedAttr(int32_t index, const XString& field, const XString& attribute, XString& out);
  bool SetRelatedFilename(int32_t index, const XString& filename);
  bool SaveAttachedFile(int32_t index, const XString& directory);
  bool SaveAllAttachments(const XString& directory);
  bool SaveRelatedItem(int32_t index, const XString& directory);
  bool AttachMessage(const DataBuffer& mime);
  ClsEmail* GetAttachedMessage(int32_t index);
  bool GetAttachedMessageAttr(int32_t index, const XString& field, const XString& attribute, XString& out);
  bool GetAttachedMessageFilename(int32_t index, XString& out);
  ClsEmail* GetDigest(int32_t index);

  // ---- Loading and saving: cls_email_load.cpp ----

  bool LoadEml(const XString& pathOrMime);
  bool LoadXml(const XString& path);
  bool LoadXmlString(const XString& xml);
  bool SetFromXmlText(const XString& xml);
  bool SetFromMimeText(const XString& mime);
  bool SetFromMimeSb(ClsStringBuilder* mime);
  bool SetFromMimeBytes(const DataBuffer& mime);
  bool SetFromMimeBytes2(const DataBuffer& mime, const XString& charset);
  bool SetFromMimeBd(ClsBinData* mime);
  bool GetMime(XString& out);
  bool GetMimeSb(ClsStringBuilder* out);  // these two append
  bool GetMimeBd(ClsBinData* out);
  bool GetMimeBinary(DataBuffer& out);
  bool SaveEml(const XString& path);
  bool GetXml(XString& out);
  bool SaveXml(const XString& path);
  bool GetFileContent(const XString& path, DataBuffer& out);
  bool CreateTempMht(const XString& path, XString& pathOut);

  // ---- Certificates: cls_email_certs.cpp ----

  bool AddEncryptCert(ClsCert* cert);
  void ClearEncryptCerts();
  bool SetEncryptCert(ClsCert* cert);
  ClsCert* GetEncryptCert();
  ClsCert* GetEncryptedByCert();
  ClsCert* GetSignedByCert();
  ClsCertChain* GetSignedByCertChain();
  bool SetSigningCert(ClsCert* cert);
  bool SetSigningCert2(ClsCert* cert, ClsPrivateKey* key);
  ClsCert* GetSigningCert();
  bool SetDecryptCert(ClsCert* cert);
  bool SetDecryptCert2(ClsCert* cert, ClsPrivateKey* key);
  bool AddPfxSourceData(const DataBuffer& pfx, const XString& password);
  bool AddPfxSourceFile(const XString& path, const XString& password);
  bool UseCertVault(ClsXmlCertVault* vault);
  ClsCert* FindIssuer(ClsCert* cert);
  bool AesEncrypt(const XString& password);
  bool AesDecrypt(const XString& password);

  // ---- What is made from an e-mail: cls_email_derived.cpp ----

  ClsEmail* Clone();
  ClsEmail* CreateForward();
  ClsEmail* CreateReply();
  ClsEmail* CreateDsn(const XString& explanation, const XString& fieldsXml, bool headersOnly);
  ClsEmail* CreateMdn(const XString& explanation, const XString& fieldsXml, bool headersOnly);
  bool GetDeliveryStatusInfo(const XString& field, XString& out);
  ClsStringArray* GetDsnFinalRecipients();
  bool GetReport(int32_t index, XString& out);
  bool IsMultipartReport();
  bool SetReplacePattern(const XString& pattern, const XString& replacement);
  bool GetReplacePattern(int32_t index, XString& out);
  bool GetReplaceString(int32_t index, XString& out);  // the pattern too
  bool GetReplaceString2(const XString& pattern, XString& out);
  bool ComputeGlobalKey2(const XString& encoding, bool fold, XString& out);
  int32_t GetImapUid();
  bool UidlEquals(ClsEmail* other);
  bool GenerateFilename(XString& out);
  ClsDateTime* GetDt();
  bool SetDt(ClsDateTime* time);

  // ---- Unpacking: cls_email_unpack.cpp ----

  bool UnpackHtml(const XString& directory, const XString& htmlFilename, const XString& partsDirectory);
  bool AspUnpack(const XString& prefix, const XString& directory, const XString& urlPath, bool cleanFiles);
  bool AspUnpack2(const XString& prefix, const XString& directory, const XString& urlPath, bool cleanFiles,
                  DataBuffer& out);
  bool ApplyFixups(const XString& names);
  bool ZipAttachments(const XString& zipFilename);
  bool UnzipAttachments();
  void UnSpamify();
  ClsStringArray* GetLinkedDomains();

  // ---- For other classes. The caller holds the lock, except where it is said. ----

  Email2* getEmail2() { return m_email.get(); }  // null when the object has none; it stays here
  bool emailHasHeaderField(const char* name);
  void emailRemoveHeaderField(const char* name);
  bool addHeaderFieldUtf8(const char* name, const char* value, LogBase& log);  // replaces one of that name
  bool getHeaderFieldUtf8(const char* name, StringBuffer& out, LogBase& log);  // appends; takes the lock
  bool getHeaderFieldNoLog(const char* name, StringBuffer& out);               // the same
  bool getHeaderFieldX(const char* name, XString& out, LogBase& log);          // replaces; takes the lock
  bool getToNoLog(int32_t index, StringBuffer& out);
  bool addBccRecipient(const XString& name, const XString& address, LogBase& log);
  bool addRecipientList(const XString& list, int32_t kind, LogBase& log);
  void getAllRecipientAddresses(ExtPtrArraySb& out, LogBase& log);  // these two replace the patterns; take the lock
  void getSmtpReversePath(StringBuffer& out, LogBase& log);
  bool hasReplacePatterns() const { return m_replacePatterns.getSize() > 0; }

  // All bodies are UTF-8, with CR LF.
  bool addAlternativeBodyDb(DataBuffer& body, bool isText, const char* contentType, LogBase& log);  // takes the lock
  bool getHtmlBodyUtf8(StringBuffer& out, LogBase& log);                                            // appends
  bool getPlainTextBodyInCharset(const char* charset, DataBuffer& out, LogBase& log);               // replaces
  void getBodyUtf8(StringBuffer& out, LogBase& log);
  bool getAlternativeBodyByContentType(const char* contentType, StringBuffer& out, LogBase& log);
  bool setMbTextBody(const char* charset, const DataBuffer& bytes, const char* contentType, LogBase& log);
  bool hasPlainTextBodyLoose(LogBase& log);

  bool addRelatedByLocation(const DataBuffer& bytes, const XString& filename, LogBase& log);
  bool addRelatedData(const XString& filename, const DataBuffer& bytes, StringBuffer& contentId, LogBase& log);
  bool getRelatedData(int32_t index, DataBuffer& out, LogBase& log);
  bool setRelatedFilename(int32_t index, const XString& filename, LogBase& log);  // takes the lock
  bool getAttachmentData(int32_t index, DataBuffer& out, StringBuffer& contentType, LogBase& log);
  bool getAttachmentFilename(int32_t index, XString& out, LogBase& log);
  int32_t getAttachmentSize(int32_t index, LogBase& log);
  bool getAttachmentString(int32_t index, const char* charset, bool crlf, XString& out, LogBase& log);
  Email2::Part getAttachedMessageAt(int32_t index, LogBase& log);
  bool saveAttachmentToDir(int32_t index, const XString& directory, LogBase& log);  // never outside of it

  // The message as it is sent; null for no prefix of fields to leave out. Appends.
  bool getMimeText(DataBuffer& out, const char* skipPrefix, LogBase& log);
  bool convertFromCharset(DataBuffer& mime, XString& out, LogBase& log);      // empties the bytes
  bool getEmailAsXml(bool withDeclaration, StringBuffer& out, LogBase& log);  // takes the lock
  int32_t estimateSendSize();                                                 // takes the lock
  void copyCryptoSettingsTo(CryptoSettings2& out) const { out.copyFrom(m_cryptoSettings); }
  ClsEmail* cloneEmail(LogBase& log);
  Email2::Part cloneWithReplacements(bool shareBodies, LogBase& log);  // see Email2::clone_v3

  // These replace the e-mail and what its parts have in common. After a failure all is as it was. Messages in layers
  // are unwrapped with the certificates of `certs`.
  bool loadDb(const DataBuffer& mime, bool unwrap, SystemCerts& certs, LogBase& log);
  bool loadEml2(const char* path, bool unwrap, SystemCerts& certs, LogBase& log);
  bool loadEmailXml(const char* path, LogBase& log);
  bool setFromXmlText(std::string_view xml, LogBase& log);
  bool setFromMimeBytes(const DataBuffer& mime, const char* charset, bool unwrap, SystemCerts& certs, LogBase& log);
  bool setFromMimeText(std::string_view mime, SystemCerts& certs, LogBase& log);
  bool setFromMimeText2(std::string_view mime, LogBase& log);  // with the certificates of this object
  bool setFromMimeMessage2(MimeMessage2& mime, LogBase& log);  // takes the lock

  void getEmailDate(TolvaneSysTime& out);  // all of these take the lock
  void getLocalDate(TolvaneSysTime& out);
  void putEmailDate(const TolvaneSysTime& time);
  void putLocalDate(const TolvaneSysTime& time);
  void getSubjectUtf8(StringBuffer& out);
  void getFromUtf8(StringBuffer& out);
  void getFromAddressUtf8(StringBuffer& out);
  void getFromNameUtf8(StringBuffer& out);
  void getUidlUtf8(StringBuffer& out);

  // What the mail clients need to sign and encrypt. They hold the lock.
  struct SecuritySettings {
    int32_t cryptAlg = kCipherAes;
    int32_t keyLength = 128;
    int32_t signingHash = kHashSha1;
    bool usePss = false;
    bool useOaep = false;
    int32_t oaepHash = kHashSha256;
    int32_t oaepMgfHash = kHashSha1;
  };
  const SecuritySettings& securitySettings() const { return m_security; }

 private:
  // The e-mail, and the list of its attachments as long as it is asked for nothing but them: whoever else gets at the
  // e-mail may change it.
  class HeldEmail {
   public:
    explicit HeldEmail(Email2::Part email) : m_part(std::move(email)) {}
    void operator=(Email2::Part email) {
      m_attachments.clear();
      m_part = std::move(email);
    }
    explicit operator bool() const { return m_part != nullptr; }
    Email2* get() const {
      m_attachments.clear();
      return m_part.get();
    }
    Email2& operator*() const { return *get(); }
    Email2* operator->() const { return get(); }

    Email2* getAttachment(int32_t index);
    struct Asked {
      explicit Asked(HeldEmail& email) : held(email) { held.m_isAsked = true; }
      ~Asked() { held.m_isAsked = false; }
      HeldEmail& held;
    };

   private:
    Email2::Part m_part;
    mutable std::vector<Email2*> m_attachments;
    bool m_isAsked = false;
  };

  // The e-mail is there unless memory ran out. These begin a method that needs it, and do nothing without it. `use`
  // gets the e-mail and the log.
  bool checkEmail(LogBase& log);  // logs the error
  template <class Use, class Result = std::invoke_result_t<Use, Email2&, LogBase&>>
  Result run(const char* method, Use use) {
    MethodFrame frame(*this, method);
    if (!checkEmail(frame.log)) return Result();
    const SizeNote size(*this);
    return frame.done(use(*m_email, frame.log));
  }
  template <class Use, class Result = std::invoke_result_t<Use, Email2&, LogBase&>>
  Result runQuietly(const char* method, Use use) {  // the log doesn't tell how it ended
    MethodFrame frame(*this, method);
    frame.quiet();
    if (!checkEmail(frame.log)) return Result();
    const SizeNote size(*this);
    return use(*m_email, frame.log);
  }
  template <class Use, class Result = std::invoke_result_t<Use, Email2&>>
  Result look(Use use) {  // without a log
    const CritSecExitor lock(this);
    return m_email ? use(*m_email) : Result();
  }
  // The same for texts; `use` gets the text that is still empty behind the e-mail. The output is replaced.
  template <class Use>
  bool runForText(const char* method, XString& out, Use use) {
    return run(method, [&](Email2& email, LogBase& log) {
      StringBuffer text;
      return use(email, text, log) && out.takeUtf8Sb(text);
    });
  }
  template <class Use>
  bool readText(const char* method, XString& out, Use use) {
    return runQuietly(method, [&](Email2& email, LogBase& log) {
      StringBuffer text;
      return use(email, text, log) && out.takeUtf8Sb(text);
    });
  }
  template <class Use>
  void lookText(XString& out, Use use) {
    StringBuffer text;
    look([&](Email2& email) { use(email, text); });
    out.takeUtf8Sb(text);
  }

  // The methods that ask for one attachment and change nothing. A script that asks for all of them, one by one, finds
  // the list that was made for the first.
  template <class Use, class Result = std::invoke_result_t<Use, LogBase&>>
  Result ask(const char* method, bool quietly, Use use) {
    MethodFrame frame(*this, method);
    if (quietly) frame.quiet();
    if (!checkEmail(frame.log)) return Result();
    const HeldEmail::Asked asked(m_email);
    return quietly ? use(frame.log) : frame.done(use(frame.log));
  }
  template <class Use>
  bool askText(const char* method, bool quietly, XString& out, Use use) {
    return ask(method, quietly, [&](LogBase& log) {
      StringBuffer text;
      return use(text, log) && out.takeUtf8Sb(text);
    });
  }

  template <class T>
  T get(const T& setting) {
    const CritSecExitor lock(this);
    return setting;
  }
  template <class T>
  void set(T& setting, T value) {
    const CritSecExitor lock(this);
    setting = value;
  }

  struct SizeNote {  // for the garbage collector
    explicit SizeNote(ClsEmail& object) : email(object) {}
    ~SizeNote() { email.m_heapBytes = email.m_email ? email.m_email->getAllocatedSize() : 0; }
    ClsEmail& email;
  };

  // A method that replaces the e-mail; `use` gets the log.
  template <class Use>
  bool load(const char* method, Use use) {
    MethodFrame frame(*this, method);
    return frame.done(use(frame.log));
  }
  bool take(Email2::Part email);  // in place of the present one; false for null
  bool takeXml(std::string_view xml, bool unwrap, LogBase& log);
  bool addRecipient(const char* method, int kind, const XString& name, const XString& address);
  bool addRecipients(const char* method, int kind, const XString& list);
  bool getRecipient(const char* method, int kind, int32_t index, XString& out);
  bool getRecipientPart(int kind, int32_t index, XString _qxEmailAddress::*part, XString& out);
  bool addField(const char* name, const char* value, bool further, LogBase& log);
  bool getPartAttribute(const Email2* part, const XString& field, const XString& attribute, StringBuffer& out,
                        LogBase& log);
  StringPair* findReplacePattern(std::string_view pattern, int* index = nullptr) const;  // null for none

  bool addHtmlAlternative(Email2& email, DataBuffer& body, LogBase& log);  // beside the text
  Email2* attachmentAt(int32_t index, LogBase& log);                       // these two log the error
  Email2* relatedItemAt(int32_t index, LogBase& log);
  void logAttachmentIndexOutOfRange(int32_t index, LogBase& log);
  bool getRelatedText(int32_t index, const XString& charset, bool crlf, XString& out);
  bool uudecodeBodyIfNeeded(const Email2& part, DataBuffer& out, bool& wasUuencoded, LogBase& log);
  bool saveAttachment(Email2& part, const XString& directory, LogBase& log);
  bool savePart(Email2& part, const DataBuffer& bytes, const std::string& name, const char* otherName,
                const XString& directory, LogBase& log);
  bool unpackForWeb(const char* method, const XString& prefix, const XString& directory, const XString& urlPath,
                    bool cleanFiles, DataBuffer* out);
  void checkFixAltRelatedNesting(LogBase& log);

  Ref<Certificate> takeCert(ClsCert* cert, LogBase& log);
  ClsCert* giveCert(const Ref<Certificate>& cert);
  bool setSigningCertX(ClsCert* cert, LogBase& log);
  bool cryptBodies(const char* method, const XString& password,
                   bool (Email2::*crypt)(_qxCrypt&, _qxSymSettings&, LogBase&));
  ClsEmail* createReportEmail(const char* reportType, const char* reportContentType, const XString& explanation,
                              const XString& fieldsXml, bool headersOnly, LogBase& log);

  HeldEmail m_email;
  CryptoSettings2 m_cryptoSettings;
  bool m_prependHeaders = false;
  bool m_unpackUseRelPaths = true;
  ExtPtrArray m_replacePatterns;  // StringPair
  SecuritySettings m_security;
  std::atomic<int64_t> m_heapBytes{0};
};

}  // namespace tolvane

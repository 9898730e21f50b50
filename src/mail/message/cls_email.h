// The public class Email: one e-mail (email2.h) with the certificates and algorithms for signing and encrypting it, and
// the patterns that are replaced in it when it is sent. Any thread may call it.
//
// Methods in capitals are the scripts' and begin a new log; the mail clients call those in small letters, which take
// the lock where they say so. Objects that are returned are the caller's.
#pragma once
#include <atomic>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "core/call/cls_base.h"
#include "core/lists/arrays.h"
#include "core/lists/text_map.h"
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

/// An e-mail: header, recipients, text and HTML bodies, pictures, attachments, signatures. `MailMan` and `Imap` send
/// and fetch it.
/// - What was loaded is written byte for byte until it is changed, signatures included, and of a changed e-mail all that
///   stayed. Only what came encrypted, or inside a signature, is written as it reads; `Imap.AppendMail` keeps that too.
/// - A load puts `Charset` back. What says how to save and to send, such as `SendEncrypted`, stays as it was set.
/// - While attachments or the text are still on the server, `GetMimeBinary`, `GetMimeBd` and `SaveEml` fail: nobody could
///   tell from the bytes that something is missing. `GetMime` gives what is here.
/// - `GetMime` and `SaveEml` carry fields of the module's own, whose names begin with `QXX-`: they tell `MailMan` where
///   bounces go. `GetMimeBinary` has none, and only `SaveEml` and `Imap.AppendMail` name hidden recipients.
class ClsEmail : public ClsBase, public SystemCertsHolder {
 public:
  static constexpr uint32_t kClassCode = 8;
  ClsEmail();
  explicit ClsEmail(Email2::Part email);  // with the common object of that e-mail
  static ClsEmail* createNew();           // these two: null when memory runs out
  static ClsEmail* createNewFromEmail2(Email2::Part email);
  // As setFromMimeBytes below, but without an empty e-mail that would have to go first.
  static ClsEmail* createFromMimeBytes(const DataBuffer& mime, const char* charset, bool unwrap, SystemCerts& certs,
                                       LogBase& log);
  ~ClsEmail() override;
  int64_t heapBytes() const override { return m_heapBytes; }
  bool toXString(XString& out) override;  // the whole message

  // ---- Properties: cls_email_props.cpp ----

  /// The HTML body if there is one, else the text. A new value takes the place of what was read; beside an HTML body,
  /// one without any tag is the text.
  void get_Body(XString& out);
  void put_Body(const XString& text);
  /// Where mail that could not be delivered goes back to; empty: to the sender.
  void get_BounceAddress(XString& out);
  void put_BounceAddress(const XString& address);
  /// The charset in which the e-mail is written. Non-ASCII texts choose one by themselves.
  void get_Charset(XString& out);
  void put_Charset(const XString& name);
  /// Whether all that was encrypted in the received e-mail could be decrypted.
  bool get_Decrypted();
  /// The date in UTC, such as `Tue, 20 Jan 2026 10:00:00 GMT`.
  void get_EmailDateStr(XString& out);
  void put_EmailDateStr(const XString& rfc822);
  /// The subject of the certificate for which the received e-mail was encrypted.
  void get_EncryptedBy(XString& out);
  /// A file with addresses, one a line: `MailMan` sends the e-mail to each of them. One that came with a loaded message
  /// counts only when it is set again; until then `SendEmail` fails.
  void get_FileDistList(XString& out);
  void put_FileDistList(const XString& path);
  /// The sender, such as `Ann <ann@example.com>`.
  void get_From(XString& out);
  void put_From(const XString& mailbox);
  /// The address of the sender.
  void get_FromAddress(XString& out);
  void put_FromAddress(const XString& address);
  /// The name of the sender.
  void get_FromName(XString& out);
  void put_FromName(const XString& name);
  /// All header fields as text.
  void get_Header(XString& out);
  /// The language as its charset and letters tell it, such as `latin1`, `greek` or `russian`.
  void get_Language(XString& out);
  /// The date in local time.
  void get_LocalDateStr(XString& out);
  void put_LocalDateStr(const XString& rfc822);
  /// The program that has made the e-mail (`X-Mailer`).
  void get_Mailer(XString& out);
  void put_Mailer(const XString& text);
  /// The number of bodies that say the same, such as text and HTML.
  int32_t get_NumAlternatives();
  /// The number of e-mails that are attached.
  int32_t get_NumAttachedMessages();
  /// The number of attachments.
  int32_t get_NumAttachments();
  /// The number of hidden recipients.
  int32_t get_NumBcc();
  /// The number of recipients of a copy.
  int32_t get_NumCC();
  /// The age in days; -9999 without a date.
  int32_t get_NumDaysOld();
  /// The number of e-mails in a digest.
  int32_t get_NumDigests();
  /// The number of header fields.
  int32_t get_NumHeaderFields();
  /// The number of pictures and the like that belong to the HTML body.
  int32_t get_NumRelatedItems();
  /// The number of patterns of `SetReplacePattern`.
  int32_t get_NumReplacePatterns();
  /// The number of parts of a report, such as one about delivery.
  int32_t get_NumReports();
  /// The number of recipients.
  int32_t get_NumTo();
  /// The hash of OAEP padding, `sha256` at first.
  void get_OaepHash(XString& out);
  void put_OaepHash(const XString& name);
  /// The mask hash of OAEP padding, `sha1` at first.
  void get_OaepMgfHash(XString& out);
  void put_OaepMgfHash(const XString& name);
  /// Encrypts for RSA keys with OAEP padding in place of the older one.
  bool get_OaepPadding();
  void put_OaepPadding(bool on);
  /// Saved attachments replace older files of the same name, as at first. When it is off they get new names.
  bool get_OverwriteExisting();
  void put_OverwriteExisting(bool on);
  /// The cipher of encrypted e-mails, `aes` at first.
  void get_Pkcs7CryptAlg(XString& out);
  void put_Pkcs7CryptAlg(const XString& name);
  /// The bits of its key, 128 at first.
  int32_t get_Pkcs7KeyLength();
  void put_Pkcs7KeyLength(int32_t bits);
  /// The charset to choose first when a text that is not ASCII needs one.
  void get_PreferredCharset(XString& out);
  void put_PreferredCharset(const XString& name);
  /// New header fields go in front of the others.
  bool get_PrependHeaders();
  void put_PrependHeaders(bool on);
  /// Whether the e-mail came encrypted.
  bool get_ReceivedEncrypted();
  /// Whether the e-mail came signed.
  bool get_ReceivedSigned();
  /// Where answers go; empty: to the sender.
  void get_ReplyTo(XString& out);
  void put_ReplyTo(const XString& mailbox);
  /// Asks the reader's program to confirm that the e-mail was read.
  bool get_ReturnReceipt();
  void put_ReturnReceipt(bool on);
  /// `MailMan` encrypts the e-mail with the certificates of its recipients.
  bool get_SendEncrypted();
  void put_SendEncrypted(bool on);
  /// The same as `BounceAddress`; for received e-mails it also shows the field `Sender`.
  void get_Sender(XString& out);
  void put_Sender(const XString& address);
  /// `MailMan` signs the e-mail.
  bool get_SendSigned();
  void put_SendSigned(bool on);
  /// Whether all signatures of the received e-mail are valid. It does not say who signed: look at `GetSignedByCert`.
  bool get_SignaturesValid();
  /// The subject of the certificate that signed the received e-mail.
  void get_SignedBy(XString& out);
  /// `PKCS1-V1_5`, as at first, or `RSASSA-PSS`.
  void get_SigningAlg(XString& out);
  void put_SigningAlg(const XString& name);
  /// The hash of signatures. It is `sha1` at first: set `sha256`.
  void get_SigningHashAlg(XString& out);
  void put_SigningHashAlg(const XString& name);
  /// The size in bytes.
  int32_t get_Size();
  /// The subject.
  void get_Subject(XString& out);
  void put_Subject(const XString& text);
  /// The id of the e-mail on its POP3 server.
  void get_Uidl(XString& out);
  /// HTML that was unpacked names its pictures by relative paths, as at first.
  bool get_UnpackUseRelPaths();
  void put_UnpackUseRelPaths(bool on);

  /// Begins an empty e-mail.
  void Clear();

  // ---- Recipients and header fields: cls_email_headers.cpp ----

  /// Adds a recipient. `AddMultipleTo` takes a text such as `Ann <ann@example.com>`.
  bool AddTo(const XString& name, const XString& address);
  /// Adds a recipient of a copy.
  bool AddCC(const XString& name, const XString& address);
  /// Adds a hidden recipient.
  bool AddBcc(const XString& name, const XString& address);
  /// Adds recipients from a list with commas or semicolons.
  bool AddMultipleTo(const XString& list);
  /// Adds recipients of a copy from a list with commas.
  bool AddMultipleCC(const XString& list);
  /// Adds hidden recipients from a list with commas.
  bool AddMultipleBcc(const XString& list);
  /// Removes the recipients.
  void ClearTo();
  /// Removes the recipients of a copy.
  void ClearCC();
  /// Removes the hidden recipients.
  void ClearBcc();
  /// A recipient, such as `Ann <ann@example.com>`.
  bool GetTo(int32_t index, XString& out);
  /// The address of a recipient.
  bool GetToAddr(int32_t index, XString& out);
  /// The name of a recipient.
  bool GetToName(int32_t index, XString& out);
  /// A recipient of a copy, such as `Ann <ann@example.com>`.
  bool GetCC(int32_t index, XString& out);
  /// The address of a recipient of a copy.
  bool GetCcAddr(int32_t index, XString& out);
  /// The name of a recipient of a copy.
  bool GetCcName(int32_t index, XString& out);
  /// A hidden recipient, such as `Ann <ann@example.com>`.
  bool GetBcc(int32_t index, XString& out);
  /// The address of a hidden recipient.
  bool GetBccAddr(int32_t index, XString& out);
  /// The name of a hidden recipient.
  bool GetBccName(int32_t index, XString& out);
  /// Sets a header field, in place of those with the same name. Recipients get the e-mail only by `AddTo` and its like.
  void AddHeaderField(const XString& name, const XString& value);
  /// Adds a header field beside those with the same name.
  void AddHeaderField2(const XString& name, const XString& value);
  /// Removes a header field.
  void RemoveHeaderField(const XString& name);
  /// The value of a header field.
  bool GetHeaderField(const XString& name, XString& out);
  /// The name of a header field by its index.
  bool GetHeaderFieldName(int32_t index, XString& out);
  /// The value of a header field by its index.
  bool GetHeaderFieldValue(int32_t index, XString& out);
  /// The value of a header field as bytes in the given charset.
  bool GetMbHeaderField(const XString& name, const XString& charset, DataBuffer& out);
  /// Whether a header field fits a pattern, in which `*` stands for any characters.
  bool HasHeaderMatching(const XString& name, const XString& pattern, bool caseSensitive);
  /// Sets a header field of an attachment.
  void AddAttachmentHeader(int32_t index, const XString& name, const XString& value);
  /// A header field of an attachment.
  bool GetAttachmentHeader(int32_t index, const XString& name, XString& out);
  /// Sets a header field of a related item.
  void AddRelatedHeader(int32_t index, const XString& name, const XString& value);
  /// A header field of one of the bodies.
  bool GetAltHeaderField(int32_t index, const XString& name, XString& out);
  /// Bytes as they stand in a header field, in the encoding B.
  bool BEncodeBytes(const DataBuffer& bytes, const XString& charset, XString& out);
  /// A text as it stands in a header field, in the encoding B.
  bool BEncodeString(const XString& text, const XString& charset, XString& out);
  /// Bytes as they stand in a header field, in the encoding Q.
  bool QEncodeBytes(const DataBuffer& bytes, const XString& charset, XString& out);
  /// A text as it stands in a header field, in the encoding Q.
  bool QEncodeString(const XString& text, const XString& charset, XString& out);

  // ---- Bodies: cls_email_bodies.cpp ----

  /// Sets the body, with a type such as `text/plain`. An HTML body that stands alone goes.
  void SetTextBody(const XString& text, const XString& contentType);
  /// Sets the HTML body and keeps the text beside it.
  void SetHtmlBody(const XString& html);
  /// Sets the HTML body from bytes in the given charset.
  bool SetMbHtmlBody(const XString& charset, const DataBuffer& html);
  /// Sets the text body from bytes in the given charset.
  bool SetMbPlainTextBody(const XString& charset, const DataBuffer& text);
  /// Bytes become the body.
  bool SetBinaryBody(const DataBuffer& bytes, const XString& contentType, const XString& disposition,
                     const XString& filename);
  /// An EDIFACT message becomes the body.
  bool SetEdifactBody(const XString& message, const XString& name, const XString& filename, const XString& charset);
  /// Appends text to `Body`.
  void AppendToBody(const XString& text);
  /// The HTML body.
  bool GetHtmlBody(XString& out);
  /// The text body.
  bool GetPlainTextBody(XString& out);
  /// The HTML body as bytes in the given charset.
  bool GetMbHtmlBody(const XString& charset, DataBuffer& out);
  /// The text body as bytes in the given charset.
  bool GetMbPlainTextBody(const XString& charset, DataBuffer& out);
  /// Whether there is an HTML body.
  bool HasHtmlBody();
  /// Whether there is a text body.
  bool HasPlainTextBody();
  /// Adds a text body beside the HTML.
  bool AddPlainTextAlternativeBody(const XString& text);
  /// Adds an HTML body beside the text.
  bool AddHtmlAlternativeBody(const XString& html);
  /// Adds an invitation for calendars, with a method such as `REQUEST`.
  bool AddiCalendarAlternativeBody(const XString& calendar, const XString& method);
  /// One of the bodies that say the same.
  bool GetAlternativeBody(int32_t index, XString& out);
  /// Appends one of the bodies to a `BinData`.
  bool GetAlternativeBodyBd(int32_t index, ClsBinData* out);
  /// The body of a type such as `text/html`.
  bool GetAlternativeBodyByContentType(const XString& contentType, XString& out);
  /// The type of one of the bodies.
  bool GetAlternativeContentType(int32_t index, XString& out);
  /// Removes the HTML body.
  void RemoveHtmlAlternative();
  /// Removes the text body.
  void RemovePlainTextAlternative();
  /// The bytes of one of the parts with that content type, such as `image/png`.
  bool GetNthBinaryPartOfType(int32_t index, const XString& contentType, bool inlineOnly, bool excludeAttachments,
                              DataBuffer& out);
  /// The text of one of the parts with that content type, such as `text/html`.
  bool GetNthTextPartOfType(int32_t index, const XString& contentType, bool inlineOnly, bool excludeAttachments,
                            XString& out);
  /// The number of parts with that content type.
  int32_t GetNumPartsOfType(const XString& contentType, bool inlineOnly, bool excludeAttachments);

  // ---- Attachments, related items, attached messages: cls_email_attach.cpp, cls_email_save.cpp ----

  /// Attaches a file and gives the content type that its name tells.
  bool AddFileAttachment(const XString& path, XString& contentType);
  /// Attaches a file with a content type.
  bool AddFileAttachment2(const XString& path, const XString& contentType);
  /// Attaches bytes. The file name tells the content type.
  bool AddDataAttachment(const XString& filename, const DataBuffer& bytes);
  /// Attaches bytes with a content type.
  bool AddDataAttachment2(const XString& filename, const DataBuffer& bytes, const XString& contentType);
  /// Attaches the bytes of a `BinData`.
  bool AddAttachmentBd(const XString& filename, ClsBinData* bytes, const XString& contentType);
  /// Attaches a text in UTF-8.
  bool AddStringAttachment(const XString& filename, const XString& text);
  /// Attaches a text in the given charset.
  bool AddStringAttachment2(const XString& filename, const XString& text, const XString& charset);
  /// Adds a picture for the HTML body from a file and gives its id: write `<img src="cid:...">` with it.
  bool AddRelatedFile(const XString& path, XString& contentId);
  /// Adds a picture from a file under the name that stands in the HTML.
  bool AddRelatedFile2(const XString& path, const XString& nameInHtml);
  /// Adds a picture for the HTML body and gives its id: write `<img src="cid:...">` with it.
  bool AddRelatedData(const XString& filename, const DataBuffer& bytes, XString& contentId);
  /// Adds a picture under the name that stands in the HTML.
  bool AddRelatedData2(const DataBuffer& bytes, const XString& nameInHtml);
  /// Adds a picture for the HTML body from a `BinData` and gives its id: write `<img src="cid:...">` with it.
  bool AddRelatedBd(const XString& filename, ClsBinData* bytes, XString& contentId);
  /// Adds a picture from a `BinData` under the name that stands in the HTML.
  bool AddRelatedBd2(ClsBinData* bytes, const XString& nameInHtml);
  /// Adds a text, such as a style sheet, for the HTML body and gives its id.
  bool AddRelatedString(const XString& filename, const XString& text, const XString& charset, XString& contentId);
  /// Adds a text, such as a style sheet, under the name that stands in the HTML.
  bool AddRelatedString2(const XString& nameInHtml, const XString& text, const XString& charset);
  /// Removes all attachments.
  void DropAttachments();
  /// Removes an attachment.
  bool DropSingleAttachment(int32_t index);
  /// Removes a related item.
  void DropRelatedItem(int32_t index);
  /// Removes all related items, but for files that are only attached there.
  void DropRelatedItems();
  /// Leaves only the last part of the attachments' file names.
  void RemoveAttachmentPaths();
  /// Removes an attached e-mail.
  void RemoveAttachedMessage(int32_t index);
  /// Removes all attached e-mails.
  void RemoveAttachedMessages();
  /// The bytes of an attachment.
  bool GetAttachmentData(int32_t index, DataBuffer& out);
  /// Puts the bytes of an attachment into a `BinData`, in place of what it holds.
  bool GetAttachmentBd(int32_t index, ClsBinData* out);
  /// The text of an attachment in the given charset.
  bool GetAttachmentString(int32_t index, const XString& charset, XString& out);
  /// The text of an attachment, with line ends CR LF.
  bool GetAttachmentStringCrLf(int32_t index, const XString& charset, XString& out);
  /// The file name of an attachment.
  bool GetAttachmentFilename(int32_t index, XString& out);
  /// The content type of an attachment.
  bool GetAttachmentContentType(int32_t index, XString& out);
  /// The id of an attachment, if it has one.
  bool GetAttachmentContentID(int32_t index, XString& out);
  /// The size of an attachment in bytes; -1 when there is none.
  int32_t GetAttachmentSize(int32_t index);
  /// An attribute in a header field of an attachment.
  bool GetAttachmentAttr(int32_t index, const XString& field, const XString& attribute, XString& out);
  /// The charset that an attachment names.
  bool SetAttachmentCharset(int32_t index, const XString& charset);
  /// `attachment`, or `inline` for one that is shown in the text.
  bool SetAttachmentDisposition(int32_t index, const XString& disposition);
  /// Changes the file name of an attachment.
  bool SetAttachmentFilename(int32_t index, const XString& filename);
  /// The bytes of a related item.
  bool GetRelatedData(int32_t index, DataBuffer& out);
  /// The text of a related item in the given charset.
  bool GetRelatedString(int32_t index, const XString& charset, XString& out);
  /// The text of a related item, with line ends CR LF.
  bool GetRelatedStringCrLf(int32_t index, const XString& charset, XString& out);
  /// The file name of a related item.
  bool GetRelatedFilename(int32_t index, XString& out);
  /// The content type of a related item.
  bool GetRelatedContentType(int32_t index, XString& out);
  /// The id of a related item.
  bool GetRelatedContentID(int32_t index, XString& out);
  /// The name under which the HTML body shows a related item.
  bool GetRelatedContentLocation(int32_t index, XString& out);
  /// An attribute in a header field of a related item.
  bool GetRelatedAttr(int32_t index, const XString& field, const XString& attribute, XString& out);
  /// Changes the file name of a related item.
  bool SetRelatedFilename(int32_t index, const XString& filename);
  /// Saves an attachment into a folder.
  bool SaveAttachedFile(int32_t index, const XString& directory);
  /// Saves all attachments into a folder. Older files of the same name are replaced, unless `OverwriteExisting` is off.
  bool SaveAllAttachments(const XString& directory);
  /// Saves a related item into a folder.
  bool SaveRelatedItem(int32_t index, const XString& directory);
  /// Attaches another e-mail, from its MIME bytes.
  bool AttachMessage(const DataBuffer& mime);
  /// An e-mail that is attached.
  ClsEmail* GetAttachedMessage(int32_t index);
  /// An attribute in a header field of an attached e-mail.
  bool GetAttachedMessageAttr(int32_t index, const XString& field, const XString& attribute, XString& out);
  /// The file name of an attached e-mail.
  bool GetAttachedMessageFilename(int32_t index, XString& out);
  /// An e-mail of a digest.
  ClsEmail* GetDigest(int32_t index);

  // ---- Loading and saving: cls_email_load.cpp ----

  /// Loads an e-mail from a file, or from MIME text.
  bool LoadEml(const XString& pathOrMime);
  /// Loads an e-mail from an XML file.
  bool LoadXml(const XString& path);
  /// Loads an e-mail from XML text.
  bool LoadXmlString(const XString& xml);
  /// Loads an e-mail from XML text.
  bool SetFromXmlText(const XString& xml);
  /// Loads an e-mail from MIME text.
  bool SetFromMimeText(const XString& mime);
  /// Loads an e-mail from a `StringBuilder` with MIME text.
  bool SetFromMimeSb(ClsStringBuilder* mime);
  /// Loads an e-mail from MIME bytes.
  bool SetFromMimeBytes(const DataBuffer& mime);
  /// Loads an e-mail from MIME bytes in the given charset.
  bool SetFromMimeBytes2(const DataBuffer& mime, const XString& charset);
  /// Loads an e-mail from a `BinData` with MIME bytes.
  bool SetFromMimeBd(ClsBinData* mime);
  /// The whole e-mail as MIME text, which may be written to a file in UTF-8.
  bool GetMime(XString& out);
  /// Appends the whole e-mail to a `StringBuilder`, as MIME.
  bool GetMimeSb(ClsStringBuilder* out);
  /// Appends the whole e-mail to a `BinData`, as MIME.
  bool GetMimeBd(ClsBinData* out);
  /// The whole e-mail as MIME bytes.
  bool GetMimeBinary(DataBuffer& out);
  /// Saves the e-mail to a file, as MIME.
  bool SaveEml(const XString& path);
  /// The whole e-mail as XML. A signature of S/MIME beside the text is not in it: keep signed e-mails as MIME.
  bool GetXml(XString& out);
  /// Saves the e-mail to a file, as XML.
  bool SaveXml(const XString& path);
  /// The bytes of any file.
  bool GetFileContent(const XString& path, DataBuffer& out);
  /// Writes the HTML body with its pictures to a web archive and gives its path; an empty path: a temporary file.
  bool CreateTempMht(const XString& path, XString& pathOut);

  // ---- Certificates: cls_email_certs.cpp ----

  /// Adds a certificate for which the e-mail will be encrypted.
  bool AddEncryptCert(ClsCert* cert);
  /// Forgets the certificates of `AddEncryptCert`.
  void ClearEncryptCerts();
  /// The only certificate for which the e-mail will be encrypted.
  bool SetEncryptCert(ClsCert* cert);
  /// The first certificate for which the e-mail will be encrypted.
  ClsCert* GetEncryptCert();
  /// The certificate for which the received e-mail was encrypted.
  ClsCert* GetEncryptedByCert();
  /// The certificate that signed the received e-mail. Compare it with `From`: nobody else does.
  ClsCert* GetSignedByCert();
  /// The certificate that signed the received e-mail, with its issuers.
  ClsCertChain* GetSignedByCertChain();
  /// The certificate with its key that will sign the e-mail.
  bool SetSigningCert(ClsCert* cert);
  /// A certificate and its key that will sign the e-mail.
  bool SetSigningCert2(ClsCert* cert, ClsPrivateKey* key);
  /// The certificate that will sign the e-mail.
  ClsCert* GetSigningCert();
  /// The certificate with its key for decrypting. Give it before the e-mail is loaded.
  bool SetDecryptCert(ClsCert* cert);
  /// A certificate and its key for decrypting. Give them before the e-mail is loaded.
  bool SetDecryptCert2(ClsCert* cert, ClsPrivateKey* key);
  /// Certificates and keys for decrypting, from the bytes of a PFX file. Give them before the e-mail is loaded.
  bool AddPfxSourceData(const DataBuffer& pfx, const XString& password);
  /// Certificates and keys for decrypting, from a PFX file. Give them before the e-mail is loaded.
  bool AddPfxSourceFile(const XString& path, const XString& password);
  /// Uses the certificates and keys of a vault for decrypting.
  bool UseCertVault(ClsXmlCertVault* vault);
  /// The certificate that has issued another one, among those that the object knows.
  ClsCert* FindIssuer(ClsCert* cert);
  /// Encrypts all bodies with a password, in a form that only `AesDecrypt` reads.
  bool AesEncrypt(const XString& password);
  /// Decrypts what `AesEncrypt` has encrypted.
  bool AesDecrypt(const XString& password);

  // ---- What is made from an e-mail: cls_email_derived.cpp ----

  /// A copy of the e-mail.
  ClsEmail* Clone();
  /// Makes an e-mail that forwards this one.
  ClsEmail* CreateForward();
  /// Makes an answer to this e-mail, for its sender (`From`), and not for the address in `ReplyTo`.
  ClsEmail* CreateReply();
  /// Makes a report that the e-mail was delivered or not, with fields in XML.
  ClsEmail* CreateDsn(const XString& explanation, const XString& fieldsXml, bool headersOnly);
  /// Makes a confirmation that the e-mail was read, with fields in XML.
  ClsEmail* CreateMdn(const XString& explanation, const XString& fieldsXml, bool headersOnly);
  /// A field of a report about delivery, such as `Status`.
  bool GetDeliveryStatusInfo(const XString& field, XString& out);
  /// The recipients that a report about delivery speaks of.
  ClsStringArray* GetDsnFinalRecipients();
  /// A part of a report, such as one about delivery.
  bool GetReport(int32_t index, XString& out);
  /// Whether the e-mail is a report, such as one about delivery.
  bool IsMultipartReport();
  /// Wherever the pattern stands in bodies, names, addresses and fields, the replacement will stand in what is sent, but
  /// not within attached files. The e-mail itself stays as it is.
  bool SetReplacePattern(const XString& pattern, const XString& replacement);
  /// A pattern of `SetReplacePattern` by its index.
  bool GetReplacePattern(int32_t index, XString& out);
  /// The same as `GetReplacePattern`. `GetReplaceString2` gives what replaces it.
  bool GetReplaceString(int32_t index, XString& out);
  /// What replaces a pattern.
  bool GetReplaceString2(const XString& pattern, XString& out);
  /// A fingerprint that stays the same on all ways of the e-mail. `fold` makes it shorter.
  bool ComputeGlobalKey2(const XString& encoding, bool fold, XString& out);
  /// The UID on the IMAP server; -1 when it is not known.
  int32_t GetImapUid();
  /// Whether another e-mail has the same `Uidl`.
  bool UidlEquals(ClsEmail* other);
  /// A new name for a file, ending in `.eml`.
  bool GenerateFilename(XString& out);
  /// The date.
  ClsDateTime* GetDt();
  /// Sets the date.
  bool SetDt(ClsDateTime* time);

  // ---- Unpacking: cls_email_unpack.cpp ----

  /// Writes the HTML body to a file and its pictures into a folder beside it.
  bool UnpackHtml(const XString& directory, const XString& htmlFilename, const XString& partsDirectory);
  /// Unpacks the HTML body and its pictures into a folder, for a web page. `prefix` begins the names of the files,
  /// `urlPath` the links to them.
  bool AspUnpack(const XString& prefix, const XString& directory, const XString& urlPath, bool cleanFiles);
  /// The same as `AspUnpack`, but gives the HTML in place of writing it.
  bool AspUnpack2(const XString& prefix, const XString& directory, const XString& urlPath, bool cleanFiles,
                  DataBuffer& out);
  /// `FixRelated` moves attachments that the HTML body shows to its related items.
  bool ApplyFixups(const XString& names);
  /// Replaces all attachments by one Zip archive.
  bool ZipAttachments(const XString& zipFilename);
  /// Replaces attached Zip archives by the files in them. Archives that would become more than 100 times larger stay,
  /// if that is more than 64 MB.
  bool UnzipAttachments();
  /// Takes out of the HTML body what is there to deceive filters.
  void UnSpamify();
  /// The hosts to which the HTML body links.
  ClsStringArray* GetLinkedDomains();

  // ---- For other classes. The caller holds the lock, except where it is said. ----

  Email2* getEmail2() { return m_email.get(); }  // null when the object has none; it stays here
  bool isPart() {                                // takes the lock
    return look([](const Email2& email) { return email.isPart(); });
  }
  std::string getPop3Account() {  // empty for one from elsewhere; takes the lock
    return look([](const Email2& email) { return email.common().m_pop3Account; });
  }
  bool refusePart(LogBase& log);  // true, with the reason in the log, when only a part is here; takes the lock
  void emailRemoveHeaderField(const char* name);
  bool addHeaderFieldUtf8(const char* name, const char* value, LogBase& log);  // replaces one of that name
  bool getHeaderFieldUtf8(const char* name, StringBuffer& out, LogBase& log);  // appends; takes the lock
  bool getHeaderFieldNoLog(const char* name, StringBuffer& out);               // the same
  bool getHeaderFieldX(const char* name, XString& out, LogBase& log);          // replaces; takes the lock
  bool getToNoLog(int32_t index, StringBuffer& out);
  bool addRecipientList(const XString& list, int32_t kind, LogBase& log);
  void getAllRecipientAddresses(ExtPtrArraySb& out, LogBase& log);  // these two replace the patterns; take the lock
  void getSmtpReversePath(StringBuffer& out, LogBase& log);
  bool choseFileDistList();  // false: it came with a loaded message
  bool hasReplacePatterns() const { return m_replacePatterns.getSize() > 0; }

  // All bodies are UTF-8, with CR LF.
  bool addAlternativeBodyDb(DataBuffer& body, bool isText, const char* contentType, LogBase& log);  // takes the lock
  bool getHtmlBodyUtf8(StringBuffer& out, LogBase& log);                                            // appends
  bool getPlainTextBodyInCharset(const char* charset, DataBuffer& out, LogBase& log);               // replaces
  void getBodyUtf8(StringBuffer& out, LogBase& log);
  bool getAlternativeBodyByContentType(const char* contentType, StringBuffer& out, LogBase& log);
  bool setMbTextBody(const char* charset, const DataBuffer& bytes, const char* contentType, LogBase& log);
  bool hasPlainTextBodyLoose(LogBase& log);

  bool addRelatedByLocation(const DataBuffer& bytes, const XString& filename, LogBase& log, uint32_t codePage = 0);
  bool addRelatedData(const XString& filename, const DataBuffer& bytes, StringBuffer& contentId, LogBase& log,
                      uint32_t codePage = 0);
  bool getRelatedData(int32_t index, DataBuffer& out, LogBase& log);
  bool setRelatedFilename(int32_t index, const XString& filename, LogBase& log);  // takes the lock
  bool getAttachmentData(int32_t index, DataBuffer& out, StringBuffer& contentType, LogBase& log);
  bool getAttachmentFilename(int32_t index, XString& out, LogBase& log);
  int32_t getAttachmentSize(int32_t index, LogBase& log);
  bool getAttachmentString(int32_t index, const char* charset, bool crlf, XString& out, LogBase& log);
  bool saveAttachmentToDir(int32_t index, const XString& directory, LogBase& log);  // never outside of it

  // The message as it is sent; null for no prefix of fields to leave out. Appends.
  bool getMimeText(DataBuffer& out, MailForm form, LogBase& log);
  bool convertFromCharset(DataBuffer& mime, XString& out, LogBase& log);      // empties the bytes
  bool getEmailAsXml(bool withDeclaration, StringBuffer& out, LogBase& log);  // takes the lock
  int32_t estimateSendSize();                                                 // takes the lock
  ClsEmail* cloneEmail(LogBase& log);
  ClsEmail* createAnswer(Email2::Part content) const;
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
  void putEmailDate(const TolvaneSysTime& time);
  void putLocalDate(const TolvaneSysTime& time);
  void getSubjectUtf8(StringBuffer& out);
  void getFromUtf8(StringBuffer& out);
  void getFromNameUtf8(StringBuffer& out);
  void getUidlUtf8(StringBuffer& out);

  // What the mail clients need to sign and encrypt. They hold the lock.
  struct SecuritySettings {
    NamedAlgorithm cryptAlg = kCipherAes;
    int32_t keyLength = 128;
    NamedAlgorithm signingHash = kHashSha1;
    bool usePss = false;
    bool useOaep = false;
    NamedAlgorithm oaepHash = kHashSha256;
    NamedAlgorithm oaepMgfHash = kHashSha1;
  };
  const SecuritySettings& securitySettings() const { return m_security; }

 private:
  // The e-mail, and lists of its parts. A script that asks for one part after the other finds the list that was made
  // for the first; whoever gets at the e-mail to change it makes an end of them.
  class HeldEmail {
   public:
    using List = std::vector<Email2*>;
    explicit HeldEmail(Email2::Part email) : m_part(std::move(email)) {}
    void operator=(Email2::Part email) {
      savedFiles.clear();
      m_lists.clear();
      m_part = std::move(email);
    }
    explicit operator bool() const { return m_part != nullptr; }
    const Email2& view() const { return *m_part; }
    int64_t getAllocatedSize() const {
      return m_part ? int64_t(sizeof(Email2) + m_part->received().text.size()) + m_part->getAllocatedSize() : 0;
    }

    Email2* get() {
      m_lists.clear();
      return m_part.get();
    }
    Email2& operator*() { return *get(); }
    Email2* operator->() { return get(); }

    // `make` gets the e-mail. Lists that a script has just asked for stay, up to a few.
    template <class Make>
    List& list(std::string_view name, Make make) {
      constexpr size_t kMost = 8;
      for (auto& [known, parts] : m_lists) {
        if (known == name) return parts;
      }
      if (m_lists.size() == kMost) m_lists.clear();
      return m_lists.emplace_back(name, make(view())).second;
    }
    // For changes that are known to leave a list as it is.
    Email2::Part extractFile(const Email2& part) { return m_part->extractFile(part); }
    void dropListsBut(std::string_view name) {
      std::erase_if(m_lists, [name](const auto& each) { return each.first != name; });
    }

    TextMap<const Email2*> savedFiles;  // by their paths, so that no part takes the place of another

   private:
    Email2::Part m_part;
    std::vector<std::pair<std::string, List>> m_lists;
  };

  // The e-mail is there unless memory ran out. These begin a method that needs it, and do nothing without it. `use`
  // gets the e-mail, a const one if it only reads, and the log.
  bool checkEmail(LogBase& log);  // logs the error
  template <class Use, class... Log>
  auto passEmail(Use& use, Log&... log) {
    if constexpr (std::is_invocable_v<Use&, const Email2&, Log&...>) {
      return use(m_email.view(), log...);
    } else {
      const SizeNote size(*this);
      return use(*m_email, log...);
    }
  }
  template <class Use, class Result = std::invoke_result_t<Use, Email2&, LogBase&>>
  Result run(const char* method, Use use) {
    MethodFrame frame(*this, method);
    if (!checkEmail(frame.log)) return Result();
    return frame.done(passEmail(use, frame.log));
  }
  template <class Use, class Result = std::invoke_result_t<Use, Email2&, LogBase&>>
  Result runQuietly(const char* method, Use use) {  // the log doesn't tell how it ended
    MethodFrame frame(*this, method);
    frame.quiet();
    if (!checkEmail(frame.log)) return Result();
    return passEmail(use, frame.log);
  }
  template <class Use, class Result = std::invoke_result_t<Use, Email2&>>
  Result look(Use use) {  // without a log
    const CritSecExitor lock(this);
    if (!m_email) return Result();
    return passEmail(use);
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
    return runQuietly(method, [&](const Email2& email, LogBase& log) {
      StringBuffer text;
      return use(email, text, log) && out.takeUtf8Sb(text);
    });
  }
  template <class Use>
  void lookText(XString& out, Use use) {
    StringBuffer text;
    look([&](const Email2& email) { use(email, text); });
    out.takeUtf8Sb(text);
  }

  // The methods that name a part by its index. They use the lists, and see to it that these stay right.
  template <class Use, class Result = std::invoke_result_t<Use, LogBase&>>
  Result ask(const char* method, bool quietly, Use use) {
    const auto withoutEmail = [&](const Email2&, LogBase& log) { return use(log); };
    if constexpr (std::is_void_v<Result>) {
      runQuietly(method, withoutEmail);
    } else {
      return quietly ? runQuietly(method, withoutEmail) : run(method, withoutEmail);
    }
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
    ~SizeNote() { email.m_heapBytes = email.m_email.getAllocatedSize(); }
    ClsEmail& email;
  };

  // A method that replaces the e-mail; `use` gets the log.
  template <class Use>
  bool load(const char* method, Use use) {
    MethodFrame frame(*this, method);
    return frame.done(use(frame.log));
  }
  bool take(Email2::Part email);  // in place of the present one; false for null
  bool takeXml(std::string_view xml, LogBase& log);
  bool addRecipient(const char* method, int kind, const XString& name, const XString& address);
  bool addRecipients(const char* method, int kind, const XString& list);
  bool getRecipient(const char* method, int kind, int32_t index, XString& out);
  bool getRecipientPart(int kind, int32_t index, StringBuffer _qxEmailAddress::*part, XString& out);
  bool addField(const char* name, const char* value, bool further, LogBase& log);
  bool getPartAttribute(const Email2* part, const XString& field, const XString& attribute, StringBuffer& out,
                        LogBase& log);
  StringPair* findReplacePattern(std::string_view pattern, int* index = nullptr) const;  // null for none

  const char* typeOfNewBody(std::string_view text, LogBase& log);
  void replaceShownBody(Email2& email, const XString& text, LogBase& log);
  bool addHtmlAlternative(Email2& email, DataBuffer& body, LogBase& log);  // beside the text
  // Null when there is none; the first two log the error.
  Email2* attachmentAt(int32_t index, LogBase& log);
  Email2* relatedItemAt(int32_t index, LogBase& log);
  const Email2* attachedMessageAt(int32_t index) { return partAt(attachedMessages(), index); }
  const Email2* alternativeAt(int32_t index) { return partAt(alternatives(), index); }
  static Email2* partAt(const HeldEmail::List& list, int32_t index) {
    return index >= 0 && size_t(index) < list.size() ? list[size_t(index)] : nullptr;
  }
  HeldEmail::List& alternatives();
  HeldEmail::List& attachments();
  HeldEmail::List& relatedItems();
  HeldEmail::List& attachedMessages();
  HeldEmail::List& digests();
  HeldEmail::List& partsOfType(const XString& contentType, bool inlineOnly, bool excludeAttachments);
  // After a change of that part; these keep the list in which it stands.
  void noteChangeOfAttachment(const Email2& part);
  void noteChangeOfRelatedItem();
  void dropFrom(HeldEmail::List& list, const char* name, int32_t index);
  bool getRelatedText(int32_t index, const XString& charset, bool crlf, XString& out);
  bool uudecodeBodyIfNeeded(const Email2& part, DataBuffer& out, bool& wasUuencoded, LogBase& log);
  bool saveAttachment(Email2& part, const XString& directory, LogBase& log);
  bool savePart(Email2& part, const DataBuffer& bytes, const std::string& name, const char* otherName,
                const XString& directory, LogBase& log);
  bool unpackForWeb(const char* method, const XString& prefix, const XString& directory, const XString& urlPath,
                    bool cleanFiles, DataBuffer* out);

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

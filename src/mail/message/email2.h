// An e-mail as mail programs think of it: a sender, recipients, bodies, the images of the HTML body, attachments.
// Inside it is a tree of parts; the root is the message, and every part is an Email2 too.
//
//   Ref<_qxEmailCommon> common(new _qxEmailCommon);
//   Email2::Part email = Email2::createNewEmail(*common, log);
//   email->addRecipient(Email2::kTo, "Joe", "joe@example.com", log);
//   email->setBody(html, true, "text/html", nullptr, log);
//   email->addDataAttachment("a.pdf", nullptr, 0, bytes, nullptr, log);
//   email->assembleMimeBodyDb(out, nullptr, log);
//
// Texts are UTF-8 inside, and are sent in the charset of the e-mail, which all parts share. Names, addresses, file
// names and field values can't add a line, a recipient or a parameter, whether they come from a script or from a mail.
//
// The content of a signed part, and what a message of this tree encloses, keeps the bytes in which it came as long as
// nobody changes it. Names of fields, types and encodings are compared in any letter case. One thread at a time may use
// an e-mail; parts lie where they are until they are taken out.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/bytes/data_buffer.h"
#include "core/lists/arrays.h"
#include "core/object/ref.h"
#include "mail/message/email_filter.h"
#include "mail/mime/content_type.h"
#include "mail/mime/email_address.h"
#include "mail/mime/mime_header.h"
#include "mail/mime/received_text.h"
#include "pki/x509/certificate.h"
#include "text/charset.h"
#include "text/sys_time.h"

namespace tolvane {

class LogBase;
class MimeMessage2;
class ShownItems;
class SystemCerts;
class TreeNode;
class _qxCrypt;
class _qxIoParams;
class _qxOutput;
class _qxSymSettings;
struct EnvelopeOptions;
struct SignatureOptions;
struct UnwrapInfo;

// What all parts of one e-mail have in common.
class _qxEmailCommon : public RefCountedObject {
 public:
  void copyCommonFrom(const _qxEmailCommon& other);
  void copyWishesFrom(const _qxEmailCommon& other);  // what a script has set, and no message says
  void forgetHowItCame();
  uint32_t codePage() const { return uint32_t(m_charset.getCodePage()); }  // 0 as long as there is no charset

  _qxCharset m_charset;             // of the texts and the header fields
  StringBuffer m_preferredCharset;  // for when one has to be chosen
  int32_t m_pop3MessageNumber = -1;
  std::string m_pop3Account;        // in whose mailbox it has its UIDL; empty: unknown
  bool m_overwriteExisting = true;  // files, when attachments are saved

  // How the e-mail came. These tell what was found, not whom to trust.
  bool m_receivedSecure = false;  // it was signed or encrypted
  bool m_signaturesValid = false;
  bool m_decrypted = false;
  int32_t m_numPartsSigned = 0;
  int32_t m_numPartsEncrypted = 0;
  std::vector<Ref<Certificate>> m_signerCerts, m_decryptCerts;

  // Whether the script named the file of addresses, or somebody who has sent us a message.
  bool m_choseFileDistList = false;

  // For sending. Without them they are sought by address.
  Ref<Certificate> m_signingCert;
  std::vector<Ref<Certificate>> m_encryptCerts;
};

// Who gets to see a message. What was received and not changed is written byte for byte.
enum class MailForm {
  Message,  // its receivers: no hidden recipients, and no fields of our own
  Sent,     // the same, through servers that know nothing but short lines of ASCII
  Text,     // the script: no hidden recipients
  Mailbox,  // its owner, in a mailbox. What came encrypted stays so.
  Draft     // this module, which will send it some day
};

class Email2 : public NonRefCountedObj, public ExpressionTermSource {
 public:
  using Part = std::unique_ptr<Email2>;  // null when memory runs out, or for the reason in the log
  enum RecipientKind { kTo = 1, kCc = 2, kBcc = 3 };
  enum EnclosureKind { kMixed = 1, kAlternative = 2, kRelated = 3, kDigest = 4, kReport = 5 };

  static Part createNewEmail(_qxEmailCommon& common,
                             LogBase& log);           // an empty text, with the fields that every mail has
  static Part createNewPart(_qxEmailCommon& common);  // without any field
  ~Email2() override;
  uint32_t getAllocatedSize() override;

  _qxEmailCommon& common() const { return *m_common; }

  // ---- Loading: email2_load.cpp. What can be read is read. ----

  // With `unwrap` the signed and encrypted layers are taken off, and the common object tells about them.
  static Part createFromMimeText(_qxEmailCommon& common, std::string_view text, bool unwrap, SystemCerts& certs,
                                 LogBase& log);  // a string: what isn't ASCII in it is UTF-8
  static Part createFromMimeDb(_qxEmailCommon& common, std::string_view bytes, bool unwrap, bool isUtf8,
                               SystemCerts& certs, LogBase& log);
  static Part createFromPop3(_qxEmailCommon& common, std::string_view bytes, bool unwrap, SystemCerts& certs,
                             LogBase& log);  // as RETR gives it
  static Part createFromMimeObject(_qxEmailCommon& common, MimeMessage2& mime, bool mayEmpty, bool unwrap,
                                   SystemCerts& certs, LogBase& log);  // mayEmpty: fields and bodies may move out
  // The fields by which this module steers itself. None may come from a server: call it before adding any.
  void removeControlFields();
  // What was changed so far is how the e-mail is read, and nothing that the script wants.
  void acceptChanges() { settle(m_received); }
  // Whether a server has the rest: this is a header, or lacks its attachments. Sent on, it would pass for the whole.
  bool isPart() const;
  void fixRelated(LogBase& log);  // attachments that the HTML body shows become related items

  // ---- Writing: email2_write.cpp, email2_xml.cpp ----

  // The whole message, such that every server passes it on.
  bool assembleMimeBody(_qxOutput& out, MailForm form, _qxIoParams& io, LogBase& log);
  bool assembleMimeBodyDb(DataBuffer& out, MailForm form, LogBase& log);  // appends
  void chooseTransferEncodings(LogBase& log);  // such that every server passes the texts on; changes the e-mail
  void getHeaderText(StringBuffer& out, LogBase& log) const;  // appends; a line end after each field
  bool getEmailXmlText(bool withDeclaration, StringBuffer& out, LogBase& log);
  bool getEmailXml(TreeNode& element, LogBase& log) const;  // fills a "mime_message" element
  int64_t getEmailSize(LogBase& log) const;                 // near enough; of a header alone, what the server said
  int64_t getSendSizeEstimate() const;

  // ---- Charset: email2_charset.cpp ----

  // Call it for each text that goes into the e-mail. Takes another charset when the present one lacks a character.
  void chooseCharsetIfNecessary(std::string_view utf8, LogBase& log);
  void applyCharset(LogBase& log);  // to all texts, after a change
  static bool useQEncoding(uint32_t codePage);

  // ---- Copies: email2_clone.cpp ----

  // Everything, with a common object of its own. With shared bodies the copy needs this e-mail to stay as it is.
  Part clone_v3(bool shareBodies, LogBase& log) const;
  Part cloneAndReplace(bool shareBodies, const ExtPtrArray& patterns, LogBase& log) const;
  Part cloneToMht2(std::string_view html, LogBase& log) const;  // with an HTML body, and only what that shows
  void convertToForward(LogBase& log);
  void convertToReply(LogBase& log);
  // StringPairs, in bodies, in names and addresses, and in fields that people have filled in.
  void replaceStrings(const ExtPtrArray& patterns, LogBase& log);
  static void applyReplacePatterns(const ExtPtrArray& patterns, StringBuffer& text);

  // ---- Signing and encrypting: email2_smime.cpp. Each makes the message to be sent in place of this one. ----

  // The digest is that of setMicalg, the file name that of the signature. Null without a certificate that has its key.
  Part createMultipartSigned(const SignatureOptions& options, const char* filename, SystemCerts& certs, LogBase& log);
  Part createSignedData(const SignatureOptions& options, const char* filename, SystemCerts& certs, LogBase& log);
  Part createPkcs7Mime(const EnvelopeOptions& options, const char* filename, SystemCerts& certs, LogBase& log);
  // Every body, in place. After a failure some are changed.
  bool symmetricEncryptBodies(_qxCrypt& cipher, _qxSymSettings& settings, LogBase& log);
  bool symmetricDecryptBodies(_qxCrypt& cipher, _qxSymSettings& settings, LogBase& log);
  bool getReceivedSigned() const;  // also when the layers are still there
  bool getReceivedEncrypted() const;

  // ---- Sender and date: email2_fields.cpp. What gives a text appends it. ----

  const _qxEmailAddress& from() const { return m_from; }
  void getFromAddress(StringBuffer& out) const { out.append(m_from.m_address.view()); }
  void getFromText(StringBuffer& out, LogBase& log) const;  // name and address, for people to read
  void getFromName(StringBuffer& out, LogBase& log) const;
  void setFromAddress(const char* address, LogBase& log);  // only with an "@"
  void setFromText(const char* mailbox, LogBase& log);
  void setFromName(const char* name, LogBase& log);
  void setReplyTo(const char* mailboxes, LogBase& log);            // what is no mailbox removes the field
  void getSmtpReversePath(StringBuffer& out, LogBase& log) const;  // replaces what out holds

  const TolvaneSysTime& getDate() const { return m_date; }
  void setDate(const char* rfc822, LogBase& log);
  void setDateNow(LogBase& log);
  void refreshDate(LogBase& log);  // when it is sent, unless the date was chosen

  // How it shall be sent. It stands in the head, so that it stays with a draft in files, bundles and XML.
  bool isToBeSigned() const { return m_header.valueOf(kSendSigned) == "YES"; }
  bool isToBeEncrypted() const { return m_header.valueOf(kSendEncrypted) == "YES"; }
  void setToBeSigned(bool on) { setWish(kSendSigned, on); }
  void setToBeEncrypted(bool on) { setWish(kSendEncrypted, on); }
  void copyWishesFrom(const Email2& other);  // what a script has set, and no message takes back

  // ---- Recipients: email2_recipients.cpp ----

  // False for what is no address.
  bool addRecipient(int kind, const char* name, const char* address, LogBase& log);
  int addMultipleRecipients(int kind, const char* list, LogBase& log);  // how many were added
  void clearRecipients(int kind);
  void removeBccHeader() { m_header.removeField("bcc", true); }
  void copyRecipientsFrom(const Email2& other, LogBase& log);  // adds them
  int getNumRecipients(int kind) const { return recipients(kind).getSize(); }
  const _qxEmailAddress* getRecipient(int kind, int index) const;
  bool getRecipientFull(int kind, int index, StringBuffer& out, LogBase& log) const;  // appends; name and address
  // Adds each address once, after the patterns were replaced in it. The first one adds those of all kinds.
  bool getAllRecipientAddressesA(ExtPtrArraySb& out, const ExtPtrArray& patterns, LogBase& log) const;
  bool getAllRecipientAddressesA(int kind, ExtPtrArraySb& out, const ExtPtrArray& patterns, LogBase& log) const;

  // ---- Header: email2_fields.cpp. The sender, the date and what is said of the content change with their fields. ----

  const MimeHeader& header() const { return m_header; }
  std::string_view getSubject() const { return m_header.valueOf("Subject"); }
  void setHeaderField(const char* name, const char* value, bool atFront, LogBase& log);  // keeps an empty one
  void addHeaderField(const char* name, const char* value, bool atFront, LogBase& log);  // a further one, mostly
  bool canHaveType(const char* value, LogBase& log) const;
  void removeHeaderField(const char* name);  // all of that name

  // ---- What is said of the content: email2_fields.cpp ----

  const _qxContentType& contentType() const { return m_contentType; }
  const char* getContentType() const { return m_contentType.m_contentType.getString(); }  // in small letters
  const char* getNameParam() const { return m_contentType.m_name.getString(); }
  const char* getMicalg() const { return m_contentType.m_micalg.getString(); }
  const char* getTransferEncoding() const { return m_transferEncoding.getString(); }
  const char* getDisposition() const { return m_disposition.getString(); }
  const char* getFilename() const { return m_filename.getString(); }
  const char* getContentId() const { return m_contentId.getString(); }  // with its brackets
  void getPartFilename(StringBuffer& out, LogBase& log) const;          // replaces; a made-up name when there is none
  static bool getExtensionForContentType(std::string_view type, StringBuffer& out);  // appends

  struct TypeChange {  // null leaves out a parameter; without a type the present one stays
    const char *type = nullptr, *name = nullptr, *protocol = nullptr, *micalg = nullptr, *boundary = nullptr,
               *smimeType = nullptr, *typeParam = nullptr;
    uint32_t codePage = 0;  // becomes that of the e-mail
  };
  void setContentType(const TypeChange& change, LogBase& log);  // drops all other parameters
  void setMicalg(const char* micalg, LogBase& log);
  void setTransferEncoding(const char* encoding, LogBase& log);
  void setTransferEncodingTree(const char* encoding, LogBase& log);  // of this part and the texts below it
  void setDisposition(const char* disposition, LogBase& log);
  void setDispositionAndFilename(const char* disposition, const char* filename, LogBase& log);
  void setFilename(const char* filename, LogBase& log);
  void removeAttachmentPaths(LogBase& log);  // the directories in all file names
  void setContentId(const char* contentId, LogBase& log);
  void setAttachmentCodePage(uint32_t codePage, LogBase& log);  // of a text that came as a file
  uint32_t getAttachmentCodePage() const { return m_attachmentCodePage; }

  // ---- Identifiers: email2_names.cpp ----

  bool generateMessageId(LogBase& log);
  bool generateContentId(LogBase& log);
  static void makeEmlFilename(const TolvaneSysTime& date,
                              StringBuffer& out);  // appends a name that no other e-mail has
  void generateEmlFilename(StringBuffer& out) const { makeEmlFilename(m_date, out); }

  // ---- Bodies: email2_body.cpp, email2_build.cpp. The bytes are moved in. ----

  // Replaces the body of that type, or adds one. `placed`, which may be null, gets the part that holds it.
  bool setBody(DataBuffer& body, bool isText, const char* type, Email2** placed, LogBase& log);
  bool addAlternativeBody(DataBuffer& body, bool isText, const char* type, Email2** placed, LogBase& log);
  void moveMtMixedPlainTextToAlt(LogBase& log);  // before an HTML body is added beside a text
  void removeAlternative(const char* type, LogBase& log);
  static Part createCalendarAlternative(_qxEmailCommon& common, DataBuffer& body, const char* method, uint32_t codePage,
                                        LogBase& log);
  bool addCalendarAlternative(Part part, const char* replacedType, LogBase& log);
  void unSpamify(LogBase& log);

  // Reading them: email2_parts.cpp.
  bool getHtmlBody(StringBuffer& out, LogBase& log) const;  // appends
  bool getPlainTextBody(StringBuffer& out, LogBase& log) const;
  bool hasPlainTextBody() const { return hasBodyOfType("text/plain"); }
  std::string_view getEffectiveBodyData() const;  // the main text, in place; nothing when there is none
  Email2* getShownBody();                         // the HTML body, or else the main text; null when there is none

  std::vector<Email2*> getAlternatives() const;  // the bodies that say the same
  Email2* getAlternativePart(int index) const;
  // What goes on with a body. Some programs, and phones, cut it in two where it shows a file.
  std::vector<Email2*> getRestOfBody(const Email2& body) const;
  int indexOfAlternative(std::string_view type) const;  // -1 for none
  Email2* getHtmlAlternative() const { return getAlternativePart(indexOfAlternative("text/html")); }
  Email2* getPlainTextAlternative() const { return getAlternativePart(indexOfAlternative("text/plain")); }

  // ---- Related items, such as the images of the HTML body: email2_build.cpp, email2_parts.cpp ----

  // Named by a location, or by a new Content-ID. A null type is that of the name; the other form reads the file.
  static Part createRelatedByLocation(_qxEmailCommon& common, const char* name, const DataBuffer& bytes, LogBase& log);
  static Part createRelatedWithContentId(_qxEmailCommon& common, const char* name, const char* type,
                                         const DataBuffer& bytes, LogBase& log);
  static Part createRelatedFromFileByLocation(_qxEmailCommon& common, const char* path, const char* name, LogBase& log);
  static Part createRelatedFromFileWithContentId(_qxEmailCommon& common, const char* path, const char* type,
                                                 LogBase& log);
  Email2* addRelatedPart(Part part, LogBase& log);  // the part, in its place
  std::vector<Email2*> getRelatedItems() const;
  void dropRelatedItems();

  // ---- Attachments: email2_build.cpp, email2_parts.cpp ----

  // A null type is that of the name. `typeOut`, which may be null, is replaced by the type taken.
  bool addDataAttachment(const char* filename, const char* type, uint32_t codePage, const DataBuffer& bytes,
                         StringBuffer* typeOut, LogBase& log);
  bool addFileAttachmentX(const char* path, const char* type, StringBuffer* typeOut, LogBase& log);
  bool addAttachmentPart(Part part, StringBuffer* typeOut, LogBase& log);
  bool attachMessage(std::string_view mime, LogBase& log);
  std::vector<Email2*> getAttachments(LogBase& log) const;
  std::vector<Email2*> separateAttachments();  // the same; one that is the whole e-mail becomes a part of it
  int getNumAttachments(LogBase& log) const { return int(getAttachments(log).size()); }
  void dropAttachments();

  // ---- Attached messages: email2_messages.cpp ----

  // The parts that hold messages; loadMessage makes an e-mail of one, with a common object of its own.
  std::vector<Email2*> getAttachedMessages() const;
  std::vector<Email2*> getDigests() const;
  Part loadMessage(SystemCerts& certs, LogBase& log) const;
  bool removeAttachedMessage(int index);
  void removeAttachedMessages();

  // ---- Reports: email2_reports.cpp. Outputs are replaced. ----

  bool getDeliveryStatusContent(XString& out, LogBase& log) const;
  bool getDeliveryStatusInfo(const char* field, StringBuffer& out, LogBase& log, bool failedFirst = false) const;
  bool getDsnFinalRecipients(ExtPtrArraySb& out, LogBase& log) const;  // appends
  // Reports are numbered within their enclosure; where several have one with the same number, it means the first.
  std::vector<Email2*> getReports(bool countsAll) const;

  // ---- Any part: email2_parts.cpp ----

  const DataBuffer& getBodyRef() const { return *m_body; }  // decoded
  void appendText(std::string_view utf8, LogBase& log);     // to a text
  void stopFlowing(LogBase& log);                           // readers would join its lines
  void getText(DataBuffer& utf8, LogBase& log) const;       // the body of a text, also of one that is a file
  DataBuffer& changeBody() { return m_body.change(); }      // the same, to change it
  void setBodyData(std::string_view bytes) { m_body.change().clear(), m_body.change().append(bytes); }

  int getNumParts() const { return int(m_parts->size()); }
  Email2* getPart(int index) const;       // null when there is none
  void insertPart(Part part, int index);  // below 0: at the end
  Part removePartAt(int index);
  Part replacePartAt(int index, Part part);  // the former one
  Part extractPart(const Email2& wanted);    // wherever it lies below this one
  Part extractFile(const Email2& wanted);    // the same; the whole e-mail may be nothing but this file
  void deleteAllParts();
  static void swapParts(Email2& a, Email2& b);
  static void swapContentTypes(Email2& a, Email2& b, LogBase& log);

  struct Position {
    Email2* parent = nullptr;  // null: the search began with the part
    int index = 0;
    int depth = 0;
  };
  Email2* findEnclosure(EnclosureKind kind, Position* position = nullptr) const;  // four levels deep
  Email2* findPartByContentType(std::string_view type) const;
  Email2* getFirstHtmlLeaf() const;
  std::vector<Email2*> getPartsOfType(std::string_view type, bool inlineOnly, bool excludeAttachments) const;

  bool isMultipart() const;
  bool isMultipartAlternative() const { return hasType("multipart/alternative"); }
  bool isMultipartDigest() const { return hasType("multipart/digest"); }
  bool isMultipartMixed() const { return hasType("multipart/mixed") || hasType("multipart/x-mixed-replace"); }
  bool isMultipartMixedLike() const;
  bool isMultipartRelated() const { return hasType("multipart/related"); }
  bool isMultipartReport() const { return hasType("multipart/report"); }
  bool hasType(std::string_view type) const;
  bool typeBeginsWith(std::string_view start) const;
  bool isMessage() const;  // which is enclosed
  bool isEmailAttachment(bool inMixed, LogBase& log) const;  // as the attachments are counted
  bool isStrictAttachment() const;                           // for parts of a multipart/related
  bool isAttachmentLike() const;                             // nothing to read as a body

  // The bytes in which a part came stand for it as long as nothing in it was changed.
  const ReceivedText& received() const { return m_received; }
  bool isModified() const;

  void getTermValue(const char* name, StringBuffer& out) const override;  // "body", or the name of a field

 private:
  struct Writer;
  struct Quoted;

  static constexpr const char *kSendSigned = "QXX-SendSigned", *kSendEncrypted = "QXX-SendEncrypted";

  explicit Email2(_qxEmailCommon& common);

  void setWish(const char* field, bool on);

  bool isContentModified() const;  // the same, but for the fields that say nothing of the content
  bool keepsContent() const { return m_received.hasContent() && !isContentModified(); }
  bool keepsContent(MailForm form) const;
  bool keepsAll(MailForm form) const;
  const char* encodingToSend() const;
  void settle(ReceivedText received);

  void unwrapMime(MimeMessage2& mime, SystemCerts& certs, LogBase& log);
  static Part createMended(_qxEmailCommon& common, MimeMessage2& message, bool unwrap, SystemCerts& certs,
                           LogBase& log);
  static Part createFromMimePart(_qxEmailCommon& common, MimeMessage2& mime, bool isFile, bool mayEmpty, bool unwrap,
                                 SystemCerts& certs, LogBase& log);
  void takeMimeHeader(MimeMessage2& mime, bool isFile, bool mayEmpty, LogBase& log);
  void takeMimeBody(MimeMessage2& mime, bool mayEmpty, LogBase& log);
  void mendWideText(LogBase& log);
  bool takeUuencodedFiles(std::string_view text, LogBase& log);

  bool write(_qxOutput& out, MailForm form, bool contentFieldsOnly, _qxIoParams& io, LogBase& log);
  bool writePart(Writer& writer, bool contentFieldsOnly);
  void addWishes(MailForm form, StringBuffer& header, LogBase& log) const;
  void prepareToWrite(uint32_t& codePage, DataBuffer& converted, LogBase& log);
  bool writeBody(Writer& writer, const DataBuffer& body) const;
  bool writeContent(DataBuffer& out, LogBase& log);
  bool convertText(uint32_t& codePage, DataBuffer& out, LogBase& log) const;
  void ensureBoundary(LogBase& log);

  uint32_t suggestCodePage(std::string_view utf8, LogBase& log) const;
  void detectAndSetCharset(LogBase& log);
  bool convertBodyToUtf8(uint32_t codePage, LogBase& log);

  Part copyTree(_qxEmailCommon& common, bool shareBodies) const;
  void copyHeadFrom(const Email2& other);
  void copyRecipients(const Email2& other);
  void dropUnreferencedStrictAttachments(const ShownItems& shown, LogBase& log);
  void dropSignatures(LogBase& log);
  void convertToQuoting(const char* prefix, LogBase& log);
  void readQuoted(Quoted& quoted, LogBase& log) const;
  void prependQuoted(const Quoted& quoted, bool asHtml, LogBase& log);

  bool writeProtected(DataBuffer& out, LogBase& log);
  bool sign(const DataBuffer& content, const SignatureOptions& options, bool detached, const char* noCertificate,
            SystemCerts& certs, DataBuffer& out, LogBase& log);
  bool findRecipientCerts(SystemCerts& certs, std::vector<Ref<Certificate>>& out, LogBase& log) const;
  Part createLayer(DataBuffer& body, const char* filename, const TypeChange& type, LogBase& log) const;

  bool setParsedField(std::string_view name, const char* value, bool atFront, LogBase& log);
  void writeMailboxField(const char* name, const _qxEmailAddress& mailbox, LogBase& log);
  void writeRecipientField(int kind, LogBase& log);
  void setFrom(std::string_view name, std::string_view address, LogBase& log);
  void refreshContentTypeHeader(LogBase& log);
  void setTransferEncodingForCodePage(uint32_t codePage, LogBase& log);
  const ExtPtrArray& recipients(int kind) const { return *(kind == kBcc ? m_bcc : kind == kCc ? m_cc : m_to); }
  ReadValue<ExtPtrArray>& recipientList(int kind) { return kind == kBcc ? m_bcc : kind == kCc ? m_cc : m_to; }

  static const char* bodyType(const char* type, bool isText, LogBase& log);
  bool replaceBody(DataBuffer& body, bool isText, const char* type, LogBase& log);
  void makeRoomForText(LogBase& log);
  bool replaceShown(Email2& shown, DataBuffer& body, bool isText, const char* type, Email2** placed, LogBase& log);
  bool setEnclosureBody(Email2& enclosure, bool htmlFirst, DataBuffer& body, bool isText, const char* type,
                        Email2** placed, LogBase& log);
  bool setRelatedHtml(DataBuffer& body, const char* type, Email2** placed, LogBase& log);
  void putBeside(Part text, const Position& position, LogBase& log);
  void prepHtmlBody(DataBuffer& body, LogBase& log);

  void convertToMultipartX(const char* type, LogBase& log);
  static Part createEnclosure(_qxEmailCommon& common, const char* type, LogBase& log);
  Email2* getOrCreateAlternativeEnclosure(LogBase& log);
  int indexOfText() const;
  Email2* getPartAroundText() const;
  // Empty the body that they are given.
  static Part createFilePart(_qxEmailCommon& common, const char* name, const char* type, const char* namedBy,
                             const char* unknownType, DataBuffer& body, LogBase& log);
  static Part createAttachment(_qxEmailCommon& common, std::string_view path, const char* type, DataBuffer& body,
                               LogBase& log);
  static Part createLocated(_qxEmailCommon& common, const char* name, const char* namedBy, DataBuffer& body,
                            LogBase& log);
  static Part createIdentified(_qxEmailCommon& common, const char* name, const char* type, DataBuffer& body,
                               LogBase& log);

  bool isEnclosure(EnclosureKind kind) const;
  Email2* findEnclosureFrom(EnclosureKind kind, int depth, Position& position) const;
  bool typeContains(std::string_view part) const;
  bool isMultipartFax() const { return hasType("multipart/fax-message"); }
  bool isMultipartSigned() const { return hasType("multipart/signed"); }
  bool isAttachedPage() const;
  bool isNamedFile() const;
  bool isReportPart() const;
  void collectReports(bool countsAll, std::vector<Email2*>& list) const;
  void logAttachmentReason(const char* reason, LogBase& log) const;
  bool dropWhere(const std::function<bool(const Email2&)>& test);  // parts; whether there were any
  void mendEmptyEnclosure(LogBase& log);
  void collectAttachments(bool inMixed, std::vector<Email2*>& list, LogBase& log) const;
  struct Alternatives;
  void collectAlternatives(Alternatives& found) const;
  bool isMedia() const;  // a picture and the like, or a file of a program
  const Email2* findReadablePart() const;
  const Email2& effectiveBodyPart() const;
  Email2& firstLeaf();
  bool getBodyOfType(std::string_view type, StringBuffer& out) const;
  bool hasBodyOfType(std::string_view type) const;
  const Email2* partThatShows() const;
  void collectMessages(std::vector<Email2*>& list) const;
  bool getStatusText(char asker, std::string_view& out, LogBase& log) const;
  bool readStatusFields(char asker, bool failedFirst, MimeHeader& fields, LogBase& log) const;

  Ref<_qxEmailCommon> m_common;
  ReadValue<DataBuffer> m_body;  // decoded; a text is UTF-8, unless it keeps its charset
  ReadValue<std::vector<Part>> m_parts;
  MimeHeader m_header;
  ReadValue<ExtPtrArray> m_to, m_cc, m_bcc;  // _qxEmailAddress
  _qxEmailAddress m_from;
  TolvaneSysTime m_date;
  bool m_isDateMade = false;  // here, when the e-mail was
  // What the header says: these change with it.
  StringBuffer m_disposition, m_transferEncoding, m_contentId, m_filename;
  _qxContentType m_contentType;
  bool m_keepsCharset = false;        // as files do that are attached
  uint32_t m_attachmentCodePage = 0;  // of such a text; 0 when nobody knows
  ReceivedText m_received;
  bool m_wasOpened = false;  // it came encrypted, or in a signature that holds it
  bool m_wasSigned = false;  // with a signature beside it, which is still among the received bytes
};

}  // namespace tolvane

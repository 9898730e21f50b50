// One part of a MIME message: a header, and either a decoded body or further parts. The root is the whole message.
//
//   MimeMessage2 message;
//   message.loadMimeCompleteDb(bytes, log);
//   if (MimeMessage2* html = message.findHtmlBody()) use(html->getBodyRef());
//   message.getMimeTextDb(out, false, log);
//
// Text bodies are UTF-8, whatever charset the part is written in; all others are bytes. Whatever is malformed is read
// as well as it can be, in linear time. A part beyond 100 levels or 10,000 parts is not taken apart: it keeps its text
// as body and is written back unchanged.
//
// Setters keep the header, the parsed Content-Type and the values that come from it in step. Types and names of
// charsets are compared in any letter case. One thread at a time may use a tree; a part lies where it is until it is
// taken out.
#pragma once
#include <cstdint>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include "core/bytes/data_buffer.h"
#include "core/object/object.h"
#include "mail/mime/content_type.h"
#include "mail/mime/mime_boundary.h"
#include "mail/mime/mime_header.h"
#include "mail/mime/received_text.h"
#include "text/charset.h"

namespace tolvane {

class ExtPtrArray;
class ExtPtrArraySb;
class LogBase;
class TreeNode;
class XString;

class MimeMessage2 : public TolvaneObjectWithId {
 public:
  using Part = std::unique_ptr<MimeMessage2>;

  MimeMessage2() = default;
  ~MimeMessage2() override;
  void clear();  // all but the charset and the preamble

  // ---- Parsing: mime_parser.cpp. All replace what the part was. ----

  // fromText: the message was a string, whose line ends may have changed on the way. isUtf8: its bytes above 7F are
  // UTF-8, whatever the message says. The clue, which may be empty, is a charset for headers that name none.
  bool loadMimeComplete(std::string_view text, bool fromText, const StringBuffer& charsetClue, bool isUtf8,
                        LogBase& log);
  bool loadMimeCompleteDb(const DataBuffer& bytes, LogBase& log);  // a file
  // How deep this part will lie, for one that is parsed before it is added to a tree.
  void setLevel(int level) { m_level = level; }
  int getLevel() const { return m_level; }

  // ---- Writing: mime_writer.cpp. All append. ----

  void getMimeTextDb(DataBuffer& out, bool bodyOnly, LogBase& log);
  // For a string: texts are UTF-8, and what is no text is in base64.
  bool getMimeTextSb(StringBuffer& out, bool bodyOnly, LogBase& log);
  // For signatures, and for messages in messages: every line ends in CR LF, what would not survive that is in base64,
  // and all is UTF-8.
  void getCanonicalMime(DataBuffer& out, LogBase& log);
  void getHeaderText(StringBuffer& out, LogBase& log) const;        // without a line end
  void getMimeBodyEncoded2(StringBuffer& out, LogBase& log) const;  // text as UTF-8
  void getMimeBody8Bit(DataBuffer& out, uint32_t codePage) const;   // decoded, in a code page or in UTF-8
  void make7bitSafe(LogBase& log);                                  // in the whole tree, for good
  void getStructure(bool xml, StringBuffer& out) const;             // a line for each part
  // Writes each body that has a file name, and never one over another. Appends the paths.
  bool saveBodiesToDir(const char* directory, ExtPtrArraySb& paths, LogBase& log) const;
  void decodeUuencodedBody(LogBase& log);  // where the transfer encoding is X-UUencode
  bool urlEncodeBody(const char* charset, LogBase& log);

  // ---- XML: mime_xml.cpp ----

  bool getMimeXml(TreeNode& element, LogBase& log) const;  // fills a "mime_message" element
  bool getMimeXmlString(StringBuffer& out, LogBase& log) const;
  // The tree in an XML text, from the first element of that name; null when there is none.
  static Part createFromXml(std::string_view xml, const char* tag, bool addPreamble, LogBase& log);
  static Part createFromXmlNode(const TreeNode& element, bool addPreamble, LogBase& log);
  // Appends a tree for each element of that name (null: "mime_message") that lies in no other one. False for no XML.
  static bool collectPartsFromXml(std::string_view xml, const char* tag, bool addPreamble, std::vector<Part>& out,
                                  LogBase& log);
  void takeContentsFrom(MimeMessage2& other);  // which loses its body and parts
  // Goes on as what a layer around it held, which loses its body and parts. Fields that the content does not have, such
  // as those of the message, stay.
  void continueAs(MimeMessage2& content, LogBase& log);

  // ---- Content type and charset: mime_edit.cpp. Texts are trimmed; null counts as empty. ----

  const _qxContentType& contentType() const { return m_contentType; }
  const char* getContentType() const { return m_contentType.m_contentType.getString(); }
  void setContentType(const char* type, bool rebuildField, LogBase& log);
  void setBoundary(const char* boundary, LogBase& log);
  void setName(const char* name, LogBase& log);
  void setProtocol(const char* protocol, LogBase& log);
  void setMicalg(const char* micalg, LogBase& log);
  void setSmimeType(const char* smimeType, LogBase& log);
  void setTypeParam(const char* type, LogBase& log);
  struct TypeChange {  // null leaves a value as it is
    const char *type = nullptr, *name = nullptr, *protocol = nullptr, *micalg = nullptr, *boundary = nullptr,
               *smimeType = nullptr, *typeParam = nullptr;
  };
  void setContentTypeAll(const TypeChange& change, LogBase& log);  // no boundary for what is no multipart

  const _qxCharset& charset() const { return m_charset; }
  static bool isWide(uint32_t codePage);           // UTF-16 and UTF-32
  static bool hasSevenBitText(uint32_t codePage);  // texts in any language, with all bytes below 80
  const char* getCharsetName() const { return m_charset.getName(); }
  uint32_t getCharsetCodePage() const { return uint32_t(m_charset.getCodePage()); }
  bool setCharsetName(const char* name, LogBase& log);  // false for an unknown name
  void setCharsetObj(const _qxCharset& charset, LogBase& log);
  void clearCharset(LogBase& log);

  // ---- Disposition, file name, transfer encoding ----

  const char* getDisposition() const { return m_disposition.getString(); }
  const char* getFilename() const { return m_filename.getString(); }
  const char* getTransferEncoding() const { return m_transferEncoding.getString(); }
  const char* getContentId() const { return m_contentId.getString(); }  // with its brackets
  void setDisposition(const char* disposition, const char* filename, LogBase& log);
  void setDispositionKeepFilename(const char* disposition, LogBase& log);
  void setFilename(const char* filename, LogBase& log);  // of an attachment, unless there is a disposition
  void setTransferEncoding(const char* encoding, LogBase& log);
  void stripDirectoriesFromNames(LogBase& log);  // in the whole tree

  // ---- Header fields ----

  const MimeHeader& header() const { return m_header; }
  void takeHeader(MimeHeader& out) { out.takeFrom(m_header); }  // moves the fields out
  void addHeaderField(const char* name, const char* value, LogBase& log);
  void setHeaderField(const char* name, const char* value, LogBase& log);  // an empty value removes the fields
  void removeHeaderField(const char* name, bool all, LogBase& log);
  void removeNonContentFields();
  void moveHeaderFieldToEnd(const char* name);
  void collapseMultipleFields(const char* name, LogBase& log);
  bool getDecodedHeaderField(const char* name, StringBuffer& out, LogBase& log) const;  // appends
  bool getHeaderFieldName(int index, StringBuffer& out) const { return m_header.getFieldNameAt(index, out); }
  bool getHeaderFieldValueAt(int index, bool decode, StringBuffer& out, LogBase& log) const;
  bool getHeaderFieldAttribute(const char* name, const char* attribute, StringBuffer& out) const {
    return m_header.getFieldAttribute(name, attribute, out);
  }
  int getNumHeaderFields() const { return m_header.getNumFields(); }
  void getAddressListField(const char* name, ExtPtrArray& list, LogBase& log) const;  // appends; names are decoded

  // ---- Bodies ----

  const DataBuffer& getBodyRef() const { return m_body; }
  // A text with a name may be a file. Then these are its bytes as they came, if they were not UTF-8.
  const DataBuffer& getFileBytes() const { return m_fileBytes; }
  DataBuffer& changeBody();        // the same, to change it
  void takeBody(DataBuffer& out);  // moves it out
  void setBodyRaw(const void* bytes, size_t size);
  void moveBodyIn(DataBuffer& bytes);  // the same without a copy
  void setBodyFromXString(const XString& text);
  // Text of a type such as "text/html", in UTF-8 where the charset won't do.
  void setTextBody(const char* type, const XString& text, LogBase& log);
  void chooseCharsetForText(LogBase& log);  // another one, where the present one lacks a letter
  void keepLines(LogBase& log);             // of a text that readers must not let flow
  bool setBodyFromPlainText(const XString& text, LogBase& log) { return setTextBody("text/plain", text, log), true; }
  // The text is in the charset, and is stored as UTF-8.
  void setBodyFromText(std::string_view text, const _qxCharset& charset, LogBase& log);
  void setBodyFromEncoded(const char* encoding, std::string_view encoded, const _qxCharset& charset, bool isText,
                          LogBase& log);

  bool getUsePreamble() const { return m_usePreamble; }  // a line for readers that know no multipart messages
  void setUsePreamble(bool use);

  // The bytes as they were parsed. They are written again where nothing was changed since.
  const ReceivedText& received() const { return m_received; }
  void setReceived(ReceivedText received) { m_received = std::move(received); }
  void becomeReceived(ReceivedText received);  // and what it is now is what they say
  bool isModified() const;                     // this part, or one below it
  bool isContentModified() const;              // the same, but for the fields that say nothing of the content

  // ---- Parts ----

  int getNumParts() const { return int(m_parts.size()); }
  MimeMessage2* getPart(int index) const;  // null when there is none
  void addPart(Part part);
  void prependPart(Part part);
  Part extractPart(int index);
  void removePart(int index) { extractPart(index); }
  void removeAllParts();
  Part replacePartAt(int index, Part part);  // the former one; null, and nothing is done, without one
  MimeMessage2* findPartById(uint64_t id);
  MimeMessage2* findPartByContentType(const char* type, MimeMessage2** parent);
  MimeMessage2* findMultipartRelated();
  MimeMessage2* findHtmlBody();
  Part extractAppleDoubleData();  // the file of a multipart/appledouble part

  // ---- What a part is ----

  bool isMultipart() const;
  bool isUnsplit() const;          // a multipart with a body, since no parts were found in it, or too many
  bool isTextInMultipart() const;  // such a body without any part, which readers see as a text
  bool isMultipartAlternative() const { return hasType("multipart/alternative"); }
  bool isMultipartMixed() const { return hasType("multipart/mixed"); }
  bool isMultipartRelated() const { return hasType("multipart/related"); }
  bool isMultipartSigned() const;  // with S/MIME
  bool isPkcs7Mime() const;
  bool isSignedData() const;
  bool isEncryptedData() const;
  bool isPkcs7NotSignedData() const;
  bool isAttachment() const;
  bool containsSignature() const;
  bool containsEncryptedData() const;
  bool hasType(std::string_view type) const;
  bool typeBeginsWith(std::string_view start) const;

  // ---- Containers. The part is emptied first; multiparts get a new boundary. ----

  void newMultipartAlternative(LogBase& log) { becomeMultipart("multipart/alternative", log); }
  void newMultipartMixed(LogBase& log) { becomeMultipart("multipart/mixed", log); }
  void newMultipartRelated(LogBase& log) { becomeMultipart("multipart/related", log); }
  void newMultipartReport(const char* reportType, LogBase& log);
  void newMessageRfc822(std::string_view message, LogBase& log);

 private:
  class Parser;
  class Writer;

  void refreshCachedFields(LogBase& log);
  void refreshCachedField(std::string_view name, LogBase& log);
  void updateContentTypeField(LogBase& log);
  static Part readXml(const TreeNode& element, bool addPreamble, int level, LogBase& log);
  const MimeMessage2* findSignedPart() const;
  void write(Writer writer, bool bodyOnly);
  void appendStructure(bool xml, uint32_t indent, StringBuffer& out) const;
  bool decodeBody(const char* encoding, std::string_view text, LogBase& log);
  void keepFileCharset();
  void labelMessage(LogBase& log);
  void takeCharsetOfPage(LogBase& log);
  void storeAsUtf8(uint32_t codePage, LogBase& log, DataBuffer* original = nullptr);
  bool holdsUtf8() const;
  bool mayBeFile() const;
  void restoreFileBytes(LogBase& log);
  template <class Test>
  MimeMessage2* findBelow(Test test, MimeMessage2** parent);
  void changeTypeText(StringBuffer& text, const char* value, LogBase& log);
  void becomeMultipart(const char* type, LogBase& log);
  bool isGroupWiseBody() const;

  _qxCharset m_charset;
  _qxCharset m_fileCharset;  // of a text that is a file, and keeps its bytes
  _qxContentType m_contentType;
  bool m_contentTypeLocked = false;  // several changes at once: the field is written after the last
  bool m_usePreamble = false;
  bool m_isContentChanged = false;  // the body, or which parts there are
  int m_level = 0;
  MimeHeader m_header;
  DataBuffer m_body, m_fileBytes;
  std::vector<Part> m_parts;
  // What the header says: these change with it.
  StringBuffer m_disposition, m_transferEncoding, m_filename, m_contentId;
  ReceivedText m_received;
};

}  // namespace tolvane

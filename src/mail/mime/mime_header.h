// The ordered fields of a MIME part, an e-mail or an HTTP message: parses header text, finds and changes fields, and
// writes them as mail and HTTP want them.
//
//   MimeHeader header;
//   header.m_control.m_plainValues = true;  // HTTP: set it before anything else
//   header.replaceField("Accept", "*/*", log);
//   header.getMimeHeader(out, {}, log);  // "Accept: */*", without a final line end
//
// Names are compared in any letter case. A header may have several fields of a name; searches find the first. Names and
// values can't add a line to the header, whatever they hold. One thread at a time may use an object.
#pragma once
#include <cstdint>
#include <initializer_list>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "core/object/object.h"
#include "mail/mime/mime_field.h"
#include "mail/mime/received_text.h"

namespace tolvane {

class TreeNode;
class DataBuffer;
class ExtPtrArray;
class LogBase;
class StringBuffer;

class MimeHeader : public TolvaneObject {
 public:
  // ---- Reading fields. What gives a text appends it, except where it says otherwise. ----

  int getNumFields() const { return int(m_fields.size()); }
  MimeField* fieldAt(int index) const;  // null when there is none
  bool getFieldNameAt(int index, StringBuffer& out) const;
  bool getFieldValueAt(int index, StringBuffer& out) const;
  MimeField* findField(std::string_view name) const;
  bool hasField(std::string_view name) const { return findField(name) != nullptr; }
  bool getFieldValue(std::string_view name, StringBuffer& out) const;           // false when absent
  bool getReadableValue(std::string_view name, StringBuffer& out) const;        // the same, as people read it
  std::string_view valueOf(std::string_view name) const;                        // in place, until the field changes
  bool hasFieldWithValue(std::string_view name, std::string_view value) const;  // in any letter case
  bool hasFieldMatching(std::string_view name, const char* pattern, bool caseSensitive) const;
  // The value of a parameter, such as "charset" of Content-Type, without quotes; replaces what out holds.
  bool getFieldAttribute(std::string_view name, std::string_view attribute, StringBuffer& out) const;
  // The boundary of Content-Type; a multipart type without one gets one. Replaces what out holds.
  bool getAddBoundary(StringBuffer& out, LogBase& log);

  // ---- Changing fields. A null value removes the fields of that name, or adds nothing. ----

  void clear();
  // Sets the first field of the name and removes the others; a new one is appended. Without a value, or with one of
  // nothing but blanks, all fields of the name go.
  void replaceField(std::string_view name, const char* value, LogBase& log);
  void replaceFieldEx(std::string_view name, const char* value, bool insertFirst, bool keepEmpty, LogBase& log);
  void addField(std::string_view name, const char* value, bool insertFirst, LogBase& log);  // whatever is there
  void appendField(std::string_view name, const char* value, LogBase& log) { addField(name, value, false, log); }
  void removeField(std::string_view name, bool all);
  void removeFieldsWithPrefix(std::string_view prefix);
  void removeContentFields();     // Content-Type, Content-Disposition and Content-Transfer-Encoding
  void removeNonContentFields();  // all others
  void keepOnly(std::initializer_list<std::string_view> names);  // and all that say something of the content
  void moveFieldToEnd(std::string_view name);
  void collapseMultiple(std::string_view name, LogBase& log);  // into one field, with "," between the values
  void replaceInValues(const char* find, const char* replacement, LogBase& log);  // that people have written
  bool copyFrom(const MimeHeader& other);                                         // with its settings; true
  void takeFrom(MimeHeader& other);                                               // the same, but the fields move
  void copyFieldsFrom(const MimeHeader& other);                                   // the fields only
  void replaceFieldsFrom(const MimeHeader& other);  // those of the same names go; all others stay

  // ---- Header text. ----

  // Replaces all fields by those of a text that ends at the marker (null: an empty line) or at its end. Any line ends
  // will do. Bytes above 7F are read in the known code page (0: none), else in one that is found in the text, which may
  // go on behind the header; the clue is a charset to try.
  void loadMimeHeaderText(std::string_view text, const char* marker, uint32_t knownCodePage,
                          const StringBuffer& charsetClue, LogBase& log);
  void loadMimeHeaderText(std::string_view text, LogBase& log);  // without marker, code page and clue
  // The same for a caller who knows where the header ends. The message is the text that begins with it.
  void loadFields(std::string_view header, std::string_view message, uint32_t knownCodePage,
                  const StringBuffer& charsetClue, LogBase& log);

  struct Form {
    uint32_t codePage = 0;                               // 0: that of the loaded text
    bool (*leavesOut)(std::string_view name) = nullptr;  // null: none
    bool contentFieldsOnly = false;                      // the three that removeNonContentFields keeps
    const char* encoding = nullptr;                      // in which that content will be sent; null: as it came
    const ReceivedText* content = nullptr;               // whose fields stand in place of those about the content
    bool isContentNew = false;                           // what came about its length and checksum is left out
  };
  // Writes the fields, without a line end behind the last one.
  void getMimeHeader(StringBuffer& out, const Form& form, LogBase& log) const;

  // HTTP requests: the fields that browsers send come first, in their order; each line ends in CR LF.
  // Without an Accept-Encoding field there is one for gzip, or an empty one. `lines` are whole lines, such as the
  // cookies. Content-Length, Transfer-Encoding and Expect are left out.
  void getMimeHeaderHttp1(StringBuffer& out, uint32_t codePage, bool acceptGzip, bool sendContentType,
                          const char* lines, LogBase& log) const;
  struct HttpSkip {
    bool contentType = false, contentLength = false, expect = false, transferEncoding = false, contentEncoding = false,
         contentTransferEncoding = false;
  };
  void getMimeHeaderHttp2(StringBuffer& out, uint32_t codePage, const HttpSkip& skip, LogBase& log) const;
  // With whole lines for three fields, each of which may be null. Transfer-Encoding is left out.
  void getMimeHeaderHttp3(StringBuffer& out, uint32_t codePage, const char* cookieLine, const char* contentTypeLine,
                          const char* contentLengthLine, LogBase& log) const;

  uint32_t getSizeEstimate() const;
  uint32_t getRoughSize() const { return 60 * uint32_t(m_fields.size()); }

  // As an element "header" below the parent. The addresses of a list of _qxEmailAddress, which may be null, stand in an
  // element "bcc" of their own.
  bool mimeHeaderToXml(TreeNode& parent, uint32_t codePage, const ExtPtrArray* bcc, LogBase& log) const;

  // Since it was loaded.
  const FieldChanges& changes() const { return m_changes; }
  void setChanges(const FieldChanges& changes) { m_changes = changes; }
  void noteChange(std::string_view name) { m_changes.note(name); }  // of a field that is kept elsewhere

  uint32_t m_codePage = 0;  // of the bytes above 7F in the loaded text; 0 when unknown
  // Off: the HTTP forms clear m_allowFolding of every field that they write.
  bool m_allowHeaderFolding = true;
  MimeControl m_control;

 private:
  using Fields = std::vector<std::unique_ptr<MimeField>>;

  void copySettingsFrom(const MimeHeader& other);
  void addLoadedField(std::string_view line, std::string_view received, uint32_t knownCodePage, bool& hasType,
                      LogBase& log);
  std::string_view valueInUtf8(std::string_view value, uint32_t knownCodePage, DataBuffer& buffer, LogBase& log) const;
  void writeFirstOfEach(std::span<const std::string_view> names, uint32_t codePage, StringBuffer& out,
                        LogBase& log) const;
  void writeHttpField(MimeField& field, uint32_t codePage, StringBuffer& out, LogBase& log) const;

  template <class Test>
  void removeWhere(Test test);

  Fields m_fields;
  FieldChanges m_changes;
};

}  // namespace tolvane

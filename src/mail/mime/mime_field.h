// One field of a MIME, e-mail or HTTP header: a name, and a value that is kept in UTF-8, on one line, with its encoded
// words decoded (those of addresses stay until the addresses are read). Whatever is set or written, a field is one line
// of the header and its continuation lines: it can't add another. One thread at a time may use an object.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "core/object/object.h"
#include "core/string/string_buffer.h"

namespace tolvane {

class TreeNode;
class LogBase;
class _qxCharset;
class _qxContentType;

// What the fields of a header have in common.
struct MimeControl {
  bool m_plainValues = false;  // HTTP: values are kept and written as they are, without folding and encoded words
  bool m_emailHeader = false;  // of an e-mail: lists of addresses are written anew
  // When both are set, a Content-Type field that is loaded is also read into them.
  _qxCharset* m_charset = nullptr;
  _qxContentType* m_contentType = nullptr;
};

class MimeField : public TolvaneObject {
 public:
  enum Kind : uint8_t { text = 1, attributes = 2, addresses = 3 };

  static MimeField* createNewObject();  // null when memory runs out
  MimeField* clone() const;

  const StringBuffer& name() const { return m_mfName; }
  const StringBuffer& value() const { return m_value; }
  void appendReadable(StringBuffer& out) const;  // the value, with the encoded words in addresses decoded, too
  StringBuffer& changeValue();                   // the value as it is kept, to change it
  bool nameEquals(std::string_view name) const;  // in any letter case
  uint32_t getEmitSizeEstimate() const { return m_mfName.getSize() + m_value.getSize() + 4; }

  void mfSetContents(std::string_view name, std::string_view value, const MimeControl& control, LogBase& log);
  void setMfPostProcess(const MimeControl& control, LogBase& log);  // after a change of m_mfName

  // False when the value does not hold it. In the name of a mailbox the replacement stays a name, whatever it holds.
  bool replaceInValue(const char* find, const char* replacement, LogBase& log);

  // The lines as they came. They are sent again as long as nobody changes the field.
  void setReceived(std::string_view lines) { m_received = lines; }
  bool isReceived() const { return !m_received.empty(); }

  // The whole field as it is sent, without a line end. The first replaces what out holds, the others append.
  void appendMfEncoded(StringBuffer& out, uint32_t codePage, const MimeControl& control, LogBase& log) const;
  void emitMfEncodedValue(StringBuffer& out, uint32_t codePage, const MimeControl& control, LogBase& log) const;

  bool mimeFieldToXml(TreeNode& parent, uint32_t codePage, const MimeControl& control, LogBase& log) const;

  bool m_allowFolding = true;
  bool m_allowEncoding = true;
  Kind m_kind = text;
  StringBuffer m_mfName;

 private:
  struct Output;
  void removeLineEnds();  // from the value
  bool replaceInNames(const char* find, const char* replacement, LogBase& log);
  void decodeParameters(LogBase& log);
  void combineStarQB(std::string_view parameter);
  void emit(const Output& to) const;
  void emitMfText(const Output& to, std::string_view text) const;
  void emitMfAttributes(const Output& to) const;
  void emitMfAddressList(const Output& to) const;
  void emitLocation(const Output& to) const;
  void appendFolded(const Output& to, std::string_view text) const;

  StringBuffer m_value;
  std::string m_received;
};

}  // namespace tolvane

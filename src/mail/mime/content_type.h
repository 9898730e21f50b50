// The parameters of header values such as `attachment; filename="a.txt"`, and the Content-Type field in parsed form.
// One thread at a time may use an object.
#pragma once
#include <string_view>

#include "core/lists/pairs.h"
#include "core/object/object.h"
#include "core/string/string_buffer.h"

namespace tolvane {

class LogBase;
class _qxCharset;

// Goes through a header value, which has to stay in place meanwhile:
//
//   for (HeaderParams params(value); params.next();) if (sameNoCase(params.name, "charset")) ...
class HeaderParams {
 public:
  explicit HeaderParams(std::string_view value);

  std::string_view leading() const { return m_leading; }  // what stands before the parameters, such as "attachment"
  bool next();                                            // to the next parameter; false at the end

  std::string_view name;  // without blanks around it
  std::string_view raw;   // the value as it stands, with its quotes
  // The value without quotes and escapes; appends. Blanks that no quotes protect go too when asked.
  void appendValue(StringBuffer& out, bool dropBlanks = false) const { appendUnquoted(raw, out, dropBlanks); }
  static void appendUnquoted(std::string_view raw, StringBuffer& out, bool dropBlanks = false);

 private:
  std::string_view m_leading, m_rest;
};

// A value that is spread over several parameters, such as filename*0="..." and filename*1="...", or written in a
// charset of its own, as in filename*=utf-8''... or filename*0*=utf-8''...
class ExtendedValue {
 public:
  explicit ExtendedValue(std::string_view name) : m_name(name) {}

  bool take(const HeaderParams& params);                // false for another parameter
  void replace(StringBuffer& out, LogBase& log) const;  // the plain form, which is for readers that know only ASCII

 private:
  std::string_view m_name;
  StringBuffer m_text;
  bool m_isEncoded = false;
};

// The place of the next of these characters outside double quotes, or the size of the text.
size_t findUnquoted(std::string_view text, std::string_view wanted, size_t from = 0);

// Appends a value as it may stand behind "name=": bare when it holds nothing but letters, digits, signs without a
// meaning and those that the caller names; else in double quotes. Quotes and backslashes in it are escaped and control
// characters left out, so that it ends where it should.
void appendParamValue(StringBuffer& out, std::string_view value, std::string_view bareSigns = {});
void appendQuotedValue(StringBuffer& out, std::string_view value);
void appendEscaped(StringBuffer& out, std::string_view value);  // what stands between the quotes

class _qxContentType : public TolvaneObject {
 public:
  void clear();
  void copyFrom(const _qxContentType& other);

  // Parses the value of a field. The charset parameter goes to the charset, which is cleared first.
  void loadFromHeaderValue(std::string_view value, _qxCharset& charset, LogBase& log);
  // Appends the value of a field. addUsAscii: text without a charset names us-ascii; onlyWhereMeaningful: the charset
  // stands with texts, messages and signed parts only.
  void buildHeaderValue(StringBuffer& out, const _qxCharset& charset, bool addUsAscii, bool onlyWhereMeaningful) const;

  StringBuffer m_contentType;  // in small letters, as all others but the name and the boundary
  StringBuffer m_name;
  StringBuffer m_protocol;
  StringBuffer m_micalg;
  StringBuffer m_boundary;
  StringBuffer m_smimeType;
  StringBuffer m_typeParam;
  StringBuffer m_reportType;
  bool m_formatFlowed = true;  // text/plain gets format=flowed
  _qxParamSet m_otherParams;
};

}  // namespace tolvane

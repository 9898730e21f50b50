// The public class AuthAzureSAS: makes shared access signatures. Any thread may call it.
#pragma once
#include <string>
#include <vector>

#include "core/call/cls_base.h"
#include "core/string/xstring.h"

namespace tolvane {

/// Makes shared access signatures for Azure: see also `Rest.SetAuthAzureSas`.
class ClsAuthAzureSAS : public ClsBase {
 public:
  ClsAuthAzureSAS() { m_accessKey.setSecureX(true); }
  static ClsAuthAzureSAS* createNew();  // null when memory runs out

  /// The key that signs.
  void get_AccessKey(XString& out);
  void put_AccessKey(const XString& key);
  /// The names of the parameters that are signed, in their order, with commas between.
  void get_StringToSign(XString& out);
  void put_StringToSign(const XString& names);

  /// A value that is signed, and stands in the token under the name `tokenField`.
  bool SetTokenParam(const XString& name, const XString& tokenField, const XString& value);
  /// A value that is signed, but does not stand in the token.
  bool SetNonTokenParam(const XString& name, const XString& value);
  /// Forgets the parameters.
  void Clear();
  /// The signature with its parameters, as the query of a URL.
  bool GenerateToken(XString& out);

  bool generateSasToken(StringBuffer& out, LogBase& log);  // for other classes; replaces

 private:
  struct Param {
    std::string name, value, tokenField;  // those without a field are signed, and not sent
  };
  Param& paramOf(const XString& name);
  const Param* find(std::string_view name) const;
  void buildStringToSign(StringBuffer& out, LogBase& log) const;
  bool appendTokenFields(StringBuffer& out) const;

  XString m_accessKey, m_stringToSign;
  std::vector<Param> m_params;
};

}  // namespace tolvane

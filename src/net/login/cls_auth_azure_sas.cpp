#include "net/login/cls_auth_azure_sas.h"

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/hash/hmac.h"
#include "crypto/secret.h"
#include "text/content_coding.h"
#include "text/decode_key.h"

namespace tolvane {

ClsAuthAzureSAS* ClsAuthAzureSAS::createNew() { return new (std::nothrow) ClsAuthAzureSAS; }

void ClsAuthAzureSAS::get_AccessKey(XString& out) {
  const CritSecExitor lock(this);
  out.setSecureX(true);
  out.copyFromX(m_accessKey);
}

void ClsAuthAzureSAS::put_AccessKey(const XString& key) {
  const CritSecExitor lock(this);
  m_accessKey.copyFromX(key);
}

void ClsAuthAzureSAS::get_StringToSign(XString& out) {
  const CritSecExitor lock(this);
  out.copyFromX(m_stringToSign);
}

void ClsAuthAzureSAS::put_StringToSign(const XString& names) {
  const CritSecExitor lock(this);
  m_stringToSign.copyFromX(names);
}

const ClsAuthAzureSAS::Param* ClsAuthAzureSAS::find(std::string_view name) const {
  for (const Param& param : m_params) {
    if (trimmedView(param.name) == name) return &param;
  }
  return nullptr;
}

ClsAuthAzureSAS::Param& ClsAuthAzureSAS::paramOf(const XString& name) {
  for (Param& param : m_params) {
    if (param.name == name.view()) return param;
  }
  return m_params.emplace_back(Param{std::string(name.view()), {}, {}});
}

bool ClsAuthAzureSAS::SetTokenParam(const XString& name, const XString& tokenField, const XString& value) {
  MethodFrame frame(*this, "SetTokenParam");
  Param& param = paramOf(name);
  param.tokenField = tokenField.view();
  param.value = value.view();
  return frame.done(true);
}

bool ClsAuthAzureSAS::SetNonTokenParam(const XString& name, const XString& value) {
  MethodFrame frame(*this, "SetNonTokenParam");
  paramOf(name) = {std::string(name.view()), std::string(value.view()), {}};
  return frame.done(true);
}

void ClsAuthAzureSAS::Clear() {
  MethodFrame frame(*this, "Clear");
  frame.quiet();
  m_params.clear();
}

bool ClsAuthAzureSAS::GenerateToken(XString& out) {
  MethodFrame frame(*this, "GenerateToken");
  out.clear();
  return frame.done(generateSasToken(out.getUtf8Sb_rw(), frame.log));
}

// One line for each name, in which the first mention of a name gets its value. A comma at the end is one more line.
void ClsAuthAzureSAS::buildStringToSign(StringBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "buildStringToSign");
  std::string_view names = trimmedView(m_stringToSign.view());
  uint32_t moreLines = 0;
  for (; names.ends_with(','); ++moreLines) names = trimmedView(names.substr(0, names.size() - 1));
  std::vector<const Param*> used;
  for (size_t start = 0, comma = 0; comma != names.npos; start = comma + 1) {
    comma = names.find(',', start);
    const Param* const param = find(trimmedView(names.substr(start, comma - start)));
    if (start) out.appendChar('\n');
    if (!param || std::find(used.begin(), used.end(), param) != used.end()) continue;
    used.push_back(param);
    log.LogData("name", param->name.c_str());
    out.append(param->value);
  }
  out.appendCharN('\n', moreLines);
}

bool ClsAuthAzureSAS::appendTokenFields(StringBuffer& out) const {
  for (const Param& param : m_params) {
    if (param.tokenField.empty()) continue;
    const bool isEncoded = param.value.find("%3A") != std::string::npos || param.value.find("%2F") != std::string::npos;
    if ((!out.isEmpty() && !out.appendChar('&')) || !out.append2(param.tokenField.c_str(), "=") ||
        !(isEncoded ? out.append(param.value)
                    : ContentCoding::urlEncode(param.value.data(), param.value.size(), out))) {
      return false;
    }
  }
  return out.isEmpty() || out.appendChar('&');
}

bool ClsAuthAzureSAS::generateSasToken(StringBuffer& out, LogBase& log) {
  const CritSecExitor lock(this);
  const LogContextExitor context(log, "generateSasToken");
  out.clear();
  StringBuffer text, signature;
  buildStringToSign(text, log);
  SecretBytes key;
  if (m_accessKey.isEmpty()) return refuse("The AccessKey is empty.", log);
  const Param* const resource = find("resourceURI");
  if (resource && findNoCase(resource->value, "servicebus") != std::string::npos)
    key.append(m_accessKey.view());
  else if (!decodeKey(m_accessKey.view(), "base64", key, log))
    return refuse("The AccessKey is not in base64.", log);
  uint8_t mac[32];
  Hmac::sha256Hmac(key.getData(), key.getSize(), text.getString(), text.getSize(), mac);
  return signature.appendBase64(mac, sizeof mac) && appendTokenFields(out) && out.append("sig=") &&
         ContentCoding::urlEncode(signature.getString(), signature.getSize(), out);
}

}  // namespace tolvane

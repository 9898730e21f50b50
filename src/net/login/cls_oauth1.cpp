#include "net/login/cls_oauth1.h"

#include <algorithm>

#include "crypto/keys/cls_private_key.h"

namespace tolvane {

ClsOAuth1::ClsOAuth1() {
  m_params.m_method.append("GET");
  m_params.m_version.append("1.0");
  m_params.m_signatureMethod.append("HMAC-SHA1");
}

ClsOAuth1* ClsOAuth1::createNew() { return new (std::nothrow) ClsOAuth1; }

void ClsOAuth1::get(StringBuffer OAuth1Params::*field, XString& out) {
  const CritSecExitor lock(this);
  out.setFromSbUtf8(m_params.*field);
}

void ClsOAuth1::put(StringBuffer OAuth1Params::*field, const XString& text) {
  const CritSecExitor lock(this);
  (m_params.*field).setStringSb(text.getUtf8Sb());
}

bool ClsOAuth1::AddParam(const XString& name, const XString& value) {
  MethodFrame frame(*this, "AddParam");
  addExtraParam(name.view(), value.view());
  return frame.done(true);
}

bool ClsOAuth1::RemoveParam(const XString& name) {
  MethodFrame frame(*this, "RemoveParam");
  return frame.done(
      std::erase_if(m_params.m_extraParams, [&](const auto& param) { return param.first == name.view(); }));
}

bool ClsOAuth1::GenNonce(int32_t numBytes) {
  MethodFrame frame(*this, "GenNonce");
  return frame.done(m_params.genNonce(numBytes));
}

bool ClsOAuth1::GenTimestamp() {
  MethodFrame frame(*this, "GenTimestamp");
  m_params.setTimestampNow();
  return frame.done(true);
}

bool ClsOAuth1::SetRsaKey(ClsPrivateKey* key) {
  MethodFrame frame(*this, "SetRsaKey");
  m_params.m_rsaKey.clear();
  return frame.done(checkObjectArg(key, frame.log) && key->getPrivateKeyDer(m_params.m_rsaKey, frame.log));
}

bool ClsOAuth1::Generate() {
  MethodFrame frame(*this, "Generate");
  return frame.done(m_params.generate(frame.log));
}

void ClsOAuth1::genNewNonce() {
  const CritSecExitor lock(this);
  const uint32_t digits = m_params.m_nonce.getSize();
  m_params.genNonce(digits < 2 ? 32 : int32_t(digits / 2));
}

void ClsOAuth1::clearExtraParams() {
  const CritSecExitor lock(this);
  m_params.m_extraParams.clear();
}

void ClsOAuth1::addExtraParam(std::string_view name, std::string_view value) {
  const CritSecExitor lock(this);
  for (auto& param : m_params.m_extraParams) {
    if (param.first == name) {
      param.second = value;
      return;
    }
  }
  m_params.m_extraParams.emplace_back(name, value);
}

bool ClsOAuth1::generate(LogBase& log) {
  const CritSecExitor lock(this);
  return m_params.generate(log);
}

}  // namespace tolvane

#include "net/login/oauth1.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/hash/hmac.h"
#include "crypto/keys/public_key.h"
#include "crypto/random/random.h"
#include "crypto/rsa/rsa.h"
#include "platform/system.h"
#include "text/content_coding.h"

namespace tolvane {

OAuth1Params::OAuth1Params() {
  for (StringBuffer* secret : {&m_consumerSecret, &m_tokenSecret, &m_hmacKey}) secret->setSecureFlag(true);
  m_rsaKey.setSecureFlag(true);
}

void OAuth1Params::copySettingsFrom(const OAuth1Params& other) {
  for (StringBuffer OAuth1Params::*const text :
       {&OAuth1Params::m_realm, &OAuth1Params::m_consumerKey, &OAuth1Params::m_consumerSecret, &OAuth1Params::m_token,
        &OAuth1Params::m_tokenSecret, &OAuth1Params::m_signatureMethod, &OAuth1Params::m_callback,
        &OAuth1Params::m_verifier})
    (this->*text).setStringSb(other.*text);
  m_rsaKey.setSecureFlag(true);
  m_rsaKey.copyFrom(other.m_rsaKey);
}

void OAuth1Params::setTimestampNow() {
  m_timestamp.clear();
  m_timestamp.appendInt64(currentUnixTime());
}

bool OAuth1Params::genNonce(int32_t numBytes) {
  if (numBytes < 1) return false;
  m_nonce.clear();
  return globalRandomEncoded(size_t(std::min(numBytes, 2048)), "hex", m_nonce);
}

static bool appendEncoded(std::string_view text, StringBuffer& out) {
  return ContentCoding::percentEncodeRfc3986(text.data(), text.size(), out);
}

static bool signWithRsa(std::string_view baseString, int hashId, const DataBuffer& keyDer, StringBuffer& signature,
                        LogBase& log) {
  if (keyDer.isEmpty()) return refuse("No RSA key has been provided for OAUTH RSA-SHA*.", log);
  _qxPublicKey key;
  if (!key.loadAnyDer(keyDer, log) || !key.isRsa()) return refuse("Failed to parse RSA key for OAUTH RSA-SHA*.", log);
  uint8_t hash[64];
  DataBuffer bytes;
  hashBytes(baseString.data(), baseString.size(), hashId, hash);
  if (!Rsa2::padAndSignHash(hash, hashDigestLength(hashId), Rsa2::kPkcs1, hashId, *key.getRsaKey(), Rsa2::kPrivateKey,
                            bytes, log)) {
    return refuse("Failed to create the RSA signature for OAUTH.", log);
  }
  return signature.appendBase64(bytes.getData(), bytes.getSize());
}

bool signOAuth1(std::string_view baseString, std::string_view method, const OAuth1Secrets& secrets,
                StringBuffer& hmacKey, StringBuffer& signature, LogBase& log) {
  hmacKey.clear();
  signature.clear();
  if (method == "PLAINTEXT") return refuse("Unrecognized OAUTH PLAINTEXT method not yet implemented", log);
  const bool isRsa = method.starts_with("RSA-");
  const int hashId = method == "HMAC-SHA1" || method == "RSA-SHA1"       ? kHashSha1
                     : method == "HMAC-SHA256" || method == "RSA-SHA256" ? kHashSha256
                                                                         : 0;
  if (!hashId) return refuse("Unrecognized OAUTH signature method", log);
  if (isRsa) return signWithRsa(baseString, hashId, secrets.rsaKey, signature, log);
  if (!appendEncoded(secrets.consumerSecret, hmacKey) || !hmacKey.appendChar('&') ||
      !appendEncoded(secrets.tokenSecret, hmacKey)) {
    return false;
  }
  uint8_t mac[64];
  Hmac::doHMAC(baseString.data(), baseString.size(), hmacKey.getString(), hmacKey.getSize(), hashId, mac);
  return signature.appendBase64(mac, hashDigestLength(hashId));
}

bool OAuth1Params::generate(LogBase& log) {
  const LogContextExitor context(log, "oauth1_generate");
  for (StringBuffer* output : {&m_baseString, &m_hmacKey, &m_signature, &m_queryString, &m_encodedSignature,
                               &m_authorization, &m_generatedUrl}) {
    output->clear();
  }

  std::vector<std::pair<std::string, std::string>> params;  // encoded
  const auto add = [&](std::string_view name, std::string_view value) {
    StringBuffer encodedName, encodedValue;
    appendEncoded(name, encodedName);
    appendEncoded(value, encodedValue);
    params.emplace_back(encodedName.view(), encodedValue.view());
  };
  for (const auto& [name, value] : m_extraParams) {
    if (!name.empty()) add(name, value);
  }
  const auto addField = [&](const char* name, const StringBuffer& value) {
    if (!value.isEmpty()) add(name, value.view());
  };
  addField("oauth_consumer_key", m_consumerKey);
  addField("oauth_nonce", m_nonce);
  addField("oauth_timestamp", m_timestamp);
  addField("oauth_signature_method", m_signatureMethod);
  addField("oauth_verifier", m_verifier);
  addField("oauth_token", m_token);
  if (m_verifier.isEmpty()) addField("oauth_callback", m_callback);
  addField("oauth_version", m_version);
  std::sort(params.begin(), params.end());

  const auto appendPair = [](const std::pair<std::string, std::string>& param, char separator, StringBuffer& out) {
    if (separator) out.appendChar(separator);
    out.append3(param.first.c_str(), "=", param.second.c_str());
  };
  StringBuffer encodedUrl, encodedParams;
  for (const auto& param : params) {
    if (!sameNoCase(param.first, "realm")) appendPair(param, m_queryString.isEmpty() ? 0 : '&', m_queryString);
  }
  appendEncoded(m_url.view(), encodedUrl);
  appendEncoded(m_queryString.view(), encodedParams);
  m_baseString.append3(m_method.getString(), "&", encodedUrl.getString());
  m_baseString.append2("&", encodedParams.getString());
  if (log.m_verboseLogging) {
    log.LogDataSb("baseStringURI_encoded", encodedUrl);
    log.LogDataSb("normalizedParams", m_queryString);
    log.LogDataSb("normalizedParams_encoded", encodedParams);
    log.LogDataSb("signatureBaseString", m_baseString);
  }
  if (!signOAuth1(m_baseString.view(), m_signatureMethod.view(),
                  {m_consumerSecret.view(), m_tokenSecret.view(), m_rsaKey}, m_hmacKey, m_signature, log)) {
    return false;
  }
  log.LogDataSb("oauth_signature", m_signature);

  m_generatedUrl.append(m_url.view());
  char separator = '?';
  for (const auto& param : params) {
    appendPair(param, separator, m_generatedUrl);
    separator = '&';
    if (param.first.starts_with("oauth_") || param.first == "realm") {
      m_authorization.append3(param.first.c_str(), "=\"", param.second.c_str());
      m_authorization.append("\", ");
    }
  }
  ContentCoding::urlEncode(m_signature.getString(), m_signature.getSize(), m_encodedSignature);
  return m_authorization.append3("oauth_signature=\"", m_encodedSignature.getString(), "\"");
}

}  // namespace tolvane

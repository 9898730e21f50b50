// OAuth 1.0a (RFC 5849): the parameters of a request and their signature. One thread at a time may use a record.
#pragma once
#include <string>
#include <utility>
#include <vector>

#include "core/bytes/data_buffer.h"
#include "core/string/string_buffer.h"

namespace tolvane {

class LogBase;

// Signs a base string with HMAC-SHA1, HMAC-SHA256, RSA-SHA1 or RSA-SHA256. The key of the HMAC is made of both secrets;
// it and the signature, in base64, replace the outputs.
struct OAuth1Secrets {
  std::string_view consumerSecret, tokenSecret;
  const DataBuffer& rsaKey;  // DER
};
bool signOAuth1(std::string_view baseString, std::string_view method, const OAuth1Secrets& secrets,
                StringBuffer& hmacKey, StringBuffer& signature, LogBase& log);

class OAuth1Params {
 public:
  OAuth1Params();

  void copySettingsFrom(const OAuth1Params& other);  // what the script gives for all requests
  void setTimestampNow();
  bool genNonce(int32_t numBytes);  // 1 to 2048, written as twice as many digits
  // Signs as the fields say. It makes neither nonce nor timestamp, and a failure leaves what came before it.
  bool generate(LogBase& log);

  StringBuffer m_method, m_version, m_url, m_realm;
  StringBuffer m_consumerKey, m_consumerSecret, m_token, m_tokenSecret;
  StringBuffer m_signatureMethod, m_timestamp, m_nonce;
  StringBuffer m_callback, m_verifier;  // only one is sent: a verifier goes before a callback
  DataBuffer m_rsaKey;                  // DER
  std::vector<std::pair<std::string, std::string>> m_extraParams;

  // What generate() gives.
  StringBuffer m_baseString, m_hmacKey, m_signature, m_queryString, m_encodedSignature;
  StringBuffer m_authorization;  // of the header, without the word "OAuth"
  StringBuffer m_generatedUrl;
};

}  // namespace tolvane

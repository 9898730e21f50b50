// The public class OAuth1: signs requests with OAuth 1.0a. Any thread may call it.
//
// Set the fields, let it make a nonce and a timestamp, and Generate. A query belongs into parameters, not into the URL.
#pragma once
#include "core/call/cls_base.h"
#include "core/string/xstring.h"
#include "net/login/oauth1.h"

namespace tolvane {

class ClsPrivateKey;

/// Signs requests by OAuth 1.0a: set the fields, call `GenNonce` and `GenTimestamp`, then `Generate`.
class ClsOAuth1 : public ClsBase {
 public:
  ClsOAuth1();
  static ClsOAuth1* createNew();  // null when memory runs out

  /// The method of the request in capitals, such as `GET`.
  void get_OauthMethod(XString& out) { get(&OAuth1Params::m_method, out); }
  void put_OauthMethod(const XString& text) { put(&OAuth1Params::m_method, text); }
  /// `1.0`.
  void get_OauthVersion(XString& out) { get(&OAuth1Params::m_version, out); }
  void put_OauthVersion(const XString& text) { put(&OAuth1Params::m_version, text); }
  /// The URL of the request as servers sign it: the host in small letters, no usual port, at least `/` for the path. Give
  /// its query with `AddParam`.
  void get_OauthUrl(XString& out) { get(&OAuth1Params::m_url, out); }
  void put_OauthUrl(const XString& text) { put(&OAuth1Params::m_url, text); }
  /// A realm that you may put into the header. Nothing here uses it.
  void get_Realm(XString& out) { get(&OAuth1Params::m_realm, out); }
  void put_Realm(const XString& text) { put(&OAuth1Params::m_realm, text); }
  /// The key that the provider has given to your program.
  void get_ConsumerKey(XString& out) { get(&OAuth1Params::m_consumerKey, out); }
  void put_ConsumerKey(const XString& text) { put(&OAuth1Params::m_consumerKey, text); }
  /// The secret that belongs to `ConsumerKey`.
  void get_ConsumerSecret(XString& out) { get(&OAuth1Params::m_consumerSecret, out); }
  void put_ConsumerSecret(const XString& text) { put(&OAuth1Params::m_consumerSecret, text); }
  /// The token of the user.
  void get_Token(XString& out) { get(&OAuth1Params::m_token, out); }
  void put_Token(const XString& text) { put(&OAuth1Params::m_token, text); }
  /// The secret that belongs to `Token`.
  void get_TokenSecret(XString& out) { get(&OAuth1Params::m_tokenSecret, out); }
  void put_TokenSecret(const XString& text) { put(&OAuth1Params::m_tokenSecret, text); }
  /// `HMAC-SHA1`, as at first, `HMAC-SHA256`, `RSA-SHA1` or `RSA-SHA256`.
  void get_SignatureMethod(XString& out) { get(&OAuth1Params::m_signatureMethod, out); }
  void put_SignatureMethod(const XString& text) { put(&OAuth1Params::m_signatureMethod, text); }
  /// The time of this request: see `GenTimestamp`.
  void get_Timestamp(XString& out) { get(&OAuth1Params::m_timestamp, out); }
  void put_Timestamp(const XString& text) { put(&OAuth1Params::m_timestamp, text); }
  /// A random text for this request: see `GenNonce`.
  void get_Nonce(XString& out) { get(&OAuth1Params::m_nonce, out); }
  void put_Nonce(const XString& text) { put(&OAuth1Params::m_nonce, text); }

  // The results of Generate.
  /// The parameters for the header field `Authorization`. Put `OAuth ` in front.
  void get_AuthorizationHeader(XString& out) { get(&OAuth1Params::m_authorization, out); }
  /// The text that was signed.
  void get_BaseString(XString& out) { get(&OAuth1Params::m_baseString, out); }
  /// The signature, percent-encoded.
  void get_EncodedSignature(XString& out) { get(&OAuth1Params::m_encodedSignature, out); }
  /// The URL with all parameters but the signature: append `&oauth_signature=` and `EncodedSignature`.
  void get_GeneratedUrl(XString& out) { get(&OAuth1Params::m_generatedUrl, out); }
  /// The key that has signed.
  void get_HmacKey(XString& out) { get(&OAuth1Params::m_hmacKey, out); }
  /// All parameters as they were signed.
  void get_QueryString(XString& out) { get(&OAuth1Params::m_queryString, out); }
  /// The signature in base64.
  void get_Signature(XString& out) { get(&OAuth1Params::m_signature, out); }

  /// Sets a parameter of the request.
  bool AddParam(const XString& name, const XString& value);
  /// Removes a parameter of the request.
  bool RemoveParam(const XString& name);
  /// Makes a new `Nonce` of so many random bytes.
  bool GenNonce(int32_t numBytes);
  /// Sets `Timestamp` to now.
  bool GenTimestamp();
  /// The private key for `RSA-SHA1` and `RSA-SHA256`.
  bool SetRsaKey(ClsPrivateKey* key);
  /// Signs the request.
  bool Generate();

  // For other classes, which sign their own requests with the object. The caller holds its lock as long as he uses the
  // record.
  OAuth1Params& params() { return m_params; }
  void genNewNonce();  // as long as the last one
  void clearExtraParams();
  void addExtraParam(std::string_view name, std::string_view value);
  bool generate(LogBase& log);

 private:
  void get(StringBuffer OAuth1Params::*field, XString& out);
  void put(StringBuffer OAuth1Params::*field, const XString& text);

  OAuth1Params m_params;
};

}  // namespace tolvane

// The public class OAuth1: signs requests with OAuth 1.0a. Any thread may call it.
//
// Set the fields, let it make a nonce and a timestamp, and Generate. A query belongs into parameters, not into the URL.
#pragma once
#include "core/call/cls_base.h"
#include "core/string/xstring.h"
#include "net/login/oauth1.h"

namespace tolvane {

class ClsPrivateKey;

class ClsOAuth1 : public ClsBase {
 public:
  ClsOAuth1();
  static ClsOAuth1* createNew();  // null when memory runs out

  void get_OauthMethod(XString& out) { get(&OAuth1Params::m_method, out); }
  void put_OauthMethod(const XString& text) { put(&OAuth1Params::m_method, text); }
  void get_OauthVersion(XString& out) { get(&OAuth1Params::m_version, out); }
  void put_OauthVersion(const XString& text) { put(&OAuth1Params::m_version, text); }
  void get_OauthUrl(XString& out) { get(&OAuth1Params::m_url, out); }
  void put_OauthUrl(const XString& text) { put(&OAuth1Params::m_url, text); }
  void get_Realm(XString& out) { get(&OAuth1Params::m_realm, out); }  // for a header: nothing here uses it
  void put_Realm(const XString& text) { put(&OAuth1Params::m_realm, text); }
  void get_ConsumerKey(XString& out) { get(&OAuth1Params::m_consumerKey, out); }
  void put_ConsumerKey(const XString& text) { put(&OAuth1Params::m_consumerKey, text); }
  void get_ConsumerSecret(XString& out) { get(&OAuth1Params::m_consumerSecret, out); }
  void put_ConsumerSecret(const XString& text) { put(&OAuth1Params::m_consumerSecret, text); }
  void get_Token(XString& out) { get(&OAuth1Params::m_token, out); }
  void put_Token(const XString& text) { put(&OAuth1Params::m_token, text); }
  void get_TokenSecret(XString& out) { get(&OAuth1Params::m_tokenSecret, out); }
  void put_TokenSecret(const XString& text) { put(&OAuth1Params::m_tokenSecret, text); }
  void get_SignatureMethod(XString& out) { get(&OAuth1Params::m_signatureMethod, out); }
  void put_SignatureMethod(const XString& text) { put(&OAuth1Params::m_signatureMethod, text); }
  void get_Timestamp(XString& out) { get(&OAuth1Params::m_timestamp, out); }
  void put_Timestamp(const XString& text) { put(&OAuth1Params::m_timestamp, text); }
  void get_Nonce(XString& out) { get(&OAuth1Params::m_nonce, out); }
  void put_Nonce(const XString& text) { put(&OAuth1Params::m_nonce, text); }

  // The results of Generate.
  void get_AuthorizationHeader(XString& out) { get(&OAuth1Params::m_authorization, out); }
  void get_BaseString(XString& out) { get(&OAuth1Params::m_baseString, out); }
  void get_EncodedSignature(XString& out) { get(&OAuth1Params::m_encodedSignature, out); }
  void get_GeneratedUrl(XString& out) { get(&OAuth1Params::m_generatedUrl, out); }
  void get_HmacKey(XString& out) { get(&OAuth1Params::m_hmacKey, out); }
  void get_QueryString(XString& out) { get(&OAuth1Params::m_queryString, out); }
  void get_Signature(XString& out) { get(&OAuth1Params::m_signature, out); }

  bool AddParam(const XString& name, const XString& value);  // replaces one of that name
  bool RemoveParam(const XString& name);
  bool GenNonce(int32_t numBytes);
  bool GenTimestamp();
  bool SetRsaKey(ClsPrivateKey* key);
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

#include "binding/frame/wrap.h"
#include "crypto/keys/cls_private_key.h"
#include "net/login/cls_oauth1.h"

namespace tolvane::binding {

struct JsOAuth1 : Bind<ClsOAuth1> {
  static constexpr Row rows[] = {
      prop<&ClsOAuth1::get_AuthorizationHeader>("AuthorizationHeader"),
      prop<&ClsOAuth1::get_BaseString>("BaseString"),
      prop<&ClsOAuth1::get_ConsumerKey, &ClsOAuth1::put_ConsumerKey>("ConsumerKey"),
      prop<&ClsOAuth1::get_ConsumerSecret, &ClsOAuth1::put_ConsumerSecret>("ConsumerSecret"),
      prop<&ClsOAuth1::get_EncodedSignature>("EncodedSignature"),
      prop<&ClsOAuth1::get_GeneratedUrl>("GeneratedUrl"),
      prop<&ClsOAuth1::get_HmacKey>("HmacKey"),
      prop<&ClsOAuth1::get_Nonce, &ClsOAuth1::put_Nonce>("Nonce"),
      prop<&ClsOAuth1::get_OauthMethod, &ClsOAuth1::put_OauthMethod>("OauthMethod"),
      prop<&ClsOAuth1::get_OauthUrl, &ClsOAuth1::put_OauthUrl>("OauthUrl"),
      prop<&ClsOAuth1::get_OauthVersion, &ClsOAuth1::put_OauthVersion>("OauthVersion"),
      prop<&ClsOAuth1::get_QueryString>("QueryString"),
      prop<&ClsOAuth1::get_Realm, &ClsOAuth1::put_Realm>("Realm"),
      prop<&ClsOAuth1::get_Signature>("Signature"),
      prop<&ClsOAuth1::get_SignatureMethod, &ClsOAuth1::put_SignatureMethod>("SignatureMethod"),
      prop<&ClsOAuth1::get_Timestamp, &ClsOAuth1::put_Timestamp>("Timestamp"),
      prop<&ClsOAuth1::get_Token, &ClsOAuth1::put_Token>("Token"),
      prop<&ClsOAuth1::get_TokenSecret, &ClsOAuth1::put_TokenSecret>("TokenSecret"),
      method<&ClsOAuth1::AddParam>("AddParam"),
      method<&ClsOAuth1::Generate>("Generate"),
      method<&ClsOAuth1::GenNonce>("GenNonce"),
      method<&ClsOAuth1::GenTimestamp>("GenTimestamp"),
      method<&ClsOAuth1::RemoveParam>("RemoveParam"),
      method<&ClsOAuth1::SetRsaKey>("SetRsaKey"),
  };
};
static const Register<JsOAuth1> registration("OAuth1");

}  // namespace tolvane::binding

// The public class Http: an HTTP client. Scripts set it up once and make many requests with it, which share its header
// fields, logins, cookies, cache and kept connections. Any thread may call it; its requests go one after the other.
//
// | source                       | members                                                 |
// |------------------------------|---------------------------------------------------------|
// | cls_http_quick.cpp           | requests that are a verb and a URL                      |
// | cls_http_request_methods.cpp | requests with a body, and GetHead                       |
// | cls_http_download.cpp        | answers that go into files and other objects            |
// | cls_http_services.cpp        | cookies, tokens, and what needs no request of its own   |
// | cls_http_ocsp.cpp            | messages for OCSP responders and time-stamp authorities |
// | cls_http_s3.cpp              | Amazon S3                                               |
//
// The engine is HttpClient (http_client.h). A method that makes requests begins with an HttpFrame (cls_http_frame.h).
#pragma once
#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "http/client/cls_http_base.h"
#include "http/client/http_client.h"
#include "net/login/aws_sign.h"

namespace tolvane {

class ClsBinData;
class ClsCert;
class ClsDateTime;
class ClsHashtable;
class ClsHttpRequest;
class ClsHttpResponse;
class ClsJsonObject;
class ClsPrivateKey;
class ClsStringArray;
class ClsStringBuilder;
class HttpFrame;
class ProgressEvent;
class UrlObject;
class _qxHttpRequest;

/// An HTTP client: pages, downloads, forms, JSON and XML services, Amazon S3. Set it up once and make many requests
/// with it: they share its settings, cookies and connections.
/// - An object makes one request at a time, also when they are tasks, and a task uses the settings that the object has
///   when it runs. So take an object for each login, and for many requests at once.
/// - What gives a text, bytes or a file fails on a status from 400 on, `Download...` from 300 on: `LastStatus` and
///   `LastResponseBody` tell more.
///   What gives an `HttpResponse` succeeds: look at its `StatusCode`.
/// - The certificate of a server is checked only with `RequireSslCertVerify`.
/// - A file of the type `application/gzip` comes as it is, and unpacked only from methods that give a text.
/// - `Login` and `Password` go out unasked over https, and over http only with `BasicAuth`; other logins wait until the
///   server asks. A login in a URL is for that call alone. A redirect to another host or port takes no login, token or
///   cookie along.
class ClsHttp : public _clsHttp {
 public:
  using HttpFileMode = HttpClient::FileMode;
  ClsHttp();
  ~ClsHttp() override;
  static ClsHttp* createNew() { return new ClsHttp; }

  // ---- Settings ----

  /// The field `Accept` of all requests; empty removes it.
  void get_Accept(XString& out) { getDefaultHeader("Accept", out); }
  void put_Accept(const XString& value) { putDefaultHeader("Accept", value); }
  /// The field `Accept-Charset` of all requests; empty removes it.
  void get_AcceptCharset(XString& out) { getDefaultHeader("Accept-Charset", out); }
  void put_AcceptCharset(const XString& value) { putDefaultHeader("Accept-Charset", value); }
  /// The field `Accept-Language` of all requests; empty removes it.
  void get_AcceptLanguage(XString& out) { getDefaultHeader("Accept-Language", out); }
  void put_AcceptLanguage(const XString& value) { putDefaultHeader("Accept-Language", value); }
  /// The field `Connection` of all requests; empty removes it.
  void get_Connection(XString& out) { getDefaultHeader("Connection", out); }
  void put_Connection(const XString& value) { putDefaultHeader("Connection", value); }
  /// The field `Referer` of all requests; empty removes it.
  void get_Referer(XString& out) { getDefaultHeader("Referer", out); }
  void put_Referer(const XString& value) { putDefaultHeader("Referer", value); }
  /// Adds the field `Host` by itself, as at first.
  bool get_AutoAddHostHeader() { return read(m_control.m_addHostHeader); }
  void put_AutoAddHostHeader(bool add);
  /// Tells servers that they may compress what they send, as at first.
  bool get_AllowGzip() { return read(m_control.m_allowGzip); }
  void put_AllowGzip(bool allow) { write(m_control.m_allowGzip, allow); }
  /// It is only stored: servers refuse folded lines.
  bool get_AllowHeaderFolding() { return read(m_control.m_allowHeaderFolding); }
  void put_AllowHeaderFolding(bool allow) { write(m_control.m_allowHeaderFolding, allow); }

  // How to log in: one of them at most.
  /// Sends the login with each request. Of the login methods one at most is on; with none, the client waits for what
  /// the server asks for.
  bool get_BasicAuth() { return hasAuthMethod("basic"); }
  void put_BasicAuth(bool use) { putAuthMethod("basic", use); }
  /// Logs in by Digest, which does not send the password.
  bool get_DigestAuth() { return hasAuthMethod("digest"); }
  void put_DigestAuth(bool use) { putAuthMethod("digest", use); }
  /// Logs in by Negotiate, with NTLM inside.
  bool get_NegotiateAuth() { return hasAuthMethod("negotiate"); }
  void put_NegotiateAuth(bool use) { putAuthMethod("negotiate", use); }
  /// Logs in by NTLM.
  bool get_NtlmAuth() { return hasAuthMethod("ntlm"); }
  void put_NtlmAuth(bool use) { putAuthMethod("ntlm", use); }
  /// Signs requests with the settings that begin with `OAuth`.
  bool get_OAuth1() { return hasAuthMethod("oauth1"); }
  void put_OAuth1(bool use) { putAuthMethod("oauth1", use); }

  /// The URL that the provider sends the user back to.
  void get_OAuthCallback(XString& out) { read(m_control.m_oauth1.m_callback, out); }
  void put_OAuthCallback(const XString& url) { write(m_control.m_oauth1.m_callback, url); }
  /// The key that the provider has given to your program.
  void get_OAuthConsumerKey(XString& out) { read(m_control.m_oauth1.m_consumerKey, out); }
  void put_OAuthConsumerKey(const XString& key) { write(m_control.m_oauth1.m_consumerKey, key); }
  /// The secret that belongs to `OAuthConsumerKey`.
  void get_OAuthConsumerSecret(XString& out) { read(m_control.m_oauth1.m_consumerSecret, out); }
  void put_OAuthConsumerSecret(const XString& secret) { write(m_control.m_oauth1.m_consumerSecret, secret); }
  /// The realm in the `Authorization` field; empty: none.
  void get_OAuthRealm(XString& out) { read(m_control.m_oauth1.m_realm, out); }
  void put_OAuthRealm(const XString& realm) { write(m_control.m_oauth1.m_realm, realm); }
  /// `HMAC-SHA1`, `HMAC-SHA256` or `RSA-SHA1`.
  void get_OAuthSigMethod(XString& out) { read(m_control.m_oauth1.m_signatureMethod, out); }
  void put_OAuthSigMethod(const XString& name) { write(m_control.m_oauth1.m_signatureMethod, name); }
  /// The token of the user, or the one for the next step of the login.
  void get_OAuthToken(XString& out) { read(m_control.m_oauth1.m_token, out); }
  void put_OAuthToken(const XString& token) { write(m_control.m_oauth1.m_token, token); }
  /// The secret that belongs to `OAuthToken`.
  void get_OAuthTokenSecret(XString& out) { read(m_control.m_oauth1.m_tokenSecret, out); }
  void put_OAuthTokenSecret(const XString& secret) { write(m_control.m_oauth1.m_tokenSecret, secret); }
  /// The code that the provider has given to the user.
  void get_OAuthVerifier(XString& out) { read(m_control.m_oauth1.m_verifier, out); }
  void put_OAuthVerifier(const XString& verifier) { write(m_control.m_oauth1.m_verifier, verifier); }
  /// The private key for `RSA-SHA1`.
  bool SetOAuthRsaKey(ClsPrivateKey* key);

  /// The folder for cookies, which is made if need be, or `memory`. Without one, cookies are neither kept nor sent.
  void get_CookieDir(XString& out) { read(m_control.m_cookieDir, out); }
  void put_CookieDir(const XString& directory) { write(m_control.m_cookieDir, directory); }
  /// Keeps the cookies that servers set, as at first. It needs a `CookieDir`.
  bool get_SaveCookies() { return read(m_control.m_saveCookies); }
  void put_SaveCookies(bool save) { write(m_control.m_saveCookies, save); }
  /// Sends cookies back, as at first. It needs a `CookieDir`.
  bool get_SendCookies() { return read(m_control.m_sendCookies); }
  void put_SendCookies(bool send) { write(m_control.m_sendCookies, send); }

  /// Minutes for which a cached response counts as fresh when nothing else tells.
  int32_t get_DefaultFreshPeriod() { return read(m_control.m_cacheControl.m_defaultFreshPeriod); }
  void put_DefaultFreshPeriod(int32_t minutes) { write(m_control.m_cacheControl.m_defaultFreshPeriod, minutes); }
  /// 1: how long a response without an expiry date counts as fresh follows from its age (`LMFactor`); 0: it is
  /// `DefaultFreshPeriod`.
  int32_t get_FreshnessAlgorithm() { return read(m_control.m_cacheControl.m_freshnessAlgorithm); }
  void put_FreshnessAlgorithm(int32_t number) { write(m_control.m_cacheControl.m_freshnessAlgorithm, number); }
  /// It is only stored.
  bool get_IgnoreMustRevalidate() { return read(m_control.m_cacheControl.m_ignoreMustRevalidate); }
  void put_IgnoreMustRevalidate(bool ignore) { write(m_control.m_cacheControl.m_ignoreMustRevalidate, ignore); }
  /// Caches responses although the server forbids it.
  bool get_IgnoreNoCache() { return read(m_control.m_cacheControl.m_ignoreNoCache); }
  void put_IgnoreNoCache(bool ignore) { write(m_control.m_cacheControl.m_ignoreNoCache, ignore); }
  /// The part of its age, in percent, for which a response without an expiry date counts as fresh.
  int32_t get_LMFactor() { return read(m_control.m_cacheControl.m_lmFactor); }
  void put_LMFactor(int32_t percent) { write(m_control.m_cacheControl.m_lmFactor, percent); }
  /// It is only stored: how long a response counts as fresh, the server says, or `DefaultFreshPeriod`.
  int32_t get_MaxFreshPeriod() { return read(m_control.m_cacheControl.m_maxFreshPeriod); }
  void put_MaxFreshPeriod(int32_t minutes) { write(m_control.m_cacheControl.m_maxFreshPeriod, std::max(minutes, 1)); }
  /// It is only stored: how long a response counts as fresh, the server says, or `DefaultFreshPeriod`.
  int32_t get_MinFreshPeriod() { return read(m_control.m_cacheControl.m_minFreshPeriod); }
  void put_MinFreshPeriod(int32_t minutes) { write(m_control.m_cacheControl.m_minFreshPeriod, std::max(minutes, 1)); }

  /// Keeps texts above 64 KB in `LastResponseBody`, too.
  bool get_KeepResponseBody() { return read(m_keepResponseBody); }
  void put_KeepResponseBody(bool keep) { write(m_keepResponseBody, keep); }
  /// How many connections are kept open for the next requests.
  int32_t get_MaxConnections();
  void put_MaxConnections(int32_t n);
  /// The verb that follows a redirect with the status 302, `GET` at first. The `Quick...` methods keep theirs.
  void get_RedirectVerb(XString& out) { read(m_control.m_redirectVerb, out); }
  void put_RedirectVerb(const XString& verb) { write(m_control.m_redirectVerb, verb); }
  /// Responses of another type are refused; empty: any type.
  void get_RequiredContentType(XString& out) { read(m_control.m_requiredContentType, out); }
  void put_RequiredContentType(const XString& type);  // without its parameters
  /// How many bytes are sent at once.
  int32_t get_SendBufferSize() { return read(m_control.m_sendBufferSize); }
  void put_SendBufferSize(int32_t bytes);
  /// A file to which all that is sent and received is appended. It shows passwords, too.
  void get_SessionLogFilename(XString& out) { read(m_pool.m_sessionLogPath, out); }
  void put_SessionLogFilename(const XString& path) { write(m_pool.m_sessionLogPath, path); }
  /// A file into which response bodies go in place of the memory, but not those of the `Quick...` methods. What came
  /// before a failure stays.
  void get_StreamResponseBodyPath(XString& out) { read(m_control.m_streamResponseBodyPath, out); }
  void put_StreamResponseBodyPath(const XString& path) { write(m_control.m_streamResponseBodyPath, path); }
  void put_BandwidthThrottleUp(int32_t bytesPerSecond) override;
  void put_BandwidthThrottleDown(int32_t bytesPerSecond) override;

  /// The access key for Amazon S3.
  void get_AwsAccessKey(XString& out) { read(m_s3.m_accessKey, out); }
  void put_AwsAccessKey(const XString& key) { write(m_s3.m_accessKey, key); }
  /// The secret key for Amazon S3.
  void get_AwsSecretKey(XString& out) { read(m_s3.m_secretKey, out); }
  void put_AwsSecretKey(const XString& key) { write(m_s3.m_secretKey, key); }
  /// The region of the buckets, such as `us-west-2`.
  void get_AwsRegion(XString& out) { read(m_s3.m_region, out); }
  void put_AwsRegion(const XString& region) { write(m_s3.m_region, region); }
  /// How requests to S3 are signed: 4, as at first, or 2.
  int32_t get_AwsSignatureVersion() { return read(m_s3.m_signatureVersion); }
  void put_AwsSignatureVersion(int32_t version) { write(m_s3.m_signatureVersion, version < 4 ? 2 : 4); }
  /// The host of the service, for stores that are not Amazon's. The bucket goes in front of it: `box.example.com`. For
  /// a store that wants it in the path, there are `Rest` and `AuthAws`.
  void get_AwsEndpoint(XString& out) { read(m_s3Endpoint, out); }
  void put_AwsEndpoint(const XString& host) { write(m_s3Endpoint, host); }
  /// The part of the query that is signed along, such as `versionId=...`.
  void get_AwsSubResources(XString& out) { read(m_s3SubResources, out); }
  void put_AwsSubResources(const XString& query);  // without "?" in front
  /// Talks to S3 over TLS, as at first.
  bool get_S3Ssl() { return read(m_s3Ssl); }
  void put_S3Ssl(bool tls) { write(m_s3Ssl, tls); }

  /// A field that goes along with all requests but those made of an `HttpRequest`. An empty value removes it.
  void SetRequestHeader(const XString& name, const XString& value);
  /// Removes a field that goes along with requests.
  void RemoveRequestHeader(const XString& name);
  /// Removes the fields of `SetRequestHeader`.
  void ClearHeaders();
  /// The value of a field that goes along with requests.
  bool GetRequestHeader(const XString& name, XString& out);
  /// Whether a field of that name goes along with requests.
  bool HasRequestHeader(const XString& name);
  /// `{$name}` in URLs will stand for the value.
  bool SetUrlVar(const XString& name, const XString& value);
  /// Forgets the variables of `SetUrlVar`.
  void ClearUrlVars();

  // ---- The last request ----

  /// The status of the last response, such as 404; 0 when there was none.
  int32_t get_LastStatus() { return m_lastResult.m_responseHeader.getStatusCode(); }
  /// The words beside the status, such as `Not Found`.
  void get_LastStatusText(XString& out);
  /// The header of the last request, as it was sent.
  void get_LastHeader(XString& out);
  /// The header of the last response.
  void get_LastResponseHeader(XString& out);
  /// The content type of the last response.
  void get_LastContentType(XString& out);
  /// When the document changed last, such as `2015-10-21`; empty when the server doesn't say.
  void get_LastModDate(XString& out);
  /// The body of the last response if it is a text, also of an error page.
  void get_LastResponseBody(XString& out) { read(m_lastResponseBody, out); }

  // ---- A verb and a URL. Where the text or the bytes are the result, a status from 400 on is a failure ----

  /// Fetches a text. A status from 400 on is a failure: `LastStatus` and `LastResponseBody` tell more.
  bool QuickGetStr(const XString& url, XString& out, ProgressEvent* events);
  /// Sends a DELETE request and gives the text of the answer.
  bool QuickDeleteStr(const XString& url, XString& out, ProgressEvent* events);
  /// Sends a PUT request without a body and gives the text of the answer.
  bool QuickPutStr(const XString& url, XString& out, ProgressEvent* events);
  /// Fetches a text into a `StringBuilder`.
  bool QuickGetSb(const XString& url, ClsStringBuilder* out, ProgressEvent* events);
  /// Fetches bytes. A status from 400 on is a failure.
  bool QuickGet(const XString& url, DataBuffer& out, ProgressEvent* events);
  /// Fetches bytes into a `BinData`.
  bool QuickGetBd(const XString& url, ClsBinData* out, ProgressEvent* events);
  /// Fetches a page with its header. It succeeds whatever the status is: look at its `StatusCode`.
  ClsHttpResponse* QuickGetObj(const XString& url, ProgressEvent* events);
  /// Sends a request without a body, with any verb.
  ClsHttpResponse* QuickRequest(const XString& verb, const XString& url, ProgressEvent* events);

  // ---- Requests with a body. md5 adds a Content-MD5 field, and gzip compresses the body ----

  /// Sends bytes with any verb. `md5` adds a checksum field, `gzip` compresses the body. Without a whole answer, the
  /// response has the status 0.
  ClsHttpResponse* PBinary(const XString& verb, const XString& url, const DataBuffer& body, const XString& contentType,
                           bool md5, bool gzip, ProgressEvent* events);
  /// The same as `PBinary`, with the bytes of a `BinData`.
  ClsHttpResponse* PBinaryBd(const XString& verb, const XString& url, ClsBinData* body, const XString& contentType,
                             bool md5, bool gzip, ProgressEvent* events);
  /// Sends a text with any verb, in the given charset. Without a whole answer, the response has the status 0.
  ClsHttpResponse* PText(const XString& verb, const XString& url, const XString& text, const XString& charset,
                         const XString& contentType, bool md5, bool gzip, ProgressEvent* events);
  /// The same as `PText`, with the text of a `StringBuilder`.
  ClsHttpResponse* PTextSb(const XString& verb, const XString& url, ClsStringBuilder* text, const XString& charset,
                           const XString& contentType, bool md5, bool gzip, ProgressEvent* events);
  /// Posts bytes and gives the text of the answer. `md5` adds a checksum field, `gzip` compresses the body.
  bool PostBinary(const XString& url, const DataBuffer& body, const XString& contentType, bool md5, bool gzip,
                  XString& out, ProgressEvent* events);
  /// Puts bytes and gives the text of the answer. `md5` adds a checksum field, `gzip` compresses the body.
  bool PutBinary(const XString& url, const DataBuffer& body, const XString& contentType, bool md5, bool gzip,
                 XString& out, ProgressEvent* events);
  /// Puts a text, in the given charset, and gives the text of the answer.
  bool PutText(const XString& url, const XString& text, const XString& charset, const XString& contentType, bool md5,
               bool gzip, XString& out, ProgressEvent* events);
  /// Posts JSON as `application/json`. For an object give `JSON.stringify(object)`.
  ClsHttpResponse* PostJson(const XString& url, const XString& json, ProgressEvent* events);
  /// Posts JSON with a content type of your own.
  ClsHttpResponse* PostJson2(const XString& url, const XString& contentType, const XString& json,
                             ProgressEvent* events);
  /// Posts a `JsonObject`.
  ClsHttpResponse* PostJson3(const XString& url, const XString& contentType, ClsJsonObject* json,
                             ProgressEvent* events);
  /// Posts XML in the given charset.
  ClsHttpResponse* PostXml(const XString& url, const XString& xml, const XString& charset, ProgressEvent* events);
  /// Posts the parameters of a request as a form.
  ClsHttpResponse* PostUrlEncoded(const XString& url, ClsHttpRequest* request, ProgressEvent* events);
  /// Posts an XML-RPC call and gives the answer.
  bool XmlRpc(const XString& url, const XString& xml, XString& out, ProgressEvent* events);
  /// The same as `XmlRpc`, with PUT.
  bool XmlRpcPut(const XString& url, const XString& xml, XString& out, ProgressEvent* events);
  /// Sends a request to a host. `domain` is a host name, not a URL.
  ClsHttpResponse* SynchronousRequest(const XString& domain, int32_t port, bool ssl, ClsHttpRequest* request,
                                      ProgressEvent* events);
  /// Fetches only the header, also that of a redirect.
  ClsHttpResponse* GetHead(const XString& url, ProgressEvent* events);

  // ---- Downloads ----

  /// Fetches a file. What came before a failure stays: `ResumeDownload` goes on from there.
  bool Download(const XString& url, const XString& path, ProgressEvent* events);
  /// Fetches a file and appends it to one that is there.
  bool DownloadAppend(const XString& url, const XString& path, ProgressEvent* events);
  /// Fetches what a file still lacks, or all of it when there is no file yet.
  bool ResumeDownload(const XString& url, const XString& path, ProgressEvent* events);
  /// Fetches a file into a `BinData`, in place of what it holds.
  bool DownloadBd(const XString& url, ClsBinData* out, ProgressEvent* events);
  /// Fetches what a `BinData` still lacks of the file.
  bool ResumeDownloadBd(const XString& url, ClsBinData* out, ProgressEvent* events);
  /// Fetches a text in the given charset and appends it to a `StringBuilder`. Empty: the charset that the server names.
  bool DownloadSb(const XString& url, const XString& charset, ClsStringBuilder* out, ProgressEvent* events);
  /// Fetches a file and gives only its hash.
  bool DownloadHash(const XString& url, const XString& hashAlgorithm, const XString& encoding, XString& out,
                    ProgressEvent* events);

  // ---- Services ----

  /// Closes the connections that are kept for the next requests.
  bool CloseAllConnections(ProgressEvent* events);
  /// Forgets the addresses of hosts: the next connect asks again.
  void DnsCacheClear();
  /// The cookies for a host, as XML.
  bool GetCookieXml(const XString& domain, XString& out);
  /// Replaces the cookies for a host by those in the XML.
  bool SetCookieXml(const XString& domain, const XString& xml);
  /// Forgets the cookies that are kept in memory.
  void ClearInMemoryCookies();
  /// The certificate that a server shows.
  ClsCert* GetServerSslCert(const XString& host, int32_t port, ProgressEvent* events);
  /// The request that `QuickGetStr` would send. Nothing is sent.
  bool RenderGet(const XString& url, XString& out);
  /// An access token for a service account of Google's, whose key the certificate has.
  bool G_SvcOauthAccessToken(const XString& iss, const XString& scope, const XString& sub, int32_t numSec,
                             ClsCert* cert, XString& out, ProgressEvent* events);
  /// The same as `G_SvcOauthAccessToken`, with claims of your own: `iss`, `scope`, `sub`, `aud`.
  bool G_SvcOauthAccessToken2(ClsHashtable* claims, int32_t numSec, ClsCert* cert, XString& out, ProgressEvent* events);
  /// Logs in to SharePoint Online. `extraInfo` is not used: hand over any object.
  bool SharePointOnlineAuth(const XString& siteUrl, const XString& login, ClsSecureString* password, ClsBase* extraInfo,
                            ProgressEvent* events);

  /// The host in a URL.
  bool GetDomain(const XString& url, XString& out);
  /// The path in a URL.
  bool GetUrlPath(const XString& url, XString& out);
  /// The URL to which an HTML page sends the browser on.
  bool ExtractMetaRefreshUrl(const XString& html, XString& out);
  /// The time now, in the form that HTTP uses.
  bool GenTimeStamp(XString& out);
  /// Percent-encodes a text for a URL.
  bool UrlEncode(const XString& text, XString& out);
  /// Decodes a percent-encoded text.
  bool UrlDecode(const XString& text, XString& out);

  /// Makes the question to an OCSP responder, whether certificates were revoked.
  bool CreateOcspRequest(ClsJsonObject* description, ClsBinData* out);
  /// Takes the answer of an OCSP responder apart. Gives its status, 0 for a good answer, or -1. It does not check who
  /// signed the answer.
  int32_t ParseOcspReply(ClsBinData* reply, ClsJsonObject* out);
  /// Makes the question to a time-stamp authority, for the hash of your document.
  bool CreateTimestampRequest(const XString& hashAlgorithm, const XString& hash, const XString& policyOid,
                              bool addNonce, bool requestTsaCert, ClsBinData* out);
  /// Checks the answer of a time-stamp authority. Gives its status, 0 or 1 for a good one, or a number below 0. With an
  /// empty `tsaCert`, anybody may have signed it. Whether it is about your hash is for you to compare.
  int32_t VerifyTimestampReply(ClsBinData* reply, ClsCert* tsaCert);

  // ---- Amazon S3 ----

  /// Makes a bucket.
  bool S3_CreateBucket(const XString& bucket, ProgressEvent* events);
  /// Deletes an empty bucket.
  bool S3_DeleteBucket(const XString& bucket, ProgressEvent* events);
  /// The list of your buckets, as XML.
  bool S3_ListBuckets(XString& out, ProgressEvent* events);
  /// The objects of a bucket, as XML. Parameters may follow the name: `bucket?prefix=a&max-keys=50`.
  bool S3_ListBucketObjects(const XString& bucketAndQuery, XString& out, ProgressEvent* events);
  /// Stores bytes as an object.
  bool S3_UploadBytes(const DataBuffer& bytes, const XString& contentType, const XString& bucket, const XString& name,
                      ProgressEvent* events);
  /// Stores the bytes of a `BinData` as an object.
  bool S3_UploadBd(ClsBinData* bytes, const XString& contentType, const XString& bucket, const XString& name,
                   ProgressEvent* events);
  /// Stores a text as an object, in the given charset.
  bool S3_UploadString(const XString& text, const XString& charset, const XString& contentType, const XString& bucket,
                       const XString& name, ProgressEvent* events);
  /// Stores a file as an object.
  bool S3_UploadFile(const XString& path, const XString& contentType, const XString& bucket, const XString& name,
                     ProgressEvent* events);
  /// The bytes of an object.
  bool S3_DownloadBytes(const XString& bucket, const XString& name, DataBuffer& out, ProgressEvent* events);
  /// Fetches an object into a `BinData`.
  bool S3_DownloadBd(const XString& bucket, const XString& name, ClsBinData* out, ProgressEvent* events);
  /// The text of an object.
  bool S3_DownloadString(const XString& bucket, const XString& name, const XString& charset, XString& out,
                         ProgressEvent* events);
  /// Fetches an object into a file. One that is there is replaced when all of the object has come.
  bool S3_DownloadFile(const XString& bucket, const XString& name, const XString& path, ProgressEvent* events);
  /// 1 when there is such an object, 0 when there is none, -1 when nobody knows.
  int32_t S3_FileExists(const XString& bucket, const XString& name, ProgressEvent* events);
  /// Deletes an object.
  bool S3_DeleteObject(const XString& bucket, const XString& name, ProgressEvent* events);
  /// Deletes many objects with one request.
  ClsHttpResponse* S3_DeleteMultipleObjects(const XString& bucket, ClsStringArray* names, ProgressEvent* events);
  /// A URL with which anybody can fetch the object until it expires, with a signature of version 2.
  bool S3_GenerateUrl(const XString& bucket, const XString& path, ClsDateTime* expires, XString& out);
  /// A URL with which anybody can fetch the object for that many seconds, with a signature of version 4.
  bool S3_GenerateUrlV4(bool useHttps, const XString& bucket, const XString& path, int32_t numSeconds,
                        const XString& service, XString& out);

  // ---- For engines, inside an HttpFrame. Each replaces what out holds, and the last result ----

  // True: there is a whole answer, whatever its status. The result may be m_lastResult or a record of the caller's; the
  // body also becomes LastResponseBody when it is a text.
  bool quickRequestDb(std::string_view verb, const XString& url, HttpResult& result, DataBuffer& out, SocketParams& sp,
                      LogBase& log);
  ClsHttpResponse* quickRequest(std::string_view verb, const XString& url, SocketParams& sp, LogBase& log);
  bool fullRequest(const UrlObject& server, const _qxHttpRequest& request, HttpResult& result, DataBuffer& out,
                   SocketParams& sp, LogBase& log);
  // Null when there is no whole answer.
  ClsHttpResponse* sendAndCreateResponse(const UrlObject& url, const _qxHttpRequest& request, SocketParams& sp,
                                         LogBase& log);

  struct BodyRequest {
    std::string_view verb;
    const XString& url;
    std::string_view contentType;
    bool md5 = false, gzip = false;
    std::string_view filePath = {};  // of a file that is the body
  };
  // True: there is a whole answer with a status below 400. An error page is there, too.
  bool binaryRequest(const BodyRequest& request, const DataBuffer& body, HttpResult& result, DataBuffer& out,
                     SocketParams& sp, LogBase& log);
  bool binaryRequestX(const BodyRequest& request, const DataBuffer& body, XString& out, SocketParams& sp, LogBase& log);
  bool textRequest(const BodyRequest& request, const XString& text, const XString& charset, XString& out,
                   SocketParams& sp, LogBase& log);
  bool downloadTo(const XString& url, const XString& path, HttpFileMode mode, SocketParams& sp, LogBase& log);
  ClsHttpResponse* postBody(const XString& url, const XString& body, SocketParams& sp, LogBase& log);
  ClsHttpResponse* postUrlEncodedUtf8(const XString& url, _qxHttpRequest& request, SocketParams& sp, LogBase& log);

  void keepResponseBody(const HttpResult& result, const DataBuffer& body);  // as LastResponseBody, if it is a text
  // The fields that go along with each request.
  void finalizeRequestHeader(_qxHttpRequest& request, LogBase& log);
  bool loadUrl(const XString& text, UrlObject& url, LogBase& log);  // with the URL variables

  void releaseResources() override;

  _qxAwsS3 m_s3;
  XString m_s3SubResources;  // signed with the name of a bucket or an object
  XString m_s3Endpoint;
  bool m_s3Ssl = true;

 protected:
  void closeAllConnectionsHook() override;

 private:
  using _clsHttp::read;
  using _clsHttp::write;
  void read(const StringBuffer& member, XString& out);
  void write(StringBuffer& member, const XString& value);
  void putDefaultHeader(const char* name, const XString& value);
  bool hasAuthMethod(const char* name);
  void putAuthMethod(const char* name, bool use);
  bool isQuickDisconnect() { return hasUncommonOption("QuickDisconnect"); }
  void closeConnections(ProgressMonitor* monitor, LogBase& log);

  static bool isStatusBelow400(const HttpResult& result, LogBase& log);
  static bool hasBrokenOff(const HttpResult& result);
  static void setDomain(ClsHttpResponse& response, std::string_view host);
  bool quickText(const char* method, const char* verb, const XString& url, XString& out, ProgressEvent* events);
  bool quickBytes(const XString& url, DataBuffer& out, SocketParams& sp, LogBase& log);
  ClsHttpResponse* sendBody(HttpFrame& frame, const BodyRequest& request, const DataBuffer& body);
  ClsHttpResponse* sendText(const char* method, const BodyRequest& request, const XString& text, const XString& charset,
                            ProgressEvent* events);
  ClsHttpResponse* postDocument(const XString& url, _qxHttpRequest& request, DataBuffer& body, SocketParams& sp,
                                LogBase& log);
  bool xmlRpc(HttpFrame& frame, std::string_view verb, const XString& url, const XString& xml, XString& out);
  bool downloadToMemory(const XString& url, bool resumes, ClsBinData& out, SocketParams& sp, LogBase& log);
  bool downloadFile(const char* method, HttpFileMode mode, const XString& url, const XString& path,
                    ProgressEvent* events);
  bool getServiceToken(const _qxHashMap& claims, int32_t numSec, ClsCert* cert, XString& out, ProgressEvent* events);

  std::vector<std::string> m_ownHeaders;  // the names that SetRequestHeader got: ClearHeaders removes exactly these
};

}  // namespace tolvane

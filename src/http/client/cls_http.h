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

class ClsHttp : public _clsHttp {
 public:
  using HttpFileMode = HttpClient::FileMode;
  ClsHttp();
  ~ClsHttp() override;
  static ClsHttp* createNew() { return new ClsHttp; }

  // ---- Settings ----

  // Fields that go along with each request; an empty value removes them.
  void get_Accept(XString& out) { getDefaultHeader("Accept", out); }
  void put_Accept(const XString& value) { putDefaultHeader("Accept", value); }
  void get_AcceptCharset(XString& out) { getDefaultHeader("Accept-Charset", out); }
  void put_AcceptCharset(const XString& value) { putDefaultHeader("Accept-Charset", value); }
  void get_AcceptLanguage(XString& out) { getDefaultHeader("Accept-Language", out); }
  void put_AcceptLanguage(const XString& value) { putDefaultHeader("Accept-Language", value); }
  void get_Connection(XString& out) { getDefaultHeader("Connection", out); }
  void put_Connection(const XString& value) { putDefaultHeader("Connection", value); }
  void get_Referer(XString& out) { getDefaultHeader("Referer", out); }
  void put_Referer(const XString& value) { putDefaultHeader("Referer", value); }
  bool get_AutoAddHostHeader() { return read(m_control.m_addHostHeader); }
  void put_AutoAddHostHeader(bool add);
  bool get_AllowGzip() { return read(m_control.m_allowGzip); }
  void put_AllowGzip(bool allow) { write(m_control.m_allowGzip, allow); }
  bool get_AllowHeaderFolding() { return read(m_control.m_allowHeaderFolding); }
  void put_AllowHeaderFolding(bool allow) { write(m_control.m_allowHeaderFolding, allow); }

  // How to log in: one of them at most.
  bool get_BasicAuth() { return hasAuthMethod("basic"); }
  void put_BasicAuth(bool use) { putAuthMethod("basic", use); }
  bool get_DigestAuth() { return hasAuthMethod("digest"); }
  void put_DigestAuth(bool use) { putAuthMethod("digest", use); }
  bool get_NegotiateAuth() { return hasAuthMethod("negotiate"); }
  void put_NegotiateAuth(bool use) { putAuthMethod("negotiate", use); }
  bool get_NtlmAuth() { return hasAuthMethod("ntlm"); }
  void put_NtlmAuth(bool use) { putAuthMethod("ntlm", use); }
  bool get_OAuth1() { return hasAuthMethod("oauth1"); }
  void put_OAuth1(bool use) { putAuthMethod("oauth1", use); }

  void get_OAuthCallback(XString& out) { read(m_control.m_oauth1.m_callback, out); }
  void put_OAuthCallback(const XString& url) { write(m_control.m_oauth1.m_callback, url); }
  void get_OAuthConsumerKey(XString& out) { read(m_control.m_oauth1.m_consumerKey, out); }
  void put_OAuthConsumerKey(const XString& key) { write(m_control.m_oauth1.m_consumerKey, key); }
  void get_OAuthConsumerSecret(XString& out) { read(m_control.m_oauth1.m_consumerSecret, out); }
  void put_OAuthConsumerSecret(const XString& secret) { write(m_control.m_oauth1.m_consumerSecret, secret); }
  void get_OAuthRealm(XString& out) { read(m_control.m_oauth1.m_realm, out); }
  void put_OAuthRealm(const XString& realm) { write(m_control.m_oauth1.m_realm, realm); }
  void get_OAuthSigMethod(XString& out) { read(m_control.m_oauth1.m_signatureMethod, out); }
  void put_OAuthSigMethod(const XString& name) { write(m_control.m_oauth1.m_signatureMethod, name); }
  void get_OAuthToken(XString& out) { read(m_control.m_oauth1.m_token, out); }
  void put_OAuthToken(const XString& token) { write(m_control.m_oauth1.m_token, token); }
  void get_OAuthTokenSecret(XString& out) { read(m_control.m_oauth1.m_tokenSecret, out); }
  void put_OAuthTokenSecret(const XString& secret) { write(m_control.m_oauth1.m_tokenSecret, secret); }
  void get_OAuthVerifier(XString& out) { read(m_control.m_oauth1.m_verifier, out); }
  void put_OAuthVerifier(const XString& verifier) { write(m_control.m_oauth1.m_verifier, verifier); }
  bool SetOAuthRsaKey(ClsPrivateKey* key);

  // Cookies are sent and saved only with a directory, or with "memory" in its place.
  void get_CookieDir(XString& out) { read(m_control.m_cookieDir, out); }
  void put_CookieDir(const XString& directory) { write(m_control.m_cookieDir, directory); }
  bool get_SaveCookies() { return read(m_control.m_saveCookies); }
  void put_SaveCookies(bool save) { write(m_control.m_saveCookies, save); }
  bool get_SendCookies() { return read(m_control.m_sendCookies); }
  void put_SendCookies(bool send) { write(m_control.m_sendCookies, send); }

  // What counts as fresh in the cache. Periods are minutes.
  int32_t get_DefaultFreshPeriod() { return read(m_control.m_cacheControl.m_defaultFreshPeriod); }
  void put_DefaultFreshPeriod(int32_t minutes) { write(m_control.m_cacheControl.m_defaultFreshPeriod, minutes); }
  int32_t get_FreshnessAlgorithm() { return read(m_control.m_cacheControl.m_freshnessAlgorithm); }
  void put_FreshnessAlgorithm(int32_t number) { write(m_control.m_cacheControl.m_freshnessAlgorithm, number); }
  bool get_IgnoreMustRevalidate() { return read(m_control.m_cacheControl.m_ignoreMustRevalidate); }
  void put_IgnoreMustRevalidate(bool ignore) { write(m_control.m_cacheControl.m_ignoreMustRevalidate, ignore); }
  bool get_IgnoreNoCache() { return read(m_control.m_cacheControl.m_ignoreNoCache); }
  void put_IgnoreNoCache(bool ignore) { write(m_control.m_cacheControl.m_ignoreNoCache, ignore); }
  int32_t get_LMFactor() { return read(m_control.m_cacheControl.m_lmFactor); }
  void put_LMFactor(int32_t percent) { write(m_control.m_cacheControl.m_lmFactor, percent); }
  int32_t get_MaxFreshPeriod() { return read(m_control.m_cacheControl.m_maxFreshPeriod); }
  void put_MaxFreshPeriod(int32_t minutes) { write(m_control.m_cacheControl.m_maxFreshPeriod, std::max(minutes, 1)); }
  int32_t get_MinFreshPeriod() { return read(m_control.m_cacheControl.m_minFreshPeriod); }
  void put_MinFreshPeriod(int32_t minutes) { write(m_control.m_cacheControl.m_minFreshPeriod, std::max(minutes, 1)); }

  bool get_KeepResponseBody() { return read(m_keepResponseBody); }
  void put_KeepResponseBody(bool keep) { write(m_keepResponseBody, keep); }
  int32_t get_MaxConnections();
  void put_MaxConnections(int32_t n);
  void get_RedirectVerb(XString& out) { read(m_control.m_redirectVerb, out); }
  void put_RedirectVerb(const XString& verb) { write(m_control.m_redirectVerb, verb); }
  void get_RequiredContentType(XString& out) { read(m_control.m_requiredContentType, out); }
  void put_RequiredContentType(const XString& type);  // without its parameters
  int32_t get_SendBufferSize() { return read(m_control.m_sendBufferSize); }
  void put_SendBufferSize(int32_t bytes);
  void get_SessionLogFilename(XString& out) { read(m_pool.m_sessionLogPath, out); }
  void put_SessionLogFilename(const XString& path) { write(m_pool.m_sessionLogPath, path); }
  void get_StreamResponseBodyPath(XString& out) { read(m_control.m_streamResponseBodyPath, out); }
  void put_StreamResponseBodyPath(const XString& path) { write(m_control.m_streamResponseBodyPath, path); }
  void put_BandwidthThrottleUp(int32_t bytesPerSecond) override;
  void put_BandwidthThrottleDown(int32_t bytesPerSecond) override;

  void get_AwsAccessKey(XString& out) { read(m_s3.m_accessKey, out); }
  void put_AwsAccessKey(const XString& key) { write(m_s3.m_accessKey, key); }
  void get_AwsSecretKey(XString& out) { read(m_s3.m_secretKey, out); }
  void put_AwsSecretKey(const XString& key) { write(m_s3.m_secretKey, key); }
  void get_AwsRegion(XString& out) { read(m_s3.m_region, out); }
  void put_AwsRegion(const XString& region) { write(m_s3.m_region, region); }
  int32_t get_AwsSignatureVersion() { return read(m_s3.m_signatureVersion); }
  void put_AwsSignatureVersion(int32_t version) { write(m_s3.m_signatureVersion, version < 4 ? 2 : 4); }
  void get_AwsEndpoint(XString& out) { read(m_s3Endpoint, out); }
  void put_AwsEndpoint(const XString& host) { write(m_s3Endpoint, host); }
  void get_AwsSubResources(XString& out) { read(m_s3SubResources, out); }
  void put_AwsSubResources(const XString& query);  // without "?" in front
  bool get_S3Ssl() { return read(m_s3Ssl); }
  void put_S3Ssl(bool tls) { write(m_s3Ssl, tls); }

  void SetRequestHeader(const XString& name, const XString& value);
  void RemoveRequestHeader(const XString& name);
  void ClearHeaders();  // those of SetRequestHeader
  bool GetRequestHeader(const XString& name, XString& out);
  bool HasRequestHeader(const XString& name);
  bool SetUrlVar(const XString& name, const XString& value);
  void ClearUrlVars();

  // ---- The last request ----

  int32_t get_LastStatus() { return m_lastResult.m_responseHeader.getStatusCode(); }
  void get_LastStatusText(XString& out);
  void get_LastHeader(XString& out);  // as sent
  void get_LastResponseHeader(XString& out);
  void get_LastContentType(XString& out);
  void get_LastModDate(XString& out);  // 2015-10-21, or empty
  void get_LastResponseBody(XString& out) { read(m_lastResponseBody, out); }

  // ---- A verb and a URL. Where the text or the bytes are the result, a status from 400 on is a failure ----

  bool QuickGetStr(const XString& url, XString& out, ProgressEvent* events);
  bool QuickDeleteStr(const XString& url, XString& out, ProgressEvent* events);
  bool QuickPutStr(const XString& url, XString& out, ProgressEvent* events);
  bool QuickGetSb(const XString& url, ClsStringBuilder* out, ProgressEvent* events);
  bool QuickGet(const XString& url, DataBuffer& out, ProgressEvent* events);
  bool QuickGetBd(const XString& url, ClsBinData* out, ProgressEvent* events);
  ClsHttpResponse* QuickGetObj(const XString& url, ProgressEvent* events);
  ClsHttpResponse* QuickRequest(const XString& verb, const XString& url, ProgressEvent* events);

  // ---- Requests with a body. md5 adds a Content-MD5 field, and gzip compresses the body ----

  // These give a response also when nobody has answered: its status is 0 then.
  ClsHttpResponse* PBinary(const XString& verb, const XString& url, const DataBuffer& body, const XString& contentType,
                           bool md5, bool gzip, ProgressEvent* events);
  ClsHttpResponse* PBinaryBd(const XString& verb, const XString& url, ClsBinData* body, const XString& contentType,
                             bool md5, bool gzip, ProgressEvent* events);
  ClsHttpResponse* PText(const XString& verb, const XString& url, const XString& text, const XString& charset,
                         const XString& contentType, bool md5, bool gzip, ProgressEvent* events);
  ClsHttpResponse* PTextSb(const XString& verb, const XString& url, ClsStringBuilder* text, const XString& charset,
                           const XString& contentType, bool md5, bool gzip, ProgressEvent* events);
  bool PostBinary(const XString& url, const DataBuffer& body, const XString& contentType, bool md5, bool gzip,
                  XString& out, ProgressEvent* events);
  bool PutBinary(const XString& url, const DataBuffer& body, const XString& contentType, bool md5, bool gzip,
                 XString& out, ProgressEvent* events);
  bool PutText(const XString& url, const XString& text, const XString& charset, const XString& contentType, bool md5,
               bool gzip, XString& out, ProgressEvent* events);
  ClsHttpResponse* PostJson(const XString& url, const XString& json, ProgressEvent* events);
  ClsHttpResponse* PostJson2(const XString& url, const XString& contentType, const XString& json,
                             ProgressEvent* events);
  ClsHttpResponse* PostJson3(const XString& url, const XString& contentType, ClsJsonObject* json,
                             ProgressEvent* events);
  ClsHttpResponse* PostXml(const XString& url, const XString& xml, const XString& charset, ProgressEvent* events);
  ClsHttpResponse* PostUrlEncoded(const XString& url, ClsHttpRequest* request, ProgressEvent* events);
  bool XmlRpc(const XString& url, const XString& xml, XString& out, ProgressEvent* events);
  bool XmlRpcPut(const XString& url, const XString& xml, XString& out, ProgressEvent* events);
  ClsHttpResponse* SynchronousRequest(const XString& domain, int32_t port, bool ssl, ClsHttpRequest* request,
                                      ProgressEvent* events);
  ClsHttpResponse* GetHead(const XString& url, ProgressEvent* events);

  // ---- Downloads ----

  bool Download(const XString& url, const XString& path, ProgressEvent* events);
  bool DownloadAppend(const XString& url, const XString& path, ProgressEvent* events);
  bool ResumeDownload(const XString& url, const XString& path, ProgressEvent* events);
  bool DownloadBd(const XString& url, ClsBinData* out, ProgressEvent* events);
  bool ResumeDownloadBd(const XString& url, ClsBinData* out, ProgressEvent* events);
  bool DownloadSb(const XString& url, const XString& charset, ClsStringBuilder* out, ProgressEvent* events);  // appends
  bool DownloadHash(const XString& url, const XString& hashAlgorithm, const XString& encoding, XString& out,
                    ProgressEvent* events);

  // ---- Services ----

  bool CloseAllConnections(ProgressEvent* events);
  void DnsCacheClear();
  bool GetCookieXml(const XString& domain, XString& out);
  bool SetCookieXml(const XString& domain, const XString& xml);
  void ClearInMemoryCookies();
  ClsCert* GetServerSslCert(const XString& host, int32_t port, ProgressEvent* events);
  bool RenderGet(const XString& url, XString& out);  // what QuickGetStr would send
  // An access token for a service account of Google's, whose key the certificate has.
  bool G_SvcOauthAccessToken(const XString& iss, const XString& scope, const XString& sub, int32_t numSec,
                             ClsCert* cert, XString& out, ProgressEvent* events);
  bool G_SvcOauthAccessToken2(ClsHashtable* claims, int32_t numSec, ClsCert* cert, XString& out, ProgressEvent* events);
  bool SharePointOnlineAuth(const XString& siteUrl, const XString& login, ClsSecureString* password, ClsBase* extraInfo,
                            ProgressEvent* events);

  bool GetDomain(const XString& url, XString& out);
  bool GetUrlPath(const XString& url, XString& out);
  bool ExtractMetaRefreshUrl(const XString& html, XString& out);
  bool GenTimeStamp(XString& out);
  bool UrlEncode(const XString& text, XString& out);
  bool UrlDecode(const XString& text, XString& out);

  bool CreateOcspRequest(ClsJsonObject* description, ClsBinData* out);
  int32_t ParseOcspReply(ClsBinData* reply, ClsJsonObject* out);  // the status of the response, or -1
  bool CreateTimestampRequest(const XString& hashAlgorithm, const XString& hash, const XString& policyOid,
                              bool addNonce, bool requestTsaCert, ClsBinData* out);
  int32_t VerifyTimestampReply(ClsBinData* reply, ClsCert* tsaCert);  // the status, or below 0

  // ---- Amazon S3 ----

  bool S3_CreateBucket(const XString& bucket, ProgressEvent* events);
  bool S3_DeleteBucket(const XString& bucket, ProgressEvent* events);
  bool S3_ListBuckets(XString& out, ProgressEvent* events);
  bool S3_ListBucketObjects(const XString& bucketAndQuery, XString& out, ProgressEvent* events);
  bool S3_UploadBytes(const DataBuffer& bytes, const XString& contentType, const XString& bucket, const XString& name,
                      ProgressEvent* events);
  bool S3_UploadBd(ClsBinData* bytes, const XString& contentType, const XString& bucket, const XString& name,
                   ProgressEvent* events);
  bool S3_UploadString(const XString& text, const XString& charset, const XString& contentType, const XString& bucket,
                       const XString& name, ProgressEvent* events);
  bool S3_UploadFile(const XString& path, const XString& contentType, const XString& bucket, const XString& name,
                     ProgressEvent* events);
  bool S3_DownloadBytes(const XString& bucket, const XString& name, DataBuffer& out, ProgressEvent* events);
  bool S3_DownloadBd(const XString& bucket, const XString& name, ClsBinData* out, ProgressEvent* events);
  bool S3_DownloadString(const XString& bucket, const XString& name, const XString& charset, XString& out,
                         ProgressEvent* events);
  bool S3_DownloadFile(const XString& bucket, const XString& name, const XString& path, ProgressEvent* events);
  int32_t S3_FileExists(const XString& bucket, const XString& name, ProgressEvent* events);  // 1, 0 or -1
  bool S3_DeleteObject(const XString& bucket, const XString& name, ProgressEvent* events);
  ClsHttpResponse* S3_DeleteMultipleObjects(const XString& bucket, ClsStringArray* names, ProgressEvent* events);
  bool S3_GenerateUrl(const XString& bucket, const XString& path, ClsDateTime* expires, XString& out);
  bool S3_GenerateUrlV4(bool useHttps, const XString& bucket, const XString& path, int32_t numSeconds,
                        const XString& service, XString& out);

  // ---- For engines, inside an HttpFrame. Each replaces what out holds, and the last result ----

  // True: there is a whole answer, whatever its status. The result may be m_lastResult or a record of the caller's; the
  // body also becomes LastResponseBody when it is a text.
  bool quickRequestDb(std::string_view verb, const XString& url, HttpResult& result, DataBuffer& out, SocketParams& sp,
                      LogBase& log);
  ClsHttpResponse* quickRequest(std::string_view verb, const XString& url, SocketParams& sp, LogBase& log);
  bool fullRequest(std::string_view host, uint32_t port, bool tls, const _qxHttpRequest& request, HttpResult& result,
                   DataBuffer& out, SocketParams& sp, LogBase& log);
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

  // The fields that go along with each request.
  void finalizeRequestHeader(_qxHttpRequest& request, LogBase& log);
  // With the URL variables. A login in the URL becomes that of the object.
  bool loadUrl(const XString& text, UrlObject& url, SocketParams& sp, LogBase& log);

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

  static constexpr uint32_t kMaxKeptBody = 65536;
  void keepResponseBody(const HttpResult& result, const DataBuffer& body);
  static bool isStatusBelow400(const HttpResult& result, LogBase& log);
  static void setDomain(ClsHttpResponse& response, std::string_view host);
  bool quickText(const char* method, const char* verb, const XString& url, XString& out, ProgressEvent* events);
  bool quickBytes(const XString& url, DataBuffer& out, SocketParams& sp, LogBase& log);
  void takeText(DataBuffer& body, XString& out);
  ClsHttpResponse* sendBody(HttpFrame& frame, const BodyRequest& request, const DataBuffer& body);
  ClsHttpResponse* sendText(const char* method, const BodyRequest& request, const XString& text, const XString& charset,
                            ProgressEvent* events);
  ClsHttpResponse* postDocument(const XString& url, _qxHttpRequest& request, DataBuffer& body, SocketParams& sp,
                                LogBase& log);
  bool xmlRpc(HttpFrame& frame, std::string_view verb, const XString& url, const XString& xml, XString& out);
  bool downloadFile(const char* method, HttpFileMode mode, const XString& url, const XString& path,
                    ProgressEvent* events);
  bool getServiceToken(const _qxHashMap& claims, int32_t numSec, ClsCert* cert, XString& out, ProgressEvent* events);

  std::vector<std::string> m_ownHeaders;  // the names that SetRequestHeader got: ClearHeaders removes exactly these
};

}  // namespace tolvane

// The public class Rest: requests to an HTTP service over one connection that is kept. A request is made of what the
// object holds (fields, parameters, parts, logins) and what the method gets. All of that stays for the next one.
//
//   auto rest = Ref<ClsRest>::adopt(ClsRest::createNew());
//   rest->put_RequireSslCertVerify(true);
//   if (!rest->Connect(host, 443, true, true, events)) ...
//   rest->AddQueryParam(XString("grant_type"), XString("refresh_token"));
//   XString answer;
//   const bool answered = rest->FullRequestFormUrlEncoded(XString("POST"), path, answer, events);
//   if (answered && rest->get_ResponseStatusCode() == 200) ...
//
// Any thread may call it. Requests go one by one; Disconnect ends the one that waits. A connection is used for the next
// request only when the answer before it was read to its end: what a script leaves unread is read and dropped then.
#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/lists/pairs.h"
#include "mail/mime/mime_header.h"
#include "net/connection/cls_tls.h"
#include "net/connection/socket2.h"
#include "net/tls/tls_session_info.h"

namespace tolvane {

class ClsAuthAws;
class ClsAuthAzureAD;
class ClsAuthAzureSAS;
class ClsAuthAzureStorage;
class ClsAuthGoogle;
class ClsBinData;
class ClsOAuth1;
class ClsOAuth2;
class ClsSecureString;
class ClsSocket;
class ClsStream;
class ClsStringBuilder;
class ClsUrl;
class HttpResponseHeader;
class RestAnswer;
struct HttpBodyTarget;
struct Origin;
struct RestBody;
struct RestRequestPart;

/// Requests to a web service over one connection that is kept. Header fields, parameters, parts and logins stay for the
/// next request. Of the logins, the one that was set last counts. A `FullRequest...` method succeeds when there was an answer: look at `ResponseStatusCode`.
/// - A `Rest` object of its own checks no certificate. Set `RequireSslCertVerify` on a `Socket` and hand that over with
///   `UseConnection`.
/// - Values are encoded on their way: give `AddQueryParam` and `AddPathParam` plain text. A path keeps the escapes that
///   it has.
/// - Without `autoReconnect`, a request fails once the server has closed the connection. With it, only GET and HEAD are
///   sent a second time when nobody knows whether the first one arrived.
/// - After `SendReq...` call `ReadResponseHeader` and then one `ReadResp...` method. What you leave unread is dropped.
/// - A stream without a source sends what the script writes into it: run the request as a task, write, and call
///   `WriteClose`.
class ClsRest : public _clsTls {
 public:
  ClsRest();
  ~ClsRest() override;
  static ClsRest* createNew();
  int64_t heapBytes() const override { return m_heapBytes; }

  // ---- the connection ----
  /// Connects to a server. With `autoReconnect`, later requests connect again when the server has closed the
  /// connection.
  bool Connect(const XString& host, int32_t port, bool tls, bool autoReconnect, ProgressEvent* events);
  /// Closes the connection, and ends a request that waits.
  bool Disconnect(int32_t maxWaitMs, ProgressEvent* events);
  /// Uses the connection of a `Socket`, with its proxies and TLS settings.
  bool UseConnection(ClsSocket* socket, bool autoReconnect);

  // ---- what requests are made of ----
  // With PartSelector, the fields are those of that part.
  /// Sets a header field, of the part that `PartSelector` names if there is one. Without a value, the field goes.
  bool AddHeader(const XString& name, const XString& value);
  /// Removes a header field.
  bool RemoveHeader(const XString& name);
  /// Removes the header fields.
  bool ClearAllHeaders();
  /// Sets a query parameter. Give it plain text: it is encoded on its way.
  bool AddQueryParam(const XString& name, const XString& value);
  /// Sets a query parameter to the text of a `StringBuilder`.
  bool AddQueryParamSb(const XString& name, ClsStringBuilder* value);
  /// Sets parameters from a text such as `a=1&b=2`. Of one name the last value counts: repeated names belong into the
  /// path of the request.
  bool AddQueryParams(const XString& query);
  /// Removes a query parameter.
  bool RemoveQueryParam(const XString& name);
  /// Removes the query parameters.
  bool ClearAllQueryParams();
  /// The name, wherever it stands in a path, is replaced by the value.
  bool AddPathParam(const XString& name, const XString& value);
  /// Removes the path parameters.
  bool ClearAllPathParams();
  /// The bytes of a `BinData` become the body of the part that `PartSelector` names.
  bool SetMultipartBodyBd(ClsBinData* body);
  /// Bytes become the body of the part that `PartSelector` names.
  bool SetMultipartBodyBinary(const DataBuffer& body);
  /// The text of a `StringBuilder` becomes the body of the part that `PartSelector` names.
  bool SetMultipartBodySb(ClsStringBuilder* body);
  /// A text becomes the body of the part that `PartSelector` names.
  bool SetMultipartBodyString(const XString& body);
  /// What a stream brings becomes the body of the part that `PartSelector` names.
  bool SetMultipartBodyStream(ClsStream* body);
  /// Removes the parts of the `multipart` body.
  bool ClearAllParts();

  // ---- logins: the one that is set last counts ----
  /// Signs requests as Amazon's services want it.
  bool SetAuthAws(ClsAuthAws* settings);
  /// Sends the access token of that object.
  bool SetAuthAzureAD(ClsAuthAzureAD* tokens);
  /// Adds the shared access signature of that object.
  bool SetAuthAzureSas(ClsAuthAzureSAS* settings);
  /// Signs requests as Azure Storage wants it.
  bool SetAuthAzureStorage(ClsAuthAzureStorage* settings);
  /// Sends a login and a password. Empty texts end any login.
  bool SetAuthBasic(const XString& login, const XString& password);
  /// The same as `SetAuthBasic`, from `SecureString` objects.
  bool SetAuthBasicSecure(ClsSecureString* login, ClsSecureString* password);
  /// Sends the access token of that object.
  bool SetAuthGoogle(ClsAuthGoogle* tokens);
  /// Signs requests by OAuth 1.0a, in a header field or in the query.
  bool SetAuthOAuth1(ClsOAuth1* settings, bool useQueryParams);
  /// Sends the access token of that object.
  bool SetAuthOAuth2(ClsOAuth2* tokens);
  /// Forgets the login.
  bool ClearAuth();
  /// Signs the request with the query parameters that a marketplace asks for.
  bool AddMwsSignature(const XString& verb, const XString& path, const XString& host, const XString& secretKey);

  // ---- a request with its answer. The status of the answer is no part of the result ----
  /// Sends a request without a body and gives the text of the answer.
  bool FullRequestNoBody(const XString& verb, const XString& path, XString& answer, ProgressEvent* events);
  /// Sends a request without a body and gets the bytes of the answer.
  bool FullRequestNoBodyBd(const XString& verb, const XString& path, ClsBinData* answer, ProgressEvent* events);
  /// Sends a request without a body and gets the text of the answer.
  bool FullRequestNoBodySb(const XString& verb, const XString& path, ClsStringBuilder* answer, ProgressEvent* events);
  /// Sends a text and gives the text of the answer.
  bool FullRequestString(const XString& verb, const XString& path, const XString& body, XString& answer,
                         ProgressEvent* events);
  /// Sends bytes and gives the text of the answer.
  bool FullRequestBinary(const XString& verb, const XString& path, const DataBuffer& body, XString& answer,
                         ProgressEvent* events);
  /// Sends the bytes of a `BinData` and gets the text of the answer.
  bool FullRequestBd(const XString& verb, const XString& path, ClsBinData* body, ClsStringBuilder* answer,
                     ProgressEvent* events);
  /// Sends the text of a `StringBuilder` and gets the text of the answer.
  bool FullRequestSb(const XString& verb, const XString& path, ClsStringBuilder* body, ClsStringBuilder* answer,
                     ProgressEvent* events);
  /// Sends the query parameters as a form and gives the text of the answer.
  bool FullRequestFormUrlEncoded(const XString& verb, const XString& path, XString& answer, ProgressEvent* events);
  /// Sends the parts and gives the text of the answer.
  bool FullRequestMultipart(const XString& verb, const XString& path, XString& answer, ProgressEvent* events);
  /// Sends what a stream brings and gives the text of the answer.
  bool FullRequestStream(const XString& verb, const XString& path, ClsStream* body, XString& answer,
                         ProgressEvent* events);

  // ---- a request alone ----
  /// Sends a request without a body, and does not wait for the answer: call `ReadResponseHeader` next.
  bool SendReqNoBody(const XString& verb, const XString& path, ProgressEvent* events);
  /// Sends a request with a text, and does not wait for the answer.
  bool SendReqStringBody(const XString& verb, const XString& path, const XString& body, ProgressEvent* events);
  /// Sends a request with the text of a `StringBuilder`, and does not wait for the answer.
  bool SendReqSb(const XString& verb, const XString& path, ClsStringBuilder* body, ProgressEvent* events);
  /// Sends a request with bytes, and does not wait for the answer.
  bool SendReqBinaryBody(const XString& verb, const XString& path, const DataBuffer& body, ProgressEvent* events);
  /// Sends a request with the bytes of a `BinData`, and does not wait for the answer.
  bool SendReqBd(const XString& verb, const XString& path, ClsBinData* body, ProgressEvent* events);
  /// Sends the query parameters as a form, and does not wait for the answer.
  bool SendReqFormUrlEncoded(const XString& verb, const XString& path, ProgressEvent* events);
  /// Sends a request with the parts, and does not wait for the answer.
  bool SendReqMultipart(const XString& verb, const XString& path, ProgressEvent* events);
  /// Sends a request with what a stream brings, and does not wait for the answer.
  bool SendReqStreamBody(const XString& verb, const XString& path, ClsStream* body, ProgressEvent* events);

  // ---- its answer: first the header, then the body ----
  /// Waits for the answer to a `SendReq...` method and gives its status, or -1. Then read the body.
  int32_t ReadResponseHeader(ProgressEvent* events);
  /// Reads the body of the answer as text.
  bool ReadRespBodyString(XString& out, ProgressEvent* events);
  /// Reads the text of the answer and appends it to a `StringBuilder`.
  bool ReadRespSb(ClsStringBuilder* out, ProgressEvent* events);
  /// Reads the body of the answer as bytes.
  bool ReadRespBodyBinary(DataBuffer& out, ProgressEvent* events);
  /// Reads the body of the answer into a `BinData`.
  bool ReadRespBd(ClsBinData* out, ProgressEvent* events);
  /// Reads the body of the answer into a stream. With `setCharset`, the stream's charset becomes that of the answer.
  bool ReadRespBodyStream(ClsStream* out, bool setCharset, ProgressEvent* events);
  /// Bodies of answers with this status go into a stream: 200, or -200 for all from 200 to 299, or -210 for 210 to 219.
  bool SetResponseBodyStream(int32_t expectedStatus, bool setCharset, ClsStream* out);
  /// Answers go to the results of the methods again.
  void ClearResponseBodyStream();

  /// The status of the answer, such as 200 or 404; -1 when the last request got none.
  int32_t get_ResponseStatusCode() const { return m_statusCode; }
  /// The words beside the status, such as `Not Found`.
  void get_ResponseStatusText(XString& out) { read(m_statusText, out); }
  /// The header of the last answer.
  void get_ResponseHeader(XString& out);
  /// The number of header fields of the last answer.
  int32_t get_NumResponseHeaders();
  /// The value of a header field of the last answer.
  bool ResponseHdrByName(const XString& name, XString& out);
  /// The name of a header field of the last answer by its index.
  bool ResponseHdrName(int32_t index, XString& out);
  /// The value of a header field of the last answer by its index.
  bool ResponseHdrValue(int32_t index, XString& out);
  /// Where the last answer redirects to, if it does.
  ClsUrl* RedirectUrl();

  // ---- settings, and what was sent ----
  /// It is only stored: servers refuse folded lines.
  bool get_AllowHeaderFolding() { return read(m_allowHeaderFolding); }
  void put_AllowHeaderFolding(bool on) { write(m_allowHeaderFolding, on); }
  /// It is only stored.
  bool get_AllowHeaderQB() { return read(m_allowHeaderQB); }
  void put_AllowHeaderQB(bool on) { write(m_allowHeaderQB, on); }
  /// The field `Authorization` of all requests, in the place of the login that was set before. With such a login it
  /// tells what the last request has sent.
  void get_Authorization(XString& out);
  void put_Authorization(const XString& value) { putField("Authorization", value); }
  /// The field `Host`, when it must not be the name that `Connect` got. Set it after `Connect`, which removes it.
  void get_Host(XString& out) { getField("Host", out); }
  void put_Host(const XString& value) { putField("Host", value); }
  /// Requests go to nobody: `GetLastDebugRequest` shows what would have been sent.
  bool get_DebugMode() { return read(m_debugMode); }
  void put_DebugMode(bool on) { write(m_debugMode, on); }
  /// What the last request would have sent, in `DebugMode`.
  bool GetLastDebugRequest(ClsBinData* out);
  /// Milliseconds without a byte after which a call gives up, 30000 at first; 0: it waits for hours.
  int32_t get_IdleTimeoutMs() { return read(m_idleTimeout).forScript(); }
  void put_IdleTimeoutMs(int32_t ms) { write(m_idleTimeout, MaxWait::ofScript(ms)); }
  /// The header of the last request.
  void get_LastRequestHeader(XString& out);
  /// The first line of the last request, such as `GET /a HTTP/1.1`, with its CR LF.
  void get_LastRequestStartLine(XString& out);
  /// The part of a `multipart` body that `AddHeader` and `SetMultipartBody...` mean: `1`, or `2.1` for a part within a
  /// part. Empty: the request itself.
  void get_PartSelector(XString& out) { read(m_partSelector, out); }
  void put_PartSelector(const XString& selector);  // "1", "2.1" ...; empty: none
  /// `PercentDone` tells of what is sent, in place of what comes.
  bool get_PercentDoneOnSend() { return read(m_percentDoneOnSend); }
  void put_PercentDoneOnSend(bool on) { write(m_percentDoneOnSend, on); }
  /// Sends a stream whose length is known with that length, as at first, instead of in chunks.
  bool get_StreamNonChunked() { return read(m_streamNonChunked); }
  void put_StreamNonChunked(bool on) { write(m_streamNonChunked, on); }

  // ---- for other classes. Each takes the lock; one call at a time may talk to the server ----
  bool addHeader(std::string_view name, const char* value, bool allowDuplicates, LogBase& log);
  bool sendReqFormUrlEncoded(const XString& verb, const XString& path, SocketParams& sp, LogBase& log);
  int32_t readResponseHeader(SocketParams& sp, LogBase& log);  // the status, or -1
  bool readRespBodyString(XString& out, SocketParams& sp, LogBase& log);
  bool fullRequestGetResponse(XString& out, SocketParams& sp, LogBase& log);  // after the request was sent
  bool getResponseHeaderField(std::string_view name, StringBuffer& out);      // of the last answer; replaces
  std::string getResponseHeaderList(std::string_view name);                   // of all fields of that name
  bool isConnectedTo(const Origin& server);                                   // also after a change of the socket
  Ref<Socket2> getConnectionForWebSocket();                                   // may be none

 private:
  friend class RestFrame;
  // How far the connection is with the last request.
  enum class Step : uint8_t { Ready, HeaderToCome, BodyToCome, Upgraded };
  using Parts = std::vector<std::unique_ptr<RestRequestPart>>;
  // One request. It begins as a copy of what the script has set, and nothing of it stays for the next one.
  struct Head {
    explicit Head(const ClsRest& rest);
    MimeHeader fields;
    _qxParamSet params;
    const uint32_t numLogins;
    std::string hash;  // of the body, for the signature of Amazon
    uint64_t bodySize = 0;
    bool sendsForm = false;                                  // the query parameters are the body
    std::string_view ownForm;                                // the body, when it is one that a script has written
    MimeHeader::HttpSkip skip = {.transferEncoding = true};  // fields that are not for this request
  };
  // Where the token for the Authorization field comes from.
  struct TokenSource {
    Ref<ClsBase> owner;
    void (*read)(ClsBase& owner, XString& token, XString& type) = nullptr;
    const char* missing = nullptr;  // what is said when there is none
  };
  struct BasicLogin {
    XBurnAfterUsing name, password;
  };
  // How requests log in. Only one of them is there: the one that the script has set last.
  struct Login {
    Ref<ClsAuthAws> aws;
    Ref<ClsAuthAzureStorage> azureStorage;
    Ref<ClsAuthAzureSAS> azureSas;
    Ref<ClsOAuth1> oauth1;
    bool isInQuery = false;  // the signature of OAuth 1.0a
    TokenSource token;
    std::unique_ptr<BasicLogin> basic;
    std::unique_ptr<XBurnAfterUsing> sentField;  // "Authorization", of the last request
  };

  // cls_rest.cpp
  void getField(std::string_view name, XString& out);
  void putField(std::string_view name, const XString& value);
  MimeHeader& targetHeader();
  template <class Part>
  Part& edit(Part& part) {
    ++m_numEdits;
    return part;
  }
  RestRequestPart* getSelectedPart(LogBase& log);  // made when there is none; null without a valid selector
  template <class Set>
  bool setPartBody(const char* method, Set set);
  bool setLogin(const char* method, Login login);
  bool setBasicLogin(const char* method, const XString& login, const XString& password);

  // cls_rest_connection.cpp
  bool openConnection(bool resume, SocketParams& sp, LogBase& log);
  bool takeFromSocket(ClsSocket& socket);
  bool checkEstablishConnection(SocketParams& sp, LogBase& log);
  bool dropUnreadAnswer(SocketParams& sp, LogBase& log);
  void dropConnection(LogBase& log);  // at once: it is out of step, or dead
  void disconnect(MaxWait maxWait, LogBase& log);
  void checkAwsHost(LogBase& log);
  bool send(std::string_view bytes, RestAnswer& early, SocketParams& sp, LogBase& log);

  // cls_rest_head.cpp
  bool preparePath(const XString& given, StringBuffer& path, LogBase& log);
  bool buildHead(std::string_view verb, std::string_view path, Head& head, StringBuffer& out, LogBase& log);
  void buildStartLine(std::string_view verb, std::string_view path, const Head& head, LogBase& log);
  bool setHostHeader(Head& head, LogBase& log);
  bool setAuthorization(std::string_view verb, std::string_view path, Head& head, LogBase& log);
  void setAuthBasic(Head& head, LogBase& log);
  bool setBearerToken(Head& head, LogBase& log);
  bool isMwsHost() const;
  void logWithoutSecrets(const char* tag, std::string_view text, LogBase& log) const;

  // cls_rest_auth.cpp
  bool addAuthOAuth1(std::string_view verb, std::string_view path, Head& head, LogBase& log);
  bool addAuthAws(std::string_view verb, std::string_view path, Head& head, LogBase& log);
  bool addAuthAzureStorage(std::string_view verb, std::string_view path, Head& head, LogBase& log);
  bool addAzureSasAuthorization(Head& head, LogBase& log);
  std::string awsBodyHash(const DataBuffer* body);  // null: only what the script has computed

  // cls_rest_body.cpp, cls_rest_multipart.cpp
  bool sendReqNoBody(std::string_view verb, const XString& path, SocketParams& sp, LogBase& log);
  // What is encoded already goes out as it is; so does what is rendered, whose fields stand in its parts.
  enum class Form : uint8_t { Plain, Encoded, Rendered };
  bool sendReqBody(std::string_view verb, const XString& path, const DataBuffer& body, Form form, Head& head,
                   SocketParams& sp, LogBase& log);
  bool sendReqBytes(std::string_view verb, const XString& path, const DataBuffer& body, SocketParams& sp, LogBase& log);
  bool sendReqMultipart(std::string_view verb, const XString& path, SocketParams& sp, LogBase& log);
  bool sendReqStreamBody(std::string_view verb, const XString& path, ClsStream& stream, SocketParams& sp, LogBase& log);
  bool sendRequest(std::string_view verb, const XString& path, Head& head, const RestBody& body, SocketParams& sp,
                   LogBase& log);
  bool mayContinue(const Head& head, SocketParams& sp, LogBase& log);
  // cls_rest_methods.cpp
  const HttpResponseHeader* lastHeader() const;
  bool mayRepeat(std::string_view verb, const SocketParams& sp) const;
  bool fullRequestBody(const char* method, const XString& verb, const XString& path, const DataBuffer* bytes,
                       const XString* text, XString& answer, ProgressEvent* events);
  bool sendReqStringBody(const char* method, const XString& verb, const XString& path, const XString& body,
                         ProgressEvent* events);
  bool readRespBody(const char* method, DataBuffer& bytes, XString* text, ProgressEvent* events);

  // cls_rest_response.cpp
  bool readFinalHeader(RestAnswer& answer, SocketParams& sp, LogBase& log);
  int32_t readHeader(RestAnswer& answer, SocketParams& sp, LogBase& log);
  bool readBodyTo(RestAnswer& answer, const HttpBodyTarget& target, SocketParams& sp, LogBase& log);  // as it comes
  bool readBody(RestAnswer& answer, DataBuffer* memory, ClsStream* stream, SocketParams& sp, LogBase& log);
  bool readEventStream(DataBuffer* memory, ClsStream* stream, SocketParams& sp, LogBase& log);
  bool readToStream(RestAnswer& answer, ClsStream& stream, bool setCharset, SocketParams& sp, LogBase& log);
  bool bodyToString(DataBuffer& body, XString& out, LogBase& log);
  bool readWholeAnswer(DataBuffer& body, bool& wentToStream, SocketParams& sp, LogBase& log);
  uint64_t getResponseContentLength() const;

  // The connection. With a lent socket it is the one of that socket.
  Ref<Socket2> m_connection;
  Ref<ClsSocket> m_lentSocket;
  Step m_step = Step::Ready;
  bool m_ends = false;  // with the answer that was read last, or is to be read now
  XString m_host;       // without a scheme
  uint32_t m_port = 443;
  bool m_tls = true, m_autoReconnect = false, m_viaHttpProxy = false;
  TlsSessionInfo m_tlsSession;  // to resume
  MaxWait m_idleTimeout = MaxWait::ms(30000);

  // Of the request.
  MimeHeader m_header;
  _qxParamSet m_queryParams, m_pathParams;
  Parts m_parts;                        // places that were never filled are null
  std::atomic<int64_t> m_heapBytes{0};  // of their bodies
  XString m_partSelector;
  Login m_login;
  uint32_t m_numLogins = 0;  // a login that is set while a request waits is not for its server
  uint32_t m_numEdits = 0;   // of all that goes along
  bool m_allowHeaderFolding = true, m_allowHeaderQB = true;
  bool m_percentDoneOnSend = false, m_streamNonChunked = true, m_debugMode = false;

  // Of the request that is under way, or was the last one.
  bool m_isFullRequest = false;
  uint32_t m_editsBefore = 0;  // with another one it is not repeated
  bool m_isHead = false;       // there will be no body
  bool m_sentSome = false;
  bool m_sentWhole = false;  // the server may have carried it out
  bool m_answered = false;   // a part of the answer came
  StringBuffer m_lastStartLine, m_lastHeader;
  std::vector<std::string> m_pathSecrets;  // as they stand in the path
  DataBuffer m_debugRequest;

  // Of the last answer.
  std::atomic<int32_t> m_statusCode{0};
  XString m_statusText;
  std::unique_ptr<HttpResponseHeader> m_responseHeader;  // none before the first one
  Ref<ClsStream> m_responseStream;
  int32_t m_streamFirstStatus = 0, m_streamLastStatus = 0;
  bool m_streamSetsCharset = true;
};

}  // namespace tolvane

// The methods of ClsRest that make requests and read answers.
#include "core/call/waiting_frame.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "http/message/cls_url.h"
#include "http/message/response_header.h"
#include "http/message/url_object.h"
#include "http/rest/cls_rest.h"
#include "http/rest/rest_answer.h"
#include "http/rest/rest_parts.h"

namespace tolvane {

using std::string_view;

// A call that sends a request. What it gets and gives is converted outside, since other objects have locks of their
// own.
class RestFrame : public CommandFrame {
 public:
  // kFull sets m_isFullRequest, which readWholeAnswer tests together with m_percentDoneOnSend to
  // decide whether reading the answer tells progress. kSends leaves it false for calls whose
  // answer is read by later calls.
  enum Kind : bool { kSends, kFull };
  // Resets what the last answer left before anything is sent. With m_statusCode at -1,
  // lastHeader() gives null, so a request that fails early can't show the header of the one before
  // it.
  RestFrame(ClsRest& rest, const char* method, const XString& path, Kind kind, ProgressEvent* events)
      : CommandFrame(rest, method, events), m_rest(rest) {
    // When the base frame hasn't begun, the state of the ClsRest stays as it is. The methods below
    // test begun() for the same reason before they use that state.
    if (!begun()) return;
    logMasked(log, "uriPath", path.view());
    rest.m_debugRequest.clear();
    rest.m_statusCode = -1;
    rest.m_statusText.clear();
    rest.m_isFullRequest = kind == kFull;
    // mayRepeat compares this count with the current one, so a request that was edited while it
    // was under way isn't sent a second time in its changed form.
    rest.m_editsBefore = rest.m_numEdits;
  }
  // Undoes the flag just where the constructor could have set it. A frame that hasn't begun leaves
  // it alone.
  ~RestFrame() {
    if (begun()) m_rest.m_isFullRequest = false;
  }

  // Sends the request, and reads the answer into the text.
  template <class Send>
  bool request(const XString& verb, XString& answer, bool mayRepeat, Send send) {
    // Cleared before begun() is tested, so a call that can't start still leaves no old text with
    // the caller.
    answer.clear();
    // Sending and reading form one unit, which exchange() may run twice. If send() fails, no
    // answer is waited for.
    return exchange(verb, mayRepeat, [&] { return send() && m_rest.fullRequestGetResponse(answer, sp, log); });
  }
  // A request with its answer. When the server had closed the connection, both happen a second time, unless the server
  // may have carried out what must not be done twice.
  template <class Once>
  bool exchange(const XString& verb, bool mayRepeat, Once once) {
    // No done() here, as there is no begun call to finish.
    if (!begun()) return false;
    log.LogDataLong("autoReconnect", m_rest.m_autoReconnect);
    if (once()) return done(true);
    // Two separate vetoes: the argument speaks for the kind of body, the method for what happened
    // on the connection. The argument is false for parts and streams, since a stream that the
    // first attempt has read need not give its bytes again.
    if (!mayRepeat || !m_rest.mayRepeat(verb.view(), sp)) return done(false);
    { const LogContextExitor marker(log, "retryWithNewConnection"); }
    // The old connection has to go first, so that the second attempt can't write into it. The
    // results and the close flag in sp are reset as well, or the second attempt would be judged by
    // the failure of the first.
    m_rest.dropConnection(log);
    sp.clearResults();
    sp.m_closeNotifyReceived = false;
    // The second result is final, so there are at most two attempts.
    return done(once());
  }

 private:
  ClsRest& m_rest;
};

// Tells whether a failed request may be sent again. The connection must have been lost, the call
// not aborted, no byte of an answer seen, and the request not edited. GET and HEAD may then be
// repeated even if they were sent whole, other verbs just when they weren't. So a POST that was
// sent whole before the server closed gives false, since the server may have acted on it, while a
// POST cut off halfway gives true.
bool ClsRest::mayRepeat(string_view verb, const SocketParams& sp) const {
  // Three signs of a lost connection. A time-out isn't among them, as a slow server may still be
  // at work on the request.
  const bool lost =
      sp.m_connectionClosed || sp.m_closeNotifyReceived || sp.m_errorKind == SocketParams::kConnectionReset;
  const bool isHarmless = sameNoCase(verb, "GET") || sameNoCase(verb, "HEAD");
  return m_autoReconnect && lost && !sp.m_aborted && !m_answered && (isHarmless || !m_sentWhole) &&
         m_numEdits == m_editsBefore;
}

// ---- requests with their answers ----

bool ClsRest::FullRequestNoBody(const XString& verb, const XString& path, XString& answer, ProgressEvent* events) {
  RestFrame frame(*this, "FullRequestNoBody", path, RestFrame::kFull, events);
  // For a repeat the lambda runs again from the start, so the whole request is sent anew, not the
  // rest of it.
  return frame.request(verb, answer, true, [&] { return sendReqNoBody(verb.view(), path, frame.sp, frame.log); });
}

bool ClsRest::FullRequestNoBodySb(const XString& verb, const XString& path, ClsStringBuilder* answer,
                                  ProgressEvent* events) {
  XString text;
  bool ok;
  {
    // The block ends the frame before the builder is touched, so its lock isn't taken inside this
    // call's.
    RestFrame frame(*this, "FullRequestNoBodySb", path, RestFrame::kFull, events);
    ok = frame.request(verb, text, true, [&] { return sendReqNoBody(verb.view(), path, frame.sp, frame.log); });
  }
  // Set after a failure too, so the builder doesn't keep the text of an earlier answer.
  answer->SetString(text);
  return ok;
}

// Goes through exchange() and not request(), since the body is wanted as bytes and must not pass
// through the charset conversion of bodyToString.
bool ClsRest::FullRequestNoBodyBd(const XString& verb, const XString& path, ClsBinData* answer, ProgressEvent* events) {
  DataBuffer body;
  bool ok;
  {
    RestFrame frame(*this, "FullRequestNoBodyBd", path, RestFrame::kFull, events);
    bool wentToStream;
    // The body isn't cleared between the attempts. It needn't be: bytes get into it after
    // readHeader has set m_answered, and with that flag mayRepeat refuses a second attempt.
    ok = frame.exchange(verb, true, [&] {
      return sendReqNoBody(verb.view(), path, frame.sp, frame.log) &&
             readWholeAnswer(body, wentToStream, frame.sp, frame.log);
    });
  }
  // takeBytes stands on the left so that it runs whatever ok says. The result is true when both
  // the request and the handing over succeeded.
  return answer->takeBytes(body) && ok;
}

// Serves the four public methods below that send a body from memory. The caller gives either bytes
// or text and null for the other. Text is converted once, before the first attempt, so a repeat
// sends the very same bytes.
bool ClsRest::fullRequestBody(const char* method, const XString& verb, const XString& path, const DataBuffer* bytes,
                              const XString* text, XString& answer, ProgressEvent* events) {
  RestFrame frame(*this, method, path, RestFrame::kFull, events);
  DataBuffer converted;
  // If the frame hasn't begun, bytes stays null for a text body. That does no harm, since
  // request() then returns before the lambda below uses the pointer.
  if (frame.begun() && text) {
    if (!textBodyToBinary(m_header, *text, converted, frame.log)) return frame.done(false);
    bytes = &converted;
  }
  return frame.request(verb, answer, true, [&] {
    // An empty body is sent as a request without one. The SendReq methods differ here: they hand
    // an empty body to sendReqBytes.
    return bytes->isEmpty() ? sendReqNoBody(verb.view(), path, frame.sp, frame.log)
                            : sendReqBytes(verb.view(), path, *bytes, frame.sp, frame.log);
  });
}

bool ClsRest::FullRequestString(const XString& verb, const XString& path, const XString& body, XString& answer,
                                ProgressEvent* events) {
  return fullRequestBody("FullRequestString", verb, path, nullptr, &body, answer, events);
}

bool ClsRest::FullRequestBinary(const XString& verb, const XString& path, const DataBuffer& body, XString& answer,
                                ProgressEvent* events) {
  return fullRequestBody("FullRequestBinary", verb, path, &body, nullptr, answer, events);
}

bool ClsRest::FullRequestBd(const XString& verb, const XString& path, ClsBinData* body, ClsStringBuilder* answer,
                            ProgressEvent* events) {
  DataBuffer bytes;
  XString text;
  // Copied out before fullRequestBody opens its frame, and the answer is stored after that frame
  // has ended, so the locks of the three objects aren't nested.
  body->GetBinary(bytes);
  const bool ok = fullRequestBody("FullRequestBd", verb, path, &bytes, nullptr, text, events);
  answer->SetString(text);
  return ok;
}

bool ClsRest::FullRequestSb(const XString& verb, const XString& path, ClsStringBuilder* body, ClsStringBuilder* answer,
                            ProgressEvent* events) {
  XString bodyText, text;
  // Handed on as text, not bytes, so that textBodyToBinary can choose the charset from m_header.
  body->GetAsString(bodyText);
  const bool ok = fullRequestBody("FullRequestSb", verb, path, nullptr, &bodyText, text, events);
  answer->SetString(text);
  return ok;
}

bool ClsRest::FullRequestFormUrlEncoded(const XString& verb, const XString& path, XString& answer,
                                        ProgressEvent* events) {
  RestFrame frame(*this, "FullRequestFormUrlEncoded", path, RestFrame::kFull, events);
  return frame.request(verb, answer, true, [&] { return sendReqFormUrlEncoded(verb, path, frame.sp, frame.log); });
}

bool ClsRest::FullRequestMultipart(const XString& verb, const XString& path, XString& answer, ProgressEvent* events) {
  RestFrame frame(*this, "FullRequestMultipart", path, RestFrame::kFull, events);
  // False for all multipart bodies, including those without a stream. Even a GET with parts isn't
  // repeated.
  return frame.request(verb, answer, false, [&] { return sendReqMultipart(verb.view(), path, frame.sp, frame.log); });
}

bool ClsRest::FullRequestStream(const XString& verb, const XString& path, ClsStream* body, XString& answer,
                                ProgressEvent* events) {
  RestFrame frame(*this, "FullRequestStream", path, RestFrame::kFull, events);
  // False because sendReqStreamBody reads the caller's stream while it sends, and the first
  // attempt may have used up some of it.
  return frame.request(verb, answer, false,
                       [&] { return sendReqStreamBody(verb.view(), path, *body, frame.sp, frame.log); });
}

// ---- requests alone ----

bool ClsRest::SendReqNoBody(const XString& verb, const XString& path, ProgressEvent* events) {
  // The SendReq methods stop after sending and don't repeat a request. The application then reads
  // the answer itself, first with ReadResponseHeader and then with one of the ReadResp methods,
  // since readBody refuses as long as no final header has come.
  RestFrame frame(*this, "SendReqNoBody", path, RestFrame::kSends, events);
  return frame.done(frame.begun() && sendReqNoBody(verb.view(), path, frame.sp, frame.log));
}

// Shared by the text and the builder variant, with the name of the called method for the log. The
// conversion comes before the sending, so a body that can't be converted sends nothing.
bool ClsRest::sendReqStringBody(const char* method, const XString& verb, const XString& path, const XString& body,
                                ProgressEvent* events) {
  RestFrame frame(*this, method, path, RestFrame::kSends, events);
  DataBuffer bytes;
  return frame.done(frame.begun() && textBodyToBinary(m_header, body, bytes, frame.log) &&
                    sendReqBytes(verb.view(), path, bytes, frame.sp, frame.log));
}

bool ClsRest::SendReqStringBody(const XString& verb, const XString& path, const XString& body, ProgressEvent* events) {
  return sendReqStringBody("SendReqStringBody", verb, path, body, events);
}

bool ClsRest::SendReqSb(const XString& verb, const XString& path, ClsStringBuilder* body, ProgressEvent* events) {
  XString text;
  // Taken before sendReqStringBody opens its frame, so the builder's lock isn't taken under this
  // object's.
  body->GetAsString(text);
  return sendReqStringBody("SendReqSb", verb, path, text, events);
}

bool ClsRest::SendReqBinaryBody(const XString& verb, const XString& path, const DataBuffer& body,
                                ProgressEvent* events) {
  RestFrame frame(*this, "SendReqBinaryBody", path, RestFrame::kSends, events);
  return frame.done(frame.begun() && sendReqBytes(verb.view(), path, body, frame.sp, frame.log));
}

bool ClsRest::SendReqBd(const XString& verb, const XString& path, ClsBinData* body, ProgressEvent* events) {
  DataBuffer bytes;
  // As above, the copy is made ahead of the frame.
  body->GetBinary(bytes);
  RestFrame frame(*this, "SendReqBd", path, RestFrame::kSends, events);
  return frame.done(frame.begun() && sendReqBytes(verb.view(), path, bytes, frame.sp, frame.log));
}

bool ClsRest::SendReqFormUrlEncoded(const XString& verb, const XString& path, ProgressEvent* events) {
  RestFrame frame(*this, "SendReqFormUrlEncoded", path, RestFrame::kSends, events);
  return frame.done(frame.begun() && sendReqFormUrlEncoded(verb, path, frame.sp, frame.log));
}

bool ClsRest::SendReqMultipart(const XString& verb, const XString& path, ProgressEvent* events) {
  RestFrame frame(*this, "SendReqMultipart", path, RestFrame::kSends, events);
  return frame.done(frame.begun() && sendReqMultipart(verb.view(), path, frame.sp, frame.log));
}

bool ClsRest::SendReqStreamBody(const XString& verb, const XString& path, ClsStream* body, ProgressEvent* events) {
  RestFrame frame(*this, "SendReqStreamBody", path, RestFrame::kSends, events);
  // The stream is read while the frame is open, unlike the other bodies, since taking it out
  // beforehand would mean holding all of it in memory.
  return frame.done(frame.begun() && sendReqStreamBody(verb.view(), path, *body, frame.sp, frame.log));
}

// ---- answers ----

int32_t ClsRest::ReadResponseHeader(ProgressEvent* events) {
  // A plain CommandFrame, since a RestFrame would reset the state of the request whose answer is
  // being read.
  CommandFrame frame(*this, "ReadResponseHeader", events);
  // Reads one header and no more, so an interim status is returned too. When the server sends 100
  // and then 200, the first call gives 100 and the second 200. A failure gives -1.
  const int32_t status = frame.begun() ? readResponseHeader(frame.sp, frame.log) : -1;
  if (status >= 0) frame.quiet();
  return status;
}

// Reads the body into bytes and, if text is given, converts it as well. A body that can't be
// converted, such as an image, makes the call fail although it was read whole.
bool ClsRest::readRespBody(const char* method, DataBuffer& bytes, XString* text, ProgressEvent* events) {
  CommandFrame frame(*this, method, events);
  if (!frame.begun()) return false;
  // The total for the progress is the Content-Length, or 0 if the header names none.
  frame.progress.progressReset(int64_t(getResponseContentLength()), frame.log);
  RestAnswer answer(m_connection, m_idleTimeout);
  const bool ok =
      readBody(answer, &bytes, nullptr, frame.sp, frame.log) && (!text || bodyToString(bytes, *text, frame.log));
  // Brings the progress to its end, which the count of bytes may not have reached. After a failure
  // it stays where it was.
  if (ok) frame.progress.consumeRemaining(frame.log);
  return frame.done(ok);
}

bool ClsRest::ReadRespBodyString(XString& out, ProgressEvent* events) {
  DataBuffer bytes;
  // Needed because bodyToString appends.
  out.clear();
  return readRespBody("ReadRespBodyString", bytes, &out, events);
}

bool ClsRest::ReadRespSb(ClsStringBuilder* out, ProgressEvent* events) {
  DataBuffer bytes;
  XString text;
  // Appends to what the builder holds, and just on success, whereas FullRequestSb replaces the
  // content in either case.
  return readRespBody("ReadRespSb", bytes, &text, events) && out->Append(text);
}

bool ClsRest::ReadRespBodyBinary(DataBuffer& out, ProgressEvent* events) {
  out.clear();
  if (readRespBody("ReadRespBodyBinary", out, nullptr, events)) return true;
  out.clear();  // a part would look like all of it
  return false;
}

bool ClsRest::ReadRespBd(ClsBinData* out, ProgressEvent* events) {
  DataBuffer bytes;
  const bool ok = readRespBody("ReadRespBd", bytes, nullptr, events);
  // The bytes are handed over after readRespBody has ended its frame, and also when it failed.
  return out->takeBytes(bytes) && ok;
}

// Doesn't use readRespBody, as the body goes to the stream piece by piece and is not collected in
// memory.
bool ClsRest::ReadRespBodyStream(ClsStream* out, bool setCharset, ProgressEvent* events) {
  CommandFrame frame(*this, "ReadRespBodyStream", events);
  if (!frame.begun()) return false;
  frame.progress.progressReset(int64_t(getResponseContentLength()), frame.log);
  RestAnswer answer(m_connection, m_idleTimeout);
  const bool ok = readToStream(answer, *out, setCharset, frame.sp, frame.log);
  if (ok) frame.progress.consumeRemaining(frame.log);
  return frame.done(ok);
}

// Names the statuses whose body goes to the stream. A positive number means just itself. A
// negative one means a range by its trailing zeros: -200 gives 200 to 299, -210 gives 210 to 219,
// and -206 gives 206 alone.
bool ClsRest::SetResponseBodyStream(int32_t expectedStatus, bool setCharset, ClsStream* out) {
  MethodFrame frame(*this, "SetResponseBodyStream");
  // Widened first, since the absolute value of INT32_MIN doesn't fit into 32 bits. It becomes
  // 2147483648 here, and both limits below are then cut to INT32_MAX.
  const int64_t status = std::abs(int64_t{expectedStatus});
  const int64_t range = expectedStatus >= 0 ? 1 : status % 100 == 0 ? 100 : status % 10 == 0 ? 10 : 1;
  m_streamFirstStatus = int32_t(std::min<int64_t>(status, INT32_MAX));
  m_streamLastStatus = int32_t(std::min<int64_t>(status + range - 1, INT32_MAX));
  m_streamSetsCharset = setCharset;
  // The reference keeps the stream alive between requests. readWholeAnswer leaves it set, so it
  // serves later requests until it is replaced or cleared.
  m_responseStream = Ref(out);
  return frame.done(true);
}

void ClsRest::ClearResponseBodyStream() {
  const CritSecExitor lock(this);
  // A read under way isn't cut off by this, as readWholeAnswer holds a reference of its own.
  m_responseStream = {};
}

// ---- the last header ----

// A request that got no answer has none, whatever the one before it got.
const HttpResponseHeader* ClsRest::lastHeader() const { return m_statusCode < 0 ? nullptr : m_responseHeader.get(); }

void ClsRest::get_ResponseHeader(XString& out) {
  const CritSecExitor lock(this);
  StringBuffer text;
  // Without a header the text stays empty, and so out is emptied too.
  if (const HttpResponseHeader* const header = lastHeader()) header->getFieldsText(text);
  out.setFromSbUtf8(text);
}

int32_t ClsRest::get_NumResponseHeaders() {
  const CritSecExitor lock(this);
  const HttpResponseHeader* const header = lastHeader();
  return header ? header->getNumFields() : 0;
}

bool ClsRest::getResponseHeaderField(string_view name, StringBuffer& out) {
  const CritSecExitor lock(this);
  // Cleared before the search, so false comes with an empty result.
  out.clear();
  const HttpResponseHeader* const header = lastHeader();
  return header && header->getFieldValue(name, out);
}

std::string ClsRest::getResponseHeaderList(string_view name) {
  const CritSecExitor lock(this);
  const HttpResponseHeader* const header = lastHeader();
  return header ? header->getFieldList(name) : std::string();
}

bool ClsRest::ResponseHdrByName(const XString& name, XString& out) {
  MethodFrame frame(*this, "ResponseHdrByName");
  frame.quiet();
  StringBuffer value;
  // If the field is missing, out keeps what it held, unlike in getResponseHeaderField.
  return getResponseHeaderField(name.view(), value) && out.setFromSbUtf8(value);
}

bool ClsRest::ResponseHdrName(int32_t index, XString& out) {
  MethodFrame frame(*this, "ResponseHdrName");
  frame.quiet();
  StringBuffer name;
  const HttpResponseHeader* const header = lastHeader();
  // The range of the index is judged by getFieldNameAt. When it refuses, out is left as it was.
  return header && header->getFieldNameAt(index, name) && out.setFromSbUtf8(name);
}

bool ClsRest::ResponseHdrValue(int32_t index, XString& out) {
  MethodFrame frame(*this, "ResponseHdrValue");
  frame.quiet();
  StringBuffer value;
  const HttpResponseHeader* const header = lastHeader();
  return header && header->getFieldValueAt(index, value) && out.setFromSbUtf8(value);
}

// Builds the address that the Location field points to, resolved against that of the last request.
// Returns null if there is no header, no such field, or an address that can't be loaded.
ClsUrl* ClsRest::RedirectUrl() {
  MethodFrame frame(*this, "RedirectUrl");
  StringBuffer location, url;
  const auto fail = [&](const char* why) -> ClsUrl* {
    frame.log.LogError(why);
    return nullptr;
  };
  const HttpResponseHeader* const header = lastHeader();
  if (!header) return fail("No response header.");
  if (!header->getFieldValue("Location", location)) return fail("No Location header.");
  // It may be relative to what was asked for.
  string_view asked = m_lastStartLine.view();
  // Cuts off the verb: "GET /a/b HTTP/1.1" becomes "/a/b HTTP/1.1", and the next step leaves
  // "/a/b". Without a blank, find() gives npos, which becomes 0 when 1 is added, so nothing is
  // removed.
  asked.remove_prefix(std::min(asked.find(' ') + 1, asked.size()));
  asked = asked.substr(0, asked.find(' '));
  StringBuffer base;
  // A start line can hold a whole address, which is then the base as it stands. A mere path needs
  // the scheme and the host in front of it.
  if (!beginsNoCase(asked, "http")) {
    base.append(m_tls ? "https://" : "http://");
    UrlObject::appendHost(m_host.view(), int32_t(m_port), m_tls ? 443 : 80, base);
  }
  base.append(asked);
  UrlObject::combineUrl(base.view(), location.view(), url);
  // The Ref owns the new object, so the failing path below frees it.
  auto result = Ref<ClsUrl>::adopt(ClsUrl::createNew());
  if (!result || !result->loadLocation(url.view(), frame.log)) {
    logMasked(frame.log, "url", url.view());
    return fail("Failed to load URL object.");
  }
  // release() passes the ownership to the caller, or the object would be gone when result ends.
  return frame.done(result.release());
}

}  // namespace tolvane

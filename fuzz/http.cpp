// What HTTP clients get from outside: URLs of pages and redirects, response headers, cookies. Nothing in them may add a
// line to the next request.
#include <cstdlib>

#include "core/classes/cls_bin_data.h"
#include "core/log/log_base.h"
#include "core/log/mask.h"
#include "docs/json/cls_json_object.h"
#include "fuzz.h"
#include "http/client/cls_http.h"
#include "http/client/http_body_text.h"
#include "http/client/http_control.h"
#include "http/client/http_reader.h"
#include "http/client/request_head.h"
#include "http/message/cookie_store.h"
#include "http/message/http_request_model.h"
#include "http/message/http_result.h"
#include "http/message/url_object.h"
#include "http/streams/cls_server_sent_event.h"
#include "io/read_until_match.h"
#include "net/connection/cls_tcp.h"

using namespace tolvane;

static std::string_view textOf(const uint8_t* data, size_t size) { return {reinterpret_cast<const char*>(data), size}; }

// Unlike assert, this also checks in builds with NDEBUG.
static void require(bool ok) {
  if (!ok) abort();
}

// A head is lines that end in CR LF, none of them empty but the last one.
static void requireOneRequest(const StringBuffer& startLine, const StringBuffer& fields) {
  // The fields are appended as a C string, which stops at a zero byte. The comparison of sizes
  // below then fails, so a zero byte in the fields is noticed.
  const std::string head = std::string(startLine.view()) + fields.getString();
  require(head.size() == startLine.getSize() + fields.getSize() && head.find("\r\n\r\n") == head.size() - 4);
  // Every CR or LF met must start a CR LF pair, and the search goes on behind the pair, so a lone
  // one fails. For "GET / HTTP/1.1", "Host: h" and the empty line, the pairs are at 14, 23 and 25,
  // and the blank line is found at 23, which is the size of 27 less 4.
  for (size_t at = head.find_first_of("\r\n"); at != head.npos; at = head.find_first_of("\r\n", at + 2))
    require(head.compare(at, 2, "\r\n") == 0);
}

FUZZ(url, const uint8_t* data, size_t size) {
  LogNull log;
  const std::string_view text = textOf(data, size);
  const size_t cut = text.find('\n');
  UrlObject url;
  StringBuffer target;
  // The first line and the rest are the two parts to combine. Without a line feed the second is
  // empty; npos + 1 would wrap to 0 and give the whole text again.
  UrlObject::combineUrl(text.substr(0, cut), cut == text.npos ? "" : text.substr(cut + 1), target);
  UrlObject::getBaseDomain(text, target);
  // The result is ignored on purpose: refused text must also leave an object that meets the
  // condition below and can go into a request.
  url.loadUrl(text, log);
  require(url.m_path.beginsWith("/") || url.m_host.isEmpty());  // a path with a drive letter has no host

  _qxHttpRequest request;
  request.setFromUrl(text, true);
  HttpControl options;
  _clsHttpProxyClient proxy;
  // An odd size sets a proxy, so that heads are built both with and without one.
  if (size % 2) proxy.m_httpProxyHostname.setFromUtf8("proxy");
  RequestHead head;
  // A head must come out for any text, even one that did not load as a URL; then its lines are
  // checked.
  require(generateRequestHeader(request, {.host = url.m_host.view()}, false, {}, options, proxy, head, nullptr, log));
  requireOneRequest(head.startLine, head.fields);
}

FUZZ(http_response, const uint8_t* data, size_t size) {
  LogNull log;
  const std::string_view text = textOf(data, size);
  HttpResult result;
  StringBuffer location, url;
  // Text that does not parse as a complete header is tried as bare fields, so that the calls below
  // still have something to read.
  if (!result.m_responseHeader.parseHeader(text, log)) result.m_responseHeader.setFromHeaderFields(text, log);
  // The base has a path and a query, so that relative redirects have something to be resolved
  // against.
  result.getRedirectUrl("http://h.test/a/b?c", location, url, log);
  result.m_responseHeader.getProxyAuthMethod(url);
  result.m_responseHeader.getCharset(url);
  result.m_responseHeader.getHeaderText(url);
  maskSecrets(text);

  HttpControl options;
  options.m_cookieDir.setFromUtf8("memory");
  _qxCookieJar cookies;
  result.m_responseHeader.getCookies(cookies, "h.test", log);
  // The cookies are saved under the same options and host that the request below uses. That is the
  // way by which text from a response could get into the next head, and requireOneRequest looks
  // for line breaks there.
  CookieMgr(options.m_cookieDir.view(), &options.m_memoryCookies).saveCookies("h.test", true, cookies, nullptr, log);
  _qxHttpRequest request;
  RequestHead head;
  require(generateRequestHeader(request, {.host = "h.test"}, false, {}, options, {}, head, nullptr, log));
  requireOneRequest(head.startLine, head.fields);
}

// A connection on which bytes come in pieces, until it ends.
namespace {
// The bytes are only viewed, so they must outlive the object; m_bytes is what has not been
// delivered yet.
class Arriving : public ReadUntilMatchSrc {
 public:
  Arriving(std::string_view bytes, size_t piece) : m_bytes(bytes), m_piece(piece) {}
  DataBufferView* getReadAheadBuffer() override { return nullptr; }
  bool isConnectedForMatch(LogBase&) override { return !m_bytes.empty(); }
  bool readMoreForMatch(DataBuffer& out, uint32_t, MaxWait, bool&, _qxIoParams& io, LogBase&) override {
    // At the end the piece is empty too, so the call marks the connection as closed and returns
    // false.
    if (m_bytes.empty()) io.setConnectionClosed();
    const std::string_view piece = m_bytes.substr(0, m_piece);
    m_bytes.remove_prefix(piece.size());
    return out.append(piece) && !piece.empty();
  }

 private:
  std::string_view m_bytes;
  // Must not be 0 while there are bytes, or nothing would ever be delivered. readAnswers passes 0
  // only for an empty input, where the connection is closed from the start.
  const size_t m_piece;
};

// Headers and bodies of all answers on the connection.
std::string readAnswers(std::string_view bytes, size_t piece) {
  LogNull log;
  SocketParams sp;
  Arriving connection(bytes, piece);
  HttpReader reader(connection);
  StringBuffer text;
  std::string all;
  for (;;) {
    HttpResponseHeader header;
    DataBuffer body;
    const HttpBodyTarget target{.memory = &body, .limit = 1 << 20};
    reader.beginAnswer();
    // The body is read only after its header was read and parsed. Chunked coding wins over a
    // length when both are given; with neither, the body lasts until the connection ends, so no
    // further answer can follow it.
    const bool ok =
        reader.readHeader(text, sp, log) && header.parseHeader(text.view(), log) &&
        (header.hasFieldMatching("Transfer-Encoding", "*chunked") ? reader.readChunked(target, sp, log)
         : header.hasContentLength() ? reader.readCounted(uint64_t(header.getContentLength()), target, sp, log)
                                     : reader.readToEnd(target, sp, log));
    // A body may exceed the limit by one byte, so up to 1048577 bytes pass.
    require(body.getSize() <= target.limit + 1);
    // A failed answer is left out together with its partial body, because how much of it had
    // arrived may depend on the size of the pieces.
    if (!ok) return all;
    checkUngzipResponse(header, target.limit, body, nullptr, log);
    // Added after the unzipping, so the comparison covers the unpacked body, and before the
    // conversion, which is handed the text buffer that still holds the header.
    all.append(text.view()).append(body.view());
    convertResponseBodyToUtf8(header, body, text, log);
  }
}
}  // namespace

FUZZ(http_answers, const uint8_t* data, size_t size) {
  const std::string_view bytes = textOf(data, size);
  // The pieces are 1 to 17 bytes long, 4 for an input of 20. Where the bytes are cut must not
  // change the headers or bodies.
  require(readAnswers(bytes, bytes.size()) == readAnswers(bytes, 1 + size % 17));
}

FUZZ(server_sent_event, const uint8_t* data, size_t size) {
  // One object serves all inputs, so each event is loaded over the one before.
  static ClsServerSentEvent* const event = ClsServerSentEvent::createNew();
  XString text, out;
  text.setFromUtf8N(reinterpret_cast<const char*>(data), size);
  event->LoadEvent(text);
  event->get_Data(out);
  // Limits how far the data may outgrow the event: a text of 10 bytes may give 22.
  require(out.getSizeUtf8() <= 2 * text.getSizeUtf8() + 2);
}

// What authorities answer: about certificates, and with time stamps. Nobody has signed these.
FUZZ(certificate_status, const uint8_t* data, size_t size) {
  // The objects are created once and kept for all inputs. Both calls read the same reply and their
  // results are ignored; they only have to survive it.
  static ClsHttp* const http = ClsHttp::createNew();
  static ClsBinData* const reply = ClsBinData::createNew();
  static ClsJsonObject* const out = ClsJsonObject::createNew();
  DataBuffer bytes;
  bytes.append(data, size);
  reply->takeBytes(bytes);
  http->ParseOcspReply(reply, out);
  http->VerifyTimestampReply(reply, nullptr);
}

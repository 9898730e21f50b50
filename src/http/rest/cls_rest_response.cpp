// How ClsRest reads answers.
#include <charconv>

#include "core/call/waiting_frame.h"
#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "http/client/http_body_text.h"
#include "http/message/body_unpacker.h"
#include "http/message/response_header.h"
#include "http/rest/cls_rest.h"
#include "http/rest/rest_answer.h"
#include "http/rest/rest_parts.h"
#include "io/limited_buffer.h"
#include "platform/system.h"

namespace tolvane {

using std::string_view;

// ---- the header ----

// The number behind the first blank, or -1. A line that ends with it gets the blank that others have there.
static int32_t readStatusLine(std::string& header, LogBase& log) {
  const size_t end = std::min(header.find_first_of("\r\n"), header.size());
  // A view into the header, so it must not be used after the insert at the end, which may move the
  // text.
  const string_view line(header.data(), end);
  const size_t blank = line.find(' ');
  int32_t status = -1;
  // Holds the message for the step that was reached last, so the log tells how far the line could
  // be understood.
  const char* problem = "Unrecognized 1st response line.";
  if (line.starts_with("HTTP")) {
    problem = "Invalid 1st response line.";
    if (blank != line.npos) {
      problem = "Did not find response status code.";
      // Leaves status at -1 if no number follows. In "HTTP/1.1 200 OK" the blank is at 8, and the
      // reading stops behind 200.
      std::from_chars(line.data() + blank + 1, line.data() + line.size(), status);
    }
  }
  if (status < 0) {
    log.LogError(problem);
    log.LogData("firstLine", std::string(line).c_str());
    return -1;
  }
  // "HTTP/1.1 200" has no second blank, so one is put at 12, the end of the line. A line with a
  // reason text stays as it is.
  if (line.find(' ', blank + 1) == line.npos) header.insert(end, 1, ' ');
  return status;
}

// Reads one header, interim or final, and sets m_step to what has to come next. The methods for
// the body go by that step. Returns the status, or -1 after a failure.
int32_t ClsRest::readHeader(RestAnswer& answer, SocketParams& sp, LogBase& log) {
  m_statusCode = -1;
  m_statusText.clear();
  // refuse() gives false, which counts as 0, so this returns -1.
  if (!m_connection) return refuse("No socket connection object.", log) - 1;
  StringBuffer text;
  const auto failed = [&](const char* why) {
    // Logged before the connection is dropped, while its results still tell what went wrong.
    sp.logSocketResults("readResponseHeader", log);
    dropConnection(log);
    return refuse(why, log) - 1;
  };
  if (!answer.reader.readHeader(text, sp, log)) {
    DataBuffer rest;
    answer.reader.takeUnread(rest);
    // Even a few bytes mean that the server has begun to answer, and mayRepeat then refuses to
    // send the request again.
    m_answered = !text.isEmpty() || !rest.isEmpty();
    return failed(m_answered && !rest.beginsWith("HTTP", 4) ? "Unrecognized 1st response line." : "Failed.");
  }
  m_answered = true;
  if (log.m_verboseLogging) logMasked(log, "responseHeader", text.view());
  std::string whole(text.view());
  const int32_t status = readStatusLine(whole, log);
  auto header = std::make_unique<HttpResponseHeader>();
  // The new header is parsed aside and replaces the old one when it is complete. After a failure
  // the old one is still there, but the status of -1 hides it from lastHeader().
  if (status < 0 || !header->parseHeader(whole, log)) return failed("Failed.");
  StringBuffer reason;
  header->getStatusText(reason);
  m_responseHeader = std::move(header);
  m_statusText.setFromSbUtf8(reason);
  m_statusCode = status;
  log.LogDataLong("responseStatusCode", status);

  constexpr int32_t kSwitchingProtocols = 101, kNoContent = 204, kNotModified = 304;
  // Interim answers have no body, and another header follows them. After 101 the connection no
  // longer carries HTTP answers, so neither a header nor a body is expected.
  if (status < 200) {
    m_step = status == kSwitchingProtocols ? Step::Upgraded : Step::HeaderToCome;
    return status;
  }
  // Can be switched on here but not off, so an end that was settled earlier stays settled.
  m_ends = m_ends || !m_responseHeader->keepsConnection();
  // A Content-Length of 0 doesn't count beside chunks, as the chunks decide where the body ends.
  const bool isEmpty = m_responseHeader->hasContentLength() && m_responseHeader->getContentLength() == 0 &&
                       !m_responseHeader->hasFieldMatching("Transfer-Encoding", "*chunked");
  // Answers to HEAD and those with 204 or 304 have no body, whatever length they name. Waiting for
  // one would last until the time-out.
  m_step = m_isHead || status == kNoContent || status == kNotModified || isEmpty ? Step::Ready : Step::BodyToCome;
  return status;
}

int32_t ClsRest::readResponseHeader(SocketParams& sp, LogBase& log) {
  const CritSecExitor lock(this);
  RestAnswer answer(m_connection, m_idleTimeout);
  return readHeader(answer, sp, log);
}

bool ClsRest::readFinalHeader(RestAnswer& answer, SocketParams& sp, LogBase& log) {
  int32_t status;
  do {
    // The same answer object serves all these headers and later the body, since its reader may
    // already hold bytes from behind the header. For 100 followed by 200 the loop runs twice and
    // ends with 200.
    status = readHeader(answer, sp, log);
  } while (m_step == Step::HeaderToCome && status > 0);
  return status >= 0;
}

// ---- the body ----

namespace {

// Passes the bytes of an answer on to a ClsStream. Its reference keeps the stream alive while the
// locks are lent and other threads may work with it.
class StreamSink : public _qxOutput {
 public:
  explicit StreamSink(ClsStream& stream) : m_stream(&stream) {}
  bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) override {
    const LocksLent lent;  // until somebody has read enough of the stream
    return m_stream->writeStreamBytes(bytes, n, io, log);
  }

 private:
  const Ref<ClsStream> m_stream;
};

}  // namespace

uint64_t ClsRest::getResponseContentLength() const {
  // 0 stands for an empty body as well as for an unknown length, so callers that must tell them
  // apart ask hasContentLength().
  return m_responseHeader && m_responseHeader->hasContentLength() ? uint64_t(m_responseHeader->getContentLength()) : 0;
}

// Leaves the connection ready for the next request, or closed.
bool ClsRest::readBodyTo(RestAnswer& answer, const HttpBodyTarget& target, SocketParams& sp, LogBase& log) {
  // With Step::Ready there is nothing to read, but the closing below still takes place.
  if (m_step == Step::BodyToCome) {
    if (!m_connection) return refuse("No connection.", log);
    const HttpResponseHeader& header = *m_responseHeader;
    bool ok = true;
    // Asked before the Content-Length, since chunks take precedence when a header has both.
    if (header.hasFieldMatching("Transfer-Encoding", "*chunked")) {
      ok = answer.reader.readChunked(target, sp, log);
    } else if (header.hasContentLength()) {
      ok = answer.reader.readCounted(uint64_t(header.getContentLength()), target, sp, log);
    } else {
      // Some servers forget to close the connection: then their silence is the end. It is of no use any more, since what
      // comes later would count as the next answer.
      log.LogInfo("Reading response body until connection is closed..");
      // Keeps the old value while setting the new one. If the server had announced that it would
      // close, a time-out means that a part is missing. If it hadn't, a time-out counts as the
      // end.
      const bool saysItsEnd = std::exchange(m_ends, true);
      ok = answer.reader.readToEnd(target, sp, log) || (!saysItsEnd && sp.isTimeoutOnly());
    }
    if (!ok) {
      sp.logSocketResults("readResponseBody", log);
      dropConnection(log);
      return refuse("Failed to read response body.", log);
    }
    // Reached just after a complete read. A failure drops the connection instead, as its unread
    // rest would be taken for the next answer.
    m_step = Step::Ready;
  }
  // An upgraded connection isn't Ready and so stays open. The member is emptied before the
  // closing, so the next request can't pick up the old connection.
  if (m_ends && m_step == Step::Ready) {
    constexpr MaxWait kMaxWait = MaxWait::ms(100);
    if (const Ref<Socket2> connection = std::exchange(m_connection, {}))
      connection->sockClose(true, true, kMaxWait, nullptr, log);
  }
  return true;
}

// Into the buffer, or else into the stream.
bool ClsRest::readBody(RestAnswer& answer, DataBuffer* memory, ClsStream* stream, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "readResponseBody");
  if (!m_responseHeader || m_step == Step::HeaderToCome)
    return refuse("No response header has been previously received.", log);
  const HttpResponseHeader& header = *m_responseHeader;
  const bool isChunked = header.hasFieldMatching("Transfer-Encoding", "*chunked");
  StringBuffer type;
  header.getFieldValue("Content-Type", type);
  // Events are read singly when nothing else marks the end of the body, and when there is a stream
  // or a monitor to receive them. Otherwise they are read like any other body.
  if (m_step == Step::BodyToCome && !isChunked && !header.hasContentLength() &&
      beginsNoCase(trimmedView(type.view()), "text/event-stream") && (stream || sp.m_monitor)) {
    // readEventStream reads from the connection itself, so bytes that the reader has taken too
    // early must go back first.
    answer.giveBack();
    return readEventStream(memory, stream, sp, log);
  }
  const BodyCoding coding = bodyCodingOf(header);
  // Refused before anything is read. Chunked answers announce no size and so can't be checked
  // here. The connection is dropped because the body stays unread in it.
  if (memory && !isChunked && getResponseContentLength() >= UINT32_MAX) {
    log.LogDataInt64("contentLength", header.getContentLength());
    dropConnection(log);
    return refuse("Response size is too large to hold entirely in memory.", log);
  }
  const auto readTo = [&](_qxOutput& out, uint64_t alwaysAllowed) {
    if (coding == BodyCoding::None) return readBodyTo(answer, {nullptr, &out, 0}, sp, log);
    BodyUnpacker unpacker(coding, out, alwaysAllowed);
    // end() has to follow the last byte of the body, as it is there that an incomplete packed body
    // shows. It isn't asked if the reading failed.
    return readBodyTo(answer, {nullptr, &unpacker, 0}, sp, log) && unpacker.end(sp, log);
  };
  if (stream) {
    StreamSink sink(*stream);
    return readTo(sink, kLargeFile);
  }
  if (coding == BodyCoding::None) return readBodyTo(answer, {memory, nullptr, 0}, sp, log);
  OutputDataBuffer out(*memory);
  return readTo(out, kLargeAnswer);
}

// Until the application aborts it or the server closes. Without a stream, the progress function gets the events, too,
// and the silence of a time-out is the end.
bool ClsRest::readEventStream(DataBuffer* memory, ClsStream* stream, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, stream ? "readEventStream" : "readEventStreamToCallbacks");
  if (!m_connection) return refuse("No connection.", log);
  if (!sp.m_monitor)
    return refuse("Internal error: reading an HTTP event stream requires a progress callback for abort/cancellation.",
                  log);
  constexpr MaxWait kWait = MaxWait::ms(300);
  constexpr uint32_t kHeartbeatMs = 250, kLargestEvent = 16 << 20;
  uint32_t& heartbeat = sp.m_monitor->m_heartbeatMs;
  const uint32_t heartbeatBefore = heartbeat;
  // A value of 0 or 1000 becomes 250, while 100 stays, so an abort is noticed quickly. It is a
  // setting of the monitor, so the loop is left by break and not by return, to reach the line that
  // restores it.
  if (heartbeat < 1 || heartbeat > kHeartbeatMs) heartbeat = kHeartbeatMs;
  const Ref<Socket2> connection = m_connection;
  DataBuffer received;
  // Events may have arrived together with the header. They would be lost if the reading began with
  // the socket.
  connection->takeReadAhead(received);
  bool ok = true;
  Deadline silence(m_idleTimeout);
  for (size_t searched = 0;;) {
    // An event ends with an empty line.
    const string_view text = received.view();
    size_t end = text.find('\n', searched);
    // Looks for a line break that is followed by another, with or without a carriage return
    // between them.
    while (end != text.npos && !text.substr(end + 1).starts_with('\n') && !text.substr(end + 1).starts_with("\r\n"))
      end = text.find('\n', end + 1);
    if (end != text.npos) {
      // Moves end behind the empty line. In "data: a\n\n" the first break is at 7, and 2 more make
      // 9. In "data: a\r\n\r\n" it is at 8, and 3 more make 11.
      end += text[end + 1] == '\r' ? 3 : 2;
      StringBuffer event(text.substr(0, end));
      // Brings events with bare line feeds into the form of the others, so the receiver sees one
      // kind of line end.
      if (!event.containsChar('\r')) event.toCRLF();
      received.removeHead(uint32_t(end));
      searched = 0;
      if (!stream) {
        sp.m_monitor->eventStreamText(event.getString());
        if (memory->append(event.view())) continue;
        ok = refuse("Response size is too large to hold entirely in memory.", log);
        break;
      }
      StreamSink sink(*stream);
      if (!sink.writeSb(event, sp, log)) {
        log.LogError("Unable to write event to output stream.");
        break;
      }
      // When the stream has been closed for writing, nobody wants more events. That is a regular
      // end, so ok stays true.
      if (!stream->get_IsWriteClosed()) continue;
      log.LogInfo("Stream is closed.");
      break;
    }
    // The longest mark for the end has three bytes, and the last two may be its beginning. With 10
    // bytes that end in "\n\r", the next search starts at 8 and finds the mark once "\n" has come.
    searched = text.size() < 2 ? 0 : text.size() - 2;
    // Limits a single unfinished event to 16 MiB, as the buffer would otherwise grow for as long
    // as no empty line comes.
    if (text.size() > kLargestEvent) {
      ok = refuse("An event of the stream is too large.", log);
      break;
    }
    bool ended = false;
    // Cleared for each read, so that isTimeoutOnly() below speaks of this one alone.
    sp.clearResults();
    const bool isNews = connection->readMoreForMatch(received, 65536, kWait, ended, sp, log);
    if (isNews) silence = Deadline(m_idleTimeout);
    if (isNews || sp.isTimeoutOnly()) {
      // Silence ends the reading just when there is no stream. With a stream, a quiet server is
      // waited for until the call is aborted or the connection closes.
      const bool isOver = !stream && silence.isOver();
      if (!isOver && !sp.abortCheck(log)) continue;
      break;
    }
    // An abort and a closed connection are regular ends. What is left is an error.
    ok = sp.m_aborted || sp.m_connectionClosed || refuse("Failed to get event.", log);
    break;
  }
  heartbeat = heartbeatBefore;
  dropConnection(log);  // the stream of events has no other end
  m_step = Step::Ready;
  return ok;
}

bool ClsRest::readToStream(RestAnswer& answer, ClsStream& stream, bool setCharset, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "readResponseToStream");
  // The charset must be set before the first byte is written. JSON is taken as UTF-8 whatever the
  // header says, images get none, and other types get that of the header.
  if (setCharset && m_responseHeader) {
    StringBuffer type, charset;
    m_responseHeader->getFieldValue("Content-Type", type);
    if (type.containsSubstringNoCase("json")) {
      charset.setString("utf-8");
    } else if (!type.beginsWithIgnoreCase("image/")) {
      m_responseHeader->getCharset(charset);
    }
    if (!charset.isEmpty()) {
      log.LogDataSb("settingStreamCharset", charset);
      stream.put_StringCharset(XString(charset.getString()));
    }
  }
  stream.beginEngineOutput(sp.isAsyncCall());
  // readBody runs between the two calls that mark the output, and its result passes through the
  // second one. The closing follows after a failure too, so a reader of the stream isn't left
  // waiting.
  const bool ok = stream.endEngineOutput(readBody(answer, nullptr, &stream, sp, log), log);
  stream.closeAfterEngine();
  return ok;
}

// Appends.
bool ClsRest::bodyToString(DataBuffer& body, XString& out, LogBase& log) {
  // Stands before the test for images, so an image type with an empty body isn't an error.
  if (body.isEmpty()) return true;
  StringBuffer type, charset;
  if (m_responseHeader) m_responseHeader->getFieldValue("Content-Type", type);
  type.trimWhitespace();
  type.toLowerCase();
  if (type.beginsWith("image/")) {
    log.LogError("Non-text response cannot be returned as a string.");
    log.LogDataSb("ContentType", type);
    return false;
  }
  const bool isXml =
      type.containsSubstring("text/xml") || type.containsSubstring("application/xml") || type.containsSubstring("+xml");
  const bool isJson = type.containsSubstring("json");
  if (m_responseHeader) m_responseHeader->getCharset(charset);
  StringBuffer declared;
  // An XML declaration stands at the very beginning, so 200 bytes are enough to look for it.
  if (isXml) DataBuffer::getXmlEncoding(std::string(body.view().substr(0, 200)).c_str(), declared);
  // Many services name the charset of their system in the header, and write UTF-8 all the same.
  const bool isUtf8 = (isXml || isJson) && isUtf8Body(body);
  // Some programs write the text in the charset of the header, below a template that says UTF-8.
  const bool isWronglyDeclared = declared.equalsIgnoreCase("utf-8") && !isUtf8;
  // XML goes by its own declaration, or by this conversion if the header names no charset either.
  // If it declares UTF-8 but isn't, and the header says iso-8859-1, the first test fails and the
  // next branch converts from the charset of the header.
  if (isXml && ((!declared.isEmpty() && !isWronglyDeclared) || charset.isEmpty())) {
    body.convertXmlToUtf8(log);
  } else if (!isUtf8) {
    // May still change the charset by what the content says, so it has to come before the test
    // below.
    if (isXml || isJson || type.beginsWith("text/")) checkCharset(body, type.beginsWith("text/html"), charset, log);
    if (!charset.isEmpty() && !charset.equalsIgnoreCase("utf-8"))
      return out.appendFromCharsetDb(body, charset.getString());
  }
  // An empty target takes over the bytes, so the body isn't to be used afterwards. Otherwise they
  // are appended.
  return out.isEmpty() ? out.takeUtf8Db(body)
                       : out.appendUtf8N(reinterpret_cast<const char*>(body.getData()), body.getSize());
}

// ---- answers as a whole ----

// The body of an answer that goes to the stream of SetResponseBodyStream isn't in the buffer.
bool ClsRest::readWholeAnswer(DataBuffer& body, bool& wentToStream, SocketParams& sp, LogBase& log) {
  // Set before the first return, since callers leave it without a value and read it after a
  // failure too.
  wentToStream = false;
  if (m_debugMode) {
    log.LogInfo("In REST debug mode, not actually reading a response. Pretending we received a 201 response.");
    m_statusCode = 201;
    m_statusText.setFromUtf8("OK");
    // With no header, lastHeader() gives null in spite of the 201, and the empty body becomes an
    // empty text.
    m_responseHeader = nullptr;
    return true;
  }
  log.LogInfo("Reading response header...");
  RestAnswer answer(m_connection, m_idleTimeout);
  if (!readFinalHeader(answer, sp, log)) return refuse("Failed to read response header.", log);
  log.LogInfo("Reading response body...");
  // If a full request counts its percentage on sending, the reading must not set the progress back
  // to its start.
  const bool tellsProgress = sp.m_monitor && !(m_isFullRequest && m_percentDoneOnSend);
  if (tellsProgress) sp.m_monitor->progressReset(int64_t(getResponseContentLength()), log);
  // A reference of its own, because ClearResponseBodyStream may run while StreamSink has lent the
  // locks.
  const Ref<ClsStream> stream = m_responseStream;
  // Both limits are included. With 200 to 299 set, a 404 goes to the buffer, so its error text
  // reaches the caller and not the stream.
  wentToStream = stream && m_statusCode >= m_streamFirstStatus && m_statusCode <= m_streamLastStatus;
  if (!(wentToStream ? readToStream(answer, *stream, m_streamSetsCharset, sp, log)
                     : readBody(answer, &body, nullptr, sp, log)))
    return refuse("Failed to read response body.", log);
  if (tellsProgress) sp.m_monitor->consumeRemaining(log);
  if (log.m_verboseLogging && m_statusCode >= 400 && !body.isEmpty())
    logMasked(log, "responseBody", body.view().substr(0, 4000));
  return true;
}

bool ClsRest::fullRequestGetResponse(XString& out, SocketParams& sp, LogBase& log) {
  const CritSecExitor lock(this);
  const LogContextExitor context(log, "fullRequestGetResponse");
  out.clear();
  DataBuffer body;
  bool wentToStream;
  const bool ok = readWholeAnswer(body, wentToStream, sp, log);
  // The caller gets a word in place of the text that went to the stream. FAIL comes together with
  // the result false.
  if (wentToStream) out.setFromUtf8(ok ? "OK" : "FAIL");
  return ok && (wentToStream || bodyToString(body, out, log));
}

// Like the public ReadRespBodyString, but for callers that have their own sp and log. The header
// must have been read before, and no total is set for the progress.
bool ClsRest::readRespBodyString(XString& out, SocketParams& sp, LogBase& log) {
  const CritSecExitor lock(this);
  const LogContextExitor context(log, "readRespBodyString");
  out.clear();
  DataBuffer body;
  RestAnswer answer(m_connection, m_idleTimeout);
  return readBody(answer, &body, nullptr, sp, log) && bodyToString(body, out, log);
}

}  // namespace tolvane

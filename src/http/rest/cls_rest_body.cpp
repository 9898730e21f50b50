// How ClsRest sends requests: the bodies that are in memory, and the road that all requests take.
#include <algorithm>

#include "compress/gzip_stream.h"
#include "core/call/percent_paused.h"
#include "core/call/waiting_frame.h"
#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "http/rest/cls_rest.h"
#include "http/rest/rest_answer.h"
#include "http/rest/rest_parts.h"
#include "net/login/cls_auth_aws.h"
#include "net/login/cls_oauth1.h"
#include "text/charset.h"

namespace tolvane {

using std::string_view;

// ---- bytes of a body ----

bool textBodyToBinary(const MimeHeader& header, const XString& text, DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "textBodyToBinary", log.m_verboseLogging);
  StringBuffer charset;
  const string_view type = trimmedView(header.valueOf("Content-Type"));
  header.getFieldAttribute("Content-Type", "charset", charset);
  charset.trimWhitespace();
  if (!charset.isEmpty()) {
    if (log.m_verboseLogging) log.LogDataSb("charsetFromContentType", charset);
  } else if (findNoCase(type, "json") == type.npos && findNoCase(type, "xml") != type.npos) {
    // With no charset in the header, an XML text is asked for the encoding it declares, so that
    // its bytes agree with its own first line. A type that also mentions JSON is left out of this.
    DataBuffer::getXmlEncoding(text.getUtf8(), charset);
  }
  const int codePage =
      charset.isEmpty() || charset.equalsIgnoreCase("utf-8") ? 0 : codePageFromName(charset.getString());
  return codePage > 0 ? text.getConverted_cp(codePage, out) : Kept(out.append(text.view()));
}

// Gives "gzip", "deflate" or nothing. Anything else, such as "br" or a list of two, is logged and
// comes back empty, which the callers take as no compression, not as an error.
std::string bodyCompression(string_view contentEncoding, LogBase& log) {
  StringBuffer name(trimmedView(contentEncoding));
  name.toLowerCase();
  if (name.isEmpty() || name.equals("gzip") || name.equals("deflate")) return std::string(name.view());
  log.LogDataSb("unhandledContentEncoding", name);
  return {};
}

// Changes the body in place, compression first and transfer encoding second, so that the receiver
// undoes them in reverse. If the compression fails, the body is still as it came.
bool encodeBody(const MimeHeader& header, DataBuffer& body, ProgressMonitor* monitor, LogBase& log) {
  const std::string compression = bodyCompression(header.valueOf("Content-Encoding"), log);
  constexpr int kLevel = 6;
  if (!compression.empty()) {
    DataBuffer packed;
    if (log.m_verboseLogging) log.LogDataUint32("uncompressedSize", body.getSize());
    if (compression == "gzip" ? !TolvaneDeflate::gzipDb(body, kLevel, packed, log, monitor)
                              : !TolvaneDeflate::deflateDb(true, body, packed, kLevel, monitor, log))
      return refuse(compression == "gzip" ? "Failed to gzip request body." : "Failed to deflate request body.", log);
    if (log.m_verboseLogging) log.LogDataUint32("compressedSize", packed.getSize());
    body.takeData(packed);
  }
  StringBuffer encoding(trimmedView(header.valueOf("Content-Transfer-Encoding")));
  encoding.toLowerCase();
  if (!encoding.equals("base64") && !encoding.beginsWith("quot")) return true;
  if (log.m_verboseLogging) log.LogDataSb("encoding", encoding);
  StringBuffer text;
  if (!body.encodeDB(encoding.getString(), text)) {
    log.LogError("Failed to encode request body.");
    log.LogDataSb("Content-Transfer-Encoding", encoding);
    return false;
  }
  return body.takeSb(text);
}

// ---- sending ----

namespace {

// Small pieces leave together, head and small body as well.
template <class Send>
class Collector {
 public:
  explicit Collector(Send send) : m_send(send) {}

  // Between calls, fewer than kSize bytes wait. With 65000 waiting, a write of 1000 fills up with
  // 536, sends 65536 and writes the other 464 anew. After that flush nothing waits, so the inner
  // call doesn't call itself again. A large piece that finds nothing waiting is sent directly,
  // without a copy.
  bool write(string_view bytes) {
    const string_view first = bytes.substr(0, kSize - m_waiting.getSize());
    if (m_waiting.isEmpty() && bytes.size() >= kSize) return m_send(bytes);
    if (!m_waiting.append(first)) return false;
    if (m_waiting.getSize() < kSize) return true;
    bytes.remove_prefix(first.size());
    return flush() && (bytes.empty() || write(bytes));
  }
  // A piece of 26 bytes goes out as "1a", a line end, the bytes and another line end. The closing
  // chunk of size 0 is left to sendRequest.
  bool writeChunk(string_view bytes) {
    if (bytes.empty()) return true;  // which would end the body
    char size[24];
    const int n = snprintf(size, sizeof size, "%zx\r\n", bytes.size());
    return write({size, size_t(n)}) && write(bytes) && write("\r\n");
  }
  // Nothing sends the rest by itself at the end, so the owner has to call this last. The waiting
  // bytes are gone even if sending failed.
  bool flush() {
    const bool ok = m_waiting.isEmpty() || m_send(m_waiting.view());
    m_waiting.clear();
    return ok;
  }

 private:
  static constexpr size_t kSize = 65536;
  Send m_send;
  DataBuffer m_waiting;
};

class Packer {
 public:
  explicit Packer(const std::string& compression) : m_gzip(compression == "gzip"), m_on(!compression.empty()) {}

  // What comes out for the next piece replaces it.
  bool pack(DataBuffer& piece, bool isLast, ProgressMonitor* monitor, LogBase& log) {
    if (!m_on) return true;
    DataBuffer out;
    // The first call also begins the compressed stream and the last one ends it; a single piece
    // that is both does all three. An empty last piece still has to pass through here, or the
    // trailer would be missing.
    const bool isFirst = !std::exchange(m_begun, true);
    const bool ok =
        m_gzip ? (!isFirst || m_gzipper.begin(out, log)) &&
                     m_gzipper.more(piece.getData(), piece.getSize(), out, log, monitor) &&
                     (!isLast || m_gzipper.end(out, log, monitor))
               : (!isFirst || m_deflater.beginZlibDeflate(out, log)) &&
                     m_deflater.moreDeflateDb(piece, out, log, monitor) &&
                     (!isLast || (m_deflater.endDeflate(out, log, monitor) && m_deflater.writeAdlerTrailer(out, log)));
    // This may be empty while the compressor still holds its input; writeChunk leaves out such a
    // piece.
    return ok && piece.takeData(out);
  }

 private:
  const bool m_gzip, m_on;
  bool m_begun = false;
  GzipEncoder m_gzipper;
  TolvaneDeflate m_deflater;
};

}  // namespace

// Reads a stream to its end, or up to the announced length, and hands it on in pieces.
template <class Take>
static bool readStream(const RestBody::Piece& source, MaxWait maxWait, SocketParams& sp, LogBase& log, Take take) {
  const LogContextExitor context(log, "streamBody", log.m_verboseLogging);
  // Whatever was read of a file before, for another request or by the script, it goes out whole.
  if (!source.stream->beginSource()) return refuse("The stream has ended: it needs a new source.", log);
  struct Released {
    ClsStream& stream;
    ~Released() { stream.releaseSourceFile(); }
  } const released{*source.stream};
  const bool isCounted = source.length >= 0;
  auto due = uint64_t(std::max<int64_t>(source.length, 0));
  // An announced length counts the bytes of the source, so a counted stream is never compressed
  // here. Without a length, due stays 0 and only the end of the stream stops the loop.
  Packer packer(isCounted ? std::string() : source.compression);
  DataBuffer piece;
  for (bool ended = false; !ended && !(isCounted && due == 0);) {
    piece.clear();
    bool read;
    {
      const LocksLent lent;  // a script may write into the stream meanwhile, by other calls
      read = source.stream->readSourceChunk(piece, maxWait, ended, sp, log);
    }
    if (!read) return refuse("Failed to read the stream.", log);
    if (piece.isEmpty() && !ended) return refuse("Received 0 size chunk before end-of-stream.", log);
    if (isCounted) {
      // With a length of 10 and pieces of 6 and 6, the second is cut to 4. Then due is 0 and the
      // loop ends without waiting for the end of the stream.
      piece.setDataSize(uint32_t(std::min<uint64_t>(due, piece.getSize())));
      due -= piece.getSize();
    }
    if (!packer.pack(piece, ended, sp.m_monitor, log) || !take(piece)) return false;
  }
  return due == 0 || refuse("The stream has ended before its announced length.", log);
}

bool streamToDataBuffer(const RestBody::Piece& source, MaxWait maxWait, DataBuffer& out, SocketParams& sp,
                        LogBase& log) {
  log.LogInfo("Streaming to memory...");
  return readStream(source, maxWait, sp, log, [&](const DataBuffer& piece) { return out.appendDb(piece); });
}

// With "Expect: 100-continue", the body goes out when the server has agreed.
bool ClsRest::mayContinue(const Head& head, SocketParams& sp, LogBase& log) {
  // True means that the body may go out. The head has to be flushed before this call, or the
  // server would have nothing to answer and the wait would be in vain.
  const string_view expect = trimmedView(head.fields.valueOf("Expect"));
  if (expect.empty() || m_debugMode) return true;
  if (!sameNoCase(expect, "100-continue")) {
    log.LogError("Unusual Expect header.");
    log.LogData("expectHeaderValue", std::string(expect).c_str());
    return true;
  }
  // Many servers don't know of it, and wait for the body.
  if (m_connection->getReadAheadBuffer()->getViewSize() == 0 &&
      !m_connection->waitReadable(kPatienceForContinue, sp, log)) {
    if (sp.m_aborted) return refuse("Aborted by the application.", log);
    // The wait has run out, which isn't an error of the request: its result must not stay in sp
    // for the steps that follow.
    sp.clearResults();
    return true;
  }
  RestAnswer answer(m_connection, m_idleTimeout);
  int32_t status;
  // Interim answers from 102 to 199 are passed over. Then 100 lets the body go, and a negative
  // status means that reading failed. Anything else, such as 417 or 401, is the final answer, and
  // m_ends tells sendRequest so.
  do {
    status = readHeader(answer, sp, log);
  } while (status > 101 && status < 200);
  if (status == 100 || status < 0) return status == 100;
  m_ends = true;  // nobody can tell whether the server still waits for the body
  return refuse("The server does not want the body of this request.", log);
}

bool ClsRest::sendRequest(string_view verb, const XString& path, Head& head, const RestBody& body, SocketParams& sp,
                          LogBase& log) {
  if (body.failed) return refuse("Out of memory for the request body.", log);
  m_sentSome = m_sentWhole = m_answered = false;
  StringBuffer target, text;
  if (!preparePath(path, target, log)) return false;
  if (!checkEstablishConnection(sp, log)) return refuse("Unable to establish connection.", log);
  // The hash and the skipped fields in head were chosen for the login at hand. With another one,
  // the signature would be made from values that don't fit it.
  if (m_numLogins != head.numLogins)
    return refuse("The login was changed while the request waited for a connection.", log);
  // Has to be set before the head is built, since addAuthAzureStorage signs it as the length. A
  // chunked body announces none.
  head.bodySize = body.chunked ? 0 : body.size();
  if (!buildHead(verb, target.view(), head, text, log)) return refuse("Failed to send request header.", log);

  ProgressMonitor* const monitor = sp.m_monitor;
  // As a part of a full request, sending reports its percentage only if m_percentDoneOnSend is
  // set. Otherwise the monitor's percentage is paused until this method returns.
  const bool tellsProgress = monitor && (!m_isFullRequest || m_percentDoneOnSend);
  if (tellsProgress) monitor->progressReset(int64_t(text.getSize() + head.bodySize), log);
  const PercentPaused paused(tellsProgress ? nullptr : monitor);

  m_isHead = sameNoCase(verb, "HEAD");
  m_ends = false;
  if (!m_debugMode) m_step = Step::HeaderToCome;
  const bool waits = !head.skip.expect && head.fields.hasField("Expect");
  RestAnswer early(m_connection, m_idleTimeout);
  Collector out([&](string_view bytes) { return send(bytes, early, sp, log); });
  const auto sendPiece = [&](const RestBody::Piece& piece) {
    if (piece.stream)
      return readStream(piece, m_idleTimeout, sp, log, [&](const DataBuffer& bytes) {
        // Each chunk of a stream leaves at once. Without the flush, what a slow source has given
        // would wait until 64K are together.
        return body.chunked ? out.writeChunk(bytes.view()) && out.flush() : out.write(bytes.view());
      });
    return body.chunked ? out.writeChunk(piece.bytes.view()) : out.write(piece.bytes.view());
  };
  // The chain stops at the first failure. Only a request that waits for the server's consent
  // flushes its head alone; otherwise the head stays in the collector and leaves with the start of
  // the body.
  const bool ok = out.write(text.view()) && (!waits || (out.flush() && mayContinue(head, sp, log))) &&
                  std::ranges::all_of(body.pieces, sendPiece) && (!body.chunked || out.write("0\r\n\r\n")) &&
                  out.flush();
  m_sentWhole = ok;
  if (ok && tellsProgress) monitor->consumeRemaining(log);
  if (ok) return true;
  // The server answered before it had the whole body. In a full request whose header is still to
  // come, this counts as success, so that the caller goes on to read the answer; m_sentWhole stays
  // false. The connection isn't dropped here in either case.
  if (m_ends) return m_isFullRequest && m_step == Step::HeaderToCome;  // there is an answer to read
  sp.logSocketResults("sendRequest", log);
  dropConnection(log);  // the server has a part of the request
  return false;
}

bool ClsRest::sendReqNoBody(string_view verb, const XString& path, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sendReqNoBody");
  StringBuffer upper(verb);
  upper.toUpperCase();
  // POST and PUT say with a length of 0 that no body follows. For other verbs, a Content-Length
  // set by the script is held back, as the server would wait for those bytes.
  const bool announcesNothing = upper.equals("POST") || upper.equals("PUT");
  Head head(*this);
  if (announcesNothing) head.fields.replaceField("Content-Length", "0", log);
  head.skip = {.contentType = bool(m_login.aws),
               .contentLength = !announcesNothing,
               .expect = true,
               .transferEncoding = true,
               .contentEncoding = true,
               .contentTransferEncoding = true};
  return sendRequest(upper.view(), path, head, {}, sp, log);
}

bool ClsRest::sendReqBody(string_view verb, const XString& path, const DataBuffer& body, Form form, Head& head,
                          SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sendReqBody");
  const MimeHeader& fields = head.fields;
  DataBuffer encoded;
  if (form == Form::Plain && (fields.hasField("Content-Encoding") || fields.hasField("Content-Transfer-Encoding"))) {
    if (!encoded.appendDb(body) || !encodeBody(fields, encoded, sp.m_monitor, log)) return false;
  } else {
    // Borrows the bytes instead of copying them. The body has to outlive sendRequest, and encoded
    // must not be changed on this way.
    encoded.borrowData(const_cast<uint8_t*>(body.getData()), body.getSize());
  }
  head.skip.contentEncoding = form == Form::Rendered;
  head.skip.contentTransferEncoding = form == Form::Rendered || m_login.aws;
  head.hash = awsBodyHash(&encoded);
  // The hash above covers the encoded bytes, as they are sent. OAuth signs the parameters in a
  // form, so it gets the body as it was before any encoding.
  if (findNoCase(fields.valueOf("Content-Type"), "application/x-www-form-urlencoded") != string_view::npos)
    head.ownForm = body.view();
  head.fields.replaceField("Content-Length", std::to_string(encoded.getSize()).c_str(), log);
  if (const string_view type = fields.valueOf("Content-Type");
      log.m_verboseLogging && (findNoCase(type, "json") != type.npos || findNoCase(type, "xml") != type.npos)) {
    constexpr size_t kMost = 8192;
    if (encoded.getSize() > kMost) log.LogInfo("Logging 1st 8K of request body in QP encoding...");
    const std::string text = maskSecrets(encoded.view().substr(0, kMost));
    log.LogDataQP("requestBody", text.data(), text.size());
  }
  RestBody pieces;
  pieces.lend(encoded);
  return sendRequest(verb, path, head, pieces, sp, log);
}

bool ClsRest::sendReqBytes(string_view verb, const XString& path, const DataBuffer& body, SocketParams& sp,
                           LogBase& log) {
  Head head(*this);
  return sendReqBody(verb, path, body, Form::Plain, head, sp, log);
}

// ---- forms ----

bool ClsRest::isMwsHost() const {
  // A Host field set by the script wins over the host of the connection. Only the beginning is
  // compared, so the ending of the domain doesn't matter.
  string_view host = m_header.valueOf("Host");
  if (host.empty()) host = m_host.view();
  return beginsNoCase(host, "mws.amazonservices") || beginsNoCase(host, "mws-eu.amazonservices");
}

bool ClsRest::sendReqFormUrlEncoded(const XString& verb, const XString& path, SocketParams& sp, LogBase& log) {
  const CritSecExitor lock(this);
  const LogContextExitor context(log, "sendReqFormUrlEncoded");
  Head head(*this);
  head.fields.replaceField("Content-Type", "application/x-www-form-urlencoded", log);
  const bool isMws = isMwsHost();
  if (isMws) log.LogInfo("This is an Amazon MWS request.");
  // A signature in the parameters has to be there before they are written.
  if (m_login.oauth1) {
    StringBuffer target;
    // With the login in the query, this call adds the oauth_ parameters to head.params, from which
    // the loop below writes the form. The Content-Type is set before it because its charset
    // decides in which bytes the parameters are signed.
    if (!preparePath(path, target, log) || !addAuthOAuth1(verb.view(), target.view(), head, log))
      return refuse("Unable to add OAuth1 header.", log);
  }
  StringBuffer form;
  form.setSecureFlag(true);
  for (int i = 0; i < head.params.getNumParams(); ++i) {
    StringBuffer name, value;
    value.setSecureFlag(true);
    head.params.getParamByIndex(i, name, value);
    if (name.isEmpty()) continue;
    if (!form.isEmpty()) form.appendChar('&');
    appendParamName(name.view(), form);
    form.appendChar('=');
    // AddMwsSignature signs its values percent-encoded, a space as "%20". The form has to carry
    // them in the same way, not with the "+" that forms usually have.
    isMws ? value.percentEncodeUnreserved() : value.formEncodeNoEquals();
    form.appendSb(value);
  }
  if (log.m_verboseLogging) logMasked(log, "requestBody", form.view());
  DataBuffer body;
  body.borrowData(const_cast<char*>(form.getString()), form.getSize());
  head.fields.replaceField("Content-Length", std::to_string(form.getSize()).c_str(), log);
  head.skip = {.expect = true, .transferEncoding = true, .contentEncoding = true, .contentTransferEncoding = true};
  head.hash = awsBodyHash(&body);
  head.sendsForm = true;
  RestBody pieces;
  // The pieces borrow from body, and body from form, so both have to live until sendRequest
  // returns.
  pieces.lend(body);
  return sendRequest(verb.view(), path, head, pieces, sp, log);
}

}  // namespace tolvane

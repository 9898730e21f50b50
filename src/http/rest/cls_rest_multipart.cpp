// The bodies of ClsRest that are made of parts, or come from a stream.
#include <algorithm>

#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "http/rest/cls_rest.h"
#include "http/rest/rest_parts.h"
#include "net/login/cls_auth_aws.h"
#include "net/login/cls_auth_azure_storage.h"

namespace tolvane {

using std::string_view;

namespace {

// Without a source of its own, a stream gives what a script writes into it.
Ref<ClsStream> readableStream(ClsStream& stream) {
  // A stream with a source can be read as it is, so the caller gets another reference to the same
  // object.
  if (stream.hasSourceConfigured()) {
    stream.beginSource();  // or its length would be that of the rest
    return Ref(&stream);
  }
  // The second stream has the first as its source, so what is written into the first can be read
  // like the content of any other source.
  auto reader = Ref<ClsStream>::adopt(ClsStream::createNew());
  if (reader) reader->SetSourceStream(&stream);
  return reader;
}

// Renders a tree of parts into a RestBody, in the order in which it is sent. writeParts and
// writePart call each other, one round for each level of nesting. Texts and streams are added side
// by side, and the content of a stream isn't read here. It holds just references, so the body and
// the log must outlive it.
class PartWriter {
 public:
  PartWriter(RestBody& body, LogBase& log) : m_body(body), m_log(log) {}

  // All parts of one level, between the boundaries that their parent's header names.
  bool writeParts(MimeHeader& parent, const std::vector<std::unique_ptr<RestRequestPart>>& parts) {
    StringBuffer boundary;
    // The parent isn't const, since a boundary that its header lacks is added to it. Header and
    // body must agree on it, or the receiver can't find the parts.
    if (!parent.getAddBoundary(boundary, m_log) || boundary.isEmpty()) return refuse("Failed to add boundary.", m_log);
    if (m_log.m_verboseLogging) m_log.LogDataSb("boundary", boundary);
    const std::string line = "--" + std::string(boundary.view());
    for (size_t i = 0; i < parts.size(); ++i) {
      // Empty places are skipped but still counted, so partNum below is the place in the list,
      // from 1.
      if (!parts[i]) continue;
      m_body.add(line + "\r\n");
      if (!writePart(*parts[i])) {
        m_log.LogError("Failed to render part.");
        m_log.LogDataInt64("partNum", int64_t(i + 1));
        return false;
      }
      // This line break belongs to the next boundary, not to the body of the part. With the
      // boundary "b", two parts give --b, part, --b, part, --b--, each on a new line.
      m_body.add("\r\n");
    }
    m_body.add(line + "--\r\n");
    return true;
  }

 private:
  bool writePart(RestRequestPart& part) {
    // The Content-Type decides how the part is written, not whether it has parts of its own.
    const bool hasParts = beginsNoCase(trimmedView(part.header.valueOf("Content-Type")), "multipart");
    StringBuffer boundary, fields;
    // Must come before the fields are rendered, or the header would go out without the boundary
    // that writeParts uses afterwards.
    if (hasParts) part.header.getAddBoundary(boundary, m_log);
    constexpr uint32_t kUtf8 = 65001;
    // The three fields that are left out concern the transfer of the whole request, not a single
    // part.
    part.header.getMimeHeaderHttp2(fields, kUtf8, {.contentLength = true, .expect = true, .transferEncoding = true},
                                   m_log);
    // The empty line that separates the header of the part from its body.
    fields.appendCRLF();
    m_body.add(fields.view());
    return hasParts ? writeParts(part.header, part.parts) : writeBody(part);
  }

  bool writeBody(RestRequestPart& part) {
    if (part.kind == RestRequestPart::kStream) {
      if (!part.stream) return refuse("Body stream is null.", m_log);
      const Ref<ClsStream> stream = readableStream(*part.stream);
      // Asked of the part's own stream, as the reader may be a second stream in front of it.
      const int64_t length = part.stream->lengthFromStart();
      // One part of unknown length is enough to make the length of the whole body unknown, so all
      // of it has to go out chunked.
      if (length < 0) m_body.chunked = true;
      m_body.addStream(*stream, length, bodyCompression(part.header.valueOf("Content-Encoding"), m_log));
      return true;
    }
    DataBuffer bytes;
    // No progress is told, since a progress function could change the parts.
    const bool ok = part.kind == RestRequestPart::kText ? textBodyToBinary(part.header, part.text, bytes, m_log)
                                                        : bytes.appendDb(part.bytes);
    // Text has to be bytes by now, since the encoding works on bytes and follows the part's own
    // header.
    if (!ok || !encodeBody(part.header, bytes, nullptr, m_log)) return false;
    m_body.add(bytes.view());
    return true;
  }

  RestBody& m_body;
  LogBase& m_log;
};

}  // namespace

// Renders all parts first and then chooses one of three ways to send them: from memory if there is
// no stream, chunked if a length is unknown, or with the total as Content-Length.
bool ClsRest::sendReqMultipart(string_view verb, const XString& path, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sendReqMultipart");
  if (m_parts.empty()) return refuse("No request sub-parts exist.", log);
  Head head(*this);
  // A type such as multipart/mixed stays, while another or a missing one is replaced. This has to
  // happen before writeParts, which puts the boundary into this field.
  if (!beginsNoCase(trimmedView(head.fields.valueOf("Content-Type")), "multipart"))
    head.fields.replaceField("Content-Type", "multipart/form-data", log);
  RestBody body;
  if (!PartWriter(body, log).writeParts(head.fields, m_parts)) return refuse("Failed to render multipart body.", log);

  bool ok;
  const bool hasStream = std::ranges::any_of(body.pieces, [](const auto& piece) { return bool(piece.stream); });
  if (!hasStream) {
    if (log.m_verboseLogging) log.LogDataInt64("szMultipartBody", int64_t(body.size()));
    // Without a stream between them, the texts have been gathered in the first piece, so that
    // piece is the whole body.
    ok = !body.failed && sendReqBody(verb, path, body.pieces.front().bytes, Form::Rendered, head, sp, log);
  } else if (body.chunked) {
    log.LogInfo("Has streaming body...");
    // Known lengths are dropped as well, so that all pieces are treated alike. The log below then
    // shows no number for a stream.
    for (RestBody::Piece& piece : body.pieces) piece.length = -1;
    head.fields.replaceField("Transfer-Encoding", "chunked", log);
    // A chunked message must not carry a Content-Length.
    head.skip = {.contentLength = true};
    ok = sendRequest(verb, path, head, body, sp, log);
  } else {
    log.LogDataInt64("totalMultipartBodySize", int64_t(body.size()));
    // The total can be trusted to be complete here, as a stream without a length would have set
    // chunked.
    head.fields.replaceField("Content-Length", std::to_string(body.size()).c_str(), log);
    head.skip = {.transferEncoding = true, .contentEncoding = true, .contentTransferEncoding = true};
    head.hash = awsBodyHash(nullptr);
    ok = sendRequest(verb, path, head, body, sp, log);
  }
  if (!ok || !log.m_verboseLogging) return ok;
  const LogContextExitor sent(log, "httpRequestSent");
  std::string text = std::string(m_lastStartLine.view()) + m_lastHeader.getString() + "\r\n";
  // Streams appear with their length alone, such as {1024 bytes}, since their content has been
  // used up. Texts are cut to 8192 bytes a piece.
  for (const RestBody::Piece& piece : body.pieces) {
    text += piece.stream ? "{" + (piece.length < 0 ? "" : std::to_string(piece.length)) + " bytes}"
                         : std::string(piece.bytes.view().substr(0, 8192));
  }
  logWithoutSecrets("httpRequest", text, log);
  return ok;
}

// Sends the stream in one of three ways: chunked, with a known length, or read into memory first.
// The later ways serve receivers for which the code avoids chunks.
bool ClsRest::sendReqStreamBody(string_view verb, const XString& path, ClsStream& stream, SocketParams& sp,
                                LogBase& log) {
  const LogContextExitor context(log, "sendReqStreamBody");
  if (!checkEstablishConnection(sp, log))
    return refuse("Unable to establish connection.", log);  // nothing is read then
  const Ref<ClsStream> reader = readableStream(stream);
  if (!reader) return refuse("Out of memory for the stream.", log);
  const int64_t length = stream.lengthFromStart();
  const std::string compression = bodyCompression(m_header.valueOf("Content-Encoding"), log);
  RestBody body;
  Head head(*this);

  // Chunks need no length, so compression can run while the stream is sent. A login for one of the
  // two storage services, the setting, or the host name rules this way out.
  if (!m_login.aws && !m_login.azureStorage && !m_streamNonChunked && !m_host.containsSubstringNoCaseUtf8("dropbox")) {
    body.chunked = true;
    body.addStream(*reader, -1, compression);
    head.fields.replaceField("Transfer-Encoding", "chunked", log);
    head.skip = {.contentLength = true, .contentTransferEncoding = true};
    return sendRequest(verb, path, head, body, sp, log);
  }

  head.hash = awsBodyHash(nullptr);
  // With an AWS login there must be a hash and a known length, and 0 will do. Otherwise the length
  // must be above 0 and nothing compressed, since the compressed size isn't known in advance: 1000
  // bytes to be compressed go to the last way.
  if (m_login.aws ? !head.hash.empty() && length >= 0 : length > 0 && compression.empty()) {
    if (log.m_verboseLogging) log.LogDataInt64("szStream", length);
    body.addStream(*reader, length, {});
    head.fields.replaceField("Content-Length", std::to_string(length).c_str(), log);
    // The bytes go out as they are, with their plain length, so the fields that tell of an
    // encoding are left out.
    head.skip = {.transferEncoding = true, .contentEncoding = true, .contentTransferEncoding = true};
    return sendRequest(verb, path, head, body, sp, log);
  }

  body.addStream(*reader, -1, compression);
  DataBuffer bytes;
  // Reading the whole stream yields the length that was missing. The compression happens during
  // this read, and Form::Encoded tells sendReqBody that it is done.
  return streamToDataBuffer(body.pieces.front(), m_idleTimeout, bytes, sp, log) &&
         sendReqBody(verb, path, bytes, Form::Encoded, head, sp, log);
}

}  // namespace tolvane

// What scripts call on a stream.
#include "io/cls_stream.h"

#include <algorithm>
#include <new>

#include "core/call/waiting_frame.h"
#include "core/classes/cls_string_builder.h"
#include "core/classes/give_bytes.h"
#include "core/log/refuse.h"
#include "io/stream_buf.h"
#include "text/char_boundary.h"
#include "text/charset.h"
#include "text/cls_encode.h"
#include "text/encoding_convert.h"

namespace tolvane {

// Calls may overlap, one reading while another writes. So this frame lends the lock until its end, not only for the
// waits: each step takes it for itself.
class ClsStream::StreamFrame : public WaitingFrame {
 public:
  StreamFrame(ClsStream& stream, const char* method, ProgressEvent* events, int64_t totalAmount = 0)
      : WaitingFrame(stream, method, events, totalAmount), io(sp), m_stream(stream) {}
  bool write(const DataBuffer& bytes) { return m_stream.writeStreamBytes(bytes.getData(), bytes.getSize(), io, log); }

  _qxIoParams& io;

 private:
  ClsStream& m_stream;
  const LocksLent m_lent;
};

ClsStream::ClsStream() : m_codePage(CodePage::utf8), m_stringCharset("utf-8") {
  m_heartbeatMs = 100;  // scripts cannot set it, but may have an AbortCheck
}
ClsStream* ClsStream::createNew() { return new (std::nothrow) ClsStream; }

TaskPlan ClsStream::planTask(std::string_view method, int32_t) {
  if (method == "RunStream") return {this, TaskPlan::kAtOnce};
  return {this, method.starts_with("Write") ? TaskPlan::kSending : TaskPlan::kReceiving};
}

// ---- properties ----

int32_t ClsStream::get_Length32() {
  const int64_t length = get_Length();
  return length <= INT32_MAX ? static_cast<int32_t>(length) : 0;
}

void ClsStream::get_SinkFile(XString& out) {
  CritSecExitor lock(this);
  out.setFromUtf8(m_nextSinkPath ? m_nextSinkPath->c_str() : m_sinkPath.getUtf8());
}

void ClsStream::put_SinkFile(const XString& path) {
  CritSecExitor lock(this);
  if (m_running && !m_sinkPath.isEmpty()) return void(m_nextSinkPath.emplace(path.view()));
  const bool isSame = m_sinkPath.equalsX(path);
  if (!isSame || (m_sinkClosed && !path.isEmpty())) beginNewSink(path);
}

void ClsStream::get_SourceFile(XString& out) {
  CritSecExitor lock(this);
  out.setFromUtf8(m_nextSourcePath ? m_nextSourcePath->c_str() : m_sourcePath.getUtf8());
}

void ClsStream::put_SourceFile(const XString& path) {
  CritSecExitor lock(this);
  if (isSourceFileInUse())
    m_nextSourcePath.emplace(path.view());
  else if (!path.isEmpty() || !m_sourcePath.isEmpty())
    beginNewSource(path);
}

void ClsStream::put_SourceFilePart(int32_t index) {
  CritSecExitor lock(this);
  if (index >= 0 && m_sourcePart.exchange(index) != index && !isSourceFileInUse() && !m_sourcePath.isEmpty())
    beginNewSource(m_sourcePath);
}

void ClsStream::put_SourceFilePartSize(int64_t size) {
  CritSecExitor lock(this);
  if (size >= 0 && m_sourcePartSize.exchange(size) != size && !isSourceFileInUse() && !m_sourcePath.isEmpty())
    beginNewSource(m_sourcePath);
}

void ClsStream::get_StringCharset(XString& out) {
  CritSecExitor lock(this);
  out.copyFromX(m_stringCharset);
}

void ClsStream::put_StringCharset(const XString& name) {
  CritSecExitor lock(this);
  m_stringCharset.copyFromX(name);
  const int32_t codePage = codePageFromName(name.getUtf8());
  m_codePage = codePage ? codePage : int32_t{CodePage::utf8};
}

// ---- reading ----

bool ClsStream::readOnce(DataBuffer& out, StreamFrame& frame) {
  m_readFailReason = kNoFailure;
  return readAvailableDb(out, chunkSize(), MaxWait::ms(uint32_t(m_readTimeoutMs)), frame.io, frame.log);
}

bool ClsStream::readExactly(uint32_t n, DataBuffer& out, StreamFrame& frame) {
  m_readFailReason = kNoFailure;
  if (readNBytesDb(n, out, chunkSize(), MaxWait::ofScript(m_readTimeoutMs), frame.io, frame.log)) return true;
  if (m_readFailReason == kNoFailure) m_readFailReason = kEnded;
  frame.log.LogDataUint32("numBytesWanted", n);
  frame.log.LogDataUint32("numBytesReceived", out.getSize());
  return false;
}

// A character that the end of a chunk cuts in two waits for the next read.
bool ClsStream::readText(XString& out, StreamFrame& frame) {
  const int32_t codePage = codePageToRead();
  DataBuffer bytes;
  size_t whole = 0;
  for (bool ended = false; whole == 0 && !ended;) {
    if (!readOnce(bytes, frame)) {
      getReadAheadBuffer()->appendDb(bytes);
      return false;
    }
    ended = get_EndOfStream() || m_readFailReason == kEnded || bytes.isEmpty();
    whole = ended ? bytes.getSize() : sizeOfWholeCharacters(codePage, bytes.getData(), bytes.getSize());
  }
  getReadAheadBuffer()->append(bytes.getDataAt(whole), bytes.getSize() - whole);
  bytes.setDataSize(whole);
  return appendBytesInCodePage(codePage, bytes, out, frame.log);
}

static void putBack(DataBuffer& bytes, DataBufferView& ahead) {
  const CritSecExitor lock(&ahead);
  if (bytes.isEmpty()) return;
  bytes.append(ahead.getViewData(), ahead.getViewSize());
  ahead.clear();
  ahead.appendDb(bytes);
}

// What follows the last match comes as it is.
bool ClsStream::readTextUntil(const XString& matchText, XString& out, StreamFrame& frame) {
  const int32_t codePage = codePageToRead();
  DataBuffer match, bytes, piece;
  if (const Kept kept = convertStringToCodePage(codePage, false, matchText, match, frame.log); !kept) {
    // What is left of it might well come, and would end the text at the wrong place.
    XString charset;
    get_StringCharset(charset);
    frame.log.LogDataX("matchString", matchText);
    return refuse(kept, charset.view(), frame.log);
  }
  m_readFailReason = kNoFailure;
  bool ended = false, found = false;
  const auto isInsideCharacter = [&] {  // whose second byte looks like the match
    return !beginsCharacter(codePage, bytes.getData(), bytes.getSize(), bytes.getSize() - match.getSize());
  };
  do {
    found = readUntilMatchDb(match.view(), {}, piece, chunkSize(), MaxWait::ofScript(m_readTimeoutMs), ended, frame.io,
                             frame.log);
    if (!found && !ended) {
      putBack(bytes, *getReadAheadBuffer());
      return false;
    }
    if (!bytes.appendDb(piece)) return false;
  } while (found && isInsideCharacter());
  if (bytes.isEmpty()) {
    m_readFailReason = kEnded;
    return refuse("Already at end of stream", frame.log);
  }
  return appendBytesInCodePage(codePage, bytes, out, frame.log);
}

static bool encode(const DataBuffer& bytes, const XString& encoding, XString& out, LogBase& log) {
  return bytes.isEmpty() || _clsEncode(encoding).encodeBinary(bytes, out, false, log);
}

bool ClsStream::ReadBd(ClsBinData* out, ProgressEvent* events) {
  StreamFrame frame(*this, "ReadBd", events);
  DataBuffer bytes;
  return frame.done(readOnce(bytes, frame) && giveBytes(bytes, *out));
}

bool ClsStream::ReadBytes(DataBuffer& out, ProgressEvent* events) {
  StreamFrame frame(*this, "ReadBytes", events);
  return frame.done(readOnce(out, frame));
}

bool ClsStream::ReadBytesENC(const XString& encoding, XString& out, ProgressEvent* events) {
  StreamFrame frame(*this, "ReadBytesENC", events);
  DataBuffer bytes;
  return frame.done(readOnce(bytes, frame) && encode(bytes, encoding, out, frame.log));
}

bool ClsStream::ReadNBytes(uint32_t n, DataBuffer& out, ProgressEvent* events) {
  StreamFrame frame(*this, "ReadNBytes", events);
  return frame.done(readExactly(n, out, frame));
}

bool ClsStream::ReadNBytesENC(uint32_t n, const XString& encoding, XString& out, ProgressEvent* events) {
  StreamFrame frame(*this, "ReadNBytesENC", events);
  DataBuffer bytes;
  if (readExactly(n, bytes, frame)) return frame.done(encode(bytes, encoding, out, frame.log));
  getReadAheadBuffer()->appendDb(bytes);  // the script gets null, so they are still to be read
  return false;
}

bool ClsStream::ReadSb(ClsStringBuilder* out, ProgressEvent* events) {
  StreamFrame frame(*this, "ReadSb", events);
  XString text;
  return frame.done(readText(text, frame) && out->Append(text));
}

bool ClsStream::ReadString(XString& out, ProgressEvent* events) {
  StreamFrame frame(*this, "ReadString", events);
  return frame.done(readText(out, frame));
}

bool ClsStream::ReadToCRLF(XString& out, ProgressEvent* events) {
  StreamFrame frame(*this, "ReadToCRLF", events);
  return frame.done(readTextUntil(XString("\r\n"), out, frame));
}

bool ClsStream::ReadUntilMatch(const XString& match, XString& out, ProgressEvent* events) {
  StreamFrame frame(*this, "ReadUntilMatch", events);
  if (match.isEmpty()) return refuse("Match string is zero length.", frame.log);
  return frame.done(readTextUntil(match, out, frame));
}

// ---- writing ----

bool ClsStream::writeText(const XString& text, StreamFrame& frame) {
  DataBuffer bytes;
  XString charset;
  get_StringCharset(charset);
  if (isKnownCharsetName(charset.getUtf8()) &&
      convertStringToCodePage(m_codePage, m_stringBom && !m_hasText, text, bytes, frame.log)) {
    m_hasText = true;
    return frame.write(bytes);
  }
  frame.log.LogError("Failed to convert to StringCharset");
  frame.log.LogDataX("StringCharset", charset);
  m_writeFailReason = kOtherFailure;
  return false;
}

bool ClsStream::WriteBd(ClsBinData* bytes, ProgressEvent* events) {
  StreamFrame frame(*this, "WriteBd", events);
  DataBuffer copy;
  return frame.done(bytes->GetBinary(copy) && frame.write(copy));
}

bool ClsStream::WriteByte(int32_t value, ProgressEvent* events) {
  StreamFrame frame(*this, "WriteByte", events);
  const auto byte = static_cast<uint8_t>(value);
  return frame.done(writeStreamBytes(&byte, 1, frame.io, frame.log));
}

bool ClsStream::WriteBytes(const DataBuffer& bytes, ProgressEvent* events) {
  StreamFrame frame(*this, "WriteBytes", events);
  return frame.done(frame.write(bytes));
}

bool ClsStream::WriteBytesENC(const XString& encoded, const XString& encoding, ProgressEvent* events) {
  StreamFrame frame(*this, "WriteBytesENC", events);
  DataBuffer bytes;
  if (_clsEncode(encoding).decodeBinary(encoded, bytes, false, frame.log)) return frame.done(frame.write(bytes));
  frame.log.LogError("Decoding failed.");
  frame.log.LogDataX("encoding", encoding);
  m_writeFailReason = kOtherFailure;
  return false;
}

bool ClsStream::WriteSb(ClsStringBuilder* text, ProgressEvent* events) {
  StreamFrame frame(*this, "WriteSb", events);
  XString copy;
  return frame.done(text->GetAsString(copy) && writeText(copy, frame));
}

bool ClsStream::WriteString(const XString& text, ProgressEvent* events) {
  StreamFrame frame(*this, "WriteString", events);
  return frame.done(writeText(text, frame));
}

bool ClsStream::WriteClose() {
  StreamFrame frame(*this, "WriteClose", nullptr);
  m_writeClosed = true;
  if (isRunningOrAboutTo())
    ensureSourceBuf()->close();
  else
    return frame.done(closeSinkSide(true, frame.log));
  return frame.done(true);
}

// ---- the whole stream ----

bool ClsStream::SetSourceBytes(const DataBuffer& bytes) {
  MethodFrame frame(*this, "SetSourceBytes");
  DataBuffer copy;
  return frame.done(copy.appendDb(bytes) && setSource(copy, frame.log));
}

bool ClsStream::SetSourceString(const XString& text, const XString& charset) {
  MethodFrame frame(*this, "SetSourceString");
  DataBuffer bytes;
  const bool converted = text.getConvertedMaybePreamble(charset.getUtf8(), m_stringBom, bytes);
  if (!converted) frame.log.LogDataX("cannotConvertToCharset", charset);
  return frame.done(converted && setSource(bytes, frame.log));
}

bool ClsStream::RunStream(ProgressEvent* events) {
  StreamFrame frame(*this, "RunStream", events, std::max<int64_t>(lengthOfRun(), m_sourceBytes));
  const LendableLock lendable(m_runLock);
  CritSecExitor oneRun(&m_runLock);
  if (!startRunning(frame.log)) return false;
  const bool ok = endRun(pump(frame.io, frame.log), frame.io, frame.log);
  if (ok) frame.progress.consumeRemaining(frame.log);
  return frame.done(ok);
}

}  // namespace tolvane

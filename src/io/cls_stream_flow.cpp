// The two ends of a stream, and how bytes get from one to the other.
#include <algorithm>
#include <mutex>
#include <utility>

#include "core/call/cls_task.h"
#include "core/log/refuse.h"
#include "io/cls_stream.h"
#include "io/file_sys.h"
#include "io/stream_buf.h"
#include "platform/system.h"
#include "text/encoding_convert.h"
#include "text/unicode.h"

namespace tolvane {

static constexpr uint32_t kUsualChunkSize = 65536;
// A read timeout shorter than this, zero included, is raised to 250 ms while no source is there
// yet, so that another thread has time to attach one.
static constexpr MaxWait kShortestWaitForSource = MaxWait::ms(250);
static constexpr MaxWait kWaitForSink = MaxWait::ms(5000);
static constexpr uint32_t kPollIntervalMs = 2;
static constexpr int64_t kLeastFileCopyStep = 1 << 16, kFileCopyStep = 16 << 20;  // between two looks for an abort

// ---- the ends ----

struct ClsStream::SourcePart {
  std::mutex lock;  // of the file
  TolvaneHandle file;
  bool tellsSize = true;  // the files in /proc don't: they end where nothing more comes
  int32_t codePage = 0;   // if a mark tells it
  // Atomic, because get_Length reads it under the stream's lock while a reader changes it under
  // the lock of this part.
  std::atomic<int64_t> remaining;
};

struct FileRange {
  int64_t start, size;
};
// Parts count from 0, and the last one may be short or empty. With 250 bytes in parts of 100,
// index 2 gives start 200 and size 50, and index 3 gives start 250 and size 0. Comparing the index
// with the quotient first keeps index * partSize from overflowing for a large index.
static FileRange rangeOfPart(int64_t fileSize, int64_t index, int64_t partSize) {
  if (partSize == 0) return {0, fileSize};
  const int64_t start = index > fileSize / partSize ? fileSize : index * partSize;
  return {start, std::min(partSize, fileSize - start)};
}

// While a source file is open this shrinks with each read: it is what the part still has to give
// plus what was read ahead. With no open part it is the full length.
int64_t ClsStream::get_Length() {
  CritSecExitor lock(this);
  return m_sourceFile ? m_sourceFile->remaining + m_sourceAhead.getViewSize() : lengthFromStart();
}

// The file system is asked anew at each call, so a file that has grown is measured as it is now. A
// path that names no regular file falls back to m_length.
int64_t ClsStream::lengthFromStart() {
  CritSecExitor lock(this);
  FileStatus file;
  if (m_sourcePath.isEmpty() || !FileSys::status(m_sourcePath.getUtf8(), file) || file.kind != FileKind::File)
    return m_length;
  return rangeOfPart(static_cast<int64_t>(file.size), m_sourcePart, m_sourcePartSize).size;
}

// Once a run has begun, the bytes left would be a moving number, so the length from the start is
// given instead.
int64_t ClsStream::lengthOfRun() {
  CritSecExitor lock(this);
  return m_hasRun ? lengthFromStart() : get_Length();
}

// Moves in the file.
static int32_t markedCodePage(TolvaneHandle& file) {
  LogNull quiet;
  char start[2];
  uint32_t size = 0;
  bool ended = false;
  if (!file.readBytes(start, sizeof start, size, ended, quiet)) return 0;
  // Only the two UTF-16 marks are looked for, and two bytes are enough for them. A file of one
  // byte or none gives a shorter view, which matches neither, and the result is 0.
  for (const uint32_t wide : {CodePage::utf16le, CodePage::utf16be}) {
    if (std::string_view(start, size) == byteOrderMarkOf(wide)) return int32_t(wide);
  }
  return 0;
}

int32_t ClsStream::codePageToRead() {
  LogNull quiet;  // who reads then tells why a file doesn't open
  // Opening has a lasting effect: the part stays in m_sourceFile, and the next read goes on with
  // it. When the script reads the output of a run, the mark of the input file says nothing about
  // that output, so the configured code page holds.
  const auto file = hasSourceFile() && !scriptDrainsSink() ? openSourcePart(quiet) : nullptr;
  return file && file->codePage ? file->codePage : m_codePage.load();
}

// Gives the part that is already open, or opens it and places it at its first byte. m_sourceFile
// is set only after each step has succeeded, so a failure leaves nothing half open and the next
// call tries again. Callers keep the shared pointer, so dropSource on another thread can't destroy
// the file during a read.
std::shared_ptr<ClsStream::SourcePart> ClsStream::openSourcePart(LogBase& log) {
  CritSecExitor lock(this);
  if (m_sourceFile) return m_sourceFile;
  auto part = std::make_shared<SourcePart>();
  FileStatus status;
  if (!FileSys::openRegularFileInto(part->file, m_sourcePath.getUtf8(), status, log)) return nullptr;
  part->codePage = markedCodePage(part->file);
  const FileRange range = rangeOfPart(static_cast<int64_t>(status.size), m_sourcePart, m_sourcePartSize);
  // Needed for start 0 too, because markedCodePage has already read up to two bytes.
  if (!part->file.setFilePointerAbsolute(range.start, log)) {
    log.LogError("Failed to skip forward to source file part.");
    return nullptr;
  }
  // A size of 0 without parts may be a file that doesn't tell its size. It is then read until
  // nothing more comes, and remaining stays 0 all the while.
  part->tellsSize = status.size > 0 || m_sourcePartSize > 0;
  part->remaining = range.size;
  m_hasOpenFile = true;
  return m_sourceFile = part;
}

ClsStream::SinkFile ClsStream::openSinkFile(LogBase& log) {
  CritSecExitor lock(this);
  if (m_sinkFile) return m_sinkFile;
  // Compared before the sink is opened in either way, so that the file still to be read isn't
  // touched as an output.
  if (FileSys::isSameFile(m_sourcePath.getUtf8(), m_sinkPath.getUtf8())) {
    log.LogError("SourceFile and SinkFile are the same file.");
    log.LogDataX("SinkFile", m_sinkPath);
    return nullptr;
  }
  auto file = std::make_shared<TolvaneHandle>();
  uint32_t error = kOpenOk;
  const char* const path = m_sinkPath.getUtf8();
  // m_appendsToSink is set once an engine has written to this path, so its next output continues
  // the file instead of replacing it. On failure m_sinkFile stays null, the caller gets null, and
  // the next write tries again.
  if (m_appendsToSink ? FileSys::openForAppendInto(*file, path, error, log)
                      : FileSys::openReplacingInto(*file, path, {}, error, log))
    m_sinkFile = file;
  m_hasOpenFile = true;
  return m_sinkFile;
}

ClsStream::Buffer ClsStream::ensureSourceBuf() {
  CritSecExitor lock(this);
  if (!m_source) m_source = std::make_shared<_qxStreamBuf>();
  return m_source;
}

ClsStream::Buffer ClsStream::ensureOwnSinkBuf() {
  CritSecExitor lock(this);
  if (!m_sink) {
    m_sink = std::make_shared<_qxStreamBuf>();
    m_sinkIsOwn = true;
    // A reader that comes after the sink side was closed must meet the end at once, not wait for
    // bytes that nobody will write.
    if (m_sinkClosed) m_sink->close();
  }
  return m_sink;
}

// Whatever becomes the source, nothing of the one before is left: neither bytes nor its end, nor what a run made of it.
void ClsStream::beginNewSource(const XString& path) {
  dropSource();
  // The path may be m_sourcePath itself, as beginFileAgain passes it. This works because
  // dropSource leaves the path alone.
  m_sourcePath.copyFromX(path);
  if (m_running) return;
  // After a finished run the stream can be written again, unless its sink was linked from
  // elsewhere: that buffer has been closed for its reader, so the closed flags stay. The exchange
  // stands first so that m_hasRun is cleared in both cases.
  if (std::exchange(m_hasRun, false) && (!m_sink || m_sinkIsOwn)) m_sinkClosed = m_writeClosed = false;
  if (isRunningOrAboutTo()) return;  // a script may be waiting at the other end
  if (m_sinkIsOwn) dropSink();
  m_engineOutput = false;
}

// A second run needs a new source, unless it can read the same file again.
void ClsStream::beginFileAgain() {
  if (m_hasRun && !m_running && !m_sourcePath.isEmpty()) beginNewSource(m_sourcePath);
}

// The next write goes there, also when the sink before was closed.
void ClsStream::beginNewSink(const XString& path) {
  m_sinkFile = nullptr;
  m_sinkPath.copyFromX(path);
  m_hasText = m_appendsToSink = false;
  // During a run, or before an announced one, the buffer and the closed flags are kept, and only
  // the path and the open file change.
  if (isRunningOrAboutTo()) return;  // a script may be waiting for what comes out
  dropSink();
  m_sinkClosed = m_writeClosed = false;
}

// The path stays, so a file source can be opened again from its start. m_fedBytes must go back to
// 0 along with the buffer, or countTaken would set bytes of the next source off against those of
// this one. m_hasOpenFile remains true while a sink file is open.
void ClsStream::dropSource() {
  m_source = nullptr;
  m_sourceFile = nullptr;
  m_sourceBytes = 0;
  m_hasOpenFile = m_sinkFile != nullptr;
  m_sourceEnded = false;
  m_fedBytes = 0;
  m_sourceAhead.clear();
}

// False means that nothing was handed over, either because nothing was read ahead or because there
// was no room. The space is reserved before the bytes are taken, so without memory they stay where
// they are.
bool ClsStream::takeSourceAhead(DataBuffer& out) {
  CritSecExitor lock(this);
  const uint32_t n = m_sourceAhead.getViewSize();
  uint8_t* const space = n > 0 ? out.getAppendPtr(n) : nullptr;
  if (!space || !m_sourceAhead.takeNBytesP(n, space)) return false;
  out.addToSize(n);
  return true;
}

void ClsStream::announceRun(int32_t runId) {
  CritSecExitor lock(this);
  // Must come before the id is set: once a run is announced, beginNewSource returns early for
  // other threads and would leave the output buffer of the run before in place.
  beginFileAgain();
  m_announcedRunId = runId;
}

// Neither the sink path nor the closed flags are touched. A caller that wants the next write to
// succeed clears those flags itself, as beginNewSink does.
void ClsStream::dropSink() {
  m_sink = nullptr;
  m_sinkFile = nullptr;
  m_sinkIsOwn = m_appendsToSink = false;
  m_sinkAhead.clear();
}

// Outside a run the bytes replace whatever source there was. During a run they are added to the
// buffer at which the run may already be waiting. A run that reads from a file can't take them and
// refuses.
bool ClsStream::setSource(DataBuffer& bytes, LogBase& log) {
  CritSecExitor lock(this);
  if (isSourceFileInUse()) return refuse("The stream is running, with another source.", log);
  if (!m_running) beginNewSource({});  // else an engine may be waiting at the buffer that there is
  m_sourceBytes += bytes.getSize();
  return ensureSourceBuf()->writeLast(bytes);
}

// The two streams are locked in turn: another thread may be linking them the other way round.
bool ClsStream::SetSourceStream(ClsStream* writer) {
  Buffer shared;
  {
    CritSecExitor lock(writer);
    shared = writer->ensureOwnSinkBuf();
    // The buffer is put back after dropSink, which clears m_sinkIsOwn. From then on it counts as a
    // link to another stream and no longer as output that the script drains from the writer.
    writer->dropSink();
    writer->m_sinkPath.clear();
    writer->m_sink = shared;
  }
  MethodFrame frame(*this, "SetSourceStream");
  beginNewSource({});
  m_source = shared;
  return frame.done(true);
}

bool ClsStream::SetSinkStream(ClsStream* reader) {
  Buffer shared;
  {
    CritSecExitor lock(reader);
    // A running reader may already be waiting at its buffer, so that buffer is kept and shared.
    // Otherwise the reader starts with an empty one.
    if (!reader->m_running) reader->beginNewSource({});
    shared = reader->ensureSourceBuf();
  }
  MethodFrame frame(*this, "SetSinkStream");
  // Comes before m_sink is set, because it drops the sink that was there. While this stream runs
  // it returns early and leaves m_sinkIsOwn as it was, which is why that flag is cleared
  // separately below.
  beginNewSink({});
  m_sink = shared;
  m_sinkIsOwn = false;
  return frame.done(true);
}

void ClsStream::Reset() {
  CritSecExitor notRunning(&m_runLock);
  MethodFrame frame(*this, "Reset");
  // The paths of source and sink aren't cleared here or in the two drops below, so a stream that
  // is set up with files can run again after this. Paths set aside for later are forgotten.
  m_running = m_writeClosed = m_sinkClosed = m_hasText = m_hasRun = m_engineOutput = false;
  m_announcedRunId = 0;
  m_nextSourcePath = m_nextSinkPath = std::nullopt;
  dropSink();
  dropSource();
  m_readFailReason = m_writeFailReason = kNoFailure;
  m_numReceived = m_numSent = 0;
  frame.quiet();
}

bool ClsStream::hasSourceFile() {
  CritSecExitor lock(this);
  return !m_sourcePath.isEmpty();
}

bool ClsStream::hasSourceConfigured() {
  CritSecExitor lock(this);
  return m_source || !m_sourcePath.isEmpty();
}

// The buffer at which a script waits for the output of a chain is for the run alone, not for the tasks before it.
bool ClsStream::hasSinkConfigured() {
  CritSecExitor lock(this);
  const bool keptForRun = m_sinkIsOwn && m_announcedRunId != 0;
  return (m_sink && !keptForRun) || !m_sinkPath.isEmpty();
}

void ClsStream::releaseSourceFile() {
  CritSecExitor lock(this);
  // The next read opens the file anew, from the start of its part. A reader on another thread that
  // holds the old part can still finish with it.
  m_sourceFile = nullptr;
  m_hasOpenFile = m_sinkFile != nullptr;
  m_isSent = false;
  takeNextSource();
}

void ClsStream::takeNextSource() {
  // An empty path that was set aside counts as a change too and clears the source. Only nullopt
  // means that nothing is waiting.
  if (const auto next = std::exchange(m_nextSourcePath, std::nullopt)) beginNewSource(XString(next->c_str()));
}

// A file can be read from its start each time, so it is dropped and opened again by the next read.
// A buffer can't go back: it will do only if its end hasn't been reached or bytes read ahead are
// left.
bool ClsStream::beginSource() {
  CritSecExitor lock(this);
  if (m_sourcePath.isEmpty()) return !m_sourceEnded || m_sourceAhead.getViewSize() > 0;
  dropSource();
  return m_isSent = true;
}

bool ClsStream::closeSinkSide(bool isWhole, LogBase& log) {
  CritSecExitor lock(this);
  m_sinkClosed = true;
  if (m_sink) m_sink->close(isWhole);
  // The output is complete, so the next one to this path replaces the file instead of continuing
  // it.
  m_appendsToSink = false;
  return closeSinkFile(log);
}

// Takes no lock itself: closeSinkSide and endEngineOutput hold the stream's lock when they call
// it. Having no file open counts as success, but a failing finish must reach the caller, since the
// output may then be incomplete.
bool ClsStream::closeSinkFile(LogBase& log) {
  const SinkFile file = std::exchange(m_sinkFile, nullptr);
  m_hasOpenFile = m_sourceFile != nullptr && m_sourceFile->remaining > 0;
  return !file || file->finish(log);
}

// ---- who stands at which end ----

bool ClsStream::startRunning(LogBase& log) {
  CritSecExitor lock(this);
  // Cleared even if the start is refused below, so that nobody goes on waiting for a run that
  // won't come.
  m_announcedRunId = 0;
  if (m_running) return refuse("Stream already running.", log);
  beginFileAgain();
  // beginFileAgain has cleared m_hasRun for a file source, so only a source that can't be read
  // twice gets here with the flag set.
  if (m_hasRun) return refuse("The stream has ended: it needs a new source, or Reset.", log);
  if (m_source && m_source == m_sink) return refuse("The stream is its own sink: it would never end.", log);
  return m_running = m_hasRun = true;
}

bool ClsStream::endRun(bool ok, _qxIoParams& io, LogBase& log) {
  // The empty write opens the sink file even if no byte came through, so empty input still makes
  // an empty file. It may wait for a sink, so it runs before the lock is taken.
  ok = ok && (isSinkClosed() || writeToSink("", 0, io, log));
  CritSecExitor lock(this);
  // closeSinkSide stands first so that it also runs after a failure, when the reader at the other
  // end must learn that the data isn't whole.
  ok = closeSinkSide(ok, log) && ok;
  // Must be false before the paths set aside are applied: beginNewSource and beginNewSink return
  // early while a run is on.
  m_running = false;
  ok ? takeNextSource() : releaseSourceFile();  // which may be replaced before the next try
  if (const auto next = std::exchange(m_nextSinkPath, std::nullopt)) beginNewSink(XString(next->c_str()));
  return ok;
}

bool ClsStream::isRunningOrAboutTo() {
  CritSecExitor lock(this);
  const int32_t announced = m_announcedRunId;
  // The thread that carries out the announced run isn't held up by its own announcement. For other
  // threads the announcement counts like a run.
  return m_running || (announced != 0 && announced != _clsTaskBase::idOfRunOnThisThread());
}

void ClsStream::prepareStreamBufs() {
  CritSecExitor lock(this);
  if (m_sourcePath.isEmpty()) ensureSourceBuf();
  if (m_sinkPath.isEmpty()) ensureOwnSinkBuf();
}

// The output goes to the configured sink, or else into the source buffer, where the script reads
// it. Leftovers there are dropped if they were read to the end, or if the output before broke off
// and this one doesn't continue it.
void ClsStream::beginEngineOutput(bool flowControl, bool goesOn) {
  CritSecExitor lock(this);
  m_engineOutput = true;
  // Only a close made by closeAfterEngine is undone. If the script closed the stream itself, it
  // stays closed.
  if (std::exchange(m_closedByEngine, false)) m_writeClosed = m_sinkClosed = false;
  if (m_sink) m_sink->goOn();
  if (hasSinkConfigured()) return;
  // What an engine wrote before, or began to write.
  if (m_source && (m_source->isEmptied() || (!goesOn && m_source->isBroken()))) dropSource();
  if (m_source) m_source->goOn();
  ensureSourceBuf()->setFlowControl(flowControl);
}

void ClsStream::closeAfterEngine() {
  CritSecExitor lock(this);
  // Noted before WriteClose, while it can still be seen whether the script had closed the stream
  // already.
  m_closedByEngine = !m_writeClosed;
  WriteClose();
}

bool ClsStream::endEngineOutput(bool ok, LogBase& log) {
  CritSecExitor lock(this);
  if (!m_sinkPath.isEmpty() && !m_sinkClosed && !scriptFeedsSource()) {
    ok = ok && openSinkFile(log);  // an empty result makes an empty file
    // Set before closeSinkFile, which empties m_sinkFile. The next engine output to the same path
    // then continues the file.
    m_appendsToSink |= m_sinkFile != nullptr;
    ok = closeSinkFile(log) && ok;
  }
  if (m_sink && !m_sinkIsOwn)
    m_sink->close(ok);  // whoever reads the next stream waits for the end
  else if (!hasSinkConfigured() && m_source)
    m_source->close(ok);
  return ok;
}

// Tells whether a read by the script takes the output of a run or comes straight from the source.
// The own sink buffer still counts after the run, so what is left in it can be read.
bool ClsStream::scriptDrainsSink() {
  CritSecExitor lock(this);
  return isRunningOrAboutTo() || m_sinkIsOwn;
}

// Tells whether bytes written by the script are input, for a run or behind what an engine put into
// the source buffer, or go straight to the sink.
bool ClsStream::scriptFeedsSource() {
  CritSecExitor lock(this);
  return isRunningOrAboutTo() || (m_engineOutput && !hasSinkConfigured());
}

bool ClsStream::get_DataAvailable() {
  CritSecExitor lock(this);
  // Only buffers and bytes read ahead are looked at. What is still in a source file doesn't count.
  const Buffer& buffer = scriptDrainsSink() || (m_engineOutput && hasSinkConfigured()) ? m_sink : m_source;
  return getReadAheadBuffer()->getViewSize() > 0 || (buffer && buffer->hasUnreadData());
}

// Never true while the script has something left to read.
bool ClsStream::get_EndOfStream() {
  CritSecExitor lock(this);
  if (getReadAheadBuffer()->getViewSize() > 0) return false;
  // A closed sink isn't the end while the own buffer holds bytes. m_sinkIsOwn is true only while
  // m_sink is set, so the pointer needs no test.
  if (scriptDrainsSink()) return m_sinkClosed && !(m_sinkIsOwn && m_sink->hasUnreadData());
  if (m_engineOutput && hasSinkConfigured()) return m_sinkClosed;
  if (m_engineOutput && m_sourcePath.isEmpty()) return !m_source || m_source->isAtEnd();
  return m_sourceEnded;
}

// ---- waiting ----

bool ClsStream::aborted(_qxIoParams& io, LogBase& log) {
  if (!io.abortCheck(log)) return false;
  log.LogError("Aborted by application callback.");
  return true;
}

// For an end that another thread may be about to make. False: aborted.
template <class Ready>
bool ClsStream::waitUntil(MaxWait maxWait, _qxIoParams& io, LogBase& log, Ready ready) {
  // Returns true also when the time is over, so callers test the condition again. It is tested
  // before the clock, so an end that is already there costs no sleep and no question about an
  // abort.
  for (const Deadline end(maxWait); !ready() && !end.isOver(); sleepMs(kPollIntervalMs))
    if (aborted(io, log)) return false;
  return true;
}

// Timeouts and aborts aren't logged here, because readBuffer and aborted do that, and Ended is no
// error. NoMemory leaves the switch for the message below it.
static ClsStream::FailReason reasonOf(_qxStreamBuf::Outcome outcome, LogBase& log) {
  using enum _qxStreamBuf::Outcome;
  switch (outcome) {
    case Done:
      return ClsStream::kNoFailure;
    case TimedOut:
      return ClsStream::kTimedOut;
    case Aborted:
      return ClsStream::kAborted;
    case Ended:
      return ClsStream::kEnded;
    case Broken:
      log.LogError("The data is incomplete: who wrote it has failed.");
      return ClsStream::kOtherFailure;
    case SecondReader:
      log.LogError("Error: Another thread is waiting on the same stream data.");
      return ClsStream::kOtherFailure;
    case NoMemory:
      break;
  }
  log.LogError("The stream has no room for more data.");
  return ClsStream::kInternalFailure;
}

// ---- reading ----

uint32_t ClsStream::chunkSize() const {
  // Read once into a local, so that the test and the result use the same value. Zero or less means
  // the usual 65536.
  const int32_t size = m_defaultChunkSize;
  return size > 0 ? size : kUsualChunkSize;
}

// Bytes that the script wrote were counted as received when they came in and mustn't be counted
// twice. With 100 fed bytes and n = 150, m_fedBytes drops to 0 and m_numReceived grows by 50.
// Outside a run the bytes go straight to the script, so all 150 also count as sent.
void ClsStream::countTaken(int64_t n) {
  CritSecExitor lock(this);
  const int64_t counted = std::min(n, m_fedBytes);
  m_fedBytes -= counted;
  m_numReceived += n - counted;
  if (!m_running) m_numSent += n;
}

ClsStream::FailReason ClsStream::readSourceFile(DataBuffer& out, LogBase& log) {
  const std::shared_ptr<SourcePart> part = openSourcePart(log);
  if (!part) return kOtherFailure;
  std::lock_guard reading(part->lock);
  // The limit keeps a read inside its part although the file may go on: with 30000 bytes remaining
  // and a chunk of 65536, 30000 are asked for. An empty part asks for 0, skips the read and ends
  // below.
  const uint32_t wanted = part->tellsSize ? uint32_t(std::min<int64_t>(part->remaining, chunkSize())) : chunkSize();
  uint32_t numRead = 0;
  bool endOfFile = false;
  if (wanted > 0) {
    uint8_t* space = out.getAppendPtr(wanted);
    if (!space) return reasonOf(_qxStreamBuf::Outcome::NoMemory, log);
    if (!part->file.readBytes(space, wanted, numRead, endOfFile, log)) return kOtherFailure;
    out.addToSize(numRead);
  }
  // A file that turns out shorter than its size said ends here, whatever was still expected.
  if (part->tellsSize) part->remaining = endOfFile ? 0 : part->remaining - numRead;
  if (endOfFile || (part->tellsSize && part->remaining == 0)) {
    part->file.closeHandle();  // so that the file can be replaced while the stream lives on
    m_sourceEnded = true;
    m_hasOpenFile = false;
  }
  // The last bytes come with kNoFailure although m_sourceEnded is already set. kEnded is for a
  // read that brought nothing.
  return numRead > 0 ? kNoFailure : kEnded;
}

ClsStream::FailReason ClsStream::readBuffer(_qxStreamBuf& buffer, DataBuffer& out, uint32_t maxBytes, MaxWait maxWait,
                                            _qxIoParams& io, LogBase& log) {
  const FailReason reason = reasonOf(buffer.read(out, maxBytes, maxWait, [&] { return aborted(io, log); }), log);
  if (reason == kTimedOut) {
    io.setTimedOut();
    log.LogError("No stream data arrived in time.");
    log.LogDataUint32("timeoutMs", maxWait.inMs());
  }
  return reason;
}

ClsStream::FailReason ClsStream::readSourceBuffer(DataBuffer& out, MaxWait maxWait, _qxIoParams& io, LogBase& log) {
  // The local pointer keeps the buffer alive during the wait, even if another thread replaces the
  // source.
  const Buffer source = ensureSourceBuf();
  const FailReason reason = readBuffer(*source, out, chunkSize(), maxWait, io, log);
  if (source->isAtEnd()) m_sourceEnded = true;
  return reason;
}

bool ClsStream::readSourceChunk(DataBuffer& out, bool& ended, _qxIoParams& io, LogBase& log) {
  return readSourceChunk(out, MaxWait::ms(uint32_t(m_readTimeoutMs)), ended, io, log);
}

bool ClsStream::readSourceChunk(DataBuffer& out, MaxWait maxWait, bool& ended, _qxIoParams& io, LogBase& log) {
  // Bytes read ahead come before anything else in the source and are returned alone, without
  // waiting for more.
  const bool hasMore = takeSourceAhead(out);
  ended = m_sourceEnded;
  if (ended || hasMore) return true;
  const uint32_t before = out.getSize();
  const auto read = [&] {
    if (!waitUntil(maxWait.atLeast(kShortestWaitForSource), io, log, [&] { return hasSourceConfigured(); }))
      return kAborted;
    // Asked again because waitUntil also returns true when the time has run out.
    if (!hasSourceConfigured()) {
      log.LogError("No stream source.");
      return kInternalFailure;
    }
    return hasSourceFile() ? readSourceFile(out, log) : readSourceBuffer(out, maxWait, io, log);
  };
  const FailReason reason = read();
  m_readFailReason = reason;
  // Only the growth is counted, since out may have held bytes before.
  countTaken(out.getSize() - before);
  ended = m_sourceEnded;
  return reason == kNoFailure || reason == kEnded;
}

bool ClsStream::readMoreForMatch(DataBuffer& out, uint32_t, MaxWait maxWait, bool& ended, _qxIoParams& io,
                                 LogBase& log) {
  // The task that will run the stream may not have begun. Its input is not for this reader.
  const auto decided = [&] { return hasSourceConfigured() || scriptDrainsSink(); };
  if (!waitUntil(maxWait.atLeast(kShortestWaitForSource), io, log, decided)) {
    m_readFailReason = kAborted;
    return false;
  }
  if (!decided()) {
    log.LogError("No stream source.");
    m_readFailReason = kInternalFailure;
    return false;
  }
  if (!scriptDrainsSink()) return readSourceChunk(out, maxWait, ended, io, log);
  const Buffer sink = ensureOwnSinkBuf();
  // A run's output is taken without a chunk limit. The read happens outside the stream's lock, so
  // the run can go on writing meanwhile.
  const FailReason reason = readBuffer(*sink, out, UINT32_MAX, maxWait, io, log);
  m_readFailReason = reason;
  ended = sink->isAtEnd();
  return reason == kNoFailure || reason == kEnded;
}

bool ClsStream::_readSourceDb(DataBuffer& out, bool& ended, _qxIoParams& io, uint32_t, MaxWait, LogBase& log) {
  // The size and the wait passed by the caller are ignored: the chunk size and read timeout of the
  // stream decide.
  const bool ok = readAvailableDb(out, chunkSize(), MaxWait::ofScript(m_readTimeoutMs), io, log);
  ended = get_EndOfStream();
  return ok;
}

bool ClsStream::readSource(void* out, uint32_t maxBytes, uint32_t& numRead, bool& ended, _qxIoParams& io, MaxWait,
                           LogBase& log) {
  numRead = 0;
  ended = false;
  if (!out || maxBytes == 0) return false;
  if (getReadAheadBuffer()->getViewSize() == 0) {
    DataBuffer chunk;
    if (!_readSourceDb(chunk, ended, io, 0, {}, log) || !getReadAheadBuffer()->appendDb(chunk)) return false;
  }
  // What doesn't fit into out stays for the next call. If a chunk of 65536 arrives and maxBytes is
  // 1000, the other 64536 wait here.
  DataBufferView& ahead = *getReadAheadBuffer();
  const uint32_t n = std::min(maxBytes, ahead.getViewSize());
  if (ahead.takeNBytesP(n, out)) numRead = n;
  // Replaces what _readSourceDb reported: that was asked before the chunk went into the read-ahead
  // buffer, and the end isn't reached while bytes are left there.
  ended = get_EndOfStream();
  return true;
}

// ---- writing ----

ClsStream::FailReason ClsStream::writeBuffer(_qxStreamBuf& buffer, const void* bytes, size_t n, _qxIoParams& io,
                                             LogBase& log) {
  return reasonOf(buffer.write(bytes, n, [&] { return aborted(io, log); }), log);
}

ClsStream::FailReason ClsStream::writeSinkEnd(const void* bytes, size_t n, _qxIoParams& io, LogBase& log) {
  SinkFile file;
  Buffer buffer;
  {
    // Only the choice of the end is made under the lock. The write comes after it, so a writer
    // that waits for room in a buffer doesn't block the stream's other methods.
    CritSecExitor lock(this);
    if (m_sinkClosed) {
      log.LogError("Stream already closed.");
      return kEnded;
    }
    if (m_sinkFile || !m_sinkPath.isEmpty())
      file = openSinkFile(log);
    else if (!(buffer = m_sink))
      log.LogError("No stream sink.");
  }
  if (buffer) return writeBuffer(*buffer, bytes, n, io, log);
  if (!file || !file->writeBytes(bytes, n, log)) return kOtherFailure;
  // The file has its bytes by now, yet an abort still makes the write fail, so the caller stops.
  return aborted(io, log) ? kAborted : kNoFailure;
}

bool ClsStream::writeToSink(const void* bytes, size_t n, _qxIoParams& io, LogBase& log) {
  // A closed sink ends the wait too, so that writeSinkEnd can refuse at once instead of after 5
  // seconds.
  const bool waited = waitUntil(kWaitForSink, io, log, [&] { return hasSinkConfigured() || isSinkClosed(); });
  return endSinkWrite(waited ? writeSinkEnd(bytes, n, io, log) : kAborted, n);
}

bool ClsStream::isSinkClosed() {
  CritSecExitor lock(this);
  return m_sinkClosed;
}

// Failed writes aren't counted. Outside a run nothing is read from a source, so bytes that go
// straight to the sink count as received and as sent.
bool ClsStream::endSinkWrite(FailReason reason, size_t n) {
  m_writeFailReason = reason;
  if (reason != kNoFailure) return false;
  m_numSent += n;
  if (!m_running) m_numReceived += n;
  return true;
}

bool ClsStream::writeStreamBytes(const void* bytes, size_t n, _qxIoParams& io, LogBase& log) {
  // The task that will run the stream may not have begun. These bytes are then its input, not its output.
  if (!waitUntil(kWaitForSink, io, log, [&] { return hasSinkConfigured() || isSinkClosed() || scriptFeedsSource(); }))
    return endSinkWrite(kAborted, n);
  if (!scriptFeedsSource()) return endSinkWrite(writeSinkEnd(bytes, n, io, log), n);
  if (m_writeClosed) {
    log.LogError("Stream has already ended.");
    m_writeFailReason = kEnded;
    return false;
  }
  {
    CritSecExitor lock(this);
    // Counted before the write, because a reader may take the bytes before writeBuffer returns.
    // countTaken would then not find them in m_fedBytes and would count them as received again.
    m_fedBytes += n;
    m_numReceived += n;
  }
  const FailReason reason = writeBuffer(*ensureSourceBuf(), bytes, n, io, log);
  m_writeFailReason = reason;
  return reason == kNoFailure;
}

// ---- pumping ----

// Lets the system copy as much as it can, without the bytes coming here. What is left, failures too, is for pump.
void ClsStream::copyBetweenFiles(_qxIoParams& io, LogBase& log) {
  LogNull quiet;
  std::shared_ptr<SourcePart> from;
  SinkFile to;
  {
    CritSecExitor lock(this);
    if (m_sourcePath.isEmpty() || m_sinkPath.isEmpty() || m_sinkClosed) return;
    if (!(from = openSourcePart(quiet)) || !(to = openSinkFile(quiet))) return;
  }
  // With a monitor a step is about one percent: 200 MiB go in steps of 2 MiB, while 1 MiB would
  // give 10485 bytes and is raised to 65536. Without a monitor each step is 16 MiB.
  const int64_t percent = io.m_monitor ? from->remaining / 100 : kFileCopyStep;
  const int64_t longest = std::clamp(percent, kLeastFileCopyStep, kFileCopyStep);
  while (!io.abortCheck(log)) {
    std::lock_guard reading(from->lock);
    const int64_t step = std::min<int64_t>(from->remaining, longest);
    const int64_t copied = copyInsideSystem(from->file.descriptor(), to->descriptor(), step);
    // Reached when all is copied, when the system can't copy, and for a file that doesn't tell its
    // size, as its remaining is 0. In each case pump goes on with its own reads and finds the end
    // or the error there.
    if (copied <= 0) return;
    from->remaining -= copied;
    m_numReceived += copied;
    m_numSent += copied;
    if (io.m_monitor) io.m_monitor->consumeProgress(copied, log);  // a request to stop stays until it is asked for
  }
}

bool ClsStream::pump(_qxIoParams& io, LogBase& log) {
  DataBuffer chunk;
  // These bytes were taken from the source earlier, so they must reach the sink before
  // copyBetweenFiles moves anything that follows them.
  if (takeSourceAhead(chunk) && !writeToSink(chunk.getData(), chunk.getSize(), io, log)) return false;
  chunk.clear();
  copyBetweenFiles(io, log);
  for (bool ended = false; !ended; chunk.clear()) {
    if (aborted(io, log)) {
      m_readFailReason = kAborted;
      return false;
    }
    // A run waits for its input as long as it takes.
    const MaxWait maxWait = hasSourceConfigured() ? MaxWait::hours() : MaxWait::ms(uint32_t(m_readTimeoutMs));
    if (!readSourceChunk(chunk, maxWait, ended, io, log)) {
      // Slow input isn't a failure of the run: it asks again, and the loop looks for an abort each
      // time round.
      if (m_readFailReason == kTimedOut) continue;
      return false;
    }
    // Also done for the last chunk, which may arrive together with ended.
    if (!writeToSink(chunk.getData(), chunk.getSize(), io, log)) return false;
    if (io.m_monitor) io.m_monitor->consumeProgress(chunk.getSize(), log);
  }
  // The last read may have left kEnded here, which is no failure for a completed run.
  m_readFailReason = kNoFailure;
  if (log.m_verboseLogging) log.LogInfo("endOfStream..");
  return true;
}

}  // namespace tolvane

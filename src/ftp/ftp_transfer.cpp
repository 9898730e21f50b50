// Files on their way: downloads, uploads, and what is asked about a single file.
#include <algorithm>
#include <optional>

#include "compress/deflate.h"
#include "core/call/percent_paused.h"
#include "core/call/set_for_now.h"
#include "core/log/refuse.h"
#include "core/string/number_text.h"
#include "core/string/text_view.h"
#include "ftp/ftp_data.h"
#include "io/data_source.h"
#include "io/file_sys.h"
#include "io/limited_buffer.h"
#include "io/staged_file.h"
#include "io/unfinished_name.h"
#include "net/files/end_of_part.h"
#include "platform/system.h"

namespace tolvane {

namespace {

// Counts for scripts that ask during the transfer.
class CountingSink : public _qxOutput {
 public:
  CountingSink(_qxOutput& next, std::atomic<uint64_t>& count) : m_next(next), m_count(count) {
    m_progressByBytes = true;
  }
  bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) override {
    m_count.fetch_add(n, std::memory_order_relaxed);
    return m_next.writeBytes(bytes, n, io, log);
  }

 private:
  _qxOutput& m_next;
  std::atomic<uint64_t>& m_count;
};

// What a packed transfer becomes in memory: a few bytes can stand for gigabytes.
class UnpackedBuffer : public LimitedBuffer {
 public:
  UnpackedBuffer(DataBuffer& out, const DataSource& packed) : LimitedBuffer(out, 0), m_packed(packed) {}
  bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) override {
    setLimit(mostUnpacked(m_packed.m_bytesRead, kLargeAnswer));
    return LimitedBuffer::_writeBytes(bytes, n, io, log);
  }

 private:
  const DataSource& m_packed;
};

// Passes on what comes behind the part that is here. If the file has another beginning, nothing is passed on.
class RestSink : public _qxOutput {
 public:
  RestSink(_qxOutput& next, std::string_view endOfPart) : m_next(next), m_part(endOfPart) { m_progressByBytes = true; }
  bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) override {
    const std::string_view all(static_cast<const char*>(bytes), n), known = all.substr(0, m_part.size());
    if (!m_part.starts_with(known)) m_isOther = true;
    m_part.remove_prefix(known.size());
    return m_isOther || known.size() == n || m_next.writeBytes(all.data() + known.size(), n - known.size(), io, log);
  }
  bool isOther() const { return m_isOther; }

 private:
  _qxOutput& m_next;
  std::string_view m_part;
  bool m_isOther = false;
};

class CountingSend : public _qxSendOnSocketCb {
 public:
  CountingSend(const Socket2::SendFigures& figures, std::atomic<uint64_t>& count)
      : m_figures(figures), m_count(count), m_before(count) {}
  bool onChunkSent(SocketParams&, LogBase&) override {
    m_count = m_before + m_figures.totalSent;
    return true;
  }

 private:
  const Socket2::SendFigures& m_figures;
  std::atomic<uint64_t>& m_count;
  const uint64_t m_before;
};

// A text on its way to a server that wants every line to end with CR LF.
class TextSource : public DataSource {
 public:
  explicit TextSource(DataSource& source) : m_source(source), m_converted(m_ready) {
    m_lines.setMode(OutputPipeCrlf::kBareLfToCrlf);
    m_lines.setNextSink(&m_converted);
  }
  bool readSource(void* out, uint32_t maxBytes, uint32_t& numRead, bool& ended, _qxIoParams& io, MaxWait maxWait,
                  LogBase& log) override {
    numRead = 0;
    if (m_taken == m_ready.getSize()) {
      m_converted.resetOutput(log);
      m_taken = 0;
      bool atEnd = false;
      uint32_t n = 0;
      if (!m_source.endOfStream() && !m_source.readSource(m_piece, sizeof m_piece, n, atEnd, io, maxWait, log)) {
        return false;
      }
      if (n != 0 && !m_lines.writeBytes(m_piece, n, io, log)) return false;
    }
    numRead = std::min(maxBytes, m_ready.getSize() - m_taken);
    if (numRead != 0) memcpy(out, m_ready.getData() + m_taken, numRead);
    m_taken += numRead;
    ended = endOfStream();
    return true;
  }
  bool endOfStream() override { return m_taken == m_ready.getSize() && m_source.endOfStream(); }

 private:
  DataSource& m_source;
  DataBuffer m_ready;
  OutputDataBuffer m_converted;
  OutputPipeCrlf m_lines;
  uint32_t m_taken = 0;
  uint8_t m_piece[32768];
};

uint32_t rateOf(uint64_t bytes, int64_t startMs) {
  return uint32_t(
      std::min<uint64_t>(bytes * 1000 / uint64_t(std::max<int64_t>(monotonicMs() - startMs, 1)), INT32_MAX));
}

}  // namespace

// ---- downloads ----

bool _qxFtp2::receiveAll(Transfer& transfer, _qxOutput& out, SocketParams& sp, LogBase& log) {
  const Ref<Socket2> data = transfer.data;
  if (m_modeZ) {
    InflateReport report;
    const bool ok = TolvaneDeflate::inflateFromSource(true, *data, out, false, sp, m_readTimeout, log, &report);
    return ok && (report.bytesIn == 0 || report.checkFinished(log));
  }
  bool writeFailed = false;
  uint32_t rate = 0;
  uint64_t total = 0;
  data->receiveToOutput(out, 0, 1 << 18, nullptr, writeFailed, rate, total, m_readTimeout, sp, log);
  if (writeFailed) return refuse("Failed to write what the FTP server sends.", log);
  if (!sp.m_aborted && !sp.m_timedOut && !sp.m_fatalError) {  // the other side has closed
    if (data->isTls() && sp.m_connectionClosed) transfer.endsOddly = true;
    if (data->isTls() && !sp.m_connectionClosed) m_tlsEnding = Proper;
    return true;
  }
  sp.logSocketResults("receiveData", log);
  return false;
}

// A server that has handed everything to the network says that the transfer is complete, whatever becomes of it.
bool _qxFtp2::hasReceivedAll(const Transfer& transfer, std::string_view path, int64_t start, int64_t size,
                             SocketParams& sp, LogBase& log) {
  constexpr char kCut[] = "The data connection was closed before the whole file had come.";
  const auto received = int64_t(m_bytesReceived);
  if (m_modeZ) return true;
  if (m_type == 'I') {
    if (size < 0) size = transfer.announced;  // of the whole file, or of what is left of it
    if (size < 0 && transfer.endsOddly && !getSize(path, size, sp, log)) size = -1;
    if (size >= 0) return start + received >= size || refuse(kCut, "fileSize", size, log);
  }
  // There are servers that never end the TLS session of a data connection.
  return !transfer.endsOddly || m_tlsEnding != Proper || refuse(kCut, log);
}

bool _qxFtp2::download(std::string_view path, int64_t start, const OpenSink& open, SocketParams& sp, LogBase& log,
                       int64_t size) {
  m_bytesReceived = 0;
  m_partialTransfer = m_restartNext = false;
  m_downloadRate = 0;
  if (start == 0 && m_autoGetSize) {
    if (!getSize(path, size, sp, log)) log.LogError("Could not get size by name.");
    m_expectedSize = std::max<int64_t>(size, 0);
    if (!m_control) return false;
  }
  if (sp.m_monitor) {
    sp.m_monitor->progressReset(std::max<int64_t>(m_expectedSize, 0), log);
    sp.m_monitor->m_preConsumedAmount = start;
  }
  const int64_t began = monotonicMs();
  Transfer transfer;
  bool moved = false;
  if (beginTransfer(transfer, std::string("RETR ").append(path), start != 0 ? 'I' : m_wantedType, start, sp, log)) {
    if (_qxOutput* target = open(*transfer.data, log)) {
      OutputPipeCrlf lines;
      lines.setMode(m_type == 'A' ? m_crlfMode : uint32_t(OutputPipeCrlf::kUnchanged));
      lines.setNextSink(target);
      const bool convert = m_type == 'A' && m_crlfMode != 0;
      CountingSink sink(convert ? static_cast<_qxOutput&>(lines) : *target, m_bytesReceived);
      moved = receiveAll(transfer, sink, sp, log);
    }
  } else if (transfer.refused) {
    return refuse("The FTP server refuses the download.", "reply", m_lastReply.text.c_str(), log);
  }
  const bool ok = endTransfer(transfer, moved, sp, log) && hasReceivedAll(transfer, path, start, size, sp, log);
  m_downloadRate = rateOf(m_bytesReceived, began);
  m_partialTransfer = !ok && m_bytesReceived != 0;
  if (ok && sp.m_monitor) sp.m_monitor->consumeRemaining(log);
  return ok;
}

bool _qxFtp2::downloadToMemory(std::string_view path, DataBuffer& out, SocketParams& sp, LogBase& log) {
  OutputDataBuffer sink(out);
  std::optional<UnpackedBuffer> unpacked;
  const auto open = [&](const DataSource& from, LogBase&) -> _qxOutput* {
    if (m_modeZ) return &unpacked.emplace(out, from);
    return &sink;
  };
  return download(path, std::exchange(m_nextStart, 0), open, sp, log);
}

bool _qxFtp2::downloadToFile(std::string_view path, const XString& localPath, const ToFile& how, SocketParams& sp,
                             LogBase& log) {
  int64_t start = std::exchange(m_nextStart, 0), size = -1;
  const bool resumes = std::exchange(m_restartNext, false) && !how.isOneOfMany && m_wantedType == 'I';
  FileStatus part;
  const std::string unfinished = unfinishedPath(nativePath(localPath.getUtf8()));
  const bool hasPart = resumes && FileSys::status(unfinished.c_str(), part);
  bool continues = hasPart;
  // The time of a part is that of its beginning: if the file on the server has changed since, it is of another one.
  int64_t began = currentUnixTime(), changed = 0;
  if (continues && getModified(path, changed, sp, log) && changed - clockAhead() >= part.modified) continues = false;
  // Without a part the file itself may be one, from whomever.
  bool appends = resumes && !hasPart && FileSys::status(localPath.getUtf8(), part) && part.size > 0;
  std::string known;  // the last bytes of the part
  if (continues || appends) {
    start = int64_t(part.size);
    const bool isKnown = getSize(path, size, sp, log);
    if (!m_control) return false;
    if (isKnown && size < start) {
      if (appends) return refuse("The local file is larger than the one on the server.", log);
      continues = false;  // it is a part of another file
      start = 0;
    }
    // Times can't tell all: a file may have been replaced by one that is older than the part.
    const char* const partPath = appends ? localPath.getUtf8() : unfinished.c_str();
    if (start != 0 && size == start) {
      const std::optional<bool> isPart = isPartOf(partPath, path, start, sp, log);
      if (!isPart) return false;
      if (!*isPart) {
        continues = appends = false;
        start = 0;
      }
    }
    if (continues || appends) known = endOfPart(partPath, start);
    if (continues) began = part.modified;
  }
  std::optional<StagedFile> target;
  StagedFile& file = target.emplace();
  uint32_t error = 0;
  if (!(appends ? file.open(localPath.getUtf8(), OutputFile::kAppend, error, log)
                : file.beginArriving(localPath, {.continues = continues}, log)))
    return false;
  if ((continues || appends) && size == start) {
    log.LogInfo("The local file is complete already.");
    return file.commit(log);
  }
  RestSink rest(file, known);
  const auto open = [&](const DataSource&, LogBase&) -> _qxOutput* {
    return known.empty() ? static_cast<_qxOutput*>(&file) : &rest;
  };
  bool isWhole = download(path, start - int64_t(known.size()), open, sp, log, size);
  if (rest.isOther()) {
    log.LogInfo("What is here is no part of this file, and is replaced.");
    target.reset();
    return isWhole && downloadToFile(path, localPath, how, sp, log);
  }
  if (isWhole && m_type == 'I' && !m_modeZ && int64_t(m_bytesReceived) < how.listedSize) {
    // Either it has become shorter meanwhile, or the network has cut it off.
    isWhole = !getSize(path, size, sp, log) || size <= int64_t(m_bytesReceived) ||
              refuse("Only a part of the file has come.", "fileSize", size, log);
  }
  if (isWhole) {
    if (how.time != FtpEntry::kNoTime) file.setFileTime(how.time, log);
    return file.commit(log);
  }
  // Also when nothing has come: else a later call would take an older copy for the part that is there.
  const bool isRefused = m_control && m_lastReply.code >= 500;
  if (!how.isOneOfMany && !appends && !isRefused &&
      (m_bytesReceived != 0 || FileSys::status(localPath.getUtf8(), part))) {
    file.setFileTime(began, log);
    file.keepUnfinished();
  }
  return false;
}

// ---- uploads ----

bool _qxFtp2::sendAll(Transfer& transfer, DataSource& source, uint64_t size, SocketParams& sp, LogBase& log) {
  const Ref<Socket2> data = transfer.data;
  source.m_progressByBytes = true;
  if (m_modeZ) {
    if (!data->deflateFromSource(source, sp, log)) return false;
    m_bytesSent += source.m_bytesRead;
    return true;
  }
  Socket2::SendFigures figures;
  CountingSend count(figures, m_bytesSent);
  constexpr uint64_t kPiece = 1 << 17;  // so often a script hears how far it is
  return data->sendOnSocketFromSource(source, std::min(size, kPiece), m_idleTimeout, nullptr, false, figures, nullptr,
                                      &count, sp, log);
}

bool _qxFtp2::upload(std::string_view path, DataSource& source, const Upload& how, SocketParams& sp, LogBase& log) {
  m_bytesSent = how.sentBefore;
  m_uploadRate = 0;
  m_restartNext = false;  // also when this is nothing that can be continued: a later file is another one
  if (path.empty()) return refuse("Remote filename argument is an empty string!", log);
  if (const int64_t room = std::exchange(m_allocateSize, 0); room > 0) {
    if (!accepted("ALLO " + std::to_string(room), sp, log)) return refuse("ALLO command failed", log);
  }
  const char type = how.binary ? 'I' : m_wantedType;
  const bool check = m_autoXcrc && m_features.xcrc && !how.append && type == 'I';
  if (check) log.LogInfo("XCRC enabled for this upload.");
  source.m_computeCrc = check;
  if (sp.m_monitor && !how.keepsProgress) sp.m_monitor->progressReset(how.size, log);
  const int64_t began = monotonicMs();
  markListingChanged();
  Transfer transfer;
  transfer.sends = true;
  bool moved = false;
  if (beginTransfer(transfer, std::string(how.append ? "APPE " : "STOR ").append(path), type, 0, sp, log)) {
    if (type == 'A') {
      TextSource text(source);
      moved = sendAll(transfer, text, 0, sp, log);
    } else {
      moved = sendAll(transfer, source, uint64_t(how.size), sp, log);
    }
  } else if (transfer.refused) {
    return refuse("The FTP server refuses the upload.", "reply", m_lastReply.text.c_str(), log);
  }
  const bool isComplete = endTransfer(transfer, moved, sp, log);
  m_uploadRate = rateOf(m_bytesSent - how.sentBefore, began);
  const bool isDoubtful = (transfer.endsOddly || m_modeZ) && !how.append && type == 'I';
  const bool ok = isComplete && (!isDoubtful || hasWhole(path, int64_t(m_bytesSent), sp, log));
  const bool hasCrc = check && source.m_bytesRead != 0;  // servers give none for an empty file
  return ok && (!hasCrc || checkCrc(path, source.getFinalCrc(), sp, log)) && hasName(path, sp, log);
}

bool _qxFtp2::uploadFile(const XString& localPath, std::string_view path, Upload how, SocketParams& sp, LogBase& log) {
  // A text has other sizes on the server, so it begins anew.
  const bool resumes = std::exchange(m_restartNext, false) && !how.append && !how.keepsProgress && m_wantedType == 'I';
  if (path.empty()) return refuse("Remote filename argument is an empty string!", log);
  FileDataSource file;
  if (!file.openDataSourceFile(localPath, log)) return false;
  how.size = file.getFileSize64(log);
  if (how.size < 0) return refuse("Failed to get local file size.", "localFilePath", localPath, log);
  if (resumes) {
    int64_t there = 0;
    if (!getSize(path, there, sp, log)) {
      if (m_lastReply.code != 550) return refuse("Unable to resume upload.", log);
      there = 0;
    }
    if (there > how.size) return refuse("The file on the server is larger than the local one.", log);
    const std::optional<bool> isPart = there == 0 ? true : isPartOf(localPath.getUtf8(), path, there, sp, log);
    if (!isPart) return false;
    if (!*isPart) {
      log.LogInfo("What the server has is no part of this file, and is replaced.");
      there = 0;
    }
    if (there != 0) {
      if (there == how.size) return true;
      if (!file.seekSource(there, log)) return false;
      how.append = how.binary = true;
      how.size -= there;
      // The file may have grown meanwhile.
      return upload(path, file, how, sp, log) && hasWhole(path, there + int64_t(m_bytesSent), sp, log);
    }
  }
  return upload(path, file, how, sp, log);
}

std::optional<bool> _qxFtp2::isPartOf(const char* localPath, std::string_view path, int64_t size, SocketParams& sp,
                                      LogBase& log) {
  const std::string known = endOfPart(localPath, size);
  if (known.empty()) return true;
  DataBuffer there;
  LimitedBuffer sink(there, kLargeAnswer);
  const auto open = [&](const DataSource&, LogBase&) -> _qxOutput* { return &sink; };
  const PercentPaused paused(sp.m_monitor);
  const SetForNow binary(m_wantedType, 'I');
  log.pushNullLogging(true);
  const bool isRead = download(path, size - int64_t(known.size()), open, sp, log, size);
  log.popNullLogging();
  if (sp.m_monitor) sp.m_monitor->m_preConsumedAmount = 0;
  if (isRead) return there.view().starts_with(known);
  const bool isForbidden = m_control && !sp.m_aborted && m_lastReply.code >= 500 && there.isEmpty();
  if (isForbidden) return true;
  logFailure(sp, log);
  log.LogError("What is there already could not be compared.");
  return std::nullopt;
}

bool _qxFtp2::checkCrc(std::string_view path, uint32_t crc, SocketParams& sp, LogBase& log) {
  std::string line = "XCRC \"";  // servers split it into words
  for (const char c : path) {
    if (c == '"' || c == '\\') line.push_back('\\');
    line.push_back(c);
  }
  const auto compare = [&] {
    if (!accepted(line + "\"", sp, log)) return false;
    const std::string_view text = m_lastReply.text, word = text.substr(text.find_last_of(" \n") + 1);
    uint64_t value = 0;
    for (const char c : word) {
      const int digit = hexDigitValue(c);
      if (digit < 0 || value > UINT32_MAX) return false;
      value = value * 16 + uint64_t(digit);
    }
    return !word.empty() && value == crc;
  };
  return compare() || refuse("XCRC failed", log);
}

// ---- questions about a file ----

bool _qxFtp2::getSize(std::string_view path, int64_t& size, SocketParams& sp, LogBase& log) {
  // Some servers count nothing in the other type.
  if (!sendType('I', sp, log) || !accepted(std::string("SIZE ").append(path), sp, log)) return false;
  const std::string text(trimmedView(m_lastReply.message()));
  if (text.empty() || !isAsciiDigit(text[0])) return refuse("The FTP server tells no size.", log);
  size = parseInt64(text.c_str());
  return true;
}

// To a server, a connection that the network ends looks like the end of the file.
bool _qxFtp2::hasWhole(std::string_view path, int64_t size, SocketParams& sp, LogBase& log) {
  int64_t there = 0;
  if (!getSize(path, there, sp, log)) return bool(m_control);
  return there == size || refuse("The file on the server is not complete.", "remoteSize", there, log);
}

bool _qxFtp2::getModified(std::string_view path, int64_t& time, SocketParams& sp, LogBase& log) {
  if (!accepted(std::string("MDTM ").append(path), sp, log)) return false;
  time = parseFtpTime(trimmedView(m_lastReply.message()));
  return time != FtpEntry::kNoTime;
}

std::string _qxFtp2::timeCommand(std::string_view path, int64_t time) const {
  const bool knowsMfmt = m_features.mfmt || !m_features.mdtm;
  const int64_t told = time + (knowsMfmt ? 0 : m_habits.clockAhead);
  return (knowsMfmt ? "MFMT " : "MDTM ") + formatFtpTime(told) + " " + std::string(path);
}

bool _qxFtp2::setModified(std::string_view path, int64_t time, SocketParams& sp, LogBase& log) {
  markListingChanged();
  if (!command(timeCommand(path, time), sp, log)) return false;
  if (m_lastReply.code >= 500 && m_lastReply.code <= 504 && !m_features.mfmt)
    return accepted("MDTM " + formatFtpTime(time + m_habits.clockAhead) + " " + std::string(path), sp, log);
  if (!m_lastReply.ok()) log.LogData("reply", m_lastReply.text.c_str());
  return m_lastReply.ok();
}

}  // namespace tolvane

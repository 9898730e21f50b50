// The public class Stream: a pipe whose source and sink are each a file or a buffer that another stream may share.
//
// At rest, a script's reads take from the source and its writes go to the sink. While the stream runs, an engine pumps
// from source to sink, and the script stands outside: its writes feed the source, its reads drain the sink.
//
//   if (!stream->startRunning()) ...                       // "Stream already running."
//   stream->prepareStreamBufs();
//   for (bool end = false; !end && stream->readSourceChunk(chunk, end, io, log); chunk.clear())
//     ... stream->writeToSink(result, size, io, log);
//   ok = stream->endRun(ok, io, log);
//
// One thread may read while another writes, and any may use the properties: nobody waits with the object's lock held.
#pragma once
#include <atomic>
#include <memory>

#include "core/call/cls_base.h"
#include "core/string/xstring.h"
#include "io/data_source.h"
#include "io/output.h"
#include "io/read_until_match.h"

namespace tolvane {

class ClsBinData;
class ClsStringBuilder;
class _qxStreamBuf;

class ClsStream : public ClsBase, public ReadUntilMatchSrc, public DataSource {
 public:
  enum FailReason : int32_t { kNoFailure, kTimedOut, kAborted, kEnded, kOtherFailure, kInternalFailure };

  static ClsStream* createNew();

  // ---- for scripts ----

  bool get_CanRead() { return true; }
  bool get_CanWrite() { return true; }
  bool get_DataAvailable();
  int32_t get_DefaultChunkSize() { return m_defaultChunkSize; }
  void put_DefaultChunkSize(int32_t size) { m_defaultChunkSize = size; }
  bool get_EndOfStream();
  bool get_IsWriteClosed() { return m_writeClosed; }
  int64_t get_Length();  // what is left of the source file, else what was set; -1: unknown
  void put_Length(int64_t length) { m_length = length < 0 ? -1 : length; }
  int32_t get_Length32();
  void put_Length32(int32_t length) { put_Length(length); }
  int64_t get_NumReceived() { return m_numReceived; }
  int64_t get_NumSent() { return m_numSent; }
  int32_t get_ReadFailReason() { return m_readFailReason; }  // 1 timed out, 2 aborted, 3 ended, 4 and 5 others
  int32_t get_ReadTimeoutMs() { return m_readTimeoutMs; }
  void put_ReadTimeoutMs(int32_t ms) { m_readTimeoutMs = ms; }
  void get_SinkFile(XString& out);
  void put_SinkFile(const XString& path);
  void get_SourceFile(XString& out);
  void put_SourceFile(const XString& path);
  int32_t get_SourceFilePart() { return m_sourcePart; }  // which piece of SourceFilePartSize bytes is read
  void put_SourceFilePart(int32_t index);
  int32_t get_SourceFilePartSize() { return m_sourcePartSize; }
  void put_SourceFilePartSize(int32_t size);
  bool get_StringBom() { return m_stringBom; }
  void put_StringBom(bool on) { m_stringBom = on; }
  void get_StringCharset(XString& out);
  void put_StringCharset(const XString& name);
  int32_t get_WriteFailReason() { return m_writeFailReason; }
  int32_t get_WriteTimeoutMs() { return m_writeTimeoutMs; }
  void put_WriteTimeoutMs(int32_t ms) { m_writeTimeoutMs = ms; }

  bool ReadBd(ClsBinData* out, ProgressEvent* events);
  bool ReadBytes(DataBuffer& out, ProgressEvent* events);
  bool ReadBytesENC(const XString& encoding, XString& out, ProgressEvent* events);
  bool ReadNBytes(uint32_t n, DataBuffer& out, ProgressEvent* events);
  bool ReadNBytesENC(uint32_t n, const XString& encoding, XString& out, ProgressEvent* events);
  bool ReadSb(ClsStringBuilder* out, ProgressEvent* events);
  bool ReadString(XString& out, ProgressEvent* events);
  bool ReadToCRLF(XString& out, ProgressEvent* events);
  bool ReadUntilMatch(const XString& match, XString& out, ProgressEvent* events);

  bool WriteBd(ClsBinData* bytes, ProgressEvent* events);
  bool WriteByte(int32_t value, ProgressEvent* events);
  bool WriteBytes(const DataBuffer& bytes, ProgressEvent* events);
  bool WriteBytesENC(const XString& encoded, const XString& encoding, ProgressEvent* events);
  bool WriteSb(ClsStringBuilder* text, ProgressEvent* events);
  bool WriteString(const XString& text, ProgressEvent* events);
  bool WriteClose();

  bool SetSinkStream(ClsStream* reader);
  bool SetSourceBytes(const DataBuffer& bytes);
  bool SetSourceStream(ClsStream* writer);
  bool SetSourceString(const XString& text, const XString& charset);
  bool RunStream(ProgressEvent* events);  // copies the source to the sink
  void Reset();

  // ---- for engines ----

  // A task or a chain that will run the stream is on its way. From now on all but the tasks of that chain stand
  // outside, until Reset if the chain ends early: what the script writes must never reach the sink untreated.
  void announceRun(int32_t runId) { m_announcedRunId = runId; }
  bool startRunning();       // false when it runs already. It goes on running until Reset
  void prepareStreamBufs();  // an end that is neither a file nor a buffer becomes a buffer, for the script to use
  bool hasSourceConfigured();
  bool hasSinkConfigured();
  // Appends up to DefaultChunkSize bytes. True also at the end. Without a time-out, ReadTimeoutMs holds.
  bool readSourceChunk(DataBuffer& out, bool& ended, _qxIoParams& io, LogBase& log);
  bool readSourceChunk(DataBuffer& out, uint32_t timeoutMs, bool& ended, _qxIoParams& io, LogBase& log);
  void releaseSourceFile();
  bool writeToSink(const void* bytes, size_t n, _qxIoParams& io, LogBase& log);
  void closeSinkSide();
  bool endRun(bool ok, _qxIoParams& io, LogBase& log);  // closes the sink; an empty result makes an empty SinkFile

  // An engine that only produces writes through an OutputStream between these two. Without a sink the bytes wait in the
  // source; flowControl says whether anybody can read them meanwhile.
  void beginEngineOutput(bool flowControl);
  void endEngineOutput();
  bool writeStreamBytes(const void* bytes, size_t n, _qxIoParams& io, LogBase& log);  // as a script writes

  // As a source the stream reads as a script does.
  using DataSource::readSource;
  bool readSource(void* out, uint32_t maxBytes, uint32_t& numRead, bool& ended, _qxIoParams& io, uint32_t timeoutMs,
                  LogBase& log) override;
  bool _readSourceDb(DataBuffer& out, bool& ended, _qxIoParams& io, uint32_t maxBytes, uint32_t timeoutMs,
                     LogBase& log) override;
  bool endOfStream() override { return get_EndOfStream(); }
  DataBufferView* getReadAheadBuffer() override { return &m_readAhead; }
  bool readMoreForMatch(DataBuffer& out, uint32_t maxBytes, uint32_t timeoutMs, bool& ended, _qxIoParams& io,
                        LogBase& log) override;
  bool isConnectedForMatch(LogBase&) override { return true; }

 private:
  class StreamFrame;
  struct SourcePart;
  using Buffer = std::shared_ptr<_qxStreamBuf>;
  using SinkFile = std::shared_ptr<TolvaneHandle>;

  ClsStream();

  // The ends. A call keeps the one that it works on, whatever happens to the stream meanwhile.
  std::shared_ptr<SourcePart> openSourcePart(LogBase& log);
  SinkFile openSinkFile(LogBase& log);
  Buffer ensureSourceBuf();
  Buffer ensureOwnSinkBuf();
  void dropSource();
  void dropSink();
  bool setSource(DataBuffer& bytes);
  bool isRunningOrAboutTo();
  bool scriptDrainsSink();
  bool scriptFeedsSource();
  bool isSinkClosed();

  // The flow of bytes.
  uint32_t chunkSize() const;
  bool aborted(_qxIoParams& io, LogBase& log);
  template <class Ready>
  bool waitUntil(uint32_t timeoutMs, _qxIoParams& io, LogBase& log, Ready ready);
  FailReason readSourceFile(DataBuffer& out, LogBase& log);
  FailReason readSourceBuffer(DataBuffer& out, uint32_t timeoutMs, _qxIoParams& io, LogBase& log);
  FailReason readBuffer(_qxStreamBuf& buffer, DataBuffer& out, uint32_t maxBytes, uint32_t timeoutMs, _qxIoParams& io,
                        LogBase& log);
  FailReason writeBuffer(_qxStreamBuf& buffer, const void* bytes, size_t n, _qxIoParams& io, LogBase& log);
  FailReason writeSinkEnd(const void* bytes, size_t n, _qxIoParams& io, LogBase& log);
  bool endSinkWrite(FailReason reason, size_t n);
  void countTaken(int64_t n);
  bool pump(_qxIoParams& io, LogBase& log);
  void copyBetweenFiles(_qxIoParams& io);

  // What the methods for scripts share.
  bool readOnce(DataBuffer& out, StreamFrame& frame);
  bool readExactly(uint32_t n, DataBuffer& out, StreamFrame& frame);
  bool readText(XString& out, StreamFrame& frame);
  bool readTextUntil(std::string_view match, XString& out, StreamFrame& frame);
  bool writeText(const XString& text, StreamFrame& frame);

  std::atomic<int32_t> m_defaultChunkSize{65536};
  std::atomic<int32_t> m_readTimeoutMs{30000}, m_writeTimeoutMs{30000};
  std::atomic<int32_t> m_sourcePart{0}, m_sourcePartSize{0};
  std::atomic<int32_t> m_readFailReason{kNoFailure}, m_writeFailReason{kNoFailure};
  std::atomic<int32_t> m_codePage;  // of StringCharset
  std::atomic<int64_t> m_length{-1}, m_numReceived{0}, m_numSent{0};
  std::atomic<bool> m_stringBom{false};
  std::atomic<bool> m_running{false};
  std::atomic<bool> m_sourceEnded{false};
  std::atomic<bool> m_writeClosed{false};
  std::atomic<int32_t> m_announcedRunId{0};
  std::atomic<uint32_t> m_openCalls{0};
  DataBufferView m_readAhead;
  TolvaneCritSec m_runLock;  // held by RunStream, and taken before the object's lock

  // Under the object's lock.
  XString m_sourcePath, m_sinkPath, m_stringCharset;
  std::shared_ptr<SourcePart> m_sourceFile;
  SinkFile m_sinkFile;
  Buffer m_source, m_sink;
  int64_t m_fedBytes = 0;    // written into the source, and counted as received before they are read
  bool m_sinkIsOwn = false;  // no other stream reads it: the script does, also after the run
  bool m_sinkClosed = false;
  bool m_engineOutput = false;
};

// A sink that writes into a stream, and keeps it alive.
class OutputStream : public _qxOutput {
 public:
  explicit OutputStream(ClsStream& stream) : m_stream(stream) { m_stream.incRefCount(); }
  ~OutputStream() override { m_stream.decRefCount(); }

  bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) override {
    return m_stream.writeStreamBytes(bytes, n, io, log);
  }

 private:
  ClsStream& m_stream;
};

}  // namespace tolvane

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
#include <optional>
#include <string>

#include "core/call/cls_base.h"
#include "core/string/xstring.h"
#include "io/data_source.h"
#include "io/handle_cost.h"
#include "io/output.h"
#include "io/read_until_match.h"

namespace tolvane {

class ClsBinData;
class ClsStringBuilder;
class _qxStreamBuf;

/// Brings data from a source to a sink, piece by piece: files, or what other calls read and write. Encrypting,
/// uploading and the like take such objects.
/// - There is no `HeartbeatMs`: `AbortCheck` is called every 100 ms.
/// - A run keeps the files with which it began. `SourceFile` and `SinkFile`, set meanwhile, are for the next one.
class ClsStream : public ClsBase, public ReadUntilMatchSrc, public DataSource {
 public:
  enum FailReason : int32_t { kNoFailure, kTimedOut, kAborted, kEnded, kOtherFailure, kInternalFailure };

  static ClsStream* createNew();
  TaskPlan planTask(std::string_view method, int32_t number) override;

  // ---- for scripts ----

  /// Always true.
  bool get_CanRead() { return true; }
  /// Always true.
  bool get_CanWrite() { return true; }
  /// Whether something can be read at once.
  bool get_DataAvailable();
  /// How many bytes are moved at once.
  int32_t get_DefaultChunkSize() { return m_defaultChunkSize; }
  void put_DefaultChunkSize(int32_t size) { m_defaultChunkSize = size; }
  /// Whether all was read.
  bool get_EndOfStream();
  /// Whether `WriteClose` was called.
  bool get_IsWriteClosed() { return m_writeClosed; }
  /// The number of bytes that the source will bring; -1: nobody knows.
  int64_t get_Length();
  void put_Length(int64_t length) { m_length = length < 0 ? -1 : length; }
  /// The same as `Length`, for sizes below 2 GB.
  int32_t get_Length32();
  void put_Length32(int32_t length) { put_Length(length); }
  /// The number of bytes that came from the source.
  int64_t get_NumReceived() { return m_numReceived; }
  /// The number of bytes that went to the sink.
  int64_t get_NumSent() { return m_numSent; }
  /// Why the last read failed: 1 time-out, 2 aborted, 3 the data has ended, 4 and 5 other reasons; 0: it did not.
  int32_t get_ReadFailReason() { return m_readFailReason; }
  /// Milliseconds to wait for something to read, 30000 at first. 0: most methods take what is there, but `ReadNBytes`,
  /// `ReadToCRLF` and `ReadUntilMatch` wait for hours.
  int32_t get_ReadTimeoutMs() { return m_readTimeoutMs; }
  void put_ReadTimeoutMs(int32_t ms) { m_readTimeoutMs = ms; }
  /// The file to write to.
  void get_SinkFile(XString& out);
  void put_SinkFile(const XString& path);
  /// The file to read from.
  void get_SourceFile(XString& out);
  void put_SourceFile(const XString& path);
  /// Which piece of the source file is read, if `SourceFilePartSize` is set.
  int32_t get_SourceFilePart() { return m_sourcePart; }
  void put_SourceFilePart(int32_t index);
  /// The size of the pieces in which the source file is read; 0: the whole file.
  int64_t get_SourceFilePartSize() { return m_sourcePartSize; }
  void put_SourceFilePartSize(int64_t size);
  /// The first text that is written to a sink begins with a byte-order mark.
  bool get_StringBom() { return m_stringBom; }
  void put_StringBom(bool on) { m_stringBom = on; }
  /// The charset of texts that are read and written. A `SourceFile` with a mark of UTF-16 is read as that.
  void get_StringCharset(XString& out);
  void put_StringCharset(const XString& name);
  /// Why the last write failed: 1 time-out, 2 aborted, 3 closed, 4 and 5 other reasons; 0: it did not.
  int32_t get_WriteFailReason() { return m_writeFailReason; }
  /// It is only stored.
  int32_t get_WriteTimeoutMs() { return m_writeTimeoutMs; }
  void put_WriteTimeoutMs(int32_t ms) { m_writeTimeoutMs = ms; }

  /// Reads what is there and appends it to a `BinData`.
  bool ReadBd(ClsBinData* out, ProgressEvent* events);
  /// Waits for bytes and gives those that are there.
  bool ReadBytes(DataBuffer& out, ProgressEvent* events);
  /// The same as `ReadBytes`, as encoded text.
  bool ReadBytesENC(const XString& encoding, XString& out, ProgressEvent* events);
  /// Reads so many bytes.
  bool ReadNBytes(uint32_t n, DataBuffer& out, ProgressEvent* events);
  /// Reads so many bytes, as encoded text.
  bool ReadNBytesENC(uint32_t n, const XString& encoding, XString& out, ProgressEvent* events);
  /// Reads the text that is there and appends it to a `StringBuilder`.
  bool ReadSb(ClsStringBuilder* out, ProgressEvent* events);
  /// Reads the text that is there.
  bool ReadString(XString& out, ProgressEvent* events);
  /// Reads a line, with its CR LF.
  bool ReadToCRLF(XString& out, ProgressEvent* events);
  /// Reads text up to and with the given one.
  bool ReadUntilMatch(const XString& match, XString& out, ProgressEvent* events);

  /// Writes the bytes of a `BinData`.
  bool WriteBd(ClsBinData* bytes, ProgressEvent* events);
  /// Writes one byte.
  bool WriteByte(int32_t value, ProgressEvent* events);
  /// Writes bytes.
  bool WriteBytes(const DataBuffer& bytes, ProgressEvent* events);
  /// Decodes a text and writes its bytes.
  bool WriteBytesENC(const XString& encoded, const XString& encoding, ProgressEvent* events);
  /// Writes the text of a `StringBuilder`.
  bool WriteSb(ClsStringBuilder* text, ProgressEvent* events);
  /// Writes a text.
  bool WriteString(const XString& text, ProgressEvent* events);
  /// Says that nothing more will be written. The reader waits for it.
  bool WriteClose();

  /// Another stream reads what goes to the sink. When this one fails, reading fails behind what has come.
  bool SetSinkStream(ClsStream* reader);
  /// Bytes become the source.
  bool SetSourceBytes(const DataBuffer& bytes);
  /// What goes to the sink of another stream becomes the source.
  bool SetSourceStream(ClsStream* writer);
  /// A text in the given charset becomes the source.
  bool SetSourceString(const XString& text, const XString& charset);
  /// Copies the source to the sink.
  bool RunStream(ProgressEvent* events);
  /// Forgets all data, for another use. `SourceFile` and `SinkFile` stay.
  void Reset();

  int64_t heapBytes() const override { return m_sourceBytes + (m_hasOpenFile ? kHeapBytesOfHandle : 0); }

  // ---- for engines ----

  // A task or a chain that will run the stream is on its way. From now on all but the tasks of that chain stand
  // outside, until Reset if the chain ends early: what the script writes must never reach the sink untreated.
  void announceRun(int32_t runId);
  bool startRunning(LogBase& log);  // false when it runs already, or has used up its source
  void prepareStreamBufs();  // an end that is neither a file nor a buffer becomes a buffer, for the script to use
  bool hasSourceConfigured();
  bool hasSinkConfigured();
  // Appends up to DefaultChunkSize bytes. True also at the end. Without a time-out, ReadTimeoutMs holds.
  bool readSourceChunk(DataBuffer& out, bool& ended, _qxIoParams& io, LogBase& log);
  bool readSourceChunk(DataBuffer& out, MaxWait maxWait, bool& ended, _qxIoParams& io, LogBase& log);
  void releaseSourceFile();
  // For who sends all of it: a file, or the part that is set, is read from its start, whatever was read before. False
  // when a source of another kind has nothing left.
  bool beginSource();
  int64_t lengthFromStart();  // of what comes then, or -1
  int64_t lengthOfRun();      // the same for the next run, which begins a file again that a run has read
  bool writeToSink(const void* bytes, size_t n, _qxIoParams& io, LogBase& log);
  bool closeSinkSide(bool isWhole, LogBase& log);       // false: the file has not taken all
  bool endRun(bool ok, _qxIoParams& io, LogBase& log);  // closes the sink; an empty result makes an empty SinkFile

  // An engine that only produces writes through an OutputStream between these two. Without a sink the bytes wait in the
  // source; flowControl says whether anybody can read them meanwhile. What goes on continues a part that was left.
  void beginEngineOutput(bool flowControl, bool goesOn = false);
  // Closes a SinkFile, to which whoever writes next appends. False: the engine has failed, or the file.
  bool endEngineOutput(bool ok, LogBase& log);
  void closeAfterEngine();  // as WriteClose does, until the next engine begins
  bool writeStreamBytes(const void* bytes, size_t n, _qxIoParams& io, LogBase& log);  // as a script writes

  // As a source the stream reads as a script does.
  using DataSource::readSource;
  bool readSource(void* out, uint32_t maxBytes, uint32_t& numRead, bool& ended, _qxIoParams& io, MaxWait maxWait,
                  LogBase& log) override;
  bool _readSourceDb(DataBuffer& out, bool& ended, _qxIoParams& io, uint32_t maxBytes, MaxWait maxWait,
                     LogBase& log) override;
  bool endOfStream() override { return get_EndOfStream(); }
  DataBufferView* getReadAheadBuffer() override { return scriptDrainsSink() ? &m_sinkAhead : &m_sourceAhead; }
  bool readMoreForMatch(DataBuffer& out, uint32_t maxBytes, MaxWait maxWait, bool& ended, _qxIoParams& io,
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
  bool closeSinkFile(LogBase& log);
  Buffer ensureSourceBuf();
  Buffer ensureOwnSinkBuf();
  void beginNewSource(const XString& path);
  void beginFileAgain();
  void beginNewSink(const XString& path);
  bool hasSourceFile();
  bool isSourceFileInUse() const { return (m_running || m_isSent) && !m_sourcePath.isEmpty(); }
  void takeNextSource();
  void dropSource();
  void dropSink();
  bool takeSourceAhead(DataBuffer& out);
  bool setSource(DataBuffer& bytes, LogBase& log);
  bool isRunningOrAboutTo();
  bool scriptDrainsSink();
  bool scriptFeedsSource();
  bool isSinkClosed();

  // The flow of bytes.
  uint32_t chunkSize() const;
  bool aborted(_qxIoParams& io, LogBase& log);
  template <class Ready>
  bool waitUntil(MaxWait maxWait, _qxIoParams& io, LogBase& log, Ready ready);
  FailReason readSourceFile(DataBuffer& out, LogBase& log);
  FailReason readSourceBuffer(DataBuffer& out, MaxWait maxWait, _qxIoParams& io, LogBase& log);
  FailReason readBuffer(_qxStreamBuf& buffer, DataBuffer& out, uint32_t maxBytes, MaxWait maxWait, _qxIoParams& io,
                        LogBase& log);
  FailReason writeBuffer(_qxStreamBuf& buffer, const void* bytes, size_t n, _qxIoParams& io, LogBase& log);
  FailReason writeSinkEnd(const void* bytes, size_t n, _qxIoParams& io, LogBase& log);
  bool endSinkWrite(FailReason reason, size_t n);
  void countTaken(int64_t n);
  bool pump(_qxIoParams& io, LogBase& log);
  void copyBetweenFiles(_qxIoParams& io, LogBase& log);

  // What the methods for scripts share.
  bool readOnce(DataBuffer& out, StreamFrame& frame);
  bool readExactly(uint32_t n, DataBuffer& out, StreamFrame& frame);
  bool readText(XString& out, StreamFrame& frame);
  bool readTextUntil(const XString& match, XString& out, StreamFrame& frame);
  int32_t codePageToRead();  // of StringCharset, unless the source file begins with a mark of UTF-16
  bool writeText(const XString& text, StreamFrame& frame);

  std::atomic<int32_t> m_defaultChunkSize{65536};
  std::atomic<int32_t> m_readTimeoutMs{30000}, m_writeTimeoutMs{30000};
  std::atomic<int32_t> m_sourcePart{0};
  std::atomic<int32_t> m_readFailReason{kNoFailure}, m_writeFailReason{kNoFailure};
  std::atomic<int32_t> m_codePage;  // of StringCharset
  std::atomic<int64_t> m_sourcePartSize{0}, m_length{-1}, m_numReceived{0}, m_numSent{0};
  std::atomic<bool> m_stringBom{false};
  std::atomic<bool> m_running{false};
  std::atomic<bool> m_sourceEnded{false};
  std::atomic<bool> m_writeClosed{false};
  std::atomic<int32_t> m_announcedRunId{0};
  std::atomic<int64_t> m_sourceBytes{0};  // that were set as a whole
  std::atomic<bool> m_hasOpenFile{false};
  std::atomic<bool> m_hasText{false};  // was written to this sink
  // What a script has read of an end and not used. It comes first for whoever reads that end next, a run too.
  DataBufferView m_sourceAhead, m_sinkAhead;
  TolvaneCritSec m_runLock;  // held by RunStream, and never taken with the object's lock held

  // Under the object's lock.
  XString m_sourcePath, m_sinkPath, m_stringCharset;
  std::optional<std::string> m_nextSourcePath, m_nextSinkPath;  // set during a run, which keeps its files
  std::shared_ptr<SourcePart> m_sourceFile;
  SinkFile m_sinkFile;
  bool m_appendsToSink = false;  // to what an engine has written there
  Buffer m_source, m_sink;
  int64_t m_fedBytes = 0;    // written into the source, and counted as received before they are read
  bool m_sinkIsOwn = false;  // no other stream reads it: the script does, also after the run
  bool m_sinkClosed = false;
  bool m_hasRun = false;  // with this source
  bool m_isSent = false;  // between beginSource and releaseSourceFile
  bool m_engineOutput = false;
  bool m_closedByEngine = false;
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

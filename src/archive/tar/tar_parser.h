// The one walk through a Tar archive, on which extracting, listing and searching are built. It takes the archive in
// pieces of any size, merges records into the entries that they describe, and keeps no data but that of one record.
// An object serves one archive, on one thread.
#pragma once
#include "archive/tar/tar_header.h"

namespace tolvane {

class DataSource;
class ProgressMonitor;

class TarParser {
 public:
  enum class Mode : uint8_t {
    Whole,    // the archive must have its end mark
    Listing,  // so too, and records that are too large are passed over
    Stream,   // it may stop between two entries
  };
  virtual ~TarParser() = default;

  // Either: all of a source of this size, by seeking over the data that nobody wants.
  bool readAll(DataSource& source, int64_t size, ProgressMonitor* monitor);
  // Or: the pieces, and then whether they were enough. What comes behind the end mark is ignored.
  bool feed(std::string_view bytes);
  bool finish();

 protected:
  TarParser(Mode mode, const std::string& charset, LogBase& log) : m_mode(mode), m_log(log), m_charset(charset) {}

  enum class Next : uint8_t { Read, Skip, Fail };
  // Every header with its own fields, those of records too. A record that was read comes with its text.
  virtual void sawHeader(const TarBlock& /*block*/, const TarHeader& /*header*/, std::string_view /*recordText*/) {}
  virtual Next beginEntry(const TarHeader& entry) = 0;
  // These follow for an entry that is read. False fails the walk.
  virtual bool entryData(std::string_view /*bytes*/) { return true; }
  virtual bool endEntry(const TarHeader& /*entry*/) { return true; }
  void stop() { m_stage = Stage::Ended; }  // with success, from endEntry

  const char* wording(const char* whole, const char* stream) const { return m_mode == Mode::Stream ? stream : whole; }

  const Mode m_mode;
  LogBase& m_log;

 private:
  enum class Stage : uint8_t { Header, SparseMap, Record, Data, Skipped, Padding, Ended, Failed };

  bool step(std::string_view& bytes);
  bool takeBlock(std::string_view& bytes);
  bool readHeader();
  void nameOtherFormat(std::string_view start);
  bool beginRecord();
  bool endRecord();
  bool beginData();
  bool enter(Stage stage, uint64_t length);
  bool leaveStage();
  bool isOver() const { return m_stage >= Stage::Ended; }

  const TarCharset m_charset;
  Stage m_stage = Stage::Header;
  uint64_t m_left = 0;  // of the record, the data or the padding
  TarBlock m_block;
  size_t m_blockSize = 0;
  TarHeader m_header;
  std::string m_record;
  std::optional<TarOverrides> m_overrides;  // for the next entry
};

}  // namespace tolvane

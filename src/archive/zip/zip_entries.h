// The entries of a Zip object: one of an opened archive, a file or directory that is yet to be read, bytes in memory.
//
// An entry in a list never changes: ZipSystem puts a changed copy in its place. So any thread may read an entry that it
// holds, without a lock and whatever happens to the list meanwhile.
#pragma once
#include <memory>
#include <optional>
#include <string>

#include "archive/zip/zip_archive.h"

namespace tolvane {

struct qxFileInfo;
class ZipEntryMapped;
class ZipEntryNew;

// To other programs an entry whose name ends in "/" is a folder, whatever it holds.
bool mayHoldData(std::string_view name, const DataBuffer& bytes, LogBase& log);

constexpr int32_t kDefaultZipLevel = 6;  // of an entry: whatever the archive has

class ZipEntryBase {
 public:
  enum Kind : int32_t { kMapped = 0, kFile = 1, kData = 2, kDirectory = 4 };

  virtual ~ZipEntryBase() = default;
  virtual std::shared_ptr<ZipEntryBase> clone() const = 0;
  virtual Kind kind() const = 0;
  const ZipEntryMapped* asMapped() const;  // an entry is one of these two; the other is null
  const ZipEntryNew* asNew() const;

  virtual std::string getFileName() const { return path.value_or(""); }
  virtual std::string getStoredName() const { return getFileName(); }
  virtual std::string getComment() const { return comment.value_or(""); }
  virtual bool isDirectory() const { return kind() == kDirectory; }
  virtual bool isText() const { return textFlag.value_or(false); }
  virtual uint64_t getUncompressedSize64() const = 0;
  virtual uint64_t getCompressedSize64() const { return getUncompressedSize64(); }
  virtual uint32_t getCrc32() const { return writtenCrc; }
  virtual zip::FileAttributes getFileAttributes() const = 0;
  virtual int32_t getCompressionLevel() const { return level; }
  virtual int32_t getCompressionMethod() const { return method; }
  virtual zip::Protection getProtection() const { return formerProtection; }
  zip::DosTime getLastModTime() const { return time ? *time : getFileTime(); }
  // Seconds since 1970, where they are known without a time zone.
  std::optional<int64_t> getUtcTime() const { return time ? utcTime : getFileUtcTime(); }
  int64_t getUnixTime() const { return getUtcTime().value_or(getLastModTime().toUnixTime()); }
  TolvaneSysTime getLocalTime() const;  // of the same instant
  virtual int64_t heapBytes() const { return sizeof(ZipEntryBase) + 64; }

  uint64_t id = 0;  // given by the list, in which the ids ascend
  // What was set by the application.
  std::optional<std::string> path, comment;
  std::optional<zip::DosTime> time;
  std::optional<int64_t> utcTime;  // the same, where it is known without a time zone
  std::optional<bool> textFlag;
  int32_t level = kDefaultZipLevel, method = zip::kDeflated;  // not for entries that are compressed already
  uint32_t writtenCrc = 0;
  zip::Protection formerProtection;  // of the entry whose data this one has replaced

 protected:
  virtual zip::DosTime getFileTime() const = 0;
  virtual std::optional<int64_t> getFileUtcTime() const { return std::nullopt; }
};

using ZipEntryPtr = std::shared_ptr<const ZipEntryBase>;

class ZipEntryMapped : public ZipEntryBase {
 public:
  ZipEntryMapped(std::shared_ptr<const ZipArchive> archive, uint32_t index)
      : m_archive(std::move(archive)), m_index(index) {}

  const ZipArchive& archive() const { return *m_archive; }
  zip::Header header() const { return m_archive->header(m_index); }
  bool open(ZipStoredData& data, LogBase& log) const { return data.open(*m_archive, m_index, log); }

  std::shared_ptr<ZipEntryBase> clone() const override { return std::make_shared<ZipEntryMapped>(*this); }
  Kind kind() const override { return kMapped; }
  std::string getFileName() const override;
  std::string getStoredName() const override { return std::string(header().name); }
  std::string getComment() const override;
  bool isDirectory() const override { return header().isDirectory(); }
  bool isText() const override { return textFlag.value_or(header().internalAttributes & 1); }
  uint64_t getUncompressedSize64() const override { return header().size; }
  uint64_t getCompressedSize64() const override { return header().compressedSize; }
  uint32_t getCrc32() const override { return header().crc; }
  zip::FileAttributes getFileAttributes() const override { return header().attributes(); }
  int32_t getCompressionLevel() const override { return getCompressionMethod() ? kDefaultZipLevel : 0; }
  int32_t getCompressionMethod() const override { return header().actualMethod(); }
  zip::Protection getProtection() const override { return header().protection(); }

 private:
  zip::DosTime getFileTime() const override { return header().modified; }
  std::optional<int64_t> getFileUtcTime() const override;

  std::shared_ptr<const ZipArchive> m_archive;
  uint32_t m_index;
};

// The content of a new entry, ready to be read.
struct ZipContent {
  std::unique_ptr<DataSource> source;  // null when it could not be opened
  uint64_t size = 0;
  std::optional<FileStatus> file;
  bool notFound = false, accessDenied = false;
};

class ZipEntryNew : public ZipEntryBase {
 public:
  virtual ZipContent openContent(LogBase& log) const = 0;  // the entry must outlive it

 protected:
  explicit ZipEntryNew(std::string name);
};

class ZipEntryFile : public ZipEntryNew {
 public:
  ZipEntryFile(std::string name, const qxFileInfo& file);
  explicit ZipEntryFile(std::string name);  // a directory that is on no disk

  std::shared_ptr<ZipEntryBase> clone() const override { return std::make_shared<ZipEntryFile>(*this); }
  Kind kind() const override;
  uint64_t getUncompressedSize64() const override { return m_size; }
  zip::FileAttributes getFileAttributes() const override { return {m_attributes}; }
  ZipContent openContent(LogBase& log) const override;

 private:
  zip::DosTime getFileTime() const override { return zip::DosTime::fromUnixTime(m_modified); }
  std::optional<int64_t> getFileUtcTime() const override { return m_modified; }

  std::string m_localPath;
  uint64_t m_size = 0;
  int64_t m_modified;
  uint32_t m_attributes;
};

class ZipEntryData : public ZipEntryNew {
 public:
  explicit ZipEntryData(std::string name) : ZipEntryNew(std::move(name)) {}
  // False when memory runs out.
  bool take(DataBuffer& bytes);
  bool append(std::string_view bytes);

  std::shared_ptr<ZipEntryBase> clone() const override { return std::make_shared<ZipEntryData>(*this); }
  Kind kind() const override { return kData; }
  uint64_t getUncompressedSize64() const override { return m_bytes.size(); }
  zip::FileAttributes getFileAttributes() const override { return attributes; }
  int64_t heapBytes() const override { return ZipEntryBase::heapBytes() + (m_buffer ? m_buffer->getCapacity() : 0); }
  ZipContent openContent(LogBase& log) const override;

  static constexpr uint32_t kAttributeNormal = 0x80;
  zip::FileAttributes attributes{kAttributeNormal};

 private:
  zip::DosTime getFileTime() const override;
  std::optional<int64_t> getFileUtcTime() const override;

  // Copies of the entry share the buffer, and each looks at its own first bytes: the last one may append in place.
  std::shared_ptr<DataBuffer> m_buffer;
  std::string_view m_bytes;
};

}  // namespace tolvane

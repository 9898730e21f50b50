// Zip archives for other classes of the module, such as attachments of mail: read one, or build one from bytes. Any
// thread may call everything here.
#pragma once
#include <memory>

#include "core/object/object.h"

namespace tolvane {

class DataBuffer;
class LogBase;
class ProgressEvent;
class ProgressMonitor;
class XString;
class ZipSystem;

class BasicZip : public NonRefCountedObj {
 public:
  BasicZip();
  ~BasicZip() override;
  static BasicZip* createNew();  // null when memory runs out

  // Each of these replaces all entries. The path is also where writeZip writes.
  bool openFromMemory(const void* bytes, size_t n, LogBase& log);  // copies them
  bool openZip(const XString& path, LogBase& log);
  bool newZip(const XString& path, LogBase& log);

  bool appendData(const XString& name, const void* bytes, size_t n, LogBase& log);  // copies them

  // False for an index without an entry; the output is then left alone.
  int32_t numEntries() const;
  bool getEntryName(int32_t index, XString& out) const;
  bool isDirectory(int32_t index) const;
  uint64_t getEntrySize(int32_t index) const;  // unpacked, as the archive says; little more comes out
  bool inflateEntryToDb(int32_t index, DataBuffer& out, ProgressMonitor* monitor, LogBase& log) const;  // appends

  bool writeToMemory(DataBuffer& out, ProgressEvent* events, LogBase& log);  // replaces what out holds
  bool writeZip(ProgressEvent* events, LogBase& log);

 private:
  const std::unique_ptr<ZipSystem> m_system;
};

}  // namespace tolvane

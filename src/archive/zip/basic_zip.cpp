/*
 * Keeps one ZipSystem for the life of the object and passes every call on to it. Opening or
 * starting an archive fills or empties its list of entries, appending adds to the list, and the
 * write methods hand the whole system to the zip writer. Bytes from the caller are first copied
 * into a DataBuffer. Readers look their entry up by index in each call and turn a null entry into
 * false or 0.
 */
#include "archive/zip/basic_zip.h"

#include "archive/zip/zip_reader.h"
#include "archive/zip/zip_writer.h"
#include "core/log/refuse.h"

namespace tolvane {

BasicZip::BasicZip() : m_system(std::make_unique<ZipSystem>()) {}
BasicZip::~BasicZip() = default;
BasicZip* BasicZip::createNew() { return new (std::nothrow) BasicZip; }

bool BasicZip::openFromMemory(const void* bytes, size_t n, LogBase& log) {
  DataBuffer copy;
  if (!copy.append(bytes, n)) return refuse("Failed to copy zip in-memory zip image.", log);
  return m_system->openFromMemory(copy, log);
}

bool BasicZip::openZip(const XString& path, LogBase& log) { return m_system->openZip(path.getUtf8(), log); }

bool BasicZip::newZip(const XString& path, LogBase&) {
  m_system->startNewZip(path.view());
  return true;
}

bool BasicZip::appendData(const XString& name, const void* bytes, size_t n, LogBase& log) {
  if (name.isEmpty()) return refuse("No filename was provided", log);
  DataBuffer copy;
  // A copy that fails stops before addData, so no entry with part of the bytes appears. An ID of 0
  // from addData becomes false.
  return copy.append(bytes, n) && m_system->addData(name.getUtf8(), copy);
}

int32_t BasicZip::numEntries() const { return int32_t(m_system->getEntryCount()); }

bool BasicZip::getEntryName(int32_t index, XString& out) const {
  const ZipEntryPtr entry = m_system->entryAt(index);
  return entry && out.setFromUtf8(entry->getFileName().c_str());
}

bool BasicZip::isDirectory(int32_t index) const {
  const ZipEntryPtr entry = m_system->entryAt(index);
  return entry && entry->isDirectory();
}

uint64_t BasicZip::getEntrySize(int32_t index) const {
  const ZipEntryPtr entry = m_system->entryAt(index);
  return entry ? entry->getUncompressedSize64() : 0;
}

bool BasicZip::inflateEntryToDb(int32_t index, DataBuffer& out, ProgressMonitor* monitor, LogBase& log) const {
  LogContextExitor context(log, "inflateEntryToDb");
  const ZipEntryPtr entry = m_system->entryAt(index);
  return entry && ZipEntryReader(*entry, *m_system->settings(), monitor, log).inflateToBuffer(out);
}

bool BasicZip::writeToMemory(DataBuffer& out, ProgressEvent* events, LogBase& log) {
  out.clear();
  // The buffer has just been cleared, so the archive starts at offset 0. WriteBd of ClsZip passes
  // the size of what stands in front instead.
  return writeZipToMemory(*m_system, out, 0, {events}, log);
}

bool BasicZip::writeZip(ProgressEvent* events, LogBase& log) { return writeZipToFile(*m_system, {events}, log); }

}  // namespace tolvane

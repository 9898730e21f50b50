#include "io/cls_dir_tree.h"

#include <new>

#include "core/call/light_frame.h"
#include "io/file_sys.h"

namespace tolvane {

constexpr size_t kBatchSize = 256;

ClsDirTree::ClsDirTree() { FileSys::getCurrentDir(m_baseDir); }
ClsDirTree* ClsDirTree::createNew() { return new (std::nothrow) ClsDirTree; }

void ClsDirTree::get_BaseDir(XString& out) {
  CritSecExitor lock(this);
  out.copyFromX(m_baseDir);
}

void ClsDirTree::put_BaseDir(const XString& path) {
  CritSecExitor lock(this);
  FileSys::getFullPath(path, m_baseDir);
  if (path.view().ends_with('/') && !m_baseDir.view().ends_with('/')) m_baseDir.appendUtf8("/");
}

bool ClsDirTree::advance() {
  while (m_walk && !(m_entry = m_walk->nextEntry()))
    if (!m_walk->nextDirectory()) m_walk.reset();
  if (m_entry && m_entry->isDirectory() && m_recurse) m_walk->enterLater(*m_entry);
  return m_entry;
}

bool ClsDirTree::BeginIterate() {
  MethodFrame frame(*this, "BeginIterate");
  frame.log.LogDataX("baseDir", m_baseDir);
  m_entry = nullptr;
  m_walk.emplace(m_baseDir.getUtf8(), kBatchSize);
  m_walk->nextDirectory();
  const bool listed = m_walk->couldList();
  if (!listed) frame.log.LogLastWindowsError();
  if (!advance() && listed) frame.log.LogError("The directory is empty.");
  return frame.done(m_entry != nullptr);
}

bool ClsDirTree::AdvancePosition() {
  LightFrame frame(*this, "AdvancePosition");
  return advance();
}

bool ClsDirTree::get_DoneIterating() {
  CritSecExitor lock(this);
  return !m_entry;
}

void ClsDirTree::get_FullPath(XString& out) {
  CritSecExitor lock(this);
  out.setFromUtf8(m_entry ? m_walk->fullPath(*m_entry).c_str() : "");
}

void ClsDirTree::get_RelativePath(XString& out) {
  CritSecExitor lock(this);
  out.setFromUtf8(m_entry ? m_walk->relativePath(*m_entry).c_str() : "");
}

bool ClsDirTree::get_IsDirectory() {
  CritSecExitor lock(this);
  return m_entry && m_entry->isDirectory();
}

int32_t ClsDirTree::get_FileSize32() {
  const int64_t size = get_FileSize64();
  return size <= INT32_MAX ? static_cast<int32_t>(size) : 0;
}

int64_t ClsDirTree::get_FileSize64() {
  CritSecExitor lock(this);
  return m_entry ? static_cast<int64_t>(m_entry->status.size) : 0;
}

}  // namespace tolvane

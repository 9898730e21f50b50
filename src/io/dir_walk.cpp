#include "io/dir_walk.h"

#include "io/file_sys.h"
#include "platform/system.h"

namespace tolvane {

static std::string lowerCase(std::string_view name) {
  XString text;
  text.setFromUtf8N(name.data(), name.size());
  text.toLowerCase();
  return std::string(text.view());
}

NamePattern::NamePattern(std::string_view pattern) : m_pattern(pattern.empty() ? "*" : lowerCase(pattern)) {
  if (m_pattern.ends_with("*.*")) m_pattern.resize(m_pattern.size() - 2);
}

bool NamePattern::matches(std::string_view anyCase) const {
  if (m_pattern == "*") return true;
  const std::string name = lowerCase(anyCase);
  const auto nextCharacter = [&](size_t i) {
    while ((name[++i] & 0xC0) == 0x80) {
    }
    return i;
  };
  // After a mismatch the last "*" takes one character more. Earlier ones never need to.
  size_t p = 0, n = 0, afterStar = std::string::npos, starEnd = 0;
  while (n < name.size()) {
    if (m_pattern[p] == '*') {
      afterStar = ++p;
      starEnd = n;
    } else if (p < m_pattern.size() && (m_pattern[p] == '?' || m_pattern[p] == name[n])) {  // a name can hold a NUL
      n = m_pattern[p++] == '?' ? nextCharacter(n) : n + 1;
    } else if (afterStar != std::string::npos) {
      p = afterStar;
      n = starEnd = nextCharacter(starEnd);
    } else {
      return false;
    }
  }
  return m_pattern.find_first_not_of('*', p) == std::string::npos;
}

DirectoryWalk::DirectoryWalk(const char* base, size_t batchSize) : m_batchSize(batchSize) {
  const std::string path = nativePath(base);
  m_baseLength = FileSys::joinName(path, "").size();
  FileStatus status;
  fileStatus(path.empty() ? "." : path.c_str(), status);
  m_pending.push_back({path, std::make_shared<Identity>(Identity{status.device, status.inode, nullptr})});
}

bool DirectoryWalk::nextDirectory() {
  m_handle.closeHandle();
  m_names.clear();
  m_batch.clear();
  m_nextName = m_nextEntry = 0;
  if (m_pending.empty()) return false;
  m_current = std::move(m_pending.front());
  m_pending.pop_front();
  TolvaneHandle opened(openDirectory(path().empty() ? "." : path().c_str()));
  m_handle.takeHandle(opened);
  m_listed = m_handle.isHandleOpen() && listDirectory(m_handle.descriptor(), m_names);
  return true;
}

void DirectoryWalk::readBatch() {
  m_batch.clear();
  m_nextEntry = 0;
  while (m_nextName < m_names.size() && m_batch.size() < m_batchSize) {
    Entry entry{std::move(m_names[m_nextName++].name), {}};
    if (!fileStatusAt(m_handle.descriptor(), entry.name.c_str(), entry.status)) continue;  // gone meanwhile
    if (entry.isDirectory()) entry.status.size = 0;
    if (entry.status.kind != FileKind::Other) m_batch.push_back(std::move(entry));
  }
}

const DirectoryWalk::Entry* DirectoryWalk::nextEntry() {
  if (m_nextEntry == m_batch.size()) readBatch();
  return m_batch.empty() ? nullptr : &m_batch[m_nextEntry++];
}

bool DirectoryWalk::leadsBack(const Entry& directory) const {
  for (const Identity* seen = m_current.identity.get(); seen; seen = seen->above.get())
    if (seen->device == directory.status.device && seen->inode == directory.status.inode) return true;
  if (!directory.status.isLink) return false;
  std::string here, target;  // a link can also lead above the base
  return resolvePath(path().empty() ? "." : path().c_str(), here) && resolvePath(fullPath(directory).c_str(), target) &&
         here.starts_with(FileSys::joinName(target, ""));
}

void DirectoryWalk::enterLater(const Entry& directory) {
  if (leadsBack(directory)) return;
  const Identity identity{directory.status.device, directory.status.inode, m_current.identity};
  m_pending.push_back({fullPath(directory), std::make_shared<Identity>(identity)});
}

std::string DirectoryWalk::fullPath(const Entry& entry) const { return FileSys::joinName(path(), entry.name); }
std::string DirectoryWalk::relativePath(const Entry& entry) const { return fullPath(entry).substr(m_baseLength); }

}  // namespace tolvane

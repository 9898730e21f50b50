// The filter of names that file transfers use.
#include "core/lists/pairs.h"
#include "core/string/cstring.h"

namespace tolvane {

FileMatchingSpec::FileMatchingSpec() {
  for (ExtPtrArraySb* list : {&m_files, &m_notFiles, &m_dirs, &m_notDirs}) list->ownsObjects = true;
}

void FileMatchingSpec::rebuildPatternLists() {
  auto rebuild = [](const XString& text, ExtPtrArraySb& list) {
    list.deleteAllSbs();
    text.getUtf8Sb().splitAndTrim(list, ';', true, true);
    for (int i = list.getSize() - 1; i >= 0; --i)  // a list of empty patterns would match nothing at all
      if (list.sbAt(i)->isEmpty()) TolvaneObject::deleteObject(list.removeAt(i));
  };
  rebuild(m_mustMatchFiles, m_files);
  rebuild(m_mustNotMatchFiles, m_notFiles);
  rebuild(m_mustMatchDirs, m_dirs);
  rebuild(m_mustNotMatchDirs, m_notDirs);
}

static bool isSkipped(const StringBuffer& name, const ExtPtrArraySb& must, const ExtPtrArraySb& mustNot) {
  return (must.getSize() > 0 && !matchesAnyPattern(name, must, false)) || matchesAnyPattern(name, mustNot, false);
}
bool FileMatchingSpec::skipFile(const StringBuffer& name) const { return isSkipped(name, m_files, m_notFiles); }
bool FileMatchingSpec::skipDirectory(const StringBuffer& name) const { return isSkipped(name, m_dirs, m_notDirs); }

void FileMatchingSpec::copyPatternsFrom(const FileMatchingSpec& other) {
  m_mustMatchFiles.copyFromX(other.m_mustMatchFiles);
  m_mustNotMatchFiles.copyFromX(other.m_mustNotMatchFiles);
  m_mustMatchDirs.copyFromX(other.m_mustMatchDirs);
  m_mustNotMatchDirs.copyFromX(other.m_mustNotMatchDirs);
}

}  // namespace tolvane

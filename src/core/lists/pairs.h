// Names with values, and the filter of names that file transfers use. One thread at a time may use an object.
#pragma once
#include <memory>

#include "core/lists/arrays.h"
#include "core/string/string_buffer.h"
#include "core/string/xstring.h"

namespace tolvane {

class StringPair : public TolvaneObject {
 public:
  StringPair() = default;
  StringPair(const char* key, const char* value);
  static StringPair* createNewObject(const char* key, const char* value);

  const char* getKey() const { return m_key ? m_key->getString() : ""; }
  const char* getValue() const { return m_value ? m_value->getString() : ""; }

 private:
  std::unique_ptr<StringBuffer> m_key, m_value;
};

// Parameters in their order. Names are case-sensitive and may occur more than once.
class _qxParamSet : public NonRefCountedObj, public TolvaneQSorter {
 public:
  _qxParamSet() { m_pairs.ownsObjects = true; }

  int getNumParams() const { return m_pairs.getSize(); }
  int indexOfName(const char* name) const;                                         // -1 when absent
  bool getParamByIndex(int index, StringBuffer& name, StringBuffer& value) const;  // these two append
  bool getParamValue(const char* name, StringBuffer& value) const;

  bool addParam(const char* name, const char* value, bool allowDuplicates);
  bool removeParam(const char* name, bool all);
  void clearAllParams() { m_pairs.deleteAll(); }
  bool copyFrom(const _qxParamSet& other);
  bool loadUrlEncodedPairs(const StringBuffer& query, bool lowerCaseNames);  // appends
  void sortByName(bool ascending);                                           // by bytes

  int qsortCompare(int mode, const void* a, const void* b) override;

 private:
  StringPair* pairAt(int index) const { return static_cast<StringPair*>(m_pairs.elementAt(index)); }
  ExtPtrArray m_pairs;
};

// Which files and directories a transfer takes: lists of patterns with "*", separated by ";", without regard to case.
class FileMatchingSpec {
 public:
  FileMatchingSpec();
  FileMatchingSpec(const FileMatchingSpec&) = delete;
  FileMatchingSpec& operator=(const FileMatchingSpec&) = delete;
  virtual ~FileMatchingSpec() = default;

  XString m_mustMatchFiles, m_mustNotMatchFiles, m_mustMatchDirs, m_mustNotMatchDirs;
  bool m_createAllLocalDirs = true;

  void rebuildPatternLists();  // after a change of the texts, before the first question
  bool skipFile(const StringBuffer& name) const;
  bool skipDirectory(const StringBuffer& name) const;
  void copyPatternsFrom(const FileMatchingSpec& other);  // the texts only

 private:
  ExtPtrArraySb m_files, m_notFiles, m_dirs, m_notDirs;
};

}  // namespace tolvane

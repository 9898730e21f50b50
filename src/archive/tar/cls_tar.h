// The public class Tar: writes files and trees into archives, plain or compressed, and lists, checks and extracts
// them. Any thread may call it.
#pragma once
#include "archive/tar/tar_write.h"
#include "core/call/cls_base.h"

namespace tolvane {

class DataSource;
class ProgressEvent;
struct UntarOptions;

class ClsTar : public ClsBase {
 public:
  ClsTar();
  static ClsTar* createNew();  // null when memory runs out

  // Which files are written, by their local paths, and which entries are extracted.
  void get_MustMatch(XString& out) { getText(m_mustMatch, out); }
  void put_MustMatch(const XString& text) { putText(m_mustMatch, text); }
  void get_MustNotMatch(XString& out) { getText(m_mustNotMatch, out); }
  void put_MustNotMatch(const XString& text) { putText(m_mustNotMatch, text); }
  bool get_MatchCaseSensitive() const { return m_matchCaseSensitive; }
  void put_MatchCaseSensitive(bool on) { m_matchCaseSensitive = on; }

  // ---- writing ----

  void get_WriteFormat(XString& out);
  void put_WriteFormat(const XString& name);                              // "gnu", "ustar" or "pax"
  void get_DirPrefix(XString& out) { getText(m_inputs.dirPrefix, out); }  // put before every name
  void put_DirPrefix(const XString& prefix);
  int32_t get_DirMode() const { return m_dirMode; }
  void put_DirMode(int32_t value) { m_dirMode = value; }
  int32_t get_FileMode() const { return m_fileMode; }
  void put_FileMode(int32_t value) { m_fileMode = value; }
  int32_t get_ScriptFileMode() const { return m_scriptFileMode; }  // for *.sh and the like
  void put_ScriptFileMode(int32_t value) { m_scriptFileMode = value; }
  int32_t get_UserId() const { return m_userId; }
  void put_UserId(int32_t value) { m_userId = value; }
  int32_t get_GroupId() const { return m_groupId; }
  void put_GroupId(int32_t value) { m_groupId = value; }
  void get_UserName(XString& out) { getText(m_userName, out); }
  void put_UserName(const XString& text) { putText(m_userName, text); }
  void get_GroupName(XString& out) { getText(m_groupName, out); }
  void put_GroupName(const XString& text) { putText(m_groupName, text); }
  int32_t get_NumDirRoots();

  // What is added stays for every later archive. Files are looked at only when one is written.
  bool AddFile(const XString& path);
  bool AddFile2(const XString& path, const XString& pathInTar);
  bool AddDirRoot(const XString& path);                          // what lies in the directory, without its name
  bool AddDirRoot2(const XString& prefix, const XString& path);  // the same, below the prefix
  bool GetDirRoot(int32_t index, XString& out);
  bool WriteTar(const XString& path, ProgressEvent* events);
  bool WriteTarGz(const XString& path, ProgressEvent* events);
  bool WriteTarBz2(const XString& path, ProgressEvent* events);
  bool CreateDeb(const XString& controlPath, const XString& dataPath, const XString& packagePath);

  // ---- reading ----

  void get_Charset(XString& out) { getText(m_charset, out); }  // of the names
  void put_Charset(const XString& text) { putText(m_charset, text); }
  void get_UntarFromDir(XString& out) { getText(m_untarFromDir, out); }  // where the entries go
  void put_UntarFromDir(const XString& text) { putText(m_untarFromDir, text); }
  bool get_NoAbsolutePaths() const { return m_noAbsolutePaths; }
  void put_NoAbsolutePaths(bool on) { m_noAbsolutePaths = on; }
  bool get_UntarDiscardPaths() const { return m_untarDiscardPaths; }
  void put_UntarDiscardPaths(bool on) { m_untarDiscardPaths = on; }
  bool get_SuppressOutput() const { return m_suppressOutput; }  // entries are only counted and listed
  void put_SuppressOutput(bool on) { m_suppressOutput = on; }
  bool get_UntarDebugLog() const { return m_untarDebugLog; }
  void put_UntarDebugLog(bool on) { m_untarDebugLog = on; }
  bool get_CaptureXmlListing() const { return m_captureXmlListing; }  // extracting fills XmlListing
  void put_CaptureXmlListing(bool on) { m_captureXmlListing = on; }
  int32_t get_UntarMaxCount() const { return m_untarMaxCount; }  // 0: all
  void put_UntarMaxCount(int32_t value) { m_untarMaxCount = value; }
  void get_XmlListing(XString& out) { getText(m_xmlListing, out); }
  void put_XmlListing(const XString& text) { putText(m_xmlListing, text); }

  int32_t Untar(const XString& path, ProgressEvent* events);  // the number of entries, or -1
  int32_t UntarFromMemory(const DataBuffer& archive, ProgressEvent* events);
  bool UntarGz(const XString& path, ProgressEvent* events);
  bool UntarBz2(const XString& path, ProgressEvent* events);
  bool UntarZ(const XString& path, ProgressEvent* events);
  bool UntarFirstMatchingToMemory(const DataBuffer& archive, const XString& pattern, DataBuffer& out);
  bool VerifyTar(const XString& path, ProgressEvent* events);
  bool ListXml(const XString& path, XString& out, ProgressEvent* events);

 private:
  void getText(const std::string& member, XString& out);
  void putText(std::string& member, const XString& text);
  TarFilter filter() const { return {m_mustMatch, m_mustNotMatch, m_matchCaseSensitive}; }
  UntarOptions untarOptions(const char* archivePath = "");

  bool addRoot(const char* prefix, const XString& path);
  bool write(const char* pathTag, const XString& path, TarCompression compression, ProgressEvent* events);
  bool readFile(const XString& path, ProgressEvent* events, auto read);
  bool streamFile(const XString& path, ProgressEvent* events, auto decode);
  int32_t untarFile(const XString& path, bool extract, ProgressEvent* events);
  int32_t _untar(DataSource& source, int64_t size, const UntarOptions& options, ProgressMonitor* monitor);

  TarInputs m_inputs;
  TarFormat m_format = TarFormat::Gnu;
  std::string m_mustMatch, m_mustNotMatch, m_userName, m_groupName;
  std::string m_charset = "utf-8", m_untarFromDir = ".", m_xmlListing;
  std::atomic<int32_t> m_dirMode{0755}, m_fileMode{0644}, m_scriptFileMode{0755}, m_userId{1000}, m_groupId{1000};
  std::atomic<int32_t> m_untarMaxCount{0};
  std::atomic<bool> m_matchCaseSensitive{false}, m_noAbsolutePaths{true}, m_untarDiscardPaths{false};
  std::atomic<bool> m_suppressOutput{false}, m_untarDebugLog{false}, m_captureXmlListing{false};
};

}  // namespace tolvane

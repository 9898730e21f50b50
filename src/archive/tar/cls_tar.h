// The public class Tar: writes files and trees into archives, plain or compressed, and lists, checks and extracts
// them. Any thread may call it.
#pragma once
#include "archive/tar/tar_write.h"
#include "core/call/cls_base.h"

namespace tolvane {

class DataSource;
class ProgressEvent;
struct UntarOptions;

/// Tar archives, also compressed ones: add files and folders, then `WriteTar`; or `Untar`.
/// - What was added stays for the next archive of the object. It is packed once, however often it was added.
/// - Of a link, what it leads to is packed, folders as well.
/// - Files and folders keep their access rights, as far as the umask lets them when they are extracted, and the owner can
///   always read and write them. `FileMode`, `DirMode` and `ScriptFileMode` set others for all that is packed.
/// - A link that is extracted becomes a copy of the file that it names. A symbolic one that names no file in the
///   archive is left out.
class ClsTar : public ClsBase {
 public:
  ClsTar();
  static ClsTar* createNew();  // null when memory runs out

  /// Only files that fit the pattern are written or extracted; empty: all.
  void get_MustMatch(XString& out) { getText(m_mustMatch, out); }
  void put_MustMatch(const XString& text) { putText(m_mustMatch, text); }
  /// Files that fit the pattern are neither written nor extracted.
  void get_MustNotMatch(XString& out) { getText(m_mustNotMatch, out); }
  void put_MustNotMatch(const XString& text) { putText(m_mustNotMatch, text); }
  /// `MustMatch` and `MustNotMatch` look at the letter case.
  bool get_MatchCaseSensitive() const { return m_matchCaseSensitive; }
  void put_MatchCaseSensitive(bool on) { m_matchCaseSensitive = on; }

  // ---- writing ----

  /// `gnu`, `ustar` or `pax`.
  void get_WriteFormat(XString& out);
  void put_WriteFormat(const XString& name);  // "gnu", "ustar" or "pax"
  /// Is put before every name but those of `AddFile2`.
  void get_DirPrefix(XString& out) { getText(m_inputs.dirPrefix, out); }
  void put_DirPrefix(const XString& prefix);
  /// The access rights of all folders, once it is set; else each has its own.
  int32_t get_DirMode() const { return modeOf(m_dirMode); }
  void put_DirMode(int32_t value) { m_dirMode = value & INT32_MAX; }
  /// The access rights of all files, once it is set; else each has its own.
  int32_t get_FileMode() const { return modeOf(m_fileMode); }
  void put_FileMode(int32_t value) { m_fileMode = value & INT32_MAX; }
  /// The access rights of all scripts such as `*.sh`, once it is set; else each has its own, and can be run.
  int32_t get_ScriptFileMode() const { return modeOf(m_scriptFileMode); }
  void put_ScriptFileMode(int32_t value) { m_scriptFileMode = value & INT32_MAX; }
  /// The number of the user that files belong to.
  int32_t get_UserId() const { return m_userId; }
  void put_UserId(uint32_t value) { m_userId = int32_t(value); }
  /// The number of the group that files belong to.
  int32_t get_GroupId() const { return m_groupId; }
  void put_GroupId(uint32_t value) { m_groupId = int32_t(value); }
  /// The name of the user that files belong to.
  void get_UserName(XString& out) { getText(m_userName, out); }
  void put_UserName(const XString& text) { putText(m_userName, text); }
  /// The name of the group that files belong to.
  void get_GroupName(XString& out) { getText(m_groupName, out); }
  void put_GroupName(const XString& text) { putText(m_groupName, text); }
  /// The number of folders that were added.
  int32_t get_NumDirRoots();

  // What is added stays for every later archive. Files are looked at only when one is written.
  /// Adds a file. It is read when an archive is written, and stays for later ones.
  bool AddFile(const XString& path);
  /// Adds a file under another path in the archive. One that ends in `/` is the folder for it.
  bool AddFile2(const XString& path, const XString& pathInTar);
  /// Adds what lies in a folder, without its name.
  bool AddDirRoot(const XString& path);
  /// Adds what lies in a folder, below another path in the archive.
  bool AddDirRoot2(const XString& prefix, const XString& path);
  /// A folder that was added, by its index.
  bool GetDirRoot(int32_t index, XString& out);
  /// Writes an archive.
  bool WriteTar(const XString& path, ProgressEvent* events);
  /// Writes an archive and compresses it by gzip.
  bool WriteTarGz(const XString& path, ProgressEvent* events);
  /// Writes an archive and compresses it by bzip2.
  bool WriteTarBz2(const XString& path, ProgressEvent* events);
  /// Makes a package for Debian from two archives, one with control files and one with data.
  bool CreateDeb(const XString& controlPath, const XString& dataPath, const XString& packagePath);

  // ---- reading ----

  /// The charset of names in archives that are read, `utf-8` at first. Those that are written have UTF-8.
  void get_Charset(XString& out) { getText(m_charset, out); }
  void put_Charset(const XString& text) { putText(m_charset, text); }
  /// The folder to extract into.
  void get_UntarFromDir(XString& out) { getText(m_untarFromDir, out); }
  void put_UntarFromDir(const XString& text) { putText(m_untarFromDir, text); }
  /// Extracts absolute paths below the folder, as at first.
  bool get_NoAbsolutePaths() const { return m_noAbsolutePaths; }
  void put_NoAbsolutePaths(bool on) { m_noAbsolutePaths = on; }
  /// Extracts all files into one folder, without theirs.
  bool get_UntarDiscardPaths() const { return m_untarDiscardPaths; }
  void put_UntarDiscardPaths(bool on) { m_untarDiscardPaths = on; }
  /// Extracting writes nothing: entries are only counted and listed.
  bool get_SuppressOutput() const { return m_suppressOutput; }
  void put_SuppressOutput(bool on) { m_suppressOutput = on; }
  /// The log names each entry.
  bool get_UntarDebugLog() const { return m_untarDebugLog; }
  void put_UntarDebugLog(bool on) { m_untarDebugLog = on; }
  /// Extracting fills `XmlListing`.
  bool get_CaptureXmlListing() const { return m_captureXmlListing; }
  void put_CaptureXmlListing(bool on) { m_captureXmlListing = on; }
  /// The most entries to extract; 0: all.
  int32_t get_UntarMaxCount() const { return m_untarMaxCount; }
  void put_UntarMaxCount(int32_t value) { m_untarMaxCount = value; }
  /// The entries that were extracted last, as XML, if `CaptureXmlListing` is on.
  void get_XmlListing(XString& out) { getText(m_xmlListing, out); }
  void put_XmlListing(const XString& text) { putText(m_xmlListing, text); }

  /// Extracts an archive and gives the number of entries, or -1.
  int32_t Untar(const XString& path, ProgressEvent* events);
  /// Extracts an archive in memory and gives the number of entries, or -1.
  int32_t UntarFromMemory(const DataBuffer& archive, ProgressEvent* events);
  /// Extracts an archive that gzip has compressed.
  bool UntarGz(const XString& path, ProgressEvent* events);
  /// Extracts an archive that bzip2 has compressed.
  bool UntarBz2(const XString& path, ProgressEvent* events);
  /// Extracts an archive that compress has compressed.
  bool UntarZ(const XString& path, ProgressEvent* events);
  /// The data of the first entry that fits the pattern.
  bool UntarFirstMatchingToMemory(const DataBuffer& archive, const XString& pattern, DataBuffer& out);
  /// Whether an archive is whole.
  bool VerifyTar(const XString& path, ProgressEvent* events);
  /// The entries of an archive as XML.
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
  // Those that were never set are stored as complements.
  static int32_t modeOf(int32_t stored) { return stored < 0 ? ~stored : stored; }
  std::atomic<int32_t> m_dirMode{~0755}, m_fileMode{~0644}, m_scriptFileMode{~0755};
  std::atomic<int32_t> m_userId{1000}, m_groupId{1000};
  std::atomic<int32_t> m_untarMaxCount{0};
  std::atomic<bool> m_matchCaseSensitive{false}, m_noAbsolutePaths{true}, m_untarDiscardPaths{false};
  std::atomic<bool> m_suppressOutput{false}, m_untarDebugLog{false}, m_captureXmlListing{false};
};

}  // namespace tolvane

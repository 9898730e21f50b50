// Zip: extracting into a folder, and questions about passwords.
#include "archive/zip/cls_zip.h"
#include "archive/zip/sfx_reader.h"
#include "archive/zip/zip_extract.h"
#include "archive/zip/zip_reader.h"
#include "core/string/text_view.h"

namespace tolvane {

int32_t ClsZip::unzipCommon(const char* method, const XString& directory, const ZipSelection& selection,
                            ProgressEvent* events) {
  MethodFrame frame(*this, method);
  if (events) {
    events->UnzipBegin();
    events->ProgressInfo("unzipBegin", "unzipBegin");
  }
  const auto settings = m_system->settings();
  frame.log.LogDataLong("oemCodePage", settings->nameCodePage);
  frame.log.LogDataX("unzipDir", directory);
  if (selection.pattern) frame.log.LogData("matchPattern", selection.pattern);
  frame.log.LogDataLong("onlyNewer", selection.onlyNewer);
  frame.log.LogDataLong("ignoreZipDirs", selection.withoutPaths);

  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale);
  ZipExtractor extractor(trimmedView(directory.view()), selection, *settings, progress.getPm(), frame.log);
  const bool ok = extractor.extractAll(m_system->entries());
  frame.log.LogDataLong("numUnzipped", extractor.numFiles());
  if (!ok) frame.log.LogError("Not all files extracted successfully.");
  if (events) {
    events->UnzipEnd();
    events->ProgressInfo("unzipEnd", "unzipEnd");
  }
  return frame.done(ok) ? extractor.numFiles() : -1;
}

int32_t ClsZip::Unzip(const XString& directory, ProgressEvent* events) {
  return unzipCommon("Unzip", directory, {}, events);
}

int32_t ClsZip::UnzipInto(const XString& directory, ProgressEvent* events) {
  return unzipCommon("UnzipInto", directory, {.withoutPaths = true}, events);
}

int32_t ClsZip::UnzipMatching(const XString& directory, const XString& pattern, bool, ProgressEvent* events) {
  return unzipCommon("UnzipMatching", directory, {.pattern = pattern.getUtf8()}, events);
}

int32_t ClsZip::UnzipMatchingInto(const XString& directory, const XString& pattern, bool, ProgressEvent* events) {
  return unzipCommon("UnzipMatchingInto", directory, {.pattern = pattern.getUtf8(), .withoutPaths = true}, events);
}

int32_t ClsZip::UnzipNewer(const XString& directory, ProgressEvent* events) {
  return unzipCommon("UnzipNewer", directory, {.onlyNewer = true}, events);
}

bool ClsZip::Extract(const XString& directory, ProgressEvent* events) {
  return unzipCommon("Extract", directory, {}, events) >= 0;
}

bool ClsZip::ExtractInto(const XString& directory, ProgressEvent* events) {
  return unzipCommon("ExtractInto", directory, {.withoutPaths = true}, events) >= 0;
}

bool ClsZip::ExtractMatching(const XString& directory, const XString& pattern, ProgressEvent* events) {
  return unzipCommon("ExtractMatching", directory, {.pattern = pattern.getUtf8()}, events) >= 0;
}

bool ClsZip::ExtractNewer(const XString& directory, ProgressEvent* events) {
  return unzipCommon("ExtractNewer", directory, {.onlyNewer = true}, events) >= 0;
}

bool ClsZip::ExtractExe(const XString& exePath, const XString& directory, ProgressEvent* events) {
  MethodFrame frame(*this, "ExtractExe");
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale);
  return frame.done(extractExe(exePath, directory.view(), m_system->settings()->decryptPassword->view(),
                               progress.getPm(), frame.log));
}

bool ClsZip::VerifyPassword() {
  MethodFrame frame(*this, "VerifyPassword");
  frame.quiet();
  frame.log.LogDataInt64("NumEntries", m_system->getEntryCount());
  for (const ZipEntryPtr& entry : m_system->entries()) {
    if (!entry->asMapped()) continue;
    const zip::Header header = entry->asMapped()->header();
    if (header.compressedSize == 0 || !(header.hasZipCrypto() || header.aes())) continue;
    const auto settings = m_system->settings();
    ZipEntryReader reader(*entry, *settings, nullptr, frame.log);
    _qxOutput nowhere;  // one wrong password in 256 passes the traditional check, but gives no right data
    const bool valid = header.aes() ? reader.open() : reader.inflateToOutput(nowhere);
    if (valid && header.size == 0 && !header.aes()) continue;  // there was no data to tell
    frame.log.LogInfo(valid ? "Password is valid" : "Password is NOT valid.");
    return valid;
  }
  return true;
}

bool ClsZip::IsPasswordProtected(const XString& path) {
  MethodFrame frame(*this, "IsPasswordProtected");
  ZipSystem other;
  if (!other.openZip(path.getUtf8(), frame.log)) return false;
  frame.quiet();
  const bool isProtected = other.settings()->encryption == kZipTraditional;
  frame.log.LogDataLong("passwordProtected", isProtected);
  return isProtected;
}

}  // namespace tolvane

// Answers that go into files and other objects.
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/hash/hash_registry.h"
#include "http/client/cls_http_frame.h"
#include "http/client/http_body_text.h"
#include "http/client/http_client.h"
#include "io/file_sys.h"
#include "platform/system.h"
#include "text/charset.h"
#include "text/encoding_mode.h"

namespace tolvane {

// Who goes on from the end of a whole file is told that there is nothing more.
static bool wasWhole(const HttpResult& result, int64_t size, LogBase& log) {
  const HttpResponseHeader& answer = result.m_responseHeader;
  if (answer.getStatusCode() != 416 || !answer.hasFieldWithValue("Content-Range", "bytes */" + std::to_string(size)))
    return false;
  log.LogInfo("Nothing was missing.");
  return true;
}

// From 300 on, what has come is a page about the file at most.
static bool hasSentFile(const HttpResult& result, LogBase& log) {
  // 206 passes like 200, so the rest of a file counts as a file; 304 and 404 are refused.
  const int32_t status = result.m_responseHeader.getStatusCode();
  return status < 300 || refuse("The server has sent no file.", "responseStatus", status, log);
}

// ---- Files ----

bool ClsHttp::downloadFile(const char* method, HttpFileMode mode, const XString& url, const XString& path,
                           ProgressEvent* events) {
  // Shared by the three public methods below, which differ in the mode and in the name shown in
  // the log. If the frame has not begun, nothing is requested.
  HttpFrame frame(*this, method, events);
  return frame.done(frame.begun() && downloadTo(url, path, mode, frame.sp, frame.log));
}

bool ClsHttp::downloadTo(const XString& url, const XString& path, HttpFileMode mode, SocketParams& sp, LogBase& log) {
  XString folder;
  FileSys::getCurrentDir(folder);
  logMasked(log, "url", url.view());
  log.LogDataX("toLocalPath", path);
  log.LogDataX("currentWorkingDir", folder);
  log.LogDataX("sessionLogFilename", m_pool.m_sessionLogPath);
  const int64_t start = monotonicMs();
  UrlObject parts;
  DataBuffer errorPage;
  if (!loadUrl(url, parts, log)) return false;
  const bool ok = HttpClient(*this, m_lastResult, sp, log).httpDownload(parts, path, mode, errorPage);
  // Before the check of ok, so that a script can read the server's error page after a failed call
  // too.
  keepResponseBody(m_lastResult, errorPage);
  log.LogDataInt64("totalElapsedMs", monotonicMs() - start);
  if (!ok) return false;
  if (sp.m_monitor) sp.m_monitor->consumeRemaining(log);
  log.LogDataInt64("ContentLength", m_lastResult.m_responseHeader.getContentLength());
  // Has to come before hasSentFile, which would refuse the 416. It applies to Resume alone: for
  // the other modes a 416 is a plain failure. The size is that of the local file after the
  // request.
  if (bool found = false; mode == HttpFileMode::Resume &&
                          wasWhole(m_lastResult, FileSys::fileSizeUtf8_64(path.getUtf8(), &log, found), log))
    return true;
  return hasSentFile(m_lastResult, log);
}

bool ClsHttp::Download(const XString& url, const XString& path, ProgressEvent* events) {
  return downloadFile("Download", HttpFileMode::Replace, url, path, events);
}

bool ClsHttp::DownloadAppend(const XString& url, const XString& path, ProgressEvent* events) {
  return downloadFile("DownloadAppend", HttpFileMode::Append, url, path, events);
}

bool ClsHttp::ResumeDownload(const XString& url, const XString& path, ProgressEvent* events) {
  return downloadFile("ResumeDownload", HttpFileMode::Resume, url, path, events);
}

// ---- Objects ----

bool ClsHttp::DownloadBd(const XString& url, ClsBinData* out, ProgressEvent* events) {
  HttpFrame frame(*this, "DownloadBd", events);
  if (!frame.begun() || !checkObjectArg(out, frame.log)) return false;
  return frame.done(downloadToMemory(url, false, *out, frame.sp, frame.log));
}

bool ClsHttp::ResumeDownloadBd(const XString& url, ClsBinData* out, ProgressEvent* events) {
  HttpFrame frame(*this, "ResumeDownloadBd", events);
  if (!frame.begun() || !checkObjectArg(out, frame.log)) return false;
  return frame.done(downloadToMemory(url, true, *out, frame.sp, frame.log));
}

// What has come of a file that breaks off stays, unpacked: the next call may go on from there.
bool ClsHttp::downloadToMemory(const XString& url, bool resumes, ClsBinData& out, SocketParams& sp, LogBase& log) {
  // Carries on from the end of out if resumes is set, and starts at 0 otherwise. m_control.m_begun
  // remembers by URL what an earlier call has left behind, so that a later one can tell whether
  // its bytes still belong to the same file.
  UrlObject parts;
  if (!loadUrl(url, parts, log)) return false;
  const std::string name(parts.m_url.view());
  std::optional<BegunDownload> begun;
  int64_t size = resumes ? out.get_NumBytes() : 0;
  // A record counts only if its size is what out holds now. If 5000 bytes were noted and the
  // script has since cut the object to 4000, the record says nothing about these bytes and is
  // passed over.
  if (const auto known = m_control.m_begun.find(name); known != m_control.m_begun.end() && known->second.size == size) {
    begun = known->second;
    // What is there is an error page, or there is no version to compare with the server's, so the
    // file is fetched from the start.
    if (begun->isOther || begun->version.empty()) size = 0;
  }
  DataBuffer bytes;
  // Set by resumeRequest: true if the bytes continue what out has, false if they are to replace
  // it.
  bool goesOn = false;
  const bool received =
      HttpClient(*this, m_lastResult, sp, log).resumeRequest(parts, size, begun ? &*begun : nullptr, bytes, goesOn);
  const HttpResponseHeader& answer = m_lastResult.m_responseHeader;
  const int32_t status = answer.getStatusCode();
  // Leaves both out and the record as they are, since nothing new has come.
  if (received && wasWhole(m_lastResult, size, log)) return true;
  if (received && sp.m_monitor) sp.m_monitor->consumeRemaining(log);
  // Done before the bytes are unpacked or handed over to out.
  keepResponseBody(m_lastResult, bytes);
  const bool isPartOfIt = status >= 200 && status < 300;
  // An error page must neither replace nor extend the part already fetched. Returning here, after
  // a 503 for instance, keeps out and the record intact for another try. A plain download goes on
  // and does put the page into out.
  if (!isPartOfIt && resumes) {
    log.LogDataLong("responseStatus", status);
    return false;
  }
  if (!received) unpackBeginning(answer, bytes, log);
  // Also reached when the transfer broke off; that is how the beginning gets into out.
  const bool taken = goesOn ? out.AppendBinary(bytes) : out.takeBytes(bytes);
  BegunDownload now = HttpClient::begunBy(answer, false);
  // Marks an error page left by a plain download, so that a later resume starts at 0 and doesn't
  // append to it.
  now.isOther = !isPartOfIt;
  // Taken after the bytes are in, as the total: 4000 bytes with 1000 appended give 5000, the
  // number that the next call compares with its own size.
  now.size = out.get_NumBytes();
  m_control.rememberDownload(name, std::move(now));
  // Can be false although out has grown and the record is updated, namely when the transfer broke
  // off.
  return received && taken && hasSentFile(m_lastResult, log);
}

bool ClsHttp::DownloadSb(const XString& url, const XString& charset, ClsStringBuilder* out, ProgressEvent* events) {
  HttpFrame frame(*this, "DownloadSb", events);
  DataBuffer bytes;
  // The status is checked before any text is made, so an error page never reaches out.
  if (!frame.begun() || !checkObjectArg(out, frame.log) || !quickBytes(url, bytes, frame.sp, frame.log) ||
      !hasSentFile(m_lastResult, frame.log))
    return false;
  XString text;
  if (charset.isEmpty()) {  // as the server says
    // This path unpacks inside takeBodyText; the one for a given charset has to do it by itself.
    // Both append to out, so earlier text stays.
    takeBodyText(bytes, text, frame.log);
    return frame.done(out->Append(text));
  }
  unpackGzipFile(m_lastResult.m_responseHeader, uint64_t(m_control.m_maxResponseSize), bytes, frame.log);
  // Code page 0 means that the name is unknown. Then no conversion is tried, and the call ends
  // with the errors below.
  const bool isKnown = codePageFromName(charset.getUtf8()) != 0;
  if (isKnown && appendBytesInCharsetName(charset, bytes, text, frame.log)) return frame.done(out->Append(text));
  frame.log.LogError("The file downloaded successfully, but..");
  frame.log.LogError("Failed to convert downloaded file from specified charset.");
  frame.log.LogDataX("charset", charset);
  return false;
}

bool ClsHttp::DownloadHash(const XString& url, const XString& hashAlgorithm, const XString& encoding, XString& out,
                           ProgressEvent* events) {
  HttpFrame frame(*this, "DownloadHash", events);
  // Before anything can fail, so that no digest of an earlier call is left in out.
  out.clear();
  frame.log.LogDataX("hashAlg", hashAlgorithm);
  frame.log.LogDataX("encoding", encoding);
  DataBuffer bytes, digest;
  const NamedAlgorithm hashId = hashIdFromLooseName(hashAlgorithm.getUtf8());
  // The order saves work: a wrong algorithm name is refused before the download starts, and an
  // error page is never hashed.
  if (!frame.begun() || !checkHashName(hashId, frame.log) || !quickBytes(url, bytes, frame.sp, frame.log) ||
      !hasSentFile(m_lastResult, frame.log))
    return false;
  // The digest is taken over the bytes as quickBytes delivers them; no unpacking or charset
  // conversion happens here.
  hashBytesToDb(bytes.getData(), bytes.getSize(), hashId, digest);
  const std::string name(trimmedView(encoding.view()));
  return frame.done(encodeByEncodingMode(encodingModeFromName(name.c_str()), digest.getData(), digest.getSize(),
                                         out.getUtf8Sb_rw(), frame.log));
}

}  // namespace tolvane

// Answers that go into files and other objects.
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/hash/hash_registry.h"
#include "http/client/cls_http_frame.h"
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

// ---- Files ----

bool ClsHttp::downloadFile(const char* method, HttpFileMode mode, const XString& url, const XString& path,
                           ProgressEvent* events) {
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
  clearLastResult();
  const int64_t start = monotonicMs();
  UrlObject parts;
  int64_t bytesAdded = 0;
  if (!loadUrl(url, parts, sp, log)) return false;
  const bool ok = HttpClient(*this, m_lastResult, sp, log).httpDownload(parts, path, mode, bytesAdded);
  log.LogDataInt64("totalElapsedMs", monotonicMs() - start);
  if (!ok) return false;
  if (sp.m_monitor) sp.m_monitor->consumeRemaining(log);
  log.LogDataInt64("ContentLength", m_lastResult.m_responseHeader.getContentLength());
  if (bool found = false; mode == HttpFileMode::Resume &&
                          wasWhole(m_lastResult, FileSys::fileSizeUtf8_64(path.getUtf8(), &log, found), log))
    return true;
  return isStatusBelow400(m_lastResult, log);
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
  DataBuffer bytes;
  const bool ok = quickBytes(url, bytes, frame.sp, frame.log);
  return frame.done(out->takeBytes(bytes) && ok);
}

bool ClsHttp::ResumeDownloadBd(const XString& url, ClsBinData* out, ProgressEvent* events) {
  HttpFrame frame(*this, "ResumeDownloadBd", events);
  if (!frame.begun() || !checkObjectArg(out, frame.log)) return false;
  struct OfThisCall {
    int64_t& offset;
    ~OfThisCall() { offset = 0; }
  } const resumed{m_control.m_resumePoint};
  resumed.offset = out->get_NumBytes();
  if (resumed.offset != 0) frame.log.LogDataInt64("resumePoint", resumed.offset);
  DataBuffer bytes;
  if (!quickRequestDb("GET", url, m_lastResult, bytes, frame.sp, frame.log)) return false;
  if (wasWhole(m_lastResult, resumed.offset, frame.log)) return frame.done(true);
  const int32_t status = m_lastResult.m_responseHeader.getStatusCode();
  if (status < 200 || status > 299) {
    frame.log.LogDataLong("responseStatus", status);
    return false;
  }
  if (status == 206) return frame.done(out->AppendBinary(bytes));
  if (resumed.offset != 0) frame.log.LogInfo("The server has sent everything again.");
  return frame.done(out->takeBytes(bytes));
}

bool ClsHttp::DownloadSb(const XString& url, const XString& charset, ClsStringBuilder* out, ProgressEvent* events) {
  HttpFrame frame(*this, "DownloadSb", events);
  DataBuffer bytes;
  if (!frame.begun() || !checkObjectArg(out, frame.log) || !quickBytes(url, bytes, frame.sp, frame.log)) return false;
  XString text;
  const bool isKnown = charset.isEmpty() || codePageFromName(charset.getUtf8()) != 0;
  if (isKnown && appendBytesInCharsetName(charset, bytes, text, frame.log)) return frame.done(out->Append(text));
  frame.log.LogError("The file downloaded successfully, but..");
  frame.log.LogError("Failed to convert downloaded file from specified charset.");
  frame.log.LogDataX("charset", charset);
  return false;
}

bool ClsHttp::DownloadHash(const XString& url, const XString& hashAlgorithm, const XString& encoding, XString& out,
                           ProgressEvent* events) {
  HttpFrame frame(*this, "DownloadHash", events);
  out.clear();
  frame.log.LogDataX("hashAlg", hashAlgorithm);
  frame.log.LogDataX("encoding", encoding);
  DataBuffer bytes, digest;
  if (!frame.begun() || !quickBytes(url, bytes, frame.sp, frame.log)) return false;
  hashBytesToDb(bytes.getData(), bytes.getSize(), hashIdFromLooseName(hashAlgorithm.getUtf8()), digest);
  const std::string name(trimmedView(encoding.view()));
  return frame.done(encodeByEncodingMode(encodingModeFromName(name.c_str()), digest.getData(), digest.getSize(),
                                         out.getUtf8Sb_rw(), frame.log));
}

}  // namespace tolvane

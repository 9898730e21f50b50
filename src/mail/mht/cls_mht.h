// The public class Mht: saves web pages, local HTML files and HTML texts with all that they show, as a web archive
// (MHT) or as an e-mail that is still to be sent (EML), and unpacks archives into files. Any thread may call it; its
// conversions go one after the other.
//
// The engines are Mhtml (mhtml.h) and MhtmlUnpack (mht_unpack.h).
#pragma once
#include <string>

#include "http/client/cls_http_base.h"
#include "mail/mht/mhtml.h"

namespace tolvane {

class ProgressEvent;

/// Saves web pages with all that they show as one file: a web archive (MHT) or an e-mail (EML). A page is a URL or a
/// path.
class ClsMht : public _clsHttp {
 public:
  static ClsMht* createNew() { return new ClsMht; }

  // ---- What becomes of a page ----

  /// Pictures go into the archive, as at first.
  bool get_EmbedImages() { return read(m_options.embedImages); }
  void put_EmbedImages(bool embed) { write(m_options.embedImages, embed); }
  /// Only what lies on this machine goes into the archive.
  bool get_EmbedLocalOnly() { return read(m_options.embedLocalOnly); }
  void put_EmbedLocalOnly(bool localOnly) { write(m_options.embedLocalOnly, localOnly); }
  /// Leaves out scripts.
  bool get_NoScripts() { return read(m_options.noScripts); }
  void put_NoScripts(bool drop) { write(m_options.noScripts, drop); }
  /// Scripts go into the archive, as at first.
  bool get_PreferMHTScripts() { return read(m_options.preferMhtScripts); }
  void put_PreferMHTScripts(bool prefer) { write(m_options.preferMhtScripts, prefer); }
  /// The page names its pictures by ids, for mail programs.
  bool get_UseCids() { return read(m_options.useCids); }
  void put_UseCids(bool use) { write(m_options.useCids, use); }
  /// Parts have file names, as at first.
  bool get_UseFilename() { return read(m_options.useFilename); }
  void put_UseFilename(bool use) { write(m_options.useFilename, use); }
  /// Parts are marked as shown in the text, as at first.
  bool get_UseInline() { return read(m_options.useInline); }
  void put_UseInline(bool use) { write(m_options.useInline, use); }
  /// The log tells how the HTML was cleaned.
  bool get_DebugTagCleaning() { return read(m_options.debugTagCleaning); }
  void put_DebugTagCleaning(bool log) { write(m_options.debugTagCleaning, log); }
  /// A file for the HTML before it is changed.
  void get_DebugHtmlBefore(XString& out) { read(m_options.debugHtmlBefore, out); }
  void put_DebugHtmlBefore(const XString& path) { write(m_options.debugHtmlBefore, path); }
  /// A file for the HTML after it was changed.
  void get_DebugHtmlAfter(XString& out) { read(m_options.debugHtmlAfter, out); }
  void put_DebugHtmlAfter(const XString& path) { write(m_options.debugHtmlAfter, path); }
  /// Adds a style sheet to pages.
  void AddExternalStyleSheet(const XString& url);
  /// Pictures whose URL fits the pattern stay out.
  void ExcludeImagesMatching(const XString& pattern);
  /// Puts some settings back.
  void RestoreDefaults();  // of some

  // ---- How pages are fetched ----

  /// Where relative links of HTML texts lead to.
  void get_BaseUrl(XString& out) { read(m_baseUrl, out); }
  void put_BaseUrl(const XString& url);  // without its query
  /// Logs in by NTLM.
  bool get_NtlmAuth();
  void put_NtlmAuth(bool use);
  /// The HTTP proxy, such as `proxy:8080`.
  void get_Proxy(XString& out) { read(m_proxy, out); }
  void put_Proxy(const XString& hostAndPort);
  /// Caches responses although the server wants to be asked each time.
  bool get_IgnoreMustRevalidate() { return read(m_control.m_cacheControl.m_ignoreMustRevalidate); }
  void put_IgnoreMustRevalidate(bool ignore) { write(m_control.m_cacheControl.m_ignoreMustRevalidate, ignore); }
  /// Caches responses although the server forbids it.
  bool get_IgnoreNoCache() { return read(m_control.m_cacheControl.m_ignoreNoCache); }
  void put_IgnoreNoCache(bool ignore) { write(m_control.m_cacheControl.m_ignoreNoCache, ignore); }
  /// Sets a header field of requests.
  void AddCustomHeader(const XString& name, const XString& value);
  /// Removes a header field of requests.
  void RemoveCustomHeader(const XString& name);
  /// Removes all header fields of requests, also those that were there at first.
  void ClearCustomHeaders();

  // ---- Conversions. A page is a URL or a path ----

  /// A page as a web archive.
  bool GetMHT(const XString& page, XString& out, ProgressEvent* events);
  /// A page as an e-mail.
  bool GetEML(const XString& page, XString& out, ProgressEvent* events);
  /// Saves a page to a file, as a web archive.
  bool GetAndSaveMHT(const XString& page, const XString& path, ProgressEvent* events);
  /// Saves a page to a file, as an e-mail.
  bool GetAndSaveEML(const XString& page, const XString& path, ProgressEvent* events);
  /// Saves a page into a Zip archive, as a web archive.
  bool GetAndZipMHT(const XString& page, const XString& entryName, const XString& zipPath, ProgressEvent* events);
  /// Saves a page into a Zip archive, as an e-mail.
  bool GetAndZipEML(const XString& page, const XString& entryName, const XString& zipPath, ProgressEvent* events);
  /// HTML text as a web archive.
  bool HtmlToMHT(const XString& html, XString& out, ProgressEvent* events);
  /// HTML text as an e-mail.
  bool HtmlToEML(const XString& html, XString& out, ProgressEvent* events);
  /// Saves HTML text to a file, as a web archive.
  bool HtmlToMHTFile(const XString& html, const XString& path, ProgressEvent* events);
  /// Saves HTML text to a file, as an e-mail.
  bool HtmlToEMLFile(const XString& html, const XString& path, ProgressEvent* events);

  // ---- Archives into files ----

  /// Unpacking leaves the HTML as it is.
  bool get_UnpackDirect() { return read(m_unpackDirect); }
  void put_UnpackDirect(bool direct) { write(m_unpackDirect, direct); }
  /// HTML that was unpacked names its parts by relative paths, as at first.
  bool get_UnpackUseRelPaths() { return read(m_unpackUseRelPaths); }
  void put_UnpackUseRelPaths(bool relative) { write(m_unpackUseRelPaths, relative); }
  /// Writes the HTML of an archive to a file, and its parts into a folder.
  bool UnpackMHT(const XString& path, const XString& unpackDir, const XString& htmlFilename, const XString& partsDir);
  /// Writes the HTML of an archive that is given as text to a file, and its parts into a folder.
  bool UnpackMHTString(const XString& mht, const XString& unpackDir, const XString& htmlFilename,
                       const XString& partsDir);

  void releaseResources() override;

 private:
  using _clsHttp::read;
  using _clsHttp::write;
  ClsMht();

  void read(const std::string& member, XString& out);
  void write(std::string& member, const XString& value);
  void logSettings(LogBase& log);
  bool convertPage(const XString& page, Mhtml::Form form, StringBuffer& out, SocketParams& sp, LogBase& log);
  bool getText(const char* method, Mhtml::Form form, const XString& page, XString& out, ProgressEvent* events);
  bool getAndSave(const char* method, Mhtml::Form form, const XString& page, const XString& path,
                  ProgressEvent* events);
  bool getAndZip(const char* method, Mhtml::Form form, const XString& page, const XString& entryName,
                 const XString& zipPath, ProgressEvent* events);
  bool htmlTo(const char* method, Mhtml::Form form, const XString& html, XString* text, const XString* path,
              ProgressEvent* events);
  bool unpack(const XString* path, const XString* text, const XString& unpackDir, const XString& htmlFilename,
              const XString& partsDir, LogBase& log);

  MhtOptions m_options;
  std::string m_baseUrl, m_proxy;
  bool m_unpackDirect = false, m_unpackUseRelPaths = true;
};

}  // namespace tolvane

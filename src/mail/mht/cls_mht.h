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

class ClsMht : public _clsHttp {
 public:
  static ClsMht* createNew() { return new ClsMht; }

  // ---- What becomes of a page ----

  bool get_EmbedImages() { return read(m_options.embedImages); }
  void put_EmbedImages(bool embed) { write(m_options.embedImages, embed); }
  bool get_EmbedLocalOnly() { return read(m_options.embedLocalOnly); }
  void put_EmbedLocalOnly(bool localOnly) { write(m_options.embedLocalOnly, localOnly); }
  bool get_NoScripts() { return read(m_options.noScripts); }
  void put_NoScripts(bool drop) { write(m_options.noScripts, drop); }
  bool get_PreferMHTScripts() { return read(m_options.preferMhtScripts); }
  void put_PreferMHTScripts(bool prefer) { write(m_options.preferMhtScripts, prefer); }
  bool get_UseCids() { return read(m_options.useCids); }
  void put_UseCids(bool use) { write(m_options.useCids, use); }
  bool get_UseFilename() { return read(m_options.useFilename); }
  void put_UseFilename(bool use) { write(m_options.useFilename, use); }
  bool get_UseInline() { return read(m_options.useInline); }
  void put_UseInline(bool use) { write(m_options.useInline, use); }
  bool get_DebugTagCleaning() { return read(m_options.debugTagCleaning); }
  void put_DebugTagCleaning(bool log) { write(m_options.debugTagCleaning, log); }
  void get_DebugHtmlBefore(XString& out) { read(m_options.debugHtmlBefore, out); }
  void put_DebugHtmlBefore(const XString& path) { write(m_options.debugHtmlBefore, path); }
  void get_DebugHtmlAfter(XString& out) { read(m_options.debugHtmlAfter, out); }
  void put_DebugHtmlAfter(const XString& path) { write(m_options.debugHtmlAfter, path); }
  void AddExternalStyleSheet(const XString& url);
  void ExcludeImagesMatching(const XString& pattern);  // or all that hold the text
  void RestoreDefaults();                              // of some

  // ---- How pages are fetched ----

  void get_BaseUrl(XString& out) { read(m_baseUrl, out); }
  void put_BaseUrl(const XString& url);  // without its query
  bool get_NtlmAuth();
  void put_NtlmAuth(bool use);
  void get_Proxy(XString& out) { read(m_proxy, out); }
  void put_Proxy(const XString& hostAndPort);
  bool get_IgnoreMustRevalidate() { return read(m_control.m_cacheControl.m_ignoreMustRevalidate); }
  void put_IgnoreMustRevalidate(bool ignore) { write(m_control.m_cacheControl.m_ignoreMustRevalidate, ignore); }
  bool get_IgnoreNoCache() { return read(m_control.m_cacheControl.m_ignoreNoCache); }
  void put_IgnoreNoCache(bool ignore) { write(m_control.m_cacheControl.m_ignoreNoCache, ignore); }
  void AddCustomHeader(const XString& name, const XString& value);
  void RemoveCustomHeader(const XString& name);
  void ClearCustomHeaders();  // also those that every request has

  // ---- Conversions. A page is a URL or a path ----

  bool GetMHT(const XString& page, XString& out, ProgressEvent* events);
  bool GetEML(const XString& page, XString& out, ProgressEvent* events);
  bool GetAndSaveMHT(const XString& page, const XString& path, ProgressEvent* events);
  bool GetAndSaveEML(const XString& page, const XString& path, ProgressEvent* events);
  bool GetAndZipMHT(const XString& page, const XString& entryName, const XString& zipPath, ProgressEvent* events);
  bool GetAndZipEML(const XString& page, const XString& entryName, const XString& zipPath, ProgressEvent* events);
  bool HtmlToMHT(const XString& html, XString& out, ProgressEvent* events);
  bool HtmlToEML(const XString& html, XString& out, ProgressEvent* events);
  bool HtmlToMHTFile(const XString& html, const XString& path, ProgressEvent* events);
  bool HtmlToEMLFile(const XString& html, const XString& path, ProgressEvent* events);

  // ---- Archives into files ----

  bool get_UnpackDirect() { return read(m_unpackDirect); }
  void put_UnpackDirect(bool direct) { write(m_unpackDirect, direct); }
  bool get_UnpackUseRelPaths() { return read(m_unpackUseRelPaths); }
  void put_UnpackUseRelPaths(bool relative) { write(m_unpackUseRelPaths, relative); }
  // A text of more than 512 bytes is the archive itself, not its path.
  bool UnpackMHT(const XString& path, const XString& unpackDir, const XString& htmlFilename, const XString& partsDir);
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

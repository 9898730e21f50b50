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

/// Saves web pages, local HTML files and HTML texts with all that they show, as a web archive (MHT) or as an e-mail
/// that is still to be sent (EML), and unpacks archives into files.
class ClsMht : public _clsHttp {
 public:
  static ClsMht* createNew() { return new ClsMht; }

  // ---- What becomes of a page ----

  /// Whether pictures come along. Otherwise pages refer to them where they are.
  bool get_EmbedImages() { return read(m_options.embedImages); }
  void put_EmbedImages(bool embed) { write(m_options.embedImages, embed); }
  /// Only pictures from files come along, not those from the web.
  bool get_EmbedLocalOnly() { return read(m_options.embedLocalOnly); }
  void put_EmbedLocalOnly(bool localOnly) { write(m_options.embedLocalOnly, localOnly); }
  /// Leaves all scripts out.
  bool get_NoScripts() { return read(m_options.noScripts); }
  void put_NoScripts(bool drop) { write(m_options.noScripts, drop); }
  /// When false, archives leave the scripts out of pages that have something to show without them (`<noscript>`).
  bool get_PreferMHTScripts() { return read(m_options.preferMhtScripts); }
  void put_PreferMHTScripts(bool prefer) { write(m_options.preferMhtScripts, prefer); }
  /// The page refers to its parts by Content-ID, not by their URLs. Browsers need that to show local pages.
  bool get_UseCids() { return read(m_options.useCids); }
  void put_UseCids(bool use) { write(m_options.useCids, use); }
  /// Parts carry the names of their files.
  bool get_UseFilename() { return read(m_options.useFilename); }
  void put_UseFilename(bool use) { write(m_options.useFilename, use); }
  /// Parts are marked as content of the page, not as attachments.
  bool get_UseInline() { return read(m_options.useInline); }
  void put_UseInline(bool use) { write(m_options.useInline, use); }
  /// The log names each tag that changes.
  bool get_DebugTagCleaning() { return read(m_options.debugTagCleaning); }
  void put_DebugTagCleaning(bool log) { write(m_options.debugTagCleaning, log); }
  /// A file that gets each page as it was.
  void get_DebugHtmlBefore(XString& out) { read(m_options.debugHtmlBefore, out); }
  void put_DebugHtmlBefore(const XString& path) { write(m_options.debugHtmlBefore, path); }
  /// A file that gets each page as it is in the message. Its frames go into the current directory.
  void get_DebugHtmlAfter(XString& out) { read(m_options.debugHtmlAfter, out); }
  void put_DebugHtmlAfter(const XString& path) { write(m_options.debugHtmlAfter, path); }
  /// Adds a style sheet, a URL or a path, to the head of each page.
  void AddExternalStyleSheet(const XString& url);
  /// Leaves out whatever has a URL that matches the pattern, with `*` for any characters, or contains it.
  void ExcludeImagesMatching(const XString& pattern);
  /// Forgets added style sheets and patterns, and resets `PreferMHTScripts`, `NoScripts`, `EmbedLocalOnly` and
  /// `EmbedImages`.
  void RestoreDefaults();

  // ---- How pages are fetched ----

  /// What links in local files and in texts are relative to; in texts also the pictures.
  void get_BaseUrl(XString& out) { read(m_baseUrl, out); }
  void put_BaseUrl(const XString& url);  // without its query
  /// The login for the host of the page, or of `BaseUrl`. Other hosts that a page names don't get it.
  void get_WebSiteLogin(XString& out) { get_Login(out); }
  void put_WebSiteLogin(const XString& login) { put_Login(login); }
  /// The Windows domain of the login.
  void get_WebSiteLoginDomain(XString& out) { get_LoginDomain(out); }
  void put_WebSiteLoginDomain(const XString& domain) { put_LoginDomain(domain); }
  /// The password of the login.
  void get_WebSitePassword(XString& out) { get_Password(out); }
  void put_WebSitePassword(const XString& password) { put_Password(password); }
  /// Logs in with NTLM only.
  bool get_NtlmAuth();
  void put_NtlmAuth(bool use);
  /// An HTTP proxy, such as `proxy.example.com:8080`.
  void get_Proxy(XString& out) { read(m_proxy, out); }
  void put_Proxy(const XString& hostAndPort);
  /// It is only stored.
  bool get_IgnoreMustRevalidate() { return read(m_control.m_cacheControl.m_ignoreMustRevalidate); }
  void put_IgnoreMustRevalidate(bool ignore) { write(m_control.m_cacheControl.m_ignoreMustRevalidate, ignore); }
  /// Caches responses although the server forbids it.
  bool get_IgnoreNoCache() { return read(m_control.m_cacheControl.m_ignoreNoCache); }
  void put_IgnoreNoCache(bool ignore) { write(m_control.m_cacheControl.m_ignoreNoCache, ignore); }
  /// Adds a field to each request. Accept-Language and User-Agent replace the one that there is; Authorization is
  /// ignored: set `WebSiteLogin`.
  void AddCustomHeader(const XString& name, const XString& value);
  /// Removes a field from all requests.
  void RemoveCustomHeader(const XString& name);
  /// Removes all fields, also those that every request has.
  void ClearCustomHeaders();

  // ---- Conversions ----

  /// The web archive of a page, which is a URL or a path.
  bool GetMHT(const XString& page, XString& out, ProgressEvent* events);
  /// The e-mail of a page, which is a URL or a path.
  bool GetEML(const XString& page, XString& out, ProgressEvent* events);
  /// Saves the web archive of a page, which is a URL or a path, to a file.
  bool GetAndSaveMHT(const XString& page, const XString& path, ProgressEvent* events);
  /// Saves the e-mail of a page, which is a URL or a path, to a file.
  bool GetAndSaveEML(const XString& page, const XString& path, ProgressEvent* events);
  /// Adds the web archive of a page to a Zip archive, which is made if there is none.
  bool GetAndZipMHT(const XString& page, const XString& entryName, const XString& zipPath, ProgressEvent* events);
  /// Adds the e-mail of a page to a Zip archive, which is made if there is none.
  bool GetAndZipEML(const XString& page, const XString& entryName, const XString& zipPath, ProgressEvent* events);
  /// The web archive of an HTML text.
  bool HtmlToMHT(const XString& html, XString& out, ProgressEvent* events);
  /// The e-mail of an HTML text.
  bool HtmlToEML(const XString& html, XString& out, ProgressEvent* events);
  /// Saves the web archive of an HTML text to a file.
  bool HtmlToMHTFile(const XString& html, const XString& path, ProgressEvent* events);
  /// Saves the e-mail of an HTML text to a file.
  bool HtmlToEMLFile(const XString& html, const XString& path, ProgressEvent* events);

  // ---- Archives into files ----

  /// Unpacked parts go where the archive says that they lay, and the page stays as it is.
  bool get_UnpackDirect() { return read(m_unpackDirect); }
  void put_UnpackDirect(bool direct) { write(m_unpackDirect, direct); }
  /// An unpacked page refers to its parts by relative paths.
  bool get_UnpackUseRelPaths() { return read(m_unpackUseRelPaths); }
  void put_UnpackUseRelPaths(bool relative) { write(m_unpackUseRelPaths, relative); }
  /// Makes an HTML file of a web archive, and a folder of all that it shows. A text of more than 512 bytes is the
  /// archive itself, not its path.
  bool UnpackMHT(const XString& path, const XString& unpackDir, const XString& htmlFilename, const XString& partsDir);
  /// Makes an HTML file of a web archive, and a folder of all that it shows.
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

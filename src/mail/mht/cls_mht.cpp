/*
 * Turns web pages, local files and HTML texts into MHT archives or e-mails, delivers them as text,
 * file or Zip entry, and unpacks archives into files. The public conversions are thin wrappers
 * that choose a form and pass their own name on to getText, getAndSave, getAndZip or htmlTo. Those
 * open a frame, log the settings, adjust m_options and let an Mhtml object do the work. Options,
 * base URL and connection settings belong to the object and are shared by its calls.
 */
#include "mail/mht/cls_mht.h"

#include <cstdlib>

#include "archive/zip/basic_zip.h"
#include "core/call/light_frame.h"
#include "core/call/waiting_frame.h"
#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "io/file_sys.h"
#include "mail/mht/mht_unpack.h"

namespace tolvane {

using std::string_view;

ClsMht::ClsMht() {
  setRequestHeader("User-Agent", "Mozilla/5.0 (Windows NT 6.3; WOW64; Trident/7.0; MALNJS; rv:11.0) like Gecko");
  m_control.m_maxUrlLen = 1024;
  m_control.m_cookieDir.setFromUtf8("memory");
  // Both switches start as off, so by default pages are neither taken from the cache nor stored
  // there.
  m_control.m_cacheControl.m_updateCache = m_control.m_cacheControl.m_fetchFromCache = false;
  m_control.m_cacheControl.m_ignoreStaleExpires = true;
  m_httpProxyForHttp = true;
}

void ClsMht::releaseResources() {
  const CritSecExitor lock(this);
  // Only the two lists and the pooled connections go; switches, headers and login stay for further
  // calls.
  m_options.extraStyleSheets.clear();
  m_options.excludePatterns.clear();
  LogNull quiet;
  m_pool.removeAllHttpConnections(true, nullptr, quiet);
}

// ---- Properties ----

void ClsMht::read(const std::string& member, XString& out) {
  // The lock keeps another thread from changing the member while it is copied. The property
  // methods that use read and write need no lock of their own for that.
  const CritSecExitor lock(this);
  out.setFromUtf8N(member.data(), member.size());
}

void ClsMht::write(std::string& member, const XString& value) {
  const CritSecExitor lock(this);
  member = value.view();
}

void ClsMht::put_BaseUrl(const XString& url) {
  const string_view text = trimmedView(url.view());
  const CritSecExitor lock(this);
  // Query and fragment are cut off: "docs/a.html?x=1#top" is kept as "docs/a.html". Without
  // either, find_first_of returns npos and substr takes the whole text.
  m_baseUrl = text.substr(0, text.find_first_of("#?"));
}

bool ClsMht::get_NtlmAuth() {
  const CritSecExitor lock(this);
  // There is no flag of its own for this; the property is a view of m_authMethod, and any other
  // method reads as false.
  return m_control.m_authMethod.equalsUtf8("ntlm");
}

void ClsMht::put_NtlmAuth(bool use) {
  const CritSecExitor lock(this);
  m_control.m_authMethod.setFromUtf8(use ? "ntlm" : "");
}

void ClsMht::put_Proxy(const XString& hostAndPort) {
  string_view text = trimmedView(hostAndPort.view());
  // The scheme has to go first, since its colon would otherwise end the host name.
  if (const size_t scheme = text.find("://"); scheme != text.npos) text.remove_prefix(scheme + 3);
  const std::string host(text.substr(0, text.find(':')));
  // "proxy:8080" gives the host "proxy" and the port 8080. atoi stops at the first character that
  // is no digit, so a slash behind the number does no harm. Without a colon, host and text are
  // equally long and the port is 0.
  const int port = host.size() < text.size() ? atoi(std::string(text.substr(host.size() + 1)).c_str()) : 0;
  // m_proxy keeps the text as it was given, scheme included, while the two setters below get the
  // parts.
  write(m_proxy, hostAndPort);
  put_ProxyDomain(XString(host.c_str()));
  // A port that is missing, zero, negative or no number becomes 80.
  put_ProxyPort(port > 0 ? port : 80);
}

void ClsMht::AddExternalStyleSheet(const XString& url) {
  const CritSecExitor lock(this);
  // Entries add up over calls, duplicates included, until RestoreDefaults or releaseResources
  // empties the list.
  m_options.extraStyleSheets.emplace_back(url.view());
}

void ClsMht::ExcludeImagesMatching(const XString& pattern) {
  const CritSecExitor lock(this);
  m_options.excludePatterns.emplace_back(pattern.view());
}

void ClsMht::RestoreDefaults() {
  const CritSecExitor lock(this);
  // Resets just these four switches and the two lists. Base URL, proxy, login and request headers
  // keep their values.
  m_options.preferMhtScripts = m_options.embedImages = true;
  m_options.noScripts = m_options.embedLocalOnly = false;
  m_options.extraStyleSheets.clear();
  m_options.excludePatterns.clear();
}

void ClsMht::AddCustomHeader(const XString& name, const XString& value) {
  const LightFrame frame(*this, "AddCustomHeader");
  const std::string field(trimmedView(name.view()));
  // Content-Length has to match the body of each request, so a fixed value can't be right. Such a
  // field is ignored without an error, like Authorization and an empty name; the method returns
  // nothing, so the caller isn't told.
  if (field.empty() || sameNoCase(field, "Content-Length") || sameNoCase(field, "Authorization")) return;
  // These two take the same way as the User-Agent that the constructor sets, instead of being
  // added to the list as further fields.
  if (sameNoCase(field, "Accept-Language") || sameNoCase(field, "User-Agent")) {
    setRequestHeader(field.c_str(), value.getUtf8());
  } else {
    m_control.m_defaultHeaders.addField(field, value.getUtf8(), false, frame.log);
  }
}

void ClsMht::RemoveCustomHeader(const XString& name) {
  const CritSecExitor lock(this);
  // The name is trimmed as in AddCustomHeader, so the text that added a field also removes it.
  m_control.m_defaultHeaders.removeField(trimmedView(name.view()), true);
}

void ClsMht::ClearCustomHeaders() {
  const CritSecExitor lock(this);
  m_control.m_defaultHeaders.clear();
}

// ---- Conversions ----

void ClsMht::logSettings(LogBase& log) {
  const LogContextExitor context(log, "propSettings");
  log.LogDataLong("EmbedLocalOnly", m_options.embedLocalOnly);
  log.LogDataLong("EmbedImages", m_options.embedImages);
  log.LogDataLong("UseCids", m_options.useCids);
  log.LogDataLong("UseFilename", m_options.useFilename);
  log.LogDataLong("UseInline", m_options.useInline);
  log.LogDataLong("NoScripts", m_options.noScripts);
  // A URL can contain a user name and a password, so it goes through logMasked and not straight
  // into the log.
  logMasked(log, "BaseUrl", m_baseUrl);
  log.LogDataX("WebSiteLogin", m_control.m_login);
}

bool ClsMht::convertPage(const XString& page, Mhtml::Form form, StringBuffer& out, SocketParams& sp, LogBase& log) {
  Mhtml message(m_options, form, *this, sp, log);
  const string_view address = trimmedView(page.view());
  // What isn't a web URL is taken as the path of a file. Only a file gets the base URL, since a
  // page from the web has an address of its own.
  return isWebUrl(address) ? message.convertUrl(address, out)
                           : message.convertFile(address, std::string(m_baseUrl), out);
}

bool ClsMht::getText(const char* method, Mhtml::Form form, const XString& page, XString& out, ProgressEvent* events) {
  CommandFrame frame(*this, method, events);
  // Each way out of this method hands its result to frame.done; a new return must do the same.
  if (!frame.begun()) return frame.done(false);
  logSettings(frame.log);
  logMasked(frame.log, "url", page.view());
  // This must come before convertPage, which passes m_options to the Mhtml object as it is made.
  if (form == Mhtml::Mail) m_options.markUnsent = true;
  StringBuffer text;
  // The caller's text is set only after a successful conversion; otherwise this method leaves it
  // as it was.
  return frame.done(convertPage(page, form, text, frame.sp, frame.log) && out.takeUtf8Sb(text));
}

bool ClsMht::GetMHT(const XString& page, XString& out, ProgressEvent* events) {
  return getText("GetMHT", Mhtml::Archive, page, out, events);
}
bool ClsMht::GetEML(const XString& page, XString& out, ProgressEvent* events) {
  return getText("GetEML", Mhtml::Mail, page, out, events);
}

static bool isUsablePath(const XString& path, LogBase& log) {
  return path.view().find('?') == string_view::npos ||
         refuse("Windows does not allow filenames containing a question mark.", log);
}

bool ClsMht::getAndSave(const char* method, Mhtml::Form form, const XString& page, const XString& path,
                        ProgressEvent* events) {
  CommandFrame frame(*this, method, events);
  if (!frame.begun()) return frame.done(false);
  logSettings(frame.log);
  logMasked(frame.log, "url", page.view());
  frame.log.LogDataX("filename", path);
  // The path is checked before the conversion, so a bad one costs no download.
  if (!isUsablePath(path, frame.log)) return frame.done(false);
  if (form == Mhtml::Mail) m_options.markUnsent = true;
  StringBuffer text;
  // The message is complete in memory before the file is written, so a page that can't be
  // converted leaves an existing file untouched.
  return frame.done(convertPage(page, form, text, frame.sp, frame.log) &&
                    FileSys::writeFileUtf8(path.getUtf8(), text.getString(), text.getSize(), &frame.log));
}

bool ClsMht::GetAndSaveMHT(const XString& page, const XString& path, ProgressEvent* events) {
  return getAndSave("GetAndSaveMHT", Mhtml::Archive, page, path, events);
}
bool ClsMht::GetAndSaveEML(const XString& page, const XString& path, ProgressEvent* events) {
  return getAndSave("GetAndSaveEML", Mhtml::Mail, page, path, events);
}

bool ClsMht::getAndZip(const char* method, Mhtml::Form form, const XString& page, const XString& entryName,
                       const XString& zipPath, ProgressEvent* events) {
  CommandFrame frame(*this, method, events);
  if (!frame.begun()) return frame.done(false);
  logSettings(frame.log);
  logMasked(frame.log, "url", page.view());
  frame.log.LogDataX("zipEntryFilename", entryName);
  frame.log.LogDataX("zipFilename", zipPath);
  if (!isUsablePath(zipPath, frame.log)) return frame.done(false);
  BasicZip zip;
  const bool exists = FileSys::fileExistsUtf8(zipPath.getUtf8());
  // An existing archive is opened to gain one more entry; otherwise a new one begins. This comes
  // before the page is fetched, so an archive that can't be opened ends the call without a
  // download.
  if (!(exists ? zip.openZip(zipPath, frame.log) : zip.newZip(zipPath, frame.log)))
    return frame.done(refuse("Failed to open or create Zip file", "zip_filename", zipPath, frame.log));
  StringBuffer text;
  if (!convertPage(page, form, text, frame.sp, frame.log)) return frame.done(false);
  if (!zip.appendData(entryName, text.getString(), text.getSize(), frame.log))
    return frame.done(refuse("Failed to append data to Zip", frame.log));
  // Nothing is written before the entry has been added, so after a failed conversion or append
  // this call is never reached.
  return frame.done(zip.writeZip(nullptr, frame.log));
}

bool ClsMht::GetAndZipMHT(const XString& page, const XString& entryName, const XString& zipPath,
                          ProgressEvent* events) {
  return getAndZip("GetAndZipMHT", Mhtml::Archive, page, entryName, zipPath, events);
}
bool ClsMht::GetAndZipEML(const XString& page, const XString& entryName, const XString& zipPath,
                          ProgressEvent* events) {
  return getAndZip("GetAndZipEML", Mhtml::Mail, page, entryName, zipPath, events);
}

// The message becomes a text or a file.
bool ClsMht::htmlTo(const char* method, Mhtml::Form form, const XString& html, XString* text, const XString* path,
                    ProgressEvent* events) {
  CommandFrame frame(*this, method, events);
  if (!frame.begun()) return frame.done(false);
  logSettings(frame.log);
  // The options have to be settled here, before the Mhtml object below is made from them. Unlike
  // getText, this method also turns off preferMhtScripts for mail.
  if (form == Mhtml::Mail) {
    m_options.preferMhtScripts = false;
    m_options.markUnsent = true;
  }
  StringBuffer message;
  Mhtml conversion(m_options, form, *this, frame.sp, frame.log);
  // A text has no address of its own, so the base URL is passed along with it, as for a local
  // file.
  if (!conversion.convertText(html.view(), std::string(m_baseUrl), message)) return frame.done(false);
  // Callers give exactly one of text and path. The path is dereferenced without a check whenever
  // text is null.
  return frame.done(text ? text->takeUtf8Sb(message)
                         : FileSys::writeFileUtf8(path->getUtf8(), message.getString(), message.getSize(), &frame.log));
}

bool ClsMht::HtmlToMHT(const XString& html, XString& out, ProgressEvent* events) {
  return htmlTo("HtmlToMHT", Mhtml::Archive, html, &out, nullptr, events);
}
bool ClsMht::HtmlToEML(const XString& html, XString& out, ProgressEvent* events) {
  return htmlTo("HtmlToEML", Mhtml::Mail, html, &out, nullptr, events);
}
bool ClsMht::HtmlToMHTFile(const XString& html, const XString& path, ProgressEvent* events) {
  return htmlTo("HtmlToMHTFile", Mhtml::Archive, html, nullptr, &path, events);
}
bool ClsMht::HtmlToEMLFile(const XString& html, const XString& path, ProgressEvent* events) {
  return htmlTo("HtmlToEMLFile", Mhtml::Mail, html, nullptr, &path, events);
}

// ---- Archives into files ----

bool ClsMht::UnpackMHT(const XString& path, const XString& unpackDir, const XString& htmlFilename,
                       const XString& partsDir) {
  constexpr uint32_t kLongestPath = 512;
  MethodFrame frame(*this, "UnpackMHT");
  // An argument of more than 512 bytes is taken as the archive itself and not as its path: 512
  // bytes still name a file, 513 are content. Such a text isn't logged as a file name.
  if (path.getSizeUtf8() > kLongestPath)
    return frame.done(unpack(nullptr, &path, unpackDir, htmlFilename, partsDir, frame.log));
  if (path.isEmpty()) return frame.done(refuse("MHT path parameter is empty.", frame.log));
  frame.log.LogDataX("MhtFilename", path);
  return frame.done(unpack(&path, nullptr, unpackDir, htmlFilename, partsDir, frame.log));
}

bool ClsMht::UnpackMHTString(const XString& mht, const XString& unpackDir, const XString& htmlFilename,
                             const XString& partsDir) {
  MethodFrame frame(*this, "UnpackMHTString");
  // Unlike UnpackMHT, this method takes its argument as content whatever its length, so even a
  // short text is never opened as a file.
  if (mht.isEmpty()) return frame.done(refuse("MHT String is empty", frame.log));
  frame.log.LogDataUint32("MhtStringLen", mht.getSizeUtf8());
  return frame.done(unpack(nullptr, &mht, unpackDir, htmlFilename, partsDir, frame.log));
}

// One of the first two is null.
bool ClsMht::unpack(const XString* path, const XString* text, const XString& unpackDir, const XString& htmlFilename,
                    const XString& partsDir, LogBase& log) {
  log.LogDataBool("UnpackUseRelPaths", m_unpackUseRelPaths);
  log.LogDataX("UnpackDir", unpackDir);
  log.LogDataX("HtmlFilename", htmlFilename);
  log.LogDataX("PartsDir", partsDir);
  // The name of the HTML file has no default, unlike the two directories, so the call ends here
  // before anything is unpacked.
  if (htmlFilename.isEmpty()) return refuse("HTML filename parameter is empty.", log);
  if (partsDir.isEmpty()) log.LogInfo("Using default html_parts subdir");
  if (unpackDir.isEmpty()) log.LogInfo("Unpacking to current working directory");
  // The pointer may lead into partsDir, which outlives its use here.
  const char* const parts = partsDir.isEmpty() ? "html_parts" : partsDir.getUtf8();
  MhtmlUnpack unpacker;
  // An empty directory means the current one.
  unpacker.m_unpackDir.setFromUtf8(unpackDir.isEmpty() ? "." : unpackDir.getUtf8());
  unpacker.m_htmlFilename.copyFromX(htmlFilename);
  unpacker.m_partsDir.setFromUtf8(parts);
  // Directory and URL path get the same name, so that the links in the HTML lead to where the
  // parts are stored.
  unpacker.m_partsUrlPath.setFromUtf8(parts);
  unpacker.m_relativeUrlPaths = m_unpackUseRelPaths;
  // The property says the opposite of the unpacker's switch: direct unpacking leaves the HTML as
  // it is.
  unpacker.m_rewriteHtml = !m_unpackDirect;
  // The path decides when it is there; text is dereferenced only without one, so the callers must
  // pass one of them.
  return path ? unpacker.unpackMhtFile(path->getUtf8(), log) : unpacker.unpackMime(text->view(), true, nullptr, log);
}

}  // namespace tolvane

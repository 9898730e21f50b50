/*
 * Builds a message from a page that is downloaded, read from a file or passed as text. The three
 * entry points differ in where the bytes and the base address come from; each fills a Page, mostly
 * through decode(), and ends in convert(). There rewrite() collects the references of the page in
 * m_resources, and embed() turns the new entries into parts of m_root, going back into rewrite()
 * for frames. The page is part 0 from the start, and a message that gets no other part is reduced
 * to the page alone.
 */
#include "mail/mht/mhtml.h"

#include <algorithm>

#include "core/call/io_params.h"
#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "docs/html/html_help.h"
#include "io/file_sys.h"
#include "mail/mht/html_rewrite.h"
#include "mail/mime/mime_limits.h"
#include "text/date_parser.h"
#include "text/encoding_convert.h"
#include "text/unicode.h"

namespace tolvane {

using std::string_view;

namespace {

constexpr int kMostFrames = 10;  // inside each other

// XHTML may also begin with an XML declaration, so an HTML doctype anywhere in the text makes the
// answer false. Both tests are case-sensitive. A true answer gives the message the type text/xml
// and keeps decode() from adding a charset tag.
bool isXmlDocument(string_view text) {
  return trimmedView(text).starts_with("<?xml ") && text.find("<!DOCTYPE html") == text.npos;
}

// The address lands inside a quoted attribute, so it is escaped first; a quote in it would
// otherwise end the attribute.
std::string pageOfPicture(string_view address) {
  StringBuffer source(address);
  source.escapeXmlChars();
  return "<html><body><img src=\"" + std::string(source.view()) + "\"></body></html>";
}

// An empty URL stays empty, since a lone slash would count as a base. Otherwise docs/x becomes
// docs/x/, so that names are resolved inside x and not beside it.
std::string asFolder(string_view url) {
  std::string folder(url);
  if (!folder.empty() && !folder.ends_with('/')) folder += '/';
  return folder;
}

}  // namespace

// m_resources is built from the member m_options, not from the caller's object, so m_options must
// stay declared before it.
Mhtml::Mhtml(const MhtOptions& options, Form form, _clsHttp& http, SocketParams& sp, LogBase& log)
    : m_options(options),
      m_isMail(form == Mail),
      m_sp(sp),
      m_log(log),
      m_fetcher(http, sp, log),
      m_resources(m_options) {}

// ---- Where pages come from ----

bool Mhtml::convertUrl(string_view url, StringBuffer& out) {
  url = url.substr(0, url.find('#'));
  logMasked(m_log, "mht_get_url", url);
  Fetched fetched;
  if (!m_fetcher.getPage(url, fetched)) return false;
  const std::string location = withoutLogin(url);
  Page page;
  page.source = fetched.source;
  if (isPicture(fetched)) {
    page.text = pageOfPicture(location);
  } else {
    decode(fetched.bytes.view(), fetched.charset.view(), CharsetMark::IfItHasTitle, page);
  }
  return convert(page, location, out);
}

bool Mhtml::convertFile(string_view path, string_view baseUrl, StringBuffer& out) {
  std::string name(trimmedView(path));
  std::replace(name.begin(), name.end(), '\\', '/');
  m_log.LogData("filename", name.c_str());
  name = withoutFileScheme(name);
  // A bare file name has no folder, and "./" stands in for it. m_folder must not be empty here,
  // because liesWithPage() takes an empty one to mean that the page came from no file.
  const std::string folder = folderOf(name).empty() ? "./" : folderOf(name);
  Fetched file;
  if (!file.bytes.loadFileUtf8(name.c_str(), &m_log)) return false;
  m_fetcher.setFolder(folder);
  m_folder = folder;
  m_fetcher.setHome(baseUrl);
  Page page;
  const std::string base = asFolder(baseUrl);
  // A web base URL goes into linkBase alone and leaves base empty; a file: URL fills both.
  // convertText(), which has no folder, fills both with whatever it is given.
  page.source = {.base = beginsNoCase(base, "file:") ? base : "", .linkBase = base, .isFile = true};
  if (isPicture(file)) {
    // The picture is named relative to the folder set above: pics/cat.png becomes cat.png. Without
    // a slash rfind() gives npos, and npos + 1 is 0, so the whole name is used.
    page.text = pageOfPicture(name.substr(name.rfind('/') + 1));
  } else {
    decode(withIncludes(file.bytes.view(), folder, m_log), {}, CharsetMark::IfItHasTitle, page);
  }
  return convert(page, {}, out);
}

bool Mhtml::convertText(string_view html, string_view baseUrl, StringBuffer& out) {
  m_fetcher.setHome(baseUrl);
  Page page;
  page.source = {.base = asFolder(baseUrl), .linkBase = asFolder(baseUrl)};
  decode(html, "utf-8", CharsetMark::Always, page);
  return convert(page, {}, out);
}

// The sender may name the charset, and the page another one: it is read in the first, and written in the second.
void Mhtml::decode(string_view bytes, string_view charset, CharsetMark mark, Page& page) {
  const auto codePageOf = [](string_view name) {
    const int32_t codePage = name.empty() ? 0 : codePageFromName(std::string(name).c_str());
    return codePage < 100 ? 0 : uint32_t(codePage);  // others are encodings, such as base64
  };
  uint32_t from = codePageOf(charset);
  // A byte order mark outranks the charset that the sender named. It is cut off so that it doesn't
  // become part of the text.
  if (bytes.starts_with("\xEF\xBB\xBF")) {
    from = CodePage::utf8;
    bytes.remove_prefix(3);
  } else if (bytes.starts_with("\xFE\xFF") || bytes.starts_with("\xFF\xFE")) {
    from = bytes[0] == '\xFE' ? CodePage::utf16be : CodePage::utf16le;
    bytes.remove_prefix(2);
  }
  const bool isWide = MimeMessage2::isWide(from);
  // A page that starts with a zero byte, and isn't in a wide encoding, is cut to its first '<'. If
  // there is none, min() turns npos into the size and nothing is left.
  if (!isWide && bytes.starts_with('\0')) bytes.remove_prefix(std::min(bytes.find('<'), bytes.size()));
  StringBuffer name, text;
  if (!isWide) _qxHtmlHelp::getCharset(bytes, name);
  // The charset in the page counts only if neither a mark nor the sender gave one. m_codePage is
  // still 0 for the first page, and for a frame it is that of the first page. If from stays 0, the
  // bytes pass on without conversion.
  if (from == 0) from = name.isEmpty() ? m_codePage : codePageOf(name.view());
  DataBuffer utf8;
  EncodingConvert().EncConvert(from, from ? CodePage::utf8 : 0, bytes.data(), bytes.size(), utf8, m_log).anyway();
  text.takeDataBuffer(utf8);
  text.replaceChar('\0', ' ');
  if (_qxHtmlHelp::findCharset(text.view(), name)) _qxHtmlHelp::removeCharsetMetaTags(text);  // it says UTF-16
  page.codePage = name.isEmpty() ? from : codePageOf(name.view());
  // The charset for writing must hold the whole text. A page read as UTF-8 that claims iso-8859-1
  // but has a Cyrillic letter is therefore written as UTF-8; its own claim is then removed below.
  if (from && (MimeMessage2::isWide(page.codePage) || !EncodingConvert::holds(page.codePage, text.view())))
    page.codePage = CodePage::utf8;
  if (mark == CharsetMark::IfItHasTitle && !charset.empty() && from && page.codePage && from != page.codePage) {
    m_log.LogInfo("Charset in HTML does not match charset in HTTP response.");
    m_log.LogDataUint32("ConvertFromCodePage", from);
    m_log.LogDataUint32("ConvertToCodePage", page.codePage);
  }
  if (!name.isEmpty() && page.codePage != codePageOf(name.view())) {
    _qxHtmlHelp::removeCharsetMetaTags(text);  // browsers would believe them
    name.clear();
  }
  page.text = text.view();
  if (name.isEmpty()) m_log.LogInfo("No charset specified in HTML.");
  if (!name.isEmpty() || page.codePage == 0 || isXmlDocument(page.text)) return;

  // Readers that take the page out of the message need to be told.
  StringBuffer preferred;
  codePageToName(int32_t(page.codePage), preferred);
  // A page with a frameset gets its tag only behind the title, even for convertText(), and none if
  // it has no title. The 8 is the length of the closing title tag.
  if (mark == CharsetMark::Always && findNoCase(page.text, "<frameset") == page.text.npos) {
    _qxHtmlHelp::addCharsetMetaTag(text, preferred.getString(), m_log);
    page.text = text.view();
  } else if (const size_t title = findNoCase(page.text, "</title>"); title != page.text.npos) {
    const std::string tag = "<META http-equiv=\"Content-Type\" content=\"text/html;charset=";
    page.text.insert(title + 8, tag + preferred.getString() + "\">");
  }
}

// The address in the tag is itself resolved against the page's source, and one that this source
// may not embed leaves both bases as they were. A web address is kept whole, while a file is cut
// to its folder.
void Mhtml::useBaseTag(Page& page) {
  StringBuffer href;
  if (!_qxHtmlHelp::getBaseHref(page.text, href)) return;
  const std::string base = page.source.resolveLink(withoutEscapes(href.view()));
  if (!page.source.mayEmbed(base)) return;
  page.source.base = page.source.linkBase = isWebUrl(base) ? base : folderOf(base);
}

// ---- The message ----

bool Mhtml::convert(Page& page, string_view url, StringBuffer& out) {
  out.clear();
  saveForDebugging(m_options.debugHtmlBefore, page.text, page.codePage);
  // This must be set before rewrite(), since decode() falls back on it for frames.
  m_codePage = page.codePage;
  if (m_codePage) m_log.LogDataUint32("codePage", m_codePage);
  m_root.newMultipartRelated(m_log);
  m_root.addPart(std::make_unique<MimeMessage2>());
  MimeMessage2& html = *m_root.getPart(0);
  const std::string text = rewrite(page, 0);
  saveForDebugging(m_options.debugHtmlAfter, text, page.codePage);
  html.setContentType(isXmlDocument(text) ? "text/xml" : "text/html", true, m_log);
  setPageBody(html, text, page.codePage);
  UrlObject location;  // whoever gets the archive may not log in
  const bool hasLogin = isWebUrl(url) && location.loadUrl(url, m_log) && !location.m_login.isEmpty();
  html.setHeaderField("Content-Location", hasLogin ? location.m_url.getString() : std::string(url).c_str(), m_log);
  // This waits until embed() has tried the resources, because only then is it settled which
  // content IDs have a part. The text parts include frames and style sheets, which may hold such
  // references too.
  if (m_options.useCids) {
    for (int i = 0; i < m_root.getNumParts(); ++i) {
      MimeMessage2& part = *m_root.getPart(i);
      if (!part.typeBeginsWith("text/")) continue;
      const std::string alive = m_resources.withoutDeadCids(part.getBodyRef().view());
      part.setBodyRaw(alive.data(), alive.size());
    }
  }

  // A multipart with a single part would be needless, so the root takes over the page itself. The
  // headers below are set afterwards, so that they land on the message in its final form.
  if (m_root.getNumParts() == 1) {
    const MimeMessage2::Part only = m_root.extractPart(0);
    m_root.continueAs(*only, m_log);
  }
  m_root.setHeaderField("MIME-Version", "1.0", m_log);
  if (m_options.markUnsent) m_root.setHeaderField("X-Unsent", "1", m_log);
  if (m_isMail) {
    StringBuffer date;
    DateParser::generateCurrentDateRFC822(date);
    m_root.setHeaderField("Date", date.getString(), m_log);
  }
  DataBuffer message;
  m_root.getMimeTextDb(message, false, m_log);
  // After an abort the result is false, although out has been filled by then.
  return out.takeDataBuffer(message) && !m_sp.m_aborted;
}

// Code page 0 means that the charset is unknown, so the part claims none. MIME text has CRLF line
// ends, hence the conversion.
void Mhtml::setPageBody(MimeMessage2& part, string_view text, uint32_t codePage) {
  _qxCharset charset;
  charset.setByCodePage(int32_t(codePage));
  if (codePage) part.setCharsetObj(charset, m_log);
  part.setTransferEncoding("quoted-printable", m_log);
  StringBuffer lines(text);
  lines.toCRLF();
  part.setBodyRaw(lines.getString(), lines.getSize());
}

// The page, whose resources become parts behind the ones that there are.
std::string Mhtml::rewrite(Page& page, int level) {
  useBaseTag(page);
  const size_t first = m_resources.size();
  HtmlRewriter rewriter(m_options, m_isMail, page.source, m_resources, m_fetcher, m_log);
  std::string text = rewriter.rewrite(page.text);
  // The end is fixed before the loop, because frames append to the same list and embed their own
  // entries. If a page adds 0 to 2 and the frame at 1 adds 3 and 4, the inner call handles those
  // two, and this loop goes on with 2.
  const size_t end = m_resources.size();
  for (size_t i = first; i < end && !m_sp.abortCheck(m_log); ++i) embed(i, rewriter.keepsScripts(), level);
  return text;
}

bool Mhtml::embed(size_t index, bool keepsScripts, int level) {
  const MhtResources::Resource resource = m_resources[index];
  const LogContextExitor context(m_log, "externalContent");
  m_log.LogData("contentLocation", resource.url.c_str());
  m_log.LogData("contentCID", resource.cid.c_str());
  const auto skip = [this](const char* why) {
    m_log.LogInfo(why);
    return false;
  };
  if (m_resources.isExcluded(resource.url)) return skip("Skipping because explicitly excluded.");
  if (m_root.getNumParts() >= kMostMimeParts) return refuse("The message has too many parts.", m_log);
  Fetched fetched;
  if (!m_fetcher.getResource(resource.url, fetched))
    return refuse("Failed to download or include external content.", m_log);
  // A file from the disk needs one of two reasons to be included: its kind, or its place in or
  // below the folder of the page. For pages from the web or from text m_folder is empty, so only
  // the kind can count.
  if (fetched.source.isFile && !mayComeFromFile(resource.url, fetched) && !liesWithPage(resource.url)) {
    return refuse("A page can't name this file: it is no picture, font or style sheet.", "path", resource.url.c_str(),
                  m_log);
  }
  const MhtPartKind kind = kindOfPart(resource.url, fetched);
  if (kind.handling == MhtPartKind::Script && !keepsScripts) return skip("Not including because this is a script.");
  // Set in the list itself, since resource is a copy. No refusal follows from here on, so the flag
  // always ends up with a part.
  m_resources[index].isEmbedded = true;

  auto part = std::make_unique<MimeMessage2>();
  const std::string name = nameOfPart(resource.url, kind.type);
  part->setContentTypeAll({.type = kind.type.c_str(), .name = name.c_str()}, m_log);
  if (m_options.useInline || m_options.useFilename)
    part->setDisposition("inline", m_options.useFilename ? name.c_str() : nullptr, m_log);
  part->setTransferEncoding(kind.handling == MhtPartKind::Bytes ? "base64" : "quoted-printable", m_log);
  if (m_options.useCids && !resource.isNamedByUrl) {
    part->setHeaderField("Content-ID", ("<" + resource.cid + ">").c_str(), m_log);
  } else {
    part->setHeaderField("Content-Location", withoutLogin(resource.url).c_str(), m_log);
  }

  if (kind.handling == MhtPartKind::Page) {
    embedFrame(fetched, *part, level + 1);
  } else if (kind.handling == MhtPartKind::Style) {
    const string_view css = fetched.bytes.view();
    // A sheet in plain ASCII is labelled iso-8859-1, and so is one whose bytes are no valid UTF-8.
    // Only valid UTF-8 with characters beyond ASCII is labelled utf-8.
    const bool isUtf8 = !fetched.bytes.is7bit() && isValidUtf8(css.data(), css.size(), uint32_t(css.size()));
    _qxCharset charset;
    charset.setByName(isUtf8 ? "utf-8" : "iso-8859-1");
    part->setCharsetObj(charset, m_log);
    part->setBodyFromText(css, charset, m_log);
  } else {
    part->moveBodyIn(fetched.bytes);
  }
  m_log.LogInfo("Successfully added content (2)");
  m_log.LogData("content_type", kind.type.c_str());
  m_root.addPart(std::move(part));
  return true;
}

// A page that the script has named by its file may have frames and scripts beside it.
bool Mhtml::liesWithPage(string_view path) const {
  if (m_folder.empty()) return false;
  XString folder, file, full;
  FileSys::getFullPath(XString(m_folder.c_str()), folder);
  FileSys::resolveAgainstDir(XString(m_folder.c_str()), XString(withoutFileScheme(path).c_str()), file);
  FileSys::getFullPath(file, full);
  // The slash at the end matters: with /a/b/ as the start, /a/b2/x.js doesn't match. A path that
  // still climbs with /../ after being made full is refused as well.
  const std::string start = asFolder(folder.view());
  return full.view().starts_with(start) && full.view().find("/../") == string_view::npos;
}

// A page in a page. Some never end, such as a calendar whose frame shows the next month.
void Mhtml::embedFrame(const Fetched& fetched, MimeMessage2& part, int level) {
  const LogContextExitor context(m_log, "htmlSubPart");
  Page page;
  page.source = fetched.source;
  decode(fetched.bytes.view(), fetched.charset.view(), CharsetMark::IfItHasTitle, page);
  // The number is taken before rewrite(), which may raise the counter for inner frames; so both
  // debug files of a frame share it.
  const std::string number = std::to_string(++m_frameCount) + ".html";
  const bool isSaved = !m_options.debugHtmlAfter.empty();
  if (isSaved) saveForDebugging("beforeFrame_" + number, page.text, page.codePage);
  // The first page has level 0, and frames at levels 1 to 9 are rewritten. One at level 10 still
  // becomes a part, but with its references untouched and nothing fetched for them, which ends the
  // recursion.
  const std::string text = level < kMostFrames ? rewrite(page, level) : page.text;
  if (isSaved) saveForDebugging("afterFrame_" + number, text, page.codePage);
  setPageBody(part, text, page.codePage);
}

void Mhtml::saveForDebugging(const std::string& path, string_view html, uint32_t codePage) {
  if (path.empty()) return;
  DataBuffer bytes;
  EncodingConvert()
      .EncConvert(codePage ? CodePage::utf8 : 0, codePage, html.data(), html.size(), bytes, m_log)
      .anyway();  // the file is only for people to look at
  FileSys::writeFileDb(path.c_str(), bytes, &m_log);
}

}  // namespace tolvane

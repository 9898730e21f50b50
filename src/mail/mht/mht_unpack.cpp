#include "mail/mht/mht_unpack.h"

#include <algorithm>
#include <atomic>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "core/bytes/data_buffer.h"
#include "core/log/refuse.h"
#include "core/string/first_of.h"
#include "core/string/replace.h"
#include "core/string/text_view.h"
#include "docs/html/html_entities.h"
#include "docs/html/html_help.h"
#include "docs/html/html_tag.h"
#include "docs/mime_type_table.h"
#include "io/file_sys.h"
#include "mail/mht/mht_fetch.h"
#include "mail/mime/file_name.h"
#include "mail/mime/header_text.h"
#include "mail/mime/mime_message.h"
#include "text/content_coding.h"
#include "text/encoding_convert.h"

namespace tolvane {

namespace {

std::string decodedField(const MimeMessage2& part, const char* name, LogBase& log) {
  StringBuffer value;
  part.getDecodedHeaderField(name, value, log);
  return std::string(trimmedView(value.view()));
}

// A long URL may have been folded.
std::string locationOf(const MimeMessage2& part, LogBase& log) {
  std::string location = decodedField(part, "Content-Location", log);
  if (beginsNoCase(location, "http")) std::erase_if(location, isTextSpace);
  return location;
}

// One form for all the ways in which a page and its archive write the same address.
std::string normalized(std::string_view address) {
  StringBuffer plain(trimmedView(address));
  ContentCoding::urlDecodeSb(plain);
  plain.replaceChar('\\', '/');
  plain.toLowerCase();
  return std::string(plain.view());
}

// Of an address, which may end in a query.
std::string filenameIn(std::string_view address) {
  address = address.substr(0, address.find('#'));
  StringBuffer path(address.substr(0, address.find('?')));
  ContentCoding::urlDecodeSb(path);
  return std::string(withoutDirectory(path.view()));
}

// As part of an address in a page, where nothing may end the attribute around it.
void appendForPage(std::string_view name, std::string& out) {
  for (const char c : name) {
    const uint8_t byte = uint8_t(c);
    if (byte > 32 && byte < 127 && std::string_view("\"'<>&#%?\\()").find(c) == std::string_view::npos) {
      out += c;
    } else {
      out.append({'%', kHexUpper[byte >> 4], kHexUpper[byte & 15]});
    }
  }
}

bool isWordChar(char c) { return isAsciiAlnum(c) || c == '_' || uint8_t(c) >= 0x80; }

// Whether an attribute can have it without quotes.
bool isPlainValue(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, [](char c) {
    return isWordChar(c) || std::string_view("%./:-?&;+~").find(c) != std::string_view::npos;
  });
}

// The value of <base href>, from which a page counts its addresses; empty for none. It points into the page.
std::string_view findBase(std::string_view html) {
  for (size_t at = 0, length; (at = findNoCase(html, "<base", at)) != html.npos; at += length) {
    length = htmlTagLength(html.substr(at));
    if (length == 0) break;
    const HtmlTag tag(html.substr(at, length));
    if (sameNoCase(tag.name, "base") && !tag.valueOf("href").empty()) return tag.valueOf("href");
  }
  return {};
}

void keepBodyOnly(StringBuffer& html) {
  std::string_view text = html.view();
  const size_t body = findNoCase(text, "<body");
  if (body != text.npos) text.remove_prefix(std::min(text.find('>', body), text.size() - 1) + 1);
  const std::string content(text.substr(0, findNoCase(text, "</body")));
  html.setString(content);
}

}  // namespace

class MhtmlUnpack::Unpacking {
 public:
  Unpacking(const MhtmlUnpack& wanted, LogBase& log) : m_wanted(wanted), m_log(log) {}

  bool run(MimeMessage2& root, DataBuffer* htmlOut) {
    findPage(root);
    StringBuffer html(m_html->getBodyRef().view());
    m_log.LogDataUint32("htmlSize", html.getSize());
    if (m_wanted.m_rewriteHtml) readPageLocation();
    if (folderOfParts().empty() && m_wanted.m_writeHtmlFile) m_names.take(m_wanted.m_htmlFilename.getUtf8());
    bool isComplete = true;
    const int numParts = m_related->isMultipartAlternative() ? 0 : m_related->getNumParts();
    m_log.LogDataLong("numRelatedParts", numParts);
    std::vector<std::pair<const MimeMessage2*, std::string>> files;
    bool isBehindPage = false;
    for (int i = 0; i < numParts; ++i) {
      const MimeMessage2& part = *m_related->getPart(i);
      isBehindPage = isBehindPage || &part == m_html;
      if (&part == m_html || part.isMultipart()) continue;
      if (isBehindPage && isRestOfPage(part)) {
        html.append(part.getBodyRef().view());
        continue;
      }
      XString path;
      if (placePart(part, path)) {
        files.emplace_back(&part, path.getUtf8());
      } else {
        isComplete = refuse("content location is empty.", m_log);
      }
    }
    for (const auto& [part, path] : files) isComplete = writePart(*part, path) && isComplete;
    if (m_wanted.m_rewriteHtml) {
      html.setString(withNewReferences(html.view(), *m_html, &Names::inPage));
      html.toCRLF();
      declareCharset(html);
      if (!m_wanted.m_keepWholeHtml) keepBodyOnly(html);
    }
    if (m_wanted.m_writeHtmlFile && !writePage(html)) return false;
    if (htmlOut) htmlOut->append(html.view());
    m_log.LogDataBool("success", isComplete);
    return isComplete;
  }

 private:
  // The part that holds the page, and the one whose parts belong to it.
  void findPage(MimeMessage2& root) {
    MimeMessage2* top = &root;
    if (!root.isMultipartRelated()) {
      if (MimeMessage2* const found = root.findMultipartRelated()) top = found;
    }
    MimeMessage2* const inner = top->findMultipartRelated();
    m_related = inner ? inner : top;
    m_html = top->findHtmlBody();
    if (m_html && m_html->hasType("text/html")) return;
    MimeMessage2* parent = nullptr;
    if (MimeMessage2* const found = root.findPartByContentType("text/html", &parent)) {
      m_html = found;
      if (parent) m_related = parent;
    } else if (!m_html) {
      m_html = root.getNumParts() ? root.getPart(0) : &root;
    }
  }

  // Some programs cut a page where a file is attached.
  bool isRestOfPage(const MimeMessage2& part) const {
    return m_related->isMultipartMixed() && part.hasType("text/html") && !part.isAttachment() &&
           *part.getFilename() == 0 && part.contentType().m_name.isEmpty();
  }

  // Where the page lay. It may write the addresses of the parts relative to that.
  void readPageLocation() {
    const std::string location = normalized(locationOf(*m_html, m_log));
    if (!location.empty()) m_log.LogData("htmlContentLocation", location.c_str());
    const size_t slash = location.rfind('/');
    const bool isHost = slash != location.npos && slash > 0 && location[slash - 1] == '/';  // http://a.test
    m_base = isHost ? location + '/' : location.substr(0, slash == location.npos ? 0 : slash + 1);
  }

  std::string folderOfParts() const {
    std::string folder(trimmedView(m_wanted.m_partsDir.view()));
    std::replace(folder.begin(), folder.end(), '\\', '/');
    while (folder.starts_with('/')) folder.erase(0, 1);
    while (folder.ends_with('/')) folder.pop_back();
    return folder == "." ? "" : folder;
  }

  std::string nameOf(const MimeMessage2& part) {
    std::string location = locationOf(part, m_log);
    if (beginsNoCase(location, "cid:")) location.clear();
    StringBuffer given;
    for (const std::string& name :
         {std::string(part.contentType().m_name.view()), filenameIn(location), std::string(part.getFilename())}) {
      if (given.isEmpty()) given.setString(trimmedView(name));
    }
    if (hasEncodedWords(given.view())) decodeEncodedWords(given, m_log);
    std::string name(withoutDirectory(given.view()));
    std::erase_if(name, [](char c) { return uint8_t(c) < 32; });
    if (name.empty() || name == "." || name == "..") name = generatedName(part);
    if (name.size() > 200) name = name.substr(name.size() - 200);  // with its extension
    while (!name.empty() && (uint8_t(name[0]) & 0xC0) == 0x80) name.erase(0, 1);
    std::replace(name.begin(), name.end(), '*', '_');
    name.insert(0, m_wanted.m_prefix.view());
    return m_names.take(name);
  }

  static std::string generatedName(const MimeMessage2& part) {
    static std::atomic<uint32_t> counter{1};
    const std::string_view type = part.getContentType();
    const size_t slash = type.find('/');
    std::string extension(slash == type.npos ? "" : type.substr(slash + 1));
    if (const char* const known = extensionOfMimeType(type);
        !std::all_of(extension.begin(), extension.end(), isAsciiAlnum)) {
      extension = known && *known ? known : extension.substr(0, extension.find('+'));  // svg+xml
    }
    std::erase_if(extension, [](char c) { return !isAsciiAlnum(c); });
    if (extension.empty()) extension = "dat";
    return "qxContent_" + std::to_string(counter++) + "." + extension;
  }

  bool placePart(const MimeMessage2& part, XString& path) {
    if (!m_wanted.m_rewriteHtml) return placeWhereItLay(part, path);
    const std::string name = nameOf(part), folder = folderOfParts();
    XString directory(m_wanted.m_unpackDir.getUtf8());
    if (!folder.empty()) FileSys::resolveAgainstDir(m_wanted.m_unpackDir, XString(folder.c_str()), directory);
    if (!FileSys::combineInside(directory, XString(name.c_str()), path)) return false;
    addReferences(part, namesOf(name, path));
    return true;
  }

  bool placeWhereItLay(const MimeMessage2& part, XString& path) {
    std::string location = locationOf(part, m_log);
    for (const char* const scheme : {"http://", "https://", "file:/"}) {
      if (!beginsNoCase(location, scheme)) continue;
      m_log.LogError("Cannot unpack in this mode when Content-Location contains URLs.");
      location.clear();
    }
    location = location.substr(0, location.find('#'));
    location = location.substr(0, location.find('?'));
    std::replace(location.begin(), location.end(), '*', '_');
    return FileSys::combineInside(m_wanted.m_unpackDir, XString(location.c_str()), path);
  }

  // Frames and style sheets refer to other parts, as the page does.
  bool writePart(const MimeMessage2& part, const std::string& path) {
    m_log.LogData("writingPartFile", path.c_str());
    const bool hasReferences = m_wanted.m_rewriteHtml && (part.hasType("text/html") || part.hasType("text/css"));
    uint32_t codePage = part.typeBeginsWith("text/") ? part.getCharsetCodePage() : 0;
    if (codePage == CodePage::utf8) codePage = 0;
    const std::string_view body = part.getBodyRef().view();
    DataBuffer changed;
    if (hasReferences || codePage) {
      const std::string text = hasReferences ? withNewReferences(body, part, &Names::inPart) : std::string(body);
      EncodingConvert converter;
      converter.writeReferences();  // for new names of files; the text itself came in this charset
      converter.EncConvert(codePage ? CodePage::utf8 : 0, codePage, text.data(), text.size(), changed, m_log).anyway();
    }
    return (FileSys::ensureFileUtf8(path.c_str(), m_log) &&
            FileSys::writeFileDb(path.c_str(), changed.isEmpty() ? part.getBodyRef() : changed, &m_log)) ||
           refuse("Failed to write part file.", m_log);
  }

  // How the page names a file, and how the files beside it do.
  struct Names {
    std::string inPage, inPart;
  };
  Names namesOf(const std::string& name, const XString& path) const {
    Names names{referenceTo(name, path), ""};
    appendForPage(name, names.inPart);
    if (names.inPage.find("://") != names.inPage.npos) names.inPart = names.inPage;
    return names;
  }

  std::string referenceTo(const std::string& name, const XString& path) const {
    std::string reference(trimmedView(m_wanted.m_partsUrlPath.view()));
    std::replace(reference.begin(), reference.end(), '\\', '/');
    replaceAll(reference, " ", "%20");  // which would end it in a style
    const bool isUrl = beginsNoCase(reference, "http://") || beginsNoCase(reference, "https://");
    if (!m_wanted.m_relativeUrlPaths && !isUrl) {
      XString full;
      FileSys::getFullPath(path, full);
      reference = "file://";
      appendForPage(full.view(), reference);
      return reference;
    }
    std::erase(reference, '"');
    if (reference == ".") reference.clear();
    if (!reference.empty() && !reference.ends_with('/')) reference += '/';
    appendForPage(name, reference);
    return reference;
  }

  // Every address under which the page may know the part. The first part that claims one has it.
  void addReferences(const MimeMessage2& part, const Names& reference) {
    std::string id = decodedField(part, "Content-ID", m_log);
    std::erase_if(id, [](char c) { return c == '<' || c == '>'; });
    if (!id.empty()) m_byId.emplace(trimmedView(id), reference);
    const std::string location = normalized(locationOf(part, m_log));
    const auto add = [&](std::string_view address) {
      if (!address.empty()) m_byLocation.emplace(address, reference);
    };
    add(location);
    if (!m_base.empty() && location.starts_with(m_base)) add(std::string_view(location).substr(m_base.size()));
    if (const size_t scheme = location.find("://"); location.starts_with("http") && scheme != location.npos) {
      const size_t slash = location.find('/', scheme + 3);
      if (slash != location.npos) add(std::string_view(location).substr(slash));
    } else if (location.find('/') != location.npos) {
      m_byName.emplace(filenameIn(location), reference);
    }
    const std::string name = normalized(part.contentType().m_name.view());
    if (!name.empty()) m_byName.emplace(name, reference);
  }

  const Names* find(std::string_view address) const {
    std::string text;
    appendDecodedHtml(address, Nbsp::kCharacter, text);
    const std::string key = normalized(text);
    if (const auto found = m_byLocation.find(key); found != m_byLocation.end()) return &found->second;
    const auto named = m_byName.find(key);
    return named == m_byName.end() ? nullptr : &named->second;
  }

  // From where the addresses of a page or a style sheet count.
  struct Base {
    std::string_view href;  // as the page gives it
    MhtSource source;
  };

  // What has to stand in place of an address. In a script it may be none, and names a file at most.
  std::optional<std::string> newReference(std::string_view address, const Base& base, bool isInScript,
                                          std::string Names::*name) const {
    const bool isBase = address.data() <= base.href.data() && base.href.data() < address.data() + address.size();
    if (isBase) return "";  // the files lie beside the page now
    if (const Names* const found = find(address)) return found->*name;
    const std::string url = base.source.resolve(address);
    if (url == address) return {};
    if (const Names* const found = find(url)) return found->*name;
    return base.href.empty() || isInScript ? std::nullopt : std::optional(url);
  }

  // What is longer stays as it is.
  static constexpr size_t kLongestAddress = 5000, kLongestId = 998;

  // One pass: src, href and background, url(...) in styles, and each cid: wherever it stands.
  std::string withNewReferences(std::string_view html, const MimeMessage2& part, std::string Names::*name) const {
    Base base{part.hasType("text/css") ? std::string_view() : findBase(html), {}};
    base.source.base = locationOf(part, m_log);
    if (!base.href.empty()) base.source.base = base.source.resolve(withoutEscapes(base.href));
    if (!isWebUrl(base.source.base)) base.source.base.clear();
    std::string out;
    out.reserve(html.size() + html.size() / 8);
    size_t copied = 0;
    const auto replace = [&](size_t from, size_t to, const std::string& text) {
      out.append(html.substr(copied, from - copied)).append(text);
      copied = to;
    };
    bool isInTag = false;
    for (size_t at = 0; (at = html.find_first_of("<>=:(", at)) != html.npos; ++at) {
      if (html[at] == '<' || html[at] == '>') {
        isInTag = html[at] == '<' && at + 1 < html.size() && isAsciiAlpha(html[at + 1]);
      } else if (html[at] == '=') {
        size_t from = 0, to = 0;
        if (!findAttribute(html, at, from, to)) continue;
        const std::optional<std::string> reference = newReference(html.substr(from, to - from), base, !isInTag, name);
        if (!reference) continue;
        // With the blanks that some pages have around the sign. New quotes could end the text of a script.
        const bool isQuoted = html[from - 1] == '"' || html[from - 1] == '\'';
        const std::string quote(isQuoted || !isPlainValue(*reference) ? 1 : 0, isQuoted ? html[from - 1] : '"');
        replace(at, isQuoted ? to + 1 : to, "=" + quote + *reference + quote);
        at = to - 1;
      } else if (html[at] == '(') {
        size_t from = 0, to = 0;
        if (!findStyleUrl(html, at, from, to)) continue;
        const std::optional<std::string> reference = newReference(html.substr(from, to - from), base, false, name);
        if (!reference) continue;
        replace(from, to, *reference);
        at = to - 1;
      } else if (at >= copied + 3 && beginsNoCase(html.substr(at - 3), "cid:") &&
                 (at == 3 || !isWordChar(html[at - 4]))) {
        const std::string_view rest = html.substr(at + 1, kLongestId);
        const size_t end = at + 1 + std::min(rest.find_first_of("\"'<> \t\r\n()&;,\\"), rest.size());
        StringBuffer id(html.substr(at + 1, end - at - 1));
        auto found = m_byId.find(std::string(id.view()));
        if (found == m_byId.end()) {
          ContentCoding::urlDecodeSb(id);
          found = m_byId.find(std::string(id.view()));
        }
        if (found == m_byId.end()) continue;
        replace(at - 3, end, found->second.*name);
        at = end - 1;
      }
    }
    return out.append(html.substr(copied));
  }

  // The value of one of the three attributes, around the "=" at that place.
  static bool findAttribute(std::string_view html, size_t sign, size_t& from, size_t& to) {
    size_t end = sign;
    while (end > 0 && isTextSpace(html[end - 1])) --end;
    size_t start = end;
    while (start > 0 && end - start < 11 && isWordChar(html[start - 1])) --start;
    const std::string_view name = html.substr(start, end - start);
    if (!sameNoCase(name, "src") && !sameNoCase(name, "href") && !sameNoCase(name, "background")) return false;
    from = sign + 1;
    while (from < html.size() && isTextSpace(html[from])) ++from;
    if (from == html.size()) return false;
    const char quote = html[from];
    const bool isQuoted = quote == '"' || quote == '\'';
    if (isQuoted) ++from;
    const std::string_view near = html.substr(0, from + kLongestAddress + 1);
    to = isQuoted
             ? near.find(quote, from)
             : size_t(firstOf<'>', ' ', '\t', '\r', '\n'>(near.data() + from, near.data() + near.size()) - near.data());
    return to != near.npos && to > from && to - from <= kLongestAddress;
  }

  // What stands in url(...), without quotes. They may be escaped, in an attribute.
  static bool findStyleUrl(std::string_view html, size_t open, size_t& from, size_t& to) {
    if (open < 3 || !beginsNoCase(html.substr(open - 3), "url(")) return false;
    from = open + 1;
    while (from < html.size() && isTextSpace(html[from])) ++from;
    std::string_view end = ")";
    for (const std::string_view quote : {"\"", "'", "&quot;", "&#39;"}) {
      if (html.substr(from).starts_with(quote)) end = quote;
    }
    if (end != ")") from += end.size();
    to = html.substr(0, from + kLongestAddress).find(end, from);
    if (to == html.npos) return false;
    while (to > from && isTextSpace(html[to - 1])) --to;
    return to > from && !beginsNoCase(html.substr(from), "cid:");
  }

  // The page is written in the charset that it declares.
  void declareCharset(StringBuffer& html) {
    StringBuffer charset;
    const bool saysWide = _qxHtmlHelp::findCharset(html.view(), charset);
    if (charset.isEmpty()) {
      if (saysWide) _qxHtmlHelp::removeCharsetMetaTags(html);
      _qxHtmlHelp::addCharsetMetaTag(html, "utf-8", m_log);
      return;
    }
    const uint32_t codePage = uint32_t(codePageFromName(charset.getString()));
    if (codePage == 0 || codePage == CodePage::utf8 || html.is7bit() || !html.isValidUtf8()) return;
    DataBuffer converted;
    if (codePage != CodePage::utf7 &&
        EncodingConvert().EncConvert(CodePage::utf8, codePage, html.getString(), html.getSize(), converted, m_log)) {
      html.takeDataBuffer(converted);
    } else {
      _qxHtmlHelp::removeCharsetMetaTags(html);
      _qxHtmlHelp::addCharsetMetaTag(html, "utf-8", m_log);
    }
  }

  bool writePage(const StringBuffer& html) {
    XString path;
    FileSys::resolveAgainstDir(m_wanted.m_unpackDir, m_wanted.m_htmlFilename, path);
    m_log.LogDataX("writingHtmlFile", path);
    return (FileSys::ensureFileUtf8(path.getUtf8(), m_log) &&
            FileSys::writeFileUtf8(path.getUtf8(), html.getString(), html.getSize(), &m_log)) ||
           refuse("Failed to write HTML output file.", m_log);
  }

  const MhtmlUnpack& m_wanted;
  LogBase& m_log;
  MimeMessage2* m_html = nullptr;
  MimeMessage2* m_related = nullptr;
  std::string m_base;
  UniqueNames m_names;
  std::unordered_map<std::string, Names> m_byId, m_byLocation, m_byName;
};

bool MhtmlUnpack::unpackMime(std::string_view mime, bool isString, DataBuffer* htmlOut, LogBase& log) {
  const LogContextExitor context(log, "unpackMime");
  if (mime.empty()) return refuse("MHT is empty.", log);
  const char* const directory = m_unpackDir.isEmpty() ? "." : m_unpackDir.getUtf8();
  if (!FileSys::ensureDirUtf8(directory, log)) return refuse("Unpack directory does not exist.", log);
  MimeMessage2 root;
  root.loadMimeComplete(mime, isString, StringBuffer(), isString, log);
  return Unpacking(*this, log).run(root, htmlOut);
}

bool MhtmlUnpack::unpackMhtFile(const char* path, LogBase& log) {
  DataBuffer mime, utf8;
  if (!mime.loadFileUtf8(path, &log)) return false;
  if (!mime.view().starts_with("\xFF\xFE")) return unpackMime(withoutUtf8Mark(mime.view()), false, nullptr, log);
  mime.utf16LeToUtf8Db(utf8);
  return unpackMime(withoutUtf8Mark(utf8.view()), true, nullptr, log);
}

}  // namespace tolvane

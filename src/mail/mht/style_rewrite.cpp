/*
 * Walks through a style sheet once, from front to back, and copies it with its imports and url()
 * references changed. A Pass handles one sheet: step() finds the next construct, import() pastes
 * in the sheet that it loads, and url() refers backgrounds to parts or writes full addresses. An
 * imported sheet goes through load() and a Pass of its own before it is pasted, so the outer pass
 * doesn't scan it again. The passes of one StyleRewriter share m_imported, which stops sheets that
 * import each other, and m_resources, which gathers the pictures.
 */
#include "mail/mht/style_rewrite.h"

#include <algorithm>

#include "core/log/mask.h"
#include "core/string/replace.h"
#include "core/string/text_view.h"
#include "mail/mht/mht_fetch.h"
#include "mail/mht/mht_parts.h"
#include "text/charset.h"
#include "text/encoding_convert.h"
#include "text/unicode.h"

namespace tolvane {

using std::string_view;

namespace {

constexpr int kDeepestImport = 5;

// Some sheets are written as if they stood in a page.
std::string withoutMarkup(string_view css) {
  std::string out;
  for (size_t at = 0; at < css.size();) {
    const size_t tag = std::min(css.find('<', at), css.size());
    out += css.substr(at, tag - at);
    const string_view rest = css.substr(tag);
    if (beginsNoCase(rest, "<style") || beginsNoCase(rest, "</style")) {
      // If the tag has no '>', min() gives the last index, and the rest of the sheet is dropped.
      at = std::min(css.find('>', tag), css.size() - 1) + 1;
    } else {
      out += rest.substr(0, 1);
      at = tag + 1;
    }
  }
  // What is left of "</" could end the style element in a page. To CSS the backslash changes
  // nothing, since an escaped slash is still a slash.
  replaceAll(out, "</", "<\\/");
  return out;
}

std::string toUtf8(string_view bytes, string_view charset, LogBase& log) {
  constexpr uint32_t kWestern = 1252;
  const string_view text = withoutUtf8Mark(bytes);
  // Valid UTF-8 wins over the charset that the server named. The name counts only for other bytes,
  // and Western is the fallback.
  if (isValidUtf8(text.data(), text.size(), uint32_t(text.size()))) return std::string(text);
  const uint32_t codePage = uint32_t(codePageFromName(std::string(charset).c_str()));
  DataBuffer out;
  EncodingConvert()
      .EncConvert(codePage ? codePage : kWestern, CodePage::utf8, text.data(), text.size(), out, log)
      .anyway();
  return std::string(out.view());
}

// Between quotes, whatever it holds.
std::string quoted(string_view url) {
  std::string out = "\"";
  for (const char c : url) {
    // A quote or line break would end the string, and a backslash would start an escape. A double
    // quote becomes %22, and a line feed %0A.
    if (c == '"' || c == '<' || c == '\\' || uint8_t(c) < 32) {
      out.append({'%', kHexUpper[uint8_t(c) >> 4], kHexUpper[uint8_t(c) & 15]});
    } else {
      out += c;
    }
  }
  return out += '"';
}

}  // namespace

// One way through a sheet.
class StyleRewriter::Pass {
 public:
  Pass(StyleRewriter& styles, string_view css, const MhtSource& source, bool hasMoved, int level)
      : m_styles(styles), m_css(css), m_source(source), m_hasMoved(hasMoved), m_level(level) {}

  std::string run() {
    while (m_at < m_css.size()) step();
    return m_out.append(m_css.substr(m_copied));
  }

 private:
  void step() {
    const char c = m_css[m_at];
    const string_view rest = m_css.substr(m_at);
    if (rest.starts_with("/*")) {
      // With only space before it, a comment doesn't belong to the declaration, which then begins
      // behind it. Otherwise url() would not find "background" at the start.
      const bool isFirst = skipTextSpace(m_css.data() + m_declaration, rest.data()) == rest.data();
      m_at = endOf("*/", m_at + 2);
      if (isFirst) m_declaration = m_at;
    } else if (c == '"' || c == '\'') {
      m_at = endOfString(m_at);
    } else if (c == ';' || c == '{' || c == '}') {
      m_declaration = ++m_at;
    } else if (c == '@' && beginsNoCase(rest, "@import")) {
      import();
    } else if ((c == 'u' || c == 'U') && beginsNoCase(rest, "url(")) {
      url();
    } else {
      ++m_at;
    }
  }

  size_t endOf(string_view mark, size_t from) const {
    const size_t at = m_css.find(mark, from);
    return at == m_css.npos ? m_css.size() : at + mark.size();
  }

  // A string ends with its line at the latest.
  size_t endOfString(size_t at) const {
    const char quote = m_css[at++];
    for (; at < m_css.size() && m_css[at] != '\n'; ++at) {
      if (m_css[at] == '\\') {
        ++at;
      } else if (m_css[at] == quote) {
        return at + 1;
      }
    }
    // A backslash as the last character moves at beyond the end, so it is limited here.
    return std::min(at, m_css.size());
  }

  void skipSpace() {
    while (m_at < m_css.size() && isTextSpace(m_css[m_at])) ++m_at;
  }

  // The reference that begins here, with or without quotes.
  string_view readReference(string_view stops) {
    skipSpace();
    const size_t start = m_at;
    if (start < m_css.size() && (m_css[start] == '"' || m_css[start] == '\'')) {
      m_at = endOfString(start);
      // For "a.png" at 10, m_at becomes 17 and the substr() holds a.png with its closing quote,
      // which the next line cuts off.
      const string_view text = m_css.substr(start + 1, m_at - start - 1);
      return trimmedView(text.substr(0, text.find(m_css[start])));
    }
    m_at = std::min(m_css.find_first_of(stops, start), m_css.size());
    return trimmedView(m_css.substr(start, m_at - start));
  }

  // Copies what lies between the last change and from, then adds the text. The caller must first
  // move m_at behind the part that is replaced, because copying resumes there.
  void replace(size_t from, string_view text) {
    m_out.append(m_css.substr(m_copied, from - m_copied)).append(text);
    m_copied = m_at;
  }

  void import() {
    const size_t start = m_at;
    m_at += string_view("@import").size();
    skipSpace();
    const bool isUrl = beginsNoCase(m_css.substr(m_at), "url(");
    if (isUrl) m_at += 4;
    const string_view reference = readReference(isUrl ? ");{}" : "; \t\r\n{}");
    skipSpace();
    if (isUrl && m_at < m_css.size() && m_css[m_at] == ')') ++m_at;
    const size_t end = std::min(m_css.find_first_of(";{}", m_at), m_css.size());
    // An import must end with a semicolon or with the sheet. Anything else is left as it stands.
    if (reference.empty() || (end < m_css.size() && m_css[end] != ';')) {  // no such rule
      m_at = end;
      return;
    }
    const string_view media = trimmedView(m_css.substr(m_at, end - m_at));
    m_at = m_declaration = std::min(end + 1, m_css.size());

    const std::string address = m_source.resolve(reference);
    m_styles.m_log.LogDataQP("StyleUrlQP", address.data(), address.size());
    std::string sheet;
    // An import that stays needs its full address if the sheet has moved, as a relative one would
    // now lead elsewhere.
    if (!m_source.mayEmbed(address) || m_level >= kDeepestImport) {
      if (m_hasMoved) replace(start, "@import " + quoted(address) + " " + std::string(media) + ";");
    } else if (!m_styles.m_imported.insert(address).second) {
      // A sheet that was met before is dropped, which also ends circles: if a.css imports b.css,
      // the import of a.css in there vanishes.
      replace(start, "");
    } else if (!m_styles.load(address, m_level + 1, sheet)) {
      if (m_hasMoved) replace(start, "@import " + quoted(address) + " " + std::string(media) + ";");
    } else if (media.empty() || beginsNoCase(media, "layer") || beginsNoCase(media, "supports")) {
      replace(start, sheet + "\n");
    } else {
      // The condition of the import must still hold for the pasted rules, so "print" becomes an
      // @media block around them.
      replace(start, "@media " + std::string(media) + " {\n" + sheet + "\n}\n");
    }
  }

  void url() {
    const string_view property = m_css.substr(m_declaration, m_at - m_declaration);
    const char* const name = skipTextSpace(property.data(), property.data() + property.size());
    const bool isBackground = beginsNoCase({name, size_t(property.data() + property.size() - name)}, "background");
    m_at += 4;
    skipSpace();
    const size_t start = m_at;
    const string_view reference = readReference(")");
    const size_t end = m_at;
    m_at = endOf(")", m_at);
    // A reference that begins with '#' points into the document itself and stays.
    if (reference.empty() || reference[0] == '#') return;
    std::string address = m_source.resolve(reference);
    if (isBackground && m_styles.m_embedsBackgrounds && m_source.mayEmbed(address) &&
        m_styles.m_resources.wantsImage(address)) {
      logMasked(m_styles.m_log, "combinedBgUrl", address);
      address = m_styles.m_resources.refer(address);
    } else if (!m_hasMoved) {
      return;
    }
    if (address == reference) return;
    // replace() resumes copying at m_at, so m_at goes back to the end of the reference for a
    // moment. In url( a.png ) that is index 11, and the bracket there is copied from the source;
    // scanning then goes on at 12.
    const size_t behind = std::exchange(m_at, end);
    replace(start, quoted(address));
    m_at = behind;
  }

  StyleRewriter& m_styles;
  const string_view m_css;
  const MhtSource& m_source;
  const bool m_hasMoved;
  const int m_level;
  size_t m_at = 0, m_copied = 0;
  size_t m_declaration = 0;  // where the one begins that we are in
  std::string m_out;
};

std::string StyleRewriter::rewriteSheet(string_view css, const MhtSource& source, bool hasMoved, int level) {
  return Pass(*this, css, source, hasMoved, level).run();
}

bool StyleRewriter::download(const std::string& url, std::string& css) {
  m_imported.insert(withoutEscapes(url));  // it may name itself
  return load(url, 0, css);
}

bool StyleRewriter::load(string_view url, int level, std::string& css) {
  Fetched sheet;
  if (!m_fetcher.getResource(url, sheet)) return false;
  // A loaded sheet is about to stand somewhere else, so hasMoved is true and its references are
  // resolved against its own source. On failure css stays untouched.
  css = rewriteSheet(withoutMarkup(toUtf8(sheet.bytes.view(), sheet.charset.view(), m_log)), sheet.source, true, level);
  return true;
}

}  // namespace tolvane

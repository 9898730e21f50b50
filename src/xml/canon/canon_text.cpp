/*
 * Gathers output in a block before it reaches the sink, escapes text for canonical XML, resolves
 * references, normalizes attribute values and joins values of xml:base. A reference in an
 * attribute value goes through resolve, which hands back a character or an entity; appendValue
 * then descends into the entity's text one level deeper. A refusal by the sink sticks in m_ok and
 * shows in the result of flush, which also has to follow the last piece, or the rest of the block
 * stays unsent.
 */
#include "xml/canon/canon_text.h"

#include "core/log/log_base.h"
#include "core/string/first_of.h"
#include "text/utf.h"
#include "xml/canon/xml_scan.h"

namespace tolvane {

namespace {

std::string_view utf8Of(char32_t c, uint8_t (&bytes)[4]) {
  return {reinterpret_cast<const char*>(bytes), size_t(utf::storeUtf8(bytes, c) - bytes)};
}

char32_t predefinedCharacter(std::string_view name) {
  return name == "amp"    ? '&'
         : name == "lt"   ? '<'
         : name == "gt"   ? '>'
         : name == "quot" ? '"'
         : name == "apos" ? '\''
                          : 0;
}

// Tabs and line ends arrive here from character references alone; appendValue turns those written
// literally into spaces.
void appendValueCharacter(char32_t c, std::string& out) {
  uint8_t bytes[4];
  out += c == '&'    ? "&amp;"
         : c == '<'  ? "&lt;"
         : c == '"'  ? "&quot;"
         : c == '\t' ? "&#x9;"
         : c == '\n' ? "&#xA;"
         : c == '\r' ? "&#xD;"
                     : utf8Of(c, bytes);
}

const char* firstSpecialInValue(const char* p, const char* end) { return firstOf<'&', '"', '\t', '\r', '\n'>(p, end); }

// After unique no run is longer than one space, so one removal at each end is enough.
void collapseSpaces(std::string& text) {
  text.erase(std::unique(text.begin(), text.end(), [](char a, char b) { return a == ' ' && b == ' '; }), text.end());
  if (text.ends_with(' ')) text.pop_back();
  if (text.starts_with(' ')) text.erase(0, 1);
}

// "." and ".." are folded; a relative path keeps the ".." that lead out of it.
std::string withoutDotSegments(std::string_view path) {
  const bool isAbsolute = path.starts_with('/');
  std::vector<std::string_view> segments;
  std::string_view segment;
  // The loop also takes the empty segment behind a final slash, which makes the result keep that
  // slash: "a/b/" stays as it is, while "a/b/../c" gives "a/c".
  for (size_t at = 0; at <= path.size(); at += segment.size() + 1) {
    segment = path.substr(at, path.find('/', at) - at);
    if (segment == ".." && !segments.empty() && segments.back() != "..") {
      segments.pop_back();
    } else if (!segment.empty() && segment != "." && !(segment == ".." && isAbsolute)) {
      segments.push_back(segment);
    }
  }
  std::string result = isAbsolute ? "/" : "";
  for (const std::string_view kept : segments) result.append(kept) += '/';
  if (!segment.empty() && segment != "." && segment != "..") result.pop_back();
  return result;
}

// The length of "scheme:", and of that with the "//authority" behind it.
size_t schemeLength(std::string_view uri) {
  const size_t at = uri.find_first_of(":/?#");
  return at != uri.npos && uri[at] == ':' ? at + 1 : 0;
}
size_t originLength(std::string_view uri) {
  const size_t scheme = schemeLength(uri);
  return uri.substr(scheme).starts_with("//") ? std::min(uri.find_first_of("/?#", scheme + 2), uri.size()) : scheme;
}

}  // namespace

// What the block holds goes first, to keep the order; the text then reaches the sink without
// passing through the block.
void CanonOutput::putLong(std::string_view text) { m_ok = flush() && m_sink(text); }

// The block is emptied even after a refusal, so that put can go on, but the sink is not called
// again.
bool CanonOutput::flush() {
  if (m_size) m_ok = m_ok && m_sink({m_block, m_size});
  m_size = 0;
  return m_ok;
}

void CanonOutput::putLines(std::string_view text) {
  for (size_t at; (at = text.find('\r')) != text.npos;) {
    put(text.substr(0, at));
    text.remove_prefix(at + 1);
    // The LF of a CR LF stays in the text and goes out with the next piece. Both must come in the
    // same call, since a pair split over two calls would give two line ends.
    if (!text.starts_with('\n')) put("\n");
  }
  put(text);
}

void CanonOutput::putEscaped(std::string_view text) {
  for (const char* p = text.begin();;) {
    const char* const special = firstOf<'&', '<', '>'>(p, text.end());
    putLines({p, special});
    if (special == text.end()) return;
    putCharacter(char32_t(*special));
    p = special + 1;
  }
}

void CanonOutput::putCharacter(char32_t c) {
  uint8_t bytes[4];
  put(c == '&' ? "&amp;" : c == '<' ? "&lt;" : c == '>' ? "&gt;" : c == '\r' ? "&#xD;" : utf8Of(c, bytes));
}

CanonReferences::Reference CanonReferences::failure(const char* message, std::string_view name) {
  constexpr size_t kLongestLoggedName = 200;
  m_log.LogError(message);
  if (!name.empty()) m_log.LogData("entityName", std::string(name.substr(0, kLongestLoggedName)).c_str());
  return {};
}

CanonReferences::Reference CanonReferences::resolve(std::string_view text, int level) {
  const char* const semicolon = firstOf<';'>(text.begin(), text.end());
  if (semicolon == text.end()) return failure("Non-terminated entity.", {});
  const std::string_view name(text.begin() + 1, semicolon);
  if (const char32_t c = name.starts_with('#') ? xmlCharacterOf(name) : predefinedCharacter(name)) {
    return {semicolon + 1, c};
  }
  const std::string* const entity = m_dtd.findEntity(name);
  if (!entity) return failure("No entity definition found", name);
  // A reference at level 0 starts a new count, and an entity met twice under one count is refused,
  // even side by side: if a is "&b;&b;", the second &b; fails.
  if (level == 0) ++m_expansion;
  size_t& last = m_lastExpansionOf[entity];
  if (last == m_expansion) return failure("Recursive entity reference.", name);
  last = m_expansion;
  if (level == kMaxLevel) return failure("Entities are nested too deeply.", name);
  return charge(entity->size()) ? Reference{semicolon + 1, 0, entity} : Reference{};
}

// The sum runs over the life of the object, so once it is past the limit, later charges fail as
// well.
bool CanonReferences::charge(size_t bytes) {
  m_addedBytes += bytes;
  if (m_addedBytes > kMaxAddedBytes) m_log.LogError("Entities, default attributes and namespaces add more than 64 MB.");
  return m_addedBytes <= kMaxAddedBytes;
}

bool CanonReferences::normalize(std::string_view& value, bool isTokenized, int level) {
  if (!isTokenized && firstSpecialInValue(value.begin(), value.end()) == value.end()) return true;
  std::string text;
  if (!appendValue(value, level, text)) return false;
  if (isTokenized) collapseSpaces(text);
  // The view moves to a kept copy only if something changed. A deque leaves its elements in place
  // as it grows at the end, so earlier views stay valid.
  if (text != value) value = keep(std::move(text));
  return true;
}

bool CanonReferences::appendValue(std::string_view value, int level, std::string& out) {
  for (const char* p = value.begin();;) {
    const char* const special = firstSpecialInValue(p, value.end());
    out.append(p, special);
    const std::string_view rest(special, value.end());
    if (rest.empty()) return true;
    p = special + 1;
    if (*special == '"') {
      appendValueCharacter('"', out);
    } else if (*special != '&') {
      // The line ends of an entity's text were joined when it was declared.
      if (level > 0 || !rest.starts_with("\r\n")) out += ' ';
    } else {
      const Reference reference = resolve(rest, level);
      if (!(p = reference.end)) return false;
      if (!reference.entity) appendValueCharacter(reference.character, out);
      if (reference.entity && !appendValue(*reference.entity, level + 1, out)) return false;
    }
  }
}

std::string joinXmlBase(std::string_view base, std::string_view reference) {
  if (schemeLength(reference)) return std::string(reference);
  if (reference.starts_with("//")) return std::string(base.substr(0, schemeLength(base))).append(reference);
  const std::string_view path = reference.substr(0, reference.find_first_of("?#"));
  // A reference that is empty or a mere fragment keeps the query of the base: "a?q" with "#x"
  // gives "a?q#x", but with "?r" it gives "a?r".
  base = base.substr(0, base.find_first_of(reference.empty() || reference[0] == '#' ? "#" : "?#"));
  if (path.empty()) return std::string(base).append(reference);

  const std::string_view origin = base.substr(0, originLength(base));
  std::string joined;
  if (!path.starts_with('/')) {
    joined = withoutDotSegments(base.substr(origin.size()));
    // Drops the last segment. The folding has already turned a base like "a/b/.." into "a/", so
    // that directory survives the cut; "../../c" below it then gives "../c".
    joined.erase(joined.rfind('/') + 1);
    if (joined.empty() && origin.size() > schemeLength(base)) joined = "/";
  }
  // The query and fragment of the reference are added after the folding, so dots in them stay as
  // they are.
  return std::string(origin).append(withoutDotSegments(joined.append(path))).append(reference.substr(path.size()));
}

}  // namespace tolvane

/*
 * Reads a DOCTYPE with a small cursor and records what changes the canonical form: entity texts,
 * attribute types and attribute defaults. loadDtd finds the subset and readSubset goes through its
 * declarations, passing attribute lists to parseAttlist and entities to parseEntity. The three
 * share one Reader, and each leaves it behind what it has read. Lookups then give pointers into
 * the maps. Along the way m_mayHideContent is raised and never lowered.
 */
#include "xml/canon/xml_dtd.h"

#include <utility>

#include "core/log/log_base.h"
#include "core/string/first_of.h"
#include "core/string/text_view.h"
#include "text/utf.h"
#include "xml/canon/xml_scan.h"

namespace tolvane {

class _qxXmlDtd::Reader {
 public:
  explicit Reader(std::string_view text) : m_at(text.begin()), m_end(text.end()) {}

  const char* position() const { return m_at; }
  std::string_view rest() const { return {m_at, m_end}; }
  // Null, the result of a failed skip, moves to the end, so that loops on peek() stop by
  // themselves.
  void moveTo(const char* p) { m_at = p ? p : m_end; }

  // These pass over blanks first. 0 stands for the end of the text.
  char peek() {
    m_at = skipTextSpace(m_at, m_end);
    return m_at < m_end ? *m_at : 0;
  }
  bool atQuote() { return peek() == '"' || peek() == '\''; }
  bool take(std::string_view word) {
    if (!peek() || !rest().starts_with(word)) return false;
    m_at += word.size();
    return true;
  }
  template <char... Stops>
  std::string_view token() {
    peek();
    return upTo<' ', '\t', '\r', '\n', '>', Stops...>();
  }

  template <char... Stops>
  std::string_view upTo() {
    const char* const start = m_at;
    m_at = firstOf<Stops...>(m_at, m_end);
    return {start, m_at};
  }

  // At a quote.
  std::string_view literal() {
    // Gives the text without its quotes. If the closing quote is missing, that is all the rest.
    const std::string_view text = *m_at++ == '"' ? upTo<'"'>() : upTo<'\''>();
    if (m_at < m_end) ++m_at;
    return text;
  }

  template <char... Stops>
  void skipOutsideQuotesTo() {
    // A stop character inside quotes does not count, so a > in an entity's value does not end its
    // declaration.
    for (upTo<'"', '\'', Stops...>(); atQuote(); upTo<'"', '\'', Stops...>()) literal();
  }

  void skipDeclaration() {
    skipOutsideQuotesTo<'>'>();
    take(">");
  }

 private:
  const char* m_at;
  const char* m_end;
};

namespace {

std::string replacementText(std::string_view literal) {
  std::string text;
  for (size_t i = 0; i < literal.size(); ++i) {
    if (literal.substr(i).starts_with("&#")) {
      // Stopping at the next & as well keeps an unfinished reference from swallowing the one
      // behind it.
      const size_t end = literal.find_first_of("&;", i + 1);
      const bool ends = end != literal.npos && literal[end] == ';';
      // Only character references are replaced here: &#60;a&amp; becomes <a&amp; and the named one
      // waits until the entity is used. One that gives no character stays as written.
      if (const char32_t c = ends ? xmlCharacterOf(literal.substr(i + 1, end - i - 1)) : 0) {
        uint8_t bytes[4];
        text.append(bytes, utf::storeUtf8(bytes, c));
        i = end;
        continue;
      }
    }
    // A CR before a line feed is dropped and a lone one becomes a line feed. A CR from a character
    // reference has been added above and is kept.
    if (!literal.substr(i).starts_with("\r\n")) text += literal[i] == '\r' ? '\n' : literal[i];
  }
  return text;
}

const char* failure(const char* message, LogBase& log) {
  log.LogError(message);
  return nullptr;
}

}  // namespace

const char* _qxXmlDtd::loadDtd(std::string_view text, LogBase& log) {
  LogContextExitor context(log, "loadDtd");
  constexpr std::string_view kOpening = "<!DOCTYPE";
  const size_t start = text.find(kOpening);
  if (start == text.npos) return failure("Did not find <!DOCTYPE", log);
  Reader in(text.substr(start + kOpening.size()));
  // Passes the name of the document element. A bracket right behind it means that there is no
  // external identifier.
  in.token<'['>();
  if (in.take("[")) return readSubset(in, log);

  in.skipOutsideQuotesTo<'[', '>'>();
  if (in.take(">")) return in.position();
  if (!in.take("[")) return failure("Unclosed DOCTYPE", log);
  // The subset still has to be read to find its end and to learn whether it may hide content; its
  // declarations go away with this object.
  _qxXmlDtd unused;
  const char* const end = unused.readSubset(in, log);
  m_mayHideContent |= unused.m_mayHideContent;
  return end;
}

const char* _qxXmlDtd::readSubset(Reader& in, LogBase& log) {
  while (in.peek()) {
    if (in.rest().starts_with("<!--")) {
      const char* const end = skipXmlComment(in.rest());
      if (!end) return failure("Unterminated comment", log);
      in.moveTo(end);
    } else if (in.take("<!ELEMENT")) {
      in.skipDeclaration();
    } else if (in.take("<!ATTLIST")) {
      parseAttlist(in);
    } else if (in.take("]")) {
      if (in.take(">")) return in.position();
      m_mayHideContent = true;
    } else {
      m_mayHideContent = true;
      if (in.take("<!ENTITY")) {
        parseEntity(in, log);
      } else if (in.take("<!NOTATION")) {
        in.skipDeclaration();
      } else {
        // Anything unknown is passed one character at a time, so each round moves on and the loop
        // ends.
        in.moveTo(in.rest().starts_with("<?") ? skipXmlInstruction(in.rest()) : in.position() + 1);
      }
    }
  }
  return failure("No closing ']>'", log);
}

void _qxXmlDtd::parseAttlist(Reader& in) {
  ByName<Attribute>& attributes = m_attributes[std::string(in.token())];
  while (in.peek() && !in.take(">")) {
    Attribute& attribute = attributes[std::string(in.token())];
    const std::string_view type = in.token<'('>();
    // An enumeration such as (y|z) has no type word, so the token is empty and the attribute
    // counts as tokenized.
    attribute.isTokenized = type != "CDATA";
    if (in.take("(")) {
      in.upTo<')', '>'>();
      in.take(")");
    }
    // This takes #REQUIRED or #IMPLIED, which end the definition. Behind #FIXED the value is still
    // to come.
    if (!in.atQuote() && in.token() != "#FIXED") continue;
    if (!in.atQuote()) continue;
    m_mayHideContent = true;
    const bool isRecorded = in.peek() == '"';
    const std::string_view value = in.literal();
    if (!isRecorded) continue;
    attribute.hasDefault = true;
    attribute.defaultValue = value;
  }
}

void _qxXmlDtd::parseEntity(Reader& in, LogBase& log) {
  const std::string_view name = in.token();
  if (in.peek() == '"') {
    m_entities[std::string(name)] = replacementText(in.literal());
  } else if (!in.atQuote()) {
    LogContextExitor context(log, "externalEntity");
    log.LogData("entityType", std::string(in.token()).c_str());
    std::string publicId, uri;
    if (in.atQuote()) uri = in.literal();
    // With two literals the first was the public identifier, so it moves over and the second
    // becomes the URI; SYSTEM has just the one.
    if (in.atQuote()) publicId = std::exchange(uri, in.literal());
    if (!publicId.empty()) log.LogData("entityPublicId", publicId.c_str());
    if (!uri.empty()) log.LogData("entityUri", uri.c_str());
  }
  in.skipDeclaration();
}

// The pointer leads into the map, so a later loadDtd that declares the name again changes the text
// behind it.
const std::string* _qxXmlDtd::findEntity(std::string_view name) const {
  const auto found = m_entities.find(name);
  return found == m_entities.end() ? nullptr : &found->second;
}

const _qxXmlDtd::ByName<_qxXmlDtd::Attribute>* _qxXmlDtd::findAttributes(std::string_view element) const {
  const auto found = m_attributes.find(element);
  return found == m_attributes.end() ? nullptr : &found->second;
}

}  // namespace tolvane

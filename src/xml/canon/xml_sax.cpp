/*
 * Walks XML text and reports tags and character data by offset, without resolving references or
 * building a tree. saxParse goes through the top level and gives each element there to
 * parseDocTree, which alternates between a run of text and one piece of markup until m_depth is
 * back at 0. A handler that returns false stops the walk, as does malformed text. All positions
 * point into m_text, which must outlive the parse.
 */
#include "xml/canon/xml_sax.h"

#include "core/log/log_base.h"
#include "core/string/first_of.h"
#include "core/string/text_view.h"
#include "xml/canon/xml_dtd.h"

namespace tolvane {

namespace {

const char* orError(const char* position, const char* message, LogBase& log) {
  if (!position) log.LogError(message);
  return position;
}

const char* skipComment(std::string_view text, const char* whenNone, LogBase& log) {
  if (!text.starts_with("<!--")) return orError(nullptr, whenNone, log);
  return orError(skipXmlComment(text), "Unterminated XML comment.", log);
}

const char* skipInstruction(std::string_view text, LogBase& log) {
  return orError(skipXmlInstruction(text),
                 isXmlDeclaration(text) ? "XML declaration was not terminated." : "Unclosed processing instruction.",
                 log);
}

}  // namespace

bool _qxXmlSax::saxParse(std::string_view text, _qxXmlDtd& dtd, LogBase& log) {
  LogContextExitor context(log, "saxParse");
  m_text = text;
  // An & at or behind this offset has no semicolon after it, which scanCharData can thus tell
  // without a search. In a&b;c&d the value is 4: the & at 1 passes and the one at 5 fails. Without
  // a semicolon, npos + 1 gives 0 and each & fails.
  m_referencesEnd = text.rfind(';') + 1;
  m_readEverything = false;
  for (const char* p = text.data(); (p = firstOf<'<'>(p, text.end())) != text.end();) {
    const std::string_view rest = from(p);
    if (rest.starts_with("<?")) {
      p = skipInstruction(rest, log);
    } else if (rest.starts_with("<!DOCTYPE")) {
      p = dtd.loadDtd(rest, log);
    } else if (rest.starts_with("<!")) {
      p = skipComment(rest, "Expected an XML comment.", log);
    } else if (!(p = parseDocTree(p, log))) {
      // A walk that stops inside an element still gives true; m_readEverything stays false and
      // tells the difference.
      return true;
    }
    if (!p) return false;
  }
  m_readEverything = true;
  return true;
}

const char* _qxXmlSax::parseDocTree(const char* p, LogBase& log) {
  LogContextExitor context(log, "parseDocTree");
  m_depth = 0;
  p = parseStartTag(p, log);
  while (p && m_depth > 0) {
    const char* const markup = orError(scanCharData(p, log), "Error emitting text node.", log);
    // Called before each piece of markup, even with empty text, and with references and CDATA
    // sections as written. The text at the very end is reported too before the walk stops.
    if (!markup || !charData(offsetOf(p), {p, markup}, log) || markup == m_text.end()) return nullptr;
    const std::string_view rest = from(markup);
    p = rest.starts_with("</")   ? parseEndTag(markup, log)
        : rest.starts_with("<!") ? skipComment(rest, "Expected an XML comment..", log)
        : rest.starts_with("<?") ? skipInstruction(rest, log)
                                 : parseStartTag(markup, log);
  }
  return p;
}

const char* _qxXmlSax::parseStartTag(const char* p, LogBase& log) {
  const char* const next =
      orError(captureElementTag(from(p), m_tag, log),
              m_depth == 0 ? "Failed to capture initial doc node." : "Failed to capture inner element node.", log);
  if (!next || !startElement(offsetOf(p), m_tag, log)) return nullptr;
  if (m_tag.isEmptyElement) return emptyElementEnd(offsetOf(p), offsetOf(next - 1), log) ? next : nullptr;
  // Raised after startElement and lowered before endElement, so both run with the number of
  // elements around this one.
  ++m_depth;
  return next;
}

const char* _qxXmlSax::parseEndTag(const char* p, LogBase& log) {
  const char* const last = firstOf<'>'>(p, m_text.end());
  if (last == m_text.end()) return nullptr;
  // Blanks may stand before the > of an end tag. The name is passed on without being compared with
  // the start tag.
  std::string_view name(p + 2, last);
  while (!name.empty() && isTextSpace(name.back())) name.remove_suffix(1);
  --m_depth;
  return endElement(offsetOf(p), offsetOf(last), name, log) ? last + 1 : nullptr;
}

const char* _qxXmlSax::scanCharData(const char* p, LogBase& log) const {
  while ((p = firstOf<'<', '&'>(p, m_text.end())) != m_text.end()) {
    if (*p == '&') {
      // The step past the & keeps the next search from finding it again.
      if (offsetOf(p++) >= m_referencesEnd) return orError(nullptr, "Non-terminated entity.", log);
    } else if (!from(p).starts_with("<![CDATA[")) {
      break;
    } else if (!(p = skipXmlCdata(from(p)))) {
      // A section that is not terminated makes the rest of the text character data.
      return m_text.end();
    }
  }
  return p;
}

}  // namespace tolvane

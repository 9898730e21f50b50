/*
 * Measures a tag, splits it into a name and attributes without copying, and can write it again in
 * tidy form. htmlTagLength() finds the end; read() takes such a piece apart and leaves what
 * follows "=" to readValue(). The stored views point into the caller's text, which must outlive
 * the HtmlTag. cleanText() builds a new string and sends the values through
 * appendCleanHtmlValue().
 */
#include "docs/html/html_tag.h"

#include "core/string/first_of.h"
#include "core/string/text_view.h"

namespace tolvane {

namespace {

bool isQuote(char c) { return c == '"' || c == '\''; }

const char* findQuote(char quote, const char* p, const char* end) {
  return quote == '"' ? firstOf<'"'>(p, end) : firstOf<'\''>(p, end);
}

const char* endOfWord(const char* p, const char* end) { return std::find_if(p, end, isTextSpace); }

// Reads what follows "=". Tags that were copied out of a program have backslashes before their quotes.
const char* readValue(const char* p, const char* end, HtmlTag::Attribute& attribute) {
  const bool isEscaped = end - p > 1 && *p == '\\' && isQuote(p[1]);
  p += isEscaped;
  if (p == end || !isQuote(*p)) {
    attribute.value = {p, endOfWord(p, end)};
    attribute.quote = attribute.value.find('"') == std::string_view::npos ? '"' : '\'';
    return attribute.value.end();
  }
  attribute.quote = *p++;
  const char* closing = findQuote(attribute.quote, p, end);
  if (!isEscaped) {
    // Quotes behind a backslash are passed over, so "a \"b\" c" is one value. When no other quote
    // is left, as in "C:\", the first one closes. For an empty value bare[-1] is the opening
    // quote, so the look back stays inside the text.
    const char* bare = closing;
    while (bare != end && bare[-1] == '\\') bare = findQuote(attribute.quote, bare + 1, end);
    if (bare != end) closing = bare;
  }
  attribute.value = {p, closing};
  // The search stopped at the quote of \", so its backslash is still the last character of the
  // value.
  if (isEscaped && attribute.value.ends_with('\\')) attribute.value.remove_suffix(1);
  return closing == end ? end : closing + 1;
}

}  // namespace

size_t htmlTagLength(std::string_view text) {
  const char* const end = text.end();
  for (const char* p = text.begin(); (p = firstOf<'>', '='>(p, end)) != end;) {
    if (*p == '>') return size_t(p + 1 - text.begin());
    p = skipTextSpace(p + 1, end);
    if (p != end && isQuote(*p)) {
      p = findQuote(*p, p + 1, end);
    } else {
      // An unquoted value is passed whole: in a=b="c> the second "=" opens no quoted value, and
      // the ">" ends the tag.
      p = firstOf<' ', '\t', '\r', '\n', '>'>(p, end);
    }
  }
  return 0;
}

void appendCleanHtmlValue(std::string_view value, std::string& out) {
  for (size_t i = 0; i < value.size(); ++i) {
    if (value.substr(i).starts_with("\\\"")) {
      out += "&quot;";
      ++i;
    } else if (value[i] != '\r') {
      out += value[i] == '\n' ? ' ' : value[i];
    }
  }
}

void HtmlTag::read(std::string_view text) {
  attributes.clear();
  if (text.ends_with('>')) text.remove_suffix(1);
  const char* const end = text.end();
  const char* p = skipTextSpace(text.begin() + text.starts_with('<'), end);
  kind = p != end && *p == '/' ? kEnd : kStart;
  if (kind == kEnd) p = skipTextSpace(p + 1, end);
  name = {p, std::find_if(p, end, [](char c) { return isTextSpace(c) || c == '/'; })};
  if (kind == kEnd) return;
  for (p = name.end(); p != end && attributes.size() < kMaxAttributes;) {
    if (isTextSpace(*p) || isQuote(*p) || *p == '/') {
      // The slash must be the last character before ">": "<br/>" is self-closed, "<br / >" is not.
      // An unquoted value takes its slash along, so href=x/ leaves a start tag.
      if (*p++ == '/' && p == end) kind = kSelfClosed;
      continue;
    }
    Attribute& attribute = attributes.emplace_back();
    // The name is empty when p stands at "="; that "=" is then consumed below, so every round
    // moves on.
    attribute.name = {p, std::find_if(p, end, [](char c) { return isTextSpace(c) || c == '=' || c == '/'; })};
    p = skipTextSpace(attribute.name.end(), end);
    if (p != end && *p == '=') p = readValue(skipTextSpace(p + 1, end), end, attribute);
  }
}

std::string_view HtmlTag::valueOf(std::string_view attributeName) const {
  for (const Attribute& attribute : attributes) {
    // The first of several equal names counts. A missing attribute and one without a value look
    // the same to the caller.
    if (sameNoCase(attribute.name, attributeName)) return trimmedView(attribute.value);
  }
  return {};
}

std::string HtmlTag::cleanText() const {
  std::string text = kind == kEnd ? "</" : "<";
  text += name;
  for (const auto& [attributeName, value, quote] : attributes) {
    text.append(" ").append(attributeName);
    if (!quote) continue;
    text.append("=") += quote;
    appendCleanHtmlValue(value, text);
    text += quote;
  }
  return text + (kind == kSelfClosed ? " />" : ">");
}

}  // namespace tolvane

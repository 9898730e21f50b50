/*
 * Keeps an XML text either in the buffer that the parser read or in a heap block with a header,
 * and turns special characters into entities and back. A text moves to a block when something is
 * first assigned or appended to it, while changes that only shrink it happen where it lies.
 * Decoding runs through decode, which overwrites its input and takes a function that recognises a
 * reference at a position; that function decides which references are resolved and which stay as
 * written.
 */
#include "xml/tree/xml_text.h"

#include <string.h>

#include <algorithm>
#include <array>
#include <new>

#include "core/string/number_text.h"
#include "core/string/string_buffer.h"
#include "text/utf.h"
#include "xml/canon/xml_scan.h"

namespace tolvane {

void XmlText::setSize(size_t size) {
  // In a borrowed text this NUL lands in the parser's source, so the size must not exceed the old
  // one there. Renewing the header also drops the bookmark, whose offset may no longer fit the
  // changed text.
  bytes()[size] = 0;
  if (isOwned()) header() = {size, header().capacity, {}};
}

void XmlText::moveToBlock(std::string_view head, std::string_view tail, size_t capacity) {
  auto* block = new (::operator new(sizeof(Header) + capacity + 1)) Header{0, capacity, {}};
  char* text = reinterpret_cast<char*>(block + 1);
  // Both parts are copied before clear runs, because they may point into the very block that it
  // wipes and frees.
  tail.copy(text + head.copy(text, head.size()), tail.size());
  clear();
  m_bits = reinterpret_cast<uintptr_t>(text) | kOwned;
  setSize(head.size() + tail.size());
}

void XmlText::freeBlock() {
  explicit_bzero(bytes(), header().size);
  ::operator delete(&header());
}

void XmlText::assign(std::string_view text) {
  if (text.empty()) return clear();
  moveToBlock(text, {}, text.size());
}

void XmlText::append(std::string_view text) {
  if (text.empty()) return;
  const std::string_view old = view();
  const size_t size = old.size() + text.size();
  // A borrowed text has other source bytes behind it and can't grow in place. The spare room keeps
  // repeated appends from copying each time: 10 bytes plus 5 get a capacity of 25, so the next 10
  // fit.
  if (!isOwned() || size > header().capacity) return moveToBlock(old, text, size + old.size());
  // A text that is part of this one can't overlap the target, since it ends at or before the old
  // end.
  text.copy(bytes() + old.size(), text.size());
  setSize(size);
}

void XmlText::trim() {
  shrink([](char* text, size_t size) {
    const std::string_view kept = trimmedView({text, size});
    std::memmove(text, kept.data(), kept.size());
    return kept.size();
  });
}

bool NameKey::matchesIgnoringCase(const char* name) const {
  return sameNoCase(m_name, name) || (m_anyPrefix && sameNoCase(m_name, afterPrefix(name)));
}

namespace xml {
namespace {

constexpr struct {
  char character;
  std::string_view text;
} kEntities[] = {{'&', "&amp;"},   {'<', "&lt;"},  {'>', "&gt;"},   {'"', "&quot;"},
                 {'\'', "&apos;"}, {'\t', "&#9;"}, {'\n', "&#10;"}, {'\r', "&#13;"}};

struct Reference {
  char32_t character = 0;
  size_t length = 0;  // 0: there is none
};

Reference entityAt(std::string_view text) {
  for (const auto& entity : kEntities) {
    if (text.starts_with(entity.text)) return {char32_t(entity.character), entity.text.size()};
  }
  return {};
}

Reference entityOrNumberAt(std::string_view text) {
  if (!text.starts_with("&#")) return entityAt(text);
  // The search starts behind the reference's own ampersand and also stops at another one, so that
  // an unfinished number doesn't swallow what follows. For "&#65;" end is 4, "#65" is parsed and
  // the length is 5.
  const size_t end = text.find_first_of("&;", 1);
  if (end == std::string_view::npos || text[end] != ';') return {};
  const char32_t character = xmlCharacterOf(text.substr(1, end - 1));
  return {character, character ? end + 1 : 0};
}

Reference entityOrAsciiAt(std::string_view text) {
  const Reference found = entityOrNumberAt(text);
  const bool isAscii = found.character <= '~' && (found.character >= ' ' || isTextSpace(char(found.character)));
  return isAscii ? found : Reference();
}

// No reference is shorter than its character.
size_t decode(char* text, size_t size, Reference (*referenceAt)(std::string_view)) {
  char* const end = text + size;
  char* to = static_cast<char*>(std::memchr(text, '&', size));
  if (!to) return size;
  // The write position never passes the read position, so no unread byte is lost. Decoded output
  // is not read again: "&amp;lt;" becomes "&lt;" and stops there.
  for (const char* from = to; from < end;) {
    const Reference found = *from == '&' ? referenceAt({from, end}) : Reference();
    if (found.length) {
      to = reinterpret_cast<char*>(utf::storeUtf8(reinterpret_cast<uint8_t*>(to), found.character));
      from += found.length;
    } else {
      *to++ = *from++;
    }
  }
  return size_t(to - text);
}

}  // namespace

bool isLocalName(std::string_view name) {
  static constexpr auto kIsAllowed = [] {
    std::array<bool, 256> table{};
    for (size_t c = 0; c < table.size(); ++c) table[c] = isNameByte(char(c)) && c != ':' && c != '!';
    return table;
  }();
  return !name.empty() && !cannotBeginName(name[0]) &&
         std::ranges::all_of(name, [](char c) { return kIsAllowed[uint8_t(c)]; });
}

size_t keepNameBytes(char* text, size_t size) {
  return size_t(std::remove_if(text, text + size, [](char c) { return !isNameByte(c); }) - text);
}

size_t keepTagBytes(char* text, size_t size) {
  size = keepNameBytes(text, size);
  // The leading marks are sought after the filter has run, since a byte that it drops may have
  // stood before one.
  char* const begin = std::find_if(text, text + size, [](char c) { return c != '!'; });
  return size_t(std::copy(begin, text + size, text) - text);
}

void lowerCaseAscii(std::string& text) { std::ranges::transform(text, text.begin(), asciiLower); }

// The character must be one of those in kEntities, as the search result is used without a check.
std::string_view entityFor(char c) {
  return std::ranges::find(kEntities, c, [](const auto& entity) { return entity.character; })->text;
}

// The text must not lie in out, whose block can move at an append, and specials may hold only
// characters from kEntities.
void appendEscaped(std::string_view text, std::string_view specials, XmlText& out) {
  for (;;) {
    const size_t plain = size_t(std::ranges::find_first_of(text, specials) - text.begin());
    out.append(text.substr(0, plain));
    if (plain == text.size()) return;
    out.append(entityFor(text[plain]));
    text.remove_prefix(plain + 1);
  }
}

size_t decodeEntities(char* text, size_t size) { return decode(text, size, entityOrAsciiAt); }

size_t decodeEntitiesAndNumbers(char* text, size_t size) { return decode(text, size, entityOrNumberAt); }

int64_t intValueOf(const char* stored) {
  if (!std::strchr(stored, '&')) return wholePartOf(stored);
  std::string text(stored);
  text.resize(decodeEntitiesAndNumbers(text.data(), text.size()));
  return wholePartOf(text.c_str());
}

bool appendDecoded(std::string_view stored, StringBuffer& out) {
  // Decoding never lengthens a text, so room for the stored size is enough; only the decoded size
  // is then added.
  char* room = out.getAppendPtr(stored.size());
  if (!room) return false;
  out.addToSize(uint32_t(decodeEntities(room, stored.copy(room, stored.size()))));
  return true;
}

// The result is valid only while both the stored text and scratch stay unchanged.
std::string_view decoded(std::string_view stored, std::string& scratch) {
  if (stored.find('&') == std::string_view::npos) return stored;
  scratch = stored;
  scratch.resize(decodeEntities(scratch.data(), scratch.size()));
  return scratch;
}

}  // namespace xml
}  // namespace tolvane

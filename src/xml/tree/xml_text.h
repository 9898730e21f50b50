// The texts of an XML tree, and the rules for names, keys and entities that all of its parts follow.
#pragma once
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>

#include "core/string/cstring.h"
#include "core/string/text_view.h"

namespace tolvane {

class StringBuffer;

// A text in the space of one pointer, always followed by a NUL. It lies in the source that the parser read until it
// has to grow, and in a block of its own from then on, which is wiped when it goes.
class XmlText {
 public:
  XmlText() = default;
  XmlText(const XmlText&) = delete;
  XmlText& operator=(const XmlText&) = delete;
  ~XmlText() { clear(); }

  const char* data() const { return reinterpret_cast<const char*>(m_bits & ~kOwned); }
  std::string_view view() const { return {data(), isOwned() ? header().size : std::strlen(data())}; }
  bool isEmpty() const { return isOwned() ? header().size == 0 : *data() == 0; }
  bool isOwned() const { return m_bits & kOwned; }
  int64_t heapBytes() const { return isOwned() ? int64_t(sizeof(Header) + header().capacity) : 0; }

  void borrow(char* text) {
    clear();
    m_bits = reinterpret_cast<uintptr_t>(text);
  }
  void assign(std::string_view text);  // these two: the text may be a part of this one
  void append(std::string_view text);
  void clear() {
    if (isOwned()) freeBlock();
    m_bits = reinterpret_cast<uintptr_t>("");
  }
  void swapOwned(XmlText& other) noexcept {  // neither lies in a source
    std::swap(m_bits, other.m_bits);
  }

  // shrink(char* bytes, size_t size) changes the text in place and returns its new size, which is no larger.
  template <class Shrink>
  void shrink(Shrink shrink) {
    if (!isEmpty()) setSize(shrink(bytes(), view().size()));
  }
  void trim();

  // For a text that is a list: what its reader knows of it. Only in a block of its own; forgotten at each change.
  struct Bookmark {
    int32_t count = 0;  // 0: not known
    int32_t index = 0;
    size_t offset = 0;  // of that item
  };
  Bookmark& bookmark() { return header().bookmark; }

 private:
  struct Header {
    size_t size, capacity;
    Bookmark bookmark;
  };
  static constexpr uintptr_t kOwned = uintptr_t(1) << 63;  // no address of a program has this bit

  char* bytes() const { return reinterpret_cast<char*>(m_bits & ~kOwned); }
  Header& header() const { return reinterpret_cast<Header*>(bytes())[-1]; }
  void setSize(size_t size);
  void moveToBlock(std::string_view head, std::string_view tail, size_t capacity);
  void freeBlock();

  uintptr_t m_bits = reinterpret_cast<uintptr_t>("");
};

// A tag or attribute name to look for. "*:name" matches that name under any prefix or none.
class NameKey {
 public:
  explicit NameKey(std::string_view key)
      : m_anyPrefix(key.starts_with("*:")), m_name(key.substr(m_anyPrefix ? 2 : 0)) {}

  bool matches(const char* name) const { return equals(name) || (m_anyPrefix && equals(afterPrefix(name))); }
  bool matchesIgnoringCase(const char* name) const;
  static const char* afterPrefix(const char* name) {
    const char* colon = std::strchr(name, ':');
    return colon ? colon + 1 : name;
  }

 private:
  bool equals(const char* name) const {
    for (const char c : m_name) {
      if (*name != c || !*name++) return false;
    }
    return !*name;
  }

  bool m_anyPrefix;
  std::string_view m_name;
};

namespace xml {

constexpr bool isNameByte(char c) {
  return isAsciiAlnum(c) || uint8_t(c) >= 0x80 || c == '!' || c == '-' || c == '.' || c == ':' || c == '_';
}
constexpr bool cannotBeginName(char c) { return isAsciiDigit(c) || c == '-' || c == '.'; }
bool isLocalName(std::string_view name);        // what may stand on either side of a colon, to a strict reader
size_t keepNameBytes(char* text, size_t size);  // returns the new size
size_t keepTagBytes(char* text, size_t size);   // likewise; what begins with "!" would be read as a comment
void lowerCaseAscii(std::string& text);

inline std::string_view orEmpty(const char* text) { return text ? text : ""; }

// The entity for one of & < > " and ', and for those blanks that a reader of attributes takes for a space.
std::string_view entityFor(char c);
void appendEscaped(std::string_view text, std::string_view specials, XmlText& out);

// These decode in place and return the new size. The first gives what scripts read: it leaves numeric references as
// they are, but for those to ASCII, with which a signed "1234" could be passed off as "12&#51;4".
size_t decodeEntities(char* text, size_t size);
size_t decodeEntitiesAndNumbers(char* text, size_t size);
int64_t intValueOf(const char* stored);  // with all its references resolved
bool appendDecoded(std::string_view stored, StringBuffer& out);
// The stored text itself when it holds no entity, and otherwise its decoded copy in `scratch`.
std::string_view decoded(std::string_view stored, std::string& scratch);

}  // namespace xml
}  // namespace tolvane

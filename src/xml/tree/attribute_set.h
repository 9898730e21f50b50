// The attributes of an element or of the XML declaration, in their order; a name may occur more than once.
//
// They lie in one text, each name and each value ended by a NUL, so that the parser can leave them in its source. A
// value is stored as a document has it, with its references unresolved: "&#10;" is written back as it was read. What
// goes in and out of the methods here is plain text, in which the five predefined entities are decoded.
#pragma once
#include <iterator>
#include <optional>

#include "xml/tree/xml_text.h"

namespace tolvane {

struct XmlAttribute {
  std::string_view name, stored;  // a NUL follows each

  bool getValue(StringBuffer& out) const { return xml::appendDecoded(stored, out); }  // appends
};

class AttributeSet {
 public:
  class Iterator {
   public:
    explicit Iterator(const char* at) { read(at); }
    const XmlAttribute& operator*() const { return m_attribute; }
    void operator++() { read(m_attribute.stored.data() + m_attribute.stored.size() + 1); }
    bool operator==(std::default_sentinel_t) const { return m_attribute.name.empty(); }

   private:
    void read(const char* at) {
      m_attribute.name = *at ? std::string_view(at) : std::string_view(at, 0);
      if (*at) m_attribute.stored = at + m_attribute.name.size() + 1;
    }
    XmlAttribute m_attribute;
  };
  Iterator begin() const { return Iterator(m_text.data()); }
  std::default_sentinel_t end() const { return {}; }

  int32_t getNumAttributes();  // these two take constant time in a loop from the first to the last
  std::optional<XmlAttribute> at(int32_t index);
  std::optional<XmlAttribute> find(std::string_view name) const;  // the first of that name
  bool getValue(std::string_view name, StringBuffer& out) const;  // appends
  bool hasAttribute(std::string_view name) const { return find(name).has_value(); }
  bool hasNameValue(std::string_view name, std::string_view value) const;
  // The flag is for the name. An empty value matches only an empty pattern.
  bool matchAttribute(const NameKey& name, bool caseSensitive, const char* pattern) const;

  // Bytes that no name may hold are left out, and adding puts "A" before a digit. An empty name changes nothing.
  void addAttribute(std::string_view name, std::string_view value) { append(validName(name), value, kEscaped); }
  void addStored(std::string_view name, std::string_view stored) { append(validName(name), stored, ""); }
  void updateAttribute(std::string_view name, std::string_view value);  // leaves one of that name, at the end
  bool removeAttribute(std::string_view name);                          // all of that name; false when there is none
  void copyFrom(const AttributeSet& other);
  void swap(AttributeSet& other);
  void clear() { m_text.clear(); }

  // Calls change(std::string& name, std::string& stored) for each attribute.
  template <class Change>
  void rewrite(Change change) {
    AttributeSet result;
    for (const XmlAttribute& attribute : *this) {
      std::string name(attribute.name), stored(attribute.stored);
      change(name, stored);
      result.append(name, stored, "");
    }
    clear();
    m_text.swapOwned(result.m_text);
  }

  void borrow(char* packed) { m_text.borrow(packed); }  // for the parser; a further NUL ends the list

 private:
  static std::string validName(std::string_view name);
  static constexpr std::string_view kEscaped = "&\t\n\r";  // in the values of scripts; quotes and brackets when written
  void append(std::string_view name, std::string_view value, std::string_view specials);
  void leaveSource();
  XmlText::Bookmark& bookmark();

  XmlText m_text;
};

}  // namespace tolvane

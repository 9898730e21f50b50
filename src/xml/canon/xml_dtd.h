// What the internal subset of a DOCTYPE adds to a document's canonical form: entities, and the defaults and types of
// attributes. External entities and subsets are never fetched. Filled by one thread; afterwards any may read it.
#pragma once
#include <map>
#include <string>
#include <string_view>

namespace tolvane {

class LogBase;

class _qxXmlDtd {
 public:
  template <class Value>
  using ByName = std::map<std::string, Value, std::less<>>;

  struct Attribute {
    bool isTokenized = false;  // of a type other than CDATA: blanks in its value are collapsed
    bool hasDefault = false;
    std::string defaultValue;  // as written
  };

  // Reads the first DOCTYPE of the text and gives the position behind it; null, with the reason logged, for none. A
  // later declaration replaces an earlier one. A subset that follows an external identifier is not recorded.
  const char* loadDtd(std::string_view text, LogBase& log);

  // Null when there is no such declaration. In an entity's text, character references and line ends are resolved.
  const std::string* findEntity(std::string_view name) const;
  const ByName<Attribute>* findAttributes(std::string_view element) const;

  // Whether a subset held anything but comments, ELEMENT declarations and ATTLIST declarations without quoted values:
  // something that can stand for content which a reader without a DTD does not see.
  bool mayHideContent() const { return m_mayHideContent; }

 private:
  class Reader;

  const char* readSubset(Reader& in, LogBase& log);
  void parseAttlist(Reader& in);
  void parseEntity(Reader& in, LogBase& log);

  ByName<std::string> m_entities;
  ByName<ByName<Attribute>> m_attributes;
  bool m_mayHideContent = false;
};

}  // namespace tolvane

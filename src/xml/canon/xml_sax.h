// Walks once over an XML text and tells a subclass of each tag and each run of text, with its offset in bytes: what
// signatures need and a tree cannot give. Offsets count from the first byte, a byte-order mark included.
//
// The walk is lenient: it decodes nothing and does not compare end tags with start tags. For one thread at a time.
#pragma once
#include <string_view>

#include "xml/canon/xml_scan.h"

namespace tolvane {

class _qxXmlDtd;

class _qxXmlSax {
 public:
  virtual ~_qxXmlSax() = default;

  // False for broken markup outside the document element. A fault inside it is logged and ends the walk with true, as
  // does a callback that gives false; readEverything() tells these from a walk to the end.
  bool saxParse(std::string_view text, _qxXmlDtd& dtd, LogBase& log);
  bool readEverything() const { return m_readEverything; }

 protected:
  // `offset` is that of the tag's "<", `last` that of its ">". The views point into the text.
  virtual bool startElement(size_t /*offset*/, const XmlStartTag&, LogBase&) { return true; }
  virtual bool endElement(size_t /*offset*/, size_t /*last*/, std::string_view /*name*/, LogBase&) { return true; }
  virtual bool emptyElementEnd(size_t /*offset*/, size_t /*last*/, LogBase&) { return true; }
  // What lies between two pieces of markup, as written, with its CDATA sections. May be empty.
  virtual bool charData(size_t /*offset*/, std::string_view /*text*/, LogBase&) { return true; }

 private:
  // Each gives the position behind what it read, or null.
  const char* parseDocTree(const char* p, LogBase& log);
  const char* parseStartTag(const char* p, LogBase& log);
  const char* parseEndTag(const char* p, LogBase& log);
  const char* scanCharData(const char* p, LogBase& log) const;

  std::string_view from(const char* p) const { return {p, m_text.end()}; }
  size_t offsetOf(const char* p) const { return size_t(p - m_text.data()); }

  std::string_view m_text;
  size_t m_referencesEnd = 0;  // behind the last ";": no reference can begin later
  size_t m_depth = 0;
  XmlStartTag m_tag;
  bool m_readEverything = false;
};

}  // namespace tolvane

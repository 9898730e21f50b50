// One strict pass over an XML text, which notes where every element lies, which ones bear an Id, and which ones are
// signatures. Whatever is digested is found here and never by searching the text or asking a tree.
//
// The text must outlive the scan. An object is for one thread at a time.
#pragma once
#include <cstdint>
#include <deque>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace tolvane {

class LogBase;

class SigScan {
 public:
  using Index = uint32_t;  // of an element, in the order of the text; 0 is the document element
  static constexpr Index kNone = UINT32_MAX;

  struct Element {
    uint32_t offset;      // of its "<"
    uint32_t endTag = 0;  // of the "<" of its end tag; for <a/> that of the "/>"
    uint32_t end = 0;     // behind its last ">"; 0 when it is never closed
    uint32_t nameSize;
    uint32_t depth;
    Index parent;
    Index behind = kNone;  // the first element that is neither this one nor inside it
    bool isEmptyElement;
    bool followsText, precedesText = false;  // more than blanks, with no other tag between
  };
  struct Id {
    auto operator<=>(const Id&) const = default;

    std::string_view value;  // with its references resolved
    Index element;
  };

  SigScan(std::string_view text, LogBase& log);
  SigScan(const SigScan&) = delete;
  SigScan& operator=(const SigScan&) = delete;

  // False, with the first fault in the log, for a text that is not well-formed or whose DOCTYPE can hide content. The
  // rest of the scan then tells what a lenient reader makes of it.
  bool checkWellFormed(LogBase& log) const;

  std::string_view text() const { return m_text; }
  Index size() const { return Index(m_elements.size()); }
  const Element& operator[](Index element) const { return m_elements[element]; }
  std::string_view nameOf(Index element) const {
    return m_text.substr(m_elements[element].offset + 1, m_elements[element].nameSize);
  }
  bool contains(Index outer, Index inner) const { return outer <= inner && inner < m_elements[outer].behind; }
  std::vector<Index> childrenOf(Index element) const;
  std::vector<size_t> pathTo(Index element) const;  // the offsets from the document element down to it; kNone: none

  std::span<const Id> findId(std::string_view value) const;  // one entry for each element that bears it
  // What has the shape of a signature, in any namespace: the shallowest first, then in the order of the text.
  const std::vector<Index>& signatures() const { return m_signatures; }
  // By name and namespace alone, in the order of the text: ds:Signature, and sig:UBLDocumentSignatures.
  const std::vector<Index>& dsigElements() const { return m_dsigElements; }
  const std::vector<Index>& ublElements() const { return m_ublElements; }
  // The SOAP header blocks that are meant for the next hop, in the order of the text.
  const std::vector<Index>& hopHeaders() const { return m_hopHeaders; }

 private:
  class Reader;
  bool hasSignatureParts(Index element) const;

  std::string_view m_text;
  const char* m_fault = nullptr;
  size_t m_faultOffset = 0;
  std::vector<Element> m_elements;
  mutable std::vector<Id> m_ids;  // sorted when the first one is asked for
  mutable bool m_idsAreSorted = false;
  std::deque<std::string> m_resolvedIds;
  std::vector<Index> m_signatures, m_dsigElements, m_ublElements, m_hopHeaders;
};

// A text or the value of an attribute with its character references and predefined entities resolved.
std::string resolveXmlReferences(std::string_view written);

}  // namespace tolvane

// The canonical form of XML (Canonical XML 1.0 and 1.1, Exclusive Canonicalization), of a whole document or of one
// element with all that it holds. It is made in one pass over the UTF-8 text, without a tree:
//
//   XmlCanon canon;
//   canon.leftOut = {{signatureOffset, signatureLength}};
//   canon.canonicalizeDocument(text, [&](std::string_view piece) { return hash.add(piece); }, log);
//
// An object holds settings only; any number of threads may use one that nobody changes. A failure is logged, and what
// was written before it stays. Well-formedness is not checked: a text that ends inside an element just ends there.
#pragma once
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace tolvane {

class LogBase;
class StringBuffer;

class XmlCanon {
 public:
  enum Method { kInclusive = 1, kExclusive = 2, kInclusive11 = 3 };
  struct Range {
    size_t offset, length;
  };
  using Sink = std::function<bool(std::string_view piece)>;

  Method method = kExclusive;
  bool withComments = false;
  bool emitPIs = true;                         // processing instructions outside the document element
  bool sortAttrsByQName = false;               // as some services do, instead of by namespace and local name
  bool emitInclusiveNs = true;                 // false: only what the exclusive rule asks for is declared
  std::vector<std::string> inclusivePrefixes;  // the PrefixList of the exclusive method; "#default" may be among them
  std::vector<Range> leftOut;                  // whole elements, from "<" through ">", in the order of the text

  void setPrefixList(std::string_view list);  // separated by blanks

  // Appends the form of the first element that has this Id; without an Id, of the first one at or behind the offset;
  // with an offset of 0 too, of the document. Blanks at the end of `out` are removed.
  bool xmlCanonicalize(std::string_view text, const char* fragmentId, size_t fragmentOffset, StringBuffer& out,
                       LogBase& log) const;

  bool canonicalizeDocument(std::string_view text, const Sink& sink, LogBase& log) const;

  // For an element whose place is known: `path` holds the offsets of the start tags from the document element down to
  // it. Of the rest of the text only the prolog and those tags are read.
  bool canonicalizeElement(std::string_view text, std::span<const size_t> path, const Sink& sink, LogBase& log) const;
};

}  // namespace tolvane

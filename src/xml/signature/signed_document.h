// A text with signatures in it, as a verifier reads it. What a signature covers is read from the canonical bytes of its
// SignedInfo, the very ones that are hashed. The tree is what scripts get to see; no verdict on content rests on it.
// An object is for one thread at a time.
#pragma once
#include "xml/cls_xml.h"
#include "xml/signature/signed_info.h"

namespace tolvane {

class SignedDocument {
 public:
  struct Signature {
    SignedInfo info;  // for one that is not located: what the tree says, to look at
    SigScan::Index element = SigScan::kNone;
    std::vector<SigScan::Index> objects;
    std::string canonicalSignedInfo;
    std::string id, value;        // the latter in base64
    const char* fault = nullptr;  // why it is not located
  };

  SignedDocument(StringBuffer& text, ClsXml& tree, LogBase& log);  // takes the text

  int32_t numSignatures() const { return int32_t(m_trees.size()); }
  NodeRef treeOf(int32_t index) const { return m_trees[size_t(index)]->node(); }
  const Signature& signature(int32_t index, LogBase& log);
  // Whether it is one and the same element to every reader. Nothing else may be verified.
  bool checkLocated(const Signature& signature, LogBase& log) const;

  SigDigester digesterFor(const Signature& signature) const { return {m_scan, signature.element, m_sortsByQName}; }
  bool sortsByQName() const { return m_sortsByQName; }

 private:
  const char* locate(size_t index, Signature& signature, LogBase& log) const;

  StringBuffer m_text;
  const SigScan m_scan;
  const bool m_sortsByQName, m_isDigiDoc;
  std::vector<XmlPtr> m_trees;
  std::map<int32_t, Signature> m_signatures;  // those that were asked for
};

}  // namespace tolvane

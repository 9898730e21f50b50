/*
 * Finds the signatures of a text and ties each one in the tree to the same element in a scan of
 * the raw text. The constructor takes over the text, scans it and collects the signatures of the
 * tree. A signature is read from the tree when first asked for, located in the scan and then kept.
 * Locating replaces what the tree said by what the canonical bytes say, or gives a reason that
 * checkLocated later refuses with. The two are matched by position, so both must list signatures
 * in the same order.
 */
#include "xml/signature/signed_document.h"

#include "core/log/refuse.h"
#include "xml/canon/xml_scan.h"
#include "xml/signature/doc_families.h"
#include "xml/signature/sig_tree.h"

namespace tolvane {
namespace {

// Fills m_text while m_scan is being initialized with a view of it. That needs m_text to be
// declared before m_scan, and to stay unchanged afterwards.
std::string_view moveText(StringBuffer& from, StringBuffer& to) {
  to.takeSb(from);
  return to.view();
}

}  // namespace

SignedDocument::SignedDocument(StringBuffer& text, ClsXml& tree, LogBase& log)
    : m_scan(moveText(text, m_text), log),
      m_sortsByQName(signersSortByQName(m_text.view(), log)),
      m_isDigiDoc(m_text.containsSubstring("SK-XML") && m_text.containsSubstring("<SignedDoc ")) {
  tree.findSignatures(m_trees, log);
}

const SignedDocument::Signature& SignedDocument::signature(int32_t index, LogBase& log) {
  if (const auto known = m_signatures.find(index); known != m_signatures.end()) return known->second;
  Signature signature;
  {
    LogNull quiet;
    const NodeRef element = treeOf(index);
    const TreeLock lock(*element);
    signature.info = SignedInfo::read(sig_tree::child(element.get(), "SignedInfo"), quiet);
    signature.id = sig_tree::attribute(element.get(), "Id");
    signature.value = sig_tree::base64Text(sig_tree::child(element.get(), "SignatureValue"));
  }
  signature.fault = locate(size_t(index), signature, log);
  return m_signatures[index] = std::move(signature);
}

const char* SignedDocument::locate(size_t index, Signature& signature, LogBase& log) const {
  LogNull quiet;
  // With different counts, a position in one list says nothing about the other, so no signature is
  // located.
  if (!m_scan.checkWellFormed(quiet) || m_scan.signatures().size() != m_trees.size())
    return signature.id.empty() ? "Unable to find the Signature." : "Unable to find the Signature by Id.";
  signature.element = m_scan.signatures()[index];

  const std::vector<SigScan::Index> parts = m_scan.childrenOf(signature.element);
  auto part = parts.begin();
  // Steps past the next child only if it has this name, so the calls below fix the order: a second
  // KeyInfo is left over, and the test for the end fails.
  const auto take = [&](std::string_view name) {
    if (part == parts.end() || xmlLocalNameOf(m_scan.nameOf(*part)) != name) return false;
    ++part;
    return true;
  };
  const bool beginsWell = take("SignedInfo") && take("SignatureValue");
  take("KeyInfo");
  while (take("Object")) signature.objects.push_back(part[-1]);
  if (!beginsWell || part != parts.end())
    return "The children of a Signature must be SignedInfo, SignatureValue, at most one KeyInfo, and then Objects.";

  // The tree only proposes the method: it counts once the canonical bytes say the same.
  XmlCanon canon = signature.info.canon.canonicalizer(m_sortsByQName);
  canon.emitInclusiveNs = !m_isDigiDoc;
  std::string& canonical = signature.canonicalSignedInfo;
  CanonBudget budget(m_scan.text().size());
  const XmlCanon::Sink sink = [&](std::string_view piece) {
    canonical.append(piece);
    return budget.spend(piece.size(), log);
  };
  // The first child is known to be the SignedInfo by now.
  if (!canon.canonicalizeElement(m_scan.text(), m_scan.pathTo(parts[0]), sink, log))
    return "Failed to canonicalize SignedInfo fragment.";
  SignedInfo covered = SignedInfo::read(TreeNode::parseXml(canonical, false).get(), log);
  if (covered.canon.canonicalizer(false).inclusivePrefixes != canon.inclusivePrefixes ||
      covered.canonUri != signature.info.canonUri) {
    return "Unable to get SignedInfo CanonicalizationMethod.";
  }
  signature.info = std::move(covered);
  return nullptr;
}

bool SignedDocument::checkLocated(const Signature& signature, LogBase& log) const {
  if (!signature.fault) return true;
  // Run again for its messages alone, since locate ran it with a quiet log.
  m_scan.checkWellFormed(log);
  return refuse(signature.fault, log);
}

}  // namespace tolvane

/*
 * Reads a SignedInfo element into plain structures: its methods and, for each Reference, the URI,
 * the transforms and the digest. The transforms are taken in document order and folded into one
 * SigTransforms, so a later one builds on what the earlier ones left. Nothing is refused here: an
 * unknown transform changes nothing, and unknown methods fall back to defaults.
 */
#include "xml/signature/signed_info.h"

#include "core/log/log_base.h"
#include "xml/signature/sig_tree.h"

namespace tolvane {
namespace {

using namespace sig_tree;

void logVerbose(const char* tag, const std::string& value, LogBase& log) {
  if (log.m_verboseLogging) log.LogData(tag, value.c_str());
}

std::optional<CanonMethod> readCanonMethod(const TreeNode* element) {
  std::optional<CanonMethod> canon = CanonMethod::ofUri(attribute(element, "Algorithm"));
  // The prefix list belongs to the exclusive forms, so one below an inclusive method is ignored.
  if (canon && canon->isExclusive()) canon->prefixList = attribute(child(element, "InclusiveNamespaces"), "PrefixList");
  return canon;
}

// No XPath is run: the expressions that leave something out are known by their looks.
void readXPath(std::string_view expression, SigTransforms& transforms) {
  using UblCut = SigTransforms::UblCut;
  // Tested first, because such an expression also contains "Signature" and, if written with
  // "not(", would be taken for the next case.
  if (hasPart(expression, "ancestor-or-self::sig:UBLDocumentSignatures")) {
    transforms.ublCut = hasPart(expression, "here()") ? UblCut::kAroundOwnSignature : UblCut::kAll;
  } else if (hasPart(expression, "Signature") && hasPart(expression, "not(ancestor-or-self")) {
    transforms.cut = SigTransforms::Cut::kAllSignatures;
  } else if (hasPart(expression, "not(ancestor-or-self") && hasPart(expression, kNextHandlerActor) &&
             hasPart(expression, kNextSoapActor)) {
    transforms.cutsHopHeaders = true;
  }
}

void readTransform(const TreeNode* element, SigTransforms& transforms, LogBase& log) {
  const std::string algorithm = attribute(element, "Algorithm");
  logVerbose("algorithm", algorithm, log);
  if (const std::optional<CanonMethod> canon = readCanonMethod(element)) {
    // An inclusive form cannot bring back what an exclusive one has dropped.
    if (canon->isExclusive() || !transforms.canon || !transforms.canon->isExclusive()) transforms.canon = canon;
    // Comments follow the last canonicalization even when its form was not taken over: exclusive
    // with comments, then inclusive without, stays exclusive and loses the comments.
    transforms.canon->withComments = canon->withComments;
  } else if (hasPartNoCase(algorithm, "xmldsig#base64")) {
    transforms.base64 = true;
  } else if (hasPart(algorithm, "enveloped-signature")) {
    // The wider cut stays, so this transform does not narrow an XPath that left out all
    // signatures. The values of Cut must therefore rise from narrow to wide.
    transforms.cut = std::max(transforms.cut, SigTransforms::Cut::kOwnSignature);
  } else if (hasPart(algorithm, "REC-xpath")) {
    readXPath(text(child(element, "XPath")), transforms);
  }
}

DSigReference readReference(const TreeNode* element, LogBase& log) {
  DSigReference reference;
  // A missing URI is kept apart from an empty one, because checkInternal lets only the missing one
  // mean a lone Object.
  reference.uri = findAttribute(element, "URI");
  logVerbose("Id", attribute(element, "Id"), log);
  logVerbose("URI", reference.uri.value_or(""), log);
  for (const TreeNode* transform : children(child(element, "Transforms"), "Transform")) {
    readTransform(transform, reference.transforms, log);
  }
  const std::string digestMethod = attribute(child(element, "DigestMethod"), "Algorithm");
  reference.hashId = digestOfUri(digestMethod).value_or(kDefaultDigest);
  reference.digestValue = base64Text(child(element, "DigestValue"));
  logVerbose("DigestMethod", digestMethod, log);
  logVerbose("DigestValue", reference.digestValue, log);
  return reference;
}

}  // namespace

bool DSigReference::isExternal() const {
  const std::string_view target = uri ? trimmedView(*uri) : "";
  // A blank URI means the document itself and one with "#" an element in it, so neither is
  // external.
  return !target.empty() && !target.starts_with('#');
}

SignedInfo SignedInfo::read(const TreeNode* element, LogBase& log) {
  SignedInfo info;
  const TreeNode* const canon = child(element, "CanonicalizationMethod");
  // Kept even when the identifier is unknown, so that a verifier can report it and compare it,
  // while the method below falls back to the default.
  if (canon) info.canonUri = attribute(canon, "Algorithm");
  info.canon = readCanonMethod(canon).value_or(CanonMethod());
  info.signatureUri = findAttribute(child(element, "SignatureMethod"), "Algorithm");
  for (const TreeNode* reference : children(element, "Reference")) {
    info.references.push_back(readReference(reference, log));
  }
  return info;
}

}  // namespace tolvane

// One signing call. The document is read where it lies, and the signature is put into it once, at the end.
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/hash/hash_registry.h"
#include "platform/large_pages.h"
#include "xml/canon/xml_scan.h"
#include "xml/signature/sig_text.h"
#include "xml/signature/sig_value.h"
#include "xml/signature/xades.h"

namespace tolvane {
namespace {

using Index = SigScan::Index;
using Cut = SigTransforms::Cut;

// The document cut open where the signature goes.
struct Slot {
  Index parent = SigScan::kNone;
  // Head, opening, signature, closing and tail, joined in this order, make the signed document.
  // Head and tail are views into the scanned text and must not outlive it.
  std::string_view head, tail;
  std::string opening = {}, closing = {};  // what the two lack next to the signature
};

// Compares the path from its end while climbing to the root. For "Envelope|Header" it strips
// "Header", then the bar in the loop's step, then "Envelope" at the parent. The bar must be there,
// so an element "Header" does not match "MyHeader", and at the root nothing may be left over.
bool hasPath(const SigScan& scan, Index element, std::string_view path) {
  for (;; path.remove_suffix(1)) {
    if (!path.ends_with(scan.nameOf(element))) return false;
    path.remove_suffix(scan[element].nameSize);
    element = scan[element].parent;
    if (element == SigScan::kNone) return path.empty();
    if (!path.ends_with('|')) return false;
  }
}

// Of several elements with that path the last one counts.
Index findLocation(const SigScan& scan, std::string_view path) {
  // The number of bars equals the depth of the element, the root having none, so most elements are
  // passed over without comparing names. An element whose end was not found has an end of zero and
  // is skipped. An empty path matches nothing, because no name is a suffix of it.
  const auto depth = size_t(std::ranges::count(path, '|'));
  for (Index element = scan.size(); element-- > 0;) {
    if (scan[element].depth == depth && scan[element].end && hasPath(scan, element, path)) return element;
  }
  return SigScan::kNone;
}

// The order of the keys must agree with computeValue: private key, then HMAC key. Otherwise
// SignedInfo would name another algorithm than the one that makes the value. The certificate's
// public key is consulted only when neither is set.
SignatureMethod::Scheme schemeOf(const SigPlan& plan, LogBase& log) {
  if (plan.privateKey.isEmpty() && !plan.hmacKey.isEmpty()) return SignatureMethod::kHmac;
  _qxPublicKey certified;  // signs elsewhere, if there is no other key
  if (plan.privateKey.isEmpty() && plan.cert) plan.cert->getCertificate()->getCertPublicKey(certified, log);
  const _qxPublicKey& key = certified.isEmpty() ? plan.privateKey : certified;
  if (key.isDsa()) return SignatureMethod::kDsa;
  if (key.isEcc()) return SignatureMethod::kEcdsa;
  return hasPartNoCase(plan.signingAlg, "PSS") ? SignatureMethod::kRsaPss : SignatureMethod::kRsa;
}

bool refuseDigest(const std::string& name, LogBase& log) {
  return refuse("XML signatures have no identifier for this use of the digest.", "digestMethod", name.c_str(), log);
}

// A signature that is made elsewhere takes two calls for one document, its SignedInfo and the frame for the value. Both
// must tell the same time.
bool setsSigningTime(SigPlan& plan, std::string_view document, SigProduct product) {
  if (plan.hasBehavior("KeepSigningTime")) return false;
  // With a key at hand one call does everything, so each call takes a new time.
  if (!plan.privateKey.isEmpty() || !plan.hmacKey.isEmpty()) return true;
  const size_t hash = std::hash<std::string_view>()(document);
  // The second call of a pair has the same document and the other product, and keeps the time.
  // Asking for the same product again starts a new pair: SignedInfo, frame, SignedInfo gives new,
  // kept, new. The document is remembered by its hash, not by its text.
  if (plan.timedDocument == hash && plan.timedProduct != product) return false;
  plan.timedDocument = hash;
  plan.timedProduct = product;
  return true;
}

// The settings that a signing call changes for good.
void prepare(SigPlan& plan, std::string_view document, SigProduct product, LogBase& log) {
  // Must come first, since the family rules decide about the canonicalization below.
  plan.families.beginSigning(plan.behaviors, document, log);
  plan.keyInfoType = std::string(trimmedView(plan.keyInfoType));
  if (plan.families.has(DocFamily::C)) {
    plan.canonAlg = "C14N";
    for (PlannedReference& reference : plan.references) {
      // References to external data keep their own method, even for family C.
      if (!reference.isExternal()) reference.canonMethod = "C14N";
    }
  }
  plan.inclusivePrefix = std::string(trimmedView(plan.inclusivePrefix));
  std::erase(plan.inclusivePrefix, ':');
  const bool withTime = setsSigningTime(plan, document, product);
  for (PlannedObject& object : plan.objects) substituteXades(plan, withTime, object, log);
}

// Makes one signature for one document. sign runs the steps in a fixed order: the slot must be
// known before the outer digests, which ask whether the signature lies within their target, and
// all digests must be ready before SignedInfo is written. An object serves for a single call of
// sign, because the slot and the references pile up in its members.
class Signer {
 public:
  Signer(const SigPlan& plan, std::string_view document, LogBase& log)
      : m_plan(plan),
        m_log(log),
        m_scan(document, log),
        m_lineEnd(!hasPart(document, "\n") || hasPart(document, "\r\n") ? "\r\n" : "\n"),
        m_method{schemeOf(plan, log), hashIdFromLooseName(plan.digestMethod.c_str())} {}

  bool sign(SigProduct product, StringBuffer& out);

 private:
  bool findSlot();
  bool inheritsPrefix() const;
  bool chooseAlgorithms();
  bool digestOutsideSignature();
  bool digestInsideSignature(std::string_view startTag, std::string_view rest);
  bool digestExternal(DigestedReference& reference);
  std::optional<SigTarget> findTarget(const PlannedReference& planned, const SigScan& scan,
                                      const SigDigester& digester);
  bool digestInternal(DigestedReference& reference, SigTarget target, SigDigester& digester);
  bool computeValue(std::string_view signedInfo, DataBuffer& value);
  bool sortsByQName() const { return m_plan.families.sortsByQName(); }

  // The plan must not change while the signer lives, because the entries of m_references point
  // into its list of references.
  const SigPlan& m_plan;
  LogBase& m_log;
  const SigScan m_scan;
  const std::string_view m_lineEnd;
  const SignatureMethod m_method;
  Slot m_slot;
  std::vector<DigestedReference> m_references;
};

bool Signer::findSlot() {
  const std::string_view text = m_scan.text();
  // With no document the signature becomes the document element itself. The parent stays kNone,
  // and head and tail stay empty.
  if (text.empty()) {
    m_slot.opening.append("<?xml version=\"1.0\" encoding=\"UTF-8\"?>").append(m_lineEnd);
    return true;
  }
  const Index location = findLocation(m_scan, m_plan.location);
  if (location == SigScan::kNone) {
    if (m_plan.location.empty())
      m_log.LogInfo("SigLocation must name an element by the tags from the root down, such as Envelope|Header.");
    return refuse("The location of where to insert the Signature was not found.", "sigLocation",
                  m_plan.location.c_str(), m_log);
  }
  const SigScan::Element& element = m_scan[location];
  if (m_plan.placement != SigPlan::kLastChild) {
    const size_t offset = m_plan.placement == SigPlan::kNextSibling ? element.end : element.offset;
    m_slot = {element.parent, text.substr(0, offset), text.substr(offset)};
    // A sibling of the root would give the document two root elements, which XML does not allow.
    return element.parent != SigScan::kNone || refuse("A Signature cannot stand beside the document element.", m_log);
  }
  m_slot = {location, text.substr(0, element.endTag),
            text.substr(element.isEmptyElement ? element.end : element.endTag)};
  // An element such as <a/> has to be opened up: the head ends before "/>", the opening supplies
  // ">", the closing supplies "</a>", and the tail goes on behind the old tag.
  if (element.isEmptyElement) {
    m_slot.opening += '>';
    m_slot.closing.append("</").append(m_scan.nameOf(location)).append(">");
  }
  return true;
}

// The document element must declare it, and no element on the way down may give it another meaning.
bool Signer::inheritsPrefix() const {
  if (m_plan.prefix.empty() || !m_plan.hasBehavior("OmitAlreadyDefinedSigNamespace")) return false;
  bool isDeclared = false;
  XmlStartTag tag;
  for (const size_t offset : m_scan.pathTo(m_slot.parent)) {
    captureElementTag(m_scan.text().substr(offset), tag, m_log);
    for (const auto& [prefix, uri] : tag.namespaces) {
      // The assignment is intended: the flag records a matching declaration, and a declaration
      // with another URI ends the search at once.
      if (prefix == m_plan.prefix && !(isDeclared = uri == m_plan.namespaceUri)) return false;
    }
    // Can fail only at the first element of the path. Further down the flag is still set, or the
    // line above has already returned.
    if (!isDeclared) return false;
  }
  return isDeclared;
}

bool Signer::chooseAlgorithms() {
  // Both tests are needed: a hash can be known and still have no identifier together with this
  // type of key, as SHA-512 with DSA.
  if (!checkHashName(hashIdFromLooseName(m_plan.digestMethod.c_str()), m_log) || m_method.uri().empty())
    return refuseDigest(m_plan.digestMethod, m_log);
  for (const PlannedReference& planned : m_plan.references) {
    const NamedAlgorithm hashId = hashIdFromLooseName(planned.digestMethod.c_str());
    // The entries follow the order of the plan. Their digests are filled in later by the two
    // digest passes.
    DigestedReference reference{.planned = &planned, .hashId = hashId};
    if (!checkHashName(hashId, m_log) || digestUri(reference.hashId).empty())
      return refuseDigest(planned.digestMethod, m_log);
    SigTransforms& transforms = reference.transforms;
    transforms.base64 = !planned.isExternal() && hasPartNoCase(planned.canonMethod, "Base64");
    transforms.cutsHopHeaders = !planned.isExternal() && m_plan.hasBehavior("ebXmlTransform");
    transforms.canon = CanonMethod::ofTransformName(planned.canonMethod);
    // The word "_EMPTY_" stands for no prefixes, so the list keeps its empty default.
    if (transforms.canon && planned.prefixList != "_EMPTY_") transforms.canon->prefixList = planned.prefixList;
    m_references.push_back(std::move(reference));
  }
  return true;
}

// ---- Digests ----

bool Signer::digestExternal(DigestedReference& reference) {
  const PlannedReference& planned = *reference.planned;
  const std::optional<CanonMethod>& canon = reference.transforms.canon;
  RefDigest digest;
  if (planned.kind == PlannedReference::kExternalFile) {
    digest = digestOfFile(planned.data.c_str(), reference.hashId, m_log);
  } else if (canon) {
    digest = digestOfExternalXml(planned.data, canon->canonicalizer(sortsByQName()), reference.hashId, m_log);
  } else {
    // Only the text of the digest is set here, so the outcome keeps the value that RefDigest
    // starts with.
    digest.base64 = digestOfBytes(planned.data, reference.hashId);
  }
  reference.digest = digest.base64;
  return digest.outcome == RefOutcome::kOk;
}

std::optional<SigTarget> Signer::findTarget(const PlannedReference& planned, const SigScan& scan,
                                            const SigDigester& digester) {
  // The scan passed in differs by pass: the bare document for outer references, the document with
  // the signature's parts for inner ones. The digester must belong to the same scan, since the
  // target's index is looked up in it.
  const bool isInside = m_plan.pointsIntoSignature(planned);
  std::optional<SigTarget> target;
  // An empty Id means the whole document, unless the reference points into the signature; then it
  // is searched for like the others.
  if (!planned.target.empty() || isInside) {
    target = digester.findId(planned.target, m_log);
  } else if (scan.size() > 0) {
    target.emplace();
  }
  // An empty-element tag such as <a Id="x"/> is refused as well, and the log then gets a second
  // line that tells why.
  if (!target || (target->kind == SigTarget::kElement && scan[target->element].isEmptyElement)) {
    m_log.LogError(isInside ? "Did not find Object or KeyInfo Reference Id"
                            : "Did not find same-document Reference Id");
    if (target) m_log.LogError("A referenced element needs an end tag of its own.");
  } else if (!scan[target->element].end) {
    m_log.LogError("Did not find the closing element for a Reference Id");
  } else {
    return target;
  }
  m_log.LogData("referenceId", planned.target.c_str());
  return {};
}

bool Signer::digestInternal(DigestedReference& reference, SigTarget target, SigDigester& digester) {
  const std::string& id = reference.planned->target;
  // Base64 is accepted only for an object that this plan adds, not for an element of the document.
  if (reference.transforms.base64 && std::ranges::count(m_plan.objects, id, &PlannedObject::id) == 0)
    return refuse("Unable to find the Base64 referenced object.", "objectId", id.c_str(), m_log);
  // A reference into its own document never covers comments, whatever its transform is called.
  SigTransforms transforms = reference.transforms;
  // Changes the copy alone. The transforms kept in the reference, from which SignedInfo is
  // written, stay as the plan asked.
  if (transforms.canon) transforms.canon->withComments = false;
  const RefDigest digest = digester.digest(target, transforms, reference.hashId, m_log);
  reference.digest = digest.base64;
  return digest.outcome == RefOutcome::kOk;
}

// Digests what lies outside the signature, on the document as it was handed in. References into
// the signature are left for digestInsideSignature, because KeyInfo and the objects are not
// written yet.
bool Signer::digestOutsideSignature() {
  const LogContextExitor context(m_log, "computeReferenceDigests");
  SigDigester digester(m_scan, SigScan::kNone, sortsByQName());
  for (DigestedReference& reference : m_references) {
    const PlannedReference& planned = *reference.planned;
    if (m_plan.pointsIntoSignature(planned)) continue;
    if (planned.isExternal()) {
      if (!digestExternal(reference)) return false;
      continue;
    }
    // With the same Id on the signature and on its target, the reference would no longer point to
    // one element once the signature is in place.
    if (m_plan.hasOwnId(planned.target))
      return refuse("The signature has the Id of what it signs.", "referenceId", planned.target.c_str(), m_log);
    const std::optional<SigTarget> target = findTarget(planned, m_scan, digester);
    if (!target) return false;
    // If the signature is put inside the target, a verifier has to remove it again before
    // digesting, and the transform tells it so. It must be set before the digest is taken, because
    // the digester works from the same transforms.
    if (m_scan.contains(target->element, m_slot.parent) || m_plan.hasBehavior("ForceAddEnvelopedSignatureTransform"))
      reference.transforms.cut =
          m_plan.hasBehavior("TransformSignatureXPath") ? Cut::kAllSignatures : Cut::kOwnSignature;
    if (!digestInternal(reference, *target, digester)) return false;
  }
  return true;
}

// Digests KeyInfo and objects in their final surroundings, since canonical XML depends on the
// namespaces declared around an element. The trial text has no SignedInfo and no SignatureValue:
// SignedInfo can only be written once these digests exist.
bool Signer::digestInsideSignature(std::string_view startTag, std::string_view rest) {
  const auto isInside = [&](const PlannedReference& planned) { return m_plan.pointsIntoSignature(planned); };
  if (std::ranges::none_of(m_plan.references, isInside)) return true;
  const LogContextExitor context(m_log, "computeReferenceDigests");
  std::string text(m_slot.head);
  text.append(m_slot.opening).append(startTag).append(rest).append(m_slot.closing).append(m_slot.tail);
  // Refers to the local text, which therefore has to be declared first and outlive both the scan
  // and the digester.
  const SigScan scan(text, m_log);
  SigDigester digester(scan, SigScan::kNone, sortsByQName());
  for (DigestedReference& reference : m_references) {
    if (reference.planned->isExternal()) continue;
    // The other references too: the signature may have brought one of their Ids a second time.
    const std::optional<SigTarget> target = findTarget(*reference.planned, scan, digester);
    // Outer references are only looked up again; their digests from the first pass stay.
    if (!target || (isInside(*reference.planned) && !digestInternal(reference, *target, digester))) return false;
  }
  return true;
}

// ---- The signature ----

// Without any key the value stays empty: a frame for a signature that is made elsewhere.
bool Signer::computeValue(std::string_view signedInfo, DataBuffer& value) {
  // Private key before HMAC key, the same order as in schemeOf, so that the value fits the method
  // named in SignedInfo.
  if (!m_plan.privateKey.isEmpty()) return signWithKey(signedInfo, m_method, m_plan.privateKey, value, m_log);
  if (!m_plan.hmacKey.isEmpty()) return signWithHmac(signedInfo, m_method.hashId, m_plan.hmacKey, value, m_log);
  if (!m_plan.cert || m_plan.cert->getCertificate()->hasPrivateKey()) {
    m_log.LogInfo("No key is set, so the SignatureValue stays empty.");
    return true;
  }
  m_log.LogError("The certificate has no private key, and no other key is set.");
  return refuse("Failed to sign using CNG/Crypto API.", m_log);
}

// The output is touched only after everything has succeeded; on failure it keeps its old content.
// A document that is not well formed is logged but does not stop the signing.
bool Signer::sign(SigProduct product, StringBuffer& out) {
  if (!m_scan.text().empty() && !m_scan.checkWellFormed(m_log))
    m_log.LogInfo("It is signed as it stands, but XmlDSig will not verify it.");
  // The order counts: the digests need both the slot and the list of references that
  // chooseAlgorithms fills.
  if (!findSlot() || !chooseAlgorithms() || !digestOutsideSignature()) return false;
  SigText text(m_plan, {.lineEnd = m_lineEnd,
                        .isIndented = m_plan.hasBehavior("IndentedSignature") && !m_plan.isCompact(),
                        .inheritsPrefix = inheritsPrefix()});
  const std::string startTag = text.startTag();
  const std::optional<std::string> rest = text.keyInfoToEndTag(m_log);
  if (!rest || !digestInsideSignature(startTag, *rest)) return false;

  CanonMethod canon = CanonMethod::ofSignedInfoName(m_plan.canonAlg);
  canon.prefixList = m_plan.prefixList;
  const std::string signedInfo = text.signedInfo(canon, m_method, m_references);
  // Offsets of the start tags from the root down to SignedInfo. Those from the scan stay valid
  // because the new document begins with the unchanged head.
  std::vector<size_t> path = m_scan.pathTo(m_slot.parent);
  path.push_back(m_slot.head.size() + m_slot.opening.size());
  // The search for '<' steps over a line break or indent in front of SignedInfo. With a head of
  // 100 bytes, no opening, a start tag of 60 and a leading CRLF, the signature is at 100 and
  // SignedInfo at 162.
  path.push_back(path.back() + startTag.size() + signedInfo.find('<'));
  constexpr size_t kUsualValueSize = 2048;
  StringBuffer document, canonical;
  const size_t size = m_scan.text().size() + startTag.size() + signedInfo.size() + kUsualValueSize + rest->size();
  // Room for the whole result, so that the appends below need not move it. The value's size is an
  // estimate, and a failure here is passed over because the appends are checked themselves.
  if (char* const room = document.getAppendPtr(size)) preferLargePagesForBlock(room, size);
  const XmlCanon::Sink sink = [&](std::string_view piece) { return canonical.append(piece); };
  // SignedInfo is canonicalized from the very bytes that go into the result, within its ancestors,
  // so inherited namespaces count. The document ends right after SignedInfo at this point.
  if (!document.append(m_slot.head) || !document.append(m_slot.opening + startTag + signedInfo) ||
      !canon.canonicalizer(sortsByQName()).canonicalizeElement(document.view(), path, sink, m_log)) {
    return false;
  }
  if (m_log.m_verboseLogging) m_log.LogDataSb("canonSignedInfo", canonical);
  // The caller that signs elsewhere gets the canonical bytes to sign. This returns before
  // computeValue, so no key is needed.
  if (product == SigProduct::kSignedInfo) {
    out.takeSb(canonical);
    return true;
  }

  DataBuffer value;
  if (!computeValue(canonical.view(), value)) return false;
  // Completes the document behind SignedInfo. Nothing before this point may change any more, as
  // the value already covers it.
  if (!document.append(text.signatureValue(value.view()) + *rest + m_slot.closing) || !document.append(m_slot.tail))
    return false;
  out.takeSb(document);
  return true;
}

}  // namespace

// Changes the plan first, because the signer sees it as constant and reads the family rules from
// it. The document reaches prepare before it is compacted, so the two calls of a signature made
// elsewhere are matched by the caller's own text.
bool createSignature(SigPlan& plan, std::string_view document, SigProduct product, StringBuffer& out, LogBase& log) {
  prepare(plan, document, product, log);
  // Declared outside the block because the document becomes a view of it and the signer reads from
  // that view until it returns.
  std::string compact;
  if (plan.isCompact()) {
    compact = document;
    makeXmlCompact(compact, isXmlDeclaration(trimmedView(withoutUtf8Mark(document))));
    document = compact;
  }
  return Signer(plan, document, log).sign(product, out);
}

}  // namespace tolvane

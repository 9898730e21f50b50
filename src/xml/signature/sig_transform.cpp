/*
 * Computes the base64 digest of what a reference covers, either within the scanned text or in data
 * outside it. digest() answers a repeated question from m_known; otherwise compute() has
 * canonicalize() gather the elements to cut and stream the canonical form into the hash, or into a
 * buffer when base64 has to be decoded first. One budget covers what all references of a digester
 * read and write, so a single object should serve all references of a text. External data passes
 * neither the budget nor the cache.
 */
#include "xml/signature/sig_transform.h"

#include "core/bytes/data_buffer.h"
#include "core/log/refuse.h"
#include "core/string/string_buffer.h"
#include "crypto/hash/hash_registry.h"
#include "io/data_source.h"
#include "text/base64.h"
#include "text/content_coding.h"
#include "xml/tree/tree_node.h"

namespace tolvane {
namespace {

using enum RefOutcome;

// write(sink) produces the canonical form, which goes straight into the hash.
template <class Write>
RefDigest digestOfCanonical(int hashId, Write write) {
  HashState hash(*hashEngineFor(hashId));
  const XmlCanon::Sink sink = [&](std::string_view piece) {
    hash.update(piece.data(), piece.size());
    return true;
  };
  // A form that breaks off yields no digest at all, not one of the part written so far.
  if (!write(sink)) return {kNotCanonicalized};
  HashChain digest;
  hash.final(digest.bytes);
  return {kOk, toBase64Line({reinterpret_cast<const char*>(digest.bytes), hash.engine().digestLength})};
}

bool decodeElement(DataBuffer& canonical, DataBuffer& decoded, LogBase& log) {
  const LogContextExitor context(log, "base64Transform");
  const NodeRef element = TreeNode::parseXmlDb(canonical, true);
  if (!element) return false;
  if (element->getNumChildren() > 0)
    return refuse("Expected 0 XML children.", "numChildren", element->getNumChildren(), log);
  // Canonical XML writes a carriage return in a text as "&#xD;". Such a reference has to be
  // resolved first, or its characters would fail as base64.
  const StringBuffer text(resolveXmlReferences(element->storedContent()));
  log.LogDataUint32("base64_string_length", text.getSize());
  if (!decodeWholeBase64(text.view(), decoded)) {
    constexpr uint32_t kShownBytes = 200;
    log.LogDataSbMax("base64_string", text, kShownBytes);
    return refuse("base64 decoding failed.  Maybe this was not actually base64?", log);
  }
  log.LogDataUint32("decodedSize", decoded.getSize());
  return true;
}

}  // namespace

bool CanonBudget::spend(size_t bytes, LogBase& log) {
  // The charge is made before the test, so an overdrawn budget stays overdrawn for later
  // references. A text of 1000 bytes gets 67108864 + 32000 bytes; spending exactly that still
  // passes.
  m_left -= int64_t(bytes);
  return !isSpent() || refuse("The canonical forms are out of all proportion to the size of the document.", log);
}

std::optional<SigTarget> SigDigester::findId(std::string_view id, LogBase& log) const {
  const auto found = m_scan.findId(id);
  if (found.size() == 1 && !id.empty()) return SigTarget{SigTarget::kElement, found[0].element};
  log.LogError(found.size() > 1 ? "More than one element has the referenced Id." : "Fragment Id was not found.");
  log.LogData("fragmentId", std::string(id).c_str());
  return {};
}

RefDigest SigDigester::digest(SigTarget target, const SigTransforms& transforms, int hashId, LogBase& log) {
  // An empty string marks a digest that is not known yet. A failure leaves it empty and is worked
  // out again, while a repeated success costs no budget.
  std::string& known = m_known[{target, transforms, hashId}];
  if (!known.empty()) return {kOk, known};
  RefDigest result = compute(target, transforms, hashId, log);
  known = result.base64;
  return result;
}

RefDigest SigDigester::compute(SigTarget target, const SigTransforms& transforms, int hashId, LogBase& log) {
  const auto write = [&](const XmlCanon::Sink& sink) { return canonicalize(target, transforms, sink, log); };
  if (!transforms.base64) return digestOfCanonical(hashId, write);
  DataBuffer canonical, decoded;
  if (!write([&](std::string_view piece) { return canonical.append(piece); })) return {kNotCanonicalized};
  if (!decodeElement(canonical, decoded, log)) return {kOtherFailure};
  return {kOk, digestOfBytes(decoded.view(), hashId)};
}

std::vector<SigScan::Index> SigDigester::elementsToCut(const SigTransforms& transforms) const {
  using Cut = SigTransforms::Cut;
  using UblCut = SigTransforms::UblCut;
  std::vector<SigScan::Index> elements;
  if (transforms.cut == Cut::kAllSignatures) elements = m_scan.dsigElements();
  // The signature may now be listed twice, or may be one that dsigElements does not hold. leaveOut
  // passes over a second entry.
  if (transforms.cut != Cut::kNothing && m_signature != SigScan::kNone) elements.push_back(m_signature);
  const std::vector<SigScan::Index>& ubl = m_scan.ublElements();
  if (transforms.ublCut == UblCut::kAll) elements.insert(elements.end(), ubl.begin(), ubl.end());
  if (transforms.ublCut == UblCut::kAroundOwnSignature) {
    // The list is in the order of the text, so the last element around the signature is the
    // innermost. kNone lies in no element, so nothing is cut then.
    const auto innermost = std::find_if(ubl.rbegin(), ubl.rend(),
                                        [&](SigScan::Index outer) { return m_scan.contains(outer, m_signature); });
    if (innermost != ubl.rend()) elements.push_back(*innermost);
  }
  const std::vector<SigScan::Index>& headers = m_scan.hopHeaders();
  if (transforms.cutsHopHeaders) elements.insert(elements.end(), headers.begin(), headers.end());
  // leaveOut compares each cut with the one before it and needs them in the order of the text.
  std::ranges::sort(elements);
  return elements;
}

// What is left out can be put anywhere, but not into the middle of a text: the tree reads "12<Signature/>34" as "12
// 34".
bool SigDigester::leaveOut(SigScan::Index top, const SigTransforms& transforms, XmlCanon& canon, LogBase& log) {
  const std::vector<SigScan::Index> cuts = elementsToCut(transforms);
  if (!m_budget.spend(cuts.size() * sizeof(SigScan::Element), log)) return false;
  const SigScan::Element* previous = nullptr;
  bool isBehindText = false;
  for (const SigScan::Index cut : cuts) {
    if (m_scan.contains(cut, top)) return refuse("The transforms leave nothing of the reference.", log);
    const SigScan::Element& element = m_scan[cut];
    // Skips an element that is never closed, lies outside the target, or is covered by the
    // previous cut: if 5 is cut and its behind is 9, then 7 is already gone with it.
    if (!element.end || !m_scan.contains(top, cut) || (previous && cut < previous->behind)) continue;
    const bool isNextSibling = previous && previous->behind == cut && previous->parent == element.parent;
    // Cuts that follow each other directly are judged as one gap. In
    // "12<Signature/><Signature/>34" the first follows text but precedes none; the second inherits
    // isBehindText, precedes "34" and is refused.
    isBehindText = element.followsText || (isBehindText && isNextSibling);
    if (isBehindText && element.precedesText) return refuse("An element that is left out splits a signed text.", log);
    canon.leftOut.push_back({element.offset, element.end - element.offset});
    previous = &element;
  }
  return true;
}

// The element, the prolog, and of each ancestor no more than lies before its first child. Canonical XML 1.1 joins the
// xml:base of each ancestor with those of all below it.
size_t SigDigester::bytesToRead(SigTarget target, XmlCanon::Method method) const {
  if (target.kind == SigTarget::kDocument) return m_scan.text().size();
  const SigScan::Element& element = m_scan[target.element];
  size_t around = 0;
  // An ancestor has at least one child, and the first has the next index, so outer + 1 exists.
  // With the document element at 50 and the target, its first child, from 80 to 200, the sum is
  // 120 + 50 + 30 = 200.
  for (SigScan::Index outer = element.parent; outer != SigScan::kNone; outer = m_scan[outer].parent)
    around += m_scan[outer + 1].offset - m_scan[outer].offset;
  if (method == XmlCanon::kInclusive11) around *= element.depth;
  return element.end - element.offset + m_scan[0].offset + around;
}

bool SigDigester::canonicalize(SigTarget target, const SigTransforms& transforms, const XmlCanon::Sink& out,
                               LogBase& log) {
  const XmlCanon::Sink sink = [&](std::string_view piece) { return m_budget.spend(piece.size(), log) && out(piece); };
  XmlCanon canon = transforms.canon.value_or(CanonMethod()).canonicalizer(m_sortAttrsByQName);
  // Reading is charged ahead, since a large text can yield a small form. Asking isSpent() first
  // keeps later references from logging the same refusal again.
  if (m_budget.isSpent() || !m_budget.spend(bytesToRead(target, canon.method), log)) return false;
  const std::string_view text = m_scan.text();
  // A lone element is canonicalized from its own substring, so no ancestor is seen, and the cuts
  // are not applied.
  if (target.kind == SigTarget::kLoneElement) {
    const SigScan::Element& element = m_scan[target.element];
    return canon.canonicalizeDocument(text.substr(element.offset, element.end - element.offset), sink, log);
  }
  if (!leaveOut(target.element, transforms, canon, log)) return false;
  return target.kind == SigTarget::kDocument
             ? canon.canonicalizeDocument(text, sink, log)
             : canon.canonicalizeElement(text, m_scan.pathTo(target.element), sink, log);
}

std::string digestOfBytes(std::string_view bytes, int hashId) {
  DataBuffer digest;
  hashBytesToDb(bytes.data(), bytes.size(), hashId, digest);
  return toBase64Line(digest.view());
}

RefDigest digestOfFile(const char* path, int hashId, LogBase& log) {
  FileDataSource file;
  if (!file.openDataSourceFileUtf8(path, log)) return {kOtherFailure};
  DataBuffer digest;
  if (hashDataSource(file, hashId, nullptr, digest, nullptr, log)) return {kOk, toBase64Line(digest.view())};
  log.LogError("Failed to hash the external file data.");
  return {kNoExternalData};
}

RefDigest digestOfExternalXml(std::string_view xml, const XmlCanon& canon, int hashId, LogBase& log) {
  return digestOfCanonical(hashId, [&](const XmlCanon::Sink& sink) {
    return SigScan(xml, log).checkWellFormed(log) && canon.canonicalizeDocument(xml, sink, log);
  });
}

std::string toBase64Line(std::string_view bytes) {
  std::string text(base64::encodedSize(bytes.size()), '\0');
  base64::encode(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size(), reinterpret_cast<uint8_t*>(text.data()));
  return text;
}

bool decodeWholeBase64(std::string_view text, DataBuffer& out) {
  const std::string_view digits = text.substr(0, text.find('='));
  const bool endsWithPadding = text.find_first_not_of("= \t\r\n", digits.size()) == text.npos;
  // Four digits carry three bytes, so a remainder of 1 holds only 6 bits and no whole byte:
  // "QUJDR" is refused, while "QUI" passes without its padding.
  const bool hasLoneDigit = (digits.size() - size_t(std::ranges::count_if(digits, isTextSpace))) % 4 == 1;
  if (!endsWithPadding || hasLoneDigit) return false;
  return digits.empty() || (ContentCoding::isBase64Text(digits.data(), digits.size()) &&
                            out.appendEncoded(std::string(digits).c_str(), "base64"));
}

}  // namespace tolvane

// XmlDSig: the verdicts on references and on the value of a signature.
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "io/file_sys.h"
#include "text/content_coding.h"
#include "xml/signature/cls_xml_dsig.h"
#include "xml/signature/sig_key_info.h"
#include "xml/signature/sig_value.h"

namespace tolvane {
namespace {

using enum RefOutcome;
using Cut = SigTransforms::Cut;

// An outcome other than kOk is passed on as it is. So kDigestDiffers from here means that a digest
// was made and did not match, which compareReadings relies on.
RefOutcome compare(const RefDigest& digest, const DSigReference& reference, LogBase& log) {
  if (digest.outcome == kNotCanonicalized) log.LogError("Failed to canonicalize XML fragment.");
  if (digest.outcome != kOk) return digest.outcome;
  log.LogData("calculatedDigest", digest.base64.c_str());
  log.LogData("storedRefDigest", reference.digestValue.c_str());
  // The base64 texts are compared, not the bytes, so a stored digest that lacks its padding does
  // not match.
  return digest.base64 == reference.digestValue ? kOk : kDigestDiffers;
}

// The standard's reading comes first: no comments, and only the signature itself is left out. Some signers keep the
// comments or the headers for the next hop, which covers more, or leave out all signatures, whose content and place are
// never covered anyway.
std::vector<SigTransforms> readingsOf(const SigTransforms& stated) {
  // The first element is the reading whose verdict and log count, and the others are fallbacks.
  // Each option doubles the list: with comments, hop headers and the cut of the own signature all
  // stated, it grows from 1 to 2, 4 and 8 readings.
  std::vector<SigTransforms> readings = {stated};
  const auto alsoEachWith = [&](auto change) {
    // The count is taken before the loop because the list grows inside it. The copy is complete
    // before emplace_back may move the storage, and the change is made to the new element before
    // the next growth.
    for (size_t i = 0, count = readings.size(); i < count; ++i)
      change(readings.emplace_back(SigTransforms(readings[i])));
  };
  if (stated.canon && stated.canon->withComments) {
    readings[0].canon->withComments = false;
    readings.push_back(stated);
  }
  if (stated.cutsHopHeaders) alsoEachWith([](SigTransforms& other) { other.cutsHopHeaders = false; });
  if (stated.cut == Cut::kOwnSignature) alsoEachWith([](SigTransforms& other) { other.cut = Cut::kAllSignatures; });
  return readings;
}

RefOutcome compareReadings(SigTarget target, const SigTransforms& stated, const DSigReference& reference,
                           SigDigester& digester, LogBase& log) {
  const std::vector<SigTransforms> readings = readingsOf(stated);
  // Only a digest that differs opens the way to the other readings. A target that cannot be
  // canonicalized is a final verdict.
  const RefOutcome outcome = compare(digester.digest(target, readings[0], reference.hashId, log), reference, log);
  if (outcome != kDigestDiffers) return outcome;
  for (const SigTransforms& reading : std::span(readings).subspan(1)) {
    // A fallback that does not match is no error, and its digest would only confuse a log that
    // already holds that of the first reading.
    LogNull quiet;
    if (compare(digester.digest(target, reading, reference.hashId, quiet), reference, quiet) != kOk) continue;
    log.LogInfo("The digest matches once comments or headers are kept, or all signatures are left out.");
    return kOk;
  }
  return kDigestDiffers;
}

RefOutcome checkInternal(const DSigReference& reference, const SignedDocument::Signature& signature,
                         SigDigester& digester, LogBase& log) {
  // A copy, because the cut may be filled in below while the reference stays as it was read.
  SigTransforms transforms = reference.transforms;
  if (transforms.base64) log.LogInfo("Found base64 transform...");
  const bool cutsUbl = transforms.ublCut != SigTransforms::UblCut::kNothing;
  if (cutsUbl) log.LogInfo("Found UBLDocumentSignatures transform.");

  const std::string uri(reference.uri ? trimmedView(*reference.uri) : "");
  if (!uri.empty()) {
    // The caller sends external references elsewhere, so a text that is not empty begins with "#"
    // here: "#body" looks for the id "body".
    log.LogData("sameDocumentUri", uri.c_str() + 1);
    const std::optional<SigTarget> target = digester.findId(uri.substr(1), log);
    return target ? compareReadings(*target, transforms, reference, digester, log)
                  : compare({kNotCanonicalized}, reference, log);
  }
  log.LogInfo("URI is the entire XML document.");
  SigTarget target;
  // Without a cut, the digest of the whole document would cover the very DigestValue that holds
  // it. So a Reference with a blank URI, or one in a signature without Objects, is read as if it
  // left out its own signature. A Reference with no URI at all means the Object if there is
  // exactly one; with two or more, choosing one would be a guess. A stated UBL cut is left as it
  // is.
  if (transforms.cut == Cut::kNothing && !cutsUbl) {
    if (reference.uri || signature.objects.empty()) {
      transforms.cut = Cut::kOwnSignature;
    } else if (signature.objects.size() == 1) {
      target = {SigTarget::kLoneElement, signature.objects[0]};
    } else {
      log.LogError("A Reference without URI does not say which of several Objects it covers.");
      return kNotLocated;
    }
  }
  return compareReadings(target, transforms, reference, digester, log);
}

// The URI comes from the document, so it must not lead out of a directory.
bool staysInside(std::string uri) {
  // A backslash parts directories on some platforms, so it counts as a slash. The slashes added at
  // both ends let one search find ".." at any place: "..", "a/../b" and "a/.." are refused, while
  // "a..b/c" passes. A NUL would end the path early in a function that takes a C string, and
  // another file than the one named would be opened.
  std::ranges::replace(uri, '\\', '/');
  return !uri.starts_with('/') && !hasPart("/" + uri + "/", "/../") && uri.find('\0') == uri.npos;
}

std::optional<std::string> findInDirectories(std::string_view directories, const std::string& uri, LogBase& log) {
  log.LogData("externalRefFileName", uri.c_str());
  if (!staysInside(uri)) return {};
  ExtPtrArraySb list;
  // The list owns its parts, so a directory lives no longer than the list. The path is therefore
  // returned as a string of its own.
  list.ownsObjects = true;
  StringBuffer(directories).split(list, ';', false, false);
  for (int i = 0; i < list.getSize(); ++i) {
    const StringBuffer& directory = *list.sbAt(i);
    // An empty part, as in "a;;b", is skipped and does not stand for the current directory.
    if (directory.isEmpty()) continue;
    const std::string path = FileSys::joinName(directory.view(), uri);
    log.LogDataSb("externalRefDir", directory);
    log.LogData("pathToCheck", path.c_str());
    FileStatus status;
    // A directory of that name, or a status that cannot be read, sends the search on to the next
    // entry. The first entry that has the file wins.
    if (!FileSys::status(path.c_str(), status) || status.kind != FileKind::File) continue;
    log.LogData("usingFile", path.c_str());
    return path;
  }
  return {};
}

// Some signers write the name of the file, others a URI with escapes.
std::optional<std::string> findFile(std::string_view directories, const std::string& uri, LogBase& log) {
  // The name as written goes first, so a file whose name really holds "%20" is found before the
  // escapes are decoded.
  if (auto path = findInDirectories(directories, uri, log)) return path;
  StringBuffer name(uri);
  name.replaceAllOccurrences("+", "%2B");  // not a blank, as it were in a form
  ContentCoding::urlDecodeSb(name);
  // If decoding changed nothing, a second search would look at the same paths. The decoded name
  // goes through staysInside again, which matters: "%2e%2e/x" passes at first as a plain name and
  // is refused once it reads "../x".
  return name.view() == uri ? std::nullopt : findInDirectories(directories, std::string(name.view()), log);
}

}  // namespace

// ---- References ----

RefOutcome ClsXmlDSig::checkExternal(const DSigReference& reference, int32_t index, bool& lacksData, LogBase& log) {
  // The URI is present here, since isExternal is true only for one that is not blank.
  const std::string uri(trimmedView(*reference.uri));
  log.LogData("externalUri", uri.c_str());
  ExternalData found;
  const auto supplied = m_externalData.find({m_selector, index});
  // Data supplied for this selector and index goes before the directories. Otherwise this refers
  // to the local object, so a path stored there below is seen through it, and comparing the
  // addresses tells the two cases apart.
  const ExternalData& data = supplied != m_externalData.end() ? supplied->second : found;
  if (&data == &found && !m_externalRefDirs.empty()) found.path = findFile(m_externalRefDirs, uri, log);
  if (&data == &found && !found.path) {
    log.LogError("No external data defined for this reference.");
    log.LogInfo(
        "Hint 1: Set the IgnoreExternalRefs property to verify without checking digests for external file references.");
    log.LogInfo(
        "Hint 2: Set the ExternalRefDirs property to specify a set of directories to look for the referenced file.");
    // Marks the one failure that m_ignoreExternalRefs can excuse. A file that is found but differs
    // or cannot be read leaves this false and counts as a failure.
    lacksData = true;
    return kNoExternalData;
  }

  const RefDigest raw = data.path ? digestOfFile(data.path->c_str(), reference.hashId, log)
                                  : RefDigest{kOk, digestOfBytes(data.bytes.view(), reference.hashId)};
  const std::optional<CanonMethod>& canon = reference.transforms.canon;
  // The plain bytes go first. The canonical form is tried only if a canonicalization is stated and
  // the plain digest was made but differs.
  if (!canon || raw.outcome != kOk || raw.base64 == reference.digestValue) return compare(raw, reference, log);
  DataBuffer xml;
  if (!(data.path ? xml.loadFileUtf8(data.path->c_str(), &log) : xml.copyFrom(data.bytes))) return kOtherFailure;
  if (!xml.isEmpty() && !xml.convertXmlToUtf8(log)) return kNotCanonicalized;
  const XmlCanon canonicalizer = canon->canonicalizer(m_document->sortsByQName());
  return compare(digestOfExternalXml(xml.view(), canonicalizer, reference.hashId, log), reference, log);
}

RefOutcome ClsXmlDSig::checkReference(const Signature& signature, int32_t index, SigDigester& digester, bool& lacksData,
                                      LogBase& log) {
  const LogContextExitor context(log, "verifyReferenceDigest");
  constexpr size_t kLongestLoggedId = 200;  // it is repeated for each reference
  log.LogData("selectedSignatureId", signature.id.substr(0, kLongestLoggedId).c_str());
  log.LogDataLong("index", index);
  // The index must be in range: VerifyReferenceDigest asks getReference before, and
  // verifyReferences counts up to the size.
  const DSigReference& reference = signature.info.references[size_t(index)];
  return reference.isExternal() ? checkExternal(reference, index, lacksData, log)
                                : checkInternal(reference, signature, digester, log);
}

bool ClsXmlDSig::VerifyReferenceDigest(int32_t index) {
  MethodFrame frame(*this, "VerifyReferenceDigest");
  // Set before the checks, so that an early return does not leave the outcome of an earlier call.
  m_refOutcome = kOtherFailure;
  if (!getReference(index, frame.log)) {
    m_refOutcome = kNoReference;
    return refuse("No Reference at index", frame.log);
  }
  // Dereferenced without a test, so getReference above has to fail when no signature is selected.
  const Signature& signature = *selected(frame.log);
  // The references of a signature that is not located may come from the tree alone, so they get no
  // verdict.
  if (!m_document->checkLocated(signature, frame.log)) return false;
  SigDigester digester = m_document->digesterFor(signature);
  bool lacksData = false;
  m_refOutcome = checkReference(signature, index, digester, lacksData, frame.log);
  return frame.done(m_refOutcome == kOk);
}

bool ClsXmlDSig::verifyReferences(const Signature& signature, LogBase& log) {
  log.LogData("externalRefDirs", m_externalRefDirs.c_str());
  SigDigester digester = m_document->digesterFor(signature);
  int32_t failures = 0;
  for (int32_t index = 0; size_t(index) < signature.info.references.size(); ++index) {
    bool lacksData = false;
    m_refOutcome = checkReference(signature, index, digester, lacksData, log);
    if (m_refOutcome == kOk) continue;
    log.LogError("Failed to verify reference digest");
    log.LogDataLong("referenceIndex", index);
    // The loop goes on after a failure, so that the log names each reference that failed. With
    // three references, of which one lacks its data and one differs, the count is 1 when external
    // ones are ignored and 2 when they are not; the result is false either way.
    if (!(lacksData && m_ignoreExternalRefs)) ++failures;
  }
  if (failures > 0) log.LogDataLong("refFailureCount", failures);
  return failures == 0;
}

// ---- The signature ----

bool ClsXmlDSig::verifyValue(const Signature& signature, LogBase& log) {
  const SignedInfo& info = signature.info;
  if (!info.canonUri)
    return refuse("Unable to get SignedInfo CanonicalizationMethod.", "childNotFound", "*:CanonicalizationMethod", log);
  // Logged but not refused here: the canonical bytes were then made by the default method, and the
  // value must fit those.
  if (!CanonMethod::ofUri(*info.canonUri)) log.LogError("Unrecognized canonicalization method.");
  log.LogData("canonicalizationMethod", info.canonUri->c_str());

  DataBuffer value;
  if (signature.value.empty()) return refuse("Unable to find the SignatureValue element.", log);
  if (!decodeWholeBase64(signature.value, value)) return refuse("Failed to decode base64 SignatureValue.", log);
  if (!info.signatureUri) {
    return refuse("Unable to location the SignatureMethod algorithm within the SignedInfo.", "childNotFound",
                  "SignatureMethod", log);
  }
  log.LogData("SignatureMethod", info.signatureUri->c_str());
  const std::optional<SignatureMethod> method = SignatureMethod::ofUri(*info.signatureUri, log);
  if (!method) return false;
  if (method->scheme == SignatureMethod::kHmac) {
    // The document names the scheme, so it must not decide alone which kind of key counts. A
    // caller who expects a signature by a public key would otherwise get a verdict from an HMAC.
    if (!m_expectedKeys.allow(m_selector, ExpectedKeys::kSecret))
      return refuse("A public key is set, but the signature is an HMAC.", log);
    return verifyWithHmac(signature.canonicalSignedInfo, method->hashId, m_hmacKey, value.view(), log);
  }

  const auto supplied = m_suppliedKeys.find(m_selector);
  const bool isSupplied = supplied != m_suppliedKeys.end();
  // The reverse case. With just an HMAC key set, going on would take the public key from KeyInfo,
  // which the maker of the document chose, and a signature by anybody's key would pass.
  if ((!isSupplied && m_expectsHmac) || !m_expectedKeys.allow(m_selector, ExpectedKeys::kPublic))
    return refuse("An HMAC key is set, but the signature is no HMAC.", log);
  _qxPublicKey key;
  // KeyInfo is read only when the caller has supplied no key. Success then means that the value
  // fits the key in the document, and says nothing about whose key that is.
  if (!(isSupplied ? key.copyFromPubKey(supplied->second, log) : readKeyInfo(log).getKey(key, log)))
    return refuse("No public key available to verify signature.", log);
  return verifyWithKey(signature.canonicalSignedInfo, *method, key, value.view(), log);
}

bool ClsXmlDSig::VerifySignature(bool verifyReferenceDigests) {
  MethodFrame frame(*this, "VerifySignature");
  LogBase& log = frame.log;
  log.LogDataLong("verifyReferenceDigests", verifyReferenceDigests);
  log.LogDataLong("selector", m_selector);
  // Has to come before verifyValue, which asks the same object what kinds of key it allows for
  // this selector.
  m_expectedKeys.beginCheck(m_selector);
  const Signature* const signature = selected(log);
  if (!signature) return refuse("There are no signatures.", log);
  log.LogData("SignatureId", signature->id.c_str());
  // Such a signature covers no content, so it fails even when the digests are not to be checked.
  if (signature->info.references.empty()) return refuse("There are no references.", log);
  if (!m_document->checkLocated(*signature, log)) {
    // The outcome changes only if the references were asked for; otherwise that of an earlier
    // check stays.
    if (verifyReferenceDigests) m_refOutcome = kOtherFailure;
    return false;
  }
  // Two links are needed: the digests tie the content to the SignedInfo, and the value ties the
  // SignedInfo to the key. A failed digest ends the call before a key is used. Without the
  // digests, a true result speaks of the SignedInfo alone.
  if (verifyReferenceDigests && !verifyReferences(*signature, log)) return false;
  const bool ok = verifyValue(*signature, log);
  if (!ok || log.m_verboseLogging) log.LogData("canonicalizedSignedInfo", signature->canonicalSignedInfo.c_str());
  return frame.done(ok);
}

}  // namespace tolvane

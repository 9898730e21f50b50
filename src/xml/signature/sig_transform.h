// The digest of what a reference covers. Signing and verifying both come here, so they cannot drift apart.
//
// Transforms are no pipeline: together they say which elements are left out, which canonical form is taken, and whether
// that is decoded. Whatever else a document asks for is not run, so that more is covered and never less. An object is
// for one thread at a time.
#pragma once
#include <map>
#include <tuple>

#include "xml/signature/sig_algorithms.h"
#include "xml/signature/sig_scan.h"

namespace tolvane {

class DataBuffer;

struct SigTransforms {
  enum class Cut { kNothing, kOwnSignature, kAllSignatures };
  enum class UblCut { kNothing, kAroundOwnSignature, kAll };  // of sig:UBLDocumentSignatures

  auto operator<=>(const SigTransforms&) const = default;

  Cut cut = Cut::kNothing;
  UblCut ublCut = UblCut::kNothing;
  bool cutsHopHeaders = false;       // as ebXML does
  std::optional<CanonMethod> canon;  // without one, elements are taken in Canonical XML 1.0 and external data as it is
  bool base64 = false;
};

// The values of the property RefFailReason.
enum class RefOutcome : int32_t {
  kOk = 0,
  kDigestDiffers = 1,
  kNoExternalData = 2,
  kNoReference = 3,
  kNotLocated = 4,
  kNotCanonicalized = 5,
  kOtherFailure = 99
};

struct RefDigest {
  RefOutcome outcome = RefOutcome::kOk;
  std::string base64 = {};
};

struct SigTarget {
  enum Kind {
    kDocument,
    kElement,
    kLoneElement  // as a document of its own, without the namespaces of its ancestors
  };
  auto operator<=>(const SigTarget&) const = default;

  Kind kind = kDocument;
  SigScan::Index element = 0;
};

// How many bytes canonical forms may read and write for one text. Anybody can send thousands of references to a large
// element, or a long namespace that every small element repeats, and they are digested before any key is asked.
class CanonBudget {
 public:
  explicit CanonBudget(size_t textSize) : m_left(kFreeBytes + kBytesPerTextByte * int64_t(textSize)) {}
  bool spend(size_t bytes, LogBase& log);
  bool isSpent() const { return m_left < 0; }

 private:
  static constexpr int64_t kFreeBytes = 64 << 20, kBytesPerTextByte = 32;
  int64_t m_left;
};

class SigDigester {
 public:
  // `signature` holds the references; kNone when it is not in the text yet.
  SigDigester(const SigScan& scan, SigScan::Index signature, bool sortAttrsByQName)
      : m_scan(scan), m_signature(signature), m_sortAttrsByQName(sortAttrsByQName), m_budget(scan.text().size()) {}

  // The one element that bears the Id. Of two, a script might read the one that was not checked.
  std::optional<SigTarget> findId(std::string_view id, LogBase& log) const;
  RefDigest digest(SigTarget target, const SigTransforms& transforms, int hashId, LogBase& log);

 private:
  std::vector<SigScan::Index> elementsToCut(const SigTransforms& transforms) const;
  bool leaveOut(SigScan::Index top, const SigTransforms& transforms, XmlCanon& canon, LogBase& log);
  size_t bytesToRead(SigTarget target, XmlCanon::Method method) const;
  bool canonicalize(SigTarget target, const SigTransforms& transforms, const XmlCanon::Sink& out, LogBase& log);
  RefDigest compute(SigTarget target, const SigTransforms& transforms, int hashId, LogBase& log);

  const SigScan& m_scan;
  const SigScan::Index m_signature;
  const bool m_sortAttrsByQName;
  CanonBudget m_budget;
  std::map<std::tuple<SigTarget, SigTransforms, int>, std::string> m_known;
};

// Data outside the document. The XML is UTF-8.
std::string digestOfBytes(std::string_view bytes, int hashId);
RefDigest digestOfFile(const char* path, int hashId, LogBase& log);
RefDigest digestOfExternalXml(std::string_view xml, const XmlCanon& canon, int hashId, LogBase& log);

std::string toBase64Line(std::string_view bytes);
// Appends. False for anything that a lenient decoder would pass over, but for white space.
bool decodeWholeBase64(std::string_view text, DataBuffer& out);

}  // namespace tolvane

/*
 * Finds out from marker texts which family a document belongs to, and turns that into rules for
 * the serial numbers, names and attribute order of its signature. One table of markers is built on
 * first use, and signers and verifiers both consult it through hasFamilyMarker. FamilyRules
 * collects the hits: beginSigning searches the document, addObject the added content, and
 * nameFormat derives its answer from all hits so far.
 */
#include "xml/signature/doc_families.h"

#include <array>

#include "core/log/log_base.h"
#include "core/string/string_buffer.h"
#include "core/string/text_view.h"
#include "platform/system.h"
#include "xml/signature/sig_algorithms.h"

namespace tolvane {
namespace {

using enum DocFamily;

constexpr const char* kSortingNotice = "Will duplicate the XML canonicalization attribute sorting bug...";
// Indexed by DocFamily, so the order must follow that enum. The length also sizes the marker
// table.
constexpr std::array kNotices = {"This is a signature for document family A.",
                                 "This is a signature for document family B.",
                                 "This is a signature for sunat/ubl:peru",
                                 "This is a signature for document family D.",
                                 kSortingNotice,
                                 "This is a signature for document family F."};
using Markers = std::array<std::string, kNotices.size()>;

Markers readMarkers() {
  Markers markers;
  markers[size_t(C)] = "urn:sunat:names:specification:ubl:peru";
  StringBuffer setting;
  getEnvVar("TOLVANE_DSIG_FAMILIES", setting);
  for (std::string_view rest = setting.view(); !rest.empty();) {
    const size_t size = std::min(rest.find(';'), rest.size());
    const std::string_view entry = trimmedView(rest.substr(0, size));
    rest.remove_prefix(std::min(size + 1, rest.size()));
    // The cast turns characters below 'A' into huge numbers, so one comparison guards both ends.
    // "C=" is too short and leaves the built-in marker in place, while "C=text" replaces it.
    if (entry.size() > 2 && entry[1] == '=' && size_t(entry[0] - 'A') < markers.size())
      markers[size_t(entry[0] - 'A')] = entry.substr(2);
  }
  return markers;
}

}  // namespace

bool hasFamilyMarker(std::string_view text, DocFamily family) {
  // Initialized once even with several threads, and never destroyed, so it can still be used while
  // the program exits.
  static const Markers& markers = *new Markers(readMarkers());
  const std::string& marker = markers[size_t(family)];
  // Every text contains the empty string, so without this test a family with no marker would match
  // everything.
  return !marker.empty() && hasPart(text, marker);
}

bool signersSortByQName(std::string_view document, LogBase& log) {
  if (!hasFamilyMarker(document, D) && !hasFamilyMarker(document, E)) return hasFamilyMarker(document, B);
  log.LogInfo(kSortingNotice);
  return true;
}

bool FamilyRules::detect(std::string_view text, DocFamily family, LogBase& log) {
  if (!hasFamilyMarker(text, family)) return false;
  m_families.set(size_t(family));
  log.LogInfo(kNotices[size_t(family)]);
  return true;
}

void FamilyRules::beginSigning(std::string_view behaviors, std::string_view document, LogBase& log) {
  if (hasPartNoCase(behaviors, "IssuerSerialHex"))
    m_serial = hasPartNoCase(behaviors, "IssuerSerialHexLower") ? Serial::kLowerHex : Serial::kUpperHex;
  m_namesInCertOrder |= hasPartNoCase(behaviors, "DnReverseOrder");
  // At most one of these four is added per call, the first that matches. For D the decimal form
  // overrides a hex form chosen by the behaviors above.
  for (const DocFamily family : {A, B, C, D}) {
    if (!detect(document, family, log)) continue;
    if (family == D) m_serial = Serial::kDecimal;
    break;
  }
  detect(document, E, log);
}

void FamilyRules::addObject(std::string_view content, LogBase& log) {
  detect(content, F, log);
  // For D the decimal form lasts only until an object is added; the next beginSigning that detects
  // D restores it.
  if (has(D)) m_serial = Serial::kUpperHex;
}

NameFormat FamilyRules::nameFormat() const {
  const bool inCertOrder = m_namesInCertOrder || has(B) || has(F);
  // Several families can be set after repeated signings, so the order of these tests decides: A
  // before B before C.
  const unsigned mode = has(A) ? 1 : has(B) ? 2 : has(C) ? 3 : 0;
  return {.reversed = !inCertOrder, .mode = mode, .escaped = mode == 0};  // the others compare names as texts
}

}  // namespace tolvane

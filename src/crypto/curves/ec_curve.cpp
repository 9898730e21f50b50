/*
 * Finds one of five fixed curves by name, alias, object identifier or base point. Each search
 * walks the same table and ends in set, which fills all fields together or, given null, empties
 * them. So a failed search doesn't leave the earlier curve in place.
 */
#include "crypto/curves/ec_curve.h"

#include <algorithm>
#include <array>

#include "core/bytes/data_buffer.h"
#include "core/log/refuse.h"
#include "crypto/curves/ec_parameters.h"

namespace tolvane {

static constexpr struct {
  const CurveParameters* parameters;
  std::array<std::string_view, 4> aliases;
} kCurves[] = {
    {&kSecp256r1, {"p-256", "prime256v1", "ecdsa-sha2-nistp256", "nistp256"}},
    {&kSecp384r1, {"p-384", "ecdsa-sha2-nistp384", "nistp384"}},
    {&kSecp521r1, {"p-521", "ecdsa-sha2-nistp521", "nistp521"}},
    {&kSecp256k1, {}},
    {&kSecp192r1, {"p-192", "prime192v1"}},
};

bool _qxEccCurve::set(const CurveParameters* parameters) {
  m_parameters = parameters;
  m_size = parameters ? parameters->size : 0;
  m_name.setString(parameters ? parameters->name : "");
  m_oid.setString(parameters ? parameters->oid : "");
  return parameters != nullptr;
}

bool _qxEccCurve::loadCurveByName(const char* name, LogBase& log) {
  const LogContextExitor context(log, "loadCurveByName");
  StringBuffer wanted(name);
  if (log.m_verboseLogging) log.LogDataSb("name", wanted);
  wanted.trimWhitespace();
  wanted.toLowerCase();
  for (const auto& [parameters, aliases] : kCurves) {
    // Rows with fewer than four aliases are padded with empty ones. Without the test for an empty
    // name, such a name would match the first padded row, secp384r1.
    const bool isAlias = !wanted.isEmpty() && std::ranges::find(aliases, wanted.view()) != aliases.end();
    if (isAlias || wanted.equals(parameters->name)) return set(parameters);
  }
  // The name may be an object identifier. If that fails too, loadCurveByOid has already emptied
  // the curve.
  if (loadCurveByOid(wanted.getString(), log)) return true;
  return refuse("Unsupported ECC curve..", log);
}

bool _qxEccCurve::loadCurveByOid(const char* oid, LogBase& log) {
  const LogContextExitor context(log, "loadCurveByOid");
  const StringBuffer wanted(oid);
  if (log.m_verboseLogging) log.LogDataSb("oid", wanted);
  for (const auto& curve : kCurves) {
    if (wanted.equals(curve.parameters->oid)) return set(curve.parameters);
  }
  log.LogError("Unsupported ECC curve.");
  log.LogDataSbMax("curve", wanted, 100);
  return set(nullptr);
}

bool _qxEccCurve::loadCurveByBasePoint(std::string_view point) {
  StringBuffer hex;
  DataBuffer::hexEncodeToSb(reinterpret_cast<const uint8_t*>(point.data()), point.size(), false, hex);
  for (const auto& curve : kCurves) {
    // Compared as text, so both hex strings need their letters in the same case.
    if (hex.view() == curve.parameters->basePointHex()) return set(curve.parameters);
  }
  return set(nullptr);
}

// Answers for secp256r1 when no curve is loaded.
const char* _qxEccCurve::sshCurveName() const { return (m_parameters ? *m_parameters : kSecp256r1).sshName; }

}  // namespace tolvane

// The named elliptic curves: secp256r1, secp384r1, secp521r1, secp256k1 and secp192r1, with their other names.
#pragma once
#include <cstdint>

#include "core/string_buffer.h"

namespace tolvane {

class LogBase;

class _qxEccCurve {
 public:
  bool loadCurveByName(const char* name, LogBase& log);  // also takes an object identifier; a failure empties the curve
  bool loadCurveByOid(const char* oid, LogBase& log);
  void clear();
  void copyFrom(const _qxEccCurve& other);
  const char* sshCurveName() const;  // "nistp256" and so on

  uint32_t m_size = 0;  // of a coordinate in bytes; 0 when no curve is loaded
  StringBuffer m_name;  // the first of the names above
  StringBuffer m_oid;
  StringBuffer m_p, m_b, m_n, m_gx, m_gy;  // upper-case hexadecimal
};

}  // namespace tolvane

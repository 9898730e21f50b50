// The named elliptic curve of a key: secp256r1, secp384r1, secp521r1, secp256k1 or secp192r1, found by any of its
// names. An object belongs to one owner.
#pragma once
#include <cstdint>
#include <string_view>

#include "core/string/string_buffer.h"

namespace tolvane {

class LogBase;
struct CurveParameters;

class _qxEccCurve {
 public:
  bool loadCurveByName(const char* name, LogBase& log);  // also takes an object identifier; a failure empties the curve
  bool loadCurveByOid(const char* oid, LogBase& log);
  bool loadCurveByBasePoint(std::string_view point);  // 04, x, y
  void clear() { set(nullptr); }
  void copyFrom(const _qxEccCurve& other) { set(other.m_parameters); }
  const char* sshCurveName() const;  // "nistp256" and so on

  const CurveParameters* m_parameters = nullptr;  // null when no curve is loaded
  uint32_t m_size = 0;                            // of a coordinate in bytes
  StringBuffer m_name;                            // one of the names above
  StringBuffer m_oid;

 private:
  bool set(const CurveParameters* parameters);
};

}  // namespace tolvane

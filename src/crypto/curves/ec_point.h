// A point of a named curve in affine coordinates, and its encoding: 04, x, y, both as long as the field's prime. Others
// may write 02 or 03 and x alone.
#pragma once
#include "core/bytes/data_buffer.h"
#include "crypto/bignum/mp_int.h"

namespace tolvane {

class LogBase;
class _qxEccCurve;

class _qxEccPoint {
 public:
  void copyFrom(const _qxEccPoint& other);
  void clear();
  bool exportEccPoint(uint32_t size, DataBuffer& out, LogBase& log) const;  // appends
  // Takes two coordinates of any length: whoever computes with the point tests whether it is on the curve.
  bool loadEccPoint(const DataBuffer& bytes, const _qxEccCurve& curve, LogBase& log);

  uint32_t m_format = 4;  // the first byte of the encoding that was read: 4, 6 or 7
  mp_int m_x, m_y, m_z;   // z is 1 in a loaded point
};

}  // namespace tolvane

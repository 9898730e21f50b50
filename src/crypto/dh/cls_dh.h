// The public class Dh: Diffie-Hellman key agreement. Numbers travel as hexadecimal text of a bit count in two bytes,
// followed by the value. Any thread may call it.
#pragma once
#include "core/cls_base.h"
#include "core/xstring.h"
#include "crypto/dh/dh.h"

namespace tolvane {

class ClsDh : public ClsBase {
 public:
  static ClsDh* createNew();  // null when memory runs out

  int32_t get_G();
  void get_P(XString& out);  // empty without a group

  void UseKnownPrime(int32_t index);
  bool GenPG(int32_t bits, int32_t generator);
  bool SetPG(const XString& prime, int32_t generator);

  bool CreateE(int32_t bits, XString& out);
  bool FindK(const XString& peerE, XString& out);

 private:
  TolvaneDh m_dh;
};

}  // namespace tolvane

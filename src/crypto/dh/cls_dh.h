// The public class Dh: Diffie-Hellman key agreement. Numbers travel as hexadecimal text of a bit count in two bytes,
// followed by the value. Any thread may call it.
#pragma once
#include "core/call/cls_base.h"
#include "core/string/xstring.h"
#include "crypto/dh/dh.h"

namespace tolvane {

class ClsDh : public ClsBase {
 public:
  static ClsDh* createNew();  // null when memory runs out

  int32_t get_G();
  void get_P(XString& out);  // empty without a group

  void UseKnownPrime(int32_t index);  // 1 to 8: 768, 1024, 1536, 2048, 3072, 4096, 6144, 8192 bits; else 1024
  bool GenPG(int32_t bits, int32_t generator);
  bool SetPG(const XString& prime, int32_t generator);

  bool CreateE(int32_t bits, XString& out);        // draws a secret, and gives the number for the peer
  bool FindK(const XString& peerE, XString& out);  // the shared secret

 private:
  TolvaneDh m_dh;
};

}  // namespace tolvane

// Keys and certificates of a store as PEM text, on request with the lines that tell their attributes and names. Any
// thread may call these functions. They append.
#pragma once
#include <vector>

#include "pki/x509/certificate.h"

namespace tolvane {

class UnshroudedKey2;

struct PemExport {
  bool extendedAttrs = false;
  bool noCaCerts = false;        // of several certificates only the one that has its key, else the first
  bool traditionalKeys = false;  // rather than PKCS#8
  const XString& encryptAlg;     // empty: keys are written in the clear
  const XString& password;
  bool slashRepeatedParts = true;  // in the lines with names; else a second "OU" stays behind its comma

  bool appendKey(const UnshroudedKey2& key, StringBuffer& out, LogBase& log) const;
  bool appendCerts(const std::vector<Ref<Certificate>>& certs, StringBuffer& out, LogBase& log) const;
};

}  // namespace tolvane

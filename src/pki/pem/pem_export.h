// Keys and certificates of a store as PEM text, on request with the lines that tell their attributes and names. Any
// thread may call these functions. They append.
#pragma once
#include <vector>

#include "pki/x509/certificate.h"

namespace tolvane {

class UnshroudedKey2;

struct PemExport {
  // What a script chooses, in the order of the arguments of ToPemEx.
  bool extendedAttrs = false;
  bool noKeys = false;
  bool noCerts = false;
  bool noCaCerts = false;     // of several certificates only the client's
  const XString& encryptAlg;  // empty: keys are written in the clear
  const XString& password;

  // What differs between the classes.
  bool traditionalKeys = false;    // rather than PKCS#8
  bool clientHasKey = true;        // the client's certificate is the first that has its key; else simply the first
  bool slashRepeatedParts = true;  // in the lines with names; else a second "OU" stays behind its comma

  void logChoices(LogBase& log) const;
  bool appendKey(const UnshroudedKey2& key, StringBuffer& out, LogBase& log) const;
  bool appendCerts(const std::vector<Ref<Certificate>>& certs, StringBuffer& out, LogBase& log) const;
};

}  // namespace tolvane

// The blocks of a PEM text, and the keys in them. The key holder reads its PEM files with this, and so can whoever
// collects certificates and keys from one text. One thread at a time may use a scanner.
#pragma once
#include <string_view>

#include "crypto/password/most_rounds.h"

namespace tolvane {

class LogBase;
class XString;
class _qxPublicKey;

// Slices of the text, which must outlive them.
struct PemBlock {
  bool isPrivateKey() const;  // by the label
  bool isPublicKey() const;
  bool isCertificate() const;

  std::string_view label;
  std::string_view body;  // with its header lines, if it has any
  // From the words "Bag Attributes" or "Key Attributes" up to and with the dashes of the BEGIN line; empty for none.
  std::string_view bagAttributes, keyAttributes;
};

class PemScanner {
 public:
  explicit PemScanner(std::string_view text) : m_rest(text) {}
  bool next(PemBlock& block);  // false at the end, and at a block that was cut off
  bool sawBegin() const { return m_sawBegin; }
  void logCutBlock(LogBase& log) const;  // says what the last block lacks, if it was cut off

 private:
  std::string_view m_rest;
  bool m_sawBegin = false;
  const char* m_missing = nullptr;
};

// The key of a block for which isPrivateKey or isPublicKey holds, with its key attributes. A private one may be
// encrypted: as PKCS#8, as the header line "DEK-Info" says, or in the form of OpenSSH.
// Each key takes its rounds off those that are left for the whole text, kMostIterations at first.
bool loadPemKey(const PemBlock& block, const XString& password, int64_t& roundsLeft, _qxPublicKey& key, LogBase& log);

}  // namespace tolvane

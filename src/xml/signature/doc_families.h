// Kinds of documents whose recipients expect signatures in a form of their own. Each is known by a marker anywhere in
// its text. Only that of family C, the invoices of Peru, is built in; the others come from the environment, which is
// read once: TOLVANE_DSIG_FAMILIES="A=text;B=text".
#pragma once
#include <bitset>
#include <string_view>

#include "pki/x509/x509_names.h"

namespace tolvane {

class LogBase;

enum class DocFamily { A, B, C, D, E, F };

bool hasFamilyMarker(std::string_view text, DocFamily family);  // any thread
// For verifiers: whether the signers of this text order attributes by their qualified names.
bool signersSortByQName(std::string_view document, LogBase& log);

// The rules that a signer has met so far. None is ever taken back. An object has one owner.
class FamilyRules {
 public:
  enum class Serial { kDecimal, kUpperHex, kLowerHex };

  void beginSigning(std::string_view behaviors, std::string_view document, LogBase& log);
  void addObject(std::string_view content, LogBase& log);

  bool has(DocFamily family) const { return m_families[size_t(family)]; }
  bool sortsByQName() const { return has(DocFamily::B) || has(DocFamily::D) || has(DocFamily::E); }
  NameFormat nameFormat() const;
  Serial serialFormat() const { return m_serial; }

 private:
  bool detect(std::string_view text, DocFamily family, LogBase& log);

  std::bitset<6> m_families;
  Serial m_serial = Serial::kDecimal;
  bool m_namesInCertOrder = false;
};

}  // namespace tolvane

// Which kinds of key a signature may be checked with: those that were named since its last check. One object often
// checks what several partners send, and the secret of one must not pass for the public key of the next.
#pragma once
#include <stdint.h>

#include <map>
#include <utility>

namespace tolvane {

class ExpectedKeys {
 public:
  enum Kind : uint8_t { kSecret = 1, kPublic = 2 };

  void name(int32_t signature, Kind kind) {
    Expected& expected = m_expected[signature];
    if (std::exchange(expected.isChecked, false)) expected.kinds = 0;
    expected.kinds |= kind;
  }
  void beginCheck(int32_t signature) {
    if (const auto found = m_expected.find(signature); found != m_expected.end()) found->second.isChecked = true;
  }
  // Where none was named, each kind does.
  bool allow(int32_t signature, Kind kind) const {
    const auto found = m_expected.find(signature);
    return found == m_expected.end() || (found->second.kinds & kind);
  }

 private:
  struct Expected {
    uint8_t kinds = 0;
    bool isChecked = false;
  };
  std::map<int32_t, Expected> m_expected;
};

}  // namespace tolvane

// A running digest whose algorithm a script chose: one of the registry, or HAVAL with its passes and its length. One
// thread at a time may use an object.
#pragma once
#include <optional>
#include <string_view>
#include <variant>

#include "crypto/hash/hash_registry.h"
#include "crypto/hash/haval.h"
#include "crypto/hash/hmac.h"

namespace tolvane {

// False, with the reason in the log, for a name that is not known, and for a hash that cannot be computed.
bool checkHashExists(NamedAlgorithm hash, LogBase& log);

class ChosenDigest {
 public:
  static std::optional<ChosenDigest> create(NamedAlgorithm hash, int havalPasses, int havalBits, LogBase& log);

  void update(std::string_view bytes);
  bool final(DataBuffer& out);  // appends; the object is spent
  bool digestSource(DataSource& source, DataBuffer& out, ProgressMonitor* monitor, LogBase& log);

 private:
  template <class State>
  ChosenDigest(const State& state, uint32_t length) : m_state(state), m_length(length) {}

  std::variant<HashState, Haval2> m_state;
  uint32_t m_length;
};

}  // namespace tolvane

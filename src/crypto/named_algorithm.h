// An algorithm that a script chose by name. A name that is not known still stands for an algorithm, since older data
// were made under it and must stay readable. Nothing new is made that way: it would be weaker than the script thinks.
#pragma once
#include <cstdint>

#include "core/log/refuse.h"

namespace tolvane {

struct NamedAlgorithm {
  constexpr NamedAlgorithm(int32_t number = 0, bool known = true) : id(number), isKnown(known) {}
  constexpr operator int32_t() const { return id; }

  // For whoever encrypts, hashes, derives or signs. The meaning is the name under which older data can be matched.
  bool checkIsKnown(const char* meaning, LogBase& log) const {
    return isKnown || refuse("The name of an algorithm is not known. Until now it meant this one, which has to be "
                             "named from now on, if it is wanted.",
                             "meaning", meaning, log);
  }

  int32_t id;
  bool isKnown;
};

}  // namespace tolvane

// Hash maps and sets of texts that come from outside: nobody can prepare texts that collide, as he can for the standard
// hash. One thread at a time may use an object.
#pragma once
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

#include "core/lists/hash_slots.h"

namespace tolvane {

struct TextHash {
  using is_transparent = void;
  size_t operator()(std::string_view text) const { return hashText(text); }
};

// A key that is a string_view has to live elsewhere.
template <class Value, class Key = std::string>
using TextMap = std::unordered_map<Key, Value, TextHash, std::equal_to<>>;
template <class Key = std::string>
using TextSet = std::unordered_set<Key, TextHash, std::equal_to<>>;

}  // namespace tolvane

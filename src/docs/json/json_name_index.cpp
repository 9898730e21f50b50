#include "docs/json/json_name_index.h"

#include <array>
#include <bit>
#include <cstring>

#include "docs/json/json_doc.h"
#include "platform/system.h"

namespace tolvane {

static uint64_t mix(uint64_t a, uint64_t b) {
  const auto product = static_cast<unsigned __int128>(a) * b;
  return uint64_t(product) ^ uint64_t(product >> 64);
}

// The key is secret, so that nobody can send names that all fall into one place.
static uint32_t hashOf(std::string_view name) {
  static const auto key = [] {
    std::array<uint64_t, 2> words{0x9E3779B97F4A7C15, 0xC2B2AE3D27D4EB4F};
    systemRandomBytes(words.data(), sizeof words);
    return words;
  }();
  uint64_t hash = mix(key[0] ^ name.size(), key[1]);
  uint64_t word;
  for (; name.size() >= sizeof word; name.remove_prefix(sizeof word)) {
    std::memcpy(&word, name.data(), sizeof word);
    hash = mix(hash ^ word, key[1]);
  }
  word = 0;
  for (const char c : name) word = word << 8 | uint8_t(c);
  return uint32_t(mix(mix(hash ^ word, key[1]), key[0]));
}

int32_t JsonNameIndex::find(const JsonNode& object, std::string_view name) {
  catchUp(object);
  return placeOf(object, name, hashOf(name)).member;
}

void JsonNameIndex::catchUp(const JsonNode& object) {
  if (m_entries.size() <= size_t{2} * object.size()) grow(object.size());
  for (; m_known < object.size(); ++m_known) {
    const std::string_view name = object.name(m_known).stored();
    const uint32_t hash = hashOf(name);
    Entry& entry = placeOf(object, name, hash);
    if (entry.member < 0) entry = {hash, int32_t(m_known)};
  }
}

void JsonNameIndex::grow(size_t members) {
  std::vector<Entry> entries(std::bit_ceil(2 * members + 1));
  const size_t mask = entries.size() - 1;
  for (const Entry& entry : m_entries) {
    if (entry.member < 0) continue;
    size_t at = entry.hash & mask;
    while (entries[at].member >= 0) at = (at + 1) & mask;
    entries[at] = entry;
  }
  m_entries = std::move(entries);
}

JsonNameIndex::Entry& JsonNameIndex::placeOf(const JsonNode& object, std::string_view name, uint32_t hash) {
  const size_t mask = m_entries.size() - 1;
  for (size_t at = hash & mask;; at = (at + 1) & mask) {
    Entry& entry = m_entries[at];
    if (entry.member < 0 || (entry.hash == hash && object.name(entry.member).stored() == name)) return entry;
  }
}

}  // namespace tolvane

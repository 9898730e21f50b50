#include "core/lists/string_seen.h"

#include <algorithm>
#include <new>

#include "core/bytes/grow.h"

namespace tolvane {

StringSeen* StringSeen::createNewObject(int expectedCount) {
  std::unique_ptr<StringSeen> seen(new (std::nothrow) StringSeen);
  return seen && seen->m_fingerprints.reserve(size_t(std::max(expectedCount, 0))) ? seen.release() : nullptr;
}

bool StringSeen::addString(const StringBuffer& s) { return !containsSb(s) && addOnceMore(s.view()); }

bool StringSeen::addOnceMore(std::string_view text) {
  const uint64_t fingerprint = hashText(text);
  if (!find(fingerprint)) return m_fingerprints.insert(fingerprint);
  return tryToGrow([&] { ++m_repeats[fingerprint]; });
}

void StringSeen::removeOnce(std::string_view text) {
  const uint64_t fingerprint = hashText(text);
  if (const auto repeated = m_repeats.find(fingerprint); repeated != m_repeats.end()) {
    if (--repeated->second == 0) m_repeats.erase(repeated);
  } else if (uint64_t* slot = find(fingerprint)) {
    m_fingerprints.erase(slot);
  }
}

}  // namespace tolvane

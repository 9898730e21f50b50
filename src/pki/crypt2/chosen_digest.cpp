/*
 * Runs a digest whose algorithm is picked at run time, over bytes in memory or over a whole
 * source. create checks the hash, then puts either a registry engine's state or a HAVAL state into
 * one variant, and update and final go through std::visit to whichever is there.
 */
#include "pki/crypt2/chosen_digest.h"

#include "core/bytes/data_buffer.h"
#include "core/log/refuse.h"

namespace tolvane {

bool checkHashExists(NamedAlgorithm hash, LogBase& log) {
  if (!checkHashName(hash, log)) return false;
  return hash != kHashGost || refuse("The hash algorithm GOST R 34.11-94 is not available.", log);
}

std::optional<ChosenDigest> ChosenDigest::create(NamedAlgorithm hash, int havalPasses, int havalBits, LogBase& log) {
  if (!checkHashExists(hash, log)) return std::nullopt;
  if (const HashEngine* engine = hashEngineFor(hash)) return ChosenDigest(HashState(*engine), engine->digestLength);
  Haval2 haval;
  haval.m_passes = uint32_t(havalPasses);
  // A negative length becomes 0 here, where the cast alone would make it huge. The kept length is
  // what getOutputBits gives back, in bytes: 256 bits give 32.
  haval.setOutputBits(uint32_t(std::max(havalBits, 0)));
  haval.initialize();
  return ChosenDigest(haval, haval.getOutputBits() / 8);
}

void ChosenDigest::update(std::string_view bytes) {
  std::visit([&](auto& state) { state.update(bytes.data(), bytes.size()); }, m_state);
}

bool ChosenDigest::final(DataBuffer& out) {
  uint8_t* const digest = out.getAppendPtr(m_length);
  if (!digest) return false;
  std::visit([&](auto& state) { state.final(digest); }, m_state);
  return out.addToSize(m_length);
}

bool ChosenDigest::digestSource(DataSource& source, DataBuffer& out, ProgressMonitor* monitor, LogBase& log) {
  if (auto* state = std::get_if<HashState>(&m_state))
    return updateFromSource(*state, source, monitor, log) && final(out);
  uint8_t* const digest = out.getAppendPtr(m_length);
  return digest && std::get<Haval2>(m_state).digestSource(source, digest, monitor, log) && out.addToSize(m_length);
}

}  // namespace tolvane

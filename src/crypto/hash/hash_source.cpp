// Digests of data sources: files, streams, connections.
#include <memory>
#include <new>

#include "core/bytes/data_buffer.h"
#include "core/call/progress.h"
#include "core/log/log_base.h"
#include "core/string/string_buffer.h"
#include "crypto/hash/hash_engine.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/hash/haval.h"
#include "io/data_source.h"

namespace tolvane {

// Feeds the rest of the source, in blocks of up to 64 KiB, to a state that the caller has begun
// and will finish. On false, the blocks taken so far stay in the state and in copyTo, so no digest
// should be drawn from that state.
bool updateFromSource(HashState& state, DataSource& source, ProgressMonitor* monitor, LogBase& log,
                      DataBuffer* copyTo) {
  constexpr uint32_t kBlock = 65536;
  const std::unique_ptr<uint8_t[]> block(new (std::nothrow) uint8_t[kBlock]);
  if (!block) return false;
  while (!source.endOfStream()) {
    uint32_t length = 0;
    if (!source.readSource(block.get(), kBlock, length, monitor, log)) return false;
    // A read may succeed without bytes; only endOfStream ends the loop.
    if (!length) continue;
    if (copyTo && !copyTo->append(block.get(), length)) return false;
    state.update(block.get(), length);
    // True asks for an abort, which counts even after the last block, when the whole source is
    // hashed.
    if (monitor && monitor->consumeProgress(length, log)) {
      StringBuffer reason(state.engine().label);
      reason.append(" aborted by application");
      log.LogError(reason.getString());
      return false;
    }
  }
  return true;
}

bool hashSource(const HashEngine& engine, DataSource& source, ProgressMonitor* monitor, LogBase& log, uint8_t* out,
                DataBuffer* copyTo) {
  HashState state(engine);
  // A null output fails before anything is read from the source.
  if (!out || !updateFromSource(state, source, monitor, log, copyTo)) return false;
  state.final(out);
  return true;
}

bool Haval2::digestSource(DataSource& source, uint8_t* out, ProgressMonitor* monitor, LogBase& log) {
  // Takes up the current m_passes and drops a message already begun.
  initialize();
  if (!updateFromSource(m_state, source, monitor, log)) return false;
  final(out);
  return true;
}

bool hashDataSource(DataSource& source, int hashId, DataBuffer* copyTo, DataBuffer& out, ProgressMonitor* monitor,
                    LogBase& log) {
  const HashEngine* engine = hashEngineFor(hashId);
  if (!engine) {
    log.LogError("Invalid hash algorithm ID");
    log.LogDataLong("hashAlg", hashId);
    return false;
  }
  uint8_t digest[64];
  // The digest is appended only after the whole source was read, so a failed read leaves out
  // unchanged, though copyTo may hold a part.
  return hashSource(*engine, source, monitor, log, digest, copyTo) && out.append(digest, hashDigestLength(hashId));
}

}  // namespace tolvane

/*
 * Fills buffers from getrandom, or from the device when that call fails, and registers fork
 * handlers through pthread_atfork.
 */
#include "platform/random.h"

#include <errno.h>
#include <fcntl.h>
#include <pthread.h>
#include <sys/random.h>
#include <unistd.h>

#include <atomic>

namespace tolvane {

// For sandboxes that forbid the system call.
static bool readDevice(char* dest, size_t count) {
  const int file = open("/dev/urandom", O_RDONLY | O_CLOEXEC);
  if (file < 0) return false;
  while (count) {
    const ssize_t got = read(file, dest, count);
    if (got < 0 && errno == EINTR) continue;
    // End of file stops the loop as an error does; the bytes still wanted then make the result
    // false.
    if (got <= 0) break;
    dest += got;
    count -= size_t(got);
  }
  close(file);
  return count == 0;
}

bool getEntropy(void* dest, size_t count) {
  char* next = static_cast<char*>(dest);
  while (count) {
    const ssize_t got = getrandom(next, count, 0);
    // Both have moved past the bytes already filled, so the device supplies just the rest.
    if (got < 0 && errno != EINTR) return readDevice(next, count);
    if (got > 0) {
      next += got;
      count -= size_t(got);
    }
  }
  return true;
}

void callAroundFork(void (*before)(), void (*inParent)(), void (*inChild)()) {
  pthread_atfork(before, inParent, inChild);
}

uint32_t forkCount() {
  static std::atomic<uint32_t> count{0};
  // The static registers the handler once, even when threads race here.
  [[maybe_unused]] static const int registered = pthread_atfork(nullptr, nullptr, [] { ++count; });
  return count;
}

}  // namespace tolvane

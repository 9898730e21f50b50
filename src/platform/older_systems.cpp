// Lets the module run wherever Node.js itself does, from glibc 2.28 on, though it is built on a newer system: there the
// linker would ask for the newest version of each function. Linked only into the module for Node.js.
#include <dlfcn.h>
#include <locale.h>
#include <pthread.h>
#include <stdint.h>
#include <stdlib.h>
#include <string.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <time.h>

// Functions that have only moved from one library to another are taken under their old versions.
asm(R"(
.macro old name, origin
  .symver old_\name, \origin@GLIBC_2.2.5
  .globl \name
  .hidden \name
  .type \name, @function
\name:
  jmp *old_\name@GOTPCREL(%rip)
  .size \name, . - \name
.endm
.text
old pthread_create, pthread_create
old pthread_detach, pthread_detach
old pthread_getspecific, pthread_getspecific
old pthread_join, pthread_join
old pthread_key_create, pthread_key_create
old __pthread_key_create, __pthread_key_create
old pthread_key_delete, pthread_key_delete
old pthread_mutex_timedlock, pthread_mutex_timedlock
old pthread_mutex_trylock, pthread_mutex_trylock
old pthread_once, pthread_once
old pthread_rwlock_rdlock, pthread_rwlock_rdlock
old pthread_rwlock_unlock, pthread_rwlock_unlock
old pthread_rwlock_wrlock, pthread_rwlock_wrlock
old pthread_setspecific, pthread_setspecific
old dlsym, dlsym
old dn_expand, __dn_expand
old dn_skipname, __dn_skipname
old res_nquery, __res_nquery
)");

// What follows is for this module alone, too.
asm(R"(
.hidden __libc_single_threaded, stat, lstat, fstat, strerrordesc_np, arc4random
.hidden pthread_cond_clockwait, pthread_mutex_clocklock
)");

extern "C" {

// Threads there are in any case, so nothing may be done without locks.
char __libc_single_threaded = 0;

int __xstat(int version, const char* path, struct stat* out);
int __lxstat(int version, const char* path, struct stat* out);
int __fxstat(int version, int file, struct stat* out);
constexpr int kStatVersion = 1;

int stat(const char* path, struct stat* out) noexcept { return __xstat(kStatVersion, path, out); }
int lstat(const char* path, struct stat* out) noexcept { return __lxstat(kStatVersion, path, out); }
int fstat(int file, struct stat* out) noexcept { return __fxstat(kStatVersion, file, out); }

const char* strerrordesc_np(int error) noexcept {
  static const locale_t english = newlocale(LC_ALL_MASK, "C", nullptr);
  return strerror_l(error, english);
}

uint32_t arc4random() noexcept {  // for std::random_device
  uint32_t out = 0;
  while (getrandom(&out, sizeof out, 0) != sizeof out) {
  }
  return out;
}

// Old systems wait only by the clock that people set.
static timespec onWallClock(clockid_t clock, const timespec& until) {
  constexpr long kSecond = 1'000'000'000;
  timespec now, wall;
  clock_gettime(clock, &now);
  clock_gettime(CLOCK_REALTIME, &wall);
  timespec out = {wall.tv_sec + until.tv_sec - now.tv_sec, wall.tv_nsec + until.tv_nsec - now.tv_nsec};
  if (out.tv_nsec < 0) out = {out.tv_sec - 1, out.tv_nsec + kSecond};
  if (out.tv_nsec >= kSecond) out = {out.tv_sec + 1, out.tv_nsec - kSecond};
  return out;
}

int pthread_cond_clockwait(pthread_cond_t* condition, pthread_mutex_t* mutex, clockid_t clock, const timespec* until) {
  static const auto real = reinterpret_cast<decltype(&pthread_cond_clockwait)>(dlsym(RTLD_DEFAULT, __func__));
  if (real) return real(condition, mutex, clock, until);
  const timespec wall = onWallClock(clock, *until);
  return pthread_cond_timedwait(condition, mutex, &wall);
}

int pthread_mutex_clocklock(pthread_mutex_t* mutex, clockid_t clock, const timespec* until) noexcept {
  static const auto real = reinterpret_cast<decltype(&pthread_mutex_clocklock)>(dlsym(RTLD_DEFAULT, __func__));
  if (real) return real(mutex, clock, until);
  const timespec wall = onWallClock(clock, *until);
  return pthread_mutex_timedlock(mutex, &wall);
}

}  // extern "C"

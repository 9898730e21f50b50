// Speed, side by side: the module and the program that a user would take instead, in turns within one run. Only the
// ratio means anything on a shared machine.
#pragma once
#include <dlfcn.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>

namespace bench {

// Keeps the compiler from dropping a result.
template <class T>
void keep(const T& value) {
  __asm__ volatile("" : : "g"(&value) : "memory");
}

// Seconds for one call.
template <class Run>
double once(Run run, long calls) {
  const auto start = std::chrono::steady_clock::now();
  for (long i = 0; i < calls; i++) run();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count() / double(calls);
}

// With bytes per call it prints MB/s, else microseconds.
inline void print(const char* name, double bytes, double ours, double theirs) {
  if (bytes)
    printf("%-34s %10.0f MB/s %10.0f MB/s   x %.2f\n", name, bytes / ours / 1e6, bytes / theirs / 1e6, theirs / ours);
  else
    printf("%-34s %10.3f us   %10.3f us     x %.2f\n", name, ours * 1e6, theirs * 1e6, theirs / ours);
  fflush(stdout);
}

// Prints the best of many short turns for both sides: on a busy machine only a few go undisturbed.
template <class Ours, class Theirs>
void compare(const char* name, double bytes, Ours ours, Theirs theirs, int turns = 200) {
  once(ours, 1);
  const long calls = std::max(1L, long(0.0002 / std::max(once(ours, 1), 1e-9)));
  double a = 1e9, b = 1e9;
  const auto enough = std::chrono::steady_clock::now() + std::chrono::seconds(4);  // for a row of slow calls
  for (int i = 0; i < turns && (i < 2 || std::chrono::steady_clock::now() < enough); i++) {
    a = std::min(a, once(ours, calls));
    b = std::min(b, once(theirs, calls));
  }
  print(name, bytes, a, b);
}

// The same for work that uses up what it gets, which is made before each turn and not timed.
template <class Prepare, class Ours, class Theirs>
void compareFresh(const char* name, double bytes, Prepare prepare, Ours ours, Theirs theirs, int turns) {
  double a = 1e9, b = 1e9;
  for (int i = 0; i < turns; i++) {
    prepare();
    a = std::min(a, once(ours, 1));
    prepare();
    b = std::min(b, once(theirs, 1));
  }
  print(name, bytes, a, b);
}

// A function of a library on this machine, which the bench program loads for itself.
template <class Function>
Function* peer(const char* library, const char* name) {
  void* handle = dlopen(library, RTLD_NOW);
  void* found = handle ? dlsym(handle, name) : nullptr;
  if (!found) {
    fprintf(stderr, "%s\n", dlerror());
    exit(1);
  }
  return reinterpret_cast<Function*>(found);
}

}  // namespace bench

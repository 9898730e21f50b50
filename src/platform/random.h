// The system's source of random bytes. Any thread may call it.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane {

// Waits until the system has gathered enough after its start. False only where there is no such source at all.
bool getEntropy(void* dest, size_t count);

// Three functions for every fork of the process: a child must not go on with its parent's random numbers.
void callAroundFork(void (*before)(), void (*inParent)(), void (*inChild)());
// A number that changes in the child with every fork after the first call.
uint32_t forkCount();

}  // namespace tolvane

// How a transfer that goes on knows that what is there already is a part of the same file: by its end. Any thread.
#pragma once
#include <cstdint>
#include <string>

namespace tolvane {

// The bytes of a local file before that offset: enough to know it by. Empty when they can't be read.
std::string endOfPart(const char* path, int64_t offset);

}  // namespace tolvane

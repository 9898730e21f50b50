// Replaces a whole file in one step: whoever reads it meanwhile gets all of the old content or all of the new one.
// Unlike a StagedFile it doesn't wait for the disk, so it is for content that can be had again: caches, cookies. Any
// thread.
#pragma once
#include <string>
#include <string_view>

#include "io/file_sys.h"

namespace tolvane {

bool replaceWholeFile(const std::string& path, std::string_view header, std::string_view content, OpenHow how,
                      LogBase& log);

}  // namespace tolvane

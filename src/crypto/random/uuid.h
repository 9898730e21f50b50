// Random identifiers. Any thread may call this.
#pragma once

namespace tolvane {

class StringBuffer;

// Appends a random UUID (version 4) in small letters: 1f0e7c52-9a3b-4d2e-8c61-0a4b5d6e7f80.
bool generateRandomUuid(StringBuffer& out);

}  // namespace tolvane

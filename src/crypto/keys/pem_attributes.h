// The blocks "Bag Attributes" and "Key Attributes" that key stores write ahead of a PEM block: a title line, then lines
// of the form "name: value". Any thread may call this.
#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace tolvane {

struct PemAttribute {
  std::string name, value;  // both trimmed
};

// The text begins with the title, in any case, and runs on into the PEM block. False when it does not.
bool readPemAttributes(std::string_view text, const char* title, std::vector<PemAttribute>& out);

}  // namespace tolvane

// The containers beside those of the standard library.
#include <string>
#include <unordered_map>
#include <vector>

#include "bench.h"
#include "core/lists/hash_map.h"
#include "core/lists/string_table.h"

using namespace tolvane;

int main() {
  std::vector<std::string> keys;
  // The odd factor, modulo 2^32, gives every i another number, so the keys are distinct and out of
  // order: 1 becomes 2654435761 and 2 becomes 1013904226.
  for (uint32_t i = 0; i < 1000000; ++i) keys.push_back("key" + std::to_string(i * 2654435761u));

  bench::compare(
      "a million keys / unordered_map", 0,
      [&] {
        // Made anew in each call, so that growing and freeing count in the time.
        _qxHashMap map;
        for (auto& key : keys) map.insertString(key.c_str(), "value");
        for (auto& key : keys) bench::keep(map.lookup(key.c_str()));
      },
      [&] {
        std::unordered_map<std::string, std::string> map;
        for (auto& key : keys) map[key] = "value";
        for (auto& key : keys) bench::keep(map.find(key)->second);
      },
      3);

  std::string lines;
  for (auto& key : keys) lines += key + "\r\n";
  bench::compare(
      "splitting lines / vector<string>", double(lines.size()),
      [&] {
        _qxStringTable table;
        table.appendLines(lines.c_str());
      },
      [&] {
        std::vector<std::string> table;
        // Each line ends in \r\n, so the search stops after the last one with no rest left over.
        for (size_t from = 0, to; (to = lines.find("\r\n", from)) != lines.npos; from = to + 2)
          table.emplace_back(lines, from, to - from);
      },
      3);
}

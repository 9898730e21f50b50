// Reads files of test vectors: fields between tabs, "#" begins a comment.
#pragma once
#include <gtest/gtest.h>

#include <fstream>
#include <sstream>
#include <string>
#include <vector>

using Bytes = std::vector<uint8_t>;

// Gives one row for each line of data. An empty field between two tabs is kept, but one after a
// last tab is lost, because getline finds nothing more to read.
inline std::vector<std::vector<std::string>> readVectors(const std::string& file) {
  std::ifstream in(TEST_DATA "/crypto/" + file);
  EXPECT_TRUE(in) << file;
  std::vector<std::vector<std::string>> rows;
  for (std::string line; std::getline(in, line);) {
    if (line.empty() || line[0] == '#') continue;
    std::istringstream fields(line);
    rows.emplace_back();
    for (std::string field; std::getline(fields, field, '\t');) rows.back().push_back(field);
  }
  // An empty file would otherwise let a test pass without checking anything.
  EXPECT_FALSE(rows.empty()) << file;
  return rows;
}

// A text as its bytes; "[n]" stands for the n bytes 0, 1, 2 ... 255, 0, 1 ...
inline Bytes message(const std::string& text) {
  if (text.empty() || text[0] != '[') return Bytes(text.begin(), text.end());
  // stoul stops at the closing bracket, so "[300]" gives 300 bytes, and byte 256 is 0 again.
  Bytes bytes(std::stoul(text.substr(1)));
  for (size_t i = 0; i < bytes.size(); i++) bytes[i] = uint8_t(i);
  return bytes;
}

inline std::string hex(const uint8_t* bytes, size_t n) {
  std::string text;
  char two[3];
  for (size_t i = 0; i < n; i++) text.append(two, size_t(snprintf(two, sizeof two, "%02x", bytes[i])));
  return text;
}

inline Bytes unhex(const std::string& text) {
  Bytes bytes;
  // Throws if a pair doesn't start with a hex digit. A single digit left at the end is ignored.
  for (size_t i = 0; i + 1 < text.size(); i += 2) bytes.push_back(uint8_t(std::stoul(text.substr(i, 2), nullptr, 16)));
  return bytes;
}

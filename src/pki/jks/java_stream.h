// The values of Java's data streams, of which key stores are made: big-endian numbers, texts behind a length of 16
// bits, and blocks behind one of 32. One thread at a time may use an object.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace tolvane {

class DataBuffer;

// Each read is false when too few bytes are left. Slices live as long as the bytes.
class JavaReader {
 public:
  explicit JavaReader(std::string_view bytes) : m_rest(bytes) {}

  bool bytes(size_t count, std::string_view& out);
  template <class Number>
  bool number(Number& out) {
    std::string_view digits;
    if (!bytes(sizeof out, digits)) return false;
    uint64_t value = 0;
    for (const char digit : digits) value = value << 8 | uint8_t(digit);
    out = Number(value);
    return true;
  }
  bool block(std::string_view& out);
  bool text(std::string& out);  // as UTF-8
  std::string_view rest() const { return m_rest; }

 private:
  std::string_view m_rest;
};

class JavaWriter {
 public:
  explicit JavaWriter(DataBuffer& out) : m_out(out) {}  // appends

  void bytes(std::string_view bytes);
  template <class Number>
  void number(Number value) {
    char digits[sizeof value];
    for (size_t i = 0; i < sizeof value; i++) digits[i] = char(uint64_t(value) >> 8 * (sizeof value - 1 - i));
    bytes({digits, sizeof digits});
  }
  void block(std::string_view bytes);
  void text(std::string_view utf8);
  const char* failure() const { return m_failure; }  // null while all has been written

 private:
  DataBuffer& m_out;
  const char* m_failure = nullptr;
};

}  // namespace tolvane

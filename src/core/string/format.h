// A formatter and a scanner for short texts. Every argument is a pointer, and the letter of its directive says what it
// points to:
//
//          formats                        scans into
//   %s     a text                         a StringBuffer, emptied first
//   %d %u  int32_t, uint32_t              the same
//   %b     uint8_t                        uint8_t
//   %w     uint16_t                       -
//   %x %X  uint32_t in hexadecimal        uint32_t
//   %o     -                              uint32_t
//
// Formatting: a width cuts the field to so many bytes; with a zero in front it also fills numbers up, before any sign.
// The output always fits and ends in NUL. "%%" is no percent sign.
// Scanning: a width is the number of digits or, for %s, of bytes. White space matches any run of it, also none.
// The result is the number of values stored.
//
// Safe from any thread.
#pragma once
#include <cstdint>

namespace tolvane {

void formatText(char* buf, uint32_t bufSize, const char* format, const void* const* args, uint32_t count);
int scanText(const char* text, const char* format, void* const* args, int count);

#define TOLVANE_FORMAT(N)                                                                            \
  template <class... Arg>                                                                            \
  requires(sizeof...(Arg) == N) void safeSprintf##N(char* buf, uint32_t bufSize, const char* format, \
                                                    const Arg*... arg) {                             \
    const void* args[] = {arg...};                                                                   \
    formatText(buf, bufSize, format, args, N);                                                       \
  }
TOLVANE_FORMAT(1)
TOLVANE_FORMAT(2)
TOLVANE_FORMAT(3)
TOLVANE_FORMAT(4)
TOLVANE_FORMAT(5)
TOLVANE_FORMAT(6)
TOLVANE_FORMAT(7)
#undef TOLVANE_FORMAT

#define TOLVANE_SCAN(N)                                                                                \
  template <class... Arg>                                                                              \
  requires(sizeof...(Arg) == N) int safeSscanf##N(const char* text, const char* format, Arg*... arg) { \
    void* args[] = {arg...};                                                                           \
    return scanText(text, format, args, N);                                                            \
  }
TOLVANE_SCAN(1)
TOLVANE_SCAN(2)
TOLVANE_SCAN(3)
TOLVANE_SCAN(4)
TOLVANE_SCAN(6)
TOLVANE_SCAN(7)
#undef TOLVANE_SCAN

}  // namespace tolvane

// The small services that everything above takes from the operating system: clocks, sleep, names, code pages, the
// environment, and the error number of the thread's last failed call. Any thread may call everything here.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <string>

namespace tolvane {

class StringBuffer;

// Milliseconds that wrap after some 49 days. Intervals are unsigned differences: getTickCount() - start >= limit.
uint32_t getTickCount();
int64_t monotonicMs();  // the same clock without the wrap

int64_t currentUnixTime();  // seconds since 1970, UTC
int64_t currentTimeMs();    // milliseconds since 1970, UTC

void sleepMs(uint32_t ms);

void getComputerName(StringBuffer& out);              // replaces what out holds; "Win32" when the name is not known
void getUserName(StringBuffer& out);                  // appends; nothing when the name is not known
bool getEnvVar(const char* name, StringBuffer& out);  // appends the value; an unset variable is an empty one

// Text in "ANSI" is UTF-8 here, unless a test sets another code page. The OEM code page is 437.
int getAnsiCodePage();
int getOemCodePage();
void setAnsiCodePage(int codePage);

// The last failure of the calling thread. A call into the system that fails sets it; one that succeeds leaves it.
enum SystemError : uint32_t {
  kErrorNone = 0,
  kErrorFileNotFound = 2,
  kErrorPathNotFound = 3,
  kErrorTooManyOpenFiles = 4,
  kErrorAccessDenied = 5,
  kErrorNoMoreFiles = 18,
  kErrorSharingViolation = 32,
  kErrorOther = 65536,  // plus errno
};
uint32_t getLastError();
const char* getLastErrorText();
const char* getErrorText(uint32_t number);          // null for a number that no failure here has
void setLastError(uint32_t number, int cause = 0);  // cause: the errno whose text is shown
// The number for a failed file operation. With the path, a missing file is told from a missing directory.
void setLastErrorFromErrno(int cause, const char* path = nullptr);

// Keeps the last error over a scope that may call the system, such as writing a log.
class KeepLastError {
 public:
  KeepLastError();
  KeepLastError(const KeepLastError&) = delete;
  KeepLastError& operator=(const KeepLastError&) = delete;
  ~KeepLastError();

 private:
  uint32_t m_number;
  int m_cause, m_errno;
};

// The file name that a caller's path stands for. "/" separates. Where a path holds only "\", these separate, unless a
// file of exactly that name exists or the path begins with a drive or a share.
std::string nativePath(const char* path);
// Opens a file, never a directory. Null when an argument is null or the file does not open. A path that is not found is
// tried again up to its first CR.
FILE* fopenUtf8(const char* path, const char* mode);

}  // namespace tolvane

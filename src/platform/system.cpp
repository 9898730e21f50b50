#include "platform/system.h"

#include <errno.h>
#include <fcntl.h>
#include <string.h>
#include <sys/stat.h>
#include <time.h>
#include <unistd.h>

#include <atomic>

#include "platform/socket_api.h"
#include "platform/working_directory.h"

namespace tolvane {

// ---- clocks ----

static int64_t readClock(clockid_t clock, int64_t unitsPerSecond) {
  timespec t{};
  clock_gettime(clock, &t);
  return t.tv_sec * unitsPerSecond + t.tv_nsec / (1000000000 / unitsPerSecond);
}

int64_t monotonicMs() { return readClock(CLOCK_MONOTONIC, 1000); }
uint32_t getTickCount() { return static_cast<uint32_t>(monotonicMs()); }
int64_t currentUnixTime() { return readClock(CLOCK_REALTIME, 1); }
int64_t currentTimeMs() { return readClock(CLOCK_REALTIME, 1000); }

void sleepMs(uint32_t ms) {
  timespec end{};
  clock_gettime(CLOCK_MONOTONIC, &end);
  end.tv_sec += ms / 1000;
  end.tv_nsec += ms % 1000 * 1000000L;
  if (end.tv_nsec >= 1000000000) {
    end.tv_nsec -= 1000000000;
    ++end.tv_sec;
  }
  while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &end, nullptr) == EINTR) {
  }
}

// ---- code pages ----

static std::atomic<int> ansiCodePage{65001};

int getAnsiCodePage() { return ansiCodePage.load(std::memory_order_relaxed); }
int getOemCodePage() { return 437; }
void setAnsiCodePage(int codePage) { ansiCodePage = codePage; }

// ---- last error ----

static thread_local uint32_t lastNumber = 0;
static thread_local int lastCause = 0;

uint32_t getLastError() { return lastNumber; }

const char* getLastErrorText() {
  if (const char* text = getSocketErrorText(lastNumber)) return text;
  const char* text = strerrordesc_np(lastCause);  // unlike strerror, never in the host's language
  return text ? text : "Unknown error";
}

const char* getErrorText(uint32_t number) {
  if (const char* text = getSocketErrorText(number)) return text;
  if (number == lastNumber) return getLastErrorText();
  switch (number) {
    case kErrorFileNotFound:
    case kErrorPathNotFound:
      return strerrordesc_np(ENOENT);
    case kErrorTooManyOpenFiles:
      return strerrordesc_np(EMFILE);
    case kErrorAccessDenied:
      return strerrordesc_np(EACCES);
    case kErrorSharingViolation:
      return strerrordesc_np(EBUSY);
    default:
      return number > kErrorOther ? strerrordesc_np(static_cast<int>(number - kErrorOther)) : nullptr;
  }
}

void setLastError(uint32_t number, int cause) {
  lastNumber = number;
  lastCause = cause;
}

static bool parentIsMissing(const char* path) {
  std::string parent(path);
  while (!parent.empty() && parent.back() == '/') parent.pop_back();
  size_t slash = parent.rfind('/');
  if (slash == std::string::npos || slash == 0) return false;
  parent.resize(slash);
  struct stat info;
  return stat(parent.c_str(), &info) != 0;
}

void setLastErrorFromErrno(int cause, const char* path) {
  switch (cause) {
    case 0:
      return setLastError(kErrorNone);
    case ENOENT:
      return setLastError(path && parentIsMissing(path) ? kErrorPathNotFound : kErrorFileNotFound, cause);
    case ENOTDIR:
      return setLastError(kErrorPathNotFound, cause);
    case EMFILE:
    case ENFILE:
      return setLastError(kErrorTooManyOpenFiles, cause);
    case EACCES:
    case EPERM:
    case EROFS:
    case EISDIR:
      return setLastError(kErrorAccessDenied, cause);
    case EBUSY:
    case ETXTBSY:
      return setLastError(kErrorSharingViolation, cause);
    default:
      return setLastError(kErrorOther + static_cast<uint32_t>(cause), cause);
  }
}

KeepLastError::KeepLastError() : m_number(lastNumber), m_cause(lastCause), m_errno(errno) {}

KeepLastError::~KeepLastError() {
  lastNumber = m_number;
  lastCause = m_cause;
  errno = m_errno;
}

// ---- C streams ----

static std::string withSlashesOnly(std::string name) {
  if (name.find('/') != std::string::npos || name.find('\\') == std::string::npos) return name;
  bool share = name.compare(0, 2, "\\\\") == 0;
  bool drive = name.size() > 2 && (name[0] | 32) >= 'a' && (name[0] | 32) <= 'z' && name[1] == ':' && name[2] == '\\';
  struct stat info;
  if (share || drive || lstat(name.c_str(), &info) == 0) return name;
  for (char& c : name)
    if (c == '\\') c = '/';
  return name;
}

std::string nativePath(const char* path) {
  std::string name = withSlashesOnly(path ? path : "");
  const bool isRelative = !name.empty() && name.front() != '/';
  return isRelative && ownDirectory ? *ownDirectory + '/' + name : name;
}

static FILE* openStream(const std::string& name, const char* mode) {
  FILE* file = fopen(name.c_str(), (std::string(mode) + "e").c_str());  // "e": not for programs that the host starts
  if (!file) {
    setLastErrorFromErrno(errno, name.c_str());
    return nullptr;
  }
  struct stat info;
  if (fstat(fileno(file), &info) == 0 && S_ISDIR(info.st_mode)) {
    fclose(file);
    setLastErrorFromErrno(EISDIR);
    return nullptr;
  }
  return file;
}

FILE* fopenUtf8(const char* path, const char* mode) {
  if (!path || !mode) return nullptr;
  std::string name = nativePath(path);
  FILE* file = openStream(name, mode);
  if (file || getLastError() != kErrorFileNotFound) return file;
  size_t cr = name.find('\r');
  return cr == std::string::npos ? nullptr : openStream(name.substr(0, cr), mode);
}

}  // namespace tolvane

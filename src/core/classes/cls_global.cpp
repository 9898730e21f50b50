/*
 * Reads and writes settings that live outside the objects: in globalSettings, in maxTaskThreads
 * and in a log path kept here. The numbers and switches pass straight through, with no lock taken
 * here. The path is a string that threads share, so it is touched only under poolLogLock.
 * ThreadPoolLogLine writes nothing until a path has been put.
 */
#include "core/classes/cls_global.h"

#include <algorithm>
#include <mutex>
#include <new>

#include "core/call/global_settings.h"
#include "core/lists/line_file.h"
#include "core/object/threads.h"
#include "core/string/string_buffer.h"
#include "core/string/xstring.h"
#include "platform/system.h"

namespace tolvane {

// The lock also keeps the lines of several threads apart.
static std::mutex poolLogLock;
// Callers must hold poolLogLock for as long as they use the reference, since it leads to the
// shared string itself.
static std::string& poolLogPath() {
  static auto* path = new std::string;  // never destroyed: other threads may write until the end
  return *path;
}

ClsGlobal* ClsGlobal::createNew() { return new (std::nothrow) ClsGlobal; }

int32_t ClsGlobal::get_AnsiCodePage() { return getAnsiCodePage(); }
int32_t ClsGlobal::get_DefaultNtlmVersion() { return globalSettings.defaultNtlmVersion; }
void ClsGlobal::put_DefaultNtlmVersion(int32_t version) { globalSettings.defaultNtlmVersion = version; }
bool ClsGlobal::get_DefaultUtf8() { return globalSettings.defaultUtf8; }
void ClsGlobal::put_DefaultUtf8(bool on) { globalSettings.defaultUtf8 = on; }
int32_t ClsGlobal::get_DnsTimeToLive() { return static_cast<int32_t>(globalSettings.dnsTimeToLive); }
void ClsGlobal::put_DnsTimeToLive(int32_t ms) { globalSettings.dnsTimeToLive = ms; }
bool ClsGlobal::get_EnableDnsCaching() { return globalSettings.enableDnsCaching; }
void ClsGlobal::put_EnableDnsCaching(bool on) { globalSettings.enableDnsCaching = on; }
int32_t ClsGlobal::get_MaxThreads() { return maxTaskThreads; }
// A count out of range is moved to the nearest limit: 0 becomes 1 and 900 becomes 500, and the
// getter then shows that number.
void ClsGlobal::put_MaxThreads(int32_t count) { maxTaskThreads = std::clamp(count, 1, 500); }
bool ClsGlobal::get_PreferIpv6() { return globalSettings.preferIpv6; }
void ClsGlobal::put_PreferIpv6(bool on) { globalSettings.preferIpv6 = on; }
bool ClsGlobal::get_UsePkcsConstructedEncoding() { return globalSettings.usePkcsConstructedEncoding; }
void ClsGlobal::put_UsePkcsConstructedEncoding(bool on) { globalSettings.usePkcsConstructedEncoding = on; }

void ClsGlobal::get_ThreadPoolLogPath(XString& out) {
  std::lock_guard guard(poolLogLock);
  // Copies under the lock, because a put in another thread may move the characters that c_str()
  // points to.
  out.setFromUtf8(poolLogPath().c_str());
}

void ClsGlobal::put_ThreadPoolLogPath(const XString& path) {
  StringBuffer trimmed(path.getUtf8());
  // A path of nothing but blanks becomes empty here, which turns the log off.
  trimmed.trimWhitespace();
  std::lock_guard guard(poolLogLock);
  poolLogPath() = trimmed.view();
}

bool ClsGlobal::FinalizeThreadPool() {
  MethodFrame frame(*this, "FinalizeThreadPool");
  frame.quiet();
  sleepMs(100);  // calls in the background run on the host's threads, which stay
  return true;
}

bool ClsGlobal::ThreadPoolLogLine(const XString& text) {
  std::lock_guard guard(poolLogLock);
  // The state at the start of the process too: no path, no file touched, and false for the caller.
  if (poolLogPath().empty()) return false;
  appendLineToFile(poolLogPath().c_str(),
                   localTimestamp("%Y-%m-%dT%H:%M:%S.%L") + " ThreadPool: Info: " + text.getUtf8());
  return true;
}

}  // namespace tolvane

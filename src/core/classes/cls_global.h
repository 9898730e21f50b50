// The public class Global: settings of the whole process. All its objects show the same.
#pragma once
#include "core/call/cls_base.h"

namespace tolvane {

/// Settings of the whole process.
class ClsGlobal : public ClsBase {
 public:
  static ClsGlobal* createNew();

  /// The system's code page. Setting it changes nothing.
  int32_t get_AnsiCodePage();
  void put_AnsiCodePage(int32_t) {}  // the system's own choice stays
  /// The version of NTLM logins: 2, as at first, or 1.
  int32_t get_DefaultNtlmVersion();
  void put_DefaultNtlmVersion(int32_t version);
  /// It is only stored.
  bool get_DefaultUtf8();
  void put_DefaultUtf8(bool on);
  /// Milliseconds for which `EnableDnsCaching` remembers an address; 0: for ever.
  int32_t get_DnsTimeToLive();
  void put_DnsTimeToLive(int32_t ms);
  /// Remembers the addresses of hosts.
  bool get_EnableDnsCaching();
  void put_EnableDnsCaching(bool on);
  /// How many tasks run at once, 100 at first. The others wait.
  int32_t get_MaxThreads();
  void put_MaxThreads(int32_t count);  // 1 to 500
  /// New objects take an IPv6 address where a name has both kinds.
  bool get_PreferIpv6();
  void put_PreferIpv6(bool on);
  /// Writes signed and encrypted data in pieces, for some old programs.
  bool get_UsePkcsConstructedEncoding();
  void put_UsePkcsConstructedEncoding(bool on);
  /// The file to which `ThreadPoolLogLine` writes; empty: none.
  void get_ThreadPoolLogPath(XString& out);
  void put_ThreadPoolLogPath(const XString& path);  // empty: no log

  /// Forgets the addresses of hosts.
  bool DnsClearCache();
  /// Always true: threads end by themselves.
  bool FinalizeThreadPool();
  /// Writes a line to `ThreadPoolLogPath`.
  bool ThreadPoolLogLine(const XString& text);
};

}  // namespace tolvane

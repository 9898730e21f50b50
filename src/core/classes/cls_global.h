// The public class Global: settings of the whole process. All its objects show the same.
#pragma once
#include "core/call/cls_base.h"

namespace tolvane {

class ClsGlobal : public ClsBase {
 public:
  static ClsGlobal* createNew();

  int32_t get_AnsiCodePage();
  void put_AnsiCodePage(int32_t) {}  // the system's own choice stays
  int32_t get_DefaultNtlmVersion();
  void put_DefaultNtlmVersion(int32_t version);
  bool get_DefaultUtf8();  // only stored
  void put_DefaultUtf8(bool on);
  int32_t get_DnsTimeToLive();
  void put_DnsTimeToLive(int32_t ms);
  bool get_EnableDnsCaching();
  void put_EnableDnsCaching(bool on);
  int32_t get_MaxThreads();            // how many tasks run at once; the others wait
  void put_MaxThreads(int32_t count);  // 1 to 500
  bool get_PreferIpv6();
  void put_PreferIpv6(bool on);
  bool get_UsePkcsConstructedEncoding();  // CMS data is written in pieces
  void put_UsePkcsConstructedEncoding(bool on);
  void get_ThreadPoolLogPath(XString& out);
  void put_ThreadPoolLogPath(const XString& path);  // empty: no log

  bool DnsClearCache();  // lies beside the cache, in net/socket
  bool FinalizeThreadPool();
  bool ThreadPoolLogLine(const XString& text);  // false without a path
};

}  // namespace tolvane

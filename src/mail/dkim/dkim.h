// DKIM (RFC 6376) and its forerunner DomainKeys (RFC 4870): signs a message and verifies its signatures. Messages are
// raw bytes with CR LF, as they travel. A call uses its settings and keys up to its first wait only.
#pragma once
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "core/string/xstring.h"
#include "crypto/keys/public_key.h"

namespace tolvane {

class LogBase;
class SocketParams;

struct DkimSettings {
  XString algorithm, canonicalization, domain, selector;
  XString headers{"mime-version:date:message-id:subject:from:to:content-type"};
  int32_t bodyLengthCount = 0;  // of DKIM alone; 0: the whole body
  _qxPublicKey privateKey;
};

// The output, which is replaced, gets a signature, the message, and one more CR LF.
bool addDkimSig(const DkimSettings& settings, const DataBuffer& message, DataBuffer& out, LogBase& log);
bool addDomainKeySig(const DkimSettings& settings, const DataBuffer& message, DataBuffer& out, LogBase& log);

// Public keys that need no question to a name server.
class DkimKeys {
 public:
  using Key = std::shared_ptr<const _qxPublicKey>;

  bool storePublicKey(std::string_view selector, std::string_view domain, const DataBuffer& key, LogBase& log);
  bool storeRecord(std::string_view selector, std::string_view domain, std::string_view record, LogBase& log);
  Key checkPublicKeyHash(std::string_view selector, std::string_view domain, LogBase& log) const;  // null for none
  void clear() { m_keys.clear(); }

 private:
  std::map<std::string, Key, std::less<>> m_keys;
};

std::string dkimRecordName(std::string_view selector, std::string_view domain);

// The signature with an index, counted from the top, is good when it is that of its domain over what the message has
// now, and over its one From field. `info` is replaced by JSON that tells what was found.
bool verifyDkimSig(int index, const DataBuffer& message, const DkimKeys& keys, StringBuffer& info, SocketParams& sp,
                   LogBase& log);
bool verifyDomainKeySig(int index, const DataBuffer& message, const DkimKeys& keys, StringBuffer& info,
                        SocketParams& sp, LogBase& log);

}  // namespace tolvane

// What SFTP tells about a file, in memory and in the form of each version of the protocol. A plain value.
#pragma once
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "core/bytes/data_buffer.h"
#include "ssh/transport/messages.h"

namespace tolvane {

class LogBase;
class TolvaneSysTime;
class XString;

enum SftpFileType : uint8_t {
  kSftpRegular = 1,
  kSftpDirectory = 2,
  kSftpSymLink = 3,
  kSftpSpecial = 4,
  kSftpUnknown = 5,
  kSftpSocket = 6,
  kSftpCharDevice = 7,
  kSftpBlockDevice = 8,
  kSftpFifo = 9,
};

// Which fields are there. Bits that a version doesn't know are ignored.
enum SftpAttrFlag : uint32_t {
  kAttrSize = 0x1,
  kAttrUidGid = 0x2,  // version 3
  kAttrPermissions = 0x4,
  kAttrAccessTime = 0x8,  // in version 3 also that of the last change
  kAttrCreateTime = 0x10,
  kAttrModifyTime = 0x20,
  kAttrAcl = 0x40,
  kAttrOwnerGroup = 0x80,
  kAttrSubseconds = 0x100,
  kAttrBits = 0x200,
  kAttrAllocationSize = 0x400,
  kAttrTextHint = 0x800,
  kAttrMimeType = 0x1000,
  kAttrLinkCount = 0x2000,
  kAttrUntranslatedName = 0x4000,
  kAttrChangeTime = 0x8000,
  kAttrExtended = 0x80000000,
};

struct SFtpFileAttr {
  struct Time {
    int64_t seconds = 0;  // since 1970
    uint32_t nanoseconds = 0;
    bool isKnown = false;  // the server told it
  };

  uint32_t validFlags = 0;
  uint8_t fileType = 0;  // SftpFileType
  bool hasSize = false;
  uint64_t size = 0, allocationSize = 0;
  uint32_t uid = 0, gid = 0;
  std::string owner, group;
  uint32_t permissions = 0;                             // with the bits of the type
  Time accessTime, createTime, modifyTime, changeTime;  // version 3 has no creation time: that of the last change
  std::string acl;
  uint32_t attribBits = 0, attribBitsValid = 0;
  uint8_t textHint = 0;
  std::string mimeType, untranslatedName;
  uint32_t linkCount = 0;
  std::vector<std::pair<std::string, std::string>> extended;

  uint32_t modeOfNewFile() const { return validFlags & kAttrPermissions ? permissions & 0777 : 0666; }

  bool unpackFileAttr(uint32_t version, SshFields& in, LogBase& log);
  void packFileAttr(uint32_t version, DataBuffer& out) const;
};

// Of a request that makes or changes a file like a local one.
enum class LikeLocal : uint8_t { Nothing, Times, Rights, Both };
// Without a path there are none.
bool packLocalFileAttr(uint32_t version, const XString& localPath, LikeLocal what, DataBuffer& out, LogBase& log);

}  // namespace tolvane

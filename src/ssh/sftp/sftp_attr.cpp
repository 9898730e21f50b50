#include "ssh/sftp/sftp_attr.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "crypto/keys/ssh_wire.h"
#include "io/file_list.h"

namespace tolvane {

static uint64_t readLong(SshFields& in) {
  const uint64_t high = in.number();
  return high << 32 | in.number();
}

static uint8_t typeOfMode(uint32_t mode) {
  switch (mode & 0xF000) {
    case 0x4000:
      return kSftpDirectory;
    case 0xA000:
      return kSftpSymLink;
    case 0x6000:
      return kSftpBlockDevice;
    case 0x2000:
      return kSftpCharDevice;
    case 0x1000:
      return kSftpFifo;
    case 0xC000:
      return kSftpSocket;
    case 0x9000:
      return kSftpUnknown;
    default:
      return kSftpRegular;
  }
}

bool SFtpFileAttr::unpackFileAttr(uint32_t version, SshFields& in, LogBase& log) {
  *this = {};
  validFlags = in.number();
  const auto has = [this](uint32_t flag) { return (validFlags & flag) != 0; };
  const auto readTime = [&](Time& time) {
    time.seconds = int64_t(readLong(in));
    time.isKnown = true;
    if (has(kAttrSubseconds)) time.nanoseconds = in.number();
  };
  fileType = version >= 4 ? in.byte() : uint8_t(kSftpRegular);
  hasSize = has(kAttrSize);
  if (hasSize) size = readLong(in);
  if (version >= 6 && has(kAttrAllocationSize)) allocationSize = readLong(in);
  if (version < 4) {
    if (has(kAttrUidGid)) {
      uid = in.number();
      gid = in.number();
    }
  } else if (has(kAttrOwnerGroup)) {
    owner = in.string();
    group = in.string();
  }
  if (has(kAttrPermissions)) {
    permissions = in.number();
    if (version < 4) fileType = typeOfMode(permissions);
  }
  if (version < 4) {
    if (has(kAttrAccessTime)) {
      accessTime.seconds = in.number();
      modifyTime.seconds = in.number();
      accessTime.isKnown = modifyTime.isKnown = true;
      createTime = modifyTime;
    }
  } else {
    if (has(kAttrAccessTime)) readTime(accessTime);
    if (has(kAttrCreateTime)) readTime(createTime);
    if (has(kAttrModifyTime)) readTime(modifyTime);
    if (version >= 6 && has(kAttrChangeTime)) readTime(changeTime);
    if (has(kAttrAcl)) acl = in.string();
    if (version >= 5 && has(kAttrBits)) {
      attribBits = in.number();
      attribBitsValid = version == 5 ? 0xFFFFFFFF : in.number();
    }
  }
  if (version >= 6) {
    if (has(kAttrTextHint)) textHint = in.byte();
    if (has(kAttrMimeType)) mimeType = in.string();
    if (has(kAttrLinkCount)) linkCount = in.number();
    if (has(kAttrUntranslatedName)) untranslatedName = in.string();
  }
  if (has(kAttrExtended)) {
    const uint32_t count = in.number();
    if (count > 400) return refuse("invalid extended attribute count.", log);
    for (uint32_t i = 0; i < count && in.ok(); i++) {
      const std::string_view name = in.string();
      extended.emplace_back(name, in.string());
    }
  }
  return in.ok();
}

void SFtpFileAttr::packFileAttr(uint32_t version, DataBuffer& out) const {
  const auto has = [this](uint32_t flag) { return (validFlags & flag) != 0; };
  const auto putTime = [&](const Time& time) {
    out.appendInt64_be(time.seconds);
    if (has(kAttrSubseconds)) out.appendUint32_be(time.nanoseconds);
  };
  out.appendUint32_be(validFlags);
  if (version >= 4) out.appendChar(fileType);
  if (has(kAttrSize)) out.appendInt64_be(int64_t(size));
  if (version >= 6 && has(kAttrAllocationSize)) out.appendInt64_be(int64_t(allocationSize));
  if (version < 4) {
    if (has(kAttrUidGid)) {
      out.appendUint32_be(uid);
      out.appendUint32_be(gid);
    }
  } else if (has(kAttrOwnerGroup)) {
    sshPutString(owner, out);
    sshPutString(group, out);
  }
  if (has(kAttrPermissions)) out.appendUint32_be(permissions);
  if (version < 4) {
    if (has(kAttrAccessTime)) {
      for (const Time& time : {accessTime, modifyTime})
        out.appendUint32_be(uint32_t(std::clamp<int64_t>(time.seconds, 0, UINT32_MAX)));
    }
  } else {
    if (has(kAttrAccessTime)) putTime(accessTime);
    if (has(kAttrCreateTime)) putTime(createTime);
    if (has(kAttrModifyTime)) putTime(modifyTime);
    if (version >= 6 && has(kAttrChangeTime)) putTime(changeTime);
    if (has(kAttrAcl)) sshPutString(acl, out);
    if (version >= 5 && has(kAttrBits)) {
      out.appendUint32_be(attribBits);
      if (version >= 6) out.appendUint32_be(attribBitsValid);
    }
  }
  if (version >= 6) {
    if (has(kAttrTextHint)) out.appendChar(textHint);
    if (has(kAttrMimeType)) sshPutString(mimeType, out);
    if (has(kAttrLinkCount)) out.appendUint32_be(linkCount);
    if (has(kAttrUntranslatedName)) sshPutString(untranslatedName, out);
  }
  if (has(kAttrExtended)) {
    out.appendUint32_be(uint32_t(extended.size()));
    for (const auto& [name, data] : extended) {
      sshPutString(name, out);
      sshPutString(data, out);
    }
  }
}

bool packLocalFileAttr(uint32_t version, const XString& localPath, LikeLocal what, DataBuffer& out, LogBase& log) {
  SFtpFileAttr attr;
  attr.fileType = kSftpRegular;
  if (!localPath.isEmpty() && what != LikeLocal::Nothing) {
    qxFileInfo file;
    if (!file.loadFileInfo(localPath.getUtf8(), &log)) return false;
    attr.accessTime.seconds = file.lastAccess.seconds;
    attr.createTime.seconds = file.created.seconds;
    attr.modifyTime.seconds = file.lastWrite.seconds;
    if (what != LikeLocal::Times) attr.validFlags = kAttrPermissions;
    attr.permissions = file.posixMode;
    if (what != LikeLocal::Rights) {
      attr.validFlags |= kAttrAccessTime;
      if (version >= 4) attr.validFlags |= kAttrCreateTime | kAttrModifyTime;
      if (version >= 5) attr.validFlags |= kAttrSubseconds | kAttrBits;
    }
    attr.attribBits =
        (file.isReadOnly() ? 0x1 : 0) | (file.isHidden() ? 0x4 : 0) | (file.attributes & kAttributeArchive ? 0x10 : 0);
    attr.attribBitsValid = 0x75;
  }
  attr.packFileAttr(version, out);
  return true;
}

}  // namespace tolvane

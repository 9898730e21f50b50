// Keys and random bytes as text, in an encoding that a script names. Any thread may call this.
#pragma once
#include "core/log/log_base.h"
#include "core/string/xstring.h"

namespace tolvane {

// Replaces the output, which is as secret as the bytes.
inline bool encodeByName(const DataBuffer& bytes, const XString& encoding, XString& out, LogBase& log) {
  out.clear();
  out.setSecureX(bytes.isSecure());
  if (bytes.encodeDB(encoding.getUtf8(), out.getUtf8Sb_rw())) return true;
  log.LogError("Failed to encode the bytes.");
  log.LogDataX("encoding", encoding);
  return false;
}

}  // namespace tolvane

/*
 * Keeps a text encrypted with m_key and decrypts it only into buffers marked as secure. New text
 * goes through store, which encrypts it, notes its size and renews the digest. An append decrypts
 * the whole text, joins the new part and stores the result again. As the digest is kept beside the
 * text, VerifyHash compares without decrypting.
 */
#include "core/classes/cls_secure_string.h"

#include <new>

#include "core/classes/cls_string_builder.h"
#include "core/string/cstring.h"
#include "crypto/hash/hash_registry.h"
#include "text/cls_encode.h"

namespace tolvane {

ClsSecureString::ClsSecureString() {
  m_key.setSecureFlag(true);
  m_hash.setSecureFlag(true);
}

ClsSecureString* ClsSecureString::createNew() { return new (std::nothrow) ClsSecureString; }

bool ClsSecureString::getSecureString(XString& out, LogBase& log) {
  // appendSecure and updateHash come here with the lock already held, so it must let the same
  // thread in again.
  const CritSecExitor lock(this);
  out.setSecureX(true);
  out.clear();
  // An empty value has nothing to decrypt and counts as success, with an empty output.
  return m_value.isEmpty() || m_value.getSecString(m_key, out, log);
}

bool ClsSecureString::getSecureBytes(DataBuffer& out, LogBase& log) {
  const CritSecExitor lock(this);
  out.setSecureFlag(true);
  out.clear();
  return m_value.isEmpty() || m_value.getSecBytes(m_key, out, log);
}

// The caller holds the lock. If encryption fails, the size and the digest stay as they were.
bool ClsSecureString::store(const XString& text, LogBase& log) {
  if (!m_value.setSecString(m_key, text.getUtf8(), log)) return false;
  m_heapBytes = m_value.getSize();
  updateHash();
  return true;
}

void ClsSecureString::updateHash() {
  // Cleared first, so that a digest of the earlier text can't remain when no hash is wanted or
  // decryption fails.
  m_hash.clear();
  DataBuffer bytes;
  LogNull log;
  if (m_hashId != 0 && getSecureBytes(bytes, log)) hashBytesToDb(bytes.getData(), bytes.getSize(), m_hashId, m_hash);
}

bool ClsSecureString::appendSecure(XString& text, LogBase& log) {
  const CritSecExitor lock(this);
  text.setSecureX(true);
  if (m_readOnly) {
    log.LogError("Cannot append because the secure string is marked as read-only.");
    return false;
  }
  XBurnAfterUsing all;
  if (!getSecureString(all, log) || !all.appendX(text)) return false;
  // Wiped only once it has been joined; a refusal because of read-only leaves the argument as it
  // was.
  text.secureClear();
  return store(all, log);
}

void ClsSecureString::get_MaintainHash(XString& out) {
  const CritSecExitor lock(this);
  out.copyFromX(m_hashName);
}

void ClsSecureString::put_MaintainHash(const XString& name) {
  const CritSecExitor lock(this);
  m_hashName.copyFromX(name);
  m_hashName.trim2();
  m_hashId = m_hashName.isEmpty() ? 0 : hashIdFromLooseName(m_hashName.getUtf8()).id;
  // Hashes the present text at once, so the name may be set before or after the text.
  updateHash();
}

bool ClsSecureString::Access(XString& out) {
  LogNull log;
  getSecureString(out, log);
  return true;
}

bool ClsSecureString::Append(const XString& text) {
  if (text.isEmpty()) return true;
  LogNull log;
  // The const is cast away because appendSecure wipes its argument: after a successful append the
  // caller's text is gone.
  return appendSecure(const_cast<XString&>(text), log);
}

bool ClsSecureString::AppendSb(ClsStringBuilder* text) {
  XBurnAfterUsing copy;
  // store passes the text on as a C string, which ends at a NUL, so a text with one is refused
  // rather than cut short.
  return text->GetAsString(copy) && copy.view().find('\0') == std::string_view::npos && Append(copy);
}

bool ClsSecureString::AppendSecure(ClsSecureString* text) {
  LogNull log;
  XBurnAfterUsing copy;
  // The other object's lock is released before this one's is taken, so two threads appending two
  // strings to each other can't block one another.
  return text->getSecureString(copy, log) && Append(copy);
}

bool ClsSecureString::LoadFile(const XString& path, const XString& charset) {
  LogNull log;
  XBurnAfterUsing text;
  // Read before locking, so a slow file holds up nobody, and a failed read keeps the old text.
  if (!text.loadTextFile(path.getUtf8(), charset.getUtf8(), &log)) return false;
  const CritSecExitor lock(this);
  return store(text, log);
}

bool ClsSecureString::SecStrEquals(ClsSecureString* other) {
  LogNull log;
  DataBuffer mine, theirs;
  return getSecureBytes(mine, log) && other->getSecureBytes(theirs, log) &&
         constantTimeEquals(mine.getData(), mine.getSize(), theirs.getData(), theirs.getSize());
}

bool ClsSecureString::HashVal(const XString& encoding, XString& out) {
  LogNull log;
  _clsEncode encoder(encoding);
  const CritSecExitor lock(this);
  // Under a name that is not known, only what was stored once can be verified.
  return (m_hashId == 0 || hashIdFromLooseName(m_hashName.getUtf8()).isKnown) &&
         encoder.encodeBinary(m_hash, out, false, log);
}

bool ClsSecureString::VerifyHash(const XString& hash, const XString& encoding) {
  LogNull log;
  _clsEncode encoder(encoding);
  DataBuffer expected;
  expected.setSecureFlag(true);
  const CritSecExitor lock(this);
  // Without the test of m_hashId, an empty hash would match the empty digest of an object that
  // keeps none.
  return m_hashId != 0 && encoder.decodeBinary(hash, expected, false, log) &&
         constantTimeEquals(m_hash.getData(), m_hash.getSize(), expected.getData(), expected.getSize());
}

}  // namespace tolvane

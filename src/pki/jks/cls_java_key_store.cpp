// JavaKeyStore: its files, and reading its entries.
#include "pki/jks/cls_java_key_store.h"

#include <climits>
#include <new>

#include "core/classes/cls_bin_data.h"
#include "core/log/refuse.h"
#include "crypto/encode_by_name.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/secret.h"
#include "io/staged_file.h"
#include "pki/cert/cls_cert.h"
#include "pki/cert/cls_cert_chain.h"
#include "pki/pkcs12/pkcs8.h"

namespace tolvane {

namespace {

constexpr int kNoSuchAlias = INT_MIN;  // an index whose failure is in the log already

template <class Entry>
const Entry* elementAt(const std::vector<Entry>& list, int index, LogBase& log) {
  // A negative index turns into a huge size_t, so this one comparison refuses both ends: -1 and
  // kNoSuchAlias fail for a list of any length, and 3 fails for a list of three.
  if (size_t(index) < list.size()) return &list[size_t(index)];
  if (index != kNoSuchAlias) log.LogDataLong("indexOutOfRange", index);
  return nullptr;
}

// The first entry that matches in list order wins. Without case sensitivity an entry "Web" at 0 is
// therefore taken for the alias "web" even if an exact "web" stands at 1. The failure is logged
// here, and the value returned for it keeps elementAt from logging it a second time.
template <class Entry>
int indexOf(const std::vector<Entry>& list, const XString& alias, bool caseSensitive, LogBase& log) {
  for (size_t i = 0; i < list.size(); i++) {
    const std::string& own = list[i].alias;
    if (own == alias.view()) return int(i);
    if (!caseSensitive && (alias.equalsIgnoreCaseUtf8(own.c_str()) || list[i].isMeantBy(alias.view()))) return int(i);
  }
  log.LogError("No entry has this alias.");
  log.LogDataX("alias", alias);
  return kNoSuchAlias;
}

// Takes the result of elementAt as it comes: a null entry gives false. The output is emptied
// first, so that no alias of an earlier call is left in it.
bool getAlias(const JksEntry* entry, XString& out) {
  out.clear();
  return entry && out.setFromUtf8(entry->alias.c_str());
}

}  // namespace

ClsJavaKeyStore* ClsJavaKeyStore::createNew() { return new (std::nothrow) ClsJavaKeyStore; }

void ClsJavaKeyStore::releaseResources() {
  const CritSecExitor lock(this);
  m_file.clearEntries();
}

// The count holds only while the lock does. Another thread may load or remove entries before the
// caller uses an index below it, so the methods that take an index check it again through
// elementAt.
int32_t ClsJavaKeyStore::get_NumPrivateKeys() {
  const CritSecExitor lock(this);
  return int32_t(m_file.privateKeys.size());
}

int32_t ClsJavaKeyStore::get_NumSecretKeys() {
  const CritSecExitor lock(this);
  return int32_t(m_file.secretKeys.size());
}

int32_t ClsJavaKeyStore::get_NumTrustedCerts() {
  const CritSecExitor lock(this);
  return int32_t(m_file.trustedCerts.size());
}

// The common end of the four Load methods. Whether the digest is checked depends on the property
// as it stands at this moment, so it has to be set before loading.
bool ClsJavaKeyStore::load(const XString& password, const DataBuffer& bytes, LogBase& log) {
  log.LogDataUint32("dataLen", bytes.getSize());
  if (m_file.loadJksBinary(password, bytes.view(), m_verifyKeyedDigest, log)) return true;
  m_file.clearEntries();  // or the certificates of an altered file would be there to be trusted
  return false;
}

// The steps run from left to right and stop at the first failure, so `source` is used only after
// checkObjectArg has accepted it. If a step before load fails, the entries held so far stay, as
// nothing has touched them yet.
bool ClsJavaKeyStore::LoadBd(const XString& password, ClsBinData* source) {
  MethodFrame frame(*this, "LoadBd");
  DataBuffer bytes;
  return frame.done(checkObjectArg(source, frame.log) && source->GetBinary(bytes) && load(password, bytes, frame.log));
}

bool ClsJavaKeyStore::LoadBinary(const XString& password, const DataBuffer& bytes) {
  MethodFrame frame(*this, "LoadBinary");
  return frame.done(load(password, bytes, frame.log));
}

bool ClsJavaKeyStore::LoadEncoded(const XString& password, const XString& text, const XString& encoding) {
  MethodFrame frame(*this, "LoadEncoded");
  frame.log.LogDataUint32("encodedStrLen", text.getSizeUtf8());
  frame.log.LogDataX("encoding", encoding);
  // Cleared before the text is decoded, since load, which clears after its own failures, is not
  // reached when decoding fails. The store is then empty and does not still show the entries of an
  // earlier load.
  m_file.clearEntries();
  DataBuffer bytes;
  if (!bytes.appendEncoded(text.getUtf8(), encoding.getUtf8())) return refuse("Invalid encoded data.", frame.log);
  return frame.done(load(password, bytes, frame.log));
}

bool ClsJavaKeyStore::LoadFile(const XString& password, const XString& path) {
  MethodFrame frame(*this, "LoadFile");
  frame.log.LogDataX("path", path);
  // As in LoadEncoded: a file that cannot be read leaves an empty store, not the former entries.
  m_file.clearEntries();
  DataBuffer bytes;
  return frame.done(bytes.loadFileX(path, frame.log) && load(password, bytes, frame.log));
}

bool ClsJavaKeyStore::ToBinary(const XString& password, DataBuffer& out) {
  MethodFrame frame(*this, "ToBinary");
  return frame.done(m_file.jksToDb(password, out, frame.log));
}

bool ClsJavaKeyStore::ToEncodedString(const XString& password, const XString& encoding, XString& out) {
  MethodFrame frame(*this, "ToEncodedString");
  frame.log.LogDataX("encoding", encoding);
  // Emptied up front, so that a failure in jksToDb does not leave the text of an earlier call for
  // the caller to take as the result.
  out.clear();
  DataBuffer bytes;
  return frame.done(m_file.jksToDb(password, bytes, frame.log) && encodeByName(bytes, encoding, out, frame.log));
}

bool ClsJavaKeyStore::ToFile(const XString& password, const XString& path) {
  MethodFrame frame(*this, "ToFile");
  frame.log.LogDataX("outPath", path);
  DataBuffer bytes;
  // The whole store is built in memory first, and the path is handed on only when that worked. A
  // failure to build it leaves a file that is already there as it was.
  return frame.done(m_file.jksToDb(password, bytes, frame.log) && saveKeyStore(bytes, path, frame.log));
}

// Gives the caller a new chain object to own, filled in the order in which the entry holds its
// certificates. An entry without certificates gives an empty chain; null means that the index was
// refused or that no object could be made.
ClsCertChain* ClsJavaKeyStore::getCertChainAt(int index, LogBase& log) {
  const JksPrivateKey* const entry = elementAt(m_file.privateKeys, index, log);
  ClsCertChain* const chain = entry ? ClsCertChain::createNew() : nullptr;
  if (!chain) return nullptr;
  for (const Ref<Certificate>& cert : entry->chain) chain->appendCert(*cert);
  return chain;
}

ClsCertChain* ClsJavaKeyStore::GetCertChain(int32_t index) {
  MethodFrame frame(*this, "GetCertChain");
  return frame.done(getCertChainAt(index, frame.log));
}

ClsCertChain* ClsJavaKeyStore::FindCertChain(const XString& alias, bool caseSensitive) {
  MethodFrame frame(*this, "FindCertChain");
  // An alias that is not found travels on as kNoSuchAlias: indexOf has logged it, elementAt turns
  // it into null in silence, and the result is null. FindPrivateKey and FindTrustedCert work the
  // same way.
  return frame.done(getCertChainAt(indexOf(m_file.privateKeys, alias, caseSensitive, frame.log), frame.log));
}

// The entry holds its key as encrypted PKCS#8, which is opened anew at each call, so the password
// is needed each time and the store itself keeps no opened key from it.
ClsPrivateKey* ClsJavaKeyStore::getPrivateKeyAt(const XString& password, int index, LogBase& log) {
  const JksPrivateKey* const entry = elementAt(m_file.privateKeys, index, log);
  _qxPublicKey opened;
  // The call demands a place for this, but nothing here reads it.
  int failPoint;
  if (!entry || !encryptedPkcs8ToKey(entry->protectedKey, {password}, opened, failPoint, log)) return nullptr;
  // The reference owns the new object until release() hands it to the caller. If loading the key
  // fails, it is dropped on return and does not leak.
  auto key = Ref<ClsPrivateKey>::adopt(ClsPrivateKey::createNew());
  return key && key->loadFromKeyHolder(opened, log) ? key.release() : nullptr;
}

ClsPrivateKey* ClsJavaKeyStore::GetPrivateKey(const XString& password, int32_t index) {
  MethodFrame frame(*this, "GetPrivateKey");
  return frame.done(getPrivateKeyAt(password, index, frame.log));
}

ClsPrivateKey* ClsJavaKeyStore::FindPrivateKey(const XString& password, const XString& alias, bool caseSensitive) {
  MethodFrame frame(*this, "FindPrivateKey");
  return frame.done(getPrivateKeyAt(password, indexOf(m_file.privateKeys, alias, caseSensitive, frame.log), frame.log));
}

ClsCert* ClsJavaKeyStore::getTrustedCertAt(int index, LogBase& log) {
  // `entry` points into the vector, which a load or an edit on another thread could change. The
  // lock must therefore last until the ClsCert has been made, not just for the lookup.
  const CritSecExitor lock(this);
  const JksTrustedCert* const entry = elementAt(m_file.trustedCerts, index, log);
  return entry ? ClsCert::createSharing(entry->cert.get(), *getSystemCerts()) : nullptr;
}

ClsCert* ClsJavaKeyStore::GetTrustedCert(int32_t index) {
  MethodFrame frame(*this, "GetTrustedCert");
  return frame.done(getTrustedCertAt(index, frame.log));
}

ClsCert* ClsJavaKeyStore::FindTrustedCert(const XString& alias, bool caseSensitive) {
  MethodFrame frame(*this, "FindTrustedCert");
  return frame.done(getTrustedCertAt(indexOf(m_file.trustedCerts, alias, caseSensitive, frame.log), frame.log));
}

bool ClsJavaKeyStore::GetSecretKey(const XString& password, int32_t index, const XString& encoding, XString& out) {
  MethodFrame frame(*this, "GetSecretKey");
  frame.log.LogDataLong("index", index);
  out.clear();
  const JksSecretKey* const entry = elementAt(m_file.secretKeys, index, frame.log);
  if (!entry) return refuse("No secret key at the given index.", frame.log);
  // The opened key is held in SecretBytes and leaves it only as encoded text in `out`. The
  // algorithm is unsealed along with it, but the caller does not get it.
  SecretBytes key;
  std::string algorithm;
  if (!entry->sealed.unsealKey(password, key, algorithm, frame.log)) return refuse("Failed to unseal key.", frame.log);
  return frame.done(encodeByName(key, encoding, out, frame.log));
}

bool ClsJavaKeyStore::GetPrivateKeyAlias(int32_t index, XString& out) {
  MethodFrame frame(*this, "GetPrivateKeyAlias");
  // An index out of range needs no test here: elementAt logs it and returns null, and getAlias
  // makes that false with an empty output.
  return frame.done(getAlias(elementAt(m_file.privateKeys, index, frame.log), out));
}

bool ClsJavaKeyStore::GetSecretKeyAlias(int32_t index, XString& out) {
  MethodFrame frame(*this, "GetSecretKeyAlias");
  frame.quiet();
  frame.log.LogDataLong("index", index);
  return getAlias(elementAt(m_file.secretKeys, index, frame.log), out);
}

bool ClsJavaKeyStore::GetTrustedCertAlias(int32_t index, XString& out) {
  MethodFrame frame(*this, "GetTrustedCertAlias");
  return frame.done(getAlias(elementAt(m_file.trustedCerts, index, frame.log), out));
}

}  // namespace tolvane

#include "mail/dkim/cls_dkim.h"

#include <new>

#include "core/call/waiting_frame.h"
#include "core/classes/bin_data_result.h"
#include "core/classes/cls_bin_data.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/keys/cls_private_key.h"
#include "mail/dkim/signed_message.h"
#include "net/socket/dns_records.h"

namespace tolvane {

ClsDkim::ClsDkim() {
  m_dkim.algorithm.setFromUtf8("rsa-sha256");
  m_dkim.canonicalization.setFromUtf8("relaxed");
  m_domainKey.algorithm.setFromUtf8("rsa-sha1");
  m_domainKey.canonicalization.setFromUtf8("nofws");
}

ClsDkim* ClsDkim::createNew() { return new (std::nothrow) ClsDkim; }

void ClsDkim::releaseResources() {
  const CritSecExitor lock(this);
  m_publicKeys.clear();
}

// ---- Properties ----

void ClsDkim::get(const XString& setting, XString& out) {
  const CritSecExitor lock(this);
  out.copyFromX(setting);
}
void ClsDkim::put(XString& setting, const XString& value) {
  const CritSecExitor lock(this);
  setting.copyFromX(value);
}

int32_t ClsDkim::get_DkimBodyLengthCount() {
  const CritSecExitor lock(this);
  return m_dkim.bodyLengthCount;
}
void ClsDkim::put_DkimBodyLengthCount(int32_t count) {
  const CritSecExitor lock(this);
  m_dkim.bodyLengthCount = count;
}

void ClsDkim::put_DkimCanon(const XString& name) {
  const bool simple = sameNoCase(trimmedView(name.view()), "simple");
  put(m_dkim.canonicalization, XString(simple ? "simple" : "relaxed"));
}

// ---- Signing ----

bool ClsDkim::sign(const char* method, ClsBinData* message, const DkimSettings& settings, Sign add) {
  MethodFrame frame(*this, method);
  DataBuffer bytes, signedBytes;
  return frame.done(checkObjectArg(message, frame.log) && message->GetBinary(bytes) &&
                    add(settings, bytes, signedBytes, frame.log) &&
                    replaceBytes(*message, bytes, signedBytes, frame.log));
}
bool ClsDkim::DkimSign(ClsBinData* message) { return sign("DkimSign", message, m_dkim, addDkimSig); }
bool ClsDkim::DomainKeySign(ClsBinData* message) {
  return sign("DomainKeySign", message, m_domainKey, addDomainKeySig);
}

bool ClsDkim::setPrivateKey(const char* method, ClsPrivateKey* key, DkimSettings& settings) {
  MethodFrame frame(*this, method);
  return frame.done(checkObjectArg(key, frame.log) && key->copyKeyTo(settings.privateKey, frame.log));
}
bool ClsDkim::SetDkimPrivateKey(ClsPrivateKey* key) { return setPrivateKey("SetDkimPrivateKey", key, m_dkim); }
bool ClsDkim::SetDomainKeyPrivateKey(ClsPrivateKey* key) {
  return setPrivateKey("SetDomainKeyPrivateKey", key, m_domainKey);
}

// ---- Verifying ----

bool ClsDkim::verify(const char* method, int32_t index, ClsBinData* message, Verify check) {
  WaitingFrame frame(*this, method, nullptr);
  m_verifyInfo.clear();
  DataBuffer bytes;
  if (!checkObjectArg(message, frame.log) || !message->GetBinary(bytes)) return false;
  StringBuffer info;
  const bool verified = check(index, bytes, m_publicKeys, info, frame.sp, frame.log);
  m_verifyInfo.takeUtf8Sb(info);
  return frame.done(verified);
}
bool ClsDkim::DkimVerify(int32_t index, ClsBinData* message) {
  return verify("DkimVerify", index, message, verifyDkimSig);
}
bool ClsDkim::DomainKeyVerify(int32_t index, ClsBinData* message) {
  return verify("DomainKeyVerify", index, message, verifyDomainKeySig);
}

int32_t ClsDkim::countSignatures(const char* method, ClsBinData* message, const char* fieldName) {
  MethodFrame frame(*this, method);
  frame.quiet();
  DataBuffer bytes;
  const bool given = checkObjectArg(message, frame.log) && message->GetBinary(bytes);
  return given ? SignedMessage(bytes.view()).countHeaderFields(fieldName) : 0;
}
int32_t ClsDkim::NumDkimSigs(ClsBinData* message) { return countSignatures("NumDkimSigs", message, "DKIM-Signature"); }
int32_t ClsDkim::NumDomainKeySigs(ClsBinData* message) {
  return countSignatures("NumDomainKeySigs", message, "DomainKey-Signature");
}

// ---- Public keys ----

bool ClsDkim::LoadPublicKey(const XString& selector, const XString& domain, const XString& key) {
  MethodFrame frame(*this, "LoadPublicKey");
  DataBuffer bytes;
  return frame.done(bytes.append(key.view()) &&
                    m_publicKeys.storePublicKey(selector.view(), domain.view(), bytes, frame.log));
}

bool ClsDkim::LoadPublicKeyFile(const XString& selector, const XString& domain, const XString& path) {
  MethodFrame frame(*this, "LoadPublicKeyFile");
  DataBuffer bytes;
  return frame.done(bytes.loadFileX(path, frame.log) &&
                    m_publicKeys.storePublicKey(selector.view(), domain.view(), bytes, frame.log));
}

bool ClsDkim::PrefetchPublicKey(const XString& selector, const XString& domain, ProgressEvent* events) {
  WaitingFrame frame(*this, "PrefetchPublicKey", events);
  const std::string ownSelector(trimmedView(selector.view())), ownDomain(trimmedView(domain.view()));
  frame.log.LogData("selector", ownSelector.c_str());
  frame.log.LogData("domain", ownDomain.c_str());
  if (ownDomain.empty()) return refuse("The domain is empty.", frame.log);
  StringBuffer record;
  if (!domainKeyDnsLookup(dkimRecordName(ownSelector, ownDomain), frame.sp, frame.log, record)) return false;
  frame.log.LogDataSb("dnsText", record);
  return frame.done(m_publicKeys.storeRecord(ownSelector, ownDomain, record.view(), frame.log));
}

}  // namespace tolvane

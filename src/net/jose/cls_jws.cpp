/*
 * Makes, reads and checks signed JSON tokens in which several signatures can share one payload.
 * Headers, keys and loaded signatures are kept by signature index, and one index picks what
 * belongs together. Creating goes from the stored headers through one of three writers to
 * makeSignature, which finds the key for the alg. Loading fills the payload, the headers and the
 * texts as they came, and Validate checks one signature at a time against those texts. Setting a
 * payload or the first protected header drops the loaded signatures, so a token made here must be
 * loaded before it can be checked.
 */
#include "net/jose/cls_jws.h"

#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/keys/cls_public_key.h"
#include "net/jose/members.h"
#include "text/decode_key.h"

namespace tolvane {

ClsJws* ClsJws::createNew() { return new (std::nothrow) ClsJws; }

// ---- Headers and keys ----

int32_t ClsJws::get_NumSignatures() {
  const CritSecExitor lock(this);
  // The larger of the two counts, so a signature that has only an unprotected header is counted
  // too.
  return numSignatures();
}

bool ClsJws::setHeader(const char* method, Headers& headers, int32_t index, ClsJsonObject* header) {
  MethodFrame frame(*this, method);
  // The header is used only after checkObjectArg has accepted it. The slot takes a clone, so later
  // changes to the caller's object do not reach the token.
  return frame.done(Headers::checkIndex(index, frame.log) && checkObjectArg(header, frame.log) &&
                    headers.set(index, Ref<ClsJsonObject>::adopt(header->Clone())));
}

bool ClsJws::SetProtectedHeader(int32_t index, ClsJsonObject* header) {
  const CritSecExitor lock(this);
  // A new token begins with its first header. The signatures of the one that was read are none of its own.
  if (index == 0) {
    // After a load with signatures 0 and 1, a new header at 0 must not leave the read header at 1
    // behind, or the next token would be written with two signatures. The flags are false
    // afterwards, so headers set from then on survive another call for index 0.
    if (m_isOfToken.protectedHeaders) m_protected.clear();
    if (m_isOfToken.unprotectedHeaders) m_unprotected.clear();
    m_isOfToken = {};
    m_loaded.clear();
  }
  return setHeader("SetProtectedHeader", m_protected, index, header);
}

bool ClsJws::SetUnprotectedHeader(int32_t index, ClsJsonObject* header) {
  const CritSecExitor lock(this);
  // The unprotected headers now count as the script's own, so a later SetProtectedHeader for index
  // 0 keeps the one set here. Without this, the order of the two calls would decide whether it
  // gets into the token.
  m_isOfToken.unprotectedHeaders = false;
  return setHeader("SetUnprotectedHeader", m_unprotected, index, header);
}

ClsJsonObject* ClsJws::getHeader(const char* method, const Headers& headers, int32_t index) {
  MethodFrame frame(*this, method);
  frame.quiet();
  if (!Headers::checkIndex(index, frame.log)) return nullptr;
  ClsJsonObject* const header = headers.at(index);
  return header ? header->Clone() : nullptr;
}

ClsJsonObject* ClsJws::GetProtectedHeader(int32_t index) { return getHeader("GetProtectedHeader", m_protected, index); }

ClsJsonObject* ClsJws::GetUnprotectedHeader(int32_t index) {
  return getHeader("GetUnprotectedHeader", m_unprotected, index);
}

bool ClsJws::SetMacKey(int32_t index, const XString& key, const XString& encoding) {
  MethodFrame frame(*this, "SetMacKey");
  // The slot is vacated before the new key is decoded, so a key that can't be decoded does not
  // leave the former one in use. The kind is named just as early and counts even when decoding
  // fails.
  if (!m_macKeys.vacate(index, frame.log)) return frame.done(false);
  m_expectedKeys.name(index, ExpectedKeys::kSecret);
  auto bytes = std::make_unique<SecretBytes>();
  return frame.done(decodeKey(key, encoding, *bytes, frame.log) && m_macKeys.set(index, std::move(bytes)));
}

bool ClsJws::SetMacKeyBd(int32_t index, ClsBinData* key) {
  MethodFrame frame(*this, "SetMacKeyBd");
  if (!m_macKeys.vacate(index, frame.log) || !checkObjectArg(key, frame.log)) return frame.done(false);
  m_expectedKeys.name(index, ExpectedKeys::kSecret);
  auto bytes = std::make_unique<SecretBytes>();
  // An empty key is refused, as a MAC made with it would prove nothing about who made the token.
  return frame.done(key->GetBinary(*bytes) && (!bytes->isEmpty() || refuse("The key is empty.", frame.log)) &&
                    m_macKeys.set(index, std::move(bytes)));
}

bool ClsJws::SetPrivateKey(int32_t index, ClsPrivateKey* key) {
  MethodFrame frame(*this, "SetPrivateKey");
  // No kind is named in m_expectedKeys here: private keys only make signatures, and validate reads
  // just the MAC and public keys.
  if (!m_privateKeys.vacate(index, frame.log) || !checkObjectArg(key, frame.log)) return frame.done(false);
  return frame.done(keepKey(m_privateKeys, index, *key, &ClsPrivateKey::copyKeyTo, frame.log));
}

bool ClsJws::SetPublicKey(int32_t index, ClsPublicKey* key) {
  MethodFrame frame(*this, "SetPublicKey");
  if (!m_publicKeys.vacate(index, frame.log) || !checkObjectArg(key, frame.log)) return frame.done(false);
  m_expectedKeys.name(index, ExpectedKeys::kPublic);
  return frame.done(keepKey(m_publicKeys, index, *key, &ClsPublicKey::copyPublicKeyTo, frame.log));
}

bool ClsJws::getAlg(int32_t index, StringBuffer& out, LogBase& log) const {
  // The protected header goes first, so its alg wins over one in the unprotected header, which the
  // signature does not cover. Signing and validating both come through here and settle on the alg
  // by the same rule.
  for (ClsJsonObject* header : {m_protected.at(index), m_unprotected.at(index)}) {
    if (header && header->hasMember("alg") && header->sbOfPath("alg", out, log)) return true;
  }
  log.LogError("No alg header parameter found for signature.");
  log.LogDataLong("index", index);
  return false;
}

// ---- Payload ----

bool ClsJws::setPayload(const XString& text, const XString& charset, bool includeBom, LogBase& log) {
  m_payload.clear();
  // The loaded signatures belong to the former payload. With m_loaded empty, Validate gives -1
  // until the next load.
  m_loaded.clear();
  // Remembered until the time of signing: makeSignature refuses while this is set, so a text that
  // failed to convert is not signed as an empty or partial one. An empty text that converts well
  // can be signed.
  m_lacksPayload = !text.getConvertedMaybePreamble(charset.getUtf8(), includeBom, m_payload);
  m_heapBytes = m_payload.getSize();
  return !m_lacksPayload || refuse("The text cannot be written in this charset.", "charset", charset, log);
}

bool ClsJws::SetPayload(const XString& text, const XString& charset, bool includeBom) {
  MethodFrame frame(*this, "SetPayload");
  return frame.done(setPayload(text, charset, includeBom, frame.log));
}

bool ClsJws::SetPayloadBd(ClsBinData* bytes) {
  MethodFrame frame(*this, "SetPayloadBd");
  m_payload.clear();
  m_loaded.clear();
  m_lacksPayload = false;
  const bool ok = checkObjectArg(bytes, frame.log) && bytes->GetBinary(m_payload);
  m_heapBytes = m_payload.getSize();
  return frame.done(ok);
}

bool ClsJws::SetPayloadSb(ClsStringBuilder* text, const XString& charset, bool includeBom) {
  MethodFrame frame(*this, "SetPayloadSb");
  XString copy;
  return frame.done(checkObjectArg(text, frame.log) && text->GetAsString(copy) &&
                    setPayload(copy, charset, includeBom, frame.log));
}

bool ClsJws::GetPayload(const XString& charset, XString& out) {
  MethodFrame frame(*this, "GetPayload");
  // After a load this is the decoded payload of the token, whether or not a signature has been
  // checked.
  return frame.done(bytesToText(m_payload, charset, out, frame.log));
}

bool ClsJws::GetPayloadBd(ClsBinData* out) {
  MethodFrame frame(*this, "GetPayloadBd");
  return frame.done(checkObjectArg(out, frame.log) && out->AppendBinary(m_payload));
}

bool ClsJws::GetPayloadSb(const XString& charset, ClsStringBuilder* out) {
  MethodFrame frame(*this, "GetPayloadSb");
  XString text;
  return frame.done(checkObjectArg(out, frame.log) && bytesToText(m_payload, charset, text, frame.log) &&
                    out->Append(text));
}

// ---- Creating ----

bool ClsJws::CreateJws(XString& out) {
  MethodFrame frame(*this, "CreateJws");
  out.clear();
  return frame.done(create(out.getUtf8Sb_rw(), frame.log));
}

bool ClsJws::CreateJwsSb(ClsStringBuilder* out) {
  MethodFrame frame(*this, "CreateJwsSb");
  // Built in a text of its own and appended only on success, so a failed signature leaves the
  // StringBuilder as it was. It calls createGeneral directly, so the two preferences have no
  // effect here.
  StringBuffer text;
  return frame.done(checkObjectArg(out, frame.log) && createGeneral(text, frame.log) && out->appendUtf8(text.view()));
}

// The compact form has no place for the unprotected header. An alg must not get lost with it.
bool ClsJws::hasOpenAlg() const {
  ClsJsonObject *const covered = m_protected.at(0), *const open = m_unprotected.at(0);
  return covered && !covered->hasMember("alg") && open && open->hasMember("alg");
}

bool ClsJws::create(StringBuffer& out, LogBase& log) {
  const int32_t count = numSignatures();
  if (count == 0) return refuse("No headers were provided.", log);
  // With one signature and both preferences on, the compact form is written; with m_preferCompact
  // off, the flattened one; with both off, the general one. Two signatures give the general form
  // whatever the preferences, as the other two have room for one.
  if (count == 1 && m_preferCompact && !hasOpenAlg()) return createCompact(out, log);
  if (count == 1 && m_preferFlattened) return createFlattened(out, log);
  return createGeneral(out, log);
}

bool ClsJws::createCompact(StringBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "createJwsCompact");
  StringBuffer header;
  if (!m_protected.at(0)) return refuse("No protected header.", log);
  return m_protected.at(0)->emitToSb(header, log) &&
         appendCompactToken(header.view(), m_payload.view(), out, [&](const JoseSigned& text, DataBuffer& signature) {
           return makeSignature(0, text, signature, log);
         });
}

bool ClsJws::createFlattened(StringBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "createJwsFlattened");
  StringBuffer payload;
  if (!appendBase64Url(m_payload.view(), payload)) return false;
  JoseMembers object(out);
  object.text("payload", payload.view());
  const bool isSigned = addSignature(object, 0, payload.view(), log);
  return object.end(isSigned);
}

bool ClsJws::createGeneral(StringBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "createJwsJson");
  StringBuffer payload;
  // CreateJwsSb comes here without passing through create, so the count is checked again. The
  // payload is encoded once and shared by all signatures.
  if (numSignatures() == 0 || !appendBase64Url(m_payload.view(), payload)) return false;
  JoseMembers object(out);
  object.text("payload", payload.view());
  object.array("signatures", numSignatures(), [&](JoseMembers& signature, int32_t index) {
    return addSignature(signature, index, payload.view(), log);
  });
  return object.end();
}

bool ClsJws::addSignature(JoseMembers& to, int32_t index, std::string_view payload, LogBase& log) {
  ClsJsonObject* const covered = m_protected.at(index);
  ClsJsonObject* const open = m_unprotected.at(index);
  if (!covered && !open) {
    log.LogError("No headers set for index");
    log.LogDataLong("index", index);
    return false;
  }
  StringBuffer header;
  DataBuffer signature;
  // Without a protected header this text stays empty, and the signature then covers an empty first
  // part and the payload. The unprotected header is written out but is not part of what is signed.
  if (covered && !covered->emitBase64Url(header, log)) return false;
  if (covered) to.text("protected", header.view());
  to.header("header", open, log);
  if (!makeSignature(index, {header.view(), payload}, signature, log)) return false;
  to.bytes("signature", signature);
  return true;
}

// What the signer's alg asks for, or why it can't be had.
bool ClsJws::makeSignature(int32_t index, const JoseSigned& text, DataBuffer& signature, LogBase& log) {
  const LogContextExitor context(log, "genBase64UrlSig");
  if (m_lacksPayload) return refuse("There is no payload: the last one was refused.", log);
  StringBuffer name;
  if (!getAlg(index, name, log)) return false;
  const JoseAlg alg(name.view());
  const auto fail = [&](const char* why) {
    log.LogError(why);
    log.LogDataLong("index", index);
    log.LogDataSb("alg", alg.name);
    return false;
  };
  if (alg.kind == JoseAlg::None) return true;
  if (!alg.isKnown) return fail("The alg is not known. Until now it was taken for one with a similar name.");
  if (alg.kind == JoseAlg::Mac) {
    const SecretBytes* const key = m_macKeys.at(index);
    if (!key) return fail("No MAC key was provided for signing.");
    return signJoseMac(alg, text, key->view(), signature, log);
  }
  const _qxPublicKey* const key = m_privateKeys.at(index);
  if (!key) return fail("No private key was provided for signing.");
  // What is left by now needs a key pair: an ECC key for ECDSA, an RSA key for the rest. A key of
  // the wrong type is refused here, with the alg in the log, and does not reach signJose.
  const bool needsEcc = alg.kind == JoseAlg::Ecdsa;
  if (needsEcc && !key->isEcc()) return fail("Need an ECC private key for the requested algorithm.");
  if (!needsEcc && !key->isRsa()) return fail("Need an RSA private key for the requested algorithm.");
  return signJose(alg, text, *key, signature, log);
}

// ---- Loading ----

bool ClsJws::LoadJws(const XString& text) {
  MethodFrame frame(*this, "LoadJws");
  return frame.done(load(text.view(), frame.log));
}

bool ClsJws::LoadJwsSb(ClsStringBuilder* text) {
  MethodFrame frame(*this, "LoadJwsSb");
  XString copy;
  return frame.done(checkObjectArg(text, frame.log) && text->GetAsString(copy) &&
                    load(withoutUtf8Mark(copy.view()), frame.log));
}

bool ClsJws::load(std::string_view text, LogBase& log) {
  // What belongs to a former token goes before anything is read, so a failed load can't leave old
  // signatures beside new headers. The keys are not touched and serve for the next token too.
  m_payload.clear();
  m_lacksPayload = false;
  m_protected.clear();
  m_unprotected.clear();
  m_isOfToken = {true, true};
  m_loadedPayload.clear();
  m_loaded.clear();
  m_heapBytes = int64_t(2 * text.size());  // as it came, and decoded
  text = trimmedView(text);
  return text.starts_with('{') ? loadJson(text, log) : loadCompact(text, log);
}

bool ClsJws::loadCompact(std::string_view text, LogBase& log) {
  const LogContextExitor context(log, "loadCompactJws");
  // Exactly two dots are needed. For "aa.bb.cc" first is 2 and last is 5, so the payload is the 2
  // characters from position 3. With no dot or one, first and last are equal; with three, the
  // second dot is not the last.
  const size_t first = text.find('.'), last = text.rfind('.');
  if (first == last || text.find('.', first + 1) != last) return refuse("Invalid compact JWS serialization", log);
  const std::string_view header = text.substr(0, first), payload = text.substr(first + 1, last - first - 1);
  // Kept in base64url because validate needs the very characters that were signed, not a fresh
  // encoding of the decoded header.
  m_loaded.push_back({std::string(header), std::string(text.substr(last + 1))});
  return m_loadedPayload.append(payload) && decodeBase64Url(payload, m_payload) &&
         m_protected.set(0, decodeJoseHeader(header, log));
}

bool ClsJws::loadJson(std::string_view text, LogBase& log) {
  const LogContextExitor context(log, "loadJwsJson");
  const auto json = Ref<ClsJsonObject>::adopt(ClsJsonObject::createNew());
  if (!json || !json->loadJson(text, log) || !json->sbOfPath("payload", m_loadedPayload, log) ||
      !decodeBase64Url(m_loadedPayload.view(), m_payload)) {
    return false;
  }
  // Without a signatures array this is the flattened form: the object itself holds the members of
  // signature 0.
  if (!json->hasMember("signatures")) return loadSignatureMembers(0, *json, log);
  const int32_t count = json->sizeOfArray("signatures", log);
  // The highest index is tried first, so an array too long for the slots is refused before any
  // entry is read. An empty array passes and loads a payload without signatures; a negative count
  // skips the loop and fails at the end.
  if (count > 0 && !Headers::checkIndex(count - 1, log)) return false;
  for (int32_t i = 0; i < count; ++i) {
    const std::string path = "signatures[" + std::to_string(i) + "]";
    const auto members = Ref<ClsJsonObject>::adopt(json->objectOf(path.c_str(), log));
    if (!members || !loadSignatureMembers(i, *members, log)) return false;
  }
  return count >= 0;
}

bool ClsJws::loadSignatureMembers(int32_t index, ClsJsonObject& members, LogBase& log) {
  StringBuffer header, signature;
  if (members.hasMember("protected")) {
    members.sbOfPath("protected", header, log);
    if (!m_protected.set(index, decodeJoseHeader(header.view(), log))) return false;
  }
  if (members.hasMember("header")) {
    const auto open = Ref<ClsJsonObject>::adopt(members.objectOf("header", log));
    if (!open || !m_unprotected.set(index, Ref<ClsJsonObject>::adopt(open->Clone()))) return false;
  }
  if (!members.sbOfPath("signature", signature, log)) return false;
  // Added in order of index, once for each signature, so that m_loaded[i] belongs to the headers
  // at i. An absent protected member leaves an empty header text, just as in addSignature.
  m_loaded.push_back({std::string(header.view()), std::string(signature.view())});
  return true;
}

// ---- Validating ----

int32_t ClsJws::Validate(int32_t index) {
  MethodFrame frame(*this, "Validate");
  frame.quiet();
  if (!Headers::checkIndex(index, frame.log)) return -1;
  frame.log.LogDataLong("index", index);
  // Has to come before validate, which asks m_expectedKeys what it allows for this index.
  m_expectedKeys.beginCheck(index);
  const auto verdict = int32_t(validate(index, frame.log));
  frame.log.LogDataLong("retval", verdict);
  return verdict;
}

JoseVerdict ClsJws::validate(int32_t index, LogBase& log) {
  const auto fail = [&](const char* why) {
    log.LogError(why);
    return JoseVerdict::Error;
  };
  StringBuffer name;
  if (!getAlg(index, name, log)) return JoseVerdict::Error;
  const JoseAlg alg(name.view());
  log.LogDataSb("alg", alg.name);
  if (alg.kind == JoseAlg::None) return fail("Cannot validate a signature where the alg = none.");
  if (!alg.isKnown) return fail("The alg is not known.");
  if (!checkCritical(m_protected.at(index), log) || !checkCritical(m_unprotected.at(index), log))
    return JoseVerdict::Error;

  const bool isMac = alg.kind == JoseAlg::Mac;
  const LogContextExitor context(log, isMac ? "validateMac" : "validateSignature");
  const SecretBytes* const macKey = m_macKeys.at(index);
  const _qxPublicKey* const publicKey = m_publicKeys.at(index);
  if (isMac && !macKey) return fail("No MAC key was set for the given index.");
  if (!isMac && !publicKey) return fail("No public key was set for the given index.");
  // The alg comes from the token itself, and an index may hold a MAC key for signing beside a
  // public key for checking. Having a key of the right kind is therefore not enough: it must also
  // be the kind that the caller has set for checking.
  if (!m_expectedKeys.allow(index, isMac ? ExpectedKeys::kSecret : ExpectedKeys::kPublic))
    return fail("The alg is for another kind of key than the one that was set last.");
  // The script can set headers without a load, so there may be headers at an index that has no
  // loaded signature.
  if (size_t(index) >= m_loaded.size()) return fail("The loaded JWS did not contain a signature for the given index");
  const LoadedTexts& loaded = m_loaded[size_t(index)];
  const JoseSigned text{loaded.header, m_loadedPayload.view()};
  DataBuffer signature;
  if (!decodeBase64Url(loaded.signature, signature)) return fail("The signature is not in base64url.");
  if (!isMac) return verifyJose(alg, text, *publicKey, signature, log);
  const JoseVerdict verdict = verifyJoseMac(alg, text, macKey->view(), signature, log);
  if (verdict == JoseVerdict::Valid) log.LogInfo("JWS MAC successfully validated.");
  if (verdict == JoseVerdict::Mismatch)
    log.LogError("JWS MAC is incorrect. The wrong MAC key was used, and/or the payload was different.");
  return verdict;
}

}  // namespace tolvane

// JavaKeyStore: from and to a set of JSON Web Keys (RFC 7517). An alias is a "kid", a chain an "x5c".
#include "core/classes/cls_string_builder.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/secret.h"
#include "docs/json/cls_json_array.h"
#include "docs/json/cls_json_object.h"
#include "pki/cert/cls_cert_chain.h"
#include "pki/jks/cls_java_key_store.h"

namespace tolvane {

namespace {

bool addAlias(std::string_view alias, ClsJsonObject& jwk, LogBase& log) {
  return alias.empty() || jwk.updateString("kid", std::string(alias).c_str(), log);
}

bool addX5c(const JksPrivateKey& entry, ClsJsonObject& jwk) {
  const auto x5c = Ref<ClsJsonArray>::adopt(jwk.appendArrayUtf8("x5c"));
  return x5c && std::ranges::all_of(entry.chain, [&](const Ref<Certificate>& cert) {
           const std::string_view der = cert->x509().der();
           XString text;
           return DataBuffer::encodeBytes("base64", der.data(), der.size(), text.getUtf8Sb_rw()) &&
                  x5c->AddStringAt(-1, text);
         });
}

bool writePrivateJwk(const JksPrivateKey& entry, ClsPrivateKey& key, ClsJsonObject& jwk, LogBase& log) {
  XBurnAfterUsing text;
  return key.getJwkText(text, log) && jwk.loadJson(text.view(), log) && addAlias(trimmedView(entry.alias), jwk, log) &&
         addX5c(entry, jwk);
}

bool writeSecretJwk(const JksSecretKey& entry, const XString& password, ClsJsonObject& jwk, LogBase& log) {
  SecretBytes key;
  SecretText text;
  std::string algorithm;
  return entry.sealed.unsealKey(password, key, algorithm, log) && key.encodeDB("base64url", text) &&
         jwk.updateString("kty", "oct", log) && jwk.updateString("alg", algorithm.c_str(), log) &&
         jwk.updateString("k", text.getString(), log) && addAlias(entry.alias, jwk, log);
}

}  // namespace

bool ClsJavaKeyStore::addPrivateJwk(ClsJsonObject& jwk, std::string_view alias, const XString& password, LogBase& log) {
  const auto key = Ref<ClsPrivateKey>::adopt(ClsPrivateKey::createNew());
  const auto chain = Ref<ClsCertChain>::adopt(ClsCertChain::createNew());
  XBurnAfterUsing text;
  if (!key || !jwk.emitToSb(text.getUtf8Sb_rw(), log) || !key->loadJwk(text, log))
    return refuse("Failed to load Nth JWK", log);
  if (!chain || !chain->loadX5C(jwk, log)) return refuse("Failed to load x5c cert chain", log);
  if (!addPrivateKey2(*key, *chain, alias, password, log)) return refuse("Failed to load EC or RSA private key.", log);
  trustUnderItsSubject(*chain->getCertificate(0), log);
  return true;
}

bool ClsJavaKeyStore::addJwk(ClsJsonObject& jwk, const XString& password, LogBase& log) {
  LogNull quiet;
  XString kid;
  jwk.sbOfPath("kid", kid.getUtf8Sb_rw(), quiet);
  kid.toLowerCase();
  // Keys of other types may have the same, and so may those that differ in capitals only.
  const std::string alias = m_file.unusedAlias(kid.view());
  SecretText type, key, algorithm;
  jwk.sbOfPath("kty", type, quiet);
  if (type.equalsIgnoreCase("EC") || type.equalsIgnoreCase("RSA"))
    return addPrivateJwk(jwk, kid.isEmpty() ? "" : alias, password, log);
  if (!type.equalsIgnoreCase("oct")) {
    log.LogDataSb("unsupportedKeyType", type);
    return false;
  }
  jwk.sbOfPath("k", key, quiet);
  jwk.sbOfPath("alg", algorithm, quiet);
  return addSecretKey(key.getString(), "base64url", algorithm.view(), alias, password, log) ||
         refuse("Failed to load symmetric key.", log);
}

bool ClsJavaKeyStore::LoadJwkSet(const XString& password, ClsJsonObject* jwkSet) {
  MethodFrame frame(*this, "LoadJwkSet");
  LogBase& log = frame.log;
  if (!checkObjectArg(jwkSet, log)) return false;
  m_file.clearEntries();
  for (int i = 0, count = jwkSet->sizeOfArray("keys", log); i < count; i++) {
    const auto jwk = Ref<ClsJsonObject>::adopt(jwkSet->objectOf(("keys[" + std::to_string(i) + "]").c_str(), log));
    if (jwk ? addJwk(*jwk, password, log) : refuse("Failed to get key at index.", log)) continue;
    log.LogDataLong("index", i);
    return false;
  }
  return frame.done(true);
}

bool ClsJavaKeyStore::ToJwkSet(const XString& password, ClsStringBuilder* out) {
  MethodFrame frame(*this, "ToJwkSet");
  LogBase& log = frame.log;
  if (!checkObjectArg(out, log)) return false;
  SecretText set("{\"keys\":[");
  const auto append = [&](const JksEntry& entry, auto write) {
    const auto jwk = Ref<ClsJsonObject>::adopt(ClsJsonObject::createNew());
    if (!jwk || !write(*jwk)) {
      log.LogData("leftOut", entry.alias.c_str());
      return true;
    }
    if (!set.view().ends_with('[')) set.append(",");
    return jwk->emitToSb(set, log);
  };
  bool written = true, opened = m_file.privateKeys.empty() && m_file.secretKeys.empty();
  log.LogDataLong("numPrivateKeys", get_NumPrivateKeys());
  for (int i = 0; const JksPrivateKey& entry : m_file.privateKeys) {
    const auto key = Ref<ClsPrivateKey>::adopt(getPrivateKeyAt(password, i++, log));
    opened |= bool(key);
    written &= append(entry, [&](ClsJsonObject& jwk) { return key && writePrivateJwk(entry, *key, jwk, log); });
  }
  log.LogDataLong("numSecretKeys", get_NumSecretKeys());
  for (const JksSecretKey& entry : m_file.secretKeys)
    written &= append(entry, [&](ClsJsonObject& jwk) { return writeSecretJwk(entry, password, jwk, log); });
  if (!opened && set.view().ends_with('[')) return refuse("The password opens none of the keys.", log);
  set.append("]}");
  return frame.done(written && out->appendUtf8(set.view()));
}

}  // namespace tolvane

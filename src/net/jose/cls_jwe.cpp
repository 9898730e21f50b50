#include "net/jose/cls_jwe.h"

#include "compress/deflate.h"
#include "core/call/io_params.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/keys/cls_public_key.h"
#include "crypto/random/random.h"
#include "io/data_source.h"
#include "io/limited_buffer.h"
#include "net/jose/members.h"
#include "text/decode_key.h"
#include "text/first_letter.h"

namespace tolvane {

ClsJwe* ClsJwe::createNew() { return new (std::nothrow) ClsJwe; }

// ---- Headers and keys ----

int32_t ClsJwe::numToEncryptFor() const {
  return std::max({m_wrappingKeys.count(), m_publicKeys.count(), m_passwords.count(), 1});
}

int32_t ClsJwe::get_NumRecipients() {
  const CritSecExitor lock(this);
  return m_loaded ? int32_t(m_loaded->keys.size()) : numToEncryptFor();
}

bool ClsJwe::setHeader(const char* method, Ref<ClsJsonObject>& to, ClsJsonObject* header) {
  MethodFrame frame(*this, method);
  auto copy = Ref<ClsJsonObject>::adopt(checkObjectArg(header, frame.log) ? header->Clone() : nullptr);
  if (!copy) return frame.done(false);
  to = std::move(copy);
  return frame.done(true);
}

// A new token begins with it. What the one that was read had elsewhere would name its algorithms a second time.
bool ClsJwe::SetProtectedHeader(ClsJsonObject* header) {
  if (!setHeader("SetProtectedHeader", m_protected, header)) return false;
  const CritSecExitor lock(this);
  if (m_isOfToken.unprotected) m_unprotected = {};
  if (m_isOfToken.recipients) m_recipients.clear();
  if (m_isOfToken.aad) m_aad.clear();
  m_isOfToken = {};
  return true;
}

bool ClsJwe::SetUnprotectedHeader(ClsJsonObject* header) {
  const CritSecExitor lock(this);
  m_isOfToken.unprotected = false;
  return setHeader("SetUnprotectedHeader", m_unprotected, header);
}

bool ClsJwe::SetRecipientHeader(int32_t index, ClsJsonObject* header) {
  MethodFrame frame(*this, "SetRecipientHeader");
  m_isOfToken.recipients = false;
  return frame.done(m_recipients.checkIndex(index, frame.log) && checkObjectArg(header, frame.log) &&
                    m_recipients.set(index, Ref<ClsJsonObject>::adopt(header->Clone())));
}

bool ClsJwe::SetAad(const XString& text, const XString& charset) {
  MethodFrame frame(*this, "SetAad");
  m_aad.clear();
  m_isOfToken.aad = false;
  m_lacksAad = !text.getConvertedMaybePreamble(charset.getUtf8(), false, m_aad);
  return frame.done(!m_lacksAad ||
                    refuse("The text cannot be written in this charset.", "charset", charset, frame.log));
}

bool ClsJwe::SetAadBd(ClsBinData* bytes) {
  MethodFrame frame(*this, "SetAadBd");
  m_aad.clear();
  m_isOfToken.aad = m_lacksAad = false;
  return frame.done(checkObjectArg(bytes, frame.log) && bytes->GetBinary(m_aad));
}

bool ClsJwe::SetPassword(int32_t index, const XString& password) {
  MethodFrame frame(*this, "SetPassword");
  return frame.done(m_passwords.vacate(index, frame.log) &&
                    m_passwords.set(index, std::make_unique<SecretBytes>(password.view())));
}

bool ClsJwe::SetWrappingKey(int32_t index, const XString& key, const XString& encoding) {
  MethodFrame frame(*this, "SetWrappingKey");
  if (!m_wrappingKeys.vacate(index, frame.log)) return frame.done(false);
  auto bytes = std::make_unique<SecretBytes>();
  return frame.done(decodeKey(key, encoding, *bytes, frame.log) && m_wrappingKeys.set(index, std::move(bytes)));
}

bool ClsJwe::SetPrivateKey(int32_t index, ClsPrivateKey* key) {
  MethodFrame frame(*this, "SetPrivateKey");
  if (!m_privateKeys.vacate(index, frame.log) || !checkObjectArg(key, frame.log)) return frame.done(false);
  return frame.done(keepKey(m_privateKeys, index, *key, &ClsPrivateKey::copyKeyTo, frame.log));
}

bool ClsJwe::SetPublicKey(int32_t index, ClsPublicKey* key) {
  MethodFrame frame(*this, "SetPublicKey");
  if (!m_publicKeys.vacate(index, frame.log) || !checkObjectArg(key, frame.log)) return frame.done(false);
  return frame.done(keepKey(m_publicKeys, index, *key, &ClsPublicKey::copyPublicKeyTo, frame.log));
}

// The value in the first header that has it.
bool ClsJwe::find(std::initializer_list<ClsJsonObject*> headers, const char* name, StringBuffer& out, LogBase& log) {
  for (ClsJsonObject* header : headers) {
    if (header && header->hasMember(name)) return header->sbOfPath(name, out, log);
  }
  return false;
}

bool ClsJwe::findShared(const char* name, StringBuffer& out, LogBase& log) {
  return find({m_protected.get(), m_unprotected.get()}, name, out, log);
}

bool ClsJwe::findFor(int32_t index, const char* name, StringBuffer& out, LogBase& log) {
  return find({m_recipients.at(index), m_protected.get(), m_unprotected.get()}, name, out, log);
}

int32_t ClsJwe::FindRecipient(const XString& name, const XString& value, bool caseSensitive) {
  MethodFrame frame(*this, "FindRecipient");
  frame.quiet();
  int32_t found = -1;
  for (int32_t i = 0; i < m_recipients.count() && found < 0; ++i) {
    StringBuffer text;
    if (!m_recipients.at(i)) continue;
    m_recipients.at(i)->sbOfPath(name.getUtf8(), text, frame.log);
    if (caseSensitive ? text.equals(value.getUtf8()) : text.equalsIgnoreCase(value.getUtf8())) found = i;
  }
  frame.log.LogDataLong("retval", found);
  return found;
}

// What the tag covers beside the protected header.
static bool appendAad(const DataBuffer& aad, DataBuffer& out) {
  StringBuffer text;
  return aad.isEmpty() || (appendBase64Url(aad.view(), text) && out.appendChar('.') && out.appendSb(text));
}

// ---- Encrypting ----

struct ClsJwe::Encrypted {
  StringBuffer header;
  DataBuffer iv, cipherText, tag;
  std::vector<DataBuffer> keys;
};

bool ClsJwe::Encrypt(const XString& content, const XString& charset, XString& out) {
  MethodFrame frame(*this, "Encrypt");
  out.clear();
  return frame.done(encryptText(content, charset, out.getUtf8Sb_rw(), frame.log));
}

bool ClsJwe::EncryptBd(ClsBinData* content, ClsStringBuilder* out) {
  MethodFrame frame(*this, "EncryptBd");
  SecretBytes bytes;
  StringBuffer text;
  return frame.done(checkObjectArg(content, frame.log) && checkObjectArg(out, frame.log) && content->GetBinary(bytes) &&
                    encrypt(bytes, text, frame.log) && out->appendUtf8(text.view()));
}

bool ClsJwe::EncryptSb(ClsStringBuilder* content, const XString& charset, ClsStringBuilder* out) {
  MethodFrame frame(*this, "EncryptSb");
  XBurnAfterUsing copy;
  StringBuffer text;
  return frame.done(checkObjectArg(content, frame.log) && checkObjectArg(out, frame.log) &&
                    content->GetAsString(copy) && encryptText(copy, charset, text, frame.log) &&
                    out->appendUtf8(text.view()));
}

bool ClsJwe::encryptText(const XString& content, const XString& charset, StringBuffer& out, LogBase& log) {
  SecretBytes bytes;
  if (content.getConvertedMaybePreamble(charset.getUtf8(), false, bytes)) return encrypt(bytes, out, log);
  log.LogError("Failed to convert input string to charset");
  log.LogDataX("charset", charset);
  return false;
}

static bool isDeflated(StringBuffer& zip) {
  zip.trimWhitespace();
  return zip.beginsWithIgnoreCase("DEF");
}

bool ClsJwe::encrypt(const DataBuffer& content, StringBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "createJwe");
  log.LogDataUint32("numContentBytes", content.getSize());
  StringBuffer encName, zip;
  if (!findShared("enc", encName, log)) return refuse("The enc header param is missing.", log);
  const JweEnc enc(encName.view());
  m_loaded.reset();

  Encrypted parts;
  SecretBytes key, deflated;
  if (!makeContentKey(enc, key, log)) return false;
  parts.keys = std::vector<DataBuffer>(size_t(numToEncryptFor()));
  for (int32_t i = 0; i < int32_t(parts.keys.size()); ++i) {
    if (!encryptKeyFor(i, key, parts.keys[size_t(i)], log)) return false;
  }
  if (!appendGlobalRandomBytes(enc.ivBytes(), parts.iv)) return false;

  const bool isZipped = find({m_protected.get()}, "zip", zip, log) && isDeflated(zip);
  if (isZipped) {
    if (!TolvaneDeflate::deflateDb(false, content, deflated, 6, nullptr, log))
      return refuse("Failed to zip deflate the data.", log);
    log.LogDataUint32("numCompressedContentBytes", deflated.getSize());
  }

  if (m_protected && !m_protected->emitBase64Url(parts.header, log)) return false;
  const Form form = chooseForm();
  if (log.m_verboseLogging) {
    log.LogDataSb("enc", enc.name);
    log.LogDataSb("encodedProtectedHeader", parts.header);
    log.LogInfo(form == Form::Compact     ? "Assembling Compact JWE..."
                : form == Form::Flattened ? "Assembling Flattened JSON JWE..."
                                          : "Assembling General JSON JWE...");
  }
  if (form != Form::General && parts.keys.size() > 1)
    log.LogInfo("Warning: Only the first recipient can read this. The others need recipient headers.");
  DataBuffer aad;
  if (!aad.appendSb(parts.header)) return false;
  if (form == Form::Compact) {
    if (!m_aad.isEmpty()) log.LogInfo("Warning: AAD is ignored because the compact serialization is being used.");
  } else if (m_lacksAad) {
    return refuse("There is no AAD: the last one was refused.", log);
  } else if (!appendAad(m_aad, aad)) {
    return false;
  }
  return encryptContent(enc, key, parts.iv, aad, isZipped ? deflated : content, parts.cipherText, parts.tag, log) &&
         assemble(form, parts, out, log);
}

// The compact form has no place for the headers of recipients. What decryption needs must not get lost with them.
ClsJwe::Form ClsJwe::chooseForm() {
  if (m_recipients.count() > 1) return Form::General;
  ClsJsonObject* const header = m_recipients.at(0);
  const bool isNeeded = header && (header->hasMember("alg") || header->hasMember("iv") || header->hasMember("tag") ||
                                   header->hasMember("p2s") || header->hasMember("p2c"));
  if (m_preferCompact && !m_unprotected && !isNeeded) return Form::Compact;
  return m_preferFlattened ? Form::Flattened : Form::General;
}

// Readers refuse a name that stands in two headers, as it does when a header stays from an earlier token.
static Ref<ClsJsonObject> withoutRepeated(ClsJsonObject* header, ClsJsonObject* covered, LogBase& log) {
  auto rest = Ref<ClsJsonObject>::adopt(header ? header->Clone() : nullptr);
  if (!rest || !covered) return rest;
  for (int32_t i = rest->get_Size(); i-- > 0;) {
    XString name;
    StringBuffer value, coveredValue;
    if (rest->NameAt(i, name) && covered->hasMember(name.getUtf8()) && rest->sbOfPath(name.getUtf8(), value, log) &&
        covered->sbOfPath(name.getUtf8(), coveredValue, log) && value.view() == coveredValue.view()) {
      rest->DeleteAt(i);
    }
  }
  if (!rest->get_Size()) rest = {};
  return rest;
}

bool ClsJwe::assemble(Form form, const Encrypted& parts, StringBuffer& out, LogBase& log) {
  if (form == Form::Compact) {
    const uint32_t start = out.getSize();
    bool ok = out.appendSb(parts.header);
    for (const DataBuffer* part : {&parts.keys[0], &parts.iv, &parts.cipherText, &parts.tag})
      ok = ok && out.appendChar('.') && appendBase64Url(part->view(), out);
    if (!ok) out.truncateTo(start);
    return ok;
  }
  JoseMembers object(out);
  if (!parts.header.isEmpty()) object.text("protected", parts.header.view());
  object.header("unprotected", withoutRepeated(m_unprotected.get(), m_protected.get(), log).get(), log);
  const auto addRecipient = [&](JoseMembers& to, int32_t index) {
    to.header("header", withoutRepeated(m_recipients.at(index), m_protected.get(), log).get(), log);
    to.bytesIfAny("encrypted_key", parts.keys[size_t(index)]);
    return true;
  };
  if (form == Form::Flattened)
    addRecipient(object, 0);
  else
    object.array("recipients", int32_t(parts.keys.size()), addRecipient);
  object.bytesIfAny("aad", m_aad);
  object.bytes("iv", parts.iv);
  object.bytes("ciphertext", parts.cipherText);
  object.bytes("tag", parts.tag);
  return object.end();
}

// ---- Loading ----

bool ClsJwe::LoadJwe(const XString& text) {
  MethodFrame frame(*this, "LoadJwe");
  return frame.done(load(text.view(), frame.log));
}

bool ClsJwe::LoadJweSb(ClsStringBuilder* text) {
  MethodFrame frame(*this, "LoadJweSb");
  XString copy;
  return frame.done(checkObjectArg(text, frame.log) && text->GetAsString(copy) &&
                    load(withoutUtf8Mark(copy.view()), frame.log));
}

bool ClsJwe::load(std::string_view text, LogBase& log) {
  const LogContextExitor context(log, "loadJwe");
  m_loaded.reset();
  m_protected = {};
  m_unprotected = {};
  m_recipients.clear();
  m_aad.clear();
  m_lacksAad = false;
  m_isOfToken = {true, true, true};
  text = trimmedView(text);
  if (text.starts_with('{')) return loadJson(text, log);

  std::vector<std::string_view> parts;
  for (size_t start = 0, dot = 0; dot != text.npos && parts.size() <= 5; start = dot + 1) {
    dot = text.find('.', start);
    parts.push_back(text.substr(start, dot - start));
  }
  if (parts.size() != 5) return refuse("Invalid JWE compact serialization.", log);
  m_loaded = std::make_unique<Loaded>();
  m_loaded->header = parts[0];
  m_loaded->keys.emplace_back(parts[1]);
  m_loaded->iv = parts[2];
  m_loaded->cipherText = parts[3];
  m_loaded->tag = parts[4];
  m_protected = decodeJoseHeader(parts[0], log);
  return bool(m_protected);
}

static std::optional<std::string> textMember(ClsJsonObject& json, const char* name, LogBase& log) {
  StringBuffer text;
  if (!json.hasMember(name) || !json.sbOfPath(name, text, log)) return {};
  return std::string(text.view());
}

// False for a member that is there and no object.
static bool copyObjectMember(ClsJsonObject& json, const char* name, Ref<ClsJsonObject>& out, LogBase& log) {
  if (!json.hasMember(name)) return true;
  const auto member = Ref<ClsJsonObject>::adopt(json.objectOf(name, log));
  if (member) out = Ref<ClsJsonObject>::adopt(member->Clone());
  return bool(out);
}

bool ClsJwe::loadJson(std::string_view text, LogBase& log) {
  const auto json = Ref<ClsJsonObject>::adopt(ClsJsonObject::createNew());
  if (!json || !json->loadJson(text, log)) return false;
  m_loaded = std::make_unique<Loaded>();
  m_loaded->iv = textMember(*json, "iv", log);
  m_loaded->cipherText = textMember(*json, "ciphertext", log);
  m_loaded->tag = textMember(*json, "tag", log);
  if (const auto header = textMember(*json, "protected", log)) {
    m_loaded->header = *header;
    m_protected = decodeJoseHeader(*header, log);
    if (!m_protected) return false;
  }
  if (const auto aad = textMember(*json, "aad", log); aad && !decodeBase64Url(*aad, m_aad)) return false;
  if (!copyObjectMember(*json, "unprotected", m_unprotected, log)) return false;

  const auto addRecipient = [&](ClsJsonObject& members) {
    Ref<ClsJsonObject> header;
    const int32_t index = int32_t(m_loaded->keys.size());
    m_loaded->keys.push_back(textMember(members, "encrypted_key", log).value_or(""));
    return copyObjectMember(members, "header", header, log) && (!header || m_recipients.set(index, std::move(header)));
  };
  if (!json->hasMember("recipients")) return addRecipient(*json);
  const int32_t count = json->sizeOfArray("recipients", log);
  if (count > 0 && !m_recipients.checkIndex(count - 1, log)) return false;
  for (int32_t i = 0; i < count; ++i) {
    const std::string path = "recipients[" + std::to_string(i) + "]";
    const auto members = Ref<ClsJsonObject>::adopt(json->objectOf(path.c_str(), log));
    if (!members || !addRecipient(*members)) return false;
  }
  return count >= 0;
}

// ---- Decrypting ----

static bool contentToText(const DataBuffer& content, const XString& charset, XString& out, LogBase& log) {
  XBurnAfterUsing text;
  if (bytesToText(content, charset, text, log)) {
    appendFirstLetterIfMark(charset, content, out);
    return out.appendX(text);
  }
  log.LogError("Decrypted bytes did not concur with the charset.");
  log.LogDataX("charset", charset);
  return false;
}

bool ClsJwe::Decrypt(int32_t index, const XString& charset, XString& out) {
  MethodFrame frame(*this, "Decrypt");
  SecretBytes content;
  out.clear();
  return frame.done(decrypt(index, content, frame.log) && contentToText(content, charset, out, frame.log));
}

bool ClsJwe::DecryptBd(int32_t index, ClsBinData* out) {
  MethodFrame frame(*this, "DecryptBd");
  SecretBytes content;
  return frame.done(checkObjectArg(out, frame.log) && decrypt(index, content, frame.log) && out->AppendBinary(content));
}

bool ClsJwe::DecryptSb(int32_t index, const XString& charset, ClsStringBuilder* out) {
  MethodFrame frame(*this, "DecryptSb");
  SecretBytes content;
  XBurnAfterUsing text;
  return frame.done(checkObjectArg(out, frame.log) && decrypt(index, content, frame.log) &&
                    contentToText(content, charset, text, frame.log) && out->Append(text));
}

static bool decodeParam(const std::optional<std::string>& text, const char* name, DataBuffer& out, LogBase& log) {
  if (text && decodeBase64Url(*text, out)) return true;
  log.LogError(text ? "A JWE parameter is not in base64url." : "A JWE parameter is missing.");
  log.LogData("paramName", name);
  return false;
}

bool ClsJwe::decrypt(int32_t index, DataBuffer& content, LogBase& log) {
  const LogContextExitor context(log, "decryptJwe");
  if (!m_recipients.checkIndex(index, log)) return false;
  if (!m_loaded) return refuse("No JWE has been loaded.", log);
  StringBuffer encName, zip;
  // Others may write it into the header of a recipient.
  if (!find({m_protected.get(), m_unprotected.get(), m_recipients.at(index)}, "enc", encName, log))
    return refuse("The enc header param is missing.", log);
  for (ClsJsonObject* header : {m_protected.get(), m_unprotected.get(), m_recipients.at(index)}) {
    if (!checkCritical(header, log)) return false;
  }
  const JweEnc enc(encName.view());
  if (log.m_verboseLogging) log.LogDataSb("enc", enc.name);
  DataBuffer encryptedKey, iv, cipherText, tag, aad;
  SecretBytes key;
  if (size_t(index) < m_loaded->keys.size() &&
      !decodeParam(m_loaded->keys[size_t(index)], "encrypted_key", encryptedKey, log)) {
    return false;
  }
  if (!decryptKeyFor(index, enc, encryptedKey, key, log) || !decodeParam(m_loaded->tag, "tag", tag, log) ||
      !decodeParam(m_loaded->iv, "iv", iv, log) || !decodeParam(m_loaded->cipherText, "ciphertext", cipherText, log) ||
      !aad.append(m_loaded->header) || !appendAad(m_aad, aad)) {
    return false;
  }
  if (!findShared("zip", zip, log) || !isDeflated(zip))
    return decryptContent(enc, key, iv, aad, cipherText, tag, content, log);

  SecretBytes deflated;
  if (!decryptContent(enc, key, iv, aad, cipherText, tag, deflated, log)) return false;
  LimitedBuffer limited(content, mostUnpacked(deflated.getSize()));  // anybody can make a token for a public key
  InflateReport report;
  MemoryDataSource source;
  source.initializeMemSource(deflated.getData(), deflated.getSize());
  _qxIoParams io;
  if (TolvaneDeflate::inflateFromSource(false, source, limited, false, io, MaxWait::hours(), log, &report) &&
      report.finished)
    return true;
  content.clear();
  // Anybody can write into the other headers. This class once put the member there, so it still counts if it is true.
  const bool isSigned = m_protected && m_protected->hasMember("zip");
  return isSigned ? refuse("Failed to zip inflate the data.", log) : content.appendDb(deflated);
}

}  // namespace tolvane

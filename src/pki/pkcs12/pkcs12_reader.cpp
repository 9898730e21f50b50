// Reads a PFX file, in DER or BER:
//
//   PFX           { version, ContentInfo of data { AuthenticatedSafe }, MacData or nothing }
//   AuthenticatedSafe   { ContentInfo, plain or encrypted, { SafeContents } ... }
//   SafeContents        { SafeBag { type, [0] key or certificate, attributes } ... }
#include <algorithm>

#include "core/log/refuse.h"
#include "crypto/secret.h"
#include "docs/json/cls_json_object.h"
#include "pki/asn1/der_parts.h"
#include "pki/cms/cms_model.h"
#include "pki/pkcs12/pkcs12.h"
#include "pki/pkcs12/pkcs8.h"

namespace tolvane {

namespace {

// The members of the SEQUENCE that the bytes begin with. False when one of them is damaged.
bool readSequenceOf(std::string_view bytes, std::vector<DerItem>& members) {
  DerItem item;
  if (!DerReader(bytes, DerReader::Ber).read(AsnTag::Sequence, item)) return false;
  // The items point into the bytes, which have to outlive them. The loop stops at the end and at
  // damage alike; failed() tells the two apart.
  DerReader reader = berInside(item);
  while (reader.next(item)) members.push_back(item);
  return !reader.failed();
}

// The shape of a ContentInfo, a SafeBag and a CertBag alike: SEQUENCE { OID, [0] value }.
struct TypedValue {
  explicit TypedValue(const DerItem& sequence) {
    DerReader parts = berInside(sequence);
    // The type is set only after the [0] was read too. Callers can thus compare the type alone,
    // and a different shape matches none of the identifiers.
    if (DerItem oid; parts.read(AsnTag::Oid, oid) && parts.readContext(0, value)) type = oid.content;
  }

  std::string_view type;  // empty for another shape
  DerItem value;          // the [0]
};

constexpr OidBytes kOidCrlBag("1.2.840.113549.1.12.10.1.4");

const char* nameOfContentType(std::string_view type) {
  if (type == kOidPkcs7Data) return "PKCS7_DATA";
  if (type == kOidPkcs7EncryptedData) return "PKCS7_ENCRYPTED_DATA";
  return type == kOidPkcs7EnvelopedData ? "PKCS7_ENVELOPED_DATA" : nullptr;
}

struct Passwords {
  explicit Passwords(const XString& given) {
    // Text that is not accepted as JSON serves for both purposes as it was given, outer blanks
    // included.
    if (readJson(given)) return;
    integrity.copyFromX(given);
    contents.copyFromX(given);
  }

  bool readJson(const XString& given) {
    // Trimming is done on a copy, because the blanks may be part of an ordinary password.
    SecretText text(given.view());
    text.trimWhitespace();
    if (!text.view().starts_with('{') || !text.view().ends_with('}')) return false;
    LogNull quiet;
    const auto json = Ref<ClsJsonObject>::adopt(ClsJsonObject::createNew());
    if (!json || !json->loadJson(text.view(), quiet)) return false;
    // The parser forgives much, and "{any words}" is a good password.
    const auto has = [&](const char* name) { return json->hasMember(name); };
    if (text.view() != "{}" && !has("integrity") && !has("privKeys") && !has("skipPrivateKeys")) return false;
    // Without this member there is no password to check the MAC with, so the check is left out.
    // {"privKeys": "x"} opens the contents with x and reads no MAC.
    checkMac = json->sbOfPath("integrity", integrity.getUtf8Sb_rw(), quiet);
    json->sbOfPath("privKeys", contents.getUtf8Sb_rw(), quiet);
    // The buffer of the JSON text is used again here for the value, so nothing may parse it after
    // this.
    skipPrivateKeys = json->sbOfPath("skipPrivateKeys", text, quiet) && text.equalsIgnoreCase("true");
    return true;
  }

  XBurnAfterUsing integrity, contents;
  bool checkMac = true, skipPrivateKeys = false;
};

void logCertificate(const TolvaneX509& cert, LogBase& log) {
  XString text;
  if (cert.getSubjectPart(kOidCommonName, text)) log.LogDataX("cert_CN", text);
  if (cert.getSubjectPart(kOidEmail, text)) log.LogDataX("cert_E", text);
  if (!cert.subjectValues().empty()) log.LogData("cert_DN", cert.subjectValues().c_str());
  cert.getSerialNumber(text);
  log.LogDataX("serial", text);
  if (!log.m_verboseLogging) return;
  if (!cert.getSubjectKeyIdentifier(text)) log.LogInfo("No subject key identifier extension found.");
  log.LogDataX("SubjectKeyIdentifier", text);
  if (!cert.getAuthorityKeyIdentifier(text)) log.LogInfo("No authority key identifier extension found.");
  log.LogDataX("AuthorityKeyIdentifier", text);
}

}  // namespace

// Fills the container during one read of one file. Control goes from the MAC to the authenticated
// safe, then through each ContentInfo to its bags, and each kind of bag has its own method. The
// form of the password that the MAC revealed and the budget of rounds are shared along the way, so
// an object is good for a single read.
class Pkcs12::Reader {
 public:
  Reader(Pkcs12& target, const XString& password, LogBase& log) : m_target(target), m_passwords(password), m_log(log) {}

  bool read(const DataBuffer& pfxDer) {
    const LogContextExitor context(m_log, "loadPkcs12Inner");
    // Comes first, since it also finds the form of the password that the decryptions start with.
    if (m_passwords.checkMac && !verifyMac(pfxDer)) return refuse("PFX/PKCS12 integrity verification failed.", m_log);
    std::vector<DerItem> parts, contentInfos;
    SecretBytes safe;
    // The count is checked before parts[1] is touched. The items in contentInfos point into safe,
    // which therefore lives until the end of the method.
    if (!readSequenceOf(pfxDer.view(), parts) || parts.size() < 2 || TypedValue(parts[1]).type != kOidPkcs7Data ||
        !appendOctets(TypedValue(parts[1]).value, safe) || !readSequenceOf(safe.view(), contentInfos))
      return refuse("Failed to get authenticated safe.", m_log);
    const LogContextExitor safeContext(m_log, "authenticatedSafe");
    m_log.LogDataInt64("nContentInfos", int64_t(contentInfos.size()));
    // Set before the bags are read: those kept sealed may be written back only under this
    // password.
    m_target.m_sealedUnder = digestOfPassword(m_passwords.contents);
    // Stops at the first ContentInfo that fails. What the earlier ones gave stays in the
    // container.
    return std::ranges::all_of(contentInfos, [&](const DerItem& info) { return processContentInfo(info); });
  }

 private:
  bool verifyMac(const DataBuffer& pfxDer) {
    PbePassword password{m_passwords.integrity};
    if (!Pkcs12Crypto::verifyHmacIntegrity(pfxDer, password, m_log)) return false;
    if (password.form == PbePassword::kNull && m_log.m_verboseLogging)
      m_log.LogInfo("It was found that we needed a NULL password, not a zero-length password...");
    // The form that fits one password says nothing about a different one.
    if (m_passwords.contents.equalsX(m_passwords.integrity)) m_form = password.form;
    return true;
  }

  // Only a MAC tells beforehand which form of the password the writer used.
  template <class Decrypt>
  bool withPassword(Decrypt decrypt) {
    // Each attempt draws on the same budget, so a file with many bags cannot claim the full limit
    // of rounds for each. The second attempt is made only if there is another form, such as the
    // null form of an empty password.
    const PbePassword password{m_passwords.contents, m_form, &m_roundsLeft};
    return decrypt(password) ||
           (password.otherForm() != m_form && decrypt(PbePassword{password.text, password.otherForm(), &m_roundsLeft}));
  }

  bool processContentInfo(const DerItem& info) {
    const LogContextExitor context(m_log, "ContentInfo");
    const TypedValue typed(info);
    const char* const kind = nameOfContentType(typed.type);
    if (!kind) {
      logOid("Pkcs7_type", typed.type, m_log);
      return refuse("Unanticipated PKCS7 type.", m_log);
    }
    m_log.LogInfo(kind);
    Pkcs7 message;
    SecretBytes contents;
    const bool opened = withPassword([&](const PbePassword& password) {
      return message.loadPkcs7Der(info.whole, &password, Pkcs7::kNone, nullptr, m_log);
    });
    if (opened) message.getData(contents, m_log);
    // With skipPrivateKeys a part that cannot be opened is passed over. If the keys are under an
    // unknown password, the certificates in another ContentInfo still load. Keys that can be read
    // are taken in all the same.
    return (opened && processSafeContents(contents.view())) || m_passwords.skipPrivateKeys ||
           refuse((std::string("Failed to process ") + kind).c_str(), m_log);
  }

  // A bag that cannot be read does not hide those behind it: the last one that is of use here decides.
  bool processSafeContents(std::string_view der) {
    // A row without a method means that the bag is kept whole, not read.
    static constexpr struct BagType {
      OidBytes oid;
      const char* name;
      bool (Reader::*process)(const DerItem& bag) = nullptr;
    } kBagTypes[] = {{kOidKeyBag, "KeyBag", &Reader::processKeyBag},
                     {kOidShroudedKeyBag, "Pkcs8ShroudedKeyBag", &Reader::processKeyBag},
                     {kOidCertBag, "CertBag", &Reader::processCertBag},
                     {kOidCrlBag, "CrlBag"},
                     {kOidSecretBag, "SecretBag", &Reader::processSecretBag},
                     {"1.2.840.113549.1.12.10.1.6", "SaveContentsBag"}};
    const LogContextExitor context(m_log, "processSafeContents");
    std::vector<DerItem> bags;
    if (!readSequenceOf(der, bags)) return refuse("Failed to decode SafeContents DER", m_log);
    // True for a list without bags. A certificate that fails and a readable one behind it give
    // true; in the reverse order the result is false. Bags that are only kept do not change it.
    bool processed = true;
    for (const DerItem& bag : bags) {
      const LogContextExitor bagContext(m_log, "SafeBag");
      const TypedValue typed(bag);
      logOid("SafeBagOid", typed.type, m_log);
      const BagType* const type = std::ranges::find_if(kBagTypes, [&](auto& row) { return typed.type == row.oid; });
      if (type == std::end(kBagTypes)) {
        processed = refuse("Unrecognized SafeBag OID", m_log);
        continue;
      }
      const LogContextExitor typeContext(m_log, type->name);
      m_log.LogInfo(type->name);
      // Bags with revocation lists go with what may be written openly. The other kind is not
      // looked into here, so it is held back with the sealed ones.
      if (!type->process) {
        (typed.type == kOidCrlBag ? m_target.m_openBags : m_target.m_sealedBags).append(bag.whole);
        continue;
      }
      processed = (this->*type->process)(bag);
      if (!processed) m_log.LogError((std::string("Failed to process ") + type->name + ".").c_str());
    }
    return processed;
  }

  bool processKeyBag(const DerItem& bag) {
    const TypedValue typed(bag);
    auto key = std::make_unique<UnshroudedKey2>();
    key->bagAttrs.getSafeBagAttributes(bag, m_log);
    // Lives outside the lambda, so the cause of the last attempt is still known below.
    int failPoint = 0;
    const auto open = [&](const PbePassword& password) {
      const std::string_view der = typed.value.content;
      if (typed.type == kOidKeyBag ? plainPkcs8ToKey(der, key->key, failPoint, m_log)
                                   : encryptedPkcs8ToKey(der, password, key->key, failPoint, m_log))
        return true;
      m_log.LogDataLong("failPoint", failPoint);
      // Ends the attempts: another form of the password would not make the kind of key known. The
      // test for isPrivateKey below then catches the key that was not filled.
      return failPoint == kFailPointUnknownKey;  // the password was right
    };
    if (!withPassword(open) || !key->key.isPrivateKey()) {
      // Once set, the mark stays for the whole file and makes checkNoKeyIsLeftOut refuse. A caller
      // who asked to skip private keys has accepted the loss, so nothing is marked.
      m_target.m_hasLeftOutKey |= !m_passwords.skipPrivateKeys;
      // An unknown kind of key does not fail the bag, but a wrong password or damaged data does.
      if (failPoint != kFailPointUnknownKey) return false;
      m_log.LogInfo("The key is left out; its certificate can still be used.");
      return true;
    }
    m_target.m_privateKeys.push_back(std::move(key));
    return true;
  }

  bool processSecretBag(const DerItem& bag) {
    DerItem secretBag;
    auto key = std::make_unique<Pkcs12SecretKey>();
    const auto open = [&](const PbePassword& password) {
      int failPoint = 0;
      SecretBytes der;
      const TypedValue typed(secretBag);
      // Only a secret inside a shrouded key bag is opened. Other kinds return false for both forms
      // of the password and end up among the sealed bags.
      return typed.type == kOidShroudedKeyBag && appendOctets(typed.value, der) &&
             decryptPkcs8(der.view(), password, key->info, failPoint, m_log);
    };
    if (berInside(TypedValue(bag).value).read(AsnTag::Sequence, secretBag) && withPassword(open)) {
      key->bagAttrs.getSafeBagAttributes(bag, m_log);
      m_target.m_secretKeys.push_back(std::move(key));
    } else {
      // The bag is kept byte for byte, so a secret that cannot be opened does not fail the load
      // and is not lost either.
      m_target.m_sealedBags.append(bag.whole);
    }
    return true;
  }

  bool processCertBag(const DerItem& bag) {
    DerItem certBag;
    DataBuffer der;
    if (!berInside(TypedValue(bag).value).read(AsnTag::Sequence, certBag) ||
        !appendOctets(TypedValue(certBag).value, der))
      return false;
    Ref<Certificate> cert = Certificate::certCreateFromDer(der.view(), nullptr, m_log);
    if (!cert) return false;
    // The attributes are in the outer bag. The local key ID among them is what populateWithKeys
    // pairs by.
    cert->bagAttributes.getSafeBagAttributes(bag, m_log);
    logCertificate(cert->x509(), m_log);
    m_target.m_certs.push_back(std::move(cert));
    return true;
  }

  Pkcs12& m_target;
  const Passwords m_passwords;
  PbePassword::Form m_form = PbePassword::kStandard;
  int64_t m_roundsLeft = kMostIterations;
  LogBase& m_log;
};

std::string Pkcs12::digestOfPassword(const XString& password) {
  // The digest is enough to tell later whether the same password is given, without keeping the
  // password itself.
  return HashAlgorithm::withId(kHashSha256)->digestOf(password.view());
}

bool Pkcs12::pkcs12FromDb(const DataBuffer& pfxDer, const XString& password, LogBase& log) {
  const LogContextExitor context(log, "pkcs12FromDb");
  clear();
  if (!Reader(*this, password, log).read(pfxDer)) return false;
  // Pairing waits until the whole file is read, because a key may come before its certificate or
  // in another ContentInfo. After a failed read it does not take place.
  populateWithKeys(log);
  return true;
}

}  // namespace tolvane

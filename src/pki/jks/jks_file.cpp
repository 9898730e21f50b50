// The file: magic, version, a count of entries, the entries (tag, alias, date, body), and a digest of all that with the
// password.
#include "pki/jks/jks_file.h"

#include <concepts>

#include "core/lists/text_map.h"
#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "core/string/replace.h"
#include "crypto/hash/sha.h"
#include "crypto/secret.h"
#include "pki/jks/java_stream.h"
#include "platform/system.h"
#include "text/letters.h"

namespace tolvane {

namespace {

constexpr uint32_t kJksMagic = 0xFEEDFEED, kJceksMagic = 0xCECECECE;
constexpr uint32_t kVersionWithCertTypes = 2;
constexpr size_t kFewestEntryBytes = 18;  // a tag, an empty name, a date and an empty block
constexpr size_t kDigestBytes = 20;
enum EntryTag : uint32_t { kPrivateKeyTag = 1, kTrustedCertTag = 2, kSecretKeyTag = 3 };

std::string keyedDigest(const XString& password, std::string_view bytes) {
  SecretBytes start;
  password.getUtf16Be(false, start);
  start.appendStr("Mighty Aphrodite");  // so the format says
  _qxSha1 sha1;
  sha1.process(start.getData(), start.getSize());
  sha1.process(bytes.data(), bytes.size());
  std::string digest(kDigestBytes, 0);
  sha1.finalDigest(reinterpret_cast<uint8_t*>(digest.data()));
  return digest;
}

// A SEQUENCE with a length of two octets that holds the INTEGER 3 and a SEQUENCE. It is what keytool writes nowadays,
// whatever the file is called.
bool startsLikePfx(uint32_t first, uint32_t second) { return first >> 16 == 0x3082 && second == 0x02010330; }

class FileReader {
 public:
  FileReader(JksFile& file, std::string_view bytes, LogBase& log) : m_file(file), m_in(bytes), m_log(log) {}

  bool readEntries() {
    uint32_t count;
    if (!readHeader()) return false;
    if (!m_in.number(count)) return refuse("Failed to parse num entries.", m_log);
    m_log.LogDataUint32("numEntries", count);
    if (count > m_in.rest().size() / kFewestEntryBytes) return refuse("Invalid number of entries.", m_log);
    for (; count > 0; count--) {
      if (!readEntry()) return false;
    }
    return true;
  }
  std::string_view rest() const { return m_in.rest(); }

 private:
  bool readHeader() {
    uint32_t magic, version;
    if (!m_in.number(magic)) return refuse("Failed to parse magic number.", m_log);
    if (!m_in.number(version)) return refuse("Failed to parse JKS version.", m_log);
    m_log.LogHex("magicNumber", magic);
    if (magic != kJksMagic && magic != kJceksMagic) {
      m_log.LogError("Invalid JKS magic number.");
      if (!startsLikePfx(magic, version)) return false;
      m_log.LogError("This is actually a PFX file (not a Java KeyStore)");
      return refuse("It should be loaded using the Tolvane PFX class.", m_log);
    }
    m_log.LogDataUint32("JksVersion", version);
    if (version != 1 && version != kVersionWithCertTypes) return refuse("Invalid JKS version.", m_log);
    m_file.version = version;
    return true;
  }

  bool readText(std::string& out, const char* error) {
    const bool hasLength = m_in.rest().size() >= sizeof(uint16_t);
    if (m_in.text(out)) return true;
    m_log.LogError(hasLength ? "Failed to copy utf-8 string." : "Failed to utf-8 length.");
    return refuse(error, m_log);
  }

  bool readBlock(std::string_view& out, const char* noLength, const char* noBytes) {
    const bool hasLength = m_in.rest().size() >= sizeof(uint32_t);
    return m_in.block(out) || refuse(hasLength ? noBytes : noLength, m_log);
  }

  bool readEntry() {
    uint32_t tag;
    JksEntry entry;
    entry.wasRead = true;
    if (!m_in.number(tag)) return refuse("Failed to parse tag.", m_log);
    if (!readText(entry.alias, "Failed to parse alias.")) return false;
    m_log.LogData("alias", entry.alias.c_str());
    if (!m_in.number(entry.date)) return refuse("Failed to parse date.", m_log);
    if (tag == kPrivateKeyTag) return append("privateKeyEntry", entry, m_file.privateKeys);
    if (tag == kTrustedCertTag) return append("trustedCertEntry", entry, m_file.trustedCerts);
    if (tag == kSecretKeyTag) return append("sealedSecretKey", entry, m_file.secretKeys);
    m_log.LogError("Invalid tag.");
    m_log.LogDataUint32("tag", tag);
    return false;
  }

  template <class Entry>
  bool append(const char* contextName, const JksEntry& head, std::vector<Entry>& list) {
    const LogContextExitor context(m_log, contextName);
    Entry entry;
    static_cast<JksEntry&>(entry) = head;
    if (!readBody(entry)) return false;
    list.push_back(std::move(entry));
    return true;
  }

  bool readBody(JksPrivateKey& entry) {
    const LogContextExitor context(m_log, "readProtectedKey");
    std::string_view key;
    if (!readBlock(key, "Failed to parse protected private key size.", "Failed to get protected private key bytes."))
      return false;
    if (m_log.m_verboseLogging) m_log.LogDataInt64("szProtectedKey", int64_t(key.size()));
    entry.protectedKey = key;
    uint32_t count;
    if (!m_in.number(count)) return refuse("Failed to parse num certs in private key's chain.", m_log);
    m_log.LogDataUint32("numCertsInChain", count);
    for (JksTrustedCert link; count > 0; count--) {
      if (!readBody(link)) return false;
      entry.chain.push_back(link.cert);
    }
    return true;
  }

  bool readBody(JksTrustedCert& entry) { return readJksCert(entry) || refuse("Failed to parse cert bytes.", m_log); }

  bool readBody(JksSecretKey& entry) {
    return entry.sealed.read(m_in, m_log) || refuse("Failed to deserialized sealed secret key.", m_log);
  }

  bool readJksCert(JksTrustedCert& entry) {
    const LogContextExitor context(m_log, "readJksCert");
    if (m_file.version == kVersionWithCertTypes && !readText(entry.certType, "Failed to parse cert type."))
      return false;
    std::string_view der;
    if (!readBlock(der, "Failed to parse cert size.", "Failed to get cert bytes.")) return false;
    entry.cert = Certificate::certCreateFromDer(der, nullptr, m_log);
    if (entry.cert && m_log.m_verboseLogging) {
      XString subject;
      entry.cert->getSubjectDN(subject, m_log);
      m_log.LogData("certType", entry.certType.c_str());
      m_log.LogDataX("certSubjectDN", subject);
      if (entry.cert->isSelfSigned()) m_log.LogInfo("cert is a CA root or self-issued.");
    }
    return bool(entry.cert);
  }

  JksFile& m_file;
  JavaReader m_in;
  LogBase& m_log;
};

// The small letters are Java's, which finds no other ones: a sigma that ends a word has a form of its own, and the
// Turkish capital I keeps its dot.
std::string lowerCase(std::string_view alias) {
  constexpr std::string_view kSigma = "Σ", kFinalSigma = "ς";
  std::string text(alias);
  replaceAll(text, "İ", "i\u0307");
  for (size_t at = 0; (at = text.find(kSigma, at)) != text.npos; at += kSigma.size()) {
    const char* const behind = text.c_str() + at + kSigma.size();
    const bool isLast = isAsciiDigit(*behind) || !wordGoesOnAt(behind, text.data() + text.size());
    if (isLast && wordGoesOnBefore(text.data(), text.data() + at)) text.replace(at, kSigma.size(), kFinalSigma);
  }
  XString lower;
  lower.setFromUtf8N(text.data(), text.size());
  lower.toLowerCase();
  return std::string(lower.view());
}

std::string withNumberUnless(std::string_view alias, std::invocable<const std::string&> auto isUnused) {
  std::string candidate(alias);
  for (int number = 2; !isUnused(lowerCase(candidate)); number++)
    candidate = std::string(alias) + "-" + std::to_string(number);
  return candidate;
}

TextSet<> aliasesOf(const JksFile& file) {
  TextSet<> aliases;
  const auto add = [&](const auto& entries) {
    for (const JksEntry& entry : entries) aliases.insert(lowerCase(entry.alias));
  };
  add(file.privateKeys);
  add(file.trustedCerts);
  add(file.secretKeys);
  return aliases;
}

class FileWriter : public JavaWriter {
 public:
  FileWriter(const JksFile& file, uint32_t version, DataBuffer& out)
      : JavaWriter(out), m_version(version), m_aliases(file) {}

  template <class Entry>
  bool entries(EntryTag tag, const std::vector<Entry>& list, const char* error, LogBase& log) {
    for (const Entry& entry : list) {
      number(tag);
      text(m_aliases.next(lowerCase(entry.alias)));
      number(entry.date);
      body(entry);
      if (!failure()) continue;
      log.LogError(failure());
      return refuse(error, log);
    }
    return true;
  }

 private:
  void body(const JksPrivateKey& entry) {
    block(entry.protectedKey);
    number(uint32_t(entry.chain.size()));
    for (const Ref<Certificate>& cert : entry.chain) writeJksCert(*cert, JksTrustedCert::kX509);
  }
  void body(const JksTrustedCert& entry) { writeJksCert(*entry.cert, entry.certType); }
  void body(const JksSecretKey& entry) { entry.sealed.write(*this); }

  void writeJksCert(const Certificate& cert, std::string_view type) {
    if (m_version == kVersionWithCertTypes) text(type);
    block(cert.x509().der());
  }

  const uint32_t m_version;
  JksAliases m_aliases;
};

}  // namespace

JksAliases::JksAliases(const JksFile& file) : m_wanted(aliasesOf(file)) {}

std::string JksAliases::next(std::string_view alias) {
  if (m_written.insert(lowerCase(alias)).second) return std::string(alias);
  return withNumberUnless(
      alias, [&](const std::string& name) { return !m_wanted.contains(name) && m_written.insert(name).second; });
}

JksEntry JksEntry::named(std::string_view alias) { return {std::string(alias), currentUnixTime() * 1000}; }

bool JksEntry::isMeantBy(std::string_view given) const {
  return alias == given || (wasRead && alias == lowerCase(given));
}

std::string JksFile::unusedAlias(std::string_view wanted) const {
  const TextSet<> used = aliasesOf(*this);
  return withNumberUnless(wanted, [&](const std::string& name) { return !used.contains(name); });
}

void JksFile::clearEntries() {
  privateKeys.clear();
  trustedCerts.clear();
  secretKeys.clear();
}

bool JksFile::loadJksBinary(const XString& password, std::string_view bytes, bool requireDigest, LogBase& log) {
  const LogContextExitor context(log, "loadJksBinary");
  clearEntries();
  FileReader reader(*this, bytes, log);
  if (!reader.readEntries()) return false;
  const std::string_view stored = reader.rest();
  if (stored.size() < kDigestBytes) {
    if (requireDigest)
      return refuse("Requires keyed digest verification, but no digest found at the end of the keystore.", log);
    log.LogInfo("Warning: No keyed digest verification performed.");
    return true;
  }
  if (!requireDigest && password.isEmpty()) {
    log.LogInfo(
        "Warning: No keyed digest verification performed because the password is empty and the application explicitly "
        "allows it.");
    return true;
  }
  const std::string computed = keyedDigest(password, bytes.substr(0, bytes.size() - stored.size()));
  const bool verified = constantTimeEquals(computed.data(), kDigestBytes, stored.data(), kDigestBytes);
  log.LogDataLong("keyedDigestVerified", verified);
  return verified || refuse("keyed digest verification failed.", log);
}

bool JksFile::jksToDb(const XString& password, DataBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "jksToDb");
  const bool jceks = !secretKeys.empty();
  if (jceks) log.LogInfo("Symmetric keys exist, must use JCEKS");
  log.LogDataInt64("numTrustedCerts", int64_t(trustedCerts.size()));
  log.LogDataInt64("numPrivateKeys", int64_t(privateKeys.size()));
  log.LogDataInt64("numSecretKeys", int64_t(secretKeys.size()));

  out.clear();
  const uint32_t writtenVersion = jceks ? kVersionWithCertTypes : version;
  FileWriter writer(*this, writtenVersion, out);
  writer.number(jceks ? kJceksMagic : kJksMagic);
  writer.number(writtenVersion);
  writer.number(uint32_t(privateKeys.size() + trustedCerts.size() + secretKeys.size()));
  if (writer.entries(kPrivateKeyTag, privateKeys, "Failed to append private key.", log) &&
      writer.entries(kTrustedCertTag, trustedCerts, "Failed to append trusted cert.", log) &&
      writer.entries(kSecretKeyTag, secretKeys, "Failed to append secret key.", log) &&
      out.append(keyedDigest(password, out.view())))
    return true;
  out.clear();
  return false;
}

}  // namespace tolvane

/*
 * Checks one signature of a message, picked by its index, against a public key that was stored
 * beforehand or comes from DNS. verifySignature splits the message, checks the index and opens the
 * JSON. A Verification object then reads the tags, finds the key, tests which fields are covered,
 * rebuilds the signed text and has the RSA signature checked. Findings go into the JSON along the
 * way, so after a failure it shows how far the check came.
 */
#include <algorithm>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/hash/hash_engine.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/rsa/rsa.h"
#include "mail/dkim/dkim.h"
#include "mail/dkim/signed_message.h"
#include "net/socket/dns_records.h"

namespace tolvane {

// ---- Public keys ----

// No two pairs of selector and domain share a name.
std::string dkimRecordName(std::string_view selector, std::string_view domain) {
  // "s1" and "example" give "s1._domainkey.example"; an empty selector gives "_domainkey.example".
  // Letters keep their case, so a stored key is found only under the same spelling.
  std::string name(selector);
  if (!name.empty()) name += '.';
  return name.append("_domainkey.").append(domain);
}

// Trims both names because the tags of a signature are trimmed before the search. A key already
// stored under the name is replaced; one that can't be loaded changes nothing.
bool DkimKeys::storePublicKey(std::string_view selector, std::string_view domain, const DataBuffer& key, LogBase& log) {
  const auto holder = std::make_shared<_qxPublicKey>();
  if (!holder->loadAnyFormat(false, key, log)) return refuse("Invalid public key", log);
  m_keys[dkimRecordName(trimmedView(selector), trimmedView(domain))] = holder;
  return true;
}

// A record comes from outside, so its key is read in the one form that it can have.
static DkimKeys::Key readRecord(std::string_view record, StringBuffer& text, LogBase& log) {
  // `text` is filled even when the key turns out bad, so that the caller can show it. A missing p
  // tag and an empty one, which marks a withdrawn key, both end in null.
  text.setString(trimmedView(getTagValue(record, "p")));
  text.removeWhitespace();
  DataBuffer der;
  const auto key = std::make_shared<_qxPublicKey>();
  const bool loaded = !text.isEmpty() && der.appendEncoded(text.getString(), "base64") && key->loadAnyDer(der, log);
  return loaded ? key : nullptr;
}

bool DkimKeys::storeRecord(std::string_view selector, std::string_view domain, std::string_view record, LogBase& log) {
  StringBuffer text;
  const Key key = readRecord(record, text, log);
  if (!key) return refuse("Invalid public key", log);
  // Unlike in storePublicKey, the names are used as given, so they must come without blanks around
  // them.
  m_keys[dkimRecordName(selector, domain)] = key;
  return true;
}

DkimKeys::Key DkimKeys::checkPublicKeyHash(std::string_view selector, std::string_view domain, LogBase& log) const {
  const LogContextExitor context(log, "checkPublicKeyHash");
  log.LogInfo("Checking pre-loaded public keys...");
  const std::string name = dkimRecordName(selector, domain);
  log.LogData("hashKey", name.c_str());
  const auto found = m_keys.find(name);
  log.LogInfo(found != m_keys.end() ? "Using pre-loaded public key.  No DNS lookup necessary."
                                    : "Pre-loaded public key not found, DNS lookup will be used.");
  // The caller shares ownership of the key, which therefore outlives a later clear() or a
  // replacement in the map. Null is no error here: findKey goes on to DNS.
  return found != m_keys.end() ? found->second : nullptr;
}

// ---- Signatures ----

static bool dkimVerifyBytes(HashState& hash, int hashId, const DataBuffer& signature, const _qxPublicKey& key,
                            LogBase& log) {
  const LogContextExitor context(log, "dkimVerifyBytes");
  if (!key.isRsa()) return refuse("Not an RSA public key..", log);
  constexpr uint32_t kShortestKey = 1024;  // anybody can find the private key of a shorter one
  if (const uint32_t bits = key.getRsaKey()->getModulusBitLen(); bits < kShortestKey)
    return refuse("The key of the domain is too short to prove anything.", "keyBits", bits, log);
  uint8_t digest[64];
  hash.final(digest);
  const size_t size = hash.engine().digestLength;
  log.LogDataUint32("SignatureSize", signature.getSize());
  log.LogDataHex("hashToVerify", digest, size);
  // Both tries work on the same digest, taken once above; only the padding differs.
  const auto fits = [&](int padding) {
    return Rsa2::verifyHashStrict(signature.getData(), signature.getSize(), digest, size, padding, hashId,
                                  *key.getRsaKey(), log);
  };
  if (fits(Rsa2::kPkcs1)) return true;
  log.LogInfo("Retry with PSS padding...");
  return fits(Rsa2::kPss);
}

namespace {

// What both kinds of signatures have in common: the field, its tags, the JSON that tells of them, and the key.
class Verification {
 public:
  // Keeps views into the message and references to the caller's objects, so it must not outlive
  // them. The index has to be in range, which verifySignature has checked; the field found is then
  // certain to have a colon.
  Verification(const SignedMessage& message, const char* fieldName, int index, StringBuffer& info, LogBase& log)
      : m_fieldName(fieldName),
        m_message(message),
        m_field(message.getNthHeaderField(fieldName, index)),
        m_tags(m_field.substr(m_field.find(':') + 1)),
        m_info(info),
        m_log(log) {}

  bool verifyDkim(const DkimKeys& keys, SocketParams& sp);
  bool verifyDomainKey(const DkimKeys& keys, SocketParams& sp);

 private:
  // A missing tag and an empty one look the same to the callers: both give an empty view into
  // nothing they could use.
  std::string_view tag(const char* name) const { return trimmedView(getTagValue(m_tags, name)); }

  // A size of 1 is the "{" from verifySignature alone, so the flag is false for the first pair and
  // true for those behind it. The copy is needed because a view has no zero at its end.
  void tell(const char* name, std::string_view value) {
    const std::string text(value);
    m_log.LogData(name, text.c_str());
    m_info.appendJsonPair(m_info.getSize() > 1, name, text.c_str());
  }
  // The word "default" is also handed back, and the callers give it a meaning. As canonicalization
  // it is simple for DKIM and NoFws for DomainKeys; as algorithm it is refused for DKIM and means
  // SHA-1 for DomainKeys.
  std::string tellOrDefault(const char* name, const char* tagName) {
    std::string value(tag(tagName));
    if (value.empty()) value = "default";
    tell(name, value);
    return value;
  }
  bool refuseWithout(const char* what) {
    return refuse((std::string("No ") + what + " found in " + m_fieldName + " header.").c_str(), m_log);
  }

  DkimKeys::Key findKey(const DkimKeys& keys, SocketParams& sp);
  bool readSignature(DataBuffer& signature);
  bool coversWhatIsShown(std::string_view signedHeaders);
  bool speaksForItsDomain();

  // Records a verdict. Where something needed is missing, such as the key or the b tag, the
  // callers return false without coming here, and the JSON has no "verified" at all.
  bool done(bool verified) {
    tell("verified", verified ? "yes" : "no");
    return verified;
  }

  const char* const m_fieldName;
  const SignedMessage& m_message;
  // The order counts: m_tags is cut out of m_field and has to be initialized after it.
  const std::string_view m_field, m_tags;
  StringBuffer& m_info;
  LogBase& m_log;
};

DkimKeys::Key Verification::findKey(const DkimKeys& keys, SocketParams& sp) {
  const std::string_view domain = tag("d"), selector = tag("s");
  if (domain.empty()) {
    refuseWithout("domain");
    return nullptr;
  }
  tell("domain", domain);
  tell("selector", selector);
  // A stored key wins and saves the lookup. `keys` must not be used below this line, as the lookup
  // can wait and the caller is free to change them from then on.
  if (DkimKeys::Key known = keys.checkPublicKeyHash(selector, domain, m_log)) return known;
  const std::string name = dkimRecordName(selector, domain);
  StringBuffer record, text;
  if (!domainKeyDnsLookup(name, sp, m_log, record)) {
    m_log.LogError("Failed to DNS lookup public key.");
    m_log.LogData("fullDomain", name.c_str());
    return nullptr;
  }
  DkimKeys::Key key = readRecord(record.view(), text, m_log);
  // Told before the key is judged, so the JSON shows what a bad record contained.
  tell("publicKey", text.view());
  if (!key) m_log.LogError("The DNS record has no valid public key.");
  return key;
}

bool Verification::readSignature(DataBuffer& signature) {
  // A long signature is folded over several lines, and the folds have to go before it is decoded.
  StringBuffer text(tag("b"));
  text.removeWhitespace();
  if (text.isEmpty()) return refuseWithout("signature");
  return signature.appendEncoded(text.getString(), "base64");
}

// A signature covers the last field of a name, and readers see the first one. Whoever passes a message on must not be
// able to put another one on top, nor to hide it behind a line end that only some programs know.
bool Verification::coversWhatIsShown(std::string_view signedHeaders) {
  // Compared without regard to case. Names outside this list, such as "received", may be signed
  // and still occur more than once.
  constexpr std::string_view kShown[] = {"from", "sender",  "reply-to",     "to",
                                         "cc",   "subject", "content-type", "content-transfer-encoding"};
  // Has to come first: the counts below rest on fields that were split at LF, and a lone CR could
  // hide a field from them.
  if (!m_message.hasPlainHeader()) return refuse("The header has line ends that not all programs know.", m_log);
  bool coversFrom = false;
  // The last name has no colon behind it, so the end of the list stands in for one. "from:to"
  // gives pieces at 0 and 5; the next start is 8, past the size of 7, and ends the loop.
  for (size_t from = 0, end; from <= signedHeaders.size(); from = end + 1) {
    end = std::min(signedHeaders.find(':', from), signedHeaders.size());
    const std::string_view name = trimmedView(signedHeaders.substr(from, end - from));
    const auto is = [name](std::string_view shown) { return sameNoCase(name, shown); };
    if (m_message.countHeaderFields(name) > 1 && std::ranges::any_of(kShown, is))
      return refuse("The message has a signed field twice.", "field", std::string(name).c_str(), m_log);
    coversFrom = coversFrom || is("from");
  }
  return (coversFrom && m_message.countHeaderFields("from") == 1) ||
         refuse("The signature does not cover the From field.", m_log);
}

// A domain can sign for itself and those below it.
bool Verification::speaksForItsDomain() {
  const std::string_view signer = tag("i"), domain = tag("d");
  if (signer.empty()) return true;
  // Without an "@" rfind gives npos, and npos + 1 is 0, so the whole text is the host.
  const std::string_view host = signer.substr(signer.rfind('@') + 1);
  // Compares the end of the host with the domain and wants a dot in front of it. For the domain
  // "example", "mail.example" matches from 5 on, behind a dot, and passes; "myexample" matches
  // from 2 on, behind a "y", and doesn't. A host shorter than the domain starts at 0 and fails the
  // comparison.
  const size_t start = host.size() - std::min(host.size(), domain.size());
  const bool isOwn = sameNoCase(host.substr(start), domain) && (start == 0 || host[start - 1] == '.');
  return isOwn ||
         refuse("The signature names a signer of another domain.", "signer", std::string(signer).c_str(), m_log);
}

bool Verification::verifyDkim(const DkimKeys& keys, SocketParams& sp) {
  const LogContextExitor context(m_log, "verifyDkimSignedMime");
  // Once a key is found, the d tag is known not to be empty, on which speaksForItsDomain relies.
  const DkimKeys::Key key = findKey(keys, sp);
  if (!key) return false;

  // "header/body". What isn't said is simple.
  const std::string canon = tellOrDefault("canonicalization", "c");
  const size_t slash = canon.find('/');
  // A word that isn't known counts as relaxed. "relaxed" without a slash therefore means a relaxed
  // header and a simple body.
  const auto form = [](std::string_view word) {
    return word.empty() || word == "default" || sameNoCase(word, "simple") ? SignedForm::Simple : SignedForm::Relaxed;
  };
  const SignedForm headerForm = form(std::string_view(canon).substr(0, slash));
  const SignedForm bodyForm = form(slash == canon.npos ? "" : std::string_view(canon).substr(slash + 1));

  StringBuffer algorithm(std::string_view(tellOrDefault("algorithm", "a")));
  DataBuffer signature;
  if (!readSignature(signature)) return false;
  const int64_t bodyLength = StringBuffer(tag("l")).int64Value();
  if (bodyLength > 0) m_log.LogDataInt64("bodyLengthCount", bodyLength);
  const std::string_view signedHeaders = tag("h");
  if (signedHeaders.empty()) return refuse("Missing DKIM-Signature 'h' sub-header.", m_log);
  tell("signedHeaders", signedHeaders);
  if (!m_message.hasEnd(m_log)) return false;
  const bool sha1 = algorithm.endsWithIgnoreCase("-sha1");
  if (!sha1 && !algorithm.endsWithIgnoreCase("-sha256")) return refuse("Unrecognized hash algorithm", m_log);
  if (!coversWhatIsShown(signedHeaders) || !speaksForItsDomain()) return done(false);

  const int hashId = sha1 ? kHashSha1 : kHashSha256;
  HashState hash(*hashEngineFor(hashId));
  // The l tag is the limit, and 0 or less stands for the whole body. The result is the number of
  // canonical bytes hashed, which is below l when the body is shorter.
  const uint64_t numSigned = m_message.hashBody(bodyForm, uint64_t(std::max<int64_t>(bodyLength, 0)), hash);
  uint8_t digest[64];
  hash.final(digest);
  StringBuffer bodyHash, expected(tag("bh"));
  bodyHash.appendBase64(digest, hash.engine().digestLength);
  expected.removeWhitespace();
  m_log.LogDataSb("computedBodyHash", bodyHash);
  // The RSA signature covers the text of the bh tag and not the body itself, so this comparison
  // alone ties the body to the signature.
  if (bodyHash.view() != expected.view()) {
    m_log.LogError("The body is not the one that was signed.");
    return done(false);
  }

  if (bodyLength > 0) {  // anybody can have added the rest
    // Hashes once more without a limit, just to count; the digest is not used. With 150 canonical
    // bytes and l=120, 30 are told as unsigned, and the signature can still be good.
    HashState whole(hash.engine());
    const uint64_t size = m_message.hashBody(bodyForm, 0, whole);
    if (size > numSigned) tell("unsignedBodyBytes", std::to_string(size - numSigned));
  }

  // The signature covers its own field, too, without the value of "b".
  m_log.LogInfo("Verifying canonicalized message...");
  std::string canonical;
  m_message.appendListedFields(signedHeaders, headerForm, canonical, m_log);
  std::string field(m_field);
  // The untrimmed value is needed: all between "=" and the next ";" has to go, folds included, to
  // leave the empty "b=" that was signed. It is a view into m_field, so its offset fits the copy.
  // readSignature has made sure that the tag exists; for a missing one data() would be null.
  const std::string_view value = getTagValue(m_tags, "b");
  field.erase(size_t(value.data() - m_field.data()), value.size());
  appendSignedField(field, headerForm, canonical);
  // The signed text ends without a line end. One is left here when the relaxed form has added it,
  // or when b is not the last tag of a simple field.
  if (canonical.ends_with("\r\n")) canonical.resize(canonical.size() - 2);
  hash.reset();
  hash.update(canonical.data(), canonical.size());
  return done(dkimVerifyBytes(hash, hashId, signature, *key, m_log));
}

bool Verification::verifyDomainKey(const DkimKeys& keys, SocketParams& sp) {
  const LogContextExitor context(m_log, "verifyDomainKeySignedMime");
  const DkimKeys::Key key = findKey(keys, sp);
  if (!key) return false;
  const bool simple = sameNoCase(tellOrDefault("canonicalization", "c"), "simple");
  const SignedForm form = simple ? SignedForm::Simple : SignedForm::NoFws;
  StringBuffer algorithm(std::string_view(tellOrDefault("algorithm", "a")));
  DataBuffer signature;
  if (!readSignature(signature)) return false;

  // Without a list all fields below the signature are signed.
  std::string canonical;
  const std::string_view listed = tag("h");
  // namesBelow and appendFieldsBelow pick the same fields, so the names checked are those of the
  // fields hashed.
  const std::string signedHeaders = listed.empty() ? m_message.namesBelow(m_field) : std::string(listed);
  tell("signedHeaders", signedHeaders);
  if (!m_message.hasEnd(m_log)) return false;
  if (!coversWhatIsShown(signedHeaders)) return done(false);
  if (listed.empty()) {
    m_message.appendFieldsBelow(m_field, form, canonical);
  } else {
    m_message.appendListedFields(listed, form, canonical, m_log);
  }
  const int hashId = algorithm.endsWithIgnoreCase("-sha256") ? kHashSha256 : kHashSha1;
  HashState hash(*hashEngineFor(hashId));
  // Fields and body share one hash. There is no separate body hash to compare first, so a changed
  // body shows up as a bad signature.
  m_message.hashDomainKeyMessage(canonical, form, hash);
  return done(dkimVerifyBytes(hash, hashId, signature, *key, m_log));
}

}  // namespace

static bool verifySignature(const char* fieldName, const char* countTag, int index, const DataBuffer& message,
                            StringBuffer& info, LogBase& log,
                            bool (Verification::*verify)(const DkimKeys&, SocketParams&), const DkimKeys& keys,
                            SocketParams& sp) {
  // Cleared ahead of the checks, so a message without such a field, or an index out of range,
  // leaves it empty and not with an open brace.
  info.clear();
  const SignedMessage text(message.view());
  const int count = text.countHeaderFields(fieldName);
  if (count == 0) return refuse((std::string("No ") + fieldName + " header fields are present.").c_str(), log);
  if (index < 0 || index >= count) {
    log.LogDataLong(countTag, count);
    return refuse("Index out of range.", "index", index, log);
  }
  // Has to be there before the first tell(), which goes by the size. The closing brace follows
  // good and bad results alike, so the JSON is complete either way.
  info.appendChar('{');
  const bool verified = (Verification(text, fieldName, index, info, log).*verify)(keys, sp);
  info.appendChar('}');
  return verified;
}

bool verifyDkimSig(int index, const DataBuffer& message, const DkimKeys& keys, StringBuffer& info, SocketParams& sp,
                   LogBase& log) {
  return verifySignature("DKIM-Signature", "NumDkimSignatures", index, message, info, log, &Verification::verifyDkim,
                         keys, sp);
}

bool verifyDomainKeySig(int index, const DataBuffer& message, const DkimKeys& keys, StringBuffer& info,
                        SocketParams& sp, LogBase& log) {
  return verifySignature("DomainKey-Signature", "NumDomainKeySignatures", index, message, info, log,
                         &Verification::verifyDomainKey, keys, sp);
}

}  // namespace tolvane

/*
 * Holds the tables of algorithms and turns them into the comma-separated name lists of a key
 * exchange. SshOffer builds our lists from the rows, in table order unless its options say
 * otherwise. sshCommonName then sets our list against the server's, and sshFindRow leads from the
 * agreed name back to the row with its hash, key sizes and mode. The order of the rows is
 * therefore the order of preference, and moving a row changes what gets agreed on.
 */
#include "ssh/transport/algorithms.h"

#include "crypto/hash/hash_registry.h"

namespace tolvane {
namespace {

using Kex = SshKexMethod;
// The hash of a row serves both the exchange hash and the derivation of the keys, so it must be
// right even where the name does not show it. The fourth column counts only for kFixedGroup and
// the last only for kCurve; the other rows fill them with 0 and null.
constexpr Kex kKexMethods[] = {
    {"curve25519-sha256", Kex::kX25519, kHashSha256, 0, nullptr},
    {"curve25519-sha256@libssh.org", Kex::kX25519, kHashSha256, 0, nullptr},
    {"ecdh-sha2-nistp256", Kex::kCurve, kHashSha256, 0, "nistp256"},
    {"ecdh-sha2-nistp384", Kex::kCurve, kHashSha384, 0, "nistp384"},
    {"ecdh-sha2-nistp521", Kex::kCurve, kHashSha512, 0, "nistp521"},
    {"diffie-hellman-group16-sha512", Kex::kFixedGroup, kHashSha512, 6, nullptr},
    {"diffie-hellman-group18-sha512", Kex::kFixedGroup, kHashSha512, 8, nullptr},
    {"diffie-hellman-group-exchange-sha256", Kex::kGroupExchange, kHashSha256, 0, nullptr},
    {"diffie-hellman-group14-sha256", Kex::kFixedGroup, kHashSha256, 4, nullptr},
    {"diffie-hellman-group14-sha1", Kex::kFixedGroup, kHashSha1, 4, nullptr},
    {"diffie-hellman-group-exchange-sha1", Kex::kGroupExchange, kHashSha1, 0, nullptr},
};

// Three rows share the key type "ssh-rsa", because the signature methods differ in their hash
// while the key blob keeps its old name. Ed25519 has 0 for its hash, since the scheme fixes its
// own hashing.
constexpr SshSignatureMethod kSignatureMethods[] = {
    {"rsa-sha2-512", "ssh-rsa", kHashSha512},
    {"rsa-sha2-256", "ssh-rsa", kHashSha256},
    {"ssh-ed25519", "ssh-ed25519", 0},
    {"ecdsa-sha2-nistp256", "ecdsa-sha2-nistp256", kHashSha256},
    {"ecdsa-sha2-nistp384", "ecdsa-sha2-nistp384", kHashSha384},
    {"ecdsa-sha2-nistp521", "ecdsa-sha2-nistp521", kHashSha512},
    {"ssh-rsa", "ssh-rsa", kHashSha1},
    {"ssh-dss", "ssh-dss", kHashSha1},
};

// ChaCha20 and CBC come late: a server that does not count packets afresh after the key exchange lets an attacker drop
// the first messages under them.
constexpr SshCipher kCiphers[] = {
    {"aes128-gcm@openssh.com", kCipherAes, kModeGcm, 16, 12, 16, false},
    {"aes256-gcm@openssh.com", kCipherAes, kModeGcm, 32, 12, 16, false},
    {"aes128-ctr", kCipherAes, kModeCtr, 16, 16, 16, false},
    {"aes192-ctr", kCipherAes, kModeCtr, 24, 16, 16, false},
    {"aes256-ctr", kCipherAes, kModeCtr, 32, 16, 16, false},
    {"chacha20-poly1305@openssh.com", kCipherChaCha, kModeAead, 64, 0, 8, false},
    {"aes128-cbc", kCipherAes, kModeCbc, 16, 16, 16, false},
    {"aes192-cbc", kCipherAes, kModeCbc, 24, 16, 16, false},
    {"aes256-cbc", kCipherAes, kModeCbc, 32, 16, 16, false},
    {"3des-cbc", kCipherDes, kModeCbc, 24, 8, 8, false},
    {"twofish256-cbc", kCipherTwofish, kModeCbc, 32, 16, 16, true},
    {"twofish128-cbc", kCipherTwofish, kModeCbc, 16, 16, 16, true},
    {"blowfish-cbc", kCipherBlowfish, kModeCbc, 16, 8, 8, true},
    {"arcfour256", kCipherArc4, kModeNone, 32, 0, 8, true},
    {"arcfour128", kCipherArc4, kModeNone, 16, 0, 8, true},
};

// The variants that authenticate the encrypted packet come before those that authenticate the
// plain text, so they win whenever the server has them too.
constexpr SshMac kMacs[] = {
    {"hmac-sha2-256-etm@openssh.com", kHashSha256, true},
    {"hmac-sha2-512-etm@openssh.com", kHashSha512, true},
    {"hmac-sha2-256", kHashSha256, false},
    {"hmac-sha2-512", kHashSha512, false},
    {"hmac-sha1", kHashSha1, false},
    {"hmac-ripemd160", kHashRipemd160, false},
};

constexpr SshCompression kCompressions[] = {
    {"zlib@openssh.com", SshCompression::kAfterLogin},
    {"zlib", SshCompression::kAtOnce},
    {"none", SshCompression::kNever},
};

void addName(std::string& list, std::string_view name) {
  // The comma goes in only between names, so a list never begins with one.
  if (!list.empty()) list += ',';
  list += name;
}

template <class Row>
std::string allNames(std::span<const Row> rows) {
  std::string list;
  for (const Row& row : rows) addName(list, row.name);
  return list;
}

// Takes the first name off the list.
std::string_view nextName(std::string_view& list) {
  // Without a comma, npos makes substr take the whole rest, and the list ends up empty. From "a,b"
  // comes "a" with "b" left, then "b" with nothing left, which is where the callers' loops stop.
  const size_t comma = list.find(',');
  const std::string_view name = list.substr(0, comma);
  list.remove_prefix(comma == list.npos ? list.size() : comma + 1);
  return name;
}

}  // namespace

std::span<const SshKexMethod> sshKexMethods() { return kKexMethods; }
std::span<const SshSignatureMethod> sshSignatureMethods() { return kSignatureMethods; }
std::span<const SshCipher> sshCiphers() { return kCiphers; }
std::span<const SshMac> sshMacs() { return kMacs; }
std::span<const SshCompression> sshCompressions() { return kCompressions; }

std::string SshOffer::kexMethods() const { return allNames(sshKexMethods()); }
std::string SshOffer::macs() const { return allNames(sshMacs()); }
// Without compression the list is just "none", so agree() can settle on nothing else.
std::string SshOffer::compressions() const { return compression ? allNames(sshCompressions()) : "none"; }

std::string SshOffer::hostKeys() const {
  // When DSA is to come first, "ssh-dss" opens the list and the loop leaves it out, so that it
  // does not appear twice. Otherwise the table's order stands, with "ssh-dss" last.
  std::string list = preferRsa ? "" : "ssh-dss";
  for (const SshSignatureMethod& method : kSignatureMethods)
    if (preferRsa || method.name != "ssh-dss") addName(list, method.name);
  return list;
}

std::string SshOffer::ciphers() const {
  std::string list;
  for (const SshCipher& cipher : kCiphers)
    if (forceCipher.empty() && !cipher.onlyForced) addName(list, cipher.name);
  // With nothing forced this loop does not run. Otherwise the caller's order counts instead of the
  // table's: "aes256-ctr, aes128-cbc" gives "aes256-ctr,aes128-cbc", with the blanks trimmed. Rows
  // marked onlyForced get in by this way alone.
  for (std::string_view wanted = forceCipher; !wanted.empty();) {
    std::string_view name = nextName(wanted);
    while (name.starts_with(' ')) name.remove_prefix(1);
    while (name.ends_with(' ')) name.remove_suffix(1);
    // One unknown name empties the whole list instead of being passed over, so a typing error
    // cannot quietly lead to another cipher.
    if (!sshFindRow(sshCiphers(), name)) return {};
    addName(list, name);
  }
  return list;
}

// Our order decides: ours "aes128-ctr,aes256-ctr" against theirs "aes256-ctr,aes128-ctr" gives
// "aes128-ctr". The result is a view into `ours` and lives no longer than that text.
std::string_view sshCommonName(std::string_view ours, std::string_view theirs) {
  while (!ours.empty()) {
    const std::string_view name = nextName(ours);
    if (sshListHas(theirs, name)) return name;
  }
  return {};
}

bool sshListHas(std::string_view list, std::string_view name) {
  while (!list.empty())
    if (nextName(list) == name) return true;
  return false;
}

}  // namespace tolvane

/*
 * Translates between cipher names and ids, and finds a cipher's object identifier, key length and
 * IV length in one constant table. Names lose their hyphens, outer blanks and case before they are
 * compared. A name that is not recognised still yields an id, marked as unknown, which
 * checkCipherName can refuse later.
 */
#include "crypto/cipher/cipher_registry.h"

#include <algorithm>
#include <initializer_list>
#include <iterator>

#include "core/string/string_buffer.h"

namespace tolvane {

bool cryptAlgorithmName(int id, StringBuffer& out) {
  static constexpr const char* names[] = {nullptr, "pki", "aes",  "blowfish_old", "twofish", "none",  "blowfish",
                                          "des",   "rc2", "arc4", "pbes1",        "pbes2",   "chacha"};
  // The id itself is the index, so the order of the names must follow the ids. Entry 0 is null and
  // must not reach append.
  if (id <= 0 || id >= int(std::size(names))) return false;
  return out.append(names[id]);
}

// A name such as "aes-256-cbc", without its signs. The mode that it names must be the one in which all of ours start.
static bool isAesName(std::string_view name) {
  const auto drop = [&name](std::initializer_list<std::string_view> starts) {
    for (const std::string_view start : starts) {
      if (!name.starts_with(start)) continue;
      name.remove_prefix(start.size());
      return true;
    }
    return false;
  };
  if (!drop({"aes", "rijndael"})) return false;
  drop({"128", "192", "256"});
  drop({"cbc"});
  // Whatever is left names something else: "aes256cbc" is used up and passes, while "aes256gcm"
  // leaves "gcm" and fails.
  return name.empty();
}

NamedAlgorithm cryptAlgorithmIdFromName(const char* name) {
  StringBuffer text(name);
  text.removeChar('-');
  text.trimWhitespace();
  text.toLowerCase();
  const std::string_view s = text.getString();
  // A name that starts this way stays with ChaCha, but just two spellings count as known:
  // "chacha20-poly1305" gives the ChaCha id with false.
  if (s.starts_with("chacha")) return {kCipherChaCha, s == "chacha" || s == "chacha20"};
  if (s.find("rc4") != s.npos || s.find("arcfour") != s.npos) return kCipherArc4;
  static constexpr struct {
    std::string_view name;
    CipherId id;
  } names[] = {{"blowfish2", kCipherBlowfish},
               {"pbes1", kCipherPbes1},
               {"pbes2", kCipherPbes2},
               {"twofish", kCipherTwofish},
               {"des", kCipherDes},
               {"3des", kCipherDes},
               {"tripledes", kCipherDes},
               {"tdes", kCipherDes},
               {"rc2", kCipherRc2},
               {"pki", kCipherPki},
               {"none", kCipherNone},
               {"blowfish", kCipherRetiredBlowfish},
               {"blowfish_old", kCipherOldBlowfish}};
  // Whole names are compared, so "des" does not catch "3des". Note that "blowfish" and "blowfish2"
  // lead to different ids.
  for (const auto& entry : names)
    if (s == entry.name) return entry.id;
  return {kCipherAes, s.empty() || isAesName(s)};
}

bool checkCipherName(NamedAlgorithm cipher, LogBase& log) {
  StringBuffer meaning;
  return cipher.isKnown || (cryptAlgorithmName(cipher, meaning), cipher.checkIsKnown(meaning.getString(), log));
}

static constexpr CipherForm kForms[] = {
    {"2.16.840.1.101.3.4.1.2", kCipherAes, 16, 16, "AES128_CBC", "aes"},
    {"2.16.840.1.101.3.4.1.22", kCipherAes, 24, 16, "AES192_CBC", "aes"},
    {"2.16.840.1.101.3.4.1.42", kCipherAes, 32, 16, "AES256_CBC", "aes"},
    {"1.3.14.3.2.7", kCipherDes, 8, 8, "DES", "des"},
    {"1.2.840.113549.3.7", kCipherDes, 24, 8, "DES3_CBC", "3des"},
    {"1.2.840.113549.3.2", kCipherRc2, 0, 8, "RC2_CBC", "rc2"},
    {"1.2.840.113549.3.4", kCipherArc4, 0, 0, "ARC4", "arc4"},
};

template <class Predicate>
static const CipherForm* formThat(Predicate fits) {
  const CipherForm* const form = std::find_if(std::begin(kForms), std::end(kForms), fits);
  return form == std::end(kForms) ? nullptr : form;
}

const CipherForm* CipherForm::withOid(std::string_view oid) {
  return formThat([&](const CipherForm& form) { return oid == form.oid; });
}

const CipherForm* CipherForm::withKey(int cipherId, uint32_t keyBytes) {
  // DES with 8 bytes finds the single form and with 24 the triple one, while 16 finds nothing. RC2
  // matches at any length because its row holds 0.
  return formThat(
      [&](const CipherForm& form) { return form.id == cipherId && (form.keyBytes == 0 || form.keyBytes == keyBytes); });
}

}  // namespace tolvane

// What protects and accompanies a private key. The PFX files hold one plain key and come from `openssl pkcs12 -export`.
#include "pki/pkcs12/pkcs8.h"

#include <gtest/gtest.h>

#include <set>

#include "core/log/log_base.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/keys/key_cipher.h"
#include "crypto/keys/pem_keys.h"
#include "crypto/rsa/rsa.h"
#include "crypto/secret.h"
#include "pki/asn1/asn1.h"
#include "pki/asn1/der_reader.h"
#include "pki/certs.h"
#include "pki/pkcs12/pkcs12.h"
#include "pki/pkcs12/unshrouded_key.h"

namespace tolvane {
namespace {

LogNull quiet;
const XString kPassword("secret"), kWrong("wrong");

std::string fromHex(const char* hex) {
  DataBuffer bytes;
  bytes.appendEncoded(hex, "hex").anyway();
  return std::string(bytes.view());
}

std::string der(char tag, const std::string& content) {
  const std::string length = content.size() < 128
                                 ? std::string(1, char(content.size()))
                                 : std::string{'\x82', char(content.size() >> 8), char(content.size())};
  return tag + length + content;
}

// The item at the end of a path of positions. The content of an OCTET STRING counts as items too.
DerItem itemAt(std::string_view bytes, std::initializer_list<int> path) {
  DerItem item;
  for (const int position : path) {
    DerReader reader(bytes);
    for (int i = 0; i <= position; i++) EXPECT_TRUE(reader.next(item));
    bytes = item.content;
  }
  return item;
}

std::string pfx(const std::string& hash) {
  DataBuffer bytes;
  EXPECT_TRUE(bytes.loadFileUtf8((TEST_DATA "/pki/key_" + hash + ".p12").c_str(), nullptr));
  return std::string(bytes.view());
}
DerItem keyBagOf(const std::string& file) { return itemAt(file, {0, 1, 1, 0, 0, 0, 1, 0, 0, 0}); }
std::string plainKey() { return std::string(itemAt(keyBagOf(pfx("sha1")).content, {1, 0}).whole); }

bool loadsAs(const std::string& expected, const DataBuffer& bytes, const XString& password) {
  _qxPublicKey key, other;
  DataBuffer a, b;
  return key.loadAnyDerPw(bytes, password, quiet) && other.loadAnyDer(SecretBytes(expected), quiet) &&
         key.toPrivKeyDer(false, a, quiet) && other.toPrivKeyDer(false, b, quiet) && a.equals(b);
}

bool macFits(const std::string& file, const XString& text) {
  PbePassword password{text};
  return Pkcs12Crypto::verifyHmacIntegrity(SecretBytes(file), password, quiet);
}

TEST(Pkcs12Mac, CoversTheContentWhateverFollowsIt) {
  for (const char* hash : {"sha1", "sha512"}) {
    std::string file = pfx(hash);
    EXPECT_TRUE(macFits(file, kPassword));
    EXPECT_FALSE(macFits(file, kWrong));
    const std::string parts(itemAt(file, {0}).content), mac(itemAt(file, {0, 2}).whole);
    EXPECT_FALSE(macFits(der(0x30, parts + der(5, "")), kWrong)) << "a fourth part";
    EXPECT_TRUE(macFits(der(0x30, parts.substr(0, parts.size() - mac.size())), kWrong)) << "no MAC";
    file[100] ^= 1;
    EXPECT_FALSE(macFits(file, kPassword));
  }
}

TEST(Pkcs12Mac, TellsWhichFormOfThePasswordFits) {
  const XString empty, longText("a password of more than thirty-one characters");
  for (const PbePassword& written : {PbePassword{empty}, PbePassword{empty, PbePassword::kNull}, PbePassword{longText},
                                     PbePassword{longText, PbePassword::kCut}}) {
    DataBuffer mac;
    ASSERT_TRUE(Pkcs12Crypto::computeMac(written, 1, "salt", 1, "ab", mac, quiet));
    const std::string pieces = fromHex("24800401610401620000");  // as BER has them
    const std::string digestInfo = der(0x30, fromHex("300706052B0E03021A") + der(4, std::string(mac.view())));
    const std::string file = der(
        0x30, der(2, "\3") + der(0x30, der(6, "\1") + der('\xA0', pieces)) + der(0x30, digestInfo + der(4, "salt")));
    PbePassword read{written.text};
    EXPECT_TRUE(Pkcs12Crypto::verifyHmacIntegrity(SecretBytes(file), read, quiet));
    EXPECT_EQ(read.form, written.form);

    DataBuffer cipherText, key;
    const std::string oid = fromHex("2A864886F70D010C0103");
    ASSERT_TRUE(Pkcs12Crypto::encryptPkcs12(written, *pkcs12CipherFor(oid), "salt", 2, SecretBytes(plainKey()),
                                            cipherText, quiet));
    writeEncryptedPkcs8(der(0x30, der(6, oid) + der(0x30, der(4, "salt") + der(2, "\2"))), cipherText, key);
    EXPECT_TRUE(loadsAs(plainKey(), key, written.text));
  }
}

TEST(Pkcs8, FailPointsNameWhatIsWrong) {
  const std::string salt = der(4, "saltsalt"), count = der(2, "\1"), iv = der(4, std::string(16, 'v'));
  const auto pbes2 = [](const std::string& pbkdf2, const std::string& cipher) {
    return fromHex("06092A864886F70D01050D") +
           der(0x30, der(0x30, fromHex("06092A864886F70D01050C") + der(0x30, pbkdf2)) + der(0x30, cipher));
  };
  const std::string aes = fromHex("060960864801650304012A"), tripleDes = fromHex("060A2A864886F70D010C0103");
  const std::pair<std::string, int> cases[] = {
      {"", 5},
      {fromHex("06022A03"), 48},
      {tripleDes, 49},
      {tripleDes + der(0x30, salt + fromHex("02047FFFFFFF")), 57},
      {pbes2(salt + fromHex("02047FFFFFFF"), aes + iv), 29},
      {pbes2(salt + count + fromHex("02047FFFFFFF"), aes + iv), 30},
      {pbes2(salt + count + fromHex("300A06082A864886F70D0206"), aes + iv), 20},  // HMAC-MD5
      {pbes2(count + count, aes + iv), 25},
      {pbes2(salt + count, aes), 2},
      {pbes2(salt + count, fromHex("06082A864886F70D0309") + iv), 44},
      {pbes2(salt + count, aes + iv), 46},
  };
  for (const auto& [algorithm, expected] : cases) {
    _qxPublicKey key;
    int failPoint;
    const std::string file = der(0x30, der(0x30, algorithm) + der(4, std::string(32, 'x')));
    EXPECT_FALSE(pkcs8AsnToKey(*DecodedAsn(file, quiet), {kPassword}, key, failPoint, quiet));
    EXPECT_EQ(failPoint, expected);
  }
}

TEST(Pkcs8, WhatWeProtectWeCanRead) {
  _qxPublicKey key;
  ASSERT_TRUE(key.loadAnyDer(SecretBytes(plainKey()), quiet));
  DataBuffer jks, rc2;
  ASSERT_TRUE(key.toJksProtectedKey(kPassword, jks, quiet));
  ASSERT_TRUE(encapsulatePbes2(SecretBytes(plainKey()), kPassword, {kCipherRc2, 128, 64, "8 bytes!", "saltsalt", 300},
                               rc2, quiet));
  for (const DataBuffer* bytes : {&jks, &rc2}) {
    EXPECT_TRUE(loadsAs(plainKey(), *bytes, kPassword));
    EXPECT_FALSE(loadsAs(plainKey(), *bytes, kWrong));
  }

  _qxPublicKey rsa, again;
  ASSERT_TRUE(rsa.createKeyOfType(_qxPublicKey::kRsa) && Rsa2::generateKey(64, 65537, *rsa.getRsaKey(), quiet));
  XString pem;
  ASSERT_TRUE(rsa.toPrivateKeyEncryptedPem(true, kPassword, kCipherAes, 128, 16, pem.getUtf8Sb_rw(), quiet));
  EXPECT_TRUE(
      pem.view().starts_with("-----BEGIN RSA PRIVATE KEY-----\r\nProc-Type: 4,ENCRYPTED\r\nDEK-Info: DES-EDE3-CBC,"));
  ASSERT_TRUE(again.loadPem2(true, kPassword, pem, quiet));
  EXPECT_EQ(mp_int::compare(again.getRsaKey()->qInv, rsa.getRsaKey()->qInv), 0);
}

TEST(Pkcs12, AKeyGoesToTheCertificateThatItFitsAlthoughOneBeforeItHasItsId) {
  auto key = std::make_unique<UnshroudedKey2>();
  DataBuffer pem, file;
  ASSERT_TRUE(pem.loadFileUtf8(TEST_DATA "/pki/certs/server.key", nullptr));
  ASSERT_TRUE(key->key.loadPem(true, XString(std::string(pem.view()).c_str()), quiet) && key->makeLocalKeyId(quiet));
  Pkcs12 original, loaded;
  for (const char* const name : {"server", "client"}) original.mergeAdditionalCerts(*key, {testCert(name)}, quiet);
  original.addPrivateKey(std::move(key), quiet);
  ASSERT_TRUE(original.pkcs12ToDb(kPassword, file, quiet) && loaded.pkcs12FromDb(file, kPassword, quiet));
  ASSERT_EQ(loaded.numCerts(), 2);
  for (const Ref<Certificate>& cert : loaded.certs())
    EXPECT_EQ(cert->hasPrivateKey(), cert->x509().der() == testCert("server")->x509().der());
}

TEST(BagAttributes, GoFromABagThroughTextIntoABag) {
  const std::string file = pfx("sha1");
  UnshroudedKey2 read;
  read.bagAttrs.getSafeBagAttributes(keyBagOf(file), quiet);
  read.bagAttrs.setBagAttribute(" LOCALKEYID", "01 02 0a", quiet);
  read.bagAttrs.setBagAttribute("1.2.3.4", "0A 0B", quiet);
  EXPECT_FALSE(read.bagAttrs.setBagAttribute("unknown", "1", quiet));
  ASSERT_TRUE(read.key.loadAnyDer(SecretBytes(plainKey()), quiet));
  ASSERT_TRUE(read.key.setKeyAttributes("Key Attributes\n  X509v3 Key Usage: 10 \nsubject=/CN=a:b\n-----", quiet));
  const auto textOf = [](const UnshroudedKey2& entry) {
    StringBuffer text;
    entry.bagAttrs.exportPemBagAttributes(text, quiet);
    EXPECT_TRUE(entry.key.keyAttributesText(text, quiet) && entry.key.toPrivateKeyPem(false, text, quiet));
    return std::string(text.view());
  };
  const std::string text = textOf(read);
  EXPECT_EQ(text.substr(0, text.find("-----")),
            "Bag Attributes\r\n    localKeyID: 01 02 0A\r\n    friendlyName: Schlüssel\r\n"
            "    Microsoft Local Key set: <No Values>\r\n    Microsoft CSP Name: A Provider\r\n    1.2.3.4: 0A 0B\r\n"
            "Key Attributes\r\n    X509v3 Key Usage: 10\r\n");

  PemBlock block;
  UnshroudedKey2 again;
  int64_t roundsLeft = kMostIterations;
  ASSERT_TRUE(PemScanner(text).next(block) && loadPemKey(block, XString(), roundsLeft, again.key, quiet));
  ASSERT_TRUE(again.bagAttrs.setBagAttributes(std::string(block.bagAttributes).c_str(), quiet));
  const DecodedAsn set(der(0x31, ""), quiet);
  DataBuffer encoded;
  ASSERT_TRUE(again.bagAttrs.addSafeBagAttrsToAsn(*set, quiet) && set->EncodeToDer(encoded, false, quiet));
  const std::string bag = der(0x30, der(6, "\1") + der(5, "") + std::string(encoded.view()));
  again.bagAttrs.getSafeBagAttributes(itemAt(bag, {0}), quiet);
  EXPECT_EQ(textOf(again), text);

  again.bagAttrs.friendlyName.setString("x\r\n-----BEGIN CERTIFICATE-----");
  const std::string hostile = textOf(again);
  ASSERT_TRUE(PemScanner(hostile).next(block));
  EXPECT_EQ(block.label, "PRIVATE KEY");
}

TEST(Rsa, WrongPaddingOfASessionKeyGivesAMadeUpOneThatStaysTheSame) {
  rsa_key key;
  DataBuffer der;
  ASSERT_TRUE(Rsa2::generateKey(64, 65537, key, quiet) && key.toRsaPkcs8PrivateKeyDer(der, quiet));
  const auto decrypted = [&](std::string_view cipherText) {
    DataBuffer message;
    EXPECT_TRUE(Rsa2::decryptWithKeyDer(der, false, 1, 1, nullptr, 0, SecretBytes(cipherText), message, quiet));
    return std::string(message.view());
  };
  std::set<size_t> lengths;
  for (char filling = 1; filling < 100; filling++) {
    const std::string number(63, filling);
    EXPECT_EQ(decrypted(number), decrypted('\0' + number));
    lengths.insert(decrypted(number).size());
  }
  EXPECT_GT(lengths.size(), 20u);
  EXPECT_TRUE(*lengths.begin() >= 1 && *lengths.rbegin() <= 64 - 11);
}

TEST(Rsa, DecryptsWithKeysInDer) {
  rsa_key key;
  DataBuffer der;
  ASSERT_TRUE(Rsa2::generateKey(64, 65537, key, quiet) && key.toRsaPkcs8PrivateKeyDer(der, quiet));
  for (const bool oaep : {false, true}) {
    DataBuffer cipherText, plainText;
    ASSERT_TRUE(Rsa2::encrypt("content key", 11, nullptr, 0, 1, 1, oaep ? Rsa2::kOaep : Rsa2::kPkcs1, key, 0, true,
                              cipherText, quiet));
    ASSERT_TRUE(Rsa2::decryptWithKeyDer(der, oaep, 1, 1, nullptr, 0, cipherText, plainText, quiet));
    EXPECT_EQ(plainText.view(), "content key");
  }
}

TEST(PrivateKey, MatchesItsOwnPublicKeyOnly) {
  ClsPrivateKey key;
  ASSERT_TRUE(key.loadAnyDer(SecretBytes(plainKey()), quiet));
  _qxPublicKey own, other;
  DataBuffer ownDer, otherDer;
  ASSERT_TRUE(key.copyKeyTo(own, quiet) && own.toPubKeyDer(false, ownDer, quiet));
  ASSERT_TRUE(other.loadAnyDerPw(SecretBytes(std::string(32, 1)), XString(), quiet) &&
              other.toPubKeyDer(true, otherDer, quiet));
  EXPECT_TRUE(key.matchesPubKey(ownDer, quiet));
  EXPECT_FALSE(key.matchesPubKey(otherDer, quiet));
}

}  // namespace
}  // namespace tolvane

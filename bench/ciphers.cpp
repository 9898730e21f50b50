// Ciphers beside OpenSSL: long runs under one key, and whole authenticated messages as a connection sends them.
#include <string>

#include "bench.h"
#include "core/log/log_base.h"
#include "crypto/cipher/factory.h"
#include "crypto/cipher/gcm.h"

using namespace tolvane;

struct EVP_CIPHER;
struct EVP_CIPHER_CTX;

static const char* const kLib = "libcrypto.so.3";
static const auto providerLoad = bench::peer<void*(void*, const char*)>(kLib, "OSSL_PROVIDER_load");
static const auto cipherFetch = bench::peer<EVP_CIPHER*(void*, const char*, const char*)>(kLib, "EVP_CIPHER_fetch");
static const auto ctxNew = bench::peer<EVP_CIPHER_CTX*()>(kLib, "EVP_CIPHER_CTX_new");
static const auto cipherInit =
    bench::peer<int(EVP_CIPHER_CTX*, const EVP_CIPHER*, void*, const uint8_t*, const uint8_t*, int)>(
        kLib, "EVP_CipherInit_ex");
static const auto cipherUpdate =
    bench::peer<int(EVP_CIPHER_CTX*, uint8_t*, int*, const uint8_t*, int)>(kLib, "EVP_CipherUpdate");
static const auto cipherFinal = bench::peer<int(EVP_CIPHER_CTX*, uint8_t*, int*)>(kLib, "EVP_CipherFinal_ex");
static const auto ctxControl = bench::peer<int(EVP_CIPHER_CTX*, int, int, void*)>(kLib, "EVP_CIPHER_CTX_ctrl");
static const auto setPadding = bench::peer<int(EVP_CIPHER_CTX*, int)>(kLib, "EVP_CIPHER_CTX_set_padding");

static const uint8_t kKey[64] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24};
static uint8_t iv[16], data[1 << 16], other[1 << 16];
static LogNull noLog;

constexpr int kRunSize = 16384;

static void compareRuns(const std::string& label, int id, uint32_t mode, int keyBytes, bool encrypting, auto theirs) {
  const auto cipher = createNewCrypt(id);
  _qxSymSettings settings;
  settings.m_cipherMode = mode;
  settings.m_keyLength = 8 * keyBytes;
  settings.m_rc2EffectiveKeyLength = uint32_t(8 * keyBytes);
  settings.m_secretKey.append(kKey, size_t(keyBytes));
  settings.setIVBytes(iv, 16);
  _qxCryptContext context;
  cipher->initCrypt(encrypting, settings, &context, noLog);
  context.loadInitialIv(cipher->m_blockSize, settings);
  const auto crypt = encrypting ? &_qxCrypt::encryptBytes : &_qxCrypt::decryptBytes;
  bench::compare(
      label.c_str(), kRunSize, [&] { (*cipher.*crypt)(&context, settings, data, kRunSize, data, noLog); }, theirs);
}

static void run(const std::string& name, int id, uint32_t mode, int keyBytes, bool encrypting) {
  EVP_CIPHER_CTX* theirs = ctxNew();
  cipherInit(theirs, cipherFetch(nullptr, name.c_str(), nullptr), nullptr, kKey, iv, encrypting);
  setPadding(theirs, 0);
  int n;
  compareRuns(name + (encrypting ? "" : ", back") + " / OpenSSL", id, mode, keyBytes, encrypting,
              [&] { cipherUpdate(theirs, other, &n, other, kRunSize); });
}

// OpenSSL has no Twofish.
static void twofish() {
  constexpr char kGcrypt[] = "libgcrypt.so.20";
  constexpr int kTwofish = 10, kCbc = 3;
  void* theirs;
  bench::peer<const char*(const char*)>(kGcrypt, "gcry_check_version")(nullptr);
  bench::peer<int(void**, int, int, unsigned)>(kGcrypt, "gcry_cipher_open")(&theirs, kTwofish, kCbc, 0);
  bench::peer<int(void*, const void*, size_t)>(kGcrypt, "gcry_cipher_setkey")(theirs, kKey, 32);
  const auto encrypt = bench::peer<int(void*, void*, size_t, const void*, size_t)>(kGcrypt, "gcry_cipher_encrypt");
  compareRuns("Twofish-CBC / libgcrypt", kCipherTwofish, kModeCbc, 32, true,
              [&] { encrypt(theirs, other, kRunSize, nullptr, 0); });
}

// A message with 13 bytes of additional data, as TLS has them, and a new IV for each.
static void messages(const char* name, int id, uint32_t mode, int keyBytes, std::initializer_list<int> sizes) {
  const auto cipher = createNewCrypt(id);
  _qxSymSettings settings;
  settings.m_cipherMode = mode;
  settings.m_keyLength = 8 * keyBytes;
  settings.m_secretKey.append(kKey, size_t(keyBytes));
  settings.m_aad.append(kKey, 13);
  settings.setIVBytes(iv, 12);
  _qxCryptContext context;
  cipher->initCrypt(true, settings, &context, noLog);
  EVP_CIPHER_CTX* theirs = ctxNew();
  cipherInit(theirs, cipherFetch(nullptr, name, nullptr), nullptr, kKey, iv, 1);
  for (int size : sizes) {
    char label[64];
    snprintf(label, sizeof label, "%s, %d %s / OpenSSL", name, size < 1024 ? size : size / 1024,
             size < 1024 ? "B" : "KB");
    int n;
    uint8_t tag[16];
    bench::compare(
        label, size,
        [&] {
          ++iv[0];
          settings.setIVBytes(iv, 12);
          if (mode == kModeGcm) {
            gcm_encrypt_setup(*cipher, context, settings, noLog);
            cipher->encryptBytes(&context, settings, data, size_t(size), data, noLog);
            gcm_encrypt_finalize(*cipher, context, settings, noLog);
          } else {
            cipher->initCrypt(true, settings, &context, noLog);
            cipher->aead_encrypt_setup(context, settings, noLog);
            cipher->encryptBytes(&context, settings, data, size_t(size), data, noLog);
            cipher->aead_encrypt_finalize(context, settings, noLog);
          }
        },
        [&] {
          ++iv[0];
          cipherInit(theirs, nullptr, nullptr, nullptr, iv, 1);
          cipherUpdate(theirs, nullptr, &n, kKey, 13);
          cipherUpdate(theirs, other, &n, other, size);
          cipherFinal(theirs, other, &n);
          ctxControl(theirs, 0x10, 16, tag);  // EVP_CTRL_AEAD_GET_TAG
        });
  }
}

int main() {
  providerLoad(nullptr, "default");
  providerLoad(nullptr, "legacy");
  messages("AES-128-GCM", kCipherAes, kModeGcm, 16, {16, 256, 16384});
  messages("AES-256-GCM", kCipherAes, kModeGcm, 32, {16, 16384});
  messages("ChaCha20-Poly1305", kCipherChaCha, kModeAead, 32, {64, 1024, 16384});
  run("AES-128-CBC", kCipherAes, kModeCbc, 16, true);
  run("AES-128-CBC", kCipherAes, kModeCbc, 16, false);
  run("AES-128-CTR", kCipherAes, kModeCtr, 16, true);
  run("AES-128-CFB", kCipherAes, kModeCfb, 16, true);
  run("AES-128-OFB", kCipherAes, kModeOfb, 16, true);
  run("ChaCha20", kCipherChaCha, kModeCbc, 32, true);
  run("DES-EDE3-CBC", kCipherDes, kModeCbc, 24, true);
  run("BF-CBC", kCipherBlowfish, kModeCbc, 16, true);
  run("RC2-CBC", kCipherRc2, kModeCbc, 16, true);
  run("RC4", kCipherArc4, kModeCbc, 16, true);
  twofish();
}

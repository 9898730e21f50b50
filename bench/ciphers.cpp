// Ciphers beside OpenSSL: long runs under one key, and whole authenticated messages as a connection sends them.
#include <sys/wait.h>
#include <unistd.h>

#include <string>

#include "bench.h"
#include "core/bytes/cpu.h"
#include "core/log/log_base.h"
#include "crypto/cipher/chacha_poly1305.h"
#include "crypto/cipher/factory.h"
#include "crypto/cipher/gcm.h"

using namespace tolvane;

struct EVP_CIPHER;
struct EVP_CIPHER_CTX;

static const char* const kLib = "libcrypto.so.3";
// These pointers are filled before main begins, in a restarted copy of the program too, and a
// missing library or function ends the program there.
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

// The first 24 bytes all differ, which gives DES-EDE3 three different keys. The first 13 also
// serve as additional data in packets.
static const uint8_t kKey[64] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24};
// A packet's tag goes right behind it in data, which takes at most 16384 + 16 of the 65536 bytes.
static uint8_t iv[16], data[1 << 16], other[1 << 16];
static LogNull noLog;

constexpr int kRunSize = 16384;

// Sets up our cipher once, outside the timing, so that the row shows the bulk speed without the
// key setup. The caller gives the peer's side ready to run. Key lengths are in bits here: 16 bytes
// become 128.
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
  // With padding on, a decrypting update would hold back the last block until the final call,
  // which is not made here.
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
  // libgcrypt wants this call before others, as it initializes the library.
  bench::peer<const char*(const char*)>(kGcrypt, "gcry_check_version")(nullptr);
  bench::peer<int(void**, int, int, unsigned)>(kGcrypt, "gcry_cipher_open")(&theirs, kTwofish, kCbc, 0);
  bench::peer<int(void*, const void*, size_t)>(kGcrypt, "gcry_cipher_setkey")(theirs, kKey, 32);
  const auto encrypt = bench::peer<int(void*, void*, size_t, const void*, size_t)>(kGcrypt, "gcry_cipher_encrypt");
  compareRuns("Twofish-CBC / libgcrypt", kCipherTwofish, kModeCbc, 32, true,
              [&] { encrypt(theirs, other, kRunSize, nullptr, 0); });
}

// Another library, which many machines lack, takes a packet in one call.
struct OneCall {
  // Leaves context null when the library or one of the three functions is missing, and packets
  // then skips its rows.
  explicit OneCall(const char* method, int keyBytes) {
    void* handle = dlopen("/usr/lib/x86_64-linux-gnu/android/libcrypto.so.0", RTLD_NOW | RTLD_LOCAL);
    if (!handle) return;
    const auto algorithm = reinterpret_cast<const void* (*)()>(dlsym(handle, method));
    const auto make =
        reinterpret_cast<void* (*)(const void*, const uint8_t*, size_t, size_t)>(dlsym(handle, "EVP_AEAD_CTX_new"));
    seal = reinterpret_cast<Seal*>(dlsym(handle, "EVP_AEAD_CTX_seal"));
    if (algorithm && make && seal) context = make(algorithm(), kKey, size_t(keyBytes), 16);
  }
  using Seal = int(void*, uint8_t*, size_t*, size_t, const uint8_t*, size_t, const uint8_t*, size_t, const uint8_t*,
                   size_t);
  Seal* seal = nullptr;
  void* context = nullptr;
};

// Packets with 13 bytes of additional data, as TLS has them, and a new IV for each.
static void packets(const std::string& name, bool isGcm, int keyBytes, const char* otherName, const char* note) {
  // With ChaCha20 this AES object plays no part, since chachaSeal takes kKey itself.
  const auto cipher = createNewCrypt(kCipherAes);
  _qxSymSettings settings;
  settings.m_keyLength = 8 * keyBytes;
  settings.m_secretKey.append(kKey, size_t(keyBytes));
  cipher->initCrypt(true, settings, nullptr, noLog);
  EVP_CIPHER_CTX* theirs = ctxNew();
  // The key is set up once here. Later calls pass null for cipher and key and so change only the
  // IV.
  cipherInit(theirs, cipherFetch(nullptr, name.c_str(), nullptr), nullptr, kKey, iv, 1);
  const OneCall another(otherName, keyBytes);
  for (const int size : {64, 1400, 16384}) {
    const auto ours = [&] {
      ++iv[0];
      if (isGcm)
        gcmSeal(*cipher, iv, kKey, 13, data, data, size_t(size), data + size);
      else
        chachaSeal(kKey, iv, kKey, 13, data, data, size_t(size), data + size);
    };
    const std::string label = name + ", " + std::to_string(size) + " B" + note + " / ";
    int n;
    uint8_t tag[16];
    bench::compare((label + "OpenSSL").c_str(), size, ours, [&] {
      // OpenSSL needs these steps in this order: IV, additional data with a null output, message,
      // final call. The tag can be fetched only after the final call, which writes no bytes in
      // these modes, so that other keeps its content.
      ++iv[0];
      cipherInit(theirs, nullptr, nullptr, nullptr, iv, 1);
      cipherUpdate(theirs, nullptr, &n, kKey, 13);
      cipherUpdate(theirs, other, &n, other, size);
      cipherFinal(theirs, other, &n);
      ctxControl(theirs, 0x10, 16, tag);  // EVP_CTRL_AEAD_GET_TAG
    });
    if (!another.context) continue;
    bench::compare((label + "BoringSSL").c_str(), size, ours, [&] {
      ++iv[0];
      size_t length;
      // Writes the message and the 16 bytes of the tag behind it into other, and takes 12 of the
      // 16 bytes of iv.
      another.seal(another.context, other, &length, sizeof other, iv, 12, other, size_t(size), kKey, 13);
    });
  }
}

static void allPackets(const char* note) {
  packets("AES-128-GCM", true, 16, "EVP_aead_aes_128_gcm", note);
  packets("AES-256-GCM", true, 32, "EVP_aead_aes_256_gcm", note);
  packets("ChaCha20-Poly1305", false, 32, "EVP_aead_chacha20_poly1305", note);
}

// Both sides as on an older processor: without 512-bit registers, and also without AES on 256 bits. OpenSSL reads its
// variable when it is loaded, so that this program starts anew.
static const struct {
  const char* note;
  // A row is run if the processor has what needed names, and the bits in missing are then taken
  // from our side. theirMask does the like for OpenSSL.
  uint32_t needed, missing;
  const char* theirMask;
} kOlder[] = {
    {", VAES", kCpuAvx512, kCpuAvx512 | kCpuAvx512Ifma, ":~0xd0230000"},
    {", AVX2", kCpuVaes, kCpuAvx512 | kCpuAvx512Ifma | kCpuVaes | kCpuVpclmul, ":~0x600d0230000"},
};

int main(int argc, char** argv) {
  // An argument means that this is the restarted copy: it prints the packet rows for one entry of
  // kOlder and ends.
  if (argc > 1) {
    const auto& older = kOlder[atoi(argv[1])];
    const CpuMask mask(~older.missing);
    allPackets(older.note);
    return 0;
  }
  for (const char* index : {"0", "1"}) {
    const auto& older = kOlder[atoi(index)];
    if (!cpuHas(older.needed)) continue;
    if (fork() == 0) {
      // The variable must be in place before libcrypto is loaded, which happens before main, so
      // the child sets it and then starts the same program again.
      setenv("OPENSSL_ia32cap", older.theirMask, 1);
      execl("/proc/self/exe", argv[0], index, nullptr);
      // Reached only if execl fails. It skips the exit handlers and leaves output buffers copied
      // from the parent unwritten.
      _exit(1);
    }
    wait(nullptr);
  }
  // Loading any provider by name turns off the automatic loading of the default one, so both are
  // named. Blowfish, RC2 and RC4 are in the legacy one.
  providerLoad(nullptr, "default");
  providerLoad(nullptr, "legacy");
  allPackets("");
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

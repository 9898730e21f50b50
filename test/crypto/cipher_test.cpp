/*
 * Checks the ciphers against the vectors of ciphers.txt, and the fast forms for certain processors
 * against the plain one. A CpuMask is held for a scope, and ciphers are made after it so that
 * their setup runs under it too. encryptAll and decryptAll take whole messages, while inPieces and
 * the encryptBytes calls keep the state between steps in a _qxCryptContext. Further tests cover
 * altered messages, padding, names and settings that must be refused.
 */
#include "core/log/log_base.h"
#include "core/string/string_buffer.h"
#include "crypto/cipher/chacha_poly1305.h"
#include "crypto/cipher/cipher_registry.h"
#include "crypto/cipher/factory.h"
#include "crypto/cipher/gcm.h"
#include "crypto/hash/hash_registry.h"
#include "processors.h"
#include "vectors.h"

using namespace tolvane;

namespace {

// The processors that the ciphers tell apart: without AES instructions, with them, with wide ones.

Bytes bytesOf(const std::string& field) { return field[0] == '[' ? message(field) : unhex(field); }
void set(DataBuffer& buffer, const Bytes& bytes) {
  buffer.clear();
  buffer.append(bytes.data(), bytes.size());
}
std::string textOf(const DataBuffer& buffer) { return hex(buffer.getData(), buffer.getSize()); }

struct Vector {
  // A row holds algorithm, mode, key, IV, text and result, then pairs of a name and a value.
  explicit Vector(const std::vector<std::string>& row) : name(row[0] + " " + row[1] + " " + row[2] + " " + row[4]) {
    // The place in this list is the number of the mode, so the empty entry keeps ofb at 5 and gcm
    // at 6.
    const std::string modes[] = {"cbc", "ecb", "cfb", "ctr", "", "ofb", "gcm", "aead"};
    id = cryptAlgorithmIdFromName(row[0].c_str());
    settings.m_cipherMode = uint32_t(std::find(std::begin(modes), std::end(modes), row[1]) - modes);
    set(settings.m_secretKey, bytesOf(row[2]));
    settings.setKeyLength(int(settings.m_secretKey.getSize() * 8), id);
    if (!row[3].empty()) {
      const Bytes iv = bytesOf(row[3]);
      settings.setIVBytes(iv.data(), uint32_t(iv.size()));
    }
    set(text, bytesOf(row[4]));
    result = row[5];
    for (size_t i = 6; i + 1 < row.size(); i += 2) {
      if (row[i] == "padding") settings.m_paddingScheme = std::stoi(row[i + 1]);
      if (row[i] == "effective") settings.m_rc2EffectiveKeyLength = uint32_t(std::stoul(row[i + 1]));
      if (row[i] == "count") settings.m_initialCount = uint32_t(std::stoul(row[i + 1]));
      if (row[i] == "aad") set(settings.m_aad, bytesOf(row[i + 1]));
      if (row[i] == "tag") tag = row[i + 1];
    }
  }

  bool fits(const DataBuffer& output) const {
    // rfind from position 0 only asks whether the result starts with the prefix. If so, the rest
    // is the digest of the output, else the result is the output itself in hex.
    if (result.rfind("sha256 ", 0) != 0) return textOf(output) == result;
    uint8_t digest[32];
    hashBytes(output.getData(), output.getSize(), 7, digest);
    return hex(digest, 32) == result.substr(7);
  }

  std::string name, result, tag;
  int id;
  _qxSymSettings settings;
  DataBuffer text;
};

LogNull noLog;

struct ErrorLog : LogBase {  // everything that was logged, in one text
  bool LogError(const char* text) override { return add(text); }
  bool LogData(const char*, const char* value) override { return add(value); }
  bool add(const char* text) {
    all += text;
    all += '\n';
    return true;
  }
  std::string all;
};

// A message in pieces of one size, as a caller passes it who keeps the state between calls.
bool inPieces(_qxCrypt& cipher, bool encrypting, _qxSymSettings& settings, const DataBuffer& input, size_t piece,
              DataBuffer& output) {
  // Holds what one chunk leaves for the next, so it lives for the whole message.
  _qxCryptContext context;
  if (!cipher.initCrypt(encrypting, settings, &context, noLog)) return false;
  // The IV has to be in the context before the first chunk, which chains or counts from it.
  context.loadInitialIv(cipher.m_blockSize, settings);
  const size_t size = input.getSize();
  // at == 0 lets an empty message make its one, final call. With 30 bytes and pieces of 15, the
  // second piece reaches 30 and is final, and no empty one follows.
  for (size_t at = 0; at == 0 || at < size; at += piece) {
    DataBuffer part;
    part.append(input.getData() + at, std::min(piece, size - at));
    const bool isFinal = at + piece >= size;
    if (!(encrypting ? cipher.encryptChunk(context, settings, isFinal, part, output, noLog)
                     : cipher.decryptChunk(context, settings, isFinal, part, output, noLog)))
      return false;
  }
  return true;
}

}  // namespace

TEST(Cipher, VectorsWhole) {
  for (uint32_t allowed : kProcessors) {
    CpuMask mask(allowed);
    for (const auto& row : readVectors("ciphers.txt")) {
      // Built anew for each round, since encryption writes the tag into the settings, where the
      // decryption below finds it.
      Vector v(row);
      const auto cipher = createNewCrypt(v.id);
      DataBuffer encrypted, decrypted;
      ASSERT_TRUE(cipher->encryptAll(v.settings, v.text, encrypted, noLog)) << v.name;
      ASSERT_TRUE(v.fits(encrypted)) << v.name << ": " << textOf(encrypted).substr(0, 200);
      EXPECT_EQ(textOf(v.settings.m_authTag), v.tag) << v.name;
      ASSERT_TRUE(cipher->decryptAll(v.settings, encrypted, decrypted, noLog)) << v.name;
      ASSERT_TRUE(decrypted.equals(v.text)) << v.name;
    }
  }
}

TEST(Cipher, VectorsInPieces) {
  for (const auto& row : readVectors("ciphers.txt")) {
    // 1, 15 and 17 do not fit blocks of 16 bytes, so bytes have to wait between calls; 64 fits
    // them.
    for (size_t piece : {1, 15, 17, 64, 333}) {
      Vector v(row);
      const auto cipher = createNewCrypt(v.id);
      DataBuffer encrypted, decrypted, tag;
      ASSERT_TRUE(inPieces(*cipher, true, v.settings, v.text, piece, encrypted)) << v.name;
      if (v.settings.m_cipherMode == kModeAead) {  // the tag follows
        ASSERT_TRUE(inPieces(*cipher, false, v.settings, encrypted, piece, decrypted)) << v.name << " by " << piece;
        EXPECT_TRUE(decrypted.equals(v.text)) << v.name;
        decrypted.clear();
        // Takes the tag off the data, and the text must come out without it there as well.
        encrypted.shorten(16);
      }
      ASSERT_TRUE(v.fits(encrypted)) << v.name << " by " << piece;
      ASSERT_TRUE(inPieces(*cipher, false, v.settings, encrypted, piece, decrypted)) << v.name;
      ASSERT_TRUE(decrypted.equals(v.text)) << v.name << " by " << piece;
    }
  }
}

// The fast forms work on many blocks at a time: every number of blocks must come out as in the plain form, in place
// (here encryption) or not, also when a call goes on in the middle of a block.
TEST(Cipher, FormsAgreeForEveryLength) {
  const Bytes text = message("[1500]");
  // Encrypts length bytes in place in two calls, then decrypts them in one call into another
  // buffer. Returns the encrypted bytes, and the tag in hex through its last argument.
  const auto run = [&](uint32_t mode, int id, size_t length, std::string& tag) {
    const auto cipher = createNewCrypt(id);
    _qxSymSettings settings;
    settings.m_cipherMode = mode;
    set(settings.m_secretKey, message("[32]"));
    settings.setIV(settings.m_secretKey);
    _qxCryptContext context;
    EXPECT_TRUE(cipher->initCrypt(true, settings, &context, noLog));
    context.loadInitialIv(cipher->m_blockSize, settings);
    // encryptBytes neither starts nor ends an authenticated message, so the setup goes before the
    // first call, and the finalize, which yields the tag, after the last.
    if (mode == kModeGcm) gcm_encrypt_setup(*cipher, context, settings, noLog);
    if (mode == kModeAead) cipher->aead_encrypt_setup(context, settings, noLog);
    Bytes data(text.begin(), text.begin() + long(length));
    // CTR and GCM are split anywhere, even inside a block: 100 bytes give 33. The others are split
    // at a multiple of 64: 1500 bytes give 448, and 100 give 0, which makes the first call an
    // empty one.
    const size_t first = mode == kModeCtr || mode == kModeGcm ? length / 3 : length / 192 * 64;
    EXPECT_TRUE(cipher->encryptBytes(&context, settings, data.data(), first, data.data(), noLog));
    EXPECT_TRUE(
        cipher->encryptBytes(&context, settings, data.data() + first, length - first, data.data() + first, noLog));
    if (mode == kModeGcm) gcm_encrypt_finalize(*cipher, context, settings, noLog);
    if (mode == kModeAead) cipher->aead_encrypt_finalize(context, settings, noLog);
    tag = textOf(settings.m_authTag);

    // The context starts over from the first IV. No finalize follows, so only the text is checked
    // here and not the tag.
    EXPECT_TRUE(cipher->initCrypt(false, settings, &context, noLog));
    context.loadInitialIv(cipher->m_blockSize, settings);
    if (mode == kModeGcm) gcm_decrypt_setup(*cipher, context, settings, noLog);
    Bytes back(length);
    EXPECT_TRUE(cipher->decryptBytes(&context, settings, data.data(), length, back.data(), noLog));
    EXPECT_TRUE(std::equal(back.begin(), back.end(), text.begin())) << mode << ", " << length;
    return data;
  };
  const struct {
    int id;
    uint32_t mode;
    // 16 keeps ECB, CBC and CFB to whole blocks, while CTR and GCM are tried at every length.
    size_t step;
  } cases[] = {{kCipherAes, kModeEcb, 16}, {kCipherAes, kModeCbc, 16}, {kCipherAes, kModeCfb, 16},
               {kCipherAes, kModeCtr, 1},  {kCipherAes, kModeGcm, 1},  {kCipherChaCha, kModeAead, 13}};
  for (const auto& c : cases) {
    for (size_t length = 0; length <= text.size(); length += c.step) {
      std::string tag, plainTag;
      // Mask 0 gives the plain form that the others are held against.
      CpuMask none(0);
      const Bytes plain = run(c.mode, c.id, length, plainTag);
      for (uint32_t allowed : kProcessors) {
        CpuMask mask(allowed);
        ASSERT_EQ(run(c.mode, c.id, length, tag), plain) << c.mode << ", " << length;
        ASSERT_EQ(tag, plainTag) << c.mode << ", " << length;
      }
    }
  }
}

// Whole packets: every length around the blocks that the fast forms take at a time.
TEST(Cipher, PacketsAgreeForEveryLength) {
  const Bytes key = message("[32]"), nonce = message("[12]"), aad = message("[13]"), text = message("[3100]");
  // Holds an AES cipher whose key is set up once for many packets; the nonce comes with each call.
  struct Gcm {
    explicit Gcm(const Bytes& key) : cipher(createNewCrypt(kCipherAes)) {
      _qxSymSettings settings;
      set(settings.m_secretKey, key);
      cipher->initCrypt(true, settings, nullptr, noLog);
    }
    std::unique_ptr<_qxCrypt> cipher;
  };
  for (const bool isGcm : {true, false}) {
    const auto seal = [&](Gcm& gcm, const uint8_t* in, uint8_t* out, size_t n) {
      // The tag lands right behind the n bytes, so out needs room for n + 16.
      isGcm ? gcmSeal(*gcm.cipher, nonce.data(), aad.data(), aad.size(), in, out, n, out + n)
            : chachaSeal(key.data(), nonce.data(), aad.data(), aad.size(), in, out, n, out + n);
    };
    const auto open = [&](Gcm& gcm, const uint8_t* in, uint8_t* out, size_t n) {
      return isGcm ? gcmOpen(*gcm.cipher, nonce.data(), aad.data(), aad.size(), in, out, n, in + n)
                   : chachaOpen(key.data(), nonce.data(), aad.data(), aad.size(), in, out, n, in + n);
    };
    std::vector<Bytes> expected;
    {
      // The mask sits in a block of its own, so it is gone before the loop over the processors.
      const CpuMask none(0);
      Gcm gcm(key);
      // Takes every length up to 1100, then steps of 37, the last being 3098.
      for (size_t n = 0; n <= text.size(); n += n < 1100 ? 1 : 37) {
        expected.emplace_back(n + 16);
        seal(gcm, text.data(), expected.back().data(), n);
      }
    }
    for (uint32_t allowed : kProcessors) {
      const CpuMask mask(allowed);
      Gcm gcm(key);
      for (const Bytes& sealed : expected) {
        const size_t n = sealed.size() - 16;
        const Bytes plain(text.begin(), text.begin() + long(n));
        // packet begins as the plain text and is sealed and opened in place, while apart is
        // written from a separate input; both must give the same bytes.
        Bytes apart(n + 16), packet = plain, opened(n);
        packet.resize(n + 16);
        seal(gcm, text.data(), apart.data(), n);
        seal(gcm, packet.data(), packet.data(), n);
        ASSERT_EQ(apart, sealed) << isGcm << ", " << n << ", processor " << allowed;
        ASSERT_EQ(packet, sealed) << isGcm << ", " << n << ", processor " << allowed;
        ASSERT_TRUE(open(gcm, sealed.data(), opened.data(), n)) << isGcm << ", " << n;
        ASSERT_EQ(opened, plain);
        ASSERT_TRUE(open(gcm, packet.data(), packet.data(), n)) << isGcm << ", " << n;
        ASSERT_TRUE(std::equal(plain.begin(), plain.end(), packet.begin()));
        // Hits the middle of the encrypted text, or the first byte of the tag when n is 0.
        apart[n / 2] ^= 1;
        ASSERT_FALSE(open(gcm, apart.data(), opened.data(), n)) << isGcm << ", " << n;
      }
    }
  }
}

TEST(Cipher, AlteredMessagesAreRefused) {
  const struct {
    int id;
    uint32_t mode;
  } cases[] = {{kCipherAes, kModeGcm}, {kCipherTwofish, kModeGcm}, {kCipherChaCha, kModeAead}};
  for (const auto& c : cases) {
    const auto cipher = createNewCrypt(c.id);
    _qxSymSettings settings;
    settings.m_cipherMode = c.mode;
    set(settings.m_secretKey, message("[32]"));
    set(settings.m_iv, message("[12]"));
    settings.m_aad.appendStr("header");
    DataBuffer text, encrypted, tag, decrypted;
    text.appendStr("a secret that must not come out of an altered message");
    ASSERT_TRUE(cipher->encryptAll(settings, text, encrypted, noLog));
    tag.appendDb(settings.m_authTag);
    // A refused message must leave the output as it was, so this text has to be there after each
    // attempt.
    decrypted.appendStr("before");
    // Flips one bit, expects a refusal of the whole message and of its pieces, and flips the bit
    // back, so the next call starts from a good message.
    const auto refuses = [&](DataBuffer& altered, uint32_t at) {
      ErrorLog log;
      altered.getData()[at] ^= 1;
      EXPECT_FALSE(cipher->decryptAll(settings, encrypted, decrypted, log)) << c.id;
      EXPECT_EQ(textOf(decrypted), hex(reinterpret_cast<const uint8_t*>("before"), 6));
      // The log must not give away the right tag. The 28 digits from position 2 are bytes 1 to 14,
      // which stay the same in m_authTag when its byte 15 is altered, so a log of either tag would
      // be found.
      EXPECT_EQ(log.all.find(textOf(tag).substr(2, 28)), std::string::npos) << log.all;
      DataBuffer pieces;
      EXPECT_FALSE(inPieces(*cipher, false, settings, encrypted, 20, pieces));
      altered.getData()[at] ^= 1;
    };
    refuses(encrypted, 0);
    refuses(encrypted, encrypted.getSize() - 1);
    refuses(settings.m_aad, 5);
    refuses(settings.m_authTag, 15);
    // Comes last because refuses needs the full tag.
    settings.m_authTag.shorten(8);
    EXPECT_FALSE(cipher->decryptAll(settings, encrypted, decrypted, noLog)) << "a tag of 8 bytes";
    settings.m_authTag.clear();
    EXPECT_FALSE(cipher->decryptAll(settings, encrypted, decrypted, noLog)) << "no tag";
  }
}

TEST(Cipher, Padding) {
  // Scheme 0 fills up with the number of added bytes: 13 bytes get three of 03, and a text that
  // ends on a block gets a whole block more. Scheme 2 adds nothing to 16 bytes, 3 fills with 00
  // and 4 with 20. kCipherOldBlowfish fills up to multiples of 16, so 16 bytes become 32 and not
  // 24.
  const struct {
    int id, scheme;
    size_t text, result;
    const char* last;  // of the text with its padding
  } cases[] = {{kCipherAes, 0, 0, 16, "10101010"},   {kCipherAes, 0, 13, 16, "0c030303"},
               {kCipherAes, 1, 16, 32, "10"},        {kCipherAes, 2, 16, 16, "0c0d0e0f"},
               {kCipherAes, 3, 17, 32, "00000000"},  {kCipherAes, 4, 17, 32, "20202020"},
               {kCipherDes, 0, 8, 16, "08080808"},   {kCipherOldBlowfish, 0, 16, 32, "10101010"},
               {kCipherOldBlowfish, 0, 8, 16, "08"}, {kCipherOldBlowfish, 0, 12, 16, "04040404"}};
  for (const auto& c : cases) {
    const auto cipher = createNewCrypt(c.id);
    _qxSymSettings settings;
    settings.m_paddingScheme = c.scheme;
    set(settings.m_secretKey, message("[32]"));
    DataBuffer text, encrypted, padded, decrypted;
    set(text, message("[" + std::to_string(c.text) + "]"));
    ASSERT_TRUE(cipher->encryptAll(settings, text, encrypted, noLog));
    EXPECT_EQ(encrypted.getSize(), c.result) << c.id << ", " << c.scheme << ", " << c.text;
    EXPECT_TRUE(cipher->decryptAll(settings, encrypted, decrypted, noLog));
    // With schemes above 1 filler may stay behind the text, so only the beginning is compared.
    EXPECT_TRUE(c.scheme > 1 ? decrypted.beginsWith(text.getData(), text.getSize()) : decrypted.equals(text)) << c.id;
    settings.m_paddingScheme = 3;  // shows what lies behind the text
    EXPECT_TRUE(cipher->decryptAll(settings, encrypted, padded, noLog));
    const std::string all = textOf(padded), last = c.last;
    EXPECT_EQ(all.substr(all.size() - last.size()), last) << c.id << ", " << c.scheme << ", " << c.text;
  }
}

TEST(Cipher, NamesAndKeyLengths) {
  // An unknown name such as xyz gives 2, the number of AES, so a row that expects 2 does not tell
  // a known name from an unknown one.
  const std::pair<const char*, int> names[] = {{"AES", 2},     {" aes\r\n", 2},    {"Rijndael", 2},   {"xyz", 2},
                                               {"AES-128", 2}, {"Blowfish", 13},   {"blowfish2", 6},  {"ARCFOUR", 9},
                                               {"rc4-40", 9},  {"ChaCha20", 12},   {"Triple-DES", 7}, {"RC2", 8},
                                               {"pbes2", 11},  {"blowfish_old", 3}};
  for (const auto& [name, id] : names) EXPECT_EQ(cryptAlgorithmIdFromName(name), id) << name;
  StringBuffer text;
  EXPECT_TRUE(cryptAlgorithmName(6, text));
  // 13 is the answer for the name Blowfish, yet it has neither a name nor a cipher of its own. The
  // failed calls must also leave text as it was.
  for (int id : {0, -1, 13, 444, 777}) EXPECT_FALSE(cryptAlgorithmName(id, text)) << id;
  EXPECT_STREQ(text.getString(), "blowfish");
  for (int id : {1, 10, 11, 13, 14}) EXPECT_FALSE(createNewCrypt(id)) << id;
  EXPECT_EQ(createNewCrypt(444)->m_algorithmId, 444);

  // Bits asked for, algorithm, bits granted. 2 goes up from 129 to 192, and 6 cuts 1000 down to
  // 448. 7 and 777 go down to the nearest of 56, 112 and 168: 111 gives 56 and 167 gives 112.
  const int lengths[][3] = {{100, 2, 128}, {129, 2, 192}, {193, 4, 256},   {1000, 6, 448}, {20, 3, 32},
                            {60, 6, 56},   {111, 7, 56},  {167, 777, 112}, {168, 7, 168},  {40, 8, 40}};
  for (const auto& [bits, id, result] : lengths) EXPECT_EQ(_qxSymSettings().setKeyLength(bits, id), result) << bits;
}

TEST(Cipher, UnusableSettingsAreReported) {
  const struct {
    int id;
    uint32_t mode;
    size_t key, iv;
    const char* message;
  } cases[] = {{kCipherTwofish, kModeCbc, 24, 16, "Not enough key material for twofish."},
               {kCipherChaCha, kModeCbc, 24, 12, "ChaCha20 needs 256-bit or 128-bit secret key."},
               {kCipherChaCha, kModeCbc, 32, 0, "ChaCha20 needs an 12-byte IV."},
               {kCipherChaCha, kModeAead, 16, 12, "chacha20_poly1305_aead key must be 256-bits."},
               {kCipherDes, kModeGcm, 24, 8, "Incompatible encryption algorithm"},
               {kCipherAes, kModeAead, 32, 16, "aead_encrypt_setup failed."},
               {kCipherAes, 9, 32, 16, "No valid cipher mode found for encryption."}};
  for (const auto& c : cases) {
    _qxSymSettings settings;
    settings.m_cipherMode = c.mode;
    set(settings.m_secretKey, message("[" + std::to_string(c.key) + "]"));
    set(settings.m_iv, message("[" + std::to_string(c.iv) + "]"));
    DataBuffer text, output;
    text.appendStr("text");
    ErrorLog log;
    EXPECT_FALSE(createNewCrypt(c.id)->encryptAll(settings, text, output, log)) << c.message;
    // Searches everything that was logged, as the message need not be the only entry.
    EXPECT_NE(log.all.find(c.message), std::string::npos) << log.all;
  }
}

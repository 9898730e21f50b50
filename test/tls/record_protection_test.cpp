// Records under every cipher suite: what comes back, and what must not.
#include "net/tls/record_protection.h"

#include <string>

#include "core/bytes/cpu.h"
#include "crypto/constant_time.h"
#include "crypto/random/random.h"
#include "net/tls/cbc_mac.h"

using namespace tolvane;

namespace {

// Seals records with one TlsSecurityParams and opens them with another that has the same keys,
// then does so again with records that were changed, repeated or cut. Both ends count their
// records, so a Direction opens them only in the order in which they were sealed, and a test that
// damages one starts with a fresh pair. The later tests go below that, to openCbcRecord(): its
// verdict is compared with the simple opensPlainly(), and Valgrind watches whether its path
// depends on the secret bytes.
struct Direction {
  explicit Direction(const TlsCipherSuite& suite, uint32_t minorVersion) : minor(minorVersion) {
    uint8_t keys[128];
    fillGlobalRandomBytes(sizeof keys, keys);
    LogNull log;
    // The 128 random bytes are split at 48 and 80, and both ends get the same three parts. With
    // any difference open() would refuse what seal() made.
    EXPECT_TRUE(sender.setKeys(suite, minor, true, keys, keys + 48, keys + 80, log));
    EXPECT_TRUE(receiver.setKeys(suite, minor, false, keys, keys + 48, keys + 80, log));
  }

  std::string seal(const std::string& text) {
    LogNull log;
    DataBuffer out;
    EXPECT_TRUE(sender.encryptRecord(kTlsApplicationData, minor, reinterpret_cast<const uint8_t*>(text.data()),
                                     uint32_t(text.size()), out, log));
    return std::string(out.view());
  }

  // The text, or "refused".
  std::string open(const std::string& record) {
    LogNull log;
    TlsRawRecord raw;
    raw.m_contentType = uint8_t(record[0]);
    raw.m_majorVersion = uint8_t(record[1]);
    raw.m_minorVersion = uint8_t(record[2]);
    // The header is cut off and its length field isn't read; the body is whatever follows. So a
    // test can change the body's length and leave the header alone.
    raw.m_content.append(record.substr(5));
    return receiver.decryptRecord(raw, log) ? std::string(raw.content()) : "refused";
  }

  uint32_t minor;
  TlsSecurityParams sender, receiver;
};

TEST(RecordProtection, EverySuiteBringsTheTextAndRefusesWhatWasChanged) {
  std::string text(kTlsMaxFragment, ' ');
  fillGlobalRandomBytes(text.size(), text.data());
  for (const TlsCipherSuite& suite : tlsCipherSuites()) {
    // The minor version runs from 0 for SSL 3.0 to 3 for TLS 1.2; suites that need TLS 1.2 are
    // tried there only.
    for (uint32_t minor = suite.needsTls12() ? 3 : 0; minor <= 3; ++minor) {
      SCOPED_TRACE(std::string(suite.m_name) + " 3." + std::to_string(minor));
      Direction way(suite, minor);
      // With a MAC of 20 bytes, 11 bytes of text and one of padding fill two blocks of 16 exactly,
      // while 12 need a whole block of padding. The records use one pair, so each length also has
      // a new sequence number.
      for (const size_t length : {0, 1, 11, 12, 15, 16, 300, int(kTlsMaxFragment)}) {
        const std::string part = text.substr(0, length), record = way.seal(part);
        ASSERT_EQ(part, way.open(record)) << length;
        EXPECT_EQ(record.size() - 5, size_t(uint8_t(record[3]) << 8 | uint8_t(record[4])));
      }
      // The sequence number is part of what is authenticated, and so are type, version and every byte.
      for (const int at : {0, 2, 5, 20, -1}) {
        // A fresh pair each time, so that the changed record is the first one its receiver sees
        // and no earlier refusal plays a part.
        Direction other(suite, minor);
        std::string record = other.seal("attack at dawn");
        // Flips one bit: in the type, the minor version, the first byte of the body, a byte
        // further in, or the last one.
        record[at < 0 ? record.size() - 1 : size_t(at)] ^= 1;
        // SSL 3.0 leaves the version out.
        EXPECT_EQ(at == 2 && minor == 0 ? "attack at dawn" : "refused", other.open(record)) << at;
      }
      Direction replayed(suite, minor);
      const std::string record = replayed.seal("once");
      EXPECT_EQ("once", replayed.open(record));
      // The bytes are the same, but the receiver now expects the next sequence number.
      EXPECT_EQ("refused", replayed.open(record));
      // Bodies of junk that end on a 16-byte block (0, 16, 32) or between two (7, 23). The first
      // two lengths have no room for a MAC at all and must be refused without reading past the
      // end.
      for (const size_t length : {0, 7, 16, 23, 32}) {
        EXPECT_EQ("refused", replayed.open(record.substr(0, 5) + std::string(length, 'x'))) << length;
      }
    }
  }
}

TEST(RecordProtection, SizesOnTheWire) {
  const TlsCipherSuite& cbc = *findCipherSuite(0x002F);
  // 16 bytes of IV, 20 of MAC and 12 of padding make 48. TLS 1.0 sends no IV with the record,
  // which leaves 32.
  EXPECT_EQ(5 + 48u, Direction(cbc, 3).seal("").size());  // IV, MAC, padding
  EXPECT_EQ(5 + 32u, Direction(cbc, 1).seal("").size());
  Direction gcm(*findCipherSuite(0x009C), 3);
  gcm.seal("first");
  // The eight bytes after the header are the part of the nonce that is sent. It follows the
  // sequence number: 0 for the first record, 1 for this one. A repeated nonce would break GCM.
  EXPECT_EQ(std::string("\0\0\0\0\0\0\0\1", 8), gcm.seal("second").substr(5, 8));
}

// What TLS says about padding and MAC, without any care for the time that it takes.
bool opensPlainly(const HmacKey& key, std::string header, const std::string& data, size_t& textLength) {
  // The last byte tells how many padding bytes stand before it. 80 bytes with a MAC of 20 and a
  // last byte of 9 leave 80 - 20 - 9 - 1 = 50 of text.
  const size_t macLength = key.length(), last = uint8_t(data.back());
  // Has to come first: the sizes are unsigned, and the subtraction below would wrap around.
  if (data.size() < macLength + last + 1) return false;
  for (size_t i = 0; i <= last; ++i)
    if (uint8_t(data[data.size() - 1 - i]) != last) return false;
  textLength = data.size() - macLength - last - 1;
  // The MAC covers the length of the bare text, which is known only now. The header is a copy, so
  // the caller's stays as it was.
  header[11] = char(textLength >> 8);
  header[12] = char(textLength);
  const std::string message = header + data.substr(0, textLength);
  uint8_t mac[64];
  key.mac(message.data(), message.size(), mac);
  return data.compare(textLength, macLength, reinterpret_cast<char*>(mac), macLength) == 0;
}

TEST(RecordProtection, HiddenLengthsGiveTheSameVerdict) {
  const std::string header(kTlsMacHeaderSize, 'h');
  for (const int hash : {1, 7, 2}) {
    const HmacKey key(hash, "key", 3);
    // With the 13 bytes of header, 50, 51 and 52 make 63, 64 and 65, on both sides of a 64-byte
    // hash block; 115 and 243 end exactly at 128 and 256.
    for (const size_t textLength : {0, 1, 50, 51, 52, 100, 115, 243, 1000}) {
      for (int padding = 0; padding < 256; ++padding) {
        std::string message = header + std::string(textLength, 't');
        message[11] = char(textLength >> 8);
        message[12] = char(textLength);
        uint8_t mac[64];
        key.mac(message.data(), message.size(), mac);
        std::string data = message.substr(kTlsMacHeaderSize) + std::string(reinterpret_cast<char*>(mac), key.length()) +
                           std::string(size_t(padding) + 1, char(padding));
        // As it is; then with each kind of damage: text, MAC, first and last byte of the padding.
        for (const size_t damaged : {data.size(), size_t{0}, textLength, textLength + key.length(), data.size() - 1}) {
          std::string changed = data;
          // An index equal to the size means no damage. A hit on the last byte changes the padding
          // length itself, such as 3 into 67.
          if (damaged < data.size()) changed[damaged] ^= 0x40;
          size_t expected = 0, length = 0;
          const bool isGood = opensPlainly(key, header, changed, expected);
          ASSERT_EQ(isGood, openCbcRecord(key, reinterpret_cast<const uint8_t*>(header.data()),
                                          reinterpret_cast<const uint8_t*>(changed.data()), changed.size(), length))
              << hash << " " << textLength << " " << padding << " " << damaged;
          if (isGood) {
            ASSERT_EQ(expected, length);
          }
        }
      }
    }
  }
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST(RecordProtection, DISABLED_OpenHiddenRecords) {
  const CpuMask mask(0);  // Valgrind doesn't know the newer instructions
  for (const int hash : {1, 7, 2}) {
    const HmacKey key(hash, "key", 3);
    for (const uint8_t padding : {0, 12, 255}) {
      // Every byte equals the padding length, so the padding is in order and only the MAC is
      // wrong.
      std::string data(1000, char(padding));
      const std::string header(kTlsMacHeaderSize, 'h');
      size_t length = 0;
      // From here on Valgrind reports each branch and each address that depends on the record's
      // bytes.
      VALGRIND_MAKE_MEM_UNDEFINED(data.data(), data.size());
      EXPECT_FALSE(openCbcRecord(key, reinterpret_cast<const uint8_t*>(header.data()),
                                 reinterpret_cast<const uint8_t*>(data.data()), data.size(), length));
    }
  }
}

TEST(RecordProtection, TimeShowsNothingOfARecord) {
  // The name has to match the test above, which is disabled so that a normal run leaves it out.
  EXPECT_TRUE(isClean("RecordProtection.DISABLED_OpenHiddenRecords"));
}
#endif

}  // namespace

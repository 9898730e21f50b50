// DER and BER: the reader on slices, the two trees, object identifiers.
#include "pki/asn1/asn1.h"

#include <gtest/gtest.h>

#include <string>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/string_buffer.h"
#include "pki/asn1/asn_item.h"
#include "pki/asn1/der_reader.h"
#include "pki/asn1/der_writer.h"
#include "pki/asn1/oid.h"

using namespace tolvane;

namespace {

std::string fromHex(std::string hex) {
  std::erase(hex, ' ');
  DataBuffer bytes;
  bytes.appendEncoded(hex.c_str(), "hex").anyway();
  return std::string(bytes.view());
}

std::string toHex(std::string_view bytes) {
  StringBuffer hex;
  DataBuffer::hexEncodeToSb(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size(), false, hex);
  return hex.getString();
}

std::string derOf(Asn1* node, bool allowIndefinite = false) {
  if (!node) return "null";
  LogNull log;
  DataBuffer der;
  const bool ok = node->EncodeToDer(der, allowIndefinite, log);
  node->decRefCount();
  return ok ? toHex(der.view()) : "failed";
}

Asn1* decode(const std::string& der, uint32_t* consumed = nullptr) {
  LogNull log;
  uint32_t n = 0;
  Asn1* const node = Asn1::DecodeToAsn(der.data(), der.size(), n, log);
  if (consumed) *consumed = n;
  return node;
}

// Nested constructed items, each with a length (DER) or an end mark.
std::string nested(int depth, bool marked) {
  std::string der;
  if (marked) {
    for (int i = 0; i < depth; i++) der += "\x30\x80";
    der.append(size_t(depth) * 2, '\0');
    return der;
  }
  DerWriter writer;
  for (int i = 0; i < depth; i++) writer.header(AsnTag::Sequence, writer.size());
  return std::string(writer.written());
}

}  // namespace

TEST(Asn1, DecodesAndEncodesAgain) {
  static constexpr struct {
    const char *in, *out, *outMarked;
    uint32_t consumed;
  } kCases[] = {
      {"3003020105", "3003020105", "3003020105", 5},
      {"30800201050000", "3003020105", "30800201050000", 7},
      {"04810341 4243", "048103414243", "048103414243", 6},
      {"0482000341 4243", "048103414243", "048103414243", 7},
      {"1F810000", "1F810000", "1F810000", 4},
      {"0480", "0400", "0400", 2},
      {"020105FF", "020105", "020105", 3},
      {"3006020105040541", "3003020105", "3003020105", 8},  // damage inside: what came before it stays
      {"3006020105 02817F 0500", "3003020105", "3003020105", 8},
      {"2480 040141 2403040142 0000 0500", "2408040141240304014 2", "2480040141240304014 20000", 12},
      {"3080 0201050285 0000", "3003020105", "30800201050000", 9},
      {"0000", "null", "null", 2},
      {"30", "null", "null", 0},
      {"30050201", "null", "null", 2},
      {"048500000000 01", "null", "null", 0},
      {"1FFFFFFFFF7F00", "null", "null", 0},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.in);
    const std::string der = fromHex(test.in);
    uint32_t consumed = 0;
    std::string expected = test.out, marked = test.outMarked;
    std::erase(expected, ' ');
    std::erase(marked, ' ');
    EXPECT_EQ(derOf(decode(der, &consumed)), expected);
    EXPECT_EQ(consumed, test.consumed);
    EXPECT_EQ(derOf(decode(der), true), marked);
  }
}

TEST(Asn1, NestingIsLimitedAndNeverRecursesWithTheInput) {
  LogNull log;
  for (const bool marked : {false, true}) {
    EXPECT_EQ(derOf(decode(nested(200, marked))), toHex(nested(200, false)));
    for (const int depth : {201, 1000000}) {
      const std::string der = nested(depth, marked);
      EXPECT_EQ(decode(der), nullptr);
      std::vector<AsnItem> items;
      EXPECT_FALSE(Der::decodeAsnItems(der, false, true, items, log));
      DerReader reader(der, DerReader::Ber);
      DerItem item;
      int levels = 0;
      for (; levels < 300 && reader.next(item); levels++) reader = reader.inside(item);
      EXPECT_LE(levels, 200);
    }
  }
  // A script can build a deeper tree: it cannot be written, but it can be released.
  Asn1* const top = Asn1::newSequence();
  Asn1* node = top;
  for (int i = 0; i < 200000; i++) {
    Asn1* const part = Asn1::newSequence();
    ASSERT_TRUE(node->AppendPart(part));
    node = part;
  }
  EXPECT_EQ(derOf(top), "failed");
}

TEST(Asn1, Factories) {
  LogNull quiet;
  const char* const smile = "\xF0\x9F\x98\x80";
  const struct {
    Asn1* node;
    const char* der;
  } kCases[] = {
      {Asn1::newInteger(0), "020100"},
      {Asn1::newInteger(127), "02017F"},
      {Asn1::newInteger(128), "02020080"},
      {Asn1::newInteger(256), "02020100"},
      {Asn1::newInteger(INT32_MAX), "02047FFFFFFF"},
      {Asn1::newInteger(-1), "0201FF"},
      {Asn1::newInteger(-128), "020180"},
      {Asn1::newInteger(-129), "0202FF7F"},
      {Asn1::newInteger(-256), "0202FF00"},
      {Asn1::newInteger(INT32_MIN), "020480000000"},
      {Asn1::newUnsignedInteger("\xFF", 1), "020200FF"},
      {Asn1::newUnsignedInteger("\0\xFF", 2), "020200FF"},
      {Asn1::newUnsignedInteger("", 0), "null"},
      {Asn1::newBitString("\xAA\xBB", 2), "030300AABB"},
      {Asn1::newBitString(nullptr, 0), "030100"},
      {Asn1::newBoolean(true), "0101FF"},
      {Asn1::newText(AsnTag::BmpString, "AB", quiet), "1E0400410042"},
      {Asn1::newText(AsnTag::BmpString, smile, quiet), "1E04D83DDE00"},
      {Asn1::newText(AsnTag::UniversalString, smile, quiet), "1C040001F600"},
      {Asn1::newContextConstructed(31), "BF1F00"},
      {Asn1::newContextPrimitive(3, "ab", 2), "83026162"},
      {Asn1::newUtcTime("991231235959Z"), "170D3939313233313233353935395A"},
      {Asn1::newOid("2.5.4.3"), "0603550403"},
      {Asn1::newOid(" 2.999.1 "), "0603883701"},
      {Asn1::newOid("2.25.329800735698586629295641978511506172918"), "06146983F09DA7EBCFDEE0C7A1A7B2C0948CC8F9D776"},
      {Asn1::newOid("1"), "null"},
      {Asn1::newOid("1.2.x"), "null"},
      {Asn1::newOid("1.40"), "null"},  // would read as 2.0
      {Asn1::newOid("3.1"), "null"},
  };
  for (const auto& test : kCases) {
    EXPECT_EQ(derOf(test.node), test.der);
  }
}

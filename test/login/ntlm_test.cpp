#include "net/login/ntlm.h"

#include "core/log/log_base.h"
#include "crypto/vectors.h"
#include "net/login/ntlm_responses.h"

using namespace tolvane;

static std::string hex(const DataBuffer& bytes) { return hex(bytes.getData(), bytes.getSize()); }

static constexpr uint8_t kServer[] = {0x01, 0x23, 0x45, 0x67, 0x89, 0xab, 0xcd, 0xef};
static constexpr uint8_t kClient[] = {0xaa, 0xaa, 0xaa, 0xaa, 0xaa, 0xaa, 0xaa, 0xaa};

// The examples of MS-NLMP 4.2.
TEST(Ntlm, PublishedResponses) {
  const XString password("Password");
  uint8_t hash[16];
  computeNtHash(password, hash);
  EXPECT_EQ(hex(hash, 16), "a4f49c406510bdcab6824ee7c30fd852");
  computeLmHash(password, 437, hash);
  EXPECT_EQ(hex(hash, 16), "e52cac67419a9a224a3b108f3fa6cb6d");

  const auto v1 = [&](uint32_t flags) {
    NtlmResponses responses;
    computeNtlmV1Response(flags, password, 437, kServer, kClient, responses);
    return hex(responses.nt) + " " + hex(responses.lm);
  };
  const std::string nt = "67c43011f30298a2ad35ece64f16331c44bdbed927841f94";
  EXPECT_EQ(v1(0), nt + " 98def7b87f88aa5dafe2df779688a172def11c7d5ccdef13");
  EXPECT_EQ(v1(kNtlmNtOnly), nt + " " + nt);
  EXPECT_EQ(v1(kNtlmExtendedSecurity),
            "7537f803ae367128ca458204bde7caf81e97ed2683267232 aaaaaaaaaaaaaaaa00000000000000000000000000000000");

  NTOWFv2(password, XString("User"), XString("Domain"), hash);
  EXPECT_EQ(hex(hash, 16), "0c868a403bfd7a93a3001ef22ef02e3f");
  const Bytes info = unhex("02000c0044006f006d00610069006e0001000c0053006500720076006500720000000000");
  DataBuffer targetInfo;
  targetInfo.append(info.data(), info.size());
  NtlmResponses v2;
  computeNtlmV2Response(hash, kServer, kClient, 0, targetInfo, v2);
  EXPECT_EQ(hex(v2.lm), "86c35097ac9cec102554764a57cccc19aaaaaaaaaaaaaaaa");
  EXPECT_EQ(hex(v2.nt).substr(0, 32), "68cd0ab851e51c96aabc927bebef6a1c");
  EXPECT_EQ(v2.nt.getSize(), 48 + info.size());
}

// The capitals of a user name are those of Unicode.
TEST(Ntlm, CapitalsOfAnyAlphabet) {
  uint8_t small[16], capital[16];
  NTOWFv2(XString("p"), XString("jürgen"), XString("Büro"), small);
  NTOWFv2(XString("p"), XString("JÜRGEN"), XString("Büro"), capital);
  EXPECT_EQ(hex(small, 16), hex(capital, 16));
}

TEST(Ntlm, LoginOfAProtocolClient) {
  LogNull log;
  const auto login = newNtlmLogin(XString("joe"), XString("Secret1"), XString("DOM"));
  XString type1, type2, type3, xml;
  ASSERT_TRUE(login->genType1(type1, log));
  const auto server = Ref<ClsNtlm>::adopt(ClsNtlm::createNew());
  server->put_TargetName(XString("SERVER"));
  ASSERT_TRUE(server->genType2(type1, type2, log));
  ASSERT_TRUE(login->genType3(type2, type3, log));
  ASSERT_TRUE(server->ParseType3(type3, xml));
  EXPECT_TRUE(xml.containsSubstringUtf8("<domain>DOM</domain>\r\n\t<username>joe</username>")) << xml.getUtf8();
}

#include "pki/cms/timestamp.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <filesystem>
#include <string>

#include "core/log/log_base.h"
#include "pki/asn1/der_parts.h"
#include "pki/cert/cls_cert.h"

using namespace tolvane;

namespace {

// An authority that OpenSSL plays.
class Timestamps : public testing::Test {
 protected:
  Timestamps() {
    char name[] = "/tmp/timestamp-XXXXXX";
    folder = mkdtemp(name);
    run("printf '[tsa]\\nserial=serial\\nsigner_digest=sha256\\ndefault_policy=1.2.3\\nother_policies=1.2.4\\n"
        "digests=sha256\\naccuracy=secs:1\\n' >tsa.cnf; echo 01 >serial");
    for (const char* who : {"tsa", "other"}) {
      run(std::string("openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=") + who + " -keyout " + who + ".key -out " +
          who + ".pem -addext extendedKeyUsage=critical,timeStamping");
    }
  }
  ~Timestamps() override { std::filesystem::remove_all(folder); }

  void run(const std::string& command) const {
    EXPECT_EQ(0, system(("cd " + folder + " && { " + command + "; } >log 2>&1").c_str())) << command;
  }
  Ref<ClsCert> cert(const std::string& who) const {
    auto loaded = Ref<ClsCert>::adopt(ClsCert::createNew());
    EXPECT_TRUE(loaded->LoadFromFile(XString((folder + "/" + who + ".pem").c_str())));
    return loaded;
  }
  int verify(std::string_view reply, ClsCert* tsaCert) {
    SystemCertsHolder known;  // a client that has met other certificates too
    known.getSystemCerts()->addCertificate_2(cert("other")->getCertificate().get(), log);
    return verifyTimestampReply(reply, tsaCert, known, log);
  }

  std::string folder;
  LogNull log;
};

TEST_F(Timestamps, AnAuthorityAnswersOurRequestAndNobodyElseCan) {
  const XString hash("47DEQpj8HBSa+/TImW+5JCeuQeRkm5NMpJWZG3hSuFU=");  // SHA-256 of nothing
  for (const bool withCert : {true, false}) {
    DataBuffer request, reply;
    ASSERT_TRUE(createTimestampRequest(XString("SHA-256"), hash, XString(" 1.2.4 "), true, withCert, request, log));
    ASSERT_TRUE(request.saveToFileUtf8((folder + "/request").c_str(), &log));
    run("openssl ts -reply -config tsa.cnf -section tsa -queryfile request -inkey tsa.key -signer tsa.pem -out reply");
    run("openssl ts -verify -queryfile request -in reply -CAfile tsa.pem -untrusted tsa.pem");
    run("openssl ts -reply -in reply -text | grep 'Policy OID: 1.2.4'");
    ASSERT_TRUE(reply.loadFileUtf8((folder + "/reply").c_str(), &log));
    EXPECT_EQ(0, verify(reply.view(), cert("tsa").get()));
    EXPECT_EQ(kTimestampNotSigned, verify(reply.view(), cert("other").get()));
    const Ref<ClsCert> empty = Ref<ClsCert>::adopt(ClsCert::createNew());
    EXPECT_EQ(withCert ? 0 : int{kTimestampNotSigned}, verify(reply.view(), empty.get()));

    const uint32_t imprint = uint32_t(reply.view().find("\xE3\xB0\xC4\x42"));
    reply.getData()[imprint] ^= 1;
    EXPECT_EQ(kTimestampNotSigned, verify(reply.view(), cert("tsa").get()));
  }
}

TEST_F(Timestamps, ARejectionAndDamagedRepliesAreNoTimeStamps) {
  const std::string status = der::sequence({der::integer(2)});
  for (const std::string& reply : {der::sequence({status}), der::sequence({der::integer(0)}), std::string("text"),
                                   std::string(), der::sequence({status, der::sequence({})})})
    EXPECT_EQ(kTimestampUnreadable, verify(reply, nullptr));
}

}  // namespace

// What the CMS engine offers beyond the methods of Crypt2.
#include <gtest/gtest.h>

#include "core/log/log_base.h"
#include "io/data_source.h"
#include "pki/certstore/system_certs.h"
#include "pki/cms/cms_sign.h"

namespace tolvane {
namespace {

Ref<Certificate> signerCert(const std::string& name, bool withKey = true) {
  LogNull log;
  const std::string path = TEST_DATA "/pki/signers/" + name;
  Ref<Certificate> cert = Certificate::createFromFile((path + ".pem").c_str(), nullptr, log);
  XString pem;
  _qxPublicKey key;
  if (!cert || (withKey && !(pem.loadTextFile((path + ".key").c_str(), "utf-8", &log) && key.loadPem(true, pem, log) &&
                             cert->setPrivateKey(key, log))))
    throw std::runtime_error("no signer " + name);
  return cert;
}

class Cms : public testing::Test {
 protected:
  bool sign(const std::vector<Ref<Certificate>>& signers) {
    SystemCertsHolder own;
    own.getSystemCerts()->addCertificate_2(signerCert("ca", false).get(), log);
    MemoryDataSource source;
    source.initializeMemSource("text", 4);
    return createPkcs7Signature(source, {.detached = false}, signers, *own.getSystemCerts(), signature, log);
  }

  LogNull log;
  DataBuffer signature, content;
  SystemCertsHolder known;
  Pkcs7 message;
};

TEST_F(Cms, SeveralSignersShareTheirIssuer) {
  ASSERT_TRUE(sign({signerCert("rsa"), signerCert("ec")}));
  std::vector<std::string_view> certs;
  ASSERT_TRUE(certsOfPkcs7(signature.view(), certs));
  EXPECT_EQ(certs.size(), 3u);
  ASSERT_TRUE(message.loadPkcs7Der(signature.view(), nullptr, Pkcs7::kSignedData, known.getSystemCerts(), log));
  ASSERT_TRUE(message.verifyOpaque(content, *known.getSystemCerts(), log));
  EXPECT_EQ(content.view(), "text");
  ASSERT_EQ(message.signers().size(), 2u);
  EXPECT_EQ(message.signers()[1].cert->x509().subjectValues(), "ec");
}

TEST_F(Cms, OneSignerWhoCannotSignFailsAll) {
  EXPECT_FALSE(sign({signerCert("rsa", false), signerCert("ec")}));
  EXPECT_TRUE(signature.isEmpty());
}

TEST_F(Cms, CertificatesOfAMessageLoadedWithoutRepositoryDoNotCount) {
  ASSERT_TRUE(sign({signerCert("ec")}));
  ASSERT_TRUE(message.loadPkcs7Der(signature.view(), nullptr, Pkcs7::kSignedData, nullptr, log));
  EXPECT_FALSE(message.verifyOpaque(content, *known.getSystemCerts(), log));
  EXPECT_EQ(content.view(), "text");
  known.getSystemCerts()->addCertificate_2(signerCert("ec", false).get(), log);
  EXPECT_TRUE(message.verifyOpaque(content, *known.getSystemCerts(), log));
}

}  // namespace
}  // namespace tolvane

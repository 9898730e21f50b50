#include "pki/x509/cert_check.h"

#include <algorithm>
#include <fstream>
#include <sstream>

#include "pki/certs.h"
#include "pki/certstore/system_certs.h"
#include "pki/certstore/trusted_path.h"
#include "pki/certstore/trusted_roots.h"

using namespace tolvane;

namespace {

class CertCheck : public testing::Test {
 protected:
  CertCheck() { setTrustedRoots({testX509("root"), testX509("v1-root")}, false); }
  ~CertCheck() override { setTrustedRoots({}, false); }

  // What a connection does with the certificates of its peer.
  bool accepts(CertPath sent, CertPurpose purpose, const std::string& host) {
    std::vector<Ref<TolvaneX509>> path;
    return findTrustedPath({.sent = sent, .purpose = purpose}, path, log) && matchesHostName(*path[0], host, log);
  }

  LogNull log;
};

TEST_F(CertCheck, ChainsGetTheVerdictsOfTheTable) {
  std::ifstream table(TEST_DATA "/pki/chains.txt");
  int count = 0;
  for (std::string line; std::getline(table, line);) {
    if (line.empty() || line[0] == '#') continue;
    std::istringstream words(line);
    std::string verdict, purpose, host;
    words >> verdict >> purpose >> host;
    std::vector<Ref<TolvaneX509>> chain;
    for (std::string name; words >> name;) chain.push_back(testX509(name));
    EXPECT_EQ(accepts(chain, purpose == "server" ? CertPurpose::Server : CertPurpose::Client, host), verdict == "good")
        << line;
    count++;
  }
  EXPECT_GT(count, 20);
}

TEST_F(CertCheck, APathHoldsWhatLeadsToTheRootAndNothingElse) {
  const std::vector sent{testX509("server"), testX509("below-twin"), testX509("sub2")};
  std::vector<Ref<TolvaneX509>> path;
  TrustedPathRequest request{.sent = sent};
  EXPECT_FALSE(findTrustedPath(request, path, log));
  SystemCerts known;
  known.addCertificate_2(testCert("sub").get(), log);
  request.known = &known;
  ASSERT_TRUE(findTrustedPath(request, path, log));
  ASSERT_EQ(3u, path.size());
  const char* const names[] = {"server", "sub", "root"};
  for (size_t i = 0; i < path.size(); i++) EXPECT_EQ(testX509(names[i])->der(), path[i]->der());
  request.acceptsRoot = [](const TolvaneX509& root, LogBase&) { return root.subjectValues() == "Old Root"; };
  EXPECT_FALSE(findTrustedPath(request, path, log));
  EXPECT_TRUE(path.empty());
}

TEST_F(CertCheck, HostNamesInOtherSpellings) {
  using namespace std::string_view_literals;
  const Ref<TolvaneX509> server = testX509("server");
  for (const char* host : {"a.example.", "BÜCHER.example", "[2001:DB8::1]", "ü.w.example"})
    EXPECT_TRUE(matchesHostName(*server, host, log)) << host;
  for (const auto host :
       {""sv, "."sv, ".w.example"sv, "a.example.."sv, "a.example\0.b"sv, "foo.p.example"sv, "::ffff:192.0.2.1"sv})
    EXPECT_FALSE(matchesHostName(*server, host, log)) << host;
}

TEST_F(CertCheck, AnOldRootIssuesOnlyWhileItIsTrusted) {
  const std::vector below{testX509("v1")};
  EXPECT_TRUE(mayIssue(*testX509("v1-root"), below, log));
  setTrustedRoots({testX509("root")}, false);
  EXPECT_FALSE(mayIssue(*testX509("v1-root"), below, log));
}

TEST_F(CertCheck, PurposeBindsIssuersAndKeysToo) {
  const std::vector belowClient{testX509("v1"), testX509("client")};
  EXPECT_TRUE(fitsPurpose(belowClient, CertPurpose::Client, log));
  EXPECT_FALSE(fitsPurpose(belowClient, CertPurpose::Server, log));
  EXPECT_FALSE(fitsPurpose(std::vector{testX509("no-sign")}, CertPurpose::Server, log));
}

TEST_F(CertCheck, ImplicitTrustIsNoTrustForPeers) {
  setTrustedRoots({}, false);
  EXPECT_TRUE(testX509("root")->verifyCertSignature(nullptr, log));
  EXPECT_FALSE(isTrustedRoot(*testX509("root")));
  EXPECT_FALSE(findTrustedIssuer(*testX509("sub")));
}

TEST_F(CertCheck, NoChangedByteVerifies) {
  const Ref<TolvaneX509> issuer = testX509("sub");
  const std::string original(testX509("client")->der());
  int loaded = 0;
  for (size_t i = 0; i < original.size(); i++) {
    for (const char flip : {'\x01', '\x20', '\x80'}) {
      std::string changed = original;
      changed[i] ^= flip;
      const Ref<TolvaneX509> cert = TolvaneX509::loadX509Der(changed, log);
      loaded += bool(cert);
      EXPECT_FALSE(cert && cert->isSignedBy(*issuer, log)) << "byte " << i;
    }
    EXPECT_FALSE(TolvaneX509::loadX509Der(original.substr(0, i), log));
  }
  EXPECT_GT(loaded, int(original.size()));
  const Ref<TolvaneX509> followed = TolvaneX509::loadX509Der(original + "more", log);
  EXPECT_TRUE(followed->der() == original && followed->isSignedBy(*issuer, log));
}

}  // namespace

#include "pki/asn1/asn_item.h"
#include "pki/certs.h"
#include "pki/certstore/system_certs.h"
#include "pki/x509/distinguished_name.h"
#include "text/sys_time.h"
#include "xml/cls_xml.h"

using namespace tolvane;

namespace {

LogNull quiet;

// A certificate with some of its bytes replaced by as many others.
Ref<Certificate> patched(const char* name, std::string_view find, std::string_view replacement) {
  std::string der(testX509(name)->der());
  der.replace(der.find(find), replacement.size(), replacement);
  return Certificate::certCreateFromDer(der, nullptr, quiet);
}

Ref<Certificate> serverWithKey() {
  Ref<Certificate> cert = testCert("server");
  XString pem;
  _qxPublicKey key;
  EXPECT_TRUE(pem.loadTextFile(TEST_DATA "/pki/certs/server.key", "utf-8", &quiet) && key.loadPem(true, pem, quiet) &&
              cert->setPrivateKey(key, quiet));
  return cert;
}

TEST(X509, NamesInEveryFormat) {
  const struct {
    NameFormat format;
    const char* text;
  } cases[] = {
      {{}, "Title=Dr, SERIALNUMBER=42, OID.2.5.4.65=P, OU=A + OU=B, E=a@b"},
      {{.includeNames = false}, "Dr, 42, P, A + B, a@b"},
      {{.reversed = true, .mode = 3}, "E=a@b, OU=A + OU=B, OID.2.5.4.65=P, SERIALNUMBER=42, T=Dr"},
      {{.mode = 1},
       "2.5.4.12=#0c024472, 2.5.4.5=#13023432, 2.5.4.65=#0c0150, OU=A + OU=B, 1.2.840.113549.1.9.1=#1603614062"},
      {{.mode = 2},
       "OID.2.5.4.12=#0c024472, OID.2.5.4.5=#13023432, OID.2.5.4.65=P, OU=A + OU=B, "
       "OID.1.2.840.113549.1.9.1=#1603614062"},
  };
  for (const auto& [format, expected] : cases) {
    XString text;
    testX509("odd-name")->getDN(true, format, text, quiet);
    EXPECT_STREQ(text.getUtf8(), expected);
  }
}

TEST(X509, NamesForReadersThatTakeThemApart) {
  const struct {
    const char *company, *plain, *escaped;
  } cases[] = {
      {"Smith & Co", "O=Smith & Co", "O=Smith & Co"},
      {"Smith, Co", "O=\"Smith, Co\"", "O=\"Smith, Co\""},
      {"OOO \"Rom\"", "O=OOO \"Rom\"", "O=\"OOO \\\"Rom\\\"\""},
      {"a+b", "O=a+b", "O=\"a+b\""},
      {"#1", "O=#1", "O=\"#1\""},
  };
  for (const auto& c : cases) {
    DistinguishedName name;
    DataBuffer der;
    ASSERT_TRUE(name.setDnField("2.5.4.10", AsnTag::Utf8String, c.company, quiet) && name.getDer(der));
    StringBuffer plain, escaped;
    appendNameText(der.view(), {}, plain, quiet);
    appendNameText(der.view(), {.escaped = true}, escaped, quiet);
    EXPECT_EQ(plain.view(), c.plain);
    EXPECT_EQ(escaped.view(), c.escaped);
  }
}

TEST(X509, DatesThatAreNoneMeanExpired) {
  const struct {
    const char* notBefore;
    int year;  // 0: unreadable
    bool expired;
  } cases[] = {{"500101000000Z", 1950, false}, {"491231235959Z", 2049, true}, {"000229000000Z", 2000, false},
               {"010229000000Z", 0, true},     {"011301000000Z", 0, true},    {"0101010000Z00", 0, true}};
  for (const auto& [notBefore, year, expired] : cases) {
    const Ref<Certificate> cert = patched("v1", "\x17\x0D", std::string("\x17\x0D") + notBefore);
    TolvaneSysTime time;
    EXPECT_EQ(cert->x509().getValidityTime(true, time, quiet), year != 0) << notBefore;
    EXPECT_EQ(time.year, year);
    EXPECT_EQ(cert->isExpired(), expired) << notBefore;
  }
}

TEST(X509, PinSets) {
  const Ref<TolvaneX509> cert = testX509("server");
  XString hex, base64;
  cert->getSpkiFingerprint("sha256", "hex", hex);
  cert->getSpkiFingerprint("sha256", "base64", base64);
  const auto matches = [&](const std::string& pins) { return cert->matchesPinSet(StringBuffer(pins), quiet); };
  hex.toLowerCase();
  EXPECT_TRUE(matches("sha256, hex, 00, " + std::string(hex.view())));
  EXPECT_TRUE(matches("sha256,base64," + std::string(base64.view())));
  base64.toLowerCase();
  for (const char* pins : {"sha256,base64", "sha256,unknown, ,"}) EXPECT_FALSE(matches(pins)) << pins;
  EXPECT_FALSE(matches("sha256,base64," + std::string(base64.view())));
}

TEST(X509, SummaryHoldsTheCertificate) {
  const Ref<TolvaneX509> cert = testX509("server");
  const XmlPtr xml(ClsXml::createNew());
  ASSERT_TRUE(cert->x509ToXmlInfo(*xml, quiet));
  for (const auto& [path, expected] : {std::pair("subject|Serial", "00A3"),
                                       {"issuer|CN", "Test Sub"},
                                       {"certVersion", "3"},
                                       {"publicKey|sequence|sequence|oid", "1.2.840.10045.2.1"}}) {
    XString content;
    xml->GetChildContent(XString(path), content);
    EXPECT_STREQ(content.getUtf8(), expected);
  }
  DataBuffer der;
  EXPECT_TRUE(XmlPtr(xml->FindChild(XString("compressedDer")))->getBinaryContent(true, false, "", der, quiet));
  EXPECT_EQ(der.view(), cert->der());
}

TEST(SystemCerts, FindsByEveryKey) {
  SystemCertsHolder holder;
  SystemCerts& certs = *holder.getSystemCerts();
  const Ref<Certificate> server = testCert("server");
  certs.addCertificate_2(server.get(), quiet);
  XString keyId;
  server->x509().getSubjectKeyIdentifier(keyId);
  EXPECT_EQ(certs.findCertificate("00A3", "Test Sub", nullptr, quiet), server.get());
  EXPECT_EQ(certs.findCertificate("a3", nullptr, "C=US, CN=Test Sub", quiet), server.get());
  EXPECT_EQ(certs.findBySubjectKeyId(keyId.getUtf8(), quiet), server.get());
  EXPECT_EQ(certs.findBySubjectDN(server->x509().subjectValues().c_str(), nullptr, quiet), server.get());
  EXPECT_EQ(certs.findByEmailAddr("aDMIN@example.com", quiet), server.get());
  EXPECT_FALSE(certs.findCertificate("A3", "Test Root", nullptr, quiet));
}

TEST(SystemCerts, NoMessageHidesAPrivateKey) {
  SystemCertsHolder holder;
  SystemCerts& certs = *holder.getSystemCerts();
  const Ref<Certificate> server = testCert("server");
  XString keyId;
  server->x509().getSubjectKeyIdentifier(keyId);
  const std::string_view key = server->x509().getSpkiDer();
  for (const Ref<Certificate>& cert :
       {server, serverWithKey(), testCert("server"), patched("server", key.substr(key.size() - 8), "otherkey")})
    certs.addCertificate_2(cert.get(), quiet);

  DataBuffer keyDer, certDer;
  EXPECT_TRUE(certs.findPrivateKey("A3", "Test Sub", nullptr, keyDer, &certDer, quiet));
  EXPECT_EQ(certDer.view(), server->x509().der());
  EXPECT_TRUE(certs.findPrivateKeyBySubjectKeyId(keyId.getUtf8(), keyDer, nullptr, quiet));
}

TEST(SystemCerts, BuildsChains) {
  const struct {
    std::vector<Ref<Certificate>> certs;  // the first one's chain is built
    bool includeRoot, skipVerify;
    const char* result;
  } cases[] = {
      {{testCert("server"), testCert("root"), testCert("sub")}, true, false, "3 to the root"},
      {{testCert("server"), testCert("root"), testCert("sub")}, false, false, "2 to the root"},
      {{testCert("v1"), testCert("v1-root")}, true, false, "2 to the root"},
      {{testCert("root")}, false, false, "0 to the root"},
      {{testCert("server"), testCert("sub")}, true, false, "2"},
      {{testCert("below-twin"), testCert("root")}, true, false, "failed"},
      {{testCert("below-twin"), testCert("root")}, true, true, "2 to the root"},
      // The issuer has the same key, and is not known.
      {{patched("sub", testX509("root")->subjectKeyId(), testX509("sub")->subjectKeyId())}, true, true, "1"},
  };
  for (const auto& [known, includeRoot, skipVerify, expected] : cases) {
    SystemCertsHolder holder;
    for (const Ref<Certificate>& cert : known) holder.getSystemCerts()->addCertificate_2(cert.get(), quiet);
    ExtPtrArray chain;
    chain.ownsObjects = true;
    bool reached;
    const bool built =
        holder.getSystemCerts()->buildCertChain(*known[0], includeRoot, skipVerify, chain, reached, quiet);
    EXPECT_EQ(built ? std::to_string(chain.getSize()) + (reached ? " to the root" : "") : "failed", expected);
  }
}

TEST(DistinguishedName, IsEditedAttributeByAttribute) {
  DistinguishedName name;
  ASSERT_TRUE(name.loadDnDer(testX509("odd-name")->subject()));
  EXPECT_TRUE(name.setDnField("2.5.4.11", AsnTag::Utf8String, "Ä & B", quiet));
  EXPECT_TRUE(name.setDnField("2.5.4.6", AsnTag::PrintableString, "US", quiet));
  EXPECT_TRUE(name.setDnField("2.5.4.65", AsnTag::Utf8String, "  ", quiet));
  EXPECT_FALSE(name.setDnField("2.5.4.3|..", AsnTag::Utf8String, "x", quiet));
  XString text;
  name.toDnString(text, quiet);
  EXPECT_STREQ(text.getUtf8(), "Title=Dr, SERIALNUMBER=42, OU=Ä & B + OU=B, E=a@b, C=US");
  DataBuffer der;
  EXPECT_TRUE(name.getDer(der) && der.containsSubstring("\x0B\x0C\x01"
                                                        "B"))
      << "the second attribute of the set stays";
}

TEST(DistinguishedName, Texts) {
  DataBuffer der;
  StringBuffer text;
  ASSERT_TRUE(
      DistinguishedName::dnToDer("c = US, O=A & B, OID.2.5.4.97=x \"1\", CN=\"a, b\", OU=d + e + L=c", der, quiet));
  ASSERT_TRUE(Der::der_to_xml(der.view(), true, true, text, quiet));
  EXPECT_EQ(text.view(),
            "<sequence><set><sequence><oid>2.5.4.6</oid><printable>US</printable></sequence></set>"
            "<set><sequence><oid>2.5.4.10</oid><ia5>A &amp; B</ia5></sequence></set>"
            "<set><sequence><oid>2.5.4.97</oid><utf8>x \"1\"</utf8></sequence></set>"
            "<set><sequence><oid>2.5.4.3</oid><utf8>a, b</utf8></sequence></set>"
            "<set><sequence><oid>2.5.4.7</oid><utf8>c</utf8></sequence>"
            "<sequence><oid>2.5.4.11</oid><utf8>d + e</utf8></sequence></set></sequence>");
  EXPECT_FALSE(DistinguishedName::dnToDer("C=US, X=1", der, quiet));
  DistinguishedName::normalizeDn("C=US, E=a@b, CN = Test", text);
  EXPECT_EQ(text.view(), "CN=Test,C=US");
  DistinguishedName::stripAttrNames("OU=a, OU=b, DC=c, C=US", text);
  EXPECT_EQ(text.view(), "a, OU=b, c, US");
}

TEST(DerToXml, WritesEachKindOfValue) {
  const std::pair<const char*, const char*> cases[] = {
      {"0201010201FF", "<sequence><int>01</int><int negative=\"1\">FF</int></sequence>"},
      {"310C030206C003010005000101FF", "<set><bits n=\"2\">C0</bits><bits n=\"0\" /><null /><bool>1</bool></set>"},
      {"A00680024142A100",
       "<contextSpecific tag=\"0\" constructed=\"1\"><contextSpecific tag=\"0\" constructed=\"0\">QUI=\r\n"
       "</contextSpecific><contextSpecific tag=\"1\" constructed=\"1\" /></contextSpecific>"},
      {"1E020041", "<universal tag=\"30\" constructed=\"0\">AEE=\r\n</universal>"},
      {"248004014124030401420000", "<octets>QUI=</octets>"},
      {"0205010203040503060401020304FF", "<sequence><int>0102030405</int><bits n=\"36\">01020304F0</bits></sequence>"},
      {"0403414243", "<octets>QUJD</octets>"},
  };
  for (const auto& [hex, expected] : cases) {
    DataBuffer der;
    StringBuffer xml;
    der.appendEncoded(hex, "hex").anyway();
    EXPECT_TRUE(Der::der_to_xml(der.view(), true, false, xml, quiet));
    EXPECT_EQ(xml.view(), expected);
  }
}

}  // namespace

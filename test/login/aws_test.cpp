#include <gtest/gtest.h>

#include "core/log/log_base.h"
#include "net/login/aws_sign.h"

using namespace tolvane;

struct Signer : _qxAwsS3 {
  Signer() {
    m_accessKey.append("AKIAIOSFODNN7EXAMPLE");
    m_secretKey.append("wJalrXUtnFEMI/K7MDENG/bPxRfiCYEXAMPLEKEY");
  }
};

// The published examples of S3.
TEST(Aws, Version4) {
  for (const auto& [query, signature] : std::initializer_list<std::pair<const char*, const char*>>{
           {"lifecycle", "fea454ca298b7da1c68078a5d1bdbfbbe0d65c699e0f91ac7a200a0136783543"},
           {"prefix=J&max-keys=2", "34b48302e7b5fa45bde8084f4b7868a86f0a534bc59db6670ed5711ef69dc6f7"}}) {
    LogNull log;
    const Signer signer;
    const std::string date = "20130524T000000Z";
    StringBuffer hash, out;
    Signer::hashPayload(nullptr, 0, hash, log);
    ASSERT_TRUE(signer.signV4({"get ",
                               {{"Host", "examplebucket.s3.amazonaws.com"},
                                {"User-Agent", "x"},
                                {"x-amz-date", date},
                                {"X-Amz-Content-SHA256", hash.getString()}}},
                              "/", query, date, hash, out, log));
    EXPECT_EQ(out.getString(),
              "AWS4-HMAC-SHA256 Credential=AKIAIOSFODNN7EXAMPLE/20130524/us-east-1/s3/aws4_request,"
              "SignedHeaders=host;x-amz-content-sha256;x-amz-date,Signature=" +
                  std::string(signature));
  }
}

TEST(Aws, Version2) {
  const std::vector<Signer::Field> withDate{{"x-amz-date", " Tue, 27 Mar 2007  21:20:26 +0000"}};
  for (const auto& [method, fields, date, signature] :
       std::initializer_list<std::tuple<const char*, std::vector<Signer::Field>, const char*, const char*>>{
           {"GET", {}, "Tue, 27 Mar 2007 19:36:42 +0000", "bWq2s1WEIj+Ydj0vQ697zp+IXMU="},
           {"DELETE", withDate, "Tue, 27 Mar 2007 21:20:27 +0000", "R4dJ53KECjStyBO5iTBJZ4XVOaI="}}) {
    LogNull log;
    StringBuffer md5, out;
    ASSERT_TRUE(Signer().signV2({method, fields}, "/johnsmith/photos/puppy.jpg", nullptr, 0, nullptr, nullptr, date,
                                md5, out, log));
    EXPECT_EQ(out.getString(), "AWS AKIAIOSFODNN7EXAMPLE:" + std::string(signature));
  }
}

TEST(Aws, Queries) {
  const struct {
    const char *query, *canonical, *decodedFirst;
  } cases[] = {
      {"b=2&a=1&acl", "a=1&acl=&b=2", "a=1&acl=&b=2"},
      {"Filter.1=x&Filter.10=y", "Filter.1=x&Filter.10=y", "Filter.1=x&Filter.10=y"},
      {"k=b&k=a", "k=a&k=b", "k=a&k=b"},
      {"q=a b/c&r=x%2f", "q=a%20b%2Fc&r=x%2F", "q=a%20b%2Fc&r=x%2F"},
      {"q=é=&r=~%", "q=%C3%A9%3D&r=~%", "q=%C3%A9%3D&r=~"},
      {"q=%41", "q=%41", "q=A"},
      {"", "", ""},
  };
  for (const auto& c : cases) {
    LogNull log;
    StringBuffer canonical, decodedFirst;
    appendAwsCanonicalQuery(c.query, canonical);
    buildAwsCanonicalQueryParams(c.query, decodedFirst, log);
    EXPECT_STREQ(canonical.getString(), c.canonical);
    EXPECT_STREQ(decodedFirst.getString(), c.decodedFirst);
  }
}

#include <gtest/gtest.h>

#include "core/log/log_base.h"
#include "mail/mime/mime_header.h"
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

// Signatures that the package aws4 makes of the same requests.
TEST(Aws, Version4OfOtherServices) {
  const struct {
    const char *service, *method, *path, *query;
    std::vector<Signer::Field> fields;
    const char *body, *signature;
  } cases[] = {
      {"s3",
       "GET",
       "/a/b%20c/%C3%BC~%281%29.txt",
       "",
       {},
       "",
       "15f04ba35b31d6290a534912781f3806dc83f86d7235181518074538990e1fd0"},
      {"s3",
       "GET",
       "/a:b/c",
       "versionId=1&acl",
       {},
       "",
       "e26a1e53a273971867b4e947ac94ef9df1658df2754f8dc5b0ed700b7c4fef3d"},
      {"s3",
       "PUT",
       "/a//b/../c",
       "partNumber=10&uploadId=x%2Fy%3D",
       {{"Content-Type", "text/plain;  charset=utf-8"}, {"X-Amz-Meta-B", " two   words "}, {"X-Amz-Meta-A", "1"}},
       "body",
       "6001b694185c399f2a676ff6103deebc90a00204972979fb15f896f6a95e4dd8"},
      {"sqs",
       "POST",
       "/123/queue",
       "Filter.1=x&Filter.10=y&Filter.2=z",
       {{"Content-Type", "application/x-www-form-urlencoded"}},
       "Action=SendMessage",
       "0e69f450f3b5c87f9e1dd80edfa3a3264e764d0bab16f9e4121258f21db0696c"},
      {"execute-api",
       "GET",
       "/v1/user:1/a%20b/%C3%BC",
       "q=a%20b%2Bc&q=a&empty=&r=%C3%BC",
       {},
       "",
       "27fe33726a7e143595081d5064c57a13c5ac4388b7e177c17d3030cf12634583"},
      {"execute-api",
       "GET",
       "/v1/(x)",
       "a.b=1&a=2&a-b=3&A=4",
       {{"X-Amz-Security-Token", "token"}},
       "",
       "2399d5d32fe40bcaa036e40b961d0c7e0252cd7722abdcb2c144bee3b56c5c68"},
  };
  for (const auto& c : cases) {
    LogNull log;
    _qxAwsS3 signer;
    signer.m_accessKey.append("AKID");
    signer.m_secretKey.append("SECRET");
    signer.m_region.setString("eu-west-1");
    signer.m_serviceName.setString(c.service);
    StringBuffer hash, out;
    Signer::hashPayload(c.body, strlen(c.body), hash, log);
    Signer::Request request{c.method, c.fields};
    for (const auto& [name, value] : std::initializer_list<std::pair<const char*, const char*>>{
             {"host", "h.example.com"}, {"x-amz-date", "20300101T120000Z"}, {"x-amz-content-sha256", hash.getString()}})
      request.fields.push_back({name, value});
    ASSERT_TRUE(signer.signV4(request, c.path, c.query, "20300101T120000Z", hash, out, log));
    EXPECT_TRUE(out.endsWith(c.signature)) << c.path << " " << out.getString();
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

// The header that is sent gets the fields that the signature covers.
TEST(Aws, FieldsOfTheRequest) {
  LogNull log;
  MimeHeader header;
  header.m_control.m_plainValues = true;
  header.addField("X-Amz-Date", "an old one", false, log);
  StringBuffer hash, out, md5;
  EXPECT_FALSE(Signer().awsAuthHeaderV4("PUT", "/a", "", header, "x", 1, hash, out, log)) << "no host";
  header.addField("Host", "h.test", false, log);
  ASSERT_TRUE(Signer().awsAuthHeaderV4("PUT", "/a", "", header, "x", 1, hash, out, log));
  EXPECT_EQ(header.valueOf("x-amz-content-sha256"), "2d711642b726b04401627ca9fbac32f5c8530fb1903cc4db02258717921a4881");
  const std::string date(header.valueOf("x-amz-date"));
  EXPECT_EQ(date.size(), 16u);
  EXPECT_TRUE(
      out.containsSubstring(("/" + date.substr(0, 8) + "/us-east-1/s3/aws4_request,SignedHeaders=host;").c_str()));
  ASSERT_TRUE(Signer().awsAuthHeaderV2("PUT", header, "/a", "x", 1, nullptr, "text/plain", "now", md5, out, log));
  EXPECT_STREQ(md5.getString(), "ndTkYSaMgDT1yFZOFVxnpg==");
}

TEST(Aws, Queries) {
  const struct {
    const char *query, *canonical, *decodedFirst;
  } cases[] = {
      {"b=2&a=1&acl", "a=1&acl=&b=2", "a=1&acl=&b=2"},
      {"Filter.1=x&Filter.10=y", "Filter.1=x&Filter.10=y", "Filter.1=x&Filter.10=y"},
      {"k=b&k=a", "k=a&k=b", "k=a&k=b"},
      {"q=a b/c&r=x%2f", "q=a%20b%2Fc&r=x%2F", "q=a%20b%2Fc&r=x%2F"},
      {"q=é=&r=~%", "q=%C3%A9%3D&r=~%", "q=%C3%A9%3D&r=~%25"},
      {"q=%41", "q=%41", "q=A"},
      {"q=100%25&r=%2541", "q=100%25&r=%2541", "q=100%25&r=%2541"},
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

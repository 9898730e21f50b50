// What other parts of the module ask of JSON, and scripts cannot reach.
#include <gtest/gtest.h>

#include <thread>

#include "core/object/ref.h"
#include "docs/json/cls_json_object.h"

using namespace tolvane;

namespace {

// Takes over the reference it is given instead of adding one, so it suits both new objects and
// those that objectOf() and cloneLastJsonData() hand out.
struct Json : Ref<ClsJsonObject> {
  explicit Json(ClsJsonObject* object = ClsJsonObject::createNew()) : Ref(adopt(object)) {}

  std::string text() const {
    LogNull log;
    StringBuffer out;
    return get()->emitToSb(out, log) ? out.getString() : "failed";
  }
};

TEST(Json, TextFromPeersMustHoldAnObject) {
  LogNull log;
  const Json json;
  StringBuffer text("old");
  ASSERT_TRUE(json->loadJson(R"({"a":{"n":5,"list":["\u00e9"]}})", log));
  EXPECT_TRUE(json->sbOfPath("a.list[0]", text, log));
  EXPECT_EQ(text.view(), "é");
  EXPECT_EQ(json->intOf("a.n", log), 5);

  // The argument is the path of a file, and it has to be taken as text, which is no object. The
  // failed call also drops the members loaded before.
  EXPECT_FALSE(json->loadJson(TEST_DATA "/classes.json", log));
  EXPECT_FALSE(json->hasMember("a"));
  text.clear();
  EXPECT_TRUE(json->emitBase64Url(text, log));
  // This is "{}" in Base64url, without padding.
  EXPECT_EQ(text.view(), "e30");
}

TEST(Json, WhatIsWholeOfACutTextIsWrittenBehindTheOutput) {
  LogNull log;
  const Json json;
  StringBuffer out("before");
  ASSERT_FALSE(json->loadJson(R"({"a":1,"b":"cut)", log));
  EXPECT_TRUE(json->emitToSb(out, log));
  EXPECT_STREQ(out.getString(), R"(before{"a":1})");
}

TEST(Json, TheLogKeepsItsDataAndGivesCopies) {
  LogNull log;
  log.getLastJsonData()->updateInt("pkcs7.signers", 2, log);
  const Json copy(log.cloneLastJsonData());
  // The copy was taken before the release and keeps its members; one taken afterwards is empty.
  log.releaseLastJsonData();
  EXPECT_EQ(copy.text(), R"({"pkcs7":{"signers":2}})");
  EXPECT_EQ(Json(log.cloneLastJsonData()).text(), "{}");
}

TEST(Json, ThreadsShareADocument) {
  LogNull log;
  const Json root;
  ASSERT_TRUE(root->loadJson(R"({"a":{}})", log));
  const Json a(root->objectOf("a", log));
  constexpr int kCount = 5000;
  // Both threads append to one list, by way of the root and of its member, and either may be the
  // one that creates it. The join has to come before the count, which is 10,000 only if no append
  // got lost.
  std::jthread writer([&] {
    LogNull own;
    for (int i = 0; i < kCount; ++i) a->updateInt("list[]", i, own);
  });
  for (int i = 0; i < kCount; ++i) root->updateInt("a.list[]", i, log);
  writer.join();
  EXPECT_EQ(root->sizeOfArray("a.list", log), 2 * kCount);
}

}  // namespace

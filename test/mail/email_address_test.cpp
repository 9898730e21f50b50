#include "mail/mime/email_address.h"

#include <gtest/gtest.h>

#include "core/lists/arrays.h"
#include "core/log/log_base.h"

namespace tolvane {
namespace {

LogNull quiet;

std::string shown(const _qxEmailAddress& mailbox) {
  return std::string(mailbox.m_friendlyName.view()) + "|" + std::string(mailbox.m_address.view());
}

struct List : ExtPtrArray {
  List() { ownsObjects = true; }
  explicit List(const char* text) : List() { _qxEmailAddress::parseEmailAddressList(text, *this, quiet); }
  std::string all() const {
    std::string out;
    for (int i = 0; i < getSize(); ++i) out += shown(static_cast<_qxEmailAddress&>(*elementAt(i))) + "\n";
    return out;
  }
  std::string written(bool q = true) const {
    StringBuffer out;
    _qxEmailAddress::emitAsMimeField(*this, 0, true, true, q, out, quiet);
    return std::string(out.view());
  }
};

TEST(EmailAddress, ReadsLists) {
  const std::pair<const char*, const char*> cases[] = {
      {"a@b, c@d", "|a@b\n|c@d\n"},
      {"a@b c@d", "|a@b\n|c@d\n"},
      {"\"Doe, Joe\" <a@b>\r\n ,Jim\tDoe<c@d>", "Doe, Joe|a@b\nJim Doe|c@d\n"},
      {"Doe, Joe <a@b>", "|Doe\nJoe|a@b\n"},
      {"Joe Doe, Jim Doe", "|Joe Doe\n|Jim Doe\n"},
      {"=?utf-8?Q?J=C3=BC,_<x?= =?utf-8?Q?y?= Doe <a@b>", "=?utf-8?Q?J=C3=BC,_<x?= =?utf-8?Q?y?= Doe|a@b\n"},
      {"joe@x.test (Joe Doe), \"joe doe\"@x.test", "|joe@x.test\n|\"joe doe\"@x.test\n"},
      {"joe@x.test <joe@x.test>, \"x\\\\\\\"\" <a@b>", "joe@x.test|joe@x.test\nx\\\"|a@b\n"},
      {"undisclosed-recipients:;", ""},
      {"a@b; Joe <c@d> ;\"Doe; J\" <e@f>, g@h (Jim);", "|a@b\nJoe|c@d\nDoe; J|e@f\n|g@h\n"},
      {"a@b, \"My friends\" : Joe: <c@d>, e@f;, Info: Joe <g@[IPv6:::1]>",
       "|a@b\nJoe:|c@d\n|e@f\nInfo: Joe|g@[IPv6:::1]\n"},
      {"Joe \"Doe <a@b>, =? <c@d>, <>, <e@f, <g@h>", "Joe Doe|a@b\n=?|c@d\n|e@f\n|g@h\n"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(List(text).all(), expected) << text;
}

TEST(EmailAddress, ReadsOneMailbox) {
  const std::pair<const char*, const char*> cases[] = {
      {"Doe, Joe <a@b>", "Doe, Joe|a@b"},
      {"\"Boss <boss@bank.test>\" <x@evil.test>", "Boss <boss@bank.test>|x@evil.test"},
      {"boss@bank.test <x@evil.test>", "boss@bank.test|x@evil.test"},
      {"\"Doe, \\\"JD\\\"\" <a@b.test>", "Doe, \"JD\"|a@b.test"},
      {"\"Joe <a@b>\"", "Joe|a@b"},
      {"\"joe doe\"@x.test", "|\"joe doe\"@x.test"},
      {"Joe <joe>", "Joe|joe"},
      {"<>", "|"},
  };
  for (const auto& [text, expected] : cases) {
    _qxEmailAddress mailbox;
    EXPECT_EQ(mailbox.loadSingleEmailAddr(text, quiet), *text != '<') << text;
    EXPECT_EQ(shown(mailbox), expected) << text;
  }
  const std::pair<const char*, const char*> domains[] = {{" a.test ", "a.test"}, {"Joe <a@b.test>", "b.test"}};
  for (const auto& [text, expected] : domains) {
    StringBuffer domain;
    EXPECT_TRUE(_qxEmailAddress::getEmailDomain(text, domain, quiet));
    EXPECT_EQ(domain.view(), expected);
  }
}

TEST(EmailAddress, NamesComeBack) {
  const char* const names[] = {"Joe", "x\" <evil@e.test>, \"y", "x\\", "Doe, Joe", "Jürgen \"J\" <x@y>, z", "日本",
                               "a@b"};
  List list;
  std::string expected;
  for (const char* name : names) {
    auto* mailbox = _qxEmailAddress::createNewObject();
    mailbox->set(name, "a@b.test\r\n");
    expected += std::string(name) + "|a@b.test\n";
    list.appendObject(mailbox);
  }
  for (const bool q : {false, true}) {
    const std::string text = list.written(q);
    List read(text.c_str());
    for (int i = 0; i < read.getSize(); ++i) static_cast<_qxEmailAddress*>(read.elementAt(i))->decodeName(quiet);
    EXPECT_EQ(read.all(), expected) << text;
  }
  // Encoded words are no way round the quotes.
  List tricky("\"=?utf-8?Q?x?= <evil@e.test>, =?utf-8?Q?y?=\" <a@b.test>");
  EXPECT_EQ(List(tricky.written().c_str()).getSize(), 1);
}

TEST(EmailAddress, WritesLists) {
  std::string longOne(30, 'a');
  longOne += "@b";
  EXPECT_EQ(List((longOne + "," + longOne + "," + longOne).c_str()).written(),
            longOne + ", " + longOne + ",\r\n " + longOne);
  List list;
  auto* mailbox = _qxEmailAddress::createNewObject();
  mailbox->set("Doe, Joe", "");
  list.appendObject(mailbox);
  EXPECT_EQ(list.written(), "Doe, Joe");
  mailbox->set("", "a@b, c@d");
  EXPECT_EQ(list.written(), "a@bc@d");  // no second recipient
}

}  // namespace
}  // namespace tolvane

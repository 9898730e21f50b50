/*
 * Runs a table of filter texts against one loaded e-mail and compares the verdict of each with the
 * expected one. A filter is parsed when its expression is constructed, and then either asked
 * whether it is readable or evaluated against the mail. The mail is loaded once and shared by the
 * whole table, so evaluation must leave it as it was.
 */
#include "mail/message/email_filter.h"

#include <gtest/gtest.h>

#include "mail/email_support.h"

namespace tolvane {
namespace {

TEST(EmailFilter, ChoosesEmails) {
  // A bare field name holds unless the field is missing or "0": X-Text chooses the mail although
  // it says "no". X-Ten shows that comparisons go by characters, as "10" sorts before "3".
  const Email2::Part email = load(
      "Subject: New ORDER (3)\r\nFrom: Joe <joe@x.test>\r\nX-Yes: 1\r\nX-No: 0\r\nX-Text: no\r\nX-Ten: 10\r\n"
      "Orders: 1\r\n\r\nHello there");
  struct {
    const char* filter;
    bool isChosen;
  } const cases[] = {
      {"subject like \"*order*\"", true},
      {"SUBJECT LIKE \"new*\"", true},
      {"subject like \"order*\"", false},
      {"subject like \"new order (3)\"", true},
      {"subject like \"new order (?)\"", false},  // "?" stands for itself
      {"subject like hello", false},              // the field "hello", which is missing
      {"x-missing like hello", true},
      {"subject contains hello", false},
      {"subject contains \"\"", true},
      {"from contains \"JOE@\"", true},
      {"body contains \"hello\"", true},
      {"x-ten >= \"3\"", false},  // texts, not numbers
      {"x-ten = \"10\"", true},
      {"x-ten <> \"10\"", false},
      {"x-yes", true},
      {"x-no", false},
      {"x-text", true},
      {"not x-missing", true},
      {"! x-yes", false},
      {"not (from contains \"joe\")", false},
      {"x-yes = \"1\" and x-no = \"0\"", true},
      {"x-yes = \"2\" AND x-no = \"0\"", false},
      {"x-yes = \"2\" or x-no = \"0\" && x-ten = \"1\"", false},  // from left to right
      {"x-ten = \"1\" && x-no = \"1\" || x-yes = \"1\"", true},
      {"x-ten = \"1\" and (x-no = \"1\" or x-yes = \"1\")", false},
      {"((subject like \"*order*\")", true},
      {"subject like \"*order*\")", true},
      {"subject = \"new \\\"order\"", false},
      {"orders", true},  // a word, that begins like another
      {"not subject contains \"new\"", false},
      {"\"quoted\"", false},
      {"", false},
      {" \r\n", false},
      {"and or not ) (", false},
  };
  // Unreadable filters can still be evaluated. The empty one is in both tables: it is not
  // readable, and it chooses nothing.
  for (const char* unreadable :
       {"garbage(", "subject contains 'a'", "subject contains", "a b", "", "\"quoted\"", "and", "x )( y"}) {
    EXPECT_FALSE(_qxExpression(unreadable).isReadable()) << unreadable;
  }
  for (const auto& each : cases) EXPECT_EQ(_qxExpression(each.filter).evaluate(*email), each.isChosen) << each.filter;
}

}  // namespace
}  // namespace tolvane

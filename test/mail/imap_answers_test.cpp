// What servers answer, as text: flags, numbers, summaries and the structures of messages.
#include <gtest/gtest.h>

#include "core/log/logger.h"
#include "mail/imap/imap_summary.h"

using namespace tolvane;

namespace {

// Fills a result set by hand, as if the lines had come from a server. The tag is fixed, so a line
// that starts with "aaab" is the one that closes the command.
struct Answers : ImapResultSet {
  Answers(const char* command, std::initializer_list<const char*> lines) {
    setCommand(command);
    setTag("aaab");
    for (const char* line : lines) getArray().appendString(line);
  }
};

std::string flagsOf(const ImapFlags& flags) {
  StringBuffer out;
  flags.toString(out);
  return out.getString();
}

std::string numbersOf(const ExtIntArray& numbers) {
  StringBuffer out;
  numbers.toDelimitedText(out, ',');
  return out.getString();
}

// "multipart/mixed() text/plain(1) application/pdf(2)*": the asterisk marks an attachment.
std::string partsOf(const ImapMsgSummary& summary) {
  // An unset part number leaves the brackets empty, as for the whole message. The order is that of
  // m_parts, so a multipart stands before its children.
  std::string out;
  for (int i = 0; i < summary.m_parts.getSize(); ++i) {
    const ImapMsgPart& part = *summary.partAt(i);
    out += std::string(i ? " " : "") + part.m_type.getString() + "/" + part.m_subType.getString() + "(" +
           part.m_partNumber.getString() + ")" + (part.m_isAttachment ? "*" : "");
  }
  return out;
}

}  // namespace

TEST(ImapAnswers, FlagsKeepTheirTextAndIgnoreCase) {
  ImapFlags flags;
  // There are two blanks between the flags. The text is split at each blank, which gives "\Seen",
  // an empty name and "\Draft", hence three names.
  flags.setFlags("\\Seen  \\Draft");
  EXPECT_EQ(flags.names().getSize(), 3);
  EXPECT_EQ(flagsOf(flags), "\\Seen  \\Draft");
  // This flag is there already in another case, so nothing is added. The removal ignores case too.
  // The empty name stays, which is why two blanks remain before "$Label1".
  flags.addFlag("\\SEEN");
  flags.removeFlag("\\draft");
  flags.addFlag("$Label1");
  EXPECT_EQ(flagsOf(flags), "\\Seen  $Label1");
  flags.setFlags("");
  EXPECT_EQ(flags.names().getSize(), 0);
}

// An untagged NO does no harm and an untagged OK does no good. The word after the tag may be in
// lower case. The tag must match as a whole, so "aaabc" isn't "aaab", and an answer without lines
// counts as a failure.
TEST(ImapAnswers, OnlyTheTaggedLineDecides) {
  LogNull log;
  EXPECT_TRUE(Answers("NOOP", {"* NO [ALERT] full\r\n", "aaab OK\r\n"}).isOK(false, log));
  EXPECT_TRUE(Answers("NOOP", {"aaab ok\r\n"}).isOK(false, log));
  EXPECT_FALSE(Answers("NOOP", {"* OK still here\r\n", "aaab NO sorry\r\n"}).isOK(false, log));
  EXPECT_FALSE(Answers("NOOP", {"aaabc OK\r\n"}).isOK(false, log));
  EXPECT_FALSE(Answers("NOOP", {}).isOK(false, log));
}

TEST(ImapAnswers, NumbersOfMessages) {
  LogNull log;
  ExtIntArray found, uids;
  // Numbers are gathered from both filled SEARCH lines. The EXISTS line, the bracketed MODSEQ and
  // the 1 in the tagged line don't count, and an empty SEARCH adds nothing.
  Answers("SEARCH", {"* 9 EXISTS\r\n", "* SEARCH 2 84 4294967295\r\n", "* SEARCH\r\n", "* SEARCH 5 (MODSEQ 917)\r\n",
                     "aaab OK SEARCH 1 completed\r\n"})
      .getSearchMessageSet(found, log);
  // The array holds signed 32-bit numbers, so 4294967295, which is 2^32 - 1, comes out as -1 with
  // its bits unchanged.
  EXPECT_EQ(numbersOf(found), "2,84,-1,5");
  // The UID may stand before or after the flags and other bracketed values. Message 3 tells none
  // and is left out, and message 1 comes twice but gives its 7 once.
  Answers("FETCH", {"* 1 FETCH (UID 7 FLAGS ())\r\n", "* 2 FETCH (FLAGS (a) MODSEQ (5) UID 8)\r\n",
                    "* 3 FETCH (FLAGS ())\r\n", "* 1 FETCH (UID 7 FLAGS (a))\r\n", "aaab OK UID FETCH completed\r\n"})
      .getUids(uids);
  EXPECT_EQ(numbersOf(uids), "7,8");
}

TEST(ImapAnswers, FlagsAreThoseOfTheMessage) {
  // The number 4 is the sequence number of one message and the UID of another, so a mix-up of the
  // two would show at once.
  const Answers answer("FETCH",
                       {"* 4 FETCH (FLAGS (\\Deleted) UID 9)\r\n", "* 5 FETCH (UID 4 FLAGS (\\Seen))\r\n",
                        "* 5 FETCH (FLAGS (\\Seen $x))\r\n", "* 6 FETCH (FLAGS (\\Draft))\r\n", "aaab OK\r\n"});
  ImapFlags flags;
  // UID 4 belongs to message 5. The later line for message 5 has no UID and is tied to it by the
  // sequence number, so its flags replace the earlier "\Seen".
  EXPECT_TRUE(answer.getFlags(4, true, flags));
  EXPECT_EQ(flagsOf(flags), "\\Seen $x");  // and not those of message 4
  EXPECT_TRUE(answer.getFlags(4, false, flags));
  EXPECT_EQ(flagsOf(flags), "\\Deleted");
  EXPECT_FALSE(answer.getFlags(77, true, flags));
}

TEST(ImapAnswers, SummariesInAnyOrderWithNewsBetweenThem) {
  LogNull log;
  // The header literal of message 1 has 41 bytes and holds what looks like the start of message 2.
  // Just its length tells where it ends. Message 2 has an unknown item X-NEW, whose value must be
  // skipped as a whole, although it has a closing bracket in quotes and another as a literal of
  // one byte.
  const Answers answer(
      "FETCH",
      {"* 1 FETCH (UID 11 FLAGS (\\Seen) RFC822.SIZE 300 BODY[HEADER] {41}\r\nSubject: * 2 FETCH (UID 12 FLAGS "
       "(x))\r\n\r\n BODYSTRUCTURE (\"TEXT\" \"PLAIN\" NIL NIL NIL \"7BIT\" 5 1))\r\n",
       "* 2 FETCH (BODY[HEADER] {0}\r\n RFC822.SIZE 5 X-NEW (a (b \")\") {1}\r\n)) UID 12)\r\n",
       "* 1 FETCH (FLAGS (\\Seen \\Flagged))\r\n", "* 9 FETCH (FLAGS ())\r\n", "aaab OK\r\n"});
  ExtPtrArray summaries;
  // The array deletes the summaries when it goes out of scope.
  summaries.ownsObjects = true;
  ASSERT_TRUE(answer.parseMultipleSummaries(summaries, log));
  // The second line for message 1 changes the summary that exists instead of adding one, and
  // message 9, for which just flags came, gets no summary.
  ASSERT_EQ(summaries.getSize(), 2);
  const auto& first = static_cast<ImapMsgSummary&>(*summaries.elementAt(0));
  EXPECT_EQ(first.m_uid, 11u);
  EXPECT_EQ(first.m_size, 300u);
  EXPECT_EQ(flagsOf(first.m_flags), "\\Seen \\Flagged");
  EXPECT_STREQ(first.m_header.getString(), "Subject: * 2 FETCH (UID 12 FLAGS (x))\r\n\r\n");
  EXPECT_EQ(partsOf(first), "TEXT/PLAIN()");
  EXPECT_EQ(static_cast<ImapMsgSummary&>(*summaries.elementAt(1)).m_uid, 12u);

  ImapMsgSummary one;
  // The search is by UID here: 12 finds message 2 with its size of 5, and 13 finds nothing.
  EXPECT_TRUE(answer.parseSummary(12, true, one, log));
  EXPECT_EQ(one.m_size, 5u);
  EXPECT_FALSE(answer.parseSummary(13, true, one, log));
}

TEST(ImapAnswers, StructuresOfMessages) {
// These macros are joined with the text beside them by the compiler, so a case reads like the
// answer it stands for.
#define TEXT "(\"TEXT\" \"PLAIN\" (\"CHARSET\" \"x\") NIL NIL \"7BIT\" 5 1 NIL NIL NIL NIL)"
#define PDF                                                                                                            \
  "(\"APPLICATION\" \"PDF\" (\"NAME\" \"a.pdf\") NIL NIL \"BASE64\" 90 NIL (\"attachment\" (\"filename\" \"a.pdf\")) " \
  "NIL)"
// An image without a disposition. In a RELATED multipart it isn't marked as an attachment, whereas
// the PDF is marked wherever it stands here.
#define IMAGE(name) "(\"IMAGE\" \"PNG\" (\"NAME\" \"" name "\") NIL NIL \"BASE64\" 90 NIL NIL NIL)"
  // The second member is what partsOf must give. Numbers follow the position among the siblings:
  // in the last case the first part can't be read and is dropped, yet the PDF keeps its number 2.
  const struct {
    const char *text, *parts;
  } cases[] = {
      {TEXT, "TEXT/PLAIN()"},
      {PDF, "APPLICATION/PDF()*"},
      {"(" TEXT PDF " \"MIXED\" (\"BOUNDARY\" \"b\") NIL NIL)", "multipart/MIXED() TEXT/PLAIN(1) APPLICATION/PDF(2)*"},
      {"((" TEXT TEXT " \"ALTERNATIVE\")" TEXT " \"MIXED\")",
       "multipart/MIXED() multipart/ALTERNATIVE(1) TEXT/PLAIN(1.1) TEXT/PLAIN(1.2) TEXT/PLAIN(2)*"},
      {"(" TEXT IMAGE("a.png") IMAGE("a.bmp") " \"RELATED\")",
       "multipart/RELATED() TEXT/PLAIN(1) IMAGE/PNG(2) IMAGE/PNG(3)"},
      // A message in the message is one part, whatever it holds.
      {"((\"MESSAGE\" \"RFC822\" NIL NIL NIL \"7BIT\" 99 (\"date\" \"s) (\" NIL NIL NIL NIL NIL NIL NIL NIL) (" TEXT PDF
       " \"MIXED\") 7 NIL NIL NIL)" PDF " \"MIXED\")",
       "multipart/MIXED() MESSAGE/RFC822(1) APPLICATION/PDF(2)*"},
      // What real servers send beside the grammar: the parts next to it stay readable.
      {"((\"RELATED\" NIL (\"ATTACHMENT\" NIL) NIL)" PDF " \"MIXED\")",
       "multipart/MIXED() multipart/RELATED(1) APPLICATION/PDF(2)*"},
      {"((\"ALTERNATIVE\")" PDF " \"MIXED\")", "multipart/MIXED() multipart/ALTERNATIVE(1) APPLICATION/PDF(2)*"},
      {"((\"text\" \"plain\" (\"charset\" \"x\") NIL NIL \"QUOTED-PRINTABLE\" 850 31 NIL \"inline\" NIL NIL)" PDF
       " \"MIXED\")",
       "multipart/MIXED() text/plain(1) APPLICATION/PDF(2)*"},
      {"((\"multipart\" \"appledouble\" (\"boundary\" \"x\") NIL NIL \"7BIT\" -1 NIL NIL NIL NIL)" PDF " \"MIXED\")",
       "multipart/MIXED() multipart/appledouble(1) APPLICATION/PDF(2)*"},
      {"(((\"application\" \"applefile\" NIL NIL NIL \"7bit\" 3 NIL NIL NIL NIL) \"appledouble\" (\"boundary\" \"b2\") "
       "(\"attachment\" (\"filename\" \"x.bin\")) NIL NIL)" PDF " \"MIXED\")",
       "multipart/MIXED() multipart/appledouble(1) application/applefile(1.1)* APPLICATION/PDF(2)*"},
      {"((\"AUDIO\" {3}\r\nOGG ({4}\r\nNAME {2}\r\n\")) NIL NIL \"BASE64\" 90)" PDF " \"MIXED\")",
       "multipart/MIXED() AUDIO/OGG(1)* APPLICATION/PDF(2)*"},
      {"((\"TEXT\" 5 5 5)" PDF " \"MIXED\")", "multipart/MIXED() APPLICATION/PDF(2)*"},
  };
  for (const auto& [text, parts] : cases) {
    ImapMsgSummary summary;
    LogNull log;
    ImapCursor cursor(text);
    summary.parseBodyStructure(cursor, log);
    EXPECT_EQ(partsOf(summary), parts) << text;
    // The cursor must have passed the whole text even when a part in it was unreadable. Otherwise
    // the items after the structure in a real answer would be read from the wrong place.
    EXPECT_TRUE(cursor.atEnd()) << text;
  }

  // File names: extended values in pieces, encoded words that belong together.
  ImapMsgSummary summary;
  LogNull log;
  // The first name comes in two pieces, "%e2%82%ac" and "%20b.png", which are joined and decoded
  // as UTF-8 to a euro sign and " b.png". In the second the blank between two encoded words is
  // dropped, which gives "ab".
  ImapCursor cursor(
      "((\"IMAGE\" \"PNG\" NIL NIL NIL \"BASE64\" 90 NIL (\"inline\" (\"filename*0*\" \"utf-8''%e2%82%ac\" "
      "\"filename*1*\" "
      "\"%20b.png\")) NIL)(\"IMAGE\" \"PNG\" (\"name\" \"=?utf-8?Q?a?= =?utf-8?Q?b?=\") NIL NIL \"BASE64\" 91) "
      "\"MIXED\")");
  EXPECT_TRUE(summary.parseBodyStructure(cursor, log));
  // The first image is an attachment although its disposition is "inline".
  ASSERT_EQ(summary.m_attachments.getSize(), 2);
  EXPECT_STREQ(summary.attachmentAt(0)->m_filename.getString(), "\u20ac b.png");
  EXPECT_STREQ(summary.attachmentAt(1)->m_filename.getString(), "ab");
  EXPECT_EQ(summary.attachmentAt(1)->m_size, 91);

  std::string deep = TEXT;
  // One text inside 41 multiparts is nested too deeply and is refused. This bounds the recursion
  // for structures that a server sends.
  for (int i = 0; i < 41; ++i) deep = "(" + deep + " \"MIXED\")";
  cursor = ImapCursor(deep);
  EXPECT_FALSE(summary.parseBodyStructure(cursor, log));
}

// Each of the texts would take minutes if any step were quadratic.
TEST(ImapAnswers, HostileOnesCostLittle) {
  const auto repeated = [](const std::string& piece, int count) {
    std::string text;
    while (count-- > 0) text += piece;
    return text;
  };
  // Each "{" looks like the start of a literal and each "=?" like that of an encoded word, but
  // none is completed. A search for the end that ran through the rest of the text each time would
  // be quadratic here.
  const std::string braces = repeated("{ ", 1000000), words = repeated("\"=?\" ", 200000);
  ImapCursor skipped(braces), taken(words);
  while (skipped.skipValue()) {
  }
  // The loop also stops when a value is refused, so this makes sure that it stopped because the
  // text was used up.
  EXPECT_TRUE(skipped.atEnd());
  for (StringBuffer text; !taken.atEnd() && taken.captureToken(text);) text.clear();
  EXPECT_TRUE(taken.atEnd());

  LogNull log;
  ImapMsgSummary summary;
  // Each group has 400 texts and the tree has 100 groups, so 40000 texts and 101 multiparts would
  // have to be stored. The parser must give up well before that.
  const std::string group = "(" + repeated("(\"TEXT\" \"PLAIN\" NIL NIL NIL \"7BIT\" 1 1)", 400) + " \"MIXED\")";
  const std::string tree = "(" + repeated(group, 100) + " \"MIXED\")";
  ImapCursor structure(tree);
  EXPECT_FALSE(summary.parseBodyStructure(structure, log));
  EXPECT_LT(summary.m_parts.getSize(), 11000);
}

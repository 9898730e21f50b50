// The session with a server that plays its part, line by line: all that no real one does on request.
#include "mail/imap/imap_engine.h"

#include "net/loopback.h"

using namespace tolvane;

namespace {

// What the client has to send, without its tag, and the answer, where "$" stands for the tag. A line that begins with
// "=" has no tag.
struct Exchange {
  // An empty answer sends nothing, so the server just goes on to the next line it expects. The
  // lines of a literal are checked this way.
  const char *line, *answer;
};

// Runs the server's side on a thread of its own while the test drives imap. The exchanges are
// played strictly in order, and a line that differs or doesn't come fails the test.
class Session {
 public:
  Session(std::initializer_list<Exchange> list, const char* first = "* OK hello\r\n")
      : m_listener(Socket2::createNew()) {
    Call call;
    // The port is 0 before this call and is used for the connection below, so listening has to
    // come first. The client can then connect even if the thread hasn't begun to accept.
    EXPECT_TRUE(m_listener->bindAndListen(*settings, m_port, 5, call.sp, call.log));
    // The list is copied because its array is gone once the session is built. The texts are not
    // copied: a test that makes them at run time has to keep them alive longer than the session.
    m_server = std::jthread([this, exchanges = std::vector(list), first] { play(exchanges, first); });
    imap.m_readTimeout = MaxWait::ms(3000);
    connected = imap.connectToImapServer(XString("127.0.0.1"), m_port, greeting, *settings, sp(), log());
  }
  // The client lets go first, which ends a wait of the server for more. Then the members are
  // destroyed in reverse order: m_server is the last one declared, so its thread is joined while
  // the listener still exists.
  ~Session() { imap.releaseConnection(); }
  SocketParams& sp() { return m_call.sp; }
  LogBase& log() { return m_call.log; }
  std::string text() { return m_call.text(); }

  Ref<_clsTls> settings = Ref<_clsTls>::adopt(new _clsTls);
  _qxImap imap;
  StringBuffer greeting;
  bool connected = false;

 private:
  void play(const std::vector<Exchange>& exchanges, const char* first) {
    // The thread has its own parameters and log, so an abort that a test sets in the client's log
    // doesn't stop the server.
    Call call;
    const Ref<Socket2> peer =
        m_listener->acceptNextConnectionHB(false, *settings, true, MaxWait::ms(5000), call.sp, call.log);
    // If no client came within five seconds there is nothing to play, and the test sees it from
    // connected.
    if (!peer) return;
    const auto say = [&](std::string_view text) {
      peer->sendBytesChecked(text.data(), uint32_t(text.size()), MaxWait::ms(3000), call.sp, call.log);
    };
    say(first);
    std::string tag;
    for (const auto& [expected, answer] : exchanges) {
      StringBuffer line;
      if (!hearUntil("\r\n", *peer, line, MaxWait::ms(3000), call.sp, call.log)) {
        ADD_FAILURE() << "did not come: " << expected;
        return;
      }
      std::string heard(line.getString(), line.getSize() - 2);
      if (*expected != '=') {
        // A tag has four characters and a blank behind it. It is kept for later lines: after a
        // literal the client sends lines without a tag, but the answer still needs the one of the
        // command.
        tag = heard.substr(0, 4);
        heard.erase(0, 5);
      }
      // Adding the bool moves the pointer past the "=", so "=" alone stands for an empty line.
      EXPECT_EQ(heard, expected + (*expected == '='));
      std::string text = answer;
      // Each "$" is replaced, also one inside a literal. The lengths in the exchanges therefore
      // count four bytes for it.
      for (size_t p; (p = text.find('$')) != text.npos;) text.replace(p, 1, tag);
      say(text);
    }
    StringBuffer rest;
    // When the list is done the client must be silent. A command that should have been refused
    // before it was sent would turn up here.
    hearUntil("\r\n", *peer, rest, MaxWait::ms(200), call.sp, call.log);
    EXPECT_STREQ(rest.getString(), "");
    peer->sockClose(true, false, MaxWait::ms(100), nullptr, call.log);
  }

  Call m_call;
  const Ref<Socket2> m_listener;
  uint32_t m_port = 0;
  std::jthread m_server;
};

}  // namespace

TEST(ImapEngine, MessagesCannotPretendToBeAnswers) {
  // The body of message 5 imitates a FETCH line and a tagged OK. Its 51 bytes are 36 for the first
  // line, 13 for "aaab OK {9}" with its line end, and 2 for the empty line. The answer for UID 6
  // before it wasn't asked for and must be passed over. The "{5}" at the end of the real tagged
  // line announces no literal.
  Session s(
      {{"UID FETCH 5 (FLAGS INTERNALDATE BODY[])",
        "* 8 EXISTS\r\n* 2 FETCH (UID 6 FLAGS (\\Deleted) BODY[] {3}\r\nabc)\r\n"
        "* 1 FETCH (UID 5 FLAGS (\\Seen) INTERNALDATE \" 5-Mar-2019 10:00:00 +0100\" BODY[] {51}\r\n"
        "* 1 FETCH (UID 5 FLAGS (\\Deleted))\r\n$ OK {9}\r\n\r\n)\r\n* 1 FETCH (FLAGS (\\Seen $))\r\n$ OK {5}\r\n"},
       {"UID FETCH 5 (FLAGS)", "* 1 FETCH (UID 5 FLAGS ())\r\n$ OK done\r\n"},
       {"FETCH 9 (UID FLAGS INTERNALDATE BODY[])", "$ OK nothing\r\n"},
       {"FETCH 9 (UID FLAGS INTERNALDATE BODY[])", "* 9 FETCH (BODY[] {0}\r\n)\r\n$ OK done\r\n"},
       {"UID FETCH 5 (BODY[2])", "* 1 FETCH (BODY[2] \"a\\\\b\" UID 5)\r\n$ OK done\r\n"},
       {"UID FETCH 5 (BODY[3])", "$ NO gone\r\n"}});
  ASSERT_TRUE(s.connected) << s.text();
  ImapFetched message;
  ASSERT_TRUE(s.imap.fetchComplete(5, true, nullptr, message, s.sp(), s.log())) << s.text();
  EXPECT_EQ(message.mime.getSize(), 51u);
  EXPECT_TRUE(message.mime.view().ends_with("OK {9}\r\n\r\n"));
  StringBuffer flags;
  message.flags.toString(flags);
  // The flags are those of the last line for message 1, which has no UID and is matched by the
  // sequence number. The "$" in it became the tag.
  EXPECT_STREQ(flags.getString(), "\\Seen aaab");
  EXPECT_STREQ(message.internalDate.getString(), " 5-Mar-2019 10:00:00 +0100");
  EXPECT_FALSE(message.response.containsSubstring("Deleted))"));
  ImapResultSet answer;  // in step
  // Had the fetch stopped at the false OK in the body, the rest of its answer would be taken for
  // the answer to this command.
  EXPECT_TRUE(s.imap.fetchMessageFlags(5, true, answer, s.sp(), s.log()) && answer.isOK(false, s.log()));

  // An OK without a message is a failure. The same command succeeds next, as a body of zero bytes
  // is still a message.
  EXPECT_FALSE(s.imap.fetchComplete(9, false, nullptr, message, s.sp(), s.log()));
  EXPECT_NE(s.text().find("No email received."), std::string::npos);
  EXPECT_TRUE(s.imap.fetchComplete(9, false, nullptr, message, s.sp(), s.log()));
  StringBuffer response;
  DataBuffer part;
  EXPECT_TRUE(s.imap.fetchAttachment(5, true, "2", response, part, s.sp(), s.log()));
  // The part came as a quoted string, in which a doubled backslash stands for one.
  EXPECT_EQ(part.view(), "a\\b");
  EXPECT_FALSE(s.imap.fetchAttachment(5, true, "3", response, part, s.sp(), s.log()));
  // Zero is no message number. It is refused before anything is sent, so the list has no line for
  // it.
  EXPECT_FALSE(s.imap.fetchComplete(0, false, nullptr, message, s.sp(), s.log()));
}

TEST(ImapEngine, WithoutAttachmentsTheTextIsFetched) {
  // The client first asks for the structure, then for the header and the text part alone. The
  // second answer gives the pieces in another order than asked, so they have to be matched by
  // name.
  Session s({{"EXAMINE \"a\"", "* 3 EXISTS\r\n* OK [UNSEEN 1] 9 EXISTS\r\n$ OK [READ-ONLY] done\r\n"},
             {"UID FETCH 5 (UID RFC822.SIZE BODYSTRUCTURE)",
              "* 1 FETCH (UID 5 BODYSTRUCTURE ((\"TEXT\" \"PLAIN\" NIL NIL NIL \"7BIT\" 5 1)(\"IMAGE\" \"PNG\" NIL NIL "
              "NIL \"BASE64\" 900000) \"MIXED\"))\r\n$ OK done\r\n"},
             {"UID FETCH 5 (FLAGS INTERNALDATE BODY.PEEK[HEADER] BODY.PEEK[1.MIME] BODY.PEEK[1])",
              "* 1 FETCH (UID 5 BODY[1] {2}\r\nhi BODY[1.MIME] {0}\r\n BODY[HEADER] {48}\r\n"
              "Content-Type: multipart/mixed;\r\n boundary=b1\r\n\r\n)\r\n$ OK done\r\n"}});
  s.imap.m_autoDownloadAttachments = false;
  ImapResultSet answer;
  bool received;
  ASSERT_TRUE(s.imap.selectOrExamine("a", true, answer, received, s.sp(), s.log())) << s.text();
  // The "9 EXISTS" behind "[UNSEEN 1]" is just the text of an OK line and doesn't change the
  // count.
  EXPECT_EQ(s.imap.m_numMessages, 3u);
  ImapFetched message;
  ASSERT_TRUE(s.imap.fetchComplete(5, true, nullptr, message, s.sp(), s.log())) << s.text();
  // The message is put together again with the boundary from its header. The MIME header of part 1
  // is empty, so "hi" follows the boundary line directly, and the image is left out entirely.
  EXPECT_EQ(message.mime.view(), "Content-Type: multipart/mixed;\r\n boundary=b1\r\n\r\n--b1\r\nhi\r\n--b1--\r\n");
}

TEST(ImapEngine, LiteralsWaitUntilTheServerWantsThem) {
  // A command is cut after each "{n}", and the client waits for a line with "+" before it sends
  // more. The untagged OK before the first "+" doesn't count as that. The three bytes of the first
  // literal are one euro sign.
  Session s({{"UID SEARCH CHARSET UTF-8 SUBJECT {3}", "* OK wait\r\n+ go\r\n"},
             {"=\xe2\x82\xac FROM {2}", "+\r\n"},
             {"=ab UNSEEN", "* SEARCH 4\r\n$ OK done\r\n"},
             {"SEARCH SUBJECT {9}", "* 3 EXISTS\r\n$ BAD no literals\r\n"},
             {"SORT (REVERSE DATE) UTF-8 ALL", "* SORT 3 2\r\n$ OK done\r\n"},
             {"APPEND \"a\" (\\Seen \\Draft) \" 5-Mar-2019 09:00:00 +0000\" {14}", "* 4 EXISTS\r\n+ go\r\n"},
             {"=a: b", ""},
             {"=", ""},
             {"=text", ""},
             {"=", "$ OK [APPENDUID 5 6] done\r\n"},
             {"APPEND \"full\" {12}", "* NO really\r\n$ NO quota\r\n"},
             {"NOOP", "$ OK\r\n"}});
  ImapResultSet found, refused, sorted, stored, full, noop;
  ASSERT_TRUE(s.imap.searchSortOrThread(true, "SEARCH", " UTF-8", "", "SUBJECT {3}\r\n\u20ac FROM {2}\r\nab UNSEEN ",
                                        found, s.sp(), s.log()));
  ExtIntArray ids;
  found.getSearchMessageSet(ids, s.log());
  EXPECT_EQ(ids.elementAt(0), 4);
  // The server refused the literal, so its text, which looks like a command, must not be sent. The
  // call still gives true as a complete answer came, and isOK tells of the refusal.
  EXPECT_TRUE(s.imap.searchSortOrThread(false, "SEARCH", "", "", "SUBJECT {9}\r\nx DELETE ", refused, s.sp(), s.log()));
  EXPECT_FALSE(refused.isOK(false, s.log()));
  EXPECT_TRUE(s.imap.searchSortOrThread(false, "SORT", "", "REVERSE DATE", "ALL", sorted, s.sp(), s.log()));

  // Bare line feeds become CR LF before the length is counted: 6 + 2 + 6 bytes make 14. The date
  // is turned into UTC, so 10:00 +0100 is sent as 09:00 +0000. One more empty line after the
  // message ends the command.
  EXPECT_TRUE(s.imap.appendMime("a", "a: b\n\ntext\n", "Tue, 5 Mar 2019 10:00:00 +0100", {.seen = true, .draft = true},
                                stored, s.sp(), s.log()))
      << s.text();
  EXPECT_STREQ(s.imap.m_lastAppendedMime.getString(), "a: b\r\n\r\ntext\r\n");
  EXPECT_STREQ(s.imap.m_lastIntermediateResponse.getString(), "* 4 EXISTS\r\n");
  // The date can't be read and is left out. The untagged NO doesn't end the wait, the tagged one
  // does, and the NOOP below shows that the message wasn't sent after it.
  EXPECT_FALSE(s.imap.appendMime("full", "a: b\r\n\r\ntext", "\r\n", {}, full, s.sp(), s.log()));
  EXPECT_TRUE(s.imap.simpleCommand("NOOP", noop, s.sp(), s.log()));
}

TEST(ImapEngine, ArgumentsCannotBecomeCommands) {
  Session s({{"NOOP", "$ OK\r\n"}});
  ImapResultSet a;
  bool received;
  // A line break with a command behind it, a bare line feed, and a zero byte. The last needs its
  // length, as the literal would end at the zero.
  for (const std::string& name : {std::string("a\"\r\nx DELETE \"b"), std::string("a\nb"), std::string("a\0b", 3)}) {
    EXPECT_FALSE(s.imap.createMailbox(name, a, s.sp(), s.log()));
    EXPECT_FALSE(s.imap.selectOrExamine(name, false, a, received, s.sp(), s.log()));
    EXPECT_FALSE(s.imap.listOrLsub(false, name, "*", a, s.sp(), s.log()));
    EXPECT_FALSE(s.imap.listOrLsub(false, "", name, a, s.sp(), s.log()));
    // c_str cuts the third name at its zero, so the line break in front makes this flag bad for
    // each of the names.
    EXPECT_FALSE(s.imap.storeFlag({5, true}, true, ("a\r\n" + name).c_str(), a, s.sp(), s.log()));
    EXPECT_FALSE(s.imap.copyMessages({5, true}, name, a, s.sp(), s.log()));
    EXPECT_FALSE(s.imap.searchSortOrThread(true, "SEARCH", "", "", name, a, s.sp(), s.log()));
    // The first literal is well formed here, so what follows it has to be checked too.
    EXPECT_FALSE(s.imap.searchSortOrThread(true, "SEARCH", "", "", "{2}\r\nab " + name, a, s.sp(), s.log()));
    EXPECT_FALSE(s.imap.searchSortOrThread(true, "SORT", name, name, "ALL", a, s.sp(), s.log()));
    EXPECT_FALSE(s.imap.appendMime(name, "a: b", "", {}, a, s.sp(), s.log()));
  }
  EXPECT_TRUE(s.imap.simpleCommand("NOOP", a, s.sp(), s.log())) << s.text();  // the first line that was sent
}

TEST(ImapEngine, LongSetsGoInPieces) {
  std::string set, line;
  while (set.size() < 10000) set += std::to_string(1000000 + 2 * set.size()) + ",";
  // Each number has seven digits and a comma, and they lie 16 apart, so no two are neighbours that
  // could be written as a range.
  set.pop_back();
  // The set is split at the last comma that leaves at most kMostOfSet characters in front of it.
  // The comma itself is dropped.
  const size_t cut = set.rfind(',', _qxImap::kMostOfSet);
  const std::string first = "UID STORE " + set.substr(0, cut) + " +FLAGS.SILENT (\\seen)";
  const std::string second = "UID STORE " + set.substr(cut + 1) + " +FLAGS.SILENT (\\seen)";
  ImapResultSet all, some;
  // The third line is answered with NO, and no fourth follows: after a refused piece the remaining
  // one isn't sent.
  Session s({{first.c_str(), "$ OK\r\n"}, {second.c_str(), "$ OK\r\n"}, {first.c_str(), "$ NO\r\n"}});
  // Blanks around the flag are cut off, and "seen" gets the backslash of a system flag.
  EXPECT_TRUE(s.imap.storeFlag({set, true}, true, " seen ", all, s.sp(), s.log()) && all.isOK(false, s.log()));
  EXPECT_TRUE(s.imap.storeFlag({set, true}, true, "seen", some, s.sp(), s.log()) && !some.isOK(false, s.log()));
  // A set of blanks is refused without a command.
  EXPECT_FALSE(s.imap.storeFlag({"  ", true}, true, "seen", some, s.sp(), s.log()));
}

TEST(ImapEngine, IdleTellsWhatIsNew) {
  // News comes in one piece with the "+", and its last line breaks off at "* 5 EXP". The rest of
  // it comes only after DONE, so the client has to keep the half line until then.
  Session s({{"IDLE", "$ BAD never heard of it\r\n"},
             {"IDLE",
              "+ idling\r\n* 24 EXISTS\r\n* OK still here\r\n* 1 RECENT\r\n* 3 FETCH (UID 7 FLAGS (\\Seen "
              "</flag><expunge>1</expunge>))\r\n* 2 VANISH {3}\r\na\r\n\r\n* 5 EXP"},
             {"=DONE", "UNGE\r\n$ OK done\r\n"},
             {"NOOP", "$ OK\r\n"},
             {"IDLE", "+\r\n$ OK ended\r\n"}});
  ImapResultSet refused, started, noop, done, noop2, again;
  XString xml;
  EXPECT_FALSE(s.imap.idleStart(refused, s.sp(), s.log()));
  ASSERT_TRUE(s.imap.idleStart(started, s.sp(), s.log())) << s.text();
  EXPECT_TRUE(s.imap.idleCheck(MaxWait::none(), xml, s.sp(), s.log()));  // what came with the answer is there
  // The untagged OK isn't reported. Characters of XML in a flag are escaped, so the flag can't add
  // an element, and a line of an unknown kind goes into raw, with its literal.
  EXPECT_STREQ(
      xml.getUtf8(),
      "<idle><exists>24</exists><recent>1</recent><flags seqnum=\"3\" uid=\"7\"><flag>\\Seen</flag><flag>&lt;/flag"
      "&gt;&lt;expunge&gt;1&lt;/expunge&gt;</flag></flags><raw>* 2 VANISH {3}\r\na\r\n\r\n</raw></idle>");
  EXPECT_TRUE(s.imap.idleCheck(MaxWait::ms(60), xml, s.sp(), s.log()));  // half a line stays
  EXPECT_STREQ(xml.getUtf8(), "<idle></idle>");
  s.log().m_abortCurrent = true;
  EXPECT_FALSE(s.imap.idleCheck(MaxWait::ms(5000), xml, s.sp(), s.log()));  // nor does an abort take it away
  s.log().m_abortCurrent = false;
  s.sp().clearResults();
  // While idling the client may send nothing but DONE, so this command fails without reaching the
  // server.
  EXPECT_FALSE(s.imap.simpleCommand("NOOP", noop, s.sp(), s.log()));
  EXPECT_TRUE(s.imap.idleDone(done, s.sp(), s.log()) && done.isOK(false, s.log())) << s.text();
  StringBuffer text;
  done.toStringBuffer(text);
  // What idleCheck has told isn't repeated. The two halves make one line, and the tag is that of
  // the second IDLE, as the refused one used "aaab".
  EXPECT_STREQ(text.getString(), "* 5 EXPUNGE\r\naaac OK done\r\n");
  EXPECT_TRUE(s.imap.simpleCommand("NOOP", noop2, s.sp(), s.log()));
  EXPECT_TRUE(s.imap.idleStart(again, s.sp(), s.log()));
  // Here the server ends the idling itself. The check sees the tagged line, so no DONE is due.
  EXPECT_TRUE(s.imap.idleCheck(MaxWait::ms(1000), xml, s.sp(), s.log()));
  EXPECT_FALSE(s.imap.m_idling);
}

TEST(ImapEngine, WhatMakesNoSenseEndsTheSession) {
  // 2147483648 is 2^31, one more than a signed 32-bit number holds. The later answers have a
  // negative length, a literal with 3 of its 50 bytes, a goodbye without a tagged line, and half a
  // line.
  for (const char* answer : {"* 1 FETCH (BODY[] {2147483648}\r\n", "* 1 FETCH (BODY[] {99999999999}\r\n",
                             "* 1 FETCH (BODY[] {-5}\r\n", "* 1 FETCH (BODY[] {50}\r\nabc", "* BYE\r\n", "* 1 FE"}) {
    Session s({{"FETCH 1 (UID FLAGS INTERNALDATE BODY[])", answer}});
    ImapFetched message;
    ImapResultSet noop;
    EXPECT_FALSE(s.imap.fetchComplete(1, false, nullptr, message, s.sp(), s.log())) << answer;
    // After such an answer nobody can tell where the next one begins, so the connection is given
    // up and later commands fail.
    EXPECT_FALSE(s.imap.isConnected(s.log()));
    EXPECT_FALSE(s.imap.simpleCommand("NOOP", noop, s.sp(), s.log()));
  }
}

// What FTP servers say in text: listings of every kind, replies, addresses.
#include "ftp/ftp_entry.h"

#include <gtest/gtest.h>

#include "text/encoding_convert.h"

using namespace tolvane;

namespace {

// Listings often leave out the year, so parse() needs a fixed present to choose one. A date may
// lie up to a day ahead: Dec 28 08:29 is taken as 2026, but Dec 28 08:31 as 2025.
constexpr int64_t kNow = 1798360200;  // 2026-12-27 08:30:00

// "kind size time owner/group permissions name"
std::string shown(const FtpEntry& entry) {
  // Indexed by entry.kind, so the order of the words has to follow the values of that enumeration.
  const char* const kinds[] = {"open", "file", "dir", "link", "special"};
  return std::string(kinds[entry.kind]) + " " + std::to_string(entry.size) + " " +
         (entry.modified == FtpEntry::kNoTime ? "-" : formatFtpTime(entry.modified)) + " " + entry.owner + "/" +
         entry.group + " " + entry.permissions + " " + entry.name;
}

// Entries are joined with "|", so an empty result means that every line was passed over.
std::string parsed(std::string_view text, FtpListForm form = FtpListForm::List, uint32_t codePage = CodePage::utf8) {
  FtpListing listing;
  listing.parse(text, form, codePage, kNow);
  std::string all;
  for (const FtpEntry& entry : listing.entries) all.append(all.empty() ? "" : "|").append(shown(entry));
  return all;
}

// A few rules behind the Unix rows: Feb 29 without a year goes back to 2024, the last leap year
// before kNow. A zone offset is subtracted, so 08:36:10 +0130 becomes 07:06:10. A year behind a
// time counts only if the time has seconds; otherwise it belongs to the name, as in "2025 a". One
// blank ends the date, and further ones are part of the name.
TEST(FtpListing, everyFormat) {
  // Rules behind the other rows: directories get size -1 whatever the server says. VMS counts
  // blocks of 512 bytes, and its version number and ".DIR" are cut from the name. Dates with dots
  // begin with the day, those with slashes and a short year with the month. In DOS listings 12:05
  // AM is 00:05 and 12:05PM is 12:05. In MVS listings PO marks a directory and PS a file.
  const struct {
    const char *text, *expected;
  } cases[] = {
      // Unix
      {"total 8\r\n-rw-r--r--   1 joe   users   6 Dec 26 08:36 a.txt\r\n\r\n",
       "file 6 20261226083600 joe/users -rw-r--r-- a.txt"},
      {"-rw-r--r--   1 joe   users   6 Jan  2  2020  a  b ", "file 6 20200102000000 joe/users -rw-r--r--  a  b "},
      {"drwxr-xr-x+  2 joe   domain users 4096 Dec 28 08:29 d", "dir -1 20261228082900 joe/domain users drwxr-xr-x+ d"},
      {"drwxr-xr-x   2 joe   4096 Dec 28 08:31 d", "dir -1 20251228083100 joe/ drwxr-xr-x d"},
      {"lrwxrwxrwx   1 0     0    5 Feb 29 10:00 l -> ../x", "link 5 20240229100000 0/0 lrwxrwxrwx l"},
      {"-rw-r--r--   1 joe   users   6 2026-12-26 08:36 a", "file 6 20261226083600 joe/users -rw-r--r-- a"},
      {"-rw-r--r--   1 joe   users   6 2026-12-26 08:36:10.123456789 +0130 a\n"
       "-rw-r--r--   1 joe   users   6 Dec 26 08:36:10 2025 a\n-rw-r--r--   1 joe   users   6 Dec 26 08:36 2025 a",
       "file 6 20261226070610 joe/users -rw-r--r-- a|file 6 20251226083610 joe/users -rw-r--r-- a|"
       "file 6 20261226083600 joe/users -rw-r--r-- 2025 a"},
      {"-rw-r--r--   1 joe   users   6 26 Dec 08:36 a", "file 6 20261226083600 joe/users -rw-r--r-- a"},
      {"-rw-r--r--   1 joe   users   6 26. Dez 08:36 a\n-rw-r--r--   1 joe   users   6 d\xE9"
       "c. 26 08:36 b\n-rw-r--r--   1 joe   users   6 12月 26  2020 c",
       "file 6 20261226083600 joe/users -rw-r--r-- a|file 6 20261226083600 joe/users -rw-r--r-- b|"
       "file 6 20201226000000 joe/users -rw-r--r-- c"},
      {"-rw-r--r--   1 joe   users   6  3月 2日 15:13 a\n-rw-r--r--   1 joe   users   6  3月 2日 2020年 b\n"
       "-rw-r--r--   1 joe   users   6 2019年 3月 2日 c",
       "file 6 20260302151300 joe/users -rw-r--r-- a|file 6 20200302000000 joe/users -rw-r--r-- b|"
       "file 6 20190302000000 joe/users -rw-r--r-- c"},
      {"-rw-r--r--   1 joe   all who work in the large house at sea   6 Dec 26 08:36 a",
       "file 6 20261226083600 joe/all who work in the large house at sea -rw-r--r-- a"},
      {"crw-rw-rw-   1 root  root  1,  3 Dec 26 08:36 null", "special 3 20261226083600 root/root crw-rw-rw- null"},
      {"drwxr-xr-x 2 a b 1 Dec 26 08:36 .\ndrwxr-xr-x 2 a b 1 Dec 26 08:36 ..", ""},
      // DOS
      {"12-26-26  08:36AM       <DIR>          sub dir", "dir -1 20261226083600 /  sub dir"},
      {"12/26/2026  08:36 PM    <DIR>          sub dir\n12/26/2026  12:05 AM             1,234 a",
       "dir -1 20261226203600 /  sub dir|file 1234 20261226000500 /  a"},
      {"12-26-2026  12:05PM               300001  a.txt", "file 300001 20261226120500 /   a.txt"},
      {"01-02-98  17:00                 5 a", "file 5 19980102170000 /  a"},
      {"2002-09-02  19:06             9,730 a", "file 9730 20020902190600 /  a"},
      // EPLF
      {"+i8388621.48594,m825718503,r,s280,\ta b.html", "file 280 19960301221503 /  a b.html"},
      {"+i8388621.50690,m824255907,/,\t514", "dir -1 19960213235827 /  514"},
      // NetWare
      {"d [RWCEAFMS] joe   512 Jan 16 18:53 login", "dir -1 20260116185300 joe/ [RWCEAFMS] login"},
      {"- [R----F--] rhesus 214059 Oct 20 15:27    cx.exe", "file 214059 20261020152700 rhesus/ [R----F--] cx.exe"},
      // VMS
      {"A.TXT;1   1/3   8-SEP-2020 16:09:01 [JOE] (RWED,RWED,RE,)",
       "file 512 20200908160901 JOE/ (RWED,RWED,RE,) A.TXT"},
      {"LONG_NAME.DIR;1\r\n      1   8-SEP-2020 16:09 [SYS,JOE] (RWE,,,)",
       "dir -1 20200908160900 JOE/SYS (RWE,,,) LONG_NAME"},
      // OS/400
      {"JOE   5263360 06/11/97 12:27:39 *FILE   A", "file 5263360 19970611122739 JOE/  A"},
      {"JOE   36864 06/11/97 12:27:39 *DIR   sub/", "dir -1 19970611122739 JOE/  sub"},
      {"JOE   5263360 29.06.13 12:27:39 *FILE   A", "file 5263360 20130629122739 JOE/  A"},
      // MVS
      {"Volume Unit    Referred Ext Used Recfm Lrecl BlkSz Dsorg Dsname\r\nMigrated                     PAY.DATA",
       "file -1 - /  PAY.DATA"},
      {" Name     VV.MM   Created       Changed      Size  Init   Mod   Id\r\n"
       "ALPHA     01.03 2020/01/02 2020/01/05 12:34   100   100     0 JOE\r\nBETA",
       "file -1 20200105123400 JOE/  ALPHA|file -1 - /  BETA"},
      {"Volume Unit    Referred Ext Used Recfm Lrecl BlkSz Dsorg Dsname\r\nAPCSPL 3380D 07/16/97 1 1 FB 80 8800 PS "
       "ETC.RPC\r\n"
       "APCSPL 3380D 1997/07/16 1 1 FB 80 8800 PO SRC",
       "file -1 19970716000000 /  ETC.RPC|dir -1 19970716000000 /  SRC"},
      // What is none of these, or broken off
      {"ls: cannot open\n-rw\nd [\n+\n12-26-26\n;1\n*FILE", ""},
  };
  // Every row gets a listing of its own, so the format found for one cannot influence the next.
  // The last row has the beginnings of several formats, and none may yield an entry.
  for (const auto& one : cases) EXPECT_EQ(parsed(one.text), one.expected) << one.text;
}

// The first blank ends the facts, and the rest of the line is the name, even with ";" and "=" in
// it. Names of facts may be in either case, the fraction of a second is dropped, and the mode
// becomes the permissions, or else the value of perm. The folder itself (cdir) and a line without
// facts give no entry.
TEST(FtpListing, factsAndNames) {
  EXPECT_EQ(
      parsed("type=cdir;modify=20261226083610; /\r\n"
             "type=file;size=6;modify=20261226083610.123;UNIX.mode=0644;UNIX.uid=7;UNIX.ownername=joe; a;b =c.txt\r\n"
             "Type=dir;Modify=20261226083610;perm=el; sub\r\ntype=OS.unix=slink:/x;size=1; l\r\nnonsense\r\n",
             FtpListForm::Facts),
      "file 6 20261226083610 joe/ 0644 a;b =c.txt|dir -1 20261226083610 / el sub|link 1 - /  l");
  // A list of bare names tells nothing else, so the kind stays open, the size is -1 and there is
  // no time.
  EXPECT_EQ(parsed(".\r\n..\r\na b\r\n", FtpListForm::Names), "open -1 - /  a b");
}

TEST(FtpListing, namesKeepTheirBytes) {
  FtpListing listing;
  // The first name is no valid UTF-8 and is read as Latin text instead, so both lines show the
  // same name. The literals are split because "\xDF" would otherwise take the "e" as another hex
  // digit.
  listing.parse(
      "Gr\xFC\xDF"
      "e\r\nGr\xC3\xBC\xC3\x9F"
      "e\r\n",
      FtpListForm::Names, CodePage::utf8, 0);
  ASSERT_EQ(listing.entries.size(), 2u);
  EXPECT_EQ(listing.entries[0].name, listing.entries[1].name);
  // Commands need the bytes the server used, not the converted name, or it would not find the
  // file.
  EXPECT_EQ(listing.entries[0].sent(),
            "Gr\xFC\xDF"
            "e");
  EXPECT_EQ(parsed("\xCE\xC4", FtpListForm::Names, 936), "open -1 - /  文");
  // A slash is refused in both uses, as the name would lead to another folder. A backslash is
  // refused only locally, where it may separate folders. Control characters other than the tab are
  // refused too, and so is the empty name, while "..a" is an ordinary name.
  const struct {
    const char* name;
    bool inCommands, locally;
  } cases[] = {{"a b", true, true},   {"..a", true, true},  {"a/b", false, false},   {"../x", false, false},
               {"a\\b", true, false}, {"a\tb", true, true}, {"a\x01", false, false}, {"", false, false}};
  for (const auto& one : cases) {
    FtpEntry entry;
    entry.name = one.name;
    EXPECT_EQ(entry.isSafeInCommands(), one.inCommands) << one.name;
    EXPECT_EQ(entry.isSafeLocally(), one.locally) << one.name;
  }
}

TEST(FtpListing, patterns) {
  FtpListing listing;
  FtpEntry entry;
  entry.name = "Ära.txt";
  // An empty pattern fits everything. "?" stands for one character and not one byte: the "Ä" that
  // it covers in "?ra.*" has two bytes in UTF-8.
  for (const char* fits : {"", "*", "*.*", "?ra.*", "*.txt", "Ä*a*t"})
    EXPECT_TRUE(listing.matches(entry, fits)) << fits;
  for (const char* not_ : {"*.TXT", "ra*", "?", "x/*.txt"}) EXPECT_FALSE(listing.matches(entry, not_)) << not_;
  listing.ignoresCase = true;
  EXPECT_TRUE(listing.matches(entry, "*.TXT"));
}

TEST(FtpReply, linesUntilTheLast) {
  using State = FtpReply::State;
  FtpReply reply;
  EXPECT_EQ(reply.addLine("220-Hello\r"), State::Unfinished);
  // Only the code of the first line with a blank behind it ends the reply. Another code, an
  // indented one or an empty line is text in between.
  for (const char* inside : {"221 no", " 220 no", "", "220-more"}) {
    EXPECT_EQ(reply.addLine(inside), State::Unfinished) << inside;
  }
  EXPECT_EQ(reply.addLine("220 end"), State::Whole);
  EXPECT_EQ(reply.message(), "Hello");
  // Each line goes to a new reply, because these are wrong only as a first line; the empty one was
  // accepted above, inside a reply.
  for (const char* wrong : {"", "22 x", "abc", "999 x", "2200 x", "<html>"}) {
    EXPECT_EQ(FtpReply().addLine(wrong), State::Malformed) << wrong;
  }
}

TEST(FtpReply, addressesAndPaths) {
  std::string text;
  uint32_t port = 0;
  EXPECT_TRUE(parsePassive("Entering Passive Mode (127,0,0,1,180,171).", text, port));
  // The last two numbers are the bytes of the port: 180 * 256 + 171 = 46251.
  EXPECT_EQ(text + ":" + std::to_string(port), "127.0.0.1:46251");
  EXPECT_TRUE(parsePassive("=10,1,2,3,0,21", text, port));
  // Port 0, a number above 255 and a missing number are refused, and a very long number must not
  // wrap round into the range.
  for (const char* wrong : {"(127,0,0,1,0,0)", "(256,0,0,1,1,1)", "(1,2,3,4,5)", "", "(1,2,3,4,5,999999999999)"}) {
    EXPECT_FALSE(parsePassive(wrong, text, port)) << wrong;
  }
  // The character behind the parenthesis is the separator, whichever the server uses, though not a
  // digit. Failure is 0, which is no usable port.
  EXPECT_EQ(parseExtendedPassive("Entering Extended Passive Mode (|||6446|)"), 6446u);
  EXPECT_EQ(parseExtendedPassive("(!!!7!)"), 7u);
  for (const char* wrong : {"", "(", "(|", "(||)", "(|||70000|)", "(|||x|)", "(11111)"})
    EXPECT_EQ(parseExtendedPassive(wrong), 0u) << wrong;
  // The number counts only with "bytes" behind it, so the "(1)" in the file name is passed over.
  // An empty file has size 0, which is why an unknown size is -1. The first size does not fit into
  // 32 bits.
  const std::pair<const char*, int64_t> announcements[] = {
      {"Opening BINARY mode data connection for a (1) (5000000000 bytes).", 5000000000},
      {"data connection (0 bytes)", 0},
      {"Accepted data connection", -1},
      {"for a (12)", -1},
      {"(-1 bytes)", -1},
      {"(", -1}};
  for (const auto& [reply, size] : announcements) EXPECT_EQ(parseAnnouncedSize(reply), size) << reply;
  // Inside the quotes a doubled quote stands for one, and the first single one ends the path. In
  // the next line three quotes in a row are therefore a pair and the end.
  EXPECT_TRUE(parseQuotedPath("\"/a \"\"b\"\" c\" is the \"cwd\"", text));
  EXPECT_TRUE(parseQuotedPath("\"/a \"\"b\"\"\" is current", text));
  EXPECT_EQ(text, "/a \"b\"");
  EXPECT_FALSE(parseQuotedPath("/a is current", text));
}

}  // namespace

// What an FTP server sends: replies, and listings in every form. Names that pass as safe stay in their directory.
#include <cstdlib>

#include "ftp/ftp_entry.h"
#include "fuzz.h"

using namespace tolvane;

FUZZ(ftp_listing, const uint8_t* data, size_t size) {
  const std::string_view text(reinterpret_cast<const char*>(data), size);
  for (const FtpListForm form : {FtpListForm::List, FtpListForm::Facts, FtpListForm::Names}) {
    // Each text is read six times, in three forms and two code pages. In 932 the second byte of a
    // character can be 0x5C, the backslash, which UTF-8 rules out.
    for (const uint32_t codePage : {65001u, 932u}) {
      FtpListing listing;
      listing.parse(text, form, codePage, 1798360200);
      for (const FtpEntry& entry : listing.entries) {
        const std::string_view sent = entry.sent();
        // The two promises concern different strings: commands carry the name as sent, where a
        // slash or a line break would do harm, while local files use the decoded name, where a
        // backslash separates folders too.
        if (entry.isSafeInCommands() && (sent.find_first_of("/\r\n") != sent.npos || sent == "..")) abort();
        if (entry.isSafeLocally() && entry.name.find_first_of("/\\") != entry.name.npos) abort();
        listing.matches(entry, text.substr(0, 20));
      }
    }
  }
}

FUZZ(ftp_reply, const uint8_t* data, size_t size) {
  std::string_view text(reinterpret_cast<const char*>(data), size);
  FtpReply reply;
  while (!text.empty()) {
    const std::string_view line = text.substr(0, text.find('\n'));
    // Removes the line and its line feed, if it has one: "ab\ncd" loses three bytes, then two.
    // Each round takes at least one byte, so the loop ends.
    text.remove_prefix(line.size() + (line.size() < text.size()));
    // If the text runs out before the reply is complete, the functions below get the message as
    // far as it came.
    if (reply.addLine(line) != FtpReply::State::Unfinished) break;
  }
  std::string out;
  uint32_t port = 0;
  // The port counts only when the call succeeds, and then must be 1 to 65535. The extended form
  // returns its port directly, and only its upper limit is checked.
  if (parsePassive(reply.message(), out, port) && (port == 0 || port > 65535)) abort();
  if (parseExtendedPassive(reply.message()) > 65535) abort();
  parseQuotedPath(reply.message(), out);
  parseFtpTime(reply.message());
}

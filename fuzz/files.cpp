// Dates, shortcut files and names from outside.
#include <cstdlib>
#include <string>

#include "core/log/log_base.h"
#include "fuzz.h"
#include "io/file_sys.h"
#include "io/shortcut.h"
#include "text/date_parser.h"

using namespace tolvane;

// Whatever was understood is a date that can be written and read again.
FUZZ(dates, const uint8_t* data, size_t size) {
  // The input has no terminating zero, which the parsers need; the copy supplies it. A zero byte
  // within the input ends the text early.
  const std::string text(data, data + size);
  TolvaneSysTime time, again;
  time.setFromUtcTimeDigits(text.c_str());
  DateParser::parseIso8601(text.c_str(), time);
  // The two calls above are made only to see that they survive. This one decides whether there is
  // a date to check.
  if (!time.setFromTimestampText(false, text.c_str())) return;
  StringBuffer written;
  DateParser::toIso8601Utc(time, written);
  // The dates are compared as Unix times, since the written text may look different from the
  // input.
  if (!DateParser::parseIso8601(written.getString(), again) || again.toUnixTime64() != time.toUnixTime64()) abort();
  time.toLocalTime();
  time.toRfc822Sb(written);
}

FUZZ(shortcut, const uint8_t* data, size_t size) {
  DataBuffer bytes;
  bytes.append(data, size);
  LogNull log;
  Shortcut shortcut;
  XString target;
  if (shortcut.parse(bytes, log)) shortcut.getTarget(target);
}

FUZZ(outside_name, const uint8_t* data, size_t size) {
  XString path, full;
  // A refused name is a good result and ends the run; only an accepted one has to prove where it
  // leads.
  if (!FileSys::combineInside(XString("/in"), XString(std::string(data, data + size).c_str()), path)) return;
  FileSys::getFullPath(path, full);
  // The final slash matters: without it "/inner/x" would pass, and so would "/in" itself.
  if (!full.view().starts_with("/in/")) abort();
}

/*
 * Writes the headers of an archive as XML, one entry element for each header, and passes over the
 * data behind them. listTar() starts the text and lets a Lister walk the source; the walk calls
 * sawHeader() for each header that it reads, which adds an entry to the caller's string.
 * appendTarListingEntry() keeps no state of its own, so an extractor can build its listing with it
 * too. Element texts are cleaned and escaped on the way.
 */
#include "archive/tar/tar_listing.h"

#include <algorithm>

#include "archive/entry_name.h"
#include "archive/tar/tar_parser.h"
#include "core/log/log_base.h"
#include "core/string/cstring.h"
#include "core/string/number_text.h"
#include "core/string/string_buffer.h"
#include "text/sys_time.h"

namespace tolvane {

static void appendXmlText(std::string& xml, std::string_view text) {
  StringBuffer clean;
  clean.append(asXmlText(text));
  clean.escapeMarkupKeepEntities();
  xml += clean.view();
}

static std::string localDate(int64_t seconds) {
  // A time outside these bounds is shown as the nearer bound. The t attribute that the caller
  // writes still has the exact seconds.
  constexpr int64_t kYear1000 = -30610224000, kYear9999 = 253370764800;
  TolvaneSysTime time;
  time.setFromUnixTime64(false, std::clamp(seconds, kYear1000, kYear9999));
  time.toLocalTime();
  StringBuffer text;
  time.toRfc822Sb(text);
  return std::string(text.view());
}

void appendTarListingEntry(std::string& xml, const TarHeader& header, std::string_view recordText) {
  const auto element = [&](const char* tag, std::string_view text, const std::string& attribute = {}) {
    xml.append("\t\t<").append(tag).append(attribute).append(">");
    appendXmlText(xml, text);
    xml.append("</").append(tag).append(">\r\n");
  };
  // The largest mode, 4294967295, is 37777777777 in octal: 11 digits and the NUL fill the array. A
  // mode of 420 gives 644.
  char octal[12];
  int64ToRadix(header.mode, octal, 8);

  xml += "\t<entry>\r\n";
  element("filename", header.path);
  element("name", header.name);
  element("prefix", header.prefix);
  element("mode", std::to_string(header.mode), std::string(" octal=\"") + octal + '"');
  element("uid", std::to_string(header.uid));
  element("gid", std::to_string(header.gid));
  element("size", std::to_string(header.size));
  element("magic", header.magic);
  element("version", header.version);
  // The old type for files is a NUL, which XML cannot hold, so its element stays empty.
  element("typeFlag", {&header.typeflag, header.typeflag ? 1u : 0u});
  element("mtime", localDate(header.mtime), " t=\"" + std::to_string(header.mtime) + '"');
  if (!header.linkname.empty()) element("linkname", header.linkname);
  if (!header.uname.empty()) element("uname", header.uname);
  if (!header.gname.empty()) element("gname", header.gname);
  if (!recordText.empty() && header.typeflag == TarType::kLongName) element("longFilename", recordText);
  if (!recordText.empty() && header.typeflag == TarType::kPax) element("extendedHeader", recordText);
  xml += "\t</entry>\r\n";
}

namespace {

class Lister : public TarParser {
 public:
  Lister(const std::string& charset, std::string& xml, LogBase& log)
      : TarParser(Mode::Listing, charset, log), m_xml(xml) {}

 private:
  void sawHeader(const TarBlock& block, const TarHeader& header, std::string_view recordText) override {
    if (m_log.m_verboseLogging) {
      StringBuffer text;
      text.append(block.toText());
      // This sequence would end the CDATA section early. Its last character becomes =3E, the
      // quoted-printable form.
      text.replaceAllOccurrences("]]>", "]]=3E");
      m_xml.append("\t\t<qp><![CDATA[").append(text.view()).append("]]></qp>\r\n");
    }
    appendTarListingEntry(m_xml, header, recordText);
  }
  Next beginEntry(const TarHeader&) override { return Next::Skip; }

  std::string& m_xml;
};

}  // namespace

bool listTar(DataSource& source, int64_t size, const std::string& charset, std::string& xml, ProgressMonitor* monitor,
             LogBase& log) {
  // What the string held before is dropped. The end is added after a failed walk too, so that the
  // root element is closed.
  xml = kTarListingBegin;
  const bool ok = Lister(charset, xml, log).readAll(source, size, monitor);
  xml += kTarListingEnd;
  return ok;
}

}  // namespace tolvane

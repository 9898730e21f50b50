// String tables as text files.
#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "core/bytes/data_buffer.h"
#include "core/bytes/grow.h"
#include "core/lists/line_file.h"
#include "core/lists/string_table.h"
#include "core/log/refuse.h"
#include "core/string/lines.h"
#include "core/string/text_view.h"
#include "core/string/xstring.h"
#include "io/staged_file.h"
#include "platform/system.h"
#include "text/char_boundary.h"
#include "text/charset.h"
#include "text/encoding_convert.h"
#include "text/old_ansi.h"
#include "text/unicode.h"

namespace tolvane {

static bool findCharset(const char* name, uint32_t& codePage, LogBase& log) {
  _qxCharset charset;
  if (!charset.setByName(name)) {
    log.LogData("invalidCharsetName", name);
    return false;
  }
  codePage = uint32_t(charset.getCodePage());
  return true;
}

// Line ends take as many bytes as any character in these.
static bool isWide(uint32_t codePage) {
  using namespace CodePage;
  for (uint32_t wide : {utf16le, utf16be, utf32le, utf32be, utf32leAlias, utf32beAlias})
    if (codePage == wide) return true;
  return false;
}

static bool readFile(const char* path, std::string& bytes, LogBase& log) {
  FILE* file = fopenUtf8(path, "r");
  if (!file) {
    log.LogLastWindowsError();
    log.LogData("path", path);
    return false;
  }
  char block[65536];
  size_t n = 0;
  bool ok = tryToGrow([&] {
    while ((n = fread(block, 1, sizeof block, file)) > 0) bytes.append(block, n);
  });
  if (!ok) {
    log.LogError("Memory allocate failed.");
  } else if (ferror(file)) {
    setLastErrorFromErrno(errno);
    log.LogLastWindowsError();
    ok = false;
  }
  fclose(file);
  return ok;
}

// The longest start of a line that fits and does not end inside a character.
static std::string_view firstPart(std::string_view line, size_t max, uint32_t codePage) {
  if (line.size() <= max) return line;
  const size_t whole = sizeOfWholeCharacters(codePage, reinterpret_cast<const uint8_t*>(line.data()), max);
  return line.substr(0, whole > 0 ? whole : max);
}

bool _qxStringTable::loadFromFile(int maxLineLen, const char* charset, const XString& path, LogBase& log) {
  CritSecExitor lock(this);
  uint32_t codePage;
  std::string bytes;
  if (!findCharset(charset, codePage, log)) return false;
  if (maxLineLen < 2) {
    log.LogDataLong("maxLineLen", maxLineLen);
    return false;
  }
  if (!readFile(path.getUtf8(), bytes, log)) return false;
  if (isOldAnsi(charset, bytes)) codePage = 1252;
  for (const uint32_t marked : {CodePage::utf8, CodePage::utf16le, CodePage::utf16be})
    if (!isWide(codePage) && bytes.starts_with(byteOrderMarkOf(marked))) codePage = marked;

  EncodingConvert converter;
  DataBuffer converted;
  if (isWide(codePage)) {
    converter.EncConvert(codePage, CodePage::utf8, bytes.data(), bytes.size(), converted, log).anyway();
    return !converted.isEmpty() && appendLines(withoutUtf8Mark(converted.view()));
  }

  const size_t max = size_t(maxLineLen) - 1;
  std::string_view rest(bytes);
  if (hasShifts(codePage)) {  // a part of a line could not be read
    converter.EncConvert(codePage, CodePage::utf8, bytes.data(), bytes.size(), converted, log).anyway();
    rest = converted.view();
    codePage = CodePage::utf8;
  }
  if (codePage == CodePage::utf8) rest = withoutUtf8Mark(rest);
  return forEachLine(rest, [&](std::string_view line) {
    do {
      std::string_view part = firstPart(line, max, codePage);
      line.remove_prefix(part.size());
      if (codePage != CodePage::utf8) {
        converted.clear();
        converter.EncConvert(codePage, CodePage::utf8, part.data(), part.size(), converted, log).anyway();
        part = converted.view();
      }
      if (!append(part)) return false;
    } while (!line.empty());
    return true;
  });
}

bool _qxStringTable::saveToFile(const char* charset, bool crlf, const XString& path, LogBase& log) {
  CritSecExitor lock(this);
  uint32_t codePage;
  if (!findCharset(charset, codePage, log)) return false;
  // All of it is converted first, so that a letter that the charset lacks leaves the old file alone.
  EncodingConvert converter;
  DataBuffer lineEnd, bytes;
  const std::string_view usual = crlf ? "\r\n" : "\n";  // which every charset has
  converter
      .EncConvert(CodePage::utf8, isWide(codePage) ? codePage : CodePage::utf8, usual.data(), usual.size(), lineEnd,
                  log)
      .anyway();
  for (size_t i = 0; i < m_ends.size(); ++i) {
    const std::string_view line = entry(i);
    const Kept kept = converter.EncConvert(CodePage::utf8, codePage, line.data(), line.size(), bytes, log);
    if (!kept || !bytes.append(lineEnd.view())) {
      log.LogDataInt64("index", int64_t(i));
      return refuse(kept, charset, log);
    }
  }
  return StagedFile::saveEdited(path.getUtf8(), bytes.view(), log);
}

}  // namespace tolvane

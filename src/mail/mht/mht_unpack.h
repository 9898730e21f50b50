// Turns a web archive, or an e-mail with an HTML body, into files: the page, and beside it the pictures, styles and
// scripts that it shows. The page then refers to these files.
//
//   MhtmlUnpack unpack;
//   unpack.m_unpackDir.setFromUtf8("out");
//   unpack.m_htmlFilename.setFromUtf8("page.html");
//   unpack.m_partsDir.setFromUtf8("page_parts");
//   unpack.m_partsUrlPath.setFromUtf8("page_parts");
//   unpack.unpackMime(archive, false, nullptr, log);
//
// The names of the parts come from the archive: none leads out of the directory, and none adds markup to the page. One
// thread at a time may use an object.
#pragma once
#include <string_view>

#include "core/string/xstring.h"

namespace tolvane {

class DataBuffer;
class LogBase;

class MhtmlUnpack {
 public:
  // False also when only some of the parts could be written; the others are there. The text is a string of a script, or
  // the bytes of a file. `htmlOut`, which may be null, gets the page too: it is appended.
  bool unpackMime(std::string_view mime, bool isString, DataBuffer* htmlOut, LogBase& log);
  bool unpackMhtFile(const char* path, LogBase& log);

  XString m_unpackDir;     // where everything goes; it is made
  XString m_htmlFilename;  // of the page, relative to that directory
  XString m_partsDir;      // for all parts; relative to that directory
  XString m_partsUrlPath;  // what the page writes in front of the names of the parts
  XString m_prefix;        // begins the name of each part
  bool m_writeHtmlFile = true;
  bool m_keepWholeHtml = true;     // otherwise only what stands in its body
  bool m_relativeUrlPaths = true;  // otherwise the page refers to the parts by their full paths
  // Off: the page stays as it is, and each part goes where it says that it lay, as long as that is below the directory.
  bool m_rewriteHtml = true;

 private:
  class Unpacking;
};

}  // namespace tolvane

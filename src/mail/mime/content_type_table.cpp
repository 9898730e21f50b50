/*
 * Finds the content type of a file by its extension. A file name is cut at its last dot; the
 * extension is looked up in the table of docs/mime_type_table.h and, if that has nothing, in the
 * table below. The lookup for loaded files uses the table below alone and answers a miss with a
 * general type, where the other two functions leave out empty.
 */
#include "mail/mime/content_type_table.h"

#include "core/string/string_buffer.h"
#include "core/string/text_view.h"
#include "docs/mime_type_table.h"

namespace tolvane {

namespace {

// Marks a miss as well: contentTypeForExtension compares the pointer, not the text, so
// lookupExtensionContentType has to return this very constant when no row fits.
constexpr const char* kUnknown = "application/octet-stream";

// What loaded files are. The list of docs/mime_type_table.h, which names attachments, differs in places.
constexpr struct {
  const char* type;
  // Parted by single blanks, as hasWord expects. A second blank in a row would make an empty word,
  // which an empty extension, as from "name.", would then match.
  std::string_view extensions;
} kTypes[] = {
    {"image/jpeg", "jpg jpeg jpe"},
    {"image/gif", "gif"},
    {"text/plain", "txt dtd java"},
    {"application/zip", "zip"},
    {"text/xml", "xml"},
    {"text/html", "htm html body"},
    {"text/javascript", "js"},
    {"application/pdf", "pdf"},
    {"application/octet-stream", "exe bin"},
    {"audio/mpeg", "abs mp1 mp2 mp3 mpa mpega"},
    {"application/postscript", "ai eps ps"},
    {"audio/aiff", "aif aifc aiff"},
    {"application/x-aim", "aim"},
    {"image/x-jg", "art"},
    {"video/x-ms-wmv", "wmv"},
    {"video/x-ms-asf", "asf asx"},
    {"audio/basic", "au snd ulw"},
    {"video/x-msvideo", "avi"},
    {"video/x-rad-screenplay", "avx"},
    {"application/x-bcpio", "bcpio"},
    {"image/bmp", "bmp dib"},
    {"application/x-cdf", "cdf"},
    {"application/x-x509-ca-cert", "cer"},
    {"application/java", "class"},
    {"application/x-cpio", "cpio"},
    {"application/x-csh", "csh"},
    {"text/css", "css"},
    {"application/msword", "doc"},
    {"text/csv", "csv"},
    {"video/x-dv", "dv"},
    {"application/x-dvi", "dvi"},
    {"text/x-setext", "etx"},
    {"application/x-gtar", "gtar"},
    {"application/x-gzip", "gz"},
    {"application/x-hdf", "hdf"},
    {"application/mac-binhex40", "hqx"},
    {"text/x-component", "htc"},
    {"image/ief", "ief"},
    {"text/vnd.sun.j2me.app-descriptor", "jad"},
    {"application/java-archive", "jar"},
    {"application/x-java-jnlp-file", "jnlp"},
    {"audio/x-midi", "kar mid midi smf"},
    {"application/x-latex", "latex"},
    {"audio/x-mpegurl", "m3u"},
    {"image/x-macpaint", "mac pnt"},
    {"application/x-troff-man", "man"},
    {"application/x-troff-me", "me"},
    {"application/x-mif", "mif"},
    {"video/quicktime", "mov qt"},
    {"video/x-sgi-movie", "movie"},
    {"video/mpeg", "mpe mpeg mpg"},
    {"video/mpeg2", "mpv2"},
    {"application/x-wais-source", "ms src"},
    {"application/x-netcdf", "nc"},
    {"application/oda", "oda"},
    {"application/x-pkcs7-mime", "p7m"},
    {"application/x-pkcs7-signature", "p7s"},
    {"image/x-portable-bitmap", "pbm"},
    {"image/pict", "pct pic pict"},
    {"image/x-portable-graymap", "pgm"},
    {"audio/x-scpls", "pls"},
    {"image/png", "png"},
    {"image/x-portable-anymap", "pnm"},
    {"image/x-portable-pixmap", "ppm"},
    {"image/x-photoshop", "psd"},
    {"image/x-quicktime", "qti qtif"},
    {"image/x-cmu-raster", "ras"},
    {"image/x-rgb", "rgb"},
    {"application/vnd.rn-realmedia", "rm"},
    {"application/x-troff", "roff t tr"},
    {"application/rtf", "rtf"},
    {"text/richtext", "rtx"},
    {"application/x-sh", "sh"},
    {"application/x-shar", "shar"},
    {"application/x-sv4cpio", "sv4cpio"},
    {"application/x-sv4crc", "sv4crc"},
    {"application/x-shockwave-flash", "swf"},
    {"application/x-tar", "tar"},
    {"application/x-tcl", "tcl"},
    {"application/x-tex", "tex"},
    {"application/x-texinfo", "texi texinfo"},
    {"image/tiff", "tif tiff"},
    {"text/tab-separated-values", "tsv"},
    {"application/x-ustar", "ustar"},
    {"image/x-xbitmap", "xbm"},
    {"image/x-xpixmap", "xpm"},
    {"image/x-xwindowdump", "xwd"},
    {"audio/x-wav", "wav"},
    {"image/vnd.wap.wbmp", "wbmp"},
    {"text/vnd.wap.wml", "wml"},
    {"application/vnd.wap.wmlc", "wmlc"},
    {"text/vnd.wap.wmls", "wmls"},
    {"application/vnd.wap.wmlscriptc", "wmlscriptc"},
    {"x-world/x-vrml", "wrl"},
    {"application/x-compress", "z"},
};

// Compares whole words without regard to letter case: for "mov qt" and QT the first pass drops
// "mov " and the second finds qt, while mo finds nothing.
bool hasWord(std::string_view words, std::string_view word) {
  while (!words.empty()) {
    const std::string_view first = words.substr(0, words.find(' '));
    if (sameNoCase(first, word)) return true;
    // The last word has no blank behind it, so the cut is held to what is left; remove_prefix is
    // undefined beyond the end.
    words.remove_prefix(std::min(first.size() + 1, words.size()));
  }
  return false;
}

}  // namespace

const char* lookupExtensionContentType(std::string_view extension) {
  // The first row that fits wins. The result is a string literal, so it stays valid while the
  // program runs and must not be freed.
  for (const auto& [type, extensions] : kTypes) {
    if (hasWord(extensions, extension)) return type;
  }
  return kUnknown;
}

void contentTypeForExtension(std::string_view extension, StringBuffer& out) {
  out.clearKeepCapacity();
  // The table for attachments goes first, so its answer counts where the two differ. As out is
  // already emptied here, the extension must not be a view of it.
  const char* type = mimeTypeOfExtension(extension);
  if (!type) type = lookupExtensionContentType(extension);
  if (type != kUnknown) out.append(type);
}

void contentTypeForFilename(std::string_view filename, StringBuffer& out) {
  out.clearKeepCapacity();
  // a.tar.gz gives gz and .png gives png. A name without a dot never gets to
  // contentTypeForExtension, which is why out is cleared here too.
  const size_t dot = filename.rfind('.');
  if (dot != filename.npos) contentTypeForExtension(filename.substr(dot + 1), out);
}

}  // namespace tolvane

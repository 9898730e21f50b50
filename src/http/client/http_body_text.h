// What the body of an HTTP response stands for: unpacked bytes, and a text in UTF-8. Any thread.
#pragma once
#include <cstdint>

namespace tolvane {

class DataBuffer;
class HttpResponseHeader;
class LogBase;
class ProgressMonitor;
class StringBuffer;

// Replaces a packed body by what is in it, of at most maxSize bytes (0: no limit). False, and the body stays as it is,
// when it can't be unpacked.
bool checkUngzipResponse(const HttpResponseHeader& header, uint64_t maxSize, DataBuffer& body, ProgressMonitor* monitor,
                         LogBase& log);

// The same for the beginning of a body that has broken off, as far as it goes.
void unpackBeginning(const HttpResponseHeader& header, DataBuffer& body, LogBase& log);
// For who wants the text in a file whose type is gzip: without a Content-Encoding nobody else unpacks it. What can't be
// unpacked, or has more than maxSize bytes (0: no limit), stays.
void unpackGzipFile(const HttpResponseHeader& header, uint64_t maxSize, DataBuffer& body, LogBase& log);

// Where the name of a charset is missing, unknown, or of one that has no such letters, the text itself tells.
void checkCharset(const DataBuffer& body, bool isHtml, StringBuffer& charset, LogBase& log);

// Whether a text is UTF-8, whatever charset the server names.
bool isUtf8Body(const DataBuffer& body);

// The body as a text, by the charset that the header or the document itself names. Bytes that are no text come as they
// are. The text replaces what out holds, and the body is emptied. NUL bytes become blanks.
void convertResponseBodyToUtf8(const HttpResponseHeader& header, DataBuffer& body, StringBuffer& out, LogBase& log);

}  // namespace tolvane

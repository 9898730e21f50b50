// What was encrypted or encoded as a text comes back with all its letters. A U+FEFF in front is one of them, where
// readers of files take it for a mark. Any thread may call it.
#pragma once
#include "core/bytes/data_buffer.h"
#include "core/string/xstring.h"
#include "text/charset.h"

namespace tolvane {

// Appends that letter, if the bytes begin with it. The rest of the text follows by the usual way. With a charset that
// asks for a mark it is one: whoever has written the bytes has put it there.
void appendFirstLetterIfMark(const _qxCharset& charset, const DataBuffer& bytes, XString& out);
void appendFirstLetterIfMark(const XString& charsetName, const DataBuffer& bytes, XString& out);

}  // namespace tolvane

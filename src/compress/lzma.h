// LZMA: method 14 of Zip. Five bytes of properties, then the coded data. Any thread may call these.
#pragma once
#include "io/data_source.h"
#include "io/output.h"

namespace tolvane {

constexpr uint64_t kLzmaUnknownSize = UINT64_MAX;  // the data ends with a mark

// Writes no size and no end mark: the reader has to know the size.
bool lzmaEncodeSource(DataSource& in, _qxOutput& out, _qxIoParams& io, LogBase& log);

// With a size field, the eight bytes behind the properties take the place of `size`. The source may be read beyond the
// end of the data.
bool lzmaDecodeSource(_qxOutput& out, DataSource& in, bool hasSizeField, uint64_t size, _qxIoParams& io, LogBase& log);

}  // namespace tolvane

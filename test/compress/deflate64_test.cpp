// Deflate64 has no encoder here: 7zz writes it, into a Zip file.
#include <gtest/gtest.h>

#include "compress/deflate.h"
#include "compress/samples.h"
#include "core/bytes/byte_order.h"
#include "core/log/log_base.h"
#include "io/data_source.h"
#include "io/output.h"
#include "io/temp_dir.h"

namespace tolvane {

TEST(Inflate, ReadsDeflate64Of7Zip) {
  // Places in the local header of a Zip file. The packed data begins behind the 30 fixed bytes,
  // the name and the extra field.
  constexpr size_t kMethodAt = 8, kPackedSizeAt = 18, kNameLengthAt = 26, kExtraLengthAt = 28, kHeaderSize = 30;
  // The second copy of far lies 60000 bytes behind the first: out of reach for Deflate with its
  // 32768, but not for Deflate64.
  const std::string far = samples::mixed(60000, 256, 0), data = samples::mixed(250000, 20, 30) + far + far;
  TempDir dir;
  dir.write("data", data);
  ASSERT_EQ(system(("7zz a -mm=Deflate64 " + dir / "a.zip" + " " + dir / "data" + " >/dev/null").c_str()), 0);
  const std::string zip = dir.read("a.zip");
  ASSERT_EQ(readUint16(true, &zip[kMethodAt]), 9);
  const size_t start = kHeaderSize + readUint16(true, &zip[kNameLengthAt]) + readUint16(true, &zip[kExtraLengthAt]);

  MemoryDataSource source;
  // The source also holds what the Zip file has behind the data, so bytesIn shows that decoding
  // stopped at the right byte.
  source.initializeMemSource(&zip[start], zip.size() - start);
  DataBuffer out;
  OutputDataBuffer sink(out);
  LogNull log;
  InflateReport report;
  ASSERT_TRUE(TolvaneDeflate::inflateFromSourcePM(false, source, sink, true, nullptr, log, &report));
  EXPECT_TRUE(out.view() == data);
  EXPECT_EQ(report.bytesIn, readUint32(true, &zip[kPackedSizeAt]));
}

}  // namespace tolvane

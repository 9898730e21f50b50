/*
 * Checks that the checksum of a file equals that of the same bytes in memory, and that a file
 * which cannot be opened gives 0.
 */
#include <gtest/gtest.h>

#include "core/bytes/checksum.h"
#include "core/log/log_base.h"
#include "core/string/xstring.h"
#include "temp_dir.h"

using namespace tolvane;

TEST(FileCrc, WholeFileOrNothing) {
  TempDir dir;
  const std::string data(100000, 'x');
  dir.write("data", data);
  LogNull log;
  XString name;
  name.setFromUtf8((dir / "data").c_str());
  EXPECT_EQ(ZipCRC::fileCRC(name, nullptr, log),
            ZipCRC::getCRC(reinterpret_cast<const uint8_t*>(data.data()), data.size()));
  name.appendUtf8(".missing");
  EXPECT_EQ(ZipCRC::fileCRC(name, nullptr, log), 0u);
}

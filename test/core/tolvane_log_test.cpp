/*
 * Leads a log through nested contexts and checks both the kept text and the file. The header of A
 * appears only once x is logged inside it, though A was entered before anything was kept, and B,
 * which is left without a message, leaves no trace.
 */
#include "core/log/tolvane_log.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <regex>
#include <sstream>

#include "core/string/string_buffer.h"

using namespace tolvane;

// The kept lines with T for the time.
static std::string kept(TolvaneLog& log) {
  StringBuffer out;
  log.getText(out);
  return std::regex_replace(out.getString(), std::regex("\\d{4}-\\d\\d-\\d\\dT\\d\\d:\\d\\d:\\d\\d[+-]\\d{4}"), "T");
}

TEST(TolvaneLog, WritesContextsOnlyWhenSomethingHappensInThem) {
  const std::string path = testing::TempDir() + "flat.log";
  std::filesystem::remove(path);
  TolvaneLog log;
  log.EnterContext("A");
  log.LogInfo("nobody keeps this");
  log.m_keep = true;
  log.setFilePath(path.c_str());
  log.EnterContext("B");
  log.LeaveContext();
  log.LogData("x", "1");
  log.LogError("y");
  log.LeaveContext();
  log.LogInfo("z");
  EXPECT_EQ(kept(log), "T A: \r\nT     x: 1\r\nT     y\r\nT z\r\n");

  log.setText("  first\r\n");
  EXPECT_EQ(kept(log), "T first\r\n");
  log.setText("   ");
  EXPECT_EQ(kept(log), "");

  // The file still has the lines that setText took out of the kept text, with the new one behind
  // them.
  std::stringstream file;
  file << std::ifstream(path, std::ios::binary).rdbuf();
  EXPECT_TRUE(
      std::regex_match(file.str(), std::regex("\\S+ A:\r\n\\S+     x: 1\r\n\\S+     y\r\n\\S+ z\r\n\\S+ first\r\n")))
      << file.str();
}

/*
 * Compares one-time password responses with published ones for a pass phrase, a seed and a count,
 * and expects an empty response for a negative count.
 */
#include "crypto/password/one_time_password.h"

#include <gtest/gtest.h>

#include "core/string/string_buffer.h"

using namespace tolvane;

TEST(OneTimePassword, AppendixCOfRfc2289) {
  const struct {
    const char* hash;
    int count;
    const char* response;
  } cases[] = {{"otp-MD4", 99, "C5E6 1277 6E6C 237A "},
               {"md5", 99, "50FE 1962 C496 5880 "},
               {"md5", 0, "9E87 6134 D904 99DD "},
               {"sha1", 99, "87FE C776 8B73 CCF9 "},
               {"md5", -1, ""}};
  StringBuffer response;
  // All rows share one buffer, so each call must replace the earlier response, and the last one
  // must empty it.
  for (const auto& c : cases) {
    computeOtpResponse("This is a test.", "TeSt", c.count, c.hash, response);
    EXPECT_STREQ(response.getString(), c.response) << c.hash;
  }
}

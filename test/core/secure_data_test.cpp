/*
 * Stores texts and bytes encrypted under a key that the caller holds, and reads them back. The
 * first store fills the empty key buffer with 32 bytes; later stores leave it as it is, and
 * reading needs the same key, so the key must be kept as long as the secrets.
 */
#include "core/bytes/secure_data.h"

#include <gtest/gtest.h>

#include "core/log/log_base.h"
#include "core/string/string_buffer.h"
#include "core/string/xstring.h"

using namespace tolvane;

TEST(SecureData, KeepsSecretsEncrypted) {
  LogNull log;
  DataBuffer key, none, out;
  qxSecureString a, b;
  out.appendStr("old");
  EXPECT_TRUE(a.getSecBytes(key, out, log));  // nothing was stored
  EXPECT_EQ(out.view(), "old");

  EXPECT_TRUE(a.setSecString(key, "p\xC3\xA4ssword", log));
  EXPECT_EQ(key.getSize(), 32u);
  const std::string first(key.view());
  EXPECT_TRUE(b.setSecString(key, "another", log));
  EXPECT_EQ(key.view(), first);
  // The text has eight characters but nine bytes, as the second one takes two in UTF-8.
  EXPECT_GE(a.getSize(), 9u);

  XString text;
  // The old text shows that reading replaces the target.
  StringBuffer sb("old");
  EXPECT_TRUE(a.getSecString(key, text, log) && b.getSecStringSb(key, sb, log));
  EXPECT_STREQ(text.getUtf8(), "p\xC3\xA4ssword");
  EXPECT_STREQ(sb.getString(), "another");
  EXPECT_FALSE(a.getSecBytes(none, out, log));

  qxSecureData data;
  EXPECT_TRUE(data.setSecData(key, "\0\1", 2, log));
  EXPECT_NE(data.getSize(), 0u);
  EXPECT_TRUE(data.getSecData(key, out, log));
  EXPECT_EQ(out.view(), std::string_view("\0\1", 2));
  EXPECT_TRUE(data.setSecData(key, nullptr, 0, log) && data.isEmpty());
}

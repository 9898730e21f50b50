/*
 * Feeds decodeKey a table of texts and checks its verdict together with the bytes it writes:
 * decoded bytes go behind what the buffer already holds, and a refused text leaves the buffer as
 * it was.
 */
#include "text/decode_key.h"

#include <gtest/gtest.h>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"

namespace tolvane {

TEST(DecodeKey, TakesWholeTextsOnly) {
  struct {
    const char *text, *encoding;
    std::string_view bytes;  // empty: refused
  } cases[] = {{"QUJD", "base64", "ABC"},
               {" QU JD\r\n", "base64", "ABC"},
               {"QUI=", "base64", "AB"},
               {"QUI=QUI=", "base64", ""},
               {"a-_b", "base64", ""},
               {"a-_b", "base64url", "\x6B\xEF\xDB"},
               {"41:42 43", "hex", "ABC"},
               {"4g", "hex", ""},
               {"0x41", "hex", ""},
               {"ifbe g", "base32", "ABC"},
               {"IFBE-G", "base32", ""},
               {"65,66", "declist", "AB"},
               {"65;66", "declist", ""},
               {"A\xC3\xB6", "iso-8859-1", "A\xF6"},
               {"A\xD0\xB6", "iso-8859-1", ""},
               {"A\xD0\xB6", "utf-8", "A\xD0\xB6"},
               {"!!!", "base64", ""},
               {"", "utf-8", ""}};
  LogNull log;
  for (const auto& [text, encoding, bytes] : cases) {
    DataBuffer out;
    out.append("before");
    // An empty expectation stands for refusal, so no row can ask for success with zero bytes; the
    // empty text in the last row is expected to be refused.
    EXPECT_EQ(decodeKey(std::string_view(text), encoding, out, log), !bytes.empty()) << text;
    EXPECT_EQ(out.view(), "before" + std::string(bytes)) << text;
  }
}

}  // namespace tolvane

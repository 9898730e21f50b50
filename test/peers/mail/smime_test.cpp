// What openssl signed is still signed after we read and wrote it.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "core/log/log_base.h"
#include "mail/mime/mime_message.h"

namespace tolvane {
namespace {

// A signature covers the exact bytes of the signed part, so loading and writing must not touch a
// blank or a line end in it.
TEST(Smime, SignaturesSurvive) {
  namespace fs = std::filesystem;
  const fs::path folder = fs::temp_directory_path() / ("tolvane_smime_" + std::to_string(getpid()));
  fs::create_directories(folder);
  const auto run = [&](const std::string& commands) {
    return std::system(("set -e; cd " + folder.string() + "; exec 2>errors; " + commands).c_str()) == 0;
  };
  // The last one has no CR LF anywhere, as mail stored on Linux.
  ASSERT_TRUE(
      run("openssl req -x509 -newkey rsa:2048 -nodes -keyout key -out cert -subj /CN=joe -days 2;"
          "printf 'Content-Type: text/plain; charset=utf-8\\n\\nGr\\303\\274\\303\\237e\\n\\nEnd \\n' > part;"
          "sign() { openssl cms -sign -in part -signer cert -inkey key $1; }; sign > 0; sign -crlfeol > 1; tr -d '\\r' "
          "< 0 > 2"));
  // 0 is signed normally, 1 with -crlfeol, and 2 is 0 without its CRs.
  for (const char* name : {"0", "1", "2"}) {
    LogNull log;
    DataBuffer text, written;
    MimeMessage2 message;
    ASSERT_TRUE(text.loadFileUtf8((folder / name).c_str(), &log));
    ASSERT_TRUE(message.loadMimeCompleteDb(text, log));
    // The outer header is not covered by the signature, so changing it must do no harm.
    message.setHeaderField("Subject", "new", log);
    message.getMimeTextDb(written, false, log);
    ASSERT_TRUE(written.saveToFileUtf8((folder / "written").c_str(), &log));
    // openssl is the judge here and accepts the self-signed certificate because it is given as the
    // CA. The blank after "End" has to survive for this to succeed.
    EXPECT_TRUE(run("openssl cms -verify -in written -CAfile cert -out text")) << name;
  }
  fs::remove_all(folder);
}

}  // namespace
}  // namespace tolvane

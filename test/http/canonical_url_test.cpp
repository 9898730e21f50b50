/*
 * Checks that canonicalizeUrl() brings different spellings of an address to one: host in lower
 * case, without login, fragment, default port or the root's index page.
 */
#include "http/message/canonical_url.h"

#include <gtest/gtest.h>

#include "core/call/io_params.h"
#include "core/log/log_base.h"

using namespace tolvane;

TEST(CanonicalUrl, OnePageOneForm) {
  // Port 8080 stays, as it is not the default, and so does the index page in a subfolder.
  for (const auto& [url, expected] : std::initializer_list<std::pair<const char*, const char*>>{
           {"HTTPS://joe:pw@192.0.2.1:443/Index.html?a=1#top", "https://192.0.2.1/?a=1"},
           {"http://192.0.2.1:80/default.asp", "http://192.0.2.1/"},
           {"http://192.0.2.1:8080/a/index.html", "http://192.0.2.1:8080/a/index.html"},
           {"https://LocalHost", "https://localhost/"}}) {
    SocketParams sp;
    LogNull log;
    StringBuffer out;
    canonicalizeUrl(url, sp, log, out);
    EXPECT_STREQ(out.getString(), expected);
  }
}

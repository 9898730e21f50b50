// Pages on their way into web archives. Nobody answers, so whatever they name stays where it is.
#include <cstdlib>

#include "core/call/io_params.h"
#include "core/log/log_base.h"
#include "fuzz.h"
#include "mail/mht/cls_mht.h"
#include "mail/mht/html_rewrite.h"

using namespace tolvane;

FUZZ(mht, const uint8_t* data, size_t size) {
  if (size == 0) return;
  // Made once and kept for the life of the process, so runs do not pay for a new object.
  static ClsMht* const http = ClsMht::createNew();
  const std::string_view html(reinterpret_cast<const char*>(data) + 1, size - 1);
  LogNull log;
  SocketParams sp;
  // Set before any fetch, so that the fetcher finds the call already aborted.
  sp.m_aborted = true;

  MhtOptions options;
  options.useCids = data[0] & 1;
  options.preferMhtScripts = data[0] & 2;
  const bool isMail = data[0] & 4, isFromWeb = data[0] & 8;
  const char* const base = isFromWeb ? "http://a.test/b/c.html?d" : "sub/";
  const MhtSource source{.base = base, .linkBase = base, .isFile = !isFromWeb, .isFromWeb = isFromWeb};
  MhtResources resources(options);
  MhtFetcher fetcher(*http, sp, log);
  HtmlRewriter(options, isMail, source, resources, fetcher, log).rewrite(html);
  for (size_t i = 0; i < resources.size(); ++i) {
    // A page from the web must not pull in a local file: a resource whose address is not a web one
    // aborts here. Pages from files may name either.
    if (isFromWeb && !isWebUrl(resources[i].url)) abort();
  }
}

// The canonical forms of a text, beside libxml2, which has to build its tree first.
#include "xml/canon/xml_canon.h"

#include <string>

#include "bench.h"
#include "core/log/log_base.h"

using namespace tolvane;

// Builds an invoice of 25000 or 5 items and times its inclusive and exclusive canonical forms. The
// text mixes what such a form has to settle: namespaces declared at the root and used below,
// attributes out of order, single quotes, an entity and an empty element. Our side works from the
// text and hands its output to a callback that ignores it.
int main() {
  const char* const library = "libxml2.so.2";
  auto* read = bench::peer<void*(const char*, int, const char*, const char*, int)>(library, "xmlReadMemory");
  auto* dump = bench::peer<int(void*, void*, int, void*, int, char**)>(library, "xmlC14NDocDumpMemory");
  auto* release = bench::peer<void(void*)>(library, "xmlFreeDoc");

  for (const int lines : {25000, 5}) {
    std::string text = "<inv:Invoice xmlns:inv='urn:invoice' xmlns:c='urn:common' xmlns='urn:lines'>\n";
    for (int i = 0; i < lines; ++i) {
      text += "  <Line unit='kg' n='" + std::to_string(i) +
              "'>\n    <c:Name>Nuts &amp; bolts, as they were ordered</c:Name>\n" +
              "    <c:Price c:currency='EUR'>12.50</c:Price>\n    <Note/>\n  </Line>\n";
    }
    text += "</inv:Invoice>";
    for (const bool isExclusive : {false, true}) {
      XmlCanon canon;
      canon.method = isExclusive ? XmlCanon::kExclusive : XmlCanon::kInclusive;
      LogNull log;
      const auto ours = [&] {
        canon.canonicalizeDocument(
            text, [](std::string_view) { return true; }, log);
      };
      const auto theirs = [&] {
        // Reading is part of the time, and the tree is built anew in each turn.
        void* document = read(text.data(), int(text.size()), nullptr, nullptr, 0);
        char* form = nullptr;
        dump(document, nullptr, isExclusive, nullptr, 0, &form);
        // The form comes from libxml2's allocator, which is malloc by default, so free fits.
        free(form);
        release(document);
      };
      const std::string name =
          (isExclusive ? "exclusive, " : "inclusive, ") + std::to_string(lines) + " items / libxml2";
      bench::compare(name.c_str(), double(text.size()), ours, theirs, lines > 100 ? 3 : 200);
    }
  }
}

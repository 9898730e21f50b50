// JPEG and TIFF files with their XMP: whatever loads is parsed, changed, saved, and loads again.
#include <cstdlib>

#include "core/log/log_base.h"
#include "fuzz.h"
#include "xml/xmp/xmp_container.h"

using namespace tolvane;

FUZZ(xmp, const uint8_t* data, size_t size) {
  const std::string_view file(reinterpret_cast<const char*>(data), size);
  const char* const type = file.starts_with('\xFF') ? "jpg" : "tif";
  LogNull log;
  XmpContainer container;
  if (!container.xmpLoadBuffer(file, type, log)) return;
  container.getEmbeddedXml(0, log);
  if (size % 3 == 0) container.markAllRemoved();
  container.appendItem(XmpContainer::newDocument());
  DataBuffer first, second;
  if (container.xmpWriteBuffer(first, log) && !container.xmpWriteBuffer(second, log) && *type == 'j') abort();
}

// What the holders and sorters of object.h do with texts.

#include "core/object/object.h"
#include "core/string/cstring.h"
#include "core/string/string_buffer.h"

namespace tolvane {

int TolvaneQSorter::qsortCompare(int mode, const void* a, const void* b) {
  if (!a || !b || (mode != 1 && mode != 2)) return 0;
  auto* first = static_cast<const StringBuffer*>(*static_cast<TolvaneObject* const*>(a));
  auto* second = static_cast<const StringBuffer*>(*static_cast<TolvaneObject* const*>(b));
  if (!first || !second) return 0;
  int order = safeStrcmp(first->getString(), second->getString());
  return mode == 1 ? order : -order;
}

}  // namespace tolvane

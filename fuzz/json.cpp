// JSON text, and paths and events that edit a document.
#include <cstdlib>

#include "core/object/ref.h"
#include "docs/json/cls_json_object.h"
#include "fuzz.h"

using namespace tolvane;

// What was written once is read and written to the same text again.
FUZZ(json, const uint8_t* data, size_t size) {
  const auto json = Ref<ClsJsonObject>::adopt(ClsJsonObject::createNew());
  LogNull log;
  StringBuffer first, second;
  json->loadJson({reinterpret_cast<const char*>(data), size}, log);
  if (!json->emitToSb(first, log)) return;
  if (!json->loadJson(first.view(), log) || !json->emitToSb(second, log)) abort();
  if (first.view() != second.view()) abort();
}

// Each line is a letter for the operation and its argument. One handle stays on the root, another wanders.
FUZZ(json_edit, const uint8_t* data, size_t size) {
  const auto root = Ref<ClsJsonObject>::adopt(ClsJsonObject::createNew());
  auto other = Ref<ClsJsonObject>::adopt(root->GetDocRoot());
  XString argument, out;
  for (std::string_view rest(reinterpret_cast<const char*>(data), size); !rest.empty();) {
    const std::string_view line = rest.substr(0, rest.find('\n', 1));
    rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    argument.setFromUtf8N(line.data() + 1, line.size() - 1);
    ClsJsonObject& json = line[0] & 0x20 ? *root : *other;  // small letters, capitals
    LogNull log;
    switch (line[0] | 0x20) {
      case 'l':
        json.loadJson(argument.view(), log);
        break;
      case 'u':
        json.UpdateString(argument, argument);
        break;
      case 'i':
        json.AddObjectAt(int32_t(line.size() % 4), argument);
        break;
      case 'd':
        json.Delete(argument);
        break;
      case 'e':
        json.FirebaseApplyEvent(XString(line.size() % 2 ? "put" : "patch"), argument);
        break;
      case 'o':
        if (ClsJsonObject* found = json.ObjectOf(argument)) other = Ref<ClsJsonObject>::adopt(found);
        break;
      default:
        json.StringOf(argument, out);
    }
  }
  root->Emit(out);
  other->Emit(out);
}

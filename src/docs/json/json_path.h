// Finds a value by a path such as  orders[i].address."zip.code"  below a JSON object. The caller holds the document's
// lock.
//
// Names are separated by the delimiter, and stand in double quotes when they hold it. An index is a number, or i, j or
// k for the variable of that name.
#pragma once
#include <cstdint>

namespace tolvane {

class JsonNode;
class JsonValue;
class LogBase;

struct JsonPathSettings {
  char delimiter = '.';
  int32_t i = 0, j = 0, k = 0;
};

enum class JsonPathMode : bool {
  Find,
  // What is missing is appended: on the way an object or array, at the end an empty string. A missing element is
  // appended whatever its index.
  Create,
};

struct JsonPlace {
  JsonValue* value = nullptr;  // null when the path leads nowhere; the log says why
  JsonNode* parent = nullptr;
  int32_t index = -1;  // in the parent
};

JsonPlace lookupPath(JsonNode& object, const char* path, const JsonPathSettings& settings, JsonPathMode mode,
                     LogBase& log);

}  // namespace tolvane

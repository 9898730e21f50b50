#include "docs/json/json_path.h"

#include <cstring>
#include <initializer_list>
#include <optional>

#include "core/log/log_base.h"
#include "core/string/cstring.h"
#include "core/string/number_text.h"
#include "docs/json/json_doc.h"

namespace tolvane {

namespace {

constexpr const char* kSyntaxError = "JSON path syntax error..";
constexpr const char* kExpectedStep = "Expected a '.' or '[' char.";

class PathWalker {
 public:
  PathWalker(const char* path, const JsonPathSettings& settings, JsonPathMode mode, LogBase& log)
      : m_p(path), m_settings(settings), m_creates(mode == JsonPathMode::Create), m_log(log) {}

  JsonPlace walk(JsonNode* node) {
    while (node) {
      m_inObject = node->isObject();
      const int32_t index = m_inObject ? findMember(*node) : findElement(*node);
      JsonValue* value = node->find(index);
      if (!value) break;
      if (!*m_p) return {value, node, index};
      node = m_inObject ? enterMember(*value) : enterElement(*value);
    }
    return {};
  }

 private:
  int32_t findMember(JsonNode& object) {
    skipSpace();
    if (atDelimiter()) ++m_p;
    if (!*m_p) return -1;
    m_step = m_p;
    const std::optional<std::string_view> text = readName();
    if (!text) return fail({kSyntaxError}), -1;
    const JsonItem name = JsonItem::name(*text);
    const int32_t index = object.indexOfMember(name.text());
    if (index >= 0) return index;
    if (m_creates) {
      object.insertMember(-1, name, whatThePathNeeds());
      return int32_t(object.size()) - 1;
    }
    m_log.LogError("JSON member not found.");
    m_log.LogDataSb("memberName", StringBuffer(*text));
    return fail({}), -1;
  }

  std::optional<std::string_view> readName() {
    if (*m_p != '"') {
      const char* start = m_p;
      while (*m_p && !atDelimiter() && *m_p != '[' && (*m_p == ' ' || !isTextSpace(*m_p))) ++m_p;
      return std::string_view(start, m_p);
    }
    const char* start = ++m_p;
    for (; *m_p && *m_p != '"'; ++m_p) {
      if (*m_p == '\\' && !*++m_p) return std::nullopt;
    }
    const std::string_view name(start, m_p);
    if (*m_p) ++m_p;
    return name;
  }

  JsonNode* enterMember(const JsonValue& value) {
    if (atDelimiter()) {
      ++m_p;
      return value.object() ? value.object() : fail({"Value expected to be an object.", kSyntaxError});
    }
    if (*m_p == '[') return value.array() ? value.array() : fail({"Value expected to be an array.", kSyntaxError});
    return fail({kExpectedStep, "JSON path syntax error (2)."});
  }

  // The path stands at a "[".
  int32_t findElement(JsonNode& array) {
    m_step = m_p;
    const char* close = std::strchr(m_p, ']');
    if (!close) return fail({"Did not find closing ']' in JSON path."}), -1;
    const int32_t index = indexOf(m_p + 1);
    m_p = close + 1;
    skipSpace();
    if (array.has(index)) return index;
    if (!m_creates) {
      m_log.LogError("JSON array index out-of-bounds");
      m_log.LogDataLong("index", index);
      return fail({}), -1;
    }
    if (*m_p && !atDelimiter() && *m_p != '[') return fail({"invalid path during auto-create (2)"}), -1;
    array.insertElement(-1, whatThePathNeeds());
    return int32_t(array.size()) - 1;
  }

  int32_t indexOf(const char* text) const {
    switch (asciiLower(*text)) {
      case 'i':
        return m_settings.i;
      case 'j':
        return m_settings.j;
      case 'k':
        return m_settings.k;
      case '*':
      case ']':
        return -1;
      default:
        return parseDecimalInt(text);
    }
  }

  JsonNode* enterElement(const JsonValue& value) {
    constexpr const char* kError = "JSON path syntax error (1).";
    if (atDelimiter()) {
      ++m_p;
      return value.object() ? value.object() : fail({"JSON path error: expected an object.", kExpectedStep, kError});
    }
    if (*m_p != '[') return fail({kExpectedStep, kError});
    if (value.object()) return fail({"JSON path error: expected an array.", kExpectedStep, kError});
    m_step = m_p;
    return value.array() ? value.array() : fail({"Not an array value"});
  }

  JsonItem whatThePathNeeds() const {
    return !*m_p ? JsonItem::string("") : *m_p == '[' ? JsonItem::array() : JsonItem::object();
  }

  bool atDelimiter() const { return *m_p == m_settings.delimiter; }

  void skipSpace() {
    while (isTextSpace(*m_p)) ++m_p;
  }

  JsonNode* fail(std::initializer_list<const char*> messages) {
    for (const char* message : messages) m_log.LogError(message);
    m_log.LogData(m_inObject ? "jsonPath2" : "jsonPath", m_step);
    return nullptr;
  }

  const char* m_p;
  const char* m_step = "";  // the path from the current step on
  bool m_inObject = true;
  const JsonPathSettings m_settings;
  const bool m_creates;
  LogBase& m_log;
};

}  // namespace

JsonPlace lookupPath(JsonNode& object, const char* path, const JsonPathSettings& settings, JsonPathMode mode,
                     LogBase& log) {
  const JsonPlace place = PathWalker(path ? path : "", settings, mode, log).walk(&object);
  if (log.m_verboseLogging && place.value && place.parent->isObject()) log.LogInfo("Returning value or object..");
  return place;
}

}  // namespace tolvane

// JsonObject: keeps a copy of a Firebase database up to date by the "put" and "patch" events of its stream.
#include <algorithm>

#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "docs/json/cls_json_object.h"
#include "docs/json/json_doc.h"
#include "docs/json/json_parser.h"

namespace tolvane {

namespace {

JsonPathSettings withSlashes(JsonPathSettings settings) {
  settings.delimiter = '/';
  return settings;
}

bool isRoot(const StringBuffer& path) { return path.isEmpty() || path.equals("/"); }

bool allDigits(std::string_view text) { return !text.empty() && std::ranges::all_of(text, isAsciiDigit); }

// A JSON number without exponent. Dates, versions and postal codes such as 01234 would break the document when bare.
bool isPlainNumber(std::string_view text) {
  if (text.starts_with('-')) text.remove_prefix(1);
  const size_t point = text.find('.');
  const std::string_view whole = text.substr(0, point);
  return allDigits(whole) && (whole == "0" || whole[0] != '0') &&
         (point == text.npos || allDigits(text.substr(point + 1)));
}

void assignObject(JsonValue& value, std::string_view json) {
  auto source = parseJsonDoc(json);
  value.assign(JsonItem::object());
  value.object()->adopt(std::move(source));
}

// The data tell by their look what they are, but what is known to be a string is no JSON text.
void assignByLook(JsonValue& value, std::string_view data, int32_t type) {
  if (type != kJsonString && data.starts_with('{')) return assignObject(value, data);
  if (type != kJsonString && data.starts_with('"')) {
    const size_t last = data.rfind('"');
    return value.assign(last > 0 ? JsonItem::name(data.substr(1, last - 1)) : JsonItem::string(data));
  }
  const bool bare = type == kJsonNull || data == "true" || data == "false" || isPlainNumber(data);
  value.assign(bare ? JsonItem::bare(data) : JsonItem::string(data));
}

void patchMember(JsonNode& target, const JsonValue& storedName, const JsonValue& value, LogBase& log) {
  const LogContextExitor context(log, "patchMember", log.m_verboseLogging);
  StringBuffer decodedName;
  storedName.appendText(decodedName);
  const JsonItem name = JsonItem::string(decodedName.view());
  int32_t index = target.indexOfMember(name.text());
  if (index < 0) index = target.indexOfMember(storedName.stored());
  if (log.m_verboseLogging) {
    log.LogData("patchMemberType", jsonTypeName(value.type()));
    log.LogDataSb("patchMemberName", decodedName);
    log.LogInfo(index < 0 ? "patch member does not yet exist, adding new member..."
                          : "patch member already exists, replacing member...");
  }
  if (value.array() || value.isMissing()) return;
  StringBuffer json;
  if (value.object() && !value.appendText(json)) {
    log.LogError("Failed to get object at index");
    return;
  }
  JsonValue& place = index < 0 ? target.insertMember(-1, name, JsonItem::null()) : target.value(index);
  value.object() ? assignObject(place, json.view()) : place.assign(JsonItem::stored(value.form(), value.stored()));
}

}  // namespace

bool ClsJsonObject::firebasePut(const char* rawPath, std::string_view rawData, int32_t type, LogBase& log) {
  const LogContextExitor context(log, "firebasePut");
  if (log.m_verboseLogging) {
    log.LogData("path", rawPath);
    log.LogData("dataType", jsonTypeName(type));
  }
  StringBuffer path(rawPath), data(rawData);
  path.trimWhitespace();
  data.trimWhitespace();
  if (isRoot(path)) {
    if (log.m_verboseLogging) log.LogInfo("Simple load...");
    load(parseJsonDoc(data.view()));
    return true;
  }
  if (type == kJsonNone && data.equals("null")) type = kJsonNull;

  const Access access(*this, Need::Document);
  if (!access.node) return refuse("Unable to lock my JSON object.", log);
  const JsonPlace place = lookupPath(*access.node, path.getString(), withSlashes(m_paths), JsonPathMode::Create, log);
  if (!place.value) return type == kJsonNull || refuse("Failed to navigate to path.", log);
  if (type == kJsonNull && place.parent->isObject()) {
    if (log.m_verboseLogging) log.LogDataLong("removingMemberAt", place.index);
    return place.parent->erase(place.index);
  }
  if (place.value->object() && !place.parent->isObject()) return refuse("Path did not end at a JSON value (6)", log);
  assignByLook(*place.value, data.view(), type);
  return true;
}

bool ClsJsonObject::firebasePatch(const char* rawPath, std::string_view rawData, LogBase& log) {
  const LogContextExitor context(log, "firebasePatch");
  const Access access(*this, Need::Document);
  StringBuffer path(rawPath), data(rawData);
  path.trimWhitespace();
  data.trimWhitespace();
  if (data.isEmpty()) return refuse("Patch data is empty.", log);
  if (data.charAt(0) != '{') {
    log.LogError("Expected JSON data for patch.");
    log.LogDataSb("patchData", data);
    return false;
  }

  JsonNode* target = access.node;
  if (!target) return refuse("Unable to lock my JSON object.", log);
  if (!isRoot(path)) {
    const JsonValue* value =
        lookupPath(*target, path.getString(), withSlashes(m_paths), JsonPathMode::Create, log).value;
    if (!value) return refuse("Failed to navigate to path.", log);
    target = value->object();
    if (!target) return refuse("Path did not end at a JSON object.", log);
  }

  JsonDoc patch;
  JsonNode& members = patch.root();
  members.adopt(parseJsonDoc(data.view()));
  if (log.m_verboseLogging) log.LogDataUint32("numPatchMembers", members.size());
  for (uint32_t i = 0; i < members.size(); ++i) patchMember(*target, members.name(i), members.value(i), log);
  return true;
}

bool ClsJsonObject::FirebasePut(const XString& path, const XString& value) {
  const LightFrame frame(*this, "FirebasePut");
  return firebasePut(prefixed(path.getUtf8()), value.view(), kJsonNone, frame.log);
}

bool ClsJsonObject::FirebasePatch(const XString& path, const XString& data) {
  const LightFrame frame(*this, "FirebasePatch");
  return firebasePatch(prefixed(path.getUtf8()), data.view(), frame.log);
}

bool ClsJsonObject::FirebaseApplyEvent(const XString& name, const XString& data) {
  const LightFrame frame(*this, "FirebaseApplyEvent");
  LogBase& log = frame.log;
  if (log.m_verboseLogging) {
    log.LogDataX("name", name);
    log.LogDataX("data", data);
  }
  if (name.equalsUtf8("rules_debug") || name.equalsUtf8("keep-alive")) {
    log.LogInfo("Nothing to do");
    log.LogDataX("eventName", name);
    return true;
  }

  JsonDoc doc;
  JsonNode& event = doc.root();
  event.adopt(parseJsonDoc(data.view()));
  StringBuffer path, payload, kind(name.view());
  if (const JsonValue* value = event.find(event.indexOfMember("path"))) value->appendText(path);
  if (log.m_verboseLogging) log.LogDataSb("path", path);
  const int32_t index = event.indexOfMember("data");
  if (index < 0) return refuse("No data member found in event.", log);
  if (!event.value(index).appendText(payload)) return refuse("No data found in event.", log);
  if (log.m_verboseLogging) log.LogDataSb("data", payload);

  kind.trimWhitespace();
  if (kind.equalsIgnoreCase("put")) {
    return finish(firebasePut(path.getString(), payload.view(), event.value(index).type(), log));
  }
  if (kind.equalsIgnoreCase("patch")) return finish(firebasePatch(path.getString(), payload.view(), log));
  log.LogDataSb("badEventName", kind);
  return finish(false);
}

}  // namespace tolvane

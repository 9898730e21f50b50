// JsonObject: keeps a copy of a Firebase database up to date by the "put" and "patch" events of its stream.
#include <algorithm>
#include <string>

#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "docs/json/cls_json_object.h"
#include "docs/json/json_doc.h"
#include "docs/json/json_parser.h"

namespace tolvane {

namespace {

bool isRoot(const StringBuffer& path) { return path.isEmpty() || path.equals("/"); }

// A number as JSON writes it. Dates, versions and postal codes such as 01234 would break the document when bare.
bool isNumber(std::string_view text) {
  // Takes the digits off the front and tells whether there were any.
  const auto skipDigits = [&text] {
    const size_t count = size_t(std::ranges::find_if_not(text, isAsciiDigit) - text.begin());
    text.remove_prefix(count);
    return count > 0;
  };
  if (text.starts_with('-')) text.remove_prefix(1);
  // 0 and 0.5 pass, 01 does not, and neither does -01, as the minus is gone by now.
  if (text.size() > 1 && text[0] == '0' && isAsciiDigit(text[1])) return false;
  if (!skipDigits()) return false;
  if (text.starts_with('.')) {
    text.remove_prefix(1);
    if (!skipDigits()) return false;
  }
  if (text.starts_with('e') || text.starts_with('E')) {
    text.remove_prefix(text.size() > 1 && (text[1] == '+' || text[1] == '-') ? 2 : 1);
    if (!skipDigits()) return false;
  }
  // Whatever is left over rules the text out: 2024-01-02 stops at -01-02, and 1.2.3 at .3.
  return text.empty();
}

// Takes an object or array over as it is written. False when the text is none.
bool assignTree(JsonValue& place, std::string_view json) {
  const bool isObject = json.starts_with('{');
  // An array is parsed as a member of an object made for it. Then top is moved to the array, so
  // that adopt takes that and not the wrapping.
  auto source = parseJsonDoc(isObject ? std::string(json) : "{\"a\":" + std::string(json) + "}");
  if (!isObject) source->top = source->top->size() ? source->top->value(0).array() : nullptr;
  if (!source->top) return false;
  // The place changes only from here on, when the text has proved to hold a tree. On false it
  // still has its old value.
  place.assign(isObject ? JsonItem::object() : JsonItem::array());
  place.node()->adopt(std::move(source));
  return true;
}

// A node is written out as text and parsed anew, so that the copy shares nothing with the tree it
// came from. A scalar goes over in its stored form, without being escaped a second time.
void assignCopy(JsonValue& place, const JsonValue& value) {
  if (!value.node()) return place.assign(JsonItem::stored(value.form(), value.stored()));
  StringBuffer json;
  if (!value.appendText(json) || !assignTree(place, json.view())) throw std::bad_alloc();
}

bool isLiteral(std::string_view text) { return text == "null" || text == "true" || text == "false" || isNumber(text); }

// A text such as "[draft] 1" is no array.
bool looksLikeArray(std::string_view data) {
  if (!data.starts_with('[') || !data.ends_with(']')) return false;
  const auto source = parseJsonDoc("{\"a\":" + std::string(data) + "}");
  // More than one member means that the text closed the array early, as [1],"b":[2] does.
  const JsonNode* const array = source->top->size() == 1 ? source->top->value(0).array() : nullptr;
  for (uint32_t i = 0; array && i < array->size(); ++i) {
    const JsonValue& value = array->value(i);
    // In [draft] the element is no literal, so the whole text stays a string. Elements of inner
    // arrays are not looked at.
    if (value.form() == JsonForm::Bare && !isLiteral(value.stored())) return false;
  }
  return array != nullptr;
}

// What a script puts tells by its look what it is.
void assignByLook(JsonValue& place, std::string_view data) {
  // A text that begins with { but that assignTree turns down goes on and ends up as a string.
  if ((data.starts_with('{') || looksLikeArray(data)) && assignTree(place, data)) return;
  if (data.starts_with('"')) {
    const size_t last = data.rfind('"');
    // What stands between the first and the last quote is kept, and what follows the last is
    // dropped. A lone quote is a string itself.
    return place.assign(last > 0 ? JsonItem::name(data.substr(1, last - 1)) : JsonItem::string(data));
  }
  // So 42 becomes a number and 01234 a string.
  place.assign(isLiteral(data) ? JsonItem::bare(data) : JsonItem::string(data));
}

// The place at a path such as "/users/ann/tags/0", with the element of an array as a name or in brackets. What is
// missing on the way, or no more than a value, is made if asked for, and stands at the end as null.
JsonPlace follow(JsonNode& root, std::string_view path, bool creates) {
  constexpr std::string_view kSeparators = "/[]";
  // Nine digits fit an int32_t, so std::stoi below cannot overflow. A longer step is no index.
  constexpr size_t kLongestIndex = 9;
  JsonNode* node = &root;
  for (size_t at = path.find_first_not_of(kSeparators); at != path.npos && node;) {
    const size_t end = std::min(path.find_first_of(kSeparators, at), path.size());
    const std::string_view step = path.substr(at, end - at);
    at = path.find_first_not_of(kSeparators, end);
    const JsonItem name = JsonItem::string(step);
    const bool isIndex = step.size() <= kLongestIndex && std::ranges::all_of(step, isAsciiDigit);
    // Digits are an index only in an array; in an object they are a name like any other.
    int32_t index = node->isObject() ? node->indexOfMember(name.text()) : isIndex ? std::stoi(std::string(step)) : -1;
    if (!node->find(index)) {
      // An array grows only at its end: with two elements, step 2 adds one and step 5 fails. What
      // is made on the way is objects, which take any name, so a path that fails here has changed
      // nothing.
      if (!creates || !(node->isObject() || index == int32_t(node->size()))) return {};
      if (node->isObject() && index >= 0) node->erase(index);
      index = int32_t(node->size());
      node->isObject() ? node->insertMember(-1, name, JsonItem::null()) : node->insertElement(-1, JsonItem::null());
    }
    // Looked up after the insertion, since a pointer to a value does not outlast one.
    JsonValue& value = node->value(uint32_t(index));
    if (at == path.npos) return {&value, node, index};
    // With {"a":5}, the path /a/b turns the 5 into an object that holds b.
    if (creates && !value.node()) value.assign(JsonItem::object());
    node = value.node();
  }
  // Reached when the path has no step at all or, if nothing is to be made, when it goes on behind
  // a scalar.
  return {};
}

// Null removes a member.
template <class Assign>
bool putAt(JsonNode& root, const StringBuffer& path, bool isNull, LogBase& log, Assign assign) {
  // A removal makes nothing on its way, and a place that does not exist counts as removed.
  const JsonPlace place = follow(root, path.view(), !isNull);
  if (!place.value) return isNull || refuse("Failed to navigate to path.", "path", path, log);
  if (isNull && place.parent->isObject()) {
    if (log.m_verboseLogging) log.LogDataLong("removingMemberAt", place.index);
    return place.parent->erase(place.index);
  }
  // A null for an element of an array gets here, too: the element becomes null, and those behind
  // it keep their indexes.
  assign(*place.value);
  return true;
}

// The name can be a path, since one patch may change several places.
bool patchMember(JsonNode& target, const JsonValue& name, const JsonValue& value, LogBase& log) {
  const LogContextExitor context(log, "patchMember", log.m_verboseLogging);
  StringBuffer path;
  // The name loses its escapes here, and follow escapes each step again to compare it. A name such
  // as users/ann replaces ann and leaves the other members of users alone.
  name.appendText(path);
  if (log.m_verboseLogging) {
    log.LogData("patchMemberType", jsonTypeName(value.type()));
    log.LogDataSb("patchMemberName", path);
  }
  return putAt(target, path, value.type() == kJsonNull, log, [&](JsonValue& place) { assignCopy(place, value); });
}

}  // namespace

// With a type, the data is JSON text.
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
    if (type != kJsonNone && type != kJsonNull && type != kJsonObject)
      return refuse("Only an object can be put at the root.", log);
    if (log.m_verboseLogging) log.LogInfo("Simple load...");
    // A null at the root empties the document, since there is no parent to remove it from.
    return load(parseJsonDoc(data.equals("null") ? "{}" : data.view()), log);
  }

  const Access access(*this, Need::Document);
  if (!access.node) return refuse("Unable to lock my JSON object.", log);
  return putAt(*access.node, path, data.equals("null"), log, [&](JsonValue& place) {
    if (type == kJsonNone) return assignByLook(place, data.view());
    // Wrapped like this, a scalar can be parsed as well, as the value of a member.
    const auto sent = parseJsonDoc("{\"a\":" + std::string(data.view()) + "}");
    assignCopy(place, sent->top->value(0));
  });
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
  JsonDoc patch;
  JsonNode& members = patch.root();
  // The patch is a tree of its own that ends with this call, so its values are copied into the
  // target.
  members.adopt(parseJsonDoc(data.view()));
  if (!isRoot(path)) {
    JsonValue* const value = follow(*target, path.view(), true).value;
    if (!value) return refuse("Failed to navigate to path.", "path", path, log);
    // A null, which is also what follow leaves at a place it made, becomes an object. Any other
    // scalar gives way only to a patch with members, so {} on a 5 is refused below, as is every
    // patch on an array.
    if (value->type() == kJsonNull || (!value->node() && members.size() > 0)) value->assign(JsonItem::object());
    target = value->object();
    if (!target) return refuse("Path did not end at a JSON object.", log);
  }

  if (log.m_verboseLogging) log.LogDataUint32("numPatchMembers", members.size());
  // Names are followed from the target, in their order. The first that fails ends the patch, and
  // the changes before it stay.
  for (uint32_t i = 0; i < members.size(); ++i) {
    if (!patchMember(*target, members.name(i), members.value(i), log)) return false;
  }
  return true;
}

bool ClsJsonObject::FirebasePut(const XString& path, const XString& value) {
  const LightFrame frame(*this, "FirebasePut");
  // Without a type, the value is judged by its look. Events pass the type that was sent.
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
  // Answered before the data is parsed, so it does not matter what these events carry.
  if (name.equalsUtf8("rules_debug") || name.equalsUtf8("keep-alive")) {
    log.LogInfo("Nothing to do");
    log.LogDataX("eventName", name);
    return true;
  }

  JsonDoc doc;
  JsonNode& event = doc.root();
  event.adopt(parseJsonDoc(data.view()));
  StringBuffer path, payload, kind(name.view());
  // Without such a member the path stays empty, which stands for the root.
  if (const JsonValue* value = event.find(event.indexOfMember("path"))) value->appendText(path);
  if (log.m_verboseLogging) log.LogDataSb("path", path);
  const int32_t index = event.indexOfMember("data");
  if (index < 0) return refuse("No data member found in event.", log);
  const JsonValue& sent = event.value(uint32_t(index));
  if (sent.node()) {
    sent.appendText(payload);
  } else {
    // The quotes keep a string apart from what it looks like: "null" must not remove anything, nor
    // "42" become a number.
    const char* const quote = sent.form() == JsonForm::String ? "\"" : "";
    payload.append(std::string(quote).append(sent.stored()).append(quote));
  }
  if (log.m_verboseLogging) log.LogDataSb("data", payload);

  kind.trimWhitespace();
  if (kind.equalsIgnoreCase("put")) {
    return finish(firebasePut(path.getString(), payload.view(), sent.type(), log));
  }
  // No type is needed here, since firebasePatch refuses whatever does not begin with {.
  if (kind.equalsIgnoreCase("patch")) return finish(firebasePatch(path.getString(), payload.view(), log));
  log.LogDataSb("badEventName", kind);
  return finish(false);
}

}  // namespace tolvane

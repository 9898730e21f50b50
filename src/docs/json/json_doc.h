// A JSON document as a tree: objects and arrays (JsonNode) that hold values (JsonValue).
//
// Names and scalars are kept as they stand in JSON text, escapes included, so that writing is copying. What was parsed
// points into the parsed text and lies in a few large blocks, which the node that was loaded owns; what is set later
// has memory of its own. No operation recurses, whatever the depth. Whoever touches a tree holds its document's lock.
// When memory runs out, std::bad_alloc is thrown and the tree stays as it was.
#pragma once
#include <cstdint>
#include <memory>
#include <mutex>
#include <string_view>

#include "core/string/string_buffer.h"

namespace tolvane {

class JsonNameIndex;
class JsonNode;
struct JsonSource;

// The codes that scripts see.
enum JsonType : int32_t { kJsonNone = -1, kJsonString = 1, kJsonNumber, kJsonObject, kJsonArray, kJsonBool, kJsonNull };
const char* jsonTypeName(int32_t type);

enum class JsonForm : uint8_t {
  Missing,  // where there is no value
  String,
  Bare,  // a number, true, false, null, or whatever else stood there without quotes
  Object,
  Array,
};

// A name or a value on its way into a tree. It may point into the text that it was made from.
class JsonItem {
 public:
  static JsonItem string(std::string_view text) { return {JsonForm::String, text, Escape::Always}; }
  // A text that may stand between quotes as it is counts as escaped already. Any other is escaped.
  static JsonItem name(std::string_view text) { return {JsonForm::String, text, Escape::IfInvalid}; }
  static JsonItem bare(std::string_view text) { return {JsonForm::Bare, text, Escape::Never}; }
  static JsonItem escapedBare(std::string_view text) { return {JsonForm::Bare, text, Escape::Always}; }
  static JsonItem stored(JsonForm form, std::string_view text) { return {form, text, Escape::Never}; }
  static JsonItem integer(int64_t value) { return JsonItem(value); }
  static JsonItem boolean(bool value) { return bare(value ? "true" : "false"); }
  static JsonItem null() { return bare("null"); }
  static JsonItem object() { return stored(JsonForm::Object, {}); }  // both without content
  static JsonItem array() { return stored(JsonForm::Array, {}); }

  JsonForm form() const { return m_form; }
  std::string_view text() const { return m_text; }

 private:
  enum class Escape { Never, IfInvalid, Always };
  JsonItem(JsonForm form, std::string_view text, Escape escape);
  explicit JsonItem(int64_t value);

  JsonForm m_form;
  std::string_view m_text;
  StringBuffer m_buffer;
};

// A place in a node, which owns what the place holds. A pointer to it is good until that node gains or loses a value.
class JsonValue {
 public:
  JsonValue() = default;

  JsonForm form() const { return m_form; }
  JsonType type() const;
  bool isMissing() const { return m_form == JsonForm::Missing; }
  JsonNode* node() const { return m_form >= JsonForm::Object ? m_node : nullptr; }
  JsonNode* object() const { return m_form == JsonForm::Object ? m_node : nullptr; }
  JsonNode* array() const { return m_form == JsonForm::Array ? m_node : nullptr; }
  // Of a scalar. So many bytes behind a text that is not empty can be read, too, for those who copy whole vectors.
  std::string_view stored() const { return {m_text, m_length}; }
  static constexpr size_t kReadableBehind = 15;
  int64_t heapBytes() const { return 48 + int64_t(m_length); }  // an estimate, without what a node holds

  // A scalar without its escapes. It lies where it is stored, or in the scratch.
  std::string_view decoded(StringBuffer& scratch) const;
  // Appends the same; an object or array as compact JSON.
  bool appendText(StringBuffer& out) const;
  void assign(const JsonItem& item);

 private:
  friend class JsonNode;
  friend class JsonParser;
  explicit JsonValue(const JsonItem& item);
  std::string_view decodeInto(StringBuffer& scratch) const;
  void release();

  union {
    const char* m_text = "";
    JsonNode* m_node;
  };
  uint32_t m_length = 0;
  JsonForm m_form = JsonForm::Missing;
  bool m_ownsText = false;
};

// How a handle finds its node. It outlives the node, and then says null.
struct JsonAnchor {
  JsonNode* node;
};

// An object or an array. Members keep their order, and names may repeat.
class JsonNode {
 public:
  JsonNode(const JsonNode&) = delete;
  JsonNode& operator=(const JsonNode&) = delete;

  bool isObject() const { return m_isObject; }
  bool isPristine() const { return m_pristine; }  // an object that never had a member and was never cleared
  uint32_t size() const { return m_count >> m_isObject; }
  bool has(int32_t index) const { return uint32_t(index) < size(); }

  // These two are for indexes that exist.
  JsonValue& value(uint32_t index) const { return m_slots[(index << m_isObject) + m_isObject]; }
  const JsonValue& name(uint32_t index) const { return m_slots[index * 2]; }
  JsonValue* find(int32_t index) const { return has(index) ? &value(index) : nullptr; }
  // Names are compared as they are meant: "gr\\u00f6n" is "grön".
  int32_t indexOfMember(std::string_view storedName);  // the first one, or -1
  // The first object at or below this node, depth first, that has such a member.
  JsonNode* findObjectWithMember(std::string_view storedName);

  // Before the index, or at the end when there is no such index.
  JsonValue& insertMember(int32_t index, const JsonItem& name, const JsonItem& item);
  JsonValue& insertElement(int32_t index, const JsonItem& item);
  bool rename(int32_t index, const JsonItem& name);
  bool swap(int32_t first, int32_t second);
  bool erase(int32_t index);
  void clear();
  void adopt(std::unique_ptr<JsonSource> source);  // an object's members become those that were parsed

  std::shared_ptr<JsonAnchor> anchor();

 private:
  friend class JsonValue;
  friend class JsonParser;
  friend class JsonDoc;
  struct Extras;

  explicit JsonNode(bool isObject) : m_isObject(isObject), m_pristine(isObject) {}
  JsonNode(bool isObject, JsonValue* parsed, uint32_t count)
      : m_slots(parsed), m_count(count), m_isObject(isObject), m_pristine(isObject && count == 0), m_parsed(true) {}
  ~JsonNode();
  static void destroy(JsonNode* top);
  Extras& extras();
  uint32_t slotsPerValue() const { return 1 + m_isObject; }
  bool isAsParsed() const;  // nothing at or below it owns anything
  void makeRoom(bool atFront);
  JsonValue* openGap(uint32_t index);
  void releaseSlots();
  JsonNameIndex* nameIndex() const;  // null until it is worth making
  void dropIndex();

  JsonValue* m_slots = nullptr;  // of an object: name, value, name, value ...
  Extras* m_extras = nullptr;    // what few nodes need
  uint32_t m_count = 0;          // of slots, as the next two
  uint32_t m_roomBefore = 0;
  uint32_t m_roomAfter = 0;
  bool m_isObject : 1;
  bool m_pristine : 1;
  bool m_parsed : 1 = false;  // lies in the blocks of a source
  bool m_ownsSlots : 1 = false;
  uint8_t m_searches : 4 = 0;  // by name, since the index was dropped
};

// What the handles on one tree share.
class JsonDoc {
 public:
  JsonDoc() : m_root(new JsonNode(true)) {}
  ~JsonDoc() { JsonNode::destroy(m_root); }

  JsonNode& root() const { return *m_root; }
  std::recursive_mutex& lock() { return m_lock; }

 private:
  JsonNode* m_root;
  std::recursive_mutex m_lock;
};

}  // namespace tolvane

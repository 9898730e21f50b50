/*
 * Edits, reads, searches, loads and writes one array through a handle that may share its document
 * with others. The adders meet in addAt and the two loaders in loadText, while setting, emitting
 * and the making of new handles come from the mixin. Methods that touch elements open a JsonFrame,
 * which holds the handle's lock and the document's until they return. The loaders hold only the
 * handle's lock, because they move the handle to another document. m_loadedBytes is a running
 * estimate that each add, set, delete and load adjusts.
 */
#include "docs/json/cls_json_array.h"

#include "core/classes/cls_string_builder.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "docs/json/json_doc.h"
#include "docs/json/json_parser.h"

namespace tolvane {

ClsJsonArray* ClsJsonArray::createNew() { return new (std::nothrow) ClsJsonArray; }

// The root of a document is always an object. An array of its own is that object's only member.
JsonNode& ClsJsonArray::makeTopNode(JsonDoc& doc) {
  // Index -1 appends. The result has the shape that loadText builds too: {"array":[]}.
  return *doc.root().insertMember(-1, JsonItem::name("array"), JsonItem::array()).array();
}

// ---- Editing ----

bool ClsJsonArray::addAt(const char* method, int32_t index, const JsonItem& item) {
  // Need::Document gives a new handle its document here, so the node is null only when the array
  // was deleted through another handle.
  const JsonFrame frame(*this, method, Need::Document);
  if (!frame.node) return refuse("Cannot lock JSON value.", frame.log);
  m_loadedBytes += frame.node->insertElement(index, item).heapBytes();
  return true;
}

bool ClsJsonArray::AddArrayAt(int32_t index) { return addAt("AddArrayAt", index, JsonItem::array()); }

bool ClsJsonArray::AddObjectAt(int32_t index) { return addAt("AddObjectAt", index, JsonItem::object()); }

bool ClsJsonArray::AddStringAt(int32_t index, const XString& value) {
  return addAt("AddStringAt", index, JsonItem::string(value.view()));
}

bool ClsJsonArray::AddNumberAt(int32_t index, const XString& number) {
  return addAt("AddNumberAt", index, JsonItem::bare(number.view()));
}

bool ClsJsonArray::AddIntAt(int32_t index, int64_t value) { return addAt("AddIntAt", index, JsonItem::integer(value)); }

bool ClsJsonArray::AddBoolAt(int32_t index, bool value) { return addAt("AddBoolAt", index, JsonItem::boolean(value)); }

bool ClsJsonArray::AddNullAt(int32_t index) { return addAt("AddNullAt", index, JsonItem::null()); }

bool ClsJsonArray::SetNumberAt(int32_t index, const XString& number) {
  return setAt("SetNumberAt", index, JsonItem::bare(number.view()));
}

bool ClsJsonArray::DeleteAt(int32_t index) {
  const JsonFrame frame(*this, "DeleteAt");
  // Takes off an average share, and must do so before the erase: has() then guarantees a size of
  // at least 1. With 900 bytes and 3 elements, 300 go and 600 stay.
  if (frame.node && frame.node->has(index)) m_loadedBytes -= m_loadedBytes / frame.node->size();
  return frame.node && frame.node->erase(index);
}

void ClsJsonArray::Clear() {
  const JsonFrame frame(*this, "Clear");
  if (frame.node) frame.node->clear();
}

// ---- Reading and searching ----

static const JsonValue& elementAt(const JsonNode* array, int32_t index) {
  // Static, because a reference to it is returned. Callers can ask it for its type, array or
  // object without a null check.
  static constexpr JsonValue kNone{};
  return array && array->has(index) ? array->value(index) : kNone;
}

// The first match wins. A null array ends the loop before its first pass and gives -1.
template <class Test>
static int32_t findElement(const JsonNode* array, Test test) {
  for (int32_t i = 0; array && array->has(i); ++i) {
    if (test(array->value(i))) return i;
  }
  return -1;
}

static const JsonValue* memberByDecodedName(const JsonNode* object, std::string_view name) {
  StringBuffer scratch;
  for (int32_t i = 0; object && object->has(i); ++i) {
    if (object->name(i).decoded(scratch) == name) return &object->value(i);
  }
  return nullptr;
}

int32_t ClsJsonArray::TypeAt(int32_t index) {
  const JsonFrame frame(*this, "TypeAt");
  return elementAt(frame.node, index).type();
}

ClsJsonArray* ClsJsonArray::ArrayAt(int32_t index) {
  const JsonFrame frame(*this, "ArrayAt");
  return newArrayHandle(elementAt(frame.node, index).array());
}

ClsJsonObject* ClsJsonArray::ObjectAt(int32_t index) {
  const JsonFrame frame(*this, "ObjectAt");
  return newObjectHandle(elementAt(frame.node, index).object());
}

int32_t ClsJsonArray::FindString(const XString& pattern, bool caseSensitive) {
  const JsonFrame frame(*this, "FindString");
  // Compares the text of any element, not only of strings: the number 125 fits the pattern 12*.
  return findElement(frame.node, [&](const JsonValue& value) { return textMatches(&value, pattern, caseSensitive); });
}

int32_t ClsJsonArray::FindObject(const XString& name, const XString& pattern, bool caseSensitive) {
  const JsonFrame frame(*this, "FindObject");
  return findElement(frame.node, [&](const JsonValue& value) {
    // An element that is no object has a null object(), which finds no member and so never
    // matches.
    return textMatches(memberByDecodedName(value.object(), name.view()), pattern, caseSensitive);
  });
}

// ---- Text ----

bool ClsJsonArray::Load(const XString& json) {
  // No JsonFrame here: its lock belongs to the old document, which attach may release for good
  // while the lock is still held.
  const LightFrame frame(*this, "Load");
  if (!namesFile(json, '[')) return loadText(json.view(), frame.log);
  XString text;
  return text.loadTextFile(json.getUtf8(), "utf-8", &frame.log) && loadText(text.view(), frame.log);
}

bool ClsJsonArray::LoadSb(ClsStringBuilder* json) {
  const LightFrame frame(*this, "LoadSb");
  XString text;
  return checkObjectArg(json, frame.log) && json->GetAsString(text) && loadText(text.view(), frame.log);
}

bool ClsJsonArray::loadText(std::string_view text, LogBase& log) {
  constexpr size_t kRoomAround = 64;
  DataBuffer wrapped;
  if (!wrapped.ensureBuffer(text.size() + kRoomAround)) throw std::bad_alloc();
  // A byte order mark would end up after the colon, where JSON allows none, so it is taken off
  // first. The pieces add 10 bytes to the text, well within kRoomAround.
  for (const std::string_view piece : {std::string_view("{\"array\":"), withoutUtf8Mark(text), std::string_view("}")})
    wrapped.append(piece);
  auto source = parseJsonDoc(wrapped);
  JsonNode* array = elementAt(source->top, 0).array();
  // Up to here the handle is untouched, so a text that holds no array leaves it on its old
  // document.
  if (!array) return refuse("Unable to get array at index 0.", log);
  // What is needed from the source is read before adopt takes it over. The array pointer is used
  // afterwards, so adopt must leave the nodes where they are.
  const bool isWhole = source->isWhole;
  m_loadedBytes = int64_t(source->bytes);
  const auto doc = std::make_shared<JsonDoc>();
  doc->root().adopt(std::move(source));
  attach(doc, *array);
  return isWhole || refuse("The text ends before the JSON array does.", log);
}

bool ClsJsonArray::Emit(XString& out) {
  const LightFrame frame(*this, "Emit");
  out.weakClear();
  return emitToSb(out.getUtf8Sb_rw(), frame.log);
}

bool ClsJsonArray::EmitSb(ClsStringBuilder* out) {
  const LightFrame frame(*this, "EmitSb");
  // Written to a buffer of its own first, so that a failed emit appends nothing to the caller's
  // builder.
  StringBuffer text;
  return checkObjectArg(out, frame.log) && emitToSb(text, frame.log) && out->appendUtf8(text.view());
}

}  // namespace tolvane

// JsonObject: its members by index and by name.
#include "docs/json/cls_json_object.h"

#include "core/classes/cls_string_table.h"
#include "docs/json/cls_json_array.h"
#include "docs/json/json_doc.h"

namespace tolvane {

ClsJsonObject* ClsJsonObject::createNew() { return new (std::nothrow) ClsJsonObject; }

// An object handle stands on the root itself, with no member in between as for an array.
JsonNode& ClsJsonObject::makeTopNode(JsonDoc& doc) { return doc.root(); }

// Hands its argument back, so that a method can log its outcome and return it in one statement.
bool ClsJsonObject::finish(bool ok) {
  logSuccessFailed(ok);
  return ok;
}

// Hides the mixin's method of the same name, which is not virtual: calls from this class pass the
// delimiter on, while ClsJsonArray::ObjectAt uses the plain one. The path prefix is not passed on.
ClsJsonObject* ClsJsonObject::newObjectHandle(JsonNode* object) {
  ClsJsonObject* const handle = _clsJsonMixin::newObjectHandle(object);
  if (handle) handle->m_paths.delimiter = m_paths.delimiter;
  return handle;
}

// ---- Adding ----

JsonValue* ClsJsonObject::addMember(JsonNode* object, int32_t index, const XString& name, const JsonItem& item) {
  // The node is null when the object was deleted through another handle. The caller's frame must
  // outlive the use of the returned pointer, which leads into the document.
  if (object) {
    JsonValue& added = object->insertMember(index, JsonItem::name(name.view()), item);
    // Both the value's heap and the bytes of the name count towards the estimate.
    m_loadedBytes += added.heapBytes() + name.getSizeUtf8();
    return &added;
  }
  m_log.LogError("Failed to lock JSON object.");
  return nullptr;
}

bool ClsJsonObject::addAt(const char* method, int32_t index, const XString& name, const JsonItem& item) {
  const JsonFrame frame(*this, method, Need::Document);
  // The pointer turns into the result: true when a member was added.
  return addMember(frame.node, index, name, item);
}

bool ClsJsonObject::AddArrayAt(int32_t index, const XString& name) {
  return addAt("AddArrayAt", index, name, JsonItem::array());
}

bool ClsJsonObject::AddObjectAt(int32_t index, const XString& name) {
  return addAt("AddObjectAt", index, name, JsonItem::object());
}

bool ClsJsonObject::AddStringAt(int32_t index, const XString& name, const XString& value) {
  return addAt("AddStringAt", index, name, JsonItem::string(value.view()));
}

bool ClsJsonObject::AddNumberAt(int32_t index, const XString& name, const XString& number) {
  // The text goes in as a bare item with no check here, so the caller answers for its being a
  // number.
  return addAt("AddNumberAt", index, name, JsonItem::bare(number.view()));
}

bool ClsJsonObject::AddIntAt(int32_t index, const XString& name, int64_t value) {
  return addAt("AddIntAt", index, name, JsonItem::integer(value));
}

bool ClsJsonObject::AddBoolAt(int32_t index, const XString& name, bool value) {
  return addAt("AddBoolAt", index, name, JsonItem::boolean(value));
}

bool ClsJsonObject::AddNullAt(int32_t index, const XString& name) {
  return addAt("AddNullAt", index, name, JsonItem::null());
}

bool ClsJsonObject::AppendString(const XString& name, const XString& value) {
  // Index -1 puts the member at the end; the other Append methods do the same.
  return addAt("AppendString", -1, name, JsonItem::string(value.view()));
}

bool ClsJsonObject::AppendInt(const XString& name, int64_t value) {
  return addAt("AppendInt", -1, name, JsonItem::integer(value));
}

bool ClsJsonObject::AppendBool(const XString& name, bool value) {
  return addAt("AppendBool", -1, name, JsonItem::boolean(value));
}

bool ClsJsonObject::AppendStringArray(const XString& name, ClsStringTable* values) {
  // The frame stays open through the whole loop, so other handles on this document cannot see the
  // array half filled.
  const JsonFrame frame(*this, "AppendStringArray", Need::Document);
  // Checked before anything is added, so a refused argument leaves the object as it was.
  if (!checkObjectArg(values, frame.log)) return false;
  // This pointer has to stay good through the loop, which adds only to the member's own array and
  // never to this object.
  const JsonValue* member = addMember(frame.node, -1, name, JsonItem::array());
  if (!member) return false;
  XString text;
  for (int32_t i = 0, count = values->get_Count(); i < count; ++i) {
    text.weakClear();
    // Stops at the first text that cannot be read. The member and the texts already added stay.
    if (!values->StringAt(i, text)) return false;
    m_loadedBytes += member->array()->insertElement(-1, JsonItem::string(text.view())).heapBytes();
  }
  return true;
}

ClsJsonObject* ClsJsonObject::AppendObject(const XString& name) {
  const JsonFrame frame(*this, "AppendObject", Need::Document);
  const JsonValue* member = addMember(frame.node, -1, name, JsonItem::object());
  // The new handle is attached while the frame still holds the document's lock, so no other thread
  // can delete the new member in between.
  return member ? newObjectHandle(member->object()) : nullptr;
}

ClsJsonArray* ClsJsonObject::AppendArray(const XString& name) {
  const JsonFrame frame(*this, "AppendArray", Need::Document);
  const JsonValue* member = addMember(frame.node, -1, name, JsonItem::array());
  // This handle starts with the default layout, unlike one from ArrayAt, which takes over the
  // settings of this object.
  return member ? newArrayHandle(member->array()) : nullptr;
}

// Opens no frame, as AppendArray takes the locks itself.
ClsJsonArray* ClsJsonObject::appendArrayUtf8(const char* name) { return AppendArray(XString(name)); }

// ---- Reading and searching ----

static const JsonValue* valueOrLast(const JsonNode* object, int32_t index) {
  // Any negative index means the last member: with 3 members, -1 and -5 both become 2. In an empty
  // object it becomes -1, which find has to answer with null.
  return object ? object->find(index < 0 ? int32_t(object->size()) - 1 : index) : nullptr;
}

static int32_t indexOfName(JsonNode* object, const XString& name) {
  // The name passes through JsonItem::name, as it does when a member is added, so that both sides
  // of the comparison have the same form. Without a node the result is -1, as for an unknown name.
  return object ? object->indexOfMember(JsonItem::name(name.view()).text()) : -1;
}

bool ClsJsonObject::NameAt(int32_t index, XString& out) {
  const JsonFrame frame(*this, "NameAt");
  // Emptied before the checks, so a failed call leaves no old text behind.
  out.weakClear();
  return frame.node && frame.node->has(index) && frame.node->name(index).appendText(out.getUtf8Sb_rw());
}

int32_t ClsJsonObject::TypeAt(int32_t index) {
  const JsonFrame frame(*this, "TypeAt");
  // A handle without a node gives 0, which is distinct from kJsonNone for an index that has no
  // member. The array's TypeAt makes no such distinction.
  if (!frame.node) return 0;
  return frame.node->has(index) ? frame.node->value(index).type() : kJsonNone;
}

ClsJsonObject* ClsJsonObject::ObjectAt(int32_t index) {
  const JsonFrame frame(*this, "ObjectAt");
  const JsonValue* value = valueOrLast(frame.node, index);
  // A value that is no object yields a null node, and newObjectHandle turns that into a null
  // handle.
  return value ? newObjectHandle(value->object()) : nullptr;
}

ClsJsonArray* ClsJsonObject::ArrayAt(int32_t index) {
  const JsonFrame frame(*this, "ArrayAt");
  const JsonValue* value = valueOrLast(frame.node, index);
  return value ? newArrayInMyLayout(value->array()) : nullptr;
}

ClsJsonArray* ClsJsonObject::newArrayInMyLayout(JsonNode* array) {
  ClsJsonArray* handle = newArrayHandle(array);
  if (!handle) return nullptr;
  // The settings are copied once. A later change on either handle does not reach the other.
  handle->put_EmitCompact(get_EmitCompact());
  handle->put_EmitCrlf(get_EmitCrLf());
  return handle;
}

int32_t ClsJsonObject::IndexOf(const XString& name) {
  const JsonFrame frame(*this, "IndexOf");
  return indexOfName(frame.node, name);
}

ClsJsonObject* ClsJsonObject::FindObjectWithMember(const XString& name) {
  const JsonFrame frame(*this, "FindObjectWithMember", Need::Document);
  // A new handle gets an empty document first, where the search finds nothing and the result is
  // null.
  return frame.node ? newObjectHandle(frame.node->findObjectWithMember(JsonItem::name(name.view()).text())) : nullptr;
}

ClsJsonObject* ClsJsonObject::GetDocRoot() {
  const JsonFrame frame(*this, "GetDocRoot", Need::Document);
  // The frame has made sure of m_doc by now. The handle's own node must still exist: once it is
  // deleted, the root cannot be reached through this handle, even if the document lives on.
  return frame.node ? newObjectHandle(&m_doc->root()) : nullptr;
}

// ---- Changing and deleting ----

bool ClsJsonObject::SetNumberAt(int32_t index, const XString& number) {
  // Uses escapedBare, where the adding methods use bare. Replacing the value and adjusting the
  // estimate are left to setAt.
  return setAt("SetNumberAt", index, JsonItem::escapedBare(number.view()));
}

bool ClsJsonObject::Rename(const XString& oldName, const XString& newName) {
  const JsonFrame frame(*this, "Rename");
  // An unknown old name arrives as index -1, so rename has to refuse an index that has no member.
  return frame.node && frame.node->rename(indexOfName(frame.node, oldName), JsonItem::name(newName.view()));
}

bool ClsJsonObject::RenameAt(int32_t index, const XString& name) {
  const JsonFrame frame(*this, "RenameAt");
  return frame.node && frame.node->rename(index, JsonItem::name(name.view()));
}

// Takes a fair share off the estimate of what the object holds.
static bool erase(JsonNode& object, int32_t index, std::atomic<int64_t>& heapBytes) {
  // Must come before the erase, while the size still counts this member and so cannot be 0. With
  // 1000 bytes and 4 members, 250 go and 750 stay.
  if (object.has(index)) heapBytes -= heapBytes / object.size();
  return object.erase(index);
}

bool ClsJsonObject::Delete(const XString& name) {
  const JsonFrame frame(*this, "Delete");
  // An unknown name becomes index -1, for which the estimate stays as it is.
  return frame.node && erase(*frame.node, indexOfName(frame.node, name), m_loadedBytes);
}

bool ClsJsonObject::DeleteAt(int32_t index) {
  const JsonFrame frame(*this, "DeleteAt");
  if (frame.node) erase(*frame.node, index, m_loadedBytes);
  // Tells only whether the handle has a node. Unlike Delete, it does not report whether a member
  // was there.
  return frame.node;
}

}  // namespace tolvane

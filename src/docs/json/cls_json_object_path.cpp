// JsonObject: values by path.
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "core/log/refuse.h"
#include "core/string/number_text.h"
#include "docs/json/cls_json_object.h"
#include "docs/json/json_doc.h"

namespace tolvane {

// ---- Settings ----

void ClsJsonObject::get_DelimiterChar(XString& out) {
  // The lock is held while the setting is copied out, since m_paths is also read and changed by
  // other methods of this handle.
  const CritSecExitor lock(this);
  // Exactly one byte is passed with its length, because the delimiter is a lone character with no
  // NUL behind it.
  out.setFromUtf8N(&m_paths.delimiter, 1);
}

// Surrounding whitespace is trimmed and only the first character left is kept, so " /x" sets '/'.
// An empty text, or one that fails the 7-bit test, leaves the earlier delimiter in force.
void ClsJsonObject::put_DelimiterChar(const XString& delimiter) {
  StringBuffer text(delimiter.view());
  text.trimWhitespace();
  const CritSecExitor lock(this);
  if (!text.isEmpty() && text.is7bit(1)) m_paths.delimiter = text.charAt(0);  // another byte would cut characters apart
}

void ClsJsonObject::get_PathPrefix(XString& out) {
  const CritSecExitor lock(this);
  out.setFromUtf8(m_pathPrefix.c_str());
}

// A prefix of nothing but whitespace becomes empty, which turns prefixing off in prefixed().
void ClsJsonObject::put_PathPrefix(const XString& prefix) {
  StringBuffer text(prefix.view());
  text.trimWhitespace();
  const CritSecExitor lock(this);
  m_pathPrefix = text.view();
}

int32_t ClsJsonObject::get_I() {
  const CritSecExitor lock(this);
  return m_paths.i;
}

// The index is stored as given, negative values included. lookupPath receives m_paths with each
// search, so a change takes effect at the next lookup.
void ClsJsonObject::put_I(int32_t index) {
  const CritSecExitor lock(this);
  m_paths.i = index;
}

int32_t ClsJsonObject::get_J() {
  const CritSecExitor lock(this);
  return m_paths.j;
}

void ClsJsonObject::put_J(int32_t index) {
  const CritSecExitor lock(this);
  m_paths.j = index;
}

int32_t ClsJsonObject::get_K() {
  const CritSecExitor lock(this);
  return m_paths.k;
}

void ClsJsonObject::put_K(int32_t index) {
  const CritSecExitor lock(this);
  m_paths.k = index;
}

// ---- Following a path ----

const char* ClsJsonObject::prefixed(const char* path) {
  // Without a prefix, or with a null path, the caller's own pointer comes back and nothing is
  // copied.
  if (m_pathPrefix.empty() || !path) return path;
  // Prefix and path are joined as they are, with no delimiter put between: "a." and "b" give
  // "a.b". The text lives in m_prefixedPath, so the pointer holds only until the next call that
  // joins, and the handle must stay locked while it is used.
  return m_prefixedPath.assign(m_pathPrefix).append(path).c_str();
}

// Takes the path without adding the prefix, so callers that serve scripts pass it through
// prefixed() first. A null node gives null, which lets callers hand on a failed access or search
// unchecked.
JsonValue* ClsJsonObject::findValue(JsonNode* from, const char* path, LogBase& log) const {
  return from ? lookupPath(*from, path, m_paths, JsonPathMode::Find, log).value : nullptr;
}

// Unlike the finders, this adds the prefix itself and looks up in Create mode. Callers must pass
// the plain path, or the prefix would be added twice.
JsonValue* ClsJsonObject::makeValue(JsonNode* from, const char* path, LogBase& log) {
  if (from) return lookupPath(*from, prefixed(path), m_paths, JsonPathMode::Create, log).value;
  log.LogError("Unable to lock my JSON object.");
  return nullptr;
}

JsonNode* ClsJsonObject::findArray(JsonNode* from, const char* path, LogBase& log) const {
  // When the lookup finds nothing, no further message is added here. The error below is for a
  // value that exists but has the wrong type.
  const JsonValue* value = findValue(from, path, log);
  if (value && !value->array()) log.LogError("Path did not end at a JSON array.");
  return value ? value->array() : nullptr;
}

JsonNode* ClsJsonObject::findObject(JsonNode* from, const char* path, LogBase& log) const {
  const JsonValue* value = findValue(from, path, log);
  if (value && !value->object()) log.LogError("Path did not end at a JSON object.");
  return value ? value->object() : nullptr;
}

// Objects are refused, but an array passes and is appended as JSON text by appendText. What out
// held before stays in front of the new text.
bool ClsJsonObject::appendTextOf(JsonNode* from, const char* path, StringBuffer& out, LogBase& log) const {
  const JsonValue* value = findValue(from, path, log);
  if (value && value->object()) return refuse("Path did not end at a JSON value (3)", log);
  return value && value->appendText(out);
}

// ---- Reading for other parts of the module ----

bool ClsJsonObject::sbOfPath(const char* path, StringBuffer& out, LogBase& log) {
  // Clearing comes before the lookup, so a path that fails leaves out empty and not with the text
  // of an earlier call.
  out.clearKeepCapacity();
  return appendStringOfPath(path, out, log);
}

bool ClsJsonObject::appendStringOfPath(const char* path, StringBuffer& out, LogBase& log) {
  const CritSecExitor lock(this);
  // The temporary Access lives until the end of the full expression, so it covers the lookup and
  // the copying of the text. The path is used without the prefix, as in the other readers of this
  // group.
  return appendTextOf(Access(*this).node, path, out, log);
}

int32_t ClsJsonObject::intOf(const char* path, LogBase& log) {
  StringBuffer text;
  // A path without a value gives 0, the same as a stored 0. Use hasMember where the difference
  // matters.
  return appendStringOfPath(path, text, log) ? text.intValue() : 0;
}

bool ClsJsonObject::hasMember(const char* path) {
  LogNull log;  // no is an answer, not a failure
  const CritSecExitor lock(this);
  return findValue(Access(*this).node, path, log);
}

int32_t ClsJsonObject::sizeOfArray(const char* path, LogBase& log) {
  const CritSecExitor lock(this);
  const Access access(*this);
  const JsonNode* array = findArray(access.node, path, log);
  // An empty array gives 0, so -1 is left to mean that the path has no array.
  return array ? int32_t(array->size()) : -1;
}

ClsJsonObject* ClsJsonObject::objectOf(const char* path, LogBase& log) {
  const CritSecExitor lock(this);
  const LogContextExitor context(log, "objectOf");
  const Access access(*this);
  return newObjectHandle(findObject(access.node, path, log));
}

// ---- Reading for scripts ----

bool ClsJsonObject::textOf(const char* method, const XString& path, StringBuffer& out) {
  // The frame has to exist before prefixed() is called, because the joined path is kept in a
  // member that the lock protects.
  const JsonFrame frame(*this, method);
  return appendTextOf(frame.node, prefixed(path.getUtf8()), out, frame.log);
}

bool ClsJsonObject::StringOf(const XString& path, XString& out) {
  // The result is appended, so out is emptied first. It is also empty after a failure.
  out.weakClear();
  return textOf("StringOf", path, out.getUtf8Sb_rw());
}

bool ClsJsonObject::StringOfSb(const XString& path, ClsStringBuilder* out) {
  StringBuffer text;
  // The builder is checked and touched only after the path has given a text. That text is added
  // behind what the builder already holds.
  return textOf("StringOfSb", path, text) && checkMagic(out) && out->appendUtf8(text.view());
}

bool ClsJsonObject::BytesOf(const XString& path, const XString& encoding, ClsBinData* out) {
  const JsonFrame frame(*this, "BytesOf");
  StringBuffer text, name(encoding.view());
  // The target is checked before the lookup, so a bad argument is reported without the path being
  // followed.
  if (!checkObjectArg(out, frame.log) || !appendTextOf(frame.node, prefixed(path.getUtf8()), text, frame.log))
    return false;
  name.trimWhitespace();
  DataBuffer bytes;
  // An empty encoding name means that the bytes of the text itself are wanted. Otherwise the text
  // is decoded into a local buffer, so a value that fails to decode adds nothing to out.
  if (name.isEmpty() ? Kept(bytes.takeSb(text)) : bytes.appendEncoded(text.view(), name.getString())) {
    return out->AppendBinary(bytes);
  }
  frame.log.LogError("Failed to decode the value.");
  frame.log.LogDataSb("encoding", name);
  return false;
}

int64_t ClsJsonObject::IntOf(const XString& path) {
  StringBuffer text;
  // Works in 64 bits, where intOf gives 32. Here too 0 stands both for a failed path and for a
  // zero.
  return textOf("IntOf", path, text) ? wholePartOf(text.getString()) : 0;
}

bool ClsJsonObject::BoolOf(const XString& path) {
  StringBuffer text;
  // The comparison is made on the text, so the JSON string "TRUE" counts as well as the bare true.
  // A number such as 1 gives false.
  return textOf("BoolOf", path, text) && text.equalsIgnoreCase("true");
}

bool ClsJsonObject::IsNullOf(const XString& path) {
  StringBuffer text;
  // The string "null" gives true here as well, and a failed path gives false. JsonTypeOf tells
  // these cases apart.
  return textOf("IsNullOf", path, text) && text.equalsIgnoreCase("null");
}

int32_t ClsJsonObject::JsonTypeOf(const XString& path) {
  const JsonFrame frame(*this, "JsonTypeOf");
  // A handle without a node gives 0 before any path is followed. An object at the end of the path
  // is logged and gives kJsonNone, so kJsonObject is not a result of this method.
  if (!frame.node) return 0;
  const JsonValue* value = findValue(frame.node, prefixed(path.getUtf8()), frame.log);
  if (value && value->object()) frame.log.LogError("Path did not end at a JSON value (2)");
  return value && !value->object() ? value->type() : kJsonNone;
}

int32_t ClsJsonObject::SizeOfArray(const XString& path) {
  // A light frame is enough, because sizeOfArray opens the access to the node itself. The lock is
  // taken a second time there, so it has to be re-entrant.
  const LightFrame frame(*this, "SizeOfArray");
  return sizeOfArray(prefixed(path.getUtf8()), frame.log);
}

bool ClsJsonObject::HasMember(const XString& path) {
  const JsonFrame frame(*this, "HasMember");
  // Differs from hasMember in that it adds the prefix and logs the lookup. A member whose value is
  // null counts as present.
  return findValue(frame.node, prefixed(path.getUtf8()), frame.log);
}

ClsJsonObject* ClsJsonObject::ObjectOf(const XString& path) {
  const JsonFrame frame(*this, "ObjectOf");
  return newObjectHandle(findObject(frame.node, prefixed(path.getUtf8()), frame.log));
}

ClsJsonArray* ClsJsonObject::ArrayOf(const XString& path) {
  const JsonFrame frame(*this, "ArrayOf");
  ClsJsonArray* array = newArrayInMyLayout(findArray(frame.node, prefixed(path.getUtf8()), frame.log));
  // The pointer turns into success or failure here: null is recorded as a failed call.
  finish(array);
  return array;
}

// ---- Records ----

JsonNode* ClsJsonObject::findRecord(JsonNode* from, const XString& arrayPath, const XString& relPath,
                                    const XString& pattern, bool caseSensitive) {
  // The lambda closes the log context as soon as the array is found, so that the search through
  // the records is not logged under it.
  const JsonNode* array = [&] {
    const LogContextExitor context(m_log, "navigateToArray");
    // The prefix applies to the path of the array only. relPath starts at each record and is used
    // as given.
    return findArray(from, prefixed(arrayPath.getUtf8()), m_log);
  }();
  LogNull quiet;  // a record without the value is no error
  for (int32_t i = 0; array && array->has(i); ++i) {
    // An element that is no object gives a null record, for which findValue finds nothing, so it
    // is passed over. For [1, {"n":"Bo"}, {"n":"Al"}] with relPath "n" and pattern "Al", the first
    // two are skipped and the third is returned.
    JsonNode* record = array->value(i).object();
    const JsonValue* value = findValue(record, relPath.getUtf8(), quiet);
    if (value && !value->object() && textMatches(value, pattern, caseSensitive)) return record;
  }
  finish(false);
  return nullptr;
}

ClsJsonObject* ClsJsonObject::FindRecord(const XString& arrayPath, const XString& relPath, const XString& pattern,
                                         bool caseSensitive) {
  const JsonFrame frame(*this, "FindRecord", Need::Document);
  return newObjectHandle(findRecord(frame.node, arrayPath, relPath, pattern, caseSensitive));
}

bool ClsJsonObject::FindRecordString(const XString& arrayPath, const XString& relPath, const XString& pattern,
                                     bool caseSensitive, const XString& resultPath, XString& out) {
  const JsonFrame frame(*this, "FindRecordString", Need::Document);
  out.weakClear();
  JsonNode* record = findRecord(frame.node, arrayPath, relPath, pattern, caseSensitive);
  // A null record needs no check of its own: the lookup then finds nothing, and the method returns
  // false with out empty. resultPath starts at the record and takes no prefix.
  return appendTextOf(record, resultPath.getUtf8(), out.getUtf8Sb_rw(), frame.log);
}

// ---- Updating ----

// The caller holds the handle's lock.
bool ClsJsonObject::update(const char* path, const JsonItem& item, LogBase& log) {
  const Access access(*this, Need::Document);
  JsonValue* value = makeValue(access.node, path, log);
  if (!value) return false;
  // An object is not overwritten by a plain value. An array is not refused, and is released with
  // its content by assign.
  if (value->object()) return refuse("Path did not end at a JSON value (1)", log);
  // The old size has to be taken before assign frees the old text. m_loadedBytes then moves by the
  // difference, so a value that goes from 10 to 25 heap bytes adds 15.
  const int64_t before = value->stored().empty() ? 0 : value->heapBytes();
  value->assign(item);
  m_loadedBytes += value->heapBytes() - before;
  return true;
}

bool ClsJsonObject::updateString(const char* path, const char* text, LogBase& log) {
  const CritSecExitor lock(this);
  // A null pointer is stored as an empty string.
  return update(path, JsonItem::string(text ? text : ""), log);
}

bool ClsJsonObject::updateInt(const char* path, int32_t value, LogBase& log) {
  const CritSecExitor lock(this);
  return update(path, JsonItem::integer(value), log);
}

bool ClsJsonObject::updateIn(const char* method, const XString& path, const JsonItem& item) {
  const LightFrame frame(*this, method);
  // The path goes on without the prefix, because makeValue adds it.
  return update(path.getUtf8(), item, frame.log);
}

bool ClsJsonObject::UpdateString(const XString& path, const XString& value) {
  // The item may point straight into the text of value. That holds because both outlast the call,
  // in which the stored value makes its own copy.
  return updateIn("UpdateString", path, JsonItem::string(value.view()));
}

bool ClsJsonObject::SetStringOf(const XString& path, const XString& value) {
  return updateIn("SetStringOf", path, JsonItem::string(value.view()));
}

bool ClsJsonObject::UpdateNumber(const XString& path, const XString& number) {
  // The number is stored as text without quotes, so "12.50" keeps its last zero and no digits are
  // lost to a conversion.
  return updateIn("UpdateNumber", path, JsonItem::escapedBare(number.view()));
}

bool ClsJsonObject::SetNumberOf(const XString& path, const XString& number) {
  return updateIn("SetNumberOf", path, JsonItem::escapedBare(number.view()));
}

bool ClsJsonObject::UpdateInt(const XString& path, int64_t value) {
  return updateIn("UpdateInt", path, JsonItem::integer(value));
}

bool ClsJsonObject::SetIntOf(const XString& path, int64_t value) {
  return updateIn("SetIntOf", path, JsonItem::integer(value));
}

bool ClsJsonObject::UpdateBool(const XString& path, bool value) {
  return updateIn("UpdateBool", path, JsonItem::boolean(value));
}

bool ClsJsonObject::SetBoolOf(const XString& path, bool value) {
  return updateIn("SetBoolOf", path, JsonItem::boolean(value));
}

bool ClsJsonObject::UpdateNull(const XString& path) { return updateIn("UpdateNull", path, JsonItem::null()); }

bool ClsJsonObject::SetNullOf(const XString& path) { return updateIn("SetNullOf", path, JsonItem::null()); }

bool ClsJsonObject::UpdateSb(const XString& path, ClsStringBuilder* value) {
  const LightFrame frame(*this, "UpdateSb");
  XString text;
  // The text is fetched before update runs, so a builder that fails leaves the document as it was,
  // without a new member.
  return checkObjectArg(value, frame.log) && value->GetAsString(text) &&
         update(path.getUtf8(), JsonItem::string(text.view()), frame.log);
}

bool ClsJsonObject::UpdateBd(const XString& path, const XString& encoding, ClsBinData* value) {
  const LightFrame frame(*this, "UpdateBd");
  if (!checkObjectArg(value, frame.log)) return false;
  XString text;
  // The bytes are encoded before the path is followed, so an unusable encoding changes nothing in
  // the document.
  if (value->GetEncoded(encoding, text)) return update(path.getUtf8(), JsonItem::string(text.view()), frame.log);
  frame.log.LogError("Failed to encode the bytes.");
  frame.log.LogDataX("encoding", encoding);
  return false;
}

bool ClsJsonObject::UpdateNewArray(const XString& path) {
  const JsonFrame frame(*this, "UpdateNewArray", Need::Document);
  JsonValue* value = makeValue(frame.node, path.getUtf8(), frame.log);
  if (!value) return false;
  if (value->object()) return refuse("Path did not end at a JSON value (4)", frame.log);
  value->array() ? value->array()->clear() : value->assign(JsonItem::array());  // handles on an array stay on it
  return true;
}

bool ClsJsonObject::UpdateNewObject(const XString& path) {
  const JsonFrame frame(*this, "UpdateNewObject", Need::Document);
  JsonValue* value = makeValue(frame.node, path.getUtf8(), frame.log);
  // An object that is already there keeps its members and counts as success, while UpdateNewArray
  // empties an existing array. Any other value is replaced.
  if (value && !value->object()) value->assign(JsonItem::object());
  return value;
}

}  // namespace tolvane

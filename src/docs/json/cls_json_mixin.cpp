/*
 * Gives object and array handles their common way into a document. Access makes the document if
 * the call needs one, locks it and looks up the node through the anchor; everything that reads or
 * changes values goes through it. Reads by index meet in textAt, and IntAt, BoolAt and IsNullAt
 * only interpret the text it yields. Writes by index meet in setAt, which keeps the estimate in
 * m_loadedBytes in step. The handle's own lock has to be taken before an Access is built, since
 * that may set m_doc and m_anchor.
 */
#include "docs/json/cls_json_mixin.h"

#include "core/log/refuse.h"
#include "core/string/number_text.h"
#include "docs/json/cls_json_array.h"
#include "docs/json/cls_json_object.h"
#include "docs/json/json_doc.h"
#include "docs/json/json_writer.h"
#include "io/file_sys.h"

namespace tolvane {

// ---- The handle ----

_clsJsonMixin::Access::Access(_clsJsonMixin& handle, Need need) {
  if (!handle.m_doc) {
    if (need == Need::Nothing) return;
    const auto doc = std::make_shared<JsonDoc>();
    // The virtual makeTopNode decides where the handle stands: an object on the root, an array on
    // a member of it.
    handle.attach(doc, handle.makeTopNode(*doc));
  }
  // The lock comes before the look at the anchor, because another handle may delete the node until
  // then.
  m_lock = std::unique_lock(handle.m_doc->lock());
  node = handle.m_anchor->node;
}

void _clsJsonMixin::attach(std::shared_ptr<JsonDoc> doc, JsonNode& node) {
  // The node must belong to the document. Its anchor is fetched first: if that throws, the handle
  // keeps its old document and anchor together.
  m_anchor = node.anchor();
  m_doc = std::move(doc);
}

// Puts the handle back to the state of a new one. Other handles on the document keep it alive.
void _clsJsonMixin::clearJson() {
  m_anchor.reset();
  m_doc.reset();
  m_loadedBytes = 0;
}

template <class Public>
static Public* newHandle(JsonNode* node) {
  if (!node) return nullptr;
  node->anchor();  // what can throw comes before there is an object to lose
  return Public::createNew();
}

ClsJsonObject* _clsJsonMixin::newObjectHandle(JsonNode* object) {
  auto* handle = newHandle<ClsJsonObject>(object);
  // The handle can be null even for a good node, when createNew finds no memory. The caller holds
  // the document's lock, so the node cannot go away before it is attached.
  if (handle) handle->attach(m_doc, *object);
  return handle;
}

ClsJsonArray* _clsJsonMixin::newArrayHandle(JsonNode* array) {
  auto* handle = newHandle<ClsJsonArray>(array);
  if (handle) handle->attach(m_doc, *array);
  return handle;
}

int32_t _clsJsonMixin::get_Size() {
  const CritSecExitor lock(this);
  const Access access(*this);
  return access.node ? int32_t(access.node->size()) : 0;
}

// ---- Reading ----

bool _clsJsonMixin::textAt(const char* method, int32_t index, StringBuffer& out) {
  const JsonFrame frame(*this, method);
  const JsonValue* value = frame.node ? frame.node->find(index) : nullptr;
  // Appends, so callers pass an empty buffer.
  return value && value->appendText(out);
}

bool _clsJsonMixin::StringAt(int32_t index, XString& out) {
  out.weakClear();
  return textAt("StringAt", index, out.getUtf8Sb_rw());
}

int64_t _clsJsonMixin::IntAt(int32_t index) {
  StringBuffer text;
  // Works on the text, so 12.9 gives 12 whether it stands in the JSON as a number or as a string.
  return textAt("IntAt", index, text) ? wholePartOf(text.getString()) : 0;
}

bool _clsJsonMixin::BoolAt(int32_t index) {
  StringBuffer text;
  return textAt("BoolAt", index, text) && text.equalsIgnoreCase("true");
}

bool _clsJsonMixin::IsNullAt(int32_t index) {
  StringBuffer text;
  return textAt("IsNullAt", index, text) && text.equalsIgnoreCase("null");
}

bool _clsJsonMixin::textMatches(const JsonValue* value, const XString& pattern, bool caseSensitive) {
  StringBuffer text;
  return value && value->appendText(text) && text.matchesWildcard(pattern.getUtf8(), caseSensitive);
}

// ---- Editing ----

bool _clsJsonMixin::setAt(const char* method, int32_t index, const JsonItem& item) {
  const JsonFrame frame(*this, method, Need::Document);
  JsonValue* value = frame.node ? frame.node->find(index) : nullptr;
  // An object inside an array is refused, but an object that is a member of an object may be
  // overwritten, and so may an array in either.
  if (!value || (value->object() && !frame.node->isObject())) return false;
  // Measured before assign drops the old content. The difference may be negative: from 100 bytes
  // to 40 it takes off 60.
  const int64_t before = value->heapBytes();
  value->assign(item);
  m_loadedBytes += value->heapBytes() - before;
  return true;
}

bool _clsJsonMixin::SetStringAt(int32_t index, const XString& value) {
  return setAt("SetStringAt", index, JsonItem::string(value.view()));
}

bool _clsJsonMixin::SetIntAt(int32_t index, int64_t value) {
  return setAt("SetIntAt", index, JsonItem::integer(value));
}

bool _clsJsonMixin::SetBoolAt(int32_t index, bool value) { return setAt("SetBoolAt", index, JsonItem::boolean(value)); }

bool _clsJsonMixin::SetNullAt(int32_t index) { return setAt("SetNullAt", index, JsonItem::null()); }

bool _clsJsonMixin::Swap(int32_t index1, int32_t index2) {
  const JsonFrame frame(*this, "Swap");
  return frame.node && frame.node->swap(index1, index2);
}

// ---- Text ----

bool _clsJsonMixin::emit(const JsonEmitOptions& options, StringBuffer& out, LogBase& log) {
  // emitToSb is public and may be called without a frame, so the lock is taken here. Under Emit
  // the same thread takes it a second time.
  const CritSecExitor lock(this);
  // A new handle gets its document here and so writes an empty object or array instead of failing.
  const Access access(*this, Need::Document);
  if (!access.node) return refuse("Internal Error: Failed to lock JSON object.", log);
  emitJson(*access.node, options, out);
  return true;
}

bool _clsJsonMixin::emitToSb(StringBuffer& out, LogBase& log) {
  return emit({.compact = m_emitCompact, .crlf = m_emitCrLf}, out, log);
}

bool _clsJsonMixin::namesFile(const XString& text, char opener) {
  constexpr size_t kPathLimit = 512;
  const std::string_view path = text.view();
  const char neverInPath[] = {opener, '\r', '\n', 0};
  FileStatus status;
  // The cheap tests come first, so the file system is asked only about short, single-line text
  // without the opener. For an array, [1] stops at its bracket, while a.json goes on to the check
  // for a regular file.
  return !path.empty() && path.size() < kPathLimit && path.find_first_of(neverInPath) == path.npos &&
         FileSys::status(text.getUtf8(), status) && status.kind == FileKind::File;
}

}  // namespace tolvane

// What JsonObject and JsonArray have in common: both are handles on a node of a document that they share with other
// handles, and both reach values by index. Any thread may call them.
//
// The document lives as long as any handle on it. A handle whose node was deleted fails from then on. A call takes the
// handle's lock and then the document's.
#pragma once
#include <atomic>
#include <memory>
#include <mutex>

#include "core/call/cls_base.h"
#include "core/call/light_frame.h"
#include "core/string/xstring.h"

namespace tolvane {

class ClsJsonArray;
class ClsJsonObject;
class ClsStringBuilder;
class JsonDoc;
class JsonItem;
class JsonNode;
class JsonValue;
struct JsonAnchor;
struct JsonEmitOptions;

class _clsJsonMixin : public ClsBase {
 public:
  /// Writes JSON on one line, as at first.
  bool get_EmitCompact() { return m_emitCompact; }
  void put_EmitCompact(bool compact) { m_emitCompact = compact; }
  /// Line ends are CR LF, as at first, or LF.
  bool get_EmitCrLf() { return m_emitCrLf; }
  void put_EmitCrLf(bool crlf) { m_emitCrLf = crlf; }
  /// The number of members or elements.
  int32_t get_Size();

  // The text of a value is a scalar without its escapes, or an object or array as compact JSON.
  /// The value by its index, as text. An object or array is given as JSON.
  bool StringAt(int32_t index, XString& out);
  /// The whole part of the number with this index, up to 2^53; 0 when there is none.
  int64_t IntAt(int32_t index);
  /// The value by its index, as true or false.
  bool BoolAt(int32_t index);  // the text is "true", in any case
  /// Whether the value with this index is null.
  bool IsNullAt(int32_t index);

  // These do not replace an object that is an element of an array.
  /// Sets the value with this index to a text.
  bool SetStringAt(int32_t index, const XString& value);
  /// Sets the value with this index to a whole number.
  bool SetIntAt(int32_t index, int64_t value);
  /// Sets the value with this index to true or false.
  bool SetBoolAt(int32_t index, bool value);
  /// Sets the value with this index to null.
  bool SetNullAt(int32_t index);
  /// Swaps two of them.
  bool Swap(int32_t index1, int32_t index2);

  bool emitToSb(StringBuffer& out, LogBase& log);  // appends
  int64_t heapBytes() const override { return m_loadedBytes; }

 protected:
  enum class Need : bool { Nothing, Document };  // a new handle has no document until a call needs one

  // Holds the document's lock. The caller holds the handle's, and gives the handle no other document meanwhile.
  class Access {
   public:
    Access(_clsJsonMixin& handle, Need need = Need::Nothing);
    JsonNode* node = nullptr;  // null without a document, and when the node is gone

   private:
    std::unique_lock<std::recursive_mutex> m_lock;
  };

  // What most public methods begin with.
  struct JsonFrame : LightFrame, Access {
    JsonFrame(_clsJsonMixin& handle, const char* method, Need need = Need::Nothing)
        : LightFrame(handle, method), Access(handle, need) {}
  };

  virtual JsonNode& makeTopNode(JsonDoc& doc) = 0;  // what a handle of this class stands on in a new document
  void attach(std::shared_ptr<JsonDoc> doc, JsonNode& node);
  void clearJson();
  ClsJsonObject* newObjectHandle(JsonNode* object);  // null for null
  ClsJsonArray* newArrayHandle(JsonNode* array);

  bool textAt(const char* method, int32_t index, StringBuffer& out);
  bool setAt(const char* method, int32_t index, const JsonItem& item);
  bool emit(const JsonEmitOptions& options, StringBuffer& out, LogBase& log);
  static bool textMatches(const JsonValue* value, const XString& pattern, bool caseSensitive);
  static bool namesFile(const XString& text, char opener);  // and is no JSON text that begins with the opener

  std::shared_ptr<JsonDoc> m_doc;
  std::atomic<int64_t> m_loadedBytes{0};

 private:
  std::shared_ptr<JsonAnchor> m_anchor;
  std::atomic<bool> m_emitCompact{true};
  std::atomic<bool> m_emitCrLf{true};
};

}  // namespace tolvane

// The public class JsonArray: a handle on one array of a JSON document. Any thread may call it. Reading and setting by
// index stand in cls_json_mixin.h.
#pragma once
#include "docs/json/cls_json_mixin.h"

namespace tolvane {

class ClsDateTime;
class ClsDtObj;

/// A JSON array. Objects and arrays that it gives are parts of the same document: changes are seen by all.
class ClsJsonArray : public _clsJsonMixin {
 public:
  static ClsJsonArray* createNew();  // null when memory runs out

  /// Line ends are CR LF, as at first, or LF.
  bool get_EmitCrlf() { return get_EmitCrLf(); }
  void put_EmitCrlf(bool crlf) { put_EmitCrLf(crlf); }

  /// Adds an empty array before the index, or at the end.
  bool AddArrayAt(int32_t index);
  /// Adds an empty object before the index, or at the end.
  bool AddObjectAt(int32_t index);
  /// Adds a text before the index, or at the end.
  bool AddStringAt(int32_t index, const XString& value);
  /// Adds a number that is given as text, unchecked.
  bool AddNumberAt(int32_t index, const XString& number);
  /// Adds a whole number before the index, or at the end.
  bool AddIntAt(int32_t index, int64_t value);
  /// Adds true or false before the index, or at the end.
  bool AddBoolAt(int32_t index, bool value);
  /// Adds null before the index, or at the end.
  bool AddNullAt(int32_t index);
  /// Sets the value with this index to a number that is given as text, unchecked.
  bool SetNumberAt(int32_t index, const XString& number);
  /// Removes an element.
  bool DeleteAt(int32_t index);
  /// Removes all elements.
  void Clear();

  /// What has this index: 1 text, 2 number, 3 object, 4 array, 5 true or false, 6 null, -1 nothing.
  int32_t TypeAt(int32_t index);
  /// The array with this index.
  ClsJsonArray* ArrayAt(int32_t index);
  /// The object with this index.
  ClsJsonObject* ObjectAt(int32_t index);
  /// Reads the date with this index.
  bool DateAt(int32_t index, ClsDateTime* out);
  /// Reads the date with this index, in local time or UTC.
  bool DtAt(int32_t index, bool local, ClsDtObj* out);

  // The index, or -1. In a pattern "*" stands for any run.
  /// The index of the first text that fits a pattern, in which `*` stands for any characters; -1: none.
  int32_t FindString(const XString& pattern, bool caseSensitive);
  /// The index of the first object whose member of this name fits a pattern, in which `*` stands for any characters;
  /// -1: none.
  int32_t FindObject(const XString& name, const XString& pattern, bool caseSensitive);

  // The handle gets a new document. A short text without "[" may name a file.
  /// Reads a JSON array. A short text such as `a.json` names a file.
  bool Load(const XString& json);
  /// Reads the JSON array in a `StringBuilder`.
  bool LoadSb(ClsStringBuilder* json);
  /// The array as JSON.
  bool Emit(XString& out);
  /// Appends the array to a `StringBuilder`, as JSON.
  bool EmitSb(ClsStringBuilder* out);

 private:
  JsonNode& makeTopNode(JsonDoc& doc) override;
  bool addAt(const char* method, int32_t index, const JsonItem& item);
  bool loadText(std::string_view text, LogBase& log);
};

}  // namespace tolvane

// The public class JsonArray: a handle on one array of a JSON document. Any thread may call it. Reading and setting by
// index stand in cls_json_mixin.h.
#pragma once
#include "docs/json/cls_json_mixin.h"

namespace tolvane {

class ClsDateTime;
class ClsDtObj;

class ClsJsonArray : public _clsJsonMixin {
 public:
  static ClsJsonArray* createNew();  // null when memory runs out

  bool get_EmitCrlf() { return get_EmitCrLf(); }
  void put_EmitCrlf(bool crlf) { put_EmitCrLf(crlf); }

  // Before the index, or at the end when there is no such index.
  bool AddArrayAt(int32_t index);
  bool AddObjectAt(int32_t index);
  bool AddStringAt(int32_t index, const XString& value);
  bool AddNumberAt(int32_t index, const XString& number);
  bool AddIntAt(int32_t index, int32_t value);
  bool AddBoolAt(int32_t index, bool value);
  bool AddNullAt(int32_t index);
  bool SetNumberAt(int32_t index, const XString& number);
  bool DeleteAt(int32_t index);
  void Clear();

  int32_t TypeAt(int32_t index);  // 1 string, 2 number, 3 object, 4 array, 5 bool, 6 null, -1 none
  ClsJsonArray* ArrayAt(int32_t index);
  ClsJsonObject* ObjectAt(int32_t index);
  bool DateAt(int32_t index, ClsDateTime* out);
  bool DtAt(int32_t index, bool local, ClsDtObj* out);

  // The index, or -1. In a pattern "*" stands for any run.
  int32_t FindString(const XString& pattern, bool caseSensitive);
  int32_t FindObject(const XString& name, const XString& pattern, bool caseSensitive);

  // The handle gets a new document. A short text without "[" may name a file.
  bool Load(const XString& json);
  bool LoadSb(ClsStringBuilder* json);
  bool Emit(XString& out);
  bool EmitSb(ClsStringBuilder* out);  // appends

 private:
  JsonNode& makeTopNode(JsonDoc& doc) override;
  bool addAt(const char* method, int32_t index, const JsonItem& item);
  bool loadTextOrFile(const XString& text, LogBase& log);
  bool loadText(std::string_view text, LogBase& log);
};

}  // namespace tolvane

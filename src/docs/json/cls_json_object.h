// The public class JsonObject: a handle on one object of a JSON document. Any thread may call it. Reading and setting
// by index stand in cls_json_mixin.h. A path looks like orders[2].address.city (json_path.h).
//
// Other parts of the module read and build JSON through it too, with the operations in lower case:
//
//   const auto json = Ref<ClsJsonObject>::adopt(ClsJsonObject::createNew());
//   if (!json || !json->loadJson(reply.view(), log)) return false;
//   json->sbOfPath("keys[0].kty", type, log);
//
// A method that returns a handle gives the caller its one reference.
#pragma once
#include <string>

#include "docs/json/cls_json_mixin.h"
#include "docs/json/json_path.h"

namespace tolvane {

class ClsBinData;
class ClsDateTime;
class ClsDtObj;
class ClsHashtable;
class ClsStringTable;
struct JsonSource;

class ClsJsonObject : public _clsJsonMixin {
 public:
  static ClsJsonObject* createNew();  // null when memory runs out
  static ClsJsonObject* createNewCls() { return createNew(); }

  // ---- For other parts of the module. Only the two updates put PathPrefix before their path. ----

  // For text from peers: never reads a file, and fails when the text holds no object. The first takes the bytes over.
  bool loadJson(DataBuffer& text, LogBase& log);
  bool loadJson(std::string_view text, LogBase& log);
  bool emitWithSubs(StringBuffer& out, const _qxHashMap* subs, bool omitEmpty, LogBase& log);  // both append
  bool emitBase64Url(StringBuffer& out, LogBase& log);
  bool sbOfPath(const char* path, StringBuffer& out, LogBase& log);  // empties the output first
  bool appendStringOfPath(const char* path, StringBuffer& out, LogBase& log);
  int32_t intOf(const char* path, LogBase& log);
  bool hasMember(const char* path, LogBase& log);
  int32_t sizeOfArray(const char* path, LogBase& log);  // -1 when there is none
  ClsJsonObject* objectOf(const char* path, LogBase& log);
  bool updateString(const char* path, const char* text, LogBase& log);
  bool updateInt(const char* path, int32_t value, LogBase& log);
  ClsJsonArray* appendArrayUtf8(const char* name);

  // ---- Settings of paths ----

  void get_DelimiterChar(XString& out);  // between names, "." at first
  void put_DelimiterChar(const XString& delimiter);
  void get_PathPrefix(XString& out);  // put before each path
  void put_PathPrefix(const XString& prefix);
  int32_t get_I();  // I, J and K are the values of [i], [j] and [k]
  void put_I(int32_t index);
  int32_t get_J();
  void put_J(int32_t index);
  int32_t get_K();
  void put_K(int32_t index);

  // ---- Members by index and by name ----

  // Before the index, or at the end when there is no such index.
  bool AddArrayAt(int32_t index, const XString& name);
  bool AddObjectAt(int32_t index, const XString& name);
  bool AddStringAt(int32_t index, const XString& name, const XString& value);
  bool AddNumberAt(int32_t index, const XString& name, const XString& number);
  bool AddIntAt(int32_t index, const XString& name, int32_t value);
  bool AddBoolAt(int32_t index, const XString& name, bool value);
  bool AddNullAt(int32_t index, const XString& name);
  bool AppendString(const XString& name, const XString& value);
  bool AppendInt(const XString& name, int32_t value);
  bool AppendBool(const XString& name, bool value);
  bool AppendStringArray(const XString& name, ClsStringTable* values);
  ClsJsonObject* AppendObject(const XString& name);
  ClsJsonArray* AppendArray(const XString& name);

  bool NameAt(int32_t index, XString& out);
  int32_t TypeAt(int32_t index);           // as JsonTypeOf; 0 without a node
  ClsJsonObject* ObjectAt(int32_t index);  // for these two a negative index is the last
  ClsJsonArray* ArrayAt(int32_t index);
  int32_t IndexOf(const XString& name);
  ClsJsonObject* FindObjectWithMember(const XString& name);
  ClsJsonObject* GetDocRoot();

  bool SetNumberAt(int32_t index, const XString& number);
  bool Rename(const XString& oldName, const XString& newName);
  bool RenameAt(int32_t index, const XString& name);
  bool Delete(const XString& name);
  bool DeleteAt(int32_t index);  // true also when there is none
  void Clear();

  // ---- Values by path. An array counts as a value here, an object does not. ----

  bool StringOf(const XString& path, XString& out);
  bool StringOfSb(const XString& path, ClsStringBuilder* out);                  // appends
  bool BytesOf(const XString& path, const XString& encoding, ClsBinData* out);  // appends
  int32_t IntOf(const XString& path);  // 32 bits; read larger numbers and fractions with StringOf
  bool BoolOf(const XString& path);
  bool IsNullOf(const XString& path);
  bool DateOf(const XString& path, ClsDateTime* out);
  bool DtOf(const XString& path, bool local, ClsDtObj* out);
  int32_t JsonTypeOf(const XString& path);  // 1 string, 2 number, 3 object, 4 array, 5 bool, 6 null, -1 none
  int32_t SizeOfArray(const XString& path);
  bool HasMember(const XString& path);
  ClsJsonObject* ObjectOf(const XString& path);
  ClsJsonArray* ArrayOf(const XString& path);
  // The first object in the array whose value at relPath matches the pattern, in which "*" stands for any run.
  ClsJsonObject* FindRecord(const XString& arrayPath, const XString& relPath, const XString& pattern,
                            bool caseSensitive);
  bool FindRecordString(const XString& arrayPath, const XString& relPath, const XString& pattern, bool caseSensitive,
                        const XString& resultPath, XString& out);

  // These make what is missing on the way.
  bool UpdateString(const XString& path, const XString& value);
  bool UpdateSb(const XString& path, ClsStringBuilder* value);
  bool UpdateBd(const XString& path, const XString& encoding, ClsBinData* value);
  bool UpdateNumber(const XString& path, const XString& number);  // written as it is given, unchecked
  bool UpdateInt(const XString& path, int32_t value);
  bool UpdateBool(const XString& path, bool value);
  bool UpdateNull(const XString& path);
  bool UpdateNewArray(const XString& path);   // empties an array that is there
  bool UpdateNewObject(const XString& path);  // leaves an object that is there as it is
  bool SetStringOf(const XString& path, const XString& value);
  bool SetNumberOf(const XString& path, const XString& number);
  bool SetIntOf(const XString& path, int32_t value);
  bool SetBoolOf(const XString& path, bool value);
  bool SetNullOf(const XString& path);

  // ---- Text. A load replaces the members of this object, for all its handles, and takes any text. ----

  bool Load(XString&& json);  // a short text without "{" may name a file
  bool LoadSb(ClsStringBuilder* json);
  bool LoadBd(ClsBinData* json);
  bool LoadFile(const XString& path);
  bool LoadPredefined(const XString& name);
  bool Predefine(const XString& name);  // for the whole process
  ClsJsonObject* Clone();

  bool Emit(XString& out);
  bool EmitSb(ClsStringBuilder* out);  // both append
  bool EmitBd(ClsBinData* out);
  bool EmitWithSubs(ClsHashtable* subs, bool omitEmpty, XString& out);
  bool WriteFile(const XString& path);

  // ---- The events of a Firebase stream. Their paths separate with "/". ----

  bool FirebaseApplyEvent(const XString& name, const XString& data);
  bool FirebasePut(const XString& path, const XString& value);
  bool FirebasePatch(const XString& path, const XString& data);

 private:
  JsonNode& makeTopNode(JsonDoc& doc) override;
  void load(std::unique_ptr<JsonSource> source);
  bool loadFile(const XString& path, LogBase& log);
  bool requireObjectIn(std::string_view text, LogBase& log);
  bool finish(bool ok);  // with "Success." or "Failed."

  JsonValue* addMember(JsonNode* object, int32_t index, const XString& name, const JsonItem& item);
  bool addAt(const char* method, int32_t index, const XString& name, const JsonItem& item);
  ClsJsonArray* newArrayInMyLayout(JsonNode* array);

  const char* prefixed(const char* path);  // good until the next call, under the handle's lock
  JsonValue* findValue(JsonNode* from, const char* path, LogBase& log) const;
  JsonValue* makeValue(JsonNode* from, const char* path, LogBase& log);
  JsonNode* findArray(JsonNode* from, const char* path, LogBase& log) const;
  JsonNode* findObject(JsonNode* from, const char* path, LogBase& log) const;
  JsonNode* findRecord(JsonNode* from, const XString& arrayPath, const XString& relPath, const XString& pattern,
                       bool caseSensitive);
  bool appendTextOf(JsonNode* from, const char* path, StringBuffer& out, LogBase& log) const;
  bool textOf(const char* method, const XString& path, StringBuffer& out);
  bool update(const char* path, const JsonItem& item, LogBase& log);
  bool updateIn(const char* method, const XString& path, const JsonItem& item);

  bool firebasePut(const char* path, std::string_view data, int32_t type, LogBase& log);
  bool firebasePatch(const char* path, std::string_view data, LogBase& log);

  JsonPathSettings m_paths;
  std::string m_pathPrefix;
  std::string m_prefixedPath;
};

}  // namespace tolvane

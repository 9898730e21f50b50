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

/// A JSON object. Paths lead to what lies deeper: `a.b[0].c`. Objects and arrays that it gives are parts of the same
/// document: changes are seen by all.
class ClsJsonObject : public _clsJsonMixin {
 public:
  static ClsJsonObject* createNew();  // null when memory runs out

  // ---- For other parts of the module. Only the two updates put PathPrefix before their path. ----

  // For text from peers: never reads a file, and fails when the text holds no object. The first takes the bytes over.
  bool loadJson(DataBuffer& text, LogBase& log);
  bool loadJson(std::string_view text, LogBase& log);
  bool emitWithSubs(StringBuffer& out, const _qxHashMap* subs, bool omitEmpty, LogBase& log);  // both append
  bool emitBase64Url(StringBuffer& out, LogBase& log);
  bool sbOfPath(const char* path, StringBuffer& out, LogBase& log);  // empties the output first
  bool appendStringOfPath(const char* path, StringBuffer& out, LogBase& log);
  int32_t intOf(const char* path, LogBase& log);
  bool hasMember(const char* path);
  int32_t sizeOfArray(const char* path, LogBase& log);  // -1 when there is none
  ClsJsonObject* objectOf(const char* path, LogBase& log);
  bool updateString(const char* path, const char* text, LogBase& log);
  bool updateInt(const char* path, int32_t value, LogBase& log);
  ClsJsonArray* appendArrayUtf8(const char* name);

  // ---- Settings of paths ----

  /// What stands between the names of a path, `.` at first.
  void get_DelimiterChar(XString& out);
  void put_DelimiterChar(const XString& delimiter);
  /// Is put before each path.
  void get_PathPrefix(XString& out);
  void put_PathPrefix(const XString& prefix);
  /// The number that `[i]` in a path stands for.
  int32_t get_I();
  void put_I(int32_t index);
  /// The number that `[j]` in a path stands for.
  int32_t get_J();
  void put_J(int32_t index);
  /// The number that `[k]` in a path stands for.
  int32_t get_K();
  void put_K(int32_t index);

  // ---- Members by index and by name ----

  /// Adds an empty array before the index, or at the end.
  bool AddArrayAt(int32_t index, const XString& name);
  /// Adds an empty object before the index, or at the end.
  bool AddObjectAt(int32_t index, const XString& name);
  /// Adds a text before the index, or at the end.
  bool AddStringAt(int32_t index, const XString& name, const XString& value);
  /// Adds a number that is given as text, unchecked.
  bool AddNumberAt(int32_t index, const XString& name, const XString& number);
  /// Adds a whole number before the index, or at the end.
  bool AddIntAt(int32_t index, const XString& name, int64_t value);
  /// Adds true or false before the index, or at the end.
  bool AddBoolAt(int32_t index, const XString& name, bool value);
  /// Adds null before the index, or at the end.
  bool AddNullAt(int32_t index, const XString& name);
  /// Appends a text.
  bool AppendString(const XString& name, const XString& value);
  /// Appends a whole number.
  bool AppendInt(const XString& name, int64_t value);
  /// Appends true or false.
  bool AppendBool(const XString& name, bool value);
  /// Appends an array of texts.
  bool AppendStringArray(const XString& name, ClsStringTable* values);
  /// Appends an empty object and gives it.
  ClsJsonObject* AppendObject(const XString& name);
  /// Appends an empty array and gives it.
  ClsJsonArray* AppendArray(const XString& name);

  /// The name of a member by its index.
  bool NameAt(int32_t index, XString& out);
  /// What has this index: 1 text, 2 number, 3 object, 4 array, 5 true or false, 6 null, -1 nothing.
  int32_t TypeAt(int32_t index);
  /// The object with this index; a negative one: the last.
  ClsJsonObject* ObjectAt(int32_t index);
  /// The array with this index.
  ClsJsonArray* ArrayAt(int32_t index);
  /// The index of a member by its name; -1 when there is none.
  int32_t IndexOf(const XString& name);
  /// The first object, here or deeper, that has a member of this name.
  ClsJsonObject* FindObjectWithMember(const XString& name);
  /// The outermost object of the document.
  ClsJsonObject* GetDocRoot();

  /// Sets the value with this index to a number that is given as text, unchecked.
  bool SetNumberAt(int32_t index, const XString& number);
  /// Renames a member.
  bool Rename(const XString& oldName, const XString& newName);
  /// Renames a member by its index.
  bool RenameAt(int32_t index, const XString& name);
  /// Removes a member by its name.
  bool Delete(const XString& name);
  /// Removes a member by its index.
  bool DeleteAt(int32_t index);
  /// Removes all members.
  void Clear();

  // ---- Values by path. An array counts as a value here, an object does not. ----

  /// The value at a path, as text. An array is given as JSON.
  bool StringOf(const XString& path, XString& out);
  /// Appends the value at a path to a `StringBuilder`.
  bool StringOfSb(const XString& path, ClsStringBuilder* out);
  /// Decodes the text at a path, such as `base64`, and appends the bytes to a `BinData`.
  bool BytesOf(const XString& path, const XString& encoding, ClsBinData* out);
  /// The whole part of the number at a path, up to 2^53; 0 when there is none.
  int64_t IntOf(const XString& path);
  /// The value at a path, as true or false.
  bool BoolOf(const XString& path);
  /// Whether the value at a path is null.
  bool IsNullOf(const XString& path);
  /// Reads the date at a path.
  bool DateOf(const XString& path, ClsDateTime* out);
  /// Reads the date at a path, in local time or UTC.
  bool DtOf(const XString& path, bool local, ClsDtObj* out);
  /// What is at a path: 1 text, 2 number, 4 array, 5 true or false, 6 null; -1: an object, or nothing. `HasMember` tells
  /// whether there is something.
  int32_t JsonTypeOf(const XString& path);
  /// The number of elements of the array at a path; -1 when there is none.
  int32_t SizeOfArray(const XString& path);
  /// Whether there is something at a path.
  bool HasMember(const XString& path);
  /// The object at a path.
  ClsJsonObject* ObjectOf(const XString& path);
  /// The array at a path.
  ClsJsonArray* ArrayOf(const XString& path);
  /// The first object in an array whose value at `relPath` fits a pattern, in which `*` stands for any characters.
  ClsJsonObject* FindRecord(const XString& arrayPath, const XString& relPath, const XString& pattern,
                            bool caseSensitive);
  /// The same as `FindRecord`, but gives the text at `resultPath` in that object.
  bool FindRecordString(const XString& arrayPath, const XString& relPath, const XString& pattern, bool caseSensitive,
                        const XString& resultPath, XString& out);

  /// Sets the value at a path to a text, and makes what is missing on the way.
  bool UpdateString(const XString& path, const XString& value);
  /// Sets the value at a path to the text of a `StringBuilder`.
  bool UpdateSb(const XString& path, ClsStringBuilder* value);
  /// Sets the value at a path to the bytes of a `BinData`, as encoded text.
  bool UpdateBd(const XString& path, const XString& encoding, ClsBinData* value);
  /// Sets the value at a path to a number that is given as text, unchecked.
  bool UpdateNumber(const XString& path, const XString& number);
  /// Sets the value at a path to a whole number, and makes what is missing on the way.
  bool UpdateInt(const XString& path, int64_t value);
  /// Sets the value at a path to true or false, and makes what is missing on the way.
  bool UpdateBool(const XString& path, bool value);
  /// Sets the value at a path to null, and makes what is missing on the way.
  bool UpdateNull(const XString& path);
  /// Puts an empty array at a path, in place of one that is there.
  bool UpdateNewArray(const XString& path);
  /// Puts an empty object at a path. One that is there stays as it is.
  bool UpdateNewObject(const XString& path);
  /// The same as `UpdateString`.
  bool SetStringOf(const XString& path, const XString& value);
  /// The same as `UpdateNumber`.
  bool SetNumberOf(const XString& path, const XString& number);
  /// The same as `UpdateInt`.
  bool SetIntOf(const XString& path, int64_t value);
  /// The same as `UpdateBool`.
  bool SetBoolOf(const XString& path, bool value);
  /// The same as `UpdateNull`.
  bool SetNullOf(const XString& path);

  // ---- Text. A load replaces the members of this object, for all its handles, and takes any text. ----

  /// Reads JSON. A short text such as `a.json` names a file. Of a text that broke off, what came is read, and
  /// the result is false.
  bool Load(XString&& json);
  /// Reads the JSON in a `StringBuilder`.
  bool LoadSb(ClsStringBuilder* json);
  /// Reads the JSON in a `BinData`, which never names a file.
  bool LoadBd(ClsBinData* json);
  /// Reads JSON from a file.
  bool LoadFile(const XString& path);
  /// Begins with an object that `Predefine` has stored.
  bool LoadPredefined(const XString& name);
  /// Stores the object under a name, for `LoadPredefined` anywhere in this process.
  bool Predefine(const XString& name);
  /// A copy in a document of its own.
  ClsJsonObject* Clone();

  /// The object as JSON.
  bool Emit(XString& out);
  /// Appends the object to a `StringBuilder`, as JSON.
  bool EmitSb(ClsStringBuilder* out);
  /// Appends the object to a `BinData`, as JSON.
  bool EmitBd(ClsBinData* out);
  /// The object as JSON, with `{$name}` in its texts replaced by values of the table. `omitEmpty` leaves out what is
  /// empty.
  bool EmitWithSubs(ClsHashtable* subs, bool omitEmpty, XString& out);
  /// Writes the object to a file, as JSON.
  bool WriteFile(const XString& path);

  // ---- The events of a Firebase stream. Their paths separate with "/". ----

  /// Applies an event of a Firebase stream, such as `put` or `patch`.
  bool FirebaseApplyEvent(const XString& name, const XString& data);
  /// Sets the value at a path with a slash between names, as Firebase does.
  bool FirebasePut(const XString& path, const XString& value);
  /// Changes members at a path with a slash between names, as Firebase does.
  bool FirebasePatch(const XString& path, const XString& data);

 private:
  JsonNode& makeTopNode(JsonDoc& doc) override;
  bool load(std::unique_ptr<JsonSource> source, LogBase& log);  // false when the text was not whole
  bool loadFile(const XString& path, LogBase& log);
  bool requireObjectIn(std::string_view text, LogBase& log);
  bool finish(bool ok);  // with "Success." or "Failed."

  JsonValue* addMember(JsonNode* object, int32_t index, const XString& name, const JsonItem& item);
  bool addAt(const char* method, int32_t index, const XString& name, const JsonItem& item);
  ClsJsonArray* newArrayInMyLayout(JsonNode* array);
  ClsJsonObject* newObjectHandle(JsonNode* object);  // with the same delimiter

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

// JsonObject: from text and to text.
#include <map>
#include <utility>

#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_hashtable.h"
#include "core/classes/cls_string_builder.h"
#include "core/log/refuse.h"
#include "core/object/ref.h"
#include "docs/json/cls_json_object.h"
#include "docs/json/json_doc.h"
#include "docs/json/json_parser.h"
#include "docs/json/json_writer.h"
#include "io/staged_file.h"
#include "text/encoding_convert.h"

namespace tolvane {

// ---- Loading ----

// The caller holds the handle's lock.
bool ClsJsonObject::load(std::unique_ptr<JsonSource> source, LogBase& log) {
  // Both facts are read now, because the source is moved away below.
  const auto bytes = int64_t(source->bytes);
  const bool isWhole = source->isWhole;
  // The access is limited to this statement, so that it has ended before clearJson runs.
  if (const Access access(*this); access.node) {
    access.node->clear();
    access.node->adopt(std::move(source));
  }
  // Moving from a unique_ptr leaves it null, so source is still set only if the branch above did
  // not run. One of the two branches adopts it, never both.
  if (source) {  // the handle has no node, and the document that it may have had is not its to replace
    clearJson();
    Access(*this, Need::Document).node->adopt(std::move(source));
  }
  m_loadedBytes = bytes;
  // What could be read of a broken text is already in the tree at this point. False tells the
  // caller that it is not all.
  return isWhole || refuse("The text is no JSON, or ends before the JSON does.", log);
}

bool ClsJsonObject::requireObjectIn(std::string_view text, LogBase& log) {
  // One brace anywhere is enough to go on to the parser. Without one the handle is cleared, so
  // that a failed load does not leave the old content looking like the new.
  if (text.find('{') != text.npos) return true;
  log.LogError("No top JSON object.");
  clearJson();
  return false;
}

bool ClsJsonObject::loadJson(DataBuffer& text, LogBase& log) {
  const CritSecExitor lock(this);
  if (!requireObjectIn(text.view(), log)) return false;
  return load(parseJsonDoc(text), log);
}

bool ClsJsonObject::loadJson(std::string_view text, LogBase& log) {
  const CritSecExitor lock(this);
  if (!requireObjectIn(text, log)) return false;
  return load(parseJsonDoc(text), log);
}

// The code page of JSON in UTF-16, or -1. Its first two characters are ASCII: without a mark, the NULs there tell.
static int utf16Form(const DataBuffer& json) {
  const std::string_view text = json.view();
  if (text.starts_with("\xFF\xFE") || text.starts_with("\xFE\xFF")) return json.detectObviousCodePage();
  const auto isWide = [&](size_t letter, size_t high) {
    // Two characters are tested, so at least four bytes are needed. The bytes 7B 00 22 00 have
    // letters at 0 and 2 and NULs at 1 and 3, which is little-endian; 00 7B 00 22 is big-endian.
    return text.size() > 3 && text[letter] > 0 && text[letter + 2] > 0 && !text[high] && !text[high + 2];
  };
  return isWide(0, 1) ? int(CodePage::utf16le) : isWide(1, 0) ? int(CodePage::utf16be) : -1;
}

// The shells of Windows write such files. Read as they are, they would give names full of NULs.
static bool narrowUtf16(DataBuffer& text, LogBase& log) {
  // Text in another form is left as it is and counts as success. UTF-16 is replaced in place by
  // its UTF-8 form.
  const int form = utf16Form(text);
  if (form < 0) return true;
  XString wide;
  return (wide.setFromDb_cp(form, text, &log) && text.takeSb(wide.getUtf8Sb_rw())) ||
         refuse("The text begins as UTF-16 does, but cannot be read as that.", log);
}

bool ClsJsonObject::loadFile(const XString& path, LogBase& log) {
  DataBuffer text;
  // A file that cannot be read returns here, before the document is touched.
  if (!text.loadFileX(path, log)) return false;
  return finish(narrowUtf16(text, log) && load(parseJsonDoc(text), log));
}

bool ClsJsonObject::Load(XString&& json) {
  const LightFrame frame(*this, "Load");
  // The argument may be a file name as well as JSON, and namesFile decides which.
  if (namesFile(json, '{')) return loadFile(json, frame.log);
  DataBuffer text;
  if (!text.takeSb(json.getUtf8Sb_rw())) return finish(false);
  return finish(load(parseJsonDoc(text), frame.log));
}

bool ClsJsonObject::LoadFile(const XString& path) {
  const LightFrame frame(*this, "LoadFile");
  return loadFile(path, frame.log);
}

bool ClsJsonObject::LoadSb(ClsStringBuilder* json) {
  const LightFrame frame(*this, "LoadSb");
  XString copy;
  DataBuffer text;
  // The text is copied out of the builder first, so that the parse buffer takes over the copy and
  // the builder keeps its own.
  if (!checkObjectArg(json, frame.log) || !json->GetAsString(copy) || !text.takeSb(copy.getUtf8Sb_rw()))
    return finish(false);
  return finish(load(parseJsonDoc(text), frame.log));
}

bool ClsJsonObject::LoadBd(ClsBinData* json) {
  const LightFrame frame(*this, "LoadBd");
  DataBuffer text;
  // Bytes can be UTF-16, so they are converted as those of a file are. LoadSb needs no such step,
  // as its text comes from an XString as UTF-8.
  if (!checkObjectArg(json, frame.log) || !json->GetBinary(text) || !narrowUtf16(text, frame.log)) return finish(false);
  return finish(load(parseJsonDoc(text), frame.log));
}

void ClsJsonObject::Clear() {
  const LightFrame frame(*this, "Clear");
  // Loading "{}" empties the node this handle is on. If that node lies inside a larger document,
  // the rest of the document stays.
  load(parseJsonDoc("{}"), frame.log);
}

ClsJsonObject* ClsJsonObject::Clone() {
  const LightFrame frame(*this, "Clone");
  StringBuffer json;
  DataBuffer text;
  // The copy is made by writing the JSON and parsing it again, so the clone shares no nodes with
  // this object.
  if (!emit({}, json, frame.log) || !text.takeSb(json)) return nullptr;
  auto clone = Ref<ClsJsonObject>::adopt(createNew());
  if (clone) clone->load(parseJsonDoc(text), frame.log);
  // The Ref owns the new object until here, and release hands it to the caller. It is null if
  // createNew gave nothing.
  return clone.release();
}

// ---- Texts that the whole process shares ----

namespace {

struct Predefined {
  // Guards the map. Both methods that use the table take it, each after its own handle's lock.
  std::mutex lock;
  // std::less<> lets the map be searched with a string_view, without building a std::string for
  // each lookup.
  std::map<std::string, std::string, std::less<>> texts;
};

Predefined& predefined() {
  // The table is never deleted, so it can still be used while other static objects are being
  // destroyed at exit.
  static auto* const table = new Predefined;
  return *table;
}

}  // namespace

bool ClsJsonObject::Predefine(const XString& name) {
  const LightFrame frame(*this, "Predefine");
  StringBuffer text;
  // The JSON is written before the table is locked, so other threads wait only for the store.
  if (!emit({}, text, frame.log)) return false;
  const std::lock_guard lock(predefined().lock);
  // A name that is already in the table gets the new text in place of the old.
  predefined().texts[name.getUtf8()] = text.view();
  return true;
}

bool ClsJsonObject::LoadPredefined(const XString& name) {
  const LightFrame frame(*this, "LoadPredefined");
  std::unique_lock lock(predefined().lock);
  const auto found = predefined().texts.find(name.view());
  if (found == predefined().texts.end()) {
    frame.log.LogError("No JSON is predefined under this name.");
    frame.log.LogDataX("name", name);
    return false;
  }
  // The parser reads the text inside the table, which Predefine in another thread could replace,
  // so the lock is held until parsing ends. Load needs only the source, and runs without it.
  auto source = parseJsonDoc(found->second);
  lock.unlock();
  return load(std::move(source), frame.log);
}

// ---- Writing ----

bool ClsJsonObject::emitWithSubs(StringBuffer& out, const _qxHashMap* subs, bool omitEmpty, LogBase& log) {
  // Compactness and line ends follow the settings of the handle. Clone and Predefine pass empty
  // options and do not depend on them.
  return emit({.compact = get_EmitCompact(), .crlf = get_EmitCrLf(), .omitEmpty = omitEmpty, .subs = subs}, out, log);
}

bool ClsJsonObject::emitBase64Url(StringBuffer& out, LogBase& log) {
  StringBuffer text;
  return emitToSb(text, log) && DataBuffer::encodeBytes("base64url", text.getString(), text.getSize(), out);
}

bool ClsJsonObject::Emit(XString& out) {
  const LightFrame frame(*this, "Emit");
  out.weakClear();
  return finish(emitToSb(out.getUtf8Sb_rw(), frame.log));
}

bool ClsJsonObject::EmitSb(ClsStringBuilder* out) {
  const LightFrame frame(*this, "EmitSb");
  StringBuffer text;
  // The JSON is collected in a local buffer and appended at the end, so a failed emit adds no
  // partial text to the builder.
  return finish(checkObjectArg(out, frame.log) && emitToSb(text, frame.log) && out->appendUtf8(text.view()));
}

bool ClsJsonObject::EmitBd(ClsBinData* out) {
  const LightFrame frame(*this, "EmitBd");
  StringBuffer text;
  DataBuffer bytes;
  return finish(checkObjectArg(out, frame.log) && emitToSb(text, frame.log) && bytes.takeSb(text) &&
                out->AppendBinary(bytes));
}

bool ClsJsonObject::EmitWithSubs(ClsHashtable* subs, bool omitEmpty, XString& out) {
  const JsonFrame frame(*this, "EmitWithSubs", Need::Document);
  out.weakClear();
  return checkObjectArg(subs, frame.log) && subs->withMap([&](const _qxHashMap* map) {
    const _qxHashMap none;  // a table that never had a key has no map
    return emitWithSubs(out.getUtf8Sb_rw(), map ? map : &none, omitEmpty, frame.log);
  });
}

bool ClsJsonObject::WriteFile(const XString& path) {
  const LightFrame frame(*this, "WriteFile");
  StringBuffer text;
  // The whole text exists before the file is touched, so a failed emit leaves an earlier file as
  // it was.
  return emitToSb(text, frame.log) && StagedFile::saveEdited(path.getUtf8(), text.view(), frame.log);
}

}  // namespace tolvane

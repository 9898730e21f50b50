// Writes a JSON tree as text. Names and scalars are copied as they are stored, so that what was loaded comes out byte
// for byte. The caller holds the document's lock.
#pragma once

namespace tolvane {

class JsonNode;
class StringBuffer;
class _qxHashMap;

struct JsonEmitOptions {
  bool compact = true;               // no line breaks, no indentation, no space behind a colon
  bool crlf = true;                  // else LF
  bool omitEmpty = false;            // leaves out members that hold "", {} or []
  const _qxHashMap* subs = nullptr;  // replaces {$name} in strings; "{$i.name}" and "{$b.name}" lose their quotes
};

// Appends.
void emitJson(const JsonNode& top, const JsonEmitOptions& options, StringBuffer& out);

}  // namespace tolvane

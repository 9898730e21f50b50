// Reads JSON text, and forgives by fixed rules: it begins at the first "{" and ends where that closes, skips what it
// does not expect, lets "}" close an array, and keeps what it has when the text breaks off. Escapes, numbers and UTF-8
// are not checked. Any thread may call it.
#pragma once
#include <memory>
#include <memory_resource>

#include "core/bytes/data_buffer.h"

namespace tolvane {

class JsonNode;

// A text and the tree that points into it. JsonNode::adopt makes it a part of a document.
struct JsonSource {
  explicit JsonSource(size_t firstBlock);

  DataBuffer text;
  std::pmr::monotonic_buffer_resource blocks;
  JsonNode* top = nullptr;  // an object; without members when the text has none
  size_t bytes = 0;         // of text and tree
};

// Takes the memory of the text, which is empty afterwards.
std::unique_ptr<JsonSource> parseJsonDoc(DataBuffer& text);
std::unique_ptr<JsonSource> parseJsonDoc(std::string_view text);

}  // namespace tolvane

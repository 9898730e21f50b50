// Reads JSON text, and forgives by fixed rules: it begins at the first "{" and ends where that closes, skips what it
// does not expect, lets "}" close an array, and keeps what it has when the text breaks off. Escapes, numbers and UTF-8
// are not checked. Any thread may call it.
#pragma once
#include <memory>
#include <utility>

#include "core/bytes/data_buffer.h"

namespace tolvane {

class JsonNode;

// Memory for the nodes of one tree, which go all at once.
class JsonBlocks {
 public:
  explicit JsonBlocks(size_t firstBlock) : m_nextSize(firstBlock) {}
  ~JsonBlocks();
  JsonBlocks(const JsonBlocks&) = delete;

  // Aligned for nodes and values, whose sizes are multiples of 16. Throws std::bad_alloc.
  void* allocate(size_t bytes) {
    if (size_t(m_end - m_free) < bytes) return addBlock(bytes);
    return std::exchange(m_free, m_free + bytes);
  }

  // So many bytes follow it. Somebody may fill a block of his own and then have it kept with the others.
  struct alignas(16) Block {
    Block* earlier;
  };
  static Block* newBlock(size_t bytes);  // throws std::bad_alloc; free() takes it
  void keep(Block* block) { block->earlier = std::exchange(m_block, block); }

 private:
  void* addBlock(size_t bytes);

  Block* m_block = nullptr;
  char *m_free = nullptr, *m_end = nullptr;
  size_t m_nextSize;
};

// Tells whether anything in a parsed tree may own memory or have a handle by now.
struct JsonEdits {
  static uint64_t startWatching();
  static bool noneSince(uint64_t start);
};

// A text and the tree that points into it. JsonNode::adopt makes it a part of a document.
struct JsonSource {
  explicit JsonSource(size_t firstBlock) : blocks(firstBlock) {}

  DataBuffer text;
  JsonBlocks blocks;
  JsonNode* top = nullptr;  // an object; without members when the text has none
  size_t bytes = 0;         // of text and tree
  bool isWhole = false;     // false for a text that broke off, or that holds something else than JSON
  const uint64_t editsBefore = JsonEdits::startWatching();
};

// Takes the memory of the text, which is empty afterwards.
std::unique_ptr<JsonSource> parseJsonDoc(DataBuffer& text);
std::unique_ptr<JsonSource> parseJsonDoc(std::string_view text);

}  // namespace tolvane

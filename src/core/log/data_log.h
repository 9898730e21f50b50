// A record of named pieces of data, such as what a socket sent and received, that can be read as text. Of a long one
// only its end stays. Any thread may call everything here.
#pragma once
#include <cstdint>
#include <list>
#include <mutex>
#include <string>

namespace tolvane {

class StringBuffer;

class DataLog {
 public:
  void addChunk(const char* name, const void* bytes, uint32_t size, uint32_t startOffset = 0);
  void clear();
  // Appends all pieces, each after its name, in lines of some 80 characters. "hex", or escapes as in "a\x20b\r\n".
  void render(const char* encoding, StringBuffer& out);

 private:
  struct Chunk {
    std::string name, bytes;
    size_t size() const { return sizeof(Chunk) + name.size() + bytes.size(); }
  };
  std::mutex m_lock;
  std::list<Chunk> m_chunks;
  size_t m_size = 0;
};

}  // namespace tolvane

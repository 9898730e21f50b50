// The XMP packets of one picture: read from its file, parsed when somebody asks, and written back into a copy of the
// file. One thread at a time may use an object; its documents may be shared with others.
#pragma once
#include <string>
#include <vector>

#include "core/bytes/data_buffer.h"
#include "xml/tree/node_ref.h"

namespace tolvane {

class XmpContainer {
 public:
  static NodeRef newDocument();  // x:xmpmeta around an empty rdf:RDF

  // The kind of picture goes by the path's extension, or by a type such as "jpg".
  bool xmpLoadFile(std::string_view path, LogBase& log);
  bool xmpLoadBuffer(std::string_view bytes, std::string_view fileType, LogBase& log);
  bool xmpWriteFileAndClose(std::string_view path, LogBase& log);
  bool xmpWriteBuffer(DataBuffer& out, LogBase& log);  // only after xmpLoadBuffer

  int32_t count() const { return int32_t(m_items.size()); }  // with the removed ones
  NodeRef getEmbeddedXml(int32_t index, LogBase& log);
  void appendItem(NodeRef root) { m_items.push_back({std::move(root), {}}); }
  void markAllRemoved();

 private:
  enum class Kind : uint8_t { Unknown, Jpeg, Tiff };
  struct Item {
    NodeRef document;        // none until it is asked for
    std::string packetText;  // with the wrapper and the padding
    bool removed = false;
  };

  bool begin(std::string_view fileType, std::string_view name, LogBase& log);
  bool load(std::string_view file, LogBase& log);
  bool write(std::string_view file, std::string& out, LogBase& log);
  static bool renderToXmpPacket(Item& item, LogBase& log);

  Kind m_kind = Kind::Unknown;
  std::string m_path;  // one of these two holds the picture
  std::string m_keptBytes;
  std::vector<Item> m_items;
};

}  // namespace tolvane

/*
 * Keeps the XMP packets of a loaded picture as texts and parses one into a document when it is
 * first asked for. Loading comes first: it sets the format, by file extension or given type, and
 * splits the picture. On saving, documents are put back into their packet texts, and the whole
 * list goes in order to the JPEG or TIFF writer. A picture from a file is read again from its path
 * for this, while one from a buffer is held in memory.
 */
#include "xml/xmp/xmp_container.h"

#include "core/log/refuse.h"
#include "core/string/string_buffer.h"
#include "core/string/text_view.h"
#include "io/staged_file.h"
#include "xml/tree/tree_node.h"
#include "xml/xmp/picture_xmp.h"

namespace tolvane {
namespace {

const std::string kMetaStart = "<x:xmpmeta xmlns:x=\"adobe:ns:meta/\">", kMetaEnd = "</x:xmpmeta>";
const std::string kEmptyMeta =
    kMetaStart + "<rdf:RDF xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\"></rdf:RDF>" + kMetaEnd;

// The 40 lines of 101 bytes leave 4040 bytes of room. renderToXmpPacket replaces the empty element
// before them with the document.
std::string newPacket() {
  std::string packet = "<?xpacket begin='' id='W5M0MpCehiHzreSzNTczkc9d'?>" + kEmptyMeta;
  for (int line = 0; line < 40; line++) packet.append(100, ' ').append("\n");  // for editors that work in place
  return packet + "<?xpacket end='w'?>";
}

// The first of these elements that begins in the text.
struct FoundElement {
  std::string tag;             // empty when none begins
  size_t start = 0, size = 0;  // no size when it does not end
};

// The order of `tags` decides, not the order in the text, so callers list an outer element before
// the ones inside it. The 3 stands for the characters of "</" and ">": with rdf:RDF the closing
// tag has 10.
FoundElement findElement(std::string_view text, std::initializer_list<std::string> tags) {
  for (const std::string& tag : tags) {
    size_t start = text.find("<" + tag);
    if (start == text.npos) continue;
    const size_t end = text.find("</" + tag + ">", start);
    return {tag, start, end == text.npos ? 0 : end + tag.size() + 3 - start};
  }
  return {};
}

NodeRef parsePacket(std::string_view packet, LogBase& log) {
  const FoundElement found = findElement(packet, {"x:xmpmeta", "rdf:RDF"});
  if (!found.size) {
    log.LogError(found.tag.empty() ? "Failed to find start of XMP document"
                                   : ("Failed to find </" + found.tag + ">").c_str());
    return {};
  }
  const std::string text(packet.substr(found.start, found.size));
  // A bare rdf:RDF is wrapped, so that the document has x:xmpmeta outside as others do.
  return TreeNode::parseXml(found.tag == "rdf:RDF" ? kMetaStart + text + kMetaEnd : text, false);
}

}  // namespace

NodeRef XmpContainer::newDocument() {
  return TreeNode::parseXml("<?xml version=\"1.0\" encoding=\"utf-8\" ?>" + kEmptyMeta, true);
}

// Empties the container even if the type is unknown, so after a failed load no packet of an
// earlier picture can be saved.
bool XmpContainer::begin(std::string_view fileType, std::string_view name, LogBase& log) {
  *this = {};
  if (sameNoCase(fileType, "jpg") || sameNoCase(fileType, "jpeg")) m_kind = Kind::Jpeg;
  if (sameNoCase(fileType, "tif") || sameNoCase(fileType, "tiff")) m_kind = Kind::Tiff;
  if (m_kind != Kind::Unknown) return true;
  log.LogError("Unrecognized file type");
  log.LogData("filename", std::string(name).c_str());
  return false;
}

bool XmpContainer::load(std::string_view file, LogBase& log) {
  std::vector<std::string_view> packets;
  if (!(m_kind == Kind::Jpeg ? _qxJpeg::loadJpeg : _qxTiff::loadTiff)(file, packets, log)) return false;
  // Copied, because the views are good only as long as the bytes of the file.
  for (const std::string_view packet : packets) m_items.push_back({{}, std::string(packet)});
  return true;
}

bool XmpContainer::xmpLoadFile(std::string_view path, LogBase& log) {
  LogContextExitor context(log, "xmpLoadFile");
  const std::string name(trimmedView(path));
  const size_t dot = name.rfind('.');
  DataBuffer file;
  if (!begin(dot == name.npos ? "" : name.substr(dot + 1), name, log)) return false;
  if (!file.loadFileUtf8(name.c_str(), &log) || !load(file.view(), log)) return false;
  m_path = name;
  return true;
}

bool XmpContainer::xmpLoadBuffer(std::string_view bytes, std::string_view fileType, LogBase& log) {
  if (!begin(trimmedView(fileType), fileType, log) || !load(bytes, log)) return false;
  m_keptBytes = bytes;
  return true;
}

NodeRef XmpContainer::getEmbeddedXml(int32_t index, LogBase& log) {
  if (index < 0 || index >= count()) {
    log.LogError("No XMP at this index");
    log.LogDataLong("index", index);
    return {};
  }
  Item& item = m_items[index];
  // If parsing fails the item stays without a document, and write passes its old text on
  // unchanged.
  if (!item.document) item.document = parsePacket(item.packetText, log);
  return item.document;
}

void XmpContainer::markAllRemoved() {
  // Items stay in the list, marked, because the writers match packets by position.
  for (Item& item : m_items) item.removed = true;
}

// The document takes the place of the old one; what stands around that stays.
bool XmpContainer::renderToXmpPacket(Item& item, LogBase& log) {
  LogContextExitor context(log, "renderToXmpPacket");
  StringBuffer text;
  if (const TreeLock lock(*item.document); !item.document->emitXml({.declaration = false}, text)) return false;
  const FoundElement fresh = findElement(text.view(), {"x:xmpmeta", "xmp:xmpmeta"});
  if (!fresh.size) return refuse("Cannot render XMP packet, XML is missing x:xmpmeta", log);
  if (item.packetText.empty()) {
    log.LogInfo("Inserting a new XMP packet...");
    item.packetText = newPacket();
  }
  // In a packet with a bare rdf:RDF, that element is replaced by the new one with x:xmpmeta around
  // it.
  const FoundElement old = findElement(item.packetText, {"x:xmpmeta", "xmp:xmpmeta", "x:xapmeta", "rdf:RDF"});
  if (old.tag.empty()) return refuse("Cannot render XMP packet, old XML is missing x:xmpmeta", log);
  if (!old.size) return refuse("Cannot render XMP packet, old XML is missing /x:xmpmeta", log);
  item.packetText.replace(old.start, old.size, text.view().substr(fresh.start, fresh.size));
  return true;
}

bool XmpContainer::write(std::string_view file, std::string& out, LogBase& log) {
  if (file.empty()) return refuse("No picture has been loaded.", log);
  std::vector<std::optional<std::string_view>> packets;
  for (Item& item : m_items) {
    // Only items with a document are rendered; the other packets keep their text.
    if (item.document && !item.removed && !renderToXmpPacket(item, log)) return false;
    packets.push_back(item.removed ? std::nullopt : std::optional<std::string_view>(item.packetText));
  }
  return (m_kind == Kind::Jpeg ? _qxJpeg::writeJpeg : _qxTiff::writeTiff)(file, packets, out, log);
}

bool XmpContainer::xmpWriteFileAndClose(std::string_view path, LogBase& log) {
  LogContextExitor context(log, "xmpWriteFileAndClose");
  DataBuffer file;
  if (!m_path.empty()) {
    log.LogData("xmpSourceFile", m_path.c_str());
    if (!file.loadFileUtf8(m_path.c_str(), &log)) return refuse("Failed to open XMP source file.", log);
  }
  std::string out;
  // The source is in memory before saving begins, so `path` may name the source itself. If write
  // fails, nothing is saved.
  return write(m_path.empty() ? m_keptBytes : file.view(), out, log) &&
         StagedFile::saveEdited(std::string(trimmedView(path)).c_str(), out, log);
}

bool XmpContainer::xmpWriteBuffer(DataBuffer& out, LogBase& log) {
  if (!m_path.empty()) return refuse("A picture that came from a file is saved with SaveAppFile.", log);
  std::string bytes;
  if (!write(m_keptBytes, bytes, log) || !out.append(bytes)) return false;
  // Replaced only after `out` has it all, so a failed save leaves the old picture in place for
  // another try.
  m_keptBytes = std::move(bytes);
  return true;
}

}  // namespace tolvane

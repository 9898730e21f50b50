// A TIFF file is a chain of directories, whose entries point anywhere into it; XMP is the entry with the tag 700.
// Makers hide further offsets in their own entries, so nothing may move: new packets, and a copy of each directory that
// changes, go to the end of the file.
#include <algorithm>
#include <map>
#include <set>

#include "core/bytes/byte_order.h"
#include "core/log/refuse.h"
#include "xml/xmp/picture_xmp.h"

namespace tolvane {
namespace {

constexpr uint16_t kXmpTag = 700, kByteType = 1;
constexpr size_t kFirstLinkAt = 4, kEntrySize = 12, kInlineSize = 4;
constexpr size_t kMaxPacketSize = 5000000, kMaxPacketsInDirectory = 256;
constexpr size_t kMaxPacketBytes = 256 << 20;  // of a file, whose entries may all point to the same place

struct Directory {
  std::string_view whole;  // the count, the entries, and the link to the next
  std::vector<std::string_view> packets = {};

  size_t entryCount() const { return (whole.size() - 2 - 4) / kEntrySize; }
  std::string_view entry(size_t i) const { return whole.substr(2 + i * kEntrySize, kEntrySize); }
};

// Call read first, and write only if it returned true: write works from the directories that read
// collected. The views need the bytes of the file to stay where they are.
class TiffFile {
 public:
  TiffFile(std::string_view file, LogBase& log) : m_file(file), m_little(file.starts_with('I')), m_log(log) {}

  bool read() {
    if (m_file.size() < 4 || readUint16(m_little, &m_file[2]) != 42)
      return refuse("Invalid TIFF file.  Did not find 42.", m_log);
    if (m_file.size() < kFirstLinkAt + 4) return refuse("Failed to input 1st IFD offset", m_log);
    std::set<size_t> seen;
    size_t room = m_file.size();  // directories that overlap could take any time
    for (size_t at = readUint32(m_little, &m_file[kFirstLinkAt]); at && seen.insert(at).second;) {
      if (at + 2 > m_file.size()) return refuseAt("Failed to read num entries in IFD", at);
      const size_t count = readUint16(m_little, &m_file[at]), size = 2 + count * kEntrySize + 4;
      if (count == 0) break;
      if (size > std::min(room, m_file.size() - at)) return refuseAt("Failed to read tag in IFD", at);
      room -= size;
      if (!readIfd(directories.emplace_back(Directory{m_file.substr(at, size)}))) return false;
      at = readUint32(m_little, &m_file[at + size - 4]);
    }
    return true;
  }

  // Puts the changed directories, with their packets, at the end of a copy of the file and then
  // links the whole chain anew. If no packet changes, the copy is left byte for byte as it was.
  bool write(XmpPackets packets, std::string& out) {
    if (directories.empty()) return refuse("The TIFF file has no directory with entries.", m_log);
    const std::vector<Directory> wanted = distribute(packets);
    // Only the first directory can grow beyond what it had; the others are filled at most up to
    // their old number, which read kept within the limit.
    if (wanted[0].packets.size() > kMaxPacketsInDirectory)
      return refuse("Too many XMP packets for a TIFF file.", m_log);
    out = m_file;
    if (std::ranges::equal(wanted, directories, {}, &Directory::packets, &Directory::packets)) return true;

    // A directory that had packets is copied even if they stay the same, because eraseOld zeroes
    // the old ones.
    const auto isCopied = [&](size_t i) { return !directories[i].packets.empty() || !wanted[i].packets.empty(); };
    // Must run before anything is appended, since it cuts parts off the end of `out`.
    eraseOld(isCopied, out);
    size_t linkAt = kFirstLinkAt;
    for (size_t i = 0; i < directories.size(); i++) {
      size_t at = offsetOf(directories[i].whole), end = at + directories[i].whole.size();
      if (isCopied(i)) {
        at = appendDirectory(wanted[i], out);
        end = out.size();
      }
      // A directory that stays may overlap a part that eraseOld cut off, and offsets in a TIFF
      // file have only 32 bits.
      if (end > out.size() || out.size() > UINT32_MAX) return refuseAt("The directory cannot be written.", at);
      writeUint32(m_little, uint32_t(at), &out[linkAt]);
      linkAt = end - 4;
    }
    writeUint32(m_little, 0, &out[linkAt]);
    return true;
  }

  std::vector<Directory> directories;

 private:
  size_t offsetOf(std::string_view part) const { return size_t(part.data() - m_file.data()); }
  uint16_t tagOf(std::string_view entry) const { return readUint16(m_little, entry.data()); }

  bool refuseAt(const char* error, size_t offset) { return refuse(error, "offset", int64_t(offset), m_log); }

  bool readIfd(Directory& directory) {
    for (size_t i = 0; i < directory.entryCount() && directory.packets.size() < kMaxPacketsInDirectory; i++) {
      const std::string_view entry = directory.entry(i);
      if (tagOf(entry) != kXmpTag) continue;
      const size_t size = readUint32(m_little, &entry[4]);
      // A value of up to 4 bytes lies in the entry itself, at byte 8; a longer one lies at the
      // offset stored there.
      const size_t at = size <= kInlineSize ? offsetOf(entry) + 8 : readUint32(m_little, &entry[8]);
      if (size > kMaxPacketSize || (m_packetBytes += size) > kMaxPacketBytes)
        return refuse("Invalid XMP byte count", "count", int64_t(size), m_log);
      if (at + size > m_file.size()) return refuseAt("Failed to read XMP data.", at);
      directory.packets.push_back(m_file.substr(at, size));
    }
    return true;
  }

  // The packets that stay fill the places of the old ones in order. What is left goes where readers look first.
  std::vector<Directory> distribute(XmpPackets packets) const {
    std::vector<Directory> wanted;
    for (const Directory& old : directories) wanted.push_back({old.whole});
    size_t i = 0;
    for (const auto& packet : packets) {
      if (!packet) continue;
      while (i < wanted.size() && wanted[i].packets.size() == directories[i].packets.size()) i++;
      // If the directories had 1 and 2 packets, a, b and c go back as a in the first and b, c in
      // the second; a new d finds no free place and goes to the first. With a removed, b moves to
      // the first directory and c stays in the second.
      wanted[i < wanted.size() ? i : 0].packets.push_back(*packet);
    }
    return wanted;
  }

  // Old packets become zeros, so that removed metadata is gone. What an earlier save put at the end is cut off.
  void eraseOld(auto isCopied, std::string& out) const {
    // Sorted by end, so that going backwards can cut one part after another: from 1000 bytes with
    // a packet at 700 to 900 and its directory at 900 to 1000, the first 700 are left.
    std::map<size_t, size_t> startByEnd;
    const auto giveUp = [&](std::string_view part) { startByEnd[offsetOf(part) + part.size()] = offsetOf(part); };
    for (size_t i = 0; i < directories.size(); i++) {
      if (isCopied(i)) giveUp(directories[i].whole);
      for (const std::string_view packet : directories[i].packets) {
        // Short values lie within an entry and are left out of the copy of the directory; the
        // first 8 bytes are the header and must not be zeroed.
        if (packet.size() <= kInlineSize || offsetOf(packet) < kFirstLinkAt + 4) continue;
        out.replace(offsetOf(packet), packet.size(), packet.size(), '\0');
        giveUp(packet);
      }
    }
    for (auto part = startByEnd.rbegin(); part != startByEnd.rend(); ++part) {
      // A part with an odd end may be followed by the one zero that nextEvenOffset added, which is
      // cut off with it.
      const bool isLast =
          part->first == out.size() || (part->first % 2 && part->first + 1 == out.size() && !out.back());
      if (isLast && part->second >= kFirstLinkAt + 4) out.resize(part->second);
    }
  }

  // Packets go before the directory, as its entries need their offsets. Returns where the
  // directory starts; its link is left 0 for write to fill in.
  size_t appendDirectory(const Directory& directory, std::string& out) const {
    const auto nextEvenOffset = [&] { return out.append(out.size() % 2, '\0').size(); };
    std::vector<std::string> entries;
    for (size_t i = 0; i < directory.entryCount(); i++) {
      if (tagOf(directory.entry(i)) != kXmpTag) entries.emplace_back(directory.entry(i));
    }
    for (const std::string_view packet : directory.packets) {
      // At least 5 bytes, so that the value never belongs inside the entry: a packet of 3 bytes
      // gets 2 spaces.
      const size_t size = std::max(packet.size(), kInlineSize + 1);
      std::string& entry = entries.emplace_back(kEntrySize, '\0');
      writeUint16(m_little, kXmpTag, &entry[0]);
      writeUint16(m_little, kByteType, &entry[2]);
      writeUint32(m_little, uint32_t(size), &entry[4]);
      writeUint32(m_little, uint32_t(nextEvenOffset()), &entry[8]);
      out.append(packet).append(size - packet.size(), ' ');
    }
    // TIFF wants entries in ascending order of their tags; a stable sort keeps the packets in
    // their order among themselves.
    std::ranges::stable_sort(entries, {}, [&](const std::string& entry) { return tagOf(entry); });

    const size_t at = nextEvenOffset();
    out.append(2, '\0');
    writeUint16(m_little, uint16_t(entries.size()), &out[at]);
    for (const std::string& entry : entries) out += entry;
    out.append(4, '\0');
    return at;
  }

  const std::string_view m_file;
  const bool m_little;
  LogBase& m_log;
  size_t m_packetBytes = 0;
};

}  // namespace

bool _qxTiff::loadTiff(std::string_view file, std::vector<std::string_view>& packets, LogBase& log) {
  LogContextExitor context(log, "loadTiff");
  TiffFile tiff(file, log);
  if (!tiff.read()) return false;
  for (const Directory& directory : tiff.directories)
    packets.insert(packets.end(), directory.packets.begin(), directory.packets.end());
  return true;
}

bool _qxTiff::writeTiff(std::string_view file, XmpPackets packets, std::string& out, LogBase& log) {
  LogContextExitor context(log, "writeTiff");
  TiffFile tiff(file, log);
  return tiff.read() && tiff.write(packets, out);
}

}  // namespace tolvane

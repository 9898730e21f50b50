// A JPEG file is a row of segments up to the start of the scan. XMP lies in APP1 segments, behind an identifier.
#include <algorithm>

#include "core/bytes/byte_order.h"
#include "core/log/refuse.h"
#include "xml/xmp/picture_xmp.h"

namespace tolvane {
namespace {

constexpr uint8_t kStartOfImage = 0xD8, kEndOfImage = 0xD9, kStartOfScan = 0xDA, kApp1 = 0xE1, kApp2 = 0xE2;
constexpr std::string_view kXmpIdentifier = "http://ns.adobe.com/xap/1.0/";
constexpr std::string_view kExtensionIdentifier = "http://ns.adobe.com/xmp/extension/";  // pieces of a long packet
// The length is given because a plain literal would end at its zero byte and lose the fourth
// character.
constexpr std::string_view kFurtherImages("MPF\0", 4);

struct Segment {
  uint8_t marker;
  std::string_view whole, payload;                // the last segment's `whole` runs to the end of the file
  std::string_view identifier = {}, packet = {};  // both empty unless it holds XMP
  bool isExtension = false;
};

// The identifier runs up to the first zero byte and the packet follows it. Other identifiers than
// the usual one pass too if the text behind them looks like XMP; the one found is kept, so that
// writeJpeg can put it back unchanged.
void parseXmpData(Segment& segment) {
  const size_t end = segment.payload.find('\0');
  if (segment.marker != kApp1 || end == std::string_view::npos) return;
  const std::string_view identifier = segment.payload.substr(0, end), rest = segment.payload.substr(end + 1);
  segment.isExtension = identifier == kExtensionIdentifier;
  if (identifier == "Exif" || segment.isExtension) return;
  if (identifier != kXmpIdentifier && !rest.starts_with("<?xpacket ") && rest.find("x:xmpmeta") == rest.npos) return;
  segment.identifier = identifier;
  // Zero bytes at the end are padding and do not count. With nothing but zeros the search gives
  // npos, which plus 1 is 0, and the packet is empty.
  segment.packet = rest.substr(0, rest.find_last_not_of('\0') + 1);
}

// loadJpeg accepts CutInSegment, with the packets found before the cut; writeJpeg needs Whole, as
// it takes the last segment for the rest of the file.
enum class Walk { Whole, CutInSegment, Damaged };

Walk readSegments(std::string_view file, std::vector<Segment>& segments, LogBase& log) {
  const auto stop = [&](const char* error, size_t at, Walk how = Walk::Damaged) {
    log.LogError(error);
    log.LogDataInt64("offset", int64_t(at));
    return how;
  };
  if (!file.starts_with("\xFF\xD8")) return stop("The file does not begin as a JPEG file does.", 0);
  for (size_t at = 0;;) {
    // Further 0xFF bytes before a marker are filling: in FF FF E1 the marker is E1, and `whole`
    // starts at the first FF, so a copy keeps them.
    const size_t start = file.find('\xFF', at), markerAt = file.find_first_not_of('\xFF', start);
    if (start == file.npos) return stop(at == file.size() ? "JPEG parse error 1" : "JPEG parse error 1c", at);
    if (start != at) log.LogDataInt64("skipCount", int64_t(start - at));
    if (markerAt == file.npos) return stop("JPEG parse error 3", start);

    Segment segment{uint8_t(file[markerAt]), file.substr(start), {}};
    if (segment.marker == kStartOfScan || segment.marker == kEndOfImage)
      return segments.push_back(segment), Walk::Whole;
    at = markerAt + 1;
    if (segment.marker != kStartOfImage) {
      // The length counts its own two bytes, so 16 means 14 bytes of payload, and less than 2 is
      // an error.
      const size_t length = file.size() - at < 2 ? 0 : readUint16(false, &file[at]);
      if (length < 2) return stop("JPEG parse error 4", at);
      if (length > file.size() - at) return stop("JPEG parse error 5", at, Walk::CutInSegment);
      segment.payload = file.substr(at + 2, length - 2);
      at += length;
    }
    segment.whole = file.substr(start, at - start);
    parseXmpData(segment);
    segments.push_back(segment);
  }
}

bool appendPacket(std::string_view identifier, std::string_view packet, const char* tooLarge, std::string& out,
                  LogBase& log) {
  // The length covers its own two bytes, the identifier, a zero byte and the packet, but not the
  // marker. With the 28 characters of kXmpIdentifier that is 31 more than the packet, which may
  // thus have up to 65504 bytes.
  const size_t length = 2 + identifier.size() + 1 + packet.size();
  if (length > UINT16_MAX) {
    return refuse(tooLarge, "segmentSize", int64_t(length), log);
  }
  out += {'\xFF', char(kApp1), char(length >> 8), char(length)};
  out.append(identifier).append(1, '\0').append(packet);
  return true;
}

// Phones put further images behind the first. Their index has the form of a TIFF directory, and counts from itself.
void moveFurtherImages(std::span<char> index, uint32_t growthBehindIndex, uint32_t growth) {
  constexpr uint16_t kImageListTag = 0xB002;
  constexpr size_t kEntrySize = 12, kImageSize = 16;
  if (index.size() < 8) return;
  const bool little = index[0] == 'I';
  const size_t directory = readUint32(little, &index[4]);
  if (directory + 2 > index.size()) return;
  const size_t end = std::min(index.size(), directory + 2 + kEntrySize * readUint16(little, &index[directory]));
  for (size_t entry = directory + 2; entry + kEntrySize <= end; entry += kEntrySize) {
    if (readUint16(little, &index[entry]) != kImageListTag) continue;
    const size_t list = readUint32(little, &index[entry + 8]);
    const size_t listEnd = std::min(index.size(), list + readUint32(little, &index[entry + 4]));
    for (size_t image = list; image + kImageSize <= listEnd; image += kImageSize) {
      char *const size = &index[image + 4], *const offset = &index[image + 8];
      // The first image has offset 0 and contains all that changes, so its size grows; the others
      // keep their size and move. If 2000 bytes are added before the index, only the first size
      // grows by 2000, as the offsets count from the index, which moves along.
      const bool isFirst = readUint32(little, offset) == 0;
      char* const field = isFirst ? size : offset;
      writeUint32(little, readUint32(little, field) + (isFirst ? growth : growthBehindIndex), field);
    }
    return;
  }
}

}  // namespace

bool _qxJpeg::loadJpeg(std::string_view file, std::vector<std::string_view>& packets, LogBase& log) {
  LogContextExitor context(log, "loadJpeg");
  std::vector<Segment> segments;
  if (readSegments(file, segments, log) == Walk::Damaged) return false;
  for (const Segment& segment : segments) {
    if (!segment.packet.empty()) packets.push_back(segment.packet);
  }
  return true;
}

// Walks the segments and the packets side by side, so `packets` must begin with those loadJpeg
// gave, in that order. `out` must come in empty, because places and growth are taken from its
// size.
bool _qxJpeg::writeJpeg(std::string_view file, XmpPackets packets, std::string& out, LogBase& log) {
  LogContextExitor context(log, "writeJpeg");
  std::vector<Segment> segments;
  if (readSegments(file, segments, log) != Walk::Whole) return false;

  // Packets are only removed all at once, and the rest of a long one must not stay behind.
  const bool removesAll = std::ranges::any_of(packets, [](const auto& packet) { return !packet; });
  auto next = packets.begin();
  std::string_view oldIndex;  // of further images
  size_t indexAt = 0;
  // The last segment holds the rest of the file; it is kept back so that new packets can go before
  // it.
  for (const Segment& segment : std::span(segments).first(segments.size() - 1)) {
    if (!segment.packet.empty()) {
      const auto packet = next == packets.end() ? std::nullopt : *next++;
      if (!packet) continue;
      // An equal packet keeps its old segment byte for byte, with any zero padding.
      if (packet != segment.packet) {
        if (appendPacket(segment.identifier, *packet, "New XMP segment is too large.  JPG segments are 64K maximum.",
                         out, log))
          continue;
        return false;
      }
    }
    if (removesAll && segment.isExtension) continue;
    out += segment.whole;
    if (segment.marker == kApp2 && segment.payload.starts_with(kFurtherImages)) {
      oldIndex = segment.payload.substr(kFurtherImages.size());
      indexAt = out.size() - oldIndex.size();
    }
  }
  for (; next != packets.end(); ++next) {
    if (*next && !appendPacket(kXmpIdentifier, **next, "XMP is too large for a JPG segment.", out, log)) return false;
  }
  out += segments.back().whole;

  if (!oldIndex.empty()) {
    // Both may be negative when packets shrink or go. Unsigned arithmetic wraps, so the sums still
    // come out right: a growth of -100 added to 5000 as a 32-bit number gives 4900.
    const size_t growth = out.size() - file.size(), growthBefore = indexAt - size_t(oldIndex.data() - file.data());
    moveFurtherImages({&out[indexAt], oldIndex.size()}, uint32_t(growth - growthBefore), uint32_t(growth));
  }
  return true;
}

}  // namespace tolvane

/*
 * Translates between the bytes of Zip records and plain Header and EndRecords values, and
 * interprets what those values mean. For reading, the caller measures a header from its fixed
 * part, supplies that many bytes, and gets a Header whose texts are views into them, so the bytes
 * must outlive it. For writing, the caller first builds the extra fields in a string of its own,
 * then points Header::extra at it; appending afterwards may move the string and leave the view
 * dangling. The ZIP64 field is not among these, since appendLocal and appendCentral create it
 * themselves.
 */
#include "archive/zip/zip_records.h"

#include <algorithm>

#include "core/bytes/checksum.h"
#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/cstring.h"
#include "io/file_sys.h"
#include "text/encoding_convert.h"
#include "text/unicode.h"

namespace tolvane::zip {
namespace {

constexpr size_t kFieldHeadSize = 4;
constexpr size_t kUnicodePathHeadSize = 5;  // a version, and the CRC of the name in the header
// Two bytes of vendor version, the letters AE, one byte of strength and two of the real method.
constexpr size_t kAesFieldSize = 7;
constexpr int32_t kDosUs = 437, kDosWestern = 850, kWindowsWestern = 1252;

// Copies the first bytes of the value in memory, which are the low ones on a little-endian
// machine, as Zip needs. Higher bits are dropped without notice: 0x12345 put as 16 bits becomes
// 0x2345. Range checks are up to the callers.
template <class Int>
void put(std::string& out, uint64_t value) {
  out.append(reinterpret_cast<const char*>(&value), sizeof(Int));
}
void put16(std::string& out, uint64_t value) { put<uint16_t>(out, value); }
void put32(std::string& out, uint64_t value) { put<uint32_t>(out, value); }
void put64(std::string& out, uint64_t value) { put<uint64_t>(out, value); }
// A value too large becomes the mark that sends readers to the ZIP64 record.
uint64_t capped(uint64_t value) { return std::min<uint64_t>(value, kMax32); }

// The length is not checked here. Data beyond 65,535 bytes would make the whole extra text too
// long, and appendLocal and appendCentral refuse that.
void appendField(FieldId id, std::string_view data, std::string& extra) {
  put16(extra, id);
  put16(extra, data.size());
  extra += data;
}

// From the version needed to the sizes, both headers are alike.
void readShared(FieldReader& in, Header& header) {
  header.versionNeeded = in.u16();
  header.flags = in.u16();
  header.method = in.u16();
  // Time comes before date in the file. The braces guarantee evaluation from left to right; as
  // function arguments in parentheses the two reads could change places.
  header.modified = {in.u16(), in.u16()};
  header.crc = in.u32();
  header.compressedSize = in.u32();
  header.size = in.u32();
}

// Stops before the sizes, unlike readShared, because the local and the central header fill those
// in differently.
void putShared(const Header& header, bool zip64, std::string& out) {
  // Raises the version to that of ZIP64 but never lowers a higher one.
  put16(out, std::max<uint16_t>(header.versionNeeded, zip64 ? kVersionZip64 : 0));
  put16(out, header.flags);
  put16(out, header.method);
  put16(out, header.modified.time);
  put16(out, header.modified.date);
  put32(out, header.crc);
}

// Puts the values of the ZIP64 field where the header has none.
void widen(Header& header, std::string_view field) {
  // The field holds only the values that are marked in the header, in this fixed order. If size
  // and offset are marked but the compressed size is not, the first eight bytes are the size and
  // the next eight the offset.
  for (uint64_t* value : {&header.size, &header.compressedSize, &header.localOffset}) {
    if (*value != kMax32) continue;
    // A marked value that the field does not supply becomes 0, so the mark itself is never taken
    // for a size.
    const bool given = field.size() >= sizeof *value;
    *value = given ? readUint64(true, field.data()) : 0;
    if (given) field.remove_prefix(sizeof *value);
  }
}

bool isUtf8(std::string_view text) { return isValidUtf8(text.data(), text.size()); }
uint32_t crcOf(std::string_view text) {
  return ZipCRC::getCRC(reinterpret_cast<const uint8_t*>(text.data()), text.size());
}

// Whether names in the two western DOS code pages hold this byte; the others draw boxes there.
bool isDosLetter(uint8_t b) {
  return b < 0xA6 || (b >= 0xB5 && b <= 0xB8) || b == 0xBD || b == 0xBE || b == 0xC6 || b == 0xC7 ||
         (b >= 0xD0 && b <= 0xEE);
}

// Only the two western DOS pages are second-guessed; any other is taken as given. The byte 0x81 is
// a DOS letter and keeps the page, while a lone 0xFC is neither UTF-8 nor a DOS letter and leads
// to Windows 1252.
int32_t chooseNameCodePage(std::string_view text, int32_t codePage) {
  if ((codePage != kDosUs && codePage != kDosWestern) || is7bit(text.data(), text.size())) return codePage;
  if (isUtf8(text)) return CodePage::utf8;
  return std::all_of(text.begin(), text.end(), isDosLetter) ? codePage : kWindowsWestern;
}

std::string toUtf8(std::string_view text, int32_t codePage) {
  if (codePage == CodePage::utf8 || is7bit(text.data(), text.size())) return std::string(text);
  LogNull quiet;
  DataBuffer converted;
  // The US page is tried only if the first conversion gave nothing. It has a character for every
  // byte, so it can stand in for a page that cannot be converted.
  for (const int32_t from : {codePage, kDosUs})
    if (converted.isEmpty())
      EncodingConvert().EncConvert(from, CodePage::utf8, text.data(), text.size(), converted, quiet).anyway();
  return std::string(converted.view());
}

}  // namespace

// ---- times ----

constexpr int kFirstYear = 1980, kYearAfterLast = 2108;

DosTime DosTime::fromUnixTime(int64_t seconds) {
  static const int64_t first = daysSince1970(kFirstYear, 1, 1) * kSecondsPerDay;
  // The last moment that the format can hold, 23:59:58 on 31 December 2107.
  static const int64_t last = daysSince1970(kYearAfterLast, 1, 1) * kSecondsPerDay - 2;
  // Clamped before the conversion to keep it within sensible years, with a day to spare on both
  // sides because the offset of a time zone is less than that.
  const int64_t local = unixUtcToLocalSeconds(std::clamp(seconds, first - kSecondsPerDay, last + kSecondsPerDay));
  TolvaneSysTime t;
  // An odd second goes up to the next even one: 12:00:05 becomes 12:00:06, stored as 3. The second
  // clamp catches what the offset or the rounding has pushed over the edge.
  t.setFromUnixTime64(true, std::clamp(local + local % 2, first, last));
  // 13:37:06 packs to 0x6CA3, and 17 May 2024 to 0x58B1, with the year counted as 44.
  return {uint16_t(t.hour << 11 | t.minute << 5 | t.second / 2),
          uint16_t((t.year - kFirstYear) << 9 | t.month << 5 | t.day)};
}

TolvaneSysTime DosTime::toSysTime() const {
  constexpr uint16_t kFirstDate = 1 << 5 | 1;
  const int day = date & 31, month = date >> 5 & 15;
  TolvaneSysTime result;
  // A day of 0, or a month of 0 or above 12, is replaced by 1 January 1980; the time of day is
  // kept.
  result.setFromDosDateTime(day && month && month <= 12 ? date : kFirstDate, time);
  return result;
}

// ---- extra fields ----

std::optional<std::string_view> findField(std::string_view extra, FieldId id) {
  // Returns the first field with this id, as a view into the given text. A field that claims more
  // bytes than are left ends the search, since nothing behind it can be located.
  while (extra.size() >= kFieldHeadSize) {
    FieldReader in(extra.data());
    const uint16_t found = in.u16(), size = in.u16();
    if (size > extra.size() - kFieldHeadSize) break;
    if (found == id) return in.text(size);
    extra.remove_prefix(kFieldHeadSize + size);
  }
  return std::nullopt;
}

// Removes duplicates too. The view that was found gives the position; it is void after the erase,
// so each round searches anew.
void removeField(std::string& extra, FieldId id) {
  while (const auto data = findField(extra, id))
    extra.erase(data->data() - extra.data() - kFieldHeadSize, kFieldHeadSize + data->size());
}

// In units of 100 ns since 1601, in a list that looks like extra fields itself.
static std::optional<int64_t> findNtfsTime(std::string_view extra) {
  constexpr size_t kReserved = 4;
  constexpr FieldId kTimes{1};
  const auto list = findField(extra, kNtfsTimesField);
  // Four reserved bytes come before the inner list. In its block of times the first eight bytes
  // are the last change, and a zero there counts as no time.
  const auto times = list && list->size() > kReserved ? findField(list->substr(kReserved), kTimes) : std::nullopt;
  const uint64_t modified = times && times->size() >= sizeof(uint64_t) ? readUint64(true, times->data()) : 0;
  if (!modified) return std::nullopt;
  UnixTimeRec time;
  time.setFromFileTime(modified);
  return time.seconds;
}

// Tries the three fields in order of preference: the extended timestamp, the NTFS times, then the
// old Unix field. A timestamp field without bit 0 holds no time of change, so the search goes on.
std::optional<int64_t> findUtcTime(std::string_view extra) {
  constexpr size_t kSizeWithModified = 5, kOldSize = 8;  // the old field begins with the time of the last access
  if (const auto data = findField(extra, kTimeField); data && data->size() >= kSizeWithModified && (data->front() & 1))
    return int32_t(readUint32(true, data->data() + 1));
  if (const auto time = findNtfsTime(extra)) return time;
  const auto data = findField(extra, kOldTimeField);
  if (!data || data->size() < kOldSize) return std::nullopt;
  // The cast to a signed type keeps times before 1970: 0xFFFFFFFF is one second before it.
  return int32_t(readUint32(true, data->data() + 4));
}

void appendUtcTime(int64_t time, std::string& extra) {
  // The field has 32 signed bits. 2147483648, in January 2038, would come back negative, so it is
  // left out.
  if (time != int32_t(time)) return;
  std::string data = "\1";
  put32(data, uint32_t(time));
  appendField(kTimeField, data, extra);
}

// For aes() to find this field again, the header's method must be kAesMarker; the real method goes
// in here. Any key length other than 256 or 192 is written as 128 bits.
void appendAesField(const AesField& field, std::string& extra) {
  std::string data;
  put16(data, field.vendorVersion);
  data += "AE";
  data += field.keyBits == 256 ? '\3' : field.keyBits == 192 ? '\2' : '\1';
  put16(data, field.method);
  appendField(kAesField, data, extra);
}

// Some readers look at the flag alone, others at the field alone. A name from the disk may be no UTF-8 at all.
uint16_t markName(std::string_view name, std::string& extra) {
  // Plain ASCII reads alike everywhere and needs no mark, and a name that is not UTF-8 must not be
  // declared as such.
  if (is7bit(name.data(), name.size()) || !isUtf8(name)) return 0;
  std::string data = "\1";
  // Ties the field to the name in the header: decodedName() ignores the field unless this CRC
  // fits, so the header must carry exactly the same bytes.
  put32(data, crcOf(name));
  appendField(kUnicodePathField, data.append(name), extra);
  return kUtf8;
}

// ---- what a header means ----

std::optional<AesField> Header::aes() const {
  const auto data = method == kAesMarker ? findField(extra, kAesField) : std::nullopt;
  if (!data || data->size() < kAesFieldSize) return std::nullopt;
  FieldReader in(data->data());
  const uint16_t vendorVersion = in.u16();
  // Skips the two letters and takes the strength behind them. Values other than 3 and 2 count as
  // 128 bits.
  const char strength = in.text(3).back();
  return AesField{vendorVersion, strength == 3 ? 256 : strength == 2 ? 192 : 128, in.u16()};
}

// Without a usable AES field the marker itself is returned, which no decoder accepts.
uint16_t Header::actualMethod() const {
  const auto field = aes();
  return field ? field->method : method;
}

Protection Header::protection() const {
  // If the field is unusable, the entry still counts as AES, with the default of 128 bits.
  if (method == kAesMarker) return {kZipAes, aes().value_or(AesField()).keyBits};
  return {hasZipCrypto() ? kZipTraditional : kZipPlain};
}

// Some programs on Windows write a backslash, which is half of a character in some code pages.
static bool isNamedAsDirectory(const Header& header) {
  const std::string_view name = header.name;
  if (!name.ends_with('\\')) return name.ends_with('/');
  // In Shift-JIS, for one, the bytes 0x83 0x5C are a single character, so a backslash after a byte
  // with the high bit does not count. UTF-8 has no such pairs, and a lone backslash has nothing
  // before it.
  return (header.flags & kUtf8) || name.size() == 1 || !(name[name.size() - 2] & 0x80);
}

// Programs leave out the mark, or the slash, or mark a file by mistake.
bool Header::isDirectory() const {
  const bool isMarked = externalAttributes & kAttributeDirectory;
  // Two of three signs decide: "docs/" with size 0 is a directory even without the attribute,
  // while "data" with the attribute and 12 bytes is a file.
  return isMarked + isNamedAsDirectory(*this) + (size == 0) >= 2;
}

// Unix programs write names as they lie on the disk, whatever code page those from Windows have.
static bool isNamedOnUnix(const Header& header) {
  constexpr uint8_t kMac = 19;
  const uint8_t system = header.attributes().system;
  return system == FileAttributes::kUnix || system == kMac;
}

// The most explicit evidence wins: first the Unicode field, then the UTF-8 flag, then valid UTF-8
// from a Unix system, and last the guess from the given code page.
std::string Header::decodedName(int32_t codePage) const {
  // Where the CRC does not fit, somebody has renamed the entry without this field.
  if (const auto data = findField(extra, kUnicodePathField);
      data && data->size() > kUnicodePathHeadSize && readUint32(true, data->data() + 1) == crcOf(name))
    return withSlashes(std::string(data->substr(kUnicodePathHeadSize)));
  if (flags & kUtf8) return withSlashes(std::string(name));
  const bool wasUtf8 = isNamedOnUnix(*this) && isUtf8(name);
  return withSlashes(toUtf8(name, wasUtf8 ? int32_t{CodePage::utf8} : chooseNameCodePage(name, codePage)));
}

std::string Header::decodedComment(int32_t codePage) const {
  if ((flags & kUtf8) || isUtf8(comment)) return std::string(comment);
  const int32_t ofName = chooseNameCodePage(name, codePage);
  // Name and comment come from the same program. If the name shows Windows 1252, the comment
  // follows it, even where its own bytes could pass for DOS letters.
  return toUtf8(comment, ofName == kWindowsWestern ? ofName : chooseNameCodePage(comment, codePage));
}

std::string decodedArchiveComment(std::string_view comment, int32_t codePage) {
  return toUtf8(comment, isUtf8(comment) ? int32_t{CodePage::utf8} : chooseNameCodePage(comment, codePage));
}

// ---- headers ----

uint32_t localLength(const uint8_t* fixedPart) {
  // The lengths of name and extra fields stand at offset 26. Both may be 65,535, so a local header
  // can reach 131,100 bytes.
  FieldReader lengths(fixedPart + 26);
  return kLocalSize + lengths.u16() + lengths.u16();
}

uint32_t centralLength(const uint8_t* fixedPart) {
  FieldReader lengths(fixedPart + 28);
  return kCentralSize + lengths.u16() + lengths.u16() + lengths.u16();
}

// The signature is skipped, not compared; the caller has to check it and to supply localLength()
// bytes.
Header parseLocal(const uint8_t* bytes) {
  FieldReader in(bytes + sizeof kLocalSignature);
  Header header;
  readShared(in, header);
  const uint16_t nameLength = in.u16(), extraLength = in.u16();
  header.name = in.text(nameLength);
  header.extra = in.text(extraLength);
  widen(header, {});
  return header;
}

Header parseCentral(const uint8_t* bytes) {
  FieldReader in(bytes + sizeof kCentralSignature);
  Header header;
  header.versionMadeBy = in.u16();
  readShared(in, header);
  const uint16_t nameLength = in.u16(), extraLength = in.u16(), commentLength = in.u16();
  in.u16();  // the disk
  header.internalAttributes = in.u16();
  header.externalAttributes = in.u32();
  header.localOffset = in.u32();
  header.name = in.text(nameLength);
  header.extra = in.text(extraLength);
  header.comment = in.text(commentLength);
  // Values read from 32 bits cannot exceed the mark, so a maximum equal to it means that at least
  // one is marked. Without the field, marked values become 0.
  if (std::max({header.size, header.compressedSize, header.localOffset}) == kMax32)
    widen(header, findField(header.extra, kZip64Field).value_or(""));
  return header;
}

bool appendLocal(const Header& header, bool zip64, std::string& out) {
  std::string sizes, field;
  // The local field holds both sizes, however small they are, and the plain size comes first, the
  // reverse of the header itself. Without zip64, sizes must fit in 32 bits, as put32 would cut
  // them.
  if (zip64) {
    put64(sizes, header.size);
    put64(sizes, header.compressedSize);
    appendField(kZip64Field, sizes, field);
  }
  const size_t extraLength = field.size() + header.extra.size();
  // Checked before the first byte is written, so a refusal leaves out unchanged.
  if (std::max(header.name.size(), extraLength) > kMax16) return false;
  put32(out, kLocalSignature);
  putShared(header, zip64, out);
  put32(out, zip64 ? kMax32 : header.compressedSize);
  put32(out, zip64 ? kMax32 : header.size);
  put16(out, header.name.size());
  put16(out, extraLength);
  out.append(header.name).append(field).append(header.extra);
  return true;
}

bool appendCentral(const Header& header, std::string& out) {
  std::string large, field;
  // Only values that do not fit go into the field, in the order in which widen() takes them.
  // Exactly 0xFFFFFFFF goes there too, because in the header it would be read as the mark.
  for (const uint64_t value : {header.size, header.compressedSize, header.localOffset})
    if (value >= kMax32) put64(large, value);
  if (!large.empty()) appendField(kZip64Field, large, field);
  const size_t extraLength = field.size() + header.extra.size();
  if (std::max({header.name.size(), extraLength, header.comment.size()}) > kMax16) return false;
  put32(out, kCentralSignature);
  put16(out, header.versionMadeBy);
  putShared(header, !large.empty(), out);
  put32(out, capped(header.compressedSize));
  put32(out, capped(header.size));
  put16(out, header.name.size());
  put16(out, extraLength);
  put16(out, header.comment.size());
  put16(out, 0);  // the disk
  put16(out, header.internalAttributes);
  put32(out, header.externalAttributes);
  put32(out, capped(header.localOffset));
  out.append(header.name).append(field).append(header.extra).append(header.comment);
  return true;
}

// Takes 16 bytes, or 24 with 64-bit sizes. The choice has to agree with the local header, since
// nothing in the descriptor tells which form it has.
void appendDescriptor(const Header& header, bool zip64, std::string& out) {
  put32(out, kDescriptorSignature);
  put32(out, header.crc);
  for (const uint64_t size : {header.compressedSize, header.size}) zip64 ? put64(out, size) : put32(out, size);
}

// ---- the end ----

static void appendZip64End(const EndRecords& end, std::string& out) {
  constexpr uint32_t kNotCounted = 12;  // the signature and the length itself
  put32(out, kEnd64Signature);
  // The stated length leaves out its own 12 bytes of prefix: 44 for a record without extensible
  // data.
  put64(out, kEnd64Size - kNotCounted + end.extensibleData.size());
  put16(out, end.version);  // made by
  put16(out, end.version);  // needed
  put64(out, 0);            // this disk, and that of the directory
  // The count appears twice, for this disk and for all disks.
  for (const uint64_t value : {end.count, end.count, end.directorySize, end.directoryOffset}) put64(out, value);
  out += end.extensibleData;

  put32(out, kLocatorSignature);
  put32(out, 0);  // the disk of the record above
  // The locator points at the record written above, which is right only if these bytes directly
  // follow the directory.
  put64(out, end.directoryOffset + end.directorySize);
  put32(out, 1);  // how many disks there are
}

void appendEndRecords(const EndRecords& end, std::string& out) {
  if (end.zip64) appendZip64End(end, out);
  // 70,000 entries become 0xFFFF here. The caller must have set zip64 in such a case, as nothing
  // in this function derives it from the values.
  const uint64_t count = end.countIn64 ? kMax16 : std::min<uint64_t>(end.count, kMax16);
  put32(out, kEndSignature);
  put32(out, 0);  // this disk, and that of the directory
  put16(out, count);
  put16(out, count);
  put32(out, end.sizeIn64 ? kMax32 : capped(end.directorySize));
  put32(out, end.offsetIn64 ? kMax32 : capped(end.directoryOffset));
  // The caller keeps the comment within 65,535 bytes, which is all that this length can express.
  put16(out, end.comment.size());
  out += end.comment;
}

}  // namespace tolvane::zip

/*
 * Translates between raw Tar header blocks and headers with checked numbers and decoded names.
 * When reading, `parseHeader` takes one block, `parsePax` collects the values of extended records,
 * and `apply` lays these over the parsed header, so it has to come after `parseHeader`. When
 * writing, the `put` methods and `setMagic` fill a block, and `setChecksum` must come last because
 * it sums up all other fields. Numbers are octal text or, where that is too short, big-endian
 * binary.
 */
#include "archive/tar/tar_header.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <numeric>

#include "core/bytes/data_buffer.h"
#include "core/log/refuse.h"
#include "core/string/string_buffer.h"
#include "text/char_boundary.h"
#include "text/charset.h"
#include "text/content_coding.h"
#include "text/encoding_convert.h"

namespace tolvane {

using namespace std::string_view_literals;

constexpr uint8_t kBase256 = 0x80, kBase256Negative = 0x40;  // bits of a number's first byte
constexpr int64_t kMaxSize = INT64_MAX - kTarBlockSize;      // its padding can still be added
constexpr size_t kNowhere = std::string_view::npos;

static std::string_view whole(std::span<const char> field) { return {field.data(), field.size()}; }
static std::string_view upToNul(std::string_view bytes) { return bytes.substr(0, bytes.find('\0')); }

// ---- numbers ----

static bool readBase256(std::string_view field, int64_t& value) {
  // The lower six bits begin the number and bit 0x40 counts as -64, as in two's complement. A
  // first byte of 0xFF gives 63 - 64 = -1, and more 0xFF bytes keep it: -256 | 255 is -1 again.
  value = (field[0] & (kBase256Negative - 1)) - (field[0] & kBase256Negative);
  for (const char byte : field.substr(1)) {
    // Leading fill bytes don't overflow, so long fields are fine as long as the number itself has
    // at most 64 bits.
    if (__builtin_mul_overflow(value, 256, &value)) return false;
    value |= uint8_t(byte);
  }
  return true;
}

// Takes binary or octal numbers. A field of only spaces or NULs is 0.
static bool readNumber(std::span<const char> field, int64_t& value) {
  if (field[0] & kBase256) return readBase256(whole(field), value);
  const auto isDigit = [](char c) { return c >= '0' && c <= '7'; };
  auto at = std::find_if(field.begin(), field.end(), [](char c) { return c != ' '; });
  // Some programs write a time before 1970 as "-250600", filled up with zeros on either side of the sign.
  const auto sign = std::find_if(at, field.end(), [](char c) { return c != '0'; });
  const bool isNegative = sign != field.end() && *sign == '-';
  if (isNegative) at = sign + 1;
  for (value = 0; at != field.end() && isDigit(*at); ++at) value = value * 8 + (*at - '0');
  // "-250600" is -(2 * 8^5 + 5 * 8^4 + 6 * 8^2) = -86400, one day before 1970.
  if (isNegative) value = -value;
  // Digits after the end of the number are tolerated and ignored; any other character makes the
  // field invalid.
  return std::all_of(at, field.end(), [&](char c) { return c == '\0' || c == ' ' || isDigit(c); });
}

// For a short while large ids were written in base64.
static bool readUserId(std::span<const char> field, int64_t& value) {
  // Neither an octal nor a binary number can begin with a plus sign, so it marks this form
  // clearly.
  if (field[0] != '+') return readNumber(field, value);
  DataBuffer bytes;
  ContentCoding::decodeBase64(field.data(), field.size(), bytes);
  // `readBase256` looks at the first byte unasked, so an empty result must stop here.
  return !bytes.isEmpty() && readBase256(bytes.view(), value);
}

void TarBlock::putNumber(std::span<char> field, int64_t value) {
  // The last byte is kept for the NUL, and each other one holds three bits. A field of 8 bytes
  // thus takes octal numbers up to 2097151; 2097152 and all negative ones become binary.
  const bool fitsOctal = value >= 0 && value >> 3 * (field.size() - 1) == 0;
  if (fitsOctal) {
    field.back() = '\0';
    for (size_t i = field.size() - 1; i-- > 0; value >>= 3) field[i] = char('0' + (value & 7));
  } else {
    // Shifting a negative value keeps its sign, which fills the front with 0xFF. In 8 bytes
    // 2097152 becomes 80 00 00 00 00 20 00 00.
    for (size_t i = field.size(); i-- > 0; value >>= 8) field[i] = char(value);
    field[0] = char(field[0] | kBase256);
  }
}

// ---- TarBlock ----

void TarBlock::putText(std::span<char> field, std::string_view text) {
  const auto* bytes = reinterpret_cast<const uint8_t*>(text.data());
  const bool fits = text.size() <= field.size();
  // Text that is too long is cut between characters, not inside one. A full field has no NUL at
  // its end, and the bytes after a short text are left as they were, so the block should be zeroed
  // beforehand.
  text.copy(field.data(), fits ? text.size() : sizeOfWholeCharacters(CodePage::utf8, bytes, field.size()));
}

// The suffix `sv` keeps the NUL. Without it the view would have one byte, and the comparison with
// the two bytes of `version` would always fail.
constexpr std::string_view kGnuMagic = "ustar ", kGnuVersion = " \0"sv;

// GNU tar keeps times in its place, and older programs whatever was in memory.
bool TarBlock::hasPrefix() const {
  // Magic and version must both fit GNU. "ustar" with any other ending has a prefix, and a block
  // without "ustar" has none.
  const bool isGnu = whole(magic) == kGnuMagic && whole(version) == kGnuVersion;
  return whole(magic).starts_with("ustar") && !isGnu;
}

void TarBlock::setMagic(bool gnu) {
  putText(magic, gnu ? kGnuMagic : "ustar");
  putText(version, gnu ? kGnuVersion : "00");
  if (gnu) return;
  putNumber(devmajor, 0);
  putNumber(devminor, 0);
}

// Counts the checksum field as eight spaces, whatever it holds, so the same sum comes out before
// and after it is filled in. `Byte` decides about bytes from 0x80 on: 0xC3 adds 195 or -61.
template <class Byte>
static int32_t checksumOf(const TarBlock& block) {
  const auto sum = [](std::string_view bytes) {
    return std::accumulate(bytes.begin(), bytes.end(), 0, [](int32_t total, char c) { return total + Byte(c); });
  };
  return sum(block.bytes()) - sum(whole(block.chksum)) + int32_t(' ' * sizeof block.chksum);
}

// A block of zeros doesn't pass: it stores 0, but its sum is 8 * 32 = 256.
bool TarBlock::checksumFits() const {
  int64_t stored = 0;  // some old programs add signed bytes
  return readNumber(chksum, stored) && (stored == checksumOf<uint8_t>(*this) || stored == checksumOf<int8_t>(*this));
}

void TarBlock::setChecksum() {
  // Leaves six digits, a NUL and a space: a sum of 5000 is stored as "011610", NUL, space.
  putNumber(std::span(chksum).first(sizeof chksum - 1), checksumOf<uint8_t>(*this));
  chksum[sizeof chksum - 1] = ' ';
}

// The views point into the block, which must outlive them. The order matters to `logHeader`, which
// stops at `version`.
static auto fieldsOf(const TarBlock& b) {
  return std::to_array<std::pair<const char*, std::span<const char>>>({{"name", b.name},
                                                                       {"mode", b.mode},
                                                                       {"uid", b.uid},
                                                                       {"gid", b.gid},
                                                                       {"size", b.size},
                                                                       {"mtime", b.mtime},
                                                                       {"chksum", b.chksum},
                                                                       {"typeflag", b.typeflag},
                                                                       {"linkname", b.linkname},
                                                                       {"magic", b.magic},
                                                                       {"version", b.version},
                                                                       {"uname", b.uname},
                                                                       {"gname", b.gname},
                                                                       {"devmajor", b.devmajor},
                                                                       {"devminor", b.devminor},
                                                                       {"prefix", b.prefix}});
}

std::string TarBlock::toText() const {
  std::string text;
  for (const auto& [label, field] : fieldsOf(*this)) {
    StringBuffer visible;
    // Whole fields are encoded, so that NULs and binary numbers can't cut the text short.
    DataBuffer::encodeBytes("qp-2048", field.data(), field.size(), visible);
    text.append(text.empty() ? "" : "\r\n").append(label).append(": ").append(visible.view());
  }
  return text;
}

void TarBlock::logHeader(LogBase& log) const {
  LogContextExitor context(log, "tarHeader");
  for (const auto& [label, field] : fieldsOf(*this)) {
    log.LogDataQP(label, field.data(), field.size());
    // Compares addresses, not contents: the fields after `version` are not logged.
    if (field.data() == version) break;
  }
}

// ---- PAX records ----

std::string paxRecord(std::string_view key, std::string_view value) {
  const std::string rest = std::string(" ").append(key).append("=").append(value).append("\n");
  const auto digitsOf = [](size_t n) { return std::to_string(n).size(); };
  // The inner call allows for a length that gains a digit by counting itself: with 98 bytes in
  // `rest`, 98 + 2 = 100 has three digits, so the record says 101.
  return std::to_string(rest.size() + digitsOf(rest.size() + digitsOf(rest.size()))) + rest;  // it counts itself
}

// The next record without its line end. Where its length is wrong, the line is the record.
static std::string_view takePaxRecord(std::string_view& records) {
  size_t length = 0;
  std::from_chars(records.data(), records.data() + records.size(), length);
  // The length covers the whole record, as in "10 uid=42\n". Trusting it rather than the first
  // line end lets values contain line feeds. A missing or overflowing number leaves 0, which
  // doesn't fit.
  const bool fits = length > 0 && length <= records.size() && records[length - 1] == '\n';
  const std::string_view record = records.substr(0, fits ? length - 1 : records.find('\n'));
  // Takes at least one byte while there are any, so the loop in `parsePax` ends. The minimum
  // matters for a last line without a line end.
  records.remove_prefix(std::min(record.size() + 1, records.size()));
  return record;
}

// The whole part of a decimal number; nothing when there is none, or it has more than 64 bits.
static std::optional<int64_t> paxNumber(std::string_view text) {
  // `from_chars` accepts a minus sign, but neither blanks nor a plus sign. It stops at the point:
  // "1700000000.5" gives 1700000000.
  text.remove_prefix(std::min(text.find_first_not_of(" \t+"), text.size()));
  int64_t value = 0;
  if (std::from_chars(text.data(), text.data() + text.size(), value).ec != std::errc()) return {};
  return value;
}

// A later record replaces an earlier one with the same key, and unknown keys are skipped. Only a
// bad size makes it fail.
bool TarOverrides::parsePax(std::string_view records) {
  using Text = std::pair<std::string_view, std::optional<std::string>*>;
  using Number = std::pair<std::string_view, std::optional<int64_t>*>;
  const Text texts[] = {
      {"path", &path}, {"linkpath", &linkname}, {"uname", &uname}, {"gname", &gname}, {"GNU.sparse.name", &sparsePath}};
  const Number numbers[] = {{"size", &size}, {"mtime", &mtime}, {"atime", &atime}, {"uid", &uid}, {"gid", &gid}};
  while (!records.empty()) {
    const std::string_view record = takePaxRecord(records);
    // A search that starts at npos finds nothing, so a line without a space ends up without
    // `equals` and is skipped. Only the first equals sign splits; the value may contain more.
    const size_t start = record.find_first_not_of(' ', record.find(' ')), equals = record.find('=', start);
    if (equals == kNowhere || equals + 1 == record.size()) continue;
    const std::string_view key = record.substr(start, equals - start), value = record.substr(equals + 1);
    for (const auto& [name, text] : texts)
      if (key == name) *text = upToNul(value);
    for (const auto& [name, number] : numbers)
      if (key == name) *number = paxNumber(value);
    // A size that can't be read is empty here and fails as well, since the position of the next
    // header depends on it.
    if (key == "size" && !(size && *size >= 0 && *size <= kMaxSize)) return false;
    isSparse |= key.starts_with("GNU.sparse.");
  }
  return true;
}

// ---- TarCharset ----

TarCharset::TarCharset(const std::string& name) {
  _qxCharset charset;
  // An unknown charset counts as UTF-8, so names are then passed on as they are.
  m_codePage = charset.setByName(name.c_str()) ? charset.getCodePage() : CodePage::utf8;
}

std::string TarCharset::decode(std::string_view bytes) const {
  bytes = upToNul(bytes);
  if (m_codePage == CodePage::utf8 || bytes.empty()) return std::string(bytes);
  DataBuffer utf8;
  LogNull quiet;
  EncodingConvert().EncConvert(m_codePage, CodePage::utf8, bytes.data(), bytes.size(), utf8, quiet).anyway();
  // Conversion errors are ignored. If nothing comes out, the raw bytes serve as the name rather
  // than none.
  return std::string(upToNul(utf8.isEmpty() ? bytes : utf8.view()));
}

// ---- TarHeader ----

bool TarHeader::parseHeader(const TarBlock& block, const TarCharset& charset, LogBase& log) {
  // `size` and `mtime` are written before the checksum is tested, the other members after it.
  // After a failure the header is therefore a mixture and must not be used.
  int64_t permissions = 0, user = 0, group = 0;
  if (!readNumber(block.size, size)) return false;
  if (size < 0 || size > kMaxSize) return refuse("Invalid size, header is likely garbage.", log);
  if (!readNumber(block.mode, permissions) || !readUserId(block.uid, user) || !readNumber(block.gid, group) ||
      !readNumber(block.mtime, mtime))
    return false;
  if (!block.checksumFits()) return refuse("The checksum of the TAR header is wrong.", log);

  // The casts keep the lower 32 bits: a user of -2 becomes 4294967294.
  mode = uint32_t(permissions);
  uid = uint32_t(user);
  gid = uint32_t(group);
  // A block has no access time, and one from an earlier entry must not remain.
  atime.reset();
  // Both kinds of PAX header get one type here, so later checks need to know only `kPax`.
  typeflag = block.typeflag[0] == TarType::kSolarisPax ? TarType::kPax : block.typeflag[0];
  isSparse = typeflag == TarType::kSparse;
  name = charset.decode(whole(block.name));
  prefix = block.hasPrefix() ? charset.decode(whole(block.prefix)) : "";
  path = prefix.empty() ? name : prefix + '/' + name;
  linkname = charset.decode(whole(block.linkname));
  uname = charset.decode(whole(block.uname));
  gname = charset.decode(whole(block.gname));
  magic = upToNul(whole(block.magic));
  version = upToNul(whole(block.version));
  return true;
}

void TarHeader::apply(const TarOverrides& overrides) {
  // The sparse name wins because `path` may hold only a substitute in such archives. `name` and
  // `prefix` are cleared, as they no longer make up the path.
  if (const auto& given = overrides.sparsePath ? overrides.sparsePath : overrides.path) {
    path = *given;
    name.clear();
    prefix.clear();
  }
  if (overrides.linkname) linkname = *overrides.linkname;
  if (overrides.uname) uname = *overrides.uname;
  if (overrides.gname) gname = *overrides.gname;
  size = overrides.size.value_or(size);
  mtime = overrides.mtime.value_or(mtime);
  // Unlike the others this has no value to fall back on.
  atime = overrides.atime;
  uid = uint32_t(overrides.uid.value_or(uid));
  gid = uint32_t(overrides.gid.value_or(gid));
  isSparse |= overrides.isSparse;
}

// Old archives mark a folder only by a slash at the end of its name. Ask after `apply`, which can
// still change path and size.
bool TarHeader::isDirectory() const {
  return typeflag == TarType::kDirectory || typeflag == TarType::kListedDirectory ||
         ((typeflag == TarType::kOldFile || typeflag == TarType::kFile) && size == 0 && path.ends_with('/'));
}

// Some programs give a directory its quota, and a symbolic link the length of its target.
bool TarHeader::hasNoData() const { return typeflag >= TarType::kSymbolicLink && typeflag <= TarType::kPipe; }

// The data of these types describes other entries or the archive and is no file of its own.
bool TarHeader::isRecord() const {
  return typeflag == TarType::kLongName || typeflag == TarType::kLongLink || typeflag == TarType::kPax ||
         typeflag == TarType::kPaxGlobal || typeflag == TarType::kLabel;
}

}  // namespace tolvane

// Reads DER, and BER where peers write it, straight from the bytes in memory: every item is a slice of them, and
// nothing is allocated. What is signed, hashed or compared is taken from here, never from something encoded again.
//
//   DerReader reader(der);
//   DerItem cert, tbs;
//   if (!reader.read(AsnTag::Sequence, cert)) return false;
//   DerReader parts = reader.inside(cert);
//   if (!parts.read(AsnTag::Sequence, tbs)) return false;      // tbs.whole is what the signature covers
//
// A reader steps over one item in one step (in BER, over the members of an item without a length), so it takes linear
// time whatever the bytes claim. The slices live as long as the bytes. One thread at a time may use a reader.
#pragma once
#include <cstdint>
#include <string_view>

namespace tolvane {

class LogBase;

inline constexpr int kMaxAsnDepth = 200;  // levels of items in items; anything deeper is refused everywhere

enum class AsnTag : uint32_t {
  Boolean = 1,
  Integer = 2,
  BitString = 3,
  OctetString = 4,
  Null = 5,
  Oid = 6,
  Enumerated = 10,
  Utf8String = 12,
  RelativeOid = 13,
  Sequence = 16,
  Set = 17,
  NumericString = 18,
  PrintableString = 19,
  T61String = 20,
  Ia5String = 22,
  UtcTime = 23,
  GeneralizedTime = 24,
  VisibleString = 26,
  UniversalString = 28,
  BmpString = 30
};

enum class AsnClass : uint8_t { Universal, Application, Context, Private };

struct DerItem {
  AsnClass tagClass = AsnClass::Universal;
  bool constructed = false;
  bool indefinite = false;  // BER: the end was marked instead of a length given
  uint32_t tag = 0;
  std::string_view content;  // without header and end mark
  std::string_view whole;    // with them

  bool is(AsnTag universalTag) const { return tagClass == AsnClass::Universal && tag == uint32_t(universalTag); }
  bool isContext(uint32_t number) const { return tagClass == AsnClass::Context && tag == number; }

  // Values. False, and an unchanged output, for content that is no such value.
  bool getBool(bool& out) const;    // every octet but 0 is true
  bool getInt(int64_t& out) const;  // with its sign
  bool getBits(std::string_view& bytes, uint32_t& unusedBits) const;
};

class DerReader {
 public:
  enum Mode { Der, Ber };
  DerReader() = default;
  explicit DerReader(std::string_view bytes, Mode mode = Der) : m_rest(bytes), m_mode(mode) {}

  bool next(DerItem& item);  // false at the end and for damaged bytes; then nothing more is read
  bool peek(DerItem& item) const;
  // The next item if it has this tag, and the right form for a SEQUENCE or SET. Otherwise false, and it stays the next.
  bool read(AsnTag tag, DerItem& item);
  bool readContext(uint32_t number, DerItem& item);
  DerReader inside(const DerItem& item) const;  // reads what a constructed item holds, or an OCTET STRING wraps
  bool atEnd() const { return m_rest.empty() && !m_failed; }
  bool failed() const { return m_failed; }
  std::string_view rest() const { return m_rest; }

 private:
  bool parseItem(DerItem& item) const;
  bool findEnd(std::string_view bytes, size_t& contentSize) const;

  std::string_view m_rest;
  Mode m_mode = Der;
  bool m_failed = false;
  int m_depth = 1;
};

// The octets of a string that BER may have cut into pieces, piece by piece:
//   for (OctetPieces pieces(item); pieces.next(piece);) ...    and failed() tells if they were sound
class OctetPieces {
 public:
  explicit OctetPieces(const DerItem& string);  // an OCTET STRING, or a tagged item that stands for one
  bool next(std::string_view& piece);
  bool failed() const { return m_failed; }

 private:
  std::string_view m_rest;
  bool m_whole;  // not cut: m_rest is the only piece
  bool m_failed = false;
  int m_depth = 0;
  struct {
    const char* end;  // of the piece, or of the room that it has when its end is marked
    bool marked;
  } m_open[kMaxAsnDepth];
};

// One identifier and length, which the bytes may promise without holding so much.
struct DerHeader {
  AsnClass tagClass;
  bool constructed;
  bool marked;    // BER leaves the length open and marks the end
  bool longForm;  // the length took more than one octet
  uint32_t tag;
  uint32_t size;  // octets of the header
  uint32_t length;
};
// Null, or what is wrong. `strict` also refuses what BER allows and DER does not.
const char* parseDerHeader(std::string_view bytes, bool strict, DerHeader& out);
// The same for BER, with an error in the log when it fails or nothing follows the header of an item with content.
bool readAsnHeader(std::string_view bytes, DerHeader& out, LogBase& log);

}  // namespace tolvane

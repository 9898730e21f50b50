// Reading BER into items.
#include "pki/asn1/asn_item.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "core/string/string_buffer.h"
#include "pki/asn1/oid.h"
#include "text/unicode.h"

namespace tolvane {

namespace {

using Items = std::vector<AsnItem>;

// The exact names are tried first, then the common prefix, so 1.2.840.113549.1.9.4 is called a
// signature attribute. Null means that the log shows the bare number.
const char* pkcsOidDescription(const StringBuffer& oid) {
  static constexpr struct {
    const char *oid, *description;
  } kNames[] = {{"1.2.840.113549.1.7.1", "PKCS7 Data"},
                {"1.2.840.113549.1.7.2", "PKCS7 SignedData"},
                {"1.2.840.113549.1.7.3", "PKCS7 EnvelopedData"},
                {"1.2.840.113549.1.7.4", "PKCS7 SignedAndEnvelopedData"},
                {"1.2.840.113549.1.7.5", "PKCS7 DigestedData"},
                {"1.2.840.113549.1.7.6", "PKCS7 EncryptedData"},
                {"1.2.840.113549.1.12.10.1.1", "PKCS12 KeyBag"},
                {"1.2.840.113549.1.12.10.1.2", "PKCS12 Pkcs8ShroudedKeyBag"},
                {"1.2.840.113549.1.12.10.1.3", "PKCS12 CertBag"},
                {"1.2.840.113549.1.12.10.1.4", "PKCS12 CrlBag"},
                {"1.2.840.113549.1.12.10.1.5", "PKCS12 SecretBag"},
                {"1.2.840.113549.1.12.10.1.6", "PKCS12 SafeContentsBag"}};
  for (const auto& name : kNames) {
    if (oid.equals(name.oid)) return name.description;
  }
  return oid.beginsWith("1.2.840.113549.1.9") ? "PKCS9 Signature Attribute" : nullptr;
}

// What an item is and how long, but never what it holds: it may be part of a key.
void describe(const AsnItem& item, LogBase& log) {
  if (item.constructed) {
    log.LogInfo(item.is(AsnTag::Sequence) ? "SEQUENCE" : item.is(AsnTag::Set) ? "SET" : "Tag=Constructed");
  } else if (!item.children.empty()) {
    // An item that is not constructed but has children is a string in pieces, which
    // Decoder::members has marked as primitive.
    log.LogInfo("Constructed Octet String");
  } else if (StringBuffer oid; item.is(AsnTag::Oid) && oidToText(item.content, oid)) {
    if (const char* const description = pkcsOidDescription(oid)) oid.append3(" (", description, ")");
    log.LogDataSb("Oid", oid);
  } else {
    log.LogDataUint32("tag", item.tag);
    log.LogDataUint32("numBytes", uint32_t(item.content.size()));
  }
}

bool isUtf8String(std::string_view text, LogBase& log) {
  while (!text.empty()) {
    const uint8_t lead = uint8_t(text[0]);
    const size_t length = lead < 0x80 ? 1 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
    // This must come before isLegalUtf8, which is told to look at `length` octets. A text that
    // ends in E2 82 needs three octets for its last letter and is refused here.
    if (length > text.size()) return refuse("invalid count", log);
    if (!isLegalUtf8(reinterpret_cast<const uint8_t*>(text.data()), int(length)))
      return refuse("invalid input byte value", log);
    text.remove_prefix(length);
  }
  return true;
}

bool fitsItsType(const AsnItem& primitive, LogBase& log) {
  // In the other classes the tag number says nothing about the type: a context-specific 1 need not
  // be a BOOLEAN.
  if (primitive.tagClass != AsnClass::Universal) return true;
  const std::string_view content = primitive.content;
  switch (StringBuffer text; AsnTag(primitive.tag)) {
    case AsnTag::Boolean:
      return content.size() == 1 || refuse("Invalid ASN.1 - cannot decode boolean.", log);
    case AsnTag::Integer:
      return !content.empty() || refuse("Invalid ASN.1 - cannot decode integer.", log);
    case AsnTag::BitString:  // without bits none can be unused
      return content.size() != 1 || (content[0] & 7) == 0 || refuse("Invalid ASN.1 - cannot decode bit string.", log);
    case AsnTag::Oid:
      return oidToText(content, text) || refuse("Invalid ASN.1 - cannot decode OID.", log);
    case AsnTag::RelativeOid:
      return oidToText(content, text, true) || refuse("Invalid ASN.1 - cannot decode Relative OID.", log);
    case AsnTag::Utf8String:
      return isUtf8String(content, log) || refuse("Invalid ASN.1 - cannot decode UTF-8 string.", log);
    default:
      return true;
  }
}

// Its functions take what they read off `rest`. They return false when nothing that was read can be used.
struct Decoder {
  LogBase& log;
  const bool strict;
  bool damaged = false;  // the level that was read last ended before its time
  bool abort = false;    // nothing behind the damage can be read

  // True means that `items` can be used, even if reading stopped early; `damaged` and `abort` tell
  // whether it did. False gives up the whole decoding, because each enclosing level passes it on.
  bool level(std::string_view& rest, Items& items, bool single, int depth) {
    while (!rest.empty()) {
      // A zero octet is dealt with before the header is read. It ends a level of known length just
      // as it ends one without.
      if (rest[0] == 0) return endMark(rest);
      // Unlike a bad header, this fails whether or not `strict` is set.
      if (depth > kMaxAsnDepth) return refuse("The ASN.1 is nested too deeply.", log);
      DerHeader header;
      if (!readAsnHeader(rest, header, log)) return badHeader();
      // The header goes first, so that the length is compared with the octets of content alone.
      rest.remove_prefix(header.size);
      if (header.length > rest.size()) return cutOff(header, rest.size());

      AsnItem item{header.tagClass, header.constructed, header.tag};
      if (header.constructed) {
        if (!members(header, rest, item, depth)) return false;
      } else if (!value(header, rest, item)) {
        // The value that does not fit is dropped and the items before it are kept. Since this
        // level ends here, its later items are lost as well.
        damaged = true;
        return true;
      }
      // A constructed item is described after its members, so the log lists the innermost items
      // first.
      if (log.m_verboseLogging) describe(item, log);
      items.push_back(std::move(item));
      // `single` ends the reading behind the first constructed item, and only at the top, as
      // members passes false. The header is asked because members may have cleared the flag in the
      // item.
      if (header.constructed && (single || abort)) break;
    }
    return true;
  }

  bool value(const DerHeader& header, std::string_view& rest, AsnItem& item) {
    item.content = rest.substr(0, header.length);
    if (item.is(AsnTag::Sequence) || item.is(AsnTag::Set)) {
      log.LogError("Found primitive SEQUENCE or SETOF in ASN.1!");
      // Without members it cannot serve as a SEQUENCE or SET, so it is kept as plain octets, which
      // fitsItsType accepts as they are.
      item.tag = uint32_t(AsnTag::OctetString);
    }
    rest.remove_prefix(header.length);
    return fitsItsType(item, log);
  }

  bool members(const DerHeader& header, std::string_view& rest, AsnItem& item, int depth) {
    // Without a length the content may reach to the end of `rest`; the end mark found by level
    // shows where it really stops.
    std::string_view content = header.marked ? rest : rest.substr(0, header.length);
    if (!level(content, item.children, false, depth + 1)) return refuse("Failed to decode ASN.1 contructed.", log);
    if (damaged && header.marked) abort = true;  // nobody knows where this item ends
    // Where the length is known, damage stays inside this item. If a BOOLEAN of two octets spoils
    // a SEQUENCE, the members before it are kept and reading goes on behind the SEQUENCE.
    damaged = false;
    if (abort) {
      log.LogError("Abort ASN.1 processing...");
      log.LogDataLong("recursiveDepth", depth);
    }
    // Without a length, level has already moved `content` past the end mark. With one, the whole
    // item is skipped, however much of it could be read.
    rest = header.marked ? content : rest.substr(header.length);

    const auto isPiece = [](const AsnItem& child) { return child.is(AsnTag::OctetString) && !child.constructed; };
    // An octet string such as 24 07 04 02 AA BB 04 01 CC ends up primitive with two children, AA
    // BB and CC. Its own content stays empty, so a reader must look at the children. One without
    // any pieces becomes primitive too.
    if (item.is(AsnTag::OctetString) && std::ranges::all_of(item.children, isPiece)) item.constructed = false;
    return true;
  }

  bool endMark(std::string_view& rest) {
    if (rest.size() > 1 && rest[1] == 0) {
      // Both octets are taken off, so that the enclosing level goes on right behind the item
      // without a length.
      rest.remove_prefix(2);
      return true;
    }
    log.LogError(rest.size() == 1 ? "premature end of ASN encoding (A)"
                                  : "Error in BER encoding: tag is zero but length is not.");
    return badHeader();
  }

  bool badHeader() {
    log.LogError("Failed to parse ASN.1 header.");
    damaged = true;
    // When strict, one bad header fails everything; otherwise the level ends and keeps what it
    // has.
    return !strict;
  }

  bool cutOff(const DerHeader& header, size_t numBytesLeft) {
    log.LogError(header.constructed ? "ASN data length exceeds remaining number of bytes available."
                                    : "Data length exceeds remaining amount of ASN.1 data.");
    log.LogDataUint32("tag", header.tag);
    log.LogDataUint32("dataLen", header.length);
    log.LogDataUint32("inlen", uint32_t(numBytesLeft));
    // The length points past the available octets, so no later item can be found. For 30 05 02 01
    // the header asks for 5 octets and 2 are left: the SEQUENCE is not added. Every enclosing
    // level then stops after adding its own item, so what was read before survives.
    abort = true;
    return true;
  }
};

}  // namespace

bool Der::decodeAsnItems(std::string_view bytes, bool strict, bool single, std::vector<AsnItem>& out, LogBase& log) {
  // The items go behind those already in `out`, and some may have been added even when this
  // returns false. The view is a copy, so the caller does not learn where reading stopped.
  return Decoder{log, strict}.level(bytes, out, single, 1);
}

}  // namespace tolvane

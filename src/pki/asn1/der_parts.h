// DER put together from its parts, in the order in which it is read. Any thread.
//
//   const std::string attribute = der::sequence({der::oid(kOidMessageDigest), der::set({der::octets(digest)})});
//
// Every level copies what it encloses and nothing is wiped: large content goes into a der::Shell, and secrets are
// written by a DerWriter.
#pragma once
#include <initializer_list>
#include <string>

#include "pki/asn1/der_reader.h"

namespace tolvane {

class DataBuffer;

inline DerReader berInside(const DerItem& item) { return DerReader(item.content, DerReader::Ber); }

// The other way: the octets of a string that BER may have cut into pieces. False for damaged pieces and without memory.
bool appendOctets(const DerItem& string, DataBuffer& out);
// The same as a slice: of the item if it is in one piece, else of `storage`.
bool joinOctets(const DerItem& string, DataBuffer& storage, std::string_view& out);

namespace der {

using Parts = std::initializer_list<std::string_view>;

// Identifier octets; the number of a context tag is added to the last two.
inline constexpr uint8_t kOctetString = 0x04, kSequence = 0x30, kSet = 0x31, kImplicit = 0x80, kTagged = 0xA0;
inline constexpr std::string_view kNull("\x05\x00", 2);

std::string header(uint8_t identifier, uint64_t length);
std::string item(uint8_t identifier, Parts content);
inline std::string item(AsnTag tag, std::string_view content) { return item(uint8_t(tag), {content}); }
inline std::string sequence(Parts members) { return item(kSequence, members); }
inline std::string set(Parts members) { return item(kSet, members); }  // in the given order
inline std::string tagged(uint8_t number, Parts members) { return item(kTagged + number, members); }
inline std::string oid(std::string_view octets) { return item(AsnTag::Oid, octets); }
inline std::string octets(std::string_view bytes) { return item(AsnTag::OctetString, bytes); }
std::string integer(uint32_t value);

// The items around a large body, from the innermost outwards. The body is moved once, within its own memory.
class Shell {
 public:
  explicit Shell(DataBuffer& body) : m_body(body) {}

  // Makes an item of all that there is so far, with further members before and after it.
  Shell& wrap(uint8_t identifier, std::string_view before = {}, std::string_view after = {});
  bool appendTo(DataBuffer& out);  // uses the body up; false when memory runs out

 private:
  DataBuffer& m_body;
  std::string m_head, m_tail;
};

}  // namespace der
}  // namespace tolvane

// What the writers of all message types share. Any thread.
#pragma once
#include "pki/asn1/der_parts.h"

namespace tolvane {

class TolvaneX509;

// The two members of an IssuerAndSerialNumber, as they stand in the certificate.
std::string issuerAndSerial(const TolvaneX509& cert);
inline std::string buildIssuerAndSerialAsn(const TolvaneX509& cert) { return der::sequence({issuerAndSerial(cert)}); }

// A message that grows around its content, which it uses up.
class ContentShell : public der::Shell {
 public:
  explicit ContentShell(DataBuffer& content) : Shell(content), m_content(content) {}

  // Before the content is collected: room for it and a usual message, so that it never moves to other memory.
  static bool reserve(uint64_t contentSize, DataBuffer& content);

  // First: makes an OCTET STRING, or what is tagged in its place, of the content. While the process asks for
  // constructed encoding, it is cut into pieces. False when memory runs out.
  bool wrapOctets(uint8_t primitiveIdentifier);
  // Last: adds the ContentInfo and appends the message.
  bool finish(std::string_view contentTypeOid, DataBuffer& out);

 private:
  DataBuffer& m_content;
};

}  // namespace tolvane

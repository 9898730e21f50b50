/*
 * Builds a CMS message around its content in the content's own buffer. wrapOctets makes the
 * content an octet string, whole or as a constructed series of pieces, and finish puts the outer
 * layers around it and appends the result to the caller's output. ContentShell keeps only a
 * reference to the content buffer, so that buffer must outlive it.
 */
#include "pki/cms/cms_writer.h"

#include "core/bytes/data_buffer.h"
#include "core/call/global_settings.h"
#include "pki/x509/x509.h"

namespace tolvane {

static bool buildConstructedOctets(std::string_view bytes, DataBuffer& out) {
  constexpr size_t kPieceSize = 1000;
  const std::string fullHeader = der::header(der::kOctetString, kPieceSize);
  // 2500 bytes give two full pieces and a rest of 500, so room is needed for 2500 bytes and three
  // headers.
  if (!out.ensureBuffer(bytes.size() + (bytes.size() / kPieceSize + 1) * fullHeader.size())) return false;
  for (; bytes.size() >= kPieceSize; bytes.remove_prefix(kPieceSize)) {
    out.append(fullHeader);
    out.append(bytes.substr(0, kPieceSize));
  }
  return bytes.empty() || out.append(der::octets(bytes));
}

std::string issuerAndSerial(const TolvaneX509& cert) {
  return std::string(cert.issuer()) + der::item(AsnTag::Integer, cert.serial());
}

bool ContentShell::reserve(uint64_t contentSize, DataBuffer& content) {
  constexpr uint64_t kUsualWrapping = 16384;
  return content.ensureBuffer(contentSize + kUsualWrapping);
}

bool ContentShell::wrapOctets(uint8_t primitiveIdentifier) {
  constexpr uint8_t kConstructed = 0x20;
  if (!globalSettings.usePkcsConstructedEncoding) {
    wrap(primitiveIdentifier);
    return true;
  }
  DataBuffer pieces;
  if (!buildConstructedOctets(m_content.view(), pieces) || !m_content.takeData(pieces)) return false;
  wrap(primitiveIdentifier | kConstructed);
  return true;
}

bool ContentShell::finish(std::string_view contentTypeOid, DataBuffer& out) {
  return wrap(der::kTagged).wrap(der::kSequence, der::oid(contentTypeOid)).appendTo(out);
}

}  // namespace tolvane

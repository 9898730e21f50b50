// The handshake messages of TLS as records: what a parser found in one, or what a builder will write. A record is used
// by the thread that runs the handshake.
#pragma once
#include <cstdint>
#include <string_view>
#include <vector>

#include "core/bytes/data_buffer.h"
#include "core/lists/string_table.h"
#include "core/object/ref.h"
#include "pki/x509/x509.h"

namespace tolvane {

enum TlsMessageType : uint32_t {
  kTlsHelloRequest = 0,
  kTlsClientHello = 1,
  kTlsServerHello = 2,
  kTlsNewSessionTicket = 4,
  kTlsCertificate = 11,
  kTlsServerKeyExchange = 12,
  kTlsCertificateRequest = 13,
  kTlsServerHelloDone = 14,
  kTlsCertificateVerify = 15,
  kTlsClientKeyExchange = 16,
  kTlsFinished = 20,
  kTlsCertificateUrl = 21,
  kTlsCertificateStatus = 22,
};

enum TlsExtension : uint16_t {
  kTlsServerName = 0,
  kTlsStatusRequest = 5,
  kTlsEllipticCurves = 10,
  kTlsPointFormats = 11,
  kTlsSignatureAlgorithms = 13,
  kTlsExtendedMasterSecret = 23,
  kTlsRenegotiationInfo = 0xFF01,
};

// Messages without content that matters (HelloRequest, NewSessionTicket, ServerHelloDone, CertificateUrl,
// CertificateStatus) are plain objects of this class.
class TlsHandshakeMessage : public RefCountedObject {
 public:
  explicit TlsHandshakeMessage(uint32_t type) : m_msgType(type) {}
  const uint32_t m_msgType;
};

// What a server's random ends in when it takes an older version than it could. A client that offered TLS 1.2 then knows
// that somebody has changed its offer.
constexpr std::string_view kTlsDowngradeMark("DOWNGRD\0", 8);

// What both hellos have in common. The flags tell which extensions there are.
class TlsHello : public TlsHandshakeMessage {
 public:
  using TlsHandshakeMessage::TlsHandshakeMessage;

  uint32_t m_majorVersion = 0, m_minorVersion = 0;
  DataBuffer m_random;  // 32 bytes
  DataBuffer m_sessionId;
  bool m_extendedMasterSecret = false;
  bool m_hasRenegotiationInfo = false;
  DataBuffer m_renegotiationInfo;
};

class TlsClientHello : public TlsHello {
 public:
  static constexpr uint32_t kType = kTlsClientHello;
  TlsClientHello() : TlsHello(kType) {}

  DataBuffer m_cipherSuites;  // two bytes each
  DataBuffer m_compressionMethods;
  bool m_curveP256 = false, m_curveP384 = false, m_curveP521 = false, m_curveSecp256k1 = false;
  bool m_hasPointFormats = false;
  bool m_beginsAnew = false;  // the suite 00FF: as an empty renegotiation_info, but never in a renegotiation
  bool m_isFallback = false;  // the suite 5600: the client has tried higher versions before, and failed
};

class TlsServerHello : public TlsHello {
 public:
  static constexpr uint32_t kType = kTlsServerHello;
  TlsServerHello() : TlsHello(kType) {}

  uint8_t m_cipherSuite[2] = {};
  uint8_t m_compressionMethod = 0;
};

class TlsCertificates : public TlsHandshakeMessage {
 public:
  static constexpr uint32_t kType = kTlsCertificate;
  TlsCertificates() : TlsHandshakeMessage(kType) {}

  std::vector<Ref<TolvaneX509>> m_certs;  // the peer's own first
};

class TlsServerKeyExchange : public TlsHandshakeMessage {
 public:
  static constexpr uint32_t kType = kTlsServerKeyExchange;
  TlsServerKeyExchange() : TlsHandshakeMessage(kType) {}

  uint32_t m_hashAlg = 0, m_sigAlg = 0;  // as TLS 1.2 numbers them; 0 in older versions
  DataBuffer m_params;                   // the bytes that are signed
  DataBuffer m_signature;
  DataBuffer m_dhP, m_dhG, m_dhYs;
  uint32_t m_namedCurve = 0;
  DataBuffer m_ecPoint;
};

class TlsCertificateRequest : public TlsHandshakeMessage {
 public:
  static constexpr uint32_t kType = kTlsCertificateRequest;
  TlsCertificateRequest() : TlsHandshakeMessage(kType) {}

  struct SignaturePair {
    uint8_t m_hashAlg, m_sigAlg;
  };
  std::vector<SignaturePair> m_signaturePairs;  // in TLS 1.2
  std::string m_keyTypes;                       // a number for each kind of key that is taken
  _qxStringTable m_caDns;
};

class TlsCertificateVerify : public TlsHandshakeMessage {
 public:
  static constexpr uint32_t kType = kTlsCertificateVerify;
  TlsCertificateVerify() : TlsHandshakeMessage(kType) {}

  uint32_t m_hashAlg = 0, m_sigAlg = 0;
  DataBuffer m_signature;
};

class TlsClientKeyExchange : public TlsHandshakeMessage {
 public:
  static constexpr uint32_t kType = kTlsClientKeyExchange;
  TlsClientKeyExchange() : TlsHandshakeMessage(kType) {}

  DataBuffer m_exchangeKeys;  // without the length before it
};

class TlsFinished : public TlsHandshakeMessage {
 public:
  static constexpr uint32_t kType = kTlsFinished;
  TlsFinished() : TlsHandshakeMessage(kType) {}

  DataBuffer m_verifyData;  // 12 bytes, or 36 in SSL 3.0
};

}  // namespace tolvane

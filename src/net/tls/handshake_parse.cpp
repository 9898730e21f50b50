// Reads handshake messages. Every length is checked before what it counts is touched.
#include <cstdio>
#include <cstring>
#include <string>

#include "core/log/refuse.h"
#include "net/connection/cls_tls.h"
#include "net/tls/tls_protocol.h"
#include "pki/x509/distinguished_name.h"

namespace tolvane {
namespace {

// getRandoms in key_schedule.cpp tests for the same 32 with a literal of its own, so the two must
// agree or no keys can be derived.
constexpr size_t kRandomSize = 32;
// No ciphers, but a way to say something to old servers.
constexpr uint32_t kRenegotiationInfoSuite = 0x00FF, kFallbackSuite = 0x5600;

// Takes numbers and bytes from the front of a message.
class Fields {
 public:
  // The views it hands out point into these bytes, which must outlive both the reader and the
  // views.
  explicit Fields(std::string_view bytes) : m_rest(bytes) {}

  size_t left() const { return m_rest.size(); }
  bool atEnd() const { return m_rest.empty(); }

  // Numbers are big-endian: the bytes 00 01 2C give 300. More than four bytes would push the high
  // ones out of `out`. When too few are left, nothing is taken and `out` keeps its old value.
  bool readNumber(size_t numBytes, uint32_t& out) {
    std::string_view bytes;
    if (!read(numBytes, bytes)) return false;
    out = 0;
    // Without the cast a byte such as 0x80 would be sign-extended where `char` is signed, and
    // would set all higher bits of the number.
    for (const char byte : bytes) out = out << 8 | uint8_t(byte);
    return true;
  }
  // Comparing with what is left, not adding to a position, keeps even a length of 0xFFFFFFFF from
  // wrapping past the test. A count of 0 succeeds with an empty view, also at the end.
  bool read(size_t count, std::string_view& out) {
    if (count > m_rest.size()) return false;
    out = m_rest.substr(0, count);
    m_rest.remove_prefix(count);
    return true;
  }
  bool read(size_t count, DataBuffer& out) {
    std::string_view bytes;
    return read(count, bytes) && out.append(bytes);
  }
  // Bytes that follow their length.
  template <class Out>
  bool readCounted(size_t lengthBytes, Out& out) {
    // If the length can be read but promises too much, its own bytes are already taken when this
    // fails; nothing is put back.
    uint32_t length;
    return readNumber(lengthBytes, length) && read(length, out);
  }

 private:
  std::string_view m_rest;
};

// Null means an unknown type, and isSentBy relies on that. A type that gets a name here is at once
// accepted from a server, unless it also gets a case there.
const char* messageName(uint32_t type) {
  switch (type) {
    case kTlsHelloRequest:
      return "HelloRequest";
    case kTlsClientHello:
      return "ClientHello";
    case kTlsServerHello:
      return "ServerHello";
    case kTlsCertificate:
      return "Certificate";
    case kTlsServerKeyExchange:
      return "ServerKeyExchange";
    case kTlsCertificateRequest:
      return "CertificateRequest";
    case kTlsServerHelloDone:
      return "ServerHelloDone";
    case kTlsCertificateVerify:
      return "CertificateVerify";
    case kTlsClientKeyExchange:
      return "ClientKeyExchange";
    case kTlsFinished:
      return "HandshakeFinished";
    case kTlsCertificateUrl:
      return "CertificateUrl";
    case kTlsCertificateStatus:
      return "CertificateStatus";
    default:
      return nullptr;
  }
}

void logHandshakeType(const char* tag, uint32_t type, LogBase& log) {
  if (const char* const name = messageName(type)) {
    log.LogData(tag, name);
    return;
  }
  // The longest text is "0x", eight digits and the terminator, 11 characters in all.
  char code[16];
  snprintf(code, sizeof code, "0x%x", type);
  log.LogError("Invalid code for handshake message.");
  log.LogData("code", code);
}

// --- The hellos -----------------------------------------------------------------------------------------------------

void logHelloExtension(uint32_t type, size_t length, LogBase& log) {
  if (!log.m_verboseLogging) return;
  static constexpr struct {
    uint32_t type;
    const char* name;
  } kNames[] = {{kTlsServerName, "server_name"},
                {kTlsStatusRequest, "status_request"},
                {kTlsEllipticCurves, "elliptic_curves"},
                {kTlsPointFormats, "ec_point_formats"},
                {kTlsSignatureAlgorithms, "signature_algorithms"},
                {kTlsExtendedMasterSecret, "extended_master_secret"},
                {35, "SessionTicket"},
                {13172, "next_protocol_negotiation"},
                {kTlsRenegotiationInfo, "renegotiation_info"}};
  // A type that the table doesn't name is shown by its number.
  std::string shown = std::to_string(type);
  for (const auto& known : kNames) {
    if (known.type == type) shown = known.name;
  }
  log.LogData("HelloExtension", shown.c_str());
  log.LogDataInt64("HelloExtensionLen", int64_t(length));
}

void readRenegotiationInfo(std::string_view extension, TlsHello& hello, LogBase& log) {
  hello.m_hasRenegotiationInfo = true;
  Fields fields(extension);
  std::string_view verifyData;
  // An empty extension skips the reading and counts as empty verify data, just like the single
  // byte 00. Otherwise the length must cover exactly the rest: 0C needs twelve bytes behind it and
  // no more.
  if (!extension.empty() && (!fields.readCounted(1, verifyData) || !fields.atEnd())) {
    log.LogError("Error in renegotiate extension data.");
    return;
  }
  // Cleared first, so that a repeated extension replaces the earlier bytes and doesn't add to
  // them.
  hello.m_renegotiationInfo.clear();
  hello.m_renegotiationInfo.append(verifyData);
}

void readCurves(std::string_view extension, TlsClientHello& hello) {
  Fields fields(extension);
  std::string_view list;
  if (!fields.readCounted(2, list)) return;
  uint32_t curve;
  // The loop ends when fewer than two bytes are left, so an odd last byte is passed over. Flags
  // are only ever raised, so neither order nor repeats matter, and an unlisted curve changes
  // nothing.
  for (Fields curves(list); curves.readNumber(2, curve);) {
    hello.m_curveP256 |= curve == kCurveP256;
    hello.m_curveP384 |= curve == kCurveP384;
    hello.m_curveP521 |= curve == kCurveP521;
    hello.m_curveSecp256k1 |= curve == kCurveSecp256k1;
  }
}

// Reads what both hellos have in common, and says what is wrong with them.
class HelloReader {
 public:
  HelloReader(const char* name, std::string_view body, TlsHello& hello, LogBase& log)
      : fields(body), m_name(name), m_hello(hello), m_log(log) {}

  // Puts the hello's name before the reason and gives false, so that a caller can return the
  // result as it is.
  bool fail(const char* why) const { return refuse((m_name + why).c_str(), m_log); }
  // The number tells from the log which check failed: 1 to 3 come from readVersionAndRandom, 4 to
  // 6 from the functions that go on after it.
  bool tooShort(int place) const { return fail((" too short (" + std::to_string(place) + ").").c_str()); }

  bool readVersionAndRandom() {
    // This one test for 34 bytes covers the next three reads, which is why their results are not
    // looked at.
    if (fields.left() < 2 + kRandomSize) return tooShort(1);
    fields.readNumber(1, m_hello.m_majorVersion);
    fields.readNumber(1, m_hello.m_minorVersion);
    fields.read(kRandomSize, m_hello.m_random);
    // With exactly 34 bytes the length of the session id is missing. Place 3 means that the id
    // itself is cut short.
    if (fields.atEnd()) return tooShort(2);
    return fields.readCounted(1, m_hello.m_sessionId) || tooShort(3);
  }

  // What stands behind the last extension is left. The client's own extensions go to `client`, if it is one.
  bool readExtensions(TlsClientHello* client) {
    std::string_view block, extension;
    uint32_t type;
    // The length is read from a copy of `fields`, so looking at it takes nothing. Only a length of
    // 0 is then really taken, so that processServerHello finds the end of the message; any other
    // is read again below.
    if (uint32_t size; Fields(fields).readNumber(2, size) && size == 0) return fields.read(2, block);
    // A hello may end without extensions. One or two odd bytes are left for the caller to judge:
    // processServerHello refuses them.
    if (fields.left() <= 2) return true;
    if (!fields.readCounted(2, block)) return fail(" extensions length too long.");
    // The shortest extension is a two-byte type and a two-byte length of 0.
    if (block.size() < 4) return fail(" extensions length too short.");
    Fields extensions(block);
    // Runs while another type and length fit, so reading the type can't fail. One to three bytes
    // left over end the loop and raise hasStrayBytes.
    while (extensions.left() >= 4) {
      extensions.readNumber(2, type);
      if (!extensions.readCounted(2, extension))
        return refuse(("Specific " + m_name + " extension length too long.").c_str(), m_log);
      logHelloExtension(type, extension.size(), m_log);
      if (type == kTlsRenegotiationInfo) readRenegotiationInfo(extension, m_hello, m_log);
      m_hello.m_extendedMasterSecret |= type == kTlsExtendedMasterSecret;
      if (!client) continue;
      client->m_hasPointFormats |= type == kTlsPointFormats;
      if (type == kTlsEllipticCurves) readCurves(extension, *client);
    }
    hasStrayBytes = !extensions.atEnd();
    return true;
  }

  // Public because the caller reads on from the very place where readVersionAndRandom stopped.
  Fields fields;
  bool hasStrayBytes = false;

 private:
  const std::string m_name;
  TlsHello& m_hello;
  LogBase& m_log;
};

// Fills the message in the order of the wire. On failure the half-filled object is dropped and an
// empty Ref returned, which processHandshakeMessage answers with an alert.
Ref<TlsHandshakeMessage> processClientHello(std::string_view body, LogBase& log) {
  const Ref<TlsClientHello> hello(new TlsClientHello);
  HelloReader reader("ClientHello", body, *hello, log);
  if (!reader.readVersionAndRandom()) return {};
  const auto isTooShort = [&](int place) { return reader.tooShort(place), Ref<TlsHandshakeMessage>(); };
  // Place 4 means there is no room for the length of the cipher list, place 5 that the list is
  // shorter than its length says.
  if (reader.fields.left() < 2) return isTooShort(4);
  if (!reader.fields.readCounted(2, hello->m_cipherSuites)) return isTooShort(5);
  if (!reader.fields.readCounted(1, hello->m_compressionMethods)) return isTooShort(6);
  if (!reader.readExtensions(hello.get())) return {};
  uint32_t suite;
  // Both values are signals that may stand anywhere among the ciphers, so the whole list is
  // searched. The bytes 00 2F 00 FF, for example, raise m_beginsAnew.
  for (Fields suites(hello->m_cipherSuites.view()); suites.readNumber(2, suite);) {
    hello->m_beginsAnew |= suite == kRenegotiationInfoSuite;
    hello->m_isFallback |= suite == kFallbackSuite;
  }
  // The suite says the same as an empty renegotiation_info extension and so raises the same flag.
  // The reverse doesn't hold: the extension leaves m_beginsAnew alone.
  hello->m_hasRenegotiationInfo |= hello->m_beginsAnew;
  return Ref<TlsHandshakeMessage>(hello.get());
}

Ref<TlsHandshakeMessage> processServerHello(std::string_view body, LogBase& log) {
  const Ref<TlsServerHello> hello(new TlsServerHello);
  HelloReader reader("ServerHello", body, *hello, log);
  if (!reader.readVersionAndRandom()) return {};
  std::string_view choices;
  // A server picks one of each: two bytes for the suite, one for the compression method.
  if (!reader.fields.read(3, choices)) return reader.tooShort(4), Ref<TlsHandshakeMessage>();
  memcpy(hello->m_cipherSuite, choices.data(), 2);
  hello->m_compressionMethod = uint8_t(choices[2]);
  if (!reader.readExtensions(nullptr)) return {};
  // Nothing may follow the last extension, neither inside the block nor behind it. A ClientHello
  // is not held to this.
  if (reader.hasStrayBytes || !reader.fields.atEnd()) return reader.fail(" too long."), Ref<TlsHandshakeMessage>();
  return Ref<TlsHandshakeMessage>(hello.get());
}

// --- The others -----------------------------------------------------------------------------------------------------

Ref<TlsHandshakeMessage> failed(const char* why, LogBase& log) {
  log.LogError(why);
  return {};
}

Ref<TlsHandshakeMessage> processIncomingCertificates(std::string_view body, LogBase& log) {
  Fields fields(body);
  uint32_t total;
  if (!fields.readNumber(3, total)) return failed("Zero-length Certificate message", log);
  // The total doesn't count its own three bytes: a body of 1003 bytes must say 1000.
  if (total != fields.left()) return failed("Total certificate message length is incorrect.", log);
  const Ref<TlsCertificates> message(new TlsCertificates);
  // Ends only when a certificate stops exactly at the end of the message; one or two bytes left
  // over are refused. The certificates keep the order in which they came.
  while (!fields.atEnd()) {
    if (fields.left() < 3) return failed("Certificate message too short (1)", log);
    std::string_view der;
    if (!fields.readCounted(3, der)) return failed("Certificate message too short (2)", log);
    Ref<TolvaneX509> cert = TolvaneX509::loadX509Der(der, log);
    // One certificate that can't be loaded discards the whole list.
    if (!cert) return {};
    message->m_certs.push_back(std::move(cert));
  }
  // A total of 0 is well formed, since a client without a fitting certificate answers a request
  // that way. It is therefore logged but not refused.
  if (message->m_certs.empty()) log.LogInfo("Warning, no certificates were received!");
  return Ref<TlsHandshakeMessage>(message.get());
}

bool readEcdheParameters(Fields& fields, TlsServerKeyExchange& message, LogBase& log) {
  constexpr uint32_t kNamedCurve = 3;
  uint32_t curveType;
  // A curve must be given by its number; curves spelled out by their parameters are not read.
  if (!fields.readNumber(1, curveType) || curveType != kNamedCurve) return refuse("Unsupported curve type.", log);
  if (!fields.readNumber(2, message.m_namedCurve)) return refuse("ServerKeyExchange message too short", log);
  // The range works because P-256, P-384 and P-521 are numbered 23, 24 and 25 in TLS.
  if (message.m_namedCurve < kCurveP256 || message.m_namedCurve > kCurveP521)
    return refuse("Unsupported named curve.", log);
  return fields.readCounted(1, message.m_ecPoint) || refuse("ServerKeyExchange message too short", log);
}

Ref<TlsHandshakeMessage> processServerKeyExchange(std::string_view body, const TlsCipherSuite& suite, bool isTls12,
                                                  LogBase& log) {
  // Only an ephemeral key exchange has something to send here. The suite comes from
  // adoptServerHello, so the ServerHello must have been processed before.
  if (!suite.isDhe() && !suite.isEcdhe()) return failed("Unexpected ServerKeyExchange message.", log);
  const Ref<TlsServerKeyExchange> message(new TlsServerKeyExchange);
  constexpr const char* kTooShort = "ServerKeyExchange message too short";
  Fields fields(body);
  if (suite.isEcdhe()) {
    if (!readEcdheParameters(fields, *message, log)) return {};
  } else if (!fields.readCounted(2, message->m_dhP) || !fields.readCounted(2, message->m_dhG) ||
             !fields.readCounted(2, message->m_dhYs)) {
    return failed(kTooShort, log);
  }
  // The server signs these very bytes behind the two randoms, so they are kept with their lengths
  // for composeVerifyData. With a 65-byte point they are 1 + 2 + 1 + 65 = 69 bytes. This has to
  // come before the next reads, since the algorithm bytes are not signed.
  message->m_params.append(body.substr(0, body.size() - fields.left()));
  // The hash and signature codes are sent only since TLS 1.2; before it the signature's length
  // follows at once.
  if (isTls12 && (!fields.readNumber(1, message->m_hashAlg) || !fields.readNumber(1, message->m_sigAlg)))
    return failed(kTooShort, log);
  if (fields.left() < 2) return failed(kTooShort, log);
  if (fields.readCounted(2, message->m_signature) && fields.atEnd()) return Ref<TlsHandshakeMessage>(message.get());
  // The two length bytes are already taken here, so this shows the surplus behind a short
  // signature, or all that there was for one that claims too much.
  log.LogDataInt64("msgLen", int64_t(fields.left()));
  return failed(suite.isEcdhe() ? "Invalid ECDHE signature length." : "Invalid signature length.", log);
}

Ref<TlsHandshakeMessage> processCertificateRequest(std::string_view body, bool isTls12, LogBase& log) {
  const auto tooShort = [&](int place) {
    log.LogDataLong("tooShortLoc", place);
    return failed("CertificateRequest message too short", log);
  };
  if (body.size() < 3) return failed("Invalid CertificateRequest message", log);
  const Ref<TlsCertificateRequest> message(new TlsCertificateRequest);
  Fields fields(body);
  std::string_view types, pairs, names, name;
  if (!fields.readCounted(1, types)) return tooShort(1);
  message->m_keyTypes = types;
  if (fields.left() < 2) return tooShort(22);
  if (isTls12) {
    // The length of the name list must still follow, so an end right after the pairs counts as too
    // short as well.
    if (!fields.readCounted(2, pairs) || fields.atEnd()) return tooShort(23);
    // An odd last byte is dropped: five bytes give two pairs.
    for (size_t i = 0; i + 1 < pairs.size(); i += 2)
      message->m_signaturePairs.push_back({uint8_t(pairs[i]), uint8_t(pairs[i + 1])});
  }
  if (fields.left() < 2) return tooShort(2);
  // The names must fill the rest exactly. A length of 0 is accepted and leaves m_caDns empty.
  if (!fields.readCounted(2, names) || !fields.atEnd()) return tooShort(3);
  for (Fields list(names); !list.atEnd();) {
    if (list.left() < 2) return tooShort(4);
    if (!list.readCounted(2, name)) return tooShort(5);
    DistinguishedName dn;
    XString text;
    if (!dn.loadDnDer(name)) return failed("Invalid DistinguishedName DER", log);
    dn.toDnString(text, log);
    message->m_caDns.appendToTable(true, text.getUtf8Sb());
  }
  return Ref<TlsHandshakeMessage>(message.get());
}

Ref<TlsHandshakeMessage> processCertificateStatus(std::string_view body, LogBase& log) {
  constexpr uint8_t kOcsp = 1;
  if (body.size() < 3) return failed("Invalid CertificateStatus message", log);
  // The queued message carries its type alone; nothing of the body is stored in it.
  if (uint8_t(body[0]) == kOcsp) return Ref<TlsHandshakeMessage>(new TlsHandshakeMessage(kTlsCertificateStatus));
  log.LogDataLong("statusType", uint8_t(body[0]));
  return failed("Unrecognized CerticateStatusType", log);
}

Ref<TlsHandshakeMessage> processCertificateVerify(std::string_view body, bool isTls12, LogBase& log) {
  const Ref<TlsCertificateVerify> message(new TlsCertificateVerify);
  Fields fields(body);
  if (isTls12) {
    // Two algorithm bytes and two length bytes are the least, so the two reads below can't fail.
    if (body.size() < 4) return failed("Certificate verify message too short (a)", log);
    fields.readNumber(1, message->m_hashAlg);
    fields.readNumber(1, message->m_sigAlg);
  }
  if (fields.readCounted(2, message->m_signature) && fields.atEnd()) return Ref<TlsHandshakeMessage>(message.get());
  return failed(isTls12 ? "Invalid certificate verify signature length."
                        : "Invalid signature length -- does not match message length + 2.",
                log);
}

// The length before the key tells nothing that the message does not.
Ref<TlsHandshakeMessage> processClientKeyExchange(std::string_view body, size_t lengthBytes, LogBase& log) {
  // This also keeps substr in range, as lengthBytes is 2 at most and a position behind the end
  // would throw.
  if (body.size() < 2) return failed("Zero-length ClientKeyExchange message", log);
  const Ref<TlsClientKeyExchange> message(new TlsClientKeyExchange);
  message->m_exchangeKeys.append(body.substr(lengthBytes));
  return Ref<TlsHandshakeMessage>(message.get());
}

Ref<TlsHandshakeMessage> processFinished(std::string_view body, LogBase& log) {
  // The SSL 3.0 value is the longest, 16 bytes of MD5 and 20 of SHA-1; calc_finished makes 12 for
  // TLS. The value is only stored here, not compared.
  constexpr size_t kLongest = 36;
  if (body.size() > kLongest) return failed("Finished message is too long", log);
  const Ref<TlsFinished> message(new TlsFinished);
  message->m_verifyData.append(body);
  return Ref<TlsHandshakeMessage>(message.get());
}

// How the rest of the server's flight is to be read follows from its hello.
bool adoptServerHello(const TlsServerHello& hello, TlsProtocol& tls, LogBase& log) {
  // The bytes C0 2F become 0xC02F. Until the suite is found nothing in `tls` is changed.
  const TlsCipherSuite* const suite = findCipherSuite(uint32_t(hello.m_cipherSuite[0] << 8 | hello.m_cipherSuite[1]));
  if (!suite) {
    log.LogDataHex("cipherSuiteId", hello.m_cipherSuite, sizeof hello.m_cipherSuite);
    return refuse("Did not find cipher suite!", log);
  }
  // Later messages depend on these: the minor version decides whether algorithm bytes are
  // expected, the suite which key exchange is read.
  tls.m_majorVersion = hello.m_majorVersion;
  tls.m_minorVersion = hello.m_minorVersion;
  tls.m_cipherSuite = *suite;
  if (log.m_verboseLogging && tls.m_settings && !tls.m_settings->m_quietTlsLogging) {
    log.LogData("negotiatedTlsVersion", tls.negotiatedVersionText());
    log.LogData("negotiatedCipherSuite", suite->m_name);
    log.LogDataUint32("minAcceptableRsaKeySize", tls.m_settings->m_minRsaKeyBits);
  }
  return true;
}

// Both sides send Certificate and Finished. Four types belong to the client, and every other type
// with a name belongs to the server.
bool isSentBy(bool server, uint32_t type) {
  switch (type) {
    case kTlsCertificate:
    case kTlsFinished:
      return true;
    case kTlsClientHello:
    case kTlsClientKeyExchange:
    case kTlsCertificateVerify:
    case kTlsCertificateUrl:
      return !server;
    default:
      return server && messageName(type);
  }
}

}  // namespace

// Checks the sender, then for an empty body, then parses. Only a message that was read without
// error reaches the queue; each refusal sends one fatal alert, returns false and leaves the queue
// as it was.
bool TlsProtocol::processHandshakeMessage(uint32_t type, const uint8_t* bytes, uint32_t length, TlsIo& io) {
  LogBase& log = io.log;
  const std::string_view body(reinterpret_cast<const char*>(bytes), length);
  const auto reject = [&](uint32_t alert) {
    sendFatalAlert(alert, io);
    return false;
  };
  // The sender is the other side, hence the negation. NewSessionTicket has no name in messageName,
  // so isSentBy would turn it away without this exception.
  if (!isSentBy(!m_isServer, type) && type != kTlsNewSessionTicket) {
    logHandshakeType("unexpectedMessageType", type, log);
    return reject(kAlertUnexpectedMessage);
  }
  const bool mayBeEmpty = type == kTlsHelloRequest || type == kTlsServerHelloDone;
  if (body.empty() && !mayBeEmpty) {
    logHandshakeType("EmptyMessageType", type, log);
    log.LogError("Empty handshake message.");
    return reject(kAlertDecodeError);
  }
  // Minor version 3 is TLS 1.2 and 0 is SSL 3.0. It is taken before the switch, so a ServerHello
  // affects only the calls after it.
  const bool isTls12 = m_minorVersion >= 3;
  Ref<TlsHandshakeMessage> message;
  switch (type) {
    case kTlsClientHello:
      message = processClientHello(body, log);
      break;
    case kTlsServerHello:
      message = processServerHello(body, log);
      // A hello that parsed well but names an unknown suite is dropped, so that it ends in the
      // same alert as a malformed one.
      if (message && !adoptServerHello(static_cast<TlsServerHello&>(*message), *this, log)) message = {};
      break;
    case kTlsCertificate:
      message = processIncomingCertificates(body, log);
      break;
    case kTlsServerKeyExchange:
      message = processServerKeyExchange(body, m_cipherSuite, isTls12, log);
      break;
    case kTlsCertificateRequest:
      message = processCertificateRequest(body, isTls12, log);
      break;
    case kTlsCertificateStatus:
      message = processCertificateStatus(body, log);
      break;
    case kTlsCertificateVerify:
      message = processCertificateVerify(body, isTls12, log);
      break;
    case kTlsClientKeyExchange:
      // SSL 3.0 sends the key without a length, an ECDHE point has one length byte, and the other
      // exchanges have two.
      message = processClientKeyExchange(body, m_minorVersion == 0 ? 0 : m_cipherSuite.isEcdhe() ? 1 : 2, log);
      break;
    case kTlsFinished:
      message = processFinished(body, log);
      break;
    default:
      // HelloRequest, ServerHelloDone, CertificateUrl and NewSessionTicket end up here and are
      // queued by type alone.
      message = Ref<TlsHandshakeMessage>(new TlsHandshakeMessage(type));
  }
  if (!message) {
    const bool isHello = type == kTlsClientHello || type == kTlsServerHello;
    return reject(isHello ? kAlertIllegalParameter : kAlertDecodeError);
  }
  m_handshakeQueue.push_back(std::move(message));
  return true;
}

void TlsProtocol::logHandshakeQueue(LogBase& log) const {
  const LogContextExitor context(log, "handshakeQueue");
  for (const Ref<TlsHandshakeMessage>& message : m_handshakeQueue)
    logHandshakeType("MessageType", message->m_msgType, log);
}

}  // namespace tolvane

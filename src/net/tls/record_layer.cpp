// Records to and from the road below: reading, sorting by type, alerts, sending, new keys.
#include "core/log/refuse.h"
#include "net/socket/tolvane_socket.h"
#include "net/tls/tls_endpoint.h"
#include "net/tls/tls_protocol.h"
#include "platform/system.h"

namespace tolvane {

// The length field of a message has 24 bits and could announce almost 16 MiB. This limit of 1 MiB
// is checked as soon as the four header bytes are there, before the body is collected.
static constexpr uint32_t kMaxHandshakeMessage = 1 << 20;
static constexpr MaxWait kCloseWait = MaxWait::ms(300);

// --- Keys -----------------------------------------------------------------------------------------------------------

std::shared_ptr<TlsSecurityParams> TlsProtocol::currentParams(bool forWriting) {
  // The caller gets a share of its own, so the params live on while he works with them, even if
  // another thread installs new ones.
  const std::lock_guard lock(m_sharedMutex);
  return forWriting ? m_writeParams : m_readParams;
}

// Null stands for fresh params without keys. The old ones end up in the parameter, which outlives
// the lock, so they are released after the mutex is free.
void TlsProtocol::installParams(bool forWriting, std::shared_ptr<TlsSecurityParams> params) {
  if (!params) params = std::make_shared<TlsSecurityParams>();
  const std::lock_guard lock(m_sharedMutex);
  (forWriting ? m_writeParams : m_readParams).swap(params);
}

// The move leaves m_pendingReadParams null, so new ones must be prepared before each call. From
// here until Finished has been processed, m_finishedIsNext keeps out application data and a
// further ChangeCipherSpec.
void TlsProtocol::installReadParams() {
  installParams(false, std::move(m_pendingReadParams));
  m_ccsReceived = false;
  m_finishedIsNext = true;
}

void TlsProtocol::installWriteParams() { installParams(true, std::move(m_pendingWriteParams)); }

// --- Reading --------------------------------------------------------------------------------------------------------

// A record that comes in pieces is kept until the rest arrives, in this call or a later one.
bool TlsProtocol::readTlsRecord(TlsSecurityParams& params, TlsIo& io) {
  // A handshake has one limit as a whole, or a peer could stretch it byte by byte.
  const auto hasTime = [&](MaxWait& wait) {
    // Outside a handshake io.maxWait holds for each single read; inside one, the time left until
    // its end takes its place.
    if (!m_handshakeEnd) return true;
    wait = m_handshakeEnd->left();
    if (!wait.isNone()) return true;
    // Older results are wiped first, so that the caller sees a timeout and nothing else.
    io.sp.clearResults();
    io.sp.setTimedOut();
    return false;
  };
  // Reads until the buffer has size bytes, and takes up to welcome more if they come along. The
  // buffers are members, so bytes from an earlier call that broke off count, and a buffer that is
  // full enough causes no read.
  const auto readUntil = [&](DataBuffer& buffer, uint32_t size, uint32_t welcome, const char* failure) {
    MaxWait wait = io.maxWait;
    while (buffer.getSize() < size && hasTime(wait) &&
           io.endpoint.readSome(size + welcome - buffer.getSize(), buffer, wait, io.sp, io.log))
      continue;
    // The size decides, not the result of the last read.
    if (buffer.getSize() >= size) return true;
    // Some peers end without a word, but none in the middle of one.
    if (io.sp.m_connectionClosed && !buffer.isEmpty()) io.sp.m_fatalError = true;
    // A caller that only polls, or wants no log of timeouts, gets a silent false. What has arrived
    // stays in the buffer for his next call.
    if (io.sp.isTimeoutOnly() && (!io.sp.m_logTimeout || io.maxWait.isNone())) return false;
    io.log.LogError(failure);
    io.log.LogDataUint32("numReceived", buffer.getSize());
    io.log.LogDataUint32("numExpected", size);
    io.log.LogDataUint32("idleTimeoutMs", io.maxWait.inMs());
    return false;
  };
  // Some or all of these five bytes may have come with the record before.
  if (!readUntil(m_recordHeader, kTlsHeaderSize, 0, "Failed to read beginning of SSL/TLS record.")) return false;
  const uint8_t* const header = m_recordHeader.getData();
  // An SSL 2.0 header has the high bit of its first byte set and the message type in the third,
  // where 1 is ClientHello. TLS record types lie far below 0x80, so the two can't be confused.
  if (header[0] & 0x80 && header[2] == 1) {
    io.log.LogInfo("Received SSL 2.0 ClientHello.");
    io.log.LogError("Cannot accept SSL 2.0 connections.");
    sendFatalAlert(kAlertInsufficientSecurity, io);
    io.sp.m_failReason = kFailTlsSsl2;
    return false;
  }
  const auto violation = [&](const char* why, uint32_t alert) {
    io.log.LogError(why);
    sendFatalAlert(alert, io);
    return false;
  };
  if (header[0] < kTlsChangeCipherSpec || header[0] > kTlsApplicationData) {
    // Without an agreed version this is the start of the talk, where a greeting in plain text is
    // the likely cause.
    if (!m_majorVersion) io.log.LogInfo("The peer does not speak TLS. Perhaps it waits for STARTTLS or the like.");
    return violation("Invalid TLS record type.", kAlertUnexpectedMessage);
  }
  // The high byte comes first: 0x03 0xE8 gives 1000.
  const uint32_t length = header[3] << 8 | header[4];
  // A protected fragment may be longer than the text in it, as nonce, MAC, padding or tag are
  // added. The text itself is measured again after decryption.
  if (length > (params.isActive() ? kTlsMaxProtected : kTlsMaxFragment))
    return violation("The TLS record is too long.", kAlertRecordOverflow);
  // The next header is taken along, which saves one read in two. What follows it is not, so that a look at the socket
  // still tells whether there is something to read. Behind an alert plain text may begin.
  const uint32_t next = header[0] == kTlsAlert ? 0 : kTlsHeaderSize;
  TlsRawRecord& record = m_rawRecord;
  // If this breaks off, the header stays in m_recordHeader and the part read so far in
  // m_rawRecord, and the next call goes on from there.
  if (!readUntil(record.m_content, length, next, "Failed to read TLS record (2)")) return false;

  // These are copied before m_recordHeader is cleared, since header points into it.
  record.m_contentType = header[0];
  record.m_majorVersion = header[1];
  record.m_minorVersion = header[2];
  m_recordHeader.clear();
  // What was read beyond the record becomes the start of the next header. For a length of 100, up
  // to 105 bytes are asked for; if 103 come, 3 move over and the next call reads the missing 2.
  m_recordHeader.append(record.m_content.view().substr(length));
  record.m_content.setDataSize(length);
  // Whatever went wrong in decryption, the peer is told the same, so he can't learn from the alert
  // which check failed.
  if (!params.decryptRecord(record, io.log)) {
    sendFatalAlert(kAlertBadRecordMac, io);
    return false;
  }
  if (record.content().size() > kTlsMaxFragment) return violation("The TLS record is too long.", kAlertRecordOverflow);
  return true;
}

// Reads records until one adds to the summary. A record with only a piece of a handshake message
// adds nothing, so the loop takes the next. True doesn't mean that all is well: a fatal alert from
// the peer is also counted and gives true.
bool TlsProtocol::readIncomingMessages(TlsIncomingSummary& summary, TlsIo& io) {
  const uint32_t before = summary.total();
  do {
    // Fetched anew for each record, because the one before may have led to other keys.
    const auto params = currentParams(false);
    if (!readTlsRecord(*params, io)) return false;
    // Somebody may have closed the connection meanwhile.
    const bool done = params == currentParams(false) && processTlsRecord(params->isActive(), summary, io);
    // readUntil goes by the size of this buffer, so a record that has been dealt with must be
    // emptied, or its bytes would pass for the start of the next one.
    m_rawRecord.m_content.clear();
    if (!done) return false;
  } while (summary.total() == before);
  return true;
}

// Hands the text to the handler for its type. Each case that breaks out of the switch ends in the
// unexpected message alert below.
bool TlsProtocol::processTlsRecord(bool isProtected, TlsIncomingSummary& summary, TlsIo& io) {
  const std::string_view content = m_rawRecord.content();
  switch (m_rawRecord.m_contentType) {
    case kTlsAlert:
      return processAlert(content, summary, io);
    case kTlsHandshake:
      return processHandshakeRecord(content, summary, io);
    case kTlsChangeCipherSpec:
      // What came before it must be complete, and under the new keys it can't come again.
      if (content.size() == 1 && !m_finishedIsNext && m_partialHandshake.isEmpty() && m_handshakeQueue.empty()) {
        // This only notes the arrival. The keys change later, in installReadParams, which also
        // resets the flag.
        m_ccsReceived = true;
        ++summary.m_numCcs;
        return true;
      }
      io.log.LogError(content.size() == 1 ? "Received a ChangeCipherSpec in the wrong place."
                                          : "Unexpected messages size when processing ChangeCipherSpec.");
      break;
    case kTlsApplicationData:
      // Without keys, or before both sides have proved what they said, anybody may have written it.
      if (isProtected && !m_finishedIsNext) {
        ++summary.m_numApp;
        return (m_appDataTarget ? *m_appDataTarget : m_appData).append(content) ||
               refuse("Out of memory for TLS application data.", io.log);
      }
      io.log.LogError("Received application data before the end of the handshake.");
      break;
  }
  sendFatalAlert(kAlertUnexpectedMessage, io);
  return false;
}

// Messages and records need not line up: one record can hold several messages, and one message can
// span several records. All bytes go through m_partialHandshake, and each complete message is
// taken from its front.
bool TlsProtocol::processHandshakeRecord(std::string_view content, TlsIncomingSummary& summary, TlsIo& io) {
  DataBuffer& messages = m_partialHandshake;
  if (!messages.append(content)) return refuse("Out of memory for a TLS handshake message.", io.log);
  uint32_t at = 0;
  for (uint32_t left; (left = messages.getSize() - at) >= 4;) {
    const uint8_t* const message = messages.getData() + at;
    // One byte of type, then three of length, high byte first: 01 00 01 2C is type 1 with 300
    // bytes to follow.
    const uint32_t type = message[0], length = message[1] << 16 | message[2] << 8 | message[3];
    if (length > kMaxHandshakeMessage) {
      io.log.LogError("The TLS handshake message is too long.");
      io.log.LogDataUint32("msgLen", length);
      sendFatalAlert(kAlertIllegalParameter, io);
      return false;
    }
    // The rest is still to come. The started message stays in the buffer, header included.
    if (left - 4 < length) break;
    // HelloRequest is the one message that TLS leaves out of the handshake hashes.
    if (type != kTlsHelloRequest) {
      DataBuffer& transcript = m_handshakeMessages;
      // CertificateVerify and Finished vouch for what came before them, so their marks are set
      // before the message is appended. The mark for the key exchange is set after it, since that
      // message is to be included.
      if (type == kTlsCertificateVerify) m_transcriptLenAtCertVerify = transcript.getSize();
      if (type == kTlsFinished) m_transcriptLenAtFinished = transcript.getSize();
      if (!transcript.append(message, 4 + length)) return refuse("Out of memory for a TLS handshake message.", io.log);
      if (type == kTlsClientKeyExchange) m_transcriptLenAfterKeyExchange = transcript.getSize();
    }
    if (!processHandshakeMessage(type, message + 4, length, io)) return false;
    // From now on processTlsRecord lets application data through.
    if (type == kTlsFinished) m_finishedIsNext = false;
    ++summary.m_numHandshake;
    at += 4 + length;
  }
  // Processed messages leave in one go. With a message of 300 bytes and 10 bytes of another, at is
  // 304 and the 10 stay.
  messages.removeHead(at);
  return true;
}

bool TlsProtocol::readHandshakeMessages(bool allowCcs, TlsIo& io) {
  const LogContextExitor scope(io.log, "readHandshakeMessages");
  // The peer may be waiting for messages that are still held back here; without this both sides
  // would wait for each other.
  if (!flushRecords(io)) return false;
  TlsIncomingSummary summary;
  while (m_handshakeQueue.empty() && !m_ccsReceived) {
    if (!readIncomingMessages(summary, io)) {
      io.sp.logSocketResults("readHandshakeMessages", io.log);
      return false;
    }
    // processAlert reports success even for a fatal alert, so the count must be looked at here, or
    // the loop would read from a closed connection.
    if (summary.m_numFatal) return refuse("Aborting handshake because of fatal alert.", io.log);
    if (m_renegotiating && summary.m_numWarning && m_lastAlertDescription == kAlertNoRenegotiation)
      return refuse("The peer refuses to renegotiate.", io.log);
  }
  // A ChangeCipherSpec ends the loop too, and a caller that expects a message must not take it for
  // one.
  if (allowCcs || !m_handshakeQueue.empty()) return true;
  io.log.LogError("Received a ChangeCipherSpec in the wrong place.");
  sendFatalAlert(kAlertUnexpectedMessage, io);
  return false;
}

// --- Alerts ---------------------------------------------------------------------------------------------------------

static const char* alertText(uint32_t description) {
  static constexpr struct {
    uint8_t code;
    const char* text;
  } texts[] = {{0, "close notify"},
               {10, "unexpected message"},
               {20, "bad record mac"},
               {21, "decryption failed"},
               {22, "record overflow"},
               {30, "decompression failure"},
               {40, "handshake failure"},
               {42, "bad certificate"},
               {43, "unsupported certificate"},
               {44, "certificate revoked"},
               {45, "certificate expired"},
               {46, "certificate unknown"},
               {47, "illegal parameter"},
               {48, "unknown certificate authority"},
               {49, "access denied"},
               {50, "decode error"},
               {51, "decrypt error"},
               {60, "export restriction"},
               {70, "protocol version"},
               {71, "insufficient security"},
               {80, "internal error"},
               {86, "inappropriate fallback"},
               {90, "user canceled"},
               {100, "no renegotiation"},
               {112, "SNI unrecognized name"}};
  // A code that isn't in the table gives null, and logAlert then writes the number.
  for (const auto& entry : texts)
    if (entry.code == description) return entry.text;
  return nullptr;
}

void TlsProtocol::logAlert(uint32_t level, uint32_t description, LogBase& log) {
  const LogContextExitor scope(log, "TlsAlert");
  if (level == 1 || level == 2)
    log.LogData("level", level == 1 ? "warning" : "fatal");
  else
    log.LogDataUint32("level", level);
  if (const char* text = alertText(description))
    log.LogData("descrip", text);
  else
    log.LogDataUint32("descrip", description);
}

// False means only that the alert was malformed. One that was understood gives true, even if it
// has ended the connection, so callers have to look at m_numFatal.
bool TlsProtocol::processAlert(std::string_view content, TlsIncomingSummary& summary, TlsIo& io) {
  LogBase& log = io.log;
  const LogContextExitor scope(log, "processAlert");
  if (content.size() != 2) {
    log.LogError("The size of a TLS alert is wrong.");
    sendFatalAlert(kAlertDecodeError, io);
    return false;
  }
  const auto level = uint8_t(content[0]), description = uint8_t(content[1]);
  // Kept beyond this call: readHandshakeMessages looks here for a refusal to renegotiate.
  m_lastAlertLevel = level;
  m_lastAlertDescription = description;
  // A close notify is the ordinary end and appears only in a verbose log.
  if (description != kAlertCloseNotify || log.m_verboseLogging) logAlert(level, description, log);
  if (description == kAlertCloseNotify) {
    m_closeNotifyReceived = true;
    io.sp.m_closeNotifyReceived = true;
  }
  // Every level but 2 counts as a warning and leaves the connection open, unknown levels included.
  if (level != 2) {
    ++summary.m_numWarning;
    return true;
  }
  if (io.endpoint.isConnected(log)) log.LogInfo("Closing connection in response to fatal SSL/TLS alert.");
  io.endpoint.terminate(kCloseWait, io.sp.m_monitor, log, false);
  // Both directions go back to params without keys. queueRecords then refuses application data
  // instead of sending it in the clear.
  installParams(false, nullptr);
  installParams(true, nullptr);
  ++summary.m_numFatal;
  return true;
}

bool TlsProtocol::sendAlert(uint32_t level, uint32_t description, TlsIo& io) {
  const LogContextExitor scope(io.log, "sendAlert");
  const uint8_t alert[2] = {uint8_t(level), uint8_t(description)};
  return sendRecords(kTlsAlert, alert, sizeof alert, io);
}

// The result tells whether the alert went out, not whether the connection is closed, which it is
// asked to do either way. Callers on the reading side ignore it and return false themselves.
bool TlsProtocol::sendFatalAlert(uint32_t description, TlsIo& io) {
  const LogContextExitor scope(io.log, "sendFatalAlert");
  // The short wait bounds the wait for the turn to write. The sending itself still gets the
  // minimum that sendRecords grants.
  TlsIo quick = {io.endpoint, kCloseWait, io.sp, io.log};
  const bool sent = sendAlert(2, description, quick);
  if (io.endpoint.isConnected(io.log)) io.log.LogInfo("Closing connection after sending fatal TLS alert.");
  io.endpoint.terminate(kCloseWait, io.sp.m_monitor, io.log, false);
  return sent;
}

bool TlsProtocol::sendCloseNotify(TlsIo& io) {
  const LogContextExitor scope(io.log, "sendCloseNotify");
  if (!m_handshakeComplete) return refuse("There is no TLS session to end.", io.log);
  return sendAlert(1, kAlertCloseNotify, io);
}

bool TlsProtocol::readCloseNotify(TlsIo& io, DataBuffer* unread) {
  const LogContextExitor scope(io.log, "readCloseNotify");
  const ReadingScope reading(*this, io);  // another thread that receives will see the alert
  TlsIncomingSummary summary;
  const Deadline end(io.maxWait);  // also for a peer that goes on talking
  // The flag is tested first, so nothing is read if the alert has already come.
  while (reading && !m_closeNotifyReceived && readIncomingMessages(summary, io) && !summary.m_numFatal) {
    // Nobody wants this data, and a talkative peer would otherwise fill the memory.
    if (!unread) m_appData.clear();
    if (end.isOver()) break;
  }
  if (reading && unread) unread->appendDb(m_appData);
  // The flag decides, not the loop, so it is also a success if another thread has read the alert.
  return m_closeNotifyReceived || refuse("Failed to read TLS close-notify", io.log);
}

// --- Sending --------------------------------------------------------------------------------------------------------

// Protects the bytes and puts their records behind those that wait already.
bool TlsProtocol::queueRecords(uint32_t contentType, const uint8_t* data, size_t length, TlsIo& io) {
  LogBase& log = io.log;
  // Once set, this stays in force for every later record: the peer may have got half a record or
  // missed one, and the sequence numbers on both sides would no longer agree.
  if (m_writeFailed) {
    io.sp.m_connectionClosed = true;  // for this side: the peer could not make sense of what follows
    return refuse("An earlier TLS message could not be sent.", log);
  }
  // Fetched once, so all records of this call are made under the same keys.
  const auto params = currentParams(true);
  if (contentType == kTlsApplicationData && !params->isActive())
    return refuse("No current output security params for sending application data.", log);
  // Until a version is agreed, the records carry the one asked for.
  const uint32_t minorVersion = m_majorVersion ? m_minorVersion : m_reqMinorVersion;
  while (length) {
    // Long data is cut up: with a limit of 16384, 40000 bytes make records of 16384, 16384 and
    // 7232. Empty data makes none and counts as a success.
    const auto n = uint32_t(std::min<size_t>(length, kTlsMaxFragment));
    if (!params->encryptRecord(contentType, minorVersion, data, n, m_outRecords, log)) {
      m_writeFailed = true;
      return false;
    }
    data += n, length -= n;
  }
  return true;
}

bool TlsProtocol::flushRecords(TlsIo& io) {
  // Whoever flushes also ends the holding back, even if nothing is waiting.
  m_holdingFlight = false;
  if (m_outRecords.isEmpty()) return true;
  uint32_t sent = 0;
  const bool isSent = io.endpoint.sendDataBuffer(m_outRecords, io.maxWait, sent, io.sp, io.log);
  const uint32_t size = m_outRecords.getSize();
  // Emptied on failure as well. The remainder is of no use, since m_writeFailed bars all further
  // records.
  m_outRecords.clear();
  if (isSent) return true;
  m_writeFailed = true;
  if (sent == 0) return refuse("Failed to send TLS message.", io.log);
  io.log.LogDataUint32("tlsRecSize", size);
  io.log.LogDataUint32("numBytesSent", sent);
  io.log.LogDataUint32("idleTimeoutMs", io.maxWait.inMs());
  return refuse("Failed to send entire TLS message.", io.log);
}

// Sends without waiting and keeps the remainder: of 5000 bytes with 3000 taken, 2000 stay for the
// next flush. False with m_sendWouldBlock set means only that something is left, while other
// errors end all writing.
bool TlsProtocol::flushWhatFits(TlsIo& io) {
  if (m_outRecords.isEmpty()) return true;
  uint32_t sent = 0;
  const bool isSent = io.endpoint.sendDataBuffer(m_outRecords, MaxWait::none(), sent, io.sp, io.log);
  // This must come before any return, or the peer would get the same bytes twice.
  m_outRecords.removeHead(sent);
  if (isSent || io.sp.m_sendWouldBlock) return isSent;
  m_outRecords.clear();
  m_writeFailed = true;
  return refuse("Failed to send TLS message.", io.log);
}

// Handshake messages, alerts and the like, which get some time in any case.
bool TlsProtocol::sendRecords(uint32_t contentType, const uint8_t* data, size_t length, TlsIo& io) {
  TlsIo patient = {io.endpoint, io.maxWait.atLeast(MaxWait::ms(3000)), io.sp, io.log};
  // The turn covers both protecting and sending. If two threads mixed here, records could leave in
  // another order than their sequence numbers.
  const TurnScope writing(m_writeTurn, io.maxWait, io.sp, io.log);
  if (!writing || !queueRecords(contentType, data, length, io)) return false;
  // An alert never waits. As the whole buffer is flushed, it takes the held records along, in
  // front of it.
  const bool waits = m_holdingFlight && contentType != kTlsAlert;
  return waits || flushRecords(patient);
}

bool TlsProtocol::sendHandshakeMessages(const DataBuffer& bytes, TlsIo& io) {
  const LogContextExitor scope(io.log, "sendHandshakeMessages");
  // Having nothing to send counts as a failure.
  return !bytes.isEmpty() && sendRecords(kTlsHandshake, bytes.getData(), bytes.getSize(), io);
}

bool TlsProtocol::sendChangeCipherSpec(TlsIo& io) {
  const LogContextExitor scope(io.log, "sendChangeCipherSpec");
  // The record is held so that it can leave together with Finished. It is protected as soon as it
  // is queued, so installing the new write keys before the flush doesn't touch it.
  holdFlight();
  const uint8_t one = 1;
  return sendRecords(kTlsChangeCipherSpec, &one, 1, io);
}

bool TlsProtocol::sendFinished(bool asClient, TlsIo& io) {
  const Ref<TlsFinished>& finished = asClient ? m_clientFinished : m_serverFinished;
  // The verify data must have been computed beforehand.
  if (!finished) return false;
  DataBuffer message;
  // The type fills the top byte and the length the other three: 12 bytes of verify data give 14 00
  // 00 0C.
  message.appendUint32_be(kTlsFinished << 24 | finished->m_verifyData.getSize());
  message.appendDb(finished->m_verifyData);
  // Finished closes the flight, so sendRecords now sends it with all that was held.
  m_holdingFlight = false;
  // The message joins the transcript too, because the Finished of the side that answers covers it.
  return m_handshakeMessages.appendDb(message) && sendHandshakeMessages(message, io);
}

}  // namespace tolvane

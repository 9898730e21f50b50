/*
 * Sends bytes, text and numbers over a connection. The public methods make a SendCall on the
 * selected member of the set and turn their argument into bytes, which SendCall::send passes to
 * the connection. Text is converted to the socket's charset first, and numbers are laid out in a
 * four-byte buffer. CheckWriteable stands apart: it sends nothing and only waits until the
 * connection could take data.
 */
#include "core/bytes/byte_order.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "http/socket/socket_call.h"
#include "text/cls_encode.h"

namespace tolvane {

// The connection is checked before the size, so without a connection that is the failure reported,
// even for empty data.
bool SendCall::send(std::string_view bytes, const char* tag) {
  if (!m_begun || !hasConnection()) return false;
  if (bytes.empty()) return fail(ClsSocket::kNothingToDo, "Size of data to send is zero.");
  // Logged before sending, so the session log also holds data whose sending then fails.
  keepInSessionLog(tag, bytes);
  log.LogDataUint32("numBytes", uint32_t(bytes.size()));
  progress.progressReset(int64_t(bytes.size()), log);
  return connection->sendBytesReportPartial(bytes.data(), uint32_t(bytes.size()), uint32_t(socket.m_sendPacketSize),
                                            socket.m_maxSendIdle, sp, log);
}

bool ClsSocket::SendBytes(const DataBuffer& data, ProgressEvent* events) {
  SendCall call(selected(), "SendBytes", events);
  return call.done(call.send(data.view(), "SendBytes"));
}

bool ClsSocket::SendBd(ClsBinData* data, uint32_t offset, uint32_t n, ProgressEvent* events) {
  SendCall call(selected(), "SendBd", events);
  DataBuffer bytes;
  if (!checkObjectArg(data, call.log) || !data->GetBinary(bytes)) return call.done(false);
  // min() keeps substr in range: an offset of 20 in 10 bytes becomes 10 and leaves nothing.
  std::string_view wanted = bytes.view().substr(std::min(offset, bytes.getSize()));
  // n = 0, or more than there is, means all the rest. Of 10 bytes with offset 4, n = 3 sends 3,
  // while n = 0 and n = 8 both send 6.
  if (n != 0 && n <= wanted.size()) wanted = wanted.substr(0, n);
  if (wanted.empty()) call.log.LogError("Nothing to send.");
  // Empty data still goes to send(), which refuses it and sets the failure reason.
  return call.done(call.send(wanted, "SendBytes"));
}

bool ClsSocket::SendBytesENC(const XString& encoded, const XString& encoding, ProgressEvent* events) {
  SendCall call(selected(), "SendBytesENC", events);
  DataBuffer bytes;
  if (!_clsEncode(encoding).decodeBinary(encoded, bytes, false, call.log))
    return call.done(call.fail(kNotDecoded, "Failed to decode input string."));
  return call.done(call.send(bytes.view(), "SendBytes"));
}

static bool sendText(SendCall& call, const XString& text, const XString& charset) {
  DataBuffer bytes;
  // Set before the conversion, so that the text goes into a buffer already marked.
  bytes.setSecureFlag(true);
  const Kept kept = text.getConverted(charset.getUtf8(), bytes);
  // Without a connection a failed conversion is passed over here, and send() then fails for want
  // of the connection before it looks at the bytes.
  if (!kept && call.hasConnection()) {
    call.setFailure(ClsSocket::kNotDecoded);
    return call.done(refuse(kept, charset.view(), call.log));
  }
  return call.done(call.send(bytes.view(), "SendString"));
}

bool ClsSocket::SendString(const XString& text, ProgressEvent* events) {
  SendCall call(selected(), "SendString", events);
  return sendText(call, text, call.socket.m_stringCharset);
}

bool ClsSocket::SendSb(ClsStringBuilder* text, ProgressEvent* events) {
  SendCall call(selected(), "SendSb", events);
  XString copy;
  copy.setSecureX(true);
  if (!checkObjectArg(text, call.log) || !text->GetAsString(copy)) return call.done(false);
  return sendText(call, copy, call.socket.m_stringCharset);
}

// ---- numbers ----

static bool sendNumber(SendCall& call, const char* tag, uint32_t value, int size, bool bigEndian) {
  uint8_t bytes[4];
  // Only the first size bytes are sent. Little-endian has the low bytes there already; for
  // big-endian the value is moved up first: 0x1234 with size 2 becomes 0x12340000, written as 12
  // 34 00 00, and 12 34 goes out.
  writeUint32(!bigEndian, bigEndian ? value << (32 - 8 * size) : value, bytes);
  return call.done(call.send({reinterpret_cast<const char*>(bytes), size_t(size)}, tag));
}

bool ClsSocket::SendByte(int32_t value, ProgressEvent* events) {
  SendCall call(selected(), "SendByte", events);
  // Just the low 8 bits are sent, so 258 goes out as 2 and -1 as FF.
  return sendNumber(call, "SendByte", uint32_t(value), 1, false);
}

bool ClsSocket::SendInt16(int32_t value, bool bigEndian, ProgressEvent* events) {
  SendCall call(selected(), "SendInt16", events);
  return sendNumber(call, "SendInt16", uint32_t(value), 2, bigEndian);
}

bool ClsSocket::SendInt32(int32_t value, bool bigEndian, ProgressEvent* events) {
  SendCall call(selected(), "SendInt32", events);
  return sendNumber(call, "SendInt32", uint32_t(value), 4, bigEndian);
}

// The property has always meant the opposite of its name here, on both sides.
bool ClsSocket::SendCount(int32_t count, ProgressEvent* events) {
  SendCall call(selected(), "SendCount", events);
  call.log.LogDataBool("BigEndian", call.socket.m_bigEndian);
  // With the property set, 5 goes out as 05 00 00 00, which ReceiveCount reads back as 5 under the
  // same setting.
  return sendNumber(call, "SendCount", uint32_t(count), 4, !call.socket.m_bigEndian);
}

// Gives -1 without a connection, otherwise the answer of waitWriteableSocket as it is.
int32_t ClsSocket::CheckWriteable(int32_t maxWaitMs, ProgressEvent* events) {
  SocketCall call(selected(), "CheckWriteable", events);
  call.quiet();
  if (!call.connection) return -1;
  return call.connection->getUnderlyingSocket()->waitWriteableSocket(MaxWait::ms(maxWaitMs), call.sp, call.log);
}

}  // namespace tolvane

/*
 * Receives bytes, text and numbers from a connection and polls it for data. A public method makes
 * a ReceiveCall on the selected member of the set, lets it do the work and ends with done(). The
 * receiving itself meets in receiveUpTo, which first takes what was read ahead and then receives
 * until a findEnd function says where the result ends. Bytes behind that end go back to the
 * connection's read-ahead buffer, the state that successive calls share. Bytes of a failed receive
 * go back there too, so a later call, even of another kind, starts with them.
 */
#include <algorithm>

#include "core/bytes/byte_order.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "core/classes/give_bytes.h"
#include "http/socket/socket_call.h"
#include "io/file_sys.h"
#include "platform/system.h"
#include "text/char_boundary.h"
#include "text/charset.h"
#include "text/cls_encode.h"
#include "text/encoding_convert.h"

namespace tolvane {

// ---- the ways to receive ----

// The names of pieces in the session log: all that was read ahead, a part of it, the last receive, one before it.
struct ReceiveCall::Tags {
  // receiveUpTo's callers fill this by position, so the order of the fields counts.
  const char *allWaiting, *someWaiting, *last, *more;
};

// Being npos, it also works as a length for substr, which then takes all the bytes.
static constexpr size_t kGoesOn = std::string_view::npos;

// Adds at least one byte to out or fails. The size asked for grows with what is there: with a
// packet size of 4096, 200000 bytes give 20000, and 1000000 give the ceiling of 65536.
bool ReceiveCall::receiveOnce(DataBuffer& out) {
  const uint32_t before = out.getSize();
  // The more has come, the more is probably still to come.
  const uint32_t size = std::max(uint32_t(std::max(socket.m_receivePacketSize, 1)), std::min(before / 10, 65536u));
  // A successful receive may bring no bytes, so it is repeated until out has grown.
  do {
    if (!connection->receiveBytes(out, size, socket.m_maxReadIdle, sp, log)) return false;
    // An SSH channel at its end brings no more bytes, and without this test the loop would not
    // end. It is reported like a closed connection, which receiveText looks for.
    if (out.getSize() == before && (sp.m_sshChannelEof || sp.m_sshChannelClosed)) {
      sp.m_connectionClosed = true;
      return false;
    }
  } while (out.getSize() == before);
  return true;
}

// findEnd tells how many of the bytes are the result, or kGoesOn. It gets all that has come, how much of it is not new,
// and whether it was only read ahead.
template <class FindEnd>
bool ReceiveCall::receiveUpTo(DataBuffer& out, const Tags& tags, FindEnd findEnd) {
  // out stays as it was on each failure up to the final append or swap, since the bytes are
  // gathered in received.
  if (!m_begun || !hasConnection()) return false;
  DataBuffer received;
  DataBufferView& waiting = *connection->getReadAheadBuffer();
  {
    // The view points into the buffer's own memory, so the lock is held until the taken bytes are
    // copied and marked as used.
    const CritSecExitor lock(&waiting);
    const std::string_view bytes(reinterpret_cast<const char*>(waiting.getViewData()), waiting.getViewSize());
    const size_t end = bytes.empty() ? kGoesOn : findEnd(bytes, 0, true);
    if (!bytes.empty()) {
      const std::string_view taken = bytes.substr(0, end);
      keepInSessionLog(taken.size() == bytes.size() ? tags.allWaiting : tags.someWaiting, taken);
      // The copy comes before addToViewIdx, so bytes that could not be copied are still waiting.
      if (!received.append(taken)) return fail(ClsSocket::kOtherFailure, "Out of memory for receive buffer.");
      waiting.addToViewIdx(uint32_t(taken.size()));
    }
    // Enough was read ahead, so the connection is not touched and the call cannot block.
    if (end != kGoesOn) return out.appendDb(received);
  }
  for (size_t end = kGoesOn; end == kGoesOn;) {
    const uint32_t before = received.getSize();
    if (!receiveOnce(received)) {
      sp.logSocketResults("socketErr", log);
      // This includes what was taken from the read-ahead buffer above, so a timeout halfway loses
      // nothing.
      if (!received.isEmpty()) giveBack(received);
      return false;
    }
    end = findEnd(received.view(), before, false);
    if (end != kGoesOn) {
      // The surplus must be copied back before setDataSize cuts it off.
      connection->pushBackReadAhead(received.getData() + end, received.getSize() - uint32_t(end));
      received.setDataSize(uint32_t(end));
    }
    // Only the new bytes are logged, as the earlier ones were logged when they came. The end can
    // lie before them, when a character is still incomplete, and min() then keeps substr in range.
    keepInSessionLog(end == kGoesOn ? tags.more : tags.last,
                     received.view().substr(std::min(before, received.getSize())));
  }
  return out.isEmpty() ? out.swapData(received) : out.appendDb(received);
}

// Whatever is there is the result: waiting bytes are returned at once, and only without them is
// there one receive.
bool ReceiveCall::receiveSome(DataBuffer& out) {
  return receiveUpTo(out, {"ReceiveBytes0", "ReceiveBytes0", "ReceiveBytes", "ReceiveBytes"},
                     [](std::string_view bytes, size_t, bool) { return bytes.size(); });
}

// Gives exactly n bytes. With n = 10, 4 bytes waiting and 9 more received, findEnd sees 13 and
// answers 10; 3 bytes go back for the next call.
bool ReceiveCall::receive(uint32_t n, DataBuffer& out) {
  if (n == 0) {
    log.LogError("The application requested 0 bytes.");
    // Nothing is received and out is left alone, yet this counts as success if the call could
    // begin.
    return m_begun;
  }
  if (n > UINT32_MAX - 1024) {
    log.LogDataUint32("numBytesRequested", n);
    return fail(ClsSocket::kOtherFailure, "Out of memory for receive buffer.");
  }
  progress.progressReset(n, log);
  return receiveUpTo(out, {"ReceiveN0", "ReceiveN1", "ReceiveN2", "ReceiveN3"},
                     [n](std::string_view bytes, size_t, bool) { return bytes.size() < n ? kGoesOn : n; });
}

// The result includes the byte searched for. Bytes already known were searched in an earlier
// round, so find starts behind them.
bool ReceiveCall::receiveUntil(uint8_t last, DataBuffer& out) {
  return receiveUpTo(out, {"ReceiveUntilByte0", "ReceiveUntilByte1", "ReceiveUntilByte3", "ReceiveUntilByte2"},
                     [last](std::string_view bytes, size_t known, bool) {
                       const size_t at = bytes.find(char(last), known);
                       return at == kGoesOn ? kGoesOn : at + 1;
                     });
}

// The comparison is made on bytes, so the match is first converted to the charset in which the
// text arrives. The result includes the match.
bool ReceiveCall::receiveUntil(const XString& match, XString& out) {
  DataBuffer wanted, bytes;
  if (match.isEmpty()) return fail(ClsSocket::kNothingToDo, "Match string is zero length.");
  if (!match.getConverted(socket.m_stringCharset.getUtf8(), wanted) || wanted.isEmpty()) {
    log.LogDataX("charset", socket.m_stringCharset);
    log.LogDataX("matchString", match);
    return fail(ClsSocket::kNothingToDo, "Match string is zero length after converting to charset.");
  }
  const uint32_t codePage = getCodePage();
  // In a multibyte charset the bytes of the match can turn up in the middle of a character. Such a
  // find is passed over, and the search goes on one byte further.
  const auto findMatch = [&](std::string_view text, size_t from) {
    const auto isInside = [&](size_t at) {
      return !beginsCharacter(codePage, reinterpret_cast<const uint8_t*>(text.data()), text.size(), at);
    };
    size_t at = text.find(wanted.view(), from);
    while (at != text.npos && isInside(at)) at = text.find(wanted.view(), at + 1);
    return at;
  };
  static constexpr const char* kTag = "ReceiveUntilMatch";
  return receiveUpTo(bytes, {kTag, kTag, kTag, kTag},
                     [&](std::string_view text, size_t known, bool) {
                       // A match can begin in one receive and end in the next, so the search steps
                       // back by its length. For CR LF with 10 known bytes, the last of them CR,
                       // it starts at 8, finds the match at 9 and ends the result at 11.
                       const size_t at = findMatch(text, known - std::min<size_t>(known, wanted.getSize()));
                       return at == kGoesOn ? kGoesOn : at + wanted.getSize();
                     }) &&
         setText(bytes, out);
}

uint32_t ReceiveCall::getCodePage() const {
  _qxCharset charset;
  charset.setByName(socket.m_stringCharset.getUtf8());
  return uint32_t(charset.getCodePage());
}

// A character that has come in part waits for the rest of it.
bool ReceiveCall::receiveText(uint32_t maxBytes, XString& out) {
  // maxBytes 0 means no limit. The result ends at a character's end where it can, and the bytes of
  // a cut character wait for the next call.
  const uint32_t codePage = getCodePage();
  const bool shifts = maxBytes != 0 && hasShifts(codePage);
  if (shifts) maxBytes = std::max(maxBytes, 9u);  // room for a shift and a character
  // One receive adds to what was read ahead, if it need not wait.
  const bool hasMore = maxBytes != 0 && m_begun && connection && connection->pollDataAvailable(sp, log);
  // The poll may leave results of its own in sp, which must not pass for those of the receive, as
  // m_connectionClosed is read below.
  sp.clearResults();
  const auto findEnd = [&](std::string_view bytes, size_t, bool readAhead) {
    if (hasMore && readAhead && bytes.size() < maxBytes) return kGoesOn;
    const size_t n = maxBytes == 0 ? bytes.size() : std::min<size_t>(bytes.size(), maxBytes);
    // In UTF-8 with maxBytes 4, three letters and the first byte of a two-byte character give 3,
    // and that byte stays behind.
    const size_t whole = sizeOfWholeCharacters(codePage, reinterpret_cast<const uint8_t*>(bytes.data()), n);
    const size_t shift = shifts ? sizeOfShift(codePage, bytes) : 0;  // which is no character
    // Without a whole character it waits for more, unless the limit is reached, when more bytes
    // could not help.
    if (whole > shift || n != maxBytes) return whole > shift ? whole : kGoesOn;
    // The limit is smaller than one character, so the character is cut. After a shift the cut
    // falls between units: for n = 10, a shift of 3 and a unit of 2, 7 % 2 leaves 1 and the result
    // is 9.
    return shift == 0 ? n : n - (n - shift) % shiftedUnit(codePage);
  };
  DataBuffer bytes;
  const bool received =
      maxBytes == 0
          ? receiveUpTo(bytes, {"ReceiveString0", "ReceiveString0", "ReceiveString1", "ReceiveString1"}, findEnd)
          : receiveUpTo(bytes, {"ReceiveMaxN0", "ReceiveMaxN1", "ReceiveMaxN2", "ReceiveMaxN2"}, findEnd);
  // A shift that goes on behind the cut is needed there, too.
  if (received && shifts && sizeOfWholeCharacters(codePage, bytes.getData(), bytes.getSize()) == 0) {
    // The waiting bytes are taken out and given back after the shift, so that the shift comes
    // before them.
    DataBuffer rest;
    connection->takeReadAhead(rest);
    connection->pushBackReadAhead(bytes.getData(), uint32_t(sizeOfShift(codePage, bytes.view())));
    giveBack(rest);
  }
  // What is left when the peer has gone is all that there will ever be.
  if (!received && sp.m_connectionClosed && connection) connection->takeReadAhead(bytes);
  // On failure receiveUpTo has put the bytes back, so they are fetched from there. A call that
  // ends with the peer's close still succeeds if there was some text.
  return (received || !bytes.isEmpty()) && setText(bytes, out);
}

// Returns true even if the conversion gives no text, because the bytes have been received; the log
// tells of it.
bool ReceiveCall::setText(DataBuffer& bytes, XString& out) {
  const uint32_t n = bytes.getSize();
  out.setFromDbCharset(socket.m_stringCharset.getUtf8(), bytes, &log).anyway();
  if (n > 1 && out.isEmpty()) {
    log.LogError("Did not receive text in the expected character encoding.");
    log.LogDataX("charEncoding", socket.m_stringCharset);
  }
  return true;
}

// receive gives exactly size bytes or fails, so p can be read without another check. The value
// goes to m_receivedInt: the byte FF becomes 255 if unsigned and -1 if not. With 4 bytes
// isUnsigned has no effect.
bool ReceiveCall::receiveNumber(uint32_t size, bool bigEndian, bool isUnsigned) {
  DataBuffer bytes;
  if (!receive(size, bytes)) return refuse("Failed to receive bytes.", log);
  const uint8_t* const p = bytes.getData();
  if (size == 1) {
    socket.m_receivedInt = isUnsigned ? *p : int8_t(*p);
  } else if (size == 2) {
    const uint16_t value = readUint16(!bigEndian, p);
    socket.m_receivedInt = isUnsigned ? value : int16_t(value);
  } else {
    socket.m_receivedInt = int32_t(readUint32(!bigEndian, p));
  }
  return true;
}

// The return value tells whether looking worked, and available whether there are bytes. Bytes read
// ahead count first, since the poll need not show them.
bool ReceiveCall::lookForData(bool& available) {
  if (!m_begun || !hasConnection()) return false;
  available = connection->getReadAheadBuffer()->getViewSize() != 0;
  if (available || !connection->pollDataAvailable(sp, log)) return !sp.hasNonTimeoutError();
  DataBuffer bytes;  // the news may be that the peer has closed
  // Reads without waiting, because a close also makes a connection readable. A mere timeout means
  // that no usable bytes have come yet, which is no error.
  const bool received = connection->receiveBytes(bytes, 4096, MaxWait::none(), sp, log) || sp.isTimeoutOnly();
  // The bytes were read only to look at them, so they go back for the next receive.
  giveBack(bytes);
  available = !bytes.isEmpty();
  return received;
}

// ---- bytes ----

bool ClsSocket::ReceiveBytes(DataBuffer& out, ProgressEvent* events) {
  ReceiveCall call(selected(), "ReceiveBytes", events);
  return call.done(call.receiveSome(out));
}

bool ClsSocket::ReceiveBd(ClsBinData* out, ProgressEvent* events) {
  ReceiveCall call(selected(), "ReceiveBd", events);
  DataBuffer bytes;
  // The argument is checked before receiving, so a null object costs no data.
  return call.done(checkObjectArg(out, call.log) && call.receiveSome(bytes) && giveBytes(bytes, *out));
}

bool ClsSocket::ReceiveBytesENC(const XString& encoding, XString& out, ProgressEvent* events) {
  ReceiveCall call(selected(), "ReceiveBytesENC", events);
  DataBuffer bytes;
  return call.done(call.receiveSome(bytes) && _clsEncode(encoding).encodeBinary(bytes, out, false, call.log));
}

bool ClsSocket::ReceiveBytesToFile(const XString& path, ProgressEvent* events) {
  ReceiveCall call(selected(), "ReceiveBytesToFile", events);
  DataBuffer bytes;
  if (!call.receiveSome(bytes)) return call.done(false);
  if (FileSys::appendFileX(path, bytes.getData(), bytes.getSize(), &call.log)) return call.done(true);
  // The data is not lost if the file cannot be written: the next receive gets it again.
  call.giveBack(bytes);
  return call.done(call.fail(kOtherFailure, "Failed to write what was received."));
}

bool ClsSocket::ReceiveBytesN(uint32_t n, DataBuffer& out, ProgressEvent* events) {
  ReceiveCall call(selected(), "ReceiveBytesN", events);
  return call.done(call.receive(n, out));
}

bool ClsSocket::ReceiveBdN(uint32_t n, ClsBinData* out, ProgressEvent* events) {
  ReceiveCall call(selected(), "ReceiveBdN", events);
  DataBuffer bytes;
  return call.done(checkObjectArg(out, call.log) && call.receive(n, bytes) && giveBytes(bytes, *out));
}

bool ClsSocket::ReceiveNBytesENC(uint32_t n, const XString& encoding, XString& out, ProgressEvent* events) {
  ReceiveCall call(selected(), "ReceiveNBytesENC", events);
  DataBuffer bytes;
  return call.done(call.receive(n, bytes) && _clsEncode(encoding).encodeBinary(bytes, out, false, call.log));
}

// Values outside a byte go to the nearest end: 300 becomes 255 and -1 becomes 0.
static uint8_t toByte(int32_t value) { return uint8_t(std::clamp(value, 0, 255)); }

bool ClsSocket::ReceiveUntilByte(int32_t last, DataBuffer& out, ProgressEvent* events) {
  ReceiveCall call(selected(), "ReceiveUntilByte", events);
  return call.done(call.receiveUntil(toByte(last), out));
}

bool ClsSocket::ReceiveUntilByteBd(int32_t last, ClsBinData* out, ProgressEvent* events) {
  ReceiveCall call(selected(), "ReceiveUntilByteBd", events);
  DataBuffer bytes;
  return call.done(checkObjectArg(out, call.log) && call.receiveUntil(toByte(last), bytes) && giveBytes(bytes, *out));
}

// ---- text ----

bool ClsSocket::ReceiveString(XString& out, ProgressEvent* events) {
  ReceiveCall call(selected(), "ReceiveString", events);
  return call.done(call.receiveText(0, out));
}

bool ClsSocket::ReceiveSb(ClsStringBuilder* out, ProgressEvent* events) {
  ReceiveCall call(selected(), "ReceiveSb", events);
  XString text;
  return call.done(checkObjectArg(out, call.log) && call.receiveText(0, text) && out->Append(text));
}

bool ClsSocket::ReceiveStringMaxN(int32_t maxBytes, XString& out, ProgressEvent* events) {
  ReceiveCall call(selected(), "ReceiveStringMaxN", events);
  call.log.LogDataLong("maxBytes", maxBytes);
  // Refused here because receiveText takes 0 for no limit.
  if (maxBytes == 0) return call.done(call.fail(kNothingToDo, "maxBytes is 0"));
  return call.done(call.receiveText(uint32_t(maxBytes), out));
}

bool ClsSocket::ReceiveStringUntilByte(int32_t last, XString& out, ProgressEvent* events) {
  ReceiveCall call(selected(), "ReceiveStringUntilByte", events);
  DataBuffer bytes;
  if (!call.receiveUntil(toByte(last), bytes)) return call.done(false);
  // The last byte is the one searched for. It is dropped before the conversion, whereas
  // ReceiveUntilMatch keeps its match in the text.
  bytes.shorten(1);
  return call.done(call.setText(bytes, out));
}

bool ClsSocket::ReceiveToCRLF(XString& out, ProgressEvent* events) {
  ReceiveCall call(selected(), "ReceiveToCRLF", events);
  return call.done(call.receiveUntil(XString("\r\n"), out));
}

bool ClsSocket::ReceiveUntilMatch(const XString& match, XString& out, ProgressEvent* events) {
  ReceiveCall call(selected(), "ReceiveUntilMatch", events);
  return call.done(call.receiveUntil(match, out));
}

// ---- numbers ----

bool ClsSocket::ReceiveByte(bool isUnsigned, ProgressEvent* events) {
  ReceiveCall call(selected(), "ReceiveByte", events);
  return call.done(call.receiveNumber(1, false, isUnsigned));
}

bool ClsSocket::ReceiveInt16(bool bigEndian, bool isUnsigned, ProgressEvent* events) {
  ReceiveCall call(selected(), "ReceiveInt16", events);
  return call.done(call.receiveNumber(2, bigEndian, isUnsigned));
}

bool ClsSocket::ReceiveInt32(bool bigEndian, ProgressEvent* events) {
  ReceiveCall call(selected(), "ReceiveInt32", events);
  return call.done(call.receiveNumber(4, bigEndian, false));
}

// As SendCount, it takes BigEndian for its opposite.
int32_t ClsSocket::ReceiveCount(ProgressEvent* events) {
  ReceiveCall call(selected(), "ReceiveCount", events);
  DataBuffer bytes;
  // The first argument of readUint32 asks for little-endian, so with m_bigEndian set the bytes 05
  // 00 00 00 give 5. A result of -1 stands for failure.
  const int32_t count = call.receive(4, bytes) ? int32_t(readUint32(call.socket.m_bigEndian, bytes.getData())) : -1;
  call.done(count != -1);
  return count;
}

// ---- looking ----

bool ClsSocket::PollDataAvailable(ProgressEvent* events) {
  ReceiveCall call(selected(), "PollDataAvailable", events);
  bool available = false;
  // The outcome of looking goes to done() alone, so a false return can mean no data or an error.
  call.done(call.lookForData(available));
  return available;
}

}  // namespace tolvane

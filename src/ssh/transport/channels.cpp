/*
 * Keeps the table of channels and translates between their records and the channel messages of
 * SSH. open() enters a record and asks the server; handle() finds the record for each incoming
 * message and updates its state, data and windows, which others then read. Outgoing messages leave
 * through SshEngine::send. A channel's record outlives its release until the server has refused or
 * closed it, because messages may still be on their way.
 */
#include "ssh/transport/channels.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "crypto/keys/ssh_wire.h"
#include "ssh/transport/engine.h"
#include "text/host_name.h"

namespace tolvane {
namespace {

// These bound the text of a refusal that is kept and the data in one message; the last is the
// reason code with which we turn down channels that the server wants to open.
constexpr uint32_t kMaxServerText = 65536, kLargestPacket = 32768, kProhibited = 1;

// Maps the names that SSH uses, without "SIG", to the usual numbers. TERM gives 15, which
// takeRequest turns into 143 as a shell would; an unknown name gives 127 and so 255.
uint32_t signalNumber(std::string_view name) {
  static constexpr struct {
    std::string_view name;
    uint32_t number;
  } signals[] = {{"HUP", 1},   {"INT", 2},   {"QUIT", 3},  {"ILL", 4},   {"ABRT", 6},  {"FPE", 8},  {"KILL", 9},
                 {"USR1", 10}, {"SEGV", 11}, {"USR2", 12}, {"PIPE", 13}, {"ALRM", 14}, {"TERM", 15}};
  for (const auto& signal : signals)
    if (signal.name == name) return signal.number;
  return 127;
}

}  // namespace

// --- From us --------------------------------------------------------------------------------------------------------

SshChannel& SshChannels::open(std::unique_ptr<SshChannel> opened) {
  // The reference is taken before the pointer moves into the map; the record itself stays where it
  // is, so the reference remains good until the channel is erased.
  SshChannel& channel = *opened;
  // Counting up before use makes 1 the first number when the count starts at 0. handle() relies on
  // this when it takes 0 for a channel that was never opened.
  channel.number = ++m_lastNumber;
  channel.windowLeft = channel.window;
  m_channels[channel.number] = std::move(opened);
  DataBuffer message;
  message.appendChar(kSshChannelOpen);
  sshPutString(channel.type.view(), message);
  for (const uint32_t value : {channel.number, channel.window, channel.maxPacket}) message.appendUint32_be(value);
  // Only this type has further fields: the target and the origin of the connection. Other types
  // end with the packet size.
  if (channel.type.equals("direct-tcpip")) {
    sshPutString(sentHostName(withoutBrackets(channel.host.view())), message);
    message.appendUint32_be(channel.port);
    sshPutString(channel.originHost.view(), message);
    message.appendUint32_be(channel.originPort);
  }
  m_engine.send(message.view());
  return channel;
}

SshChannel* SshChannels::find(uint32_t number) {
  const auto found = m_channels.find(number);
  // A released channel is hidden from callers here, while handle() looks into the map itself and
  // still finds it.
  return found == m_channels.end() || found->second->isReleased ? nullptr : found->second.get();
}

// The record stays as long as the server may speak of the channel.
void SshChannels::release(uint32_t number) {
  SshChannel* channel = find(number);
  if (!channel) return;
  // After a refusal, or once both sides have closed, the server has nothing more to say about the
  // number, and the record can go at once.
  if (channel->isRefused || (channel->sentClose && channel->receivedClose)) {
    m_channels.erase(number);
    return;
  }
  channel->isReleased = true;
  // While the channel is opening, the server's number for it is still unknown. handle() sends the
  // close when the confirmation arrives.
  if (!channel->isOpening) sendClose(*channel);
  channel->data.clearWithDeallocate();
  channel->extended.clearWithDeallocate();
}

void SshChannels::sendShort(uint8_t type, uint32_t serverNumber) {
  DataBuffer message;
  message.appendChar(type);
  message.appendUint32_be(serverNumber);
  m_engine.send(message.view());
}

size_t SshChannels::request(SshChannel& channel, std::string_view name, std::string_view payload, bool wantReply) {
  DataBuffer message;
  message.appendChar(kSshChannelRequest);
  message.appendUint32_be(channel.serverNumber);
  sshPutString(name, message);
  message.appendChar(wantReply);
  message.append(payload);
  m_engine.send(message.view());
  // Gives the index that the answer will have in `answers`: the first two requests that want one
  // get 0 and 1. The 0 for a request without an answer is no index.
  return wantReply ? channel.numRequests++ : 0;
}

size_t SshChannels::sendData(SshChannel& channel, const void* data, size_t n, size_t maxPacket) {
  if (maxPacket == 0 || maxPacket > kLargestPacket) maxPacket = kLargestPacket;
  // Takes the smallest limit, so the caller must go on with the rest. Of 100000 bytes, with a
  // server window of 50000 and packets of 32768, the first call sends 32768, the next 17232, and
  // then 0 go out until the window grows.
  const size_t size = std::min<uint64_t>({n, channel.serverWindow, channel.serverMaxPacket, maxPacket});
  if (size == 0) return 0;
  DataBuffer message;
  // The 9 bytes are the type, the channel number of 4 and the length of 4 before the data.
  message.ensureBuffer(size + 9);
  message.appendChar(kSshChannelData);
  message.appendUint32_be(channel.serverNumber);
  sshPutString({static_cast<const char*>(data), size}, message);
  channel.serverWindow -= size;
  m_engine.send(message.view());
  return size;
}

void SshChannels::sendEof(SshChannel& channel) {
  // Nothing may follow a close, so after one the end of data is merely noted.
  if (!channel.sentEof && !channel.sentClose) sendShort(kSshChannelEof, channel.serverNumber);
  channel.sentEof = true;
}

void SshChannels::sendClose(SshChannel& channel) {
  // Both release() and the server's close lead here, in either order; the flag keeps the message
  // from going out twice.
  if (!channel.sentClose) sendShort(kSshChannelClose, channel.serverNumber);
  channel.sentClose = true;
}

void SshChannels::giveWindowBack(SshChannel& channel) {
  // For a bounded channel, unread data counts as window not yet given back, which slows the server
  // down to the pace of the reader.
  const int64_t kept = channel.windowLeft + (channel.isBounded ? channel.data.getSize() : 0);
  // Waiting until half is used saves a message for each small packet. With a window of 2097152 and
  // 1000000 left, the server gets 1097152 more; with 500000 unread in a bounded channel, 1500000
  // count as kept and nothing is sent.
  if (kept > channel.window / 2 || channel.receivedEof || channel.receivedClose || channel.isOpening) return;
  DataBuffer message;
  message.appendChar(kSshChannelWindow);
  message.appendUint32_be(channel.serverNumber);
  message.appendUint32_be(uint32_t(channel.window - kept));
  channel.windowLeft += channel.window - kept;
  m_engine.send(message.view());
}

// --- From the server ------------------------------------------------------------------------------------------------

bool SshChannels::handle(std::string_view message, LogBase& log) {
  // The message must have at least its type byte; SshEngine::nextMessage refuses empty ones.
  const uint8_t type = uint8_t(message[0]);
  SshFields fields(message.substr(1));
  if (type == kSshGlobalRequest) {
    fields.string();
    const uint8_t refusal = kSshRequestFailure;
    // The name does not matter, as no global request is served, but a server that wants an answer
    // must get one, since answers are matched by their order.
    if (fields.flag()) m_engine.send({reinterpret_cast<const char*>(&refusal), 1});
    return fields.ok();
  }
  if (type == kSshRequestSuccess || type == kSshRequestFailure) return true;  // we ask for nothing
  if (type == kSshChannelOpen) {                                              // nothing here could serve it
    fields.string();
    const uint32_t serverNumber = fields.number();
    DataBuffer refusal;
    refusal.appendChar(kSshChannelOpenFailure);
    refusal.appendUint32_be(serverNumber);
    refusal.appendUint32_be(kProhibited);
    // The two empty strings are the description and its language, which the message must contain.
    sshPutString({}, refusal);
    sshPutString({}, refusal);
    m_engine.send(refusal.view());
    return fields.ok();
  }
  if (type < kSshChannelOpen || type > kSshChannelFailure) {
    m_engine.rejectMessage();
    return true;
  }
  const uint32_t number = fields.number();
  // Numbers are given out in sequence, so one above the last was never ours, and that breaks the
  // rules. A lower one that is missing from the table belongs to a finished channel and is
  // harmless.
  if (!fields.ok() || number == 0 || number > m_lastNumber)
    return refuse("The server sent a message for a channel that was never opened.", log);
  const auto found = m_channels.find(number);
  if (found == m_channels.end()) return true;  // it was closed
  SshChannel& channel = *found->second;
  ++channel.numMessages;
  if (!handleForChannel(type, channel, fields.rest(), log)) return false;
  if (!channel.isReleased) return true;
  // For a channel released while opening, this is the first moment at which the server's number is
  // known. For the others sendClose has already done its work and does nothing.
  if (!channel.isOpening && !channel.isRefused) sendClose(channel);
  // Must be the last step, because erasing the record ends the life of `channel`.
  if (channel.isRefused || channel.receivedClose) m_channels.erase(found);
  return true;
}

bool SshChannels::handleForChannel(uint8_t type, SshChannel& channel, std::string_view rest, LogBase& log) {
  SshFields fields(rest);
  // The two sides must agree: an opening channel accepts nothing but the answer to its opening,
  // and an open one accepts no second answer.
  if (channel.isOpening != (type == kSshChannelOpened || type == kSshChannelOpenFailure))
    return refuse("The server sent a message that the state of the channel does not allow.", log);
  switch (type) {
    case kSshChannelOpened:
      channel.isOpening = false;
      channel.serverNumber = fields.number();
      channel.serverWindow = channel.initialServerWindow = fields.number();
      channel.serverMaxPacket = fields.number();
      break;
    case kSshChannelOpenFailure:
      channel.isOpening = false;
      channel.isRefused = true;
      channel.refusalCode = fields.number();
      channel.refusalReason.setString(fields.string().substr(0, kMaxServerText));
      break;
    case kSshChannelWindow:
      // The sum is formed in 64 bits and capped at the largest window SSH allows: 4294967000 plus
      // 1000 becomes 4294967295 instead of wrapping to a small number.
      channel.serverWindow = std::min<uint64_t>(channel.serverWindow + fields.number(), UINT32_MAX);
      channel.hasNews = true;
      return fields.ok() || refuse("The server sent a malformed message for a channel.", log);
    case kSshChannelData:
      if (!takeData(channel, fields.string(), false, log)) return false;
      break;
    case kSshChannelExtended:
      fields.number();  // the kind, of which there is one
      if (!takeData(channel, fields.string(), true, log)) return false;
      break;
    case kSshChannelEof:
      channel.receivedEof = true;
      break;
    case kSshChannelClose:
      channel.receivedClose = true;
      // A close has to be answered with a close, unless ours went out first.
      sendClose(channel);
      break;
    case kSshChannelRequest:
      // Gets the unread `rest`, because it reads the fields for itself; what it finds there does
      // not affect the check at the end.
      takeRequest(channel, rest);
      break;
    case kSshChannelSuccess:
    case kSshChannelFailure:
      // Answers nobody asked for are dropped, so that the indexes from request() keep pointing at
      // the right ones.
      if (channel.answers.size() < channel.numRequests) channel.answers.push_back(type == kSshChannelSuccess);
      break;
  }
  channel.hasNews = true;
  return fields.ok() || refuse("The server sent a malformed message for a channel.", log);
}

bool SshChannels::takeData(SshChannel& channel, std::string_view data, bool isExtended, LogBase& log) {
  // Counts before anything is dropped, since the server has used up its window for released
  // channels and cut-off data as well.
  channel.windowLeft -= int64_t(data.size());
  // The count is signed so that it can fall below zero. An overrun of up to one more whole window
  // is tolerated: with 2097152, the refusal comes below -2097152.
  if (channel.windowLeft < -int64_t{channel.window})
    return refuse("The server sent more data than the channel's window allows.", log);
  if (channel.isReleased) return true;
  const bool isApart = isExtended && !channel.mergeExtended;
  // What exceeds maxExtended is cut off without an error: with 65000 of 65536 bytes kept, only 536
  // more get in. The inner min keeps the unsigned subtraction from wrapping when the buffer is
  // already larger than the limit.
  if (isApart) data = data.substr(0, channel.maxExtended - std::min(channel.maxExtended, channel.extended.getSize()));
  DataBuffer& to = isApart ? channel.extended : channel.data;
  // Fresh memory costs more than all the rest, so the block seldom grows. Whoever took the last one will probably wait
  // for about as much again.
  if (data.size() > to.getCapacity() - to.getSize())
    to.ensureBuffer(
        std::max<uint64_t>({to.getSize() + data.size(), 2ull * to.getCapacity(), channel.lastSize * 5 / 4}));
  if (!to.append(data)) return refuse("Out of memory for the data of a channel.", log);
  // Remembered for the next fresh block: after 1000000 bytes, that block gets room for at least
  // 1250000.
  channel.lastSize = to.getSize();
  return true;
}

void SshChannels::takeRequest(SshChannel& channel, std::string_view rest) {
  SshFields fields(rest);
  const std::string_view name = fields.string();
  const bool wantsReply = fields.flag();
  if (name == "exit-status") {
    channel.exitStatus = fields.number();
    // The status counts only if the number was complete; a truncated message leaves the flag
    // false.
    channel.hasExitStatus = fields.ok();
  } else if (name == "exit-signal") {
    channel.exitStatus = 128 + signalNumber(fields.string());
    channel.hasExitStatus = fields.ok();
  }
  // No request of the server is carried out, so one that wants an answer gets a failure.
  if (wantsReply) sendShort(kSshChannelFailure, channel.serverNumber);
}

}  // namespace tolvane

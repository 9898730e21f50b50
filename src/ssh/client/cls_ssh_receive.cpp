// Ssh: waiting for channels, and taking what has come for them.
#include <algorithm>

#include "core/call/waiting_frame.h"
#include "core/classes/cls_string_array.h"
#include "core/log/refuse.h"
#include "core/string/finder.h"
#include "crypto/keys/ssh_wire.h"
#include "io/output.h"
#include "platform/system.h"
#include "ssh/client/cls_ssh.h"
#include "ssh/client/terminal_text.h"

namespace tolvane {

static bool hasEnded(const SshChannel& channel) { return channel.receivedEof || channel.receivedClose; }

// --- The list -------------------------------------------------------------------------------------------------------

ClsSsh::Channel* ClsSsh::find(int32_t number) {
  const auto found = m_channels.find(uint32_t(number));
  return found == m_channels.end() ? nullptr : &found->second;
}

bool ClsSsh::isInList(int32_t number, const char* otherwise, LogBase& log) {
  if (find(number)) return true;
  return refuse(otherwise, "channel", number, log);
}

uint64_t ClsSsh::numArrived(const SshChannel& channel, const Channel& own) {
  return own.numTaken + channel.data.getSize() + channel.extended.getSize();
}

// A command that never ran or whose end nobody told has not succeeded.
ClsSsh::End ClsSsh::endOf(const SshChannel& channel) {
  const bool isRefused = channel.answers.size() == 1 && !channel.answers[0];
  const int32_t otherwise = channel.receivedClose || isRefused || !m_isLive ? kNoExitStatus : 0;
  return {channel.receivedEof, channel.receivedClose, channel.hasExitStatus,
          channel.hasExitStatus ? int32_t(channel.exitStatus) : otherwise};
}

void ClsSsh::leave(int32_t number) {
  constexpr size_t kMaxEnded = 10000;
  m_transport->withChannel(uint32_t(number), [&](SshChannel& channel) { m_ended[channel.number] = endOf(channel); });
  if (m_ended.size() > kMaxEnded) m_ended.erase(m_ended.begin());
  m_transport->releaseChannel(uint32_t(number));
  m_channels.erase(uint32_t(number));
}

void ClsSsh::dropChannel(int32_t number) {
  const CritSecExitor lock(this);
  if (find(number)) m_transport->releaseChannel(uint32_t(number));
  m_channels.erase(uint32_t(number));
  m_ended.erase(uint32_t(number));
  m_quickCommands.erase(uint32_t(number));
}

// A command that nobody listens to any more ends as when its terminal is closed.
void ClsSsh::endCommand(int32_t number, LogBase& log) {
  bool isRunning = false;
  m_transport->withChannel(uint32_t(number), [&](SshChannel& channel) {
    isRunning = !channel.hasExitStatus && !channel.receivedClose && channel.numRequests != 0;
  });
  if (!isRunning) return;
  DataBuffer payload;
  SshReadParams params;
  SocketParams sp;
  sshPutString("HUP", payload);
  m_transport->sendChannelRequest(uint32_t(number), "signal", payload.view(), false, params, sp, log);
  m_transport->sendChannelClose(uint32_t(number), sp, log);
}

void ClsSsh::ChannelRelease(int32_t channel) {
  MethodFrame frame(*this, "ChannelRelease");
  frame.quiet();
  frame.log.LogDataLong("channel", channel);
  frame.log.LogDataBool("channelFound", find(channel) != nullptr);
  if (m_isLive && find(channel)) endCommand(channel, frame.log);
  dropChannel(channel);
}

// --- Waiting --------------------------------------------------------------------------------------------------------

bool ClsSsh::waitFor(int32_t number, const Condition& condition, Limits limits, SocketParams& sp, LogBase& log) {
  if (!m_transport) return refuse("Must first connect to the SSH server.", log);
  if (!isInList(number, "Channel is no longer open.", log)) return false;
  const Ref<SshTransport> transport = m_transport;
  SshReadParams params;
  params.m_idleTimeout = limits.silence;
  params.m_readTimeout = limits.total;
  bool isGone = false;
  const auto isDone = [&](SshChannel& channel) {
    Channel* const own = m_transport.get() == transport.get() ? find(number) : nullptr;
    isGone = !own;
    return isGone || condition(channel, *own);
  };
  const bool holds = transport->waitForChannel(uint32_t(number), isDone, params, sp, log);
  if (holds && !isGone) return true;
  if (params.m_disconnected) {
    lose(transport.get(), log);
  } else if (isGone || params.m_channelGone) {
    log.LogError("Channel no longer exists.");
  } else if (sp.isTimeoutOnly()) {
    log.LogError("Timeout.");
  }
  return false;
}

int32_t ClsSsh::waitForAny(const Condition& condition, int32_t maxWaitMs, SocketParams& sp, LogBase& log) {
  const Ref<SshTransport> transport = m_transport;
  SshReadParams params;
  params.m_idleTimeout = params.m_readTimeout = MaxWait::ms(maxWaitMs);
  int32_t number = -1;
  const auto isDone = [&](SshChannel& channel) {
    Channel* const own = m_transport.get() == transport.get() ? find(int32_t(channel.number)) : nullptr;
    if (!own || !condition(channel, *own)) return false;
    number = int32_t(channel.number);
    return true;
  };
  LogNull quiet;
  if (transport->waitForChannel(kNoSshChannel, isDone, params, sp, quiet)) return number;
  if (sp.isTimeoutOnly()) {
    log.LogInfo("Timeout.");
    return -1;
  }
  if (params.m_disconnected) lose(transport.get(), log);
  log.LogError(sp.m_aborted ? "Aborted by application." : "Error.");
  return -2;
}

int32_t ClsSsh::WaitForChannelMessage(int32_t maxWaitMs, ProgressEvent* events) {
  WaitingFrame frame(*this, "WaitForChannelMessage", events);
  const auto hasNews = [](SshChannel& channel, Channel& own) {
    const uint64_t numArrivedNow = numArrived(channel, own);
    const int flags = channel.receivedEof | channel.receivedClose << 1 | channel.hasExitStatus << 2;
    const bool isNew = numArrivedNow > std::max(own.numTold, own.numRead) || flags != own.flagsTold;
    own.numTold = numArrivedNow;
    own.flagsTold = flags;
    return isNew;
  };
  if (m_channels.empty()) {
    frame.log.LogError(m_transport ? "There is no open channel." : "Must first connect to the SSH server.");
    return -2;
  }
  const int32_t number = waitForAny(hasNews, maxWaitMs, frame.sp, frame.log);
  frame.done(number >= 0);
  return number;
}

// --- Reading --------------------------------------------------------------------------------------------------------

// What came while somebody waited for another channel counts as well, once.
bool ClsSsh::readMore(int32_t number, Limits limits, uint64_t& numCame, SocketParams& sp, LogBase& log) {
  numCame = 0;
  if (isEnded(number)) return true;
  const auto hasMore = [&](SshChannel& channel, Channel& own) {
    const uint64_t arrived = numArrived(channel, own);
    numCame = arrived - own.numRead;
    own.numRead = arrived;
    return numCame != 0 || hasEnded(channel);
  };
  return waitFor(number, hasMore, limits, sp, log);
}

int32_t ClsSsh::channelRead(int32_t number, SocketParams& sp, LogBase& log) {
  const LendableLock lendable(*this);
  const CritSecExitor lock(this);
  uint64_t numCame;
  return readMore(number, limits(), numCame, sp, log) ? int32_t(std::min<uint64_t>(numCame, INT32_MAX)) : -1;
}

int32_t ClsSsh::ChannelRead(int32_t channel, ProgressEvent* events) {
  WaitingFrame frame(*this, "ChannelRead", events);
  const int32_t numCame = channelRead(channel, frame.sp, frame.log);
  frame.done(numCame >= 0);
  return numCame;
}

int32_t ClsSsh::readAndPoll(int32_t number, int32_t pollMs, int32_t maxBytes, SocketParams& sp, LogBase& log) {
  const Deadline end(limits().total);
  uint64_t total = 0, numCame = 0;
  do {
    if (end.isOver()) {
      log.LogError("readTimeoutMs exceeded.");
      break;
    }
    const Limits once{MaxWait::ms(pollMs).atMost(end.left()), MaxWait::hours()};
    if (!readMore(number, once, numCame, sp, log)) {
      if (sp.m_aborted) return -2;
      if (total == 0) return sp.isTimeoutOnly() ? -2 : -1;
      break;
    }
    total += numCame;
  } while (numCame != 0 && (maxBytes <= 0 || total < uint64_t(maxBytes)));
  return int32_t(std::min<uint64_t>(total, INT32_MAX));
}

int32_t ClsSsh::ChannelReadAndPoll(int32_t channel, int32_t pollMs, ProgressEvent* events) {
  WaitingFrame frame(*this, "ChannelReadAndPoll", events);
  const int32_t numCame = readAndPoll(channel, pollMs, 0, frame.sp, frame.log);
  frame.done(numCame >= 0);
  return numCame;
}

int32_t ClsSsh::ChannelReadAndPoll2(int32_t channel, int32_t pollMs, int32_t maxBytes, ProgressEvent* events) {
  WaitingFrame frame(*this, "ChannelReadAndPoll2", events);
  const int32_t numCame = readAndPoll(channel, pollMs, maxBytes, frame.sp, frame.log);
  frame.done(numCame >= 0);
  return numCame;
}

int32_t ClsSsh::ChannelPoll(int32_t channel, int32_t maxWaitMs, ProgressEvent* events) {
  WaitingFrame frame(*this, "ChannelPoll", events);
  uint32_t numBuffered = 0;
  const auto hasSome = [&](SshChannel& record, Channel&) {
    numBuffered = record.data.getSize() + record.extended.getSize();
    return numBuffered != 0 || hasEnded(record);
  };
  if (frame.done(isEnded(channel) ||
                 waitFor(channel, hasSome, {MaxWait::ms(maxWaitMs), MaxWait::hours()}, frame.sp, frame.log)))
    return int32_t(std::min<uint32_t>(numBuffered, INT32_MAX));
  return frame.sp.isTimeoutOnly() ? -2 : -1;
}

bool ClsSsh::channelReceiveToClose(int32_t number, SocketParams& sp, LogBase& log) {
  const LendableLock lendable(*this);
  const CritSecExitor lock(this);
  const auto isClosed = [](SshChannel& channel, Channel& own) {
    own.numRead = numArrived(channel, own);
    return channel.receivedClose;
  };
  return isEnded(number) || waitFor(number, isClosed, limits(), sp, log);
}

bool ClsSsh::ChannelReceiveToClose(int32_t channel, ProgressEvent* events) {
  WaitingFrame frame(*this, "ChannelReceiveToClose", events);
  return frame.done(channelReceiveToClose(channel, frame.sp, frame.log));
}

bool ClsSsh::receiveUntil(int32_t number, const std::vector<std::string>& texts, bool caseSensitive, SocketParams& sp,
                          LogBase& log) {
  size_t longest = 0;
  for (const std::string& text : texts) longest = std::max(longest, text.size());
  size_t searched = 0;  // needs no second look, unless somebody takes data meanwhile
  uint64_t numTaken = 0;
  bool isFound = false;
  const auto isDone = [&](SshChannel& channel, Channel& own) {
    own.numRead = numArrived(channel, own);
    if (std::exchange(numTaken, own.numTaken) != own.numTaken) searched = 0;
    const std::string_view data = channel.data.view();
    for (const std::string& text : texts) {
      isFound = caseSensitive ? findText(data, text, searched) != data.npos
                              : Finder<true>(text)(data.data() + searched, data.data() + data.size()) != nullptr;
      if (isFound) return true;
    }
    searched = data.size() - std::min(data.size(), longest - 1);
    return hasEnded(channel);
  };
  return (waitFor(number, isDone, limits(), sp, log) && isFound) || refuse("Failed to receive until match.", log);
}

bool ClsSsh::ChannelReceiveUntilMatch(int32_t channel, const XString& text, const XString& charset, bool caseSensitive,
                                      ProgressEvent* events) {
  WaitingFrame frame(*this, "ChannelReceiveUntilMatch", events);
  frame.log.LogDataLong("channel", channel);
  frame.log.LogDataX("matchPattern", text);
  DataBuffer bytes;
  if (!convertStringToCharsetName(charset, text, bytes, frame.log) || bytes.isEmpty())
    return frame.done(refuse("The text to wait for is empty.", frame.log));
  return frame.done(receiveUntil(channel, {std::string(bytes.view())}, caseSensitive, frame.sp, frame.log));
}

bool ClsSsh::ChannelReceiveUntilMatchN(int32_t channel, ClsStringArray* texts, const XString& charset,
                                       bool caseSensitive, ProgressEvent* events) {
  WaitingFrame frame(*this, "ChannelReceiveUntilMatchN", events);
  frame.log.LogDataLong("channel", channel);
  if (!checkObjectArg(texts, frame.log)) return frame.done(false);
  std::vector<std::string> all;
  StringBuffer text;
  for (int32_t i = 0; texts->getStringUtf8(i, text); ++i) {
    XString one;
    one.setFromSbUtf8(text);
    DataBuffer bytes;
    if (convertStringToCharsetName(charset, one, bytes, frame.log) && !bytes.isEmpty()) all.emplace_back(bytes.view());
  }
  if (all.empty()) return frame.done(refuse("No patterns in string array object.", frame.log));
  return frame.done(receiveUntil(channel, all, caseSensitive, frame.sp, frame.log));
}

// --- Taking ---------------------------------------------------------------------------------------------------------

static bool moveOut(DataBuffer& from, size_t n, DataBuffer& out) {
  if (n == from.getSize() && out.isEmpty()) return out.takeData(from);
  if (!out.append(from.getData(), n)) return false;
  from.removeHead(uint32_t(n));
  return true;
}

bool ClsSsh::take(int32_t number, const Take& work, LogBase& log, bool mayLeave) {
  if (isEnded(number)) return true;
  if (!isInList(number, "Channel is no longer open.", log)) return false;
  Channel& own = *find(number);
  bool ok = false, isOver = false;
  m_transport->withChannel(uint32_t(number), [&](SshChannel& channel) {
    const uint64_t arrived = numArrived(channel, own);
    ok = work(channel, hasEnded(channel) || !m_isLive);
    own.numTaken = arrived - channel.data.getSize() - channel.extended.getSize();
    own.numRead = std::max(own.numRead, own.numTaken);
    isOver = (channel.receivedClose || !m_isLive) && channel.data.isEmpty() && channel.extended.isEmpty();
  });
  if (isOver && mayLeave) leave(number);
  return ok;
}

bool ClsSsh::toText(const DataBuffer& bytes, const XString& charset, XString& out, LogBase& log) {
  if (!appendBytesInCharsetName(charset, bytes, out, log)) return false;
  if (m_stripColorCodes) removeEscapeSequences(out.getUtf8Sb_rw());
  return true;
}

bool ClsSsh::takeText(int32_t number, DataBuffer SshChannel::*buffer, const XString& charset, XString& out,
                      LogBase& log, bool mayLeave) {
  const int codePage = XString::codePageOfCharsetX(charset);
  DataBuffer bytes;
  const auto takeWhole = [&](SshChannel& channel, bool isAtEnd) {
    DataBuffer& from = channel.*buffer;
    return moveOut(from, isAtEnd ? from.getSize() : sizeOfWholeText(codePage, from.view()), bytes);
  };
  return take(number, takeWhole, log, mayLeave) && toText(bytes, charset, out, log);
}

bool ClsSsh::GetReceivedData(int32_t channel, DataBuffer& out) {
  MethodFrame frame(*this, "GetReceivedData");
  const auto takeAll = [&](SshChannel& record, bool) { return moveOut(record.data, record.data.getSize(), out); };
  return frame.done(take(channel, takeAll, frame.log));
}

bool ClsSsh::GetReceivedDataN(int32_t channel, int32_t maxBytes, DataBuffer& out) {
  MethodFrame frame(*this, "GetReceivedDataN");
  const auto takeSome = [&](SshChannel& record, bool) {
    return moveOut(record.data, std::min(record.data.getSize(), uint32_t(std::max(maxBytes, 0))), out);
  };
  return frame.done(take(channel, takeSome, frame.log));
}

bool ClsSsh::GetReceivedStderr(int32_t channel, DataBuffer& out) {
  MethodFrame frame(*this, "GetReceivedStderr");
  const auto takeAll = [&](SshChannel& record, bool) {
    return moveOut(record.extended, record.extended.getSize(), out);
  };
  return frame.done(take(channel, takeAll, frame.log));
}

bool ClsSsh::GetReceivedText(int32_t channel, const XString& charset, XString& out) {
  MethodFrame frame(*this, "GetReceivedText");
  return frame.done(takeText(channel, &SshChannel::data, charset, out, frame.log));
}

bool ClsSsh::GetReceivedStderrText(int32_t channel, const XString& charset, XString& out) {
  MethodFrame frame(*this, "GetReceivedStderrText");
  return frame.done(takeText(channel, &SshChannel::extended, charset, out, frame.log));
}

bool ClsSsh::GetReceivedTextS(int32_t channel, const XString& last, const XString& charset, XString& out) {
  MethodFrame frame(*this, "GetReceivedTextS");
  DataBuffer match, bytes;
  if (!convertStringToCharsetName(charset, last, match, frame.log) || match.isEmpty())
    return frame.done(refuse("Invalid substring or charset.", frame.log));
  const auto takeThrough = [&](SshChannel& record, bool) {
    const size_t at = findText(record.data.view(), match.view());
    return at == std::string_view::npos || moveOut(record.data, at + match.getSize(), bytes);
  };
  return frame.done(take(channel, takeThrough, frame.log) && toText(bytes, charset, out, frame.log));
}

bool ClsSsh::PeekReceivedText(int32_t channel, const XString& charset, XString& out) {
  MethodFrame frame(*this, "PeekReceivedText");
  const int codePage = XString::codePageOfCharsetX(charset);
  DataBuffer bytes;
  const auto copy = [&](SshChannel& record, bool isAtEnd) {
    const std::string_view all = record.data.view();
    return bytes.append(all.substr(0, isAtEnd ? all.size() : sizeOfWholeText(codePage, all)));
  };
  return frame.done(take(channel, copy, frame.log) && toText(bytes, charset, out, frame.log));
}

int32_t ClsSsh::GetReceivedNumBytes(int32_t channel) {
  MethodFrame frame(*this, "GetReceivedNumBytes");
  int32_t size = 0;
  if (!isEnded(channel)) {
    if (!isInList(channel, "Channel is no longer open.", frame.log)) return -1;
    m_transport->withChannel(uint32_t(channel), [&](SshChannel& record) { size = int32_t(record.data.getSize()); });
  }
  frame.done(true);
  return size;
}

// --- How a channel stands -------------------------------------------------------------------------------------------

ClsSsh::End ClsSsh::getEnd(int32_t number, LogBase& log) {
  const CritSecExitor lock(this);
  End end;
  if (const auto found = m_ended.find(uint32_t(number)); found != m_ended.end()) {
    end = found->second;
  } else if (isInList(number, "Channel is no longer open.", log)) {
    m_transport->withChannel(uint32_t(number), [&](SshChannel& channel) { end = endOf(channel); });
  }
  return end;
}

bool ClsSsh::ChannelIsOpen(int32_t channel) {
  MethodFrame frame(*this, "ChannelIsOpen");
  return frame.done(find(channel) != nullptr);
}

bool ClsSsh::ChannelReceivedEof(int32_t channel) {
  MethodFrame frame(*this, "ChannelReceivedEof");
  return frame.done(getEnd(channel, frame.log).receivedEof);
}

bool ClsSsh::ChannelReceivedClose(int32_t channel) {
  MethodFrame frame(*this, "ChannelReceivedClose");
  return frame.done(getEnd(channel, frame.log).receivedClose);
}

bool ClsSsh::ChannelReceivedExitStatus(int32_t channel) {
  MethodFrame frame(*this, "ChannelReceivedExitStatus");
  return frame.done(getEnd(channel, frame.log).hasExitStatus);
}

int32_t ClsSsh::GetChannelExitStatus(int32_t channel) {
  MethodFrame frame(*this, "GetChannelExitStatus");
  const End end = getEnd(channel, frame.log);
  if (!frame.done(end.hasExitStatus)) {
    frame.log.LogError(end.exitStatus == 0 ? "Exit status has not yet been received."
                                           : "The server has told no exit status.");
  }
  return end.exitStatus;
}

int32_t ClsSsh::GetChannelNumber(int32_t index) {
  MethodFrame frame(*this, "GetChannelNumber");
  if (!frame.done(index >= 0 && size_t(index) < m_channels.size())) return -1;
  return int32_t(std::next(m_channels.begin(), index)->first);
}

bool ClsSsh::GetChannelType(int32_t index, XString& out) {
  MethodFrame frame(*this, "GetChannelType");
  return frame.done(index >= 0 && size_t(index) < m_channels.size() &&
                    out.setFromUtf8(std::next(m_channels.begin(), index)->second.type.c_str()));
}

}  // namespace tolvane

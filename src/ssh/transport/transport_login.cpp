#include "core/log/refuse.h"
#include "ssh/transport/transport_state.h"

namespace tolvane {

// Runs one step of a login: until it has succeeded or failed, or asks a question. A login that was given up would leave
// an answer on its way, so the connection ends with it.
template <class Start>
static bool runLogin(auto& s, Start start, int32_t& reason, SocketParams& sp, LogBase& log) {
  std::unique_lock guard(s.lock);
  sp.clearResults();
  reason = kAuthNotConnected;
  if (!s.isUp() || !s.engine->isReady()) {
    sp.m_connectionClosed = true;
    return refuse("Not connected to the SSH server.", log);
  }
  start();
  const uint64_t rejected = s.numRejected;
  const auto isDone = [&] { return !s.login || !s.login->isRunning() || s.numRejected != rejected; };
  if (!s.awaitAnswer(guard, isDone, {s.idleTimeout}, sp, log)) {
    if (s.isUp()) s.engine->disconnect(kSshByApplication, "The login was given up.");
    s.hangUp(guard, log);
    return refuse("The login was not answered.", log);
  }
  if (!s.login) return refuse("The connection was replaced meanwhile.", log);
  reason = s.login->isRunning() ? int32_t(kAuthUnexpected) : s.login->reason();
  return s.login->hasQuestion() || (reason == kAuthOk && s.login->isLoggedIn());
}

bool SshTransport::sshAuthenticatePw(std::string_view login, std::string_view password, int32_t& reason,
                                     bool& changeRequested, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sshAuthenticatePw");
  State& s = *m_state;
  const bool ok = runLogin(
      s, [&] { s.login->begin(login, &password, nullptr, log); }, reason, sp, log);
  changeRequested = reason == kAuthPasswordChange;
  return ok;
}

bool SshTransport::sshAuthenticatePk(std::string_view login, const std::string_view* password, const _qxPublicKey& key,
                                     int32_t& reason, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sshAuthenticatePk");
  State& s = *m_state;
  return runLogin(
      s, [&] { s.login->begin(login, password, &key, log); }, reason, sp, log);
}

bool SshTransport::startKeyboardAuth(std::string_view login, SshPrompts& prompts, int32_t& reason, SocketParams& sp,
                                     LogBase& log) {
  const LogContextExitor context(log, "startKeyboardAuth");
  State& s = *m_state;
  const bool ok = runLogin(
      s, [&] { s.login->beginKeyboard(login, log); }, reason, sp, log);
  const std::lock_guard guard(s.lock);
  prompts = s.login && s.login->hasQuestion() ? s.login->prompts() : SshPrompts();
  return ok;
}

bool SshTransport::continueKeyboardAuth(const std::vector<std::string_view>& responses, SshPrompts& prompts,
                                        int32_t& reason, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "continueKeyboardAuth");
  State& s = *m_state;
  prompts = {};
  {
    const std::lock_guard guard(s.lock);
    if (!s.login || !s.login->hasQuestion()) {
      reason = kAuthUnexpected;
      return refuse("There is no question to answer.", log);
    }
  }
  const bool ok = runLogin(
      s, [&] { s.login->respond(responses); }, reason, sp, log);
  const std::lock_guard guard(s.lock);
  if (s.login && s.login->hasQuestion()) prompts = s.login->prompts();
  return ok;
}

bool SshTransport::isAuthenticated() const {
  const std::lock_guard guard(m_state->lock);
  return m_state->isUp() && m_state->login->isLoggedIn();
}

// --- For connections that run through this one ----------------------------------------------------------------------

bool SshTransport::connectRoad(std::string_view host, uint32_t port, _clsTcp& settings, SocketParams& sp,
                               LogBase& log) {
  setHostname(host);
  setPort(port);
  return connectWithSettings(settings, sp, log);
}

bool SshTransport::authenticateWithPassword(std::string_view login, std::string_view password, SocketParams& sp,
                                            LogBase& log) {
  int32_t reason;
  bool changeRequested;
  return sshAuthenticatePw(login, password, reason, changeRequested, sp, log);
}

bool SshTransport::authenticateWithKey(std::string_view login, _qxPublicKey& key, SocketParams& sp, LogBase& log) {
  int32_t reason;
  return sshAuthenticatePk(login, nullptr, key, reason, sp, log);
}

}  // namespace tolvane

/*
 * Runs a login as a small state machine: a begin call keeps the credentials and sends the first
 * request, and handle then moves the login on by one server message at a time. The first login
 * asks for the service and then sends a "none" request, whose refusal gives the list of methods in
 * m_allowed. nextMethod picks from that list, takeVerdict and takeQuestion read the replies, and
 * end closes the login with a reason. Requests and responses are built in the shared buffer
 * m_request, so one must be sent before the next is begun.
 */
#include "ssh/transport/userauth.h"

#include <utility>

#include "core/log/log_base.h"
#include "crypto/keys/ssh_blob.h"
#include "ssh/transport/engine.h"
#include "ssh/transport/host_key.h"

namespace tolvane {
namespace {

// Indexed by Method, so the order has to match that enum.
constexpr std::string_view kMethodNames[] = {"none", "publickey", "password", "keyboard-interactive"};
constexpr size_t kMaxBanner = 65536;
constexpr uint32_t kMaxPrompts = 100;

// The method to sign with. An RSA key serves several, of which the server may take only some.
const SshSignatureMethod* signatureMethodFor(std::string_view keyType, const SshEngine& engine) {
  // Returns the first method of this key type that the engine takes, or the last of the type if it
  // takes none, so that a login is still tried. Null means that no method fits the key type.
  const SshSignatureMethod* last = nullptr;
  for (const SshSignatureMethod& method : sshSignatureMethods()) {
    if (method.keyType != keyType) continue;
    last = &method;
    const bool isGuess = !engine.hasSignatureList() && method.name == "rsa-sha2-512";
    if (!isGuess && engine.takesSignatures(method.name)) break;
  }
  return last;
}

}  // namespace

void SshUserauth::begin(std::string_view login, const std::string_view* password, const _qxPublicKey* key,
                        LogBase& log) {
  m_isByHand = false;
  // The pointer decides, not the length: an empty password still counts as given.
  m_hasPassword = password != nullptr;
  if (password) m_password.setString(*password);
  m_key.reset();
  if (key) {
    // A copy, because signing may happen in a later handle call, after begin has returned.
    m_key.reset(_qxPublicKey::createNew());
    if (!m_key || !m_key->copyFromPubKey(*key, log)) return end(kAuthUnusableKey, "The key cannot be used.", log);
  }
  start(login, log);
}

void SshUserauth::beginKeyboard(std::string_view login, LogBase& log) {
  m_isByHand = true;
  m_hasPassword = false;
  m_key.reset();
  start(login, log);
}

void SshUserauth::start(std::string_view login, LogBase& log) {
  if (m_isLoggedIn) return end(kAuthAlready, "Already authenticated.", log);
  m_login.setString(login);
  m_tried = 0;
  m_hasAnswered = false;
  m_banner.clear();
  // The service is asked for once per connection. A later login skips "none" and chooses from the
  // list that the login before left in m_allowed.
  if (m_hasService) return nextMethod(log);
  DataBuffer message;
  message.appendChar(kSshServiceRequest);
  sshPutString("ssh-userauth", message);
  m_engine.send(message.view());
  m_state = kWaitsForService;
}

// Failure and success both finish here, so the password, the request and the key copy are dropped
// either way. A null message logs nothing.
void SshUserauth::end(int32_t reason, const char* message, LogBase& log) {
  if (message) log.LogError(message);
  m_state = kIdle;
  m_reason = reason;
  m_password.secureClear();
  m_request.secureClear();
  m_key.reset();
}

// --- Requests -------------------------------------------------------------------------------------------------------

DataBuffer& SshUserauth::request(Method method) {
  m_request.clear();
  m_request.appendChar(kSshUserauthRequest);
  sshPutString(m_login.view(), m_request);
  sshPutString("ssh-connection", m_request);
  sshPutString(kMethodNames[method], m_request);
  return m_request;
}

bool SshUserauth::canServe(Method method) const {
  // After a public key attempt m_tried is 1 << 1 = 2, and 2 >> 1 & 1 = 1 rules that method out for
  // the rest of this login.
  if (m_tried >> method & 1 || !sshListHas(m_allowed, kMethodNames[method])) return false;
  // A stored password also serves keyboard-interactive, where it answers the server's prompt.
  return method == kPublicKey ? m_key != nullptr : m_hasPassword || (m_isByHand && method == kKeyboard);
}

void SshUserauth::nextMethod(LogBase& log) {
  // kKeyboard is also the fallback when nothing fits, hence the second check below.
  m_method = canServe(kPublicKey) ? kPublicKey : canServe(kPassword) ? kPassword : kKeyboard;
  if (!canServe(m_method)) {
    log.LogDataSbMax("authMethods", StringBuffer(m_allowed), 1024);
    return end(kAuthNoMethod, "No valid authentication methods found.", log);
  }
  m_tried |= 1u << m_method;
  // Has to come before sendKey, which may call end: set afterwards, it would turn the finished
  // login back into a waiting one.
  m_state = kWaitsForVerdict;
  log.LogData("authMethod", kMethodNames[m_method].data());
  if (m_method == kPublicKey) return sendKey(log);
  DataBuffer& message = request(m_method);
  if (m_method == kPassword) {
    message.appendChar(0);  // no new password
    sshPutString(m_password.view(), message);
  } else {
    sshPutString({}, message);  // language and kind
    sshPutString({}, message);
  }
  m_engine.send(message.view());
}

void SshUserauth::sendKey(LogBase& log) {
  DataBuffer blob, signature;
  const SshSignatureMethod* method =
      keyToPublicKeyBlob(*m_key, blob, log) ? signatureMethodFor(sshKeyTypeOf(blob), m_engine) : nullptr;
  if (!method || !m_key->isPrivateKey()) return end(kAuthUnusableKey, "The key cannot be used for a login.", log);
  log.LogData("signatureMethod", method->name.data());
  DataBuffer& message = request(kPublicKey);
  message.appendChar(1);  // signed
  sshPutString(method->name, message);
  sshPutString(blob.view(), message);
  // The signature covers the session id as a string, then the request up to and including the key
  // blob. A 32-byte id thus puts 4 + 32 bytes before the request. The signature itself is appended
  // only after signing.
  DataBuffer toSign;
  sshPutString(m_engine.sessionId(), toSign);
  toSign.appendDb(message);
  if (!sshSign(*method, *m_key, toSign.view(), signature, log))
    return end(kAuthUnusableKey, "Failed to sign with the key.", log);
  sshPutString(signature.view(), message);
  m_engine.send(message.view());
}

// Expects one response for each prompt, in the order of prompts().
void SshUserauth::respond(const std::vector<std::string_view>& responses) {
  m_request.clear();
  m_request.appendChar(kSshUserauthResponse);
  m_request.appendUint32_be(uint32_t(responses.size()));
  for (const std::string_view response : responses) sshPutString(response, m_request);
  m_state = kWaitsForVerdict;
  m_engine.send(m_request.view());
}

// --- Answers --------------------------------------------------------------------------------------------------------

void SshUserauth::handle(std::string_view message, LogBase& log) {
  const uint8_t type = uint8_t(message[0]);
  if (type == kSshUserauthBanner) {
    // A banner leaves the state alone, and a later one replaces it.
    m_banner = SshFields(message.substr(1)).string().substr(0, kMaxBanner);
    return;
  }
  if (m_state == kWaitsForService && type == kSshServiceAccept) {
    // A request that the server can only refuse, or nearly so: the refusal names the methods.
    m_hasService = true;
    m_state = kWaitsForMethods;
    m_engine.send(request(kNone).view());
    return;
  }
  // Relies on the order of State: this covers kWaitsForMethods too, so a server that accepts
  // "none" logs the user in at once.
  if (m_state > kWaitsForService && type == kSshUserauthSuccess) {
    m_isLoggedIn = true;
    return end(kAuthOk, nullptr, log);
  }
  if (m_state > kWaitsForService && type == kSshUserauthFailure) return takeVerdict(message, log);
  // The same message type means a password change or a question, depending on the method in use.
  if (m_state == kWaitsForVerdict && type == kSshUserauthAnswer && m_method == kPassword)
    return end(kAuthPasswordChange, "The server wants a new password.", log);
  if (m_state == kWaitsForVerdict && type == kSshUserauthAnswer && m_method == kKeyboard)
    return takeQuestion(message, log);
  log.LogData("message", sshMessageName(type));
  end(kAuthUnexpected, "Unexpected answer in the login.", log);
}

void SshUserauth::takeVerdict(std::string_view message, LogBase& log) {
  SshFields fields(message.substr(1));
  m_allowed = fields.string();
  const bool isPartialSuccess = fields.flag();
  if (!fields.ok()) return end(kAuthUnexpected, "The server's answer in the login is malformed.", log);
  // The refusal of "none" and a partial success lead on to another method. A plain refusal ends
  // the login even if others are untried: with a key and a password given, a refused key means the
  // password isn't sent.
  if (m_state == kWaitsForMethods || isPartialSuccess) return nextMethod(log);
  log.LogDataSbMax("authMethods", StringBuffer(m_allowed), 1024);
  end(kAuthRefused, "The server refused the login.", log);
}

void SshUserauth::takeQuestion(std::string_view message, LogBase& log) {
  SshFields fields(message.substr(1));
  m_prompts = {};
  m_prompts.name = fields.string();
  m_prompts.instruction = fields.string();
  fields.string();  // the language
  const uint32_t count = fields.number();
  // The count comes from the server, so the loop also stops at the first malformed field and at
  // kMaxPrompts. A count of 101 reads 100 prompts and is then rejected below.
  for (uint32_t i = 0; i < count && fields.ok() && i < kMaxPrompts; ++i) {
    const std::string_view text = fields.string();
    m_prompts.prompts.push_back({std::string(text), fields.flag()});
  }
  if (!fields.ok() || count > kMaxPrompts) return end(kAuthUnexpected, "The server's question is malformed.", log);
  // A question without prompts still needs a response, and gets an empty one even in a login by
  // hand.
  if (count == 0) return respond({});
  if (m_isByHand) {
    // isRunning is now false and hasQuestion true, until respond resumes the login.
    m_state = kQuestion;
    return;
  }
  // The password goes out only for a single prompt with hidden input, and once per login. The
  // exchange runs last, so it marks the answer as given only when the other two checks have
  // passed.
  if (count > 1 || m_prompts.prompts[0].echo || std::exchange(m_hasAnswered, true))
    return end(kAuthRefused, "The server asks for more than the password.", log);
  DataBuffer& answer = m_request;
  answer.clear();
  answer.appendChar(kSshUserauthResponse);
  answer.appendUint32_be(1);
  sshPutString(m_password.view(), answer);
  m_engine.send(answer.view());
}

}  // namespace tolvane

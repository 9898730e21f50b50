// Logins on one connection (RFC 4252 and 4256): the requests that are sent, and what the answers mean. Whoever moves
// the messages hands them in. One thread at a time.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "crypto/keys/public_key.h"
#include "crypto/secret.h"

namespace tolvane {

class LogBase;
class SshEngine;

// What scripts know as AuthFailReason.
enum SshAuthReason : int32_t {
  kAuthOk = 0,
  kAuthNotConnected = 1,
  kAuthUnusableKey = 2,
  kAuthNoMethod = 3,
  kAuthUnexpected = 4,
  kAuthRefused = 5,
  kAuthAlready = 6,
  kAuthPasswordChange = 7,
};

// One question of a login that goes on in steps.
struct SshPrompts {
  struct Prompt {
    std::string text;
    bool echo;
  };
  std::string name, instruction;
  std::vector<Prompt> prompts;
};

class SshUserauth {
 public:
  explicit SshUserauth(SshEngine& engine) : m_engine(engine) {}

  // Begin a login. What isn't given is null; a key must be private.
  void begin(std::string_view login, const std::string_view* password, const _qxPublicKey* key, LogBase& log);
  void beginKeyboard(std::string_view login, LogBase& log);  // stops at each question
  void respond(const std::vector<std::string_view>& responses);

  void handle(std::string_view message, LogBase& log);  // any message that comes while it is running

  bool isRunning() const { return m_state > kQuestion; }
  bool hasQuestion() const { return m_state == kQuestion; }
  bool isLoggedIn() const { return m_isLoggedIn; }
  int32_t reason() const { return m_reason; }
  const SshPrompts& prompts() const { return m_prompts; }
  const std::string& banner() const { return m_banner; }

 private:
  enum State : uint8_t { kIdle, kQuestion, kWaitsForService, kWaitsForMethods, kWaitsForVerdict };
  enum Method : uint8_t { kNone, kPublicKey, kPassword, kKeyboard };

  void start(std::string_view login, LogBase& log);
  void end(int32_t reason, const char* message, LogBase& log);
  void nextMethod(LogBase& log);
  bool canServe(Method method) const;
  DataBuffer& request(Method method);  // its first fields
  void sendKey(LogBase& log);
  void takeVerdict(std::string_view message, LogBase& log);
  void takeQuestion(std::string_view message, LogBase& log);

  SshEngine& m_engine;
  State m_state = kIdle;
  Method m_method = kNone;
  uint32_t m_tried = 0;  // methods, as bits
  bool m_hasService = false, m_isLoggedIn = false, m_isByHand = false, m_hasAnswered = false;
  int32_t m_reason = kAuthOk;
  SecretText m_login, m_password;
  bool m_hasPassword = false;
  std::unique_ptr<_qxPublicKey> m_key;
  SecretBytes m_request;
  std::string m_allowed;  // methods, by the server's last word
  SshPrompts m_prompts;
  std::string m_banner;
};

}  // namespace tolvane

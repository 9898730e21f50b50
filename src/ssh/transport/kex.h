// The arithmetic of a key exchange, from the client's side (RFC 4253, 4419, 5656, 8731): one object for one exchange.
// The engine moves the messages. One thread at a time.
#pragma once
#include <memory>
#include <string_view>

#include "crypto/hash/hash_engine.h"
#include "crypto/secret.h"
#include "ssh/transport/algorithms.h"

namespace tolvane {

class LogBase;

class SshKex {
 public:
  static std::unique_ptr<SshKex> create(const SshKexMethod& method, bool oldGroupRequest);
  virtual ~SshKex() = default;

  // The message to send: our public value, or the wish for a group.
  virtual bool start(DataBuffer& message, LogBase& log) = 0;
  virtual bool wantsGroup() const { return false; }
  virtual bool takeGroup(std::string_view message, DataBuffer& reply, LogBase& log);  // and the message with our value
  // From the server's public value: what the exchange's hash has between the host key and the secret, and the secret,
  // both with their lengths.
  virtual bool finish(std::string_view theirs, DataBuffer& hashed, SecretBytes& secret, LogBase& log) = 0;
};

// A key of any length from the secret (RFC 4253, section 7.2); the letter tells what for.
void sshDeriveKey(const HashEngine& hash, std::string_view secret, std::string_view exchangeHash, char letter,
                  std::string_view sessionId, size_t size, SecretBytes& out);

}  // namespace tolvane

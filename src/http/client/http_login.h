// Answers an HTTP server that asks who is there (401): with Digest, NTLM, Negotiate or, over TLS, Basic. An object
// serves one request with all the steps that its login needs. One thread at a time.
#pragma once
#include <memory>
#include <string_view>

#include "core/object/ref.h"
#include "core/string/string_buffer.h"
#include "core/string/xstring.h"
#include "net/login/cls_ntlm.h"

namespace tolvane {

class HttpResponseHeader;
class LogBase;
class ProgressMonitor;
class TolvaneSSPI;

struct HttpAccount {
  XString login, domain;
  XBurnAfterUsing password;
  uint64_t number() const;  // tells accounts apart; never 0
};

class HttpLogin {
 public:
  HttpLogin();
  ~HttpLogin();

  struct Request {
    std::string_view verb, path;  // with the query, as sent
    bool tls = false;
    bool hidesPassword = false;  // the script has chosen a way that does not send it
  };
  // Makes the value of the Authorization field for the next try. False: there is no use in one.
  bool answerChallenge(const HttpResponseHeader& response, const Request& request, const HttpAccount& account,
                       ProgressMonitor* monitor, LogBase& log);

  std::string_view value() const { return m_value.view(); }
  // A login in several steps belongs to its connection. Until the last one, requests go without their body.
  bool isMidway() const { return m_step == Step::Begun; }
  bool isLastStep() const { return m_step == Step::Proven; }
  void startAgain();  // on another connection, or for another request

 private:
  enum class Step : uint8_t { None, Begun, Proven };

  bool answerNtlm(std::string_view challenge, const HttpAccount& account, LogBase& log);
  bool answerNegotiate(std::string_view challenge, const HttpAccount& account, LogBase& log);

  StringBuffer m_value;
  Step m_step = Step::None;
  bool m_finished = false;  // a further 401 is the answer
  bool m_wasStale = false;  // but for one with a new number
  Ref<ClsNtlm> m_ntlm;
  std::unique_ptr<TolvaneSSPI> m_negotiate;
};

}  // namespace tolvane

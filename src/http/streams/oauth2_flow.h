// What ClsOAuth2's sources share: a sign-in that is under way, and an answer of the token endpoint.
#pragma once
#include <string>

#include "core/call/progress.h"
#include "http/socket/cls_socket.h"
#include "http/streams/cls_oauth2.h"

namespace tolvane {

// It belongs to the thread that waits for the browser. Others only ask it to end.
struct ClsOAuth2::Flow {
  AsyncProgressEvent events;  // requestAbort ends all waits
  std::string state;          // comes back with the redirect, so that nobody else can send one
  std::string verifier;       // proves who began the flow; empty without a challenge
  std::string redirectUri;    // may be empty
  std::string code;
  Ref<ClsSocket> listener;
};

struct ClsOAuth2::TokenAnswer {
  TokenAnswer() { body.setSecureX(true); }

  std::string failure;  // why there is none
  int32_t status = 0;
  XString statusText, header, body;
  StringBuffer contentType;
};

}  // namespace tolvane

// The frame of the methods of ClsImap that talk to the server. It gives them their turn, and checks what they need:
//
//   bool ClsImap::Noop(ProgressEvent* events) {
//     ImapFrame frame(*this, "Noop", events, ImapFrame::Needs::Login);
//     if (!frame.begun()) return frame.done(false);  // the log has the reason
//     ImapResultSet answer;
//     const bool answered = m_engine.simpleCommand("NOOP", answer, frame.sp, frame.log);
//     setLastResponseLines(answer);
//     return frame.done(judge(answered, answer, "imapNoopResponse", frame.log));
//   }
#pragma once
#include "core/call/waiting_frame.h"
#include "mail/imap/cls_imap.h"

namespace tolvane {

class ImapFrame : public CommandFrame {
 public:
  enum class Needs : uint8_t { Nothing, Login, Mailbox };
  ImapFrame(ClsImap& imap, const char* method, ProgressEvent* events, Needs needs = Needs::Nothing)
      : CommandFrame(imap, method, events), m_ready(CommandFrame::begun() && hasState(imap, needs)) {}
  bool begun() const { return m_ready; }

 private:
  bool hasState(ClsImap& imap, Needs needs) {
    return needs == Needs::Nothing ||
           (needs == Needs::Login ? imap.ensureAuthenticatedState(log) : imap.ensureSelectedState(log));
  }
  const bool m_ready;
};

}  // namespace tolvane

// The frame of the methods of ClsFtp2 that talk to the server.
#pragma once
#include "core/call/waiting_frame.h"
#include "ftp/cls_ftp2.h"

namespace tolvane {

class ClsFtp2::Frame : public CommandFrame {
 public:
  using CommandFrame::CommandFrame;
  // A path or name that the script gave, as it goes into a command.
  bool toServer(_qxFtp2& ftp, const XString& text, std::string& out) {
    return ftp.pathToServer(text.view(), out, sp, log);
  }
};

}  // namespace tolvane

// The frame of the methods of ClsFtp2 that talk to the server.
#pragma once
#include "core/call/waiting_frame.h"
#include "ftp/cls_ftp2.h"

namespace tolvane {

class ClsFtp2::Frame : public CommandFrame {
 public:
  Frame(ClsFtp2& ftp, const char* method, ProgressEvent* events) : CommandFrame(ftp, method, events), m_ftp(ftp.m_ftp) {
    if (begun()) m_ftp.m_isInCall = true;
  }
  ~Frame() {
    if (begun()) m_ftp.m_isInCall = false;
  }

  // A path or name that the script gave, as it goes into a command.
  bool toServer(const XString& text, std::string& out) { return m_ftp.pathToServer(text.view(), out, sp, log); }
  // Of a file to move. One that can't be named ends the wish to continue, which would else hit a later file.
  bool fileToServer(const XString& path, std::string& out) {
    return toServer(path, out) || (m_ftp.m_restartNext = false);
  }

 private:
  _qxFtp2& m_ftp;
};

}  // namespace tolvane

// The frame of the methods of ClsSFtp that talk to the server, for its own sources.
//
//   bool ClsSFtp::CreateDir(const XString& path, ProgressEvent* events) {
//     SftpFrame frame(*this, "CreateDir", events);
//     std::string name;
//     return frame.ready(path, name) && frame.done(m_client.createDir(name, false, frame.sp, frame.log));
//   }
#pragma once
#include "ssh/sftp/cls_sftp.h"

namespace tolvane {

class SftpFrame : public CommandFrame {
 public:
  SftpFrame(ClsSFtp& sftp, const char* method, ProgressEvent* events);
  ~SftpFrame() {
    if (!m_ok && begun()) m_sftp.afterFailure(log);  // else a running call still needs what that throws away
  }

  bool connected();  // else the log has the reason
  bool ready();      // and there is an SFTP session
  // And the server can understand the path, whose bytes it gives; a handle stays as it is.
  bool ready(const XString& path, std::string& bytes, bool isHandle = false);
  // For calls that move data, before done(): a transfer that was aborted half-way ends the connection.
  void endIfAborted(bool isUpload = true) {
    if (sp.m_aborted || progress.get_Aborted(log)) m_sftp.endAfterAbort(isUpload, log);
  }
  template <class Result>
  Result done(Result result) {
    m_ok = bool(result);
    return CommandFrame::done(result);
  }

 private:
  ClsSFtp& m_sftp;
  bool m_ok = false;
};

}  // namespace tolvane

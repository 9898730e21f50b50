// The frame of those methods of Http that make requests: they go one after the other.
//
//   bool ClsHttp::QuickGet(const XString& url, DataBuffer& out, ProgressEvent* events) {
//     HttpFrame frame(*this, "QuickGet", events);
//     return frame.done(frame.begun() && quickRequestDb("GET", url, m_lastResult, out, frame.sp, frame.log));
//   }
#pragma once
#include "core/call/waiting_frame.h"
#include "http/client/cls_http.h"

namespace tolvane {

class HttpFrame : public CommandFrame {
 public:
  // What the percentage follows: the answer, or the body of the request.
  enum Progress : bool { OfRequest, OfAnswer };
  static constexpr uint32_t kSmallBody = 8192;  // is sent in no time
  static Progress byBodySize(size_t bytes) { return bytes <= kSmallBody ? OfAnswer : OfRequest; }

  HttpFrame(ClsHttp& http, const char* method, ProgressEvent* events, Progress progress = OfAnswer)
      : CommandFrame(http, method, events), m_http(http) {
    if (!begun()) return;
    http.m_control.m_progressOnResponse = progress == OfAnswer;
    http.clearLastResult();  // or a call that sends nothing would seem to have the answer of the one before
  }
  ~HttpFrame() {
    if (begun()) m_http.m_connectFailReason = sp.m_failReason;
  }

 private:
  ClsHttp& m_http;
};

}  // namespace tolvane

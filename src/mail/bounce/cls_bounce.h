// The public class Bounce: tells what kind of automatic message an e-mail is. Any thread may call it.
#pragma once
#include "core/call/cls_base.h"
#include "core/string/xstring.h"

namespace tolvane {

class ClsEmail;

class ClsBounce : public ClsBase {
 public:
  static ClsBounce* createNew();  // null when memory runs out

  // What the last examination found; one that fails leaves them.
  void get_BounceAddress(XString& out);
  void get_BounceData(XString& out);
  int32_t get_BounceType();

  bool ExamineEmail(ClsEmail* email);
  bool ExamineEml(const XString& path);
  bool ExamineMime(const XString& mime);

 private:
  bool examine(ClsEmail& email, LogBase& log);

  XString m_address, m_data;
  int32_t m_type = 0;
};

}  // namespace tolvane

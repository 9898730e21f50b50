// The public class Bounce: tells what kind of automatic message an e-mail is. Any thread may call it.
#pragma once
#include "core/call/cls_base.h"
#include "core/string/xstring.h"

namespace tolvane {

class ClsEmail;

/// Tells whether an e-mail is a bounce, and of what kind.
class ClsBounce : public ClsBase {
 public:
  static ClsBounce* createNew();  // null when memory runs out

  /// The address that the bounce speaks of.
  void get_BounceAddress(XString& out);
  /// The text that told the kind.
  void get_BounceData(XString& out);
  /// 0 no bounce, 1 hard (never deliverable), 2 soft (try later), 3 and 4 of open kind, 5 sender blocked, 6 automatic
  /// answer, 7 on its way or delivered, 8 subscribes, 9 unsubscribes, 10 virus, 11 suspected, 12 challenge, 13 new
  /// address, 14 was read, 15 complaint.
  int32_t get_BounceType();

  /// Examines an e-mail.
  bool ExamineEmail(ClsEmail* email);
  /// Examines an e-mail in a file.
  bool ExamineEml(const XString& path);
  /// Examines an e-mail given as MIME text.
  bool ExamineMime(const XString& mime);

 private:
  bool examine(ClsEmail& email, LogBase& log);

  XString m_address, m_data;
  int32_t m_type = 0;
};

}  // namespace tolvane

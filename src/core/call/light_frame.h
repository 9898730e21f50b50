// The frame of a method of a small public class whose log scripts can read: takes the object's lock and begins a new
// log with a context that has the version line and no verdict. The other classes use a MethodFrame.
#pragma once
#include "core/call/cls_base.h"

namespace tolvane {

class LightFrame {
 public:
  LightFrame(ClsBase& object, const char* method) : log(object.m_log), m_lock(&object) { log.noteLightMethod(method); }
  ~LightFrame() { log.endNotedMethod(); }

  _qxLogger& log;

 private:
  CritSecExitor m_lock;
};

}  // namespace tolvane

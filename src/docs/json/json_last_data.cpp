// The JSON object in which engines leave details of the last operation, such as the signers of a message.
#include "core/log/log_base.h"
#include "docs/json/cls_json_object.h"

namespace tolvane {

ClsJsonObject* LogBase::getLastJsonData() {
  if (!m_lastJsonData) m_lastJsonData = ClsJsonObject::createNew();
  return static_cast<ClsJsonObject*>(m_lastJsonData);
}

ClsJsonObject* LogBase::cloneLastJsonData() {
  ClsJsonObject* data = getLastJsonData();
  return data ? data->Clone() : nullptr;
}

ClsJsonObject* ClsBase::LastJsonData() {
  const CritSecExitor lock(this);
  return m_log.cloneLastJsonData();
}

}  // namespace tolvane

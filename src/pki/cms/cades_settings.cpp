#include "pki/cms/cades_settings.h"

#include "core/string/xstring.h"

namespace tolvane {

CadesSettings _clsCades::cadesSettings() const {
  const std::lock_guard lock(m_cadesLock);
  return m_cades;
}

void _clsCades::put_CadesEnabled(bool enabled) {
  const std::lock_guard lock(m_cadesLock);
  m_cades.enabled = enabled;
}

void _clsCades::getText(const std::string& setting, XString& out) const {
  const std::lock_guard lock(m_cadesLock);
  out.setFromUtf8N(setting.data(), setting.size());
}

void _clsCades::putText(std::string& setting, const XString& value) {
  const std::lock_guard lock(m_cadesLock);
  setting = value.view();
}

}  // namespace tolvane

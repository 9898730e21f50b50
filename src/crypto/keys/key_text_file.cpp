#include "crypto/keys/key_text_file.h"

#include <algorithm>

#include "crypto/keys/putty_key.h"
#include "crypto/secret.h"
#include "io/file_sys.h"
#include "io/staged_file.h"

namespace tolvane {

static bool holdsPrivateKey(const XString& text) {
  constexpr const char* kPemAndXml[] = {"PRIVATE KEY", "<D>", "<X>", "<ECCKeyValue"};
  return looksLikePuttyKey(text.getUtf8Sb()) ||
         std::ranges::any_of(kPemAndXml, [&](const char* mark) { return text.containsSubstringUtf8(mark); });
}

bool saveKeyText(const XString& text, const XString& path, LogBase& log) {
  const SecretText bytes(text.getAnsiSb().view());
  return holdsPrivateKey(text) ? saveSecret(bytes.view(), path, log)
                               : FileSys::writeFileUtf8(path.getUtf8(), bytes.getString(), bytes.getSize(), &log);
}

}  // namespace tolvane

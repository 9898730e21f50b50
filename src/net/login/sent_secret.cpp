#include "net/login/sent_secret.h"

#include "core/string/replace.h"
#include "core/string/text_view.h"

namespace tolvane {

void SentSecret::set(std::string_view secret) {
  constexpr size_t kShortest = 5;  // anything shorter could be a code, or "OK"
  m_secret.secureClear();
  if (secret.size() >= kShortest) m_secret.append(secret);
}

void SentSecret::note(std::string_view line, bool isLogin) {
  line = trimmedView(line);
  const bool isAll = beginsNoCase(line, "PASS ") || beginsNoCase(line, "ACCT ");
  const size_t blank = isAll ? line.find(' ') : line.rfind(' ');
  set(isLogin ? line.substr(blank + 1) : std::string_view());  // npos + 1 is 0
}

void SentSecret::hideIn(std::string& reply) const {
  if (!m_secret.isEmpty()) replaceAll(reply, m_secret.view(), "***");
}

void SentSecret::hideIn(StringBuffer& reply) const {
  if (m_secret.isEmpty() || reply.view().find(m_secret.view()) == std::string_view::npos) return;
  std::string text(reply.view());
  hideIn(text);
  reply.setString(text);
}

}  // namespace tolvane

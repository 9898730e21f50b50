#include "net/login/digest_parts.h"

#include <string.h>

#include "core/string/text_view.h"
#include "crypto/hash/hash_registry.h"

namespace tolvane {

// Behind the last byte of the parameter that begins at `at`.
static size_t endOfParam(std::string_view text, size_t at) {
  for (bool quoted = false; at < text.size(); ++at) {
    if (quoted && text[at] == '\\') {
      ++at;
    } else if (text[at] == '"') {
      quoted = !quoted;
    } else if (text[at] == ',' && !quoted) {
      return at;
    }
  }
  return text.size();
}

static std::string unquoted(std::string_view value) {
  if (!value.starts_with('"')) return std::string(value);
  std::string plain;
  for (size_t i = 1; i < value.size() && value[i] != '"'; ++i) {
    if (value[i] == '\\' && i + 1 < value.size()) ++i;
    plain += value[i];
  }
  return plain;
}

AuthParams::AuthParams(std::string_view text) {
  for (size_t at = 0; at < text.size();) {
    const size_t end = endOfParam(text, at);
    const std::string_view param = trimmedView(text.substr(at, end - at));
    const size_t equals = param.find('=');
    if (equals != param.npos) {
      m_params.push_back(
          {std::string(trimmedView(param.substr(0, equals))), unquoted(trimmedView(param.substr(equals + 1)))});
    }
    at = end + 1;
  }
}

const std::string* AuthParams::find(std::string_view name) const {
  for (const Param& param : m_params) {
    if (sameNoCase(param.name, name)) return &param.value;
  }
  return nullptr;
}

std::string AuthParams::valueOf(std::string_view name) const {
  const std::string* const value = find(name);
  return value ? *value : std::string();
}

DigestHash::DigestHash(int hashId, std::initializer_list<std::string_view> parts) : m_length(hashDigestLength(hashId)) {
  HashState state(*hashEngineFor(hashId));
  for (const std::string_view* part = parts.begin(); part != parts.end(); ++part) {
    if (part != parts.begin()) state.update(":", 1);
    state.update(part->data(), part->size());
  }
  uint8_t digest[64];
  state.final(digest);
  memcpy(m_raw, digest, m_length);
  for (size_t i = 0; i < m_length; ++i) {
    m_hex[2 * i] = kHexLower[digest[i] >> 4];
    m_hex[2 * i + 1] = kHexLower[digest[i] & 15];
  }
  explicit_bzero(digest, sizeof digest);
}

DigestHash::~DigestHash() {
  explicit_bzero(m_raw, sizeof m_raw);
  explicit_bzero(m_hex, sizeof m_hex);
}

bool appendQuotedParam(const char* name, std::string_view value, StringBuffer& out) {
  if (value.find_first_of(std::string_view("\r\n\0", 3)) != value.npos) return false;
  bool ok = out.append2(name, "=\"");
  for (char c : value) ok = ok && (c == '"' || c == '\\' ? out.appendChar2('\\', c) : out.appendChar(c));
  return ok && out.appendChar('"');
}

std::string_view chooseQop(std::string_view list) {
  while (!list.empty()) {
    const size_t comma = std::min(list.find(','), list.size());
    const std::string_view qop = trimmedView(list.substr(0, comma));
    if (sameNoCase(qop, "auth")) return qop;
    list.remove_prefix(std::min(comma + 1, list.size()));
  }
  return {};
}

}  // namespace tolvane

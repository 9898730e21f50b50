// The lower half of the canonical form, for xml_canon.cpp: where the bytes go, and how characters, references and
// attribute values are written.
#pragma once
#include <cstring>
#include <deque>
#include <unordered_map>

#include "xml/canon/xml_canon.h"
#include "xml/canon/xml_dtd.h"

namespace tolvane {

// Gathers small pieces for a sink.
class CanonOutput {
 public:
  explicit CanonOutput(const XmlCanon::Sink& sink) : m_sink(sink) {}

  void put(std::string_view text) {
    if (!isOn || text.empty()) return;
    if (text.size() > sizeof m_block - m_size) return putLong(text);
    std::memcpy(m_block + m_size, text.data(), text.size());
    m_size += text.size();
  }
  template <class... Texts>
  void putAll(const Texts&... texts) {
    (put(texts), ...);
  }
  void putLines(std::string_view text);    // CR LF and CR become LF
  void putEscaped(std::string_view text);  // the same, with "&", "<" and ">" as references
  void putCharacter(char32_t c);           // of a reference in text
  bool flush();                            // false when the sink has refused anything

  bool isOn = false;

 private:
  void putLong(std::string_view text);

  const XmlCanon::Sink& m_sink;
  bool m_ok = true;
  size_t m_size = 0;
  char m_block[16384];
};

// Resolves references, and keeps what a DTD can make of a small text within bounds.
class CanonReferences {
 public:
  struct Reference {
    const char* end = nullptr;  // behind the ";"; null after a failure, which is logged
    char32_t character = 0;     // either this
    const std::string* entity = nullptr;
  };

  CanonReferences(const _qxXmlDtd& dtd, LogBase& log) : m_dtd(dtd), m_log(log) {}

  // The text begins with "&". `level` is the number of entities that it lies in.
  Reference resolve(std::string_view text, int level);
  bool charge(size_t bytes);  // for what the document repeats without spelling it out

  // Turns an attribute's value as written into its canonical form, which lasts as long as this object.
  bool normalize(std::string_view& value, bool isTokenized, int level);
  std::string_view keep(std::string text) { return m_kept.emplace_back(std::move(text)); }

 private:
  static constexpr int kMaxLevel = 100;
  static constexpr size_t kMaxAddedBytes = 64 << 20;

  bool appendValue(std::string_view value, int level, std::string& out);
  Reference failure(const char* message, std::string_view name);

  const _qxXmlDtd& m_dtd;
  LogBase& m_log;
  size_t m_addedBytes = 0;
  // An entity may appear once in the expansion of a reference of the document, which rules out exponential growth.
  size_t m_expansion = 0;
  std::unordered_map<const std::string*, size_t> m_lastExpansionOf;
  std::deque<std::string> m_kept;
};

// The value of xml:base that says what `reference` says below `base`.
std::string joinXmlBase(std::string_view base, std::string_view reference);

}  // namespace tolvane

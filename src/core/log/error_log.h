// The tree of contexts, messages and data lines that a public object's log consists of. It has no lock.
//
// Every public method writes one, and small methods are called by the million. So an event is only copied to the end of
// one block of memory, which the next call uses again; text, XML and HTML are made when somebody reads them.
#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

namespace tolvane {

class StringBuffer;

// What a public method tells first.
enum class LogHeader : uint8_t { None, Version, Full, Verbose };
struct HeaderLine {
  const char *tag, *value;
};
std::span<const HeaderLine> headerLines(LogHeader header);

// A context holds up to 10000 entries; what comes later is dropped.
class _qxErrorLog {
 public:
  _qxErrorLog() = default;
  _qxErrorLog(const _qxErrorLog&) = delete;
  _qxErrorLog& operator=(const _qxErrorLog&) = delete;
  ~_qxErrorLog();

  void reset();  // only the root context is left
  void setRootName(std::string_view name);

  // startTick 0: not timed.
  void enterContext(std::string_view name, uint32_t startTick, LogHeader header = LogHeader::None);
  // The milliseconds of the context, if it was timed from the beginning and the tick is not 0.
  uint32_t leaveContext(uint32_t endTick);
  bool atRoot() const { return m_innermost == kRoot && m_skippedContexts == 0; }

  void addError(std::string_view text) { add(Kind::Error, "", text); }
  void addInfo(std::string_view text) { add(Kind::Info, "", text); }
  void addData(std::string_view tag, std::string_view value) { add(Kind::Data, tag, value); }

  void renderText(StringBuffer& out) const;
  void renderXml(StringBuffer& out) const;
  void renderHtml(StringBuffer& out) const;

  void copyFrom(const _qxErrorLog& other);
  void takeFrom(_qxErrorLog& other);  // the other is left empty

 private:
  // The tree in the order of its events. Texts follow their record; a context ends with a Leave record.
  enum class Kind : uint8_t { Context, Leave, Error, Info, Data };
  struct Record {
    uint32_t size;      // with the texts, in bytes
    uint32_t tagSize;   // of a tag or a name
    uint32_t textSize;  // of a message or a value
    Kind kind;
    bool measured;      // of a context: ms is how long it took
    LogHeader header;   // of a context: the lines that it begins with
    uint16_t children;  // of a context, so far
    uint32_t ms;        // of an open context: its first tick
    uint32_t parent;    // of a context: where the one around it lies
  };
  static constexpr uint32_t kRoot = UINT32_MAX;
  static constexpr uint32_t kMaxChildren = 10000;
  template <class Format>
  void render(StringBuffer& out) const;

  Record* at(uint32_t offset) const { return reinterpret_cast<Record*>(m_block + offset); }
  uint32_t childrenOfInnermost() const { return m_innermost == kRoot ? m_rootChildren : at(m_innermost)->children; }
  void countChildren(int n);
  Record* append(Kind kind, std::string_view tag, std::string_view text);
  void add(Kind kind, std::string_view tag, std::string_view text);
  bool grow(uint64_t size);

  char* m_block = m_inline;
  uint32_t m_size = 0;
  uint32_t m_capacity = sizeof m_inline;
  uint32_t m_innermost = kRoot;
  uint32_t m_rootChildren = 0;
  uint32_t m_skippedContexts = 0;  // open contexts that had no room any more
  std::unique_ptr<std::string> m_rootName;
  alignas(8) char m_inline[128];  // enough for a call that has nothing to say
};

}  // namespace tolvane

// What a part was when it came: its exact bytes, of which one block serves the whole message. They stand for the part as
// long as nobody changes it, so that signatures hold and labels that don't fit do no harm. One thread at a time may use
// an object.
#pragma once
#include <memory>
#include <string_view>

#include "core/bytes/data_buffer.h"

namespace tolvane {

class StringBuffer;

struct ReceivedText {
  std::string_view text;                    // the part, header included; empty when it was made here
  std::string_view content;                 // what stands behind the header and its empty line
  std::shared_ptr<const DataBuffer> block;  // in which both lie
  // It came in a string, so its letters are UTF-8, whatever charset it names.
  bool isRecoded = false;

  static ReceivedText copyOf(std::string_view text);  // without a content
  bool isKnown() const { return !text.empty(); }
  bool hasContent() const { return content.data() != nullptr; }
  // The lines that say what the content is, such as its type. Appends. `encoding`, which may be null, takes the place of
  // the transfer encoding.
  void appendContentFields(const char* encoding, StringBuffer& out) const;
};

// A value that was read from those bytes. Who wants to change it can't but say so.
template <class Value>
class ReadValue {
 public:
  const Value& operator*() const { return m_value; }
  const Value* operator->() const { return &m_value; }
  Value& change() {
    m_isChanged = true;
    return m_value;
  }
  template <class Use>
  auto changeIf(Use use) {  // `use` gets the value, and tells whether it has changed anything
    const auto result = use(m_value);
    m_isChanged = m_isChanged || result;
    return result;
  }
  Value& read() { return m_value; }  // while the bytes are read, or copied with all that stands beside them
  bool isChanged() const { return m_isChanged; }
  void setChanged(bool isChanged) { m_isChanged = isChanged; }

 private:
  Value m_value;
  bool m_isChanged = false;
};

// Which fields of a header were changed since it was loaded.
class FieldChanges {
 public:
  void note(std::string_view name);
  bool ofContent() const { return m_ofContent; }  // fields that say what the content is
  bool ofOthers() const { return m_ofOthers; }

 private:
  bool m_ofContent = false, m_ofOthers = false;
};

}  // namespace tolvane

// A cursor over what an IMAP server answers: words, numbers, strings of all three kinds, lists in parentheses. It
// copies nothing unless asked, and never reads beyond its text.
//
//   ImapCursor list = ...;               // behind "* 5 FETCH"
//   std::string_view name;
//   list.skip('(');
//   while (list.nextItem(name)) {        // in any order
//     if (name == "UID") list.number(uid);
//     else if (!list.skipValue()) break; // whatever it is
//   }
#pragma once
#include <cstdint>
#include <list>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/bytes/data_buffer.h"
#include "core/string/string_buffer.h"

namespace tolvane {

class LogBase;

// The bytes of literals that were kept out of an answer's text. There they stand behind "{n}" CR LF, at the offset.
struct ImapLiteral {
  uint32_t offset = 0;
  DataBuffer bytes;
};
using ImapLiterals = std::list<ImapLiteral>;
using ImapParams = std::vector<std::pair<std::string, std::string>>;

class ImapCursor {
 public:
  ImapCursor() = default;
  explicit ImapCursor(std::string_view text, ImapLiterals* apart = nullptr) : m_text(text), m_apart(apart) {}

  // All of these pass over white space first.
  char peek();        // 0 at the end
  bool skip(char c);  // passes over this byte, if it is the next one
  bool atEnd() { return peek() == 0; }
  std::string_view rest() const { return m_text.substr(m_at); }

  std::string_view word();     // up to white space or a parenthesis
  bool number(uint32_t& out);  // digits only; out stays when there are none
  // The name of the next item of a list, such as "BODY[HEADER.FIELDS (DATE)]"; false at the closing parenthesis.
  bool nextItem(std::string_view& name);
  bool skipValue();  // a string, an atom, or a list with all that is in it

  // An atom, a quoted string or a literal, appended to out. NIL comes as these three letters, and nothing comes before
  // a closing parenthesis. A string that is cut off gives what there is; a literal fails.
  bool captureToken(StringBuffer& out);
  // The same for a value that may be large: replaces out, and takes over the memory of a literal that was kept apart.
  // NIL gives isNil and no bytes.
  bool captureBytes(DataBuffer& out, bool& isNil);
  // The text of a list without its parentheses, such as that of flags.
  bool captureList(std::string_view& out);
  // NIL, or names and values in turn. Extended values, whose names end in "*", are decoded to UTF-8.
  bool captureParenList(ImapParams& params, LogBase& log);
  // A disposition with its parameters, a bare one, or NIL.
  bool captureDisposition(StringBuffer& disposition, ImapParams& params, LogBase& log);

 private:
  bool isNil();  // and passes over it
  void captureQuotedString(StringBuffer& out);
  bool literalSize(uint32_t& n);  // passes over "{n}" CR LF

  std::string_view m_text;
  size_t m_at = 0;
  ImapLiterals* m_apart = nullptr;
};

}  // namespace tolvane

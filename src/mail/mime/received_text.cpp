/*
 * Keeps the exact bytes of a received part, picks its content fields out of them, and records
 * which kind of header field has changed.
 */
#include "mail/mime/received_text.h"

#include "core/string/string_buffer.h"
#include "core/string/text_view.h"
#include "mail/mime/line_ends.h"

namespace tolvane {

ReceivedText ReceivedText::copyOf(std::string_view text) {
  const auto block = std::make_shared<DataBuffer>();
  if (!block->append(text)) return {};
  // The view points into the block, so the two must travel together. A failed append gives an
  // empty text, for which isKnown() is false.
  return {block->view(), {}, block};
}

void ReceivedText::appendContentFields(const char* encoding, StringBuffer& out) const {
  bool isWanted = false;
  for (LineReader lines(text.substr(0, text.size() - content.size())); lines.next() && !lines.line.empty();) {
    // A folded line has no name of its own, so it shares the fate of the field it continues.
    const bool goesOn = lines.line[0] == ' ' || lines.line[0] == '\t';
    if (!goesOn) {
      const bool isOfEncoding =
          beginsNoCase(lines.line, "content-transfer-encoding") || beginsNoCase(lines.line, "content-length");
      isWanted = beginsNoCase(lines.line, "content-") && !(encoding && isOfEncoding);
    }
    if (!isWanted) continue;
    out.append(lines.line);
    out.appendCRLF();
  }
  if (encoding) out.append3("Content-Transfer-Encoding: ", encoding, "\r\n");
}

void FieldChanges::note(std::string_view name) {
  // What our clients note about a mail, such as its number on the server, is no part of it.
  for (const std::string_view own : {"qxx-imap-", "qxz-", "x-uidl"}) {
    if (beginsNoCase(name, own)) return;
  }
  (beginsNoCase(name, "content-") ? m_ofContent : m_ofOthers) = true;
}

}  // namespace tolvane

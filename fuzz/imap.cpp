// What an IMAP server sends: answers cut out of the stream, and all that is read from them.
#include <algorithm>
#include <cstdlib>

#include "core/log/log_base.h"
#include "fuzz.h"
#include "mail/imap/imap_reader.h"
#include "mail/imap/imap_summary.h"

using namespace tolvane;

// A connection that brings its bytes in pieces of some size.
class Stream : public ReadUntilMatchSrc {
 public:
  Stream(std::string_view bytes, size_t pieceSize) : m_bytes(bytes), m_pieceSize(pieceSize) {}
  DataBufferView* getReadAheadBuffer() override { return &m_readAhead; }
  bool readMoreForMatch(DataBuffer& out, uint32_t maxBytes, MaxWait, bool& ended, _qxIoParams&, LogBase&) override {
    // A piece is never longer than the reader asked for, even if the stream was told to deliver
    // everything at once.
    const std::string_view piece = m_bytes.substr(0, std::min<size_t>(m_pieceSize, maxBytes));
    m_bytes.remove_prefix(piece.size());
    // The end is not reported here; the reader learns of it from the false return and from
    // isConnectedForMatch.
    ended = false;
    return !piece.empty() && out.append(piece);
  }
  bool isConnectedForMatch(LogBase&) override { return !m_bytes.empty(); }

 private:
  std::string_view m_bytes;
  const size_t m_pieceSize;
  DataBufferView m_readAhead;
};

FUZZ(imap_answers, const uint8_t* data, size_t size) {
  const std::string_view bytes(reinterpret_cast<const char*>(data), size);
  LogNull log;
  _qxIoParams io;
  ImapResultSet whole;
  whole.setCommand("SEARCH");
  whole.setTag("aaab");
  // The same bytes arrive on three connections: at once, in pieces of 1 to 7 bytes (7 for an input
  // of 20), and in pieces of 64 KB for the reader that keeps literals apart.
  Stream stream(bytes, SIZE_MAX), pieces(bytes, 1 + size % 7), apart(bytes, 65536);
  DataBuffer room;
  // The three readers share one buffer and take turns, so none may count on finding its own bytes
  // there at its next answer.
  ImapReader reader(stream, MaxWait::ms(1), room, io, log), slow(pieces, MaxWait::ms(1), room, io, log),
      cutting(apart, MaxWait::ms(1), room, io, log);
  for (;;) {
    auto* const answer = StringBuffer::newEmptySb();
    // The answer joins the set before it is read, so the last one, where reading failed, is also
    // there for the calls after the loop.
    whole.getArray().appendSb(answer);
    StringBuffer same, text;
    ImapLiterals literals;
    const bool ok = reader.readAnswer(*answer);
    // Neither the pieces nor the place of the literals make a difference.
    if (slow.readAnswer(same) != ok || cutting.readAnswer(text, &literals) != ok) abort();
    if (!ok) break;
    // Taking literals out must lose nothing: an answer of 30 bytes with a literal of 10 leaves 20
    // in the text, and the sum has to be 30 again.
    uint64_t length = text.getSize();
    for (const ImapLiteral& literal : literals) length += literal.bytes.getSize();
    if (same.view() != answer->view() || length != answer->getSize()) abort();
    // Walks over the whole answer. A closing bracket is no value, so it is skipped by itself; the
    // loop ends when neither step gets further.
    ImapCursor items(text.view(), &literals);
    while (items.skipValue() || items.skip(')')) continue;
  }

  ExtIntArray ids, uids;
  ImapFlags flags;
  ExtPtrArray summaries;
  summaries.ownsObjects = true;
  ImapMsgSummary one;
  // From here on the answers are read together as one set, whatever kinds they are, including
  // those that do not belong to a search.
  whole.getSearchMessageSet(ids, log);
  whole.getUids(uids);
  whole.getFlags(1, true, flags);
  whole.parseMultipleSummaries(summaries, log);
  whole.parseSummary(1, false, one, log);
}

FUZZ(imap_structure, const uint8_t* data, size_t size) {
  LogNull log;
  ImapMsgSummary summary;
  ImapCursor text({reinterpret_cast<const char*>(data), size});
  // The result is ignored: after a failed parse the list of parts must be free of null pointers
  // too.
  summary.parseBodyStructure(text, log);
  for (const ImapMsgPart* part : summary.findBodyParts()) {
    if (!part) abort();
  }
}

/*
 * Splits a message into header fields and body and brings both into the canonical forms that
 * signing and verification hash. The constructor does the splitting once and keeps views only, so
 * the bytes of the message must outlive the object. Fields are held twice, in the order of the
 * message and by name in small letters. Canonical fields are appended to a string, while the body
 * goes straight into a hash, up to a limit if there is one. getTagValue stands apart and reads the
 * tag lists of signatures and key records.
 */
#include "mail/dkim/signed_message.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "core/string/finder.h"
#include "core/string/first_of.h"
#include "core/string/text_view.h"
#include "crypto/hash/hash_engine.h"

namespace tolvane {

static constexpr std::string_view kLineEnd = "\r\n", kBlankLine = "\r\n\r\n";

static bool isBlank(char c) { return c == ' ' || c == '\t'; }

// The keys of m_byName have this form, so a name has to be converted before it is looked up.
static std::string inSmallLetters(std::string_view text) {
  std::string out(text);
  std::transform(out.begin(), out.end(), out.begin(), asciiLower);
  return out;
}

// Where the field ends that begins here: behind the first LF that no blank follows.
static size_t fieldEnd(std::string_view header, size_t from) {
  // In "A: b\r\n c\r\nD: e" the first LF has a blank behind it and is passed over; the second ends
  // the field, and the result is the place of "D". Without another LF the field runs to the end.
  do {
    from = header.find('\n', from);
    if (from == header.npos) return header.size();
    ++from;
  } while (from < header.size() && isBlank(header[from]));
  return from;
}

// An old form of mail has blanks in front of the colon, and programs still read it.
static std::string_view fieldName(std::string_view field) {
  const size_t colon = field.find(':');
  return colon == field.npos ? std::string_view() : trimmedView(field.substr(0, colon));
}

// Without the empty lines at the end, and the last line without its end. Lines of nothing but blanks are empty, too,
// unless the form keeps blanks.
static std::string_view withoutEmptyLines(std::string_view body, bool keepsBlanks) {
  // Takes off one line end per turn. "a\r\n \r\n\r\n" becomes "a", or "a\r\n " when blanks are
  // kept.
  for (;;) {
    size_t end = body.size();
    while (!keepsBlanks && end > 0 && isBlank(body[end - 1])) --end;
    const std::string_view rest = body.substr(0, end);
    if (!rest.ends_with(kLineEnd)) return rest;
    body = rest.substr(0, end - kLineEnd.size());
  }
}

SignedMessage::SignedMessage(std::string_view message) {
  const size_t end = findText(message, kBlankLine);
  m_hasEnd = end != message.npos || message.ends_with(kLineEnd);
  if (end != message.npos) {
    m_header = message.substr(0, end + kLineEnd.size());
    // Cut with blanks kept, which is right for the simple form; hashBody cuts further for the
    // others.
    m_body = withoutEmptyLines(message.substr(end + kBlankLine.size()), true);
  } else {
    // A message that ends in CR LF but has no blank line is a header with an empty body. Otherwise
    // the header goes up to a bare "\n\n", if there is one, so that its fields can still be
    // counted, while hasEnd() refuses the message.
    m_header = m_hasEnd ? message : message.substr(0, findText(message, "\n\n"));
  }
  for (size_t from = 0, next; from < m_header.size(); from = next) {
    next = fieldEnd(m_header, from);
    const std::string_view field = m_header.substr(from, next - from), name = fieldName(field);
    // A line without a name is in neither container, so no signature is computed over it.
    if (name.empty()) continue;
    m_fields.push_back(field);
    m_byName[inSmallLetters(name)].push_back(field);
  }
}

bool SignedMessage::hasEnd(LogBase& log) const {
  return m_hasEnd || refuse("Failed to find end of MIME header (double-CRLF)", log);
}

bool SignedMessage::hasPlainHeader() const {
  // The length is given because the zero would otherwise end the text.
  constexpr std::string_view kEnds("\r\n\0", 3);
  for (size_t at = 0; (at = m_header.find_first_of(kEnds, at)) != m_header.npos; at += kLineEnd.size()) {
    // A CR, LF or zero must begin a CR LF pair, which the loop then steps over as a whole. A lone
    // LF fails, and so does a header that starts with an empty line.
    if (at == 0 || m_header.substr(at, kLineEnd.size()) != kLineEnd) return false;
  }
  return true;
}

int SignedMessage::countHeaderFields(std::string_view name) const {
  const auto found = m_byName.find(inSmallLetters(name));
  return found == m_byName.end() ? 0 : int(found->second.size());
}

std::string_view SignedMessage::getNthHeaderField(std::string_view name, int index) const {
  return index < 0 || index >= countHeaderFields(name) ? std::string_view()
                                                       : m_byName.at(inSmallLetters(name))[size_t(index)];
}

// ---- Header fields ----

// A fold is a line end in front of a blank.
static void appendRelaxedValue(std::string_view value, std::string& out) {
  // A space is written only once another character follows, so a run of blanks and folds gives
  // one: " a\r\n\t b \r\n" becomes "a b". A lone CR inside the value is kept.
  value = trimmedView(value);
  bool blanks = false;
  for (size_t i = 0; i < value.size(); ++i) {
    const char c = value[i];
    if (isBlank(c) || c == '\n' || value.substr(i, 2) == kLineEnd) {
      blanks = true;
      continue;
    }
    if (blanks) out += ' ';
    blanks = false;
    out += c;
  }
}

void appendSignedField(std::string_view field, SignedForm form, std::string& out) {
  // The field brings its own line end along. The other forms lose it and get a new one below.
  if (form == SignedForm::Simple) {
    out += field;
    return;
  }
  if (form == SignedForm::Relaxed) {
    out += inSmallLetters(fieldName(field));
    out += ':';
    appendRelaxedValue(field.substr(field.find(':') + 1), out);
  } else {
    std::copy_if(field.begin(), field.end(), std::back_inserter(out), [](char c) { return !isTextSpace(c); });
  }
  out += kLineEnd;
}

template <class Visit>
static void forEachName(std::string_view list, Visit visit) {
  for (size_t from = 0, end; from <= list.size(); from = end + 1) {
    end = std::min(list.find(':', from), list.size());
    const std::string_view name = trimmedView(list.substr(from, end - from));
    if (!name.empty()) visit(inSmallLetters(name));
  }
}

void SignedMessage::appendListedFields(std::string_view names, SignedForm form, std::string& out, LogBase& log) const {
  TextMap<size_t> taken;
  forEachName(names, [&](const std::string& name) {
    const auto found = m_byName.find(name);
    const size_t count = found == m_byName.end() ? 0 : found->second.size();
    size_t& used = taken[name];
    // Holds also for a name that the message lacks, with 0 on both sides, so `found` is used only
    // when it points to something. Repeated names go from the bottom up: of three fields, the
    // first mention takes index 2 and the second index 1.
    if (used == count) {
      log.LogData("headerNotFound", name.c_str());
      return;
    }
    // An offset and not a pointer, as appending can move the text.
    const size_t start = out.size();
    appendSignedField(found->second[count - ++used], form, out);
    if (log.m_verboseLogging) log.LogData("headerValue", out.c_str() + start);
  });
}

void SignedMessage::appendFieldsBelow(std::string_view field, SignedForm form, std::string& out) const {
  for (const std::string_view other : m_fields) {
    // Addresses give the order, so `field` must be a view into the same message. The field itself
    // is left out.
    if (other.data() > field.data()) appendSignedField(other, form, out);
  }
}

std::string SignedMessage::namesBelow(std::string_view field) const {
  std::string out;
  for (const std::string_view other : m_fields) {
    if (other.data() > field.data()) out.append(out.empty() ? "" : ":").append(fieldName(other));
  }
  return out;
}

std::string SignedMessage::getDomainKeysHdrFieldOrder(std::string_view wanted) const {
  TextMap<int> left;
  forEachName(wanted, [&](const std::string& name) { ++left[name]; });
  std::string out;
  for (const std::string_view field : m_fields) {
    const std::string name = inSmallLetters(fieldName(field));
    const auto found = left.find(name);
    // A match uses up one mention of the name: "to:from" for a message with From, To, To gives
    // "from:to".
    if (found != left.end() && found->second-- > 0) out += (out.empty() ? "" : ":") + name;
  }
  return out;
}

// ---- Body ----

namespace {

// Hands bytes on until the limit is reached and counts them; a limit of 0 means none. With a limit
// of 10, pieces of 8 and 5 bytes put in 8 and 2, and later ones add nothing.
class LimitedHash {
 public:
  LimitedHash(HashState& hash, uint64_t limit) : m_hash(hash), m_limit(limit ? limit : UINT64_MAX) {}
  void add(const char* from, const char* to) {
    const uint64_t n = std::min(uint64_t(to - from), m_limit - m_count);
    m_hash.update(from, n);
    m_count += n;
  }
  void add(std::string_view text) { add(text.data(), text.data() + text.size()); }
  uint64_t count() const { return m_count; }

 private:
  HashState& m_hash;
  const uint64_t m_limit;
  uint64_t m_count = 0;
};

}  // namespace

// What needs no change goes into the hash in long pieces.
static void addWithFewerBlanks(std::string_view body, SignedForm form, LimitedHash& out) {
  // `piece` is where the bytes not yet hashed begin. Relaxed turns "a \t b  \r\n" into "a b\r\n";
  // NoFws makes it "ab\r\n".
  const char *piece = body.data(), *const end = piece + body.size();
  for (const char* p = piece; (p = firstOf<' ', '\t'>(p, end)) != end;) {
    const char* next = p + 1;
    while (next != end && isBlank(*next)) ++next;
    // Blanks at the very end of the body need no case of their own, as hashBody has cut them off
    // already.
    const bool atLineEnd = next != end && (*next == '\n' || (*next == '\r' && next + 1 != end && next[1] == '\n'));
    // What fails this test is a single space inside a relaxed line, which stays part of the piece.
    if (form == SignedForm::NoFws || atLineEnd || next - p > 1 || *p == '\t') {
      out.add(piece, p);
      if (form == SignedForm::Relaxed && !atLineEnd) out.add(" ");
      piece = next;
    }
    p = next;
  }
  out.add(piece, end);
}

uint64_t SignedMessage::hashBody(SignedForm form, uint64_t limit, HashState& hash) const {
  LimitedHash out(hash, limit);
  // m_body has lost its last line end, so one is put back, and it counts towards the limit. "Hi
  // \r\n\r\n" gives 5 bytes in the simple form and 4 in the others. An empty body gives a CR LF in
  // the simple form and nothing in the others.
  if (form == SignedForm::Simple) {
    out.add(m_body);
    out.add(kLineEnd);
  } else if (const std::string_view body = withoutEmptyLines(m_body, false); !body.empty()) {
    addWithFewerBlanks(body, form, out);
    out.add(kLineEnd);
  }
  return out.count();
}

void SignedMessage::hashDomainKeyMessage(std::string_view fields, SignedForm form, HashState& hash) const {
  hash.update(fields.data(), fields.size());
  // Without this, an empty body would still add the blank line, and in the simple form a further
  // CR LF from hashBody.
  if (withoutEmptyLines(m_body, form == SignedForm::Simple).empty()) return;
  hash.update(kLineEnd.data(), kLineEnd.size());
  hashBody(form, 0, hash);
}

// ---- Tags ----

std::string_view getTagValue(std::string_view tags, std::string_view name) {
  // The first tag of that name wins. Cutting at the first "=" keeps base64 padding: "b=ab==" gives
  // "ab==". The value is untrimmed and points into `tags`, which verifyDkim needs to find its
  // place in the field.
  for (size_t from = 0, end; from < tags.size(); from = end + 1) {
    end = std::min(tags.find(';', from), tags.size());
    const std::string_view tag = tags.substr(from, end - from);
    const size_t equals = tag.find('=');
    if (equals != tag.npos && sameNoCase(trimmedView(tag.substr(0, equals)), name)) return tag.substr(equals + 1);
  }
  return {};
}

}  // namespace tolvane

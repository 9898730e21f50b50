/*
 * Reads mailboxes out of address fields and writes them back as header text. AddressReader cuts
 * the text into tokens; parseEmailAddressList gathers names from them and appends a new record for
 * each address, while loadSingleEmailAddr reads the text as one mailbox and turns to the list
 * parser only if it finds no angle brackets. The reader remembers its place, an open group and
 * unclosed quotes between calls, so tokens depend on those before them. On the way out
 * emitAsMimeField filters addresses, encodes or quotes names and folds lines.
 */
#include "mail/mime/email_address.h"

#include <algorithm>
#include <memory>
#include <new>
#include <string>
#include <vector>

#include "core/lists/arrays.h"
#include "core/log/log_base.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "mail/mime/content_type.h"
#include "mail/mime/header_text.h"
#include "mail/mime/line_ends.h"
#include "mail/mime/mime_limits.h"
#include "text/encoding_convert.h"
#include "text/host_name.h"
#include "xml/tree/tree_node.h"

namespace tolvane {

namespace {

constexpr bool endsWord(char c) { return isTextSpace(c) || c == 0 || c == '"' || c == ',' || c == '<' || c == '>'; }

// Distinguished names stand in place of addresses in some systems.
bool looksLikeAddress(std::string_view word) { return word.find('@') != word.npos || word.find("CN=") != word.npos; }

// The words of an address field, one after the other.
class AddressReader {
 public:
  // comma also stands for the ";" that closes a group, nobody for "<>", and word for unquoted
  // text, be it a name or an address. A remark keeps its round brackets. With end, comma, nobody
  // and group the text is empty.
  enum Token { end, comma, angle, nobody, word, phrase, remark, group };

  // A group such as "Friends: joe@a.test, jim@a.test;" may have no members: "undisclosed-recipients:;".
  explicit AddressReader(std::string_view text, bool withGroups = false)
      : m_text(text), m_words(text), m_lastGroupEnd(withGroups ? text.rfind(';') : text.npos) {}

  Token next() {
    // A pass that gives no token still moves on, past a "<" or a lone quote, so the loop ends.
    for (;;) {
      while (m_at < m_text.size() && (isTextSpace(m_text[m_at]) || m_text[m_at] == '>')) ++m_at;
      text.clear();
      if (m_at >= m_text.size() || m_text[m_at] == 0) return end;
      const char c = m_text[m_at];
      if (c == ',' || endsGroup(c)) {
        m_inGroup = m_inGroup && c == ',';
        ++m_at;
        return comma;
      }
      if (beginsGroup(c)) {
        m_inGroup = true;
        ++m_at;
        return group;
      }
      if (c == '<') {
        const size_t behind = m_text.find_first_not_of(" \t\r\n", m_at + 1);
        if (behind != m_text.npos && m_text[behind] == '>') {
          m_at = behind + 1;
          return nobody;
        }
        if (readAngle()) return angle;
      } else if (const size_t behindRemark = c == '(' ? behind(m_at) : 0) {
        text = m_text.substr(m_at, behindRemark - m_at);
        m_at = behindRemark;
        return remark;
      } else if (c == '"') {
        if (const size_t behind = behindQuoted(m_at)) return readQuoted(behind);
        ++m_at;
      } else if (const std::string_view words = m_words.at(m_at); !words.empty()) {
        // Taken whole, so a comma inside doesn't part it as it would in readWord.
        text = words;
        m_at += words.size();
        return phrase;
      } else {
        readWord();
        return word;
      }
    }
  }

  bool isBeforeAngle() const {
    const size_t at = m_text.find_first_not_of(" \t\r\n", m_at);
    return at != m_text.npos && m_text[at] == '<';
  }

  // A remark, such as "(Joe Doe)", and the ";" with which many people part addresses.
  void skipBehindAddress() {
    skipRemark();
    const size_t at = m_text.find_first_not_of(" \t\r\n", m_at);
    if (!m_inGroup && at != m_text.npos && m_text[at] == ';') m_at = at + 1;
  }

  std::string text;  // of the last token

 private:
  void skipRemark() {
    const size_t start = m_text.find_first_not_of(" \t\r\n", m_at);
    if (start == m_text.npos || m_text[start] != '(') return;
    if (const size_t end = behind(start)) m_at = end;
  }

  // The place behind the remark that begins here; 0 when it never closes.
  size_t behind(size_t start) {
    // Remarks nest: "(a (b) c)" counts 1, 2, 1, 0 and ends at the last bracket. Once one is found
    // open, later ones count as plain text too, and the text isn't searched to its end again for
    // each.
    int depth = 0;
    for (size_t at = start; m_remarksClose && at < m_text.size(); ++at) {
      if (m_text[at] == '(') ++depth;
      if (m_text[at] == '\\') {
        ++at;
      } else if (m_text[at] == ')' && --depth == 0) {
        return at + 1;
      }
    }
    m_remarksClose = false;
    return 0;
  }

  bool beginsGroup(char c) const {
    // A ":" opens a group only if a ";" still follows; else it belongs to the word. The test uses
    // m_at, so c has to be the character at that place.
    return c == ':' && !m_inGroup && m_lastGroupEnd != m_text.npos && m_lastGroupEnd > m_at;
  }
  bool endsGroup(char c) const { return c == ';' && m_inGroup; }

  // 0 when the quote never closes: it counts as nothing then, as do all that follow.
  size_t behindQuoted(size_t at) {
    for (++at; m_quotesClose && at < m_text.size(); ++at) {
      if (m_text[at] == '"') return at + 1;
      if (m_text[at] == '\\') ++at;
    }
    m_quotesClose = false;
    return 0;
  }

  Token readQuoted(size_t behind) {
    if (behind < m_text.size() && m_text[behind] == '@') {  // "joe doe"@a.test
      text = m_text.substr(m_at, behind - m_at);
      m_at = behind;
      readWord();
      return word;
    }
    for (size_t i = m_at + 1; i + 1 < behind; ++i) {
      // Unlike in HeaderParams::appendUnquoted, a backslash goes whatever stands behind it: "Lee,
      // \"Ann\"" becomes Lee, "Ann".
      if (m_text[i] == '\\' && i + 2 < behind) ++i;
      text += m_text[i];
    }
    m_at = behind;
    return phrase;
  }

  void readWord() {
    bool isAddress = false;
    for (; m_at < m_text.size() && !endsGroup(m_text[m_at]); ++m_at) {
      if (endsWord(m_text[m_at])) {
        // Old programs put blanks around the dots of a host.
        const size_t next = isAddress ? m_text.find_first_not_of(" \t", m_at) : m_text.npos;
        if (next == m_text.npos || next == m_at || (m_text[next] != '.' && text.back() != '.') ||
            endsWord(m_text[next])) {
          return;
        }
        m_at = next;
      }
      // Besides the signs of endsWord, a remark or a ";" ends an address, but only a ":" that
      // opens a group ends another word.
      if (isAddress ? m_text[m_at] == '(' || m_text[m_at] == ';' : beginsGroup(m_text[m_at])) return;
      if (const size_t end = m_text[m_at] == '(' ? behind(m_at) : 0) {
        text += m_text.substr(m_at, end - m_at);
        // One back, as the loop adds one. The remark is kept with its blanks, so "Bob(at home)" is
        // a single word.
        m_at = end - 1;
        continue;
      }
      isAddress = isAddress || m_text[m_at] == '@';
      text += m_text[m_at];
    }
  }

  // What stands between "<" and ">"; false, behind the "<", when that is nothing or goes on with another mailbox.
  bool readAngle() {
    // m_at moves first: when this returns false, next() goes on behind the "<" and doesn't meet it
    // again.
    size_t start = ++m_at;
    // The way to the host, as old programs write it
    if (m_text.substr(start, 1) == "@") {
      const size_t colon = m_text.find_first_of(":<>", start);
      if (colon != m_text.npos && m_text[colon] == ':') start = colon + 1;
    }
    size_t at = start;
    while (at < m_text.size() && m_text[at] != '>' && m_text[at] != '<' && m_text[at] != ',') {
      const size_t behind = m_text[at] == '"' ? behindQuoted(at) : 0;
      at = behind ? behind : at + 1;
    }
    if (at >= m_text.size() || m_text[at] != '>') return false;
    text = trimmedView(m_text.substr(start, at - start));
    if (text.empty()) return false;
    m_at = at + 1;
    // Remarks
    if (text.starts_with('"') || text.find('@') == text.npos) return true;
    // Each turn removes at least the two brackets; one that never closes ends the loop.
    for (size_t open; (open = text.find('(')) != text.npos;) {
      const size_t close = text.find(')', open);
      if (close == text.npos) break;
      text.erase(open, close + 1 - open);
    }
    return true;
  }

  // A view, so the text has to outlive the reader.
  std::string_view m_text;
  EncodedWords m_words;
  size_t m_at = 0, m_lastGroupEnd;
  bool m_inGroup = false, m_quotesClose = true, m_remarksClose = true;
};

}  // namespace

_qxEmailAddress* _qxEmailAddress::createNewObject() { return new (std::nothrow) _qxEmailAddress; }

void _qxEmailAddress::clear() {
  m_friendlyName.clear();
  m_address.clear();
}

void _qxEmailAddress::set(std::string_view name, std::string_view address) {
  // Both are copied before a field is written, so the arguments may be views of this object's own
  // fields.
  const std::string cleanName = withoutLineEnds(name), cleanAddress = withoutLineEnds(address);
  m_friendlyName.setString(cleanName);
  m_address.setString(cleanAddress);
}

void _qxEmailAddress::copyFrom(const _qxEmailAddress& other) {
  m_friendlyName.setStringSb(other.m_friendlyName);
  m_address.setStringSb(other.m_address);
}

void _qxEmailAddress::decodeName(LogBase& log) {
  StringBuffer name(m_friendlyName.view());
  // Decoding can bring line ends to light that the encoded form didn't show, hence the way through
  // set() afterwards.
  decodeEncodedWords(name, log);
  set(name.view(), std::string(m_address.view()));
}

void _qxEmailAddress::encodeHost() {
  const std::string address(m_address.view());
  // The last "@" counts, since a quoted local part may hold one too. Without any, npos + 1 wraps
  // to 0.
  const size_t host = address.rfind('@') + 1;  // 0 without one
  if (host != 0) m_address.setString(address.substr(0, host) + sentHostName(std::string_view(address).substr(host)));
}

// ---- Reading ----

namespace {

// "Lee, Ann <a@x.test>; Ray, Bob <b@x.test>", as it comes from address books: each piece is one mailbox. Nothing for
// any other list.
std::vector<std::string> partedBySemicolons(std::string_view text) {
  std::vector<std::string> pieces;
  if (text.find(';') == text.npos || findUnquoted(text, ":") < text.size()) return pieces;
  while (!text.empty()) {
    const size_t end = findUnquoted(text, ";");
    const std::string_view piece = trimmedView(text.substr(0, end));
    text.remove_prefix(std::min(end + 1, text.size()));
    if (piece.empty()) continue;
    const size_t open = findUnquoted(piece, "<"), at = piece.find('@', open);
    // A mailbox here has one "<", a ">" at its end, an "@" between them and no unquoted one in
    // front. One piece that fails rejects the whole text, which the caller then reads in the usual
    // way.
    const bool isMailbox = piece.ends_with('>') && at != piece.npos && findUnquoted(piece, "@") >= open &&
                           piece.find('<', open + 1) == piece.npos;
    if (!isMailbox || pieces.size() == kMostMailboxes) return {};
    pieces.emplace_back(piece);
  }
  return pieces;
}

void addToName(std::string_view piece, std::string& name) {
  if (!name.empty()) name += ' ';
  name += piece;
}

}  // namespace

bool _qxEmailAddress::parseEmailAddressList(const char* text, ExtPtrArray& list, LogBase& log) {
  const LogContextExitor context(log, "parseEmailAddressList");
  if (!text) return false;
  if (const std::vector<std::string> mailboxes = partedBySemicolons(text); !mailboxes.empty()) {
    for (const std::string& each : mailboxes) {
      std::unique_ptr<_qxEmailAddress> record(createNewObject());
      if (!record || !record->loadSingleEmailAddr(each.c_str(), log) || !list.appendObject(record.get())) return false;
      record.release();
    }
    return true;
  }
  AddressReader reader(text, true);
  std::string name;
  bool hasName = false;  // and not only remarks
  const int most = list.getSize() + kMostMailboxes;
  const auto append = [&](std::string_view friendlyName, std::string_view address) {
    if (list.getSize() >= most) return refuse("This list has too many addresses.", log);
    std::unique_ptr<_qxEmailAddress> record(createNewObject());
    if (!record) return false;
    record->set(friendlyName, address);
    // Until appendObject succeeds the unique_ptr deletes the record; afterwards it belongs with
    // the list. Entries appended before a failure stay there.
    return list.appendObject(record.get()) && record.release();
  };
  for (;;) {
    const AddressReader::Token token = reader.next();
    if (token == AddressReader::end || token == AddressReader::comma) {
      if (hasName && !append({}, name)) return false;  // a name alone stands for an address
      if (token == AddressReader::end) return true;
      name.clear();
      hasName = false;
    } else if (token == AddressReader::group || token == AddressReader::nobody) {
      name.clear();
      hasName = false;
    } else if (token == AddressReader::angle ||
               (token == AddressReader::word && looksLikeAddress(reader.text) && !reader.isBeforeAngle())) {
      if (!append(name, reader.text)) return false;
      name.clear();
      hasName = false;
      reader.skipBehindAddress();
    } else {
      // A remark joins the name, as in "Bob (home)", but alone it makes no address at the next
      // comma.
      hasName = hasName || token != AddressReader::remark;
      addToName(reader.text, name);
    }
  }
}

bool _qxEmailAddress::loadSingleEmailAddr(const char* text, LogBase& log) {
  const LogContextExitor context(log, "loadSingleEmailAddr");
  clear();
  if (!text) return false;
  // Whatever stands in front of brackets is the name, even if it looks like an address or holds a comma.
  AddressReader reader(text);
  std::string name;
  for (auto token = reader.next(); token != AddressReader::end; token = reader.next()) {
    if (token == AddressReader::angle || (token == AddressReader::nobody && !name.empty())) {
      set(name, reader.text);
      return true;
    }
    if (token == AddressReader::comma) {
      name += ',';
    } else {
      addToName(reader.text, name);
    }
  }
  const auto takeFirst = [this, &log](const char* source) {
    ExtPtrArray list;
    list.ownsObjects = true;
    // The result is ignored, as only the first mailbox counts, even if a later one fails. It has
    // to be copied because the list owns its records and ends with this call.
    parseEmailAddressList(source, list, log);
    const auto* first = static_cast<const _qxEmailAddress*>(list.elementAt(0));
    if (first) copyFrom(*first);
    return first != nullptr;
  };
  if (!takeFirst(text)) return false;
  // Some writers put the quotes around the whole mailbox.
  if (const std::string address(m_address.view()); m_friendlyName.isEmpty() && address.find('<') != address.npos &&
                                                   address.find('>') != address.npos && address[0] != '"') {
    takeFirst(address.c_str());
  }
  return true;
}

void _qxEmailAddress::parseOneOrSeveral(const char* text, ExtPtrArray& list, LogBase& log) {
  const int before = list.getSize();
  parseEmailAddressList(text, list, log);
  bool areSeveral = list.getSize() > before + 1;
  for (int i = before; i < list.getSize() && areSeveral; ++i) {
    areSeveral = static_cast<const _qxEmailAddress*>(list.elementAt(i))->m_address.containsChar('@');
  }
  if (areSeveral) return;
  while (list.getSize() > before) delete list.removeAt(before);
  std::unique_ptr<_qxEmailAddress> one(createNewObject());
  if (one && one->loadSingleEmailAddr(text, log) && list.appendObject(one.get())) one.release();
}

bool _qxEmailAddress::getEmailDomain(const char* text, StringBuffer& out, LogBase& log) {
  out.clearKeepCapacity();
  const std::string_view whole = text ? text : "";
  if (whole.find('@') == whole.npos) return out.setString(trimmedView(whole));
  _qxEmailAddress mailbox;
  if (!mailbox.loadSingleEmailAddr(text, log)) return false;
  const std::string_view address = mailbox.m_address.view();
  if (const size_t at = address.rfind('@'); at != address.npos) return out.setString(address.substr(at + 1));
  // Reached by "a@b <joe>", where the "@" stands in the name only.
  return refuse("Email address not formatted properly", "emailAddress", mailbox.m_address, log);
}

// ---- Changing and writing ----

bool _qxEmailAddress::replaceStrings(const char* find, const char* replacement) {
  const uint32_t count =
      m_address.replaceAllOccurrences(find, replacement) + m_friendlyName.replaceAllOccurrences(find, replacement);
  // The replacement may hold line ends, so both fields go through set() again.
  if (count) set(std::string(m_friendlyName.view()), std::string(m_address.view()));
  return count != 0;
}

bool _qxEmailAddress::toXml(TreeNode& parent) const {
  TreeNode* const address = parent.appendNewChild("address");
  return address && address->appendNewChild("addr", m_address.view()) &&
         address->appendNewChild("name", m_friendlyName.view());
}

namespace {

struct NameStyle {
  uint32_t codePage;
  bool quoteSpecials, encodeNonAscii, qEncoding;
};

// An address as it may stand in a list: what would end it there counts only in a quoted local part.
std::string safeAddress(std::string_view address) {
  std::string safe = withoutLineEnds(address);
  // Without an "@" it may be a distinguished name, whose commas have to stay.
  if (safe.find('@') == safe.npos) return safe;
  const size_t domain = safe.starts_with('"') ? std::max(safe.rfind('"'), size_t(1)) : 0;
  safe.erase(std::remove_if(safe.begin() + ptrdiff_t(domain), safe.end(),
                            [](char c) { return isTextSpace(c) || c == ',' || c == '<' || c == '>'; }),
             safe.end());
  return safe;
}

void appendFriendlyName(std::string_view text, const NameStyle& style, StringBuffer& out, LogBase& log) {
  StringBuffer name(withoutLineEnds(text));
  // Decoded first, so that a name that comes encoded isn't encoded twice.
  if (style.encodeNonAscii) decodeEncodedWords(name, log);
  // Encoding goes before quoting, because encoded words aren't recognized inside quotes. Tabs and
  // line ends count too, as decoding may have brought them.
  if (style.encodeNonAscii && (!name.is7bit() || name.containsAnyOf("\t\r\n"))) {
    HeaderText(name.view(), style.codePage, log).appendName(!style.qEncoding, out);
  } else if (style.quoteSpecials && name.containsAnyOf(" ()<>@,;:\\\".[]")) {
    appendQuotedValue(out, name.view());
  } else {
    out.appendSb(name);
  }
}

}  // namespace

void _qxEmailAddress::emitAsMimeField(const ExtPtrArray& list, uint32_t codePage, bool quoteSpecials,
                                      bool encodeNonAscii, bool qEncoding, StringBuffer& out, LogBase& log) {
  constexpr uint32_t kLongestLine = 68;
  const LogContextExitor context(log, "emitAsMimeField");
  const NameStyle style{codePage ? codePage : uint32_t(CodePage::utf8), quoteSpecials, encodeNonAscii, qEncoding};
  uint32_t lineLength = 0;
  bool isFirst = true;
  for (int i = 0; i < list.getSize(); ++i) {
    const auto* mailbox = static_cast<const _qxEmailAddress*>(list.elementAt(i));
    if (!mailbox) continue;
    StringBuffer item;
    const std::string name(mailbox->m_friendlyName.view()), address = safeAddress(mailbox->m_address.view());
    if (name.empty() || address.empty()) {
      // A name alone takes the place of the address, so it is filtered like one and gets no
      // brackets.
      const std::string only = name.empty() ? address : safeAddress(name);
      if (encodeNonAscii && only.find('@') == only.npos && !is7bit(only.data(), only.size())) {
        appendFriendlyName(only, style, item, log);
      } else {
        item.append(only);
      }
    } else {
      appendFriendlyName(name, style, item, log);
      item.append3(" <", address.c_str(), ">");
    }
    // With two items of 40 characters the first leaves 42, and 42 + 40 is over 68, so the second
    // begins a new line and the count is 42 again. The field name in front isn't counted, and a
    // longer single item isn't cut here.
    const bool breaks = lineLength > 0 && lineLength + item.getSize() > kLongestLine;
    if (!isFirst) out.append(breaks ? ",\r\n " : ", ");
    out.appendSb(item);
    lineLength = (breaks ? 0 : lineLength) + item.getSize() + 2;
    isFirst = false;
  }
}

bool _qxEmailAddress::emitSelfAsMimeField(uint32_t codePage, bool quoteSpecials, bool encodeNonAscii, bool qEncoding,
                                          StringBuffer& out, LogBase& log) const {
  ExtPtrArray list;  // owns nothing
  // The cast only suits the list; emitAsMimeField reads the record as const.
  list.appendObject(const_cast<_qxEmailAddress*>(this));
  emitAsMimeField(list, codePage, quoteSpecials, encodeNonAscii, qEncoding, out, log);
  return true;
}

}  // namespace tolvane

// The recipients of an e-mail. Their lists say where it goes; the fields To and Cc are written from them.
#include <string>

#include "core/lists/pairs.h"
#include "core/lists/text_map.h"
#include "core/log/log_base.h"
#include "core/string/text_view.h"
#include "mail/message/email2.h"
#include "mail/mime/content_type.h"
#include "mail/mime/line_ends.h"

namespace tolvane {

namespace {

constexpr const char* kFieldNames[] = {"To", "Cc", "bcc"};

// Beyond it, who comes is written behind the others, which are not written anew each time.
constexpr int kLongList = 100;

const _qxEmailAddress* mailboxAt(const ExtPtrArray& list, int index) {
  return static_cast<const _qxEmailAddress*>(list.elementAt(index));
}

// An address without the brackets around it; empty for a text that would end it and go on with another one.
std::string plainAddress(std::string_view address) {
  std::string plain = withoutLineEnds(trimmedView(address));
  if (plain.size() > 1 && plain.front() == '<' && plain.back() == '>') plain = plain.substr(1, plain.size() - 2);
  plain = trimmedView(plain);
  const size_t localEnd = plain.starts_with('"') ? plain.rfind('"') : 0;
  const bool isAddress = plain.find('@') != plain.npos;  // or a distinguished name, which has commas of its own
  if (plain.find_first_of(isAddress ? "<>, \t" : "<>", localEnd) != plain.npos) plain.clear();
  return std::string(trimmedView(plain));
}

}  // namespace

void Email2::writeRecipientField(int kind, LogBase& log) {
  if (kind != kTo && kind != kCc) return;
  StringBuffer value;
  const uint32_t codePage = m_common->codePage();
  _qxEmailAddress::emitAsMimeField(recipients(kind), codePage, true, true, useQEncoding(codePage), value, log);
  m_header.replaceField(kFieldNames[kind - 1], value.getString(), log);
}

bool Email2::addRecipient(int kind, const char* name, const char* address, LogBase& log) {
  std::unique_ptr<_qxEmailAddress> mailbox(_qxEmailAddress::createNewObject());
  if (!mailbox) return false;
  std::string plain = plainAddress(address ? address : ""), person(trimmedView(name ? name : ""));
  if (const std::string_view whole = trimmedView(address ? address : ""); plain.empty() && whole.ends_with('>')) {
    // "Joe <joe@x.test>", and nothing else in front or behind
    const size_t open = findUnquoted(whole, "<");
    if (findUnquoted(whole, "@") < open) return false;
    plain = plainAddress(whole.substr(open));
    if (person.empty() && mailbox->loadSingleEmailAddr(address, log)) person = mailbox->m_friendlyName.view();
  }
  if (plain.empty()) return false;
  mailbox->set(person, plain);
  if (!recipientList(kind).change().appendObject(mailbox.get())) return false;
  const _qxEmailAddress& added = *mailbox.release();
  MimeField* const field =
      recipients(kind).getSize() > kLongList && kind != kBcc ? m_header.findField(kFieldNames[kind - 1]) : nullptr;
  if (!field) {
    writeRecipientField(kind, log);
    return true;
  }
  StringBuffer item;
  const uint32_t codePage = m_common->codePage();
  added.emitSelfAsMimeField(codePage, true, true, useQEncoding(codePage), item, log);
  for (const char lineEnd : {'\r', '\n'}) item.removeChar(lineEnd);
  return field->changeValue().append2(", ", item.getString());
}

int Email2::addMultipleRecipients(int kind, const char* text, LogBase& log) {
  ExtPtrArray& list = recipientList(kind).change();
  const int before = list.getSize();
  _qxEmailAddress::parseEmailAddressList(text, list, log);
  for (int i = before; i < list.getSize(); ++i) static_cast<_qxEmailAddress*>(list.elementAt(i))->decodeName(log);
  if (list.getSize() > before) writeRecipientField(kind, log);
  return list.getSize() - before;
}

void Email2::clearRecipients(int kind) {
  recipientList(kind).change().deleteAll();
  if (kind >= kTo && kind <= kBcc) m_header.removeField(kFieldNames[kind - 1], true);
}

void Email2::copyRecipients(const Email2& other) {
  for (const int kind : {kTo, kCc, kBcc}) {
    const ExtPtrArray& source = other.recipients(kind);
    for (int i = 0; i < source.getSize(); ++i) {
      std::unique_ptr<_qxEmailAddress> copy(_qxEmailAddress::createNewObject());
      if (!copy) return;
      copy->copyFrom(*mailboxAt(source, i));
      if (recipientList(kind).change().appendObject(copy.get())) copy.release();
    }
  }
}

void Email2::copyRecipientsFrom(const Email2& other, LogBase& log) {
  if (this == &other) return;
  copyRecipients(other);
  for (const int kind : {kTo, kCc}) {
    if (other.getNumRecipients(kind) > 0) writeRecipientField(kind, log);
  }
}

const _qxEmailAddress* Email2::getRecipient(int kind, int index) const { return mailboxAt(recipients(kind), index); }

bool Email2::getRecipientFull(int kind, int index, StringBuffer& out, LogBase& log) const {
  const _qxEmailAddress* mailbox = getRecipient(kind, index);
  return mailbox && mailbox->emitSelfAsMimeField(0, true, false, false, out, log);
}

bool Email2::getAllRecipientAddressesA(int kind, ExtPtrArraySb& out, const ExtPtrArray& patterns, LogBase&) const {
  const auto inSmallLetters = [](const StringBuffer& text) {
    StringBuffer lower(text.view());
    lower.toLowerCase();
    return std::string(lower.view());
  };
  TextSet<> seen;
  for (int i = 0; i < out.getSize(); ++i) seen.insert(inSmallLetters(*out.sbAt(i)));
  for (int i = 0; i < getNumRecipients(kind); ++i) {
    StringBuffer address(getRecipient(kind, i)->m_address.view());
    applyReplacePatterns(patterns, address);
    // What was put in must not bring a second one. What is none as it stands is left to the envelope, which counts it
    // among the refused: nobody is left out in silence.
    const std::string plain = plainAddress(address.view()), whole = withoutLineEnds(trimmedView(address.view()));
    address.setString(plain.empty() ? whole : plain);
    if (address.isEmpty() || !seen.insert(inSmallLetters(address)).second) continue;
    if (!out.appendString(address.getString())) return false;
  }
  return true;
}

bool Email2::getAllRecipientAddressesA(ExtPtrArraySb& out, const ExtPtrArray& patterns, LogBase& log) const {
  bool isComplete = true;
  for (const int kind : {kTo, kCc, kBcc})
    isComplete = getAllRecipientAddressesA(kind, out, patterns, log) && isComplete;
  return isComplete;
}

}  // namespace tolvane

// Copies of an e-mail, and what answers and forwards make of them.
#include <algorithm>
#include <string>

#include "core/lists/pairs.h"
#include "core/log/log_base.h"
#include "core/string/text_view.h"
#include "docs/html/html_help.h"
#include "mail/message/email2.h"
#include "mail/message/email_shown_items.h"
#include "mail/mime/line_ends.h"

namespace tolvane {

// ---- Copying ----

Email2::Part Email2::clone_v3(bool shareBodies, LogBase& log) const {
  const LogContextExitor context(log, "clone_v3");
  Ref<_qxEmailCommon> common(new (std::nothrow) _qxEmailCommon);
  if (!common) return {};
  // The copy gets a common object of its own, so that a later change of its charset doesn't reach
  // the original.
  common->copyCommonFrom(*m_common);
  return copyTree(*common, shareBodies);
}

// Copies this part and, by recursion, all below it. They all use the one common object passed in.
Email2::Part Email2::copyTree(_qxEmailCommon& common, bool shareBodies) const {
  Part copy = createNewPart(common);
  if (!copy) return copy;
  if (shareBodies && (typeBeginsWith("image/") || typeBeginsWith("application/pdf"))) {
    // The copy only points at the bytes here. With shareBodies the original has to outlive the
    // copy and must keep these bodies unchanged.
    copy->m_body.read().borrowData(const_cast<uint8_t*>(m_body->getData()), m_body->getSize());
  } else {
    copy->m_body.read().appendDb(*m_body);
  }
  copy->copyHeadFrom(*this);
  copy->m_received = m_received;
  copy->m_wasOpened = m_wasOpened;
  copy->m_wasSigned = m_wasSigned;
  copy->m_parts.read().reserve(m_parts->size());
  for (const Part& part : *m_parts) {
    if (Part child = part->copyTree(common, shareBodies)) copy->m_parts.read().push_back(std::move(child));
  }
  // Comes last, once body and parts are filled, so that the copy counts as changed exactly where
  // the original does.
  copy->m_body.setChanged(m_body.isChanged());
  copy->m_parts.setChanged(m_parts.isChanged());
  return copy;
}

// All but the body, the parts and the common object.
void Email2::copyHeadFrom(const Email2& other) {
  m_header.copyFrom(other.m_header);
  m_contentType.copyFrom(other.m_contentType);
  m_disposition.setStringSb(other.m_disposition);
  m_transferEncoding.setStringSb(other.m_transferEncoding);
  m_contentId.setStringSb(other.m_contentId);
  m_filename.setStringSb(other.m_filename);
  m_keepsCharset = other.m_keepsCharset;
  m_attachmentCodePage = other.m_attachmentCodePage;
  m_date = other.m_date;
  m_isDateMade = other.m_isDateMade;
  m_from.copyFrom(other.m_from);
  // Emptied first, so that no recipients from before remain beside the copied ones.
  for (ReadValue<ExtPtrArray>* list : {&m_to, &m_cc, &m_bcc}) list->read().deleteAll();
  copyRecipients(other);
  for (const auto list : {&Email2::m_to, &Email2::m_cc, &Email2::m_bcc}) {
    (this->*list).setChanged((other.*list).isChanged());
  }
}

Email2::Part Email2::cloneAndReplace(bool shareBodies, const ExtPtrArray& patterns, LogBase& log) const {
  const LogContextExitor context(log, "cloneAndReplace");
  Part copy = clone_v3(shareBodies, log);
  if (copy) copy->replaceStrings(patterns, log);
  return copy;
}

void Email2::applyReplacePatterns(const ExtPtrArray& patterns, StringBuffer& text) {
  for (int i = 0; i < patterns.getSize(); ++i) {
    // The pairs work one after another on the same text: with A to B and then B to C, an A ends up
    // as C.
    const auto& pair = *static_cast<const StringPair*>(patterns.elementAt(i));
    text.replaceAllOccurrences(pair.getKey(), pair.getValue());
  }
}

void Email2::replaceStrings(const ExtPtrArray& patterns, LogBase& log) {
  const LogContextExitor context(log, "replaceStrings");
  // A missing type counts as text. Files keep their bytes, though their names and header fields
  // are still replaced.
  const bool isBody = !m_keepsCharset && (m_contentType.m_contentType.isEmpty() || typeBeginsWith("text"));
  const auto replaceIn = [&patterns](const StringBuffer& text, auto set) {
    StringBuffer replaced(text.view());
    applyReplacePatterns(patterns, replaced);
    // The setter runs only for a real difference, so a name without a match doesn't cause its
    // fields to be written again.
    if (replaced.view() != text.view()) set(replaced.getString());
  };
  replaceIn(m_filename, [&](const char* name) { setFilename(name, log); });
  replaceIn(m_contentType.m_name, [&](const char* name) {
    m_contentType.m_name.setString(name);
    refreshContentTypeHeader(log);
  });
  for (int i = 0; i < patterns.getSize(); ++i) {
    const auto& pair = *static_cast<const StringPair*>(patterns.elementAt(i));
    const std::string_view key = pair.getKey(), value = pair.getValue();
    if (key.empty()) continue;
    // Searched first, so that a body without the key isn't touched by changeBody.
    if (isBody && m_body->findBytes(key.data(), key.size())) {
      // Has to be asked before the replacement. If a flowed body relied on flowing already, it
      // stays flowed. If it didn't, and the new value brings in, say, a line with a blank at its
      // end, flowing is stopped, as readers would join that line to the next.
      const bool wasFlowing = m_contentType.m_formatFlowed && !staysWhenFlowing(m_body->view());
      changeBody().replaceAllOccurances(key.data(), uint32_t(key.size()), value.data(), uint32_t(value.size()));
      if (!wasFlowing && !staysWhenFlowing(m_body->view())) stopFlowing(log);
    }
    m_header.replaceInValues(pair.getKey(), pair.getValue(), log);
    // The sender is held both as a mailbox and as a header field, so a change of the one is
    // written to the other. The recipients below follow the same rule.
    if (m_from.replaceStrings(pair.getKey(), pair.getValue())) writeMailboxField("From", m_from, log);
    for (const int kind : {kTo, kCc, kBcc}) {
      const bool wasReplaced = recipientList(kind).changeIf([&](ExtPtrArray& list) {
        bool isChanged = false;
        for (int j = 0; j < list.getSize(); ++j) {
          auto& mailbox = *static_cast<_qxEmailAddress*>(list.elementAt(j));
          // The call stands in front of isChanged on purpose. The other way round, the first hit
          // would keep the remaining mailboxes from being replaced.
          isChanged = mailbox.replaceStrings(pair.getKey(), pair.getValue()) || isChanged;
        }
        return isChanged;
      });
      if (wasReplaced) writeRecipientField(kind, log);
    }
  }
  for (const Part& part : *m_parts) part->replaceStrings(patterns, log);
}

// ---- As a web page ----

void Email2::dropUnreferencedStrictAttachments(const ShownItems& shown, LogBase& log) {
  std::erase_if(m_parts.change(), [&](const Part& part) {
    if (!part->isStrictAttachment()) return false;
    // An attachment that the page refers to by its Content-ID stays, since the page would lose the
    // image otherwise.
    if (shown.has(part->m_contentId.view())) {
      log.LogInfo("Not removing attachment because Content-ID is found in HTML body.");
      log.LogDataSb("contentId", part->m_contentId);
      return false;
    }
    const LogContextExitor context(log, "removingStrictAttachment");
    for (const auto& [tag, field] :
         {std::pair{"contentType", "Content-Type"}, std::pair{"contentDisposition", "Content-Disposition"},
          std::pair{"contentId", "Content-ID"}, std::pair{"contentLocation", "Content-Location"}}) {
      log.LogDataSb(tag, StringBuffer(part->m_header.valueOf(field)));
    }
    return true;
  });
  // Goes down only into related and mixed parts, and only after this level has been thinned out.
  for (const Part& part : *m_parts) {
    if (part->isMultipartRelated() || part->hasType("multipart/mixed")) {
      part->dropUnreferencedStrictAttachments(shown, log);
    }
  }
}

Email2::Part Email2::cloneToMht2(std::string_view html, LogBase& log) const {
  const LogContextExitor context(log, "cloneToMht2");
  // Bodies are really copied, because the page is changed below and the result must not depend on
  // this e-mail.
  Part copy = clone_v3(false, log);
  if (!copy) return copy;
  copy->fixRelated(log);
  copy->dropUnreferencedStrictAttachments(ShownItems(html), log);
  // Browsers show the first part only, so the page comes to the top.
  Email2* const page = copy->getHtmlAlternative();
  if (page) {
    for (const Email2* const rest : copy->getRestOfBody(*page)) {
      // Moves each further piece of the body behind the page, in order. The extracted part lives
      // until the end of the statement, which is long enough for its view to be appended.
      page->changeBody().append(copy->extractPart(*rest)->m_body->view());
    }
  }
  Part made;
  // Without HTML the plain text becomes a page. It is escaped before the tags go around it, so
  // that "a < b" is shown as written.
  if (!page) {
    StringBuffer text;
    copy->getPlainTextBody(text, log);
    text.toCRLF();
    text.escapeXmlChars();
    DataBuffer body;
    body.append("<html><head/><body><pre>");
    body.appendSb(text);
    body.append("</pre></body></html>");
    made = createNewPart(copy->common());
    if (!made || !made->setBody(body, true, "text/html", nullptr, log)) return {};
  } else if (page != copy.get()) {
    // A related enclosure that holds the page is taken out as a whole, so that its images come
    // along. Otherwise the page goes alone. If the copy itself is that enclosure, it is already at
    // the top and nothing is made.
    Email2* const related = copy->findEnclosure(kRelated);
    made =
        related == copy.get() ? Part() : copy->extractPart(related && related->getHtmlAlternative() ? *related : *page);
  }
  if (!made) return copy;
  // The rest of the header moves to the new top, but the content fields described the old
  // structure and would contradict those of the page.
  copy->m_header.removeFieldsWithPrefix("content-");
  for (int i = 0; i < copy->m_header.getNumFields(); ++i) {
    const MimeField& field = *copy->m_header.fieldAt(i);
    made->m_header.addField(field.name().view(), field.value().getString(), false, log);
  }
  return made;
}

// ---- Answers and forwards ----

struct Email2::Quoted {
  StringBuffer from, date, to, cc, subject;
};

// Has to run before convertToQuoting clears the sender, the recipients and the header.
void Email2::readQuoted(Quoted& quoted, LogBase& log) const {
  getFromText(quoted.from, log);
  quoted.date.setString(m_header.valueOf("Date"));
  quoted.subject.setString(getSubject());
  _qxEmailAddress::emitAsMimeField(*m_to, 0, true, false, true, quoted.to, log);
  _qxEmailAddress::emitAsMimeField(*m_cc, 0, true, false, true, quoted.cc, log);
}

// The text in front of a quoted body. What comes from the mail is text in the HTML form, and no markup.
void Email2::prependQuoted(const Quoted& quoted, bool asHtml, LogBase& log) {
  StringBuffer block(asHtml ? "<p>-----Original Message-----<br>" : "-----Original Message-----\r\n");
  const auto line = [&](const char* label, const StringBuffer& value, const char* end) {
    StringBuffer text(value.view());
    if (asHtml) {
      // Escaping comes first, or the line breaks put in by the next step would be escaped as well.
      text.escapeXmlChars();
      text.replaceAllOccurrences("\r\n", "<br>");
    }
    // Without a blank behind it: readers would join the next line to it.
    block.append3(label, text.isEmpty() ? "" : " ", text.getString());
    block.append(end);
  };
  const char* const end = asHtml ? "<br>" : "\r\n";
  line("From:", quoted.from, end);
  line("Sent:", quoted.date, end);
  // To and CC lines are left out if empty, while From, Sent and Subject appear in any case.
  if (!quoted.to.isEmpty()) line("To:", quoted.to, end);
  if (!quoted.cc.isEmpty()) line("CC:", quoted.cc, end);
  line("Subject:", quoted.subject, asHtml ? "<p>" : "\r\n\r\n");
  log.LogInfo(asHtml ? "Prepending to HTML body" : "Prepending to plain-text body");
  // The body may be an enclosure, such as a page with its images. The block then goes into its
  // first leaf, in front of the text.
  firstLeaf().changeBody().prepend(block.getString(), block.getSize());
}

// What was signed stays. With a text that has changed, the signature would look forged.
void Email2::dropSignatures(LogBase& log) {
  if (isMultipartSigned() && !m_parts->empty()) {
    // The first part of a signed message is what was signed, and the others are dropped: signed [
    // text, signature ] becomes mixed [ text ]. The boundary can stay, since the type alone
    // changes its meaning.
    m_parts.change().resize(1);
    setContentType({.type = "multipart/mixed", .boundary = m_contentType.m_boundary.getString()}, log);
  }
  for (const Part& part : *m_parts) part->dropSignatures(log);
}

void Email2::convertToQuoting(const char* prefix, LogBase& log) {
  // Runs before the bodies are looked up, as it changes the tree they are found in.
  dropSignatures(log);
  const std::vector<Email2*> bodies = getAlternatives();
  // The quoted block needs a text to stand in. If there is none, or only an invitation, an empty
  // one is added.
  if (bodies.empty() || (bodies.size() == 1 && bodies.front()->hasType("text/calendar"))) {
    log.LogInfo("This email has no plain-text or HTML body...");
    // The mixed enclosure makes the former content a neighbour of the new text. As its
    // alternative, one of the two would be hidden.
    if (!isMultipartMixed()) convertToMultipartX("multipart/mixed", log);  // readers show both
    DataBuffer empty;
    addAlternativeBody(empty, true, "text/plain", nullptr, log);
  }
  Quoted quoted;
  readQuoted(quoted, log);
  const std::string subject = prefix + std::string(quoted.subject.view());
  // Written ahead of the clean-up below, which spares the Subject field.
  m_header.replaceFieldEx("Subject", subject.c_str(), false, true, log);

  Email2* text = getPlainTextAlternative();
  Email2* html = getHtmlAlternative();
  // A body that is neither plain text nor HTML is quoted as if it were plain text.
  if (!text && !html) text = getAlternativePart(0);
  const auto holdsPage = [](const Email2& part) {
    // The first 2000 bytes are enough to tell, and they keep the search short for long bodies.
    const std::string_view start = part.m_body->view().substr(0, 2000);
    return findNoCase(start, "<html") != start.npos || findNoCase(start, "<body") != start.npos;
  };
  // A page that calls itself plain text gets the block as HTML. If a real HTML body exists too,
  // only that one gets a block.
  if (text && holdsPage(*text)) {
    if (!html) html = text;
    text = nullptr;
  }
  if (text) text->prependQuoted(quoted, false, log);
  if (html) html->prependQuoted(quoted, true, log);

  // From here on the addresses of the former mail are gone, so whatever is needed of them has to
  // be read earlier.
  for (const int kind : {kTo, kCc, kBcc}) clearRecipients(kind);
  // All others speak of the way of the former mail, of its list, or to programs on behalf of its sender.
  m_header.keepOnly({"Subject", "References", "In-Reply-To", kSendSigned, kSendEncrypted});
  m_from.clear();
  m_common->forgetHowItCame();
  m_header.replaceField("MIME-Version", "1.0", log);
  // The former date and ID are gone with the other fields, and the result is a message of its own
  // that needs new ones.
  setDateNow(log);
  generateMessageId(log);
  m_header.replaceField("X-Priority", "3 (Normal)", log);
}

void Email2::convertToForward(LogBase& log) {
  const LogContextExitor context(log, "convertToForward");
  convertToQuoting("FW: ", log);
}

void Email2::convertToReply(LogBase& log) {
  const LogContextExitor context(log, "convertToReply");
  StringBuffer name;
  // Name, address and IDs are copied out now, because convertToQuoting clears the sender and most
  // of the header.
  getFromName(name, log);
  const std::string address(m_from.m_address.view()), answered(m_header.valueOf("Message-ID"));
  std::string conversation(m_header.valueOf("References"));
  // If the mail names no conversation, the one message it answered stands in for it.
  if (conversation.empty()) conversation = m_header.valueOf("In-Reply-To");
  if (!conversation.empty()) conversation += ' ';
  convertToQuoting("RE: ", log);
  // Comes after the quoting, which has given a mail with nothing but an invitation a text of its
  // own. That text remains when the invitation goes.
  removeAlternative("text/calendar", log);  // an invitation, which isn't ours
  addRecipient(kTo, name.getString(), address.c_str(), log);
  // By these fields mail programs put the answer into its conversation.
  m_header.replaceField("In-Reply-To", answered.c_str(), log);
  // The answered message goes to the end of the chain: with references a and b and the message c,
  // the field becomes a b c. If the mail had no ID, both fields get an empty value instead of the
  // former one.
  m_header.replaceField("References", answered.empty() ? "" : (conversation + answered).c_str(), log);
}

}  // namespace tolvane

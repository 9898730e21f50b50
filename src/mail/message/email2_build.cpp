// Adding bodies, related items and attachments: where each goes in the tree.
//
//   a text and HTML             multipart/alternative [ text/plain, text/html ]
//   HTML with images            multipart/related [ text/html, image ... ]
//   both                        multipart/alternative [ text/plain, multipart/related [ text/html, image ... ] ]
//   with attachments            multipart/mixed [ what there was, attachment ... ]
#include <algorithm>
#include <string>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "io/file_sys.h"
#include "mail/message/email2.h"
#include "mail/mime/content_type_table.h"
#include "mail/mime/file_name.h"
#include "mail/mime/mime_boundary.h"
#include "text/encoding_convert.h"
#include "text/unicode.h"

namespace tolvane {

// ---- Enclosures ----

void Email2::convertToMultipartX(const char* type, LogBase& log) {
  if (log.m_verboseLogging) {
    log.LogData("multipartContentType", type);
    log.LogData("m_contentType", getContentType());
  }
  // The content moves down into a new part while this object stays where it is and turns into the
  // enclosure, so pointers to it and its place in the tree stay good. If no part can be made,
  // nothing has been changed yet.
  Part part = createNewPart(*m_common);
  if (!part) return;
  // All that is said of the content goes with it.
  for (int i = 0; i < m_header.getNumFields(); ++i) {
    const MimeField& field = *m_header.fieldAt(i);
    // Only the fields that describe the content go along. Subject, From and the like belong to the
    // message and stay on this object.
    if (!beginsNoCase(field.name().view(), "content-")) continue;
    part->m_header.addField(field.name().view(), field.value().getString(), false, log);
  }
  part->m_contentType.copyFrom(m_contentType);
  // A missing type means text/plain in MIME. Naming it here also lets the test for an empty text
  // below recognize a message that nothing was written into yet.
  if (part->m_contentType.m_contentType.isEmpty()) part->m_contentType.m_contentType.setString("text/plain");
  part->m_transferEncoding.takeSb(m_transferEncoding);
  part->m_disposition.takeSb(m_disposition);
  part->m_filename.takeSb(m_filename);
  part->m_contentId.takeSb(m_contentId);
  // These two speak of the bytes of the body, so they leave with it. The enclosure has to start
  // without them.
  part->m_keepsCharset = std::exchange(m_keepsCharset, false);
  part->m_attachmentCodePage = std::exchange(m_attachmentCodePage, 0);
  part->m_body.change().takeData(m_body.change());
  part->m_parts.change().swap(m_parts.change());
  part->refreshContentTypeHeader(log);

  // The enclosure gets a boundary of its own. The part keeps the one it copied above, so that a
  // multipart inside another never shares its separator.
  StringBuffer boundary;
  generateMimeBoundary(boundary);
  setContentType({.type = type, .boundary = boundary.getString()}, log);
  // Walks the fields of the part, not of this object, because the loop removes from the latter.
  // Content-Type is spared: by now it describes the enclosure.
  for (int i = 0; i < part->m_header.getNumFields(); ++i) {
    const std::string_view name = part->m_header.fieldAt(i)->name().view();
    if (!sameNoCase(name, "content-type")) m_header.removeField(name, true);
  }
  // An empty text isn't kept. A new e-mail that gets just a PDF becomes mixed [ pdf ] and not
  // mixed [ empty text, pdf ].
  const bool isEmptyText = part->hasType("text/plain") && part->m_body->isEmpty();
  if (!isEmptyText) m_parts.change().push_back(std::move(part));
}

Email2::Part Email2::createEnclosure(_qxEmailCommon& common, const char* type, LogBase& log) {
  // Unlike convertToMultipartX, this leaves the tree alone. The enclosure comes back empty and
  // belongs to the caller, who fills it and inserts it.
  Part part = createNewPart(common);
  if (!part) return part;
  StringBuffer boundary;
  generateMimeBoundary(boundary);
  part->setContentType({.type = type, .boundary = boundary.getString()}, log);
  return part;
}

// The part of a mixed message that is its text, with all that belongs to it, or -1. Mailing lists add a text of their
// own behind it.
int Email2::indexOfText() const {
  // A related part counts without a look inside. Any other part has to be no named file and to
  // hold at least one body.
  const auto isText = [](const Part& part) {
    return part->isMultipartRelated() || (!part->isNamedFile() && !part->getAlternatives().empty());
  };
  const auto found = std::find_if(m_parts->begin(), m_parts->end(), isText);
  // The first match wins, so that mixed [ text, pdf, list footer ] gives 0 and not 2.
  return found == m_parts->end() ? -1 : int(found - m_parts->begin());
}

// The part that holds the text, if new bodies have to go into it: readers show one of several alternatives, and would hide
// the files and reports that stand beside the former text. A signature over a text alone is spared.
Email2* Email2::getPartAroundText() const {
  if (!isMultipartMixed() && !isMultipartSigned() && !isMultipartReport()) return nullptr;
  // With no text the index is -1, and the test for null below covers that case.
  Email2* const text = getPart(indexOfText());
  // For signed [ mixed [ text, pdf ], signature ] this gives the inner mixed part, and for report
  // [ text, status ] the text. For mixed [ text, pdf ] it gives null, since callers handle a plain
  // mixed message themselves.
  return text && (isMultipartReport() || text->isMultipartMixed() || text->getPartAroundText()) ? text : nullptr;
}

Email2* Email2::getOrCreateAlternativeEnclosure(LogBase& log) {
  if (Email2* const enclosure = findEnclosure(kAlternative)) return enclosure;
  // The text part is searched and converted in the same way, so the recursion goes down until no
  // wrapper is left around the text.
  if (Email2* const text = getPartAroundText()) return text->getOrCreateAlternativeEnclosure(log);
  if (log.m_verboseLogging) log.LogInfo("Adding an alternative MIME enclosure...");
  if (isMultipartMixed()) {
    const int text = indexOfText();
    // Made before the text is taken out, so that a failure leaves the tree as it was.
    Part enclosure = createEnclosure(*m_common, "multipart/alternative", log);
    if (!enclosure) return nullptr;
    if (text >= 0) enclosure->insertPart(removePartAt(text), -1);  // it is one of the alternatives
    // The enclosure takes the first place, in front of the attachments: mixed [ text/plain, pdf ]
    // becomes mixed [ alternative [ text/plain ], pdf ].
    insertPart(std::move(enclosure), 0);
  } else {
    convertToMultipartX("multipart/alternative", log);
  }
  // Looked up again, because the conversion returns nothing and may have failed. Callers have to
  // expect null.
  return findEnclosure(kAlternative);
}

bool Email2::addCalendarAlternative(Part part, const char* replacedType, LogBase& log) {
  // An empty part is what a failed creation returns, so callers can pass its result on without a
  // test.
  if (!part) return false;
  removeAlternative(replacedType, log);  // which may leave no enclosure
  Email2* const enclosure = getOrCreateAlternativeEnclosure(log);
  if (!enclosure) return false;
  // The last place matters: MIME orders alternatives from the plainest to the preferred one.
  enclosure->insertPart(std::move(part), -1);
  return true;
}

Email2::Part Email2::createCalendarAlternative(_qxEmailCommon& common, DataBuffer& body, const char* method,
                                               uint32_t codePage, LogBase& log) {
  Part part = createNewPart(common);
  if (!part) return part;
  part->setContentType({.type = "text/calendar", .codePage = codePage}, log);
  // The method, such as REQUEST, goes straight into the parameters, behind the back of the header.
  // That is why the Content-Type field is written anew right after it.
  part->m_contentType.m_otherParams.addParam("method", std::string(trimmedView(method)).c_str(), false);
  part->refreshContentTypeHeader(log);
  part->setTransferEncoding("base64", log);
  // Takes the bytes out of the caller's buffer, which must not be used for them afterwards.
  part->m_body.change().takeData(body);
  return part;
}

// ---- Parts made of files and bytes ----

namespace {

bool loadBody(const char* path, const char* context, DataBuffer& body, LogBase& log) {
  const LogContextExitor loading(log, context);
  return body.loadFileUtf8(path, &log);
}

bool fileExists(const char* path, LogBase& log) {
  // A null path and an empty one are refused like a file that isn't there, and the refusal is
  // logged here so that callers just return.
  if (path && *path && FileSys::fileExistsUtf8(path, &log)) return true;
  return refuse("File does not exist, or cannot open file.", "filename", path ? path : "", log);
}

}  // namespace

// Texts keep their bytes and their charset, and say which it is where that can be seen.
Email2::Part Email2::createFilePart(_qxEmailCommon& common, const char* name, const char* type, const char* namedBy,
                                    const char* unknownType, DataBuffer& body, LogBase& log) {
  Part part = createNewPart(common);
  if (!part) return part;
  StringBuffer found;
  // A type from the caller wins over the file name. If it is blank, the name isn't asked either,
  // and unknownType is used.
  if (type) {
    found.setString(trimmedView(type));
  } else {
    contentTypeForFilename(namedBy, found);
  }
  // Decided before unknownType fills the gap, so a file of unknown type is never treated as text.
  const bool isText = beginsNoCase(found.view(), "text");
  if (found.isEmpty()) found.setString(unknownType);
  // Marks the body as the bytes of a file. getText then looks at the part's own code page, and
  // replaceStrings leaves the body alone.
  part->m_keepsCharset = true;
  const std::string_view bytes = body.view();
  // A text with an umlaut as C3 BC is valid UTF-8 and gets that code page. The same letter as the
  // single byte FC fails the test, and no code page is set. Pure ASCII needs none.
  if (isText && !body.is7bit() && isValidUtf8(bytes.data(), bytes.size(), uint32_t(bytes.size()))) {
    part->m_attachmentCodePage = CodePage::utf8;
  }
  part->setContentType({.type = found.getString(), .name = name}, log);
  part->setTransferEncoding(isText ? "quoted-printable" : "base64", log);
  // Has to come after the tests above, since the view named bytes looks into this buffer.
  part->m_body.change().takeData(body);
  return part;
}

Email2::Part Email2::createAttachment(_qxEmailCommon& common, std::string_view path, const char* type, DataBuffer& body,
                                      LogBase& log) {
  // Just the last piece of the path is sent, so that no directories of the sender's machine get
  // into the mail. The name also decides the type if none was given, even when it is the
  // substitute.
  std::string name(trimmedView(withoutDirectory(path)));
  if (name.empty()) name = "attach.dat";
  Part part = createFilePart(common, name.c_str(), type, name.c_str(), "application/octet-stream", body, log);
  if (part) part->setDispositionAndFilename("attachment", name.c_str(), log);
  return part;
}

// ---- Related items ----

Email2::Part Email2::createLocated(_qxEmailCommon& common, const char* name, const char* namedBy, DataBuffer& body,
                                   LogBase& log) {
  // The type comes from namedBy and not from name: an item called "logo" that was loaded from
  // "logo.png" still becomes an image.
  Part part = createFilePart(common, name, nullptr, namedBy, "application/octet-stream", body, log);
  if (!part) return part;
  part->setDispositionAndFilename("inline", name, log);
  // The HTML refers to the item by this same string, so it has to stay as the caller gave it.
  part->m_header.replaceField("Content-Location", name, log);
  return part;
}

Email2::Part Email2::createIdentified(_qxEmailCommon& common, const char* name, const char* type, DataBuffer& body,
                                      LogBase& log) {
  Part part = createFilePart(common, name, type, name, "application/octet-stream", body, log);
  // A failure is only logged. The part is returned all the same, but the HTML then has no ID to
  // refer to it by.
  if (part && !part->generateContentId(log)) log.LogError("Failed to generate Content-ID for related item (2)");
  return part;
}

Email2::Part Email2::createRelatedByLocation(_qxEmailCommon& common, const char* name, const DataBuffer& bytes,
                                             LogBase& log) {
  DataBuffer body;
  // A copy, because createLocated takes the bytes out of the buffer it is given, and the caller's
  // are const.
  body.appendDb(bytes);
  return createLocated(common, name, name, body, log);
}

Email2::Part Email2::createRelatedWithContentId(_qxEmailCommon& common, const char* name, const char* type,
                                                const DataBuffer& bytes, LogBase& log) {
  DataBuffer body;
  body.appendDb(bytes);
  return createIdentified(common, name, type, body, log);
}

Email2::Part Email2::createRelatedFromFileByLocation(_qxEmailCommon& common, const char* path, const char* name,
                                                     LogBase& log) {
  DataBuffer body;
  // The order gives a missing file its own refusal before loading is tried. An empty part makes
  // addRelatedPart return null.
  if (!fileExists(path, log) || !loadBody(path, "loadIntoRelatedBody2", body, log)) return {};
  return createLocated(common, name, path, body, log);
}

Email2::Part Email2::createRelatedFromFileWithContentId(_qxEmailCommon& common, const char* path, const char* type,
                                                        LogBase& log) {
  DataBuffer body;
  if (!fileExists(path, log) || !loadBody(path, "loadIntoRelatedBody", body, log)) return {};
  return createIdentified(common, std::string(withoutDirectory(path)).c_str(), type, body, log);
}

Email2* Email2::addRelatedPart(Part part, LogBase& log) {
  if (!part) return nullptr;
  // Taken before the part is moved away. The tree owns the item, and the caller only borrows the
  // pointer.
  Email2* const item = part.get();
  Email2* enclosure = findEnclosure(kRelated);
  if (!enclosure) {
    Email2* const alternative = findEnclosure(kAlternative);
    // Asked only if there is no alternative, since an existing one already shows where the text
    // is.
    if (Email2* const text = alternative ? nullptr : getPartAroundText()) {
      return text->addRelatedPart(std::move(part), log);
    }
    const int text = !alternative && isMultipartMixed() ? indexOfText() : -1;
    if (!alternative && !isMultipartMixed()) {
      // There is a single body and nothing beside it, so the whole message becomes the related
      // enclosure.
      convertToMultipartX("multipart/related", log);
      enclosure = this;
    } else {
      Part related = createEnclosure(*m_common, "multipart/related", log);
      if (!related) return nullptr;
      // Stays valid when the enclosure is moved into the tree below, as only its ownership passes
      // on.
      enclosure = related.get();
      if (alternative) {
        // Alone it would be what readers show in place of the text.
        const std::vector<Part>& bodies = *alternative->m_parts;
        // Looks at any depth, so an HTML body that sits in a multipart of its own is found too.
        const auto holdsHtml = [](const Part& each) { return each->getFirstHtmlLeaf() != nullptr; };
        auto body = std::ranges::find_if(bodies, holdsHtml);
        const auto isText = [](const Part& each) { return !each->hasType("text/calendar"); };
        // Without HTML the first body that is no invitation serves.
        if (body == bodies.end()) body = std::ranges::find_if(bodies, isText);
        const int index = body == bodies.end() ? -1 : int(body - bodies.begin());
        if (index >= 0) related->insertPart(alternative->removePartAt(index), -1);
        // Goes back to the place the body had, which keeps the order of preference. With
        // alternative [ text/plain, text/html ] the index is 1, and the result is alternative [
        // text/plain, related [ text/html, image ] ].
        alternative->insertPart(std::move(related), index);
      } else {
        if (text >= 0) related->insertPart(removePartAt(text), -1);
        // mixed [ text/html, pdf ] becomes mixed [ related [ text/html, image ], pdf ].
        insertPart(std::move(related), 0);
      }
    }
  }
  // Items go behind the body, because readers take the first part of a related enclosure as the
  // one to show.
  enclosure->insertPart(std::move(part), -1);
  return item;
}

// ---- Attachments ----

bool Email2::addAttachmentPart(Part part, StringBuffer* typeOut, LogBase& log) {
  if (!part) return false;
  // Has to be read before the part is moved into the tree.
  if (typeOut) typeOut->setString(part->getContentType());
  // All there was becomes the first part, whatever its structure. A message that is mixed already
  // just gets one more part, so a second attachment adds no level.
  if (!isMultipartMixed()) convertToMultipartX("multipart/mixed", log);
  insertPart(std::move(part), -1);
  return true;
}

bool Email2::addDataAttachment(const char* filename, const char* type, uint32_t codePage, const DataBuffer& bytes,
                               StringBuffer* typeOut, LogBase& log) {
  DataBuffer body;
  body.appendDb(bytes);
  Part part = createAttachment(*m_common, filename ? filename : "", type, body, log);
  if (!part) return false;
  // A code page from the caller replaces what createFilePart found out by looking at the bytes,
  // and 0 leaves that in place.
  if (codePage) part->setAttachmentCodePage(codePage, log);
  return addAttachmentPart(std::move(part), typeOut, log);
}

bool Email2::addFileAttachmentX(const char* path, const char* type, StringBuffer* typeOut, LogBase& log) {
  DataBuffer body;
  // A missing file and an unreadable one are logged differently, and both end in the refusal at
  // the bottom.
  if (!path || !*path || !FileSys::fileExistsUtf8(path, &log)) {
    log.LogError("file does not exist");
  } else if (!loadBody(path, "loadIntoAttachmentBody", body, log)) {
    log.LogError("Failed to load file.");
  } else {
    return addAttachmentPart(createAttachment(*m_common, path, type, body, log), typeOut, log);
  }
  return refuse("Failed to create attachment from file.", log);
}

bool Email2::attachMessage(std::string_view mime, LogBase& log) {
  Part part = createNewPart(*m_common);
  if (!part) return false;
  part->setContentType({.type = "message/rfc822"}, log);
  // The message goes in as it is. No transfer encoding is chosen, as MIME doesn't allow base64 or
  // quoted-printable for message/rfc822.
  part->m_body.change().append(mime);
  return addAttachmentPart(std::move(part), nullptr, log);
}

}  // namespace tolvane

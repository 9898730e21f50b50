// Loading and saving: MIME and XML, as text, bytes and files. A load that fails leaves the e-mail as it was.
#include <algorithm>
#include <new>
#include <string>

#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "io/file_sys.h"
#include "io/regular_file.h"
#include "io/staged_file.h"
#include "mail/message/cls_email.h"
#include "mail/message/cls_email_text.h"
#include "mail/mime/mime_message.h"
#include "text/encoding_convert.h"

namespace tolvane {

namespace {

// Null if memory runs out, so callers test the result. Each load gets a common part of its own,
// which keeps the present e-mail untouched until take() has the new one.
Ref<_qxEmailCommon> newCommon() { return Ref<_qxEmailCommon>(new (std::nothrow) _qxEmailCommon); }

// Some programs put the alternatives into the enclosure of the images:
//   multipart/related [ multipart/alternative [ text, HTML ], image ... ]
// Here the images belong to the HTML body alone:
//   multipart/alternative [ text, multipart/related [ HTML, image ... ] ]
void regroup(Email2& email, LogBase& log) {
  const LogContextExitor context(log, "checkFixAltRelatedNesting");
  Email2::Position altPosition, relPosition;
  const Email2* const alternative = email.findEnclosure(Email2::kAlternative, &altPosition);
  Email2* const related = email.findEnclosure(Email2::kRelated, &relPosition);
  // Only an alternative that sits directly in the related enclosure is regrouped. With a level
  // between them, altPosition.index would not be an index into related.
  if (!alternative || !related || altPosition.parent != related) return;
  log.LogDataLong("altDepth", altPosition.depth);
  log.LogDataLong("relDepth", relPosition.depth);

  int html = 0;
  while (html < alternative->getNumParts() && !alternative->getPart(html)->hasType("text/html")) ++html;
  // Nothing has been moved up to here, so an alternative without HTML leaves the e-mail as it was.
  if (html == alternative->getNumParts()) return;
  Email2::Part taken = related->removePartAt(altPosition.index);
  // From here on taken owns the alternative. Its HTML goes to the front of related, before the
  // images: related is now [ HTML, image ... ] and taken is [ text ].
  related->insertPart(taken->removePartAt(html), 0);
  if (relPosition.parent) {
    // The plain pointer is needed because taken is moved away in the next statement. The
    // alternative steps into the place of related, which replacePartAt hands back, and related
    // becomes its last part: mixed [ related ] turns into mixed [ alternative [ text, related ] ].
    Email2* const inner = taken.get();
    inner->insertPart(relPosition.parent->replacePartAt(relPosition.index, std::move(taken)), -1);
  } else {
    // Without a parent, related is the e-mail itself, which the caller holds by reference and
    // which therefore can't be replaced. So the two trade contents: related gets [ text ] and the
    // type of the alternative, taken gets [ HTML, image ... ] and the type of the enclosure, and
    // then goes in as the last part.
    Email2::swapParts(*related, *taken);
    Email2::swapContentTypes(*related, *taken, log);
    related->insertPart(std::move(taken), -1);
  }
}

void mendNesting(Email2& email, LogBase& log) {
  regroup(email, log);
  // Comes after the regrouping, so that it covers the moved parts too.
  email.acceptChanges();
}

// A null charset means that the bytes are parsed as they are; any other name but UTF-8 has them
// converted first. The result is empty if memory runs out or no e-mail could be made, and
// otherwise has its nesting mended already.
Email2::Part readMime(const DataBuffer& mime, const char* charset, bool unwrap, SystemCerts& certs, LogBase& log) {
  std::string_view bytes = mime.view();
  // Declared at this level because bytes may point into it until the e-mail has been created.
  DataBuffer utf8;
  if (charset) {
    log.LogData("mimeBytesCharset", charset);
    if (!sameNoCase(charset, "utf-8")) {
      EncodingConvert().convertFromCharset(charset, CodePage::utf8, bytes.data(), bytes.size(), utf8, log).anyway();
      bytes = utf8.view();
    }
  }
  const Ref<_qxEmailCommon> common = newCommon();
  if (!common) return {};
  // The mark is taken off after the conversion, which may have produced one from the mark of
  // another encoding.
  Email2::Part email =
      Email2::createFromMimeDb(*common, withoutUtf8Mark(bytes), unwrap, charset != nullptr, certs, log);
  if (email) mendNesting(*email, log);
  return email;
}

}  // namespace

// ---- Loading ----

bool ClsEmail::loadDb(const DataBuffer& mime, bool unwrap, SystemCerts& certs, LogBase& log) {
  const LogContextExitor context(log, "loadDb");
  const Ref<_qxEmailCommon> common = newCommon();
  // take() is reached only with a common part at hand. The nesting is not mended here; loadEml2
  // does that afterwards.
  return common && take(Email2::createFromMimeDb(*common, withoutUtf8Mark(mime.view()), unwrap, false, certs, log));
}

bool ClsEmail::loadEml2(const char* path, bool unwrap, SystemCerts& certs, LogBase& log) {
  const LogContextExitor context(log, "loadEml2");
  log.LogData("emlPath", path);
  DataBuffer mime;
  if (!mime.loadFileUtf8(path, &log)) return false;
  // UTF-16LE is recognised by its mark and by a zero as the fourth byte, the high half of the
  // first character: "F" gives FF FE 46 00. The size is tested first so that byte 3 exists.
  if (mime.getSize() > 4 && mime.view().starts_with("\xFF\xFE") && mime.byteAt(3) == 0) {
    log.LogInfo("Converting from unicode...");
    DataBuffer utf8;
    mime.utf16LeToUtf8Db(utf8);
    // From here on mime holds the UTF-8 text, so that loadDb sees one encoding in both cases.
    mime.takeData(utf8);
  }
  if (!loadDb(mime, unwrap, certs, log)) return false;
  // Only after a successful load does m_email stand for the new message.
  mendNesting(*m_email, log);
  return true;
}

ClsEmail* ClsEmail::createFromMimeBytes(const DataBuffer& mime, const char* charset, bool unwrap, SystemCerts& certs,
                                        LogBase& log) {
  return createNewFromEmail2(readMime(mime, charset, unwrap, certs, log));
}

bool ClsEmail::setFromMimeBytes(const DataBuffer& mime, const char* charset, bool unwrap, SystemCerts& certs,
                                LogBase& log) {
  // readMime has mended the nesting before take() gets the e-mail, so nothing is left to do here.
  return take(readMime(mime, charset, unwrap, certs, log));
}

bool ClsEmail::setFromMimeText(std::string_view mime, SystemCerts& certs, LogBase& log) {
  const LogContextExitor context(log, "setFromMimeText");
  // A blank text is refused before anything is created, with a message of its own.
  if (trimmedView(mime).empty()) return refuse("There is no message.", log);
  const Ref<_qxEmailCommon> common = newCommon();
  if (!common || !take(Email2::createFromMimeText(*common, mime, true, certs, log))) {
    return refuse("Failed to create email object from MIME text", log);
  }
  mendNesting(*m_email, log);
  return true;
}
bool ClsEmail::setFromMimeText2(std::string_view mime, LogBase& log) {
  return setFromMimeText(mime, *getSystemCerts(), log);
}

bool ClsEmail::setFromMimeMessage2(MimeMessage2& mime, LogBase& log) {
  // The lock is held from here to the end, so nobody else who locks this object gets in between
  // taking the e-mail and mending its nesting.
  const CritSecExitor lock(this);
  const LogContextExitor context(log, "setFromMimeMessage2");
  const Ref<_qxEmailCommon> common = newCommon();
  if (!common || !take(Email2::createFromMimeObject(*common, mime, false, true, *getSystemCerts(), log))) return false;
  mendNesting(*m_email, log);
  return true;
}

// The common way of both XML loaders. The present e-mail is replaced only if the XML could be
// parsed and an e-mail made of it; mending the nesting is left to the caller.
bool ClsEmail::takeXml(std::string_view xml, LogBase& log) {
  const MimeMessage2::Part mime = MimeMessage2::createFromXml(xml, "mime_message", false, log);
  const Ref<_qxEmailCommon> common = newCommon();
  if (!mime || !common || !take(Email2::createFromMimeObject(*common, *mime, true, true, *getSystemCerts(), log))) {
    return false;
  }
  m_email->removeBccHeader();  // the recipients are known now
  return true;
}
bool ClsEmail::loadEmailXml(const char* path, LogBase& log) {
  const LogContextExitor context(log, "loadEmailXml");
  log.LogData("xmlFilePath", path);
  DataBuffer xml;
  // Each step runs only if the one before it succeeded. The conversion has to come before takeXml,
  // which gets a plain view of the bytes and no word of their encoding.
  return xml.loadFileUtf8(path, &log) && xml.convertXmlToUtf8(log) && takeXml(xml.view(), log);
}
bool ClsEmail::setFromXmlText(std::string_view xml, LogBase& log) {
  if (!takeXml(xml, log)) return false;
  mendNesting(*m_email, log);
  return true;
}

bool ClsEmail::LoadEml(const XString& pathOrMime) {
  return load("LoadEml", [&](LogBase& log) {
    constexpr size_t kLongestPath = 1000;
    const std::string_view text = pathOrMime.view();
    // A path has at most 1000 bytes and doesn't contain "MIME-Version:" in any case of letters. So
    // "mail/a.eml" is a path, and a text of 1001 bytes is a message; so is a short text with that
    // field, while one without it is taken for a path.
    const bool isPath = text.size() <= kLongestPath && findNoCase(text, "MIME-Version:") == text.npos;
    if (!isPath) return setFromMimeText2(text, log);
    const std::string path = trimmed(pathOrMime);
    // Only the path is trimmed; a message goes on as it is. loadEml2 is not called if
    // mayBeReadAsText says no.
    return mayBeReadAsText(path.c_str(), log) && loadEml2(path.c_str(), true, *getSystemCerts(), log);
  });
}
bool ClsEmail::LoadXml(const XString& path) {
  return load("LoadXml", [&](LogBase& log) { return loadEmailXml(trimmed(path).c_str(), log); });
}
bool ClsEmail::LoadXmlString(const XString& xml) {
  return load("LoadXmlString", [&](LogBase& log) { return setFromXmlText(xml.view(), log); });
}
bool ClsEmail::SetFromXmlText(const XString& xml) {
  return load("SetFromXmlText", [&](LogBase& log) { return setFromXmlText(xml.view(), log); });
}
bool ClsEmail::SetFromMimeText(const XString& mime) {
  return load("SetFromMimeText", [&](LogBase& log) { return setFromMimeText2(mime.view(), log); });
}
bool ClsEmail::SetFromMimeSb(ClsStringBuilder* mime) {
  return load("SetFromMimeSb", [&](LogBase& log) {
    XString text;
    // The object is checked first because the next step already calls it. Its text is a copy, so
    // the builder keeps its contents.
    return checkObjectArg(mime, log) && mime->GetAsString(text) &&
           setFromMimeText2(withoutUtf8Mark(text.view()), log);
  });
}
bool ClsEmail::SetFromMimeBytes(const DataBuffer& mime) {
  // The null charset says that the message itself tells its encoding, and no conversion takes
  // place.
  return load("SetFromMimeBytes",
              [&](LogBase& log) { return setFromMimeBytes(mime, nullptr, true, *getSystemCerts(), log); });
}
bool ClsEmail::SetFromMimeBytes2(const DataBuffer& mime, const XString& charset) {
  return load("SetFromMimeBytes", [&](LogBase& log) {
    // The trimmed copy lives until the end of the whole statement, so the pointer into it stays
    // valid throughout the load.
    return setFromMimeBytes(mime, trimmed(charset).c_str(), true, *getSystemCerts(), log);
  });
}
bool ClsEmail::SetFromMimeBd(ClsBinData* mime) {
  return load("SetFromMimeBd", [&](LogBase& log) {
    DataBuffer bytes;
    return checkObjectArg(mime, log) && mime->GetBinary(bytes) &&
           setFromMimeBytes(bytes, nullptr, true, *getSystemCerts(), log);
  });
}

// ---- Writing ----

bool ClsEmail::getMimeText(DataBuffer& out, MailForm form, LogBase& log) {
  // Without an e-mail this succeeds and leaves out as it is.
  return !m_email || m_email->assembleMimeBodyDb(out, form, log);
}

// Uses up mime. Bytes of 7 bits are UTF-8 already and are handed over directly; others are parsed,
// so that the text can be written anew from the parts.
bool ClsEmail::convertFromCharset(DataBuffer& mime, XString& out, LogBase& log) {
  if (m_email && !mime.is7bit()) {
    // Each part may name a charset of its own.
    MimeMessage2 message;
    StringBuffer text;
    message.loadMimeCompleteDb(mime, log);
    // The message has been read, so the raw bytes can go before the text is built, and a large
    // e-mail takes less memory.
    mime.clear();
    return message.getMimeTextSb(text, false, log) && out.takeUtf8Sb(text);
  }
  return out.takeUtf8Db(mime);
}

int32_t ClsEmail::estimateSendSize() {
  // Adds half of the estimate, rounded down: 1,000,001 gives 1,500,001. The limit keeps a result
  // beyond 2,147,483,647 from wrapping round in the cast.
  return look([](Email2& email) { return int32_t(std::min<int64_t>(email.getSendSizeEstimate() * 3 / 2, INT32_MAX)); });
}

bool ClsEmail::GetMime(XString& out) {
  return runQuietly("GetMime", [&](Email2&, LogBase& log) {
    DataBuffer mime;
    if (!getMimeText(mime, MailForm::Text, log)) return false;
    log.LogDataUint32("mimeSize", mime.getSize());
    return convertFromCharset(mime, out, log);
  });
}
bool ClsEmail::GetMimeSb(ClsStringBuilder* out) {
  return runQuietly("GetMimeSb", [=, this](Email2&, LogBase& log) {
    DataBuffer mime;
    XString text;
    if (!checkObjectArg(out, log) || !getMimeText(mime, MailForm::Text, log)) return false;
    log.LogDataUint32("mimeSize", mime.getSize());
    // The text is added to what the builder already holds.
    return convertFromCharset(mime, text, log) && out->Append(text);
  });
}

bool ClsEmail::GetMimeBd(ClsBinData* out) {
  return run("GetMimeBd", [=, this](Email2& email, LogBase& log) {
    DataBuffer mime;
    // The tests come first, so nothing is assembled for a missing object or a partial e-mail.
    // Bytes that out already holds are kept and the message goes behind them; an empty out takes
    // over the buffer instead.
    return checkObjectArg(out, log) && !refusePart(log) && email.assembleMimeBodyDb(mime, MailForm::Message, log) &&
           (out->get_NumBytes() ? out->AppendBinary(mime) : out->takeBytes(mime));
  });
}
bool ClsEmail::GetMimeBinary(DataBuffer& out) {
  return runQuietly("GetMimeBinary", [&](Email2& email, LogBase& log) {
    // Cleared before the test, so that a refusal doesn't leave the bytes of an earlier call.
    out.clear();
    return !refusePart(log) && email.assembleMimeBodyDb(out, MailForm::Message, log);
  });
}

// Once it is written, nobody can tell that something is missing.
bool ClsEmail::refusePart(LogBase& log) {
  // The refusal itself yields false, so the negation makes this true for a part. Callers stop on
  // true.
  return isPart() && !refuse("Only a part of this e-mail is here. Fetch the whole one first.", log);
}

bool ClsEmail::SaveEml(const XString& path) {
  return runQuietly("SaveEml", [&](Email2& email, LogBase& log) {
    const XString file(trimmed(path).c_str());
    if (file.isEmpty()) return refuse("The filename parameter is missing", log);
    log.LogDataX("filename", file);
    if (refusePart(log)) return false;
    StagedFile output;
    if (!output.begin(file, XString(), log)) return refuse("Failed to create EML file.", log);
    _qxIoParams io;
    // The commit is reached only if the whole message was written.
    const bool ok = email.assembleMimeBody(output, MailForm::Draft, io, log) && output.commit(log);
    // Taken out after a failed write too, so that the field doesn't stay in the e-mail in memory.
    // The outcome has been stored in ok before that.
    email.removeHeaderField("X-Unsent");  // which only tells a mail program to open the file as a draft
    return ok || refuse("Failed to write EML file.", log);
  });
}

bool ClsEmail::getEmailAsXml(bool withDeclaration, StringBuffer& out, LogBase& log) {
  const CritSecExitor lock(this);
  // Makes its own check for an e-mail, so it can also be called from outside the two methods
  // below.
  return checkEmail(log) && m_email->getEmailXmlText(withDeclaration, out, log);
}
bool ClsEmail::GetXml(XString& out) {
  return readText("GetXml", out,
                  [this](const Email2&, StringBuffer& xml, LogBase& log) { return getEmailAsXml(true, xml, log); });
}
bool ClsEmail::SaveXml(const XString& path) {
  return run("SaveXml", [&](Email2&, LogBase& log) {
    const std::string file = trimmed(path);
    StringBuffer xml;
    if (file.empty()) return refuse("The filename parameter is missing", log);
    // The file is not touched unless the XML was built.
    return getEmailAsXml(true, xml, log) && FileSys::writeFileUtf8(file.c_str(), xml.getString(), xml.getSize(), &log);
  });
}

bool ClsEmail::GetFileContent(const XString& path, DataBuffer& out) {
  // Works on the file alone; the e-mail in this object is neither needed nor changed.
  MethodFrame frame(*this, "GetFileContent");
  out.clear();
  return frame.done(out.loadFileUtf8(trimmed(path).c_str(), &frame.log));
}

bool ClsEmail::CreateTempMht(const XString& path, XString& pathOut) {
  return run("CreateTempMht", [&](Email2& email, LogBase& log) {
    log.LogDataX("inPath", path);
    XString file(trimmed(path).c_str());
    // An empty path asks for a file in the system's temporary directory, and pathOut then tells
    // the caller which one it became.
    if (file.isEmpty() && !FileSys::getSystemTempFilename(XString("tmpMht.mht"), file, log)) {
      return refuse("Failed to get temp path for MHT", log);
    }
    StringBuffer html;
    getHtmlBodyUtf8(html, log);
    // The page is an e-mail of its own, built around the HTML body, and is gone when this returns.
    const Email2::Part page = email.cloneToMht2(html.view(), log);
    DataBuffer mime;
    if (!page || !page->assembleMimeBodyDb(mime, MailForm::Message, log)) return false;
    log.LogDataX("outPath", file);
    // pathOut is set last, so it doesn't name a file that could not be written.
    return FileSys::writeFileDb(file.getUtf8(), mime, &log) && pathOut.copyFromX(file);
  });
}

}  // namespace tolvane

// Mime: the whole message in and out.
#include <memory>
#include <string>

#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_array.h"
#include "core/classes/cls_string_builder.h"
#include "core/lists/arrays.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "mail/mime/cls_mime.h"

namespace tolvane {

namespace {

// A message whose header was lost begins with its boundary. Gives it a new header; empty for any other text.
std::string withMadeHeader(std::string_view text, LogBase& log) {
  const size_t start = text.find_first_not_of(" \t\r\n");
  if (start == text.npos || text.substr(start, 2) != "--") return {};
  const size_t end = text.find_first_of("\r\n", start);
  if (end == text.npos) return {};
  const std::string boundary(text.substr(start + 2, end - start - 2));
  log.LogInfo("MIME has no header.  Auto-detecting boundary string");
  log.LogData("boundary", boundary.c_str());
  StringBuffer header("Content-Type: multipart/mixed;\r\n\tboundary=");
  appendQuotedValue(header, boundary);
  return std::string(header.view()) + "\r\n\r\n" + std::string(text.substr(start));
}

}  // namespace

// ---- Loading ----

bool ClsMime::loadMimeX(const XString& text, LogBase& log) {
  const std::string_view given = withoutUtf8Mark(text.view());
  const std::string made = withMadeHeader(given, log);
  const std::string_view mime = made.empty() ? given : made;
  MimeMessage2& root = replaceTree();
  m_heapBytes = 2 * int64_t(mime.size());  // as it came, and decoded
  return root.loadMimeComplete(mime, true, StringBuffer(), !is7bit(mime.data(), mime.size()), log);
}

bool ClsMime::loadMimeBinary(const DataBuffer& bytes, LogBase& log) {
  const LogContextExitor context(log, "loadMimeBinary");
  std::string_view mime = withoutUtf8Mark(bytes.view());
  DataBuffer utf8;
  const bool isUtf16 = mime.size() > 4 && mime.starts_with("\xFF\xFE") && mime[3] == 0;
  if (isUtf16) {
    log.LogInfo("Converting from unicode...");
    bytes.utf16LeToUtf8Db(utf8);
    mime = withoutUtf8Mark(utf8.view());
  }
  const std::string made = withMadeHeader(mime, log);
  if (!made.empty()) mime = made;
  MimeMessage2& root = replaceTree();
  m_heapBytes = 2 * int64_t(mime.size());  // as it came, and decoded
  return root.loadMimeComplete(mime, false, StringBuffer(), isUtf16, log);
}

bool ClsMime::loadXmlText(std::string_view xml, LogBase& log) {
  PartLock lock(*this, log);
  const MimeMessage2::Part made = MimeMessage2::createFromXml(xml, "mime_message", lock.part.getUsePreamble(), log);
  if (!made) return refuse("Failed to create MIME from XML", log);
  lock.part.takeContentsFrom(*made);
  m_heapBytes += int64_t(xml.size());
  return true;
}

bool ClsMime::LoadMime(const XString& text) {
  MethodFrame frame(*this, "LoadMime");
  return frame.done(loadMimeX(text, frame.log));
}

bool ClsMime::LoadMimeSb(ClsStringBuilder* text) {
  MethodFrame frame(*this, "LoadMimeSb");
  XString copy;
  return frame.done(checkObjectArg(text, frame.log) && text->GetAsString(copy) && loadMimeX(copy, frame.log));
}

bool ClsMime::LoadMimeBytes(const DataBuffer& bytes) {
  MethodFrame frame(*this, "LoadMimeBytes");
  return frame.done(loadMimeBinary(bytes, frame.log));
}

bool ClsMime::LoadMimeBd(ClsBinData* bytes) {
  MethodFrame frame(*this, "LoadMimeBd");
  DataBuffer copy;
  return frame.done(checkObjectArg(bytes, frame.log) && bytes->GetBinary(copy) && loadMimeBinary(copy, frame.log));
}

bool ClsMime::LoadMimeFile(const XString& path) {
  MethodFrame frame(*this, "LoadMimeFile");
  frame.log.LogDataX("path", path);
  DataBuffer bytes;
  if (!bytes.loadFileUtf8(path.getUtf8(), &frame.log)) return false;
  frame.log.LogDataUint32("numMimeBytes", bytes.getSize());
  return frame.done(loadMimeBinary(bytes, frame.log));
}

bool ClsMime::LoadXml(const XString& xml) {
  MethodFrame frame(*this, "LoadXml");
  return frame.done(loadXmlText(xml.view(), frame.log));
}

bool ClsMime::LoadXmlFile(const XString& path) {
  MethodFrame frame(*this, "LoadXmlFile");
  frame.log.LogDataX("path", path);
  const std::unique_ptr<StringBuffer> xml(StringBuffer::loadFileToNewSb(path, frame.log));
  return frame.done(xml && loadXmlText(xml->view(), frame.log));
}

// ---- Writing ----

bool ClsMime::GetMime(XString& out) {
  PartFrame frame(*this, "GetMime");
  StringBuffer mime;
  return frame.done(frame.part.getMimeTextSb(mime, false, frame.log) && out.takeUtf8Sb(mime));
}

bool ClsMime::toXString(XString& out) {
  LogNull log;
  PartLock lock(*this, log);
  StringBuffer mime;
  return lock.part.getMimeTextSb(mime, false, log) && out.takeUtf8Sb(mime);
}

bool ClsMime::GetMimeSb(ClsStringBuilder* out) {
  PartFrame frame(*this, "GetMimeSb");
  StringBuffer mime;
  return frame.done(checkObjectArg(out, frame.log) && frame.part.getMimeTextSb(mime, false, frame.log) &&
                    out->appendUtf8(mime.view()));
}

bool ClsMime::GetMimeBytes(DataBuffer& out) {
  PartFrame frame(*this, "GetMimeBytes");
  out.clear();
  frame.part.getMimeTextDb(out, false, frame.log);
  return frame.done(true);
}

bool ClsMime::GetMimeBd(ClsBinData* out) {
  PartFrame frame(*this, "GetMimeBd");
  if (!checkObjectArg(out, frame.log)) return false;
  DataBuffer mime;
  frame.part.getMimeTextDb(mime, false, frame.log);
  return frame.done(out->AppendBinary(mime));
}

bool ClsMime::SaveMime(const XString& path) {
  PartFrame frame(*this, "SaveMime");
  frame.log.LogDataX("path", path);
  DataBuffer mime;
  frame.part.getMimeTextDb(mime, false, frame.log);
  return frame.done(mime.saveToFileUtf8(path.getUtf8(), &frame.log));
}

bool ClsMime::GetEntireHead(XString& out) {
  PartFrame frame(*this, "GetEntireHead");
  StringBuffer header;
  frame.part.getHeaderText(header, frame.log);
  return frame.done(out.takeUtf8Sb(header));
}

bool ClsMime::GetEntireBody(XString& out) {
  PartFrame frame(*this, "GetEntireBody");
  StringBuffer body;
  return frame.done(frame.part.getMimeTextSb(body, true, frame.log) && out.takeUtf8Sb(body));
}

bool ClsMime::GetXml(XString& out) {
  PartFrame frame(*this, "GetXml");
  StringBuffer xml;
  return frame.done(frame.part.getMimeXmlString(xml, frame.log) && out.takeUtf8Sb(xml));
}

bool ClsMime::SaveXml(const XString& path) {
  PartFrame frame(*this, "SaveXml");
  frame.log.LogDataX("path", path);
  StringBuffer xml;
  if (!frame.part.getMimeXmlString(xml, frame.log)) return false;
  DataBuffer bytes;
  return frame.done(bytes.takeSb(xml) && bytes.saveToFileUtf8(path.getUtf8(), &frame.log));
}

bool ClsMime::GetStructure(const XString& format, XString& out) {
  PartFrame frame(*this, "GetStructure");
  StringBuffer structure;
  frame.part.getStructure(format.containsSubstringNoCaseUtf8("xml"), structure);
  return frame.done(out.takeUtf8Sb(structure));
}

ClsStringArray* ClsMime::ExtractPartsToFiles(const XString& directory) {
  PartFrame frame(*this, "ExtractPartsToFiles");
  frame.log.LogDataX("dirPath", directory);
  ExtPtrArraySb paths;
  paths.ownsObjects = true;
  if (!frame.part.saveBodiesToDir(directory.getUtf8(), paths, frame.log)) return nullptr;
  auto saved = Ref<ClsStringArray>::adopt(ClsStringArray::createNew());
  if (!saved) return nullptr;
  saved->put_Unique(true);
  saved->appendSbArray(paths);
  return frame.done(saved.release());
}

}  // namespace tolvane

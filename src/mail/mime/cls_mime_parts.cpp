// Mime: parts, and what makes a part a container of others.
#include <memory>
#include <string>
#include <utility>

#include "core/log/refuse.h"
#include "mail/mime/cls_mime.h"

namespace tolvane {

ClsMime* ClsMime::GetPart(int32_t index) {
  PartFrame frame(*this, "GetPart");
  const MimeMessage2* const wanted = frame.part.getPart(index);
  if (!wanted) {
    frame.log.LogError("Failed to get MIME message part");
    frame.log.LogDataLong("num_parts", frame.part.getNumParts());
    frame.log.LogDataLong("requested_part_index", index);
    return nullptr;
  }
  auto* const part = new ClsMime(m_sharedMime, wanted->getObjectId());
  part->m_useXPkcs7 = m_useXPkcs7.load();
  part->m_unwrapInfo.m_expectedSigners = m_unwrapInfo.m_expectedSigners;
  return frame.done(part);
}

bool ClsMime::RemovePart(int32_t index) {
  PartFrame frame(*this, "RemovePart");
  m_sharedMime->keepRemoved(frame.part.extractPart(index));
  return frame.done(true);
}

// ---- Adding ----

namespace {

MimeMessage2::Part parsePart(const DataBuffer& mime, int level, LogBase& log) {
  auto part = std::make_unique<MimeMessage2>();
  part->setLevel(level);
  return part->loadMimeCompleteDb(mime, log) ? std::move(part) : nullptr;
}

}  // namespace

bool ClsMime::AppendPart(ClsMime* other) {
  PartFrame frame(*this, "AppendPart");
  if (!other) return refuse("MIME part is null.", frame.log);
  DataBuffer mime;
  PartLock(*other).part.getMimeTextDb(mime, false, frame.log);
  MimeMessage2::Part copy = parsePart(mime, frame.part.getLevel() + 1, frame.log);
  if (!copy) return false;
  makeRoomForParts(frame.part, frame.log);
  frame.part.addPart(std::move(copy));
  m_heapBytes += mime.getSize();
  return frame.done(true);
}

bool ClsMime::AppendPartFromFile(const XString& path) {
  PartFrame frame(*this, "AppendPartFromFile");
  frame.log.LogDataX("path", path);
  auto file = std::make_unique<MimeMessage2>();
  if (!setBodyFromFileTyped(path, *file, true, frame.log)) return false;
  m_heapBytes += file->getBodyRef().getSize();
  makeRoomForParts(frame.part, frame.log);
  frame.part.addPart(std::move(file));
  return frame.done(true);
}

// ---- Containers ----

bool ClsMime::become(Operation newMultipart, const char* method) {
  PartFrame frame(*this, method);
  frame.part.clearCharset(frame.log);
  (frame.part.*newMultipart)(frame.log);
  return frame.done(true);
}

bool ClsMime::NewMessageRfc822(ClsMime* message) {
  PartFrame frame(*this, "NewMessageRfc822");
  if (!checkObjectArg(message, frame.log)) return false;
  DataBuffer mime;
  PartLock(*message).part.getCanonicalMime(mime, frame.log);
  frame.part.clearCharset(frame.log);
  frame.part.newMessageRfc822(mime.view(), frame.log);
  m_heapBytes += mime.getSize();
  return frame.done(true);
}

bool ClsMime::convert(Operation newMultipart, const char* method) {
  PartFrame frame(*this, method);
  enclose(frame.part, newMultipart, frame.log);
  return frame.done(true);
}

void ClsMime::makeRoomForParts(MimeMessage2& part, LogBase& log) {
  if (part.isTextInMultipart()) part.setContentTypeAll({.type = "text/plain"}, log);
  if (part.isMultipart() && !part.isUnsplit()) return;
  log.LogData("content-type", part.getContentType());
  log.LogInfo("Not already multipart, therefore changing to multipart/mixed...");
  enclose(part, &MimeMessage2::newMultipartMixed, log);
}

// What the part was becomes its only child, but for the fields that speak of the whole.
void ClsMime::enclose(MimeMessage2& part, Operation newMultipart, LogBase& log) {
  MimeHeader fields;
  fields.copyFieldsFrom(part.header());
  fields.removeContentFields();
  part.removeNonContentFields();
  DataBuffer mime;
  part.getMimeTextDb(mime, false, log);
  part.clearCharset(log);
  (part.*newMultipart)(log);
  addFields(part, fields, log);
  part.moveHeaderFieldToEnd("Content-Type");
  part.addPart(parsePart(mime, part.getLevel() + 1, log));
}

void ClsMime::addFields(MimeMessage2& part, const MimeHeader& fields, LogBase& log) {
  for (int i = 0; i < fields.getNumFields(); ++i) {
    const MimeField& field = *fields.fieldAt(i);
    part.addHeaderField(field.name().getString(), field.value().getString(), log);
  }
}

}  // namespace tolvane

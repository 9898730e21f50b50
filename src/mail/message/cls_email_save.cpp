// Attachments and related items as files. Their names come from the mail, and never lead out of the directory.
#include <algorithm>
#include <string>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "io/file_sys.h"
#include "io/output.h"
#include "mail/message/cls_email.h"
#include "mail/mime/file_name.h"

namespace tolvane {

namespace {

// Without what a file name can't hold here or elsewhere.
std::string cleanName(std::string_view name) {
  // Works byte by byte, so a UTF-8 name passes unharmed: the cast to uint8_t puts bytes from 128
  // up above the limit of 32, where a signed char would be negative and be dropped. Slashes are
  // left in, since combineInside deals with them later.
  std::string clean;
  for (const char c : name) {
    if (c == '|') {
      clean += '_';
    } else if (c == '\t') {
      clean += ' ';
    } else if (uint8_t(c) >= 32 && std::string_view("<>*?\"").find(c) == std::string_view::npos) {
      clean += c;
    }
  }
  const size_t colon = clean.find(':');
  // Colons stay only if the first one follows a single letter, so that combineInside still sees a
  // drive. "C:x.txt" is kept, while in "12:30.txt" the colon is at index 2 and the name becomes
  // "12_30.txt".
  const bool isDrive = colon == 1 && isAsciiAlpha(clean[0]);
  if (!isDrive) std::replace(clean.begin(), clean.end(), ':', '_');
  return std::string(trimmedView(shortFileName(std::move(clean))));
}

// Compares the sizes first, so a file of another length is never loaded. A missing file gives
// false, and LogNull keeps that ordinary case out of the log. The test of ok has to follow the
// call that sets it.
bool holds(const XString& path, const DataBuffer& bytes) {
  LogNull quiet;
  bool ok = false;
  DataBuffer present;
  return FileSys::fileSizeUtf8_64(path.getUtf8(), &quiet, ok) == int64_t(bytes.getSize()) && ok &&
         present.loadFileUtf8(path.getUtf8(), &quiet) && present.equals(bytes);
}

// A file that did not exist before, under this name or a similar one. The path becomes that of the file.
bool writeNewFile(XString& path, const DataBuffer& bytes, LogBase& log) {
  // getTempFilenameX overwrites path, so the name asked for is kept here. Each round makes its
  // variant from this one and not from the variant before.
  const XString wanted(path.getUtf8());
  XString directory(path.getUtf8());
  FileSys::removeFilenamePart(directory);
  for (int i = 0; i < 200; ++i) {
    if (FileSys::fileExistsUtf8(path.getUtf8()) && !FileSys::getTempFilenameX(directory, wanted, path, log)) break;
    LogNull quiet;
    TolvaneHandle file;
    uint32_t error = 0;
    // The existence test above can be outdated by the time the file is created, if another program
    // takes the name in between. Creation then fails while the file exists, and the next round
    // looks for another name.
    if (FileSys::createNewInto(file, path.getUtf8(), {}, error, quiet)) {
      return (bytes.isEmpty() || file.writeBytes(bytes.getData(), bytes.getSize(), log)) && file.finish(log);
    }
    if (!FileSys::fileExistsUtf8(path.getUtf8())) {
      return FileSys::createNewInto(file, path.getUtf8(), {}, error, log);  // which tells why
    }
  }
  return refuse("Failed to get temporary filename for saving attached file.", log);
}

// Compares addresses only and never looks into wanted, so it may be asked about a part that has
// been deleted since. The email itself is not compared, just what is below it.
bool holdsPart(const Email2& email, const Email2* wanted) {
  for (int i = 0; i < email.getNumParts(); ++i) {
    const Email2* const part = email.getPart(i);
    if (part == wanted || holdsPart(*part, wanted)) return true;
  }
  return false;
}

}  // namespace

// The part gets the name under which it was saved.
bool ClsEmail::savePart(Email2& part, const DataBuffer& bytes, const std::string& name, const char* otherName,
                        const XString& directory, LogBase& log) {
  const std::string clean = cleanName(name);
  if (clean != name) log.LogData("modifiedFilenameUtf8", clean.c_str());
  const std::string folder(trimmedView(directory.view()));
  log.LogData("dir", folder.c_str());
  XString path;
  const XString target(folder.empty() ? "." : folder.c_str());
  if (!FileSys::ensureDirUtf8(target.getUtf8(), log))
    return refuse("Directory does not exist and cannot be created.", "directory", folder.c_str(), log);
  // If the name can't be placed inside the target, the caller's otherName takes its place. If that
  // fails too, no file is written.
  if (!FileSys::combineInside(target, XString(clean.c_str()), path)) {
    if (!FileSys::combineInside(target, XString(otherName), path)) return false;
  }
  if (!FileSys::ensureFileUtf8(path.getUtf8(), log)) return false;
  // savedFiles remembers which part was last saved under a path. The pointer may be out of date,
  // so it counts only when holdsPart still finds it in the message.
  const auto saved = m_email.savedFiles.find(path.view());
  const bool isOfAnother = saved != m_email.savedFiles.end() && saved->second != &part &&
                           holdsPart(m_email.view(), saved->second);
  // Even with m_overwriteExisting set, a part does not replace the file of another part of the
  // same message. Of two attachments named a.txt with different bytes, the first overwrites an old
  // a.txt and the second gets a similar name from writeNewFile.
  const bool overwrites = part.common().m_overwriteExisting && !isOfAnother;
  log.LogDataBool("OverwriteExisting", overwrites);
  bool isSaved;
  if (overwrites) {
    isSaved = FileSys::writeFileDb(path.getUtf8(), bytes, &log);
  } else if (holds(path, bytes)) {
    log.LogInfo("File contents are same as file on disk.");
    UnixTimeRec now;
    now.setToCurrentTime();
    FileSys::setAllFileTimes(path.getUtf8(), now.seconds, log);  // which only its owner may do
    isSaved = true;
  } else {
    isSaved = writeNewFile(path, bytes, log);
  }
  if (!isSaved) return refuse("Failed to write file", log);
  log.LogDataX("savedUtf8", path);
  // writeNewFile may have changed path, so the entry and the new name of the part are taken from
  // it only now.
  m_email.savedFiles.insert_or_assign(std::string(path.view()), &part);
  const std::string newName(withoutDirectory(path.view()));
  StringBuffer present;
  part.getPartFilename(present, log);
  if (newName != present.view()) part.setFilename(newName.c_str(), log);
  return true;
}

bool ClsEmail::saveAttachment(Email2& part, const XString& directory, LogBase& log) {
  constexpr const char* kGeneric = "attachment.dat";
  DataBuffer decoded;
  bool wasUuencoded = false;
  if (!uudecodeBodyIfNeeded(part, decoded, wasUuencoded, log)) return false;
  if (wasUuencoded) log.LogInfo("Was UU encoded...");
  StringBuffer name;
  part.getPartFilename(name, log);
  if (name.beginsWithIgnoreCase("http://") || name.beginsWithIgnoreCase("https://")) {
    log.LogInfo("Filename is a URL, trying name attribute of content-type instead..");
    name.setString(part.getNameParam());
    if (name.isEmpty()) {
      log.LogInfo("No name attribute exists, generating generic filename with some random letters.");
      XString generic;
      FileSys::getTempFilenameX(directory, XString(kGeneric), generic, log);
      // savePart joins the directory itself, so just the last component of the generated path is
      // kept.
      name.setString(withoutDirectory(generic.view()));
    }
  }
  log.LogDataSb("filenameUtf8", name);
  return savePart(part, wasUuencoded ? decoded : part.getBodyRef(), std::string(withoutDirectory(name.view())),
                  kGeneric, directory, log);
}

bool ClsEmail::saveAttachmentToDir(int32_t index, const XString& directory, LogBase& log) {
  log.LogDataLong("index", index);
  Email2* const part = attachmentAt(index, log);
  if (!part || !saveAttachment(*part, directory, log)) return false;
  noteChangeOfAttachment(*part);  // it may have another name now
  return true;
}

bool ClsEmail::SaveAttachedFile(int32_t index, const XString& directory) {
  return ask("SaveAttachedFile", false, [&](LogBase& log) { return saveAttachmentToDir(index, directory, log); });
}

bool ClsEmail::SaveAllAttachments(const XString& directory) {
  return run("SaveAllAttachments", [&](Email2& email, LogBase& log) {
    constexpr size_t kMost = 50000;
    LogNull quiet;
    const std::vector<Email2*> attachments = email.getAttachments(quiet);
    // Others may have stayed on the server.
    const bool hasAll = email.header().valueOf("qxx-imap-numAttach") == std::to_string(attachments.size());
    if (!hasAll && refusePart(log)) return false;
    if (attachments.empty()) log.LogInfo("No attachments to save.");
    if (attachments.size() > kMost) {
      log.LogInfo("Invalid number of attachments");
      log.LogDataInt64("NumAttach", int64_t(attachments.size()));
      return false;
    }
    size_t numSaved = 0;
    for (Email2* const part : attachments) {
      const LogContextExitor context(log, "saveAttachedFile");
      // A failed attachment adds 0 and the loop goes on, so the others are still tried. The result
      // is true only if all were saved, which includes a message without attachments.
      numSaved += saveAttachment(*part, directory, log);
    }
    log.LogDataInt64("numAttachments", int64_t(attachments.size()));
    log.LogDataInt64("numSaved", int64_t(numSaved));
    return numSaved == attachments.size();
  });
}

bool ClsEmail::SaveRelatedItem(int32_t index, const XString& directory) {
  return ask("SaveRelatedItem", false, [&](LogBase& log) {
    Email2* const part = relatedItemAt(index, log);
    if (!part) return false;
    StringBuffer name;
    part->getPartFilename(name, log);
    log.LogDataSb("filenameUtf8", name);
    const std::string generic = "relatedItem" + std::to_string(index);
    const bool isSaved =
        savePart(*part, part->getBodyRef(), std::string(name.view()), generic.c_str(), directory, log);
    noteChangeOfRelatedItem();
    return isSaved;
  });
}

}  // namespace tolvane

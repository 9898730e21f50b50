// Small files of a tree. Requests go out together, for many files where nothing can be lost by that.
#include "core/log/refuse.h"
#include "crypto/keys/ssh_wire.h"
#include "io/data_source.h"
#include "io/file_sys.h"
#include "io/staged_file.h"
#include "io/unfinished_name.h"
#include "net/files/tree_mode.h"
#include "ssh/sftp/sftp_client.h"

namespace tolvane {

using std::string_view;

constexpr uint32_t kSmall = 16371;  // what every server gives and takes at once

// The answers to requests that went out together. Some servers give them in another order.
class SftpClient::Answers {
 public:
  // Register each id with expect() in the order of sending, then call next() once for each.
  // Answers come out in that order, however the server mixes them. The stream, the parameters and
  // the log are held by reference and must outlive this object.
  Answers(SftpStream& stream, SocketParams& sp, LogBase& log) : m_stream(stream), m_sp(sp), m_log(log) {}
  // After an early return some answers may still be on their way. Forgetting their ids lets the
  // stream drop them when they arrive, so that they aren't taken for answers to later requests.
  ~Answers() {
    for (const uint32_t id : m_awaited) m_stream.forget(id);
  }
  void expect(uint32_t id) {
    m_awaited.insert(id);
    m_order.push_back(id);
  }
  // That to the next request.
  bool next(SftpAnswer& answer) {
    // There must be an expected id left, as front() on an empty queue is undefined. Ids rise with
    // each request, so this one is the oldest still outstanding, and readHead, which drops lower
    // ids, loses nothing that is wanted.
    const uint32_t id = m_order.front();
    m_order.pop_front();
    // Say 7 and 8 are expected and 8 arrives first. The first call puts 8 aside, reads 7 and
    // returns it. The second call finds that 8 is no longer awaited and takes it from m_early
    // without reading.
    while (m_awaited.contains(id)) {
      if (!m_stream.readAnswer(id, answer, m_sp, m_log)) return false;
      if (m_awaited.erase(answer.id) == 0) return refuse("Unexpected response.", m_log);
      if (answer.id == id) return true;
      // The body is copied because answer.body points into the stream's buffer, which the next
      // read may shift.
      m_early[answer.id] = {answer.type, std::string(answer.body)};
    }
    // m_current keeps the stored body alive for the view in answer. Callers have to be done with a
    // body before they call next() again.
    m_current = std::move(m_early[id]);
    m_early.erase(id);
    answer = {m_current.type, id, m_current.body};
    return true;
  }

 private:
  struct Early {
    uint8_t type = 0;
    std::string body;
  };
  SftpStream& m_stream;
  SocketParams& m_sp;
  LogBase& m_log;
  // Ids whose answers haven't arrived yet. An id leaves this set on arrival, even if its turn
  // comes later.
  std::set<uint32_t> m_awaited;
  std::deque<uint32_t> m_order;
  std::map<uint32_t, Early> m_early;
  Early m_current;
};

// Asks for the attributes of all paths in one go. out[i] belongs to paths[i] and stays empty if
// nothing was found there. A return of false means that out can't be relied on, not that files are
// missing.
bool SftpClient::fetchTogether(const std::vector<std::string>& paths, std::vector<std::optional<SFtpFileAttr>>& out,
                               SocketParams& sp, LogBase& log) {
  Answers answers(m_stream, sp, log);
  for (const std::string& path : paths) {
    DataBuffer& body = m_stream.begin(kFxpLstat);
    sshPutString(path, body);
    putWantedAttributes(false, body);
    answers.expect(m_stream.end());
  }
  if (!m_stream.flush(sp, log)) return false;
  out.clear();
  out.resize(paths.size());
  std::vector<size_t> unclear;
  for (size_t i = 0; i < out.size(); i++) {
    SftpAnswer answer;
    if (!answers.next(answer)) return false;
    SshFields fields(answer.body);
    if (answer.type == kFxpStatus) {
      const uint32_t code = fields.number();
      // Only these two codes say plainly that the path is missing. Any other status, such as a
      // refusal for lack of rights, leaves the question open.
      if (code != kFxNoSuchFile && code != kFxNoSuchPath) unclear.push_back(i);
    } else if (answer.type != kFxpAttrs || !out[i].emplace().unpackFileAttr(m_version, fields, log)) {
      return refuse("Failed to unpack ATTRS", log);
    }
  }
  // What is taken for missing may be overwritten, so a second look decides. Some servers only know the one through links.
  clearCache();
  // These requests go out one at a time, and only now that all the answers above have been read.
  // If neither look succeeds, out[i] stays empty and the path counts as missing.
  for (const size_t i : unclear) {
    SFtpFileAttr attr;
    if (fetchAttributes(true, paths[i], false, false, false, attr, sp, log) ||
        (isReady() && fetchAttributes(true, paths[i], true, false, false, attr, sp, log)))
      out[i] = std::move(attr);
    // A lost connection must not pass for a missing file, so the whole call fails.
    if (!isReady() || sp.hasAnyError()) return false;
  }
  return true;
}

// A file whose size the server didn't list isn't small. The limit itself still is: 16371 bytes
// pass, 16372 don't.
bool SftpClient::isSmall(const SFtpFileAttr& listed) const {
  return !isCoZServer && listed.hasSize && listed.size <= kSmall;
}

// Works in rounds: open all files, then send FSTAT, READ and CLOSE for each one opened, then read
// those answers and save. A file that can't be finished this way goes to others and doesn't fail
// the call. False means that the exchange with the server itself broke down.
bool SftpClient::downloadSmallFiles(const std::vector<ListedFile>& files,
                                    const std::function<void(const ListedFile&)>& whenDone, Others& others,
                                    SocketParams& sp, LogBase& log) {
  Answers answers(m_stream, sp, log);
  SFtpFileAttr attr;
  attr.fileType = kSftpRegular;
  for (const ListedFile& file : files) {
    DataBuffer& open = m_stream.begin(kFxpOpen);
    sshPutString(file.remotePath, open);
    if (m_version >= 5) open.appendUint32_be(0x81);  // reads data and attributes
    open.appendUint32_be(m_version >= 5 ? 2 : 1);    // what exists; reads
    attr.packFileAttr(m_version, open);
    answers.expect(m_stream.end());
  }
  if (!m_stream.flush(sp, log)) return false;

  std::vector<const ListedFile*> opened;
  SftpAnswer answer;
  for (const ListedFile& file : files) {
    // Opens were sent in the order of files, so this answer belongs to this file. Each file ends
    // up in either opened or others.
    if (!answers.next(answer)) return false;
    (answer.type == kFxpHandle ? opened : others).push_back(&file);
    if (answer.type != kFxpHandle) continue;
    const std::string handle(SshFields(answer.body).string());
    DataBuffer& stat = m_stream.begin(kFxpFstat);
    sshPutString(handle, stat);
    putWantedAttributes(false, stat);
    answers.expect(m_stream.end());
    DataBuffer& read = m_stream.begin(kFxpRead);
    sshPutString(handle, read);
    read.appendInt64_be(0);
    read.appendUint32_be(kSmall);
    answers.expect(m_stream.end());
    // CLOSE goes out in the same batch, without waiting for the data. The three requests per file
    // have to be read back in this same order below.
    sshPutString(handle, m_stream.begin(kFxpClose));
    answers.expect(m_stream.end());
  }
  if (!m_stream.flush(sp, log)) return false;

  for (const ListedFile* const file : opened) {
    if (!answers.next(answer)) return false;
    SshFields fields(answer.body);
    const bool hasAttr = answer.type == kFxpAttrs && attr.unpackFileAttr(m_version, fields, log);
    if (!answers.next(answer)) return false;
    SshFields data(answer.body);
    // content points into the current answer, so the file has to be saved before next() is called
    // for the CLOSE. string() also has to run before data.ok() is asked.
    const string_view content = answer.type == kFxpData ? data.string() : string_view();
    // The size from FSTAT must equal what READ gave. A file that has grown to 20000 bytes yields
    // only 16371 and is not whole. An empty file is answered with EOF instead of data; then 0
    // equals 0, and it is whole.
    const bool isWhole = hasAttr && attr.hasSize && attr.size == content.size() && data.ok() &&
                         (answer.type == kFxpData || (answer.type == kFxpStatus && data.number() == kFxEof));
    // A failure to save locally also hands the file to others.
    isWhole&& saveSmallFile(*file, attr, content, sp, log) ? whenDone(*file) : others.push_back(file);
    // The answer to CLOSE is read whatever it says, as the next file's answers come behind it.
    if (!answers.next(answer)) return false;
  }
  return true;
}

// Writes to a staged file that takes its place at commit(). The time is set before that. Any
// earlier return leaves the file uncommitted.
bool SftpClient::saveSmallFile(const ListedFile& listed, const SFtpFileAttr& attr, string_view content,
                               SocketParams& sp, LogBase& log) {
  StagedFile file;
  const XString localPath(listed.localPath.c_str());
  if (!file.beginArriving(localPath, {.mode = attr.modeOfNewFile()}, log)) return false;
  file.m_progressByBytes = true;
  if (!file.writeBytes(content.data(), content.size(), sp, log)) return false;
  xferByteCount += content.size();
  setTimes(attr, file, log);
  return file.commit(log);
}

// Decides whether a file may go through uploadSmallFiles. If a file is already there, the server
// must be able to rename over it, because the batch has no step that removes the old one first, as
// replaceFile has. A window of 0 doesn't stand in the way.
bool SftpClient::sendsSmall(const ListedFile& file, uint64_t size) const {
  return size <= kSmall && settings.sendAhead && settings.uploadChunkSize >= kSmall &&
         (m_serverWindow == 0 || m_serverWindow >= 120000) && m_stagesUploads && !file.isLink &&
         (m_renamesOver || !file.there);
}

// The whole of a file, unless it can't be read or has grown.
static bool readSmallFile(const std::string& path, DataBuffer& out, FileStatus& status) {
  LogNull quiet;
  TolvaneHandle file;
  uint32_t size = 0;
  bool isEnd = false;
  // One byte more than allowed is asked for, 16372 in all. If that many arrive, the file has
  // outgrown the limit, and a cut-off copy is never sent.
  if (!out.ensureBuffer(kSmall + 1) || !FileSys::openRegularFileInto(file, path.c_str(), status, quiet) ||
      !file.readBytes(out.getData(), kSmall + 1, size, isEnd, quiet) || size > kSmall)
    return false;
  out.setDataSize(size);
  return true;
}

// Works in rounds: create the unfinished files, then write, set attributes and close, then rename
// those that were stored. What fails goes to others, and its unfinished file is removed at the
// end. On a return of false that removal isn't reached.
bool SftpClient::uploadSmallFiles(const std::vector<ListedFile>& files,
                                  const std::function<void(const ListedFile&)>& whenDone, Others& others,
                                  SocketParams& sp, LogBase& log) {
  Answers answers(m_stream, sp, log);
  SFtpFileAttr fresh;
  fresh.fileType = kSftpRegular;
  fresh.validFlags = kAttrPermissions;
  struct Sent {
    const ListedFile* file = nullptr;
    std::string unfinished;
    DataBuffer content;
    FileStatus status;
  };
  // Nothing is added or removed after the first loop, so opened, stored and left can hold pointers
  // to the elements.
  std::deque<Sent> all;
  for (const ListedFile& file : files) {
    Sent& sent = all.emplace_back();
    sent.file = &file;
    if (!readSmallFile(file.localPath, sent.content, sent.status)) {
      // Only files with an OPEN request may stay in the queue, because the next loop reads one
      // answer for each element.
      all.pop_back();
      others.push_back(&file);
      continue;
    }
    sent.unfinished = unfinishedPath(file.remotePath);
    // A new version of a file starts with the rights of the one it replaces, and a new file with
    // those of the local one.
    fresh.permissions = file.there ? file.there->modeOfNewFile() : sent.status.mode;
    DataBuffer& open = m_stream.begin(kFxpOpen);
    sshPutString(sent.unfinished, open);
    if (m_version >= 5) open.appendUint32_be(0x102);  // writes data and attributes
    // Before version 5, 0x2A is write, create and exclusive: 2 + 8 + 0x20. If the name is taken
    // the open fails, and the file goes to others.
    open.appendUint32_be(m_version >= 5 ? 0 : 0x2A);  // makes the file; one that is there may be another client's
    fresh.packFileAttr(m_version, open);
    answers.expect(m_stream.end());
  }
  if (!m_stream.flush(sp, log)) return false;

  std::vector<const Sent*> opened, stored, left;
  SftpAnswer answer;
  for (const Sent& sent : all) {
    if (!answers.next(answer)) return false;
    const std::string handle(answer.type == kFxpHandle ? SshFields(answer.body).string() : string_view());
    // Without a handle this file isn't added to left: what lies under the unfinished name wasn't
    // made here and must not be removed.
    if (handle.empty()) {
      others.push_back(sent.file);
      continue;
    }
    opened.push_back(&sent);
    DataBuffer& write = m_stream.begin(kFxpWrite);
    sshPutString(handle, write);
    write.appendInt64_be(0);
    sshPutString(sent.content.view(), write);
    answers.expect(m_stream.end());
    DataBuffer& finish = m_stream.begin(kFxpFsetstat);
    sshPutString(handle, finish);
    // The attributes follow the write, since writing would change the modification time again.
    wholeAttributes(*sent.file, sent.status).packFileAttr(m_version, finish);
    answers.expect(m_stream.end());
    sshPutString(handle, m_stream.begin(kFxpClose));
    answers.expect(m_stream.end());
    xferByteCount += sent.content.getSize();
    // A cancel only sets the flag here. The loop itself goes on queueing.
    if (sp.m_monitor && sp.m_monitor->consumeProgress(sent.content.getSize(), log)) sp.m_aborted = true;
  }
  clearCache();
  if (!m_stream.flush(sp, log)) return false;

  for (const Sent* const sent : opened) {
    bool isStored = true;
    // All three answers are read even if the first is a failure, or the next file would get the
    // wrong ones. The names stand in the order of sending.
    for (const char* const request : {"SSH_FXP_WRITE", "FXP_FSETSTAT", "FXP_CLOSE"}) {
      if (!answers.next(answer)) return false;
      if (!checkStatus(request, true, answer, log)) isStored = false;
    }
    if (isStored) {
      stored.push_back(sent);
      // The rename is queued only after all three steps succeeded, so a partly written file never
      // takes the place of the target.
      putReplace(sent->unfinished, sent->file->remotePath);
      answers.expect(m_stream.end());
    } else {
      others.push_back(sent->file);
      left.push_back(sent);
    }
  }
  if (!m_stream.flush(sp, log)) return false;

  for (const Sent* const sent : stored) {
    if (!answers.next(answer)) return false;
    if (checkStatus("FXP_RENAME", true, answer, log)) {
      whenDone(*sent->file);
      continue;
    }
    others.push_back(sent->file);
    left.push_back(sent);
  }
  LogNull quiet;
  // These removals wait until all answers of the batch are in. Each waits for its own answer, and
  // the stream would drop older ones that arrive meanwhile.
  for (const Sent* const sent : left) removeOnce(sent->unfinished, true, sp, quiet);
  return true;
}

// --- One file of a tree ---------------------------------------------------------------------------------------------

// The time tells the next synchronisation whether the file has changed since. What stands in for another file also has
// its owner and its rights.
SFtpFileAttr SftpClient::wholeAttributes(const ListedFile& file, const FileStatus& before) const {
  SFtpFileAttr attr;
  attr.fileType = kSftpUnknown;
  // Before version 4 a single flag covers both times, so both fields below get the same value.
  attr.validFlags = m_version < 4 ? kAttrAccessTime : kAttrModifyTime;
  attr.accessTime.seconds = attr.modifyTime.seconds = timeOfCopy(file.localPath.c_str(), before);
  if (!file.there) return attr;
  const uint32_t kept = kAttrPermissions | (m_version < 4 ? kAttrUidGid : kAttrOwnerGroup);
  // Only what the server told about the old file is passed on. The mask also keeps its size and
  // times out of the request.
  attr.validFlags |= file.there->validFlags & kept;
  // The mask removes the bits for the file type: 0100644 becomes 0644.
  attr.permissions = file.there->permissions & 07777;
  attr.uid = file.there->uid;
  attr.gid = file.there->gid;
  attr.owner = file.there->owner;
  attr.group = file.there->group;
  return attr;
}

// Only writes the request into the stream; the caller still has to end and send it. The extension
// overwrites by itself. Plain RENAME has a flag for that from version 5 on, and before that no way
// to ask.
void SftpClient::putReplace(string_view from, string_view to) {
  constexpr uint32_t kOverwrites = 1;
  DataBuffer& body = m_stream.begin(m_renamesOver ? kFxpExtended : kFxpRename);
  if (m_renamesOver) sshPutString("posix-rename@openssh.com", body);
  sshPutString(from, body);
  sshPutString(to, body);
  if (!m_renamesOver && m_version >= 5) body.appendUint32_be(kOverwrites);
}

// The old file is removed only after a first rename was refused, and only if the server has no
// rename that overwrites. The second attempt then finds the name free.
bool SftpClient::replaceFile(string_view from, string_view to, bool exists, SocketParams& sp, LogBase& log) {
  putReplace(from, to);
  if (askStatus("FXP_RENAME", true, sp, log)) return true;
  if (!exists || m_renamesOver || !isReady() || !removeOnce(to, true, sp, log)) return false;
  putReplace(from, to);
  return askStatus("FXP_RENAME", false, sp, log);
}

// NotOpened means that the remote file couldn't be opened, and Refused that the data arrived but
// the new file can't have the owner, rights or time it should. Both let uploadListed try another
// way, while Failed ends the upload.
SftpClient::Sent SftpClient::sendListed(const std::string& path, const char* disposition, const ListedFile& file,
                                        bool& localOpenFailed, SocketParams& sp, LogBase& log) {
  const XString localPath(file.localPath.c_str());
  FileDataSource source;
  FileStatus before;
  localOpenFailed = !FileSys::status(file.localPath.c_str(), before) || !source.openDataSourceFile(localPath, log);
  if (localOpenFailed) {
    log.LogError("The local file to be uploaded could not be opened.");
    return Sent::Failed;
  }
  Opened remote;
  if (!sftpOpenFile(true, path, accessForUpload(), disposition, localPath, remote, sp, log)) return Sent::NotOpened;
  Sent sent = writeDataSource(true, remote.handle, 0, source, sp, log) ? Sent::Whole : Sent::Failed;
  bool hasTime = false;
  if (sent == Sent::Whole) {
    SFtpFileAttr attr = wholeAttributes(file, before);
    // When the target itself is written, it keeps the rights and the owner it has, so only the
    // time is sent.
    if (path == file.remotePath) attr.validFlags &= ~uint32_t(kAttrPermissions | kAttrUidGid | kAttrOwnerGroup);
    hasTime = setAttributes(true, "FXP_FSETSTAT", remote.handle, true, attr, sp, log);
    SFtpFileAttr made;
    // The server refused the attributes of an unfinished file that is to replace another. If the
    // owner differs from the old one, the caller must write into the old file instead of replacing
    // it.
    if (!hasTime && path != file.remotePath && file.there && isReady()) {  // somebody else's file stays his
      const bool isSameOwner = fetchAttributes(true, remote.handle, true, true, false, made, sp, log) &&
                               made.uid == attr.uid && made.gid == attr.gid && made.owner == attr.owner &&
                               made.group == attr.group;
      if (!isSameOwner) sent = Sent::Refused;
    }
  }
  // Servers that store the data later tell here that there was no room.
  if (!isReady() || sp.m_aborted || !sftpCloseHandle(true, remote.handle, sp, log)) return Sent::Failed;
  // If the handle way didn't set the time, it is tried once more by path, after the close.
  if (sent == Sent::Whole && !hasTime && !setLastModifiedTime(false, remote.path, false, before.modified, sp, log)) {
    // Only its owner may set the time of a file, while others may well write to it. And some servers set none at all.
    if (!isReady() || sp.hasAnyError()) return Sent::Failed;
    if (file.there && path != file.remotePath) return Sent::Refused;  // it would not have the rights of the old one
    log.LogInfo("Unable to preserve the last-mod date/time for the uploaded file.");
  }
  return sent;
}

// Tries up to three places: the usual unfinished name, a second one made with m_mark, and at last
// the target itself. The first two are renamed over the target when whole.
bool SftpClient::uploadListed(const ListedFile& file, bool& localOpenFailed, SocketParams& sp, LogBase& log) {
  // What lies there is left of an upload that broke off, or another client is at work on it.
  LogNull quiet;
  const std::string usual = unfinishedPath(file.remotePath);
  SFtpFileAttr rest, restNow;
  bool hasRest = false;
  const auto look = [&](SFtpFileAttr& attr) {
    return isReady() && fetchAttributes(true, usual, false, false, false, attr, sp, quiet);
  };
  const auto removeRest = [&] {
    // The rest goes only if its size and time are as they were before this upload. A change means
    // that somebody is still writing to it.
    if (hasRest && look(restNow) && restNow.size == rest.size && restNow.modifyTime.seconds == rest.modifyTime.seconds)
      removeOnce(usual, true, sp, quiet);
  };
  bool renames = true;
  if (m_stagesUploads && !file.isLink && !isCoZServer) {
    std::string unfinished = usual;
    Sent sent = Sent::NotOpened;
    hasRest = look(rest);
    if (!hasRest) sent = sendListed(usual, "createNew", file, localOpenFailed, sp, log);
    // The second look catches a file that appeared between the first look and the open. Without
    // one there, the open failed for another reason, and a second name isn't tried.
    if (sent == Sent::NotOpened && (hasRest || look(rest))) {
      hasRest = true;
      unfinished = unfinishedPath(file.remotePath + m_mark);
      sent = sendListed(unfinished, "createTruncate", file, localOpenFailed, sp, log);
    }
    if (sent == Sent::Whole && replaceFile(unfinished, file.remotePath, file.there.has_value(), sp, log)) {
      removeRest();
      return true;
    }
    // Writing straight to the target can't help if the local file or the connection is the
    // trouble.
    if (localOpenFailed || !isReady() || sp.hasAnyError()) return false;
    removeOnce(unfinished, true, sp, quiet);
    if (sent == Sent::Failed) return false;
    // False only if the data arrived whole but the rename was refused. If writing to the target
    // then works, m_stagesUploads is switched off below, and later files go straight to their
    // targets.
    renames = sent != Sent::Whole;
  }
  // The directory takes no other name, or the file is somebody else's, or a link.
  if (sendListed(file.remotePath, "createTruncate", file, localOpenFailed, sp, log) != Sent::Whole) return false;
  removeRest();
  m_stagesUploads = m_stagesUploads && renames;
  return true;
}

}  // namespace tolvane

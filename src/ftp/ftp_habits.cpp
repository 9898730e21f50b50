// Files of trees that go to a server: under another name until they are whole, where it allows that.
#include <algorithm>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "ftp/ftp_data.h"
#include "io/data_source.h"
#include "io/file_sys.h"
#include "io/unfinished_name.h"
#include "net/files/tree_mode.h"
#include "platform/system.h"

namespace tolvane {

constexpr std::string_view kProbe = ".tolvane.unfinished", kRenamed = ".tolvane.renamed.unfinished";

static std::string line(std::string_view verb, std::string_view name) { return std::string(verb).append(name); }

// isKnown is set before the probing, so a probe that fails halfway isn't tried again, and a call
// from within it returns at once. Probing can lose the connection, so callers must look at
// m_control afterwards.
const _qxFtp2::Habits& _qxFtp2::habits(SocketParams& sp, LogBase& log) {
  if (m_habits.isKnown || !m_control) return m_habits;
  m_habits.isKnown = true;
  log.pushNullLogging(true);
  learnHabits(sp, log);
  log.popNullLogging();
  return m_habits;
}

// Where files can be sent but neither renamed nor deleted, nothing is left behind, as far as the server says so.
bool _qxFtp2::learnHabits(SocketParams& sp, LogBase& log) {
  if (!command(line("RNFR ", kProbe), sp, log)) return false;
  // A refusal for lack of rights ends the probe before anything is uploaded: "550 Permission
  // denied" holds "denied", while "550 No such file" holds none of these words and goes on.
  for (const char* refusal : {"denied", "permi", "allow", "anonymous", "can't rename"})
    if (m_lastReply.code != 350 && findNoCase(m_lastReply.text, refusal) != std::string::npos) return false;
  // After a 350 the server waits for RNTO, so the rename is completed onto the same name before
  // any other command.
  if (m_lastReply.code == 350 && !command(line("RNTO ", kProbe), sp, log)) return false;
  if (m_lastReply.code == 500 || m_lastReply.code == 502) return false;

  MemoryDataSource nothing;
  nothing.initializeMemSource("", 0);
  const int64_t now = currentUnixTime();
  if (!upload(kProbe, nothing, {.binary = true, .keepsProgress = true}, sp, log)) return false;
  constexpr int64_t kStep = 900, kMost = 14 * 3600;  // what time zones are made of
  if (int64_t time = 0; getModified(kProbe, time, sp, log)) {
    // Rounds to the nearest quarter of an hour. Division cuts towards zero, so the half step takes
    // the sign of the difference: 7205 s ahead gives 7655 / 900 = 8 steps, which is 7200 s; -3590
    // gives -4040 / 900 = -4, which is -3600.
    const int64_t ahead = time - now, steps = (ahead + (ahead < 0 ? -kStep / 2 : kStep / 2)) / kStep;
    if (std::abs(ahead) <= kMost + kStep) m_habits.clockAhead = steps * kStep;
  }
  FtpListing listing;
  DataBuffer text;
  if (m_features.mlst && accepted(line("MLST ", kProbe), sp, log)) {
    // The second line, behind a blank.
    std::string_view reply = m_lastReply.text;
    // Without a line feed, npos + 1 wraps to 0 and nothing is removed.
    reply.remove_prefix(std::min(reply.find('\n') + 1, reply.size()));
    listing.parse(trimmedView(reply.substr(0, reply.find('\n'))), FtpListForm::Facts, listingCodePage(), now);
  } else if (m_control && receiveText(line("LIST -a ", kProbe), text, sp, log)) {
    listing.parse(text.view(), FtpListForm::List, listingCodePage(), now);
  }
  for (const FtpEntry& entry : listing.entries) {
    // Only the end is compared, so an entry listed with a path before its name counts too.
    if (!entry.name.ends_with(kProbe)) continue;
    m_habits.owner = entry.owner;
    m_habits.group = entry.group;
    m_habits.permissions = entry.permissions;
  }
  m_habits.renames = renameTo(kProbe, kRenamed, sp, log);
  // The probe must be deleted under the name that it has by now, which depends on whether the
  // rename worked.
  return m_control && accepted(line("DELE ", m_habits.renames ? kRenamed : kProbe), sp, log);
}

bool _qxFtp2::renameTo(std::string_view from, std::string_view to, SocketParams& sp, LogBase& log) {
  return command(line("RNFR ", from), sp, log) && m_lastReply.asksForMore() && accepted(line("RNTO ", to), sp, log);
}

// Whether a new file can take the place of an old one without anybody being the worse for it.
bool _qxFtp2::canStandIn(const FtpEntry& there) const {
  // Empty permissions mean that the probe learned none; then no file is replaced this way.
  return there.kind == FtpEntry::File && !m_habits.permissions.empty() && there.owner == m_habits.owner &&
         there.group == m_habits.group && there.permissions == m_habits.permissions;
}

// There are servers that change a name with a blank at its ends, and say nothing.
bool _qxFtp2::hasName(std::string_view name, SocketParams& sp, LogBase& log) {
  int64_t size = 0;
  if (!name.starts_with(' ') && !name.ends_with(' ') && name.find('\t') == name.npos) return true;
  // Only 550 counts as a missing file. A server that refuses the question with another code gets
  // the benefit of the doubt.
  return getSize(name, size, sp, log) || m_lastReply.code != 550 ||
         refuse("The FTP server has given the file another name.", log);
}

bool _qxFtp2::isRestOf(std::string_view name, std::string_view entry) {
  constexpr size_t kMark = 9;
  if (!entry.starts_with('.') || !entry.substr(1).starts_with(name) || !entry.ends_with(kUnfinished)) return false;
  entry.remove_prefix(1 + name.size());
  const std::string_view mark = entry.substr(0, entry.size() - std::min(entry.size(), kUnfinished.size()));
  // The name can itself end in kUnfinished, and then the test above is met by the name alone. With
  // nothing left behind it the mark is empty too, but the rest isn't kUnfinished, so the entry is
  // turned down.
  return mark.empty() ? entry == kUnfinished
                      : mark.size() == kMark && mark[0] == '.' &&
                            mark.find_first_not_of("0123456789abcdef", 1) == std::string_view::npos;
}

bool _qxFtp2::uploadListed(const XString& localPath, std::string_view name, const FtpEntry* there, SocketParams& sp,
                           LogBase& log) {
  FileStatus before;
  if (!FileSys::status(localPath.getUtf8(), before)) return refuse("The local file is gone.", log);
  // Without staging the upload goes straight to the final name.
  const bool isStaged = habits(sp, log).renames && (!there || canStandIn(*there));
  if (!m_control) return false;
  const std::string sent = isStaged ? unfinishedPath(std::string(name) + m_mark) : std::string(name);
  if (!uploadFile(localPath, sent, {.keepsProgress = true}, sp, log)) {
    if (isStaged && m_control && !sp.m_aborted) accepted(line("DELE ", sent), sp, log);
    return false;
  }
  const int64_t time = timeOfCopy(localPath.getUtf8(), before);
  // Three commands go out in one piece, which saves two round trips. All three replies must be
  // read, or later commands would get the wrong ones. Only the last, to RNTO, decides; a refused
  // time doesn't matter.
  if (isStaged && takesSeveralLines()) {
    const std::string from = line("RNFR ", sent), to = line("RNTO ", name);
    markListingChanged();
    if (!send({timeCommand(sent, time), from, to}, sp, log)) return false;
    for (int i = 0; i < 3; ++i)
      if (!readFinalReply(m_readTimeout, sp, log)) return false;
    if (m_lastReply.ok()) return hasName(name, sp, log);
  } else {
    setModified(sent, time, sp, log);
    if (!m_control) return false;
    if (!isStaged || renameTo(sent, name, sp, log)) return hasName(name, sp, log);
  }
  // Some rename over no file. But the old one stays when there is nothing to take its place.
  int64_t size = 0;
  // From here on the upload is a staged one whose rename failed. The old file is deleted only if
  // the new one still seems to be on the server, so that a failure doesn't cost both.
  const bool isThere = m_control && (getSize(sent, size, sp, log) || (m_control && m_lastReply.code != 550));
  if (there && isThere && accepted(line("DELE ", name), sp, log) && renameTo(sent, name, sp, log)) return true;
  if (m_control) accepted(line("DELE ", sent), sp, log);
  return refuse("The FTP server doesn't give the file its name.", log);
}

}  // namespace tolvane

// Directories on the server: where we are, and what they hold.
#include <algorithm>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "ftp/ftp_data.h"
#include "io/limited_buffer.h"
#include "platform/system.h"

namespace tolvane {

bool _qxFtp2::currentDir(std::string& path, SocketParams& sp, LogBase& log) {
  if (!accepted("PWD", sp, log)) return false;
  return parseQuotedPath(m_lastReply.message(), path) ||
         refuse("The FTP server does not tell the current directory.", log);
}

bool _qxFtp2::changeDir(std::string_view path, SocketParams& sp, LogBase& log) {
  dropListing();
  return accepted(std::string("CWD ").append(path), sp, log);
}

bool _qxFtp2::isDirectory(std::string_view path, bool& answer, SocketParams& sp, LogBase& log) {
  std::string here;
  if (!currentDir(here, sp, log) || !command(std::string("CWD ").append(path), sp, log)) return false;
  answer = m_lastReply.ok();
  // Behind a link, ".." is another directory.
  if (!answer || accepted("CWD " + here, sp, log)) return true;
  closeQuietly();  // or later commands would hit the wrong files
  return refuse("Failed to go back to the directory.", log);
}

bool _qxFtp2::leadsToDirectory(const FtpEntry& entry, SocketParams& sp, LogBase& log) {
  if (entry.kind != FtpEntry::Link && entry.kind != FtpEntry::Open) return entry.kind == FtpEntry::Directory;
  if (entry.target != FtpEntry::Unknown) return entry.target == FtpEntry::ToDirectory;
  bool answer = false;
  if (!entry.isSafeInCommands() || !isDirectory(entry.inCommand(), answer, sp, log)) return false;
  if (const auto* known = entryNamed(entry.name)) {  // the listing may be another one by now
    m_listing.entries[size_t(known - m_listing.entries.data())].target =
        answer ? FtpEntry::ToDirectory : FtpEntry::ToFile;
  }
  return answer;
}

uint32_t _qxFtp2::listingCodePage() const {
  XString charset;
  charset.setFromUtf8(std::string(listingCharset()).c_str());
  return uint32_t(XString::codePageOfCharsetX(charset));
}

// A connection that breaks looks like the end of the listing, unless it breaks within a line, or without the end of the
// TLS session. But there are servers that always end so: the second answer counts, unless this one can do better.
bool _qxFtp2::receiveText(std::string_view line, DataBuffer& out, SocketParams& sp, LogBase& log, bool* isCut) {
  bool endsOddly = false;
  if (!receiveTextOnce(line, out, endsOddly, sp, log)) return false;
  const bool saysSo = findNoCase(m_lastReply.text, "truncated") != std::string::npos;
  if (isCut) *isCut = saysSo;
  if (saysSo && !isCut)
    return refuse("The FTP server lists only a part of the directory.", "reply", m_lastReply.text.c_str(), log);
  if (!endsOddly || m_endsListingsOddly) return true;
  log.LogInfo("The listing seems to be cut off. Asking for it again...");
  out.clear();
  if (!receiveTextOnce(line, out, endsOddly, sp, log)) return false;
  if (endsOddly && m_tlsEnding == Proper) return refuse("The listing is cut off.", log);
  m_endsListingsOddly = endsOddly;
  return true;
}

bool _qxFtp2::receiveTextOnce(std::string_view line, DataBuffer& out, bool& endsOddly, SocketParams& sp, LogBase& log) {
  LimitedBuffer sink(out, kLargeAnswer, "The listing is too large.");
  Transfer transfer;
  const bool begun = beginTransfer(transfer, line, m_wantedType, 0, sp, log);
  if (transfer.refused) {
    if (m_lastReply.code == 450 || m_lastReply.ok()) return true;  // there is nothing to list
    log.LogData("reply", m_lastReply.text.c_str());
    return false;
  }
  if (!endTransfer(transfer, begun && receiveAll(transfer, sink, sp, log), sp, log)) return false;
  const std::string_view text = out.view();
  endsOddly = transfer.endsOddly || (!text.empty() && !text.ends_with('\n'));
  return uint64_t(std::count(text.begin(), text.end(), '\n')) <= kMostEntries ||
         refuse("The listing has too many lines.", log);
}

bool _qxFtp2::fetchAll(FtpListing& out, SocketParams& sp, LogBase& log) {
  return fetchEntries(out, For::Reading, sp, log) &&
         (!out.isCut || refuse("The FTP server lists only a part of the directory.", log));
}

bool _qxFtp2::fetchEntries(FtpListing& out, For purpose, SocketParams& sp, LogBase& log) {
  DataBuffer text;
  FtpListForm form = FtpListForm::List;
  const bool names = m_preferNlst && purpose == For::Reading;
  // Only then do we know how to ask for the names that begin with a dot.
  if (purpose != For::Reading && m_system.empty()) {
    if (!command("SYST", sp, log)) return false;
    m_system = m_lastReply.ok() ? m_lastReply.message() : "unknown";
  }
  const bool isUnix = findNoCase(m_system, "UNIX") != m_system.npos;
  if (m_allowMlsd && m_features.mlst && !names && !(isUnix && purpose == For::Deletion)) {
    if (receiveText("MLSD", text, sp, log, &out.isCut)) {
      form = FtpListForm::Facts;
    } else if (m_control && m_lastReply.code >= 500 && m_lastReply.code <= 504) {
      m_features.mlst = false;
    } else {
      return false;
    }
  }
  if (form == FtpListForm::List) {
    if (names) form = FtpListForm::Names;
    if (!receiveText(names                               ? "NLST"
                     : isUnix && purpose != For::Reading ? "LIST -a"
                                                         : "LIST",
                     text, sp, log, &out.isCut))
      return false;
  }
  out.parse(text.view(), form, listingCodePage(), currentUnixTime());
  return !out.entries.empty() || out.unknownLine.empty() ||
         refuse("The FTP server lists files in an unknown form.", "line", out.unknownLine.c_str(), log);
}

// ---- the listing that questions by index ask ----

void _qxFtp2::dropListing() {
  m_names.clear();
  m_listing = {};
  m_listingLoaded = m_listingChanged = false;
}

bool _qxFtp2::loadListing(SocketParams& sp, LogBase& log) {
  if (m_listingLoaded) return true;
  FtpListing found;
  if (!fetchAll(found, sp, log)) return refuse("Failed to get directory contents", log);
  dropListing();
  std::erase_if(found.entries, [&](const FtpEntry& entry) { return !found.matches(entry, m_listPattern); });
  m_listing = std::move(found);
  m_listingLoaded = true;
  return true;
}

FtpEntry* _qxFtp2::entryAt(int32_t index) {
  return index >= 0 && index < listingSize() ? &m_listing.entries[size_t(index)] : nullptr;
}

const FtpEntry* _qxFtp2::entryNamed(std::string_view name) { return m_listingChanged ? nullptr : listedAs(name); }

const FtpEntry* _qxFtp2::fileNamed(std::string_view name) {
  const FtpEntry* const entry = entryNamed(name);
  return entry && entry->kind != FtpEntry::Link ? entry : nullptr;
}

const FtpEntry* _qxFtp2::listedAs(std::string_view name) {
  if (m_names.empty()) {
    m_names.reserve(m_listing.entries.size());
    for (size_t i = 0; i < m_listing.entries.size(); ++i) m_names.emplace(m_listing.entries[i].name, i);
  }
  const auto found = m_names.find(name);
  return found == m_names.end() ? nullptr : &m_listing.entries[found->second];
}

// Many servers have old names in another charset than the one that they announce. But some only list in another one.
bool _qxFtp2::pathToServer(std::string_view path, std::string& out, SocketParams& sp, LogBase& log) {
  if (!toServer(path, out, log)) return false;
  const FtpEntry* const listed = listedAs(path);
  if (!listed || !listed->isSafeInCommands() || listed->inCommand() == out) return true;
  const std::string bytes(listed->inCommand());
  const bool isDir = listed->kind == FtpEntry::Directory;
  const auto isThere = [&](std::string_view name) {
    int64_t size = 0;
    bool answer = false;
    return isDir ? isDirectory(name, answer, sp, log) && answer : getSize(name, size, sp, log);
  };
  log.pushNullLogging(true);
  if (!isThere(out) && m_control && isThere(bytes)) out = bytes;
  log.popNullLogging();
  return true;
}

}  // namespace tolvane

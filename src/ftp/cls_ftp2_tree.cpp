// Ftp2: directories with all that they hold, and upload plans.
#include <set>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "ftp/cls_ftp2_frame.h"
#include "ftp/ftp_tree.h"
#include "io/file_sys.h"
#include "platform/system.h"

namespace tolvane {

// Transfers, syncs, deletes or lists whole directory trees through FtpTree, and makes and carries
// out upload plans in text form. withTree() is the common way in for transfers and syncs: it
// empties m_syncedFiles, begins the Frame, lets the callback set up and run an FtpTree, and then
// keeps the tree's m_moved, even after a failure. CreatePlan writes one line for each directory or
// file and needs no server. PutPlan splits such a text into lines, gives them to planStep() in
// order, and can note finished steps in a file, so that a later run passes over them.
template <class Do>
bool ClsFtp2::withTree(const char* method, ProgressEvent* events, Do use) {
  Frame frame(*this, method, events);
  m_syncedFiles.clear();
  if (!frame.begun()) return frame.done(false);
  FtpTree tree(m_ftp, frame.sp, frame.log);
  const bool ok = use(tree, frame.log);
  m_syncedFiles = tree.m_moved;
  return frame.done(ok);
}

bool ClsFtp2::DownloadTree(const XString& localRoot, ProgressEvent* events) {
  // Takes everything: unlike syncLocal(), it hands neither the filter patterns nor the oldest date
  // to the tree.
  return withTree("DownloadTree", events,
                  [&](FtpTree& tree, LogBase&) { return tree.download(localRoot, {.all = true}); });
}

// Shared by both local syncs, which differ in recurse. The settings are copied into the tree
// before download() starts, and an unknown mode is refused before any file moves.
bool ClsFtp2::syncLocal(const char* method, const XString& localRoot, int32_t mode, bool recurse,
                        ProgressEvent* events) {
  return withTree(method, events, [&](FtpTree& tree, LogBase& log) {
    TreeMode wanted;
    if (!TreeMode::forDownload(mode, wanted, log)) return false;
    tree.m_filter.copyPatternsFrom(m_filter);
    tree.m_filter.m_createAllLocalDirs = m_filter.m_createAllLocalDirs;
    tree.m_recurse = recurse;
    tree.m_oldest = m_oldestDate;
    return tree.download(localRoot, wanted);
  });
}

bool ClsFtp2::SyncLocalTree(const XString& localRoot, int32_t mode, ProgressEvent* events) {
  return syncLocal("SyncLocalTree", localRoot, mode, true, events);
}

bool ClsFtp2::SyncLocalDir(const XString& localRoot, int32_t mode, ProgressEvent* events) {
  return syncLocal("SyncLocalDir", localRoot, mode, false, events);
}

void ClsFtp2::SetOldestDateStr(const XString& date) {
  MethodFrame frame(*this, "SetOldestDateStr");
  frame.quiet();
  TolvaneSysTime time;
  // An empty date removes the limit. One that can't be parsed leaves the earlier limit in force,
  // since neither branch then assigns.
  if (date.isEmpty())
    m_oldestDate = FtpEntry::kNoTime;
  else if (time.setFromRfc822(date.getUtf8(), frame.log))
    m_oldestDate = time.toUnixTime64();
}

bool ClsFtp2::PutTree(const XString& localDir, ProgressEvent* events) {
  return withTree("PutTree", events, [&](FtpTree& tree, LogBase&) { return tree.upload(localDir, {.all = true}); });
}

bool ClsFtp2::syncRemote(const char* method, const XString& localRoot, int32_t mode, bool recurse, bool previewOnly,
                         ProgressEvent* events) {
  return withTree(method, events, [&](FtpTree& tree, LogBase& log) {
    TreeMode wanted;
    // Emptied before the mode is checked, so a refused call doesn't leave the preview of an
    // earlier one.
    m_preview.clear();
    if (!TreeMode::forUpload(mode, wanted, log)) return false;
    tree.m_filter.copyPatternsFrom(m_filter);
    tree.m_recurse = recurse;
    tree.m_previewOnly = previewOnly;
    const bool ok = tree.upload(localRoot, wanted);
    // The swap leaves m_moved empty, because m_preview was cleared above. withTree() copies
    // m_moved after this, so a preview reports no synced files, as none were moved.
    if (previewOnly) m_preview.swap(tree.m_moved);
    return ok;
  });
}

bool ClsFtp2::SyncRemoteTree(const XString& localRoot, int32_t mode, ProgressEvent* events) {
  return syncRemote("SyncRemoteTree", localRoot, mode, true, false, events);
}

bool ClsFtp2::SyncRemoteTree2(const XString& localRoot, int32_t mode, bool recurse, bool previewOnly,
                              ProgressEvent* events) {
  return syncRemote("SyncRemoteTree2", localRoot, mode, recurse, previewOnly, events);
}

bool ClsFtp2::SyncDeleteRemote(const XString& localRoot, ProgressEvent* events) {
  return withTree("SyncDeleteRemote", events, [&](FtpTree& tree, LogBase&) {
    tree.m_filter.copyPatternsFrom(m_filter);
    return tree.deleteMissing(localRoot);
  });
}

bool ClsFtp2::DeleteTree(ProgressEvent* events) {
  Frame frame(*this, "DeleteTree", events);
  // Works without withTree(), so m_syncedFiles keeps the list of the last sync.
  return frame.done(frame.begun() && FtpTree(m_ftp, frame.sp, frame.log).deleteAll());
}

bool ClsFtp2::DirTreeXml(XString& out, ProgressEvent* events) {
  Frame frame(*this, "DirTreeXml", events);
  StringBuffer xml;
  return frame.done(frame.begun() && FtpTree(m_ftp, frame.sp, frame.log).toXml(xml) && out.takeUtf8Sb(xml));
}

// ---- plans: "d,DIRECTORY", "p,LOCAL FILE,REMOTE FILE", "c,DIRECTORY", one a line; "\," is a comma in a path ----

static std::string planPath(std::string_view path) {
  std::string out;
  for (const char c : path) {
    if (c == ',') out.push_back('\\');
    out.push_back(c);
  }
  return out;
}

// Takes one path off the front of rest, together with the comma behind it: from "x\,y,z" it
// returns "x,y" and leaves "z". A backslash not followed by a comma stands for itself.
static std::string nextPlanPath(std::string_view& rest) {
  std::string out;
  size_t p = 0;
  for (; p < rest.size() && rest[p] != ','; ++p) {
    if (rest[p] == '\\' && p + 1 < rest.size() && rest[p + 1] == ',') ++p;
    out.push_back(rest[p]);
  }
  // The last path has no comma behind it, so p + 1 would go one past the end; min() keeps the cut
  // within the text.
  rest.remove_prefix(std::min(p + 1, rest.size()));
  return out;
}

bool ClsFtp2::CreatePlan(const XString& localDir, XString& out, ProgressEvent* events) {
  Frame frame(*this, "CreatePlan", events);
  frame.log.LogDataX("localDir", localDir);
  // The full path makes the "p" lines independent of the working directory in which the plan is
  // later carried out.
  XString root;
  FileSys::getFullPath(localDir, root);
  FileStatus status;
  if (localDir.isEmpty() || !FileSys::status(root.getUtf8(), status) || status.kind != FileKind::Directory) {
    return frame.done(
        refuse("Local root directory not accessible. Check to make sure the local directory exists.", frame.log));
  }
  std::string plan;
  for (DirectoryWalk walk(root.getUtf8()); walk.nextDirectory();) {
    // One directory that can't be listed fails the whole plan. A plan without it would look
    // complete, and out is set only at the very end.
    if (!walk.couldList()) {
      frame.log.LogData("localDir", walk.path().c_str());
      return frame.done(refuse("Failed to list the local directory.", frame.log));
    }
    while (const DirectoryWalk::Entry* entry = walk.nextEntry()) {
      if (frame.sp.abortCheck(frame.log)) return frame.done(refuse("Aborted by application.", frame.log));
      // These could add lines, or end a path elsewhere.
      if (entry->name.find_first_of("\r\n") != entry->name.npos || entry->name.ends_with('\\')) {
        frame.log.LogData("name", entry->name.c_str());
        return frame.done(refuse("A file with this name can't stand in a plan.", frame.log));
      }
      const std::string relative = planPath(walk.relativePath(*entry));
      if (entry->isDirectory()) {
        plan.append("d,").append(relative);
        // The contents are walked after the "d" line is written, so a directory's line stands
        // before those of its files.
        walk.enterLater(*entry);
      } else {
        plan.append("p,").append(planPath(walk.fullPath(*entry))).append(",").append(relative);
      }
      plan.append("\r\n");
    }
  }
  return frame.done(out.setFromUtf8(plan.c_str()));
}

// The line must not be empty, as line[0] is read at once; PutPlan's eachLine drops empty lines.
// For "p,/a/x.txt,sub/x.txt" first is "/a/x.txt" and remote becomes "sub/x.txt".
bool ClsFtp2::planStep(std::string_view line, SocketParams& sp, LogBase& log) {
  const char kind = line[0];
  std::string_view rest = line.substr(std::min<size_t>(2, line.size()));
  const std::string first = nextPlanPath(rest);
  std::string path;
  if (line.size() < 3 || line[1] != ',') return refuse("This is no line of a plan.", log);
  if (kind == 'c') return m_ftp.toServer(first, path, log) && m_ftp.changeDir(path, sp, log);
  if (kind == 'd') {
    if (!m_ftp.toServer(first, path, log) || !m_ftp.command("MKD " + path, sp, log)) return false;
    bool exists = m_ftp.m_lastReply.ok();
    // MKD is also refused with 550 when the directory is already there, so the server is asked. An
    // existing directory counts as done, which lets a plan run twice.
    if (m_ftp.m_lastReply.code == 550 && !m_ftp.isDirectory(path, exists, sp, log)) return false;
    return exists;
  }
  if (kind != 'p') return refuse("This is no line of a plan.", log);
  XString local;
  local.setFromUtf8(first.c_str());
  const std::string remote = nextPlanPath(rest);
  const auto send = [&] {
    // Clears the reply of an earlier command. If the upload fails before the server answers, an
    // old 550 would otherwise be taken for a refusal of this file, here and in PutPlan.
    m_ftp.m_lastReply = {};
    return m_ftp.toServer(remote, path, log) && m_ftp.uploadFile(local, path, {}, sp, log);
  };
  if (send()) return true;
  // A 550 is a refusal that a second try would hardly change. Other failures on a living
  // connection get one more try after 200 ms.
  if (!m_ftp.connection() || m_ftp.m_lastReply.code == 550 || sp.m_aborted) return false;
  {
    // The inner braces end lent before the second send(), so that it covers the pause and nothing
    // else.
    const LocksLent lent;
    sp.m_wakeUp->sleep(200);
  }
  return m_ftp.connection() && send();
}

bool ClsFtp2::PutPlan(const XString& plan, const XString& doneFile, ProgressEvent* events) {
  Frame frame(*this, "PutPlan", events);
  SocketParams& sp = frame.sp;
  LogBase& log = frame.log;
  if (!frame.begun()) return frame.done(false);
  // Form used for comparing steps and for the done file: with '/' for '\', a step matches
  // whichever slash its paths were written with. planStep() gets the line as it was.
  const auto doneForm = [](std::string_view line) {
    std::string text(line);
    std::replace(text.begin(), text.end(), '\\', '/');
    return text;
  };
  // Accepts lines ending in "\r\n" or "\n", and a last one without an end. It stops at the first
  // line for which use() returns false.
  const auto eachLine = [](std::string_view text, auto use) {
    while (!text.empty()) {
      const std::string_view line = text.substr(0, text.find('\n'));
      text.remove_prefix(std::min(line.size() + 1, text.size()));
      const std::string_view bare = line.ends_with('\r') ? line.substr(0, line.size() - 1) : line;
      if (!bare.empty() && !use(bare)) return false;
    }
    return true;
  };
  std::set<std::string> done;
  bool couldNotTell = false;
  if (!doneFile.isEmpty() && FileSys::fileExistsX(doneFile, couldNotTell, &log)) {
    StringBuffer text;
    if (!text.loadFromFile(doneFile, log)) return frame.done(false);
    eachLine(text.view(), [&](std::string_view line) { return done.emplace(line), true; });
  }
  // The line views point into this copy, so they don't depend on the caller's string during the
  // transfers.
  const std::string steps(plan.view());
  int32_t numRefused = 0;
  const bool ok = eachLine(steps, [&](std::string_view line) {
    const std::string form = doneForm(line);
    // A "c" step is repeated even if noted as done, because the current directory belongs to the
    // session and the relative paths behind it depend on it.
    if (line[0] != 'c' && done.contains(form)) return true;
    if (sp.m_aborted || sp.abortCheck(log)) return refuse("Aborted by application.", log);
    if (!planStep(line, sp, log)) {
      log.LogData("failedStep", std::string(line).c_str());
      // Behind a directory that is not there, all others would go to the wrong place.
      if (line[0] == 'c' || !m_ftp.connection() || m_ftp.m_lastReply.code != 550) return false;
      ++numRefused;
      return true;
    }
    // Noted right after the step, so a run that breaks off later can be taken up from here. If the
    // note can't be written, the plan stops.
    const std::string entry = form + "\r\n";
    return doneFile.isEmpty() || FileSys::appendFileX(doneFile, entry.data(), entry.size(), &log);
  });
  if (numRefused != 0) log.LogDataLong("numRefused", numRefused);
  return frame.done(ok && numRefused == 0);
}

}  // namespace tolvane

/*
 * Reads the files of a certificate folder and judges each before a visitor gets it. The folder is
 * opened once and its entries are opened relative to that descriptor, so checks and reads stay
 * with one folder even if its path is renamed meanwhile. A file that fails a check is still
 * visited, with the reason. Change stamps take a separate way: they are built from stat data
 * alone, without reading the content of the files.
 */
#include "platform/cert_folder.h"

#include <errno.h>
#include <fcntl.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

#include <vector>

#include "platform/file_api.h"

namespace tolvane {

namespace {

constexpr off_t kLargestFile = 16 << 20;

// What is checked is what was opened, so nobody can swap the file in between. Opening a pipe does not wait.
class Opened {
 public:
  Opened(int directory, const char* name, int flags = 0)
      : file(openat(directory, name, O_RDONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC | flags)),
        missing(file < 0 && errno == ENOENT) {}
  Opened(const Opened&) = delete;
  Opened& operator=(const Opened&) = delete;
  ~Opened() { closeFile(file); }

  // Fills info on the way, so it has to run before info is read. Without an open file info stays
  // zero, which matches neither a directory nor a regular file.
  const char* findProblem() {
    if (file < 0 || fstat(file, &info) != 0) return "It cannot be opened.";
    if (info.st_uid != 0 && info.st_uid != geteuid()) return "It belongs to another user.";
    return info.st_mode & (S_IWGRP | S_IWOTH) ? "Others may write to it." : nullptr;
  }

  // Must stay ahead of missing: members are initialised in the order of declaration, and missing
  // needs file and the errno that openat just left.
  const int file;
  const bool missing;
  struct stat info = {};
};

struct WipedBytes : std::vector<char> {
  using vector::vector;
  ~WipedBytes() {
    if (!empty()) explicit_bzero(data(), size());
  }
};

void visitFile(int folder, const std::string& name, std::string path,
               const std::function<void(const CertFile&)>& visit) {
  Opened opened(folder, name.c_str());
  const char* problem = opened.findProblem();
  // Subfolders are passed over silently, even those with a problem, because fstat has filled in
  // the mode before owner and permissions are judged.
  if (S_ISDIR(opened.info.st_mode)) return;
  if (!problem && !S_ISREG(opened.info.st_mode)) problem = "It is no regular file.";
  if (!problem && opened.info.st_size > kLargestFile) problem = "It is too large.";
  WipedBytes bytes(problem ? 0 : size_t(opened.info.st_size));
  // A file that shrank after fstat yields fewer bytes and a failed read yields -1; neither equals
  // the size.
  if (!problem && readFile(opened.file, bytes.data(), bytes.size()) != opened.info.st_size)
    problem = "It cannot be read.";
  // The bytes are a view into the local buffer, so a visitor that wants to keep them must copy
  // them.
  visit({std::move(path), problem, {bytes.data(), bytes.size()}, !(opened.info.st_mode & (S_IRGRP | S_IROTH))});
}

// False when the path leads to no folder.
bool appendStampOfOne(const std::string& path, std::string& out) {
  struct stat info = {};
  // A failed stat leaves the zeros in place, so a missing path has a stamp too, and its later
  // appearance changes it.
  stat(path.c_str(), &info);
  const int64_t facts[] = {int64_t(info.st_ino), info.st_size, info.st_mode, info.st_ctim.tv_sec, info.st_ctim.tv_nsec};
  out.append(reinterpret_cast<const char*>(facts), sizeof facts);
  return S_ISDIR(info.st_mode);
}

}  // namespace

std::string userCertFolder(std::string_view name) {
  // A relative path would make trust depend on the current directory.
  const auto absolute = [](const char* path) { return path && *path == '/' ? path : nullptr; };
  // With HOME=/home/a and no usable XDG_DATA_HOME, the name "root" gives
  // /home/a/.local/share/tolvane/certs/root.
  const char *const data = absolute(getenv("XDG_DATA_HOME")), *const home = absolute(getenv("HOME"));
  if (!data && !home) return {};
  return (data ? std::string(data) : std::string(home) + "/.local/share").append("/tolvane/certs/").append(name);
}

std::string machineCertFolder(std::string_view name) { return std::string("/etc/tolvane/certs/").append(name); }

void readCertFolder(const std::string& folder, const std::function<void(const CertFile&)>& visit) {
  Opened opened(AT_FDCWD, folder.c_str(), O_DIRECTORY);
  if (opened.missing) return;
  std::vector<DirectoryEntry> entries;
  const char* problem = opened.findProblem();
  if (!problem && !listDirectory(opened.file, entries)) problem = "It cannot be read.";
  if (problem) return visit({folder, problem});
  for (const DirectoryEntry& entry : entries) visitFile(opened.file, entry.name, folder + "/" + entry.name, visit);
}

void appendChangeStamp(const std::string& path, std::string& out) {
  std::vector<DirectoryEntry> entries;
  // The sorted listing gives an unchanged folder the same bytes again.
  if (!appendStampOfOne(path, out) || !listDirectory(path.c_str(), entries)) return;
  for (const DirectoryEntry& entry : entries) appendStampOfOne(path + "/" + entry.name, out);
}

}  // namespace tolvane

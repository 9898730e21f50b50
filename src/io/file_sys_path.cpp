// Paths as text: cutting, joining and folding them, and keeping names from outside inside their directory.
#include <string>
#include <string_view>

#include "core/string/text_view.h"
#include "io/file_sys.h"
#include "io/inside_path.h"
#include "platform/system.h"

namespace tolvane {

static void set(XString& out, std::string_view text) {
  // The text may lie in out itself.
  const std::string copy(text);
  out.setFromUtf8N(copy.data(), copy.size());
}

static bool isSeparator(char c) { return c == '/' || c == '\\'; }

static std::string withSlashes(std::string_view path) {
  std::string result(path);
  for (char& c : result)
    if (c == '\\') c = '/';
  return result;
}

// Where the last part of a path begins: after the last "/", or after the last "\" when there is no "/".
static size_t finalPartStart(std::string_view path) {
  size_t at = path.rfind('/');
  if (at == std::string_view::npos) at = path.rfind('\\');
  return at == std::string_view::npos ? 0 : at + 1;
}

// Folds "//", "." and ".." in an absolute path.
static std::string folded(std::string_view path) {
  std::string result;
  for (size_t i = 0; i < path.size();) {
    size_t end = path.find('/', i);
    if (end == std::string_view::npos) end = path.size();
    const std::string_view part = path.substr(i, end - i);
    if (part == "..")
      result.resize(result.empty() ? 0 : result.rfind('/'));
    else if (!part.empty() && part != ".")
      result.append("/").append(part);
    i = end + 1;
  }
  return result.empty() ? "/" : result;
}

void FileSys::getFullPath(const XString& path, XString& out) {
  std::string full = nativePath(path.getUtf8());
  if (!full.starts_with('/')) full = currentDirectory() + "/" + full;
  set(out, folded(full));
}

void FileSys::getFinalPathPart(const XString& path, XString& out) {
  const std::string_view text = path.view();
  set(out, text.substr(finalPartStart(text)));
}

void FileSys::removeFilenamePart(XString& path) {
  const std::string_view text = path.view();
  set(path, text.substr(0, finalPartStart(text)));
}

static std::string parentOf(std::string_view path) {
  std::string text = nativePath(std::string(path).c_str());
  if (text.size() > 1 && text.back() == '/') text.pop_back();
  const size_t slash = text.rfind('/');
  if (slash != std::string::npos) text.resize(slash + 1);
  return text;
}

static bool hasDrive(std::string_view path) {
  return path.size() > 2 && (path[0] | 32) >= 'a' && (path[0] | 32) <= 'z' && path[1] == ':' && isSeparator(path[2]);
}

static std::string withoutRoot(std::string_view path) {
  std::string text = withSlashes(path);
  if (text.starts_with("//?/UNC/"))
    text.replace(0, 8, "//");
  else if (text.starts_with("//?/") || text.starts_with("//./"))
    text.erase(0, 4);
  size_t start = 0;
  if (text.starts_with("//")) {  // the names of a server and of its share
    for (int name = 0; name < 2; name++) {
      start = text.find_first_not_of('/', start);
      start = start == std::string::npos ? start : text.find('/', start);
      if (start == std::string::npos) return {};
    }
  } else if (hasDrive(text)) {
    start = 2;
  }
  start = text.find_first_not_of('/', start);
  return start == std::string::npos ? std::string() : text.substr(start);
}

void FileSys::stripPathRoot(XString& path) { set(path, withoutRoot(path.view())); }

std::string FileSys::joinName(std::string_view dir, std::string_view name) {
  std::string path;
  path.reserve(dir.size() + 1 + name.size());
  path.append(dir).append(dir.empty() || dir.ends_with('/') ? "" : "/").append(name);
  return path;
}

static std::string combined(std::string_view dir, std::string_view name) {
  const std::string base = nativePath(std::string(dir).c_str());
  if (name == ".") return base;
  if (name == "..") return parentOf(base);
  return base.empty() ? withSlashes(name) : FileSys::joinName(base, withoutRoot(name));
}

void FileSys::combineDirAndFilename(const XString& dir, const XString& name, XString& out) {
  set(out, combined(dir.view(), name.view()));
}

void FileSys::combineDirAndFilePart(const XString& dir, const XString& path, XString& out) {
  const std::string_view text = path.view();
  set(out, combined(dir.view(), text.substr(finalPartStart(text))));
}

void FileSys::resolveAgainstDir(const XString& dir, const XString& path, XString& out) {
  set(out, isAbsolutePath(path.getUtf8()) ? std::string(path.view()) : combined(dir.view(), path.view()));
}

bool FileSys::isAbsolutePath(const char* path) {
  const std::string_view text = trimmedView(path ? path : "");
  return !text.empty() && (isSeparator(text[0]) || hasDrive(text));
}

bool foldInside(std::string_view relative, std::string& inside) {
  inside.clear();
  for (size_t i = 0; i <= relative.size();) {
    size_t end = relative.find('/', i);
    if (end == std::string::npos) end = relative.size();
    const std::string_view part = relative.substr(i, end - i);
    if (part == "..") {
      if (inside.empty()) return false;
      const size_t slash = inside.rfind('/');
      inside.resize(slash == std::string::npos ? 0 : slash);
    } else if (!part.empty() && part != ".") {
      if (!inside.empty()) inside += '/';
      inside += part;
    }
    i = end + 1;
  }
  return !inside.empty();
}

bool FileSys::combineInside(const XString& dir, const XString& name, XString& out) {
  std::string inside;
  if (!foldInside(withoutRoot(name.view()), inside)) return false;
  set(out, joinName(nativePath(dir.getUtf8()), inside));
  return true;
}

// Works on the paths of another system, which separate with "\" and may begin with a drive.
void FileSys::canonicalizePath(XString& path) {
  std::string_view rest = path.view();
  std::string root;
  if (rest.size() > 1 && rest[1] == ':') {
    root = std::string(rest.substr(0, 2)) + "\\";
    rest.remove_prefix(rest.size() > 2 && rest[2] == '\\' ? 3 : 2);
  } else if (rest.empty() || rest[0] == '\\') {
    root = "\\";
    if (!rest.empty()) rest.remove_prefix(1);
  }
  std::string result;
  while (!rest.empty()) {
    const size_t end = rest.find('\\');
    const bool last = end == std::string_view::npos;
    const std::string_view part = rest.substr(0, end);
    if (part == "..") {
      if (!result.empty()) result.pop_back();  // the "\" behind the part that goes
      const size_t cut = result.rfind('\\');
      result.resize(cut == std::string::npos ? 0 : cut + 1);
    } else if (part != "." || last) {
      result.append(part).append(last ? "" : "\\");
    }
    rest = last ? std::string_view() : rest.substr(end + 1);
  }
  set(path, root + result);
}

void FileSys::getCurrentDir(XString& out) { set(out, currentDirectory()); }
bool FileSys::setCurrentDir(const XString& path) { return changeDirectory(nativePath(path.getUtf8()).c_str()); }

}  // namespace tolvane

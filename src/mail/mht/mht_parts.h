// What belongs to a web archive beside its page: which resources the pages refer to, and what kind of part each one
// becomes. One thread at a time may use an object.
#pragma once
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace tolvane {

class LogBase;
struct Fetched;

struct MhtOptions {
  bool preferMhtScripts = true;  // off: a page that can do without scripts loses them
  bool noScripts = false;
  bool embedImages = true, embedLocalOnly = false;
  bool useCids = false;  // pages refer to parts by Content-ID, not by their URLs
  bool useInline = true, useFilename = true;
  bool markUnsent = false;  // mail programs then open the message to be sent
  bool debugTagCleaning = false;
  std::string debugHtmlBefore, debugHtmlAfter;  // files that get the page before and after it is rewritten
  std::vector<std::string> extraStyleSheets, excludePatterns;
};

class MhtResources {
 public:
  struct Resource {
    std::string url, cid;
    bool isNamedByUrl = false;
    bool isEmbedded = false;
  };

  explicit MhtResources(const MhtOptions& options) : m_options(options) {}

  bool wantsImage(std::string_view url) const;
  // Notes the URL, with its "&amp;" or whatever stands in the page, and gives the text by which the page refers to the
  // part. Frames are always named by their URLs.
  std::string refer(std::string_view url, bool isFrame = false);
  bool isExcluded(const std::string& url) const;

  size_t size() const { return m_list.size(); }
  Resource& operator[](size_t index) { return m_list[index]; }
  // Points references to what could not be embedded back to the URLs.
  std::string withoutDeadCids(std::string_view html) const;

 private:
  const MhtOptions& m_options;
  std::vector<Resource> m_list;
  std::unordered_map<std::string, size_t> m_byUrl, m_byCid;
};

struct MhtPartKind {
  enum Handling : uint8_t { Bytes, Script, Style, Page };
  std::string type;
  Handling handling = Bytes;
};
// By its first bytes, by what the server says, or by the extension of its name.
bool isPicture(const Fetched& fetched);
// A text from a stranger could name any file of this machine: only pictures, fonts and style sheets are taken.
bool mayComeFromFile(const std::string& path, const Fetched& fetched);
MhtPartKind kindOfPart(const std::string& url, const Fetched& fetched);
std::string nameOfPart(std::string_view url, std::string_view type);

}  // namespace tolvane

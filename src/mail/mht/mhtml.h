// Makes one message of a page and all that it shows: a web archive (MHT), which browsers open like the page, or an
// e-mail that is still to be sent (EML). An object makes one message. It belongs to one public call, whose object lends
// its lock during the downloads, so it works with options of its own.
//
//   Mhtml message(options, Mhtml::Archive, http, frame.sp, frame.log);
//   if (message.convertUrl("https://a.test/page.html", out)) ...
//
// | source        | what                                                |
// |---------------|-----------------------------------------------------|
// | mhtml         | the message, with its parts in their order          |
// | mht_fetch     | references, and what they lead to                   |
// | html_rewrite  | a page                                              |
// | style_rewrite | its styles                                          |
// | mht_parts     | what becomes a part, and of which kind              |
//
// A resource that can't be had is left out and logged; the page then refers to it where it is.
#pragma once
#include <string>
#include <string_view>

#include "mail/mht/mht_fetch.h"
#include "mail/mht/mht_parts.h"
#include "mail/mime/mime_message.h"

namespace tolvane {

class Mhtml {
 public:
  enum Form : uint8_t { Archive, Mail };

  Mhtml(const MhtOptions& options, Form form, _clsHttp& http, SocketParams& sp, LogBase& log);

  // These replace what out holds. The base URL, which may be empty, is for references without a host.
  bool convertUrl(std::string_view url, StringBuffer& out);
  bool convertFile(std::string_view path, std::string_view baseUrl, StringBuffer& out);
  bool convertText(std::string_view html, std::string_view baseUrl, StringBuffer& out);

 private:
  // In UTF-8, unless nobody knows the charset. That is the one in which the message has the page.
  struct Page {
    std::string text;
    uint32_t codePage = 0;
    MhtSource source;
  };
  enum class CharsetMark : uint8_t { IfItHasTitle, Always };
  void decode(std::string_view bytes, std::string_view charset, CharsetMark mark, Page& page);
  void useBaseTag(Page& page);

  bool convert(Page& page, std::string_view url, StringBuffer& out);
  std::string rewrite(Page& page, int level);
  bool liesWithPage(std::string_view path) const;
  bool embed(size_t index, bool keepsScripts, int level);
  void embedFrame(const Fetched& fetched, MimeMessage2& part, int level);
  void setPageBody(MimeMessage2& part, std::string_view text, uint32_t codePage);
  void saveForDebugging(const std::string& path, std::string_view html, uint32_t codePage);

  const MhtOptions m_options;
  const bool m_isMail;
  SocketParams& m_sp;
  LogBase& m_log;
  MhtFetcher m_fetcher;
  MhtResources m_resources;
  MimeMessage2 m_root;
  uint32_t m_codePage = 0;  // of the page, for frames that don't tell theirs
  int m_frameCount = 0;
  std::string m_folder;  // of a page that the script has named by its file
};

}  // namespace tolvane

/*
 * Collects the ids behind each "cid:" in a page once, so that has can look up a Content-ID without
 * searching the HTML again.
 */
#include "mail/message/email_shown_items.h"

#include "core/bytes/data_buffer.h"
#include "core/string/string_buffer.h"
#include "core/string/text_view.h"
#include "text/content_coding.h"

namespace tolvane {

ShownItems::ShownItems(std::string_view html) {
  for (size_t at = 0; (at = findNoCase(html, "cid:", at)) != html.npos;) {
    at += 4;
    const size_t end = html.find_first_of("\"'<> )\r\n\t", at);
    const std::string_view id = html.substr(at, end == html.npos ? end : end - at);
    m_ids.emplace(id);
    // An escaped id is kept in both spellings: "logo%40example" is found under that name and as
    // "logo@example".
    if (id.find('%') == id.npos) continue;
    StringBuffer decoded(id);
    ContentCoding::urlDecodeSb(decoded);
    m_ids.emplace(decoded.view());
  }
}

bool ShownItems::has(std::string_view id) const {
  id = trimmedView(id);
  if (id.starts_with('<')) id.remove_prefix(1);
  if (id.ends_with('>')) id.remove_suffix(1);
  return !id.empty() && m_ids.count(std::string(id)) != 0;
}

}  // namespace tolvane

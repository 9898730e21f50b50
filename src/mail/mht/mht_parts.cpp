#include "mail/mht/mht_parts.h"

#include <algorithm>

#include "core/string/replace.h"
#include "core/string/text_view.h"
#include "crypto/random/uuid.h"
#include "docs/mime_type_table.h"
#include "mail/mht/mht_fetch.h"

namespace tolvane {

using std::string_view;

namespace {

string_view lastSegment(string_view url) {
  url = url.substr(0, url.find_first_of("?#"));
  return url.substr(url.rfind('/') + 1);
}

std::string extensionOf(string_view url) {
  const string_view name = lastSegment(url);
  if (isWebUrl(url) && url.find('/', url.find("//") + 2) == url.npos) return "";  // a host
  std::string extension(name.substr(std::min(name.rfind('.'), name.size() - 1) + 1));
  std::transform(extension.begin(), extension.end(), extension.begin(), asciiLower);
  return name.find('.') == name.npos ? "" : extension;
}

const char* typeOfBytes(string_view bytes) {
  if (bytes.starts_with("GIF8")) return "image/gif";
  if (bytes.starts_with("\xFF\xD8\xFF")) return "image/jpeg";
  if (bytes.starts_with("\x89PNG")) return "image/png";
  if (bytes.starts_with("BM") && bytes.find('\0') != bytes.npos) return "image/bmp";
  return bytes.starts_with("%PDF-") ? "application/pdf" : nullptr;
}

}  // namespace

bool MhtResources::wantsImage(string_view url) const {
  return m_options.embedImages && !(m_options.embedLocalOnly && isWebUrl(url));
}

std::string MhtResources::refer(string_view url, bool isFrame) {
  const std::string address = withoutEscapes(url);
  const auto [found, isNew] = m_byUrl.try_emplace(address, m_list.size());
  if (isNew) {
    StringBuffer cid("CID-");
    generateRandomUuid(cid);
    m_byCid.emplace(cid.view(), m_list.size());
    m_list.push_back({address, std::string(cid.view())});
  }
  Resource& resource = m_list[found->second];
  if (isFrame && !resource.isEmbedded) resource.isNamedByUrl = true;
  return m_options.useCids && !resource.isNamedByUrl ? "cid:" + resource.cid : withoutLogin(url);
}

bool MhtResources::isExcluded(const std::string& url) const {
  return std::ranges::any_of(m_options.excludePatterns, [&](const std::string& pattern) {
    return wildcardMatch(url.c_str(), pattern.c_str(), false) || url.find(pattern) != url.npos;
  });
}

std::string MhtResources::withoutDeadCids(string_view html) const {
  constexpr string_view kStart = "cid:CID-";
  constexpr size_t kLength = 4 + 4 + 36;
  std::string out;
  for (size_t at; (at = html.find(kStart)) != html.npos;) {
    const auto found = m_byCid.find(std::string(html.substr(at + 4, kLength - 4)));
    const Resource* const resource = found == m_byCid.end() ? nullptr : &m_list[found->second];
    const bool isDead = resource && (!resource->isEmbedded || resource->isNamedByUrl);
    out += html.substr(0, at);
    if (isDead) {
      std::string url = withoutLogin(resource->url);  // in an attribute, or in a style
      for (const auto& [character, escaped] : {std::pair{"\"", "%22"}, {"'", "%27"}, {"<", "%3C"}})
        replaceAll(url, character, escaped);
      out += url;
    } else {
      out += html.substr(at, kLength);
    }
    html.remove_prefix(std::min(at + kLength, html.size()));
  }
  return out.append(html);
}

bool isPicture(const Fetched& fetched) {
  const char* const type = typeOfBytes(fetched.bytes.view());
  return beginsNoCase(type ? string_view(type) : fetched.type.view(), "image/");
}

bool mayComeFromFile(const std::string& path, const Fetched& fetched) {
  const string_view bytes = fetched.bytes.view(), brand = bytes.substr(0, 12);
  constexpr string_view kStarts[] = {"GIF8", "\xFF\xD8\xFF", "\x89PNG", "BM",   "II*", "MM",
                                     "wOFF", "wOF2",         "OTTO",    "ttcf", "true"};
  const auto begins = [bytes](string_view start) { return bytes.starts_with(start); };
  const bool isFontOrIcon = begins(string_view("\0\1\0\0", 4)) || begins(string_view("\0\0\1\0", 4));
  return std::ranges::any_of(kStarts, begins) || isFontOrIcon || brand.ends_with("WEBP") ||
         brand.substr(std::min<size_t>(brand.size(), 4), 4) == "ftyp" ||
         findNoCase(bytes.substr(0, 1000), "<svg") != bytes.npos || sameNoCase(extensionOf(path), "css");
}

MhtPartKind kindOfPart(const std::string& url, const Fetched& fetched) {
  if (const char* const known = typeOfBytes(fetched.bytes.view())) return {known};
  const std::string extension = extensionOf(url);
  const char* const byName = extension.empty() ? nullptr : mimeTypeOfExtension(extension);
  std::string type(fetched.type.view());
  // Servers say these two of everything that they don't know.
  if (type.empty() || type == "text/plain" || type == "application/octet-stream") {
    if (byName && *byName) {
      type = byName;
    } else if (type.empty()) {
      type = isWebUrl(url) ? "text/html" : "application/octet-stream";
    }
  }
  if (type.find("javascript") != type.npos || type.find("ecmascript") != type.npos)
    return {"application/octet-stream", MhtPartKind::Script};
  if (type == "text/css") return {type, MhtPartKind::Style};
  if (type == "text/html" || type == "application/xhtml+xml") return {"text/html", MhtPartKind::Page};
  return {type};
}

std::string nameOfPart(string_view url, string_view type) {
  std::string name(url.substr(url.rfind('/') + 1));
  name.resize(std::min(name.find('?'), name.size()));
  std::erase_if(name, [](char c) { return c == ';' || c == '='; });
  constexpr struct {
    string_view type, extension, added;
  } kImages[] = {{"image/gif", ".gif", ".gif"},
                 {"image/jpeg", ".jpg", ".jpeg"},
                 {"image/png", ".png", ".png"},
                 {"image/bmp", ".bmp", ".bmp"}};
  for (const auto& image : kImages) {
    if (type != image.type) continue;
    const size_t dot = name.find('.');
    if (dot == name.npos) return name.append(image.added);
    return name.substr(0, dot).append(image.extension);
  }
  return name;
}

}  // namespace tolvane

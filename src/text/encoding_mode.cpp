/*
 * Translates between the names of encodings and their mode numbers. Reading is lenient: the name
 * is reduced to a plain form and then compared by whole words, beginnings or parts, where the
 * first match wins, so the order of the tests is part of the rules. Writing is a table indexed by
 * the mode.
 */
#include "text/encoding_mode.h"

#include <string>
#include <string_view>

#include "core/string/cstring.h"

namespace tolvane {

int32_t encodingModeFromName(const char* text) {
  // Null means base64, while a name that matches nothing gives 0.
  if (!text) return EncodingMode::base64;
  std::string name;
  for (const char* p = text; *p; p++) {
    // "Base64-URL" and "base 64 url" both become "base64url". Underscores stay, and the url_ names
    // below count on that.
    if (*p != '-' && !isTextSpace(*p)) name += asciiLower(*p);
  }
  const auto has = [&name](std::string_view part) { return name.find(part) != std::string::npos; };
  const auto starts = [&name](std::string_view part) { return name.starts_with(part); };
  if (starts("base")) {
    // Whatever begins with "base" ends in this block; with none of these parts it is base64.
    if (has("32")) return EncodingMode::base32;
    if (has("58")) return EncodingMode::base58;
    if (has("url")) return EncodingMode::base64url;
    return has("mime") ? EncodingMode::base64Mime : EncodingMode::base64;
  }
  if (name == "q") return EncodingMode::q;
  if (name == "b") return EncodingMode::b;
  if (name == "qp" || starts("quoted")) return EncodingMode::qp;
  // Before the test for "hex", which would take this name as well.
  if (name == "hexlower") return EncodingMode::hexLower;
  if (starts("hex")) return EncodingMode::hex;
  if (name == "url_rfc1738") return EncodingMode::urlRfc1738;
  if (name == "url_rfc2396") return EncodingMode::urlRfc2396;
  if (name == "url_rfc3986") return EncodingMode::urlRfc3986;
  if (name == "url_oauth") return EncodingMode::urlOauth;
  // After the exact url_ names, so "url_other" comes here.
  if (starts("url")) return EncodingMode::url;
  if (has("85")) return 0;  // "ascii85" is no plain text
  if (starts("ansi") || starts("asc") || starts("usasc") || name == "utf8") return EncodingMode::ansi;
  if (starts("modbase")) return EncodingMode::modBase64;
  if (starts("finger") || starts("thumb")) return EncodingMode::fingerprint;
  if (has("json")) return EncodingMode::json;
  // Before "dec", or a declist would be read as decimal.
  if (has("declist")) return EncodingMode::declist;
  if (has("uu")) return EncodingMode::uu;
  if (starts("dec")) return EncodingMode::decimal;
  return starts("eda") ? EncodingMode::eda : 0;
}

const char* encodingModeName(int32_t mode) {
  static constexpr const char* kNames[] = {
      "",          "base64",      "qp",          "hex",         "url",
      "",          "ansi",        "base32",      "uu",          "",
      "modBase64", "url_rfc1738", "url_rfc2396", "url_rfc3986", "url_oauth",
      "q",         "b",           "base58",      "fingerprint", "decimal",
      "base64url", "eda",         "json",        "declist",     "base64_mime",
      "hexlower",
  };
  // The bound keeps the index inside the table, so a new mode at the end needs both a new entry
  // and a new bound. Numbers outside it and modes with an empty entry read "base64".
  return mode > 0 && mode <= EncodingMode::hexLower && *kNames[mode] ? kNames[mode] : "base64";
}

}  // namespace tolvane

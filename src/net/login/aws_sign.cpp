/*
 * Computes the Authorization values for AWS requests, Version 2 with HMAC-SHA1 and Version 4 with
 * HMAC-SHA256. The service builds the same text from what it receives, so each helper here brings
 * one part of the request into the one agreed form: query, header fields or path. Version 4 hashes
 * that text, joins the hash with date and scope, and signs the result with a key derived for the
 * day, region and service. The fields must be complete before signing, and the date and payload
 * hash passed in must be those that the request carries. Both versions replace the output.
 */
#include "net/login/aws_sign.h"

#include <algorithm>
#include <map>

#include "core/bytes/data_buffer.h"
#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/hash/hmac.h"
#include "text/content_coding.h"
#include "text/sys_time.h"

namespace tolvane {

// ---- Texts in the form that is signed ----

// Escapes that are there already stay, so that a text may be encoded twice.
static std::string awsUriEncode(std::string_view text) {
  // Goes byte by byte: "a b%2f" becomes "a%20b%2F". Only the digits of an escape change, to
  // capitals, because the signature depends on their case.
  StringBuffer out;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] != '%') {
      ContentCoding::percentEncodeRfc3986(&text[i], 1, out);
      continue;
    }
    // The "%" is no hex digit and is copied as it is. At the end of the text substr gives fewer
    // than three signs, and the jump past the end just stops the loop.
    for (char c : text.substr(i, 3)) out.appendChar(hexDigitValue(c) < 0 ? c : asciiUpper(c));
    i += 2;
  }
  return std::string(out.view());
}

static void appendCanonicalQuery(std::string_view query, bool decodeValues, StringBuffer& out) {
  std::vector<std::pair<std::string, std::string>> params;
  // With no further "&", end is npos and the last parameter runs to the end of the text; the
  // condition then stops the loop. An empty query makes one pass and adds nothing.
  for (size_t start = 0, end = 0; end != query.npos; start = end + 1) {
    end = query.find('&', start);
    const std::string_view param = query.substr(start, end - start);
    if (param.empty()) continue;
    // A name without "=" gets an empty value: "acl" has equals at 3, its own size, and is written
    // as "acl=".
    const size_t equals = std::min(param.find('='), param.size());
    const std::string_view given = param.substr(std::min(equals + 1, param.size()));
    StringBuffer plain(given), value;
    if (decodeValues) {  // a "%" that is left belongs to the value
      ContentCoding::urlDecodeSb(plain);
      ContentCoding::percentEncodeRfc3986(plain.getString(), plain.getSize(), value);
    } else {
      value.append(awsUriEncode(given));
    }
    params.emplace_back(awsUriEncode(param.substr(0, equals)), value.view());
  }
  // Sorted after encoding, by name and then by value, since the order of the encoded bytes is what
  // counts: "b=2&a=1&a=0" becomes "a=0&a=1&b=2".
  std::sort(params.begin(), params.end());
  const char* separator = "";
  for (const auto& [name, value] : params) {
    out.append(separator);
    out.append3(name.c_str(), "=", value.c_str());
    separator = "&";
  }
}

// Appends, because signV4 writes the query into the middle of its request text.
void appendAwsCanonicalQuery(std::string_view query, StringBuffer& out) { appendCanonicalQuery(query, false, out); }

bool buildAwsCanonicalQueryParams(std::string_view query, StringBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "buildAwsCanonicalQueryParams");
  logMasked(log, "queryParams", query);
  out.clear();
  // Values are decoded first here, so a plain and an escaped form of the same value give the same
  // text.
  appendCanonicalQuery(query, true, out);
  logMasked(log, "canonicalizedQueryParams", out.view());
  return true;
}

// A value with single spaces inside and none around it.
static std::string tidyValue(std::string_view value) {
  std::string tidy;
  for (char c : trimmedView(value)) {
    // Only runs of blanks shrink: "a   b" becomes "a b", while a tab inside stays.
    if (c != ' ' || !tidy.ends_with(' ')) tidy += c;
  }
  return tidy;
}

// By name, in small letters. Repeated fields become one, with "," between the values.
template <class Wanted>
static std::map<std::string, std::string> canonicalFields(const std::vector<_qxAwsS3::Field>& fields, Wanted wanted) {
  // The map keeps the names sorted, as both versions need them. Names are made small before they
  // are looked up, so "X-Amz-Meta-A: 1" and "x-amz-meta-a: 2" meet in one entry, "1,2", in the
  // order in which they were given.
  std::map<std::string, std::string> canonical;
  for (const _qxAwsS3::Field& field : fields) {
    std::string name(trimmedView(field.name));
    for (char& c : name) c = asciiLower(c);
    if (!wanted(name)) continue;
    const auto [place, isNew] = canonical.try_emplace(name, tidyValue(field.value));
    if (!isNew) place->second += "," + tidyValue(field.value);
  }
  return canonical;
}

static bool isAmz(const std::string& name) { return name.starts_with("x-amz-"); }

static std::string linesOf(const std::map<std::string, std::string>& fields) {
  std::string lines;
  // Each line has its own line end, the last one too; the callers count on that when they add what
  // follows.
  for (const auto& [name, value] : fields) lines += name + ":" + value + "\n";
  return lines;
}

// What was signed, for the log.
static void logSigned(const char* tag, std::string_view text, LogBase& log) {
  if (log.m_verboseLogging) logMasked(log, tag, text);
}

// ---- Version 2 ----

std::string awsSubresources(std::string_view query) {
  // Only these parameters, and those starting with "response-", belong to the signed resource in
  // Version 2; others such as "prefix" are left out. The names are compared with their case.
  static constexpr std::string_view kSigned[] = {
      "acl",        "cors",      "delete",         "lifecycle", "location", "logging", "notification",
      "partNumber", "policy",    "requestPayment", "restore",   "tagging",  "torrent", "uploadId",
      "uploads",    "versionId", "versioning",     "versions",  "website"};
  std::vector<std::string> found;
  while (!query.empty()) {
    const std::string_view pair = query.substr(0, query.find('&')), name = pair.substr(0, pair.find('='));
    query.remove_prefix(std::min(pair.size() + 1, query.size()));
    if (std::ranges::find(kSigned, name) == std::end(kSigned) && !name.starts_with("response-")) continue;
    // The value keeps its "=", so that "acl" and "acl=" can both end as plain "acl", while
    // "uploadId=a%2Fb" becomes "uploadId=a/b".
    StringBuffer value(pair.substr(std::min(name.size(), pair.size())));
    ContentCoding::urlDecodeSb(value);
    found.push_back(std::string(name).append(value.equals("=") ? "" : value.view()));
  }
  std::ranges::sort(found);
  std::string text;
  // The first part gets "?" and the others "&"; with nothing found the result is empty, without a
  // "?".
  for (const std::string& part : found) text += (text.empty() ? "?" : "&") + part;
  return text;
}

bool _qxAwsS3::signV2(const Request& request, const char* resource, const void* body, size_t bodyLength,
                      const char* contentMd5, const char* contentType, const char* date, StringBuffer& md5Used,
                      StringBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "awsAuthHeaderV2");
  md5Used.clear();
  out.clear();
  // A body takes precedence over the contentMd5 passed in. The caller gets the value back in
  // md5Used, because the request has to carry the same one that was signed.
  if (body && bodyLength) {
    uint8_t md5[16];
    hashBytes(body, bodyLength, kHashMd5, md5);
    md5Used.appendBase64(md5, sizeof md5);
  } else {
    md5Used.append(contentMd5);
  }
  const auto amz = canonicalFields(request.fields, isAmz);
  StringBuffer text;
  text.append3(request.method, "\n", md5Used.getString());
  text.append3("\n", contentType, "\n");
  // With a date of its own among the x-amz lines, the request has an empty line in this place.
  text.append2(amz.contains("x-amz-date") ? "" : date, "\n");
  text.append(linesOf(amz));
  if (resource) {
    const std::string_view whole(resource);
    // Path and query are escaped by different rules, so they are split first. The "?" stays with
    // the query, and without one the query is empty.
    const size_t question = std::min(whole.find('?'), whole.size());
    StringBuffer path(whole.substr(0, question)), query(whole.substr(question));
    path.percentEncodePath();
    query.percentEncodeUrl();
    text.append2(path.getString(), query.getString());
  }
  logSigned("stringToSign", text.view(), log);
  uint8_t mac[20];
  Hmac::sha1Hmac(m_secretKey.getString(), m_secretKey.getSize(), text.getString(), text.getSize(), mac);
  return out.append3("AWS ", m_accessKey.getString(), ":") && out.appendBase64(mac, sizeof mac);
}

// ---- Version 4 ----

// Without "." and "..", and with single slashes, as the services read it.
static std::string normalizedPath(std::string_view path) {
  std::vector<std::string_view> segments;
  // Has to be found before the loop, which uses up the path. A path ending in "." or ".." names a
  // folder as well: "/a/b/.." becomes "/a/".
  const bool endsInFolder = path.ends_with('/') || path.ends_with("/.") || path.ends_with("/..");
  while (!path.empty()) {
    const size_t end = std::min(path.find('/'), path.size());
    const std::string_view segment = path.substr(0, end);
    path.remove_prefix(std::min(end + 1, path.size()));
    // A ".." with nothing before it is dropped, so the path can't climb above the root.
    // "/a/./b//../c/" gives the segments a and c, and so "/a/c/".
    if (segment == ".." && !segments.empty()) segments.pop_back();
    if (!segment.empty() && segment != "." && segment != "..") segments.push_back(segment);
  }
  std::string normal;
  for (const std::string_view segment : segments) normal.append("/").append(segment);
  return endsInFolder || normal.empty() ? normal + "/" : normal;
}

static std::string hexOf(const uint8_t* bytes) {
  StringBuffer digits;
  // Reads exactly 32 bytes, the length of a SHA-256 hash or MAC.
  DataBuffer::encodeBytes("hexlower", bytes, 32, digits);
  return std::string(digits.view());
}

static std::string sha256Hex(const void* data, size_t length) {
  uint8_t hash[32];
  hashBytes(data, length, kHashSha256, hash);
  return hexOf(hash);
}

// The time in UTC in the basic ISO form, with a "T" before the hours, where signV4 cuts off the
// day. Take it once for a request: a second call may give another second than the one in the
// x-amz-date field.
std::string _qxAwsS3::timeNow() {
  TolvaneSysTime now;
  StringBuffer text;
  now.getCurrentGmt();
  now.getIso8601Basic(text);
  return std::string(text.view());
}

void _qxAwsS3::hashPayload(const void* body, size_t length, StringBuffer& hash, LogBase& log) {
  // A hash that the caller has set stays, so a payload hashed earlier isn't read again.
  if (!hash.isEmpty()) return;
  const LogContextExitor context(log, "sha256_hash", body && length);
  // A missing body counts as an empty one, since Version 4 wants a hash for it too.
  hash.append(sha256Hex(body, body ? length : 0));
}

std::string _qxAwsS3::signatureV4(std::string_view day, std::string_view service, std::string_view text) const {
  StringBuffer secret;
  // Set before the secret goes in, so that the buffer is marked from its first byte.
  secret.setSecureFlag(true);
  secret.append2("AWS4", m_secretKey.getString());
  uint8_t mac[32];
  Hmac::sha256Hmac(secret.getString(), secret.getSize(), day.data(), day.size(), mac);
  // Each result is the key for the next part: day, region, service, "aws4_request" and at last the
  // text, whose MAC is the signature. The order is part of the scheme, and another one gives a
  // signature that the service rejects.
  for (std::string_view part : {m_region.view(), service, std::string_view("aws4_request"), text})
    Hmac::sha256Hmac(mac, sizeof mac, part.data(), part.size(), mac);
  return hexOf(mac);
}

bool _qxAwsS3::signV4(const Request& request, const char* uri, const char* query, const std::string& date,
                      const StringBuffer& payloadHash, StringBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "awsAuthHeaderV4");
  out.clear();
  logSigned("canonicalUri", uri ? uri : "", log);
  logSigned("canonicalQueryString", query ? query : "", log);
  // Other fields stay unsigned, so a proxy on the way may change them without breaking the
  // signature.
  const auto fields = canonicalFields(request.fields, [](const std::string& name) {
    return isAmz(name) || name == "host" || name == "content-type" || name == "content-md5";
  });
  if (!fields.contains("host"))
    return refuse("The AWS Signature Version 4 algorithm requires the HOST header to be present.", log);
  if (!fields.contains("x-amz-content-sha256")) {
    return refuse("The AWS Signature Version 4 algorithm requires the x-amz-content-sha256 header to be present.", log);
  }
  std::string names;
  // Built from the same map as the lines, so the list and the lines have the same order, for
  // example "host;x-amz-content-sha256;x-amz-date".
  for (const auto& field : fields) names += (names.empty() ? "" : ";") + field.first;

  // Paths are sent with ":" in them, and signed without. S3 takes escapes as they are, the other services encode them
  // once more.
  const bool isS3 = m_serviceName.equalsIgnoreCase("s3");
  // S3 paths aren't normalized, because there "a//b" and "a/b" are the keys of two different
  // objects.
  StringBuffer path(isS3 ? std::string(uri) : normalizedPath(uri)),
      method{trimmedView(request.method ? request.method : "")}, text;
  path.percentEncodePath();
  // The only difference is the "%" among the signs that stay: "a%20b" remains so for S3 and
  // becomes "a%2520b" for the others.
  ContentCoding::percentEncode(path, isS3 ? "-._~/%" : "-._~/", false);
  method.toUpperCase();
  text.append3(method.getString(), "\n", path.getString());
  text.appendChar('\n');
  appendAwsCanonicalQuery(query ? query : "", text);
  // The last field line ends itself, so this line end makes the empty line that parts the fields
  // from their names.
  text.append3("\n", linesOf(fields).c_str(), "\n");
  text.append3(names.c_str(), "\n", payloadHash.getString());
  logSigned("canonicalRequest", text.view(), log);

  // The day goes into both the scope and the derived key, and the full date into the text to sign,
  // so all three come from one value.
  const std::string day = date.substr(0, date.find('T'));
  StringBuffer scope;
  scope.append3(day.c_str(), "/", m_region.getString());
  scope.append3("/", m_serviceName.getString(), "/aws4_request");
  // The request text enters only as its hash, which keeps the signed text short whatever the
  // length of the request.
  const std::string toSign =
      "AWS4-HMAC-SHA256\n" + date + "\n" + scope.getString() + "\n" + sha256Hex(text.getString(), text.getSize());
  logSigned("stringToSign", toSign, log);

  out.append3("AWS4-HMAC-SHA256 Credential=", m_accessKey.getString(), "/");
  out.append3(scope.getString(), ",SignedHeaders=", names.c_str());
  log.LogDataSb("authHeaderValue", out);  // whoever has the signature can send the request
  return out.append2(",Signature=", signatureV4(day, m_serviceName.view(), toSign).c_str());
}

}  // namespace tolvane

// Amazon S3, and stores that speak as it does.
#include <algorithm>
#include <string>

#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_array.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/hash/hmac.h"
#include "http/client/cls_http_frame.h"
#include "http/client/cls_http_response.h"
#include "http/client/http_body_text.h"
#include "http/client/http_client.h"
#include "http/message/header_line.h"
#include "http/message/http_request_model.h"
#include "io/data_source.h"
#include "platform/system.h"
#include "text/cls_date_time.h"
#include "text/content_coding.h"
#include "text/date_parser.h"
#include "xml/cls_xml.h"

namespace tolvane {
namespace {

using std::string_view;

// Trims the name and lowers its ASCII letters, so " My-Photos " becomes "my-photos". Both the S3
// requests and the two URL generators use it, so one bucket has the same spelling in the host and
// in what is signed.
std::string bucketName(const XString& bucket) {
  std::string name(trimmedView(bucket.view()));
  std::ranges::transform(name, name.begin(), asciiLower);
  return name;
}

// A name as it is sent and signed: nothing in it ends the path. Escapes stay.
std::string inPath(string_view name, string_view plain = "-._~/") {
  // Goes byte by byte, so a character of several UTF-8 bytes becomes several escapes. With the
  // default set, "a b?c" turns into "a%20b%3Fc", while "a%20b" stays as it is: the percent sign
  // passes as the start of an escape, and its two digits pass as alphanumerics.
  std::string path;
  for (size_t i = 0; i < name.size(); ++i) {
    const char c = name[i];
    if (isAsciiAlnum(c) || plain.find(c) != plain.npos || isEscape(name, i)) {
      path += c;
    } else {
      appendEscaped(c, path);
    }
  }
  return path;
}

// For an empty name, or one of slashes alone, the search gives npos; std::min turns that into the
// size, so substr returns an empty view instead of throwing. "//a/b" becomes "a/b", and the
// callers put the single leading slash back themselves.
string_view withoutSlashes(string_view name) { return name.substr(std::min(name.find_first_not_of('/'), name.size())); }

// The casts to uint8_t matter: a plain char may be signed, and a byte such as 0xAF would then
// index the table with a negative number. Here it gives "af". Version 4 signatures need the digits
// in lower case.
std::string hexOf(string_view bytes) {
  std::string hex;
  for (const char c : bytes) hex += {kHexLower[uint8_t(c) >> 4], kHexLower[uint8_t(c) & 15]};
  return hex;
}

// What a request is about. The query is sent; version 2 signs it only if it names a part of the store.
struct S3Target {
  // An empty bucket means the endpoint itself. The object is already escaped and has no leading
  // slash, and the query has no question mark; begin adds both.
  std::string bucket, object, query;
  bool isQuerySigned = true;
};

// The first two members are views, and begin copies only the views into the request. Whoever makes
// an S3Body must keep the bytes and the text of the type alive until the request is over.
struct S3Body {
  string_view bytes = {}, contentType = {};
  std::string fileHash = {};  // of a file that is the body: SHA-256 in hex, or MD5 in base64
  // Read only in the version 4 branch of sign.
  bool needsMd5 = false;
};

// One request, whose signature is made for where it goes, and never enters the settings of the object.
class S3Request : public HttpSigner {
 public:
  // Holds references only, so it must not outlive the frame that owns the socket parameters and
  // the log. Each object serves one call of send, download or upload.
  S3Request(ClsHttp& http, SocketParams& sp, LogBase& log) : m_http(http), m_sp(sp), m_log(log) {}

  // Without a body. False when there is no whole answer.
  bool send(const char* verb, const S3Target& target, DataBuffer& answer) {
    // Nothing goes out if the target is refused. True from this method means that a whole answer
    // came, not that the store agreed: a 404 gives true as well, and the caller has to look at
    // status().
    if (!begin(target, {})) return false;
    const bool ok = exchange([&](HttpClient& client) { return client.quickRequest(verb, m_url, answer); });
    m_http.keepResponseBody(m_http.m_lastResult, answer);
    if (ok) logError(answer);
    return ok;
  }
  // As with send, the result leaves the status open, so S3_DownloadFile tests for 200 itself. If
  // begin refuses, the exchange is skipped and an empty page is kept as the response body.
  bool download(const S3Target& target, const XString& path) {
    DataBuffer errorPage;
    const bool ok = begin(target, {}) && exchange([&](HttpClient& client) {
      return client.httpDownload(m_url, path, HttpClient::FileMode::Whole, errorPage);
    });
    m_http.keepResponseBody(m_http.m_lastResult, errorPage);
    return ok;
  }
  // With the body, or with a file as the body.
  bool upload(const char* verb, const S3Target& target, const S3Body& body, string_view path, DataBuffer& answer) {
    const LogContextExitor context(m_log, "s3__uploadData");
    if (!begin(target, body)) return false;
    DataBuffer bytes;
    // The buffer points at the caller's bytes without copying them; the cast is there only because
    // borrowData wants a pointer to non-const. For a file the view is empty, and the path given to
    // buildBinaryRequest names the content.
    bytes.borrowData(const_cast<char*>(body.bytes.data()), uint32_t(body.bytes.size()));
    _qxHttpRequest request;
    if (!request.buildBinaryRequest(verb, m_url, path, bytes, {.contentType = body.contentType}, m_log)) return false;
    m_http.finalizeRequestHeader(request, m_log);
    // Set after finalizeRequestHeader, so that nothing this call puts there stays: the content
    // type has to be the one that version 2 signs, and the host has to come from the URL.
    request.m_contentType = body.contentType;
    request.m_host.clear();
    const bool ok = exchange([&](HttpClient& client) { return client.synchronousRequest(m_url, request, answer); });
    m_http.keepResponseBody(m_http.m_lastResult, answer);
    m_log.LogData("responseBody", std::string(answer.view().substr(0, 8192)).c_str());
    return ok;
  }
  // Reads the last result of the Http object, which exchange has the client fill. It therefore
  // tells of this request only after an exchange.
  int32_t status() const { return m_http.m_lastResult.m_responseHeader.getStatusCode(); }

  // A young bucket lives elsewhere for a while, but with the same owner.
  bool mayFollowTo(const UrlObject& url) const override {
    // If getBaseDomain gives "amazonaws.com" both for the host first asked and for a regional host
    // named in a redirect, the redirect is followed and signed. Another owner's domain is turned
    // down, and so is plain HTTP when the settings ask for TLS.
    StringBuffer owner, ours;
    UrlObject::getBaseDomain(url.m_host.view(), owner);
    UrlObject::getBaseDomain(m_host, ours);
    return owner.equals(ours.getString()) && (url.m_ssl || !m_http.m_s3Ssl);
  }

  // Takes host, path and query from the URL handed in, not from m_url, so that a request led to
  // another host is signed for that host. The bucket and the body still come from what begin has
  // stored.
  bool sign(string_view method, const UrlObject& url, MimeHeader& fields, LogBase& log) override {
    // Values from the settings or from an earlier signing would otherwise be signed or sent along
    // with the new ones.
    for (const char* name :
         {"Content-Type", "Content-MD5", "Authorization", "Date", "x-amz-date", "x-amz-content-sha256"})
      fields.removeField(name, true);
    const std::string verb(method), path(url.m_path.view()), query(url.m_query.view());
    // The hash starts as that of the file, and is empty when the body is in memory; the bytes are
    // then passed to the signer instead.
    StringBuffer date, authorization, md5, hash(m_body.fileHash);
    DateParser::generateCurrentGmtDateRFC822(date);
    if (m_http.m_s3.m_signatureVersion == 2) {
      // Version 2 signs the bucket as part of the path, although it is sent in the host: bucket
      // "photos" and path "/a.txt" give "/photos/a.txt". Without a bucket the resource is "/". A
      // query of "delete" is added as "?delete", but the parameters of a listing are left out.
      std::string resource = m_target.bucket.empty() ? "/" : "/" + m_target.bucket + path;
      if (m_target.isQuerySigned && !query.empty()) resource += "?" + query;
      if (!m_http.m_s3.awsAuthHeaderV2(verb.c_str(), fields, resource.c_str(), m_body.bytes.data(), m_body.bytes.size(),
                                       m_body.fileHash.c_str(), std::string(m_body.contentType).c_str(),
                                       date.getString(), md5, authorization, log))
        return false;
    } else {
      // Some requests need the MD5, which is signed then, too.
      if (m_body.needsMd5) {
        // Has to come before awsAuthHeaderV4, which signs the fields as it finds them. The 16
        // bytes of the digest become 24 characters of base64.
        DataBuffer digest;
        hashBytesToDb(m_body.bytes.data(), m_body.bytes.size(), kHashMd5, digest);
        md5.appendBase64(digest.getData(), digest.getSize());
        fields.replaceField("Content-MD5", md5.getString(), log);
      }
      // Version 4 has to cover the host, so the field is there just while the signature is made.
      // It is removed before the result is tested, so a failure does not leave it behind either.
      fields.replaceField("Host", hostFieldValue(url.m_host.view(), uint32_t(url.m_port), url.m_ssl).c_str(), log);
      const bool ok = m_http.m_s3.awsAuthHeaderV4(verb.c_str(), path.c_str(), query.c_str(), fields,
                                                  m_body.bytes.data(), m_body.bytes.size(), hash, authorization, log);
      fields.removeField("Host", true);
      if (!ok) return false;
    }
    // In version 2 only awsAuthHeaderV2 can have filled md5; in version 4 this repeats the value
    // that was signed.
    if (!md5.isEmpty()) fields.replaceField("Content-MD5", md5.getString(), log);
    fields.replaceField("Authorization", authorization.getString(), log);
    // Added after signing, so the version 4 signer has not seen it among the fields. Version 2 has
    // signed this same date, which it got as an argument.
    fields.replaceField("Date", date.getString(), log);
    return true;
  }

 private:
  template <class Request>
  bool exchange(Request request) {
    // The client writes into m_lastResult, where status() looks. It is told of the signer before
    // the request runs, and it is gone before this object is, so its reference to the signer stays
    // valid.
    HttpClient client(m_http, m_http.m_lastResult, m_sp, m_log);
    client.signWith(*this);
    return request(client);
  }

  bool begin(const S3Target& target, const S3Body& body) {
    // The bucket becomes the front of the host name, so a slash in it would end the host early:
    // "a/b" would send the request to a host named "a". An empty name passes, because all_of is
    // true for an empty range, and S3_ListBuckets relies on that.
    const auto isLegal = [](char c) { return isAsciiAlnum(c) || c == '-' || c == '.' || c == '_'; };
    if (!std::ranges::all_of(target.bucket, isLegal)) {
      return refuse("A bucket's name has only letters, digits, dots and hyphens.", "bucketName", target.bucket.c_str(),
                    m_log);
    }
    // Stored before any exchange, because sign works from these members when the client calls it.
    m_target = target;
    m_body = body;
    // Bucket "photos" and endpoint "s3.amazonaws.com" give "photos.s3.amazonaws.com"; without a
    // bucket the endpoint stands alone. S3_UploadFile builds the same name to find the pooled
    // connection, so the two must change together.
    const std::string host =
        (target.bucket.empty() ? "" : target.bucket + ".") + std::string(m_http.m_s3Endpoint.view());
    // Here the characters that separate parameters stay as they are, so a value that contains "&"
    // has to come escaped already.
    const std::string query = target.query.empty() ? "" : "?" + inPath(target.query, "-._~/&=?");
    const bool ok =
        m_url.loadUrl((m_http.m_s3Ssl ? "https://" : "http://") + host + "/" + target.object + query, m_log);
    m_host = m_url.m_host.view();
    return ok;
  }

  void logError(const DataBuffer& answer) {
    // Answers below 300 are not logged. For the others the size is noted each time, but the text
    // only up to 8192 bytes, unless logging is verbose.
    if (status() < 300) return;
    m_log.LogDataUint32("responseBodySize", answer.getSize());
    if (!answer.isEmpty() && (m_log.m_verboseLogging || answer.getSize() <= 8192))
      m_log.LogData("errResponseBody", std::string(answer.view()).c_str());
  }

  ClsHttp& m_http;
  SocketParams& m_sp;
  LogBase& m_log;
  S3Target m_target;
  S3Body m_body;
  UrlObject m_url;
  std::string m_host;
};

}  // namespace

// ---- What the methods share ----

static S3Target targetOf(const ClsHttp& http, const XString& bucket, string_view object, LogBase& log) {
  log.LogDataX("bucketName", bucket);
  if (!object.empty()) log.LogData("objectName", std::string(object).c_str());
  // The query starts as the sub-resources from the settings, and it is signed, since isQuerySigned
  // keeps its default. An object "/a b.txt" becomes "a%20b.txt" here, so callers pass the name
  // unescaped or with whole escapes.
  return {bucketName(bucket), inPath(withoutSlashes(object)), std::string(http.m_s3SubResources.view())};
}

// A request without a body, whose answer has to have this status; 0: any below 400.
static bool s3Request(ClsHttp& http, HttpFrame& frame, const char* verb, const S3Target& target, int32_t wanted,
                      DataBuffer& answer) {
  S3Request request(http, frame.sp, frame.log);
  if (!frame.begun() || !request.send(verb, target, answer)) return frame.done(false);
  frame.log.LogDataLong("responseStatus", request.status());
  // With 204 wanted, even a 200 counts as failure. With 0, a 200 or a 307 passes and a 404 does
  // not.
  return frame.done(wanted ? request.status() == wanted : request.status() < 400);
}

// The content is either in the bytes of the body or in the file at the path; a file also needs its
// hash in the body. Only status 200 counts as success.
static bool s3Upload(ClsHttp& http, HttpFrame& frame, const S3Target& target, const S3Body& body,
                     string_view path = {}) {
  S3Request request(http, frame.sp, frame.log);
  DataBuffer answer;
  return frame.done(frame.begun() && request.upload("PUT", target, body, path, answer) && request.status() == 200);
}

// ---- Buckets ----

bool ClsHttp::S3_CreateBucket(const XString& bucket, ProgressEvent* events) {
  HttpFrame frame(*this, "S3_CreateBucket", events);
  DataBuffer answer;
  return s3Request(*this, frame, "PUT", targetOf(*this, bucket, "", frame.log), 0, answer);
}

bool ClsHttp::S3_DeleteBucket(const XString& bucket, ProgressEvent* events) {
  HttpFrame frame(*this, "S3_DeleteBucket", events);
  DataBuffer answer;
  // The store answers a deletion with 204, No Content, so this is the one status taken as success.
  return s3Request(*this, frame, "DELETE", targetOf(*this, bucket, "", frame.log), 204, answer);
}

bool ClsHttp::S3_ListBuckets(XString& out, ProgressEvent* events) {
  HttpFrame frame(*this, "S3_ListBuckets", events);
  DataBuffer answer;
  // The empty target asks the endpoint itself, and leaves out the sub-resources of the settings,
  // since targetOf is not called.
  if (!s3Request(*this, frame, "GET", {}, 0, answer)) return false;
  out.takeDbWithCharset(answer, "utf-8").anyway();
  return true;
}

bool ClsHttp::S3_ListBucketObjects(const XString& bucketAndQuery, XString& out, ProgressEvent* events) {
  HttpFrame frame(*this, "S3_ListBucketObjects", events);
  const string_view text = bucketAndQuery.view();
  // "photos?prefix=a&max-keys=5" is cut into the bucket "photos" and the query
  // "prefix=a&max-keys=5", which replaces the sub-resources of the settings. Without a question
  // mark the whole text is the bucket, and those sub-resources stay.
  const size_t mark = text.find('?');
  S3Target target = targetOf(*this, XString(std::string(text.substr(0, mark)).c_str()), "", frame.log);
  if (mark != text.npos) {
    target.query = text.substr(mark + 1);
    target.isQuerySigned = false;
    frame.log.LogInfo("Using params...");
    frame.log.LogData("params", target.query.c_str());
  }
  DataBuffer answer;
  if (!s3Request(*this, frame, "GET", target, 200, answer)) return false;
  out.takeDbWithCharset(answer, "utf-8").anyway();
  return true;
}

// ---- Objects ----

bool ClsHttp::S3_DeleteObject(const XString& bucket, const XString& name, ProgressEvent* events) {
  HttpFrame frame(*this, "S3_DeleteObject", events);
  DataBuffer answer;
  return s3Request(*this, frame, "DELETE", targetOf(*this, bucket, name.view(), frame.log), 204, answer);
}

// Gives 1 for status 200, 0 for 404 and -1 for the rest, such as a 403 or no answer. A caller must
// not treat the result as a bool, because -1 would count as true.
int32_t ClsHttp::S3_FileExists(const XString& bucket, const XString& name, ProgressEvent* events) {
  HttpFrame frame(*this, "S3_FileExists", events);
  S3Request request(*this, frame.sp, frame.log);
  DataBuffer answer;
  if (!frame.begun() || !request.send("HEAD", targetOf(*this, bucket, name.view(), frame.log), answer)) return -1;
  const bool isThere = request.status() == 200;
  return frame.done(isThere || request.status() == 404) ? int32_t(isThere) : -1;
}

bool ClsHttp::S3_DownloadBytes(const XString& bucket, const XString& name, DataBuffer& out, ProgressEvent* events) {
  HttpFrame frame(*this, "S3_DownloadBytes", events);
  const bool ok = s3Request(*this, frame, "GET", targetOf(*this, bucket, name.view(), frame.log), 200, out);
  if (!ok) out.clear();  // which holds the store's complaint
  return ok;
}

bool ClsHttp::S3_DownloadBd(const XString& bucket, const XString& name, ClsBinData* out, ProgressEvent* events) {
  HttpFrame frame(*this, "S3_DownloadBd", events);
  // The answer goes into a buffer of its own, so the caller's object is touched only after a 200;
  // an error page does not replace what it holds.
  DataBuffer bytes;
  return checkObjectArg(out, frame.log) &&
         s3Request(*this, frame, "GET", targetOf(*this, bucket, name.view(), frame.log), 200, bytes) &&
         frame.done(out->takeBytes(bytes));
}

bool ClsHttp::S3_DownloadString(const XString& bucket, const XString& name, const XString& charset, XString& out,
                                ProgressEvent* events) {
  HttpFrame frame(*this, "S3_DownloadString", events);
  DataBuffer bytes;
  if (!s3Request(*this, frame, "GET", targetOf(*this, bucket, name.view(), frame.log), 200, bytes)) return false;
  // Unpacking comes before the conversion, because packed bytes are no text in any charset. The
  // size limit for responses is handed on for the unpacked data too, and the count logged next is
  // taken after unpacking.
  unpackGzipFile(m_lastResult.m_responseHeader, uint64_t(m_control.m_maxResponseSize), bytes, frame.log);
  frame.log.LogDataUint32("numContentBytes", bytes.getSize());
  return frame.done(appendBytesInCharsetName(charset, bytes, out, frame.log));
}

bool ClsHttp::S3_DownloadFile(const XString& bucket, const XString& name, const XString& path, ProgressEvent* events) {
  HttpFrame frame(*this, "S3_DownloadFile", events);
  S3Request request(*this, frame.sp, frame.log);
  return frame.done(frame.begun() && request.download(targetOf(*this, bucket, name.view(), frame.log), path) &&
                    request.status() == 200);
}

bool ClsHttp::S3_UploadBytes(const DataBuffer& bytes, const XString& contentType, const XString& bucket,
                             const XString& name, ProgressEvent* events) {
  HttpFrame frame(*this, "S3_UploadBytes", events, HttpFrame::OfRequest);
  frame.log.LogDataUint32("numBytes", bytes.getSize());
  return s3Upload(*this, frame, targetOf(*this, bucket, name.view(), frame.log), {bytes.view(), contentType.view()});
}

bool ClsHttp::S3_UploadBd(ClsBinData* data, const XString& contentType, const XString& bucket, const XString& name,
                          ProgressEvent* events) {
  HttpFrame frame(*this, "S3_UploadBd", events, HttpFrame::OfRequest);
  DataBuffer bytes;
  // This buffer has to live until s3Upload returns, since the body made from it is only a view.
  if (!checkObjectArg(data, frame.log) || !data->GetBinary(bytes)) return false;
  frame.log.LogDataUint32("numBytes", bytes.getSize());
  return s3Upload(*this, frame, targetOf(*this, bucket, name.view(), frame.log), {bytes.view(), contentType.view()});
}

bool ClsHttp::S3_UploadString(const XString& text, const XString& charset, const XString& contentType,
                              const XString& bucket, const XString& name, ProgressEvent* events) {
  HttpFrame frame(*this, "S3_UploadString", events, HttpFrame::OfRequest);
  DataBuffer bytes;
  // A charset that cannot be used ends the call before anything is sent. The size logged next is
  // that of the converted text: "é" counts one byte in iso-8859-1 and two in utf-8.
  if (!convertStringToCharsetName(charset, text, bytes, frame.log)) return false;
  frame.log.LogDataUint32("numBytesToUpload", bytes.getSize());
  return s3Upload(*this, frame, targetOf(*this, bucket, name.view(), frame.log), {bytes.view(), contentType.view()});
}

// The hash goes into the signature, so the file is read twice.
static bool hashOfFile(const XString& path, int version, std::string& out, ProgressMonitor* monitor, LogBase& log) {
  const LogContextExitor context(log, "hashFile");
  FileDataSource file;
  DataBuffer digest;
  // The file must not change between this reading and the upload, or the signed hash no longer
  // fits the bytes that are sent.
  if (!file.openDataSourceFile(path, log) ||
      !hashDataSource(file, version == 2 ? kHashMd5 : kHashSha256, nullptr, digest, monitor, log))
    return false;
  StringBuffer base64;
  base64.appendBase64(digest.getData(), digest.getSize());
  // Each form is what sign expects for its version: base64 of the MD5 for version 2, and 64 hex
  // digits of SHA-256 for version 4. Both places test for 2 and treat other values as version 4.
  out = version == 2 ? base64.getString() : hexOf(digest.view());
  log.LogData(version == 2 ? "fileMd5" : "fileSha256", out.c_str());
  return true;
}

bool ClsHttp::S3_UploadFile(const XString& path, const XString& contentType, const XString& bucket, const XString& name,
                            ProgressEvent* events) {
  HttpFrame frame(*this, "S3_UploadFile", events, HttpFrame::OfRequest);
  constexpr int64_t kServersPatienceMs = 8000;
  const int64_t start = monotonicMs();
  frame.log.LogDataX("localFilePath", path);
  S3Body body{.bytes = {}, .contentType = contentType.view()};
  if (!frame.begun() || !hashOfFile(path, m_s3.m_signatureVersion, body.fileHash, frame.sp.m_monitor, frame.log))
    return false;
  const S3Target target = targetOf(*this, bucket, name.view(), frame.log);
  // Hashing a big file takes time in which a pooled connection lies idle, and the server may have
  // dropped it. After 9000 ms of hashing it is closed, so that the upload opens a new one; after
  // 3000 ms it can be used again.
  if (monotonicMs() - start > kServersPatienceMs)
    m_pool.closeConnectionForDomain(target.bucket + "." + std::string(m_s3Endpoint.view()), frame.log);
  return s3Upload(*this, frame, target, body, path.view());
}

static bool deletionXml(ClsStringArray& names, StringBuffer& out, LogBase& log) {
  const XmlPtr xml(ClsXml::createNew());
  xml->setTagUtf8("Delete");
  // In quiet mode the store's answer names only the objects that it failed to delete.
  xml->newChild2("Quiet", "true");
  for (int32_t i = 0; i < names.get_Count(); ++i) {
    StringBuffer name;
    names.getStringUtf8(i, name);
    std::string key(name.view()), version;
    // A name may carry a version: `a.txt; VersionId="3HL4"` gives the key "a.txt" and the version
    // "3HL4". The value is trimmed and freed of its quotes, and then the key is cut at the
    // semicolon. A name such as "a;b.txt" has no "VersionId=" and stays whole.
    if (const size_t mark = key.find(';'); mark != key.npos && key.find("VersionId=", mark) != key.npos) {
      version = trimmedView(string_view(key).substr(key.find('=', mark) + 1));
      std::erase(version, '"');
      key.resize(mark);
    }
    const XmlPtr object(xml->newChild("Object", "", log));
    if (!object) return false;
    object->newChild2("Key", key.c_str());
    if (!version.empty()) object->newChild2("VersionId", version.c_str());
  }
  return xml->getXml(false, out, log);
}

ClsHttpResponse* ClsHttp::S3_DeleteMultipleObjects(const XString& bucket, ClsStringArray* names,
                                                   ProgressEvent* events) {
  HttpFrame frame(*this, "S3_DeleteMultipleObjects", events);
  StringBuffer xml;
  if (!frame.begun() || !checkObjectArg(names, frame.log) || !deletionXml(*names, xml, frame.log)) return nullptr;
  frame.log.LogDataSb("xmlBody", xml);
  S3Target target = targetOf(*this, bucket, "", frame.log);
  // Replaces the sub-resources of the settings. It names the operation, so it stays signed in
  // version 2 too.
  target.query = "delete";
  DataBuffer answer;
  const S3Body body{.bytes = xml.view(), .contentType = "application/xml", .needsMd5 = true};
  // Null comes back only if there is no whole answer. A refusal such as 403 still yields a
  // response object, so the caller must look at its status, and at its body for single failures.
  if (!S3Request(*this, frame.sp, frame.log).upload("POST", target, body, {}, answer)) return nullptr;
  auto response = Ref<ClsHttpResponse>::adopt(ClsHttpResponse::createNew());
  response->result().copyFrom(m_lastResult);
  response->takeBody(answer);
  frame.done(true);
  // Until here the Ref would free the object on an early exit; now the caller owns it.
  return response.release();
}

// ---- URLs that carry their signature ----

bool ClsHttp::S3_GenerateUrl(const XString& bucket, const XString& path, ClsDateTime* expires, XString& out) {
  MethodFrame frame(*this, "S3_GenerateUrl");
  frame.log.LogDataX("bucketName", bucket);
  frame.log.LogDataX("path", path);
  if (!checkObjectArg(expires, frame.log)) return false;
  if (m_s3.m_accessKey.isEmpty() || m_s3.m_secretKey.isEmpty())
    return frame.done(refuse("AwsAccessKey and AwsSecretKey properties must be set.", frame.log));
  const std::string name = bucketName(bucket), endpoint(m_s3Endpoint.view());
  std::string object(path.view());
  std::ranges::replace(object, ' ', '+');
  object = inPath(object, "-._~/+:@!$&'()*,;=");
  // This is a point in time in Unix seconds, not a duration as in S3_GenerateUrlV4.
  const std::string time = std::to_string(expires->GetAsUnixTime64(false));
  // The two empty lines stand for Content-MD5 and Content-Type. Bucket "photos" and object "a.txt"
  // end it with "/photos/a.txt", whichever form the host takes below. The object is signed in the
  // same escaped form that the URL shows.
  const std::string toSign = "GET\n\n\n" + time + "\n/" + name + "/" + object;
  DataBuffer mac;
  Hmac::doHmacToDb(toSign.data(), toSign.size(), m_s3.m_secretKey.getString(), m_s3.m_secretKey.getSize(), kHashSha1,
                   mac);
  StringBuffer signature, encoded;
  signature.appendBase64(mac.getData(), mac.getSize());
  // Base64 may contain "+", "/" and "=", which would be misread in a query.
  ContentCoding::urlEncode(signature.getString(), signature.getSize(), encoded);
  // A wildcard certificate covers just one label before the endpoint, so a bucket such as
  // "my.photos" would fail the check of the host name. It goes into the path instead:
  // "s3.amazonaws.com/my.photos/".
  const std::string place = name.find('.') == name.npos ? name + "." + endpoint + "/" : endpoint + "/" + name + "/";
  out.setFromUtf8(("https://" + place + object + "?AWSAccessKeyId=" + m_s3.m_accessKey.getString() +
                   "&Expires=" + time + "&Signature=" + encoded.getString())
                      .c_str());
  return frame.done(true);
}

bool ClsHttp::S3_GenerateUrlV4(bool useHttps, const XString& bucket, const XString& path, int32_t numSeconds,
                               const XString& service, XString& out) {
  MethodFrame frame(*this, "S3_GenerateUrlV4");
  const std::string name = bucketName(bucket), endpoint(m_s3Endpoint.view()), time = _qxAwsS3::timeNow();
  const bool isInPath = name.find('.') != name.npos;
  const std::string host = isInPath ? endpoint : name + "." + endpoint;
  // Where the bucket is in the path, it is part of the signed path as well, so host and object
  // must follow the same choice.
  const std::string object = (isInPath ? name + "/" : "") + inPath(withoutSlashes(path.view()));
  const std::string day = time.substr(0, 8), region = m_s3.m_region.getString();
  const std::string scope = day + "/" + region + "/" + std::string(service.view()) + "/aws4_request";
  std::string credential;
  // In the query the slashes of the scope are escaped, as in
  // "20250102%2Fus-east-1%2Fs3%2Faws4_request", while the text to sign below takes the plain
  // scope.
  for (const char c : scope) credential += c == '/' ? "%2F" : std::string(1, c);
  // Version 4 signs the parameters sorted by name, and they are written in that order here; a new
  // one has to go in its sorted place. X-Amz-Expires counts seconds from X-Amz-Date, so 3600 is
  // one hour.
  const std::string query =
      "X-Amz-Algorithm=AWS4-HMAC-SHA256&X-Amz-Credential=" + std::string(m_s3.m_accessKey.view()) + "%2F" + credential +
      "&X-Amz-Date=" + time + "&X-Amz-Expires=" + std::to_string(numSeconds) + "&X-Amz-SignedHeaders=host";
  // Host is the only signed header, so whoever uses the URL need not send others. The body is
  // declared as unsigned, because it is not known here.
  const std::string request = "GET\n/" + object + "\n" + query + "\nhost:" + host + "\n\nhost\nUNSIGNED-PAYLOAD";
  const std::string toSign =
      "AWS4-HMAC-SHA256\n" + time + "\n" + scope + "\n" + hexOf(HashAlgorithm::withId(kHashSha256)->digestOf(request));
  // The same query string is signed and sent. The signature follows it, since it cannot be part of
  // what it signs.
  out.setFromUtf8(((useHttps ? "https://" : "http://") + host + "/" + object + "?" + query +
                   "&X-Amz-Signature=" + m_s3.signatureV4(day, service.view(), toSign))
                      .c_str());
  return frame.done(true);
}

}  // namespace tolvane

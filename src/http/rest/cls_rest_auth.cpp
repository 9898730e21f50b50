// How the requests of ClsRest are signed: OAuth 1.0a, Amazon and Azure.
#include <algorithm>

#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/hash/hmac.h"
#include "http/message/url_object.h"
#include "http/rest/cls_rest.h"
#include "http/rest/rest_parts.h"
#include "net/login/cls_auth_aws.h"
#include "net/login/cls_auth_azure_sas.h"
#include "net/login/cls_auth_azure_storage.h"
#include "net/login/cls_oauth1.h"
#include "text/charset.h"
#include "text/content_coding.h"
#include "text/date_parser.h"
#include "text/decode_key.h"
#include "text/sys_time.h"

namespace tolvane {

using std::string_view;

// Gives the zone as GMT, the form that HTTP dates have. Callers take the time once, so the signed
// text and the header can't differ by a second.
static void nowInGmt(StringBuffer& out) {
  DateParser::generateCurrentGmtDateRFC822(out);
  out.replaceAllOccurrences("+0000", "GMT");
}

static void appendPercentEncoded(string_view text, StringBuffer& out) {
  ContentCoding::percentEncodeRfc3986(text.data(), text.size(), out);
}

// ---- parameters in the path ----

// What would end a name is encoded. Services have signs in theirs: "$filter", "a[b]".
void appendParamName(string_view name, StringBuffer& out) {
  for (const char c : name) {
    // The percent sign isn't among these, so a name that comes as "%24top" stays as it is, while
    // "a b" becomes "a%20b".
    if (uint8_t(c) <= ' ' || uint8_t(c) >= 0x7F || string_view("&=#+").find(c) != string_view::npos) {
      out.appendChar('%');
      out.appendHex(uint8_t(c), false, 2);
    } else {
      out.appendChar(c);
    }
  }
}

// Extends a path that may already have a query: with x=1, "/a" becomes "/a?x=1", "/a?b=2" becomes
// "/a?b=2&x=1", and "/a?" gets no second separator. Parameters without a name are left out.
void appendQueryParams(const _qxParamSet& params, StringBuffer& path) {
  for (int i = 0; i < params.getNumParams(); ++i) {
    StringBuffer name, value;
    params.getParamByIndex(i, name, value);
    if (name.isEmpty()) continue;
    if (!path.containsChar('?')) {
      path.appendChar('?');
    } else if (path.lastChar() != '?') {
      path.appendChar('&');
    }
    appendParamName(name.view(), path);
    path.appendChar('=');
    appendPercentEncoded(value.view(), path);
  }
}

// ---- OAuth 1.0a ----

// What is signed beside the parameters of OAuth: those of the script, and those in the path and in a form that it has
// written itself, as often as they occur.
static void addSignedParams(const MimeHeader& header, const _qxParamSet* own,
                            std::initializer_list<string_view> written, OAuth1Params& oauth) {
  StringBuffer charset;
  header.getFieldAttribute("Content-Type", "charset", charset);
  charset.trimWhitespace();
  charset.toLowerCase();
  const int codePage = charset.isEmpty() || charset.beginsWith("utf-8") ? 0 : codePageFromName(charset.getString());
  const auto add = [&](StringBuffer& name, StringBuffer& value) {
    // OAuth leaves the realm out of what is signed, and the oauth_ parameters have fields of their
    // own in OAuth1Params. An old oauth_signature would otherwise be signed too.
    if (name.isEmpty() || name.equals("realm") || name.beginsWith("oauth_")) return;
    for (StringBuffer* text : {&name, &value}) {
      DataBuffer bytes;
      if (codePage > 0 && XString(text->getString()).getConverted_cp(codePage, bytes)) text->takeDataBuffer(bytes);
    }
    oauth.m_extraParams.emplace_back(name.view(), value.view());
  };
  for (int i = 0; own && i < own->getNumParams(); ++i) {
    StringBuffer name, value;
    own->getParamByIndex(i, name, value);
    add(name, value);
  }
  for (string_view pairs : written) {
    while (!pairs.empty()) {
      // With "a=1&b", the first round takes "a=1" and removes 4 characters, the second takes "b"
      // and removes 1. The minima keep each cut within its text, so "b" gets an empty value.
      const string_view pair = pairs.substr(0, pairs.find('&'));
      pairs.remove_prefix(std::min(pair.size() + 1, pairs.size()));
      const size_t equals = std::min(pair.find('='), pair.size());
      StringBuffer name(pair.substr(0, equals)), value(pair.substr(std::min(equals + 1, pair.size())));
      ContentCoding::urlDecodeSb(name);
      ContentCoding::urlDecodeSb(value);
      add(name, value);
    }
  }
}

// Signs the request and places the result: among head.params if the login is in the query, else in
// an Authorization field. The path must come with its query, whose pairs are signed too. Whoever
// writes head.params into a body has to do so after this, as sendReqFormUrlEncoded does.
bool ClsRest::addAuthOAuth1(string_view verb, string_view path, Head& head, LogBase& log) {
  const size_t mark = std::min(path.find('?'), path.size());
  StringBuffer url(m_tls ? "https://" : "http://");
  UrlObject::appendHost(m_host.view(), int32_t(m_port), m_tls ? 443 : 80, url);
  url.append(path.substr(0, mark));
  if (log.m_verboseLogging) log.LogDataSb("oauth1_url", url);

  ClsOAuth1& oauth = *m_login.oauth1;
  // The params belong to the login object, not to this request. The lock is held to the end
  // because the entries below refer to its strings instead of copying them.
  const CritSecExitor lock(&oauth);
  OAuth1Params& params = oauth.params();
  oauth.genNewNonce();
  params.m_method.setString(verb);
  params.setTimestampNow();
  params.m_url.setStringSb(url);
  // The steps of a login have one more parameter each, which the script gives like any other.
  params.m_callback.clear();
  params.m_verifier.clear();
  head.params.getParamValue("oauth_callback", params.m_callback);
  head.params.getParamValue("oauth_verifier", params.m_verifier);
  params.m_extraParams.clear();
  // When the script wrote the form itself, head.params go out only with a login in the query.
  // Signing parameters that the server doesn't receive would make its signature differ from ours.
  const bool sendsParams = head.ownForm.empty() || m_login.isInQuery;  // as buildHead has it
  addSignedParams(head.fields, sendsParams ? &head.params : nullptr,
                  {path.substr(std::min(mark + 1, path.size())), head.ownForm}, params);
  // Needs all values set above, and gives the signature that is read below. Until here head is
  // unchanged, so a failure leaves nothing half signed in it.
  if (!oauth.generate(log)) return false;

  struct Param {
    const char* name;
    const StringBuffer& value;
    bool isSent;
  };
  // The callback belongs to the first step of a login, the verifier to the last. If both are
  // given, only the verifier is sent.
  const bool sendsCallback = !params.m_callback.isEmpty() && params.m_verifier.isEmpty();
  const Param callback{"oauth_callback", params.m_callback, sendsCallback};
  const Param consumer{"oauth_consumer_key", params.m_consumerKey, !params.m_consumerKey.isEmpty()};
  const Param method{"oauth_signature_method", params.m_signatureMethod, true};
  const Param nonce{"oauth_nonce", params.m_nonce, true};
  const Param realm{"realm", params.m_realm, !params.m_realm.isEmpty()};
  const Param signature{"oauth_signature", params.m_signature, true};
  const Param timestamp{"oauth_timestamp", params.m_timestamp, true};
  const Param token{"oauth_token", params.m_token, !params.m_token.isEmpty()};
  const Param verifier{"oauth_verifier", params.m_verifier, !params.m_verifier.isEmpty()};
  const Param version{"oauth_version", params.m_version, !params.m_version.isEmpty()};

  // Whatever the script or an earlier signing left under these names has to go, or it would be
  // sent twice. Callback and verifier are already copied into params by now.
  for (const Param& old : {realm, callback, consumer, nonce, signature, method, timestamp, token, verifier, version})
    head.params.removeParam(old.name, true);
  if (m_login.isInQuery) {
    for (const Param& param :
         {realm, callback, consumer, nonce, signature, method, timestamp, token, verifier, version})
      if (param.isSent) head.params.addParam(param.name, param.value.getString(), false);
    return true;
  }
  StringBuffer field("OAuth ");
  bool isFirst = true;
  for (const Param& param :
       {token, nonce, consumer, method, timestamp, version, realm, callback, signature, verifier}) {
    if (!param.isSent) continue;
    // Comparing the pointers is enough, since the list holds copies of the entries above, each
    // with the same name pointer.
    if (!isFirst) field.append(param.name == realm.name ? ",  " : ", ");
    isFirst = false;
    field.append2(param.name, "=\"");
    ContentCoding::urlEncode(param.value.getString(), param.value.getSize(), field);
    field.appendChar('"');
  }
  LogNull noLog;
  head.fields.replaceField("Authorization", field.getString(), noLog);
  return true;
}

// ---- Amazon ----

std::string ClsRest::awsBodyHash(const DataBuffer* body) {
  // Gives the hash in the form that the signature version wants: 64 hex digits of SHA-256 for
  // version 4, else 24 Base64 characters of MD5. A hash set on the login wins over hashing the
  // body. Without an AWS login, or with neither a body nor a set hash, the result is empty.
  const Ref<ClsAuthAws>& aws = m_login.aws;
  if (!aws) return {};
  const bool isV4 = aws->get_SignatureVersion() == 4;
  XString computed;
  isV4 ? aws->get_PrecomputedSha256(computed) : aws->get_PrecomputedMd5(computed);
  StringBuffer hash(trimmedView(computed.view()));
  if (hash.isEmpty() && body) {
    uint8_t digest[32];
    hashBytes(body->getData(), body->getSize(), isV4 ? kHashSha256 : kHashMd5, digest);
    isV4 ? DataBuffer::hexEncodeToSb(digest, 32, false, hash) : void(hash.appendBase64(digest, 16));
  }
  constexpr uint32_t kSha256Digits = 64;  // "UNSIGNED-PAYLOAD" and its like stay
  if (isV4 && hash.getSize() == kSha256Digits) hash.toLowerCase();
  return std::string(hash.view());
}

bool ClsRest::addAuthAws(string_view verb, string_view path, Head& head, LogBase& log) {
  const LogContextExitor context(log, "addAuthAws");
  // The signer is given head.fields, so old values have to be gone before it runs. Content-MD5
  // comes back below for version 2, and Date after the signing.
  for (const char* name : {"Date", "Content-MD5"}) head.fields.removeField(name, true);
  const std::string method(verb);
  const size_t mark = std::min(path.find('?'), path.size());
  const std::string uri(path.substr(0, mark));
  StringBuffer date, value, hashUsed(head.hash);
  nowInGmt(date);
  _qxAwsS3 signer;
  m_login.aws->copyToSigner(signer);
  log.LogDataLong("AwsSignatureVersion", signer.m_signatureVersion);
  bool ok;
  if (signer.m_signatureVersion == 2) {
    if (!head.hash.empty()) head.fields.appendField("Content-MD5", head.hash.c_str(), log);
    XString resource;
    m_login.aws->get_CanonicalizedResourceV2(resource);
    if (resource.isEmpty())
      resource.setFromUtf8((uri + awsSubresources(path.substr(std::min(mark + 1, path.size())))).c_str());
    const std::string contentType(head.fields.valueOf("Content-Type"));
    ok = signer.awsAuthHeaderV2(method.c_str(), head.fields, resource.getUtf8(), nullptr, 0, head.hash.c_str(),
                                contentType.c_str(), date.getString(), hashUsed, value, log);
  } else {
    StringBuffer query;
    buildAwsCanonicalQueryParams(path.substr(std::min(mark + 1, path.size())), query, log);
    ok = signer.awsAuthHeaderV4(method.c_str(), uri.c_str(), query.getString(), head.fields, nullptr, 0, hashUsed,
                                value, log);
  }
  if (!ok) return refuse("Failed to add AWS authentication.", log);
  LogNull noLog;
  // Version 2 has signed this very text. For version 4 the field is added only now, so the signer
  // didn't see it.
  head.fields.replaceField("Date", date.getString(), log);
  head.fields.replaceField("Authorization", value.getString(), noLog);
  return true;
}

// Signs m_queryParams in place: they get a new Timestamp and Signature. A later change to them, or
// a request with another verb, host or path, no longer fits the signature, so this call comes last
// before sending.
bool ClsRest::AddMwsSignature(const XString& verb, const XString& path, const XString& host, const XString& secretKey) {
  MethodFrame frame(*this, "AddMwsSignature");
  m_queryParams.removeParam("Signature", true);
  m_queryParams.removeParam("Timestamp", true);
  TolvaneSysTime now;
  now.getCurrentGmt();
  char timestamp[64];
  snprintf(timestamp, sizeof timestamp, "%04d-%02d-%02dT%02d:%02d:%02dZ", now.year, now.month, now.day, now.hour,
           now.minute, now.second);
  frame.log.LogData("timestamp", timestamp);
  m_queryParams.addParam("Timestamp", timestamp, false);
  // The order is part of what is signed, so the sorting has to come after Timestamp is in and
  // before the text is built.
  m_queryParams.sortByName(true);

  // Verb, host and path each end their line, and the pairs follow without a line end, such as
  // "A=1&B=x%20y" with the values encoded.
  StringBuffer text;
  text.append3(verb.getUtf8(), "\n", host.getUtf8());
  text.append3("\n", path.getUtf8(), "\n");
  for (int i = 0; i < m_queryParams.getNumParams(); ++i) {
    StringBuffer name, value;
    m_queryParams.getParamByIndex(i, name, value);
    if (i > 0) text.appendChar('&');
    appendPercentEncoded(name.view(), text);
    text.appendChar('=');
    appendPercentEncoded(value.view(), text);
  }
  logMasked(frame.log, "stringToSign", text.view());
  uint8_t mac[32];
  if (!Hmac::sha256Hmac(secretKey.getUtf8(), secretKey.getSizeUtf8(), text.getString(), text.getSize(), mac))
    return frame.done(false);
  StringBuffer signature;
  signature.appendBase64(mac, sizeof mac);
  return frame.done(m_queryParams.addParam("Signature", signature.getString(), false));
}

// ---- Azure ----

bool ClsRest::addAzureSasAuthorization(Head& head, LogBase& log) {
  const LogContextExitor context(log, "addAzureSasAuthorization");
  log.LogInfo("Using Azure SAS Authorization...");
  StringBuffer token, value("SharedAccessSignature ");
  if (!m_login.azureSas->generateSasToken(token, log)) return refuse("Failed to generate SAS token.", log);
  value.appendSb(token);
  LogNull noLog;
  head.fields.replaceField("Authorization", value.getString(), noLog);
  return true;
}

// What is asked for, as the signature names it: with all parameters, or only "comp".
static void appendAzureResource(string_view account, string_view path, bool onlyComp, StringBuffer& out) {
  const size_t mark = std::min(path.find('?'), path.size());
  out.appendChar('/');
  out.append(account);
  out.append(path.substr(0, mark));
  _qxParamSet params;
  // For account "acc", "/c?b=2&A=1" gives "/acc/c" and then the lines "a:1" and "b:2". With
  // onlyComp it gives just "/acc/c", as there is no "comp".
  params.loadUrlEncodedPairs(StringBuffer(path.substr(std::min(mark + 1, path.size()))), true);
  if (onlyComp) {
    StringBuffer comp;
    if (params.getParamValue("comp", comp) && !comp.isEmpty()) out.append2("?comp=", comp.getString());
    return;
  }
  std::vector<std::pair<std::string, std::string>> sorted;
  for (int i = 0; i < params.getNumParams(); ++i) {
    StringBuffer name, value;
    params.getParamByIndex(i, name, value);
    name.toLowerCase();
    if (!name.isEmpty()) sorted.emplace_back(name.view(), value.view());
  }
  std::ranges::sort(sorted);
  const std::string* last = nullptr;
  for (const auto& [name, value] : sorted) {
    // Names are in lower case before the sorting, so equal ones are neighbours and share a line:
    // "a=2&A=1" gives "a:1,2".
    if (last && *last == name) {
      out.append2(",", value.c_str());
    } else {
      out.append3("\n", name.c_str(), ":");
      out.append(value);
    }
    last = &name;
  }
}

// Writes each x-ms- field as "name:value" on its own line, sorted by the name in lower case. It
// has to run after x-ms-date and x-ms-version are set, or they would go out unsigned.
static void appendAzureHeaders(const MimeHeader& header, StringBuffer& out) {
  std::vector<std::string> names;
  for (int i = 0; i < header.getNumFields(); ++i) {
    StringBuffer name;
    header.getFieldNameAt(i, name);
    name.toLowerCase();
    if (name.beginsWith("x-ms-")) names.emplace_back(trimmedView(name.view()));
  }
  std::ranges::sort(names);
  for (const std::string& name : names) {
    out.append2(name.c_str(), ":");
    out.append(trimmedView(header.valueOf(name)));
    out.appendChar('\n');
  }
}

// Two choices, isTable and isLite, give four layouts of the signed text. A lite table signs only
// date and resource; a full table adds method, hash and type before them. The lite form of the
// others has method, hash, type, an empty line, the x-ms lines and the resource; their full form
// adds encoding, language, length and the conditional fields.
bool ClsRest::addAuthAzureStorage(string_view verb, string_view path, Head& head, LogBase& log) {
  const LogContextExitor context(log, "addAuthAzureStorage");
  XString key, account, scheme, service, version;
  key.setSecureX(true);
  m_login.azureStorage->get_AccessKey(key);
  m_login.azureStorage->get_Account(account);
  m_login.azureStorage->get_Scheme(scheme);
  m_login.azureStorage->get_Service(service);
  m_login.azureStorage->get_XMsVersion(version);
  StringBuffer date;
  nowInGmt(date);
  for (const char* name : {"Date", "Content-MD5"}) head.fields.removeField(name, true);
  head.fields.replaceField("x-ms-date", date.getString(), log);
  if (!version.isEmpty()) head.fields.replaceField("x-ms-version", version.getUtf8(), log);

  // Every other service name counts as a table, an empty one too. Likewise every scheme but
  // SharedKey is signed in the lite form.
  const bool isTable = !service.equalsIgnoreCaseUtf8("Blob") && !service.equalsIgnoreCaseUtf8("Queue") &&
                       !service.equalsIgnoreCaseUtf8("File");
  const bool isLite = !scheme.equalsIgnoreCaseUtf8("SharedKey");
  StringBuffer method(trimmedView(verb)), text;
  method.toUpperCase();
  const auto line = [&](string_view value) {
    // An empty value still writes its line end. The lines are known by their position, so a field
    // that isn't set must leave an empty line.
    text.append(value);
    text.appendChar('\n');
  };
  if (!isTable || !isLite) line(method.view());
  if (!isTable && !isLite) {
    line(head.skip.contentEncoding ? "" : head.fields.valueOf("Content-Encoding"));
    line(head.fields.valueOf("Content-Language"));
    // Before that version, a length of 0 was signed as well. The text of the dates sorts as they do.
    const bool signsZero = head.fields.hasField("Content-Length") && !head.skip.contentLength && !version.isEmpty() &&
                           version.view() < "2015-02-21";
    // A body of 12 bytes gives "12". An empty one gives "0" only with an older version and a
    // Content-Length that is sent, otherwise an empty line. A chunked body has a bodySize of 0
    // here.
    line(head.bodySize != 0 ? std::to_string(head.bodySize) : signsZero ? "0" : "");
  }
  if (!isTable || !isLite) {
    line(head.hash);
    line(head.fields.valueOf("Content-Type"));
  }
  line(isTable ? date.view() : "");  // the others have it among the x-ms lines
  if (!isTable && !isLite)
    for (const char* name : {"If-Modified-Since", "If-Match", "If-None-Match", "If-Unmodified-Since", "Range"})
      line(head.fields.valueOf(name));
  if (!isTable) appendAzureHeaders(head.fields, text);
  appendAzureResource(account.view(), path, isTable || isLite, text);
  if (log.m_verboseLogging) logMasked(log, "stringToSign", text.view());

  DataBuffer keyBytes;
  keyBytes.setSecureFlag(true);
  if (!decodeKey(key.view(), "base64", keyBytes, log)) return refuse("No Azure storage access key.", log);
  uint8_t mac[32];
  if (!Hmac::sha256Hmac(keyBytes.getData(), keyBytes.getSize(), text.getString(), text.getSize(), mac))
    return refuse("HMAC-SHA256 failed.", log);
  StringBuffer value;
  // Gives "SharedKey acc:" and the 32 bytes of the MAC as 44 Base64 characters. The scheme goes
  // out as the login spells it.
  value.append3(scheme.getUtf8(), " ", account.getUtf8());
  value.appendChar(':');
  value.appendBase64(mac, sizeof mac);
  LogNull noLog;
  head.fields.replaceField("Authorization", value.getString(), noLog);
  return true;
}

}  // namespace tolvane

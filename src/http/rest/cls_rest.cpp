/*
 * Keeps what requests are made of: header fields, query and path parameters, a tree of multipart
 * parts, and one login. Changes to fields and parameters pass through edit(), which counts them,
 * and the login methods here end in setLogin. The part selector steers the header and body
 * methods: getSelectedPart finds or makes the part that they change, so the selector has to be set
 * before them. A login and an Authorization field that the script has set push each other out, so
 * that only one of the two speaks for the request.
 */
#include "http/rest/cls_rest.h"

#include <charconv>

#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_secure_string.h"
#include "core/classes/cls_string_builder.h"
#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "http/message/header_line.h"
#include "http/message/response_header.h"
#include "http/rest/rest_parts.h"
#include "http/socket/cls_socket.h"
#include "net/login/cls_auth_aws.h"
#include "net/login/cls_auth_azure_sas.h"
#include "net/login/cls_auth_azure_storage.h"
#include "net/login/cls_oauth1.h"
#include "text/content_coding.h"
#include "text/date_parser.h"

namespace tolvane {

using std::string_view;

ClsRest::ClsRest() { m_header.m_control.m_plainValues = true; }
ClsRest::~ClsRest() = default;
// Gives null, not an exception, when there is no memory for the object itself.
ClsRest* ClsRest::createNew() { return new (std::nothrow) ClsRest; }

// ---- fields ----

void ClsRest::getField(string_view name, XString& out) {
  const CritSecExitor lock(this);
  const string_view value = m_header.valueOf(name);
  out.setFromUtf8N(value.data(), value.size());
}

void ClsRest::get_Authorization(XString& out) {
  const CritSecExitor lock(this);
  // The script's own field comes first. getField takes the same lock again, so the lock must allow
  // that to one thread; holding it here keeps field and login from changing between the two looks.
  getField("Authorization", out);
  if (out.isEmpty() && m_login.sentField) out.copyFromX(*m_login.sentField);
}

void ClsRest::putField(string_view name, const XString& value) {
  const CritSecExitor lock(this);
  LogNull noLog;
  // Goes to m_header whatever the part selector says: Authorization and Host as properties belong
  // to the request, not to a part.
  edit(m_header).replaceField(name, value.getUtf8(), noLog);
  // An empty value only removes the field and leaves the login as it is.
  if (sameNoCase(name, "Authorization") && !value.isEmpty()) m_login = {};
}

// With a valid selector the part is made if it is missing, even when the caller only wants to
// remove a field. An empty or unreadable selector, such as "0" or "1.x", leads to the header of
// the request.
MimeHeader& ClsRest::targetHeader() {
  LogNull noLog;
  RestRequestPart* const part = getSelectedPart(noLog);
  return part ? part->header : m_header;
}

bool ClsRest::AddHeader(const XString& name, const XString& value) {
  MethodFrame frame(*this, "AddHeader");
  frame.log.LogDataX("name", name);
  frame.log.LogData("value", maskSecretValue(name.view(), value.view()).c_str());
  StringBuffer now;
  // "NOW" is turned into the time of this call, not of the sending: the stored field keeps that
  // time until it is set again. HTTP dates end with "GMT", so the "+0000" of the mail format is
  // replaced.
  const bool wantsNow = name.equalsUtf8("x-ms-date") && value.equalsUtf8("NOW");
  if (wantsNow) {
    DateParser::generateCurrentGmtDateRFC822(now);
    now.replaceAllOccurrences("+0000", "GMT");
  }
  return frame.done(addHeader(name.view(), wantsNow ? now.getString() : value.getUtf8(), false, frame.log));
}

bool ClsRest::addHeader(string_view name, const char* value, bool allowDuplicates, LogBase& log) {
  const CritSecExitor lock(this);
  // A token has no blanks, colons or line ends, so a name cannot break out of its line in the
  // header.
  if (!isHttpToken(name)) return refuse("This is no name for a header field.", log);
  MimeHeader& header = edit(targetHeader());
  allowDuplicates ? header.appendField(name, value, log) : header.replaceField(name, value, log);
  // The addresses are compared because a part may have a field of this name too, which must not
  // end the login of the request.
  if (&header == &m_header && sameNoCase(name, "Authorization") && value && *value) m_login = {};
  return true;
}

bool ClsRest::RemoveHeader(const XString& name) {
  MethodFrame frame(*this, "RemoveHeader");
  edit(targetHeader()).removeField(name.view(), true);
  return frame.done(true);
}

bool ClsRest::ClearAllHeaders() {
  MethodFrame frame(*this, "ClearAllHeaders");
  // Clears one header only. A login from a SetAuth method is held in m_login and stays.
  edit(targetHeader()).clear();
  return frame.done(true);
}

// ---- parameters ----

bool ClsRest::AddQueryParam(const XString& name, const XString& value) {
  MethodFrame frame(*this, "AddQueryParam");
  frame.log.LogDataX("name", name);
  frame.log.LogData("value", maskSecretValue(name.view(), value.view()).c_str());
  // Without a name, && stops before edit(), so a refused call does not count as an edit.
  return frame.done(!name.isEmpty() && edit(m_queryParams).addParam(name.getUtf8(), value.getUtf8(), false));
}

bool ClsRest::AddQueryParamSb(const XString& name, ClsStringBuilder* value) {
  XString text;
  // The parameter gets the text of this moment; what the builder holds later does not reach it.
  value->GetAsString(text);
  MethodFrame frame(*this, "AddQueryParamSb");
  return frame.done(!name.isEmpty() && edit(m_queryParams).addParam(name.getUtf8(), text.getUtf8(), false));
}

bool ClsRest::AddQueryParams(const XString& query) {
  MethodFrame frame(*this, "AddQueryParams");
  logMasked(frame.log, "queryString", query.view());
  ExtPtrArraySb pairs;
  pairs.ownsObjects = true;
  query.getUtf8Sb().split(pairs, '&', true, true);
  for (int i = 0; i < pairs.getSize(); ++i) {
    const string_view pair = pairs.sbAt(i)->view();
    // Only the first "=" divides: "a=b=c" gives the name "a" and the value "b=c". Without one,
    // find() gives npos, which min() turns into the length, so the whole pair is the name.
    const size_t equals = std::min(pair.find('='), pair.size());
    StringBuffer name(pair.substr(0, equals));
    name.replaceChar('+', ' ');
    // substr() throws for a start beyond the end. For "flag", equals is 4 and the start would be
    // 5; min() makes it 4, and the value is empty.
    StringBuffer value(pair.substr(std::min(equals + 1, pair.size())));
    frame.log.LogDataSb("name", name);
    frame.log.LogData("value", equals == pair.size() ? "<empty>" : maskSecretValue(name.view(), value.view()).c_str());
    // Parameters are kept as plain text and encoded on their way, so an escape left in here would
    // have its "%" encoded once more. The log line above shows the value before this step.
    ContentCoding::urlDecodeSb(value);
    // A pair such as "=x" is passed over, and the method still succeeds.
    if (!name.isEmpty()) edit(m_queryParams).addParam(name.getString(), value.getString(), false);
  }
  return frame.done(true);
}

bool ClsRest::RemoveQueryParam(const XString& name) {
  MethodFrame frame(*this, "RemoveQueryParam");
  edit(m_queryParams).removeParam(name.getUtf8(), true);
  return frame.done(true);
}

bool ClsRest::ClearAllQueryParams() {
  MethodFrame frame(*this, "ClearAllQueryParams");
  edit(m_queryParams).clearAllParams();
  return frame.done(true);
}

bool ClsRest::AddPathParam(const XString& name, const XString& value) {
  MethodFrame frame(*this, "AddPathParam");
  frame.log.LogDataX("name", name);
  frame.log.LogData("value", maskSecretValue(name.view(), value.view()).c_str());
  return frame.done(edit(m_pathParams).addParam(name.getUtf8(), value.getUtf8(), false));
}

bool ClsRest::ClearAllPathParams() {
  MethodFrame frame(*this, "ClearAllPathParams");
  edit(m_pathParams).clearAllParams();
  return frame.done(true);
}

// ---- parts ----

void ClsRest::put_PartSelector(const XString& selector) {
  const CritSecExitor lock(this);
  // Nothing is checked here: a selector that makes no sense is noticed only when getSelectedPart
  // reads it.
  m_partSelector.copyFromX(selector);
  m_partSelector.trim2();
}

// The selector's numbers begin with 1 and lead from part to part: "2.1".
RestRequestPart* ClsRest::getSelectedPart(LogBase& log) {
  if (m_partSelector.isEmpty()) return nullptr;
  const LogContextExitor context(log, "getSelectedPart", log.m_verboseLogging);
  if (log.m_verboseLogging) log.LogDataX("partSelector", m_partSelector);
  // A number decides how far a list of parts is resized, and the count of numbers how deep the
  // parts nest, so both are bounded: 1001 is still taken, 1002 is not, nor is a 51st level.
  constexpr uint32_t kMaxParts = 1001, kMaxDepth = 50;
  std::vector<uint32_t> numbers;
  // The whole selector is read before a part is made, so "2.x" leaves no half-built tree. "2.1"
  // gives 2, then the dot is dropped, then 1, and the text is empty. After "1." there is no digit
  // left, which from_chars reports as an error.
  for (string_view rest = m_partSelector.view();;) {
    uint32_t number = 0;
    const auto [end, error] = std::from_chars(rest.data(), rest.data() + rest.size(), number);
    if (error != std::errc() || number < 1 || number > kMaxParts || numbers.size() == kMaxDepth) return nullptr;
    numbers.push_back(number);
    rest.remove_prefix(size_t(end - rest.data()));
    if (rest.empty()) break;
    if (rest[0] != '.') return nullptr;
    rest.remove_prefix(1);
  }
  RestRequestPart* part = nullptr;
  // For "2.1" on an empty object, m_parts grows to two places, of which the first stays null, and
  // the second gets a part with one part of its own. Code that walks the lists must expect such
  // null places. Since a list holds pointers, resizing it does not move the parts that exist.
  for (const uint32_t number : numbers) {
    Parts& parts = part ? part->parts : m_parts;
    if (parts.size() < number) parts.resize(number);
    std::unique_ptr<RestRequestPart>& place = parts[number - 1];
    if (!place) place = std::make_unique<RestRequestPart>();
    part = place.get();
  }
  return part;
}

// Runs `set` on the selected part and adds the change in size to m_heapBytes: a text of 30 bytes
// in place of one of 100 adds -70. Bytes and text are both counted, because setting one does not
// empty the other; `kind` tells which was set last.
template <class Set>
bool ClsRest::setPartBody(const char* method, Set set) {
  MethodFrame frame(*this, method);
  RestRequestPart* const part = getSelectedPart(frame.log);
  if (part) {
    const auto size = [&] { return int64_t(part->bytes.getSize()) + int64_t(part->text.getSizeUtf8()); };
    const int64_t before = size();
    const bool ok = set(*part);
    m_heapBytes += size() - before;
    return frame.done(ok);
  }
  // Also reached when there is a selector but it cannot be read.
  frame.log.LogError("Must first set the PartSelector property to a value such as \"1\", \"1.2\", etc.");
  return frame.done(false);
}

bool ClsRest::SetMultipartBodyBinary(const DataBuffer& body) {
  return setPartBody("SetMultipartBodyBinary", [&](RestRequestPart& part) {
    part.kind = RestRequestPart::kBytes;
    return part.bytes.copyFrom(body);
  });
}

bool ClsRest::SetMultipartBodyBd(ClsBinData* body) {
  DataBuffer bytes;
  body->GetBinary(bytes);
  return setPartBody("SetMultipartBodyBd", [&](RestRequestPart& part) {
    part.kind = RestRequestPart::kBytes;
    return part.bytes.takeData(bytes);
  });
}

bool ClsRest::SetMultipartBodyString(const XString& body) {
  return setPartBody("SetMultipartBodyString", [&](RestRequestPart& part) {
    part.kind = RestRequestPart::kText;
    return part.text.copyFromX(body);
  });
}

bool ClsRest::SetMultipartBodySb(ClsStringBuilder* body) {
  XString text;
  body->GetAsString(text);
  return setPartBody("SetMultipartBodySb", [&](RestRequestPart& part) {
    part.kind = RestRequestPart::kText;
    return part.text.copyFromX(text);
  });
}

bool ClsRest::SetMultipartBodyStream(ClsStream* body) {
  return setPartBody("SetMultipartBodyStream", [&](RestRequestPart& part) {
    part.kind = RestRequestPart::kStream;
    // Only a reference is kept. Nothing is read from the stream here, and its content is not
    // counted in m_heapBytes.
    part.stream = Ref(body);
    return true;
  });
}

bool ClsRest::ClearAllParts() {
  MethodFrame frame(*this, "ClearAllParts");
  m_parts.clear();
  m_heapBytes = 0;
  // If the selector stayed, the next AddHeader would make a new part instead of changing the
  // request.
  m_partSelector.clear();
  return frame.done(true);
}

// ---- logins ----

bool ClsRest::setLogin(const char* method, Login login) {
  MethodFrame frame(*this, method);
  // The script's own field has to go, or it would stand beside the new login.
  edit(m_header).removeField("Authorization", true);
  // The whole struct is replaced, so no earlier kind of login is left, nor the field that was last
  // sent for it.
  m_login = std::move(login);
  // A request copies this number into its Head when it begins, so a login that is set while it
  // waits can be told from the one it started with.
  ++m_numLogins;
  if (m_login.aws) checkAwsHost(frame.log);
  return frame.done(true);
}

bool ClsRest::SetAuthAws(ClsAuthAws* settings) {
  Login login;
  // The settings object is shared, not copied.
  login.aws = Ref(settings);
  return setLogin("SetAuthAws", std::move(login));
}

bool ClsRest::SetAuthAzureSas(ClsAuthAzureSAS* settings) {
  Login login;
  login.azureSas = Ref(settings);
  return setLogin("SetAuthAzureSas", std::move(login));
}

bool ClsRest::SetAuthAzureStorage(ClsAuthAzureStorage* settings) {
  Login login;
  login.azureStorage = Ref(settings);
  return setLogin("SetAuthAzureStorage", std::move(login));
}

bool ClsRest::SetAuthOAuth1(ClsOAuth1* settings, bool useQueryParams) {
  Login login;
  login.oauth1 = Ref(settings);
  login.isInQuery = useQueryParams;
  return setLogin("SetAuthOAuth1", std::move(login));
}

bool ClsRest::setBasicLogin(const char* method, const XString& name, const XString& password) {
  Login login;
  // One of the two is enough, such as a name with an empty password. With both empty, `basic`
  // stays null, and setLogin then does the same as for ClearAuth.
  if (!name.isEmpty() || !password.isEmpty()) {
    login.basic = std::make_unique<BasicLogin>();
    login.basic->name.copyFromX(name);
    login.basic->password.copyFromX(password);
  }
  return setLogin(method, std::move(login));
}

bool ClsRest::SetAuthBasic(const XString& login, const XString& password) {
  return setBasicLogin("SetAuthBasic", login, password);
}

bool ClsRest::SetAuthBasicSecure(ClsSecureString* login, ClsSecureString* password) {
  XBurnAfterUsing name, secret;
  LogNull noLog;
  // Both texts must be there before anything changes: if one cannot be read, the result is false
  // and the earlier login stays.
  return login->getSecureString(name, noLog) && password->getSecureString(secret, noLog) &&
         setBasicLogin("SetAuthBasicSecure", name, secret);
}

// An empty Login takes the same way as a real one, so the script's Authorization field goes too
// and the change is counted.
bool ClsRest::ClearAuth() { return setLogin("ClearAuth", {}); }

// ---- what was sent ----

void ClsRest::get_LastRequestHeader(XString& out) {
  const CritSecExitor lock(this);
  out.setFromSbUtf8(m_lastHeader);
}

void ClsRest::get_LastRequestStartLine(XString& out) {
  const CritSecExitor lock(this);
  out.setFromSbUtf8(m_lastStartLine);
}

bool ClsRest::GetLastDebugRequest(ClsBinData* out) {
  DataBuffer bytes;
  {
    const CritSecExitor lock(this);
    // The caller's object is filled from this copy, so m_debugRequest stays whole and can be
    // fetched again.
    bytes.appendDb(m_debugRequest);
  }
  MethodFrame frame(*this, "GetLastDebugRequest");
  return frame.done(out->takeBytes(bytes));
}

}  // namespace tolvane

/*
 * Makes and checks signed tokens of three parts, header, claims and signature, and reads single
 * parts without checking them. Creating runs both texts through prepare, which also finds the alg,
 * and signs with a password or a private key once the alg has been found to fit that kind of key.
 * Verifying splits the token, tests the alg in the same way and checks the signature against the
 * text as it came. Verifying does not look at the times, nor IsTimeValid at the signature, so a
 * caller who relies on the claims needs both.
 */
#include "net/jose/cls_jwt.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "core/log/refuse.h"
#include "core/string/number_text.h"
#include "core/string/text_view.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/keys/cls_public_key.h"
#include "platform/system.h"

namespace tolvane {

ClsJwt* ClsJwt::createNew() { return new (std::nothrow) ClsJwt; }

// ---- Creating ----

// A bare name stands for the usual header.
static bool isAlgName(std::string_view text) {
  // Only these three beginnings count, so a name such as PS256 is no short form and would have to
  // come in a JSON header.
  return text.size() == 5 && (text.starts_with("HS") || text.starts_with("RS") || text.starts_with("ES")) &&
         JoseAlg(text).isKnown;
}

static size_t countMembers(std::string_view json) {
  // A member has one colon outside strings, and nested members count too: {"a":1,"b":{"c":"x:y"}}
  // gives 3, as the colon in "x:y" is passed over.
  size_t count = 0;
  bool inString = false;
  for (size_t i = 0; i < json.size(); ++i) {
    if (json[i] == '"') inString = !inString;
    // Skips the character after a backslash, so that an escaped quote does not end the string.
    if (json[i] == '\\')
      ++i;
    else if (json[i] == ':' && !inString)
      ++count;
  }
  return count;
}

// The reader passes over what it does not expect. A token must not be signed without its "exp" because that lacks its
// quotes.
static bool emitAll(ClsJsonObject& json, std::string_view text, StringBuffer& out, LogBase& log) {
  // For {"iat":1,exp:2} the source counts 2. If the reader drops exp, the output counts 1 and the
  // text is refused.
  return json.emitToSb(out, log) && (countMembers(out.view()) == countMembers(text) ||
                                     refuse("The text is no valid JSON: a part of it would be lost.", log));
}

// The two texts as they go into the token, and what the header names.
bool ClsJwt::prepare(const XString& header, const XString& claims, StringBuffer& headerOut, StringBuffer& claimsOut,
                     StringBuffer& alg, LogBase& log) {
  if (isAlgName(header.view())) {
    alg.setString(header.view());
    headerOut.append3("{\"alg\":\"", header.getUtf8(), "\",\"typ\":\"JWT\"}");
  }
  const auto json = Ref<ClsJsonObject>::adopt(ClsJsonObject::createNew());
  if (!json) return false;
  // Still empty when the header was no bare name. This relies on the callers passing in empty
  // buffers.
  if (headerOut.isEmpty()) {
    if (log.m_verboseLogging) log.LogDataX("joseHeader", header);
    if (!json->loadJson(header.view(), log))
      return refuse("The header must be JSON, or an algorithm such as HS256 or RS256.", log);
    if (!json->hasMember("alg")) {
      log.LogError("Did not find alg.");
      alg.setString("hs256");
    } else if (!json->sbOfPath("alg", alg, log)) {
      return false;
    }
    // With m_autoCompact on, the JSON is written anew and its members are counted; with it off,
    // the text goes in character for character. The claims are then not parsed at all, while the
    // header still is, to find its alg.
    if (!(m_autoCompact ? emitAll(*json, header.view(), headerOut, log) : headerOut.append(header.view())))
      return false;
  }
  return m_autoCompact ? json->loadJson(claims.view(), log) && emitAll(*json, claims.view(), claimsOut, log)
                       : claimsOut.append(claims.view());
}

static bool refuseAlg(const JoseAlg& alg, LogBase& log, const char* why = nullptr) {
  if (why) log.LogError(why);
  log.LogDataSb("invalidAlg", alg.name);
  return false;
}

static bool isForPassword(const JoseAlg& alg, LogBase& log) {
  // Asked both when making and when verifying. In VerifyJwt the alg comes from the token, so this
  // keeps a token meant for a key pair, or one with the alg none, from being checked with a
  // password.
  return (alg.isKnown && alg.kind == JoseAlg::Mac) ||
         refuseAlg(alg, log, "The alg in the JOSE header must be for a password (for keys: CreateJwtPk, VerifyJwtPk)");
}

static bool isForKeyPair(const JoseAlg& alg, LogBase& log) {
  return (alg.isKnown && (alg.kind == JoseAlg::RsaPkcs1 || alg.kind == JoseAlg::Ecdsa)) ||
         refuseAlg(alg, log, "The alg in the JOSE header must be for ECC or RSA");
}

bool ClsJwt::CreateJwt(const XString& header, const XString& claims, const XString& password, XString& out) {
  MethodFrame frame(*this, "CreateJwt");
  out.clear();
  StringBuffer headerText, claimsText, name;
  if (!prepare(header, claims, headerText, claimsText, name, frame.log)) return frame.done(false);
  const JoseAlg alg(name.view());
  return frame.done(isForPassword(alg, frame.log) &&
                    appendCompactToken(headerText.view(), claimsText.view(), out.getUtf8Sb_rw(),
                                       [&](const JoseSigned& text, DataBuffer& signature) {
                                         // The password itself is the MAC key. No encoding is
                                         // undone, unlike in ClsJws::SetMacKey.
                                         return signJoseMac(alg, text, password.view(), signature, frame.log);
                                       }));
}

bool ClsJwt::CreateJwtPk(const XString& header, const XString& claims, ClsPrivateKey* key, XString& out) {
  MethodFrame frame(*this, "CreateJwtPk");
  out.clear();
  frame.log.LogDataX("joseHeader", header);
  frame.log.LogDataX("claims", claims);
  StringBuffer headerText, claimsText, name;
  _qxPublicKey holder;
  if (!checkObjectArg(key, frame.log) || !prepare(header, claims, headerText, claimsText, name, frame.log))
    return frame.done(false);
  const JoseAlg alg(name.view());
  return frame.done(
      isForKeyPair(alg, frame.log) && key->copyKeyTo(holder, frame.log) &&
      appendSignedToken(alg, headerText.view(), claimsText.view(), holder, out.getUtf8Sb_rw(), frame.log));
}

// ---- Verifying ----

struct ClsJwt::Received {
  // The header and claims stay in base64url, as that is the text that was signed; only the
  // signature is decoded.
  JoseSigned text;
  DataBuffer signature;
  StringBuffer alg;
};

// A token without its three parts may be a secret of another kind: the log gets only its beginning.
bool ClsJwt::split(const XString& token, Received& out, LogBase& log) {
  const std::string_view text = trimmedView(token.view());
  const size_t first = text.find('.'), last = text.rfind('.');
  if (first == last || text.find('.', first + 1) != last) {
    log.LogDataXMax("invalidJwt", token, 10);
    return refuse("Failed to parse JWT", log);
  }
  if (!decodeBase64Url(text.substr(last + 1), out.signature)) {
    log.LogError("Failed to base64url decode.");
    return refuse("Failed to parse JWT", log);
  }
  out.text = {text.substr(0, first), text.substr(first + 1, last - first - 1)};

  const auto header = decodeJoseHeader(out.text.header, log);
  if (!header) return refuse("Failed to parse JWT for JOSE header", log);
  // An absent, unreadable or blank alg ends here, with the decoded header in the log, so the
  // callers have a name to test when split succeeds.
  if (!header->hasMember("alg") || !header->sbOfPath("alg", out.alg, log) || out.alg.isWhitespaceOnly()) {
    StringBuffer json;
    header->emitToSb(json, log);
    log.LogError("Failed to get alg from JOSE header");
    log.LogDataSb("joseHeader", json);
    return false;
  }
  return checkCritical(header.get(), log);
}

bool ClsJwt::VerifyJwt(const XString& token, const XString& password) {
  MethodFrame frame(*this, "VerifyJwt");
  Received received;
  if (!split(token, received, frame.log)) return frame.done(false);
  const JoseAlg alg(received.alg.view());
  if (!isForPassword(alg, frame.log)) return frame.done(false);
  const JoseVerdict verdict = verifyJoseMac(alg, received.text, password.view(), received.signature, frame.log);
  if (verdict == JoseVerdict::Mismatch) {
    StringBuffer text(received.text.header);
    text.appendChar('.');
    text.append(received.text.payload);
    frame.log.LogDataSb("signedString", text);
    frame.log.LogError("JWT signature verification failed.");
  }
  // A mismatch and a check that could not be done both come out as false; the log tells them
  // apart.
  return frame.done(verdict == JoseVerdict::Valid);
}

bool ClsJwt::VerifyJwtPk(const XString& token, ClsPublicKey* key) {
  MethodFrame frame(*this, "VerifyJwtPk");
  Received received;
  _qxPublicKey holder;
  if (!checkObjectArg(key, frame.log) || !split(token, received, frame.log)) return frame.done(false);
  const JoseAlg alg(received.alg.view());
  return frame.done(isForKeyPair(alg, frame.log) && key->copyPublicKeyTo(holder, frame.log) &&
                    verifyJose(alg, received.text, holder, received.signature, frame.log) == JoseVerdict::Valid);
}

// ---- Times ----

int64_t ClsJwt::GenNumericDate(int64_t offsetSeconds) {
  MethodFrame frame(*this, "GenNumericDate");
  frame.quiet();
  // The offset is limited before it is added, so an extreme value does not go into the sum in
  // full.
  return currentUnixTime() + std::clamp(offsetSeconds, -kMostCountable, kMostCountable);
}

bool ClsJwt::IsTimeValid(const XString& token, int32_t leewaySeconds) {
  MethodFrame frame(*this, "IsTimeValid");
  DataBuffer text;
  const auto claims = Ref<ClsJsonObject>::adopt(ClsJsonObject::createNew());
  if (!claims || !decodePart(token, 1, text, frame.log))
    return frame.done(refuse("Failed to decode/parse claims JSON from JWT", frame.log));
  return frame.done(claims->loadJson(text, frame.log) &&
                    isTimeValid(*claims, currentUnixTime(), leewaySeconds, frame.log));
}

// A NumericDate may have a fraction. False when the claim is there and no number.
static bool readTime(ClsJsonObject& claims, const char* name, double& out, LogBase& log) {
  StringBuffer text;
  // An absent claim leaves out as it was, so the caller's starting value stands.
  if (!claims.hasMember(name)) return true;
  claims.sbOfPath(name, text, log);
  if (log.m_verboseLogging) log.LogDataSb(name, text);
  // from_chars does not skip blanks, hence the trimming. It must also stop at the end, or "12abc"
  // would pass as 12, and isfinite turns down "inf" and "nan", which from_chars accepts.
  text.trimWhitespace();
  const char* const end = text.getString() + text.getSize();
  const auto [stop, error] = std::from_chars(text.getString(), end, out);
  if (error == std::errc() && stop == end && std::isfinite(out)) return true;
  log.LogError("The time in the claims is no number.");
  log.LogDataSb(name, text);
  return false;
}

bool ClsJwt::isTimeValid(ClsJsonObject& claims, int64_t now, int64_t leeway, LogBase& log) {
  if (log.m_verboseLogging) {
    log.LogDataInt64("currentTime", now);
    log.LogDataInt64("leeway", leeway);
  }
  // These starting values can't fail the comparisons below, so a token without exp or nbf has no
  // limit on that side.
  double exp = INFINITY, nbf = -INFINITY;
  if (!readTime(claims, "exp", exp, log) || !readTime(claims, "nbf", nbf, log)) return false;
  // With exp 1000 and a leeway of 60, the token still holds at 1060 and is expired at 1061. With
  // nbf 1000 it holds from 940 on, as 940 + 60 is not less than 1000.
  if (double(now - leeway) > exp) return refuse("JWT is expired.", log);
  if (double(now + leeway) < nbf) return refuse("Current system time (with leeway) is before the nbf time.", log);
  return true;
}

// ---- Parts ----

bool ClsJwt::decodePart(const XString& token, int part, DataBuffer& out, LogBase& log) {
  const std::string_view text = trimmedView(token.view());
  const size_t first = text.find('.'), last = text.rfind('.');
  if (first == last || text.find('.', first + 1) != last)
    return refuse("Failed to split JWT.  The number of parts was incorrect.  (Expected 3 parts)", log);
  // For "aaa.bbb.cc" first is 3 and last is 7, so part 0 is the first 3 characters and the claims
  // are the 3 from position 4. Any part other than 0 means the claims.
  const std::string_view wanted = part == 0 ? text.substr(0, first) : text.substr(first + 1, last - first - 1);
  return decodeBase64Url(wanted, out) || refuse("Failed to base64url decode.", log);
}

bool ClsJwt::getPart(const char* method, const XString& token, int part, XString& out) {
  MethodFrame frame(*this, method);
  DataBuffer bytes;
  out.clear();
  return frame.done(decodePart(token, part, bytes, frame.log) && out.takeUtf8Db(bytes));
}

// Neither this nor GetPayload checks the signature, so the text is only what the token says of
// itself.
bool ClsJwt::GetHeader(const XString& token, XString& out) { return getPart("GetHeader", token, 0, out); }
bool ClsJwt::GetPayload(const XString& token, XString& out) { return getPart("GetPayload", token, 1, out); }

}  // namespace tolvane

// What signed and encrypted JSON tokens have in common: algorithm names, signatures, base64url and headers. Any thread.
//
// A false result, and JoseVerdict::Error, have their reason in the log.
#pragma once
#include <string_view>

#include "core/bytes/data_buffer.h"
#include "core/object/ref.h"
#include "core/string/string_buffer.h"
#include "docs/json/cls_json_object.h"

namespace tolvane {

class _qxPublicKey;

// What a token's "alg" asks for. Case and white space around it don't count.
struct JoseAlg {
  enum Kind { Mac, None, Ecdsa, RsaPkcs1, RsaPss };

  explicit JoseAlg(std::string_view alg);

  StringBuffer name;  // in small letters
  Kind kind = RsaPkcs1;
  int32_t hashId;        // SHA-256 unless the name says otherwise
  bool isKnown = false;  // a name with meaning, such as "es384"
};

// What a signature covers: both parts as base64url, with a dot between them.
struct JoseSigned {
  std::string_view header, payload;
};

enum class JoseVerdict { Error = -1, Mismatch = 0, Valid = 1 };

// Both refuse an empty key, and the check that of a public key too. The signature is appended.
bool signJoseMac(const JoseAlg& alg, const JoseSigned& text, std::string_view key, DataBuffer& signature, LogBase& log);
JoseVerdict verifyJoseMac(const JoseAlg& alg, const JoseSigned& text, std::string_view key, const DataBuffer& signature,
                          LogBase& log);

// With a key that fits the algorithm. The signature is replaced.
bool signJose(const JoseAlg& alg, const JoseSigned& text, const _qxPublicKey& key, DataBuffer& signature, LogBase& log);
JoseVerdict verifyJose(const JoseAlg& alg, const JoseSigned& text, const _qxPublicKey& key, const DataBuffer& signature,
                       LogBase& log);

// header.payload.signature; sign gets a JoseSigned and the DataBuffer for the signature. Appends, or changes nothing.
template <class Sign>
bool appendCompactToken(std::string_view header, std::string_view payload, StringBuffer& out, Sign sign);
// The same with a private key, for an algorithm that the header names too.
bool appendSignedToken(const JoseAlg& alg, std::string_view header, std::string_view payload,
                       const _qxPublicKey& privateKey, StringBuffer& out, LogBase& log);

// Without padding. These two append.
bool appendBase64Url(std::string_view bytes, StringBuffer& out);
bool decodeBase64Url(std::string_view text, DataBuffer& out);  // false for text that is no base64 of any kind
// Replaces the output. False for bytes that are no text in the charset.
bool bytesToText(const DataBuffer& bytes, const XString& charset, XString& out, LogBase& log);

// A header as it stands in a token, or null.
Ref<ClsJsonObject> decodeJoseHeader(std::string_view base64url, LogBase& log);
// False for a header that lists extensions which its reader must know: this one knows none.
bool checkCritical(ClsJsonObject* header, LogBase& log);

template <class Sign>
bool appendCompactToken(std::string_view header, std::string_view payload, StringBuffer& out, Sign sign) {
  const uint32_t start = out.getSize();
  if (appendBase64Url(header, out)) {
    const uint32_t dot = out.getSize();
    if (out.appendChar('.') && appendBase64Url(payload, out)) {
      const std::string_view text = out.view();
      DataBuffer signature;
      if (sign(JoseSigned{text.substr(start, dot - start), text.substr(dot + 1)}, signature) && out.appendChar('.') &&
          appendBase64Url(signature.view(), out)) {
        return true;
      }
    }
  }
  out.truncateTo(start);
  return false;
}

}  // namespace tolvane

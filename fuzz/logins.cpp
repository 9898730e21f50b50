// What a peer sends when somebody logs in: challenges, messages and tokens.
#include <cstdlib>

#include "core/bytes/data_buffer.h"
#include "fuzz.h"
#include "net/jose/cls_jwe.h"
#include "net/jose/cls_jws.h"
#include "net/jose/cls_jwt.h"
#include "net/login/http_digest.h"
#include "net/login/ntlm.h"
#include "net/login/sasl.h"

using namespace tolvane;

// One message, on the side of the client and on that of the server.
FUZZ(ntlm, const uint8_t* data, size_t size) {
  LogNull log;
  XString text, out;
  // The methods below take messages as Base64, so encoding the input here lets its raw bytes reach
  // the parsers instead of failing at the decoding.
  DataBuffer::encodeBytes("base64", data, size, text.getUtf8Sb_rw());
  const auto ntlm = newNtlmLogin(XString("joe"), XString("Secret1"), XString("DOM"));
  ntlm->put_TargetName(XString("SERVER"));
  // The same text goes to the methods for all three types, so a message also meets the ones that
  // expect another type.
  ntlm->genType2(text, out, log);
  ntlm->genType3(text, out, log);
  ntlm->ParseType1(text, out);
  ntlm->ParseType2(text, out);
  ntlm->ParseType3(text, out);
  ntlm->LoadType3(text);
}

FUZZ(digest_challenge, const uint8_t* data, size_t size) {
  LogNull log;
  StringBuffer out, encoded, rspauth;
  const std::string_view challenge(reinterpret_cast<const char*>(data), size);
  // A line break in the result would let a challenge add header lines of its own to the request.
  if (calcDigestAuthHeader("joe", "pw", "GET", "/", challenge, out, log) && out.containsAnyOf("\r\n")) abort();
  encoded.appendBase64(data, size);
  // Success without a response to send counts as a failure.
  if (digestMd5_calc("joe", "pw", "AUTHENTICATE", "imap", encoded.view(), out, rspauth, log) && out.isEmpty()) abort();
}

// No token can be valid: nobody has the key.
FUZZ(jose, const uint8_t* data, size_t size) {
  XString text, out;
  text.setFromUtf8N(reinterpret_cast<const char*>(data), size);
  const XString key("a1b2c3d4e5f60718293a4b5c6d7e8f90"), hex("hex"), utf8("utf-8");
  const auto jwt = Ref<ClsJwt>::adopt(ClsJwt::createNew());
  const auto jws = Ref<ClsJws>::adopt(ClsJws::createNew());
  const auto jwe = Ref<ClsJwe>::adopt(ClsJwe::createNew());
  jwt->IsTimeValid(text, 0);
  if (jwt->VerifyJwt(text, key)) abort();
  // Keys are set at index 0 before loading, so that the checks below have something to test the
  // token against.
  jws->SetMacKey(0, key, hex);
  if (jws->LoadJws(text)) jws->CreateJws(out);
  // Only a result of 1 means a valid signature; other values pass.
  if (jws->Validate(0) == 1) abort();
  jwe->SetWrappingKey(0, key, hex);
  jwe->SetPassword(0, key);
  if (jwe->LoadJwe(text) && jwe->Decrypt(0, utf8, out)) abort();
}

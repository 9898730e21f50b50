// Crypt2: verifying CMS signatures, and what is known about their signers.
#include "core/classes/bin_data_result.h"
#include "core/classes/cls_string_builder.h"
#include "core/log/refuse.h"
#include "io/data_source.h"
#include "io/staged_file.h"
#include "pki/cert/cls_cert.h"
#include "pki/cert/cls_cert_chain.h"
#include "pki/cms/signed_attributes.h"
#include "pki/crypt2/cls_crypt2.h"
#include "pki/crypt2/crypt2_arguments.h"
#include "pki/crypt2/message_text.h"
#include "text/sys_time.h"

namespace tolvane {
namespace {

// Checks CMS signatures and answers questions about who signed. Each verifying method starts with
// a VerifyFrame, which clears the old signers, then brings its input into bytes and ends in
// verifyDetached or verifyOpaqueSignature. Both load the message through loadSignature, where an
// expected signer is enforced, and record the signers for the getters at the end. Opaque content
// leaves only through a TakeContent callback, which runs after the signature has held; copyInto
// makes the plainest one, and its buffer must outlive the call.
auto copyInto(DataBuffer& out) {
  return [&out](const DataBuffer& content) { return out.copyFrom(content); };
}

}  // namespace

// However a verification fails, the signers of the one before must be gone.
struct ClsCrypt2::VerifyFrame : Crypt2Frame {
  // The signers go before the method looks at its arguments, so an unreadable file or a null
  // object clears them too. Methods that read signers must use the plain Crypt2Frame, or they
  // would erase what they are asked for.
  VerifyFrame(ClsCrypt2& object, const char* method) : Crypt2Frame(object, method) {
    object.clearLastSigningCertInfo();
  }
};

bool ClsCrypt2::SetVerifyCert(ClsCert* cert) {
  Crypt2Frame frame(*this, "SetVerifyCert");
  // Set before the certificate is tried, and left set if that fails. Asking for a signer who
  // cannot be used must not turn into accepting any signer; loadSignature tells the two cases
  // apart by this flag.
  m_expectsSigner = true;
  m_verifyCert = takeCert(cert, frame.log);
  return frame.done(bool(m_verifyCert));
}

bool ClsCrypt2::loadSignature(const DataBuffer& bytes, Pkcs7& message, LogBase& log) {
  // There are three cases: no signer was asked for, and the message loads without a restriction;
  // one was asked for but is unusable, and everything is refused; or one is set, and the message
  // is told to expect just that one.
  if (m_expectsSigner && !m_verifyCert)
    return refuse("The certificate of the expected signer could not be used, so nobody is accepted.", log);
  // The expectation is given to the message before it is loaded, and so before any verification.
  if (m_verifyCert) message.expectSigners({&m_verifyCert, 1});
  return message.loadPkcs7Der(bytes.view(), nullptr, Pkcs7::kSignedData, getSystemCerts(), log) ||
         refuse("Failed to create PKCS7 from DER.", log);
}

// ---- detached ----

bool ClsCrypt2::verifyDetached(DataSource& data, const DataBuffer& signature, LogBase& log) {
  if (signature.isEmpty()) return refuse("Signature is empty", log);
  DataBuffer binary;
  Pkcs7 message;
  if (!messageToBinary(signature, "The signature is text, and is read as base64.", binary, log) ||
      !loadSignature(binary, message, log))
    return false;
  const bool verified = message.verifyDetachedSignature(data, *getSystemCerts(), log);
  // Signers are recorded even when verification failed, so that the caller can see who the message
  // names. A certificate from GetSignerCert is therefore no proof of a valid signature; only the
  // result of the verifying call is.
  setLastSigningCertInfo(message, log);
  return verified;
}

bool ClsCrypt2::verifyDetached(const DataBuffer& data, const DataBuffer& signature, LogBase& log) {
  MemoryDataSource source;
  source.initializeMemSource(data.getData(), data.getSize());
  return verifyDetached(source, signature, log);
}

bool ClsCrypt2::verifyDetached(const DataBuffer& data, const XString& signature, LogBase& log) {
  DataBuffer decoded;
  // The encoded signature is decoded first, and then goes the same way as a binary one.
  return decodeMessage(signature, decoded, log) && verifyDetached(data, decoded, log);
}

// Signature is DataBuffer or XString and picks the verifyDetached overload, raw or encoded. The
// text has to give the same bytes as at signing, so the settings that textToBytes uses must match,
// or a good signature fails.
template <class Signature>
bool ClsCrypt2::verifyText(const XString& text, const Signature& signature, LogBase& log) {
  DataBuffer bytes;
  return textToBytes(text, bytes, log) && verifyDetached(bytes, signature, log);
}

bool ClsCrypt2::verifyFile(const XString& path, const DataBuffer& signature, LogBase& log) {
  FileDataSource source;
  // The document is handed over as a file source and not loaded into a buffer here; the callers
  // load only the signature whole.
  return source.openDataSourceFile(path, log) && verifyDetached(source, signature, log);
}

bool ClsCrypt2::VerifyBytes(const DataBuffer& data, const DataBuffer& signature) {
  VerifyFrame frame(*this, "VerifyBytes");
  return frame.done(verifyDetached(data, signature, frame.log));
}

bool ClsCrypt2::VerifyBytesENC(const DataBuffer& data, const XString& signature) {
  VerifyFrame frame(*this, "VerifyBytesENC");
  return frame.done(verifyDetached(data, signature, frame.log));
}

bool ClsCrypt2::VerifyString(const XString& text, const DataBuffer& signature) {
  VerifyFrame frame(*this, "VerifyString");
  return frame.done(verifyText(text, signature, frame.log));
}

bool ClsCrypt2::VerifyStringENC(const XString& text, const XString& signature) {
  VerifyFrame frame(*this, "VerifyStringENC");
  return frame.done(verifyText(text, signature, frame.log));
}

bool ClsCrypt2::VerifyBdENC(ClsBinData* data, const XString& signature) {
  VerifyFrame frame(*this, "VerifyBdENC");
  DataBuffer bytes;
  return frame.done(copyBytesOf(data, bytes, frame.log) && verifyDetached(bytes, signature, frame.log));
}

bool ClsCrypt2::VerifySbENC(ClsStringBuilder* text, const XString& signature) {
  VerifyFrame frame(*this, "VerifySbENC");
  XString copy;
  // The builder is checked before it is used, and its text is verified from a copy.
  return frame.done(checkObjectArg(text, frame.log) && text->GetAsString(copy) &&
                    verifyText(copy, signature, frame.log));
}

bool ClsCrypt2::VerifyDetachedSignature(const XString& dataPath, const XString& signaturePath) {
  VerifyFrame frame(*this, "VerifyDetachedSignature");
  DataBuffer signature;
  // The signature is loaded first, so if that fails the document is never opened.
  return frame.done(signature.loadFileX(signaturePath, frame.log) && verifyFile(dataPath, signature, frame.log));
}

bool ClsCrypt2::VerifyP7S(const XString& dataPath, const XString& signaturePath) {
  VerifyFrame frame(*this, "VerifyP7S");
  DataBuffer signature;
  return frame.done(signature.loadFileX(signaturePath, frame.log) && verifyFile(dataPath, signature, frame.log));
}

// ---- opaque ----

bool ClsCrypt2::verifyOpaqueSignature(const DataBuffer& signedData, const TakeContent& take, LogBase& log) {
  const LogContextExitor context(log, "verifyOpaqueSignature");
  if (signedData.isEmpty()) return refuse("No input data to verify", log);
  DataBuffer binary;
  Pkcs7 message;
  if (!messageToBinary(signedData, "Input file contains only 7bit bytes, perhaps this is Base64 encoded data?", binary,
                       log) ||
      !loadSignature(binary, message, log))
    return false;
  // This view owns no bytes, so message and binary have to stay alive until take has returned.
  std::string_view bytes;
  const bool verified = message.verifyOpaque(bytes, *getSystemCerts(), log);
  setLastSigningCertInfo(message, log);
  DataBuffer content;
  lend(bytes, content);
  // The content is passed on only if the signature held, so callers never receive unverified
  // bytes. If take fails, for instance because a file cannot be saved, the whole call fails too.
  return verified && take(content);
}

bool ClsCrypt2::verifyOpaqueSignature(const XString& signedData, const TakeContent& take, LogBase& log) {
  DataBuffer decoded;
  return decodeMessage(signedData, decoded, log) && verifyOpaqueSignature(decoded, take, log);
}

bool ClsCrypt2::OpaqueVerifyBytes(const DataBuffer& signedData, DataBuffer& out) {
  VerifyFrame frame(*this, "OpaqueVerifyBytes");
  return frame.done(verifyOpaqueSignature(signedData, copyInto(out), frame.log));
}

bool ClsCrypt2::OpaqueVerifyBytesENC(const XString& signedData, DataBuffer& out) {
  VerifyFrame frame(*this, "OpaqueVerifyBytesENC");
  return frame.done(verifyOpaqueSignature(signedData, copyInto(out), frame.log));
}

bool ClsCrypt2::OpaqueVerifyString(const DataBuffer& signedData, XString& out) {
  VerifyFrame frame(*this, "OpaqueVerifyString");
  // Runs only on verified content, so out is left alone when the signature fails. A failed
  // conversion to text makes the method fail.
  const auto convert = [&](const DataBuffer& content) { return bytesToText(content, out, frame.log); };
  return frame.done(verifyOpaqueSignature(signedData, convert, frame.log));
}

bool ClsCrypt2::OpaqueVerifyStringENC(const XString& signedData, XString& out) {
  VerifyFrame frame(*this, "OpaqueVerifyStringENC");
  const auto convert = [&](const DataBuffer& content) { return bytesToText(content, out, frame.log); };
  // This last refusal is also logged when the signature held but its content could not be
  // converted to text.
  return frame.done(verifyOpaqueSignature(signedData, convert, frame.log) ||
                    refuse("Failed to verify opaque signature.", frame.log));
}

bool ClsCrypt2::OpaqueVerifyBd(ClsBinData* data) {
  VerifyFrame frame(*this, "OpaqueVerifyBd");
  DataBuffer signedData, content;
  // The signed message in the object is replaced by its content only after verification; a bad
  // signature leaves the object as it was.
  return frame.done(copyBytesOf(data, signedData, frame.log) &&
                    verifyOpaqueSignature(signedData, copyInto(content), frame.log) &&
                    replaceBytes(*data, signedData, content, frame.log));
}

bool ClsCrypt2::VerifyP7M(const XString& signedPath, const XString& outPath) {
  VerifyFrame frame(*this, "VerifyP7M");
  DataBuffer signedData;
  // Saving happens inside the callback, so a signature that does not hold writes nothing to
  // outPath.
  const auto save = [&](const DataBuffer& content) { return saveStaged(content, outPath, signedPath, frame.log); };
  return frame.done(signedData.loadFileX(signedPath, frame.log) && verifyOpaqueSignature(signedData, save, frame.log));
}

// ---- signers ----

ClsCert* ClsCrypt2::GetLastCert() {
  Crypt2Frame frame(*this, "GetLastCert");
  // Signers are counted from 0, so this is the same as GetSignerCert(0).
  return frame.done(getSignerCert(0, *getSystemCerts(), frame.log));
}

ClsCert* ClsCrypt2::GetSignerCert(int32_t index) {
  Crypt2Frame frame(*this, "GetSignerCert");
  return frame.done(getSignerCert(index, *getSystemCerts(), frame.log));
}

ClsCertChain* ClsCrypt2::GetSignerCertChain(int32_t index) {
  Crypt2Frame frame(*this, "GetSignerCertChain");
  return frame.done(getSignerCertChain(index, *getSystemCerts(), frame.log));
}

bool ClsCrypt2::HasSignatureSigningTime(int32_t index) {
  Crypt2Frame frame(*this, "HasSignatureSigningTime");
  frame.quiet();
  return hasSignatureSigningTime(index, frame.log);
}

bool ClsCrypt2::GetSignatureSigningTimeStr(int32_t index, XString& out) {
  Crypt2Frame frame(*this, "GetSignatureSigningTimeStr");
  TolvaneSysTime time;
  // out is written only if a time was found, and keeps its old text otherwise.
  if (!getSigningTime(index, time, frame.log)) return false;
  time.getRfc822String(out);
  return frame.done(true);
}

bool ClsCrypt2::GetSignedAttributes(int32_t index, ClsBinData* signature, ClsStringBuilder* out) {
  Crypt2Frame frame(*this, "GetSignedAttributes");
  DataBuffer bytes;
  StringBuffer json;
  // The JSON is built apart and then appended, so text already in the builder stays, and a failure
  // before that adds nothing.
  return frame.done(copyBytesOf(signature, bytes, frame.log) && checkObjectArg(out, frame.log) &&
                    getSignedAttributes(index, bytes.view(), json, frame.log) && out->appendUtf8(json.view()));
}

bool ClsCrypt2::Pkcs7ExtractDigest(int32_t index, const XString& signature, XString& out) {
  Crypt2Frame frame(*this, "Pkcs7ExtractDigest");
  DataBuffer bytes, value;
  Pkcs7 message;
  // The digest is only read and nothing is verified, so the signers of the last verification stay
  // as they are. The rule about an expected signer still applies, because loading goes through
  // loadSignature.
  if (!decodeInput(signature, bytes, frame.log) || !loadSignature(bytes, message, frame.log)) return false;
  // An empty digest is treated like a missing signer, so success means that there was a value to
  // encode.
  if (!message.signerDigestAt(index, value) || value.isEmpty()) {
    frame.log.LogDataLong("signerIndex", index);
    return refuse("There is no signature at this index.", frame.log);
  }
  return frame.done(encodeResult(value, out, frame.log));
}

}  // namespace tolvane

// Crypt2: making CMS signatures.
#include <algorithm>

#include "core/classes/bin_data_result.h"
#include "core/classes/cls_string_builder.h"
#include "core/log/refuse.h"
#include "crypto/keys/cls_private_key.h"
#include "io/data_source.h"
#include "io/file_sys.h"
#include "io/staged_file.h"
#include "pki/cert/cls_cert.h"
#include "pki/cms/cms_sign.h"
#include "pki/crypt2/cls_crypt2.h"
#include "pki/crypt2/crypt2_arguments.h"

namespace tolvane {

// Makes CMS signatures with the one certificate in m_signingCert, which has to be set before any
// signing call. The public methods turn bytes, text, objects or files into a data source, and all
// of them end in the sign overload that calls createPkcs7Signature. The form decides whether the
// signature stands alone (detached) or carries the content (opaque). The type of the output
// decides whether the caller gets raw bytes or encoded text. A certificate that cannot be taken
// leaves m_signingCert empty, so later signing is refused and does not use the earlier signer.
bool ClsCrypt2::setSigningCert(ClsCert* cert, LogBase& log) {
  m_signingCert = takeCert(cert, log);
  if (!m_signingCert) return false;
  XString text;
  m_signingCert->getSubjectDN(text, log);
  log.LogDataX("SubjectDN", text);
  m_signingCert->getSerialNumber(text);
  log.LogDataX("SerialNumber", text);
  // This is only a note in the log; the certificate is accepted, and a missing key shows up when
  // something is signed.
  if (!m_signingCert->hasPrivateKey()) log.LogInfo("Certificate may not have a private key.");
  return true;
}

bool ClsCrypt2::SetSigningCert(ClsCert* cert) {
  Crypt2Frame frame(*this, "SetSigningCert");
  return frame.done(setSigningCert(cert, frame.log));
}

bool ClsCrypt2::SetSigningCert2(ClsCert* cert, ClsPrivateKey* key) {
  Crypt2Frame frame(*this, "SetSigningCert2");
  // setSigningCert is reached only if the key was accepted, so the earlier signer is dropped here;
  // otherwise a rejected key would leave it in use.
  m_signingCert = {};
  // The key is put into the caller's own certificate object first, and the certificate is taken
  // from that object afterwards. The order matters, because setSigningCert takes the certificate
  // with the key it has by then.
  return frame.done(checkObjectArg(cert, frame.log) && checkObjectArg(key, frame.log) &&
                    cert->setPrivateKey(*key, frame.log) && setSigningCert(cert, frame.log));
}

bool ClsCrypt2::sign(SignatureForm form, DataSource& data, uint64_t size, DataBuffer& out, LogBase& log) {
  const bool detached = form == SignatureForm::Detached;
  const LogContextExitor context(log, detached ? "createDetachedSignature2" : "createOpaqueSignature");
  if (!m_signingCert) return refuse("No signing certificate has been set.", log);
  // The root certificate is asked for only in detached signatures, while the rest of the chain
  // follows m_includeCertChain in both forms. The size is passed on as a hint and is not checked
  // against the data here.
  const SignatureOptions options{.detached = detached,
                                 .usePss = m_signWithPss,
                                 .hashAlg = m_hashId,
                                 .includeChain = m_includeCertChain,
                                 .includeRoot = detached,
                                 .cades = cadesSettings(),
                                 .sizeHint = size};
  // The signers are passed as a list, here a view of one element over the member itself.
  return createPkcs7Signature(data, options, {&m_signingCert, 1}, *getSystemCerts(), out, log);
}

bool ClsCrypt2::sign(SignatureForm form, const DataBuffer& data, DataBuffer& out, LogBase& log) {
  MemoryDataSource source;
  source.initializeMemSource(data.getData(), data.getSize());
  return sign(form, source, data.getSize(), out, log);
}

// Signs into a buffer first, so out is not touched by a failed signature; encodeResult then gives
// the text form.
bool ClsCrypt2::sign(SignatureForm form, const DataBuffer& data, XString& out, LogBase& log) {
  DataBuffer signature;
  return sign(form, data, signature, log) && encodeResult(signature, out, log);
}

// Output is DataBuffer or XString and picks the sign overload, raw or encoded. What gets signed is
// the bytes from textToBytes, not the characters, so a verifier must turn the text into the same
// bytes.
template <class Output>
bool ClsCrypt2::signText(SignatureForm form, const XString& text, Output& out, LogBase& log) {
  DataBuffer bytes;
  return textToBytes(text, bytes, log) && sign(form, bytes, out, log);
}

bool ClsCrypt2::signFile(SignatureForm form, const XString& inPath, const XString& outPath, LogBase& log) {
  FileDataSource source;
  DataBuffer signature;
  // An opaque signature may replace its input, because it carries the content. The check comes
  // before anything is opened or written.
  if (form == SignatureForm::Detached && FileSys::isSameFile(inPath.getUtf8(), outPath.getUtf8()))
    return refuse("The signature would replace the document, which it does not hold.", log);
  if (!source.openDataSourceFile(inPath, log)) return false;
  // The size is only a hint, so a negative one becomes 0 and does not wrap round to a huge
  // unsigned number.
  if (!sign(form, source, uint64_t(std::max<int64_t>(source.getFileSize64(log), 0)), signature, log)) return false;
  log.LogDataUint32("sigSize", signature.getSize());
  // The signature is complete in memory before anything is saved, so a failed signing leaves an
  // existing file at outPath as it was.
  return saveStaged(signature, outPath, inPath, log);
}

// ---- detached ----

bool ClsCrypt2::SignBytes(const DataBuffer& data, DataBuffer& out) {
  Crypt2Frame frame(*this, "SignBytes");
  return frame.done(sign(SignatureForm::Detached, data, out, frame.log));
}

bool ClsCrypt2::SignBytesENC(const DataBuffer& data, XString& out) {
  Crypt2Frame frame(*this, "SignBytesENC");
  return frame.done(sign(SignatureForm::Detached, data, out, frame.log));
}

bool ClsCrypt2::SignString(const XString& text, DataBuffer& out) {
  Crypt2Frame frame(*this, "SignString");
  return frame.done(signText(SignatureForm::Detached, text, out, frame.log));
}

bool ClsCrypt2::SignStringENC(const XString& text, XString& out) {
  Crypt2Frame frame(*this, "SignStringENC");
  return frame.done(signText(SignatureForm::Detached, text, out, frame.log));
}

bool ClsCrypt2::SignBdENC(ClsBinData* data, XString& out) {
  Crypt2Frame frame(*this, "SignBdENC");
  DataBuffer bytes;
  return frame.done(copyBytesOf(data, bytes, frame.log) && sign(SignatureForm::Detached, bytes, out, frame.log));
}

bool ClsCrypt2::SignSbENC(ClsStringBuilder* text, XString& out) {
  Crypt2Frame frame(*this, "SignSbENC");
  XString copy;
  // The text is copied out of the builder, and the copy is signed with the same conversion as in
  // SignStringENC.
  return frame.done(checkObjectArg(text, frame.log) && text->GetAsString(copy) &&
                    signText(SignatureForm::Detached, copy, out, frame.log));
}

bool ClsCrypt2::CreateDetachedSignature(const XString& inPath, const XString& signaturePath) {
  Crypt2Frame frame(*this, "CreateDetachedSignature");
  return frame.done(signFile(SignatureForm::Detached, inPath, signaturePath, frame.log));
}

bool ClsCrypt2::CreateP7S(const XString& inPath, const XString& signaturePath) {
  Crypt2Frame frame(*this, "CreateP7S");
  frame.log.LogDataX("inFilename", inPath);
  frame.log.LogDataX("outFilename", signaturePath);
  // Makes the same signature as CreateDetachedSignature; only the two logged paths differ.
  return frame.done(signFile(SignatureForm::Detached, inPath, signaturePath, frame.log));
}

// ---- opaque ----

bool ClsCrypt2::OpaqueSignBytes(const DataBuffer& data, DataBuffer& out) {
  Crypt2Frame frame(*this, "OpaqueSignBytes");
  return frame.done(sign(SignatureForm::Opaque, data, out, frame.log));
}

bool ClsCrypt2::OpaqueSignBytesENC(const DataBuffer& data, XString& out) {
  Crypt2Frame frame(*this, "OpaqueSignBytesENC");
  return frame.done(sign(SignatureForm::Opaque, data, out, frame.log));
}

bool ClsCrypt2::OpaqueSignString(const XString& text, DataBuffer& out) {
  Crypt2Frame frame(*this, "OpaqueSignString");
  return frame.done(signText(SignatureForm::Opaque, text, out, frame.log));
}

bool ClsCrypt2::OpaqueSignStringENC(const XString& text, XString& out) {
  Crypt2Frame frame(*this, "OpaqueSignStringENC");
  return frame.done(signText(SignatureForm::Opaque, text, out, frame.log));
}

bool ClsCrypt2::OpaqueSignBd(ClsBinData* data) {
  Crypt2Frame frame(*this, "OpaqueSignBd");
  DataBuffer bytes, message;
  // The object's content is replaced by the signed message, but only once signing has succeeded;
  // until then it keeps its bytes. replaceBytes also gets the bytes that were signed.
  return frame.done(copyBytesOf(data, bytes, frame.log) && sign(SignatureForm::Opaque, bytes, message, frame.log) &&
                    replaceBytes(*data, bytes, message, frame.log));
}

bool ClsCrypt2::CreateP7M(const XString& inPath, const XString& outPath) {
  Crypt2Frame frame(*this, "CreateP7M");
  frame.log.LogDataX("inPath", inPath);
  frame.log.LogDataX("outPath", outPath);
  // The opaque form lets both paths name the same file, which signFile refuses for a detached
  // signature.
  return frame.done(signFile(SignatureForm::Opaque, inPath, outPath, frame.log));
}

}  // namespace tolvane

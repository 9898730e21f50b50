// Cert: from and to PFX files.
#include "core/classes/cls_bin_data.h"
#include "core/log/refuse.h"
#include "crypto/secret.h"
#include "io/staged_file.h"
#include "pki/cert/cls_cert.h"
#include "pki/pkcs12/cls_pfx.h"

namespace tolvane {

// The outcome of addPfxSource is not looked at here; what counts is whether `primary` came out
// set. setCert runs either way, with null when the PFX gave no primary certificate, and the result
// is then false.
bool ClsCert::loadPfx(const DataBuffer& bytes, const XString& password, LogBase& log) {
  Ref<Certificate> primary;
  getSystemCerts()->addPfxSource(bytes, password, &primary, log);
  setCert(primary.get());
  return primary || refuse("No primary certificate found.", log);
}

bool ClsCert::LoadPfxData(const DataBuffer& bytes, const XString& password) {
  MethodFrame frame(*this, "LoadPfxData");
  beginLoad();
  return frame.done(loadPfx(bytes, password, frame.log));
}

bool ClsCert::LoadPfxBd(ClsBinData* source, const XString& password) {
  MethodFrame frame(*this, "LoadPfxBd");
  beginLoad();
  SecretBytes bytes;
  // The order matters: && stops at a null `source` before GetBinary is called on it, and at a
  // failed read before loadPfx replaces the certificate.
  return frame.done(checkObjectArg(source, frame.log) && source->GetBinary(bytes) &&
                    loadPfx(bytes, password, frame.log));
}

bool ClsCert::LoadPfxFile(const XString& path, const XString& password) {
  MethodFrame frame(*this, "LoadPfxFile");
  frame.log.LogData("class", "Cert");
  frame.log.LogDataX("pfxPath", path);
  beginLoad();
  SecretBytes bytes;
  return frame.done(bytes.loadFileX(path, frame.log) && loadPfx(bytes, password, frame.log));
}

bool ClsCert::exportToPfx(DataBuffer& out, const XString& password, bool includeCertChain, LogBase& log) {
  // Emptied before anything can fail, so that a PFX that can't be created or filled doesn't leave
  // an earlier export in `out`.
  out.clear();
  const auto pfx = Ref<ClsPfx>::adopt(ClsPfx::createNew());
  return pfx && pfx->addCert(*this, includeCertChain, false, log) && pfx->pfxToDb(password, out, log);
}

bool ClsCert::ExportToPfxData(const XString& password, bool includeCertChain, DataBuffer& out) {
  MethodFrame frame(*this, "ExportToPfxData");
  return frame.done(exportToPfx(out, password, includeCertChain, frame.log));
}

bool ClsCert::ExportToPfxBd(const XString& password, bool includeCertChain, ClsBinData* out) {
  MethodFrame frame(*this, "ExportToPfxBd");
  // The PFX is built in a local buffer. `out` is touched only by takeBytes, once the export has
  // succeeded, so a failed export leaves its content alone.
  DataBuffer bytes;
  return frame.done(checkObjectArg(out, frame.log) && exportToPfx(bytes, password, includeCertChain, frame.log) &&
                    out->takeBytes(bytes));
}

bool ClsCert::ExportToPfxFile(const XString& path, const XString& password, bool includeCertChain) {
  MethodFrame frame(*this, "ExportToPfxFile");
  frame.log.LogDataX("pfxFilename", path);
  frame.log.LogDataLong("includeCertChain", includeCertChain);
  DataBuffer bytes;
  // saveSecret is reached only with a finished PFX, so a failed export doesn't touch a file that
  // is already at `path`.
  return frame.done(exportToPfx(bytes, password, includeCertChain, frame.log) &&
                    saveSecret(bytes.view(), path, frame.log));
}

}  // namespace tolvane

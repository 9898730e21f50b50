/*
 * Turns PEM, given as text or as the path of a file, into certificates with their private keys
 * attached, and appends them to the caller's list.
 */
#include "pki/certstore/cert_import.h"

#include "core/log/refuse.h"
#include "io/regular_file.h"
#include "pki/certstore/cert_store.h"
#include "pki/pem/cls_pem.h"

namespace tolvane {

bool importPemCerts(const XString& pathOrText, const XString* password, std::vector<Ref<Certificate>>& out,
                    LogBase& log) {
  const LogContextExitor context(log, "importPemFile");
  XBurnAfterUsing file;
  LogNull quiet;  // what is no path may be a key
  const bool isFile = !pathOrText.containsSubstringUtf8("-----BEGIN") && mayBeReadAsText(pathOrText.getUtf8(), quiet) &&
                      file.loadTextFile(pathOrText.getUtf8(), "utf-8", &quiet);
  if (isFile) log.LogDataX("path", pathOrText);
  const std::string_view text = (isFile ? file : pathOrText).view();
  const auto pem = Ref<ClsPem>::adopt(ClsPem::createNew());
  const XString none;
  std::vector<Ref<TolvaneX509>> readable;
  // Without a password, a failed loadPem is forgiven if readCertBundle finds at least one
  // certificate; with a password it is final. `readable` only decides this, the results come from
  // `pem`.
  const bool isLoaded = pem && (pem->loadPem(text, password ? *password : none, nullptr, log) ||
                                (!password && readCertBundle(text, readable, log) && !readable.empty()));
  if (!isLoaded)
    return refuse(
        isFile ? "Failed to load the PEM in the file." : "This is neither usable PEM nor the path of a readable file.",
        log);
  // Has to come before the loop, which hands the certificates out.
  pem->attachPrivateKeys(log);
  for (int i = 0; i < pem->get_NumCerts(); i++) out.push_back(pem->getCertificate(i));
  return true;
}

}  // namespace tolvane

// The certificate stores of the system, folders (platform/cert_folder.h), and behind those of the roots the CA
// bundle. They are only searched. Each is read once for the process, and again when it has changed, which is noticed
// within a second. Any thread.
#pragma once
#include <functional>
#include <initializer_list>

#include "pki/x509/x509.h"

namespace tolvane {

enum class StoreName { My, AddressBook, Ca, Root };
enum class StoreMatch { No, Fallback, Yes };  // a fallback is taken when its store has nothing better
inline StoreMatch matchIfValid(const TolvaneX509& cert) {
  return cert.isExpired() ? StoreMatch::Fallback : StoreMatch::Yes;
}

// Goes through the stores, for each name the user's and then the machine's, up to the first that has a match. When
// there is none, the log tells which files were skipped.
Ref<TolvaneX509> findInStores(std::initializer_list<StoreName> stores,
                              const std::function<StoreMatch(const TolvaneX509&)>& match, LogBase& log);

// The private key that lies beside this very certificate in a store. Without one the holder stays as it is.
bool findKeyInStores(const TolvaneX509& cert, _qxPublicKey& key);
void logSkippedInStores(LogBase& log);

bool hasSystemCaBundle();  // slim images have none
uint64_t numStoreChanges();

// Appends the certificates of a PEM text, up to the first that cannot be read: then false.
bool readCertBundle(std::string_view text, std::vector<Ref<TolvaneX509>>& out, LogBase& log);

}  // namespace tolvane

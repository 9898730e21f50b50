// Files that hold certificates together with private keys. Each certificate comes out with the key that belongs to it.
// Any thread.
#pragma once
#include <vector>

#include "pki/x509/certificate.h"

namespace tolvane {

// Appends. A text without "-----BEGIN" is taken for the path of a file: never pass on text from a peer.
// Without a password, keys that can't be read are left out.
bool importPemCerts(const XString& pathOrText, const XString* password, std::vector<Ref<Certificate>>& out,
                    LogBase& log);

}  // namespace tolvane

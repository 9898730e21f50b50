// For Java a certificate without a key is an entry of a PFX file only when it is marked as trusted.
#pragma once

namespace tolvane {

class SafeBagAttributes;

bool isTrustedInJava(const SafeBagAttributes& attributes);
void trustInJava(SafeBagAttributes& attributes);

}  // namespace tolvane

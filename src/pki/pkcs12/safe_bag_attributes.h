// The attributes that a PKCS#12 file keeps beside a certificate or a key, and that travel with it afterwards. They are
// used under the lock of what they belong to.
#pragma once
#include "core/arrays.h"
#include "core/data_buffer.h"
#include "core/string_buffer.h"

namespace tolvane {

class SafeBagAttributes : public TolvaneObject {
 public:
  SafeBagAttributes() { otherAttributes.ownsObjects = true; }

  StringBuffer friendlyName;
  DataBuffer localKeyId;          // the same for a certificate and its key
  ExtPtrArraySb otherAttributes;  // each as ASN.1 in XML form
};

}  // namespace tolvane

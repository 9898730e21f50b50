// The attributes that a PKCS#12 file keeps beside a certificate or a key, and that travel with it afterwards, also as
// the "Bag Attributes" text ahead of a PEM block. They are used under the lock of what they belong to.
#pragma once
#include <string>
#include <vector>

#include "core/bytes/data_buffer.h"
#include "core/string/string_buffer.h"

namespace tolvane {

class Asn1;
class LogBase;
struct DerItem;

class SafeBagAttributes : public TolvaneObject {
 public:
  void clear();
  bool copyFrom(const SafeBagAttributes& other);
  bool hasAttributes() const { return !friendlyName.isEmpty() || !localKeyId.isEmpty() || !otherAttributes.empty(); }

  // Replaces the attributes by those of a SafeBag. What is malformed is passed over or ends the reading.
  void getSafeBagAttributes(const DerItem& bag, LogBase& log);
  bool addSafeBagAttrsToAsn(Asn1& set, LogBase& log) const;

  // The text begins with the words "Bag Attributes" and runs on into the PEM block; null is no text.
  bool setBagAttributes(const char* text, LogBase& log);
  bool setBagAttribute(const char* name, const char* value, LogBase& log);  // one line of it
  void exportPemBagAttributes(StringBuffer& out, LogBase& log) const;       // appends; nothing without attributes

  StringBuffer friendlyName;
  DataBuffer localKeyId;                     // the same for a certificate and its key
  std::vector<std::string> otherAttributes;  // each as it is encoded: a sequence of its type and a set of values
};

}  // namespace tolvane

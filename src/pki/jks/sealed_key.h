// A symmetric key as a JCEKS store keeps it: a serialized Java object, encrypted under a password, inside another
// serialized object. Any thread may work on a key of its own. Outputs are replaced.
#pragma once
#include <string>
#include <string_view>

namespace tolvane {

class DataBuffer;
class JavaReader;
class JavaWriter;
class LogBase;
class XString;

struct SealedKey {
  bool sealKey(const XString& password, std::string_view key, std::string_view algorithm, LogBase& log);
  bool unsealKey(const XString& password, DataBuffer& key, std::string& algorithm, LogBase& log) const;

  // The outer object.
  bool read(JavaReader& reader, LogBase& log);
  void write(JavaWriter& writer) const;

  std::string encodedParams;  // DER of the salt and the count of rounds
  std::string encryptedContent;
  std::string paramsAlg, sealAlg;
};

}  // namespace tolvane

/*
 * Answers from two constant tables whether an argument of a method may hold a NUL, and whether a
 * byte-order mark at its start counts as content. Both questions go to one lookup, which finds the
 * row of the class and then compares the entries of its method string. The second answer includes
 * the first: what may hold a NUL may also begin with a mark. A class or method in neither table
 * gets false both times. Nothing is changed after compilation, so several threads may ask at once.
 */
#include "binding/frame/data_texts.h"

#include <algorithm>
#include <ranges>
#include <span>

namespace tolvane::binding {

// The methods whose first argument is data, or that argument that stands behind the name. Before a method comes here,
// see that the text reaches its end whole: test/js/core/nul.test.js.
struct Data {
  // Entries are parted by one space. Each is a method name, followed by a colon and a single digit
  // if the argument is not the first.
  std::string_view className, methods;
};
static constexpr Data kData[] = {
    {"BinData", "AppendString"},
    {"Charset", "LowerCase UpperCase"},
    {"Compression",
     "BeginCompressString BeginCompressStringENC CompressString CompressStringENC MoreCompressString "
     "MoreCompressStringENC"},
    {"Crypt2",
     "CompressString CompressStringENC EncodeString EncryptString EncryptStringENC HashBeginString "
     "HashMoreString HashString HashStringENC MacString MacStringENC OpaqueSignString OpaqueSignStringENC "
     "SignString SignStringENC StringToBytes VerifyString VerifyStringENC"},
    {"Email", "AddStringAttachment:2 AddStringAttachment2:2"},
    {"FileAccess", "AppendAnsi AppendText WriteEntireTextFile:2"},
    {"Ftp2", "AppendFileFromTextData:2 PutFileFromTextData:2"},
    {"Gzip", "CompressString CompressStringENC CompressStringToFile DeflateStringENC"},
    {"Http", "PText:3 PutText:2 S3_UploadString UrlEncode"},
    {"HttpRequest", "AddParam:2 AddStringForUpload:3 AddStringForUpload2:3 LoadBodyFromString"},
    {"JsonArray", "AddStringAt:2 SetStringAt:2"},
    {"JsonObject", "AddStringAt:3 AppendString:2 SetStringAt:2 SetStringOf:2 UpdateString:2"},
    {"Jwe", "Encrypt"},
    {"Jws", "SetPayload"},
    {"Log", "LogData:2 LogDataMax:2 LogError LogInfo"},
    {"Rsa",
     "EncryptString EncryptStringENC OpenSslSignString OpenSslSignStringENC SignString SignStringENC "
     "VerifyString VerifyStringENC"},
    {"SFtp", "WriteFileText:3 WriteFileText32:4 WriteFileText64:4 WriteFileText64s:4"},
    {"Scp", "UploadString:2"},
    {"Socket", "SendString"},
    {"Ssh", "ChannelSendString:2"},
    {"Stream", "SetSourceString WriteString"},
    {"StringBuilder", "Append AppendLine SetString"},
    {"UnixCompress", "CompressString CompressStringToFile"},
    {"WebSocket", "SendFrame"},
    {"Zip", "AppendString:2 AppendString2:2"},
    {"ZipCrc", "CrcString"},
    {"ZipEntry", "AppendString ReplaceString"},
};

// What has no place for a NUL, but each letter of which counts.
static constexpr Data kTexts[] = {
    {"Csv", "SetCell:3 SetCellByName:3"},
    {"Hashtable", "AddStr:2"},
    {"StringArray", "Append Contains InsertAt:2 Prepend ReplaceAt:2"},
    {"StringBuilder",
     "Contains ContentsEqual EndsWith Prepend Replace Replace:2 ReplaceAfterFinal:2 ReplaceAllBetween:3 ReplaceBetween:3 "
     "ReplaceBetween:4 ReplaceFirst ReplaceFirst:2 SetNth:2 StartsWith"},
    {"StringTable", "Append"},
    {"Xml",
     "AddAttribute:2 AddOrUpdateAttribute:2 AppendToContent NewChild:2 NewChild2:2 NewChildAfter:3 NewChildBefore:3 "
     "UpdateAt:3 UpdateAttrAt:4 UpdateAttribute:2 UpdateChildContent:2"},
};

static bool isListed(std::span<const Data> list, std::string_view className, std::string_view method, int argument) {
  // Only the first row of a class is found, so a class must not have two rows in the same table.
  const auto data = std::ranges::find(list, className, &Data::className);
  if (data == list.end()) return false;
  // An Async twin shares the entry of its plain method. An entry that itself ended in Async would
  // never match.
  if (method.ends_with("Async")) method.remove_suffix(5);
  return std::ranges::any_of(data->methods | std::views::split(' '), [&](auto&& part) {
    const std::string_view entry(part.begin(), part.end());
    // Without a colon this is the length of the entry, so that the whole entry is the name and the
    // argument is 1. In "PutText:2" it is 7, and the digit after it gives 2. A method may have
    // several entries, such as "Replace Replace:2", and one match is enough.
    const size_t colon = std::min(entry.find(':'), entry.size());
    return entry.substr(0, colon) == method && argument == (colon < entry.size() ? entry[colon + 1] - '0' : 1);
  });
}

bool mayHoldNul(std::string_view className, std::string_view method, int argument) {
  return isListed(kData, className, method, argument);
}

bool mayBeginWithMark(std::string_view className, std::string_view method, int argument) {
  // StringBuilder stands in both tables: Append is found in the first, Prepend only in the second.
  return isListed(kData, className, method, argument) || isListed(kTexts, className, method, argument);
}

}  // namespace tolvane::binding

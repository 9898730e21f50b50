// Signatures of requests to Amazon Web Services, versions 2 and 4: the credentials, and the value of the Authorization
// field for one request. One thread at a time may use an object.
//
// Header is a MimeHeader, or another class with these functions of it. It has to be the header that is sent: version 4
// sets x-amz-date and x-amz-content-sha256 in it.
#pragma once
#include <string>
#include <vector>

#include "core/string/string_buffer.h"

namespace tolvane {

class LogBase;

// The sorted and encoded form of a query. The first one decodes the values before that.
bool buildAwsCanonicalQueryParams(std::string_view query, StringBuffer& out, LogBase& log);  // replaces
void appendAwsCanonicalQuery(std::string_view query, StringBuffer& out);

// What version 2 signs of a query, as in "?acl" or "?partNumber=1&uploadId=x", or nothing. It belongs to the resource.
std::string awsSubresources(std::string_view query);

class _qxAwsS3 {
 public:
  _qxAwsS3() { m_secretKey.setSecureFlag(true); }

  int32_t m_signatureVersion = 4;
  StringBuffer m_accessKey, m_secretKey;
  StringBuffer m_region{"us-east-1"}, m_serviceName{"s3"};
  StringBuffer m_payloadHash;

  // The MD5 of the body, if there is one, goes into md5Used; it belongs into the field Content-MD5. Null: none.
  template <class Header>
  bool awsAuthHeaderV2(const char* method, const Header& header, const char* resource, const void* body,
                       size_t bodyLength, const char* contentMd5, const char* contentType, const char* date,
                       StringBuffer& md5Used, StringBuffer& out, LogBase& log) const {
    return signV2({method, fieldsOf(header)}, resource, body, bodyLength, contentMd5, contentType, date, md5Used, out,
                  log);
  }

  // An empty payload hash is computed from the body.
  template <class Header>
  bool awsAuthHeaderV4(const char* method, const char* uri, const char* query, Header& header, const void* body,
                       size_t bodyLength, StringBuffer& payloadHash, StringBuffer& out, LogBase& log) const {
    const std::string date = timeNow();
    hashPayload(body, bodyLength, payloadHash, log);
    header.replaceField("x-amz-date", date.c_str(), log);
    header.replaceField("x-amz-content-sha256", payloadHash.getString(), log);
    return signV4({method, fieldsOf(header)}, uri, query, date, payloadHash, out, log);
  }

  // The same for plain values.
  struct Field {
    std::string name, value;
  };
  struct Request {
    const char* method;
    std::vector<Field> fields;
  };
  bool signV2(const Request& request, const char* resource, const void* body, size_t bodyLength, const char* contentMd5,
              const char* contentType, const char* date, StringBuffer& md5Used, StringBuffer& out, LogBase& log) const;
  // The date is that of x-amz-date, such as 20130524T000000Z.
  bool signV4(const Request& request, const char* uri, const char* query, const std::string& date,
              const StringBuffer& payloadHash, StringBuffer& out, LogBase& log) const;
  // The signature of a text in hex. Its key is made of the secret one, and good for this day, region and service alone.
  std::string signatureV4(std::string_view day, std::string_view service, std::string_view text) const;
  static void hashPayload(const void* body, size_t length, StringBuffer& hash, LogBase& log);
  static std::string timeNow();

 private:
  template <class Header>
  static std::vector<Field> fieldsOf(const Header& header) {
    std::vector<Field> fields;
    for (int i = 0; i < header.getNumFields(); ++i) {
      StringBuffer name, value;
      header.getFieldNameAt(i, name);
      header.getFieldValueAt(i, value);
      fields.push_back({std::string(name.view()), std::string(value.view())});
    }
    return fields;
  }
};

}  // namespace tolvane

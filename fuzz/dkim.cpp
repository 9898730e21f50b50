// Signed messages: nobody here has the domain's key, so whatever a message says, its signature is wrong.
#include "mail/dkim/dkim.h"

#include <cstdlib>
#include <string>

#include "core/log/log_base.h"
#include "fuzz.h"
#include "mail/dkim/signed_message.h"
#include "net/socket/tolvane_socket.h"

using namespace tolvane;

static const DkimKeys& domainKeys() {
  static const DkimKeys* const keys = [] {
    LogNull log;
    auto* const all = new DkimKeys;
    constexpr const char* record =
        "p=MIGfMA0GCSqGSIb3DQEBAQUAA4GNADCBiQKBgQDfWQi7VBqesdAVOy6RVSvvnp15c43mh1ukph2cM/qOqDDPN6rddEvBGYPjx4kXLP8/iKZC"
        "SwJ934jDyUWl4z/dgBrZtu58seNwvwKInbFVmQUTo45Q0ZoqdGH0UGx8nVLoG0uIdmNYyLE8m51TjNVlJHpyXGO88PsgKU8mFDgQFQIDAQAB";
    if (!all->storeRecord("s", "d.test", record, log)) abort();
    return all;
  }();
  return *keys;
}

// The input goes on where the signature has named its domain, so that no name server is asked.
FUZZ(dkim, const uint8_t* data, size_t size) {
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  LogNull log;
  SocketParams sp;
  StringBuffer info;
  DataBuffer message;
  message.append("DKIM-Signature: s=s; d=d.test; ");
  message.append(input);
  if (verifyDkimSig(0, message, domainKeys(), info, sp, log)) abort();
  message.clear();
  message.append("DomainKey-Signature: s=s; d=d.test; ");
  message.append(input);
  if (verifyDomainKeySig(0, message, domainKeys(), info, sp, log)) abort();

  const SignedMessage parts(input);
  std::string fields;
  for (const SignedForm form : {SignedForm::Simple, SignedForm::Relaxed, SignedForm::NoFws}) {
    parts.appendListedFields(input.substr(0, 50), form, fields, log);
    parts.appendFieldsBelow(parts.getNthHeaderField("from", 0), form, fields);
  }
  DkimKeys().storeRecord("s", "d", input, log);
}

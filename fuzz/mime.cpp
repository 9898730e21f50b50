// Messages: the tree, what is read from it, and its other forms. What is written must read as the same tree again.
#include <cstdlib>
#include <utility>

#include "core/lists/arrays.h"
#include "core/log/log_base.h"
#include "fuzz.h"
#include "mail/mime/email_address.h"
#include "mail/mime/mime_message.h"

using namespace tolvane;

namespace {

int countParts(const MimeMessage2& part) {
  int count = 1;
  for (int i = 0; i < part.getNumParts(); ++i) count += countParts(*part.getPart(i));
  return count;
}

}  // namespace

FUZZ(mime, const uint8_t* data, size_t size) {
  if (size == 0) return;
  const std::string_view text(reinterpret_cast<const char*>(data) + 1, size - 1);
  LogNull log;
  StringBuffer out;
  MimeMessage2 message;
  if (!message.loadMimeComplete(text, data[0] & 1, out, data[0] & 2, log)) return;

  ExtPtrArray people;
  people.ownsObjects = true;
  for (const char* field : {"From", "To", "Subject"}) message.getAddressListField(field, people, log);
  _qxEmailAddress::emitAsMimeField(people, data[0] & 4 ? 1252 : 0, true, true, data[0] & 8, out, log);
  message.findHtmlBody();
  message.isSignedData();

  // Parts that are empty, or have no header, may be read as others once, and a byte that the charset lacks vanishes when
  // its text is written for the second time, which can make a delimiter of its line; then all stays. Escapes of ISO-2022
  // in a header can turn anything into something else.
  DataBuffer written;
  int counted = 0;
  for (int round = 0; round < 4; ++round) {
    written.clear();
    message.getMimeTextDb(written, false, log);
    message.loadMimeCompleteDb(written, log);
    const int before = std::exchange(counted, countParts(message));
    if (round == 3 && text.find('\x1B') == text.npos && counted != before) abort();
  }

  StringBuffer xml;
  message.getMimeXmlString(xml, log);
  MimeMessage2::createFromXml(xml.view(), "mime_message", true, log);
  message.make7bitSafe(log);
  xml.clear();
  message.getMimeTextSb(xml, data[0] & 16, log);
}

FUZZ(mime_header, const uint8_t* data, size_t size) {
  const std::string text(reinterpret_cast<const char*>(data), size);
  LogNull log;
  MimeHeader header;
  header.m_control.m_emailHeader = size % 2;
  header.loadMimeHeaderText(text, log);
  // One value under every kind of name: what is written must have no more fields.
  for (const char* name :
       {"Subject", "To", "From", "Content-Type", "Content-Disposition", "Received", "Content-Location"}) {
    MimeHeader one, read;
    StringBuffer out;
    one.m_control.m_emailHeader = size % 2;
    one.addField(name, text.c_str(), false, log);
    one.getMimeHeader(out, {.codePage = size % 3 ? 65001u : 932u}, log);
    read.loadMimeHeaderText(out.view(), log);
    if (read.getNumFields() > 1) abort();
  }
}

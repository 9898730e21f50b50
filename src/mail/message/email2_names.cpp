// The identifiers and names that an e-mail gives itself and its parts.
#include <atomic>

#include "core/log/refuse.h"
#include "core/string/format.h"
#include "core/string/text_view.h"
#include "crypto/random/random.h"
#include "crypto/random/uuid.h"
#include "docs/mime_type_table.h"
#include "mail/message/email2.h"
#include "mail/mime/header_text.h"
#include "platform/system.h"

namespace tolvane {

namespace {

void appendHost(StringBuffer& out) {
  StringBuffer host;
  getComputerName(host);
  host.forceAlnum();
  out.append(host.isEmpty() ? "unknown" : host.getString());
}

}  // namespace

bool Email2::generateMessageId(LogBase& log) {
  DataBuffer random;
  if (!appendGlobalRandomBytes(20, random)) {
    return refuse("Failed to generate random bytes for email Message-ID", log);
  }
  StringBuffer id("<");
  random.toHexString(id);
  id.appendChar('@');
  appendHost(id);
  id.appendChar('>');
  m_header.replaceField("Message-ID", id.getString(), log);
  return true;
}

bool Email2::generateContentId(LogBase& log) {
  StringBuffer id("<CID-");
  if (!generateRandomUuid(id)) return false;
  id.appendChar('@');
  appendHost(id);
  id.appendChar('>');
  if (log.m_verboseLogging) log.LogDataSb("generatedContentId", id);
  setContentId(id.getString(), log);
  return true;
}

void Email2::makeEmlFilename(const TolvaneSysTime& date, StringBuffer& out) {
  static std::atomic<uint32_t> counter{0};
  char text[80];
  safeSprintf6(text, sizeof text, "e_%04w%02w%02w_%02w%02w%02w", &date.year, &date.month, &date.day, &date.hour,
               &date.minute, &date.second);
  out.append(text);
  const uint32_t ticks = getTickCount() & 0xFFFFFF, number = counter.fetch_add(1, std::memory_order_relaxed) % 1000;
  safeSprintf2(text, sizeof text, "_%06x%03x", &ticks, &number);
  out.append(text);
  globalRandomEncoded(4, "hex", out);
  out.append(".eml");
}

bool Email2::getExtensionForContentType(std::string_view type, StringBuffer& out) {
  const char* extension = extensionOfMimeType(type);
  return extension && out.append(extension);
}

// Some writers put encoded words between the quotes, or text in a charset of their own.
static void decodeFilename(StringBuffer& name, LogBase& log) {
  constexpr int kIso2022Jp = 50222, kUtf8 = 65001;
  if (hasEncodedWords(name.view())) decodeEncodedWords(name, log);
  if (name.containsSubstring("\x1B$B") || name.containsSubstring("\x1B(B"))
    name.convertEncoding(kIso2022Jp, kUtf8, log).anyway();
}

void Email2::getPartFilename(StringBuffer& out, LogBase& log) const {
  out.clear();
  if (!m_filename.isEmpty()) {
    out.setStringSb(m_filename);
  } else if (!m_contentType.m_name.isEmpty()) {
    out.setStringSb(m_contentType.m_name);
  } else if (const std::string_view location = m_header.valueOf("content-location");
             location.find('.') != location.npos) {
    out.setString(location);
  } else {
    out.setString("attachedFile.");
    if (!getExtensionForContentType(getContentType(), out)) out.append("dat");
  }
  decodeFilename(out, log);
}

void Email2::removeAttachmentPaths(LogBase& log) {
  const auto isShorter = [&log](const StringBuffer& path, StringBuffer& name) {
    name.setStringSb(path);
    decodeFilename(name, log);
    const uint32_t size = name.getSize();
    name.stripDirectory();
    return name.getSize() != size;
  };
  StringBuffer name;
  if (isShorter(m_filename, name)) setFilename(name.getString(), log);
  if (isShorter(m_contentType.m_name, name)) {
    m_contentType.m_name.setStringSb(name);
    refreshContentTypeHeader(log);
  }
  for (const Part& part : *m_parts) part->removeAttachmentPaths(log);
}

}  // namespace tolvane

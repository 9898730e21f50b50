// The HTML body as files, attachments in a Zip archive, and the links of a message.
#include <memory>
#include <string>

#include "archive/zip/basic_zip.h"
#include "core/classes/cls_string_array.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "docs/html/html_help.h"
#include "mail/message/cls_email.h"

namespace tolvane {

namespace {

bool isZip(const Email2& part) {
  LogNull quiet;
  StringBuffer name;
  part.getPartFilename(name, quiet);
  name.trimWhitespace();
  return name.endsWithIgnoreCase(".zip");
}

void addDomainsOf(const Email2& part, ClsStringArray& domains) {
  _qxHtml html;
  html.setHtml(part.getEffectiveBodyData());
  html.unSpamify();
  ExtPtrArraySb found;
  found.ownsObjects = true;
  html.getLinkedDomains(found);
  domains.appendSbArray(found);
}

}  // namespace

// ---- Attachments in a Zip archive ----

bool ClsEmail::ZipAttachments(const XString& zipFilename) {
  return runQuietly("ZipAttachments", [&](Email2& email, LogBase& log) {
    LogNull quiet;
    const std::vector<Email2*> attachments = email.getAttachments(quiet);
    if (attachments.empty()) return true;
    std::string zipName(trimmedView(zipFilename.view()));
    if (zipName.empty()) zipName = "attach.zip";
    log.LogData("ZipFilename", zipName.c_str());
    log.LogDataInt64("NumAttachments", int64_t(attachments.size()));

    const std::unique_ptr<BasicZip> zip(BasicZip::createNew());
    if (!zip) return false;
    for (const Email2* const part : attachments) {
      StringBuffer name;
      part->getPartFilename(name, log);
      const DataBuffer& body = part->getBodyRef();
      if (!zip->appendData(XString(name.getString()), body.getData(), body.getSize(), log)) {
        log.LogDataSb("failed_filename", name);
        return refuse("Failed to add file to Zip archive", log);
      }
      log.LogDataSb("zippingAttachment", name);
    }
    DataBuffer bytes;
    if (!zip->writeToMemory(bytes, nullptr, log)) return refuse("Failed to write Zip to memory", log);
    // What is in the archive now is no longer needed beside it.
    for (int i = int(attachments.size()); i-- > 0;) email.dropSingleAttachment(i, log);
    return email.addDataAttachment(zipName.c_str(), nullptr, 0, bytes, nullptr, log) ||
           refuse("Failed to set Zip as an attachment", log);
  });
}

bool ClsEmail::UnzipAttachments() {
  return runQuietly("UnzipAttachments", [](Email2& email, LogBase& log) {
    LogNull quiet;
    const std::vector<Email2*> attachments = email.getAttachments(quiet);
    bool isComplete = true;
    // From the last to the first, so that the numbers of the others stay.
    std::vector<int> emptied;
    for (int i = 0; i < int(attachments.size()); ++i) {
      if (!isZip(*attachments[size_t(i)])) continue;
      const DataBuffer& body = attachments[size_t(i)]->getBodyRef();
      const std::unique_ptr<BasicZip> zip(BasicZip::createNew());
      bool isOpen = zip && zip->openFromMemory(body.getData(), body.getSize(), log);
      std::vector<std::pair<std::string, std::unique_ptr<DataBuffer>>> files;
      for (int entry = 0; isOpen && entry < zip->numEntries(); ++entry) {
        if (zip->isDirectory(entry)) continue;
        XString name;
        auto bytes = std::make_unique<DataBuffer>();
        isOpen = zip->getEntryName(entry, name) && zip->inflateEntryToDb(entry, *bytes, nullptr, log);
        if (log.m_verboseLogging) log.LogDataX("zipEntryName", name);
        files.emplace_back(name.view(), std::move(bytes));
      }
      isComplete = isComplete && isOpen;
      if (!isOpen) continue;  // the archive stays, and nothing of it is there twice
      for (const auto& [name, bytes] : files) {
        email.addDataAttachment(name.c_str(), nullptr, 0, *bytes, nullptr, log);
      }
      emptied.push_back(i);
    }
    for (; !emptied.empty(); emptied.pop_back()) email.dropSingleAttachment(emptied.back(), log);
    return isComplete;
  });
}

// ---- Mending and links ----

bool ClsEmail::ApplyFixups(const XString& names) {
  return runQuietly("ApplyFixups", [&](Email2& email, LogBase& log) {
    if (!names.getUtf8Sb().containsSubstringNoCase("FixRelated")) return true;
    log.LogInfo("Applying fixup: FixRelated");
    email.fixRelated(log);
    return true;
  });
}

void ClsEmail::UnSpamify() {
  runQuietly("UnSpamify", [](Email2& email, LogBase& log) { email.unSpamify(log); });
}

ClsStringArray* ClsEmail::GetLinkedDomains() {
  return runQuietly("GetLinkedDomains", [](Email2& email, LogBase&) {
    ClsStringArray* const domains = ClsStringArray::createNew();
    if (!domains) return domains;
    domains->put_Unique(true);
    const std::vector<Email2*> alternatives = email.getAlternatives();
    addDomainsOf(email, *domains);
    for (const Email2* const part : alternatives) {
      if (part->hasType("text/plain") || part->hasType("text/html")) addDomainsOf(*part, *domains);
    }
    return domains;
  });
}

}  // namespace tolvane

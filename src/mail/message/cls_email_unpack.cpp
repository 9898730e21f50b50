// The HTML body as files, attachments in a Zip archive, and the links of a message.
#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include "archive/zip/basic_zip.h"
#include "core/classes/cls_string_array.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "docs/html/html_help.h"
#include "io/file_sys.h"
#include "io/limited_buffer.h"
#include "mail/message/cls_email.h"
#include "mail/mht/mht_unpack.h"
#include "mail/mime/file_name.h"

namespace tolvane {

namespace {

// Trims first and then drops every quote, not just an outer pair, so a quoted "My Mail" becomes My
// Mail. Blanks just inside the quotes stay.
std::string withoutQuotes(const XString& text) {
  std::string clean(trimmedView(text.view()));
  std::erase(clean, '"');
  return clean;
}

bool isZip(const Email2& part) {
  LogNull quiet;
  StringBuffer name;
  part.getPartFilename(name, quiet);
  name.trimWhitespace();
  return name.endsWithIgnoreCase(".zip");
}

// Strangers choose the names, and whoever opens the archive may follow them out of his folder.
std::string entryNameOf(std::string_view filename) {
  std::string name(filename);
  // With backslashes turned first, the tests below need to know one separator only. The slash put
  // before the name lets "/../" match at the beginning as well: "..\x.txt" becomes "../x.txt", is
  // found to lead out and shrinks to "x.txt", while "docs/x.txt" keeps its folder.
  std::replace(name.begin(), name.end(), '\\', '/');
  const bool leadsOut = name.starts_with('/') || name.substr(1, 2) == ":/" || ("/" + name).find("/../") != name.npos;
  if (leadsOut) name = withoutDirectory(name);
  return name.empty() || name == "." || name == ".." ? "attachedFile.dat" : name;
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

// ---- The HTML body as files ----

bool ClsEmail::UnpackHtml(const XString& directory, const XString& htmlFilename, const XString& partsDirectory) {
  return run("UnpackHtml", [&](Email2& email, LogBase& log) {
    const std::string folder = withoutQuotes(directory), file = withoutQuotes(htmlFilename);
    std::string parts = withoutQuotes(partsDirectory);
    log.LogData("unpackDir", folder.c_str());
    log.LogData("htmlFilename", file.c_str());
    log.LogData("partsDir", parts.c_str());
    log.LogDataBool("useRelativePaths", m_unpackUseRelPaths);
    if (!email.getHtmlAlternative()) return refuse("This email does not have an HTML body!", log);
    if (file.empty()) return refuse("HTML filename argument is empty.", log);
    if (parts.empty()) parts = "html_parts";
    MhtmlUnpack unpack;
    unpack.m_unpackDir.setFromUtf8(folder.empty() ? "." : folder.c_str());
    unpack.m_htmlFilename.setFromUtf8(file.c_str());
    unpack.m_partsDir.setFromUtf8(parts.c_str());
    // The page refers to the parts by this path, so it has to be the same as the folder into which
    // they are written.
    unpack.m_partsUrlPath.setFromUtf8(parts.c_str());
    unpack.m_relativeUrlPaths = m_unpackUseRelPaths;
    DataBuffer mime;
    return getMimeText(mime, MailForm::Message, log) && unpack.unpackMime(mime.view(), false, nullptr, log);
  });
}

// For web pages that are made by a program: the parts become files whose names begin with the prefix, and the page
// names them below a path of the web server. Without `out` the page becomes a file too.
bool ClsEmail::unpackForWeb(const char* method, const XString& prefix, const XString& directory, const XString& urlPath,
                            bool cleanFiles, DataBuffer* out) {
  return run(method, [&](Email2& email, LogBase& log) {
    const std::string start = withoutQuotes(prefix), path = withoutQuotes(urlPath);
    std::string folder = withoutQuotes(directory);
    log.LogData("prefix", start.c_str());
    log.LogData("saveDir", folder.c_str());
    log.LogData("urlPath", path.c_str());
    log.LogDataBool("cleanFiles", cleanFiles);
    if (folder.empty()) return refuse("No save directory", log);
    // The prefix goes into file names and into the delete pattern below. A separator would move
    // the files to another folder, and a wildcard would widen what is deleted.
    if (start.find_first_of("/\\*?") != start.npos) {
      return refuse("The prefix is no beginning of a file name.", "prefix", start.c_str(), log);
    }
    // Pattern and file name are appended as plain text, so the slash is needed: "web" and "shop"
    // must give "web/shop*.*" and not "webshop*.*".
    if (!folder.ends_with('/')) folder += '/';
    if (cleanFiles && start.empty()) {
      log.LogInfo("Without a prefix it is not known which files are old ones. None is deleted.");
    } else if (cleanFiles) {
      const std::string pattern = folder + start + "*.*";
      log.LogData("deletePattern", pattern.c_str());
      // Deletes before anything is written, since the new files carry the same prefix and would be
      // matched too.
      FileSys::deleteMatchingFiles(pattern.c_str(), false, log);
    }
    const std::string file = start + "Email.html";
    if (email.getHtmlAlternative()) {
      MhtmlUnpack unpack;
      unpack.m_unpackDir.setFromUtf8(folder.c_str());
      unpack.m_htmlFilename.setFromUtf8(file.c_str());
      unpack.m_partsUrlPath.setFromUtf8(path.c_str());
      unpack.m_prefix.setFromUtf8(start.c_str());
      unpack.m_writeHtmlFile = unpack.m_keepWholeHtml = !out;
      DataBuffer mime;
      return (getMimeText(mime, MailForm::Message, log) && unpack.unpackMime(mime.view(), false, out, log)) ||
             refuse("Unpack failed.", log);
    }
    DataBuffer plain;
    StringBuffer text;
    if (getPlainTextBodyInCharset("utf-8", plain, log)) {
      text.takeDataBuffer(plain);
    } else {
      getBodyUtf8(text, log);
    }
    // Must come before the tags are added, or the pre element would be escaped together with the
    // text.
    text.escapeMarkupKeepEntities();
    const std::string page = "<pre>" + std::string(text.view()) + "</pre>";
    // The caller's buffer gets just the pre element. The file below needs a whole page that names
    // its charset, as the text is UTF-8.
    if (out) return out->append(page);
    const std::string whole =
        "<html><head><meta http-equiv=\"Content-Type\" content=\"text/html; charset=utf-8\" /></head><body>" + page +
        "</body></html>";
    return FileSys::ensureDirUtf8(folder.c_str(), log) &&
           FileSys::writeFileUtf8((folder + file).c_str(), whole.data(), whole.size(), &log);
  });
}
bool ClsEmail::AspUnpack(const XString& prefix, const XString& directory, const XString& urlPath, bool cleanFiles) {
  return unpackForWeb("AspUnpack", prefix, directory, urlPath, cleanFiles, nullptr);
}
bool ClsEmail::AspUnpack2(const XString& prefix, const XString& directory, const XString& urlPath, bool cleanFiles,
                          DataBuffer& out) {
  // The plain text branch appends to the buffer, so old contents must go first. After a refusal
  // the caller is thus not left with an earlier page.
  out.clear();
  return unpackForWeb("AspUnpack2", prefix, directory, urlPath, cleanFiles, &out);
}

// ---- Attachments in a Zip archive ----

bool ClsEmail::ZipAttachments(const XString& zipFilename) {
  return runQuietly("ZipAttachments", [&](Email2& email, LogBase& log) {
    LogNull quiet;
    std::vector<Email2*> attachments = email.separateAttachments();
    // A signature stays with what it has signed.
    std::erase_if(attachments,
                  [](const Email2* part) { return std::string_view(part->getContentType()).ends_with("-signature"); });
    if (attachments.empty()) return true;
    std::string zipName(trimmedView(zipFilename.view()));
    if (zipName.empty()) zipName = "attach.zip";
    log.LogData("ZipFilename", zipName.c_str());
    log.LogDataInt64("NumAttachments", int64_t(attachments.size()));

    const std::unique_ptr<BasicZip> zip(BasicZip::createNew());
    if (!zip) return false;
    // One object serves the whole archive, because two attachments may have the same name and
    // entries are told apart by theirs.
    UniqueNames names;
    for (const Email2* const part : attachments) {
      StringBuffer name;
      part->getPartFilename(name, log);
      name.setString(names.take(entryNameOf(name.view())));
      const DataBuffer& body = part->getBodyRef();
      if (!zip->appendData(XString(name.getString()), body.getData(), body.getSize(), log))
        return refuse("Failed to add file to Zip archive", "failed_filename", name, log);
      log.LogDataSb("zippingAttachment", name);
    }
    DataBuffer bytes;
    // The archive is complete in memory before the first part is taken out, so a refusal up to
    // here leaves the attachments in the message. The extracted parts are destroyed at once, and
    // the pointers in attachments must not be followed afterwards.
    if (!zip->writeToMemory(bytes, nullptr, log)) return refuse("Failed to write Zip to memory", log);
    // What is in the archive now is no longer needed beside it.
    for (const Email2* const part : attachments) email.extractPart(*part);
    return email.addDataAttachment(zipName.c_str(), nullptr, 0, bytes, nullptr, log) ||
           refuse("Failed to set Zip as an attachment", log);
  });
}

bool ClsEmail::UnzipAttachments() {
  return runQuietly("UnzipAttachments", [](Email2& email, LogBase& log) {
    LogNull quiet;
    // The list is made once. Files added below are not in it, so a Zip inside a Zip is not
    // unpacked by the same call.
    const std::vector<Email2*> attachments = email.separateAttachments();
    bool isComplete = true;
    // Archives are taken out only after the loop, because body refers into the attachment and must
    // stay valid while the entries are unpacked.
    std::vector<const Email2*> emptied;
    for (const Email2* const attachment : attachments) {
      if (!isZip(*attachment)) continue;
      const DataBuffer& body = attachment->getBodyRef();
      const std::unique_ptr<BasicZip> zip(BasicZip::createNew());
      bool isOpen = zip && zip->openFromMemory(body.getData(), body.getSize(), log);
      // What one archive may unpack to, derived from its packed size and shared by all its
      // entries. With room for 100 bytes, an entry of 60 leaves 40, and one of 50 is then refused.
      uint64_t room = mostUnpacked(body.getSize());
      const auto fits = [&](uint64_t size) { return size <= room || refuse("The unpacked data are too large.", log); };
      std::vector<std::pair<std::string, std::unique_ptr<DataBuffer>>> files;
      for (int entry = 0; isOpen && entry < zip->numEntries(); ++entry) {
        if (zip->isDirectory(entry)) continue;
        XString name;
        auto bytes = std::make_unique<DataBuffer>();
        // The size stated in the archive is checked before the entry is inflated, and the real
        // size after it, since the two can differ. The second check also keeps the subtraction
        // from room from wrapping below zero.
        isOpen = zip->getEntryName(entry, name) && fits(zip->getEntrySize(entry)) &&
                 zip->inflateEntryToDb(entry, *bytes, nullptr, log) && fits(bytes->getSize());
        if (isOpen) room -= bytes->getSize();
        if (log.m_verboseLogging) log.LogDataX("zipEntryName", name);
        files.emplace_back(name.view(), std::move(bytes));
      }
      isComplete = isComplete && isOpen;
      if (!isOpen) continue;  // the archive stays, and nothing of it is there twice
      for (const auto& [name, bytes] : files) {
        email.addDataAttachment(name.c_str(), nullptr, 0, *bytes, nullptr, log);
      }
      emptied.push_back(attachment);
    }
    for (const Email2* const attachment : emptied) email.extractPart(*attachment);
    // False if a single archive failed, even though others may have been unpacked.
    return isComplete;
  });
}

// ---- Mending and links ----

bool ClsEmail::ApplyFixups(const XString& names) {
  return runQuietly("ApplyFixups", [&](Email2& email, LogBase& log) {
    // Searches for the name in upper or lower case anywhere in the text, so it may stand among
    // others. Unknown names are passed over, and the result is still true.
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
  return runQuietly("GetLinkedDomains", [](const Email2& email, LogBase&) {
    ClsStringArray* const domains = ClsStringArray::createNew();
    if (!domains) return domains;
    // Set before the first domain is added, so that one found in both the plain and the HTML body
    // is listed once.
    domains->put_Unique(true);
    const std::vector<Email2*> alternatives = email.getAlternatives();
    // The message's own body is searched whatever its type is, the alternatives only if they are
    // plain text or HTML.
    addDomainsOf(email, *domains);
    for (const Email2* const part : alternatives) {
      if (part->hasType("text/plain") || part->hasType("text/html")) addDomainsOf(*part, *domains);
    }
    return domains;
  });
}

}  // namespace tolvane

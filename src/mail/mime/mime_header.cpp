/*
 * Keeps header fields in a list, in the order in which they came or were added, and writes them as
 * mail text, HTTP lines or XML. Lookups by name walk the list from the front in any letter case,
 * so the first of several fields wins. Changed names are collected in m_changes; the methods that
 * remove fields share removeWhere, which does that for them. Writers use the code page that the
 * caller asks for, else m_codePage from loading. The HTTP forms write chosen names first and must
 * skip those in the loop over the rest, or a field would go out twice.
 */
#include "mail/mime/mime_header.h"

#include <algorithm>
#include <span>
#include <string>
#include <utility>

#include "core/lists/arrays.h"
#include "core/lists/text_map.h"
#include "core/log/log_base.h"
#include "core/log/mask.h"
#include "core/string/text_view.h"
#include "mail/mime/content_type.h"
#include "mail/mime/email_address.h"
#include "mail/mime/mime_boundary.h"
#include "text/encoding_convert.h"
#include "xml/tree/tree_node.h"

namespace tolvane {

namespace {

// Decides what removeContentFields removes and removeNonContentFields keeps. keepOnly and the
// content branch of getMimeHeader test the prefix "content-" instead, so Content-Language counts
// there but not here.
bool isContentField(const MimeField& field) {
  return field.nameEquals("content-type") || field.nameEquals("content-disposition") ||
         field.nameEquals("content-transfer-encoding") || field.nameEquals("content-id");
}

bool isBlank(const char* text) { return trimmedView(text).empty(); }

using Names = std::span<const std::string_view>;

bool isAmong(const MimeField& field, Names names) {
  return std::any_of(names.begin(), names.end(), [&field](std::string_view name) { return field.nameEquals(name); });
}

}  // namespace

// ---- Reading fields ----

MimeField* MimeHeader::fieldAt(int index) const {
  // A negative index becomes a huge size_t and so fails the same test as one past the end: -1
  // gives null.
  return size_t(index) < m_fields.size() ? m_fields[size_t(index)].get() : nullptr;
}

bool MimeHeader::getFieldNameAt(int index, StringBuffer& out) const {
  const MimeField* field = fieldAt(index);
  return field && out.append(field->m_mfName.view());
}

bool MimeHeader::getFieldValueAt(int index, StringBuffer& out) const {
  const MimeField* field = fieldAt(index);
  return field && out.append(field->value().view());
}

MimeField* MimeHeader::findField(std::string_view name) const {
  for (const auto& field : m_fields) {
    if (field->nameEquals(name)) return field.get();
  }
  return nullptr;
}

bool MimeHeader::getFieldValue(std::string_view name, StringBuffer& out) const {
  const MimeField* field = findField(name);
  return field && out.append(field->value().view());
}

bool MimeHeader::getReadableValue(std::string_view name, StringBuffer& out) const {
  const MimeField* field = findField(name);
  if (field) field->appendReadable(out);
  return field != nullptr;
}

std::string_view MimeHeader::valueOf(std::string_view name) const {
  const MimeField* field = findField(name);
  return field ? field->value().view() : std::string_view();
}

bool MimeHeader::hasFieldWithValue(std::string_view name, std::string_view value) const {
  return std::any_of(m_fields.begin(), m_fields.end(), [&](const auto& field) {
    return field->nameEquals(name) && sameNoCase(field->value().view(), value);
  });
}

bool MimeHeader::hasFieldMatching(std::string_view name, const char* pattern, bool caseSensitive) const {
  return std::any_of(m_fields.begin(), m_fields.end(), [&](const auto& field) {
    if (!field->nameEquals(name)) return false;
    StringBuffer value;
    field->appendReadable(value);
    return value.matchesWildcard(pattern, caseSensitive);
  });
}

bool MimeHeader::getFieldAttribute(std::string_view name, std::string_view attribute, StringBuffer& out) const {
  out.clearKeepCapacity();
  LogNull quiet;
  ExtendedValue extended(attribute);
  bool isFound = false;
  for (HeaderParams params(valueOf(name)); params.next();) {
    // The first match wins: in "a=1; a=2" the second one finds isFound set and is not appended, so
    // out gets "1" and not "12".
    const bool isPlain = sameNoCase(params.name, attribute) && !isFound;
    if (isPlain) params.appendValue(out);
    // take() stands first because it must see each parameter, also after something was found;
    // behind isFound the short circuit would skip it.
    isFound = extended.take(params) || isPlain || isFound;
  }
  extended.replace(out, quiet);
  return isFound;
}

bool MimeHeader::getAddBoundary(StringBuffer& out, LogBase& log) {
  if (getFieldAttribute("Content-Type", "boundary", out) && !out.isEmpty()) return true;
  const std::string_view type = valueOf("Content-Type");
  if (!beginsNoCase(type, "multipart")) return false;
  generateMimeBoundary(out);
  // `type` points into the field that replaceField changes, so the new value is a string of its
  // own. "multipart/mixed" becomes "multipart/mixed; boundary=" with the generated text behind it.
  const std::string value = std::string(type) + "; boundary=" + out.getString();
  replaceField("Content-Type", value.c_str(), log);
  return true;
}

// ---- Changing fields ----

void MimeHeader::clear() {
  // m_control and m_allowHeaderFolding stay: loadFields calls clear() first and still needs the
  // settings that its caller made.
  m_fields.clear();
  m_codePage = 0;
  m_changes = {};
}

// The test is called once for each field, in list order, and removeField relies on both. Fields
// are held by pointer, so the address of one that stays is still good after the others have closed
// up.
template <class Test>
void MimeHeader::removeWhere(Test test) {
  std::erase_if(m_fields, [&](const auto& field) {
    const bool isRemoved = test(*field);
    if (isRemoved) m_changes.note(field->name().view());
    return isRemoved;
  });
}

void MimeHeader::replaceField(std::string_view name, const char* value, LogBase& log) {
  replaceFieldEx(name, value, false, false, log);
}

// An existing field keeps its place; insertFirst matters only when a new one has to be made.
// keepEmpty lets a blank value through, but null still removes.
void MimeHeader::replaceFieldEx(std::string_view name, const char* value, bool insertFirst, bool keepEmpty,
                                LogBase& log) {
  if (!value || (!keepEmpty && isBlank(value))) return removeField(name, true);
  MimeField* const first = findField(name);
  if (!first) return addField(name, value, insertFirst, log);
  first->mfSetContents(name, value, m_control, log);
  m_changes.note(name);
  removeWhere([&](const MimeField& field) { return &field != first && field.nameEquals(name); });
}

void MimeHeader::addField(std::string_view name, const char* value, bool insertFirst, LogBase& log) {
  if (!value || trimmedView(name).empty()) return;
  std::unique_ptr<MimeField> field(MimeField::createNewObject());
  if (!field) return;
  field->mfSetContents(name, value, m_control, log);
  m_changes.note(trimmedView(name));
  m_fields.insert(insertFirst ? m_fields.begin() : m_fields.end(), std::move(field));
}

void MimeHeader::removeField(std::string_view name, bool all) {
  bool isFound = false;
  // For a single removal, exchange gives false at the first field of the name and true from then
  // on: of three "Received" fields the first goes and two stay. The name is tested before it, so
  // other fields don't use up the turn.
  removeWhere([&](const MimeField& field) { return field.nameEquals(name) && (all || !std::exchange(isFound, true)); });
}

void MimeHeader::removeFieldsWithPrefix(std::string_view prefix) {
  removeWhere([prefix](const MimeField& field) { return beginsNoCase(field.name().view(), prefix); });
}

void MimeHeader::removeContentFields() { removeWhere(isContentField); }

void MimeHeader::removeNonContentFields() {
  removeWhere([](const MimeField& field) { return !isContentField(field); });
}

void MimeHeader::keepOnly(std::initializer_list<std::string_view> names) {
  // Goes by the prefix, not by isContentField: keepOnly({"From"}) keeps From, Content-Type and
  // Content-Language and drops Subject.
  removeWhere([&](const MimeField& field) {
    return !beginsNoCase(field.name().view(), "content-") &&
           std::none_of(names.begin(), names.end(), [&](std::string_view name) { return field.nameEquals(name); });
  });
}

void MimeHeader::moveFieldToEnd(std::string_view name) {
  const auto first = std::ranges::find_if(m_fields, [name](const auto& field) { return field->nameEquals(name); });
  if (first == m_fields.end()) return;
  m_changes.note(name);
  // The fields behind it move up by one and keep their order: moving B in A B C D gives A C D B.
  std::rotate(first, first + 1, m_fields.end());
}

void MimeHeader::collapseMultiple(std::string_view name, LogBase& log) {
  MimeField* const first = findField(name);
  StringBuffer joined;
  int count = 0;
  for (const auto& field : m_fields) {
    if (!field->nameEquals(name)) continue;
    if (count++) joined.appendChar(',');
    joined.append(field->value().view());
  }
  if (count < 2) return;
  log.LogInfo("Updating MIME field...");
  first->changeValue().takeSb(joined);
  removeWhere([&](const MimeField& field) { return &field != first && field.nameEquals(name); });
}

void MimeHeader::replaceInValues(const char* find, const char* replacement, LogBase& log) {
  constexpr std::string_view kForPrograms[] = {"Date",       "Message-ID",  "MIME-Version",
                                               "References", "In-Reply-To", "Received"};
  for (const auto& field : m_fields) {
    // Programs read these values, so a text replacement could break them: a changed Message-ID,
    // say, no longer matches the References of its answers.
    if (isContentField(*field) || isAmong(*field, kForPrograms)) continue;
    if (!field->replaceInValue(find, replacement, log)) continue;
    m_changes.note(field->name().view());
    if (!log.m_verboseLogging) continue;
    const std::string name(field->m_mfName.view());
    log.LogInfo(("updated " + name + " to [" + maskSecretValue(name, field->value().view()) + "]").c_str());
  }
}

bool MimeHeader::copyFrom(const MimeHeader& other) {
  if (this == &other) return true;
  // The fields must come first: copyFieldsFrom calls clear(), which would wipe the code page and
  // the changes that copySettingsFrom brings.
  copyFieldsFrom(other);
  copySettingsFrom(other);
  return true;
}

void MimeHeader::takeFrom(MimeHeader& other) {
  // The other header is left without fields but keeps its settings and its changes.
  m_fields = std::exchange(other.m_fields, {});
  copySettingsFrom(other);
}

void MimeHeader::copySettingsFrom(const MimeHeader& other) {
  m_codePage = other.m_codePage;
  m_allowHeaderFolding = other.m_allowHeaderFolding;
  // Only these two members of m_control are copied. m_charset and m_contentType, which
  // addLoadedField uses when it reads Content-Type, stay those of this object.
  m_control.m_plainValues = other.m_control.m_plainValues;
  m_control.m_emailHeader = other.m_control.m_emailHeader;
  m_changes = other.m_changes;
}

void MimeHeader::copyFieldsFrom(const MimeHeader& other) {
  if (this == &other) return;
  clear();
  m_fields.reserve(other.m_fields.size());
  for (const auto& field : other.m_fields) {
    if (MimeField* copy = field->clone()) m_fields.emplace_back(copy);
  }
}

// Incoming fields of a name take the place of the first own field of that name; names that are new
// follow at the end. Own fields A1 B A2 and incoming A3 A4 C give A3 A4 B C.
void MimeHeader::replaceFieldsFrom(const MimeHeader& other) {
  if (this == &other) return;
  const auto keyOf = [](const MimeField& field) {
    std::string name(field.m_mfName.view());
    std::ranges::transform(name, name.begin(), asciiLower);
    return name;
  };
  TextMap<std::vector<MimeField*>> comers;
  for (const auto& field : other.m_fields) comers[keyOf(*field)].push_back(field.get());
  Fields fields;
  const auto take = [&](std::vector<MimeField*>& wanted) {
    // exchange empties the list of the name, so its fields are cloned once. Later own fields of
    // that name find an empty list and drop out, and the last loop adds nothing for names that had
    // their turn.
    for (const MimeField* field : std::exchange(wanted, {})) {
      if (MimeField* copy = field->clone()) fields.emplace_back(copy);
    }
  };
  for (auto& field : m_fields) {
    const auto found = comers.find(keyOf(*field));
    if (found == comers.end()) {
      fields.push_back(std::move(field));
    } else {
      take(found->second);
    }
  }
  for (const auto& field : other.m_fields) take(comers[keyOf(*field)]);
  m_fields = std::move(fields);
  m_changes.note("content-type");
}

// ---- Writing ----

namespace {

uint32_t headerCodePage(uint32_t asked, uint32_t loaded) {
  // A page asked for goes before that of the loaded text: 0 and 1252 give 1252, 0 and 0 give
  // UTF-8. UTF-7 is replaced from either source.
  const uint32_t codePage = asked ? asked : loaded;
  return codePage == 0 || codePage == CodePage::utf7 ? uint32_t(CodePage::utf8) : codePage;
}

}  // namespace

void MimeHeader::getMimeHeader(StringBuffer& out, const Form& form, LogBase& log) const {
  static constexpr std::string_view kMeasures[] = {"Content-Length", "Content-MD5"};
  const uint32_t codePage = headerCodePage(form.codePage, m_codePage);
  const uint32_t start = out.getSize();
  bool wroteContentFields = false;
  for (const auto& field : m_fields) {
    const std::string_view name = field->name().view();
    if (form.leavesOut && form.leavesOut(name)) continue;
    if (form.contentFieldsOnly && !isContentField(*field)) continue;
    // A length or checksum that came with the old content would be wrong for the new one. One that
    // doesn't count as received is still written.
    if (form.isContentNew && field->isReceived() && isAmong(*field, kMeasures)) continue;
    if (form.content && beginsNoCase(name, "content-")) {
      // The content's own fields go in as one block at the first field with this prefix, and the
      // other fields with it are dropped. Without such a field the block follows at the end.
      if (!std::exchange(wroteContentFields, true)) form.content->appendContentFields(form.encoding, out);
      continue;
    }
    field->appendMfEncoded(out, codePage, m_control, log);
    out.appendCRLF();
  }
  if (form.content && !wroteContentFields) form.content->appendContentFields(form.encoding, out);
  // The lines above end in CR LF, and the last of these goes here. If nothing was written, the cut
  // would eat into what out held before.
  if (out.getSize() > start) out.shorten(2);
}

void MimeHeader::writeHttpField(MimeField& field, uint32_t codePage, StringBuffer& out, LogBase& log) const {
  // The method is const but the field isn't: the flag stays cleared on it after the writing, and
  // nothing here sets it again.
  if (!m_allowHeaderFolding) field.m_allowFolding = false;
  field.appendMfEncoded(out, headerCodePage(codePage, m_codePage), m_control, log);
  out.appendCRLF();
  if (!log.m_verboseLogging) return;
  const std::string name(field.m_mfName.view());
  log.LogData("headerField", (name + ": " + maskSecretValue(name, field.value().view())).c_str());
}

void MimeHeader::writeFirstOfEach(Names names, uint32_t codePage, StringBuffer& out, LogBase& log) const {
  for (const std::string_view name : names) {
    if (MimeField* field = findField(name)) writeHttpField(*field, codePage, out, log);
  }
}

void MimeHeader::getMimeHeaderHttp1(StringBuffer& out, uint32_t codePage, bool acceptGzip, bool sendContentType,
                                    const char* lines, LogBase& log) const {
  static constexpr std::string_view kFirst[] = {"User-Agent", "Accept", "Accept-Language", "Accept-Encoding"};
  static constexpr std::string_view kThen[] = {"Connection", "Upgrade-Insecure-Requests", "DNT"};
  static constexpr std::string_view kReferer[] = {"Referer"};
  static constexpr std::string_view kWrittenElsewhere[] = {"Content-Length", "Transfer-Encoding", "Expect"};
  writeFirstOfEach(kFirst, codePage, out, log);
  // acceptGzip counts only when the header has no Accept-Encoding of its own, as that was written
  // just before.
  if (!hasField("Accept-Encoding")) out.append(acceptGzip ? "Accept-Encoding: gzip\r\n" : "Accept-Encoding: \r\n");
  writeFirstOfEach(kReferer, codePage, out, log);
  out.append(lines);
  writeFirstOfEach(kThen, codePage, out, log);
  for (const auto& field : m_fields) {
    // A name added to one of the lists written above must be tested here too, or its field is sent
    // twice.
    if (isAmong(*field, kFirst) || isAmong(*field, kThen) || isAmong(*field, kReferer) ||
        isAmong(*field, kWrittenElsewhere) || (!sendContentType && field->nameEquals("Content-Type"))) {
      continue;
    }
    writeHttpField(*field, codePage, out, log);
  }
}

void MimeHeader::getMimeHeaderHttp2(StringBuffer& out, uint32_t codePage, const HttpSkip& skip, LogBase& log) const {
  static constexpr std::string_view kFirst[] = {
      "User-Agent", "Accept", "Accept-Language", "Accept-Encoding", "Connection", "Upgrade-Insecure-Requests", "DNT"};
  writeFirstOfEach(kFirst, codePage, out, log);
  for (const auto& field : m_fields) {
    const auto is = [&field](std::string_view name) { return field->nameEquals(name); };
    if (isAmong(*field, kFirst) || (skip.contentType && is("Content-Type")) ||
        (skip.contentLength && is("Content-Length")) || (skip.expect && is("Expect")) ||
        (skip.transferEncoding && is("Transfer-Encoding")) || (skip.contentEncoding && is("Content-Encoding")) ||
        (skip.contentTransferEncoding && is("Content-Transfer-Encoding")) ||
        (field->value().isEmpty() && is("Content-Disposition"))) {
      continue;
    }
    writeHttpField(*field, codePage, out, log);
  }
}

void MimeHeader::getMimeHeaderHttp3(StringBuffer& out, uint32_t codePage, const char* cookieLine,
                                    const char* contentTypeLine, const char* contentLengthLine, LogBase& log) const {
  static constexpr std::string_view kFirst[] = {"User-Agent", "Accept", "Accept-Language", "Accept-Encoding",
                                                "Referer"};
  static constexpr std::string_view kThen[] = {"Cookie", "DNT", "Connection", "Upgrade-Insecure-Requests"};
  static constexpr std::string_view kWrittenElsewhere[] = {"Content-Type", "Content-Length", "Transfer-Encoding"};
  writeFirstOfEach(kFirst, codePage, out, log);
  // The order isn't that of the parameters: type, length, then cookies. The loop leaves out
  // Content-Type and Content-Length fields even when their lines are null.
  out.append3(contentTypeLine, contentLengthLine, cookieLine);
  writeFirstOfEach(kThen, codePage, out, log);
  for (const auto& field : m_fields) {
    if (isAmong(*field, kFirst) || isAmong(*field, kThen) || isAmong(*field, kWrittenElsewhere)) {
      continue;
    }
    writeHttpField(*field, codePage, out, log);
  }
}

uint32_t MimeHeader::getSizeEstimate() const {
  uint32_t size = 0;
  for (const auto& field : m_fields) size += field->getEmitSizeEstimate();
  return size;
}

bool MimeHeader::mimeHeaderToXml(TreeNode& parent, uint32_t codePage, const ExtPtrArray* bcc, LogBase& log) const {
  TreeNode* const header = parent.appendNewChild("header");
  if (!header) return false;
  for (const auto& field : m_fields) {
    if (bcc && field->nameEquals("bcc")) continue;  // the list says who they are now
    field->mimeFieldToXml(*header, headerCodePage(codePage, m_codePage), m_control, log);
  }
  // An empty list is not the same as null: the Bcc fields were skipped above, and no element takes
  // their place.
  if (!bcc || bcc->getSize() == 0) return true;
  TreeNode* const list = header->appendNewChild("bcc");
  for (int i = 0; list && i < bcc->getSize(); ++i) {
    if (const auto* mailbox = static_cast<const _qxEmailAddress*>(bcc->elementAt(i))) mailbox->toXml(*list);
  }
  return true;
}

}  // namespace tolvane

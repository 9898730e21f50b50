// Reports on what became of a message: whether it was delivered, or read.
#include <algorithm>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "mail/message/email2.h"
#include "mail/mime/line_ends.h"

namespace tolvane {

// The text of the part that is for programs. The number tells the log who asked.
bool Email2::getStatusText(char asker, std::string_view& out, LogBase& log) const {
  // The types are tried in this order and the first part found decides. If its body is empty, the
  // search ends with a refusal, even when a part of a later type has text.
  for (const char* type : {"message/delivery-status", "message/global-delivery-status",
                           "message/disposition-notification", "message/feedback-report"}) {
    const Email2* const part = findPartByContentType(type);
    if (!part) continue;
    out = part->getEffectiveBodyData();
    return !out.empty() || refuse("Delivery-status information is empty", log);
  }
  std::string error = "No message/delivery-status MIME part found (";
  return refuse((error + asker + ")").c_str(), log);
}

bool Email2::getDeliveryStatusContent(XString& out, LogBase& log) const {
  out.clear();
  std::string_view text;
  return getStatusText('3', text, log) && out.appendAnsiN(text.data(), text.size());
}

// The fields of the message and of all recipients, as one header. Who was not reached may come first.
bool Email2::readStatusFields(char asker, bool failedFirst, MimeHeader& fields, LogBase& log) const {
  std::string_view text;
  if (!getStatusText(asker, text, log)) return false;
  std::string group, failed, others;
  bool hasFailed = false;
  // A group is the run of lines between two blank lines. It goes to `failed` or `others` as a
  // whole, and both keep the order in which the groups came.
  const auto endGroup = [&] {
    (hasFailed ? failed : others) += group;
    group.clear();
    hasFailed = false;
  };
  const std::string_view action = "Action:";
  // Blank lines are dropped, because one in the joined text would end the header there. With
  // `failedFirst`, the groups "message, A delivered, B failed" become "B, message, A"; without it
  // nothing is marked and the order stays.
  for (LineReader lines(text); lines.next();) {
    if (trimmedView(lines.line).empty()) {
      endGroup();
      continue;
    }
    group.append(lines.line).append("\r\n");
    hasFailed = hasFailed || (failedFirst && beginsNoCase(lines.line, action) &&
                              sameNoCase(trimmedView(lines.line.substr(action.size())), "failed"));
  }
  // The last group needn't have a blank line behind it, and would be lost without this call.
  endGroup();
  fields.m_control.m_emailHeader = true;
  fields.loadMimeHeaderText(failed + others, log);
  return true;
}

// False means either that no status could be read or that the field is missing or empty; `out` is
// empty in both cases.
bool Email2::getDeliveryStatusInfo(const char* field, StringBuffer& out, LogBase& log, bool failedFirst) const {
  out.clear();
  MimeHeader fields;
  if (!readStatusFields('1', failedFirst, fields, log)) return false;
  fields.getFieldValue(field, out);
  return !out.isEmpty();
}

// Addresses are added to what `out` already holds. A report without such a field still succeeds
// and adds nothing.
bool Email2::getDsnFinalRecipients(ExtPtrArraySb& out, LogBase& log) const {
  MimeHeader fields;
  if (!readStatusFields('2', false, fields, log)) return false;
  for (int i = 0; i < fields.getNumFields(); ++i) {
    const MimeField& field = *fields.fieldAt(i);
    if (!field.nameEquals("Final-Recipient")) continue;
    std::string_view address = field.value().view();
    for (const std::string_view type : {"rfc822;", "utf-8;"}) {
      if (beginsNoCase(address, type)) address.remove_prefix(type.size());
    }
    out.appendString(std::string(trimmedView(address)).c_str());
  }
  return true;
}

bool Email2::isReportPart() const {
  return !isMessage() && (typeBeginsWith("message/") || typeBeginsWith("text/rfc822-headers"));
}

// The pointers belong to the tree of this message and are good only as long as its parts are.
std::vector<Email2*> Email2::getReports(bool countsAll) const {
  std::vector<Email2*> list;
  collectReports(countsAll, list);
  return list;
}

// Mixed parts and reports show their own only.
void Email2::collectReports(bool countsAll, std::vector<Email2*>& list) const {
  std::vector<Email2*> own;
  const bool isFlat = isMultipartMixed() || isMultipartReport();
  if (isReportPart()) {
    own.push_back(const_cast<Email2*>(this));
  } else {
    for (const Part& part : *m_parts) {
      if (!isFlat) {
        part->collectReports(countsAll, list);
      } else if (part->isReportPart()) {
        own.push_back(part.get());
      }
    }
  }
  // Without `countsAll`, as many of the own reports are skipped as the list already holds. With
  // one in the list and three here, the last two are added, which makes three; with `countsAll` it
  // would be four.
  const size_t known = countsAll ? 0 : std::min(list.size(), own.size());
  list.insert(list.end(), own.begin() + ptrdiff_t(known), own.end());
}

}  // namespace tolvane

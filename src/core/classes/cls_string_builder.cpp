#include "core/classes/cls_string_builder.h"

#include <new>
#include <utility>

#include "core/string/fields.h"
#include "core/string/finder.h"
#include "core/string/number_text.h"
#include "text/letters.h"

namespace tolvane {

ClsStringBuilder* ClsStringBuilder::createNew() {
  auto* const builder = new (std::nothrow) ClsStringBuilder;
  if (builder) builder->m_text.setSecureX(true);
  return builder;
}

// Whether a text is a secret shows only at SecureClear, when the blocks that it has outgrown are long gone. So these are
// wiped, as long as the text is no longer than any secret: large blocks are mostly moved without a copy.
void ClsStringBuilder::noteSize() {
  constexpr uint32_t kLongestSecret = 1 << 20;
  const uint32_t size = m_text.getSizeUtf8();
  const bool wipes = size <= kLongestSecret;
  if (m_text.isSecureX() != wipes) m_text.setSecureX(wipes);
  m_heapBytes.store(size, std::memory_order_relaxed);
}

template <class Change>
auto ClsStringBuilder::change(Change change) {
  const CritSecExitor lock(this);
  m_countedBytes = m_countedUnits = 0;
  const auto result = change(wholeText());
  noteSize();
  return result;
}

template <class Add>
bool ClsStringBuilder::add(Add add) {
  const CritSecExitor lock(this);
  const bool ok = add(m_text);
  noteSize();
  return ok;
}

XString& ClsStringBuilder::wholeText() {
  if (m_cutBytes) m_text.getUtf8Sb_rw().removeRange(0, std::exchange(m_cutBytes, 0));
  return m_text;
}

void ClsStringBuilder::cutFront(size_t numBytes) {
  const bool counted = m_countedBytes >= numBytes;
  m_countedUnits = counted ? m_countedUnits - countUtf16Units(rest().substr(0, numBytes)) : 0;
  m_countedBytes = counted ? m_countedBytes - static_cast<uint32_t>(numBytes) : 0;
  m_cutBytes += static_cast<uint32_t>(numBytes);
  if (m_cutBytes >= rest().size()) wholeText();
  noteSize();
}

bool ClsStringBuilder::edit(void (XString::*operation)()) {
  return change([&](XString& text) {
    (text.*operation)();
    return true;
  });
}

int64_t ClsStringBuilder::get_IntValue() {
  const CritSecExitor lock(this);
  return wholePartOf(wholeText().getUtf8());
}

void ClsStringBuilder::put_IntValue(int64_t value) {
  change([&](XString& text) {
    text.clear();
    return text.appendInt64(value);
  });
}

bool ClsStringBuilder::get_IsBase64() {
  const CritSecExitor lock(this);
  return wholeText().getUtf8Sb().isBase64Text();
}

int32_t ClsStringBuilder::get_Length() {
  const CritSecExitor lock(this);
  const std::string_view text = rest();
  if (m_countedBytes > text.size()) m_countedBytes = m_countedUnits = 0;
  m_countedUnits += countUtf16Units(text.substr(m_countedBytes));
  m_countedBytes = static_cast<uint32_t>(text.size());
  return static_cast<int32_t>(m_countedUnits);
}

bool ClsStringBuilder::Append(const XString& value) { return appendUtf8(value.view()); }

bool ClsStringBuilder::appendUtf8(std::string_view value) {
  return add([&](XString& text) { return text.appendUtf8N(value.data(), value.size()); });
}

bool ClsStringBuilder::AppendInt(int64_t value) { return AppendInt64(value); }

bool ClsStringBuilder::AppendInt64(int64_t value) {
  return add([&](XString& text) { return text.appendInt64(value); });
}

bool ClsStringBuilder::AppendLine(const XString& value, bool crlf) {
  return add([&](XString& text) { return text.appendX(value) && text.appendUsAscii(crlf ? "\r\n" : "\n"); });
}

bool ClsStringBuilder::AppendSb(ClsStringBuilder* other) {
  XString text;
  return other->GetAsString(text) && Append(text);
}

bool ClsStringBuilder::Prepend(const XString& value) {
  return change([&](XString& text) { return text.prependUtf8(value.getUtf8()); });
}

bool ClsStringBuilder::setUtf8(std::string_view value) {
  return change([&](XString& text) {
    const bool wastesMemory = value.size() < text.getUtf8Sb_rw().getAllocatedSize() / 4;
    if (wastesMemory) text.clear();
    return text.setFromUtf8N(value.data(), value.size());
  });
}

void ClsStringBuilder::Clear() { edit(&XString::clear); }
void ClsStringBuilder::SecureClear() { edit(&XString::secureClear); }

bool ClsStringBuilder::GetAsString(XString& out) {
  const CritSecExitor lock(this);
  return out.copyFromX(wholeText());
}

bool ClsStringBuilder::Contains(const XString& part, bool caseSensitive) {
  const CritSecExitor lock(this);
  return caseSensitive ? wholeText().containsSubstringUtf8(part.getUtf8())
                       : wholeText().containsSubstringNoCaseUtf8(part.getUtf8());
}

bool ClsStringBuilder::ContainsWord(const XString& word, bool caseSensitive) {
  const CritSecExitor lock(this);
  return wholeText().containsWholeWordCp(word, caseSensitive, 1252);
}

bool ClsStringBuilder::ContentsEqual(const XString& text, bool caseSensitive) {
  const CritSecExitor lock(this);
  return caseSensitive ? wholeText().equalsX(text) : wholeText().equalsIgnoreCaseX(text);
}

bool ClsStringBuilder::ContentsEqualSb(ClsStringBuilder* other, bool caseSensitive) {
  XString text;
  return other->GetAsString(text) && ContentsEqual(text, caseSensitive);
}

bool ClsStringBuilder::StartsWith(const XString& part, bool caseSensitive) {
  const CritSecExitor lock(this);
  return wholeText().beginsWithUtf8(part.getUtf8(), !caseSensitive);
}

bool ClsStringBuilder::EndsWith(const XString& part, bool caseSensitive) {
  const CritSecExitor lock(this);
  return wholeText().endsWithUtf8(part.getUtf8(), !caseSensitive);
}

bool ClsStringBuilder::GetBetween(const XString& beginMark, const XString& endMark, XString& out) {
  const CritSecExitor lock(this);
  return wholeText().getUtf8Sb().getBetween(beginMark.getUtf8(), endMark.getUtf8(), out.getUtf8Sb_rw());
}

bool ClsStringBuilder::GetAfterBetween(const XString& searchAfter, const XString& beginMark, const XString& endMark,
                                       XString& out) {
  const CritSecExitor lock(this);
  return wholeText().extractBetween(searchAfter.getUtf8(), beginMark.getUtf8(), endMark.getUtf8(), out);
}

bool ClsStringBuilder::GetNth(int32_t index, const XString& delimiter, bool exceptDoubleQuoted, bool exceptEscaped,
                              XString& out) {
  const CritSecExitor lock(this);
  return FieldsBetween{firstCharacter(delimiter.view()), exceptDoubleQuoted, exceptEscaped}.get(
      wholeText().getUtf8Sb(), static_cast<uint32_t>(index), out.getUtf8Sb_rw());
}

bool ClsStringBuilder::LastNLines(int32_t numLines, bool crlf, XString& out) {
  if (numLines < 1) return true;
  {
    const CritSecExitor lock(this);
    const std::string_view text = wholeText().view();
    size_t start = text.size();
    for (; start > 0; --start) {
      if (text[start - 1] == '\n' && numLines-- == 1) break;
    }
    if (!out.setFromUtf8N(text.data() + start, text.size() - start)) return false;
  }
  crlf ? out.toCRLF() : out.toLF();
  return true;
}

bool ClsStringBuilder::GetAfterFinal(const XString& marker, bool remove, XString& out) {
  return change([&](XString& text) {
    text.getUtf8Sb_rw().splitAtLastSubstr(marker.getUtf8(), remove, out.getUtf8Sb_rw());
    return true;
  });
}

static size_t findMarker(std::string_view text, const XString& marker) {
  return marker.isEmpty() ? std::string_view::npos : findText(text, marker.view());
}

bool ClsStringBuilder::GetBefore(const XString& marker, bool remove, XString& out) {
  const CritSecExitor lock(this);
  const std::string_view text = rest();
  const size_t at = findMarker(text, marker);
  out.getUtf8Sb_rw().append(text.substr(0, at));
  if (remove) at == std::string_view::npos ? Clear() : cutFront(at + marker.getSizeUtf8());
  return true;
}

bool ClsStringBuilder::RemoveAfterFinal(const XString& marker) {
  return change([&](XString& text) {
    const size_t at = text.view().rfind(marker.view());
    if (marker.isEmpty() || at == std::string_view::npos) return false;
    text.getUtf8Sb_rw().truncateTo(static_cast<uint32_t>(at));
    return true;
  });
}

bool ClsStringBuilder::RemoveBefore(const XString& marker) {
  const CritSecExitor lock(this);
  const size_t at = findMarker(rest(), marker);
  if (at == std::string_view::npos) return false;
  cutFront(at + marker.getSizeUtf8());
  return true;
}

int32_t ClsStringBuilder::Replace(const XString& value, const XString& replacement) {
  return change([&](XString& text) {
    return static_cast<int32_t>(text.replaceAllOccurancesUtf8(value.getUtf8(), replacement.getUtf8()));
  });
}

int32_t ClsStringBuilder::ReplaceI(const XString& value, int64_t replacement) {
  XString number;
  number.appendInt64(replacement);
  return Replace(value, number);
}

int32_t ClsStringBuilder::ReplaceWord(const XString& word, const XString& replacement) {
  return change([&](XString& text) { return static_cast<int32_t>(text.replaceWholeWordCp(word, replacement, 1252)); });
}

bool ClsStringBuilder::ReplaceFirst(const XString& value, const XString& replacement) {
  return change([&](XString& text) { return text.replaceFirstOccuranceUtf8(value.getUtf8(), replacement.getUtf8()); });
}

bool ClsStringBuilder::ReplaceAfterFinal(const XString& marker, const XString& replacement) {
  if (marker.isEmpty()) return false;
  return change(
      [&](XString& text) { return text.replaceAfterLastSubstrUtf8(marker.getUtf8(), replacement.getUtf8()); });
}

bool ClsStringBuilder::ReplaceAllBetween(const XString& beginMark, const XString& endMark, const XString& replacement,
                                         bool replaceMarks) {
  return change([&](XString& text) {
    return text.replaceBetweenUtf8(beginMark.getUtf8(), endMark.getUtf8(), replacement.getUtf8(), replaceMarks);
  });
}

int32_t ClsStringBuilder::ReplaceBetween(const XString& beginMark, const XString& endMark, const XString& value,
                                         const XString& replacement) {
  return change([&](XString& text) {
    return static_cast<int32_t>(
        text.replaceInSectionsUtf8(beginMark.getUtf8(), endMark.getUtf8(), value.getUtf8(), replacement.getUtf8()));
  });
}

bool ClsStringBuilder::SetNth(int32_t index, const XString& value, const XString& delimiter, bool exceptDoubleQuoted,
                              bool exceptEscaped) {
  return change([&](XString& text) {
    return FieldsBetween{firstCharacter(delimiter.view()), exceptDoubleQuoted, exceptEscaped}.set(
        text.getUtf8Sb_rw(), static_cast<uint32_t>(index), value.getUtf8Sb());
  });
}

bool ClsStringBuilder::EntityDecode() { return edit(&XString::entityDecode); }
bool ClsStringBuilder::ToCRLF() { return edit(&XString::toCRLF); }
bool ClsStringBuilder::ToLF() { return edit(&XString::toLF); }
bool ClsStringBuilder::ToLowercase() { return edit(&XString::toLowerCase); }
bool ClsStringBuilder::ToUppercase() { return edit(&XString::toUpperCase); }
bool ClsStringBuilder::Trim() { return edit(&XString::trim2); }
bool ClsStringBuilder::TrimInsideSpaces() { return edit(&XString::collapseWhitespace); }

bool ClsStringBuilder::LoadFile(const XString& path, const XString& charset) {
  LogNull log;
  XString loaded;
  const bool ok = loaded.loadTextFile(path.getUtf8(), charset.getUtf8(), &log);
  return change([&](XString& text) { return text.takeUtf8Sb(loaded.getUtf8Sb_rw()); }) && ok;
}

bool ClsStringBuilder::WriteFile(const XString& path, const XString& charset, bool emitBom) {
  const CritSecExitor lock(this);
  return wholeText().saveToFile(path.getUtf8(), charset.getUtf8(), emitBom);
}

bool ClsStringBuilder::WriteFileIfModified(const XString& path, const XString& charset, bool emitBom) {
  const CritSecExitor lock(this);
  return wholeText().saveToFileIfChanged(path.getUtf8(), charset.getUtf8(), emitBom);
}

}  // namespace tolvane

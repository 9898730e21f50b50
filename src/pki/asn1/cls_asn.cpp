/*
 * Lets a caller build, read, change, load and write a tree of ASN.1 values through objects that
 * stand on one node of it. The node in m_node is counted by reference and can be shared with its
 * parent and with other objects, so a change made through one is seen by the others. An object
 * without a node is empty: appending and setting give it one first, readers such as get_IntValue()
 * answer with a default, and encode() refuses it. Loading replaces the node, and a failure leaves
 * the object empty. Writing goes through encode(), and the XML is made by reading that DER again.
 */
#include "pki/asn1/cls_asn.h"

#include <algorithm>
#include <new>

#include "core/classes/cls_bin_data.h"
#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "core/string/text_view.h"
#include "crypto/secret.h"
#include "pki/asn1/asn_item.h"
#include "pki/asn1/der_reader.h"
#include "text/cls_encode.h"
#include "xml/cls_xml.h"

namespace tolvane {

namespace {

constexpr std::pair<std::string_view, AsnTag> kStringTypes[] = {
    {"ia5", AsnTag::Ia5String}, {"printable", AsnTag::PrintableString}, {"utf8", AsnTag::Utf8String},
    {"t61", AsnTag::T61String}, {"visible", AsnTag::VisibleString},     {"numeric", AsnTag::NumericString},
    {"bmp", AsnTag::BmpString}, {"universal", AsnTag::UniversalString}};

Asn1* unusable(const char* tag, const char* value, LogBase& log) {
  log.LogError("No ASN.1 value can be made of this.");
  log.LogData(tag, value);
  return nullptr;
}

bool noSubItem(int32_t index, LogBase& log) {
  return refuse("There is no sub-item with this index.", "index", index, log);
}
Asn1* negativeTag(int32_t tag, LogBase& log) { return unusable("tag", std::to_string(tag).c_str(), log); }
// These two give the makers the form create(log) that append() calls.
Asn1* newSequence(LogBase&) { return Asn1::newSequence(); }
Asn1* newSet(LogBase&) { return Asn1::newSet(); }

}  // namespace

ClsAsn* ClsAsn::createNew() { return new (std::nothrow) ClsAsn; }

// A null node gives null, so a failed append() or a missing part passes straight through to the
// caller. The new object shares the node instead of copying it.
ClsAsn* ClsAsn::createOn(Ref<Asn1> node) {
  ClsAsn* const created = node ? createNew() : nullptr;
  if (created) created->m_node = std::move(node);
  return created;
}

void ClsAsn::releaseResources() {
  const CritSecExitor lock(this);
  m_node = {};
}

// Properties.

bool ClsAsn::get_BoolValue() {
  const CritSecExitor lock(this);
  return m_node && m_node->getBoolValue();
}

void ClsAsn::put_BoolValue(bool value) {
  const CritSecExitor lock(this);
  // The node is tested again below, because making it can fail.
  if (!m_node) setNode(Asn1::createNewObject());
  if (m_node) m_node->setBoolValue(value);
}

int64_t ClsAsn::get_IntValue() {
  const CritSecExitor lock(this);
  return m_node ? m_node->getSignedValue() : 0;
}

void ClsAsn::put_IntValue(int64_t value) {
  const CritSecExitor lock(this);
  if (!m_node) setNode(Asn1::createNewObject());
  if (m_node) m_node->setIntValue(value);
}

void ClsAsn::get_ContentStr(XString& out) {
  const CritSecExitor lock(this);
  out.clear();
  if (!m_node) return;
  if (m_node->isOid()) {
    m_node->getOidStr(out.getUtf8Sb_rw());
  } else {
    m_node->getContentText(out);
  }
}

void ClsAsn::put_ContentStr(const XString& text) {
  const CritSecExitor lock(this);
  LogNull log;
  // What the text means depends on the node: an empty object becomes a UTF-8 string, an OID takes
  // the text as its number, and other types convert it by their tag. If that conversion fails, the
  // content stays as it was.
  if (!m_node) {
    setNode(Asn1::newText(AsnTag::Utf8String, text.getUtf8(), log));
  } else if (m_node->isOid()) {
    m_node->setOid(text.getUtf8());
  } else if (DataBuffer content; Asn1::textToContent(AsnTag(m_node->getTag()), text.getUtf8(), content, log)) {
    m_node->setAsnContent(content.getData(), content.getSize());
  }
}

bool ClsAsn::get_Constructed() {
  const CritSecExitor lock(this);
  return m_node && !m_node->isPrimitive();
}

int32_t ClsAsn::get_NumSubItems() {
  const CritSecExitor lock(this);
  return m_node ? m_node->numAsnParts() : 0;
}

void ClsAsn::get_Tag(XString& out) {
  const CritSecExitor lock(this);
  // Reading this property turns an empty object into an empty sequence, which encode() no longer
  // refuses as empty. get_TagValue() leaves the object empty and gives 0.
  if (!m_node) setNode(Asn1::newSequence());
  out.setFromUtf8(m_node ? asnTagName(m_node->getTag()) : "empty");
}

int32_t ClsAsn::get_TagValue() {
  const CritSecExitor lock(this);
  return m_node ? int32_t(m_node->getTag()) : 0;
}

// Appending.

// A whole method: create(log) makes the new part or fails with null.
template <class Create>
Ref<Asn1> ClsAsn::append(const char* method, Create create) {
  MethodFrame frame(*this, method);
  frame.quiet();
  // Done before create runs, so an empty object is left as an empty sequence even if the new part
  // cannot be made.
  if (!m_node) setNode(Asn1::newSequence());
  auto part = Ref<Asn1>::adopt(create(frame.log));
  if (!m_node || !part) return {};
  // Two references are needed, one for the parent and one for the caller. If AppendPart() accepts
  // the part, forParent gives up its reference without lowering the count, as the parent has it
  // now; if not, the destructor of forParent takes it back.
  if (Ref<Asn1> forParent = part; m_node->AppendPart(forParent.get())) {
    forParent.release();
    return part;
  }
  frame.log.LogError("A primitive value has no sub-items.");
  return {};
}

// An empty text stands for no bytes, but any other has to give some.
static bool decodeContent(const XString& encoded, const XString& encoding, DataBuffer& out, LogBase& log) {
  // A decoder that reports success but gave nothing is believed only if the text is blank.
  return _clsEncode(encoding).decodeBinary(encoded, out, false, log) &&
         (!out.isEmpty() || trimmedView(encoded.view()).empty());
}

template <class Create>
bool ClsAsn::appendDecoded(const char* method, const XString& encoded, const XString& encoding, Create create) {
  // The decoding runs inside append(), so its messages go to the log of the same call.
  return bool(append(method, [&](LogBase& log) -> Asn1* {
    SecretBytes bytes;
    if (!decodeContent(encoded, encoding, bytes, log)) return unusable("encoding", encoding.getUtf8(), log);
    return create(bytes, log);
  }));
}

bool ClsAsn::AppendBigInt(const XString& encoded, const XString& encoding) {
  return appendDecoded("AppendBigInt", encoded, encoding, [](const DataBuffer& bytes, LogBase& log) {
    // Has to come first, since size() - 1 below would wrap for no bytes.
    if (bytes.isEmpty()) return unusable("numBytes", "0", log);
    // Numbers of a fixed length, such as those of a signature, may begin with zeros, which DER does not allow.
    const std::string_view all = bytes.view();
    // One byte has to stay: 00 00 7F becomes 7F, but in 00 00 the search finds nothing, so the
    // minimum picks index 1 and leaves 00.
    const std::string_view number = all.substr(std::min(all.find_first_not_of('\0'), all.size() - 1));
    return Asn1::newUnsignedInteger(number.data(), number.size());
  });
}

bool ClsAsn::AppendBits(const XString& encoded, const XString& encoding) {
  return appendDecoded("AppendBits", encoded, encoding, [](const DataBuffer& bytes, LogBase&) {
    return Asn1::newBitString(bytes.getData(), bytes.getSize());
  });
}

bool ClsAsn::AppendOctets(const XString& encoded, const XString& encoding) {
  return appendDecoded("AppendOctets", encoded, encoding, [](const DataBuffer& bytes, LogBase&) {
    return Asn1::newOctetString(bytes.getData(), bytes.getSize());
  });
}

bool ClsAsn::AppendContextPrimitive(int32_t tag, const XString& encoded, const XString& encoding) {
  return appendDecoded("AppendContextPrimitive", encoded, encoding, [&](const DataBuffer& bytes, LogBase& log) {
    // Tested before the cast, which would turn -1 into tag 4294967295.
    return tag < 0 ? negativeTag(tag, log) : Asn1::newContextPrimitive(uint32_t(tag), bytes.getData(), bytes.getSize());
  });
}

bool ClsAsn::AppendContextConstructed(int32_t tag) {
  return bool(append("AppendContextConstructed", [&](LogBase& log) {
    return tag < 0 ? negativeTag(tag, log) : Asn1::newContextConstructed(uint32_t(tag));
  }));
}

bool ClsAsn::AppendBool(bool value) {
  return bool(append("AppendBool", [&](LogBase&) { return Asn1::newBoolean(value); }));
}

bool ClsAsn::AppendInt(int64_t value) {
  return bool(append("AppendInt", [&](LogBase&) { return Asn1::newInteger(value); }));
}

bool ClsAsn::AppendNull() {
  return bool(append("AppendNull", [](LogBase&) { return Asn1::newNull(); }));
}

bool ClsAsn::AppendOid(const XString& oid) {
  return bool(append("AppendOid", [&](LogBase& log) {
    Asn1* const node = Asn1::newOid(oid.getUtf8());
    return node ? node : unusable("oid", oid.getUtf8(), log);
  }));
}

bool ClsAsn::AppendString(const XString& type, const XString& text) {
  return bool(append("AppendString", [&](LogBase& log) {
    for (const auto& [name, tag] : kStringTypes) {
      if (sameNoCase(trimmedView(type.view()), name)) return Asn1::newText(tag, text.getUtf8(), log);
    }
    return unusable("stringType", type.getUtf8(), log);
  }));
}

// YYMMDDhhmm, the seconds or nothing, and "Z" or an offset such as +0130.
static bool isUtcTime(std::string_view text) {
  constexpr int kLimits[][2] = {{0, 99}, {1, 12}, {1, 31}, {0, 23}, {0, 59}, {0, 59}};
  const auto takePair = [&text](int least, int most) {
    if (text.size() < 2 || !isAsciiDigit(text[0]) || !isAsciiDigit(text[1])) return false;
    const int value = (text[0] - '0') * 10 + text[1] - '0';
    text.remove_prefix(2);
    return value >= least && value <= most;
  };
  for (const auto& [least, most] : kLimits) {
    // Compares addresses, which works because the loop binds by reference; with a copy of the row
    // it would not. The 5 is the row of the seconds and must move with it.
    const bool isSeconds = &least == &kLimits[5][0];
    // 9912312359Z leaves the loop here with Z still to be read. An empty rest goes on and fails in
    // takePair(), because the zone is required.
    if (isSeconds && !text.empty() && !isAsciiDigit(text[0])) break;
    if (!takePair(least, most)) return false;
  }
  if (text == "Z") return true;
  const bool hasOffset = text.starts_with('+') || text.starts_with('-');
  // Takes off 1 character or 0, as the bool converts. For 991231235959+0130 the pairs 01 and 30
  // remain, lie within 23 and 59, and leave nothing over.
  text.remove_prefix(hasOffset);
  return hasOffset && takePair(0, 23) && takePair(0, 59) && text.empty();
}

bool ClsAsn::AppendTime(const XString& format, const XString& time) {
  return bool(append("AppendTime", [&](LogBase& log) -> Asn1* {
    const StringBuffer type(trimmedView(format.view())), value(trimmedView(time.view()));
    log.LogDataSb("type", type);
    log.LogDataSb("value", value);
    if (type.equalsIgnoreCase("generalized")) {
      log.LogError("GeneralizedTime not yet supported.");
      return nullptr;
    }
    // A blank time means the present, so it must be caught before isUtcTime(), which would refuse
    // it.
    if (value.isEmpty() || value.equalsIgnoreCase("now")) return Asn1::newUtcTimeNow();
    if (isUtcTime(value.view())) return Asn1::newUtcTime(value.getString());
    log.LogError("This is no time such as 991231235959Z.");
    return nullptr;
  }));
}

bool ClsAsn::moveTo(Ref<Asn1> node) {
  // After a failed append the object stays where it was. Otherwise it lets go of the parent, so a
  // caller who still needs the whole tree must hold another object on it.
  if (!node) return false;
  const CritSecExitor lock(this);
  m_node = std::move(node);
  return true;
}

// The three forms differ in where the caller can go on: the plain one leaves the object on the
// parent, 2 moves it to the new part, and R returns a second object for the part.
bool ClsAsn::AppendSequence() { return bool(append("AppendSequence", newSequence)); }
bool ClsAsn::AppendSequence2() { return moveTo(append("AppendSequence2", newSequence)); }
ClsAsn* ClsAsn::AppendSequenceR() { return createOn(append("AppendSequenceR", newSequence)); }
bool ClsAsn::AppendSet() { return bool(append("AppendSet", newSet)); }
bool ClsAsn::AppendSet2() { return moveTo(append("AppendSet2", newSet)); }
ClsAsn* ClsAsn::AppendSetR() { return createOn(append("AppendSetR", newSet)); }

// Parts and content.

ClsAsn* ClsAsn::subItem(const char* method, int32_t index, bool fromEnd) {
  MethodFrame frame(*this, method);
  frame.quiet();
  Ref<Asn1> part;
  if (m_node) {
    const CritSecExitor nodeLock(m_node.get());  // another object must not delete the part before it is ours too
    // With 3 parts fromEnd turns index 0 into 3 - 1 - 0 = 2. The parent keeps its own reference to
    // the part.
    part = Ref<Asn1>(m_node->getAsnPart(fromEnd ? m_node->numAsnParts() - 1 - index : index));
  }
  if (!part) noSubItem(index, frame.log);
  return createOn(std::move(part));
}

ClsAsn* ClsAsn::GetSubItem(int32_t index) { return subItem("GetSubItem", index, false); }
ClsAsn* ClsAsn::GetLastSubItem() { return subItem("GetLastSubItem", 0, true); }

bool ClsAsn::DeleteSubItem(int32_t index) {
  MethodFrame frame(*this, "DeleteSubItem");
  frame.quiet();
  return (m_node && m_node->deleteAsnPart(index)) || noSubItem(index, frame.log);
}

bool ClsAsn::GetEncodedContent(const XString& encoding, XString& out) {
  MethodFrame frame(*this, "GetEncodedContent");
  out.clear();
  SecretBytes content;
  if (m_node && !(m_node->isBitString() ? m_node->getBitString(content) : m_node->getAsnContent(content))) return false;
  // No content is a success with an empty text, also for an empty object, and the encoding is then
  // not looked at.
  return frame.done(content.isEmpty() || _clsEncode(encoding).encodeBinary(content, out, false, frame.log));
}

bool ClsAsn::SetEncodedContent(const XString& encoded, const XString& encoding) {
  MethodFrame frame(*this, "SetEncodedContent");
  if (m_node && !m_node->isPrimitive()) return refuse("A constructed value has sub-items, and no content.", frame.log);
  SecretBytes content, bytes;
  if (m_node && m_node->isBitString()) content.appendChar(0);  // no unused bits
  // The node is left alone until the text has been decoded, so a wrong one neither changes a value
  // nor fills an empty object.
  if (!decodeContent(encoded, encoding, bytes, frame.log) || !content.appendDb(bytes))
    return refuse("The text does not conform to its encoding.", "encoding", encoding, frame.log);
  if (!m_node) setNode(Asn1::newOctetString(nullptr, 0));
  return frame.done(m_node && m_node->setAsnContent(content.getData(), content.getSize()));
}

// Loading.

bool ClsAsn::load(const DataBuffer& der, LogBase& log) {
  log.LogDataUint32("numBytesIn", der.getSize());
  uint32_t consumed;
  // The former value is replaced even when decoding fails. A count below the size is not treated
  // as a failure here; m_loadedBytes keeps how many bytes were used.
  setNode(Asn1::DecodeToAsn(der.getData(), der.getSize(), consumed, log));
  log.LogDataUint32("numBytesConsumed", consumed);
  m_loadedBytes = m_node ? consumed : 0;
  return bool(m_node);
}

bool ClsAsn::LoadBinary(const DataBuffer& der) {
  MethodFrame frame(*this, "LoadBinary");
  return frame.done(load(der, frame.log));
}

bool ClsAsn::LoadBd(ClsBinData* source) {
  MethodFrame frame(*this, "LoadBd");
  // Cleared before the checks, so a failure ahead of load() does not leave the old value in place.
  // LoadBinaryFile() does the same.
  m_node = {};
  SecretBytes der;
  return frame.done(checkObjectArg(source, frame.log) && source->GetBinary(der) && load(der, frame.log));
}

bool ClsAsn::LoadBinaryFile(const XString& path) {
  MethodFrame frame(*this, "LoadBinaryFile");
  frame.log.LogDataX("path", path);
  m_node = {};
  SecretBytes der;
  if (!der.loadFileX(path, frame.log)) return refuse("Failed to load ASN.1 from file", frame.log);
  return frame.done(load(der, frame.log));
}

bool ClsAsn::LoadEncoded(const XString& encoded, const XString& encoding) {
  MethodFrame frame(*this, "LoadEncoded");
  frame.log.LogDataX("encoding", encoding);
  SecretBytes der;
  _clsEncode(encoding).decodeBinary(encoded, der, false, frame.log).anyway();  // load() refuses what is no ASN.1
  return frame.done(load(der, frame.log));
}

bool ClsAsn::LoadAsnXml(const XString& text) {
  MethodFrame frame(*this, "LoadAsnXml");
  const XmlPtr xml(ClsXml::createNew());
  const bool parsed = xml && xml->loadXml(text.getUtf8Sb(), false, frame.log);  // spaces belong to a string
  setNode(parsed ? Asn1::xmlToAsn(*xml, frame.log) : nullptr);
  return frame.done(bool(m_node));
}

// Writing.

bool ClsAsn::encode(DataBuffer& out, LogBase& log) {
  out.clear();
  return m_node ? m_node->EncodeToDer(out, false, log) : refuse("The object holds no ASN.1 value.", log);
}

bool ClsAsn::GetBinaryDer(DataBuffer& out) {
  MethodFrame frame(*this, "GetBinaryDer");
  return frame.done(encode(out, frame.log));
}

bool ClsAsn::GetEncodedDer(const XString& encoding, XString& out) {
  MethodFrame frame(*this, "GetEncodedDer");
  out.clear();
  SecretBytes der;
  return frame.done(encode(der, frame.log) && _clsEncode(encoding).encodeBinary(der, out, false, frame.log));
}

bool ClsAsn::AsnToXml(XString& out) {
  MethodFrame frame(*this, "AsnToXml");
  out.clear();
  SecretBytes der;
  // strict fits because the bytes come fresh from encode(), and single because they hold one
  // value. The items read from der are slices of it, so it has to outlive the writing of the XML.
  return frame.done(encode(der, frame.log) && Der::der_to_xml(der.view(), true, true, out.getUtf8Sb_rw(), frame.log));
}

bool ClsAsn::WriteBd(ClsBinData* out) {
  MethodFrame frame(*this, "WriteBd");
  SecretBytes der;
  // Encoding comes before appending, so an empty object adds nothing to out.
  return frame.done(checkObjectArg(out, frame.log) && encode(der, frame.log) && out->AppendBinary(der));
}

bool ClsAsn::WriteBinaryDer(const XString& path) {
  MethodFrame frame(*this, "WriteBinaryDer");
  frame.log.LogDataX("path", path);
  SecretBytes der;
  // The file is written after a successful encode, so an empty object does not replace an existing
  // file.
  return frame.done(encode(der, frame.log) && der.saveToFileUtf8(path.getUtf8(), &frame.log));
}

}  // namespace tolvane

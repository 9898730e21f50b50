/*
 * Gathers in one SigPlan what a signature is to contain and how it is made, then hands the plan
 * with a document to createSignature. The setters and Add methods only fill the plan: no reference
 * is matched with its target and no external file is opened here. References and objects are
 * appended in the order of the calls, while settings and keys replace what stood there. Calls that
 * build on others must follow them, as SetRefIdAttr searches only the references added so far. All
 * signing methods end in sign and differ in the product they ask for and where the result goes.
 */
#include "xml/signature/cls_xml_dsig_gen.h"

#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/keys/cls_private_key.h"
#include "xml/signature/sig_value.h"
#include "xml/signature/xades.h"

namespace tolvane {
namespace {

using enum PlannedReference::Kind;

std::string trimmed(std::string_view text) { return std::string(trimmedView(text)); }

// One that follows a tag is a part of the content, quoted in a CDATA section for example.
std::string_view behindDeclaration(std::string_view xml) {
  // From `<!-- a --><?xml version="1.0"?><r/>` this leaves `<r/>`: what precedes the declaration
  // goes with it. Without a declaration start is npos, the second search finds nothing either, and
  // the text comes back whole.
  const size_t start = xml.find("<?xml"), end = xml.find("?>", start);
  if (end == xml.npos) return xml;
  // Walks over each `<` ahead of the declaration. Comments and processing instructions may stand
  // there; anything else is a tag, so the match lies within the content and nothing is cut.
  for (size_t at = xml.find('<'); at < start; at = xml.find('<', at + 1)) {
    if (!xml.substr(at).starts_with("<!--") && xml[at + 1] != '?') return xml;
  }
  return xml.substr(end + 2);
}

std::string textOf(ClsStringBuilder& builder) {
  std::string copy;
  // The copy is made inside the callback, so the result does not depend on the builder afterwards.
  builder.withText([&](const XString& text) { copy = withoutUtf8Mark(text.view()); });
  return copy;
}

PlannedReference internalReference(PlannedReference::Kind kind, const XString& id, const XString& digestMethod,
                                   const XString& canonMethod, const XString& prefixList, const XString& type) {
  // The values are matched by position, so their order must follow the members of
  // PlannedReference.
  return {kind,          trimmed(id.view()), digestMethod.getUtf8(), canonMethod.getUtf8(), prefixList.getUtf8(),
          type.getUtf8()};
}

PlannedReference externalReference(PlannedReference::Kind kind, const XString& uri, std::string_view data,
                                   const XString& digestMethod, const XString& type) {
  // The URI is not trimmed, unlike the id of an internal reference. The meaning of data depends on
  // the kind: a path for kExternalFile, the content itself for the other external kinds.
  return {.kind = kind,
          .target = uri.getUtf8(),
          .digestMethod = digestMethod.getUtf8(),
          .type = type.getUtf8(),
          .data = std::string(data)};
}

}  // namespace

ClsXmlDSigGen* ClsXmlDSigGen::createNew() { return new (std::nothrow) ClsXmlDSigGen; }

// ---- Settings ----

void ClsXmlDSigGen::read(const std::string& setting, XString& out) {
  // The setting is a reference into m_plan, which the accessors in the header pass without a lock.
  // The text is touched only here and in write, under the lock.
  const CritSecExitor lock(this);
  out.setFromUtf8(setting.c_str());
}

void ClsXmlDSigGen::write(std::string& setting, std::string_view text) {
  const CritSecExitor lock(this);
  setting = text;
}

int32_t ClsXmlDSigGen::get_SigLocationMod() {
  const CritSecExitor lock(this);
  return m_plan.placement;
}

void ClsXmlDSigGen::put_SigLocationMod(int32_t placement) {
  const CritSecExitor lock(this);
  // A number outside 0 to 2 is not refused but becomes kLastChild, so 3 reads back as 0.
  const bool isKnown = placement >= SigPlan::kLastChild && placement <= SigPlan::kPreviousSibling;
  m_plan.placement = isKnown ? SigPlan::Placement(placement) : SigPlan::kLastChild;
}

bool ClsXmlDSigGen::AddSignatureNamespace(const XString& prefixOrAttribute, const XString& uriText) {
  MethodFrame frame(*this, "AddSignatureNamespace");
  frame.quiet();
  frame.log.LogDataX("nsPrefix", prefixOrAttribute);
  frame.log.LogDataX("nsUri", uriText);
  constexpr std::string_view kAttribute = "xmlns:";
  const std::string_view given = prefixOrAttribute.view();
  // Both `xmlns:xades` and `xades` give the prefix `xades`.
  const std::string prefix = trimmed(given.substr(given.starts_with(kAttribute) ? kAttribute.size() : 0));
  const std::string uri = trimmed(uriText.view());
  // The signature's own namespace, or its own prefix, changes the main pair instead of adding to
  // the list. Otherwise one prefix could be declared twice on an element, which XML forbids.
  if (sameNoCase(uri, kDsigNamespace) || prefix == m_plan.prefix) {
    m_plan.prefix = prefix;
    m_plan.namespaceUri = uri;
    return true;
  }
  // A prefix that is already listed gets the new URI in place, for the same reason.
  for (auto& [knownPrefix, knownUri] : m_plan.moreNamespaces) {
    if (knownPrefix != prefix) continue;
    knownUri = uri;
    return true;
  }
  m_plan.moreNamespaces.emplace_back(prefix, uri);
  return true;
}

// ---- References and objects ----

bool ClsXmlDSigGen::addReference(const char* method, PlannedReference reference) {
  // The frame bears the name of the public method that was called. Nothing about the reference is
  // checked, so a wrong id or digest name still returns true here.
  MethodFrame frame(*this, method);
  frame.done(true);
  if (reference.kind != kObject) frame.quiet();
  m_plan.references.push_back(std::move(reference));
  return true;
}

bool ClsXmlDSigGen::AddSameDocRef(const XString& id, const XString& digestMethod, const XString& canonMethod,
                                  const XString& prefixList, const XString& refType) {
  return addReference("AddSameDocRef",
                      internalReference(kSameDocument, id, digestMethod, canonMethod, prefixList, refType));
}

bool ClsXmlDSigGen::AddObjectRef(const XString& id, const XString& digestMethod, const XString& canonMethod,
                                 const XString& prefixList, const XString& refType) {
  return addReference("AddObjectRef", internalReference(kObject, id, digestMethod, canonMethod, prefixList, refType));
}

bool ClsXmlDSigGen::AddExternalFileRef(const XString& uri, const XString& path, const XString& digestMethod,
                                       const XString& refType) {
  return addReference("AddExternalFileRef", externalReference(kExternalFile, uri, path.view(), digestMethod, refType));
}

bool ClsXmlDSigGen::AddExternalTextRef(const XString& uri, ClsStringBuilder* text, const XString& charset,
                                       bool includeBom, const XString& digestMethod, const XString& refType) {
  XString copy;
  DataBuffer bytes;
  // On success addReference opens the frame, so this method opens one of its own only to report
  // the failure. Nothing is added to the plan then.
  if (text->GetAsString(copy) && copy.getConvertedMaybePreamble(charset.getUtf8(), includeBom, bytes))
    return addReference("AddExternalTextRef",
                        externalReference(kExternalBytes, uri, bytes.view(), digestMethod, refType));
  MethodFrame frame(*this, "AddExternalTextRef");
  frame.log.LogDataX("charset", charset);
  return refuse("The text cannot be written in this charset.", frame.log);
}

bool ClsXmlDSigGen::AddExternalBinaryRef(const XString& uri, ClsBinData* bytes, const XString& digestMethod,
                                         const XString& refType) {
  DataBuffer copy;
  return bytes->GetBinary(copy) &&
         addReference("AddExternalBinaryRef",
                      externalReference(kExternalBytes, uri, copy.view(), digestMethod, refType));
}

bool ClsXmlDSigGen::AddExternalXmlRef(const XString& uri, ClsStringBuilder* xml, const XString& digestMethod,
                                      const XString& canonMethod, const XString& refType) {
  PlannedReference reference = externalReference(kExternalXml, uri, textOf(*xml), digestMethod, refType);
  // externalReference has no parameter for this, as XML is the only external kind that gets a
  // canonical form.
  reference.canonMethod = canonMethod.view();
  return addReference("AddExternalXmlRef", std::move(reference));
}

void ClsXmlDSigGen::addObject(std::string_view id, std::string_view content, std::string_view mimeType,
                              std::string_view encoding, LogBase& log) {
  // The content will stand inside an element, where XML allows no declaration.
  content = behindDeclaration(content);
  PlannedObject object{trimmed(id), trimmed(mimeType), trimmed(encoding), std::string(content)};
  // The family is judged by the content before it is compacted. Compacting starts with the object
  // that reveals the family; objects stored earlier are not changed.
  m_plan.families.addObject(content, log);
  if (m_plan.families.has(DocFamily::F)) {
    // `A,B` becomes `A,B,CompactSignedXml`, and an empty setting gets the word without a comma.
    // put_Behaviors replaces the whole text, this word included.
    if (!m_plan.isCompact()) m_plan.behaviors.append(m_plan.behaviors.empty() ? "" : ",").append("CompactSignedXml");
    makeXmlCompact(object.content, false);
  }
  m_plan.objects.push_back(std::move(object));
}

bool ClsXmlDSigGen::AddObject(const XString& id, const XString& content, const XString& mimeType,
                              const XString& encoding) {
  MethodFrame frame(*this, "AddObject");
  addObject(id.view(), content.view(), mimeType.view(), encoding.view(), frame.log);
  return frame.done(true);
}

bool ClsXmlDSigGen::AddEnvelopedRef(const XString& id, ClsStringBuilder* content, const XString& digestMethod,
                                    const XString& canonMethod, const XString& refType) {
  const std::string text = textOf(*content);
  MethodFrame frame(*this, "AddEnvelopedRef");
  addObject(id.view(), text, {}, {}, frame.log);
  // addObject and internalReference both trim the id, so the object and its reference carry the
  // same one.
  m_plan.references.push_back(internalReference(kObject, id, digestMethod, canonMethod, XString(), refType));
  return frame.done(true);
}

bool ClsXmlDSigGen::SetRefIdAttr(const XString& uriOrId, const XString& value) {
  MethodFrame frame(*this, "SetRefIdAttr");
  // The comparison is exact and the first match wins. An internal id was stored trimmed, so " a "
  // must be named as "a" here, while an external URI must be repeated just as it was given.
  const auto found = std::ranges::find(m_plan.references, uriOrId.view(), &PlannedReference::target);
  if (found == m_plan.references.end()) {
    frame.log.LogDataX("uriOrId", uriOrId);
    return refuse("No reference has this URI or Id.", frame.log);
  }
  found->id = value.view();
  return frame.done(true);
}

// ---- Keys ----

bool ClsXmlDSigGen::SetPrivateKey(ClsPrivateKey* key) {
  MethodFrame frame(*this, "SetPrivateKey");
  // The old key goes first, so after a failure the plan holds no private key, and an earlier one
  // cannot sign unnoticed.
  m_plan.privateKey.clear();
  if (!key->copyKeyTo(m_plan.privateKey, frame.log) || m_plan.privateKey.isEmpty())
    return refuse("The PrivateKey object holds no key.", frame.log);
  frame.quiet();
  return true;
}

bool ClsXmlDSigGen::SetX509Cert(ClsCert* cert, bool usePrivateKey) {
  auto copy = Ref<ClsCert>::adopt(cert->cloneClsCert());
  MethodFrame frame(*this, "SetX509Cert");
  frame.log.LogDataLong("usePrivateKey", usePrivateKey);
  // The certificate is put back only at the very end, so each refusal leaves the plan without one.
  // With usePrivateKey the old private key is gone as well; without it, a key set earlier stays
  // and signs.
  m_plan.cert = {};
  const Ref<Certificate> certificate = copy ? copy->getCertificate() : Ref<Certificate>();
  if (!certificate) return refuse("The Cert object holds no certificate.", frame.log);
  if (usePrivateKey) {
    m_plan.privateKey.clear();
    if (!certificate->hasPrivateKey()) return refuse("Certificate does not have a private key.", frame.log);
    if (!certificate->getPrivateKey(m_plan.privateKey, frame.log))
      return refuse("Cannot export the cert's private key.", frame.log);
  }
  m_plan.cert = std::move(copy);
  return frame.done(true);
}

bool ClsXmlDSigGen::SetHmacKey(const XString& key, const XString& encoding) {
  MethodFrame frame(*this, "SetHmacKey");
  frame.quiet();
  if (!decodeHmacKey(key, encoding, m_plan.hmacKey, frame.log)) return false;
  // The private key has to be cleared because it would take precedence over the secret. An empty
  // secret leaves it in place.
  if (!m_plan.hmacKey.isEmpty()) m_plan.privateKey.clear();  // the key that is set last signs
  return true;
}

// ---- Signing ----

bool ClsXmlDSigGen::sign(const char* method, const XString& document, SigProduct product, XString& out) {
  MethodFrame frame(*this, method);
  return frame.done(createSignature(m_plan, document.view(), product, out.getUtf8Sb_rw(), frame.log));
}

bool ClsXmlDSigGen::CreateXmlDSig(const XString& document, XString& out) {
  return sign("CreateXmlDSig", document, SigProduct::kDocument, out);
}

bool ClsXmlDSigGen::CreateXmlDSigSb(ClsStringBuilder* document) {
  XString result;
  bool ok = false;
  // The callback sees the builder's own text, so the result is collected apart and written back
  // only after withText has returned and signing has succeeded.
  document->withText([&](const XString& text) { ok = sign("CreateXmlDSigSb", text, SigProduct::kDocument, result); });
  return ok && document->SetString(result);
}

bool ClsXmlDSigGen::ConstructSignedInfo(ClsStringBuilder* document, XString& out) {
  bool ok = false;
  // Here the builder is only read, and the result goes to out.
  document->withText(
      [&](const XString& text) { ok = sign("ConstructSignedInfo", text, SigProduct::kSignedInfo, out); });
  return ok;
}

}  // namespace tolvane

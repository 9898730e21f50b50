// XmlDSig: loading, what scripts ask about a signature, and what they supply for it.
#include "xml/signature/cls_xml_dsig.h"

#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_array.h"
#include "core/classes/cls_string_builder.h"
#include "core/log/refuse.h"
#include "pki/cert/cert_sources.h"
#include "xml/signature/sig_key_info.h"
#include "xml/signature/sig_tree.h"
#include "xml/signature/sig_value.h"

namespace tolvane {
namespace {

// Both limits are inclusive: references 0 to 100 can get external data, and selectors 0 to 199 a
// public key.
constexpr int32_t kMaxExternalIndex = 100, kMaxKeySelector = 199;
constexpr int64_t kHeapBytesPerTextByte = 5;  // text, scan and tree: an estimate for the garbage collector

// Comments are kept if either the method name or the flag asks for them. A false flag does not
// take them away from a name that includes them.
XmlCanon canonicalizerNamed(const XString& method, const XString& prefixList, bool withComments) {
  CanonMethod named = CanonMethod::ofSignedInfoName(trimmedView(method.view()));
  named.withComments |= withComments;
  named.prefixList = prefixList.getUtf8();
  return named.canonicalizer(false);
}

}  // namespace

ClsXmlDSig* ClsXmlDSig::createNew() { return new (std::nothrow) ClsXmlDSig; }

// ---- Properties ----

void ClsXmlDSig::get_ExternalRefDirs(XString& out) {
  const CritSecExitor lock(this);
  out.setFromUtf8(m_externalRefDirs.c_str());
}

void ClsXmlDSig::put_ExternalRefDirs(const XString& directories) {
  const CritSecExitor lock(this);
  m_externalRefDirs = directories.view();
}

int32_t ClsXmlDSig::get_NumSignatures() {
  const CritSecExitor lock(this);
  return m_document ? m_document->numSignatures() : 0;
}

int32_t ClsXmlDSig::get_NumReferences() {
  const CritSecExitor lock(this);
  LogNull log;
  const Signature* const signature = selected(log);
  return signature ? int32_t(signature->info.references.size()) : 0;
}

int32_t ClsXmlDSig::get_Selector() {
  const CritSecExitor lock(this);
  return m_selector;
}

void ClsXmlDSig::put_Selector(int32_t index) {
  const CritSecExitor lock(this);
  // With three signatures, 7 becomes 2 and -1 becomes 0. With none, the upper bound is -1 and the
  // outer max still gives 0, so the selector is not negative. get_NumSignatures takes the same
  // lock again, which therefore has to be re-entrant.
  m_selector = std::max(0, std::min(index, get_NumSignatures() - 1));
}

// ---- Loading ----

bool ClsXmlDSig::load(StringBuffer& text, bool mayNameFile, LogBase& log) {
  // The old document goes before the new text is parsed. After a failed load there are no
  // signatures, rather than those of the text before, and the selector cannot point past the end
  // of a shorter document.
  m_selector = 0;
  m_document.reset();
  m_heapBytes = 0;
  const XmlPtr tree(ClsXml::createNew());
  if (!tree || !(mayNameFile ? tree->loadXml(text, false, log) : tree->loadXmlText(text.view(), false, log)))
    return false;
  m_heapBytes = text.getSize() * kHeapBytesPerTextByte;
  m_document = std::make_unique<SignedDocument>(text, *tree, log);
  return true;
}

bool ClsXmlDSig::LoadSignature(XString&& xml) {
  MethodFrame frame(*this, "LoadSignature");
  return frame.done(load(xml.getUtf8Sb_rw(), true, frame.log));
}

bool ClsXmlDSig::LoadSignatureSb(ClsStringBuilder* xml) {
  XString text;
  // The text is copied out before the frame opens, so the frame does not span the work on the
  // other object.
  xml->GetAsString(text);
  MethodFrame frame(*this, "LoadSignatureSb");
  return frame.done(load(text.getUtf8Sb_rw(), true, frame.log));
}

bool ClsXmlDSig::LoadSignatureBd(ClsBinData* xml) {
  DataBuffer bytes;
  xml->GetBinary(bytes);
  MethodFrame frame(*this, "LoadSignatureBd");
  StringBuffer text;
  // Empty or unconvertible bytes leave the text empty. load still runs then, so that the document
  // of an earlier call is dropped in this case too.
  if (!bytes.isEmpty() && bytes.convertXmlToUtf8(frame.log)) text.takeDataBuffer(bytes);
  return frame.done(load(text, false, frame.log));
}

// ---- The selected signature ----

const ClsXmlDSig::Signature* ClsXmlDSig::selected(LogBase& log) {
  // The selector needs no check of its own here: load sets it to 0 and put_Selector clamps it. The
  // pointer leads into m_document and must not be kept across a load.
  return get_NumSignatures() > 0 ? &m_document->signature(m_selector, log) : nullptr;
}

const DSigReference* ClsXmlDSig::getReference(int32_t index, LogBase& log) {
  const Signature* const signature = selected(log);
  if (!signature) {
    log.LogError("No object in dsig array at the current selector index.");
    log.LogDataLong("selectorIndex", m_selector);
    return nullptr;
  }
  // The cast turns a negative index into a huge number, so this one comparison rejects both -1 and
  // an index past the end.
  if (size_t(index) < signature->info.references.size()) return &signature->info.references[size_t(index)];
  log.LogError("No Reference element at the requested index.");
  log.LogDataLong("index", index);
  return nullptr;
}

bool ClsXmlDSig::IsReferenceExternal(int32_t index) {
  MethodFrame frame(*this, "IsReferenceExternal");
  frame.quiet();
  const DSigReference* const reference = getReference(index, frame.log);
  // False also stands for an index without a reference, not only for a reference within the text.
  return reference && reference->isExternal();
}

bool ClsXmlDSig::ReferenceUri(int32_t index, XString& out) {
  MethodFrame frame(*this, "ReferenceUri");
  const DSigReference* const reference = getReference(index, frame.log);
  // A Reference without a URI gives an empty text and still counts as success. Only a missing
  // reference or a failed copy gives false.
  return frame.done(reference && out.setFromUtf8(reference->uri.value_or("").c_str()));
}

ClsXml* ClsXmlDSig::GetKeyInfo() {
  MethodFrame frame(*this, "GetKeyInfo");
  frame.log.LogDataLong("numSignatures", get_NumSignatures());
  frame.log.LogDataLong("selector", m_selector);
  if (get_NumSignatures() == 0) return nullptr;
  const NodeRef signature = m_document->treeOf(m_selector);
  // The lock is declared after the node reference, so it is released first, while the tree is
  // still held.
  const TreeLock lock(*signature);
  NodeRef keyInfo(sig_tree::child(signature.get(), "KeyInfo"));
  if (!keyInfo) frame.log.LogError("No KeyInfo child.");
  return frame.done(ClsXml::createFromNode(std::move(keyInfo)));
}

// A signature must be selected, since the pointer from selected is used unchecked. GetCerts and
// GetPublicKey both test get_NumSignatures first.
SigKeyInfo ClsXmlDSig::readKeyInfo(LogBase& log) {
  const Signature& signature = *selected(log);
  // Tells whether a candidate key made this signature: the method must be known, the value must be
  // whole base64, and the canonical SignedInfo must verify with the key. A key that does not fit
  // is an ordinary answer here, so its messages go to a quiet log.
  const auto isSigner = [&](const _qxPublicKey& key) {
    LogNull quiet;
    DataBuffer value;
    const auto method = SignatureMethod::ofUri(signature.info.signatureUri.value_or(""), quiet);
    return method && decodeWholeBase64(signature.value, value) &&
           verifyWithKey(signature.canonicalSignedInfo, *method, key, value.view(), quiet);
  };
  return SigKeyInfo(*m_document->treeOf(m_selector), *getSystemCerts(), isSigner, log);
}

bool ClsXmlDSig::GetCerts(ClsStringArray* out) {
  MethodFrame frame(*this, "GetCerts");
  // A text without signatures is no failure: nothing is appended and the result is true.
  if (get_NumSignatures() == 0) return frame.done(true);
  const SigKeyInfo keyInfo = readKeyInfo(frame.log);
  for (const Ref<TolvaneX509>& cert : keyInfo.certificates()) {
    if (!out->appendUtf8(toBase64Line(cert->der()))) return false;
  }
  // The certificates are appended before this is asked, so a false result can come with a list
  // that has grown.
  return frame.done(keyInfo.isUnderstood());
}

ClsPublicKey* ClsXmlDSig::GetPublicKey() {
  MethodFrame frame(*this, "GetPublicKey");
  _qxPublicKey key;
  // The count is tested first because readKeyInfo needs a selected signature.
  if (get_NumSignatures() == 0 || !readKeyInfo(frame.log).getKey(key, frame.log)) {
    frame.log.LogError("The KeyInfo yields no public key.");
    return nullptr;
  }
  DataBuffer der;
  // The Ref owns the new object, so each early return frees it. Only release at the end hands it
  // to the caller.
  auto result = Ref<ClsPublicKey>::adopt(ClsPublicKey::createNew());
  if (!result || !key.toPubKeyDer(true, der, frame.log) || !result->loadAnyDer(der, frame.log)) return nullptr;
  return frame.done(result.release());
}

// ---- What the script supplies ----

bool ClsXmlDSig::SetPublicKey(ClsPublicKey* key) {
  MethodFrame frame(*this, "SetPublicKey");
  // put_Selector limits the selector only by the number of signatures, so a text with more than
  // 200 of them can get here with a larger one.
  if (m_selector > kMaxKeySelector) {
    frame.log.LogDataLong("m_selector", m_selector);
    return refuse("Selector index is not sane.", frame.log);
  }
  // The expectation is recorded before the key is copied, so it stands even when the copy fails.
  m_expectedKeys.name(m_selector, ExpectedKeys::kPublic);
  return frame.done(key->copyPublicKeyTo(m_suppliedKeys[m_selector], frame.log));
}

bool ClsXmlDSig::SetHmacKey(const XString& key, const XString& encoding) {
  MethodFrame frame(*this, "SetHmacKey");
  // An empty key switches the expectation off. Another one switches it on before it is decoded.
  // There is a single secret for the whole object, but the note in m_expectedKeys belongs to the
  // selected signature.
  m_expectsHmac = !key.isEmpty();
  if (m_expectsHmac) m_expectedKeys.name(m_selector, ExpectedKeys::kSecret);
  return frame.done(decodeHmacKey(key, encoding, m_hmacKey, frame.log));
}

bool ClsXmlDSig::UseCertVault(ClsXmlCertVault* vault) {
  MethodFrame frame(*this, "UseCertVault");
  return frame.done(addCertVault(vault, *this, frame.log));
}

ClsXmlDSig::ExternalData* ClsXmlDSig::resetExternalData(int32_t index, LogBase& log) {
  log.LogDataLong("index", index);
  if (index < 0 || index > kMaxExternalIndex) {
    log.LogError("The index of a reference must lie between 0 and 100.");
    return nullptr;
  }
  // Erasing first gives a blank entry, so that a path from an earlier call cannot remain beside
  // new bytes, or the other way round. The key contains the selector of this moment: a script must
  // select the signature before it supplies the data.
  m_externalData.erase({m_selector, index});
  return &m_externalData[{m_selector, index}];
}

bool ClsXmlDSig::SetRefDataBd(int32_t index, ClsBinData* bytes) {
  DataBuffer copy;
  const bool copied = bytes->GetBinary(copy);
  MethodFrame frame(*this, "SetRefDataBd");
  ExternalData* const data = resetExternalData(index, frame.log);
  // The entry was already reset, so a failed copy leaves it without the earlier data.
  return frame.done(data && copied && data->bytes.takeData(copy));
}

bool ClsXmlDSig::SetRefDataFile(int32_t index, const XString& path) {
  MethodFrame frame(*this, "SetRefDataFile");
  ExternalData* const data = resetExternalData(index, frame.log);
  // Only the path is stored; the file is not opened here.
  if (data) data->path = path.view();
  return frame.done(data != nullptr);
}

bool ClsXmlDSig::SetRefDataSb(int32_t index, ClsStringBuilder* text, const XString& charset) {
  XString copy;
  const bool copied = text->GetAsString(copy);
  MethodFrame frame(*this, "SetRefDataSb");
  ExternalData* const data = resetExternalData(index, frame.log);
  // The false asks for no byte order mark, as the parameter includeBom does in AddExternalTextRef.
  // The digest is taken over bytes, so charset has to be the one that the signer used.
  return frame.done(data && copied && copy.getConvertedMaybePreamble(charset.getUtf8(), false, data->bytes));
}

// ---- Canonical forms for scripts ----

bool ClsXmlDSig::CanonicalizeXml(const XString& xml, const XString& method, bool withComments, XString& out) {
  MethodFrame frame(*this, "CanonicalizeXml");
  const XmlCanon canon = canonicalizerNamed(method, XString(), withComments);
  // The null stands where CanonicalizeFragment passes an id: here the whole text is meant.
  return frame.done(canon.xmlCanonicalize(xml.view(), nullptr, 0, out.getUtf8Sb_rw(), frame.log));
}

bool ClsXmlDSig::CanonicalizeFragment(const XString& xml, const XString& fragmentId, const XString& method,
                                      const XString& prefixList, bool withComments, XString& out) {
  MethodFrame frame(*this, "CanonicalizeFragment");
  frame.log.LogDataX("fragmentId", fragmentId);
  frame.log.LogDataX("canonicalization", method);
  frame.log.LogDataX("prefixList", prefixList);
  const XmlCanon canon = canonicalizerNamed(method, prefixList, withComments);
  return frame.done(canon.xmlCanonicalize(xml.view(), fragmentId.getUtf8(), 0, out.getUtf8Sb_rw(), frame.log));
}

}  // namespace tolvane

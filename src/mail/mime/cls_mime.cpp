// Mime: how an object finds its part, what the part is, and its header fields.
#include "mail/mime/cls_mime.h"

#include <algorithm>
#include <new>

#include "core/log/mask.h"
#include "core/string/text_view.h"
#include "core/string/xstring.h"
#include "text/sys_time.h"

namespace tolvane {

namespace {

void setLower(XString& out, const char* text) {
  out.setFromUtf8(text);
  out.toLowerCase();
}

}  // namespace

// ---- The tree ----

void SharedMime::addObject(uint64_t partId) {
  const CritSecExitor lock(this);
  m_objects.insert(partId);
}

void SharedMime::dropObject(uint64_t partId) {
  const CritSecExitor lock(this);
  m_objects.erase(m_objects.find(partId));
  std::erase_if(m_removed,
                [&](const MimeMessage2::Part& part) { return part->findPartById(partId) && !hasObject(*part); });
}

void SharedMime::keepRemoved(MimeMessage2::Part part) {
  if (part && hasObject(*part)) m_removed.push_back(std::move(part));
}

bool SharedMime::hasObject(const MimeMessage2& part) const {
  if (m_objects.contains(part.getObjectId())) return true;
  for (int i = 0; i < part.getNumParts(); ++i) {
    if (hasObject(*part.getPart(i))) return true;
  }
  return false;
}

ClsMime::ClsMime(Ref<SharedMime> tree, uint64_t partId) : m_sharedMime(std::move(tree)), m_partId(partId) {
  m_sharedMime->addObject(m_partId);
  m_unwrapInfo.m_stopAtMixed = false;
}

ClsMime::~ClsMime() { m_sharedMime->dropObject(m_partId); }

ClsMime* ClsMime::createNew() {
  const Ref<SharedMime> tree(new SharedMime);
  return new (std::nothrow) ClsMime(tree, tree->m_root.getObjectId());
}

// ---- The part ----

ClsMime::PartLock::PartLock(ClsMime& mime, LogBase& log)
    : m_lock(&mime), m_tree(mime.m_sharedMime), m_treeLock(m_tree.get()), part(mime.findMyPart(log)) {}

// Another object on the tree may have removed it. A new tree is nobody else's yet: it needs no lock.
MimeMessage2& ClsMime::findMyPart(LogBase& log) {
  if (MimeMessage2* const part = m_sharedMime->m_root.findPartById(m_partId)) return *part;
  for (const MimeMessage2::Part& removed : m_sharedMime->m_removed) {
    if (MimeMessage2* const part = removed->findPartById(m_partId)) return *part;
  }
  log.LogError("Internal MIME part no longer exists within the MIME document.");
  return replaceTree();
}

MimeMessage2& ClsMime::replaceTree() {
  const Ref<SharedMime> tree(new SharedMime);
  clearResults();
  m_encryptCerts.clear();
  m_sharedMime->dropObject(m_partId);
  m_sharedMime = tree;
  m_partId = tree->m_root.getObjectId();
  tree->addObject(m_partId);
  m_heapBytes = 0;
  return tree->m_root;
}

void ClsMime::clearResults() {
  m_unwrapInfo.m_signers.clear();
  m_unwrapInfo.m_decryptCerts.clear();
  clearLastSigningCertInfo();
}

// ---- Properties ----

void ClsMime::get_Boundary(XString& out) { out.setFromSbUtf8(PartLock(*this).part.contentType().m_boundary); }
void ClsMime::get_Charset(XString& out) { setLower(out, PartLock(*this).part.getCharsetName()); }
void ClsMime::get_ContentType(XString& out) { setLower(out, PartLock(*this).part.getContentType()); }
void ClsMime::get_Disposition(XString& out) { setLower(out, PartLock(*this).part.getDisposition()); }
void ClsMime::get_Encoding(XString& out) { setLower(out, PartLock(*this).part.getTransferEncoding()); }
void ClsMime::get_Filename(XString& out) { out.setFromUtf8(PartLock(*this).part.getFilename()); }
void ClsMime::get_Micalg(XString& out) { setLower(out, PartLock(*this).part.contentType().m_micalg.getString()); }
void ClsMime::get_Name(XString& out) { out.setFromSbUtf8(PartLock(*this).part.contentType().m_name); }
void ClsMime::get_Protocol(XString& out) { setLower(out, PartLock(*this).part.contentType().m_protocol.getString()); }
bool ClsMime::get_UseMmDescription() { return PartLock(*this).part.getUsePreamble(); }
int32_t ClsMime::get_NumHeaderFields() { return PartLock(*this).part.getNumHeaderFields(); }
int32_t ClsMime::get_NumParts() { return PartLock(*this).part.getNumParts(); }

void ClsMime::get_CurrentDateTime(XString& out) {
  TolvaneSysTime now;
  now.getCurrentGmt();
  out.clear();
  now.getRfc822String(out);
}

void ClsMime::put_Boundary(const XString& boundary) { PartLock(*this).part.setBoundary(boundary.getUtf8(), m_log); }
void ClsMime::put_Charset(const XString& charset) { PartLock(*this).part.setCharsetName(charset.getUtf8(), m_log); }
void ClsMime::put_ContentType(const XString& type) { PartLock(*this).part.setContentType(type.getUtf8(), true, m_log); }
void ClsMime::put_Disposition(const XString& disposition) {
  PartLock(*this).part.setDispositionKeepFilename(disposition.getUtf8(), m_log);
}
void ClsMime::put_Encoding(const XString& encoding) {
  PartLock(*this).part.setTransferEncoding(encoding.getUtf8(), m_log);
}
void ClsMime::put_Filename(const XString& filename) { PartLock(*this).part.setFilename(filename.getUtf8(), m_log); }
void ClsMime::put_Name(const XString& name) { PartLock(*this).part.setName(name.getUtf8(), m_log); }
void ClsMime::put_Protocol(const XString& protocol) { PartLock(*this).part.setProtocol(protocol.getUtf8(), m_log); }
void ClsMime::put_UseMmDescription(bool use) { PartLock(*this).part.setUsePreamble(use); }

void ClsMime::put_Micalg(const XString& hashName) {
  const PartLock lock(*this);
  put_SigningHashAlg(hashName);
  StringBuffer name;
  hashAlgorithmName(m_signingHashAlg.load(), name);
  lock.part.setMicalg(name.getString(), m_log);
}

bool ClsMime::IsSigned() {
  const PartLock lock(*this);
  return lock.part.isMultipartSigned() || lock.part.isSignedData();
}

// ---- Header fields ----

bool ClsMime::AddHeaderField(const XString& name, const XString& value) {
  PartFrame frame(*this, "AddHeaderField");
  frame.part.addHeaderField(name.getUtf8(), value.getUtf8(), frame.log);
  return frame.done(true);
}

bool ClsMime::SetHeaderField(const XString& name, const XString& value) {
  PartFrame frame(*this, "SetHeaderField");
  frame.part.setHeaderField(name.getUtf8(), value.getUtf8(), frame.log);
  return frame.done(true);
}

bool ClsMime::RemoveHeaderField(const XString& name, bool allOccurrences) {
  PartFrame frame(*this, "RemoveHeaderField");
  frame.log.LogDataX("fieldName", name);
  frame.log.LogDataLong("allOccurances", allOccurrences);
  frame.part.removeHeaderField(name.getUtf8(), allOccurrences, frame.log);
  return frame.done(true);
}

bool ClsMime::GetHeaderField(const XString& name, XString& out) {
  PartFrame frame(*this, "GetHeaderField");
  frame.log.LogDataX("fieldName", name);
  StringBuffer value;
  if (!frame.part.getDecodedHeaderField(name.getUtf8(), value, frame.log)) return false;
  frame.log.LogData("fieldValue", maskSecretValue(name.view(), value.view()).c_str());
  return frame.done(out.takeUtf8Sb(value));
}

bool ClsMime::GetHeaderFieldAttribute(const XString& name, const XString& attribute, XString& out) {
  PartFrame frame(*this, "GetHeaderFieldAttribute");
  StringBuffer value;
  return frame.done(frame.part.getHeaderFieldAttribute(name.getUtf8(), attribute.getUtf8(), value) &&
                    out.takeUtf8Sb(value));
}

bool ClsMime::GetHeaderFieldName(int32_t index, XString& out) {
  PartFrame frame(*this, "GetHeaderFieldName");
  frame.part.getHeaderFieldName(index, out.getUtf8Sb_rw());
  return frame.done(true);
}

bool ClsMime::GetHeaderFieldValue(int32_t index, XString& out) {
  PartFrame frame(*this, "GetHeaderFieldValue");
  frame.part.getHeaderFieldValueAt(index, true, out.getUtf8Sb_rw(), frame.log);
  return frame.done(true);
}

void ClsMime::AddContentLength() {
  PartFrame frame(*this, "AddContentLength");
  frame.quiet();
  DataBuffer body;
  frame.part.getMimeTextDb(body, true, frame.log);
  frame.part.removeHeaderField("Content-Length", true, frame.log);
  frame.part.addHeaderField("Content-Length", std::to_string(body.getSize()).c_str(), frame.log);
}

}  // namespace tolvane

// Contents that carry bytes as base64, compressed with raw deflate and encrypted with AES-128 as asked. A step that
// fails leaves the element as it was.
#include "compress/deflate.h"
#include "core/log/refuse.h"
#include "crypto/cipher/factory.h"
#include "io/file_sys.h"
#include "text/content_coding.h"
#include "xml/cls_xml_frame.h"

namespace tolvane {
namespace {

enum class Direction : bool { Store, Restore };

// These two replace the bytes by the result.

bool applyCipher(Direction direction, const char* password, DataBuffer& bytes, LogBase& log) {
  constexpr int kKeyBits = 128;
  _qxSymSettings settings;
  settings.setKeyLength(kKeyBits, kCipherAes);
  settings.setKeyFromPassword(xml::orEmpty(password).data());
  const auto cipher = createNewCrypt(kCipherAes);
  DataBuffer result;
  const bool ok = direction == Direction::Store ? cipher->encryptAll(settings, bytes, result, log)
                                                : cipher->decryptAll(settings, bytes, result, log);
  return ok && bytes.takeData(result);
}

bool applyDeflate(Direction direction, DataBuffer& bytes, LogBase& log) {
  DataBuffer result;
  if (direction == Direction::Store) {
    return TolvaneDeflate::deflateDb(false, bytes, result, TolvaneDeflate::kDefaultLevel, nullptr, log) &&
           bytes.takeData(result);
  }
  TolvaneDeflate inflater;
  return inflater.beginInflateDb(false, bytes, result, log, nullptr) && inflater.inflatedCompletely(log) &&
         bytes.takeData(result);
}

bool storeBase64(const DataBuffer& bytes, TreeNode& node) {
  StringBuffer text;
  if (!ContentCoding().encodeBase64(bytes.getData(), bytes.getSize(), text)) return false;
  node.setStoredContent(text.view());
  return true;
}

bool readBase64(const TreeNode& node, DataBuffer& out, const char* error, LogBase& log) {
  const std::string_view text = node.storedContent();
  if (ContentCoding::isBase64Text(text.data(), text.size())) {
    return ContentCoding::decodeBase64(text.data(), text.size(), out);
  }
  return refuse(error, log);
}

// With its numeric references decoded too: their "&" would come back as "&amp;".
bool readPlainContent(const TreeNode& node, DataBuffer& out) {
  XmlText text;
  text.assign(node.storedContent());
  if (!node.isCdata()) text.shrink(xml::decodeEntitiesAndNumbers);
  return out.append(text.view());
}

bool storeZipped(DataBuffer& bytes, TreeNode& node, LogBase& log) {
  if (!applyDeflate(Direction::Store, bytes, log) || !storeBase64(bytes, node)) return false;
  node.setCdata(true);
  return true;
}

constexpr const char* kNoBase64 = "Failed to decode base64 data";

}  // namespace

// ---- Bytes ----

bool ClsXml::setBinaryContent(const DataBuffer& data, bool zip, bool encrypt, const char* password, LogBase& log) {
  const Lock lock(*this);
  if (data.isEmpty() || (!zip && !encrypt)) return storeBase64(data, *m_node);
  DataBuffer bytes;
  return bytes.appendDb(data) && (!zip || applyDeflate(Direction::Store, bytes, log)) &&
         (!encrypt || applyCipher(Direction::Store, password, bytes, log)) && storeBase64(bytes, *m_node);
}

bool ClsXml::getBinaryContent(bool unzip, bool decrypt, const char* password, DataBuffer& out, LogBase& log) {
  const Lock element(*this);
  out.clear();
  const std::string_view text = element->storedContent();
  if (text.empty()) return true;
  const bool ok = ContentCoding::decodeBase64(text.data(), text.size(), out) &&
                  (!decrypt || applyCipher(Direction::Restore, password, out, log)) &&
                  (!unzip || applyDeflate(Direction::Restore, out, log));
  if (!ok) out.clear();
  return ok;
}

bool ClsXml::SetBinaryContent(const DataBuffer& data, bool zip, bool encrypt, const XString& password) {
  const XmlFrame frame(*this, "SetBinaryContent");
  return setBinaryContent(data, zip, encrypt, password.getUtf8(), frame.log);
}

bool ClsXml::SetBinaryContentFromFile(const XString& path, bool zip, bool encrypt, const XString& password) {
  const LightFrame frame(*this, "SetBinaryContentFromFile");
  frame.log.LogDataX("path", path);
  frame.log.LogDataLong("zipFlag", zip);
  frame.log.LogDataLong("encryptFlag", encrypt);
  DataBuffer data;
  if (!data.loadFileUtf8(path.getUtf8(), &frame.log)) return false;
  frame.log.LogDataUint32("numBytes", data.getSize());
  const bool ok = setBinaryContent(data, zip, encrypt, password.getUtf8(), frame.log);
  logSuccessFailed(ok);
  return ok;
}

bool ClsXml::GetBinaryContent(bool unzip, bool decrypt, const XString& password, DataBuffer& out) {
  const XmlFrame frame(*this, "GetBinaryContent");
  return getBinaryContent(unzip, decrypt, password.getUtf8(), out, frame.log);
}

bool ClsXml::SaveBinaryContent(const XString& path, bool unzip, bool decrypt, const XString& password) {
  const LightFrame frame(*this, "SaveBinaryContent");
  DataBuffer bytes;
  return getBinaryContent(unzip, decrypt, password.getUtf8(), bytes, frame.log) &&
         FileSys::writeFileDb(path.getUtf8(), bytes, &frame.log);
}

// ---- The text of the element ----

bool ClsXml::EncryptContent(const XString& password) {
  const XmlFrame frame(*this, "EncryptContent");
  DataBuffer bytes;
  return !m_node->hasContent() ||
         (readPlainContent(*m_node, bytes) && setBinaryContent(bytes, false, true, password.getUtf8(), frame.log));
}

bool ClsXml::DecryptContent(const XString& password) {
  const XmlFrame frame(*this, "DecryptContent");
  if (!m_node->hasContent()) return true;
  DataBuffer bytes;
  const bool ok = readBase64(*m_node, bytes, "Failed to decrypt data, Base64 data is invalid", frame.log) &&
                  applyCipher(Direction::Restore, password.getUtf8(), bytes, frame.log);
  if (ok) m_node->setContent(bytes.view());
  return ok;
}

bool ClsXml::ZipContent() {
  const XmlFrame frame(*this, "ZipContent");
  DataBuffer bytes;
  return !m_node->hasContent() || (readPlainContent(*m_node, bytes) && storeZipped(bytes, *m_node, frame.log));
}

bool ClsXml::UnzipContent() {
  const XmlFrame frame(*this, "UnzipContent");
  if (!m_node->hasContent()) return true;
  DataBuffer bytes;
  const bool ok =
      readBase64(*m_node, bytes, kNoBase64, frame.log) && applyDeflate(Direction::Restore, bytes, frame.log);
  if (ok) m_node->setContent(bytes.view());
  return ok;
}

// ---- The subtree ----

bool ClsXml::ZipTree() {
  const XmlFrame frame(*this, "ZipTree");
  StringBuffer text;
  DataBuffer bytes;
  const bool ok =
      m_node->emitXml({.compact = true}, text) && bytes.takeSb(text) && storeZipped(bytes, *m_node, frame.log);
  if (ok) m_node->removeAllChildren();
  return ok;
}

bool ClsXml::UnzipTree() {
  const LightFrame frame(*this, "UnzipTree");
  DataBuffer bytes;
  if (!Lock(*this)->hasContent()) return true;
  if (const Lock lock(*this); !readBase64(*m_node, bytes, kNoBase64, frame.log)) return false;
  const bool expanded = applyDeflate(Direction::Restore, bytes, frame.log);
  const NodeRef root = expanded ? TreeNode::parseXmlDb(bytes, false) : NodeRef();
  if (!root) return refuse("Failed to parse unzipped XML", frame.log);
  const TreeLock documents(*m_node, *root);
  m_node->copyContentFrom(*root);
  while (TreeNode* child = root->getFirstChild()) m_node->insertTreeAt(TreeNode::kAtEnd, *child);
  return true;
}

}  // namespace tolvane

// The XML form of an e-mail: that of a MIME message, with the recipients that no message shows.
#include "core/log/log_base.h"
#include "mail/message/email2.h"
#include "mail/mime/mime_xml.h"
#include "xml/tree/tree_node.h"

namespace tolvane {

bool Email2::getEmailXmlText(bool withDeclaration, StringBuffer& out, LogBase& log) {
  const NodeRef root = TreeNode::createRoot("mime_message");
  // getEmailXml is const and only reads m_transferEncoding, so the encodings must be chosen before
  // the tree is built.
  chooseTransferEncodings(log);
  return getEmailXml(*root, log) && emitMailXml(*root, withDeclaration, out);
}

bool Email2::getEmailXml(TreeNode& element, LogBase& log) const {
  const LogContextExitor context(log, "getEmailXml");
  if (!m_header.mimeHeaderToXml(element, m_common->codePage(), &*m_bcc, log)) return false;
  TreeNode* const body = appendXmlBody(element, *m_body, m_transferEncoding);
  if (!body) return false;
  // Each part runs this same method on its own mime_message element. The first failure ends the
  // whole walk and leaves the tree half built.
  for (const Part& part : *m_parts) {
    TreeNode* const subpart = body->appendNewChild("subpart");
    TreeNode* const message = subpart ? subpart->appendNewChild("mime_message") : nullptr;
    if (!message || !part->getEmailXml(*message, log)) return false;
    // A signature covers the exact bytes of a part, so a signed part that is still unmodified also
    // carries them as received.
    const bool isSigned = isMultipartSigned() && !part->typeContains("-signature") && !part->isModified();
    if (isSigned) appendXmlReceived(*message, part->m_received);
  }
  return true;
}

}  // namespace tolvane

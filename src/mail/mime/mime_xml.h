// What the XML forms of MIME messages and of e-mails have in common. Any thread.
#pragma once

namespace tolvane {

class DataBuffer;
class StringBuffer;
class TreeNode;
struct ReceivedText;

// Appends the body of a part to its "mime_message" element, behind the header: as text, or in its transfer encoding.
// What XML can't hold as text is written, and labelled, as base64.
TreeNode* appendXmlBody(TreeNode& message, const DataBuffer& bytes, const StringBuffer& encoding);

// Appends the whole document. Characters that none may hold, but fields from outside do, are left out.
bool emitMailXml(TreeNode& root, bool withDeclaration, StringBuffer& out);

// The exact bytes of a part that somebody has signed. Without them nobody could check the signature.
void appendXmlReceived(TreeNode& message, const ReceivedText& received);

}  // namespace tolvane

// The XML form of header fields.
#include "core/lists/arrays.h"
#include "core/log/log_base.h"
#include "core/string/text_view.h"
#include "mail/mime/content_type.h"
#include "mail/mime/email_address.h"
#include "mail/mime/mime_header.h"
#include "xml/tree/tree_node.h"

namespace tolvane {

bool MimeField::mimeFieldToXml(TreeNode& parent, uint32_t codePage, const MimeControl& control, LogBase& log) const {
  StringBuffer tag(m_mfName.view());
  tag.toLowerCase();
  TreeNode* const element = parent.appendNewChild(tag.view());
  if (!element) return false;
  const auto is = [&tag](std::initializer_list<std::string_view> names) {
    return std::find(names.begin(), names.end(), tag.view()) != names.end();
  };
  const bool isMailbox = is({"return-path", "qxx-bounce-address", "from", "sender", "reply-to"});
  if (isMailbox || is({"to", "cc", "bcc", "x-rcpt-to"})) {
    ExtPtrArray list;
    list.ownsObjects = true;
    if (isMailbox) {
      auto* mailbox = _qxEmailAddress::createNewObject();
      if (!mailbox || !list.appendObject(mailbox)) return false;
      if (!mailbox->loadSingleEmailAddr(m_value.getString(), log)) list.deleteAll();
    } else {
      _qxEmailAddress::parseEmailAddressList(m_value.getString(), list, log);
    }
    for (int i = 0; i < list.getSize(); ++i) static_cast<_qxEmailAddress*>(list.elementAt(i))->toXml(*element);
    if (list.getSize() == 0) element->appendNewChild("description", m_value.view());
  } else if (is({"content-type", "content-disposition"})) {
    HeaderParams params(m_value.view());
    element->setContent(params.leading());
    while (params.next()) {
      StringBuffer name(params.name), value;
      name.replaceAllOccurrences("*", "__ASTERISK__");
      params.appendValue(value);
      element->attributes().addAttribute(name.view(), value.view());
    }
  } else {
    StringBuffer value;
    emitMfEncodedValue(value, codePage, control, log);
    element->setContent(value.view());
  }
  return true;
}

}  // namespace tolvane

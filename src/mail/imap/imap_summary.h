// What a server tells about a message that was not downloaded: flags, size, header, and the tree of its parts.
#pragma once
#include <cstdint>
#include <vector>

#include "core/lists/arrays.h"
#include "core/string/string_buffer.h"
#include "mail/imap/imap_result_set.h"

namespace tolvane {

// A part of a message. Texts are as the server sent them.
class ImapMsgPart : public TolvaneObject {
 public:
  bool isType(const char* type, const char* subType = nullptr) const {
    return m_type.equalsIgnoreCase(type) && (!subType || m_subType.equalsIgnoreCase(subType));
  }

  bool m_isAttachment = false;
  StringBuffer m_partNumber;  // "2.1"; empty for the outermost part
  StringBuffer m_type, m_subType;
  StringBuffer m_disposition;  // empty for none
  StringBuffer m_filename;     // of the disposition
  StringBuffer m_name;         // of the content type
  StringBuffer m_charset;
  StringBuffer m_contentId;
  StringBuffer m_encoding;
  StringBuffer m_size;  // decimal, in octets
};

class ImapAttachment : public TolvaneObject {
 public:
  StringBuffer m_encoding, m_partNumber, m_charset;
  StringBuffer m_filename;  // as the e-mail has it
  int32_t m_size = 0;
};

class ImapMsgSummary : public TolvaneObject {
 public:
  ImapMsgSummary() { m_attachments.ownsObjects = m_parts.ownsObjects = true; }

  ImapMsgPart* partAt(int i) const { return static_cast<ImapMsgPart*>(m_parts.elementAt(i)); }
  ImapAttachment* attachmentAt(int i) const { return static_cast<ImapAttachment*>(m_attachments.elementAt(i)); }
  // Those right below the top that are no attachments. None when all are such: then nothing would be saved.
  std::vector<ImapMsgPart*> findBodyParts() const;
  void logParts(LogBase& log) const;

  // Reads the text behind BODYSTRUCTURE. Parts that can't be read are left out, and false tells so.
  bool parseBodyStructure(ImapCursor& text, LogBase& log);

  uint32_t m_number = 0;  // in the mailbox, at that moment
  uint32_t m_uid = 0;
  bool m_isUid = false;
  StringBuffer m_header;
  ImapFlags m_flags;
  uint32_t m_size = 0;
  ExtPtrArray m_attachments;
  ExtPtrArray m_parts;  // a multipart before its children

 private:
  void findAttachments(LogBase& log);
};

}  // namespace tolvane

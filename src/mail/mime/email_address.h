// One mailbox of an address field: a name to show, and the address. Lists of them are ExtPtrArrays that own them. One
// thread at a time may use an object.
//
// Names and addresses from outside can't add a recipient or a line when they are written.
#pragma once
#include <cstdint>
#include <string_view>

#include "core/object/object.h"
#include "core/string/string_buffer.h"

namespace tolvane {

class TreeNode;
class ExtPtrArray;
class LogBase;

class _qxEmailAddress : public TolvaneObject {
 public:
  static _qxEmailAddress* createNewObject();  // null when memory runs out
  void clear();
  void set(std::string_view name, std::string_view address);  // without line ends
  void copyFrom(const _qxEmailAddress& other);

  // Reads one mailbox; false, and empty, when there is none. Encoded words in the name stay as they are.
  bool loadSingleEmailAddr(const char* text, LogBase& log);
  // Appends one record for each mailbox. False for a null text, and behind 100,000 mailboxes.
  // For a field that names one mailbox, mostly: what stands before its brackets is the name, whatever it holds.
  static void parseOneOrSeveral(const char* text, ExtPtrArray& list, LogBase& log);
  static bool parseEmailAddressList(const char* text, ExtPtrArray& list, LogBase& log);
  void decodeName(LogBase& log);  // the encoded words in it
  void encodeHost();  // in Punycode, where it has letters of other scripts: few servers take them in a header

  // Appends the value of an address field, folded between mailboxes. Names with special characters get quotes, those
  // with characters that are no ASCII become encoded words; when neither is asked for, names are written as they are,
  // for people to read. Code page 0 is UTF-8.
  static void emitAsMimeField(const ExtPtrArray& list, uint32_t codePage, bool quoteSpecials, bool encodeNonAscii,
                              bool qEncoding, StringBuffer& out, LogBase& log);
  bool emitSelfAsMimeField(uint32_t codePage, bool quoteSpecials, bool encodeNonAscii, bool qEncoding,
                           StringBuffer& out, LogBase& log) const;

  bool replaceStrings(const char* find, const char* replacement);  // in name and address; true when it found one
  bool toXml(TreeNode& parent) const;                              // as <address><addr/><name/></address>

  // What follows the "@" of an address, with or without a name; a text without "@" is the domain itself. Replaces what
  // out holds.
  static bool getEmailDomain(const char* text, StringBuffer& out, LogBase& log);

  StringBuffer m_friendlyName;
  StringBuffer m_address;
};

}  // namespace tolvane

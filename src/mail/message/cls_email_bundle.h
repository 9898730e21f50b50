// The public class EmailBundle: a list of e-mails, which are read from their bytes when somebody asks for them. Any
// thread may call it. The mail clients fill and return bundles.
//
// An e-mail that a bundle gives is its own: changes to it are changes in the bundle. AddEmail takes a copy.
#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <vector>

#include "core/call/cls_base.h"
#include "mail/message/email_container.h"
#include "pki/certstore/system_certs.h"

namespace tolvane {

class ClsStringArray;

/// A list of e-mails.
class ClsEmailBundle : public ClsBase, public SystemCertsHolder {
 public:
  static constexpr uint32_t kClassCode = 9;
  static ClsEmailBundle* createNew();  // null when memory runs out

  /// The number of e-mails.
  int32_t get_MessageCount();

  /// Appends an e-mail.
  bool AddEmail(ClsEmail* email);
  /// An e-mail by its index.
  ClsEmail* GetEmail(int32_t index);
  /// The first e-mail that has a header field with exactly this value.
  ClsEmail* FindByHeader(const XString& name, const XString& value);
  /// The ids of the e-mails on their POP3 server.
  ClsStringArray* GetUidls();
  /// Removes the e-mail with the same `Uidl`, or else with the same Message-ID.
  bool RemoveEmail(ClsEmail* email);
  /// Removes an e-mail by its index.
  bool RemoveEmailByIndex(int32_t index);
  /// Sorts by date.
  void SortByDate(bool ascending);
  /// Sorts by the first recipient.
  void SortByRecipient(bool ascending);
  /// Sorts by sender.
  void SortBySender(bool ascending);
  /// Sorts by subject.
  void SortBySubject(bool ascending);

  /// All e-mails as XML, the last one first.
  bool GetXml(XString& out);
  /// Saves all e-mails to a file, as XML.
  bool SaveXml(const XString& path);
  /// Appends the e-mails of an XML file.
  bool LoadXml(const XString& path);
  /// Appends the e-mails of an XML text.
  bool LoadXmlString(const XString& xml);

  // ---- For other classes. These take the lock. ----

  bool addReceived(DataBuffer& mime, ClientFields fields);       // from a server; it may be a header alone
  bool addEmailObject(Ref<ClsEmail> email);                      // false for null
  Ref<ClsEmail> getEmailReference(int32_t index, LogBase& log);  // null when there is none
  void removeAllEmails();
  // The caller may change an e-mail, or refuse it, before it goes into the bundle.
  using Accept = std::function<bool(Email2&)>;
  bool addFromFile(DataBuffer& mime, const Accept& accept, LogBase& log);  // read later, unless somebody may refuse it
  bool loadXmlSb(std::string_view xml, const Accept& accept, LogBase& log);
  bool loadXmlFile(const XString& path, const Accept& accept, LogBase& log);

  bool toXString(XString& out) override;
  void releaseResources() override { removeAllEmails(); }
  int64_t heapBytes() const override { return m_heapBytes; }

 private:
  ClsEmailBundle() { m_classCode = kClassCode; }

  struct Entry {
    std::unique_ptr<_clsEmailContainer> mail;
    int64_t size = 0;
  };
  // All of these need the lock.
  bool add(std::unique_ptr<_clsEmailContainer> mail);
  void countBytes(Entry& entry);
  void remove(size_t index);
  bool removeByField(std::string_view value, void (*getValue)(ClsEmail&, StringBuffer&), LogBase& log);
  Ref<ClsEmail> headerAt(size_t index, LogBase& log);
  Ref<ClsEmail> emailAt(int32_t index, LogBase& log);
  template <class GetKey>
  void sort(bool ascending, GetKey getKey);
  void sortByText(bool ascending, void (*getText)(ClsEmail&, StringBuffer&));
  bool getBundleXml(StringBuffer& out, LogBase& log);  // appends

  std::vector<Entry> m_emails;
  std::atomic<int64_t> m_heapBytes{0};
};

}  // namespace tolvane

// A vault: one XML document with certificates and their private keys, which are encrypted under
// a master password. It is shared, and any thread may call it.
//
//   <vault>
//     <certFiles> <cert>...</cert> </certFiles>                                                those added singly
//     <pfxFiles> <pfx> <encryptedPassword/> <certs> <cert>...</cert> </certs> </pfx> </pfxFiles>   those of one file
//   </vault>
#pragma once
#include <string>
#include <vector>

#include "core/bytes/secure_data.h"
#include "core/lists/text_map.h"
#include "pki/x509/certificate.h"
#include "xml/cls_xml.h"

namespace tolvane {

class CertMgr : public RefCountedObject {
 public:
  CertMgr();  // with the master password of the environment variable TOLVANE_VAULT_PASSWORD, else "default"

  void getMasterPassword(XString& out);
  // What the old password opens goes over to the new one. Other keys stay as they are: a document that was loaded may
  // have been saved under the new one.
  void setMasterPassword(const XString& password);

  // A certificate that is in the document is passed over with success. Private keys go in with them.
  bool importCertificate(Certificate& cert, LogBase& log);
  bool importFile(const std::vector<Ref<Certificate>>& certs, const XString& filePassword, LogBase& log);

  // Those of documents that were replaced count too. A certificate is new, and has its key if that can be decrypted.
  int numCerts();
  Ref<Certificate> getCertByIndex(int index, LogBase& log);

  bool loadXml(const XString& text, LogBase& log);
  bool loadXmlFile(const char* path, LogBase& log);
  // False when a key is under another password than the one that was set: nobody could open them all later.
  bool getXml(XString& out, LogBase& log);       // replaces out
  bool saveXml(const char* path, LogBase& log);  // for its owner's eyes only

 private:
  struct Entry {
    Ref<TolvaneX509> x509;
    std::string encryptedKey;  // base64; empty for none
    XmlPtr element;            // none for an entry of an earlier document
  };

  XmlPtr section(const char* tag, LogBase& log);
  bool importUnder(ClsXml& parent, Certificate& cert, LogBase& log);
  bool storeKey(Entry& entry, Certificate& cert, LogBase& log);
  Entry& entryFor(const Ref<TolvaneX509>& cert);
  bool indexElement(XmlPtr element, LogBase& log);
  bool indexChildren(ClsXml* parent, LogBase& log);
  bool takeDocument(XmlPtr document, LogBase& log);
  bool encryptSecret(const DataBuffer& secret, StringBuffer& base64, LogBase& log);
  bool decryptSecret(std::string_view base64, DataBuffer& out);
  bool openKey(const Entry& entry, DataBuffer& der);
  bool checkOnePassword(LogBase& log);

  XmlPtr m_document;
  std::vector<Entry> m_entries;
  TextMap<size_t, std::string_view> m_byDer;  // these texts lie in the entries
  DataBuffer m_protectKey;
  qxSecureString m_masterPassword;
  bool m_hasOwnSecrets = false;  // under the master password, which was set or used for a new key
};

}  // namespace tolvane

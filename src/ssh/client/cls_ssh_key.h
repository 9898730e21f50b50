// The public class SshKey: one key for SSH logins, public or private, in the file forms of SSH programs. Any thread may
// call it.
#pragma once
#include "core/bytes/secure_data.h"
#include "core/call/cls_base.h"
#include "crypto/keys/public_key.h"

namespace tolvane {

class ClsSshKey : public ClsBase {
 public:
  ClsSshKey();
  static ClsSshKey* createNew();  // null when memory runs out

  void get_Comment(XString& out);
  void put_Comment(const XString& comment);
  void get_Password(XString& out);  // of private keys that are read or written
  void put_Password(const XString& password);
  bool get_IsRsaKey();
  bool get_IsDsaKey();
  bool get_IsPrivateKey();

  // These wipe what they are given. A private key may also come as the path of its file.
  bool FromOpenSshPrivateKey(XString&& text);
  bool FromPuttyPrivateKey(XString&& text);
  bool FromOpenSshPublicKey(const XString& line);
  bool FromRfc4716PublicKey(const XString& text);
  bool FromXml(XString&& text);
  bool GenerateRsaKey(int32_t bits, int32_t exponent);  // which is 65537, whatever is asked for
  bool GenerateDsaKey(int32_t bits);

  bool GenFingerprint(XString& out);
  bool ToOpenSshPrivateKey(bool encrypt, XString& out);
  bool ToPuttyPrivateKey(bool encrypt, XString& out);
  bool ToOpenSshPublicKey(XString& out);
  bool ToRfc4716PublicKey(XString& out);
  bool ToXml(XString& out);

  bool LoadText(const XString& path, XString& out);
  bool SaveText(const XString& text, const XString& path);  // a private key's file is for its owner alone

  bool copyToPublicKey(_qxPublicKey& holder, LogBase& log);  // false when there is no key

 private:
  bool getPassword(XString& out, LogBase& log) {
    return m_password.isEmpty() || m_password.getSecString(m_secret, out, log);
  }
  bool loadPrivate(XString& text, LogBase& log);
  bool loadPrivatePem(const XString& text, LogBase& log);
  bool loadPutty(const XString& text, LogBase& log);

  _qxPublicKey m_key;
  XString m_comment;
  DataBuffer m_secret;  // what the password is encrypted with
  qxSecureString m_password;
};

}  // namespace tolvane

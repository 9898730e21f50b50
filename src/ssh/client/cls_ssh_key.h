// The public class SshKey: one key for SSH logins, public or private, in the file forms of SSH programs. Any thread may
// call it.
#pragma once
#include "core/bytes/secure_data.h"
#include "core/call/cls_base.h"
#include "crypto/keys/public_key.h"

namespace tolvane {

/// A key for SSH logins, in the forms of OpenSSH, PuTTY and RFC 4716.
class ClsSshKey : public ClsBase {
 public:
  ClsSshKey();
  static ClsSshKey* createNew();  // null when memory runs out

  /// The comment of the key.
  void get_Comment(XString& out);
  void put_Comment(const XString& comment);
  /// The password of private keys that are read or written. Set it before.
  void get_Password(XString& out);
  void put_Password(const XString& password);
  /// Whether it is an RSA key.
  bool get_IsRsaKey();
  /// Whether it is a DSA key.
  bool get_IsDsaKey();
  /// Whether it is a private key.
  bool get_IsPrivateKey();

  // These wipe what they are given. A private key may also come as the path of its file.
  /// Reads a private key, from a text or a path.
  bool FromOpenSshPrivateKey(XString&& text);
  /// Reads a private key of PuTTY, from a text or a path. An encrypted one must be of version 2.
  bool FromPuttyPrivateKey(XString&& text);
  /// Reads a public key, such as a line of `authorized_keys`.
  bool FromOpenSshPublicKey(const XString& line);
  /// Reads a public key in the form of RFC 4716.
  bool FromRfc4716PublicKey(const XString& text);
  /// Reads a key from XML.
  bool FromXml(XString&& text);
  /// Makes a new RSA key, of 2048 bits or more. The exponent is always 65537.
  bool GenerateRsaKey(int32_t bits, int32_t exponent);
  /// Makes a new DSA key.
  bool GenerateDsaKey(int32_t bits);

  /// The fingerprint of the key, in the form of `Ssh.HostKeyFingerprint`. For Ed25519 keys `ssh-keygen` prints another: to
  /// check a server, load the line that is known for it with `FromOpenSshPublicKey`, and compare both fingerprints.
  bool GenFingerprint(XString& out);
  /// The private key for OpenSSH, encrypted with `Password` if you like. Ed25519 keys have no such form here.
  bool ToOpenSshPrivateKey(bool encrypt, XString& out);
  /// The private key for PuTTY, encrypted with `Password` if you like.
  bool ToPuttyPrivateKey(bool encrypt, XString& out);
  /// The public key as a line for `authorized_keys`.
  bool ToOpenSshPublicKey(XString& out);
  /// The public key in the form of RFC 4716.
  bool ToRfc4716PublicKey(XString& out);
  /// The key as XML.
  bool ToXml(XString& out);

  /// The text of any file.
  bool LoadText(const XString& path, XString& out);
  /// Writes a text to a file. If it is a private key, only you can read the file.
  bool SaveText(const XString& text, const XString& path);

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

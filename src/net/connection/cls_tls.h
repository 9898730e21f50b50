// The TLS settings that many public classes share, with those of TCP (cls_tcp.h, which also tells about the lock).
#pragma once
#include "net/connection/cls_tcp.h"
#include "net/connection/connection_settings.h"
#include "pki/cert/cls_cert_chain.h"
#include "pki/certstore/system_certs.h"

namespace tolvane {

class ClsCert;

// What SslProtocol stands for. Versions are 30 for SSL 3.0 and 31 to 33 for TLS 1.0 to 1.2.
enum SslProtocolCode : int32_t {
  kSslDefault = 0,
  kSsl30 = 30,
  kTls10 = 31,
  kTls11 = 32,
  kTls12 = 33,
  kTls10OrLower = 100,
  kTls11OrLower = 111,
  kTls10OrHigher = 331,
  kTls11OrHigher = 332,
  kTls12OrHigher = 333,
};

class _clsTls : public _clsTcp, public SystemCertsHolder {
 public:
  /// The certificate, with its private key, that a server gets to see when it asks for one. A failure leaves none.
  bool SetSslClientCert(ClsCert* cert);
  /// The client certificate with its private key from PEM, as a text or a path.
  bool SetSslClientCertPem(const XString& pemOrPath, const XString& password);
  /// The client certificate with its private key from a PFX file.
  bool SetSslClientCertPfx(const XString& path, const XString& password);

  /// Names of the cipher suites to offer, with commas between; `best-practices` leaves out the weak ones. Empty: all.
  void get_SslAllowedCiphers(XString& out) { read(m_sslAllowedCiphers, out); }
  void put_SslAllowedCiphers(const XString& ciphers);  // which may also name the smallest RSA key: "rsa2048"
  /// The versions of TLS to use, such as `TLS 1.1` or `TLS 1.2 or higher`, which is also what an unknown name means;
  /// `default`: all.
  void get_SslProtocol(XString& out);
  void put_SslProtocol(const XString& name);
  /// The public keys that the server may have: hash, encoding and fingerprints, such as `sha256, base64, K87o...`.
  /// Empty: any.
  void get_TlsPinSet(XString& out) { read(m_tlsPinSet, out); }
  void put_TlsPinSet(const XString& pins) { write(m_tlsPinSet, pins); }
  /// Connects only to servers that prove their name with a valid certificate. It is off at first.
  bool get_RequireSslCertVerify() { return read(m_requireSslCertVerify); }
  void put_RequireSslCertVerify(bool on) { write(m_requireSslCertVerify, on); }
  /// The version of TLS that the connection uses.
  virtual void get_TlsVersion(XString& out);
  /// The cipher suite that the connection uses.
  virtual void get_TlsCipherSuite(XString& out);

  // For the connection.
  void setNegotiated(const char* version, const char* cipherSuite);  // takes the lock
  bool checkRsaKeySize(uint32_t bits, LogBase& log) const;
  SharedCertChain getClientCertChain() { return read(m_clientCertChain); }  // may be none
  void copyTlsSettingsFrom(_clsTls& other);  // What that leaves open stays: who wants safe connections still gets them
  void replaceSettings(const _clsTls& by);   // and the proxies, also by none. The way through SSH stays
  ConnectionSettings connectionSettings();

  XString m_sslAllowedCiphers;  // in small letters
  uint32_t m_minRsaKeyBits = 1024;
  int32_t m_sslProtocol = kSslDefault;  // a SslProtocolCode
  XString m_tlsPinSet;                  // the server's keys, if it must have one of them
  bool m_requireSslCertVerify = false;
  bool m_quietTlsLogging = false;  // leaves what was negotiated out of the verbose log

 protected:
  // A new client certificate does not count for connections that are kept open.
  virtual void closeAllConnectionsHook() {}

 private:
  bool installClientCert(const char* method, auto build);

  SharedCertChain m_clientCertChain;
  StringBuffer m_tlsVersion, m_tlsCipherSuite;
};

// The chain of a certificate with its private key, for a client or a server; null when it cannot be built. Issuers come
// from `known`, which may get some more.
ClsCertChain* buildSslClientCertChain(ClsCert& cert, SystemCerts& known, LogBase& log);
ClsCertChain* buildSslClientCertChainPem(const XString& pemOrPath, const XString& password, SystemCerts& known,
                                         LogBase& log);
ClsCertChain* buildSslClientCertChainPfx(const XString& path, const XString& password, SystemCerts& known,
                                         LogBase& log);

}  // namespace tolvane

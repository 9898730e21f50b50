// The public class Upload: posts form parameters and files to a web server, as a browser's form does, while the caller
// waits or while he looks on. Any thread may call it. Its settings and figures can be read during an upload.
#pragma once
#include <atomic>
#include <string>
#include <utility>
#include <vector>

#include "core/bytes/data_buffer.h"
#include "core/object/ref.h"
#include "http/message/http_request_data.h"
#include "net/connection/cls_tls.h"

namespace tolvane {

class HttpReader;
class ProgressEvent;
class Socket2;
class SocketParams;

/// Posts parameters and files to a web server, as a browser's form does, while you wait or in the background.
class ClsUpload : public _clsTls {
 public:
  static ClsUpload* createNew() { return new ClsUpload; }
  ClsUpload();
  ~ClsUpload() override;

  /// Adds a form field.
  void AddParam(const XString& name, const XString& value);
  /// Adds a file under the name of a form field. It is opened when it is sent.
  void AddFileReference(const XString& name, const XString& path);
  /// Sets a header field; an empty value removes it.
  void AddCustomHeader(const XString& name, const XString& value);
  /// Removes the form fields.
  void ClearParams();
  /// Removes the files.
  void ClearFileReferences();

  /// Uploads and waits for the answer.
  bool BlockingUpload(ProgressEvent* events);
  /// Starts the upload in the background: `UploadInProgress` tells until when, `UploadSuccess` how it ended. The end of
  /// the script, which doesn't wait for it, cuts it off.
  bool BeginUpload();
  /// Ends an upload that runs in the background.
  void AbortUpload();
  /// The whole request as it would be sent.
  bool UploadToMemory(DataBuffer& out);

  /// The host to upload to.
  void get_Hostname(XString& out) { read(m_hostname, out); }
  void put_Hostname(const XString& host);  // a URL gives its host
  /// The port of the server.
  int32_t get_Port() { return read(m_port); }
  void put_Port(int32_t port) { write(m_port, port); }
  /// Uses TLS.
  bool get_Ssl() { return read(m_ssl); }
  void put_Ssl(bool ssl) { write(m_ssl, ssl); }
  /// The path on the server.
  void get_Path(XString& out) { read(m_path, out); }
  void put_Path(const XString& path) { write(m_path, path); }
  /// The login for the server.
  void get_Login(XString& out) { read(m_login, out); }
  void put_Login(const XString& login) { write(m_login, login); }
  /// The password for the server.
  void get_Password(XString& out) { read(m_password, out); }
  void put_Password(const XString& password) { write(m_password, password); }
  /// The HTTP proxy's host name; empty: none.
  void get_ProxyDomain(XString& out) { read(m_proxyHost, out); }
  void put_ProxyDomain(const XString& host) { write(m_proxyHost, host); }
  /// The port of the HTTP proxy.
  int32_t get_ProxyPort() { return read(m_proxyPort); }
  void put_ProxyPort(int32_t port) { write(m_proxyPort, port); }
  /// The login for the HTTP proxy.
  void get_ProxyLogin(XString& out) { read(m_proxyLogin, out); }
  void put_ProxyLogin(const XString& login) { write(m_proxyLogin, login); }
  /// The password for the HTTP proxy.
  void get_ProxyPassword(XString& out) { read(m_proxyPassword, out); }
  void put_ProxyPassword(const XString& password) { write(m_proxyPassword, password); }
  /// Asks the server whether it wants the upload before the body is sent, as at first.
  bool get_Expect100Continue() { return read(m_expect100Continue); }
  void put_Expect100Continue(bool expect) { write(m_expect100Continue, expect); }
  /// Milliseconds without progress after which the upload gives up.
  int32_t get_IdleTimeoutMs() { return read(m_idleTimeout).forScript(); }
  void put_IdleTimeoutMs(int32_t ms) { write(m_idleTimeout, MaxWait::ofScript(ms)); }
  /// The size of the pieces that are sent at once, in bytes.
  int32_t get_ChunkSize() { return int32_t(read(m_chunkSize)); }
  void put_ChunkSize(int32_t bytes);  // of the pieces that are sent at once: 300 to 3000000
  void put_BandwidthThrottleUp(int32_t bytesPerSecond) override;

  // Of the upload that runs, or of the last one.
  /// Whether the upload still runs.
  bool get_UploadInProgress() const { return m_inProgress; }
  /// Whether the last upload arrived.
  bool get_UploadSuccess() const { return m_success; }
  /// The bytes of the whole upload, header and body; 4294967295 stands for more.
  int64_t get_TotalUploadSize() const { return in32Bits(m_totalSize); }
  /// How many bytes of the upload were sent; 4294967295 stands for more.
  int64_t get_NumBytesSent() const { return in32Bits(m_numSent); }
  /// How much of the upload was sent, from 0 to 100.
  int32_t get_PercentUploaded() const;
  /// The status of the answer, such as 200.
  int32_t get_ResponseStatus() { return read(m_responseStatus); }
  /// The header of the answer.
  void get_ResponseHeader(XString& out) { read(m_responseHeader, out); }
  /// The body of the answer.
  void get_ResponseBody(DataBuffer& out);

  int64_t heapBytes() const override { return m_paramBytes + m_responseBytes; }

 private:
  struct Request;
  class Sink;

  static int64_t in32Bits(uint64_t n) { return int64_t(std::min<uint64_t>(n, UINT32_MAX)); }
  bool buildRequest(Request& request, LogBase& log);
  void buildHead(Request& request, LogBase& log) const;
  bool uploadToServer(SocketParams& sp, LogBase& log);
  bool sendAndReceive(Socket2& connection, Request& request, SocketParams& sp, LogBase& log);
  bool readAnswer(HttpReader& reader, bool isInterimExpected, SocketParams& sp, LogBase& log);

  XString m_hostname, m_path, m_login, m_proxyHost, m_proxyLogin, m_userAgent;
  XBurnAfterUsing m_password, m_proxyPassword;
  int32_t m_port = 80, m_proxyPort = 80;
  bool m_ssl = false, m_expect100Continue = true;
  MaxWait m_idleTimeout = MaxWait::ms(30000);
  uint32_t m_chunkSize = 65535;
  std::vector<std::pair<std::string, std::string>> m_params, m_files, m_customHeaders;

  Ref<Socket2> m_connection;  // of the upload that runs
  std::atomic<bool> m_inProgress{false}, m_success{false}, m_abortWanted{false};
  std::atomic<uint64_t> m_totalSize{0}, m_numSent{0};
  std::atomic<int64_t> m_paramBytes{0}, m_responseBytes{0};
  int32_t m_responseStatus = 0;
  XString m_responseHeader;
  DataBuffer m_responseBody;
};

}  // namespace tolvane

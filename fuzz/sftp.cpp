// What SFTP servers answer: packets, attributes, listings and files, in every version of the protocol.
#include "core/log/log_base.h"
#include "fuzz.h"
#include "peer_bytes.h"
#include "ssh/sftp/sftp_client.h"

using namespace tolvane;

namespace {

// Says first which version it speaks.
class Script : public SftpLink {
 public:
  Script(uint8_t version, const uint8_t* data, size_t size) : m_peer(data, size) {
    // The start of a version packet: a length of 5, the type 2 and three zero bytes of the
    // version, whose last byte is appended next. The explicit 8 is needed because the text
    // contains zeros.
    m_first.append(std::string_view("\0\0\0\5\2\0\0\0", 8));
    m_first.appendChar(version);
  }
  bool send(const void*, uint32_t, SocketParams&, LogBase&) override { return true; }
  bool receive(DataBuffer& out, MaxWait, SocketParams& sp, LogBase&) override {
    // The version packet goes out alone on the first call; the input follows from the second call
    // on.
    if (!m_first.isEmpty()) {
      out.appendDb(m_first);
      m_first.clear();
      return true;
    }
    return m_peer.receive(out, sp);
  }

 private:
  DataBuffer m_first;
  PeerBytes m_peer;
};

}  // namespace

// The first byte chooses the version and what is asked for.
FUZZ(sftp_answers, const uint8_t* data, size_t size) {
  if (size == 0) return;
  SftpClient client;
  client.settings.forceV3 = false;
  SocketParams sp;
  LogNull log;
  // Gives the versions 3 to 6. A first byte of 6 means version 5, and below 6 / 4 % 6 = 1 lists a
  // directory.
  const uint8_t version = uint8_t(3 + data[0] % 4);
  // The version packet is well formed whatever the input, so a failure to begin is an error of the
  // client.
  if (!client.begin(std::make_unique<Script>(version, data + 1, size - 1), "SSH-2.0-x", 0, MaxWait::ms(1000), sp, log))
    abort();
  std::string text;
  SFtpFileAttr attr;
  switch (data[0] / 4 % 6) {
    case 0:
      while (client.fetchAttributes(false, "a", true, false, false, attr, sp, log)) {
        DataBuffer packed;
        attr.packFileAttr(version, packed);
        SFtpFileAttr again;
        SshFields fields(packed.view());
        // Attributes that were read must survive being packed and unpacked in the same version,
        // with the same size.
        if (!again.unpackFileAttr(version, fields, log) || again.size != attr.size) abort();
      }
      break;
    case 1: {
      std::vector<SftpEntry> entries;
      // The text receives the handle from openDir and passes it on to readDir.
      if (client.openDir(false, "a", text, sp, log)) client.readDir(false, text, FileMatchingSpec(), entries, sp, log);
      break;
    }
    case 2: {
      DataBuffer out;
      // The content comes out of the input, so a successful download cannot be larger than it.
      if (client.downloadToDb("a", out, sp, log) && out.getSize() > size) abort();
      break;
    }
    case 3: {
      DataBuffer content;
      content.appendCharN('a', 100000);
      client.uploadFileFromDb("a", content, sp, log);
      break;
    }
    case 4:
      // Goes on until one of the two requests fails, as it does at the latest when the input is
      // used up.
      while (client.realPath("a", "b", text, sp, log) && client.readLink("a", text, sp, log)) {
      }
      break;
    default:
      client.removeFile("a", false, sp, log);
      client.createDir("a", false, sp, log);
      client.symLink("a", "b", sp, log);
  }
}

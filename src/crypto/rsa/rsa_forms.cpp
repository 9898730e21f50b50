// RSA keys in the forms of .NET assemblies and SSH.
#include "core/bytes/data_buffer.h"
#include "core/log/refuse.h"
#include "core/string/xstring.h"
#include "crypto/keys/ssh_wire.h"
#include "crypto/rsa/rsa.h"
#include "crypto/secret.h"

namespace tolvane {

// A key blob of the Windows CryptoAPI: a header, then all numbers in little-endian order.
bool Rsa2::snkToXml(const XString& path, StringBuffer& out, LogBase& log) {
  static constexpr char kCutShort[] = "The .snk file ends before the numbers of a private key do.";
  out.clear();
  if (path.endsWithUtf8(".pem", true)) return refuse("This is a PEM file, not a .snk file.", log);
  SecretBytes file;
  if (!file.loadFileX(path, log)) return refuse("Failed to get data from file", log);
  uint32_t position = 8, magic, bits, exponent;
  if (!file.parseUint32(position, false, magic)) return refuse("failed to get magic", log);
  if (magic != 0x52534131 && magic != 0x52534132) position = 24;  // neither RSA1 nor RSA2: 12 bytes stand in front
  if (!file.parseUint32(position, true, bits) || !file.parseUint32(position, true, exponent))
    return refuse(kCutShort, log);

  out.setSecureFlag(true);
  const auto appendElement = [&out](const char* tag, const DataBuffer& value) {
    out.append3("<", tag, ">");
    out.appendBase64(value.getData(), value.getSize());
    out.append3("</", tag, ">");
  };
  const struct {
    const char* tag;
    uint32_t share;  // the modulus's bits by this number give the length in bytes
  } fields[] = {{"Modulus", 8}, {"P", 16}, {"Q", 16}, {"DP", 16}, {"DQ", 16}, {"InverseQ", 16}, {"D", 8}};
  out.append("<RSAKeyValue>");
  for (const auto& field : fields) {
    SecretBytes bytes;
    if (!file.parseBytes(position, bits / field.share, bytes)) {
      out.secureClear();
      return refuse(kCutShort, log);
    }
    bytes.reverseBytes();
    appendElement(field.tag, bytes);
    if (&field != fields) continue;
    bytes.clear();
    mp_int::appendUnsignedBytes(mp_int(exponent), bytes);
    appendElement("Exponent", bytes);
  }
  return out.append("</RSAKeyValue>");
}

bool Rsa2::sshFingerprint(const rsa_key& key, StringBuffer& out) {
  DataBuffer blob;
  return sshPutString("ssh-rsa", blob) && sshPutMpInt(key.e, blob) && sshPutMpInt(key.n, blob) &&
         sshFingerprintText("ssh-rsa", key.getModulusBitLen(), blob.view(), out);
}

}  // namespace tolvane

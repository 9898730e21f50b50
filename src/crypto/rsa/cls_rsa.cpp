// The class Rsa: its properties, and the many methods that differ only in the form of their input and output.
#include "crypto/rsa/cls_rsa.h"

#include "core/classes/cls_bin_data.h"
#include "core/log/refuse.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/secret.h"
#include "platform/system.h"
#include "text/first_letter.h"

namespace tolvane {

// Texts start out in the system's ANSI code page, so the same text can give other bytes on another
// machine until put_Charset names a charset.
ClsRsa::ClsRsa() { m_textCharset.setByCodePage(getAnsiCodePage()); }

ClsRsa* ClsRsa::createNew() { return new (std::nothrow) ClsRsa; }

void ClsRsa::get_Charset(XString& out) {
  const CritSecExitor lock(this);
  out.setFromUtf8(m_textCharset.getName());
}

// The name is normalised in a copy before the lock is taken: " UTF-8 " is looked up as "utf-8".
void ClsRsa::put_Charset(const XString& name) {
  StringBuffer plain(name.getUtf8());
  plain.removeWhitespace();
  plain.toLowerCase();
  const CritSecExitor lock(this);
  m_textCharset.setByName(plain.getString());
}

void ClsRsa::get_EncodingMode(XString& out) {
  const CritSecExitor lock(this);
  _clsEncode::get_EncodingMode(out);
}

void ClsRsa::put_EncodingMode(const XString& name) {
  const CritSecExitor lock(this);
  _clsEncode::put_EncodingMode(name);
}

int32_t ClsRsa::get_NumBits() {
  const CritSecExitor lock(this);
  return int32_t(m_key.getModulusBitLen());
}

void ClsRsa::get_OaepHash(XString& out) {
  const CritSecExitor lock(this);
  out.clear();
  hashAlgorithmName(m_oaepHash, out.getUtf8Sb_rw());
}

// Takes exact names, unlike the hash arguments of the signing and checking methods, which go
// through the loose lookup. Nothing is reported here: a hash that cannot be computed is refused
// later, when rsaEncryptBytes runs with OAEP on.
void ClsRsa::put_OaepHash(const XString& name) {
  const CritSecExitor lock(this);
  m_oaepHash = hashIdFromExactName(name.getUtf8());
}

void ClsRsa::get_OaepMgfHash(XString& out) {
  const CritSecExitor lock(this);
  out.clear();
  hashAlgorithmName(m_mgfHash, out.getUtf8Sb_rw());
}

// Independent of put_OaepHash: setting one hash leaves the other as it was, so a partner that uses
// the same hash for both needs both calls.
void ClsRsa::put_OaepMgfHash(const XString& name) {
  const CritSecExitor lock(this);
  m_mgfHash = hashIdFromExactName(name.getUtf8());
}

// Each step does nothing once one has failed:
//
//   RsaFrame(*this, "EncryptStringENC").text(text).encrypt(usePrivateKey).toEncoded(out)
class ClsRsa::RsaFrame {
 public:
  // m_log refers to the log inside m_frame, so m_frame must stay declared before m_log: members
  // are built in the order of their declaration.
  RsaFrame(ClsRsa& rsa, const char* method) : m_rsa(rsa), m_frame(rsa, method), m_log(m_frame.log) {}

  // The input: the data, and for a check after it the signature.
  RsaFrame& bytes(const DataBuffer& bytes) {
    // Keeps a pointer, not a copy. The caller's buffer has to live until the chain ends, which
    // holds because each method builds and finishes its frame in a single expression. There is
    // room for two inputs, and m_count is not checked.
    m_inputs[m_count++] = &bytes;
    return *this;
  }
  // The charset is read from the object at this moment, and its name is logged even when an
  // earlier step has failed.
  RsaFrame& text(const XString& text) {
    m_log.LogData("charset", m_rsa.m_textCharset.getName());
    return convert(
        [&](DataBuffer& out) { return getStringBytesInCharset(m_rsa.m_textCharset, text, out, false, true, m_log); });
  }
  RsaFrame& encoded(const XString& text) {
    return convert([&](DataBuffer& out) {
      // An empty text counts as empty data and passes. A text that is not empty but decodes to no
      // bytes is an error, so that a wrong EncodingMode is not taken for empty input.
      return text.isEmpty() || (m_rsa.decodeBinary(text, out, false, m_log) && !out.isEmpty()) ||
             refuse("The text cannot be decoded.", m_log);
    });
  }
  // Works on bytes fetched into the frame's own buffer, so that EncryptBd and its like can name
  // one object as both input and output. The null check comes first, before the object is used.
  RsaFrame& object(ClsBinData* object) {
    return convert([&](DataBuffer& out) { return checkObjectArg(object, m_log) && object->GetBinary(out); });
  }

  // The work.
  RsaFrame& encrypt(bool usePrivateKey) {
    m_log.LogDataLong("usePrivateKey", usePrivateKey);
    // m_ok stands first so that the key is not used after a failed conversion. The result goes to
    // m_result and reaches the caller only through one of the closing steps.
    return then(m_ok && m_rsa.rsaEncryptBytes(data(), usePrivateKey, m_result, m_log));
  }
  RsaFrame& decrypt(bool usePrivateKey) {
    m_log.LogDataLong("usePrivateKey", usePrivateKey);
    return then(m_ok && m_rsa.rsaDecryptBytes(data(), usePrivateKey, m_result, m_log));
  }
  RsaFrame& sign(const XString& hashName) {
    m_log.LogDataX("hashAlgorithm", hashName);
    // Makes toEncoded log the finished text. Results of encryption and decryption do not set this,
    // so they stay out of the log there.
    m_isSignature = true;
    // The name is passed on as text because hashAndSign, which other classes call too, does its
    // own lookup and hashing.
    return then(m_ok && m_rsa.hashAndSign(data(), hashName.getUtf8(), m_result, m_log));
  }
  // The input is already a digest and is signed without hashing it again. The name tells which
  // hash made it, and is looked up and logged even if the input has failed.
  RsaFrame& signHash(const XString& hashName) {
    const NamedAlgorithm hash = hashId(hashName);
    return then(m_ok && checkHashName(hash, m_log) && m_rsa.rsaSignHash(data(), hash, m_result, m_log));
  }
  // No hash name is involved: the data itself is padded and signed.
  RsaFrame& signRaw() { return then(m_ok && m_rsa.openSslPadAndSign(data(), m_result, m_log)); }
  RsaFrame& recover() { return then(m_ok && m_rsa.openSslUnsignBytes(data(), m_result, m_log)); }

  // The end of the call.
  bool verify(const XString& hashName) {
    return m_frame.done(m_ok && m_rsa.verifyBytesDiscoverHash(data(), hashId(hashName), signature(), m_log));
  }
  // The first input is the digest itself, so just the named hash is tried, while verify goes on to
  // other hashes.
  bool verifyHash(const XString& hashName) {
    return m_frame.done(m_ok && m_rsa.rsaVerifyHash(data(), hashId(hashName), signature(), m_log));
  }
  bool toBytes(DataBuffer& out) {
    // Cleared even when the call fails, so no earlier result stays behind. By now the input has
    // been read and the result lies in m_result, so input and output may be the same buffer.
    out.clear();
    return m_frame.done(m_ok && out.takeData(m_result));
  }
  bool toText(XString& out) {
    out.clear();
    if (!m_ok) return false;
    appendFirstLetterIfMark(m_rsa.m_textCharset, m_result, out);
    if (!appendBytesInCodePage(m_rsa.m_textCharset.getCodePage(), m_result, out, m_log)) return false;
    StringBuffer& text = out.getUtf8Sb_rw();
    // Decrypted bytes may carry zeros after the text. With the bytes of "abc", two zeros and "x",
    // the caller gets "abc".
    text.truncateTo(uint32_t(strlen(text.getString())));  // at the first NUL
    return m_frame.done(true);
  }
  bool toEncoded(XString& out) {
    out.clear();
    if (!m_ok || !m_rsa.encodeBinary(m_result, out, false, m_log)) return false;
    if (m_isSignature) m_log.LogDataX("signature", out);
    return m_frame.done(true);
  }
  // The target is checked for null only here, after the work: SignBd with a null signature object
  // signs first and then fails. Nothing is cleared beforehand, so a failure up to this point
  // leaves the object's bytes alone.
  bool toObject(ClsBinData* out) {
    return m_frame.done(m_ok && checkObjectArg(out, m_log) && out->takeBytes(m_result));
  }

 private:
  template <class Convert>
  RsaFrame& convert(Convert toBytes) {
    // The buffer has the same index as the input that bytes() is about to record. In
    // VerifyBytesENC the data takes input 0 and leaves buffer 0 unused, and the decoded signature
    // takes buffer 1 and input 1.
    DataBuffer& converted = m_converted[m_count];
    // The input is recorded even when the conversion fails. This keeps the count in step for a
    // second input, and the cleared m_ok keeps the work from reading it.
    return then(m_ok && toBytes(converted)).bytes(converted);
  }
  RsaFrame& then(bool ok) {
    // Overwrites the state instead of combining it, so each caller must begin its condition with
    // m_ok; otherwise a later success would hide an earlier failure.
    m_ok = ok;
    return *this;
  }
  NamedAlgorithm hashId(const XString& hashName) {
    m_log.LogDataX("hashAlgorithm", hashName);
    return hashIdFromLooseName(hashName.getUtf8(), m_log);
  }
  // Valid only after an input step has run. The callers test m_ok first, and every chain begins
  // with an input.
  const DataBuffer& data() const { return *m_inputs[0]; }
  const DataBuffer& signature() const { return *m_inputs[1]; }

  ClsRsa& m_rsa;
  MethodFrame m_frame;
  LogBase& m_log;
  // May point into m_converted of this same object, so a copied frame would still refer to the
  // buffers of the old one.
  const DataBuffer* m_inputs[2] = {};
  size_t m_count = 0;
  SecretBytes m_converted[2], m_result;
  bool m_ok = true;
  bool m_isSignature = false;
};

// The same object is input and output: its bytes are read at the start and replaced at the end.
bool ClsRsa::EncryptBd(ClsBinData* data, bool usePrivateKey) {
  return RsaFrame(*this, "EncryptBd").object(data).encrypt(usePrivateKey).toObject(data);
}

bool ClsRsa::EncryptBytes(const DataBuffer& data, bool usePrivateKey, DataBuffer& out) {
  return RsaFrame(*this, "EncryptBytes").bytes(data).encrypt(usePrivateKey).toBytes(out);
}

bool ClsRsa::EncryptBytesENC(const DataBuffer& data, bool usePrivateKey, XString& out) {
  return RsaFrame(*this, "EncryptBytesENC").bytes(data).encrypt(usePrivateKey).toEncoded(out);
}

bool ClsRsa::EncryptString(const XString& text, bool usePrivateKey, DataBuffer& out) {
  return RsaFrame(*this, "EncryptString").text(text).encrypt(usePrivateKey).toBytes(out);
}

bool ClsRsa::EncryptStringENC(const XString& text, bool usePrivateKey, XString& out) {
  return RsaFrame(*this, "EncryptStringENC").text(text).encrypt(usePrivateKey).toEncoded(out);
}

bool ClsRsa::DecryptBd(ClsBinData* data, bool usePrivateKey) {
  return RsaFrame(*this, "DecryptBd").object(data).decrypt(usePrivateKey).toObject(data);
}

bool ClsRsa::DecryptBytes(const DataBuffer& data, bool usePrivateKey, DataBuffer& out) {
  return RsaFrame(*this, "DecryptBytes").bytes(data).decrypt(usePrivateKey).toBytes(out);
}

bool ClsRsa::DecryptBytesENC(const XString& data, bool usePrivateKey, DataBuffer& out) {
  return RsaFrame(*this, "DecryptBytesENC").encoded(data).decrypt(usePrivateKey).toBytes(out);
}

bool ClsRsa::DecryptString(const DataBuffer& data, bool usePrivateKey, XString& out) {
  return RsaFrame(*this, "DecryptString").bytes(data).decrypt(usePrivateKey).toText(out);
}

bool ClsRsa::DecryptStringENC(const XString& data, bool usePrivateKey, XString& out) {
  return RsaFrame(*this, "DecryptStringENC").encoded(data).decrypt(usePrivateKey).toText(out);
}

bool ClsRsa::SignBd(ClsBinData* data, const XString& hashName, ClsBinData* signature) {
  return RsaFrame(*this, "SignBd").object(data).sign(hashName).toObject(signature);
}

bool ClsRsa::SignBytes(const DataBuffer& data, const XString& hashName, DataBuffer& out) {
  return RsaFrame(*this, "SignBytes").bytes(data).sign(hashName).toBytes(out);
}

bool ClsRsa::SignBytesENC(const DataBuffer& data, const XString& hashName, XString& out) {
  return RsaFrame(*this, "SignBytesENC").bytes(data).sign(hashName).toEncoded(out);
}

bool ClsRsa::SignHash(const DataBuffer& hash, const XString& hashName, DataBuffer& out) {
  return RsaFrame(*this, "SignHash").bytes(hash).signHash(hashName).toBytes(out);
}

bool ClsRsa::SignHashENC(const XString& hash, const XString& hashName, XString& out) {
  return RsaFrame(*this, "SignHashENC").encoded(hash).signHash(hashName).toEncoded(out);
}

bool ClsRsa::SignString(const XString& text, const XString& hashName, DataBuffer& out) {
  return RsaFrame(*this, "SignString").text(text).sign(hashName).toBytes(out);
}

bool ClsRsa::SignStringENC(const XString& text, const XString& hashName, XString& out) {
  return RsaFrame(*this, "SignStringENC").text(text).sign(hashName).toEncoded(out);
}

// Both inputs have the same type, so the compiler would not notice a swap: data first, then
// signature.
bool ClsRsa::VerifyBd(ClsBinData* data, const XString& hashName, ClsBinData* signature) {
  return RsaFrame(*this, "VerifyBd").object(data).object(signature).verify(hashName);
}

bool ClsRsa::VerifyBytes(const DataBuffer& data, const XString& hashName, const DataBuffer& signature) {
  return RsaFrame(*this, "VerifyBytes").bytes(data).bytes(signature).verify(hashName);
}

bool ClsRsa::VerifyBytesENC(const DataBuffer& data, const XString& hashName, const XString& signature) {
  return RsaFrame(*this, "VerifyBytesENC").bytes(data).encoded(signature).verify(hashName);
}

bool ClsRsa::VerifyHash(const DataBuffer& hash, const XString& hashName, const DataBuffer& signature) {
  return RsaFrame(*this, "VerifyHash").bytes(hash).bytes(signature).verifyHash(hashName);
}

bool ClsRsa::VerifyHashENC(const XString& hash, const XString& hashName, const XString& signature) {
  return RsaFrame(*this, "VerifyHashENC").encoded(hash).encoded(signature).verifyHash(hashName);
}

bool ClsRsa::VerifyString(const XString& text, const XString& hashName, const DataBuffer& signature) {
  return RsaFrame(*this, "VerifyString").text(text).bytes(signature).verify(hashName);
}

bool ClsRsa::VerifyStringENC(const XString& text, const XString& hashName, const XString& signature) {
  return RsaFrame(*this, "VerifyStringENC").text(text).encoded(signature).verify(hashName);
}

bool ClsRsa::OpenSslSignBd(ClsBinData* data) {
  return RsaFrame(*this, "OpenSslSignBd").object(data).signRaw().toObject(data);
}

bool ClsRsa::OpenSslSignBytes(const DataBuffer& data, DataBuffer& out) {
  return RsaFrame(*this, "OpenSslSignBytes").bytes(data).signRaw().toBytes(out);
}

bool ClsRsa::OpenSslSignBytesENC(const DataBuffer& data, XString& out) {
  return RsaFrame(*this, "OpenSslSignBytesENC").bytes(data).signRaw().toEncoded(out);
}

bool ClsRsa::OpenSslSignString(const XString& text, DataBuffer& out) {
  return RsaFrame(*this, "OpenSslSignString").text(text).signRaw().toBytes(out);
}

bool ClsRsa::OpenSslSignStringENC(const XString& text, XString& out) {
  return RsaFrame(*this, "OpenSslSignStringENC").text(text).signRaw().toEncoded(out);
}

// Gives back what was signed, not a verdict on it. True means that data could be recovered;
// comparing it with the expected data is left to the caller.
bool ClsRsa::OpenSslVerifyBd(ClsBinData* signature) {
  return RsaFrame(*this, "OpenSslVerifyBd").object(signature).recover().toObject(signature);
}

bool ClsRsa::OpenSslVerifyBytes(const DataBuffer& signature, DataBuffer& out) {
  return RsaFrame(*this, "OpenSslVerifyBytes").bytes(signature).recover().toBytes(out);
}

bool ClsRsa::OpenSslVerifyBytesENC(const XString& signature, DataBuffer& out) {
  return RsaFrame(*this, "OpenSslVerifyBytesENC").encoded(signature).recover().toBytes(out);
}

// The recovered bytes pass through toText, so the text ends at the first zero byte. Binary data
// needs OpenSslVerifyBytes.
bool ClsRsa::OpenSslVerifyString(const DataBuffer& signature, XString& out) {
  return RsaFrame(*this, "OpenSslVerifyString").bytes(signature).recover().toText(out);
}

bool ClsRsa::OpenSslVerifyStringENC(const XString& signature, XString& out) {
  return RsaFrame(*this, "OpenSslVerifyStringENC").encoded(signature).recover().toText(out);
}

}  // namespace tolvane

// Both Java objects always have the same description of their classes, so that each is a table of pieces, which is
// written as it stands and checked when it is read. Only the values behind it differ.
#include "pki/jks/sealed_key.h"

#include <span>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "core/string/xstring.h"
#include "crypto/keys/key_cipher.h"
#include "crypto/password/pkcs5.h"
#include "crypto/random/random.h"
#include "crypto/secret.h"
#include "pki/asn1/der_parts.h"
#include "pki/jks/java_stream.h"
#include "pki/pkcs12/pkcs12_kdf.h"

namespace tolvane {

namespace {

using namespace std::string_view_literals;

// This holds for reading too: readParams refuses a salt of any other length.
constexpr size_t kSaltBytes = 8;
// Used for sealing only. unsealKey takes the count from the stored parameters, so keys sealed with
// another count can still be read.
constexpr int kIterations = 20;

// One step of a layout. The same table drives skip and writeLayout, so a change to a piece alters
// both what is written and what is accepted.
struct Piece {
  enum Kind {
    kFixed,  // these bytes
    kLoose,  // as many bytes; writers may differ in them
    kName,   // a text; the same
  } kind;
  // A literal with a zero byte in it needs the sv suffix, or the view would end at that zero.
  std::string_view bytes;
  const char* note = nullptr;  // the error when a fixed piece differs; for the others, their tag in a verbose log
};
using Layout = std::span<const Piece>;
using enum Piece::Kind;

// The codes: 70 null, 71 reference, 72 class, 73 object, 74 string, 75 array, 78 end of a class; 02 serializable.
constexpr Piece kObjectStart[] = {
    {kFixed, "\xAC\xED", "Stream magic for Java serialized object not correct."},
    {kLoose, "\x00\x05"sv, "streamVersion"},
    {kFixed, "\x73\x72"},
};
// References count the classes, strings and objects of the stream from 00 7E 00 00 in the order
// they appear. Here the two classes are 0 and 1, the text "[B" is 2 and "Ljava/lang/String;" is 3,
// which is why the second field refers to 2 and the fourth to 3. Adding or moving a piece that
// gets a number shifts all later references.
constexpr Piece kSealedObjectClass[] = {
    {kName, "com.sun.crypto.provider.SealedObjectForKeyProtector", "classDesc1"},
    {kLoose, "\xCD\x57\xCA\x59\xE7\x30\xBB\x53", "serialVersionId1"},
    {kFixed, "\x02\x00\x00\x78\x72"sv},  // no fields; the superclass follows
    {kName, "javax.crypto.SealedObject", "classDesc2"},
    {kLoose, "\x3E\x36\x3D\xA6\xC3\xB7\x54\x70", "serialVersionId2"},
    {kFixed, "\x02\x00\x04"sv},
    {kLoose, "[", "fieldType1"},
    {kName, "encodedParams", "fieldName1"},
    {kFixed, "\x74\x00\x02[B"sv},
    {kLoose, "[", "fieldType2"},
    {kName, "encryptedContent", "fieldName2"},
    {kFixed, "\x71\x00\x7E\x00\x02"sv},  // the type of the first field
    {kLoose, "L", "fieldType3"},
    {kName, "paramsAlg", "fieldName3"},
    {kFixed, "\x74"},
    {kName, "Ljava/lang/String;", "fieldType"},
    {kLoose, "L", "fieldType4"},
    {kName, "sealAlg", "fieldName4"},
    {kFixed, "\x71\x00\x7E"sv},
    {kLoose, "\x00\x03"sv, "refVal"},  // the type of the third
    {kFixed, "\x78\x70"},
};
// The values follow in the order of the fields: first the algorithm as a string, then the key as a
// byte array. sealKey writes them so and unsealKey reads them so.
constexpr Piece kSecretKeySpecClass[] = {
    {kName, "javax.crypto.spec.SecretKeySpec", "classDesc1"},
    {kLoose, "\x5B\x47\x0B\x66\xE2\x30\x61\x4D", "serialVersionId1"},
    {kFixed, "\x02"},
    {kFixed, "\x00\x02"sv, "Expected 2 fields."},
    {kFixed, "L"},
    {kName, "algorithm"},
    {kFixed, "\x74"},
    {kName, "Ljava/lang/String;"},
    {kFixed, "["},
    {kName, "key"},
    {kFixed, "\x74"},
    {kName, "[B"},
    {kFixed, "\x78\x70"},
};
// What Java makes of its DES and triple-DES keys. It is only read; its first two values are those of a SecretKeySpec.
constexpr Piece kKeyRepClass[] = {
    {kFixed, "\x00\x14java.security.KeyRep"sv},
    {kLoose, "\xBD\xF9\x4F\xB3\x88\x9A\xA5\x43"},
    {kFixed, "\x02\x00\x04L"sv},
    {kName, "algorithm"},
    {kFixed, "\x74"},
    {kName, "Ljava/lang/String;"},
    {kFixed, "["},
    {kName, "encoded"},
    {kFixed, "\x74\x00\x02[BL"sv},
    {kName, "format"},
    {kFixed, "\x71\x00\x7E\x00\x01L"sv},
    {kName, "type"},
    {kFixed, "\x74"},
    {kName, "Ljava/security/KeyRep$Type;"},
    {kFixed, "\x78\x70"},
};
// Describes the class of byte arrays, which has no fields. The length and the content come after
// it, through block().
constexpr Piece kFirstByteArray[] = {
    {kFixed, "\x75\x72"}, {kName, "[B", "classDesc3"}, {kLoose, "\xAC\xF3\x17\xF8\x06\x08\x54\xE0", "serialVersionId3"},
    {kFixed, "\x02"},     {kLoose, "\x00\x00"sv},      {kFixed, "\x78\x70"},
};
// The second array refers back to the class described with the first. In the outer object that
// class is number 5, since the object itself took 4 after the two classes and two strings.
constexpr Piece kSecondByteArray[] = {{kFixed, "\x75\x71\x00\x7E"sv}, {kLoose, "\x00\x05"sv}};
constexpr Piece kString[] = {{kFixed, "\x74"}};

// Moves the reader past a layout. Names and loose bytes are consumed but not compared; a fixed
// piece that differs ends it, silently if the piece has no note. After a failure the reader stands
// somewhere inside the layout.
bool skip(Layout layout, JavaReader& reader, LogBase& log) {
  for (const Piece& piece : layout) {
    std::string name;
    std::string_view bytes;
    if (piece.kind == kName ? !reader.text(name) : !reader.bytes(piece.bytes.size(), bytes)) return false;
    if (piece.kind == kFixed && bytes != piece.bytes) return piece.note && refuse(piece.note, log);
    if (!piece.note || !log.m_verboseLogging) continue;
    if (piece.kind == kName) log.LogData(piece.note, name.c_str());
    if (piece.kind == kLoose) log.LogDataHex(piece.note, bytes.data(), bytes.size());
  }
  return true;
}

void writeLayout(Layout layout, JavaWriter& writer) {
  for (const Piece& piece : layout) piece.kind == kName ? writer.text(piece.bytes) : writer.bytes(piece.bytes);
}

bool skipKeyClass(JavaReader& reader, LogBase& log) {
  // Looks ahead without consuming anything. The length in front of the name is part of the
  // comparison: 00 14 is 20, the length of "java.security.KeyRep". Whatever doesn't start so is
  // read as a SecretKeySpec.
  const bool keyRep = reader.rest().starts_with(kKeyRepClass[0].bytes);
  return skip(keyRep ? Layout(kKeyRepClass) : Layout(kSecretKeySpecClass), reader, log);
}

// Expects a sequence of the salt and then the count, in this order. The salt is appended, so the
// caller passes an empty buffer, and the range of the count is left to the caller.
bool readParams(std::string_view der, DataBuffer& salt, int64_t& iterations) {
  DerReader file(der, DerReader::Ber);
  DerItem params, octets, count;
  DerReader parts = file.read(AsnTag::Sequence, params) ? file.inside(params) : DerReader();
  return parts.read(AsnTag::OctetString, octets) && octets.content.size() == kSaltBytes &&
         salt.append(octets.content) && parts.read(AsnTag::Integer, count) && count.getInt(iterations);
}

}  // namespace

bool SealedKey::read(JavaReader& reader, LogBase& log) {
  const LogContextExitor context(log, "readSecretKey");
  std::string_view params, content;
  if (!skip(kObjectStart, reader, log) || !skip(kSealedObjectClass, reader, log) ||
      !skip(kFirstByteArray, reader, log) || !reader.block(params) ||    //
      !skip(kSecondByteArray, reader, log) || !reader.block(content) ||  //
      !skip(kString, reader, log) || !reader.text(paramsAlg) ||          //
      !skip(kString, reader, log) || !reader.text(sealAlg))
    return false;
  // The views point into the reader's data, so they are copied here. This comes after the whole
  // object was parsed; an earlier failure leaves these two fields as they were, though paramsAlg
  // may already be replaced.
  encodedParams = params;
  encryptedContent = content;
  if (log.m_verboseLogging) log.LogDataBase64("encodedParams", params.data(), params.size());
  DerItem item;
  return DerReader(params, DerReader::Ber).next(item) || refuse("Error converting encoded Params DER to XML.", log);
}

// Must keep the order of read. Nothing is returned, so the caller has to ask the writer for a
// failure afterwards.
void SealedKey::write(JavaWriter& writer) const {
  writeLayout(kObjectStart, writer);
  writeLayout(kSealedObjectClass, writer);
  writeLayout(kFirstByteArray, writer);
  writer.block(encodedParams);
  writeLayout(kSecondByteArray, writer);
  writer.block(encryptedContent);
  writeLayout(kString, writer);
  writer.text(paramsAlg);
  writeLayout(kString, writer);
  writer.text(sealAlg);
}

bool SealedKey::sealKey(const XString& password, std::string_view key, std::string_view algorithm, LogBase& log) {
  const LogContextExitor context(log, "sealKey");
  SecretBytes object;
  JavaWriter writer(object);
  writeLayout(kObjectStart, writer);
  writeLayout(kSecretKeySpecClass, writer);
  writeLayout(kString, writer);
  writer.text(trimmedView(algorithm));
  writeLayout(kFirstByteArray, writer);
  writer.block(key);
  // The writer remembers a failure, so one check after the last write covers them all, and it must
  // come before the object is encrypted.
  if (writer.failure()) return refuse(writer.failure(), log);

  DataBuffer salt, cipherText;
  if (!appendGlobalRandomBytesLog(kSaltBytes, salt, log) ||
      !Pkcs5::PbeWithMd5AndTripleDes(true, password.getAnsi(), salt, kIterations, object, cipherText, log))
    return false;
  // The fields change only once encryption has succeeded. With 8 bytes of salt and a count of 20
  // the DER is 15 bytes: 2 for the sequence, 10 for the salt and 3 for the count.
  encodedParams = der::sequence({der::octets(salt.view()), der::integer(kIterations)});
  encryptedContent = cipherText.view();
  paramsAlg = sealAlg = "PBEWithMD5AndTripleDES";
  return true;
}

bool SealedKey::unsealKey(const XString& password, DataBuffer& key, std::string& algorithm, LogBase& log) const {
  const LogContextExitor context(log, "unsealKey");
  key.setSecureFlag(true);
  key.clear();
  DataBuffer salt;
  int64_t iterations = 0;
  if (!readParams(encodedParams, salt, iterations)) return refuse("The parameters of the sealed key are damaged.", log);
  if (iterations <= 0) return refuse("invalid iterationCount", log);
  // The count comes from the store, so it is checked before rounds are spent on it and before it
  // is narrowed to int.
  if (!checkIterationCount(iterations, log)) return false;

  const SecretBytes cipherText(encryptedContent);
  SecretBytes object;
  // Decryption and padding are the first test of the password. What passes must still match the
  // fixed pieces of the layouts below.
  if (!Pkcs5::PbeWithMd5AndTripleDes(false, password.getAnsi(), salt, int(iterations), cipherText, object, log) ||
      !checkPaddingWasRemoved(cipherText, object, log))
    return refuse("Password may be incorrect.", log);
  JavaReader reader(object.view());
  std::string_view bytes;
  // A KeyRep has two more values after the key bytes, which are left unread.
  if (!skip(kObjectStart, reader, log) || !skipKeyClass(reader, log) || !skip(kString, reader, log) ||
      !reader.text(algorithm) || !skip(kFirstByteArray, reader, log) || !reader.block(bytes))
    return false;
  log.LogData("algorithm", algorithm.c_str());
  log.LogDataInt64("unsealedKeyLen", int64_t(bytes.size()));
  // The bytes are a view into object, which ends with this call, so the key must be copied out
  // here.
  return key.append(bytes);
}

}  // namespace tolvane

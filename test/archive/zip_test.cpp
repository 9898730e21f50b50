// What scripts cannot reach: BasicZip, and self-extracting programs.
#include <gtest/gtest.h>

#include "archive/zip/basic_zip.h"
#include "archive/zip/cls_zip.h"
#include "archive/zip/sfx_reader.h"
#include "compress/deflate.h"
#include "core/object/ref.h"
#include "crypto/cipher/aes.h"
#include "crypto/hash/hash_registry.h"
#include "io/file_sys.h"
#include "io/temp_dir.h"
#include "text/sys_time.h"

namespace tolvane {
namespace {

// The second round opens the file that the first one wrote, so both entries must be there when its
// bytes are read from memory. Indices 2 and -1 lie outside the two entries and have to fail
// without touching the results: the name stays "two", and the data, which each success extends,
// stays "1" followed by "22".
TEST(BasicZip, AddsToAFileAndReadsItFromMemory) {
  const TempDir dir;
  const XString path((dir / "a.zip").c_str());
  LogNull log;
  BasicZip zip;
  ASSERT_TRUE(zip.newZip(path, log) && zip.appendData(XString("one"), "1", 1, log) && zip.writeZip(nullptr, log));
  ASSERT_TRUE(zip.openZip(path, log) && zip.appendData(XString("two"), "22", 2, log) && zip.writeZip(nullptr, log));
  DataBuffer bytes, data;
  ASSERT_TRUE(bytes.loadFileX(path, log) && zip.openFromMemory(bytes.getData(), bytes.getSize(), log));
  ASSERT_EQ(zip.numEntries(), 2);
  XString name;
  for (const int32_t index : {0, 1, 2, -1}) {
    EXPECT_EQ(zip.getEntryName(index, name), index == 0 || index == 1);
    EXPECT_EQ(zip.inflateEntryToDb(index, data, nullptr, log), index == 0 || index == 1);
  }
  EXPECT_EQ(name.view(), "two");
  EXPECT_EQ(data.view(), "122");
}

// A program with a directory, a file of two chunks, and a file that climbs out.
void buildProgram(const std::string& password, DataBuffer& out) {
  LogNull log;
  // record and chunk call this twice for one text, once for the length and once for the content,
  // so both calls must give the same size. Without a password the text stays as it is.
  const auto sealed = [&](std::string_view plain) {
    if (password.empty()) return std::string(plain);
    _qxSymSettings key;
    // Two digests go into the key in this order: that of the password, then that of the password
    // with the suffix.
    for (const std::string& text : {password, password + sfx::kKeySuffix})
      hashBytesToDb(text.data(), text.size(), hashIdFromLooseName("md5"), key.m_secretKey);
    DataBuffer in, result;
    in.append(plain);
    _qxCryptAes2().encryptAll(key, in, result, log);
    return std::string(result.view());
  };
  const auto record = [&](sfx::RecordType type, std::string_view name) {
    out.appendUint32_le(sfx::kRecordSignature);
    out.appendChar(type);
    // The length counts the sealed bytes, which may be more than the name has.
    out.appendUint16_le(sealed(name).size());
    out.append(sealed(name));
    out.appendInt64_le(UnixTimeRec{1'000'000'000}.toFileTime());
    out.appendUint32_le(kAttributeArchive);
  };
  const auto chunk = [&](std::string_view bytes, uint32_t kind) {
    // Length and kind share one word, so a length must stay clear of the flag's bit.
    out.appendUint32_le(sealed(bytes).size() | kind);
    out.append(sealed(bytes));
  };
  // The first marker word with a wrong successor comes before the real pair: a search that gives
  // up after this false start finds nothing.
  for (const uint32_t word : {sfx::kInvertedMarker[0], 0u, sfx::kInvertedMarker[0], sfx::kInvertedMarker[1], 0u})
    out.appendUint32_le(~word);
  out.appendChar(!password.empty());
  out.appendChar(2);
  // The size is given because the text holds zero bytes; as a C string it would end after the
  // first byte.
  out.append("\1\0k\1\0v\0\0", 8);
  if (!password.empty()) {
    out.appendChar(sealed(sfx::kCheckText).size());
    out.append(sealed(sfx::kCheckText));
  }
  DataBuffer plain, deflated;
  plain.appendStr("deflated");
  TolvaneDeflate::deflateDb(false, plain, deflated, 6, nullptr, log);
  record(sfx::kDirectory, "empty");
  // The file that climbs out comes first, so the good one is reached only if the reader goes on
  // behind it.
  for (const char* name : {"../outside", "sub/file"}) {
    record(sfx::kFile, name);
    chunk("stored, ", sfx::kChunkIsStored);
    chunk(deflated.view(), 0);
    out.appendUint32_le(0);
  }
  out.appendUint32_le(sfx::kRecordSignature);
  out.appendChar(sfx::kEnd);
}

TEST(SelfExtractor, IsUnpackedWithTheRightPassword) {
  for (const char* password : {"", "sesame"}) {
    const TempDir dir;
    const XString program((dir / "setup.exe").c_str()), target((dir / "out").c_str());
    DataBuffer bytes;
    buildProgram(password, bytes);
    ASSERT_TRUE(bytes.saveToFileUtf8(program.getUtf8(), nullptr));
    const auto zip = Ref<ClsZip>::adopt(ClsZip::createNew());
    zip->put_DecryptPassword(XString("wrong"));
    // A program without a password is unpacked whatever password is set; the other one must refuse
    // "wrong" and then accept "sesame" on the same object.
    EXPECT_EQ(zip->ExtractExe(program, target, nullptr), !*password);
    zip->put_DecryptPassword(XString(password));
    ASSERT_TRUE(zip->ExtractExe(program, target, nullptr));
    ASSERT_TRUE(bytes.loadFileUtf8((dir / "out/sub/file").c_str(), nullptr));
    EXPECT_EQ(bytes.view(), "stored, deflated");
    EXPECT_TRUE(FileSys::fileExistsUtf8((dir / "out/empty").c_str()));
    EXPECT_FALSE(FileSys::fileExistsUtf8((dir / "outside").c_str()));
  }
}

}  // namespace
}  // namespace tolvane

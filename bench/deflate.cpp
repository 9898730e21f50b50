// Deflate, inflate and their checksums beside zlib and libdeflate: bench_deflate [LEVEL [FILE ...]]
// Without files it takes Node's headers as text, and a part of Node itself as program code.
#include "compress/deflate.h"

#include <string>
#include <vector>

#include "bench.h"
#include "core/bytes/checksum.h"
#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"

using namespace tolvane;

namespace {

constexpr char kZlib[] = "libz.so.1", kLibdeflate[] = "libdeflate.so.0";
using ZlibCoder = int(uint8_t*, size_t*, const uint8_t*, size_t, int);
// Looked up before main begins: bench::peer ends the program if one of the two libraries is
// missing.
auto* const zlibCompress = bench::peer<ZlibCoder>(kZlib, "compress2");
auto* const zlibUncompress = bench::peer<int(uint8_t*, size_t*, const uint8_t*, size_t)>(kZlib, "uncompress");
auto* const newCompressor = bench::peer<void*(int)>(kLibdeflate, "libdeflate_alloc_compressor");
auto* const newDecompressor = bench::peer<void*()>(kLibdeflate, "libdeflate_alloc_decompressor");
auto* const peerCompress =
    bench::peer<size_t(void*, const void*, size_t, void*, size_t)>(kLibdeflate, "libdeflate_zlib_compress");
auto* const peerDecompress =
    bench::peer<int(void*, const void*, size_t, void*, size_t, size_t*)>(kLibdeflate, "libdeflate_zlib_decompress");

void readCommand(const std::string& command, DataBuffer& out) {
  constexpr size_t kSize = 4 << 20;
  FILE* pipe = popen(command.c_str(), "r");
  // fread waits for the whole 4 MiB or the end of the output, and the size then grows by what
  // really came. A command with more to say is ended by the closing of the pipe.
  out.addToSize(uint32_t(fread(out.getAppendPtr(kSize), 1, kSize, pipe)));
  pclose(pipe);
}

// Packs with all three coders, then unpacks zlib's stream with all three, and at the end has zlib
// unpack ours.
void compareCoders(const std::string& name, const DataBuffer& data, int level) {
  LogNull log;
  const size_t n = data.getSize();
  // Has to hold packed data that did not shrink, and unpacked data too: 8388708 bytes for 4 MiB.
  std::vector<uint8_t> room(2 * n + 100);
  void *compressor = newCompressor(level), *decompressor = newDecompressor();
  DataBuffer ours, packed, unpacked;
  size_t zlibSize = 0, peerSize = 0;
  const auto row = [&](const char* what, auto us, auto peer, int turns) {
    bench::compare((name + what).c_str(), double(n), us, peer, turns);
  };

  const auto deflate = [&] { ours.clear(), TolvaneDeflate::deflateDb(true, data, ours, level, nullptr, log); };
  row(
      ", deflate, libdeflate", deflate,
      [&] { peerSize = peerCompress(compressor, data.getData(), n, room.data(), room.size()); }, 5);
  // This row must be the last to write room before packed is filled, so that packed gets zlib's
  // stream and not libdeflate's.
  row(
      ", deflate, zlib", deflate,
      [&] { zlibCompress(room.data(), &(zlibSize = room.size()), data.getData(), n, level); }, 3);
  // Below 1 our output is the smaller one.
  printf("  %u bytes at level %d: %.4f of zlib's, %.4f of libdeflate's\n", ours.getSize(), level,
         ours.getSize() / double(zlibSize), ours.getSize() / double(peerSize));

  // A copy is needed, as the inflating peers write their output to room.
  packed.append(room.data(), zlibSize);
  const auto inflate = [&] {
    unpacked.clear(), TolvaneDeflate::inflateDbPM(true, packed, unpacked, false, nullptr, log);
  };
  size_t size = 0;
  row(
      ", inflate, libdeflate", inflate,
      [&] { peerDecompress(decompressor, packed.getData(), zlibSize, room.data(), room.size(), &size); }, 30);
  // zlib takes the capacity from size and leaves the length there, hence the reset in each call.
  row(
      ", inflate, zlib", inflate,
      [&] { zlibUncompress(room.data(), &(size = room.size()), packed.getData(), zlibSize); }, 10);
  // Checks both directions: our inflate must give back the data from zlib's stream, and zlib must
  // do so from ours.
  zlibUncompress(room.data(), &(size = room.size()), ours.getData(), ours.getSize());
  if (!unpacked.equals(data) || !data.equalsBytes(room.data(), size)) puts("  WRONG RESULT");
}

// Each message is another one: of the same one, again and again, the processor would learn every branch by heart.
void compareShortMessages(const DataBuffer& text) {
  constexpr uint32_t kCount = 1000, kSize = 100;
  LogNull log;
  std::vector<DataBuffer> plain(kCount), packed(kCount);
  uint8_t room[2 * kSize];
  size_t size = 0;
  for (uint32_t i = 0; i < kCount; i++) {
    // Spreads the messages over the text: from 4 MiB, message 2 starts at byte 2 * 4194 = 8388.
    plain[i].appendRange(text, i * (text.getSize() / kCount), kSize);
    zlibCompress(room, &(size = sizeof room), plain[i].getData(), kSize, TolvaneDeflate::kDefaultLevel);
    packed[i].append(room, size);
  }
  // One timed call handles all 1000 messages, so the speed is reckoned from 100000 bytes.
  const auto row = [&](const char* name, const std::vector<DataBuffer>& messages, auto ours, auto peer) {
    bench::compare(
        name, kCount * kSize, [&] { std::ranges::for_each(messages, ours); },
        [&] { std::ranges::for_each(messages, peer); }, 20);
  };
  // Made once for all messages, so the peer's allocations are not timed.
  void *compressor = newCompressor(TolvaneDeflate::kDefaultLevel), *decompressor = newDecompressor();
  DataBuffer out;
  const auto deflate = [&](const DataBuffer& in) {
    out.clear(), TolvaneDeflate::deflateDb(true, in, out, TolvaneDeflate::kDefaultLevel, nullptr, log);
  };
  const auto inflate = [&](const DataBuffer& in) {
    out.clear(), TolvaneDeflate::inflateDbPM(true, in, out, false, nullptr, log);
  };
  row("100 bytes, deflate, libdeflate", plain, deflate,
      [&](const DataBuffer& in) { peerCompress(compressor, in.getData(), kSize, room, sizeof room); });
  row("100 bytes, deflate, zlib", plain, deflate, [&](const DataBuffer& in) {
    zlibCompress(room, &(size = sizeof room), in.getData(), kSize, TolvaneDeflate::kDefaultLevel);
  });
  row("100 bytes, inflate, libdeflate", packed, inflate, [&](const DataBuffer& in) {
    peerDecompress(decompressor, in.getData(), in.getSize(), room, sizeof room, &size);
  });
  row("100 bytes, inflate, zlib", packed, inflate,
      [&](const DataBuffer& in) { zlibUncompress(room, &(size = sizeof room), in.getData(), in.getSize()); });
}

void compareChecksums() {
  using Checksum = uint32_t(uint32_t, const void*, size_t);
  auto *crc = bench::peer<Checksum>(kLibdeflate, "libdeflate_crc32"),
       *adler = bench::peer<Checksum>(kLibdeflate, "libdeflate_adler32");
  const std::vector<uint8_t> data(1 << 18, 'x');
  bench::compare(
      "crc-32, libdeflate", double(data.size()), [&] { bench::keep(ZipCRC::getCRC(data.data(), data.size())); },
      [&] { bench::keep(crc(0, data.data(), data.size())); });
  // Adler-32 starts from 1, unlike CRC-32, which starts from 0.
  bench::compare(
      "adler-32, libdeflate", double(data.size()), [&] { bench::keep(adler32(1, data.data(), data.size())); },
      [&] { bench::keep(adler(1, data.data(), data.size())); });
}

}  // namespace

int main(int argc, char** argv) {
  // The level comes first, so files can be given only after it. A file that cannot be loaded is
  // passed over.
  const int level = argc > 1 ? atoi(argv[1]) : TolvaneDeflate::kDefaultLevel;
  for (int i = 2; i < argc; i++) {
    DataBuffer data;
    if (data.loadFileUtf8(argv[i], nullptr)) compareCoders(argv[i], data, level);
  }
  // With files given, the samples, the short messages and the checksums are left out.
  if (argc > 2) return 0;
  // The inner quotes keep a path with spaces in one piece for the shell. process.execPath is the
  // program that really runs, even where node on the path is a link.
  const std::string node = "\"$(node -p process.execPath)\"";
  DataBuffer text, program;
  readCommand("cd \"$(dirname " + node + ")\"/../include/node && cat *.h */*.h", text);
  readCommand("tail -c +16000000 " + node, program);
  compareCoders("text", text, level);
  compareCoders("program", program, level);
  compareShortMessages(text);
  compareChecksums();
}

// bzip2 beside libbz2, on text and on program code.
#include "compress/bzip2.h"

#include <string>

#include "bench.h"
#include "core/log_base.h"

using namespace tolvane;

// Lets a shell run the command and gathers what it prints, in pieces of up to 64 KiB, until fread
// returns 0. It hands back out itself, so that main can ask for the size in the same expression.
static DataBuffer& outputOf(const char* command, DataBuffer& out) {
  FILE* pipe = popen(command, "r");
  char piece[65536];
  while (const size_t n = fread(piece, 1, sizeof piece, pipe)) out.append(piece, n);
  pclose(pipe);
  return out;
}

int main() {
  // The types are written out by hand and must match the library's own, as no header is there for
  // the compiler to check them against.
  const auto pack = bench::peer<int(void*, unsigned*, const void*, unsigned, int, int, int)>(
      "libbz2.so.1", "BZ2_bzBuffToBuffCompress");
  const auto unpack =
      bench::peer<int(void*, unsigned*, const void*, unsigned, int, int)>("libbz2.so.1", "BZ2_bzBuffToBuffDecompress");
  const std::pair<std::string, const char*> samples[] = {
      {"text", "cat /usr/share/perl/*/*.pm /usr/share/perl/*/*/*.p[mo]* 2>/dev/null | head -c 4000000"},
      {"code", "tail -c +20000000 \"$(command -v node)\" 2>/dev/null | head -c 4000000"}};
  LogNull log;
  for (const auto& [kind, command] : samples) {
    DataBuffer plain, ours;
    const unsigned size = outputOf(command, plain).getSize();
    std::string packed(size + size / 50, 0), room(size, 0);
    unsigned packedSize;
    // libbz2 reads the capacity from packedSize and leaves the packed size there, so it is set
    // again before each call.
    bench::compare(("bzip2 " + kind + " / libbz2").c_str(), size,
                   [&] { ours.clear(), TolvaneBzip2().compressDb(plain, ours, log, nullptr); },
                   [&] { pack(packed.data(), &(packedSize = packed.size()), plain.getData(), size, 3, 0, 30); }, 5);
    // Both sides unpack the same stream, which libbz2 packed in blocks of 300 or 900 kB.
    for (const int blockSize : {3, 9}) {
      pack(packed.data(), &(packedSize = packed.size()), plain.getData(), size, blockSize, 0, 30);
      DataBuffer in;
      in.append(packed.data(), packedSize);
      unsigned roomSize;
      bench::compare(("bunzip2 -" + std::to_string(blockSize) + " " + kind + " / libbz2").c_str(), size,
                     [&] { ours.clear(), TolvaneBzip2().decompressDb(in, ours, log, nullptr); },
                     [&] { unpack(room.data(), &(roomSize = size), packed.data(), packedSize, 0, 0); }, 5);
      // Here ours still holds the output of the last timed turn. A mismatch ends the program with
      // status 1.
      if (!ours.equals(plain)) return 1;
    }
  }
}

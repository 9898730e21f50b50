// bzip2, .Z, LZMA and PPMd beside the programs bzip2, compress, xz and 7zz, on text and on program code. Both sides
// work from file to file.
#include <fstream>
#include <string>

#include "../test/io/temp_dir.h"
#include "bench.h"
#include "compress/bzip2.h"
#include "compress/file_pair.h"
#include "compress/lzma.h"
#include "compress/lzw.h"
#include "compress/ppmd.h"
#include "core/log/log_base.h"

using namespace tolvane;

namespace {

constexpr int kSize = 3 << 20;
const TempDir dir;
LogNull noLog;
_qxIoParams io;

// Runs in the temporary directory, so that the bare file names below meet those of our side. Any
// failure ends the bench, since a broken command would otherwise be timed as a fast one.
void shell(const std::string& command) {
  if (system(("cd " + dir.path + " && " + command).c_str())) exit(1);
}

// Opening the files is timed on our side too, while the peer's time also holds the start of a
// shell and a program.
void compare(const std::string& name, const char* from, const char* to, const std::string& peer, auto code) {
  const auto ours = [&] {
    FilePair files;
    if (!files.open((dir / from).c_str(), (dir / to).c_str(), noLog) ||
        !files.end(code(files.input, files.output), noLog))
      exit(1);
  };
  bench::compare(
      name.c_str(), kSize, ours, [&] { shell(peer); }, 2);
}

void compareAll(const std::string& kind) {
  // The order of the rows matters: a packing row leaves ours and theirs, and the unpacking row
  // after it reads them.
  compare(kind + ", bzip2 -3", "plain", "ours", "bzip2 -3 <plain >theirs",
          [](auto& in, auto& out) { return TolvaneBzip2().compressSource(in, out, noLog, nullptr); });
  compare(kind + ", bzip2 -d", "ours", "back", "bzip2 -d <theirs >back",
          [](auto& in, auto& out) { return TolvaneBzip2().decompressSource(in, out, noLog, nullptr); });
  compare(kind + ", compress", "plain", "ours", "compress <plain >theirs",
          [](auto& in, auto& out) { return TolvaneLzw::compressSource(in, out, true, io, noLog); });
  compare(kind + ", compress -d", "ours", "back", "compress -d <theirs >back",
          [](auto& in, auto& out) { return TolvaneLzw::decompressSource(in, out, true, io, noLog); });
  compare(kind + ", LZMA, xz -5", "plain", "ours", "xz -5 -Flzma <plain >theirs",
          [](auto& in, auto& out) { return lzmaEncodeSource(in, out, io, noLog); });
  // The speeds compare fairly only at similar sizes, and both files still hold the output of the
  // row above.
  fprintf(stderr, "LZMA sizes: %zu and %zu\n", dir.read("ours").size(), dir.read("theirs").size());
  compare(kind + ", LZMA, xz -d", "ours", "back", "xz -d -Flzma <theirs >back",
          [](auto& in, auto& out) { return lzmaDecodeSource(out, in, false, kSize, io, noLog); });
  // Both sides use order 8 and 16 MB. Without the rm, 7zz would update the archive of the turn
  // before.
  compare(kind + ", PPMd, 7zz a", "plain", "ours", "rm -f x.zip && 7zz a -bso0 -bd -mm=PPMd -mo8 -mmem=16m x.zip plain",
          [](auto& in, auto& out) { return PpmdI1Platform::encodeSource(0, 8, 16, in, out, nullptr, noLog); });
  compare(kind + ", PPMd, 7zz e", "ours", "back", "7zz e -so x.zip >back",
          [](auto& in, auto& out) { return PpmdI1Platform::decodeSource(0, 8, 16, in, out, nullptr, noLog); });
}

}  // namespace

int main() {
  // Both samples are cut to the size from which the MB/s are reckoned, and the second takes the
  // place of the first in plain.
  const std::string head = " 2>/dev/null | head -c " + std::to_string(kSize) + " >plain";
  shell("find /usr/share/perl/ -type f -name '*.p[mo]*' | sort | xargs cat" + head);
  compareAll("text");
  shell("tail -c +20000000 \"$(command -v node)\"" + head);
  compareAll("program");
}

// Every level on many kinds of data, beside the fastest libraries at the same size: bench_deflate_levels [FILE ...]
// They come with "apt-get install libdeflate0 libisal-dev"; what is missing is passed over.
#include <time.h>

#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "../test/compress/kinds.h"
#include "bench.h"
#include "compress/deflate.h"
#include "core/bytes/checksum.h"
#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#if __has_include(<isa-l.h>)
#include <isa-l.h>
#endif

using namespace tolvane;

namespace {

// Unlike bench::peer, it returns null when the library or the function is missing, and callers
// must test for that.
template <class Function>
Function* find(const char* library, const char* name) {
  void* const handle = dlopen(library, RTLD_NOW);
  return handle ? reinterpret_cast<Function*>(dlsym(handle, name)) : nullptr;
}

constexpr char kLibdeflate[] = "libdeflate.so.0", kIsal[] = "libisal.so.2";

// The best time of a few runs in this thread, whatever else the machine does.
template <class Run>
double seconds(Run run) {
  const auto now = [] {
    timespec t;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &t);
    return double(t.tv_sec) + 1e-9 * double(t.tv_nsec);
  };
  double best = 1e9, total = 0;
  // At least two runs and at most eight, with no new one after 0.3 s in total: a run of 0.2 s is
  // done twice, one of 10 ms eight times.
  for (int i = 0; i < 2 || (i < 8 && total < 0.3); i++) {
    const double start = now();
    run();
    const double taken = now() - start;
    best = std::min(best, taken);
    total += taken;
  }
  return best;
}

struct Result {
  std::string who;
  size_t size;
  double time;
};

// Runs each peer that is found at its levels over data. The output in room is overwritten each
// time, and just size and time are kept.
std::vector<Result> measurePeers(const std::string& data, std::vector<uint8_t>& room) {
  std::vector<Result> results;
  const auto measure = [&](const std::string& who, auto run) {
    size_t size = 0;
    // size comes from the last run, but the same input packs to the same size in each.
    const double time = seconds([&] { size = run(); });
    results.push_back({who, size, time});
  };
  auto* const create = find<void*(int)>(kLibdeflate, "libdeflate_alloc_compressor");
  auto* const compress =
      find<size_t(void*, const void*, size_t, void*, size_t)>(kLibdeflate, "libdeflate_deflate_compress");
  auto* const destroy = find<void(void*)>(kLibdeflate, "libdeflate_free_compressor");
  // The pointers stand in the condition, so that a missing library means no round at all.
  for (int level = 1; create && compress && destroy && level <= 12; level++) {
    void* const compressor = create(level);
    measure("libdeflate " + std::to_string(level),
            [&] { return compress(compressor, data.data(), data.size(), room.data(), room.size()); });
    destroy(compressor);
  }
#ifdef ISAL_DEF_MAX_LEVEL
  // The header gives the layout of the stream, while the functions are still looked up at run
  // time.
  auto* const init = find<void(isal_zstream*)>(kIsal, "isal_deflate_init");
  auto* const deflate = find<int(isal_zstream*)>(kIsal, "isal_deflate");
  // Working memory that ISA-L takes from its caller, used by one level after another.
  std::vector<uint8_t> memory(1 << 20);
  for (uint32_t level = 0; init && deflate && level <= ISAL_DEF_MAX_LEVEL; level++)
    measure("ISA-L " + std::to_string(level), [&] {
      isal_zstream stream;
      // The stream changes as it runs, so each run starts from a fresh one. init comes first, as
      // it resets fields that are set below.
      init(&stream);
      // All input is there at once, so a single call also ends the stream.
      stream.end_of_stream = 1;
      stream.flush = NO_FLUSH;
      stream.next_in = reinterpret_cast<uint8_t*>(const_cast<char*>(data.data()));
      stream.avail_in = uint32_t(data.size());
      stream.next_out = room.data();
      stream.avail_out = uint32_t(room.size());
      stream.level = level;
      stream.level_buf = memory.data();
      stream.level_buf_size = uint32_t(memory.size());
      deflate(&stream);
      return size_t(stream.total_out);
    });
#endif
  return results;
}

// Beside each level stands the fastest peer that comes as small, or nearly so.
void compareLevels(const std::string& name, const std::string& data) {
  // A peer may be up to 0.5% larger: beside our 100000 bytes, one of 100400 still counts as equal.
  constexpr double kSameSize = 1.005;
  LogNull log;
  DataBuffer in, out;
  in.append(data);
  // Has to hold data that does not shrink: 2260000 bytes for 2000000. libdeflate returns 0 if the
  // output does not fit, and a size of 0 would pass below as small enough.
  std::vector<uint8_t> room(data.size() + data.size() / 8 + 10000);
  const std::vector<Result> peers = measurePeers(data, room);
  for (int level = 1; level <= ZeeStream::kMaxLevel; level++) {
    // false leaves out the zlib header and checksum, as in the peers' raw output.
    const double time = seconds([&] { out.clear(), TolvaneDeflate::deflateDb(false, in, out, level, nullptr, log); });
    const Result* best = nullptr;
    for (const Result& peer : peers)
      if (double(peer.size) <= out.getSize() * kSameSize && (!best || peer.time < best->time)) best = &peer;
    printf("%-10s %d %9u bytes %7.0f MB/s", name.c_str(), level, out.getSize(), double(data.size()) / time / 1e6);
    if (best)
      printf("   %-13s %9zu bytes %7.0f MB/s   x %.2f", best->who.c_str(), best->size,
             double(data.size()) / best->time / 1e6, best->time / time);
    // An empty list means that no peer was measured, and then nothing is said about sizes.
    puts(best || peers.empty() ? "" : "   nobody is as small");
    fflush(stdout);
  }
}

// As connections send them, at the default level. Each is another one, so that no branch is learnt by heart.
void compareShortMessages() {
  constexpr int kLevel = TolvaneDeflate::kDefaultLevel;
  constexpr size_t kCount = 200;
  auto* const create = find<void*(int)>(kLibdeflate, "libdeflate_alloc_compressor");
  auto* const compress =
      find<size_t(void*, const void*, size_t, void*, size_t)>(kLibdeflate, "libdeflate_deflate_compress");
  if (!create || !compress) return;
  LogNull log;
  const std::string text = samples::Maker(2000000).json();
  for (const size_t size : {100, 300, 1000, 4000}) {
    std::vector<DataBuffer> messages(kCount);
    // The starts are spread evenly: with 2000000 bytes of text the last is at 1990000, which
    // leaves enough for the longest size. theirs relies on that, as it passes size as the length.
    for (size_t i = 0; i < kCount; i++) messages[i].append(text.substr(i * text.size() / kCount, size));
    void* const compressor = create(kLevel);
    std::vector<uint8_t> room(2 * size + 100);
    DataBuffer out;
    const auto ours = [&](const DataBuffer& in) {
      out.clear(), TolvaneDeflate::deflateDb(false, in, out, kLevel, nullptr, log);
    };
    const auto theirs = [&](const DataBuffer& in) {
      compress(compressor, in.getData(), size, room.data(), room.size());
    };
    bench::compare(("JSON of " + std::to_string(size) + " bytes / libdeflate").c_str(), double(kCount * size),
                   [&] { std::ranges::for_each(messages, ours); }, [&] { std::ranges::for_each(messages, theirs); },
                   100);
  }
}

void compareChecksums() {
  using Checksum = uint32_t(uint32_t, const void*, size_t);
  const struct {
    const char *name, *library, *function;
    // Picks our function and also the start value: peer gets !isCrc, which is 0 for CRC-32 and 1
    // for Adler-32.
    bool isCrc;
  } rows[] = {{"CRC-32 / libdeflate", kLibdeflate, "libdeflate_crc32", true},
              {"CRC-32 / ISA-L", kIsal, "crc32_gzip_refl", true},
              {"Adler-32 / libdeflate", kLibdeflate, "libdeflate_adler32", false}};
  for (const auto& [name, library, function, isCrc] : rows)
    if (auto* const peer = find<Checksum>(library, function))
      for (const size_t size : {100, 1000, 100000}) {
        const std::vector<uint8_t> data(size, 'x');
        bench::compare((std::string(name) + ", " + std::to_string(size)).c_str(), double(size),
                       [&] { bench::keep(isCrc ? ZipCRC::getCRC(data.data(), size) : adler32(1, data.data(), size)); },
                       [&] { bench::keep(peer(!isCrc, data.data(), size)); }, 50);
      }
}

}  // namespace

int main(int argc, char** argv) {
  for (int i = 1; i < argc; i++) {
    std::ifstream file(argv[i], std::ios::binary);
    compareLevels(argv[i], {std::istreambuf_iterator<char>(file), {}});
  }
  if (argc > 1) return 0;
  // Each kind is made by a Maker of its own, so that the kinds do not share one Maker's state.
  for (const auto& [name, make] : samples::kKinds) compareLevels(name, (samples::Maker(2000000).*make)());
  compareShortMessages();
  compareChecksums();
}

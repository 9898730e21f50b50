/*
 * Checks that random numbers are never repeated between processes, threads or generators, that
 * draws are filled completely and that ranges include both ends. Most tests draw many times and
 * look at the set of results; the draws are long enough that an equal pair means shared state and
 * not chance. The Fortuna tests also take entropy out of one generator and into another.
 */
#include "crypto/random/random.h"

#include <gtest/gtest.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <functional>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "core/log/log_base.h"
#include "core/string/string_buffer.h"
#include "crypto/random/prng_fortuna.h"

using namespace tolvane;

using Bytes = std::array<uint8_t, 32>;

static Bytes draw() {
  Bytes bytes;
  fillGlobalRandomBytes(bytes.size(), bytes.data());
  return bytes;
}

// Takes the way of drawing as a function, so that the global generator and a separate one go
// through the same steps. The child sends its draw through a pipe, and the parent compares it with
// the one it made after the fork.
static void expectOwnNumbersAfterFork(const std::function<Bytes()>& draw) {
  draw();  // both sides now hold the same state
  int pipes[2];
  ASSERT_EQ(0, pipe(pipes));
  const pid_t child = fork();
  if (child == 0) {
    const Bytes bytes = draw();
    // _exit() ends the child without running the exit handlers or flushing the output buffers it
    // inherited from the test program. The status is 0 only if all 32 bytes were written.
    _exit(write(pipes[1], bytes.data(), bytes.size()) != ssize_t(bytes.size()));
  }
  const Bytes ours = draw();
  Bytes theirs{};
  EXPECT_EQ(ssize_t(theirs.size()), read(pipes[0], theirs.data(), theirs.size()));
  EXPECT_NE(ours, theirs);
  int status;
  waitpid(child, &status, 0);
  EXPECT_EQ(0, status);
  close(pipes[0]);
  close(pipes[1]);
}

TEST(Random, ForkedProcessesDrawTheirOwnNumbers) {
  expectOwnNumbersAfterFork(draw);
  _qxPrngFortuna fortuna;
  expectOwnNumbersAfterFork([&fortuna] {
    LogNull log;
    DataBuffer drawn;
    Bytes bytes{};
    // If drawing fails on both sides, both arrays stay zero, so they are equal and the comparison
    // reports it.
    if (fortuna.genRandom(bytes.size(), drawn, log)) std::copy_n(drawn.getData(), bytes.size(), bytes.begin());
    return bytes;
  });
}

TEST(Random, ThreadsNeverShareNumbers) {
  std::vector<std::vector<Bytes>> drawn(8);
  std::vector<std::thread> threads;
  for (auto& mine : drawn) {
    // Each thread appends to its own vector, and the outer one keeps its size while they run, so
    // no lock is needed.
    threads.emplace_back([&mine] {
      for (int i = 0; i < 5000; ++i) mine.push_back(draw());
    });
  }
  for (auto& thread : threads) thread.join();
  std::set<Bytes> all;
  for (const auto& mine : drawn) all.insert(mine.begin(), mine.end());
  EXPECT_EQ(40000u, all.size());
}

// Every bit of every size of draw, from the buffer and past it, is set about half of the time.
TEST(Random, AllBytesOfADrawAreFilled) {
  for (const size_t size : {1, 3, 200, 1000, 5000}) {
    std::vector<uint8_t> ones(size), zeros(size), bytes(size);
    for (int i = 0; i < 64; ++i) {
      fillGlobalRandomBytes(size, bytes.data());
      for (size_t j = 0; j < size; ++j) {
        // One array collects the bits seen set, the other those seen clear. After 64 draws a given
        // random bit has been the same each time with a chance of about 2^-63, so a gap means a
        // byte that was not filled.
        ones[j] |= bytes[j];
        zeros[j] |= uint8_t(~bytes[j]);
      }
    }
    EXPECT_EQ(std::vector<uint8_t>(size, 255), ones) << size;
    EXPECT_EQ(std::vector<uint8_t>(size, 255), zeros) << size;
  }
}

TEST(Random, RangesIncludeBothEnds) {
  std::set<uint32_t> seen;
  for (int i = 0; i < 500; ++i) seen.insert(globalRandomIntInRange(5, 9));
  EXPECT_EQ((std::set<uint32_t>{5, 6, 7, 8, 9}), seen);
  EXPECT_EQ(7u, globalRandomIntInRange(7, 7));
  uint32_t high = 0;
  // Here the number of possible values is 2^32, which no longer fits in 32 bits. Joined together,
  // 100 draws should have set every bit.
  for (int i = 0; i < 100; ++i) high |= globalRandomIntInRange(0, UINT32_MAX);
  EXPECT_EQ(UINT32_MAX, high);
}

template <class Prng>
static std::string generate(Prng& prng, uint32_t count) {
  LogNull log;
  DataBuffer out;
  EXPECT_TRUE(prng.genRandom(count, out, log));
  return std::string(out.view());
}

TEST(Fortuna, EqualStatesStillDrawDifferentNumbers) {
  LogNull log;
  std::set<std::string> drawn;
  _qxPrngFortuna first, second;
  for (_qxPrngFortuna* prng : {&first, &second}) {
    prng->start(log);
    EXPECT_TRUE(prng->addEntropy("the same entropy", 16, log));
    // Both generators got the same entropy, yet their 2 * 30 draws must all differ.
    for (int i = 0; i < 30; ++i) drawn.insert(generate(*prng, 32));
  }
  EXPECT_EQ(60u, drawn.size());
  EXPECT_EQ(5000u, generate(first, 5000).size());
  EXPECT_EQ("", generate(first, 0));
}

TEST(Fortuna, PoolsAreExportedAndImported) {
  LogNull log;
  _qxPrngFortuna prng;
  StringBuffer text, again;
  EXPECT_TRUE(prng.exportEntropy(text, log));
  EXPECT_EQ(0u, text.getSize());
  for (int i = 0; i < 3; ++i) prng.addEntropy("entropy", 7, log);
  EXPECT_TRUE(prng.exportEntropy(text, log));
  EXPECT_TRUE(prng.exportEntropy(again, log));
  // Three additions give three digests of 32 bytes; these 96 bytes make 128 characters in base64.
  EXPECT_EQ(128u, text.getSize());  // three digests
  EXPECT_STRNE(text.getString(), again.getString());
  _qxPrngFortuna other;
  EXPECT_TRUE(other.importEntropy(text.getString(), log));
  EXPECT_TRUE(other.exportEntropy(again, log));
  // The buffer held 128 characters before this export, so the new text must have replaced them,
  // and the import must have kept three digests.
  EXPECT_EQ(128u, again.getSize());

  _qxPrngR250 shared;
  EXPECT_TRUE(shared.exportEntropy(text, log));
  // 32 bytes in base64, with padding, are 44 characters.
  EXPECT_EQ(44u, text.getSize());
  EXPECT_TRUE(shared.importEntropy(text.getString(), log));
  EXPECT_EQ(20u, generate(shared, 20).size());
}

/*
 * Reads PEM texts from a table and folds label and decoded body into one string, so that a single
 * comparison covers which block was taken, what its headers did to the body and whether reading
 * failed.
 */
#include "text/pem_coder.h"

#include <gtest/gtest.h>

#include <string>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"

using namespace tolvane;

TEST(PemCoder, ReadsTheFirstBlock) {
  const std::pair<const char*, const char*> cases[] = {
      {"text\n-----BEGIN A B-----\nYWJj\n-----END A B-----\n-----BEGIN C-----\nZA==\n-----END C-----", "A B:abc"},
      {"---- BEGIN SSH2 PUBLIC KEY ----\r\nYW\r\nJj\r\n---- END SSH2 PUBLIC KEY ----", "SSH2 PUBLIC KEY:abc"},
      {"-----BEGIN K-----\nProc-Type: 4,ENCRYPTED\nDEK-Info: X,00\n\nYWJj\n-----END K-----", "K:abc"},
      {"-----BEGIN K-----\n-----END K-----", "K"},
      {"-----END K-----\n-----BEGIN K-----\nYWJj\n", ""},
      {"-----END K-----BEGIN", ""},
  };
  LogNull quiet;
  for (const auto& [text, expected] : cases) {
    PemCoder coder;
    DataBuffer body;
    std::string read = coder.loadPemSb(text, quiet) ? coder.label().getString() : "";
    // A block without content adds no colon: getPemBody then returns false, so the fourth row
    // reads "K", not "K:".
    if (coder.getPemBody(body)) read.append(":").append(body.view());
    EXPECT_EQ(read, expected);
  }
}

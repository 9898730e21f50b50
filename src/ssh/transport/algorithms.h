// Every algorithm that a connection can agree on: one row each, in the order in which they are offered. The rows never
// change, so any thread may read them.
#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "crypto/cipher/cipher.h"

namespace tolvane {

struct SshKexMethod {
  enum Kind : uint8_t { kX25519, kCurve, kFixedGroup, kGroupExchange };
  std::string_view name;
  Kind kind;
  int32_t hashId;
  int32_t group;      // kFixedGroup: the index of TolvaneDh::use_known_prime
  const char* curve;  // kCurve: its name in a key blob
};

struct SshSignatureMethod {
  std::string_view name;
  std::string_view keyType;  // the name in the blob of the key
  int32_t hashId;
};

struct SshCipher {
  std::string_view name;
  CipherId id;
  CipherMode mode;
  uint8_t keyBytes, ivBytes, blockBytes;
  bool onlyForced;  // never offered unless a script names it

  // These make their own tags, and no MAC is agreed on.
  bool isAead() const { return mode == kModeGcm || mode == kModeAead; }
};

struct SshMac {
  std::string_view name;
  int32_t hashId;
  bool overCipherText;  // encrypt-then-mac: the length of a packet travels in the clear
};

struct SshCompression {
  std::string_view name;
  enum When : uint8_t { kNever, kAfterLogin, kAtOnce } when;
};

std::span<const SshKexMethod> sshKexMethods();
std::span<const SshSignatureMethod> sshSignatureMethods();
std::span<const SshCipher> sshCiphers();
std::span<const SshMac> sshMacs();
std::span<const SshCompression> sshCompressions();

// The row of that name, or null.
template <class Row>
const Row* sshFindRow(std::span<const Row> rows, std::string_view name) {
  for (const Row& row : rows)
    if (row.name == name) return &row;
  return nullptr;
}

// What one side wants of a connection.
struct SshOffer {
  std::string clientLine = "SSH-2.0-PuTTY_Release_0.70";
  std::string forceCipher;  // only these, separated by commas
  bool preferRsa = true;    // else DSA keys of servers come first
  bool compression = false;
  bool oldGroupRequest = false;  // asks for a group with message 30, as servers before RFC 4419 want it

  std::string kexMethods() const;
  std::string hostKeys() const;
  std::string ciphers() const;  // empty when forceCipher names one that does not exist
  std::string macs() const;
  std::string compressions() const;
};

// Name lists: the names between the commas, the first of ours that the server has too (or nothing), and whether a name
// is there.
std::string_view sshCommonName(std::string_view ours, std::string_view theirs);
bool sshListHas(std::string_view list, std::string_view name);

}  // namespace tolvane

// What a provider of cryptography says about one of its algorithms, and which provider an object uses. Both come from
// systems that keep such providers; their numbers (ALG_ID) hold the class of the algorithm in three bits.
#pragma once
#include <cstdint>

#include "core/object/object.h"
#include "core/string/string_buffer.h"

namespace tolvane {

class CryptoAlg : public TolvaneObject {
 public:
  CryptoAlg(uint32_t algorithmId, uint32_t keyLength, const char* name)
      : m_algorithmId(algorithmId), m_keyLength(keyLength), m_name(name) {}

  const char* getName() const { return m_name.getString(); }
  bool isEncryption() const { return algorithmClass() == kMessageCipher || algorithmClass() == kDataCipher; }
  bool isHash() const { return algorithmClass() == kHash; }
  bool isKeyExchange() const { return algorithmClass() == kKeyExchange; }
  bool isSignature() const { return algorithmClass() == kSignature; }

  // Appends the object identifier. An unknown digest or cipher gives that of SHA-1 or RC2 and false; other classes
  // have none.
  bool getOid(StringBuffer& out) const;

  const uint32_t m_algorithmId;
  const uint32_t m_keyLength;  // bits

 private:
  enum Class { kSignature = 1, kMessageCipher, kDataCipher, kHash, kKeyExchange };
  uint32_t algorithmClass() const { return m_algorithmId >> 13 & 7; }

  StringBuffer m_name;
};

class CryptoSettings2 {
 public:
  void copyFrom(const CryptoSettings2& other) {
    m_provider.setStringSb(other.m_provider);
    m_keyContainer.setStringSb(other.m_keyContainer);
  }

  StringBuffer m_provider;  // empty: the default one
  StringBuffer m_keyContainer;
};

}  // namespace tolvane

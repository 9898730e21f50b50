// Which provider of cryptography and which of its key containers an object uses, on systems that keep such providers.
#pragma once
#include "core/string/string_buffer.h"

namespace tolvane {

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

// The keys and headers of a signed or encrypted object: one for each signature or recipient, by index, with gaps.
#pragma once
#include <memory>
#include <vector>

#include "core/log/refuse.h"
#include "core/object/ref.h"
#include "crypto/keys/public_key.h"
#include "crypto/secret.h"

namespace tolvane {

template <class Holder>  // Ref<T> or std::unique_ptr<T>
class JoseSlots {
 public:
  static constexpr int32_t kLastIndex = 1000;

  static bool checkIndex(int32_t index, LogBase& log) {
    if (index >= 0 && index <= kLastIndex) return true;
    log.LogError("invalid index");
    log.LogDataLong("index", index);
    return false;
  }

  // Before a new value is read: one that is refused must not leave the old one in force.
  bool vacate(int32_t index, LogBase& log) {
    if (!checkIndex(index, log)) return false;
    if (at(index)) m_items[size_t(index)] = {};
    while (!m_items.empty() && !m_items.back()) m_items.pop_back();
    return true;
  }

  auto* at(int32_t index) const { return size_t(index) < m_items.size() ? m_items[size_t(index)].get() : nullptr; }
  bool set(int32_t index, Holder value) {
    if (!value) return false;
    if (m_items.size() <= size_t(index)) m_items.resize(size_t(index) + 1);
    m_items[size_t(index)] = std::move(value);
    return true;
  }
  int32_t count() const { return int32_t(m_items.size()); }  // gaps included
  void clear() { m_items.clear(); }

 private:
  std::vector<Holder> m_items;  // the last one is there
};

using JoseSecrets = JoseSlots<std::unique_ptr<SecretBytes>>;
using JoseKeys = JoseSlots<std::unique_ptr<_qxPublicKey>>;

// Keeps a copy of the key in a PrivateKey or PublicKey.
template <class Object>
bool keepKey(JoseKeys& keys, int32_t index, Object& object, bool (Object::*copyTo)(_qxPublicKey&, LogBase&),
             LogBase& log) {
  auto copy = std::make_unique<_qxPublicKey>();
  if (!(object.*copyTo)(*copy, log) || copy->isEmpty()) return refuse("The object holds no key.", log);
  return keys.set(index, std::move(copy));
}

}  // namespace tolvane

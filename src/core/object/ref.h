// One counted reference to a RefCountedObject, which is dropped at the end of the scope.
//
//   Ref<Certificate> cert(found);                            // a reference of its own; the first one of a new object
//   auto chain = Ref<ClsCertChain>::adopt(createNew());      // public objects come with their creator's reference
//   return chain.release();                                  // which goes on to the caller
#pragma once
#include <utility>

namespace tolvane {

template <class T>
class Ref {
 public:
  Ref() = default;
  explicit Ref(T* object) : m_object(object) {
    if (m_object) m_object->incRefCount();
  }
  static Ref adopt(T* object) {
    Ref ref;
    ref.m_object = object;
    return ref;
  }
  Ref(const Ref& other) : Ref(other.m_object) {}
  Ref(Ref&& other) noexcept : m_object(other.release()) {}
  Ref& operator=(Ref other) noexcept {
    std::swap(m_object, other.m_object);
    return *this;
  }
  ~Ref() {
    if (m_object) m_object->decRefCount();
  }

  T* get() const { return m_object; }
  T* operator->() const { return m_object; }
  T& operator*() const { return *m_object; }
  explicit operator bool() const { return m_object != nullptr; }
  T* release() { return std::exchange(m_object, nullptr); }

 private:
  T* m_object = nullptr;
};

}  // namespace tolvane

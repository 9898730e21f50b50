// Sets a setting for the length of a scope, on every way out of it. Waits lend the lock of the object, so others may
// see it meanwhile; what a script sets then stays.
#pragma once
#include <utility>

namespace tolvane {

template <class T>
class SetForNow {
 public:
  SetForNow(T& place, T value) : m_place(place), m_before(std::exchange(place, value)), m_now(value) {}
  SetForNow(const SetForNow&) = delete;
  SetForNow& operator=(const SetForNow&) = delete;
  ~SetForNow() {
    if (m_place == m_now) m_place = m_before;
  }

 private:
  T& m_place;
  const T m_before, m_now;
};

}  // namespace tolvane

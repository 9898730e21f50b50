// How long something may take. There is no number that means "for good" in one place and "not at all" in the next.
//
//   MaxWait::none()                 only what is there already
//   MaxWait::ms(500)                half a second
//   MaxWait::hours()                where nobody has set a limit; a wait for good would outlive everybody
//   MaxWait::ofScript(idleMs)       what a script has set: there 0 means no limit
//   wait.atMost(MaxWait::ms(5000))  the shorter one
//
// What takes several steps in one time has a Deadline, and gives each step what is left:
//
//   const Deadline end(maxWait);
//   return greet(end.left()) && logIn(end.left());
#pragma once
#include <compare>
#include <cstdint>

#include "platform/system.h"

namespace tolvane {

class MaxWait {
 public:
  constexpr MaxWait() = default;  // none
  static constexpr MaxWait none() { return {}; }
  static constexpr MaxWait hours() { return MaxWait(kHours); }
  static constexpr MaxWait ms(int64_t n) { return MaxWait(n <= 0 ? 0 : n < UINT32_MAX ? uint32_t(n) : UINT32_MAX); }
  static constexpr MaxWait ofScript(int64_t ms) { return ms <= 0 ? hours() : MaxWait::ms(ms); }

  constexpr MaxWait atMost(MaxWait other) const { return other < *this ? other : *this; }
  constexpr MaxWait atLeast(MaxWait other) const { return other > *this ? other : *this; }
  constexpr bool isNone() const { return m_ms == 0; }
  constexpr uint32_t inMs() const { return m_ms; }
  constexpr int32_t forScript() const { return m_ms == kHours ? 0 : int32_t(m_ms); }

  constexpr auto operator<=>(const MaxWait&) const = default;

 private:
  static constexpr uint32_t kHours = 201600000;

  constexpr explicit MaxWait(uint32_t ms) : m_ms(ms) {}

  uint32_t m_ms = 0;
};

class Deadline {
 public:
  explicit Deadline(MaxWait wait) : m_end(monotonicMs() + wait.inMs()) {}
  MaxWait left() const { return MaxWait::ms(m_end - monotonicMs()); }
  bool isOver() const { return monotonicMs() >= m_end; }

 private:
  int64_t m_end;
};

}  // namespace tolvane

/*
 * Reads the system clock and delivers it as local time of day, as masked microseconds, or as a
 * text stamp for log lines.
 */
#include "exports/clock.h"

#include <sys/time.h>

#include <algorithm>
#include <cstring>
#include <ctime>

#include "runtime/process/clock.h"

namespace {

timeval Now() {
  timeval now{};
  gettimeofday(&now, nullptr);
  return now;
}

std::string Stamp() { return zolt::TimeText(std::time(nullptr), "[%H:%M:%S] "); }

}  // namespace

std::int32_t qjztime(std::int32_t* hour, std::int32_t* minute, double* seconds) {
  const timeval now = Now();
  std::tm local{};
  localtime_r(&now.tv_sec, &local);
  *hour = local.tm_hour;
  *minute = local.tm_min;
  *seconds = local.tm_sec + static_cast<double>(now.tv_usec) / 1e6;
  return 0;
}

std::uint64_t qjzTimeUsec(std::uint64_t mask) {
  const timeval now = Now();
  // The mask applies to whole seconds before they are scaled, so 0xFFF gives a time that starts
  // again every 4096 seconds.
  return (static_cast<std::uint64_t>(now.tv_sec) & mask) * 1'000'000 +
         static_cast<std::uint64_t>(now.tv_usec);
}

void bkzGetLogTime(char* buffer) { std::strcpy(buffer, Stamp().c_str()); }

void bkzAddTimeT(const zolt::QJChar* text, zolt::QJChar* target, std::int64_t, std::uint32_t flags) {
  constexpr std::uint32_t kWithTime = 0x20000, kWithoutTime = 0x200000;
  // The stamp is copied without its NUL and moves `target` on by 11 characters, so that the text
  // follows directly.
  if ((flags & (kWithTime | kWithoutTime)) == kWithTime) target = std::ranges::copy(Stamp(), target).out;
  std::copy_n(text, zolt::TextView(text).size() + 1, target);
}

#include "runtime/host/clock.h"

#include <sys/time.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <ctime>

namespace {

constexpr double kSecondsTo1970 = 3653 * 86400.0;
constexpr const char* kStamp = "[%H:%M:%S] ";

timeval Now() {
  timeval now{};
  gettimeofday(&now, nullptr);
  return now;
}

std::tm LocalTime(std::time_t seconds) {
  std::tm local{};
  localtime_r(&seconds, &local);
  return local;
}

double Seconds(const timeval& time) {
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6;
}

}  // namespace

double qjzdtgmt(double* offset) {
  const timeval now = Now();
  if (offset != nullptr) *offset = static_cast<double>(LocalTime(now.tv_sec).tm_gmtoff);
  return Seconds(now) + kSecondsTo1970;
}

double qjzdttme() {
  double offset = 0;
  const double universal = qjzdtgmt(&offset);
  return universal + offset;
}

double bkztod() { return Seconds(Now()); }

std::int32_t qjztime(std::int32_t* hour, std::int32_t* minute, double* seconds) {
  const timeval now = Now();
  const std::tm local = LocalTime(now.tv_sec);
  *hour = local.tm_hour;
  *minute = local.tm_min;
  *seconds = local.tm_sec + static_cast<double>(now.tv_usec) / 1e6;
  return 0;
}

std::uint64_t qjzTimeUsec(std::uint64_t mask) {
  const timeval now = Now();
  return (static_cast<std::uint64_t>(now.tv_sec) & mask) * 1'000'000 +
         static_cast<std::uint64_t>(now.tv_usec);
}

void bkzGetLogTime(char* buffer) { std::strcpy(buffer, zolt::TimeText(Now().tv_sec, kStamp).c_str()); }

void bkzAddTimeT(const zolt::QJChar* text, zolt::QJChar* target, std::int64_t, std::uint32_t flags) {
  constexpr std::uint32_t kWithTime = 0x20000, kWithoutTime = 0x200000;
  if ((flags & (kWithTime | kWithoutTime)) == kWithTime) {
    target = std::ranges::copy(zolt::TimeText(Now().tv_sec, kStamp), target).out;
  }
  std::copy_n(text, zolt::TextView(text).size() + 1, target);
}

namespace zolt {

std::string TimeText(std::time_t time, const char* form) {
  const std::tm local = LocalTime(time);
  std::array<char, 64> text;
  return {text.data(), std::strftime(text.data(), text.size(), form, &local)};
}

}  // namespace zolt

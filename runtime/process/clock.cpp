#include "runtime/process/clock.h"

#include <sys/time.h>

#include <array>
#include <chrono>
#include <ctime>

namespace {

constexpr double kSecondsTo1970 = 3653 * 86400.0;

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

namespace zolt {

double SteadyTime() {
  return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

std::string TimeText(std::time_t time, const char* form) {
  const std::tm local = LocalTime(time);
  std::array<char, 64> text;
  return {text.data(), std::strftime(text.data(), text.size(), form, &local)};
}

}  // namespace zolt

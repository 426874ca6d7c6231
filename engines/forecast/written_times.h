// Times that are numbers without a format, as other programs write them: 2024030507, 20240305071500, seconds
// or milliseconds since 1970, or months and quarters as years with decimals, such as 1938.417.
//
//   const WrittenTimes hours({2024030522, 2024030523});
//   hours.Write(hours.Read(2024030523) + 3600);  // 2024030600
#pragma once

#include <span>

namespace zolt {

class WrittenTimes {
 public:
  WrittenTimes() = default;  // numbers that aren't times
  // Finds the notation of these numbers, which are in ascending order.
  explicit WrittenTimes(std::span<const double> times);

  bool AreKnown() const { return notation != kNone; }
  // The datetime of a number, and the reverse.
  double Read(double written) const;
  double Write(double time) const;

 private:
  enum Notation { kNone, kDigits, kSince1970, kYears };
  bool IsTime(double written, double step) const;

  Notation notation = kNone;
  double unit = 1;  // seconds that the last digits count
};

}  // namespace zolt

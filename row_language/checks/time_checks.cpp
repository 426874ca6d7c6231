// Finds times and dates that are compared with texts, which are ordered by their characters: start >= '9:00'
// beside 09:00 or 10:00, and day >= '2024-01-31' beside 31.01.2024. All that must be known about the form of
// such texts is asked here.
#include <algorithm>
#include <cmath>
#include <optional>

#include "host/api/formats.h"
#include "row_language/checks/checks.h"

namespace zolt::programs {
namespace {

constexpr double kMinute = 60, kHour = 3600;

Text Digits(std::int64_t number, std::size_t count) {
  const std::string digits = std::to_string(number);
  return Text(count - std::min(digits.size(), count), U'0') + FromAscii(digits);
}

// A time that is compared with a value.
struct ComparedTime {
  const Node& value;
  Opcode operation;  // with the value on the left
  SourceRange constant;
  Text written;  // in quotes
  WrittenTime time;

  Text CompareWith(const Text& compared, const Text& limit) const {
    const bool isAtMost = operation == Opcode::IsLessOrEqual || operation == Opcode::IsGreater;
    return U'(' + compared + (!IsOrder() ? U" = " : isAtMost ? U" <= " : U" < ") + limit + U')';
  }
  bool IsOrder() const { return operation != Opcode::IsEqual && operation != Opcode::IsUnequal; }
};

// How the texts of a value are written that are times, such as 9:05, 59:40, 101:30, -0:45 and 1:45 PM. Asks
// the table.
class TimesInTexts {
 public:
  TimesInTexts(const AnalyzedText& itsText, Text itsValue)
      : text(itsText),
        value(std::move(itsValue)),
        colon(U"index(" + value + U", ':')"),
        isTime(colon + U" > 1 and length(" + value + U") > " + colon + U" + 1 and not missing(substr(" +
               value + U", 1, " + colon + U" - 1) + 0) and not missing(substr(" + value + U", " + colon +
               U" + 1, 2) + 0)") {
    if (!text.HasRows(colon + U" > 0")) return;
    const Text second = U"substr(" + value + U", " + colon + U" + 3, 1) ";
    haveSeconds = Have(second + U"= ':'");
    haveMinutes = Have(second + U"~= ':'");
    if (!Exist()) return;
    haveSigns = Have(U"index(" + value + U", '-') = 1");
    haveMore = Have(U"length(" + value + U") > " + colon + (haveSeconds ? U" + 5" : U" + 2"));
    haveHalves = haveMore && Have(U"index(upper(" + value + U"), 'M') > 0");
    haveDecimals = haveMore && !haveHalves && Have(U"index(" + value + U", '.') > 0");
  }

  bool Exist() const { return haveMinutes || haveSeconds; }

  // Converts a text to a number of minutes, or of seconds if some texts have them. 59:40 has minutes and
  // seconds beside 1:02:33, but may also have them alone, where the order is the same.
  Text Number(const Text& its) const {
    const Text itsColon = U"index(" + its + U", ':')", two = haveDecimals ? U")" : U", 2)",
               first = U"substr(" + its + U", 1, " + itsColon + U" - 1)",
               sign = haveSigns ? U" * (1 - 2 * (index(" + its + U", '-') = 1))" : U"";
    Text number = (haveHalves ? U"mod(" + first + U", 12)" : first) + U" * 60 + substr(" + its + U", " +
                  itsColon + U" + 1" + (haveSeconds ? U", 2)" : two) + sign;
    if (haveHalves) number += U" + 720 * (index(upper(" + its + U"), 'P') > 0)";
    if (!haveSeconds) return number;
    const Text whole = haveMinutes ? its + U" || ':00'" : its,
               factor = HaveShortDurations()
                            ? U"(1 + 59 * (substr(" + its + U", " + itsColon + U" + 3, 1) = ':'))"
                            : U"60";
    return U'(' + number + U") * " + factor + U" + substr(" + whole + U", " + itsColon + U" + 4" + two + sign;
  }

  // What a constant may be as such a number: beside 01:39, 0:30:00 may mean 30 minutes or 30 seconds.
  std::vector<double> Read(const WrittenTime& time) const {
    const double seconds = time.seconds, minutes = seconds / kMinute, size = std::abs(seconds);
    if (haveSeconds && haveMinutes) return {time.colons == 1 && HaveShortDurations() ? minutes : seconds};
    if (time.colons == 0 || time.hasHalf || size == 0) return {haveSeconds ? seconds : minutes};
    if (haveSeconds) {
      const bool areClear = time.colons == 2 || Have(U"abs(" + Number(value) + U") >= 3600");
      return areClear ? std::vector{seconds} : std::vector{minutes, seconds};
    }
    if (time.colons == 1) return {minutes};
    constexpr double kMostMinutes = 100;
    const bool mayBeShort = size < kHour || (size < kMostMinutes * kMinute && HaveLongDurations());
    if (!mayBeShort) return {minutes};
    return std::fmod(size, kMinute) == 0 ? std::vector{minutes, seconds} : std::vector{seconds};
  }

  // A number as a text such as 09:05, with at least so many digits before the colon.
  Text Write(double number, std::size_t digits) const {
    const auto seconds =
        static_cast<std::int64_t>(std::lround(std::abs(number) * (haveSeconds ? 1 : kMinute)));
    Text time =
        (number < 0 ? U"-" : U"") + Digits(seconds / 3600, digits) + U':' + Digits(seconds / 60 % 60, 2);
    if (haveSeconds || seconds % 60 != 0) time += U':' + Digits(seconds % 60, 2);
    return time;
  }

  // The text in the table that is this number. Empty if there is none, or if it is written in a rare way.
  Text Find(double number) const {
    constexpr double kHalf = 12;
    const double hour = haveSeconds ? kHour : kMinute, hours = std::floor(number / hour);
    const bool isAfternoon = hours >= kHalf;
    const double first = hours - kHalf * isAfternoon,
                 inHalf = number + hour * ((first == 0 ? kHalf : first) - hours);
    for (const TextView half : haveHalves ? std::vector<TextView>{U" AM", U"AM", U" am", U"am", U" a.m."}
                                          : std::vector<TextView>{U"", U" Uhr"}) {
      Text behind(half);
      if (haveHalves && isAfternoon)
        std::ranges::replace(behind, U'A', U'P'), std::ranges::replace(behind, U'a', U'p');
      for (const std::size_t digits : {1, 2, 3}) {
        const Text found = Write(haveHalves ? inHalf : number, digits) + behind;
        if (text.HasRows(value + U" = " + InQuotes(found))) return found;
      }
    }
    return {};
  }

  // Whether a comparison of texts has the result that the times have.
  bool IsRight(const ComparedTime& its, const Text& written, double number) const {
    const Text limit = Written(number);
    if (!its.IsOrder())
      return text.HasRows(value + U" = " + written) || !Have(Number(value) + U" = " + limit);
    return !Have(its.CompareWith(value, written) + U" ~= " + its.CompareWith(Number(value), limit));
  }

  // The fewest and most digits before the first colon.
  std::pair<std::size_t, std::size_t> CountDigits() const {
    constexpr std::size_t kMost = 5;
    std::size_t fewest = 0, most = 0;
    for (std::size_t count = 1; count <= kMost; ++count) {
      if (!Have(colon + U" = " + Digits(static_cast<std::int64_t>(count + 1), 1))) continue;
      if (fewest == 0) fewest = count;
      most = count;
    }
    return {fewest, most};
  }
  // Whether texts are in the order of their times if they have equally many digits before the colon.
  bool AreOrderedByDigits() const { return !haveHalves && !haveSigns && !(haveMinutes && haveSeconds); }
  // Adds leading zeros. Empty if texts don't end with the minutes or seconds.
  Text Pad(const Text& its, std::size_t fewest, std::size_t digits) const {
    if (!AreOrderedByDigits() || haveMore || digits == fewest) return {};
    const std::size_t behind = haveSeconds ? 6 : 3;
    return U"substr('" + Text(digits - fewest, U'0') + U"' || " + its + U", length(" + its + U") - " +
           Written(static_cast<double>(behind + fewest - 1)) + U')';
  }

  static Text Written(double number) {
    constexpr int kWidth = 24;
    return FromAscii(NumberToText(number, kWidth));
  }

 private:
  bool Have(const Text& condition) const { return text.HasRows(condition + U" and " + isTime); }
  // Whether texts with one colon aren't times of the day, but 59:40 or 38:15.
  bool HaveLongDurations() const {
    return Have(U"substr(" + value + U", " + colon + U" + 3, 1) ~= ':' and abs(substr(" + value + U", 1, " +
                colon + U" - 1)) > 24");
  }
  bool HaveShortDurations() const { return haveMinutes && haveSeconds && HaveLongDurations(); }

  const AnalyzedText& text;
  const Text value, colon, isTime;
  bool haveMinutes = false, haveSeconds = false;  // 9:05, 9:05:00
  bool haveSigns = false;
  bool haveMore = false;  // behind the minutes or seconds: AM, PM, Uhr or decimals
  bool haveHalves = false, haveDecimals = false;
};

// The text with all corrections, or only their line or statement.
Text With(const AnalyzedText& text, std::vector<Correction> corrections) {
  std::ranges::sort(corrections, {}, &Correction::begin);
  const auto twice = std::ranges::unique(corrections, {}, &Correction::begin);  // a < b < c
  corrections.erase(twice.begin(), twice.end());
  const std::size_t begin = corrections.front().begin, end = corrections.back().begin;
  const bool areApart = text.Written().substr(begin, end - begin).find_first_of(U";\n") != Text::npos;
  return areApart ? Corrected(text.Written(), corrections)
                  : ApplyCorrections(text.Written(), begin, corrections);
}

[[noreturn]] void RefuseForm(const AnalyzedText& text, const Node& value,
                             std::vector<Correction> corrections) {
  const Text first = corrections.front().text;
  throw LikelyMistake{U"The times in " + Text(text.Whole(value)) + U" are written as " +
                      first.substr(1, first.size() - 2) + U". Write: " + With(text, std::move(corrections))};
}

// start >= '22:00', if the column has dates with times
void CheckTimesOfDay(const AnalyzedText& text, const std::vector<ComparedTime>& times) {
  std::vector<Correction> corrections;
  for (const ComparedTime& its : times) {
    const auto [begin, end] = text.RangeOf(its.value);
    corrections.push_back({begin, end, U"mod(" + Text(text.Whole(its.value)) + U", 86400)"});
    corrections.push_back({its.constant.begin, its.constant.end, TimesInTexts::Written(its.time.seconds)});
  }
  throw LikelyMistake{U"To compare times of the day, write: " + With(text, std::move(corrections))};
}

// Whether all texts that begin with a digit or sign are written like the constant, so that they sort as
// times.
bool HaveSameForm(const AnalyzedText& text, const Text& value, const ComparedTime& its) {
  const std::size_t colon = its.written.find(U':'), length = its.written.size() - 2;
  if (its.time.hasHalf || colon == Text::npos || !IsAsciiDigit(its.written[1])) return false;
  const auto number = [](std::size_t each) { return FromAscii(std::to_string(each)); };
  return !text.HasRows(value + U" ~= '' and " + value + U" < ':' and (" + value + U" < '0' or length(" +
                       value + U") ~= " + number(length) + U" or index(" + value + U", ':') ~= " +
                       number(colon) + U" or substr(" + value + U", " + number(colon + 3) + U", 1) " +
                       (its.time.colons == 2 ? U"~=" : U"=") + U" ':')");
}

// Returns whether all texts are written as 09:05, and refuses other notations: start >= '9:00'. Most columns
// are, so that nothing else must be asked.
bool HaveTwoDigits(const AnalyzedText& text, const Text& value, const std::vector<ComparedTime>& times) {
  std::vector<Correction> corrections;
  for (const ComparedTime& its : times) {
    const auto seconds = static_cast<std::int64_t>(its.time.seconds);
    ComparedTime usual = its;
    usual.written = U'\'' + Digits(seconds / 3600, 2) + U':' + Digits(seconds / 60 % 60, 2) +
                    (its.time.colons == 2 ? U':' + Digits(seconds % 60, 2) : Text()) + U'\'';
    usual.time.hasHalf = false;
    if (its.time.seconds < 0 || !HaveSameForm(text, value, usual)) return false;
    if (text.HasRows(its.CompareWith(value, its.written) + U" ~= " + its.CompareWith(value, usual.written)))
      corrections.push_back({its.constant.begin, its.constant.end, usual.written});
  }
  if (!corrections.empty()) RefuseForm(text, times.front().value, std::move(corrections));
  return true;
}

// All orders of one value: start >= '9:00' and start < '17:00'
void CheckOrders(const AnalyzedText& text, const TimesInTexts& known,
                 const std::vector<ComparedTime>& times) {
  std::vector<std::pair<const ComparedTime*, double>> wrong;
  for (const ComparedTime& its : times) {
    const std::vector<double> numbers = known.Read(its.time);
    if (std::ranges::all_of(numbers, [&](double each) { return known.IsRight(its, its.written, each); }))
      continue;
    if (numbers.size() > 1) {
      throw LikelyMistake{its.written + U" may mean " + InQuotes(known.Write(numbers[0], 2)) + U" or " +
                          InQuotes(known.Write(numbers[1], 2)) + U". Write one of these."};
    }
    wrong.emplace_back(&its, numbers.front());
  }
  if (wrong.empty()) return;
  const Text name(text.Whole(times.front().value));
  const auto [fewest, most] = known.CountDigits();
  const auto write = [&, digits = most](double number) { return InQuotes(known.Write(number, digits)); };
  const auto isRight = [&](const auto& its) {
    return known.IsRight(*its.first, write(its.second), its.second);
  };
  std::vector<Correction> corrections;
  if (known.AreOrderedByDigits() && fewest == most && std::ranges::all_of(wrong, isRight)) {
    for (const auto& [its, number] : wrong)
      corrections.push_back({its->constant.begin, its->constant.end, write(number)});
    RefuseForm(text, times.front().value, std::move(corrections));
  }

  // Leading zeros sort them. Otherwise, only numbers do.
  std::size_t digits = most;
  for (const ComparedTime& its : times)
    digits = std::max(digits, known.Write(known.Read(its.time).front(), 1).find(U':'));
  const Text padded = known.Pad(name, fewest, digits), sorted = padded.empty() ? known.Number(name) : padded;
  for (const ComparedTime& its : times) {
    const double number = known.Read(its.time).front();
    const auto [begin, end] = text.RangeOf(its.value);
    corrections.push_back({begin, end, sorted});
    corrections.push_back(
        {its.constant.begin, its.constant.end,
         padded.empty() ? TimesInTexts::Written(number) : InQuotes(known.Write(number, digits))});
  }
  throw LikelyMistake{U"Texts are ordered by their characters, so 10:00 is less than 9:05. Write: " +
                      With(text, std::move(corrections))};
}

// start = '9:00' beside 09:00, start in ('9:00' '10:00')
void CheckEqual(const AnalyzedText& text, const TimesInTexts& known, const std::vector<ComparedTime>& times) {
  std::vector<Correction> corrections;
  for (const ComparedTime& its : times) {
    for (const double number : known.Read(its.time)) {
      const Text found = known.IsRight(its, its.written, number) ? Text() : known.Find(number);
      if (found.empty()) continue;
      corrections.push_back({its.constant.begin, its.constant.end, InQuotes(found)});
      break;
    }
  }
  if (!corrections.empty()) RefuseForm(text, times.front().value, std::move(corrections));
}

// Where texts such as "Di 05.03.2024" have their dates, and whether the month comes first.
struct DatePlace {
  std::size_t begin;  // from 1 on
  bool isMonthFirst;
};
std::optional<DatePlace> FindDatesIn(const AnalyzedText& text, const Text& value) {
  constexpr std::size_t kLast = 12, kLength = 10;
  for (std::size_t begin = 1; begin <= kLast; ++begin) {
    const auto part = [&](std::size_t behind, TextView length) {
      return U"substr(" + value + U", " + Digits(static_cast<std::int64_t>(begin + behind), 1) + U", " +
             Text(length) + U')';
    };
    const Text isDate = U"(" + part(6, U"4") + U" + 0 >= 1000 and " + part(2, U"1") +
                        U" in ('.' '/' '-') and " + part(5, U"1") + U" = " + part(2, U"1") + U" and " +
                        part(0, U"2") + U" + 0 > 0 and " + part(3, U"2") + U" + 0 > 0)";
    if (!text.HasRows(isDate)) continue;
    const Text isLong =
        U"length(" + value + U") >= " + Digits(static_cast<std::int64_t>(begin + kLength - 1), 1);
    const bool isDayFirst = text.HasRows(isDate + U" and " + part(0, U"2") + U" + 0 > 12") ||
                            text.HasRows(isDate + U" and " + part(2, U"1") + U" = '.'"),
               isMonthFirst = text.HasRows(isDate + U" and " + part(3, U"2") + U" + 0 > 12");
    if (isDayFirst == isMonthFirst || text.HasRows(isLong + U" and not " + isDate)) return {};
    return DatePlace{begin, isMonthFirst};
  }
  return {};
}

// start >= '8:00' beside 0800
void CheckFourDigits(const AnalyzedText& text, const Text& value, const std::vector<ComparedTime>& times) {
  const Text isTime = U"length(" + value + U") = 4 and '0000' <= " + value + U" < '24:'";
  if (times.front().time.colons == 0 || !text.HasRows(isTime + U" and " + value + U" < '1'") ||
      text.HasRows(value + U" ~= '' and not (" + isTime + U')'))
    return;
  std::vector<Correction> corrections;
  for (const ComparedTime& its : times) {
    const auto minutes = static_cast<std::int64_t>(its.time.seconds / kMinute);
    corrections.push_back(
        {its.constant.begin, its.constant.end, InQuotes(Digits(minutes / 60 * 100 + minutes % 60, 4))});
  }
  RefuseForm(text, times.front().value, std::move(corrections));
}

Opcode Reversed(Opcode comparison) {
  switch (comparison) {
    case Opcode::IsLess: return Opcode::IsGreater;
    case Opcode::IsLessOrEqual: return Opcode::IsGreaterOrEqual;
    case Opcode::IsGreater: return Opcode::IsLess;
    case Opcode::IsGreaterOrEqual: return Opcode::IsLessOrEqual;
    default: return comparison;
  }
}

std::vector<ComparedTime> FindTimes(const AnalyzedText& text) {
  std::vector<ComparedTime> found;
  const auto add = [&](const Node& value, Opcode operation, TextView constant) {
    const bool isQuoted = constant.starts_with(U'\'') || constant.starts_with(U'"');
    const auto time = isQuoted ? ReadTime(constant.substr(1, constant.size() - 2)) : std::nullopt;
    if (!time || !(value.isText || text.DatesOf(value) == DateKind::DateTimes)) return;
    const auto begin = static_cast<std::size_t>(constant.data() - text.Written().data());
    const ComparedTime its{value, operation, {begin, begin + constant.size()}, Text(constant), *time};
    const bool isNumber = time->colons == 0 && !time->hasHalf;  // '9' may be anything
    if (!isNumber || (its.IsOrder() && value.isText)) found.push_back(its);
  };
  for (const Node& node : text.Parsed().tree.nodes) {
    if (IsList(node)) {
      for (const TextView element : ReadList(text.Spelling(node)))
        add(*node.arguments[0], Opcode::IsEqual, element);
    }
    if (!IsComparison(node)) continue;
    const Node &first = *node.arguments[0], &second = *node.arguments[1];
    if (text.IsConstant(first) == text.IsConstant(second)) continue;
    text.IsConstant(second) ? add(first, node.opcode, text.Whole(text.SourceOf(second)))
                            : add(second, Reversed(node.opcode), text.Whole(text.SourceOf(first)));
  }
  return found;
}

}  // namespace

void CheckTimes(const AnalyzedText& text) {
  std::vector<ComparedTime> times = text.IsNew() ? FindTimes(text) : std::vector<ComparedTime>();
  while (!times.empty()) {
    const ComparedTime& first = times.front();
    const TextView name = text.Whole(first.value);
    std::vector<ComparedTime> same, others;
    for (const ComparedTime& its : times) {
      const bool isSame = text.Whole(its.value) == name && its.IsOrder() == first.IsOrder();
      (isSame ? same : others).push_back(its);
    }
    if (!first.value.isText) CheckTimesOfDay(text, same);
    const Text value = text.InClauses(first.value);
    times.swap(others);
    const auto isAlike = [&](const ComparedTime& its) { return HaveSameForm(text, value, its); };
    if (value.empty() || std::ranges::all_of(same, isAlike) || HaveTwoDigits(text, value, same)) continue;
    const TimesInTexts known(text, value);
    if (!known.Exist()) {
      CheckFourDigits(text, value, same);
    } else {
      (same.front().IsOrder() ? CheckOrders : CheckEqual)(text, known, same);
    }
  }
}

// delivered < '2024-07-01', delivered < '2024' or delivered < '01.07.2024' beside texts such as 03/07/2024,
// which `load` didn't read as dates because day and month are unclear, or because some texts aren't dates
void CheckUnreadDate(const AnalyzedText& text, const Node& value, TextView written, bool isOrder) {
  const KnownColumn* const column = text.ColumnOf(text.SourceOf(value));
  const bool isQuoted = written.starts_with(U'\'') || written.starts_with(U'"');
  const TextView date = isQuoted ? written.substr(1, written.size() - 2) : written;
  const bool hasSigns = date.find_first_of(U"/.-") != date.npos && IsAsciiDigit(date.front()),
             isYear = isOrder && LooksLikeDate(TextToNumber(ToUtf8(date)).value_or(0)),
             isWhole = IsWholeDate(date),
             isDate = isWhole || (isOrder && hasSigns && ReadConstant(date).kind == WrittenConstant::Date);
  const Text texts = column && (isDate || isYear) ? text.InClauses(value) : Text();
  if (texts.empty()) return;
  // Codes such as 2024-0117 begin with the year.
  const Text end = U"index(" + texts + U" || ' ', ' ')",
             last = U"substr(" + texts + U", length(" + texts + U"))",
             isReadable =
                 end + U" > 6 and substr(" + texts + U", " + end + U" - 5, 1) in ('/' '.' '-') and substr(" +
                 texts + U", 5, 1) not in ('/' '.' '-') and (length(" + texts + U") < " + end +
                 U" or (index(" + texts + U", ':') > 0 and index('0123456789Mm', " + last + U") > 0))";
  if (text.HasRows(isReadable)) {
    const Text option = U"--date " + (IsPlainName(column->name) ? column->name : U"COLUMN");
    throw LikelyMistake{U'"' + column->name +
                        U"\" contains texts with the year last, not dates. To compare dates, " +
                        U"load the table with " + option + U":dmy or " + option + U":mdy."};
  }

  // Nobody compares texts such as "Di 05.03.2024" or Jul-24 with a date by their characters, unless some
  // begin with the year, too.
  const bool beginsWithYear = LooksLikeDate(TextToNumber(ToUtf8(date.substr(0, 4))).value_or(0)),
             isClear = isOrder && (isWhole || !isYear);
  if (!beginsWithYear ||
      !text.HasRows(U"'0' <= substr(" + texts + U", 1, 1) <= '9' or '0' <= " + last + U" <= '9'") ||
      text.HasRows(U"substr(" + texts + U", 1, 4) + 0 >= 1000"))
    return;
  const std::optional<DatePlace> place = FindDatesIn(text, texts);
  if (!place && !isClear) return;
  const Text sentence = U'"' + column->name + U"\" contains texts that aren't ordered as dates";
  if (!place) throw LikelyMistake{sentence + U", and can't be compared with " + Text(date) + U'.'};
  const auto part = [&](std::size_t behind, TextView length) {
    return U"substr(" + Text(text.Whole(value)) + U", " +
           Digits(static_cast<std::int64_t>(place->begin + behind), 1) + U", " + Text(length) + U')';
  };
  const auto [begin, valueEnd] = text.RangeOf(value);
  throw LikelyMistake{sentence + U". To compare dates, write: " +
                      text.With({begin, valueEnd,
                                 part(6, U"4") + U" || '-' || " + part(place->isMonthFirst ? 0 : 3, U"2") +
                                     U" || '-' || " + part(place->isMonthFirst ? 3 : 0, U"2")})};
}

}  // namespace zolt::programs

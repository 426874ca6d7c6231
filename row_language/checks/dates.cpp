// Finds date literals, and dates whose unit must be changed.
#include <set>
#include <tuple>

#include "host/api/formats.h"
#include "row_language/checks/checks.h"

namespace zolt {
namespace {

using namespace programs;

// Finds the places in a text where dates can be written, or where their unit must be changed.
class DateFinder {
 public:
  explicit DateFinder(const AnalyzedText& itsText) : analysis(itsText) {}

  DateUses Find() {
    // A value that is used twice, as in a < b < c, has only one unit, so that others may follow.
    for (std::size_t known = 1; known != inSeconds.size();) {
      known = inSeconds.size();
      found = {};
      places.clear();
      Look();
    }
    for (const Node* const value : inSeconds) {
      if (HasDays(*value) && !IsKeptInSeconds(*value)) Enclose(*value, U"", U" * 86400");
    }
    for (const Node& node : analysis.Nodes()) {
      if (IsKeptInSeconds(node) && !inSeconds.contains(&node)) Enclose(node, U"(", U" / 86400)");
    }
    for (const auto& [place, date] : places) found.places.push_back(date);
    return std::move(found);
  }

 private:
  // Lists with numbers and texts are two nodes, so that places may be found twice.
  void Add(const DatePosition& place) {
    places.emplace(std::tuple(place.begin, place.end, place.inserted), place);
  }
  DateKind UnitOf(const Node& value) const {
    return inSeconds.contains(&value) ? DateKind::DateTimes : analysis.DatesOf(value);
  }

  void Look() {
    for (const Node& node : analysis.Nodes()) {
      if (node.kind == Node::Operation && node.arguments[0]) Look(node);
    }
    for (const auto& [target, value] : analysis.Assignments()) {
      if (target->kind == Node::Variable)
        Meet(analysis.DatesInTarget(*target), *value, {.isAlone = !analysis.ColumnOf(*target)});
    }
  }
  void Look(const Node& node) {
    const Node &first = *node.arguments[0], *const second = node.arguments[1];
    if (const DateKind wanted = ArgumentOf(node); wanted != DateKind::None) {
      analysis.DatesOf(first) > wanted ? Enclose(first, U"floor(", U" / 86400)") : Meet(wanted, first);
    } else if (node.opcode == Opcode::IsAmongNumbers) {
      if (analysis.HasDates(first)) AddList(node, analysis.DatesOf(first) == DateKind::DateTimes);
    } else if (node.opcode == Opcode::AddNumberToKey) {
      Meet(static_cast<DateKind>(node.constant), *second, {.isCompared = true});
    } else if (IsComparison(node) || node.opcode == Opcode::IsPast) {
      // The parser keeps the limit of a loop in a variable.
      Meet(first, IsComparison(node) ? *second : analysis.SourceOf(*second), {.isCompared = true});
    } else if (node.opcode == Opcode::Subtract) {
      Meet(first, *second, {.isSubtracted = true});
    } else if (node.opcode == Opcode::Add || LeavesOutMissing(node)) {
      Meet(first, *second);
    }
  }

  // Whether the node reads days from a variable that also gets dates with times.
  bool IsKeptInSeconds(const Node& node) const {
    return node.kind == Node::Variable && analysis.DatesOf(node) == DateKind::Dates &&
           analysis.DatesInTarget(node) == DateKind::DateTimes;
  }

  // The kind of dates that day(when) or put(when, E8601DA10.) requires.
  DateKind ArgumentOf(const Node& call) const {
    if (IsOfDates(call)) return DateKind::Dates;
    const bool hasFormat = call.opcode == Opcode::PutNumber && analysis.HasDates(*call.arguments[0]);
    const auto& formats = analysis.Parsed().tree.formats;
    return hasFormat ? formats[static_cast<std::size_t>(call.constant)]->Dates() : DateKind::None;
  }

  void Meet(const Node& first, const Node& second, const DatePosition& use = {}) {
    const DateKind unit = UnitOf(first), other = UnitOf(second);
    Meet(other, first, {.isCompared = use.isCompared});
    Meet(unit, second, use);
    // Otherwise the server would format the difference as a date.
    if (use.isSubtracted && unit == DateKind::DateTimes && HasDays(second)) Enclose(first, U"", U" * 1");
    if (inSeconds.contains(&second) && HasUnit(first)) Refuse();
    if (inSeconds.contains(&first) && HasUnit(second)) Refuse();
  }
  // Whether a number would have to be converted, too, unlike 0 and missing values.
  bool HasUnit(const Node& value) const {
    return IsNumber(value) && !(value.kind == Node::Number && (value.number == 0 || IsMissing(value.number)));
  }
  bool IsNumber(const Node& value) const {
    return !value.isText && !analysis.HasDates(value) && !DateIn(value);
  }

  // Gives a value the unit of the dates that it meets.
  void Meet(DateKind unit, const Node& value, DatePosition use = {}) {
    if (unit == DateKind::None) return;
    if (analysis.HasMixedDates(value)) return Refuse();
    if (UnitOf(value) < unit && unit == DateKind::DateTimes && !IsNumber(value)) inSeconds.insert(&value);
    if (analysis.HasDates(value)) return;
    use.hasTimes = unit == DateKind::DateTimes;
    const Node* const date = DateIn(value);
    if (date || IsLiteral(value)) Add(value, date ? *date : value, use);
  }

  // The literal of the date in a value such as '2015-01-31' + 7. Null if there is none.
  const Node* DateIn(const Node& value) const {
    const Node* date = nullptr;
    VisitOperands(value, [&](const Node& part) {
      if (analysis.TextLiteral(part)) date = &part;
      return IsSum(part);
    });
    return date;
  }
  static bool HasTime(const Node* literal) { return literal && literal->text.find(':') != std::string::npos; }
  // Whether a value is a date in days, also as '2015-01-31' + 7, but not '1970-01-01' + seconds.
  bool HasDays(const Node& value) const {
    const Node* const date = IsSum(value) ? DateIn(value) : nullptr;
    bool areDays = date && !HasTime(analysis.TextLiteral(*date));
    VisitOperands(value, [&](const Node& part) {
      areDays = areDays && (IsSum(part) || &part == date || AreDays(analysis, part));
      return areDays && IsSum(part);
    });
    return areDays || analysis.DatesOf(value) == DateKind::Dates;
  }
  // Adds the place of a date.
  void Add(const Node& sum, const Node& date, DatePosition place) {
    if (!analysis.IsWritten(date)) return;
    const Node* const literal = analysis.TextLiteral(date);
    if (literal && literal != &date) place.literal = analysis.Whole(*literal);
    place.begin = date.position;
    place.end = place.begin + analysis.Whole(date).size();
    if (!place.hasTimes && &sum != &date && HasTime(literal)) Refuse();
    place.isAlone |= &sum != &date;
    place.isSubtracted &= &sum == &date;
    if (!place.isCompared && !place.isSubtracted) place.column = ColumnWith(place.hasTimes);
    place.hasTimes &= !HasDays(sum);
    Add(place);
  }
  // A column with dates, if possible one that the text reads. Stored formulas depend on no others.
  TextView ColumnWith(bool hasTimes) const {
    TextView any;
    for (const KnownColumn& column : analysis.Source().columns) {
      if (!column.isDate || column.hasTimes != hasTimes) continue;
      if (analysis.Parsed().symbols.Find(column.name)->isRead) return column.name;
      if (!analysis.Source().isStored) any = column.name;
    }
    return any;
  }
  void AddList(const Node& list, bool hasTimes) {
    for (const TextView each : analysis.ElementsOf(list)) {
      const auto begin = static_cast<std::size_t>(each.data() - analysis.Written().data());
      if (IsQuoted(each))
        Add({.begin = begin, .end = begin + each.size(), .hasTimes = hasTimes, .isCompared = true});
    }
  }
  void Insert(std::size_t place, const Text& inserted) {
    if (!inserted.empty()) Add({.begin = place, .end = place, .inserted = inserted});
  }

  // Writes something before and behind a value. A factor is written behind each part of a sum, which keeps
  // times such as day + 9.5 / 24 exact.
  void Enclose(const Node& value, const Text& before, const Text& after) {
    const auto [begin, end] = analysis.RangeOf(value);
    if (analysis.IsWritten(value)) {
      Insert(begin, before);
      Insert(end, after);
    } else if (LeavesOutMissing(value) || (before.empty() && IsSum(value))) {
      // The parser makes several calls of max(a, b, c).
      for (const std::size_t i : {0, 1}) Enclose(*value.arguments[i], before, after);
    } else if (begin < end) {
      Insert(begin, before + U'(');
      Insert(end, U')' + after);
    } else if (value.kind != Node::Number) {  // mean() begins with a missing value
      Refuse();
    }
  }
  void Refuse() {
    const auto isDate = [&](const Node& node) {
      return analysis.ColumnOf(node) && analysis.IsWritten(node) && analysis.DatesOf(node) == DateKind::Dates;
    };
    const auto& nodes = analysis.Nodes();
    const auto date = std::ranges::find_if(nodes, isDate);
    found.mistake = U"To use dates together with dates and times, convert them to seconds: " +
                    (date == nodes.end() ? U"day" : Text(analysis.Whole(*date))) + U" * 86400";
  }

  const AnalyzedText& analysis;
  std::set<const Node*> inSeconds;  // dates without times that are converted, and literals
  std::map<std::tuple<std::size_t, std::size_t, Text>, DatePosition> places;
  DateUses found;
};

}  // namespace

bool programs::AreDays(const AnalyzedText& text, const Node& number) {
  const Text written(text.Whole(text.SourceOf(number)));
  return FindTruth(text, U"mod(" + written + U", 900) ~= 0 and abs(" + written + U") < 36525") == true;
}

DateUses programs::FindDateUses(const AnalyzedText& text) { return DateFinder(text).Find(); }

bool programs::MeetsDate(const AnalyzedText& text, const Node& literal) {
  const auto& places = text.Dates().places;
  return std::ranges::find(places, literal.position, &DatePosition::begin) != places.end();
}

std::vector<DatePosition> ParsedText::FindDates() const { return analysis->Dates().places; }

}  // namespace zolt

#include "row_language/rank_filter.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <limits>
#include <optional>
#include <utility>

#include "host/api/clones.h"

namespace zolt::programs {
namespace {

using Range = Condition::Range;
using Ranges = std::vector<Range>;

constexpr std::uint64_t kLastWord = std::numeric_limits<std::uint64_t>::max();
constexpr std::uint8_t kPossible = 2, kSelected = 3;  // marks of rows and ranks; 0: not selected

Ranges Complement(const Ranges& ranges) {
  Ranges others;
  std::uint64_t begin = 0;
  for (const Range& range : ranges) {
    if (range.first > begin) others.push_back({begin, range.first - 1});
    if (range.last == kLastWord) return others;
    begin = range.last + 1;
  }
  others.push_back({begin, kLastWord});
  return others;
}

Ranges Below(std::uint64_t word) { return word > 0 ? Ranges{{0, word - 1}} : Ranges(); }
Ranges MissingNumbers() { return Below(OrderWord(-std::numeric_limits<double>::infinity())); }

template <typename Constants>
Ranges PointRanges(const Constants& constants) {
  Ranges ranges;
  for (const auto& constant : constants) ranges.push_back({OrderWord(constant), OrderWord(constant)});
  std::ranges::sort(ranges, {}, &Range::first);
  return ranges;
}

// Extracts conditions from code that is a conjunction: a row leaves it at the first condition that isn't met.
class ConditionFinder {
 public:
  ConditionFinder(const Code& itsCode, std::span<const ValueLocation> itsColumns)
      : code(itsCode), columns(itsColumns) {}

  std::vector<Condition> Find() {
    constexpr std::size_t kMost = 100;  // longer clauses aren't worth the memory
    const std::size_t end = code.instructions.size() - 1;
    for (std::size_t i = 0; i < end; ++i) {
      const Instruction& instruction = code.instructions[i];
      if (instruction.opcode == Opcode::Return && i + 1 == end) return std::move(found);
      if (instruction.opcode == Opcode::Load || instruction.opcode == Opcode::LoadText) {
        loaded = &instruction;
      } else if (!IsJump(instruction.opcode) || instruction.result != static_cast<std::int32_t>(end) ||
                 found.size() == kMost || !Add(instruction)) {
        break;
      }
    }
    return {};
  }

 private:
  bool Add(const Instruction& test) {
    std::optional<Ranges> ranges = RangesOf(test);
    std::int32_t place = test.operands[0];
    if (SignatureOf(test.opcode).operands[0] != OperandKind::Cell) {
      if (!loaded || loaded->result != place) return false;
      place = loaded->operands[0];
    }
    if (!ranges) return false;
    const ValueLocation& column = columns[static_cast<std::size_t>(place)];
    if (column.isComputed || static_cast<std::size_t>(column.length) > kWordLength) return false;
    found.push_back({column, test.sense ? Complement(*ranges) : std::move(*ranges)});
    return true;
  }

  // The order word of the constant with which a column is compared.
  std::optional<std::uint64_t> WordOf(const Instruction& comparison) const {
    const std::int32_t constant = comparison.operands[1];
    if (constant >= 0) return {};
    if (SignatureOf(comparison.opcode).operands[1] == OperandKind::Number) {
      return OrderWord(code.NumberConstant(constant));
    }
    const Slice text = TrimRight(code.texts[static_cast<std::size_t>(~constant)]);
    return text.size() > kWordLength ? std::nullopt : std::optional(OrderWord(text));
  }

  // The ranges of order words for which the test holds, or nothing if they don't determine the result.
  std::optional<Ranges> RangesOf(const Instruction& test) const {
    const auto table = static_cast<std::size_t>(test.operands[1]);
    switch (test.opcode) {
      case Opcode::JumpIfIsAmongNumbers: return PointRanges(code.numberTables[table].Constants());
      case Opcode::JumpIfIsAmongTexts: return PointRanges(code.textTables[table].ConstantsUpTo(kWordLength));
      case Opcode::JumpIfIsMissingNumber: return MissingNumbers();
      case Opcode::JumpIfIsPresent: return Complement(MissingNumbers());
      case Opcode::JumpIfIsBlankText: return PointRanges(std::array{Slice()});
      case Opcode::JumpIfIsTextTrue: return Complement(PointRanges(std::array{Slice()}));
      default: break;
    }
    const std::optional<std::uint64_t> word = WordOf(test);
    if (!word) return {};
    switch (test.opcode) {
      case Opcode::JumpIfIsCellEqual:
      case Opcode::JumpIfIsTextEqual: return Ranges{{*word, *word}};
      case Opcode::JumpIfIsCellUnequal:
      case Opcode::JumpIfIsTextUnequal: return Complement({{*word, *word}});
      case Opcode::JumpIfIsCellLess:
      case Opcode::JumpIfIsTextLess: return Below(*word);
      case Opcode::JumpIfIsCellLessOrEqual:
      case Opcode::JumpIfIsTextLessOrEqual: return Ranges{{0, *word}};
      case Opcode::JumpIfIsCellGreater:
      case Opcode::JumpIfIsTextGreater: return Complement({{0, *word}});
      case Opcode::JumpIfIsCellGreaterOrEqual:
      case Opcode::JumpIfIsTextGreaterOrEqual: return Complement(Below(*word));
      default: return {};
    }
  }

  const Code& code;
  const std::span<const ValueLocation> columns;
  const Instruction* loaded = nullptr;
  std::vector<Condition> found;
};

// Clears marks according to the ranks of rows.
ZOLT_CLONES
void FilterByRanges(RankRange selected, RankRange possible, const std::uint8_t* ranks, std::size_t count,
                    std::uint8_t* marks) {
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint8_t rank = ranks[i];
    const std::uint8_t isSelected = (rank >= selected.first) & (rank <= selected.last);
    const std::uint8_t isPossible = (rank >= possible.first) & (rank <= possible.last);
    marks[i] = static_cast<std::uint8_t>(marks[i] & (isSelected | isPossible << 1));
  }
}

// Turns kSelected into 1 and the others into 0.
ZOLT_CLONES void FinishMarks(std::size_t count, std::uint8_t* marks) {
  for (std::size_t i = 0; i < count; ++i) marks[i] &= 1;
}

void FilterByMarks(const std::uint8_t* ofRanks, const std::uint8_t* ranks, std::size_t count,
                   std::uint8_t* marks) {
  for (std::size_t i = 0; i < count; ++i) marks[i] &= ofRanks[ranks[i]];
}

}  // namespace

bool Condition::HoldsFor(std::uint64_t word) const {
  constexpr std::size_t kFew = 4;
  if (ranges.size() <= kFew) {
    bool holds = false;
    for (const Range& each : ranges) holds |= (word >= each.first) & (word <= each.last);
    return holds;
  }
  const auto range = std::ranges::lower_bound(ranges, word, {}, &Range::last);
  return range != ranges.end() && range->first <= word;
}

std::vector<Condition> FindConditions(const Code& code, std::span<const ValueLocation> columns) {
  return ConditionFinder(code, columns).Find();
}

RankFilter::Decision::Decision(const Condition& condition, const ValueRanks& itsRanks) : ranks(itsRanks) {
  const ValueRanks::Begins& begins = *ranks.begins;
  auto range = condition.ranges.begin();
  std::size_t before = 0;  // last rank that any value has
  const auto add = [&](RankRange& run, std::size_t rank) {
    if (run.last < run.first)
      run.first = static_cast<std::uint8_t>(rank);
    else
      areRanges &= run.last == before;
    run.last = static_cast<std::uint8_t>(rank);
  };
  for (std::size_t rank = 0, next = 0; rank < begins.size(); ++rank) {
    const bool isLast = rank + 1 == begins.size();
    if (!isLast && begins[rank] == begins[rank + 1]) continue;  // no value has this rank
    before = std::exchange(next, rank);
    const std::uint64_t first = begins[rank], last = isLast ? kLastWord : begins[rank + 1] - 1;
    while (range != condition.ranges.end() && range->last < first) ++range;
    if (range == condition.ranges.end()) break;
    if (range->first > last) continue;
    add(possible, rank);
    marks[rank] = kPossible;
    if (range->first > first || range->last < last) continue;
    add(selected, rank);
    marks[rank] = kSelected;
  }
}

std::uint16_t* RankFilter::Select(const RowBatch& batch, std::uint16_t* selected) {
  if (conditions.empty() || !batch.denseColumns || batch.count > kMostLanes) return nullptr;
  if (pause > 0) return --pause, nullptr;
  std::fill_n(marks.begin(), batch.count, kSelected);
  std::fill_n(&marks[batch.count], kFilterGroup, 0);
  bool areKnown = true;  // requests the ranks of all columns, so that they are loaded
  for (std::size_t i = 0; i < conditions.size(); ++i) {
    const ValueRanks ranks = batch.denseColumns->FindRanks(conditions[i].column);
    areKnown &= ranks.first != nullptr;
    if (!areKnown) continue;
    Decision& decision = decisions[i];
    if (decision.ranks.number != ranks.number) decision = Decision(conditions[i], ranks);
    decision.ranks = ranks;
    if (decision.areRanges) {
      FilterByRanges(decision.selected, decision.possible, ranks.first, batch.count, marks.data());
    } else {
      FilterByMarks(decision.marks.data(), ranks.first, batch.count, marks.data());
    }
  }
  if (!areKnown) return nullptr;
  if (!DecidePossible(batch)) {
    constexpr std::size_t kPause = 100;  // later batches are unlikely to be better
    pause = kPause;
    return nullptr;
  }
  FinishMarks(batch.count, marks.data());
  return selected + ListMarked(marks, batch.count, 0, selected);
}

// Reads the values of rows that ranks don't decide. Returns false if there are so many that a normal scan is
// faster.
bool RankFilter::DecidePossible(const RowBatch& batch) {
  constexpr std::size_t kMost = 8;
  std::uint8_t* open[kMost];
  std::size_t count = 0;
  std::uint8_t *next = marks.data(), *const end = next + batch.count;
  while ((next = static_cast<std::uint8_t*>(
              std::memchr(next, kPossible, static_cast<std::size_t>(end - next))))) {
    if (count == kMost) return false;
    open[count++] = next++;
  }
  for (std::size_t i = 0; i < count; ++i) {
    const auto lane = static_cast<std::size_t>(open[i] - marks.data());
    bool isSelected = true;  // branchless, as loading the values takes long
    for (std::size_t j = 0; j < conditions.size(); ++j) {
      const Decision& decision = decisions[j];
      // The rank suffices, so its value isn't loaded.
      if (decision.marks[decision.ranks.first[lane]] == kSelected) continue;
      const ValueLocation& column = conditions[j].column;
      const auto length = static_cast<std::size_t>(column.length);
      const char* const near = decision.ranks.values;
      const char* const value =
          near ? near + lane * length : batch.first + lane * batch.rowLength + column.offset;
      isSelected &= conditions[j].HoldsFor(OrderWordAt(value, column.isText, length));
    }
    *open[i] = isSelected ? kSelected : 0;
  }
  return true;
}

}  // namespace zolt::programs

// What people write in the row language: which dates they mean, and what they can't have meant.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "host/api/language.h"
#include "host/api/row_programs.h"
#include "host/api/text.h"

namespace zolt {

struct KnownColumn {
  Text name;
  bool isText;
  std::int32_t length;  // bytes
  // Of numbers that are days or, else, seconds: whether a text is one of these dates.
  bool (*isDate)(TextView text) = nullptr;
  bool hasTimes = false;
};

// What the text is for. Programs have variables; what an update gives to a name that is no column is lost.
enum class Purpose { Clause, Program, Update };

// A text about the rows of a table with these columns.
struct WrittenText {
  TextView text;
  Purpose purpose;
  std::span<const KnownColumn> columns;
  const Transcoder& encoding;
  std::span<const LinkedTable> linked{};  // that a program looks up; their rows aren't needed
};

// A sentence for each: columns that there aren't, texts that stand beside numbers or are too long for their
// columns, dates that are none, signs of other languages. None where the compiler tells more itself.
std::vector<Text> FindMistakes(const WrittenText& written);

// Whether a program may leave a variable without a number in some rows, where a computed column would be 0.
bool MaySkip(const WrittenText& program, TextView variable);

// Where a date may stand, in quotes or without them: beside a column of dates. Or such a column itself, whose
// times a function such as year() doesn't expect.
struct DatePlace {
  std::size_t begin, end;  // without quotes it may go on
  bool hasTimes;
  bool isColumn;
};
std::vector<DatePlace> FindDates(const WrittenText& written);  // in their order

// Columns of which a clause also chooses rows without a value, though it doesn't say so: `x < 5` does.
std::vector<Text> FindOpenEnds(const WrittenText& clause);

}  // namespace zolt

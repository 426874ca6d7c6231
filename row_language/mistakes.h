// Finds likely mistakes in texts of the row language, and interprets dates in them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <vector>

#include "host/api/language.h"
#include "host/api/text.h"
#include "row_language/row_programs.h"

namespace zolt {

// A column that texts may refer to.
struct KnownColumn {
  Text name;
  bool isText;
  std::int32_t length;  // bytes; 0: the column has no values, so its type isn't known yet
  // For columns with dates or times: whether a text is a valid value in the column's format.
  bool (*isDate)(TextView text) = nullptr;
  bool hasTimes = false;
  Text wholeName{};  // if `name` is a shortened form of it
  bool isComputed = false;
  bool isPercentage = false;  // people see 0.45 as 45%
};

// The unit of the column's values, for programs that look them up.
inline ProgramUnit UnitOf(const KnownColumn& column) {
  return {!column.isDate ? DateKind::None : column.hasTimes ? DateKind::DateTimes : DateKind::Dates};
}

// Purpose of the text. Programs have variables; in an update, values assigned to names that aren't columns
// are lost, and in an objective function, other names are its parameters.
enum class Purpose { Clause, Program, Update, Objective };

// A text for the rows of a table with these columns.
struct SourceText {
  Text text;
  Purpose purpose;
  std::vector<KnownColumn> columns;
  const Transcoder& encoding;
  std::vector<LinkedTable> linked{};  // tables that the program looks up; their rows aren't needed
  bool isStored = false;  // a formula that the table stores, where missing numbers become the text "."

  // Begins names of variables that are neither in the text nor those of columns.
  Text OwnPrefix() const;
};

// What may not be meant in a condition or program, if the rows show that it matters.
struct Note {
  Text sentence{};  // # stands for "12 of the selected rows have"
  Text rows{};      // a clause for the rows that it is about
  Text unless{};    // a clause; if any row meets it, the text is right
  Text missing{};   // if these rows lack a value, the clause that finds them
  // Texts that the text compares with a column. Instead of a sentence, there may be similar ones in its rows.
  // None if it asks for their order.
  Text column{};
  std::vector<Text> texts{};
};

// An assignment of a program. Both clauses are 1 for all rows, also if these aren't known.
struct ProgramChange {
  Text condition = U"1";      // a clause for the rows in which it runs
  Text changes = U"1";        // a clause for those of them in which it changes a column
  std::vector<Note> notes{};  // on its value, if there are such rows in the table
};

// The position of a literal that may be a date, because it meets a date column or a value that was computed
// from one. Or one where an operation must be inserted, since dates are numbers of days and dates with times
// are numbers of seconds.
struct DatePosition {
  std::size_t begin = 0, end = 0;
  Text inserted{};            // if this isn't empty, there is no date
  TextView literal{};         // in quotes, if a variable with this value is there
  bool hasTimes = false;      // whether the date is needed in seconds
  bool isCompared = false;    // with dates, so that its time counts even if they have none
  bool isSubtracted = false;  // from a date, so that the difference isn't one
  // A date column of the text, if the result is a date only if this one is: in max(born, '1955-01-01'), or
  // where a variable gets the date itself or numbers are added to it (`isAlone`).
  TextView column{};
  bool isAlone = false;
};

namespace programs {
class AnalyzedText;
}

// A text that is parsed once for all that is to be found out about it.
class ParsedText {
 public:
  explicit ParsedText(SourceText source);

  const SourceText& Source() const;  // with quotes around dates such as 2024-03-05

  // Returns a sentence about the first mistake that the text and the types of its columns prove: an unknown
  // column, a number beside a date, an operator of another language. Returns nothing if the compiler reports
  // the error more precisely.
  std::optional<Text> FindMistake() const;
  std::vector<Note> FindNotes() const;             // on a condition
  std::vector<ProgramChange> FindChanges() const;  // that a program makes
  std::vector<DatePosition> FindDates() const;     // in the order of the text
  // The columns in its tests for missing values: if price = . then ...
  std::set<Text> FindTestedForMissing() const;
  // Whether it uses this variable of the server, such as __first_in_partition, and not a column of that name.
  bool UsesAutomatic(TextView variable) const;

 private:
  std::shared_ptr<const programs::AnalyzedText> analysis;
};

// Whether a number in place of a date was probably meant as a year, such as 2024, as a month such as 202401,
// or as a date such as 20240112. As numbers of days, these are dates in 1965 and far in the future.
bool LooksLikeDate(double number);

// Whether a program may leave a variable without a value in some rows, where a computed column would be 0.
bool MayLeaveUnset(const SourceText& program, TextView variable);

// Whether the result of a program depends on other rows, as running totals do. Ignores temporary arrays,
// which the programs of models fill again in each row.
bool UsesOtherRows(const SourceText& program, TextView result);

// Whether the formula of a computed column uses the old values of the column, as `r = r * 2` does, and
// whether it then turns numbers into texts or texts into numbers. Unknown for formulas with errors.
// `formula.columns` doesn't include the column.
enum class OldValues { Unknown, Unused, Used, Converted };
OldValues FindUseOfOldValues(const SourceText& formula, const KnownColumn& old);
// Whether a formula can be appended to the old one of its column without changing what either computes.
bool CanFollow(const SourceText& formula, const SourceText& old, TextView column);

}  // namespace zolt

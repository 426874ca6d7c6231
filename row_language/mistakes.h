// Finds likely mistakes in texts of the row language, and interprets dates in them.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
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

// What may not be meant in a condition or program. Only the rows tell whether it matters.
struct Note {
  enum Kind : std::uint8_t {
    Missing,   // `sentence` is a value that isn't there, by which these rows meet the condition
    Unmet,     // the same if they don't meet it
    SomeRows,  // applies if there are such rows
    NoRow,     // applies if there are none
    MostRows,  // applies if there are at least 20 times as many as in `others`
    CutOff,    // like SomeRows, but the condition is refused
    Order,     // applies if texts of `column` or `sentence` sort otherwise beside `constant` than they mean
    Excluded,  // like NoRow, but only if the column has a text that means the same
    Unread,    // like SomeRows, but only if `load` could read numbers in such texts of `column`
  };

  Kind kind;
  Text sentence;
  Text rows;                       // a clause
  bool isHarmful = false;          // whether changes that can't be undone are refused
  Text column{}, constant{};       // a text that no row has in this column
  std::array<bool, 3> accepted{};  // whether texts below `constant`, equal to it and above are selected
  bool selectsNone = false;        // whether a condition can't select rows then
  Text without{}, with{};          // the condition that leaves out or includes rows with missing values
  Text any{};                      // selects the rows of this note and similar ones
  Text others{};                   // selects rows that show that the text is right
  bool preventsPurges = false;     // whether only purges are refused, since deleted rows can be restored
  bool isOfChanges = false;        // whether commands that only read don't tell it
  bool isMarked = false;           // whether `rows` is a variable of MarkRows() instead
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
  std::vector<Note> FindNotes() const;
  // The program with statements that set variables to 1 in the rows of notes that depend on its own
  // variables. It returns only these rows.
  Text MarkRows() const;
  // The truth of a clause without columns, such as 1 = 1.
  std::optional<bool> FindFixedTruth() const;
  std::vector<DatePosition> FindDates() const;  // in the order of the text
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

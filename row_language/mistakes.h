// Finds likely mistakes in texts of the row language, and interprets dates in them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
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
ProgramUnit UnitOf(const KnownColumn& column);

// What the texts of a column are. Texts that are used as conditions are true unless they are blank.
struct TextValues {
  bool areWords = false;  // there are some, and none is a number
  Text yes{}, no{};       // the words for true and false, if the column has no others
  bool areMarks = false;  // all are the same or blank, and none means false: maybe a condition
  bool areMissing = false;
  std::vector<Text> both{};  // the only two words, if they have no known meaning and none is missing
  // Whether most are numbers, some of which only `load` can read: 12,5 and 5 €, but also 12.700 beside k.A.,
  // which is `misread` as 12.7 elsewhere.
  bool mustBeLoaded = false, areMisread = false;
  Text prefix{}, unit{};  // of all numbers: W in W12, a blank in 96 min, and km in 85km
  Text other{};           // one of them that isn't a number
  // How to compare them as dates, if all with three numbers are. One of these, and whether their characters
  // sort them.
  Text dates{}, date{};
  bool areSorted = false;

  bool HaveUnits() const { return !prefix.empty() || !unit.empty(); }
};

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
  // Describes the texts of a column. Called only where that matters, since it reads the column.
  std::function<TextValues(const KnownColumn&)> describe{};
  // Whether the table has rows that a clause selects. Called only for values that are probably wrong.
  std::function<bool(const Text& clause)> hasRows{};
  bool hasHidden = false;    // whether the clause also selects rows that hasRows can't see
  bool isStored = false;     // a formula that the table stores, where missing numbers become the text "."
  bool isGenerated = false;  // in part, as programs of models are

  // Begins names of variables that are neither in the text nor those of columns.
  Text OwnPrefix() const;
};

// Notes about rows in which a condition or program may not do what was intended.
struct RowNotes {
  enum Kind : std::uint8_t {
    Decides,       // a missing value, by which the condition is met, or not
    Misleads,      // the same in an update, if it is the result of a calculation whose operands have values
    HasNoResult,   // a calculation, although its operands have values
    Clears,        // a value without a result that replaces one of a column; later ones may replace it, too
    IsText,        // a value that is used as a number, but isn't one
    LosesDigits,   // a number that becomes a text in a computed column
    IsTooLong,     // a value for the length that the program declares for this variable
    FindsNothing,  // a lookup, in all rows: `rows` is 0 in them, and `value` is a sentence
  };
  struct Note {
    Kind kind;
    Text value;   // as written
    Text rows{};  // a clause for these rows, or for programs a variable that is 1 in them
    // In clauses: those of these rows in which the value is a calculation whose operands aren't missing. May
    // be empty.
    Text failed{};

    bool operator==(const Note& other) const { return kind == other.kind && value == other.value; }
  };

  // A column that the source assigns. In rows in which the variable `isMeant` is 1, its new value may be
  // missing.
  struct Change {
    Text column, newValue, isMeant;
  };

  std::vector<Note> notes;
  Text certain{};  // for a clause with `or`: selects the rows that meet it without their missing values
  Text program{};  // computes the variables, also those of new values, without changing a column
  std::vector<Change> changes{};
  bool hasBranches = false;
};

// Tells that no row has a match in another table. `key` is the value that its key column should have.
Text DescribeNoMatch(TextView table, TextView itsKey, TextView key);

// A sentence about something that may be intended, but often isn't.
struct Note {
  Text sentence;
  Text rows{};  // a clause for the table: the note only applies if it selects rows
  // Further clauses, which are only asked then: the first one must select rows, too, and the second one none.
  Text others{}, without{};
  bool isAbsent = false;  // whether `rows` must select none instead
  // Commands that tell it: all, those that only read, or `count`, which needs no request of its own for that.
  enum Commands : std::uint8_t { Always, WhenReading, WhenCounting } told = Always;
  // What commands do that refuse the text then: nothing that can't be restored, no change, or nothing at all.
  enum Refusal : std::uint8_t { OfPurges, OfChanges, OfAll } refusal = OfPurges;
};

// The position of a literal that may be a date, because it meets a date column or a value that was computed
// from one. Or one where an operation must be inserted, since dates are numbers of days and dates with times
// are numbers of seconds.
struct DatePosition {
  std::size_t begin = 0, end = 0;
  TextView inserted{};        // if this isn't empty, there is no date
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

  // Returns a sentence about the first mistake: an unknown column, a text that is compared with a number, an
  // invalid date, an operator of another language. Returns nothing if the compiler reports the error more
  // precisely.
  std::optional<Text> FindMistake() const;
  std::vector<Note> FindNotes() const;
  // The truth that the clause has in all rows, as 1 = 1 does. Nothing if it depends on them.
  std::optional<bool> FindFixedTruth() const;
  // What may not be intended in some rows, such as missing values that are selected by x < 5.
  RowNotes FindRowNotes() const;
  // The same program, but it fails in rows to which a note applies. Empty if only all rows tell that.
  Text FailWhereNoted() const;
  std::vector<DatePosition> FindDates() const;  // in the order of the text
  // Whether it uses this variable of the server, such as __first_in_partition, and not a column of that name.
  bool UsesAutomatic(TextView variable) const;

 private:
  std::shared_ptr<const programs::AnalyzedText> analysis;
};

// Whether a number in place of a date was probably meant as a year, such as 2024, as a month such as 202401,
// or as a date such as 20240112. As numbers of days, these are dates in 1965 and far in the future.
bool LooksLikeDate(double number);

// Whether a clause is only a name or a number, or arithmetic without blanks. It selects nearly all rows then,
// and often the rest is missing: in `--where units*2 > 30`, the shell takes `> 30` for itself.
bool IsSingleValue(TextView clause);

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

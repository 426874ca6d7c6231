// Tables for terminals, with numbers aligned at their decimal points. Programs get the same tables as CSV or
// as Apache Arrow streams.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "host/api/results.h"
#include "programs/commands/terminal.h"
#include "runtime/text/shown_digits.h"

namespace zolt {

// A number in a cell. Statistics have all digits until their table is printed, which rounds them. So cells
// can't be joined with other texts.
class NumberCell {
 public:
  NumberCell(const char* itsText) : text(itsText) {}
  explicit NumberCell(std::string itsText) : text(std::move(itsText)) {}

  operator std::string() && { return std::move(text); }
  std::string InSentence() const;

 private:
  std::string text;
};

struct Heading {
  std::string text;
  bool isOverNumbers = false;
  bool isOverPictures = false;  // implied by an empty text, except in the first column
  int drawnWidth = 0;           // maximum width of pictures that are scaled to the terminal
  bool isValue = false;         // of a column; shortened if the table is too wide
};
inline constexpr bool kNumbers = true;

class TextTable {
 public:
  enum class Form { People, Csv, Arrow };
  using Picture = std::function<std::string(int width)>;

  explicit TextTable(const std::vector<Heading>& headings);

  // `picture` fills the column with a drawn width, whose cell is empty.
  void AddRow(const std::vector<std::string>& cells, Picture picture = {});
  // `cellsOf` appends the cells of a row. For many rows, several threads call it.
  void AddRows(std::size_t count,
               const std::function<void(std::size_t row, std::vector<std::string>&)>& cellsOf);
  // Prints the table. If it is too wide for the terminal, it is divided into parts, which repeat the columns
  // that identify a row, or row numbers. Texts that are still too long are truncated, but remain distinct.
  void Print();

  // Output format of all tables. Programs get numbers with all digits, and no pictures.
  static inline Form form = Form::People;
  static bool IsForPeople() { return form == Form::People; }

 private:
  enum class Line { OfHeadings, OfCells };

  // Adds the rows that add(i, chunk) appends to empty tables, in several threads.
  void AddChunks(std::size_t count, const std::function<void(std::size_t i, TextTable& chunk)>& add);

  struct Column {
    Heading heading;
    std::size_t width = 0;       // of texts, or of the integer part of numbers
    std::size_t fraction = 0;    // width from the decimal point on
    bool hasTexts = false;       // some cells aren't numbers
    bool isPlain = true;         // all cells are ASCII
    bool hasStatistics = false;  // some cells aren't rounded yet
    bool isShortened = false;    // some cells are truncated
    bool isUneven = false;       // some cells are longer than its width, but not truncated
    Omit omitted = Omit::End;

    void WidenFor(std::string_view cell);
    void WidenFor(const Column& other);  // for its cells
    void Limit(std::size_t most);        // truncates texts and headings, but no numbers
    void LimitPadding();
    std::size_t Width() const;
    bool IsPicture() const { return heading.isOverPictures || heading.text.empty(); }
    void Append(std::string_view cell, Line line, std::string& lines) const;
  };

  // Columns printed side by side: the `keys` first ones and those from `begin` to `end`.
  struct Part {
    std::size_t keys, begin, end;
  };

  void AppendLine(Line line, const std::vector<std::string_view>& texts, const Part& part,
                  std::string& lines) const;
  // Calls use(texts) for each row of a chunk of cells.
  template <typename Use>
  void ForRows(std::string_view chunk, Use use) const;
  void PrintPart(const Part& part, const std::vector<int>& drawnWidths) const;
  // Rounds statistics to the digits that tell them apart from the other numbers in their column and row.
  void RoundStatistics();
  void FitPictures(std::size_t room);
  // Truncates headings that are values, and then the first column, if the table is too wide.
  void FitTexts(std::size_t room);
  std::size_t WidthFrom(std::size_t begin, std::size_t end) const;  // including the gaps
  // Whether the first columns identify each row.
  bool TellRowsApart(std::size_t keys) const;
  // Width that the first columns can take, so that each other column fits beside them.
  std::size_t RoomForKeys(std::size_t keys, std::size_t room) const;
  // Truncates them to this width. Returns false if they would become too narrow.
  bool LimitKeys(std::size_t keys, std::size_t room);
  // Number of columns that each part repeats; 0 if no texts identify the rows.
  std::size_t ChooseKeys(std::size_t room);
  TextTable WithRowNumbers() const;
  // Chooses which part of truncated texts is omitted, and widens the column up to `most` if they would become
  // equal.
  void DistinguishTexts(std::size_t column, std::size_t most);

  bool IsForPrograms(std::size_t column) const;
  template <typename Visit>
  void VisitCells(Visit visit) const;
  void PrintCsv() const;
  void PrintArrow() const;

  std::vector<Column> columns;
  std::string cells;                // row by row, each cell terminated by NUL
  std::vector<std::size_t> starts;  // offsets of chunks of cells that were made by other threads
  std::vector<Picture> pictures;
};

// The result tables of a command, the most important one first. People see all tables with their names;
// programs get the first one, or that which --show names.
class NamedTables {
 public:
  // Whether to print the table that follows. `hasGap` says that an empty line has already been printed.
  static bool Begin(const std::string& name, bool hasGap = false);
  // The same for the only table of a command, above which people see no name.
  static bool BeginOnly(const std::string& name);
  // Error message if no table had the name of --show. Tables without a name have that of their command.
  static std::string Missing(const std::string& command);
  static void Clear() { names.clear(); }

  static inline std::string wanted;

 private:
  static inline std::vector<std::string> names;
};

// Headings for the grouping columns.
std::vector<Heading> GroupingHeadings(const std::vector<std::string>& by);

// Prints a result table of the server with its label and notes, without the columns before `firstColumn`.
// `show` can format numbers in a different way.
using ShowNumber = std::function<std::optional<std::string>(const QJTabColumn& column, double value)>;
void Print(const QJTable& table, std::size_t firstColumn = 0, const ShowNumber& show = {});

// Collects the rows of several result tables with the same columns, such as those of groups, and prints them
// as one table.
class ResultRows {
 public:
  explicit ResultRows(std::size_t itsFirstColumn = 0, ShowNumber itsShow = {})
      : firstColumn(itsFirstColumn), show(std::move(itsShow)) {}

  void Add(const QJTable& table);
  bool IsEmpty() const { return !lines; }
  void Print();

 private:
  std::span<const QJTabColumn> ColumnsOf(const QJTable& table) const;
  std::string TextOf(const QJTabColumn& column, double value) const;
  void Begin(const QJTable& first);

  std::size_t firstColumn;
  ShowNumber show;
  std::vector<Heading> headings;
  std::optional<TextTable> lines;
  Text label;
  std::vector<Text> notes;
};
// Prints a message in the place of a table or after one: to stdout for people, to stderr for programs.
void PrintMessage(const std::string& text);
// Prints a message to stderr, unless it is empty.
void PrintInfo(const std::string& text);
// Prints an empty line between tables.
void PrintGap();

// Number of digits of statistics in a table, which rounds them. Values have all digits.
inline constexpr int kAsNeeded = 0;
// A number in a sentence, with so many significant digits. Integers have all digits, and amounts at least two
// decimals.
std::string ReadableNumber(double value, int digits = kFewDigits);
// A number in a table. For programs, all digits, and an empty text for missing values.
NumberCell NumberText(double value, int digits = kAsNeeded);
// Number of digits that an interval limit needs, given the width of the interval.
int DigitsOfLimit(double limit, double width);
// A position on a scale without the rounding errors of its computation: 2.8, not 2.8000000000000003.
double RoundedPlace(double place);
// A share as percentage for people, with more decimals if it would look like 100 otherwise.
std::string PercentText(double share, int decimals = 1);
// A p-value; for people, tiny values are shown as <0.0001.
std::string ProbabilityText(double value);

}  // namespace zolt

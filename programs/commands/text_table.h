// Tables of text that people like to read: numbers stand with their points under each other. Other programs
// get the same tables as CSV or as Apache Arrow streams.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "host/api/results.h"
#include "programs/commands/terminal.h"

namespace zolt {

struct Heading {
  std::string text;
  bool isOverNumbers = false;
  bool isOverPictures = false;  // as columns without a heading are, apart from the first
  int drawnWidth = 0;           // most places of pictures that are drawn as wide as the terminal allows
};
inline constexpr bool kNumbers = true;

class TextTable {
 public:
  enum class Form { People, Csv, Arrow };
  using Picture = std::function<std::string(int width)>;

  explicit TextTable(const std::vector<Heading>& headings);

  // The picture is for the column with a drawn width, whose cell is empty.
  void AddRow(const std::vector<std::string>& cells, Picture picture = {});
  // Of so many rows `cellsOf` makes the cells, behind none. Where they are very many, several threads call
  // it.
  void AddRows(std::size_t count,
               const std::function<void(std::size_t row, std::vector<std::string>&)>& cellsOf);
  // A table that is too wide for the terminal is divided into parts below each other. Each part begins with
  // the columns that tell the rows apart, or with the numbers of the rows. Texts that are too long even for
  // that are shortened.
  void Print();

  // It holds for all tables. Programs get numbers with all their digits, and no pictures.
  static inline Form form = Form::People;
  static bool IsForPeople() { return form == Form::People; }

 private:
  enum class Line { OfHeadings, OfCells };

  struct Column {
    Heading heading;
    std::size_t width = 0;     // of texts and headings, or of what stands before the points
    std::size_t fraction = 0;  // places behind that
    bool hasTexts = false;     // some cell is no number
    bool isPlain = true;       // all cells take a place for each byte
    bool isShortened = false;  // some cells are longer
    Omit omitted = Omit::End;

    void MakeRoom(std::string_view cell);
    void MakeRoom(const Column& other);  // for its cells
    void Limit(std::size_t most);        // texts and headings: numbers stay whole
    std::size_t Width() const;
    bool IsPicture() const { return heading.isOverPictures || heading.text.empty(); }
    void Append(std::string_view cell, Line line, std::string& lines) const;
  };

  // Columns of the table that stand side by side: the first ones, and those from `begin` to `end`.
  struct Part {
    std::size_t keys, begin, end;
  };

  void AppendLine(Line line, const std::vector<std::string_view>& texts, const Part& part,
                  std::string& lines) const;
  // Calls use(texts) for each row of a piece.
  template <typename Use>
  void ForRows(std::string_view piece, Use use) const;
  void PrintPart(const Part& part, const std::vector<int>& drawnWidths) const;
  void FitPictures(std::size_t room);
  std::size_t WidthFrom(std::size_t begin, std::size_t end) const;  // with blanks in front of each column
  // Whether no two rows have the same cells in the first columns.
  bool TellRowsApart(std::size_t keys) const;
  // Leaves room for each other column beside the first ones. False when these would become too narrow.
  bool LimitKeys(std::size_t keys, std::size_t room);
  // How many columns each part repeats, and none when the first texts don't tell the rows apart.
  std::size_t ChooseKeys(std::size_t room);
  TextTable WithRowNumbers() const;
  // Texts that begin alike lose their middle where the column is too narrow.
  void KeepApart(std::size_t column);

  bool IsForPrograms(std::size_t column) const;
  template <typename Visit>
  void VisitCells(Visit visit) const;
  void PrintCsv() const;
  void PrintArrow() const;

  std::vector<Column> columns;
  std::string cells;                // row by row, each ended by a NUL: there may be millions
  std::vector<std::size_t> starts;  // of pieces of them that threads have made, and will print
  std::vector<Picture> pictures;
};

// Tables that belong to one answer, the most wanted one first. People see all of them, with their names above
// them; other programs get the first, or the one that --show names.
class NamedTables {
 public:
  // Whether the table that follows is shown. A blank line may stand above it already.
  static bool Begin(const std::string& name, bool hasGap = false);
  static std::string Missing();  // a sentence when none had the wanted name

  static inline std::string wanted;

 private:
  static inline std::vector<std::string> names;
};

// Tables of groups begin with the columns that make the groups.
std::vector<Heading> KeyHeadings(const std::vector<std::string>& by);

// A result table with its label and notes. Columns have their labels above them, or their names. The first
// ones can be left out. `show` may know other texts of numbers than the usual ones.
using ShowNumber = std::function<std::optional<std::string>(const QJTabColumn& column, double value)>;
void Print(const QJTable& table, std::size_t firstColumn = 0, const ShowNumber& show = {});

// The rows of several with the same columns, such as those of groups, below one heading.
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
// A line that stands where a table would, or behind one. Programs, which expect tables alone, get it apart.
void PrintRemark(const std::string& text);
// A line for people alone that isn't part of an answer, but belongs behind it.
void PrintNote(const std::string& text);
// An empty line between tables, which those for programs don't need.
void PrintGap();

// Digits that people see of statistics, and of the values of columns. What lies behind those is rounding.
inline constexpr int kFewDigits = 6, kAllDigits = 15;
// With so many digits, or all of a whole number; a missing value as it is written elsewhere.
std::string ReadableNumber(double value, int digits = kFewDigits);
// The same for people; for programs all digits, and nothing for a missing value.
std::string NumberText(double value, int digits = kFewDigits);
// Digits for a limit of an interval: enough to tell the place within it, and all of a short number.
int DigitsOfLimit(double limit, double width);
// The same for one of several points that are so far from each other.
int DigitsOfPoint(double value, double step);
// The place of a point on a scale, without the rounding errors of its computation: 2.8, not
// 2.8000000000000003.
double RoundedPlace(double place);
// The text of a probability, but people only need to know that it is tiny.
std::string ProbabilityText(double value);

}  // namespace zolt

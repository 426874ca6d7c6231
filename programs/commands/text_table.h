// Tables of text that people like to read: numbers stand with their points under each other. Other programs
// get the same tables as CSV or as Apache Arrow streams.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "host/api/results.h"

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
  // What is too wide for the terminal stands in parts below each other, each with the first column. Texts
  // that are too long even for that end in "…".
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

    void MakeRoom(std::string_view cell);
    void MakeRoom(const Column& other);  // for its cells
    void Limit(std::size_t most);        // texts only: numbers stay whole
    std::size_t Width() const;
    void Append(std::string_view cell, Line line, std::string& lines) const;
  };

  // The first column and those from `begin` to `end`.
  void AppendLine(Line line, const std::vector<std::string_view>& texts, std::size_t begin, std::size_t end,
                  std::string& lines) const;
  // Calls use(texts) for each row of a piece.
  template <typename Use>
  void ForRows(std::string_view piece, Use use) const;
  void PrintPart(std::size_t begin, std::size_t end, const std::vector<int>& drawnWidths) const;
  void FitPictures(std::size_t room);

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

// Places on a line of the terminal; without end where none shows it.
std::size_t OutputWidth();
// The text as far as it fits, with "…" for the rest.
std::string Shorten(std::string_view text, std::size_t most);
std::size_t WidthOf(std::string_view text);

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

// Texts come from anywhere: none may break the lines of a table or give orders to a terminal.
std::string WithoutControls(const std::string& text);

// With six digits, or all of a whole number; a missing value as it is written elsewhere.
std::string ReadableNumber(double value);
// The same for people; for programs all digits, and nothing for a missing value.
std::string NumberText(double value);
// The same of a probability, but people only need to know that it is tiny.
std::string ProbabilityText(double value);

}  // namespace zolt

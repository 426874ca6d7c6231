// Tables for terminals, with numbers aligned at their decimal points. Programs get the same tables as CSV or
// as Apache Arrow streams.
#pragma once

#include <cstddef>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "programs/commands/terminal.h"

namespace zolt {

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

}  // namespace zolt

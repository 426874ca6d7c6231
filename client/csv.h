// CSV files, read by several threads at once, and by the workers of a grid. The first line names the columns;
// a field that holds commas, line ends or quotes stands in quotes, the latter doubled. Semicolons, tabs or
// bars may stand in the place of the commas, which may then be the marks before decimals.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "client/csv_values.h"
#include "host/api/folder.h"
#include "host/api/grid.h"
#include "host/api/parallel.h"
#include "runtime/time/date_formats.h"

namespace zolt {

class CsvFile {
 public:
  struct Column {
    std::string name;
    bool isNumeric = false;  // every field is a number or a missing one, and none a code such as 01234
    DateKind dates = DateKind::None;  // numbers, too
    bool hasTexts = false;            // some field can't be read as a number
    std::size_t width = 1;            // bytes of the longest text
    bool hasDates = false;            // all fields are, in one of these orders
    std::uint8_t dateOrders = 0;      // those in which all fields are dates
    bool isVerbatim = false;          // NA is a text, too
  };
  // Lines that one thread reads.
  struct Piece {
    std::size_t begin, length;  // in the file
    std::size_t rows = 0;
  };

  // Reads all of it to learn what it holds. What is wrong with the file is thrown as std::runtime_error.
  CsvFile(const std::string& path, QJPuddle& threads) : CsvFile(path, threads, CreateLocalGrid()->World()) {}
  // The same for a grid whose workers read a part each: all processes learn, or throw, the same.
  CsvFile(const std::string& path, QJPuddle& threads, Communicator& readers);

  const std::vector<Column>& Columns() const { return columns; }
  std::int64_t RowCount() const { return rowCount; }
  const std::vector<Piece>& Pieces() const { return pieces; }  // that this process reads
  void CheckIsUnchanged() const;

  // For a table that says what its column is. Fails where the fields are nothing such, or longer texts.
  void ReadAs(std::size_t column, bool isNumeric, std::size_t width, DateKind dates = DateKind::None);
  void ReadAsWritten(std::size_t column);
  // Whether all fields are dates that don't tell which of days and months come first.
  bool HasUnclearDates(std::size_t column) const;
  // Fields that are no dates make Fill throw. The order is needed where the fields don't tell it.
  void ReadAsDate(std::size_t column, std::optional<DateOrder> order = {});

  // Writes the rows of a piece one after the other. Columns lie at the given offsets, in the order of the
  // file; texts are padded with blanks, and an empty number is a missing value.
  void Fill(const Piece& piece, std::span<const std::size_t> offsets, std::size_t rowLength,
            std::byte* rows) const;

 private:
  // A part of the file in the memory of a thread.
  struct Lines {
    std::string_view text;
    std::size_t begin;  // in the file
  };

  void Open(const std::string& path);
  // Files aren't mapped: who cuts one would take pages away that are read here.
  void ReadAt(std::size_t begin, std::span<char> target) const;
  Lines Read(std::size_t begin, std::size_t length) const;  // valid until this thread reads more
  void ReadNames();
  void NameAllFields();
  std::optional<double> ReadValue(const Column& column, std::string_view text) const;
  template <typename Visit>
  void WalkRows(std::size_t begin, Visit visit) const;
  std::size_t FindRowEnd(std::size_t begin, bool isInQuotes) const;
  void Divide(QJPuddle& threads, Communicator& readers);
  void DivideRowByRow(std::size_t mostRows, Communicator& readers);
  void KeepPortion(const Communicator& readers);
  void Learn(QJPuddle& threads, Communicator& readers);
  template <typename Visit, typename EndRow>
  std::size_t ReadRows(const Lines& lines, Visit visit, EndRow endRow) const;
  void CheckCharacters(const Lines& lines) const;
  std::string LineOf(const Lines& lines, const char* place) const;

  Descriptor file;
  std::array<std::int64_t, 3> identity{};
  std::size_t size = 0;
  char separator = ',';
  char decimalMark = '.';
  bool hasMissingWord = false;  // the file writes NA where numbers are missing
  std::size_t firstRow = 0;     // where it begins
  std::size_t pieceLength = 0;
  std::vector<Column> columns;
  std::vector<Piece> pieces;
  std::int64_t rowCount = 0;
};

}  // namespace zolt

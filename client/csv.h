// CSV files, read by several threads at once, and by the workers of a grid. The first line names the columns;
// a field that holds commas, line ends or quotes stands in quotes, the latter doubled. Semicolons, tabs or
// bars may stand in the place of the commas, which may then be the marks before decimals. A line "sep=;" may
// say so before all others.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "client/csv_column.h"
#include "client/text_file.h"
#include "host/api/grid.h"
#include "host/api/parallel.h"

namespace zolt {

class CsvFile {
 public:
  // Lines that one thread reads.
  struct Piece {
    std::size_t begin, length;  // in the file
    std::size_t rows = 0;
  };

  // Reads all of it to learn what it holds. What is wrong with the file is thrown as std::runtime_error.
  CsvFile(const std::string& path, QJPuddle& threads) : CsvFile(path, threads, CreateLocalGrid()->World()) {}
  // The same for a grid whose workers read a part each: all processes learn, or throw, the same.
  CsvFile(const std::string& path, QJPuddle& threads, Communicator& readers);

  // They can be told how to be read.
  std::span<CsvColumn> Columns() { return columns; }
  std::span<const CsvColumn> Columns() const { return columns; }
  std::int64_t RowCount() const { return rowCount; }
  std::int64_t ShortRowCount() const { return shortRowCount; }  // with fewer fields than there are columns
  const std::string& FirstShortRow() const { return firstShortRow; }  // "line 17"
  std::size_t Size() const { return file.Size(); }                    // bytes
  const std::vector<Piece>& Pieces() const { return pieces; }         // that this process reads
  void CheckIsUnchanged() const { file.CheckIsUnchanged(); }

  // Writes the rows of a piece one after the other. Columns lie at the given offsets, in the order of the
  // file; texts are padded with blanks, and an empty number is a missing value.
  void Fill(const Piece& piece, std::span<const std::size_t> offsets, std::size_t rowLength,
            std::byte* rows) const;

 private:
  char TakeSeparator(std::size_t& begin) const;
  std::size_t BehindRemarks(std::size_t begin) const;
  void ReadNames();
  void NameAllFields();
  template <typename Visit>
  void WalkRows(std::size_t begin, Visit visit) const;
  std::size_t FindRowEnd(std::size_t begin, bool isInQuotes) const;
  void Divide(QJPuddle& threads, Communicator& readers);
  void DivideRowByRow(std::size_t mostRows, Communicator& readers);
  void KeepPortion(const Communicator& readers);
  void Learn(QJPuddle& threads, Communicator& readers);
  std::string LineAt(std::size_t place) const;
  std::string DescribeText(std::size_t place) const;
  void CheckNumber(const TextFile::Part& lines, const CsvColumn& column, const CsvField& field,
                   bool isRead) const;
  template <typename Visit, typename EndRow>
  std::size_t ReadRows(const TextFile::Part& lines, Visit visit, EndRow endRow) const;

  TextFile file;
  CsvDivision division;
  char decimalMark = '.';
  bool areNamesQuoted = false;
  std::size_t firstRow = 0;  // where it begins
  std::size_t pieceLength = 0;
  std::vector<CsvColumn> columns;
  std::vector<Piece> pieces;
  std::int64_t rowCount = 0, shortRowCount = 0;
  std::string firstShortRow;
};

}  // namespace zolt

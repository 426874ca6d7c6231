// Parallel reader for CSV files, with several threads and, on a grid, several processes. The first line
// contains the column names, unless there is a title above it. Fields with separators, line breaks or quotes
// are quoted, and quotes are doubled. The separator may be a comma, semicolon, tab or vertical bar. A first
// line "sep=;" sets it. Numbers may have decimal commas.
#pragma once

#include <algorithm>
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

// How often something occurs in a file, and where first.
struct Occurrences {
  std::int64_t count = 0;
  std::uint64_t first = ~std::uint64_t{0};  // offset in the file

  void Merge(const Occurrences& other) {
    count += other.count;
    first = std::min(first, other.first);
  }
};

// Line breaks and other invisible characters in a name of a column become blanks, so that commands can
// contain it.
std::string VisibleName(std::string name);

class CsvFile {
 public:
  // A chunk of lines, which is read by one thread.
  struct Chunk {
    std::size_t begin, length;  // in the file
    std::size_t rows = 0;
    bool hasWideBlanks = true;  // see CsvSeparator
  };

  // Reads the whole file to determine the column types. Errors are thrown as std::runtime_error.
  CsvFile(const std::string& path, QJPuddle& threads) : CsvFile(path, threads, CreateLocalGrid()->World()) {}
  // The same on a grid, where each process reads a part of the file. All processes get the same result or
  // exception. The decimal mark is detected if none is given. `numbers` are columns whose texts are ignored.
  CsvFile(const std::string& path, QJPuddle& threads, Communicator& readers, char itsDecimalMark = 0,
          const std::vector<std::string>& numbers = {});

  // Columns whose types can be changed before Fill.
  std::span<CsvColumn> Columns() { return columns; }
  std::span<const CsvColumn> Columns() const { return columns; }
  CsvColumn& Find(const std::string& name);  // throws if there is none
  // Determines the types from the fields, except those that are known. To be called again if the caller has
  // decided that some columns are texts, as these don't determine the decimal mark.
  void FindTypes();
  // The first numbers such as 24,560 of a column that may be 24.56 or 24560: the smaller ones.
  std::vector<double> FindUnclearNumbers(const CsvColumn& column) const;
  double FindLargest(const CsvColumn& column) const;  // number without its sign, or 0
  std::int64_t RowCount() const { return rowCount; }
  std::int64_t ShortRowCount() const { return shortRowCount; }  // with fewer fields than there are columns
  const std::string& FirstShortRow() const { return firstShortRow; }  // "line 17"
  std::int64_t SkippedLineCount() const { return skippedLineCount; }  // above the names
  const std::string& Title() const { return title; }                  // the first of these
  bool HasOneName() const { return hasOneName; }                      // that of the first column
  bool HasExtraFields() const { return hasExtraFields; }              // see LoadedFile
  std::size_t Size() const { return file.Size(); }                    // bytes
  const std::vector<Chunk>& Chunks() const { return chunks; }         // of this process
  void CheckIsUnchanged() const { file.CheckIsUnchanged(); }
  std::string DescribeText(std::size_t place) const;  // such as "unknown" in line 17

  // Converts the rows of a chunk. `offsets` are those of the columns of the file; texts are padded with
  // spaces, and empty numbers are missing values. Returns for each column the texts that became missing
  // values: dates such as 0000-00-00, and others where the caller wants numbers.
  std::vector<Occurrences> Fill(const Chunk& chunk, std::span<const std::size_t> offsets,
                                std::size_t rowLength, std::byte* rows) const;

 private:
  char TakeSeparator(std::size_t& begin) const;
  void ReadNames();
  void NameAllFields();
  template <typename Visit>
  void WalkRows(std::size_t begin, Visit visit) const;
  std::size_t FindRowEnd(std::size_t begin, bool isInQuotes) const;
  void Divide(QJPuddle& threads, Communicator& readers);
  void DivideRowByRow(std::size_t mostRows, Communicator& readers);
  void KeepOwnChunks(const Communicator& readers);
  void DetectTypes(QJPuddle& threads, Communicator& readers);
  std::string LineAt(std::size_t place) const;
  void CheckNumber(const TextFile::Part& lines, const CsvColumn& column, const CsvField& field,
                   bool isRead) const;
  template <typename Visit>
  void VisitFields(const CsvColumn& column, Visit visit) const;
  template <typename Visit, typename EndRow>
  std::size_t ReadRows(const Chunk& chunk, const TextFile::Part& lines, Visit visit, EndRow endRow) const;

  TextFile file;
  CsvSeparator fieldSeparator;
  const char wantedMark;
  bool areNamesQuoted = false, hasOneName = false, hasExtraFields = false;
  std::size_t firstRow = 0;  // offset in the file
  std::size_t chunkLength = 0;
  std::vector<CsvColumn> columns;
  std::vector<Chunk> chunks;
  std::int64_t rowCount = 0, shortRowCount = 0, skippedLineCount = 0;
  std::string firstShortRow, title;
};

}  // namespace zolt

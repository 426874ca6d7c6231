// CSV files, read by several threads at once. The first line names the columns; a field that holds commas,
// line ends or quotes stands in quotes, the latter doubled.
#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "host/api/parallel.h"

namespace zolt {

class CsvFile {
 public:
  struct Column {
    std::string name;
    bool isNumeric = false;  // every field is a number or empty
    bool hasFields = false;  // that aren't empty
    std::size_t width = 1;   // bytes of the longest text
  };
  // Lines that one thread reads.
  struct Piece {
    std::string_view lines;
    std::size_t rows = 0;
  };

  // Reads all of it to learn what it holds. What is wrong with the file is thrown as std::runtime_error.
  CsvFile(const std::string& path, QJPuddle& threads);

  const std::vector<Column>& Columns() const { return columns; }
  const std::vector<Piece>& Pieces() const { return pieces; }

  // For a table that says what its column is. Fails where the fields aren't numbers, or are longer texts.
  void ReadAs(std::size_t column, bool isNumeric, std::size_t width);

  // Writes the rows of a piece one after the other. Columns lie at the given offsets, in the order of the
  // file; texts are padded with blanks, and an empty number is a missing value.
  void Fill(const Piece& piece, std::span<const std::size_t> offsets, std::size_t rowLength,
            std::byte* rows) const;

 private:
  // A part of the file in the memory of a thread.
  struct Lines {
    std::string_view text;
    const char* origin;  // where it begins in the mapped file
  };

  // The file in memory, with a page on either side that may be read too.
  class MappedText {
   public:
    explicit MappedText(const std::string& path);
    ~MappedText();
    MappedText(const MappedText&) = delete;
    MappedText& operator=(const MappedText&) = delete;
    std::string_view View() const { return {begin, size}; }
    // For this thread, until it copies another part. To read all of a file takes less time this way than
    // through its mapped pages.
    Lines Copy(std::string_view part) const;

   private:
    int file;
    char* area;
    std::size_t areaSize;
    const char* begin;
    std::size_t size;
  };

  void ReadNames();
  void Divide(QJPuddle& threads);
  void DivideRowByRow(std::size_t mostRows);
  void Learn(QJPuddle& threads);
  template <typename Visit, typename EndRow>
  std::size_t ReadRows(const Lines& lines, Visit visit, EndRow endRow) const;
  void CheckCharacters(const Lines& lines) const;
  std::string LineOf(const Lines& lines, const char* place) const;

  const MappedText text;
  std::string_view data;  // after the names
  std::vector<Column> columns;
  std::vector<Piece> pieces;
};

}  // namespace zolt

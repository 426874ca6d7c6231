// Takes the values of rows to the places where rows of another layout have them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "runtime/varlist/varlist.h"

namespace zolt {

class RowMap {
 public:
  struct Move {
    bool isComputed;    // the value lies among the computed ones of its row
    std::int64_t from;  // bytes from their beginning, or from that of the row
    std::int64_t to;
    std::size_t length;
    bool isTurned = false;  // a number of a machine with the other byte order
  };

  // Into rows with these columns. Numbers that nobody brings are missing, texts blank.
  RowMap(const qjVarList& columns, std::size_t rowLength, std::vector<Move> itsMoves);

  std::size_t RowLength() const { return blankRow.size(); }
  // Whether rows of this length go over as they are.
  bool KeepsRows(std::size_t sourceLength) const { return isWhole && sourceLength == RowLength(); }

  void MakeRow(const char* row, const char* computed, char* target) const {
    if (!isFilled) blankRow.copy(target, blankRow.size());
    SetValues(row, computed, target);
  }
  // Leaves the other values of the target as they are.
  void SetValues(const char* row, const char* computed, char* target) const;

 private:
  std::string blankRow;
  std::vector<Move> moves;
  bool isFilled;  // by the moves alone
  bool isWhole;   // all columns come from where they go
};

}  // namespace zolt

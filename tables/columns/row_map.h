// Takes the values of rows to the places where rows of another layout have them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "host/api/language.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

class RowMap {
 public:
  // What becomes of texts that the other encoding can't hold.
  enum class Unheld { Fail, EqualNone };
  // Where texts come from another encoding. None for numbers and where it is the same.
  struct Recoding {
    const Transcoder* from = nullptr;
    const Transcoder* to = nullptr;
    std::size_t length = 0;  // of the texts as they come
    Unheld unheld = Unheld::Fail;
  };
  struct Move {
    bool isComputed;    // the value lies among the computed ones of its row
    std::int64_t from;  // bytes from their beginning, or from that of the row
    std::int64_t to;
    std::size_t length;
    bool isTurned = false;  // a number of a machine with the other byte order
    Recoding recoding{};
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

  // A text that had to fit and didn't, and the encoding that was to have it. Nothing where all did.
  struct Unfit {
    Text text;
    std::string_view encoding;
  };
  std::optional<Unfit> FindUnfit() const;

 private:
  struct FirstUnfit;

  void Recode(const Move& move, std::string_view text, char* target) const;

  std::string blankRow;
  std::vector<Move> moves;
  std::vector<Move> recoded;          // texts from another encoding
  std::shared_ptr<FirstUnfit> unfit;  // where there are such
  bool isFilled;                      // by the moves alone
  bool isWhole;                       // all columns come from where they go
};

RowMap::Recoding RecodingOf(const qjVar& column, const Transcoder& from, const Transcoder& to);
// The column in a table with the other encoding, with room for all of its texts.
qjVar RecodedColumn(qjVar column, const Transcoder& from, const Transcoder& to);

}  // namespace zolt

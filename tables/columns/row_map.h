// Copies values from rows of one layout to rows of another.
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
  // Handling of texts that the target encoding can't represent.
  enum class Unencodable { Fail, Substitute };
  // For texts that must be converted to another encoding. Default for numbers and equal encodings.
  struct Recoding {
    const Transcoder* from = nullptr;
    const Transcoder* to = nullptr;
    std::size_t length = 0;  // of the source column
    Unencodable unencodable = Unencodable::Fail;
  };
  // A value to be copied, with its positions in both rows.
  struct Move {
    bool isComputed;    // the source is a computed value
    std::int64_t from;  // offset in bytes in the computed values or in the row
    std::int64_t to;
    std::size_t length;
    bool swapsBytes = false;  // the number comes from a machine with the opposite byte order
    Recoding recoding{};
  };

  // For target rows with these columns. Columns without a move are set to missing or blank.
  RowMap(const qjVarList& columns, std::size_t rowLength, std::vector<Move> itsMoves);

  std::size_t RowLength() const { return blankRow.size(); }
  // Whether rows of this length can be copied as a whole.
  bool CopiesWholeRows(std::size_t sourceLength) const { return isIdentity && sourceLength == RowLength(); }

  void MakeRow(const char* row, const char* computed, char* target) const {
    if (!coversRow) blankRow.copy(target, blankRow.size());
    SetValues(row, computed, target);
  }
  // Doesn't change the other values of the target.
  void SetValues(const char* row, const char* computed, char* target) const;

  // A text that couldn't be converted although it had to, and the target encoding. Empty if there was none.
  struct UnencodableText {
    Text text;
    std::string_view encoding;
  };
  std::optional<UnencodableText> FindUnencodable() const;

 private:
  struct FirstUnfit;

  void Recode(const Move& move, std::string_view text, char* target) const;

  std::string blankRow;
  std::vector<Move> moves;
  std::vector<Move> recoded;          // texts that are converted
  std::shared_ptr<FirstUnfit> unfit;  // null if no texts are converted
  bool coversRow;                     // the moves set all bytes of a row
  bool isIdentity;                    // all columns have the same offsets in both rows
};

RowMap::Recoding RecodingOf(const qjVar& column, const Transcoder& from, const Transcoder& to);
// The same column in a table with another encoding, wide enough for all converted texts.
qjVar RecodedColumn(qjVar column, const Transcoder& from, const Transcoder& to);

}  // namespace zolt

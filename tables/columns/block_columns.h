// Columns of a block beside its rows, as dense arrays.
//
// Rows lie whole in memory, so a question about one number of each reads all the others, too. What is read
// again is therefore copied, and from then on found here. Nobody needs these copies: they go with their
// block, or sooner when memory is short. As blocks never change, they are always right.
#pragma once

#include <atomic>
#include <chrono>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "host/api/value_ranks.h"
#include "runtime/util/numbering.h"
#include "runtime/util/spin.h"
#include "tables/memory.h"

namespace zolt {

// The rows of a block, where they lie plain.
struct PlainRows {
  const char* first = nullptr;
  std::size_t count = 0;
  std::size_t length = 0;  // bytes of each
};

class BlockColumn {
 public:
  enum class Form : std::uint8_t {
    Values,
    // Where a column has few different values, there is a code for each: rows have the same value when they
    // have the same code.
    Codes,
    // The same in a byte each, for at most 256 different numbers.
    FewNumbers,
    // See ValueRanks.
    NumberRanks,
    TextRanks,
  };
  static constexpr std::size_t kForms = 5;
  struct Place {
    std::size_t offset;  // in a row
    std::size_t length;
    Form form;
    auto operator<=>(const Place&) const = default;
  };
  using Code = std::uint16_t;

  // Rows come here in pieces of so many.
  static constexpr std::size_t kPieceRows = 4096;

  BlockColumn(const Place& itsPlace, std::size_t rows);
  ~BlockColumn();
  BlockColumn(const BlockColumn&) = delete;
  BlockColumn& operator=(const BlockColumn&) = delete;

  // To be asked once whenever a piece is read, by whoever reads its first row: whether it is here. It comes
  // when it is read again, if `limit` leaves room.
  bool Read(std::size_t piece, const PlainRows& rows, const MemoryLimit& limit);
  // The same for those who begin behind that row.
  bool Has(std::size_t piece) const { return pieces[piece].load(std::memory_order_acquire) == State::Here; }
  // That of the first row; for pieces that are here.
  const char* Values() const {
    return reinterpret_cast<const char*>(memory.data()) + (HasBytes() ? kTable : 0);
  }
  const ValueRanks::Begins& RankBegins() const {
    return *reinterpret_cast<const ValueRanks::Begins*>(memory.data());
  }
  // Of few numbers, by their codes.
  const double* Numbers() const { return reinterpret_cast<const double*>(memory.data()); }
  // Whether those of the pieces that are here are all whole, and of seven digits at most.
  bool AreSmall() const { return areSmall.load(std::memory_order_relaxed); }

  std::size_t Width() const {
    return HasBytes() ? 1 : place.form == Form::Codes ? sizeof(Code) : place.length;
  }
  std::size_t CodeCount() const { return mostCodes; }  // all codes are less
  std::size_t Bytes() const { return taken.load(std::memory_order_relaxed); }
  std::uint64_t Number() const { return number; }  // which no other column has

 private:
  static constexpr std::size_t kTable = sizeof(ValueRanks::Begins);  // as large for 256 numbers

  enum class State : char { New, Read, Coming, Here, Refused };

  State Fill(std::size_t begin, std::size_t end, const PlainRows& rows, const MemoryLimit& limit);
  bool HasCodes() const { return place.form == Form::Codes || place.form == Form::FewNumbers; }
  bool IsRanked() const { return place.form >= Form::NumberRanks; }
  bool HasBytes() const { return IsRanked() || place.form == Form::FewNumbers; }  // behind a table
  std::uint64_t WordOf(const PlainRows& rows, std::size_t row) const {
    return OrderWordAt(rows.first + row * rows.length + place.offset, place.form == Form::TextRanks,
                       place.length);
  }
  bool MayTakeMemory();
  bool TakeMemory(const PlainRows& rows, const MemoryLimit& limit);
  bool MayBeFew(std::size_t begin, std::size_t end, const PlainRows& rows) const;
  template <typename CodeOfForm>
  State Encode(std::size_t begin, std::size_t end, const PlainRows& rows);
  void AddNumber(std::size_t code, const char* value);
  void ChooseRanks(const PlainRows& rows);
  void Rank(std::size_t begin, std::size_t end, const PlainRows& rows);

  const Place place;
  const std::size_t rowCount;
  const std::size_t mostCodes;
  const std::uint64_t number;
  std::vector<std::atomic<State>> pieces;

  std::mutex lock;  // of what follows; memory stays as it is once a piece is here
  RowMemory memory;
  std::atomic<std::size_t> taken = 0;
  std::atomic<bool> areSmall = true;
  std::chrono::steady_clock::time_point nextTry{};  // to get memory
  Numbering codes;
};

// A column that others have worked out from rows, and that nobody needs either.
class MadeColumn {
 public:
  explicit MadeColumn(std::size_t itsBytes);
  virtual ~MadeColumn();
  MadeColumn(const MadeColumn&) = delete;
  MadeColumn& operator=(const MadeColumn&) = delete;

  const std::size_t bytes;
};

// Those of one block, or of all blocks of a file. A copy begins without any, since it stands for another
// block.
class BlockColumns {
 public:
  BlockColumns() = default;
  BlockColumns(const BlockColumns&) {}
  BlockColumns& operator=(const BlockColumns&) = delete;
  ~BlockColumns();

  std::shared_ptr<BlockColumn> Find(const BlockColumn::Place& place, std::size_t rows) const;
  // Null where there is none of this name. It is worth keeping when somebody has asked for it before.
  std::shared_ptr<const MadeColumn> FindMade(const std::string& name, bool& wasAsked) const;
  std::shared_ptr<const MadeColumn> Made(const std::string& name) const;  // the same without asking
  void Keep(const std::string& name, std::shared_ptr<const MadeColumn> column) const;
  std::size_t Bytes() const;

  // All that the process has, if any. Who reads some of them goes on until the end of a block.
  static bool GiveBack();
  static std::size_t AllBytes();

 private:
  using Named = std::pair<std::string, std::shared_ptr<const MadeColumn>>;

  void List() const;
  void Clear() const;

  mutable std::atomic<bool> isListed = false;
  mutable BriefMutex lock;
  mutable std::map<BlockColumn::Place, std::shared_ptr<BlockColumn>> columns;
  mutable std::vector<Named> made;  // a few; the last one was asked for last
};

}  // namespace zolt

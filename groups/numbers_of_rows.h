// The numbers that rows have for their keys. Who groups all rows of a file by the same keys again finds them
// beside it, and looks at no key.
#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "groups/common_numbers.h"

namespace zolt {

class NumbersOfRows {
 public:
  // As for CommonNumbers. How many keys are `likely` follows from the rows and their keys alone.
  NumbersOfRows(const RowSource& rows, const GroupKeys& sample, std::size_t itsLikely, std::size_t finders);
  // What was thought then, if the numbers are there: nobody needs another sample. Else 0.
  static std::size_t WereLikely(const RowSource& rows, const GroupKeys& keys);

  // Serves one thread.
  class Finder {
   public:
    explicit Finder(NumbersOfRows& itsAll) : all(itsAll), finder(*all.numbers) {}
    const std::uint32_t* Find(const SelectedRows& rows);  // good until the next call
    void Finish();

   private:
    NumbersOfRows& all;
    CommonNumbers::Finder finder;
    std::uint32_t found[SelectedRows::kMost];
    std::vector<char> met;  // by number, from 1 on
  };

  const CommonNumbers& Keys() const { return *numbers; }
  bool AreKnown() const { return areKnown; }  // those of all rows
  // When all rows have theirs.
  bool IsUsed(std::size_t number) const { return number < used->size() && (*used)[number]; }
  void Keep();

 private:
  struct Kept;

  const TableFile& file;
  const std::size_t likely;
  std::string name;  // there
  std::shared_ptr<CommonNumbers> numbers;
  std::mutex lock;  // of the next one
  std::shared_ptr<std::vector<char>> used = std::make_shared<std::vector<char>>();
  RowMemory ofRows;  // none: they aren't kept
  bool areKnown = false;
};

}  // namespace zolt

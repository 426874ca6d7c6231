// Caches the group numbers of all rows beside the table file, so that repeated groupings by the same keys
// needn't read the keys.
#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "groups/common_numbers.h"

namespace zolt {

class NumbersOfRows {
 public:
  // See CommonNumbers. `likely` must depend only on the rows and their keys.
  NumbersOfRows(const RowSource& rows, const GroupKeys& sample, std::size_t itsLikely, std::size_t finders);
  // The estimated number of keys if the numbers are cached, so that no sample is needed; else 0.
  static std::size_t WereLikely(const RowSource& rows, const GroupKeys& keys);

  // For use by one thread.
  class Finder {
   public:
    explicit Finder(NumbersOfRows& itsAll) : all(itsAll), finder(*all.numbers) {}
    const std::uint32_t* Find(const SelectedRows& rows);  // valid until the next call
    void Finish();

   private:
    NumbersOfRows& all;
    CommonNumbers::Finder finder;
    std::uint32_t found[SelectedRows::kMost];
    std::vector<char> occurred;  // by number + 1
  };

  const CommonNumbers& Keys() const { return *numbers; }
  bool AreKnown() const { return areKnown; }  // whether the numbers of all rows are cached
  // Only after all rows have been numbered.
  bool IsUsed(std::size_t number) const { return number < used->size() && (*used)[number]; }
  void Keep();

 private:
  struct Kept;

  const TableFile& file;
  const std::size_t likely;
  std::string name;  // in the cache
  std::shared_ptr<CommonNumbers> numbers;
  std::mutex lock;  // of `used`
  std::shared_ptr<std::vector<char>> used = std::make_shared<std::vector<char>>();
  RowMemory ofRows;  // empty if the numbers won't be cached
  bool areKnown = false;
};

}  // namespace zolt

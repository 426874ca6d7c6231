// Caches the group numbers of all rows beside the table file, so that repeated groupings by the same keys
// needn't read the keys.
#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "groups/shared_key_table.h"

namespace zolt {

class CachedKeyNumbers {
 public:
  // `sample` contains the keys of some rows, `itsLikely` is the estimated number of all keys; it must depend
  // only on the rows and their keys. For up to `finders` objects of type Finder.
  CachedKeyNumbers(const RowSource& rows, const GroupKeys& sample, std::size_t itsLikely,
                   std::size_t finders);
  // The estimated number of keys if the numbers are cached, so that no sample is needed; else 0.
  static std::size_t CachedEstimate(const RowSource& rows, const GroupKeys& keys);

  // For use by one thread.
  class Finder {
   public:
    explicit Finder(CachedKeyNumbers& itsAll) : all(itsAll), finder(*all.numbers) {}
    const std::uint32_t* Find(const SelectedRows& rows);  // valid until the next call
    void Finish();                                        // after the last rows of the thread

   private:
    CachedKeyNumbers& all;
    SharedKeyTable::Finder finder;
    std::uint32_t found[SelectedRows::kMost];
    std::vector<char> occurred;  // by number + 1
  };

  const SharedKeyTable& Keys() const { return *numbers; }
  bool AreKnown() const { return areKnown; }  // whether the numbers of all rows are cached
  // Only after all rows have been numbered.
  bool IsUsed(std::size_t number) const { return number < used->size() && (*used)[number]; }
  void Store();  // caches the numbers, if a previous scan has needed them, too

 private:
  struct CachedNumbers;

  const TableFile& file;
  const std::size_t likely;
  std::string name;  // in the cache
  std::shared_ptr<SharedKeyTable> numbers;
  std::mutex lock;  // of `used`
  std::shared_ptr<std::vector<char>> used = std::make_shared<std::vector<char>>();
  RowMemory ofRows;  // empty if the numbers won't be cached
  bool areKnown = false;
};

}  // namespace zolt

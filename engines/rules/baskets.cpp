#include "engines/rules/baskets.h"

#include <algorithm>
#include <limits>

#include "groups/move_records.h"
#include "groups/owned_keys.h"
#include "runtime/process/heap.h"
#include "runtime/util/free_room.h"

namespace zolt {
namespace {

constexpr double kNoise = 1.110223024625157e-13;  // relative

// Of a row. It counts only where there is a weight.
Weight WeightOf(double frequency, double value) {
  const bool isThere = !IsMissing(value) && frequency >= 0;
  return isThere ? Weight{frequency, value * frequency} : Weight();
}

void ReadPurchases(const BasketColumns& columns, const SelectedRows& rows, Purchase* purchases,
                   std::uint32_t* numbers) {
  double values[SelectedRows::kMost], frequencies[SelectedRows::kMost];
  std::fill_n(purchases, rows.Size(), Purchase());
  if (columns.time) {
    rows.Gather(*columns.time, values);
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      purchases[i].time = values[i];
      if (columns.skipsMissingTimes && IsMissing(values[i])) numbers[i] = TextKeys::kNone;
    }
  }
  for (std::size_t set = 0; set < kWeightSets; ++set) {
    const WeightColumns& its = columns.weights[set];
    if (!its.value) continue;
    rows.Gather(*its.value, values);
    its.frequency ? rows.Gather(*its.frequency, frequencies)
                  : void(std::fill_n(frequencies, rows.Size(), 1.0));
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      purchases[i].weights[set] = WeightOf(frequencies[i], values[i]);
    }
  }
}

// Numbers are their own keys: nobody has to keep those at hand that he has met.
void FindBaskets(const SelectedRows& rows, const KeyColumn& column, ColumnKeys& known, OwnedKeys& keys,
                 std::size_t worker, std::uint32_t* tickets) {
  if (!column.byValue || column.place.isText) {
    return known.Find(rows, tickets, [&](const TextKey& key) { return keys.Add(worker, key.text); });
  }
  double room[SelectedRows::kMost];
  const std::span<const double> numbers = rows.Numbers(column.place, room);
  for (std::size_t i = 0; i < numbers.size(); ++i) {
    if (IsMissing(numbers[i]) && !column.keepsMissing) {
      tickets[i] = TextKeys::kNone;
    } else if (i > 0 && numbers[i] == numbers[i - 1]) {
      tickets[i] = tickets[i - 1];
    } else {
      const std::array<char, 8> key = KeyOfNumber(numbers[i]);
      tickets[i] = keys.Add(worker, {key.data(), key.size()});
    }
  }
}

// What pieces of the rows have, with tickets for their baskets and the numbers that items have with the
// workers.
template <typename Value>
struct PurchasePass {
  using Entries = std::vector<SparseEntry<Value>>;
  struct Finder {  // of one worker
    explicit Finder(const BasketColumns& columns) : baskets(columns.basket), items(columns.item) {}
    ColumnKeys baskets, items;
  };
  struct Piece {
    const Worker* reader;  // while it is read
    std::size_t worker;
    Entries entries;
  };

  const BasketColumns* columns;
  OwnedKeys* baskets;
  SharedKeys* items;
  PerWorker<Finder>* finders = nullptr;
  std::vector<Piece> pieces{};

  void Begin(const Worker& worker) { pieces.assign(1, {&worker, worker.Index(), {}}); }
  void Add(const SelectedRows& rows) {
    Piece& piece = pieces.back();
    Finder& finder = finders->Of(*piece.reader, *columns);
    std::uint32_t tickets[SelectedRows::kMost], numbers[SelectedRows::kMost];
    Value values[SelectedRows::kMost];
    FindBaskets(rows, columns->basket, finder.baskets, *baskets, piece.worker, tickets);
    finder.items.Find(rows, items->Of(*piece.reader), numbers);
    if constexpr (!std::is_empty_v<Value>) ReadPurchases(*columns, rows, values, tickets);
    AskForRoom(piece.entries, piece.entries.size() + rows.Size());
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      if (tickets[i] == TextKeys::kNone || numbers[i] == TextKeys::kNone) continue;
      piece.entries.push_back({tickets[i], numbers[i], values[i]});
    }
  }
  void Merge(PurchasePass& other) { std::ranges::move(other.pieces, std::back_inserter(pieces)); }
};

constexpr auto kKeepBoth = [](auto&, const auto&) { return false; };

template <typename Value>
Status ReadInOrder(Communicator& grid, WorkerPool& pool, const RowSource& rows, Baskets& found,
                   SparseMatrix<Value>& made) {
  const BasketColumns& columns = found.columns;
  KeyPairs<Value> pairs(pool);
  if constexpr (!std::is_empty_v<Value>) {
    pairs.readValues = [&](const SelectedRows& some, Value* values, std::uint32_t* numbers) {
      ReadPurchases(columns, some, values, numbers);
    };
  }
  const PairColumns places{.row = columns.basket, .column = columns.item, .dealRows = true};
  RETURN_IF_FAILED(pairs.Read(grid, rows, places, GroupsAt::TheirOwner, kKeepBoth));
  found.names = std::move(pairs.rows);
  found.items = std::move(pairs.columns);
  made = std::move(pairs.matrix);
  return {};
}

template <typename Value>
Status ReadByHash(Communicator& grid, WorkerPool& pool, const RowSource& rows, Baskets& found,
                  SparseMatrix<Value>& made) {
  using Pass = PurchasePass<Value>;
  std::optional<OwnedKeys> baskets;
  std::shared_ptr<SharedKeys> allItems;
  Pass pass{};
  const Status read = Agreed(grid, [&] {
    found.items = allItems = std::make_shared<SharedKeys>(pool);
    PerWorker<typename Pass::Finder> finders(pool);  // which know much that nobody needs afterwards
    pass = {&found.columns, &baskets.emplace(grid, pool), allItems.get(), &finders};
    return RowScan(pool, rows).Run(pass);
  });
  RETURN_IF_FAILED(read);
  RETURN_IF_FAILED(baskets->Number());
  std::size_t count = 0;
  for (const auto& piece : pass.pieces) count += piece.entries.size();
  // What has gone to other processes lay in the heaps of other threads than what comes from there.
  const auto giveBackSent = [&] {
    constexpr std::size_t kMany = std::size_t{1} << 20;
    if (grid.Size() > 1 && count >= kMany) GiveBackMemory();
  };
  giveBackSent();
  RETURN_IF_FAILED(allItems->Agree(grid));
  std::vector<typename Pass::Entries> lists;
  RETURN_IF_FAILED(Agreed(grid, [&] {
    for (auto& piece : pass.pieces) lists.push_back(std::move(piece.entries));
    return RunJobs(pool, lists.size(), lists.size(), [&](std::size_t i) {
      const std::size_t worker = pass.pieces[i].worker;
      for (SparseEntry<Value>& entry : lists[i]) {
        entry.row = baskets->InProcess(worker, entry.row);
        entry.column = allItems->NumbersOf(worker)[entry.column];
      }
      return Status();
    });
  }));
  RETURN_IF_FAILED(MoveRecords(
      grid, [&](const SparseEntry<Value>& entry) { return baskets->OwnerOf(entry.row); }, lists));
  return Agreed(grid, [&] {
    RETURN_IF_FAILED(RunJobs(pool, lists.size(), lists.size(), [&](std::size_t i) {
      const std::size_t sender = i * static_cast<std::size_t>(grid.Size()) / lists.size();
      for (SparseEntry<Value>& entry : lists[i]) entry.row = baskets->NumberOf(sender, entry.row);
      return Status();
    }));
    const std::uint32_t own = baskets->Count();
    baskets.reset();
    giveBackSent();
    RETURN_IF_FAILED(made.Make(pool, lists, own, allItems->All().Size(), kKeepBoth));
    FreeRoom(lists);
    return giveBackSent(), Status();
  });
}

}  // namespace

bool IsBelow(double value, double bound) {
  return bound - value > kNoise * std::max(std::abs(value), std::abs(bound));
}

double JustAbove(double value) {
  return value + std::max(2 * kNoise * std::abs(value), std::numeric_limits<double>::min());
}

bool IsWithin(double value, double least, double below) {
  if (!IsMissing(least) && (IsMissing(value) || IsBelow(value, least))) return false;
  return IsMissing(below) || (!IsMissing(value) && IsBelow(value, below));
}

double Combine(Combining how, double a, double b) {
  if (IsMissing(a)) return b;
  if (IsMissing(b)) return a;
  if (how == Combining::Least) return std::min(a, b);
  return how == Combining::Most ? std::max(a, b) : a + b;
}

void Weight::Merge(Combining how, const Weight& next) {
  frequency = Combine(Combining::Sum, frequency, next.frequency);
  value = Combine(how, value, next.value);
}

bool BasketColumns::HasWeights() const {
  return std::ranges::any_of(weights, [](const WeightColumns& each) { return each.value.has_value(); });
}

// Weights are added up in the order of the names, which is the same for any number of processes.
Status Baskets::Read(Communicator& grid, const RowSource& rows, const BasketColumns& places,
                     bool wantsNames) {
  columns = places;
  if (columns.time || columns.HasWeights()) matrix = SparseMatrix<Purchase>();
  const auto read = [&](auto& its) {
    const bool needsOrder = wantsNames || columns.HasWeights();
    RETURN_IF_FAILED(needsOrder ? ReadInOrder(grid, pool, rows, *this, its)
                                : ReadByHash(grid, pool, rows, *this, its));
    return Measure(grid, its);
  };
  return std::visit(read, matrix);
}

template <typename Value>
Status Baskets::Measure(Communicator& grid, const SparseMatrix<Value>& its) {
  struct OfItem {
    std::uint32_t rows = 0, baskets = 0;
  };
  struct Sizes {
    PerWorker<std::vector<OfItem>>* all;
    std::uint32_t items;
    std::vector<OfItem>* found = nullptr;
    std::int64_t count = 0, longest = 0;

    void Begin(Worker& worker) {
      found = &all->Of(worker);
      found->resize(items);
    }
    void Add(std::uint32_t, const SparseRow<Value>& row) {
      for (std::size_t i = 0; i < row.columns.size(); ++i) {
        OfItem& item = (*found)[row.columns[i]];
        ++item.rows;
        item.baskets += i == 0 || row.columns[i] != row.columns[i - 1];
      }
      count += !row.columns.empty();
      longest = std::max(longest, static_cast<std::int64_t>(row.columns.size()));
    }
    void Merge(const Sizes& other) {
      count += other.count;
      longest = std::max(longest, other.longest);
    }
  };
  PerWorker<std::vector<OfItem>> found(pool);
  Sizes sizes{&found, its.Columns()};
  std::vector<double> rowsWith;
  const Status status = Agreed(grid, [&] {
    RETURN_IF_FAILED(its.Run(pool, sizes));
    countsWith.assign(its.Columns(), 0);
    rowsWith.assign(its.Columns(), 0);
    found.ForEach([&](const std::vector<OfItem>& some) {
      for (std::size_t i = 0; i < some.size(); ++i) {
        countsWith[i] += some[i].baskets;
        rowsWith[i] += some[i].rows;
      }
    });
    return Status();
  });
  RETURN_IF_FAILED(status);
  AddOverGrid(grid, countsWith);
  AddOverGrid(grid, rowsWith);
  mostRows = rowsWith.empty() ? 0 : *std::ranges::max_element(rowsWith);
  count = static_cast<double>(grid.Sum(sizes.count));
  longest = static_cast<std::size_t>(grid.Maximum(sizes.longest));
  return {};
}

}  // namespace zolt

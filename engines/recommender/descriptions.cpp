/*
 * Collects the distinct values of a key column and, if columns are wanted, a copy of the first
 * table row that has each of them. Read scans the table, with FirstRows merging partial results by
 * row number, or with FindNames if names suffice, and moves the outcome into the object. Share
 * then passes names and rows from the process that talks to clients to the others, and Find looks
 * up a row by name. Throughout, a name's number is also the index of its row.
 */
#include "engines/recommender/descriptions.h"

#include <algorithm>

#include "engines/new_tables/repartition.h"
#include "groups/serialization.h"
#include "request/tables.h"
#include "scan/merge_objects.h"
#include "scan/scan.h"
#include "sparse/shared_keys.h"

namespace zolt {
namespace {

// The first row of each name.
struct FirstRows {
  const KeyColumn* key;
  const RowMap* map;
  std::shared_ptr<ColumnKeys> finder{};  // for a row chunk
  // These three grow together: name i has its row at i * RowLength() in `rows` and its row number
  // in places[i]. FindNames fills only `names`.
  TextKeys names{};
  AreaVector<char> rows{};
  AreaVector<std::int64_t> places{};  // row numbers in the whole table

  void Begin(PoolThread&) { finder = std::make_shared<ColumnKeys>(*key); }
  void Add(const SelectedRows& some) {
    std::uint32_t numbers[SelectedRows::kMost], next = names.Size();
    finder->Find(some, names, numbers);
    for (std::size_t i = 0; i < some.Size(); ++i) {
      // New names get consecutive numbers, so a row introduces a name exactly if its number is the
      // next one. With 5 names known, numbers 2, 5, 5, 6 store the second and the fourth row.
      if (numbers[i] != next) continue;
      ++next;
      map->MakeRow(some.Row(i), some.computed ? some.Computed(i) : nullptr, AddRow(some.GlobalRowNumber(i)));
    }
  }
  void Merge(const FirstRows& other) {
    const std::size_t length = map->RowLength();
    for (std::uint32_t i = 0; i < other.names.Size(); ++i) {
      const std::uint32_t number = names.FindOrAdd(other.names[i]);
      // The name is new here, so its row is appended and filled in below. For a known name the
      // smaller row number wins, whatever the order of merging: row 12 replaces row 70, but not
      // the reverse.
      if (number == places.size()) {
        AddRow(other.places[i]);
      } else if (other.places[i] >= places[number]) {
        continue;
      }
      places[number] = other.places[i];
      std::copy_n(other.rows.data() + i * length, length, rows.data() + number * length);
    }
  }

  void Save(std::vector<std::byte>& bytes) const {
    std::vector<std::byte> keys;
    names.Save(keys);
    Append(bytes, keys);
    Append(bytes, rows);
    Append(bytes, places);
  }
  Status Merge(std::span<const std::byte> bytes) {
    // The received names go into an object of their own first, since their numbers refer to the
    // sender's rows and not to those here. The values must be taken in the order in which Save
    // appends them.
    FirstRows other{key, map};
    std::vector<std::byte> keys;
    if (!TakeValue(bytes, keys) || !TakeValue(bytes, other.rows) || !TakeValue(bytes, other.places)) {
      return ZOLT_E_INVALID_OPTION;
    }
    RETURN_IF_FAILED(other.names.Merge(keys));
    return Merge(other), Status();
  }

 private:
  char* AddRow(std::int64_t place) {
    CheckCapacity(places, places.size() + 1);
    places.push_back(place);
    CheckCapacity(rows, rows.size() + map->RowLength());
    rows.resize(rows.size() + map->RowLength());
    return rows.data() + rows.size() - map->RowLength();
  }
};

// If only names are needed, it doesn't matter which row is the first, so each thread collects all names that
// it finds.
Status FindNames(RequestContext& ccx, const VisibleTable& visible, const KeyColumn& key, TextKeys& names) {
  struct Known {
    explicit Known(const KeyColumn& column) : finder(column) {}
    ColumnKeys finder;
    TextKeys names;
  };
  struct Names {
    const KeyColumn* key;
    PerThread<Known>* all;
    Known* known = nullptr;

    void Begin(PoolThread& thread) { known = &all->Of(thread, *key); }
    void Add(const SelectedRows& some) {
      std::uint32_t numbers[SelectedRows::kMost];
      known->finder.Find(some, known->names, numbers);
    }
    // Nothing to do, since the names stay with their threads in `all` until the scan is over.
    void Merge(const Names&) {}
  };
  PerThread<Known> all(ccx.Threads());
  Names found{&key, &all};
  RETURN_IF_FAILED(RowScan(ccx, visible).Run(found));
  return Agreed(ccx, [&] {
    Effort effort;
    all.ForEach([&](Known& its) {
      // Starts from the largest set, so that fewer names have to be inserted: if 10 are collected
      // and a thread brings 1000, only the 10 are added. The numbers change, which is harmless
      // without rows.
      if (its.names.Size() > names.Size()) std::swap(names, its.names);
      for (std::uint32_t i = 0; i < its.names.Size(); ++i, effort.Spend(10)) names.FindOrAdd(its.names[i]);
    });
    return Status();
  });
}

}  // namespace

Status Descriptions::Read(RequestContext& ccx, const VisibleTable& visible, TextView key, Columns wanted,
                          Place place) {
  GroupBy by;
  CopiedColumns copied(ccx);
  const qjVar* column = nullptr;
  // The processes agree before the scan, so that a column that one of them can't find or copy
  // stops them all.
  const Status status = Agreed(ccx, [&]() -> Status {
    RETURN_IF_FAILED(FindColumn(ccx, visible, key, column));
    by.options.keepsMissing = true;
    RETURN_IF_FAILED(by.AddTexts(ccx, visible, FormatColumns({column}, {}, true).front()));
    if (wanted == None) return {};
    for (const qjVar* const each : AllColumns(visible)) RETURN_IF_FAILED(copied.Add(visible, *each));
    return {};
  });
  RETURN_IF_FAILED(status);
  const RowMap map = copied.Map();
  // Refers to `by` and `map`, which therefore have to outlive the scan and the merging.
  FirstRows found{by.keys.data(), &map};
  RETURN_IF_FAILED(wanted == None ? FindNames(ccx, visible, by.keys.front(), found.names)
                                  : RowScan(ccx, visible).Run(found));
  // For any other place, each process keeps just the names and rows that its own scan has found.
  if (place == AtClient) {
    // Without columns there are no row numbers to compare.
    RETURN_IF_FAILED(wanted == None ? MergeObjects(ccx.Grid(), found.names)
                                    : MergeObjects(ccx.Grid(), found));
  }
  return Agreed(ccx, [&] {
    auto described = std::make_shared<ServerTable>();
    described->name = visible.table->name;
    described->wideName = visible.table->wideName;
    described->encoding = visible.table->encoding;
    described->formatCatalogs = visible.table->formatCatalogs;
    // Describes the layout of the copied rows rather than that of the table on disk.
    described->columns = copied.Layout().Columns();
    table = std::move(described);
    form = {by.keys.front().width, column->type == qjVar::kNumeric, by.keys.front().format != nullptr};
    rowLength = map.RowLength();
    names = std::move(found.names);
    rows = std::move(found.rows);
    places = std::move(found.places);
    return Status();
  });
}

Status Descriptions::Share(RequestContext& ccx, std::shared_ptr<const Descriptions>& all) {
  struct SharedRows {
    const Descriptions& from;
    Descriptions& to;

    void Save(std::vector<std::byte>& bytes) const {
      std::vector<std::byte> keys;
      from.names.Save(keys);
      Append(bytes, keys);
      // Row numbers aren't sent, as they only serve to choose between rows while merging.
      Append(bytes, from.rows);
    }
    Status Merge(std::span<const std::byte> bytes) {
      std::vector<std::byte> keys;
      const bool isWhole = TakeValue(bytes, keys) && TakeValue(bytes, to.rows);
      return isWhole ? to.names.Merge(keys) : ZOLT_E_INVALID_OPTION;
    }
  };
  if (ccx.Grid().Size() == 1) return {};
  const auto made = std::make_shared<Descriptions>();
  SharedRows shared{*all, *made};
  RETURN_IF_FAILED(BroadcastObject(ccx.Grid(), shared));
  // The sender keeps its own object. The others take form, table and row length from what they
  // hold in `all`, so they need to have called Read with the same columns before.
  if (ccx.instance.TalksToClients()) return {};
  made->form = all->form;
  made->table = all->table;
  made->rowLength = all->rowLength;
  all = made;
  return {};
}

const char* Descriptions::Find(std::string_view name) const {
  const std::uint32_t number = names.Find({name});
  // The result points into this object's rows; an unknown name gives null.
  return number == TextKeys::kNone ? nullptr : Row(number);
}

}  // namespace zolt

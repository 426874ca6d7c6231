// Lookup of table rows by the values of one column, for programs that modify the rows they find; the table
// itself doesn't change. The coordinator stores the requested rows; the other processes look them up for it.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "request/request.h"
#include "runtime/util/numbering.h"
#include "scan/row_reader.h"

namespace zolt {

class KeyedRows {
 public:
  // A key is the stored value of the column. If several rows have the same key, the first one is used.
  KeyedRows(RequestContext& request, const VisibleTable& itsVisible, const ValueLocation& itsKey)
      : ccx(request), visible(itsVisible), key(itsKey), here{key.offset, Numbering(KeyLength())} {}

  // Indexes the rows of this process. Computed columns are only included if requested. Not collective.
  Status Index(bool withComputed);

  // Sends the rows of the concatenated `keys` to the coordinator, whose argument alone matters. Keys without
  // a row get one without values. Collective.
  Status Fetch(std::string keys);

  bool Knows(std::string_view keyValue) const { return rows.contains(keyValue); }
  // Returns the row of a fetched key, which may be modified, and its computed columns. These are recomputed
  // after a modification, with the row treated as a partition of its own.
  Status Find(std::string_view keyValue, char*& row, char*& computed);

 private:
  // Allows lookups without creating a string.
  struct Hash : std::hash<std::string_view> {
    using is_transparent = void;
  };
  // The number of the first row with each key.
  struct FirstRows {
    std::int64_t offset;  // of the key in a row
    Numbering keys;
    std::vector<std::int64_t> numbers{};  // by key number

    void Add(const SelectedRows& some);
    void Merge(const FirstRows& later);
    void Take(const char* keyValue, std::int64_t number);
  };
  // A fetched row, possibly modified, with its computed columns.
  struct Row {
    std::string bytes;
    std::string computed;
    std::string source;    // the row for which `computed` was evaluated
    bool isFixed = false;  // `computed` is never recomputed
  };
  // Computed columns and the program that evaluates them.
  struct Formulas {
    const ComputedColumns* columns;
    std::unique_ptr<RowProgram> program;
  };

  std::size_t KeyLength() const { return static_cast<std::size_t>(key.length); }
  // Appends for each key found here its position in `keys`, the row's number in the whole table, the row and
  // its computed columns.
  Status LookUp(std::string_view keys, std::string& found) const;
  // Stores the rows that all processes have found.
  void Store(std::string_view keys, std::string_view found);
  Row NewRow(std::string_view keyValue) const;
  std::size_t ComputedLength() const { return formulas.empty() ? 0 : formulas.back().columns->RowLength(); }

  RequestContext& ccx;
  const VisibleTable& visible;
  const ValueLocation key;
  RowSource source;
  std::vector<Formulas> formulas;  // of the table, then those of the request
  FirstRows here;                  // of this process
  std::unordered_map<std::string, Row, Hash, std::equal_to<>> rows;  // fetched rows, possibly modified
};

}  // namespace zolt

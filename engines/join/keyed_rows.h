// The rows of a table by the values of one of its columns, as a state that goes on changing: the table itself
// stays as it is. The process that talks to the client has the rows that were asked for; where they come
// from, the others look them up for it.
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
  // A key is the value of the column as rows hold it. Of several rows with the same one the first is meant.
  KeyedRows(RequestContext& request, const Work& itsWork, const ValuePlace& itsKey)
      : ccx(request), work(itsWork), key(itsKey), here{key.offset, Numbering(KeyLength())} {}

  // Finds the keys of the rows that this process holds. Computed columns are left out unless somebody wants
  // them. Not collective.
  Status Index(bool withComputed);

  // Brings the rows of some keys, one key behind the other, to the process that talks to the client; what the
  // others give doesn't matter. Keys that no row has get one without values. Collective.
  Status Fetch(std::string keys);

  bool Knows(std::string_view keyValue) const { return rows.contains(keyValue); }
  // The row of a key that it knows, which may be changed, and its computed columns. Those of a changed row
  // are worked out again, as if it stood alone.
  Status Find(std::string_view keyValue, char*& row, char*& computed);

 private:
  struct Hash : std::hash<std::string_view> {
    using is_transparent = void;
  };
  // The numbers of the first rows that have each key, found in a pass.
  struct FirstRows {
    std::int64_t offset;  // of the key in a row
    Numbering keys;
    std::vector<std::int64_t> numbers{};  // by those of the keys

    void Add(const SelectedRows& some);
    void Merge(const FirstRows& later);
    void Take(const char* keyValue, std::int64_t number);
  };
  struct Row {
    std::string bytes;
    std::string computed;
    std::string source;    // the bytes that these columns belong to
    bool isFixed = false;  // they stay as they are
  };
  struct Formulas {
    const ComputedColumns* columns;
    std::unique_ptr<RowProgram> program;
  };

  std::size_t KeyLength() const { return static_cast<std::size_t>(key.length); }
  Status Look(std::string_view keys, std::string& found) const;
  void Keep(std::string_view keys, std::string_view found);
  Row NewRow(std::string_view keyValue) const;
  std::size_t ComputedLength() const { return formulas.empty() ? 0 : formulas.back().columns->RowLength(); }

  RequestContext& ccx;
  const Work& work;
  const ValuePlace key;
  RowSource source;
  std::vector<Formulas> formulas;  // of the table, then those of the request
  FirstRows here;                  // that this process holds
  std::unordered_map<std::string, Row, Hash, std::equal_to<>> rows;  // that were asked for, as they are now
};

}  // namespace zolt

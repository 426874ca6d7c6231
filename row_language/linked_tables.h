// Hash indexes for lookups in other tables.
#pragma once

#include <deque>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "row_language/row_programs.h"

namespace zolt::programs {

// Hash index with the first row for each combination of values in the key columns. Keys are built with
// operations::AddNumberToKey and AddTextToKey, column by column.
class LinkedIndex {
 public:
  // `hasMissing`: whether the index contains a row without any value in the key columns.
  LinkedIndex(const LinkedTable& table, const std::vector<const LinkedTable::Column*>& keyColumns,
              bool hasMissing);

  // The first row with that key, or null.
  const char* Find(std::string_view key) const {
    const auto found = rows.find(key);
    return found == rows.end() ? nullptr : found->second;
  }

 private:
  struct Hash : std::hash<std::string_view> {
    using is_transparent = void;
  };

  std::unordered_map<std::string, const char*, Hash, std::equal_to<>> rows;
};

// A column that programs look up through an index.
struct LinkedValue {
  std::shared_ptr<const LinkedIndex> index;
  std::int64_t offset;
  std::int32_t length;
  ProgramUnit unit;
};

// The tables in which a program looks up rows, with their indexes.
class LinkedTables {
 public:
  bool matchMissing = true;  // whether keys without any value are equal to each other

  void Attach(LinkedTable table) { tables.push_back(std::move(table)); }

  // Null for unknown names. Names are compared without regard to case.
  const LinkedTable* Find(TextView name) const;
  static const LinkedTable::Column* Find(const LinkedTable& table, TextView name);
  // Whether the program's table can represent all texts of the column.
  static bool IsRepresentable(const LinkedTable& table, const LinkedTable::Column& column);
  // Indexes are shared by lookups with the same key columns.
  std::shared_ptr<const LinkedIndex> IndexOf(const LinkedTable& table,
                                             const std::vector<const LinkedTable::Column*>& keyColumns);

 private:
  std::deque<LinkedTable> tables;
  std::map<std::vector<const LinkedTable::Column*>, std::shared_ptr<const LinkedIndex>> indexes;
};

}  // namespace zolt::programs

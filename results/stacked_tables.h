// Result tables of several kinds in one table of the server: it has the columns of all of them, those of one
// name and type in common, and each row tells the name of its result table.
#pragma once

#include <cstddef>
#include <map>
#include <vector>

#include "host/api/results.h"
#include "tables/columns/row_layout.h"
#include "tables/table.h"

namespace zolt {

class StackedTables {
 public:
  explicit StackedTables(const ServerTable& source)
      : encoding(*source.encoding),
        columns{{U"Table", false, source.name.size()},
                {U"_TableName_", false},
                {U"Descr", false},
                {U"Value", false}} {}

  // Every table that is to be written comes here first.
  void Measure(const QJTable& table);
  // For MergeObjects and ShareObject, where several processes have measured tables.
  void Save(std::vector<std::byte>& bytes) const;
  Status Merge(std::span<const std::byte> bytes);
  void AddColumns(RowLayout& layout);
  // Writes into rows that are missing and blank so far.
  void Write(const QJTable& table, std::byte* rows, std::size_t rowLength);

 private:
  struct Column {
    Text name;
    bool isNumeric;
    std::size_t width = 0;  // of texts; columns without any are left out
    qjVar place{};
  };

  Column& Find(TextView name, bool isNumeric);

  const Transcoder& encoding;
  std::vector<Column> columns;
  std::map<Text, qjVarList> placesOf;  // of the columns of each result table
};

}  // namespace zolt

// Normalized sort keys: byte strings that compare like the rows.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "host/api/formats.h"
#include "host/api/language.h"
#include "row_language/where.h"
#include "scan/row_reader.h"

namespace zolt {

class SortKey {
 public:
  // A column by which rows are sorted.
  struct Criterion {
    ValueLocation value;
    bool isDescending = false;
    std::shared_ptr<const Format> format{};  // rows are ordered by the formatted text; null: by value
    std::size_t width = 0;                   // of the formatted text
  };

  // Texts are ordered by `collator`. Without one they are ordered by bytes, like CompareBytes.
  explicit SortKey(std::vector<Criterion> sortColumns, std::shared_ptr<const Collator> collator = {});

  // Appends the key of a row. Rows with equal keys may be in any order. No key is a prefix of another one.
  // Thread-safe.
  void Write(const char* row, const char* computed, std::string& key) const;

  // Filters out most rows that sort after all keys starting with `last` (8 bytes as an integer), if that is
  // faster than computing their keys. The result refers to `room`.
  SelectedRows DropBehind(std::uint64_t last, const SelectedRows& rows, std::uint16_t* room) const;

  // The maximum length of a key; 0 if unknown.
  std::size_t Length() const { return length; }
  // Total length of the values in a key.
  std::size_t ValueBytes() const { return valueBytes; }

 private:
  void WriteText(std::string_view text, std::string& key) const;

  std::vector<Criterion> columns;
  std::shared_ptr<const Collator> textOrder;
  std::size_t length = 0, valueBytes = 0;
};

}  // namespace zolt

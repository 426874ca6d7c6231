// What rows are ordered by, as bytes. Others call them normalized keys.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "host/api/formats.h"
#include "host/api/language.h"
#include "host/api/where.h"
#include "scan/row_reader.h"

namespace zolt {

class SortKey {
 public:
  struct Criterion {
    ValuePlace value;
    bool isDescending = false;
    std::shared_ptr<const Format> format{};  // rows are ordered by its texts; none: by the values
    std::size_t width = 0;                   // of the texts
  };

  // Texts are ordered by `collator`, which must order them as CompareBytes does where there is none.
  explicit SortKey(std::vector<Criterion> sortColumns, std::shared_ptr<const Collator> collator = {});

  // Adds bytes that are less than those of rows that come later, and the same for rows that may stand in any
  // order. No key is the beginning of another one. From any thread.
  void Write(const char* row, const char* computed, std::string& key) const;

  // Leaves out rows whose keys come behind all that begin with `last`, 8 bytes as a number: most of them,
  // where that takes less time than the keys. `room` is used as long as the others are.
  SelectedRows DropBehind(std::uint64_t last, const SelectedRows& rows, std::uint16_t* room) const;

  // The most that a key takes; 0 when nobody knows.
  std::size_t Length() const { return length; }
  // What the values take that a key is made of.
  std::size_t ValueBytes() const { return valueBytes; }

 private:
  void WriteText(std::string_view text, std::string& key) const;

  std::vector<Criterion> columns;
  std::shared_ptr<const Collator> textOrder;
  std::size_t length = 0, valueBytes = 0;
};

}  // namespace zolt

// The layout of rows that are sent to clients: the values of some columns, each aligned to 8 bytes.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "host/api/formats.h"
#include "row_language/where.h"

namespace zolt {

class RecordLayout {
 public:
  // The position of a value in the record.
  struct Field {
    std::size_t offset;  // after the header
    std::size_t width;
  };

  // The header of each record: optionally its length, without these four bytes.
  enum class Head { None, Length };
  explicit RecordLayout(Head head) : headLength(head == Head::Length ? sizeof(std::int32_t) : 0) {
    start.resize(headLength);
  }

  // Adds a value as stored in its row.
  void Add(const ValueLocation& value);
  // Adds a whole row, followed by its computed values. Nothing can be added after that.
  void AddRow(std::size_t rowLength, std::size_t computedLength);
  // Adds the formatted text of a value.
  void Add(const ValueLocation& value, std::shared_ptr<const Format> format, std::size_t width);

  // Adds constant bytes.
  void Add(std::string_view bytes);
  // Adds a second record for each row.
  void Append(const RecordLayout& next);

  const std::vector<Field>& Fields() const { return fields; }
  std::size_t FieldsLength() const { return start.size() - headLength; }
  std::size_t Length() const { return start.size(); }  // including the header
  RecordLayout HeadAlone() const;

  // Thread-safe.
  void Write(const char* row, const char* computed, char* record) const;

 private:
  // Bytes that are copied from a row into the record.
  struct Copy {
    bool isComputed;
    std::size_t from, to, length;
  };
  // A value that is written as formatted text.
  struct Text {
    ValueLocation value;
    std::shared_ptr<const Format> format;
    std::size_t to, width;
  };

  std::size_t AddField(std::size_t width);

  std::string start;  // a record without values
  std::size_t headLength;
  std::vector<Field> fields;
  std::vector<Copy> copies;  // adjacent values are copied at once
  std::vector<Text> texts;
};

}  // namespace zolt

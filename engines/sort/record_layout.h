// Rows as clients get them: the values of some columns one after the other, each at a multiple of 8 bytes.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "host/api/formats.h"
#include "host/api/where.h"

namespace zolt {

class RecordLayout {
 public:
  struct Field {
    std::size_t offset;  // behind the head
    std::size_t width;
  };

  // What stands in front of every record: perhaps its length, without these four bytes.
  enum class Head { None, Length };
  explicit RecordLayout(Head head) : headLength(head == Head::Length ? sizeof(std::int32_t) : 0) {
    start.resize(headLength);
  }

  // A value as it lies in its row.
  void Add(const ValuePlace& value);
  // A whole row, with its computed values behind it. Nothing can be added then.
  void AddRow(std::size_t rowLength, std::size_t computedLength);
  // Its text in a format.
  void Add(const ValuePlace& value, std::shared_ptr<const Format> format, std::size_t width);

  // The same bytes in each record.
  void Add(std::string_view bytes);
  // Puts another record behind the first one of each row.
  void Append(const RecordLayout& next);

  const std::vector<Field>& Fields() const { return fields; }
  std::size_t FieldsLength() const { return start.size() - headLength; }
  std::size_t Length() const { return start.size(); }  // with the head
  RecordLayout HeadAlone() const;

  // From any thread.
  void Write(const char* row, const char* computed, char* record) const;

 private:
  struct Copy {
    bool isComputed;
    std::size_t from, to, length;
  };
  struct Text {
    ValuePlace value;
    std::shared_ptr<const Format> format;
    std::size_t to, width;
  };

  std::size_t AddField(std::size_t width);

  std::string start;  // a record without values
  std::size_t headLength;
  std::vector<Field> fields;
  std::vector<Copy> copies;  // of values that follow each other in both there is one
  std::vector<Text> texts;
};

}  // namespace zolt

/*
 * Builds a template of one record together with a list of what to fill in, then applies both to a
 * row. The methods that add values reserve zeroed space in `start` and note in `copies` or `texts`
 * what goes there. Write copies the template first and then overwrites the reserved places, so
 * constants, header and padding need no further step.
 */
#include "engines/sort/record_layout.h"

#include <cstring>
#include <span>
#include <utility>

namespace zolt {

std::size_t RecordLayout::AddField(std::size_t width) {
  const std::size_t place = start.size();
  fields.push_back({place - headLength, width});
  // A width of 5 takes 8 bytes, and the 3 added ones are zero.
  start.resize(place + (width + 7) / 8 * 8);
  const auto length = static_cast<std::int32_t>(FieldsLength());
  // Keeps the header current after each field; copies nothing if there is no header.
  std::memcpy(start.data(), &length, headLength);
  return place;
}

RecordLayout RecordLayout::HeadAlone() const {
  RecordLayout head(Head::None);
  // This header holds the length of the fields added so far, so it is final only after the last
  // one.
  head.start = start.substr(0, headLength);
  head.headLength = headLength;
  return head;
}

void RecordLayout::Add(const ValueLocation& value) {
  const auto from = static_cast<std::size_t>(value.offset), length = static_cast<std::size_t>(value.length);
  const std::size_t to = AddField(length);
  if (!copies.empty()) {
    Copy& last = copies.back();
    // Padding prevents joining: after 5 bytes at place 0 the next value goes to 8, not 5.
    const bool follows =
        last.isComputed == value.isComputed && last.from + last.length == from && last.to + last.length == to;
    if (follows) return static_cast<void>(last.length += length);
  }
  copies.push_back({value.isComputed, from, to, length});
}

void RecordLayout::Add(std::string_view bytes) {
  const std::size_t to = AddField(bytes.size());
  bytes.copy(start.data() + to, bytes.size());
}

void RecordLayout::Append(const RecordLayout& next) {
  // The second record brings its own header. Its places move by the length so far, while `fields`
  // and the first header stay unchanged.
  const std::size_t begin = start.size();
  start += next.start;
  for (Copy copy : next.copies) {
    copy.to += begin;
    copies.push_back(copy);
  }
  for (Text text : next.texts) {
    text.to += begin;
    texts.push_back(std::move(text));
  }
}

void RecordLayout::AddRow(std::size_t rowLength, std::size_t computedLength) {
  // Bypasses AddField, so there is no padding, no entry in `fields` and no update of the header.
  copies.push_back({false, 0, start.size(), rowLength});
  if (computedLength > 0) copies.push_back({true, 0, start.size() + rowLength, computedLength});
  start.resize(start.size() + rowLength + computedLength);
}

void RecordLayout::Add(const ValueLocation& value, std::shared_ptr<const Format> format, std::size_t width) {
  texts.push_back({value, std::move(format), AddField(width), width});
}

void RecordLayout::Write(const char* row, const char* computed, char* record) const {
  std::memcpy(record, start.data(), start.size());
  for (const Copy& copy : copies) {
    std::memcpy(record + copy.to, (copy.isComputed ? computed : row) + copy.from, copy.length);
  }
  for (const auto& [value, format, to, width] : texts) {
    const char* const from = (value.isComputed ? computed : row) + value.offset;
    const std::span field(record + to, width);
    if (value.isText) {
      format->Write(std::string_view(from, static_cast<std::size_t>(value.length)), field);
    } else {
      double number;
      std::memcpy(&number, from, sizeof number);
      format->Write(number, field);
    }
  }
}

}  // namespace zolt

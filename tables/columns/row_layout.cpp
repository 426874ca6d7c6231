#include "tables/columns/row_layout.h"

#include <algorithm>
#include <utility>

namespace zolt {
namespace {

constexpr std::size_t kAlignment = 8;

qjVar CharacterColumn(TextView name, std::int64_t width) {
  qjVar var;
  var.type = qjVar::kCharacter;
  var.name = name;
  var.length = width;
  var.format = U"$";
  var.formatWidth = width;
  var.formatW = static_cast<std::int32_t>(width);
  return var;
}

}  // namespace

const qjVar& RowLayout::Add(qjVar var) {
  var.name.resize(std::min(var.name.size(), kLongestName));
  var.offset = static_cast<std::int32_t>(length);
  var.tag = static_cast<std::int32_t>(columns->size()) + 1;
  length += (static_cast<std::size_t>(var.length) + kAlignment - 1) / kAlignment * kAlignment;
  return columns->AddVar(std::move(var));
}

const qjVar& RowLayout::AddNumVar(TextView name) {
  qjVar var;
  var.name = name;
  var.format = U"BEST";
  return Add(std::move(var));
}

const qjVar& RowLayout::AddChrVar(TextView name, std::int64_t width) {
  return Add(CharacterColumn(name, width));
}

const qjVar& RowLayout::AddRawVar(const qjVar& source, const FormatRecord& format) {
  qjVar var = source;
  if (!format.name.empty()) {
    var.format = format.name;
    var.formatWidth = format.width;
    var.formatW = format.w;
    var.formatD = format.d;
  }
  return Add(std::move(var));
}

const qjVar& RowLayout::AddFormattedVar(const qjVar& source, const FormatRecord& format) {
  constexpr TextView kSuffix = U"_f";
  const Text name = source.name.substr(0, kLongestName - kSuffix.size()).append(kSuffix);
  return Add(CharacterColumn(name, format.name.empty() ? source.formatWidth : format.width));
}

}  // namespace zolt

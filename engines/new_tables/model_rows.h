// Saves models as tables, which later requests load and people can read. A single description of a row, such
// as a node of a tree, serves for both directions:
//
//   struct Node {
//     std::int32_t number = 0;
//     Text name{};
//     std::vector<double> weights{};
//
//     void Describe(ModelRow& row) {
//       row.Value(U"_NodeID_", number);
//       row.Value(U"_VarName_", name);
//       row.List(U"_Weight", weights);  // _Weight0_, _Weight1_ and so on
//     }
//   };
//
//   const auto describe = [&](std::size_t i, ModelRow& row) {
//     nodes[i].Describe(row);
//     row.Finish();
//   };
//   SaveModel(ccx, nodes.size(), describe, U"y", Rows::Plain, made);
//   LoadModel(ccx, visible, [&](ModelRow& row) { nodes.emplace_back().Describe(row); });
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <limits>
#include <span>
#include <string>
#include <type_traits>
#include <vector>

#include "host/api/interruption.h"
#include "host/api/missing.h"
#include "request/temporary.h"
#include "row_language/where.h"
#include "tables/columns/row_layout.h"

namespace zolt {

class ModelBlocks;

// Visits the descriptions of all rows: to measure columns, to write rows, or to read them. All rows must
// describe the same columns in the same order. Values are numbers, texts (Text) or bytes (std::string).
class ModelRow {
 public:
  static constexpr std::size_t kAll = std::numeric_limits<std::size_t>::max();

  template <typename Type>
  void Value(TextView name, Type& value) {
    Handle(Next(name, kIsText<Type>, false), 0, value);
  }
  // Integers must be at least 0, unless another minimum is given; the largest 32-bit number is refused.
  void Value(TextView name, std::int32_t& value, std::int32_t least) {
    Handle(Next(name, false, false), 0, value, least);
  }
  // Stored in numbered columns, as many as the longest list needs. Shorter lists are padded with missing
  // values, blanks or, for integers, -1. So `count` must be stored separately, or all columns are read.
  template <typename Type>
  void List(TextView name, std::vector<Type>& values, std::size_t count = kAll) {
    Column& column = Next(name, kIsText<Type>, true);
    if (IsRead()) Resize(column, count, values);
    for (std::size_t i = 0; i < values.size(); ++i) Handle(column, i, values[i]);
    Fill(column, values.size(), std::is_same_v<Type, std::int32_t> ? -1 : kMissing);
  }
  // The length of lists: writes `count`, or returns the number that is read.
  std::size_t Count(TextView name, std::size_t count) {
    auto number = static_cast<std::int32_t>(count);
    Value(name, number);
    return static_cast<std::size_t>(number);
  }
  // Ends a row that is measured or written.
  void Finish();
  // Marks rows as invalid when they are read.
  void Check(bool isPossible) { isWhole &= isPossible || !IsRead(); }
  // Information for people only, which older tables may lack.
  template <typename Type>
  void Note(TextView name, Type value) {
    if (!IsRead()) Value(name, value);
  }

  bool IsRead() const { return table != nullptr; }
  // Bytes are read in the encoding of their table. Recode converts them to that of the request's table, and
  // pads them to the maximum length of such texts.
  void Recode(std::string& text) const;
  std::size_t Recoded(std::size_t length) const { return wanted.RoomFor(length, encoding); }

 private:
  friend class ModelWriter;
  friend class ModelReader;

  template <typename Type>
  static constexpr bool kIsText = std::is_same_v<Type, Text> || std::is_same_v<Type, std::string>;

  struct Column {
    Text name;
    bool isText, isNumbered;
    std::size_t count = 0, width = 1;     // as measured
    std::vector<ValueLocation> places{};  // in the rows that are read
  };

  ModelRow(const Transcoder& itsEncoding, const Transcoder& ofRequest, const VisibleTable* itsTable)
      : encoding(itsEncoding), wanted(ofRequest), table(itsTable) {}

  Column& Next(TextView name, bool isText, bool isNumbered);
  void Merge(const ModelRow& other);
  void Save(std::vector<std::byte>& message) const;  // the measures
  bool Load(std::span<const std::byte> message);
  void Find(Column& column) const;
  const char* PlaceOf(const Column& column, std::size_t i);

  void Handle(Column& column, std::size_t i, double& number);
  void Handle(Column& column, std::size_t i, std::int32_t& number, std::int32_t least = 0);
  void Handle(Column& column, std::size_t i, std::string& bytes);
  void Handle(Column& column, std::size_t i, Text& text);
  void Fill(const Column& column, std::size_t from, double number);

  template <typename Type>
  void Resize(const Column& column, std::size_t count, std::vector<Type>& values) {
    if (count == kAll) count = column.places.size();
    isWhole &= count <= column.places.size();
    values.resize(isWhole ? count : 0);
  }

  const Transcoder& encoding;
  const Transcoder& wanted;
  const VisibleTable* const table;  // the table that is read, as far as the request may see it
  std::vector<Column> columns;
  std::size_t next = 0;
  std::size_t rows = 0;           // as measured
  ModelBlocks* blocks = nullptr;  // set once all rows are measured
  const char* bytes = nullptr;    // of the row that is read
  bool isWhole = true;            // whether all values of the row were found and valid
  Effort effort;
};

// Columns of the request's table: the one that a model predicts, and those that it reads for that.
struct ModelColumns {
  Text result;
  std::vector<Text> inputs;
};

// Each process stores those of the `count` parts of a model, such as trees, that ItemsOfProcess returns.
// `describe` describes the rows of such a part, and is called by several threads. If the result has dates, a
// last column `_Answer_` with its format and the constant 0 is added, since tables for prediction may lack
// the column. For our client, such columns follow for inputs with dates, too: `_Input0_` and so on, with the
// name of the input as their label. Collective.
Status SaveModel(RequestContext& ccx, std::size_t count,
                 const std::function<void(std::size_t part, ModelRow& row)>& describe,
                 const ModelColumns& columns, Rows rows, TemporaryTable& newTable);
// All processes get all rows in their order, a few blocks at a time. Fails like RefuseModel if the table
// isn't a model. Collective.
Status LoadModel(RequestContext& ccx, const VisibleTable& visible,
                 const std::function<void(ModelRow& row)>& describe);

// Each process only gets its own rows, in any order, by several threads at once. They should keep less than a
// quarter KiB of each. Otherwise like LoadModel.
Status ScanModel(RequestContext& ccx, const VisibleTable& visible,
                 const std::function<void(PoolThread& thread, ModelRow& row)>& describe);

// Fails with ZOLT_E_MODEL_TOO_LARGE if reading or writing the rows of a model would take minutes.
Status CheckModelSize(double count, std::size_t rowLength, Rows rows);

// Fails with ZOLT_E_MODEL_TABLE_LAYOUT, with a message in the journal.
Status RefuseModel(RequestContext& ccx, const VisibleTable& visible);

}  // namespace zolt

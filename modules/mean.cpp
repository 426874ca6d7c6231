// Example of a module: adds a column that tells whether a value is above the mean of its partition.
//
//   zolt copy sales --by region --into parts
//   zolt external parts mean.so region price --options price --into compared
//
// The new table has the columns of the command and `above`, which is 1 or 0, or missing if the value is
// missing.
#include <cmath>
#include <cstring>
#include <string_view>
#include <vector>

#include "modules/zolt_module.h"

namespace {

// Index of the column that --options names, or -1 if it isn't a numeric input column.
int32_t FindValue(const ExtCtx& ctx) {
  const std::u32string_view wanted(ctx.argumentText, static_cast<std::size_t>(ctx.argumentLength));
  for (int32_t i = 0; i < ctx.variableCount; ++i) {
    const ExtColumn& column = *ctx.variables[i];
    const std::u32string_view name(column.name, static_cast<std::size_t>(column.nameLength));
    if (column.type == 1 && name == wanted) return i;
  }
  return -1;
}

double MeanOf(ExtThreadCtx* thread, ExtRowIterator* rows, int32_t value, int32_t* status) {
  double sum = 0, count = 0;
  ExtRow* row = nullptr;
  while ((row = thread->GetNextRow(rows, row, status))) {
    const double x = thread->GetNumericValue(row, value);
    if (std::isnan(x)) continue;
    sum += x;
    ++count;
  }
  return sum / count;
}

// Copies the rows and adds the column `above`.
int32_t Compare(ExtThreadCtx* thread, ExtRowIterator* rows, int32_t value, double mean) {
  const ExtCtx& ctx = *thread->extCtx;
  std::vector<char> made(static_cast<std::size_t>(ctx.outputRecordLength));
  int32_t status = 0;
  ExtRow* row = nullptr;
  while ((row = thread->GetNextRow(rows, row, &status))) {
    for (int32_t i = 0; i < ctx.variableCount; ++i) {
      const ExtColumn& column = ctx.declaredColumns[i];
      std::memcpy(&made[static_cast<std::size_t>(column.offset)], thread->GetCharacterValue(row, i),
                  static_cast<std::size_t>(column.length));
    }
    const double x = thread->GetNumericValue(row, value), above = std::isnan(x) ? x : x > mean;
    std::memcpy(&made[made.size() - sizeof above], &above, sizeof above);
    if ((status = thread->AddBufToFile(thread, made.data(), ctx.outputRecordLength))) return status;
  }
  return status;
}

}  // namespace

extern "C" int32_t init(ExtCtx* ctx, void*) {
  constexpr std::u32string_view kAdvice = U"Name a numeric column with --options.", kAbove = U"above";
  if (FindValue(*ctx) < 0) return ctx->LogErrorMessage(ctx, kAdvice.data(), kAdvice.size());

  auto* const columns = new ExtColumn[static_cast<std::size_t>(ctx->variableCount) + 1]();
  int32_t offset = 0;
  for (int32_t i = 0; i < ctx->variableCount; ++i) {
    columns[i] = *ctx->variables[i];
    columns[i].offset = offset;
    offset += static_cast<int32_t>((columns[i].length + 7) / 8 * 8);
  }
  ExtColumn& above = columns[ctx->variableCount];
  above.type = 1;
  above.name = kAbove.data();
  above.nameLength = kAbove.size();
  above.length = sizeof(double);
  above.offset = offset;

  ctx->declaredColumns = columns;
  ctx->declaredCount = ctx->variableCount + 1;
  ctx->outputRecordLength = offset + static_cast<int32_t>(sizeof(double));
  return 0;
}

extern "C" int32_t run(ExtThreadCtx* thread) {
  const int32_t value = FindValue(*thread->extCtx);
  int32_t status = 0;
  ExtPartitionIterator* const partitions = thread->GetPartitionIterator(thread, nullptr, &status);
  if (!partitions) return status;
  ExtPartition* partition = nullptr;
  ExtRowIterator* rows = nullptr;
  while ((partition = thread->GetNextPartition(partitions, partition, &status))) {
    if (!(rows = thread->GetRowIterator(partition, rows, &status))) return status;
    const double mean = MeanOf(thread, rows, value, &status);
    if (status) return status;
    if ((status = thread->Seek(rows, 0))) return status;
    if ((status = Compare(thread, rows, value, mean))) return status;
  }
  return status;
}

extern "C" int32_t term(ExtCtx* ctx) {
  delete[] ctx->declaredColumns;
  return 0;
}

// A module for tests that returns its version and the options of the first request that it has seen, which it
// stores in per-process and per-thread variables.
#include <cstddef>
#include <string>
#include <string_view>

#include "modules/zolt_module.h"

using Options = std::u32string;
// One of several places where modules store their state: a static variable of a class.
struct Request {
  inline static Options options;
};
inline Options& OptionsOfFunction() {
  static Options options;
  return options;
}
thread_local Options optionsOfThread;

namespace {

void Remember(const ExtCtx& ctx, Options& options) {
  if (options.empty()) options.assign(ctx.argumentText, static_cast<std::size_t>(ctx.argumentLength));
}

constexpr std::u32string_view kNames[] = {U"version", U"ofClass", U"ofFunction", U"ofThread"};
constexpr int32_t kColumns = 4;
ExtColumn columns[kColumns];

}  // namespace

extern "C" int32_t init(ExtCtx* ctx, void*) {
  for (int32_t i = 0; i < kColumns; ++i) {
    columns[i].type = 1;
    columns[i].name = kNames[i].data();
    columns[i].nameLength = static_cast<int64_t>(kNames[i].size());
    columns[i].length = sizeof(double);
    columns[i].offset = i * static_cast<int32_t>(sizeof(double));
  }
  ctx->declaredColumns = columns;
  ctx->declaredCount = kColumns;
  ctx->outputRecordLength = kColumns * static_cast<int32_t>(sizeof(double));
  Remember(*ctx, Request::options);
  Remember(*ctx, OptionsOfFunction());
  return 0;
}

// Writes a row for each one that it reads.
extern "C" int32_t run(ExtThreadCtx* thread) {
  Remember(*thread->extCtx, optionsOfThread);
  const double made[kColumns] = {VERSION, static_cast<double>(Request::options.size()),
                                 static_cast<double>(OptionsOfFunction().size()),
                                 static_cast<double>(optionsOfThread.size())};
  int32_t status = 0;
  ExtRowIterator* const rows = thread->GetRawRowIterator(thread, nullptr, &status);
  for (ExtRow* row = nullptr; rows && (row = thread->GetNextRow(rows, row, &status));) {
    if ((status = thread->AddBufToFile(thread, made, sizeof made))) break;
  }
  return status;
}

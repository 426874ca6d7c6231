// A module for tests. The first word of its options selects what it does; without options it copies its rows.
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <cstring>
#include <numeric>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "modules/zolt_module.h"

namespace {

constexpr std::u32string_view kFormat = U"format ";  // followed by the format's name

// The view points into the context's own text, which isn't terminated by its length, so the length
// is passed along.
std::u32string_view Word(const ExtCtx& ctx) {
  return {ctx.argumentText, static_cast<std::size_t>(ctx.argumentLength)};
}

template <typename Number>
int32_t Size(Number bytes) {
  return static_cast<int32_t>(bytes);
}

// The text is used as a format, as the word "say" shows in `run`, so it must not contain percent
// signs. Its length counts characters, not bytes.
int32_t Say(ExtCtx* ctx, std::u32string_view text) {
  return ctx->LogErrorMessage(ctx, text.data(), static_cast<int64_t>(text.size()));
}

// Places the columns one behind the other and makes them the module's declaration. The array
// belongs to the context from here on, and `term` deletes it.
void Declare(ExtCtx* ctx, const std::vector<ExtColumn>& columns) {
  auto* const declared = new ExtColumn[columns.size()];
  int32_t offset = 0;
  for (std::size_t i = 0; i < columns.size(); ++i) {
    declared[i] = columns[i];
    declared[i].offset = offset;
    // Lengths are rounded up to a multiple of 8 so that numbers stay aligned: 12 becomes (12 + 7)
    // / 8 * 8 = 16, and 4 becomes 8.
    offset += Size((columns[i].length + 7) / 8 * 8);
  }
  ctx->declaredColumns = declared;
  ctx->declaredCount = Size(columns.size());
  ctx->outputRecordLength = offset;
}

// The column keeps a pointer to the name's characters, so the name must outlive the declaration.
// The callers pass literals.
ExtColumn Column(int32_t type, std::u32string_view name, int64_t length = 8) {
  ExtColumn column{};
  column.type = type;
  column.name = name.data();
  column.nameLength = static_cast<int64_t>(name.size());
  column.length = length;
  return column;
}

int32_t AddNumber(ExtThreadCtx* thread, double number) {
  return thread->AddBufToFile(thread, &number, sizeof number);
}

// Calls `use` for the rows of this thread until it returns a nonzero status, which then becomes
// the result. Without an iterator, the status that the server set is returned.
template <typename Use>
int32_t ForEachRow(ExtThreadCtx* thread, Use use) {
  int32_t status = 0;
  ExtRowIterator* const rows = thread->GetRawRowIterator(thread, nullptr, &status);
  if (!rows) return status;
  ExtRow* row = nullptr;
  // The previous row is passed in to get the next one, starting with null. Null comes back at the
  // end as well as after a failure; the status tells them apart.
  while ((row = thread->GetNextRow(rows, row, &status))) {
    if ((status = use(row))) return status;
  }
  thread->ReleaseRowIterator(rows);
  return status;
}

int32_t Copy(ExtThreadCtx* thread) {
  const ExtCtx& ctx = *thread->extCtx;
  // Starts as zeros, so that the padding behind columns whose length isn't a multiple of 8 has
  // defined contents. The buffer is reused for each row.
  std::vector<char> made(static_cast<std::size_t>(ctx.outputRecordLength));
  return ForEachRow(thread, [&](const ExtRow* row) {
    for (int32_t i = 0; i < ctx.variableCount; ++i) {
      // The declared columns are copies of the variables in the same order, so one index serves
      // both, but their offsets are those of the output row.
      const ExtColumn& column = ctx.declaredColumns[i];
      std::memcpy(&made[static_cast<std::size_t>(column.offset)], thread->GetCharacterValue(row, i),
                  static_cast<std::size_t>(column.length));
    }
    return thread->AddBufToFile(thread, made.data(), ctx.outputRecordLength);
  });
}

// Returns the sum of all values that a thread reads, if there are any.
template <typename Read>
int32_t Sum(ExtThreadCtx* thread, Read read) {
  const int32_t count = thread->extCtx->variableCount;
  constexpr std::size_t kTurns = 4;  // independent sums, so that additions don't wait for each other
  // One block of sums per turn, with a sum for each variable. With 3 variables there are 12 sums,
  // and the sixth row, turn 5, uses block 5 % 4 = 1, which is sums 3 to 5.
  std::vector<double> sums(kTurns * static_cast<std::size_t>(count));
  double* const first = sums.data();
  std::size_t turn = 0;
  const int32_t status = ForEachRow(thread, [&](const ExtRow* row) {
    double* const sum = first + turn++ % kTurns * static_cast<std::size_t>(count);
    for (int32_t i = 0; i < count; ++i) sum[i] += read(row, i);
    return 0;
  });
  const double total = std::accumulate(sums.begin(), sums.end(), 0.0);
  // A thread whose total is 0, for example because it got no rows, writes nothing. Readers of the
  // output must therefore add up its rows instead of expecting one per thread.
  return status || total == 0 ? status : AddNumber(thread, total);
}

// Like Sum, but without a call for each value.
int32_t SumInPlace(ExtThreadCtx* thread) {
  const ExtCtx& ctx = *thread->extCtx;
  std::vector<int64_t> offsets;
  for (int32_t i = 0; i < ctx.variableCount; ++i) offsets.push_back(ctx.variables[i]->offset);
  // The lambda holds a plain pointer into `offsets`, which stays valid because Sum returns before
  // the vector is destroyed.
  return Sum(thread, [places = offsets.data()](const ExtRow* row, int32_t variable) {
    const int64_t offset = places[variable];
    double value;
    // Negative offsets stand for computed columns, counted from -1: offset -1 is the first 8 bytes
    // at computedPointer, and -2 gives -8 * (-2 + 1) = 8, the second.
    std::memcpy(&value, offset >= 0 ? row->rowPointer + offset : row->computedPointer - 8 * (offset + 1),
                sizeof value);
    return value;
  });
}

// Writes the first variable as formatted text of 12 bytes.
int32_t Format(ExtThreadCtx* thread, std::u32string_view name) {
  ExtFormat* format;
  int32_t status = thread->LoadFormat(thread, name.data(), static_cast<int64_t>(name.size()), &format);
  if (status) return status;
  const ExtColumn* const column = thread->extCtx->variables[0];
  status = thread->CheckFormatCompat(thread, column, name.data(), static_cast<int64_t>(name.size()), format);
  if (status) return status;
  return ForEachRow(thread, [&](const ExtRow* row) {
    // The record is 16 bytes long because Declare rounds the 12 bytes of "shown" up. The format
    // may fill 12 of them, and the rest stay zero.
    char made[16] = {};
    // The last argument is the value to use if the variable is missing.
    const double value = thread->GetSafeNumericValue(row, 0, -1);
    // The pointers refer to locals of this call, so they are set again for each row.
    format->input = &value;
    format->inputLength = sizeof value;
    format->output = made;
    format->capacity = 12;
    const int32_t applied = format->ApplyFormat(format, 0);
    return applied ? applied : thread->AddBufToFile(thread, made, sizeof made);
  });
}

// Returns the number of rows in all requests so far, using the module's persistent state.
int32_t Count(ExtThreadCtx* thread) {
  // The counter is the pointer's own value: it is never dereferenced, just increased by 1 per row
  // and converted to a number. The new value is set before the release, so that two threads don't
  // both count from the same value.
  ExtCtx* const ctx = thread->extCtx;
  return ForEachRow(thread, [&](const ExtRow*) {
    void* value;
    if (!ctx->GetInternalMagic(ctx, &value, 1)) return 1;
    value = static_cast<char*>(value) + 1;
    ctx->SetInternalMagic(ctx, value);
    ctx->ReleaseInternalMagic(ctx);
    return AddNumber(thread, static_cast<double>(reinterpret_cast<intptr_t>(value)));
  });
}

int32_t Crash() {
#ifdef __SANITIZE_ADDRESS__  // its report would take longer than the test
  for (const int fault : {SIGILL, SIGSEGV}) signal(fault, SIG_DFL);
#endif
  // Without volatile the compiler could drop the write to null or assume that it isn't reached.
  volatile int* volatile nowhere = nullptr;
  *nowhere = 1;
  return 0;
}

[[noreturn]] void Hang() {
  for (;;) sleep(1);
}

}  // namespace

extern "C" int32_t init(ExtCtx* ctx, void*) {
  const std::u32string_view word = Word(*ctx);
  if (word.empty()) {
    std::vector<ExtColumn> columns;
    // Declares the variables themselves as output columns, which Copy relies on. Declare gives
    // them new offsets.
    for (int32_t i = 0; i < ctx->variableCount; ++i) columns.push_back(*ctx->variables[i]);
    return Declare(ctx, columns), 0;
  }
  if (word.starts_with(kFormat)) return Declare(ctx, {Column(0, U"shown", 12)}), 0;
  if (word == U"init") return Say(ctx, U"There is nothing to begin with.");
  if (word == U"init code") return -1;
  if (word == U"status") {
    // The constant doesn't fit into a positive int32_t. The cast keeps its bits, which makes it
    // negative.
    constexpr auto kNotPartitioned = static_cast<int32_t>(0x84BFC861);
    return ctx->LogStatusMessage(ctx, kNotPartitioned, 3, U"ABC");
  }
  // The words below start from this declaration of one number and then replace or damage it. Words
  // that aren't known here keep it, so that `run` can handle them.
  Declare(ctx, {Column(1, U"number", word == U"short numbers" ? 4 : 8)});
  // The first process keeps "number", so the processes of a grid disagree about their columns.
  if (word == U"other columns" && ctx->rank > 0) Declare(ctx, {Column(1, U"another")});
  if (word == U"no name") Declare(ctx, {Column(1, U" ")});
  // The length is given because a view made from the literal alone would end at the zero
  // character.
  if (word == U"two names") Declare(ctx, {Column(1, {U"a\0b", 3})});
  // The name claims 2^40 characters but has 6. The cast is needed because the context holds the
  // columns as const.
  if (word == U"endless name") const_cast<ExtColumn*>(ctx->declaredColumns)->nameLength = int64_t{1} << 40;
  // One byte less than the declared number needs.
  if (word == U"past the row") ctx->outputRecordLength = 7;
  return 0;
}

extern "C" int32_t run(ExtThreadCtx* thread) {
  ExtCtx* const ctx = thread->extCtx;
  const std::u32string_view word = Word(*ctx);
  if (word.empty()) return Copy(thread);
  if (word.starts_with(kFormat)) return Format(thread, word.substr(kFormat.size()));
  if (word == U"count") return Count(thread);
  // GetNumericValue is a function pointer, so it can be passed as it is and is then called once
  // per value.
  if (word == U"sum") return Sum(thread, thread->GetNumericValue);
  if (word == U"sum in place") return SumInPlace(thread);
  if (word == U"code") return 1;
  if (word == U"crash") return Crash();
  // Ends the process at once, without destructors or an answer to the server.
  if (word == U"exit") _exit(3);
  if (word == U"hang") Hang();
  // Ignores the status.
  if (word == U"part of a row") (void)thread->AddBufToFile(thread, "abc", 3);
  if (word == U"less than nothing") (void)thread->AddBufToFile(thread, "", -8);
  if (word == U"no rows") (void)thread->AddBufToFile(thread, nullptr, 8);
  if (word == U"endless rows") (void)thread->AddBufToFile(thread, "", int64_t{1} << 40);
  if (word == U"no end") {
    // Adds rows until the server returns a status, for instance after a time or memory limit.
    // There is no other way out.
    for (int32_t rows = 1, status;; ++rows) {
      if ((status = AddNumber(thread, 1))) return status;
      if (rows % 1000 == 0) usleep(1000);  // yields to requests that end
    }
  }
  if (word == U"partitions") {
    // The status is dropped and 0 returned, so the failure reaches the client only if the server
    // has remembered it.
    int32_t status = 0;
    (void)thread->GetPartitionIterator(thread, nullptr, &status);
    return 0;
  }
  if (word == U"seek") {
    return ForEachRow(thread, [&](const ExtRow* row) {
      // Seek returns nonzero on success. The value is read after it, so the row must still be
      // usable then.
      return thread->Seek(row->iterator, 5) ? AddNumber(thread, thread->GetNumericValue(row, 0)) : 1;
    });
  }
  if (word == U"say") {
    return ForEachRow(thread, [&](const ExtRow* row) {
      // The arguments follow the format: a length and a text for the table, the last variable as
      // an integer, and 12.5. For table "T" with a last value of 3 the message begins "T has 3
      // rows".
      constexpr std::u32string_view kText = U"%.*s has %d rows too many, which is %.1f%%.";
      return ctx->LogErrorMessage(ctx, kText.data(), kText.size(), Size(ctx->tableNameLength), ctx->tableName,
                                  Size(thread->GetNumericValue(row, ctx->variableCount - 1)), 12.5);
    });
  }
  return 0;
}

extern "C" int32_t term(ExtCtx* ctx) {
  int32_t status = 0;
  // Only the first process does this, so a grid adds one row in total. The join makes sure that
  // the status is set before it is returned.
  if (Word(*ctx) == U"at last" && ctx->rank == 0) {
    // From a thread that the server doesn't know.
    std::thread([&] {
      const double number = 7;
      status = ctx->AddBufToFile2(ctx, &number, sizeof number);
    }).join();
  }
  // Even if the columns declared by `init` were refused.
  if (Word(*ctx) == U"on the root" || Word(*ctx) == U"short numbers" || Word(*ctx) == U"other columns") {
    const double number = 7;
    status = ctx->AddBufToFile2(ctx, &number, sizeof number);
  }
  delete[] ctx->declaredColumns;
  return status;
}

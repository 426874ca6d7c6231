/* What a module and the server that runs it know of each other; modules/README.md shows how to write one.
 *
 * A module has the entries `init`, `run` and, if it likes, `term`, with the types at the end of this file.
 * All functions that return an int32_t status return 0 when all is well. Texts have 32-bit characters and
 * lengths beside them; what stands in rows has the encoding of the table. */
#ifndef ZOLT_MODULE_H
#define ZOLT_MODULE_H

#include <stdint.h>
#ifdef __cplusplus
extern "C" {
#else
#include <uchar.h>
#endif

/* A column: of the rows that the module reads, or of the new table. What isn't named stays 0. */
typedef struct ExtColumn {
  int32_t type; /* 1: numbers, 0: texts */
  int32_t reserved1[5];
  const char32_t* name;
  int64_t nameLength;
  const char32_t* format; /* such as DATE; a column needs none */
  int64_t formatLength;
  int64_t reserved2;
  int64_t length; /* bytes of a value: 8 for numbers, which are doubles */
  int64_t formatWidth;
  int32_t formatW, formatD; /* width and decimals of the format */
  int64_t reserved3[7];
  int32_t offset; /* of the value in a row, a multiple of 8; negative in a row that is read: see ExtRow */
  int32_t reserved4[27];
} ExtColumn;

/* They belong to one thread, and whoever gets one gives it back with its Release function or at the end of
 * `run`. Functions that give one take an older one of the same kind in its place, or null. When there is
 * nothing more to give they return null with the status 0, and the older one is gone. */
typedef struct ExtPartitionIterator ExtPartitionIterator;
typedef struct ExtPartition ExtPartition;
typedef struct ExtRowIterator ExtRowIterator;
typedef struct ExtRowLocation ExtRowLocation;

struct ExtThreadCtx;

/* Good until its iterator gives the next one. A column with an offset from 0 on has its value so far behind
 * `rowPointer`; that of offset -1 is the first of the 8-byte values at `computedPointer`, and so on. */
typedef struct ExtRow {
  struct ExtThreadCtx* threadCtx;
  ExtRowIterator* iterator;
  const char* rowPointer;
  const char* computedPointer;
} ExtRow;

/* A display format. Fill in the first fields and call ApplyFormat(format, 0). */
typedef struct ExtFormat {
  int32_t width; /* of the output */
  int32_t decimals;
  const void* input;   /* a double, or 32-bit characters */
  int32_t inputLength; /* 8, or the number of characters */
  char* output;        /* in the encoding of the table */
  int32_t capacity;
  int32_t outputLength; /* is filled in */
  int32_t reserved1[41];
  int32_t kind;       /* 1: of numbers, 2: of texts */
  int32_t outputKind; /* 1: bytes */
  int32_t (*ApplyFormat)(struct ExtFormat* format, int32_t zero);
} ExtFormat;

/* The request, in each process that works for it. */
typedef struct ExtCtx {
  int32_t interfaceVersion; /* 9 */
  void* pool;               /* here and below: objects of the host, for modules that are built with it */
  void* reserved;
  int32_t argumentLength;
  const char32_t* argumentText; /* what the client wants */
  void* outputColumns;
  int32_t variableCount;
  const ExtColumn* const* variables; /* those that the client has named, or all */
  int32_t processRole; /* 0 in the server; beside it 1, or 3 for the root of a grid and 2 for others */
  int32_t workerCount; /* processes that have rows; 0 without a grid */
  int32_t rank;        /* of this one; the last one is the root, which has no rows */

  /* `init` declares the new table here, the same in all processes. The memory stays until `term` has ended.
   */
  const ExtColumn* declaredColumns;
  int32_t declaredCount;
  int32_t outputRecordLength; /* bytes */

  /* Adds whole rows to the new table, after `init`. From any thread, but not on the root of a grid. */
  int32_t (*AddBufToFile2)(struct ExtCtx* ctx, const void* rows, int64_t bytes);
  /* Tells the client what is wrong, and the request fails. Only the first call counts. The text may have the
   * places of printf; %s takes 32-bit characters that end with a 0. */
  int32_t (*LogErrorMessage)(struct ExtCtx* ctx, const char32_t* text, int64_t length, ...);
  /* The same with a status of the server, and a length and a text for each place that its message has. */
  int32_t (*LogStatusMessage)(struct ExtCtx* ctx, int32_t status, ...);
  void* (*GetNLSPipeline)(struct ExtCtx* ctx, int32_t kind);
  void* (*GetLocale)(struct ExtCtx* ctx);
  /* A value that lasts from request to request: 0 at first. Who gets it keeps others from it until he
   * releases it or his request ends. Get returns 0 when somebody else has it and `wait` is 0. Modules are
   * unloaded between requests, so it can't lead to their functions. */
  int32_t (*GetInternalMagic)(struct ExtCtx* ctx, void** value, int32_t wait);
  void (*SetInternalMagic)(struct ExtCtx* ctx, void* value);
  void (*ReleaseInternalMagic)(struct ExtCtx* ctx);

  const char32_t* tableName;
  int64_t tableNameLength;
  void* requestContext;
} ExtCtx;

/* One of the threads that share the rows. */
typedef struct ExtThreadCtx {
  ExtCtx* extCtx;
  void* pool;
  uint64_t flags; /* 1: the table is partitioned; 2: threads stay on their processors */

  /* Adds whole rows to the new table. One at a time is fine. */
  int32_t (*AddBufToFile)(struct ExtThreadCtx* thread, const void* rows, int64_t bytes);
  int32_t (*LoadFormat)(struct ExtThreadCtx* thread, const char32_t* name, int64_t length,
                        ExtFormat** format);

  /* Partitions, for tables that have some: each is a thread's as a whole. */
  ExtPartitionIterator* (*GetPartitionIterator)(struct ExtThreadCtx* thread, ExtPartitionIterator* older,
                                                int32_t* status);
  /* All rows of the thread. */
  ExtRowIterator* (*GetRawRowIterator)(struct ExtThreadCtx* thread, ExtRowIterator* older, int32_t* status);
  ExtPartition* (*GetNextPartition)(ExtPartitionIterator* partitions, ExtPartition* older, int32_t* status);
  void (*ReleasePartitionIterator)(ExtPartitionIterator* partitions);
  ExtRowIterator* (*GetRowIterator)(ExtPartition* partition, ExtRowIterator* older, int32_t* status);
  void (*ReleasePartition)(ExtPartition* partition);
  ExtRow* (*GetNextRow)(ExtRowIterator* rows, ExtRow* older, int32_t* status);
  int32_t (*Seek)(ExtRowIterator* rows, int32_t position); /* 0: from the first row again */
  ExtRowLocation* (*GetRowLocation)(ExtRowIterator* rows, ExtRowLocation* older, int32_t* status);
  void (*ReleaseRowIterator)(ExtRowIterator* rows);
  void (*ReleaseRowLocation)(ExtRowLocation* location);

  /* The value of a variable, by its place in ExtCtx.variables. A missing number is a NaN, in whose place the
   * safe form gives the default. Texts are as long as their column, with blanks at the end. */
  double (*GetNumericValue)(const ExtRow* row, int32_t variable);
  double (*GetSafeNumericValue)(const ExtRow* row, int32_t variable, double missing);
  const char* (*GetCharacterValue)(const ExtRow* row, int32_t variable);
  void (*ReleaseRow)(ExtRow* row);

  /* Whether a format suits a column. */
  int32_t (*CheckFormatCompat)(struct ExtThreadCtx* thread, const ExtColumn* column, const char32_t* name,
                               int64_t length, const ExtFormat* format);
  int32_t threadCount;
  int32_t threadIndex; /* from 0 on */
  void* taskContext;
  void* requestContext;
} ExtThreadCtx;

/* The entries. `init` and `term` are called once in each process, `run` on each of its threads. */
typedef int32_t ExtInit(ExtCtx* ctx, void* host);
typedef int32_t ExtRun(ExtThreadCtx* thread);
typedef int32_t ExtTerm(ExtCtx* ctx);

#ifdef __cplusplus
}
#endif
#endif

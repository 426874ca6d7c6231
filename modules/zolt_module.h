/* Interface between the server and its modules; modules/README.md explains how to write one.
 *
 * A module exports the functions `init`, `run` and optionally `term`, whose types are at the end of this
 * file. Functions with an int32_t status return 0 on success. Texts have 32-bit characters and a separate
 * length, except those in rows, which have the encoding of the table. */
#ifndef ZOLT_MODULE_H
#define ZOLT_MODULE_H

#include <stdint.h>
#ifdef __cplusplus
extern "C" {
#else
#include <uchar.h>
#endif

/* Column of the input rows or of the new table. Reserved members stay 0. */
typedef struct ExtColumn {
  int32_t type; /* 1: numbers, 0: texts */
  int32_t reserved1[5];
  const char32_t* name;
  int64_t nameLength;
  const char32_t* format; /* such as DATE; optional */
  int64_t formatLength;
  int64_t reserved2;
  int64_t length; /* of a value in bytes: 8 for numbers, which are doubles */
  int64_t formatWidth;
  int32_t formatW, formatD; /* width and decimals of the format */
  int64_t reserved3[7];
  int32_t offset; /* of the value in a row, a multiple of 8; see ExtRow for negative ones */
  int32_t reserved4[27];
} ExtColumn;

/* Iterators and their elements, which belong to one thread. They are released with their Release function, or
 * at the end of `run`. Functions that return one accept a previous one of the same type to reuse, or null. At
 * the end they return null with status 0, and have released the previous one. */
typedef struct ExtPartitionIterator ExtPartitionIterator;
typedef struct ExtPartition ExtPartition;
typedef struct ExtRowIterator ExtRowIterator;
typedef struct ExtRowLocation ExtRowLocation;

struct ExtThreadCtx;

/* A row, valid until its iterator returns the next one. The value of a column is at `rowPointer + offset`. If
 * the offset is negative, the column is computed: offset -1 is the first of the 8-byte values at
 * `computedPointer`, -2 the second, and so on. */
typedef struct ExtRow {
  struct ExtThreadCtx* threadCtx;
  ExtRowIterator* iterator;
  const char* rowPointer;
  const char* computedPointer;
} ExtRow;

/* Display format. Set the members up to `capacity` and call ApplyFormat(format, 0). */
typedef struct ExtFormat {
  int32_t width; /* of the output */
  int32_t decimals;
  const void* input;   /* a double, or 32-bit characters */
  int32_t inputLength; /* 8, or the number of characters */
  char* output;        /* in the encoding of the table */
  int32_t capacity;
  int32_t outputLength; /* set by ApplyFormat */
  int32_t reserved1[41];
  int32_t kind;       /* 1: for numbers, 2: for texts */
  int32_t outputKind; /* 1: bytes */
  int32_t (*ApplyFormat)(struct ExtFormat* format, int32_t zero);
} ExtFormat;

/* Context of a request in one process. */
typedef struct ExtCtx {
  int32_t interfaceVersion; /* 9 */
  void* pool;               /* this and other void pointers: objects of the host, for modules built with it */
  void* reserved;
  int32_t argumentLength;
  const char32_t* argumentText; /* text of the client, such as that of --options */
  void* outputColumns;
  int32_t variableCount;
  const ExtColumn* const* variables; /* input columns: those that the client named, or all */
  int32_t processRole; /* 0 inside the server; in a separate process 1, or on a grid 3 for the root and 2 for
                          the processes with rows */
  int32_t workerCount; /* processes with rows; 0 without a grid */
  int32_t rank;        /* of this process; the last one is the root, which has no rows */

  /* Columns of the new table, which `init` sets to the same in all processes. The memory must remain valid
   * until `term` returns. */
  const ExtColumn* declaredColumns;
  int32_t declaredCount;
  int32_t outputRecordLength; /* length of an output row in bytes */

  /* Adds complete rows to the new table. May be called by any thread after `init`, but not on the root of a
   * grid. */
  int32_t (*AddBufToFile2)(struct ExtCtx* ctx, const void* rows, int64_t bytes);
  /* Sends an error message to the client and lets the request fail. Only the first call has an effect. The
   * text may contain printf conversions; %s takes null-terminated 32-bit characters. */
  int32_t (*LogErrorMessage)(struct ExtCtx* ctx, const char32_t* text, int64_t length, ...);
  /* The same for a status code of the server, with a length and a text for each argument of its message. */
  int32_t (*LogStatusMessage)(struct ExtCtx* ctx, int32_t status, ...);
  void* (*GetNLSPipeline)(struct ExtCtx* ctx, int32_t kind);
  void* (*GetLocale)(struct ExtCtx* ctx);
  /* A value that persists between requests, initially 0, with a lock that is held until ReleaseInternalMagic
   * or the end of the request. If another request holds it, GetInternalMagic waits, or returns 0 if `wait` is
   * 0. The value must not contain pointers to functions of the module, as modules are unloaded after each
   * request. */
  int32_t (*GetInternalMagic)(struct ExtCtx* ctx, void** value, int32_t wait);
  void (*SetInternalMagic)(struct ExtCtx* ctx, void* value);
  void (*ReleaseInternalMagic)(struct ExtCtx* ctx);

  const char32_t* tableName;
  int64_t tableNameLength;
  void* requestContext;
} ExtCtx;

/* Context of a thread, which reads its part of the rows. */
typedef struct ExtThreadCtx {
  ExtCtx* extCtx;
  void* pool;
  uint64_t flags; /* 1: the table is partitioned; 2: threads are bound to processors */

  /* Adds complete rows to the new table. It is buffered, so single rows are efficient. */
  int32_t (*AddBufToFile)(struct ExtThreadCtx* thread, const void* rows, int64_t bytes);
  int32_t (*LoadFormat)(struct ExtThreadCtx* thread, const char32_t* name, int64_t length,
                        ExtFormat** format);

  /* Partitions of a partitioned table. Each one is read by a single thread. */
  ExtPartitionIterator* (*GetPartitionIterator)(struct ExtThreadCtx* thread, ExtPartitionIterator* older,
                                                int32_t* status);
  /* All rows of the thread, regardless of partitions. */
  ExtRowIterator* (*GetRawRowIterator)(struct ExtThreadCtx* thread, ExtRowIterator* older, int32_t* status);
  ExtPartition* (*GetNextPartition)(ExtPartitionIterator* partitions, ExtPartition* older, int32_t* status);
  void (*ReleasePartitionIterator)(ExtPartitionIterator* partitions);
  ExtRowIterator* (*GetRowIterator)(ExtPartition* partition, ExtRowIterator* older, int32_t* status);
  void (*ReleasePartition)(ExtPartition* partition);
  ExtRow* (*GetNextRow)(ExtRowIterator* rows, ExtRow* older, int32_t* status);
  int32_t (*Seek)(ExtRowIterator* rows, int32_t position); /* 0: back to the first row */
  ExtRowLocation* (*GetRowLocation)(ExtRowIterator* rows, ExtRowLocation* older, int32_t* status);
  void (*ReleaseRowIterator)(ExtRowIterator* rows);
  void (*ReleaseRowLocation)(ExtRowLocation* location);

  /* Value of a column, by its index in ExtCtx.variables. Missing numbers are NaN; the safe function returns
   * `missing` instead. Texts have the length of their column and are padded with blanks. */
  double (*GetNumericValue)(const ExtRow* row, int32_t variable);
  double (*GetSafeNumericValue)(const ExtRow* row, int32_t variable, double missing);
  const char* (*GetCharacterValue)(const ExtRow* row, int32_t variable);
  void (*ReleaseRow)(ExtRow* row);

  /* Whether a format can be applied to a column. */
  int32_t (*CheckFormatCompat)(struct ExtThreadCtx* thread, const ExtColumn* column, const char32_t* name,
                               int64_t length, const ExtFormat* format);
  int32_t threadCount;
  int32_t threadIndex; /* starts at 0 */
  void* taskContext;
  void* requestContext;
} ExtThreadCtx;

/* Types of the exported functions. `init` and `term` are called once in each process, `run` on each thread.
 */
typedef int32_t ExtInit(ExtCtx* ctx, void* host);
typedef int32_t ExtRun(ExtThreadCtx* thread);
typedef int32_t ExtTerm(ExtCtx* ctx);

#ifdef __cplusplus
}
#endif
#endif

// Memory and text for other modules, which pass texts as a pointer and a length in characters. Code inside
// the module uses the standard library and runtime/text/strings.h.
#pragma once

#include <cstdint>

#include "host/api/export.h"
#include "host/api/kernel.h"
#include "host/api/text.h"

// 8-bit characters and bytes; the forms with a T take QJChar. Texts without a length end with a NUL.
ZOLT_EXPORT std::int64_t skStrLen(const char* text);  // 0 for null
ZOLT_EXPORT std::int64_t skStrTLen(const zolt::QJChar* text);
ZOLT_EXPORT void skStrCpy(const char* source, char* target);  // nothing or an empty text for a null pointer
ZOLT_EXPORT void skStrTCpy(const zolt::QJChar* source, zolt::QJChar* target);
ZOLT_EXPORT void skStrUp(char* text, std::int64_t length);  // a to z only
ZOLT_EXPORT void skStrLow(char* text, std::int64_t length);
ZOLT_EXPORT void skMemSet(void* target, std::int32_t value, std::int64_t count);
ZOLT_EXPORT void skMemTSet(zolt::QJChar* target, zolt::QJChar value, std::int64_t count);
ZOLT_EXPORT void* skMemCpy(const void* source, void* target, std::int64_t count);
ZOLT_EXPORT void* skMemSCpy(const void* source, void* target, std::int64_t count);  // areas may overlap
// Null when the memory runs out, or for a null source or pool.
ZOLT_EXPORT void* skMemDup(const void* source, std::int64_t count, zolt::QJPool* pool);
ZOLT_EXPORT std::int32_t skMemCmp(const void* a, const void* b, std::int64_t count);  // -1, 0 or 1
ZOLT_EXPORT std::int32_t skWMemCmp(const zolt::QJChar* a, const zolt::QJChar* b, std::int64_t count);
// 1 when all are the value, also when there are none.
ZOLT_EXPORT std::int32_t skMemNot(std::int32_t value, const void* data, std::int64_t count);
ZOLT_EXPORT std::int32_t skMemTNot(zolt::QJChar value, const zolt::QJChar* data, std::int64_t count);
// The place of the first that is, or that is not, the value; else -1.
ZOLT_EXPORT std::int64_t skMemScan(const void* data, std::int64_t count, std::int32_t value);
ZOLT_EXPORT std::int64_t skMemNScan(const void* data, std::int64_t count, std::int32_t value);
ZOLT_EXPORT std::int64_t skMemTNScan(const zolt::QJChar* data, std::int64_t count, zolt::QJChar value);
// `count` bytes of two areas into a third one, which may be one of them.
ZOLT_EXPORT void ANDBytes(const std::uint8_t* a, const std::uint8_t* b, std::uint8_t* target,
                          std::int32_t count);
ZOLT_EXPORT void ORBytes(const std::uint8_t* a, const std::uint8_t* b, std::uint8_t* target,
                         std::int32_t count);
ZOLT_EXPORT void XORBytes(const std::uint8_t* a, const std::uint8_t* b, std::uint8_t* target,
                          std::int32_t count);
ZOLT_EXPORT void NOTBytes(const std::uint8_t* source, std::uint8_t* target, std::int32_t count);
ZOLT_EXPORT std::uint32_t skUnsup();  // the status of what this build can't do

// Joins `count` pairs of a text and its 64-bit length, with a separator between them unless it is 65535. What
// passes the capacity is cut, what is left is filled with blanks. A capacity of -(n + 1) means n characters
// and a final NUL instead. Gives the length without either.
ZOLT_EXPORT std::int64_t qjzscat(zolt::QJChar* target, std::int64_t capacity, std::int32_t separator,
                                 std::int32_t count, ...);
// Copies one text in the same way; a null one is empty.
ZOLT_EXPORT std::int64_t qjzsmov(const zolt::QJChar* source, std::int64_t length, zolt::QJChar* target,
                                 std::int64_t capacity);
// Where the first one is, or -1.
ZOLT_EXPORT std::int64_t qjzsndx(const zolt::QJChar* text, std::int64_t length, const zolt::QJChar* pattern,
                                 std::int64_t patternLength);
ZOLT_EXPORT std::int64_t qjzspos(const zolt::QJChar* text, std::int64_t length, zolt::QJChar character);
// The length without trailing blanks; in mode 2 without blanks of any width, in further modes without any
// space.
ZOLT_EXPORT std::int64_t qjzstrp(const zolt::QJChar* text, std::int64_t length);
ZOLT_EXPORT std::int64_t qjzsStripBlanks(const zolt::QJChar* text, std::int64_t length, std::int32_t mode);
// Moves the text to the left, the right or the centre of its field, by the first letter of these words. Gives
// its own length and where it begins.
ZOLT_EXPORT void qjzsjls(zolt::QJChar* field, std::int32_t length, zolt::QJChar mode,
                         std::int32_t* textLength, std::int32_t* start);
// Moves an 8-bit text to the left of its field and gives the number of blanks that were there.
ZOLT_EXPORT std::int32_t Stringjl(char* field, std::int32_t length);
// 1 when the texts are as long and the same, in the last two apart from their case.
ZOLT_EXPORT std::int32_t qjzsCompare(const zolt::QJChar* a, std::int64_t aLength, const zolt::QJChar* b,
                                     std::int64_t bLength);
ZOLT_EXPORT std::int32_t qjzsCompareNorm(const zolt::QJChar* a, std::int64_t aLength, const zolt::QJChar* b,
                                         std::int64_t bLength);
ZOLT_EXPORT std::int32_t qjzseqn(const zolt::QJChar* a, std::int64_t aLength, const zolt::QJChar* b,
                                 std::int64_t bLength);
// The order of names, as runtime/text/strings.h has it.
ZOLT_EXPORT std::int32_t qjzsncmp(const zolt::QJChar* a, std::int64_t aLength, const zolt::QJChar* b,
                                  std::int64_t bLength);
// Change the case in place; the last two give all texts that differ in case only the same form.
ZOLT_EXPORT void qjzstlo(zolt::QJChar* text, std::int64_t length);
ZOLT_EXPORT void qjzstup(zolt::QJChar* text, std::int64_t length);
ZOLT_EXPORT void qjzstmin(zolt::QJChar* text, std::int64_t length);
ZOLT_EXPORT void qjzstmax(zolt::QJChar* text, std::int64_t length);

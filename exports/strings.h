// String and memory functions for other modules, which pass texts as a pointer and a length in characters.
// Code inside the module uses the standard library and runtime/text/strings.h.
#pragma once

#include <cstdint>

#include "host/api/export.h"
#include "host/api/kernel.h"
#include "host/api/text.h"

// Functions for 8-bit characters and bytes; those with a T in their name are for QJChar. Texts without a
// length end with NUL.
ZOLT_EXPORT std::int64_t skStrLen(const char* text);  // 0 for null
ZOLT_EXPORT std::int64_t skStrTLen(const zolt::QJChar* text);
// Copies nothing or an empty text for a null pointer.
ZOLT_EXPORT void skStrCpy(const char* source, char* target);
ZOLT_EXPORT void skStrTCpy(const zolt::QJChar* source, zolt::QJChar* target);
ZOLT_EXPORT void skStrUp(char* text, std::int64_t length);  // a to z only
ZOLT_EXPORT void skStrLow(char* text, std::int64_t length);
ZOLT_EXPORT void skMemSet(void* target, std::int32_t value, std::int64_t count);
ZOLT_EXPORT void skMemTSet(zolt::QJChar* target, zolt::QJChar value, std::int64_t count);
ZOLT_EXPORT void* skMemCpy(const void* source, void* target, std::int64_t count);
ZOLT_EXPORT void* skMemSCpy(const void* source, void* target, std::int64_t count);  // areas may overlap
// Returns null if there is no memory, or for a null source or pool.
ZOLT_EXPORT void* skMemDup(const void* source, std::int64_t count, zolt::QJPool* pool);
ZOLT_EXPORT std::int32_t skMemCmp(const void* a, const void* b, std::int64_t count);  // -1, 0 or 1
ZOLT_EXPORT std::int32_t skWMemCmp(const zolt::QJChar* a, const zolt::QJChar* b, std::int64_t count);
// Return 1 if all elements have the value, or if there are none.
ZOLT_EXPORT std::int32_t skMemNot(std::int32_t value, const void* data, std::int64_t count);
ZOLT_EXPORT std::int32_t skMemTNot(zolt::QJChar value, const zolt::QJChar* data, std::int64_t count);
// Return the index of the first element that has, or doesn't have, the value; -1 if there is none.
ZOLT_EXPORT std::int64_t skMemScan(const void* data, std::int64_t count, std::int32_t value);
ZOLT_EXPORT std::int64_t skMemNScan(const void* data, std::int64_t count, std::int32_t value);
ZOLT_EXPORT std::int64_t skMemTNScan(const zolt::QJChar* data, std::int64_t count, zolt::QJChar value);
// Combine `count` bytes of two areas into a third one, which may be one of them.
ZOLT_EXPORT void ANDBytes(const std::uint8_t* a, const std::uint8_t* b, std::uint8_t* target,
                          std::int32_t count);
ZOLT_EXPORT void ORBytes(const std::uint8_t* a, const std::uint8_t* b, std::uint8_t* target,
                         std::int32_t count);
ZOLT_EXPORT void XORBytes(const std::uint8_t* a, const std::uint8_t* b, std::uint8_t* target,
                          std::int32_t count);
ZOLT_EXPORT void NOTBytes(const std::uint8_t* source, std::uint8_t* target, std::int32_t count);
ZOLT_EXPORT std::uint32_t skUnsup();  // the status for unsupported functions

// Concatenates `count` pairs of a text and its 64-bit length, with a separator unless it is 65535. The result
// is truncated or padded with blanks to the capacity. A capacity of -(n + 1) means n characters and a final
// NUL instead of blanks. Returns the length without padding and NUL.
ZOLT_EXPORT std::int64_t qjzscat(zolt::QJChar* target, std::int64_t capacity, std::int32_t separator,
                                 std::int32_t count, ...);
// Copies one text in the same way; null is an empty text.
ZOLT_EXPORT std::int64_t qjzsmov(const zolt::QJChar* source, std::int64_t length, zolt::QJChar* target,
                                 std::int64_t capacity);
// Return the index of the first occurrence, or -1.
ZOLT_EXPORT std::int64_t qjzsndx(const zolt::QJChar* text, std::int64_t length, const zolt::QJChar* pattern,
                                 std::int64_t patternLength);
ZOLT_EXPORT std::int64_t qjzspos(const zolt::QJChar* text, std::int64_t length, zolt::QJChar character);
// Return the length without trailing blanks. In mode 2 all kinds of blanks are ignored, in other modes except
// 0 all white space.
ZOLT_EXPORT std::int64_t qjzstrp(const zolt::QJChar* text, std::int64_t length);
ZOLT_EXPORT std::int64_t qjzsStripBlanks(const zolt::QJChar* text, std::int64_t length, std::int32_t mode);
// Aligns the text in its field: L for left, R for right, C for centre. Returns the length of the text and its
// new start.
ZOLT_EXPORT void qjzsjls(zolt::QJChar* field, std::int32_t length, zolt::QJChar mode,
                         std::int32_t* textLength, std::int32_t* start);
// Aligns an 8-bit text to the left and returns the number of blanks before it.
ZOLT_EXPORT std::int32_t Stringjl(char* field, std::int32_t length);
// Return 1 if the texts are equal; the last two ignore case.
ZOLT_EXPORT std::int32_t qjzsCompare(const zolt::QJChar* a, std::int64_t aLength, const zolt::QJChar* b,
                                     std::int64_t bLength);
ZOLT_EXPORT std::int32_t qjzsCompareNorm(const zolt::QJChar* a, std::int64_t aLength, const zolt::QJChar* b,
                                         std::int64_t bLength);
ZOLT_EXPORT std::int32_t qjzseqn(const zolt::QJChar* a, std::int64_t aLength, const zolt::QJChar* b,
                                 std::int64_t bLength);
// Compares names like the function in runtime/text/strings.h.
ZOLT_EXPORT std::int32_t qjzsncmp(const zolt::QJChar* a, std::int64_t aLength, const zolt::QJChar* b,
                                  std::int64_t bLength);
// Change the case in place. The last two map all texts that differ only in case to the same text.
ZOLT_EXPORT void qjzstlo(zolt::QJChar* text, std::int64_t length);
ZOLT_EXPORT void qjzstup(zolt::QJChar* text, std::int64_t length);
ZOLT_EXPORT void qjzstmin(zolt::QJChar* text, std::int64_t length);
ZOLT_EXPORT void qjzstmax(zolt::QJChar* text, std::int64_t length);

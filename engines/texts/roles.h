// Parts of speech and other roles of terms, and their attributes.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace zolt {

// Numbers the roles and attributes that a term can have. The numbers serve as indexes into the
// name tables below, so an enum and its table must keep the same order and length.
enum class WordRole : std::uint8_t {
  None,  // unknown
  Noun,
  Verb,
  Adjective,
  Adverb,
  Pronoun,
  Determiner,
  Preposition,
  Conjunction,
  Auxiliary,
  Particle,
  Interjection,
  Number,
  Sign,
  NounGroup,
  Name,  // from here on named entities
  Date,
  Amount,
  Address,
};

inline constexpr std::array<std::string_view, 19> kRoleNames{
    "",     "Noun", "Verb",   "Adj", "Adv",        "Pron", "Det",  "Prep",     "Conj",   "Aux",
    "Part", "Int",  "Number", "Sep", "NOUN_GROUP", "NAME", "DATE", "CURRENCY", "ADDRESS"};

// Also true for numbers beyond kRoleNames, which Terms gives to additional roles, so
// Terms::AttributeOf compares the number with the table's size first.
constexpr bool IsEntity(WordRole role) { return role >= WordRole::Name; }

enum class Attribute : std::uint8_t { Entity, Alpha, Punct, Num, Abbr, Mixed };
inline constexpr std::array<std::string_view, 6> kAttributeNames{"Entity", "Alpha", "Punct",
                                                                 "Num",    "Abbr",  "Mixed"};

}  // namespace zolt

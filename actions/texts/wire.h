// Record of the text action in the wire format.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

// Requests a text analysis: terms, topics and projections of documents.
struct TxtParseParms {
  enum Flag : std::uint32_t {
    kBaseForms = 0x1,
    kRoles = 0x2,
    kNounGroups = 0x4,  // noun groups are terms, too
    kStartList = 0x10,
    kStopList = 0x20,
    kSynonyms = 0x40,
    kExact = 0x80,    // don't round loadings
    kOneRow = 0x100,  // omit the separate row for a base form itself
    kDontRotate = 0x200,
    kSentiment = 0x400,
    kDontScale = 0x800,         // don't normalize projections to length 1
    kNoFunctionWords = 0x1000,  // exclude function words of the language
  };
  // The tables to create.
  enum Table : std::uint32_t {
    kTerms = 0x1,
    kBagOfWords = 0x2,
    kTopics = 0x4,
    kTermTopics = 0x8,
    kTextsOfSvd = 0x10,
    kTermsOfSvd = 0x20,
    kProjections = 0x40,
    // The main topic of each text. Only for our own client, because projections take more memory.
    kMainTopics = 0x80,
  };
  // The order in which clients get their names.
  static constexpr std::uint32_t kInOrder[] = {kTerms,  kBagOfWords, kTextsOfSvd,  kTermsOfSvd,
                                               kTopics, kTermTopics, kProjections, kMainTopics};

  std::uint32_t parseFlags;
  std::uint32_t tempTableFlags;
  QJChar textVarName[36];
  QJChar documentVarName[36];
  QJChar targetVarName[36];
  char language[32];
  char binLoc[256];
  std::int32_t reduceFreq;  // minimum number of texts with a term; 0 or less: 4
  std::int32_t entity;      // 2: named entities are terms, too
  std::int32_t termWeight;
  std::int32_t cellWeight;
  std::int32_t svdDimension;
  std::int32_t svdMaxDimension;
  std::int32_t svdResolution;
  std::int32_t reserved1;
  double svdTolerance;
  Slot projectionVarNames;
  std::int32_t projectionVarCount;
  std::int32_t projectionVarChars;
  std::int32_t topicLabelCount;
  std::byte reserved2[252];
};
static_assert(sizeof(TxtParseParms) == 1040);
static_assert(offsetof(TxtParseParms, language) == 440);
static_assert(offsetof(TxtParseParms, reduceFreq) == 728);
static_assert(offsetof(TxtParseParms, svdTolerance) == 760);
static_assert(offsetof(TxtParseParms, topicLabelCount) == 784);

}  // namespace zolt
#pragma GCC diagnostic pop

/*
 * Looks up the message codes of distributions and link functions in two constant arrays through
 * one bounds-checked function.
 */
#include "results/family_texts.h"

#include <cstddef>
#include <span>

namespace zolt {
namespace {

// Indexed by number, from 1.
constexpr Status kDistributions[] = {ZOLT_T_SCORECODE_917, ZOLT_T_SCORECODE_918, ZOLT_T_SCORECODE_8E4,
                                     ZOLT_T_SCORECODE_8E5, ZOLT_T_SCORECODE_919, ZOLT_T_SCORECODE_91A,
                                     ZOLT_T_SCORECODE_91B, ZOLT_T_SCORECODE_91C, ZOLT_T_SCORECODE_91D,
                                     ZOLT_T_SCORECODE_91E, ZOLT_T_SCORECODE_91F, ZOLT_T_SCORECODE_920,
                                     ZOLT_T_SCORECODE_921, ZOLT_T_MODELTAB_922,  ZOLT_T_SCORECODE_923};
// The position is the number that callers pass, so inserting or reordering entries would change
// the meaning of existing numbers.
constexpr Status kLinks[] = {ZOLT_T_SCORECODE_924, ZOLT_T_SCORECODE_8E8, ZOLT_T_SCORECODE_8E9,
                             ZOLT_T_SCORECODE_925, ZOLT_T_SCORECODE_8EA, ZOLT_T_SCORECODE_8EB,
                             ZOLT_T_SCORECODE_926, ZOLT_T_SCORECODE_927, ZOLT_T_SCORECODE_928};

Status Find(std::span<const Status> texts, std::int32_t number) {
  // The unsigned conversion makes one comparison enough: 0 wraps to the largest value and negative
  // numbers become huge, so both fail the check below. Number 1 gives place 0.
  const auto place = static_cast<std::size_t>(number) - 1;
  return place < texts.size() ? texts[place] : Status();
}

}  // namespace

Status DistributionText(std::int32_t distribution) { return Find(kDistributions, distribution); }

Status LinkText(std::int32_t link) { return Find(kLinks, link); }

}  // namespace zolt

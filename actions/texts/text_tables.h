// The result tables of a text analysis.
#pragma once

#include "actions/texts/text_question.h"
#include "engines/texts/text_space.h"
#include "engines/texts/topics.h"
#include "request/temporary.h"

namespace zolt {

// All functions are collective.
Status MakeTermsTable(RequestContext& ccx, const TextQuestion& question, const Terms& terms,
                      TemporaryTable& made);
// The weighted frequency of each term in each text.
Status MakeBagOfWords(RequestContext& ccx, const TextQuestion& question, const ParsedTexts& texts,
                      const TextCells& cells, TemporaryTable& made);
// The coordinates of terms and texts in the text space.
Status MakeTermsOfSvd(RequestContext& ccx, const TextSpace& space, TemporaryTable& made);
Status MakeTextsOfSvd(RequestContext& ccx, const TextQuestion& question, const ParsedTexts& texts,
                      const TextCells& cells, const TextSpace& space, TemporaryTable& made);
Status MakeTopicTable(RequestContext& ccx, const Terms& terms, const Topics& topics, TemporaryTable& made);
// The terms of each topic.
Status MakeTermTopics(RequestContext& ccx, const Terms& terms, const Topics& topics, TemporaryTable& made);
// The share of each topic in each text, and its sentiment.
Status MakeProjections(RequestContext& ccx, const TextQuestion& question, const ParsedTexts& texts,
                       const TextCells& cells, const Topics& topics, TemporaryTable& made);
// Only the number of the main topic of each text, or 0 if it has none.
Status MakeMainTopics(RequestContext& ccx, const TextQuestion& question, const ParsedTexts& texts,
                      const TextCells& cells, const Topics& topics, TemporaryTable& made);

}  // namespace zolt

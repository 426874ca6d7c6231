// The result tables of a text analysis.
#pragma once

#include "actions/texts/text_query.h"
#include "engines/texts/text_space.h"
#include "engines/texts/topics.h"
#include "request/temporary.h"

namespace zolt {

// All functions are collective.
Status MakeTermsTable(RequestContext& ccx, const TextQuery& query, const Terms& terms,
                      TemporaryTable& newTable);
// The weighted frequency of each term in each text.
Status MakeBagOfWords(RequestContext& ccx, const TextQuery& query, const ParsedTexts& texts,
                      const TermMatrix& cells, TemporaryTable& newTable);
// The coordinates of terms and texts in the text space.
Status MakeTermsOfSvd(RequestContext& ccx, const TextSpace& space, TemporaryTable& newTable);
Status MakeTextsOfSvd(RequestContext& ccx, const TextQuery& query, const ParsedTexts& texts,
                      const TermMatrix& cells, const TextSpace& space, TemporaryTable& newTable);
Status MakeTopicTable(RequestContext& ccx, const Terms& terms, const Topics& topics,
                      TemporaryTable& newTable);
// The terms of each topic.
Status MakeTermTopics(RequestContext& ccx, const Terms& terms, const Topics& topics,
                      TemporaryTable& newTable);
// The share of each topic in each text, and its sentiment.
Status MakeProjections(RequestContext& ccx, const TextQuery& query, const ParsedTexts& texts,
                       const TermMatrix& cells, const Topics& topics, TemporaryTable& newTable);
// Only the number of the main topic of each text, or 0 if it has none.
Status MakeMainTopics(RequestContext& ccx, const TextQuery& query, const ParsedTexts& texts,
                      const TermMatrix& cells, const Topics& topics, TemporaryTable& newTable);

}  // namespace zolt

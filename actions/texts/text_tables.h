// The tables that tell of texts, as they stay with the server.
#pragma once

#include "actions/texts/text_question.h"
#include "engines/texts/text_space.h"
#include "engines/texts/topics.h"
#include "request/temporary.h"

namespace zolt {

// Each is collective.
Status MakeTermsTable(RequestContext& ccx, const TextQuestion& question, const Terms& terms,
                      TemporaryTable& made);
// How often each text has each term, as far as that tells something.
Status MakeBagOfWords(RequestContext& ccx, const TextQuestion& question, const ParsedTexts& texts,
                      const TextCells& cells, TemporaryTable& made);
// Where terms and texts lie in the space that they make.
Status MakeTermsOfSvd(RequestContext& ccx, const TextSpace& space, TemporaryTable& made);
Status MakeTextsOfSvd(RequestContext& ccx, const TextQuestion& question, const ParsedTexts& texts,
                      const TextCells& cells, const TextSpace& space, TemporaryTable& made);
Status MakeTopicTable(RequestContext& ccx, const Terms& terms, const Topics& topics, TemporaryTable& made);
// Which terms belong to which topics.
Status MakeTermTopics(RequestContext& ccx, const Terms& terms, const Topics& topics, TemporaryTable& made);
// How much each text has of each topic, and whether it praises.
Status MakeProjections(RequestContext& ccx, const TextQuestion& question, const ParsedTexts& texts,
                       const TextCells& cells, const Topics& topics, TemporaryTable& made);
// The same in short: the number of the topic that each text has most of, 0 for none.
Status MakeMainTopics(RequestContext& ccx, const TextQuestion& question, const ParsedTexts& texts,
                      const TextCells& cells, const Topics& topics, TemporaryTable& made);

}  // namespace zolt

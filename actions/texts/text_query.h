// Parameters of a text analysis.
#pragma once

#include <algorithm>
#include <vector>

#include "actions/texts/wire.h"
#include "engines/texts/parsed_texts.h"
#include "engines/texts/text_space.h"
#include "request/parameters.h"

namespace zolt {

struct TextQuery : TxtParseParms {
  std::vector<Text> carriedNames;

  const qjVar* textColumn = nullptr;
  const qjVar* documentColumn = nullptr;
  const qjVar* targetColumn = nullptr;
  std::vector<const qjVar*> carried;
  const VisibleTable* synonyms = nullptr;
  const VisibleTable* listedTerms = nullptr;  // start list or stop list
  bool isStartList = false;

  void Describe(ParameterList& list);
  // Finds the named columns and tables, and fills in defaults.
  Status Complete(RequestContext& ccx);

  bool Has(Flag flag) const { return parseFlags & flag; }
  bool Creates(std::uint32_t tables) const { return tempTableFlags & tables; }
  bool NeedsSvd() const { return Creates(kTopics | kTermTopics | kTextsOfSvd | kTermsOfSvd | kProjections); }
  ParseOptions Request() const;
  TextSpaceOptions Rules() const;
  std::size_t Labels() const {
    // Even without terms, the name of a topic has a separator for each.
    constexpr std::int32_t kMost = 65'536;
    return topicLabelCount > 0 ? static_cast<std::size_t>(std::min(topicLabelCount, kMost)) : 5;
  }

 private:
  Status FindColumns(RequestContext& ccx);
  Status FindLists(RequestContext& ccx);
  void ChooseDefaults(bool isOurClient);
};

// Read the rows of a list: synonyms, or terms to keep or exclude. Both are collective.
Status ReadSynonyms(RequestContext& ccx, const VisibleTable& visible, std::vector<ListedTerm>& rows);
Status ReadTerms(RequestContext& ccx, const VisibleTable& visible, std::vector<ListedTerm>& rows);

}  // namespace zolt

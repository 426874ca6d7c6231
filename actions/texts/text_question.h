// What a client wants to know of texts.
#pragma once

#include <algorithm>
#include <vector>

#include "actions/texts/wire.h"
#include "engines/texts/parsed_texts.h"
#include "engines/texts/text_space.h"
#include "request/parameters.h"

namespace zolt {

struct TextQuestion : TxtParseParms {
  std::vector<Text> carriedNames;

  const qjVar* textColumn = nullptr;
  const qjVar* documentColumn = nullptr;
  const qjVar* targetColumn = nullptr;
  std::vector<const qjVar*> carried;
  const Work* synonyms = nullptr;
  const Work* listedTerms = nullptr;  // to keep or to drop
  bool isStartList = false;

  void Describe(ParameterList& list);
  // Finds what the request names and fills in what it leaves open.
  Status Complete(RequestContext& ccx);

  bool Has(Flag flag) const { return parseFlags & flag; }
  bool Keeps(std::uint32_t tables) const { return tempTableFlags & tables; }
  bool NeedsSvd() const { return Keeps(kTopics | kTermTopics | kTextsOfSvd | kTermsOfSvd | kProjections); }
  TextWish Wish() const;
  SpaceRules Rules() const;
  std::size_t Labels() const {
    constexpr std::int32_t kMost = 65'536;  // names have a sign for each, whether there is a term or not
    return topicLabelCount > 0 ? static_cast<std::size_t>(std::min(topicLabelCount, kMost)) : 5;
  }

 private:
  Status FindColumns(RequestContext& ccx);
  Status FindLists(RequestContext& ccx);
  void ChooseDefaults(bool isOwnClient);
};

// The rows of a list, which has synonyms or terms to keep or to drop. Collective.
Status ReadSynonyms(RequestContext& ccx, const Work& work, std::vector<ListedTerm>& rows);
Status ReadTerms(RequestContext& ccx, const Work& work, std::vector<ListedTerm>& rows);

}  // namespace zolt

// English function words, which WordNet lacks, by part of speech. They are separated by blanks; "was:be" has
// a base form.
#pragma once

#include <string_view>

#include "engines/texts/lexicon.h"

namespace zolt {

// One row gives the same role and cue to a whole list of words. A word may stand in several rows
// and then has several readings: "that" is a determiner and a subject pronoun, "'s" is a form of
// "be" and a particle, and "'d" belongs to "have" in one row and to "would" in another. So code
// that reads the table must collect rows for a word and can't stop at the first match.
struct FunctionWords {
  // The role of the word itself. It is independent of the cue: pronouns have three rows here, with
  // the cues Subject, Nothing and Noun.
  WordRole role;
  // What the word tells about the next one, not about itself. So "not" is a particle but has the
  // cue Modal: the word after it is scored as after "can" or "will". Likewise "two" is a number
  // that prepares for the next word like an adjective.
  Cue cue;
  // A word without a colon is its own base form; in "was:be" the form comes first and the base
  // after the colon. The view refers to a string literal, so it stays valid for the whole run of
  // the program.
  std::string_view forms;
  bool isAlways = true;  // otherwise WordNet has other readings, too
};

// The compiler joins the adjacent literals of a row, so each line but the last of a row must end
// with a blank; without it the last word of one line and the first of the next would become one
// unknown word. Some forms are parts of contractions: "won't" without "n't" leaves "wo", "can't"
// leaves "ca" and "shan't" leaves "sha", hence "wo:will", "ca:can" and "sha:shall". Forms are in
// lower case, as Lexicon::Read expects its words.
inline constexpr FunctionWords kFunctionWords[] = {
    {WordRole::Determiner, Cue::Determiner,
     "the a an:a this that these:this those:that each every either neither some any no all both another such "
     "what which whatever whichever my your his her its our their whose many much few several most more "
     "less"},
    {WordRole::Pronoun, Cue::Subject, "i he she it we they you who that which"},
    {WordRole::Pronoun, Cue::Nothing,
     "me him us them whom myself yourself himself herself itself ourselves yourselves themselves oneself"},
    {WordRole::Pronoun, Cue::Noun,
     "whoever mine yours hers ours theirs someone somebody something anyone anybody anything everyone "
     "everybody everything nobody nothing none ones"},
    {WordRole::Preposition, Cue::Preposition,
     "of in on at by for with about against between into through during before after above below from over "
     "under since until till upon among amongst across along around behind beneath beside besides beyond "
     "despite except inside near onto outside per than toward towards underneath via within without "
     "throughout amid unlike as"},
    {WordRole::Conjunction, Cue::Nothing,
     "and or but nor if because although though while whereas unless when whenever where wherever whether "
     "once lest and/or"},
    {WordRole::Auxiliary, Cue::Being,
     "be am:be is:be are:be was:be were:be been:be being:be 'm:be 're:be ain:be isn:be aren:be wasn:be "
     "weren:be"},
    {WordRole::Auxiliary, Cue::Having, "have has:have had:have having:have 've:have 'd:have"},
    {WordRole::Auxiliary, Cue::Modal,
     "do does:do did:do doing:do done:do can could may might must shall should will would ought cannot:can "
     "ca:can wo:will sha:shall 'll:will 'd:would"},
    {WordRole::Auxiliary, Cue::Being, "'s:be"},
    {WordRole::Particle, Cue::Determiner, "'s '"},
    {WordRole::Particle, Cue::To, "to"},
    {WordRole::Particle, Cue::Modal, "not n't:not"},
    {WordRole::Adverb, Cue::Adverb,
     "very too also just only even never always often here there now then again almost already still quite "
     "rather perhaps maybe ever soon yet however therefore thus hence instead otherwise moreover away so why "
     "how up out off down back together sometimes anyway nowhere everywhere somewhere else"},
    {WordRole::Interjection, Cue::Nothing, "yes oh hello hi ok okay please wow hey ah ugh oops"},
    {WordRole::Number, Cue::Adjective,
     "zero one two three four five six seven eight nine ten eleven twelve thirteen fourteen fifteen sixteen "
     "seventeen eighteen nineteen twenty thirty forty fifty sixty seventy eighty ninety hundred thousand "
     "million billion"},
    {WordRole::Preposition, Cue::Preposition, "like past", false},
};

// Words with positive and negative sentiment, by base form.
inline constexpr std::string_view kPositiveWords =
    "good great excellent wonderful amazing awesome fantastic superb perfect brilliant outstanding terrific "
    "fabulous marvelous magnificent splendid superior exceptional impressive remarkable delightful lovely "
    "beautiful nice pleasant enjoyable fun funny charming elegant stylish attractive gorgeous stunning cute "
    "happy glad pleased satisfied satisfying delighted thrilled excited exciting grateful thankful thank "
    "love like enjoy adore admire appreciate praise recommend prefer welcome cheer smile laugh win succeed "
    "success successful successfully victory triumph achieve achievement improve improvement benefit "
    "beneficial advantage gain helpful help useful valuable worth worthy worthwhile effective efficient "
    "productive reliable dependable trustworthy trust honest sincere loyal faithful fair friendly kind "
    "generous polite courteous considerate caring gentle warm patient attentive responsive professional "
    "knowledgeable competent capable skilled talented gifted clever smart intelligent wise creative "
    "innovative original fresh clean tidy neat spotless comfortable cozy cosy convenient easy easily simple "
    "smooth smoothly quick quickly fast prompt promptly swift affordable cheap inexpensive bargain free "
    "delicious tasty yummy flavorful juicy healthy safe secure sturdy durable robust solid strong powerful "
    "bright quiet calm peaceful relaxing spacious luxurious rich abundant plentiful accurate precise correct "
    "right clear clearly intuitive flawless flawlessly ideal best better favorite favourite top popular "
    "famous respected proud pride joy joyful bliss paradise heaven gem treasure pleasure hope hopeful "
    "optimistic positive inspire inspiring inspired lucky fortunate blessed bless special unique memorable "
    "unforgettable well wow yay bravo kudos congratulations";
// Matching is by whole base form, so related words can differ: "cheaply" is negative here, but
// "cheap" is in the positive list. A reading has one sentiment, 1 or -1, so a word should be in at
// most one of the two lists. Participles such as "disappointed" are listed beside "disappoint",
// because as adjectives they are their own base forms. "rip-off" is one entry, since the list is
// split at blanks and not at hyphens.
inline constexpr std::string_view kNegativeWords =
    "bad awful terrible horrible dreadful appalling atrocious abysmal disgusting gross nasty vile foul poor "
    "poorly inferior mediocre lousy crappy crap shoddy cheaply pathetic ridiculous absurd stupid dumb "
    "idiotic "
    "foolish useless worthless pointless meaningless hopeless hate dislike detest despise loathe regret "
    "complain complaint blame criticize criticism condemn reject refuse disappoint disappointed "
    "disappointing disappointment frustrate frustrated frustrating frustration annoy annoyed annoying "
    "irritate irritating upset angry anger furious mad rage sad sadly unhappy miserable depressed depressing "
    "cry fear afraid scared scary terrified worry worried anxious nervous fail failure faulty defect "
    "defective break broken damage damaged crash freeze bug buggy glitch error mistake wrong incorrect "
    "inaccurate misleading mislead lie liar dishonest fraud fraudulent scam cheat rip-off ripoff steal theft "
    "thief rob crime criminal corrupt rude impolite arrogant ignorant unfriendly unhelpful unprofessional "
    "incompetent careless lazy hostile cruel mean harsh brutal violent abuse abusive insult offend offensive "
    "slow slowly late delay delayed wait expensive overpriced costly waste wasted lose loss lost missing "
    "lack insufficient inadequate incomplete difficult hard complicated confusing confused confuse unclear "
    "vague dirty filthy messy smelly stink stinky rotten stale moldy mouldy bland tasteless greasy soggy "
    "burnt cold noisy loud cramped crowded uncomfortable painful pain hurt injury injured sick ill illness "
    "disease dangerous danger unsafe risky risk harmful harm toxic poison weak flimsy fragile unreliable "
    "unstable worst worse problem trouble issue struggle suffer disaster catastrophe nightmare mess shame "
    "shameful embarrassing embarrassed disgrace boring bored dull tedious tired exhausted ugly annoyance "
    "nuisance hassle unacceptable unfair unfortunate unfortunately unable impossible avoid sorry "
    "refund";
// Negations invert the sentiment of the words after them.
inline constexpr std::string_view kNegations =
    "not no never without neither nor hardly barely nobody nothing none n't cannot";

}  // namespace zolt

// What the start of a search for the largest likelihood needs of the rows of a group, beside the products of
// their columns.
#pragma once

namespace zolt {

struct LikelihoodTotals {
  double constant = 0;  // of the logarithm
  double weights = 0, responses = 0;
  double events = 0, trials = 0;  // and the same, weighted
  double weightedEvents = 0, weightedTrials = 0;
  double impossible = 0;  // responses

  void Merge(const LikelihoodTotals& other) {
    constant += other.constant;
    weights += other.weights;
    responses += other.responses;
    events += other.events;
    trials += other.trials;
    weightedEvents += other.weightedEvents;
    weightedTrials += other.weightedTrials;
    impossible += other.impossible;
  }
};

}  // namespace zolt

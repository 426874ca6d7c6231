// Sums over the rows of a group that the start of a maximum likelihood search needs, besides the products of
// columns.
#pragma once

namespace zolt {

struct LikelihoodTotals {
  double constant = 0;  // of the log-likelihood
  double weights = 0, responses = 0;
  double events = 0, trials = 0;  // unweighted; the next two are weighted
  double weightedEvents = 0, weightedTrials = 0;
  double impossible = 0;  // number of invalid responses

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

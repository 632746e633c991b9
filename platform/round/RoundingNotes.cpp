/*
 * Turns the flags that a run has set into orders to try next, in a fixed sequence; steep rims
 * count only if nothing was cut at openings.
 */
#include "round/RoundingNotes.h"

std::vector<RoundingOrder> RoundingNotes::FindOtherOrders() const {
  std::vector<RoundingOrder> orders;
  if (HasOddOnes) orders.push_back(RoundingOrder::OddLast);
  if (HasLedges[0]) orders.push_back(RoundingOrder::ConvexLast);
  if (HasLedges[1]) orders.push_back(RoundingOrder::ConcaveLast);
  if (HasSmallOnes) orders.push_back(RoundingOrder::SmallLast);
  if (IsAnyHeld) orders.push_back(RoundingOrder::Unheld);
  if (IsAnyFine) orders.push_back(RoundingOrder::Coarse);
  if (IsAnySteep && !IsAnyCut) orders.push_back(RoundingOrder::Steep);
  return orders;
}

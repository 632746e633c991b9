#pragma once

#include <BOPAlgo_RemoveFeatures.hxx>

// The engine's removal of faces, which joins those of the result in the end. Where it would look for ever for their border, it
// fails.
class FeatureRemoval : public BOPAlgo_RemoveFeatures {
 public:
  void Perform(const Message_ProgressRange& iProgress = {}) override;
};

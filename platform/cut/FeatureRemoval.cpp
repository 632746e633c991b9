/*
 * Runs the steps of the base class one after another, so that a JoiningGuard can stand over the
 * simplification, and turns a failure in any step into an alert.
 */
#include "cut/FeatureRemoval.h"

#include <BOPAlgo_Alerts.hxx>
#include <Message_ProgressScope.hxx>

#include "cut/JoiningGuard.h"

// The engine's own steps.
void FeatureRemoval::Perform(const Message_ProgressRange& iProgress) {
  Message_ProgressScope progress(iProgress, nullptr, 100);
  try {
    CheckData();
    if (!HasErrors()) PrepareFeatures(progress.Next(5));
    if (!HasErrors()) RemoveFeatures(progress.Next(80));
    if (HasErrors()) return;
    UpdateHistory(progress.Next(5));
    // Inside the try, so that unwinding has put the curves back before the alert is added.
    const JoiningGuard guard(myShape);  // also of the edges that are new
    SimplifyResult(progress.Next(10));
    PostTreat();
  } catch (const Standard_Failure&) {
    AddError(new BOPAlgo_AlertRemoveFeaturesFailed);
  }
}

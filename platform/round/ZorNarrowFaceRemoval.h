#pragma once

#include "geometry/ZorGeoFactory.h"
#include "topology/ZorBody.h"
#include "topology/ZorQelJournal.h"

// A ball rolls over old chamfers, small rounds, low steps, grooves and engraved letters without touching them: when a solid has
// been rounded they are gone. Strips can't run over them, so they go before, and their neighbours grow over the places.
class ZorPlatformAPI ZorNarrowFaceRemoval {
 public:
  // Radii of the fillets at convex and concave edges. Kept faces stay as they are; where only some faces are treated no other
  // one changes. What goes on smoothly from them counts with them.
  ZorNarrowFaceRemoval(ZorBody* iSolid, double iConvexRadius, double iConcaveRadius)
      : _Solid(iSolid), _ConvexRadius(iConvexRadius), _ConcaveRadius(iConcaveRadius) {}
  void SetKeptFaces(const ZorListPtr<ZorFace>& iFaces) { _Kept = iFaces; }
  void SetOnlyFaces(const ZorListPtr<ZorFace>& iFaces) { _Only = iFaces; }

  bool Run(ZorSoftwareConfiguration* iConfiguration);  // whether any has gone
  ZorBody* GetResult() const { return _Result.get(); }
  ZorQelJournalList* GetJournal() const { return _Journal; }  // from the solid to the result
  const ZorListPtr<ZorFace>& GetGoneFaces() const { return _Gone; }

 private:
  ZorBody* _Solid;
  double _ConvexRadius, _ConcaveRadius;
  ZorListPtr<ZorFace> _Kept, _Only, _Gone;
  ZorTemporary<ZorBody> _Result;
  ZorHandle<ZorQelJournalList> _Journal;
};

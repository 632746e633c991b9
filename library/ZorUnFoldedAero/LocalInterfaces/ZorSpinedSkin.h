#pragma once

#include "ZorUnFoldedAeroWireMapping.h"
#include "geodesic/ZorGeodesicPath.h"
#include "topology/ZorCellPlace.h"

// A skin in its folded or flat state. The planes across its spine cut it in sections; a place on it is told by that of its plane
// on the spine, and by the length along the section from the reference curve, which is positive on one side. Neither the skin nor
// the wires may change meanwhile.
class ZorSpinedSkin {
 public:
  using Place = ZorUnFoldedAeroWireMapping::Place;
  // The side is a direction that leads from the reference curve to its positive side. Without it, that is the side where there is
  // skin, or else the left, seen with the skin's normal. Without a reference curve the spine is one.
  ZorSpinedSkin(ZorBody* iSkin, std::shared_ptr<ZorUnFoldedAeroWireMapping> iSpine,
                std::shared_ptr<ZorUnFoldedAeroWireMapping> iReference, const ZorMathDirection* iSide);

  void SetArcs(bool iIsActive) { _HasArcs = iIsActive; }  // where sections are lines or arcs, their formula is taken
  ZorBody* GetSkin() const { return _Skin; }
  const ZorUnFoldedAeroWireMapping& GetSpine() const { return *_Spine; }
  const ZorUnFoldedAeroWireMapping& GetReference() const { return _Reference ? *_Reference : *_Spine; }
  // None when the section doesn't reach the point.
  std::optional<double> Measure(const Place& iPlace, const ZorMathPoint& iPoint) const;
  // Beyond the skin the section goes straight on. None when the plane misses the reference curve.
  std::optional<ZorMathPoint> FindPoint(const Place& iPlace, double iAcross) const;
  std::optional<ZorMathVector> GetSide(const Place& iPlace) const;  // the way that counts as positive
  // The whole way round, where the section comes back to its start.
  std::optional<double> GetGirth(const Place& iPlace) const;

  // A point past an end of the spine is told by its foot on the section there, and how far it lies from that, on the section
  // across the first one.
  struct PastEnd {
    bool IsLast;
    double Across, Beyond;
  };
  std::optional<PastEnd> MeasurePastEnd(const ZorMathPoint& iPoint) const;
  std::optional<ZorMathPoint> FindPointPastEnd(const PastEnd& iPlace) const;

 private:
  struct Section {
    ZorPlaceOnFace Start;
    ZorMathPoint Point;
    ZorMathDirection Plane;  // its normal
    ZorMathVector Side;      // the way that counts as positive
  };
  ZorPlaceOnFace FindOnSkin(const ZorMathPoint& iPoint) const;
  ZorMathVector GetLeft(const ZorPlaceOnFace& iPlace, const ZorMathVector& iAlong) const;
  std::optional<Section> FindSection(const Place& iPlace) const;
  Section FindSectionAcross(const ZorGeodesicPath& iPath, const ZorMathVector& iSide) const;
  std::optional<double> Measure(const Section& iSection, const ZorMathPoint& iPoint) const;
  struct Arc;
  std::optional<Arc> FindArc(const Section& iSection) const;
  bool IsOnSkin(const Section& iSection, const Arc& iArc, double iLength) const;
  // Ends on the section, at that length from its start.
  ZorGeodesicPath Walk(const Section& iSection, double iLength) const;
  int FindSign(const ZorMathDirection* iSide) const;

  ZorHandle<ZorBody> _Skin;
  std::shared_ptr<ZorUnFoldedAeroWireMapping> _Spine, _Reference;
  ZorGeodesicWalker _Walker;
  double _Resolution, _Longest;
  int _Sign = 1;  // of the left
  bool _HasArcs = false;
  mutable ZorPlaceOnFace _Last;
};

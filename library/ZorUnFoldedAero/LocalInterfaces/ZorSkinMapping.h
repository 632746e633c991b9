#pragma once

#include "ZorSpinedSkin.h"
#include "ZorUnFoldedAeroReportLaw.h"

// Carries points from a skin to its other state: a law tells where along the other spine, and the length across stays.
class ZorSkinMapping {
 public:
  using Place = ZorSpinedSkin::Place;
  // What one state is made of. Without spine the reference curve is one; the side may be null.
  struct State {
    ZorBody *Skin, *Reference, *Spine;
    const ZorMathDirection* Side;
  };
  // Null when a body isn't what it should be. The law is the caller's, or this object's when it is handed over.
  static std::unique_ptr<ZorSkinMapping> Create(const State& iFrom, const State& iTo, ZorUnFoldedAeroReportLaw* iLaw);
  static std::unique_ptr<ZorSkinMapping> Create(const State& iFrom, const State& iTo,
                                                std::unique_ptr<ZorUnFoldedAeroReportLaw> iLaw) {
    std::unique_ptr<ZorSkinMapping> mapping = Create(iFrom, iTo, iLaw.get());
    if (mapping) mapping->_OwnLaw = std::move(iLaw);
    return mapping;
  }

  // How points are carried: with feet on the spine that lie farther away than its end, when it bends round the point; and where
  // sections are arcs by their formula, which is quicker.
  void SetFartherFeet(bool iIsActive) { _TakesFartherFeet = iIsActive; }
  void SetArcs(bool iIsActive) {
    _From.SetArcs(iIsActive);
    _To.SetArcs(iIsActive);
  }

  const ZorSpinedSkin& GetFrom() const { return _From; }
  const ZorSpinedSkin& GetTo() const { return _To; }

  // None when the point can't be carried. The foot on the spine is told, and looked for next to the one given: that is quicker
  // along a wire, and keeps to its way. With a spine of its own, a point without foot raises "TopOpInUnFoldedAero_ERR_6909".
  std::optional<ZorMathPoint> Map(const ZorMathPoint& iPoint, std::optional<Place>& ioFoot) const;
  std::optional<ZorMathPoint> Map(const ZorMathPoint& iPoint) const {
    std::optional<Place> foot;
    return Map(iPoint, foot);
  }
  // The steps of it, for a point over the spine. Without foot there is none.
  std::optional<double> Measure(const ZorMathPoint& iPoint, std::optional<Place>& ioFoot) const;
  std::optional<ZorMathPoint> FindImage(const Place& iFoot, double iAcross) const;
  std::optional<Place> Carry(const Place& iPlace) const;  // along the spines

 private:
  using Wire = std::shared_ptr<ZorUnFoldedAeroWireMapping>;
  struct Wires {
    Wire Spine, Reference;
  };
  ZorSkinMapping(const State& iFrom, const Wires& iFromWires, const State& iTo, const Wires& iToWires,
                 ZorUnFoldedAeroReportLaw* iLaw);

  ZorSpinedSkin _From, _To;
  bool _HasOwnSpine, _TakesFartherFeet = true;
  ZorUnFoldedAeroReportLaw* _Law;
  std::unique_ptr<ZorUnFoldedAeroReportLaw> _OwnLaw;
};

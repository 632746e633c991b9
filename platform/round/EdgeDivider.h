#pragma once

#include "round/SolidSewing.h"

// When all else is done each stretch that stayed sharp though the ball has room there gets a strip of its own: the edge is
// divided at its ends, and in the end put together again where nothing came of it.
class EdgeDivider {
 public:
  EdgeDivider(const RoundingView& iView, RoundingProgress& ioProgress, const RoundingNotes& iNotes, SolidSewing& ioSewing)
      : _View(iView), _Solid(iView.Solid), _Progress(ioProgress), _Notes(iNotes), _Sewing(ioSewing) {}
  // All pieces but the stretches stay sharp. False where no edge could be divided: those with stretches are then rounded whole.
  bool Divide(const Division& iDivision);
  void DivideMixedEdges();
  void Rejoin();
  // False where nothing was exchanged, or the faces can't do with it: edges may claim to be nearer to these than they are.
  bool Exchange(const TrimSewResult& iResult);
  // Lets the next rounds round the stretches. False where there is none.
  bool ReviveStretches(bool iIsToCorners);
  void ForgetStretches() { _Known.Clear(); }  // as strips are taken back

 private:
  struct KnownStretches {
    double Radius;
    EdgeCorners Corners;
    std::vector<Stretch> Stretches;
    std::shared_ptr<std::set<double>> WithoutBall;
  };
  const std::vector<Stretch>& FindStretchesOf(int iEdge, double iRadius, const EdgeCorners& iCorners);
  void ForgetBesideNewStrips();
  void KeepAsTried(const std::vector<double>& iRadii);
  std::vector<SharpChain> FindChains() const;
  std::vector<double> FindRadii(const std::vector<SharpChain>& iChains) const;
  EdgeCorners FindCorners(int iEdge) const;
  bool RefuseShortStretches(const TopTools_MapOfShape& iPassed);
  bool IsSpoilt(const TopoDS_Shape& iPiece) const;

  const RoundingView _View;
  const SharpSolid& _Solid;
  RoundingProgress& _Progress;
  const RoundingNotes& _Notes;
  SolidSewing& _Sewing;
  NCollection_DataMap<TopoDS_Shape, KnownStretches, TopTools_ShapeMapHasher> _Known;  // by edge
  std::size_t _StripsThen = 0;                                                        // when they were found
};

#pragma once

#include "offset/MovedSkin.h"

// The curve of a moved edge: a line or circle if one fits, else a cubic refined until it does. Its curves in the parameters of
// both surfaces come from the same points.
class MovedEdgeShape {
 public:
  // An edge that begins where its faces touch leaves the guide at a right angle: there samples have to be the closer.
  enum Start { Even, CloseAtFirst, CloseAtLast };
  MovedEdgeShape(const MovedSkin& iSkin, const MovedEdge& iEdge, Start iStart = Even);
  // Before a run: corners that have slid far along the faces pull the edge off these, unless each place returns to them.
  void StayOnFaces();
  // False when the edge turns round on its way, or lies farther from its faces than that.
  bool Run(double iMostGap);
  bool IsTurnedBack() const { return _IsTurnedBack; }  // in part, against its guide: that one bends more than the edge has moved
  bool RunsToAndFro() const;                           // where it has moved farther than its guide bends
  double GetLength() const;                            // from sample to sample

  Handle(Geom_Curve) Curve;
  Handle(Geom2d_Curve) OnFaces[2];  // none on planes, which find theirs by themselves
  double First = 0, Last = 0;
  double Gap = 0;  // the largest distance between curve and surfaces
  // That of the edge. Wide ones are measured closely: the engine takes minutes to cut free-form faces beside too wide edges.
  double GetTolerance() const;

 private:
  struct Sample {
    double Param;
    gp_XYZ Point, Slope;
    gp_XY Places[2], PlaceSlopes[2];
  };
  const MovedSheet& SheetOf(int iSide) const { return _Skin.Faces[_Edge.Sides[iSide].Face].Sheet; }
  MovedSkin::Station Evaluate(double iParam, const MovedSkin::Station* iStart = nullptr) const;
  gp_XYZ ReturnToFaces(const gp_XYZ& iPoint, MovedSkin::Station& ioStation) const;
  double OnGuide(double iParam) const;
  Sample TakeSample(double iParam) const;
  void AppendSample(double iParam);
  void TakeSamples();
  void SettleEnds();
  void LeavePole(Sample& ioEnd, const Sample& iNext, const Sample& iSecond) const;
  bool FitPieces(bool iFitsCurve, double iMostGap);  // or follows it
  bool IsRough(std::size_t iPiece, double iAllowed) const;
  bool Touches(const Sample& iSample) const;
  bool IsSmoothAt(const Sample& iSample, double iAngle) const;
  bool StraightenTouching();
  static void SlopeFromNext(Sample& ioEnd, const Sample& iNext, const Sample& iSecond);
  bool IsRising() const;
  bool FitLine();
  bool FitCircle();
  void FitStraight(int iSide);
  void FollowCurve();
  void FitCubics(bool iFitsCurve);
  double DistanceTo(int iSide, double iParam, const gp_XY& iStart) const;
  double MeasureGap(std::size_t iPiece, double iRatio) const;
  double MeasureGap() const;
  static double WithReserve(double iSampled);

  const MovedSkin& _Skin;
  const MovedEdge _Edge;
  const Start _Start;
  double _Low, _High;      // on the guide
  gp_XYZ _Corrections[2];  // from its own ends to the corners
  bool _StaysOnFaces = false;
  gp_XYZ _Misses[2];         // of the corners, then
  bool _IsStraight = false;  // from corner to corner
  bool _IsFlat[2];           // no curve is needed on that side
  std::vector<Sample> _Samples;
  bool _IsTurnedBack = false;
};

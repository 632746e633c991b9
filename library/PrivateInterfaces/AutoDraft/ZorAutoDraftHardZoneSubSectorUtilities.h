#pragma once

#include <optional>
#include <vector>

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorTopOracle.h"

class ZorAutoDraftTool;

// Walks round the border of a skin, from a place on it, and turns off along each wire that crosses the way first. In the end
// there is the wire that cuts the skin. Steps answer E_FAIL when they fail.
class ZorBrindleTested ZorAutoDraftHardZoneSubSectorUtilities : public ZorOracleObject {
 public:
  // The border has the skin on its right.
  ZorAutoDraftHardZoneSubSectorUtilities(ZorTopOracle* iOracle, ZorAutoBaseThreadContext* iContext, const ZorAutoDraftTool* iTool,
                                         const ZorListPtrZorEdge& iBorderEdges, const ZorRawCollint& iOrientations,
                                         const ZorMathPoint& iOrigin);
  const char* GetClassNameW() const override;

  HRESULT Init();
  void AddCuttingBody(ZorTemporary<ZorBody> iWire) { _CuttingBodies.push_back(std::move(iWire)); }
  HRESULT FindNearestCuttingBody(bool& oIsFound, bool iFlag);  // with the flag not where edges of the way meet
  HRESULT FindFirstCutPoint(const ZorBody* iPoints, bool& oIsFound, bool iFlag);
  HRESULT SplitAtCutPoint();
  ZorTemporary<ZorBody> TakeSplitWire();  // maybe none
  void RemoveCuttingBodies();

 private:
  struct Piece {
    ZorEdge* Edge;
    int Orientation;  // along the way
    ZorEdgeCurve* Curve;
    double Start, End;  // along the way
  };
  static constexpr std::size_t NoBody = static_cast<std::size_t>(-1);
  Piece MakePiece(ZorEdge* iEdge, int iOrientation) const;
  std::optional<double> FindOn(const Piece& iPiece, const ZorMathPoint& iPoint) const;
  bool IsNear(const Piece& iPiece, double iParameter, const ZorMathPoint& iPoint) const;
  ZorTemporary<ZorBody> MakeWire(std::size_t iFrom, std::size_t iTo, int iSense = 1) const;
  bool IsBeyondOrigin(std::size_t iPiece, const ZorMathPoint& iPoint, bool iFlag) const;
  HRESULT CutWire(ZorBody* iWire, bool iKeepsEnd, ZorTemporary<ZorBody>& oPart) const;

  ZorAutoBaseThreadContext* _ThreadContext;
  int _Mode;
  bool _IsNewer;  // the way may turn off where it ends
  ZorListPtrZorEdge _BorderEdges;
  ZorRawCollint _BorderOrientations;
  std::vector<ZorTemporary<ZorBody>> _CuttingBodies;
  std::size_t _CurrentCuttingBody = NoBody;  // that the way has turned off along last
  double _Resolution;
  ZorMathPoint _Origin;
  std::vector<Piece> _Pieces;       // the way
  std::size_t _NbBorderPieces = 0;  // its first ones
  ZorTemporary<ZorBody> _SplitWire, _ContourWire;
  std::optional<ZorMathPoint> _CutPoint;
  std::size_t _CutPiece = 0;
  double _CutWay = 0;  // on it
};

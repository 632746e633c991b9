#pragma once

#include <TopTools_DataMapOfShapeInteger.hxx>
#include <TopTools_DataMapOfShapeListOfShape.hxx>
#include <optional>

#include "engine/ZorEngineAccess.h"
#include "fillet/BallRibbon.h"
#include "fillet/ZorDynFilletRibbon.h"
#include "system/ZorError.h"
#include "topology/ZorTopData.h"

// Brings a fillet into the factory. The journal's items of edges that run on a support tell by their info which wall that is: 101
// the first, 102 the second.
using WallOfEdge = TopTools_DataMapOfShapeInteger;  // 1 or 2
ZorBody* ImportFillet(ZorBody* iBody, const TopoDS_Shape& iShape, const std::vector<ZorBody*>& iInputs,
                      const ShapeHistory& iHistory, const ResultExpectation& iExpectation, const WallOfEdge& iWalls,
                      ZorTopData* iTopData);

// Ribbons alone, as one body: their normals away from the balls.
class FilletSkin {
 public:
  struct Limit {
    ZorBody* Body;
    ZorDomain* Domain;
    short Orientation;
  };
  FilletSkin(ZorBody* iBody, const std::vector<Limit>& iLimits, const std::optional<ZorMathPoint>& iHelp)
      : _Body(iBody), _Limits(iLimits), _Help(iHelp) {}

  void Add(const ZorDynFaceFaceFilletRibbon& iRibbon);
  void Add(const ZorDynRemoveFaceFilletRibbon& iRibbon);
  // With support info, the items of the tracks tell which side they lie on.
  ZorBody* Import(ZorTopData* iTopData, bool iHasSupportInfo) const;

 private:
  struct Support {
    TopoDS_Shape Shape;
    std::vector<ZorBody*> Bodies;
    double Sign;
    const ZorListPtr<ZorFace>* Faces[3];
  };
  void Add(const Support& iSupport, double iRadius);
  void Note(const TopoDS_Shape& iOrigin, const TopoDS_Shape& iImage);

  ZorBody* _Body;
  std::vector<Limit> _Limits;
  std::optional<ZorMathPoint> _Help;
  std::vector<ZorBody*> _Origins;  // whose cells the journal names
  std::vector<TopoDS_Shape> _Shells;
  TopTools_DataMapOfShapeListOfShape _Images;  // of supports and limits
  WallOfEdge _Walls;
};

// Raises with the cells to blame in its diagnosis.
[[noreturn]] void ZorRaiseForCells(const ZorRaisedError& iRaised, const ZorListPtr<ZorCell>& iCells);

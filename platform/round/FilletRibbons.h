#pragma once

#include <Bnd_Box.hxx>
#include <TopTools_DataMapOfShapeInteger.hxx>
#include <TopTools_DataMapOfShapeListOfShape.hxx>
#include <functional>
#include <optional>

#include "cut/TrimSew.h"
#include "engine/ZorEngineAccess.h"
#include "round/BallRibbon.h"
#include "round/SolidRounder.h"
#include "round/ZorDynFilletRibbon.h"
#include "system/ZorError.h"
#include "topology/ZorTopData.h"

// Brings a fillet into the factory. The journal's items of edges that run on a support tell by their info which wall that is: 101
// the first, 102 the second.
using WallOfEdge = TopTools_DataMapOfShapeInteger;  // 1 or 2
ZorBody* ImportFillet(ZorBody* iBody, const TopoDS_Shape& iShape, const std::vector<ZorBody*>& iInputs,
                      const ShapeHistory& iHistory, const ResultExpectation& iExpectation, const WallOfEdge& iWalls,
                      ZorTopData* iTopData);

// The same for a body with rounded or cut edges. Raises where one of those asked for was left, or none was sharp.
ZorBody* ImportRounded(ZorBody* iBody, const RoundedSolid& iRounded, const ZorListPtr<ZorEdge>& iAsked, bool iHasSupportInfo,
                       ZorTopData* iTopData);

// A body of that shape to look at, without a history.
ZorBody* ImportTrial(ZorBody* iBody, const TopoDS_Shape& iShape);

// Ribbons between faces of one body or of several, for one result.
class FilletRibbons {
 public:
  struct Limit {
    ZorBody* Body;
    ZorDomain* Domain;
    short Orientation;
  };
  FilletRibbons(ZorBody* iBody, const std::vector<Limit>& iLimits, const std::optional<ZorMathPoint>& iHelp)
      : _Body(iBody), _Limits(iLimits), _Help(iHelp) {}

  // Over consumed faces a section has two arcs: with a face for each of them, instead of one that bends where they meet.
  void PartArcs() { _IsParted = true; }

  // On neighbours, a ribbon ends on the face beyond the support that ends, else at the support's end.
  void Add(const ZorDynFaceFaceFilletRibbon& iRibbon, bool iEndsOnNeighbours);
  void Add(const ZorDynRemoveFaceFilletRibbon& iRibbon, bool iEndsOnNeighbours);
  void Add(const ZorDynEdgeFilletRibbon& iRibbon, bool iEndsOnNeighbours, bool iIsLinear);

  // Alone, with their normals away from the balls. With support info, the journal's items of tracks tell which side they lie on.
  ZorBody* ImportSkin(ZorTopData* iTopData, bool iHasSupportInfo) const;
  // Sewn into the body. Null when they don't go in as they are; of several some may go in without the others.
  ZorBody* ImportBody(ZorTopData* iTopData, bool iHasSupportInfo, bool iIsPartial);
  // Sharp edges between the supports that the ribbons run along; none when one has no such edge.
  std::vector<EdgeToRound> FindEdges() const;
  [[noreturn]] void RaiseForSupports() const;

 private:
  struct Support {
    TopoDS_Shape Shape;
    std::vector<ZorBody*> Bodies;
    double Sign;
    ZorListPtr<ZorFace> Faces[3];
    std::optional<ZorMathPoint> Help = {};
    std::vector<RadiusPlace> Places = {};
    bool IsLinear = false;
  };
  void Add(const Support& iSupport, double iRadius, bool iEndsOnNeighbours);
  void Note(const TopoDS_Shape& iOrigin, const TopoDS_Shape& iImage);
  std::vector<ZorCell*> FindTouched() const;
  TrimSewResult Sew(std::vector<Bnd_Box>& oBadPlaces) const;
  std::vector<TopoDS_Shape> FindLost(const TrimSewResult& iSewn) const;
  bool LeaveOut(const std::vector<Bnd_Box>& iBadPlaces);

  ZorBody* _Body;
  std::vector<Limit> _Limits;
  std::optional<ZorMathPoint> _Help;
  bool _IsParted = false;
  std::vector<ZorBody*> _Origins;  // whose cells the journal names
  ZorListPtr<ZorCell> _Supports;
  struct Shell {
    TopoDS_Shape Shape;  // as it stands in a solid
    bool IsOutside;      // the ball
    Support Of;
    double Radius;
    double Largest;  // where it varies, as over consumed faces
  };
  std::vector<Shell> _Shells;
  TopTools_DataMapOfShapeListOfShape _Images;  // of supports and limits
  WallOfEdge _Walls;
  TrimSewOptions _Options;
};

std::function<void(const TopoDS_Shape&, TopTools_ListOfShape&)> AnswerFrom(const TopTools_DataMapOfShapeListOfShape& iImages);

// The edges of the ribbon, each with its radius; raises for what can't be. Between vertices a radius varies straight or smoothly.
std::vector<EdgeToRound> GetRadii(const ZorDynEdgeFilletRibbon& iRibbon, const ZorBody* iBody, bool iIsLinear = false);

// Raises for a radius or length that nothing can have.
void CheckLength(double iLength);

// Raises with the cells to blame in its diagnosis. Texts are the message's parameters, in order.
[[noreturn]] void ZorRaiseForCells(const ZorRaisedError& iRaised, const ZorListPtr<ZorCell>& iCells,
                                   std::initializer_list<const char*> iTexts = {});

/*
 * Rounds edges of a body, or makes a fillet skin from ribbons between faces. RunOperator checks
 * the input first, then runs RoundBody if there are ribbons along edges and MakeSkin otherwise,
 * both inside CallEngine, and sets what they return as the result. RoundBody also turns the
 * engine's links between old and new shapes into the answers that the import asks for.
 */
#include "fillet/ZorDynSolidFilletQel.h"

#include "engine/ZorEngineAccess.h"
#include "fillet/FilletSkin.h"
#include "fillet/SolidRounder.h"
#include "system/ZorNamedErrors.h"

ZorImplementClass(ZorDynSolidFilletQel, 1, ZorDynSolidXQel, "ZorNull");

ZorDynSolidFilletQel::ZorDynSolidFilletQel(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody)
    : ZorDynSolidXQel(iFactory, iTopData, iBody) {}
ZorDynSolidFilletQel::~ZorDynSolidFilletQel() = default;

void ZorDynSolidFilletQel::AddLimitingElement(ZorBody* iBody, ZorDomain* iDomain, short iOrientation, int iMode,
                                              ZorDynFillFunction iFillFunction) {
  if (!iBody || !iDomain) ZorRaise(ZorErrors::TopOpInNull);
  if (iDomain->GetDimension() != 2) ZorRaise(ZorErrors::TopOpInInvalidDimension);
  _Limits.push_back({ZorHandle<ZorBody>(iBody), iDomain, iOrientation, iMode, iFillFunction});
}

// One entry for each limit, so a body that limits twice is listed twice.
ZorListPtr<ZorBody> ZorDynSolidFilletQel::GetFurtherBodies() const {
  ZorListPtr<ZorBody> bodies;
  for (const Limit& limit : _Limits) bodies.Append(limit.Body);
  return bodies;
}

int ZorDynSolidFilletQel::RunOperator() {
  if (!GetInputBody()) ZorRaise(ZorErrors::TopOpInNull);
  if (_VertexBlends.Size() > 0) ZorRaiseNotImplemented("fillet with vertex blends");
  const int ribbons = _EdgeRibbons.Size() + _FaceFaceRibbons.Size() + _RemoveFaceRibbons.Size();
  if (ribbons == 0) ZorRaise(ZorErrors::TopOpInNull);
  // Ribbons along edges don't mix with the others: two of them and one between faces give 2 < 3
  // and raise.
  if (_EdgeRibbons.Size() > 0 && _EdgeRibbons.Size() < ribbons) ZorRaise(ZorErrors::TopOpInInvalidOperator);
  ZorBody* result = nullptr;
  CallEngine("fillet", [&] { result = _EdgeRibbons.Size() > 0 ? RoundBody() : MakeSkin(); });
  SetResult(result);
  return 0;
}

ZorBody* ZorDynSolidFilletQel::MakeSkin() {
  std::vector<FilletSkin::Limit> limits;
  for (const Limit& limit : _Limits) limits.push_back({limit.Body, limit.Domain, limit.Orientation});
  FilletSkin skin(GetInputBody(), limits, _HelpPoint);
  for (const ZorDynFaceFaceFilletRibbon* ribbon : _FaceFaceRibbons) skin.Add(*ribbon);
  for (const ZorDynRemoveFaceFilletRibbon* ribbon : _RemoveFaceRibbons) skin.Add(*ribbon);
  return skin.Import(GetTopData(), _HasSupportInfo);
}

ZorBody* ZorDynSolidFilletQel::RoundBody() {
  ZorBody* const body = GetInputBody();
  std::vector<EdgeToRound> asked;
  ZorListPtr<ZorEdge> edges;
  for (const ZorDynEdgeFilletRibbon* ribbon : _EdgeRibbons) {
    if (ribbon->IsVariable()) ZorRaiseNotImplemented("fillet with a variable radius");
    for (ZorEdge* edge : ribbon->GetSupport()) {
      if (!edge || !body->Contains(edge)) ZorRaise(ZorErrors::TopOpInNull);
      const double radius = ribbon->GetRadiusOf(edge);
      // Written as a negation so that a radius that isn't a number is turned down too.
      if (!(radius > 0)) ZorRaise(ZorErrors::TopOpInTooSmallLength);
      asked.push_back({TopoDS::Edge(ShapeOf(edge)), radius});
      // Kept beside the engine's list, because an error has to name the edges of the body and not
      // those of the engine.
      edges.Append(edge);
    }
  }
  // Comes after the loop, so faulty edges and radii are reported first.
  if (_IsSkinAlone) ZorRaiseNotImplemented("ribbons along edges without the body");
  const RoundedSolid rounded = RoundEdges(ShapeOf(body), asked);
  ZorListPtr<ZorCell> left;
  // IsSame disregards orientation, which may differ between the engine's answer and the edge asked
  // for.
  for (const TopoDS_Edge& edge : rounded.Left)
    for (ZorEdge* each : edges)
      if (edge.IsSame(ShapeOf(each))) left.Append(each);
  // A single edge that couldn't be rounded fails the whole run; no partly rounded body is
  // returned.
  if (left.Size() > 0) ZorRaiseForCells(ZorErrors::TopOpIntAllGeo, left);

  TopTools_DataMapOfShapeListOfShape modified, generated;
  WallOfEdge walls;
  for (const RoundedSolid::Link& link : rounded.Links) {
    // An origin can have several images. Links from one face to A and to B end up as one list of
    // both, and the empty list is bound first so that ChangeFind has something to find.
    TopTools_DataMapOfShapeListOfShape& images = link.IsNew ? generated : modified;
    if (!images.IsBound(link.Origin)) images.Bind(link.Origin, {});
    images.ChangeFind(link.Origin).Append(link.Image);
    if (link.Wall > 0 && _HasSupportInfo) walls.Bind(link.Image, link.Wall);
  }
  // The answers refer to the maps and don't copy them, so the maps must live until the import is
  // done. A shape without images adds nothing to the list.
  const auto answerFrom = [](const TopTools_DataMapOfShapeListOfShape& iImages) {
    return [&iImages](const TopoDS_Shape& iOld, TopTools_ListOfShape& oImages) {
      if (const TopTools_ListOfShape* const images = iImages.Seek(iOld))
        for (const TopoDS_Shape& image : *images) oImages.Append(image);
    };
  };
  ResultExpectation expectation;
  expectation.Dimension = 3;
  expectation.ClosedShells = true;
  return ImportFillet(body, rounded.Shape, {body}, {answerFrom(modified), answerFrom(generated)}, expectation, walls,
                      GetTopData());
}

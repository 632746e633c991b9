/*
 * Wraps cells in new bodies, by two roads. Single cells and lists of faces go straight to the
 * topology builder, while lists whose connections matter get an empty body that the domain routine
 * then fills. Missing input ends in a null body before anything is created. The disk makes its own
 * vertices, edges and face, and raises an error when the radius is too small.
 */
#include "build/ZorBodyOfCells.h"

#include "build/ZorTopDomains.h"
#include "math/ZorMathConstants.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorOperatorDoor.h"
#include "topology/ZorTopBuilder.h"

static ZorBody* CreateBodyOfOne(ZorCell* iCell, ZorGeoFactory* iFactory) {
  return iCell && iFactory ? ZorTopBuilder(iFactory).CreateBody(ZorListPtr<ZorCell>(iCell)) : nullptr;
}
ZorBody* CreateBodyMonoVertex(ZorVertex* iVertex, ZorGeoFactory* iFactory, ZorBody*, int) {
  return CreateBodyOfOne(iVertex, iFactory);
}
ZorBody* CreateBodyMonoWireMonoEdge(ZorEdge* iEdge, ZorGeoFactory* iFactory, ZorBody*, int) {
  return CreateBodyOfOne(iEdge, iFactory);
}
ZorBody* CreateBodyMonoShellMonoFace(ZorFace* iFace, ZorGeoFactory* iFactory, ZorBody*, int) {
  return CreateBodyOfOne(iFace, iFactory);
}

ZorBody* CreateBodyMonoShellMultiFace(const ZorListPtr<ZorFace>& iFaces, const ZorRawCollint& iOrientations,
                                      ZorGeoFactory* iFactory) {
  // Positions count from 1, so a result above 0 means that the list holds a null face.
  if (!iFactory || iFaces.Size() == 0 || iFaces.Locate(nullptr) > 0) return nullptr;
  std::vector<short> orientations;
  // The list may be shorter than the faces: three faces with the single entry -1 get the senses
  // -1, 1, 1.
  for (int i = 1; i <= iFaces.Size(); i++)
    orientations.push_back(i <= iOrientations.Size() && iOrientations[i] == -1 ? short{-1} : short{1});
  return ZorTopBuilder(iFactory).CreateBody(iFaces, orientations.data());
}

static ZorBody* CreateConnected(const ZorListPtr<ZorCell>& iCells, ZorGeoFactory* iFactory) {
  if (!iFactory || iCells.Size() == 0 || iCells.Locate(nullptr) > 0) return nullptr;
  ZorBody* const body = iFactory->CreateBody();
  ZorCreateTopCreateDomains(body, iCells, nullptr, nullptr, nullptr);
  return body;
}
ZorBody* CreateBodyFromEdges(const ZorListPtr<ZorEdge>& iEdges, ZorGeoFactory* iFactory) {
  return CreateConnected(iEdges, iFactory);
}
ZorBody* ZorTopBodyTools::BuildBody(const ZorListPtr<ZorCell>& iCells, int iFreezeMode, int) {
  // The first cell supplies the factory. With an empty list or a null first cell there is none,
  // and CreateConnected gives null.
  ZorBody* const body = CreateConnected(iCells, iCells.GetOrNull(1) ? iCells[1]->GetFactory() : nullptr);
  if (body && iFreezeMode == 1) body->Freeze();
  return body;
}

// Edges have two vertices, so the circle is cut in two.
ZorBody* ZorCreateCircularBody(ZorGeoFactory* iFactory, const ZorMathPoint& iCentre, ZorPlane* iPlane, double iRadius,
                               ZorTopData*) {
  if (!iFactory || !iPlane) return nullptr;
  // Written as a negation so that a radius that is not a number is refused too.
  if (!(iRadius > iFactory->GetResolution())) ZorRaiseWithFigures(ZorErrors::TopOpInTooSmallLength, {iRadius});
  const ZorMathPlane plane = iPlane->GetMathPlane();
  ZorTopBuilder builder(iFactory);
  ZorCircle* const circle =
      iFactory->CreateCircle(ZorMathPlane(iCentre, plane.GetFirstDirection(), plane.GetSecondDirection()), iRadius);
  const double start = circle->GetLimits().GetLow().GetValue();
  ZorVertex* const vertices[] = {builder.CreateVertex(circle->EvalPoint(start)),
                                 builder.CreateVertex(circle->EvalPoint(start + ZorPI))};
  ZorDomain* const loop = builder.CreateDomain(1);
  // Half 0 runs from the first vertex to the second, half 1 from start + pi to start + 2 pi and
  // back to the first. Sharing the two vertices closes the loop.
  for (const int half : {0, 1}) {
    const ZorCrvLimits part(circle->CreateParam(start + half * ZorPI), circle->CreateParam(start + (half + 1) * ZorPI), 0);
    ZorEdgeCurve* const curve = iFactory->CreateSimCurve(circle, &part);
    loop->AddCell(builder.CreateEdge(curve, 1, vertices[half], curve->GetLimits().GetLow(), vertices[1 - half],
                                     curve->GetLimits().GetHigh()),
                  1);
  }
  return builder.CreateBody(ZorListPtr<ZorCell>(builder.CreateFace(iPlane, 1, ZorListPtr<ZorDomain>(loop))));
}

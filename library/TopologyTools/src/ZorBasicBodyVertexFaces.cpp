/*
 * Finds the place of a vertex on a list of faces, or the nearest place on them, and gives the
 * point, surface parameters, face and oriented normal there. Init runs in the constructor: it
 * first looks for a face that carries the vertex and, failing that, measures either the whole skin
 * at once or face by face. _Place, _Distance and _ResultType hold the outcome, and a face index of
 * 0 means that no face was found.
 */
#include "TopologyTools/ZorBasicBodyVertexFaces.h"

#include "ZorBasicTopErrors.h"
#include "ZorTopPointOperator.h"
#include "build/ZorTopDomains.h"
#include "search/ZorDistanceMinBodyBody.h"
#include "search/ZorFacePosition.h"
#include "search/ZorPointSolutions.h"
#include "stream/ZorQelVersionLevel.h"

namespace {

// Takes the cells out of a body before it goes: those that no other body holds would go with it.
struct CellReturn {
  ZorBody& Body;
  ~CellReturn() {
    // Cell 1 is taken until none is left, since the count shrinks with the removals.
    for (int i = 1; i <= Body.GetNumberOfDomains(); i++)
      for (ZorDomain* const domain = Body.GetDomain(i); domain->GetNumberOfCells() > 0;) domain->RemoveCell(domain->GetCell(1));
  }
};

}  // namespace

ZorBasicBodyVertexFaces::ZorBasicBodyVertexFaces(const ZorGeoFactory* iFactory, const ZorVertex* iVertex,
                                                 const ZorListPtrZorFace* iFaces, const short* iOrientations)
    : ZorBasicBodyVertexFaces(iFactory, nullptr, iVertex, iFaces, iOrientations) {}

ZorBasicBodyVertexFaces::ZorBasicBodyVertexFaces(const ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorVertex* iVertex,
                                                 const ZorListPtrZorFace* iFaces, const short* iOrientations)
    : ZorTopOperator(const_cast<ZorGeoFactory*>(iFactory), iTopData),
      _Vertex(iVertex),
      _Faces(iFaces),
      _Orientations(iOrientations),
      _Distance(ZorMathInfinite) {
  SetJournal(nullptr);
  Init();
}

ZorBasicBodyVertexFaces::~ZorBasicBodyVertexFaces() = default;

ZorBasicBodyVertexFaces::ResultType ZorBasicBodyVertexFaces::GetMathPoint(ZorMathPoint& oPoint, ZorSurParam& oParam) const {
  oPoint = _Place.Point;
  oParam = _Place.Param;
  return _ResultType;
}

void ZorBasicBodyVertexFaces::GetFace(ZorFace*& oFace) const {
  if (_Faces && _Place.FaceIndex >= 1 && _Place.FaceIndex <= _Faces->Size()) oFace = (*_Faces)[_Place.FaceIndex];
}

void ZorBasicBodyVertexFaces::GetOrientedNormalAtPoint(ZorMathDirection& oNormal) const {
  // Without a found face oNormal keeps the caller's value, while a null face at a found index is
  // an internal error.
  if (_Place.FaceIndex == 0) return;
  ZorFace* face = nullptr;
  GetFace(face);
  if (!face) ZorRaiseBasicTop<ZorBasicTopInternalError>(ZorBasicTopInternalError::Internal, {});
  ZorMathDirection normal;
  face->GetNormal(_Place.Param, normal);
  // Face 3 has its orientation in entry 2. Without an array the normal stays as the face gives it.
  oNormal = _Orientations && _Orientations[_Place.FaceIndex - 1] == -1 ? -normal : normal;
}

void ZorBasicBodyVertexFaces::Init() {
  if (!GetFactory()) {
    ZorQelnull();
    return;
  }
  // In the face by face search a place must be nearer than this length to count at all.
  _Distance = ZorGetTolerance(GetFactory()).LargeLength();
  _VertexPoint = _Vertex ? _Vertex->GetPoint() : nullptr;
  if (!_Faces) return;
  if (!_VertexPoint) {
    ZorQelnull();
    return;
  }

  ZorEdge* border = nullptr;
  ZorCrvParam onBorder;
  Place place;
  ZorSearchPointOnFaces(GetFactory(), GetTopData(), *_Faces, _Vertex, place.Param, place.FaceIndex, onBorder, border);
  // An index within the list means that this face carries the vertex, so the vertex's own point is
  // taken, at distance 0.
  if (place.FaceIndex >= 1 && place.FaceIndex <= _Faces->Size()) {
    place.Point = _VertexPoint->GetMathPoint();
    _Place = place;
    _Distance = 0;
    _ResultType = ZorIBasicBodyFactory::ResultOnFace;
    return;
  }

  const int level = GetQelLevel(GetTopData()->GetSoftwareConfiguration(), "Compute Distance Min");
  // The skin is built with the orientations, so without them the faces are measured one by one at
  // any level.
  if (_Orientations && level >= ZorQelVersionLevel_PointOnSurface_OptimisedComputation)
    FindNearestOnSkin();
  else
    FindNearestFace();
  if (_Place.FaceIndex) _ResultType = ZorIBasicBodyFactory::ResultNearestOnFace;
}

// Face by face. The first of equal ones stays; one whose distance can't be computed is no candidate.
void ZorBasicBodyVertexFaces::FindNearestFace() {
  for (int i = 1; i <= _Faces->Size(); i++) {
    // No point of a face is nearer than its box, so a box at or beyond the best distance spares
    // the computation. A null face goes on to EvalDistanceMin, which reports it and gives nothing.
    if ((*_Faces)[i] && (*_Faces)[i]->GetBoundingBox().DistanceTo(_VertexPoint->GetMathPoint()) >= _Distance) continue;
    double distance = 0;
    std::optional<Place> place = EvalDistanceMin((*_Faces)[i], distance);
    if (!place || !(distance < _Distance)) continue;
    place->FaceIndex = i;
    _Place = *place;
    _Distance = distance;
  }
}

// One distance for all faces, which is quicker than one for each.
void ZorBasicBodyVertexFaces::FindNearestOnSkin() {
  ZorGeoFactory* const factory = GetFactory();
  const ZorMathPoint& point = _VertexPoint->GetMathPoint();
  const ZorTemporary<ZorBody> vertexBody(ZorCreateTopPointXYZ(factory, GetTopData(), point.X, point.Y, point.Z));
  const ZorTemporary<ZorBody> skin(factory->CreateBody());
  // Declared after skin and so destroyed before it: the faces leave the body while it still
  // exists.
  const CellReturn facesStay{*skin};
  ZorCreateTopCreateDomains(skin.get(), *_Faces, _Orientations, nullptr, GetTopData());
  if (skin->GetNumberOfDomains() == 0) return;
  const std::unique_ptr<ZorDistanceMinBodyBody> nearest(
      ZorCreateDistanceMinTopo(factory, GetTopData(), skin.get(), vertexBody.get(), 1));
  if (!nearest) return;
  nearest->SetPointComputationMode(1);
  nearest->Run();
  ZorPoint *foot = nullptr, *onVertex = nullptr;
  nearest->GetPoints(foot, onVertex);
  // Both points are held from here on, so the early return below releases them too.
  const ZorTemporary<ZorPoint> first(foot), second(onVertex);
  ZorCell *support = nullptr, *vertex = nullptr;
  nearest->GetSupportCells(support, vertex);
  if (!foot || !support) return;

  // The support may be a face or a cell in the boundary of one. For an edge shared by faces 2 and
  // 5 the loop stops at 2, the first in the list.
  for (int i = 1; i <= _Faces->Size(); i++) {
    const ZorFace* const face = (*_Faces)[i];
    if (!face || (face != support && !face->GetBoundary(support->GetDimension()).Locate(support))) continue;
    _Place = {i, FindParam(*face, *foot), foot->GetMathPoint()};
    _Distance = nearest->GetDistance();
    return;
  }
}

// Of a point that lies on the face, within the tolerance of its border.
ZorSurParam ZorBasicBodyVertexFaces::FindParam(const ZorFace& iFace, const ZorPoint& iPoint) {
  const std::unique_ptr<ZorDistanceMinPtSur> nearest(
      ZorCreateDistanceMin(GetFactory(), GetTopData()->GetSoftwareConfiguration(), &iPoint, iFace.GetSurface(), 1, 1));
  nearest->SetLimits(*iFace.GetLimits());
  nearest->Run();
  return nearest->GetParam(1);
}

// Nothing when the distance can't be computed.
std::optional<ZorBasicBodyVertexFaces::Place> ZorBasicBodyVertexFaces::EvalDistanceMin(const ZorFace* iFace, double& oDistance) {
  if (!iFace) {
    ZorQelnull();
    return std::nullopt;
  }
  ZorGeoFactory* const factory = GetFactory();
  ZorSoftwareConfiguration* const configuration = GetTopData()->GetSoftwareConfiguration();
  Place place;
  ZorSurface* const surface = iFace->GetSurface();
  const std::unique_ptr<ZorDistanceMinPtSur> toSurface(ZorCreateDistanceMin(factory, configuration, _VertexPoint, surface, 1, 0));
  if (!toSurface || toSurface->GetNumberOfPoints() == 0) return std::nullopt;
  place.Param = toSurface->GetParam(1);
  // A side of -1 means here that the foot falls on the face, and then the distance to the surface
  // is also that to the face.
  if (ZorFindPosition(iFace, place.Param).Side == -1) {
    oDistance = toSurface->GetDistance(1);
    place.Point = surface->EvalPoint(place.Param);
    return place;
  }

  // The foot lies beside the face: then the nearest point is on its border, which may be that of a hole.
  bool isFound = false;
  // Edges of all loops compete: with 3 and 2.5 the second wins, and a later one at 2.5 changes
  // nothing, since the test is strict. oDistance is written only once an edge has given a point.
  for (const ZorDomain* loop : iFace->GetOwnDomains())
    for (const ZorEdge* edge : loop->GetCells<ZorEdge>()) {
      const std::unique_ptr<ZorDistanceMinPtCrv> toEdge(
          ZorCreateDistanceMin(factory, configuration, _VertexPoint, edge->GetEdgeCurve(), 1));
      if (!toEdge) continue;
      toEdge->SetLimits(edge->GetLimits());
      toEdge->Run();
      if (toEdge->GetNumberOfPoints() == 0 || (isFound && !(toEdge->GetDistance(1) < oDistance))) continue;
      oDistance = toEdge->GetDistance(1);
      place.Point = edge->GetEdgeCurve()->Eval(toEdge->GetParam(1)).Point;
      isFound = true;
    }
  if (!isFound) return std::nullopt;
  // The edge gave a curve parameter, so the surface parameters are computed anew from the point,
  // by way of a passing ZorPoint that FindParam needs.
  const ZorTemporary<ZorPoint> foot(factory->CreatePoint(place.Point));
  place.Param = FindParam(*iFace, *foot);
  return place;
}

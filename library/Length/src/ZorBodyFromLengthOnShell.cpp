/*
 * Walks a given length over a shell from an origin vertex in a given direction and makes a body of
 * one vertex at the place reached. Run calls RunOperator, which locates the origin on a face, then
 * follows a geodesic or, for a length within the resolution, builds the body at the origin, in a
 * way that depends on the version level. Helper operators work on silent copies of the top data,
 * and the journal is written at the end, once there is a result.
 */
#include "ZorBodyFromLengthOnShell.h"

#include <cmath>

#include "TopologyTools/ZorBasicBodyVertexFaces.h"
#include "TopologyTools/ZorOrientedCells.h"
#include "TopologyTools/ZorTopBasicTools.h"
#include "ZorBasicTopErrors.h"
#include "cut/ZorTopologicalOperator.h"
#include "geodesic/ZorGeodesicPath.h"
#include "project/ZorHybProject.h"
#include "search/ZorFacePosition.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorOperatorDoor.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"

// A negative length turns the direction round: -5 along (1, 0, 0) is stored as 5 along (-1, 0, 0).
// The length type plays no part. A null origin raises here, while a null shell is noticed in
// RunOperator. With a skill of 0 the operator runs at once.
ZorBodyFromLengthOnShell::ZorBodyFromLengthOnShell(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorBody* iShell,
                                                   const ZorBody* iOrigin, const ZorMathDirection& iDirection, double iLength,
                                                   ZorLengthType, ZorSkillValue iSkill)
    : ZorTopOperator(iFactory, iTopData),
      _Container(iFactory),
      _Shell(const_cast<ZorBody*>(iShell)),
      _Direction(iLength < 0 ? -iDirection : iDirection),
      _Length(std::abs(iLength)) {
  ZorBodyFromLengthOnShell::SetVertex(iOrigin);
  if (iSkill == 0) ZorBodyFromLengthOnShell::Run();
}

static ZorTopData TopDataOf(ZorQelJournalList* iJournal) {
  ZorTopData topData;
  topData.SetJournal(iJournal);
  return topData;
}
// The top data made for the journal lives until the delegated constructor has ended, and so
// through the run that a skill of 0 starts there.
ZorBodyFromLengthOnShell::ZorBodyFromLengthOnShell(ZorGeoFactory* iFactory, const ZorBody* iShell, const ZorBody* iOrigin,
                                                   const ZorMathDirection& iDirection, double iLength, ZorLengthType iType,
                                                   ZorSkillValue iSkill, ZorQelJournalList* iJournal)
    : ZorBodyFromLengthOnShell(iFactory, std::make_unique<ZorTopData>(TopDataOf(iJournal)).get(), iShell, iOrigin, iDirection,
                               iLength, iType, iSkill) {}

void ZorBodyFromLengthOnShell::SetShell(const ZorBody* iShell) {
  if (!iShell) ZorRaiseBasicTop<ZorBasicTopInputError>(ZorBasicTopInputError::NullPointer, {" --- THE SHELL --- "});
  _Shell = const_cast<ZorBody*>(iShell);
}
void ZorBodyFromLengthOnShell::SetVertex(const ZorBody* iOrigin) {
  if (!iOrigin) ZorRaiseBasicTop<ZorBasicTopInputError>(ZorBasicTopInputError::NullPointer, {" --- THE VERTEX --- "});
  _Origin = const_cast<ZorBody*>(iOrigin);
}
void ZorBodyFromLengthOnShell::SetFactory(ZorGeoFactory* iFactory) {
  if (!iFactory) ZorRaiseBasicTop<ZorBasicTopInputError>(ZorBasicTopInputError::NullPointer, {" --- THE FACTORY --- "});
  _Container = iFactory;
}

// Raises if the first domain of the shell is not of dimension 2, if the origin body has no vertex
// or if that vertex lies on no face, so a place that is returned has a face.
ZorBodyFromLengthOnShell::Place ZorBodyFromLengthOnShell::FindOrigin() {
  if (_Shell->GetNumberOfDomains() == 0 || _Shell->GetDomain(1)->GetDimension() != 2)
    ZorRaise(ZorErrors::TopOpInNotShell_ERR_5016);
  ZorVertex* vertex = nullptr;
  ZorTopBasicTools::GetVertexOfBody(_Origin, vertex);
  if (!vertex) ZorRaise(ZorErrors::TopOpInNull);
  // Has to outlive the locator, which is given pointers to its cells and orientations.
  const ZorOrientedCells<ZorFace> shell(_Shell);
  ZorTopData silent = GetTopData()->GetSilentCopy();
  const ZorBasicBodyVertexFaces locator(_Container, &silent, vertex, &shell.Cells, shell.Orientations.data());
  Place place;
  locator.GetMathPoint(place.Point, place.Param);
  locator.GetFace(place.Face);
  if (!place.Face) {
    const ZorMathPoint apart = vertex->GetMathPoint();
    ZorRaiseWithFigures(ZorErrors::TopOpInPtNotLyingOnShell_ERR_7042, {apart.X, apart.Y, apart.Z});
  }
  return place;
}

// On a vertex that is there already it is that one.
ZorVertex* ZorBodyFromLengthOnShell::CreateVertexOnShell(const ZorPlaceOnFace& iPlace) {
  const ZorFacePosition position = ZorFindPosition(iPlace.Face, iPlace.Param);
  ZorCell* on = iPlace.Face;
  ZorTemporary<ZorPoint> point(_Container->CreatePoint(iPlace.Face->GetSurface(), iPlace.Param));
  // On an edge there are two cases. Within the resolution of one of its ends, that end is returned
  // and nothing is split. Elsewhere the point is made anew on the edge's curve, and the edge is
  // split instead of the face.
  if (position.Side == 0 && position.Edge) {
    for (ZorVertex* end : {position.Edge->GetStartVertex(), position.Edge->GetEndVertex()})
      if (end && end->GetMathPoint().DistanceTo(point->GetMathPoint()) <= _Container->GetResolution()) return end;
    on = position.Edge;
    point.reset(_Container->CreatePoint(position.Edge->GetEdgeCurve(), position.Param));
  }
  ZorVertex* const vertex = ZorTopBuilder(_Container).CreateVertex(point.get());
  ZorTopData silent = GetTopData()->GetSilentCopy();
  short status = 0;
  ZorTopologicalOperator(_Container, &silent).SplitVertex(_Shell, on, vertex, point.get(), status);
  return vertex;
}

ZorBody* ZorBodyFromLengthOnShell::ProjectOrigin() {
  ZorTopData silent = GetTopData()->GetSilentCopy();
  const std::unique_ptr<ZorHybProject> projection(ZorCreateTopEuclideanProjection(_Container, &silent, _Origin, _Shell, nullptr));
  projection->Run();
  return projection->GetResult();
}

// Gives one of three results by version level: at first the projection of the origin onto the
// shell, then a free vertex at the place found, and last a vertex that is part of the shell's own
// cells. Changing the order of the tests would change what older levels get.
ZorBody* ZorBodyFromLengthOnShell::CreateBodyAtOrigin(const Place& iOrigin) {
  const int level = GetQelLevel(GetTopData()->GetSoftwareConfiguration(), "BodyFromLengthOnShell_DistNull");
  if (level < ZorQelVersionLevel_BodyFromLengthOnShell_DistNull) return ProjectOrigin();
  ZorTopBuilder builder(_Container);
  const bool isOnShell = level >= ZorQelVersionLevel_PointOnShell_OriginOnSupport;
  return builder.CreateBody(ZorListPtrZorCell(isOnShell ? CreateVertexOnShell(iOrigin) : builder.CreateVertex(iOrigin.Point)));
}

int ZorBodyFromLengthOnShell::Run() {
  return ZorCallOperator([this] { return RunOperator(); });
}

int ZorBodyFromLengthOnShell::RunOperator() {
  // Cleared first, so that a run that fails does not leave the result of an earlier one.
  SetResult(nullptr);
  if (!_Container || !_Shell) {
    ZorQelnull();
    return 99;
  }
  const double resolution = _Container->GetResolution();
  const Place origin = FindOrigin();
  if (_Length > resolution) {
    const ZorGeodesicPath path = ZorGeodesicWalker(_Shell).Walk(origin.Face, origin.Param, _Direction, _Length);
    // The walk may end before the full length. With a length of 10 and a resolution of 0.001, a
    // path of 9.9995 is accepted, while one of 9.99 returns 1 without a result.
    if (path.Pieces.empty() || path.Length < _Length - resolution) return 1;
    ZorVertex* const end = CreateVertexOnShell({path.EndFace, path.EndParam});
    SetResult(ZorTopBuilder(_Container).CreateBody(ZorListPtrZorCell(end)));
  } else {
    SetResult(CreateBodyAtOrigin(origin));
  }
  if (!_Result) {
    ZorQelnull();
    return -999;
  }
  // Reached with a result at hand, so there is a first cell to report. The vertex is reported
  // without parents, and the shell and the origin as copied into the result.
  if (ZorQelJournalList* const journal = GetJournal()) {
    journal->ReportCreation({}, _Result->GetDomain(1)->GetCell(1));
    journal->ReportCopy(ZorQelJournal::Copy, _Shell, _Result);
    journal->ReportCopy(ZorQelJournal::Copy, _Origin, _Result);
  }
  return 0;
}

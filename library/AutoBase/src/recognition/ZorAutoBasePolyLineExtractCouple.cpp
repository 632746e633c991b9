/*
 * Joins two extracts that run against each other and answers questions about them as a pair. Sides
 * 1 and -1 mean the first and second extract; where an end of the couple is meant, 1 is the end at
 * which the first stops and the second starts, and -1 is the opposite one. SetExtract has to fill
 * both slots first, and it gives the extracts the link back that GetNeighbourCouple follows from
 * one couple to the next.
 */
#include "AutoBase/ZorAutoBasePolyLineExtractCouple.h"

#include "AutoBase/ZorAutoBaseLinearZone.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "cut/ZorTopologicalOperator.h"

namespace {

// Bodies know their faces by persistent ones. A face that was cut there counts only when it is one of the pieces itself.
struct FacesInBody {
  ZorPersistentCellFactory* Cells;
  ZorAutoBaseThreadContext* Context;
  const ZorPersistentBody* Body;

  ZorFace* Find(const ZorListPtrZorFace& iPieces, ZorFace* iFace) const {
    return iPieces.Size() == 1 ? iPieces[1] : iPieces.Locate(iFace) ? iFace : nullptr;
  }
  template <class Accept>
  ZorFace* FindFirst(ZorFace* iFace, const Accept& iAccept) const {
    // A face can belong to several persistent faces; the first whose piece in the body passes
    // iAccept is taken.
    for (const ZorPersistentFace* const face : ZorPersistentFace::GetPersistentFaceListFromZorFace(Cells, iFace)) {
      ZorListPtrZorFace pieces;
      face->GetFaceRepresentationInContainer(Context, Body, pieces);
      ZorFace* const found = Find(pieces, iFace);
      if (found && iAccept(found)) return found;
    }
    return nullptr;
  }
  ZorFace* FindUnder(const ZorAutoBasePolyPoint& iPoint, ZorTopologicalOperator& ioPositions) const {
    const ZorAutoBaseUVWContextSet* const contexts = iPoint.IsActive() ? iPoint.GetUVWContextSet() : nullptr;
    if (!contexts) return nullptr;
    for (const ZorAutoBaseUVContext& context : contexts->GetUVContexts())
      if (ZorFace* const found = FindFirst(context.GetFace(), [&](const ZorFace* face) {
            return ioPositions.CalculatePosition(face, context.GetParam()) != 1;
          }))
        return found;
    return nullptr;
  }
};

}  // namespace

const char* ZorAutoBasePolyLineExtractCouple::GetClassNameW() const { return "ZorAutoBasePolyLineExtractCouple"; }

// Takes numbers 1 and 2, unlike GetExtract, where the second extract is side -1. The couple set
// here is what SetNeighbourExtract and SetAdjacentExtract ask for before they link an extract.
void ZorAutoBasePolyLineExtractCouple::SetExtract(int iNumber, ZorAutoBasePolyLineExtract* iExtract) {
  if (iNumber != 1 && iNumber != 2) return ZorQelnull();
  (iNumber == 1 ? _Extract1 : _Extract2) = iExtract;
  if (!iExtract) return ZorQelnull();
  iExtract->SetCouple(this);
}
ZorAutoBaseLinearZone* ZorAutoBasePolyLineExtractCouple::CreateZone(ZorListPtr<ZorAutoBaseBuildableObject>&) {
  auto* const zone = new ZorAutoBaseLinearZone(Oracle());
  zone->SetExtractCouple(this);
  return zone;
}
bool ZorAutoBasePolyLineExtractCouple::IsBitangentCouple() { return false; }
bool ZorAutoBasePolyLineExtractCouple::IsEnabled() { return true; }
ZorAutoDraftPolyLineExtractCouple* ZorAutoBasePolyLineExtractCouple::AsDraftExtractCouple() { return nullptr; }
ZorAutoFilletWallPolyLineExtractCouple* ZorAutoBasePolyLineExtractCouple::AsWallExtractCouple() { return nullptr; }
void ZorAutoBasePolyLineExtractCouple::OnExtractsSet() {}
bool ZorAutoBasePolyLineExtractCouple::GetRadius(int, double& oRadius) {
  oRadius = 0;
  return true;
}
bool ZorAutoBasePolyLineExtractCouple::IsPlainCouple() { return true; }

ZorAutoBasePolyLineExtract* ZorAutoBasePolyLineExtractCouple::GetExtract(int iSide) const {
  ZorAutoBasePolyLineExtract* const extract = iSide == 1 ? _Extract1 : iSide == -1 ? _Extract2 : nullptr;
  if (!extract) ZorQelnull();
  return extract;
}
ZorAutoBasePolyPoint* ZorAutoBasePolyLineExtractCouple::GetExtremityPoint(int iSide, int iEnd) const {
  const ZorAutoBasePolyLineExtract* const extract = GetExtract(iSide);
  return extract ? extract->GetExtremity(iEnd) : nullptr;
}
bool ZorAutoBasePolyLineExtractCouple::IsClosed() const {
  const ZorAutoBasePolyLineExtract *const first = GetExtract(1), *const second = GetExtract(-1);
  // One closed extract is enough, but both must be present.
  return first && second && (first->IsClosed() || second->IsClosed());
}
bool ZorAutoBasePolyLineExtractCouple::HasSameSupport() const {
  const ZorAutoBasePolyLineExtract *const first = GetExtract(1), *const second = GetExtract(-1);
  return first && second && first->GetSupport() == second->GetSupport();
}
void ZorAutoBasePolyLineExtractCouple::GetCollidingSupports(ZorListPtr<ZorAutoBasePolyLineSupport>& oSupports) const {
  oSupports.Empty();
  ZorListPtr<ZorAutoBasePolyPoint> points;
  for (const int side : {-1, 1})
    if (const ZorAutoBasePolyLineExtract* const extract = GetExtract(side)) extract->GetPolyPoints(points);
  for (const ZorAutoBasePolyPoint* const point : points)
    if (point->IsActive()) oSupports.Append(point->GetFilletCollidingSupport());
  oSupports.RemoveNulls();
  oSupports.RemoveDuplicates();
}

// Measures the opening at one end of the couple: for iSide 1 from the last point of the first
// extract to the first point of the second, for -1 from the last point of the second to the first
// point of the first. oDistance is left alone when a point is missing.
bool ZorAutoBasePolyLineExtractCouple::GetEndGap(int iSide, double& oDistance) const {
  const ZorAutoBasePolyPoint *const last = GetExtremityPoint(iSide, 1), *const first = GetExtremityPoint(-iSide, -1);
  if (!last || !first) return false;
  ZorMathPoint from, to;
  last->GetPoint(from);
  first->GetPoint(to);
  oDistance = from.DistanceTo(to);
  return true;
}
bool ZorAutoBasePolyLineExtractCouple::ComputeEndAngle(int iSide, double& oAngle) const {
  const ZorAutoBasePolyPoint *const last = GetExtremityPoint(iSide, 1), *const first = GetExtremityPoint(-iSide, -1);
  // An orientation of 0 would turn the reference direction below into a null vector.
  if (!last || !first || !GetOrientation()) return false;
  ZorMathVector from, to, chord;
  last->GetNormal(from);
  first->GetNormal(to);
  last->ComputeChordDirection(chord);
  oAngle = from.GetAngleTo(to, chord * -GetOrientation());
  return true;
}
ZorAutoBasePolyLineExtractCouple* ZorAutoBasePolyLineExtractCouple::GetNeighbourCouple(int iSide, int iDirection,
                                                                                       int& oSide) const {
  oSide = 0;
  // iSide names the end of the couple and iDirection which extract leaves from there: at end 1,
  // direction 1 goes on from the last point of the first extract, direction -1 back from the first
  // point of the second.
  const ZorAutoBasePolyLineExtract* const extract = iSide == 1 || iSide == -1 ? GetExtract(iSide * iDirection) : GetExtract(0);
  const ZorAutoBasePolyLineExtract* const neighbour = extract ? extract->GetNeighbourExtract(iDirection) : nullptr;
  if (!neighbour) return nullptr;
  ZorAutoBasePolyLineExtractCouple* const couple = neighbour->GetCouple();
  if (!couple) {
    ZorQelnull();
    return nullptr;
  }
  // oSide is the end at which the other couple is entered. Going forward into its first extract
  // meets that extract's start, which is end -1. A call there with oSide and the reversed
  // direction picks the same extract again.
  if (neighbour == couple->_Extract1)
    oSide = -iDirection;
  else if (neighbour == couple->_Extract2)
    oSide = iDirection;
  else
    ZorQelnull();
  return couple;
}
// Looks for a face of the body under each of the two points at one end of the couple, then falls
// back to the faces the body holds for the points' first support faces.
bool ZorAutoBasePolyLineExtractCouple::FindEndFaces(ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody,
                                                    ZorFace*& oFirst, ZorFace*& oSecond, int iMode) const {
  if (!iContext || !iContext->GetFactory()) {
    ZorQelnull();
    return false;
  }
  const FacesInBody faces{Oracle()->GetPersistentCellFactory(), iContext, iBody};
  const auto find = [&](int end, const auto& faceAt) {
    // The second extract runs the other way, so its matching point is at -end.
    const ZorAutoBasePolyPoint *const first = GetExtremityPoint(1, end), *const second = GetExtremityPoint(-1, -end);
    ZorFace *const ofFirst = first ? faceAt(*first) : nullptr, *const ofSecond = second ? faceAt(*second) : nullptr;
    // The outputs are written only as a pair, so a failed end leaves them as they were for the
    // next try and for the caller.
    if (!ofFirst || !ofSecond) return false;
    oFirst = ofFirst;
    oSecond = ofSecond;
    return true;
  };
  ZorTopData silent(Oracle()->GetSoftwareConfiguration(), nullptr);
  ZorTopologicalOperator positions(iContext->GetFactory(), &silent);
  const auto under = [&](const ZorAutoBasePolyPoint& point) { return faces.FindUnder(point, positions); };
  // The mode only sets which end is tried first; the other one still serves when that fails.
  const int preferred = iMode == 1 ? 1 : -1;
  if (find(preferred, under) || find(-preferred, under)) return true;
  // The points lie beside what is left of their faces.
  const auto beside = [&](const ZorAutoBasePolyPoint& point) -> ZorFace* {
    if (!point.IsActive()) AutoFilletTrace("I have a deactivated polypoint as extremity");
    ZorFace* const face = point.IsActive() ? point.GetFirstSupportFace(iContext) : nullptr;
    // The first piece found is accepted without a position test, and an inactive point gives no
    // face.
    return face ? faces.FindFirst(face, [](const ZorFace*) { return true; }) : nullptr;
  };
  // This round starts at end -1 whatever the mode.
  return find(-1, beside) || find(1, beside);
}
void ZorAutoBasePolyLineExtractCouple::SetSideJoined(int iSide) {
  if (iSide != 1 && iSide != -1) return ZorQelnull();
  (iSide == 1 ? _JoinedPlus : _JoinedMinus) = true;
}
bool ZorAutoBasePolyLineExtractCouple::IsSideJoined(int iSide) const {
  if (iSide == 1 || iSide == -1) return iSide == 1 ? _JoinedPlus : _JoinedMinus;
  ZorQelnull();
  return false;
}
void ZorAutoBasePolyLineExtractCouple::Show(const ZorAutoBaseColor& iColor) const {
  for (const int side : {1, -1})
    if (const ZorAutoBasePolyLineExtract* const extract = GetExtract(side)) extract->Show(iColor);
}

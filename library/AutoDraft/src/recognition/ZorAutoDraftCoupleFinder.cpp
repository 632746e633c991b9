/*
 * Finds the points that a ruling of the draft could join to a given point, and makes couples of
 * them. CollectCandidateSegmentations looks along the pulling direction for candidates and lists
 * their segmentations; each accepted candidate is graded on the way with the searching point and
 * its sideways offset from the ruling. ChoosePartner reads these grades, so it has to follow the
 * search for the same point before another search replaces them. In a couple, a collision point is
 * the end of the ruling and a point of another type its start.
 */
#include "AutoDraft/ZorAutoDraftCoupleFinder.h"

#include <algorithm>
#include <cmath>

#include "AutoBase/ZorAutoBasePolyLine.h"
#include "AutoDraft/ZorAutoDraftBuildableObjectsGenerator.h"
#include "AutoDraft/ZorAutoDraftConeTriangleIntersection.h"
#include "AutoDraft/ZorAutoDraftPolyhedron.h"
#include "AutoDraft/ZorAutoDraftTool.h"
#include "AutoDraft/ZorAutoDraftUtilities.h"
#include "math/ZorMathConstants.h"

using Finder = ZorAutoDraftCoupleFinder;
using Generator = ZorAutoDraftBuildableObjectsGenerator;
using Point = ZorAutoBasePolyPoint;
using Supports = ZorListPtrZorAutoBasePolyLineSupport;
using SupportEdges = ZorListPtrZorAutoDraftPolyLineSupportEdge;

// How far beside the ruling a partner may lie, as a multiple of the structuring radius.
constexpr double TubeRadius = 2;

static ZorMathPoint PlaceOf(const Point* iPoint) {
  ZorMathPoint place;
  iPoint->GetPoint(place);
  return place;
}

// Of the skin beside a parting on which the point lies; 0 on the parting, 2 when there are no such sides.
static int SideOf(const Point* iPoint) {
  ZorAutoBasePolyLineSupport* const support = iPoint->GetPolyLineSupport();
  return support && support->AsDraftSupport() ? support->AsDraftSupport()->GetSide() : 2;
}

Finder::ZorAutoDraftCoupleFinder(ZorTopOracle* iOracle, int iKind, const ZorAutoDraftTool* iTool)
    : ZorAutoBaseCoupleFinder(iOracle, iKind),
      _Tool(iTool),
      _CosAngle(std::cos(iTool->GetDraftAngle() * ZorDegreeToRadian)),
      _SinAngle(std::sin(iTool->GetDraftAngle() * ZorDegreeToRadian)) {
  // Points at the tool's own frame, so the tool must outlive the finder.
  _Transformation = &iTool->GetToDraftFrame();
}

// Cells are a fiftieth of the box wide, or a fifth of how far a draft over the full height leans
// out, if that is more. A box 100 wide and 50 high gives 2 at 5 degrees, as 50 * 0.087 / 5 is only
// 0.87, but 10 at 45 degrees. A flat box gets a height of 1, as its own would be about 0.
void Finder::ComputeCellSizes(std::array<double, 3>& oSizes) {
  constexpr double cells = 50;
  const ZorMathVector extent = GetPointsBox().GetHigh() - GetPointsBox().GetLow();
  const double reach = extent.Z * _SinAngle / _CosAngle / 5;
  const double height = extent.Z / cells;
  oSizes = {std::max(extent.X / cells, reach), std::max(extent.Y / cells, reach),
            height > Oracle()->Tolerance().Length() ? height : 1};
}

// Judges the point by itself, without a partner; it is asked for the searching point and for each
// candidate that passed the tests of place.
bool Finder::MayBeCoupled(Point* iPoint) const {
  const int type = iPoint->GetDraftType();
  const ZorAutoBaseCouplingDynamicData* const data = iPoint->GetCouplingDynamicData();
  if (data && data->GetSegmentation()->IsNoCoupling()) return false;
  // Neither point beside a change of type is coupled. A missing neighbour, at the end of a
  // polyline, is no hindrance.
  for (const int direction : {-1, 1})
    if (const Point* const neighbour = iPoint->GetNeighbour(direction); neighbour && neighbour->GetDraftType() != type)
      return false;
  const bool isReflect = GetKind() == Generator::Reflect;
  if (type == DraftTypeNone || type == (isReflect ? DraftLimitOnSharpEdge : DraftLimitByAngle)) return false;
  if (type == DraftLimitByCollision) {
    constexpr int onEdge = 1, onFace = 2;
    if (iPoint->GetDraftShortValue() == (isReflect ? onEdge : onFace)) return false;
    // SlaveNeutral takes only collisions on the parting that already have a couple, so the couples
    // it builds on must be made first.
    if (GetKind() == Generator::SlaveNeutral && (SideOf(iPoint) != 0 || iPoint->GetNbCouples() == 0)) return false;
  }
  return !iPoint->GetDraftFlag() && !(type == DraftLimitByCollision && IsBehindTransition(iPoint));
}

// 1 looks along the pulling direction, -1 against it.
std::vector<int> Finder::FindWays(Point* iPoint) const {
  const int type = iPoint->GetDraftType();
  // The two ends of a ruling look towards each other, hence the opposite signs. With both sides
  // this holds for side 1 and is turned round for side -1.
  const int way = type == DraftLimitByCollision ? _Tool->GetMode() : -_Tool->GetMode();
  if (!_Tool->IsBothSides()) return {way};
  ZorRawCollint sides;  // on which partners may lie
  if (type != DraftLimitByCollision || SideOf(iPoint) == -1) {
    sides.Append(SideOf(iPoint));
  } else if (GetKind() != Generator::SlaveNeutral && SideOf(iPoint) == 0) {
    for (ZorAutoBasePolyLineSupport* const support : *iPoint->GetDraftFirstList())
      sides.Append(support->AsDraftSupport()->GetSide());
  } else if (GetKind() == Generator::SlaveNeutral) {
    ZorListPtrZorAutoBasePolyPointCouple neutral, others;
    iPoint->SplitCouplesByKind(Generator::Neutral, neutral, others);
    for (const ZorAutoBasePolyPointCouple* const couple : neutral) sides.Append(-SideOf(couple->GetOtherPoint(iPoint)));
  }
  std::vector<int> ways;
  if (sides.Locate(-1)) ways.push_back(-way);
  // Sides 0 and 2 add no way, so the plain one is left. With mode 1, a collision on the parting
  // whose obstacles are on both sides gives {-1, 1}, and a point of another type on side -1 gives
  // {1}.
  if (sides.Locate(1) || ways.empty()) ways.push_back(way);
  return ways;
}

void Finder::CollectCandidateSegmentations(Point* iPoint, ZorListPtrZorAutoBasePolyLineSegmentation& ioSegmentations) {
  const ZorAutoBaseCouplingDynamicData* const data = iPoint ? iPoint->GetCouplingDynamicData() : nullptr;
  if (!data) return ZorQelnull();
  if (data->IsProcessed() || !MayBeCoupled(iPoint)) return;
  for (const int way : FindWays(iPoint)) Search(iPoint, way, ioSegmentations);
}

void Finder::Search(Point* iPoint, int iWay, ZorListPtrZorAutoBasePolyLineSegmentation& ioSegmentations) {
  const ZorMathDirection& pull = _Tool->GetPullingDirection();
  const ZorMathPoint place = PlaceOf(iPoint);
  // Set back until the cone passes the point at the radius of the tube: with a structuring radius
  // of 1 and 30 degrees the apex is 2 / 0.5 = 4 behind, and 4 * 0.5 = 2 is the distance to the
  // cone. So the cone also holds the tube around a ruling that leans by the angle. The angle must
  // be above 0.
  const ZorMathPoint apex = place - (iWay * TubeRadius * _Tool->GetStructuringRadius() / _SinAngle) * pull;
  const ZorMathPoint low = GetPointsBox().GetLow(), high = GetPointsBox().GetHigh();
  const ZorMathPoint inFrame = *_Transformation * apex;
  const double level = iWay > 0 ? high.Z : low.Z;
  ZorMathBox box;
  if (GetKind() == Generator::SlaveNeutral) {
    // The lean isn't fixed for this kind, so no cone can narrow the search.
    box = GetPointsBox();
  } else {
    const double radius = std::abs(level - inFrame.Z) * _SinAngle / _CosAngle;
    // The cone is widest at the far level, so its square there and the height of the apex bound
    // all of it.
    box.AddInside(ZorMathPoint(inFrame.X - radius, inFrame.Y - radius, level));
    box.AddInside(ZorMathPoint(inFrame.X + radius, inFrame.Y + radius, inFrame.Z));
  }
  ZorListPtr<Point> points;
  GetPointsInBox(box, points);
  for (Point* const candidate : points) {
    // Points of one type would both be starts or both be ends.
    if (candidate == iPoint || candidate->GetDraftType() == iPoint->GetDraftType()) continue;
    const ZorMathPoint there = PlaceOf(candidate);
    // What lies between the apex and the level of the point is in the cone, but behind the point.
    if (iWay * ((place - there) * pull) > 0) continue;
    const ZorMathVector fromApex = there - apex;
    if (GetKind() != Generator::SlaveNeutral && _CosAngle * fromApex.Norm() > std::abs(fromApex * pull)) continue;
    // The dearer tests come after those of place, and only a candidate that passes them all gets a
    // grade.
    if (!MayBeCoupled(candidate) || !EvaluateCandidate(iPoint, candidate)) continue;
    ZorAutoBasePolyLineSegmentation* const segmentation = candidate->GetCouplingDynamicData()->GetSegmentation();
    if (!ioSegmentations.Locate(segmentation)) ioSegmentations.Append(segmentation);
  }
}

bool Finder::EvaluateCandidate(Point* iPoint, Point* iCandidate) const {
  const bool isLower = iPoint->GetDraftType() == DraftLimitByCollision;
  const Point* const end = isLower ? iPoint : iCandidate;  // of the ruling
  Point* const start = isLower ? iCandidate : iPoint;
  if (end->GetDraftType() != DraftLimitByCollision || !HaveSameObstacles(end, start)) return false;
  const int side = _Tool->IsBothSides() ? SideOf(start) : 1;
  const ZorMathVector pull = (side == -1 ? -1. : 1.) * _Tool->GetPullingDirection();
  ZorMathVector ruling;
  double offset = 0;
  if (!ComputeRuling(end, start, pull, ruling) ||
      !ZorAutoDraftConeTriangleIntersection::IsPointInTubeAhead(PlaceOf(start), ruling, PlaceOf(end), pull,
                                                                TubeRadius * _Tool->GetStructuringRadius(), offset))
    return false;
  // A candidate holds one grade: a later search from another point replaces it, and ChoosePartner
  // then passes the candidate over for this one.
  iCandidate->GetCouplingDynamicData()->GetGrade().Set(iPoint, offset);
  return true;
}

// Of the draft that hangs from the start.
bool Finder::ComputeRuling(const Point* iEnd, Point* iStart, const ZorMathVector& iPull, ZorMathVector& oRuling) const {
  const int mode = _Tool->GetMode();
  if (GetKind() == Generator::Reflect) {
    ZorMathVector normal;
    iStart->GetNormal(normal);
    // Where normal * iPull is -_SinAngle, the sum is square to the normal, as _SinAngle -
    // _SinAngle is 0, and the ruling runs along the skin. Its length is then the cosine, so it has
    // to be normalized.
    oRuling = -mode * (_SinAngle * normal + iPull);
    oRuling.Normalize();
    return true;
  }
  ZorMathVector tangent, normal;
  if (!iStart->ComputeTangentDirection(tangent)) return false;
  tangent.Normalize();
  double sine = _SinAngle, cosine = _CosAngle;
  if (GetKind() == Generator::SlaveNeutral) {  // it leans as much as it has to
    const double angle = (PlaceOf(iStart) - PlaceOf(iEnd)).GetAngleTo(iPull);
    sine = std::sin(angle);
    cosine = std::cos(angle);
  }
  return ZorAutoDraftUtilities(Oracle()).ComputeDraftDirections(PlaceOf(iStart), tangent, iPull, sine, cosine, normal, oRuling,
                                                                mode);
}

template <class T>
static bool IsWithin(ZorListPtr<T> iPart, const ZorListPtr<T>& iWhole) {
  // Works on a copy, since Remove takes entries out. An empty part is within any whole.
  iPart.Remove(iWhole);
  return iPart.Size() == 0;
}

// What ends the obstacles over the one is what the draft would hang from at the other.
bool Finder::HaveSameObstacles(const Point* iEnd, const Point* iStart) const {
  const bool isReflect = GetKind() == Generator::Reflect;
  const int side = SideOf(iStart);
  if (_Tool->IsBothSides() && GetKind() == Generator::SlaveNeutral) {
    ZorListPtrZorAutoBasePolyPointCouple neutral, others;
    iEnd->SplitCouplesByKind(Generator::Neutral, neutral, others);
    // The product is -1 only for sides 1 and -1, so all Neutral partners must lie across the
    // parting from the start, and there must be at least one.
    return neutral.Size() > 0 && std::ranges::all_of(neutral, [&](const ZorAutoBasePolyPointCouple* couple) {
             return SideOf(couple->GetOtherPoint(iEnd)) * side == -1;
           });
  }
  const ZorAutoBaseUVWContextSet* const contexts = iStart->GetUVWContextSet();
  if (!contexts) return false;
  const auto isOfSide = [&](const ZorAutoDraftPolyLineSupport* support) {
    return !_Tool->IsBothSides() || support->GetSide() == side;
  };
  if (!isReflect) {
    SupportEdges ofStart, ofEnd;
    for (const ZorAutoBaseWContext& place : contexts->GetWContexts())
      if (auto* const border = ZorAutoDraftPolyLineSupportEdge::GetFromEdge(place.GetEdge())) ofStart.Append(border);
    for (ZorAutoDraftPolyLineSupportEdge* const border : *iEnd->GetDraftSecondList())
      if (isOfSide(border->GetSupport())) ofEnd.Append(border);
    // Where both points have borders, these alone decide, and they must be the same on the side in
    // question. The end's whole list is asked here, so an end with borders only on the other side
    // is refused and doesn't fall through to the faces.
    if (ofStart.Size() > 0 && iEnd->GetDraftSecondList()->Size() > 0)
      return ofEnd.Size() > 0 && IsWithin(ofStart, ofEnd) && IsWithin(ofEnd, ofStart);
  }
  Supports ofStart, ofEnd;
  for (const ZorAutoBaseUVWContextSet* const set :
       {contexts, static_cast<const ZorAutoBaseUVWContextSet*>(iStart->GetDraftOwnedData())})
    for (const ZorAutoBaseUVContext& place : set ? set->GetUVContexts() : std::span<const ZorAutoBaseUVContext>()) {
      ZorAutoBasePolyLineSupport* const support = ZorAutoBasePolyLineSupport::GetFromFace(place.GetFace());
      if (support && support->AsDraftSupport()->GetMoldability() != Moldable) ofStart.Append(support);
    }
  for (ZorAutoBasePolyLineSupport* const support : *iEnd->GetDraftFirstList())
    if (isOfSide(support->AsDraftSupport())) ofEnd.Append(support);
  // For Reflect the end may have more obstacles than the start: {A} at the start and {A, B} at the
  // end pass there, but not for the other kinds.
  return IsWithin(ofStart, ofEnd) && (isReflect || IsWithin(ofEnd, ofStart));
}

bool Finder::IsBehindTransition(const Point* iPoint) const {
  const ZorMathVector up = static_cast<double>(_Tool->GetMode()) * _Tool->GetPullingDirection();
  // Grants one degree more than the draft angle: at 3 degrees, ways that lean up to 4 degrees from
  // up still count.
  const double cosine = std::cos((_Tool->GetDraftAngle() + 1) * ZorDegreeToRadian);
  return std::ranges::any_of(_Tool->GetTransitions(), [&](const ZorAutoDraftTool::Transition& transition) {
    const ZorMathPoint onEdge = PlaceOf(transition.OnEdge);
    ZorMathVector way = onEdge - PlaceOf(iPoint), normal;
    way.Normalize();
    transition.OnEdge->GetNormal(normal);
    if (up * way <= cosine || normal * way >= 0) return false;
    ZorMathVector across = up ^ (PlaceOf(transition.BeforeIt) - onEdge);
    // The cross product may point either way, depending on where BeforeIt lies. The signs tested
    // below need it to point away from OnFace.
    if ((onEdge - PlaceOf(transition.OnFace)) * across < 0) across = -across;
    return across * way < 0 && (across ^ up) * way > 0;
  });
}

// Both lists count from 1 and are read up to the size of iBefore, so iAfter must be at least as
// long. The offset nearest to 0 wins, whatever its sign: of 0.3 and -0.1 it is the second. On a
// tie the first stays, and without a grade from iPoint the result is null.
Point* Finder::ChoosePartner(Point* iPoint, const ZorListPtr<Point>& iBefore, const ZorListPtr<Point>& iAfter) {
  Point* best = nullptr;
  double smallest = ZorMathInfinite;
  for (int i = 1; i <= iBefore.Size(); i++)
    for (Point* const point : {iBefore[i], iAfter[i]}) {
      ZorAutoBaseCouplingDynamicData* const data = point->GetCouplingDynamicData();
      if (!data || data->GetGrade().GetObject() != iPoint || std::abs(data->GetGrade().GetValue()) >= smallest) continue;
      smallest = std::abs(data->GetGrade().GetValue());
      best = point;
    }
  return best;
}

ZorAutoBasePolyPointCouple* Finder::CreateCouple(Point* iFirst, Point* iSecond) {
  auto couple = std::make_unique<ZorAutoBasePolyPointCouple>(Oracle(), GetKind());
  int side = 0;
  for (Point* const point : {iFirst, iSecond}) {
    const ZorAutoBaseCouplingDynamicData* const data = point ? point->GetCouplingDynamicData() : nullptr;
    if (!data) {
      ZorQelnull();
      return nullptr;
    }
    couple->SetPoint(++side, point, data->GetSegmentation());
    point->AddCouple(couple.get());
  }
  couple->SetExtraData(new ZorAutoBaseGrade);
  // From here on the couple belongs to the caller.
  return couple.release();
}

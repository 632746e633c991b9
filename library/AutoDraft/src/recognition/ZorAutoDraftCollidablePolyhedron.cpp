/*
 * Finds out whether the draft cone standing on a structuring element runs into obstacle supports,
 * unless kept supports hide them. New collects triangulated images for obstacles and kept supports
 * and lays a tree of boxes over each set. Collide visits the obstacle triangles, and one that the
 * cone meets counts after ComputeKeptSupportsHeight and IsHidden have found nothing in front of
 * it. The class for both sides holds one single-sided object for the positive and one for the
 * negative side and joins their answers.
 */
#include "AutoDraft/ZorAutoDraftCollidablePolyhedron.h"

#include <algorithm>
#include <optional>

#include "AutoBase/ZorAutoBaseCollision.h"
#include "AutoDraft/ZorAutoDraftStructuringElement.h"
#include "AutoDraft/ZorAutoDraftTool.h"
#include "math/ZorMathConstants.h"
#include "mesh/ZorPolyTriangleTests.h"
#include "stream/ZorQelVersionLevel.h"

using BothSides = ZorAutoDraftBothSidesCollidablePolyhedron;
using Image = ZorAutoDraftPolyhedronInRegularGrid;
using Single = ZorAutoDraftSingleCollidablePolyhedron;
using Supports = ZorListPtrZorAutoBasePolyLineSupport;
using Triangle = ZorAutoDraftTriangle;

Single* ZorAutoDraftCollidablePolyhedron::AsSingleCollidablePolyhedron() { return nullptr; }
Single* Single::AsSingleCollidablePolyhedron() { return this; }
const char* Single::GetClassNameW() const { return "ZorAutoDraftSingleCollidablePolyhedron"; }
const char* BothSides::GetClassNameW() const { return "ZorAutoDraftBothSidesCollidablePolyhedron"; }

// Gives null when images cannot be collected. Without the version switch the kept set stays empty,
// ComputeKeptSupportsHeight then returns -1 and no obstacle is taken as hidden.
std::unique_ptr<Single> Single::New(ZorTopOracle* iOracle, const Cone& iCone, const Supports& iObstacles, const Supports& iKept) {
  std::unique_ptr<Single> made(new Single(iOracle, iCone));
  const bool keptOnesHide = iOracle->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP4);
  if (!made->CollectImages(iObstacles, made->_Obstacles) || (keptOnesHide && !made->CollectImages(iKept, made->_Kept)))
    return nullptr;
  return made;
}

bool Single::CollectImages(const Supports& iSupports, Images& oImages) const {
  oImages.Supports = iSupports;
  std::vector<Node> leaves;
  for (ZorAutoBasePolyLineSupport* const support : iSupports) {
    // The image is stored on the support, so a support that already has one keeps it and is not
    // triangulated again.
    if (!support->GetPolyhedronInGrid())
      support->SetPolyhedronInGrid(Image::New(Oracle(), _Cone.Tolerance, support->AsDraftSupport(), GetTangent(),
                                              *_Cone.ToDraftFrame, *_Cone.FromDraftFrame));
    if (const ZorAutoBaseCollidablePolyhedron* const image = support->GetPolyhedronInGrid()) {
      const Image* const known = const_cast<ZorAutoBaseCollidablePolyhedron*>(image)->AsDraftPolyhedronInRegularGrid();
      leaves.push_back({known->GetStaticPolyhedron().GetBox(), known});
    }
  }
  // An empty list of supports is a valid result with an empty tree. Supports that yield no image
  // at all are a failure.
  if (leaves.empty()) return iSupports.Size() == 0;

  // Builds the tree over leaves[from, to) by sorting on the longest side of the common box and
  // halving. Five leaves split into 2 and 3, which gives 9 nodes in total. An inner node has a
  // null image, and that tells it from a leaf.
  const auto build = [&](const auto& self, std::size_t from, std::size_t to) -> int {
    Node node = leaves[from];
    if (to - from > 1) {
      node.Image = nullptr;
      for (std::size_t i = from; i < to; i++) node.Box.AddInside(leaves[i].Box);
      const ZorMathVector extent = node.Box.GetHigh() - node.Box.GetLow();
      // Low plus high is twice the centre, which sorts the same way and saves the division.
      const auto centre = [&](const Node& leaf) {
        const ZorMathPoint &low = leaf.Box.GetLow(), &high = leaf.Box.GetHigh();
        if (extent.X >= std::max(extent.Y, extent.Z)) return low.X + high.X;
        return extent.Y >= extent.Z ? low.Y + high.Y : low.Z + high.Z;
      };
      const auto begin = leaves.begin() + static_cast<std::ptrdiff_t>(from),
                 end = leaves.begin() + static_cast<std::ptrdiff_t>(to);
      std::stable_sort(begin, end, [&](const Node& first, const Node& second) { return centre(first) < centre(second); });
      node.Left = self(self, from, (from + to) / 2);
      node.Right = self(self, (from + to) / 2, to);
    }
    // Children are stored before their parent, so the root is the last node of the tree and not
    // the first.
    oImages.Tree.push_back(node);
    return static_cast<int>(oImages.Tree.size()) - 1;
  };
  build(build, 0, leaves.size());
  return true;
}

ZorMathVector Single::GetPull() const { return *_Cone.FromDraftFrame * ZorMathVector(0, 0, _Cone.Side); }

// A cheap test with the box around the cone, cut off at the far end of iBox. With upward
// orientation, apex at the origin, tangent 0.1 and a box reaching up to 10, the radius is 1 and
// the cone's box runs from (-1, -1, 0) to (1, 1, 10). It may accept a box the cone misses, which
// the exact triangle test settles later.
bool Single::MayMeetCone(const ZorMathBox& iBox, const ZorMathPoint& iApex) const {
  const int orientation = GetOrientation();
  const double height = orientation > 0 ? iBox.GetHigh().Z - iApex.Z : iApex.Z - iBox.GetLow().Z;
  // The box lies wholly behind the apex or level with it, where the cone does not reach.
  if (height <= 0) return false;
  const double radius = height * GetTangent();
  ZorMathBox cone;
  cone.AddInside(iApex - ZorMathVector(radius, radius, 0));
  cone.AddInside(iApex + ZorMathVector(radius, radius, orientation * height));
  return cone.IsIntersecting(iBox, 0);
}

bool Single::CollideOwnAndAdjacentSupports(const ZorAutoDraftStructuringElement& iElement, Supports& ioHit, bool iAll) const {
  bool isHit = false;
  if (!iElement.MeetsDraftCondition()) {
    isHit = true;
    ioHit.Append(iElement.GetSupport());
  }
  for (ZorAutoDraftPolyLineSupport* const touched : iElement.GetTouchedSupports()) {
    // One hit settles the answer unless the caller wants all of them. A touched support counts
    // when it is not moldable, belongs to the obstacles and the element has an undraftable face on
    // it.
    if (isHit && !iAll) break;
    if (touched->GetMoldability() != Moldable && _Obstacles.Supports.Locate(touched) && iElement.HasUndraftableFaceOn(touched))
      isHit = true;
  }
  return isHit;
}

bool Single::IsNear(const ZorMathPoint& iPoint, const Triangle& iTriangle, double iDistance) const {
  ZorPolyTriangleFoot foot;
  // The comparison is made on squares and is strict, so a point at exactly iDistance is not near.
  return ZorPolyPointTriangleDistance().Run(iPoint, iTriangle[0], iTriangle[1], iTriangle[2], foot) == S_OK &&
         foot.SquareDistance < iDistance * iDistance;
}

// One of the faces at the triangle's corners is in the list.
static bool TouchesFaces(const Image& iImage, int iTriangle, const ZorListPtrZorFace& iFaces) {
  if (iFaces.Size() == 0) return false;
  int vertices[3];
  iImage.GetStaticPolyhedron().GetTriangle(iTriangle, vertices);
  for (const int vertex : vertices)
    for (const ZorTessCldTessVertexInfo* info = iImage.GetVertexInfo(vertex); info; info = info->Next())
      if (info->GetFace() && iFaces.Locate(info->GetFace())) return true;
  return false;
}

// Returns whether the element collides. With iAll zero it stops at the first hit and leaves
// ioCollisions untouched; otherwise it goes on and records a collision for each support in the hit
// list.
bool Single::Collide(ZorAutoBaseStructuringElement* iElement, ZorListPtrZorAutoBaseCollision& ioCollisions, short iAll) {
  const ZorAutoDraftStructuringElement* const element = iElement ? iElement->AsDraftStructuringElement() : nullptr;
  if (!element || !element->GetSupport()) {
    ZorQelnull();
    return false;
  }
  // The product is -1 just for an element on the opposite side. An element on side 0 passes for
  // both sides.
  if (_Cone.Side * element->GetSide() == -1) return false;
  Supports hit;
  bool isHit = CollideOwnAndAdjacentSupports(*element, hit, iAll);
  if (isHit && !iAll) return true;

  const ZorMathPoint& apex = element->GetPoint();
  ZorAutoDraftConeTriangleIntersection cone(_Cone.Cosine, GetAxis(), _Cone.Tolerance, Oracle()->Tolerance().Length());
  ZorListPtrZorFace ownDrafts;
  if (Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP4)) element->GetFacesOnExistingDrafts(ownDrafts);
  const bool farOnesCount = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP1);  // of the own faces
  std::optional<double> keptHeight;
  VisitTriangles(_Obstacles, apex, [&](const Image& image, int number) {
    const Triangle triangle = image.GetTriangle(number);
    // The element's own faces touch the apex and would otherwise be reported at once. With the
    // switch on, this excuse reaches 10 tolerances from the apex, so a distant part of the same
    // face can still be hit; with it off, the whole face is left out.
    if (element->HasFace(image.GetFace(number)) && (!farOnesCount || IsNear(apex, triangle, 10 * _Cone.Tolerance))) return 0;
    if (!cone.ComputeConeTriangleIntersection(apex, triangle) || TouchesFaces(image, number, ownDrafts)) return 0;
    // The height depends on the element and not on the triangle, so it is worked out once, and not
    // before the cone has met something.
    if (!keptHeight) keptHeight = ComputeKeptSupportsHeight(*element);
    if (IsHidden(apex, triangle, *keptHeight)) return 0;
    isHit = true;
    if (!hit.Locate(image.GetSupport())) hit.Append(image.GetSupport());
    return iAll ? 1 : 2;
  });
  if (iAll)
    for (ZorAutoBasePolyLineSupport* const support : hit)
      ioCollisions.Append(new ZorAutoBaseCollision(static_cast<ZorAutoBasePolyLineSupport*>(element->GetSupport()), support));
  return isHit;
}

// Tells how far along the axis kept supports still touch the cone as it slides up from the apex.
// The result is -1 when none matters, infinite when one blocks the axis itself, and otherwise the
// largest last contact found.
double Single::ComputeKeptSupportsHeight(const ZorAutoDraftStructuringElement& iElement) const {
  if (_Kept.Tree.empty() || _Cone.Side * iElement.GetSide() == -1) return -1;
  const ZorMathPoint& apex = iElement.GetPoint();
  const double resolution = Oracle()->Tolerance().Length();
  const ZorListPtrZorAutoDraftPolyLineSupport touched = iElement.GetTouchedSupports();
  const ZorMathDirection axis = GetAxis();
  ZorAutoDraftConeTriangleIntersection cone(_Cone.Cosine, axis, _Cone.Tolerance, resolution);
  const ZorAutoDraftSlidingConeContact sliding(_Cone.Cosine, axis);
  double highest = -1;
  VisitTriangles(_Kept, apex, [&](const Image& image, int number) {
    const bool isAdjacent = touched.Locate(image.GetSupport()) != 0;
    const Triangle triangle = image.GetTriangle(number);
    // Images run counter-clockwise seen from outside. It looks at points on its free side, or, where matter is removed, on its
    // other one.
    ZorMathVector away = (triangle[1] - triangle[0]) ^ (triangle[2] - triangle[0]);
    away.Normalize();
    // In mode 1 this turns the outward normal inwards, so an apex outside the matter has a
    // negative distance and the triangle is considered, while one at least a resolution inside
    // skips it. Mode -1 swaps the two. Adjacent supports are exempt, since the apex lies on them.
    away *= -_Cone.Mode;
    if (!isAdjacent && (apex - triangle[0]) * away >= resolution) return 0;
    if (!cone.ComputeConeTriangleIntersection(apex, triangle)) return 0;
    const int near = cone.GetNearFlags();
    const auto isAhead = [&](int corner) { return (triangle[corner] - apex) * axis > resolution; };
    using Intersection = ZorAutoDraftConeTriangleIntersection;
    // An adjacent triangle that leans over the apex blocks when the apex is near one of its edges
    // and the corner opposite that edge lies ahead along the axis: edge 01 goes with corner 2, 02
    // with 1 and 12 with 0. Otherwise the axis has to pierce the triangle, and an adjacent one
    // merely touched at an edge or corner does not count.
    const bool leansOver = isAdjacent && axis * away > resolution;
    const bool isBlocked =
        leansOver ? ((near & Intersection::Edge01) && isAhead(2)) || ((near & Intersection::Edge02) && isAhead(1)) ||
                        ((near & Intersection::Edge12) && isAhead(0))
                  : !(isAdjacent && near > Intersection::Plane) && Intersection::IsPiercedByRay(apex, axis, triangle);
    highest = isBlocked ? ZorMathInfinite : std::max(highest, sliding.ComputeLastContactAlongAxis(apex, triangle).Param);
    // Once the axis is blocked the height is infinite and no further triangle can raise it, so the
    // visit ends.
    return isBlocked ? 2 : 0;
  });
  return highest;
}

// Kept faces stand between the apex, raised to where the cone would pass the triangle, and that place.
bool Single::IsHidden(const ZorMathPoint& iApex, const Triangle& iTriangle, double iKeptHeight) const {
  if (iKeptHeight < 0) return false;
  const ZorAutoDraftSlidingContact contact =
      ZorAutoDraftSlidingConeContact(_Cone.Cosine, GetAxis()).ComputeLastContactAlongAxis(iApex, iTriangle);
  // The height is compared first because it is cheap. With a kept height of 5 and a tolerance of
  // 0.1, a contact at 6 is beyond the kept faces and the obstacle counts; one at 5.05 goes on to
  // the segment test.
  return iKeptHeight + _Cone.Tolerance > contact.Param &&
         IsSegmentBlockedByKeptSupports(iApex + contact.Param * GetAxis(), contact.Point);
}

bool Single::IsSegmentBlockedByKeptSupports(const ZorMathPoint& iFrom, const ZorMathPoint& iTo) const {
  using Intersection = ZorAutoDraftConeTriangleIntersection;
  ZorMathVector way = iTo - iFrom;
  way.Normalize();
  bool isBlocked = false;
  // The visit starts one tolerance behind iFrom, which matches the reach of the near test around
  // that point.
  VisitTriangles(_Kept, iFrom - _Cone.Tolerance * GetAxis(), [&](const Image& image, int number) {
    const Triangle triangle = image.GetTriangle(number);
    // A triangle between the ends is pierced from both of them. With ends at 0 and 10, one at 5 is
    // met both ways, while one at 15 is met from 0 but not from 10 looking back. The near tests
    // cover triangles that pass right by an end.
    isBlocked = IsNear(iFrom, triangle, _Cone.Tolerance) || IsNear(iTo, triangle, _Cone.Tolerance) ||
                (Intersection::IsPiercedByRay(iFrom, way, triangle) && Intersection::IsPiercedByRay(iTo, -way, triangle));
    return isBlocked ? 2 : 0;
  });
  return isBlocked;
}

void Single::AddCollidingSupports(const Supports& iSupports) {
  _CollidingSupports.Append(iSupports);
  // The same support may be reported by several elements, and the list keeps it once.
  _CollidingSupports.RemoveDuplicates();
}

bool BothSides::Collide(ZorAutoBaseStructuringElement* iElement, ZorListPtrZorAutoBaseCollision& ioCollisions, short iAll) {
  const bool isHit = _PositiveSide->Collide(iElement, ioCollisions, iAll);
  if (isHit && !iAll) return true;
  // The negative side stands first in the expression so that it is still run, and adds its
  // collisions, when the positive side has already hit and iAll is set.
  return _NegativeSide->Collide(iElement, ioCollisions, iAll) || isHit;
}

// Keeps the weights of the side with the larger second weight. If the sides give 0.3 and 0.6, the
// result is 0.6; on a tie the positive side stays. When neither gives more than 0, the weights
// remain 1 and 0 and the result is false.
bool BothSides::ComputeLimitingPointWeights(const ZorMathPoint& iFirst, const ZorMathPoint& iSecond, double& oFirstWeight,
                                            double& oSecondWeight, const ZorListPtrZorFace* iFaces) {
  oFirstWeight = 1;
  oSecondWeight = 0;
  for (Single* const side : {_PositiveSide, _NegativeSide}) {
    double first = 1, second = 0;
    if (!side->ComputeLimitingPointWeights(iFirst, iSecond, first, second, iFaces) || second <= oSecondWeight) continue;
    oFirstWeight = first;
    oSecondWeight = second;
  }
  return oSecondWeight > 0;
}

// The negative side fills a list of its own, so its call cannot disturb what the positive side has
// put in oSupports. Unlike in AddCollidingSupports, duplicates are not removed here.
void BothSides::GetCollidingSupports(Supports& oSupports) const {
  Supports ofNegative;
  _PositiveSide->GetCollidingSupports(oSupports);
  _NegativeSide->GetCollidingSupports(ofNegative);
  oSupports.Append(ofNegative);
}

void BothSides::GetCollidingSupportEdges(ZorListPtrZorAutoDraftPolyLineSupportEdge& oEdges) const {
  ZorListPtrZorAutoDraftPolyLineSupportEdge ofNegative;
  _PositiveSide->GetCollidingSupportEdges(oEdges);
  _NegativeSide->GetCollidingSupportEdges(ofNegative);
  oEdges.Append(ofNegative);
}

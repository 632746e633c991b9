/*
 * Tests the balls of a fillet for contact with tessellated supports. Each grid holds the triangles
 * of one support sorted into cells; Collide derives the balls to try from the face link, and
 * CollideBall walks the triangles near a ball and reports the deepest contact. The collidable
 * polyhedron gathers the grids of all neighbours of a support and asks them one after the other.
 * Grids are built once and kept by their supports, so that several such polyhedra can share them.
 */
#include "AutoFillet/ZorAutoFilletPolyhedronInRegularGrid.h"

#include <cmath>
#include <ranges>

#include "AutoBase/ZorAutoBasePolyLineSupportConnexion.h"
#include "AutoFillet/ZorAutoFilletPolyLineSupport.h"
#include "mesh/ZorPolyTriangleTests.h"

using All = ZorAutoFilletCollidablePolyhedron;
using Collision = ZorAutoFilletCollision;
using Grid = ZorAutoFilletPolyhedronInRegularGrid;

// Collide and CollideBall receive pointers to the base types and recognise the fillet's own kinds
// by these methods, where null means another kind.
ZorAutoFilletStructuringElement* ZorAutoFilletStructuringElement::AsFilletStructuringElement() { return this; }
Collision* Collision::AsFilletCollision() { return this; }
const char* Grid::GetClassNameW() const { return "ZorAutoFilletPolyhedronInRegularGrid"; }
Grid* Grid::AsFilletPolyhedronInRegularGrid() { return this; }

namespace {

// What a triangle knows of the free borders of the tessellation, and the face that it stands for.
struct TriangleData : ZorCldAttribute {
  bool HasFreeEdge[3];  // from each corner to the next
  // Also set where the triangle has no free edge itself but touches the border with one corner.
  bool IsBorderCorner[3];
  ZorFace* Face;
};

// The cast relies on MarkTriangles, which has put a TriangleData in place of each triangle's
// former information.
const TriangleData& DataOf(const ZorAutoBaseStaticPolyhedron& iPolyhedron, int iTriangle) {
  return *static_cast<const TriangleData*>(iPolyhedron.GetTriangleInfo(iTriangle));
}

// Answers false when a triangle belongs to no face.
bool MarkTriangles(ZorCldPolygon& ioPolygon) {
  const ZorIPolyMesh& mesh = *ioPolygon.GetMesh();
  // Vertices and triangles are numbered from 1, hence the extra element.
  std::vector<bool> isOnBorder(static_cast<std::size_t>(mesh.GetLargestVertex()) + 1);
  for (const auto& [from, to] : ioPolygon.GetBorderBars())
    isOnBorder[static_cast<std::size_t>(from)] = isOnBorder[static_cast<std::size_t>(to)] = true;
  // The faces must be saved before DeleteAttributes, which removes the triangle information they
  // are read from.
  std::vector<ZorFace*> faces(static_cast<std::size_t>(mesh.GetLargestTriangle()) + 1);
  for (int triangle = 1; triangle <= mesh.GetLargestTriangle(); triangle++)
    if (const ZorTessCldTessTriangleInfo* const info = ioPolygon.GetTriangleInfo(triangle))
      faces[static_cast<std::size_t>(triangle)] = info->GetFace();
  ioPolygon.DeleteAttributes();
  for (int triangle = 1; triangle <= mesh.GetLargestTriangle(); triangle++) {
    if (!mesh.IsTriangle(triangle)) continue;
    const ZorPolyTriangle& corners = mesh.GetTriangle(triangle);
    auto* const data = new TriangleData;
    for (int i = 0; i < 3; i++) {
      // Neighbour 0 means that no triangle lies across that edge.
      data->HasFreeEdge[i] = corners.Neighbour[i] == 0;
      data->IsBorderCorner[i] = isOnBorder[static_cast<std::size_t>(corners.Vertex[i])];
    }
    data->Face = faces[static_cast<std::size_t>(triangle)];
    ioPolygon.SetTriangleAttribute(triangle, data);
    if (!data->Face) return false;
  }
  return true;
}

}  // namespace

std::unique_ptr<Grid> Grid::New(ZorTopOracle* iOracle, ZorAutoBasePolyLineSupportConnexion* iConnexion,
                                ZorAutoBasePolyLineSupport* iSupport, double iCellSize) {
  ZorBody* const body = iSupport->GetBody(iOracle->RetrieveThreadContext());
  if (!body) return nullptr;
  const ZorTemporary<ZorCldPolygon> polygon(body->GetFactory()->CreateCldPolygon(nullptr));
  // The sag is a twentieth of the length tolerance, so that the triangles stay well within
  // tolerance of the surface: 0.001 gives 0.00005. The step is left unlimited.
  const ZorTessSettings settings(static_cast<float>(0.05 * iOracle->Tolerance().Length()), static_cast<float>(ZorMathInfinite),
                                 static_cast<float>(ZorPI / 4), 0, 2, 3);
  if (TesselateInCl(body, settings, polygon.get(), 1, 0, 0, iOracle->GetSoftwareConfiguration()) != 0) return nullptr;
  // Has to come before the static polyhedron is made, as that takes over the triangle data which
  // the grid reads later.
  if (!MarkTriangles(*polygon)) {
    ZorQelnull();
    return nullptr;
  }
  auto polyhedron = ZorAutoBaseStaticPolyhedron::New(iOracle, polygon.get(), 0, false, true);
  if (!polyhedron) return nullptr;
  auto grid = ZorAutoBasePolyhedronInGrid::New(iOracle, std::move(polyhedron), iCellSize, iCellSize, iCellSize);
  if (grid) return std::unique_ptr<Grid>(new Grid(iOracle, iConnexion, iSupport, std::move(grid)));
  for (int triangle = 1; triangle <= polyhedron->GetNumberOfTriangles(); triangle++) delete polyhedron->GetTriangleInfo(triangle);
  return nullptr;
}

// The visit marks are sized from _Grid, not from iGrid, which has been moved from by then; _Grid
// must therefore be declared before _LastVisits.
Grid::ZorAutoFilletPolyhedronInRegularGrid(ZorTopOracle* iOracle, ZorAutoBasePolyLineSupportConnexion* iConnexion,
                                           ZorAutoBasePolyLineSupport* iSupport,
                                           std::unique_ptr<ZorAutoBasePolyhedronInGrid> iGrid)
    : ZorAutoBaseCollidablePolyhedron(iOracle),
      _Connexion(iConnexion),
      _Support(iSupport),
      _Grid(std::move(iGrid)),
      _LastVisits(static_cast<std::size_t>(_Grid->GetStaticPolyhedron().GetNumberOfTriangles()) + 1) {}

Grid::~ZorAutoFilletPolyhedronInRegularGrid() {
  // The grid frees the triangle data itself, while _Grid, through which it is reached, still
  // exists.
  const ZorAutoBaseStaticPolyhedron& polyhedron = _Grid->GetStaticPolyhedron();
  for (int triangle = 1; triangle <= polyhedron.GetNumberOfTriangles(); triangle++) delete polyhedron.GetTriangleInfo(triangle);
}

// Tries up to three balls: side -1 with the second radius, side 1 with the first, and a centred
// one if the element has a radius for it. If iAll is 0 the first hit ends the search and no
// collision is recorded.
bool Grid::Collide(ZorAutoBaseStructuringElement* iElement, ZorListPtrZorAutoBaseCollision& ioCollisions, short iAll) {
  const ZorAutoFilletStructuringElement* const element = iElement ? iElement->AsFilletStructuringElement() : nullptr;
  if (!element) {
    ZorQelnull();
    return false;
  }
  const bool isOwnSupport = element->Support == _Support;
  // A support whose faces cannot confront each other has no contact with itself.
  if (isOwnSupport && _Support->GetNbConfrontationSides() == 0) return false;
  const ZorAutoFilletFaceLink* const link = _Connexion->GetFaceLink(_Support, element->Support);
  if (!link) {
    ZorQelnull();
    return false;
  }
  const double margin = Oracle()->Tolerance().Length();
  // The side needs checking only if the link leaves it open (kind 0), for another support and a
  // contact not yet known.
  const bool checksSide = !isOwnSupport && !element->IsKnownColliding && link->GetKind() == 0;
  bool isHit = false;
  const auto collide = [&](int side, double radius, bool checks) {
    if (isHit && !iAll) return;
    // The tolerance is added to the radius so that a ball which just touches counts as a hit: 5
    // becomes 5.001 with a tolerance of 0.001. The face is given only for the own support, where
    // MayTouch has to sort out the faces near the point.
    const Ball ball{element->Point, element->Normal, radius + margin, side, checks, isOwnSupport ? element->Face : nullptr};
    if (CollideBall(ball, *element, ioCollisions, iAll != 0)) isHit = true;
  };
  if (link->GetKind() == 0 || link->GetKind() == -1) collide(-1, link->GetSecondRadius(), checksSide);
  if (link->GetKind() == 0 || link->GetKind() == 1) collide(1, link->GetFirstRadius(), checksSide);
  if (element->SquareCentredRadius > 0) collide(0, std::sqrt(element->SquareCentredRadius), false);
  return isHit;
}

// Walks the cells of the cube around the centre, so it also yields triangles beyond the reach, and
// the visitor has to measure for itself. A triangle lying in several cells is passed on once, as
// its mark then equals the number of this visit. Raising that number makes all old marks stale
// without clearing them. The marks are shared by all visits of the grid, so visits must not be
// nested or run at the same time. The visitor ends the walk by answering false.
template <class Visit>
void Grid::VisitTriangles(const ZorMathPoint& iCentre, double iReach, const Visit& iVisit) const {
  const ZorAutoBaseVoxelGrid& grid = _Grid->GetGrid();
  const ZorMathVector reach(iReach, iReach, iReach);
  int low[3], high[3];
  grid.GetCellIndices(iCentre - reach, low[0], low[1], low[2], true);
  grid.GetCellIndices(iCentre + reach, high[0], high[1], high[2], true);
  ++_Visits;
  for (int i = low[0]; i <= high[0]; i++)
    for (int j = low[1]; j <= high[1]; j++)
      for (int k = low[2]; k <= high[2]; k++)
        for (const int triangle : _Grid->GetTriangles(i, j, k) | std::views::reverse) {
          int& last = _LastVisits[static_cast<std::size_t>(triangle)];
          if (last == _Visits) continue;
          last = _Visits;
          if (!iVisit(triangle)) return;
        }
}

bool Grid::MayTouch(int iTriangle, const Ball& iBall) const {
  if (!iBall.Face) return true;
  ZorFace* const face = DataOf(_Grid->GetStaticPolyhedron(), iTriangle).Face;
  int convexity = 0;
  bool hasFilletAtEnd = false;
  // On its own support a ball may touch only another face that can confront the one it rests on,
  // and whose convexity is open or fits the side: for side 1, convexity -1 is refused and 0
  // accepted.
  return face != iBall.Face &&
         _Support->AsFilletSupport()->FindConfrontableFaces(face, iBall.Face, convexity, nullptr, hasFilletAtEnd, iBall.Side) &&
         (convexity == 0 || convexity == iBall.Side);
}

bool Grid::IsSeen(int iTriangle, const Ball& iBall) const {
  const ZorAutoBaseStaticPolyhedron& polyhedron = _Grid->GetStaticPolyhedron();
  int corners[3];
  polyhedron.GetTriangle(iTriangle, corners);
  const ZorMathPoint &a = polyhedron.GetVertexPosition(corners[0]), &b = polyhedron.GetVertexPosition(corners[1]),
                     &c = polyhedron.GetVertexPosition(corners[2]);
  ZorMathVector normal = (a - b) ^ (c - a);  // as the shell's, which the tessellation runs against
  normal.Normalize();
  // The ball's point, not its centre, must lie on the right side of the triangle's plane. For
  // corners (0,0,0), (1,0,0), (0,1,0) the normal is (0,0,-1), so a point at height 2 is seen for
  // side -1 but not for side 1. Within tolerance of the plane it is seen for both.
  return iBall.Side * ((iBall.Point - a) * normal) >= -Oracle()->Tolerance().Length();
}

bool Grid::FindFoot(const ZorMathPoint& iPoint, int iTriangle, ZorPolyTriangleFoot& oFoot, ZorMathPoint& oContact) const {
  const ZorAutoBaseStaticPolyhedron& polyhedron = _Grid->GetStaticPolyhedron();
  int corners[3];
  polyhedron.GetTriangle(iTriangle, corners);
  const ZorMathPoint &a = polyhedron.GetVertexPosition(corners[0]), &b = polyhedron.GetVertexPosition(corners[1]),
                     &c = polyhedron.GetVertexPosition(corners[2]);
  if (ZorPolyPointTriangleDistance().Run(iPoint, a, b, c, oFoot) != S_OK || oFoot.SquareDistance < 0) return false;
  // The first weight is implied: weights 0.25 and 0.5 for b and c leave 0.25 for a.
  oContact = a + (oFoot.Weight[1] * (b - a) + oFoot.Weight[2] * (c - a));
  return true;
}

bool Grid::IsInterior(int iTriangle, const ZorPolyTriangleFoot& iFoot) const {
  const TriangleData& data = DataOf(_Grid->GetStaticPolyhedron(), iTriangle);
  if (iFoot.Feature == 0) return true;
  // Features 1 to 3 are edges and those from 4 on are corners: 2 looks up the edge from the second
  // corner to the third, 5 the second corner. A foot there is interior unless it lies on the free
  // border.
  return iFoot.Feature <= 3 ? !data.HasFreeEdge[iFoot.Feature - 1] : !data.IsBorderCorner[iFoot.Feature - 4];
}

bool Grid::CollideBall(const Ball& iBall, const ZorAutoFilletStructuringElement& iElement,
                       ZorListPtrZorAutoBaseCollision& ioCollisions, bool iAll) const {
  const bool isSecondVersion = Oracle()->IsOracleSwitchActive(1);
  const double tolerance = isSecondVersion ? Oracle()->Tolerance().Length() : 0, reach = iBall.Radius + tolerance;
  const ZorMathPoint centre = iBall.GetCentre();
  // A ball that does not reach the box of the whole polyhedron is done with before any cell is
  // visited.
  if (_Grid->GetStaticPolyhedron().GetBox().SquareDistanceTo(centre) > reach * reach) return false;

  auto deepest = std::make_unique<Collision>(iElement.Support, _Support, iBall.Side, iBall.Radius);
  bool isHit = false, isSeen = !iBall.ChecksSide;
  VisitTriangles(centre, iBall.Radius, [&](int triangle) {
    if (!MayTouch(triangle, iBall)) return true;
    // When all contacts are wanted, one seen triangle among those visited is enough to admit the
    // hit, and unseen ones still take part in finding the deepest contact. Otherwise an unseen
    // triangle is skipped at once.
    if (!iBall.ChecksSide || IsSeen(triangle, iBall))
      isSeen = true;
    else if (!iAll)
      return true;
    ZorPolyTriangleFoot foot;
    ZorMathPoint contact;
    if (!FindFoot(centre, triangle, foot, contact)) return true;
    const double penetration = iBall.Radius - std::sqrt(foot.SquareDistance);
    // With the switch active a foot slightly outside the ball still counts: radius 5 and distance
    // 5.0005 give -0.0005, which is kept at a tolerance of 0.001. Its penetration is then recorded
    // as 0 and its distance as the radius. Without the switch the ball must reach the foot.
    if (isSecondVersion ? penetration <= -tolerance : foot.SquareDistance > iBall.Radius * iBall.Radius) return true;
    if (!isHit || std::max(penetration, 0.) > deepest->Penetration) {
      deepest->Penetration = std::max(penetration, 0.);
      deepest->SquareDistance = penetration < 0 ? iBall.Radius * iBall.Radius : foot.SquareDistance;
      deepest->Vector = contact - centre;
      deepest->IsInterior = IsInterior(triangle, foot);
    }
    isHit = true;
    // Ends the walk at the first hit unless all contacts are wanted.
    return iAll;
  });
  if (!isHit || !isSeen) return false;
  if (!iAll) return true;

  // The same contact can be found again by another ball or through another grid. It is then merged
  // into the known collision rather than appended, and still counts as a hit.
  for (ZorAutoBaseCollision* const known : ioCollisions | std::views::reverse) {
    Collision* const contact = known ? known->AsFilletCollision() : nullptr;
    if (!contact || contact->GetSupport() != iElement.Support || !contact->IsSameContact(*deepest)) continue;
    if (deepest->Penetration > contact->Penetration) {
      // The deeper contact replaces the data of the known collision, which keeps its own radius.
      deepest->Radius = contact->Radius;
      *contact = *deepest;
    }
    return true;
  }
  // The list takes over the plain pointer; on the other ways out the collision is freed here.
  ioCollisions.Append(deepest.release());
  return true;
}

// Looks within twice the radius, so the point found may lie outside the ball. The walk is never
// cut short, as a later triangle may be closer; of equal distances the first stays. If nothing is
// found, oClosest is left untouched.
bool Grid::FindClosestPoint(const Ball& iBall, ClosestPoint& oClosest) const {
  const ZorMathPoint centre = iBall.GetCentre();
  bool isFound = false;
  VisitTriangles(centre, 2 * iBall.Radius, [&](int triangle) {
    ZorPolyTriangleFoot foot;
    ZorMathPoint contact;
    if (!MayTouch(triangle, iBall) || (iBall.ChecksSide && !IsSeen(triangle, iBall)) ||
        !FindFoot(centre, triangle, foot, contact) || (isFound && foot.SquareDistance >= oClosest.SquareDistance))
      return true;
    oClosest = {foot.SquareDistance, contact, IsInterior(triangle, foot), DataOf(_Grid->GetStaticPolyhedron(), triangle).Face};
    isFound = true;
    return true;
  });
  return isFound;
}

const char* All::GetClassNameW() const { return "ZorAutoFilletCollidablePolyhedron"; }

std::unique_ptr<All> All::New(ZorTopOracle* iOracle, ZorAutoBasePolyLineSupportConnexion* iConnexion,
                              ZorAutoBasePolyLineSupport* iSupport, double iCellSize) {
  ZorListPtrZorAutoBasePolyLineSupport neighbours;
  iConnexion->GetNeighbourSupports(iSupport, neighbours, 0);
  std::unique_ptr<All> all(new All(iOracle));
  for (ZorAutoBasePolyLineSupport* const neighbour : neighbours | std::views::reverse) {
    // MayTouch uses the fillet support without testing it, so a neighbour of another kind must be
    // refused here.
    if (!neighbour || !neighbour->AsFilletSupport()) {
      ZorQelnull();
      return nullptr;
    }
    // A support that already has its grid keeps it, so iCellSize matters only for those built now.
    if (!neighbour->GetPolyhedronInGrid()) {
      auto polyhedron = Grid::New(iOracle, iConnexion, neighbour, iCellSize);
      if (!polyhedron) return nullptr;
      neighbour->SetPolyhedronInGrid(std::move(polyhedron));
    }
    // The supports own the grids and this list merely points to them, so the supports must outlive
    // it.
    all->_Polyhedra.Append(neighbour->GetPolyhedronInGrid()->AsFilletPolyhedronInRegularGrid());
  }
  return all;
}

// All the grids add to the same list, which lets CollideBall compare a contact with those found in
// earlier grids.
bool All::Collide(ZorAutoBaseStructuringElement* iElement, ZorListPtrZorAutoBaseCollision& ioCollisions, short iAll) {
  bool isHit = false;
  for (Grid* const polyhedron : _Polyhedra) {
    if (polyhedron->Collide(iElement, ioCollisions, iAll)) isHit = true;
    if (isHit && !iAll) return true;
  }
  return isHit;
}

/*
 * Finds which supports a ball placed at a point of one support runs into, and how deep. The
 * obstacles mesh the bodies once and note for each triangle its face, support, normal and borders;
 * that mesh goes into a search tree. The polyhedron of one support turns the links to its
 * neighbours into kinds of balls, each a side and a radius. Collide then tries these kinds one
 * after another, takes the closest foot on each obstacle from the tree and merges the contacts
 * into the caller's list. Points and triangles count from 1 throughout, and slot 0 is a
 * placeholder.
 */
#include "AutoFillet/ZorAutoFilletCollidablePolyhedron.h"

#include <algorithm>
#include <cmath>
#include <ranges>
#include <unordered_map>
#include <utility>

#include "AutoFillet/ZorAutoFilletPolyLineSupport.h"
#include "Registration/ZorBrindleLoad.h"
#include "mesh/ZorTessPolyMeshTessellator.h"

using All = ZorAutoFilletCollidablePolyhedron;
using Collision = ZorAutoFilletCollision;
using Obstacles = ZorAutoFilletObstacles;
using Supports = ZorListPtrZorAutoBasePolyLineSupport;

ZorAutoFilletStructuringElement* ZorAutoFilletStructuringElement::AsFilletStructuringElement() { return this; }
Collision* Collision::AsFilletCollision() { return this; }
const char* Obstacles::GetClassNameW() const { return "ZorAutoFilletObstacles"; }
const char* All::GetClassNameW() const { return "ZorAutoFilletCollidablePolyhedron"; }

// Puts meshes of bodies into one.
struct Obstacles::Collector {
  // Returns false for a null body or a failed tessellation, and in both cases leaves the collected
  // arrays as they were, so that a caller can go on with other bodies.
  bool Add(const ZorBody* iBody, double iSag, double iStep) {
    if (!iBody) return false;
    const auto mesh = ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh);
    ZorTessPolyMeshVertexAttributeLayer layer;
    const ZorTessSettings settings(static_cast<float>(iSag), static_cast<float>(iStep), static_cast<float>(ZorPI / 4));
    if (ZorTessPolyMeshTessellator::Compute(iBody, settings, 1, mesh, &layer) != 0) return false;
    // The placeholder in slot 0 is not counted. With 8 points collected the size is 9 and the
    // shift 8, so vertex 1 of the next mesh becomes 9, which is where its first point lands.
    const auto before = static_cast<int>(Points.size()) - 1;
    Points.insert(Points.end(), mesh->GetPoints().begin() + 1, mesh->GetPoints().end());
    for (int triangle = 1; triangle <= mesh->GetLargestTriangle(); triangle++) {
      // Numbers that are no triangle are skipped, so numbers in the joint mesh can differ from
      // those in the body's own mesh. The face is pushed together with its triangle to keep both
      // arrays parallel.
      if (!mesh->IsTriangle(triangle)) continue;
      ZorPolyTriangle moved = mesh->GetTriangle(triangle);
      for (int& vertex : moved.Vertex) vertex += before;
      Triangles.push_back(moved);
      Faces.push_back(layer.GetFace(triangle));
    }
    return true;
  }

  std::vector<ZorMathPoint> Points = {{}};
  std::vector<ZorPolyTriangle> Triangles = {{}};
  std::vector<ZorFace*> Faces = {nullptr};
};

// The support of each triangle's face; null for faces that have none.
static std::vector<ZorAutoBasePolyLineSupport*> FindSupports(const std::vector<ZorFace*>& iFaces) {
  std::vector<ZorAutoBasePolyLineSupport*> supports(iFaces.size());
  // Triangles of one face that follow each other share a single lookup. Slot 0 is null, so a
  // leading triangle without a face takes over the null support and its face is not dereferenced.
  for (std::size_t i = 1; i < iFaces.size(); i++)
    supports[i] = iFaces[i] == iFaces[i - 1] ? supports[i - 1]
                  : iFaces[i]->GetAttribute(ZorAttributeId.ZorFaceAutoBaseAttr)
                      ? ZorAutoBasePolyLineSupport::GetFromFace(iFaces[i])
                      : nullptr;
  return supports;
}

Obstacles::ZorAutoFilletObstacles(ZorTopOracle* iOracle, const Supports& iSupports, double iSag, double iStep)
    : ZorOracleObject(iOracle) {
  Collector all;
  ZorAutoBaseThreadContext* const context = iOracle->RetrieveThreadContext();
  ZorPersistentBody* const whole = iSupports.Size() > 0 ? iSupports[1]->GetPersistentBody() : nullptr;
  // The persistent body of the first support is meshed as a whole if there is one. Only when that
  // gives nothing are the supports' own bodies meshed one by one.
  if (!all.Add(whole ? whole->GetBody(context) : nullptr, iSag, iStep))
    for (ZorAutoBasePolyLineSupport* const support : iSupports) all.Add(support->GetBody(context), iSag, iStep);

  const std::vector<ZorAutoBasePolyLineSupport*> supports = FindSupports(all.Faces);
  const auto mesh = ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh);
  // Points and triangles are moved out here, so from now on they must be read from the mesh. The
  // faces stay in the collector and are still needed below.
  mesh->Assign(std::move(all.Points), std::move(all.Triangles));
  _Mesh = mesh;
  std::vector<bool> isOnBorder(mesh->GetPoints().size());
  _Triangles.resize(supports.size());
  for (std::size_t i = 1; i < _Triangles.size(); i++) {
    const ZorPolyTriangle& corners = mesh->GetTriangles()[i];
    Triangle& triangle = _Triangles[i];
    triangle.Support = supports[i];
    triangle.Face = all.Faces[i];
    triangle.Corner = mesh->GetPoint(corners.Vertex[0]);
    // This is the reverse of the usual normal for the order of the corners: (0,0,0), (1,0,0),
    // (0,1,0) give (-1,0,0) ^ (0,1,0) = (0,0,-1). IsFaced depends on this direction.
    triangle.Normal =
        (triangle.Corner - mesh->GetPoint(corners.Vertex[1])) ^ (mesh->GetPoint(corners.Vertex[2]) - triangle.Corner);
    triangle.Normal.Normalize();
    for (int side = 0; side < 3; side++) {
      // Side 2 runs from corner 2 back to corner 0. A side without a neighbour has number 0 there
      // and so meets the null support of slot 0, which makes it a border for a triangle that has a
      // support.
      triangle.IsBorderEdge[side] = supports[static_cast<std::size_t>(corners.Neighbour[side])] != supports[i];
      if (!triangle.IsBorderEdge[side]) continue;
      for (const int end : {side, (side + 1) % 3}) isOnBorder[static_cast<std::size_t>(corners.Vertex[end])] = true;
    }
  }
  // The lists are indexed by support number, so no number may exceed the size of iSupports.
  _SharpSides.resize(static_cast<std::size_t>(iSupports.Size()) + 1);
  // A second pass is needed because a triangle can touch the border with a corner alone, which is
  // known only once the sides of all triangles have been seen. IsSharp also reads the support and
  // face of the neighbour, which the first pass fills in.
  for (int number = 1; number <= mesh->GetLargestTriangle(); number++) {
    const ZorPolyTriangle& corners = mesh->GetTriangle(number);
    Triangle& triangle = _Triangles[static_cast<std::size_t>(number)];
    for (int place = 0; place < 3; place++) {
      triangle.IsBorderCorner[place] = isOnBorder[static_cast<std::size_t>(corners.Vertex[place])];
      if (corners.Neighbour[place] && IsSharp(number, corners.Neighbour[place]))
        _SharpSides[static_cast<std::size_t>(triangle.Support->GetNumber())].push_back({number, place});
    }
  }
  _Tree = std::make_unique<ZorPolyMeshTree>(*mesh);
}

// Two different supports always meet sharply. Within one support the edge must separate two faces
// that can confront each other, and the support is asked about this only if it has confrontation
// sides. A triangle without a support has no sharp sides.
bool Obstacles::IsSharp(int iTriangle, int iNeighbour) const {
  const Triangle &triangle = GetTriangle(iTriangle), &neighbour = GetTriangle(iNeighbour);
  if (!triangle.Support || !neighbour.Support) return false;
  if (triangle.Support != neighbour.Support) return true;
  int convexity = 0;
  bool hasFilletAtEnd = false;
  return triangle.Face != neighbour.Face && triangle.Support->GetNbConfrontationSides() > 0 &&
         triangle.Support->AsFilletSupport()->FindConfrontableFaces(triangle.Face, neighbour.Face, convexity, nullptr,
                                                                    hasFilletAtEnd, 0);
}

// Of triangles as thin as needles.
static std::unique_ptr<ZorPolyMeshTree> MakeTreeOfNeedles(const std::vector<std::pair<ZorMathPoint, ZorMathPoint>>& iNeedles) {
  std::vector<ZorMathPoint> points(1);
  std::vector<ZorPolyTriangle> triangles(1);
  for (const auto& [from, to] : iNeedles) {
    const ZorMathVector along = to - from;
    // The axis must not be parallel to the needle, or the cross product would vanish. For along =
    // (10,0,0) the Y axis is taken, and the third point lies 1e-3 * 10 = 0.01 away from the first.
    const ZorMathVector other = std::abs(along.X) > std::abs(along.Y) ? ZorMathVector(0, 1, 0) : ZorMathVector(1, 0, 0);
    const auto first = static_cast<int>(points.size());
    points.insert(points.end(), {from, to, from + 1e-3 * (along ^ other)});
    triangles.push_back({{first, first + 1, first + 2}, {}});
  }
  const auto mesh = ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh);
  mesh->Assign(std::move(points), std::move(triangles));
  return std::make_unique<ZorPolyMeshTree>(*mesh);
}

// Tells the caller's filter which support lies across each sharp side. For an inner sharp edge
// that is iSupport itself.
std::unique_ptr<ZorPolyMeshTree> Obstacles::MakeEdges(const ZorAutoBasePolyLineSupport* iSupport,
                                                      const IsWanted& iIsWanted) const {
  std::vector<std::pair<ZorMathPoint, ZorMathPoint>> edges;
  for (const auto& [triangle, place] : _SharpSides[static_cast<std::size_t>(iSupport->GetNumber())]) {
    const ZorPolyTriangle& own = _Mesh->GetTriangle(triangle);
    if (iIsWanted(GetTriangle(own.Neighbour[place]).Support))
      edges.emplace_back(_Mesh->GetPoint(own.Vertex[place]), _Mesh->GetPoint(own.Vertex[(place + 1) % 3]));
  }
  return MakeTreeOfNeedles(edges);
}

std::unique_ptr<ZorPolyMeshTree> Obstacles::MakeCorners(const ZorAutoBasePolyLineSupport* iSupport) const {
  std::vector<std::pair<ZorMathPoint, ZorMathPoint>> corners;
  std::unordered_map<int, const ZorAutoBasePolyLineSupport*> across;  // of each point on an edge
  for (const auto& [triangle, place] : _SharpSides[static_cast<std::size_t>(iSupport->GetNumber())]) {
    const ZorPolyTriangle& own = _Mesh->GetTriangle(triangle);
    const ZorAutoBasePolyLineSupport* const neighbour = GetTriangle(own.Neighbour[place]).Support;
    for (const int end : {own.Vertex[place], own.Vertex[(place + 1) % 3]}) {
      // The first edge to reach a point stores the support across it. A later edge with another
      // support across makes the point a corner: A is stored, B arrives, and the point is kept. It
      // may be listed more than once, which does not change the closest distance.
      const auto [known, isNew] = across.emplace(end, neighbour);
      if (isNew || known->second == neighbour) continue;
      const ZorMathPoint& corner = _Mesh->GetPoint(end);
      // The tree takes only triangles, so a corner becomes a needle 1e-3 long.
      corners.emplace_back(corner, corner + ZorMathVector(1e-3, 0, 0));
    }
  }
  return MakeTreeOfNeedles(corners);
}

// The weight of the first corner is implied: with 0.5 and 0.25 for the other two it is 0.25.
ZorMathPoint Obstacles::GetPoint(const ZorPolyFoot& iFoot) const {
  const int(&corners)[3] = _Mesh->GetTriangle(iFoot.Triangle).Vertex;
  const ZorMathPoint& first = _Mesh->GetPoint(corners[0]);
  return first + iFoot.Weight[1] * (_Mesh->GetPoint(corners[1]) - first) +
         iFoot.Weight[2] * (_Mesh->GetPoint(corners[2]) - first);
}

static double RadiusOf(const ZorAutoFilletFaceLink& iLink, int iSide) {
  return iSide > 0 ? iLink.GetFirstRadius() : iLink.GetSecondRadius();
}

All::ZorAutoFilletCollidablePolyhedron(ZorTopOracle* iOracle, const Obstacles& iObstacles,
                                       ZorAutoBasePolyLineSupportConnexion* iConnexion, ZorAutoBasePolyLineSupport* iSupport)
    : ZorAutoBaseCollidablePolyhedron(iOracle),
      _Obstacles(iObstacles),
      _Support(iSupport),
      _Corners(iObstacles.MakeCorners(iSupport)) {
  Supports neighbours;
  iConnexion->GetNeighbourSupports(iSupport, neighbours, 0);
  for (const ZorAutoBasePolyLineSupport* const neighbour : neighbours) {
    const ZorAutoFilletFaceLink* const link = iConnexion->GetFaceLink(iSupport, neighbour);
    _HasNeighbours = _HasNeighbours || neighbour != iSupport;
    const auto number = static_cast<std::size_t>(neighbour->GetNumber());
    // Links are found by support number, and numbers that are no neighbour keep a null link.
    if (number >= _Links.size()) _Links.resize(number + 1);
    _Links[number] = link;
    for (const int side : {-1, 1}) {
      // Kind 0 allows both sides. Such a link with radii 5 and 3 gives the balls {-1, 3} and {1,
      // 5}, while kind 1 would give the latter alone. Radii that are not positive give no ball,
      // and equal balls are kept once.
      if (link->GetKind() != 0 && link->GetKind() != side) continue;
      const BallKind kind{side, RadiusOf(*link, side)};
      if (kind.Radius > 0 && std::ranges::find(_BallKinds, kind) == _BallKinds.end()) _BallKinds.push_back(kind);
    }
  }
  // Must come last, since it reads both the links and the ball kinds.
  CollectEdges();
}

// An edge that no ball rounds counts as one of every radius.
void All::CollectEdges() {
  for (const BallKind& kind : _BallKinds) {
    if (std::ranges::find(_Edges, kind.Radius, &RoundedEdges::Radius) != _Edges.end()) continue;
    const auto isRounded = [&](const ZorAutoBasePolyLineSupport* across) {
      const auto rounds = [&](const BallKind& one) { return IsLinked(across, one); };
      // With balls of radius 3 and 5, an edge to a support linked by radius 5 alone goes only into
      // the tree for 5. An edge whose far side is linked by neither goes into both.
      return std::ranges::any_of(_BallKinds, [&](const BallKind& one) { return one.Radius == kind.Radius && rounds(one); }) ||
             std::ranges::none_of(_BallKinds, rounds);
    };
    _Edges.push_back({kind.Radius, _Obstacles.MakeEdges(_Support, isRounded)});
  }
}

const ZorAutoFilletFaceLink* All::LinkTo(const ZorAutoBasePolyLineSupport* iObstacle) const {
  // A null obstacle gets a number just past the end, so that the range check below also turns it
  // into a null link.
  const auto number = iObstacle ? static_cast<std::size_t>(iObstacle->GetNumber()) : _Links.size();
  return number < _Links.size() ? _Links[number] : nullptr;
}

static double FindDistance(const ZorPolyMeshTree& iTree, const ZorMathPoint& iPlace) {
  ZorPolyFoot foot;
  // An empty tree yields an infinite distance, so a support without such edges or corners is never
  // near one.
  return iTree.FindClosest(iPlace, ZorMathInfinite, foot) ? std::sqrt(foot.SquareDistance) : ZorMathInfinite;
}
double All::RoundedEdges::GetDistance(const ZorMathPoint& iPlace) const { return FindDistance(*Tree, iPlace); }
double All::GetDistanceToCorner(const ZorMathPoint& iPlace) const { return FindDistance(*_Corners, iPlace); }

// A ball of side 0 accepts any link. For the others the radii are compared exactly, which works
// because those of the ball kinds are taken from the links themselves.
bool All::IsLinked(const ZorAutoBasePolyLineSupport* iObstacle, const BallKind& iKind) const {
  const ZorAutoFilletFaceLink* const link = LinkTo(iObstacle);
  return link && (iKind.Side == 0 ||
                  ((link->GetKind() == 0 || link->GetKind() == iKind.Side) && RadiusOf(*link, iKind.Side) == iKind.Radius));
}

// Inside of a support only faces that confront each other count; where edges of both kinds lead to an obstacle, only what lies on
// the ball's side of it.
bool All::IsFaced(const Obstacles::Triangle& iTriangle, const Ball& iBall) const {
  if (iTriangle.Support == _Support) {
    int convexity = 0;
    bool hasFilletAtEnd = false;
    return iTriangle.Face != iBall.Face &&
           _Support->AsFilletSupport()->FindConfrontableFaces(iTriangle.Face, iBall.Face, convexity, nullptr, hasFilletAtEnd,
                                                              iBall.Kind.Side) &&
           (convexity == 0 || convexity == iBall.Kind.Side);
  }
  // The link is dereferenced here, so the obstacle must be linked unless an earlier term already
  // decides; FindContacts filters with IsLinked for that. The last term is the signed height of
  // the ball's point over the triangle's plane: at height -2 a ball of side -1 passes and one of
  // side 1 does not.
  return iBall.SeesAll || iBall.Kind.Side == 0 || LinkTo(iTriangle.Support)->GetKind() != 0 ||
         iBall.Kind.Side * ((iBall.Point - iTriangle.Corner) * iTriangle.Normal) >= -Oracle()->Tolerance().Length();
}

All::Contact All::MakeContact(const Ball& iBall, const ZorPolyFoot& iFoot) const {
  const Obstacles::Triangle& triangle = _Obstacles.GetTriangle(iFoot.Triangle);
  const int feature = iFoot.Feature;
  const bool isOnBorder =
      feature > 0 && (feature <= 3 ? triangle.IsBorderEdge[feature - 1] : triangle.IsBorderCorner[feature - 4]);
  return {triangle.Support, triangle.Face, iBall.GetRadius() - std::sqrt(iFoot.SquareDistance), iFoot, !isOnBorder};
}

// Leaves at most one contact for each obstacle, the one with the closest faced foot. Without
// neighbours, only a face confronted within its own support can give contacts, so the search is
// skipped otherwise.
void All::FindContacts(const Ball& iBall, double iReach, std::vector<Contact>& oContacts) const {
  oContacts.clear();
  const ZorAutoFilletPolyLineSupport* const own = _Support->AsFilletSupport();
  if (!_HasNeighbours && !(own && own->IsConfronted(iBall.Face))) return;
  // Most triangles near a ball are of its own support, where the face alone tells: no foot is needed then.
  const ZorFace* last = nullptr;
  bool isLastFaced = false;
  const auto isWanted = [&](int number) {
    const Obstacles::Triangle& triangle = _Obstacles.GetTriangle(number);
    if (!IsLinked(triangle.Support, iBall.Kind)) return false;
    if (triangle.Support != _Support) return true;
    // The answer is kept while the face stays the same. Another visiting order would only cost
    // more queries and not change the result.
    if (std::exchange(last, triangle.Face) != triangle.Face) isLastFaced = IsFaced(triangle, iBall);
    return isLastFaced;
  };
  _Obstacles.GetTree().VisitNear(iBall.GetCentre(), iReach * iReach, isWanted, [&](const ZorPolyFoot& foot) {
    const Obstacles::Triangle& triangle = _Obstacles.GetTriangle(foot.Triangle);
    const auto known = std::ranges::find(oContacts, triangle.Support, &Contact::Obstacle);
    if (known != oContacts.end() && known->Foot.SquareDistance <= foot.SquareDistance) return;
    // For other supports the answer depends on the triangle's plane and not just on its face, so
    // it is asked for each foot, after the cheaper test of distance.
    if (triangle.Support != _Support && !IsFaced(triangle, iBall)) return;
    if (known == oContacts.end())
      oContacts.push_back(MakeContact(iBall, foot));
    else
      *known = MakeContact(iBall, foot);
  });
}

// Unlike FindContacts this looks at one obstacle only and does not filter by the ball's radius.
// Nothing is returned if no faced triangle lies within iReach.
std::optional<All::Contact> All::FindContactWith(const ZorAutoBasePolyLineSupport* iObstacle, const Ball& iBall,
                                                 double iReach) const {
  const auto isOfObstacle = [&](int number) {
    const Obstacles::Triangle& triangle = _Obstacles.GetTriangle(number);
    return triangle.Support == iObstacle && IsFaced(triangle, iBall);
  };
  ZorPolyFoot foot;
  if (!_Obstacles.GetTree().FindClosest(iBall.GetCentre(), iReach * iReach, isOfObstacle, foot)) return std::nullopt;
  return MakeContact(iBall, foot);
}

// Of contacts with the same obstacle on the same side the deepest one stays.
static void Record(const Collision& iContact, ZorListPtrZorAutoBaseCollision& ioCollisions) {
  for (ZorAutoBaseCollision* const one : ioCollisions) {
    Collision* const known = one->AsFilletCollision();
    // Collisions of other types and of other contacts are passed over. At equal depth the one
    // already in the list stays.
    if (!known || known->GetSupport() != iContact.GetSupport() || !known->IsSameContact(iContact)) continue;
    if (iContact.Penetration > known->Penetration) *known = iContact;
    return;
  }
  ioCollisions.Append(new Collision(iContact));
}

// With iAll zero the call only answers whether something is hit: it stops at the first ball that
// hits and leaves the list alone. Otherwise all kinds are tried and each contact is recorded.
bool All::Collide(ZorAutoBaseStructuringElement* iElement, ZorListPtrZorAutoBaseCollision& ioCollisions, short iAll) {
  const ZorAutoFilletStructuringElement* const element = iElement ? iElement->AsFilletStructuringElement() : nullptr;
  if (!element || element->Support != _Support) {
    ZorQelnull();
    return false;
  }
  const double margin = Oracle()->Tolerance().Length(), slack = Oracle()->IsOracleSwitchActive(1) ? margin : 0;
  std::vector<Contact> contacts;
  bool isHit = false;
  const auto collide = [&](const BallKind& kind) {
    if (isHit && !iAll) return;
    const Ball ball{element->Point, element->Normal, element->Face, kind, margin, element->IsKnownColliding};
    const double radius = ball.GetRadius();
    FindContacts(ball, radius + slack, contacts);
    if (contacts.empty()) return;
    isHit = true;
    if (!iAll) return;
    for (const Contact& contact : contacts) {
      Collision collision(_Support, contact.Obstacle, kind.Side, radius);
      // The slack lets in feet just outside the ball. With radius 5 and a foot at 5.0005 the depth
      // would be -0.0005 and is raised to 0, and the square distance is capped at 25.
      collision.Penetration = std::max(contact.Penetration, 0.);
      collision.SquareDistance = std::min(contact.Foot.SquareDistance, radius * radius);
      collision.Vector = GetPoint(contact) - ball.GetCentre();
      collision.IsInterior = contact.IsInterior;
      Record(collision, ioCollisions);
    }
  };
  for (const BallKind& kind : _BallKinds) collide(kind);
  // The centred ball has side 0, so it accepts every linked obstacle whatever the radius of the
  // link.
  if (element->SquareCentredRadius > 0) collide({0, std::sqrt(element->SquareCentredRadius)});
  return isHit;
}

/*
 * Tells whether a point of a moved face is free or buried under what other faces, ridges and
 * corners cover, and names the face that decides. The constructor reads the skin into faces,
 * sheets, borders and corners, in that order, as each step uses what those before it wrote, and
 * the later ones widen the reach of faces. Ask then works on these tables alone: FindOwner looks
 * for the face of the sheet that holds the point, FindCover for whatever buries it. Both compare
 * heights over the moved faces, where below zero means covered.
 */
#include "offset/FreePlaces.h"

#include <TopTools_DataMapOfShapeInteger.hxx>
#include <algorithm>
#include <array>
#include <cmath>

#include "engine/ZorEngineAccess.h"

namespace {

constexpr double MostGap = 10;        // in slacks, that counts of what edges miss their faces by: more would hide short edges
constexpr double SamePlane = 1e-6;    // mm
constexpr double LongestCorner = 12;  // in ways: sharper ones end nowhere
constexpr double Farther = 1.02;      // between the places where a ridge's turn is known
constexpr double StraightOn = 1e-4;   // sine of the turn of an edge that goes on
constexpr int StartsOnEdge = 16;      // it may wind round its face
constexpr double OppositeSheets = -0.999;
constexpr double SameDistance = 1.5e-6;  // mm: a border that is hardly farther than the face inside counts as the nearest place

ZorMathPoint PointOf(const gp_XYZ& iPoint) { return {iPoint.X(), iPoint.Y(), iPoint.Z()}; }

}  // namespace

FreePlaces::FreePlaces(const ZorBody& iSolid, const MovedSkin& iSkin, const SkinRoundings& iRoundings, double iSlack)
    : _Table(iSolid.GetTable()), _Slack(iSlack) {
  ReadFaces(iSolid, iSkin);
  JoinPlanes();
  ReadBorders(iSkin, iRoundings.OfEdges);
  ReadCorners(iSkin, iRoundings);
  // The tree is built while faces without a cell still have a default box; the boxes of the edges
  // and corners they go round are filled in only afterwards. IsOnRightSide and FindCover search on
  // the cell of whatever the tree yields, so the two steps can't change places.
  for (const Face& face : _Faces) _FaceBoxes.push_back(face.Cell ? face.Cell->GetBoundingBox() : ZorMathBox());
  _Boxes = ZorBoxTree(_FaceBoxes);
  for (const Border& border : _Borders)
    if (border.Rounding >= 0) _FaceBoxes[border.Rounding] = border.Cell->GetBoundingBox();
  for (const Corner& corner : _Corners)
    if (corner.Rounding >= 0) _FaceBoxes[corner.Rounding] = corner.Cell->GetBoundingBox();
  std::vector<ZorMathBox> boxes;
  const auto add = [&](const ZorCell* iCell, double iReach, int iNumber) {
    boxes.push_back(iCell->GetBoundingBox());
    boxes.back().Inflate(iReach);
    _RidgeNumbers.push_back(iNumber);
  };
  for (int border = 0; border < std::ssize(_Borders); border++)
    if (_Borders[border].IsRidge || _Borders[border].Stepping >= 0) add(_Borders[border].Cell, _Borders[border].Reach, border);
  // Corners follow the borders in one numbering: with 12 borders corner 3 gets 15.
  // VisitCoversOfRidges and FindCoveringRidges subtract the number of borders to tell them apart.
  for (int corner = 0; corner < std::ssize(_Corners); corner++)
    if (_Corners[corner].Reach > 0)
      add(_Corners[corner].Cell, _Corners[corner].Reach, static_cast<int>(_Borders.size()) + corner);
  _Ridges = ZorBoxTree(boxes);
}

void FreePlaces::ReadFaces(const ZorBody&, const MovedSkin& iSkin) {
  TopTools_DataMapOfShapeInteger numbers;
  for (int face = 0; face < std::ssize(iSkin.Faces); face++)
    if (!iSkin.Faces[face].Old.IsNull()) numbers.Bind(iSkin.Faces[face].Old, face);
  _Faces.resize(iSkin.Faces.size());
  for (ZorFace* cell : _Table.Faces())
    if (const int* const number = numbers.Seek(ShapeOf(cell))) {
      _Faces[*number].Cell = cell;
      // _Numbers serves faces, borders and corners alike, so a number means something only
      // together with the dimension of its cell.
      _Numbers[cell] = *number;
    }
  for (int number = 0; number < std::ssize(_Faces); number++) {
    const MovedFace& moved = iSkin.Faces[number];
    Face& face = _Faces[number];
    face.Still = moved.Sheet;
    face.Still.Move = 0;
    face.Way = face.Reach = std::abs(moved.Sheet.Move);
    face.Sheet = number;
    face.IsAlone = moved.GoesOnAlone;
    // With a slack of 0.01 a gap of 0.5 counts as 0.1 only, while a measured deviation of 0.2
    // counts as 0.3.
    face.Deviation = std::max(1.5 * moved.Deviation, std::min(moved.Gap, MostGap * _Slack));  // more between measured places
    // A single negative move turns the sign for the whole solid: Measure knows but one side, so
    // all faces that move have to go the same way.
    if (moved.Sheet.Move < 0) _Side = -1;
    if (moved.Sheet.Move == 0) _HasStill = true;
    _Longest = std::max(_Longest, face.Way);
    if (face.Still.IsElementary()) continue;
    const auto start = [&](const gp_XY& iPlace) { face.Starts.push_back({iPlace, face.Still.Value(iPlace)}); };
    start(face.Still.Middle);
    if (moved.Loops.empty()) {  // round an edge
      constexpr int along = 16, across = 3;
      const GeomAdaptor_Surface& surface = face.Still.Adaptor();
      const ParamBox box{surface.FirstUParameter(), surface.LastUParameter(), surface.FirstVParameter(),
                         surface.LastVParameter()};
      for (int i = 0; i < across; i++)
        for (int j = 0; j <= along; j++) start(box.At((i + 0.5) / across, double(j) / along));
    }
    for (const auto& loop : moved.Loops)
      for (const MovedUse& use : loop) {
        const MovedEdge& edge = iSkin.Edges[use.Edge];
        if (edge.IsPole) continue;
        const MovedSide& side = edge.Sides[edge.Sides[0].Face == number ? 0 : 1];
        for (int i = 0; i <= StartsOnEdge; i++)
          for (const double inside : {0., 0.5})
            if (inside == 0 || i % 4 == 1) start(side.At(double(i) / StartsOnEdge) * (1 - inside) + face.Still.Middle * inside);
      }
  }
}

// Flat faces in one plane that move equally far share a sheet, so that a border between them ends
// neither. Each is compared only with faces that lead a sheet, those whose Sheet is their own
// number, so that no chains arise.
void FreePlaces::JoinPlanes() {
  for (int face = 0; face < std::ssize(_Faces); face++) {
    const MovedSheet& sheet = _Faces[face].Still;
    const bool mayJoin = _Faces[face].Cell && !_Faces[face].IsAlone && sheet.Type() == GeomAbs_Plane;
    for (int other = 0; other < face && mayJoin; other++) {
      const MovedSheet& known = _Faces[other].Still;
      if (_Faces[other].Sheet != other || _Faces[other].IsAlone || known.Type() != GeomAbs_Plane ||
          _Faces[other].Way != _Faces[face].Way)
        continue;
      const gp_XYZ normal = known.Normal(known.Middle);
      if (!normal.IsEqual(sheet.Normal(sheet.Middle), SamePlane)) continue;
      const ZorMathBox box = _Faces[face].Cell->GetBoundingBox();
      const gp_XYZ low(box.GetLow().X, box.GetLow().Y, box.GetLow().Z), high(box.GetHigh().X, box.GetHigh().Y, box.GetHigh().Z);
      const gp_XYZ own = sheet.Normal(sheet.Middle), foot = sheet.Value(sheet.Middle), origin = known.Value(known.Middle);
      const double size = (high - low).Modulus();
      // Normals that agree within 1e-6 may still drift apart over a large face: a difference of
      // 5e-7 over a box diagonal of 100 mm comes to 5e-5 mm, too much for one plane.
      if (std::abs((foot - origin) * normal) > SamePlane || (own - normal).Modulus() * size > SamePlane) continue;
      _Faces[face].Sheet = other;
      break;
    }
    _Sheets[_Faces[face].Sheet].push_back(face);
  }
}

void FreePlaces::ReadBorders(const MovedSkin& iSkin, const std::map<int, int>& iRoundings) {
  TopTools_DataMapOfShapeInteger numbers;
  // Of several edges from one old edge only the first is bound. The others get no cell and their
  // borders stay empty, which later steps see by a Faces[0] below zero.
  for (int edge = 0; edge < std::ssize(iSkin.Edges); edge++)
    if (!iSkin.Edges[edge].Old.empty() && !numbers.IsBound(iSkin.Edges[edge].Old.front()))
      numbers.Bind(iSkin.Edges[edge].Old.front(), edge);
  _Borders.resize(iSkin.Edges.size());
  for (ZorEdge* cell : _Table.Edges())
    if (const int* const number = numbers.Seek(ShapeOf(cell))) {
      _Borders[*number].Cell = cell;
      _Numbers[cell] = *number;
    }
  for (int number = 0; number < std::ssize(_Borders); number++) {
    const MovedEdge& edge = iSkin.Edges[number];
    Border& border = _Borders[number];
    if (edge.IsDead || edge.IsPole || edge.IsFree() || !border.Cell) continue;
    for (const int side : {0, 1}) border.Faces[side] = edge.Sides[side].Face;
    border.IsSmooth = edge.IsSmooth;
    for (const int end : {0, 1}) border.Ends[end] = edge.Curve->Value(end == 0 ? edge.First : edge.Last).XYZ();
    if (edge.IsSmooth) continue;
    const auto normalAt = [&](int iSide, double iRatio) {
      return iSkin.Faces[border.Faces[iSide]].Sheet.Normal(edge.Sides[iSide].At(iRatio));
    };
    border.IsRidge = iSkin.IsRidge(number, _Side);
    if (!border.IsRidge) {
      ReadStep(number, normalAt(0, 0.5) * normalAt(1, 0.5));
      continue;
    }
    // The cosine of half the angle is sqrt((1 + c) / 2). At a right angle c is 0 and the half
    // 0.707; with a way of 2 flat faces meet 2.83 from the edge, and the reach becomes 2.89 plus
    // the slack. For knife edges the floor of 1e-3 prevents a division by zero, and LongestCorner
    // caps the reach at 12 ways.
    double cosine = 1;  // of half the turn where that is sharpest
    for (const double ratio : {0., 0.125, 0.25, 0.375, 0.5, 0.625, 0.75, 0.875, 1.})
      cosine = std::min(cosine, std::sqrt(std::max(0., (1 + normalAt(0, ratio) * normalAt(1, ratio)) / 2)));
    const double way = std::max(_Faces[border.Faces[0]].Way, _Faces[border.Faces[1]].Way);
    const double corner = std::max(way / std::max(cosine, 1e-3), FindCornerOfRound(iSkin, number));
    border.Reach = std::min(LongestCorner * way, Farther * corner) + _Slack;
    // A ball rolled round the edge gets no farther from it than the way, so the reach needs no
    // allowance for a corner. Only the rounding lists this border then, as the two faces don't run
    // on beyond it.
    if (const auto rounding = iRoundings.find(number); rounding != iRoundings.end()) {
      border.IsRidge = false;
      border.Rounding = rounding->second;
      border.Reach = _Faces[border.Rounding].Reach = way + _Slack;
      _Faces[border.Rounding].Ridges.push_back(number);
      continue;
    }
    // Without the larger reach FindOwner would pass over places where the face runs on, and
    // without the entry in Ridges RunsOnTo wouldn't know where to ask.
    for (const int face : border.Faces) {
      _Faces[face].Reach = std::max(_Faces[face].Reach, border.Reach);
      _Faces[face].Ridges.push_back(number);
    }
  }
}

// How far from a ridge its faces meet once they have moved, where one is round and bends away: farther than flat ones would.
double FreePlaces::FindCornerOfRound(const MovedSkin& iSkin, int iBorder) const {
  const MovedEdge& edge = iSkin.Edges[iBorder];
  const auto isFlat = [&](const MovedSide& iSide) { return iSkin.Faces[iSide.Face].Sheet.Type() == GeomAbs_Plane; };
  if (std::ranges::all_of(edge.Sides, isFlat)) return 0;
  double farthest = 0;
  for (const double ratio : {0., 0.25, 0.5, 0.75, 1.}) {
    const double param = edge.First + ratio * (edge.Last - edge.First);
    MovedSkin::Station corner = iSkin.FindStation(edge, param);
    // A corner counts only if it lies on both moved faces within the slack. If none does, the
    // answer is 0 and ReadBorders keeps to its estimate for flat faces.
    if (std::ranges::all_of(std::array{0, 1}, [&](int iSide) {
          return std::abs(Measure(edge.Sides[iSide].Face, corner.Point, corner.Places[iSide]).Value) <= _Slack;
        }))
      farthest = std::max(farthest, (corner.Point - edge.Curve->Value(param).XYZ()).Modulus());
  }
  return farthest;
}

// Where the faces stand at an obtuse angle the moving one has to run on.
void FreePlaces::ReadStep(int iBorder, double iCosine) {
  Border& border = _Borders[iBorder];
  const int still = _Faces[border.Faces[0]].Way == 0 ? 0 : 1, moving = border.Faces[1 - still];
  if (_Faces[border.Faces[still]].Way != 0 || _Faces[moving].Way == 0 || iCosine <= 0) return;
  const double sine = std::sqrt(std::max(0., 1 - iCosine * iCosine));
  border.Stepping = moving;
  // A moved plane meets the one that stays at the way divided by the sine of the angle between the
  // normals: at 30 degrees and a way of 1 that is 2, so the reach becomes 2.04 plus the slack.
  border.Reach = _Faces[moving].Way * std::min(LongestCorner, Farther / std::max(sine, 1e-3)) + _Slack;
  _Faces[moving].Reach = std::max(_Faces[moving].Reach, border.Reach);
  _Faces[moving].Ridges.push_back(iBorder);
}

// Its faces one after the other, those together that touch along a smooth edge.
void FreePlaces::ReadRing(const MovedSkin& iSkin, int iVertex, Corner& oCorner) const {
  const std::vector<MovedSkin::Corner> ring = iSkin.CornersAt(iVertex);
  const int count = static_cast<int>(ring.size());
  const auto linkAfter = [&](int iPlace) {  // the edge to the next face
    const MovedSkin::Corner &own = ring[iPlace], &next = ring[(iPlace + 1) % count];
    const auto& loop = iSkin.LoopOf(own);
    const auto& nextLoop = iSkin.LoopOf(next);
    const int in = loop[own.In].Edge, out = loop[own.Out].Edge;
    const bool isOut = out == nextLoop[next.In].Edge || out == nextLoop[next.Out].Edge;
    return count == 2 && iPlace == 1 && isOut && in != out ? in : isOut ? out : in;
  };
  // Faces that touch smoothly, that a rounding links or that share a sheet count as one group.
  // This needs the roundings that ReadBorders has noted.
  const auto isJoint = [&](int iEdge) {
    const Border& border = _Borders[iEdge];
    return border.Faces[0] >= 0 &&
           (border.IsSmooth || border.Rounding >= 0 || SheetOf(border.Faces[0]) == SheetOf(border.Faces[1]));
  };
  // Starts just after an edge that parts two groups, so that none is torn apart where the ring
  // begins. Without such an edge all faces form one group and AreRidges stays empty.
  int first = 0;  // begins a group
  while (first < count && isJoint(linkAfter((first + count - 1) % count))) first++;
  for (int i = 0; i < count; i++) {
    const int place = (first + i) % count, link = linkAfter(place);
    if (i == 0 || !isJoint(linkAfter((place + count - 1) % count))) oCorner.Groups.emplace_back();
    oCorner.Groups.back().push_back(ring[place].Face);
    if (_Borders[link].Rounding >= 0) oCorner.Groups.back().push_back(_Borders[link].Rounding);
    // Entry i tells about the edge between group i and the next, the last one about the way back
    // to group 0. CoverOfCorner relies on that.
    if (!isJoint(link)) oCorner.AreRidges.push_back(_Borders[link].IsRidge);
  }
}

void FreePlaces::ReadCorners(const MovedSkin& iSkin, const SkinRoundings& iRoundings) {
  TopTools_DataMapOfShapeInteger cells;
  for (int cell = 0; cell < std::ssize(_Table.Vertices()); cell++) cells.Bind(ShapeOf(_Table.Vertices()[cell]), cell);
  for (int vertex = 0; vertex < std::ssize(iSkin.Vertices); vertex++) {
    const MovedVertex& old = iSkin.Vertices[vertex];
    const int* const cell = old.IsDead ? nullptr : cells.Seek(old.Origins.front());
    if (!cell) continue;
    Corner corner;
    corner.Point = old.Old;
    corner.Cell = _Table.Vertices()[*cell];
    ReadRing(iSkin, vertex, corner);
    if (corner.Groups.empty()) continue;
    for (const int edge : iSkin.EdgesAt(vertex)) {
      const Border& border = _Borders[edge];
      if (border.Faces[0] < 0) continue;
      corner.Rays.push_back({iSkin.FindRay(edge, vertex), edge});
      const double end = iSkin.Edges[edge].Ends[0] == vertex ? 0 : 1;
      // A wall parts two faces of one group at the corner, and its Into points to the side of
      // Faces[0]. A rounding lies between two walls, one towards each face of the border.
      if (border.Rounding >= 0)
        for (const int side : {0, 1})
          corner.Walls.push_back({{border.Faces[side], border.Rounding}, iSkin.FindWayInto(edge, side, end)});
      else if (border.IsSmooth || SheetOf(border.Faces[0]) == SheetOf(border.Faces[1]))
        corner.Walls.push_back({{border.Faces[0], border.Faces[1]}, iSkin.FindWayInto(edge, 0, end)});
    }
    // Comes after the loop, since it needs the walls of all edges, but before the joint's wall is
    // added: ridges don't go on over that one.
    GoOnOverRidges(corner);
    const auto joint = iRoundings.Joints.find(vertex);
    if (joint != iRoundings.Joints.end())
      corner.Walls.push_back({{joint->second.Faces[0], joint->second.Faces[1]}, joint->second.Into});
    if (const auto rounding = iRoundings.OfVertices.find(vertex); rounding != iRoundings.OfVertices.end()) {
      corner.Rounding = rounding->second;
      corner.Reach = _Faces[corner.Rounding].Reach = _Longest + _Slack;
      // This is the number the corner gets when it is appended at the end of the loop, so nothing
      // else may be appended in between.
      _Faces[corner.Rounding].Corners.push_back(static_cast<int>(_Corners.size()));
    }
    // A face that takes more than half a turn has no end there.
    const bool runsOn =
        joint != iRoundings.Joints.end() || std::ranges::find(corner.AreRidges, char(1)) != corner.AreRidges.end();
    if (corner.Rounding < 0 && runsOn && iSkin.CountHollows(vertex) == 0) {
      std::vector<StepWish> wishes;
      for (const auto& group : corner.Groups) {
        gp_XY place = StartFor(group.front(), corner.Point);
        wishes.push_back({Measure(group.front(), corner.Point, place).Normal, _Faces[group.front()].Way, 1});
      }
      // Those of more than three groups have no common point, the first of a group doesn't stand for all, and faces may be round.
      const gp_XYZ way = LeastStep(wishes) * _Side;
      // Three faces at right angles that each move by 1 meet again 1.73 from the old corner; a
      // step of that length gives a reach of 2.6 plus the slack. CutRidges copies the reach, so it
      // has to be set before.
      corner.Reach = std::min(1.5 * way.Modulus(), LongestCorner * _Longest) + _Slack;
      for (const auto& group : corner.Groups)
        for (const int face : group) {
          _Faces[face].Reach = std::max(_Faces[face].Reach, corner.Reach);
          _Faces[face].Corners.push_back(static_cast<int>(_Corners.size()));
        }
      CutRidges(corner, way);
    }
    _Numbers[corner.Cell] = static_cast<int>(_Corners.size());
    _Corners.push_back(corner);
  }
}

void FreePlaces::GoOnOverRidges(const Corner& iCorner) {
  for (const Corner::Ray& ray : iCorner.Rays) {
    Border& ridge = _Borders[ray.Border];
    if (!ridge.IsRidge) continue;
    for (const Wall& wall : iCorner.Walls)
      for (const int side : {0, 1}) {
        const int own = ridge.Faces[side], next = wall.Faces[wall.Faces[0] == own ? 1 : 0];
        if ((wall.Faces[0] != own && wall.Faces[1] != own) || !_Faces[next].Cell || SheetOf(next) == SheetOf(own)) continue;
        const gp_XYZ into = wall.Faces[0] == own ? wall.Into : wall.Into * -1;
        if (into * ray.Along < 0.1 * into.Modulus()) continue;  // the smooth edge goes on along the ridge
        ridge.Nexts.push_back({side, next, iCorner.Point, into});
        _Faces[next].Ridges.push_back(ray.Border);
        _Faces[next].Reach = std::max(_Faces[next].Reach, ridge.Reach);
      }
  }
}

// Where ridges meet at a slant the corner may move to over one of them. The third face bounds what that one leaves, too.
void FreePlaces::CutRidges(const Corner& iCorner, const gp_XYZ& iWay) {
  if (iCorner.Groups.size() != 3 || std::ranges::find(iCorner.AreRidges, char(0)) != iCorner.AreRidges.end()) return;
  for (const Corner::Ray& ray : iCorner.Rays) {
    Border& ridge = _Borders[ray.Border];
    // Only a ridge along which the corner moves is cut. At a cube's corner that moves by (1, 1, 1)
    // the edges lead along -x, -y and -z: each product is negative and nothing is cut.
    if (!ridge.IsRidge || ray.Along * iWay <= 0) continue;
    for (const std::vector<int>& group : iCorner.Groups) {
      if (group.size() > 1 || std::ranges::find(ridge.Faces, group.front()) != std::end(ridge.Faces)) continue;
      ridge.Cuts.push_back({group.front(), iCorner.Point, iCorner.Reach});
      _Faces[group.front()].Ridges.push_back(ray.Border);
    }
  }
}

// The nearest known place lets the search for the foot begin on the right part of a winding face.
// Elementary faces have no starts; their middle does.
gp_XY FreePlaces::StartFor(int iFace, const gp_XYZ& iPoint) const {
  const Face& face = _Faces[iFace];
  if (face.Starts.empty()) return face.Still.Middle;
  const auto distanceTo = [&](const Face::Start& iStart) { return (iStart.Point - iPoint).SquareModulus(); };
  return std::ranges::min_element(face.Starts, {}, distanceTo)->Place;
}

// Gives the height over the moved face: 0 on it, negative below, minus the way on the old one.
// With a way of 2 a point 3 out from the old face is at 1, one 0.5 out at -1.5. _Side turns the
// sign of the height but not the normal that is returned. ioPlace has to hold a start for the
// search.
FreePlaces::Height FreePlaces::Measure(int iFace, const gp_XYZ& iPoint, gp_XY& ioPlace) const {
  const Face& face = _Faces[iFace];
  const MovedSheet::Foot foot = face.Still.FindFoot(iPoint, ioPlace);
  return {_Side * (foot.Normal * (iPoint - foot.Point)) - face.Way, foot.Normal};
}

double FreePlaces::HeightOver(int iFace, const gp_XYZ& iPoint) const {
  gp_XY place = StartFor(iFace, iPoint);
  return Measure(iFace, iPoint, place).Value;
}

// Within the resolution beside an end it is this, but where roundings meet just there.
FreePlaces::BorderFoot FreePlaces::FindFoot(const Border& iBorder, const gp_XYZ& iPoint, double iReach, bool iIsRound) {
  // For a round border only a foot closer than this to an end stays with the vertex. Others are
  // given back to the edge, as CoverOfRidge accepts nothing but the edge itself.
  constexpr double atEnd = 1e-6;
  const ZorBodyPlace nearest = ZorFindNearestOnCell(iBorder.Cell, PointOf(iPoint), iReach);
  BorderFoot foot{ToEngine(nearest.Point).XYZ(), nearest.Cell};
  if (foot.Cell && iIsRound &&
      std::ranges::none_of(iBorder.Ends, [&](const gp_XYZ& iEnd) { return (iEnd - foot.Point).Modulus() < atEnd; }))
    foot.Cell = iBorder.Cell;
  return foot;
}

// Over a ridge the space between both moved faces is covered until they meet.
std::optional<FreePlaces::Cover> FreePlaces::CoverOfRidge(const Border& iBorder, const gp_XYZ& iPoint) const {
  const BorderFoot nearest = FindFoot(iBorder, iPoint, iBorder.Reach, iBorder.Rounding >= 0);
  if (nearest.Cell != iBorder.Cell) return {};  // too far, or beyond its end
  if (iBorder.Stepping >= 0) {
    const int still = iBorder.Faces[iBorder.Faces[0] == iBorder.Stepping ? 1 : 0];
    const double height = HeightOver(iBorder.Stepping, iPoint);
    if (HeightOver(still, iPoint) < -_Slack || height < -_Faces[iBorder.Stepping].Way - _Slack) return {};
    return Cover{height, iBorder.Stepping};
  }
  const gp_XYZ foot = nearest.Point, away = iPoint - foot;
  gp_XYZ normals[2];
  for (const int side : {0, 1}) {
    gp_XY place = StartFor(iBorder.Faces[side], foot);
    normals[side] = Measure(iBorder.Faces[side], foot, place).Normal * _Side;
  }
  // The point has to lie in the wedge between the two normals. Take normals 60 degrees apart, with
  // a product of 0.5, and a point at twice the first normal less the second: first is 1.5 and
  // second 0, which is less than 0.5 * 1.5, so it is over one face alone.
  const double product = normals[0] * normals[1], first = away * normals[0], second = away * normals[1];
  const bool isStep = _Faces[iBorder.Faces[0]].Way == 0 || _Faces[iBorder.Faces[1]].Way == 0;
  if (!isStep && (first < product * second - _Slack || second < product * first - _Slack)) return {};  // over one of them alone
  if (iBorder.Rounding >= 0) return Cover{HeightOver(iBorder.Rounding, iPoint), iBorder.Rounding};
  int faces[2] = {iBorder.Faces[0], iBorder.Faces[1]};
  for (const Border::Next& next : iBorder.Nexts)
    if ((foot - next.Corner).Modulus() < iBorder.Reach && (iPoint - next.Corner) * next.Into < 0) faces[next.Side] = next.Face;
  const double heights[2] = {HeightOver(faces[0], iPoint), HeightOver(faces[1], iPoint)};
  // Both faces bound what is covered over a ridge, so the greater height decides: with -1 and 0.3
  // the point is outside. The other face is kept as well, since RunsOnTo lets either of them own a
  // point.
  const int decides = heights[0] >= heights[1] ? 0 : 1;
  if (heights[decides] < -_Faces[faces[decides]].Way - _Slack) return {};  // where both have bent away from the ridge
  Cover cover{heights[decides], faces[decides], faces[1 - decides]};
  // Near its corner a third face takes part. Where its height is greater it decides, and the face
  // that decided so far becomes the other one.
  for (const Border::Cut& cut : iBorder.Cuts)
    if ((iPoint - cut.Corner).Modulus() < cut.Reach)
      if (const double height = HeightOver(cut.Face, iPoint); height > cover.Value) cover = {height, cut.Face, cover.Face};
  return cover;
}

// What the faces leave at the corner, as if these went on.
std::optional<FreePlaces::Cover> FreePlaces::CoverOfCorner(const Corner& iCorner, const gp_XYZ& iPoint) const {
  if (iCorner.Rounding >= 0) return Cover{HeightOver(iCorner.Rounding, iPoint), iCorner.Rounding};
  const gp_XYZ away = iPoint - iCorner.Point;
  std::vector<Cover> covers;
  for (const std::vector<int>& group : iCorner.Groups) {
    // The face that has the point on its side of each of its walls stands for the group. Into
    // points to a wall's first face, so the second asks for the opposite sign. If no face
    // qualifies, the first one is taken.
    const auto isBeside = [&](int iFace) {
      return std::ranges::all_of(iCorner.Walls, [&](const Wall& iWall) {
        return iWall.Faces[0] == iFace ? away * iWall.Into >= 0 : iWall.Faces[1] != iFace || away * iWall.Into <= 0;
      });
    };
    const auto face = std::ranges::find_if(group, isBeside);
    const int own = face == group.end() ? group.front() : *face;
    covers.push_back({HeightOver(own, iPoint), own});
  }
  if (covers.size() == 1) return covers.front();
  // Ridges join what lies on either side of them, valleys cut it: first those that are together.
  const auto join = [](const Cover& iFirst, const Cover& iSecond, bool iIsRidge) {
    // At a ridge the greater height is kept, since a point is covered only under both sides; at a
    // valley the smaller, since one side is enough. Heights of 0.5 and -1 give 0.5 at a ridge and
    // -1 at a valley.
    return (iFirst.Value >= iSecond.Value) == iIsRidge ? iFirst : iSecond;
  };
  const int count = static_cast<int>(covers.size());
  const auto ridges = std::ranges::count(iCorner.AreRidges, char(1));
  // A single valley goes first unless there is just one ridge, too. Take heights 1, -1 and -2,
  // with a valley between the first two and ridges elsewhere: the valley gives -1, then the ridges
  // the greater of -1 and -2, so the point is covered.
  const bool areRidgesFirst = count - ridges != 1 || ridges == 1;
  int first = 0;  // after a link that comes last
  while (first < count && (iCorner.AreRidges[(first + count - 1) % count] != 0) == areRidgesFirst) first++;
  std::optional<Cover> whole, run;
  for (int i = 0; i < count; i++) {
    const int place = (first + i) % count;
    run = run ? join(*run, covers[place], areRidgesFirst) : covers[place];
    if (i + 1 < count && (iCorner.AreRidges[place] != 0) == areRidgesFirst) continue;
    whole = whole ? join(*whole, *run, !areRidgesFirst) : *run;
    run.reset();
  }
  return whole;
}

// Whether all faces round the corner end there, seen from the point.
bool FreePlaces::IsOverCorner(const Corner& iCorner, const gp_XYZ& iPoint) const {
  const gp_XYZ away = iPoint - iCorner.Point;
  if (away.Modulus() > iCorner.Reach) return false;
  // An edge that leads away from the point is taken to end there without a search. For others the
  // nearest place on the whole edge has to be the corner itself.
  const auto endsThere = [&](const Corner::Ray& iRay) {
    return iRay.Along * away <= StraightOn * _Longest ||
           FindFoot(_Borders[iRay.Border], iPoint, ZorMathInfinite, iCorner.Rounding >= 0).Cell == iCorner.Cell;
  };
  return std::ranges::all_of(iCorner.Rays, endsThere);
}

// Beyond its border a face lies where it bounds what the ridge or corner there leaves.
bool FreePlaces::RunsOnTo(int iFace, const gp_XYZ& iPoint) const {
  const Face& face = _Faces[iFace];
  const auto decides = [&](const std::optional<Cover>& iCover) { return iCover && std::abs(iCover->Value) <= _Slack; };
  const auto isOwn = [&](int iOther) { return iOther >= 0 && SheetOf(iOther) == face.Sheet; };
  return std::ranges::any_of(face.Ridges,
                             [&](int iRidge) {
                               const auto cover = CoverOfRidge(_Borders[iRidge], iPoint);
                               return decides(cover) && (isOwn(cover->Face) || isOwn(cover->Other));
                             }) ||
         std::ranges::any_of(face.Corners, [&](int iCorner) {
           const Corner& corner = _Corners[iCorner];
           // CoverOfCorner extends the faces without end, so its answer counts only once the point
           // is known to lie over the corner.
           if (!IsOverCorner(corner, iPoint)) return false;
           const auto cover = CoverOfCorner(corner, iPoint);
           return decides(cover) && SheetOf(cover->Face) == face.Sheet;
         });
}

// The place on the last face that was looked at needn't be looked for again.
FreePlaces::Answer FreePlaces::FindOwner(int iSheet, const gp_XYZ& iPoint, Nearest& oNearest) const {
  const ZorMathPoint point = PointOf(iPoint);
  std::vector<int> beside;
  for (const int face : _Sheets.at(iSheet)) {
    if (!_Faces[face].Cell) beside.push_back(face);
    if (!_Faces[face].Cell || _Faces[face].Cell->GetBoundingBox().DistanceTo(point) > _Faces[face].Reach + GetSlack(face))
      continue;
    // Keeps the last face searched, even if nothing was found on it; FindCover uses this in place
    // of a second search.
    oNearest = {face, ZorFindNearestOnCell(_Faces[face].Cell, point, _Faces[face].Reach + GetSlack(face))};
    const ZorBodyPlace& place = oNearest.Place;
    if (!place.Cell) continue;
    // A nearest place inside the face settles it, whatever the distance. At a border a distance
    // beyond the way means that the point is past the end of the face, where only RunsOnTo can
    // still claim it.
    if (place.Cell->GetDimension() == 2 || place.Distance < _Faces[face].Way + SameDistance) return {true, face};
    if (const auto number = _Numbers.find(place.Cell); place.Cell->GetDimension() == 1 && number != _Numbers.end())
      if (const Border& border = _Borders[number->second]; border.Faces[0] >= 0 &&
                                                           SheetOf(border.Faces[0]) == SheetOf(border.Faces[1]) &&
                                                           place.Distance < _Faces[face].Way + GetSlack(face))
        return {true, face};
    beside.push_back(face);
  }
  for (const int face : beside)
    if (RunsOnTo(face, iPoint)) return {IsOnRightSide(point), face};
  return {};
}

// Where the faces go, seen from what is nearest: a sharp corner may reach through the next wall.
bool FreePlaces::IsOnRightSide(const ZorMathPoint& iPoint) const {
  ZorBodyPlace nearest;
  int own = -1;
  _Boxes.VisitNear(iPoint, ZorMathInfinite, [&](int iFace, double) {
    if (const ZorBodyPlace place = ZorFindNearestOnCell(_Faces[iFace].Cell, iPoint, nearest.Distance);
        place.Cell && place.Distance < nearest.Distance) {
      nearest = place;
      own = iFace;
    }
    return nearest.Distance;
  });
  if (own < 0 || nearest.Cell->GetDimension() == 0) return true;
  const auto number = _Numbers.find(nearest.Cell);
  if (nearest.Cell->GetDimension() == 1 && number != _Numbers.end() &&
      (_Borders[number->second].IsRidge || _Borders[number->second].Rounding >= 0))
    return true;
  const gp_XYZ point(iPoint.X, iPoint.Y, iPoint.Z);
  gp_XY place = StartFor(own, point);
  // Adding the way takes the move out again and leaves the height over the old face: with a way of
  // 2 a point 0.5 behind that measures -2.5, becomes -0.5 and is on the wrong side.
  return Measure(own, point, place).Value + _Faces[own].Way >= -_Slack;
}

// The two sides of a wall that meet leave nothing. Where it has no thickness to begin with, they go away from each other.
bool FreePlaces::MeetsOpposite(int iFace, const gp_XYZ& iPoint, const gp_XYZ& iNormal) const {
  gp_XY place = StartFor(iFace, iPoint);
  const Height height = Measure(iFace, iPoint, place);
  // The normals have to be within about 2.6 degrees of opposite, and the point mustn't be behind
  // the old place of the face.
  return height.Normal * iNormal < OppositeSheets && height.Value > -_Faces[iFace].Way - _Slack;
}

// Whether a face that stays, on which this one stands, lies between it and the point.
bool FreePlaces::IsBelowStill(int iFace, const gp_XYZ& iPoint, double iLeast) const {
  // Ridges lists steps as well, so IsRidge is asked again. A face that stays has a way of 0, and
  // its height is the plain distance in front of it. Touching counts with the -_Slack of
  // CoverOfFace but not with the _Slack of Ask.
  return std::ranges::any_of(_Faces[iFace].Ridges, [&](int iRidge) {
    const Border& border = _Borders[iRidge];
    if (!border.IsRidge) return false;
    const int other = border.Faces[border.Faces[0] == iFace ? 1 : 0];
    return _Faces[other].Way == 0 && FindFoot(border, iPoint, border.Reach, false).Cell && HeightOver(other, iPoint) >= iLeast;
  });
}

std::optional<int> FreePlaces::CoverOfFace(int iFace, const ZorBodyPlace& iNearest, const gp_XYZ& iPoint,
                                           const gp_XYZ& iNormal) const {
  const Face& face = _Faces[iFace];
  // Touching isn't covering, as the point may lie on the moved face itself. Only a face that comes
  // from the opposite side buries it even so.
  if (iNearest.Distance > face.Way - GetSlack(iFace)) {  // it just touches
    if (iNearest.Cell->GetDimension() < 2) return {};
    return MeetsOpposite(iFace, iPoint, iNormal) ? std::optional(iFace) : std::nullopt;
  }
  const auto number = _Numbers.find(iNearest.Cell);
  if (iNearest.Cell->GetDimension() == 2 && _HasStill && IsBelowStill(iFace, iPoint, -_Slack)) return {};
  if (iNearest.Cell->GetDimension() == 2 || number == _Numbers.end()) return iFace;
  if (iNearest.Cell->GetDimension() == 1) {
    const Border& border = _Borders[number->second];
    if (!border.IsRidge) return iFace;
    const double heights[2] = {HeightOver(border.Faces[0], iPoint), HeightOver(border.Faces[1], iPoint)};
    const int decides = heights[0] >= heights[1] ? 0 : 1;
    // Equal ways need no test, as a point nearer to the edge than the way is under both faces.
    // With ways 2 and 1 at a right angle a point 1 and 1.5 out is 1.8 from the edge, within 2, but
    // its heights are -1 and 0.5: it isn't covered here.
    if (heights[decides] >= -_Slack && _Faces[border.Faces[0]].Way != _Faces[border.Faces[1]].Way) return {};
    return border.Faces[decides];
  }
  const auto cover = CoverOfCorner(_Corners[number->second], iPoint);
  if (!cover) return iFace;
  return cover->Value >= -_Slack && _Faces[cover->Face].Way != face.Way ? std::nullopt : std::optional(cover->Face);
}

// Calls `iVisit(cover, number)` for each ridge, or corner behind them, over which faces run on there, until that answers true.
template <class Visit>
void FreePlaces::VisitCoversOfRidges(const gp_XYZ& iPoint, const Visit& iVisit) const {
  ZorMathBox here;
  here.AddInside(PointOf(iPoint));
  bool isDone = false;
  // A negative place is a box that only holds others, so the walk goes down into it. Once a
  // visitor has answered true each further box is refused.
  _Ridges.Visit([&](const ZorMathBox& iBox, int iPlace) {
    if (isDone || !iBox.IsIntersecting(here, 0)) return false;
    if (iPlace < 0) return true;
    const int number = _RidgeNumbers[iPlace], corner = number - static_cast<int>(_Borders.size());
    if (corner >= 0 && !IsOverCorner(_Corners[corner], iPoint)) return true;
    const std::optional<Cover> cover =
        corner < 0 ? CoverOfRidge(_Borders[number], iPoint) : CoverOfCorner(_Corners[corner], iPoint);
    isDone = cover && iVisit(*cover, number);
    return true;
  });
}

// Goes through all covers, since the visitor never answers true. A corner stands for all the
// ridges that meet there, so that a ridge can be in the list more than once.
std::vector<int> FreePlaces::FindCoveringRidges(const gp_XYZ& iPoint, double iDepth) const {
  std::vector<int> ridges;
  VisitCoversOfRidges(iPoint, [&](const Cover& iCover, int iNumber) {
    if (iCover.Value > -iDepth) return false;
    const int corner = iNumber - static_cast<int>(_Borders.size());
    if (corner < 0 && _Borders[iNumber].IsRidge) ridges.push_back(iNumber);
    if (corner >= 0)
      for (const Corner::Ray& ray : _Corners[corner].Rays)
        if (_Borders[ray.Border].IsRidge) ridges.push_back(ray.Border);
    return false;
  });
  return ridges;
}

std::vector<int> FreePlaces::FindRidgesNear(const gp_XYZ& iPoint) const {
  constexpr double justBeyond = 1.1;  // where an edge ends because faces run on no farther
  std::vector<int> ridges;
  const auto isNear = [&](const Border& iBorder) {
    const double reach = justBeyond * iBorder.Reach;
    return iBorder.Cell->GetBoundingBox().DistanceTo(PointOf(iPoint)) <= reach &&
           ZorFindNearestOnCell(iBorder.Cell, PointOf(iPoint), reach).Cell;
  };
  for (int number = 0; number < std::ssize(_Borders); number++)
    if (_Borders[number].IsRidge && isNear(_Borders[number])) ridges.push_back(number);
  for (const Corner& corner : _Corners)
    if ((iPoint - corner.Point).Modulus() <= justBeyond * corner.Reach)
      for (const Corner::Ray& ray : corner.Rays)
        if (_Borders[ray.Border].IsRidge) ridges.push_back(ray.Border);
  return ridges;
}

int FreePlaces::FindCover(const gp_XYZ& iPoint, const gp_XYZ& iNormal, const Nearest& iKnown) const {
  const ZorMathPoint point = PointOf(iPoint);
  int cover = -1;
  // The visitor answers how far to look on. That stays at the longest way, as a near face with a
  // short way may leave the point free while a farther one with a long way covers it; -1 ends the
  // search.
  _Boxes.VisitNear(point, _Longest + _Slack, [&](int iFace, double iDistance) {
    const Face& face = _Faces[iFace];
    if (iDistance > face.Way + _Slack) return _Longest + _Slack;
    const double reach = face.Way + _Slack;
    const ZorBodyPlace nearest = iFace == iKnown.Face ? iKnown.Place : ZorFindNearestOnCell(face.Cell, point, reach);
    constexpr double folded = 0.95;  // of the way, to a face's own other places
    // A point on a moved curved face is about one way from the old one, so only a place clearly
    // nearer shows that the face has folded over itself: with a way of 2, one nearer than 1.9.
    if (iFace == iKnown.Face && !face.Still.IsElementary() && nearest.Distance > folded * face.Way) return _Longest + _Slack;
    const std::optional<int> found =
        nearest.Cell && nearest.Distance <= reach ? CoverOfFace(iFace, nearest, iPoint, iNormal) : std::nullopt;
    if (!found) return _Longest + _Slack;
    cover = *found;
    return -1.;
  });
  if (cover >= 0) return cover;
  // Asked only where no face covers the point. Deeper than the slack it is covered; at the surface
  // only a face from the opposite side covers it.
  VisitCoversOfRidges(iPoint, [&](const Cover& iCover, int) {
    if (iCover.Value < -_Slack || (iCover.Value < _Slack && MeetsOpposite(iCover.Face, iPoint, iNormal))) cover = iCover.Face;
    return cover >= 0;
  });
  return cover;
}

FreePlaces::Answer FreePlaces::Ask(int iSheet, const gp_XYZ& iPoint, const gp_XYZ& iNormal) const {
  Nearest nearest;
  const Answer owner = FindOwner(iSheet, iPoint, nearest);
  // Where some face stays, a moved one may come out behind it or behind another wall. The owner
  // itself is then named as the face that decides, and FindCover isn't asked.
  if (!owner.IsFree || (_HasStill && (!IsOnRightSide(PointOf(iPoint)) || IsBelowStill(owner.Face, iPoint, _Slack))))
    return {false, owner.Face};
  const int cover = FindCover(iPoint, iNormal, nearest);
  return cover < 0 ? owner : Answer{false, cover};
}

/*
 * Turns the corners and followed paths of the new skin into vertices, edges and faces and has a
 * shape made of them. Paths are chained into closed outlines on their sheets, their spots are
 * trimmed and fitted with curves, and the sign of an outline's area tells a border from a hole.
 * The steps refer to each other by position: a path and its edge share a number, as do a node and
 * its vertex, so nothing may be removed from _Paths once edges are being made. When a step fails,
 * Build returns a result without a shape.
 */
#include <Geom_BSplineCurve.hxx>
#include <Geom_Line.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <algorithm>
#include <cmath>

#include "engine/CubicThrough.h"
#include "offset/SkinTracer.h"

namespace {

// The first is how far spots may lie from the chord of an edge that still counts as straight. The
// second is also the distance below which a spot counts as lying on its corner.
constexpr double StraightLine = 1e-6, ShortestEdge = 1e-7;  // mm

constexpr double DotRadius = 10;  // in what is taken aside from edges

}  // namespace

// A place of the sheet, in whatever turn.
bool SkinTracer::IsWithin(int iSheet, const Loop& iLoop, const gp_XY& iPlace) const {
  // The outline was unrolled across seams, so the place is first brought into the turn nearest to
  // the middle of the outline's box; otherwise the same place one turn away would seem to lie
  // outside.
  const gp_XY place = _Skin.Faces[iSheet].Sheet.NextTo(iPlace, (iLoop.Low + iLoop.High) / 2);
  if (place.X() < iLoop.Low.X() || place.Y() < iLoop.Low.Y() || place.X() > iLoop.High.X() || place.Y() > iLoop.High.Y())
    return false;
  bool isInside = false;
  // Even-odd rule: a ray towards greater X crosses the outline an odd number of times from inside.
  for (std::size_t i = 0, j = iLoop.Outline.size() - 1; i < iLoop.Outline.size(); j = i++) {
    const gp_XY &a = iLoop.Outline[i], &b = iLoop.Outline[j];
    // The test on Y takes in one end of a segment and not the other, so a ray through a corner
    // isn't counted twice, and a level segment is passed over before it could divide by zero. For
    // place (1, 1), a = (3, 0) and b = (3, 2), the crossing is at X = 3, beyond 1, and flips the
    // answer.
    if ((a.Y() > place.Y()) != (b.Y() > place.Y()) && place.X() < (b.X() - a.X()) * (place.Y() - a.Y()) / (b.Y() - a.Y()) + a.X())
      isInside = !isInside;
  }
  return isInside;
}

// An edge as one of its sheets passes it, with the sheet on the left.
struct SkinTracer::Use {
  int Path;
  bool IsForward;
  int From, To;
  // Both point the way of travel, so Arriving has to be turned round to look back from the corner
  // To.
  gp_XYZ Leaving, Arriving;
  bool IsUsed = false;
};

// Enters a path with spots twice, once for each of its two sheets. IsUsed starts as false, and
// FindLoop sets it as outlines take the uses up.
std::map<int, std::vector<SkinTracer::Use>> SkinTracer::FindUses() const {
  std::map<int, std::vector<Use>> uses;
  for (int number = 0; number < std::ssize(_Paths); number++) {
    const Path& path = _Paths[number];
    for (const int side : {0, 1}) {
      if (path.Spots.empty()) continue;
      const int sheet = path.Way.Sheets[side];
      const bool isForward = path.Sides[side] * _Skin.Faces[sheet].Sheet.Side > 0;
      const gp_XYZ first = path.Spots.front().Along, last = path.Spots.back().Along;
      // Against the path's own direction the ends change places and the directions change sign:
      // Nodes[1] becomes From, and the last spot's direction, reversed, is the one that leaves it.
      uses[sheet].push_back({number, isForward, path.Nodes[!isForward], path.Nodes[isForward], isForward ? first : last * -1,
                             isForward ? last : first * -1});
    }
  }
  return uses;
}

// Where several edges leave a corner the next one on the left hand goes on.
std::optional<SkinTracer::Loop> SkinTracer::FindLoop(int iSheet, std::vector<Use>& ioUses, Use& ioFirst) {
  const MovedSheet& surface = _Skin.Faces[iSheet].Sheet;
  Loop loop;
  // Ends on coming back to ioFirst, the one used edge that may be chosen again; without that
  // exception no outline could close.
  for (Use* use = &ioFirst; !use->IsUsed;) {
    use->IsUsed = true;
    loop.Uses.emplace_back(use->Path, use->IsForward);
    const Path& path = _Paths[use->Path];
    const int side = path.Way.Sheets[0] == iSheet ? 0 : 1;
    // The last spot is left out because the next edge begins at the same corner.
    for (std::size_t i = 0; i + 1 < path.Spots.size(); i++) {
      const gp_XY place = path.Spots[use->IsForward ? i : path.Spots.size() - 1 - i].Places[side];
      // Each place is taken in the turn nearest to the one before, so that the outline doesn't
      // jump at a seam of a periodic surface.
      loop.Outline.push_back(loop.Outline.empty() ? place : surface.NextTo(place, loop.Outline.back()));
    }
    const int corner = use->To;
    gp_XY at = _Free.StartFor(iSheet, _Nodes[corner].Point);
    const gp_XYZ normal = _Free.Measure(iSheet, _Nodes[corner].Point, at).Normal * surface.Side, back = use->Arriving * -1;
    Use* next = nullptr;
    double least = 3 * M_PI;
    for (Use& other : ioUses) {
      if (other.From != corner || (other.IsUsed && &other != &ioFirst)) continue;
      // The angle from the leaving edge to the way back, counter-clockwise about the outward
      // normal; the least one is the sharpest turn to the left. Travelling along +X with the
      // normal +Z, an edge to the left gives pi/2, straight on gives pi, and one to the right
      // gives -pi/2, which becomes 3 pi/2 below.
      double angle = std::atan2((other.Leaving ^ back) * normal, other.Leaving * back);
      // An edge that runs straight back gets a full turn rather than zero, so it is taken when
      // nothing else leaves the corner.
      if (angle < 1e-6) angle += 2 * M_PI;
      if (angle >= least) continue;
      least = angle;
      next = &other;
    }
    // The outline is open here. The ridges near the corner are kept in _Hiding, in place of what
    // was there.
    if (!next) {
      const std::vector<int> ridges = _Free.FindRidgesNear(_Nodes[corner].Point);
      _Hiding = {ridges.begin(), ridges.end()};
      return {};
    }
    use = next;
  }
  // Signed area by the shoelace formula, positive when counter-clockwise: the square (0, 0), (1,
  // 0), (1, 1), (0, 1) gives (0 + 0 + 1 + 1) / 2 = 1. MakeFaces takes positive ones as outer
  // borders.
  for (std::size_t i = 0, j = loop.Outline.size() - 1; i < loop.Outline.size(); j = i++)
    loop.Area += (loop.Outline[j] ^ loop.Outline[i]) / 2;
  // Paths of a single spot add no places, so a loop may have uses but no outline; its box then
  // stays unset.
  if (loop.Outline.empty()) return loop;
  loop.Low = loop.High = loop.Outline.front();
  for (const gp_XY& place : loop.Outline) {
    loop.Low.SetCoord(std::min(loop.Low.X(), place.X()), std::min(loop.Low.Y(), place.Y()));
    loop.High.SetCoord(std::max(loop.High.X(), place.X()), std::max(loop.High.Y(), place.Y()));
  }
  return loop;
}

// Where sheets all but touch, two of them may seem to cross beside the edges that part them: an edge without which both of its
// corners are right.
void SkinTracer::DropSeeming() {
  const auto isClosedWithout = [&](int iNode, int iPath) {
    // A trial copy with the exits alone, so the node itself stays as it is until the path is known
    // to go.
    Node other{{}, {}, _Nodes[iNode].Exits};
    std::erase_if(other.Exits, [&](const Exit& iExit) { return iExit.Path == iPath; });
    return AreSheetsClosed(other);
  };
  for (int number = 0; number < std::ssize(_Paths); number++) {
    Path& path = _Paths[number];
    // Both corners must be wrong now and right without this path; if one of them is right already,
    // the path stays.
    if (path.Spots.empty() || !std::ranges::all_of(path.Nodes, [&](int iNode) {
          return !AreSheetsClosed(_Nodes[iNode]) && isClosedWithout(iNode, number);
        }))
      continue;
    // The exits go at once, so paths that come later in the list are judged by the corrected
    // corners.
    for (const int node : path.Nodes) std::erase_if(_Nodes[node].Exits, [&](const Exit& iExit) { return iExit.Path == number; });
    // The path keeps its position, since others are named by theirs; FindUses passes over one
    // without spots.
    path.Spots.clear();
  }
}

// None when some outline is open.
std::optional<SkinTracer::Outlines> SkinTracer::FindOutlines() {
  // Must come before FindUses, which would otherwise still take up the seeming edges.
  DropSeeming();
  Outlines outlines;
  for (auto& [sheet, uses] : FindUses())
    for (Use& use : uses) {
      // Already part of an outline that was begun from another use.
      if (use.IsUsed) continue;
      const std::optional<Loop> loop = FindLoop(sheet, uses, use);
      if (!loop) return {};
      outlines[sheet].push_back(*loop);
    }
  return outlines;
}

MovedVertex SkinTracer::MakeVertex(const Node& iNode) const {
  MovedVertex vertex;
  // A corner taken over from the known skin keeps its point and its measured errors, which aren't
  // worked out anew.
  if (iNode.Known >= 0) {
    const MovedVertex& known = _Known->Vertices[iNode.Known];
    vertex.Old = known.Old;
    vertex.Now = known.Now;
    vertex.Miss = known.Miss;
    vertex.Gap = known.Gap;
    vertex.IsStale = false;
    vertex.IsDead = true;
    return vertex;
  }
  vertex.Old = vertex.Now = iNode.Point;
  vertex.IsStale = false;
  vertex.IsDead = true;  // until an edge ends there
  // Miss becomes the greatest distance from the point to its sheets: values of 0.002 and -0.005
  // give 0.005.
  for (const int sheet : iNode.Sheets) {
    gp_XY place = _Free.StartFor(sheet, iNode.Point);
    vertex.Miss = std::max(vertex.Miss, std::abs(_Free.Measure(sheet, iNode.Point, place).Value));
  }
  return vertex;
}

// A smooth edge runs another way than before it moved, by how much the normals of its faces turn along it.
gp_XYZ SkinTracer::FindMovedWay(int iSmooth, const Spot& iSpot) const {
  constexpr double beside = 1e-4;  // in the length of the old edge
  const MovedEdge& edge = _Skin.Edges[iSmooth];
  const MovedSheet& sheet = _Skin.Faces[edge.Sides[0].Face].Sheet;
  // Param must still be that of the old edge here; EndAtCorners later replaces it by a length.
  const double step = beside * (edge.Last - edge.First);
  const auto movedAt = [&](double iParam) {
    gp_XY place = iSpot.Places[0];
    const MovedSheet::Foot foot = sheet.FindFoot(_Skin.OnGuide(edge, iParam).Point, place);
    return foot.Point + foot.Normal * sheet.Move;
  };
  // A central difference between the moved points a little before and after the spot.
  const gp_XYZ way = movedAt(iSpot.Param + step) - movedAt(iSpot.Param - step);
  // Where the two points nearly coincide their difference has no reliable direction, so the spot's
  // own is kept. Otherwise the sign is chosen to agree with it, since the old edge may run the
  // other way.
  return way.Modulus() < ShortestEdge * beside ? iSpot.Along : way.Normalized() * std::copysign(1, way * iSpot.Along);
}

// Its spots begin and end at its corners, and none are too near to each other.
void SkinTracer::EndAtCorners(Path& ioPath) const {
  for (const int end : {0, 1}) {
    Spot tip = end == 0 ? ioPath.Spots.front() : ioPath.Spots.back();
    const gp_XYZ corner = _Nodes[ioPath.Nodes[end]].Point, along = tip.Along;
    if ((tip.Point - corner).Modulus() < ShortestEdge) continue;
    // Settle starts from the corner to find the places and direction there. It may shift the
    // point, which is therefore put back afterwards so that the edge ends exactly at its vertex.
    tip.Point = corner;
    Settle(ioPath.Way, tip, corner, along);
    tip.Point = corner;
    // A direction more than 60 degrees off the neighbouring spot's is not believed, as it would
    // bend the end of the curve.
    if (tip.Along * along < 0.5) tip.Along = along;
    ioPath.Spots.insert(end == 0 ? ioPath.Spots.begin() : ioPath.Spots.end(), tip);
  }
  // Progress is measured along the spot's direction, so a spot that falls back is dropped like one
  // that is too near.
  const auto isBefore = [&](const Spot& iSpot, const Spot& iNext) { return (iNext.Point - iSpot.Point) * iSpot.Along > _Beside; };
  std::vector<Spot> spots{ioPath.Spots.front()};
  for (std::size_t i = 1; i + 1 < ioPath.Spots.size(); i++)
    if (isBefore(spots.back(), ioPath.Spots[i])) spots.push_back(ioPath.Spots[i]);
  // Now from the far end: spots too near to the last one go, but the first stays. With _Beside at
  // 0.01, spots at 0, 0.005, 0.5, 0.995 and 1 leave 0, 0.5 and 1.
  const Spot& last = ioPath.Spots.back();
  while (spots.size() > 1 && !isBefore(spots.back(), last)) spots.pop_back();
  spots.push_back(last);
  // Before the parameters are overwritten below, because FindMovedWay reads the old ones.
  if (ioPath.Way.Smooth >= 0)
    for (Spot& spot : spots) spot.Along = FindMovedWay(ioPath.Way.Smooth, spot);
  ioPath.Spots = spots;
  double length = 0;
  // Parameters become summed chord lengths: gaps of 3 and 4 give 0, 3 and 7.
  for (std::size_t i = 0; i < spots.size(); i++)
    ioPath.Spots[i].Param = length += i == 0 ? 0 : (spots[i].Point - spots[i - 1].Point).Modulus();
}

std::vector<TopoDS_Shape> SkinTracer::FindOriginsOfEdge(const Course& iWay) const {
  if (iWay.Smooth >= 0) {
    std::vector<TopoDS_Shape> edges;
    for (std::size_t edge = 0; edge < _Lines.size(); edge++)
      if (_Lines[edge] == iWay.Smooth) edges.insert(edges.end(), _Skin.Edges[edge].Old.begin(), _Skin.Edges[edge].Old.end());
    return edges;
  }
  // The first old sharp edge whose two faces lie on these two sheets. Without one the edge is new
  // and comes from the old faces of both sheets.
  for (const MovedEdge& old : _Skin.Edges)
    if (!old.IsDead && !old.IsPole && !old.IsFree() && !old.IsSmooth && std::ranges::all_of(iWay.Sheets, [&](int iSheet) {
          return _Free.SheetOf(old.Sides[0].Face) == iSheet || _Free.SheetOf(old.Sides[1].Face) == iSheet;
        }))
      return old.Old;
  std::vector<TopoDS_Shape> faces;
  for (const int sheet : iWay.Sheets)
    if (!_Skin.Faces[sheet].Old.IsNull()) faces.push_back(_Skin.Faces[sheet].Old);
  return faces;
}

// Its faces come later.
MovedEdge SkinTracer::TakeKnown(const Path& iPath) const {
  MovedEdge edge = _Known->Edges[iPath.Known];
  for (const int end : {0, 1}) {
    edge.Ends[end] = iPath.Nodes[end];
    // The corner may have a new point, so its parameter is sought again, starting from the old
    // one.
    edge.Places[end] = _Known->FindOnGuide(edge, _Nodes[iPath.Nodes[end]].Point, edge.Places[end]);
    edge.Sides[end].Face = -1;
  }
  return edge;
}

// None when it is too short. Its parameters are those of the spots.
std::optional<MovedEdge> SkinTracer::MakeEdge(const Path& iPath) const {
  if (iPath.Known >= 0) return TakeKnown(iPath);
  MovedEdge edge;
  std::ranges::copy(iPath.Nodes, edge.Ends);
  edge.First = edge.Places[0] = 0;
  edge.Last = edge.Places[1] = iPath.Spots.back().Param;
  // Build gives up altogether on such an edge.
  if (edge.Last < ShortestEdge) return {};
  edge.IsSmooth = iPath.Way.Smooth >= 0;
  edge.IsGuided = true;
  edge.Old = FindOriginsOfEdge(iPath.Way);
  const gp_XYZ start = iPath.Spots.front().Point, chord = iPath.Spots.back().Point - start;
  // The length of the chord is tested first: an edge that comes back to its corner has none, and
  // normalizing it would fail.
  edge.IsElementary = chord.Modulus() > ShortestEdge && std::ranges::all_of(iPath.Spots, [&](const Spot& iSpot) {
                        return ((iSpot.Point - start) ^ chord.Normalized()).Modulus() < StraightLine;
                      });
  if (edge.IsElementary)
    edge.Curve = new Geom_Line(gp_Pnt(start), gp_Dir(chord));
  else
    edge.Curve = MakeCubic<Geom_BSplineCurve, TColgp_Array1OfPnt>(
        iPath.Spots, [](const Spot& iSpot) { return iSpot.Point; }, [](const Spot& iSpot) { return iSpot.Along; });
  return edge;
}

// The side of an edge on that sheet, without its face.
MovedSide& SkinTracer::LayOnSheet(int iSheet, int iPath) {
  const Path& path = _Paths[iPath];
  if (path.Known >= 0) {
    // The sides of the new edge have lost their faces in TakeKnown, so the right one is told by
    // the faces in the known skin.
    const MovedSide(&known)[2] = _Known->Edges[path.Known].Sides;
    return _Edges[iPath].Sides[_Free.SheetOf(known[0].Face) == iSheet ? 0 : 1];
  }
  const MovedSheet& surface = _Skin.Faces[iSheet].Sheet;
  const int own = path.Way.Sheets[0] == iSheet ? 0 : 1;
  std::vector<gp_XY> places;
  std::vector<double> params;
  for (const Spot& spot : path.Spots) {
    places.push_back(places.empty() ? spot.Places[own] : surface.NextTo(spot.Places[own], places.back()));
    params.push_back(spot.Param);
  }
  // The first side still without a face. AddLoop sets the face right after this call, so the
  // path's second use gets the other side.
  MovedSide& side = _Edges[iPath].Sides[_Edges[iPath].Sides[0].Face < 0 ? 0 : 1];
  // Runs over the same parameters as the curve of the edge, so one parameter means the same spot
  // on both.
  side = {-1, ThroughPlaces(places, params), 0, params.back()};
  return side;
}

void SkinTracer::AddLoop(int iSheet, const Loop& iLoop, int iFace) {
  std::vector<MovedUse>& uses = _Faces[iFace].Loops.emplace_back();
  for (const auto& [number, isForward] : iLoop.Uses) {
    uses.push_back({number, isForward});
    MovedSide& side = LayOnSheet(iSheet, number);
    side.Face = iFace;
    for (const int end : {0, 1}) _Vertices[_Edges[number].Ends[end]].Places.emplace(iFace, side.At(end));
  }
}

// One for each outer outline of a sheet, with the holes that lie in it.
bool SkinTracer::MakeFaces(const Outlines& iOutlines) {
  // Outer borders come first, as a hole can be given to a face only once that exists.
  for (const auto& [sheet, loops] : iOutlines) {
    std::vector<std::pair<const Loop*, int>> outer;
    for (const Loop& loop : loops) {
      if (loop.Area <= 0) continue;
      outer.emplace_back(&loop, static_cast<int>(_Faces.size()));
      MovedFace& face = _Faces.emplace_back(_Skin.Faces[sheet]);
      // The copy brings along the old borders, which the new outlines replace.
      face.Loops.clear();
      face.IsDead = face.IsVanishing = false;
      _SheetsOfFaces.push_back(sheet);
      AddLoop(sheet, loop, outer.back().second);
    }
    for (const Loop& loop : loops) {
      if (loop.Area > 0 || loop.Outline.empty()) continue;
      const std::pair<const Loop*, int>* host = nullptr;
      // Of several borders around a hole the smallest is its own: within areas of 100 and 9, it
      // belongs to the island of 9.
      for (const auto& one : outer)
        if (IsWithin(sheet, *one.first, loop.Outline.front()) && (!host || one.first->Area < host->first->Area)) host = &one;
      if (!host) return false;
      AddLoop(sheet, loop, host->second);
    }
  }
  // A loop without an outline is of no face.
  return std::ranges::all_of(_Edges, [](const MovedEdge& iEdge) { return iEdge.Sides[1].Face >= 0; });
}

// A face comes from all those that lie along its border; a rounding, from its edge.
std::vector<std::vector<TopoDS_Shape>> SkinTracer::FindOriginsOfFaces() const {
  std::vector<std::vector<TopoDS_Shape>> origins(_Faces.size());
  for (std::size_t number = 0; number < _Paths.size(); number++) {
    const Path& path = _Paths[number];
    const Spot& spot = path.Spots[path.Spots.size() / 2];
    for (const MovedSide& side : _Edges[number].Sides) {
      const int own = path.Way.Sheets[0] == _SheetsOfFaces[side.Face] ? 0 : 1;
      // A step from the middle of the edge into the face, where it is asked which old face lies
      // there.
      const gp_XYZ inside = spot.Point + Across(spot, own) * (path.Sides[own] * FindAside(path.Way, spot));
      const FreePlaces::Answer face = Find(path.Way.Sheets[own], inside);
      if (face.IsFree && !_Skin.Faces[face.Face].Old.IsNull()) origins[side.Face].push_back(_Skin.Faces[face.Face].Old);
    }
  }
  // No edge led to an old face. A rounding then comes from its old edge or vertex, another face
  // from that of its sheet.
  for (std::size_t face = 0; face < origins.size(); face++) {
    if (!origins[face].empty()) continue;
    const int sheet = _SheetsOfFaces[face];
    const auto isOwn = [&](const std::pair<const int, int>& iRounding) { return iRounding.second == sheet; };
    if (const auto edge = std::ranges::find_if(_Roundings.OfEdges, isOwn); edge != _Roundings.OfEdges.end())
      origins[face] = {_Skin.Edges[edge->first].Old.front()};
    else if (const auto vertex = std::ranges::find_if(_Roundings.OfVertices, isOwn); vertex != _Roundings.OfVertices.end())
      origins[face] = {_Skin.Vertices[vertex->first].Origins.front()};
    else
      origins[face] = {_Skin.Faces[sheet].Old};
  }
  return origins;
}

// Whether it only leaves a corner to come back at once.
bool SkinTracer::IsDot(const Path& iPath) const {
  const gp_XYZ corner = _Nodes[iPath.Nodes[0]].Point;
  return iPath.Nodes[0] == iPath.Nodes[1] && std::ranges::all_of(iPath.Spots, [&](const Spot& iSpot) {
           return (iSpot.Point - corner).Modulus() < DotRadius * _Beside;
         });
}

MovedFacesResult SkinTracer::Build() {
  MovedFacesResult result;
  // Before the outlines, as they keep the positions of paths.
  std::erase_if(_Paths, [&](const Path& iPath) { return iPath.Spots.empty() || IsDot(iPath); });
  const std::optional<Outlines> outlines = FindOutlines();
  if (!outlines) return result;
  // Dead nodes get a vertex too, so that numbers agree; those at which an edge ends are revived
  // below.
  for (const Node& node : _Nodes) _Vertices.push_back(MakeVertex(node));
  for (Path& path : _Paths) {
    EndAtCorners(path);
    const std::optional<MovedEdge> edge = MakeEdge(path);
    if (!edge) return result;
    for (const int end : edge->Ends) _Vertices[end].IsDead = false;
    _Edges.push_back(*edge);
  }
  if (!MakeFaces(*outlines)) return result;
  // Before Run, since this reads the old faces of _Skin, while the loops after Run read it by the
  // new numbers.
  const std::vector<std::vector<TopoDS_Shape>> origins = FindOriginsOfFaces();
  result.Shape = _Skin.Run(_Faces, _Edges, _Vertices);
  result.Reason = _Skin.Reason;
  if (result.Shape.IsNull()) return result;
  for (std::size_t face = 0; face < origins.size(); face++)
    for (const TopoDS_Shape& origin : origins[face]) AddImage(origin, _Skin.Faces[face].New, result);
  for (const MovedEdge& edge : _Skin.Edges)
    for (const TopoDS_Shape& old : edge.Old) AddImage(old, edge.New, result);
  // A new vertex is also entered as an image of the old faces that meet there.
  for (int vertex = 0; vertex < std::ssize(_Nodes); vertex++)
    for (const int face : _Skin.FacesAt(vertex)) AddImage(_Skin.Faces[face].Old, _Skin.Vertices[vertex].New, result);
  return result;
}

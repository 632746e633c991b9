/*
 * Rounds edges of a moved solid where faces, not all of them flat, meet too far from the ridge
 * they came from. MovedRidges finds these mitres by tracing the two faces at a moved edge back to
 * the old solid, and Round tries to fillet them, giving up those that fail until the rest works.
 * Only then are the images and the shape in the result replaced; without a rounding,
 * RoundFarMitres returns false and leaves them as they were.
 */
#include "offset/FarMitres.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"
#include "round/FaceNet.h"
#include "round/SolidRounder.h"
#include "search/ZorBodySearch.h"
#include "topology/ZorBodyTable.h"

namespace {

// Flat faces moved by a way w meet at w / sin(half the wedge) from the old edge: 2w for 60
// degrees, about 1.41w for 90.
constexpr double Farthest = 2;    // in ways: where flat faces meet over a wedge of 60 degrees
constexpr double InValley = 1.1;  // in ways: there moved edges are no farther from the solid than faces

bool IsFlat(const TopoDS_Shape& iFace) { return BRepAdaptor_Surface(TopoDS::Face(iFace), false).GetType() == GeomAbs_Plane; }

struct Mitre {
  TopoDS_Shape Ridge, Edge;  // before and after the move
  double Way;
};

// None where faces move unequally, or all are flat.
std::optional<double> FindCommonMove(const ZorBodyTable& iTable, int iEdge, const FaceMoves& iMoves) {
  const auto uses = iTable.FacesOf(iEdge);
  if (uses.size() != 2) return {};
  bool areFlat = true;
  double ways[2];
  for (const int side : {0, 1}) {
    const TopoDS_Face& face = TopoDS::Face(ShapeOf(iTable.Faces()[uses[side].Face]));
    areFlat = areFlat && IsFlat(face);
    ways[side] = iMoves.Offset(face);
  }
  // The moves are compared exactly and with their signs: 3 and 3 give 3, while 3 and 2, or 3 and
  // -3, give none. One curved face of the two is enough.
  return areFlat || ways[0] != ways[1] || ways[0] == 0 ? std::nullopt : std::optional(ways[0]);
}

class MovedRidges {
 public:
  // Keeps references to the moves and to the moved shape, so both have to outlive this object.
  MovedRidges(const ZorBody* iSolid, const FaceMoves& iMoves, const MovedFacesResult& iMoved)
      : _Solid(iSolid), _Table(iSolid->GetTable()), _Moves(iMoves), _Shape(iMoved.Shape) {
    for (int edge = 0; edge < std::ssize(_Table.Edges()); edge++)
      if (FindCommonMove(_Table, edge, iMoves)) {
        const auto uses = _Table.FacesOf(edge);
        // The smaller number comes first, so faces 5 and 2 are found under the same key as 2 and
        // 5. Two faces may share several edges, hence a list.
        _Between[std::minmax({uses[0].Face, uses[1].Face})].push_back(edge);
      }
    TopExp::MapShapes(_Shape, TopAbs_FACE, _Faces);
    // An image that isn't in the moved shape falls under number 0, which FindRidges doesn't ask
    // for, as its faces come from that shape. Without candidate edges there is nothing to trace.
    for (int face = 0; face < std::ssize(_Table.Faces()) && !_Between.empty(); face++)
      if (const TopTools_ListOfShape* const images = iMoved.Images.Seek(ShapeOf(_Table.Faces()[face])))
        for (const TopoDS_Shape& image : *images) _Origins[_Faces.FindIndex(image)].push_back(face);
  }

  std::vector<Mitre> FindFarMitres() {
    std::vector<Mitre> mitres;
    if (_Between.empty()) return mitres;
    TopTools_IndexedDataMapOfShapeListOfShape edges;
    TopExp::MapShapesAndAncestors(_Shape, TopAbs_EDGE, TopAbs_FACE, edges);
    for (int number = 1; number <= edges.Extent(); number++) {
      const TopoDS_Edge& edge = TopoDS::Edge(edges.FindKey(number));
      // A mitre lies between exactly two faces, and a degenerated edge has no curve in space to
      // measure from.
      if (edges(number).Extent() != 2 || BRep_Tool::Degenerated(edge)) continue;
      const std::vector<int> ridges = FindRidges(edges(number).First(), edges(number).Last());
      if (ridges.empty()) continue;
      const BRepAdaptor_Curve curve(edge);
      const ZorMathPoint middle = FromEngine(curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2));
      const auto distanceTo = [&](int iRidge) { return ZorFindNearestOnCell(_Table.Edges()[iRidge], middle).Distance; };
      // Two faces may have met along several ridges; the one nearest to the middle of the moved
      // edge is taken as its origin.
      const int ridge = *std::ranges::min_element(ridges, {}, distanceTo);
      // There is a value here, as _Between holds only edges for which FindCommonMove gave one.
      const double move = *FindCommonMove(_Table, ridge, _Moves), way = std::abs(move);
      // With a way of 3, the middle has to be more than 6 from its ridge, and no part of the old
      // solid may be found within 3.3 of it. The last test wants the edge to bend the way the move
      // went.
      if (distanceTo(ridge) > Farthest * way && !ZorFindNearestOnBody(_Solid, middle, InValley * way).Cell &&
          PointsAlong(edge, move))
        mitres.push_back({ShapeOf(_Table.Edges()[ridge]), edge, way});
    }
    return mitres;
  }

 private:
  // Not so where faces have passed each other.
  bool PointsAlong(const TopoDS_Edge& iEdge, double iMove) const {
    const std::shared_ptr<const FaceNet> net = FaceNet::Share(_Shape, std::abs(iMove));
    // A move above 0 needs kind 1, one below 0 needs kind -1; an edge of another kind isn't
    // rounded.
    return net->KindOf(net->FindEdge(iEdge)) == (iMove > 0 ? 1 : -1);
  }

  // From which an edge between two moved faces may have come.
  std::vector<int> FindRidges(const TopoDS_Shape& iFirst, const TopoDS_Shape& iSecond) {
    std::vector<int> ridges;
    // Looking up a face without a known origin adds an empty list, which yields no ridges; this is
    // why the method isn't const.
    for (const int first : _Origins[_Faces.FindIndex(iFirst)])
      for (const int second : _Origins[_Faces.FindIndex(iSecond)])
        if (const auto between = _Between.find(std::minmax({first, second})); between != _Between.end())
          ridges.insert(ridges.end(), between->second.begin(), between->second.end());
    return ridges;
  }

  const ZorBody* _Solid;
  const ZorBodyTable& _Table;
  const FaceMoves& _Moves;
  const TopoDS_Shape& _Shape;
  std::map<std::pair<int, int>, std::vector<int>> _Between;  // the edges of two faces
  TopTools_IndexedMapOfShape _Faces;                         // that have moved
  std::map<int, std::vector<int>> _Origins;                  // of these
};

// What stands for the cells of the moved solid now.
void FollowImages(const RoundedSolid& iRounded, MovedFacesResult& ioMoved) {
  TopTools_IndexedMapOfShape cells;
  TopExp::MapShapes(iRounded.Shape, cells);
  TopTools_DataMapOfShapeListOfShape changed, images;
  for (const RoundedSolid::Link& link : iRounded.Links)
    if (!link.IsNew)
      (changed.IsBound(link.Origin) ? changed.ChangeSeek(link.Origin) : changed.Bound(link.Origin, {}))->Append(link.Image);
  // An image with links gives way to all that they lead to; one without stays if the rounded shape
  // still has it and is dropped otherwise. A cell that loses every image keeps an empty list. The
  // new map is built aside because the old one is being walked.
  for (TopTools_DataMapIteratorOfDataMapOfShapeListOfShape old(ioMoved.Images); old.More(); old.Next()) {
    TopTools_ListOfShape pieces;
    for (const TopoDS_Shape& image : old.Value())
      if (const TopTools_ListOfShape* const now = changed.Seek(image))
        for (const TopoDS_Shape& piece : *now) pieces.Append(piece);
      else if (cells.Contains(image))
        pieces.Append(image);
    images.Bind(old.Key(), pieces);
  }
  ioMoved.Images = images;
}

// With all that hang together with them.
void LeaveOut(const std::vector<TopoDS_Edge>& iEdges, std::vector<Mitre>& ioMitres) {
  TopTools_IndexedMapOfShape corners;
  for (const TopoDS_Edge& edge : iEdges) TopExp::MapShapes(edge, TopAbs_VERTEX, corners);
  const auto isOut = [&](const Mitre& iMitre) {
    return corners.Contains(TopExp::FirstVertex(TopoDS::Edge(iMitre.Edge))) ||
           corners.Contains(TopExp::LastVertex(TopoDS::Edge(iMitre.Edge)));
  };
  // The corners grow with each mitre taken out, so the search starts again from the front. If A-B
  // can't be rounded, it goes, then B-C by way of B, then C-D by way of C.
  for (auto out = std::ranges::find_if(ioMitres, isOut); out != ioMitres.end(); out = std::ranges::find_if(ioMitres, isOut)) {
    TopExp::MapShapes(out->Edge, TopAbs_VERTEX, corners);
    ioMitres.erase(out);
  }
}

// The fillet of a moved ridge, with the way as its radius, is what a ball leaves that rolls round the old one. It may not end
// halfway, where a flat face would close it.
std::optional<RoundedSolid> Round(const TopoDS_Shape& iMoved, std::vector<Mitre>& ioMitres) {
  // Each round either succeeds, takes out at least one mitre or stops, so the loop ends. On
  // success ioMitres holds just those that were rounded, which RoundFarMitres needs to match them
  // with the strips.
  while (!ioMitres.empty()) {
    std::vector<EdgeToRound> edges;
    for (const Mitre& mitre : ioMitres) edges.push_back({TopoDS::Edge(mitre.Edge), mitre.Way});
    const RoundedSolid rounded = RoundEdges(iMoved, edges);
    std::vector<TopoDS_Edge> left = rounded.Left;
    // A flat face in a strip is taken as the sign of a fillet closed halfway, so the edges of that
    // strip count as failed too.
    for (const RoundedSolid::Strip& strip : rounded.Strips)
      if (std::ranges::any_of(strip.Faces, IsFlat))
        for (const TopoDS_Shape& edge : strip.Edges) left.push_back(TopoDS::Edge(edge));
    // Only a rounding that left nothing out is checked as a whole. If that has free edges or isn't
    // valid, there is no further try with fewer edges.
    if (left.empty())
      return HasFreeEdges(rounded.Shape) || !BRepCheck_Analyzer(rounded.Shape).IsValid() ? std::nullopt : std::optional(rounded);
    const std::size_t before = ioMitres.size();
    LeaveOut(left, ioMitres);
    if (ioMitres.size() == before) break;
  }
  return {};
}

}  // namespace

bool RoundFarMitres(const ZorBody* iSolid, const FaceMoves& iMoves, MovedFacesResult& ioMoved) {
  if (ioMoved.Shape.IsNull()) return false;
  std::vector<Mitre> mitres = MovedRidges(iSolid, iMoves, ioMoved).FindFarMitres();
  if (mitres.empty() || !BRepCheck_Analyzer(ioMoved.Shape).IsValid()) return false;
  try {
    const std::optional<RoundedSolid> rounded = Round(ioMoved.Shape, mitres);
    if (!rounded) return false;
    FollowImages(*rounded, ioMoved);
    // The old ridge gets the faces of its fillet as images. A strip may run over several mitres,
    // and then each of their ridges gets all its faces.
    for (const RoundedSolid::Strip& strip : rounded->Strips)
      for (const Mitre& mitre : mitres)
        if (std::ranges::any_of(strip.Edges, [&](const TopoDS_Shape& iEdge) { return iEdge.IsSame(mitre.Edge); }))
          for (const TopoDS_Shape& rounding : strip.Faces) AddImage(mitre.Ridge, rounding, ioMoved);
    const std::vector<TopoDS_Shape> solids = PartsOfKind(rounded->Shape, TopAbs_SOLID);
    // A single solid is handed on by itself; several, or none, stay in the shape that the rounding
    // gave.
    ioMoved.Shape = solids.size() == 1 ? solids.front() : rounded->Shape;
    return true;
  } catch (const Standard_Failure&) {
    return false;
  }
}

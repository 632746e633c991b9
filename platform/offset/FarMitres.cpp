#include "offset/FarMitres.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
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
#include "offset/SteppedFaces.h"
#include "search/ZorBodySearch.h"
#include "topology/ZorBodyTable.h"

namespace {

constexpr double Farthest = 2;    // in ways: where flat faces meet over a wedge of 60 degrees
constexpr double InValley = 1.1;  // in ways: there moved edges are no farther from the solid than faces

struct Mitre {
  TopoDS_Shape Ridge, Edge;  // before and after the move
  double Way;
};

// None where faces move unequally, or all are flat.
std::optional<double> FindCommonWay(const ZorBodyTable& iTable, int iEdge, const FaceMoves& iMoves) {
  const auto uses = iTable.FacesOf(iEdge);
  if (uses.size() != 2) return {};
  bool areFlat = true;
  double ways[2];
  for (const int side : {0, 1}) {
    const TopoDS_Face& face = TopoDS::Face(ShapeOf(iTable.Faces()[uses[side].Face]));
    areFlat = areFlat && BRepAdaptor_Surface(face, false).GetType() == GeomAbs_Plane;
    ways[side] = iMoves.Offset(face);
  }
  return areFlat || ways[0] != ways[1] || ways[0] == 0 ? std::nullopt : std::optional(std::abs(ways[0]));
}

class MovedRidges {
 public:
  MovedRidges(const ZorBody* iSolid, const FaceMoves& iMoves, const MovedFacesResult& iMoved)
      : _Solid(iSolid), _Table(iSolid->GetTable()), _Moves(iMoves), _Shape(iMoved.Shape) {
    for (int edge = 0; edge < std::ssize(_Table.Edges()); edge++)
      if (FindCommonWay(_Table, edge, iMoves)) {
        const auto uses = _Table.FacesOf(edge);
        _Between[std::minmax({uses[0].Face, uses[1].Face})].push_back(edge);
      }
    TopExp::MapShapes(_Shape, TopAbs_FACE, _Faces);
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
      if (edges(number).Extent() != 2 || BRep_Tool::Degenerated(edge)) continue;
      const std::vector<int> ridges = FindRidges(edges(number).First(), edges(number).Last());
      if (ridges.empty()) continue;
      const BRepAdaptor_Curve curve(edge);
      const ZorMathPoint middle = FromEngine(curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2));
      const auto distanceTo = [&](int iRidge) { return ZorFindNearestOnCell(_Table.Edges()[iRidge], middle).Distance; };
      const int ridge = *std::ranges::min_element(ridges, {}, distanceTo);
      const double way = *FindCommonWay(_Table, ridge, _Moves);
      if (distanceTo(ridge) > Farthest * way && !ZorFindNearestOnBody(_Solid, middle, InValley * way).Cell)
        mitres.push_back({ShapeOf(_Table.Edges()[ridge]), edge, way});
    }
    return mitres;
  }

 private:
  // From which an edge between two moved faces may have come.
  std::vector<int> FindRidges(const TopoDS_Shape& iFirst, const TopoDS_Shape& iSecond) {
    std::vector<int> ridges;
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

// The fillet of a moved ridge, with the way as its radius, is what a ball leaves that rolls round the old one.
bool Round(const std::vector<Mitre>& iMitres, MovedFacesResult& ioMoved) {
  try {
    BRepFilletAPI_MakeFillet maker(ioMoved.Shape);
    for (const Mitre& mitre : iMitres) maker.Add(mitre.Way, TopoDS::Edge(mitre.Edge));
    maker.Build();
    if (!maker.IsDone() || HasFreeEdges(maker.Shape()) || !BRepCheck_Analyzer(maker.Shape()).IsValid()) return false;
    FollowImages(maker, ioMoved);
    for (const Mitre& mitre : iMitres)
      for (const TopoDS_Shape& rounding : maker.Generated(mitre.Edge)) AddImage(mitre.Ridge, rounding, ioMoved);
    const std::vector<TopoDS_Shape> solids = PartsOfKind(maker.Shape(), TopAbs_SOLID);
    ioMoved.Shape = solids.size() == 1 ? solids.front() : maker.Shape();
    return true;
  } catch (const Standard_Failure&) {
    return false;
  }
}

}  // namespace

bool RoundFarMitres(const ZorBody* iSolid, const FaceMoves& iMoves, MovedFacesResult& ioMoved) {
  if (ioMoved.Shape.IsNull()) return false;
  const std::vector<Mitre> mitres = MovedRidges(iSolid, iMoves, ioMoved).FindFarMitres();
  if (mitres.empty() || !BRepCheck_Analyzer(ioMoved.Shape).IsValid()) return false;
  if (Round(mitres, ioMoved)) return true;
  bool hasRounded = false;
  for (const Mitre& mitre : mitres) {  // alone, as long as it is there
    TopTools_IndexedMapOfShape edges;
    TopExp::MapShapes(ioMoved.Shape, TopAbs_EDGE, edges);
    hasRounded = (edges.Contains(mitre.Edge) && Round({mitre}, ioMoved)) || hasRounded;
  }
  return hasRounded;
}

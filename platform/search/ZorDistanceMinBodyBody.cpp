/*
 * Measures the shortest way between two bodies and keeps the point and the cell on each side. When
 * one body has vertices alone, each vertex is searched for on the other body. Otherwise the
 * vertices only give a first bound, cells beyond it are dropped, and the engine measures the rest.
 * RunOperator picks the way and stores the result for the getters, so a run has to come before
 * them. Beyond the maximum the distance stays ZorMathInfinite and both sides stay empty.
 */
#include "search/ZorDistanceMinBodyBody.h"

#include <BRepExtrema_DistShapeShape.hxx>
#include <BRep_Builder.hxx>
#include <TopExp.hxx>
#include <TopoDS_Compound.hxx>

#include "engine/ZorEngineAccess.h"
#include "search/ZorBodySearch.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyTable.h"

namespace {

struct Pair {
  double Distance = ZorMathInfinite;
  ZorBodyPlace Places[2];
};

// Each distance found narrows the bound of the next search. The comparison is strict, so the first
// of equally near vertices wins, and a body without vertices gives ZorMathInfinite. Places[0] lies
// on iVertices, whichever body of the operator that is.
Pair FindNearestToVertices(const ZorBody* iVertices, const ZorBody* iOther, double iBound) {
  Pair nearest;
  for (ZorVertex* vertex : iVertices->GetTable().Vertices()) {
    const ZorMathPoint& point = vertex->GetMathPoint();
    const ZorBodyPlace place = ZorFindNearestOnBody(iOther, point, std::min(iBound, nearest.Distance));
    if (place.Distance < nearest.Distance) nearest = {place.Distance, {{{point, vertex, {}, {}}, place.Distance, vertex}, place}};
  }
  return nearest;
}

// The boundary as the engine sees it: never the inside of a solid.
struct Boundary {
  std::vector<ZorCell*> Cells;  // faces, then edges and vertices that bound nothing
  // A face brings its edges and vertices along, so only loose ones are added by themselves. A box
  // with one loose edge gives 6 faces and 1 edge, 7 cells.
  explicit Boundary(const ZorBody* iBody) {
    const ZorBodyTable& table = iBody->GetTable();
    Cells.assign(table.Faces().begin(), table.Faces().end());
    for (std::size_t i = 0; i < table.Edges().size(); i++)
      if (table.FacesOf(static_cast<int>(i)).empty()) Cells.push_back(table.Edges()[i]);
    for (std::size_t i = 0; i < table.Vertices().size(); i++)
      if (table.EdgesOf(static_cast<int>(i)).empty()) Cells.push_back(table.Vertices()[i]);
  }
  // The distance of two boxes is never more than that of their contents, so no cell of a nearest
  // pair is lost. With no others left, every cell goes.
  void KeepNear(const std::vector<ZorCell*>& iOthers, double iBound) {
    std::erase_if(Cells, [&](const ZorCell* cell) {
      return std::none_of(iOthers.begin(), iOthers.end(), [&](const ZorCell* other) {
        return cell->GetBoundingBox().SquareDistanceTo(other->GetBoundingBox()) <= iBound * iBound;
      });
    });
  }
  TopoDS_Shape MakeShape() const {
    TopoDS_Compound compound;
    BRep_Builder builder;
    builder.MakeCompound(compound);
    for (const ZorCell* cell : Cells) builder.Add(compound, ShapeOf(cell));
    return compound;
  }
};

// The engine's supports as cells of a body, in the body's order.
class CellsByShape {
 public:
  // The cell goes in before its borders, and these from high to low dimension, because the engine
  // may name a face, an edge or a vertex as support. This order also decides between equally near
  // pairs.
  explicit CellsByShape(const Boundary& iBoundary) {
    for (ZorCell* cell : iBoundary.Cells) {
      Add(cell);
      for (int dimension = cell->GetDimension() - 1; dimension >= 0; dimension--)
        for (ZorCell* border : cell->GetBoundary(dimension)) Add(border);
    }
  }
  int FindRank(const TopoDS_Shape& iShape) const { return _Shapes.FindIndex(iShape); }  // 0 when unknown
  ZorCell* GetCell(int iRank) const { return _Cells[static_cast<std::size_t>(iRank) - 1]; }

 private:
  // The map answers the old index for a shape it knows, whatever its orientation, so shapes and
  // cells stay in step. With 3 cells a new shape gets 4 and its cell is appended; an edge shared
  // with an earlier face gets its old rank and is passed over.
  void Add(ZorCell* iCell) {
    if (_Shapes.Add(ShapeOf(iCell)) > static_cast<int>(_Cells.size())) _Cells.push_back(iCell);
  }
  TopTools_IndexedMapOfShape _Shapes;
  std::vector<ZorCell*> _Cells;
};

Pair FindNearestPair(const ZorBody* iFirst, const ZorBody* iSecond, double iBound) {
  // What is farther away than one known distance can't be nearest.
  const double known =
      std::min(FindNearestToVertices(iFirst, iSecond, iBound).Distance, FindNearestToVertices(iSecond, iFirst, iBound).Distance);
  // The small margin keeps rounding from dropping the very cells that gave the bound: 10 becomes
  // 10.000000011.
  const double bound = std::min(iBound, known) * (1 + 1e-9) + 1e-9;
  Boundary first(iFirst), second(iSecond);
  first.KeepNear(second.Cells, bound);
  // The first body has already been thinned out here, so the second is compared with fewer cells.
  second.KeepNear(first.Cells, bound);
  if (first.Cells.empty() || second.Cells.empty()) return {};

  Pair nearest;
  CallEngine("distance of bodies", [&] {
    BRepExtrema_DistShapeShape distance(first.MakeShape(), second.MakeShape(), Extrema_ExtFlag_MIN);
    if (!distance.IsDone() || distance.NbSolution() == 0) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllTopo);
    // Leaves only the lambda; the pair stays at ZorMathInfinite.
    if (distance.Value() > iBound) return;
    // Of equally near pairs always the same one: the first cells.
    const CellsByShape firstCells(first), secondCells(second);
    std::pair<int, int> best{0, 0};
    int solution = 0;
    for (int i = 1; i <= distance.NbSolution(); i++) {
      const std::pair ranks(firstCells.FindRank(distance.SupportOnShape1(i)), secondCells.FindRank(distance.SupportOnShape2(i)));
      // Pairs compare by the first rank, then by the second: (2, 5) goes before (3, 1). A solution
      // with an unknown support on either side can't be told as cells and is skipped.
      if (ranks.first == 0 || ranks.second == 0 || (solution > 0 && ranks >= best)) continue;
      best = ranks;
      solution = i;
    }
    if (solution == 0) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllTopo);
    nearest.Distance = distance.Value();
    // The engine's point is looked up again on the cell to get a place there, while the distance
    // stays the engine's.
    nearest.Places[0] = ZorFindNearestOnCell(firstCells.GetCell(best.first), FromEngine(distance.PointOnShape1(solution)));
    nearest.Places[1] = ZorFindNearestOnCell(secondCells.GetCell(best.second), FromEngine(distance.PointOnShape2(solution)));
  });
  return nearest;
}

}  // namespace

ZorDistanceMinBodyBody::ZorDistanceMinBodyBody(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst, ZorBody* iSecond)
    : ZorTopOperator(iFactory, iTopData), _Bodies{iFirst, iSecond} {}

// Both slots are compared, so a body measured against itself is replaced twice. The old result
// stays until the next run.
void ZorDistanceMinBodyBody::ReplaceBody(ZorBody* iOld, ZorBody* iNew) {
  for (ZorHandle<ZorBody>& body : _Bodies)
    if (body == iOld) body = iNew;
}

int ZorDistanceMinBodyBody::RunOperator() {
  // Cleared before the check, so a run that ends early leaves no result of an earlier one.
  _Distance = ZorMathInfinite;
  _Sides[0] = _Sides[1] = {};
  for (ZorBody* body : _Bodies) ZorTopCheckType::IsBodyOneDimensionValid(body, 0, 3, 1);

  const auto hasVerticesAlone = [](const ZorBody* iBody) {
    return iBody->GetTable().Edges().empty() && iBody->GetTable().Faces().empty();
  };
  Pair nearest;
  if (hasVerticesAlone(_Bodies[0])) {
    nearest = FindNearestToVertices(_Bodies[0], _Bodies[1], _DistanceMax);
  } else if (hasVerticesAlone(_Bodies[1])) {
    nearest = FindNearestToVertices(_Bodies[1], _Bodies[0], _DistanceMax);
    // The search began from the second body, so its places come the wrong way round for _Sides.
    std::swap(nearest.Places[0], nearest.Places[1]);
  } else {
    nearest = FindNearestPair(_Bodies[0], _Bodies[1], _DistanceMax);
  }
  // The answer is 0 here as well; only the distance and the empty sides tell that nothing was near
  // enough.
  if (nearest.Distance > _DistanceMax) return 0;
  _Distance = nearest.Distance;
  std::ranges::copy(nearest.Places, _Sides);
  return 0;
}

void ZorDistanceMinBodyBody::GetSupportCells(ZorCell*& oFirst, ZorCell*& oSecond) const {
  oFirst = _Sides[0].Cell;
  oSecond = _Sides[1].Cell;
}

void ZorDistanceMinBodyBody::GetPoints(ZorPoint*& oFirst, ZorPoint*& oSecond) const {
  oFirst = CreatePoint(_Sides[0]);
  oSecond = CreatePoint(_Sides[1]);
}

// Null unless points were asked for and the side has a cell. Each call makes another point.
ZorPoint* ZorDistanceMinBodyBody::CreatePoint(const ZorPlaceOnCell& iSide) const {
  return _ComputesPoints && iSide.Cell ? iSide.CreatePoint(GetFactory()) : nullptr;
}

ZorDistanceMinBodyBody* ZorCreateDistanceMinTopo(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst, ZorBody* iSecond,
                                                 int iSkill) {
  if (!iFactory || !iFirst || !iSecond) return nullptr;
  // Held by a unique_ptr so that an error thrown by Run frees the operator.
  auto distance = std::make_unique<ZorDistanceMinBodyBody>(iFactory, iTopData, iFirst, iSecond);
  if (iSkill == 0) distance->Run();
  return distance.release();
}

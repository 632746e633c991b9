/*
 * Thickens a skin into a solid between two offsets of its faces. RunOperator moves the skin once
 * for each side, then Thickener sews both results together with a wall on every border edge, or
 * pairs closed skins as boundary and cavity. An initial skin may stand in for one of the sides,
 * with FindInitialBorder matching its border. The new shapes are led through the sewing before
 * import, so that the journal refers to what is in the solid. The queries at the end merge what
 * each side refused.
 */
#include "offset/ZorThickSurface.h"

#include <BOPTools_AlgoTools.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepFill.hxx>
#include <BRepLib.hxx>
#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Precision.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Solid.hxx>

#include "cut/SewnFaces.h"
#include "engine/EngineProgress.h"
#include "engine/ZorShapeParts.h"
#include "fill/CreatedBody.h"
#include "offset/MovedFaces.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorQelJournal.h"

namespace {

// Whether the second edge runs against the first, judged by which pairing of ends is shorter in
// sum. For an edge from 0 to 10 and one 2 above it from 10 to 0, crosswise gives 4 and straight
// about 20.4, so it is turned. Two closed edges give equal sums and count as not turned.
bool IsTurned(const TopoDS_Edge& iFirst, const TopoDS_Edge& iSecond) {
  const auto apart = [&](const TopoDS_Vertex& iOne, const TopoDS_Vertex& iOther) {
    return BRep_Tool::Pnt(iOne).Distance(BRep_Tool::Pnt(iOther));
  };
  const TopoDS_Vertex start = TopExp::FirstVertex(iFirst), end = TopExp::LastVertex(iFirst),
                      otherStart = TopExp::FirstVertex(iSecond), otherEnd = TopExp::LastVertex(iSecond);
  return apart(start, otherEnd) + apart(end, otherStart) < apart(start, otherStart) + apart(end, otherEnd);
}

// Both skins, and a wall between each pair of border edges. Skins without a border bound a solid and a cavity in it.
class Thickener {
 public:
  // Skins with a border are sewn to their walls. Closed ones stay out of the sewing and are taken
  // up by MakeHollowSolids.
  Thickener(const MovedFacesResult& iFirst, const MovedFacesResult& iSecond, double iTolerance)
      : _First(iFirst), _Second(iSecond), _Sewing(iTolerance) {
    for (const MovedFacesResult* moved : {&iFirst, &iSecond})
      for (const TopoDS_Shape& skin : PartsOf(moved->Shape))
        if (HasFreeEdges(skin)) _Sewing.Add(skin);
  }
  // False when nothing can stand on the edge.
  bool AddWall(const TopoDS_Shape& iBorder) {
    // The number of images on each side decides: one and one give a wall, one and none a gable,
    // none at all needs nothing. Other cases, such as two images on one side, are refused.
    const TopTools_ListOfShape* const first = _First.Images.Seek(iBorder);
    const TopTools_ListOfShape* const second = _Second.Images.Seek(iBorder);
    const int firsts = first ? first->Extent() : 0, seconds = second ? second->Extent() : 0;
    if (firsts == 0 && seconds == 0) return true;  // the walls beside it meet
    if (firsts + seconds == 1) return AddGable(iBorder, firsts == 1 ? _First : _Second, firsts == 1 ? _Second : _First);
    if (firsts != 1 || seconds != 1) return false;
    // Both edges are set forward first, so that IsTurned compares their own directions. Without
    // the turn the wall would cross itself.
    const TopoDS_Edge bottom = TopoDS::Edge(first->First().Oriented(TopAbs_FORWARD));
    TopoDS_Edge top = TopoDS::Edge(second->First().Oriented(TopAbs_FORWARD));
    if (IsTurned(bottom, top)) top.Reverse();
    TopoDS_Face wall;
    try {
      // A ruled face joins the two edges. If its outline is flat, a plane takes its place; if the
      // attempt at a plane throws, the ruled face stays.
      wall = BRepFill::Face(bottom, top);
      if (BRepBuilderAPI_MakeFace plane(BRepTools::OuterWire(wall), true); plane.IsDone()) wall = plane.Face();
    } catch (const Standard_Failure&) {
      if (wall.IsNull()) return false;
    }
    _Sewing.Add(wall);
    Walls.emplace_back(iBorder, wall);
    return true;
  }
  // Null when it doesn't close.
  TopoDS_Shape Run() {
    // Sewing is needed just where walls stand. Each sewn shell becomes a solid of its own, so a
    // skin in two separate pieces gives two.
    std::vector<TopoDS_Shape> solids = MakeHollowSolids();
    if (!Walls.empty()) {
      _Sewing.Perform(EngineProgress());
      for (const TopoDS_Shape& shell : PartsOfKind(_Sewing.SewedShape(), TopAbs_SHELL)) {
        TopoDS_Shape& solid = solids.emplace_back(MakeSolid({shell}));
        // Joined edges may no longer agree with their curves on the faces. The repairs go in
        // steps, each one run only if the solid still fails the check.
        if (!IsRight(solid)) BRepLib::SameParameter(solid, Precision::Confusion(), true);  // edges were joined
        if (!IsRight(solid)) BOPTools_AlgoTools::CorrectCurveOnSurface(solid, {});
      }
    }
    // One bad solid spoils the whole result, so that no piece gets lost unnoticed.
    if (solids.empty() || !std::ranges::all_of(solids, IsRight)) return {};
    return solids.size() == 1 ? solids.front() : GatherShapes(solids);
  }
  // Leads a wall, face or edge from before the sewing to what stands for it afterwards. It has to
  // be called after Run, since the sewing is done there.
  TopoDS_Shape Sewn(const TopoDS_Shape& iShape) const {
    return _Sewing.IsModifiedSubShape(iShape) ? _Sewing.ModifiedSubShape(iShape) : _Sewing.Modified(iShape);
  }
  std::vector<std::pair<TopoDS_Shape, TopoDS_Shape>> Walls;  // border edges and what stands on them

 private:
  // On the other side the edge has drawn together to a corner.
  bool AddGable(const TopoDS_Shape& iBorder, const MovedFacesResult& iBase, const MovedFacesResult& iOther) {
    // The gable is a flat triangle on the edge that is left. With a base from (0, 0, 0) to (4, 0,
    // 0) and the corner at (2, 0, 3), two straight edges run from the base's end to the corner and
    // back to its start. The corner is the image of an end of the old border edge on the other
    // side.
    const TopoDS_Edge base = TopoDS::Edge(iBase.Images.Find(iBorder).First().Oriented(TopAbs_FORWARD));
    TopoDS_Vertex corner;
    for (const TopoDS_Vertex& end : {TopExp::FirstVertex(TopoDS::Edge(iBorder)), TopExp::LastVertex(TopoDS::Edge(iBorder))})
      if (const TopTools_ListOfShape* const images = iOther.Images.Seek(end); images && !images->IsEmpty())
        if (images->First().ShapeType() == TopAbs_VERTEX) corner = TopoDS::Vertex(images->First());
    if (corner.IsNull()) return false;
    const gp_Pnt top = BRep_Tool::Pnt(corner), start = BRep_Tool::Pnt(TopExp::FirstVertex(base)),
                 end = BRep_Tool::Pnt(TopExp::LastVertex(base));
    // A base that doesn't lie in one plane with the corner gives no face. If the corner falls on
    // an end of the base, no edge can be made there and the engine throws; both cases refuse the
    // border edge.
    try {
      BRepBuilderAPI_MakeWire border(base);
      border.Add(BRepBuilderAPI_MakeEdge(end, top));
      border.Add(BRepBuilderAPI_MakeEdge(top, start));
      BRepBuilderAPI_MakeFace gable(border.Wire(), true);
      if (!gable.IsDone()) return false;
      _Sewing.Add(gable.Face());
      Walls.emplace_back(iBorder, gable.Face());
    } catch (const Standard_Failure&) {
      return false;
    }
    return true;
  }
  // The shells need the right orientation just towards each other: the engine turns the solid as a
  // whole if its inside lies out.
  static TopoDS_Shape MakeSolid(const std::vector<TopoDS_Shape>& iShells) {
    const BRep_Builder builder;
    TopoDS_Solid solid;
    builder.MakeSolid(solid);
    for (const TopoDS_Shape& shell : iShells) builder.Add(solid, shell);
    BRepLib::OrientClosedSolid(solid);
    return solid;
  }
  // An empty shape could pass for closed, so faces are asked for first.
  static bool IsRight(const TopoDS_Shape& iSolid) {
    return !FacesIn(iSolid).empty() && !HasFreeEdges(iSolid) && BRepCheck_Analyzer(iSolid).IsValid();
  }
  // Each closed shell with the one that comes from the same faces.
  std::vector<TopoDS_Shape> MakeHollowSolids() const {
    std::vector<TopoDS_Shape> solids;
    const std::vector<TopoDS_Shape> others = PartsOfKind(_Second.Shape, TopAbs_SHELL);
    for (const TopoDS_Shape& shell : PartsOfKind(_First.Shape, TopAbs_SHELL)) {
      if (HasFreeEdges(shell)) continue;
      const auto other = std::ranges::find_if(others, [&](const TopoDS_Shape& iOther) { return HaveOneOrigin(shell, iOther); });
      // One shell is reversed, as the boundary and the cavity must face opposite ways. Which of
      // them lies outside depends on the offsets, and MakeSolid settles that.
      if (other != others.end()) solids.push_back(MakeSolid({shell.Reversed(), *other}));
    }
    return solids;
  }
  // One old face with its first image in each of the shells is enough. This keeps the pairs
  // together when a body has several closed skins.
  bool HaveOneOrigin(const TopoDS_Shape& iFirst, const TopoDS_Shape& iSecond) const {
    TopTools_IndexedMapOfShape first, second;
    TopExp::MapShapes(iFirst, TopAbs_FACE, first);
    TopExp::MapShapes(iSecond, TopAbs_FACE, second);
    for (TopTools_DataMapOfShapeListOfShape::Iterator old(_First.Images); old.More(); old.Next())
      if (const TopTools_ListOfShape* const others = _Second.Images.Seek(old.Key()))
        if (!old.Value().IsEmpty() && !others->IsEmpty() && first.Contains(old.Value().First()) &&
            second.Contains(others->First()))
          return true;
    return false;
  }

  // Held by reference: both results must outlive this object.
  const MovedFacesResult &_First, &_Second;
  BRepBuilderAPI_Sewing _Sewing;
};

}  // namespace

int ZorThickSurface::RunOperator() {
  CheckInput(2, 2);
  const FaceValue values[] = {GetValues(0), GetValues(1)};
  // The operator refuses only if no face gets a thickness. Offsets of 2 and 2 throughout raise the
  // error, but one face with 2 and 5 is enough to go on.
  if (std::ranges::all_of(_Body->GetCells<ZorFace>(), [&](const ZorFace* iFace) {
        return std::abs(values[1](iFace) - values[0](iFace)) <= GetFactory()->GetResolution();
      }))
    ZorRaise(ZorErrors::TopOpInTooSmallLength);
  CheckRoundings({{0, values[0], {}}, {1, values[1], {}}});
  MovedFacesResult moved[2];
  MoveBothSides([&](int iSide) { moved[iSide] = MoveBody(iSide, values[iSide]); });
  const auto made = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(nullptr));
  ZorBody* result = nullptr;
  const ZorBodyTable& table = _Body->GetTable();
  ZorListPtr<ZorFace> refused;
  CallEngine("thick surface", [&] {
    if (_InitialSkin) {
      // The initial skin replaces the shape on its side. The old images would lead to cells that
      // are no longer there, so they are cleared, and the border edges are bound anew because
      // AddWall looks them up.
      MovedFacesResult& initial = moved[_InitialSide];
      initial.Shape = ShapeOf(_InitialSkin);
      initial.Images.Clear();
      for (int edge = 0; edge < std::ssize(table.Edges()); edge++)
        if (const ZorEdge* const border = table.FacesOf(edge).size() == 1 ? FindInitialBorder(table.Edges()[edge]) : nullptr)
          initial.Images.Bound(ShapeOf(table.Edges()[edge]), {})->Append(ShapeOf(border));
    }
    Thickener thickener(moved[0], moved[1], GetFactory()->GetResolution());
    // The loop goes on after a refusal, so that the faces of all failing border edges are
    // gathered.
    for (int edge = 0; edge < std::ssize(table.Edges()); edge++)
      if (table.FacesOf(edge).size() == 1 && !thickener.AddWall(ShapeOf(table.Edges()[edge])))
        refused.Append(table.Faces()[table.FacesOf(edge).front().Face]);
    if (refused.Size() > 0) return;
    const TopoDS_Shape solid = thickener.Run();
    if (solid.IsNull()) return;
    std::vector<Creation> creations;
    // Tells the importer which old cell each new shape comes from. The sides are numbered 1 and 2,
    // and the walls, which come from border edges, carry no number of their own. An initial skin's
    // cells come from themselves.
    for (const int side : {0, 1})
      if (_InitialSkin && side == _InitialSide)
        for (ZorCell* cell : _InitialSkin->GetCells()) creations.push_back({ShapeOf(cell), cell, side + 1});
      else
        for (const Creation& creation : CollectCreations(moved[side], side + 1)) creations.push_back(creation);
    for (const auto& [border, wall] : thickener.Walls)
      for (ZorEdge* edge : table.Edges())
        if (ShapeOf(edge).IsSame(border)) creations.push_back({wall, edge});
    // Has to follow Run and precede the import, because the solid holds the sewn shapes and not
    // those recorded above.
    for (Creation& creation : creations) creation.New = thickener.Sewn(creation.New);
    result = ImportCreated(GetFactory(), solid, creations, made);
  });
  // If walls failed, the faces beside them are named; if the solid itself failed, no single face
  // is known and all are.
  if (!result) Refuse(0, refused.Size() > 0 ? refused : _Body->GetCells<ZorFace>(), 0);
  if (GetJournal()) made->Duplicate(GetJournal(), 1);
  ReportGoneFaces(*made);
  SetResult(result);
  return 1;
}

// The same, or that which it was made from: its ends are still there, nearly.
ZorEdge* ZorThickSurface::FindInitialBorder(ZorEdge* iBorder) const {
  // An edge shared with the initial skin stands for itself. Otherwise the search covers border
  // edges of the initial skin that the body doesn't have, since shared ones are already matched.
  if (_InitialSkin->Contains(iBorder)) return iBorder;
  const ZorBodyTable& table = _InitialSkin->GetTable();
  const ZorMathPoint &start = iBorder->GetStartVertex()->GetMathPoint(), &end = iBorder->GetEndVertex()->GetMathPoint();
  ZorEdge* nearest = nullptr;
  double least = ZorMathInfinite;
  for (int edge = 0; edge < std::ssize(table.Edges()); edge++) {
    ZorEdge* const old = table.Edges()[edge];
    if (table.FacesOf(edge).size() != 1 || _Body->Contains(old)) continue;
    const ZorMathPoint &first = old->GetStartVertex()->GetMathPoint(), &last = old->GetEndVertex()->GetMathPoint();
    // The ends may be in either order. For a border from (0, 0, 0) to (10, 0, 0) and an old edge
    // from (10, 0, 1) to (0, 0, 0), straight gives about 20 and crosswise 1, so 1 counts. On a tie
    // the earlier edge stays; null comes back if there is no candidate.
    const double missed =
        std::min(first.DistanceTo(start) + last.DistanceTo(end), first.DistanceTo(end) + last.DistanceTo(start));
    if (missed >= least) continue;
    least = missed;
    nearest = old;
  }
  return nearest;
}

// A face that both sides refuse is listed once.
void ZorThickSurface::GetTrickyFaces(ZorListPtr<ZorFace>& oFaces) const {
  ZorListPtr<ZorFace> second;
  GetRefused(0, oFaces);
  GetRefused(1, second);
  oFaces.Append(second);
  oFaces.RemoveDuplicates();
}
// The two lists run in parallel. Faces that can be regularised come first with their numbers, the
// other refused ones follow with 0.
void ZorThickSurface::GetAllTrickyFaces(ZorListPtr<ZorFace>& oFaces, ZorRawCollint& oNumbers) const {
  GetFacesToRegularise(oFaces, oNumbers);
  ZorListPtr<ZorFace> all;
  GetTrickyFaces(all);
  for (ZorFace* face : all)
    if (oFaces.Locate(face) == 0) {
      oFaces.Append(face);
      oNumbers.Append(0);
    }
}
void ZorThickSurface::GetFacesToRegularise(ZorListPtr<ZorFace>& oFaces, ZorRawCollint& oNumbers) const {
  ZorListPtr<ZorFace> second;
  ZorRawCollint numbers;
  GetRegularisable(0, oFaces, oNumbers);
  GetRegularisable(1, second, numbers);
  // The lists count from 1, and Locate gives 0 for what isn't there. A face found on both sides
  // keeps the number of the first.
  for (int i = 1; i <= second.Size(); i++)
    if (oFaces.Locate(second[i]) == 0) {
      oFaces.Append(second[i]);
      oNumbers.Append(numbers[i]);
    }
}

// Null for a null skin. The last argument has no effect.
ZorThickSurface* ZorCreateThickSurface(ZorTopData* iTopData, ZorBody* iSkin, double iFirst, double iSecond, short) {
  return iSkin ? new ZorThickSurface(iTopData, iSkin, iFirst, iSecond) : nullptr;
}

/*
 * Joins neighbouring faces that go on in one surface, and edges that go on in one another, and
 * keeps the body's own cells wherever nothing changed. RunOperator sets the body itself as the
 * result, then lets Join try all surfaces and, if that throws, planes alone. Join asks
 * FindFixedCells what has to stay, joins on a copy of the shape, and has UntouchedCells put
 * original cells back before the result is imported, checked and entered in the journal.
 */
#include "cut/ZorTopSimplify.h"

#include <BRepBuilderAPI_Copy.hxx>
#include <BRepTools_ReShape.hxx>
#include <BRep_Tool.hxx>
#include <Geom_Plane.hxx>
#include <ShapeUpgrade_UnifySameDomain.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <optional>

#include "cut/AlignedSeams.h"
#include "cut/JoiningGuard.h"
#include "cut/SewnFaces.h"
#include "engine/ZorEngineAccess.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopTools.h"

namespace {

const ZorSurface* SurfaceOf(const ZorBodyTable& iTable, const ZorBodyTable::FaceUse& iUse) {
  return iTable.Faces()[static_cast<std::size_t>(iUse.Face)]->GetSurface();
}

// The faces are compared only when the edge has exactly two uses; otherwise the sharpness keeps
// its initial value.
bool IsSmooth(const ZorBodyTable& iTable, int iEdge) {
  const auto uses = iTable.FacesOf(iEdge);
  ZorTopSharpness sharpness;
  if (uses.size() == 2)
    TopologicalBasic::GetGlobalSharpness(nullptr, iTable.Edges()[static_cast<std::size_t>(iEdge)],
                                         iTable.Faces()[static_cast<std::size_t>(uses[0].Face)],
                                         iTable.Faces()[static_cast<std::size_t>(uses[1].Face)], sharpness, nullptr, nullptr);
  return sharpness.Kind == 2;
}

// What has to stay, when something may go. Faces and edges that would close in themselves stay cut: joined, they would be cut
// again elsewhere.
std::optional<ZorListPtr<ZorCell>> FindFixedCells(const ZorBody* iBody, const ZorListPtr<ZorCell>& iFree, bool iOnlyPlanes) {
  const ZorBodyTable& table = iBody->GetTable();
  ZorCellIndex free;
  for (const ZorCell* cell : iFree) free.Add(cell);
  // An empty list frees the whole body; otherwise only the cells in it are free.
  const auto isFree = [&](const ZorCell* cell) { return iFree.Size() == 0 || free.Find(cell) != ZorCellIndex::Absent; };
  ZorListPtr<ZorCell> fixed;
  const int edges = static_cast<int>(table.Edges().size());
  // Two faces with several edges in common that don't follow each other run round. When more faces go on from there they are all
  // joined, and what closes is cut again.
  const auto closesFace = [&](int edge) {
    // A plane can't close in itself, and an edge that one face uses twice doesn't part two faces.
    const auto uses = table.FacesOf(edge);
    if (uses.size() != 2 || uses[0].Face == uses[1].Face || SurfaceOf(table, uses[0])->GetTypeCode() == ZorType::Plane)
      return false;
    const ZorEdge* const own = table.Edges()[static_cast<std::size_t>(edge)];
    // Two half cylinders share two straight edges without a common corner. Asked about one, the
    // loop finds the other on both faces and not touching it, so both edges stay. A common border
    // that is merely split at a corner touches there and doesn't count. A third face of the same
    // surface type that goes on smoothly overrules all this at once.
    bool isClosed = false;
    for (const int side : {0, 1})
      for (const std::int32_t other : table.EdgesOfFace(uses[side].Face)) {
        const ZorEdge* const cell = table.Edges()[static_cast<std::size_t>(other)];
        for (const ZorBodyTable::FaceUse& use : table.FacesOf(other)) {
          if (use.Face == uses[side].Face) continue;
          const bool touches =
              own->GetBoundary(0).Locate(cell->GetStartVertex()) + own->GetBoundary(0).Locate(cell->GetEndVertex()) > 0;
          if (use.Face == uses[1 - side].Face)
            isClosed = isClosed || (other != edge && !touches);
          else if (SurfaceOf(table, use)->GetTypeCode() == SurfaceOf(table, uses[0])->GetTypeCode() && IsSmooth(table, other))
            return false;
        }
      }
    return isClosed;
  };
  // Faces on one surface go on smoothly.
  const auto mayJoinFaces = [&](int edge) {
    // An edge without exactly two uses, such as a free border, counts as joinable here, so that
    // the engine is at least asked. Join still returns null when the history shows no change.
    const auto uses = table.FacesOf(edge);
    return uses.size() != 2 ||
           (SurfaceOf(table, uses[0])->GetTypeCode() == SurfaceOf(table, uses[1])->GetTypeCode() && IsSmooth(table, edge));
  };
  // Joined round a point, pieces of a ball have no border there: the engine looks for one for ever.
  const auto isOnBalls = [&](int edge) {
    return std::ranges::all_of(table.FacesOf(edge), [&](const ZorBodyTable::FaceUse& use) {
      return SurfaceOf(table, use)->GetTypeCode() == ZorType::Sphere;
    });
  };
  // A corner is within a ball when more than two edges meet there and all of them lie on spheres
  // only. A ball cut into eight octants has four such edges at each of its six corners, so every
  // edge stays. Where one of the edges also borders a plane, the corner doesn't hold the others
  // back.
  const auto endsWithinBall = [&](int edge) {
    const ZorEdge* const own = table.Edges()[static_cast<std::size_t>(edge)];
    return isOnBalls(edge) && std::ranges::any_of(own->GetBoundary(0), [&](const ZorCell* vertex) {
             const auto around = table.EdgesOf(table.IndexOf(vertex));
             return around.size() > 2 && std::ranges::all_of(around, isOnBalls);
           });
  };
  bool isAnyFree = false;
  for (int edge = 0; edge < edges; edge++) {
    ZorEdge* const cell = table.Edges()[static_cast<std::size_t>(edge)];
    bool mayGo = isFree(cell);
    // An edge that isn't listed may still go when all its faces are. The test for empty is needed
    // because all_of is true of no faces, which would free every unlisted wire edge.
    if (!mayGo && !table.FacesOf(edge).empty())
      mayGo = std::ranges::all_of(table.FacesOf(edge), [&](const ZorBodyTable::FaceUse& use) {
        return isFree(table.Faces()[static_cast<std::size_t>(use.Face)]);
      });
    const bool isRound = std::ranges::any_of(table.FacesOf(edge), [&](const ZorBodyTable::FaceUse& use) {
      return SurfaceOf(table, use)->GetTypeCode() != ZorType::Plane;
    });
    const bool isFixed = !mayGo || (iOnlyPlanes && isRound) || endsWithinBall(edge) || closesFace(edge);
    if (isFixed) fixed.Append(cell);
    // An edge between different surfaces isn't fixed, but it gives no reason to start the engine
    // either.
    isAnyFree = isAnyFree || (!isFixed && mayJoinFaces(edge));
  }
  for (int vertex = 0; vertex < static_cast<int>(table.Vertices().size()); vertex++) {
    ZorVertex* const cell = table.Vertices()[static_cast<std::size_t>(vertex)];
    const auto around = table.EdgesOf(vertex);
    const auto edgeAt = [&](std::size_t place) { return table.Edges()[static_cast<std::size_t>(around[place])]; };
    // Only a corner with exactly two edges can vanish by joining them. It needn't be listed when
    // both of its edges are.
    const bool mayGo = isFree(cell) || (around.size() == 2 && isFree(edgeAt(0)) && isFree(edgeAt(1)));
    // True when both ends of the second edge are also ends of the first. A circle of two arcs thus
    // keeps both corners; in one of three arcs, neighbours share a single corner and none is fixed
    // for this reason.
    const bool closesEdge = around.size() == 2 && edgeAt(0)->GetBoundary(0).Locate(edgeAt(1)->GetStartVertex()) > 0 &&
                            edgeAt(0)->GetBoundary(0).Locate(edgeAt(1)->GetEndVertex()) > 0;
    if (!mayGo || closesEdge) fixed.Append(cell);
    isAnyFree = isAnyFree || (mayGo && !closesEdge && around.size() == 2);
  }
  // No value means that there is nothing to join. An empty list means the opposite: everything may
  // go.
  if (!isAnyFree) return std::nullopt;
  return fixed;
}

// Of a copy in which faces were joined, what that has left alone goes back to the original's own cells: nobody has to look at
// these again.
class UntouchedCells {
 public:
  UntouchedCells(const TopoDS_Shape& iOriginal, BRepBuilderAPI_Copy& ioCopy, const TopoDS_Shape& iJoined) : _Copy(ioCopy) {
    TopExp::MapShapes(iJoined, _Left);
    TopExp::MapShapesAndAncestors(iJoined, TopAbs_EDGE, TopAbs_FACE, _FacesOfEdges);
    TopTools_IndexedMapOfShape cells;
    TopExp::MapShapes(iOriginal, cells);
    // Corners come before edges and edges before faces, because IsUntouched looks up the parts of
    // a cell among those already found untouched.
    for (const TopAbs_ShapeEnum kind : {TopAbs_VERTEX, TopAbs_EDGE, TopAbs_FACE})
      for (int k = 1; k <= cells.Extent(); k++) {
        if (cells(k).ShapeType() != kind) continue;
        const TopoDS_Shape own = cells(k).Oriented(TopAbs_FORWARD), copied = _Copy.ModifiedShape(own).Oriented(TopAbs_FORWARD);
        // The copy has to be still there after joining, and has to be made up as the original is.
        if (!_Left.Contains(copied) || !IsUntouched(own, copied)) continue;
        _Untouched.Add(own);
        _Exchange->Replace(copied, own);
      }
  }
  TopoDS_Shape Exchange(const TopoDS_Shape& iShape) { return _Exchange->Apply(iShape); }
  // To be called after Exchange: a joined face beside exchanged edges is rebuilt there, and only
  // then can its new form be looked up.
  TopoDS_Shape ImageOf(const TopoDS_Shape& iJoined) const { return _Exchange->Value(iJoined); }

 private:
  bool IsUntouched(const TopoDS_Shape& iOwn, const TopoDS_Shape& iCopied) const {
    // Both are walked in step. Wires are compared by what they hold, as they never enter
    // _Untouched themselves. Any other part must be untouched and still be the very copy of its
    // original in the same place.
    TopoDS_Iterator own(iOwn), copied(iCopied);
    for (; own.More() && copied.More(); own.Next(), copied.Next()) {
      const TopoDS_Shape& part = own.Value();
      if (part.ShapeType() == TopAbs_WIRE ? !IsUntouched(part, copied.Value())
                                          : !_Untouched.Contains(part) || !copied.Value().IsSame(_Copy.ModifiedShape(part)))
        return false;
    }
    // One has parts left over, so edges or corners were added or dropped.
    if (own.More() || copied.More()) return false;
    if (iOwn.ShapeType() == TopAbs_VERTEX) return IsSameVertex(TopoDS::Vertex(iOwn), TopoDS::Vertex(iCopied));
    if (iOwn.ShapeType() == TopAbs_EDGE) return IsSameEdge(TopoDS::Edge(iOwn), TopoDS::Edge(iCopied));
    return iOwn.ShapeType() == TopAbs_WIRE || IsSameFace(TopoDS::Face(iOwn), TopoDS::Face(iCopied));
  }
  static bool IsSameVertex(const TopoDS_Vertex& iOwn, const TopoDS_Vertex& iCopied) {
    return BRep_Tool::Tolerance(iOwn) == BRep_Tool::Tolerance(iCopied) &&
           BRep_Tool::Pnt(iOwn).Distance(BRep_Tool::Pnt(iCopied)) == 0;
  }
  static bool IsSameFace(const TopoDS_Face& iOwn, const TopoDS_Face& iCopied) {
    TopLoc_Location place, other;
    // The copy shares its geometry with the original, so the same surface means the same object,
    // and no shapes need comparing.
    return BRep_Tool::Surface(iOwn, place) == BRep_Tool::Surface(iCopied, other) && place == other &&
           BRep_Tool::Tolerance(iOwn) == BRep_Tool::Tolerance(iCopied);
  }
  // Also on the faces beside it, which may have been joined on one of their surfaces.
  bool IsSameEdge(const TopoDS_Edge& iOwn, const TopoDS_Edge& iCopied) const {
    double range[2], other[2];
    // Reads what the last two calls have filled in, so it has to come after them in each
    // condition.
    const auto isSameRange = [&] { return range[0] == other[0] && range[1] == other[1]; };
    if (BRep_Tool::Curve(iOwn, range[0], range[1]) != BRep_Tool::Curve(iCopied, other[0], other[1]) || !isSameRange() ||
        BRep_Tool::Tolerance(iOwn) != BRep_Tool::Tolerance(iCopied))
      return false;
    // The lookup can't fail: the constructor asks only about copies that are in the joined shape,
    // and edges without faces are mapped to an empty list.
    for (const TopoDS_Shape& face : _FacesOfEdges.FindFromKey(iCopied)) {
      TopLoc_Location place;
      const Handle(Geom_Surface) surface = BRep_Tool::Surface(TopoDS::Face(face), place);
      // On a plane the engine may work out the curve anew at each call, so that two equal ones
      // would be different objects.
      if (surface->IsKind(STANDARD_TYPE(Geom_Plane))) continue;
      // A seam has two curves on its one surface, and the edge's orientation chooses between them.
      for (const TopAbs_Orientation side : {TopAbs_FORWARD, TopAbs_REVERSED})
        if (BRep_Tool::CurveOnSurface(TopoDS::Edge(iOwn.Oriented(side)), surface, place, range[0], range[1]) !=
                BRep_Tool::CurveOnSurface(TopoDS::Edge(iCopied.Oriented(side)), surface, place, other[0], other[1]) ||
            !isSameRange())
          return false;
    }
    return true;
  }

  // Only referred to, so the copy has to outlive this object.
  BRepBuilderAPI_Copy& _Copy;
  TopTools_IndexedMapOfShape _Left;
  TopTools_IndexedDataMapOfShapeListOfShape _FacesOfEdges;
  TopTools_MapOfShape _Untouched;
  const Handle(BRepTools_ReShape) _Exchange = new BRepTools_ReShape;
};

}  // namespace

// Null when there is nothing to join.
ZorBody* ZorTopSimplify::Join(bool iOnlyPlanes) {
  ZorBody* joined = nullptr;
  const std::optional<ZorListPtr<ZorCell>> fixed = FindFixedCells(_Body, _Cells, iOnlyPlanes);
  if (!fixed) return nullptr;
  CallEngine("simplification", [&] {
    // The class changes the curves of its input.
    BRepBuilderAPI_Copy copy(ShapeOf(_Body), false, false);
    // The joining knows only the copy's cells, so the fixed ones are translated into these.
    TopTools_IndexedMapOfShape kept;
    for (const ZorCell* cell : *fixed) kept.Add(copy.ModifiedShape(ShapeOf(cell)));
    AlignSeams(copy.Shape(), kept);
    // Joins edges and faces, but doesn't string splines together into one.
    ShapeUpgrade_UnifySameDomain unification(copy.Shape(), true, true, false);
    for (int k = 1; k <= kept.Extent(); k++) unification.KeepShape(kept(k));
    {
      // The guard holds for the building alone and ends before the history is read.
      const JoiningGuard guard(copy.Shape());
      unification.Build();
    }
    const Handle(BRepTools_History) history = unification.History();
    // Leaves joined null, so that the caller keeps the body it has.
    if (!history->HasModified() && !history->HasRemoved()) return;
    UntouchedCells untouched(ShapeOf(_Body), copy, unification.Shape());
    const TopoDS_Shape shape = untouched.Exchange(unification.Shape());
    ShapeHistory images;
    // Leads from an original cell to its copy, from there to what joining made of it, and on to
    // what the exchange put in its place. Two faces joined into one both name that one, an
    // untouched face names itself, and a removed edge names nothing.
    images.Modified = [&](const TopoDS_Shape& iOld, TopTools_ListOfShape& oImages) {
      const TopoDS_Shape copied = copy.ModifiedShape(iOld);
      if (history->IsRemoved(copied)) return;
      const TopTools_ListOfShape& modified = history->Modified(copied);
      if (modified.IsEmpty()) oImages.Append(untouched.ImageOf(copied));
      for (const TopoDS_Shape& image : modified) oImages.Append(untouched.ImageOf(image));
    };
    ResultExpectation expectation;
    expectation.Dimension = _Body->GetDimension();
    expectation.ClosedShells = expectation.Dimension == 3;
    if (expectation.Dimension == 3) expectation.Rest = {{untouched.Exchange(copy.Shape()), -1}};  // has the untouched faces
    // A journal of its own at first: the caller's gets its entries only once the faces have
    // passed, so a failed try leaves none behind for the next one to add to.
    const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(GetTopData()->GetSoftwareConfiguration()));
    ZorTemporary<ZorBody> result(ImportResult(GetFactory(), shape, {_Body}, images, expectation, journal));
    // Only faces that the original doesn't have are checked, which is why the untouched ones were
    // exchanged before.
    if (!AreFacesValid(FindFacesOnlyIn(ShapeOf(result.get()), ShapeOf(_Body))))
      ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllTopo);
    if (GetJournal()) journal->Duplicate(GetJournal(), 1);
    joined = result.release();
  });
  return joined;
}

int ZorTopSimplify::RunOperator() {
  ZorTopCheckType::IsBodyOneDimensionValid(_Body, 1, 3, 0);
  // Set first, so that there is a result even when both tries fail.
  SetResult(_Body);
  // The engine stumbles over some round faces. What can't be joined stays as it is, which is no failure.
  for (const bool onlyPlanes : {false, true}) try {
      // Null ends the loop, too: where nothing can be joined on all surfaces, planes alone offer
      // no more.
      if (ZorBody* const joined = Join(onlyPlanes)) SetResult(joined);
      break;
    } catch (const ZorXHContext&) {
    }
  return 0;
}

ZorTopSimplify* ZorCreateTopSimplify(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody) {
  return iFactory && iBody ? new ZorTopSimplify(iFactory, iTopData, iBody) : nullptr;
}

// Chooses no cells. What comes back is iBody itself when nothing was joined, so a caller mustn't
// take it for a new body.
ZorBody* ParallSimplif(ZorGeoFactory* iFactory, ZorTopData* iTopData, const ZorRawCollint&, ZorBody* iBody) {
  if (!iFactory || !iBody) return nullptr;
  ZorTopSimplify simplification(iFactory, iTopData, iBody);
  simplification.Run();
  return simplification.GetResult();
}

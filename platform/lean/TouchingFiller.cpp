#include "lean/TouchingFiller.h"

#include <BOPAlgo_Alerts.hxx>
#include <BOPDS_DS.hxx>
#include <BOPDS_FaceInfo.hxx>
#include <BOPDS_Iterator.hxx>
#include <BOPDS_Tools.hxx>
#include <BOPTools_AlgoTools2D.hxx>
#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_TEdge.hxx>
#include <BRep_Tool.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Message_ProgressScope.hxx>
#include <Precision.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <utility>
#include <vector>

#include "engine/EngineProgress.h"
#include "lean/DraftStrip.h"
#include "lean/MouldSkin.h"
#include "offset/MovedSheet.h"
#include "round/CurvesThrough.h"

namespace {

// The same pairs of cells, but for some of faces, or other cells, with those of a kind.
class SomePairs : public BOPDS_Iterator {
 public:
  template <class IsLeft>
  SomePairs(const BOPDS_Iterator& iAll, TopAbs_ShapeEnum iKind, const IsLeft& iIsLeft, TopAbs_ShapeEnum iOther = TopAbs_FACE)
      : BOPDS_Iterator(iAll) {
    BOPDS_VectorOfPair& pairs = myLists(BOPDS_Tools::TypeToInteger(iKind, iOther));
    BOPDS_VectorOfPair kept;
    for (const BOPDS_Pair& pair : pairs) {
      int cell, other;
      pair.Indices(cell, other);
      (iIsLeft(cell, other) ? Left : kept).Append(pair);
    }
    pairs = kept;
  }
  BOPDS_VectorOfPair Left;
};

double ToleranceOfCell(const TopoDS_Shape& iCell) {
  return iCell.ShapeType() == TopAbs_EDGE ? BRep_Tool::Tolerance(TopoDS::Edge(iCell)) : BRep_Tool::Tolerance(TopoDS::Face(iCell));
}

// An edge that a rough file draws off its faces doesn't touch all that lies near by. The engine would look there without end.
constexpr double MostMiss = 1e-3;

// Such edges are no wider than that as long as this is there.
class SlimEdges {
 public:
  explicit SlimEdges(const BOPDS_DS& iCells) {
    for (int index = 0; index < iCells.NbSourceShapes(); index++)
      if (const TopoDS_Shape& cell = iCells.Shape(index); cell.ShapeType() == TopAbs_EDGE)
        if (const Handle(BRep_TEdge) edge = Handle(BRep_TEdge)::DownCast(cell.TShape()); edge->Tolerance() > MostMiss) {
          _Wide.emplace_back(edge, edge->Tolerance());
          edge->Tolerance(MostMiss);
        }
  }
  ~SlimEdges() {
    for (const auto& [edge, tolerance] : _Wide) edge->Tolerance(tolerance);
  }
  SlimEdges(const SlimEdges&) = delete;
  SlimEdges& operator=(const SlimEdges&) = delete;

 private:
  std::vector<std::pair<Handle(BRep_TEdge), double>> _Wide;
};

// The engine looks for common points of an edge and a free-form face for tenths of a second, as long as many thousand steps take,
// and for many seconds where a line runs close beside the face; for those of others it needs much less.
int FindWorthwhileSteps(const TopoDS_Shape& iCell, const TopoDS_Shape& iOther) {
  constexpr int few = 1500, many = 20000;
  if (iCell.ShapeType() == iOther.ShapeType()) return few;
  const TopoDS_Shape& face = iCell.ShapeType() == TopAbs_FACE ? iCell : iOther;
  return GeomAdaptor_Surface(BRep_Tool::Surface(TopoDS::Face(face))).GetType() == GeomAbs_BSplineSurface ? many : few;
}

struct Corner {
  TopoDS_Vertex Vertex;
  gp_Vec Normal;
};
std::vector<Corner> CornersOf(const TopoDS_Face& iFace) {
  std::vector<Corner> corners;
  for (TopExp_Explorer each(iFace, TopAbs_EDGE); each.More(); each.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(each.Current());
    if (const auto border = BorderAt(edge, iFace, 0)) corners.push_back({TopExp::FirstVertex(edge, true), border->Normal});
  }
  return corners;
}

bool GoesAllRound(const TopoDS_Face& iFace) {
  for (TopExp_Explorer edge(iFace, TopAbs_EDGE); edge.More(); edge.Next())
    if (BRep_Tool::IsClosed(TopoDS::Edge(edge.Current()), iFace)) return true;
  return false;
}

bool IsRuled(const GeomAdaptor_Surface& iSurface) {
  const GeomAbs_SurfaceType type = iSurface.GetType();
  return type == GeomAbs_Cylinder || type == GeomAbs_Cone || type == GeomAbs_SurfaceOfExtrusion ||
         (type == GeomAbs_BSplineSurface && (iSurface.NbUPoles() == 2 || iSurface.NbVPoles() == 2));
}

bool HasBorderOn(const gp_Pln& iPlane, const TopoDS_Face& iFace) {
  constexpr int steps = 4;
  for (TopExp_Explorer each(iFace, TopAbs_EDGE); each.More(); each.Next()) {
    double first, last;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(TopoDS::Edge(each.Current()), first, last);
    for (int k = 0; k < steps && !curve.IsNull(); k++)
      if (iPlane.Distance(curve->Value(first + (last - first) * k / steps)) > MostMiss) return false;
  }
  return true;
}

// A plane crosses each ruling of a ruled surface once, unless that is flat and lies on it, and so does mostly a cylinder with a
// cone. On faces that don't go all the way round such lines end at borders.
enum class Meeting { OfPlanes, InArcs, Other };
Meeting FindMeeting(const TopoDS_Face& iFace, const TopoDS_Face& iOther) {
  const GeomAdaptor_Surface surface(BRep_Tool::Surface(iFace)), other(BRep_Tool::Surface(iOther));
  const bool isFlat = surface.GetType() == GeomAbs_Plane, isOtherFlat = other.GetType() == GeomAbs_Plane;
  if (isFlat && isOtherFlat) return Meeting::OfPlanes;
  const bool areRuled = isFlat        ? IsRuled(other) && !HasBorderOn(surface.Plane(), iOther)
                        : isOtherFlat ? IsRuled(surface) && !HasBorderOn(other.Plane(), iFace)
                                      : std::max(surface.GetType(), other.GetType()) == GeomAbs_Cone &&
                                            std::min(surface.GetType(), other.GetType()) == GeomAbs_Cylinder;
  return areRuled && !GoesAllRound(iFace) && !GoesAllRound(iOther) ? Meeting::InArcs : Meeting::Other;
}

// Where faces meet in a ring, the engine may follow it twice, and stumbles over that later. One round is enough; the curves on
// both faces come from it.
void EndAfterOneRound(BOPDS_Curve& ioMeeting) {
  constexpr double near = 1e-4;  // of the width: the second round isn't drawn as the first one
  const auto curve = Handle(Geom_BSplineCurve)::DownCast(ioMeeting.Curve().Curve());
  if (curve.IsNull()) return;
  const double first = curve->FirstParameter(), last = curve->LastParameter();
  const auto distance = [&](double iPart, double iOther) {
    return curve->Value(first + iPart * (last - first)).Distance(curve->Value(first + iOther * (last - first)));
  };
  const double gap = distance(0, 0.5), most = near * distance(0, 0.25);
  if (distance(0, 1) > Precision::Confusion() || std::max(gap, distance(0.25, 0.75)) > most) return;
  const auto round = Handle(Geom_BSplineCurve)::DownCast(curve->Copy());
  round->Segment(first, (first + last) / 2);
  round->SetPole(round->NbPoles(), curve->Value(first));
  ioMeeting.SetCurve({round, nullptr, nullptr, ioMeeting.Curve().Tolerance() + gap, ioMeeting.Curve().TangentialTolerance()});
}

bool IsFreeForm(const TopoDS_Face& iFace) {
  return GeomAdaptor_Surface(BRep_Tool::Surface(iFace)).GetType() >= GeomAbs_BezierSurface;
}

// Not so where they lie on each other.
bool LiesOnOneSide(const TopoDS_Face& iFace, const TopoDS_Face& iOther) {
  constexpr int steps = 16;
  constexpr double near = 1e-5;
  MovedSheet sheet;
  sheet.Set(BRep_Tool::Surface(iOther));
  ParamBox box{};
  BRepTools::UVBounds(iOther, box.LowU, box.HighU, box.LowV, box.HighV);
  sheet.Middle = box.At(0.5, 0.5);
  gp_XY place = sheet.Middle;
  double low = 0, high = 0;
  const bool crosses = AnyPlace(
      iFace,
      [&](const gp_Pnt& iPoint, const gp_Vec&) {
        const MovedSheet::Foot foot = sheet.FindFoot(iPoint.XYZ(), place);
        const double height = (iPoint.XYZ() - foot.Point) * foot.Normal;
        low = std::min(low, height);
        high = std::max(high, height);
        return low < -near && high > near;
      },
      false, steps);
  return !crosses && high - low > near;
}

// The curve of an edge on an open spline surface, through places that are found one from the other. Null where it would miss the
// edge, or leave the surface.
Handle(Geom2d_Curve) DrawOnSpline(const TopoDS_Edge& iEdge, const Handle(Geom_Surface) & iSurface) {
  constexpr int fewest = 8, most = 128;
  if (GeomAdaptor_Surface(iSurface).GetType() != GeomAbs_BSplineSurface || iSurface->IsUClosed() || iSurface->IsVClosed())
    return {};
  double first = 0, last = 0;
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(iEdge, first, last);
  if (curve.IsNull()) return {};
  MovedSheet sheet;
  sheet.Set(iSurface);
  ParamBox box{};
  iSurface->Bounds(box.LowU, box.HighU, box.LowV, box.HighV);
  sheet.Middle = box.At(0.5, 0.5);
  const double tolerance = BRep_Tool::Tolerance(iEdge);
  gp_XY start = sheet.Middle;
  if (const gp_XYZ point = curve->Value(first).XYZ(); (sheet.FindFoot(point, start).Point - point).Modulus() > tolerance)
    return {};
  for (int steps = fewest; steps <= most; steps *= 2) {
    std::vector<gp_Pnt2d> places;
    gp_XY place = start;
    for (int k = 0; k <= steps; k++) {
      sheet.FindFoot(curve->Value(first + (last - first) * k / steps).XYZ(), place);
      if (place.X() < box.LowU || place.X() > box.HighU || place.Y() < box.LowV || place.Y() > box.HighV) return {};
      places.emplace_back(place);
    }
    const Handle(Geom2d_Curve) drawn = CurveThrough(places, first, last);
    double miss = 0;
    for (int k = 0; k <= 2 * steps; k++) {
      const double param = first + (last - first) * k / (2 * steps);
      miss = std::max(miss, curve->Value(param).Distance(gp_Pnt(sheet.Value(drawn->Value(param).XY()))));
    }
    if (miss < tolerance) return drawn;
  }
  return {};
}

}  // namespace

bool TouchingFiller::Intersect(const TopTools_ListOfShape& iArguments, const TopTools_ListOfShape& iTools) {
  for (const TopTools_ListOfShape* const shapes : {&iArguments, &iTools})
    for (const TopoDS_Shape& shape : *shapes) AddArgument(shape);
  SetNonDestructive(true);
  Perform(EngineProgress());
  return !HasErrors();
}

void TouchingFiller::PerformInternal(const Message_ProgressRange& iRange) {
  if (IntersectCells(iRange) && !CompleteCurves()) AddError(new BOPAlgo_AlertIntersectionFailed);
}

// The steps of the engine, which leaves no room for one between them.
bool TouchingFiller::IntersectCells(const Message_ProgressRange& iRange) {
  using Filler = TouchingFiller;
  constexpr int steps = 14;
  Message_ProgressScope progress(iRange, nullptr, steps);
  using Step = void (Filler::*)(const Message_ProgressRange&);
  const auto run = [&](Step iStep) {
    (this->*iStep)(progress.Next());
    return !HasErrors();
  };
  const auto runAndUnite = [&](Step iStep) {
    const bool isDone = run(iStep);
    if (isDone) UpdatePaveBlocksWithSDVertices();
    return isDone;
  };
  if (!run(&Filler::Init) || !run(&Filler::Prepare) || !run(&Filler::PerformVV) || !runAndUnite(&Filler::PerformVE) ||
      !runAndUnite(&Filler::PerformEE))
    return false;
  // Strips that cross each other all over leave nothing sound, and comparing each crossing with each face takes minutes, as does
  // making cells of what they are cut into.
  const auto endIfMany = [&](int iCrossings) {
    constexpr int many = 1000;
    if (iCrossings > std::max(many, myDS->NbSourceShapes() / 2)) AddError(new BOPAlgo_AlertIntersectionFailed);
    return HasErrors();
  };
  if (endIfMany(myDS->InterfEE().Length()) || !runAndUnite(&Filler::PerformVF) || !runAndUnite(&Filler::PerformEF) ||
      endIfMany(myDS->InterfEF().Length() / 2))
    return false;
  UpdateInterfsWithSDVertices();
  if (!run(&Filler::RepeatIntersection) || !run(&Filler::ForceInterfEE) || !run(&Filler::ForceInterfEF) ||
      !run(&Filler::PerformFF))
    return false;
  UpdateBlocksWithSharedVertices();
  myDS->RefineFaceInfoIn();
  if (!runAndUnite(&Filler::MakeSplitEdges) || !run(&Filler::MakeBlocks)) return false;
  CheckSelfInterference();
  UpdateInterfsWithSDVertices();
  myDS->ReleasePaveBlocks();
  myDS->RefineFaceInfoOn();
  RemoveMicroEdges();
  DrawOnSplines();
  return run(&Filler::MakePCurves) && run(&Filler::ProcessDE);
}

template <class Visit>
void TouchingFiller::VisitEdgesOnFaces(const Visit& iVisit) const {
  for (int index = 0; index < myDS->NbSourceShapes(); index++) {
    if (myDS->ShapeInfo(index).ShapeType() != TopAbs_FACE || !myDS->HasFaceInfo(index)) continue;
    const TopoDS_Face& face = TopoDS::Face(myDS->Shape(index));
    const BOPDS_FaceInfo& info = myDS->FaceInfo(index);
    for (const BOPDS_IndexedMapOfPaveBlock* const pieces : {&info.PaveBlocksOn(), &info.PaveBlocksIn(), &info.PaveBlocksSc()})
      for (int piece = 1; piece <= pieces->Extent(); piece++) {
        if (!(*pieces)(piece)->HasEdge()) continue;
        const TopoDS_Edge& edge = TopoDS::Edge(myDS->Shape((*pieces)(piece)->Edge()));
        if (!BRep_Tool::Degenerated(edge) && !BOPTools_AlgoTools2D::HasCurveOnSurface(edge, face)) iVisit(edge, face);
      }
  }
}

void TouchingFiller::DrawOnSplines() const {
  const BRep_Builder make;
  VisitEdgesOnFaces([&](const TopoDS_Edge& iEdge, const TopoDS_Face& iFace) {
    if (const Handle(Geom2d_Curve) curve = DrawOnSpline(iEdge, BRep_Tool::Surface(iFace)); !curve.IsNull())
      make.UpdateEdge(iEdge, curve, iFace, BRep_Tool::Tolerance(iEdge));
  });
}

bool TouchingFiller::CompleteCurves() const {
  bool areComplete = true;
  VisitEdgesOnFaces([&](const TopoDS_Edge& iEdge, const TopoDS_Face& iFace) {
    BOPTools_AlgoTools2D::BuildPCurveForEdgeOnFace(iEdge, iFace, myContext);
    areComplete = areComplete && BOPTools_AlgoTools2D::HasCurveOnSurface(iEdge, iFace);
  });
  return areComplete;
}

void TouchingFiller::PerformEF(const Message_ProgressRange& iRange) {
  _Bounds.clear();
  const SomePairs some(*myIterator, TopAbs_EDGE, [this](int iCell, int iOther) {
    return myDS->Shape(iCell).ShapeType() == TopAbs_EDGE ? !MayMeet(iCell, iOther) : !MayMeet(iOther, iCell);
  });
  *myIterator = some;
  const SlimEdges slim(*myDS);
  BOPAlgo_PaveFiller::PerformEF(iRange);
}

void TouchingFiller::PerformFF(const Message_ProgressRange& iRange) {
  KnowBordersOnFaces();
  SomePairs* const some = new SomePairs(*myIterator, TopAbs_FACE, [this](int iFace, int iOther) {
    switch (FindMeeting(TopoDS::Face(myDS->Shape(iFace)), TopoDS::Face(myDS->Shape(iOther)))) {
      case Meeting::OfPlanes:
        return false;  // that is quick
      case Meeting::InArcs:
        return MeetAtBorders(iFace, iOther);
      default:
        return OnlyTouch(iFace, iOther) || StayApart(iFace, iOther) || LieSideBySide(iFace, iOther);
    }
  });
  delete myIterator;  // the filler owns it
  myIterator = some;
  BOPDS_VectorOfInterfFF& found = myDS->InterfFF();
  if (!some->Left.IsEmpty()) found.SetIncrement(some->Left.Length());  // without one it can't grow
  BOPAlgo_PaveFiller::PerformFF(iRange);
  for (BOPDS_InterfFF& meeting : found)
    for (BOPDS_Curve& curve : meeting.ChangeCurves()) EndAfterOneRound(curve);
  for (const BOPDS_Pair& pair : some->Left) {
    int face, other;
    pair.Indices(face, other);
    found.Appended().SetIndices(face, other);
  }
}

void TouchingFiller::KnowBordersOnFaces() const {
  TColStd_MapOfInteger faces;
  for (myIterator->Initialize(TopAbs_FACE, TopAbs_FACE); myIterator->More(); myIterator->Next()) {
    int face, other;
    myIterator->Value(face, other);
    faces.Add(face);
    faces.Add(other);
  }
  myDS->UpdateFaceInfoOn(faces);
  myDS->UpdateFaceInfoIn(faces);
}

TouchingFiller::CommonBorders TouchingFiller::FindCommonBorders(int iFace, int iOther) const {
  TColStd_MapOfInteger known, common;
  BOPDS_IndexedMapOfPaveBlock pieces;
  BOPDS_MapOfPaveBlock commonPieces;
  myDS->SubShapesOnIn(iFace, iOther, known, common, pieces, commonPieces);
  std::map<int, int> next;  // from each vertex towards one that stands for all that are joined
  const auto lastOf = [&](int iVertex) {
    while (next.try_emplace(iVertex, iVertex).first->second != iVertex) iVertex = next[iVertex];
    return iVertex;
  };
  for (TColStd_MapOfInteger::Iterator vertex(common); vertex.More(); vertex.Next()) lastOf(vertex.Value());
  for (BOPDS_MapOfPaveBlock::Iterator piece(commonPieces); piece.More(); piece.Next()) {
    int first, last;
    piece.Value()->Indices(first, last);
    next[lastOf(first)] = lastOf(last);
  }
  return {static_cast<int>(std::ranges::count_if(next, [](const auto& iEntry) { return iEntry.first == iEntry.second; })),
          commonPieces.Extent()};
}

// Whether pieces of borders join all vertices that two faces have in common. A further arc would end at one that they don't.
bool TouchingFiller::MeetAtBorders(int iFace, int iOther) const { return FindCommonBorders(iFace, iOther).Parts <= 1; }

// Whether faces of any form meet along such pieces alone, since one of them lies on one side of the other. Where their surfaces
// meet along a border the engine compares each step on that with all others, and where free forms touch in a corner it may take
// minutes.
bool TouchingFiller::LieSideBySide(int iFace, int iOther) const {
  const TopoDS_Face &face = TopoDS::Face(myDS->Shape(iFace)), &other = TopoDS::Face(myDS->Shape(iOther));
  if (GoesAllRound(face) || GoesAllRound(other)) return false;
  const CommonBorders common = FindCommonBorders(iFace, iOther);
  return common.Parts == 1 && (common.Pieces > 0 || (IsFreeForm(face) && IsFreeForm(other))) &&
         (LiesOnOneSide(face, other) || LiesOnOneSide(other, face));
}

// Another line between them would end on the border of one, and borders are intersected by now.
bool TouchingFiller::OnlyTouch(int iFace, int iOther) const {
  const std::vector<Corner> corners = CornersOf(TopoDS::Face(myDS->Shape(iFace))),
                            others = CornersOf(TopoDS::Face(myDS->Shape(iOther)));
  const bool isTouching = std::ranges::any_of(corners, [&](const Corner& iCorner) {
    return std::ranges::any_of(others, [&](const Corner& iOtherCorner) {
      return iCorner.Vertex.IsSame(iOtherCorner.Vertex) && (iCorner.Normal ^ iOtherCorner.Normal).Magnitude() < SmoothCorner;
    });
  });
  return isTouching && !myDS->HasInterfShapeSubShapes(iFace, iOther) && !myDS->HasInterfShapeSubShapes(iOther, iFace) &&
         !myDS->HasInterfSubShapes(iFace, iOther);
}

// For a straight edge and a flat face that is found at once.
bool TouchingFiller::MayMeet(int iEdge, int iFace) {
  const TopoDS_Edge& edge = TopoDS::Edge(myDS->Shape(iEdge));
  const TopoDS_Face& face = TopoDS::Face(myDS->Shape(iFace));
  const GeomAdaptor_Surface surface(BRep_Tool::Surface(face));
  if (surface.GetType() != GeomAbs_Plane || BRep_Tool::Degenerated(edge) || BRepAdaptor_Curve(edge).GetType() != GeomAbs_Line)
    return !StayApart(iEdge, iFace);
  const gp_Pnt first = BRep_Tool::Pnt(TopExp::FirstVertex(edge)), last = BRep_Tool::Pnt(TopExp::LastVertex(edge));
  const gp_Pln plane = surface.Plane();
  const gp_Vec out(plane.Axis().Direction());
  const double from = out * gp_Vec(plane.Location(), first), to = out * gp_Vec(plane.Location(), last),
               gap = std::min(ToleranceOfCell(edge) + ToleranceOfCell(face), MostMiss) + myFuzzyValue;
  if (std::min(std::abs(from), std::abs(to)) <= gap) return true;
  if (from * to > 0) return false;
  Bnd_Box place = myDS->ShapeInfo(iFace).Box();
  place.Enlarge(gap);
  return !place.IsOut(first.Translated(gp_Vec(first, last) * (from / (from - to))));
}

bool TouchingFiller::StayApart(int iCell, int iOther) {
  const TopoDS_Shape &cell = myDS->Shape(iCell), &other = myDS->Shape(iOther);
  for (const TopoDS_Shape& each : {cell, other})
    if (each.ShapeType() == TopAbs_EDGE && BRep_Tool::Degenerated(TopoDS::Edge(each))) return false;
  const double gap = std::min(ToleranceOfCell(cell) + ToleranceOfCell(other), MostMiss) + myFuzzyValue;
  TopTools_IndexedMapOfShape cells;
  TopExp::MapShapes(cell, cells);
  std::vector<CommonVertex> common;
  for (TopExp_Explorer edge(other, TopAbs_EDGE); edge.More(); edge.Next())
    if (cells.Contains(edge.Current())) return false;
  constexpr double slim = 2e-3;  // so far from it they may still touch where they part at a slim angle
  const auto addCommon = [&](const TopoDS_Vertex& iVertex) {
    common.push_back({BRep_Tool::Pnt(iVertex).XYZ(), BRep_Tool::Tolerance(iVertex) + gap + slim});
  };
  for (TopExp_Explorer each(other, TopAbs_VERTEX); each.More(); each.Next())
    if (const TopoDS_Vertex& vertex = TopoDS::Vertex(each.Current()); cells.Contains(vertex)) addCommon(vertex);
  // An edge may end on a face without having a vertex in common with it: that is known by now.
  if (cell.ShapeType() != other.ShapeType()) {
    const auto [edge, face] = cell.ShapeType() == TopAbs_EDGE ? std::pair(iCell, iOther) : std::pair(iOther, iCell);
    for (const int end : myDS->ShapeInfo(edge).SubShapes())
      if (myDS->HasInterf(end, face) || myDS->HasInterfShapeSubShapes(end, face)) addCommon(TopoDS::Vertex(myDS->Shape(end)));
  }
  return AreApart(_Bounds.try_emplace(iCell, cell).first->second, _Bounds.try_emplace(iOther, other).first->second, gap, common,
                  FindWorthwhileSteps(cell, other));
}

bool LinesFiller::IsElsewhere(const TopoDS_Shape& iLine, const TopoDS_Shape& iCell) const {
  const TopoDS_Shape* const face = _Faces.Seek(iLine);
  if (!face) return false;
  TopTools_IndexedMapOfShape cells;
  TopExp::MapShapes(*face, cells);
  return !cells.Contains(iCell);
}

void LinesFiller::LeaveOut(TopAbs_ShapeEnum iKind) {
  const SomePairs some(
      *myIterator, TopAbs_EDGE,
      [this](int iCell, int iOther) {
        const TopoDS_Shape &cell = myDS->Shape(iCell), &other = myDS->Shape(iOther);
        return IsElsewhere(cell, other) || IsElsewhere(other, cell);
      },
      iKind);
  *myIterator = some;
}

void LinesFiller::PerformEE(const Message_ProgressRange& iRange) {
  LeaveOut(TopAbs_EDGE);
  BOPAlgo_PaveFiller::PerformEE(iRange);
}

void LinesFiller::PerformEF(const Message_ProgressRange& iRange) {
  LeaveOut(TopAbs_FACE);
  BOPAlgo_PaveFiller::PerformEF(iRange);
}

#include "engine/ZorEngineBridge.h"

#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepClass3d_SolidClassifier.hxx>
#include <BRepLib.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <Geom2d_Curve.hxx>
#include <Geom_Circle.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_Plane.hxx>
#include <Precision.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>

#include "engine/CleanOutlines.h"
#include "engine/PlainFaces.h"
#include "engine/PreciseTraces.h"
#include "engine/TightCorners.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeImport.h"
#include "engine/ZorShapeParts.h"
#include "system/ZorNamedErrors.h"

namespace {

// Where a plane cuts a cylinder squarely but for a hair, files have an ellipse with equal axes. The engine misses places on it,
// and then can't divide the cylinder. Null for other curves.
Handle(Geom_Circle) FindCircle(const Handle(Geom_Curve) & iCurve) {
  constexpr double hair = 1e-9;
  const auto ellipse = Handle(Geom_Ellipse)::DownCast(iCurve);
  if (ellipse.IsNull() || ellipse->MajorRadius() - ellipse->MinorRadius() > hair) return {};
  return new Geom_Circle(ellipse->Position(), ellipse->MajorRadius());
}

// Edges may have curves on surfaces alone. The given shape stays as it is.
TopoDS_Shape CompleteCurvesOfShape(const TopoDS_Shape& iShape) {
  double low = 0, high = 0;
  const bool isComplete = std::ranges::none_of(EdgesIn(iShape), [&](const TopoDS_Edge& iEdge) {
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(iEdge, low, high);
    return curve.IsNull() ? !BRep_Tool::Degenerated(iEdge) : !FindCircle(curve).IsNull();
  });
  if (isComplete) return iShape;
  const TopoDS_Shape copy = BRepBuilderAPI_Copy(iShape, false, false).Shape();
  BRepLib::BuildCurves3d(copy);
  for (const TopoDS_Edge& edge : EdgesIn(copy)) {
    TopLoc_Location place;
    if (const Handle(Geom_Circle) circle = FindCircle(BRep_Tool::Curve(edge, place, low, high)); !circle.IsNull())
      BRep_Builder().UpdateEdge(edge, circle, place, BRep_Tool::Tolerance(edge));
  }
  return copy;
}

// The parts of an assembly have places of their own. Operators look at their geometry alone, so that moves there instead. Parts
// in one place may share cells and move together.
TopoDS_Shape MoveToPlace(const TopoDS_Shape& iShape) {
  struct Group {
    TopLoc_Location Place;
    TopoDS_Compound Unmoved;
    std::vector<TopoDS_Shape> Moved;
    std::size_t Taken = 0;
  };
  const std::vector<TopoDS_Shape> parts = PartsOf(iShape);
  if (std::ranges::all_of(parts, [](const TopoDS_Shape& iPart) { return iPart.Location().IsIdentity(); })) return iShape;
  const BRep_Builder builder;
  std::vector<Group> groups;
  const auto groupOf = [&](const TopoDS_Shape& iPart) {
    const auto group = std::ranges::find(groups, iPart.Location(), &Group::Place);
    if (group != groups.end()) return group;
    builder.MakeCompound(groups.emplace_back(Group{iPart.Location(), {}, {}}).Unmoved);
    return groups.end() - 1;
  };
  for (const TopoDS_Shape& part : parts) builder.Add(groupOf(part)->Unmoved, part.Located(TopLoc_Location()));
  for (Group& group : groups)
    group.Moved =
        PartsOf(group.Place.IsIdentity() ? group.Unmoved
                                         : BRepBuilderAPI_Transform(group.Unmoved, group.Place.Transformation(), true).Shape());
  TopoDS_Compound all;
  builder.MakeCompound(all);
  for (const TopoDS_Shape& part : parts) {
    const auto group = groupOf(part);
    builder.Add(all, group->Moved[group->Taken++]);
  }
  return all;
}

// What a face adds to six times the volume round the origin: a flat patch over its border, and a cap on it where it is curved.
struct RoughShare {
  double Patch = 0, Cap = 0;
  bool IsClear = true;  // the cap tells nothing otherwise
};
RoughShare EstimateShare(const TopoDS_Face& iFace, const gp_XYZ& iOrigin) {
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(iFace);
  const bool isFlat = surface->IsKind(STANDARD_TYPE(Geom_Plane));
  gp_XYZ sum, turn;
  gp_XY middle, low(RealLast(), RealLast()), high(RealFirst(), RealFirst());
  int count = 0;
  for (TopExp_Explorer edge(iFace, TopAbs_EDGE); edge.More(); edge.Next()) {
    double from = 0, to = 0;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(TopoDS::Edge(edge.Current()), from, to);
    if (curve.IsNull()) continue;
    if (edge.Current().Orientation() == TopAbs_REVERSED) std::swap(from, to);
    gp_XYZ last = curve->Value(from).XYZ() - iOrigin;
    for (const double ratio : {0.5, 1.0}) {
      const gp_XYZ next = curve->Value(from + ratio * (to - from)).XYZ() - iOrigin;
      turn += last ^ next;
      sum += next;
      count++;
      last = next;
    }
    if (isFlat) continue;
    const Handle(Geom2d_Curve) inParameters = BRep_Tool::CurveOnSurface(TopoDS::Edge(edge.Current()), iFace, from, to);
    middle += 2 * inParameters->Value((from + to) / 2).XY();
    for (const double param : {from, (from + to) / 2, to}) {
      const gp_Pnt2d place = inParameters->Value(param);
      low = {std::min(low.X(), place.X()), std::min(low.Y(), place.Y())};
      high = {std::max(high.X(), place.X()), std::max(high.Y(), place.Y())};
    }
  }
  if (count == 0) return {};
  RoughShare share{sum * turn / count};
  if (isFlat) return share;
  // Two thirds of the height, as under a hemisphere.
  share.Cap = 2 * turn * (surface->Value(middle.X() / count, middle.Y() / count).XYZ() - iOrigin - sum / count);
  // A face that goes round further than a half circle is no cap.
  constexpr double MostTurn = 0.55;
  share.IsClear = !(surface->IsUPeriodic() && high.X() - low.X() > MostTurn * surface->UPeriod()) &&
                  !(surface->IsVPeriodic() && high.Y() - low.Y() > MostTurn * surface->VPeriod());
  return share;
}

// A rough volume is mostly clear. Only where caps could outweigh it the engine is asked, which takes ten times as long.
bool IsInsideOut(const TopoDS_Shape& iSolid) {
  const gp_XYZ origin = BRep_Tool::Pnt(TopoDS::Vertex(TopExp_Explorer(iSolid, TopAbs_VERTEX).Current())).XYZ();
  double volume = 0, doubt = 0;
  bool isClear = true;
  for (TopExp_Explorer face(iSolid, TopAbs_FACE); isClear && face.More(); face.Next()) {
    const RoughShare share = EstimateShare(TopoDS::Face(face.Current()), origin);
    volume += share.Patch + share.Cap;
    doubt += std::abs(share.Cap);
    isClear = share.IsClear;
  }
  if (isClear && std::abs(volume) > doubt) return volume < 0;
  BRepClass3d_SolidClassifier classifier(iSolid);
  classifier.PerformInfinitePoint(Precision::Confusion());
  return classifier.State() == TopAbs_IN;
}

// Solids must be closed. One whose faces all look inwards, as hand-made ones do at times, is meant the other way round. The
// engine may also say so by a sign of the solid itself, which its faces take over here.
TopoDS_Shape OrientSolids(const TopoDS_Shape& iShape) {
  std::vector<TopoDS_Shape> parts = PartsOf(iShape);
  bool hasTurned = false;
  for (TopoDS_Shape& part : parts) {
    if (part.ShapeType() != TopAbs_SOLID) continue;
    if (HasFreeEdges(part)) ZorRaise(ZorErrors::TopOpInNonConnectedBody);
    const bool isInsideOut = IsInsideOut(part);
    if (!isInsideOut && part.Orientation() != TopAbs_REVERSED) continue;
    TopoDS_Solid turned;
    BRep_Builder().MakeSolid(turned);
    for (TopoDS_Iterator shell(part); shell.More(); shell.Next())
      BRep_Builder().Add(turned, isInsideOut ? shell.Value().Reversed() : shell.Value());
    part = turned;
    hasTurned = true;
  }
  if (!hasTurned) return iShape;
  TopoDS_Compound whole;
  BRep_Builder().MakeCompound(whole);
  for (const TopoDS_Shape& part : parts) BRep_Builder().Add(whole, part);
  return whole;
}

// Readers of files tell from a ray that begins on the first face whether a solid is inside out. Where skin lies on skin, as on a
// fin without thickness, it meets nothing, and they turn a solid that was right. The largest face goes first then.
TopoDS_Shape ArrangeForReaders(const TopoDS_Shape& iSolid) {
  const BRep_Builder builder;
  const auto isMisread = [&](const TopoDS_Shape& iShell) {
    TopoDS_Solid alone;
    builder.MakeSolid(alone);
    builder.Add(alone, iShell);
    BRepClass3d_SolidClassifier classifier(alone);
    classifier.PerformInfinitePoint(Precision::Confusion());
    return classifier.State() == TopAbs_IN;
  };
  std::vector<TopoDS_Shape> shells = PartsOfKind(iSolid, TopAbs_SHELL);
  if (shells.empty() || !isMisread(shells[0])) return iSolid;
  std::vector<TopoDS_Shape> faces = PartsOfKind(shells[0], TopAbs_FACE);
  const auto size = [](const TopoDS_Shape& iFace) {
    Bnd_Box box;
    BRepBndLib::AddClose(iFace, box);
    return box.SquareExtent();
  };
  const auto largest = std::ranges::max_element(faces, {}, size);
  std::rotate(faces.begin(), largest, largest + 1);
  TopoDS_Shell shell;
  builder.MakeShell(shell);
  for (const TopoDS_Shape& face : faces) builder.Add(shell, face);
  shell.Closed(shells[0].Closed());
  if (isMisread(shell)) return iSolid;
  shells[0] = shell;
  TopoDS_Solid arranged;
  builder.MakeSolid(arranged);
  for (const TopoDS_Shape& part : shells) builder.Add(arranged, part);
  return arranged;
}

}  // namespace

ZorBody* ZorCreateBodyFromShape(ZorGeoFactory* iFactory, const TopoDS_Shape& iShape) {
  if (!iFactory || PartsOf(iShape).empty()) ZorRaise(ZorErrors::TopOpInNull);
  ZorBody* body = nullptr;
  CallEngine("import of a shape", [&] {
    const TopoDS_Shape divided =
        DivideClosed(DrawTracesPrecisely(MeetInCorners(CleanOutlines(CompleteCurvesOfShape(MoveToPlace(iShape)))))).Shape;
    if (divided.IsNull()) ZorRaise(ZorErrors::TopOpInNonConnectedBody);
    ZorShapeImport import(iFactory);
    body = import.ImportBody(OrientSolids(MakeFacesPlain(divided)));
    import.Keep();
  });
  return body;
}

ZorHandle<ZorQelDiagnosis> ZorGetWarningOfBody(const ZorBody* iBody) {
  bool isSound = true;
  if (iBody) CallEngine("check of a body", [&] { isSound = BRepCheck_Analyzer(ShapeOf(iBody)).IsValid(); });
  if (isSound) return {};
  return ZorHandle<ZorQelDiagnosis>::Adopt(new ZorQelDiagnosis("TopOpInInvalidBody", "ZorTopologicalOperators"));
}

TopoDS_Shape ZorGetShapeOfBody(const ZorBody* iBody) {
  if (!iBody) return {};
  TopoDS_Shape shape = ShapeOf(iBody);
  CallEngine("shape of a body", [&] {
    if (shape.ShapeType() == TopAbs_SOLID) shape = ArrangeForReaders(shape);
  });
  return shape;
}

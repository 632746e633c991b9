/*
 * Splits the move of a plane in two when it must go another distance than its smooth neighbours.
 * The constructor finds such planes and records how far the neighbours go and what remains;
 * GetFirstMoves hands out moves in which those planes keep pace with them. Once the solid has
 * moved that way, Finish takes one plane after the other, and Raise sweeps its image over the
 * remaining distance and adds or cuts away that volume. Solid and image map in MovedFacesResult
 * are carried from step to step, so each step must update both.
 */
#include "offset/SteppedFaces.h"

#include <BRepAdaptor_Curve2d.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepGProp.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRep_Tool.hxx>
#include <GProp_GProps.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>

#include "engine/EngineProgress.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"
#include "offset/Resurfaced.h"
#include "topology/ZorBodyTable.h"

static constexpr double SmoothStepAngle = M_PI / 360;

static constexpr double SweptSlack = 0.01;  // of what a plane sweeps

// Only used to check a boolean, so a relative error of 1e-5 will do, and Raise allows for it. The
// sign depends on orientation and is dropped.
static double RoughVolumeOf(const TopoDS_Shape& iShape) {
  GProp_GProps properties;
  BRepGProp::VolumeProperties(iShape, properties, 1e-5, false);
  return std::abs(properties.Mass());
}

static bool IsPlane(const TopoDS_Face& iFace) { return BRepAdaptor_Surface(iFace, false).GetType() == GeomAbs_Plane; }

// Of two faces that part, the one steps whose way is the rarer one in the solid.
SteppedFaces::SteppedFaces(const ZorBody* iSolid, const FaceMoves& iMoves) : _Moves(iMoves) {
  if (iSolid->GetDimension() != 3) return;
  const ZorBodyTable& table = iSolid->GetTable();
  std::vector<double> ways;
  // In the order of the table's faces, so that a face number from the table is an index here too.
  for (const ZorFace* face : table.Faces()) ways.push_back(iMoves.Offset(TopoDS::Face(ShapeOf(face))));
  for (int edge = 0; edge < std::ssize(table.Edges()); edge++) {
    const auto uses = table.FacesOf(edge);
    if (uses.size() != 2 || std::abs(ways[uses[0].Face] - ways[uses[1].Face]) <= iMoves.Tolerance) continue;
    ZorTopSharpness sharpness;
    table.Edges()[edge]->GetSharpness(nullptr, table.Faces()[uses[0].Face], table.Faces()[uses[1].Face], sharpness, nullptr,
                                      nullptr, SmoothStepAngle);
    if (sharpness.Kind != 2) continue;
    int rare = uses[0].Face, common = uses[1].Face;
    // Counted over the whole solid, by exact value. If five faces go 3 and one goes 1, that one
    // steps, with First 3 and Rest -2. On a tie the first face of the edge steps.
    if (std::ranges::count(ways, ways[rare]) > std::ranges::count(ways, ways[common])) std::swap(rare, common);
    const TopoDS_Face face = TopoDS::Face(ShapeOf(table.Faces()[rare]));
    // A plane may have several such edges but steps once, as the first one found says. Other
    // surfaces get no step, since Raise can only sweep planes.
    const bool isKnown = std::ranges::any_of(_Steps, [&](const Step& iStep) { return iStep.Face.IsSame(face); });
    if (!isKnown && IsPlane(face)) _Steps.push_back({face, ways[common], ways[rare] - ways[common]});
  }
}

FaceMoves SteppedFaces::GetFirstMoves() const {
  // The functions set here capture this object, which itself only refers to the moves it was made
  // with, so both must outlive the result.
  FaceMoves moves = _Moves;
  moves.Offset = [this](const TopoDS_Face& iFace) {
    const auto step = std::ranges::find_if(_Steps, [&](const Step& iStep) { return iStep.Face.IsSame(iFace); });
    return step == _Steps.end() ? _Moves.Offset(iFace) : step->First;
  };
  moves.GoesOnAlone = [this](const TopoDS_Face& iFace) {
    return std::ranges::any_of(_Steps, [&](const Step& iStep) { return iStep.Face.IsSame(iFace); });
  };
  return moves;
}

// Whether a ball has rolled round an edge of the face. With the rest of its way the face would part from that, and leave a rim.
static bool HasRolledEdge(const TopoDS_Face& iFace, const MovedFacesResult& iMoved) {
  return std::ranges::any_of(EdgesIn(iFace), [&](const TopoDS_Edge& iEdge) {
    const TopTools_ListOfShape* const images = iMoved.Images.Seek(iEdge);
    return images && std::any_of(images->begin(), images->end(),
                                 [](const TopoDS_Shape& iImage) { return iImage.ShapeType() == TopAbs_FACE; });
  });
}

// Taken at the middle of the edge, in the parameters of the face. The face's orientation is
// ignored, so the sign means nothing and the caller uses the absolute cosine.
static gp_Dir NormalBeside(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace) {
  const BRepAdaptor_Curve2d curve(iEdge, iFace);
  const gp_Pnt2d place = curve.Value((curve.FirstParameter() + curve.LastParameter()) / 2);
  gp_Pnt point;
  gp_Vec du, dv;
  BRepAdaptor_Surface(iFace, false).D1(place.X(), place.Y(), point, du, dv);
  return du.Crossed(dv);
}

// What a plane sweeps: a prism, but beside faces that meet the plane at an edge and lean. These go on with it. Null where they
// can't.
static TopoDS_Shape SweepLeaning(const TopTools_IndexedDataMapOfShapeListOfShape& iFacesAround, const TopoDS_Face& iPlane,
                                 const gp_Vec& iWay) {
  constexpr double upright = 1e-6, flattest = 0.2;  // cosine and sine between the plane and a face
  BRepPrimAPI_MakePrism prism(iPlane, iWay);
  std::vector<NewSurface> sides;
  double reach = 0;
  for (const TopoDS_Edge& edge : EdgesIn(iPlane))
    for (const TopoDS_Shape& next : iFacesAround.FindFromKey(edge)) {
      const double cosine = NormalBeside(edge, TopoDS::Face(next)).Dot(gp_Dir(iWay)), sine = std::sqrt(1 - cosine * cosine);
      // An upright face needs nothing, as the prism's wall already goes on with it. The plane
      // itself is also among the faces at its edge: its sine is 0, so it drops out here. The
      // negated comparison drops it too when rounding lifts the cosine above 1 and the sine is not
      // a number.
      if (std::abs(cosine) < upright || !(sine >= flattest)) continue;
      sides.push_back({prism.Generated(edge).First(), BRep_Tool::Surface(TopoDS::Face(next))});
      // How far a leaning wall shifts sideways over the way: for a face at 45 degrees and a way of
      // 2 it is 2. The largest shift counts.
      reach = std::max(reach, iWay.Magnitude() * std::abs(cosine) / sine);
    }
  return sides.empty() ? prism.Shape() : Resurface(prism.Shape(), FaceMaps(prism.Shape()), sides, 2 * reach, 2).Shape;
}

// Holes that grow on the way may run into each other, or over the border: each by itself then.
static TopoDS_Shape Sweep(const TopoDS_Shape& iSolid, const TopoDS_Face& iPlane, const gp_Vec& iWay) {
  TopTools_IndexedDataMapOfShapeListOfShape around;
  TopExp::MapShapesAndAncestors(iSolid, TopAbs_EDGE, TopAbs_FACE, around);
  if (const TopoDS_Shape whole = SweepLeaning(around, iPlane, iWay); !whole.IsNull()) return whole;
  const TopoDS_Wire outer = OuterWireOf(iPlane);
  TopTools_ListOfShape swept, holes;
  for (const TopoDS_Shape& wire : PartsOfKind(iPlane, TopAbs_WIRE)) {
    // The wire of a hole gives a face that fills the hole. It keeps the plane's edges, so
    // SweepLeaning still finds the faces around them.
    BRepBuilderAPI_MakeFace within(BRepAdaptor_Surface(iPlane, false).Plane(), TopoDS::Wire(wire));
    const TopoDS_Shape part = within.IsDone() ? SweepLeaning(around, within.Face(), iWay) : TopoDS_Shape();
    if (part.IsNull()) return BRepPrimAPI_MakePrism(iPlane, iWay).Shape();
    (wire.IsSame(outer) ? swept : holes).Append(part);
  }
  if (holes.IsEmpty()) return swept.First();
  BRepAlgoAPI_Cut cut;
  cut.SetArguments(swept);
  cut.SetTools(holes);
  cut.Build(EngineProgress());
  return cut.HasErrors() ? BRepPrimAPI_MakePrism(iPlane, iWay).Shape() : cut.Shape();
}

// Beyond its neighbours nothing else may change.
void SteppedFaces::Finish(MovedFacesResult& ioMoved) const {
  for (const Step& step : _Steps) {
    bool isRight = false;
    try {
      isRight = Raise(step, ioMoved);
    } catch (const Standard_Failure&) {  // of the engine's boolean
    }
    if (isRight) continue;
    ioMoved.Shape.Nullify();
    ioMoved.Reason = "step";
    ioMoved.Refused = {step.Face};
    return;
  }
}

bool SteppedFaces::Raise(const Step& iStep, MovedFacesResult& ioMoved) const {
  const TopTools_ListOfShape* const found = ioMoved.Images.Seek(iStep.Face);
  if (!found) return true;  // it has gone on the way
  if (HasRolledEdge(iStep.Face, ioMoved)) return false;
  // A copy, since FollowImages replaces the map that the pointer leads into.
  const TopTools_ListOfShape images = *found;
  TopTools_ListOfShape tops;
  for (const TopoDS_Face& face : FacesIn(ioMoved.Shape)) {
    if (std::ranges::none_of(images, [&](const TopoDS_Shape& iImage) { return iImage.IsSame(face); })) continue;
    gp_Dir outwards = BRepAdaptor_Surface(face, false).Plane().Axis().Direction();
    // The axis is the surface's normal only where the plane's axes are right-handed. A left-handed
    // plane or a reversed face turns it round; both together leave it.
    if (BRepAdaptor_Surface(face, false).Plane().Direct() == (face.Orientation() == TopAbs_REVERSED)) outwards.Reverse();
    const TopoDS_Shape prism = Sweep(ioMoved.Shape, face, gp_Vec(outwards) * iStep.Rest);
    const double before = RoughVolumeOf(ioMoved.Shape), swept = RoughVolumeOf(prism);
    const auto apply = [&](BRepAlgoAPI_BooleanOperation& ioStep) {
      const double change = ioStep.HasErrors() ? 0 : RoughVolumeOf(ioStep.Shape()) - before;
      // The solid must change by what was swept; a prism that overlaps something else changes it
      // by less. With a solid of 1000 and a swept volume of 50, the change may be off by 0.5 +
      // 0.01.
      if (std::abs(std::abs(change) - swept) > SweptSlack * swept + 1e-5 * before) return false;
      if (HasFreeEdges(ioStep.Shape()) || !BRepCheck_Analyzer(ioStep.Shape()).IsValid()) return false;
      FollowImages(ioStep, ioMoved);
      for (const TopoDS_Face& fresh : FacesIn(prism)) {  // the walls come from the plane too
        // The prism starts at the old place of the plane, which is no image of it any more.
        if (fresh.IsSame(face) || ioStep.IsDeleted(fresh)) continue;
        if (ioStep.Modified(fresh).IsEmpty()) tops.Append(fresh);
        for (const TopoDS_Shape& piece : ioStep.Modified(fresh)) tops.Append(piece);
      }
      const std::vector<TopoDS_Shape> solids = PartsOfKind(ioStep.Shape(), TopAbs_SOLID);
      ioMoved.Shape = solids.size() == 1 ? solids.front() : ioStep.Shape();
      return true;
    };
    if (iStep.Rest > 0) {
      BRepAlgoAPI_Fuse fuse(ioMoved.Shape, prism, EngineProgress());
      if (!apply(fuse)) return false;
    } else {
      BRepAlgoAPI_Cut cut(ioMoved.Shape, prism, EngineProgress());
      if (!apply(cut)) return false;
    }
  }
  // Replaces what FollowImages has kept for the plane, which follows the old face only, by the
  // tops and walls from all its images.
  ioMoved.Images.Bind(iStep.Face, tops);
  return true;
}

// Follows one step only, so it has to be called after each, in order. A key whose images are all
// deleted stays, with an empty list.
void FollowImages(BRepBuilderAPI_MakeShape& iStep, MovedFacesResult& ioMoved) {
  TopTools_DataMapOfShapeListOfShape images;
  for (TopTools_DataMapIteratorOfDataMapOfShapeListOfShape old(ioMoved.Images); old.More(); old.Next()) {
    TopTools_ListOfShape pieces;
    for (const TopoDS_Shape& image : old.Value()) {
      if (iStep.IsDeleted(image)) continue;
      const TopTools_ListOfShape& modified = iStep.Modified(image);
      // Modified gives nothing for a shape that the step left alone, so the image itself goes on.
      if (modified.IsEmpty()) pieces.Append(image);
      for (const TopoDS_Shape& piece : modified) pieces.Append(piece);
    }
    images.Bind(old.Key(), pieces);
  }
  ioMoved.Images = images;
}

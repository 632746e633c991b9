#include "offset/OffsetBody.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepBndLib.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepGProp.hxx>
#include <BRepTools.hxx>
#include <BRepTopAdaptor_FClass2d.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <GProp_GProps.hxx>
#include <TopExp.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>
#include <cmath>

#include "engine/VolumeProperties.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeImport.h"
#include "engine/ZorShapeParts.h"
#include "judge/ZorSkinJudge.h"
#include "offset/WaysOfCells.h"
#include "search/ZorBodySearch.h"
#include "topology/ZorBodyTable.h"

namespace {

constexpr double DistanceSlack = 0.1;  // of the way
constexpr double FarthestTip = 1000;   // in ways, that a sharp corner may reach out
constexpr int EdgeSamples = 8, FaceSamples = 6;

// Without a precision to keep, which takes seconds on splines of many arcs.
double AreaOf(const TopoDS_Shape& iShape) {
  GProp_GProps properties;
  BRepGProp::SurfaceProperties(iShape, properties);
  return std::abs(properties.Mass());
}

// While a face moves, its area changes like the product of two lengths: what it sweeps lies between a frustum and a wedge.
bool HasSweptVolume(const TopoDS_Shape& iOld, const FaceMoves& iMoves, const MovedFacesResult& iResult, double iSlack,
                    const std::optional<double>& iGrowth) {
  double low = 0, high = 0, all = 0;
  for (const TopoDS_Face& face : FacesIn(iOld)) {
    const double move = iMoves.Offset(face);
    if (move == 0) continue;
    const double before = AreaOf(face);
    double after = 0;
    if (const TopTools_ListOfShape* const images = iResult.Images.Seek(face))
      for (const TopoDS_Shape& image : *images) after += AreaOf(image);
    const double frustum = move * (before + std::sqrt(before * after) + after) / 3, wedge = move * (before + after) / 2;
    low += std::min(frustum, wedge);
    high += std::max(frustum, wedge);
    all += std::abs(wedge);
  }
  const double slack = iSlack * all;
  const auto measure = [&] {
    const double precision = std::clamp(0.1 * slack / std::abs(FindVolume(iOld, 1e-2)), 1e-6, 1e-3);
    return FindVolume(iResult.Shape, precision) - FindVolume(iOld, precision);
  };
  const double swept = iGrowth ? *iGrowth : measure();
  return swept >= low - slack && swept <= high + slack;
}

// Points on the border and inside of a face; those of edges that are known already are left out.
std::vector<gp_Pnt> TakeFacePoints(const TopoDS_Face& iFace, TopTools_MapOfShape& ioEdges) {
  std::vector<gp_Pnt> samples;
  for (const TopoDS_Edge& edge : EdgesIn(iFace)) {
    double low = 0, high = 0;
    if (!ioEdges.Add(edge) || BRep_Tool::Degenerated(edge)) continue;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, low, high);
    for (int i = 0; i <= EdgeSamples; i++) samples.push_back(curve->Value(low + (high - low) * i / EdgeSamples));
  }
  double lowU = 0, highU = 0, lowV = 0, highV = 0;
  BRepTools::UVBounds(iFace, lowU, highU, lowV, highV);
  const BRepAdaptor_Surface surface(iFace, false);
  BRepTopAdaptor_FClass2d border(iFace, 1e-7);
  for (int i = 1; i < FaceSamples; i++)
    for (int j = 1; j < FaceSamples; j++) {
      const gp_Pnt2d place(lowU + (highU - lowU) * i / FaceSamples, lowV + (highV - lowV) * j / FaceSamples);
      if (border.Perform(place) != TopAbs_OUT) samples.push_back(surface.Value(place.X(), place.Y()));
    }
  return samples;
}

// Whether hardly anything is left: a hair where two faces are a little farther apart than both move. It is of no use, and who
// sees a result would believe that there is one.
bool IsCrumb(const TopoDS_Shape& iOld, const TopoDS_Shape& iNew) {
  constexpr double least = 1e-5, precision = 1e-2;
  return FindVolume(iNew, precision) < least * FindVolume(iOld, precision);
}

// The engine leaves faces all but endless where they miss their neighbours.
bool StaysNear(const TopoDS_Shape& iOld, double iWay, const TopoDS_Shape& iNew) {
  Bnd_Box allowed, box;
  BRepBndLib::Add(iOld, allowed, false);
  BRepBndLib::Add(iNew, box, false);
  allowed.Enlarge(FarthestTip * iWay);
  return !box.IsOpen() && !allowed.IsOut(box.CornerMin()) && !allowed.IsOut(box.CornerMax());
}

bool AreNeighbours(const ZorBodyTable& iTable, int iFirst, int iSecond) {
  return std::ranges::any_of(iTable.EdgesOfFace(iFirst), [&](int iEdge) {
    return std::ranges::any_of(iTable.FacesOf(iEdge), [&](const ZorBodyTable::FaceUse& iUse) { return iUse.Face == iSecond; });
  });
}

// The faces of the original that some point is too near to. A face that moves inwards may pass through another that moves
// outwards, and one that moves less than its neighbour ends over that. One that stays runs on below those that stand on it, to
// where they come: its border may be as near to them as it likes.
std::vector<TopoDS_Face> FindNearFaces(const ZorBody* iBody, const FaceMoves& iMoves, const MovedFacesResult& iResult) {
  const WaysOfCells ways(iBody, iMoves);
  std::vector<TopoDS_Face> faces;
  TopTools_MapOfShape found, edges[2];
  const ZorBodyTable& table = iBody->GetTable();
  for (const TopoDS_Face& old : FacesIn(ShapeOf(iBody)))
    if (const TopTools_ListOfShape* const images = iMoves.Offset(old) == 0 ? iResult.Images.Seek(old) : nullptr)
      for (const TopoDS_Shape& image : *images)
        for (const TopoDS_Edge& edge : EdgesIn(image))
          for (TopTools_MapOfShape& known : edges) known.Add(edge);
  for (const ZorFace* old : table.Faces()) {
    const TopoDS_Shape& shape = ShapeOf(old);
    const TopTools_ListOfShape* const images = iResult.Images.Seek(shape);
    const double move = iMoves.Offset(TopoDS::Face(shape));
    if (!images || move == 0) continue;
    for (const TopoDS_Shape& image : *images) {
      if (image.ShapeType() != TopAbs_FACE) continue;  // an edge that the face has got on the way
      for (const gp_Pnt& point : TakeFacePoints(TopoDS::Face(image), edges[move > 0])) {
        const ZorBodyPlace nearest = ZorFindNearestOnBody(iBody, FromEngine(point), (1 - DistanceSlack) * ways.Longest);
        const double way = nearest.Cell ? ways.Of(nearest.Cell, move > 0) : 0;
        if (nearest.Distance >= (1 - DistanceSlack) * way) continue;
        if (std::abs(move) < way && nearest.Distance >= (1 - DistanceSlack) * std::abs(move) &&
            AreNeighbours(table, table.IndexOf(old), table.IndexOf(nearest.Carrier)))
          continue;
        const TopoDS_Shape& carrier = ShapeOf(nearest.Carrier);
        if (carrier.ShapeType() == TopAbs_FACE && found.Add(carrier)) faces.push_back(TopoDS::Face(carrier));
      }
    }
  }
  return faces;
}

// Whether all faces hold when they are turned round, as those of a cavity are: where a hole touches the border of its face, the
// engine may find fault with it from one side only.
bool HoldsReversed(const TopoDS_Shape& iShape) {
  const auto touchesItself = [](const TopoDS_Shape& iWire) {
    TopTools_MapOfShape starts;
    for (TopoDS_Iterator edge(iWire); edge.More(); edge.Next())
      if (!starts.Add(TopExp::FirstVertex(TopoDS::Edge(edge.Value()), true))) return true;
    return false;
  };
  return std::ranges::all_of(FacesIn(iShape), [&](const TopoDS_Face& iFace) {
    return std::ranges::none_of(PartsOfKind(iFace, TopAbs_WIRE), touchesItself) || BRepCheck_Analyzer(iFace.Reversed()).IsValid();
  });
}

// The origins of faces that the check finds fault with; all when it blames none by itself.
std::vector<TopoDS_Face> FindInvalidFaces(const TopoDS_Shape& iOld, const MovedFacesResult& iResult,
                                          const BRepCheck_Analyzer& iCheck) {
  std::vector<TopoDS_Face> faces = FacesIn(iOld);
  const TopTools_MapOfShape faulty = FindFaultyFaces(iCheck, iResult.Shape);
  const auto isSound = [&](const TopoDS_Face& iFace) {
    const TopTools_ListOfShape* const images = iResult.Images.Seek(iFace);
    return !images || std::ranges::none_of(*images, [&](const TopoDS_Shape& iImage) { return faulty.Contains(iImage); });
  };
  if (!std::ranges::all_of(faces, isSound)) std::erase_if(faces, isSound);
  return faces;
}

}  // namespace

static void RefuseOffset(MovedFacesResult& ioResult, const char* iReason, const std::vector<TopoDS_Face>& iFaces) {
  ioResult.Shape.Nullify();
  ioResult.Reason = iReason;
  ioResult.Refused = iFaces;
}

ZorSkinFindings JudgeSkin(const ZorBody* iBody, const FaceMoves& iMoves, MovedFacesResult& ioResult) {
  ZorSkinFindings findings;
  if (ioResult.Shape.IsNull() || !iMoves.Judge) return findings;
  const ZorTemporary<ZorBody> moved(ImportMade(iBody->GetFactory(), ioResult.Shape));
  if (!moved) {
    RefuseOffset(ioResult, "invalid", FacesIn(ShapeOf(iBody)));
    return findings;
  }
  std::vector<TopoDS_Face> faces;
  for (const ZorFace* face : iMoves.Judge->FindFacesToBlame(*moved, true, &findings))
    faces.push_back(TopoDS::Face(ShapeOf(face)));
  if (!faces.empty()) RefuseOffset(ioResult, SkinAtFault, faces);
  return findings;
}

void JudgeOffset(const ZorBody* iBody, const FaceMoves& iMoves, MovedFacesResult& ioResult, double iVolumeSlack) {
  if (ioResult.Shape.IsNull()) return;
  const TopoDS_Shape& old = ShapeOf(iBody);
  const auto refuse = [&](const char* iReason, const std::vector<TopoDS_Face>& iFaces) {
    RefuseOffset(ioResult, iReason, iFaces);
  };
  const bool isClosed = !HasFreeEdges(old);
  if (FacesIn(ioResult.Shape).empty() || (isClosed && HasFreeEdges(ioResult.Shape))) return refuse("open", FacesIn(old));
  if (const BRepCheck_Analyzer check(ioResult.Shape); !check.IsValid())
    return refuse("invalid", FindInvalidFaces(old, ioResult, check));
  if (!HoldsReversed(ioResult.Shape))
    return refuse("invalid", FindInvalidFaces(old, ioResult, BRepCheck_Analyzer(ioResult.Shape.Reversed())));
  if (!StaysNear(old, WaysOfCells(iBody, iMoves).Longest, ioResult.Shape)) return refuse("endless", FacesIn(old));
  if (const std::vector<TopoDS_Face> near = FindNearFaces(iBody, iMoves, ioResult); !near.empty())
    return refuse("too near", near);
  const ZorSkinFindings skins = JudgeSkin(iBody, iMoves, ioResult);
  if (ioResult.Shape.IsNull()) return;
  // A broad neck gives way where round faces run on over the sharp ridges beside it and never meet.
  const auto countSolids = [](const TopoDS_Shape& iShape) { return PartsOfKind(iShape, TopAbs_SOLID).size(); };
  ioResult.RunsFar = skins.RunsFar || countSolids(ioResult.Shape) > countSolids(old);
  if (isClosed && skins.Growth && *skins.Growth < 0 && IsCrumb(old, ioResult.Shape)) return refuse("nothing left", FacesIn(old));
  if (isClosed && iVolumeSlack < 1 && !HasSweptVolume(old, iMoves, ioResult, iVolumeSlack, skins.Growth))
    refuse("volume", FacesIn(old));
}

void JudgeGrowth(const TopoDS_Shape& iSkin, MovedFacesResult& ioResult) {
  if (ioResult.Shape.IsNull()) return;
  std::vector<TopoDS_Face> faulty, changed;
  double growth = 0;
  for (const TopoDS_Face& face : FacesIn(iSkin)) {
    const TopTools_ListOfShape* const images = ioResult.Images.Seek(face);
    if (images && images->First().IsSame(face)) continue;
    changed.push_back(face);
    growth -= AreaOf(face);
    bool isSound = images != nullptr;
    for (const TopoDS_Shape& image : images ? *images : TopTools_ListOfShape()) {
      growth += AreaOf(image);
      isSound = isSound && BRepCheck_Analyzer(image).IsValid();
    }
    if (!isSound) faulty.push_back(face);
  }
  if (faulty.empty() && growth > 0) return;
  ioResult.Shape.Nullify();
  ioResult.Reason = "invalid";
  ioResult.Refused = faulty.empty() ? changed : faulty;
}

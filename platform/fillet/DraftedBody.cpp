/*
 * Applies drafts to a solid step by step while callers go on naming the faces it had at first.
 * Each draft has PiecesOf translate those faces into the present ones, picks the walls by sampling
 * their borders, and hands them to Draft. After each change of _Shape, Follow has to bring _Images
 * up to date, or the next translation would look for faces that are gone.
 */
#include "fillet/DraftedBody.h"

#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>

#include "fillet/DraftStrip.h"
#include "fillet/Isocline.h"
#include "fillet/SolidDrafter.h"
#include "system/ZorError.h"

namespace {

template <class Visit>
void VisitBorders(const TopoDS_Face& iFace, const Visit& iVisit) {
  for (TopExp_Explorer edge(iFace, TopAbs_EDGE); edge.More(); edge.Next())
    for (const double ratio : {0.25, 0.5, 0.75})
      if (const auto border = BorderAt(TopoDS::Edge(edge.Current()), iFace, ratio)) iVisit(*border);
}

}  // namespace

void DraftedBody::DraftFromNeutral(const std::vector<TopoDS_Face>& iWalls, const TopoDS_Shape& iNeutral, const gp_Dir& iPull,
                                   double iAngle) {
  constexpr double reach = 1e-3;
  const std::vector<TopoDS_Face> walls = PiecesOf(iWalls);
  int above = 0, below = 0;
  for (const TopoDS_Face& wall : walls)
    VisitBorders(wall, [&](const WallBorder& iBorder) {
      const double way = iBorder.Inward * gp_Vec(iPull);
      // Borders that run nearly along the pull, such as the sides of a wall, don't tell on which
      // side of the neutral shape it lies. At 3 degrees those below 0.052 are passed over.
      if (std::abs(way) < std::sin(iAngle)) return;
      const BRepExtrema_DistShapeShape distance(BRepBuilderAPI_MakeVertex(iBorder.Point).Vertex(), iNeutral);
      if (distance.IsDone() && distance.Value() < reach) ++(way > 0 ? above : below);
    });
  // Fails both when no border lies on the neutral shape and when walls reach it from both sides,
  // as one draft either adds or removes.
  if ((above > 0) == (below > 0)) ZorRaiseNotImplemented("draft from a neutral element that isn't a border of the walls");
  Draft(walls, iPull, iAngle, below > 0);
}

void DraftedBody::DraftFromReflectLine(const std::vector<TopoDS_Face>& iFaces, const gp_Dir& iPull, double iAngle) {
  const IsoclineCut cut = CutAtIsoclines(_Shape, PiecesOf(iFaces), gp_Vec(iPull), iAngle);
  _Shape = cut.Shape;
  // Has to come before PiecesOf is asked again, which then finds the cut pieces instead of whole
  // faces.
  Follow(cut.Images);
  std::vector<TopoDS_Face> walls;
  for (const TopoDS_Face& piece : PiecesOf(iFaces)) {
    double rise = 0;  // over the angle, which a piece has at its reflect line alone
    // Places on the reflect line add about 0, so the others decide the sign. At 5 degrees each
    // place of a vertical piece adds -0.087, and it becomes a wall.
    VisitBorders(piece, [&](const WallBorder& iBorder) { rise += iBorder.Normal * gp_Vec(iPull) - std::sin(iAngle); });
    if (rise < 0) walls.push_back(piece);
  }
  if (walls.empty()) throw DraftFailure{"all faces lean enough", iFaces.front()};
  Draft(walls, iPull, iAngle, true);
}

std::vector<TopoDS_Face> DraftedBody::PiecesOf(const std::vector<TopoDS_Face>& iFaces) const {
  TopTools_IndexedMapOfShape all;
  TopExp::MapShapes(_Shape, TopAbs_FACE, all);
  std::vector<TopoDS_Face> pieces;
  const auto add = [&](const TopoDS_Shape& iFace) {
    // Takes the face from the solid, with the orientation it has there, as the search ignores
    // that. Faces no longer in the solid are dropped silently.
    if (const int index = all.FindIndex(iFace)) pieces.push_back(TopoDS::Face(all(index)));
  };
  for (const TopoDS_Face& face : iFaces) {
    if (!_Images.IsBound(face)) add(face);
    if (!_Images.IsBound(face)) continue;
    for (const TopoDS_Shape& image : _Images.Find(face)) add(image);
  }
  return pieces;
}

void DraftedBody::Draft(const std::vector<TopoDS_Face>& iWalls, const gp_Dir& iPull, double iAngle, bool iIsAdding) {
  const DraftedSolid drafted = DraftSolid(_Shape, {iPull, iAngle, iIsAdding, iWalls});
  // Thrown before anything is assigned, so that shape and images still match.
  if (drafted.Shape.IsNull()) throw DraftFailure{drafted.Reason, drafted.Blamed};
  _Shape = drafted.Shape;
  Follow(drafted.Images);
}

// Chains a step onto the known images: if F became A and B, and the step turns A into C, F now
// leads to C and B. An empty list in the step takes the image away.
void DraftedBody::Follow(const TopTools_DataMapOfShapeListOfShape& iStep) {
  TopTools_MapOfShape passed;
  for (TopTools_DataMapOfShapeListOfShape::Iterator known(_Images); known.More(); known.Next()) {
    TopTools_ListOfShape images;
    for (const TopoDS_Shape& image : known.Value()) {
      passed.Add(image);
      if (iStep.IsBound(image))
        for (const TopoDS_Shape& next : iStep.Find(image)) images.Append(next);
      else
        images.Append(image);
    }
    known.ChangeValue() = images;
  }
  for (TopTools_DataMapOfShapeListOfShape::Iterator step(iStep); step.More(); step.Next())
    if (!passed.Contains(step.Key()) && !_Images.IsBound(step.Key())) _Images.Bind(step.Key(), step.Value());
}

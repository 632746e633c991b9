/*
 * Builds random solids from a seed: plates with one feature tried in each cell, or turned parts
 * with holes across and along the axis. One generator is handed through all steps, so a draw that
 * is added, dropped or moved changes what comes after it for the same seed. Features are made as
 * separate matter and joined or cut by booleans; a result that fails the checks is dropped, and
 * its name with it, so the names reported are those of features that went in.
 */
#include "support/MachinedParts.h"

#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepPrimAPI_MakeRevol.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <BRepPrimAPI_MakeWedge.hxx>
#include <BRep_Builder.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS_Compound.hxx>
#include <array>
#include <cmath>
#include <gp_Circ.hxx>
#include <random>
#include <vector>

#include "support/Solids.h"

namespace {

constexpr double CellSize = 30;  // of a plate; a feature stays within 12 of the middle of its cell
constexpr double Margin = 5;     // round the cells, for slanted walls

// The standard distributions differ between libraries, these don't. Never draw twice in one call's arguments: their order is
// open.
class Random {
 public:
  explicit Random(unsigned iSeed) : _Engine(iSeed) {}
  // The engine gives 32 bits, so the quotient runs from 0 to just below 1.
  double Between(double iLow, double iHigh) { return iLow + (iHigh - iLow) * (static_cast<double>(_Engine()) / 4294967296.0); }
  // From 0 to iEnd - 1; iEnd must be positive, as it divides.
  int Below(int iEnd) { return static_cast<int>(_Engine() % static_cast<unsigned>(iEnd)); }

 private:
  std::mt19937 _Engine;
};

// The map holds a shared shape once, so a box has 12 edges here and not 24.
int CountOf(const TopoDS_Shape& iShape, TopAbs_ShapeEnum iType) {
  TopTools_IndexedMapOfShape shapes;
  TopExp::MapShapes(iShape, iType, shapes);
  return shapes.Size();
}

struct Part {
  TopoDS_Shape Solid;
  std::set<std::string> Features;

  void Add(const std::string& iFeature, const TopoDS_Shape& iMatter) { Take(iFeature, BRepAlgoAPI_Fuse(Solid, iMatter)); }
  void Remove(const std::string& iFeature, const TopoDS_Shape& iMatter) { Take(iFeature, BRepAlgoAPI_Cut(Solid, iMatter)); }

 private:
  // Solid and Features change together at the end or not at all, so a feature that fails leaves
  // the part as it was for the next one.
  void Take(const std::string& iFeature, BRepAlgoAPI_BooleanOperation&& iOperation) {
    if (!iOperation.IsDone() || iOperation.HasErrors()) return;
    TopTools_IndexedMapOfShape solids;
    TopExp::MapShapes(iOperation.Shape(), TopAbs_SOLID, solids);
    // A cut may split the part into several solids or enclose a cavity, which gives a second
    // shell; neither is taken.
    if (solids.Size() != 1 || CountOf(solids(1), TopAbs_SHELL) != 1 || !IsValid(solids(1))) return;
    if (CountOf(solids(1), TopAbs_FACE) <= CountOf(Solid, TopAbs_FACE)) return;  // every feature has faces of its own
    Solid = solids(1);
    Features.insert(iFeature);
  }
};

// Round the z axis; the points are (radius, 0, z).
TopoDS_Shape MakeTurned(const std::vector<gp_Pnt>& iProfile) {
  BRepBuilderAPI_MakePolygon polygon;
  for (const gp_Pnt& point : iProfile) polygon.Add(point);
  polygon.Close();
  // An edge between two points of radius 0 lies on the axis and sweeps no face, so such profiles
  // give full matter.
  return BRepPrimAPI_MakeRevol(BRepBuilderAPI_MakeFace(polygon.Wire()).Face(), gp::OZ()).Shape();
}

// About the z axis, each side wall leaning outwards by iFlare from the bottom to the top.
TopoDS_Shape MakeSlantedBlock(double iLength, double iWidth, double iLow, double iHigh, double iFlare) {
  // With -y as main direction and x as x, the wedge's own y is the world's z and its own z the
  // world's -y, hence the corner at +iWidth / 2.
  const gp_Ax2 axes(gp_Pnt(-iLength / 2, iWidth / 2, iLow), -gp::DY(), gp::DX());  // a wedge rises along y
  return BRepPrimAPI_MakeWedge(axes, iLength, iHigh - iLow, iWidth, -iFlare, -iFlare, iLength + iFlare, iWidth + iFlare).Shape();
}

// About the z axis, with round upright edges; a slot when the radius is half the width.
TopoDS_Shape MakeRoundedBlock(double iLength, double iWidth, double iRadius, double iLow, double iHigh) {
  const double x = iLength / 2 - iRadius, y = iWidth / 2 - iRadius;
  const gp_Pnt centres[] = {{x, y, iLow}, {-x, y, iLow}, {-x, -y, iLow}, {x, -y, iLow}};
  BRepBuilderAPI_MakeWire outline;
  for (int corner = 0; corner < 4; corner++) {
    const gp_Dir start(std::array{gp::DX(), gp::DY(), -gp::DX(), -gp::DY()}[static_cast<std::size_t>(corner)]);
    const gp_Vec across = gp_Vec(gp::DZ()) ^ gp_Vec(start);
    const gp_Pnt& centre = centres[corner];
    // The arc ends a quarter turn on from its start, where the straight edge to the next corner
    // begins: at corner 0 that is from (x, y + iRadius) to (-x, y + iRadius).
    const gp_Pnt end = centre.Translated(across * iRadius), next = centres[(corner + 1) % 4].Translated(across * iRadius);
    outline.Add(BRepBuilderAPI_MakeEdge(gp_Circ(gp_Ax2(centre, gp::DZ(), start), iRadius), 0, M_PI / 2).Edge());
    // In a slot y is 0, so two pairs of centres coincide and their arcs meet directly; an edge
    // without length can't be made.
    if (end.Distance(next) > 1e-6) outline.Add(BRepBuilderAPI_MakeEdge(end, next).Edge());
  }
  return BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp_Vec(0, 0, iHigh - iLow)).Shape();
}

// The top of the plate is at z = 0.
void AddPlateFeature(Part& ioPart, Random& ioRandom, double iThickness, const gp_Trsf& iPlace) {
  const auto add = [&](const char* iName, const TopoDS_Shape& iMatter) { ioPart.Add(iName, iMatter.Moved(iPlace)); };
  const auto remove = [&](const char* iName, const TopoDS_Shape& iMatter) { ioPart.Remove(iName, iMatter.Moved(iPlace)); };
  // All sizes are drawn before the switch, whether the kind needs them or not, so each feature
  // takes the same number of draws.
  const int kind = ioRandom.Below(11);
  const double length = ioRandom.Between(12, 18), width = ioRandom.Between(8, 12), radius = ioRandom.Between(2, 3.5);
  // Cuts start 1 above the top and go through to 1 below the bottom, and added matter sinks in by
  // 1, so that no faces coincide there. The depth stays under 7 and the plate is at least 10
  // thick, so pockets keep a floor.
  const double depth = ioRandom.Between(3, 7), height = ioRandom.Between(5, 15), below = -iThickness - 1;
  switch (kind) {
    case 0:
      return remove("pocket", MakeRoundedBlock(length, width, radius, -depth, 1));
    case 1:
      return remove("slanted pocket", MakeSlantedBlock(length - 4, width - 2, -depth, 1, 0.2 * depth));
    case 2:
      return remove("slot", MakeRoundedBlock(length, 2 * radius, radius, below, 1));
    case 3:
      return remove("hole", MakeCylinder({0, 0, below}, 2 * radius, iThickness + 2));
    case 4:
      // The sink widens at 45 degrees: with radius 3 and depth 5 it goes from 3 at z = -5 to 8 at
      // the top of the plate.
      return remove("countersunk hole",
                    MakeTurned({{0, 0, below}, {radius, 0, below}, {radius, 0, -depth}, {radius + depth + 1, 0, 1}, {0, 0, 1}}));
    case 5:
      return add("boss", MakeTurned({{0, 0, -1},
                                     {width - 1, 0, -1},
                                     {width - 1, 0, height},
                                     {radius, 0, height},
                                     {radius, 0, height / 3},
                                     {0, 0, height / 3}}));
    case 6:
      return add("rib", MakeBox({-length / 2, -radius, -1}, {length / 2, radius, height}));
    case 7:
      // The width is at least 4 and shrinks by 0.2 * height, which is at most 3, so the top keeps
      // a width.
      return add("slanted rib", MakeSlantedBlock(length, 2 * radius, -1, height, -0.1 * height));
    case 8:
      return add("cone", MakeTurned({{0, 0, -1}, {width - 1, 0, -1}, {0, 0, height}}));
    case 9:
      return add("dome", BRepPrimAPI_MakeSphere(gp_Ax2(gp_Pnt(0, 0, -1), gp::DZ()), width - 1, 0, M_PI / 2).Shape());
    default:
      // The width exceeds the depth, so the centre lies above the plate and the sphere reaches
      // down to -depth.
      return remove("dimple", MakeSphere({0, 0, width - depth}, width));
  }
}

Part MakePlate(Random& ioRandom) {
  const int columns = 2 + ioRandom.Below(2), rows = 1 + ioRandom.Below(2);
  const double thickness = ioRandom.Between(10, 16);
  const bool slanted = ioRandom.Below(2) == 1;
  const double length = columns * CellSize + 2 * Margin, width = rows * CellSize + 2 * Margin;
  // Slanted walls lean in by at most 0.2 * 16 = 3.2 at the top, less than Margin, so the cells
  // stay on the plate.
  Part part{MakeSlantedBlock(length, width, -thickness, 0, slanted ? -0.2 * thickness : 0),
            {slanted ? "slanted plate" : "plate"}};
  for (int cell = 0; cell < columns * rows; cell++) {
    gp_Trsf turn, shift;
    turn.SetRotation(gp::OZ(), ioRandom.Between(0, M_PI));
    // The cells are laid out about the origin: with 3 columns and 2 rows, cell 4 is in column 1
    // and row 1, at (0, 15).
    shift.SetTranslation({(cell % columns + 0.5 - columns / 2.0) * CellSize, (cell / columns + 0.5 - rows / 2.0) * CellSize, 0});
    // The turn acts first, about the feature's own middle; the other way round it would swing the
    // feature out of its cell.
    AddPlateFeature(part, ioRandom, thickness, shift * turn);
  }
  return part;
}

// A flange with bolt holes at the bottom, steps and cones above it, a straight neck at the top.
Part MakeTurnedPart(Random& ioRandom) {
  double height = ioRandom.Between(8, 12);
  const double flange = ioRandom.Between(38, 44);
  std::vector<gp_Pnt> profile = {{0, 0, 0}, {flange, 0, 0}, {flange, 0, height}};
  // None to two steps, each narrowing from 16 to 20 down to 13 to 15. The ranges don't overlap, so
  // a second step juts out over the first and the neck is narrower than both.
  for (int step = ioRandom.Below(3); step > 0; step--) {
    profile.emplace_back(ioRandom.Between(16, 20), 0, height);
    height += ioRandom.Between(10, 16);
    profile.emplace_back(ioRandom.Between(13, 15), 0, height);
  }
  const double neck = ioRandom.Between(10, 12), top = height + 20;
  profile.insert(profile.end(), {{neck, 0, height}, {neck, 0, top}, {0, 0, top}});
  Part part{MakeTurned(profile), {"turned part"}};

  const int bolts = 3 + ioRandom.Below(3);
  const double bolt = ioRandom.Between(2, 3);
  TopoDS_Compound circle;
  // One compound makes the holes a single feature, taken or dropped as a whole.
  BRep_Builder().MakeCompound(circle);
  for (int i = 0; i < bolts; i++) {
    const double angle = 2 * M_PI * i / bolts;
    // At 29 from the axis the holes clear the steps, which end at 20, and the rim, which starts at
    // 38; they reach up to 13, past the flange of at most 12.
    BRep_Builder().Add(circle, MakeCylinder({29 * std::cos(angle), 29 * std::sin(angle), -1}, bolt, 14));
  }
  part.Remove("bolt circle", circle);
  // Drawn even when the ball end is chosen, so that the cross hole gets the same draw either way.
  const double bore = ioRandom.Between(3, 5);
  if (ioRandom.Below(2) == 1)
    part.Remove("bore", MakeCylinder({0, 0, -1}, bore, top + 2));
  else
    part.Add("ball end", BRepPrimAPI_MakeSphere(gp_Ax2(gp_Pnt(0, 0, top - 1), gp::DZ()), neck - 2, 0, M_PI / 2).Shape());
  // Halfway up the neck, which is 20 high and at most 24 across, so a length of 30 from x = -15
  // goes right through.
  const gp_Ax2 across(gp_Pnt(-15, 0, top - 10), gp::DX());
  part.Remove("cross hole", BRepPrimAPI_MakeCylinder(across, ioRandom.Between(1.5, 2.5), 30).Shape());
  return part;
}

}  // namespace

// The first draw makes one part in four a turned one. oFeatures may be null; otherwise what it
// held is replaced.
TopoDS_Shape MakeMachinedPart(unsigned iSeed, std::set<std::string>* oFeatures) {
  Random random(iSeed);
  const Part part = random.Below(4) == 0 ? MakeTurnedPart(random) : MakePlate(random);
  if (oFeatures) *oFeatures = part.Features;
  return part.Solid;
}

/*
 * Runs the wall thickness operation on solids whose thickness is known from a formula, and on
 * random solids and part models where a brute-force search over triangles gives the reference. The
 * fixture creates an operation for a body, runs it and detaches the result, which SamplesOf
 * flattens into one sample per mesh vertex for the checks. Blocks builds boxes that share
 * topology, so that cut plates, open shells and touching volumes can be made by hand. The later
 * tests cover what surrounds the numbers: errors, warnings, repeated runs, threads, progress and
 * interruption.
 */
#include "ZorTopWallThickness.h"

#include <gtest/gtest.h>

#include <BRepBuilderAPI_Transform.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeTorus.hxx>
#include <algorithm>
#include <cstdlib>
#include <gp_Ax1.hxx>
#include <random>

#include "engine/ZorEngineBridge.h"
#include "mesh/ZorPolyTriangleTests.h"
#include "mesh/ZorTessPolyMeshTessellator.h"
#include "stream/ZorQelProgressBar.h"
#include "support/Bodies.h"
#include "support/Models.h"
#include "support/Solids.h"

namespace {

using Result = std::unique_ptr<ZorWallThicknessPolyhedralBody>;
using Method = ZorTopWallThickness3D::MethodType;
constexpr Method Spheres = ZorTopWallThickness3D::SphereMethod, Rays = ZorTopWallThickness3D::NormalRayMethod;
// Serves both as the sag of the mesh that Create asks for and as the tolerance in the tests of
// curved solids, so changing it moves both together.
constexpr double Sag = 0.1;

// Silences the global output stream for the length of a test. SetStream hands back the stream it
// replaces, and the destructor puts that one back.
class WallThickness : public testing::Test {
 protected:
  WallThickness() : _Output(ZorQelOutput::GetOut().SetStream(nullptr)) {}
  ~WallThickness() override { ZorQelOutput::GetOut().SetStream(_Output); }

  // The caller owns the operation. The sag is fixed to Sag here; a test that wants another calls
  // SetTessellationSettings again before it runs.
  std::unique_ptr<ZorTopWallThickness3D> Create(ZorBody* iBody, Method iMethod, double iMaxLength) {
    std::unique_ptr<ZorTopWallThickness3D> operation(ZorCreateTopWallThickness3D(Factory.get(), &TopData, iBody));
    iMethod == Spheres ? operation->UseSphereMethod() : operation->UseNormalRayMethod();
    operation->SetTessellationSettings(Sag, iMaxLength);
    return operation;
  }
  // Expects the return code 0, so tests of warnings or failures call Run on the operation
  // themselves. Detaching moves the ownership to the caller, which lets the result outlive the
  // operation.
  static Result Run(ZorTopWallThickness3D& ioOperation) {
    EXPECT_EQ(ioOperation.Run(), 0);
    return Result(ioOperation.DetachResultingPolyhedralBody());
  }
  Result Measure(ZorBody* iBody, Method iMethod, double iMaxLength) { return Run(*Create(iBody, iMethod, iMaxLength)); }
  Result Measure(const TopoDS_Shape& iShape, Method iMethod, double iMaxLength) {
    return Measure(ZorCreateBodyFromShape(Factory.get(), iShape), iMethod, iMaxLength);
  }

  TestFactory Factory = MakeFactory();
  ZorTopData TopData{ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration)};

 private:
  // Declared after Factory and TopData, so the output goes silent once those are built and comes
  // back before they are destroyed.
  std::ostream* _Output;
};

// One mesh vertex as seen from one face: a corner where three faces meet gives three samples with
// different normals. The normal points into the material, so on a base at z = 0 it is +Z.
struct Sample {
  ZorMathPoint Point;
  ZorMathVector Normal;
  double Thickness;
  bool IsCloseToSharpEdge;
};
// Faces and vertices count from 1. The samples come face by face in vertex order, which the test
// on several threads relies on when it compares two runs index by index. The flag belongs to the
// face and is repeated for its vertices.
std::vector<Sample> SamplesOf(const ZorWallThicknessPolyhedralBody& iBody) {
  std::vector<Sample> samples;
  for (int i = 1; i <= iBody.GetNbFaces(); ++i) {
    const ZorWallThicknessPolyhedralFace& face = *iBody.GetFace(i);
    for (int vertex = 1; vertex <= face.GetMesh()->GetLargestVertex(); ++vertex) {
      const auto& attribute = *face.GetVertexAttribute(vertex);
      samples.push_back(
          {face.GetMesh()->GetPoint(vertex), attribute.Normal, attribute.Thickness, face.IsCloseToSharpEdge() != 0});
    }
  }
  return samples;
}

// Boxes along the axes that share the vertices, edges and faces where they meet.
class Blocks {
 public:
  explicit Blocks(ZorGeoFactory* iFactory) : _Factory(iFactory), _Builder(iFactory) {}
  // Returns the six faces in the order low X, high X, low Y, high Y, low Z, high Z. A face that an
  // earlier box already made is used again, with the opposite orientation.
  std::vector<ZorCellUse> MakeFaces(const ZorMathPoint& iLow, const ZorMathPoint& iHigh) {
    ZorVertex* corners[8];
    // The bits of the number choose the coordinates: bit 0 for X, bit 1 for Y, bit 2 for Z. Corner
    // 5 is thus at high X, low Y and high Z.
    for (int corner = 0; corner < 8; ++corner)
      corners[corner] = FindVertex({corner & 1 ? iHigh.X : iLow.X, corner & 2 ? iHigh.Y : iLow.Y, corner & 4 ? iHigh.Z : iLow.Z});
    // Each round turns counterclockwise seen from outside the box. For example 0, 1, 5, 4 goes
    // along X and then Z, and X cross Z is -Y, which is outwards at low Y.
    constexpr int faces[6][4] = {{0, 4, 6, 2}, {1, 3, 7, 5}, {0, 1, 5, 4}, {2, 6, 7, 3}, {0, 2, 3, 1}, {4, 5, 7, 6}};
    std::vector<ZorCellUse> uses;
    for (const auto& round : faces) {
      const std::vector<ZorVertex*> polygon{corners[round[0]], corners[round[1]], corners[round[2]], corners[round[3]]};
      std::vector<ZorVertex*> key = polygon;
      // Sorting the pointers makes the key independent of the starting corner and the direction,
      // so the neighbour finds the face although it goes round it the other way. This needs the
      // same vertex object for the same point, which FindVertex provides.
      std::sort(key.begin(), key.end());
      const auto known = std::find_if(_Faces.begin(), _Faces.end(), [&](const auto& face) { return face.first == key; });
      if (known != _Faces.end()) {
        uses.push_back({known->second, 1});  // round the outward normal of the box that came first
        continue;
      }
      // A new face gets -1 and a shared one +1, and callers can tell them apart by that sign.
      // Handing over _Edges lets polygons with a common side share its edge.
      uses.push_back({MakePolygon(_Factory, polygon, _Edges), -1});
      _Faces.emplace_back(key, static_cast<ZorFace*>(uses.back().Cell));
    }
    return uses;
  }
  ZorCell* MakeVolume(const std::vector<ZorCellUse>& iFaces) {
    return _Builder.CreateVolume(ZorListPtr<ZorDomain>(_Builder.CreateShell(iFaces)));
  }
  ZorBody* MakeBody(const std::vector<ZorCellUse>& iFaces) {
    return _Builder.CreateBody(ZorListPtr<ZorCell>(MakeVolume(iFaces)));
  }
  ZorBody* MakeBody(const ZorListPtr<ZorCell>& iVolumes) { return _Builder.CreateBody(iVolumes); }

 private:
  // Compares coordinates exactly, so boxes share a corner only if they are given the very same
  // numbers, such as the literal 11.3 twice.
  ZorVertex* FindVertex(const ZorMathPoint& iPoint) {
    for (ZorVertex* vertex : _Vertices)
      if (vertex->GetMathPoint() == iPoint) return vertex;
    return _Vertices.emplace_back(_Builder.CreateVertex(iPoint));
  }
  ZorGeoFactory* _Factory;
  ZorTopBuilder _Builder;
  // These lists grow over all calls of MakeFaces. Boxes that are to share topology must therefore
  // come from the same Blocks object.
  std::vector<ZorVertex*> _Vertices;
  std::vector<ZorEdge*> _Edges;
  std::vector<std::pair<std::vector<ZorVertex*>, ZorFace*>> _Faces;
};

// In a box the sphere at a point grows to the opposite face or to the nearest one beside, the ray always to the opposite one.
void ExpectBox(const ZorWallThicknessPolyhedralBody& iResult, Method iMethod, const ZorMathPoint& iLow,
               const ZorMathPoint& iHigh) {
  const double low[] = {iLow.X, iLow.Y, iLow.Z}, high[] = {iHigh.X, iHigh.Y, iHigh.Z};
  for (const Sample& sample : SamplesOf(iResult)) {
    const double point[] = {sample.Point.X, sample.Point.Y, sample.Point.Z};
    const double normal[] = {sample.Normal.X, sample.Normal.Y, sample.Normal.Z};
    // The axis of the normal gives the way across, the other two the distance to the nearest face
    // beside. A sphere that touches at the point reaches as far sideways as its radius, hence
    // twice that distance. In a plate 3 thick, 1 from its side, the sphere gives min(3, 2 * 1) = 2
    // and the ray 3; on an edge the sphere gives 0.
    double across = 0, beside = ZorMathInfinite;
    for (int axis = 0; axis < 3; ++axis)
      if (std::abs(normal[axis]) > 0.5)
        across = high[axis] - low[axis];
      else
        beside = std::min({beside, point[axis] - low[axis], high[axis] - point[axis]});
    ASSERT_NEAR(sample.Thickness, iMethod == Spheres ? std::min(across, 2 * beside) : across, 1e-9)
        << point[0] << " " << point[1] << " " << point[2];
    // The flag is checked for spheres alone, since a ray is not shortened by a face beside.
    if (iMethod == Rays) continue;
    // Faces close to sharp edges take all places where another face than the opposite one counts.
    ASSERT_TRUE(sample.IsCloseToSharpEdge || sample.Thickness > across - 1e-9);
  }
}

TEST_F(WallThickness, OfAPlateAlsoWithItsFacesCutInTwo) {
  const ZorMathPoint low(1, 2, 3), high(31, 22, 6);
  Blocks blocks(Factory.get());
  std::vector<ZorCellUse> faces = blocks.MakeFaces(low, {11.3, high.Y, high.Z});
  // The second box returns the common face with +1, so it is left out here, and the erasure below
  // removes the first box's use of it. That leaves 6 + 5 - 1 = 10 faces round a single volume with
  // no wall inside.
  for (const ZorCellUse& use : blocks.MakeFaces({11.3, low.Y, low.Z}, high))
    if (use.Orientation < 0) faces.push_back(use);
  std::erase_if(faces, [](const ZorCellUse& use) {
    return use.Cell->GetBoundingBox().GetLow().X == 11.3 && use.Cell->GetBoundingBox().GetHigh().X == 11.3;
  });
  ASSERT_EQ(faces.size(), 10u);
  ZorBody* const cut = blocks.MakeBody(faces);
  for (const Method method : {Spheres, Rays}) {
    const Result whole = Measure(MakeBox(Factory.get(), low, high), method, 1.7), inTwo = Measure(cut, method, 1.7);
    ExpectBox(*whole, method, low, high);
    ExpectBox(*inTwo, method, low, high);
    // Spheres stop at the plate's 3, while the rays from the ends at low and high X run through
    // its whole length of 30.
    EXPECT_DOUBLE_EQ(whole->GetMaxThickness(), method == Spheres ? 3 : 30);
    // By spheres a face may come in two parts, one close to sharp edges and the rest. The cut
    // plate has 10 faces, so staying within 6 such sets shows that the halves in one plane are
    // joined.
    const int facesOfEach = method == Spheres ? 2 : 1;
    EXPECT_LE(inTwo->GetNbFaces(), 6 * facesOfEach);
  }
}

TEST_F(WallThickness, OfTubesAndRodsIsRightWithinTheSag) {
  // An inner radius of 0 stands for a solid rod.
  const struct { double Outer, Inner, Length; } cases[] = {{10, 8, 40}, {1, 0, 100}, {20, 0, 60}, {50, 5, 10}};
  for (const auto& [outer, inner, length] : cases) {
    TopoDS_Shape shape = MakeCylinder(gp_Pnt(0, 0, 0), outer, length);
    // The cutter sticks out by 1 at both ends, so that its end faces do not coincide with those of
    // the tube.
    if (inner > 0) shape = Cut(shape, MakeCylinder(gp_Pnt(0, 0, -1), inner, length + 2));
    for (const Method method : {Spheres, Rays})
      for (const Sample& sample : SamplesOf(*Measure(shape, method, std::min(outer, 4.0)))) {
        const double z = sample.Point.Z, fromAxis = std::hypot(sample.Point.X, sample.Point.Y);
        // These are the values for the curved walls; the ends replace them below. In the tube of
        // 10, 8 and 40 the wall is 2 across, but at z = 0.5 the sphere is held to 2 * 0.5 = 1 by
        // the end.
        double across = inner > 0 ? outer - inner : 2 * outer, beside = std::min(z, length - z);
        if (std::abs(sample.Normal.Z) > 0.5) {
          across = length;
          // For a rod the second value is just its radius, which is not less than the distance to
          // the side and so has no effect.
          beside = std::min(outer - fromAxis, inner > 0 ? fromAxis - inner : outer);
        }
        ASSERT_NEAR(sample.Thickness, method == Spheres ? std::min(across, 2 * beside) : across, Sag)
            << outer << " " << inner << " " << length << " by " << method << " at " << fromAxis << " " << z;
      }
  }
}

TEST_F(WallThickness, WithNoSagIsAsExactAsTheModel) {
  ZorBody* const body = ZorCreateBodyFromShape(Factory.get(), MakeCylinder(gp_Pnt(0, 0, 0), 1, 4));
  for (const Method method : {Spheres, Rays}) {
    const auto operation = Create(body, method, 1);
    // Replaces the sag that Create has set. The comparison below then uses the resolution of the
    // factory instead of Sag.
    operation->SetTessellationSettings(0, 1);
    for (const Sample& sample : SamplesOf(*Run(*operation))) {
      const double z = sample.Point.Z, fromAxis = std::hypot(sample.Point.X, sample.Point.Y);
      const bool isOnSide = std::abs(sample.Normal.Z) < 0.5;
      const double across = isOnSide ? 2 : 4, beside = isOnSide ? std::min(z, 4 - z) : 1 - fromAxis;
      ASSERT_NEAR(sample.Thickness, method == Spheres ? std::min(across, 2 * beside) : across, Factory->GetResolution())
          << "by " << method << " at " << fromAxis << " " << z;
    }
  }
}

// The mesh of one side may then lie beyond the other one.
TEST_F(WallThickness, OfFoilsMuchThinnerThanTheSag) {
  // The plate is 0.002 thick, a fiftieth of Sag, and ExpectBox still asks for 1e-9.
  const ZorMathPoint low(1, 2, 3), high(31, 22, 3.002);
  for (const Method method : {Spheres, Rays})
    ExpectBox(*Measure(MakeBox(Factory.get(), low, high), method, 2), method, low, high);
  // The wall is 10 - 9.99 = 0.01, and the tolerance of 1e-3 is a hundredth of the sag. Rays from
  // the ends run along the wall for its full 40.
  const TopoDS_Shape tube = Cut(MakeCylinder(gp_Pnt(0, 0, 0), 10, 40), MakeCylinder(gp_Pnt(0, 0, -1), 9.99, 42));
  for (const Sample& sample : SamplesOf(*Measure(tube, Rays, 3)))
    ASSERT_NEAR(sample.Thickness, std::abs(sample.Normal.Z) > 0.5 ? 40 : 0.01, 1e-3);
}

TEST_F(WallThickness, OfBallsAndHollowSpheresIsRightWithinTheSag) {
  std::mt19937 random(7);
  std::uniform_real_distribution<double> any(0, 1);
  for (int trial = 0; trial < 6; ++trial) {
    // The first trial is fixed at radius 10 and thickness 2. The others draw a radius between 1
    // and about 55 and a wall of 5 to 95 percent of it.
    const double radius = trial ? std::exp(4 * any(random)) : 10, thickness = trial ? radius * (0.05 + 0.9 * any(random)) : 2;
    const gp_Pnt centre(100 * any(random), 100 * any(random), 100 * any(random));
    const TopoDS_Shape ball = MakeSphere(centre, radius), hollow = Cut(ball, MakeSphere(centre, radius - thickness));
    for (const Method method : {Spheres, Rays}) {
      // The largest sphere that touches a ball from inside is the ball itself, so both methods
      // give the diameter at every place.
      for (const Sample& sample : SamplesOf(*Measure(ball, method, radius / 3))) ASSERT_NEAR(sample.Thickness, 2 * radius, Sag);
      for (const Sample& sample : SamplesOf(*Measure(hollow, method, radius / 3))) ASSERT_NEAR(sample.Thickness, thickness, Sag);
    }
  }
}

TEST_F(WallThickness, OfARingAndAConeIsRightWithinTheSag) {
  for (const Method method : {Spheres, Rays})
    for (const Sample& sample : SamplesOf(*Measure(BRepPrimAPI_MakeTorus(20, 3).Shape(), method, 2)))
      ASSERT_NEAR(sample.Thickness, 6, Sag);

  constexpr double radius = 10, height = 20;
  for (const double length : {height, 20 * height, height / 6}) {
    // The angle between base and side at the rim, seen in a section through the axis.
    const double atRim = std::atan2(length, radius);
    for (const Sample& sample : SamplesOf(*Measure(BRepPrimAPI_MakeCone(radius, 0, length).Shape(), Spheres, length / 10))) {
      const double fromAxis = std::hypot(sample.Point.X, sample.Point.Y);
      // The distance from the rim along the surface: straight inwards on the base, up the slant on
      // the side. A sphere that touches both surfaces at that distance has its radius times the
      // tangent of half the angle. With radius 10 and length 20 the centre of the base gives 10 *
      // 0.618 = 6.18, the inscribed sphere.
      const double fromRim = sample.Normal.Z > 0.99 ? radius - fromAxis : std::hypot(radius - fromAxis, sample.Point.Z);
      // It touches base and side, or the side all round.
      double sphere = fromRim * std::tan(atRim / 2);
      // From the side the sphere can also grow until its centre is on the axis, where it touches
      // all round. The sideways part of the side's normal is the sine of the angle, hence the
      // division.
      if (sample.Normal.Z < 0.99) sphere = std::min(sphere, fromAxis / std::sin(atRim));
      ASSERT_NEAR(sample.Thickness, 2 * sphere, Sag) << length << " " << fromAxis << " " << sample.Point.Z;
    }
  }
  const TopoDS_Shape cone = BRepPrimAPI_MakeCone(radius, 0, height).Shape();
  for (const Sample& sample : SamplesOf(*Measure(cone, Rays, 2))) {
    if (sample.Normal.Z < 0.99) continue;
    // The height of the side above a point of the base: halfway out it is 20 * (1 - 0.5) = 10. The
    // side rises 2 for each 1 inwards, so a sideways error of the mesh counts double along the
    // ray, which the tolerance allows for.
    const double above = height * (1 - std::hypot(sample.Point.X, sample.Point.Y) / radius);
    ASSERT_NEAR(sample.Thickness, above, 2 * Sag);
  }
}

// So many long triangles lie round it that the walls are meshed anew with shorter ones.
TEST_F(WallThickness, OfALongCylinderIsItsWidth) {
  constexpr double radius = 100, height = 400, sag = 0.01;
  const auto operation = Create(ZorCreateBodyFromShape(Factory.get(), MakeCylinder({0, 0, 0}, radius, height)), Spheres, 20);
  operation->SetTessellationSettings(sag, 20);
  for (const Sample& sample : SamplesOf(*Run(*operation))) {
    const double toSide = radius - std::hypot(sample.Point.X, sample.Point.Y);
    const double toEnd = std::min(sample.Point.Z, height - sample.Point.Z);
    // The cylinder is 400 long and 200 wide, so the opposite end is too far away to limit a sphere
    // from either end.
    const double expected = std::abs(sample.Normal.Z) > 0.5 ? 2 * toSide : 2 * std::min(radius, toEnd);
    ASSERT_NEAR(sample.Thickness, expected, 2 * sag) << toSide << " " << toEnd;
  }
}

// Between two planes that meet at the tip, the sphere touches both; the ray goes straight up.
TEST_F(WallThickness, OfAWedgeGrowsFromItsTip) {
  const struct { double Length, Width, Angle, Step; } wedges[] = {{40, 60, 0.4, 3}, {1, 1, 0.1, 0.05}};
  for (const auto& [length, width, angle, step] : wedges) {
    ZorTopBuilder builder(Factory.get());
    ZorVertex* corners[6];
    // Corners 0 to 2 lie at y = 0 and 3 to 5 at the full width. Within each three come the tip,
    // the far bottom and the far top.
    for (int side : {0, 1}) {
      corners[3 * side] = builder.CreateVertex(ZorMathPoint(0, width * side, 0));
      corners[3 * side + 1] = builder.CreateVertex(ZorMathPoint(length, width * side, 0));
      corners[3 * side + 2] = builder.CreateVertex(ZorMathPoint(length, width * side, length * std::tan(angle)));
    }
    std::vector<ZorEdge*> edges;
    std::vector<ZorCellUse> faces;
    // The rounds turn counterclockwise seen from outside, as in Blocks, which is why they take the
    // same orientation of -1.
    for (const std::vector<int>& round : {std::vector{0, 1, 2}, {3, 5, 4}, {0, 3, 4, 1}, {1, 4, 5, 2}, {2, 5, 3, 0}}) {
      std::vector<ZorVertex*> polygon;
      for (const int corner : round) polygon.push_back(corners[corner]);
      faces.push_back({MakePolygon(Factory.get(), polygon, edges), -1});
    }
    ZorBody* const wedge = Blocks(Factory.get()).MakeBody(faces);
    for (const Method method : {Spheres, Rays})
      for (const Sample& sample : SamplesOf(*Measure(wedge, method, step))) {
        if (sample.Normal.Z < 0.99) continue;  // of the bottom
        const auto& [x, y, z] = sample.Point;
        // The radius is limited by the slope, the end wall and the two sides. At x = 10 and an
        // angle of 0.4 the slope allows 10 * tan(0.2) = 2.03, so the sphere gives 4.05 and the ray
        // 10 * tan(0.4) = 4.23.
        const double sphere = 2 * std::min({x * std::tan(angle / 2), length - x, y, width - y});
        ASSERT_NEAR(sample.Thickness, method == Spheres ? sphere : x * std::tan(angle), 1e-5) << method << " " << x << " " << y;
      }
  }
}

// A bore that touches a face from behind leaves a blade, whose faces fold back on each other at its edge, whichever way it
// stands.
TEST_F(WallThickness, OfABladeGrowsFromItsEdge) {
  for (const double angle : {0.0, 0.7, 1.4, 2.1, 2.8})
    for (const Method method : {Spheres, Rays})
      for (const Sample& sample : SamplesOf(*Measure(MakeBlade(angle), method, 0.5))) {
        // Keeps the flat face whose inward normal points along the angle.
        if (sample.Normal * ZorMathVector(std::cos(angle), std::sin(angle), 0) < 0.99) continue;
        const double fromEdge = std::hypot(sample.Point.X, sample.Point.Y);
        // The bore has radius 5 and touches the face at the edge, so the blade is 5 - sqrt(25 - d
        // * d) thick at distance d: 1 at 3. From about 4.9 on the thickness is capped at 4, which
        // also keeps the root away from negative numbers.
        const double across = fromEdge < 4.9 ? std::min(5 - std::sqrt(25 - fromEdge * fromEdge), 4.) : 4;
        // A sphere may be smaller than the way straight across, so for it the formula is only an
        // upper bound. The ray has to match from both sides.
        ASSERT_GE(sample.Thickness, method == Rays ? across - Sag : 0) << angle << " " << fromEdge;
        ASSERT_LE(sample.Thickness, across + Sag) << angle << " " << fromEdge;
      }
}

// A mesh of a solid to try every triangle of. How far it lies from the solid decides what can be said of a point: walls that have
// hardly turned, and those right beside it, are left out.
class AllTriangles {
 public:
  AllTriangles(const ZorBody* iBody, double iSag) : _Sag(iSag) {
    ZorTessPolyMeshTessellator::Compute(iBody, ZorTessSettings(static_cast<float>(iSag), 1e30F, 0.4F), 6, &_Mesh, nullptr);
  }

  // The error is how far the sag of the mesh may shift the thickness.
  struct Fit {
    double Thickness, Error;
  };
  // The sphere that touches the surface at the point and the first triangle.
  Fit FitSphere(const Sample& iSample, double iLeastTurn, double iNear) const {
    // The search starts with a radius of 1000 and only shrinks it. If no triangle counts, the
    // thickness stays 2000, which callers can recognise.
    Contact best{1000, 2};
    for (const ZorPolyTriangle& triangle : _Mesh.GetTriangles())
      if (triangle.Vertex[0])
        Meet(iSample,
             {_Mesh.GetPoint(triangle.Vertex[0]), _Mesh.GetPoint(triangle.Vertex[1]), _Mesh.GetPoint(triangle.Vertex[2])},
             1 - std::cos(iLeastTurn * ZorDegreeToRadian), iNear, best);
    // Moving a wall by the sag changes the radius by sag / (1 - cosine), and the thickness by
    // twice that. Straight opposite the divisor is 2 and the error just the sag; at a turn of 20
    // degrees it is 0.06, and a sag of 0.02 gives an error of about 0.66.
    return {2 * best.Radius, 2 * _Sag / best.Turn};
  }

 private:
  struct Contact {
    double Radius, Turn;  // 1 - cosine of the turn
  };

  // Shrinks the best sphere until it only touches this triangle. If the triangle does not reach
  // into the best sphere, it cannot give a smaller one and is done with at once.
  static void Meet(const Sample& iSample, const ZorMathPoint (&iCorners)[3], double iLeastTurn, double iNear, Contact& ioBest) {
    const ZorPolyPointTriangleDistance distance;
    // Tells whether the triangle reaches into the sphere of that radius and leaves its nearest
    // point in the foot. The small margin keeps rounding at a mere touch from counting as inside.
    const auto isNearer = [&](double radius, ZorPolyTriangleFoot& foot) {
      return distance.Run(iSample.Point + radius * iSample.Normal, iCorners[0], iCorners[1], iCorners[2], foot) == S_OK &&
             foot.SquareDistance < radius * radius * (1 - 1e-9);
    };
    ZorPolyTriangleFoot foot;
    if (!isNearer(ioBest.Radius, foot)) return;
    const ZorMathDirection inwards = (iCorners[2] - iCorners[0]) ^ (iCorners[1] - iCorners[0]);
    // The cosine between the two inward normals is near 1 for a wall that has hardly turned, such
    // as the surface round the point itself.
    if (inwards * iSample.Normal > 1 - iLeastTurn) return;
    Contact contact = ioBest;
    ZorMathVector place;
    // Each step takes the sphere through the nearest point found so far, then looks for a point
    // inside that smaller sphere. It ends when there is none, or after 50 steps with what has been
    // reached.
    for (int step = 0; step < 50; ++step) {
      place = (iCorners[0] - iSample.Point) + foot.Weight[1] * (iCorners[1] - iCorners[0]) +
              foot.Weight[2] * (iCorners[2] - iCorners[0]);
      // The radius of the sphere that touches at the sample and passes through the place. The foot
      // was strictly inside the sphere before, so the divisor is positive. A place 2 sideways and
      // 4 inwards gives 20 / 8 = 2.5.
      contact.Radius = place.SquareNorm() / (2 * (place * iSample.Normal));
      // For the same place this is 4 / 2.5 = 1.6, that is 1 minus a cosine of -0.6 between the
      // normals at both contacts.
      contact.Turn = place * iSample.Normal / contact.Radius;
      if (!isNearer(contact.Radius, foot)) break;
    }
    // The turn is tested again, now at the contact, because on an edge or a corner it differs from
    // that of the triangle's plane. A rejected contact leaves the best one as it was.
    if (contact.Turn > iLeastTurn && place.SquareNorm() > iNear * iNear) ioBest = contact;
  }

  ZorIPolyMesh _Mesh;
  double _Sag;
};

// Compares some places of a solid with what all triangles say.
void ExpectBruteForce(const ZorBody* iBody, const ZorWallThicknessPolyhedralBody& iResult, std::size_t iPlaces) {
  std::vector<Sample> samples = SamplesOf(iResult);
  // On a sharp edge the sphere has no size, and there is nothing to compare.
  std::erase_if(samples, [](const Sample& sample) { return sample.Thickness == 0; });
  std::mt19937 random(1);
  // Shuffling with a fixed seed before cutting the list spreads the places over the whole body and
  // still makes the choice repeatable.
  std::shuffle(samples.begin(), samples.end(), random);
  samples.resize(std::min(samples.size(), iPlaces));
  const AllTriangles coarse(iBody, 0.02);
  // Meshed only when a place fails the coarse comparison, and then kept for the places that
  // follow.
  std::unique_ptr<AllTriangles> fine;
  for (const Sample& sample : samples) {
    const AllTriangles::Fit fit = coarse.FitSphere(sample, 20, 0.2);
    if (std::abs(sample.Thickness - fit.Thickness) <= Sag + fit.Error) continue;
    if (sample.Thickness < 2 * Sag && fit.Thickness > 1000) continue;  // a knife's edge, thinner than what is left out
    // Thin, or a matter of some degrees: a closer look.
    if (!fine) fine = std::make_unique<AllTriangles>(iBody, 0.001);
    // Brackets the result. A turn of 17 degrees and a near limit of 0.01 admit more contacts, so
    // that sphere is the smaller one; 23 degrees and 0.2 admit fewer. A wall that has turned by
    // about 20 degrees may thus count or not.
    const AllTriangles::Fit least = fine->FitSphere(sample, 17, 0.01), most = fine->FitSphere(sample, 23, 0.2);
    EXPECT_GE(sample.Thickness, least.Thickness - Sag - least.Error)
        << sample.Point.X << " " << sample.Point.Y << " " << sample.Point.Z;
    EXPECT_LE(sample.Thickness, most.Thickness + Sag + most.Error)
        << sample.Point.X << " " << sample.Point.Y << " " << sample.Point.Z;
  }
}

TEST_F(WallThickness, OfRandomSolidsIsThatOfBruteForce) {
  for (const unsigned seed : {2u, 6u, 15u, 37u, 44u, 57u}) {
    SCOPED_TRACE(seed);
    ZorBody* const body = ZorCreateBodyFromShape(Factory.get(), MakeRandomSolid(seed));
    ExpectBruteForce(body, *Measure(body, Spheres, 2), 100);
  }
}

// Their meshes lie on both sides of the faces where the rays start.
TEST_F(WallThickness, OfRandomSolidsIsFoundByEveryRay) {
  // There is no reference thickness here, only the demand that none is negative.
  for (const unsigned seed : {1004u, 1284u})
    for (const Sample& sample : SamplesOf(*Measure(MakeRandomSolid(seed), Rays, 2)))
      ASSERT_GE(sample.Thickness, 0) << seed << " at " << sample.Point.X << " " << sample.Point.Y << " " << sample.Point.Z;
}

class WallThicknessOfParts : public WallThickness, public testing::WithParamInterface<PartModel> {
 protected:
  void SetUp() override {
    Shape = ReadPart(GetParam().Name);
    // Skipping in SetUp keeps the test body from running, so the tests can rely on a shape that is
    // not null.
    if (Shape.IsNull()) GTEST_SKIP() << "no such part here";
  }
  TopoDS_Shape Shape;
};

TEST_P(WallThicknessOfParts, IsThatOfBruteForce) {
  ZorBody* const body = ZorCreateBodyFromShape(Factory.get(), Shape);
  ExpectBruteForce(body, *Measure(body, Spheres, 10), 1000);
}

TEST_P(WallThicknessOfParts, MovesWithThem) {
  gp_Trsf motion, shift;
  motion.SetRotation(gp_Ax1(gp::Origin(), gp_Dir(1, 2, 3)), 0.7);
  shift.SetTranslation(gp_Vec(10, -20, 30));
  // The product applies its right factor first: the part is turned about the origin and then
  // shifted.
  motion = shift * motion;
  const TopoDS_Shape moved = BRepBuilderAPI_Transform(Shape, motion, true).Shape();
  for (const Method method : {Spheres, Rays}) {
    std::vector<Sample> here = SamplesOf(*Measure(Shape, method, 15)), there = SamplesOf(*Measure(moved, method, 15));
    std::mt19937 random(1);
    std::shuffle(here.begin(), here.end(), random);
    here.resize(std::min(here.size(), std::size_t{1000}));
    std::size_t compared = 0, exact = 0, close = 0;
    for (const Sample& sample : here) {
      gp_Pnt point(sample.Point.X, sample.Point.Y, sample.Point.Z);
      gp_Vec normal(sample.Normal.X, sample.Normal.Y, sample.Normal.Z);
      point.Transform(motion);
      // A vector takes only the rotation and not the shift, so the normal keeps its length of 1.
      normal.Transform(motion);
      // The point alone is not enough, as a vertex on an edge occurs once for each face there. The
      // normal picks the sample of the right face.
      const auto same = std::find_if(there.begin(), there.end(), [&](const Sample& other) {
        return other.Point.DistanceTo({point.X(), point.Y(), point.Z()}) < 1e-9 &&
               other.Normal * ZorMathVector(normal.X(), normal.Y(), normal.Z()) > 1 - 1e-9;
      });
      if (same == there.end()) continue;  // the mesh may differ here and there
      ++compared;
      const double difference = std::abs(sample.Thickness - same->Thickness);
      exact += difference < 1e-5;
      close += difference < Sag / 10;
    }
    // Without this lower limit the two checks below could pass on a handful of matches. For 1000
    // places more than 900 must be found again.
    EXPECT_GT(compared, here.size() * 9 / 10);
    EXPECT_GT(exact, compared * 96 / 100);  // rounding decides how finely the wall opposite is meshed
    // Up to two places may differ by more. Adding on the left avoids a subtraction that would wrap
    // round for unsigned counts below 2.
    EXPECT_GE(close + 2, compared);         // where a ray only just touches a wall, rounding decides whether it counts
  }
}

INSTANTIATE_TEST_SUITE_P(, WallThicknessOfParts, testing::ValuesIn(PartModels()), [](const auto& part) {
  std::string name = part.param.Name;
  // Test names may hold only letters, digits and underscores.
  std::replace(name.begin(), name.end(), '-', '_');
  return name;
});

// Environment variables that switch debugging on, for one test.
class DebugThreads {
 public:
  // The variables hold for the whole process, so the object has to live for as long as the runs it
  // is meant for. Afterwards they are unset, whatever they were before.
  explicit DebugThreads(const char* iCount) {
    setenv("ZorMathDebugMode", "1", 1);
    setenv("QelMULTITHREAD", "1", 1);
    setenv("ZorWallThickness_NbThreads", iCount, 1);
  }
  ~DebugThreads() {
    for (const char* name : {"ZorMathDebugMode", "QelMULTITHREAD", "ZorWallThickness_NbThreads"}) unsetenv(name);
  }
};

TEST_F(WallThickness, IsTheSameToTheLastBitOnSeveralThreads) {
  ZorBody* const body = ZorCreateBodyFromShape(Factory.get(), MakeDrilledPlate(200, 40, 8, 5, 8));
  for (const Method method : {Spheres, Rays}) {
    const auto operation = Create(body, method, 1);
    const std::vector<Sample> alone = SamplesOf(*Run(*operation));
    // Makes sure that there is enough work to share out among the threads.
    ASSERT_GT(alone.size(), 10000u);
    for (const char* count : {"8", "3"}) {
      const DebugThreads threads(count);
      const std::vector<Sample> together = SamplesOf(*Run(*operation));
      ASSERT_EQ(alone.size(), together.size());
      for (std::size_t i = 0; i < alone.size(); ++i) {
        // Compared for equality on purpose: neither the values nor the order of the samples may
        // depend on how the work was divided.
        ASSERT_EQ(alone[i].Point, together[i].Point);
        ASSERT_EQ(alone[i].Thickness, together[i].Thickness);
        ASSERT_EQ(alone[i].IsCloseToSharpEdge, together[i].IsCloseToSharpEdge);
      }
    }
  }
}

// The error of a run, with the bodies that its diagnoses name.
struct Refusal {
  // Stays empty when the run raises nothing, so a test that compares it with a message also
  // notices a missing error.
  std::string Key;
  std::vector<std::pair<std::string, ZorListPtrZorBody>> Diagnoses;
};
Refusal GetRefusal(ZorTopWallThickness3D& ioOperation) {
  Refusal refusal;
  try {
    ioOperation.Run();
  } catch (ZorXHContext& caught) {
    refusal.Key = caught.Get()->GetMsgId();
    if (const auto* const error = dynamic_cast<ZorTopOpInError*>(caught.Get())) {
      ZorListPtr<ZorQelDiagnosis> diagnoses;
      error->GetDiagnosisList(diagnoses, 1);
      for (const ZorQelDiagnosis* diagnosis : diagnoses) {
        ZorListPtrZorBody bodies, none;
        diagnosis->GetLocation(bodies, none, 0);
        refusal.Diagnoses.emplace_back(diagnosis->GetMsgId(), bodies);
      }
    }
  }
  return refusal;
}

TEST_F(WallThickness, RefusesVolumesThatAreNotClosed) {
  const char* const freeEdge = "TopOpInWTAVolumeContainsFreeEdge_ERR_8252";
  Blocks blocks(Factory.get());
  std::vector<ZorCellUse> faces = blocks.MakeFaces({0, 0, 0}, {1, 1, 1});
  // The last face is the one at high Z. Leaving it out frees its four edges, which gives 4 * 2 = 8
  // bodies in the diagnosis.
  const ZorCell* const missing = faces.back().Cell;
  faces.pop_back();
  const Refusal refusal = GetRefusal(*Create(blocks.MakeBody(faces), Spheres, 1));
  EXPECT_EQ(refusal.Key, freeEdge);
  ASSERT_EQ(refusal.Diagnoses.size(), 1u);
  EXPECT_EQ(refusal.Diagnoses[0].first, freeEdge);
  // For each free edge its face and the edge alone.
  const ZorListPtrZorBody& bodies = refusal.Diagnoses[0].second;
  ASSERT_EQ(bodies.Size(), 8);
  for (int i = 1; i <= 8; i += 2) {
    const ZorListPtrZorEdge edge = bodies[i + 1]->GetCells<ZorEdge>();
    ASSERT_EQ(edge.Size(), 1);
    EXPECT_NE(missing->GetBoundary().Locate(edge[1]), 0);
    EXPECT_EQ(bodies[i]->GetCells<ZorFace>().Size(), 1);
    EXPECT_TRUE(bodies[i]->Contains(edge[1]));
  }
}

TEST_F(WallThickness, RefusesVolumesThatTouchThemselvesAlongAnEdge) {
  const char* const nonManifold = "TopOpInWTANonManifold_ERR_8251";
  Blocks blocks(Factory.get());
  // The boxes meet only along the edge from (1, 1, 0) to (1, 1, 1). Blocks gives both the same
  // edge, so two faces of each box use it, four in all.
  std::vector<ZorCellUse> faces = blocks.MakeFaces({0, 0, 0}, {1, 1, 1}), others = blocks.MakeFaces({1, 1, 0}, {2, 2, 1});
  faces.insert(faces.end(), others.begin(), others.end());
  const Refusal refusal = GetRefusal(*Create(blocks.MakeBody(faces), Rays, 1));
  EXPECT_EQ(refusal.Key, nonManifold);
  ASSERT_EQ(refusal.Diagnoses.size(), 1u);
  EXPECT_EQ(refusal.Diagnoses[0].first, nonManifold);
  const ZorListPtrZorBody& bodies = refusal.Diagnoses[0].second;
  ASSERT_EQ(bodies.Size(), 2);
  EXPECT_EQ(bodies[1]->GetCells<ZorFace>().Size(), 4);
  const ZorMathBox edge = bodies[2]->GetBoundingBox();
  EXPECT_EQ(edge.GetLow(), ZorMathPoint(1, 1, 0));
  EXPECT_EQ(edge.GetHigh(), ZorMathPoint(1, 1, 1));
}

TEST_F(WallThickness, OfVolumesWithACommonFaceIsMeasuredInEach) {
  Blocks blocks(Factory.get());
  // The second entry ends the first box and the first entry starts the second, so the boxes share
  // the face at x = 3.
  const ZorMathPoint low(0, 0, 0), middles[] = {{3, 0, 0}, {3, 10, 10}}, high(9, 10, 10);
  ZorListPtr<ZorCell> volumes;
  volumes.Append(blocks.MakeVolume(blocks.MakeFaces(low, middles[1])));
  volumes.Append(blocks.MakeVolume(blocks.MakeFaces(middles[0], high)));
  for (const Method method : {Spheres, Rays}) {
    const Result result = Measure(blocks.MakeBody(volumes), method, 1.3);
    // Those of the first volume come first, and each has its own copy of the common face.
    const int count = result->GetNbFaces();
    ASSERT_EQ(count % 2, 0);
    ZorWallThicknessPolyhedralBody parts[2];
    // The comparison serves as an index: the first half of the faces goes to part 0, the rest to
    // part 1. Checked apart, the boxes must measure 3 and 6 along X, not the 9 of both together.
    for (int i = 1; i <= count; ++i) parts[i > count / 2].AddFace(new ZorWallThicknessPolyhedralFace(*result->GetFace(i)));
    ExpectBox(parts[0], method, low, middles[1]);
    ExpectBox(parts[1], method, middles[0], high);
  }
}

TEST_F(WallThickness, FollowsTheBodyBetweenRuns) {
  ZorBody* const body = MakeBox(Factory.get(), ZorMathPoint(0, 0, 0), ZorMathPoint(10, 10, 2));
  const auto operation = Create(body, Rays, 5);
  EXPECT_EQ(Run(*operation)->GetNbFaces(), 6);
  // Run has already detached the result, and it can be taken only once.
  EXPECT_EQ(operation->DetachResultingPolyhedralBody(), nullptr);
  // The operation was created before this change, so it has to look at the body anew in each run:
  // two boxes give 12 faces, and the second is only 1 thick.
  body->AddDomain(MakeBox(Factory.get(), ZorMathPoint(20, 0, 0), ZorMathPoint(30, 10, 1))->GetDomain(1));
  const Result both = Run(*operation);
  EXPECT_EQ(both->GetNbFaces(), 12);
  EXPECT_EQ(both->GetMinThickness(), 1);
  operation->SetTessellationSettings(Sag, 1);
  EXPECT_GT(Run(*operation)->GetStatistics().GetNbSamples(), 2 * both->GetStatistics().GetNbSamples());
  // None of these values sets a limit on the edges. The 12 faces then keep their 4 corners each,
  // 48 samples.
  for (const double noLimit : {0.0, -1.0, std::nan("")}) {
    operation->SetTessellationSettings(Sag, noLimit);
    EXPECT_EQ(Run(*operation)->GetStatistics().GetNbSamples(), 48u);  // the corners of each face
  }
}

TEST_F(WallThickness, TellsWhenThereIsNothingToMeasure) {
  EXPECT_EQ(ZorCreateTopWallThickness3D(Factory.get(), &TopData, nullptr), nullptr);
  // A skin has no volume, so the run succeeds with S_FALSE and leaves no result.
  const auto ofSkin = Create(MakePages(Factory.get(), {0, 1}, {1, 1}), Spheres, 1);
  EXPECT_EQ(ofSkin->Run(), S_FALSE);
  EXPECT_EQ(ofSkin->DetachResultingPolyhedralBody(), nullptr);

  const auto operation = Create(MakeBox(Factory.get(), ZorMathPoint(0, 0, 0), ZorMathPoint(100, 100, 2)), Spheres, 5);
  EXPECT_EQ(operation->Run(), S_OK);
  operation->SetTessellationSettings(Sag, 1e-6);  // far more triangles than there is room for
  EXPECT_EQ(operation->Run(), E_FAIL);
  // The first result was not detached, and the failed run must leave it in place.
  EXPECT_EQ(Result(operation->DetachResultingPolyhedralBody())->GetMaxThickness(), 2);  // of the run before
}

TEST_F(WallThickness, IsMeasuredWithoutFacesThatCantBeMeshed) {
  ZorBody* const body = ZorCreateBodyFromShape(Factory.get(), MakeTwistedBlock());
  for (const Method method : {Spheres, Rays}) {
    const auto operation = Create(body, method, 1);
    operation->SetWarningMode(701);
    // The code 2 stands for a run that has a result and a warning as well, which is why the helper
    // that expects 0 is not used.
    EXPECT_EQ(operation->Run(), 2);
    const Result result(operation->DetachResultingPolyhedralBody());
    ASSERT_TRUE(result);
    const auto warning = ZorHandle<ZorTopOpInError>::Adopt(operation->GetWarning());
    ASSERT_TRUE(warning);
    ZorListPtr<ZorQelDiagnosis> diagnoses;
    warning->GetDiagnosisList(diagnoses, 1);
    ASSERT_EQ(diagnoses.Size(), 1);
    ZorListPtrZorBody missing, none;
    diagnoses[1]->GetLocation(missing, none, 0);
    EXPECT_EQ(missing[1]->GetCells<ZorFace>().Size(), 2);

    int across = 0;
    for (const Sample& sample : SamplesOf(*result)) {
      const auto [x, y, z] = sample.Point;
      // Keeps the face at y = 0 away from its borders. There the far wall is 10 away and the
      // nearest one beside is at x = 0, so the sphere gives 4 at x = 2 and 10 from x = 5 on. The
      // height z does not enter the formula.
      if (y > 0 || x < 1 || x > 7 || z < 0.1 || z > 4.9) continue;
      EXPECT_NEAR(sample.Thickness, method == Spheres ? std::min(10.0, 2 * x) : 10, 1e-6);
      across++;
    }
    // Without this the test would pass even if the filter above left nothing to check.
    EXPECT_GT(across, 20);
  }
}

// Shows progress, and stops the run at some of it.
class Progress : public ZorQelProgressBar {
 public:
  explicit Progress(double iStop) : _Stop(iStop) {}
  std::vector<double> Steps;

 private:
  // Returning false asks the run to stop. The step is recorded first, so the last entry is the one
  // that stopped it.
  bool OnProgress(double iProgress) override {
    Steps.push_back(iProgress);
    return iProgress < _Stop;
  }
  double _Stop;
};

TEST_F(WallThickness, CanBeWatchedAndStopped) {
  const auto operation = Create(MakeBox(Factory.get(), ZorMathPoint(0, 0, 0), ZorMathPoint(60, 60, 2)), Spheres, 1);
  // Returns whether the run came to its end. Each call gets a new bar on the same operation, so
  // the operation must be usable again after an interruption.
  const auto run = [&](double stop) {
    const auto bar = ZorHandle<Progress>::Adopt(new Progress(stop));
    operation->GetTopExtensible()->SetParentProgressBar(bar, 0, 100);
    try {
      operation->Run();
    } catch (ZorXHContext& caught) {
      EXPECT_NE(dynamic_cast<ZorQelInterruptionError*>(caught.Get()), nullptr);
      EXPECT_LT(bar->Steps.back(), 100);
      EXPECT_EQ(operation->DetachResultingPolyhedralBody(), nullptr);
      return false;
    }
    EXPECT_GT(bar->Steps.size(), 10u);
    EXPECT_EQ(bar->Steps.back(), 100);
    return true;
  };
  EXPECT_FALSE(run(50));
  {
    const DebugThreads threads("4");  // what a worker raises reaches the caller
    EXPECT_FALSE(run(50));
  }
  // Progress goes up to 100, so this limit is not reached. The full run comes last because it
  // leaves its result in the operation, while the stopped runs check that there is none.
  EXPECT_TRUE(run(1000));
}

}  // namespace

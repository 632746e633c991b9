// Measures how thick the walls of a solid are, and writes the solid with its walls coloured, thin ones red, into a mesh file that
// common viewers open.
//
//   example-wall_thickness [PART.stp [RESULT.ply]]
//
// Without a part it takes a box with walls of 2 and 3 mm round a pocket.
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <memory>

#include "ZorSession.h"
#include "ZorTopWallThickness.h"

static TopoDS_Shape MakeThinBox() {
  const TopoDS_Shape block = BRepPrimAPI_MakeBox(60., 40., 20.).Shape();
  return BRepAlgoAPI_Cut(block, BRepPrimAPI_MakeBox(gp_Pnt(2, 3, 3), gp_Pnt(57, 37, 21)).Shape()).Shape();
}

using Colour = std::array<int, 3>;

// From red for 0 over yellow, green and cyan to blue for 1.
static Colour ColourOf(double iPart) {
  const double place = 4 * std::clamp(iPart, 0.0, 1.0), within = place - std::floor(place);
  const int rising = static_cast<int>(255 * within), falling = 255 - rising;
  switch (static_cast<int>(place)) {
    case 0:
      return {255, rising, 0};
    case 1:
      return {falling, 255, 0};
    case 2:
      return {0, 255, rising};
    case 3:
      return {0, falling, 255};
    default:
      return {0, 0, 255};
  }
}

// Each face of the measured body is a mesh of its own; in the file they follow one another.
template <class ColourOfThickness>
static bool WritePly(const ZorWallThicknessPolyhedralBody& iBody, const ColourOfThickness& iColourOf, const char* iFile) {
  int points = 0, triangles = 0;
  for (int i = 1; i <= iBody.GetNbFaces(); ++i) {
    points += iBody.GetFace(i)->GetMesh()->GetLargestVertex();
    triangles += iBody.GetFace(i)->GetMesh()->GetNumberOfTriangles();
  }
  std::ofstream file(iFile);
  file << "ply\nformat ascii 1.0\nelement vertex " << points << "\nproperty float x\nproperty float y\nproperty float z\n"
       << "property uchar red\nproperty uchar green\nproperty uchar blue\nproperty float thickness\n"
       << "element face " << triangles << "\nproperty list uchar int vertex_indices\nend_header\n";
  for (int i = 1; i <= iBody.GetNbFaces(); ++i) {
    const ZorWallThicknessPolyhedralFace& face = *iBody.GetFace(i);
    for (int vertex = 1; vertex <= face.GetMesh()->GetLargestVertex(); ++vertex) {
      const ZorMathPoint& point = face.GetMesh()->GetPoint(vertex);
      const auto* const measured = face.GetVertexAttribute(vertex);
      const double thickness = measured ? measured->Thickness : ZorNoThickness;
      const Colour colour = iColourOf(thickness);
      file << point.X << ' ' << point.Y << ' ' << point.Z << ' ' << colour[0] << ' ' << colour[1] << ' ' << colour[2] << ' '
           << thickness << '\n';
    }
  }
  int before = -1;  // the file counts from 0
  for (int i = 1; i <= iBody.GetNbFaces(); ++i) {
    const ZorIPolyMesh& mesh = *iBody.GetFace(i)->GetMesh();
    for (const ZorPolyTriangle& triangle : mesh.GetTriangles())
      if (triangle.Vertex[0])
        file << "3 " << before + triangle.Vertex[0] << ' ' << before + triangle.Vertex[1] << ' ' << before + triangle.Vertex[2]
             << '\n';
    before += mesh.GetLargestVertex();
  }
  return file.flush().good();
}

struct ThinPlace {
  double Thickness = ZorMathInfinite;
  ZorMathPoint Point;
};

// Edges that walls run out to have no thickness; they are left out.
static ThinPlace FindThinnest(const ZorWallThicknessPolyhedralBody& iBody) {
  ThinPlace thinnest;
  for (int i = 1; i <= iBody.GetNbFaces(); ++i) {
    const ZorWallThicknessPolyhedralFace& face = *iBody.GetFace(i);
    for (int vertex = 1; vertex <= face.GetMesh()->GetLargestVertex(); ++vertex) {
      const auto* const measured = face.GetVertexAttribute(vertex);
      if (measured && measured->Thickness > 0 && measured->Thickness < thinnest.Thickness)
        thinnest = {measured->Thickness, face.GetMesh()->GetPoint(vertex)};
    }
  }
  return thinnest;
}

static void Measure(ZorSession& ioSession, ZorBody* iSolid, const char* iResultFile) {
  const std::unique_ptr<ZorTopWallThickness3D> operation(
      ZorCreateTopWallThickness3D(ioSession.Factory(), ioSession.Data(), iSolid));
  operation->UseNormalRayMethod();  // straight through the wall; the other method fits spheres into it
  if (operation->Run() != S_OK) throw std::runtime_error("The part can't be measured: it has no volume, or a face without mesh.");
  const std::unique_ptr<ZorWallThicknessPolyhedralBody> measured(operation->DetachResultingPolyhedralBody());

  const ThinPlace thinnest = FindThinnest(*measured);
  const ZorWallThicknessStatistics& statistics = measured->GetStatistics();
  std::printf("%u places measured: %.2f to %.2f mm, %.2f mm on average.\n", statistics.GetNbSamples(),
              statistics.GetMinThickness(), statistics.GetMaxThickness(), statistics.GetMeanThickness());
  std::printf("The thinnest wall has %.2f mm, at (%.2f %.2f %.2f).\n", thinnest.Thickness, thinnest.Point.X, thinnest.Point.Y,
              thinnest.Point.Z);

  // The scale runs by ratios, so that thin walls differ as clearly as thick ones. The thinnest thousandth is red, however thin a
  // single place may be.
  const std::unique_ptr<ZorWallThicknessFrequencyDistribution> thousandths(
      statistics.ComputeEqualizedFrequencyDistribution(1000, 0));
  const double red = std::max(thinnest.Thickness, thousandths ? thousandths->GetClassValue(2) : 0);
  const double scale = std::log(std::max(statistics.GetMaxThickness() / red, 1.001));
  const auto colourOf = [&](double thickness) {
    return thickness < 0 ? Colour{160, 160, 160} : ColourOf(std::log(std::max(thickness / red, 1.0)) / scale);
  };
  if (!WritePly(*measured, colourOf, iResultFile)) throw std::runtime_error(std::string(iResultFile) + " can't be written.");
  std::printf("The coloured mesh is in %s: red up to %.2f mm, yellow %.2f, green %.2f, blue %.2f.\n", iResultFile, red,
              red * std::exp(scale / 4), red * std::exp(scale / 2), red * std::exp(scale));
}

int main(int iCount, char** iArguments) {
  return ZorRunSession([&](ZorSession& session) {
    ZorBody* const part = iCount > 1 ? session.Read(iArguments[1]) : ZorCreateBodyFromShape(session.Factory(), MakeThinBox());
    Measure(session, part, iCount > 2 ? iArguments[2] : "wall_thickness.ply");
  });
}

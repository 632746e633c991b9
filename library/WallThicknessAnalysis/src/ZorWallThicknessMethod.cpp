#include "ZorWallThicknessMethod.h"

#include "ZorWallThicknessPolyhedralFaceBuilder.h"
#include "stream/ZorQelThread.h"
#include "system/ZorEnvironment.h"

namespace {

std::size_t At(int iPlace) { return static_cast<std::size_t>(iPlace); }

int GetNumberOfThreads() {
  return ZorMathDebug::_integerGetEnv("QelMULTITHREAD") > 0
             ? std::max(1, ZorMathDebug::_integerGetEnv("ZorWallThickness_NbThreads"))
             : 1;
}

// Hands pieces of work to several threads, in no particular order.
class Pieces {
 public:
  Pieces(int iFirst, int iEnd, int iSize) : _Next(iFirst), _End(iEnd), _Size(iSize) {}
  bool Take(int& oFirst, int& oEnd) {
    oFirst = _Next.fetch_add(_Size);
    oEnd = std::min(oFirst + _Size, _End);
    return oFirst < _End;
  }

 private:
  std::atomic<int> _Next;
  const int _End, _Size;
};

}  // namespace

std::unique_ptr<ZorWallThicknessPolyhedralBody> ZorWallThicknessMethod::Run(const ZorWallThicknessGlobalAnalysisDomain& iDomain) {
  ZorAutoBaseProgressBar volumes(Oracle(), 100, nullptr);
  for (int volume = 0; volume < iDomain.GetNumberOfVolumes(); ++volume)
    volumes.AddStep(volume, iDomain.GetVolume(volume).GetNumberOfShells());
  Oracle()->ReadProgressBar()->StartStepWithChildBar(1, &volumes);
  auto result = std::make_unique<ZorWallThicknessPolyhedralBody>(Oracle()->Tolerance());
  for (int volume = 0; volume < iDomain.GetNumberOfVolumes(); ++volume) RunVolume(iDomain, volume, volumes, *result);
  return result;
}

// Measures pieces of the vertices into their places, as long as there are any.
class ZorWallThicknessMethod::Worker : public ZorQelThread {
 public:
  Worker(const std::function<void()>& iWork) : _Work(iWork) {}
  int Run() override {
    _Work();
    return 0;
  }

 private:
  const std::function<void()>& _Work;
};

void ZorWallThicknessMethod::RunVolume(const ZorWallThicknessGlobalAnalysisDomain& iDomain, int iVolume, ZorQelProgressBar& ioBar,
                                       ZorWallThicknessPolyhedralBody& ioResult) {
  using VertexAttribute = ZorWallThicknessPolyhedralFace::VertexAttribute;
  const ZorWallThicknessVolume& volume = iDomain.GetVolume(iVolume);
  const ZorWallThicknessPolyhedron& polyhedron = iDomain.GetPolyhedron(iVolume);
  const ZorIPolyMesh& mesh = polyhedron.GetMesh();
  ZorQelOutput::GetOut() << GetRunName() << "::Run(Sag = " << iDomain.GetSag() << ", MaxLength = " << iDomain.GetMaxLength()
                         << ")\n";
  const ZorTimer timer;

  constexpr int PieceSize = 256;
  const int vertexCount = mesh.GetLargestVertex() + 1;
  std::vector<VertexAttribute> attributes(At(vertexCount));
  std::vector<char> isClose(At(vertexCount));
  ioBar.StartStep(iVolume, vertexCount);
  Pieces pieces(1, vertexCount, PieceSize);
  std::atomic<int> done{0};
  const std::function<void()> measure = [&] {
    for (int first, end; pieces.Take(first, end);) {
      Oracle()->CheckForInterruption();
      ZorWallThicknessEmptySphere empty;  // for each piece anew: threads take them as they come
      for (int vertex = first; vertex < end; ++vertex) {
        const ZorWallThicknessMeasure measured = Measure(polyhedron, vertex, iDomain.GetWalls(iVolume), empty);
        attributes[At(vertex)] = {polyhedron.GetVertex(vertex).Normal, measured.Thickness};
        isClose[At(vertex)] = IsCloseToSharpEdge(volume, polyhedron.GetVertex(vertex), measured);
      }
      ioBar.SetSubstep(done += end - first);
    }
  };
  const int threadCount = GetNumberOfThreads();
  if (threadCount > 1) ZorQelOutput::GetOut() << "WallThicknessSphereMaximizer: Nb Threads = " << threadCount << "\n{\n";
  const std::vector<std::unique_ptr<Worker>> workers = [&] {
    std::vector<std::unique_ptr<Worker>> made;
    for (int thread = 0; thread < threadCount; ++thread) made.push_back(std::make_unique<Worker>(measure));
    return made;
  }();
  std::vector<ZorQelThread*> threads;
  for (const auto& worker : workers) threads.push_back(worker.get());
  ZorQelThreadManager::MultiRun(threads.data(), threadCount, threadCount);
  if (threadCount > 1) ZorQelOutput::GetOut() << "}\n";

  ZorWallThicknessPolyhedralFaceBuilder ordinary(mesh, attributes), sharp(mesh, attributes);
  for (int skin = 0; skin < polyhedron.GetNumberOfSkins(); ++skin) {
    for (int triangle = polyhedron.GetFirstTriangle(skin); triangle < polyhedron.GetFirstTriangle(skin + 1); ++triangle) {
      const bool isSharp =
          std::ranges::any_of(mesh.GetTriangle(triangle).Vertex, [&](int vertex) { return isClose[At(vertex)]; });
      (isSharp ? sharp : ordinary).AddTriangle(triangle);
    }
    ioResult.AddFace(ordinary.Build().release());
    if (std::unique_ptr<ZorWallThicknessPolyhedralFace> face = sharp.Build()) {
      face->SetCloseToSharpEdge(1);
      ioResult.AddFace(face.release());
    }
  }
  ZorQelOutput::GetOut() << "Total time: " << 1000 * timer.GetCpu() << " ms\n";
}

ZorWallThicknessMeasure ZorWallThicknessSphereMethod::Measure(const ZorWallThicknessPolyhedron& iPolyhedron, int iVertex,
                                                              const ZorWallThicknessCollidablePolyhedron& iWalls,
                                                              ZorWallThicknessEmptySphere& ioEmpty) const {
  const ZorWallThicknessPolyhedron::Vertex& vertex = iPolyhedron.GetVertex(iVertex);
  if (vertex.IsOnConvexEdge) return {0, -1};
  return iWalls.FitSphere(iPolyhedron.GetMesh().GetPoint(iVertex), vertex.Normal, ioEmpty);
}

bool ZorWallThicknessSphereMethod::IsCloseToSharpEdge(const ZorWallThicknessVolume& iVolume,
                                                      const ZorWallThicknessPolyhedron::Vertex& iVertex,
                                                      const ZorWallThicknessMeasure& iMeasure) const {
  return iVertex.IsOnConvexEdge || (iMeasure.Wall >= 0 && iVolume.MeetConvexly(iVertex.Face, iMeasure.Wall));
}

ZorWallThicknessMeasure ZorWallThicknessRayMethod::Measure(const ZorWallThicknessPolyhedron& iPolyhedron, int iVertex,
                                                           const ZorWallThicknessCollidablePolyhedron& iWalls,
                                                           ZorWallThicknessEmptySphere&) const {
  const ZorWallThicknessPolyhedron::Vertex& vertex = iPolyhedron.GetVertex(iVertex);
  if (vertex.IsUnderOverhang) return {0, -1};
  return iWalls.CastRay(iPolyhedron.GetMesh().GetPoint(iVertex), vertex.Normal, iPolyhedron.FindWayInside(iVertex));
}

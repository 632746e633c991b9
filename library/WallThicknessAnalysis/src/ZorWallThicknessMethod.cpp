/*
 * Measures the thickness at the vertices of each volume and turns the measures into the faces of a
 * result body. Run takes the volumes one after another: first all vertices are measured, then the
 * triangles are divided into faces, which needs the finished marks for sharp edges. Both steps
 * share their work among threads through an atomic counter. The sphere and ray methods supply the
 * measurement at a single vertex.
 */
#include "ZorWallThicknessMethod.h"

#include "ZorWallThicknessPolyhedralFaceBuilder.h"
#include "stream/ZorQelThread.h"
#include "system/ZorEnvironment.h"

namespace {

// Unless the first variable is positive, everything runs on one thread. If it is, a count of 0 or
// less still gives one.
int GetNumberOfThreads() {
  return ZorMathDebug::_integerGetEnv("QelMULTITHREAD") > 0
             ? std::max(1, ZorMathDebug::_integerGetEnv("ZorWallThickness_NbThreads"))
             : 1;
}

// Takes pieces of the common work until there are none left.
class ZorWallThicknessWorkerThread : public ZorQelThread {
 public:
  explicit ZorWallThicknessWorkerThread(const std::function<void()>& iWork) : _Work(iWork) {}
  int Run() override {
    _Work();
    return 0;
  }

 private:
  // Only a reference: the function must live until the thread has finished.
  const std::function<void()>& _Work;
};

// Runs the same function on all threads, one of them the caller's. Raises what one of them raised.
void RunOnThreads(int iThreads, const std::function<void()>& iWork) {
  std::vector<std::unique_ptr<ZorWallThicknessWorkerThread>> workers;
  // Plain pointers for the thread manager; the workers stay owned by the list above.
  std::vector<ZorQelThread*> threads;
  for (int thread = 0; thread < iThreads; ++thread) {
    workers.push_back(std::make_unique<ZorWallThicknessWorkerThread>(iWork));
    threads.push_back(workers.back().get());
  }
  ZorQelThreadManager::MultiRun(threads.data(), iThreads, iThreads);
}

}  // namespace

std::unique_ptr<ZorWallThicknessPolyhedralBody> ZorWallThicknessMethod::Run(const ZorWallThicknessGlobalAnalysisDomain& iDomain) {
  ZorAutoBaseProgressBar volumes(Oracle(), 100, nullptr);
  // Volumes are weighted by their number of shells, while the progress within a volume is counted
  // in vertices.
  for (int volume = 0; volume < iDomain.GetNumberOfVolumes(); ++volume)
    volumes.AddStep(volume, iDomain.GetVolume(volume).GetNumberOfShells());
  Oracle()->ReadProgressBar()->StartStepWithChildBar(1, &volumes);
  auto result = std::make_unique<ZorWallThicknessPolyhedralBody>(Oracle()->Tolerance());
  for (int volume = 0; volume < iDomain.GetNumberOfVolumes(); ++volume) {
    ZorQelOutput::GetOut() << GetRunName() << "::Run(Sag = " << iDomain.GetSag() << ", MaxLength = " << iDomain.GetMaxLength()
                           << ")\n";
    const ZorTimer timer;
    const int threads = GetNumberOfThreads();
    if (threads > 1) ZorQelOutput::GetOut() << "WallThicknessSphereMaximizer: Nb Threads = " << threads << "\n{\n";
    volumes.StartStep(volume, iDomain.GetPolyhedron(volume).GetNumberOfVertices());
    const Measures measures = MeasureVertices(iDomain, volume, threads, volumes);
    BuildResultFaces(iDomain.GetPolyhedron(volume), measures, threads, *result);
    if (threads > 1) ZorQelOutput::GetOut() << "}\n";
    ZorQelOutput::GetOut() << "Total time: " << 1000 * timer.GetCpu() << " ms\n";
  }
  return result;
}

ZorWallThicknessMethod::Measures ZorWallThicknessMethod::MeasureVertices(const ZorWallThicknessGlobalAnalysisDomain& iDomain,
                                                                         int iVolume, int iThreads,
                                                                         ZorQelProgressBar& ioBar) const {
  constexpr int PieceSize = 256;
  const ZorWallThicknessPolyhedron& polyhedron = iDomain.GetPolyhedron(iVolume);
  // Vertices are numbered from 1. The arrays get one place more, so that a vertex number serves as
  // index and place 0 stays unused.
  const int end = polyhedron.GetNumberOfVertices() + 1;
  Measures measures;
  measures.Attributes.resize(At(end));
  measures.IsCloseToSharpEdge.resize(At(end));
  std::atomic<int> next{1}, done{0};
  RunOnThreads(iThreads, [&] {
    // Each fetch_add reserves a piece for one thread. With 600 vertices the pieces are 1 to 256,
    // 257 to 512 and 513 to 600; the next start, 769, is past the end and stops the thread.
    for (int first = next.fetch_add(PieceSize); first < end; first = next.fetch_add(PieceSize)) {
      Oracle()->CheckForInterruption();
      ZorWallThicknessNeighbour neighbour;  // for each piece anew: threads take them as they come
      const int last = std::min(first + PieceSize, end) - 1;
      for (int place = first; place <= last; ++place) {
        // The sphere method starts from what the points before left in the neighbour, so vertices
        // are taken in their turn and not by number. Results are stored under the vertex number.
        // Threads don't write to the same element as long as each vertex has just one turn.
        const int vertex = polyhedron.GetVertexInTurn(place);
        const ZorWallThicknessMeasure measured = Measure(polyhedron, vertex, iDomain.GetWalls(iVolume, GetWallKind()), neighbour);
        measures.Attributes[At(vertex)] = {polyhedron.GetVertex(vertex).Normal, measured.Thickness};
        measures.IsCloseToSharpEdge[At(vertex)] =
            IsCloseToSharpEdge(iDomain.GetVolume(iVolume), polyhedron.GetVertex(vertex), measured);
      }
      ioBar.SetSubstep(done += last - first + 1);
    }
  });
  return measures;
}

// One face for each skin, and one more for its triangles at sharp edges.
void ZorWallThicknessMethod::BuildResultFaces(const ZorWallThicknessPolyhedron& iPolyhedron, const Measures& iMeasures,
                                              int iThreads, ZorWallThicknessPolyhedralBody& ioResult) {
  struct SkinFaces {
    std::unique_ptr<ZorWallThicknessPolyhedralFace> Ordinary, Sharp;
  };
  std::vector<SkinFaces> skins(At(iPolyhedron.GetNumberOfSkins()));
  std::atomic<int> next{0};
  RunOnThreads(iThreads, [&] {
    // Each thread has its own pair of builders and uses it for one skin after another, so Build
    // has to leave a builder empty for the next skin.
    ZorWallThicknessPolyhedralFaceBuilder ordinary(iPolyhedron, iMeasures.Attributes), sharp(iPolyhedron, iMeasures.Attributes);
    for (int skin = next++; skin < iPolyhedron.GetNumberOfSkins(); skin = next++) {
      // The triangles of a skin lie in one run that ends where the next skin begins, so
      // GetFirstTriangle must also answer for the number after the last skin.
      for (int triangle = iPolyhedron.GetFirstTriangle(skin); triangle < iPolyhedron.GetFirstTriangle(skin + 1); ++triangle) {
        // One marked vertex is enough to move the whole triangle to the sharp face.
        const bool isSharp = std::ranges::any_of(iPolyhedron.GetTriangle(triangle).Vertex,
                                                 [&](int vertex) { return iMeasures.IsCloseToSharpEdge[At(vertex)]; });
        (isSharp ? sharp : ordinary).AddTriangle(triangle);
      }
      // Only the thread that drew this skin writes its entry, so no lock is needed.
      skins[At(skin)] = {ordinary.Build(), sharp.Build()};
    }
  });
  // Faces are added after the threads are done, by the caller alone and in the order of the skins,
  // so their order doesn't depend on which thread was faster. Ownership passes to the result.
  for (SkinFaces& skin : skins) {
    if (skin.Sharp) skin.Sharp->SetCloseToSharpEdge(1);
    ioResult.AddFace(skin.Ordinary.release());
    ioResult.AddFace(skin.Sharp.release());
  }
}

ZorWallThicknessMeasure ZorWallThicknessSphereMethod::Measure(const ZorWallThicknessPolyhedron& iPolyhedron, int iVertex,
                                                              const ZorWallThicknessCollidablePolyhedron& iWalls,
                                                              ZorWallThicknessNeighbour& ioNeighbour) const {
  const ZorWallThicknessPolyhedron::Vertex& vertex = iPolyhedron.GetVertex(iVertex);
  // On a convex edge the thickness is set to 0 without a search, and -1 says that no wall was met.
  if (vertex.IsOnConvexEdge) return {0, -1};
  return iWalls.FitSphere(vertex, ioNeighbour);
}

bool ZorWallThicknessSphereMethod::IsCloseToSharpEdge(const ZorWallThicknessVolume& iVolume,
                                                      const ZorWallThicknessPolyhedron::Vertex& iVertex,
                                                      const ZorWallThicknessMeasure& iMeasure) const {
  // The vertex's own flag comes first because such a vertex has no wall. The test for a wall must
  // precede GetMeeting, which takes face numbers and would otherwise be asked about -1.
  return iVertex.IsOnConvexEdge ||
         (iMeasure.Wall >= 0 && iVolume.GetMeeting(iVertex.Face, iMeasure.Wall) == ZorWallThicknessVolume::Meeting::Convex);
}

ZorWallThicknessMeasure ZorWallThicknessRayMethod::Measure(const ZorWallThicknessPolyhedron& iPolyhedron, int iVertex,
                                                           const ZorWallThicknessCollidablePolyhedron& iWalls,
                                                           ZorWallThicknessNeighbour&) const {
  const ZorWallThicknessPolyhedron::Vertex& vertex = iPolyhedron.GetVertex(iVertex);
  // These points get thickness 0 and no wall, without casting a ray. The others are measured
  // independently of one another, so the neighbour goes unused.
  if (vertex.IsUnderOverhang) return {0, -1};
  return iWalls.CastRay(vertex);
}

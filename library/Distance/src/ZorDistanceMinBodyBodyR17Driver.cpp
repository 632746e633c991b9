/*
 * Finds the nearest points of two bodies in two steps: a search over grids of mesh points or
 * triangles collects inits, which are pairs of faces with their mesh distance, and an exact
 * measurement of those faces follows, nearest first. Run has to mesh both sides and set the margin
 * before any search, as each list of inits is built with it. The stages share the best result and
 * the set of face pairs already measured, so a later stage works only on what an earlier one left
 * open. Two infinite bodies take a way of their own without meshes.
 */
#include "ZorDistanceMinBodyBodyR17Driver.h"

#include "ZorDistanceInfinite.h"
#include "ZorDistanceMinR17PointTriangle.h"
#include "ZorDistanceTrace.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorError.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorTopBuilder.h"

namespace {

void TellBeginning(const char* iStep) {
  ZorQelOutput::GetOut() << ">>>>>>>>>>> ZorDistanceMinBodyBodyR17Driver::" << iStep << "() <<<<<<<<<<\n";
}

void TellGrid(const ZorDistanceMinR17MeshGrid& iGrid, const char* iName) {
  ZorQelOutput::GetOut() << "--> PointCount " << iName << " : " << iGrid.GetNumberOfElements() << "    VoxelCount " << iName
                         << " : " << iGrid.GetNumberOfVoxels() << "\n    NSub" << iName << " : " << iGrid.GetSubdivisions(0)
                         << " ; " << iGrid.GetSubdivisions(1) << " ; " << iGrid.GetSubdivisions(2) << "\n";
}

double MeasureElements(const ZorDistanceFacet& iFirst, const ZorDistanceFacet& iSecond) {
  // Equal sizes mean two points or two triangles. Otherwise one facet is a single point and the
  // other is taken as the triangle, whichever side it came from.
  if (iFirst.Size == iSecond.Size) return std::sqrt(ZorMeasureFacets(iFirst, iSecond).SquareDistance);
  const bool isSecondPoint = iSecond.Size == 1;
  const ZorDistanceMinR17Triangle triangle(isSecondPoint ? iFirst : iSecond);
  ZorMathPoint foot;
  return std::sqrt(
      ZorDistanceMinR17PointTriangle(triangle, (isSecondPoint ? iSecond : iFirst).Corner[0]).ComputeSquareDistance(foot));
}

// The number behind a switch of the debug mode: how many inits to refine.
int GetCapacity(const char* iSwitch, int iUsual) {
  // A value of 0 keeps the usual number and a negative one gives none: with a usual 5, 0 gives 5,
  // 8 gives 8 and -1 gives 0.
  const int wanted = ZorMathDebug::_integerGetEnv(iSwitch);
  return wanted == 0 ? iUsual : std::max(wanted, 0);
}

}  // namespace

// A face alone, ready for exact distances.
struct ZorDistanceMinBodyBodyR17Driver::FaceModel {
  ZorFace* Face;
  ZorTemporary<ZorBody> Body;
  // Built on Body and declared after it: members are destroyed in reverse order, so the model goes
  // before the body it reads.
  std::unique_ptr<ZorDistanceComputationData> Model;
};

ZorDistanceMinBodyBodyR17Driver::ZorDistanceMinBodyBodyR17Driver(const ZorTopData& iTopData, ZorBody* iFirst, ZorBody* iSecond,
                                                                 const ZorMathPoint& iReference)
    : ZorDistanceBodyBodyDriverBase(iTopData, iFirst, iSecond),
      _Tess{{iFirst, _TopData.GetSoftwareConfiguration()}, {iSecond, _TopData.GetSoftwareConfiguration()}},
      _Reference(iReference),
      _IsInfinite{iFirst->IsInfinite() != 0, iSecond->IsInfinite() != 0},
      _Resolution(iFirst->GetFactory()->GetResolution()) {}
// Defined here because FaceModel is complete only in this file, and destroying the vectors of it
// needs the full type.
ZorDistanceMinBodyBodyR17Driver::~ZorDistanceMinBodyBodyR17Driver() = default;

ZorDistanceBodyBodyResult ZorDistanceMinBodyBodyR17Driver::Run() {
  CheckInputBodies();
  if (_IsInfinite[0] && _IsInfinite[1]) return CalculateGenMinDistanceInfiniteInfinite();
  const ZorDistanceTimer timer;
  for (int side = 0; side < 2; side++) {
    if (!_IsInfinite[side]) {
      _Tess[side].Tessellate();
      continue;
    }
    // Beside a finite body, an infinite one is handled only as a single plane face. Anything else
    // ends with an empty result.
    const auto faces = _Tess[side].GetBody()->GetTable().Faces();
    if (faces.size() != 1 || !dynamic_cast<const ZorPlane*>(faces.front()->GetSurface())) {
      ZorQelnull();
      return {};
    }
    _Tess[side].TessellatePlane();
  }
  timer.Tell("Tessellate             ");
  // Mesh distances are not exact, so the order of the inits may differ from that of the true
  // distances. The margin says how far beyond the best distance an init is still worth measuring.
  _Margin = _Tess[0].GetMinSize() + _Tess[1].GetMinSize();
  return CalculateGenMinDistance();
}

std::vector<ZorFace*> ZorDistanceMinBodyBodyR17Driver::GetMissingFaces() const {
  std::vector<ZorFace*> missing;
  for (int side = 0; side < 2; side++) {
    const std::vector<ZorFace*>& coarse = _Tess[side].GetMissingFaces();
    missing.insert(missing.end(), coarse.begin(), coarse.end());
    // Only faces that GetModel was asked for are listed here, so the answer is complete only after
    // Run.
    for (const FaceModel& face : _Faces[side])  // those that failed only when they were to be measured
      if (!face.Model->GetMissingFaces().empty()) missing.push_back(face.Face);
  }
  return missing;
}

void ZorDistanceMinBodyBodyR17Driver::CheckInputBodies() const {
  // Two infinite bodies are never meshed and skip the check. In the other cases both bodies must
  // be uniform, filled and of dimension 2 or more, or the call raises.
  if (_IsInfinite[0] && _IsInfinite[1]) return;
  for (const ZorDistanceBodyTessCld& tess : _Tess) {
    int isUniform = 0, isFilled = 0;
    if (tess.GetBody()->GetDimension(&isUniform, &isFilled) < 2 || !isUniform || !isFilled)
      ZorRaiseNotImplemented("distance of bodies of mixed dimension with curved faces");
  }
}

ZorDistanceBodyBodyResult ZorDistanceMinBodyBodyR17Driver::CalculateGenMinDistanceInfiniteInfinite() const {
  TellBeginning("CalculateGenMinDistanceInfiniteInfinite");
  const ZorDistanceTimer timer;
  const ZorDistanceBodyBodyResult pair = ZorMeasureInfiniteBodies(_Tess[0].GetBody(), _Tess[1].GetBody(), _Reference);
  timer.Tell("ExactProcessInfiniteInfinite");
  return pair;
}

// Points near points lead to most pairs of near faces; those whose meshes are nearest in the middle of a triangle come later.
ZorDistanceBodyBodyResult ZorDistanceMinBodyBodyR17Driver::CalculateGenMinDistance() {
  TellBeginning("CalculateGenMinDistance");
  const ZorDistanceTimer timer;
  const auto isOn = [](const char* name) { return ZorMathDebug::_integerGetEnv(name) != 0; };
  const bool isPlane = _IsInfinite[0] || _IsInfinite[1];
  ZorDistanceBodyBodyResult best;
  // The switch is ignored for an infinite side, because this is the only stage that runs for it;
  // without it the result would stay empty.
  if (isPlane || !isOn("Dze_DISABLE_PTPT_INITS")) {
    Inits inits(20 + GetCapacity("Dze_MaxExtraInits", 0), _Margin);
    isPlane ? CalculateGenMinDistanceDiscreteInfinitePlanePt(inits) : CalculateGenMinDistanceDiscretePtPt(inits);
    ConvergeInits(inits, best);
  }
  // Runs only when the switch is exactly 1, and only while the best distance is above the
  // resolution: bodies that already touch can't come nearer.
  if (!isPlane && ZorMathDebug::_integerGetEnv("Dze_ENABLE_EXTRA_TRITRI_INITS") == 1 && best.Distance > _Resolution) {
    Inits inits(GetCapacity("Dze_MaxTriTriInits", 5), _Margin);
    CalculateGenMinDistanceDiscreteTriTri(inits);
    ConvergeInits(inits, best);
  }
  // The level comes from the software configuration. Below the one asked for here the stage is
  // left out, so the result stays what the earlier stages found.
  const int level = GetQelLevel(_TopData.GetSoftwareConfiguration(), "ZorDistanceMinBodyBodyR17Driver::CalculateGenMinDistance");
  if (!isPlane && level >= ZorQelVersionLevel_DistanceBodyBody_AdditionalInits && !isOn("Dze_DISABLE_PTTRI_INITS") &&
      best.Distance > _Resolution) {
    Inits inits(GetCapacity("Dze_MaxPtTriInits", 5), _Margin);
    CalculateGenMinDistanceDiscretePtTri(inits);
    ConvergeInits(inits, best);
  }
  timer.Tell("ExactProcess           ");
  return best;
}

void ZorDistanceMinBodyBodyR17Driver::CalculateGenMinDistanceDiscretePtPt(Inits& ioInits) const {
  TellBeginning("CalculateGenMinDistanceDiscretePtPt");
  const ZorDistanceTimer timer;
  const Grid first(_Tess[0], Grid::Mode::Points), second(_Tess[1], Grid::Mode::Points);
  TellGrid(first, "1");
  TellGrid(second, "2");
  const Comparisons comparisons = Search(first, second, ioInits);
  const long points[2] = {first.GetNumberOfElements(), second.GetNumberOfElements()};
  const long voxels[2] = {first.GetNumberOfVoxels(), second.GetNumberOfVoxels()};
  // Each count stands beside the full product, which shows what the search saved: 400 comparisons
  // for 100 and 100 points stand against 10000.
  ZorQelOutput::GetOut() << "   >nbPoints1, nbPoints2 : " << points[0] << ", " << points[1]
                         << "\n   >PtPtComparisonCount : " << comparisons.Elements
                         << "  nbPoints1*nbPoints2 : " << points[0] * points[1]
                         << "\n   >VoxelVoxelComparisonCount : " << comparisons.Voxels
                         << "  VoxelCount1*VoxelCount2 : " << voxels[0] * voxels[1] << "\n";
  timer.Tell("DiscreteProcess        ");
}

void ZorDistanceMinBodyBodyR17Driver::CalculateGenMinDistanceDiscreteInfinitePlanePt(Inits& ioInits) const {
  TellBeginning("CalculateGenMinDistanceDiscreteInfinitePlanePt");
  const ZorDistanceTimer timer;
  // The infinite side gives the triangles of its plane mesh, the finite one its points. The grids
  // stay in the order of the bodies, since Search puts the face of its first grid at place 0 of an
  // init.
  const auto getMode = [&](int side) { return _IsInfinite[side] ? Grid::Mode::Triangles : Grid::Mode::Points; };
  const Grid first(_Tess[0], getMode(0)), second(_Tess[1], getMode(1));
  const Grid& cloud = _IsInfinite[0] ? second : first;
  TellGrid(cloud, "Cloud");
  const Comparisons comparisons = Search(first, second, ioInits);
  ZorQelOutput::GetOut() << "   >PtPlaneComparisonCount : " << comparisons.Elements
                         << "\n   >VoxelPlaneComparisonCount : " << comparisons.Voxels << "\n";
  timer.Tell("DiscreteProcess        ");
}

void ZorDistanceMinBodyBodyR17Driver::CalculateGenMinDistanceDiscretePtTri(Inits& ioInits) const {
  TellBeginning("CalculateGenMinDistanceDiscretePtTri");
  // Points of the smaller body: a large one has fewer triangles than points for the same area.
  const auto getArea = [&](int side) {
    // The largest side of the bounding box stands for the area: a box of 10 by 4 by 2 gives
    // max(40, 20, 8) = 40.
    const ZorMathBox box = _Tess[side].GetBody()->GetBoundingBox();
    const ZorMathVector size = box.GetHigh() - box.GetLow();
    return std::max({size.X * size.Y, size.X * size.Z, size.Y * size.Z});
  };
  // With equal areas the points come from the first body.
  const bool isSecondSmaller = getArea(0) > getArea(1);
  const Grid first(_Tess[0], isSecondSmaller ? Grid::Mode::Triangles : Grid::Mode::Points);
  const Grid second(_Tess[1], isSecondSmaller ? Grid::Mode::Points : Grid::Mode::Triangles);
  Search(first, second, ioInits);
}

void ZorDistanceMinBodyBodyR17Driver::CalculateGenMinDistanceDiscreteTriTri(Inits& ioInits) const {
  TellBeginning("CalculateGenMinDistanceDiscreteTriTri");
  const ZorDistanceTimer timer;
  const Grid first(_Tess[0], Grid::Mode::Triangles), second(_Tess[1], Grid::Mode::Triangles);
  const Comparisons comparisons = Search(first, second, ioInits);
  const long triangles[2] = {first.GetNumberOfElements(), second.GetNumberOfElements()};
  const long voxels[2] = {first.GetNumberOfVoxels(), second.GetNumberOfVoxels()};
  ZorQelOutput::GetOut() << "   >nbTriangles[0], nbTriangles[1] : " << triangles[0] << ", " << triangles[1]
                         << "\n   >TriTriComparisonCount : " << comparisons.Elements
                         << "  nbTriangles[0]*nbTriangles[1] : " << triangles[0] * triangles[1]
                         << "\n   >VoxelVoxelComparisonCount : " << comparisons.Voxels
                         << "  VoxelCount1*VoxelCount2 : " << voxels[0] * voxels[1] << "\n";
  timer.Tell("DiscreteProcessTriTri        ");
}

ZorDistanceMinBodyBodyR17Driver::Comparisons ZorDistanceMinBodyBodyR17Driver::Search(const Grid& iFirst, const Grid& iSecond,
                                                                                     Inits& ioInits) const {
  Comparisons comparisons;
  const ZorDistancePlacement here;
  ZorDistanceBound bound;
  // The bound starts at the reach of the inits and is set again after each pair of voxels, since
  // the inits added meanwhile may have changed the reach. The tree walk can then leave out more
  // pairs.
  bound.SetLength(ioInits.GetReach());
  ZorVisitNearPairs(iFirst.GetTree(), iSecond.GetTree(), here, bound, [&](int one, int other) {
    comparisons.Voxels++;
    for (const auto first : iFirst.GetElements(one)) {
      const int element = static_cast<int>(first);
      const ZorDistanceFacet facet = iFirst.GetFacet(element);
      const Grid::Ball& ball = iFirst.GetBall(element);
      for (const auto second : iSecond.GetElements(other)) {
        comparisons.Elements++;
        const int otherElement = static_cast<int>(second);
        const Grid::Ball& otherBall = iSecond.GetBall(otherElement);
        // A cheap test with the balls around the elements comes before the real measurement. With
        // a reach of 5 and radii 1 and 2, centres 8 or more apart mean that the elements are at
        // least 5 apart, so they can't give an init. Squares are compared to save the root.
        const double reach = ioInits.GetReach() + ball.Radius + otherBall.Radius;
        if ((otherBall.Centre - ball.Centre).SquareNorm() >= reach * reach) continue;
        const double distance = MeasureElements(facet, iSecond.GetFacet(otherElement));
        if (distance >= ioInits.GetReach()) continue;
        // An element can belong to several faces, such as a point on a common border. Each face on
        // one side is paired with each on the other: two faces and three faces make six pairs with
        // the same distance.
        iFirst.VisitFaces(element, [&](ZorFace* face) {
          iSecond.VisitFaces(otherElement, [&](ZorFace* otherFace) {
            ioInits.AddInitOncePerCellPair({distance, {face, otherFace}});
          });
        });
      }
    }
    bound.SetLength(ioInits.GetReach());
  });
  // ConvergeInits stops at the first init that is too far, so it needs them in rising order.
  ioInits.Sort();
  return comparisons;
}

// Exactly, face by face. One that fails doesn't take the others along.
void ZorDistanceMinBodyBodyR17Driver::ConvergeInits(const Inits& iInits, ZorDistanceBodyBodyResult& ioBest) {
  for (const ZorDistanceMinR17Init& init : iInits.GetInits()) {
    // Ends the whole loop, not just this step, as the inits after this one are no nearer. With a
    // best of 10 and a margin of 0.5, an init at 10.4 is still measured and one at 10.6 ends the
    // work.
    if (ioBest.Distance <= _Resolution || init.Distance > ioBest.Distance + _Margin) return;
    // The pair is entered before it is measured, so one that fails isn't tried again by a later
    // stage either.
    if (!_Measured.emplace(init.Faces[0], init.Faces[1]).second) continue;
    try {
      const ZorDistanceTimer timer;
      ZorDistanceComputationData &first = GetModel(0, init.Faces[0]), &second = GetModel(1, init.Faces[1]);
      // The best distance so far goes in as the limit, and a pair that is found replaces the best
      // without another comparison.
      const ZorDistanceBodyBodyResult pair =
          ZorFindNearestPair(first, second, ZorDistancePlacement(), ioBest.Distance, _Reference);
      if (pair.IsFound()) ioBest = pair;
      timer.Tell("FineMinDistanceConvergence");
    } catch (ZorXHContext&) {
      ZorQelnull();
    }
  }
}

ZorDistanceComputationData& ZorDistanceMinBodyBodyR17Driver::GetModel(int iSide, ZorFace* iFace) {
  std::vector<FaceModel>& faces = _Faces[iSide];
  // Each side keeps its own list, so a face that occurs in many inits is prepared once.
  auto found = std::ranges::find(faces, iFace, &FaceModel::Face);
  if (found == faces.end()) {
    // The face is put into a body of its own so that the model covers nothing else. If this or the
    // model throws, no half-made entry is left in the list, and ConvergeInits goes on with the
    // next init.
    ZorTemporary<ZorBody> body(ZorTopBuilder(iFace->GetFactory()).CreateBody(ZorListPtrZorCell(iFace)));
    auto model = std::make_unique<ZorDistanceComputationData>(body.get());
    // The model was made from the pointer that the body holds, so the body must move into the
    // entry along with it to live as long.
    faces.push_back({iFace, std::move(body), std::move(model)});
    found = faces.end() - 1;
  }
  // The reference is to the object behind the pointer, not to the entry, so it stays valid when
  // the vector grows and moves its entries.
  return *found->Model;
}

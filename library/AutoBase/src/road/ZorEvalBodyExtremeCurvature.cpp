#include "AutoBase/ZorEvalBodyExtremeCurvature.h"

#include "geometry/ZorLocalAnalysis2D.h"
#include "mesh/ZorTessPolyMeshTessellator.h"
#include "stream/ZorQelOutput.h"
#include "system/ZorError.h"
#include "topology/ZorTopTools.h"

using Evaluation = ZorEvalBodyExtremeCurvature;

Evaluation::~ZorEvalBodyExtremeCurvature() = default;

// Less than this is flat.
static double GetLeastCurvature(const ZorGeoFactory* iFactory) { return ZorGetTolerance(iFactory).Parameter(); }

bool Evaluation::ComputeMinMaxCurvature(const ZorTessPolyMeshVertexUV& iVertex, const ZorShell& iShell, double& oMin,
                                        double& oMax) {
  short onSurface = 0;
  const ZorSurface* const surface = iVertex.GetFace()->GetSurface(&onSurface);
  const int sense = onSurface * iShell.GetOrientation(iVertex.GetFace());
  double low = 0, high = 0;
  if (std::abs(sense) != 1 || !ZorLocalAnalysis2D(surface, iVertex.GetParam()).GetCurvatures(low, high)) return false;
  oMin = sense == 1 ? low : -high;
  oMax = sense == 1 ? high : -low;
  return true;
}

int Evaluation::Run() {
  _IsComputed = false;
  const ZorListPtr<ZorDomain> shells = _Factory && _Body ? _Body->GetDomains(2, 2) : ZorListPtr<ZorDomain>();
  if (shells.Size() != 1) {
    ZorQelnull();
    return 0;
  }
  const auto& shell = static_cast<const ZorShell&>(*shells[1]);

  const auto factory = ZorHandle<ZorPolyFactory>::Adopt(ZorPolyFactoryRetriever::GetPolyFactory());
  const auto mesh = ZorHandle<ZorIPolyMesh>::Adopt(factory->CreateMesh());
  ZorTessPolyMeshVertexAttributeLayer layer;
  const ZorTessSettings settings(static_cast<float>(std::max(_Sag, _Factory->GetResolution())),
                                 static_cast<float>(ZorMathInfinite), static_cast<float>(ZorPI / 4), 0, 2, 3, "Brindle");
  if (ZorTessPolyMeshTessellator::Compute(_Body, settings, 6, mesh, &layer, _Configuration, "Brindle") != 0) return 0;

  struct Extreme {
    double Curvature;
    const ZorTessPolyMeshVertexUV* Place = nullptr;
  };
  Extreme lowest{ZorMathInfinite}, highest{-ZorMathInfinite};
  for (int vertex = 1; vertex <= mesh->GetLargestVertex(); ++vertex) {
    const ZorTessPolyMeshVertexAttribute* const contexts = layer.Get(vertex);
    if (!contexts) continue;
    for (const ZorTessPolyMeshVertexUV& context : contexts->GetUVContexts()) {
      double low = 0, high = 0;
      if (!ComputeMinMaxCurvature(context, shell, low, high)) continue;
      if (low < lowest.Curvature) lowest = {low, &context};
      if (high > highest.Curvature) highest = {high, &context};
    }
  }
  if (!lowest.Place || !highest.Place) return 0;

  const auto tell = [&](const char* name, const Extreme& extreme) {
    if (std::abs(extreme.Curvature) <= GetLeastCurvature(_Factory)) return;
    ZorQelOutput::GetOut() << name << " met on surface " << extreme.Place->GetFace()->GetSurface()->GetPersistentTag()
                           << " on (U, V)=(" << extreme.Place->GetU() << ", " << extreme.Place->GetV()
                           << "), R = " << 1 / extreme.Curvature << "\n";
  };
  tell("MinCurvatureRadius", lowest);
  tell("MaxCurvatureRadius", highest);
  _MinCurvature = lowest.Curvature;
  _MaxCurvature = highest.Curvature;
  _IsComputed = true;
  return 1;
}

int Evaluation::GetMinMaxCurvature(double& ioMin, double& ioMax) const {
  if (_IsComputed) {
    ioMin = _MinCurvature;
    ioMax = _MaxCurvature;
  }
  return _IsComputed;
}

int Evaluation::GetMinCurvatureRadius(double& ioRadius) const {
  if (_IsComputed) {
    const double curvature = std::max(std::abs(_MinCurvature), std::abs(_MaxCurvature));
    ioRadius = curvature > GetLeastCurvature(_Factory) ? 1 / curvature : ZorGetTolerance(_Factory).LargeLength();
  }
  return _IsComputed;
}

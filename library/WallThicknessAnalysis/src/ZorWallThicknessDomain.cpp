/*
 * Holds what an analysis needs of a body and keeps it from one run to the next. The domain
 * collects the volumes when it is made; Prepare then builds the points to measure at and the walls
 * to measure against, each at first need, and must return S_OK before a method reads them.
 * Volumes, polyhedra and walls share their indices. The cache keeps one domain and replaces it
 * when the body or the settings change.
 */
#include "ZorWallThicknessDomain.h"

#include <algorithm>

#include "mesh/ZorTessPolyMeshTessellator.h"

namespace {

// Whether so many long thin triangles lie side by side, round a cone say, that each search would have to look at all of them.
bool HasManyNeedles(const ZorIPolyMesh& iMesh, double iLongest) {
  constexpr int Many = 500;
  constexpr double Thinnest = 0.02;  // height to length
  // The cross product is the longest side times the height on it, so dividing by the square of
  // that side gives height to length. With a side of 10, a height of 0.1 gives 1 < 2, a needle; a
  // height of 0.3 gives 3, none.
  const auto isNeedle = [&](const ZorPolyTriangle& triangle) {
    if (!triangle.Vertex[0]) return false;
    const ZorMathPoint &a = iMesh.GetPoint(triangle.Vertex[0]), &b = iMesh.GetPoint(triangle.Vertex[1]),
                       &c = iMesh.GetPoint(triangle.Vertex[2]);
    const double square = std::max({(b - a).SquareNorm(), (c - b).SquareNorm(), (a - c).SquareNorm()});
    return square > iLongest * iLongest && ((b - a) ^ (c - a)).Norm() < Thinnest * square;
  };
  return std::ranges::count_if(iMesh.GetTriangles(), isNeedle) > Many;
}

}  // namespace

ZorWallThicknessGlobalAnalysisDomain::ZorWallThicknessGlobalAnalysisDomain(ZorTopOracle* iOracle, const ZorBody* iBody,
                                                                           double iSag, double iMaxLength)
    : ZorOracleObject(iOracle), _Body(iBody), _Sag(iSag), _MaxLength(iMaxLength) {
  const ZorListPtr<ZorDomain> lumps = iBody->GetDomains(3, 3);
  for (const ZorDomain* const lump : lumps) {
    if (lump->GetNumberOfCells() > 1)
      ZorQelOutput::GetOut() << "ZorWallThicknessAnalysisDomainFactory::NewGlobalAnalysisDomain: several volumes in one lump";
    for (const ZorDomain::Entry& entry : lump->GetEntries()) {
      if (entry.Cell->GetDimension() != 3) continue;
      ZorQelOutput::GetOut() << "ZorWallThicknessVolume: for ZorVolume[" << entry.Cell->GetPersistentTag() << "]\n";
      // The dimension test above is what permits the cast. The volume's constructor may raise
      // ZorTopOpInError, and then no domain comes about.
      _Volumes.push_back(
          std::make_unique<ZorWallThicknessVolume>(iOracle, iBody, static_cast<const ZorVolume*>(entry.Cell.Get())));
    }
  }
}

// Null when no face can be meshed.
std::unique_ptr<ZorWallThicknessGlobalAnalysisDomain::Tessellation> ZorWallThicknessGlobalAnalysisDomain::Tessellate(
    double iEdgeSag, double iMaxLength, double iAngle) {
  // Zero or a negative length means no limit; the default length of an empty box relies on this.
  const double longest = iMaxLength > 0 ? std::min(iMaxLength, ZorMathInfinite) : ZorMathInfinite;
  ZorTessSettings settings(static_cast<float>(_Sag), static_cast<float>(longest), static_cast<float>(iAngle), 0, 2, 3, "Brindle");
  settings.SetSag1D(static_cast<float>(iEdgeSag));
  auto result = std::make_unique<Tessellation>();
  ZorTessPolyMeshTessellator::Compute(_Body, settings, 6, &result->Mesh, &result->Layer, Oracle()->GetSoftwareConfiguration(),
                                      "Brindle");
  Oracle()->CheckForInterruption();
  // Several tessellations of the same body can miss the same face, so each is listed once. This
  // comes before the test for triangles, so that the faces are known even when null is returned.
  for (ZorFace* face : result->Layer.GetMissingFaces())
    if (std::ranges::find(_MissingFaces, face) == _MissingFaces.end()) _MissingFaces.push_back(face);
  return result->Mesh.GetNumberOfTriangles() > 0 ? std::move(result) : nullptr;
}

HRESULT ZorWallThicknessGlobalAnalysisDomain::Prepare(ZorWallThicknessWallKind iWalls) {
  if (_Volumes.empty()) return S_FALSE;
  const double sag = std::max(_Body->GetFactory()->GetResolution(), _Sag);  // meshes aren't finer either
  // The points don't depend on the kind of wall, so a second method on the same domain reuses
  // them. After a failure the list is still empty and the next call tries again.
  if (_Polyhedra.empty()) {
    const auto places = Tessellate(sag, _MaxLength, ZorPIBY4);
    if (!places) return E_FAIL;
    for (const auto& volume : _Volumes)
      _Polyhedra.push_back(std::make_unique<ZorWallThicknessPolyhedron>(*volume, places->Mesh, places->Layer));
  }
  auto& walls = _Walls[static_cast<std::size_t>(iWalls)];
  if (walls.empty()) {
    // Where a face goes round a boss, its triangles reach into the boss as far as the sag of the edge. Closed walls can't be
    // divided later where they turn out to be too coarse.
    auto mesh = iWalls == ZorWallThicknessWallKind::Exact ? Tessellate(0.5 * sag, ZorMathInfinite, ZorPIBY4 / 2)
                                                          : Tessellate(sag, 2 * _MaxLength, ZorPIBY4 / 2);
    // With a maximal length of 1.5, needles count from a side above 6, and the new mesh is limited
    // to 6. Without a positive maximal length the first mesh stays.
    const double longest = 4 * _MaxLength;
    if (mesh && longest > 0 && HasManyNeedles(mesh->Mesh, longest)) mesh = Tessellate(0.5 * sag, longest, ZorPIBY4 / 2);
    if (!mesh) return E_FAIL;
    for (const auto& volume : _Volumes)
      walls.push_back(std::make_unique<ZorWallThicknessCollidablePolyhedron>(*volume, mesh->Mesh, mesh->Layer, sag, iWalls));
  }
  return S_OK;
}

// The oracle gets plain pointers to the context and the cell factory, so both are made before it
// and kept beside it. Once it exists, the arguments of later calls are not looked at.
ZorTopOracle* ZorWallThicknessDomainCache::GetOracle(ZorGeoFactory* iFactory, const ZorTopData& iTopData) {
  if (!_Oracle) {
    ZorSoftwareConfiguration* const configuration = iTopData.GetSoftwareConfiguration();
    _CellFactory = std::make_unique<ZorPersistentCellFactory>(configuration);
    _Context = std::make_unique<ZorAutoBaseThreadContext>(iFactory, 0);
    _Oracle = std::make_unique<ZorTopOracle>(configuration, ZorGetTolerance(iFactory), _Context.get(), _CellFactory.get());
  }
  return _Oracle.get();
}

// GetOracle has to be called first, as the new domain is given the oracle held here.
ZorWallThicknessGlobalAnalysisDomain& ZorWallThicknessDomainCache::GetGlobalAnalysisDomain(const ZorBody* iBody, double iSag,
                                                                                           double iMaxLength) {
  const auto isSame = [tolerance = ZorGetDefaultTolerance()](double first, double second) {
    return std::abs(first - second) <= std::max(std::abs(first), std::abs(second)) * tolerance.Relative() + tolerance.Parameter();
  };
  if (!_Domain || _ChangeMark != iBody->GetChangeMark() || !isSame(_Domain->GetSag(), iSag) ||
      !isSame(_Domain->GetMaxLength(), iMaxLength)) {
    // Frees the old meshes before new ones are built. If the constructor raises, the cache is left
    // without a domain, and the next call starts afresh instead of finding an outdated one.
    _Domain.reset();
    _Domain = std::make_unique<ZorWallThicknessGlobalAnalysisDomain>(_Oracle.get(), iBody, iSag, iMaxLength);
    _ChangeMark = iBody->GetChangeMark();
  }
  return *_Domain;
}

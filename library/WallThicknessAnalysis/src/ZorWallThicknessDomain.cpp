#include "ZorWallThicknessDomain.h"

#include "mesh/ZorTessPolyMeshTessellator.h"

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
      _Volumes.push_back(
          std::make_unique<ZorWallThicknessVolume>(iOracle, iBody, static_cast<const ZorVolume*>(entry.Cell.Get())));
    }
  }
}

HRESULT ZorWallThicknessGlobalAnalysisDomain::Prepare() {
  if (_Volumes.empty()) return S_FALSE;
  if (!_Walls.empty()) return S_OK;
  struct {
    ZorIPolyMesh Mesh;
    ZorTessPolyMeshVertexAttributeLayer Layer;
  } places, walls;
  const auto tessellate = [this](auto& oResult, double maxLength, double angle) {
    const ZorTessSettings settings(static_cast<float>(_Sag), static_cast<float>(std::min(maxLength, ZorMathInfinite)),
                                   static_cast<float>(angle), 0, 2, 3, "Brindle");
    return ZorTessPolyMeshTessellator::Compute(_Body, settings, 6, &oResult.Mesh, &oResult.Layer,
                                               Oracle()->GetSoftwareConfiguration(), "Brindle") == 0;
  };
  // Walls bend between their corners, which is exact as long as small rounded edges have a few of them.
  if (!tessellate(places, _MaxLength, ZorPIBY4) || !tessellate(walls, ZorMathInfinite, ZorPIBY4 / 2)) return E_FAIL;
  for (const auto& volume : _Volumes) {
    Oracle()->CheckForInterruption();
    _Polyhedra.push_back(std::make_unique<ZorWallThicknessPolyhedron>(*volume, places.Mesh, places.Layer));
  }
  std::vector<std::unique_ptr<ZorWallThicknessCollidablePolyhedron>> polyhedra;
  for (const auto& volume : _Volumes)
    polyhedra.push_back(std::make_unique<ZorWallThicknessCollidablePolyhedron>(*volume, walls.Mesh, walls.Layer, _Sag));
  _Walls = std::move(polyhedra);
  return S_OK;
}

ZorTopOracle* ZorWallThicknessDomainCache::GetOracle(ZorGeoFactory* iFactory, const ZorTopData& iTopData) {
  if (!_Oracle) {
    ZorSoftwareConfiguration* const configuration = iTopData.GetSoftwareConfiguration();
    _CellFactory = std::make_unique<ZorPersistentCellFactory>(configuration);
    _Context = std::make_unique<ZorAutoBaseThreadContext>(iFactory, 0);
    _Oracle = std::make_unique<ZorTopOracle>(configuration, ZorGetTolerance(iFactory), _Context.get(), _CellFactory.get());
  }
  return _Oracle.get();
}

ZorWallThicknessGlobalAnalysisDomain& ZorWallThicknessDomainCache::GetGlobalAnalysisDomain(const ZorBody* iBody, double iSag,
                                                                                           double iMaxLength) {
  const auto isSame = [tolerance = ZorGetDefaultTolerance()](double first, double second) {
    return std::abs(first - second) <= std::max(std::abs(first), std::abs(second)) * tolerance.Relative() + tolerance.Parameter();
  };
  if (!_Domain || _ChangeMark != iBody->GetChangeMark() || !isSame(_Domain->GetSag(), iSag) ||
      !isSame(_Domain->GetMaxLength(), iMaxLength)) {
    _Domain.reset();
    _Domain = std::make_unique<ZorWallThicknessGlobalAnalysisDomain>(_Oracle.get(), iBody, iSag, iMaxLength);
    _ChangeMark = iBody->GetChangeMark();
  }
  return *_Domain;
}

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

// False when a face can't be meshed.
bool ZorWallThicknessGlobalAnalysisDomain::ForEachVolumeOnMesh(
    double iMaxLength,
    const std::function<void(const ZorWallThicknessVolume&, const ZorIPolyMesh&, const ZorTessPolyMeshVertexAttributeLayer&)>&
        iCall) const {
  const ZorTessSettings settings(static_cast<float>(_Sag), static_cast<float>(iMaxLength), static_cast<float>(ZorPIBY4), 0, 2, 3,
                                 "Brindle");
  ZorIPolyMesh mesh;
  ZorTessPolyMeshVertexAttributeLayer layer;
  if (ZorTessPolyMeshTessellator::Compute(_Body, settings, 6, &mesh, &layer, Oracle()->GetSoftwareConfiguration(), "Brindle") !=
      0)
    return false;
  for (const auto& volume : _Volumes) {
    Oracle()->CheckForInterruption();
    iCall(*volume, mesh, layer);
  }
  return true;
}

HRESULT ZorWallThicknessGlobalAnalysisDomain::Prepare() {
  if (_Volumes.empty()) return S_FALSE;
  if (!_Walls.empty()) return S_OK;
  std::vector<std::unique_ptr<ZorWallThicknessPolyhedron>> polyhedra;
  std::vector<std::unique_ptr<ZorWallThicknessCollidablePolyhedron>> walls;
  const bool isDone =
      ForEachVolumeOnMesh(std::min(_MaxLength, ZorMathInfinite),
                          [&](const auto& volume, const auto& mesh, const auto& layer) {
                            polyhedra.push_back(std::make_unique<ZorWallThicknessPolyhedron>(volume, mesh, layer));
                          }) &&
      ForEachVolumeOnMesh(ZorMathInfinite, [&](const auto& volume, const auto& mesh, const auto& layer) {
        walls.push_back(std::make_unique<ZorWallThicknessCollidablePolyhedron>(volume, mesh, layer, _Sag));
      });
  if (!isDone) return E_FAIL;
  _Polyhedra = std::move(polyhedra);
  _Walls = std::move(walls);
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

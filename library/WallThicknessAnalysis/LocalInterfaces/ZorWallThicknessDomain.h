#pragma once

#include "ZorWallThicknessCollidablePolyhedron.h"
#include "ZorWallThicknessPolyhedron.h"
#include "mesh/ZorTessPolyMeshVertexAttribute.h"

// All volumes of a body, ready to be measured.
class ZorWallThicknessGlobalAnalysisDomain : public ZorOracleObject {
 public:
  // Raises what the volumes raise. Moves the run's bar through step 0.
  ZorWallThicknessGlobalAnalysisDomain(ZorTopOracle* iOracle, const ZorBody* iBody, double iSag, double iMaxLength);
  const char* GetClassNameW() const override { return "ZorWallThicknessGlobalAnalysisDomain"; }

  // Meshes the volumes and their walls, each once. S_FALSE when there are none, E_FAIL when no face can be
  // meshed.
  HRESULT Prepare(ZorWallThicknessWallKind iWalls);

  int GetNumberOfVolumes() const { return static_cast<int>(_Volumes.size()); }  // from 0
  const ZorWallThicknessVolume& GetVolume(int iVolume) const { return *_Volumes[static_cast<std::size_t>(iVolume)]; }
  const ZorWallThicknessPolyhedron& GetPolyhedron(int iVolume) const { return *_Polyhedra[static_cast<std::size_t>(iVolume)]; }
  const ZorWallThicknessCollidablePolyhedron& GetWalls(int iVolume, ZorWallThicknessWallKind iWalls) const {
    return *_Walls[static_cast<std::size_t>(iWalls)][static_cast<std::size_t>(iVolume)];
  }
  const std::vector<ZorFace*>& GetMissingFaces() const { return _MissingFaces; }  // those that couldn't be meshed
  double GetSag() const { return _Sag; }
  double GetMaxLength() const { return _MaxLength; }

 private:
  struct Tessellation {
    ZorIPolyMesh Mesh;
    ZorTessPolyMeshVertexAttributeLayer Layer;
  };
  std::unique_ptr<Tessellation> Tessellate(double iEdgeSag, double iMaxLength, double iAngle);

  const ZorBody* _Body;
  double _Sag, _MaxLength;
  std::vector<std::unique_ptr<ZorWallThicknessVolume>> _Volumes;
  std::vector<ZorFace*> _MissingFaces;
  // Of each volume, once prepared.
  std::vector<std::unique_ptr<ZorWallThicknessPolyhedron>> _Polyhedra;
  std::vector<std::unique_ptr<ZorWallThicknessCollidablePolyhedron>> _Walls[2];
};

// What runs on the same body share.
class ZorWallThicknessDomainCache {
 public:
  ZorTopOracle* GetOracle(ZorGeoFactory* iFactory, const ZorTopData& iTopData);
  // That of the last call as long as neither the body nor a length has changed.
  ZorWallThicknessGlobalAnalysisDomain& GetGlobalAnalysisDomain(const ZorBody* iBody, double iSag, double iMaxLength);

 private:
  std::unique_ptr<ZorPersistentCellFactory> _CellFactory;
  std::unique_ptr<ZorAutoBaseThreadContext> _Context;
  std::unique_ptr<ZorTopOracle> _Oracle;
  std::uint64_t _ChangeMark = 0;  // of the body as it was
  std::unique_ptr<ZorWallThicknessGlobalAnalysisDomain> _Domain;
};

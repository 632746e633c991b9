#pragma once

#include <set>

#include "ZorDistanceBodyBodyDriverBase.h"
#include "ZorDistanceMinBodyBodyDriver.h"
#include "ZorDistanceMinR17MeshGrid.h"

// The minimum distance as older levels find it between skins and solids with curved faces, and between infinite lines and planes:
// coarse meshes tell which faces come nearest, and these are measured as they are. It knows borders alone, also inside a solid,
// and no upper bound.
class ZorDistanceMinBodyBodyR17Driver final : public ZorDistanceBodyBodyDriverBase {
 public:
  // The reference point picks the place between infinite bodies.
  ZorDistanceMinBodyBodyR17Driver(const ZorTopData& iTopData, ZorBody* iFirst, ZorBody* iSecond, const ZorMathPoint& iReference);
  ~ZorDistanceMinBodyBodyR17Driver() override;
  // Raises "TopOpIntNotImplemented" for wires and points, unless both bodies are infinite, and for bodies of mixed dimension.
  ZorDistanceBodyBodyResult Run() override;
  std::vector<ZorFace*> GetMissingFaces() const override;

 private:
  using Grid = ZorDistanceMinR17MeshGrid;
  using Inits = ZorDistanceMinR17InitList;
  struct Comparisons {
    long Voxels = 0, Elements = 0;
  };

  void CheckInputBodies() const;
  ZorDistanceBodyBodyResult CalculateGenMinDistanceInfiniteInfinite() const;
  ZorDistanceBodyBodyResult CalculateGenMinDistance();
  void CalculateGenMinDistanceDiscretePtPt(Inits& ioInits) const;
  void CalculateGenMinDistanceDiscreteInfinitePlanePt(Inits& ioInits) const;
  void CalculateGenMinDistanceDiscretePtTri(Inits& ioInits) const;
  void CalculateGenMinDistanceDiscreteTriTri(Inits& ioInits) const;
  Comparisons Search(const Grid& iFirst, const Grid& iSecond, Inits& ioInits) const;
  void ConvergeInits(const Inits& iInits, ZorDistanceBodyBodyResult& ioBest);
  ZorDistanceComputationData& GetModel(int iSide, ZorFace* iFace);

  struct FaceModel;
  ZorDistanceBodyTessCld _Tess[2];
  ZorMathPoint _Reference;
  bool _IsInfinite[2];
  double _Resolution;
  double _Margin = 0;  // how far the distance of mesh points may be off
  std::vector<FaceModel> _Faces[2];
  std::set<std::pair<const ZorFace*, const ZorFace*>> _Measured;
};

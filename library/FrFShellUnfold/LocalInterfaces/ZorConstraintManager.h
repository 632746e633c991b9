#pragma once

#include <memory>
#include <unordered_map>

#include "ZorFlattener.h"
#include "ZorSkinMesh.h"
#include "curves/ZorFrFCompositeCurve.h"
#include "geometry/ZorLaw.h"
#include "math/ZorMathPlane.h"

// Wires on a skin and where they lie when it is flat.
struct ZorWireImages {
  ZorListPtrZorBody Wires, Images;
  ZorRawColldouble EndAngles;              // two for each wire
  std::vector<ZorHandle<ZorLaw>> Laws;     // one for each wire, or none at all
  std::vector<ZorHandle<ZorBody>> Bodies;  // keeps them
};
// Raises an input error unless all belongs together: as many images and laws as wires, twice as many angles, and as many edges in
// each image as in its wire.
ZorWireImages ZorMakeWireImages(const ZorListPtrZorBody& iWires, const ZorListPtrZorBody& iImages,
                                const ZorRawColldouble& iEndAngles, ZorLaw* const* iLaws);

// Edges of a skin whose places in the flat result are given.
class ZorConstraintManager {
 public:
  explicit ZorConstraintManager(ZorBody* iSkin) : _Skin(iSkin) {}
  // Raises an input error when a wire doesn't run along edges of the skin.
  void AddWires(const ZorWireImages& iImages);
  void AddFixedEdges(const ZorListPtrZorEdge& iEdges);  // which stay where they are

  // Hands the places of the mesh's vertices to the flattener. Without a plane the one through all places is taken, with the
  // skin's normal. Raises an input error when they don't lie in it, or when two wires put one vertex in two places.
  void Constrain(const ZorSkinMesh& iMesh, ZorFlattener& ioFlattener, const ZorMathPlane* iPlane);
  const ZorMathPlane& GetPlane() const { return _Plane; }  // of the places: mesh triangles run counter-clockwise seen from above

  const ZorListPtrZorEdge& GetEdges() const { return _Edges; }
  ZorMathPoint GetPlace(const ZorEdge* iEdge, const ZorCrvParam& iParam) const;  // by the parameters of its edge curve

 private:
  struct Wire {
    ZorMathPoint GetPlace(const ZorCrvParam& iParam) const;
    std::unique_ptr<ZorFrFCompositeCurve> Curve, ImageCurve;
    std::unique_ptr<ZorFrFCompositeCurveMapping> Mapping, Image;
    ZorHandle<ZorLaw> Law;
  };
  void AddWire(const ZorBody* iWire, const ZorBody* iImage, ZorLaw* iLaw);
  ZorTemporary<ZorBody> LayOnSkin(ZorBody* iWire) const;
  ZorMathPlane FindPlane(const ZorSkinMesh& iMesh, const std::vector<std::pair<int, ZorMathPoint>>& iPlaces) const;

  ZorHandle<ZorBody> _Skin;
  ZorMathPlane _Plane;
  ZorListPtrZorEdge _Edges;
  std::vector<std::unique_ptr<Wire>> _Wires;
  std::unordered_map<const ZorEdge*, const Wire*> _WireOf;  // null for edges that stay where they are
};

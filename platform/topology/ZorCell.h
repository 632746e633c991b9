#pragma once

#include <span>

#include "geometry/ZorGeoFactory.h"
#include "system/ZorOnDemand.h"
#include "topology/ZorBackLinks.h"
#include "topology/ZorEngineShape.h"

class ZorBody;
class ZorCell;
class ZorDomain;
class ZorEdge;
class ZorFace;
class ZorShell;
class ZorTopData;
class ZorVertex;
class ZorWire;

// A cell met from another one: its sign there, and the curve or point that stands for the contact, or null.
struct ZorCellUse {
  ZorCell* Cell = nullptr;
  short Orientation = 1;
  ZorGeometry* Geometry = nullptr;
};

// A vertex, edge, face or volume. It has identity: the same cell is the same pointer in every body that holds it.
// The cell graph is the master; the engine's shape is a cache of it, dropped when the cell or something under it changes.
class ZorPlatformAPI ZorCell : public ZorGeometry {
  ZorDeclareClass;
  ~ZorCell() override;
  virtual int GetDimension() const = 0;
  virtual ZorGeometry* GetGeometry() const = 0;  // edge curve, surface, point; null on a volume. The same object at every call
  // Cells under it of that dimension (-1: of the next lower one), each once, in the order of its domains.
  ZorListPtr<ZorCell> GetBoundary(int iDimension = -1) const;
  ZorListPtr<ZorDomain> GetOwnDomains() const;  // loops of a face, shells of a volume; the outer one first
  virtual std::span<const ZorUse<ZorDomain>> OwnDomains() const { return {}; }  // the same, for inner code
  ZorListPtr<ZorDomain> GetDomains(const ZorBody* iBody) const;                 // those in the body that hold it directly

  // The cells of that body that it bounds: of a vertex its edges, then its faces; of an edge its faces, one entry for each side.
  // For a cell that the body does not hold: the cells of the body on which it lies.
  ZorListVal<ZorCellUse> GetBounded(const ZorBody* iBody) const;
  ZorListVal<ZorCellUse> GetSupports(const ZorBody* iBody) const;

  // Links to cells of other bodies on which this one lies. They name the support by its tag, so that they outlive everything.
  void AddSupport(const ZorCell* iSupport, short iOrientation = 1, const ZorGeometry* iGeometry = nullptr);
  void CopySupports(const ZorCell* iFrom);
  void ForgetSupports();

  // The cell or something under it has changed: forgets boxes, engine shapes and tables here and in all that holds it.
  void Touch();

  // Domains that hold it directly, in any body.
  std::span<ZorDomain* const> GetHolders() const { return _Holders.Get(); }
  ZorEngineShape& GetShapeCache() const { return _Shape; }

 protected:
  using ZorGeometry::ZorGeometry;
  virtual void TouchHolders();

 private:
  friend class ZorDomain;
  struct Support {
    std::uint32_t Cell;
    std::uint32_t Geometry;
    short Orientation;
  };
  friend class ZorBodyTable;
  ZorBackLinks<ZorDomain> _Holders;
  mutable ZorEngineShape _Shape;
  std::unique_ptr<std::vector<Support>> _Supports;
  mutable std::atomic<std::int32_t> _Place{0};  // its index in the body table that was built last around it
};

class ZorPlatformAPI ZorVertex : public ZorCell {
  ZorDeclareClass;
  int GetDimension() const override { return 0; }
  int GetTypeCode() const override { return ZorType::Vertex; }
  ZorGeometry* GetGeometry() const override { return _Point; }
  ZorPoint* GetPoint() const { return _Point; }
  const ZorMathPoint& GetMathPoint() const { return _Point->GetMathPoint(); }
  void SetPoint(ZorPoint* iPoint);
  int IsInfinite() const override;
  std::span<ZorEdge* const> GetEdges() const { return _Edges.Get(); }  // that end here, in any body; a closed one twice
  std::span<ZorFace* const> GetFaces() const { return _Faces.Get(); }  // that have it inside, not on their border

 protected:
  friend class ZorTopBuilder;
  friend class ZorEdge;
  friend class ZorFace;
  ZorVertex(ZorGeoFactory* iFactory, ZorPoint* iPoint);
  ZorMathBox ComputeBoundingBox() const override;
  void TouchHolders() override;

 private:
  ZorUse<ZorPoint> _Point;
  ZorBackLinks<ZorEdge> _Edges;
  ZorBackLinks<ZorFace> _Faces;
};

class ZorPlatformAPI ZorEdge : public ZorCell {
  ZorDeclareClass;
  ~ZorEdge() override;
  int GetDimension() const override { return 1; }
  int GetTypeCode() const override { return ZorType::Edge; }
  ZorGeometry* GetGeometry() const override { return _EdgeCurve; }
  ZorEdgeCurve* GetEdgeCurve(short* oOrientation = nullptr) const;
  ZorVertex* GetStartVertex() const { return _Start; }  // in the edge's own sense
  ZorVertex* GetEndVertex() const { return _End; }
  ZorCrvParam GetStartParam() const { return _StartParam; }  // on the edge curve
  ZorCrvParam GetEndParam() const { return _EndParam; }
  ZorCrvLimits GetLimits() const;              // between them, the lower first
  ZorPointOnEdgeCurve* GetStartPoint() const;  // made on demand, kept; not the vertices' points
  ZorPointOnEdgeCurve* GetEndPoint() const;
  ZorCrvParam GetParam(
      const ZorVertex* iVertex) const;  // on the edge curve, also of one inside; the end's when a closed edge has one vertex
  ZorMathVector GetTangent(const ZorCrvParam& iParam) const;  // unit, along the edge
  double GetLength() const;
  short GetSide(
      const ZorFace* iFace) const;  // +1 the face lies left of it, seen with the face's own normal; 0 does not bound it, 2 both
  ZorPCurve* GetPCurve(const ZorFace* iFace, short iSide = 0) const;

  void SetEdgeCurve(ZorEdgeCurve* iEdgeCurve,
                    short iOrientation);  // in place; ends keep their points, parameters are found again
  void SetPCurve(const ZorFace* iFace, short iSide, ZorPCurve* iPCurve);
  // In place: the edge between these vertices at these parameters of its edge curve.
  void SetEnds(ZorVertex* iStart, const ZorCrvParam& iStartParam, ZorVertex* iEnd, const ZorCrvParam& iEndParam);

  // Kind and convexity between two faces along the edge, or at the parameter alone. `iAngle` bounds a smooth edge (radians).
  // Without a shell it is the one that holds both faces. 0 when a face does not have the edge or has no normal there.
  int GetSharpness(ZorTopData* iTopData, const ZorFace* iFirst, const ZorFace* iSecond, struct ZorTopSharpness& oSharpness,
                   const ZorCrvParam* iParam, const ZorShell* iShell, double iAngle) const;
  int IsInfinite() const override;

 protected:
  friend class ZorTopBuilder;
  // Parameters on the edge curve; start and end follow the edge's sense, so that with orientation -1 the start is the higher one.
  ZorEdge(ZorGeoFactory* iFactory, ZorEdgeCurve* iEdgeCurve, short iOrientation, ZorVertex* iStart,
          const ZorCrvParam& iStartParam, ZorVertex* iEnd, const ZorCrvParam& iEndParam);
  ZorMathBox ComputeBoundingBox() const override;

 private:
  ZorUse<ZorEdgeCurve> _EdgeCurve;
  ZorUse<ZorVertex> _Start, _End;
  ZorCrvParam _StartParam, _EndParam;
  short _Orientation;
  struct EndPoints {
    ZorUse<ZorPointOnEdgeCurve> Start, End;
  };
  const EndPoints& GetEndPoints() const;
  ZorOnDemand<EndPoints> _EndPoints;
};

class ZorPlatformAPI ZorFace : public ZorCell {
  ZorDeclareClass;
  ~ZorFace() override;
  int GetDimension() const override { return 2; }
  int GetTypeCode() const override { return ZorType::Face; }
  ZorGeometry* GetGeometry() const override { return _Surface; }
  ZorSurface* GetSurface(short* oOrientation = nullptr) const;
  void SetSurface(ZorSurface* iSurface, short iOrientation);  // in place
  const ZorSurLimits* GetLimits() const;                      // box of the face in its surface's parameters; kept, never null
  ZorSurParam GetInsideParam() const;                         // strictly inside
  int GetNormal(const ZorSurParam& iParam,
                ZorMathDirection& oNormal) const;  // with the face's sign on its surface, not the shell's
  double GetArea() const;
  std::span<const ZorUse<ZorDomain>> OwnDomains() const override { return _Loops; }
  // Vertices bound inside the face, away from its loops.
  std::span<const ZorUse<ZorVertex>> GetInnerVertices() const { return _InnerVertices; }
  void AddInnerVertex(ZorVertex* iVertex);
  void RemoveInnerVertex(ZorVertex* iVertex);

 protected:
  friend class ZorTopBuilder;
  // Loops run with the face on their left, seen with the face's own normal.
  ZorFace(ZorGeoFactory* iFactory, ZorSurface* iSurface, short iOrientation, const ZorListPtr<ZorDomain>& iLoops);
  ZorMathBox ComputeBoundingBox() const override;
  void TouchHolders() override;

 private:
  ZorUse<ZorSurface> _Surface;
  std::vector<ZorUse<ZorDomain>> _Loops;
  std::vector<ZorUse<ZorVertex>> _InnerVertices;
  ZorOnDemand<ZorSurLimits> _Limits;
  short _Orientation;
};

class ZorPlatformAPI ZorVolume : public ZorCell {
  ZorDeclareClass;
  ~ZorVolume() override;
  int GetDimension() const override { return 3; }
  int GetTypeCode() const override { return ZorType::Volume; }
  ZorGeometry* GetGeometry() const override { return nullptr; }
  std::span<const ZorUse<ZorDomain>> OwnDomains() const override { return _Shells; }

 protected:
  friend class ZorTopBuilder;
  ZorVolume(ZorGeoFactory* iFactory, const ZorListPtr<ZorDomain>& iShells);  // the outer one first
  friend class ZorBody;
  void PutOuterShellFirst();
  ZorMathBox ComputeBoundingBox() const override;

 private:
  std::vector<ZorUse<ZorDomain>> _Shells;
};

// Kind 1 sharp, 2 smooth. Convexity 1 where oriented normals lean towards each other (convex edge of a solid), else -1; 0 where a
// smooth edge leans neither way.
struct ZorTopSharpness {
  int Kind = 0;
  short Convexity = 0;
};

using ZorListPtrZorCell = ZorListPtr<ZorCell>;
using ZorListPtrZorVertex = ZorListPtr<ZorVertex>;
using ZorListPtrZorEdge = ZorListPtr<ZorEdge>;
using ZorListPtrZorFace = ZorListPtr<ZorFace>;

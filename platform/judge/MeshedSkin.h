#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "mesh/ZorPolyMeshTree.h"
#include "mesh/ZorTessPolyMeshVertexAttribute.h"
#include "topology/ZorBody.h"

struct SkinMemory;

bool IsFlat(const ZorFace* iFace);  // so that its mesh lies on it

// The skin of a body as triangles, and what is asked of it over and over. Directions out of the matter are those of a solid.
class MeshedSkin {
 public:
  MeshedSkin(const ZorBody& iBody, double iSag);
  MeshedSkin(const ZorBody& iBody, const MeshedSkin& iOther);  // as fine, and faces of both are meshed once

  // What holds of the skin as a whole. Without faces all is 0.
  struct Figures {
    int Solids = 0, Voids = 0;  // connected skins around matter and around hollows
    double Open = 0;            // length of the sides without a neighbour
    int Euler = 0;              // falls by 2 with each opening through
    double Volume = 0;          // within the surfaces themselves
  };
  const Figures& GetFigures() const { return _Figures; }
  bool IsWhole() const { return _IsWhole; }  // all faces have a mesh
  double GetSag() const { return _Sag; }
  std::span<ZorFace* const> GetMissingFaces() const { return _Layer.GetMissingFaces(); }

  std::map<const ZorFace*, double> MeasureAreas() const;  // of the triangles of each face

  // Places all over the skin, one for each square of the spacing, but on each face at least the number given, and at most.
  struct Place {
    ZorMathPoint Point;
    ZorMathVector Out;  // of the matter, unit
    ZorFace* Face;
    double Area;  // that it stands for
  };
  // Only on the faces asked for, when there is such a question.
  std::vector<Place> Spread(double iSpacing, int iLeast, int iMost = 10000,
                            const std::function<bool(const ZorFace*)>& iIsAsked = {}) const;

  double FindFarthest(const ZorMathDirection& iWay) const;  // the level of its last vertex that way

  // Pieces of edges, smooth ones too, with the faces on both sides.
  struct Ridge {
    ZorMathPoint From, To;
    ZorFace* Faces[2];
    ZorMathVector Normals[2];
    const ZorEdge* Edge;  // null where that isn't clear
  };
  std::vector<Ridge> FindRidges() const;

  struct Foot {
    double Distance;  // the bound when nothing is nearer, and then no more is known
    ZorMathPoint Point = {};
    ZorMathVector Out = {};
    int Triangle = 0;
  };
  Foot FindFoot(const ZorMathPoint& iPoint, double iBound = ZorMathInfinite, const ZorListPtr<ZorFace>& iLeftOut = {}) const;
  double GetDistance(const ZorMathPoint& iPoint, double iBound = ZorMathInfinite) const {
    return FindFoot(iPoint, iBound).Distance;
  }
  // Any face within the distance, or null. The triangle found for one place may do for the next one, too.
  ZorFace* FindFaceNear(const ZorMathPoint& iPoint, double iDistance, int& ioTriangle) const;
  ZorFace* GetFace(const Foot& iFoot) const { return _Layer.GetFace(iFoot.Triangle); }
  // The faces on which the foot lies: more than one at a border.
  std::vector<ZorFace*> FindFacesAt(const Foot& iFoot) const;
  // Calls `iVisit(face, distance)` for the triangles within the bound.
  template <class Visit>
  void VisitNear(const ZorMathPoint& iPoint, double iBound, const Visit& iVisit) const {
    _Tree->VisitNear(
        iPoint, iBound * iBound, [](int) { return true; },
        [&](const ZorPolyFoot& iFoot) { iVisit(_Layer.GetFace(iFoot.Triangle), std::sqrt(iFoot.SquareDistance)); });
  }

  // Whether the ray leaves the matter (1) or enters it (-1) where it first meets the skin; 0 when it never does.
  int Look(const ZorMathPoint& iPoint, const ZorMathVector& iWay, double iFrom = 0) const;
  // The face that it meets there, and how far away in lengths of the way.
  struct Next {
    ZorFace* Face = nullptr;
    double Distance = ZorMathInfinite;
  };
  Next FindNext(const ZorMathPoint& iPoint, const ZorMathVector& iWay, double iFrom = 0) const;
  bool IsInside(const ZorMathPoint& iPoint) const;  // as two of three rays tell

 private:
  std::optional<ZorPolyHit> FindFirstHit(const ZorMathPoint& iPoint, const ZorMathVector& iWay, double iFrom) const;
  ZorMathPoint At(int iTriangle, const double (&iWeight)[3]) const;
  ZorMathVector Across(int iTriangle) const;  // its normal, as long as twice its area
  ZorMathVector SurfaceNormal(int iVertex, const ZorFace* iFace) const;
  ZorMathVector NormalAt(int iVertex, int iTriangle) const;
  const ZorEdge* FindEdge(int iFrom, int iTo) const;
  double FindBulge(int iTriangle) const;
  void Measure();

  MeshedSkin(const ZorBody& iBody, double iSag, std::shared_ptr<SkinMemory> iMemory);

  std::shared_ptr<SkinMemory> _Memory;
  ZorHandle<ZorIPolyMesh> _Mesh;
  ZorTessPolyMeshVertexAttributeLayer _Layer;
  std::unique_ptr<ZorPolyMeshTree> _Tree;
  double _Sag;
  bool _IsWhole;
  Figures _Figures;
};

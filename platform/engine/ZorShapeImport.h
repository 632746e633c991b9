#pragma once

#include <NCollection_DataMap.hxx>
#include <TopLoc_Location.hxx>
#include <TopTools_ShapeMapHasher.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Vertex.hxx>
#include <array>
#include <map>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "topology/ZorTopBuilder.h"

// Finds what belongs to a curve or surface of the engine at its place.
template <class T>
class ZorByGeometry {
 public:
  T& operator()(const Standard_Transient* iGeometry, const TopLoc_Location& iPlace) {
    auto& entries = _Entries[iGeometry];
    for (auto& [place, value] : entries)
      if (place == iPlace) return value;
    return entries.emplace_back(iPlace, T{}).second;
  }

 private:
  std::unordered_map<const Standard_Transient*, std::vector<std::pair<TopLoc_Location, T>>> _Entries;
};

// Turns engine shapes into cells of one factory. A shape that is met twice gives one cell; so does one that stands for a cell of
// a known body, or that the engine has renewed without need (same geometry, limits and borders). Closed faces must be cut before.
// One surface object stands for each surface of the engine, one curve object for each curve.
class ZorShapeImport {
 public:
  explicit ZorShapeImport(ZorGeoFactory* iFactory) : _Factory(iFactory), _Builder(iFactory) {}
  ~ZorShapeImport();  // what it made goes, unless it is kept
  ZorShapeImport(const ZorShapeImport&) = delete;
  ZorShapeImport& operator=(const ZorShapeImport&) = delete;

  void AddKnownBody(const ZorBody* iBody);
  ZorBody* ImportBody(const TopoDS_Shape& iShape);
  void Keep() { _Made.clear(); }

  ZorCell* Find(const TopoDS_Shape& iShape) const;  // what a shape of the result became, or null
  // The known edge on whose curve a new one runs, in part at least; the known vertex at the place of a new one. Or null.
  ZorCell* FindKnownUnder(const ZorCell* iNew);

 private:
  struct Use {  // of an edge in a loop of a face seen forward
    ZorEdge* Edge;
    int Sign;  // of its shape there
    TopoDS_Edge Shape;
  };
  using Loop = std::vector<Use>;
  using Coordinates = std::array<double, 3>;

  void ImportPart(const TopoDS_Shape& iPart, ZorBody* ioBody);
  void ImportLooseFaces(const std::vector<TopoDS_Shape>& iFaces, ZorBody* ioBody);
  ZorVolume* ImportVolume(const TopoDS_Shape& iSolid);
  std::vector<ZorCellUse> ImportSides(const std::vector<TopoDS_Shape>& iFaces);  // as a shell holds them
  ZorFace* ImportFace(const TopoDS_Face& iFace);
  ZorEdge* ImportEdge(const TopoDS_Edge& iEdge);
  ZorVertex* ImportVertex(const TopoDS_Vertex& iVertex);

  ZorSurface* ImportSurface(const TopoDS_Face& iFace);
  ZorCurve* ImportCurve(const TopoDS_Edge& iEdge, ZorMathInterval& oRange);
  std::vector<Loop> ImportLoops(const TopoDS_Face& iFace);
  void AddSurfaceCurves(const Use& iUse, const TopoDS_Face& iFace, ZorSurface* iSurface);

  // Known cells that a new shape stands for.
  ZorVertex* FindTwin(const TopoDS_Vertex& iVertex);
  ZorEdge* FindTwin(const TopoDS_Edge& iEdge, const ZorVertex* iStart, const ZorVertex* iEnd);
  ZorFace* FindTwin(const TopoDS_Face& iFace, const std::vector<Loop>& iLoops);
  ZorVolume* FindTwin(const std::vector<std::vector<ZorCellUse>>& iShells);

  template <class T>
  T* Own(T* iObject) {
    _Made.push_back(iObject);
    return iObject;
  }

  ZorGeoFactory* _Factory;
  ZorTopBuilder _Builder;
  NCollection_DataMap<TopoDS_Shape, ZorCell*, TopTools_ShapeMapHasher> _Cells;
  std::vector<ZorIQelObject*> _Made;

  ZorByGeometry<ZorSurface*> _Surfaces;
  ZorByGeometry<ZorCurve*> _Curves;
  ZorByGeometry<std::vector<ZorFace*>> _KnownFaces;
  ZorByGeometry<std::vector<ZorEdge*>> _KnownEdges;
  std::map<Coordinates, std::vector<ZorVertex*>> _KnownVertices;
  std::unordered_set<const ZorCell*> _Taken;  // known cells that the result holds: no other shape stands for them
};

// What the platform has made itself, as a body of its own: without the repairs that foreign shapes need. Null where a closed face
// can't be cut.
ZorBody* ImportMade(ZorGeoFactory* iFactory, const TopoDS_Shape& iShape);

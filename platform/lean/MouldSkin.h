#pragma once

#include <BRepAdaptor_Surface.hxx>
#include <BRepTopAdaptor_FClass2d.hxx>
#include <Bnd_Box.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <IntCurvesFace_Intersector.hxx>
#include <NCollection_DataMap.hxx>
#include <TopTools_ShapeMapHasher.hxx>
#include <TopoDS_Face.hxx>
#include <array>
#include <functional>
#include <gp_Trsf.hxx>
#include <gp_Vec.hxx>
#include <memory>
#include <optional>
#include <vector>

#include "lean/CellBounds.h"
#include "lean/FlatBorder.h"
#include "lean/FreeBorder.h"
#include "lean/MouldDraft.h"

constexpr double LeastRise = 1.745e-4;  // a hundredth of a degree, by which faces may miss the angle

// Tells places within a face from others, by their parameters.
class PlacesInFace {
 public:
  explicit PlacesInFace(const TopoDS_Face& iFace) : _Flat(FlatBorder::Find(iFace)) {
    if (!_Flat) _Other.emplace(iFace, 1e-7);
  }
  bool IsInside(const gp_Pnt2d& iPlace) const {
    return _Flat ? _Flat->IsInside(iPlace.XY()) : _Other->Perform(iPlace) == TopAbs_IN;
  }

 private:
  std::unique_ptr<FlatBorder> _Flat;
  std::optional<BRepTopAdaptor_FClass2d> _Other;
};

// Calls iVisit(point, outward normal) for places on a grid within the face, until that answers true. A narrow face may need a
// finer grid to have any.
template <class Visit>
bool AnyPlace(const TopoDS_Face& iFace, const Visit& iVisit, bool iIsThorough = false, int iLeastSteps = 6) {
  const int finest = iIsThorough ? 96 : iLeastSteps;
  const BRepAdaptor_Surface surface(iFace, true);
  const PlacesInFace border(iFace);
  const double u = surface.FirstUParameter(), v = surface.FirstVParameter(), width = surface.LastUParameter() - u,
               height = surface.LastVParameter() - v;
  bool isWithin = false;
  for (int steps = iLeastSteps; steps <= finest && !isWithin; steps *= 4)
    for (int i = 1; i < steps; ++i)
      for (int j = 1; j < steps; ++j) {
        const gp_Pnt2d params(u + width * i / steps, v + height * j / steps);
        if (!border.IsInside(params)) continue;
        isWithin = true;
        gp_Pnt point;
        gp_Vec along, across;
        surface.D1(params.X(), params.Y(), point, along, across);
        const gp_Vec normal = along ^ across;
        const double area = normal.Magnitude();
        if (area > 1e-12 && iVisit(point, normal / (iFace.Orientation() == TopAbs_REVERSED ? -area : area))) return true;
      }
  return false;
}
template <class Visit>
bool AnyPlaceIfNarrow(const TopoDS_Face& iFace, const Visit& iVisit) {
  return AnyPlace(iFace, iVisit, true);
}

// Where lines meet a face.
struct FaceForLines {
  Bnd_Box Box;
  std::unique_ptr<IntCurvesFace_Intersector> Intersector;
  std::unique_ptr<FlatBorder> Border;  // of a face that needs no more
  std::unique_ptr<FreeBorder> OfFreeForm;
};
// Kept where solids are looked at one after the other that have most faces in common.
using FacesForLines = NCollection_DataMap<TopoDS_Shape, std::shared_ptr<FaceForLines>, TopTools_ShapeMapHasher>;

// What lies on lines along a direction. Most faces are left out by their boxes.
class FacesAlong {
 public:
  FacesAlong(const TopoDS_Shape& iShape, const gp_Dir& iDirection);
  FacesAlong(const TopoDS_Shape& iShape, const gp_Dir& iDirection, FacesForLines& ioKnown);
  // Between two places of the line, seen from the point.
  bool Meet(const gp_Pnt& iPoint, double iLow, double iHigh);
  // Whether the line meets a face behind the point, no farther away than told for that face.
  bool MeetBehind(const gp_Pnt& iPoint, double iLeast, const std::function<double(const TopoDS_Face&)>& iMost);
  // All of the line's places, the highest first.
  std::vector<double> FindPlaces(const gp_Pnt& iPoint);
  // Whether the point lies within a solid.
  bool IsInMatter(const gp_Pnt& iPoint);

 private:
  struct Face {
    Bnd_Box Box;
    TopoDS_Face Shape;
    std::shared_ptr<FaceForLines> ForLines;
  };
  // Calls iVisit(place) for all that are met, until that answers true.
  using Visit = std::function<bool(double)>;
  bool AnyPlaceOn(const gp_Pnt& iPoint, double iLow, double iHigh, const Visit& iVisit);
  bool AnyPlaceOn(Face& ioFace, const gp_Pnt& iPoint, double iLow, double iHigh, const Visit& iVisit) const;
  gp_Dir _Direction;
  gp_Trsf _ToFrame;
  std::vector<Face> _Faces;
  std::size_t _LastMet = 0;  // the next line often meets the same face
};

// The area of a face that leans less than by the angle of a sine, though it doesn't look down, in places that count. Those with
// something of the solid over them don't; unless a face may be covered, they leave nothing of it.
double MeasureStanding(const TopoDS_Face& iFace, const gp_Vec& iPull, double iSine,
                       const std::function<bool(const gp_Pnt&)>& iCounts, FacesAlong& ioSolid, bool iMayBeCovered);

// Tells whether anything stands over faces of a solid, so that they can't leave the mould.
class Overhangs {
 public:
  Overhangs(const TopoDS_Shape& iSolid, const gp_Dir& iPull, FacesForLines& ioKnown);
  bool Cover(const TopoDS_Face& iFace);
  // Whether no more than a share of a face is covered, as by what stands on a wall. A lip that reaches out no farther than told
  // doesn't count.
  bool LeaveOpen(const TopoDS_Face& iFace, double iMost, double iLip = 0);
  // On a grid; without the places over which a former solid has stood already, if one is given.
  double FindCoveredShare(const TopoDS_Face& iFace, Overhangs* ioFormer = nullptr, int iSteps = Fine, double iLip = 0);

 private:
  static constexpr int Fine = 24;
  bool IsCovered(const gp_Pnt& iPoint, const gp_Vec& iNormal, double iLip = 0);
  FacesForLines& _Known;
  FacesAlong _Solid;
  gp_Dir _Pull;
  std::vector<gp_Pnt> _Places;  // at the borders of what looks down, which is easily missed from a wide wall below
};

// Tells faces that a draft may have from others. Those lean by the angle or more, go on from a face of the solid, or lie on the
// parting.
class MouldSkin {
 public:
  // Both must outlive the object.
  MouldSkin(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest);
  // Other faces, without those that a former shape has. Some may have to lean by the angle itself.
  using Choice = std::function<bool(const TopoDS_Shape&)>;
  std::vector<TopoDS_Face> FindWrongFaces(const TopoDS_Shape& iDrafted, const TopoDS_Shape& iFormer, const Choice& iIsExact = {});
  double FindWrongArea(const TopoDS_Shape& iDrafted, const TopoDS_Shape& iFormer, const Choice& iIsExact = {});
  // Whether a draft has faces further away from the solid's.
  bool IsLeft(const TopoDS_Shape& iDrafted, double iReach);

 private:
  struct Face {
    Bnd_Box Box;
    BRepAdaptor_Surface Surface;
    GeomAdaptor_Surface Plain;  // what a spline stands for, if anything
    // Of a spline, from place to place along each edge: where it looks on its border, and how far it turns up to the next one.
    struct Look {
      gp_Vec Normal;
      double Turn;
    };
    std::vector<Look> AtBorder = {};
    std::shared_ptr<CellBounds> Bounds = nullptr;  // of a spline, too
    // Of others, once a place beside them is asked for.
    struct Border {
      explicit Border(const TopoDS_Face& iFace);
      BRepTopAdaptor_FClass2d Within;
      std::vector<CellBounds> Edges;
    };
    mutable std::shared_ptr<Border> Outline = nullptr;
  };
  void CollectFaces();
  static bool IsBeside(const gp_Pnt& iPoint, const Face& iFace, double iReach);
  bool IsWrong(const TopoDS_Face& iFace, bool iIsExact);
  static std::vector<Face::Look> FindLooksAtBorder(const TopoDS_Face& iFace);
  bool PassesThrough(const gp_Pnt& iPoint, const gp_Vec& iNormal, bool iLeansEnough) const;
  bool GoesOnStraight(const Face& iFace, const gp_Pnt& iPoint, const gp_Vec& iNormal) const;

  const TopoDS_Shape& _Solid;
  const MouldDraftRequest& _Request;
  FacesAlong _Parting;
  std::vector<Face> _Faces;
  double _Reach = 0;  // faces go on no further
  struct KnownFace {
    TopoDS_Face Face;
    bool IsWrong;
  };
  std::array<NCollection_DataMap<TopoDS_Shape, KnownFace, TopTools_ShapeMapHasher>, 2> _Known;  // also exactly
};

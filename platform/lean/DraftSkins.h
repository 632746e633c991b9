#pragma once

#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_ListOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <functional>

#include "lean/DraftCorner.h"

// The border of walls that a skin hangs from: one edge after the other, each with its wall and as border of that.
struct RimEdge {
  TopoDS_Edge Edge;
  TopoDS_Face Wall;
};
struct RimChain {
  std::vector<RimEdge> Edges;
  bool IsClosed = false;
};
// The edges in chains, those with free ends first.
std::vector<RimChain> ChainRim(const std::vector<RimEdge>& iEdges);

// Leaning skins that hang from rims, one strip for each edge, with common edges where they meet. The rim's edges get curves on
// them.
class DraftSkins {
 public:
  // For a solid, whose walls they replace: down to a level, and where a rim ends beside a face that stays, up to that one.
  // The faces of the solid's edges must outlive the object.
  using Owners = TopTools_IndexedDataMapOfShapeListOfShape;
  DraftSkins(const DraftWay& iWay, const Owners& iOwners, std::function<bool(const TopoDS_Shape&)> iIsWall, double iLevel)
      : _Way(iWay), _Level(iLevel), _IsWall(std::move(iIsWall)), _Owners(&iOwners) {}
  // Alone: with rulings of one length, and the outer ones as ends.
  DraftSkins(const DraftWay& iWay, double iLength) : _Way(iWay), _Length(iLength) {}

  void Hang(const RimChain& iRim);
  const TopTools_ListOfShape& GetFaces() const { return _Faces; }        // with the caps at free ends
  const std::vector<TopoDS_Face>& GetStrips() const { return _Strips; }  // as the rims came
  struct Cap {
    TopoDS_Face Face, Neighbour;  // on the surface of that
  };
  const std::vector<Cap>& GetCaps() const { return _Caps; }
  // A face that stays and goes on smoothly from the wall has no corner to cap: on request the strip ends flat there.
  void SetFlatEnds() { _HasFlatEnds = true; }
  // Where a strip can't end otherwise, on request a plane that leans like it closes it. That one counts as a strip of the wall.
  // Alone it always ends like that, as what lies beside it may stay.
  void SetLeaningEnds(bool iIsAlone) {
    _HasLeaningEnds = true;
    _IsAlone = iIsAlone;
  }
  // Where a round hollow narrows to a point above the level, the strips would twist. On request they end there, or flat at a
  // distance before it.
  void SetClosing(double iBeforeTip) { _BeforeTip = iBeforeTip; }
  int GetTwists() const { return _Twists; }  // strips that ended early
  struct FlatEnd {
    TopoDS_Face Face, Wall;
  };
  const std::vector<FlatEnd>& GetFlatEnds() const { return _FlatEnds; }  // leaning ones too
  const std::vector<TopoDS_Edge>& GetEnds() const { return _Ends; }      // of open rims, first and last side

 private:
  struct Neighbour {  // of a wall at the end of a rim
    TopoDS_Face Face;
    gp_Vec Down;  // along the edge between them
    WallBorder Border;
    bool IsStraight;  // the edge
    bool IsSmooth;
    double CapSlope = 1;  // of a cap that reaches beyond the wall, against the level
  };
  struct Outline {  // the sides of a strip, each from the top down
    std::vector<DraftSide> From, To;
  };
  struct Closing {  // where all sides end
    double Level;
    TopoDS_Vertex End;  // if they do so in one point
  };
  double LengthBelow(const DraftWay::Span& iSpan) const;
  double DepthBelow(const TopoDS_Vertex& iTop) const;
  void CloseTips(const std::vector<DraftStrip>& iStrips, bool iIsClosed, std::vector<DraftCorner>& ioCorners,
                 std::vector<Outline>& ioOutlines, const std::optional<Closing>& iClosing);
  Closing CloseCone(const RimEdge& iRim, const DraftStrip& iStrip, double iTip);
  DraftSide EndRim(const RimEdge& iRim, const DraftStrip& iStrip, int iEnd);
  DraftSide EndBeside(const RimEdge& iRim, const DraftStrip& iStrip, int iEnd);
  std::optional<Neighbour> FindNeighbour(const RimEdge& iRim, const TopoDS_Vertex& iVertex) const;
  DraftSide EndFlat(const RimEdge& iRim, const DraftStrip& iStrip, int iEnd, const Neighbour& iNeighbour);
  DraftSide EndLeaning(const RimEdge& iRim, const DraftStrip& iStrip, int iEnd);
  DraftSide EndAtTangentPlane(const RimEdge& iRim, const DraftStrip& iStrip, int iEnd);
  DraftSide EndAtPlane(const RimEdge& iRim, const DraftStrip& iStrip, int iEnd, const gp_Vec& iNormal, Neighbour iNeighbour);
  DraftSide EndAtCap(const DraftStrip& iStrip, int iEnd, const Neighbour& iNeighbour, const gp_Vec& iWay);
  TopoDS_Face MakeFace(const Handle(Geom_Surface) & iOn, const TopoDS_Edge& iUpper, const Handle(Geom2d_Curve) & iImage,
                       const gp_Pnt2d& iParams, const gp_Vec& iTangent, const gp_Vec& iDown, const Outline& iSides) const;

  DraftWay _Way;
  double _Length = 0, _Level = 0;  // the first for skins alone
  std::function<bool(const TopoDS_Shape&)> _IsWall;
  const Owners* _Owners = nullptr;
  TopTools_ListOfShape _Faces;
  std::vector<TopoDS_Face> _Strips;
  std::vector<Cap> _Caps;
  bool _HasFlatEnds = false, _HasLeaningEnds = false, _IsAlone = false;
  std::optional<double> _BeforeTip;
  int _Twists = 0;
  std::vector<FlatEnd> _FlatEnds;
  std::vector<TopoDS_Edge> _Ends;
};

#pragma once

#include <Bnd_Box2d.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Vertex.hxx>
#include <gp_Pnt2d.hxx>
#include <vector>

// The outlines of a face as short lines in its parameters. Most plainly don't cross, which these tell at once; the engine
// intersects all curves with each other and with themselves.
class PlainOutlines {
 public:
  PlainOutlines(const TopoDS_Face& iForward, const TopTools_IndexedMapOfShape& iOldEdges);
  // Whether one plainly doesn't cross itself. False where only the engine can tell.
  bool IsPlain(int iOutline) const;
  // The same of all outlines with each other.
  bool AreApart() const;

 private:
  struct Line {
    Line(const gp_Pnt2d& iFrom, const gp_Pnt2d& iTo, double iBend);
    bool IsApartFrom(const Line& iOther) const;
    gp_Pnt2d From, To;
    double Bend;  // what the curve leaves it by, at most
    double Low[2], High[2];
  };
  struct Edge {
    TopoDS_Vertex Ends[2];
    std::vector<Line> Lines;
    Bnd_Box2d Box;
    bool IsOld = false;                  // old ones don't cross each other, as they didn't before
    bool IsCovered[2] = {false, false};  // by an end: all of it lies within what that may be off by, and so does what it crosses
    std::vector<const Line*> LinesIn(const Bnd_Box2d& iBox) const;
    const Line& LineAt(int iEnd) const { return iEnd == 0 ? Lines.front() : Lines.back(); }
  };
  static Edge Draw(const TopoDS_Edge& iEdge, const TopoDS_Face& iForward);
  bool IsWithin(const Edge& iEdge, const TopoDS_Vertex& iEnd) const;
  bool IsPlain(const Edge& iEdge) const;  // with itself
  bool AreApart(const Edge& iFirst, const Edge& iSecond) const;
  bool PartAtCorner(const Edge& iFirst, int iEnd, const Edge& iSecond, int iOtherEnd) const;

  TopoDS_Face _Face;
  std::vector<std::vector<Edge>> _Outlines;
};

#pragma once

#include <vector>

#include "Distance/ZorDistancePointOnCell.h"

// What of a body can be farthest in some direction: its vertices, curved edges, and faces that bulge in two directions.
// Everything else lies between these.
class ZorDistanceOutline {
 public:
  explicit ZorDistanceOutline(const ZorBody* iBody);

  // What of it belongs to one cell with its borders, or to all of the body.
  struct Part {
    std::vector<int> Vertices, Elements;
    mutable int Last = -1;  // that was the farthest place of it
  };
  const Part& GetAll() const { return _All; }
  Part FindPart(const ZorCell* iCell) const;

  // The farthest of the known places, whose convex hull is nearly that of the part, and how far all of it reaches at most.
  struct Farthest {
    int Place = -1;
    double Reach = -ZordoubleMax;
  };
  Farthest FindFarthest(const Part& iPart, const ZorMathVector& iDirection) const;
  const ZorMathPoint& GetPoint(int iPlace) const { return _Points[static_cast<std::size_t>(iPlace)]; }

  // The site on the lowest cell that holds all these places, about where their mean with these weights is. No cell when there is
  // none.
  ZorDistancePointOnCell FindSite(std::span<const int> iPlaces, std::span<const double> iWeights) const;

  // What is as far in the direction as the site: it alone, a line through it, or more than that.
  enum class Top { Point, Line, Wide, Exceeded };
  struct Summit {
    Top Kind = Top::Exceeded;
    ZorMathVector Line;
  };
  // The direction is a unit vector. Exceeded: something is farther.
  Summit FindSummit(const Part& iPart, const ZorMathVector& iDirection, const ZorDistancePointOnCell& iSite) const;

 private:
  struct Element {
    ZorCell* Cell;
    int Number;           // of the cell in the body's table
    ZorMathPoint Centre;  // of a ball around the places; around all of it as long as there are none
    double Radius = 0;
    ZorMathVector Axis = {};  // where the ball is but a disc
    int First = 0, End = 0;   // its places
    int RowLength = 0;        // of their grid
    double Slack = 0;         // how far it may reach beyond them
    // Most are, by far. The size is that of the direction.
    bool IsBelow(double iHeight, const ZorMathVector& iDirection, double iSize) const {
      return (Centre - ZorMathPoint()) * iDirection + (Radius + Slack) * iSize <= iHeight;
    }
  };
  void AddElement(ZorCell* iCell, int iNumber, const struct ZorOutline& iOutline);
  void AddPlaces(int iElement, const struct ZorOutline& iOutline) const;
  // The element with its places, or null when it stays under the height: most curves are never the farthest.
  const Element* FindHigher(int iElement, const ZorMathVector& iDirection, double iSize, double iHeight) const;
  bool IsPeak(const Element& iElement, int iPlace, const ZorMathVector& iDirection) const;
  ZorDistancePointOnCell MakeSite(int iPlace) const;
  const Element* GetOwner(int iPlace) const;  // null for a vertex
  // Places on cells of the body's table, by their numbers there.
  bool IsOnEdge(int iPlace, int iEdge) const;
  int FindBorder(int iPlace, int iFace) const;  // the edge of the face that holds the place, or -1
  bool IsOnFace(int iPlace, int iFace) const;
  double FindParamOnEdge(int iPlace, int iEdge) const;
  ZorSurParam FindParamOnFace(int iPlace, int iFace) const;

  const ZorBody* _Body;
  // Places are found when a search first comes to their element.
  mutable std::vector<ZorMathPoint> _Points;  // of the vertices first, in the order of the body's table
  mutable std::vector<ZorSurParam> _Params;   // of places
  mutable std::vector<int> _Owners;           // the elements of places, -1 of vertices
  mutable std::vector<Element> _Elements;     // curved edges, then faces
  Part _All;
};

// The nearest two points of parts that a plane keeps apart. `Pair` is found when that is proven; then `IsOnly` tells whether no
// other two points are as near. Nothing is nearer than `Least` in any case, as the direction shows.
struct ZorPairAcross {
  ZorDistanceBodyBodyResult Pair;
  bool IsOnly = false;
  double Least = 0;
  ZorMathVector Direction;  // from the first to the second
};
struct ZorOutlinePart {
  const ZorDistanceOutline& Outline;
  const ZorDistanceOutline::Part& Part;
};
// `iApart` tells where to begin: about from the first to the second, seen from the first body. No more than `Least` is found out
// when that reaches the bound.
ZorPairAcross ZorFindPairAcross(const ZorOutlinePart& iFirst, const ZorOutlinePart& iSecond,
                                const ZorDistancePlacement& iPlacement, const ZorMathVector& iApart, double iBound);

#pragma once

#include <vector>

#include "ZorDistanceSite.h"

// What of a body can be farthest in some direction: its vertices, curved edges, and faces that bulge in two directions.
// Everything else lies between these.
class ZorDistanceOutline {
 public:
  explicit ZorDistanceOutline(const ZorBody* iBody);

  // The farthest of the known places; their convex hull is nearly that of the body.
  int FindFarthest(const ZorMathVector& iDirection) const;
  const ZorMathPoint& GetPoint(int iPlace) const { return _Points[static_cast<std::size_t>(iPlace)]; }

  // The site on the lowest cell that holds all these places, about where their mean with these weights is. No cell when there is
  // none.
  ZorDistanceSite FindSite(std::span<const int> iPlaces, std::span<const double> iWeights) const;

  // What is as far in the direction as the site: it alone, a line through it, or more than that.
  enum class Top { Point, Line, Wide, Exceeded };
  struct Summit {
    Top Kind = Top::Exceeded;
    ZorMathVector Line;
  };
  // The direction is a unit vector. Exceeded: something is farther.
  Summit FindSummit(const ZorMathVector& iDirection, const ZorDistanceSite& iSite) const;

 private:
  struct Element {
    ZorCell* Cell;
    int Number;           // of the cell in the body's table
    int First, End;       // its places
    int RowLength;        // of their grid
    double Slack;         // how far it may reach beyond them
    ZorMathPoint Centre;  // of a ball around the places
    double Radius = 0;
  };
  void AddElement(ZorCell* iCell, int iNumber, const struct ZorOutline& iOutline);
  bool IsPeak(const Element& iElement, int iPlace, const ZorMathVector& iDirection) const;
  ZorDistanceSite MakeSite(int iPlace) const;
  const Element* GetOwner(int iPlace) const;  // null for a vertex

  const ZorBody* _Body;
  int _VertexCount = 0;  // these places come first
  std::vector<ZorMathPoint> _Points;
  std::vector<ZorSurParam> _Params;  // of places
  std::vector<int> _Owners;          // the elements of places, -1 of vertices
  std::vector<Element> _Elements;    // edges and faces
};

// The nearest two points of bodies with a plane between them, when they are the only ones; else nothing is found. `iApart` tells
// where to begin: about from the first body to the second, seen from the first.
struct ZorDistancePair;
ZorDistancePair ZorFindPairAcross(const ZorDistanceOutline& iFirst, const ZorDistanceOutline& iSecond,
                                  const ZorDistancePlacement& iPlacement, const ZorMathVector& iApart);

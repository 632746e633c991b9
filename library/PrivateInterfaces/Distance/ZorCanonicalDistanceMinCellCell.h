#pragma once

#include "Distance/ZorDistancePointOnCell.h"
#include "Registration/ZorBrindleTested.h"

// The simple point, curve or surface of a cell. The axis runs along a line, square to a circle or plane.
struct ZorBrindleTested ZorCanonicalForm {
  enum class Kind { Unknown, Other, Point, Line, Circle, Plane, Cylinder, Sphere };
  Kind Type = Kind::Unknown;
  ZorMathPoint Origin;
  ZorMathVector Axis, First;  // unit vectors; where parameters begin, on circles and planes
  double Radius = 0;

  ZorCanonicalForm() = default;
  explicit ZorCanonicalForm(ZorCell* iCell);
  ZorCanonicalForm(const ZorCanonicalForm& iOwn, const ZorDistancePlacement& iPlacement);  // seen from elsewhere
};

// The nearest two points of two cells of simple forms, without a mesh or a search. Places inside both cells count alone: their
// borders are cells too.
class ZorBrindleTested ZorCanonicalDistanceMinCellCell {
 public:
  enum class Answer {
    Found,
    NoClosedForm,
    NoMinimum,  // inside both, or none below the bound
    Continuum   // all along they are equally near, and so they are at a border
  };
  // A cell where it stands; without placement in its own frame.
  class PointOnCellData {
   public:
    PointOnCellData(ZorCell* iCell, const ZorCanonicalForm& iOwn, const ZorDistancePlacement* iPlacement = nullptr)
        : _Cell(iCell), _Own(iOwn), _Placement(iPlacement), _Form(iPlacement ? ZorCanonicalForm(iOwn, *iPlacement) : iOwn) {}
    const ZorCanonicalForm& GetForm() const { return _Form; }
    const ZorCell* GetCell() const { return _Cell; }
    // Whether the point, which lies on the cell's form, lies on the cell. Then the place is known.
    bool IsValid(const ZorMathPoint& iPoint);
    const ZorDistancePointOnCell& GetPlace() const { return _Place; }
    ZorMathPoint GetPoint() const { return _Placement ? *_Placement * _Place.Point : _Place.Point; }

   private:
    bool FindOnEdge();
    bool FindOnFace();
    ZorCell* _Cell;
    const ZorCanonicalForm& _Own;
    const ZorDistancePlacement* _Placement;
    const ZorCanonicalForm _Form;
    ZorDistancePointOnCell _Place;
  };

  // The evaluator for the kinds of both cells, whatever their order. What isn't nearer than the bound isn't looked at.
  static Answer Measure(PointOnCellData& ioFirst, PointOnCellData& ioSecond, double iBound, ZorDistanceBodyBodyResult& oResult);

 protected:
  struct Candidate {
    ZorMathPoint Point1, Point2;
  };
  class Candidates {
   public:
    void Add(const ZorMathPoint& iFirst, const ZorMathPoint& iSecond) { _List[_Count++] = {iFirst, iSecond}; }
    void Add(const ZorMathPoint& iCommon) { Add(iCommon, iCommon); }
    std::span<const Candidate> Get() const { return {_List, static_cast<std::size_t>(_Count)}; }

   private:
    Candidate _List[4];
    int _Count = 0;
  };

  ZorCanonicalDistanceMinCellCell(PointOnCellData& ioFirst, PointOnCellData& ioSecond);
  ~ZorCanonicalDistanceMinCellCell() = default;
  Answer Run(double iBound, ZorDistanceBodyBodyResult& oResult);
  // Places where the infinite forms are nearest, the nearest first.
  virtual Answer Compute(Candidates& oCandidates) const = 0;
  const ZorCanonicalForm& GetFirst() const { return _First.GetForm(); }
  const ZorCanonicalForm& GetSecond() const { return _Second.GetForm(); }
  bool AreParallel(const ZorMathVector& iFirst, const ZorMathVector& iSecond) const {
    return (iFirst ^ iSecond).SquareNorm() < _Angle * _Angle;
  }
  bool ArePerpendicular(const ZorMathVector& iFirst, const ZorMathVector& iSecond) const {
    return std::abs(iFirst * iSecond) < _Angle;
  }

 private:
  PointOnCellData &_First, &_Second;
  const double _Angle;  // one that spans the resolution across the whole model
};

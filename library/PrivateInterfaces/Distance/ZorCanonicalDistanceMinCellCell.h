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
  ZorMathInterval Ends;  // of an edge: lengths from the origin of a line, angles on a circle

  ZorCanonicalForm() = default;
  explicit ZorCanonicalForm(ZorCell* iCell);
  ZorCanonicalForm(const ZorCanonicalForm& iOwn, const ZorDistancePlacement& iPlacement);  // seen from elsewhere
  ZorMathPoint EvalPoint(double iParam) const;                                             // on an edge
};

// The nearest two points of two cells of simple forms, without a mesh or a search. An edge counts with its ends, a face without
// its border, whose edges are cells too.
class ZorBrindleTested ZorCanonicalDistanceMinCellCell {
 public:
  enum class Answer {
    Found,
    NoClosedForm,
    NoMinimum  // none inside the faces, or none below the bound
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
    double SquareDistance;
  };
  // Pairs below the bound, the nearest first.
  class Candidates {
   public:
    explicit Candidates(double iBound) : _Bound(iBound), _Square(iBound * iBound) {}
    double GetBound() const { return _Bound; }
    void Add(const ZorMathPoint& iFirst, const ZorMathPoint& iSecond);
    std::span<const Candidate> Get() const { return {_List, static_cast<std::size_t>(_Count)}; }

   private:
    const double _Bound, _Square;
    Candidate _List[6];
    int _Count = 0;
  };

  ZorCanonicalDistanceMinCellCell(PointOnCellData& ioFirst, PointOnCellData& ioSecond) : _First(ioFirst), _Second(ioSecond) {}
  ~ZorCanonicalDistanceMinCellCell() = default;
  Answer Run(double iBound, ZorDistanceBodyBodyResult& oResult);
  // Places where the forms may be nearest. False when there is no closed form for the two.
  virtual bool Compute(Candidates& oCandidates) const = 0;
  const ZorCanonicalForm& GetFirst() const { return _First.GetForm(); }
  const ZorCanonicalForm& GetSecond() const { return _Second.GetForm(); }
  double GetAngle() const;  // one that spans the resolution across the whole model: below it all is parallel

 private:
  PointOnCellData &_First, &_Second;
};

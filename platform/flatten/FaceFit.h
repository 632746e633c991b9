#pragma once

#include <Eigen/Core>
#include <Eigen/SparseCholesky>
#include <algorithm>
#include <memory>

#include "flatten/NestedSplines.h"
#include "topology/ZorBody.h"

using PlanePoint = Eigen::Vector2d;

// One face of a skin that is laid flat: a map from its parameters into the plane, fitted to places of points and to curves along
// its border that are still unknown.
class FaceFit {
 public:
  using Basis = SplineKnots::Basis;
  static constexpr double Firmness = 1e4;  // of the border against a single point
  struct Sample {
    ZorSurParam Param;
    PlanePoint Place;
    double Weight;
  };
  // A place that must lie where a combination of the unknowns lies.
  struct Tie {
    ZorSurParam Param;
    Basis Along;  // of the curve
    int Column;   // of its first control point
  };

  explicit FaceFit(const ZorFace* iFace);
  void AddSample(const ZorSurParam& iParam, const PlanePoint& iPlace, double iWeight);
  bool HasSamples() const { return !_Samples.empty(); }
  void Prepare();  // once, when there are samples all over the face

  // The length of a span over the skin. False when there would be more of them across the face, or too many in all.
  bool Refine(double iCell, double iMostSpans);
  bool CanRefine(double iCell, double iMostSpans) const;
  // The same around some places, where spans get shorter than the length if they can.
  void RefineAt(const std::vector<ZorSurParam>& iPlaces, double iLength);
  double GetCell() const { return _Cell; }
  double GetStep() const { return _Step; }  // between samples

  // The normal equations: (matrix, -coupling; -coupling', form) by the face's factors and the unknowns, with a right side for the
  // factors.
  void Assemble(const std::vector<Tie>& iTies, int iColumns);
  // Solves the face for any places of the unknowns. What remains are a form and a pull by them alone. False when it can't be.
  bool Condense();
  bool IsCondensed() const { return _Answer.size() > 0; }
  // With many unknowns for its size it is quicker to solve it together with them.
  bool HasManyTies() const { return _Coupling.cols() > Degree * std::min(_U.GetCount(), _V.GetCount()); }
  const Eigen::SparseMatrix<double>& GetMatrix() const { return _Matrix; }  // its lower half
  const Eigen::SparseMatrix<double>& GetCoupling() const { return _Coupling; }
  const Eigen::MatrixX2d& GetRight() const { return _Right; }
  const Eigen::MatrixXd& GetForm() const { return _Form; }
  const Eigen::MatrixX2d& GetPull() const { return _Pull; }
  void SetUnknowns(const Eigen::MatrixX2d& iUnknowns) { SetFactors(_Alone + _Answer * iUnknowns); }  // when it is condensed
  void SetFactors(const Eigen::MatrixX2d& iFactors) { _Points = _Splines.GetPoints(iFactors); }

  PlanePoint Eval(const ZorSurParam& iParam) const;
  double GetLargestMiss() const;  // of the samples
  ZorNurbsSurface* CreateSurface(ZorGeoFactory* iFactory, const ZorMathPlane& iPlane) const;

 private:
  static constexpr int Degree = SplineKnots::Degree;
  using Values = NestedSplines::Values;
  struct Sum {             // over what lies in one span, by its functions
    Eigen::MatrixXd Form;  // its lower half counts
    Eigen::MatrixX2d Right;
    // (row . factors - place)^2
    void Add(const Eigen::Ref<const Eigen::VectorXd>& iRow, double iWeight, const PlanePoint& iPlace = PlanePoint::Zero()) {
      Form.selfadjointView<Eigen::Lower>().rankUpdate(iRow, iWeight);
      Right.noalias() += iWeight * iRow * iPlace.transpose();
    }
  };
  void FindPoles();
  void AddPoles();
  void AddBends();
  void MakeSplines();

  struct Pole {  // a side of the parameters that is one point of the skin
    bool IsU;
    double Param;
    PlanePoint Place;
  };
  struct Detail {
    ZorSurParam Param;
    double Length;
  };

  const ZorFace* _Face;
  std::vector<Sample> _Samples;
  std::vector<Pole> _Poles;
  std::vector<Detail> _Details;
  bool _HasNewDetails = false;
  SplineKnots _U, _V;
  NestedSplines _Splines;                             // on the grid of these knots, and on finer ones at the details
  std::vector<Sum> _Base;                             // what doesn't change with the samples
  double _Lengths[2] = {0, 0}, _Cell = 0, _Step = 0;  // over the skin
  Eigen::SparseMatrix<double> _Matrix, _Coupling;
  Eigen::MatrixX2d _Points, _Right, _Alone, _Pull;  // the first one: control points on the finest grid, v counts fastest
  Eigen::MatrixXd _Answer, _Form;
};

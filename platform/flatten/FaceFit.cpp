#include "flatten/FaceFit.h"

#include <GeomAdaptor_Surface.hxx>
#include <algorithm>
#include <cmath>

#include "engine/SurfaceFit.h"
#include "engine/ZorEngineAccess.h"
#include "search/ZorFacePosition.h"

namespace {

// Against the bends of the map, in parts of the mean square of the samples' misses.
constexpr double Calmness = 0.01;
// Where there is nothing at all: as little as the factors can bear.
constexpr double Hold = 1e-9;

std::vector<SplineKnots::Break> FindBreaks(const ZorSurface* iSurface, bool iIsU) {
  const SurfaceFormula::Side side = SideOf(GeomAdaptor_Surface(EngineSurfaceOf(iSurface)), iIsU);
  const double scale = iIsU ? iSurface->GetScaleU() : iSurface->GetScaleV();
  std::vector<SplineKnots::Break> breaks;
  for (std::size_t i = 1; i + 1 < side.Breaks.size(); i++)
    if (side.Shared[i] < 2) breaks.push_back({scale * side.Breaks[i], side.Shared[i]});
  return breaks;
}

}  // namespace

// The normal equations. Only control points that share a span meet: a row is a window of the grid around its point.
struct FaceFit::Window {
  Window(int iRows, int iColumns)
      : Rows(iRows),
        Columns(iColumns),
        Values(static_cast<std::size_t>(iRows * iColumns * Reach * Reach)),
        Right(Eigen::MatrixX2d::Zero(iRows * iColumns, 2)) {}
  double& At(int iRow, int iColumn, int iRowsOn, int iColumnsOn) {
    return Values[static_cast<std::size_t>(((iRow * Columns + iColumn) * Reach + iRowsOn + Degree) * Reach + iColumnsOn +
                                           Degree)];
  }
  // (row . control points - place)^2
  void Add(int iFirstU, int iFirstV, const Row& iRow, double iWeight, const PlanePoint* iPlace = nullptr) {
    for (int i = 0; i <= Degree; i++)
      for (int j = 0; j <= Degree; j++) {
        const double weight = iWeight * iRow(i, j);
        if (iPlace) Right.row((iFirstU + i) * Columns + iFirstV + j) += weight * iPlace->transpose();
        for (int k = 0; k <= Degree; k++) {
          double* const values = &At(iFirstU + i, iFirstV + j, k - i, -j);
          for (int l = 0; l <= Degree; l++) values[l] += weight * iRow(k, l);
        }
      }
  }
  Eigen::SparseMatrix<double> MakeMatrix() {
    const int size = Rows * Columns;
    Eigen::SparseMatrix<double> matrix(size, size);
    matrix.reserve(Eigen::VectorXi::Constant(size, Reach * (Degree + 1)));
    for (int i = 0; i < Rows; i++)
      for (int j = 0; j < Columns; j++)
        for (int k = 0; k <= Degree && i + k < Rows; k++)
          for (int l = k == 0 ? 0 : -std::min(Degree, j); l <= Degree && j + l < Columns; l++)
            matrix.insert((i + k) * Columns + j + l, i * Columns + j) = At(i, j, k, l) + (k == 0 && l == 0 ? Hold : 0);
    matrix.makeCompressed();
    return matrix;
  }
  int Rows, Columns;
  std::vector<double> Values;
  Eigen::MatrixX2d Right;
};

FaceFit::FaceFit(const ZorFace* iFace) : _Face(iFace) {}

void FaceFit::AddSample(const ZorSurParam& iParam, const PlanePoint& iPlace, double iWeight) {
  const bool isPrepared = _Cell > 0;
  _Samples.push_back({isPrepared ? ZorTurnIntoFace(_Face, iParam) : iParam, iPlace, iWeight});
}

void FaceFit::Prepare() {
  const ZorSurface* const surface = _Face->GetSurface();
  double low[2], high[2];
  _Face->GetLimits()->GetExtremities(low[0], high[0], low[1], high[1]);
  double area = 0;
  for (Sample& sample : _Samples) {
    sample.Param = ZorTurnIntoFace(_Face, sample.Param);
    low[0] = std::min(low[0], sample.Param.U);
    high[0] = std::max(high[0], sample.Param.U);
    low[1] = std::min(low[1], sample.Param.V);
    high[1] = std::max(high[1], sample.Param.V);
  }
  constexpr int steps = 4;
  for (int i = 0; i <= steps; i++)
    for (int j = 0; j <= steps; j++) {
      ZorSurEvalLocal place;
      surface->Eval({std::lerp(low[0], high[0], static_cast<double>(i) / steps),
                     std::lerp(low[1], high[1], static_cast<double>(j) / steps)},
                    ZorSurEvalCommand::First, place);
      _Lengths[0] += place.U.Norm() * (high[0] - low[0]) / ((steps + 1) * (steps + 1));
      _Lengths[1] += place.V.Norm() * (high[1] - low[1]) / ((steps + 1) * (steps + 1));
    }
  area = std::abs(_Face->GetArea());
  _Step = std::sqrt(area / static_cast<double>(std::max<std::size_t>(_Samples.size(), 1)));
  _U = SplineKnots(low[0], high[0], FindBreaks(surface, true));
  _V = SplineKnots(low[1], high[1], FindBreaks(surface, false));
  FindPoles();
  Refine(std::max(_Lengths[0], _Lengths[1]) / 2, HUGE_VAL);
}

bool FaceFit::Refine(double iCell, double iMostSpans) {
  const double spansU = _Lengths[0] / iCell, spansV = _Lengths[1] / iCell;
  if (!(spansU <= iMostSpans && spansV <= iMostSpans && 4 * spansU * spansV <= iMostSpans * iMostSpans)) return false;
  _Cell = iCell;
  _U.Divide(std::max(1, static_cast<int>(std::ceil(spansU - 1e-9))));
  _V.Divide(std::max(1, static_cast<int>(std::ceil(spansV - 1e-9))));
  _Base = nullptr;
  return true;
}

void FaceFit::FindPoles() {
  const double same = _Face->GetFactory()->GetResolution();
  const ZorSurface* const surface = _Face->GetSurface();
  for (const bool isU : {true, false})
    for (const double param : {isU ? _U.GetLow() : _V.GetLow(), isU ? _U.GetHigh() : _V.GetHigh()}) {
      const SplineKnots& along = isU ? _V : _U;
      const auto eval = [&](double ratio) {
        const double other = std::lerp(along.GetLow(), along.GetHigh(), ratio);
        return surface->EvalPoint(isU ? ZorSurParam{param, other} : ZorSurParam{other, param});
      };
      const ZorMathPoint point = eval(0);
      if (point.DistanceTo(eval(0.3)) > same || point.DistanceTo(eval(0.7)) > same || point.DistanceTo(eval(1)) > same) continue;
      const auto found = std::ranges::find_if(
          _Samples, [&](const Sample& sample) { return surface->EvalPoint(sample.Param).DistanceTo(point) <= same; });
      if (found != _Samples.end()) _Poles.push_back({isU, param, found->Place});
    }
}

void FaceFit::AddPoles(Window& ioWindow) const {
  int firstU = 0, firstV = 0;
  for (const Pole& pole : _Poles) {
    const std::vector<double>& knots = (pole.IsU ? _V : _U).GetKnots();
    for (std::size_t i = 0; i + 1 < knots.size(); i++)
      for (int k = 0; k <= Degree; k++) {
        const double other = std::lerp(knots[i], knots[i + 1], static_cast<double>(k) / Degree);
        const Row row = MakeRow(pole.IsU ? ZorSurParam{pole.Param, other} : ZorSurParam{other, pole.Param}, firstU, firstV);
        ioWindow.Add(firstU, firstV, row, Firmness, &pole.Place);
      }
  }
}

FaceFit::Row FaceFit::MakeRow(const ZorSurParam& iParam, int& oFirstU, int& oFirstV) const {
  const Basis u = _U.GetBasis(iParam.U), v = _V.GetBasis(iParam.V);
  oFirstU = u.First;
  oFirstV = v.First;
  Row row;
  for (int i = 0; i <= Degree; i++)
    for (int j = 0; j <= Degree; j++) row(i, j) = u.Values0[static_cast<std::size_t>(i)] * v.Values0[static_cast<std::size_t>(j)];
  return row;
}

// A map that keeps lengths doesn't bend over the skin: its second derivatives are those of the surface within itself. So noise in
// the samples is calmed, and the map goes on where there are none, without any harm to one that is right.
void FaceFit::AddBends(Window& ioWindow) const {
  constexpr double places[] = {0.1127, 0.5, 0.8873};
  const ZorSurface* const surface = _Face->GetSurface();
  const std::vector<double>&knotsU = _U.GetKnots(), &knotsV = _V.GetKnots();
  std::vector<Basis> alongV;
  for (std::size_t j = 0; j + 1 < knotsV.size(); j++)
    for (const double place : places) alongV.push_back(_V.GetBasis(std::lerp(knotsV[j], knotsV[j + 1], place)));
  for (std::size_t i = 0; i + 1 < knotsU.size(); i++)
    for (const double placeU : places) {
      const double u = std::lerp(knotsU[i], knotsU[i + 1], placeU);
      const Basis basisU = _U.GetBasis(u);
      for (std::size_t j = 0; j + 1 < knotsV.size(); j++)
        for (std::size_t k = 0; k < 3; k++) {
          ZorSurEvalLocal at;
          surface->Eval({u, std::lerp(knotsV[j], knotsV[j + 1], places[k])}, ZorSurEvalCommand::First + ZorSurEvalCommand::Second,
                        at);
          const double uu = at.U * at.U, uv = at.U * at.V, vv = at.V * at.V, square = uu * vv - uv * uv;
          if (!(square > 1e-8 * uu * vv)) continue;
          const Basis& basisV = alongV[3 * j + k];
          const auto combine = [](const SplineKnots::Values& first, const SplineKnots::Values& second) {
            Row row;
            for (int a = 0; a <= Degree; a++)
              for (int b = 0; b <= Degree; b++)
                row(a, b) = first[static_cast<std::size_t>(a)] * second[static_cast<std::size_t>(b)];
            return row;
          };
          const Row slopeU = combine(basisU.Values1, basisV.Values0), slopeV = combine(basisU.Values0, basisV.Values1);
          // What is left of a second derivative when the surface's own share is taken away.
          const auto bend = [&](const Row& second, const ZorMathVector& own) {
            const double a = own * at.U, b = own * at.V;
            return Row(second - (vv * a - uv * b) / square * slopeU - (uu * b - uv * a) / square * slopeV);
          };
          const Row bendUU = bend(combine(basisU.Values2, basisV.Values0), at.UU);
          const Row bendUV = bend(combine(basisU.Values1, basisV.Values1), at.UV);
          const Row bendVV = bend(combine(basisU.Values0, basisV.Values2), at.VV);
          // Along two unit directions of the skin, the first one that of u.
          const double alongU = 1 / std::sqrt(uu), acrossV = std::sqrt(uu / square), acrossU = -uv / uu * acrossV;
          const double weight =
              Calmness * _Step * _Step * std::sqrt(square) * (knotsU[i + 1] - knotsU[i]) * (knotsV[j + 1] - knotsV[j]) / 9;
          ioWindow.Add(basisU.First, basisV.First, alongU * alongU * bendUU, weight);
          ioWindow.Add(basisU.First, basisV.First, alongU * (acrossU * bendUU + acrossV * bendUV), 2 * weight);
          ioWindow.Add(basisU.First, basisV.First,
                       acrossU * acrossU * bendUU + 2 * acrossU * acrossV * bendUV + acrossV * acrossV * bendVV, weight);
        }
    }
}

void FaceFit::Assemble(const std::vector<Tie>& iTies, int iColumns) {
  const int columns = _V.GetCount();
  if (!_Base) {
    const auto base = std::make_shared<Window>(_U.GetCount(), columns);
    AddPoles(*base);
    AddBends(*base);
    _Base = base;
  }
  Window window = *_Base;
  int firstU = 0, firstV = 0;
  for (const Sample& sample : _Samples) {
    const Row row = MakeRow(sample.Param, firstU, firstV);
    window.Add(firstU, firstV, row, sample.Weight, &sample.Place);
  }
  std::vector<Eigen::Triplet<double>> couplings;
  couplings.reserve(iTies.size() * (Degree + 1) * (Degree + 1) * (Degree + 1));
  _Form = Eigen::MatrixXd::Zero(iColumns, iColumns);
  for (const Tie& tie : iTies) {
    const Row row = MakeRow(tie.Param, firstU, firstV);
    window.Add(firstU, firstV, row, Firmness);
    const Eigen::Map<const Eigen::Matrix<double, Degree + 1, 1>> along(tie.Along.Values0.data());
    const int column = tie.Column + tie.Along.First;
    for (int i = 0; i <= Degree; i++)
      for (int j = 0; j <= Degree; j++)
        for (int k = 0; k <= Degree; k++)
          couplings.emplace_back((firstU + i) * columns + firstV + j, column + k, Firmness * row(i, j) * along[k]);
    _Form.block<Degree + 1, Degree + 1>(column, column) += Firmness * along * along.transpose();
  }
  _Coupling.resize(window.Right.rows(), iColumns);
  _Coupling.setFromTriplets(couplings.begin(), couplings.end());
  _Matrix = window.MakeMatrix();
  _Right = window.Right;
  _Answer.resize(0, 0);
}

bool FaceFit::Condense() {
  const Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>> solver(_Matrix);
  if (solver.info() != Eigen::Success) return false;
  _Answer = solver.solve(Eigen::MatrixXd(_Coupling));
  _Alone = solver.solve(_Right);
  _Form -= _Coupling.transpose() * _Answer;
  _Pull = _Coupling.transpose() * _Alone;
  return _Answer.allFinite() && _Alone.allFinite();
}

PlanePoint FaceFit::Eval(const ZorSurParam& iParam) const {
  const Basis u = _U.GetBasis(iParam.U), v = _V.GetBasis(iParam.V);
  PlanePoint place = PlanePoint::Zero();
  for (int i = 0; i <= Degree; i++)
    for (int j = 0; j <= Degree; j++)
      place += u.Values0[static_cast<std::size_t>(i)] * v.Values0[static_cast<std::size_t>(j)] *
               _Points.row((u.First + i) * _V.GetCount() + v.First + j).transpose();
  return place;
}

double FaceFit::GetLargestMiss() const {
  double largest = 0;
  for (const Sample& sample : _Samples) largest = std::max(largest, (Eval(sample.Param) - sample.Place).norm());
  return largest;
}

ZorNurbsSurface* FaceFit::CreateSurface(ZorGeoFactory* iFactory, const ZorMathPlane& iPlane) const {
  ZorMathGridOfPoints points(_U.GetCount(), _V.GetCount());
  for (int i = 0; i < _U.GetCount(); i++)
    for (int j = 0; j < _V.GetCount(); j++) {
      const auto place = _Points.row(i * _V.GetCount() + j);
      points.SetPoint(i, j, iPlane.EvalPoint(place[0], place[1]));
    }
  return iFactory->CreateNurbsSurface(_U.GetVector(), _V.GetVector(), points);
}

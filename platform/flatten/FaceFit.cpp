/*
 * Fits a spline map from the parameters of a face to the plane, by weighted least squares over
 * samples. Prepare comes after the first samples and sets up range, knots and a coarse grid, which
 * Refine and RefineAt make finer. Assemble sums up the equations of samples, poles, bends and
 * ties, and Condense then eliminates the face's own unknowns, so that _Form and _Pull speak of the
 * ties' columns alone. Eval, GetLargestMiss and CreateSurface read _Points, which must hold a
 * solution for the current grid.
 */
#include "flatten/FaceFit.h"

#include <GeomAdaptor_Surface.hxx>
#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/SurfaceFit.h"
#include "engine/ZorEngineAccess.h"
#include "search/ZorFacePosition.h"
#include "stream/ZorWatchedRun.h"

namespace {

// Against the bends of the map, in parts of the mean square of the samples' misses.
constexpr double Calmness = 0.01;
// Where there is nothing at all: as little as the factors can bear.
constexpr double Hold = 1e-9;

std::vector<SplineKnots::Break> FindBreaks(const ZorSurface* iSurface, bool iIsU) {
  const SurfaceFormula::Side side = SideOf(GeomAdaptor_Surface(EngineSurfaceOf(iSurface)), iIsU);
  const double scale = iIsU ? iSurface->GetScaleU() : iSurface->GetScaleV();
  std::vector<SplineKnots::Break> breaks;
  // The first and last breaks are the ends of the range and are skipped. The scale turns the
  // engine's parameters into those of the surface.
  for (std::size_t i = 1; i + 1 < side.Breaks.size(); i++)
    if (side.Shared[i] < 2) breaks.push_back({scale * side.Breaks[i], side.Shared[i]});
  return breaks;
}

}  // namespace

FaceFit::FaceFit(const ZorFace* iFace) : _Face(iFace) {}

void FaceFit::AddSample(const ZorSurParam& iParam, const PlanePoint& iPlace, double iWeight) {
  // A cell size above 0 shows that Prepare has run. Samples from before are turned into the face
  // there, later ones have to be turned here.
  const bool isPrepared = _Cell > 0;
  _Samples.push_back({isPrepared ? ZorTurnIntoFace(_Face, iParam) : iParam, iPlace, iWeight});
}

void FaceFit::Prepare() {
  ZorGoOn();
  const ZorSurface* const surface = _Face->GetSurface();
  double low[2], high[2];
  _Face->GetLimits()->GetExtremities(low[0], high[0], low[1], high[1]);
  double area = 0;
  // Samples may lie a little outside the limits of the face, and the knots must reach them as
  // well.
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
      // The mean over 25 places of the derivative's length, times the range: a derivative of
      // length 3 everywhere over a range of 2 gives 6.
      _Lengths[0] += place.U.Norm() * (high[0] - low[0]) / ((steps + 1) * (steps + 1));
      _Lengths[1] += place.V.Norm() * (high[1] - low[1]) / ((steps + 1) * (steps + 1));
    }
  area = std::abs(_Face->GetArea());
  // The mean distance between samples: an area of 400 with 100 samples gives 2. Without samples it
  // is the root of the whole area.
  _Step = std::sqrt(area / static_cast<double>(std::max<std::size_t>(_Samples.size(), 1)));
  _U = SplineKnots(low[0], high[0], FindBreaks(surface, true));
  _V = SplineKnots(low[1], high[1], FindBreaks(surface, false));
  FindPoles();
  // Half the longer side as cell: lengths 10 and 4 give cells of 5, so two spans by one. The
  // infinite limit keeps the first grid from being refused for its size.
  Refine(std::max(_Lengths[0], _Lengths[1]) / 2, HUGE_VAL);
}

// Besides the limit for each direction, the product may reach a quarter of its square. With a
// limit of 100, 50 by 50 and 100 by 25 pass, but 60 by 60 doesn't.
bool FaceFit::CanRefine(double iCell, double iMostSpans) const {
  const double spansU = _Lengths[0] / iCell, spansV = _Lengths[1] / iCell;
  return spansU <= iMostSpans && spansV <= iMostSpans && 4 * spansU * spansV <= iMostSpans * iMostSpans;
}

bool FaceFit::Refine(double iCell, double iMostSpans) {
  if (!CanRefine(iCell, iMostSpans)) return false;
  _Cell = iCell;
  // The small deduction keeps a quotient such as 2.0000000001, which is 2 but for rounding, from
  // becoming three spans.
  _U.Divide(std::max(1, static_cast<int>(std::ceil(_Lengths[0] / iCell - 1e-9))));
  _V.Divide(std::max(1, static_cast<int>(std::ceil(_Lengths[1] / iCell - 1e-9))));
  MakeSplines();
  return true;
}

// Looks for sides of the parameter range that shrink to one point on the skin, like the pole of a
// sphere. The map must have a single value along such a side.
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
      // The places in between are needed because a closed border has equal ends as well.
      if (point.DistanceTo(eval(0.3)) > same || point.DistanceTo(eval(0.7)) > same || point.DistanceTo(eval(1)) > same) continue;
      // The place of the first sample at the pole holds for the whole side. Without a sample
      // there, the side stays free.
      const auto found = std::ranges::find_if(
          _Samples, [&](const Sample& sample) { return surface->EvalPoint(sample.Param).DistanceTo(point) <= same; });
      if (found != _Samples.end()) _Poles.push_back({isU, param, found->Place});
    }
}

// The splines are rebuilt by the next Assemble, so several calls in a row cost one rebuild.
void FaceFit::RefineAt(const std::vector<ZorSurParam>& iPlaces, double iLength) {
  for (const ZorSurParam& place : iPlaces) _Details.push_back({place, iLength});
  _HasNewDetails = true;
}

void FaceFit::MakeSplines() {
  constexpr int mostSpans = 40000;  // of the finest grid
  int most = 0;
  // Each depth splits a span into four. From 100 spans, depth 4 gives 25600 and still fits, while
  // depth 5 would give 102400.
  const int spans = _U.GetNumberOfSpans() * _V.GetNumberOfSpans();
  while (most < NestedSplines::MostDepth && spans << (2 * most + 2) <= mostSpans) most++;
  std::vector<NestedSplines::Detail> details;
  // The depth is how often a cell must be halved to get down to the length: a cell of 8 and a
  // length of 1.5 give log2(5.33) = 2.4, so 3.
  for (const Detail& detail : _Details)
    details.push_back({detail.Param, std::clamp(static_cast<int>(std::ceil(std::log2(_Cell / detail.Length))), 0, most)});
  _Splines = NestedSplines(_U, _V, details);
  // The sums belong to the functions of the old grid. Emptying them makes Assemble build them
  // anew.
  _Base.clear();
  _HasNewDetails = false;
}

void FaceFit::AddPoles() {
  Values values;
  for (const Pole& pole : _Poles) {
    const std::vector<double>& knots = (pole.IsU ? _Splines.GetV() : _Splines.GetU()).GetKnots();
    for (std::size_t i = 0; i + 1 < knots.size(); i++)
      for (int k = 0; k <= Degree; k++) {
        // Degree + 1 places, both ends included, settle a polynomial of that degree along the
        // span.
        const double other = std::lerp(knots[i], knots[i + 1], static_cast<double>(k) / Degree);
        const int span = _Splines.Eval(pole.IsU ? ZorSurParam{pole.Param, other} : ZorSurParam{other, pole.Param}, values);
        _Base[static_cast<std::size_t>(span)].Add(values.col(0), Firmness, pole.Place);
      }
  }
}

// A map that keeps lengths doesn't bend over the skin: its second derivatives are those of the surface within itself. So noise in
// the samples is calmed, and the map goes on where there are none, without any harm to one that is right.
void FaceFit::AddBends() {
  // The three Gauss places of a unit interval. The nine places they make in a span each stand for
  // a ninth of its area.
  constexpr double places[] = {0.1127, 0.5, 0.8873};
  const ZorSurface* const surface = _Face->GetSurface();
  Values values;
  std::vector<int> counts(_Splines.GetSpans().size());
  for (const Sample& sample : _Samples) counts[static_cast<std::size_t>(_Splines.Eval(sample.Param, values))]++;
  for (const NestedSplines::Span& span : _Splines.GetSpans()) {
    // Details have more samples than the rest of the face.
    const double size = std::pow(_Cell, 2) / std::pow(4, span.Depth),
                 number = std::max(1, counts[static_cast<std::size_t>(&span - _Splines.GetSpans().data())]);
    // In a detail the samples lie closer, so the bends must weigh less: a cell of 8 at depth 2 has
    // an area of 4, and with 8 samples that makes 0.5, taken if it is below the general value.
    const double step = span.Depth > 0 ? std::min(_Step * _Step, size / number) : _Step * _Step;  // squared
    Eigen::MatrixXd bends(27, span.Functions.size());
    bends.setZero();
    int row = 0, place = 0;
    for (const double placeU : places)
      for (const double placeV : places) {
        const ZorSurParam param{std::lerp(span.LowU, span.HighU, placeU), std::lerp(span.LowV, span.HighV, placeV)};
        ZorSurEvalLocal at;
        surface->Eval(param, ZorSurEvalCommand::First + ZorSurEvalCommand::Second, at);
        const double uu = at.U * at.U, uv = at.U * at.V, vv = at.V * at.V, square = uu * vv - uv * uv;
        // Where the derivatives are almost parallel or one vanishes, as at a pole, the divisions
        // by square below would break down. The place is skipped and its rows aren't used.
        if (!(square > 1e-8 * uu * vv)) continue;
        place = _Splines.Eval(param, values);
        // What is left of a second derivative when the surface's own share is taken away.
        const auto bend = [&](int second, const ZorMathVector& own) {
          // Solves the 2 by 2 system of the first derivatives for the part of the second one that
          // lies in the tangent plane.
          const double a = own * at.U, b = own * at.V;
          return Eigen::VectorXd(values.col(second) - (vv * a - uv * b) / square * values.col(1) -
                                 (uu * b - uv * a) / square * values.col(2));
        };
        const Eigen::VectorXd bendUU = bend(3, at.UU), bendUV = bend(4, at.UV), bendVV = bend(5, at.VV);
        // Along two unit directions of the skin, the first one that of u.
        const double alongU = 1 / std::sqrt(uu), acrossV = std::sqrt(uu / square), acrossU = -uv / uu * acrossV;
        // A root, because the rows are multiplied by themselves when they are added to the form.
        const double weight =
            std::sqrt(Calmness * step * std::sqrt(square) * (span.HighU - span.LowU) * (span.HighV - span.LowV) / 9);
        bends.row(row++) = weight * alongU * alongU * bendUU;
        // The mixed derivative counts twice in the sum of squares, hence the root of 2. That makes
        // the sum independent of how the two directions are turned.
        bends.row(row++) = weight * M_SQRT2 * alongU * (acrossU * bendUU + acrossV * bendUV);
        bends.row(row++) = weight * (acrossU * acrossU * bendUU + 2 * acrossU * acrossV * bendUV + acrossV * acrossV * bendVV);
      }
    // All places lie inside this span, so the last one evaluated names it. Only the lower triangle
    // is filled, the part that Assemble reads.
    if (row > 0) _Base[static_cast<std::size_t>(place)].Form.selfadjointView<Eigen::Lower>().rankUpdate(bends.transpose());
  }
}

void FaceFit::Assemble(const std::vector<Tie>& iTies, int iColumns) {
  if (_HasNewDetails) MakeSplines();
  const std::vector<NestedSplines::Span>& spans = _Splines.GetSpans();
  // Poles and bends are kept until the splines are rebuilt; samples and ties are added afresh to a
  // copy on each call.
  if (_Base.empty()) {
    for (const NestedSplines::Span& span : spans) {
      const auto count = static_cast<long>(span.Functions.size());
      _Base.push_back({Eigen::MatrixXd::Zero(count, count), Eigen::MatrixX2d::Zero(count, 2)});
    }
    AddPoles();
    AddBends();
  }
  std::vector<Sum> sums = _Base;
  Values values;
  for (const Sample& sample : _Samples) {
    ZorGoOn();
    const int span = _Splines.Eval(sample.Param, values);
    sums[static_cast<std::size_t>(span)].Add(values.col(0), sample.Weight, sample.Place);
  }
  std::vector<Eigen::Triplet<double>> entries;
  _Form = Eigen::MatrixXd::Zero(iColumns, iColumns);
  // A tie asks that the map at its parameter agree with the spline of its columns. Its square
  // gives a share to the face, one to the columns, and the product of both, which goes into the
  // coupling.
  for (const Tie& tie : iTies) {
    ZorGoOn();
    const auto span = static_cast<std::size_t>(_Splines.Eval(tie.Param, values));
    sums[span].Add(values.col(0), Firmness);
    const Eigen::Map<const Eigen::Matrix<double, Degree + 1, 1>> along(tie.Along.Values0.data());
    const int column = tie.Column + tie.Along.First;
    for (long i = 0; i < values.rows(); i++)
      for (int k = 0; k <= Degree; k++)
        entries.emplace_back(spans[span].Functions[static_cast<std::size_t>(i)], column + k, Firmness * values(i, 0) * along[k]);
    _Form.block<Degree + 1, Degree + 1>(column, column) += Firmness * along * along.transpose();
  }
  _Coupling.resize(_Splines.GetCount(), iColumns);
  // Entries for the same place are added up, as needed when several ties reach the same function.
  _Coupling.setFromTriplets(entries.begin(), entries.end());

  _Right = Eigen::MatrixX2d::Zero(_Splines.GetCount(), 2);
  struct Use {
    std::size_t Span;
    long Place;  // among the functions of the span
  };
  std::vector<std::vector<Use>> uses(static_cast<std::size_t>(_Splines.GetCount()));
  for (std::size_t span = 0; span < spans.size(); span++)
    for (long i = 0; i < sums[span].Right.rows(); i++) {
      const int function = spans[span].Functions[static_cast<std::size_t>(i)];
      _Right.row(function) += sums[span].Right.row(i);
      uses[static_cast<std::size_t>(function)].push_back({span, i});
    }
  // Column by column. The functions of a span rise.
  _Matrix.resize(_Splines.GetCount(), _Splines.GetCount());
  std::vector<double> column(uses.size());
  std::vector<int> rows;
  for (int function = 0; function < _Splines.GetCount(); function++) {
    ZorGoOn();
    // Starting the diagonal above zero keeps the matrix solvable where no sample reaches, and
    // keeps the diagonal from being listed a second time below.
    column[static_cast<std::size_t>(function)] = Hold;
    rows.assign(1, function);
    // Starting at the function's own place gives rows from the diagonal downwards: the lower
    // triangle, which is what the solver reads.
    for (const Use& use : uses[static_cast<std::size_t>(function)])
      for (long i = use.Place; i < sums[use.Span].Form.rows(); i++) {
        const int row = spans[use.Span].Functions[static_cast<std::size_t>(i)];
        double& value = column[static_cast<std::size_t>(row)];
        if (value == 0) rows.push_back(row);
        value += sums[use.Span].Form(i, use.Place);
      }
    std::ranges::sort(rows);
    // A value that cancels to exactly 0 on the way gets its row listed twice.
    rows.erase(std::ranges::unique(rows).begin(), rows.end());
    _Matrix.startVec(function);
    // insertBack needs rising rows. Each value is swapped for 0, so the shared column is clean for
    // the next function.
    for (const int row : rows) _Matrix.insertBack(row, function) = std::exchange(column[static_cast<std::size_t>(row)], 0);
  }
  _Matrix.finalize();
  _Answer.resize(0, 0);
}

// For values x of the columns, the best points of the face are _Alone + _Answer * x. Put back into
// the sum, this leaves a system with the reduced _Form on the left and _Pull on the right. As
// _Form is changed in place, each Assemble allows one call.
bool FaceFit::Condense() {
  const Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>> solver(_Matrix);
  if (solver.info() != Eigen::Success) return false;
  _Answer = solver.solve(Eigen::MatrixXd(_Coupling));
  _Alone = solver.solve(_Right);
  _Form -= _Coupling.transpose() * _Answer;
  _Pull = _Coupling.transpose() * _Alone;
  // A factorisation can succeed and still give infinite values if a pivot is next to nothing.
  return _Answer.allFinite() && _Alone.allFinite();
}

PlanePoint FaceFit::Eval(const ZorSurParam& iParam) const {
  const Basis u = _Splines.GetU().GetBasis(iParam.U), v = _Splines.GetV().GetBasis(iParam.V);
  PlanePoint place = PlanePoint::Zero();
  // Points are stored with v running fastest: with 10 functions along v, the point 2, 3 is in row
  // 23. CreateSurface counts in the same way.
  for (int i = 0; i <= Degree; i++)
    for (int j = 0; j <= Degree; j++)
      place += u.Values0[static_cast<std::size_t>(i)] * v.Values0[static_cast<std::size_t>(j)] *
               _Points.row((u.First + i) * _Splines.GetV().GetCount() + v.First + j).transpose();
  return place;
}

// A plain distance in the plane, regardless of weights; 0 if there are no samples.
double FaceFit::GetLargestMiss() const {
  double largest = 0;
  for (const Sample& sample : _Samples) largest = std::max(largest, (Eval(sample.Param) - sample.Place).norm());
  return largest;
}

ZorNurbsSurface* FaceFit::CreateSurface(ZorGeoFactory* iFactory, const ZorMathPlane& iPlane) const {
  const SplineKnots &u = _Splines.GetU(), &v = _Splines.GetV();
  ZorMathGridOfPoints points(u.GetCount(), v.GetCount());
  for (int i = 0; i < u.GetCount(); i++)
    for (int j = 0; j < v.GetCount(); j++) {
      const auto place = _Points.row(i * v.GetCount() + j);
      points.SetPoint(i, j, iPlane.EvalPoint(place[0], place[1]));
    }
  return iFactory->CreateNurbsSurface(u.GetVector(), v.GetVector(), points);
}

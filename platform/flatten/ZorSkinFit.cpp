/*
 * Lays the faces of a skin into a plane as spline maps that follow given places and meet along
 * shared edges. Each edge has a Seam with one plane curve, to which the maps of its faces are
 * tied; curves that meet at a vertex share its control point. Places go in through AddPlace and
 * Impose. Run then repeats dividing the seams, solving for maps and curves together, measuring
 * gaps and refining grids until nothing needs or gets finer. Refine prepares chosen faces for
 * another Run, and CreateSurface and CreateCurve take the result out.
 */
#include "flatten/ZorSkinFit.h"

#include <Geom2dAdaptor_Curve.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <algorithm>
#include <atomic>
#include <cmath>
#include <thread>

#include "engine/ZorEngineAccess.h"
#include "flatten/FaceFit.h"
#include "search/ZorFacePosition.h"
#include "stream/ZorQelThread.h"
#include "topology/ZorBodyTable.h"

namespace {

constexpr int Degree = SplineKnots::Degree;
constexpr double Finer = 1.6;    // one grid against the one before
constexpr double Held = 1e7;     // weight of imposed places
constexpr int PlacesInSpan = 6;  // where faces are tied to an edge; they are measured between them

// An edge as its faces see it.
struct Side {
  // Index into the table's faces. A face that uses the edge twice has two sides with the same
  // index.
  int Face;
  const ZorPCurve* Curve;
  // In the order of the seam's own Tied and Measured: entry k is the same place on the edge, in
  // the parameters of this face.
  std::vector<ZorSurParam> Tied, Measured;
};
struct Seam {
  const ZorEdge* Edge = nullptr;
  SplineKnots Knots;
  // Zero means not divided yet. No clamped count is zero, so the first Divide does its work.
  int Spans = 0, LeastSpans = 1;
  std::vector<Side> Sides;
  std::vector<double> Tied, Measured;  // on the edge curve
  std::vector<int> Unknowns;           // of its control points, the first and the last those of its vertices
  Eigen::MatrixX2d Points;
  std::function<ZorMathPoint2D(const ZorCrvParam&)> Imposed;
  double Gap = 0, OwnGap = 0;            // the second one in the skin
  double Miss = 0, LastMiss = HUGE_VAL;  // of the imposed places

  PlanePoint Eval(double iParam) const {
    const SplineKnots::Basis basis = Knots.GetBasis(iParam);
    const Eigen::Map<const Eigen::Matrix<double, 1, Degree + 1>> values(basis.Values0.data());
    return (values * Points.middleRows<Degree + 1>(basis.First)).transpose();
  }
};

ZorSurParam EvalSide(const ZorEdge* iEdge, const ZorFace* iFace, const ZorPCurve* iCurve, double iParam) {
  const ZorEdgeCurve* const edgeCurve = iEdge->GetEdgeCurve();
  return ZorTurnIntoFace(iFace, iCurve->EvalSurParam(edgeCurve->Convert(edgeCurve->CreateParam(iParam), iCurve)));
}

// The ends between C1 intervals share no derivative, those between C2 intervals one; a kink turns
// up in both passes. The outer ends are skipped: 3 intervals have ends 1 to 4, of which 2 and 3
// are taken.
template <class Adaptor>
void AddBreaks(const Adaptor& iCurve, const std::function<double(double)>& iToEdge, std::vector<SplineKnots::Break>& ioBreaks) {
  for (const auto& [smoothness, shared] : {std::pair(GeomAbs_C1, 0), std::pair(GeomAbs_C2, 1)}) {
    TColStd_Array1OfReal ends(1, iCurve.NbIntervals(smoothness) + 1);
    iCurve.Intervals(ends, smoothness);
    for (int i = 2; i < ends.Upper(); i++) ioBreaks.push_back({iToEdge(ends(i)), shared});
  }
}

// Those of its curves on the faces, and of the one in space: that has them too where it crosses the breaks of a surface.
std::vector<SplineKnots::Break> FindBreaksOfSeam(const Seam& iSeam) {
  const ZorEdgeCurve* const edgeCurve = iSeam.Edge->GetEdgeCurve();
  const ZorCrvLimits limits = iSeam.Edge->GetLimits();
  std::vector<SplineKnots::Break> breaks;
  for (const Side& side : iSeam.Sides) {
    // A face's curve may run against the edge curve, and the adaptor needs the lower end first.
    const auto [low, high] = std::minmax({edgeCurve->Convert(limits.GetLow(), side.Curve).GetValue(),
                                          edgeCurve->Convert(limits.GetHigh(), side.Curve).GetValue()});
    AddBreaks(
        Geom2dAdaptor_Curve(EnginePCurveOf(side.Curve), low, high),
        [&](double param) { return edgeCurve->Convert(side.Curve->CreateParam(param), edgeCurve).GetValue(); }, breaks);
  }
  if (const Handle(Geom_Curve) curve = EngineCurveOf(edgeCurve); !curve.IsNull())
    AddBreaks(
        GeomAdaptor_Curve(curve, limits.GetLow().GetValue(), limits.GetHigh().GetValue()), [](double param) { return param; },
        breaks);
  return breaks;
}

// A flat face has a map of one span, however many round holes it has.
int CountSpansOfBend(const ZorEdge* iEdge) {
  // Adds up how far the tangent turns and allows a span an eighth of a half turn: a full circle
  // gets 16 spans, a straight edge 1. Taking off 1e-6 keeps a rounding error from making 17 of the
  // 16.
  constexpr double mostTurn = ZorPI / 8;
  constexpr int steps = 32;
  const ZorCrvLimits limits = iEdge->GetLimits();
  double turn = 0;
  ZorMathVector last;
  for (int i = 0; i <= steps; i++) {
    const double param = std::lerp(limits.GetLow().GetValue(), limits.GetHigh().GetValue(), static_cast<double>(i) / steps);
    const ZorMathVector tangent = iEdge->GetTangent(iEdge->GetEdgeCurve()->CreateParam(param));
    if (i > 0) turn += last.GetAngleTo(tangent);
    last = tangent;
  }
  return std::max(1, static_cast<int>(std::ceil(turn / mostTurn - 1e-6)));
}

}  // namespace

// Faces runs parallel to the table's faces and Seams to its edges, so an index from the table
// serves for both. Skin holds the body that the table belongs to.
struct ZorSkinFit::Data {
  explicit Data(const ZorBody* iSkin) : Skin(const_cast<ZorBody*>(iSkin)), Table(iSkin->GetTable()) {}
  void Prepare();
  void Divide(Seam& ioSeam);
  bool FactorFaces();
  bool Solve();
  void Measure();
  int Refine(double iTolerance);

  ZorHandle<ZorBody> Skin;
  const ZorBodyTable& Table;
  std::vector<FaceFit> Faces;
  std::vector<Seam> Seams;
  // Char and not bool: the threads of FactorFaces write different entries at the same time, and
  // vector<bool> packs its entries into shared words.
  std::vector<char> IsFresh;   // faces whose factors still hold
  std::vector<double> Misses;  // the smallest so far
  std::vector<int> Failures;   // refinements since then
  bool IsPrepared = false;
};

ZorSkinFit::ZorSkinFit(const ZorBody* iSkin)
    : _Data(std::make_unique<Data>(iSkin)), _Tolerance(iSkin->GetFactory()->GetResolution()) {
  const ZorBodyTable& table = _Data->Table;
  for (const ZorFace* const face : table.Faces()) _Data->Faces.emplace_back(face);
  for (std::size_t i = 0; i < table.Edges().size(); i++) {
    Seam& seam = _Data->Seams.emplace_back();
    seam.Edge = table.Edges()[i];
    // A use without a curve on the face adds no side. An edge left without sides makes Run answer
    // 2.
    for (const ZorBodyTable::FaceUse& use : table.FacesOf(static_cast<int>(i)))
      if (const ZorPCurve* const curve = seam.Edge->GetPCurve(table.Faces()[static_cast<std::size_t>(use.Face)], use.Side))
        seam.Sides.push_back({use.Face, curve, {}, {}});
  }
}
ZorSkinFit::~ZorSkinFit() = default;

void ZorSkinFit::AddPlace(const ZorFace* iFace, const ZorSurParam& iParam, const ZorMathPoint2D& iPlace, double iWeight) {
  const int face = _Data->Table.IndexOf(iFace);
  if (face < 0) return;
  _Data->Faces[static_cast<std::size_t>(face)].AddSample(iParam, {iPlace.X, iPlace.Y}, iWeight);
  // The face's factors don't contain the new sample. Before Prepare there is no entry to mark, and
  // none is needed.
  if (_Data->IsPrepared) _Data->IsFresh[static_cast<std::size_t>(face)] = 0;
}

void ZorSkinFit::AddPlace(const ZorEdge* iEdge, const ZorCrvParam& iParam, const ZorMathPoint2D& iPlace) {
  const int edge = _Data->Table.IndexOf(iEdge);
  if (edge < 0) return;
  // Each side gets the place as a sample, so the faces are drawn towards it but not held as by
  // Impose.
  for (const Side& side : _Data->Seams[static_cast<std::size_t>(edge)].Sides) {
    const ZorFace* const face = _Data->Table.Faces()[static_cast<std::size_t>(side.Face)];
    AddPlace(face, EvalSide(iEdge, face, side.Curve, iParam.GetValue()), iPlace);
  }
}

// Replaces an earlier function for the edge. The faces stay fresh, because imposed places enter
// the system in Solve and not the faces' factors.
void ZorSkinFit::Impose(const ZorEdge* iEdge, std::function<ZorMathPoint2D(const ZorCrvParam&)> iPlaceOf) {
  if (const int edge = _Data->Table.IndexOf(iEdge); edge >= 0)
    _Data->Seams[static_cast<std::size_t>(edge)].Imposed = std::move(iPlaceOf);
}

void ZorSkinFit::Data::Prepare() {
  for (FaceFit& face : Faces) face.Prepare();
  for (Seam& seam : Seams) {
    const ZorCrvLimits limits = seam.Edge->GetLimits();
    seam.Knots = SplineKnots(limits.GetLow().GetValue(), limits.GetHigh().GetValue(), FindBreaksOfSeam(seam));
    seam.LeastSpans = CountSpansOfBend(seam.Edge);
    // The largest distance in space between the first side and the others, at 21 places.
    // Data::Refine doesn't ask the flat maps to meet better than the skin itself does.
    constexpr int steps = 20;
    for (int i = 0; i <= steps && seam.Sides.size() > 1; i++) {
      const double param = std::lerp(seam.Knots.GetLow(), seam.Knots.GetHigh(), static_cast<double>(i) / steps);
      std::vector<ZorMathPoint> points;
      for (const Side& side : seam.Sides) {
        const ZorFace* const face = Table.Faces()[static_cast<std::size_t>(side.Face)];
        points.push_back(face->GetSurface()->EvalPoint(EvalSide(seam.Edge, face, side.Curve, param)));
        seam.OwnGap = std::max(seam.OwnGap, points.front().DistanceTo(points.back()));
      }
    }
  }
  IsFresh.assign(Faces.size(), 0);
  IsPrepared = true;
}

// As fine as the finest of its faces, and as its own bend needs.
void ZorSkinFit::Data::Divide(Seam& ioSeam) {
  constexpr int mostSpans = 60, imposedSpans = 16;  // imposed curves bend as they like
  double cell = HUGE_VAL;
  for (const Side& side : ioSeam.Sides) cell = std::min(cell, Faces[static_cast<std::size_t>(side.Face)].GetCell());
  // An edge of 100 beside cells of 8 gets 13 spans, but 16 if it bends through a full circle.
  // LeastSpans is capped first, since clamp needs its lower bound not to exceed the upper one.
  const int spans = std::clamp(static_cast<int>(std::ceil(ioSeam.Edge->GetLength() / cell)),
                               ioSeam.Imposed ? imposedSpans : std::min(ioSeam.LeastSpans, mostSpans), mostSpans);
  // With the same count the tied places stay as they are, and the factors of the faces remain
  // good.
  if (spans == ioSeam.Spans) return;
  ioSeam.Spans = spans;
  ioSeam.Knots.Divide(spans);
  // The two ends, then six places in each span: a span from 0 to 6 is tied at 0.5, 1.5 and so on
  // to 5.5, and measured at 0, 1 and so on to 5, halfway between.
  ioSeam.Tied = {ioSeam.Knots.GetLow(), ioSeam.Knots.GetHigh()};
  ioSeam.Measured = ioSeam.Tied;
  const std::vector<double>& knots = ioSeam.Knots.GetKnots();
  for (std::size_t i = 0; i + 1 < knots.size(); i++)
    for (int k = 0; k < PlacesInSpan; k++) {
      ioSeam.Tied.push_back(std::lerp(knots[i], knots[i + 1], (k + 0.5) / PlacesInSpan));
      ioSeam.Measured.push_back(std::lerp(knots[i], knots[i + 1], static_cast<double>(k) / PlacesInSpan));
    }
  for (Side& side : ioSeam.Sides) {
    IsFresh[static_cast<std::size_t>(side.Face)] = 0;
    const auto evalAll = [&](const std::vector<double>& params) {
      std::vector<ZorSurParam> places;
      for (const double param : params)
        places.push_back(EvalSide(ioSeam.Edge, Table.Faces()[static_cast<std::size_t>(side.Face)], side.Curve, param));
      return places;
    };
    side.Tied = evalAll(ioSeam.Tied);
    side.Measured = evalAll(ioSeam.Measured);
  }
}

// Each by itself. Most are solved there and then, for any places of the control points of their edges' curves.
bool ZorSkinFit::Data::FactorFaces() {
  struct Work : ZorQelThread {
    explicit Work(Data& ioData, std::atomic<std::size_t>& ioNext) : Fit(ioData), Next(ioNext) {}
    int Run() override {
      bool isWhole = true;
      // The threads share the counter, and each takes the next face that is left. A thread writes
      // to that face and its IsFresh entry and just reads the seams, so no lock is needed.
      for (std::size_t i = Next++; i < Fit.Faces.size(); i = Next++) {
        if (Fit.IsFresh[i]) continue;
        std::vector<FaceFit::Tie> ties;
        int columns = 0;
        // Each edge takes as many columns as it has control points: with 8, 8 and 10 they begin at
        // 0, 8 and 16. getUnknowns in Solve goes through the edges in the same order, and the two
        // must stay alike.
        for (const int edge : Fit.Table.EdgesOfFace(static_cast<int>(i))) {
          const Seam& seam = Fit.Seams[static_cast<std::size_t>(edge)];
          for (const Side& side : seam.Sides)
            for (std::size_t k = 0; side.Face == static_cast<int>(i) && k < seam.Tied.size(); k++)
              ties.push_back({side.Tied[k], seam.Knots.GetBasis(seam.Tied[k]), columns});
          columns += seam.Knots.GetCount();
        }
        FaceFit& face = Fit.Faces[i];
        face.Assemble(ties, columns);
        // A lone face or one with many ties isn't condensed: Solve takes its factors into the
        // common system. A face whose Condense fails stays stale, which makes the solving fail and
        // lets GetMissing name it.
        Fit.IsFresh[i] = Fit.Faces.size() == 1 || face.HasManyTies() || face.Condense();
        isWhole = isWhole && Fit.IsFresh[i];
      }
      return isWhole ? 0 : 1;
    }
    Data& Fit;
    std::atomic<std::size_t>& Next;
  };
  // hardware_concurrency may answer 0, and one thread is needed at least.
  const int threads = std::clamp(static_cast<int>(std::thread::hardware_concurrency()), 1, 8);
  std::atomic<std::size_t> next{0};
  std::vector<std::unique_ptr<Work>> works;
  std::vector<ZorQelThread*> all;
  for (int i = 0; i < threads; i++) all.push_back(works.emplace_back(std::make_unique<Work>(*this, next)).get());
  return ZorQelThreadManager::MultiRun(all.data(), threads, threads) == 0;
}

bool ZorSkinFit::Data::Solve() {
  // The numbering starts with the vertices, goes on with the inner control points of the seams and
  // ends with the factors of faces that aren't condensed.
  int count = static_cast<int>(Table.Vertices().size());
  for (Seam& seam : Seams) {
    const bool isReversed = seam.Edge->GetEndParam() < seam.Edge->GetStartParam();
    seam.Unknowns.resize(static_cast<std::size_t>(seam.Knots.GetCount()));
    // With 4 vertices, a seam of 8 control points first gets 4 to 11. The count goes back by two
    // to 10, the shift moves 4 to the second place, and the vertices overwrite both ends: the
    // inner six are 4 to 9, and the next seam begins at 10.
    for (int& unknown : seam.Unknowns) unknown = count++;
    count -= 2;
    std::shift_right(seam.Unknowns.begin(), seam.Unknowns.end(), 1);
    // The knots run upwards from the lower parameter, so on a reversed edge the first control
    // point belongs to the end vertex. If both vertices are the same, the curve closes on one
    // unknown.
    seam.Unknowns.front() = Table.IndexOf(isReversed ? seam.Edge->GetEndVertex() : seam.Edge->GetStartVertex());
    seam.Unknowns.back() = Table.IndexOf(isReversed ? seam.Edge->GetStartVertex() : seam.Edge->GetEndVertex());
  }
  if (!FactorFaces()) return false;
  std::vector<Eigen::Triplet<double>> entries;
  Eigen::MatrixX2d right = Eigen::MatrixX2d::Zero(count, 2);
  const auto getUnknowns = [&](std::size_t face) {
    std::vector<int> unknowns;
    for (const int edge : Table.EdgesOfFace(static_cast<int>(face))) {
      const std::vector<int>& own = Seams[static_cast<std::size_t>(edge)].Unknowns;
      unknowns.insert(unknowns.end(), own.begin(), own.end());
    }
    return unknowns;
  };
  std::vector<int> firsts(Faces.size());  // factors of faces that are solved here
  for (std::size_t i = 0; i < Faces.size(); i++) {
    const FaceFit& face = Faces[i];
    const std::vector<int> unknowns = getUnknowns(i);
    for (std::size_t a = 0; a < unknowns.size(); a++) {
      if (face.IsCondensed()) right.row(unknowns[a]) += face.GetPull().row(static_cast<long>(a));
      // Entries above the diagonal are left out, as SimplicialLDLT reads the lower triangle by
      // default. setFromTriplets sums entries for the same place, and so faces along a seam act on
      // the same control points.
      for (std::size_t b = 0; b < unknowns.size(); b++)
        if (const double value = face.GetForm()(static_cast<long>(a), static_cast<long>(b));
            value != 0 && unknowns[a] >= unknowns[b])
          entries.emplace_back(unknowns[a], unknowns[b], value);
    }
    if (face.IsCondensed()) continue;
    // These factors are numbered after the control points, so the coupling added below falls under
    // the diagonal.
    const int first = firsts[i] = count;
    count += static_cast<int>(face.GetRight().rows());
    right.conservativeResize(count, 2);
    right.bottomRows(face.GetRight().rows()) = face.GetRight();
    const auto add = [&](const Eigen::SparseMatrix<double>& matrix, const auto& columnOf, double sign) {
      for (int column = 0; column < matrix.outerSize(); column++)
        for (Eigen::SparseMatrix<double>::InnerIterator at(matrix, column); at; ++at)
          entries.emplace_back(first + static_cast<int>(at.row()), columnOf(column), sign * at.value());
    };
    add(
        face.GetMatrix(), [&](int column) { return first + column; }, 1);
    add(
        face.GetCoupling(), [&](int column) { return unknowns[static_cast<std::size_t>(column)]; }, -1);
  }
  for (const Seam& seam : Seams)
    for (std::size_t k = 0; seam.Imposed && k < seam.Tied.size(); k++) {
      // Adds Held times the squared distance from the place to what is minimised: values go to the
      // right side, products of pairs to the matrix. The curve is pulled hard but needn't meet the
      // place exactly, so Measure takes the miss.
      const SplineKnots::Basis basis = seam.Knots.GetBasis(seam.Tied[k]);
      const ZorMathPoint2D place = seam.Imposed(seam.Edge->GetEdgeCurve()->CreateParam(seam.Tied[k]));
      for (std::size_t a = 0; a <= Degree; a++) {
        const int first = seam.Unknowns[static_cast<std::size_t>(basis.First) + a];
        right.row(first) += Held * basis.Values0[a] * Eigen::RowVector2d(place.X, place.Y);
        for (std::size_t b = 0; b <= Degree; b++) {
          const int second = seam.Unknowns[static_cast<std::size_t>(basis.First) + b];
          if (first >= second) entries.emplace_back(first, second, Held * basis.Values0[a] * basis.Values0[b]);
        }
      }
    }
  constexpr double hold = 1e-11;  // what no face is tied to stays at the origin
  // Without it such an unknown would have an empty row, and the factoring would fail.
  for (int i = 0; i < count; i++) entries.emplace_back(i, i, hold);
  Eigen::SparseMatrix<double> matrix(count, count);
  matrix.setFromTriplets(entries.begin(), entries.end());
  const Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>> solver(matrix);
  if (solver.info() != Eigen::Success) return false;
  const Eigen::MatrixX2d points = solver.solve(right);
  if (!points.allFinite()) return false;
  const auto pick = [&](const std::vector<int>& unknowns) {
    Eigen::MatrixX2d picked(static_cast<long>(unknowns.size()), 2);
    for (std::size_t i = 0; i < unknowns.size(); i++) picked.row(static_cast<long>(i)) = points.row(unknowns[i]);
    return picked;
  };
  for (Seam& seam : Seams) seam.Points = pick(seam.Unknowns);
  // A condensed face gets the control points of its edges and finds its own factors from them; for
  // the others the factors were solved above.
  for (std::size_t i = 0; i < Faces.size(); i++)
    if (Faces[i].IsCondensed())
      Faces[i].SetUnknowns(pick(getUnknowns(i)));
    else
      Faces[i].SetFactors(points.middleRows(firsts[i], Faces[i].GetRight().rows()));
  return true;
}

void ZorSkinFit::Data::Measure() {
  for (Seam& seam : Seams) {
    seam.Gap = seam.Miss = 0;
    for (std::size_t k = 0; k < seam.Measured.size(); k++) {
      const PlanePoint place = seam.Eval(seam.Measured[k]);
      if (seam.Imposed) {
        const ZorMathPoint2D imposed = seam.Imposed(seam.Edge->GetEdgeCurve()->CreateParam(seam.Measured[k]));
        seam.Miss = std::max(seam.Miss, imposed.DistanceTo({place[0], place[1]}));
      }
      // Each side is compared with the common curve, so two faces can be up to twice the gap
      // apart.
      for (const Side& side : seam.Sides)
        seam.Gap = std::max(seam.Gap, (Faces[static_cast<std::size_t>(side.Face)].Eval(side.Measured[k]) - place).norm());
    }
  }
}

int ZorSkinFit::Run() {
  for (const FaceFit& face : _Data->Faces)
    if (!face.HasSamples()) return 2;
  for (const Seam& seam : _Data->Seams)
    if (seam.Sides.empty()) return 2;
  // Refine gives 0 when the seams are closed, 1 when one is still open and 2 when the solving
  // fails. Starting at 2 covers a call that doesn't get to its end.
  int code = 2;
  CallEngine("ZorSkinFit", [&] { code = _Data->Refine(_Tolerance); });
  return code;
}

void ZorSkinFit::Refine(const ZorFace* iFace, const std::vector<ZorSurParam>& iWhere, double iLength) {
  constexpr double mostSpans = 120, most = 4;  // the second one against the grid before
  const int index = _Data->Table.IndexOf(iFace);
  if (index < 0 || !_Data->IsPrepared) return;
  const auto refine = [&](int place, const std::vector<ZorSurParam>& where) {
    FaceFit& face = _Data->Faces[static_cast<std::size_t>(place)];
    // A stale face already has changes waiting for the next Run and isn't divided as a whole
    // again. So a neighbour along two edges takes one such step and not two.
    char& isFresh = _Data->IsFresh[static_cast<std::size_t>(place)];
    const double cell = face.GetCell();
    if (cell <= iLength) return;
    // At the limit of spans the face is refined by places instead. Otherwise the cell goes towards
    // iLength, by a factor between 1.6 and 4: from a cell of 8, a length of 1 gives 2, 4 gives 4
    // and 7 gives 5. If that is refused, a single step of 1.6 is tried.
    if (!face.CanRefine(cell / Finer, mostSpans))
      face.RefineAt(where, iLength);
    else if (isFresh && !face.Refine(std::clamp(iLength, cell / most, cell / Finer), mostSpans))
      face.Refine(cell / Finer, mostSpans);
    isFresh = 0;
  };
  refine(index, iWhere);
  // A neighbour that can't follow the edge between them spoils the face too.
  for (const int edge : _Data->Table.EdgesOfFace(index))
    for (const Side& side : _Data->Seams[static_cast<std::size_t>(edge)].Sides)
      if (side.Face != index) refine(side.Face, side.Measured);
}

// On finer and finer grids until the faces meet.
int ZorSkinFit::Data::Refine(double iTolerance) {
  constexpr int mostRounds = 12;
  constexpr double mostSpans = 80, leastCell = 3;  // the second one in steps of samples
  constexpr double worthwhile = 0.8;               // of a face's largest miss: finer grids go on to follow the samples better
  if (!IsPrepared) Prepare();
  Misses.assign(Faces.size(), HUGE_VAL);
  Failures.assign(Faces.size(), 0);
  for (int round = 0;; round++) {
    // The seams take their spans from the cells of the faces, so they are divided anew after each
    // refinement and before the solving.
    for (Seam& seam : Seams) Divide(seam);
    if (!Solve()) return 2;
    Measure();
    std::vector<char> isCoarse(Faces.size());
    bool isGood = true, isRefined = false;
    for (Seam& seam : Seams) {
      // A miss asks for finer grids while it falls below 0.8 of the last one: after 0.5 and 0.3,
      // 0.28 is above 0.24 and stops it. It doesn't turn the answer into 1; an open seam does.
      const bool isMissed = seam.Miss > iTolerance && seam.Miss < worthwhile * std::exchange(seam.LastMiss, seam.Miss);
      const bool isOpen = seam.Gap > std::max(iTolerance, seam.OwnGap);
      if (!isMissed && !isOpen) continue;
      isGood = isGood && !isOpen;
      // The coarser face can't follow the other one.
      double coarsest = 0;
      for (const Side& side : seam.Sides) coarsest = std::max(coarsest, Faces[static_cast<std::size_t>(side.Face)].GetCell());
      // Takes the sides whose cell is within a factor of 1.6 of the coarsest: of cells 8 and 4 the
      // first alone, of 8 and 6 both, since 6 * 1.6 is more than 8.
      for (const Side& side : seam.Sides)
        if (Faces[static_cast<std::size_t>(side.Face)].GetCell() * Finer > coarsest)
          isCoarse[static_cast<std::size_t>(side.Face)] = 1;
    }
    for (std::size_t i = 0; i < Faces.size(); i++) {
      const double miss = Faces[i].GetLargestMiss();
      // A finer grid need not be finer everywhere: it has three tries to follow the samples better.
      int& failures = Failures[i];
      // Gaining less than a fifth on the best miss so far is a failure, and three in a row end the
      // attempt. The first round can't fail, as Misses starts without bound.
      failures = miss > worthwhile * Misses[i] ? failures + 1 : 0;
      Misses[i] = std::min(Misses[i], miss);
      const bool isFollowing = miss > 0.1 * iTolerance && failures < 3 && Faces[i].GetCell() > leastCell * Faces[i].GetStep();
      if (!isCoarse[i] && !isFollowing) continue;
      // A face that can't be divided further keeps its factors. When no face got finer, another
      // round would change nothing, and the loop ends.
      if (!Faces[i].Refine(Faces[i].GetCell() / Finer, mostSpans)) continue;
      IsFresh[i] = 0;
      isRefined = true;
    }
    if (!isRefined || round == mostRounds) return isGood ? 0 : 1;
  }
}

ZorListPtr<ZorFace> ZorSkinFit::GetMissing() const {
  ZorListPtr<ZorFace> missing;
  // After the first run this includes faces made stale since then by AddPlace or Refine, until the
  // next Run solves them.
  for (std::size_t i = 0; i < _Data->Faces.size(); i++)
    if (!_Data->Faces[i].HasSamples() || (_Data->IsPrepared && !_Data->IsFresh[i])) missing.Append(_Data->Table.Faces()[i]);
  return missing;
}

double ZorSkinFit::GetGap(const ZorEdge* iEdge) const {
  const int edge = _Data->Table.IndexOf(iEdge);
  return edge < 0 ? 0 : _Data->Seams[static_cast<std::size_t>(edge)].Gap;
}

ZorNurbsSurface* ZorSkinFit::CreateSurface(const ZorFace* iFace, const ZorMathPlane& iPlane) const {
  const int face = _Data->Table.IndexOf(iFace);
  return face < 0 ? nullptr : _Data->Faces[static_cast<std::size_t>(face)].CreateSurface(iFace->GetFactory(), iPlane);
}

ZorNurbsCurve* ZorSkinFit::CreateCurve(const ZorEdge* iEdge, const ZorMathPlane& iPlane) const {
  const int edge = _Data->Table.IndexOf(iEdge);
  if (edge < 0) return nullptr;
  const Seam& seam = _Data->Seams[static_cast<std::size_t>(edge)];
  std::vector<ZorMathPoint> points;
  // Laying points into a plane is an affine map, so placing the control points places the whole
  // curve, and the knots serve unchanged.
  for (long i = 0; i < seam.Points.rows(); i++) points.push_back(iPlane.EvalPoint(seam.Points(i, 0), seam.Points(i, 1)));
  return iEdge->GetFactory()->CreateNurbsCurve(seam.Knots.GetVector(), points);
}

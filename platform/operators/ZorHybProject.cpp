#include "operators/ZorHybProject.h"

#include <Geom2dAPI_Interpolate.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <TColStd_HArray1OfReal.hxx>
#include <TColgp_HArray1OfPnt2d.hxx>
#include <algorithm>
#include <cmath>

#include "engine/ZorEngineAccess.h"
#include "operators/ZorCurveToCanonic.h"
#include "operators/ZorPlacement.h"
#include "operators/ZorSpaceImage.h"
#include "topology/ZorTopBuilder.h"

namespace {

constexpr int LeastSamples = 32;
constexpr int DeepestHalving = 20;
constexpr int FewestFitPoints = 9;
constexpr int MostFitPoints = 513;

struct Settings {
  ZorGeoFactory* Factory;
  const ZorBody* Support;
  const ZorMathVector* Direction;  // null: orthogonally
  double MaxDistance;
  double Resolution;
};

// A domain of the result with what it comes from.
struct Projected {
  struct Origin {
    ZorCell *New, *Old, *On;
  };
  ZorDomain* Domain = nullptr;
  double Distance = ZorMathInfinite;
  std::vector<Origin> Origins;
};

// Follows the feet of an edge's points over the support. Each connected run of feet is a trace.
class EdgeTracer {
 public:
  struct Step {
    double Param;
    ZorBodyPlace Place;
  };
  using Trace = std::vector<Step>;

  EdgeTracer(const ZorEdge* iEdge, const Settings& iSettings)
      : _Settings(iSettings), _Feet(ZorFeetOfEdge(iEdge)), _Limits(iEdge->GetLimits()) {}

  std::vector<Trace> Run() {
    const double low = _Limits.GetLow().GetValue(), high = _Limits.GetHigh().GetValue();
    Station before = Look(low);
    for (std::size_t i = 0; i < before.Feet.size(); i++) Start(before, i);
    for (int i = 1; i <= LeastSamples; i++) {
      Station next = Look(i == LeastSamples ? high : low + (high - low) * i / LeastSamples);
      Connect(before, next, 0);
      before = std::move(next);
    }
    return std::move(_Traces);
  }

 private:
  struct Station {
    double Param;
    ZorMathPoint Point;
    std::vector<ZorBodyPlace> Feet;
    std::vector<std::size_t> Traces;  // that of each foot
  };
  static constexpr std::size_t None = static_cast<std::size_t>(-1);

  Station Look(double iParam) const {
    const ZorMathPoint point = _Feet->EvalPoint(iParam);
    return {iParam, point, ZorFindFeetOnBody(_Settings.Support, point, _Settings.Direction, _Settings.MaxDistance), {}};
  }
  void Start(Station& ioStation, std::size_t iFoot) {
    ioStation.Traces.resize(ioStation.Feet.size(), None);
    ioStation.Traces[iFoot] = _Traces.size();
    _Traces.push_back({{ioStation.Param, ioStation.Feet[iFoot]}});
  }

  static std::size_t FindNearest(const ZorBodyPlace& iFoot, const std::vector<ZorBodyPlace>& iOthers, double iBound) {
    std::size_t nearest = None;
    for (std::size_t i = 0; i < iOthers.size(); i++)
      if (const double distance = iOthers[i].Point.DistanceTo(iFoot.Point); distance <= iBound) {
        nearest = i;
        iBound = distance;
      }
    return nearest;
  }

  // Feet belong together when each is the other's nearest. Where one has no partner, or the way goes from cell to cell, the
  // middle is looked at, until the place is known within the resolution.
  void Connect(Station& ioFrom, Station& ioTo, int iDepth) {
    const double way = ioFrom.Point.DistanceTo(ioTo.Point), bound = 10 * way + _Settings.Resolution;
    std::vector<std::size_t> partners(ioFrom.Feet.size(), None);
    std::size_t matched = 0;
    bool staysOnCells = true;
    for (std::size_t i = 0; i < ioFrom.Feet.size(); i++) {
      const std::size_t partner = FindNearest(ioFrom.Feet[i], ioTo.Feet, bound);
      if (partner == None || FindNearest(ioTo.Feet[partner], ioFrom.Feet, bound) != i) continue;
      partners[i] = partner;
      matched++;
      staysOnCells &= ioFrom.Feet[i].Carrier == ioTo.Feet[partner].Carrier;
    }
    const bool isClear = staysOnCells && matched == ioFrom.Feet.size() && matched == ioTo.Feet.size();
    if (!isClear && way > _Settings.Resolution / 10 && iDepth < DeepestHalving) {
      Station middle = Look((ioFrom.Param + ioTo.Param) / 2);
      Connect(ioFrom, middle, iDepth + 1);
      Connect(middle, ioTo, iDepth + 1);
      return;
    }
    ioTo.Traces.assign(ioTo.Feet.size(), None);
    for (std::size_t i = 0; i < partners.size(); i++) {
      if (partners[i] == None) continue;
      ioTo.Traces[partners[i]] = ioFrom.Traces[i];
      _Traces[ioFrom.Traces[i]].push_back({ioTo.Param, ioTo.Feet[partners[i]]});
    }
    for (std::size_t i = 0; i < ioTo.Feet.size(); i++)
      if (ioTo.Traces[i] == None) Start(ioTo, i);
  }

  const Settings& _Settings;
  std::shared_ptr<ZorCurveFeet> _Feet;
  ZorCrvLimits _Limits;
  std::vector<Trace> _Traces;
};

// Makes edges of the traces of a wire, and wires of edges that meet.
class WireProjector {
 public:
  explicit WireProjector(const Settings& iSettings) : _Settings(iSettings) {}

  std::vector<Projected> Run(const ZorDomain* iWire) {
    for (const ZorDomain::Entry& entry : iWire->GetEntries()) {
      auto* edge = static_cast<ZorEdge*>(entry.Cell.Get());
      for (const EdgeTracer::Trace& trace : EdgeTracer(edge, _Settings).Run()) AddTrace(edge, entry.Orientation, trace);
    }
    return MakeDomains();
  }

 private:
  struct Piece {
    ZorEdge* Edge;
    short Orientation;
    ZorEdge* Source;
    ZorCell* Carrier;
    double Distance;
  };

  void AddTrace(ZorEdge* iEdge, short iOrientation, const EdgeTracer::Trace& iTrace) {
    short orientationOnCurve = 1;
    iEdge->GetEdgeCurve(&orientationOnCurve);
    const auto sense = static_cast<short>(iOrientation * orientationOnCurve);
    for (std::size_t first = 0; first < iTrace.size();) {
      std::size_t last = first;
      while (last + 1 < iTrace.size() && iTrace[last + 1].Place.Carrier == iTrace[first].Place.Carrier) last++;
      // The step into the next cell is shorter than the resolution: both sides meet in its first point.
      const std::size_t end = std::min(last + 1, iTrace.size() - 1);
      AddPiece(iEdge, sense,
               {iTrace.begin() + static_cast<std::ptrdiff_t>(first), iTrace.begin() + static_cast<std::ptrdiff_t>(last) + 1},
               iTrace[end].Place);
      first = last + 1;
    }
  }

  void AddPiece(ZorEdge* iSource, short iSense, const EdgeTracer::Trace& iSteps, const ZorBodyPlace& iEnd) {
    double length = 0, distance = ZorMathInfinite;
    for (std::size_t i = 1; i < iSteps.size(); i++) length += iSteps[i].Place.Point.DistanceTo(iSteps[i - 1].Place.Point);
    for (const EdgeTracer::Step& step : iSteps) distance = std::min(distance, step.Place.Distance);
    if (length <= _Settings.Resolution) return;
    ZorCell* carrier = iSteps.front().Place.Carrier;
    auto* face = dynamic_cast<ZorFace*>(carrier);
    const Way way = face ? FitOnFace(iSource, face, iSteps) : FollowEdge(static_cast<ZorEdge*>(carrier), iSteps);
    ZorVertex* start = GetVertex(iSteps.front().Place);
    ZorVertex* end = GetVertex(iEnd);
    ZorEdge* edge =
        ZorTopBuilder(_Settings.Factory).CreateEdge(way.Curve, way.Start <= way.End ? 1 : -1, start, way.Start, end, way.End);
    ZorLinkToSupport(edge, carrier, _Settings.Support, 1,
                     face ? way.Curve->GetPCurve(face->GetSurface()) : carrier->GetGeometry());
    _Pieces.push_back({edge, iSense, iSource, carrier, distance});
  }

  ZorVertex* GetVertex(const ZorBodyPlace& iPlace) {
    for (ZorVertex* vertex : _Vertices)
      if (vertex->GetMathPoint().DistanceTo(iPlace.Point) <= _Settings.Resolution) return vertex;
    return _Vertices.emplace_back(ZorCreateVertexOn(_Settings.Factory, iPlace, _Settings.Support));
  }

  // A stretch of a curve in the sense in which the feet move.
  struct Way {
    ZorEdgeCurve* Curve;
    ZorCrvParam Start, End;
  };

  static Way FollowEdge(ZorEdge* iEdge, const EdgeTracer::Trace& iSteps) {
    Way way{iEdge->GetEdgeCurve(), iSteps.front().Place.CurveParam, iSteps.back().Place.CurveParam};
    if (way.Start == way.End) {  // once round a closed edge
      way.Start = iEdge->GetLimits().GetLow();
      way.End = iEdge->GetLimits().GetHigh();
    }
    return way;
  }

  Way FitOnFace(const ZorEdge* iSource, const ZorFace* iFace, const EdgeTracer::Trace& iSteps) const {
    ZorGeoFactory* factory = _Settings.Factory;
    ZorTemporary<ZorPCurve> fitted(FitPCurve(iSource, iFace, iSteps));
    ZorCurve* curve = nullptr;
    ZorCrvLimits limits;
    ZorCurveToCanonic recognition(factory, fitted.get(), fitted->GetLimits(), nullptr);
    recognition.SetTolerance(_Settings.Resolution / 10);
    recognition.Run();
    recognition.GetResult(curve, limits);
    if (curve) {
      ZorEdgeCurve* edgeCurve = ZorMakeEdgeCurve(factory, curve, limits);
      if (ZorFindOrAddPCurve(edgeCurve, limits, iFace, _Settings.Resolution))
        return {edgeCurve, edgeCurve->CreateParam(limits.GetLow().GetValue()),
                edgeCurve->CreateParam(limits.GetHigh().GetValue())};
    }
    ZorPCurve* pcurve = fitted.release();
    ZorEdgeCurve* edgeCurve = ZorMakeEdgeCurve(factory, pcurve, pcurve->GetLimits());
    return {edgeCurve, edgeCurve->Convert(pcurve->GetLimits().GetLow(), edgeCurve),
            edgeCurve->Convert(pcurve->GetLimits().GetHigh(), edgeCurve)};
  }

  // A curve of the surface through the feet, at the parameters of the source; points are added until it keeps close to the true
  // feet between them.
  ZorPCurve* FitPCurve(const ZorEdge* iSource, const ZorFace* iFace, const EdgeTracer::Trace& iSteps) const {
    const std::shared_ptr<ZorFaceSearch> search = ZorFaceSearch::Of(iFace);
    const std::shared_ptr<ZorCurveFeet> source = ZorFeetOfEdge(iSource);
    ZorSurface* surface = iFace->GetSurface();
    const double scaleU = surface->GetScaleU(), scaleV = surface->GetScaleV();
    const double low = iSteps.front().Param, high = iSteps.back().Param;
    const auto footAt = [&](double iParam) {
      const auto next = std::lower_bound(iSteps.begin(), iSteps.end(), iParam,
                                         [](const EdgeTracer::Step& step, double param) { return step.Param < param; });
      const EdgeTracer::Step& near = next == iSteps.end() ? iSteps.back() : *next;
      if (near.Param == iParam) return near.Place.SurfaceParam;
      return search->FindFootFrom(source->EvalPoint(iParam), near.Place.SurfaceParam, _Settings.Direction);
    };

    Handle(Geom2d_Curve) fitted;
    CallEngine("projected curve", [&] {
      for (int count = FewestFitPoints;; count = 2 * count - 1) {
        const Handle(TColgp_HArray1OfPnt2d) points = new TColgp_HArray1OfPnt2d(1, count);
        const Handle(TColStd_HArray1OfReal) params = new TColStd_HArray1OfReal(1, count);
        for (int i = 1; i <= count; i++) {
          params->SetValue(i, low + (high - low) * (i - 1) / (count - 1));
          const ZorSurParam foot = footAt(params->Value(i));
          points->SetValue(i, gp_Pnt2d(foot.U / scaleU, foot.V / scaleV));
        }
        Geom2dAPI_Interpolate interpolation(points, params, false, 1e-12);
        interpolation.Perform();
        if (!interpolation.IsDone())
          ZorRaise<ZorTopOpIntError>(__FILE__, __LINE__, 19, "TopOpIntAllGeo", "ZorTopologicalOperators");
        fitted = interpolation.Curve();
        double worst = 0;
        for (int i = 1; i < count; i++) {
          const double middle = (params->Value(i) + params->Value(i + 1)) / 2;
          const gp_Pnt2d place = fitted->Value(middle);
          const ZorMathPoint onCurve = surface->EvalPoint({place.X() * scaleU, place.Y() * scaleV});
          worst = std::max(worst, surface->EvalPoint(footAt(middle)).DistanceTo(onCurve));
        }
        if (worst <= _Settings.Resolution / 50 || count >= MostFitPoints) break;
      }
    });
    return _Settings.Factory->CreateEnginePCurve(MakeEngineRef(fitted), surface, {low, high});
  }

  std::vector<Projected> MakeDomains() {
    const auto touches = [](const Piece& iFirst, const Piece& iSecond) {
      const ZorVertex *start = iFirst.Edge->GetStartVertex(), *end = iFirst.Edge->GetEndVertex();
      const ZorVertex *otherStart = iSecond.Edge->GetStartVertex(), *otherEnd = iSecond.Edge->GetEndVertex();
      return start == otherStart || start == otherEnd || end == otherStart || end == otherEnd;
    };
    std::vector<Projected> domains;
    std::vector<bool> isTaken(_Pieces.size(), false);
    for (std::size_t first = 0; first < _Pieces.size(); first++) {
      if (isTaken[first]) continue;
      std::vector<std::size_t> group{first};
      isTaken[first] = true;
      for (std::size_t next = 0; next < group.size(); next++)
        for (std::size_t i = 0; i < _Pieces.size(); i++)
          if (!isTaken[i] && touches(_Pieces[group[next]], _Pieces[i])) {
            isTaken[i] = true;
            group.push_back(i);
          }
      std::sort(group.begin(), group.end());

      Projected& projected = domains.emplace_back();
      projected.Domain = ZorTopBuilder(_Settings.Factory).CreateDomain(1);
      for (const std::size_t i : group) {
        projected.Domain->AddCell(_Pieces[i].Edge, _Pieces[i].Orientation);
        projected.Distance = std::min(projected.Distance, _Pieces[i].Distance);
        projected.Origins.push_back({_Pieces[i].Edge, _Pieces[i].Source, _Pieces[i].Carrier});
      }
      projected.Domain->Complete();
    }
    return domains;
  }

  const Settings& _Settings;
  std::vector<Piece> _Pieces;
  std::vector<ZorVertex*> _Vertices;
};

std::vector<Projected> ProjectVertex(ZorVertex* iVertex, const Settings& iSettings) {
  std::vector<Projected> domains;
  for (const ZorBodyPlace& foot :
       ZorFindFeetOnBody(iSettings.Support, iVertex->GetMathPoint(), iSettings.Direction, iSettings.MaxDistance)) {
    ZorVertex* vertex = ZorCreateVertexOn(iSettings.Factory, foot, iSettings.Support);
    ZorDomain* domain = ZorTopBuilder(iSettings.Factory).CreateDomain(0);
    domain->AddCell(vertex, 1);
    domains.push_back({domain, foot.Distance, {{vertex, iVertex, foot.Cell}}});
  }
  return domains;
}

void KeepNearest(ZorGeoFactory* iFactory, std::vector<Projected>& ioDomains) {
  if (ioDomains.size() < 2) return;
  const auto nearest = std::min_element(ioDomains.begin(), ioDomains.end(), [](const Projected& first, const Projected& second) {
    return first.Distance < second.Distance;
  });
  for (const Projected& other : ioDomains)
    if (&other != &*nearest) iFactory->Remove(other.Domain, 1);
  ioDomains = {*nearest};
}

}  // namespace

ZorHybProject::ZorHybProject(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorBody* iSupport,
                             const ZorMathDirection* iDirection, bool iOnlyNearest)
    : ZorTopOperator(iFactory, iTopData),
      _Body(iBody),
      _Support(iSupport),
      _Direction(iDirection ? std::optional(*iDirection) : std::nullopt),
      _OnlyNearest(iOnlyNearest) {}

int ZorHybProject::RunOperator() {
  ZorTopCheckType::IsBodyOneDimensionValid(_Body, 0, 1, 1);
  ZorTopCheckType::IsBodyOneDimensionValid(_Support, 1, 3, 1);
  const Settings settings{GetFactory(), _Support, _Direction ? &*_Direction : nullptr, _MaxDistance,
                          GetFactory()->GetResolution()};
  std::vector<Projected> all;
  for (int i = 1; i <= _Body->GetNumberOfDomains(); i++) {
    const ZorDomain* domain = _Body->GetDomain(i);
    std::vector<Projected> projected;
    if (domain->GetDimension() == 1) {
      projected = WireProjector(settings).Run(domain);
    } else {
      for (const ZorDomain::Entry& entry : domain->GetEntries())
        for (const Projected& foot : ProjectVertex(static_cast<ZorVertex*>(entry.Cell.Get()), settings))
          projected.push_back(foot);
    }
    if (_OnlyNearest) KeepNearest(GetFactory(), projected);
    all.insert(all.end(), projected.begin(), projected.end());
  }

  _Distances.clear();
  ZorBody* result = all.empty() ? nullptr : GetFactory()->CreateBody();
  for (const Projected& projected : all) {
    result->AddDomain(projected.Domain);
    _Distances.push_back(projected.Distance);
    for (const Projected::Origin& origin : projected.Origins) {
      if (!GetJournal()) break;
      ZorListPtr<ZorGeometry> firsts(origin.Old);
      firsts.Append(origin.On);
      GetJournal()->Report(ZorQelJournal::Modification, firsts, ZorListPtr<ZorGeometry>(origin.New));
    }
  }
  SetResult(result);
  return 0;
}

double ZorHybProject::GetDistance(int iDomain) const {
  return iDomain < 1 || iDomain > static_cast<int>(_Distances.size()) ? ZorMathInfinite
                                                                      : _Distances[static_cast<std::size_t>(iDomain) - 1];
}

ZorHybProject* ZorCreateTopProject(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorBody* iSupport,
                                   const ZorMathDirection* iDirection) {
  return iFactory && iBody && iSupport ? new ZorHybProject(iFactory, iTopData, iBody, iSupport, iDirection, false) : nullptr;
}

ZorHybProject* ZorCreateTopEuclideanProjection(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorBody* iSupport,
                                               const ZorMathDirection* iDirection) {
  return iFactory && iBody && iSupport ? new ZorHybProject(iFactory, iTopData, iBody, iSupport, iDirection, true) : nullptr;
}

/*
 * Holds where a point lies on faces and edges, and works out the places of a weighted mean of two
 * such points. A set comes from a list of places, from the chained records of a tessellation
 * vertex, or from two other sets. For a mean the edges that both points share are tried first; the
 * one edge found also gives the places on the faces beside it. The shared faces are searched only
 * when no edge is left and a tolerance is given. The factories return null rather than a set
 * without faces.
 */
#include "AutoBase/ZorAutoBaseUVWContextSet.h"

#include <algorithm>
#include <cmath>
#include <ranges>

#include "mesh/ZorCldPolygon.h"
#include "persistent/ZorTopOracle.h"
#include "search/ZorFacePosition.h"

namespace {

using UVWContextSet = ZorAutoBaseUVWContextSet;
using UVContexts = std::vector<ZorAutoBaseUVContext>;
using WContexts = std::vector<ZorAutoBaseWContext>;

ZorMathPoint EvalEdgePoint(const ZorEdge* iEdge, const ZorCrvParam& iParam) { return iEdge->GetEdgeCurve()->Eval(iParam).Point; }

// The vertex that ends all the edges, or the one that the places on them are close to. Null when there are several.
ZorVertex* FindCommonVertex(const WContexts& iContexts, double iSquareTolerance) {
  if (iContexts.size() < 2) return nullptr;
  const auto endsAll = [&](const ZorVertex* vertex) {
    return std::ranges::all_of(iContexts, [vertex](const ZorAutoBaseWContext& context) {
      return context.GetEdge()->GetStartVertex() == vertex || context.GetEdge()->GetEndVertex() == vertex;
    });
  };
  ZorVertex *const start = iContexts[0].GetEdge()->GetStartVertex(), *const end = iContexts[0].GetEdge()->GetEndVertex();
  const bool startEndsAll = endsAll(start), endEndsAll = end != start && endsAll(end);
  // Exactly one common end settles it. Two edges between the same two vertices have both ends in
  // common, and edges that meet nowhere have none; then the distance decides. A closed edge has
  // the same vertex at both ends, which counts once.
  if (startEndsAll != endEndsAll) return startEndsAll ? start : end;

  ZorVertex* found = nullptr;
  for (const ZorAutoBaseWContext& context : iContexts) {
    const ZorEdge* const edge = context.GetEdge();
    ZorMathPoint point;
    // A context that evaluates has an edge with a curve, so EvalEdgePoint can use both below.
    if (context.EvalPoint(point) != S_OK) continue;
    const std::pair<ZorVertex*, ZorCrvParam> ends[] = {{edge->GetStartVertex(), edge->GetStartParam()},
                                                       {edge->GetEndVertex(), edge->GetEndParam()}};
    for (const auto& [vertex, param] : ends) {
      // The tolerance is already a square, as is the norm.
      if ((point - EvalEdgePoint(edge, param)).SquareNorm() >= iSquareTolerance) continue;
      if (found && found != vertex) return nullptr;
      found = vertex;
    }
  }
  return found;
}

// Two points with their weights, and what the run knows.
struct Mean {
  // Held by reference, so both sets must outlive the Mean.
  const UVWContextSet &First, &Second;
  double FirstWeight, SecondWeight;
  ZorTopOracle* Oracle;

  // The weights are not normalised here: 0.25 and 0.75 turn 2 and 6 into 5, but weights that do
  // not add up to 1 give no mean.
  double Of(double iFirst, double iSecond) const { return FirstWeight * iFirst + SecondWeight * iSecond; }

  // Calls iCall(context of the first, context of the second) for all pairs on one face, the last ones first.
  template <class Call>
  void ForEachFacePair(const Call& iCall) const {
    for (const ZorAutoBaseUVContext& first : First.GetUVContexts() | std::views::reverse)
      for (const ZorAutoBaseUVContext& second : Second.GetUVContexts() | std::views::reverse)
        if (first.GetFace() == second.GetFace()) iCall(first, second);
  }
};

// The means on the edges that both points lie on. False when something is missing.
bool FindMeansOnEdges(const Mean& iMean, WContexts& oContexts) {
  // True with nothing added means that the points share no edge; false means that a shared edge is
  // null or has no curve, and the caller then gives up instead of trying the faces.
  const double tolerance = iMean.Oracle->Tolerance().Parameter();
  for (const ZorAutoBaseWContext& first : iMean.First.GetWContexts() | std::views::reverse)
    for (const ZorAutoBaseWContext& second : iMean.Second.GetWContexts() | std::views::reverse) {
      ZorEdge* const edge = first.GetEdge();
      if (edge != second.GetEdge()) continue;
      if (!edge || !edge->GetEdgeCurve()) {
        ZorQelnull();
        return false;
      }
      const double w = iMean.Of(first.GetW(), second.GetW());
      // The same edge may come up in several pairs. A parameter closer than the tolerance to one
      // already found on that edge is the same place and would make the result look ambiguous.
      if (std::ranges::none_of(oContexts, [&](const ZorAutoBaseWContext& known) {
            return known.GetEdge() == edge && std::abs(known.GetW() - w) < tolerance;
          }))
        oContexts.emplace_back(w, edge);
    }
  return true;
}

// Where several edges join the same vertices, as round half a disc, the mean lies on the nearest one, or on none.
void KeepNearest(const Mean& iMean, double iTolerance, WContexts& ioContexts) {
  ZorMathPoint first, second;
  // The first place on a face stands for the whole point, so neither set may be without one.
  iMean.First.GetUVContexts()[0].EvalPoint(first);
  iMean.Second.GetUVContexts()[0].EvalPoint(second);
  const ZorMathPoint mean(iMean.Of(first.X, second.X), iMean.Of(first.Y, second.Y), iMean.Of(first.Z, second.Z));
  const auto measure = [&](const ZorAutoBaseWContext& place) {
    ZorMathPoint point;
    // A place that cannot be evaluated counts as infinitely far, so one that can wins over it.
    return place.EvalPoint(point) == S_OK ? mean.DistanceTo(point) : ZorMathInfinite;
  };
  // Taken as a copy, because the clear below destroys the element. With the two corners of a half
  // disc of radius 10 and weights of 0.5, the mean is the centre: the middle of the straight edge
  // measures 0, that of the arc 10, and the straight edge stays.
  const ZorAutoBaseWContext nearest = *std::ranges::min_element(ioContexts, {}, measure);
  ioContexts.clear();
  if (measure(nearest) <= iTolerance) ioContexts.push_back(nearest);
}

// The place on the edge seen from the faces round it on which both points lie. None when a curve is missing.
UVContexts FindPlacesBesideEdge(const Mean& iMean, const ZorAutoBaseWContext& iContext) {
  const ZorEdge* const edge = iContext.GetEdge();
  const ZorEdgeCurve* const edgeCurve = edge->GetEdgeCurve();
  UVContexts places;
  bool isComplete = true;
  iMean.ForEachFacePair([&](const ZorAutoBaseUVContext& first, const ZorAutoBaseUVContext&) {
    ZorFace* const face = first.GetFace();
    // A face on which both points lie need not border this edge; side 0 means that it does not,
    // and it gives no place.
    if (edge->GetSide(face) == 0) return;
    const ZorPCurve* const curve = edge->GetPCurve(face);
    if (!curve) {
      ZorQelnull();
      isComplete = false;
      // Leaves only this pair; the walk goes on, and isComplete makes the result empty at the end.
      return;
    }
    // The mean is a parameter of the edge curve. It has to be converted to the curve on this face
    // before that can give surface parameters.
    const ZorSurParam param = curve->EvalSurParam(edgeCurve->Convert(edgeCurve->CreateParam(iContext.GetW()), curve));
    places.emplace_back(param.U, param.V, face, first.GetOrientation());
  });
  // The pairs came last first; this brings the places back into the order of the first point's
  // contexts.
  std::ranges::reverse(places);
  if (!isComplete) places.clear();
  return places;
}

// At a pole all parameters along a vanishing derivative are one point: takes the one that the other point has.
ZorSurParam TurnAtPole(const ZorSurface& iSurface, const ZorSurParam& iParam, const ZorSurParam& iOther, double iTolerance) {
  ZorSurEvalLocal local;
  // Only the first derivatives are asked for, so local.Point is not to be used here.
  iSurface.Eval(iParam, ZorSurEvalCommand::First, local);
  ZorSurParam turned = iParam;
  if (local.U.SquareNorm() < iTolerance)
    turned.U = iOther.U;
  else if (local.V.SquareNorm() < iTolerance)
    turned.V = iOther.V;
  else
    return iParam;
  // A small derivative alone is no proof of a pole. The parameter is replaced only if the point
  // stays where it was.
  return (iSurface.EvalPoint(turned) - iSurface.EvalPoint(iParam)).SquareNorm() < iTolerance ? turned : iParam;
}

// The mean of the parameters; those of both points are of the turn in which the face lies.
ZorSurParam FindMeanParam(const Mean& iMean, const ZorAutoBaseUVContext& iFirst, const ZorAutoBaseUVContext& iSecond) {
  const double tolerance = iMean.Oracle->Tolerance().Parameter();
  const ZorSurface& surface = *iFirst.GetGeometry();
  // On a closed surface with a turn of 360, parameters 350 and 10 would have their mean at 180, on
  // the far side. For a face from 300 to 400, the 10 becomes 370 and the mean 360.
  const ZorSurParam first = ZorTurnIntoFace(iFirst.GetFace(), iFirst.GetParam());
  const ZorSurParam second = ZorTurnIntoFace(iFirst.GetFace(), iSecond.GetParam());
  // The second is compared with the first as already turned, so the order matters. If the first is
  // at a pole with U 0 and the second at U 80, the first takes 80 and the mean stays on that
  // meridian instead of going to 40.
  const ZorSurParam from = TurnAtPole(surface, first, second, tolerance), to = TurnAtPole(surface, second, from, tolerance);
  return {iMean.Of(from.U, to.U), iMean.Of(from.V, to.V)};
}

// The foot of the mean of the points, from the mean of their parameters on; that itself where the way leads too far off.
ZorSurParam FindFootOfMean(const Mean& iMean, const ZorAutoBaseUVContext& iFirst, const ZorAutoBaseUVContext& iSecond,
                           double iTolerance) {
  const ZorSurParam mean = FindMeanParam(iMean, iFirst, iSecond);
  const ZorSurface& surface = *iFirst.GetGeometry();
  ZorMathPoint first, second;
  // On a plane the mean of the parameters already is the foot. Without both points there is
  // nothing to project.
  if (surface.IsATypeOf(ZorType::Plane) || iFirst.EvalPoint(first) != S_OK || iSecond.EvalPoint(second) != S_OK) return mean;
  const ZorMathPoint point(iMean.Of(first.X, second.X), iMean.Of(first.Y, second.Y), iMean.Of(first.Z, second.Z));
  constexpr int mostSteps = 5;
  ZorSurParam foot = mean;
  // Each step projects the miss onto the tangent plane at the present foot and moves the
  // parameters by the result. Five evaluations without settling give the plain mean.
  for (int step = 0; step < mostSteps; step++) {
    ZorSurEvalLocal local;
    surface.Eval(foot, ZorSurEvalCommand::Point + ZorSurEvalCommand::First, local);
    const ZorMathVector miss = point - local.Point;
    const double uu = local.U.SquareNorm(), uv = local.U * local.V, vv = local.V.SquareNorm(), determinant = uu * vv - uv * uv;
    // The determinant over uu * vv is the squared sine of the angle between the derivatives. This
    // stops the division where they are almost parallel, and also where one is zero, since the
    // comparison includes equality.
    if (determinant <= 1e-12 * uu * vv) return mean;
    // Solves uu * u + uv * v = U * miss and uv * u + vv * v = V * miss, which also holds for
    // derivatives that are not perpendicular.
    const double u = (vv * (local.U * miss) - uv * (local.V * miss)) / determinant;
    const double v = (uu * (local.V * miss) - uv * (local.U * miss)) / determinant;
    // Settled when the step in space is shorter than a hundredth of the tolerance: 0.001 for a
    // tolerance of 0.1. The foot then counts only if it is within the tolerance of the mean point
    // and inside the limits of the face.
    if ((u * local.U + v * local.V).SquareNorm() < 1e-4 * iTolerance * iTolerance)
      return miss.SquareNorm() <= iTolerance * iTolerance && iFirst.GetFace()->GetLimits()->IsContaining(foot) ? foot : mean;
    foot = {foot.U + u, foot.V + v};
  }
  return mean;
}

}  // namespace

ZorAutoBaseUVContext::ZorAutoBaseUVContext(double iU, double iV, ZorFace* iFace, int iOrientation)
    : _Param{iU, iV}, _Face(iFace), _Orientation(iOrientation) {}

ZorAutoBaseUVContext::ZorAutoBaseUVContext(double iU, double iV, ZorFace* iFace, int iOrientation, const ZorMathVector& iNormal)
    : ZorAutoBaseUVContext(iU, iV, iFace, iOrientation) {
  short onSurface = 1;
  iFace->GetSurface(&onSurface);
  // The two signs take the given normal from the surface to the face and on to the shell; if both
  // are -1 it stays as it is. GetNormal then finds _Normal set and does not ask the face.
  _Normal = static_cast<double>(iOrientation * onSurface) * iNormal;
}

std::optional<ZorAutoBaseUVContext> ZorAutoBaseUVContext::NewFromTessVertex(const ZorTessCldTessVertexInfo* iInfo,
                                                                            const ZorDomain* iShell) {
  ZorFace* const face = iInfo ? iInfo->GetFace() : nullptr;
  const short orientation = face && iShell ? iShell->GetOrientation(face) : short{0};
  // Orientation 0 stands for a missing record, face or shell as well as for a face that the shell
  // does not have.
  if (orientation == 0) return std::nullopt;
  const ZorSurParam& param = iInfo->GetSurParam();
  return ZorAutoBaseUVContext(param.U, param.V, face, orientation < 0 ? -1 : 1, *iInfo->GetNormal());
}

ZorSurface* ZorAutoBaseUVContext::GetGeometry() const { return _Face ? _Face->GetSurface() : nullptr; }

HRESULT ZorAutoBaseUVContext::EvalPoint(ZorMathPoint& oPoint) const {
  const ZorSurface* const surface = GetGeometry();
  if (!surface) return E_FAIL;
  oPoint = surface->EvalPoint(_Param);
  return S_OK;
}

HRESULT ZorAutoBaseUVContext::GetNormal(ZorMathVector& oNormal) const {
  // Computed at the first call and kept, though the method is const. A failure is not kept, so a
  // later call tries again.
  if (!_Normal) {
    ZorMathDirection normal;
    if (!GetGeometry() || !_Face->GetNormal(_Param, normal)) return E_FAIL;
    _Normal = static_cast<double>(_Orientation) * normal;
  }
  oNormal = *_Normal;
  return S_OK;
}

HRESULT ZorAutoBaseUVContext::EvalSurfaceData(ZorSurParam& oParam, ZorSurface*& oSurface, ZorSurLimits& oLimits,
                                              int& oOrientation) const {
  short onSurface = 1;
  oSurface = _Face ? _Face->GetSurface(&onSurface) : nullptr;
  if (!oSurface) return E_FAIL;
  // _Orientation relates to the face; the caller gets the surface, so the sign between face and
  // surface has to come in.
  oOrientation = _Orientation * onSurface;
  oParam = _Param;
  oLimits = *_Face->GetLimits();
  return S_OK;
}

HRESULT ZorAutoBaseWContext::GetCurveParam(ZorCrvParam& oParam) const {
  const ZorEdgeCurve* const curve = _Edge ? _Edge->GetEdgeCurve() : nullptr;
  if (!curve) return E_FAIL;
  oParam = curve->CreateParam(_W);
  return S_OK;
}

HRESULT ZorAutoBaseWContext::EvalPoint(ZorMathPoint& oPoint) const {
  ZorCrvParam param;
  if (GetCurveParam(param) != S_OK) return E_FAIL;
  oPoint = EvalEdgePoint(_Edge, param);
  return S_OK;
}

std::unique_ptr<UVWContextSet> ZorAutoBaseUVWContextSet::NewFromUVContexts(std::vector<ZorAutoBaseUVContext> iContexts) {
  return iContexts.empty() ? nullptr : std::unique_ptr<UVWContextSet>(new UVWContextSet(std::move(iContexts)));
}

std::unique_ptr<UVWContextSet> ZorAutoBaseUVWContextSet::NewFromTessVertex(ZorTopOracle* iOracle,
                                                                           const ZorTessCldTessVertexInfo* iFirst,
                                                                           const ZorDomain* iShell) {
  UVContexts places;
  WContexts onEdges;
  for (const ZorTessCldTessVertexInfo* info = iFirst; info; info = info->Next()) {
    ZorFace* const face = info->GetFace();
    ZorEdge* const edge = info->GetEdge();
    // The first record of each face and each edge wins. A face outside the shell adds no place,
    // but the edge of its record is still taken.
    if (face && std::ranges::find(places, face, &ZorAutoBaseUVContext::GetFace) == places.end())
      if (auto place = ZorAutoBaseUVContext::NewFromTessVertex(info, iShell)) places.push_back(*std::move(place));
    if (edge && std::ranges::find(onEdges, edge, &ZorAutoBaseWContext::GetEdge) == onEdges.end())
      onEdges.emplace_back(info->GetCrvParam().GetValue(), edge);
  }
  // A point known only on edges makes no set.
  if (places.empty()) return nullptr;
  ZorVertex* const vertex = FindCommonVertex(onEdges, iOracle->Tolerance().SquareLength());
  return std::unique_ptr<UVWContextSet>(new UVWContextSet(std::move(places), std::move(onEdges), vertex));
}

std::unique_ptr<UVWContextSet> ZorAutoBaseUVWContextSet::NewEdgeBarycenter(const UVWContextSet& iFirst, double iFirstWeight,
                                                                           const UVWContextSet& iSecond, double iSecondWeight,
                                                                           ZorTopOracle* iOracle, const double* iTolerance,
                                                                           const ZorFace* iFace) {
  const double smallest = iOracle->Tolerance().Parameter();
  if (iFirstWeight < smallest || iSecondWeight < smallest) {
    // A weight below the tolerance, negative ones included, leaves the other point as it is,
    // copied with its edges. If both are too small, the second is taken.
    const UVWContextSet& only = iFirstWeight < smallest ? iSecond : iFirst;
    return only._UVContexts.empty() ? nullptr : std::make_unique<UVWContextSet>(only);
  }

  const Mean mean{iFirst, iSecond, iFirstWeight, iSecondWeight, iOracle};
  WContexts onEdges;
  // A given face asks for the place on that face alone, so the edges are passed over.
  if (!iFace && !FindMeansOnEdges(mean, onEdges)) return nullptr;
  // Without a tolerance the nearest is kept however far it is.
  if (onEdges.size() > 1) KeepNearest(mean, iTolerance ? *iTolerance : ZorMathInfinite, onEdges);
  if (onEdges.size() == 1) {
    UVContexts places = FindPlacesBesideEdge(mean, onEdges[0]);
    // Once an edge is found there is no way back to the faces: a missing curve beside it ends in
    // null.
    return places.empty() ? nullptr : std::unique_ptr<UVWContextSet>(new UVWContextSet(std::move(places), std::move(onEdges)));
  }

  UVContexts places;
  if (!iTolerance) return nullptr;
  // A point on an edge makes the parameter mean less reliable as a place near the mean point, so
  // the foot of that point is sought; two points inside faces use the parameters alone.
  const bool isByPoint = !iFirst._WContexts.empty() || !iSecond._WContexts.empty();
  mean.ForEachFacePair([&](const ZorAutoBaseUVContext& first, const ZorAutoBaseUVContext& second) {
    if ((iFace && first.GetFace() != iFace) || !first.GetGeometry()) return;
    const ZorSurParam param = isByPoint ? FindFootOfMean(mean, first, second, *iTolerance) : FindMeanParam(mean, first, second);
    places.emplace_back(param.U, param.V, first.GetFace(), first.GetOrientation());
  });
  // Null when the points share no usable face. A set made this way has no edges.
  return NewFromUVContexts(std::move(places));
}

void ZorAutoBaseUVWContextSet::GetFaces(ZorListPtrZorFace& oFaces) const {
  oFaces.Empty();
  for (const ZorAutoBaseUVContext& context : _UVContexts) oFaces.Append(context.GetFace());
}

void ZorAutoBaseUVWContextSet::GetEdges(ZorListPtrZorEdge& oEdges) const {
  oEdges.Empty();
  for (const ZorAutoBaseWContext& context : _WContexts) oEdges.Append(context.GetEdge());
}

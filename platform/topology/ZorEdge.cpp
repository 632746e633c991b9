#include <algorithm>
#include <cmath>

#include "geometry/ZorLocalAnalysis2D.h"
#include "geometry/ZorMassProperties1D.h"
#include "topology/ZorBody.h"
#include "topology/ZorCellWalk.h"
#include "topology/ZorLoopCurves.h"

ZorImplementClass(ZorEdge, 1, ZorCell, "QelGeom");

ZorEdge::ZorEdge(ZorGeoFactory* iFactory, ZorEdgeCurve* iEdgeCurve, short iOrientation, ZorVertex* iStart,
                 const ZorCrvParam& iStartParam, ZorVertex* iEnd, const ZorCrvParam& iEndParam)
    : ZorCell(iFactory),
      _EdgeCurve(iEdgeCurve),
      _Start(iStart),
      _End(iEnd),
      _StartParam(iStartParam),
      _EndParam(iEndParam),
      _Orientation(iOrientation) {
  ++_EdgeCurve->_NumberOfEdges;
  for (ZorVertex* vertex : {iStart, iEnd})
    if (vertex) vertex->_Edges.Add(this);
}
ZorEdge::~ZorEdge() {
  --_EdgeCurve->_NumberOfEdges;
  for (ZorVertex* vertex : {_Start.Get(), _End.Get()})
    if (vertex) vertex->_Edges.Remove(this);
}

ZorEdgeCurve* ZorEdge::GetEdgeCurve(short* oOrientation) const {
  if (oOrientation) *oOrientation = _Orientation;
  return _EdgeCurve;
}
ZorCrvLimits ZorEdge::GetLimits() const { return ZorCrvLimits(_StartParam, _EndParam, 1); }

const ZorEdge::EndPoints& ZorEdge::GetEndPoints() const {
  return _EndPoints.Get([&] {
    const auto create = [&](const ZorCrvParam& param) {
      const ZorUse<ZorPointOnEdgeCurve> point(
          static_cast<ZorPointOnEdgeCurve*>(GetFactory()->CreatePoint(_EdgeCurve.Get(), param)));
      GetFactory()->Remove(point, 0);  // it goes with the edge
      return point;
    };
    return std::make_unique<const EndPoints>(create(_StartParam), create(_EndParam));
  });
}
ZorPointOnEdgeCurve* ZorEdge::GetStartPoint() const { return GetEndPoints().Start; }
ZorPointOnEdgeCurve* ZorEdge::GetEndPoint() const { return GetEndPoints().End; }

ZorCrvParam ZorEdge::GetParam(const ZorVertex* iVertex) const {
  if (iVertex == _End.Get()) return _EndParam;
  if (iVertex == _Start.Get() || !iVertex) return _StartParam;
  // A vertex that lies on the edge.
  if (const auto* const point = dynamic_cast<const ZorPointOnCurve*>(iVertex->GetPoint()->GetPointOn(_EdgeCurve)))
    return _EdgeCurve->Convert(point->GetParam(), _EdgeCurve);
  ZorCrvParam param = _StartParam;
  _EdgeCurve->GetParam(iVertex->GetMathPoint(), param);
  return param;
}

ZorMathVector ZorEdge::GetTangent(const ZorCrvParam& iParam) const {
  ZorMathVector along = _EdgeCurve->Eval(iParam, ZorCrvEvalCommand::EvalFirstDerivative).First;
  const ZorCrvLimits limits = GetLimits();
  const double low = limits.GetLow().GetValue(), extent = limits.GetHigh().GetValue() - low;
  if (along.Norm() * extent < 1e-3 * GetFactory()->GetResolution()) {
    // A curve that starts or ends with speed zero leaves or comes along its second derivative.
    along = _EdgeCurve->Eval(iParam, ZorCrvEvalCommand::EvalSecondDerivative).Second;
    if (iParam.GetValue() - low > extent / 2) along = -along;
  }
  return ZorMathVector(ZorMathDirection(along * static_cast<double>(_Orientation)));
}
double ZorEdge::GetLength() const {
  return std::abs(ZorMassProperties1D(nullptr, _EdgeCurve).GetLengthFromParams(_StartParam, _EndParam));
}

short ZorEdge::GetSide(const ZorFace* iFace) const {
  short side = 0;
  const auto look = [&](const ZorDomain* loop) {
    if (const short here = loop->GetOrientation(this)) side = side == 0 || side == here ? here : short{2};
  };
  // A face may have thousands of loops; few of them hold one edge.
  if (iFace->OwnDomains().size() <= GetHolders().size())
    for (const ZorUse<ZorDomain>& loop : iFace->OwnDomains()) look(loop);
  else
    for (const ZorDomain* holder : GetHolders())
      if (holder->GetOwner() == iFace) look(holder);
  return side;
}

// Where the surface meets itself along the edge, as under the halves of a cylinder, the edge curve has two curves on it: first
// the one whose left side is used, seen with the surface's normal.
ZorPCurve* ZorEdge::GetPCurve(const ZorFace* iFace, short iSide) const {
  short onSurface = 1;
  const ZorSurface* const surface = iFace->GetSurface(&onSurface);
  ZorPCurve* const left = _EdgeCurve->GetPCurve(surface, 1);
  ZorPCurve* const right = _EdgeCurve->GetPCurve(surface, -1);
  if (left == right) return left;
  const int side = iSide ? iSide : GetSide(iFace);
  return side * _Orientation * onSurface == -1 ? right : left;
}

void ZorEdge::SetEdgeCurve(ZorEdgeCurve* iEdgeCurve, short iOrientation) {
  const ZorCrvLimits limits = iEdgeCurve->GetLimits();
  const ZorMathInterval part{limits.GetLow().GetValue(), limits.GetHigh().GetValue()};
  const double tolerance = std::max(iEdgeCurve->GetTolerance(), GetFactory()->GetResolution());
  const auto place = [&](const ZorVertex* vertex, const ZorCrvParam& old, bool isLow) {
    const double end = isLow ? part.Low : part.High;
    if (!vertex) return iEdgeCurve->CreateParam(end);
    const auto isThere = [&](double value) {
      return iEdgeCurve->EvalPoint(value).DistanceTo(vertex->GetMathPoint()) <= tolerance;
    };
    // A curve that keeps the parametrisation keeps the parameters, to the last bit.
    if (old.GetValue() >= part.Low && old.GetValue() <= part.High && isThere(old.GetValue()))
      return iEdgeCurve->CreateParam(old.GetValue());
    if (isThere(end)) return iEdgeCurve->CreateParam(end);
    ZorCrvParam found;
    if (iEdgeCurve->GetParam(vertex->GetMathPoint(), found)) return found;
    return iEdgeCurve->CreateParam(iEdgeCurve->FindFootNear(vertex->GetMathPoint(), end, part));
  };
  _StartParam = place(_Start, _StartParam, iOrientation == 1);
  _EndParam = place(_End, _EndParam, iOrientation != 1);
  --_EdgeCurve->_NumberOfEdges;
  _EdgeCurve = iEdgeCurve;
  ++_EdgeCurve->_NumberOfEdges;
  _Orientation = iOrientation;
  _EndPoints.Forget();
  Touch();
}

void ZorEdge::SetPCurve(const ZorFace* iFace, short iSide, ZorPCurve* iPCurve) {
  const ZorCrvLimits own = GetLimits(), limits = iPCurve->GetLimits();
  const ZorMathPoint ends[] = {_EdgeCurve->Eval(own.GetLow()).Point, _EdgeCurve->Eval(own.GetHigh()).Point};
  const ZorMathPoint others[] = {iPCurve->Eval(limits.GetLow()).Point, iPCurve->Eval(limits.GetHigh()).Point};
  const bool runsAlong = ends[0].DistanceTo(others[0]) + ends[1].DistanceTo(others[1]) <=
                         ends[0].DistanceTo(others[1]) + ends[1].DistanceTo(others[0]);
  const ZorEdgeCurveMember member{iPCurve, limits, runsAlong ? short{1} : short{-1}};

  short onSurface = 1;
  const ZorSurface* const surface = iFace->GetSurface(&onSurface);
  const ZorUse<ZorPCurve> old(GetPCurve(iFace, iSide));
  // A neighbour on the same surface keeps the curve that both had. Then there are two, that of the left side first.
  const bool isShared = old && _EdgeCurve->GetPCurve(surface, 1) == _EdgeCurve->GetPCurve(surface, -1) &&
                        std::ranges::any_of(GetHolders(), [&](const ZorDomain* loop) {
                          const auto* const face = dynamic_cast<const ZorFace*>(loop->GetOwner());
                          return face && face != iFace && face->GetSurface() == surface;
                        });
  if (isShared)
    ZorAddSideCurve(_EdgeCurve, member, old, (iSide ? iSide : GetSide(iFace)) * _Orientation * onSurface == -1);
  else
    _EdgeCurve->ReplaceMember(old, member);
  Touch();
}

void ZorEdge::SetEnds(ZorVertex* iStart, const ZorCrvParam& iStartParam, ZorVertex* iEnd, const ZorCrvParam& iEndParam) {
  // The new ones first: an end that stays must not die between.
  const ZorUse<ZorVertex> start(iStart), end(iEnd);
  for (ZorVertex* vertex : {_Start.Get(), _End.Get()})
    if (vertex) vertex->_Edges.Remove(this);
  for (ZorVertex* vertex : {iStart, iEnd})
    if (vertex) vertex->_Edges.Add(this);
  _Start = start;
  _End = end;
  _StartParam = iStartParam;
  _EndParam = iEndParam;
  _EndPoints.Forget();
  Touch();
}

namespace {

// One of two faces at an edge.
struct EdgeSide {
  const ZorFace* Face;
  const ZorPCurve* Curve;
  double Side;      // the face lies left of the edge, 1, or right, -1
  double InMatter;  // 1 when the face's own normal points into the matter

  bool HasNormal(const ZorEdgeCurve& iCurve, const ZorCrvParam& iParam, ZorMathDirection& oNormal) const {
    return Face->GetNormal(Curve->EvalSurParam(iCurve.Convert(iParam, Curve)), oNormal) != 0;
  }
  // Its curvature in that direction, positive where it bends into the matter.
  double GetBend(const ZorEdgeCurve& iCurve, const ZorCrvParam& iParam, const ZorMathVector& iDirection) const {
    short onSurface = 1;
    const ZorSurface* const surface = Face->GetSurface(&onSurface);
    const ZorLocalAnalysis2D place(surface, Curve->EvalSurParam(iCurve.Convert(iParam, Curve)));
    ZorMathVector2D along;
    return place.ProjectVector(iDirection, along) ? place.GetCurvatureAlongDirection(along) * onSurface * InMatter : 0;
  }
};

}  // namespace

int ZorEdge::GetSharpness(ZorTopData*, const ZorFace* iFirst, const ZorFace* iSecond, ZorTopSharpness& oSharpness,
                          const ZorCrvParam* iParam, const ZorShell* iShell, double iAngle) const {
  if (!iFirst || !iSecond) return 0;
  short sides[] = {GetSide(iFirst), GetSide(iSecond)};
  if (sides[0] == 0 || sides[1] == 0) return 0;
  // A face on both sides of the edge shows one of them each time.
  if (sides[0] == 2) sides[0] = sides[1] == 1 ? -1 : 1;
  if (sides[1] == 2) sides[1] = static_cast<short>(-sides[0]);

  const ZorDomain* const shell = iShell ? iShell : ZorFindCommonHolder(iFirst, iSecond);
  short senses[] = {shell ? shell->GetOrientation(iFirst) : short{0}, shell ? shell->GetOrientation(iSecond) : short{0}};
  if (std::abs(senses[0]) != 1) senses[0] = 1;
  // Matter on one side of both faces makes them run against each other along the edge.
  if (std::abs(senses[1]) != 1) senses[1] = static_cast<short>(-senses[0] * sides[0] * sides[1]);

  const EdgeSide faces[] = {
      {iFirst, GetPCurve(iFirst, sides[0]), static_cast<double>(sides[0]), static_cast<double>(senses[0])},
      {iSecond, GetPCurve(iSecond, sides[1]), static_cast<double>(sides[1]), static_cast<double>(senses[1])}};
  if (!faces[0].Curve || !faces[1].Curve) return 0;

  // The middle tells most edges at once; a smooth one has to be so everywhere.
  constexpr double ratios[] = {0.5, 0, 1, 0.25, 0.75, 0.125, 0.375, 0.625, 0.875};
  const auto isPlane = [](const ZorFace* face) { return face->GetSurface()->GetTypeCode() == ZorType::Plane; };
  const std::size_t samples = iParam || (isPlane(iFirst) && isPlane(iSecond)) ? 1 : std::size(ratios);
  double widest = -1, lean = 0;
  for (std::size_t sample = 0; sample < samples && widest <= iAngle; sample++) {
    ZorCrvParam param = iParam ? *iParam : ZorCrvParam();
    if (!iParam) param.SetParam(ratios[sample], GetLimits());
    ZorMathDirection normals[2];
    if (!faces[0].HasNormal(*_EdgeCurve, param, normals[0]) || !faces[1].HasNormal(*_EdgeCurve, param, normals[1])) continue;
    const ZorMathVector tangent = GetTangent(param);
    ZorMathVector oriented[2], inwards[2];  // into the matter; into the face, square to the edge
    for (const int face : {0, 1}) {
      oriented[face] = normals[face] * faces[face].InMatter;
      inwards[face] = (normals[face] ^ tangent) * faces[face].Side;
    }
    const double angle = oriented[0].GetAngleTo(oriented[1]);
    if (angle <= widest) continue;
    widest = angle;
    lean = oriented[0] * inwards[1] + oriented[1] * inwards[0];
    // Faces that fold back on each other leave the edge side by side. Their bends tell whether the matter is a blade between them
    // or lies round a slit: seen from so far that the edge's own errors don't count.
    constexpr double foldedBack = ZorPI * 179 / 180, near = 0.1;
    if (angle > foldedBack)
      for (const int face : {0, 1}) lean -= near * faces[face].GetBend(*_EdgeCurve, param, inwards[face]);
  }
  if (widest < 0) return 0;
  constexpr double noise = 1e-9;
  const bool isSharp = widest > iAngle;
  oSharpness.Kind = isSharp ? 1 : 2;
  oSharpness.Convexity = !isSharp && std::abs(lean) < noise ? short{0} : lean > 0 ? short{1} : short{-1};
  return 1;
}

int ZorEdge::IsInfinite() const {
  return std::ranges::any_of(std::initializer_list<const ZorVertex*>{_Start, _End},
                             [](const ZorVertex* vertex) { return !vertex || vertex->IsInfinite(); });
}
ZorMathBox ZorEdge::ComputeBoundingBox() const {
  const ZorCrvLimits limits = GetLimits();
  ZorMathBox box = _EdgeCurve->ComputeBox({limits.GetLow().GetValue(), limits.GetHigh().GetValue()});
  for (const ZorVertex* vertex : {_Start.Get(), _End.Get()})
    if (vertex) box.AddInside(vertex->GetBoundingBox());
  return box;
}

#include <algorithm>
#include <cmath>

#include "geometry/ZorMassProperties1D.h"
#include "topology/ZorBody.h"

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
  for (ZorVertex* vertex : {iStart, iEnd})
    if (vertex) vertex->_Edges.Add(this);
}
ZorEdge::~ZorEdge() {
  for (ZorVertex* vertex : {_Start.Get(), _End.Get()})
    if (vertex) vertex->_Edges.Remove(this);
}

ZorEdgeCurve* ZorEdge::GetEdgeCurve(short* oOrientation) const {
  if (oOrientation) *oOrientation = _Orientation;
  return _EdgeCurve;
}
ZorCrvLimits ZorEdge::GetLimits() const { return ZorCrvLimits(_StartParam, _EndParam, 1); }

static ZorPointOnEdgeCurve* CreateEnd(ZorEdgeCurve* iCurve, const ZorCrvParam& iParam) {
  return static_cast<ZorPointOnEdgeCurve*>(iCurve->GetFactory()->CreatePoint(iCurve, iParam));
}
ZorPointOnEdgeCurve* ZorEdge::GetStartPoint() const {
  if (!_StartPoint) _StartPoint = CreateEnd(_EdgeCurve, _StartParam);
  return _StartPoint;
}
ZorPointOnEdgeCurve* ZorEdge::GetEndPoint() const {
  if (!_EndPoint) _EndPoint = CreateEnd(_EdgeCurve, _EndParam);
  return _EndPoint;
}

ZorCrvParam ZorEdge::GetParam(const ZorVertex* iVertex) const { return iVertex == _End.Get() ? _EndParam : _StartParam; }
ZorMathVector ZorEdge::GetTangent(const ZorCrvParam& iParam) const {
  const ZorMathVector first = _EdgeCurve->Eval(iParam, ZorCrvEvalCommand::EvalFirstDerivative).First;
  return ZorMathVector(ZorMathDirection(first * static_cast<double>(_Orientation)));
}
double ZorEdge::GetLength() const {
  return std::abs(ZorMassProperties1D(nullptr, _EdgeCurve).GetLengthFromParams(_StartParam, _EndParam));
}

short ZorEdge::GetSide(const ZorFace* iFace) const {
  short side = 0;
  for (const ZorDomain* loop : iFace->GetOwnDomains())
    if (const short here = loop->GetOrientation(this)) side = side == 0 || side == here ? here : short{2};
  return side;
}
ZorPCurve* ZorEdge::GetPCurve(const ZorFace* iFace, short iSide) const {
  ZorPCurve* const left = _EdgeCurve->GetPCurve(iFace->GetSurface(), 1);
  ZorPCurve* const right = _EdgeCurve->GetPCurve(iFace->GetSurface(), -1);
  if (left == right) return left;
  // The surface meets itself along the edge: the halves of a cylinder have one curve each there.
  const short side = iSide ? iSide : GetSide(iFace);
  return side * _Orientation == -1 ? right : left;
}

void ZorEdge::SetEdgeCurve(ZorEdgeCurve* iEdgeCurve, short iOrientation) {
  const ZorCrvLimits limits = iEdgeCurve->GetLimits();
  const ZorMathInterval part{limits.GetLow().GetValue(), limits.GetHigh().GetValue()};
  const bool isForward = iOrientation == 1;
  const auto place = [&](const ZorVertex* vertex, bool isLow) {
    if (!vertex) return isLow ? limits.GetLow() : limits.GetHigh();
    return iEdgeCurve->CreateParam(iEdgeCurve->FindFootNear(vertex->GetMathPoint(), isLow ? part.Low : part.High, part));
  };
  _StartParam = place(_Start, isForward);
  _EndParam = place(_End, !isForward);
  _EdgeCurve = iEdgeCurve;
  _Orientation = iOrientation;
  _StartPoint = _EndPoint = nullptr;
  Touch();
}

void ZorEdge::SetPCurve(const ZorFace* iFace, short iSide, ZorPCurve* iPCurve) {
  const ZorSurface* const surface = iFace->GetSurface();
  const ZorUse<ZorPCurve> old(GetPCurve(iFace, iSide));
  const bool isOnly = _EdgeCurve->GetPCurve(surface, 1) == _EdgeCurve->GetPCurve(surface, -1);
  // A neighbour on the same surface keeps the curve that both had: the left one's stands first.
  const bool isShared = old && isOnly && std::ranges::any_of(GetHolders(), [&](const ZorDomain* loop) {
                          const auto* const face = dynamic_cast<const ZorFace*>(loop->GetOwner());
                          return face && face != iFace && face->GetSurface() == surface;
                        });
  const bool isRight = (iSide ? iSide : GetSide(iFace)) * _Orientation == -1;
  _EdgeCurve->ReplaceMember(isShared && isRight ? nullptr : old.Get(), {iPCurve, iPCurve->GetLimits(), 1});
  if (isShared && !isRight) _EdgeCurve->AddMember({old.Get(), old->GetLimits(), 1});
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
  _StartPoint = _EndPoint = nullptr;
  Touch();
}

int ZorEdge::GetSharpness(ZorTopData*, const ZorFace* iFirst, const ZorFace* iSecond, ZorTopSharpness& oSharpness,
                          const ZorCrvParam* iParam, const ZorShell* iShell, double iAngle) const {
  const ZorFace* const faces[] = {iFirst, iSecond};
  const ZorPCurve* pCurves[2];
  double signs[2], sides[2];
  for (const int face : {0, 1}) {
    pCurves[face] = GetPCurve(faces[face]);
    if (!pCurves[face]) return 0;
    const short inShell = iShell ? iShell->GetOrientation(faces[face]) : short{1};
    signs[face] = inShell == -1 ? -1 : 1;
    sides[face] = GetSide(faces[face]) == -1 ? -1 : 1;
  }
  constexpr int samples = 8;
  double widest = -1, lean = 0;
  for (int sample = 0; sample <= (iParam ? 0 : samples); sample++) {
    ZorCrvParam param;
    if (iParam)
      param = *iParam;
    else
      param.SetParam(static_cast<double>(sample) / samples, GetLimits());
    const ZorMathVector tangent = GetTangent(param);
    ZorMathDirection normals[2];
    bool hasNormals = true;
    for (const int face : {0, 1})
      hasNormals &=
          faces[face]->GetNormal(pCurves[face]->EvalSurParam(_EdgeCurve->Convert(param, pCurves[face])), normals[face]) != 0;
    if (!hasNormals) continue;
    // Into each face, square to the edge.
    const ZorMathVector into[] = {(normals[0] ^ tangent) * sides[0], (normals[1] ^ tangent) * sides[1]};
    const ZorMathVector oriented[] = {normals[0] * signs[0], normals[1] * signs[1]};
    const double angle = ZorMathDirection(oriented[0]).GetAngleTo(ZorMathDirection(oriented[1]));
    if (angle <= widest) continue;
    widest = angle;
    lean = oriented[1] * into[0] + oriented[0] * into[1];
  }
  if (widest < 0) return 0;
  oSharpness = {widest > iAngle ? 1 : 2, lean > 0 ? short{1} : short{-1}};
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

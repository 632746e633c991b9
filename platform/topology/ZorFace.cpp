#include <BRepGProp.hxx>
#include <BndLib_Add2dCurve.hxx>
#include <Bnd_Box2d.hxx>
#include <GProp_GProps.hxx>
#include <algorithm>
#include <optional>

#include "engine/ZorEngineAccess.h"
#include "topology/ZorBody.h"

ZorImplementClass(ZorFace, 1, ZorCell, "QelGeom");
ZorImplementClass(ZorVolume, 1, ZorCell, "QelGeom");

ZorFace::ZorFace(ZorGeoFactory* iFactory, ZorSurface* iSurface, short iOrientation, const ZorListPtr<ZorDomain>& iLoops)
    : ZorCell(iFactory), _Surface(iSurface), _Orientation(iOrientation) {
  for (ZorDomain* loop : iLoops) {
    _Loops.emplace_back(loop);
    loop->_Owner = this;
  }
}
ZorFace::~ZorFace() {
  for (const ZorUse<ZorDomain>& loop : _Loops) loop->_Owner = nullptr;
  for (const ZorUse<ZorVertex>& vertex : _InnerVertices) vertex->_Faces.Remove(this);
  delete _Limits.load();
}

ZorSurface* ZorFace::GetSurface(short* oOrientation) const {
  if (oOrientation) *oOrientation = _Orientation;
  return _Surface;
}
void ZorFace::SetSurface(ZorSurface* iSurface, short iOrientation) {
  _Surface = iSurface;
  _Orientation = iOrientation;
  Touch();
}
void ZorFace::AddInnerVertex(ZorVertex* iVertex) {
  if (std::ranges::find(_InnerVertices, iVertex, &ZorUse<ZorVertex>::Get) != _InnerVertices.end()) return;
  _InnerVertices.emplace_back(iVertex);
  iVertex->_Faces.Add(this);
  Touch();
}
void ZorFace::RemoveInnerVertex(ZorVertex* iVertex) {
  const auto found = std::ranges::find(_InnerVertices, iVertex, &ZorUse<ZorVertex>::Get);
  if (found == _InnerVertices.end()) return;
  iVertex->_Faces.Remove(this);
  _InnerVertices.erase(found);
  Touch();
}
void ZorFace::TouchHolders() {
  delete _Limits.exchange(nullptr);
  ZorCell::TouchHolders();
}

const ZorSurLimits* ZorFace::GetLimits() const {
  if (const ZorSurLimits* const known = _Limits.load(std::memory_order_acquire)) return known;
  auto made = std::make_unique<ZorSurLimits>();
  for (const ZorUse<ZorDomain>& loop : _Loops)
    for (const ZorDomain::Entry& entry : loop->GetEntries()) {
      const auto* const edge = static_cast<const ZorEdge*>(entry.Cell.Get());
      const ZorPCurve* const pCurve = edge->GetPCurve(this, entry.Orientation);
      if (!pCurve) continue;
      const double start = edge->GetEdgeCurve()->Convert(edge->GetStartParam(), pCurve).GetValue();
      const double end = edge->GetEdgeCurve()->Convert(edge->GetEndParam(), pCurve).GetValue();
      Bnd_Box2d box;
      BndLib_Add2dCurve::AddOptimal(EnginePCurveOf(pCurve), std::min(start, end), std::max(start, end), 0, box);
      double low[2], high[2];
      box.Get(low[0], low[1], high[0], high[1]);
      made->AddInside({low[0] * _Surface->GetScaleU(), low[1] * _Surface->GetScaleV()});
      made->AddInside({high[0] * _Surface->GetScaleU(), high[1] * _Surface->GetScaleV()});
    }
  if (made->IsEmpty()) *made = _Surface->GetLimits();
  ZorSurLimits* standing = nullptr;
  return _Limits.compare_exchange_strong(standing, made.get()) ? made.release() : standing;
}

// Lines of constant v cross the loops: the middle of the widest stretch between a way in and the next way out lies inside. Lines
// near the middle are tried first, finer ones when a stretch is narrow.
ZorSurParam ZorFace::GetInsideParam() const {
  struct Piece {
    ZorSurParam From, To;
  };
  std::vector<Piece> outline;
  constexpr int pieces = 48;
  for (const ZorUse<ZorDomain>& loop : _Loops) {
    std::optional<ZorSurParam> first, last;
    for (const ZorDomain::Entry& entry : loop->GetEntries()) {
      const auto* const edge = static_cast<const ZorEdge*>(entry.Cell.Get());
      const ZorPCurve* const pCurve = edge->GetPCurve(this, entry.Orientation);
      if (!pCurve) continue;
      double from = edge->GetEdgeCurve()->Convert(edge->GetStartParam(), pCurve).GetValue();
      double to = edge->GetEdgeCurve()->Convert(edge->GetEndParam(), pCurve).GetValue();
      if (entry.Orientation == -1) std::swap(from, to);
      const int count = pCurve->IsPLine() ? 1 : pieces;
      for (int point = 0; point <= count; point++) {
        const ZorSurParam next = pCurve->EvalSurParam(pCurve->CreateParam(from + (to - from) * point / count));
        // No edge runs along a pole: there the outline goes straight to the next one.
        if (last) outline.push_back({*last, next});
        last = next;
        if (!first) first = next;
      }
    }
    if (last) outline.push_back({*last, *first});
  }
  const ZorSurLimits& limits = *GetLimits();
  const double widthOfFace = limits.GetHigh().U - limits.GetLow().U;
  ZorSurParam best = limits.GetParam(0.5, 0.5);
  double widest = 0;
  for (const double ratio : {0.5, 0.37, 0.63, 0.21, 0.79, 0.11, 0.89, 0.043, 0.957, 0.013, 0.987}) {
    const double v = limits.GetParam(0, ratio).V;
    // A line through a corner may run along the border.
    const double heightOfFace = limits.GetHigh().V - limits.GetLow().V;
    if (std::ranges::any_of(outline, [&](const Piece& piece) { return std::abs(piece.From.V - v) < 1e-9 * heightOfFace; }))
      continue;
    std::vector<double> crossings;
    for (const Piece& piece : outline)
      if ((piece.From.V <= v) != (piece.To.V <= v))
        crossings.push_back(piece.From.U + (piece.To.U - piece.From.U) * (v - piece.From.V) / (piece.To.V - piece.From.V));
    std::ranges::sort(crossings);
    for (std::size_t in = 0; in + 1 < crossings.size(); in += 2)
      if (crossings[in + 1] - crossings[in] > widest) {
        widest = crossings[in + 1] - crossings[in];
        best = {(crossings[in] + crossings[in + 1]) / 2, v};
      }
    if (widest > 0.2 * widthOfFace) break;
  }
  return best;
}

int ZorFace::GetNormal(const ZorSurParam& iParam, ZorMathDirection& oNormal) const {
  if (!_Surface->GetNormal(iParam, oNormal)) return 0;
  if (_Orientation == -1) oNormal = -oNormal;
  return 1;
}
double ZorFace::GetArea() const {
  // Without a precision the engine is off by a few parts in ten thousand on trimmed splines.
  GProp_GProps properties;
  CallEngine("area of a face", [&] { BRepGProp::SurfaceProperties(ShapeOf(this), properties, 1e-7); });
  return std::abs(properties.Mass());
}

ZorMathBox ZorFace::ComputeBoundingBox() const {
  ZorMathBox box;
  if (dynamic_cast<const ZorPlane*>(_Surface.Get())) {
    for (const ZorUse<ZorDomain>& loop : _Loops) box.AddInside(loop->GetBoundingBox());
    if (!box.IsEmpty()) return box;
  }
  const ZorSurLimits& limits = *GetLimits();
  return _Surface->ComputeBox(limits);
}

ZorVolume::ZorVolume(ZorGeoFactory* iFactory, const ZorListPtr<ZorDomain>& iShells) : ZorCell(iFactory) {
  for (ZorDomain* shell : iShells) {
    _Shells.emplace_back(shell);
    shell->_Owner = this;
  }
}
ZorVolume::~ZorVolume() {
  for (const ZorUse<ZorDomain>& shell : _Shells) shell->_Owner = nullptr;
}
ZorMathBox ZorVolume::ComputeBoundingBox() const { return _Shells.empty() ? ZorMathBox() : _Shells.front()->GetBoundingBox(); }

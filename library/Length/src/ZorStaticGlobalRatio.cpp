/*
 * Converts between a ratio of a wire's length, a math point, and a place on a single edge. Each
 * conversion measures the wire anew with ZorMeasuredWire and keeps no state between calls. The
 * status codes differ from function to function, so they have to be read together with the output
 * values.
 */
#include "ZorStaticGlobalRatio.h"

#include <algorithm>
#include <cmath>

#include "TopologyTools/ZorBasicBodyVertexEdges.h"
#include "TopologyTools/ZorMeasuredWire.h"
#include "topology/ZorTopBuilder.h"

// Null, with a notice, unless the body's first domain is a wire with edges.
static const ZorWire* NeedWireOf(const ZorBody* iBody) {
  const auto* const wire = iBody && iBody->GetNumberOfDomains() > 0 ? dynamic_cast<const ZorWire*>(iBody->GetDomain(1)) : nullptr;
  if (wire && wire->GetNumberOfCells() > 0) return wire;
  ZorQelnull();
  return nullptr;
}

int StaticGlobalRatio::ZorGRFromMathPoint(ZorBody* iWire, ZorTopData* iTopData, const ZorMathPoint& iPoint, double& oRatio) {
  // Stays -1 if no ratio is found. Status 1 stands for a closed wire as well as for missing input,
  // and this value tells them apart.
  oRatio = -1;
  const ZorWire* const domain = iTopData ? NeedWireOf(iWire) : nullptr;
  if (!domain) return 1;
  ZorQelUpdateConfiguration(iTopData->GetSoftwareConfiguration(), "StaticGlobalRatio::ZorGRFromMathPoint");
  const ZorMeasuredWire wire(domain);
  const int status = wire.IsClosed() ? 1 : 0;
  // A wire this short gives no usable ratio, and the division below would be by almost nothing.
  if (wire.GetLength() <= iWire->GetFactory()->GetResolution()) return status;

  // The locator's index into these edges is applied to the pieces of the measured wire below, so
  // both need the same order.
  const ZorOrientedCells<ZorEdge> edges(iWire);
  ZorTopData silent = iTopData->GetSilentCopy();
  ZorTopBuilder builder(iWire->GetFactory());
  // The locator takes a vertex rather than a point. The temporary body that holds it is declared
  // first and so outlives the locator.
  const ZorTemporary<ZorBody> point(builder.CreateBody(ZorListPtrZorCell(builder.CreateVertex(iPoint))));
  const auto* const vertex = static_cast<const ZorVertex*>(point->GetDomain(1)->GetCell(1));
  const ZorBasicBodyVertexEdges locator(iWire->GetFactory(), &silent, vertex, &edges.Cells, edges.Orientations.data());
  ZorMathPoint found;
  ZorCrvParam param;
  if (locator.GetMathPoint(found, param) == ZorIBasicBodyFactory::ResultNone) return 2;
  oRatio = wire.GetPosition(wire.GetPieces()[static_cast<std::size_t>(locator.GetEdgeIndex()) - 1], param) / wire.GetLength();
  return status;
}
int StaticGlobalRatio::ZorGRFromMathPoint(ZorBody* iWire, const ZorMathPoint& iPoint, double& oRatio) {
  ZorTopData topData;
  return ZorGRFromMathPoint(iWire, &topData, iPoint, oRatio);
}

int StaticGlobalRatio::ZorGRFromLocale(ZorBody* iWire, ZorEdge* iEdge, const double& iLocal, double& oRatio, ZorTopData*) {
  oRatio = -1;
  const ZorWire* const domain = NeedWireOf(iWire);
  if (!domain) return 0;
  const ZorMeasuredWire wire(domain);
  const auto piece = std::ranges::find(wire.GetPieces(), iEdge, &ZorMeasuredWire::Piece::Edge);
  if (piece == wire.GetPieces().end() || !(wire.GetLength() > 0)) return 1;
  // A reversed edge runs against the wire, so its share is counted from the other end. On a wire
  // of 100, a piece from 40 to 60 with iLocal 0.25 gives 0.45, or 0.55 if reversed.
  oRatio = (piece->Start + piece->Length * (piece->Orientation == 1 ? iLocal : 1 - iLocal)) / wire.GetLength();
  return 0;
}

int StaticGlobalRatio::ZorLocaleFromGR(ZorBody* iWire, const double& iRatio, ZorEdge*& oEdge, double& oLocal, ZorTopData*) {
  oEdge = nullptr;
  oLocal = -1;
  const ZorWire* const domain = NeedWireOf(iWire);
  if (!domain) return 1;
  const ZorMeasuredWire wire(domain);
  const double position = iRatio * wire.GetLength();
  if (!(wire.GetLength() > 0) || position > wire.GetLength() + iWire->GetFactory()->GetResolution()) return 1;
  // An edge without length has no place of its own.
  const auto holds = [&](const ZorMeasuredWire::Piece& piece) {
    // A position shared by two edges goes to the earlier one: with pieces from 0 to 40 and 40 to
    // 100, position 40 is the end of the first.
    return piece.Length > 0 && position <= piece.Start + piece.Length;
  };
  auto piece = std::ranges::find_if(wire.GetPieces(), holds);
  const bool isPastEnd = piece == wire.GetPieces().end();
  // Rounding can put the position just behind the last piece. The step back finds a piece with
  // length, since the wire as a whole has one.
  if (isPastEnd)
    while ((--piece)->Length <= 0) continue;
  const double along = isPastEnd ? 1 : (position - piece->Start) / piece->Length;
  oEdge = piece->Edge;
  oLocal = piece->Orientation == 1 ? along : 1 - along;
  return 0;
}

int StaticGlobalRatio::ZorMathPointFromGR(ZorBody* iWire, ZorTopData* iTopData, const double& iRatio, ZorMathPoint& oPoint) {
  const ZorWire* const domain = NeedWireOf(iWire);
  if (!domain) return 0;
  if (iTopData) ZorQelUpdateConfiguration(iTopData->GetSoftwareConfiguration(), "StaticGlobalRatio::ZorMathPointFromGR");
  const ZorMeasuredWire wire(domain);
  // Returns before oPoint is written, so the caller's point keeps its former value.
  if (!(wire.GetLength() > 0)) return 2;
  oPoint = wire.GetPoint(wire.FindPlace(iRatio * wire.GetLength()));
  return wire.IsClosed() ? 1 : 0;
}
int StaticGlobalRatio::ZorMathPointFromGR(ZorBody* iWire, const double& iRatio, ZorMathPoint& oPoint) {
  return ZorMathPointFromGR(iWire, nullptr, iRatio, oPoint);
}

/*
 * Lays the vertices and wires of a body on a support, keeping cells that already lie there, making
 * new ones for what is slightly off and leaving out what is beyond the tolerance. The operator
 * hands its work to one Laying object, whose Run goes through the input domains and collects laid
 * cells in a result body. Vertices and cuts are remembered across the whole run, so that
 * neighbouring pieces meet in the same vertex. Flags set on the way decide whether the input body
 * itself can be returned, and give the diagnostic, which has to be read after Run.
 */
#include "project/ZorLayDownOperator.h"

#include <algorithm>

#include "curves/ZorSpaceImage.h"
#include "project/Placement.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorDirectedEdge.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"

namespace {

// Lays the cells of one body on a support. What lies there within the resolution keeps its own cells; what lies farther away, but
// within the tolerance, gets new ones on the support.
class Laying {
 public:
  Laying(ZorGeoFactory* iFactory, ZorBody* iSupport, double iTolerance, ZorQelJournalList* ioJournal)
      : _Factory(iFactory),
        _Support(iSupport),
        _Tolerance(iTolerance),
        _Resolution(iFactory->GetResolution()),
        _Journal(ioJournal) {}

  ZorBody* Run(ZorBody* iBody) {
    ZorTemporary<ZorBody> result(_Factory->CreateBody());
    for (int i = 1; i <= iBody->GetNumberOfDomains(); i++) {
      ZorDomain* domain = iBody->GetDomain(i);
      if (domain->GetDimension() == 0)
        LayVertices(domain, result.get());
      else
        LayWire(domain, result.get());
    }
    // With no new cell and no gap the input body already is the answer, so the caller gets that
    // same body back and not a copy.
    if (!_HasNew && !_HasGap) return iBody;
    if (result->GetNumberOfDomains() == 0) return nullptr;
    Report();
    return result.release();
  }
  // The order of the tests matters: a gap outranks a move, so a body with one moved piece and one
  // left out gives ZorLayDownPart.
  int GetDiagnostic() const {
    if (!_HasLaid) return ZorLayDownNothing;
    if (_HasGap) return ZorLayDownPart;
    return _HasMoved ? ZorLayDownMoved : ZorLayDownAll;
  }

 private:
  struct Origin {
    ZorCell *New, *Old, *On;
  };

  // Null where nothing lies within the tolerance.
  ZorVertex* LayVertex(ZorVertex* iVertex) {
    // An input vertex is laid once, however many edges share it, and a failed attempt is
    // remembered as null too. Without this, adjacent edges would end in different new vertices and
    // the wire would come apart.
    const auto known = std::find_if(_Vertices.begin(), _Vertices.end(), [&](const auto& pair) { return pair.first == iVertex; });
    if (known != _Vertices.end()) return known->second;
    ZorVertex* laid = nullptr;
    const ZorBodyPlace place = ZorFindNearestOnBody(_Support, iVertex->GetMathPoint(), _Tolerance);
    // With a resolution of 0.001 and a tolerance of 0.1, a vertex 0.0005 away is kept, one 0.05
    // away gets a new vertex on the support, and one 0.2 away gives null.
    if (place.Cell && place.Distance <= _Resolution) {
      ZorLinkToSupport(iVertex, place.Cell, _Support);
      laid = iVertex;
    } else if (place.Cell) {
      laid = ZorCreateVertexOn(_Factory, place, _Support);
      ZorLinkToSupport(iVertex, place.Cell, _Support);
      _Origins.push_back({laid, iVertex, place.Cell});
      _HasNew = _HasMoved = true;
    }
    _Vertices.emplace_back(iVertex, laid);
    return laid;
  }

  // Each laid vertex gets a domain of its own, so one input domain with three vertices can become
  // three.
  void LayVertices(ZorDomain* iDomain, ZorBody* ioResult) {
    for (const ZorDomain::Entry& entry : iDomain->GetEntries()) {
      ZorVertex* laid = LayVertex(static_cast<ZorVertex*>(entry.Cell.Get()));
      (laid ? _HasLaid : _HasGap) = true;
      if (!laid) continue;
      ZorDomain* domain = ZorTopBuilder(_Factory).CreateDomain(0);
      domain->AddCell(laid, entry.Orientation);
      ioResult->AddDomain(domain);
    }
  }

  // Pieces that follow each other make one wire.
  void LayWire(ZorDomain* iDomain, ZorBody* ioResult) {
    // A run is a chain of laid pieces without a gap. The list starts with one empty run so that
    // back() is valid from the first piece on.
    std::vector<std::vector<ZorDirectedEdge>> runs(1);
    for (const auto& [edge, orientation] : ZorGetDirectedEdges(iDomain)) {
      std::vector<ZorPlacedPart> parts = ZorPlaceEdge(edge, _Support, _Tolerance);
      const bool isWhole = parts.size() == 1 && parts.front().Cell;
      short orientationOnCurve = 1;
      edge->GetEdgeCurve(&orientationOnCurve);
      // Parts are listed along the curve, but the run follows the wire. The wire goes against the
      // curve when exactly one of the two orientations is negative; with both at -1 the order
      // stays.
      if (orientationOnCurve * orientation < 0) std::reverse(parts.begin(), parts.end());
      for (const ZorPlacedPart& part : parts) {
        if (!part.Cell) {
          _HasGap = true;
          // Several gaps in a row must not leave empty runs between them.
          if (!runs.back().empty()) runs.emplace_back();
          continue;
        }
        _HasLaid = true;
        runs.back().push_back({LayPart(edge, part, isWhole), orientation});
      }
    }
    // After a gap at the end, or when nothing was laid, the last run is empty and would become a
    // wire without edges.
    if (runs.back().empty()) runs.pop_back();
    // On a closed wire the last run goes on with the first one.
    if (runs.size() > 1 && iDomain->IsClosed() && runs.back().back().GetLastVertex() == runs.front().front().GetFirstVertex()) {
      // For a closed wire a, b, c with a gap inside b, the runs a b1 and b2 c become the single
      // run b2 c a b1.
      runs.front().insert(runs.front().begin(), runs.back().begin(), runs.back().end());
      runs.pop_back();
    }
    for (const std::vector<ZorDirectedEdge>& run : runs) {
      ZorDomain* wire = ZorTopBuilder(_Factory).CreateDomain(1);
      for (const auto& [edge, orientation] : run) wire->AddCell(edge, orientation);
      ioResult->AddDomain(wire);
    }
  }

  // Links the edge to the support cell below this part, then returns either the edge itself or a
  // new piece for the part.
  ZorEdge* LayPart(ZorEdge* iEdge, const ZorPlacedPart& iPart, bool iIsWhole) {
    ZorEdgeCurve* edgeCurve = iEdge->GetEdgeCurve();
    const ZorCrvLimits limits(edgeCurve->CreateParam(iPart.From), edgeCurve->CreateParam(iPart.To));
    ZorGeometry* contact = iPart.Cell->GetGeometry();
    short orientation = 1;
    bool needsOwnCurve = false;  // another face of the same surface has a part of this one
    if (auto* under = dynamic_cast<ZorEdge*>(iPart.Cell)) {
      // The sense relative to a support edge is read at the middle of the part: tangents there and
      // at the nearest point of the support edge with a negative product mean opposite senses.
      const ZorCrvParam middle = edgeCurve->CreateParam((iPart.From + iPart.To) / 2);
      const std::shared_ptr<ZorCurveFeet> feet = ZorFeetOfEdge(under);
      const ZorCurveMinimum foot = feet->FindNearest(edgeCurve->Eval(middle).Point);
      if (iEdge->GetTangent(middle) * under->GetTangent(under->GetEdgeCurve()->CreateParam(foot.Param)) < 0) orientation = -1;
    } else {
      auto* const face = static_cast<ZorFace*>(iPart.Cell);
      contact = ZorFindOrAddPCurve(edgeCurve, limits, face, _Tolerance);
      needsOwnCurve = !contact && edgeCurve->GetPCurve(face->GetSurface());
    }
    ZorLinkToSupport(iEdge, iPart.Cell, _Support, orientation, contact);

    const bool isMoved = iPart.Distance > _Resolution;
    // The edge survives only if a single part covers it, within the resolution, and its curve can
    // serve this face. Its end vertices are then linked as well, since no call to FindCut will lay
    // them.
    if (iIsWhole && !isMoved && !needsOwnCurve) {
      for (ZorVertex* vertex : {iEdge->GetStartVertex(), iEdge->GetEndVertex()})
        if (const ZorBodyPlace place = ZorFindNearestOnBody(_Support, vertex->GetMathPoint(), _Tolerance); place.Cell)
          ZorLinkToSupport(vertex, place.Cell, _Support);
      return iEdge;
    }
    _HasNew = true;
    _HasMoved |= isMoved;
    short orientationOnCurve = 1;
    iEdge->GetEdgeCurve(&orientationOnCurve);
    // Both cuts are in curve order, whatever the orientation of the edge.
    Cut low = FindCut(iEdge, iPart.From), high = FindCut(iEdge, iPart.To);
    ZorEdge* piece = nullptr;
    if (isMoved || needsOwnCurve) {
      piece = CreateMoved(iEdge, iPart, low.Vertex, high.Vertex);
      if (needsOwnCurve) contact = piece->GetEdgeCurve()->GetPCurve(static_cast<ZorFace*>(iPart.Cell)->GetSurface());
    } else {
      // The start vertex goes first: a part from 2 to 5 on an edge with orientation -1 starts at
      // 5. CreateMoved makes this swap itself and so takes the cuts unswapped.
      if (orientationOnCurve < 0) std::swap(low, high);
      piece = ZorTopBuilder(_Factory).CreateEdge(edgeCurve, orientationOnCurve, low.Vertex, low.Param, high.Vertex, high.Param);
    }
    ZorLinkToSupport(piece, iPart.Cell, _Support, orientation, contact);
    _Origins.push_back({piece, iEdge, iPart.Cell});
    return piece;
  }

  // The vertex of a cut, shared by the pieces on both sides; at the ends of the edge its own vertices.
  struct Cut : ZorPlaceOnEdge {
    ZorVertex* Vertex;
  };
  // Parameters are compared exactly, so two neighbouring parts share a vertex only if one ends at
  // the very value where the other begins.
  Cut FindCut(ZorEdge* iEdge, double iParam) {
    ZorEdgeCurve* edgeCurve = iEdge->GetEdgeCurve();
    const ZorCrvParam param = edgeCurve->CreateParam(iParam);
    // An end vertex with no place on the support is kept as it is, because the piece still needs a
    // vertex there.
    const auto orKept = [&](ZorVertex* iVertex) {
      ZorVertex* laid = LayVertex(iVertex);
      return laid ? laid : iVertex;
    };
    if (param == iEdge->GetStartParam()) return {{iEdge, param}, orKept(iEdge->GetStartVertex())};
    if (param == iEdge->GetEndParam()) return {{iEdge, param}, orKept(iEdge->GetEndVertex())};
    for (const Cut& cut : _Cuts)
      if (cut.Edge == iEdge && cut.Param == param) return cut;
    ZorPoint* point = _Factory->CreatePoint(edgeCurve, param);
    ZorVertex* vertex = ZorTopBuilder(_Factory).CreateVertex(point);
    if (const ZorBodyPlace place = ZorFindNearestOnBody(_Support, point->GetMathPoint(), _Tolerance); place.Cell) {
      ZorLinkToSupport(vertex, place.Cell, _Support, 1, point);
      _Origins.push_back({vertex, iEdge, place.Cell});
    }
    return _Cuts.emplace_back(Cut{{iEdge, param}, vertex});
  }

  // Onto the support's own curve, or on a curve of its surface.
  ZorEdge* CreateMoved(ZorEdge* iEdge, const ZorPlacedPart& iPart, ZorVertex* iLow, ZorVertex* iHigh) {
    short orientationOnCurve = 1;
    ZorEdgeCurve* edgeCurve = iEdge->GetEdgeCurve(&orientationOnCurve);
    const ZorCrvLimits limits(edgeCurve->CreateParam(iPart.From), edgeCurve->CreateParam(iPart.To));
    ZorEdgeCurve* target = nullptr;
    if (const auto* under = dynamic_cast<const ZorEdge*>(iPart.Cell)) {
      target = under->GetEdgeCurve();
    } else {
      const auto* const face = static_cast<const ZorFace*>(iPart.Cell);
      ZorPCurve* pcurve = ZorFindOrAddPCurve(edgeCurve, limits, face, 2 * _Tolerance);
      const ZorTemporary<ZorPCurve> made = pcurve ? nullptr : ZorMakePCurve(edgeCurve, limits, face, 2 * _Tolerance);
      if (!pcurve) pcurve = made.get();
      // Neither a pcurve already there nor a new one could be had, so the whole operation stops
      // with an error.
      if (!pcurve) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllGeo);
      target = ZorMakeEdgeCurve(_Factory, pcurve, limits);
    }
    ZorCurveFeet feet(target, {target->GetLimits().GetLow().GetValue(), target->GetLimits().GetHigh().GetValue()}, _Resolution);
    // The target has a parametrization of its own, so the ends are found again as the points of
    // the target nearest to the old ends.
    const ZorCrvParam low = target->CreateParam(feet.FindNearest(edgeCurve->Eval(limits.GetLow()).Point).Param);
    const ZorCrvParam high = target->CreateParam(feet.FindNearest(edgeCurve->Eval(limits.GetHigh()).Point).Param);
    // If the old ends 2 and 5 land at 9 and 6, the target runs the other way and the orientation
    // changes sign, which keeps the sense of the edge.
    const short orientation = low <= high ? orientationOnCurve : static_cast<short>(-orientationOnCurve);
    return orientationOnCurve > 0 ? ZorTopBuilder(_Factory).CreateEdge(target, orientation, iLow, low, iHigh, high)
                                  : ZorTopBuilder(_Factory).CreateEdge(target, orientation, iHigh, high, iLow, low);
  }

  // Each new cell is reported as a modification with two sources, the old cell and the support
  // cell below it. Without a journal there is nothing to do.
  void Report() const {
    if (!_Journal) return;
    for (const Origin& origin : _Origins) {
      ZorListPtr<ZorGeometry> firsts(origin.Old);
      firsts.Append(origin.On);
      _Journal->Report(ZorQelJournal::Modification, firsts, ZorListPtr<ZorGeometry>(origin.New));
    }
  }

  ZorGeoFactory* _Factory;
  ZorBody* _Support;
  double _Tolerance, _Resolution;
  ZorQelJournalList* _Journal;
  std::vector<std::pair<ZorVertex*, ZorVertex*>> _Vertices;  // those of the input, as laid
  std::vector<Cut> _Cuts;
  std::vector<Origin> _Origins;
  // An edge split over two faces without moving sets _HasNew but not _HasMoved, and so can still
  // give ZorLayDownAll.
  bool _HasLaid = false, _HasGap = false, _HasMoved = false;
  bool _HasNew = false;  // the result needs cells of its own
};

}  // namespace

// The tolerance starts at the resolution, which leaves no range between the two in which a vertex
// would be moved. The factory is used here already and must not be null.
ZorLayDownOperator::ZorLayDownOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorBody* iSupport)
    : ZorTopOperator(iFactory, iTopData), _Body(iBody), _Support(iSupport), _Tolerance(iFactory->GetResolution()) {}

int ZorLayDownOperator::RunOperator() {
  ZorTopCheckType::IsBodyOneDimensionValid(_Body, 0, 1, 1);
  ZorTopCheckType::IsBodyOneDimensionValid(_Support, 1, 3, 1);
  Laying laying(GetFactory(), _Support, _Tolerance, GetJournal());
  // This can be the input body itself, or null when no part of it could be laid.
  ZorBody* result = laying.Run(_Body);
  _Diagnostic = laying.GetDiagnostic();
  SetResult(result);
  return 0;
}

ZorLayDownOperator* ZorCreateTopLayDown(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorBody* iSupport) {
  return iFactory && iBody && iSupport ? new ZorLayDownOperator(iFactory, iTopData, iBody, iSupport) : nullptr;
}

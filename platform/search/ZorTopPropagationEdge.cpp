#include "search/ZorTopPropagationEdge.h"

#include <deque>
#include <optional>

#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorDirectedEdge.h"
#include "topology/ZorTopTools.h"

namespace {

struct Link : ZorDirectedEdge {
  ZorFace* Faces[2] = {nullptr, nullptr};  // left and right of the way
  int Kind = 0;                            // 0 free, 1 sharp, 2 smooth
  short Convexity = 0;
  bool IsAlike(const Link& iOther) const { return Kind == iOther.Kind && (Kind != 1 || Convexity == iOther.Convexity); }
};

class Propagation {
 public:
  explicit Propagation(const ZorBody* iBody) : _Table(iBody->GetTable()) {}

  std::deque<Link> Follow(ZorEdge* iStart) {
    const Link start = MakeLink({iStart, 1});
    std::deque<Link> chain{start};
    _Taken.Add(iStart);
    while (const std::optional<Link> next = FindNext(chain.back())) chain.push_back(*next);
    const ZorVertex* const end = chain.back().GetLastVertex();
    if (end && end == chain.front().GetFirstVertex()) return chain;
    // The way back, turned round.
    Link back = Turn(chain.front());
    while (const std::optional<Link> before = FindNext(back)) {
      chain.push_front(Turn(*before));
      back = *before;
    }
    return chain;
  }
  bool IsTaken(const ZorEdge* iEdge) const { return _Taken.Find(iEdge) != ZorCellIndex::Absent; }

 private:
  static Link Turn(const Link& iLink) {
    Link turned = iLink;
    turned.Orientation = static_cast<short>(-iLink.Orientation);
    std::swap(turned.Faces[0], turned.Faces[1]);
    return turned;
  }

  Link MakeLink(const ZorDirectedEdge& iEdge) const {
    Link link;
    static_cast<ZorDirectedEdge&>(link) = iEdge;
    const auto uses = _Table.FacesOf(_Table.IndexOf(iEdge.Edge));
    for (const ZorBodyTable::FaceUse& use : uses) {
      const auto senses = _Table.SensesOf(use.Face);
      const int side = use.Side * iEdge.Orientation * (!senses.empty() && senses.front() == -1 ? -1 : 1);
      link.Faces[side == 1 ? 0 : 1] = _Table.Faces()[static_cast<std::size_t>(use.Face)];
    }
    if (link.Faces[0] && link.Faces[1] && uses.size() == 2) {
      ZorTopSharpness sharpness;
      TopologicalBasic::GetGlobalSharpness(nullptr, link.Edge, link.Faces[0], link.Faces[1], sharpness, &link.Convexity, nullptr);
      link.Kind = sharpness.Kind;
    }
    return link;
  }

  // How many of the faces beside the way go on smoothly too.
  static int CountCommonSides(const Link& iBefore, const Link& iAfter, const ZorVertex* iVertex) {
    int count = 0;
    for (const int side : {0, 1}) {
      const ZorFace *const before = iBefore.Faces[side], *const after = iAfter.Faces[side];
      if (!before || !after) continue;
      if (before == after)
        count += 2;
      else if (TopologicalBasic::CheckNormalContinuity(nullptr, before, after, iVertex) == 2)
        count++;
    }
    return count;
  }

  std::optional<Link> FindNext(const Link& iBefore) {
    const ZorVertex* const vertex = iBefore.GetLastVertex();
    if (!vertex) return {};
    std::optional<Link> best;
    int mostSides = -1;
    double leastTurn = 0;
    for (const std::int32_t place : _Table.EdgesOf(_Table.IndexOf(vertex))) {
      ZorEdge* const edge = _Table.Edges()[static_cast<std::size_t>(place)];
      if (IsTaken(edge)) continue;
      const ZorDirectedEdge next{edge, edge->GetStartVertex() == vertex ? short{1} : short{-1}};
      const double turn = iBefore.GetTangent(iBefore.GetLastParam()).GetAngleTo(next.GetTangent(next.GetFirstParam()));
      if (turn > vertex->GetFactory()->GetResolution(1)) continue;
      const Link link = MakeLink(next);
      if (!link.IsAlike(iBefore)) continue;
      const int sides = CountCommonSides(iBefore, link, vertex);
      if (sides < mostSides || (sides == mostSides && turn >= leastTurn)) continue;
      best = link;
      mostSides = sides;
      leastTurn = turn;
    }
    if (best) _Taken.Add(best->Edge);
    return best;
  }

  const ZorBodyTable& _Table;
  ZorCellIndex _Taken;
};

}  // namespace

int ZorTopPropagationEdge::RunOperator() {
  if (!_Body) ZorRaise(ZorErrors::TopOpInNull);
  _Edges = {};
  _Orientations.Empty();
  for (ZorListPtr<ZorFace>& faces : _Faces) faces = {};
  _Ends[0] = _Ends[1] = nullptr;
  Propagation propagation(_Body);
  for (ZorEdge* start : _StartEdges) {
    if (!_Body->Contains(start)) ZorRaise(ZorErrors::TopOpInInvalidOperator);
    if (propagation.IsTaken(start)) continue;
    const std::deque<Link> chain = propagation.Follow(start);
    if (_Edges.Size() == 0) {
      _Ends[0] = chain.front().GetFirstVertex();
      _Convexity = chain.front().Convexity;
    }
    _Ends[1] = chain.back().GetLastVertex();
    for (const Link& link : chain) {
      _Edges.Append(link.Edge);
      _Orientations.Append(link.Orientation);
      for (const int side : {0, 1}) _Faces[side].Append(link.Faces[side]);
    }
  }
  return 0;
}

const ZorListPtr<ZorEdge>& ZorTopPropagationEdge::GetEdges(ZorRawCollint* oOrientations) const {
  if (oOrientations) *oOrientations = _Orientations;
  return _Edges;
}

ZorTopPropagationEdge* ZorCreatePropagationEdge(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                const ZorListPtr<ZorEdge>& iEdges, int iType, const ZorListPtr<ZorEdge>*) {
  if (iType != 1) ZorRaiseNotImplemented("propagation of edges of another type");
  return iFactory && iBody && iEdges.Size() > 0 ? new ZorTopPropagationEdge(iFactory, iTopData, iBody, iEdges) : nullptr;
}

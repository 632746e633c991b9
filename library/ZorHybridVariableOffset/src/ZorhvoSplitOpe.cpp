/*
 * Cuts a skin with another body, going from a simple attempt to more elaborate ones until one
 * gives a result. RunOperator starts with the plain split unless wires are asked for, and with the
 * RobustSplit option goes on to SplitByWires and then to a plain split with extrapolation.
 * SplitByWires intersects both bodies, lengthens each wire to the border through Prolong, and cuts
 * what the previous wire left. What goes is told by _Side or by _CellsToRemove; with cells,
 * IsCutAlong must agree before a result counts. Accepted cuts add their journals to _Report, which
 * is copied to the operator's journal on success.
 */
#include "ZorhvoSplitOpe.h"

#include <unordered_map>

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "ZorhvoErrors.h"
#include "ZorhvoUtil.h"
#include "build/ZorTopBoundary.h"
#include "build/ZorTopWire.h"
#include "cut/ZorHybIntersect.h"
#include "cut/ZorHybSplit.h"
#include "geodesic/ZorExtrapDirOnShell.h"
#include "search/ZorBodySearch.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorDirectedEdge.h"
#include "topology/ZorTopTools.h"

// How many times shorter the nearest way to the border must be before Prolong prefers it to the
// way straight on.
static constexpr double FarShorter = 5;

ZorhvoSplitOpe::ZorhvoSplitOpe(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorBody* iCutter)
    : ZorTopOperator(iFactory, iTopData), _Body(ZorhvoNeed(iBody)), _Cutter(ZorhvoNeed(iCutter)) {}
ZorhvoSplitOpe::~ZorhvoSplitOpe() = default;

const ZorString& ZorhvoSplitOpe::GetOperatorId() const { return ZorOperatorIds::HVOSplit; }
ZorExtQelReplay* ZorhvoSplitOpe::IsRecordable(short& oFirst, short& oSecond) { return ZorCreateStreamFactory(oFirst, oSecond); }
void ZorhvoSplitOpe::RequireDefinitionOfInputAndOutputObjects() {
  // The skin goes in before the cutter, and ZorLoadHVOSplit takes them back as inputs 1 and 2.
  // Changing the order here would swap their roles on replay.
  AddInputBody(_Body, 32);
  AddInputBody(_Cutter, 32);
  ZorTopOperator::RequireDefinitionOfInputAndOutputObjects();
}

int ZorhvoSplitOpe::RunOperator() {
  _Context = std::make_unique<ZorhvoContext>(_Body, this);
  _Report = _Context->MakeJournal();
  const bool isRobust = _Context->Options.RobustSplit,
             isAsked = (_HasNoExtrapolation && isRobust) ||
                       ZorMathDebug::_integerGetEnv("ZorHybridVariableOffset_ForceRobustSplit") != 0;
  // Holds the error of the latest plain attempt that raised. It is thrown only if no later attempt
  // gives a result, so a failure that another attempt makes good stays unseen by the caller.
  ZorHandle<ZorError> held;
  ZorBody* result = nullptr;
  const auto splitPlainly = [&](bool iProlongs) {
    try {
      result = SplitPlainly(iProlongs);
    } catch (ZorXHContext& caught) {
      held = ZorHandle<ZorError>::Adopt(caught.Take());
    }
  };
  // A cutter that ends within the skin may reach other parts of it when it goes on: wires first.
  if (!isAsked) splitPlainly(!isRobust);
  if (!result && isRobust) result = SplitByWires();
  // The last resort lets the cutter be extrapolated, which the first plain attempt avoids when
  // RobustSplit is on. Without that option the first attempt has extrapolated already, so there is
  // nothing left to try.
  if (!result && isRobust) splitPlainly(true);
  SetResult(result);
  if (result) {
    // The report is copied once the whole run has succeeded, so a failed run leaves nothing of it
    // in the operator's journal.
    if (GetJournal()) _Report->Duplicate(GetJournal(), 1);
    return 0;
  }
  if (held) {
    held->AddRef();  // the raised one goes with its exception
    held->Throw();
  }
  // No attempt gave a result and no plain attempt raised an error, for example because IsCutAlong
  // refused what came out.
  return 1;
}

ZorBody* ZorhvoSplitOpe::SplitPlainly(bool iProlongs) {
  // Exactly one of the two ways to say what goes must be used: a side without cells, or cells
  // without a side. Both or neither is refused.
  if ((_Side != 0) == (_CellsToRemove.Size() > 0)) ZorhvoRaiseInternalData();
  // Each attempt writes to a journal of its own, which is added to _Report after the result has
  // been accepted. A refused attempt therefore leaves no events behind.
  const ZorHandle<ZorQelJournalList> journal = _Context->MakeJournal();
  ZorTopData data = _Context->MakeData(journal);
  ZorHybSplit split(GetFactory(), &data, _Body, _Cutter, _Side);
  split.SetExtrapolation(iProlongs);
  split.SetFreezeMode(0);
  split.SetSelectedCells(_CellsToRemove, {});
  split.Run();
  ZorTemporary<ZorBody> result(split.GetResult());
  if (!result || (_CellsToRemove.Size() > 0 && !IsCutAlong(*_Context, _CellsToRemove, _Body, _Cutter, result.get())))
    return nullptr;
  ZorhvoUtilJournal::Insert(_Report, journal);
  return result.release();
}

bool ZorhvoSplitOpe::IsCutAlong(const ZorhvoContext& iContext, const ZorListPtrZorCell& iContacts, const ZorBody* iBody,
                                const ZorBody* iCutter, const ZorBody* iResult, double iReach) {
  // The result passes if the material at the contacts has gone and nothing has gone far from them.
  // Slack sets what is far: with a contact 2 away from the cutter at most, no reach and a
  // tolerance of 0.001, a lost edge point may lie up to 4 * 2 + 0.001 = 8.001 from that contact;
  // at 9 the cut is refused.
  constexpr double Slack = 4;
  const auto distanceTo = [](const ZorBody* iTarget, const ZorEdge* iEdge, double iRatio) {
    return ZorFindNearestOnBody(iTarget, ZorhvoUtil::GetPointOn(iEdge, iRatio)).Distance;
  };
  std::unordered_map<const ZorCell*, double> widths;  // of what may go beside each of them
  bool hasGone = false;
  for (ZorCell* cell : iContacts) {
    const auto* const edge = dynamic_cast<const ZorEdge*>(cell);
    // Contacts that aren't edges, or whose middle is off the skin, say nothing about this cut.
    // They get no width and can't show that material has gone.
    if (!edge || distanceTo(iBody, edge, 0.5) > iContext.LengthTolerance) continue;
    for (const double ratio : {0.1, 0.5, 0.9}) {
      hasGone = hasGone || distanceTo(iResult, edge, ratio) > iContext.LengthTolerance;
      widths[edge] = std::max(widths[edge], distanceTo(iCutter, edge, ratio));
    }
  }
  // With no reach given, a cut that left every tested contact point on the result took away the
  // wrong part or nothing. A caller that gives a reach skips this test and relies on the distances
  // below.
  if (!hasGone && iReach == 0) return false;
  const ZorTemporary<ZorBody> contacts(ZorhvoUtil::CreateBody(iContext, iContacts));
  for (const ZorEdge* edge : iBody->GetCells<ZorEdge>()) {
    // An edge still in the result has lost nothing. Others may merely have been trimmed or
    // replaced, so five points on each are looked at one by one.
    if (iResult->Contains(edge)) continue;
    for (const double ratio : {0., 0.25, 0.5, 0.75, 1.}) {
      const ZorMathPoint point = ZorhvoUtil::GetPointOn(edge, ratio);
      // Ten times the tolerance, so that a point on an edge that was rebuilt slightly off its old
      // place still counts as kept.
      if (ZorFindNearestOnBody(iResult, point, 10 * iContext.LengthTolerance).Cell) continue;
      const ZorBodyPlace nearest = ZorFindNearestOnBody(contacts.get(), point);
      // The lookup goes by the address of the cell. A nearest cell without an entry counts as
      // width 0, which leaves just the reach and the tolerance.
      const auto width = widths.find(nearest.Carrier);
      if (nearest.Distance > std::max(iReach, Slack * (width == widths.end() ? 0 : width->second)) + iContext.LengthTolerance)
        return false;
    }
  }
  return true;
}

// Each wire where the skins meet, carried on to the border, cuts what the others have left.
ZorBody* ZorhvoSplitOpe::SplitByWires() {
  // Declared outside the try so that a raise at a later wire doesn't lose the cuts already made.
  // What is returned then is the skin as the earlier wires left it, or null if none has cut yet.
  ZorTemporary<ZorBody> current;
  try {
    const ZorHandle<ZorQelJournalList> journal = _Context->MakeJournal();
    ZorTopData data = _Context->MakeData(journal);
    ZorHybIntersect intersection(GetFactory(), &data, _Body, _Cutter);
    intersection.SetFreezeMode(0);
    intersection.Run();
    ZorhvoUtilJournal::Insert(_Report, journal);
    const ZorTemporary<ZorBody> wires(intersection.GetResult());
    const auto countClosed = [&] {
      int count = 0;
      for (int i = 1; i <= wires->GetNumberOfDomains(); i++) count += wires->GetDomain(i)->IsClosed() != 0;
      return count;
    };
    // Closed wires are passed over when there are at least three wires and some are open. With
    // four wires of which one is closed, three are used; with two wires of which one is closed,
    // both are used.
    const bool areOpenEnough = _Context->Options.TestCompositeSharpEdge && wires && wires->GetNumberOfDomains() >= 3 &&
                               countClosed() < wires->GetNumberOfDomains();
    for (int i = 1; wires && i <= wires->GetNumberOfDomains(); i++) {
      if (wires->GetDomain(i)->GetDimension() != 1 || (areOpenEnough && wires->GetDomain(i)->IsClosed())) continue;
      // From the second successful cut on, the skin is the previous result, so a wire works on
      // what is left and not on the input body.
      ZorBody* const skin = current ? current.get() : static_cast<ZorBody*>(_Body);
      const ZorTemporary<ZorBody> wire(GetFactory()->CreateBody());
      wire->AddDomain(wires->GetDomain(i));
      // With cells given there is no common side: each wire finds its own, since wires may run in
      // different senses. A wire with no clear side is left out and the others still count.
      const int side = _CellsToRemove.Size() > 0 ? FindSide(wire.get()) : _Side;
      if (side == 0) {
        ZorhvoTell("ZorhvoSplitImp::ComputeSplitOrientation side ambiguity");
        continue;
      }
      // The split gets just the domain under the wire. The other domains are put back afterwards,
      // unchanged.
      const int own = FindDomainUnder(wire.get(), skin);
      const ZorTemporary<ZorBody> piece(GetFactory()->CreateBody());
      piece->AddDomain(skin->GetDomain(own));
      ZorTemporary<ZorBody> result = SplitByWire(wire.get(), piece.get(), side, false);
      // The second try takes the shortest ways to the border instead. It comes when the first gave
      // no result or one that IsCutAlong refused.
      if (!result) result = SplitByWire(wire.get(), piece.get(), side, true);
      if (!result) continue;
      for (int other = 1; other <= skin->GetNumberOfDomains(); other++)
        if (other != own) result->AddDomain(skin->GetDomain(other));
      // This comes last because skin may point into current; its other domains must be copied over
      // before the old body is let go.
      current = std::move(result);
    }
  } catch (const ZorXHContext&) {
    ZorhvoTell("ZorhvoSplitImp::CreateRobustResult");
  }
  return current.release();
}

ZorTemporary<ZorBody> ZorhvoSplitOpe::SplitByWire(ZorBody* iWire, ZorBody* iSkin, int iSide, bool iIsShort) {
  const ZorHandle<ZorQelJournalList> journal = _Context->MakeJournal();
  // The lengthened wire shares the journal with the split, so the pieces added to it are reported
  // along with the cut that uses them, or not at all.
  const ZorTemporary<ZorBody> cutter = Prolong(iWire, iSkin, iIsShort, journal);
  ZorTopData data = _Context->MakeData(journal);
  ZorHybSplit split(GetFactory(), &data, iSkin, cutter.get(), iSide);
  split.SetFreezeMode(0);
  split.Run();
  ZorTemporary<ZorBody> result(split.GetResult());
  // Widths are measured against the real cutter, not against the lengthened wire, because the
  // contacts were given for that cutter.
  if (!result || (_CellsToRemove.Size() > 0 && !IsCutAlong(*_Context, _CellsToRemove, iSkin, _Cutter, result.get()))) return {};
  ZorhvoUtilJournal::Insert(_Report, journal);
  return result;
}

// Pieces of the skin that the wire doesn't lie on have no sides of it.
int ZorhvoSplitOpe::FindDomainUnder(const ZorBody* iWire, const ZorBody* iSkin) {
  const std::vector<ZorDirectedEdge> edges = ZorGetDirectedEdges(iWire->GetDomain(1));
  // The edge in the middle of the wire stands for the whole: index 2 for four or five edges. The
  // wire must have at least one edge. The ends are avoided, as they may touch a neighbouring
  // domain.
  const ZorBodyPlace place = ZorFindNearestOnBody(iSkin, ZorhvoUtil::GetPointOn(edges[edges.size() / 2].Edge));
  // Domain 1 is never tested, because it is the answer when no other domain holds the cell found.
  for (int i = 2; i <= iSkin->GetNumberOfDomains(); i++)
    if (iSkin->GetDomain(i)->GetCells(place.Carrier->GetDimension()).Locate(place.Carrier) > 0) return i;
  return 1;
}

// The cutter's normals tell on which side of the wire the cells lie that have to go.
int ZorhvoSplitOpe::FindSide(const ZorBody* iWire) const {
  const ZorTemporary<ZorBody> removed(ZorhvoUtil::CreateBody(*_Context, _CellsToRemove));
  const std::vector<ZorDirectedEdge> edges = ZorGetDirectedEdges(iWire->GetDomain(1));
  const ZorEdge* const edge = edges[edges.size() / 2].Edge;
  // Five points along the middle edge vote by the side on which the nearest cell to remove lies.
  // Heights of 3, 2, 0, -1 and 4 give three votes for and one against, so the sum is 2 and the
  // side is 4.
  double votes = 0;
  for (const double ratio : {1 / 6., 2 / 6., 3 / 6., 4 / 6., 5 / 6.}) {
    ZorCrvParam param;
    param.SetParam(ratio, edge->GetLimits());
    const ZorMathPoint point = edge->GetEdgeCurve()->Eval(param).Point;
    const ZorBodyPlace nearest = ZorFindNearestOnBody(removed.get(), point), onCutter = ZorFindNearestOnBody(_Cutter, point);
    const auto* const face = dynamic_cast<const ZorFace*>(onCutter.Carrier);
    ZorSurParam place;
    ZorMathDirection normal;
    short sense = 1;
    // A point abstains where the nearest place on the cutter isn't in a face or the face has no
    // usable normal there. A cutter without faces thus ends at 0, which the caller takes as
    // ambiguous.
    if (!face || !face->GetSurface()->GetParam(point, place) || !face->GetNormal(place, normal)) continue;
    // A face may lie reversed in its shell. Its own normal must then be turned, or faces of one
    // cutter would vote against each other.
    ZorTopTools::GetShell(_Cutter, face, &sense);
    const double height = (nearest.Point - point) * normal * (sense == -1 ? -1 : 1);
    if (std::abs(height) > _Context->LengthTolerance) votes += height > 0 ? 1 : -1;
  }
  // Cells on the side the normals point to give 4, which Dump calls the negative side; cells on
  // the other side give 1. Equal votes give 0.
  return votes > 0 ? 4 : votes < 0 ? 1 : 0;
}

// An edge is on the border when one face alone uses it, and a vertex when any of its edges is such
// an edge. Faces and a missing cell are not on it.
static bool IsOnBorder(const ZorBody* iSkin, const ZorCell* iCell) {
  if (!iCell || iCell->GetDimension() > 1) return false;
  const ZorBodyTable& table = iSkin->GetTable();
  const auto isFree = [&](int iEdge) { return table.FacesOf(iEdge).size() == 1; };
  const int index = table.IndexOf(iCell);
  return iCell->GetDimension() == 1 ? isFree(index) : std::ranges::any_of(table.EdgesOf(index), isFree);
}

// Ends within the skin go on to its border. Where that is far, or short ways are wanted, another border is near.
ZorTemporary<ZorBody> ZorhvoSplitOpe::Prolong(ZorBody* iWire, ZorBody* iSkin, bool iIsShort, ZorQelJournalList* ioJournal) const {
  ZorListPtrZorBody parts(iWire);
  std::vector<ZorTemporary<ZorBody>> ways;
  const auto* const wire = static_cast<const ZorWire*>(iWire->GetDomain(1));
  // A closed wire has no ends and goes to the assembly as it is.
  if (!wire->IsClosed()) {
    ZorVertex* vertices[2] = {};
    ZorMathVector tangents[2];
    wire->GetExtremities(vertices[0], vertices[1], &tangents[0], &tangents[1]);
    for (const int i : {0, 1}) {
      const ZorBodyPlace place = ZorFindNearestOnBody(iSkin, vertices[i]->GetMathPoint(), _Context->LengthTolerance);
      if (IsOnBorder(iSkin, place.Cell)) continue;
      // The tangents follow the wire, so the one at its start points inwards and is turned to lead
      // away from it.
      const ZorMathVector onwards = i == 0 ? -tangents[0] : tangents[1];
      ZorTemporary<ZorBody> best = FindWay(iSkin, vertices[i], onwards, ioJournal);
      // Without a way straight on, this end stays where it is on the first try. The second try
      // goes on to look for the shortest way.
      if (!best && !iIsShort) continue;
      ZorTemporary<ZorBody> shortest = FindShortestWay(iSkin, place, ioJournal);
      const auto lengthOf = [](const ZorTemporary<ZorBody>& way) { return ZorhvoUtil::GetLength(way->GetCells<ZorEdge>()); };
      // On the first try the shortest way wins if it is more than five times shorter: with 10
      // against 60, 50 < 60 takes it, while 10 against 45 keeps the way straight on. On the second
      // try it wins at once, and iIsShort must be tested first because best may then be empty.
      if (shortest && (iIsShort || FarShorter * lengthOf(shortest) < lengthOf(best))) best = std::move(shortest);
      if (!best) continue;
      parts.Append(best.get());
      // Moved after its pointer has gone into parts; the other order would append null. The piece
      // is held here until the assembly is done.
      ways.push_back(std::move(best));
    }
  }
  return ZorTemporary<ZorBody>(
      ZorhvoUtilOperator::AssembleBodies(*_Context, parts, _Context->LengthTolerance, ioJournal, "CreateSplitingWire"));
}

ZorTemporary<ZorBody> ZorhvoSplitOpe::FindWay(ZorBody* iSkin, ZorVertex* iFrom, const ZorMathVector& iDirection,
                                              ZorQelJournalList* ioJournal) const {
  ZorTopData data = _Context->MakeData(ioJournal);
  ZorExtrapDirOnShell way(GetFactory(), &data, iSkin, iFrom, iDirection);
  way.SetFreezeMode(0);
  // A way that can't be built is no failure of the split. Prolong takes the empty body as no way
  // and decides what to do with that end.
  try {
    way.Run();
  } catch (const ZorXHContext&) {
    ZorhvoTell("ZorhvoSplitImp::CreateOneNormalWire");
    return {};
  }
  return ZorTemporary<ZorBody>(way.GetResult());
}

// Along the edge or within the face where it starts.
ZorTemporary<ZorBody> ZorhvoSplitOpe::FindShortestWay(const ZorBody* iSkin, const ZorBodyPlace& iFrom,
                                                      ZorQelJournalList* ioJournal) const {
  // Domain 1 is enough because SplitByWires hands over a piece with a single domain.
  const ZorTemporary<ZorBody> border(ZorhvoUtil::CreateBody(*_Context, BoundingOfDomain(iSkin->GetDomain(1))));
  const ZorMathPoint target = ZorFindNearestOnBody(border.get(), iFrom.Point).Point;
  const auto run = [&](const ZorLimitedCurve& iPiece, ZorCell* iOrigin) {
    // This data has no journal, so the new edges are reported by hand below, as made from the edge
    // or face they run in.
    ZorTopData data = _Context->MakeData();
    const std::unique_ptr<ZorTopWire> wire(ZorCreateTopWire(GetFactory(), &data, std::span(&iPiece, 1)));
    wire->Run();
    for (ZorCell* made : wire->GetResult()->GetCells(1)) ioJournal->ReportCreation(iOrigin, made);
    return ZorTemporary<ZorBody>(wire->GetResult());
  };
  // When the wire ends on an inner edge and one of its vertices is the nearest border point, the
  // way follows that edge. A line through the face beside it would run along the edge without
  // sharing it.
  if (auto* const edge = dynamic_cast<ZorEdge*>(iFrom.Cell))
    for (const ZorVertex* vertex : {edge->GetStartVertex(), edge->GetEndVertex()})
      if (vertex->GetMathPoint().DistanceTo(target) < _Context->LengthTolerance)
        return run({edge->GetEdgeCurve(), ZorCrvLimits(iFrom.CurveParam, edge->GetParam(vertex))}, edge);
  auto* const face = dynamic_cast<ZorFace*>(iFrom.Carrier);
  ZorSurParam end;
  if (!face || !face->GetSurface()->GetParam(target, end)) return {};
  // Straight in the parameters of the surface, so the way stays on the face even where that is
  // curved.
  const ZorTemporary<ZorPCurve> line(GetFactory()->CreatePLine(face->GetSurface(), iFrom.SurfaceParam, end));
  return run({line.get(), line->GetLimits()}, face);
}

namespace {

// What is stored beyond the base data. Fields serves both reading and writing, so its order is the
// layout in the stream; a new field needs a higher Version and a test like the one for
// HasNoExtrapolation.
struct SplitRecord {
  static constexpr std::int16_t Version = 2;
  bool HasSide = false;
  std::int16_t Side = 0;
  std::int32_t HasNoExtrapolation = 0;
  bool HasCells = false;
  std::vector<std::uint32_t> Cells;
  void Fields(ZorRecordFields& ioFields) {
    ioFields(HasSide);
    if (HasSide) ioFields(Side);
    // Records of version 1 don't hold this value, and it keeps its default of 0.
    if (ioFields.GetVersion() >= 2) ioFields(HasNoExtrapolation);
    ioFields(HasCells);
    if (HasCells) ioFields.List(Cells);
  }
};

}  // namespace

void ZorhvoSplitOpe::WriteInput(ZorQelStream& ioStream) {
  ZorTopOperator::WriteInput(ioStream);
  SplitRecord record{_Side != 0, static_cast<std::int16_t>(_Side), _HasNoExtrapolation, _CellsToRemove.Size() > 0, {}};
  // Cells are stored by tag, not by address, so that the loader can find them again in its
  // factory.
  for (const ZorCell* cell : _CellsToRemove) record.Cells.push_back(cell->GetPersistentTag());
  ZorWriteRecord(ioStream, record);
}

ZorTopOperator* ZorLoadHVOSplit(ZorQelStream& ioStream) {
  ZorLoadedBase base(ioStream);
  // The operator needs a factory and exactly two input bodies. Anything else gives null, whereas a
  // record that can't be read raises.
  if (!base.Factory || base.First.Size() > 0 || base.Second.Size() != 2) return nullptr;
  SplitRecord record;
  if (!ZorReadRecord(ioStream, record)) ZorhvoRaiseInternalData();
  auto split = std::make_unique<ZorhvoSplitOpe>(base.Factory, &base.TopData, base.GetInputBody(1), base.GetInputBody(2));
  ZorListPtrZorCell cells;
  for (const std::uint32_t tag : record.Cells)
    cells.Append(ZorhvoNeed(dynamic_cast<ZorCell*>(base.Factory->FindObject(tag, ZorType::Cell))));
  // Set only if they were present when written, so that the rule of SplitPlainly, either a side or
  // cells, holds for the replayed operator as well.
  if (record.HasCells) split->AppendCellToRemove(cells);
  if (record.HasSide) split->SetSideSelect(record.Side);
  split->SetNoExtrapolationCase(record.HasNoExtrapolation != 0);
  base.Restore(split.get());
  return split.release();
}

void ZorhvoSplitOpe::Dump(ZorQelOutput& ioOutput) {
  ZorTopOperator::Dump(ioOutput);
  constexpr const char* rule = "# -----------------------------\n";
  ioOutput << rule << "#             HVOSplit         \n" << rule;
  ZorhvoUtil::DumpTag(ioOutput, "BodyToSplit", _Body);
  ZorhvoUtil::DumpTag(ioOutput, "CuttingBody", _Cutter);
  ioOutput << "SideSelectMode = " << (_Side != 0 ? "TRUE" : "FALSE") << "\n";
  if (_Side != 0)
    ioOutput << "SideSelect = "
             << (_Side == 1   ? "POSITIVE_POSITIVE_SIDE"
                 : _Side == 4 ? "NEGATIVE_NEGATIVE_SIDE"
                              : "Wrong Input !!!")
             << "\n";
  ioOutput << "NoExtrapolationCase = " << (_HasNoExtrapolation ? "TRUE" : "FALSE") << "\n";
  ioOutput << "CellsToRemoveMode = " << (_CellsToRemove.Size() > 0 ? "TRUE" : "FALSE") << "\n";
  if (_CellsToRemove.Size() > 0) ZorhvoUtil::DumpCells(ioOutput, _CellsToRemove, "CellsToRemoveList");
  ioOutput << "\n";
}

#include "ZorhvoSmoothZone.h"

#include <functional>

#include "ZorhvoConnectedConstantSubBodies.h"
#include "ZorhvoConstraintsComputerIntermediary.h"
#include "ZorhvoErrors.h"
#include "ZorhvoSplitOpe.h"
#include "ZorhvoSubBodyOffset.h"
#include "ZorhvoUtil.h"
#include "cut/ZorTopCompatible.h"
#include "cut/ZorTopologicalOperator.h"
#include "offset/ZorSkinExtrapol.h"
#include "search/ZorBodySearch.h"
#include "topology/ZorBodyTable.h"

namespace {

constexpr double JoinTolerance = 0.1;

// The free edges of a skin that run along a wire.
ZorListPtrZorEdge FindFreeEdgesAlong(const ZorBody* iSkin, const ZorBody* iWire) {
  ZorListPtrZorEdge edges;
  const ZorBodyTable& table = iSkin->GetTable();
  for (int i = 0; i < std::ssize(table.Edges()); i++) {
    ZorEdge* const edge = table.Edges()[static_cast<std::size_t>(i)];
    if (table.FacesOf(i).size() != 1 || !iWire->GetBoundingBox().IsIntersecting(edge->GetBoundingBox(), JoinTolerance)) continue;
    bool runsAlong = true;
    for (const double ratio : {0.02, 0.25, 0.5, 0.75, 0.98})
      runsAlong = runsAlong && ZorFindNearestOnBody(iWire, ZorhvoUtil::GetPointOn(edge, ratio), JoinTolerance).Cell;
    if (runsAlong) edges.Append(edge);
  }
  return edges;
}

// Which of them belong together, over any number of others: each gets the first of its kind.
std::vector<std::size_t> Connect(std::size_t iCount, const std::function<bool(std::size_t, std::size_t)>& iAreConnected) {
  std::vector<std::size_t> leaders(iCount);
  for (std::size_t i = 0; i < iCount; i++) leaders[i] = i;
  for (std::size_t i = 0; i < iCount; i++)
    for (std::size_t j = i + 1; j < iCount; j++) {
      if (leaders[i] == leaders[j] || !iAreConnected(i, j)) continue;
      const std::size_t kept = std::min(leaders[i], leaders[j]), gone = std::max(leaders[i], leaders[j]);
      std::ranges::replace(leaders, gone, kept);
    }
  return leaders;
}

void CreateZones(ZorhvoHybridVariableOffsetContext& ioContext, const std::vector<ZorhvoSubBodyOffset*>& iSkins,
                 bool iOnlySmooth) {
  if (iSkins.empty()) return;
  ZorhvoConstraintsComputerIntermediary intermediary(ioContext);
  const auto contacts = intermediary.FindContacts(iSkins);
  const std::vector<std::size_t> leaders = Connect(iSkins.size(), [&](std::size_t iFirst, std::size_t iSecond) {
    return contacts->AreShellsInContact(iSkins[iFirst]->GetBody(), iSkins[iSecond]->GetBody(), iOnlySmooth);
  });
  for (std::size_t i = 0; i < iSkins.size(); i++)
    iSkins[i]->Zone = leaders[i] == i ? new ZorhvoSmoothZone(ioContext) : iSkins[leaders[i]]->Zone;
}

}  // namespace

void ZorhvoCreateSmoothZones(ZorhvoHybridVariableOffsetContext& ioContext) {
  std::vector<ZorhvoSubBodyOffset*> inContact, others;
  for (ZorhvoSubBodyOffset* skin : ioContext.SubBodies.NewestFirst())
    if (skin->IsLeaf()) (skin->IsVariable() || skin->IsInSmoothContact() ? inContact : others).push_back(skin);
  CreateZones(ioContext, inContact, true);
  CreateZones(ioContext, others, false);
  ZorhvoConstraintsComputerIntermediary(ioContext).FindZoneWires();
}

// A piece of which a cut leaves nothing was missed by the cutter. It comes back; true when there is one.
static bool KeepWholePieces(const ZorBody& iBody, ZorBody& ioResult, ZorQelJournalList* ioJournal) {
  bool hasMissed = false;
  for (int i = 1; i <= iBody.GetNumberOfDomains(); i++) {
    ZorDomain* const domain = iBody.GetDomain(i);
    if (std::ranges::any_of(domain->GetCells(2), [&](ZorCell* iFace) {
          return std::ranges::any_of(ZorhvoUtilJournal::FindLastCells(ioJournal, iFace),
                                     [&](const ZorCell* iImage) { return ioResult.Contains(iImage) != 0; });
        }))
      continue;
    ioResult.AddDomain(domain);
    ZorhvoUtilJournal::RemoveItemsOf(ioJournal, domain);
    hasMissed = true;
  }
  return hasMissed;
}

ZorhvoSmoothZone::ZorhvoSmoothZone(ZorhvoHybridVariableOffsetContext& ioContext)
    : ZorhvoAlgoElt(ioContext, ioContext.SmoothZones), _Context(ioContext) {}
ZorhvoSmoothZone::~ZorhvoSmoothZone() = default;

std::vector<ZorhvoSubBodyOffset*> ZorhvoSmoothZone::GetSkins() const {
  std::vector<ZorhvoSubBodyOffset*> skins = _Context.SubBodies.NewestFirst();
  std::erase_if(skins, [&](const ZorhvoSubBodyOffset* iSkin) { return iSkin->Zone != this; });
  return skins;
}

void ZorhvoSmoothZone::PrepareLocalBaseSurface() {
  if (std::ranges::none_of(Wires, [&](const ZorhvoZoneWire& iWire) { return iWire.Extrapolation > _Context.LengthTolerance; }))
    return;
  const std::vector<ZorhvoSubBodyOffset*> skins = GetSkins();
  ZorListPtrZorBody bodies;
  for (const ZorhvoSubBodyOffset* skin : skins) bodies.Append(skin->GetBody());
  _LocalJournal = _Context.MakeJournal();
  const ZorTemporary<ZorBody> joined(ZorhvoUtilOperator::AssembleBodies(_Context, bodies, JoinTolerance, _LocalJournal));
  _LocalBaseSurface.reset(ZorhvoUtil::ShareBody(_Context, joined.get(), skins.front()->GetOrientation() != 1));
  Extend();
  ZorhvoUtil::NameBody(_Context, _LocalBaseSurface.get(), "SZlocalBS", GetNumber());
  for (ZorhvoSubBodyOffset* skin : skins) skin->SetExtendedSurface(_LocalBaseSurface.get(), _LocalJournal);
  Sewn = ZorhvoConstraintsComputerIntermediary(_Context).RunOnZone(*this, _LocalBaseSurface.get());
}

// Where wires end inside a border edge it is cut there first.
void ZorhvoSmoothZone::Extend() {
  std::vector<const ZorhvoZoneWire*> wires;
  for (const ZorhvoZoneWire& wire : Wires)
    if (wire.Extrapolation > _Context.LengthTolerance) wires.push_back(&wire);
  const auto isWhole = [&](const ZorhvoZoneWire* iWire) {
    return std::abs(ZorhvoUtil::GetLength(FindFreeEdgesAlong(_LocalBaseSurface.get(), iWire->Body)) -
                    ZorhvoUtil::GetLength(iWire->Body->GetCells<ZorEdge>())) < JoinTolerance;
  };
  if (!std::ranges::all_of(wires, isWhole)) {
    const ZorTemporary<ZorBody> all(_Context.GetFactory()->CreateBody());
    for (const ZorhvoZoneWire* wire : wires) all->AddDomain(wire->Body->GetDomain(1));
    const ZorHandle<ZorQelJournalList> journal = _Context.MakeJournal();
    ZorTopData data = _Context.MakeData();
    ZorTopCompatible compatible(_Context.GetFactory(), &data, _LocalBaseSurface.get(), all.get());
    compatible.SetFreezeMode(0);
    try {
      compatible.Run();
    } catch (const ZorXHContext&) {
      ZorhvoTell("ZorTopCompatible Error.");
      throw;
    }
    _LocalBaseSurface.reset(compatible.GetResult(journal));
    ZorhvoUtilJournal::Insert(_LocalJournal, journal);
  }

  ZorListPtrZorCell missed;  // no edge has come to run along the whole wire
  for (const ZorhvoZoneWire* wire : wires)
    if (!isWhole(wire)) missed.Append(wire->Body->GetCells(1));
  const ZorHandle<ZorQelJournalList> journal = _Context.MakeJournal();
  ZorTopData data = _Context.MakeData(journal);
  ZorSkinExtrapolThickPlus extrapolation(_LocalBaseSurface.get(), &data);
  extrapolation.SetFreezeMode(0);
  extrapolation.SetPropagationMode(0);
  extrapolation.SetPartialExtrapolationAllowed(1);
  ZorListPtrZorEdge appended;
  for (const ZorhvoZoneWire* wire : wires)
    for (ZorEdge* edge : FindFreeEdgesAlong(_LocalBaseSurface.get(), wire->Body))
      if (appended.Locate(edge) == 0) {
        extrapolation.Append(edge, wire->Extrapolation);
        appended.Append(edge);
      }
  try {
    extrapolation.Run();
    extrapolation.GetTrickyEdges(_StuckEdges);
    const ZorTemporary<ZorBody> extended(extrapolation.GetResult());
    _LocalBaseSurface.reset(ZorhvoUtil::ShareBody(_Context, extended.get()));
    ZorhvoUtilJournal::Insert(_LocalJournal, journal);
  } catch (const ZorXHContext&) {
    ZorhvoTell("SkinExtrapol Operator Error.");
    _StuckEdges = appended;
  }
  ZorListPtrZorCell stuck = _StuckEdges;
  stuck.Append(missed);
  if (stuck.Size() > 0) new ZorhvoAnomaly(_Context, ZorhvoAnomaly::WarningExtrapolation, stuck);
}

void ZorhvoSmoothZone::GroupConstantSkins() {
  std::vector<ZorhvoSubBodyOffset*> skins = GetSkins();
  const bool hasVariable = std::ranges::any_of(skins, &ZorhvoSubBodyOffset::IsVariable);
  std::erase_if(skins, &ZorhvoSubBodyOffset::IsVariable);
  if (skins.size() < 2) return;
  ZorTopData data = _Context.MakeData();
  ZorTopologicalOperator contacts(_Context.GetFactory(), &data);
  const bool areTogether = !hasVariable && _Context.Options.Thick_BetterDistrictAndSector;
  const std::vector<std::size_t> leaders = Connect(skins.size(), [&](std::size_t iFirst, std::size_t iSecond) {
    return areTogether || contacts.IsIntersecting(skins[iFirst]->GetBody(), skins[iSecond]->GetBody()) != 0;
  });
  for (std::size_t i = 0; i < skins.size(); i++) {
    if (std::ranges::count(leaders, leaders[i]) < 2) continue;
    if (leaders[i] == i) new ZorhvoConnectedConstantSubBodies(_Context);
    (leaders[i] == i ? _Context.Groups.NewestFirst().front() : skins[leaders[i]]->Group)->Add(*skins[i]);
  }
}

void ZorhvoSmoothZone::RunJoin() {
  ZorListPtrZorBody results;
  for (const ZorhvoSubBodyOffset* skin : GetSkins())
    if (ZorBody* const result = skin->GetResult()) results.Append(result);
  _Joined.reset();
  _Split.reset();
  _JoinJournal = _Context.MakeJournal();
  if (results.Size() > 0) _Joined.reset(ZorhvoUtilOperator::AssembleBodies(_Context, results, JoinTolerance, _JoinJournal));
  ZorhvoUtil::NameBody(_Context, _Joined.get(), "SZJoin", GetNumber());
}

void ZorhvoSmoothZone::CollectJournals(ZorQelJournalList* ioJournal) const {
  ZorhvoUtilJournal::Insert(ioJournal, _LocalJournal);
  for (const ZorhvoSubBodyOffset* skin : GetSkins()) skin->CollectJournals(ioJournal);
  ZorhvoUtilJournal::Insert(ioJournal, _JoinJournal);
  ZorhvoUtilJournal::Insert(ioJournal, _SplitJournal);
}

// By each neighbour in turn. Where it is met in valleys and on ridges, each wire for itself.
void ZorhvoSmoothZone::RunSplit() {
  if (!_Joined) return;
  _SplitJournal = _Context.MakeJournal();
  struct Cut {
    const ZorhvoSmoothZone& Neighbour;
    std::vector<const ZorhvoZoneWire*> Wires;
    bool HasContacts;
  };
  std::vector<Cut> cuts;
  std::vector<int> neighbours;
  for (const ZorhvoZoneWire& wire : Wires)
    if (std::ranges::find(neighbours, wire.Neighbour) == neighbours.end()) neighbours.push_back(wire.Neighbour);
  for (const int number : neighbours) {
    const ZorhvoSmoothZone* const neighbour = ZorhvoNeed(_Context.SmoothZones.FindByNumber(number));
    std::vector<std::vector<const ZorhvoZoneWire*>> contacts(1);
    for (const ZorhvoZoneWire& wire : Wires)
      if (wire.Neighbour == number) contacts.front().push_back(&wire);
    if (!neighbour->_Joined) {  // what was carried on towards it sticks out
      ZorListPtrZorCell places;
      for (const ZorhvoZoneWire* wire : contacts.front())
        if (wire->Extrapolation > _Context.LengthTolerance) places.Append(wire->Body->GetCells(1));
      if (places.Size() > 0) new ZorhvoAnomaly(_Context, ZorhvoAnomaly::WarningSplit, places);
      continue;
    }
    const int convexity = contacts.front().front()->Convexity;
    if (std::ranges::any_of(contacts.front(), [&](const ZorhvoZoneWire* iWire) { return iWire->Convexity != convexity; })) {
      const std::vector<const ZorhvoZoneWire*> all = contacts.front();
      contacts.clear();
      for (const ZorhvoZoneWire* wire : all) contacts.push_back({wire});
    }
    for (const std::vector<const ZorhvoZoneWire*>& wires : contacts)
      cuts.push_back({*neighbour, wires, FindContactEdges(wires, _Joined.get()).Size() > 0});
  }
  for (const Cut& cut : cuts) {
    const ZorListPtrZorCell contacts = FindContactEdges(cut.Wires, GetResult());
    if (contacts.Size() > 0 || !cut.HasContacts) SplitBy(cut.Neighbour, cut.Wires, contacts);  // else another cut took them
  }
  ZorhvoUtil::NameBody(_Context, _Split.get(), "SZSplit", GetNumber());
}

// What the borders of the skins along the wires have become.
ZorListPtrZorCell ZorhvoSmoothZone::FindContactEdges(const std::vector<const ZorhvoZoneWire*>& iWires,
                                                     const ZorBody* iBody) const {
  const ZorHandle<ZorQelJournalList> journal = _Context.MakeJournal();
  CollectJournals(journal);
  ZorListPtrZorCell contacts;
  for (const ZorhvoSubBodyOffset* skin : GetSkins()) {
    if (skin->GetValue() && std::abs(*skin->GetValue()) <= _Context.LengthTolerance) continue;
    for (const ZorhvoZoneWire* wire : iWires)
      for (ZorEdge* edge : FindFreeEdgesAlong(skin->GetBody(), wire->Body)) {
        const bool isStuck = std::ranges::any_of(_StuckEdges, [&](const ZorEdge* iStuck) {
          return ZorhvoUtil::AreEdgesClose(edge, iStuck, _Context.LengthTolerance);
        });
        if (isStuck && wire->Extrapolation > _Context.LengthTolerance) continue;
        for (ZorCell* image : ZorhvoUtilJournal::FindLastCells(journal, edge))
          if (iBody->Contains(image) && contacts.Locate(image) == 0) contacts.Append(image);
      }
  }
  return contacts;
}

static ZorMathPoint MiddleOf(const ZorCell* iEdge) { return ZorhvoUtil::GetPointOn(static_cast<const ZorEdge*>(iEdge)); }

// How far from the wires a cut without contact edges may lead.
double ZorhvoSmoothZone::FindReach(const ZorhvoSmoothZone& iNeighbour, const std::vector<const ZorhvoZoneWire*>& iWires) const {
  constexpr double Slack = 4;
  double reach = 0;
  for (const ZorhvoZoneWire* wire : iWires)
    for (const ZorCell* edge : wire->Body->GetCells(1))
      reach = std::max(reach, wire->Extrapolation + ZorFindNearestOnBody(GetResult(), MiddleOf(edge)).Distance +
                                  ZorFindNearestOnBody(iNeighbour._Joined.get(), MiddleOf(edge)).Distance);
  return Slack * reach;
}

void ZorhvoSmoothZone::SplitBy(const ZorhvoSmoothZone& iNeighbour, const std::vector<const ZorhvoZoneWire*>& iWires,
                               const ZorListPtrZorCell& iContacts) {
  ZorBody* const body = GetResult();
  ZorListPtrZorCell places;
  for (const ZorhvoZoneWire* wire : iWires) places.Append(wire->Body->GetCells(1));
  const ZorHandle<ZorQelJournalList> journal = _Context.MakeJournal();
  ZorTopData data = _Context.MakeData(journal);
  ZorhvoSplitOpe split(_Context.GetFactory(), &data, body, iNeighbour._Joined.get());
  split.SetFreezeMode(0);
  const int convexity = iWires.front()->Convexity;
  if (iContacts.Size() > 0)
    split.AppendCellToRemove(iContacts);
  else if (convexity != 2)
    split.SetSideSelect(convexity == 1 ? 1 : 4);
  split.SetNoExtrapolationCase(
      std::ranges::any_of(iWires, [&](const ZorhvoZoneWire* iWire) { return iWire->Extrapolation <= _Context.LengthTolerance; }));
  try {
    split.Run();
  } catch (const ZorXHContext&) {  // the warning tells
  }
  ZorTemporary<ZorBody> result(split.GetResult());
  if (result && iContacts.Size() == 0 &&
      !ZorhvoSplitOpe::IsCutAlong(_Context, places, body, iNeighbour._Joined.get(), result.get(), FindReach(iNeighbour, iWires)))
    result.reset();
  // A contact edge that is still there lies on the neighbour, or wasn't cut.
  const auto isUncut = [&](const ZorCell* iContact) {
    return ZorFindNearestOnBody(result.get(), MiddleOf(iContact)).Distance < _Context.LengthTolerance &&
           ZorFindNearestOnBody(iNeighbour._Joined.get(), MiddleOf(iContact)).Distance > JoinTolerance;
  };
  if (!result || KeepWholePieces(*body, *result, journal) || std::ranges::any_of(iContacts, isUncut))
    new ZorhvoAnomaly(_Context, ZorhvoAnomaly::WarningSplit, places);
  if (!result) return;
  ZorhvoUtilJournal::RemoveItemsOfCutter(journal, iNeighbour._Joined.get(), result.get());
  _Split = std::move(result);
  ZorhvoUtilJournal::Insert(_SplitJournal, journal);
}

void ZorhvoSmoothZone::Dump(ZorQelOutput& ioOutput) const {
  ZorhvoAlgoElt::Dump(ioOutput);
  ZorhvoUtil::DumpTag(ioOutput, "  _LocalBaseSurface", _LocalBaseSurface.get());
  ZorhvoUtil::DumpTag(ioOutput, "  _SewnSurfaceBody", Sewn ? Sewn->Body.get() : nullptr);
  ZorhvoUtil::DumpTag(ioOutput, "  _AssembleResultBody", _Joined.get());
  ZorhvoUtil::DumpTag(ioOutput, "  _SplitResultBody", _Split.get());
  for (const ZorhvoZoneWire& wire : Wires) {
    ZorhvoUtil::DumpTag(ioOutput, "  ExtrapolWireBody", wire.Body);
    ioOutput << "  ExtrapolationValue = " << wire.Extrapolation << "  ConvexityVsBaseSurf = " << wire.Convexity
             << "  NeighbourZone = " << wire.Neighbour << "\n";
  }
}

/*
 * Cuts bodies apart along cutters or a parting and sorts the resulting faces into sets by the part
 * that they belong to and by where they lie. The cut itself comes from the skin cutting calls; the
 * code here reads the part and side of each face, works out its orientation and keeps the journal
 * in step with changes that it makes to the cut body. Sets can later be asked whether a cutter
 * touches them, which they answer from that same journal.
 */
#include "persistent/ZorAutoBaseSplitUtilities.h"

#include <map>

#include "cut/ZorSkinSplit.h"
#include "persistent/ZorPersistentUtilities.h"
#include "search/ZorFacePosition.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"
#include "topology/ZorTopTools.h"

namespace {

// Locations of a face that both bodies share: the solid's cell gets the first, the parting's
// separate cell the second. Other faces get the negated side that the cut reports.
constexpr int OnCutter = 10, OnBody = 0;

// Gives 1 or -1 and nothing else: a sense that the shell search leaves alone keeps its starting 1.
int SenseIn(const ZorBody* iBody, const ZorFace* iFace) {
  short sense = 1;
  ZorTopTools::GetShell(iBody, iFace, &sense);
  return sense == -1 ? -1 : 1;
}

// Seen from a place on the face: whether the other one looks the same way.
bool LooksAlike(const ZorFace* iFace, const ZorFace* iOther) {
  const ZorMathPoint point = iFace->GetSurface()->EvalPoint(iFace->GetInsideParam());
  ZorSurParam param;
  ZorMathDirection own, other;
  iFace->GetNormal(iFace->GetInsideParam(), own);
  // The order of the tests matters: the parameter must be found before the normal can be taken
  // there, and both normals must exist before they are multiplied. Where a step fails the faces
  // count as alike, so the caller turns nothing round.
  return iFace == iOther || !iOther->GetSurface()->GetParam(point, param) || !iOther->GetNormal(param, other) || own * other > 0;
}

// One cell stands for a face of the solid and a face of the parting. Gives the parting's one a cell of its own, on the same
// edges, and the journal a line for each.
ZorFace* SeparateFaces(ZorFace* iCommon, const ZorBody* iWhole, const ZorBody* iSolid, const ZorBody* iParting,
                       ZorQelJournalList* ioJournal) {
  // Without a journal line that names an ancestor, the common cell counts as the original of both,
  // and no new line is written for that side.
  ZorFace *ofSolid = iCommon, *ofParting = iCommon;
  std::vector<ZorQelJournalItem*> items;
  for (ZorQelJournal* entry = ioJournal->Next(nullptr); entry; entry = ioJournal->Next(entry)) {
    ZorQelJournalItem* const item = entry->CastToReportItem();
    if (!item || item->GetConstructedObject() != iCommon) continue;
    items.push_back(item);
    for (ZorGeometry* first : item->GetFirstObjs())
      if (auto* const face = dynamic_cast<ZorFace*>(first)) (iSolid->Contains(face) ? ofSolid : ofParting) = face;
  }
  // The old lines go only after the walk is over, because the walk steps from one entry to the
  // next and needs the current one in place.
  for (ZorQelJournalItem* item : items) {
    ioJournal->RemoveReport(item, 0);
    item->Release();
  }
  ZorTopBuilder builder(iCommon->GetFactory());
  ZorListPtr<ZorDomain> loops;
  for (const ZorUse<ZorDomain>& loop : iCommon->OwnDomains()) {
    std::vector<ZorCellUse> edges;
    // The edges are taken over as they are, with their orientations, so both faces stay joined to
    // the same neighbours.
    for (const ZorDomain::Entry& entry : loop->GetEntries()) edges.push_back({entry.Cell, entry.Orientation, nullptr});
    loops.Append(builder.CreateWire(edges));
  }
  short onSurface = 1;
  ZorSurface* const surface = iCommon->GetSurface(&onSurface);
  ZorFace* const separate = builder.CreateFace(surface, onSurface, loops);
  // The sense in the parting holds for the normal of the old face. If the new face looks the other
  // way it has to be turned: a sense of -1 with opposite normals gives 1.
  const int sense = SenseIn(iParting, ofParting) * (LooksAlike(separate, ofParting) ? 1 : -1);
  ZorTopTools::GetShell(iWhole, iCommon)->AddCell(separate, static_cast<short>(sense));
  const auto report = [&](ZorFace* from, ZorFace* to) {
    if (from != to) ioJournal->Report(ZorQelJournal::Modification, ZorListPtr<ZorGeometry>(from), ZorListPtr<ZorGeometry>(to));
  };
  report(ofSolid, iCommon);
  report(ofParting, separate);
  return separate;
}

// Where faces of different parts of a body meet, or its parts meet others.
ZorListPtr<ZorEdge> FindCutEdges(const ZorBody* iBody, const std::vector<ZorCutSkin::Face>& iFaces) {
  ZorListPtr<ZorEdge> edges;
  for (ZorEdge* edge : iBody->GetCells<ZorEdge>()) {
    // 0 means that no listed face has been met yet. Comparing with the face before is enough:
    // parts 1, 1, 2 mark the edge at the third face, and 1, 2, 1 at the second.
    int part = 0;
    bool isCut = false;
    for (const ZorCellUse& use : edge->GetBounded(iBody)) {
      const auto face = std::ranges::find(iFaces, use.Cell, &ZorCutSkin::Face::Cell);
      // Faces that aren't in the list are passed over and leave the remembered part as it is.
      if (face == iFaces.end()) continue;
      isCut = isCut || (part != 0 && part != face->Part);
      part = face->Part;
    }
    if (isCut) edges.Append(edge);
  }
  return edges;
}

// Where a cutter runs along an edge of the body, nothing new is made: tells that the edge comes from the cutter all the same.
void ReportEdgesOnCutter(const ZorListPtr<ZorEdge>& iEdges, const ZorBody* iCutter, ZorQelJournalList* ioJournal) {
  for (ZorEdge* edge : iEdges) {
    ZorQelJournal::Objects origins;
    ioJournal->FindFirsts(edge, origins);
    // An edge that the journal already traces to a cell of the cutter needs no further line.
    if (std::ranges::any_of(origins, [&](ZorGeometry* one) { return iCutter->Contains(dynamic_cast<ZorCell*>(one)) != 0; }))
      continue;
    ZorCrvParam middle;
    // The middle of the edge speaks for all of it. Each cutter face that it lies on gets its own
    // line, so an edge can have several origins.
    middle.SetParam(0.5, edge->GetLimits());
    const ZorMathPoint point = edge->GetEdgeCurve()->EvalPoint(middle.GetValue());
    for (ZorFace* face : iCutter->GetCells<ZorFace>()) {
      ZorSurParam param;
      if (face->GetSurface()->GetParam(point, param) && ZorFindPosition(face, param).Side != 1)
        ioJournal->Report(ZorQelJournal::Creation, ZorListPtr<ZorGeometry>(face), ZorListPtr<ZorGeometry>(edge));
    }
  }
}

}  // namespace

void ZorAutoBaseSplitFaceSet::GetFaceList(ZorListPtr<ZorFace>& oFaces, ZorRawCollint& oOrientations) const {
  oFaces = _Faces;
  // Both lists run in parallel: the orientation at a position belongs to the face at the same
  // position.
  oOrientations = _Orientations;
}

void ZorAutoBaseSplitFaceSet::GetAllCells(ZorListPtr<ZorCell>& oCells, int iDimension) const {
  oCells = {};
  if (iDimension == 2) oCells = _Faces;
  for (const ZorFace* face : _Faces)
    if (iDimension < 2) oCells.Append(face->GetBoundary(iDimension));
  // Neighbouring faces share edges and vertices, which would otherwise come once for each face. A
  // dimension above 2 gives an empty list.
  oCells.RemoveDuplicates();
}

ZorListPtr<ZorPersistentFace> ZorAutoBaseSplitFaceSet::GetPersistentFaces() const {
  return ZorPersistentFace::GetPersistentFaces(Oracle()->GetPersistentCellFactory(), _Faces);
}

bool ZorAutoBaseSplitFaceSet::IsIntersectedBy(const ZorBody* iCutter, const ZorQelJournalList* iJournal) const {
  if (!iCutter || !iJournal) return false;
  ZorListPtr<ZorCell> edges;
  GetAllCells(edges, 1);
  return std::ranges::any_of(edges, [&](ZorCell* edge) {
    ZorQelJournal::Objects origins;
    iJournal->FindFirsts(edge, origins);
    // An edge counts when it is itself a cell of the cutter or descends from one. The journal has
    // to be the one that the cut was written to; without a journal or a cutter the answer is no.
    return iCutter->Contains(edge) || std::ranges::any_of(origins, [&](ZorGeometry* origin) {
             return iCutter->Contains(dynamic_cast<ZorCell*>(origin)) != 0;
           });
  });
}

ZorTopData ZorAutoBaseSplitUtilities::MakeTopData(ZorQelJournalList* ioJournal) const {
  return ZorTopData(Oracle()->GetSoftwareConfiguration(), ioJournal);
}

ZorListPtrZorAutoBaseSplitFaceSet ZorAutoBaseSplitUtilities::MakeSets(const ZorBody* iBody,
                                                                      const std::vector<PlacedFace>& iFaces) const {
  ZorListPtrZorAutoBaseSplitFaceSet sets;
  std::map<std::pair<int, int>, ZorAutoBaseSplitFaceSet*> known;
  for (const PlacedFace& face : iFaces) {
    // There is one set for each pair of part and location, in the order in which the pairs are
    // first met. Faces at (1, -1), (2, -1), (1, -1) make two sets, the first with two faces.
    ZorAutoBaseSplitFaceSet*& set = known[{face.Part, face.Location}];
    if (!set) sets.Append(set = new ZorAutoBaseSplitFaceSet(Oracle(), face.Location));
    set->_Faces.Append(face.Face);
    // The sense is looked up in the cut body, so each face must already stand in one of its
    // shells.
    set->_Orientations.Append(SenseIn(iBody, face.Face));
  }
  return sets;
}

ZorBody* ZorAutoBaseSplitUtilities::MultiIntersectAndDisconnect(ZorQelJournalList* ioJournal, ZorBody* iBody,
                                                                const ZorListPtr<ZorBody>& iCutters,
                                                                ZorListPtrZorAutoBaseSplitFaceSet& oSets,
                                                                ZorListPtr<ZorEdge>& oEdges, int) {
  oSets = {};
  oEdges = {};
  if (!iBody) {
    ZorQelnull();
    return nullptr;
  }
  ZorGeoFactory* const factory = _Context->GetFactory();
  // All cutters are gathered in one body, so a single cut deals with them together; null entries
  // are left out.
  const ZorTemporary<ZorBody> cutter(factory->CreateBody());
  for (const ZorBody* body : iCutters)
    if (body)
      for (ZorDomain* domain : body->GetDomains(2, 2)) cutter->AddDomain(domain);
  ZorCutSkin cut;
  if (cutter->GetNumberOfDomains() > 0) {
    cut = ZorCutSkinApart(iBody, cutter.get(), factory->GetResolution(), MakeTopData(ioJournal));
  } else {
    // With nothing to cut with, the result is still a new body, made from the domains of the given
    // one. All its faces get part 1 and side 1, so they end up in one set at location -1 and no
    // cut edges are found.
    cut.Body = factory->CreateBody();
    for (ZorDomain* domain : iBody->GetDomains(2, 2)) cut.Body->AddDomain(domain);
    for (ZorFace* face : cut.Body->GetCells<ZorFace>()) cut.Faces.push_back({face, 1, 1});
  }
  oEdges = FindCutEdges(cut.Body, cut.Faces);
  // This adds the lines that let a set recognise a cutter that merely runs along its edges.
  if (ioJournal) ReportEdgesOnCutter(oEdges, cutter.get(), ioJournal);
  std::vector<PlacedFace> faces;
  for (const ZorCutSkin::Face& face : cut.Faces) faces.push_back({face.Cell, face.Part, -face.Side});
  oSets = MakeSets(cut.Body, faces);
  return cut.Body;
}

ZorBody* ZorAutoBaseSplitUtilities::IntersectAndDisconnect(ZorQelJournalList* ioJournal, ZorBody* iSolid, ZorBody* iParting,
                                                           ZorListPtrZorAutoBaseSplitFaceSet& oSolidSets, int,
                                                           ZorListPtrZorAutoBaseSplitFaceSet& oPartingSets, const void*,
                                                           ZorListPtr<ZorFace>& oConfusionPairs, const void*, int, int) {
  oSolidSets = oPartingSets = {};
  oConfusionPairs = {};
  if (!iSolid || !iParting) {
    ZorQelnull();
    return nullptr;
  }
  // The cut writes to a journal of its own, because lines about shared faces are still rewritten
  // below. The caller's journal gets the finished lines afterwards.
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Oracle()->GetSoftwareConfiguration()));
  const ZorCutSkins cut = ZorCutSkinsApart(iSolid, iParting, _Context->GetFactory()->GetResolution(), MakeTopData(journal));
  std::vector<PlacedFace> faces[2];
  for (const ZorCutSkin::Face& face : cut.Faces[0]) faces[0].push_back({face.Cell, face.Part, -face.Side});
  for (const ZorCutSkin::Face& face : cut.Faces[1]) {
    // A cell found among the solid's faces too stands for both bodies and must be split in two
    // before the sets are made.
    const auto common = std::ranges::find(faces[0], face.Cell, &PlacedFace::Face);
    if (common == faces[0].end()) {
      faces[1].push_back({face.Cell, face.Part, -face.Side});
      continue;
    }
    // This replaces the side from the cut, so that shared faces of the solid form sets apart from
    // its other ones.
    common->Location = OnCutter;
    faces[1].push_back({SeparateFaces(face.Cell, cut.Body, iSolid, iParting, journal), face.Part, OnBody});
    // Pairs lie flat in the list: the parting's face first, then the solid's, so two shared faces
    // give four entries.
    oConfusionPairs.Append(faces[1].back().Face);
    oConfusionPairs.Append(face.Cell);
  }
  if (ioJournal) journal->Duplicate(ioJournal, 1);
  // The sets come last, as the separate faces have joined the shells of the cut body by now and
  // their senses can be read.
  oSolidSets = MakeSets(cut.Body, faces[0]);
  oPartingSets = MakeSets(cut.Body, faces[1]);
  return cut.Body;
}

bool ZorAutoBaseSplitUtilities::AutoFilletPartingSplit(ZorBody* iSolid, ZorBody* iParting, Side& oFirst, Side& oSecond,
                                                       ZorBody*& oParting, ZorQelJournalList* ioJournal,
                                                       ZorListPtr<ZorEdge>& oEdges, ZorListPtr<ZorFace>& oFaces) {
  oFirst = oSecond = {};
  oParting = nullptr;
  oEdges = {};
  oFaces = {};
  if (!iSolid || !iParting) {
    ZorQelnull();
    return false;
  }
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Oracle()->GetSoftwareConfiguration()));
  const ZorCutSkins cut = ZorCutSkinsApart(iSolid, iParting, _Context->GetFactory()->GetResolution(), MakeTopData(journal));
  // The cut body serves only as the source of faces and senses for the bodies made below, and goes
  // away on every return.
  const ZorTemporary<ZorBody> whole(cut.Body);
  ZorListPtr<ZorCell> parts[2], inside;  // where the parting's normals point to, and beyond
  ZorRawCollint senses[2], insideSenses;
  for (const ZorCutSkin::Face& face : cut.Faces[0]) {
    // Index 0 is the part for the first side, index 1 the one for the second; the senses are kept
    // in step with the cells.
    const int part = face.Side == 1 ? 0 : 1;
    parts[part].Append(face.Cell);
    senses[part].Append(SenseIn(cut.Body, face.Cell));
  }
  for (const ZorCutSkin::Face& face : cut.Faces[1]) {
    // A parting face that coincides with a face of the solid already bounds a part. Taking it into
    // the cut as well would put it there twice.
    if (face.Side != 1 || parts[0].Locate(face.Cell) > 0 || parts[1].Locate(face.Cell) > 0) continue;
    inside.Append(face.Cell);
    insideSenses.Append(SenseIn(cut.Body, face.Cell));
  }
  // The parting has to leave faces on both sides and some of its own between them; otherwise
  // nothing is split. The caller's journal is untouched up to here, and the outputs are still
  // empty.
  if (inside.Size() == 0 || parts[0].Size() == 0 || parts[1].Size() == 0) return false;
  if (ioJournal) journal->Duplicate(ioJournal, 1);

  oParting = ZorPersistentUtilities::CreateBodyFromCellPack(inside, &insideSenses);
  // The cut closes both parts. Its normals point into the matter of the first one.
  for (const int part : {0, 1})
    for (int i = 1; i <= inside.Size(); i++) {
      parts[part].Append(inside[i]);
      // Each cut face closes both parts, with opposite senses: one with sense -1 enters the first
      // part with -1 and the second with 1.
      senses[part].Append(part == 0 ? insideSenses[i] : -insideSenses[i]);
    }
  for (Side* side : {&oFirst, &oSecond}) {
    const int own = side == &oFirst ? 0 : 1;
    side->Part = ZorPersistentUtilities::CreateBodyFromCellPack(parts[own], &senses[own]);
    // Each side gets its own pair of bodies, the same two parts in swapped roles, so four are made
    // in all.
    side->OtherPart = ZorPersistentUtilities::CreateBodyFromCellPack(parts[1 - own], &senses[1 - own]);
  }
  for (ZorCell* face : inside) oFaces.Append(static_cast<ZorFace*>(face));
  // An edge with a single face in the parting body lies on its border; edges between two of its
  // faces are left out.
  for (ZorEdge* edge : oParting->GetCells<ZorEdge>())
    if (edge->GetBounded(oParting).Size() == 1) oEdges.Append(edge);
  return true;
}

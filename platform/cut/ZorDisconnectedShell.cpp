/*
 * Cuts a shell into parts along a cutter, in two stages. `PrepareCut` works on a body around the
 * shell and keeps parts and journal in `_CutShell`; the shell itself stays as it is.
 * `IntersectShells` prepares a cut and lists the wires between the parts, while `DisconnectShell`
 * puts the cut faces into the shell. The partition can be read until it is cleaned or another cut
 * is prepared.
 */
#include "build/ZorTopDomains.h"
#include "cut/ZorSkinSplit.h"
#include "cut/ZorTopologicalOperator.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"

// A shell with the parts that it will fall into.
struct ZorTopologicalOperator::CutShell {
  const ZorShell* Shell;
  ZorTemporary<ZorBody> Body;  // all parts
  std::vector<ZorCutSkin::Face> Faces;
  // Held back until the shell is really changed, so that merely looking for the wires reports
  // nothing to the caller.
  ZorHandle<ZorQelJournalList> Journal;
};

// A body around that very shell.
static ZorTemporary<ZorBody> BodyAround(ZorShell* iShell) {
  ZorTemporary<ZorBody> body(iShell->GetFactory()->CreateBody());
  body->AddDomain(iShell);
  return body;
}

bool ZorTopologicalOperator::PrepareCut(ZorShell* iShell, ZorBody* iCutter) {
  const ZorTemporary<ZorBody> skin = BodyAround(iShell);
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(_TopData.GetSoftwareConfiguration()));
  const ZorCutSkin cut =
      ZorCutSkinApart(skin.get(), iCutter, _Factory->GetResolution(), ZorTopData(_TopData.GetSoftwareConfiguration(), journal));
  _CutShell = std::make_shared<CutShell>(iShell, ZorTemporary<ZorBody>(cut.Body), cut.Faces, journal);
  return cut.IsCut;
}

int ZorTopologicalOperator::IntersectShells(ZorShell* iShell, ZorShell* iCutter, ZorBody*, ZorBody*, int, int, ZorBody*& oWires,
                                            std::vector<ZorListPtr<ZorEdge>>& oEdges) {
  oWires = nullptr;
  oEdges.clear();
  if (!iShell || !iCutter) ZorRaise(ZorErrors::TopOpInNull);
  // Even without a cut the single outcome is remembered; the caller gets 0 and no body.
  if (!PrepareCut(iShell, BodyAround(iCutter).get())) return 0;

  // Where faces of different parts meet.
  ZorListPtr<ZorCell> edges;
  const ZorBody* const cut = _CutShell->Body.get();
  for (ZorEdge* edge : cut->GetCells<ZorEdge>()) {
    // Parts count from 1, so 0 means no face seen yet. An edge whose faces belong to parts 1, 2, 1
    // is added twice, hence the removal of duplicates below.
    int part = 0;
    for (const ZorCellUse& use : edge->GetBounded(cut)) {
      const int own = std::ranges::find(_CutShell->Faces, use.Cell, &ZorCutSkin::Face::Cell)->Part;
      if (part != 0 && part != own) edges.Append(edge);
      part = own;
    }
  }
  edges.RemoveDuplicates();
  oWires = _Factory->CreateBody();
  ZorCreateTopCreateDomains(oWires, edges, nullptr, nullptr, nullptr);
  for (const ZorDomain* wire : oWires->GetDomains(1, 1)) oEdges.push_back(wire->GetCells<ZorEdge>());
  return oWires->GetNumberOfDomains();
}

void ZorTopologicalOperator::DisconnectShell(ZorShell* ioShell, int, ZorBody*, ZorBody* iCuttingBody) {
  if (!ioShell || !iCuttingBody) ZorRaise(ZorErrors::TopOpInNull);
  // A cut prepared for this shell is used as it is, and the cutting body is then not looked at.
  if (!_CutShell || _CutShell->Shell != ioShell) PrepareCut(ioShell, iCuttingBody);
  const ZorBody* const cut = _CutShell->Body.get();
  std::vector<ZorCellUse> faces;
  // A shell without the face answers 0, so each face comes with its sense in the shell that has
  // it.
  for (const ZorCutSkin::Face& face : _CutShell->Faces)
    for (const ZorDomain* shell : cut->GetDomains(2, 2))
      if (const short sense = shell->GetOrientation(face.Cell)) faces.push_back({face.Cell, sense, nullptr});
  // All at once: a face that went first would take its edges along.
  const ZorTemporary<ZorBody> kept(ZorTopBuilder(_Factory).CreateBody(ioShell->GetCells(2)));
  while (ioShell->GetNumberOfCells() > 1) ioShell->RemoveCell(ioShell->GetCell(2));
  // The last old face is exchanged for all the new ones, so the shell remains the same object and
  // is at no time empty.
  ioShell->ReplaceCell(1, faces);
  if (_TopData.GetJournal()) _CutShell->Journal->Duplicate(_TopData.GetJournal(), 1);
}

void ZorTopologicalOperator::GetDisconnectedShellPartition(const ZorShell* iShell, int, std::vector<ZorListPtr<ZorFace>>& oParts,
                                                           ZorRawCollint& oSides) const {
  oParts.clear();
  oSides.Empty();
  if (!_CutShell || _CutShell->Shell != iShell) return;
  for (const ZorCutSkin::Face& face : _CutShell->Faces) {
    const auto part = static_cast<std::size_t>(face.Part);
    // Relies on new part numbers turning up as 1, 2, 3: each growth adds just one side, which then
    // belongs to the part of the same place.
    if (oParts.size() < part) {
      oParts.resize(part);
      oSides.Append(-face.Side);
    }
    oParts[part - 1].Append(face.Cell);
  }
}

void ZorTopologicalOperator::CleanDisconnectInfo(const ZorShell* iShell, int, int) {
  // What is remembered of another shell stays.
  if (_CutShell && _CutShell->Shell == iShell) _CutShell.reset();
}

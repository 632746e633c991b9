/*
 * Cuts large faces along the sides of the squares that ZorRegulGrid finds, so that only the parts
 * in need are replaced. Each face is cut in the body that the cut before it left, with the journal
 * leading from old faces to new ones. The pieces are then sorted into zones, which the caller can
 * replace one by one. Without any cut the answer is null and the zones stay as they were.
 */
#include "ZorRegulZones.h"

#include <algorithm>
#include <cmath>

#include "ZorRegulCheck.h"
#include "ZorRegularisator/ZorRegulGrid.h"
#include "build/ZorTopWire.h"
#include "topology/ZorTopTools.h"

namespace {

using Line = std::pair<ZorSurParam, ZorSurParam>;

// Along the longer sides all across the face, so that they part it; then what lies between them is cut out.
std::vector<Line> FindLines(const ZorRegulSquare& iSquare, const ZorSurLimits& iFace, double iTolerance) {
  const ZorSurParam &low = iSquare.Box.GetLow(), &high = iSquare.Box.GetHigh(), &first = iFace.GetLow(), &last = iFace.GetHigh();
  // With a face from 0 to 10 both ways, a box from 2 to 8 in U and 4 to 6 in V, and direction 1,
  // the lines at V 4 and 6 run from U 0 to 10, and those at U 2 and 8 only from V 4 to 6.
  const ZorSurParam from{iSquare.Direction == 2 ? low.U : first.U, iSquare.Direction == 1 ? low.V : first.V};
  const ZorSurParam to{iSquare.Direction == 2 ? high.U : last.U, iSquare.Direction == 1 ? high.V : last.V};
  std::vector<Line> alongV, alongU;
  // A side of the box that lies on the border of the face, within the tolerance, gets no line, as
  // there is nothing to part.
  for (const double u : {low.U, high.U})
    if (u > first.U + iTolerance && u < last.U - iTolerance) alongV.push_back({{u, from.V}, {u, to.V}});
  for (const double v : {low.V, high.V})
    if (v > first.V + iTolerance && v < last.V - iTolerance) alongU.push_back({{from.U, v}, {to.U, v}});
  // The order matters, because wires cut one after another: the short lines end on the long ones,
  // which must have parted the face by then.
  std::vector<Line>&before = iSquare.Direction == 1 ? alongU : alongV, &after = iSquare.Direction == 1 ? alongV : alongU;
  before.insert(before.end(), after.begin(), after.end());
  return before;
}

std::vector<ZorTemporary<ZorBody>> MakeWires(const ZorRegulContext& iContext, ZorFace* iFace,
                                             const std::vector<ZorRegulSquare>& iSquares, ZorQelJournalList* ioJournal) {
  const double resolution = iContext.Factory->GetResolution();
  std::vector<ZorTemporary<ZorBody>> wires;
  ZorTopData topData = iContext.MakeTopData();
  for (const ZorRegulSquare& square : iSquares)
    for (const auto& [from, to] : FindLines(square, *iFace->GetLimits(), resolution)) {
      // Leaves out a line whose ends meet in space, as along a side of the surface that shrinks to
      // a pole.
      if (iFace->GetSurface()->EvalPoint(from).DistanceTo(iFace->GetSurface()->EvalPoint(to)) < resolution) continue;
      ZorCurve* const line = iContext.Factory->CreatePLine(iFace->GetSurface(), from, to);
      const std::unique_ptr<ZorTopWire> wire(ZorCreateTopWire(iContext.Factory, &topData, 1, &line, nullptr, nullptr));
      wire->Run();
      wires.emplace_back(wire->GetResult());
      for (ZorCell* cell : wires.back()->GetCells()) ioJournal->ReportCreation(iFace, cell);
    }
  return wires;
}

}  // namespace

ZorTemporary<ZorBody> ZorRegulCutZones(const ZorRegulContext& iContext, ZorBody* iBody, const ZorRegulProblems& iProblems,
                                       std::vector<ZorRegulProblems>& oZones, ZorQelJournalList* ioJournal) {
  ZorTemporary<ZorBody> cut;
  ZorRegulProblems parts;
  ZorRegulCheck check(iContext);
  // Asked anew at each use, since cutFace replaces the body while the loops below are running.
  const auto getBody = [&] { return cut ? cut.get() : iBody; };
  const auto cutFace = [&](ZorFace* iFace) {
    short orientation = 1;
    ZorTopTools::GetShell(getBody(), iFace, &orientation);
    // The grid gets the offset as seen from the face's own normal: 5 becomes -5 where the
    // orientation is -1.
    const std::vector<ZorRegulSquare> squares =
        ZorRegulGrid(iContext.Configuration, iContext.Factory, iFace, orientation * iContext.Offset).FindSquares();
    const ZorHandle<ZorFace> whole(iFace);
    ZorTemporary<ZorBody> next;
    if (!squares.empty())
      next = ZorRegulCutFaces(iContext, getBody(), iFace, MakeWires(iContext, iFace, squares, ioJournal), ioJournal);
    const std::size_t count = parts.size();
    if (next)
      for (ZorFace* piece : ZorRegulGetFaceImages(iFace, *ioJournal, next.get())) {
        ZorSurParam inside;
        // A piece is judged by one point inside it, carried over to the parameters of the old
        // surface, because the boxes are given in those.
        if (!iFace->GetSurface()->GetParam(piece->GetSurface()->EvalPoint(piece->GetInsideParam()), inside)) continue;
        const auto square =
            std::ranges::find_if(squares, [&](const ZorRegulSquare& iSquare) { return iSquare.Box.IsContaining(inside) != 0; });
        if (square != squares.end())
          parts.push_back({piece, square->IsPointed ? 2 : 1});
        else if (check.Run(piece, orientation, iContext.Offset) == ZorRegulCheck::Impossible)
          parts.push_back({piece, 1});  // a wire didn't lead through
      }
    // Also reached when the face was cut but no piece was taken. ZorRegulFollow below then turns
    // it into its pieces.
    if (parts.size() == count) parts.push_back({iFace, 1});  // it is a zone as it stands
    if (next) cut = std::move(next);
  };
  for (const ZorRegulProblem& problem : iProblems)
    for (ZorFace* image : ZorRegulGetFaceImages(problem.Face, *ioJournal, getBody()))
      for (ZorFace* face : ZorRegulGetFaceImages(image, *ioJournal, getBody()))
        cutFace(face);  // the image before may have renewed it
  if (!cut) return cut;
  // Later cuts may have renewed the parts of earlier faces.
  parts = ZorRegulFollow(parts, *ioJournal, cut.get());
  ZorRegulProblems bent;
  // Pointed parts, marked 2, become zones of their own, while the others go together where they
  // touch. Two pointed parts, two bent ones side by side and a bent one apart make four zones.
  for (const ZorRegulProblem& part : parts)
    if (part.Diagnosis == 2)
      oZones.push_back({part});
    else
      bent.push_back(part);
  for (const ZorListPtrZorFace& faces : ZorRegulFindConnectedSets(ZorRegulGetFaces(bent))) {
    ZorRegulProblems& zone = oZones.emplace_back();
    for (ZorFace* face : faces) zone.push_back({face, 1});
  }
  return cut;
}

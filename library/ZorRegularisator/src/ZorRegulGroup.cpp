/*
 * Replaces a group of faces of a body by one new face that can take the offset. Run finds the
 * shell and the border, has FindFace try ever looser fills until one passes, and then hands out
 * the bare face, trims it by its own free border or sews it into the old shell. The accepted fill
 * stays in _Fill, which the trimming and sewing methods read, so FindFace must have succeeded
 * before them. Report finally tells what became of the old cells.
 */
#include "ZorRegulGroup.h"

#include <algorithm>
#include <cmath>

#include "ZorDistanceBodyBody.h"
#include "ZorRegulCheck.h"
#include "cut/ZorDynTrimSew.h"
#include "cut/ZorHybAssemble.h"
#include "cut/ZorHybSplit.h"
#include "math/ZorMathConstants.h"
#include "project/ZorHybProject.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorTopBuilder.h"
#include "topology/ZorTopTools.h"

namespace {

// More than the offset that the face must take, in parts of it. At first the face follows the old ones as well as it can.
constexpr double Rooms[] = {0, 1.1, 1.02};
constexpr double Reliefs[] = {0.7, 0.5, 0.3, 0.15, 0.05, 0};  // what is left of the heights of a face that nothing holds

}  // namespace

// The largest offset starts endless because FindFace lowers it face by face.
ZorRegulGroup::ZorRegulGroup(const ZorRegulContext& iContext, ZorBody* iBody, const ZorRegulProblems& iProblems,
                             bool iHoldsFreeEdges)
    : _Context(iContext),
      _Body(iBody),
      _Faces(ZorRegulGetFaces(iProblems)),
      _HoldsFreeEdges(iHoldsFreeEdges),
      _MaxOffset(ZorMathInfinite) {}

ZorRegulStep ZorRegulGroup::Run() {
  ZorRegulStep step;
  if (_Faces.Size() == 0) return step;
  try {
    // The list counts from 1, and the first face's shell stands for the whole group.
    _Shell = ZorTopTools::GetShell(_Body, _Faces[1]);
    if (!_Shell) ZorRaiseQelnull();
    _Border.emplace(_Context, _Body, _Faces, _HoldsFreeEdges);
    if (!_Border->IsConsistent()) return step;
    step.Status = FindFace();
    if (step.Status != ZorRegulStatus::Done) return step;
    // Sewing alone writes into this journal. On the other two ways it stays empty, and Report
    // finds the new faces by comparing the bodies.
    const ZorHandle<ZorQelJournalList> made = _Context.MakeJournal();
    if (_Context.NoTrim)
      step.Body = std::move(_Fill.Body);
    else if (_Border->IsAll(ZorRegulBorderEdge::Free) && _Body->GetCells<ZorFace>().Size() == _Faces.Size())
      step.Body = TrimByFreeBorder();
    else
      step.Body = SewIntoShell(made);
    // A face that wasn't to be trimmed may well be larger than the old ones, so it isn't measured.
    if (step.Body && !_Context.NoTrim && IsEndless(*step.Body)) step.Body.reset();
    if (step.Body)
      step.Journal = Report(*made, step.Body.get());
    else
      step.Status = ZorRegulStatus::Fails;
  } catch (const ZorXHContext&) {
    step.Status = ZorRegulStatus::Fails;
  }
  return step;
}

// Where the new face misses its border it goes on as far as it can.
bool ZorRegulGroup::IsEndless(const ZorBody& iResult) const {
  // Allows either corner of the box to move by the old diagonal. For a body with a diagonal of 10,
  // a corner that lies 11 away from its old place gives the result up.
  const ZorMathBox old = _Body->GetBoundingBox(), now = iResult.GetBoundingBox();
  const double size = (old.GetHigh() - old.GetLow()).Norm();
  return now.GetLow().DistanceTo(old.GetLow()) > size || now.GetHigh().DistanceTo(old.GetHigh()) > size;
}

// Tells what the border did hold, not what was asked for, and is false before Run has built the
// border.
bool ZorRegulGroup::HoldsFreeEdges() const {
  return _Border && std::ranges::any_of(_Border->GetEdges(), &ZorRegulBorderEdge::IsHeld);
}

// Tries the closest fill first and gives up likeness step by step. The status on failure tells how
// far the best try came.
ZorRegulStatus ZorRegulGroup::FindFace() {
  ZorRegulCheck check(_Context);
  // The limits of the old faces are gathered before any fill is checked, because each check
  // overwrites the value. Pointed faces are passed over, as they set none.
  for (const ZorFace* face : _Faces)
    if (check.Run(face, _Shell->GetOrientation(face), _Context.Offset) != ZorRegulCheck::Pointed)
      _MaxOffset = std::min(_MaxOffset, check.GetMaxOffset());

  const ZorRegulDeform deform(_Context, _Body, _Shell, _Faces, *_Border);
  ZorRegulStatus status = ZorRegulStatus::Fails;
  // Takes the fill over if it passes and leaves it alone otherwise. A refused offset replaces
  // Fails alone, while a deviation replaces either, so one try that could take the offset but
  // strayed outweighs others that couldn't.
  const auto isRight = [&](ZorRegulFill&& ioFill) {
    if (!ioFill.Face) return false;
    if (check.Run(ioFill.Face, ioFill.Sign, _Context.Offset, ioFill.Part) != ZorRegulCheck::Possible) {
      if (status == ZorRegulStatus::Fails) status = ZorRegulStatus::Refuses;
    } else if (LimitsDeviation() && (deform.FindDeviation(ioFill) > _Context.DeviationAllowed || !StaysNear(ioFill))) {
      status = ZorRegulStatus::Deviates;
    } else {
      _Fill = std::move(ioFill);
      return true;
    }
    return false;
  };
  // With an offset of 2 the rooms are 0, 2.2 and 2.04.
  for (const double room : Rooms)
    if (isRight(deform.Run(room * _Context.Offset))) return ZorRegulStatus::Done;
  // Rolled once for all tries below. If it is null, each of them returns an empty fill and is
  // turned down.
  const ZorHandle<ZorIPolyMesh> rolled = deform.RollBall();
  if (isRight(deform.RunOnBall(rolled, 1))) return ZorRegulStatus::Done;
  // Flattening would pull the face off edges that it has to meet, so it is kept for groups whose
  // border is wholly free and unheld.
  if (_Border->IsAll(ZorRegulBorderEdge::Free) && !HoldsFreeEdges())
    for (const double relief : Reliefs)
      if (isRight(deform.RunOnBall(rolled, relief))) return ZorRegulStatus::Done;
  return status;
}

// An allowance below the resolution means that there is no limit, not that nothing may deviate.
bool ZorRegulGroup::LimitsDeviation() const { return _Context.DeviationAllowed >= _Context.Factory->GetResolution(); }

bool ZorRegulGroup::StaysNear(const ZorRegulFill& iFill) const {
  ZorTopData topData = _Context.MakeTopData();
  const std::unique_ptr<ZorDistanceBodyBody> distance(ZorCreateDistanceBodyBody(_Context.Factory, &topData, iFill.Body.get(),
                                                                                _Body, ZorDistanceBodyBody::Deviation,
                                                                                ZorDistanceBodyBody::Perpendicular, 1));
  distance->SetTargetCells(ZorListPtrZorCell(iFill.Face), _Faces);
  distance->Run();
  // The tolerance is added so that a face right at the allowance isn't lost to rounding.
  return distance->GetDistance() < _Context.DeviationAllowed + ZorGetTolerance(_Context.Factory).Length();
}

ZorShell* ZorRegulGroup::GetNewShell() const { return ZorTopTools::GetShell(_Fill.Body.get(), _Fill.Face); }

// The fill's sign relates its face to the old shell; the face's orientation in its own shell turns
// that into a sign between the shells. A sign of -1 on a reversed face gives 1.
int ZorRegulGroup::GetNewSign() const { return _Fill.Sign * GetNewShell()->GetOrientation(_Fill.Face); }

// The free edges end the new face as they did the old ones: one wire for each, in its sense in the border. Of all feet those
// count that join the feet of its ends.
std::vector<ZorTemporary<ZorBody>> ZorRegulGroup::ProjectFreeBorders() const {
  ZorTopData topData = _Context.MakeTopData();
  ZorTopBuilder builder(_Context.Factory);
  std::vector<ZorTemporary<ZorBody>> projected;
  for (const ZorRegulBorderEdge& edge : _Border->GetEdges(ZorRegulBorderEdge::Free)) {
    // One wire for one edge keeps the feet of different edges apart, so each can be matched with
    // its own ends.
    const ZorTemporary<ZorBody> wire(builder.CreateBody(ZorListPtrZorCell(edge.Edge)));
    const std::unique_ptr<ZorHybProject> projection(
        ZorCreateTopProject(_Context.Factory, &topData, wire.get(), _Fill.Body.get(), nullptr));
    projection->Run();
    const ZorTemporary<ZorBody> feet(projection->GetResult());
    if (!feet) ZorRaiseQelnull();
    const ZorMathPoint &start = edge.Edge->GetStartVertex()->GetMathPoint(), &end = edge.Edge->GetEndVertex()->GetMathPoint();
    ZorEdge* nearest = nullptr;
    short orientation = 1;
    double least = ZorMathInfinite;
    for (ZorEdge* foot : feet->GetCells<ZorEdge>()) {
      const ZorMathPoint &first = foot->GetStartVertex()->GetMathPoint(), &last = foot->GetEndVertex()->GetMathPoint();
      // A foot may run against its edge, so both senses are measured. For an edge from 0 to 10 and
      // a foot from 10 to 0, sense 1 misses by 20 and sense -1 by 0, and the foot gets the edge's
      // orientation reversed.
      for (const short sense : {1, -1}) {
        const double missed =
            sense > 0 ? first.DistanceTo(start) + last.DistanceTo(end) : first.DistanceTo(end) + last.DistanceTo(start);
        if (missed >= least) continue;
        least = missed;
        nearest = foot;
        orientation = static_cast<short>(sense * edge.Orientation);
      }
    }
    // Without a foot the border would have a gap, so the whole group fails.
    if (!nearest) ZorRaiseQelnull();
    projected.emplace_back(builder.CreateBody(ZorListPtrZorCell(nearest), &orientation));
  }
  return projected;
}

// Nothing but the group is there.
ZorTemporary<ZorBody> ZorRegulGroup::TrimByFreeBorder() {
  ZorTopData topData = _Context.MakeTopData();
  const int sign = GetNewSign();
  const std::vector<ZorTemporary<ZorBody>> borders = ProjectFreeBorders();
  ZorListPtrZorBody wires;
  // The list holds plain pointers, so borders must live until the joining has run.
  for (const ZorTemporary<ZorBody>& border : borders) wires.Append(border.get());
  const std::unique_ptr<ZorHybAssemble> joining(ZorCreateTopAssemble(_Context.Factory, &topData, wires));
  joining->Run();
  const ZorTemporary<ZorBody> border(joining->GetResult());
  // The wires keep the sense they have in the old border, so the sign between the shells decides
  // which mode the split gets.
  const std::unique_ptr<ZorHybSplit> split(
      ZorCreateTopSplitShell(_Context.Factory, &topData, _Fill.Body.get(), border.get(), sign > 0 ? 1 : 4, 1));
  split->Run();
  return ZorTemporary<ZorBody>(split->GetResult());
}

// Smooth edges go in as a chain to be joined and free ones as projected wires. Sharp edges are in
// neither list.
ZorTemporary<ZorBody> ZorRegulGroup::SewIntoShell(ZorQelJournalList* ioJournal) {
  ZorTopData topData = _Context.MakeTopData(ioJournal);
  const int sign = GetNewSign();
  const std::unique_ptr<ZorDynTrimSew> sewing(ZorCreateDynTrimSew(_Context.Factory, &topData, _Body));
  sewing->Replace(_Faces, _Body, _Shell, _Fill.Body.get(), GetNewShell(), static_cast<short>(sign));
  ZorListPtrZorEdge edges;
  ZorRawCollint orientations;
  for (const ZorRegulBorderEdge& edge : _Border->GetEdges(ZorRegulBorderEdge::Smooth)) {
    edges.Append(edge.Edge);
    // Orientations are given in the old shell's sense and are turned if the new shell runs the
    // other way, here and for the free edges below.
    orientations.Append(edge.Orientation * sign);
  }
  sewing->SetChains(1, &edges, &orientations);
  const std::vector<ZorTemporary<ZorBody>> borders = ProjectFreeBorders();
  edges.Empty();
  orientations.Empty();
  for (const ZorTemporary<ZorBody>& border : borders)
    for (int i = 1; i <= border->GetNumberOfDomains(); i++)
      for (const ZorDomain::Entry& entry : border->GetDomain(i)->GetEntries()) {
        edges.Append(static_cast<ZorEdge*>(entry.Cell.Get()));
        orientations.Append(entry.Orientation * sign);
      }
  sewing->SetFreeEdges(edges, orientations);
  sewing->SetChecked(true);
  sewing->Run();
  return ZorTemporary<ZorBody>(sewing->GetResult());
}

// What became of the cells of the old body. The old faces were changed into the new one, and what came with it comes from them.
ZorHandle<ZorQelJournalList> ZorRegulGroup::Report(const ZorQelJournalList& iMade, const ZorBody* iResult) const {
  const ZorHandle<ZorQelJournalList> journal = _Context.MakeJournal();
  // Starts with the result's faces that the old body doesn't have. Trimmed neighbours are taken
  // out below, and what remains is reported as coming from the group.
  ZorQelJournal::Objects fresh;
  for (ZorFace* face : iResult->GetCells<ZorFace>())
    if (!_Body->Contains(face)) fresh.Append(face);
  for (const ZorQelJournal* entry = iMade.Next(nullptr); entry; entry = iMade.Next(entry)) {
    const ZorQelJournalItem* const item = const_cast<ZorQelJournal*>(entry)->CastToReportItem();
    if (!item) continue;
    ZorQelJournal::Objects origins, lasts = item->GetLastObjs();
    for (ZorGeometry* first : item->GetFirstObjs()) {
      auto* const cell = dynamic_cast<ZorCell*>(first);
      // Keeps cells of the old body outside the group. Parts of the new face and the group's own
      // faces drop out, as they are reported at the end.
      if (cell && _Body->Contains(cell) && _Faces.Locate(dynamic_cast<ZorFace*>(cell)) == 0) origins.Append(first);
    }
    const bool hasAll = origins.Size() == item->GetFirstObjs().Size();
    // An entry with all its origins is passed on even without a result, such as a deletion. If
    // some were dropped it needs a result: a neighbour and a group face that gave one edge are
    // reported as the neighbour and that edge.
    if (hasAll || (origins.Size() > 0 && lasts.Size() > 0)) {
      journal->Report(item->GetType(), origins, lasts, item->GetAssociatedInfo());
      for (ZorGeometry* last : lasts) fresh.Remove(last);  // a neighbour, trimmed
    } else if (lasts.Size() > 0 && !dynamic_cast<ZorFace*>(lasts[1])) {
      journal->Report(ZorQelJournal::Creation, _Faces, lasts);
    }
  }
  // Below that level, in mode 0, the change is told as a creation and a deletion, otherwise as one
  // modification from all old faces to all fresh ones.
  if (_Context.ConstructionMode == 0 && !_Context.HasReached(ZorQelVersionLevel_Regul_SplitLargeFaces)) {
    for (ZorGeometry* face : fresh) journal->ReportCreation(_Faces, face);
    journal->ReportDeletion(_Faces);
  } else {
    journal->Report(ZorQelJournal::Modification, _Faces, fresh);
  }
  return journal;
}

/*
 * Closes the gap between two caps of a body along a parting element. The outline of the gap is
 * split into two halves, each half is filled, the two fillings are assembled into one skin, and
 * that skin is sewn into the body. History is gathered in a private journal along the way and
 * copied to the caller's only when a result exists. The operator forwards to its implementation,
 * and a plain function around it is registered for drafts.
 */
#include "ZorTopGapFill.h"

#include <numbers>

#include "ZorTopGapFillImp.h"
#include "cut/ZorDynTrimSew.h"
#include "cut/ZorHybAssemble.h"
#include "fill/ZorTopologicalAutomaticFill.h"
#include "lean/ZorDynFillFunctions.h"
#include "stream/ZorQelProgressBar.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopTools.h"

using Impl = ZorTopGapFillImp;

ZorTopGapFill::ZorTopGapFill(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorExtTopOperator* iImpl)
    : ZorTopOperator(iFactory, iTopData, 1, iImpl) {}
ZorTopGapFill::~ZorTopGapFill() = default;
// The cast is unchecked and relies on the extension given to the constructor being an Impl.
Impl* ZorTopGapFill::GetImpl() { return static_cast<Impl*>(GetTopExtensible(1)); }
int ZorTopGapFill::RunOperator() { return GetImpl()->RunOperator(); }
void ZorTopGapFill::SetPartingElement(ZorBody* iParting) { GetImpl()->SetPartingElement(iParting); }
ZorBody* ZorTopGapFill::GetResultBody() { return GetImpl()->GetResultBody(); }

ZorTopGapFill* ZorCreateTopGapFill(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorFace* iFirstCap,
                                   ZorFace* iSecondCap) {
  return new ZorTopGapFill(iFactory, iTopData, new Impl(iBody, iFirstCap, iSecondCap));
}

ZorBody* ZorTopGapFillFunctionTqv(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, ZorBody* iParting,
                                  ZorFace* iFirstCap, ZorFace* iSecondCap) {
  // A missing second cap passes this test, but the run then refuses it, so the answer is null all
  // the same.
  if (!iFactory || !iTopData || !iBody || !iParting || !iFirstCap) return nullptr;
  const std::unique_ptr<ZorTopGapFill> fill(ZorCreateTopGapFill(iFactory, iTopData, iBody, iFirstCap, iSecondCap));
  fill->SetPartingElement(iParting);
  try {
    return fill->Run() == 0 ? fill->GetResultBody() : nullptr;
  } catch (ZorXHContext& caught) {
    // Interruptions go on to the caller, while other errors become the null that stands for no
    // filling.
    if (dynamic_cast<ZorQelInterruptionError*>(caught.Get())) throw;
    return nullptr;
  }
}

// Drafts find it through the platform.
[[maybe_unused]] static const bool isRegistered = [] {
  ZorSetTqvGapFillFunction(ZorTopGapFillFunctionTqv);
  return true;
}();

int Impl::RunOperator() {
  // A parting element that was set to null is an error, unlike one that was never set.
  const bool lacksParting = _Parting && !*_Parting;
  if (!GetFactory() || !_Body || !_Caps[0] || !_Caps[1] || lacksParting) {
    ZorQelnull();
    return 1;
  }
  // Without a parting element the run succeeds but sets no result.
  if (!_Parting) return 0;
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(GetTopData()->GetSoftwareConfiguration()));
  ZorTopData topData(GetTopData()->GetSoftwareConfiguration(), journal);
  ZorBody* const filled = FillGap(topData);
  if (!filled) return 1;
  _ResultBody = filled;
  SetResult(filled);
  // This comes last so that a failed filling leaves nothing in the caller's journal.
  if (ZorQelJournalList* const caller = GetTopData()->GetJournal()) journal->Duplicate(caller, 1);
  return 0;
}

// The result of one step, null when it raises. What it tells of cells is the caller's.
template <class Operator>
static ZorBody* RunStep(const std::unique_ptr<Operator>& iOperator) {
  try {
    // A null operator and a nonzero return code give null just as an error does, so callers need a
    // single test.
    if (iOperator && iOperator->Run() == 0) return iOperator->GetResult();
  } catch (ZorXHContext& caught) {
    if (dynamic_cast<ZorQelInterruptionError*>(caught.Get())) throw;
  }
  return nullptr;
}

ZorTemporary<ZorBody> Impl::Fill(const GapHalf& iHalf) const {
  ZorListPtrZorBody wires, supports;
  for (const GapBoundary& boundary : iHalf.Boundaries) {
    // Both lists grow together, so a wire and its support share the same position.
    wires.Append(boundary.Wire.get());
    supports.Append(boundary.Support.get());
  }
  ZorTopData topData = GetTopData()->GetSilentCopy();
  constexpr int kind = 1;
  const std::unique_ptr<ZorTopologicalAutomaticFill> fill(
      ZorCreateTopologicalAutomaticFill(GetFactory(), &topData, wires, supports, kind));
  return ZorTemporary<ZorBody>(RunStep(fill));
}

static ZorMathVector FindNormal(const ZorFace* iFace, const ZorBody* iBody) {
  ZorMathDirection normal;
  iFace->GetNormal(iFace->GetInsideParam(), normal);
  // The surface normal is turned round if the shell uses the face reversed. The products also make
  // a vector of the direction.
  short orientation = 1;
  ZorTopTools::GetShell(iBody, iFace, &orientation);
  return orientation == -1 ? normal * -1.0 : normal * 1.0;
}
static ZorMathPoint FindPointInside(const ZorFace* iFace) { return iFace->GetSurface()->EvalPoint(iFace->GetInsideParam()); }

bool Impl::LooksLike(const ZorFace* iFace, const ZorBody* iHalf, const ZorBody* iFilling) const {
  const ZorMathPoint inside = FindPointInside(iHalf->GetCells<ZorFace>()[1]);
  const ZorListPtrZorFace faces = iFilling->GetCells<ZorFace>();
  // The assembled skin may have other faces than the half had, so the face to compare is found by
  // position: the one whose inside point is nearest to that of the half's first face. The filling
  // must have a face, as the iterator is read without a test.
  const auto nearest =
      std::ranges::min_element(faces, {}, [&](const ZorFace* face) { return FindPointInside(face).DistanceTo(inside); });
  // Less than a right angle counts as the same side: 30 degrees gives true, 150 gives false.
  return FindNormal(*nearest, iFilling).GetAngleTo(FindNormal(iFace, _Body)) < std::numbers::pi / 2;
}

ZorBody* Impl::FillGap(ZorTopData& ioTopData) const {
  GapOutline outline(ioTopData, _Body, _Caps[0], _Caps[1], *_Parting);
  // The outline must be found before its halves are asked for.
  if (!outline.Find()) return nullptr;
  ZorTemporary<ZorBody> halves[2];
  ZorListPtrZorFace origins;
  for (const int half : {0, 1}) {
    const GapHalf lines = outline.CreateHalf(half);
    halves[half] = Fill(lines);
    if (!halves[half]) return nullptr;
    constexpr int filled = 1;
    const auto info = ZorHandle<ZorQelJournalInfo>::Adopt(new ZorQelJournalInfo(filled));
    // The fill ran with other top data, so its faces are reported here, as coming from the origins
    // of their own half.
    for (ZorCell* const face : halves[half]->GetCells(2)) ioTopData.GetJournal()->ReportCreation(lines.Origins, face, info);
    origins.Append(lines.Origins);
  }
  constexpr double reach = 0.002;
  ZorListPtrZorBody both(halves[0].get());
  both.Append(halves[1].get());
  const std::unique_ptr<ZorHybAssemble> assembly(ZorCreateNewTopAssemble(GetFactory(), &ioTopData, both));
  assembly->SetTolerance(reach);
  // Both settings must be made before RunStep starts the assembly.
  assembly->SetKeepSmallEdges(1);
  const ZorTemporary<ZorBody> filling(RunStep(assembly));
  if (!filling) return nullptr;
  const std::unique_ptr<ZorSewSkin> sewing(ZorCreateSewSkin(GetFactory(), &ioTopData, _Body, filling.get()));
  // Tells the sewing whether the skin faces the same way as the body's face beside the first cap,
  // since the assembly may have turned it.
  sewing->SetOrientation(LooksLike(outline.GetFaceBesideFirstCap(), halves[0].get(), filling.get()));
  ZorBody* const result = RunStep(sewing);
  // The edge between the halves, and what else comes of their borders.
  origins.RemoveDuplicates();
  // Edges come first, then vertices. A failed sewing gives an empty list, so the loop does nothing
  // and null is returned.
  for (const int dimension : {1, 0})
    for (ZorCell* const cell : result ? result->GetCells(dimension) : ZorListPtrZorCell()) {
      if (_Body->Contains(cell)) continue;
      ZorQelJournal::Objects firsts;
      ioTopData.GetJournal()->FindFirsts(cell, firsts);
      const auto isOfBody = [&](const ZorGeometry* first) {
        const auto* const known = dynamic_cast<const ZorCell*>(first);
        return known && _Body->Contains(known);
      };
      // A cell that the journal traces back to the body has its history already. The others are
      // reported as coming from the origins of both halves.
      if (std::ranges::none_of(firsts, isOfBody)) ioTopData.GetJournal()->ReportCreation(origins, cell);
    }
  return result;
}

/*
 * Turns the given skins, wires and vertices into one offset body. The append methods check their
 * input and enter it in Context, the state that all steps share. Then ComputeConstraints splits
 * the work into zones, RunOnSubBody offsets one given skin, and RunJoin joins the zones, assembles
 * their results and fills the operator's journal. Run takes these steps in that order, and a
 * caller who takes them one by one must keep to it. Input that can't be used, and a run that ends
 * with nothing to show, are told by raising an error; a stopped run gives null.
 */
#include "ZorHybridVariableOffsetImp.h"

#include <cstdio>

#include "ZorHybridVariableOffsetOpe.h"
#include "ZorhvoConnectedConstantSubBodies.h"
#include "ZorhvoErrors.h"
#include "ZorhvoInputWire.h"
#include "ZorhvoSmoothZone.h"
#include "ZorhvoSubBodyOffset.h"
#include "ZorhvoUtil.h"
#include "cut/ZorBodyChecker.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorOperatorDoor.h"

// The environment is read once, here, so a mode set later through the operator replaces what it
// asked for. Just the value 1 switches the detection on; it then becomes mode 2 with the new
// constraint computer or a nonzero ZorVariableOffset_DevR17, else mode 1.
ZorHybridVariableOffsetImp::ZorHybridVariableOffsetImp(ZorHybridVariableOffsetOpe* iOperator, ZorBody* iBaseSurface)
    : Context(iBaseSurface, iOperator) {
  if (const char* const mode = ZorGetEnv("ZorVariableOffset_MediumCurve"); mode && std::atoi(mode) == 1)
    Context.MediumCurveMode =
        Context.Options.NewConstraintComputer || ZorMathDebug::_integerGetEnv("ZorVariableOffset_DevR17") != 0 ? 2 : 1;
}
ZorHybridVariableOffsetImp::~ZorHybridVariableOffsetImp() { Context.DumpAllAdministrators(""); }

// Takes pointers because a value may be absent: null is passed over, while a given number must fit
// into the model. The callers run it before they create anything, so a refused value leaves no
// half-made input in Context.
static void CheckValues(std::initializer_list<const double*> iValues) {
  for (const double* value : iValues) {
    if (!value || ZorIsWithinModel(nullptr, {*value})) continue;
    char reason[64];
    std::snprintf(reason, sizeof reason, "no model holds an offset of %g mm", *value);
    ZorhvoRaiseInvalidInput(reason);
  }
}

// Without a value the skin is variable. The value is copied, so the caller's pointer need not
// outlive the call. The new object isn't kept here: its constructor enters it in Context, where
// FindSubBodyOffset finds it again, which is also how a second attempt with the same skin is
// noticed.
void ZorHybridVariableOffsetImp::AppendSubBody(ZorBody* iSkin, short iOrientation, const ZorListPtrZorFace& iFacesToRemove,
                                               const double* iValue) {
  if (Context.FindSubBodyOffset(iSkin)) ZorhvoRaiseInvalidInput("this skin was given already");
  CheckValues({iValue});
  auto* const skin = new ZorhvoSubBodyOffset(Context, iSkin, iOrientation, iValue ? std::optional(*iValue) : std::nullopt);
  skin->AppendFacesToRemove(iFacesToRemove, true);
}
// The two pointers decide the kind of wire: none leaves the values to be found, the first alone
// makes it constant, and both let the offset run from one to the other.
void ZorHybridVariableOffsetImp::AppendWireBody(ZorBody* iWire, const double* iFirst, const double* iLast) {
  if (Context.FindInputWire(iWire)) ZorhvoRaiseInvalidInput("this wire was given already");
  CheckValues({iFirst, iLast});
  new ZorhvoInputWire(Context, ZorhvoNeed(iWire), iFirst, iLast);
}
void ZorHybridVariableOffsetImp::AppendVertexBody(ZorBody* iVertex, double iValue) {
  CheckValues({&iValue});
  new ZorhvoInputVertex(Context, ZorhvoNeed(iVertex), iValue);
}
// The wire has to be appended first, as FindInputWire can't find it before. Mode 3 makes
// ComputeConstraints treat medium curves and makes WriteInput record this wire among the medium
// ones, so a mode set after this call would undo that.
void ZorHybridVariableOffsetImp::AppendMediumWireBody(ZorBody* iWire, double iValue) {
  AppendWireBody(iWire, &iValue, nullptr);
  Context.FindInputWire(iWire)->SetMediumCurve();
  Context.MediumCurveMode = 3;
}
void ZorHybridVariableOffsetImp::SetLayDownTolerance(double iTolerance) {
  // Written as a negated comparison so that a NaN is refused too. The small relative margin lets a
  // value pass that equals the model's tolerance but for rounding.
  if (!(iTolerance >= Context.LengthTolerance * (1 - Context.ValueTolerance)))
    ZorhvoRaiseInvalidInput("the tolerance is finer than the model's");
  Context.LayDownTolerance = iTolerance;
}

// Leaves out the parts that skins were divided into, which are in the same list but have a father.
// The result is a list of its own, so a loop over it may create parts, and with them new entries
// in Context, without being disturbed.
static std::vector<ZorhvoSubBodyOffset*> GetGivenSkins(const ZorhvoHybridVariableOffsetContext& iContext) {
  std::vector<ZorhvoSubBodyOffset*> skins = iContext.SubBodies.NewestFirst();
  std::erase_if(skins, [](const ZorhvoSubBodyOffset* iSkin) { return !iSkin->IsGiven(); });
  return skins;
}

// Gives null when the user stops it. Without partial results one failure is enough to raise an
// error; with them the join goes on with whatever could be offset.
ZorBody* ZorHybridVariableOffsetImp::Run() {
  const ZorhvoTimer timer(Context, 1, "ZorHybridVariableOffsetImp::Run");
  ComputeConstraints();
  int failures = 0;
  // A failure doesn't end the loop: the other skins are still tried, so that the error below can
  // show the refusing faces of all skins at once.
  for (const ZorhvoSubBodyOffset* skin : GetGivenSkins(Context)) {
    if (!Context.MayGoOn) return nullptr;
    if (RunOnSubBody(skin->GetBody())) continue;
    failures++;
    if (Context.PartialResultMode != 0) RunInParts(*skin);
  }
  if (!Context.MayGoOn) return nullptr;
  if (failures > 0 && Context.PartialResultMode == 0) {
    ZorhvoTell("Some offsets are KO.");
    ZorListPtrZorCell refused;
    for (const ZorhvoSubBodyOffset* skin : GetGivenSkins(Context))
      for (ZorFace* face : skin->GetTrickyFaces()) refused.Append(face);
    ZorhvoUtil::RaiseAt(ZorErrors::TopOpInVarOffUpdateFails_ERR_7648, ZorhvoUtil::CreateBody(Context, refused));
  }
  return RunJoin();
}

// The faces that refuse are left out, as long as there are new ones.
void ZorHybridVariableOffsetImp::RunInParts(const ZorhvoSubBodyOffset& iSkin) {
  // One error for the whole run: it is made at the first failure, gathers the diagnoses of later
  // ones, and is dropped when ComputeConstraints starts anew.
  if (!PartialResultError)
    PartialResultError = ZorHandle<ZorTopOpInError>::Adopt(
        new ZorTopOpInError(ZorErrors::TopOpInVarOffUpdateFails_ERR_7648.Key, "ZorTopologicalOperators"));
  ZorListPtrZorFace removed;
  do {
    // The error is read before the next attempt, which may replace it. A skin without one gives
    // null here and adds nothing.
    if (const auto* const error = dynamic_cast<const ZorTopOpInError*>(iSkin.GetOffsetError())) {
      ZorListPtr<ZorQelDiagnosis> diagnoses;
      error->GetDiagnosisList(diagnoses, 0);
      PartialResultError->SetDiagnosisList(diagnoses, 1);
    }
    ZorListPtrZorFace refused;
    // All given skins are asked, not just this one, as constant skins of a group are offset
    // together. The faces are marked as not given, which keeps them apart from those the user
    // chose to remove.
    for (ZorhvoSubBodyOffset* skin : GetGivenSkins(Context)) {
      const ZorListPtrZorFace faces = skin->GetTrickyFaces();
      if (faces.Size() > 0) skin->AppendFacesToRemove(faces, false);
      refused.Append(faces);
    }
    // What was removed in an earlier round doesn't count again, so each further round needs at
    // least one new face and the loop must end. If A and B refuse first and then B alone, nothing
    // is left after this line and the skin is given up.
    refused.Remove(removed);
    if (refused.Size() == 0) return;
    removed.Append(refused);
  } while (Context.MayGoOn && !RunOnSubBody(iSkin.GetBody()));
}

// Runs a check over everything before it raises, so that one error carries all the diagnoses and
// not just the first.
template <class Check>
static void RaiseWhatIsWrong(const Check& iCheck) {
  ZorListPtr<ZorQelDiagnosis> diagnoses;
  iCheck(diagnoses);
  if (diagnoses.Size() > 0) ZorhvoUtil::RaiseAll(diagnoses);
}

// May be called again: Restart and the reset of the partial error come before all else. The order
// below matters, as zones need the sewn surface, groups need zones, and the last checks look at
// what all of this has found.
void ZorHybridVariableOffsetImp::ComputeConstraints() {
  const ZorhvoTimer timer(Context, 1, "ZorHybridVariableOffsetImp::ComputeConstraints");
  Context.Restart();
  PartialResultError = nullptr;
  for (const ZorhvoSubBodyOffset* skin : GetGivenSkins(Context)) Context.NumberOfFaces += skin->GetBody()->GetCells(2).Size();
  if (Context.Options.CheckInputBodies3DBox) CheckSkinsLieOnBaseSurface();
  if (Context.Options.NewConstraintComputer) CheckSkinsOverlap();
  // Kept until the end, because the two closing checks ask the same object that did the computing.
  ZorhvoConstraintsComputerIntermediary intermediary(Context);
  // With this option variable skins are divided into smooth parts and the smooth contacts are
  // found before the constraints are computed; several zones may then come of it. Without it no
  // skin is divided here and one zone takes them all.
  const bool hasZones = Context.Options.DevR18TrimExtrapol;
  if (hasZones) {
    for (ZorhvoSubBodyOffset* skin : GetGivenSkins(Context))
      if (skin->IsVariable()) skin->CreateChildren();
    ZorhvoConstraintsComputerIntermediary(Context).FindSmoothContacts();
  }
  // Medium curves are sought before the intermediary runs, but checked against the skins further
  // down, when the zones have their local surfaces.
  if (Context.MediumCurveMode != 0)
    RaiseWhatIsWrong([&](ZorListPtr<ZorQelDiagnosis>& ioDiagnoses) {
      for (ZorhvoInputWire* wire : Context.InputWires.NewestFirst()) wire->DetectMediumCurve(ioDiagnoses);
    });
  const std::shared_ptr<const ZorhvoSewnSurface> sewn = intermediary.Run();
  if (hasZones) {
    ZorhvoCreateSmoothZones(Context);
  } else {
    // Context keeps the zone, so the loops below work alike for one zone and for many.
    auto* const zone = new ZorhvoSmoothZone(Context);
    for (ZorhvoSubBodyOffset* skin : GetGivenSkins(Context)) skin->Zone = zone;
  }
  // The zones share one sewn surface, and each must have it before the next loop prepares local
  // surfaces.
  for (ZorhvoSmoothZone* zone : Context.SmoothZones.NewestFirst()) zone->Sewn = sewn;
  for (ZorhvoSmoothZone* zone : Context.SmoothZones.NewestFirst()) zone->PrepareLocalBaseSurface();
  if (Context.MediumCurveMode != 0)
    RaiseWhatIsWrong([&](ZorListPtr<ZorQelDiagnosis>& ioDiagnoses) {
      // A divided skin is passed over, since its parts do the work and are in the same list.
      for (ZorhvoSubBodyOffset* skin : Context.SubBodies.NewestFirst())
        if (skin->IsVariable() && skin->IsLeaf()) skin->CheckMediumCurves(ioDiagnoses);
    });
  if (Context.MultiConstantMode != 0) {
    // Groups are made zone by zone, and all of them exist before the first one is checked.
    for (ZorhvoSmoothZone* zone : Context.SmoothZones.NewestFirst()) zone->GroupConstantSkins();
    RaiseWhatIsWrong([&](ZorListPtr<ZorQelDiagnosis>& ioDiagnoses) {
      for (ZorhvoConnectedConstantSubBodies* group : Context.Groups.NewestFirst()) group->CheckInput(ioDiagnoses);
    });
  }
  intermediary.CheckSteps();
  intermediary.CheckConstantSkinsAreUsed();
  Context.Advance(20);
}

// Success means that no face refuses in the latest attempt. Progress is reported for a success
// alone, so a skin that RunInParts tries several times isn't counted for its failures.
bool ZorHybridVariableOffsetImp::RunOnSubBody(const ZorBody* iSkin) {
  ZorhvoSubBodyOffset* const skin = Context.FindSubBodyOffset(iSkin);
  if (!skin) ZorhvoRaiseInvalidInput("this skin was never given");
  const ZorhvoTimer timer(Context, 1, "ZorHybridVariableOffsetImp::RunOnSubBody", skin->GetNumber());
  skin->Run();
  const bool isDone = skin->GetTrickyFaces().Size() == 0;
  if (isDone) skin->ReportProgress();
  return isDone;
}

// Needs the constraints and the offsets of the skins. A skin that failed doesn't stop it: an error
// comes only when no zone has a result.
ZorBody* ZorHybridVariableOffsetImp::RunJoin() {
  const ZorhvoTimer timer(Context, 1, "ZorHybridVariableOffsetImp::RunJoin");
  const std::vector<ZorhvoSmoothZone*> zones = Context.SmoothZones.NewestFirst();
  // Every zone is joined before the first one is split, so a split can count on the joins of all
  // zones.
  for (ZorhvoSmoothZone* zone : zones) zone->RunJoin();
  if (Context.Options.DevR18TrimExtrapol)
    for (ZorhvoSmoothZone* zone : zones) zone->RunSplit();
  ZorListPtrZorBody results;
  for (const ZorhvoSmoothZone* zone : zones)
    if (ZorBody* const result = zone->GetResult()) results.Append(result);
  if (results.Size() == 0) {
    ZorhvoTell("No offset to assemble.");
    ZorRaise(ZorErrors::TopOpIntVarOffAllOffsetsFail_ERR_7644);
  }
  const ZorHandle<ZorQelJournalList> journal = Context.MakeJournal();
  ZorBody* const result = ZorhvoUtilOperator::AssembleBodies(Context, results, 0.1, journal);
  ZorhvoUtil::NameBody(Context, result, "FinalJoin");
  ReportJournal(journal);
  ZorhvoAnomaly::HandOverWarnings(Context);
  Context.Advance(10);
  return result;
}

// Every cell of the result was created from cells of the skins.
void ZorHybridVariableOffsetImp::ReportJournal(ZorQelJournalList* iJoinJournal) const {
  // Without a journal to fill, nothing is collected.
  ZorQelJournalList* const target = Context.GetOperator()->GetJournal();
  if (!target) return;
  // Everything is put together in a journal of its own and copied to the operator's at the very
  // end, so an error on the way leaves that one as it was. The items of the zones go in before
  // those of the final join, whose input is what the zones made.
  const ZorHandle<ZorQelJournalList> journal = Context.MakeJournal();
  for (const ZorhvoSmoothZone* zone : Context.SmoothZones.NewestFirst()) zone->CollectJournals(journal);
  ZorhvoUtilJournal::Insert(journal, iJoinJournal);
  journal->Tass();
  for (ZorQelJournal* entry = journal->Next(nullptr); entry; entry = journal->Next(entry))
    if (ZorQelJournalItem* const item = entry->CastToReportItem()) {
      // A zone's face that the join merely trimmed would stand as modified, though to the caller
      // it is a new face made from a skin's. Items of other types keep theirs.
      if (item->GetType() == ZorQelJournal::Modification || item->GetType() == ZorQelJournal::Merge)
        item->ChangeType(ZorQelJournal::Creation);
      item->SetAssociatedInfo(nullptr);
    }
  journal->Duplicate(target, 1);
}

// A rough test with boxes that finds skins lying clearly elsewhere. The base surface's box is
// scaled up by 1% and the skin's scaled down by 1% and drawn in by 0.5, so small deviations at the
// border don't count. An empty base box tells nothing and ends the test.
void ZorHybridVariableOffsetImp::CheckSkinsLieOnBaseSurface() const {
  ZorMathBox base = Context.BaseSurface->GetBoundingBox();
  base.LocalScale(1.01);
  if (base.IsEmpty()) return;
  ZorListPtrZorBody places;
  for (const ZorhvoSubBodyOffset* skin : GetGivenSkins(Context)) {
    ZorMathBox box = skin->GetBody()->GetBoundingBox();
    box.LocalScale(0.99);
    box.Inflate(-0.5);
    if (base.IsContaining(box, 0)) continue;
    // A box that sticks out is only a suspicion. The skin is blamed when one of its vertices lies
    // outside too, and the first such vertex settles it.
    for (const ZorVertex* vertex : skin->GetBody()->GetCells<ZorVertex>())
      if (!base.IsContaining(vertex->GetMathPoint(), Context.LengthTolerance)) {
        places.Append(ZorhvoUtil::ShareBody(Context, skin->GetBody()));
        break;
      }
  }
  if (places.Size() == 0) return;
  ZorhvoTell("A subBody is not laying on the base surface.");
  ZorhvoUtil::RaiseAt(ZorErrors::TopOpIntVarOff_SewingFailed_ERR_7642, places);
}

// The option sets how thorough this is: from 2 on shared faces are looked for and shown, at 3 the
// assembled skins are examined, and the areas are compared at any level unless that examination
// has decided.
void ZorHybridVariableOffsetImp::CheckSkinsOverlap() const {
  if (Context.Options.CheckInputOverlap >= 2) CheckCommonFaces();
  if (!AreOverlapping()) return;
  ZorhvoTell("Some input skins are overlaping.");
  ZorRaise(ZorErrors::TopOpInVarOffSkinsOverlap_ERR_7637);
}

void ZorHybridVariableOffsetImp::CheckCommonFaces() const {
  ZorListPtrZorCell common;
  ZorCellIndex seen;
  for (const ZorhvoSubBodyOffset* skin : GetGivenSkins(Context))
    for (ZorCell* face : skin->GetBody()->GetCells(2)) {
      // The search comes before the face is added, so a first meeting never counts. A face in
      // three skins is noted at the second and found in the list at the third, so it is shown
      // once.
      if (seen.Find(face) != ZorCellIndex::Absent && common.Locate(face) == 0) common.Append(face);
      seen.Add(face);
    }
  if (common.Size() == 0) return;
  ZorhvoTell("Some input skins are overlaping.");
  ZorhvoTell("The following faces are in several input skins.");
  ZorhvoUtil::DumpCells(ZorQelOutput::GetOut(), common, "duplicatedFacesList");
  ZorhvoUtil::RaiseAt(ZorErrors::TopOpInVarOffSkinsOverlap_ERR_7637, ZorhvoUtil::CreateBody(Context, common));
}

// Skins that lie side by side on the base surface can't have more area than it has. The limit
// leaves a thousandth for inaccuracy: on a base of 1000, skins of 1000.5 in all pass and skins of
// 1001.5 overlap.
bool ZorHybridVariableOffsetImp::AreOverlapping() const {
  ZorListPtrZorBody skins;
  double area = 0;
  for (const ZorhvoSubBodyOffset* skin : GetGivenSkins(Context)) {
    skins.Append(skin->GetBody());
    area += ZorhvoUtil::ComputeArea(Context, skin->GetBody());
  }
  // If the assembled skins pass the checker there is no overlap. If they fail while the base
  // surface passes, the skins are to blame.
  if (Context.Options.CheckInputOverlap == 3 && skins.Size() > 0) {
    const auto isGood = [](ZorBody* iBody) {
      ZorChecker checker(iBody);
      checker.Run();
      return checker.GetLogicalResult();
    };
    const ZorTemporary<ZorBody> all(ZorhvoUtilOperator::AssembleBodies(Context, skins, 0.1, nullptr));
    // An error of the checker is no verdict, so it is dropped and the areas decide. The assembling
    // stands outside and its errors go on to the caller.
    try {
      if (isGood(all.get())) return false;
      if (isGood(Context.BaseSurface)) return true;  // else the faces of the part cross by themselves: the areas tell
    } catch (const ZorXHContext&) {
    }
  }
  return area > 1.001 * ZorhvoUtil::ComputeArea(Context, Context.BaseSurface);
}

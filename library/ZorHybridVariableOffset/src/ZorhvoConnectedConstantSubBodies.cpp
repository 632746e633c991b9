/*
 * Offsets a group of skins with constant values as one body. Prepare assembles the members and
 * notes for each assembled face which member it came from, so that values and failures can be
 * traced back. CheckInput reports contacts between different values that are smooth, weakly sharp
 * or fading, unless steps are allowed. Run then splits the assembly at smooth steps, offsets the
 * parts, joins them by walls and keeps the history in _OffsetJournal. Both call Prepare
 * themselves, so either may come first, but all members must be added before.
 */
#include "ZorhvoConnectedConstantSubBodies.h"

#include "Registration/ZorBrindleLoad.h"
#include "ZorhvoErrors.h"
#include "ZorhvoUtil.h"
#include "fill/ZorFrFTopologicalSegmentSweep.h"
#include "offset/ZorThick.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorEdgeQueries.h"
#include "topology/ZorTopBuilder.h"
#include "topology/ZorTopTools.h"

static constexpr double SmoothContactAngle = 0.0087266463, SharpEndAngle = 0.0261;

// An edge between two faces that move by different values, the first one by less.
struct ZorhvoConnectedConstantSubBodies::Contact {
  ZorEdge* Edge;
  ZorFace *First, *Second;
  // Positive for contacts from FindContacts: the higher value minus the lower one.
  double Height;
  // The answer depends on iAngle: an edge that isn't smooth within a narrow angle can be so within
  // a wider one, which is how CheckInput finds weakly sharp edges.
  bool IsSmoothWithin(double iAngle) const {
    ZorTopSharpness sharpness;
    Edge->GetSharpness(nullptr, First, Second, sharpness, nullptr, nullptr, iAngle);
    return sharpness.Kind == 2;
  }
  bool IsSharpAt(const ZorCrvParam& iParam) const {
    const double angle = EvalLocalAngle(Edge, First, Second, iParam);
    // Angles near 0 and near half a turn both count as not sharp: 3.13 leaves about 0.012, below
    // the limit, while 1.57 is well above it.
    return std::min(angle, ZorPI - angle) >= SharpEndAngle;
  }
};

void ZorhvoConnectedConstantSubBodies::Add(ZorhvoSubBodyOffset& ioSkin) {
  _Members.push_back(&ioSkin);
  ioSkin.Group = this;
}

void ZorhvoConnectedConstantSubBodies::Prepare() {
  // The flag is set before the work, so a member added after the first call is left out of the
  // assembly.
  if (std::exchange(_IsPrepared, true)) return;
  _Faces.clear();
  _Result.reset();
  _Assembled.reset();
  _OffsetJournal = _Context.MakeJournal();
  ZorListPtrZorBody skins;
  for (ZorhvoSubBodyOffset* member : _Members) {
    member->Prepare();
    if (!member->IsEmpty()) skins.Append(member->GetPreparedBody());
  }
  // _Assembled stays null when each member is empty, and CheckInput and Run both stop on that.
  if (skins.Size() == 0) return;
  _Assembled.reset(ZorhvoUtilOperator::AssembleBodies(_Context, skins, _Context.LengthTolerance, _OffsetJournal,
                                                      "Assemble Operator Error of connected constant SubBodies."));
  ZorhvoUtil::NameBody(_Context, _Assembled.get(), "ConnectCst", GetNumber());
  // The assembly may give one face several images. Each image gets its own record, with the face
  // of the member it came from.
  for (ZorhvoSubBodyOffset* member : _Members)
    if (!member->IsEmpty())
      for (ZorFace* face : member->GetPreparedBody()->GetCells<ZorFace>())
        for (ZorCell* image : ZorhvoUtilJournal::FindLastCells(_OffsetJournal, face))
          _Faces.push_back({face, static_cast<ZorFace*>(image), member});
}

const ZorhvoSubBodyOffset* ZorhvoConnectedConstantSubBodies::FindMember(const ZorFace* iFace) const {
  return ZorhvoNeed(std::ranges::find(_Faces, iFace, &Face::Assembled) == _Faces.end()
                        ? nullptr
                        : std::ranges::find(_Faces, iFace, &Face::Assembled)->Member);
}

std::vector<ZorhvoConnectedConstantSubBodies::Contact> ZorhvoConnectedConstantSubBodies::FindContacts() const {
  std::vector<Contact> contacts;
  for (ZorEdge* edge : _Assembled->GetCells<ZorEdge>()) {
    ZorFace *first = ZorhvoUtil::GetBoundedFace(edge, _Assembled.get()),
            *second = ZorhvoUtil::GetBoundedFace(edge, _Assembled.get(), 1);
    // An edge with a single face is an outer border and has no contact.
    if (!second) continue;
    double low = *FindMember(first)->GetValue(), high = *FindMember(second)->GetValue();
    // The limit grows with the values, and the added 1 keeps it above zero for values near zero.
    // With a tolerance of 0.001, values 2 and 5 have a limit of 0.006 and differ by 3, so the
    // contact is kept.
    if (std::abs(high - low) <= (std::max(std::abs(low), std::abs(high)) + 1) * _Context.ValueTolerance) continue;
    // The order goes by sign, not by size: for 1 and -3 the face with -3 becomes the first and the
    // height is 4. MakeWall counts on this order.
    if (low > high) {
      std::swap(low, high);
      std::swap(first, second);
    }
    contacts.push_back({edge, first, second, high - low});
  }
  return contacts;
}

bool ZorhvoConnectedConstantSubBodies::MayHaveSteps(const ZorhvoHybridVariableOffsetContext& iContext) {
  return ZorSwitch.ZorVariableOffset_MultiConstantG1Allowed != 0 || iContext.TangentMultiConstantAllowedMode != 0;
}

void ZorhvoConnectedConstantSubBodies::CheckInput(ZorListPtr<ZorQelDiagnosis>& ioDiagnoses) {
  const ZorhvoTimer timer(_Context, 2, "ZorhvoConnectedConstantSubBodies::CheckInput", GetNumber());
  Prepare();
  // Where steps are allowed none of the three contact checks is made, not even the one for fading
  // edges.
  if (!_Assembled || MayHaveSteps(_Context)) return;
  ZorListPtrZorCell smooth, weaklySharp, fading, fadingEnds;
  for (const Contact& contact : FindContacts()) {
    ZorEdge* const edge = contact.Edge;
    // The order of the cases matters: the narrow angle is tried first, then the wider tolerance if
    // the option is set. Without the option, an edge between the two goes on to the fading test.
    if (contact.IsSmoothWithin(SmoothContactAngle)) {
      smooth.Append(edge);
    } else if (_Context.Options.WeaklySharpEdgeError && contact.IsSmoothWithin(_Context.AngularTolerance)) {
      weaklySharp.Append(edge);
    } else if (const bool isSharpAtStart = contact.IsSharpAt(edge->GetStartParam());
               isSharpAtStart != contact.IsSharpAt(edge->GetEndParam())) {
      fading.Append(edge);
      // The vertex reported is the one at the end where the edge is no longer sharp.
      fadingEnds.Append(isSharpAtStart ? edge->GetEndVertex() : edge->GetStartVertex());
    }
  }
  const auto report = [&](const ZorNamedError& iError, const ZorListPtrZorCell& iCells, const ZorListPtrZorCell& iOthers) {
    if (iCells.Size() == 0) return;
    ZorListPtrZorBody others;
    if (iOthers.Size() > 0) others.Append(ZorhvoUtil::CreateBody(_Context, iOthers));
    ioDiagnoses.Append(ZorhvoUtil::Diagnose(iError, ZorhvoUtil::CreateBody(_Context, iCells), others));
  };
  report(ZorErrors::TopOpInVarOffSmoothBetweenConstantAreas_ERR_7638, smooth, {});
  report(ZorErrors::TopOpInVarOffWeaklySharpBetweenConstantAreas_ERR_7647, weaklySharp, {});
  // Here the vertices are the main place of the diagnosis and the edges only go with them.
  report(ZorErrors::TopOpInVarOffFadingBetweenConstantAreas_ERR_7639, fadingEnds, fading);
}

// Faces that hang together without these edges. One part when an edge has the same on both sides: a wall can't fade out.
std::vector<ZorListPtrZorFace> ZorhvoConnectedConstantSubBodies::PartAt(const std::vector<Contact>& iSteps) const {
  const ZorBodyTable& table = _Assembled->GetTable();
  std::vector<ZorListPtrZorFace> parts;
  // Holds the part of each face by its index in the table, or -1 while it isn't reached.
  std::vector<int> partOf(table.Faces().size(), -1);
  // Each face not yet reached starts a new part, which then spreads over all edges but the steps.
  // In a strip of faces A, B, C, D with a step between B and C, A and B form part 0, C and D part
  // 1.
  for (int start = 0; start < std::ssize(partOf) && !iSteps.empty(); start++) {
    if (partOf[start] >= 0) continue;
    const int part = static_cast<int>(parts.size());
    parts.emplace_back();
    partOf[start] = part;
    for (std::vector<int> reached{start}; !reached.empty();) {
      const int face = reached.back();
      reached.pop_back();
      parts.back().Append(table.Faces()[face]);
      for (const int edge : table.EdgesOfFace(face)) {
        if (std::ranges::find(iSteps, table.Edges()[edge], &Contact::Edge) != iSteps.end()) continue;
        // Faces are marked when they are put on the stack, so none is put there twice. Writing the
        // number again does no harm: a face across such an edge can only belong to the same part.
        for (const ZorBodyTable::FaceUse& next : table.FacesOf(edge))
          if (std::exchange(partOf[next.Face], part) < 0) reached.push_back(next.Face);
      }
    }
  }
  const auto isParted = [&](const Contact& iStep) {
    return std::ranges::none_of(
        parts, [&](const ZorListPtrZorFace& iPart) { return iPart.Locate(iStep.First) > 0 && iPart.Locate(iStep.Second) > 0; });
  };
  // One step whose two faces ended up in the same part is enough to give up the split, for example
  // when the faces are still connected around the end of the step.
  if (iSteps.empty() || !std::ranges::all_of(iSteps, isParted)) return {_Assembled->GetCells<ZorFace>()};
  return parts;
}

ZorTemporary<ZorBody> ZorhvoConnectedConstantSubBodies::Offset(const ZorListPtrZorFace& iFaces, ZorQelJournalList* ioJournal,
                                                               ZorListPtrZorFace& oTrickyFaces) const {
  std::vector<short> senses;
  for (const ZorFace* face : iFaces) {
    short sense = 1;
    ZorTopTools::GetShell(_Assembled.get(), face, &sense);
    // The new body needs each face with the orientation it has in its shell; whatever isn't -1 is
    // taken as 1.
    senses.push_back(sense == -1 ? short{-1} : short{1});
  }
  // If the list has as many faces as the assembly, the assembly itself is offset and no body is
  // made for the part.
  const bool isWhole = iFaces.Size() == _Assembled->GetCells(2).Size();
  const ZorTemporary<ZorBody> part(isWhole ? nullptr : ZorTopBuilder(_Context.GetFactory()).CreateBody(iFaces, senses.data()));
  ZorTopData data = _Context.MakeData(ioJournal);
  ZorThick thick(&data, isWhole ? _Assembled.get() : part.get(), 0);
  thick.SetFreezeMode(0);
  thick.SetJournalTypeForFaceOffset(ZorQelJournal::Creation, nullptr);
  thick.SetPropagationOff();
  thick.SetSharpBorderMode(1);
  thick.SetJournalForBioffsetFaceFromInternalEdge(_Context.Options.BiOffsetFaceJournal);
  // Faces of one part can still have different values, since it is only split at smooth steps.
  for (ZorFace* face : iFaces) thick.Append(face, *FindMember(face)->GetValue());
  try {
    thick.Run();
    if (!thick.GetResult()) ZorRaise(ZorErrors::TopOpInInvalidOperator);
  } catch (const ZorXHContext&) {
    // The faces must be fetched before the error goes on, because the operator is gone once this
    // method is left.
    thick.GetTrickyFaces(oTrickyFaces);
    throw;
  }
  return ZorTemporary<ZorBody>(thick.GetResult());
}

// From the lower side of a step up to the other one.
ZorTemporary<ZorBody> ZorhvoConnectedConstantSubBodies::MakeWall(const Contact& iStep, ZorBody* iLower,
                                                                 ZorQelJournalList* ioJournal) const {
  ZorListPtrZorCell foot;
  // The journal is shared by the offsets of all parts, so the step edge can have images on both
  // sides. Only those in the lower body are the foot of the wall.
  for (ZorCell* image : ZorhvoUtilJournal::FindLastCells(ioJournal, iStep.Edge))
    if (iLower->Contains(image)) foot.Append(image);
  if (foot.Size() == 0) return {};
  const ZorTemporary<ZorBody> wire(ZorTopBuilder(_Context.GetFactory()).CreateBody(foot));
  ZorListVal<ZorMathPoint2D> heights;
  // The same height at both ends makes the law constant: a step from 2 to 5 gives 3 at ratio 0 and
  // at ratio 1.
  for (const double ratio : {0., 1.}) heights.Append({ratio, iStep.Height});
  const ZorTemporary<ZorLaw> height(_Context.GetFactory()->CreateLaw(heights));
  ZorTopData data = _Context.MakeData();
  const std::unique_ptr<ZorFrFTopologicalSegmentSweep> sweep(
      ZorCreateFrFTopologicalSegmentSweep(_Context.GetFactory(), &data, ZorListPtr<ZorGeometry>(wire.get())));
  sweep->SetFreezeMode(0);
  sweep->SetReference(iLower);
  sweep->SetLengthLaws(height.get());
  sweep->Run();
  for (const int dimension : {2, 1})  // corners are those of the offsets
    for (ZorCell* cell : sweep->GetResult()->GetCells(dimension))
      ioJournal->Report(ZorQelJournal::Creation, iStep.Edge, cell, nullptr);
  return ZorTemporary<ZorBody>(sweep->GetResult());
}

// Where skins with different values go on smoothly into each other, each moves by itself, and walls join them.
void ZorhvoConnectedConstantSubBodies::Run() {
  Prepare();
  if (std::exchange(_IsDone, true) || !_Assembled) return;
  const ZorhvoTimer timer(_Context, 2, "ZorhvoConnectedConstantSubBodies::RunOffset", GetNumber());
  std::vector<Contact> steps;
  if (MayHaveSteps(_Context)) steps = FindContacts();
  // Sharp contacts between different values stay inside a part. Without steps PartAt returns the
  // whole assembly as one part.
  std::erase_if(steps, [](const Contact& iContact) { return !iContact.IsSmoothWithin(SmoothContactAngle); });
  ZorListPtrZorFace tricky;
  try {
    const std::vector<ZorListPtrZorFace> parts = PartAt(steps);
    // Steps exist but the assembly couldn't be split at them. The faces on both sides of each step
    // are blamed, and the error goes to the handler below.
    if (parts.size() < 2 && !steps.empty()) {
      for (const Contact& step : steps)
        for (ZorFace* face : {step.First, step.Second})
          if (tricky.Locate(face) == 0) tricky.Append(face);
      ZorRaise(ZorErrors::TopOpInInvalidOperator);
    }
    // New entries are kept apart from _OffsetJournal until everything has succeeded.
    const ZorHandle<ZorQelJournalList> made = _Context.MakeJournal(), joined = _Context.MakeJournal();
    std::vector<ZorTemporary<ZorBody>> bodies;
    for (const ZorListPtrZorFace& part : parts) bodies.push_back(Offset(part, made, tricky));
    // The first bodies match the parts by index, and walls are only added behind them, so
    // bodies[part] stays the offset of parts[part]. All offsets must be done by now, and each wall
    // starts from the part that holds the lower face.
    for (std::size_t part = 0; part < parts.size() && parts.size() > 1; part++)
      for (const Contact& step : steps)
        if (parts[part].Locate(step.First) > 0)
          if (ZorTemporary<ZorBody> wall = MakeWall(step, bodies[part].get(), made)) bodies.push_back(std::move(wall));
    ZorListPtrZorBody all;
    for (const ZorTemporary<ZorBody>& body : bodies) all.Append(body.get());
    _Result.reset(ZorhvoUtilOperator::AssembleBodies(_Context, all, _Context.LengthTolerance, joined));
    ZorhvoUtil::NameBody(_Context, _Result.get(), "ConnectOffR", GetNumber());
    ZorhvoUtilJournal::Insert(_OffsetJournal, made);
    ZorhvoUtilJournal::Insert(_OffsetJournal, joined);
  } catch (ZorXHContext& caught) {
    ZorhvoTellNonFatal("ZorThick error.");
    const auto error = ZorHandle<ZorError>::Adopt(caught.Take());
    _OffsetJournal = nullptr;
    for (ZorhvoSubBodyOffset* member : _Members) {
      ZorListPtrZorFace own;
      // Tricky faces belong to the assembly, so they are translated back to the faces of the
      // member.
      for (const Face& face : _Faces)
        if (face.Member == member && tricky.Locate(face.Assembled) > 0) own.Append(face.Own);
      // Only members with a tricky face fail. If no face is known, each member gets the error with
      // an empty list, so that the failure isn't lost.
      if (own.Size() > 0 || tricky.Size() == 0) member->SetFailure(error, own);
    }
  }
}

void ZorhvoConnectedConstantSubBodies::Dump(ZorQelOutput& ioOutput) const {
  ZorhvoAlgoElt::Dump(ioOutput);
  ZorhvoUtil::DumpTag(ioOutput, "  _Result", _Result.get());
  ZorhvoUtil::DumpTag(ioOutput, "  _AssembleBodyToOffset", _Assembled.get());
  for (std::size_t i = 0; i < _Members.size(); i++)
    ioOutput << "  _SubBodyOffsetList[" << i + 1 << "] =" << ZorhvoAlgoEltLabel{_Members[i], 7} << "\n";
}

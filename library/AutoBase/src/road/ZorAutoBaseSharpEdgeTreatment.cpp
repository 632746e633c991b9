/*
 * Replaces a sharp edge between two faces by a blend. For each pair of faces Run calls
 * TreatFacePair, which finds the sharp edges, has a blend built between two wires beside the edge
 * and sews it into the body. Every success becomes the body for the next attempt, while one
 * journal per pair of persistent faces records the way from the input. Edges that remain sharp are
 * reported in a warning. Errors of the operators end only the attempt in which they occur.
 */
#include "AutoBase/ZorAutoBaseSharpEdgeTreatment.h"

#include "../zones/ZoneTools.h"
#include "AreThere.h"
#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseDiagnosis.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "curves/ZorQuinticInterpolation.h"
#include "cut/ZorDynTrimSew.h"
#include "fill/ZorTopBlend.h"
#include "project/ZorProjectWires.h"
#include "round/ZorRibbonHomotopyQel.h"
#include "system/ZorNamedErrors.h"

using Treatment = ZorAutoBaseSharpEdgeTreatment;

// How wide a blend is, and how far its sides may be moved onto the faces, in parts of the distance between the edge's ends.
static constexpr double BlendShare = 0.2;

// The faces come in twos: 1 with 2, 3 with 4. Of five faces the last has no partner and is not
// used. A pair that is incomplete or fails leaves the result so far in place.
void Treatment::Run() {
  if (!_Input) return;
  for (int i = 1; i < _Faces.Size(); i += 2) {
    if (!_Faces[i] || !_Faces[i + 1]) continue;
    ZorPersistentBody* treated = nullptr;
    try {
      treated = TreatFacePair(_Result ? _Result : _Input, _Faces[i], _Faces[i + 1]);
    } catch (ZorXHContext&) {
    }
    if (!treated) continue;
    // Only a result made here is removed once it is replaced; _Input stays.
    if (_Result) Oracle()->PersistentCellFactory()->RemoveBody(_Result, true);
    _Result = treated;
  }
}

// Edges common to both faces at which they meet at a sharp angle, judged with half a degree (pi /
// 360) as the tolerance.
static ZorListPtrZorEdge FindSharpEdges(const ZorAutoBaseUtilities& iUtilities, ZorFace* iFirst, ZorFace* iSecond) {
  ZorListPtrZorCell common;
  iUtilities.GetCommonBoundingCells(iFirst, iSecond, common);
  ZorListPtrZorEdge edges;
  for (ZorCell* const cell : common) {
    auto* const edge = dynamic_cast<ZorEdge*>(cell);
    ZorTopSharpness sharpness;
    if (edge && edge->GetSharpness(nullptr, iFirst, iSecond, sharpness, nullptr, nullptr, ZorPI / 360) && sharpness.Kind == 1)
      edges.Append(edge);
  }
  return edges;
}

// What the faces from that place on are in the sewn body; null where that isn't one face.
static void FollowFaces(ZorListPtrZorFace& ioFaces, int iFrom, const ZorQelJournalList* iJournal, const ZorBody* iSewn) {
  for (int i = iFrom; i <= ioFaces.Size(); ++i) {
    // A face that the sewing has left in the body needs no lookup.
    if (!ioFaces[i] || iSewn->Contains(ioFaces[i])) continue;
    ZorQelJournal::Objects lasts;
    iJournal->FindLasts(ioFaces[i], lasts, 1);
    ZorListPtrZorFace faces;
    for (ZorGeometry* const last : lasts)
      if (auto* const face = dynamic_cast<ZorFace*>(last)) faces.Append(face);
    ioFaces[i] = faces.Size() == 1 ? faces[1] : nullptr;
  }
}

// One persistent face may be several faces in the body, so all combinations are tried. Null when
// no blend could be sewn in; the warning about sharp edges is sent even then.
ZorPersistentBody* Treatment::TreatFacePair(ZorPersistentBody* iBody, ZorPersistentFace* iFirst, ZorPersistentFace* iSecond) {
  if (!AreThere(iBody, iFirst, iSecond, Context())) return nullptr;
  ZorBody* const input = iBody->GetBody(Context());
  ZorListPtrZorFace first, second;
  iFirst->GetFaceRepresentationInContainer(Context(), iBody, first);
  iSecond->GetFaceRepresentationInContainer(Context(), iBody, second);
  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Oracle()->GetSoftwareConfiguration()));
  const ZorAutoBaseUtilities utilities(Oracle(), Context());
  ZorPersistentCellFactory& cells = *Oracle()->PersistentCellFactory();

  ZorTemporary<ZorBody> result;  // with all blends so far
  std::vector<TemporaryPersistentBody> blends;
  std::vector<ZorHandle<ZorEdge>> untreated;
  for (int i = 1; i <= first.Size(); ++i)
    for (int j = 1; j <= second.Size(); ++j) {
      // FollowFaces may have set entries to null in an earlier round, the current first face
      // included.
      if (!first[i] || !second[j]) continue;
      ZorBody* const working = result ? result.get() : input;
      const ZorListPtrZorEdge edges = FindSharpEdges(utilities, first[i], second[j]);
      // Only a single sharp edge between two faces is treated. With two or more no blend is tried,
      // and all of them count as untreated.
      ZorTemporary<ZorBody> blend(edges.Size() == 1 ? TreatSharpEdge(working, edges[1], first[i], second[j], journal) : nullptr);
      ZorTemporary<ZorBody> sewn(blend ? SewIntoBody(blend.get(), working, journal) : nullptr);
      if (!sewn) {
        untreated.insert(untreated.end(), edges.begin(), edges.end());
        continue;
      }
      // Sewing may have replaced or split faces. First faces before i are finished and needn't be
      // followed, but the second faces are all needed again for the next first face.
      FollowFaces(first, i, journal, sewn.get());
      FollowFaces(second, 1, journal, sewn.get());
      FreezeZorBody(blend.get());
      // The blends become persistent bodies of their own, so that their cells can be followed into
      // the treated body further down.
      blends.emplace_back(cells.CreatePersistentBody(Context(), blend.release(), 1));
      blends.back()->CreateCellsFromZorBody(Context(), 1, 0, 0);
      result = std::move(sewn);
    }

  ZorPersistentBody* treated = nullptr;
  if (result) {
    FreezeZorBody(result.get());
    treated = cells.CreatePersistentBody(Context(), result.release(), 1);
    const ZorTopJournalSpy spy(Oracle()->GetSoftwareConfiguration());
    // The same journal covers every blending and sewing step, so it leads from the cells of the
    // input as well as from those of each blend to the final body.
    iBody->CreateCellsRepresentationFromJournal(Context(), treated, journal, &spy, 0);
    // Both original faces are named as the origin of each new blend face.
    ZorListPtrZorPersistentCell origins(iFirst);
    origins.Append(iSecond);
    for (const TemporaryPersistentBody& blend : blends) {
      blend->CreateCellsRepresentationFromJournal(Context(), treated, journal, &spy, 0);
      ZorListPtrZorPersistentFace faces;
      blend->GetAllFaces(faces);
      for (ZorPersistentFace* const face : faces) {
        face->SetColor({15, 12, 5, 0});
        if (_Journal) _Journal->ReportCreation(origins, face);
      }
    }
    // Comes last, after the cells of the input and of the blends have got their representations in
    // this body.
    treated->Freeze();
  }
  ZorListPtrZorCell sharp;
  for (const ZorHandle<ZorEdge>& edge : untreated) sharp.Append(edge);
  // The same edge can turn up for more than one combination of faces.
  sharp.RemoveDuplicates();
  if (sharp.Size() > 0)
    Oracle()->SendWarning(ZorDiagnoseCells(Oracle(), ZorErrors::TopOpInAutoFilletSharpEdgeGenerated_8151, sharp), 1);
  return treated;
}

// Both wires lie on the body itself, which therefore supports the blend on either side. Null if
// one of the wires or the blend can't be made.
ZorBody* Treatment::TreatSharpEdge(ZorBody* iBody, ZorEdge* iEdge, ZorFace* iFirst, ZorFace* iSecond,
                                   ZorQelJournalList* ioJournal) const {
  if (!AreThere(iBody, iEdge, iFirst, iSecond)) return nullptr;
  ZorTemporary<ZorBody> first, second;
  return ComputeSideWires(iBody, iEdge, iFirst, iSecond, first, second)
             ? BlendWires(first.get(), second.get(), iBody, iBody, ioJournal)
             : nullptr;
}

// Looks for one contact point on each face, starting from the middle of the edge, and draws a wire
// through it on that face's side. Both wires run from the edge's start to its end, so they meet
// there and stand apart in between.
bool Treatment::ComputeSideWires(ZorBody* iBody, ZorEdge* iEdge, ZorFace* iFirst, ZorFace* iSecond, ZorTemporary<ZorBody>& oFirst,
                                 ZorTemporary<ZorBody>& oSecond) const {
  if (!AreThere(iBody, iEdge, iFirst, iSecond)) return false;
  ZorCrvParam middle;
  middle.SetParam(0.5, iEdge->GetLimits());
  const ZorMathPoint start = iEdge->GetStartVertex()->GetMathPoint(), end = iEdge->GetEndVertex()->GetMathPoint();
  // The straight distance counts, not the length along the edge: ends 10 apart give a width of 2.
  const double width = BlendShare * start.DistanceTo(end);

  ZorMathPoint contacts[2];
  try {
    const ZorChordalFilletTool tool(Oracle()->GetSoftwareConfiguration(), width);
    ZorTopData topData(Oracle()->GetSoftwareConfiguration());
    ZorRibbonHomotopyQel homotopy(Context()->GetFactory(), &topData, iBody, iEdge, iEdge->GetEdgeCurve()->Eval(middle).Point,
                                  &tool);
    homotopy.Run();
    if (homotopy.GetDiagnostic() != 1 && homotopy.GetDiagnostic() != 2) return false;
    homotopy.GetPoints(contacts[0], contacts[1]);
    ZorFace* supports[2] = {};
    homotopy.GetSupports(supports[0], supports[1]);
    // The tool may name the faces the other way round. The contacts are swapped then, so that the
    // first wire stays with the first face.
    if (supports[0] == iSecond && supports[1] == iFirst) std::swap(contacts[0], contacts[1]);
  } catch (ZorXHContext&) {
    return false;
  }
  oFirst.reset(ProjectPointsAsWire({start, contacts[0], end}, iBody, width, 1));
  oSecond.reset(ProjectPointsAsWire({start, contacts[1], end}, iBody, width, 1));
  return oFirst && oSecond;
}

// Interpolates a curve through the points, makes a wire of it and projects that onto the support.
// Points farther away than iMaxDistance are not to be reached, which keeps the wire from landing
// on remote parts of the body.
ZorBody* Treatment::ProjectPointsAsWire(const std::vector<ZorMathPoint>& iPoints, ZorBody* iSupport, double iMaxDistance,
                                        short iOrientation) const {
  ZorGeoFactory* const factory = Context()->GetFactory();
  ZorMathSetOfPointsND points(3, static_cast<int>(iPoints.size()));
  for (const ZorMathPoint& point : iPoints) points.AddPoint(point);
  ZorTemporary<ZorCurve> curve;
  try {
    const std::unique_ptr<ZorQuinticInterpolation> interpolation(
        ZorCreateCrvQuinticInterpolation(Oracle()->GetSoftwareConfiguration(), &points, nullptr, nullptr, nullptr, nullptr, 1));
    interpolation->Run();
    curve.reset(interpolation->CreateCurve(factory));
  } catch (ZorXHContext&) {
    return nullptr;
  }
  const ZorTemporary<ZorBody> wire(
      ZorAutoBaseUtilities(Oracle(), Context()).CreateBodyFromCurve(curve.get(), curve->GetLimits(), iOrientation));
  // The curve is still held by its temporary here and goes with it.
  if (!wire) return nullptr;
  static_cast<void>(curve.release());  // goes with the wire, which alone uses it

  ZorTemporary<ZorBody> projected;
  ZorAUTOOPDEBUG::CallOperator("ZorTopSmartProject");
  try {
    ZorTopData topData(Oracle()->GetSoftwareConfiguration());
    const std::unique_ptr<ZorTopSmartProject> projection(
        ZorCreateTopSmartProject(factory, &topData, wire.get(), iSupport, nullptr));
    projection->SetMaxDistanceValue(iMaxDistance);
    projection->Run();
    projected.reset(projection->GetResult());
  } catch (ZorXHContext&) {
  }
  // Placed behind the try block so that the call is also closed after an error.
  ZorAUTOOPDEBUG::EndCallOperator("ZorTopSmartProject");
  // A projection that falls into several domains is refused, since the blend needs one wire on
  // each side.
  return projected && projected->GetNumberOfDomains() == 1 ? projected.release() : nullptr;
}

ZorBody* Treatment::BlendWires(ZorBody* iFirst, ZorBody* iSecond, ZorBody* iFirstSupport, ZorBody* iSecondSupport,
                               ZorQelJournalList* ioJournal) const {
  ZorBody* result = nullptr;
  ZorAUTOOPDEBUG::CallOperator("ZorTopBlend");
  try {
    ZorTopData topData(Oracle()->GetSoftwareConfiguration(), ioJournal);
    const std::unique_ptr<ZorTopBlend> blend(
        ZorCreateTopBlend(Context()->GetFactory(), &topData, iFirst, iSecond, iFirstSupport, iSecondSupport));
    blend->Run();
    result = blend->GetResult();
  } catch (ZorXHContext&) {
  }
  ZorAUTOOPDEBUG::EndCallOperator("ZorTopBlend");
  return result;
}

// The blend is sewn into a new body; the journal notes what became of the cells. Null tells
// TreatFacePair to keep the body it had.
ZorBody* Treatment::SewIntoBody(ZorBody* iBlend, ZorBody* iBody, ZorQelJournalList* ioJournal) const {
  try {
    ZorTopData topData(Oracle()->GetSoftwareConfiguration(), ioJournal);
    const std::unique_ptr<ZorSewSkin> sewing(ZorCreateSewSkin(Context()->GetFactory(), &topData, iBody, iBlend));
    sewing->Run();
    return sewing->GetResult();
  } catch (ZorXHContext&) {
    return nullptr;
  }
}

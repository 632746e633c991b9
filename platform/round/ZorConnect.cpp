/*
 * Finds fillets of one radius between two surfaces by rolling a ball. Each surface is cut to its
 * allowed part and made a face, both faces go into one net, and ribbons are rolled from several
 * places on the first side. Each ribbon face becomes a solution: a trimmed surface with a contact
 * curve on either side. Limits count when Run is called, and each run drops the solutions of the
 * one before.
 */
#include "round/ZorConnect.h"

#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <TopoDS_Compound.hxx>
#include <algorithm>
#include <memory>

#include "engine/ZorEngineAccess.h"
#include "geometry/ZorGeoFactory.h"
#include "round/BallRibbon.h"
#include "system/ZorNamedErrors.h"

ZorConnect* CreateConnect(ZorGeoFactory* iFactory, ZorSoftwareConfiguration*, ZorSurface* iFirst, ZorSurface* iSecond,
                          int iFirstSign, int iSecondSign, const ZorConstantFilletTool* iTool, int iSkill) {
  // A missing tool passes here, but raises in Run when the skill is 0; the unique_ptr then frees
  // the connect.
  if (!iFactory || !iFirst || !iSecond) return nullptr;
  auto connect = std::make_unique<ZorConnect>(iFactory, iFirst, iSecond, iFirstSign, iSecondSign, iTool);
  if (iSkill == 0) connect->Run();
  return connect.release();
}

int ZorConnect::Run() {
  // Cleared before the checks, so that a run that raises leaves no old solutions behind.
  _Solutions.clear();
  if (!_Tool) ZorRaise(ZorErrors::TopOpInNull);
  // Written as a negation so that a radius that isn't a number is refused too.
  if (!(_Tool->GetRadius() > 0)) ZorRaise(ZorErrors::TopOpInTooSmallLength);
  CallEngine("connection of surfaces", [&] { FindSolutions(); });
  return 0;
}

ZorSurLimits ZorConnect::Side::GetPart() const {
  ZorSurLimits part = Limits.IsEmpty() ? Surface->GetLimits() : Limits;
  // Limits that don't meet give an empty part, and FindSolutions then ends without solutions.
  if (!ContactLimits.IsEmpty() && !part.SetToIntersection(ContactLimits)) return {};
  return part;
}

static bool IsOnWay(const BallStrip& iWay, const gp_Vec& iCentre, double iTolerance) {
  for (const BallPatch& patch : iWay.Patches)
    for (std::size_t k = 0; k + 1 < patch.Stations.size(); ++k) {
      const BallStation &from = patch.Stations[k], &to = patch.Stations[k + 1];
      // Both are measured along the way, and neither is negative when the centre lies between the
      // stations. With 1 ahead and 3 behind, the way is compared at a quarter of the piece.
      const double ahead = (iCentre - from.Centre) * from.Along, behind = (to.Centre - iCentre) * to.Along;
      // A sum of 0 would be divided by below.
      if (ahead < 0 || behind < 0 || ahead + behind == 0) continue;
      const gp_Vec near = CentreBetween(from, to, patch.Length[k + 1] - patch.Length[k], ahead / (ahead + behind));
      if ((near - iCentre).Magnitude() < iTolerance) return true;
    }
  return false;
}

// Looks for a ball near places all over the first side, since one way may not lead to all.
void ZorConnect::FindSolutions() {
  const double radius = _Tool->GetRadius();
  TopoDS_Compound both;
  BRep_Builder make;
  make.MakeCompound(both);
  for (const Side& side : _Sides) {
    const ZorSurLimits part = side.GetPart();
    if (part.IsEmpty()) return;
    const double scaleU = side.Surface->GetScaleU(), scaleV = side.Surface->GetScaleV();
    // The engine's parameters are ours divided by the scale: 10 at scale 2 is 5.
    const TopoDS_Face face =
        BRepBuilderAPI_MakeFace(EngineSurfaceOf(side.Surface), part.GetLow().U / scaleU, part.GetHigh().U / scaleU,
                                part.GetLow().V / scaleV, part.GetHigh().V / scaleV, Precision::Confusion());
    // The sign goes into the face's orientation, which is why the request and the roller below can
    // use 1 for both sides. The order of adding gives the faces the numbers 0 and 1 that the
    // request names.
    make.Add(both, face.Oriented(side.Sign < 0 ? TopAbs_REVERSED : TopAbs_FORWARD));
  }
  const FaceNet net(both, 1e-3 * radius);
  RibbonRequest request;
  request.Faces[0] = {0};
  request.Faces[1] = {1};
  request.Radius = radius;
  request.Sign = 1;
  std::vector<BallStrip> ways;
  const ZorSurLimits part = _Sides[0].GetPart();
  // Nine places, the middle first, the others a tenth of the part away from its borders.
  for (const double ratioU : {0.5, 0.1, 0.9})
    for (const double ratioV : {0.5, 0.1, 0.9}) {
      const gp_Vec near(ToEngine(_Sides[0].Surface->EvalPoint(part.GetParam(ratioU, ratioV))).XYZ());
      const BallStation start = BallRoller(net, radius, 1).StartBetween(request.Faces, &near);
      if (!start.IsGood()) return;
      // A ball within a hundredth of the radius of a known way, 0.05 for radius 5, would only give
      // the same fillet again.
      if (std::ranges::any_of(ways, [&](const BallStrip& iWay) { return IsOnWay(iWay, start.Centre, 1e-2 * radius); })) continue;
      request.Help = start.Centre;
      const Ribbon ribbon = MakeRibbon(net, request);
      ways.push_back(ribbon.Way);
      for (std::size_t f = 0; f < ribbon.Cells.Faces.size(); ++f) {
        const TopoDS_Face& face = ribbon.Cells.Faces[f];
        double lowU, highU, lowV, highV, low, high;
        BRepTools::UVBounds(face, lowU, highU, lowV, highV);
        Solution& solution = _Solutions.emplace_back();
        solution.Surface = _Factory->CreateEngineSurface(
            MakeEngineRef(new Geom_RectangularTrimmedSurface(BRep_Tool::Surface(face), lowU, highU, lowV, highV)));
        for (int side = 0; side < 2; ++side) {
          // Tracks come in pairs: face 3 has track 6 on side 0 and track 7 on side 1.
          const StripTrack& track = ribbon.Cells.Tracks[2 * f + side];
          BRep_Tool::Range(track.Edge, low, high);
          solution.Contacts[side] =
              _Factory->CreateEnginePCurve(MakeEngineRef(track.OnSupport), _Sides[side].Surface, ZorMathInterval{low, high});
        }
      }
    }
}

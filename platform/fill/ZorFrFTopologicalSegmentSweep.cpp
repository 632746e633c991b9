/*
 * Sweeps a straight segment along a wire on a skin and returns the strip as a body with its
 * journal. RunOperator first asks FindInside on which side the skin lies, then hands
 * MakeLoftedSkin a function that turns a ratio along the wire into the two ends of the segment
 * there. The faces become a shell, and the creations gathered beside it tell ImportCreated from
 * which cells of the wire they come. Reference and first length law must be set before the run.
 */
#include "fill/ZorFrFTopologicalSegmentSweep.h"

#include <BRep_Builder.hxx>
#include <TopoDS_Shell.hxx>

#include "fill/SupportedWire.h"
#include "geometry/ZorLaw.h"
#include "search/ZorBodySearch.h"
#include "system/ZorNamedErrors.h"

namespace {

// 1 when the skin goes on to the left of the wire, seen with the engine's normal, or on both sides.
double FindInside(const SupportedWire& iWire, const ZorBody* iSkin, double iStep) {
  double balance = 0;
  for (const double ratio : {0.21, 0.5, 0.83}) {
    const SupportedWire::Place place = iWire.Eval(ratio);
    const auto distance = [&](double iSide) {
      return ZorFindNearestOnBody(iSkin, FromEngine(gp_Pnt(place.Point + place.Across() * (iSide * iStep)))).Distance;
    };
    // On the skin's side the distance stays near 0, off it about a step. Skin on the left alone
    // sums up to about 3 steps, on the right alone to -3, on both sides to 0, which the margin of
    // a tenth of a step still counts as left.
    balance += distance(-1) - distance(1);
  }
  return balance > -0.1 * iStep ? 1 : -1;
}

}  // namespace

ZorFrFTopologicalSegmentSweep::ZorFrFTopologicalSegmentSweep(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire)
    : ZorTopOperator(iFactory, iTopData), _Wire(iWire) {}

void ZorFrFTopologicalSegmentSweep::SetLengthLaws(ZorLaw* iLaw, ZorLaw* iOpposite) {
  _Lengths[0] = iLaw;
  _Lengths[1] = iOpposite;
}

int ZorFrFTopologicalSegmentSweep::RunOperator() {
  if (!_Reference || !_Lengths[0]) ZorRaise(ZorErrors::TopOpInNull);
  CallEngine("sweep of a segment", [&] {
    const SupportedWire wire(_Wire, _Reference);
    const double inside = FindInside(wire, _Reference, 10 * GetFactory()->GetResolution());
    LoftSections sections;
    sections.IsClosed = wire.IsClosed();
    sections.Eval = [&](double iRatio) {
      const SupportedWire::Place place = wire.Eval(iRatio);
      const double angle = EvalLaw(_Angle, iRatio, 0) * M_PI / 180;
      // At -90 degrees the cosine is 0 and the sine -1, so the segment leads away from the skin;
      // at 90 it leads over it. The factor inside makes this hold on either side.
      const gp_XYZ way = place.Normal * -std::cos(angle) + place.Across() * (inside * std::sin(angle));
      return std::vector{place.Point - way * EvalLaw(_Lengths[1], iRatio, 0),
                         place.Point + way * EvalLaw(_Lengths[0], iRatio, 0)};
    };
    for (const SupportedWire::Piece& piece : wire.GetPieces()) sections.LowBreaks.push_back(piece.From);
    sections.HighBreaks = sections.LowBreaks;
    const LoftedSkin skin = MakeLoftedSkin(sections, GetFactory()->GetResolution() / 10);

    BRep_Builder builder;
    TopoDS_Shell shell;
    builder.MakeShell(shell);
    std::vector<Creation> creations;
    // At -90 degrees it is turned like the skin that it continues.
    for (const TopoDS_Face& face : skin.Faces) {
      builder.Add(shell, face.Oriented(inside > 0 ? TopAbs_REVERSED : TopAbs_FORWARD));
      for (const SupportedWire::Piece& piece : wire.GetPieces()) creations.push_back({face, piece.Edge});
    }
    const auto same = [](double ratio) { return ratio; };
    constexpr int ImageOfTheWire = -2;
    // Without a second law the low points lie on the wire itself, and only then does the low
    // border carry the info -2.
    AddCreations(skin.Low, wire, same, _Lengths[1] ? 0 : ImageOfTheWire, creations);
    AddCreations(skin.High, wire, same, 0, creations);
    if (!wire.IsClosed())
      for (const LoftedSkin::Border& end : skin.Ends)
        creations.push_back({end.Edge, end.From == 0 ? wire.GetPieces().front().Start : wire.GetPieces().back().End});
    SetResult(ImportCreated(GetFactory(), shell, creations, GetJournal()));
  });
  return 0;
}

ZorFrFTopologicalSegmentSweep* ZorCreateFrFTopologicalSegmentSweep(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                   const ZorListPtr<ZorGeometry>& iWires) {
  auto* const wire = iWires.Size() == 1 ? dynamic_cast<ZorBody*>(iWires[1]) : nullptr;
  return iFactory && wire ? new ZorFrFTopologicalSegmentSweep(iFactory, iTopData, wire) : nullptr;
}

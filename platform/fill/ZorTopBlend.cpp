/*
 * Spans a skin between two wires with sections of four points that leave and reach the supports
 * along their surfaces. MatchWires first finds how ratios on the second wire answer to those on
 * the first; from then on the skin runs on the first wire's ratio, and Match converts where the
 * second is read or credited. RunOperator then fixes one side of each support, closes ends that
 * meet, lofts the sections and lists for ImportCreated the wire cells behind faces, edges and
 * ends.
 */
#include "fill/ZorTopBlend.h"

#include <BRep_Builder.hxx>
#include <TopoDS_Shell.hxx>

#include "fill/SupportedWire.h"
#include "system/ZorNamedErrors.h"

namespace {

constexpr int Samples = 64;

// Where the second wire stands when the first one has come to a ratio.
struct Match {
  double Sense = 1, Offset = 0;
  bool IsClosed = false;

  double ToSecond(double iRatio) const { return Wrap(Sense * iRatio + Offset); }
  // The inverse of ToSecond, as Sense is 1 or -1 and so its own reciprocal. With Sense -1 and
  // Offset 0.25 on closed wires, 0.5 goes to -0.25, wrapped to 0.75, and 0.75 comes back as -0.5,
  // wrapped to 0.5.
  double FromSecond(double iRatio) const { return Wrap((iRatio - Offset) * Sense); }

 private:
  double Wrap(double iRatio) const { return IsClosed && (iRatio < 0 || iRatio > 1) ? iRatio - std::floor(iRatio) : iRatio; }
};

Match MatchWires(const SupportedWire& iFirst, const SupportedWire& iSecond) {
  Match match;
  const auto distance = [](const SupportedWire::Place& first, const SupportedWire::Place& second) {
    return (first.Point - second.Point).Modulus();
  };
  if (!iFirst.IsClosed()) {
    const SupportedWire::Place start = iFirst.Eval(0), end = iFirst.Eval(1), otherStart = iSecond.Eval(0),
                               otherEnd = iSecond.Eval(1);
    // Negative when joining unlike ends is shorter in sum than joining like ends; the match is
    // then 1 - ratio.
    double reversal =
        distance(start, otherEnd) + distance(end, otherStart) - distance(start, otherStart) - distance(end, otherEnd);
    // Equal sums say nothing about the sense, so points a quarter along decide instead.
    if (std::abs(reversal) < Precision::Confusion())  // the wires share their ends
      reversal = distance(iFirst.Eval(0.25), iSecond.Eval(0.75)) - distance(iFirst.Eval(0.25), iSecond.Eval(0.25));
    if (reversal < 0) match = {-1, 1};
    return match;
  }
  match.IsClosed = true;
  const SupportedWire::Place start = iFirst.Eval(0);
  double nearest = 1e300, step = 1.0 / Samples;
  for (int i = 0; i < Samples; i++)
    if (const double apart = distance(start, iSecond.Eval(i * step)); apart < nearest) {
      nearest = apart;
      match.Offset = i * step;
    }
  // Halves the step from 1/64 down to about 1e-7 round the best sample and moves only when a
  // neighbour is nearer. Offsets that pass the seam are brought back into 0 to 1.
  for (; step > 1e-7; step /= 2)
    for (const double other : {match.Offset - step, match.Offset + step})
      if (const double apart = distance(start, iSecond.Eval(other - std::floor(other))); apart < nearest) {
        nearest = apart;
        match.Offset = other - std::floor(other);
      }
  // The tangents at the matched points tell whether both wires run the same way round.
  match.Sense = start.Along * iSecond.Eval(match.Offset).Along < 0 ? -1 : 1;
  return match;
}

}  // namespace

ZorTopBlend::ZorTopBlend(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirstWire, ZorBody* iSecondWire,
                         ZorBody* iFirstSupport, ZorBody* iSecondSupport)
    : ZorTopOperator(iFactory, iTopData), _Sides{{{iFirstWire, iFirstSupport, {}}, {iSecondWire, iSecondSupport, {}}}} {}

void ZorTopBlend::SetTension(int iCurve, ZorLaw* iLaw) {
  if (iCurve < 0 || iCurve > 2) ZorRaise(ZorErrors::TopOpInInvalidOperator);
  if (iCurve != 2) _Sides[0].Tension = iLaw;
  if (iCurve != 1) _Sides[1].Tension = iLaw;
}

int ZorTopBlend::RunOperator() {
  CallEngine("blend", [&] {
    const SupportedWire first(_Sides[0].Wire, _Sides[0].Support), second(_Sides[1].Wire, _Sides[1].Support);
    if (first.IsClosed() != second.IsClosed()) ZorRaise(ZorErrors::TopOpInInvalidOperator);
    const Match match = MatchWires(first, second);

    // Each support is left towards the other wire.
    double leaving = 0, reaching = 0;
    // Summed over 65 places, so that one sign holds for the whole wire even where a bend turns
    // Across away from the other wire for a while.
    for (int i = 0; i <= Samples; i++) {
      const double ratio = static_cast<double>(i) / Samples;
      const SupportedWire::Place from = first.Eval(ratio), to = second.Eval(match.ToSecond(ratio));
      leaving += from.Across() * (to.Point - from.Point);
      reaching += to.Across() * (to.Point - from.Point);
    }
    const double leavingSign = leaving < 0 ? -1 : 1, reachingSign = reaching < 0 ? -1 : 1;

    // Wires that come to one place, as near as the model tells, end the skin in a point.
    const auto findGap = [&](double ratio) {
      const gp_XYZ gap = first.Eval(ratio).Point - second.Eval(match.ToSecond(ratio)).Point;
      return !first.IsClosed() && gap.Modulus() <= GetFactory()->GetResolution() ? gap : gp_XYZ();
    };
    const gp_XYZ gaps[] = {findGap(0), findGap(1)};

    LoftSections sections;
    sections.IsClosed = first.IsClosed();
    sections.Eval = [&](double iRatio) {
      const SupportedWire::Place from = first.Eval(iRatio);
      SupportedWire::Place to = second.Eval(match.ToSecond(iRatio));
      // Moves the second wire's point onto the first's at an end that closes, and by less and less
      // towards the other end, so that the section there shrinks to one point.
      to.Point += gaps[0] * (1 - iRatio) + gaps[1] * iRatio;
      const double third = (to.Point - from.Point).Modulus() / 3;
      // The inner points stand a third of the chord from the ends, times the tension: with a chord
      // of 30 they are 10 off at tension 1 and 20 off at 2. Both signs turn Across from the first
      // wire to the second, hence the minus at the far end.
      return std::vector{from.Point, from.Point + from.Across() * (leavingSign * third * EvalLaw(_Sides[0].Tension, iRatio, 1)),
                         to.Point - to.Across() * (reachingSign * third * EvalLaw(_Sides[1].Tension, iRatio, 1)), to.Point};
    };
    for (const SupportedWire::Piece& piece : first.GetPieces()) sections.LowBreaks.push_back(piece.From);
    for (const SupportedWire::Piece& piece : second.GetPieces()) sections.HighBreaks.push_back(match.FromSecond(piece.From));
    // A reversed or wrapped match upsets the order: 0 and 0.4 become 1 and 0.6.
    std::ranges::sort(sections.HighBreaks);
    const LoftedSkin skin = MakeLoftedSkin(sections, GetFactory()->GetResolution() / 10);

    BRep_Builder builder;
    TopoDS_Shell shell;
    builder.MakeShell(shell);
    std::vector<Creation> creations;
    for (const TopoDS_Face& face : skin.Faces) {
      builder.Add(shell, face.Oriented(leavingSign < 0 ? TopAbs_REVERSED : TopAbs_FORWARD));
      for (const SupportedWire* wire : {&first, &second})
        for (const SupportedWire::Piece& piece : wire->GetPieces()) creations.push_back({face, piece.Edge});
    }
    AddCreations(
        skin.Low, first, [](double ratio) { return ratio; }, 0, creations);
    AddCreations(
        skin.High, second, [&match](double ratio) { return match.ToSecond(ratio); }, 0, creations);
    if (!first.IsClosed())
      for (const LoftedSkin::Border& end : skin.Ends) {
        // When the second wire runs the other way, its last vertex stands at the skin's start.
        const bool isStart = end.From == 0, isSecondStart = isStart == (match.Sense > 0);
        creations.push_back({end.Edge, isStart ? first.GetPieces().front().Start : first.GetPieces().back().End});
        creations.push_back({end.Edge, isSecondStart ? second.GetPieces().front().Start : second.GetPieces().back().End});
      }
    SetResult(ImportCreated(GetFactory(), shell, creations, GetJournal()));
  });
  return 0;
}

ZorTopBlend* ZorCreateTopBlend(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirstWire, ZorBody* iSecondWire,
                               ZorBody* iFirstSupport, ZorBody* iSecondSupport) {
  if (!iFactory || !iFirstWire || !iSecondWire || !iFirstSupport || !iSecondSupport) return nullptr;
  return new ZorTopBlend(iFactory, iTopData, iFirstWire, iSecondWire, iFirstSupport, iSecondSupport);
}

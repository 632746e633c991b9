/*
 * Tells whether a point will lie in a solid after its faces have moved, working from the unmoved
 * solid alone. The constructor pairs the faces with their ways and prepares starts for finding
 * feet on free-form surfaces. Contains decides by distance where it can; otherwise it looks for
 * the point's origin and classifies that.
 */
#include "offset/MovedInside.h"

#include <algorithm>
#include <cmath>

#include "search/ZorBodySearch.h"

namespace {

constexpr int StepsPerBorder = 12;
constexpr double Range = 1.5;           // of faces that count, in ways
constexpr double MissedHeights = 0.01;  // by which an origin may miss its heights, in ways
constexpr int StepsToOrigin = 12;

}  // namespace

std::vector<gp_XYZ> TakeBorder(const MovedSkin& iSkin, const MovedFace& iFace) {
  // The middle comes first, so the list is never empty.
  std::vector<gp_XYZ> points{iFace.Sheet.Value(iFace.Sheet.Middle)};
  for (const auto& loop : iFace.Loops)
    for (const MovedUse& use : loop) {
      const MovedEdge& edge = iSkin.Edges[use.Edge];
      for (int i = 0; i <= StepsPerBorder && !edge.IsPole; i++) {
        // An edge used backwards is walked from its end, so points follow the loop. The
        // constructor needs this, as each foot is the start for the next search.
        const double ratio = static_cast<double>(use.IsForward ? i : StepsPerBorder - i) / StepsPerBorder;
        points.push_back(edge.Curve->Value(edge.First + ratio * (edge.Last - edge.First)).XYZ());
      }
    }
  return points;
}

MovedInside::MovedInside(const ZorBody* iSolid, const FaceMoves& iMoves, const MovedSkin& iSkin)
    : _Ways(iSolid, iMoves), _Classifier(ShapeOf(iSolid)) {
  for (const MovedFace& skinFace : iSkin.Faces)
    for (ZorFace* cell : iSolid->GetTable().Faces()) {
      if (!ShapeOf(cell).IsSame(skinFace.Old)) continue;
      Face& face = _Faces.emplace_back(Face{cell, skinFace.Sheet, skinFace.Sheet.Move, {}});
      face.Sheet.Move = 0;
      if (face.Sheet.IsElementary()) continue;
      gp_XY place = face.Sheet.Middle;
      for (const gp_XYZ& point : TakeBorder(iSkin, skinFace)) {
        face.Sheet.FindFoot(point, place);
        // Besides the foot itself, places at 30 % and 60 % of the way to the middle serve as
        // starts.
        for (const double ratio : {0., 0.3, 0.6}) face.Starts.push_back(place + (face.Sheet.Middle - place) * ratio);
      }
    }
}

gp_XY MovedInside::Face::StartFor(const gp_XYZ& iPoint) const {
  if (Starts.empty()) return Sheet.Middle;
  return *std::ranges::min_element(Starts, {}, [&](const gp_XY& iPlace) { return (Sheet.Value(iPlace) - iPoint).Modulus(); });
}

bool MovedInside::IsInSolid(const gp_XYZ& iPoint) {
  _Classifier.Perform(gp_Pnt(iPoint), 1e-7);
  return _Classifier.State() == TopAbs_IN;
}

double MovedInside::FindDistance(int iFace, const gp_Pnt& iPoint) const {
  const Face& face = _Faces[iFace];
  // A point 1.7 away from a face with a way of 2 or -2 gives 0.3.
  return std::abs(ZorFindNearestOnCell(face.Cell, FromEngine(iPoint)).Distance - std::abs(face.Move));
}

// What a face has swept is known by the distance. Beside that, where corners are sharp, a point lies to the moved surfaces as its
// origin does to the unmoved ones: that one is looked for.
bool MovedInside::Contains(const gp_XYZ& iPoint) {
  struct Near {
    const Face* On;
    gp_XY Place;
    double Height;  // of the origin
  };
  std::vector<Near> faces;
  bool isLeft = false, isReached = false;  // by faces that move inwards, outwards
  for (const Face& face : _Faces) {
    const ZorBodyPlace nearest = ZorFindNearestOnCell(face.Cell, FromEngine(gp_Pnt(iPoint)), Range * _Ways.Longest);
    // Faces out of range have no say.
    if (!nearest.Cell) continue;
    gp_XY place = face.StartFor(iPoint);
    const MovedSheet::Foot foot = face.Sheet.FindFoot(iPoint, place);
    // A point 2.5 above a face that moves by 2 has its origin 0.5 above it.
    faces.push_back({&face, place, foot.Normal * (iPoint - foot.Point) - face.Move});
    isLeft = isLeft || (face.Move < 0 && nearest.Distance < _Ways.Of(nearest.Cell, false));
    isReached = isReached || (face.Move > 0 && nearest.Distance < _Ways.Of(nearest.Cell, true));
  }
  const bool isInSolid = IsInSolid(iPoint);
  // Inside the solid only inward moves can change the answer, outside only outward ones.
  if (isInSolid ? isLeft : isReached) return !isInSolid;
  gp_XYZ origin = iPoint;
  double missed = 0;
  for (int round = 0; round < StepsToOrigin; round++) {
    std::vector<StepWish> wishes;
    missed = 0;
    for (Near& near : faces) {
      const MovedSheet::Foot foot = near.On->Sheet.FindFoot(origin, near.Place);
      wishes.push_back({foot.Normal, near.Height - foot.Normal * (origin - foot.Point), 1});
      missed = std::max(missed, std::abs(wishes.back().Rest));
    }
    const gp_XYZ step = LeastStep(wishes);
    // A tiny step means that the origin is settled, a huge one that the surfaces lead nowhere; in
    // both cases the origin stays where missed was measured.
    if (step.Modulus() < 1e-6 * _Ways.Longest || step.Modulus() > 10 * _Ways.Longest) break;
    origin += step;
  }
  // Without a good enough origin the answer for the unmoved solid stands.
  return missed < MissedHeights * _Ways.Longest ? IsInSolid(origin) : isInSolid;
}

#include "judge/SkinComparison.h"

#include <algorithm>
#include <cmath>
#include <string_view>

double SkinComparison::ChooseSag(const ZorBody& iOld, double iUnit) {
  return std::max(0.04 * iUnit, iOld.GetFactory()->GetResolution());
}

SkinComparison::SkinComparison(const MeshedSkin& iOld, const ZorBody& iOldBody, const ZorBody& iNewBody, double iUnit)
    : _Unit(iUnit),
      _Sag(iOld.GetSag()),
      _Size(iOldBody.GetBoundingBox().GetLow().DistanceTo(iOldBody.GetBoundingBox().GetHigh())),
      _IsSolid(iOldBody.GetDimension() == 3 && (!iOld.IsWhole() || iOld.GetFigures().Open == 0)),
      _OldBody(iOldBody),
      _NewBody(iNewBody),
      _Old(iOld),
      _New(iNewBody, iOld) {}

bool SkinComparison::CanSeePastHoles() const {
  constexpr double small = 0.1;
  return _IsSolid && _Sag <= 0.1 * _Unit && std::ranges::all_of(_Old.GetMissingFaces(), [&](const ZorFace* iFace) {
           const ZorMathBox box = iFace->GetBoundingBox();
           return box.GetLow().DistanceTo(box.GetHigh()) < small * _Size;
         });
}

void SkinComparison::Blame(const char* iWhat, const Place& iPlace, double iLength) {
  auto fault = std::ranges::find(_Faults, std::string_view(iWhat), &ZorSkinFault::What);
  if (fault == _Faults.end()) fault = _Faults.insert(fault, ZorSkinFault{iWhat});
  if (iPlace.Face) fault->Places.push_back(iPlace.Point);
  if (iPlace.Face && std::ranges::find(fault->Faces, iPlace.Face) == fault->Faces.end()) fault->Faces.push_back(iPlace.Face);
  if (iLength <= fault->Amount) return;
  fault->Amount = iLength;
  fault->Where = iPlace.Point;
}

void SkinComparison::Blame(const char* iWhat, double iLength) { Blame(iWhat, Place{}, iLength); }

ZorSkinFindings SkinComparison::TakeFindings() {
  ZorSkinFindings findings{std::move(_Covered)};
  findings.RunsFar = _RunsFar;
  findings.HasFarCorners = _HasFarCorners;
  findings.Held = _Held;
  if (_Old.IsWhole() && _New.IsWhole()) findings.Growth = _New.GetFigures().Volume - _Old.GetFigures().Volume;
  return findings;
}

// Each solid stays closed, has a mesh all over and doesn't run through itself. Shells are counted where the whole skin has a
// mesh: beside a hole in it nobody knows what hangs together. A sliver without a mesh is no fault, nor one that is turned over.
void SkinComparison::JudgeSolid(const Shells& iShells) {
  const MeshedSkin::Figures &before = _Old.GetFigures(), &after = _New.GetFigures();
  if (_New.GetMissingFaces().size() > _Old.GetMissingFaces().size())
    for (ZorFace* const face : _New.GetMissingFaces()) {
      const ZorMathBox box = face->GetBoundingBox();
      if (const double size = box.GetLow().DistanceTo(box.GetHigh()); size > 0.5 * _Unit)
        for (const ZorCell* const vertex : face->GetBoundary(0))  // all of them tell which face it is
          Blame("a face has no inside", {static_cast<const ZorVertex*>(vertex)->GetMathPoint(), {}, face, 0}, size);
    }
  if (!_IsSolid) return;
  const bool areWhole = _New.IsWhole() && _Old.IsWhole();
  if (areWhole && after.Open > before.Open + 0.5 * _Unit) Blame("the skin is open", after.Open);
  if (areWhole && after.Open == 0) {
    if (iShells.AreKept && after.Solids != before.Solids) Blame("another number of solids", _Size);
    if (iShells.AreKept ? after.Voids != before.Voids : after.Voids < iShells.LeastVoids) Blame("another number of voids", _Size);
  }
  constexpr double leastVolume = 1e-6;  // of the one before
  if (!(after.Volume > leastVolume * before.Volume)) Blame("no volume, or inside out", _Size);
  if (!CanSeePlaces()) return;
  const auto isNew = [&](const ZorFace* iFace) { return !_OldBody.Contains(iFace); };
  for (const Place& place :
       _New.Spread(_Size / 20, 3, 10000, isNew))  // what has stayed can be met by new faces alone, which show it
    if (const int side = FindFold(_New, place); side != 0 && !WasFoldedOrThin(place)) {
      constexpr const char* what = "the skin runs through itself";
      Blame(what, place, _Unit);
      if (!iShells.BlamesMet) continue;
      // What it has run through lies behind the place now, no farther than both have moved, or just there.
      const auto blame = [&](ZorFace* iMet) { Blame(what, {place.Point, place.Out, iMet, 0}, _Unit); };
      if (const auto met = _New.FindNext(place.Point, -side * place.Out, 2 * _Sag); met.Distance < 2 * _Unit) blame(met.Face);
      _New.VisitNear(place.Point, 2 * _Sag, [&](ZorFace* iMet, double) { blame(iMet); });
    }
}

void SkinComparison::Judge(const ZorAskedMove& iAsked) {
  JudgeSolid({true});
  if (!CanSeePlaces()) return;
  constexpr double crumbs = 1e-3;  // of the skin
  double area = 0, lost = 0;
  Place where{};
  for (const Place& place : _Old.Spread(_Size / 30, 6)) {
    area += place.Area;
    if (_New.GetDistance(place.Point, iAsked.Way) < iAsked.Way) continue;
    lost += place.Area;
    where = place;
  }
  if (lost > crumbs * area) Blame("skin is lost", where, iAsked.Way);
}

// Looking out of the matter the next skin is entered; looking into it, left. Near edges a ray may run past the next face's
// border: others, from a place beside the skin, have to say the same. So has one from the skin itself, as what lies behind it may
// be thinner than the resolution.
int SkinComparison::FindFold(const MeshedSkin& iSkin, const Place& iPlace) const {
  for (const int side : {1, -1}) {
    const auto isLeftFrom = [&](double iFrom) { return iSkin.Look(iPlace.Point, side * iPlace.Out, iFrom) > 0; };
    const bool isLeft = isLeftFrom(2 * _Sag);
    if (isLeft != (side > 0) || isLeftFrom(0.01 * _Sag) != isLeft) continue;
    const ZorMathPoint beside = iPlace.Point + side * 3 * _Sag * iPlace.Out;
    if (iSkin.GetDistance(beside, 3 * _Sag) > 2.9 * _Sag && iSkin.IsInside(beside) == isLeft) return side;
  }
  return 0;
}

// Whether the old skin runs through itself nearby; or the place lies on it, and it does so seen from there, or has so little
// matter behind that the triangles of both sides may cross.
bool SkinComparison::WasFoldedOrThin(const Place& iPlace) const {
  const MeshedSkin::Foot foot = _Old.FindFoot(iPlace.Point);
  if (FindFold(_Old, {foot.Point, foot.Out, nullptr, 0}) != 0) return true;
  // The old fold may have ended at a border that the face has grown over since.
  const ZorMathVector back = foot.Point - iPlace.Point;
  if (foot.Distance > _Sag && std::abs(back * iPlace.Out) < 0.01 * _Sag &&
      FindFold(_Old, {foot.Point + back * (3 * _Sag / foot.Distance), iPlace.Out, nullptr, 0}) != 0)
    return true;
  // On a face that has touched the next one there, if too near its border to be seen as a fold. It may have grown since.
  if (foot.Distance < 0.01 * _Sag && _Old.Look(iPlace.Point, iPlace.Out, 2 * _Sag) > 0) return true;
  return foot.Distance < 2 * _Sag && (FindFold(_Old, iPlace) != 0 || !_Old.IsInside(foot.Point - 3 * _Sag * foot.Out));
}

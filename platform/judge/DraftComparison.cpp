#include <algorithm>
#include <cmath>
#include <optional>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

#include "geometry/ZorSurface.h"
#include "judge/RidgeZone.h"
#include "judge/SkinComparison.h"

namespace {

// Where two walls meet at a sharper angle than this (radians between their normals) their common edge moves farther than both.
// Matter that is added makes no fin of it, neither there nor up from a sharp top.
RidgeZone FindSharpMitres(const MeshedSkin& iOld, const ZorAskedDraft& iAsked, double iTop, double iUnit, double iTolerance) {
  return {iOld, 0, [=](const MeshedSkin::Ridge& iRidge, double iTurn) {
            constexpr double leastTurn = 1.7, farther = 1.25, leastCosine = 0.05, leastToAdd = 0.3, level = 0.5;
            if (iTurn < leastTurn) return 0.0;
            const double cosine = std::cos(iTurn / 2);
            if (!iAsked.IsAdding) return farther * iUnit / std::max(leastCosine, cosine) + iTolerance;
            const ZorMathVector way = iRidge.To - iRidge.From;
            if (std::abs(way * iAsked.Pull) < level * way.Norm()) return 0.0;
            const double lowest =
                std::min((iRidge.From - ZorMathPoint()) * iAsked.Pull, (iRidge.To - ZorMathPoint()) * iAsked.Pull);
            return farther * std::tan(iAsked.Angle) * (iTop - lowest) / std::max(leastToAdd, cosine) + iTolerance;
          }};
}

// Whether old matter lies above, on any side: what fills its shadow leans from there down. Where two of its walls meet their
// common edge lies farther out than both.
bool IsShaded(const MeshedSkin& iOld, const MeshedSkin::Place& iPlace, const ZorMathDirection& iPull, double iTangent) {
  if (iOld.Look(iPlace.Point, iPull) != 0) return true;
  constexpr double slopes[] = {1.1, 1.4, 2};  // as parts of the lean
  constexpr int ways = 12;
  const ZorMathDirection first = iPull ^ (std::abs(iPull.X) < 0.7 ? ZorMathVector(1, 0, 0) : ZorMathVector(0, 1, 0));
  for (int i = 0; i < ways; i++) {
    const double angle = 2 * ZorPI * i / ways;
    const ZorMathVector across = std::cos(angle) * first + std::sin(angle) * (iPull ^ first);
    for (const double slope : slopes)
      if (iOld.Look(iPlace.Point, iPull + slope * iTangent * across) != 0) return true;
  }
  return false;
}

// Whether new matter so thick takes a good part of the room between walls that face each other, as in a bore or a clamp. What
// hangs over a wall throws its shadow into the open.
bool FillsHollow(const MeshedSkin& iOld, const MeshedSkin::Place& iPlace, const ZorMathDirection& iPull, double iThickness) {
  constexpr double steep = 0.5;
  ZorMathVector across = iPlace.Out - (iPlace.Out * iPull) * iPull;
  if (across.Norm() < steep) return false;
  across = (iThickness / across.Norm()) * across;
  return iOld.IsInside(iPlace.Point + 2 * across) || iOld.IsInside(iPlace.Point + 2.5 * across);
}

// Whether the matter behind a place is so thin, seen along the pull, as it is at the end of a rib or lip.
bool IsOnThinMatter(const MeshedSkin& iOld, const MeshedSkin::Place& iPlace, const ZorMathDirection& iPull, double iThickness,
                    double iSag) {
  constexpr int ways = 4, steps = 5;
  const ZorMathDirection first = iPull ^ (std::abs(iPull.X) < 0.7 ? ZorMathVector(1, 0, 0) : ZorMathVector(0, 1, 0));
  const ZorMathPoint within = iPlace.Point - 2 * iSag * iPlace.Out;
  for (int way = 0; way < ways; way++) {
    const double angle = ZorPI * way / ways;
    const ZorMathVector across = iThickness * (std::cos(angle) * first + std::sin(angle) * (iPull ^ first));
    for (int i = 1; i < steps; i++)
      if (const double part = double(i) / steps;
          !iOld.IsInside(within + part * across) && !iOld.IsInside(within - (1 - part) * across))
        return true;
  }
  return false;
}

// Whether that lies straight above the face that a place is on. It doesn't at the corners of what fills a shadow, nor at the rim
// of its foot.
bool IsShadedStraight(const MeshedSkin& iOld, const MeshedSkin::Place& iPlace, const ZorMathDirection& iPull, double iTangent) {
  constexpr double outside = 0.2, inside = 1.6;  // as parts of the lean
  const ZorMathVector across = iPlace.Out - (iPlace.Out * iPull) * iPull;
  const auto isBelow = [&](double iPart) { return iOld.Look(iPlace.Point, iPull + iPart * iTangent * across) != 0; };
  return isBelow(outside) || isBelow(-inside);
}

// New planes that are nearly upright or level, but neither lean by the angle nor go on from an old one, nor lie on the parting: a
// draft has no use for them.
class IdlePlanes {
 public:
  IdlePlanes(const std::vector<MeshedSkin::Place>& iOld, const ZorAskedDraft& iAsked, double iNear)
      : _Old(iOld), _Asked(iAsked), _Near(iNear) {}
  void Examine(const MeshedSkin::Place& iPlace) {
    if (!_Known.contains(iPlace.Face)) _Known[iPlace.Face] = IsIdle(iPlace);
  }
  bool Hold(const ZorFace* iFace) const {
    const auto known = _Known.find(iFace);
    return known != _Known.end() && known->second;
  }

 private:
  // By the plane itself: beside free-form faces the triangles may leave it.
  bool IsIdle(const MeshedSkin::Place& iPlace) const {
    constexpr double exact = 1e-3, upright = 0.008, nearlyLevel = 1.5690, alike = 1 - 1e-6;  // angles in radians
    const ZorSurface* const surface = iPlace.Face->GetSurface();
    if (!surface->IsATypeOf(ZorType::Plane)) return false;
    const ZorMathPlane plane = static_cast<const ZorPlane*>(surface)->GetMathPlane();
    const ZorMathDirection out = plane.GetNormal() * iPlace.Out < 0 ? -plane.GetNormal() : plane.GetNormal();
    const double lean = std::asin(std::clamp(out * _Asked.Pull, -1.0, 1.0));
    if (std::abs(lean - _Asked.Angle) < exact || std::abs(lean) < upright) return false;
    if (std::abs(lean) > 2 * _Asked.Angle && std::abs(lean) < nearlyLevel) return false;
    return std::ranges::none_of(_Old, [&](const MeshedSkin::Place& iOther) {
      return iOther.Out * out > alike && std::abs((iOther.Point - plane.GetOrigin()) * out) < _Near;
    });
  }
  const std::vector<MeshedSkin::Place>& _Old;
  const ZorAskedDraft& _Asked;
  double _Near;
  std::unordered_map<const ZorFace*, bool> _Known;
};

// A plane may be unbounded.
class PartingSkin {
 public:
  PartingSkin(const ZorBody* iParting, double iSag) {
    if (!iParting) return;
    const ZorListPtr<ZorFace> faces = iParting->GetCells<ZorFace>();
    if (faces.Size() == 1 && faces[1]->GetSurface()->IsATypeOf(ZorType::Plane))
      _Plane = static_cast<const ZorPlane*>(faces[1]->GetSurface())->GetMathPlane();
    else
      _Skin.emplace(*iParting, iSag);
  }
  bool IsThere() const { return _Plane || _Skin; }
  double GetDistance(const ZorMathPoint& iPoint) const {
    return _Plane  ? std::abs((iPoint - _Plane->GetOrigin()) * _Plane->GetNormal())
           : _Skin ? _Skin->GetDistance(iPoint)
                   : ZorMathInfinite;
  }
  bool IsOver(const ZorMathPoint& iPoint, const ZorMathDirection& iPull, double iLeast) const {
    if (!_Plane) return _Skin && _Skin->Look(iPoint, iPull, iLeast) != 0;
    const ZorMathDirection normal = _Plane->GetNormal();
    return (_Plane->GetOrigin() - iPoint) * normal / (iPull * normal) > iLeast;
  }

 private:
  std::optional<ZorMathPlane> _Plane;
  std::optional<MeshedSkin> _Skin;
};

// Around faces without a mesh nobody knows where the skin lies, nor on which side of it.
class BlindSpots {
 public:
  void Add(const MeshedSkin& iSkin) {
    for (const ZorFace* const face : iSkin.GetMissingFaces()) {
      ZorMathBox& box = _Boxes.emplace_back(face->GetBoundingBox());
      box.Inflate(box.GetLow().DistanceTo(box.GetHigh()) / 2);
    }
  }
  bool Hold(const ZorMathPoint& iPoint) const {
    return std::ranges::any_of(_Boxes, [&](const ZorMathBox& iBox) { return iBox.IsContaining(iPoint, 0); });
  }

 private:
  std::vector<ZorMathBox> _Boxes;
};

// What places show. Where leaning faces meet there may be crumbs, which don't count.
class PlacesToBlame {
 public:
  void Add(const char* iWhat, const MeshedSkin::Place& iPlace, double iLength) { _Places.push_back({iWhat, iPlace, iLength}); }
  template <class Blame>
  void Tell(double iLeastArea, const Blame& iBlame) const {
    std::unordered_map<std::string_view, double> areas;
    for (const Entry& entry : _Places) areas[entry.What] += entry.Place.Area;
    for (const Entry& entry : _Places)
      if (areas[entry.What] > iLeastArea) iBlame(entry.What, entry.Place, entry.Length);
  }

 private:
  struct Entry {
    const char* What;
    MeshedSkin::Place Place;
    double Length;
  };
  std::vector<Entry> _Places;
};

// Where walls have gone back into hollows that lay behind them: seen from a border, old matter has been between the two, of which
// nothing is left. Across a narrow pocket there is matter, too; its walls are told only where there are no others.
std::vector<MeshedSkin::Place> FindOpenedHollows(const MeshedSkin& iOld, const MeshedSkin& iNew, double iFarthest, double iSag) {
  constexpr int steps = 10;
  struct Opening {
    MeshedSkin::Place Place;
    bool IsThrough;  // nothing is left of what was between
  };
  std::vector<Opening> found;
  const auto look = [&](const MeshedSkin::Place& iPlace, const ZorMathPoint& iFrom) {
    if (iOld.Look(iFrom, iPlace.Out) >= 0) return;
    bool wasBehind = false, isLeft = false, isThrough = false;
    for (int i = 1; i <= steps && !isLeft && !isThrough; i++) {
      const ZorMathPoint point = iFrom + (iFarthest * i / steps) * iPlace.Out;
      const bool wasMatter = iOld.IsInside(point);
      isThrough = wasBehind && !wasMatter;
      wasBehind = wasBehind || wasMatter;
      isLeft = wasMatter && iNew.IsInside(point);
    }
    if (wasBehind) found.push_back({iPlace, isThrough});
  };
  for (const MeshedSkin::Ridge& ridge : iNew.FindRidges())
    for (const int side : {0, 1}) {
      const ZorMathPoint middle = ridge.From + (ridge.To - ridge.From) / 2;
      if (iOld.GetDistance(middle, iSag) < iSag)
        look({middle, ridge.Normals[side], ridge.Faces[side], 0}, middle + 2 * iSag * ridge.Normals[1 - side]);
    }
  const bool isAnyThrough = std::ranges::any_of(found, &Opening::IsThrough);
  std::vector<MeshedSkin::Place> opened;
  for (const auto& [place, isThrough] : found)
    if (isThrough == isAnyThrough) opened.push_back(place);
  return opened;
}

// New walls that lean without a parting, by their faces.
class LeaningFaces {
 public:
  void Add(const MeshedSkin::Place& iPlace, double iDistance, bool iIsFounded) {
    Wall& wall = _Walls[iPlace.Face];
    if (!wall.Where.Face) _Order.push_back(iPlace.Face);
    wall.IsFounded = wall.IsFounded || iIsFounded;
    wall.Moved += iDistance * iPlace.Area;
    wall.Where = iPlace;
  }
  // Those that stand on no ground, where these are the greater part; bevels lean with what they touch.
  std::vector<MeshedSkin::Place> FindWithoutGround(const MeshedSkin& iSkin, double iLeastVolume) {
    if (_Walls.empty()) return {};
    const std::vector<MeshedSkin::Ridge> ridges = iSkin.FindRidges();
    while (std::ranges::any_of(ridges, [&](const MeshedSkin::Ridge& iRidge) { return PassGround(iRidge); })) {
    }
    double with = 0, without = 0;
    std::vector<MeshedSkin::Place> places;
    for (ZorFace* const face : _Order) {
      const Wall& wall = _Walls.at(face);
      (wall.IsFounded ? with : without) += wall.Moved;
      if (!wall.IsFounded) places.push_back(wall.Where);
    }
    return without < std::max(with, iLeastVolume) ? std::vector<MeshedSkin::Place>() : places;
  }

 private:
  struct Wall {
    double Moved = 0;  // volume
    bool IsFounded = false;
    MeshedSkin::Place Where = {};
  };
  // From a wall to a smaller one beside it.
  bool PassGround(const MeshedSkin::Ridge& iRidge) {
    auto ground = _Walls.find(iRidge.Faces[0]), bevel = _Walls.find(iRidge.Faces[1]);
    if (ground == _Walls.end() || bevel == _Walls.end() || ground->second.IsFounded == bevel->second.IsFounded) return false;
    if (bevel->second.IsFounded) std::swap(ground, bevel);
    if (bevel->second.Moved > ground->second.Moved) return false;
    return bevel->second.IsFounded = true;
  }
  std::unordered_map<ZorFace*, Wall> _Walls;
  std::vector<ZorFace*> _Order;
};

}  // namespace

// As when a wall comes forward over a pocket. The shells themselves tell it, also where faces have no mesh.
void SkinComparison::JudgeVoids() {
  constexpr const char* what = "another number of voids";
  std::unordered_set<const ZorFace*> added;
  const auto countVoids = [&](const ZorBody& iBody) {
    int count = 0;
    for (const ZorVolume* const volume : iBody.GetCells<ZorVolume>()) {
      const ZorListPtr<ZorDomain> shells = volume->GetOwnDomains();  // the outer one first
      for (int i = 2; i <= shells.Size(); i++, count++)
        for (const ZorFace* const face : shells[i]->GetCells<ZorFace>())
          if (!_OldBody.Contains(face)) added.insert(face);
    }
    return count;
  };
  if (countVoids(_OldBody) == countVoids(_NewBody)) return;
  for (const Place& place : _New.Spread(_Size / 30, 1, 10000, [&](const ZorFace* iFace) { return added.contains(iFace); }))
    Blame(what, place, _Size);
  Blame(what, _Size);
}

// Walls lean by the angle about the parting or the ground. Matter that is added may also fill what lies in the shadow of old
// matter. All openings through stay where walls lean about their ground; above a parting a wall may lean right into the next
// hole.
void SkinComparison::Judge(const ZorAskedDraft& iAsked) {
  const MeshedSkin::Figures &before = _Old.GetFigures(), &after = _New.GetFigures();
  // Lost and empty solids beside the right one have no triangles that tell of them.
  if (_NewBody.GetCells<ZorVolume>().Size() != _OldBody.GetCells<ZorVolume>().Size()) Blame("another number of solids", _Size);
  JudgeVoids();
  // Where strips meet, small faces may have no mesh yet: such a hole hides what hangs together.
  if (_New.IsWhole()) {
    JudgeSolid({.AreKept = true, .BlamesMet = true});
    constexpr int opening = 2;  // skins that touch in a vertex count for one
    if (!iAsked.IsAdding && !iAsked.Parting && _Old.IsWhole() && after.Open == 0 &&
        std::abs(after.Euler - before.Euler) >= opening) {
      constexpr const char* what = "another number of openings through";
      for (const Place& place : FindOpenedHollows(_Old, _New, _Unit, _Sag))
        if (!_OldBody.Contains(place.Face)) Blame(what, place, _Size);
      Blame(what, _Size);
    }
  }
  if (!CanSeePastHoles()) return;
  const double tangent = std::tan(iAsked.Angle), leastFlat = 1.5e-3 * _Size, least = leastFlat + _Sag,
               tolerance = std::max(0.01 * _Unit + 2 * _Sag, least);
  const double top = _Old.FindFarthest(iAsked.Pull);
  // Walls may stand above walls that lean. To add, they hang from the top.
  const auto findMost = [&](const Place& iPlace) {
    constexpr double added = 2.2, removed = 1.5;
    const double below = top - (iPlace.Point - ZorMathPoint()) * iAsked.Pull;
    return (iAsked.IsAdding ? added * below * tangent : removed * _Unit) + tolerance;
  };
  std::optional<RidgeZone> mitres;  // seldom needed
  const auto isInMitre = [&](const Place& iPlace) {
    if (!mitres) mitres.emplace(FindSharpMitres(_Old, iAsked, top, _Unit, tolerance));
    return mitres->Holds(iPlace.Point);
  };
  const PartingSkin parting(iAsked.Parting, _Sag);
  BlindSpots blind;
  blind.Add(_Old);
  blind.Add(_New);
  // Where matter is thinner than both its sides lean nothing stays of it, as of what lies between a wall and a bore beside that.
  const auto isThin = [&](const Place& iPlace) {
    const double lean = std::min(_Unit, tangent * parting.GetDistance(iPlace.Point));
    const double thickness = 2 * lean + tolerance;
    return !_Old.IsInside(iPlace.Point - thickness * iPlace.Out) || IsOnThinMatter(_Old, iPlace, iAsked.Pull, thickness, _Sag);
  };

  PlacesToBlame wrong, wrongSide, hollows, idlePlaces;
  std::vector<Place> covered;
  const std::vector<Place> old = _Old.Spread(_Size / 30, 6), now = _New.Spread(_Size / 30, 6);
  for (const Place& place : old) {
    const double far = _New.GetDistance(place.Point);
    if (far <= tolerance || blind.Hold(place.Point)) continue;
    if (_New.IsInside(place.Point) != iAsked.IsAdding) wrongSide.Add("skin has gone to the wrong side", place, far);
    if (iAsked.IsAdding && far > findMost(place)) {
      covered.push_back(place);
      if (FillsHollow(_Old, place, iAsked.Pull, far)) {
        // It has come from the wall to blame, unless the hollow's own walls have met and nothing is left of them.
        const auto covering = _New.FindNext(place.Point, place.Out, _Sag);
        const bool isWithin = covering.Distance < _Old.FindNext(place.Point, place.Out, _Sag).Distance + _Sag;
        ZorFace* const toBlame = covering.Face && isWithin ? covering.Face : place.Face;
        hollows.Add("a hollow is filled", {place.Point, place.Out, toBlame, place.Area}, far);
      }
    }
    if (!iAsked.IsAdding && far > findMost(place) && !isInMitre(place) && !isThin(place)) wrong.Add("skin is lost", place, far);
    if (parting.IsOver(place.Point, iAsked.Pull, tolerance)) wrong.Add("skin has changed below the parting", place, far);
  }

  LeaningFaces leaning;
  IdlePlanes idle(old, iAsked, 1e-5 * _Size);
  constexpr double leastRise = 1e-3;
  double area = 0, cornerArea = 0, heldArea = 0;
  const bool goesDeeper = iAsked.IsAdding && _New.FindFarthest(-iAsked.Pull) > _Old.FindFarthest(-iAsked.Pull) + least;
  for (const Place& place : now) {
    area += place.Area;
    if (place.Out * iAsked.Pull < std::sin(iAsked.Angle) - leastRise && parting.GetDistance(place.Point) > tolerance &&
        !parting.IsOver(place.Point, iAsked.Pull, tolerance) && _New.Look(place.Point + 2 * _Sag * place.Out, iAsked.Pull) == 0)
      heldArea += place.Area;
    if (_OldBody.Contains(place.Face)) continue;
    const MeshedSkin::Foot nearest = _Old.FindFoot(place.Point);
    const auto& [far, foot, out, triangle] = nearest;
    if (far > least && parting.GetDistance(place.Point) > least) idle.Examine(place);
    if (goesDeeper && parting.IsOver(place.Point, iAsked.Pull, least)) Blame("new skin lies below the part", place, far);
    if (far <= leastFlat || (!_Old.IsWhole() && blind.Hold(place.Point))) continue;
    if ((far > tolerance || (IsFlat(place.Face) && IsFlat(_Old.GetFace(nearest)))) &&
        _Old.IsInside(place.Point) == iAsked.IsAdding)
      wrongSide.Add("new skin lies on the wrong side", place, far);
    if (far <= tolerance) continue;
    if (parting.IsOver(place.Point, iAsked.Pull, tolerance) && parting.GetDistance(place.Point) > tolerance)
      wrong.Add("new skin lies below the parting", place, far);
    // Where matter is taken a narrow valley may not grow as far as its sides would: that cuts off what stands beside it.
    if (far > findMost(place) && !(iAsked.IsAdding && isInMitre(place))) {
      constexpr double steeper = 2;  // what fills a shadow leans by the angle
      if (!iAsked.IsAdding || place.Out * iAsked.Pull > steeper * std::sin(iAsked.Angle) ||
          !IsShaded(_Old, place, iAsked.Pull, tangent))
        wrong.Add("new skin is too far", place, far);
      else if (!IsShadedStraight(_Old, place, iAsked.Pull, tangent))
        cornerArea += place.Area;
    }
    constexpr double upright = 0.02, alike = 0.5;
    if (iAsked.IsAdding || parting.IsThere() || std::abs(out * iAsked.Pull) > upright || out * place.Out < alike) continue;
    leaning.Add(place, far, _Old.Look(foot + 3 * _Sag * out, -iAsked.Pull) != 0);
  }
  for (const Place& place : now)  // they count all over, also close to the old skin
    if (idle.Hold(place.Face)) {
      // What a wall has gone back from under looks down on that.
      ZorFace* const below =
          iAsked.IsAdding || place.Out * iAsked.Pull > 0 ? nullptr : _New.FindNext(place.Point, place.Out, _Sag).Face;
      idlePlaces.Add("a new plane neither leans nor goes on", {place.Point, place.Out, below ? below : place.Face, place.Area},
                     _Old.GetDistance(place.Point));
    }
  constexpr double leastShare = 1e-3, leastIdle = 5e-4, leastHollow = 1e-2, leastVolume = 5e-3;  // of the skin, and of the part
  constexpr double leastWrongSide = 2e-4;  // where more of it is hidden by what may be off
  const auto blame = [&](const char* iWhat, const Place& iPlace, double iLength) { Blame(iWhat, iPlace, iLength); };
  wrong.Tell(leastShare * area, blame);
  wrongSide.Tell(leastWrongSide * area, blame);
  idlePlaces.Tell(leastIdle * area, blame);
  hollows.Tell(leastHollow * area, blame);
  _HasFarCorners = cornerArea > leastShare / 2 * area;
  _Held = heldArea / area;
  double coveredArea = 0;
  for (const Place& place : covered) coveredArea += place.Area;
  if (coveredArea > leastShare * area)
    for (const Place& place : covered) _Covered.Append(place.Face);
  _Covered.RemoveDuplicates();
  for (const Place& place : leaning.FindWithoutGround(_New, leastVolume * before.Volume))
    Blame("a wall leans that stands on nothing", place, _Unit);
}

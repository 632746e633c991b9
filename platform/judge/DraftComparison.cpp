#include <algorithm>
#include <cmath>
#include <optional>
#include <unordered_map>

#include "judge/RidgeZone.h"
#include "judge/SkinComparison.h"

namespace {

// Around edges where two walls meet that lean; three reach a little farther.
RidgeZone FindMitresOfDraft(const MeshedSkin& iOld, double iUnit, double iTolerance) {
  return {iOld, 0, [=](const MeshedSkin::Ridge&, double iTurn) {
            constexpr double leastTurn = 0.05, farther = 1.25, leastCosine = 0.05;
            return iTurn < leastTurn ? 0 : farther * iUnit / std::max(leastCosine, std::cos(iTurn / 2)) + iTolerance;
          }};
}

// Whether old matter lies above, in a cone about the pull.
bool IsShaded(const MeshedSkin& iOld, const ZorMathPoint& iPoint, const ZorMathDirection& iPull, double iTangent) {
  const ZorMathDirection first = iPull ^ (std::abs(iPull.X) < 0.7 ? ZorMathVector(1, 0, 0) : ZorMathVector(0, 1, 0));
  const auto isBelow = [&](const ZorMathVector& iWay) { return iOld.Look(iPoint, iWay) != 0; };
  if (isBelow(iPull)) return true;
  constexpr int ways = 12;
  for (const double part : {1.12, 1.6, 2.2})  // of the lean: walls above may lean in turn
    for (int i = 0; i < ways; i++) {
      const double angle = 2 * ZorPI * i / ways;
      if (isBelow(iPull + part * iTangent * (std::cos(angle) * first + std::sin(angle) * (iPull ^ first)))) return true;
    }
  return false;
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

// Walls lean by the angle about the parting or the ground. Matter that is added may also fill what lies in the shadow of old
// matter, and only what is removed must keep all openings through.
void SkinComparison::Judge(const ZorAskedDraft& iAsked) {
  // Where strips meet, small faces may have no mesh yet: a hole in the skin hides on which side places lie.
  if (!_New.IsWhole()) return;
  JudgeSolid({true});
  const MeshedSkin::Figures &before = _Old.GetFigures(), &after = _New.GetFigures();
  constexpr int opening = 2;  // skins that touch in a vertex count for one
  if (!iAsked.IsAdding && _Old.IsWhole() && after.Open == 0 && std::abs(after.Euler - before.Euler) >= opening)
    Blame("another number of openings through", _Size);
  if (!CanSeePlaces()) return;
  const double tangent = std::tan(iAsked.Angle), tolerance = 0.03 * _Unit + 3 * _Sag;
  const double most = 1.6 * _Unit + tolerance;  // walls may stand above walls that lean
  const RidgeZone mitres = FindMitresOfDraft(_Old, _Unit, tolerance);
  const std::optional<MeshedSkin> parting =
      iAsked.Parting ? std::optional<MeshedSkin>(std::in_place, *iAsked.Parting, _Sag) : std::nullopt;

  for (const Place& place : _Old.Spread(_Size / 30, 6)) {
    const double far = _New.GetDistance(place.Point);
    if (far <= tolerance) continue;
    if (_New.IsInside(place.Point) != iAsked.IsAdding) Blame("skin has gone to the wrong side", place, far);
    if (!iAsked.IsAdding && far > most && !mitres.Holds(place.Point)) Blame("skin is lost", place, far);
    if (parting && parting->Look(place.Point, iAsked.Pull, tolerance) != 0)
      Blame("skin has changed below the parting", place, far);
  }

  LeaningFaces leaning;
  for (const Place& place : _New.Spread(_Size / 30, 6)) {
    const auto [far, foot, out, triangle] = _Old.FindFoot(place.Point);
    if (far <= tolerance) continue;
    if (_Old.IsInside(place.Point) == iAsked.IsAdding) Blame("new skin lies on the wrong side", place, far);
    if (far > most && !mitres.Holds(place.Point) && !(iAsked.IsAdding && IsShaded(_Old, place.Point, iAsked.Pull, tangent)))
      Blame("new skin is too far", place, far);
    constexpr double upright = 0.02, alike = 0.5;
    if (iAsked.IsAdding || parting || std::abs(out * iAsked.Pull) > upright || out * place.Out < alike) continue;
    leaning.Add(place, far, _Old.Look(foot + 3 * _Sag * out, -iAsked.Pull) != 0);
  }
  constexpr double leastVolume = 5e-3;  // of the part: crumbs don't count
  for (const Place& place : leaning.FindWithoutGround(_New, leastVolume * before.Volume))
    Blame("a wall leans that stands on nothing", place, _Unit);
}

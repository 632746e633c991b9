/*
 * Finds a first ball in touch with its faces, in one of two ways. From a sharp edge BallGrowth
 * raises the radius step by step: it moves the last contacts on by their speed, lets the roller's
 * Touch correct the guess and carries contacts over borders. Between sets of faces StartBetween
 * strews places, brings near ones together through SeedTree and hands these guesses to Touch as
 * well, first from a coarse grid and then from a finer one. Where nothing fits the station comes
 * back empty, so callers have to ask IsGood.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <functional>

#include "round/BallSystem.h"

// A ball that grows from nothing at a sharp edge, in the plane across it, until it has its radius. On the way its contacts pass
// over smooth edges. Where it stalls is the largest that fits.
class BallGrowth {
 public:
  // The border and its mate share one parameter, so both contacts start at the same place of the
  // edge. Where a point can't be evaluated or the faces are nearly tangent, _IsSound stays false
  // and the growth yields no ball.
  BallGrowth(const BallRoller& iRoller, int iBorder, double iRatio) : _Roller(iRoller), _Net(iRoller._Net) {
    const FaceBorder& border = _Net.GetBorder(iBorder);
    const double param = border.First + iRatio * (border.Last - border.First);
    const int borders[2] = {iBorder, border.Mate};
    SurfacePoint points[2];
    for (int i = 0; i < 2; ++i) {
      _Last.On[i] = {_Net.GetBorder(borders[i]).Face, _Net.ParamsOn(borders[i], param)};
      points[i] = _Net.Evaluate(_Last.On[i].Face, _Last.On[i].Params);
      if (!points[i].IsGood) return;
    }
    const gp_Vec across = points[0].Normal ^ points[1].Normal;
    // For unit normals this length is the sine of the angle between them. Near zero the plane
    // across the edge has no direction, and for opposite normals the divisor below would vanish
    // too.
    if (across.Magnitude() < SmoothAngle) return;
    _At = points[0].Point;
    _Last.Along = across.Normalized();
    // The centre's way for each length of radius, and with it the contacts'.
    const gp_Vec way = (points[0].Normal + points[1].Normal) * (_Roller._Sign / (1 + points[0].Normal * points[1].Normal));
    // Only the slide along the face is left, per unit of radius. With the normals (1,0,0) and
    // (0,1,0) and the sign 1 the centre goes by (1,1,0), the first contact by (0,1,0) and the
    // second by (1,0,0).
    for (int i = 0; i < 2; ++i) _Speed[i] = points[i].ParamsOf(way - points[i].Normal * _Roller._Sign);
    _IsSound = true;
  }

  BallStation Run() {
    if (!_Roller.IsPastGrooves) return Grow();
    // Grow overwrites _Last and _Speed, while FindBeyondGrooves needs them as the constructor left
    // them, hence the copy.
    const BallGrowth start = *this;
    const BallStation grown = Grow();
    return grown.IsGood() ? grown : start.FindBeyondGrooves();
  }
  // The whole ball on the surfaces of the edge's faces, where these go on past what is between.
  BallStation FindBeyondGrooves() const {
    if (!_IsSound) return {};
    BallStation ball = _Last;
    ball.Radius = _Roller._Radius;
    for (int i = 0; i < 2; ++i) ball.On[i].Params.Translate(_Speed[i] * ball.Radius);
    if (!_Roller.Touch(ball, _At, _Last.Along)) return {};
    for (int i = 0; i < 2; ++i) {
      if (_Net.IsInside(ball.On[i].Face, ball.On[i].Params, _Roller.Slack())) continue;
      int beyond = 0;
      while (beyond < _Net.GetFaceCount() && !_Roller.GoesOnAs(ball.On[i].Face, beyond, ball.Point[i])) ++beyond;
      if (beyond == _Net.GetFaceCount()) return {};
      // Parameters belong to one face, so the foot is looked up anew on the face that was found.
      ball.On[i] = {beyond, _Net.FindFoot(beyond, ball.Point[i])};
    }
    _Roller.Complete(ball);
    return ball;
  }

 private:
  // Good steps double and bad ones shrink. Without obstacles two rounds do: the first reaches
  // radius / 2, then the step has doubled and want is cut to the radius.
  BallStation Grow() {
    const double radius = _Roller._Radius;
    const gp_Vec normal = _Last.Along;
    if (!_IsSound) return {};
    BallStation sound = _Last, before = _Last;  // in touch: the last one, and that before it crossed a border
    // The later ball is tried first. On success ReachBorder has already put the whole ball into
    // _Last, so the loop may simply break.
    const auto reachBorder = [&] { return ReachBorder(sound) || ReachBorder(before); };
    for (double have = 0, step = radius / 2; have < radius * (1 - 1e-9);) {
      const double want = std::min(radius, have + step);
      BallStation next = _Last;
      next.Radius = want;
      for (int i = 0; i < 2; ++i) next.On[i].Params.Translate(_Speed[i] * (want - have));
      bool isCrossed = false;
      _IsAtEnd = false;
      if (!_Roller.Touch(next, _At, normal) || !Cross(next, normal, step, isCrossed)) {
        if (_IsAtEnd && RunsStraight()) return {};           // smaller steps lead to the same place
        if (next.Fit == BallFit::Tight && IsInside(next)) {  // on a face that is rounder than the ball
          if (!reachBorder()) return {};
          break;
        }
        // About as far as there is room; where a face bends that takes a few tries.
        step = _IsAtEnd ? std::clamp(0.98 * _ExitAt * (want - have), step / 8, 0.9 * step) : step / 2;
        // Gives up on tiny steps: for a radius of 30 below 0.1 at an end and below 0.015
        // elsewhere. Elsewhere the whole ball gets one more chance from the last balls in touch.
        if (step >= radius / (_IsAtEnd ? 300 : 2000)) continue;
        if (_IsAtEnd || !reachBorder()) return {};
        break;
      }
      // The step just made gives the speed for the next guess. After a crossing the old and new
      // parameters may belong to different faces and their difference says nothing, so the next
      // guess starts from the contacts as they are.
      for (int i = 0; i < 2; ++i)
        _Speed[i] = isCrossed ? gp_Vec2d() : gp_Vec2d(_Last.On[i].Params, next.On[i].Params) / (want - have);
      // Has to come before sound is replaced, to keep the last ball from before the crossing.
      if (isCrossed) before = sound;
      _Last = sound = next;
      have = want;
      if (!isCrossed) step *= 2;
    }
    if (!IsInside(_Last)) return {};
    if (_Roller.IsClear && !_Roller.IsClear(_Last.Centre)) return {};
    return _Last;
  }

  // On planes the contacts move in proportion to the radius, so a border is met at the same radius
  // however the step is chosen.
  bool RunsStraight() const {  // both contacts, as the ball grows
    return std::ranges::all_of(std::array{0, 1}, [&](int iContact) { return _Net.GetFace(_Last.On[iContact].Face).Flat.IsGood; });
  }
  bool IsInside(const BallStation& iBall) const {
    return std::ranges::all_of(std::array{0, 1}, [&](int iContact) {
      return _Net.IsInside(iBall.On[iContact].Face, iBall.On[iContact].Params, _Roller.Slack());
    });
  }

  // Beside another fillet a wall may be just as high as the ball: that then touches it at the border between both, and has no
  // place beyond.
  bool ReachBorder(const BallStation& iBefore) {
    // _Last stays as it was until the whole ball has passed both tests, so a failed try leaves
    // nothing behind.
    BallStation whole = iBefore;
    whole.Radius = _Roller._Radius;
    for (int i = 0; i < 2; ++i) whole.On[i].Params.Translate(_Speed[i] * (whole.Radius - iBefore.Radius));
    if (!_Roller.Touch(whole, _At, iBefore.Along) || !IsInside(whole)) return false;
    _Last = whole;
    return true;
  }

  // Contacts that left their faces go on on the next ones. False where there is none, or the step is too long to tell.
  bool Cross(BallStation& ioNext, const gp_Vec& iNormal, double iStep, bool& oIsCrossed) {
    // Each turn handles one exit and lets the ball settle again, since that may send a contact
    // over a further border.
    constexpr int mostCrossings = 8;
    const double radius = _Roller._Radius;
    for (int turn = 0; turn < mostCrossings; ++turn) {
      BallRoller::Exit exit;
      for (int i = 0; i < 2; ++i) {
        if (ioNext.On[i].Face != _Last.On[i].Face) continue;
        // The path starts early by 1e-7 of its length, for a contact that lies right on a border,
        // as it does after a crossing.
        const gp_Vec2d back = gp_Vec2d(_Last.On[i].Params, ioNext.On[i].Params) * -1e-7;
        _Roller.FindExit(i, ioNext.On[i].Face, std::array{_Last.On[i].Params.Translated(back), ioNext.On[i].Params}, exit,
                         1e-6 * radius);
      }
      if (exit.Contact < 0) return true;
      _IsAtEnd = !_Roller.MayEnter(exit.Contact, exit.Border);
      // At an end Grow aims at 98 % of this share, kept between an eighth and nine tenths of the
      // old step: with a step of 1 an exit at 0.5 gives 0.49, one at 0.99 gives 0.9.
      _ExitAt = exit.Ratio;
      // Crossings are made only in steps of at most a twentieth of the radius. From radius / 2
      // Grow has to halve four times, down to radius / 32, before one goes through.
      if (_IsAtEnd || iStep > radius / 20) return false;
      const int mate = _Net.GetBorder(exit.Border).Mate;
      ioNext.On[exit.Contact] = {_Net.GetBorder(mate).Face, _Net.ParamsOn(mate, exit.Param)};
      // _Last moves to the new face as well, so that the next turn's path starts and ends on one
      // face.
      _Last.On[exit.Contact] = ioNext.On[exit.Contact];
      if (!_Roller.Touch(ioNext, _At, iNormal)) return false;
      oIsCrossed = true;
    }
    return true;
  }

  const BallRoller& _Roller;
  const FaceNet& _Net;
  BallStation _Last;
  gp_Vec _At;
  // Parameters per unit of radius.
  gp_Vec2d _Speed[2];
  bool _IsSound = false, _IsAtEnd = false;
  double _ExitAt = 0;  // of a step
};

BallStation BallRoller::StartAtEdge(int iBorder, double iRatio) const { return BallGrowth(*this, iBorder, iRatio).Run(); }
BallStation BallRoller::StartBeyondGrooves(int iBorder, double iRatio) const {
  return BallGrowth(*this, iBorder, iRatio).FindBeyondGrooves();
}

namespace {

// A place on a face, with the centre that a ball touching there would have. For three contacts the
// offset is 0 and Centre is the place itself.
struct Seed {
  BallContact On;
  gp_Vec Centre, Normal;
};

// Places strewn over the faces and, since narrow faces slip through the grid, over their borders.
std::vector<Seed> StrewSeeds(const FaceNet& iNet, const std::vector<int>& iFaces, double iOffset, int iCount) {
  std::vector<Seed> seeds;
  // Many faces get fewer places each, but at least 6 along a side: of 40, four faces get 20 each;
  // of 10, they get 6.
  const int count = std::max(6, int(iCount / std::sqrt(double(iFaces.size()))));
  const auto add = [&](int iFace, const gp_Pnt2d& iParams) {
    const SurfacePoint at = iNet.Evaluate(iFace, iParams);
    if (at.IsGood) seeds.push_back({{iFace, iParams}, at.Point + at.Normal * iOffset, at.Normal});
  };
  for (const int face : iFaces) {
    // The box is gathered from the borders, so the grid has to wait for all of them. Its places
    // are the middles of cells, for a count of 10 from 0.05 to 0.95 of the side.
    double low[2] = {1e300, 1e300}, high[2] = {-1e300, -1e300};
    for (const int index : iNet.GetFace(face).Borders) {
      const FaceBorder& border = iNet.GetBorder(index);
      for (int k = 0; k < 2; ++k) {
        low[k] = std::min(low[k], border.Low[k]);
        high[k] = std::max(high[k], border.High[k]);
      }
      for (int a = 0; a < count; ++a)
        add(face, iNet.ParamsOn(index, border.First + (border.Last - border.First) * (a + 0.5) / count));
    }
    for (int a = 0; a < count; ++a)
      for (int b = 0; b < count; ++b) {
        const gp_Pnt2d params(low[0] + (high[0] - low[0]) * (a + 0.5) / count, low[1] + (high[1] - low[1]) * (b + 0.5) / count);
        if (iNet.IsInside(face, params, 0)) add(face, params);
      }
  }
  return seeds;
}

// Finds the nearest of many that look elsewhere.
class SeedTree {
 public:
  // Keeps pointers into iSeeds and hands them out: the vector has to stay alive and unchanged as
  // long as the tree or a result is used.
  explicit SeedTree(const std::vector<Seed>& iSeeds) {
    for (const Seed& seed : iSeeds) _Seeds.push_back(&seed);
    if (!_Seeds.empty()) Build(0, int(_Seeds.size()));
  }
  const Seed* FindNearest(const Seed& iFrom, double& oSquareGap) const {
    const Seed* nearest = nullptr;
    oSquareGap = 1e300;
    if (!_Nodes.empty()) Visit(0, iFrom, nearest, oSquareGap);
    return nearest;
  }

 private:
  struct Node {
    // A Second of 0 marks a leaf. As the root has the index 0, no second part can have it.
    int From, To, Second = 0;  // the first part follows it
    double Low[3] = {}, High[3] = {};
    bool IsFlat = true;  // all look the same way
    double SquareGapTo(const gp_Vec& iPoint) const {
      double sum = 0;
      for (const int axis : {0, 1, 2}) {
        const double at = iPoint.Coord(axis + 1), gap = std::max({0.0, Low[axis] - at, at - High[axis]});
        sum += gap * gap;
      }
      return sum;
    }
  };
  // The squared sine of the angle between the normals: the limit is about 1.8 degrees, and
  // opposite normals fail like equal ones. So the cross products made of such pairs later have a
  // direction.
  static bool LooksElsewhere(const Seed& iSeed, const Seed& iFrom) {
    return (iFrom.Normal ^ iSeed.Normal).SquareMagnitude() > 1e-3;
  }
  void Build(int iFrom, int iTo) {
    constexpr int few = 8;
    Node node{iFrom, iTo};
    const gp_XYZ& normal = _Seeds[iFrom]->Normal.XYZ();
    // Exact equality, so that in Visit one seed can answer for the whole node.
    for (int k = iFrom; k < iTo; ++k) node.IsFlat = node.IsFlat && _Seeds[k]->Normal.XYZ().IsEqual(normal, 0);
    int widest = 0;
    for (const int axis : {0, 1, 2}) {
      const auto [low, high] = std::minmax_element(_Seeds.begin() + iFrom, _Seeds.begin() + iTo, IsBefore{axis});
      node.Low[axis] = (*low)->Centre.Coord(axis + 1);
      node.High[axis] = (*high)->Centre.Coord(axis + 1);
      if (node.High[axis] - node.Low[axis] > node.High[widest] - node.Low[widest]) widest = axis;
    }
    // The node goes in before its parts, so the first part lies at place + 1. Afterwards it is
    // reached by index, since a growing _Nodes may move it.
    const std::size_t place = _Nodes.size();
    _Nodes.push_back(node);
    if (iTo - iFrom <= few) return;
    const int middle = (iFrom + iTo) / 2;
    std::nth_element(_Seeds.begin() + iFrom, _Seeds.begin() + middle, _Seeds.begin() + iTo, IsBefore{widest});
    Build(iFrom, middle);
    _Nodes[place].Second = int(_Nodes.size());
    Build(middle, iTo);
  }
  void Visit(int iNode, const Seed& iFrom, const Seed*& ioNearest, double& ioSquareGap) const {
    const Node& node = _Nodes[iNode];
    if (node.SquareGapTo(iFrom.Centre) > ioSquareGap || (node.IsFlat && !LooksElsewhere(*_Seeds[node.From], iFrom))) return;
    if (node.Second > 0) {
      const int parts[2] = {iNode + 1, node.Second};
      const bool isSecondNearer = _Nodes[parts[1]].SquareGapTo(iFrom.Centre) < _Nodes[parts[0]].SquareGapTo(iFrom.Centre);
      Visit(parts[isSecondNearer], iFrom, ioNearest, ioSquareGap);
      return Visit(parts[!isSecondNearer], iFrom, ioNearest, ioSquareGap);
    }
    for (int k = node.From; k < node.To; ++k) {
      const double gap = (iFrom.Centre - _Seeds[k]->Centre).SquareMagnitude();
      // Among equals the earliest seed wins, so the answer doesn't hang on how nth_element
      // arranged them. For this, Visit must not skip a node at just the same gap.
      const bool isNearer = gap < ioSquareGap || (gap == ioSquareGap && _Seeds[k] < ioNearest);
      if (!isNearer || !LooksElsewhere(*_Seeds[k], iFrom)) continue;
      ioSquareGap = gap;
      ioNearest = _Seeds[k];
    }
  }
  struct IsBefore {
    int Axis;
    bool operator()(const Seed* iOne, const Seed* iOther) const {
      return iOne->Centre.Coord(Axis + 1) < iOther->Centre.Coord(Axis + 1);
    }
  };

  std::vector<const Seed*> _Seeds;
  std::vector<Node> _Nodes;
};

struct SeedPair {
  // The squared distance of the centres, which sorts like the distance.
  double Gap;
  const Seed *First, *Second;
};

// For each place of the first the nearest of the second, the closest pairs first.
std::vector<SeedPair> PairSeeds(const std::vector<Seed>& iFirst, const std::vector<Seed>& iSecond) {
  const SeedTree others(iSecond);
  std::vector<SeedPair> pairs;
  for (const Seed& first : iFirst) {
    SeedPair best{0, &first, nullptr};
    best.Second = others.FindNearest(first, best.Gap);
    if (best.Second) pairs.push_back(best);
  }
  std::ranges::stable_sort(pairs, {}, &SeedPair::Gap);
  return pairs;
}

// For each place of the consumed face the ball that nearly touches there and the nearest places of both walls, until one is
// taken.
void GuessBalls(const std::vector<Seed> (&iSeeds)[3], const std::function<bool(BallStation&)>& iTake) {
  const SeedTree walls[2] = {SeedTree(iSeeds[0]), SeedTree(iSeeds[1])};
  for (const Seed& middle : iSeeds[2]) {
    double away;
    const Seed* const near[2] = {walls[0].FindNearest(middle, away), walls[1].FindNearest(middle, away)};
    if (!near[0] || !near[1]) continue;
    BallStation guess;
    guess.On[0] = near[0]->On;
    guess.On[1] = near[1]->On;
    guess.On[2] = middle.On;
    guess.Centre = middle.Centre;
    guess.Along = (near[0]->Normal ^ middle.Normal).Normalized();
    // Centre is the place on the wall here, so places 10 apart give a first radius of 5.
    guess.Radius = (near[0]->Centre - near[1]->Centre).Magnitude() / 2;
    if (iTake(guess)) return;
  }
}

}  // namespace

// Without iHelp the first ball that passes wins, with it the one whose centre is nearest to it.
// The finer grid is strewn only if the coarse one gave nothing.
BallStation BallRoller::StartBetween(const std::vector<int> (&iFaces)[3], const gp_Vec* iHelp) const {
  constexpr int mostTries = 60;
  for (const int count : {10, 40}) {
    std::vector<Seed> seeds[3];
    for (int i = 0; i < _Contacts; ++i) seeds[i] = StrewSeeds(_Net, iFaces[i], _Contacts == 2 ? _Sign * _Radius : 0, count);
    BallStation best;
    double nearest = 1e300;
    const auto take = [&](BallStation& ioGuess) {  // the first one, or all for the nearest
      const gp_Vec at = ioGuess.Centre, normal = ioGuess.Along;
      if (!Touch(ioGuess, at, normal)) return false;
      bool isInside = true;
      for (int i = 0; i < _Contacts; ++i) isInside = isInside && _Net.IsInside(ioGuess.On[i].Face, ioGuess.On[i].Params, Slack());
      const double away = iHelp ? (ioGuess.Centre - *iHelp).Magnitude() : 0;
      // IsClear comes last and is asked only for a ball that would win.
      if (!isInside || away >= nearest || (IsClear && !IsClear(ioGuess.Centre))) return false;
      nearest = away;
      best = ioGuess;
      return !iHelp;
    };
    if (_Contacts == 3) {
      GuessBalls(seeds, take);
    } else {
      int tries = 0;
      for (const SeedPair& pair : PairSeeds(seeds[0], seeds[1])) {
        BallStation guess;
        guess.On[0] = pair.First->On;
        guess.On[1] = pair.Second->On;
        guess.Centre = (pair.First->Centre + pair.Second->Centre) * 0.5;
        guess.Along = (pair.First->Normal ^ pair.Second->Normal).Normalized();
        guess.Radius = _Radius;
        // At most the 60 closest pairs of a grid are tried, also with iHelp.
        if (take(guess) || ++tries == mostTries) break;
      }
    }
    if (best.IsGood()) return best;
  }
  return {};
}

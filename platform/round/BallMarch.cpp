#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <utility>

#include "round/BallStrip.h"
#include "round/BallSystem.h"
#include "round/GrownWalls.h"
#include "stream/ZorWatchedRun.h"

static void PutSize(BallStation& ioStation, const BallSize& iSize) {
  ioStation.Radius = iSize.Radius;
  ioStation.Growth = iSize.Growth;
  ioStation.Swell = iSize.Swell;
}

// One way of the ball, from its start on until something ends it. A step is as long as the cubic through both of its ends stays
// with the true ball. The first border that a contact crosses ends the step, exactly there; the ball goes on from the next face.
class BallMarch {
 public:
  BallMarch(const BallRoller& iRoller, const BallStation& iStart, double iDirection)
      : _Roller(iRoller),
        _Net(iRoller._Net),
        _Direction(iDirection),
        _First(iStart),
        _Now(iStart),
        _Size(iStart.Radius),
        _Step(iStart.Radius) {
    _Patches.emplace_back().Append(iStart, 0);
  }

  BallEnd Run() {
    const BallEnd end = March();
    if (!_Opening) return end;
    // It has no other side: the way ends before it.
    const Opening start = *std::exchange(_Opening, std::nullopt);
    GoBackTo(start.Before);
    if (start.IsTight) return BallEnd::Tight;
    _Now = start.From;
    _Run = _Left;
    _Step = _Size;
    std::ranges::fill(_IsBeyond, false);
    _IsBeyond[start.Contact] = true;
    _IsEnding = true;
    return _Roller.Overrun > 0 ? March() : BallEnd::Border;
  }

  std::vector<BallPatch> TakePatches() {
    while (!_Patches.empty() && _Patches.back().Stations.size() < 2) _Patches.pop_back();
    return std::move(_Patches);
  }
  int GetEndBorder() const { return _EndBorder; }
  const std::vector<BallStrip::Opening>& GetOpenings() const { return _Openings; }

 private:
  // How far the way had come. What follows is appended, but for the last two stations, which may go: to copy the whole way at
  // each opening would take longer than to roll it.
  struct Milestone {
    std::size_t Patches, Stations;  // of the last patch those before its end
    BallPatch End;
  };
  struct Opening {  // where the ball rolls past one now
    int Contact;
    Milestone Before;
    BallStation From;
    bool IsTight;      // begins where another fillet does
    bool IsOfAnyWall;  // see BallRoller
    Bnd_Box Place;
  };

  Milestone MarkWay() const {
    const BallPatch& last = _Patches.back();
    const auto from = std::ptrdiff_t(last.Stations.size() - std::min<std::size_t>(last.Stations.size(), 2));
    return {_Patches.size(),
            std::size_t(from),
            {{last.Stations.begin() + from, last.Stations.end()}, {last.Length.begin() + from, last.Length.end()}}};
  }
  void GoBackTo(const Milestone& iBefore) {
    _Patches.resize(iBefore.Patches);
    BallPatch& last = _Patches.back();
    last.Stations.resize(iBefore.Stations);
    last.Length.resize(iBefore.Stations);
    last.Stations.insert(last.Stations.end(), iBefore.End.Stations.begin(), iBefore.End.Stations.end());
    last.Length.insert(last.Length.end(), iBefore.End.Length.begin(), iBefore.End.Length.end());
  }

  BallEnd March() {
    constexpr int mostSteps = 20000, mostIdleSteps = 12;
    int idle = 0;
    for (int count = 0; count < mostSteps; ++count) {
      ZorGoOn();
      if (_Run > _Roller.LongestWay) return BallEnd::Full;
      if (IsOver()) {
        const double most = _Opening ? _Roller.LongestOpening : _Roller.Overrun;
        if (_Run > _Left + most * (1 - 1e-6) || _Turned > 2 * M_PI) return BallEnd::Border;
        _Step = std::min(_Step, _Left + most - _Run);
        if (_Opening) _Step = std::min(_Step, 0.2 * _Size);
      }
      double length = _Step;
      BallStation next = Predict(length);
      if (!next.IsGood()) {
        if (Shorten(length / 2)) continue;
        return next.Fit == BallFit::Lost ? EndByRoom() : EndBy(next.Fit);
      }
      bool isBack = CloseRing(next);
      length = BallStep(_Now, next);
      BallRoller::Exit exit;
      bool isSound = StopAtBorder(next, exit, length, isBack) && LeaveAlongBorder(next, exit, length);
      double error = 0;
      if (isSound && length > 1e-6 * _Size) {
        const BallStation middle = _Roller.Between(_Now, next, 0.5);
        error = ErrorAt(middle, next, length);
        if (_Roller.SizeAt && error < 1e300) error = std::max(error, GapHalfway(_Now, next, middle, length));
        if (_Roller.SizeAt && !isBack) error = std::max(error, std::abs(middle.Radius - SizeAhead(length / 2).Radius));
        isSound = error < 1e300;
        // Runs into another part of a support?
        if (isSound && error <= Tolerance() && _Roller.IsClear && !IsOver() &&
            !(_Roller.IsClear(next.Centre) && _Roller.IsClear(middle.Centre))) {
          _Step = length / 2;
          if (_Step > 1e-3 * _Size) continue;
          return BallEnd::Tight;
        }
      }
      if (!isSound || error > Tolerance()) {
        const double share = isSound ? std::clamp(0.9 * std::pow(Tolerance() / error, 0.25), 0.1, 0.7) : 0.5;
        if (Shorten(std::min(_Step, length) * share)) continue;
        return EndByRoom();
      }
      if (length > 1e-6 * _Size) {
        _Patches.back().Append(next, length);
        _Run += length;
        if (IsOver() && !_Opening) _Turned += _Now.Along.Angle(next.Along);
        idle = 0;
        _Step = std::max(_Step, length) * std::clamp(0.9 * std::pow(Tolerance() / (error + 1e-300), 0.25), 0.5, 4.0);
      } else if (++idle > mostIdleSteps) {
        return BallEnd::Lost;
      }
      if (isBack && _Opening && !LeaveOpening(_Now, next)) return BallEnd::Border;
      if (isBack) return BallEnd::Closed;
      const BallStation before = std::exchange(_Now, next);
      if (_Opening && !EnterBeyond(before, length) && !PassOpening(before)) return BallEnd::Border;
      if (exit.Contact < 0) continue;
      const BallStation there = _Now;
      const bool isSmooth = _Roller.MayEnter(exit.Contact, exit.Border);
      if (isSmooth) EnterNext(exit);
      if (isSmooth && _Now.IsGood()) {
        if (IsAtStart() || DropTail()) return BallEnd::Closed;
        if (IsOver() && StandsStill()) return BallEnd::Border;
        continue;
      }
      if (_Opening) return BallEnd::Border;
      if (IsFadingAt(exit)) return BallEnd::Flat;
      const bool isOpening = isSmooth ? _Now.Fit == BallFit::Tight : _Roller.IsOpening(exit.Border);
      const bool isPassing = isOpening && !IsOver() && !_IsEnding && _Roller.LongestOpening > 0;
      if (isSmooth && !isPassing) return EndBy(_Now.Fit);
      if (!IsOver()) {
        _EndBorder = exit.Border;
        _Left = _Run;
      }
      _Now = there;
      if (isPassing) {
        _Opening = Opening{exit.Contact, MarkWay(), there, isSmooth, !isSmooth && !_Roller.HasStraightWall(exit.Border), {}};
        PassOpening(there);
      }
      if (!_Opening && _Roller.Overrun <= 0) return BallEnd::Border;
      _IsBeyond[exit.Contact] = true;  // the same patch goes on, on the surface alone
    }
    return BallEnd::Lost;
  }

  // Until the contact is back on its face. False where it comes back over a wall that can't go on.
  bool PassOpening(const BallStation& iBefore) {
    for (const gp_Vec& point : {_Now.Point[0], _Now.Point[1]}) _Opening->Place.Add(gp_Pnt(point.XYZ()));
    const BallContact& contact = _Now.On[_Opening->Contact];
    if (_Run < _Left + 1e-3 * _Size || !_Net.IsInside(contact.Face, contact.Params, 0)) return true;
    return LeaveOpening(iBefore, _Now);
  }

  // A wall that the opening parts goes on as another face of one surface. The patch on that begins within the opening. False
  // where there is none yet.
  bool EnterBeyond(const BallStation& iBefore, double iStep) {
    const int contact = _Opening->Contact, face = _Now.On[contact].Face;
    const int beyond = _Roller.IsPastAnyWall ? FindFaceBeyond(_Now.Point[contact], face, _Now.On[1 - contact].Face) : -1;
    if (beyond < 0) return false;
    const gp_Vec now = std::exchange(_Now, iBefore).Point[contact];
    _Run -= iStep;
    _Patches.back().Stations.pop_back();
    _Patches.back().Length.pop_back();
    const gp_Pnt2d params = _Net.FindFoot(beyond, _Now.Point[contact]);
    const int rim = NearestBorder(beyond, FindEntry(beyond, params, _Net.FindFoot(beyond, now)));
    const bool isTooLong = _Run < _Left + 1e-3 * _Size || _Net.IsSmooth(rim);  // still at the rim, or past a narrow face
    if (isTooLong && iStep > 4e-3 * _Size) {
      _Step = iStep / 4;
      return true;
    }
    _Now.On[contact] = {beyond, params};
    _Roller.Complete(_Now);
    if (_Patches.back().Stations.size() < 2) _Patches.pop_back();
    _Patches.emplace_back().Append(_Now, 0);
    return true;
  }
  // Where the way from outside gets into a face.
  gp_Pnt2d FindEntry(int iFace, gp_Pnt2d iOut, gp_Pnt2d iIn) const {
    constexpr int halvings = 10;
    for (int turn = 0; turn < halvings; ++turn) {
      const gp_Pnt2d middle((iOut.XY() + iIn.XY()) / 2);
      (_Net.IsInside(iFace, middle, 0) ? iIn : iOut) = middle;
    }
    return iIn;
  }
  int NearestBorder(int iFace, const gp_Pnt2d& iParams) const {
    return *std::ranges::min_element(_Net.GetFace(iFace).Borders, {},
                                     [&](int iBorder) { return _Net.DistanceTo(iBorder, iParams); });
  }
  // Of the surface of a face, among its own neighbours and those of the other support.
  int FindFaceBeyond(const gp_Vec& iPoint, int iFace, int iOther) const {
    for (const int beside : {iOther, iFace})
      for (const int border : _Net.GetFace(beside).Borders)
        if (const int mate = _Net.GetBorder(border).Mate; mate >= 0 && _Roller.GoesOnAs(iFace, _Net.GetBorder(mate).Face, iPoint))
          return _Net.GetBorder(mate).Face;
    return -1;
  }

  bool LeaveOpening(const BallStation& iBefore, const BallStation& iNow) {
    const int contact = _Opening->Contact;
    const BallStation& from = _Opening->From;
    const BallContact& now = iNow.On[contact];
    const gp_Pnt2d back = FindEntry(now.Face, iBefore.On[contact].Params, now.Params);
    const BallStrip::Opening passed{
        from.On[contact].Face, _Opening->Place, now.Face, {from.Point[contact], _Net.Evaluate(now.Face, back).Point}};
    if (_Opening->IsOfAnyWall && !IsBetweenItsWalls(_Net, passed, _Roller.GetSign())) return false;
    _Openings.push_back(passed);
    _IsBeyond[_Opening->Contact] = false;
    _Opening.reset();
    _EndBorder = -1;
    return true;
  }

  // Where the edge between both supports fades out the contacts may meet on it before the faces are one.
  bool IsFadingAt(const BallRoller::Exit& iExit) const {
    constexpr double smallAngle = 0.1;
    const int mate = _Net.GetBorder(iExit.Border).Mate;
    return _Roller._Contacts == 2 && !IsOver() && mate >= 0 && _Net.GetBorder(mate).Face == _Now.On[1 - iExit.Contact].Face &&
           _Now.Normal[0].Angle(_Now.Normal[1]) < smallAngle;
  }

  double Tolerance() const { return 2e-5 * _Size; }
  double Slack() const { return _Roller.Slack(); }
  bool IsOver() const { return _IsBeyond[0] || _IsBeyond[1] || _IsBeyond[2]; }
  bool Shorten(double iStep) {
    _Step = iStep;
    return _Step > 1e-4 * _Size;
  }
  BallEnd EndBy(BallFit iFit) const {
    if (IsOver()) return BallEnd::Border;
    return iFit == BallFit::Flat ? BallEnd::Flat : iFit == BallFit::Tight ? BallEnd::Tight : BallEnd::Lost;
  }
  BallEnd EndByRoom() const { return EndBy(_Now.Room < 0.2 ? BallFit::Tight : BallFit::Lost); }

  // As the roller wants it, so far ahead.
  BallSize SizeAhead(double iLength) const {
    BallSize size = _Roller.SizeAt(_Direction * (_Run + iLength));
    size.Growth *= _Direction;
    return size;
  }
  // Finds the ball near a place ahead. Where its radius varies, that follows from how far it gets.
  template <class Find>
  bool FindAhead(BallStation& ioStation, double iLength, const Find& iFind) const {
    constexpr int mostTurns = 30;
    if (!_Roller.SizeAt) return iFind();
    for (int turn = 0; turn < mostTurns; ++turn) {
      PutSize(ioStation, SizeAhead(iLength));
      if (!iFind()) return false;
      const double length = std::copysign(BallStep(_Now, ioStation), (ioStation.Centre - _Now.Centre) * _Now.Along);
      const bool isSettled = std::abs((length - iLength) * ioStation.Growth) < 1e-8 * _Size;
      iLength = length;
      if (isSettled) return true;
    }
    ioStation.Fit = BallFit::Lost;
    return false;
  }

  // The ball a step further on. ioLength shrinks where a border lies ahead, to not run far over it.
  BallStation Predict(double& ioLength) const {
    BallRoller::Exit ahead;
    for (int i = 0; i < _Roller._Contacts; ++i)
      if (!_IsBeyond[i])
        _Roller.FindExit(i, _Now.On[i].Face, std::array{StartOf(i), _Now.On[i].Params.Translated(_Now.Way[i] * ioLength)}, ahead,
                         1e-5 * _Size);
    // Never longer than asked for: a step that has failed would come again and again.
    if (ahead.Contact >= 0) ioLength = std::max(ioLength * ahead.Ratio * 1.05, std::min(ioLength, 1e-3 * _Size));
    return Ahead(ioLength);
  }
  BallStation Ahead(double iLength) const {
    BallStation next = _Now;
    for (int i = 0; i < _Roller._Contacts; ++i) next.On[i].Params.Translate(_Now.Way[i] * iLength);
    next.Radius += _Now.Growth * iLength;
    FindAhead(next, iLength, [&] { return _Roller.Touch(next, _Now.Centre + _Now.Along * iLength, _Now.Along); });
    return next;
  }
  // A little before the contact, to see a border on which it stands.
  gp_Pnt2d StartOf(int iContact) const { return _Now.On[iContact].Params.Translated(_Now.Way[iContact] * (-1e-5 * _Size)); }

  // Where the start stood on a border.
  bool IsAtStart() const {
    return !_Roller.StaysOpen && _Run > _Size && !IsOver() && (_Now.Centre - _First.Centre).Magnitude() < 1e-5 * _Size &&
           _Now.Along * _First.Along > 0;
  }
  // A start that lies a hair outside of its faces isn't passed again. The ring then begins where the ball has entered a face as
  // it does now.
  bool DropTail() {
    if (_Roller.StaysOpen || _Roller.SizeAt || IsOver()) return false;
    const auto isHere = [&](const BallPatch& iPatch) { return IsEntry(iPatch.Stations[0], 1e-5 * _Size); };
    const auto ring = std::find_if(_Patches.begin(), std::prev(_Patches.end()), isHere);
    if (ring == std::prev(_Patches.end())) return false;
    _Patches.erase(_Patches.begin(), ring);
    return true;
  }
  // In the corner between two faces that go on into each other a contact may slide from one to the other and back, for ever, and
  // hardly get on.
  bool StandsStill() const {
    constexpr std::size_t turns = 3;
    const std::size_t last = _Patches.size() - 1;  // began just now
    return std::any_of(_Patches.begin() + std::ptrdiff_t(last - std::min(last, turns)), std::prev(_Patches.end()),
                       [&](const BallPatch& iPatch) { return IsEntry(iPatch.Stations[0], 1e-3 * _Size); });
  }
  bool IsEntry(const BallStation& iBall, double iHair) const {  // into the faces that it is on now
    for (int i = 0; i < _Roller._Contacts; ++i)
      if (iBall.On[i].Face != _Now.On[i].Face) return false;
    return (iBall.Centre - _Now.Centre).Magnitude() < iHair && iBall.Along * _Now.Along > 0;
  }
  // Whether the step passes the start: it then ends exactly there.
  bool CloseRing(BallStation& ioNext) const {
    if (_Roller.StaysOpen || _Run == 0 || (IsOver() && !_Opening) || !(_Now.Along * _First.Along > 0)) return false;
    for (int i = 0; i < _Roller._Contacts; ++i)
      if (_Now.On[i].Face != _First.On[i].Face) return false;
    const double before = (_Now.Centre - _First.Centre) * _First.Along, after = (ioNext.Centre - _First.Centre) * _First.Along;
    const double away = (_First.Centre - _Now.Centre).Magnitude(), reach = (ioNext.Centre - _Now.Centre).Magnitude();
    if (!(before < -1e-6 * _Size && after >= -1e-9 * _Size && away < 1.5 * reach + 1e-6 * _Size)) return false;
    BallStation close = _Now;
    for (int i = 0; i < _Roller._Contacts; ++i) close.On[i].Params.Translate(_Now.Way[i] * away);
    PutSize(close, {_First.Radius, _First.Growth, _First.Swell});
    if (!_Roller.Touch(close, _First.Centre, _First.Along) || (close.Centre - _First.Centre).Magnitude() > 1e-5 * _Size)
      return false;
    ioNext = close;
    return true;
  }

  std::array<gp_Pnt2d, 9> WayOf(const BallStation& iNext, double iLength, int iContact) const {
    std::array<gp_Pnt2d, 9> way{StartOf(iContact)};
    const int pieces = int(way.size()) - 1;
    for (int k = 1; k <= pieces; ++k) way[k] = ParamsBetween(_Now, iNext, iContact, iLength, double(k) / pieces);
    return way;
  }

  // Where the step crosses borders, the first one ends it. False where the ball can't be found there: the step is too long.
  bool StopAtBorder(BallStation& ioNext, BallRoller::Exit& oExit, double& ioLength, bool& ioIsBack) const {
    for (int turn = 0; turn < 4; ++turn) {
      BallRoller::Exit found;
      for (int i = 0; i < _Roller._Contacts; ++i)
        if (oExit.Contact != i && !_IsBeyond[i])
          _Roller.FindExit(i, _Now.On[i].Face, WayOf(ioNext, ioLength, i), found, 1e-5 * _Size);
      if (found.Contact < 0) return true;
      BallStation at = _Now;
      for (int i = 0; i < _Roller._Contacts; ++i)
        if (i != found.Contact) at.On[i].Params.Translate(_Now.Way[i] * (ioLength * found.Ratio));
      if (!FindAhead(at, ioLength * found.Ratio,
                     [&] { return _Roller.TouchOnBorder(at, found.Contact, found.Border, found.Param); }))
        return false;
      const FaceBorder& border = _Net.GetBorder(found.Border);
      gp_Pnt2d place;
      gp_Vec2d speed;
      border.Curve->D1(found.Param, place, speed);
      const SurfacePoint point = _Net.Evaluate(border.Face, place);
      const double beyond =
          std::max(border.First - found.Param, found.Param - border.Last);  // past a corner: another border is the one
      const gp_Vec step = at.Centre - _Now.Centre;
      if (beyond * (point.U * speed.X() + point.V * speed.Y()).Magnitude() > Slack() || step * _Now.Along < -1e-3 * _Size ||
          step.Magnitude() > 1.2 * ioLength + 1e-3 * _Size)
        return false;
      ioNext = at;
      oExit = found;
      ioIsBack = false;
      ioLength = BallStep(_Now, ioNext);
      if (ioLength < 1e-7 * _Size) return true;
    }
    return true;
  }

  // A contact that slid out along a border, too close to it to cross, leaves through the nearest one now. False where it is not
  // that near: the step is too long.
  bool LeaveAlongBorder(BallStation& ioNext, BallRoller::Exit& ioExit, double& ioLength) const {
    bool isSound = true;
    for (int i = 0; i < _Roller._Contacts && isSound; ++i) {
      if (ioExit.Contact == i || _IsBeyond[i] || _Net.IsInside(ioNext.On[i].Face, ioNext.On[i].Params, Slack())) continue;
      isSound = false;
      BallRoller::Exit near{i, -1, 0, 0};
      double nearest = 2 * Slack();
      for (const int border : _Net.GetFace(_Now.On[i].Face).Borders) {
        double param = 0;
        const double distance = _Net.DistanceTo(border, _Now.On[i].Params, &param);
        if (distance >= nearest || _Net.GetBorder(border).Mate < 0) continue;
        nearest = distance;
        near.Border = border;
        near.Param = param;
      }
      if (near.Border < 0 || ioLength > 0.1 * _Size) continue;
      BallStation at = _Now;
      double param = near.Param;
      if (_Roller.TouchOnBorder(at, i, near.Border, param) && (at.Centre - _Now.Centre).Magnitude() <= 4 * Slack())
        near.Param = param;
      else
        at = _Now;
      ioNext = at;
      ioExit = near;
      ioLength = 0;
      isSound = true;
    }
    return isSound;
  }

  // The greatest distance, halfway, between the true ball and what the cubic through both ends gives.
  double ErrorAt(const BallStation& iMiddle, const BallStation& iNext, double iLength) const {
    if (!iMiddle.IsGood()) return 1e300;
    double error = (iMiddle.Centre - CentreBetween(_Now, iNext, iLength, 0.5)).Magnitude();
    for (int i = 0; i < _Roller._Contacts; ++i) {
      const gp_Vec point = CubicBetween(_Now.Point[i], _Now.Speed[i], iNext.Point[i], iNext.Speed[i], iLength, 0.5);
      const gp_Pnt2d params = ParamsBetween(_Now, iNext, i, iLength, 0.5);
      gp_Pnt onFace;
      _Net.GetFace(iMiddle.On[i].Face).Surface->D0(params.X(), params.Y(), onFace);
      error = std::max({error, (iMiddle.Point[i] - point).Magnitude(), (iMiddle.Point[i] - gp_Vec(onFace.XYZ())).Magnitude()});
    }
    return error;
  }

  void EnterNext(const BallRoller::Exit& iExit) {
    const int mate = _Net.GetBorder(iExit.Border).Mate;
    _Now.On[iExit.Contact] = {_Net.GetBorder(mate).Face, _Net.ParamsOn(mate, iExit.Param)};
    const gp_Vec centre = _Now.Centre, along = _Now.Along;
    if (!_Roller.Touch(_Now, centre, along)) return;
    if (_Patches.back().Stations.size() < 2) _Patches.pop_back();  // nothing between two borders
    _Patches.emplace_back().Append(_Now, 0);
    _Step = std::min(_Step, 4 * _Size);
  }

  const BallRoller& _Roller;
  const FaceNet& _Net;
  const double _Direction;  // -1 back from the start
  const BallStation _First;
  BallStation _Now;
  double _Size, _Step, _Run = 0, _Left = 0;  // _Left: where it left its support
  double _Turned = 0;                        // since then: in a narrow hollow it would come back again and again
  bool _IsBeyond[3] = {false, false, false};
  std::optional<Opening> _Opening;
  std::vector<BallStrip::Opening> _Openings;  // passed
  bool _IsEnding = false;
  int _EndBorder = -1;
  std::vector<BallPatch> _Patches;
};

// The patches of a way back, turned round.
static std::vector<BallPatch> Turned(const std::vector<BallPatch>& iPatches) {
  std::vector<BallPatch> result;
  for (std::size_t p = iPatches.size(); p-- > 0;) {
    const BallPatch& old = iPatches[p];
    BallPatch& patch = result.emplace_back();
    for (std::size_t k = old.Stations.size(); k-- > 0;) {
      patch.Append(old.Stations[k], patch.Length.empty() ? 0 : old.Length[k + 1] - old.Length[k]);
      patch.Stations.back().Reverse();
    }
  }
  return result;
}

// False where the next patch doesn't begin there on the same faces.
static bool GoOn(BallPatch& ioPatch, const BallPatch& iNext, int iContacts) {
  const BallStation &end = ioPatch.Stations.back(), &start = iNext.Stations[0];
  bool isOne = (end.Centre - start.Centre).Magnitude() < 1e-7 * start.Radius;
  for (int i = 0; i < iContacts; ++i) isOne = isOne && end.On[i].Face == start.On[i].Face;
  for (std::size_t k = 1; k < iNext.Stations.size() && isOne; ++k)
    ioPatch.Append(iNext.Stations[k], iNext.Length[k] - iNext.Length[k - 1]);
  return isOne;
}

BallStrip BallRoller::Roll(const BallStation& iStart) const {
  if (!SizeAt) return RollFrom(iStart);
  BallStation start = iStart;
  PutSize(start, SizeAt(0));
  return iStart.IsGood() && Touch(start, iStart.Centre, iStart.Along) ? RollFrom(start) : BallStrip();
}

// Both contacts may come to smooth edges in nearly the same place. What the ball leaves between is no face, as sewing would close
// it: its neighbours go on up to its middle.
void BallRoller::DropNarrowPatches(BallStrip& ioStrip) const {
  constexpr double narrow = 5e-3;  // in radii
  double length = 0;
  for (auto patch = ioStrip.Patches.begin(); patch != ioStrip.Patches.end() && ioStrip.Patches.size() > 1;) {
    const double own = patch->Length.back();
    if (own >= narrow * _Radius) {
      length += own;
      ++patch;
      continue;
    }
    patch = ioStrip.Patches.erase(patch);
    if (patch != ioStrip.Patches.begin() && patch != ioStrip.Patches.end()) {
      Lengthen(*std::prev(patch), true, own / 2);
      Lengthen(*patch, false, own / 2);
      length += own / 2;
    } else if (length < ioStrip.StartLength) {
      ioStrip.StartLength = std::max(length, ioStrip.StartLength - own);
    }
  }
}

// On the surfaces that it has there.
void BallRoller::Lengthen(BallPatch& ioPatch, bool iIsAtEnd, double iBy) const {
  BallStation& last = iIsAtEnd ? ioPatch.Stations.back() : ioPatch.Stations.front();
  const double way = iIsAtEnd ? iBy : -iBy;
  BallStation next = last;
  for (int i = 0; i < _Contacts; ++i) next.On[i].Params.Translate(last.Way[i] * way);
  if (SizeAt || !Touch(next, last.Centre + last.Along * way, last.Along)) return;
  last = next;
  for (std::size_t k = iIsAtEnd ? ioPatch.Length.size() - 1 : 1; k < ioPatch.Length.size(); ++k) ioPatch.Length[k] += iBy;
}

BallStrip BallRoller::RollFrom(const BallStation& iStart) const {
  BallStrip strip;
  strip.Contacts = _Contacts;
  BallMarch ahead(*this, iStart, 1);
  strip.Ends[1] = ahead.Run();
  strip.EndBorder[1] = ahead.GetEndBorder();
  strip.Openings = ahead.GetOpenings();
  strip.IsClosed = strip.Ends[1] == BallEnd::Closed;
  strip.Ends[0] = BallEnd::Closed;
  if (!strip.IsClosed) {
    BallStation start = iStart;
    start.Reverse();
    BallMarch back(*this, start, -1);
    strip.Ends[0] = back.Run();
    strip.EndBorder[0] = back.GetEndBorder();
    strip.Openings.insert(strip.Openings.end(), back.GetOpenings().begin(), back.GetOpenings().end());
    strip.Patches = Turned(back.TakePatches());
    for (const BallPatch& patch : strip.Patches) strip.StartLength += patch.Length.back();
  }
  std::vector<BallPatch> rest = ahead.TakePatches();
  // The first patch ahead goes on from the last one behind, unless the start stood on a border.
  if (!rest.empty() && !strip.Patches.empty() && GoOn(strip.Patches.back(), rest[0], _Contacts)) rest.erase(rest.begin());
  strip.Patches.insert(strip.Patches.end(), rest.begin(), rest.end());
  // A ring begins where the ball enters a face, not where it set out on one.
  if (strip.IsClosed && strip.Patches.size() > 2 && !SizeAt) {
    for (std::size_t p = 1; p < strip.Patches.size(); ++p) strip.StartLength += strip.Patches[p].Length.back();
    if (GoOn(strip.Patches.back(), strip.Patches.front(), _Contacts))
      strip.Patches.erase(strip.Patches.begin());
    else
      strip.StartLength = 0;
  }
  DropNarrowPatches(strip);
  return strip;
}

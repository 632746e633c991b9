#pragma once

class ZorSoftwareConfiguration;

// How large a ball is: by its radius, or by the chord between its two contacts. What isn't given is 0.
class ZorFilletTool {
 public:
  double GetRadius() const { return _Radius; }
  double GetChord() const { return _Chord; }

 protected:
  ZorFilletTool(double iRadius, double iChord) : _Radius(iRadius), _Chord(iChord) {}

 private:
  double _Radius, _Chord;
};

class ZorConstantFilletTool : public ZorFilletTool {
 public:
  explicit ZorConstantFilletTool(double iRadius, ZorSoftwareConfiguration* = nullptr) : ZorFilletTool(iRadius, 0) {}
};

class ZorChordalFilletTool : public ZorFilletTool {
 public:
  ZorChordalFilletTool(ZorSoftwareConfiguration*, double iChord) : ZorFilletTool(0, iChord) {}
};

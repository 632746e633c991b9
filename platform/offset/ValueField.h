#pragma once

#include <gp_XYZ.hxx>
#include <vector>

// A value told at a place.
struct ToldValue {
  gp_XYZ Place;
  double Value;
};

// A value everywhere in space, as smooth as can be between the places where it is told. Values that are linear in space stay so,
// others may be exceeded between the places.
class SmoothField {
 public:
  explicit SmoothField(const std::vector<ToldValue>& iTold);
  double At(const gp_XYZ& iPlace) const;

 private:
  gp_XYZ ToOwn(const gp_XYZ& iPlace) const { return (iPlace - _Centre) / _Size; }
  gp_XYZ _Centre, _Linear;
  double _Size = 1, _Constant = 0;
  std::vector<ToldValue> _Sources;  // with their weights
};

// A way to keep a smooth field within a range: what it is told is stretched first, and what it answers runs level into the ends.
struct ValueRange {
  double Low, High;
  double Stretch(double iValue) const;
  double Limit(double iStretched) const;
};

// A mean of the values told along lines, where what is near counts most: it stays within their range, takes them on the lines,
// and is level there across each line.
class LevelField {
 public:
  // Each line as places that follow each other.
  explicit LevelField(const std::vector<std::vector<ToldValue>>& iLines);
  double At(const gp_XYZ& iPlace) const;

 private:
  struct Segment {
    gp_XYZ Start, Along;
    double Length, Value, Slope;
  };
  std::vector<Segment> _Segments;
};

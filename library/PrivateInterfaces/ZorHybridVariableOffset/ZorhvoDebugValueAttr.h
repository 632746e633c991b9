/*
 * Carries a number, its precision and an optional colour as one attribute; the platform reaches
 * its id, dump and streaming through the overridden methods.
 */
#pragma once

#include <cstdint>
#include <optional>

#include "Registration/ZorBrindleTested.h"
#include "geometry/ZorQelAttribute.h"

// An offset value for viewers to show at a vertex, saved with the model.
class ZorBrindleTested ZorhvoDebugValueAttr : public ZorQelStreamAttribute {
 public:
  struct Color {
    std::int32_t Red, Green, Blue;
  };
  ZorhvoDebugValueAttr() = default;
  ZorhvoDebugValueAttr(double iValue, short iPrecision) : _Value(iValue), _PrecisionValue(iPrecision) {}
  const ZorQelAttrId& GetQelAttrId() const override { return GetId(); }
  void Dump(ZorQelOutput& ioOutput) const override;
  ZorQelAttributeDef& GetAttributeDef() const override;
  void Stream(ZorQelStream& ioStream) override;
  void UnStream(ZorQelStream& ioStream) override;

  static const ZorQelAttrId& GetId();
  static short ZorQelAttrIdSecureInit();  // 1 when the class is registered already

  // After ModifeValue(2.5, 3), GetValue returns 2.5 with precision 1.
  void ModifeValue(double iValue, short) { _Value = iValue, _PrecisionValue = 1; }  // whatever precision is given
  double GetValue(short& oPrecision) const { return oPrecision = _PrecisionValue, _Value; }
  void PutColor(short iRed, short iGreen, short iBlue) { _Color = {iRed, iGreen, iBlue}; }
  // Null until PutColor is called. The pointer leads into the attribute, so it must not outlive
  // it.
  const Color* GetColor() const { return _Color ? &*_Color : nullptr; }

 private:
  // Marks a default-made attribute, whose value of 0 was not given by anyone.
  static constexpr short NoValue = -99;
  double _Value = 0;
  short _PrecisionValue = NoValue;
  std::optional<Color> _Color;
};

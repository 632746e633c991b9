/*
 * The setters only store values for a later RunOperator; its result is then taken away with
 * DetachResult, while the cache stays behind.
 */
#pragma once

#include "ZorTopWallThickness.h"
#include "ZorWallThicknessDomain.h"

// The engine of the operator: settings, result, and what later runs can use again.
class ZorTopWallThickness3DImpl : public ZorExtTopOperator {
 public:
  explicit ZorTopWallThickness3DImpl(ZorBody* iBody) : _Body(iBody) {}
  int RunOperator() override;

  void SetMethod(ZorTopWallThickness3D::MethodType iMethod) { _Method = iMethod; }
  ZorTopWallThickness3D::MethodType GetMethod() const { return _Method; }
  void SetTessellationSettings(double iSag, double iMaxLength) {
    _Sag = iSag;
    _MaxLength = iMaxLength;
    _HasSettings = true;
  }
  // Ownership goes to the caller, so a second call without a new result in between gives null.
  std::unique_ptr<ZorWallThicknessPolyhedralBody> DetachResult() { return std::move(_Result); }

 private:
  HRESULT Analyse(const ZorBody& iBody, ZorTopOracle& ioOracle);

  std::unique_ptr<ZorWallThicknessPolyhedralBody> _Result;
  ZorHandle<ZorBody> _Body;
  ZorTopWallThickness3D::MethodType _Method = ZorTopWallThickness3D::SphereMethod;
  // Tells lengths that were set from the initial zeros, since the setter accepts zeros too.
  bool _HasSettings = false;
  double _Sag = 0, _MaxLength = 0;
  // Its domain depends on body and lengths, not on the method.
  ZorWallThicknessDomainCache _Cache;
};

#pragma once

#include "ZorhvoHybridVariableOffsetContext.h"

class ZorhvoInputVertex : public ZorhvoAlgoElt {
 public:
  ZorhvoInputVertex(ZorhvoHybridVariableOffsetContext& ioContext, ZorBody* iVertex, double iValue)
      : ZorhvoAlgoElt(ioContext, ioContext.InputVertices), Body(iVertex), Value(iValue) {}
  void Dump(ZorQelOutput& ioOutput) const override;
  const ZorHandle<ZorBody> Body;
  const double Value;
};

class ZorhvoInputWire : public ZorhvoAlgoElt {
 public:
  enum Type { ImplicitVariable = 1, ExplicitVariable = 2, Constant = 3, MediumCurve = 4 };
  // The values tell the type; a last one needs a first one.
  ZorhvoInputWire(ZorhvoHybridVariableOffsetContext& ioContext, ZorBody* iWire, const double* iFirst, const double* iLast);
  void SetMediumCurve() { _Type = _GivenType = MediumCurve; }
  void Restart();

  ZorBody* GetBody() const { return _Body; }
  Type GetType() const { return _Type; }
  double GetFirstValue() const { return _First; }
  double GetLastValue() const { return _Last; }
  const ZorhvoSubBodyOffset* GetSkinOfMediumCurve() const { return _Skin; }
  // Whether it runs inside a variable skin, and which one. What forbids it is added to the list.
  void DetectMediumCurve(ZorListPtr<ZorQelDiagnosis>& ioDiagnoses);
  void Dump(ZorQelOutput& ioOutput) const override;

 private:
  bool IsOnBorderOf(const ZorBody* iSkin) const;
  bool IsMostlyOnBorderOf(const ZorBody* iSkin) const;
  bool TouchesFreeBorder(ZorBody* iLaid, const ZorBody* iSkin) const;
  bool RunsBetweenParts(const ZorhvoSubBodyOffset& iSkin) const;
  struct Laid {
    ZorTemporary<ZorBody> Own;  // unless it is the wire itself
    ZorBody* Body;
    int Diagnostic;
  };
  Laid LayDown(ZorBody* iSkin) const;

  ZorhvoHybridVariableOffsetContext& _Context;
  const ZorHandle<ZorBody> _Body;
  Type _Type, _GivenType;
  const double _First, _Last;
  const ZorhvoSubBodyOffset* _Skin = nullptr;
};

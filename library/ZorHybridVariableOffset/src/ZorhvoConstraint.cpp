/*
 * Holds the state of one offset constraint, a type and a value, and works out what becomes of both
 * when constraints are combined. A constraint starts as constant or variable, or as a copy of
 * another's type. Combine then folds others into it one at a time, moving the type along and
 * telling the caller when two values clash. IsConstant decides for which types the value may be
 * read, and both GetValue and Dump rely on it.
 */
#include "ZorhvoConstraint.h"

#include "ZorhvoErrors.h"
#include "ZorhvoLinkCells.h"

ZorhvoConstraintsComputerContext::ZorhvoConstraintsComputerContext(ZorBody* iBaseSurface, ZorTopOperator* iOperator)
    : ZorhvoContext(iBaseSurface, iOperator),
      LinkVertices(*this, "LkVertex"),
      LinkEdges(*this, "LkEdge"),
      SubSets(*this, "LkSubSet"),
      BorderWires(*this, "BrWire"),
      InitWireBodies(*this, "ItWireB"),
      InitShellBodies(*this, "ItShellB"),
      InitVertexBodies(*this, "ItVrtxB"),
      FinalWires(*this, "FnlWire") {}
ZorhvoConstraintsComputerContext::~ZorhvoConstraintsComputerContext() = default;

ZorhvoConstraint::ZorhvoConstraint(ZorhvoConstraintsComputerContext& ioContext, ZorhvoChainMaster& ioFamily, const double* iValue)
    : ZorhvoAlgoElt(ioContext, ioFamily),
      _Context(ioContext),
      _Type(iValue ? Constant : Variable),
      _Value(iValue ? *iValue : 0) {}

ZorhvoConstraint::ZorhvoConstraint(ZorhvoConstraintsComputerContext& ioContext, ZorhvoChainMaster& ioFamily,
                                   const ZorhvoConstraint& iSource)
    : ZorhvoAlgoElt(ioContext, ioFamily),
      _Context(ioContext),
      _Type(iSource._Type),
      _Value(iSource._Type == Constant ? iSource._Value : 0) {}

bool ZorhvoConstraint::IsConstant() const {
  // Clashing constants have no single value, so the MultiConstantMultiValue types are left out and
  // GetValue raises for them.
  return _Type == Constant || _Type == ConstantVariable || _Type == MultiConstantSameValue || _Type == ImplicitConstant;
}

double ZorhvoConstraint::GetValue() const {
  if (!IsConstant()) ZorhvoRaiseInternalData();
  return _Value;
}

bool ZorhvoConstraint::Combine(const ZorhvoConstraint& iOther) {
  // This has to be taken before _Value is overwritten below, since afterwards a constant iOther
  // would always look equal. Constant 2 combined with constant 5, under a tolerance below 3, ends
  // with value 5, type MultiConstantMultiValue and a true result.
  const bool isClose = std::abs(_Value - iOther._Value) < _Context.ValueTolerance;
  const Type other = iOther._Type;
  if (iOther.IsConstant()) _Value = iOther._Value;
  if (_Type == Variable || (_Type != Constant && other == Variable)) {
    switch (_Type == Variable ? other : _Type) {
      case Variable:
        _Type = MultiVariable;
        break;
      case Constant:
      case MultiConstantSameValue:
        _Type = ConstantVariable;
        break;
      case MultiConstantMultiValue:
        _Type = MultiConstantMultiValueAndVariable;
        break;
      default:
        break;
    }
    return false;
  }
  // From here on one side must be a plain Constant; two constraints that are both already combined
  // cannot be merged.
  if (_Type != Constant && other != Constant) ZorhvoRaiseInternalData();
  switch (_Type == Constant ? other : _Type) {
    case Variable:
    case MultiVariable:
      _Type = ConstantVariable;
      return false;
    case Constant:
    case MultiConstantSameValue:
      _Type = isClose ? MultiConstantSameValue : MultiConstantMultiValue;
      return !isClose;
    case ConstantVariable:
      if (!isClose) _Type = MultiConstantMultiValue;
      return !isClose;
    default:
      return false;
  }
}

void ZorhvoConstraint::Report(ZorhvoAnomaly::Kind iKind, const ZorListPtrZorCell& iCells) {
  // Only the first report on a constraint creates an anomaly. Later ones are dropped, even when
  // their kind differs.
  if (!_IsReported) new ZorhvoAnomaly(_Context, iKind, iCells);
  _IsReported = true;
}

void ZorhvoConstraint::Dump(ZorQelOutput& ioOutput) const {
  // Indexed by _Type, so the order must follow the enum values.
  static constexpr const char* names[] = {"UnknownConstraint",
                                          "VariableConstraint",
                                          "ConstantConstraint",
                                          "ConstantVariableConstraint",
                                          "MultiConstantMultiValueConstraint",
                                          "MultiConstantMultiValueAndVariableConstraint",
                                          "MultiConstantSameValueConstraint",
                                          "MultiVariableConstraint",
                                          "OverConstraint",
                                          "ImpliciteConstantConstraint"};
  ZorhvoAlgoElt::Dump(ioOutput);
  ioOutput << "  _ConstraintType = " << names[_Type];
  if (IsConstant()) ioOutput << "   _ConstraintValue = " << _Value;
  ioOutput << "\n";
}

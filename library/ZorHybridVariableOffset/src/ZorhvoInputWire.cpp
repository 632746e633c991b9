/*
 * Classifies the given wires by the values that come with them and finds out which of them run
 * through the inside of a variable skin as medium curves. Such a wire is laid down on the skins
 * and has to lie wholly on one, away from its free borders and continuous in tangency. A refusal
 * becomes a diagnosis for the caller instead of an exception. Detection changes the type and the
 * skin of a wire, and Restart puts both back.
 */
#include "ZorhvoInputWire.h"

#include "ZorhvoErrors.h"
#include "ZorhvoSubBodyOffset.h"
#include "ZorhvoUtil.h"
#include "curves/ZorWireAnalysis.h"
#include "project/ZorLayDownOperator.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorEdgeQueries.h"
#include "topology/ZorTopTools.h"

// Shared by the sharpness test between parts and the tangency test of the wire, so both use the
// same limit.
static constexpr double SmoothWireAngle = 0.0087266463;

void ZorhvoInputVertex::Dump(ZorQelOutput& ioOutput) const {
  ZorhvoAlgoElt::Dump(ioOutput);
  ZorhvoUtil::DumpTag(ioOutput, "_VertexBody", Body);
  ioOutput << "_Value      = " << Value << "\n";
}

static ZorhvoInputWire::Type FindType(const double* iFirst, const double* iLast) {
  // A last value alone is refused first. After that, two values mean explicit variable, a first
  // value alone means constant, and none means implicit variable.
  if (iLast && !iFirst) ZorhvoRaiseInvalidInput("a wire has a last value and no first one");
  return iLast ? ZorhvoInputWire::ExplicitVariable : iFirst ? ZorhvoInputWire::Constant : ZorhvoInputWire::ImplicitVariable;
}

// _GivenType copies _Type and so must be declared after it. A missing value is stored as 0, which
// means that only the type tells a real zero from an absent one.
ZorhvoInputWire::ZorhvoInputWire(ZorhvoHybridVariableOffsetContext& ioContext, ZorBody* iWire, const double* iFirst,
                                 const double* iLast)
    : ZorhvoAlgoElt(ioContext, ioContext.InputWires),
      _Context(ioContext),
      _Body(iWire),
      _Type(FindType(iFirst, iLast)),
      _GivenType(_Type),
      _First(iFirst ? *iFirst : 0),
      _Last(iLast ? *iLast : 0) {}

void ZorhvoInputWire::Restart() {
  _Type = _GivenType;
  _Skin = nullptr;
}

void ZorhvoInputWire::Dump(ZorQelOutput& ioOutput) const {
  // Indexed by the type, so the order must follow the enum.
  static constexpr const char* names[] = {"UnknownInputWireConstraint", "ImplicitVariableInputWireConstraint",
                                          "ExplicitVariableInputWireConstraint", "ConstantInputWireConstraint",
                                          "MediumCurveInputWireConstraint"};
  ZorhvoAlgoElt::Dump(ioOutput);
  ZorhvoUtil::DumpTag(ioOutput, " _WireBody", _Body);
  ioOutput << " _InputWireType = " << names[_Type] << "\n _OriginalInputWireType = " << names[_GivenType]
           << "\n _FirstValue = " << _First << "\n _LastValue  = " << _Last << "\n";
}

// The first field owns the laid body only if it is a new one; if the wire itself came back, it
// stays empty. The plain pointer is therefore valid only as long as the returned object lives.
ZorhvoInputWire::Laid ZorhvoInputWire::LayDown(ZorBody* iSkin) const {
  ZorTopData data = _Context.MakeData();
  ZorLayDownOperator laying(_Context.GetFactory(), &data, _Body, iSkin);
  laying.SetTolerance(_Context.LayDownTolerance);
  laying.SetFreezeMode(0);
  laying.Run();
  ZorBody* const laid = laying.GetResult();
  return {ZorTemporary<ZorBody>(laid == _Body ? nullptr : laid), laid, laying.GetDiagnostic()};
}

static bool IsOnFreeEdge(ZorCell* iEdge, const ZorBody* iSkin) {
  // The first supporting edge decides: it is free when no second face of the skin is bounded by
  // it.
  for (const ZorCell* cell : ZorhvoUtil::GetSupports(iEdge, iSkin))
    if (cell->GetDimension() == 1) return !ZorhvoUtil::GetBoundedFace(static_cast<const ZorEdge*>(cell), iSkin, 1);
  return false;
}

// As one of its free edges, or on the same curve as one from their common vertex on.
bool ZorhvoInputWire::IsOnBorderOf(const ZorBody* iSkin) const {
  const ZorListPtr<ZorEdge> edges = _Body->GetCells<ZorEdge>();
  for (const ZorEdge* edge : edges)
    if (iSkin->Contains(edge) && !ZorhvoUtil::GetBoundedFace(edge, iSkin, 1)) return true;
  // The second way applies to a wire of one edge that is not itself part of the skin.
  if (edges.Size() != 1 || iSkin->Contains(edges[1])) return false;
  const ZorEdge* const own = edges[1];
  ZorVertex *inner = own->GetStartVertex(), *outer = own->GetEndVertex();
  // Exactly one end must belong to the skin. After the swap, inner is that end, and outer is the
  // one to be found on the skin by its supports.
  if (iSkin->Contains(inner) == iSkin->Contains(outer)) return false;
  if (iSkin->Contains(outer)) std::swap(inner, outer);
  const std::vector<ZorCell*> images = ZorhvoUtil::GetSupports(outer, iSkin);
  // A border edge from the shared vertex matches when it runs on the same curve and its far end
  // supports the outer end of the wire. Being on the same curve alone would not show that it
  // reaches that far.
  return std::ranges::any_of(GetBorderEdgesOnVertex(inner, iSkin), [&](const ZorEdge* iBorder) {
    return iBorder->GetEdgeCurve() == own->GetEdgeCurve() &&
           std::ranges::find(images, GetOtherVertex(iBorder, inner)) != images.end();
  });
}

// With at least half of its length.
bool ZorhvoInputWire::IsMostlyOnBorderOf(const ZorBody* iSkin) const {
  const Laid laid = LayDown(const_cast<ZorBody*>(iSkin));
  double total = 0, onBorder = 0;
  if (laid.Body)
    for (ZorEdge* edge : laid.Body->GetCells<ZorEdge>()) {
      total += edge->GetLength();
      if (IsOnFreeEdge(edge, iSkin)) onBorder += edge->GetLength();
    }
  // Of a laid length of 10, 5 on free edges is enough and 4 is not. The first condition keeps a
  // wire with nothing laid down from passing as 0 against 0.
  return onBorder > 0 && 2 * onBorder >= total;
}

bool ZorhvoInputWire::TouchesFreeBorder(ZorBody* iLaid, const ZorBody* iSkin) const {
  return std::ranges::any_of(iLaid->GetCells(1), [&](ZorCell* iEdge) { return IsOnFreeEdge(iEdge, iSkin); });
}

// Between two parts of one given skin.
bool ZorhvoInputWire::RunsBetweenParts(const ZorhvoSubBodyOffset& iSkin) const {
  if (!iSkin.GetFather()) return false;
  // An edge between two parts is free on either part alone. Only on the whole skin does it have
  // two faces whose angle can be measured.
  ZorBody* const whole = iSkin.GetFather()->GetBody();
  const Laid laid = LayDown(whole);
  if (!laid.Body) return false;
  for (ZorCell* edge : laid.Body->GetCells(1))
    for (const ZorCell* cell : ZorhvoUtil::GetSupports(edge, whole)) {
      if (cell->GetDimension() != 1) continue;
      const auto* const border = static_cast<const ZorEdge*>(cell);
      ZorTopSharpness sharpness;
      if (const ZorFace* const second = ZorhvoUtil::GetBoundedFace(border, whole, 1))
        border->GetSharpness(nullptr, ZorhvoUtil::GetBoundedFace(border, whole), second, sharpness, nullptr, nullptr,
                             SmoothWireAngle);
      if (sharpness.Kind == 1) return true;
    }
  return false;
}

// Modes 1 and 2 choose among constant wires: one on the border of a variable skin stays constant,
// and the rest become medium curves. Mode 1 judges by shared edges and curves, mode 2 by laid
// length. Mode 3 checks only wires that are already medium curves, and other modes do nothing.
void ZorhvoInputWire::DetectMediumCurve(ZorListPtr<ZorQelDiagnosis>& ioDiagnoses) {
  std::vector<ZorhvoSubBodyOffset*> skins = _Context.SubBodies.NewestFirst();
  // Only variable skins that have not been divided further can hold a medium curve.
  std::erase_if(skins, [](const ZorhvoSubBodyOffset* iSkin) { return !iSkin->IsVariable() || !iSkin->IsLeaf(); });
  const short mode = _Context.MediumCurveMode;
  if (mode == 1 || mode == 2) {
    if (_Type != Constant || std::ranges::any_of(skins, [&](const ZorhvoSubBodyOffset* iSkin) {
          return mode == 1 ? IsOnBorderOf(iSkin->GetBody()) : IsMostlyOnBorderOf(iSkin->GetBody());
        }))
      return;
    _Type = MediumCurve;
  } else if (mode != 3 || _Type != MediumCurve) {
    return;
  }
  // Ends the detection with a diagnosis. The wire keeps its type but gets no skin.
  const auto refuse = [&](const char* iLine, const ZorNamedError& iError) {
    ZorhvoTell(iLine);
    ioDiagnoses.Append(ZorhvoUtil::Diagnose(iError, ZorhvoUtil::ShareBody(_Context, _Body)));
  };
  constexpr const char* tooClose = "The medium curve is too close to a boundary of a variable area";
  if (_Body->GetNumberOfDomains() > 1)
    return refuse("Wire with more one domain", ZorErrors::TopOpInVarOffMultiDomainsWire_ERR_7649);

  // It lies wholly on one skin, or in part on several.
  ZorhvoSubBodyOffset* found = nullptr;
  Laid laid{};
  for (ZorhvoSubBodyOffset* skin : skins) {
    // The box test avoids laying the wire on skins that are out of reach.
    if (!skin->GetBody()->GetBoundingBox().IsIntersecting(_Body->GetBoundingBox(), _Context.LayDownTolerance)) continue;
    Laid here = LayDown(skin->GetBody());
    if (here.Diagnostic == ZorLayDownNothing) continue;
    const bool isWhole = here.Diagnostic != ZorLayDownPart;
    // Lying in part on two skins is refused. If the wire lies in part on the first and wholly on
    // the second, the second replaces the first and the search ends.
    if (found && !isWhole) {
      if (laid.Diagnostic != ZorLayDownPart) continue;
      return refuse("Wire on two varaible shells", ZorErrors::TopOpInVarOffWireOnTwoShells_ERR_7650);
    }
    found = skin;
    // The result is kept beyond the loop together with its owner, because the border test below
    // still reads the laid body.
    laid = std::move(here);
    if (isWhole) break;
  }
  if (!found) return refuse("The medium curve is on no variable area.", ZorErrors::TopOpInVarOffWireOnNoShell_ERR_7653);
  if (TouchesFreeBorder(laid.Body, found->GetBody())) {
    // A wire along a sharp edge between parts of one skin is a border after all. It goes back to
    // constant without a diagnosis.
    if (_Context.Options.SharpMediumCurveDetection && RunsBetweenParts(*found)) {
      _Type = Constant;
      return;
    }
    return refuse(tooClose, ZorErrors::TopOpInVarOffWireTooCloseToBoundary_ERR_7651);
  }
  // Comes after the border test, so a partly laid wire that runs along a sharp edge between parts
  // can still become constant.
  if (laid.Diagnostic == ZorLayDownPart) return refuse(tooClose, ZorErrors::TopOpInVarOffPartiallyLies_ERR_7656);
  if (!ZorWireAnalysis(_Body->GetDomain(1)).IsG1(SmoothWireAngle))
    return refuse("The medium curve is not continuous in tangence", ZorErrors::TopOpInVarOffWireNotG1_ERR_7652);
  // Set only when all tests have passed, so a skin here means an accepted medium curve.
  _Skin = found;
}

/*
 * Keeps the input of a spline through given vertices and checks the finished curve against it.
 * Tangents, curvatures and constraint codes lie in arrays parallel to the points, and an empty
 * array stands for one that wasn't given. The setters check new codes against those stored before,
 * so tangent constraints have to be there before the curvature constraints that build on them.
 * Setting tangents, curvatures or the mode drops the computed vectors, which HasConsistentResult
 * would otherwise compare with input they don't belong to.
 */
#include "ZorTopSplineOperatorVq3.h"

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "TopologyTools/ZorTopBasicTools.h"
#include "search/ZorBodySearch.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"

namespace {

template <class T>
std::vector<T> CopyOf(const T* iArray, std::size_t iCount) {
  // A null array gives an empty vector whatever the count, which is how absent input is told from
  // given input later on.
  return iArray ? std::vector<T>(iArray, iArray + iCount) : std::vector<T>();
}
template <class T>
T* PointerTo(std::vector<T>& ioArray) {
  // data() of an empty vector needn't be null, so null is given explicitly. The pointer leads into
  // the operator's own storage and lasts only until that vector is next changed.
  return ioArray.empty() ? nullptr : ioArray.data();
}

}  // namespace

// An array that isn't null must hold at least as many entries as iPoints. The codes are stored as
// they come; comparing them with earlier ones is left to SetImpositions.
ZorTopSplineOperatorVq3::ZorTopSplineOperatorVq3(ZorGeoFactory* iFactory, ZorTopData* iTopData, std::span<ZorBody* const> iPoints,
                                                 const ZorMathVector* iTangents, const ZorMathVector* iCurvatures,
                                                 const int* iImpositions)
    : ZorTopSplineOperator(iFactory, iTopData),
      _Points(iPoints.begin(), iPoints.end()),
      _Tangents(CopyOf(iTangents, iPoints.size())),
      _Curvatures(CopyOf(iCurvatures, iPoints.size())),
      _Impositions(CopyOf(iImpositions, iPoints.size())) {}

void ZorTopSplineOperatorVq3::ForgetComputed() {
  _ComputedTangents.clear();
  _ComputedCurvatures.clear();
}

// Codes before a refused one are stored.
void ZorTopSplineOperatorVq3::SetImpositions(const int* iImpositions, bool (*iIsAllowed)(int iCode, int iStored)) {
  // Fills up with None after the codes were cleared. Codes already there stay, as the check below
  // needs the earlier code of the same point.
  _Impositions.resize(_Points.size(), None);
  for (std::size_t point = 0; point < _Points.size(); point++) {
    const int code = iImpositions[point];
    if (code != None && code != TangentDirection && code != TangentVector && code != CurvatureDirection &&
        code != CurvatureVector)
      ZorRaise(ZorErrors::TopOpInImposition.In("ZorBrindle"));
    if (!iIsAllowed(code, _Impositions[point]))
      ZorRaise(ZorErrors::TopOpInTangency.In("ZorBrindle"), std::to_string(point).c_str());
    _Impositions[point] = code;
  }
}

// Null codes drop the tangents but leave the stored codes. The old tangents go before the check,
// so a refused code leaves none behind.
int ZorTopSplineOperatorVq3::SetTangents(const ZorMathVector* iTangents, const int* iImpositions) {
  ForgetComputed();
  _Tangents.clear();
  if (!iImpositions) return 0;
  // A curvature code can only replace another curvature code here: CurvatureDirection passes where
  // CurvatureVector is stored and is refused where TangentVector is.
  SetImpositions(iImpositions, [](int code, int stored) { return code <= TangentVector || stored > TangentVector; });
  _Tangents = CopyOf(iTangents, _Points.size());
  return 0;
}

int ZorTopSplineOperatorVq3::SetCurvatures(const ZorMathVector* iCurvatures, const int* iImpositions) {
  ForgetComputed();
  _Curvatures.clear();
  if (!iImpositions) {
    // Unlike in SetTangents the codes go too, those for tangents included, while the tangent
    // vectors stay.
    _Impositions.clear();
    return 0;
  }
  // A curvature needs a full tangent below it: CurvatureDirection passes over a stored
  // TangentVector but not over TangentDirection. A tangent code passes only where some constraint
  // is stored already, and None passes everywhere.
  SetImpositions(iImpositions, [](int code, int stored) {
    return code > TangentVector ? stored >= TangentVector : code == None || stored != None;
  });
  _Curvatures = CopyOf(iCurvatures, _Points.size());
  return 0;
}

int ZorTopSplineOperatorVq3::SetSplineMode(int iMode) {
  _Mode = iMode;
  ForgetComputed();
  return 0;
}
int ZorTopSplineOperatorVq3::GetSplineMode(int& oMode) {
  oMode = _Mode;
  return 0;
}
// Returns 1 when there are no tangents, else 0. The codes are handed out in both cases, so they
// can be there without tangents.
int ZorTopSplineOperatorVq3::GetTangents(ZorMathVector*& oTangents, int*& oImpositions) {
  oTangents = PointerTo(_Tangents);
  oImpositions = PointerTo(_Impositions);
  return _Tangents.empty();
}
int ZorTopSplineOperatorVq3::GetComputedTangents(ZorMathVector*& oTangents) {
  oTangents = PointerTo(_ComputedTangents);
  return _ComputedTangents.empty();
}

void ZorTopSplineOperatorVq3::SetClosingPointIndex(int iIndex) {
  const int count = GetNbPoints() + (NeedsClosingPoint() ? 1 : 0);
  // Takes an index from 1 and keeps it from 0, with -1 for no such point. The first and the last
  // don't count: with a count of 5, 2 to 4 become 1 to 3, while 1 and 5 give -1.
  _ClosingPoint = iIndex > 1 && iIndex < count ? iIndex - 1 : -1;
}

const ZorString& ZorTopSplineOperatorVq3::GetOperatorId() const { return ZorOperatorIds::TopSplineOperator; }

ZorExtQelReplay* ZorTopSplineOperatorVq3::IsRecordable(short& oFirst, short& oSecond) {
  return ZorCreateStreamFactory(oFirst, oSecond);
}

void ZorTopSplineOperatorVq3::RequireDefinitionOfInputAndOutputObjects() {
  for (ZorBody* point : _Points) AddInputBody(point, ZorPlainInput);
  RequireDefinitionOfIOObjectsTopCurve();
}

void ZorTopSplineOperatorVq3::WriteInput(ZorQelStream& ioStream) {
  WriteInputTopCurve(ioStream);
  // The mode has to fit a short, so -5 is written as -1 and 40000 as 32767. The three flags tell
  // which of the arrays have entries.
  ZorWriteRecord(ioStream, Record{GetNbPoints(), static_cast<short>(std::clamp(_Mode, -1, 32767)), _IsStable, !_Tangents.empty(),
                                  !_Curvatures.empty(), !_Impositions.empty(), _Tangents, _Curvatures, _Impositions});
}

void ZorTopSplineOperatorVq3::Dump(ZorQelOutput& ioOutput) {
  const auto dumpVector = [&](const char* name, bool isDirection, const ZorMathVector& vector) {
    ioOutput << ", " << name << " " << (isDirection ? "direction " : "") << ": (" << vector.X << ", " << vector.Y << ", "
             << vector.Z << ")";
  };
  DumpTopCurve(ioOutput);
  ioOutput << "Topological operator that creates a " << (_Mode != 0 ? "Wilson fohler" : "standard") << " spline.\n"
           << "List of interpolated vertex :\n";
  for (std::size_t point = 0; point < _Points.size(); point++) {
    const int code = GetImposition(point);
    ioOutput << "- Vertex " << _Points[point]->GetPersistentTag();
    // The codes rise from tangent to curvature, so a curvature is printed only after a tangent. A
    // point with a code but without stored tangents is shown as unconstrained.
    if (code >= TangentDirection && !_Tangents.empty()) {
      dumpVector("Tangent", code == TangentDirection, _Tangents[point]);
      if (code > TangentVector && !_Curvatures.empty()) dumpVector("Curvature", code == CurvatureDirection, _Curvatures[point]);
    } else {
      ioOutput << ", No Constraint";
    }
    ioOutput << "\n";
  }
}

// An error with the number of the point, from 0.
static ZorError* MakePointError(unsigned iId, const char* iMsgKey, std::size_t iPoint) {
  auto* const error = new ZorGeoObIntError(iId, iMsgKey, "ZorGeometricObjects");
  const std::string number = std::to_string(iPoint);
  // Points into number, which therefore has to live until SetParameters is done.
  const char* const text = number.c_str();
  error->SetParameters(1, &text);
  return error;
}

// What a point lacks to be compared is passed over.
bool ZorTopSplineOperatorVq3::HasConsistentResult(int& oCount, ZorError**& oErrors) {
  oCount = 0;
  oErrors = nullptr;
  // The only way to get false with a count of 0. Without a result there is nothing to contradict
  // the input, and the answer is true.
  if (!GetFactory()) return false;
  if (!_Result) return true;
  const double resolution = GetFactory()->GetResolution(), angularResolution = GetFactory()->GetResolution(1);
  double extra = 0;
  // From this level on the edge curves may be off by their own tolerance, so the largest one
  // widens the limit for the points.
  if (GetLevel() >= ZorQelVersionLevel_Projection_ZTreatment)
    for (const ZorEdge* edge : _Result->GetCells<ZorEdge>()) extra = std::max(extra, edge->GetEdgeCurve()->GetTolerance());

  std::vector<ZorError*> errors;
  for (std::size_t point = 0; point < _Points.size(); point++) {
    ZorVertex* vertex = nullptr;
    ZorTopBasicTools::GetVertexOfBody(_Points[point], vertex);
    const ZorMathPoint place = vertex ? vertex->GetMathPoint() : ZorMathPoint();
    // With a resolution of 0.001 and an extra of 0.01, the search reaches 0.012 and a distance up
    // to 0.011 is accepted. A body without a vertex is reported as well, with a default place.
    if (!vertex || ZorFindNearestOnBody(_Result, place, 2 * resolution + extra).Distance > resolution + extra)
      errors.push_back(MakeOffSupportError(GetLevel(), _Points[point], place));
  }
  if (!_Impositions.empty() && !_Tangents.empty() && !_ComputedTangents.empty())
    for (std::size_t point = 0; point < _Points.size(); point++) {
      const ZorMathVector &wanted = _Tangents[point], &found = _ComputedTangents[point];
      if (_Impositions[point] >= TangentDirection && !wanted.IsParallel(found) && wanted.GetAngleTo(found) > angularResolution)
        errors.push_back(MakePointError(17, "GBIntENullTangentCurve", point));
      // A direction constraint leaves the length free: a wanted length of 2 against a found 5
      // passes for TangentDirection and fails for TangentVector.
      if (_Impositions[point] >= TangentVector && std::abs(wanted.Norm() - found.Norm()) > resolution)
        errors.push_back(MakePointError(16, "GBIntECurveNotC2", point));
    }
  if (!_Impositions.empty() && !_Curvatures.empty() && !_ComputedCurvatures.empty())
    for (std::size_t point = 0; point < _Points.size(); point++) {
      const ZorMathVector &wanted = _Curvatures[point], &found = _ComputedCurvatures[point];
      if (_Impositions[point] > TangentVector && !wanted.IsParallel(found))
        errors.push_back(MakePointError(19, "GeoObIntCurvatureTooLarge", point));
      if (_Impositions[point] > CurvatureDirection && std::abs(wanted.Norm() - found.Norm()) > resolution)
        errors.push_back(MakePointError(15, "GeoObIntArcOfCurveToSmall", point));
    }
  if (errors.empty()) return true;
  oCount = static_cast<int>(errors.size());
  // Both the array and the errors in it pass to the caller, as nothing here keeps them.
  oErrors = new ZorError*[errors.size()];
  std::ranges::copy(errors, oErrors);
  return false;
}

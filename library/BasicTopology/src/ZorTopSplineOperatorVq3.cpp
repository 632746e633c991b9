#include "ZorTopSplineOperatorVq3.h"

#include <numeric>

#include "ZorIBasicBodyFactory.h"
#include "ZorOperatorIds.h"
#include "ZorReplayTools.h"
#include "ZorTopBasicTools.h"
#include "math/ZorMathCurvature.h"
#include "operators/ZorQuinticInterpolation.h"
#include "operators/ZorTopWire.h"

namespace {

constexpr const char* catalog = "ZorTopologicalOperators";
constexpr int declaredInput = 32;
constexpr short recordVersion = 1;
constexpr int periodicClosure = 2;
constexpr const char* feature = "Spline Connection curves";

template <class T>
std::vector<T> CopyOf(const T* iArray, std::size_t iCount) {
  return iArray ? std::vector<T>(iArray, iArray + iCount) : std::vector<T>();
}
template <class T>
T* PointerTo(std::vector<T>& ioArray) {
  return ioArray.empty() ? nullptr : ioArray.data();
}

void AddVector(ZorMathSetOfPointsND& ioSet, const ZorMathVector& iVector) { ioSet.AddPoint(ZorMathPoint() + iVector); }
ZorMathVector GetVector(const ZorMathSetOfPointsND& iSet, std::size_t iIndex) {
  const double* const coordinates = iSet.GetPoint(static_cast<int>(iIndex));
  return {coordinates[0], coordinates[1], coordinates[2]};
}

}  // namespace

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
  _Impositions.resize(_Points.size(), None);
  for (std::size_t point = 0; point < _Points.size(); point++) {
    const int code = iImpositions[point];
    if (code != None && code != TangentDirection && code != TangentVector && code != CurvatureDirection &&
        code != CurvatureVector)
      ZorRaise(__FILE__, __LINE__, 18, "TopOpInImposition", "ZorBrindle");
    if (!iIsAllowed(code, _Impositions[point]))
      ZorRaise(__FILE__, __LINE__, 19, "TopOpInTangency", "ZorBrindle", std::to_string(point).c_str());
    _Impositions[point] = code;
  }
}

int ZorTopSplineOperatorVq3::SetTangents(const ZorMathVector* iTangents, const int* iImpositions) {
  ForgetComputed();
  _Tangents.clear();
  if (!iImpositions) return 0;
  SetImpositions(iImpositions, [](int code, int stored) { return code <= TangentVector || stored > TangentVector; });
  _Tangents = CopyOf(iTangents, _Points.size());
  return 0;
}

int ZorTopSplineOperatorVq3::SetCurvatures(const ZorMathVector* iCurvatures, const int* iImpositions) {
  ForgetComputed();
  _Curvatures.clear();
  if (!iImpositions) {
    _Impositions.clear();
    return 0;
  }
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
  _ClosingPoint = iIndex > 1 && iIndex < count ? iIndex - 1 : -1;
}

const ZorString& ZorTopSplineOperatorVq3::GetOperatorId() const { return ZorOperatorIds::TopSplineOperator; }

ZorExtQelReplay* ZorTopSplineOperatorVq3::IsRecordable(short& oFirst, short& oSecond) {
  return ZorCreateStreamFactory(oFirst, oSecond);
}

void ZorTopSplineOperatorVq3::RequireDefinitionOfInputAndOutputObjects() {
  for (ZorBody* point : _Points) AddInputBody(point, declaredInput);
  RequireDefinitionOfIOObjectsTopCurve();
}

void ZorTopSplineOperatorVq3::WriteInput(ZorQelStream& ioStream) {
  WriteInputTopCurve(ioStream);
  ioStream.OpenWriteStreamHeader(1);
  ioStream.WriteShort("iVersion", recordVersion);
  ioStream.WriteLong("NbPts", GetNbPoints());
  ioStream.WriteShort("SplMode", static_cast<short>(std::clamp(_Mode, -1, 32767)));
  ioStream.WriteLong("Stable", _IsStable);
  ioStream.WriteShort("TangentsNotNull", !_Tangents.empty());
  ioStream.WriteShort("CourburesNotNull", !_Curvatures.empty());
  ioStream.WriteShort("ImpositionNotNull", !_Impositions.empty());
  for (const ZorMathVector& tangent : _Tangents) ioStream.WriteVector("Tangent", tangent);
  for (const ZorMathVector& curvature : _Curvatures) ioStream.WriteVector("Courbure", curvature);
  for (const int imposition : _Impositions) ioStream.WriteLong("Imposition", imposition);
  ioStream.CloseWriteStreamHeader();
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
    if (code >= TangentDirection && !_Tangents.empty()) {
      dumpVector("Tangent", code == TangentDirection, _Tangents[point]);
      if (code > TangentVector && !_Curvatures.empty()) dumpVector("Curvature", code == CurvatureDirection, _Curvatures[point]);
    } else {
      ioOutput << ", No Constraint";
    }
    ioOutput << "\n";
  }
}

ZorMathPoint ZorTopSplineOperatorVq3::GetPoint(std::size_t iPoint) const {
  ZorVertex* vertex = nullptr;
  ZorTopBasicTools::GetVertexOfBody(_Points[iPoint], vertex);
  if (!vertex) ZorRaise(__FILE__, __LINE__, 6751, "TopOpInSplineInvalidConfusedBodies_ERR_6751", catalog);
  return vertex->GetMathPoint();
}

// A closed spline goes back to its first point, unless the last one lies there already.
bool ZorTopSplineOperatorVq3::NeedsClosingPoint() {
  int closure = 0;
  GetClosure(closure);
  return closure != 0 && _Points.front() != _Points.back() &&
         GetPoint(0).DistanceTo(GetPoint(_Points.size() - 1)) > GetFactory()->GetResolution();
}

// The points that the curve meets. A smoothly closed one can begin anywhere, and has its vertex there.
std::vector<std::size_t> ZorTopSplineOperatorVq3::OrderPoints() {
  int closure = 0;
  GetClosure(closure);
  std::vector<std::size_t> order(_Points.size());
  std::iota(order.begin(), order.end(), 0u);
  if (NeedsClosingPoint()) order.push_back(0);
  if (closure == periodicClosure && _ClosingPoint > 0) {
    order.pop_back();
    std::ranges::rotate(order, order.begin() + _ClosingPoint % static_cast<int>(order.size()));
    order.push_back(order.front());
  }
  return order;
}

ZorTemporary<ZorBody> ZorTopSplineOperatorVq3::BuildStandard() {
  ZorGeoFactory* const factory = GetFactory();
  const int level = GetQelLevel(GetTopData()->GetSoftwareConfiguration(), feature);
  const std::vector<std::size_t> order = OrderPoints();
  for (std::size_t i = 1; i < order.size() && level >= ZorQelVersionLevel_Spline_NearPoints; i++)
    if (GetPoint(order[i]).DistanceTo(GetPoint(order[i - 1])) <= factory->GetResolution())
      ZorRaise(__FILE__, __LINE__, 6752, "TopOpInSplineInvalidConfusedBodies_ERR_6752", catalog, std::to_string(i).c_str());

  ZorMathSetOfPointsND points(3), tangents(3), seconds(3);
  std::vector<int> kinds, keepsTangentNorm, keepsCurvatureNorm;
  for (const std::size_t point : order) {
    const int code = _Tangents.empty() ? None : GetImposition(point);
    const ZorMathVector tangent = code == None ? ZorMathVector() : _Tangents[point];
    const bool hasCurvature = code > TangentVector && !_Curvatures.empty();
    points.AddPoint(GetPoint(point));
    AddVector(tangents, tangent);
    AddVector(seconds, hasCurvature ? ComputeSecondDerivativeFromCurvature(_Curvatures[point], tangent) : ZorMathVector());
    kinds.push_back(hasCurvature   ? ZorQuinticInterpolation::TangentAndCurvature
                    : code == None ? ZorQuinticInterpolation::Free
                                   : ZorQuinticInterpolation::Tangent);
    keepsTangentNorm.push_back(code >= TangentVector);
    keepsCurvatureNorm.push_back(code == CurvatureVector);
  }
  const std::unique_ptr<ZorQuinticInterpolation> interpolation(
      (_IsStable ? OldDeprecatedZorCreateCrvQuinticInterpolation : OldDeprecatedCreateCrvQuinticInterpolation)(
          factory, &points, nullptr, &tangents, &seconds, kinds.data(), 1));
  interpolation->SetTangentNorms(keepsTangentNorm.data());
  interpolation->SetCurvatureNorms(keepsCurvatureNorm.data());
  int closure = 0;
  GetClosure(closure);
  if (closure == periodicClosure && !interpolation->SetPeriodic()) ZorRaise(__FILE__, __LINE__, 0, "TopOpInNull", catalog);
  interpolation->Run();

  _ComputedTangents.resize(_Points.size());
  _ComputedCurvatures.resize(_Points.size());
  for (std::size_t i = order.size(); i-- > 0;) {
    const ZorMathVector tangent = GetVector(interpolation->GetTangents(), i);
    _ComputedTangents[order[i]] = tangent;
    _ComputedCurvatures[order[i]] = ComputeCurvatureFromSecondDerivative(GetVector(interpolation->GetSecondDerivatives(), i),
                                                                         tangent, ZorGetTolerance(factory));
  }

  ZorTemporary<ZorCurve> curve(interpolation->CreateCurve(factory));
  std::vector<ZorCurve*> curves{curve.get()};
  std::vector<ZorCrvLimits> limits{curve->GetLimits()};
  // A curve with a corner where it closes has a vertex there too.
  if (closure != 0 && closure != periodicClosure && _ClosingPoint > 0 && _ClosingPoint + 1 < static_cast<int>(order.size())) {
    const ZorCrvParam vertex = curve->CreateParam(interpolation->GetParameters()[static_cast<std::size_t>(_ClosingPoint)]);
    limits = {ZorCrvLimits(vertex, limits[0].GetHigh()), ZorCrvLimits(limits[0].GetLow(), vertex)};
    curves.push_back(curve.get());
  }
  ZorTopData silent = GetTopData()->GetSilentCopy();
  const std::unique_ptr<ZorTopWire> wire(
      ZorCreateTopWire(factory, &silent, static_cast<int>(curves.size()), curves.data(), limits.data(), nullptr));
  if (closure != 0) {
    wire->SetClosed(1);
    if (_ClosingPoint < 1) _ClosingPoint = static_cast<int>(order.size()) - 1;
  }
  wire->Run();
  curve.release();  // the wire lies on it
  return ZorTemporary<ZorBody>(wire->GetResult());
}

ZorTemporary<ZorBody> ZorTopSplineOperatorVq3::BuildWilsonFowler() {
  const ZorIBasicBodyFactory_var bodies = GetFactory();
  ZorListPtrZorBody points;
  for (ZorBody* point : _Points) points.Append(point);
  ZorTopData silent = GetTopData()->GetSilentCopy();
  return ZorTemporary<ZorBody>(bodies->CreateBasicBody(&silent, ZorIBasicBodyFactory::TypeSpline,
                                                       ZorIBasicBodyFactory::SubTypeWilsonFohler, &points, nullptr, nullptr,
                                                       ZorIBasicBodyFactory::GeoEuclidean, nullptr));
}

int ZorTopSplineOperatorVq3::RunOperator() {
  if (!GetFactory()) return 99;
  ForgetComputed();
  ZorBody* support = nullptr;
  GetSupport(support);
  if (support) ZorRaiseNotImplemented("spline on a support", __FILE__, __LINE__);
  ZorTemporary<ZorBody> wire = _Mode == 0 ? BuildStandard() : BuildWilsonFowler();
  SetResult(wire.release());
  if (ZorQelJournalList* const journal = GetJournal(); journal && _Result) {
    ZorTopBasicTools::ReportBodyCreation(_Result, journal);
    for (ZorBody* point : _Points) journal->ReportCopy(ZorQelJournal::Copy, point, _Result);
  }
  return 0;
}

bool ZorTopSplineOperatorVq3::HasConsistentResult(int&, ZorError**&) {
  ZorRaiseNotImplemented("consistency of splines", __FILE__, __LINE__);
}

/*
 * Keeps the sides and measures that identify each tangent curve, and numbers the curves within
 * their groups. IsWanted tests a curve against the orientations set so far; SetTangentCurveData
 * takes the curves in the order of the results and numbers them. The getters then look up the
 * entry of the current result.
 */
#include "build/ZorTopTangentCurveOperator.h"

#include <algorithm>
#include <tuple>

#include "topology/ZorQelJournal.h"

// One bit for each side, set when it is positive, below the index times 16. Index 2 with the sides
// 1, -1, -1, 1 in this order gives 32 + 9 = 41.
int ZorTopTangentCurveData::GetIndexSignature() const {
  int sides = 0;
  for (const short side : {TangentSide[0], CurvatureSide[0], TangentSide[1], CurvatureSide[1]}) sides = 2 * sides + (side > 0);
  return 16 * Index + sides;
}

ZorTopTangentCurveOperator::ZorTopTangentCurveOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, int iInputs)
    : ZorTopMultiResult(iFactory, iTopData), _Inputs(iInputs) {}

// An input out of range is ignored here, and the getters answer 0 for it.
void ZorTopTangentCurveOperator::SetTangentOrientation(int iSide, int iInput) {
  if (iInput >= 1 && iInput <= _Inputs) _TangentOrientations[iInput - 1] = iSide;
}
void ZorTopTangentCurveOperator::SetCurvatureOrientation(int iSide, int iInput) {
  if (iInput >= 1 && iInput <= _Inputs) _CurvatureOrientations[iInput - 1] = iSide;
}
int ZorTopTangentCurveOperator::GetTangentOrientation(int iInput) const {
  return iInput >= 1 && iInput <= _Inputs ? _TangentOrientations[iInput - 1] : 0;
}
int ZorTopTangentCurveOperator::GetCurvatureOrientation(int iInput) const {
  return iInput >= 1 && iInput <= _Inputs ? _CurvatureOrientations[iInput - 1] : 0;
}

bool ZorTopTangentCurveOperator::IsWanted(const ZorTopTangentCurveData& iData) const {
  // A product is negative only when both sides are set and opposed, so a 0 in the request or in
  // the data excludes nothing.
  for (int input = 0; input < _Inputs; input++)
    if (iData.TangentSide[input] * _TangentOrientations[input] < 0 ||
        iData.CurvatureSide[input] * _CurvatureOrientations[input] < 0)
      return false;
  return true;
}

void ZorTopTangentCurveOperator::SetTangentCurveData(std::vector<ZorTopTangentCurveData> iData) {
  _Data = std::move(iData);
  const double resolution = GetFactory()->GetResolution();
  // Pointers are sorted instead of the entries, since an entry's place in _Data ties it to its
  // result.
  std::vector<ZorTopTangentCurveData*> order;
  for (ZorTopTangentCurveData& data : _Data) order.push_back(&data);
  const auto groupOf = [](const ZorTopTangentCurveData& data) {
    return std::tuple(data.TangentSide[0], data.CurvatureSide[0], data.TangentSide[1], data.CurvatureSide[1]);
  };
  std::ranges::stable_sort(order, [&](const auto* first, const auto* second) {
    return std::tuple(groupOf(*first), first->Length) < std::tuple(groupOf(*second), second->Length);
  });
  // Each length is compared with the one before, not with the first: at a resolution of 0.001 the
  // lengths 10, 10.0008 and 10.0016 are one run. This needs the order by length, so a run is
  // sorted by position only after its end is found.
  for (auto start = order.begin(); start != order.end();) {
    // Curves of one length, each no more than the resolution longer than the one before.
    auto end = start + 1;
    while (end != order.end() && groupOf(**end) == groupOf(**start) && (*end)->Length < (*(end - 1))->Length + resolution) ++end;
    if (end - start > 1) {
      std::stable_sort(start, end, [](const auto* first, const auto* second) {
        return std::tuple(first->Position[0], first->Position[1]) < std::tuple(second->Position[0], second->Position[1]);
      });
      std::for_each(start, end, [](auto* data) { data->IsAmbiguous = true; });
    }
    start = end;
  }
  // Goes upwards because each number builds on the one before; a new group starts again at 1.
  for (std::size_t rank = 0; rank < order.size(); rank++)
    order[rank]->Index = rank > 0 && groupOf(*order[rank]) == groupOf(*order[rank - 1]) ? order[rank - 1]->Index + 1 : 1;
}

const ZorTopTangentCurveData* ZorTopTangentCurveOperator::GetCurrentData() {
  const int current = GetNumCur();
  return current >= 1 && current <= static_cast<int>(_Data.size()) ? &_Data[static_cast<std::size_t>(current) - 1] : nullptr;
}

// Without a current result, or with an input out of range, the outputs keep the caller's values.
void ZorTopTangentCurveOperator::GetOrientationOnWire(int& oTangent, int& oCurvature, int& oConflict, int iInput) {
  const ZorTopTangentCurveData* data = GetCurrentData();
  if (!data || iInput < 1 || iInput > _Inputs) return;
  oTangent = data->TangentSide[iInput - 1];
  oCurvature = data->CurvatureSide[iInput - 1];
  oConflict = data->IsAmbiguous ? 2 : 0;
}

void ZorTopTangentCurveOperator::GetDiscriminationIndex(int& oIndex) {
  if (const ZorTopTangentCurveData* data = GetCurrentData()) oIndex = data->Index;
}

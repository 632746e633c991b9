#include "offset/ZorOffsetOperator.h"

#include <TopTools_DataMapOfShapeReal.hxx>
#include <deque>

#include "fill/CreatedBody.h"
#include "offset/OffsetCheck.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorTopBuilder.h"

ZorOffsetOperator::ZorOffsetOperator(ZorBody* iBody, ZorTopData* iTopData, const std::array<double, 2>& iValues)
    : ZorTopOperator(iBody ? iBody->GetFactory() : nullptr, iTopData), _Body(iBody), _CommonValues(iValues) {}
ZorOffsetOperator::~ZorOffsetOperator() = default;

void ZorOffsetOperator::CheckInput(int iLowDimension, int iHighDimension) const {
  ZorTopCheckType::IsBodyOneDimensionValid(_Body, iLowDimension, iHighDimension, 0);
}

void ZorOffsetOperator::SetValues(const ZorListPtr<ZorFace>& iFaces, const std::array<double, 2>& iValues) {
  for (const ZorFace* face : iFaces)
    if (face) _OwnValues[face] = iValues;
}

ZorOffsetOperator::FaceValue ZorOffsetOperator::GetValues(int iSide) const {
  std::unordered_map<const ZorFace*, double> values;
  const ZorBodyTable& table = _Body->GetTable();
  std::deque<int> reached;
  for (int face = 0; face < std::ssize(table.Faces()); face++)
    if (const auto own = _OwnValues.find(table.Faces()[face]); own != _OwnValues.end()) {
      values[own->first] = own->second[iSide];
      reached.push_back(face);
    }
  for (; _Propagates && !reached.empty(); reached.pop_front()) {
    const ZorFace* const face = table.Faces()[reached.front()];
    for (const int edge : table.EdgesOfFace(reached.front()))
      for (const ZorBodyTable::FaceUse& use : table.FacesOf(edge)) {
        const ZorFace* const next = table.Faces()[use.Face];
        ZorTopSharpness sharpness;
        if (values.contains(next)) continue;
        table.Edges()[edge]->GetSharpness(nullptr, face, next, sharpness, nullptr, nullptr, M_PI / 360);
        if (sharpness.Kind != 2) continue;
        values[next] = values[face];
        reached.push_back(use.Face);
      }
  }
  return [values, common = _CommonValues[iSide]](const ZorFace* iFace) {
    const auto own = values.find(iFace);
    return own == values.end() ? common : own->second;
  };
}

MovedFacesResult ZorOffsetOperator::MoveBody(int iSide, const FaceValue& iValue) {
  MovedFacesResult moved;
  CallEngine("offset", [&] {
    // The engine's normals lead out of the matter, ours into it.
    const double sign = _Body->GetDimension() == 3 ? 1 : -1;
    TopTools_DataMapOfShapeReal moves;
    for (const ZorFace* face : _Body->GetTable().Faces()) moves.Bind(ShapeOf(face), sign * iValue(face));
    moved = OffsetBody(
        _Body, {[&](const TopoDS_Face& iFace) { return moves.Find(iFace); }, nullptr, GetFactory()->GetResolution() / 100});
  });
  if (!moved.Shape.IsNull()) return moved;
  ZorListPtr<ZorFace> refused;
  for (ZorFace* face : _Body->GetTable().Faces())
    if (std::ranges::any_of(moved.Refused, [&](const TopoDS_Face& iFace) { return iFace.IsSame(ShapeOf(face)); }))
      refused.Append(face);
  Refuse(iSide, refused, static_cast<int>(moved.Refusal));
}

void ZorOffsetOperator::Refuse(int iSide, const ZorListPtr<ZorFace>& iFaces, int iNumber) {
  _Refused[iSide] = {iFaces, iNumber};
  constexpr ZorNamedError named = ZorErrors::TopOpInInvalidOperator;
  auto* const error = new ZorTopOpInError(named.Id, named.Key, named.Catalog);
  if (iFaces.Size() > 0) {
    auto* const diagnosis = new ZorQelDiagnosis(named.Key, named.Catalog);
    diagnosis->SetLocation(ZorTopBuilder(GetFactory()).CreateBody(iFaces), {}, 0);
    error->SetDiagnosisList(diagnosis, 0);
  }
  error->Throw();
}

std::vector<Creation> ZorOffsetOperator::CollectCreations(const MovedFacesResult& iMoved, int iInfo) const {
  std::vector<Creation> creations;
  for (const int dimension : {2, 1, 0})
    for (ZorCell* cell : _Body->GetCells(dimension))
      if (const TopTools_ListOfShape* const images = iMoved.Images.Seek(ShapeOf(cell)))
        for (const TopoDS_Shape& image : *images) creations.push_back({image, cell, iInfo});
  return creations;
}

void ZorOffsetOperator::GetRefused(int iSide, ZorListPtr<ZorFace>& oFaces) const { oFaces = _Refused[iSide].Faces; }

void ZorOffsetOperator::GetRegularisable(int iSide, ZorListPtr<ZorFace>& oFaces, ZorRawCollint& oNumbers) const {
  oFaces = {};
  oNumbers = {};
  if (_Refused[iSide].Number == 0) return;
  oFaces = _Refused[iSide].Faces;
  for (int i = 0; i < oFaces.Size(); i++) oNumbers.Append(_Refused[iSide].Number);
}

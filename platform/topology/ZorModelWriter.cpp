#include <algorithm>
#include <tuple>

#include "engine/ZorEngineAccess.h"
#include "engine/ZorGeometryStream.h"
#include "geometry/ZorPCircle.h"
#include "geometry/ZorQelAttribute.h"
#include "system/ZorError.h"
#include "topology/ZorModelRecord.h"
#include "topology/ZorModelStream.h"

void ZorModelWriter::PutParam(const ZorCrvParam& iParam) {
  _Numbers.Put(iParam.GetValue());
  _Numbers.Put(iParam.GetArc());
}

static void PutLimits(const ZorCrvLimits& iLimits, ZorNumberWriter& ioNumbers) {
  ioNumbers.Put(iLimits.GetLow().GetValue());
  ioNumbers.Put(iLimits.GetHigh().GetValue());
}

static void PutPoint(const ZorMathPoint& iPoint, ZorNumberWriter& ioNumbers) {
  for (const double value : {iPoint.X, iPoint.Y, iPoint.Z}) ioNumbers.Put(value);
}

static void PutPlaces(const std::vector<int>& iPlaces, ZorNumberWriter& ioNumbers) {
  ioNumbers.Put(static_cast<int>(iPlaces.size()));
  for (const int place : iPlaces) ioNumbers.Put(place);
}

// The place of an object in the record, where it is put now if it isn't there yet.
int ZorModelWriter::Refer(const ZorIQelObject* iObject) {
  if (!iObject) return 0;
  const auto known = _Places.find(iObject);
  if (known != _Places.end()) return known->second;
  if (_Stream->IsStored(iObject->GetPersistentTag()))
    _Numbers.Put(KnownObject);
  else
    PutObject(*iObject);
  _Objects.push_back(iObject);
  return _Places[iObject] = static_cast<int>(_Objects.size());
}

void ZorModelWriter::PutObject(const ZorIQelObject& iObject) {
  if (const auto* const edgeCurve = dynamic_cast<const ZorEdgeCurve*>(&iObject)) {
    const ZorListVal<ZorEdgeCurveMember> members = edgeCurve->GetMembers();
    std::vector<int> places;
    for (const ZorEdgeCurveMember& member : members) places.push_back(Refer(member.Curve));
    _Numbers.Put(EdgeCurveObject);
    _Numbers.Put(members.Size());
    for (int index = 1; index <= members.Size(); ++index) {
      _Numbers.Put(places[static_cast<std::size_t>(index) - 1]);
      _Numbers.Put(members[index].Orientation);
      PutLimits(members[index].Limits, _Numbers);
    }
    _Numbers.Put(edgeCurve->GetTolerance());
    PutLimits(edgeCurve->GetLimits(), _Numbers);
  } else if (const auto* const circle = dynamic_cast<const ZorPCircle*>(&iObject)) {
    const int surface = Refer(circle->GetSurface());
    _Numbers.Put(PCircleObject);
    _Numbers.Put(surface);
    _Numbers.Put(circle->GetSense());
    for (const double value : {circle->GetCenter().U, circle->GetCenter().V, circle->GetRadius()}) _Numbers.Put(value);
    PutLimits(circle->GetLimits(), _Numbers);
  } else if (const auto* const pCurve = dynamic_cast<const ZorPCurve*>(&iObject)) {
    const int surface = Refer(pCurve->GetSurface());
    _Numbers.Put(PCurveObject);
    _Numbers.Put(surface);
    PutLimits(pCurve->GetLimits(), _Numbers);
    WriteGeometry(EnginePCurveOf(pCurve), _Numbers);
  } else if (const auto* const curve = dynamic_cast<const ZorCurve*>(&iObject)) {
    _Numbers.Put(CurveObject);
    PutLimits(curve->GetLimits(), _Numbers);
    WriteGeometry(EngineCurveOf(curve), _Numbers);
  } else if (const auto* const surface = dynamic_cast<const ZorSurface*>(&iObject)) {
    _Numbers.Put(SurfaceObject);
    const ZorSurLimits limits = surface->GetLimits();
    for (const double value : {limits.GetLow().U, limits.GetHigh().U, limits.GetLow().V, limits.GetHigh().V}) _Numbers.Put(value);
    WriteGeometry(EngineSurfaceOf(surface), _Numbers);
  } else if (const auto* const onEdgeCurve = dynamic_cast<const ZorPointOnEdgeCurve*>(&iObject)) {
    const int place = Refer(onEdgeCurve->GetEdgeCurve());
    _Numbers.Put(PointOnEdgeCurveObject);
    _Numbers.Put(place);
    PutParam(onEdgeCurve->GetParam());
    PutPoint(onEdgeCurve->GetMathPoint(), _Numbers);
  } else if (const auto* const onCurve = dynamic_cast<const ZorPointOnCurve*>(&iObject)) {
    const int place = Refer(onCurve->GetCurve());
    _Numbers.Put(PointOnCurveObject);
    _Numbers.Put(place);
    PutParam(onCurve->GetParam());
    PutPoint(onCurve->GetMathPoint(), _Numbers);
  } else if (const auto* const onSurface = dynamic_cast<const ZorPointOnSurface*>(&iObject)) {
    const int place = Refer(onSurface->GetSurface());
    _Numbers.Put(PointOnSurfaceObject);
    _Numbers.Put(place);
    _Numbers.Put(onSurface->GetParam().U);
    _Numbers.Put(onSurface->GetParam().V);
    PutPoint(onSurface->GetMathPoint(), _Numbers);
  } else if (auto* const macro = dynamic_cast<ZorMacroPoint*>(const_cast<ZorIQelObject*>(&iObject))) {
    std::vector<int> places;
    for (const ZorPoint* point : macro->GetPoints()) places.push_back(Refer(point));
    _Numbers.Put(MacroPointObject);
    PutPlaces(places, _Numbers);
    PutPoint(macro->GetMathPoint(), _Numbers);
  } else if (const auto* const point = dynamic_cast<const ZorPoint*>(&iObject)) {
    _Numbers.Put(PointObject);
    PutPoint(point->GetMathPoint(), _Numbers);
  } else if (const auto* const vertex = dynamic_cast<const ZorVertex*>(&iObject)) {
    const int place = Refer(vertex->GetPoint());
    _Numbers.Put(VertexObject);
    _Numbers.Put(place);
  } else if (const auto* const edge = dynamic_cast<const ZorEdge*>(&iObject)) {
    short orientation = 1;
    const int places[] = {Refer(edge->GetEdgeCurve(&orientation)), Refer(edge->GetStartVertex()), Refer(edge->GetEndVertex())};
    _Numbers.Put(EdgeObject);
    for (const int place : places) _Numbers.Put(place);
    _Numbers.Put(orientation);
    PutParam(edge->GetStartParam());
    PutParam(edge->GetEndParam());
  } else if (const auto* const cell = dynamic_cast<const ZorCell*>(&iObject)) {
    short orientation = 1;
    const auto* const face = dynamic_cast<const ZorFace*>(cell);
    const int surfacePlace = face ? Refer(face->GetSurface(&orientation)) : 0;
    std::vector<int> places, innerPlaces;
    for (const ZorDomain* domain : cell->GetOwnDomains()) places.push_back(Refer(domain));
    if (face)
      for (const ZorUse<ZorVertex>& inner : face->GetInnerVertices()) innerPlaces.push_back(Refer(inner));
    _Numbers.Put(face ? FaceObject : VolumeObject);
    if (face) {
      _Numbers.Put(surfacePlace);
      _Numbers.Put(orientation);
      PutPlaces(innerPlaces, _Numbers);
    }
    PutPlaces(places, _Numbers);
  } else if (const auto* const domain = dynamic_cast<const ZorDomain*>(&iObject)) {
    std::vector<int> places;
    for (const ZorDomain::Entry& entry : domain->GetEntries()) places.push_back(Refer(entry.Cell));
    _Numbers.Put(DomainObject);
    _Numbers.Put(domain->GetDimension());
    _Numbers.Put(static_cast<int>(places.size()));
    for (std::size_t index = 0; index < places.size(); ++index) {
      _Numbers.Put(places[index]);
      _Numbers.Put(domain->GetEntries()[index].Orientation);
    }
  } else if (const auto* const body = dynamic_cast<const ZorBody*>(&iObject)) {
    std::vector<int> places;
    for (int pos = 1; pos <= body->GetNumberOfDomains(); ++pos) places.push_back(Refer(body->GetDomain(pos)));
    _Numbers.Put(BodyObject);
    _Numbers.Put(body->IsFrozen() ? 1 : 0);
    PutPlaces(places, _Numbers);
    const std::string_view name = body->GetName();
    _Numbers.Put(static_cast<int>(name.size()));
    for (const char letter : name) _Numbers.Put(static_cast<unsigned char>(letter));
  } else if (const auto* const law = dynamic_cast<const ZorLaw*>(&iObject)) {
    _Numbers.Put(LawObject);
    _Numbers.Put(static_cast<int>(law->GetPairs().size()));
    for (const ZorMathPoint2D& pair : law->GetPairs())
      for (const double value : {pair.X, pair.Y}) _Numbers.Put(value);
  } else {
    ZorRaiseNotImplemented(iObject.IsA());
  }
}

// The links of cells to supports that are recorded too; others would point to nothing.
void ZorModelWriter::PutSupports() {
  std::vector<const ZorBody*> bodies;
  for (const ZorIQelObject* object : _Objects)
    if (const auto* const body = dynamic_cast<const ZorBody*>(object)) bodies.push_back(body);
  for (const ZorIQelObject* object : _Objects) {
    const auto* const cell = dynamic_cast<const ZorCell*>(object);
    if (!cell) continue;
    for (const ZorBody* body : bodies) {
      if (body->Contains(cell)) continue;
      for (const ZorCellUse& support : cell->GetSupports(body)) {
        const auto geometry = _Places.find(support.Geometry);
        _Numbers.Put(_Places.at(cell));
        _Numbers.Put(_Places.at(support.Cell));
        _Numbers.Put(geometry == _Places.end() ? 0 : geometry->second);
        _Numbers.Put(support.Orientation);
      }
    }
  }
  _Numbers.Put(0);
}

// Attributes that are saved with the model: the place of their object, the name of their class, and a block of their own.
void ZorModelWriter::WriteAttributes(ZorQelStream& ioStream) const {
  for (std::size_t index = 0; index < _Objects.size(); ++index)
    for (ZorQelAttribute* attribute : _Objects[index]->GetAttributes()) {
      auto* const streamed = dynamic_cast<ZorQelStreamAttribute*>(attribute);
      if (!streamed || !streamed->IsStreamable() || !streamed->GetQelAttrId().IsStreamed()) continue;
      ioStream.WriteLong("Object", static_cast<std::int32_t>(index + 1));
      ioStream.WriteText("Attribute", streamed->GetQelAttrId().GetName());
      ioStream.OpenWriteStreamHeader(1);
      streamed->Stream(ioStream);
      ioStream.CloseWriteStreamHeader();
    }
}

// What is built on others comes after them, whatever was there first: geometry, vertices, their domains, edges, wires, ...
static int GetRank(const ZorIQelObject* iObject) {
  if (const auto* const cell = dynamic_cast<const ZorCell*>(iObject)) return 2 * cell->GetDimension() + 1;
  if (const auto* const domain = dynamic_cast<const ZorDomain*>(iObject)) return 2 * domain->GetDimension() + 2;
  return dynamic_cast<const ZorBody*>(iObject) ? 9 : 0;
}

void ZorModelWriter::Write(ZorQelStream& ioStream) {
  _Stream = &ioStream;
  // A first pass finds out which objects there are. Then they are put in the order in which the reader shall make them, so that
  // lists that follow it, such as the edges of a vertex, come out as they were.
  for (const ZorIQelObject* root : _Roots) Refer(root);
  std::vector<std::tuple<int, std::uint32_t, const ZorIQelObject*>> all;
  for (const ZorIQelObject* object : _Objects) all.emplace_back(GetRank(object), object->GetPersistentTag(), object);
  std::sort(all.begin(), all.end());
  _Objects.clear();
  _Places.clear();
  _Numbers = {};
  for (const auto& [rank, tag, object] : all) Refer(object);
  PutSupports();

  ZorNumberWriter tags;
  for (const ZorIQelObject* object : _Objects) {
    tags.PutTag(object->GetPersistentTag());
    ioStream.SetStored(object->GetPersistentTag());
  }
  ioStream.OpenWriteStreamHeader(1);
  ioStream.WriteLongArray("Tags", tags.Integers);
  _Numbers.Write(ioStream);
  WriteAttributes(ioStream);
  ioStream.CloseWriteStreamHeader();
}

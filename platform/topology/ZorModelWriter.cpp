#include <algorithm>
#include <functional>
#include <initializer_list>
#include <tuple>

#include "engine/ZorEngineAccess.h"
#include "engine/ZorGeometryStream.h"
#include "geometry/ZorLaw.h"
#include "geometry/ZorPCircle.h"
#include "geometry/ZorQelAttribute.h"
#include "system/ZorError.h"
#include "topology/ZorModelRecord.h"
#include "topology/ZorModelStream.h"

// Stands where a place in the record is expected: no object there, or no more links to supports.
static constexpr int noPlace = 0;
static constexpr int blockKind = 1;  // stands in files, but readers do not look at it

void ZorModelWriter::PutParam(const ZorCrvParam& iParam) {
  _Numbers.Put(iParam.GetValue());
  _Numbers.Put(iParam.GetArc());
}

// The place of an object in the record, where it is put now if it isn't there yet. It takes its place only after it has been put,
// and so after all that it refers to: the reader finds every reference among the objects that it has made already.
int ZorModelWriter::Refer(const ZorIQelObject* iObject) {
  if (!iObject) return noPlace;
  const auto known = _Places.find(iObject);
  if (known != _Places.end()) return known->second;
  if (_Stream->IsStored(iObject->GetPersistentTag()))
    _Numbers.Put(KnownObject);
  else
    PutObject(*iObject);
  _Objects.push_back(iObject);
  return _Places[iObject] = static_cast<int>(_Objects.size());
}

// One function for each kind of object. `Refer` may put whole objects into the same numbers, so each function refers to all that
// its object is built on before it puts the first number of its own; otherwise one object would stand in the middle of another.
// The order of the references decides the places, and that of the numbers is what the reader takes: both are the file format.
namespace {
struct Record {
  std::function<int(const ZorIQelObject*)> Refer;
  std::function<void(const ZorCrvParam&)> PutParam;
  ZorNumberWriter& Numbers;
};

template <class Objects>
std::vector<int> ReferAll(const Objects& iObjects, const Record& iRecord) {
  std::vector<int> places;
  for (const auto& object : iObjects) places.push_back(iRecord.Refer(object));
  return places;
}

void PutReals(std::initializer_list<double> iValues, ZorNumberWriter& ioNumbers) {
  for (const double value : iValues) ioNumbers.Put(value);
}

void PutLimits(const ZorCrvLimits& iLimits, ZorNumberWriter& ioNumbers) {
  PutReals({iLimits.GetLow().GetValue(), iLimits.GetHigh().GetValue()}, ioNumbers);
}

void PutPoint(const ZorMathPoint& iPoint, ZorNumberWriter& ioNumbers) { PutReals({iPoint.X, iPoint.Y, iPoint.Z}, ioNumbers); }

void PutPlaces(const std::vector<int>& iPlaces, ZorNumberWriter& ioNumbers) {
  ioNumbers.Put(static_cast<int>(iPlaces.size()));
  for (const int place : iPlaces) ioNumbers.Put(place);
}

void PutEdgeCurve(const ZorEdgeCurve& iEdgeCurve, const Record& iRecord) {
  const ZorListVal<ZorEdgeCurveMember> members = iEdgeCurve.GetMembers();
  std::vector<int> places;
  for (const ZorEdgeCurveMember& member : members) places.push_back(iRecord.Refer(member.Curve));
  iRecord.Numbers.Put(EdgeCurveObject);
  iRecord.Numbers.Put(members.Size());
  for (int index = 1; index <= members.Size(); ++index) {
    iRecord.Numbers.Put(places[static_cast<std::size_t>(index) - 1]);
    iRecord.Numbers.Put(members[index].Orientation);
    PutLimits(members[index].Limits, iRecord.Numbers);
  }
  iRecord.Numbers.Put(iEdgeCurve.GetTolerance());
  PutLimits(iEdgeCurve.GetLimits(), iRecord.Numbers);
}

void PutPCircle(const ZorPCircle& iCircle, const Record& iRecord) {
  const int surface = iRecord.Refer(iCircle.GetSurface());
  iRecord.Numbers.Put(PCircleObject);
  iRecord.Numbers.Put(surface);
  iRecord.Numbers.Put(iCircle.GetSense());
  PutReals({iCircle.GetCenter().U, iCircle.GetCenter().V, iCircle.GetRadius()}, iRecord.Numbers);
  PutLimits(iCircle.GetLimits(), iRecord.Numbers);
}

void PutPCurve(const ZorPCurve& iPCurve, const Record& iRecord) {
  const int surface = iRecord.Refer(iPCurve.GetSurface());
  iRecord.Numbers.Put(PCurveObject);
  iRecord.Numbers.Put(surface);
  PutLimits(iPCurve.GetLimits(), iRecord.Numbers);
  WriteGeometry(EnginePCurveOf(&iPCurve), iRecord.Numbers);
}

void PutCurve(const ZorCurve& iCurve, const Record& iRecord) {
  iRecord.Numbers.Put(CurveObject);
  PutLimits(iCurve.GetLimits(), iRecord.Numbers);
  WriteGeometry(EngineCurveOf(&iCurve), iRecord.Numbers);
}

void PutSurface(const ZorSurface& iSurface, const Record& iRecord) {
  iRecord.Numbers.Put(SurfaceObject);
  const ZorSurLimits limits = iSurface.GetLimits();
  PutReals({limits.GetLow().U, limits.GetHigh().U, limits.GetLow().V, limits.GetHigh().V}, iRecord.Numbers);
  WriteGeometry(EngineSurfaceOf(&iSurface), iRecord.Numbers);
}

void PutPointOnEdgeCurve(const ZorPointOnEdgeCurve& iPoint, const Record& iRecord) {
  const int edgeCurve = iRecord.Refer(iPoint.GetEdgeCurve());
  iRecord.Numbers.Put(PointOnEdgeCurveObject);
  iRecord.Numbers.Put(edgeCurve);
  iRecord.PutParam(iPoint.GetParam());
  PutPoint(iPoint.GetMathPoint(), iRecord.Numbers);
}

void PutPointOnCurve(const ZorPointOnCurve& iPoint, const Record& iRecord) {
  const int curve = iRecord.Refer(iPoint.GetCurve());
  iRecord.Numbers.Put(PointOnCurveObject);
  iRecord.Numbers.Put(curve);
  iRecord.PutParam(iPoint.GetParam());
  PutPoint(iPoint.GetMathPoint(), iRecord.Numbers);
}

void PutPointOnSurface(const ZorPointOnSurface& iPoint, const Record& iRecord) {
  const int surface = iRecord.Refer(iPoint.GetSurface());
  iRecord.Numbers.Put(PointOnSurfaceObject);
  iRecord.Numbers.Put(surface);
  PutReals({iPoint.GetParam().U, iPoint.GetParam().V}, iRecord.Numbers);
  PutPoint(iPoint.GetMathPoint(), iRecord.Numbers);
}

void PutMacroPoint(ZorMacroPoint& iMacro, const Record& iRecord) {
  const std::vector<int> points = ReferAll(iMacro.GetPoints(), iRecord);
  iRecord.Numbers.Put(MacroPointObject);
  PutPlaces(points, iRecord.Numbers);
  PutPoint(iMacro.GetMathPoint(), iRecord.Numbers);
}

void PutFreePoint(const ZorPoint& iPoint, const Record& iRecord) {
  iRecord.Numbers.Put(PointObject);
  PutPoint(iPoint.GetMathPoint(), iRecord.Numbers);
}

void PutVertex(const ZorVertex& iVertex, const Record& iRecord) {
  const int point = iRecord.Refer(iVertex.GetPoint());
  iRecord.Numbers.Put(VertexObject);
  iRecord.Numbers.Put(point);
}

void PutEdge(const ZorEdge& iEdge, const Record& iRecord) {
  short orientation = 1;
  const int edgeCurve = iRecord.Refer(iEdge.GetEdgeCurve(&orientation));
  const int start = iRecord.Refer(iEdge.GetStartVertex());
  const int end = iRecord.Refer(iEdge.GetEndVertex());
  iRecord.Numbers.Put(EdgeObject);
  for (const int place : {edgeCurve, start, end}) iRecord.Numbers.Put(place);
  iRecord.Numbers.Put(orientation);
  iRecord.PutParam(iEdge.GetStartParam());
  iRecord.PutParam(iEdge.GetEndParam());
}

// The loops take their places before the inner vertices, but stand after them in the numbers.
void PutFace(const ZorFace& iFace, const Record& iRecord) {
  short orientation = 1;
  const int surface = iRecord.Refer(iFace.GetSurface(&orientation));
  const std::vector<int> loops = ReferAll(iFace.GetOwnDomains(), iRecord);
  const std::vector<int> innerVertices = ReferAll(iFace.GetInnerVertices(), iRecord);
  iRecord.Numbers.Put(FaceObject);
  iRecord.Numbers.Put(surface);
  iRecord.Numbers.Put(orientation);
  PutPlaces(innerVertices, iRecord.Numbers);
  PutPlaces(loops, iRecord.Numbers);
}

void PutVolume(const ZorVolume& iVolume, const Record& iRecord) {
  const std::vector<int> shells = ReferAll(iVolume.GetOwnDomains(), iRecord);
  iRecord.Numbers.Put(VolumeObject);
  PutPlaces(shells, iRecord.Numbers);
}

void PutDomain(const ZorDomain& iDomain, const Record& iRecord) {
  std::vector<int> places;
  for (const ZorDomain::Entry& entry : iDomain.GetEntries()) places.push_back(iRecord.Refer(entry.Cell));
  iRecord.Numbers.Put(DomainObject);
  iRecord.Numbers.Put(iDomain.GetDimension());
  iRecord.Numbers.Put(static_cast<int>(places.size()));
  for (std::size_t index = 0; index < places.size(); ++index) {
    iRecord.Numbers.Put(places[index]);
    iRecord.Numbers.Put(iDomain.GetEntries()[index].Orientation);
  }
}

void PutBody(const ZorBody& iBody, const Record& iRecord) {
  std::vector<int> domains;
  for (int pos = 1; pos <= iBody.GetNumberOfDomains(); ++pos) domains.push_back(iRecord.Refer(iBody.GetDomain(pos)));
  iRecord.Numbers.Put(BodyObject);
  iRecord.Numbers.Put(iBody.IsFrozen() ? 1 : 0);
  PutPlaces(domains, iRecord.Numbers);
  const std::string_view name = iBody.GetName();
  iRecord.Numbers.Put(static_cast<int>(name.size()));
  for (const char letter : name) iRecord.Numbers.Put(static_cast<unsigned char>(letter));
}

void PutLaw(const ZorLaw& iLaw, const Record& iRecord) {
  iRecord.Numbers.Put(LawObject);
  iRecord.Numbers.Put(static_cast<int>(iLaw.GetPairs().size()));
  for (const ZorMathPoint2D& pair : iLaw.GetPairs()) PutReals({pair.X, pair.Y}, iRecord.Numbers);
}

// Puts the object if it is of the class that the function takes.
template <class T>
bool PutAs(void (*iPut)(T&, const Record&), const ZorIQelObject& iObject, const Record& iRecord) {
  auto* const object = dynamic_cast<T*>(const_cast<ZorIQelObject*>(&iObject));  // a macro point gives its points only so
  if (object) iPut(*object, iRecord);
  return object != nullptr;
}
}  // namespace

// Every object is put as the most special kind that it is: a class is tried before the one that it derives from, or its objects
// would come back as plain curves and points.
void ZorModelWriter::PutObject(const ZorIQelObject& iObject) {
  const Record record{[this](const ZorIQelObject* object) { return Refer(object); },
                      [this](const ZorCrvParam& param) { PutParam(param); }, _Numbers};
  const auto put = [&](auto* function) { return PutAs(function, iObject, record); };
  const bool isPut = put(PutEdgeCurve) || put(PutPCircle) || put(PutPCurve) || put(PutCurve) || put(PutSurface) ||
                     put(PutPointOnEdgeCurve) || put(PutPointOnCurve) || put(PutPointOnSurface) || put(PutMacroPoint) ||
                     put(PutFreePoint) || put(PutVertex) || put(PutEdge) || put(PutFace) || put(PutVolume) || put(PutDomain) ||
                     put(PutBody) || put(PutLaw);
  if (!isPut) ZorRaiseNotImplemented(iObject.IsA());
}

// The links of cells to supports that are recorded too; others would point to nothing. They come after all objects, because a
// cell may lie on one that is put later. Of a body that the stream holds already the supports are still to be named.
void ZorModelWriter::PutSupports() {
  struct Link {
    int Cell, Support, Geometry;
    short Orientation;
  };
  std::vector<Link> links;
  std::vector<const ZorBody*> bodies;
  for (const ZorIQelObject* object : _Objects)
    if (const auto* const body = dynamic_cast<const ZorBody*>(object)) bodies.push_back(body);
  for (std::size_t number = 0; number < _Objects.size(); number++) {
    const auto* const cell = dynamic_cast<const ZorCell*>(_Objects[number]);
    if (!cell) continue;
    for (const ZorBody* body : bodies) {
      if (body->Contains(cell)) continue;
      for (const ZorCellUse& support : cell->GetSupports(body)) {
        const int place = Refer(support.Cell);
        const bool hasGeometry =
            _Places.contains(support.Geometry) || (support.Geometry && _Stream->IsStored(support.Geometry->GetPersistentTag()));
        links.push_back({_Places.at(cell), place, hasGeometry ? Refer(support.Geometry) : noPlace, support.Orientation});
      }
    }
  }
  for (const Link& link : links) {
    for (const int place : {link.Cell, link.Support, link.Geometry}) _Numbers.Put(place);
    _Numbers.Put(link.Orientation);
  }
  _Numbers.Put(noPlace);
}

static ZorQelStreamAttribute* GetSaved(ZorQelAttribute* iAttribute) {
  auto* const streamed = dynamic_cast<ZorQelStreamAttribute*>(iAttribute);
  return streamed && streamed->IsStreamable() && streamed->GetQelAttrId().IsStreamed() ? streamed : nullptr;
}

// Attributes that are saved with the model: the place of their object, the name of their class, and a block of their own.
void ZorModelWriter::WriteAttributes(ZorQelStream& ioStream) const {
  for (std::size_t index = 0; index < _Objects.size(); ++index)
    for (ZorQelAttribute* attribute : _Objects[index]->GetAttributes()) {
      ZorQelStreamAttribute* const streamed = GetSaved(attribute);
      if (!streamed) continue;
      ioStream.WriteLong("Object", static_cast<std::int32_t>(index + 1));
      ioStream.WriteText("Attribute", streamed->GetQelAttrId().GetName());
      ioStream.OpenWriteStreamHeader(blockKind);
      streamed->Stream(ioStream);
      ioStream.CloseWriteStreamHeader();
    }
}

// Below and above the ranks of all cells and domains.
static constexpr int geometryRank = 0, bodyRank = 9;

// What is built on others comes after them, whatever was there first: geometry, vertices, their domains, edges, wires, ...
static int GetRank(const ZorIQelObject* iObject) {
  if (const auto* const cell = dynamic_cast<const ZorCell*>(iObject)) return 2 * cell->GetDimension() + 1;
  if (const auto* const domain = dynamic_cast<const ZorDomain*>(iObject)) return 2 * domain->GetDimension() + 2;
  return dynamic_cast<const ZorBody*>(iObject) ? bodyRank : geometryRank;
}

// By rank, and within a rank by tag, which is the order in which they were made.
static std::vector<const ZorIQelObject*> SortForReader(const std::vector<const ZorIQelObject*>& iObjects) {
  std::vector<std::tuple<int, std::uint32_t, const ZorIQelObject*>> keys;
  for (const ZorIQelObject* object : iObjects) keys.emplace_back(GetRank(object), object->GetPersistentTag(), object);
  std::sort(keys.begin(), keys.end());
  std::vector<const ZorIQelObject*> sorted;
  for (const auto& [rank, tag, object] : keys) sorted.push_back(object);
  return sorted;
}

// A first pass finds out which objects there are, and its numbers are thrown away. Then they are put in the order in which the
// reader shall make them, so that lists that follow it, such as the edges of a vertex, come out as they were. The stream learns
// what it holds only after both passes: an object that it knows is put as a mere reference to what was stored earlier.
void ZorModelWriter::Write(ZorQelStream& ioStream) {
  _Stream = &ioStream;
  for (const ZorIQelObject* root : _Roots) Refer(root);
  const std::vector<const ZorIQelObject*> sorted = SortForReader(_Objects);
  _Objects.clear();
  _Places.clear();
  _Numbers = {};
  for (const ZorIQelObject* object : sorted) Refer(object);
  PutSupports();

  ZorNumberWriter tags;
  for (const ZorIQelObject* object : _Objects) {
    tags.PutTag(object->GetPersistentTag());
    ioStream.SetStored(object->GetPersistentTag());
  }
  ioStream.OpenWriteStreamHeader(blockKind);
  ioStream.WriteLongArray("Tags", tags.Integers);
  _Numbers.Write(ioStream);
  WriteAttributes(ioStream);
  ioStream.CloseWriteStreamHeader();
}

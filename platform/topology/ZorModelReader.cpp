/*
 * Rebuilds a model from a record: tags first, then the numbers that describe one object per tag,
 * then supports and attributes. Objects refer to others by their place in the record, counted from
 * 1, and Make can reach only those made before, so points and curves have to precede the cells
 * built on them. Everything read is checked for range, kind and geometric fit, mostly before the
 * object that needs it is made. Read ties this together: it gives the recorded tags once all
 * objects exist, and removes the new ones again when anything fails.
 */
#include <algorithm>
#include <limits>

#include "engine/ZorEngineAccess.h"
#include "engine/ZorGeometryStream.h"
#include "geometry/ZorLaw.h"
#include "geometry/ZorPCircle.h"
#include "geometry/ZorQelAttribute.h"
#include "system/ZorError.h"
#include "topology/ZorModelRecord.h"
#include "topology/ZorModelStream.h"
#include "topology/ZorTopBuilder.h"

// An earlier object of the record, of the kind that is wanted there.
template <class T>
T* ZorModelReader::TakeObject(ZorNumberReader& ioNumbers) {
  // The upper bound is the number of objects so far, so an object can't refer to itself or a later
  // one, and no cycles arise here.
  const int place = ioNumbers.TakeInteger(1, static_cast<int>(_Objects.size()));
  auto* const object = dynamic_cast<T*>(_Objects[static_cast<std::size_t>(place) - 1]);
  if (!object) ZorRefuseRecord("object of another kind expected");
  return object;
}

static short TakeSign(ZorNumberReader& ioNumbers) {
  // The range lets 0 through, which is no orientation and is refused separately.
  const int sign = ioNumbers.TakeInteger(-1, 1);
  if (sign == 0) ZorRefuseRecord("orientation missing");
  return static_cast<short>(sign);
}

static ZorMathPoint TakePoint(ZorNumberReader& ioNumbers) {
  const double x = ioNumbers.TakeCoordinate(), y = ioNumbers.TakeCoordinate(), z = ioNumbers.TakeCoordinate();
  return ZorMathPoint{x, y, z};
}

static ZorMathInterval TakeInterval(ZorNumberReader& ioNumbers) {
  const double low = ioNumbers.TakeReal(), high = ioNumbers.TakeReal();
  // Written as a negation so that a value that is not a number is refused too. Equal limits pass.
  if (!(low <= high)) ZorRefuseRecord("limits out of order");
  return {low, high};
}

static ZorCrvParam TakeParam(ZorNumberReader& ioNumbers, const ZorCurve& iCurve) {
  // Taken in a statement of its own, since the order in which arguments are evaluated is not
  // fixed: the value comes before the integer.
  const double value = ioNumbers.TakeReal();
  return iCurve.CreateParam(value, ioNumbers.TakeInteger(1, std::numeric_limits<int>::max()));
}

// How far apart may lie what should meet, in length resolutions: a vertex and the ends of its edges, the curves of an edge curve.
// Merged vertices leave gaps; more than this is no model.
static constexpr double widestGap = 1000;

// Where the engine's geometry is defined, along one of its parameters.
namespace {
// For a periodic direction Low and High span one period.
struct Domain {
  double Low, High;
  bool IsPeriodic;
};
}  // namespace

// Operators step through limits and solve for parameters in them, which takes for ever or all memory when they have nothing to do
// with the geometry. `iSlack` is how far they may reach beyond it, as a part of its extent.
static void CheckLimits(const ZorMathInterval& iLimits, const Domain& iDomain, double iSlack, double iFar) {
  static constexpr double mostTurns = 100;
  // Infinite geometry is cut off at `iFar` on both sides, so that its extent is finite. A line in
  // a model of size 1000 has -8000 to 8000, and with a slack of 0.01 its limits may reach 8160.
  const double low = std::max(iDomain.Low, -iFar), high = std::min(iDomain.High, iFar), extent = high - low;
  // Periodic limits may start many turns away, but the test below also keeps them from covering
  // more than about one: for a circle they may lie near 600, yet span at most 1.01 turns.
  const double slack = iDomain.IsPeriodic ? mostTurns * extent : iSlack * extent;
  if (iLimits.Low < low - slack || iLimits.High > high + slack ||
      (iDomain.IsPeriodic && iLimits.High - iLimits.Low > (1 + iSlack) * extent))
    ZorRefuseRecord("limits outside the geometry");
}
static constexpr double limitSlack = 0.01;
// Beyond the model size itself, to leave room for construction geometry, but still in proportion
// to it.
static double GetFar(const ZorGeoFactory& iFactory) { return 8 * iFactory.GetModelSize(); }

ZorCurve* ZorModelReader::MakeCurve(ZorNumberReader& ioNumbers) {
  const ZorMathInterval limits = TakeInterval(ioNumbers);
  const Handle(Geom_Curve) curve = ReadCurve(ioNumbers);
  // Before the curve is made, so that a refusal leaves nothing behind in the factory.
  CheckLimits(limits, {curve->FirstParameter(), curve->LastParameter(), curve->IsPeriodic() != 0}, limitSlack, GetFar(*_Factory));
  return _Factory->CreateEngineCurve(MakeEngineRef(curve), limits);
}

ZorCurve* ZorModelReader::MakePCurve(ZorNumberReader& ioNumbers) {
  auto* const surface = TakeObject<ZorSurface>(ioNumbers);
  const ZorMathInterval limits = TakeInterval(ioNumbers);
  const Handle(Geom2d_Curve) curve = ReadPCurve(ioNumbers);
  const double far = GetFar(*_Factory);
  CheckLimits(limits, {curve->FirstParameter(), curve->LastParameter(), curve->IsPeriodic() != 0}, limitSlack, far);
  // It may leave the surface, but not for another world.
  static constexpr double surfaceSlack = 10;
  const Handle(Geom_Surface) engineSurface = EngineSurfaceOf(surface);
  // Bounds fills in the zeros on the next line.
  Domain u{0, 0, engineSurface->IsUPeriodic() != 0}, v{0, 0, engineSurface->IsVPeriodic() != 0};
  engineSurface->Bounds(u.Low, u.High, v.Low, v.High);
  // Both ends and the middle stand for the whole curve; a curve that strays only between them is
  // not noticed.
  for (const double value : {limits.Low, (limits.Low + limits.High) / 2, limits.High}) {
    const gp_Pnt2d param = curve->Value(value);
    // A single value has no width, so only its distance counts. With a slack of 10, a surface from
    // 0 to 1 lets the curve reach from -10 to 11.
    CheckLimits({param.X(), param.X()}, u, surfaceSlack, far);
    CheckLimits({param.Y(), param.Y()}, v, surfaceSlack, far);
  }
  return _Factory->CreateEnginePCurve(MakeEngineRef(curve), surface, limits);
}

ZorSurface* ZorModelReader::MakeSurface(ZorNumberReader& ioNumbers) {
  const ZorMathInterval limitsU = TakeInterval(ioNumbers), limitsV = TakeInterval(ioNumbers);
  const Handle(Geom_Surface) engineSurface = ReadSurface(ioNumbers);
  // Made before its limits are checked, because the scales come from it. As a temporary it goes
  // away again when a check refuses the record.
  ZorTemporary<ZorSurface> surface(_Factory->CreateEngineSurface(MakeEngineRef(engineSurface)));
  Domain u{0, 0, engineSurface->IsUPeriodic() != 0}, v{0, 0, engineSurface->IsVPeriodic() != 0};
  engineSurface->Bounds(u.Low, u.High, v.Low, v.High);
  const double scaleU = surface->GetScaleU(), scaleV = surface->GetScaleV();
  // The recorded limits are in the scaled parameters of the surface and the bounds in the
  // engine's: with a scale of 10, a limit of 50 is checked as 5.
  CheckLimits({limitsU.Low / scaleU, limitsU.High / scaleU}, u, limitSlack, GetFar(*_Factory));
  CheckLimits({limitsV.Low / scaleV, limitsV.High / scaleV}, v, limitSlack, GetFar(*_Factory));
  surface->SetLimits(ZorSurLimits({limitsU.Low, limitsV.Low}, {limitsU.High, limitsV.High}));
  return surface.release();
}

ZorCurve* ZorModelReader::MakePCircle(ZorNumberReader& ioNumbers) {
  auto* const surface = TakeObject<ZorSurface>(ioNumbers);
  const short sense = TakeSign(ioNumbers);
  // The lower bound rules out a radius of 0 or less.
  const double u = ioNumbers.TakeReal(), v = ioNumbers.TakeReal(), radius = ioNumbers.TakeReal(1e-100, 1e100);
  const ZorMathInterval limits = TakeInterval(ioNumbers);
  auto* const circle = new ZorPCircle(surface, {u, v}, radius, limits.Low, limits.High, sense);
  circle->SetLimits(ZorCrvLimits(circle->CreateParam(limits.Low), circle->CreateParam(limits.High)));  // not the angles
  return circle;
}

ZorCurve* ZorModelReader::MakeEdgeCurve(ZorNumberReader& ioNumbers) {
  ZorListVal<ZorEdgeCurveMember> members;
  // At least one member. The other two numbers match what each turn of the loop takes, two
  // integers (object and sign) and two reals (limits), and have to change along with it; the same
  // goes for the other counts here.
  for (int left = ioNumbers.TakeCount(1, 2, 2); left > 0; --left) {
    ZorEdgeCurveMember member;
    member.Curve = TakeObject<ZorCurve>(ioNumbers);
    member.Orientation = TakeSign(ioNumbers);
    const ZorMathInterval limits = TakeInterval(ioNumbers);
    member.Limits = ZorCrvLimits(member.Curve->CreateParam(limits.Low), member.Curve->CreateParam(limits.High));
    members.Append(member);
  }
  // Lists count from 1, so this is the first member, against which all are measured, itself
  // included.
  const ZorEdgeCurveMember& reference = members[1];
  for (const ZorEdgeCurveMember& member : members) {
    const bool isReversed = member.Orientation != reference.Orientation;
    for (const bool atEnd : {false, true}) {
      const ZorCrvParam& param = atEnd ? member.Limits.GetHigh() : member.Limits.GetLow();
      // A member running against the reference meets it crosswise: its low end is compared with
      // the high end of the reference.
      const ZorCrvParam& partner = atEnd != isReversed ? reference.Limits.GetHigh() : reference.Limits.GetLow();
      // The negated comparison also refuses a distance that is not a number.
      if (!(member.Curve->Eval(param).Point.DistanceTo(reference.Curve->Eval(partner).Point) <=
            widestGap * _Factory->GetResolution()))
        ZorRefuseRecord("curves of an edge curve lie apart");
    }
  }
  const double tolerance = ioNumbers.TakeReal(0, widestGap * _Factory->GetResolution());
  const ZorMathInterval limits = TakeInterval(ioNumbers);
  ZorEdgeCurve* const edgeCurve = _Factory->CreateEdgeCurve(members, tolerance);
  // The recorded limits replace those that follow from the members.
  edgeCurve->SetLimits(ZorCrvLimits(edgeCurve->CreateParam(limits.Low), edgeCurve->CreateParam(limits.High)));
  return edgeCurve;
}

// Points bound to a curve, edge curve, surface or other points keep that bond and then get their
// recorded position. A kind that matches none of these is a free point, which consists of its
// coordinates alone.
ZorPoint* ZorModelReader::MakePoint(int iKind, ZorNumberReader& ioNumbers) {
  ZorPoint* point = nullptr;
  if (iKind == PointOnCurveObject || iKind == PointOnEdgeCurveObject) {
    auto* const curve = iKind == PointOnCurveObject ? TakeObject<ZorCurve>(ioNumbers) : TakeObject<ZorEdgeCurve>(ioNumbers);
    point = _Factory->CreatePoint(curve, TakeParam(ioNumbers, *curve));
  } else if (iKind == PointOnSurfaceObject) {
    auto* const surface = TakeObject<ZorSurface>(ioNumbers);
    const double u = ioNumbers.TakeReal(), v = ioNumbers.TakeReal();
    point = _Factory->CreatePoint(surface, {u, v});
  } else if (iKind == MacroPointObject) {
    ZorListPtr<ZorPoint> points;
    for (int left = ioNumbers.TakeCount(1, 1, 0); left > 0; --left) points.Append(TakeObject<ZorPoint>(ioNumbers));
    point = _Factory->CreateMacroPoint(points);
  } else {
    return _Factory->CreatePoint(TakePoint(ioNumbers));
  }
  point->Set(TakePoint(ioNumbers));  // it may have been moved
  return point;
}

ZorEdge* ZorModelReader::MakeEdge(ZorNumberReader& ioNumbers) {
  auto* const edgeCurve = TakeObject<ZorEdgeCurve>(ioNumbers);
  // Entries in braces are evaluated from left to right, so the start vertex is taken before the
  // end vertex; the parameters below rely on the same.
  ZorVertex* const vertices[] = {TakeObject<ZorVertex>(ioNumbers), TakeObject<ZorVertex>(ioNumbers)};
  const short orientation = TakeSign(ioNumbers);
  const ZorCrvParam params[] = {TakeParam(ioNumbers, *edgeCurve), TakeParam(ioNumbers, *edgeCurve)};
  // Parameters rise along an edge of orientation 1 and fall along one of -1: from 5 to 2 with -1
  // gives 3, which passes. Equal ones are refused, as the edge would have no length.
  if (!((params[1].GetValue() - params[0].GetValue()) * orientation > 0)) ZorRefuseRecord("ends of an edge out of order");
  const ZorCrvLimits limits(params[0], params[1]), whole = edgeCurve->GetMaxLimits();
  // The edge may leave the current limits of its edge curve, but not the widest ones by more than
  // the slack.
  CheckLimits({limits.GetLow().GetValue(), limits.GetHigh().GetValue()},
              {whole.GetLow().GetValue(), whole.GetHigh().GetValue(), edgeCurve->IsPeriodic() != 0}, limitSlack,
              GetFar(*_Factory));
  // Start and end are each compared with their own vertex, so swapped vertices are noticed.
  for (const int end : {0, 1})
    if (!(edgeCurve->Eval(params[end]).Point.DistanceTo(vertices[end]->GetMathPoint()) <= widestGap * _Factory->GetResolution()))
      ZorRefuseRecord("vertex does not lie on its edge");
  return ZorTopBuilder(_Factory).CreateEdge(edgeCurve, orientation, vertices[0], params[0], vertices[1], params[1]);
}

// Loops of a face, shells of a volume.
ZorListPtr<ZorDomain> ZorModelReader::TakeOwnDomains(int iDimension, ZorNumberReader& ioNumbers) {
  ZorListPtr<ZorDomain> domains;
  for (int left = ioNumbers.TakeCount(1, 1, 0); left > 0; --left) {
    auto* const domain = TakeObject<ZorDomain>(ioNumbers);
    // The set belongs to the reader, so over the whole record a domain bounds at most one face or
    // volume. An empty domain or one of the wrong dimension bounds nothing.
    if (domain->GetDimension() != iDimension || domain->GetNumberOfCells() == 0 || !_Owned.insert(domain).second)
      ZorRefuseRecord("domain can't bound that cell");
    domains.Append(domain);
  }
  return domains;
}

ZorFace* ZorModelReader::MakeFace(ZorNumberReader& ioNumbers) {
  auto* const surface = TakeObject<ZorSurface>(ioNumbers);
  const short orientation = TakeSign(ioNumbers);
  // They precede the loops in the record but can be added only once the face exists.
  std::vector<ZorVertex*> innerVertices;
  for (int left = ioNumbers.TakeCount(0, 1, 0); left > 0; --left) innerVertices.push_back(TakeObject<ZorVertex>(ioNumbers));
  ZorFace* const face = ZorTopBuilder(_Factory).CreateFace(surface, orientation, TakeOwnDomains(1, ioNumbers));
  for (ZorVertex* vertex : innerVertices) face->AddInnerVertex(vertex);
  return face;
}

ZorDomain* ZorModelReader::MakeDomain(ZorNumberReader& ioNumbers) {
  const int dimension = ioNumbers.TakeInteger(0, 3);
  // All cells are read and checked before the domain is made, so a refusal leaves none half
  // filled.
  std::vector<std::pair<ZorCell*, short>> cells;
  for (int left = ioNumbers.TakeCount(0, 2, 0); left > 0; --left) {
    auto* const cell = TakeObject<ZorCell>(ioNumbers);
    if (cell->GetDimension() != dimension) ZorRefuseRecord("cell of another dimension in a domain");
    cells.emplace_back(cell, TakeSign(ioNumbers));
  }
  ZorDomain* const domain = ZorTopBuilder(_Factory).CreateDomain(dimension);
  for (const auto& [cell, orientation] : cells) domain->AddCell(cell, orientation);
  return domain;
}

ZorBody* ZorModelReader::MakeBody(ZorNumberReader& ioNumbers) {
  const bool isFrozen = ioNumbers.TakeInteger(0, 1) == 1;
  std::vector<ZorDomain*> domains;
  // Local to this body: a domain may stand in several bodies, but only once in each.
  std::unordered_set<const ZorDomain*> own;
  for (int left = ioNumbers.TakeCount(0, 1, 0); left > 0; --left) {
    domains.push_back(TakeObject<ZorDomain>(ioNumbers));
    if (!own.insert(domains.back()).second) ZorRefuseRecord("domain twice in a body");
  }
  std::string name;
  // One integer per character. A zero is refused, as it would cut the name short when it is handed
  // over as a C string.
  for (int left = ioNumbers.TakeCount(0, 1, 0); left > 0; --left) name += static_cast<char>(ioNumbers.TakeInteger(1, 255));
  ZorBody* const body = _Factory->CreateBody();
  for (ZorDomain* domain : domains) body->AddDomain(domain);
  body->SetName(name.c_str());
  // Last, after the domains and the name are in place.
  if (isFrozen) body->Freeze();
  return body;
}

static ZorLaw* MakeLaw(ZorGeoFactory* iFactory, ZorNumberReader& ioNumbers) {
  ZorListVal<ZorMathPoint2D> pairs;
  for (int left = ioNumbers.TakeCount(0, 0, 2); left > 0; --left) {
    const double param = ioNumbers.TakeReal();
    pairs.Append({param, ioNumbers.TakeReal()});
  }
  return iFactory->CreateLaw(pairs);
}

ZorIQelObject* ZorModelReader::Make(int iKind, ZorNumberReader& ioNumbers) {
  switch (iKind) {
    case CurveObject:
      return MakeCurve(ioNumbers);
    case PCurveObject:
      return MakePCurve(ioNumbers);
    case PCircleObject:
      return MakePCircle(ioNumbers);
    case EdgeCurveObject:
      return MakeEdgeCurve(ioNumbers);
    case SurfaceObject:
      return MakeSurface(ioNumbers);
    case LawObject:
      return MakeLaw(_Factory, ioNumbers);
    case VertexObject:
      return ZorTopBuilder(_Factory).CreateVertex(TakeObject<ZorPoint>(ioNumbers));
    case EdgeObject:
      return MakeEdge(ioNumbers);
    case FaceObject:
      return MakeFace(ioNumbers);
    case VolumeObject:
      return ZorTopBuilder(_Factory).CreateVolume(TakeOwnDomains(2, ioNumbers));
    case DomainObject:
      return MakeDomain(ioNumbers);
    case BodyObject:
      return MakeBody(ioNumbers);
    // The point kinds end up here. A new kind without a case of its own would be read as a free
    // point.
    default:
      return MakePoint(iKind, ioNumbers);
  }
}

// Entries run until a place of 0. They come after all objects because a cell may lie on one that
// was made later, which TakeObject can reach only now.
void ZorModelReader::AddSupports(ZorNumberReader& ioNumbers) {
  while (const int place = ioNumbers.TakeInteger(0, static_cast<int>(_Objects.size()))) {
    auto* const cell = dynamic_cast<ZorCell*>(_Objects[static_cast<std::size_t>(place) - 1]);
    const auto* const support = TakeObject<ZorCell>(ioNumbers);
    // Here 0 means that no geometry is recorded for the support.
    const int geometry = ioNumbers.TakeInteger(0, static_cast<int>(_Objects.size()));
    if (!cell) ZorRefuseRecord("only cells lie on others");
    cell->AddSupport(support, TakeSign(ioNumbers),
                     geometry ? dynamic_cast<ZorGeometry*>(_Objects[static_cast<std::size_t>(geometry) - 1]) : nullptr);
  }
}

// The recorded tags. Those that the factory doesn't have yet must leave room above them for what is made later.
std::vector<std::uint32_t> ZorModelReader::TakeTags(ZorQelStream& ioStream) const {
  static constexpr std::uint32_t highestTag = 0xF0000000;
  std::vector<std::int32_t> recorded;
  ioStream.ReadLongArray("Tags", recorded);
  // The stream holds signed numbers, tags are unsigned: a recorded -2 becomes 0xFFFFFFFE, which
  // exceeds the highest tag and is refused below.
  std::vector<std::uint32_t> tags(recorded.begin(), recorded.end());
  // A sorted copy, since the order of the tags themselves tells which object each belongs to.
  std::vector<std::uint32_t> sorted = tags;
  std::sort(sorted.begin(), sorted.end());
  if (std::adjacent_find(sorted.begin(), sorted.end()) != sorted.end()) ZorRefuseRecord("one tag for two objects");
  if (!sorted.empty() && (sorted.front() == 0 || sorted.back() > highestTag)) ZorRefuseRecord("tag out of range");
  return tags;
}

// An attribute whose class nobody has registered here is passed over.
void ZorModelReader::ReadAttributes(ZorQelStream& ioStream) const {
  while (!ioStream.IsAtEndOfBlock()) {
    std::int32_t place = 0;
    ZorString name;
    ioStream.ReadLong("Object", place);
    ioStream.ReadText("Attribute", name);
    if (place < 1 || place > static_cast<std::int32_t>(_Objects.size())) ZorRefuseRecord("attribute without object");
    // Each attribute has a block of its own, so closing it gets past data that nobody here can
    // read.
    ioStream.OpenReadStreamHeader(1);
    ZorQelAttribute* const made = ZorQelAttrId::Find(name.GetText()).CreateAttribute();
    const auto release = [](ZorQelAttribute* attribute) { attribute->Release(); };
    const std::unique_ptr<ZorQelAttribute, decltype(release)> attribute(made, release);
    // This fails for a null pointer as well as for an attribute that can't be streamed; both are
    // left out.
    if (auto* const streamed = dynamic_cast<ZorQelStreamAttribute*>(made)) {
      streamed->UnStream(ioStream);
      _Objects[static_cast<std::size_t>(place) - 1]->PutAttribute(streamed);
    }
    ioStream.CloseReadStreamHeader();
  }
}

// The record is taken in a fixed order: tags, objects, supports, end of the numbers, attributes.
// Each tag stands for one object, which is either made here or, when the factory has it already,
// used as it is.
void ZorModelReader::Read(ZorQelStream& ioStream) {
  ioStream.OpenReadStreamHeader(1);
  const std::vector<std::uint32_t> tags = TakeTags(ioStream);
  // The corners of infinite planes lie beyond their limits, but not much.
  ZorNumberReader numbers(ioStream, 4 * GetFar(*_Factory));

  // What the factory makes on its way to an object gets tags of its own, so the recorded ones are given at the end.
  if (!tags.empty()) _Factory->ReserveTags(*std::max_element(tags.begin(), tags.end()));
  // Only what is new; objects that were there before keep their tags and survive a failure.
  std::vector<std::pair<ZorIQelObject*, std::uint32_t>> made;
  const auto makeAll = [&] {
    for (const std::uint32_t tag : tags) {
      const int kind = numbers.TakeInteger(KnownObject, LastKind);
      ZorIQelObject* const known = _Factory->FindObject(tag);
      // Record and factory must agree: an object declared as known has to exist, and one described
      // in full must not have its tag in use.
      if ((kind == KnownObject) != (known != nullptr)) ZorRefuseRecord(known ? "tag is taken" : "object is not there");
      // Added at once, so that the next object can refer to it.
      _Objects.push_back(known ? known : Make(kind, numbers));
      if (!known) made.emplace_back(_Objects.back(), tag);
    }
  };
  try {
    CallEngine("making a recorded model", makeAll);
    // After the last object, when no helper made on the way can claim one of these tags any more.
    for (const auto& [object, tag] : made) _Factory->ChangeTag(object, tag);
    AddSupports(numbers);
    // Numbers left over mean that the record was read differently from how it was written.
    if (!numbers.IsAtEnd()) ZorRefuseRecord("more numbers than objects");
    CallEngine("reading recorded attributes", [&] { ReadAttributes(ioStream); });
  } catch (...) {
    // Backwards, since later objects are built on earlier ones. The error then goes on to the
    // caller.
    for (auto object = made.rbegin(); object != made.rend(); ++object) _Factory->Remove(object->first, 1);
    throw;
  }
  ioStream.CloseReadStreamHeader();
}

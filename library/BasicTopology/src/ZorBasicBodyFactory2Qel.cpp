/*
 * Answers requests for basic lines, circles, splines, planes and points by choosing a class for
 * the request and running it. The CreateBasicBody overloads pack their arguments into a
 * ZorBasicBodyInputs and a Call that names their signature, and Build does the rest; standard
 * splines bypass it and go straight to the spline operator, and one reserved overload builds
 * nothing. Pick finds the class in a table, and Build prepares it, runs it and keeps what later
 * getters need. The object therefore has state between calls: an imposed normal must be set before
 * the planar build it is meant for, and the built normal and circular data are read after a build.
 */
#include "ZorBasicBodyFactory2Qel.h"

#include "ZorBasicBodyLinear.h"
#include "ZorBasicBodyPointTangent.h"
#include "ZorBasicBodySplineWilsonFohler.h"
#include "ZorTopSplineOperator.h"
#include "topology/ZorQelJournal.h"

ZorImplementClass(ZorBasicBodyFactory2Qel, 2, ZorBaseUnknown, "ZorQelContainer");

// The implementation is its own tie.
static ZorBaseUnknown* CreateTIEZorIBasicBodyFactoryZorBasicBodyFactory2Qel(ZorBaseUnknown* iImplementation) {
  return Tie_Construct(ZorBasicBodyFactory2Qel::MetaObject(), ZorIBasicBodyFactory::ClassId(),
                       &ZorBasicBodyFactory2Qel::CreateItself, iImplementation);
}
// Registration happens while the statics of the library are initialised, so no code has to call
// it. The variable exists only to give the lambda something to initialise, hence maybe_unused.
[[maybe_unused]] static const int isInDictionary = [] {
  const int filled = ZorFillDictionary(ZorBasicBodyFactory2Qel::MetaObject(), ZorIBasicBodyFactory::MetaObject(),
                                       &CreateTIEZorIBasicBodyFactoryZorBasicBodyFactory2Qel, nullptr, 1);
  // All geometry answers it, not the container alone.
  ZorBasicBodyFactory2Qel::MetaObject()->SetExtensionOf(fct_FindMetaObject("QelGeom"));
  return filled;
}();

using F = ZorIBasicBodyFactory;

// The three circular types share the same rows in the table of Pick. They differ only in the
// limitation type that Build sets afterwards.
static bool IsCircular(F::ZorIBasicBodyType iType) {
  return iType == F::TypeCircular || iType == F::TypeCircularDirect || iType == F::TypeCircularComplementary;
}

static const char* NameOf(F::ZorIBasicBodyType iType) {
  static constexpr const char* names[] = {"Linear", "Circular", "CircularComplementary", "CircularDirect", "Spline",
                                          "Planar", "Point"};
  // The type is used directly as an index, so the names must stay in the order of the enum values.
  // There is no range check: Pick calls this only after it has found the type in its table.
  return names[iType];
}

// Every kind of body, with the signatures that reach it.
std::unique_ptr<ZorBasicBodyQel> ZorBasicBodyFactory2Qel::Pick(const Call& iCall, const ZorBasicBodyInputs& iInputs) const {
  using Creator = std::unique_ptr<ZorBasicBodyQel> (*)(ZorGeoFactory*, const ZorBasicBodyInputs&);
  // One row of the table. A body class is found by its type, its subtype and the signature through
  // which the call came in.
  struct Kind {
    F::ZorIBasicBodyType Type;  // TypeCircular stands for all three
    F::ZorIBasicBodySubType SubType;
    std::initializer_list<Form> Forms;
    Creator Create;
  };
  // Makes a plain function pointer that constructs the given class. The type_identity argument
  // only carries the class, so no body is created to select it, and the inner lambda captures
  // nothing, which is what lets it convert to a pointer.
  const auto make = []<class Body>(std::type_identity<Body>) -> Creator {
    return [](ZorGeoFactory* factory, const ZorBasicBodyInputs& inputs) -> std::unique_ptr<ZorBasicBodyQel> {
      return std::make_unique<Body>(factory, inputs);
    };
  };
#define ZorKind(Class) make(std::type_identity<Class>())
  using enum Form;
  // Built once, at the first call. A new class of body needs a row here, and a new overload needs
  // its Form added to the rows that should accept it; a combination without a row ends in one of
  // the two errors below.
  static const Kind kinds[] = {
      {F::TypeLinear, F::SubTypeTangent, {FourBodies, Mixed}, ZorKind(ZorBasicBodyLinearTangent)},
      {F::TypeLinear, F::SubTypeNormal, {FourBodies, Mixed}, ZorKind(ZorBasicBodyLinearNormal)},
      {F::TypeLinear, F::SubTypePointToPoint, {FourBodies, TwoVertices}, ZorKind(ZorBasicBodyLinearPointToPoint)},
      {F::TypeLinear, F::SubTypePointDirection, {FourBodies, Mixed}, ZorKind(ZorBasicBodyLinearPointDirection)},
      {F::TypeLinear, F::SubTypeMultiPoints, {VertexList, BodyList}, ZorKind(ZorBasicBodyLinearMultiPoints)},
      {F::TypeCircular, F::SubTypeMultiPoints, {FourBodies, ThreeVertices}, ZorKind(ZorBasicBodyCircularMultiPoints)},
      {F::TypeCircular,
       F::SubTypeCenterRadius,
       {FourBodies, Mixed, TwoVertices, ThreeVertices, TwoEdges},
       ZorKind(ZorBasicBodyCircularCenterRadius)},
      {F::TypeCircular,
       F::SubTypeCenterPoint,
       {FourBodies, TwoVertices, ThreeVertices},
       ZorKind(ZorBasicBodyCircularCenterPoint)},
      {F::TypeCircular,
       F::SubTypePointsRadius,
       {FourBodies, TwoVertices, ThreeVertices},
       ZorKind(ZorBasicBodyCircularPointsRadius)},
      {F::TypePlanar, F::SubTypeTangent, {FourBodies, Mixed, TwoVertices}, ZorKind(ZorBasicBodyPlanarTangent)},
      {F::TypePlanar, F::SubTypeNormal, {FourBodies, Mixed, TwoVertices}, ZorKind(ZorBasicBodyPlanarNormal)},
      {F::TypePlanar, F::SubTypePointDirection, {FourBodies, Mixed, TwoVertices}, ZorKind(ZorBasicBodyPlanarPointDirection)},
      {F::TypePlanar, F::SubTypeMultiPoints, {FourBodies, ThreeVertices}, ZorKind(ZorBasicBodyPlanarMultiPoints)},
      {F::TypePlanar, F::SubTypeDirections, {FourBodies, TwoEdges}, ZorKind(ZorBasicBodyPlanarDirections)},
      {F::TypePlanar, F::SubTypeCurve, {FourBodies, Mixed}, ZorKind(ZorBasicBodyPlanarCurve)},
      {F::TypePlanar, F::SubTypeOffset, {FourBodies, Mixed, TwoVertices}, ZorKind(ZorBasicBodyPlanarOffset)},
      {F::TypePlanar, F::SubTypeMeanOfPoints, {VertexList, BodyList}, ZorKind(ZorBasicBodyPlanarMeanOfPoints)},
      {F::TypePlanar, F::SubTypeEquation, {Numbers}, ZorKind(ZorBasicBodyPlanarEquation)},
      {F::TypePoint, F::SubTypeTangent, {FourBodies}, ZorKind(ZorBasicBodyPointTangent)},
      {F::TypeSpline, F::SubTypeWilsonFohler, {BodyList}, ZorKind(ZorBasicBodySplineWilsonFohler)},
  };
#undef ZorKind
  // The creators take a writable factory, so the const of this method is cast away. Holding a
  // handle keeps the container referenced until the body object has been made.
  const ZorHandle<ZorGeoFactory> container = const_cast<ZorBasicBodyFactory2Qel*>(this);
  if (!container) ZorRaiseBasicTop<ZorBasicTopInternalError>(ZorBasicTopInternalError::Internal, {});  // it was closed
  // Only the lookup uses the merged type. The error below still gets iCall.Type, so a caller who
  // asked for CircularDirect reads that name and not Circular.
  const F::ZorIBasicBodyType type = IsCircular(iCall.Type) ? F::TypeCircular : iCall.Type;
  bool isTypeKnown = false;
  for (const Kind& kind : kinds) {
    // Type and signature are tested before the subtype, so isTypeKnown means that this signature
    // can reach some body of the type, not merely that the type exists.
    if (kind.Type != type || std::ranges::find(kind.Forms, iCall.Signature) == kind.Forms.end()) continue;
    isTypeKnown = true;
    if (kind.SubType == iCall.SubType) return kind.Create(container, iInputs);
  }
  // Two errors tell the cases apart. TypePoint through TwoVertices matches no row, so it gives
  // 0x20006. TypeCircular with SubTypeCenterPoint through TwoEdges gives 0x20007, because the
  // CenterRadius row accepts TwoEdges for that type but the subtype differs.
  if (!isTypeKnown) ZorRaiseBasicTop<ZorBasicTopInputError>(0x20006, {});
  ZorRaiseBasicTop<ZorBasicTopInputError>(0x20007, {NameOf(iCall.Type)});
}

// The factory's own configuration, created at the first request and kept for its lifetime. Adopt
// takes over the reference that new brings, and the caller gets a pointer that it doesn't own.
ZorSoftwareConfiguration* ZorBasicBodyFactory2Qel::GetConfig() {
  if (!_Configuration) _Configuration = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration());
  return _Configuration;
}

// Notes in the factory's own configuration which features were used. Planar tangents are noted for
// both forms of call, planar curves and offsets only for the old form that passes a journal.
void ZorBasicBodyFactory2Qel::RecordFeature(const ZorBasicBodyQel* iBody, bool iIsOldForm) {
  if (dynamic_cast<const ZorBasicBodyPlanarTangent*>(iBody)) ZorQelUpdateConfiguration(GetConfig(), "planartangent");
  if (!iIsOldForm) return;
  if (dynamic_cast<const ZorBasicBodyPlanarCurve*>(iBody)) ZorQelUpdateConfiguration(GetConfig(), "planarcurve");
  if (dynamic_cast<const ZorBasicBodyPlanarOffset*>(iBody)) ZorQelUpdateConfiguration(GetConfig(), "planaroffset");
}

// The common path of the overloads. The order matters: the class is picked, then the support is
// checked, then limitation, normal and configuration are set, and only then is the body created,
// because creation is what uses them. Results for the getters are read from the body object before
// it is destroyed at the end.
ZorBody* ZorBasicBodyFactory2Qel::Build(const Call& iCall, const ZorBasicBodyInputs& iInputs, ZorTopData* iTopData,
                                        bool iIsOldForm) {
  // The old form brings no configuration of its own, so there is nothing to update for it.
  if (iTopData && !iIsOldForm) ZorQelUpdateConfiguration(iTopData->GetSoftwareConfiguration(), "AnyCreateBasicBody");
  // An imposed normal is meant for the next planar body. A call for another type drops it,
  // together with the normal of the last plane: SetNormalePlane, then a line, then a plane gives a
  // plane without imposed normal.
  if (iCall.Type != TypePlanar) _ImposedNormal.reset(), _BuiltNormal.reset();
  const std::unique_ptr<ZorBasicBodyQel> body = Pick(iCall, iInputs);
  RecordFeature(body.get(), iIsOldForm);
  // Comes after Pick, so an unsupported combination is reported before a problem with the support.
  iInputs.CheckSupport();
  auto* circular = dynamic_cast<ZorBasicBodyCircular*>(body.get());
  auto* planar = dynamic_cast<ZorBasicBodyPlanar*>(body.get());
  if (circular)
    circular->SetLimitationType(iCall.Type == TypeCircular         ? ZorBasicBodyCircular::CircularAngles
                                : iCall.Type == TypeCircularDirect ? ZorBasicBodyCircular::CircularDirect
                                                                   : ZorBasicBodyCircular::CircularComplementary);
  if (planar && _ImposedNormal) planar->SetNormale(*_ImposedNormal);
  // The offset plane gets the factory's configuration, the same one that RecordFeature updates,
  // and not the one in iTopData.
  if (auto* offset = dynamic_cast<ZorBasicBodyPlanarOffset*>(body.get())) offset->SetConfiguration(GetConfig());

  // The old form goes through the overload that takes a journal. It may dereference iTopData
  // because its only caller passes the address of a local object.
  ZorBody* result = iIsOldForm ? body->CreateBasicBody(iTopData->GetJournal(), iCall.ResultType)
                               : body->CreateBasicBody(iTopData, iCall.ResultType);
  // One imposed normal serves one plane. It is cleared only after the creation has returned, so
  // when the creation raises an error it still applies to the next planar call.
  if (planar) {
    _BuiltNormal = planar->GetNormale();
    _ImposedNormal.reset();
  }
  // Data of an earlier circle stays when this body has none to give. Building a line after a
  // circle therefore leaves the circle's data readable.
  if (circular && circular->GetCircularData()) _CircularData = circular->GetCircularData();
  return result;
}

// Shared by the old and the new overload with four bodies. It adds two things to Build: one
// particular error becomes a null result, and the inputs are linked to the result in the journal.
ZorBody* ZorBasicBodyFactory2Qel::BuildFromBodies(const Call& iCall, const ZorBody* const (&iBodies)[4],
                                                  ZorBasicBodyInputs& ioInputs, ZorTopData* iTopData, bool iIsOldForm) {
  for (const ZorBody* body : iBodies) ioInputs.AddBody(body);
  ZorBody* result;
  try {
    result = Build(iCall, ioInputs, iTopData, iIsOldForm);
  } catch (ZorXHContext& caught) {
    // The bare throw passes the caught error on unchanged, so callers see the same error as from
    // the other overloads.
    if (caught.Get()->GetId() != 19) throw;  // no point of the wire runs that way: that is an answer
    return nullptr;
  }
  // Each body given is recorded as a source of the result. Without data, journal or result nothing
  // is reported, and unused body arguments are skipped.
  if (ZorQelJournalList* journal = iTopData ? iTopData->GetJournal() : nullptr; journal && result)
    for (const ZorBody* body : iBodies)
      if (body) journal->ReportCopy(ZorQelJournal::Copy, const_cast<ZorBody*>(body), result);
  return result;
}

ZorBody* ZorBasicBodyFactory2Qel::CreateBasicBody(ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType, const ZorBody* iBody1,
                                                  const ZorBody* iBody2, const ZorBody* iBody3, const ZorBody* iBody4,
                                                  const double* iValue1, const double* iValue2, const double* iValue3,
                                                  short iOrientation, ZorIBasicBodyGeoType iGeoType, ZorQelJournalList* iJournal,
                                                  ZorIBasicBodyResultType* oResultType) {
  // The old form has a journal but no ZorTopData, so a local one is wrapped around the journal
  // with no configuration. It lives until the build has returned.
  ZorBasicBodyInputs inputs;
  inputs.SetValues(iValue1, iValue2, iValue3);
  inputs.Orientation = iOrientation;
  inputs.GeoType = iGeoType;
  ZorTopData topData(nullptr, iJournal);
  return BuildFromBodies({Form::FourBodies, iType, iSubType, oResultType}, {iBody1, iBody2, iBody3, iBody4}, inputs, &topData,
                         true);
}

ZorBody* ZorBasicBodyFactory2Qel::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType,
                                                  double iA, double iB, double iC, double iD, short iOrientation,
                                                  ZorIBasicBodyResultType* oResultType) {
  // The Numbers signature reaches only planes given by an equation. SetValues takes three
  // pointers, so the fourth number is stored directly in Values[3].
  ZorBasicBodyInputs inputs;
  inputs.SetValues(&iA, &iB, &iC);
  inputs.Values[3] = iD;
  inputs.Orientation = iOrientation;
  return Build({Form::Numbers, iType, iSubType, oResultType}, inputs, iTopData);
}

// The spline operator's, which also writes the journal. Two vectors stand for its tangents at the ends.
ZorBody* ZorBasicBodyFactory2Qel::BuildStandardSpline(ZorTopData* iTopData, const ZorListPtrZorBody* iBodies,
                                                      const ZorMathSetOfVectors* iVectors, const ZorBody* iSupport) {
  // This path doesn't go through Build, so it has to note the feature and drop the normals itself,
  // as Build does for a type that isn't planar.
  if (iTopData) ZorQelUpdateConfiguration(iTopData->GetSoftwareConfiguration(), "AnyCreateBasicBody");
  _ImposedNormal.reset(), _BuiltNormal.reset();
  const ZorHandle<ZorGeoFactory> container = this;
  if (!iBodies || !container) ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"basic"});
  const std::vector<ZorBody*> points(iBodies->begin(), iBodies->end());
  std::vector<ZorMathVector> tangents;
  std::vector<int> impositions;
  // The operator takes one tangent and one imposition per point, so both arrays get the size of
  // the point list and only their ends are filled. With fewer than two vectors they stay empty and
  // null is passed instead.
  if (iVectors && iVectors->size() >= 2 && !points.empty()) {
    tangents.resize(points.size());
    impositions.resize(points.size());
    tangents.front() = iVectors->front();
    tangents.back() = (*iVectors)[1];
    // A vector shorter than the resolution has no usable direction and gets 0, like the inner
    // points. With four points and two usable vectors the impositions are 2, 0, 0, 2; if the
    // second vector is null they are 2, 0, 0, 0.
    const auto impose = [&](const ZorMathVector& tangent) { return tangent.Norm() < container->GetResolution() ? 0 : 2; };
    impositions.front() = impose(tangents.front());
    impositions.back() = impose(tangents.back());
  }
  // The operator receives pointers into the three vectors. They are declared before it, so they
  // are still alive while it runs and when it is destroyed.
  const std::unique_ptr<ZorTopSplineOperator> spline(ZorCreateTopSplineOperator(
      container, iTopData, static_cast<int>(points.size()), points.data(), tangents.empty() ? nullptr : tangents.data(), nullptr,
      impositions.empty() ? nullptr : impositions.data()));
  // The support has to be set before Run, which computes the result.
  spline->SetSupport(const_cast<ZorBody*>(iSupport));
  spline->Run();
  ZorBody* const result = spline->GetResult();
  if (!result) ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"basic"});
  return result;
}

ZorBody* ZorBasicBodyFactory2Qel::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType,
                                                  const ZorListPtrZorBody* iBodies, const ZorMathSetOfVectors* iVectors,
                                                  const ZorBody* iSupport, ZorIBasicBodyGeoType iGeoType,
                                                  ZorIBasicBodyResultType* oResultType) {
  // These two subtypes have no spline row in the table, so they must be caught here; passed to
  // Build they would raise an error. Other spline subtypes go on to the table.
  if (iType == TypeSpline && (iSubType == SubTypeMultiPoints || iSubType == SubTypeStandardSpline))
    return BuildStandardSpline(iTopData, iBodies, iVectors, iSupport);
  ZorBasicBodyInputs inputs;
  inputs.Vectors = iVectors;
  inputs.GeoType = iGeoType;
  // A null list leaves Vertices[0] unset, while a list without usable bodies gives a set but empty
  // one. The vertices of all bodies are joined in the order of the list, so a body with several
  // vertices contributes several points.
  if (iBodies) {
    inputs.Vertices[0].emplace();
    for (ZorBody* body : *iBodies)
      if (body) inputs.Vertices[0]->Append(body->GetCells<ZorVertex>());
  }
  inputs.AddBody(iSupport);
  ZorBody* result = Build({Form::BodyList, iType, iSubType, oResultType}, inputs, iTopData);
  // Build doesn't link the inputs to the result, so this overload does it for the listed bodies
  // and the support.
  if (ZorQelJournalList* journal = iTopData ? iTopData->GetJournal() : nullptr; journal && result) {
    if (iBodies)
      for (ZorBody* body : *iBodies)
        if (body) journal->ReportCopy(ZorQelJournal::Copy, body, result);
    if (iSupport) journal->ReportCopy(ZorQelJournal::Copy, const_cast<ZorBody*>(iSupport), result);
  }
  return result;
}

ZorBody* ZorBasicBodyFactory2Qel::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType,
                                                  const ZorListPtrZorVertex* iVertices, const ZorMathSetOfVectors* iVectors,
                                                  const ZorFace* iSupport, ZorIBasicBodyGeoType iGeoType,
                                                  ZorIBasicBodyResultType* oResultType) {
  ZorBasicBodyInputs inputs;
  inputs.Vectors = iVectors;
  inputs.GeoType = iGeoType;
  // The list is copied before the nulls are taken out, which leaves the caller's list as it was.
  // Later positions move up: A, null, B becomes A, B, and a multi-point line then runs straight
  // from A to B.
  if (iVertices) {
    inputs.Vertices[0] = *iVertices;
    inputs.Vertices[0]->RemoveNulls();
  }
  inputs.AddFace(iSupport);
  return Build({Form::VertexList, iType, iSubType, oResultType}, inputs, iTopData);
}

// Reserved: builds nothing.
ZorBody* ZorBasicBodyFactory2Qel::CreateBasicBody(ZorTopData*, ZorIBasicBodyType, ZorIBasicBodySubType, const ZorBody*,
                                                  const ZorBody*, const ZorBody*, const ZorBody*, const ZorBody*, short, short,
                                                  ZorIBasicBodyGeoType, ZorIBasicBodyResultType*) {
  // Returns before any state is touched, so the stored normals, the circular data and the caller's
  // result type stay unchanged.
  return nullptr;
}

ZorBody* ZorBasicBodyFactory2Qel::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType,
                                                  const ZorBody* iBody1, const ZorBody* iBody2, const ZorBody* iBody3,
                                                  const ZorBody* iBody4, const double* iValue1, const double* iValue2,
                                                  const double* iValue3, short iOrientation, ZorIBasicBodyGeoType iGeoType,
                                                  ZorIBasicBodyResultType* oResultType) {
  // Differs from the old form only in that the caller's data is passed on, null included. Errors
  // and journal links are handled by BuildFromBodies in the same way.
  ZorBasicBodyInputs inputs;
  inputs.SetValues(iValue1, iValue2, iValue3);
  inputs.Orientation = iOrientation;
  inputs.GeoType = iGeoType;
  return BuildFromBodies({Form::FourBodies, iType, iSubType, oResultType}, {iBody1, iBody2, iBody3, iBody4}, inputs, iTopData,
                         false);
}

ZorBody* ZorBasicBodyFactory2Qel::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType,
                                                  const ZorVertex* iVertex, const ZorEdge* iEdge1, const ZorEdge* iEdge2,
                                                  const double* iValue, short iOrientation,
                                                  ZorIBasicBodyResultType* oResultType) {
  // Only circles by center and radius and planes by two directions accept this signature. It has a
  // single number, so the other two are passed as null.
  ZorBasicBodyInputs inputs;
  inputs.SetVertex(0, iVertex);
  inputs.SetEdge(0, iEdge1);
  inputs.SetEdge(1, iEdge2);
  inputs.SetValues(iValue, nullptr, nullptr);
  inputs.Orientation = iOrientation;
  return Build({Form::TwoEdges, iType, iSubType, oResultType}, inputs, iTopData);
}

ZorBody* ZorBasicBodyFactory2Qel::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType,
                                                  const ZorVertex* iVertex1, const ZorVertex* iVertex2, const ZorVertex* iVertex3,
                                                  const ZorFace* iFace, const double* iValue1, const double* iValue2,
                                                  const double* iValue3, short iOrientation, ZorIBasicBodyGeoType iGeoType,
                                                  ZorIBasicBodyResultType* oResultType) {
  // The rank of a vertex is its role: rank 0 is the first vertex argument, and the body classes
  // look their inputs up by that rank.
  ZorBasicBodyInputs inputs;
  inputs.SetVertex(0, iVertex1);
  inputs.SetVertex(1, iVertex2);
  inputs.SetVertex(2, iVertex3);
  inputs.AddFace(iFace);
  inputs.SetValues(iValue1, iValue2, iValue3);
  inputs.Orientation = iOrientation;
  inputs.GeoType = iGeoType;
  return Build({Form::ThreeVertices, iType, iSubType, oResultType}, inputs, iTopData);
}

ZorBody* ZorBasicBodyFactory2Qel::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType,
                                                  const ZorVertex* iVertex1, const ZorVertex* iVertex2, const ZorFace* iFace,
                                                  const double* iValue1, const double* iValue2, const double* iValue3,
                                                  short iOrientation, ZorIBasicBodyGeoType iGeoType,
                                                  ZorIBasicBodyResultType* oResultType) {
  // Rank 2 stays unset here, which is how a class that accepts both two and three vertices can
  // tell the calls apart.
  ZorBasicBodyInputs inputs;
  inputs.SetVertex(0, iVertex1);
  inputs.SetVertex(1, iVertex2);
  inputs.AddFace(iFace);
  inputs.SetValues(iValue1, iValue2, iValue3);
  inputs.Orientation = iOrientation;
  inputs.GeoType = iGeoType;
  return Build({Form::TwoVertices, iType, iSubType, oResultType}, inputs, iTopData);
}

ZorBody* ZorBasicBodyFactory2Qel::CreateBasicBody(ZorTopData* iTopData, ZorIBasicBodyType iType, ZorIBasicBodySubType iSubType,
                                                  const ZorVertex* iVertex, const ZorEdge* iEdge, const ZorFace* iFace,
                                                  const double* iValue1, const double* iValue2, const double* iValue3,
                                                  short iOrientation, ZorIBasicBodyGeoType iGeoType,
                                                  ZorIBasicBodyResultType* oResultType) {
  // Used by kinds that combine a vertex with an edge or a face, such as tangent and normal lines.
  // Each class checks for itself which of the three inputs it needs.
  ZorBasicBodyInputs inputs;
  inputs.SetVertex(0, iVertex);
  inputs.SetEdge(0, iEdge);
  inputs.AddFace(iFace);
  inputs.SetValues(iValue1, iValue2, iValue3);
  inputs.Orientation = iOrientation;
  inputs.GeoType = iGeoType;
  return Build({Form::Mixed, iType, iSubType, oResultType}, inputs, iTopData);
}

unsigned char ZorBasicBodyFactory2Qel::GetCircularData(ZorMathPoint& oCenter, double& oRadius, ZorMathDirection& oFirstDirection,
                                                       ZorMathDirection& oSecondDirection, double& oStartAngle,
                                                       double& oEndAngle) const {
  // Without any circular data yet the answer is 0 and the output arguments are left untouched.
  // Otherwise they describe the last circular body that supplied data, even if other bodies were
  // built since.
  if (!_CircularData) return 0;
  oCenter = _CircularData->Center;
  oRadius = _CircularData->Radius;
  oFirstDirection = _CircularData->FirstDirection;
  oSecondDirection = _CircularData->SecondDirection;
  oStartAngle = _CircularData->StartAngle;
  oEndAngle = _CircularData->EndAngle;
  return 1;
}

void ZorBasicBodyFactory2Qel::SetNormalePlane(const ZorMathVector& iNormal) {
  // Has to be called before the plane is created; Build hands the normal over and then clears it.
  // The normal of the previous plane is forgotten at once, so GetNormalePlane raises an error
  // until a new plane is built.
  _ImposedNormal = iNormal;
  _BuiltNormal.reset();
}

void ZorBasicBodyFactory2Qel::GetNormalePlane(ZorMathVector& oNormal) const {
  // There is a normal only after a planar build, and only until a body of another type is
  // requested through the factory or a new normal is imposed.
  if (!_BuiltNormal) ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"basic"});
  oNormal = *_BuiltNormal;
}

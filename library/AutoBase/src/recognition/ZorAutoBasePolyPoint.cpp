/*
 * Gives a polypoint one interface over a context object that holds its data and does the work.
 * Nearly every method passes its call on to the context through AskOr or TellTo; without a context
 * these give a null notice and return a neutral value or leave the arguments alone. A point
 * therefore needs CreateContextFromFrontierNode or SetContext before it is of use. Draft and
 * fillet questions go to specialised contexts, which a point has only if its context answers the
 * matching conversion.
 */
#include "AutoBase/ZorAutoBasePolyPoint.h"

#include <atomic>

#include "AutoBase/ZorAutoBaseFrontier.h"
#include "AutoBase/ZorAutoBasePolyLine.h"

using Point = ZorAutoBasePolyPoint;

// Atomic, so that points created on several threads at once still get different serials; the first
// point gets 1.
static std::atomic<unsigned> lastPointSerial{0};

// What the context answers, or the neutral value with a null notice when there is none.
template <class Context, class Answer, class Ask>
static Answer AskOr(Context* iContext, Answer iNeutral, const Ask& iAsk) {
  // The neutral value fixes the return type, and the cast brings the context's answer to it. The
  // neutral value for a pointer must therefore carry its type, which a bare nullptr wouldn't.
  if (iContext) return static_cast<Answer>(iAsk(*iContext));
  ZorQelnull();
  return iNeutral;
}
template <class Context, class Tell>
static void TellTo(Context* iContext, const Tell& iTell) {
  if (iContext)
    iTell(*iContext);
  else
    ZorQelnull();
}
// Null, of the type that the context answers.
template <class T>
static constexpr T* None = nullptr;

// The increment comes before the read, so serial 0 isn't given to the first point.
Point::ZorAutoBasePolyPoint() : _Serial(++lastPointSerial) {}
Point::~ZorAutoBasePolyPoint() = default;

// The node chooses which kind of context the point gets, and the context then reads its data from
// the node. The point must not be asked for its geometry before both steps are done.
void Point::CreateContextFromFrontierNode(ZorAutoBaseFrontierNode* ioNode, ZorAutoBasePolyLine* iPolyLine) {
  if (!ioNode || !iPolyLine) {
    ZorQelnull();
    return;
  }
  SetContext(ioNode->CreatePolyPointContext());
  if (_Context) _Context->InitFromFrontierNode(ioNode, iPolyLine);
}

// A null argument gives a notice and keeps the context that is already there, so this can't be
// used to clear it. A new context replaces the old one, which is destroyed with the data it owns.
void Point::SetContext(std::unique_ptr<ZorAutoBasePolyPointContext> iContext) {
  if (iContext)
    _Context = std::move(iContext);
  else
    ZorQelnull();
}

// Without a context the argument keeps its former value, so a caller that can't rule this out
// should set it beforehand.
void Point::GetPoint(ZorMathPoint& ioPoint) const {
  TellTo(_Context.get(), [&](const auto& context) { ioPoint = context.GetPoint(); });
}
void Point::GetNormal(ZorMathVector& ioNormal) const {
  TellTo(_Context.get(), [&](const auto& context) { ioNormal = context.GetNormal(); });
}
int Point::GetIndex() const {
  return AskOr(_Context.get(), 0, [](const auto& context) { return context.GetIndex(); });
}
void Point::SetIndex(int iIndex) {
  TellTo(_Context.get(), [=](auto& context) { context.SetIndex(iIndex); });
}
// Gives the same null notice for a missing context and for a context without a polyline.
ZorAutoBasePolyLine* Point::GetPolyLine() const {
  ZorAutoBasePolyLine* const polyLine = _Context ? _Context->GetPolyLine() : nullptr;
  if (!polyLine) ZorQelnull();
  return polyLine;
}
// GetPolyLine has already given the notice when there is no polyline, so none is added here.
ZorAutoBasePolyLineSupport* Point::GetPolyLineSupport() const {
  const ZorAutoBasePolyLine* const polyLine = GetPolyLine();
  return polyLine ? polyLine->GetSupport() : nullptr;
}
const ZorAutoBaseUVWContextSet* Point::GetUVWContextSet() const {
  const ZorAutoBaseUVWContextSet* const contexts = _Context ? _Context->GetUVWContextSet() : nullptr;
  if (!contexts) ZorQelnull();
  return contexts;
}
Point* Point::GetNeighbour(int iDirection) const {
  return AskOr(_Context.get(), None<Point>, [=](const auto& context) { return context.GetNeighbour(iDirection); });
}
bool Point::IsExtremity() const {
  return AskOr(_Context.get(), false, [](const auto& context) { return context.IsExtremity(); });
}
void Point::ComputeChordDirection(ZorMathVector& ioDirection) const {
  TellTo(_Context.get(), [&](const auto& context) { context.ComputeChordDirection(ioDirection); });
}
// The context may answer from its cache, for mode 0 with the flag set. On false the direction
// shouldn't be used.
bool Point::ComputeTangentDirection(ZorMathVector& ioDirection, int iMode, bool iFlag) {
  return AskOr(_Context.get(), false,
               [&](auto& context) { return context.GetTangentDirection(this, ioDirection, iMode, iFlag); });
}
// The cached direction is handed out without a check, so clear it whenever something it was
// computed from changes, such as a neighbour's position.
void Point::ClearTangentCache() {
  TellTo(_Context.get(), [](auto& context) { context.ClearTangentCache(); });
}
// Without a context the answer is 4 rather than 0, the same neutral value as in GetDraftType.
int Point::GetSegmentationKey() const {
  return AskOr(_Context.get(), 4, [](auto& context) { return context.GetSegmentationKey(); });
}
// Null comes without a notice when the context doesn't support intermediate points, since the base
// context simply answers null. The caller owns the new point.
std::unique_ptr<Point> Point::CreateIntermediatePoint(Point* iPrevious, ZorTopOracle* iOracle) {
  if (_Context) return _Context->CreateIntermediatePoint(iPrevious, iOracle);
  ZorQelnull();
  return nullptr;
}
ZorFace* Point::GetFirstSupportFace(ZorAutoBaseThreadContext*) const {
  return AskOr(_Context.get(), None<ZorFace>, [](const auto& context) { return context.GetFirstSupportFace(); });
}
bool Point::GetSupportSurfaceData(ZorAutoBaseThreadContext* iContext, ZorMathVector& ioNormal, ZorSurParam* oParam,
                                  ZorSurface** oSurface, const ZorSurLimits** oLimits, int* oOrientation) const {
  return AskOr(_Context.get(), false, [&](const auto& context) {
    return context.GetSupportSurfaceData(iContext, ioNormal, oParam, oSurface, oLimits, oOrientation);
  });
}

// Surface collects from the UV contexts and Curve from the edges of the W contexts; another type
// leaves the list empty. Former content is dropped first.
bool Point::GetSupportGeometries(int iType, ZorListPtrZorGeometry& oGeometries) const {
  oGeometries.Empty();
  const ZorAutoBaseUVWContextSet* const contexts = GetUVWContextSet();
  if (!contexts) return true;
  if (iType == ZorType::Surface)
    for (const ZorAutoBaseUVContext& place : contexts->GetUVContexts()) oGeometries.Append(place.GetGeometry());
  else if (iType == ZorType::Curve)
    for (const ZorAutoBaseWContext& place : contexts->GetWContexts()) oGeometries.Append(place.GetEdge()->GetGeometry());
  // Several contexts can lead to the same geometry, which should be listed once.
  oGeometries.RemoveDuplicates();
  return oGeometries.Size() > 0;
}

// Not a pure query: on success the context also calls its Mark hook.
bool Point::CheckInsideSupportFaces(const ZorAutoBaseThreadContext* iContext, const ZorTopOracle* iOracle,
                                    const ZorPersistentBody* iBody, const ZorListPtrZorFace& iAllowedFaces) {
  return AskOr(_Context.get(), false,
               [&](auto& context) { return context.CheckInsideSupportFaces(iContext, iOracle, iBody, iAllowedFaces); });
}

// The point passes itself along, because the context checks that the couple really has this point
// on one of its sides.
void Point::AddCouple(ZorAutoBasePolyPointCouple* iCouple) {
  TellTo(_Context.get(), [=, this](auto& context) { context.AddCouple(this, iCouple); });
}
void Point::RemoveCouple(ZorAutoBasePolyPointCouple* iCouple) {
  TellTo(_Context.get(), [=](auto& context) { context.RemoveCouple(iCouple); });
}
int Point::GetNbCouples() const {
  return AskOr(_Context.get(), 0, [](const auto& context) { return context.GetNbCouples(); });
}
bool Point::HasCoupleOfKind(int iKind) const {
  return AskOr(_Context.get(), false, [=](const auto& context) { return context.HasCoupleOfKind(iKind); });
}
// The lists are emptied here as well as in the context, so that no old couples remain in them when
// there is no context.
void Point::SplitCouplesByKind(int iKind, ZorListPtr<ZorAutoBasePolyPointCouple>& oOfKind,
                               ZorListPtr<ZorAutoBasePolyPointCouple>& oOthers) const {
  oOfKind.Empty();
  oOthers.Empty();
  TellTo(_Context.get(), [&](const auto& context) { context.SplitCouplesByKind(iKind, oOfKind, oOthers); });
}
ZorListPtr<ZorAutoBasePolyLineSegmentation> Point::GetCoupledRootSegmentations() const {
  return AskOr(_Context.get(), ZorListPtr<ZorAutoBasePolyLineSegmentation>(),
               [](const auto& context) { return context.GetCoupledRootSegmentations(); });
}
// Takes ownership at once. The release runs only if there is a context to receive the data;
// otherwise the unique_ptr deletes it on return, so the caller must not use or delete the pointer
// afterwards.
void Point::SetDynamicData(ZorAutoBaseDynamicData* iData) {
  std::unique_ptr<ZorAutoBaseDynamicData> data(iData);
  TellTo(_Context.get(), [&](auto& context) { context.SetDynamicData(data.release()); });
}
// Missing data gives a notice, while data of another type gives a plain null, as the base
// conversion answers.
ZorAutoBaseCouplingDynamicData* Point::GetCouplingDynamicData() const {
  ZorAutoBaseDynamicData* const data = _Context ? _Context->GetDynamicData() : nullptr;
  return AskOr(data, None<ZorAutoBaseCouplingDynamicData>, [](auto& asked) { return asked.AsCouplingDynamicData(); });
}

// Gives no notice when the point isn't a draft point, which lets IsDraftPoint serve as a quiet
// test. The draft methods below do give one, so ask IsDraftPoint first where the kind is
// uncertain.
ZorAutoBaseDraftPointContext* Point::GetDraftContext() const { return _Context ? _Context->AsDraftContext() : nullptr; }
bool Point::IsDraftPoint() const { return GetDraftContext() != nullptr; }
int Point::GetDraftType() const {
  return AskOr(GetDraftContext(), 4, [](const auto& context) { return context.GetDraftType(); });
}
bool Point::IsDraftMarked() const {
  return AskOr(GetDraftContext(), false, [](const auto& context) { return context.IsMarked(); });
}
void Point::SetDraftMarked(bool iIs) {
  TellTo(GetDraftContext(), [=](auto& context) { context.SetMarked(iIs); });
}
bool Point::GetDraftFlag() const {
  return AskOr(GetDraftContext(), false, [](const auto& context) { return context.GetFlag(); });
}
short Point::GetDraftShortValue() const {
  return AskOr(GetDraftContext(), short{0}, [](const auto& context) { return context.GetShortValue(); });
}
ZorAutoBaseUVWContextSet* Point::GetDraftOwnedData() const {
  return AskOr(GetDraftContext(), None<ZorAutoBaseUVWContextSet>, [](const auto& context) { return context.GetOwnedData(); });
}
ZorListPtr<ZorAutoBasePolyLineSupport>* Point::GetDraftFirstList() const {
  return AskOr(GetDraftContext(), None<ZorListPtr<ZorAutoBasePolyLineSupport>>,
               [](const auto& context) { return context.GetFirstList(); });
}
ZorListPtr<ZorAutoDraftPolyLineSupportEdge>* Point::GetDraftSecondList() const {
  return AskOr(GetDraftContext(), None<ZorListPtr<ZorAutoDraftPolyLineSupportEdge>>,
               [](const auto& context) { return context.GetSecondList(); });
}
bool Point::IsDraftEdgeTransition(ZorTopOracle* iOracle) {
  return AskOr(GetDraftContext(), false, [=, this](auto& context) { return context.IsEdgeTransition(iOracle, this); });
}

// Quiet like GetDraftContext; the fillet methods below give a notice and their neutral value for a
// point without a fillet context.
ZorAutoBaseFilletPointContext* Point::GetFilletContext() const { return _Context ? _Context->AsFilletContext() : nullptr; }
ZorAutoBasePolyLineSupport* Point::GetFilletCollidingSupport() const {
  return AskOr(GetFilletContext(), None<ZorAutoBasePolyLineSupport>,
               [](const auto& context) { return context.GetCollidingSupport(); });
}
// 0 is also what a point without a fillet context answers, so it doesn't prove that there is one.
short Point::GetFilletSide() const {
  return AskOr(GetFilletContext(), short{0}, [](const auto& context) { return context.GetSide(); });
}
bool Point::GetFilletCollisionFlag() const {
  return AskOr(GetFilletContext(), false, [](const auto& context) { return context.GetCollisionFlag(); });
}
bool Point::IsFilletMarked() const {
  return AskOr(GetFilletContext(), false, [](const auto& context) { return context.IsMarked(); });
}
void Point::ComputeFilletSideDirection(ZorMathVector& ioDirection) {
  TellTo(GetFilletContext(), [&](auto& context) { context.ComputeSideDirection(this, ioDirection); });
}
// Without a fillet context the answer is false and ioSide keeps the value it came in with.
bool Point::IsFilletCouplingCompatible(Point* iOther, short& ioSide, bool iIsRelaxed) {
  return AskOr(GetFilletContext(), false,
               [&](auto& context) { return context.IsCouplingCompatible(iOther, ioSide, iIsRelaxed); });
}
int Point::GetConfrontationIndex() {
  return AskOr(GetFilletContext(), 0, [this](auto& context) { return context.GetConfrontationIndex(this); });
}

// Finds the first face on which both points lie and gives each point's own context on it. With the
// first point on faces A and B and the second on B and C, both results are the contexts for B.
// They lead into the points' context sets and must not outlive them. On false both are null.
bool Point::FindCommonFaceContexts(const Point* iFirst, const Point* iSecond, const ZorAutoBaseUVContext*& oOfFirst,
                                   const ZorAutoBaseUVContext*& oOfSecond) {
  oOfFirst = oOfSecond = nullptr;
  const ZorAutoBaseUVWContextSet *const first = iFirst ? iFirst->GetUVWContextSet() : nullptr,
                                        *const second = iSecond ? iSecond->GetUVWContextSet() : nullptr;
  if (!first || !second) return false;
  for (const ZorAutoBaseUVContext& place : first->GetUVContexts())
    for (const ZorAutoBaseUVContext& other : second->GetUVContexts()) {
      // The order of the first point's contexts decides when the points have several faces in
      // common.
      if (place.GetFace() != other.GetFace()) continue;
      oOfFirst = &place;
      oOfSecond = &other;
      return true;
    }
  return false;
}

/*
 * Sorts the inputs of a basic body into slots and offers the steps that the concrete bodies share.
 * These steps locate a vertex on edges or faces to get a tangent or normal there, turn space
 * vectors into surface parameters, and make reported bodies from a curve or a plane. An unset slot
 * means that the input wasn't given, so null arguments leave slots untouched. Cells are counted
 * from 1, but their orientations from 0.
 */
#include "ZorBasicBodyQel.h"

#include "TopologyTools/ZorBasicBodyVertexEdges.h"
#include "TopologyTools/ZorBasicBodyVertexFaces.h"
#include "TopologyTools/ZorTopBasicTools.h"
#include "build/ZorTopSkin.h"
#include "math/ZorMath3x3Matrix.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorQelJournal.h"

void ZorBasicBodyInputs::SetVertex(int iInput, const ZorVertex* iVertex) {
  if (iVertex) Vertices[iInput].emplace(const_cast<ZorVertex*>(iVertex));
}

void ZorBasicBodyInputs::SetEdge(int iInput, const ZorEdge* iEdge) {
  // The slot is emplaced anew, so a second call for the same input replaces the edge, whereas
  // AddFace gathers its faces in one list.
  if (iEdge) Edges[iInput].emplace().Append(const_cast<ZorEdge*>(iEdge), 1);
}

void ZorBasicBodyInputs::AddFace(const ZorFace* iFace) {
  if (!iFace) return;
  if (!Faces) Faces.emplace();
  Faces->Append(const_cast<ZorFace*>(iFace), 1);
}

void ZorBasicBodyInputs::AddBody(const ZorBody* iBody) {
  if (!iBody) return;
  auto* body = const_cast<ZorBody*>(iBody);
  // This must come before the first cell is read below. That cell alone decides to which kind of
  // input the whole body belongs.
  if (body->GetNumberOfDomains() == 0 || body->GetDomain(1)->GetNumberOfCells() == 0)
    ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"a body with at least one cell", ""});
  const int dimension = body->GetDomain(1)->GetCell(1)->GetDimension();
  if (dimension == 0) {
    // The body goes to the first free slot, so the order of the calls decides which input it
    // becomes. Edges are handled alike.
    for (auto& input : Vertices)
      if (!input) {
        input = body->GetCells<ZorVertex>();
        return;
      }
  } else if (dimension == 1) {
    for (auto& input : Edges)
      if (!input) {
        input.emplace(body);
        return;
      }
  } else if (dimension == 2) {
    if (!Faces) Faces.emplace();
    // Faces of several bodies gather in one list, while SupportBody names the body added last.
    // Faces given through AddFace leave SupportBody as it is.
    Faces->Append(ZorOrientedCells<ZorFace>(body));
    SupportBody = body;
  }
}

void ZorBasicBodyInputs::SetValues(const double* iFirst, const double* iSecond, const double* iThird) {
  const double* const given[] = {iFirst, iSecond, iThird};
  // A null pointer keeps the value that was there, so the three can be set in separate calls.
  for (int value = 0; value < 3; value++)
    if (given[value]) Values[value] = *given[value];
}

void ZorBasicBodyInputs::CheckSupport() const {
  if (GeoType != ZorIBasicBodyFactory::GeoEuclidean && !Faces)
    ZorRaiseBasicTop<ZorBasicTopInputError>(0x20001, {"a support for the given GeoType", ""});
}

ZorBody* ZorBasicBodyQel::CreateBasicBody(ZorQelJournalList*, ZorIBasicBodyResultType*) {
  ZorQelnull();
  return nullptr;
}

const ZorVertex* ZorBasicBodyQel::FirstVertex(int iInput) const {
  const auto& input = _Inputs.Vertices[iInput];
  // Null stands for an input that wasn't given as well as for a list without a first vertex.
  return input ? input->GetOrNull(1) : nullptr;
}

// The direction of a straight edge, run in the sense it has in its wire.
static std::optional<ZorMathDirection> DirectionOfLine(const ZorEdge* iEdge, short iOrientation) {
  short onCurve = 1;
  ZorEdgeCurve* edgeCurve = iEdge->GetEdgeCurve(&onCurve);
  ZorCurve* curve = edgeCurve ? edgeCurve->GetReferenceCurve() : nullptr;
  short inEdgeCurve = curve ? edgeCurve->GetOrientation(curve) : 0;
  // The cast of a null curve is null too, so the 0 set above for a missing curve never gets into
  // the product below.
  const auto* line = dynamic_cast<const ZorLine*>(curve);
  if (!line) return std::nullopt;
  // The three senses multiply: an edge run backwards in its wire (-1) that also lies backwards on
  // its curve (-1) has the line's own direction again.
  return ZorMathDirection(line->GetMathLine().GetDirection() * static_cast<double>(iOrientation * onCurve * inEdgeCurve));
}

ZorTangentAtVertex ZorBasicBodyQel::FindTangent(const ZorOrientedCells<ZorEdge>& iEdges, ZorTopData* iTopData,
                                                const ZorVertex* iVertex, ZorIBasicBodyResultType* oResultType,
                                                bool iDirectionOnly) const {
  ZorTangentAtVertex found;
  if (iEdges.Cells.Size() == 0) {
    ZorQelnull();
    return found;
  }
  // This shortcut fills only the tangent and the edge. It is barred when a result type is wanted,
  // because no point is located. With several edges the vertex has to tell which one counts.
  if (iDirectionOnly && !oResultType && iEdges.Cells.Size() == 1 && iEdges.Cells[1])
    if (const auto direction = DirectionOfLine(iEdges.Cells[1], iEdges.Orientations[0])) {
      found.Tangent = *direction;
      found.Edge = iEdges.Cells[1];
      return found;
    }
  // The check stands after the shortcut, since a single straight edge needs no vertex.
  if (!iVertex) ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20019, {"GetTangentDirection method has no vertex in input"});
  ZorBasicBodyVertexEdges locator(_Factory, iTopData, iVertex, &iEdges.Cells, iEdges.Orientations.data());
  found.Result = locator.GetMathPoint(found.Point, found.Param);
  // The result type is written before the error is raised, so the caller finds ResultNone there
  // after a failure.
  SetResultType(oResultType, found.Result);
  if (found.Result == ZorIBasicBodyFactory::ResultNone)
    ZorRaiseBasicTop<ZorBasicTopInputError>(0x20003,
                                            {"Projection", "the Vertex", "No possible solutions for the projection on the Edge"});
  locator.GetOrientedTangentAtPoint(found.Tangent);
  locator.GetEdge(found.Edge);
  return found;
}

ZorNormalAtVertex ZorBasicBodyQel::FindNormal(const ZorOrientedCells<ZorFace>& iFaces, ZorTopData* iTopData,
                                              const ZorVertex* iVertex, ZorIBasicBodyResultType* oResultType,
                                              bool iDirectionOnly) const {
  ZorNormalAtVertex found;
  // Unlike in FindTangent, a wanted result type doesn't bar the shortcut, as a plane has a result
  // of its own. Point and Param aren't filled here, so a caller that needs them must leave
  // iDirectionOnly off.
  if (iDirectionOnly && iFaces.Cells.Size() == 1 && iFaces.Cells[1]) {
    short onSurface = 1;
    ZorSurface* surface = iFaces.Cells[1]->GetSurface(&onSurface);
    if (!surface) ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20018, {});
    if (const auto* plane = dynamic_cast<const ZorPlane*>(surface->GetBaseSurface())) {
      found.Normal = ZorMathVector(plane->GetMathPlane().GetNormal()) * static_cast<double>(onSurface * iFaces.Orientations[0]);
      found.Face = iFaces.Cells[1];
      found.Result = ZorIBasicBodyFactory::ResultPlaneNormal;
      SetResultType(oResultType, found.Result);
      return found;
    }
  }
  // The locator gets a pointer to this copy, so the copy must be declared first to outlive it.
  ZorTopData silent = iTopData ? iTopData->GetSilentCopy() : ZorTopData();
  ZorBasicBodyVertexFaces locator(_Factory, iTopData ? &silent : nullptr, iVertex, &iFaces.Cells, iFaces.Orientations.data());
  found.Result = locator.GetMathPoint(found.Point, found.Param);
  SetResultType(oResultType, found.Result);
  if (found.Result == ZorIBasicBodyFactory::ResultNone)
    ZorRaiseBasicTop<ZorBasicTopInputError>(0x20003,
                                            {"Projection", "the Vertex", "No possible solutions for the projection on the Face"});
  locator.GetOrientedNormalAtPoint(found.Normal);
  locator.GetFace(found.Face);
  return found;
}

ZorMathVector2D ZorBasicBodyQel::GetVectorOnSurface(ZorTopData* iTopData, const ZorMathVector& iVector,
                                                    const ZorSurface* iSurface, const ZorSurParam& iParam) const {
  if (!iSurface) {
    ZorQelnull();
    return ZorMathDirection2D();
  }
  ZorSurEvalLocal local;
  iSurface->Eval(iParam, ZorSurEvalCommand::First, local);
  // Parallel derivatives span no surface patch, and the matrix built from them would have no
  // inverse.
  if (local.U.IsParallel(local.V)) return ZorMathDirection2D();
  // The cross product serves as third axis and takes up what stands off the surface, which is then
  // dropped. With U (2,0,0) and V (0,1,0), the inverted matrix turns (4,3,5) into (2,3,2.5), and
  // (2,3) is returned.
  ZorMath3x3Matrix steps(local.U, local.V, local.U ^ local.V);
  // Before, the matrix was used as it stands.
  if (LevelOf(iTopData) >= ZorQelVersionLevel_BasicBody_Invert_Error) steps.Invert();
  const ZorMathVector inParameters = steps * iVector;
  return {inParameters.X, inParameters.Y};
}

std::optional<ZorMathVector> ZorBasicBodyQel::GetBend(const ZorTangentAtVertex& iLocated) const {
  if (!iLocated.Edge) return std::nullopt;
  const ZorCrvEvalLocal local = iLocated.Edge->GetEdgeCurve()->Eval(iLocated.Param, ZorCrvEvalCommand::EvalUpToSecondDerivative);
  // The squared first derivative over the second one estimates the radius of the bend. Norms of 2
  // and 0.004 give 4 / 0.004 = 1000, which counts as a bend only when LargeLength is above 1000.
  // Multiplying instead of dividing also copes with a second derivative of zero.
  if (local.Second.Norm() * ZorGetTolerance(_Factory).LargeLength() <= local.First.SquareNorm()) return std::nullopt;
  return local.Second;
}

ZorBody* ZorBasicBodyQel::CreateBody(ZorCurve* iCurve, ZorTopData* iTopData) const {
  if (!iCurve || !iTopData) {
    ZorQelnull();
    return nullptr;
  }
  // The wire covers the curve over the whole of its own limits.
  ZorCrvLimits limits = iCurve->GetLimits();
  ZorBody* wire = ZorTopBasicTools::CreateWireFromCurve(_Factory, iTopData, iCurve, &limits, 1);
  ZorTopBasicTools::ReportBodyCreation(wire, iTopData->GetJournal());
  return wire;
}

ZorBody* ZorBasicBodyQel::CreateBody(ZorPlane* iPlane, ZorTopData* iTopData) const {
  if (!iPlane || !iTopData) {
    ZorQelnull();
    return nullptr;
  }
  // The skin runs on a copy of the data, and the entries for the caller's journal are written by
  // hand below.
  ZorTopData silent = iTopData->GetSilentCopy();
  const ZorSurLimits limits = iPlane->GetLimits();
  const std::unique_ptr<ZorTopSkin> skin(ZorCreateTopSkin(_Factory, &silent, iPlane, &limits));
  if (!skin) {
    ZorQelnull();
    return nullptr;
  }
  skin->Run();
  // The temporary holds the body while errors may still be raised. Only the release at the end
  // hands it to the caller.
  ZorTemporary<ZorBody> result(skin->GetResult());
  ZorQelJournalList* journal = iTopData->GetJournal();
  if (result && journal) {
    const auto faces = result->GetCells<ZorFace>();
    const auto edges = result->GetCells<ZorEdge>();
    // The entries below read one face and four edges by index and number the edges 1 to 4 to tell
    // them apart, so other counts can't be reported. Without a journal the counts aren't checked.
    if (faces.Size() != 1 || edges.Size() != 4)
      ZorRaiseBasicTop<ZorBasicTopInternalError>(0x20014, {"internal error in plane creation", ""});
    journal->ReportCreation({}, faces[1]);
    for (int edge = 1; edge <= 4; edge++)
      journal->ReportCreation({}, edges[edge], ZorHandle<ZorQelJournalInfo>::Adopt(new ZorQelJournalInfo(edge)));
  }
  return result.release();
}

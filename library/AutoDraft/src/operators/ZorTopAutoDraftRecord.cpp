/*
 * Saves a draft operator to a stream and builds it again for a replay. Bodies and faces travel in
 * the record of the base class, and the plain values follow in Record, so reading has to keep to
 * the same order. The loader checks the two parts against each other before it creates an
 * operator.
 */
#include <cstdint>

#include "TopologyTools/ZorReplayTools.h"
#include "ZorTopAutoDraftImpl.h"
#include "ZorTopVLXAutoDraft.h"

namespace {

// The base record holds the input body, the parting if there is one, and the faces to keep.
struct Record {
  static constexpr std::int16_t Version = 1;

  double DraftAngle = 0;
  double PullingDirection[3] = {};
  std::int16_t Mode = 0;
  bool BothSides = false, PreviewOnly = false;
  std::int32_t KeepFaces = 0;
  bool HasParting = false;

  void Fields(ZorRecordFields& ioFields) {
    // The same list serves writing and reading, so its order is the layout in the stream and can't
    // be changed without making older records unreadable.
    ioFields(DraftAngle, PullingDirection, Mode, BothSides, PreviewOnly, KeepFaces, HasParting);
  }
};

}  // namespace

void ZorTopAutoDraftImpl::RequireDefinitionOfInputAndOutputObjects() {
  AddInputBody(ZorNameInput(_InputBody, "InputBody"), ZorPlainInput);
  AddInputBody(ZorNameInput(_PartingBody, "PartingBody"), ZorPlainInput);
  for (ZorFace* const face : _KeepFaces) AddInputObject(face, ZorPlainInput);
}

void ZorTopAutoDraftImpl::WriteInput(ZorQelStream& ioStream) {
  ZorExtTopOperator::WriteInput(ioStream);
  Record record;
  record.DraftAngle = _DraftAngle;
  record.PullingDirection[0] = _PullingDirection.X;
  record.PullingDirection[1] = _PullingDirection.Y;
  record.PullingDirection[2] = _PullingDirection.Z;
  record.Mode = static_cast<std::int16_t>(_Mode);
  record.BothSides = _BothSides;
  record.PreviewOnly = _PreviewOnly;
  record.KeepFaces = _KeepFaces.Size();
  // Without this the loader couldn't tell whether the second input is the parting or already a
  // face to keep.
  record.HasParting = _PartingBody != nullptr;
  ZorWriteRecord(ioStream, record);
}

ZorTopAutoDraft* ZorLoadTopAutoDraft(ZorQelStream& ioStream) {
  const ZorLoadedBase base(ioStream);
  Record record;
  if (!base.Factory || ZorReadRecord(ioStream, record) == 0 || base.First.Size() > 0) {
    ZorQelnull();
    return nullptr;
  }
  ZorBody* const body = base.GetInputBody(1);
  ZorBody* const parting = record.HasParting ? base.GetInputBody(2) : nullptr;
  // The inputs count from 1: with a parting the faces begin at 3, without one at 2.
  const int before = record.HasParting ? 2 : 1;
  ZorListPtrZorFace faces;
  for (int i = before + 1; i <= base.Second.Size(); i++) faces.Append(dynamic_cast<ZorFace*>(base.Second[i]));
  // An input that isn't a face became null in the cast above, so Locate(nullptr) refuses the whole
  // record instead of dropping that face.
  if (!body || (record.HasParting && !parting) || faces.Size() != record.KeepFaces || faces.Locate(nullptr)) {
    ZorQelnull();
    return nullptr;
  }

  body->SetColor({15, 15, 15});
  if (parting) parting->SetColor({0, 9, 0});
  const auto& [x, y, z] = record.PullingDirection;
  ZorTopData topData = base.TopData;
  // Every mode other than Remove is loaded as Add, also one that the dump would call undefined.
  ZorTopVLXAutoDraft* const draft =
      ZorCreateTopVLXAutoDraft(base.Factory, &topData, body, record.DraftAngle, ZorMathDirection(x, y, z),
                               record.Mode == ZorTopAutoDraft::Remove ? ZorTopAutoDraft::Remove : ZorTopAutoDraft::Add);
  if (record.BothSides) draft->ActivateBothSidesMode();
  if (parting) draft->SetPartingBody(parting);
  for (ZorFace* const face : faces) draft->AddKeepFace(face);
  draft->SetPreviewOnly(record.PreviewOnly);
  base.Restore(draft);
  return draft;
}

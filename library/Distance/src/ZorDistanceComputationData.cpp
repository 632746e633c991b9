/*
 * Keeps what distance computations need to know about one body and builds the costly parts on
 * first use. PrepareCells has to run before the calls that take a cell number, since it sets up
 * the numbering and the slots that GetMesh, GetCanonicalForm and GetOutlinePart fill later. IsOf
 * tells whether the stored data still belongs to a given body in its present state.
 */
#include "ZorDistanceComputationData.h"

#include <algorithm>

#include "ZorDistanceUtilities.h"
#include "geometry/ZorOutline.h"
#include "search/ZorVolumePosition.h"
#include "topology/ZorBodyTable.h"

static ZorDistanceComputationData::Form FormOf(const ZorCell* iCell) {
  if (iCell->GetDimension() < 2) return ZorDistanceComputationData::Form::Line;
  const ZorSurface* const surface = static_cast<const ZorFace*>(iCell)->GetSurface();
  // Planes are tested first, so a plane is never reported as Ruled.
  if (dynamic_cast<const ZorPlane*>(surface)) return ZorDistanceComputationData::Form::Plane;
  return ZorIsRuled(surface) ? ZorDistanceComputationData::Form::Ruled : ZorDistanceComputationData::Form::Round;
}

ZorDistanceComputationData::ZorDistanceComputationData(const ZorBody* iBody)
    : _Body(iBody), _ChangeMark(iBody->GetChangeMark()), _Tag(iBody->GetPersistentTag()), _IsInfinite(iBody->IsInfinite() != 0) {}

const ZorDistanceOutline* ZorDistanceComputationData::GetOutline() {
  // The result stays null for an infinite body or one without vertices.
  if (!_Outline && !_IsInfinite && !_Body->GetTable().Vertices().empty()) _Outline = std::make_unique<ZorDistanceOutline>(_Body);
  return _Outline.get();
}

void ZorDistanceComputationData::PrepareCells() {
  if (_HasCells) return;
  const ZorBodyTable& table = _Body->GetTable();
  // Cells are numbered faces first, then edges, then vertices that have no edge. With 6 faces and
  // 12 edges, faces are 0 to 5, edges 6 to 17 and lone vertices start at 18. The two trees below
  // rely on this order, and the line tree is given the face count as its offset.
  _Cells.assign(table.Faces().begin(), table.Faces().end());
  _Cells.insert(_Cells.end(), table.Edges().begin(), table.Edges().end());
  for (std::size_t vertex = 0; vertex < table.Vertices().size(); vertex++)
    if (table.EdgesOf(static_cast<int>(vertex)).empty()) _Cells.push_back(table.Vertices()[vertex]);
  _Meshes.resize(_Cells.size());
  _OutlineParts.resize(_Cells.size());
  _CanonicalForms.resize(_Cells.size());

  std::vector<ZorMathBox> boxes;
  ZorMathBox finite;
  for (ZorCell* cell : _Cells) {
    // The size of boxes is the number of the current cell only until its own box is pushed.
    // Unbounded cells stay out of the finite box, which sets the sag.
    if (ZorDistanceUtilities::IsUnbounded(cell))
      _Unbounded.push_back(static_cast<int>(boxes.size()));
    else
      finite.AddInside(cell->GetBoundingBox());
    boxes.push_back(cell->GetBoundingBox());
    _Forms.push_back(FormOf(cell));
  }
  const std::size_t faceCount = table.Faces().size();
  _FaceTree = ZorDistanceTree(std::span(boxes).first(faceCount));
  _LineTree = ZorDistanceTree(std::span(boxes).subspan(faceCount), static_cast<int>(faceCount));
  constexpr double SharePerPiece = 1e-3;
  // On parts of a few resolutions too the pieces are small.
  _Sag = std::max(finite.IsEmpty() ? 0 : finite.GetLow().DistanceTo(finite.GetHigh()) * SharePerPiece,
                  _Body->GetFactory()->GetResolution() / 10);

  boxes.clear();
  for (ZorVertex* vertex : table.Vertices()) {
    // Infinite vertices are left out of both lists, so box numbers match positions in _Vertices.
    if (vertex->IsInfinite()) continue;
    _Vertices.push_back(vertex);
    boxes.emplace_back().AddInside(vertex->GetMathPoint());
  }
  _VertexTree = ZorDistanceTree(boxes);
  for (int number = 1; number <= _Body->GetNumberOfDomains(); number++) {
    ZorListPtrZorCell inDomain = _Body->GetDomain(number)->GetCells(0);
    // Domains without vertices are skipped, so a position in this list is not a domain number.
    if (inDomain.Size()) _DomainVertices.push_back(std::move(inDomain));
  }
  for (const ZorVolume* volume : table.Volumes()) {
    const bool isClosed = std::ranges::all_of(volume->OwnDomains(), [](const auto& shell) { return shell->IsClosed() != 0; });
    // An open volume gets a null entry to keep _Volumes parallel to the table's volumes, as
    // FindVolumeAround needs.
    _Volumes.push_back(isClosed ? std::make_unique<ZorVolumePosition>(volume) : nullptr);
  }
  _HasCells = true;
}
ZorDistanceComputationData::~ZorDistanceComputationData() = default;

bool ZorDistanceComputationData::IsOf(const ZorBody* iBody) const {
  // The address alone is not enough, as a new body can take the place of a deleted one, and the
  // same body can change.
  return _Body == iBody && _Tag == iBody->GetPersistentTag() && _ChangeMark == iBody->GetChangeMark();
}

const ZorDistanceCellTess& ZorDistanceComputationData::GetMesh(int iCell) {
  std::unique_ptr<ZorDistanceCellTess>& mesh = _Meshes[static_cast<std::size_t>(iCell)];
  if (!mesh) mesh = ZorDistanceCellTess::New(GetCell(iCell), _Sag, _Region ? &*_Region : nullptr);
  // A face whose mesh has no pieces is reported as missing. This runs on each call, so the search
  // keeps the face from being listed twice.
  if (auto* const face = mesh->GetNumberOfPieces() == 0 ? dynamic_cast<ZorFace*>(GetCell(iCell)) : nullptr) {
    if (std::ranges::find(_MissingFaces, face) == _MissingFaces.end()) _MissingFaces.push_back(face);
  }
  return *mesh;
}

void ZorDistanceComputationData::SetRegion(const ZorMathBox& iRegion) {
  _Region = iRegion;
  // The region is built into the trees of the meshes, so they are dropped and made again on
  // demand. References obtained from GetMesh end here.
  for (std::unique_ptr<ZorDistanceCellTess>& mesh : _Meshes) mesh.reset();
}

const ZorCanonicalForm& ZorDistanceComputationData::GetCanonicalForm(int iCell) {
  ZorCanonicalForm& form = _CanonicalForms[static_cast<std::size_t>(iCell)];
  if (form.Type != ZorCanonicalForm::Kind::Unknown) return form;
  // Unbounded cells are analysed only if they are planes; the others become Other, which also
  // marks them as done.
  if (GetForm(iCell) == Form::Plane || std::ranges::find(_Unbounded, iCell) == _Unbounded.end())
    form = ZorCanonicalForm(GetCell(iCell));
  else
    form.Type = ZorCanonicalForm::Kind::Other;
  return form;
}

const ZorDistanceOutline::Part& ZorDistanceComputationData::GetOutlinePart(int iCell) {
  std::unique_ptr<ZorDistanceOutline::Part>& part = _OutlineParts[static_cast<std::size_t>(iCell)];
  // Needs a body for which GetOutline does not return null.
  if (!part) part = std::make_unique<ZorDistanceOutline::Part>(GetOutline()->FindPart(GetCell(iCell)));
  return *part;
}

ZorCell* ZorDistanceComputationData::FindVolumeAround(const ZorMathPoint& iPoint) {
  const auto volumes = _Body->GetTable().Volumes();
  // The box test comes first to spare the position search. The first volume with a negative result
  // wins, and open volumes are passed over.
  for (std::size_t volume = 0; volume < volumes.size(); volume++)
    if (_Volumes[volume] && volumes[volume]->GetBoundingBox().IsContaining(iPoint, 0) && _Volumes[volume]->Find(iPoint) < 0)
      return volumes[volume];
  return nullptr;
}
